/*
 * Checks how a group's values travel between its fields, a flat line of fixed slots, a packed form
 * of that line and a key buffer. The fixture builds one group of four fields and brings their
 * typed text into database form; the tests then compare buffers byte for byte. A buffer filled
 * with question marks beforehand shows which bytes a call left alone.
 */
#include "tests/fields/with_fields.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

using testing::ElementsAre;
using namespace std::string_literals;

namespace {

// Among the fields is one of raw data, after which all others lie at odd addresses.
class Lines : public WithFields {
 protected:
  Lines() {
    UseDateLocale(1, u'/', u':');
    // The length is given because the value starts with a zero byte.
    raw_->NewValue().Put("\0\1 ", 3);
    Type(code_, u" A");
    Type(date_, u"2019/12/25");
    for (_FldS* field : {raw_, code_, note_, date_}) FldCnvValToDbValF(field);
  }

  static std::string Blanks(size_t count) {
    std::string blanks;
    while (count--) blanks += " \0"s;
    return blanks;
  }

  _FldS* raw_ = AddField({.name = u"RAW", .type = kFldRaw, .size = 3});
  _FldS* code_ = AddField({.name = u"CODE", .size = 21, .attributes = kAttrKey});
  _FldS* note_ = AddField({.name = u"NOTE", .size = 8, .attributes = kAttrOutOfLine});
  _FldS* date_ = AddField({.name = u"DATE", .type = kFldDate, .attributes = kAttrKey | kAttrOutOfLine});
  // Text takes two bytes a character, so CODE has 4 + 19 * 2 = 42. The date is made of 16-bit
  // numbers, low byte first: E3 07 is 2019, octal 14 is 12, octal 31 is 25.
  const std::string kRaw = "\0\1 "s, kCode = " \0A\0"s + Blanks(19), kDate = "\xE3\7\14\0\31\0\0\0\0\0\0\0"s;
};

TEST_F(Lines, ArePackedAndUnpacked) {
  std::string line(FldComputeAllGrpFldValSizeU(u"G"), '?'), unpacked = line, compact(line.size() + 16, '?');
  EXPECT_EQ(FldCopyAllGrpFldToBufF(u"G", line.data()), kSuccess);
  EXPECT_EQ(line, kRaw + kCode + Blanks(8) + kDate);
  compact.resize(FldGrpPackLineBufU(u"G", line.data(), compact.data()));
  // Each value follows a four-byte count. CODE counts 2 characters, its trailing blanks dropped,
  // and NOTE 0; RAW and DATE count bytes, and RAW keeps its final blank.
  EXPECT_EQ(compact, "\3\0\0\0"s + kRaw + "\2\0\0\0 \0A\0"s + "\0\0\0\0"s + "\14\0\0\0"s + kDate);
  FldGrpUnpackLineBufV(u"G", compact.data(), unpacked.data());
  EXPECT_EQ(unpacked, line);

  // The count claims 5 bytes for a slot of 3. The two surplus bytes must be skipped, or the next
  // count would be read from the wrong place.
  compact.replace(0, 7, "\5\0\0\0"s + kRaw + "xx");
  FldGrpUnpackLineBufV(u"G", compact.data(), unpacked.data());
  EXPECT_EQ(unpacked, line) << "a count beyond the slot";
}

TEST_F(Lines, HaveKeys) {
  std::string key(FldGrpGetPrimKeyValSizeU(u"G"), '?'), line(FldComputeAllGrpFldValSizeU(u"G"), '?');
  // B is typed but not converted, so the key is still built from the converted " A".
  Type(code_, u"B");
  EXPECT_EQ(FldGrpCopyPrimKeyValToBufF(u"G", key.data()), kSuccess);
  EXPECT_EQ(key, kCode + kDate);
  EXPECT_EQ(FldGrpCopyPrimKeyBufToLineBufF(u"G", key.data(), line.data()), kSuccess);
  EXPECT_EQ(line, "???" + kCode + std::string(16, '?') + kDate);
  EXPECT_EQ(FldCmpPrimKeyF(u"G", key.data(), true), -1);
  EXPECT_THAT(TakeEvents(), ElementsAre("1145 CODE 0"));

  for (auto [unchanged, state] : {std::pair{true, 0x47u}, {false, 0x24Du}}) {
    code_->state = 0;
    EXPECT_EQ(FldGrpSetPrimKeyValFromBufF(u"G", key.data(), unchanged), kSuccess);
    EXPECT_EQ(Shown(code_), " A");
    EXPECT_EQ(code_->state, state);
    EXPECT_EQ(FldCmpPrimKeyF(u"G", key.data(), false), 0);
  }

  Type(date_, u"");
  EXPECT_EQ(FldGrpExCopyPrimKeyValToBufF(u"G", key.data(), true, false), kSuccess);
  EXPECT_EQ(key, kCode + std::string(12, ' ')) << "as in a new field";
}

TEST_F(Lines, KeepToTheKeyWhenAHandlerAddsToIt) {
  std::string key(FldGrpGetPrimKeyValSizeU(u"G") + 20, '?');
  // Each event adds one more key field while the key is being copied. The call must report this
  // and still write no more than the key it began with.
  on_event_ = [](uint32_t, _FldS*, void*) { return !AddField({.attributes = kAttrKey}); };
  EXPECT_EQ(FldGrpExCopyPrimKeyValToBufF(u"G", key.data(), true, true), kBufferTooShort);
  EXPECT_EQ(key, kCode + kDate + std::string(20, '?'));
}

TEST_F(Lines, NeedFields) {
  AddField({.group = u"KEYLESS"});
  char buffer[1] = {};
  EXPECT_EQ(FldGrpGetPrimKeyValSizeU(u"KEYLESS") + FldComputeAllGrpFldValSizeU(u"NONE"), 0u);
  // Without key fields nothing can differ, so the comparison answers 0, while setting a key fails.
  EXPECT_EQ(FldCmpPrimKeyF(u"KEYLESS", buffer, false), 0);
  EXPECT_EQ(FldGrpSetPrimKeyValFromBufF(u"KEYLESS", buffer, true), kNotFound);
  EXPECT_EQ(FldCopyAllGrpFldToBufF(u"NONE", buffer), kNotFound);
  EXPECT_EQ(FldGrpPackLineBufU(u"NONE", buffer, buffer), 0u);
}

}  // namespace
