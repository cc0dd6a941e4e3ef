// Random edits of two trees, in the middle of which handlers ask, leave something else selected, or edit the
// same trees.
#include <random>

#include "siblings/scripts.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/script_events.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

class EditedTrees : public WithTrees, public testing::WithParamInterface<uint32_t> {
 protected:
  enum class Handlers { kNone, kAsk, kSelect, kEdit };
  using Random = std::mt19937;

  EditedTrees() {
    constexpr uint32_t kOptions = kBound | kGinstMayHaveGhost | kGinstLineEditEvents;
    card_ = AddCard(u"Edited", GetParam());
    ord_ = AddCardGroup(card_, nullptr, {.group = u"ORD", .type = kVerticalInstance, .options = kOptions});
    line_ = AddCardGroup(card_, ord_, {.group = u"LINE", .options = kOptions});
    ship_ = AddCardGroup(card_, line_, {.group = u"SHIP", .options = kOptions});
    for (uint32_t event = kEventFldDefaultAnswer; event <= kEventLinesReset; ++event)
      siblings::SptEnableEventV(event, true);
    on_event_ = [this](uint32_t event, void*, void*) {
      if (event >= kEventFldValueToDb) Handle();
      return 0;
    };
  }

  _CardInstS* NewOrder(uint32_t lines) {
    _CardInstS* order = CardInstCreateH(card_);
    for (uint32_t line = 1; line <= lines; ++line) {
      Append(LinesOf(order), Number(line).c_str(), u"item");
      for (uint32_t ship = 1; ship <= line % 3; ++ship)
        Append(Child(LinesOf(order), ship_), Number(ship).c_str(), u"ship");
    }
    EXPECT_EQ(GinstResetStateOfAllLineF(CardInstGetRootGInstH(order)), kSuccess);
    return order;
  }

  // ---- Edits

  // Selects a list of the order, on a random line, whatever handlers select meanwhile.
  _GrpInstS* Choose(_CardInstS* order, Random& random) {
    _GrpInstS* list = LinesOf(order);
    const uint32_t masters = GinstGetNbOfLineU(list), master = 1 + random() % std::max(masters, 1u);
    _GrpInstS* details = random() % 2 && masters ? Child(list, ship_, master) : nullptr;
    if (details) list = details;
    const uint32_t line = 1 + random() % std::max(GinstGetNbOfLineU(list), 1u);
    const HeldLine chosen(*list, GinstGetLineBookmarkP(list, line));
    GinstSelGInstF(list);
    GinstExSelLineF(GinstValidHndH(list), chosen.Number(), random() % 2 * kSelectChildren, 0);
    const Handlers handlers = std::exchange(handlers_, Handlers::kNone);
    const ResultCode result = chosen.bookmark() ? chosen.Resume() : GinstSelGInstF(GinstValidHndH(list));
    handlers_ = handlers;
    return result ? nullptr : list;
  }

  static void ReadAgain(_GrpInstS* list, bool xml) {
    void* block = nullptr;
    uint32_t size = 0;
    const uint32_t options = kDocInstanceState | kDocLineStates | kDocValueStates;
    GinstSaveGInstToBufF(list, &block, false, true, false, false, xml, nullptr, options, nullptr, nullptr,
                         &size);
    if (!block) return;
    GinstReadGInstFromBufF(list, block, size, false, false, xml, options, nullptr, nullptr, nullptr);
    MemFreeF(block);
  }

  void Edit(Random& random) {
    _CardInstS *order = orders_[random() % 2], *other = orders_[random() % 2];
    const std::u16string number = Number(random() % 100);
    const uint32_t edit = random() % 20, mode = random() % 3, ascending = 0;
    _GrpInstS* list = Choose(order, random);
    if (!list) return;
    _FldS *key = list->group->GetFirstFldH(), *text = list->group->GetLastFldH();
    const bool has_room = GinstGetNbOfLineU(list) < 9;
    switch (edit) {
      case 0:
      case 1:
      case 2:
        return void(FldChgValF(nullptr, key, number.c_str(), true));
      case 3:
      case 4:
        return void(FldChgValF(nullptr, text, number.c_str(), true));
      case 5:
        return void(has_room && GinstInsEmptyLineF(list, kLineInserted));
      case 6:
      case 7:
        return void(has_room && GinstAppendEmptyLineF(list, kLineInserted));
      case 8:
        return void(has_room && GinstDuplicateLineF(list, false));
      case 9:
      case 10:
      case 11:
        return void(GinstDelLineF(list));
      case 12:
        return void(GinstSortGinstF(list, 1, &key, &ascending, 1, kToLastLine));
      case 13:
        return void(GinstDelAllLineF(list, mode));
      case 14:
      case 15:
        return void(GinstTakeSnapShotF(list, true));
      case 16:
      case 17:
        return void(GinstRevertF(list, true));
      case 18:
        return void(has_room && GinstMergeGinstExF(list, LinesOf(other), 1, &key, &ascending, mode, true));
      default:
        return ReadAgain(list, mode);
    }
  }

  // ---- Handlers

  void Handle() {
    const uint32_t most = handlers_ == Handlers::kEdit ? 3 : 1;
    if (depth_ >= most) return;
    ++depth_;
    if (handlers_ == Handlers::kAsk) Ask();
    if (handlers_ == Handlers::kSelect && random_() % 3 == 0) SelectElsewhere();
    if (handlers_ == Handlers::kEdit && random_() % 40 == 0) Edit(random_);
    --depth_;
  }

  void Ask() {
    for (_CardInstS* order : orders_) CardInstIsModifiedB(order);
    _GrpInstS* list = LinesOf(orders_[0]);
    if (const uint32_t lines = GinstGetNbOfLineU(list))
      GinstGetLineStateU(Child(list, ship_, 1 + random_() % lines));
  }

  // Selects another line of some order, and the details of yet another one.
  void SelectElsewhere() {
    for (_CardInstS* order : {orders_[random_() % 2], unedited_}) {
      _GrpInstS* list = LinesOf(order);
      const uint32_t lines = GinstGetNbOfLineU(list);
      if (lines == 0 || random_() % 2) continue;
      GinstExSelLineF(list, 1 + random_() % lines, random_() % 2 * kSelectChildren, 0);
      GinstSelGInstF(random_() % 2 ? list : Child(list, ship_, 1 + random_() % lines));
    }
  }

  // ---- Walks

  // Returns what is wrong with the lists of a tree.
  static std::string FaultsOf(_GrpInstS* instance) {
    std::string faults;
    uint32_t lines[kLineDeleted + 1] = {}, below = 0;
    for (uint32_t line = 1; line <= instance->line_count; ++line)
      ++lines[VinstGetStateU(*instance->rowset, line)];
    if (instance->IsHorizontal()) {
      if (!instance->current_line != !instance->line_count) faults += " current line";
      if (instance->changed_lines != lines[kLineChanged]) faults += " changed lines";
      if (instance->inserted_lines != lines[kLineInserted]) faults += " new lines";
    }
    for (const InstanceRef& child : ChildrenOfAllLines(*instance)) {
      faults += FaultsOf(child.Get());
      below += child.Get()->ModifiedLines() + child.Get()->modified_descendants;
    }
    return below == instance->modified_descendants ? faults : faults + " modified details";
  }

  Lines Walk(uint32_t seed, Handlers handlers) {
    orders_[0] = NewOrder(3);
    orders_[1] = NewOrder(3);
    unedited_ = NewOrder(5);
    random_.seed(seed);
    Random random(seed);
    Lines outcomes;
    for (int step = 0; step < 40; ++step) {
      handlers_ = handlers;
      Edit(random);
      handlers_ = Handlers::kNone;
      for (_CardInstS* order : orders_)
        EXPECT_EQ(FaultsOf(CardInstGetRootGInstH(order)), "") << "seed " << seed << ", step " << step;
      outcomes.push_back(Describe(orders_[0]) + "; " + Describe(orders_[1]) + "; " + Describe(unedited_));
    }
    for (_CardInstS* order : {orders_[0], orders_[1], unedited_})
      EXPECT_EQ(CardInstDelCardInstF(order), kSuccess);
    return outcomes;
  }

  Handlers handlers_ = Handlers::kNone;
  uint32_t depth_ = 0;
  Random random_;  // for what handlers do
  _CardInstS *orders_[2] = {}, *unedited_ = nullptr;
};

TEST_P(EditedTrees, AreTheSameWhateverHandlersAskAndSelect) {
  for (uint32_t seed = 1; seed <= 20 && !HasFailure(); ++seed) {
    const Lines expected = Walk(seed, Handlers::kNone);
    for (Handlers handlers : {Handlers::kAsk, Handlers::kSelect}) EXPECT_EQ(Walk(seed, handlers), expected);
  }
}

TEST_P(EditedTrees, StayWholeWhileHandlersEditThem) {
  for (uint32_t seed = 1; seed <= 60 && !HasFailure(); ++seed) Walk(seed, Handlers::kEdit);
  // An edit may fail in the middle of another one, with a message.
  for (const std::string& text : boxes_.TakeTexts())
    EXPECT_THAT(text, Not(testing::HasSubstr("Child modified")));
}

INSTANTIATE_TEST_SUITE_P(Cards, EditedTrees, testing::Values(kDeleteByStatement, kDeleteLineByLine));

}  // namespace
