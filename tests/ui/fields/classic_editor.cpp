// Typing into classic fields, and the clipboard.
#include "platform/desktop/test_hooks.h"
#include "tests/siblings/forms/with_forms.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/strpad.h"

namespace {

using namespace platform;
using namespace siblings;

class ClassicEditor : public WithForms {
 protected:
  // Opens a form with this field alone, and selects its value.
  void Edit(NewField definition, const char16_t* value) {
    FormFreeF(form_);
    const std::u16string group = u"E" + Utf16(std::to_string(++groups_));
    definition.group = group.c_str();
    field_ = PlacedField(definition, 11, 1);
    form_ = RecordForm(group.c_str());
    FormSetFldValF(form_, field_, value, false, kReasonCaller, true);
    FormResetEditF(form_);
  }
  // Presses keys. "<" ">" "^" "$" stand for left, right, home and end; "[" "]" for the first two with Shift;
  // "~" for delete, "|" for insert.
  void Keys(std::u16string_view keys) {
    const std::map<char16_t, uint32_t> named = {{u'<', kKeyLeft},
                                                {u'>', kKeyRight},
                                                {u'^', kKeyHome},
                                                {u'$', kKeyEnd},
                                                {u'[', kWithShift | kKeyLeft},
                                                {u'~', kKeyDelete},
                                                {u'|', kKeyInsert},
                                                {u']', kWithShift | kKeyRight},
                                                {u'\1', kWithControl | 1},
                                                {u'\5', kWithControl | 5}};
    for (const char16_t key : keys) FldProcessCFldChrV(form_, named.contains(key) ? named.at(key) : key);
  }

  Form* form_ = nullptr;
  _FldS* field_ = nullptr;
  int groups_ = 0;
};

TEST_F(ClassicEditor, KeysChangeValueAndCellsInStep) {
  const NewField text = {.size = 5}, narrow = {.size = 6, .display_size = 3};
  const NewField masked = {.type = kFldFormattedString, .size = 4, .input_mask = u"_(>L#_)##"};
  const NewField to_the_right = {
      .type = kFldFormattedString, .size = 4, .display_flags = kJustifyRight, .input_mask = u"##_-##"};
  const struct {
    NewField field;
    const char16_t *value, *keys;
    const char *result, *shown = nullptr;
  } cases[] = {
      {text, u"abc", u"xЖ", "xЖ"},
      {text, u"abc", u"^>xyz", "axybc"},
      {text, u"abc", u"^|xy\b|", "x c"},
      {text, u"   12", u"$3<<<4", "4123"},
      {text, u"   12", u"^>3", "312"},
      {text, u"abc", u"$\b^\b~", "b"},
      {text, u"abcde", u"$[[[]x", "abcx"},
      {text, u"abcde", u"^]]~", "cde"},
      {{.type = kFldUpperAlphanumeric}, u"", u"ab", "AB"},
      {{.type = kFldNumber}, u"", u"1x2", "1x2"},
      {narrow, u"abcdef", u"^~x", "xbcdef", "xbc"},
      {narrow, u"abcdef", u"^>\5", "a"},
      {narrow, u"abcdef", u"x", "x"},
      {narrow, u"a  def", u"~x", "x"},
      {narrow, u"abcdef", u"^]]~x", "xcdef", "xcd"},
      {narrow, u"abcde", u"^>xy", "axbcde", "axb"},
      {narrow, u"abcdef", u"^>\b~", "cdef", "cde"},
      {masked, u"(  )  ", u"a1234", "(A1)23"},
      {masked, u"(A1)23", u"$\b\b\b", "(A )"},
      {masked, u"(A1)23", u"b", "(B )"},
      {to_the_right, u"  12-", u"$34", "12-34"},
      {to_the_right, u"  12-", u"^>>>\b3", "13-"},
      {{.size = 3, .attributes = kAttrEchoOff}, u"", u"abc^x", "abc", ""},
      {{.type = kFldMemo, .size = 20}, u"memo", u"x~\b", "memo"},
      {text, u"ab", u"$😀\b", "ab"},
      {text, u"a😀b", u"^>~", "ab"},
      {text, u"a😀b", u"$<<c", "ac😀b"},
      {text, u"abcd", u"$x😀", "abcdx"},
      {text, u"35",
       u"<\1"
       u"5",
       "5"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(Utf8(test.keys));
    Edit(test.field, test.value);
    Keys(test.keys);
    EXPECT_EQ(Value(field_), test.result);
    EXPECT_EQ(Trimmed(Utf16(Shown(form_, 1).substr(1))), test.shown ? test.shown : test.result);
    EXPECT_EQ(FldIsValChgB(field_), field_->type != kFldMemo);
    ExpectNoStalePixels(form_);
  }
}

// Without a sign, the masked number is shorter than the value's room. What is typed after it must not be
// lost.
TEST_F(ClassicEditor, AMaskedNumberGrowsAtItsEnd) {
  Edit({.type = kFldDecimal, .size = 9, .decimals = 2, .display_mask = u"##,###.##"}, u"");
  for (const bool is_validated : {false, true}) {
    FormSetFldValF(form_, field_, u"12.5", true, kReasonCaller, false);
    if (is_validated) FldValidValF(nullptr, nullptr, field_);
    FormResetEditF(form_);
    Keys(u"$78");
    EXPECT_EQ(Value(field_), "12.5078");
  }
}

TEST_F(ClassicEditor, ANewValueIsTypedOverUnlessItAnswersAKey) {
  Edit({}, u"");
  FldChgRawValF(FormScreenH(form_), field_, u"1030", false, kReasonCaller);
  Keys(u"10");
  EXPECT_EQ(Value(field_), "10");
  handler_ = [&](uint32_t event, void*, void*) {
    if (event == kEventFldAnswerChanged && Value(field_) == "10a")
      FldChgRawValF(FormScreenH(form_), field_, u"10A", false, kReasonCaller);
    return 0;
  };
  Keys(u"ab");
  handler_ = nullptr;
  EXPECT_EQ(Value(field_), "10Ab");
}

TEST_F(ClassicEditor, AMaskedNumberIsWideEnoughForItsSign) {
  UseNumberLocale(u"$", u'.', u',');
  Edit({.type = kFldDecimal, .size = 6, .decimals = 2, .display_size = 6, .display_mask = u"###.##"},
       u"-12.34");
  FldValidValF(nullptr, nullptr, field_);
  EXPECT_THAT(Utf8(Utf16(Shown(form_, 1))), testing::HasSubstr("-12.34"));
  Keys(u"$ \b");
  FldCnvValToDbValF(field_);
  EXPECT_EQ(Utf8(field_->DbValue().Text()), "-12.34");
}

TEST_F(ClassicEditor, AKeyThatFindsNothingToTakeAwayLeavesWhatTheMaskHides) {
  UseNumberLocale(u"$", u'.', u',');
  Edit({.type = kFldDecimal, .size = 9, .decimals = 4, .display_mask = u"##,###.##"}, u"");
  FldChgDbValF(field_, u"12.3456");
  FldSetDbValValidStateF(field_);
  FldCnvDbValToValF(field_, true);
  FormResetEditF(form_);
  Keys(u"$~>\b\5");
  EXPECT_FALSE(FldIsValChgB(field_));
  FldCnvValToDbValF(field_);
  EXPECT_EQ(Utf8(field_->DbValue().Text()), "12.3456");
  Keys(u"$\b");
  EXPECT_TRUE(FldIsValChgB(field_));
}

TEST_F(ClassicEditor, CutsAndPastesButLosesAndShowsNothing) {
  Edit({.type = kFldNumber, .size = 8}, u"12345");
  driver::MoveMouse(SurfaceOf(form_), PixelOf(form_, field_, 1));
  driver::HoldButton();
  driver::MoveMouse(SurfaceOf(form_), PixelOf(form_, field_, 3));
  driver::ReleaseButton();
  driver::Pump();
  driver::HoldClipboard(true);
  Press(VK_DELETE, {VK_SHIFT});
  EXPECT_EQ(FldPasteToCFldF(form_), kInUse);
  EXPECT_EQ(Value(field_), "12345");
  driver::HoldClipboard(false);
  Press('X', {VK_CONTROL});
  Press(VK_END);
  Press(VK_INSERT, {VK_SHIFT});
  EXPECT_EQ(Value(field_), "14523");
  driver::SetClipboardText(u"6x7");
  EXPECT_EQ(FldPasteToCFldF(form_), kValueTruncated);
  EXPECT_EQ(Value(field_), "14523") << "all or nothing";

  Edit({.attributes = kAttrEchoOff}, u"secret");
  for (const uint32_t message : {WM_COPY, WM_CUT}) SendMessageW(SurfaceOf(form_), message, 0, 0);
  EXPECT_EQ(driver::ClipboardText(), u"6x7");
  EXPECT_EQ(Value(field_), "secret");
  SendMessageW(SurfaceOf(form_), WM_PASTE, 0, 0);
  EXPECT_EQ(Value(field_), "6x7");

  Edit({.display_size = 3}, u"abcdef");
  Press('X', {VK_CONTROL});
  EXPECT_EQ(Value(field_), "");
  EXPECT_EQ(driver::ClipboardText(), u"abcdef");
}

TEST_F(ClassicEditor, BearsHandlersThatDeleteTheField) {
  for (const uint32_t fatal : {kEventFldCharacterCheck, kEventFldAnswerChanged}) {
    Edit({}, u"");
    handler_ = [&](uint32_t event, void*, void*) { return event == fatal ? FldDelFldF(field_) : 0; };
    driver::SetClipboardText(u"abc");
    EXPECT_EQ(FldPasteToCFldF(form_), kValueTruncated);
    handler_ = nullptr;
    Type(u"x\t");
    EXPECT_EQ(FormCurFldH(form_), nullptr);
  }
}

}  // namespace
