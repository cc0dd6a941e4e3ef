// Codes with empty places in front go from a table to justified fields on both forms, and back.
#include "siblings/forms.h"
#include "tests/program/records/with_records.h"
#include "tests/support/new_control.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldvalid.h"

namespace {

using namespace platform;
using namespace siblings;
using testing::ElementsAre;

// The masks have no literal, so nothing on the screen tells the empty places from the blanks of the
// justification.
class JustifiedCodes : public WithRecords, public testing::WithParamInterface<std::tuple<uint32_t, bool>> {
 protected:
  // Takes the place of a field that the fixture has made: that one is deleted first, then a
  // formatted field of the same group and name is added with the justification and mask of the
  // running parameter. Both masks have four places for characters, as the size is 4; the one with
  // a literal puts it after the second place.
  static _FldS* Replace(const char16_t* group, const char16_t* name, const char16_t* table) {
    const auto [justification, has_literal] = GetParam();
    FldDelFldF(Field(group, name));
    return AddField({.group = group,
                     .name = name,
                     .type = kFldFormattedString,
                     .size = 4,
                     .table = table,
                     .display_flags = justification,
                     .input_mask = has_literal ? u"??_-??" : u"????"});
  }
};
// Display flags 0 to 3, each with and without the literal, give 4 x 2 = 8 runs of each test.
INSTANTIATE_TEST_SUITE_P(Justified, JustifiedCodes,
                         testing::Combine(testing::Range(0u, 4u), testing::Bool()));

TEST_P(JustifiedCodes, FindTheirRecordAsItsKey) {
  const auto [justification, has_literal] = GetParam();
  // Without row identifiers the record can be found by its key alone, so the blanks in front of
  // the code have to match. This must be set before StartAndFind.
  uses_row_ids_ = false;
  FldDelFldF(Field(u"V", u"SHOP"));
  // Here has_literal chooses the type, not a literal: either a formatted field with a mask of four
  // places or an alphanumeric one without a mask.
  AddField({.group = u"V",
            .name = u"SHOP",
            .type = has_literal ? kFldFormattedString : kFldAlphanumeric,
            .size = 4,
            .attributes = kAttrKey,
            .position = 1,
            .table = u"ORDERS",
            .display_flags = justification,
            .input_mask = has_literal ? u"????" : nullptr});
  // The three orders get the same code, so NO tells them apart and the update below may turn Ada's
  // row alone into Eve.
  Run(u"UPDATE ORDERS SET SHOP='  34'");
  StartAndFind();
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT SHOP||NAME FROM ORDERS ORDER BY NO"),
              ElementsAre("  34Nil", "  34Eve", "  34Tom"));
}

TEST_P(JustifiedCodes, KeepTheirPlacesInTheTableWhenTheUserChangesOne) {
  _FldS *name = Replace(u"V", u"NAME", u"ORDERS"), *item = Replace(u"H", u"ITEM", u"LINES");
  _CtlS* control = AddControl({.type = kCtlFormattedEdit, .field = name});
  Run(u"UPDATE ORDERS SET NAME='  34'");
  Run(u"UPDATE LINES SET ITEM='  34'");
  StartAndFind();
  // Backspace takes away the 4 and the 7 takes its place, so "  34" becomes "  37". The way to
  // press a key is passed in, as the edit control gets window messages and the list gets its
  // characters directly.
  const auto backspace_and_7 = [](auto press) {
    press(kKeyBackspace);
    press(u'7');
  };

  const Handle edit = CtlGetCtlWndH(CtlFindActiveCtlInstH(control), 0);
  ASSERT_EQ(FormSetFocusF(FormOfWndH(edit)), kSuccess);
  SendMessageW(edit, WM_KEYDOWN, VK_END, 0);
  backspace_and_7([&](uint32_t key) { SendMessageW(edit, WM_CHAR, key, 0); });
  EXPECT_EQ(FldGrpValidAllValF(u"V", true, true, nullptr, nullptr, nullptr, nullptr), kSuccess);
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT NAME FROM ORDERS ORDER BY NO"), ElementsAre("  34", "  37", "  34"));

  ASSERT_EQ(FormSetFocusF(List()), kSuccess);
  FormMakeFldCurF(List(), item, 0, kFormCaretAtPosition, kFormWithoutEvents);
  FldProcessCFldChrV(List(), kKeyEnd);
  backspace_and_7([](uint32_t key) { FldProcessCFldChrV(List(), key); });
  FormSelLineF(List(), 2, kFormWithoutEvents);
  EXPECT_EQ(FormValidLinesF(List()), kSuccess);
  EXPECT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  // The order without a number sorts first with its one line, so the changed first line of order 1
  // comes second.
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES ORDER BY NO,POS"),
              ElementsAre("  34", "  37", "  34", "  34", "  34"));
}

}  // namespace
