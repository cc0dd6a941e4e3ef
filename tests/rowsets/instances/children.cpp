// Trees of instances, and what handlers can do to them.
#include <random>

#include "rowsets/instances/instance.h"
#include "siblings/scripts.h"
#include "tests/rowsets/with_lines.h"
#include "tests/support/script_events.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/ginstfind.h"

namespace {

// CUST (list) > ORD (list) > HEAD (record) > ITEM (list)
class InstanceTrees : public WithLines {
 protected:
  InstanceTrees() {
    CardDefCreateCardF(ModuleNamed(), u"TREE", kDeleteLineByLine, &definition_);
    _CardGrpS* father = nullptr;
    for (const char16_t* name : {u"CUST", u"ORD", u"HEAD", u"ITEM"}) {
      const size_t level = keys_.size();
      keys_.push_back(level ? AddField({.group = name, .name = u"ID", .attributes = kAttrKey}) : no_);
      EXPECT_EQ(
          CardGrpCreateCardGrpF(
              definition_, father, keys_.back()->group, level == 2 ? kVerticalInstance : kHorizontalInstance,
              kListOptions | kGinstMayHaveGhost | (level == 1 ? kGinstKeepsDeletedLines : 0u), 0, 0, 0, 0, 0,
              nullptr, 0, &father),
          kSuccess);
    }
  }
  _GrpInstS* NewTree() { return CardInstGetRootGInstH(CardInstCreateH(definition_)); }
  static _GrpInstS* Child(_GrpInstS* instance, uint32_t line = 0) {
    return GinstGetChildSlotH(*instance, line, 0);
  }

  // Checks an instance and all below it, and returns how many lines are modified there.
  static uint32_t ExpectSound(_GrpInstS& instance) {
    uint32_t in_state[4] = {}, below = 0;
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(&instance); ++line) {
      ++in_state[instance.IsVertical() ? instance.state : VinstGetStateU(*instance.rowset, line)];
      for (const InstanceRef& child : ChildrenOfLine(instance, line)) {
        EXPECT_EQ(GinstGetFatherGInstH(child.Get()), &instance);
        EXPECT_EQ(GinstGetFatherGInstLineU(child.Get()), instance.IsVertical() ? 0 : line);
        below += ExpectSound(*child.Get());
      }
    }
    if (instance.HasDeletedList()) in_state[kLineDeleted] += GinstGetNbOfDelLineU(&instance);
    EXPECT_THAT(in_state, testing::ElementsAre(testing::_, instance.changed_lines, instance.inserted_lines,
                                               instance.deleted_lines));
    EXPECT_EQ(instance.modified_descendants, below);
    EXPECT_TRUE(instance.IsVertical() || instance.line_count == instance.rowset->count);
    EXPECT_EQ(instance.current_line == 0, instance.line_count == 0);
    EXPECT_FALSE(FieldsInUse::Hold(instance) || instance.suppressions || instance.own_freezes);
    return below + instance.ModifiedLines();
  }

  _GrpInstS* AnyInstance() {
    _GrpInstS* instance = keys_[random_() % keys_.size()]->group->GetFirstGInstH();
    while (instance && instance->next && random_() % 3) instance = instance->next;
    return instance;
  }
  void EditAtRandom(_GrpInstS* instance) {
    if (!instance) return;
    const uint32_t line = random_() % (instance->line_count + 1) + 1, ascending = 0;
    _FldS* key = instance->group->GetFirstFldH();
    _GrpInstS* other = instance->next ? instance->next : instance->group->GetFirstGInstH();
    switch (random_() % 20) {
      case 0:
        GinstExSelGInstF(instance, true, false);
        break;
      case 1:
        GinstExSelLineF(instance, line, random_() % 32, 0);
        break;
      case 2:
        GinstInsEmptyLineF(instance, random_() % 3);
        break;
      case 3:
        GinstDuplicateLineF(instance, false);
        break;
      case 4:
        GinstDelLineF(instance);
        break;
      case 5:
        GinstMoveLineF(instance, 1, line);
        break;
      case 6:
        GinstSetLineStateF(instance, random_() % 4);
        break;
      case 7:
        GinstGetLineStateU(instance);
        break;
      case 8:
        GinstEmptyDelLineListF(instance);
        break;
      case 9:
        if (random_() % 4 == 0) GinstDelAllLineF(instance, random_() % 3);
        break;
      case 10:
        if (random_() % 4 == 0 && instance->father) GinstDelGInstF(instance, random_() % 2);
        break;
      case 11:
        GinstAppendLineF(instance, random_() % 3);
        break;
      case 12:
        GinstAppendEmptyLineF(instance, kLineInserted);
        break;
      case 13:
        GinstTakeSnapShotF(instance, random_() % 2);
        break;
      case 14:
        GinstRevertF(instance, random_() % 2);
        break;
      case 15:
        GinstMergeGinstExF(instance, other, 1, &key, &ascending, random_() % 3, random_() % 2);
        break;
      case 16:
        GinstExCopyGInstToGInstF(other, instance, random_() % 2, false);
        break;
      default:
        FldChgValF(nullptr, key, platform::Utf16(std::to_string(random_() % 100)).c_str(), true);
    }
  }

  _CardDefS* definition_ = nullptr;
  std::vector<_FldS*> keys_;
  std::mt19937 random_{16};
};

TEST_F(InstanceTrees, DetailsBelongToTheirLines) {
  _GrpInstS* root = NewTree();
  Append(root, 1, u"Ann");
  _GrpInstS* orders = Child(root);
  GinstAppendEmptyLineF(orders, kLineInserted);
  Set(keys_[1], u"A1");
  _GrpInstS* items = Child(Child(orders));
  GinstAppendEmptyLineF(items, kLineInserted);
  EXPECT_EQ(root->modified_descendants, 2u);

  Append(root, 2, u"Bob");
  EXPECT_EQ(GinstExSelLineF(root, 2, kSelectChildren, 0), kSuccess);
  EXPECT_EQ(GinstGetActiveGInstH(u"ITEM"), nullptr);
  EXPECT_EQ(GinstExSelLineF(root, 1, kSelectChildren, 0), kSuccess);
  EXPECT_TRUE(GinstIsCurrentB(items) && GinstIsChildCurrentB(root));

  ASSERT_EQ(GinstDuplicateLineF(root, false), kSuccess);
  ASSERT_TRUE(Child(root, 1) && Child(root, 1) != orders && Child(root, 2) == orders);
  EXPECT_EQ(ValueOf(Child(root, 1), 1, keys_[1]), "A1");
  EXPECT_EQ(ExpectSound(*root), 5u);

  GinstDelGInstF(orders, false);
  EXPECT_TRUE(!Child(root, 2) && !GinstValidHndH(items));
  EXPECT_EQ(ExpectSound(*root), 3u);
}

TEST_F(InstanceTrees, AFatherHoldsTheEventsOfHisDetails) {
  _GrpInstS* root = NewTree();
  Append(root, 1, u"Ann");
  GinstFreezeLineEventI(root, kFreezeChildren);
  for (int i = 0; i < 3; ++i) GinstAppendEmptyLineF(Child(root), kLineInserted);
  EXPECT_TRUE(GinstIsLineEventFrozenB(Child(root)) && !GinstIsLineEventFrozenB(root));
  TakeEvents();
  GinstUnfreezeLineEventI(root, kFreezeChildren, true);
  EXPECT_EQ(TakeEvents(), "1244:0 1240:3");
}

TEST_F(InstanceTrees, RandomEditsKeepTheTreeSound) {
  _GrpInstS* root = NewTree();
  for (int step = 0; step < 3000 && !HasFailure(); ++step) {
    EditAtRandom(AnyInstance());
    ExpectSound(*root);
    trace_.clear();
  }
}

TEST_F(InstanceTrees, HandlersMayDoAnything) {
  for (uint32_t event : {kEventFldAnswerChanged, kEventFldValueToDb, kEventGrpBeforeValueToDb})
    siblings::SptEnableEventV(event, true);
  _GrpInstS* root = NewTree();
  int depth = 0;
  on_event_ = [&](uint32_t event, void* object, void*) {
    if (depth == 2 || event == kEventMessageText || event == kEventGlobalText || random_() % 12) return 0;
    ++depth;
    EditAtRandom(IsInstance(object) ? static_cast<_GrpInstS*>(object) : AnyInstance());
    --depth;
    return 0;
  };
  for (int step = 0; step < 4000 && !HasFailure(); ++step) {
    EditAtRandom(AnyInstance());
    ExpectSound(*root);
    trace_.clear();
  }
  on_event_ = nullptr;
  boxes_.Take();
}

}  // namespace
