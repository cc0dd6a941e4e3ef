// Classic fields in a virtual screen.
#include "tests/support/new_field.h"
#include "tests/ui/screens/with_screens.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/strpad.h"

namespace {

class FieldDisplay : public WithScreens {
 protected:
  static _FldS* Placed(const NewField& definition, uint32_t column, uint32_t line, const char16_t* value) {
    _FldS* field = AddField(definition);
    FldSetPromptPosInVsF(field, 1, line);
    FldSetValPosInVsF(field, column, line);
    FldChgRawValF(nullptr, field, value, true, kReasonCaller);
    return field;
  }
  _VsScrnS* screen_ = VsCreateScrnH(16, 4, kVsWraps);
};

TEST_F(FieldDisplay, DrawsPromptsAndValuesButNoPassword) {
  Placed({.name = u"NAME", .prompt = u"Name"}, 6, 1, u"a\tb");
  Placed({.name = u"PASS", .attributes = kAttrEchoOff, .prompt = u"Pass"}, 6, 2, u"secret");
  Placed({.name = u"HIDDEN", .attributes = kAttrHidden, .prompt = u"No"}, 6, 3, u"no");
  EXPECT_EQ(FldGrpDispAllPromptF(u"G", screen_), kSuccess);
  EXPECT_EQ(FldGrpDispAllValF(u"G", screen_), kSuccess);
  EXPECT_EQ(TextOf(screen_), "Name a b|Pass|");
  EXPECT_THAT(CursorOf(screen_), testing::Pair(1, 1));
}

TEST_F(FieldDisplay, EndsADescriptionAtTheEdgeAndWipesTheFormerOne) {
  _FldS* field = Placed(
      {.type = kFldAlphanumericChoice, .size = 20, .display_size = 1, .choices = u"A:On,I:Out of service"}, 6,
      1, u"I");
  FldDispValF(screen_, field);
  EXPECT_EQ(TextOf(screen_), "     I Out of se|");
  FldChgRawValF(screen_, field, u"A", true, kReasonCaller);
  EXPECT_EQ(TextOf(screen_), "     A On|");
}

TEST_F(FieldDisplay, ANumberWithLittleRoomGivesUpBlanksAndNoDigit) {
  for (const uint32_t justification : {0u, +kJustifyRight}) {
    _FldS* field = Placed({.name = justification ? u"A" : u"B",
                           .type = kFldDecimal,
                           .size = 9,
                           .display_flags = justification,
                           .display_mask = u"##,###.##"},
                          1, justification + 1, u"    -7.65");
    EXPECT_EQ(FldSetValDispSizeF(field, 6), kSuccess);
    EXPECT_EQ(FldDispValF(screen_, field), kSuccess);
    char16_t text[7];
    EXPECT_EQ(FldFmtValTxtF(field, u"    40.00", text, 6), kSuccess);
    EXPECT_EQ(platform::Utf8(text), " 40.00");
  }
  EXPECT_EQ(TextOf(screen_), " -7.65|| -7.65|");
}

TEST_F(FieldDisplay, StopsAtAFieldOutsideTheScreen) {
  Placed({.name = u"FAR"}, 17, 1, u"far");
  Placed({.name = u"NEAR"}, 1, 2, u"near");
  EXPECT_EQ(FldGrpDispAllValF(u"G", screen_), kBadPosition);
  EXPECT_EQ(TextOf(screen_), "");
  EXPECT_EQ(FldGrpDispAllValF(u"G", nullptr), kSuccess);
}

TEST_F(FieldDisplay, TellsOfEveryValueAlsoWithoutAScreen) {
  static int notices;
  notices = 0;
  Placed({.name = u"A"}, 1, 1, u"a");
  _FldS* field = Placed({.name = u"B"}, 1, 2, u"b");
  FldSetEventHandlerP([](_FldS*, uint32_t code) { notices += code == kDisplayValue; });
  FldGrpDispAllValF(u"G", nullptr);
  FldDispValExF(screen_, field, kDrawOnForm);
  EXPECT_EQ(notices, 2);
}

}  // namespace
