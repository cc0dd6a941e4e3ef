// The services for scripts, their variables, and field instances.
#include "siblings/common/module.h"
#include "siblings/scripts.h"
#include "tests/fields/with_fields.h"
#include "tests/support/modules.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using namespace siblings;
using std::string;
using testing::ElementsAre;
using Scripting = WithFields;

TEST_F(Scripting, ValuesAreHandedOutWhereTheyFit) {
  UseNumberLocale(u"$", u',', u' ');
  _FldS* price = AddField({.type = kFldDecimal, .decimals = 2});
  Type(price, u"12,75");
  // The text needs five characters and a terminator: 6 units hold it in the caller's buffer, 5 do
  // not, so it comes in a block of its own. With raw set the decimal comma stays; without it the
  // text has a point.
  const struct {
    bool raw;
    uint32_t size;
    string text;
    bool in_block;
  } kCases[] = {{true, 6, "12,75", false},
                {true, 5, "12,75", true},
                {false, 6, "12.75", false},
                {false, 3, "12.75", true}};
  for (const auto& c : kCases) {
    std::vector<char16_t> buffer(c.size);
    char16_t* text;
    bool must_free;
    ASSERT_EQ(FldSptGetPrgValueF(nullptr, price, 0, c.raw, buffer.data(), c.size, &text, &must_free),
              kSuccess);
    EXPECT_EQ(platform::Utf8(text), c.text);
    EXPECT_EQ(must_free, c.in_block);
    // A block must be freed by whoever receives it; otherwise the text is the caller's own buffer.
    EXPECT_TRUE(must_free ? MemFreeF(text) == kSuccess : text == buffer.data());
  }
  // Only the text handed out was trimmed and converted; the field keeps its comma and padding.
  EXPECT_EQ(platform::Utf8(price->value), "12,75     ");

  _FldS* bytes = AddField({.name = u"BYTES", .type = kFldRaw, .size = 3});
  char16_t* text;
  bool must_free = true;
  // Raw data needs no buffer here: the answer points to the field's own value, and must_free is
  // cleared so that nobody frees it.
  EXPECT_EQ(FldSptGetPrgValueF(nullptr, bytes, 0, true, nullptr, 0, &text, &must_free), kSuccess);
  EXPECT_TRUE(text == bytes->value && !must_free);
  EXPECT_EQ(FldSptGetLineValP(nullptr, price, 0, nullptr, 0, &must_free), price->value);
}

TEST_F(Scripting, SettingAnswersWhatTheChangeDoes) {
  UseDateLocale(kDayMonthYear, u'.', u':');
  _FldS *day = AddField({.name = u"DAY", .type = kFldDate}), *code = AddField({.name = u"CODE", .size = 2});
  EXPECT_EQ(FldSptSetPrgValueF(nullptr, day, 0, u"2019/12/25", true, kReasonTyped, false), kSuccess);
  EXPECT_EQ(Shown(day), "25.12.2019");
  // Only the last argument differs between these two calls: with it set, text that is no date no
  // longer makes the call fail.
  EXPECT_EQ(FldSptSetPrgValueF(nullptr, day, 0, u"soon", false, kReasonCaller, false), kBadParameter);
  EXPECT_EQ(FldSptSetPrgValueF(nullptr, day, 0, u"soon", false, kReasonCaller, true), kSuccess);
  EXPECT_EQ(FldSptSetPrgValueF(nullptr, code, 0, u"ABC", false, kReasonCaller, false), kValueTruncated);
  // The four calls leave a single event, for DAY; cutting ABC to the two characters of CODE raises
  // none.
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 DAY 8"));
}

TEST_F(Scripting, ValidationAnswersInItsCode) {
  _FldS* first = AddField({.name = u"FIRST", .default_text = u"new"});
  _FldS* needed = AddField({.name = u"NEEDED", .attributes = kAttrRequired});
  _FldS* failed;
  ResultCode code;
  // Starts at 1, so the zero expected below must have been written by the call.
  uint32_t made_visible = 1;
  // The return value only tells that the check could run. What it found comes in code and failed:
  // here NEEDED, which is required and empty.
  EXPECT_EQ(FldSptGrpValidAnsF(first->group, true, true, &failed, &code, &made_visible), kSuccess);
  EXPECT_TRUE(code == kInvalidValue && failed == needed && !made_visible);
  SetAtom(u"$ANSRE", u"Please answer");
  char16_t text[100];
  // Asked about one field, the answer is the exact cause instead of the group's general
  // kInvalidValue, and the message takes its words from the $ANSRE atom.
  EXPECT_EQ(FldSptValidateFldF(needed, &code, text, 100), kSuccess);
  EXPECT_EQ(code, kValueRequired);
  EXPECT_THAT(platform::Utf8(text), testing::HasSubstr("Please answer"));

  Type(needed, u"there");
  // The pointer failed still holds NEEDED from the first call, so the null expected below shows
  // that a passing check clears it.
  EXPECT_EQ(FldSptGrpValidAnsF(first->group, true, true, &failed, &code, nullptr), kSuccess);
  EXPECT_TRUE(code == kSuccess && !failed);
}

TEST_F(Scripting, GroupsAreCopiedAndReset) {
  _FldS *from = AddField({.group = u"A"}), *to = AddField({.group = u"B", .default_text = u"new"});
  Type(from, u"old");
  EXPECT_EQ(FldSptGrpCopyFldF(from->group, to->group, kCopyAsUnchanged), kSuccess);
  EXPECT_TRUE(Shown(to) == "old" && !FldIsValChgB(to));
  // Reset replaces the copied value with the default text of the target field.
  EXPECT_EQ(FldSptGrpResetAnsF(to->group), kSuccess);
  EXPECT_EQ(Shown(to), "new");

  KXGrp* empty = KXGrp::AddGrpPo(ModuleNamed(), u"EMPTY");
  // A group that exists but has no fields answers kNotFound, whether it is the source, the target
  // or the group to reset or check. A deleted group answers kBadHandle instead.
  EXPECT_THAT((std::array{FldSptGrpCopyFldF(empty, to->group, 0), FldSptGrpCopyFldF(to->group, empty, 0),
                          FldSptGrpResetAnsF(empty),
                          FldSptGrpValidAnsF(empty, true, true, nullptr, nullptr, nullptr)}),
              testing::Each(kNotFound));
}

TEST_F(Scripting, NoFormShowsAField) {
  _FldS* field = AddField({});
  char16_t group[31];
  // The outputs start with values that differ from the expected answers, so a call that wrote
  // nothing would be noticed.
  void* form = group;
  uint32_t type = 9, answer = 9;
  FldSptGetFldContextV(field, group, nullptr, &form, nullptr, &type);
  EXPECT_TRUE(platform::Utf8(group) == "G" && !form && type == 0);
  // Both numbers may be at most 2. With 2 and 2 the call fails for want of a form; a 3 in either
  // place is refused as a parameter, form or not.
  EXPECT_EQ(FldSptSelFldF(field, 2, 2, &answer), kBadMode);
  EXPECT_EQ(FldSptSelFldF(field, 3, 0, &answer), kBadParameter);
  EXPECT_EQ(FldSptSelFldF(field, 0, 3, &answer), kBadParameter);
  // Unlike selecting, asking for the choice list succeeds without a form, and it replaces the 9 in
  // answer.
  EXPECT_EQ(FldSptPopupChoiceListF(nullptr, field, nullptr, &answer), kSuccess);
  EXPECT_EQ(answer, kSuccess);
}

TEST_F(Scripting, ScriptsAddOnlySoundFields) {
  KXGrp* group = AddField({})->group;
  // Each row names only what differs from the defaults. Neither least_size nor decimals may exceed
  // the size, so 6 is refused against 5. The rows share one group and their order matters: the
  // last, all defaults, fails because the row before it has added NEW.
  const struct {
    ResultCode result;
    const char16_t* name = u"NEW";
    uint32_t type = kFldDecimal, attributes = 0, least_size = 0, size = 5, decimals = 0;
  } kCases[] = {
      {.result = kBadParameter, .name = u"  "},
      {.result = kBadParameter, .type = 0},
      {.result = kBadParameter, .type = kFldText12},
      {.result = kBadParameter, .type = kFldText15},
      {.result = kBadParameter, .type = 22},
      {.result = kBadParameter, .attributes = kAttrChoicesOnce | kAttrChoicesEachTime},
      {.result = kBadParameter, .attributes = kAttrKey | kAttrNotInMainTable},
      {.result = kBadParameter, .attributes = kAttrKey | kAttrOutOfLine},
      {.result = kBadParameter, .least_size = 6},
      {.result = kBadParameter, .size = 32768},
      {.result = kBadParameter, .decimals = 6},
      {.result = kSuccess, .name = u"MEMO", .type = kFldMemo, .size = 32767},
      {.result = kSuccess, .attributes = kAttrKey, .least_size = 4, .decimals = 2},
      {.result = kAlreadyExists},
  };
  for (const auto& c : kCases) {
    // An existing field goes in, so that a refusal is seen to clear the pointer.
    _FldS* field = group->GetFirstFldH();
    EXPECT_EQ(FldSptAddFldF(group, c.name, 99, u"T", u"C", c.type, c.attributes, c.least_size, c.size,
                            c.decimals, nullptr, nullptr, u"JOIN", u"LIST", &field),
              c.result)
        << &c - kCases;
    EXPECT_EQ(field, c.result ? nullptr : group->FindFldH(c.name));
  }
  // NEW was made by the last accepted row, hence the 2 decimals and the least size of 4.
  const _FldS& made = *group->FindFldH(u"NEW");
  EXPECT_EQ(made.module, ModFindPrivateModuleH());
  EXPECT_THAT((std::array{made.position, made.least_size, made.size, made.decimals, made.control_type}),
              ElementsAre(99, 4, 5, 2, kCtlEdit));
  EXPECT_EQ(platform::Utf8(made.join_atom) + platform::Utf8(made.choice_atom), "JOINLIST");
}

TEST_F(Scripting, NothingIsDeletedUnderAnInstance) {
  _FldS *first = AddField({.name = u"A"}), *second = AddField({.name = u"B"});
  KXGrp* group = first->group;
  // While this instance lives, neither a field nor the whole group may be deleted.
  _GrpInstS* instance = WatchLines();
  EXPECT_EQ(FldSptDelFldF(first), kInUse);
  EXPECT_EQ(FldSptGrpDelGrpF(group), kInUse);
  GinstDelGInstF(instance, false);
  EXPECT_EQ(FldSptDelFldF(first), kSuccess);
  EXPECT_EQ(FldSptGrpDelGrpF(group), kSuccess);
  // The handle of B was not deleted by itself; it ends with its group.
  EXPECT_FALSE(FldValidHndH(second) || KXGrp::FindGrpPo(u"G"));

  // KXGrp::DelGrpF takes the group but leaves its field, unlike FldSptGrpDelGrpF above. The script
  // call then cannot delete such a field, yet its value can still be set.
  _FldS* orphan = AddField({});
  KXGrp::DelGrpF(orphan->group);
  EXPECT_EQ(FldSptDelFldF(orphan), kNotFound);
  EXPECT_EQ(FldSptSetPrgValueF(nullptr, orphan, 0, u"x", true, kReasonCaller, false), kSuccess);
}

TEST_F(Scripting, DeletedHandlesAreRefused) {
  _FldS *field = AddField({}), *other = AddField({.group = u"OTHER"});
  KXGrp* group = field->group;
  // This ends the field's handle along with the group's, so one call makes both stale.
  FldSptGrpDelGrpF(group);
  // The array name also serves as an instance handle that is none. It is paired with the living
  // field of OTHER, so that only the instance can cause the refusal.
  char16_t *text, name[31] = u"x";
  bool flag;
  EXPECT_THAT(
      (std::array{FldSptGetPrgValueF(nullptr, field, 0, true, nullptr, 0, &text, &flag),
                  FldSptSetPrgValueF(nullptr, field, 0, u"", true, 3, false),
                  FldSptSetPrgValueF(reinterpret_cast<_GrpInstS*>(name), other, 0, u"", true, 3, false),
                  FldSptValidateFldF(field, nullptr, nullptr, 0), FldSptSelFldF(field, 0, 0, nullptr),
                  FldSptPopupChoiceListF(nullptr, field, nullptr, nullptr), FldSptDelFldF(field),
                  FldSptGrpCopyFldF(group, other->group, 0), FldSptGrpCopyFldF(other->group, group, 0),
                  FldSptGrpResetAnsF(group), FldSptGrpValidAnsF(group, true, true, nullptr, nullptr, nullptr),
                  FldSptAddFldF(group, u"N", 1, u"", u"", 9, 0, 0, 1, 0, nullptr, nullptr, u"", u"", nullptr),
                  FldSptGrpDelGrpF(group)}),
      testing::Each(kBadHandle));
  // Calls without a result code show a bad handle in other ways: a null pointer here, and below a
  // name emptied of its x.
  EXPECT_EQ(FldSptGetLineValP(nullptr, field, 0, nullptr, 0, &flag), nullptr);
  FldSptGetFldContextV(field, name, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(name[0], 0);
}

// ---- Variables

TEST_F(Scripting, AVariableSpeaksProgramForm) {
  UseNumberLocale(u"$", u',', u' ');
  _FldS* price = AddField({.name = u"PRICE", .type = kFldDecimal, .decimals = 1});
  // A name needs both group and field, and both must exist.
  for (const char16_t* name : {u"PRICE", u"G.", u"H.PRICE"}) EXPECT_EQ(VarFindGlobalVarH(name), nullptr);
  // Upper and lower case count as the same, and a second search gives the same handle, not another
  // variable.
  const VarHandle variable = VarFindGlobalVarH(u"g.Price");
  EXPECT_EQ(VarFindGlobalVarH(u"G.PRICE"), variable);
  // Program form has a point whatever the locale: 2.5 becomes 2,5 in the field and is read back as
  // 2.5, in a block the caller must free.
  EXPECT_EQ(VarSetVarValF(variable, u"2.5"), kSuccess);
  EXPECT_EQ(platform::Utf8(TrimLeft(price->Value().Text())), "2,5");
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 PRICE 3"));
  char16_t* text;
  bool must_free;
  ASSERT_EQ(VarGetVarValF(variable, &text, &must_free), kSuccess);
  EXPECT_EQ(platform::Utf8(text), "2.5");
  EXPECT_TRUE(must_free && MemFreeF(text) == kSuccess);
}

TEST_F(Scripting, AVariableGoesWithItsField) {
  _FldS* field = AddField({});
  // A handle can die in two ways: VarDelFldVarF ends the first while its field lives, and deleting
  // the field ends the second. A new field of the same name must revive neither; only a new search
  // gives a handle that works.
  const VarHandle deleted = VarFindGlobalVarH(u"G.F");
  EXPECT_EQ(VarDelFldVarF(field), kSuccess);
  const VarHandle outlived = VarFindGlobalVarH(u"G.F");
  FldDelFldF(field);
  field = AddField({});
  for (VarHandle stale : {deleted, outlived}) EXPECT_EQ(VarSetVarValF(stale, u"x"), kBadHandle);
  EXPECT_EQ(VarSetVarValF(VarFindGlobalVarH(u"G.F"), u"x"), kSuccess);

  AddField({.name = u"SECOND"});
  const VarHandle first = VarFindGlobalVarH(u"G.F"), second = VarFindGlobalVarH(u"G.SECOND");
  // Emptying the group must end the variables of both fields, not just that of the first.
  EXPECT_EQ(FldGrpDelAllFldExF(u"G"), kSuccess);
  for (VarHandle stale : {first, second}) EXPECT_EQ(VarSetVarValF(stale, u"x"), kBadHandle);
}

// ---- Field instances

class FieldInstances : public WithFields {
 protected:
  // Opens an instance of the group and keeps it in instance_, where a later call replaces it. The
  // memory is sized by the group and becomes an array only through FldInstInitArrayV, so fields
  // that need an entry must be added before this call.
  _FldInstArrayS* NewArray(KXGrp* group) {
    instance_ = WatchLines(group->GetNamePsz());
    auto* array = static_cast<_FldInstArrayS*>(MemAllocP(FldInstComputeArraySizeU(group)));
    FldInstInitArrayV(instance_, array);
    return array;
  }
  // Expects a dead entry to be refused as the source and as the target of a copy. The other entry
  // must be valid, or kBadHandle could be its doing. Calls without a result code answer with a
  // null value and no field.
  static void ExpectRefused(_FldInstS* entry, _FldInstS* living) {
    char16_t* text;
    bool must_free;
    EXPECT_THAT(
        (std::array{FldInstGetValueF(entry, 0, false, nullptr, 0, &text, &must_free),
                    FldInstSetValueF(entry, 0, u"x", true, false), FldInstCopyValueF(entry, 0, living, 0, 0),
                    FldInstCopyValueF(living, 0, entry, 0, 0)}),
        testing::Each(kBadHandle));
    EXPECT_TRUE(FldInstIsValNullB(entry, 0));
    EXPECT_EQ(FldInstGetFldH(entry), nullptr);
  }

  _GrpInstS* instance_ = nullptr;
};

TEST_F(FieldInstances, EntriesAreThoseOfTheFieldsAtTheStart) {
  // B is added before A, to show that entries go by position and not by order of creation.
  _FldS *second = AddField({.name = u"B", .position = 2}), *first = AddField({.name = u"A", .position = 1});
  _FldInstArrayS* array = NewArray(first->group);
  _FldInstS *of_first = FldInstGetNFldInstH(array, 0), *of_second = FldInstGetNFldInstH(array, 1);
  EXPECT_EQ(FldInstGetFldH(of_first), first);
  EXPECT_EQ(FldInstGetGInstH(of_first), instance_);
  EXPECT_EQ(FldInstFindFldInstH(array, second), of_second);
  EXPECT_EQ(FldInstCopyValueF(of_first, 2, of_first, 2, 0), kSuccess);
  // The same row of the same array is fine for one field, but an entry of another field is no
  // target.
  EXPECT_EQ(FldInstCopyValueF(of_first, 2, of_second, 2, 0), kBadParameter);

  // The array was filled before LATER existed, so it ends after entries 0 and 1.
  EXPECT_EQ(FldInstFindFldInstH(array, AddField({.name = u"LATER"})), nullptr);
  EXPECT_EQ(FldInstGetNFldInstH(array, 2), nullptr);
  FldDelFldF(first);
  EXPECT_EQ(FldInstFindFldInstH(array, AddField({.name = u"A"})), nullptr) << "even at the same address";
  ExpectRefused(of_first, of_second);
  // The array can still be freed although one of its fields is gone.
  EXPECT_EQ(FldInstFreeArrayF(array), kSuccess);
}

TEST_F(FieldInstances, AFreedArrayIsDead) {
  KXGrp* group = AddField({})->group;
  _FldInstArrayS* array = NewArray(group);
  _FldInstS *entry = FldInstGetNFldInstH(array, 0), *living = FldInstGetNFldInstH(NewArray(group), 0);
  EXPECT_TRUE(FldInstIsHndValidB(entry));
  // The check is for entries: the array itself is refused even while it lives.
  EXPECT_FALSE(FldInstIsHndValidB(array));
  EXPECT_EQ(FldInstFreeArrayF(array), kSuccess);
  // The first round runs with the memory still allocated, the second after MemFreeF has released
  // it, and the handles must be refused both times. Releasing in the first round only keeps the
  // block from being freed twice.
  for (bool with_memory : {true, false}) {
    EXPECT_FALSE(FldInstIsHndValidB(entry) || FldInstGetGInstH(entry) || FldInstGetNFldInstH(array, 0));
    EXPECT_EQ(FldInstFreeArrayF(array), kBadHandle);
    ExpectRefused(entry, living);
    if (with_memory) MemFreeF(array);
  }
}

TEST_F(FieldInstances, AGroupWithoutFieldsHasRoomAndNoEntry) {
  KXGrp* empty = KXGrp::AddGrpPo(ModuleNamed(), u"EMPTY");
  // No fields take as much room as one field does, but index 0 still finds no entry.
  EXPECT_EQ(FldInstComputeArraySizeU(empty), FldInstComputeArraySizeU(AddField({})->group));
  EXPECT_EQ(FldInstGetNFldInstH(NewArray(empty), 0), nullptr);
}

TEST_F(FieldInstances, ThePairOfAFieldWithoutInstances) {
  _FldS* field = AddField({});
  _FldEventInfoS pair;
  EXPECT_EQ(FldInstFillStructV(&pair, nullptr, field, true), nullptr);
  EXPECT_TRUE(!pair.instance && pair.field == field);
  // The pair is used again, so the field from the first call must be overwritten. No array was
  // made in this test, so instance_ is null as well.
  FldInstFillStructV(&pair, instance_, nullptr, true);
  EXPECT_TRUE(!pair.instance && !pair.field);
}

}  // namespace
