/*
 * Exercises field definitions, the groups that order them and the attribute lists attached to
 * them, through the exported functions and under a fixture that also collects events and message
 * boxes. A field is added to a group, found, moved, copied and deleted, and the tests follow what
 * each step does to the lists, the counts and the group's layout. Ownership is checked by
 * comparing the number of heap blocks before and after. Handles are kept past deletion on purpose,
 * since a deleted one must be refused rather than followed.
 */
#include <random>

#include "fields/definitions/group.h"
#include "tests/fields/with_fields.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Fields = WithFields;
using Groups = WithFields;
using Attributes = WithFields;

// `next` decides which chain is walked, that of all fields or that of one group, so both orders
// can be compared as text. A field without a group shows an empty group name, as in ".F".
std::string NamesOf(_FldS* field, _FldS* (*next)(_FldS*)) {
  std::string names;
  for (; field; field = next(field))
    names += platform::Utf8(field->GroupName()) + "." + platform::Utf8(field->name) + " ";
  return names;
}

std::string Pairs(const _ListHeaderS& list) {
  std::string pairs;
  for (_AttrS* attribute = AttrGetNAttrH(&list, 0); attribute; attribute = AttrGetNextH(attribute)) {
    // The brackets and the bar make stray blanks in a name or value visible.
    pairs += "[" + platform::Utf8(AttrGetNamePsz(attribute)) + "|" +
             platform::Utf8(AttrGetValPsz(attribute)) + "]";
  }
  return pairs;
}

TEST_F(Fields, GetTheSizesOfTheirType) {
  // Masks decide some of the sizes. In `_(###_)_ ###` the underscore makes the next character a
  // literal, so six stored characters are shown as nine. The currency mask has 13 characters
  // without its trailing blanks, and the value gets 14. Masks that make no sense, such as `#.#.#`
  // or `[z-a]`, leave the size as it is without one, and control types that do not suit the field
  // become 0.
  const struct {
    NewField field;
    uint32_t value, db, display, control;
  } cases[] = {
      {{.type = kFldDate, .size = 0, .control_type = kCtlDateEdit}, 10, 12, 10, kCtlDateEdit},
      {{.type = kFldTime, .size = 0}, 2, 12, 2, 0},
      {{.type = kFldDateTime, .size = 19}, 19, 12, 19, 0},
      {{.type = kFldCurrency, .control_type = kCtlDateEdit, .display_mask = u"#,###,###.##$  "},
       14,
       10,
       14,
       0},
      {{.type = kFldNumber, .control_type = 99, .display_mask = u"#.#.#"}, 10, 10, 10, 0},
      {{.type = kFldFormattedString, .size = 6, .input_mask = u"_(###_)_ ###"}, 9, 6, 9, 0},
      {{.type = kFldFormattedString, .size = 6, .input_mask = u"[z-a]"}, 6, 6, 6, 0},
      {{.type = kFldRaw, .size = 7, .control_type = kCtlEdit}, 7, 7, 7, kCtlEdit},
      {{.type = kFldMemo, .size = 40000}, 32767, 40000, 1, 0},
      {{.size = 40, .display_size = 256}, 40, 40, 1, 0},
  };
  for (const auto& c : cases) {
    // The trace shows the index of the case, as the cases have no names.
    SCOPED_TRACE(&c - cases);
    _FldS* field = AddField(c.field);
    EXPECT_EQ(FldGetMaxValSizeU(field), c.value);
    EXPECT_EQ(FldGetDbValSizeU(field), c.db);
    EXPECT_EQ(FldGetValDispSizeU(field), c.display);
    EXPECT_EQ(FldGetDefCtlTypeE(field), c.control);
    EXPECT_TRUE(FldIsValNullB(field) && FldIsDbValNullB(field));
    // A null value still fills its whole length with characters. For raw fields the length of a
    // text says nothing.
    if (field->type != kFldRaw) {
      EXPECT_EQ(platform::wcslen(field->value), c.value);
    }
    // The heap is checked while the field still exists, so that its own blocks are among those
    // looked at.
    MemChkHeapV();
    EXPECT_EQ(FldDelFldF(field), kSuccess);
  }
}

TEST_F(Fields, ThatCannotBeMadeLeaveNothingBehind) {
  AddField({.name = u"Name"});
  // Counted after the first field, so that what the group itself needs is already included.
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  ResultCode result;
  EXPECT_FALSE(AddField({.name = u"NAME  "}, &result));
  EXPECT_EQ(result, kAlreadyExists);
  // In 32 bits, 0xFFFFFFFF + 1 and 0x80000000 * 2 are both 0. A size computed without care would
  // wrap around and ask for a tiny block instead of failing.
  for (uint32_t size : {0xFFFFFFFFu, 0x80000000u}) {
    EXPECT_FALSE(AddField({.size = size}, &result));
    EXPECT_EQ(result, kOutOfMemory);
  }
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
  EXPECT_EQ(FldGetNbOfFldU(), 1u);

  EXPECT_TRUE(AddField({.module = u"OTHER", .name = u"NAME"})) << "another module may bring the same name";
  // An unknown type does not prevent the field; it is only reported in a box.
  EXPECT_TRUE(AddField({.name = u"ODD", .type = 22}));
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Type=22   Field='ODD'")));
}

TEST_F(Fields, FreeAllTheyOwnAndAreRefusedAfterwards) {
  AddField({.name = u"STAYS"});
  // STAYS keeps the group in being, so the count can return to exactly this number once the other
  // field is gone.
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  _FldS* field =
      AddField({.type = kFldNumber, .minimum = u"1", .maximum = u"9", .input_mask = u"^1", .prompt = u"Old"});
  // Each of these calls gives the field another text or list to own, in part replacing one it had
  // from the start.
  FldChgPromptF(field, u"New");
  FldSetHelpF(field, u"Help");
  FldChgNumMaskF(field, u"###,###,###,###", true);
  AttrParseListF(FldGetAttrListP(field), u"a=1");
  const FieldRef kept(field);

  EXPECT_EQ(FldDelFldF(field), kSuccess);
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
  EXPECT_EQ(FldDelFldF(field), kBadHandle);
  EXPECT_EQ(FldGrpFindFldH(u"G", u"F"), nullptr);
  // The same definition again may well land at the same address, so `kept` has to tell the fields
  // apart by more than the pointer.
  AddField({.type = kFldNumber, .input_mask = u"^1", .prompt = u"Old"});
  EXPECT_FALSE(kept) << "also when a new field has taken its place";
}

TEST_F(Fields, AreCopiedWithTheirDefinitionOnly) {
  _FldS* rate = AddField({.name = u"RATE",
                          .type = kFldDecimal,
                          .size = 3,
                          .decimals = 3,
                          .attributes = kAttrRequired,
                          .maximum = u".5",
                          .prompt = u"Rate  ",
                          .help = u"Per year"});
  AttrParseListF(FldGetAttrListP(rate), u"unit=%");
  Type(rate, u".25");

  _FldS *clone, *copy;
  // An empty name means that of the original, which is already taken in this group.
  EXPECT_EQ(FldCloneFldF(rate, nullptr, u"", nullptr, nullptr, kAsInOriginal, kAsInOriginal, &clone),
            kAlreadyExists);
  ASSERT_EQ(FldCloneFldF(rate, nullptr, u"RATE2", nullptr, u"R2", kAttrKey, 5, &clone), kSuccess);
  ASSERT_EQ(FldCopyFldToGrpF(rate, ModuleNamed(u"OTHER"), u"NEW", &copy), kSuccess);
  // The original goes before the copies are looked at, so a text that they merely shared with it
  // would be lost by now.
  FldDelFldF(rate);

  EXPECT_EQ(NamesOf(FldGetFirstH(), FldGetNextH), "G.RATE2 NEW.RATE ");
  // The clone brings along attributes and help, the copy into another group does not. Neither
  // takes the value .25 that was typed in.
  EXPECT_EQ(Pairs(clone->attribute_list), "[unit|%]");
  EXPECT_EQ(Pairs(copy->attribute_list), "");
  EXPECT_EQ(clone->Text(kHelpText), u"Per year");
  EXPECT_EQ(copy->Text(kHelpText), u"");
  EXPECT_EQ(clone->attributes, kAttrKey);
  for (_FldS* field : {clone, copy}) {
    char16_t maximum[20];
    ASSERT_EQ(BcdCnvBcdToStrF(FldGetMaxValH(field), maximum, 20), kSuccess);
    EXPECT_EQ(platform::Utf8(maximum), ".5");
    EXPECT_EQ(field->Text(kPromptText), u"Rate");
    EXPECT_EQ(field->least_size, 1u);
    EXPECT_EQ(Shown(field), "");
  }
}

// The search for a new field's place in a list starts near the right one. Here the lists are compared with a
// plain sort.
TEST_F(Fields, StandByGroupAndPositionWhateverOrderTheyCameIn) {
  const char16_t *groups[] = {u"b", u"A", u"$1", u"d", u"C", u"e"}, *modules[] = {u"M1", u"M2"};
  std::mt19937 random(7);
  std::vector<_FldS*> fields;
  for (int i = 0; i < 400; ++i) {
    const std::u16string name = u"F" + platform::DoubleToText(i, 0);
    // New fields go to the front, because among equal group and position the newest stands first;
    // the stable sort below keeps that order.
    fields.insert(fields.begin(), AddField({.module = modules[random() % 2],
                                            .group = groups[random() % 6],
                                            .name = name.c_str(),
                                            .position = 1 + static_cast<uint32_t>(random() % 20)}));
    if (i % 3 == 0) {
      // The deletions, one after every third field, take away places from which a later search
      // might have started. The handle is read through the iterator, so the field must go before
      // the entry.
      const auto doomed = fields.begin() + random() % fields.size();
      FldDelFldF(*doomed);
      fields.erase(doomed);
    }
  }
  // The sort needs a strict order, in which equals are not less. Swapping and negating gives one
  // because FldCmpFldf also holds for equals.
  std::ranges::stable_sort(fields, [](_FldS* a, _FldS* b) { return !FldCmpFldf(b, a); });
  const auto walk = [](_FldS* field, _FldS* (*next)(_FldS*)) {
    std::vector<_FldS*> all;
    for (; field; field = next(field)) all.push_back(field);
    return all;
  };
  EXPECT_EQ(walk(FldGetFirstH(), FldGetNextH), fields);
  // The expected list is cut down to M2 first; once the fields of M1 are deleted, the walk over
  // all fields must match it as well.
  std::erase_if(fields, [&](_FldS* field) { return field->module != ModuleNamed(u"M2"); });
  EXPECT_EQ(walk(FldModFindFirstFldH(ModuleNamed(u"M2")), FldModFindNextFldH), fields);

  FldModDelAllFldV(ModuleNamed(u"M1"));
  EXPECT_EQ(walk(FldGetFirstH(), FldGetNextH), fields);
  EXPECT_EQ(FldDelAllFldF(), kSuccess);
  EXPECT_EQ(FldDelAllFldF(), kNotFound);
}

TEST_F(Fields, MoveAndAreRenumbered) {
  AddField({.name = u"A", .position = 3});
  AddField({.name = u"B", .position = 5});
  _FldS* c = AddField({.name = u"C", .position = 7});
  AddField({.name = u"D", .position = 5});
  EXPECT_EQ(FldChgFldLogPosF(c, 1), kSuccess);
  EXPECT_EQ(FldGrpRenumAllFldLogPosF(u"g"), kSuccess);
  // Renumbering leaves gaps: 25 falls between the second and third field. Had the positions become
  // 1 to 4, E would stand last.
  AddField({.name = u"E", .position = 25});
  EXPECT_EQ(NamesOf(FldGrpFindNFldH(u"G", 0), FldGrpGetNextFldH), "G.C G.A G.E G.D G.B ");
  EXPECT_EQ(NamesOf(FldGetFirstH(), FldGetNextH), "G.C G.A G.E G.D G.B ");
  EXPECT_EQ(FldGrpRenumAllFldLogPosF(u"NONE"), kNotFound);

  // Once the group has an instance, its fields can no longer move.
  GinstCreateGInstH(u"G", kHorizontalInstance, true, 0, 0);
  EXPECT_EQ(FldChgFldLogPosF(c, 99), kInUse);
}

TEST_F(Fields, AreFoundByNameColumnAndNumber) {
  // Four fields answer to CITY by name or column, in a macro group, a list group and G, so each
  // search shows which of them it passes over.
  _FldS* in_macro = AddField({.group = u"$1", .name = u"CITY"});
  _FldS* in_list = AddField({.group = u"$lst CUST", .name = u"CITY"});
  _FldS* joined = AddField({.name = u"Été", .attributes = kAttrNotInMainTable, .column = u"CITY"});
  _FldS* key = AddField({.name = u"CITY", .attributes = kAttrKey});
  FldSetPropNameF(joined, u"Summer");

  // Names match regardless of case, accented letters included, and of trailing blanks.
  EXPECT_EQ(FldGrpFindFldH(u"g ", u"éTÉ  "), joined);
  // `joined` names this column too but lies outside the main table, so the search within the group
  // prefers the key. The search across groups further down does return `joined`.
  EXPECT_EQ(FldGrpFindFldByColNameH(u"G", u"city"), key);
  EXPECT_EQ(FldGrpFindFldByPropNameH(u"G", u"summer"), joined);
  EXPECT_EQ(FldGrpFindFldByPropNameH(u"G", u"city"), key);
  EXPECT_EQ(FldFindFldH(u"city"), in_macro);
  EXPECT_EQ(FldFindFldNotInMacroGrpH(u"city"), in_list);
  EXPECT_EQ(FldFindFldNotInMacroGrpByColNameH(u"city"), joined);
  // Fields are counted from 1. The group's search also takes 0 as the first field, as the
  // renumbering test uses it, while FldFindNFldH finds none for 0.
  EXPECT_EQ(FldGrpFindNFldH(u"G", 2), key);
  EXPECT_EQ(FldGrpFindNFldH(u"G", 3), nullptr);
  EXPECT_EQ(FldGrpGetNPrimKeyFldH(u"G", 1), key);
  EXPECT_EQ(FldFindNFldH(4), key);
  EXPECT_EQ(FldFindNFldH(0), nullptr);
  EXPECT_EQ(FldGrpGetNbOfFldPartOfMainTblU(u"G"), 1u);
  EXPECT_EQ(FldGrpGetNbOfFldU(nullptr), 0u);

  _FldS* twin = AddField({.module = u"OTHER", .name = u"city", .position = 99});
  EXPECT_EQ(FldGrpFindFldH(u"G", u"CITY"), key) << "the first by position";
  EXPECT_EQ(FldFindDupFldH(ModuleNamed(u"OTHER"), u"G", u"CITY"), twin);
}

TEST_F(Fields, StopAHandlerThatChangesThemForEver) {
  _FldS* field = AddField({});
  // The handler raises the same event again from within itself, which would never end without a
  // limit.
  on_event_ = [](uint32_t, _FldS* changed, void*) { return RaiseAnswerChanged(*changed, kReasonCaller), 0; };
  // The second round must behave like the first, so the depth has to be counted back down after
  // the chain was cut.
  for (int round = 0; round < 2; ++round) {
    RaiseAnswerChanged(*field, kReasonCaller);
    EXPECT_EQ(TakeEvents().size(), 17u);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("the field 'G.F', causing a recursive call")));
  }
}

TEST_F(Groups, LeaveTheirFieldsAliveWhenTheyGo) {
  _FldS* field = AddField({.attributes = kAttrKey});
  KXGrp* group = FldGetGrpH(field);
  EXPECT_EQ(KXGrp::AddGrpPo(ModuleNamed(), u"g "), nullptr);
  EXPECT_EQ(KXGrp::DelGrpF(group), kSuccess);
  EXPECT_EQ(KXGrp::DelGrpF(group), kBadHandle);
  EXPECT_EQ(FldGrpGetFirstFldH(group), nullptr);

  AddField({.group = u"H"});
  // Without a group the field must still take attributes and a position, since neither can be
  // passed on to a group any more.
  EXPECT_EQ(FldSetFldAttrF(field, 0), kSuccess);
  EXPECT_EQ(FldChgFldLogPosF(field, 1), kSuccess);
  EXPECT_EQ(NamesOf(FldGetFirstH(), FldGetNextH), ".F H.F ");
  EXPECT_EQ(FldDelFldF(field), kSuccess);
}

TEST_F(Groups, CountTheirKeysWhileFieldsComeChangeAndGo) {
  _FldS* id = AddField({.name = u"ID", .attributes = kAttrAutoIncrement, .table = u"Cust"});
  AddField({.name = u"LINE", .attributes = kAttrKey, .table = u"Lines"});
  const KXGrp& group = *id->group;
  const auto counts = [&] {
    // In order: keys, auto-increment fields, and fields that are both. Making ID a key thus raises
    // the first and the last.
    return std::vector{group.GetNbOfPrimKeyFldU(), group.GetAutoIncFldCountU(),
                       group.GetAutoIncPKFldCountU()};
  };
  EXPECT_THAT(counts(), ElementsAre(1, 1, 0));
  FldSetPrimKeyAttrF(id);
  EXPECT_THAT(counts(), ElementsAre(2, 1, 1));
  EXPECT_EQ(platform::Utf8(group.GetPrimTablePsz()), "Cust");
  FldDelFldF(id);
  EXPECT_THAT(counts(), ElementsAre(1, 0, 0));
}

TEST_F(Groups, HoldControlsBetweenTheirFields) {
  _FldS* field = AddField({.position = 20});
  KXGrp& group = *field->group;
  // Only an address is needed. This works as long as the group keeps the pointer and does not look
  // behind it.
  auto* control = reinterpret_cast<_CtlS*>(this);
  // A member is either a field or a control, so giving both is refused.
  EXPECT_EQ(group.AddObjH(field, control, 1), nullptr);
  KXGrpObj* member = group.AddObjH(nullptr, control, 10);
  EXPECT_EQ(group.GetFirstObjH(), member);
  EXPECT_EQ(group.GetFirstFldH(), field);
  // The control moves from before the field at 20 to behind it, so it is now the field's
  // successor.
  EXPECT_EQ(group.ChgIndexPosF(member, 30), kSuccess);
  EXPECT_EQ(group.GetNextObjH(group.FindObjH(field)), group.FindObjH(control));
  EXPECT_EQ(KXGrp::AddGrpPo(ModuleNamed(), u"OTHER")->DelObjF(member), kNotFound);
  EXPECT_EQ(group.DelObjF(member), kSuccess);
  EXPECT_EQ(group.GetNbOfCtlU(), 0u);
}

TEST_F(Groups, KeepAStackOfActiveInstances) {
  KXGrp& group = *KXGrp::AddGrpPo(ModuleNamed(), u"G");
  // The stack holds 32 entries: these 31, then the bad one, and the next save overflows. Restoring
  // the bad one fails but still removes it, or the 31 restores after it would not succeed.
  for (int i = 0; i < 31; ++i) ASSERT_EQ(group.SaveActiveGInstF(), kSuccess);
  group.SetActiveGInstV(reinterpret_cast<_GrpInstS*>(this));
  EXPECT_EQ(group.SaveActiveGInstF(), kSuccess);
  EXPECT_EQ(group.SaveActiveGInstF(), kOverflow);
  EXPECT_EQ(group.RestoreActiveGInstF(false), kBadParameter) << "that was no instance";
  for (int i = 0; i < 31; ++i) ASSERT_EQ(group.RestoreActiveGInstF(false), kSuccess);
  EXPECT_EQ(group.RestoreActiveGInstF(false), kOverflow);
}

TEST_F(Groups, FindLongNamesByTheirFirstSixteenCharactersWhenAskedTo) {
  const char16_t *sixteen = u"ABCDEFGHIJKLMNOP", *seventeen = u"ABCDEFGHIJKLMNOPQ";
  KXGrp::AddGrpPo(ModuleNamed(), sixteen);
  EXPECT_EQ(KXGrp::FindGrpPo(seventeen), nullptr);

  // The groups are torn down and set up again around the setting, so that they start out with it.
  GrpCleanUpTaskV();
  UseCompatibility(1);
  GrpInitTaskF(MisGetCurDataInstIdU());
  KXGrp* group = KXGrp::AddGrpPo(ModuleNamed(), sixteen);
  EXPECT_EQ(KXGrp::FindGrpPo(seventeen), group);
  EXPECT_TRUE(KXGrp::AddGrpPo(ModuleNamed(), u"ANOTHER_VERY_LONG_NAME"));
  EXPECT_THAT(boxes_.TakeTexts(),
              ElementsAre(HasSubstr("ANOTHER_VERY_LONG_NAME (system SHOP, module ORDERS)")));
}

TEST_F(Groups, DescribeTheirLayoutUntilItChanges) {
  KXGrp& group = *AddField({.name = u"TEXT", .size = 200})->group;
  AddField({.name = u"RAW", .type = kFldRaw, .size = 301});
  const _GrpIntInfoS* layout = group.GetGrpIntInfoPt();
  EXPECT_EQ(group.GetGrpIntInfoPt(), layout);
  // A new field makes the layout out of date, so the pointer has to be fetched again.
  AddField({.name = u"DAY", .type = kFldDate});
  layout = group.GetGrpIntInfoPt();

  const auto three = [](const uint32_t* numbers) { return std::vector(numbers, numbers + 3); };
  ASSERT_EQ(layout->field_count, 3u);
  // These add up to the offsets: 128 + 301 = 429, and the 12 bytes of the date end the record at
  // 441. The 22 is ten characters and a closing zero at two bytes each.
  EXPECT_THAT(three(layout->value_sizes), ElementsAre(128, 301, 22));
  EXPECT_THAT(three(layout->db_offsets), ElementsAre(0, 128, 429));
  EXPECT_THAT(three(layout->types), ElementsAre(kFldAlphanumeric, kFldRaw, kFldDate));
  EXPECT_EQ(layout->db_record_size, 441u);
  EXPECT_EQ(layout->scratch_size, 1208u);
  EXPECT_EQ(layout->work_size, 804 + 602 + 34 + 3 * 12 + 8u);
  // The text's buffer has room for all 200 characters and a zero, 402 bytes, although its share of
  // the record is only 128.
  EXPECT_EQ(layout->db_buffers[2] - layout->db_buffers[0], 402 + 301);
  // Fills the last buffer to its end, so that the heap check notices if it reaches beyond its
  // block.
  memset(layout->db_buffers[2], 1, 12);
  MemChkHeapV();
}

TEST_F(Groups, AreWalkedPastFieldsThatGoMeanwhile) {
  for (const char16_t* name : {u"A", u"B", u"C", u"D", u"E", u"F"}) AddField({.name = name});
  std::string seen;
  // The walk outlives three deletions: A removes itself, B removes its successor C, so D comes
  // next, and E removes the whole group, which ends the walk before F.
  WalkFields(*KXGrp::FindGrpPo(u"G"), 0, [&](_FldS& field) {
    seen += static_cast<char>(field.name[0]);
    if (seen == "A") FldDelFldF(&field);
    if (seen == "AB") FldDelFldF(field.NextInGroup());
    if (seen == "ABDE") KXGrp::DelGrpF(field.group);
    return kSuccess;
  });
  EXPECT_EQ(seen, "ABDE");
}

TEST_F(Attributes, AreReadFromTheirText) {
  const std::u16string long_value = u"a=" + std::u16string(300, u'x');
  const struct {
    const char16_t* text;
    std::string pairs;
    ResultCode result = kSuccess;
  } cases[] = {
      {u"a=1;b=2 ;", "[a|1][b|2]"},
      {u"a=1;A=2", "[a|1]"},
      {u"a=x;;y", "[a|x;y]"},
      {u"a=b=c", "[a|b=c]"},
      {u"a=1;;;b=2", "[a|1;][b|2]"},
      {u";a=1", ""},
      {u"a=1;b", "[a|1]", kBadParameter},
      {long_value.c_str(), "[a|" + std::string(255, 'x') + "]"},
  };
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  for (const auto& c : cases) {
    _ListHeaderS list;
    AttrInitListV(&list);
    EXPECT_EQ(AttrParseListF(&list, c.text), c.result);
    EXPECT_EQ(Pairs(list), c.pairs);
    AttrDelAllAttrV(&list);
  }
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

TEST_F(Attributes, AreChangedAndDeleted) {
  _ListHeaderS list, other;
  AttrInitListV(&list), AttrInitListV(&other);
  AttrParseListF(&list, u"a=1;b=2");
  _AttrS* b = AttrFindAttrH(&list, u"B");
  EXPECT_EQ(AttrSetValF(b, u"3 "), kSuccess);
  // Cloning a list onto itself must stop at its old end and not chase the entries it appends. It
  // gives a, b, a, b, from which the first b is then deleted; unlike parsing, it accepts repeated
  // names.
  EXPECT_EQ(AttrCloneAttrListF(&list, &list), kSuccess);
  EXPECT_EQ(AttrDelAttrF(&list, b), kSuccess);
  EXPECT_EQ(Pairs(list), "[a|1][a|1][b|3]");
  EXPECT_EQ(AttrDelAttrF(&list, b), kBadHandle);
  EXPECT_EQ(AttrGetValPsz(b), nullptr);
}

}  // namespace
