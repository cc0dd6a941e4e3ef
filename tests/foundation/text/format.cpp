#include <gtest/gtest.h>

#include <cstdarg>

#include "foundation/text/format.h"
#include "platform/code_page.h"
#include "zqkrnl/strfmt.h"

namespace {

std::string Formatted(const char16_t* format, uint32_t size, FormatArguments arguments, bool join = false) {
  std::u16string output(size + 4, u'#');
  uint32_t length = FormatInto(output.data(), size, format, arguments, join);
  EXPECT_EQ(output.substr(size), u"####") << "written behind the buffer";
  EXPECT_EQ(output[length], 0);
  return platform::Utf8(output.substr(0, length));
}

ResultCode CallVariadic(char16_t* output, uint32_t size, uint32_t join, const char16_t* format, ...) {
  va_list list;
  va_start(list, format);
  ResultCode result = StrPSPrintExF(format, output, size, join, list);
  va_end(list);
  return result;
}

TEST(Formatter, WritesEachDirectiveAsItsArgumentAsks) {
  const void* high = reinterpret_cast<const void*>(0x123456789ABCDEF0);
  struct {
    const char16_t* format;
    uint32_t size;
    FormatArgument argument;
    const char* expected;
  } cases[] = {
      {u"A%dB", 10, 42, "A42B"},
      {u"%d", 12, INT32_MIN, ""},
      {u"%d", 13, INT32_MIN, "-2147483648"},
      {u"%i|", 10, -1, "-1|"},
      {u"%ld", 10, 7, "7d"},
      {u"%u", 20, -1, "4294967295"},
      {u"%u", 20, uint64_t{0x100000007}, "7"},
      {u"%x", 20, 255, "000000ff"},
      {u"%X", 20, 255, "000000FF"},
      {u"%X", 20, high, "9ABCDEF0"},
      {u"%h", 30, uint64_t{0x100000002}, "0x00000001:0x00000002"},
      {u"%h", 22, uint64_t{0x100000002}, ""},
      {u"%s", 4, u"ABCDEF", "ABC"},
      {u"%S|", 20, u"AB   ", "AB|"},
      {u"%S|", 20, u"   ", "|"},
      {u"%S", 4, u"A     B", "A  "},
      {u"%A.", 20, "caf\xE9 \x80", "café €."},
      {u"%A", 4, "abc", ""},
      {u"%c%c", 10, u'é', "é"},
      {u"100%%", 10, 0, "100%"},
      {u"50%", 10, 0, "50"},
      {u"%q", 10, 0, "q"},
      {u"", 10, 0, ""},
      {u"abc", 1, 0, ""},
  };
  for (auto& c : cases)
    EXPECT_EQ(Formatted(c.format, c.size, {c.argument}), c.expected) << platform::Utf8(c.format);
}

TEST(Formatter, LeavesOutPiecesThatDoNotFitAndGoesOn) {
  EXPECT_EQ(Formatted(u"%d", 3, {12345}), "");
  EXPECT_EQ(Formatted(u"A%d%d", 4, {42, 7}), "A7") << "the piece's argument is consumed";
  EXPECT_EQ(Formatted(u"%s%d", 4, {u"ABC", 7}), "ABC");
}

TEST(Formatter, WritesNothingForAMissingOrUnfittingArgument) {
  EXPECT_EQ(Formatted(u"[%s][%d][%S][%X][%A][%m][%c]", 40, {}), "[][][][][][][]");
  EXPECT_EQ(Formatted(u"[%s][%d][%A]", 40, {42, u"text", u"wide"}), "[][][]");
  EXPECT_EQ(Formatted(u"[%s][%S][%A]", 40,
                      {static_cast<const char16_t*>(nullptr), static_cast<const char16_t*>(nullptr),
                       static_cast<const char*>(nullptr)}),
            "[][][]");
}

TEST(Formatter, JoinsLineEndsOnlyWhenAsked) {
  EXPECT_EQ(Formatted(u"A\r\n\r\nB", 10, {}, true), "A\r\nB");
  EXPECT_EQ(Formatted(u"A\r\n\r\nB", 10, {}), "A\r\n\r\nB");
  EXPECT_EQ(Formatted(u"A\nB\n", 10, {}, true), "A\r\nB\r\n");
  EXPECT_EQ(Formatted(u"A\n\nB", 4, {}, true), "AB") << "the pair does not fit";
}

TEST(Formatter, TakesVariableArgumentsByTheFormat) {
  char16_t output[200];
  EXPECT_EQ(CallVariadic(output, 200, 0, u"%s %d %% %q %S|%A %u %c %X %h", u"text", -5, u"padded  ", "ansi",
                         7u, u'Z', 255u, uint64_t{3} << 32),
            kSuccess);
  EXPECT_EQ(platform::Utf8(output), "text -5 % q padded|ansi 7 Z 000000FF 0x00000003:0x00000000");

  EXPECT_EQ(
      CallVariadic(output, 200, 0, u"%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%d%s",
                   1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3,
                   4, 5, 6, 7, u"end"),
      kSuccess);
  EXPECT_EQ(platform::Utf8(output), "1234567891234567891234567891234567end");
}

TEST(HandleText, GoesBothWays) {
  char16_t text[22];
  StrCnvHndToTxtV(0xFFFFFFFF00000001, text);
  EXPECT_EQ(platform::Utf8(text), "0xFFFFFFFF:0x00000001");

  struct {
    const char16_t* text;
    ResultCode result;
    uint64_t handle;
  } cases[] = {
      {u"0xFFFFFFFF:0x00000001", kSuccess, 0xFFFFFFFF00000001},
      {u"0x0000000A:0x0000000b", kSuccess, 0xA0000000B},
      {u"0X0000000a:0X0000000B and more", kSuccess, 0xA0000000B},
      {u"0x1:0x2", kBadParameter, 99},
      {u"0x0000000A:0x0000000", kBadParameter, 99},
      {u"0x0000000A 0x0000000B", kBadParameter, 99},
      {u"0x0000000G:0x0000000B", kBadParameter, 99},
      {u" 0x0000000A:0x0000000", kBadParameter, 99},
      {u"", kBadParameter, 99},
      {nullptr, kBadParameter, 99},
  };
  for (auto& c : cases) {
    uint64_t handle = 99;
    EXPECT_EQ(StrCnvTxtToHndF(c.text, &handle), c.result);
    EXPECT_EQ(handle, c.handle);
  }
}

}  // namespace
