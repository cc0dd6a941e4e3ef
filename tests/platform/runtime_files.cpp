/*
 * Checks the file calls in the style of the C runtime, which report failures through errno, and
 * the text streams built for reading and writing lines. The tests run on the fixture's drive D and
 * compare the results with the bytes that the host finds in the files. Sharing between open
 * descriptors, planned failures, the time zone and the printer device are state beyond a single
 * call. For streams the order counts: written text may wait in memory, so it is flushed, cut or
 * closed before the file is examined.
 */
#include "platform/runtime_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/files.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

class RuntimeFiles : public DriveTest {
 protected:
  // Returns the result, or the negative errno after a failure.
  template <class Result>
  static int64_t Try(Result result) {
    // This puts the result and the error into one value, so one comparison checks both: -EACCES
    // means failed for that reason, and zero or more means success.
    return result < 0 ? -errno : static_cast<int64_t>(result);
  }
};

TEST_F(RuntimeFiles, OpeningTellsMissingAndRefusedApart) {
  Write("f", "content");
  // A missing folder gives ENOENT even when the file may be created. Opening a folder for writing
  // gives EACCES, and a colon within the name gives EINVAL.
  const struct {
    const char16_t* path;
    int flags;
    int error;
  } rows[] = {
      {u"none", _O_RDONLY, ENOENT}, {u"none\\f", _O_RDWR | _O_CREAT, ENOENT}, {u"none", _O_WRONLY, ENOENT},
      {u".", _O_RDWR, EACCES},      {u"D:a:b", _O_RDWR | _O_CREAT, EINVAL},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(_wsopen(row.path, row.flags, _SH_DENYNO), -1);
    EXPECT_EQ(errno, row.error) << Utf8(row.path);
  }
  const int source = _wsopen(u"f", _O_RDONLY, _SH_DENYWR);
  // The refusal has to come before the file is emptied, or the reader that is still open would
  // lose its content.
  EXPECT_EQ(Try(_wsopen(u"f", _O_WRONLY | _O_CREAT | _O_TRUNC, _SH_DENYRW)), -EACCES);
  EXPECT_EQ(Read("f"), "content");
  EXPECT_EQ(_close(source), 0);
  // This succeeds now that the reader is closed. It shares nothing, so even a reader is refused
  // until it is closed in turn.
  const int destination = _wsopen(u"f", _O_WRONLY | _O_CREAT | _O_TRUNC, _SH_DENYRW);
  EXPECT_EQ(Try(_wsopen(u"f", _O_RDONLY, _SH_DENYNO)), -EACCES);
  EXPECT_EQ(_close(destination), 0);
}

TEST_F(RuntimeFiles, AFileMadeWithoutWritePermissionIsWrittenOnce) {
  // The missing permission applies to later opens; the descriptor that made the file can still
  // write to it.
  const int descriptor = _wsopen(u"f", _O_WRONLY | _O_CREAT, _SH_DENYNO, _S_IREAD);
  EXPECT_EQ(_write(descriptor, "abc", 3), 3);
  EXPECT_EQ(_close(descriptor), 0);
  EXPECT_EQ(Try(_wsopen(u"f", _O_WRONLY, _SH_DENYNO)), -EACCES);
}

TEST_F(RuntimeFiles, ADescriptorIsNeverOneOfTheStandardThree) {
  const int saved = dup(0);
  // The host gives out the lowest free number, so with standard input closed a plain open would
  // get 0. The original input is put back at the end.
  close(0);
  const int descriptor = _wsopen(u"f", _O_RDWR | _O_CREAT, _SH_DENYNO);
  EXPECT_GT(descriptor, 2);
  EXPECT_EQ(_write(descriptor, "abc", 3), 3);
  EXPECT_EQ(_close(descriptor), 0);
  dup2(saved, 0);
  close(saved);
}

TEST_F(RuntimeFiles, BytesPositionsAndSizes) {
  const int f = _wsopen(u"f", _O_RDWR | _O_CREAT | _O_TRUNC, _SH_DENYNO);
  char buffer[20] = {};
  EXPECT_EQ(_write(f, "0123456789", 10), 10);
  EXPECT_EQ(_lseek(f, 0, SEEK_END), 10);
  // At the end of the file a read gives 0 and no error. From position 7 only 3 of the 20 bytes
  // asked for are left.
  EXPECT_EQ(_read(f, buffer, 5), 0);
  EXPECT_EQ(_lseek(f, 7, SEEK_SET), 7);
  EXPECT_EQ(_read(f, buffer, 20), 3);
  EXPECT_STREQ(buffer, "789");
  EXPECT_EQ(_chsize(f, 4), 0);
  EXPECT_EQ(_lseek(f, 0, SEEK_END), 4);
  EXPECT_EQ(Try(_lseek(f, -1, SEEK_SET)), -EINVAL);
  EXPECT_EQ(_close(f), 0);
  EXPECT_EQ(Try(_close(f)), -EBADF);
  EXPECT_EQ(Try(_read(f, buffer, 1)), -EBADF);
  EXPECT_EQ(Try(_write(f, buffer, 1)), -EBADF);
}

TEST_F(RuntimeFiles, ADescriptorOfTheHostProgramWorks) {
  // This descriptor comes from the host's own open, so the calls below must also work without a
  // preceding _wsopen.
  const int f = open((folder_ / "host").c_str(), O_RDWR | O_CREAT, 0600);
  EXPECT_EQ(_write(f, "abc", 3), 3);
  EXPECT_EQ(_lseek(f, 0, SEEK_END), 3);
  EXPECT_EQ(_close(f), 0);
  EXPECT_EQ(Read("host"), "abc");
}

TEST_F(RuntimeFiles, AFullDiskIsToldApart) {
  // One write passes and those after it fail with a full disk. The part of a name is matched
  // against the path in drive form.
  PlanFailure({.operation = Operation::kWrite, .name_part = u"D:\\f", .pass = 1, .error = kErrorDiskFull});
  const int f = _wsopen(u"f", _O_RDWR | _O_CREAT, _SH_DENYNO);
  EXPECT_EQ(_write(f, "a", 1), 1);
  EXPECT_EQ(Try(_write(f, "b", 1)), -ENOSPC);
  ClearFailurePlan();
  // This failure is a short write: 2 of the 4 bytes arrive and the call returns 2. The "b" was
  // never written, so the file ends up as "a" followed by "cd".
  PlanFailure({.operation = Operation::kWrite, .name_part = u"f", .fail = 1, .short_count = 2});
  EXPECT_EQ(_write(f, "cdef", 4), 2);
  EXPECT_EQ(_close(f), 0);
  EXPECT_EQ(Read("f"), "acd");
}

TEST_F(RuntimeFiles, RenamingNeverOverwrites) {
  Write("a", "a");
  Write("b", "b");
  // The host's own rename would replace b without a word, so the target has to be refused. Both
  // files must still have their content afterwards.
  EXPECT_EQ(Try(_wrename(u"a", u"b")), -EEXIST);
  EXPECT_EQ(Read("a") + Read("b"), "ab");
  EXPECT_EQ(_wrename(u"a", u"c"), 0);
  EXPECT_EQ(Read("c"), "a");
  EXPECT_EQ(_wremove(u"c"), 0);
  EXPECT_EQ(Try(_wremove(u"c")), -ENOENT);
}

TEST_F(RuntimeFiles, ACopyCanBeGivenTheWriteTimeOfItsSource) {
  Write("source", "12345");
  Write("copy", "12345");
  const Moment written{1'000'000'000, 123'456'700};
  ASSERT_EQ(_wutime(u"source", written, written), 0);
  FileStatus source, copy;
  ASSERT_EQ(_wstat(u"source", source), 0);
  EXPECT_EQ(source.size, 5u);
  EXPECT_EQ(source.write, written);
  EXPECT_EQ(_wutime(u"copy", source.write, source.write), 0);
  ASSERT_EQ(_wstat(u"copy", copy), 0);
  EXPECT_EQ(copy.write, written);
  EXPECT_EQ(copy.access, written);
  // Setting the times changes access and write but not creation, which stays at the moment the
  // test made the file.
  EXPECT_GT(copy.creation.seconds, written.seconds);
  EXPECT_EQ(Try(_wstat(u"none", copy)), -ENOENT);
  EXPECT_EQ(Try(_wutime(u"none", written, written)), -ENOENT);
  // This is 4 GiB, the first size that doesn't fit 32 bits. The call fails and doesn't report a
  // wrapped size.
  fs::resize_file(folder_ / "copy", 0x1'0000'0000);
  EXPECT_EQ(_wstat(u"copy", copy), -1);
}

TEST_F(RuntimeFiles, LocalTimeFollowsTheZone) {
  SetTimeZone("+02:00");
  SystemTime time;
  // Two hours later it is 01:59:59 on 1 January 2024, so year, month and day all change. Months
  // count from 1. Negative times and those too far ahead are refused.
  ASSERT_EQ(_localtime64_s(time, 1'704'067'199), 0);  // 2023-12-31 23:59:59 UTC
  EXPECT_EQ(time.year, 2024);
  EXPECT_EQ(time.month, 1);
  EXPECT_EQ(time.hour, 1);
  EXPECT_EQ(time.second, 59);
  EXPECT_NE(_localtime64_s(time, -1), 0);
  EXPECT_NE(_localtime64_s(time, INT64_MAX), 0);
}

TEST_F(RuntimeFiles, TheRawPrinterGetsBytesAppended) {
  EXPECT_EQ(_wsopen(u"PRN", _O_WRONLY, _SH_DENYNO), -1);
  // The file has content before the printer is opened, and the open doesn't ask for appending. The
  // bytes must still land behind that content.
  Write("device", "before ");
  SetRawPrinterDevice((folder_ / "device").string());
  const int printer = _wsopen(u"PRN", _O_WRONLY, _SH_DENYNO);
  EXPECT_GT(printer, 2);
  EXPECT_EQ(_write(printer, "page\f", 5), 5);
  EXPECT_EQ(_close(printer), 0);
  // PRN is a device in either case of its letters and can't be removed like a file.
  EXPECT_EQ(_wremove(u"prn"), -1);
  EXPECT_EQ(Read("device"), "before page\f");
}

// ---- Text streams

std::string ReadAll(TextStream& stream, size_t size = 256) {
  // Each piece is followed by a bar to show where ReadLine stopped: "a\r\nb\nc" becomes
  // "a\n|b\n|c|".
  std::string lines;
  // Filled with x and not with nulls, so ReadLine has to end each piece itself.
  std::u16string buffer(size, u'x');
  while (stream.ReadLine(buffer.data(), size)) lines.append(Utf8(buffer.c_str())).append("|");
  return lines;
}

TEST_F(RuntimeFiles, TextIsReadByItsMarkOrItsFirstCharacterBeyondAscii) {
  // Without a mark the first character beyond ASCII decides: C3 A9 is valid UTF-8, but E9 before a
  // "t" isn't, and the C3 A9 after it is then read as two ANSI characters. In marked UTF-8, bytes
  // that form no character are read one by one as ANSI, so nothing is lost. An odd last byte of
  // UTF-16 is kept too. Texts with nulls inside need their length given.
  const struct {
    std::string bytes;
    const char* lines;
    TextEncoding encoding;
  } rows[] = {
      {"a\r\nb\nc", "a\n|b\n|c|", TextEncoding::kAnsi},
      {"\x80 caf\xE9\r\n", "\u20AC caf\u00E9\n|", TextEncoding::kAnsi},
      {"caf\xC3\xA9", "caf\u00E9|", TextEncoding::kPlainUtf8},
      {"\xE9t\xC3\xA9", "\u00E9t\u00C3\u00A9|", TextEncoding::kAnsi},
      {"\xEF\xBB\xBF"
       "caf\xC3\xA9\r\n\xF0\x9F\x98\x80\r",
       "caf\u00E9\n|\U0001F600\r|", TextEncoding::kUtf8},
      {"\xEF\xBB\xBF"
       "a\xFF"
       "b\xC3\nc\xE2\x82",
       "a\u00FFb\u00C3\n|c\u00E2\u201A|", TextEncoding::kUtf8},
      {std::string("\xFF\xFE"
                   "a\0\r\0\n\0\xAC\x20"
                   "!",
                   11),
       "a\n|\u20AC!|", TextEncoding::kUtf16Little},
      {std::string("\xFE\xFF\0a\0\r\0\n\x20\xAC", 10), "a\n|\u20AC|", TextEncoding::kUtf16Big},
      {"", "", TextEncoding::kAnsi},
      {"\n\n", "\n|\n|", TextEncoding::kAnsi},
  };
  for (const auto& row : rows) {
    Write("f", row.bytes);
    const auto stream = TextStream::Open(u"f", "r");
    ASSERT_TRUE(stream);
    EXPECT_EQ(ReadAll(*stream), row.lines);
    EXPECT_EQ(stream->encoding(), row.encoding);
  }
  EXPECT_FALSE(TextStream::Open(u"none", "r"));
  EXPECT_FALSE(TextStream::Open(u"none", "r+"));
}

TEST_F(RuntimeFiles, ALongLineComesInPieces) {
  // A buffer of 256 holds 255 characters and the null, so 300 are split into 255 and 45, and only
  // the last piece has the line end.
  Write("f", std::string(300, 'x') + "\r\nend");
  EXPECT_EQ(ReadAll(*TextStream::Open(u"f", "r")),
            std::string(255, 'x') + "|" + std::string(45, 'x') + "\n|end|");
  Write("f",
        "\xEF\xBB\xBF"
        "ab\xF0\x9F\x98\x80"
        "c");
  // Three characters fit. After "ab" one place is left, but the next character takes two units, so
  // the piece ends early and the following one holds both units and the "c".
  EXPECT_EQ(ReadAll(*TextStream::Open(u"f", "r"), 4), "ab|\U0001F600c|") << "a character is not torn apart";
  // In this long text the reader's blocks end within characters and within line ends.
  std::string text = "\xEF\xBB\xBF", lines;
  for (int i = 0; i < 20000; ++i) {
    text += "\u20AC\r\n";
    lines += "\u20AC\n|";
  }
  Write("f", text);
  EXPECT_EQ(ReadAll(*TextStream::Open(u"f", "r")), lines);
}

TEST_F(RuntimeFiles, ASavedTextKeepsItsEncodingAndMark) {
  const struct {
    TextEncoding encoding;
    std::string bytes;
  } rows[] = {
      {TextEncoding::kAnsi, "\x80\r\n"},
      {TextEncoding::kUtf8, "\xEF\xBB\xBF\xE2\x82\xAC\r\n"},
      {TextEncoding::kPlainUtf8, "\xE2\x82\xAC\r\n"},
      {TextEncoding::kUtf16Little, std::string("\xFF\xFE\xAC\x20\r\0\n\0", 8)},
      {TextEncoding::kUtf16Big, std::string("\xFE\xFF\x20\xAC\0\r\0\n", 8)},
  };
  for (const auto& row : rows) {
    // The line end is written as two characters in each encoding, and only kUtf8 and the two
    // UTF-16 forms begin with a mark. Reading the file back must find the same encoding, so that a
    // text can be saved again as it was.
    const auto stream = TextStream::Open(u"f", "w", row.encoding);
    EXPECT_TRUE(stream->Write(u"\u20AC\n"));
    EXPECT_TRUE(stream->Close());
    EXPECT_EQ(Read("f"), row.bytes);
    const auto saved = TextStream::Open(u"f", "r");
    EXPECT_EQ(ReadAll(*saved), "\u20AC\n|");
    EXPECT_EQ(saved->encoding(), row.encoding);
  }
}

TEST_F(RuntimeFiles, ACharacterWithoutAFormIsNotReplaced) {
  const auto ansi = TextStream::Open(u"f", "w");
  EXPECT_TRUE(ansi->Write(u"ab"));
  // The letter has no place in the ANSI code page. The whole call is refused, the "c" included,
  // and no question mark is put in its place. The text written before stays, and the stream can
  // still be closed without error.
  EXPECT_FALSE(ansi->Write(u"c\u0416"));
  EXPECT_TRUE(ansi->Close());
  EXPECT_EQ(Read("f"), "ab");
  const auto utf8 = TextStream::Open(u"g", "w", TextEncoding::kUtf8);
  // Half of a surrogate pair has no form in UTF-8 either.
  EXPECT_FALSE(utf8->Write(u"\xD800x"));
}

TEST_F(RuntimeFiles, AStreamIsCutWhereItStands) {
  Write("f", "one\r\ntwo\r\nthree\r\n");
  const auto stream = TextStream::Open(u"f", "r+");
  char16_t line[256];
  EXPECT_TRUE(stream->ReadLine(line, 256));
  // The stream may already have read beyond the first line, but the text has to go right after it,
  // at byte 5. It covers "two", and the cut at byte 8 removes the rest. The file is examined while
  // the stream is open, so the cut must also bring out waiting text.
  EXPECT_TRUE(stream->Write(u"2\n"));
  EXPECT_TRUE(stream->CutHere());
  EXPECT_EQ(Read("f"), "one\r\n2\r\n");
}

TEST_F(RuntimeFiles, AFailedReadIsNotTakenForTheEndOfTheFile) {
  const std::string content(100'000, '\n');
  Write("f", content);
  // The first read passes and later ones fail. The file is large enough to need more than one.
  PlanFailure({.operation = Operation::kRead, .pass = 1});
  const auto stream = TextStream::Open(u"f", "r+");
  ASSERT_TRUE(stream);
  ReadAll(*stream);
  EXPECT_TRUE(stream->has_failed());
  // For the caller a failed read looks like the end of the lines. Cutting there would throw away
  // the part that was never read, so the stream refuses and the file keeps its full size.
  EXPECT_FALSE(stream->CutHere());
  EXPECT_FALSE(stream->Close());
  EXPECT_EQ(Read("f").size(), content.size());
  // The plan still holds, and opening already reads from the file, so here the open itself fails.
  EXPECT_FALSE(TextStream::Open(u"f", "r"));
  EXPECT_EQ(errno, EIO);
}

TEST_F(RuntimeFiles, AFullDiskMakesTheStreamFail) {
  PlanFailure({.operation = Operation::kWrite, .name_part = u"f", .pass = 1, .error = kErrorDiskFull});
  const auto stream = TextStream::Open(u"f", "w");
  EXPECT_TRUE(stream->Write(u"a"));
  EXPECT_TRUE(stream->Flush());
  // This write succeeds because the text only waits in memory. The full disk shows at the flush,
  // and closing reports it again, so a caller who checks only Write would miss the loss.
  EXPECT_TRUE(stream->Write(u"b"));
  EXPECT_FALSE(stream->Flush());
  EXPECT_FALSE(stream->Close());
}

}  // namespace
}  // namespace platform
