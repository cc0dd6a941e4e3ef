#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "siblings/scripts.h"
#include "tests/fields/with_fields.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strpad.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Conversions : public WithFields {
 protected:
  Conversions() {
    UseNumberLocale(u"$", u',', u' ');
    UseDateLocale(2, u'.', u'h');
  }

  // Returns the db form as a text: a packet as its six numbers.
  static std::string DbForm(const _FldS* field) {
    if (field->Type().db_content != Content::kPacket) return Stored(field);
    if (memcmp(field->db_value, &kBlankDatePacket, sizeof kBlankDatePacket) == 0) return "";
    std::string numbers;
    for (char16_t number : std::span(field->db_value, 6)) numbers += std::to_string(number) + " ";
    return numbers.substr(0, numbers.size() - 1);
  }

  static void Fetch(_FldS* field, const void* db_value) {
    FldChgDbValF(field, db_value);
    FldSetDbValValidStateF(field);
  }
};

constexpr NewField kAmount = {.type = kFldCurrency, .size = 20, .display_mask = u"#,###,###,###,###,###.##$"},
                   kDate = {.type = kFldDate}, kTime = {.type = kFldTime},
                   kDateTime = {.type = kFldDateTime, .size = 19},
                   kColours = {.type = kFldNumericMultipleChoice, .choices = u"R,G,B"},
                   kPhone = {.type = kFldFormattedString, .size = 6, .input_mask = u"_(##_)#.-##"};

TEST_F(Conversions, GoRoundAllThreeForms) {
  const struct {
    NewField field;
    const char16_t* program;
    const char *shown, *stored;
  } cases[] = {
      {kAmount, u"-9007199254740993.5", "-9 007 199 254 740 993,50$", "-9007199254740993.5"},
      {{.type = kFldDecimal, .display_flags = 2}, u"0.25", "      0,25", "0.25"},
      {kDate, u"2019/12/25", "25.12.2019", "2019 12 25 0 0 0"},
      {kTime, u"08:30:15", "08h30h15", "1980 1 1 8 30 15"},
      {kDateTime, u"2048/02/29 23:59:59", "29.02.2048 23h59h59", "2048 2 29 23 59 59"},
      {kDateTime, u"", "", ""},
      {{.type = kFldLogical, .choices = u"1=Y,0=N"}, u"0", "N", "0"},
      {{.type = kFldAlphanumericChoice, .display_flags = 3, .choices = u"red=R"}, u"red", "    R", "red"},
      {{.type = kFldMultipleChoice, .choices = u"a=R,b=G"}, u"b,a", "G,R", "b,a"},
      {kColours, u"6", "G,B", "6"},
      {kPhone, u"123-45", "(12)3-45", "123-45"},
      {{.type = kFldMemo, .size = 300}, u" été", " été", " été"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    _FldS* field = AddField(c.field);
    const std::string program = platform::Utf8(c.program);
    EXPECT_EQ(FldChgValF(nullptr, field, c.program, true), kSuccess);
    EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
    EXPECT_EQ(DbForm(field), c.stored);
    Type(field, u"?");
    EXPECT_EQ(FldCnvDbValToValF(field, true), kSuccess);
    EXPECT_EQ(Shown(field), c.shown);

    std::u16string buffer(field->value_size + 1, u'?');
    const auto size = static_cast<uint32_t>(buffer.size());
    EXPECT_EQ(FldCnvValFromProgToExtWithFldF(c.program, buffer.data(), size, field), kSuccess);
    EXPECT_EQ(platform::Utf8(buffer.c_str()), c.shown);
    EXPECT_EQ(FldCnvValFromExtToProgWithFldF(field->value, buffer.data(), size, field), kSuccess);
    EXPECT_EQ(platform::Utf8(TrimRight(buffer.c_str())), program);
    char16_t* text;
    bool caller_frees;
    EXPECT_EQ(FldCnvTxtToPrgValF(field, field->value, buffer.data(), size, &text, &caller_frees), kSuccess);
    EXPECT_EQ(platform::Utf8(text), program);
    EXPECT_FALSE(caller_frees);
    FldDelFldF(field);
  }
}

// The mask leaves a positive number's last place to the sign that it lacks.
TEST_F(Conversions, JustifyNumbersOfBothSignsToOneEdgeAndStoreThemAsBefore) {
  for (const char16_t* number : {u"7.65", u"-7.65"}) {
    std::string stored[2];
    for (const uint32_t justification : {0u, +kJustifyRight}) {
      _FldS* field = AddField({.type = kFldDecimal,
                               .size = 9,
                               .decimals = 2,
                               .display_flags = justification,
                               .display_mask = u"##,###.##"});
      const size_t edge = field->value_size - (!justification && number[0] != u'-');
      Type(field, number);
      EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess);
      EXPECT_EQ(field->Value().Text().size(), edge) << "typed";
      EXPECT_EQ(FldChgValF(nullptr, field, number, true), kSuccess);
      EXPECT_EQ(field->Value().Text().size(), edge) << "calculated";
      EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
      stored[justification != 0] = platform::Utf8(field->DbValue().Text());
      EXPECT_EQ(FldCnvDbValToValF(field, true), kSuccess);
      EXPECT_EQ(field->Value().Text().size(), edge) << "read";
      FldDelFldF(field);
    }
    EXPECT_EQ(stored[0], stored[1]);
  }
}

TEST_F(Conversions, ReadWhatWasTyped) {
  const struct {
    NewField field;
    const char16_t* typed;
    const char* stored;
    ResultCode result = kSuccess;
  } cases[] = {
      {kAmount, u"1,2,3", "", kInvalidValue},
      {kAmount, u"1-2", "", kInvalidValue},
      {kAmount, u"--5", "", kInvalidValue},
      {{.type = kFldDecimal, .size = 4, .display_mask = u"#####.##"}, u"12,05", "", kInvalidValue},
      {{.type = kFldDecimal, .size = 4, .display_mask = u"#####.##"}, u"-1234", "", kInvalidValue},
      {kDate, u"30.02.2019", "", kInvalidValue},
      {kTime, u"08:30", "1980 1 1 8 30 0"},
      {kTime, u"7:55", "1980 1 1 7 0 0"},
      {kTime, u"25", "", kInvalidValue},
      {kTime, u"08:-1", "", kInvalidValue},
      {kDateTime, u"25/12/2019", "2019 12 25 0 0 0"},
      {kDateTime, u"25/12/2019 08:60", "", kInvalidValue},
      {kColours, u"", ""},
      {kColours, u"R,X", "", kInvalidValue},
      {{.type = kFldNumericMultipleChoice, .attributes = kAttrRequired}, u"", "0"},
      {{.type = kFldNumericChoice}, u"R", "", kBadParameter},
      {{.type = kFldNumericChoice, .size = 1, .choices = u"1=A,12=B"}, u"B", "", kInvalidValue},
      {{.type = kFldMultipleChoice, .size = 4, .choices = u"10=A,20=B"}, u"A,B", "", kInvalidValue},
      {kPhone, u"(  ) -", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    _FldS* field = AddField(c.field);
    field->DbValue().Put(u"old");
    Type(field, c.typed);
    EXPECT_EQ(FldExCnvValToDbValF(field, true, false), c.result);
    EXPECT_EQ(DbForm(field), c.stored);
    EXPECT_TRUE(field->state & kValDbValid);
    EXPECT_THAT(TakeEvents(), ElementsAre("1145 F 0"));
    FldDelFldF(field);
  }
}

TEST_F(Conversions, KeepToTheBuffersOfCallers) {
  std::vector<uint8_t> packet(14, 0xEE);  // from an odd address
  EXPECT_EQ(FldCnvSourceToDbDestF(u" ", &packet[1], 12, kFldDate, nullptr, nullptr, 0), kSuccess);
  EXPECT_EQ(std::string(packet.begin(), packet.end()), "\xEE            \xEE");
  EXPECT_EQ(FldCnvSourceToDbDestF(u"08", &packet[1], 11, kFldTime, nullptr, nullptr, 0), kBadParameter);
  char16_t text[9];
  EXPECT_EQ(FldCnvSourceToDbDestF(u"(12)3", text, 8, kFldFormattedString, nullptr, kPhone.input_mask, 0),
            kSuccess);
  EXPECT_EQ(platform::Utf8(text), "123");

  _FldS* raw = AddField({.type = kFldRaw, .size = 3});
  const std::vector<uint8_t> bytes = {0, 0, 7};
  for (auto convert : {FldCnvValFromExtToProgWithFldF, FldCnvValFromProgToExtWithFldF}) {
    std::vector<uint8_t> output(6, 0xEE);
    EXPECT_EQ(convert(reinterpret_cast<const char16_t*>(bytes.data()),
                      reinterpret_cast<char16_t*>(output.data()), 6, raw),
              kSuccess);
    EXPECT_THAT(output, ElementsAre(0, 0, 7, 0, 0, 0));
  }
  EXPECT_EQ(FldCnvValFromExtToProgWithFldF(u"", text, 1, raw), kBadHandle);

  _FldS* date = AddField({.name = u"D", .type = kFldDate});
  FldCnvValFromProgToExtWithFldF(u"2019/12/25 08:30:00", text, 9, date);
  EXPECT_EQ(text[0], 0);
  FldCnvValFromProgToExtWithFldF(u"2019/12/25", text, 9, date);
  EXPECT_EQ(platform::Utf8(text), "25.12.20");
}

TEST_F(Conversions, GiveScriptsABlockWhenTheBufferIsTooSmall) {
  char16_t buffer[3], *text;
  bool caller_frees;
  EXPECT_EQ(FldCnvTxtToPrgValF(AddField({}), u"abc ", buffer, 3, &text, &caller_frees), kSuccess);
  EXPECT_EQ(platform::Utf8(text), "abc");
  EXPECT_TRUE(caller_frees);
  EXPECT_EQ(MemFreeF(text), kSuccess);

  char16_t handle[22];
  siblings::VarCnvHndToTxtV(u"abcd", 8, handle);
  _FldS* raw = AddField({.name = u"EIGHT", .type = kFldRaw, .size = 8});
  EXPECT_EQ(FldCnvTxtToPrgValF(raw, u"abcd", nullptr, 0, &text, &caller_frees), kSuccess);
  EXPECT_EQ(platform::Utf8(text), platform::Utf8(handle));
  raw = AddField({.name = u"SIX", .type = kFldRaw, .size = 6});
  EXPECT_EQ(FldCnvTxtToPrgValF(raw, u"abc", nullptr, 0, &text, &caller_frees), kBadParameter);
}

TEST_F(Conversions, KeepRawDataThatNoValueHolds) {
  _FldS* raw = AddField({.type = kFldRaw, .size = 40000});
  std::vector<uint8_t> bytes(40000, 7), copy(40000);
  bytes[0] = bytes[1] = 0;
  Fetch(raw, bytes.data());
  EXPECT_EQ(FldCnvDbValToValF(raw, true), kSuccess);
  raw->NewValue().Bytes().back() = bytes[kMostValueSize - 1] = 9;
  EXPECT_EQ(FldCnvValToDbDestF(raw, copy.data()), kSuccess);
  EXPECT_TRUE(copy == bytes);
  EXPECT_EQ(FldCnvValToDbValF(raw), kSuccess);
  EXPECT_TRUE(std::ranges::equal(raw->DbValue().Bytes(), bytes));
}

TEST_F(Conversions, FromTheDbFormSetTheState) {
  _FldS* field = AddField({.type = kFldNumericChoice, .choices = u"R,G"});
  Type(field, u"R");
  EXPECT_EQ(FldExCnvDbValToValF(field, true, kRaiseFldDbToValue), kSuccess);
  EXPECT_EQ(Shown(field), "") << "the db form is not valid";
  EXPECT_EQ(field->state, 0x249u);
  EXPECT_THAT(TakeEvents(), IsEmpty());

  Fetch(field, u"2");
  EXPECT_EQ(FldCnvDbValToValF(field, true), kSuccess);
  EXPECT_EQ(field->state, 0x47u);
  EXPECT_THAT(TakeEvents(), ElementsAre("1146 F 0", "1151 F 0"));
  EXPECT_EQ(FldExCnvDbValToValF(field, false, 0), kSuccess);
  EXPECT_EQ(field->state, 0x24Du);
  EXPECT_EQ(FldCnvDbSourceToValF(u"0", field), kSuccess) << "0 is no choice";
  EXPECT_EQ(Shown(field) + Stored(field), "2");
  EXPECT_EQ(field->state, 0x47u);
}

TEST_F(Conversions, ShowTheirFailuresButNoPassword) {
  for (bool secret : {false, true}) {
    const uint32_t attributes = secret ? kAttrEchoOff : 0u;
    _FldS* date = AddField({.name = u"D", .type = kFldDate, .attributes = attributes});
    _FldS* choice = AddField({.type = kFldAlphanumericChoice, .attributes = attributes, .choices = u"R"});
    const _DatePacketS packet = {2019, 2, 0x2020, 0, 0, 0};
    EXPECT_EQ(FldCnvDbSourceToValF(&packet, date), kInvalidFieldDate);
    EXPECT_NE(FldCnvDbSourceToValF(u"pink ", choice), kSuccess);
    Type(choice, u"tan");
    EXPECT_EQ(FldCnvValToDbValF(choice), kSuccess);
    EXPECT_THAT(
        boxes_.TakeTexts(),
        ElementsAre(AllOf(HasSubstr(secret ? "'**********'" : "'00.02.2019'"), HasSubstr("field D (")),
                    HasSubstr(secret ? "'****'" : "'pink'"),
                    HasSubstr(secret ? "G, Field = F\nValue=***." : "G, Field = F\nValue=tan.")));
    FldDelAllFldF();
  }
}

TEST_F(Conversions, OfAGroupGoOnAfterAFailureUnlessSilent) {
  WatchLines();
  _FldS* outside = AddField({.name = u"OUT", .attributes = kAttrOutOfLine});
  EXPECT_EQ(FldGrpExCnvAllValToDbValF(u"G", 0, false), kNotFound);
  EXPECT_EQ(FldGrpCnvAllDbValToValF(u"NONE"), kNotFound);
  _FldS *date = AddField({.name = u"D", .type = kFldDate}), *text = AddField({});
  Type(outside, u"x"), Type(date, u"never"), Type(text, u"y");

  EXPECT_EQ(FldGrpExCnvAllValToDbValF(u"G", 0, true), kInvalidValue);
  EXPECT_EQ(Stored(text), "");
  EXPECT_EQ(FldGrpCnvAllValToDbValF(u"g"), kSuccess);
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
  EXPECT_EQ(Stored(outside) + Stored(text), "y");
  EXPECT_THAT(TakeEvents(), ElementsAre("1150 G 0", "1148 G 0"));

  const _DatePacketS packet = {2019, 2, 30, 0, 0, 0};
  Fetch(date, &packet), Fetch(text, u"z");
  lines_changed_ = 0;
  EXPECT_EQ(FldGrpCnvAllDbValToValF(u"G"), kSuccess);
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
  EXPECT_EQ(Shown(outside) + Shown(date) + Shown(text), "xz");
  EXPECT_THAT(TakeEvents(), ElementsAre("1149 G 0", "1151 D 0", "1151 F 0", "1147 G 0"));
  EXPECT_EQ(lines_changed_, 1u);
}

// ---- Copying

using Copies = Conversions;

TEST_F(Copies, GetTheStateThatTheOptionsAskFor) {
  _FldS *source = AddField({.name = u"FROM"}), *destination = AddField({});
  const struct {
    uint32_t options, of_source, before, after;
  } cases[] = {
      {0, 0x2, 0x12, 0x259},
      {kCopyAsValid | kCopyAsUnchanged, 0, 0x208, 0x43},
      {kCopyMergingState | kCopyAsValid, 0x209, 0x3, 0x9},
      {kCopyMergingState, 0x2, 0x20A, 0x20A},
      {kCopyWithState | kCopyMergingState, 0x17, 0x268, 0x23},
      {kCopyWithState | kCopyToDbForm, 0, 0, 0x4},
  };
  for (const auto& c : cases) {
    source->state = c.of_source, destination->state = c.before;
    EXPECT_EQ(FldCopyFldToFldF(nullptr, source, destination, c.options), kSuccess);
    EXPECT_EQ(destination->state, c.after) << &c - cases;
    EXPECT_THAT(TakeEvents(), ElementsAre("1151 F 3"));
  }
}

TEST_F(Copies, CrossTypes) {
  _FldS *phone = AddField(kPhone), *text = AddField({.name = u"TEXT", .size = 200});
  _FldS* dashed = AddField({.name = u"DASHED", .type = kFldFormattedString, .input_mask = u"#_/##.-##"});
  _FldS* small = AddField({.name = u"SMALL", .type = kFldRaw, .size = 5});
  _FldS* large = AddField({.name = u"LARGE", .type = kFldRaw, .size = 300});
  Type(phone, u"(12)3-45"), Type(large, u"old bytes");
  FldCopyFldToFldF(nullptr, phone, dashed, 0);
  FldCopyFldToFldF(nullptr, phone, text, 0);
  EXPECT_EQ(Shown(dashed) + " " + Shown(text), "1/23-45 123-45");

  FldCopyFldToFldF(nullptr, text, small, 0);
  EXPECT_THAT(std::vector(small->Value().Bytes().begin(), small->Value().Bytes().end()),
              ElementsAre('1', 0, '2', 0, '3'));
  FldCopyFldToFldF(nullptr, small, large, 0);
  EXPECT_EQ(platform::Utf8(large->value), "123");
  FldCopyFldToFldF(nullptr, phone, large, 0);
  EXPECT_EQ(platform::Utf8(large->value), "123-45");

  FldClearValF(phone);
  FldCopyFldToFldF(nullptr, phone, text, 0);
  EXPECT_EQ(Shown(text), "");
}

TEST_F(Copies, PairTheFieldsOfTwoGroups) {
  Type(AddField({.name = u"A", .attributes = kAttrKey, .column = u"X"}), u"a");
  Type(AddField({.name = u"B", .attributes = kAttrKey | kAttrOutOfLine, .column = u"Y"}), u"b");
  Type(AddField({.name = u"C", .column = u""}), u"c");
  _FldS* const to[] = {AddField({.group = u"TO", .name = u"A", .attributes = kAttrKey, .column = u"Y"}),
                       AddField({.group = u"TO", .name = u"B", .column = u"X"}),
                       AddField({.group = u"TO", .name = u"C", .attributes = kAttrKey, .column = u""})};
  for (auto [options, shown] : {std::pair<uint32_t, const char*>{0, "a,b,c"},
                                {kCopyByColumn, "b,a,"},
                                {kCopyOnlyKeys, "a,,"},
                                {kCopyOnlyKeys | kCopyByColumn, "b,,"}}) {
    FldGrpClearAllValF(u"TO");
    EXPECT_EQ(FldGrpCopyAllFldToFldF(nullptr, u"G", u"TO", options), kSuccess);
    EXPECT_EQ(Shown(to[0]) + "," + Shown(to[1]) + "," + Shown(to[2]), shown);
  }
  EXPECT_EQ(FldGrpCopyAllFldToFldF(nullptr, u"G", u"NONE", 0), kNotFound);
}

// ---- Stamping

TEST_F(Conversions, StampTheFieldsThatAskForIt) {
  platform::SetTimeZone("UTC");
  platform::SetClock(platform::ToFileTime({1577262615, 0}), 0);
  _FldS* made =
      AddField({.name = u"MADE", .type = kFldDateTime, .attributes = kAttrStampOnInsert | kAttrOutOfLine});
  _FldS* seen = AddField({.name = u"SEEN", .type = kFldTime, .attributes = kAttrStampOnUpdate});
  _FldS* text = AddField({.attributes = kAttrStampOnUpdate});
  Type(text, u"x");

  EXPECT_EQ(FldGrpStampAllStampableFldF(u"G", kStampForInsert), kSuccess);
  EXPECT_EQ(platform::Utf8(made->value) + Shown(seen), "25.12.2019 08");
  EXPECT_EQ(DbForm(made), "2019 12 25 8 0 0");
  EXPECT_EQ(made->state, 0x20Fu);
  EXPECT_EQ(FldGrpStampAllStampableFldF(u"G", kStampForUpdate), kSuccess);
  EXPECT_EQ(Shown(seen) + " " + Stored(text), "08h30h15 x");
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("non-date field.\nField=F,")));
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 MADE 4", "1151 SEEN 4"));
  EXPECT_EQ(FldGrpStampAllStampableFldF(u"NONE", kStampForUpdate), kNotFound);
}

}  // namespace
