/*
 * Checks the files that carry a signature and date in front of their compressed blocks and the
 * signature again at the end, and their way through a list of folders. Names are built from
 * system, name, kind and language, Save and Load write and check one file, and propagation copies
 * it from one folder of the list to those after or before it. Failures are planned for single file
 * operations and then looked for in the result, the boxes and the trace lines. The last test lets
 * two processes work on the same files.
 */
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "platform/text.h"
#include "siblings/test_hooks.h"
#include "siblings/trace.h"
#include "tests/environment/files/file_fixture.h"
#include "tests/support/settings.h"
#include "zqkrnl/filevlt.h"

namespace {

using namespace std::string_literals;
using platform::Operation;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr _DatePacketS kDate = {2020, 2, 29, 12, 30, 44};
// The second folder ends with a backslash and the others do not; both forms must be accepted.
constexpr char16_t kFolders[] = u"D:\\a;D:\\b\\;D:\\c";

std::u16string Name(const char16_t* system, const char16_t* name, uint32_t sub_kind, uint32_t kind,
                    uint32_t folder = 0, bool name_only = true) {
  // The buffer holds a text beforehand, so the empty result of a refused name shows that the path
  // was cleared.
  char16_t path[261] = u"untouched";
  FileBuildMicroVltFileNameV(system, name, sub_kind, kind, folder, name_only, path);
  return path;
}

// The results of the single writes are not looked at: a failure stays with the handle, so the
// trailer returns it and the close repeats it. The body follows its four-byte size in pieces of
// 100 bytes, which do not match the blocks.
ResultCode Save(const char16_t* path, const std::string& body) {
  _BufFileS* file = FileOpenFileExH(path, kFileCreate | kFileCompressed, nullptr);
  if (!file) return kNotOpened;
  FileWriteMVltHeaderF(file, &kDate, kMVltSignature);
  const uint32_t size = body.size();
  FileWriteNByteV(file, &size, sizeof size, kCallersPlace);
  for (size_t at = 0; at < size; at += 100)
    FileWriteNByteV(file, &body[at], std::min<size_t>(100, size - at), kCallersPlace);
  const ResultCode result = FileWriteMVltTrailerF(file, &kDate, kMVltSignature);
  EXPECT_EQ(FileCloseFileF(file), result);
  return result;
}

// Tells three outcomes apart: the body, "(refused)" when the frame fails the check, and "(cut)"
// when the frame passes but fewer bytes follow than the size announces.
std::string Load(const char16_t* path, const _DatePacketS* date = &kDate,
                 const char16_t* signature = kMVltSignature) {
  _BufFileS* file = FileOpenFileExH(path, kFileCompressed, nullptr);
  std::string body = "(refused)";
  if (FileCheckMVltFileF(file, date, signature) == kSuccess) {
    uint32_t size = 0;
    FileReadNByteF(file, &size, sizeof size);
    // In a damaged file the size can be any number, so it is limited before memory is taken for
    // it.
    body.resize(std::min(size, 1u << 20));
    if (FileReadNByteF(file, body.data(), body.size()) != kSuccess) body = "(cut)";
  }
  FileCloseFileF(file);
  return body;
}

class MicroRepository : public FileFormatTest {
 protected:
  void SetUp() override {
    FileFormatTest::SetUp();
    UseLanguage(2);
    platform::CopyCut(CurrentSettings().home_folder, u"D:\\APP\\");
    // The first folder is relative and will be completed with the home folder to D:\APP\MICROVLT\,
    // while the second is used as it is.
    platform::CopyCut(CurrentSettings().micro_repository_paths, u"MICROVLT;D:\\shared\\");
    for (const char* folder : {"a", "b", "c"}) std::filesystem::create_directory(folder_ / folder);
    siblings::TraceSetLevel(u"General\\MicroVlt", 1);
    siblings::TraceCollectLines(&lines_);
  }
  void TearDown() override {
    // Collecting ends before the fixture is taken down, as the tracer holds a pointer to `lines_`.
    siblings::TraceCollectLines(nullptr);
    FileFormatTest::TearDown();
  }
  // Hands over the lines and empties the store, so a call returns only what was traced since the
  // last one.
  std::vector<std::string> Traced() {
    std::vector<std::string> texts;
    for (const siblings::TraceLine& line : std::exchange(lines_, {}))
      texts.push_back(platform::Utf8(line.text));
    return texts;
  }

 private:
  std::vector<siblings::TraceLine> lines_;
};

TEST_F(MicroRepository, FoldersComeWholeOrNotAtAll) {
  EXPECT_EQ(FileGetNbOfPathInMPathU(u""), 0u);
  // The empty part behind the last semicolon counts as a folder; only an empty list has none.
  EXPECT_EQ(FileGetNbOfPathInMPathU(u"A;B;"), 3u);
  // Numbers start at 0, and the maximum of 3 includes the closing backslash. "BC" gets one and
  // just fits, "AB\" needs none, and "BCD" would take 4, which gives 53. Result 30 stands for a
  // folder that is not in the list. On an error the buffer keeps its ###.
  const struct {
    const char16_t* paths;
    uint32_t number, result;
    std::u16string folder;
  } cases[] = {{u"A;BC", 1, 0, u"BC\\"},  {u"AB\\;C", 0, 0, u"AB\\"}, {u"A;B;", 2, 0, u"\\"},
               {u"A;BCD", 1, 53, u"###"}, {u"A;B", 2, 30, u"###"},    {nullptr, 0, 30, u"###"}};
  for (const auto& [paths, number, result, expected] : cases) {
    char16_t folder[4] = u"###";
    EXPECT_EQ(FileExtractPathFromMPathF(paths, number, 3, folder), result);
    EXPECT_EQ(folder, expected);
  }

  // A relative path gets the whole home folder, and one that starts with a single backslash gets
  // only its drive. In the last row 7 + 253 = 260 characters leave no place for the terminator, so
  // the path is emptied and a box shown.
  const std::pair<std::u16string, std::u16string> completions[] = {{u"MICROVLT\\", u"C:\\APP\\MICROVLT\\"},
                                                                   {u"\\TOP\\f.x", u"C:\\TOP\\f.x"},
                                                                   {u"E:cache", u"E:cache"},
                                                                   {u"\\\\host\\s\\", u"\\\\host\\s\\"},
                                                                   {u"//host/s", u"//host/s"},
                                                                   {std::u16string(253, u'x'), u""}};
  for (const auto& [given, expected] : completions) {
    char16_t path[260];
    platform::CopyCut(path, given);
    FileCompleteMVltPathV(u"C:\\APP\\", path);
    EXPECT_EQ(path, expected);
    EXPECT_EQ(Shown().size(), expected.empty());
  }
}

TEST_F(MicroRepository, NamesTellKindAndLanguage) {
  // The digits in the ending are the language. Blanks at the end are trimmed, and a system is cut
  // to 15 characters. A null or blank system leaves its folder out, and sub-kind 9 falls back to
  // M. Kind 3 has a fixed name, so even ".." does no harm there, and kind 10 takes the name
  // without an ending.
  EXPECT_EQ(Name(u"SALES ", u"CLIENTS  ", 0, 1), u"ZQWIN64\\SALES\\CLIENTS.S02u");
  EXPECT_EQ(Name(u"SIXTEEN_LETTERS_", u"M", 3, 1), u"ZQWIN64\\SIXTEEN_LETTERS\\M.V02u");
  EXPECT_EQ(Name(nullptr, u"M", 1, 1), u"ZQWIN64\\M.G02u");
  EXPECT_EQ(Name(u" ", u"M", 9, 1), u"ZQWIN64\\M.M02u");
  EXPECT_EQ(Name(nullptr, u"..", 0, 3), u"ZQWIN64\\TALVIK32.DAU");
  EXPECT_EQ(Name(u"S", u"a..b", 0, 10), u"ZQWIN64\\S\\a..b");
  EXPECT_FALSE(Exists("APP"));

  UseLanguage(1);
  // Asked for the full path, the call also creates the missing folders; the names above left the
  // drive as it was.
  EXPECT_EQ(Name(u"S", u"P", 0, 2, 0, false), u"D:\\APP\\MICROVLT\\ZQWIN64\\S\\P.P01u");
  EXPECT_TRUE(Exists("APP/MICROVLT/ZQWIN64/S"));
  UseSetting(nullptr, u"AddVersionToMVltPath", u"1");
  EXPECT_EQ(Name(nullptr, u"R", 0, 4, 1, false), u"D:\\shared\\8.00F Fix 1\\ZQWIN64\\R.R01u");
  EXPECT_TRUE(Exists("shared/8.00F Fix 1/ZQWIN64"));
  // The list has folders 0 and 1 only. Number 2 shows a box and gives a path without a folder in
  // front.
  EXPECT_EQ(Name(nullptr, u"R", 0, 4, 2, false), u"8.00F Fix 1\\ZQWIN64\\R.R01u");
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("FILEMAIN")));
}

TEST_F(MicroRepository, BlanksBehindAFolderAreNoPartOfIt) {
  platform::CopyCut(CurrentSettings().micro_repository_paths, u"MICROVLT  ;D:\\shared\\  ");
  EXPECT_EQ(Name(nullptr, u"N", 0, 10, 0, false), u"D:\\APP\\MICROVLT\\ZQWIN64\\N");
  EXPECT_EQ(Name(nullptr, u"N", 0, 10, 1, false), u"D:\\shared\\ZQWIN64\\N");
  Write("a/f", "content");
  // The blanks stand behind a plain folder and behind a backslash, and must be dropped from the
  // source as well as the target.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", u"D:\\a ;D:\\b\\ ", 0, kPropagateUp), 0);
  EXPECT_EQ(Read("b/f"), "content");
}

TEST_F(MicroRepository, NoNameLeadsOutOfTheFolder) {
  // Each text is tried as system and as name, which makes two boxes. The last one has its
  // backslash at the 16th character: it is refused although the cut to 15 would have removed it.
  for (const char16_t* bad : {u"..", u". ", u"..\\x", u"a/b", u"C:x", u"a\nb", u"fifteen letters\\x"}) {
    EXPECT_EQ(Name(bad, u"M", 0, 1, 0, false), u"");
    EXPECT_EQ(Name(u"S", bad, 0, 10, 0, false), u"");
    EXPECT_EQ(Shown().size(), 2u);
  }
  // Harmless at full length, this system becomes ".." once it is cut and its blanks are trimmed,
  // so the check has to cover the shortened form too.
  EXPECT_EQ(Name(u"..             x", u"M", 0, 1, 0, false), u"");
  EXPECT_EQ(Name(u"S", std::u16string(240, u'n').c_str(), 0, 1, 0, false), u"");
  EXPECT_EQ(Shown().size(), 2u);
  EXPECT_FALSE(Exists("APP"));
}

TEST_F(MicroRepository, TheFrameLiesAroundTheBlocks) {
  platform::SetTimeZone("+02:00");
  _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCreate | kFileCompressed, nullptr);
  FileWriteMVltHeaderF(file, &kDate, kMVltSignature);
  FileWriteNByteF(file, kRun.data(), kRun.size());
  FileWriteMVltTrailerF(file, &kDate, kMVltSignature);
  EXPECT_EQ(FileCloseFileF(file), kSuccess);
  const std::string signature = Utf16Bytes(u"HMQV8.01.0I");
  // In front stand 22 bytes of signature, two zeros and 12 of date, 36 in all, and the signature
  // ends the file without zeros. Neither is compressed; only the run between them is a block,
  // whose size word is 07 00.
  EXPECT_EQ(Read("f"),
            signature + "\0\0\xE4\x07\x02\0\x1D\0\x0C\0\x1E\0\x2C\0\x07\0"s + kImplodedRun + signature);
  struct stat status;
  ASSERT_EQ(stat((folder_ / "f").c_str(), &status), 0);
  EXPECT_EQ(status.st_mtime, 1582972244);  // 10:30:44 UTC
}

TEST_F(MicroRepository, OnlyAWholeFileOfTheRightDatePassesTheCheck) {
  const std::string body = Prose(300) + Utf16Bytes(u"é\U0001F600");
  ASSERT_EQ(Save(u"D:\\f", body), kSuccess);
  const std::string sound = Read("f"), signature = Utf16Bytes(kMVltSignature);
  EXPECT_THAT(sound,
              AllOf(testing::StartsWith(signature + "\0\0"s + BytesOf(kDate)), testing::EndsWith(signature)));
  GoOnInAnotherInstance();

  _DatePacketS other = kDate;
  ++other.second;
  EXPECT_EQ(Load(u"D:\\f"), body);
  // A null date leaves the date unchecked, but not the signature.
  EXPECT_EQ(Load(u"D:\\f", nullptr), body);
  EXPECT_EQ(Load(u"D:\\f", &other), "(refused)");
  EXPECT_EQ(Load(u"D:\\f", &kDate, kMVltSecuritySignature), "(refused)");
  // One byte less than the 36 of the header. Such a file is refused without a trace line, while a
  // header that fits with a wrong end, as below, is traced as corrupted.
  Write("f", sound.substr(0, 35));
  EXPECT_EQ(Load(u"D:\\f"), "(refused)");
  EXPECT_THAT(Traced(), ElementsAre());
  Write("f", sound + "x");
  EXPECT_EQ(Load(u"D:\\f"), "(refused)");
  EXPECT_THAT(Traced(),
              ElementsAre(AllOf(HasSubstr("File error. User : "),
                                HasSubstr("File = 'D:\\f'. Error code = 13 - The file is corrupted."))));

  ForEachDamage(sound, [&](const std::string& damaged) {
    Write("f", damaged);
    // The check looks at the first 36 bytes and the signature at the end. Damage between them
    // passes it and shows up only when the body is read, so "(cut)" or a wrong body counts as
    // accepted here.
    const bool frame_is_whole = damaged.starts_with(sound.substr(0, 36)) && damaged.ends_with(signature);
    EXPECT_EQ(Load(u"D:\\f") != "(refused)", frame_is_whole);
    Shown();
  });
}

TEST_F(MicroRepository, AMomentOfFullDiskIsToldOnceAndLeavesNoValidFile) {
  const std::string body = Prose(70000);
  // Seven writes are made: the header, four full blocks, the last block and the trailer. The body
  // with its size is 70004 bytes, of which 4 * 16384 = 65536 fill blocks and 4468 are left for the
  // last one.
  for (uint32_t pass = 0; pass < 7; ++pass) {
    FailOneWrite(pass);
    EXPECT_EQ(Save(u"D:\\f", body), kDestinationFull);
    // Writing the body has no result, so it shows the error. The last block and the trailer are written in a
    // call that returns it.
    EXPECT_EQ(Shown().size(), pass < 5 ? 1u : 0u);
    EXPECT_EQ(Load(u"D:\\f"), "(refused)");
    // The error belonged to the closed handle, so the same path can be written again at once.
    EXPECT_EQ(Save(u"D:\\f", body), kSuccess);
    EXPECT_TRUE(Load(u"D:\\f") == body);
  }
}

TEST_F(MicroRepository, PropagationKeepsBytesAndDate) {
  Save(u"D:\\b\\f", Noise(300000));
  // Up means towards higher numbers: from folder 1 only c gets a copy. Down from folder 2 then
  // reaches b and a, and a backslash in front of the name makes no difference.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", kFolders, 1, kPropagateUp), 0);
  EXPECT_FALSE(Exists("a/f"));
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"\\f", kFolders, 2, kPropagateDown), 0);
  EXPECT_TRUE(Read("a/f") == Read("c/f"));
  _BufFileS* file = FileOpenFileExH(u"D:\\a\\f", kFileRead, nullptr);
  _DatePacketS date;
  FileGetFileDateF(file, &date);
  EXPECT_EQ(BytesOf(date), BytesOf(kDate));
  FileCloseFileF(file);

  // A missing source is no error, as there is just nothing to copy.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"none", kFolders, 2, kPropagateUp), 0);
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"none", kFolders, 0, kPropagateDown), 0);
  // The second folder is the first one in other letters. Copying the file onto itself must be
  // refused, or its content could be lost.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", u"D:\\a;d:\\A\\;D:\\new", 0, kPropagateUp),
            kCopyDestinationInUse);
  EXPECT_TRUE(Read("a/f") == Read("c/f"));
}

// The part of the name limits a failure to one side of the copy: a\f is the source, b\f the
// target. Each failure has its own code in the trace, while the user sees the same box for all. A
// write that comes back short counts as a full disk, like error 112.
TEST_F(MicroRepository, AFailedCopyIsShownAndTheNextOneMade) {
  const struct {
    platform::PlannedFailure failure;
    const char* traced;
  } cases[] = {
      {{.operation = Operation::kOpen, .name_part = u"a\\f", .error = 2},
       "30 - The source file does not exist."},
      {{.operation = Operation::kOpen, .name_part = u"a\\f", .error = 5}, "-1 - The source file exists but"},
      {{.operation = Operation::kRead, .name_part = u"a\\f"}, "-2 - \"I/O\" error while reading"},
      {{.operation = Operation::kOpen, .name_part = u"b\\f", .error = 3}, "-3 - The destination directory"},
      {{.operation = Operation::kOpen, .name_part = u"b\\f", .error = 5}, "-4 - Insufficient rights"},
      {{.operation = Operation::kWrite, .name_part = u"b\\f"}, "-6 - \"I/O\" error while writting"},
      {{.operation = Operation::kClose, .name_part = u"b\\f"}, "-6 - "},
      {{.operation = Operation::kWrite, .name_part = u"b\\f", .error = 112},
       "-7 - Destination drive is full."},
      {{.operation = Operation::kWrite, .name_part = u"b\\f", .short_count = 1}, "-7 - "},
      {{.operation = Operation::kSetTimes, .name_part = u"b\\f"}, "-8 - Unable to change date"},
  };
  Write("a/f", "content");
  for (auto [failure, traced] : cases) {
    SCOPED_TRACE(traced);
    const bool is_full = std::string_view(traced).starts_with("-7");
    failure.fail = 1;
    // With two folders the failed copy is the last, so its 254 is returned. With three, the copy
    // to c succeeds afterwards and the result is 0. A full disk gives 0 in both cases.
    for (const char16_t* folders : {u"D:\\a;D:\\b", kFolders}) {
      // Copies from the round before would hide that nothing was made in this one.
      for (const char* copy : {"b/f", "c/f"}) std::filesystem::remove(folder_ / copy);
      platform::PlanFailure(failure);
      EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", folders, 0, kPropagateUp),
                is_full || FileGetNbOfPathInMPathU(folders) == 3 ? 0 : 254);
      EXPECT_THAT(Shown(), ElementsAre("Unable to create the fast loading file D:\\b\\f."));
      EXPECT_THAT(
          Traced(),
          ElementsAre(HasSubstr("Source = 'D:\\a\\f'. Destination = 'D:\\b\\f'. Error code = "s + traced)));
      // After a full disk, the part already written has to be removed.
      EXPECT_FALSE(is_full && Exists("b/f"));
    }
    EXPECT_EQ(Read("c/f"), "content");
  }
}

TEST_F(MicroRepository, AFileThatAnotherProgramIsWritingIsLeftToIt) {
  Write("a/f", "old");
  _BufFileS* file = FileOpenFileExH(u"D:\\a\\f", kFileCreate, nullptr);
  ASSERT_TRUE(file);
  // The open handle keeps the source from being read. This has a result of its own and shows no
  // box, unlike the failures above.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", kFolders, 0, kPropagateUp), kCopySourceRefused);
  FileCloseFileF(file);
  EXPECT_FALSE(Exists("b/f"));
  EXPECT_THAT(Shown(), testing::IsEmpty());
}

TEST_F(MicroRepository, PathsThatAreTooLongAreNeverCut) {
  Write("a/f", "content");
  const std::u16string folders = u"D:\\a;D:\\" + std::u16string(251, u'x') + u";D:\\c";
  // As the source, the long folder ends the call with 53. As a target it is passed over with a
  // box, and the copy to c is still made.
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", folders.c_str(), 1, kPropagateUp), 53);
  EXPECT_FALSE(Exists("c/f"));
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", folders.c_str(), 0, kPropagateUp), 0);
  EXPECT_EQ(Read("c/f"), "content");
  EXPECT_EQ(FilePropagateMVltThroughMPathF(u"f", kFolders, 3, kPropagateDown), 30);
  EXPECT_THAT(Shown(), AllOf(testing::SizeIs(3), testing::Each(HasSubstr("FILEMAIN"))));
}

TEST_F(MicroRepository, AFileThatIsMissingOrInUseIsNoError) {
  // Windows errors 0, 2 and 32 count as no error and leave no trace line; 3, 5 and 112 become 254,
  // and 87 comes back as it is. The % in the name must appear unchanged, so the name may not serve
  // as a format.
  for (auto [error, result] :
       {std::pair{0u, 0u}, {2, 0}, {32, 0}, {3, 254}, {5, 254}, {112, 254}, {87, 87}}) {
    EXPECT_EQ(FileTraceMVltErrorF(error, u"100%s"), result);
    EXPECT_THAT(Traced(), AllOf(testing::SizeIs(result != 0), testing::Each(HasSubstr("File = '100%s'"))));
  }
}

TEST_F(MicroRepository, TwoProcessesNeverReadAHalfWrittenFile) {
  // The lengths differ, so a file made of both bodies cannot pass for either.
  const std::string bodies[] = {Prose(200000, 1), Prose(150000, 2)};
  const pid_t child = fork();
  const int me = child == 0;
  const char16_t* const paths[] = {u"D:\\a\\f", u"D:\\c\\f", u"D:\\b\\f"};
  int whole = 0, wrong = 0;
  for (int round = 0; round < 100 || (whole < 20 && round < 5000); ++round) {
    // The parent writes to a and copies upwards, the child writes to c and copies downwards, so
    // each overwrites what the other is reading. A save can fail while the other process has the
    // file open, and the round then only reads.
    if (Save(paths[me], bodies[me]) == kSuccess)
      FilePropagateMVltThroughMPathF(u"f", kFolders, 2 * me, me ? kPropagateDown : kPropagateUp);
    for (const char16_t* path : paths) {
      const std::string body = Load(path);
      // A refused file is an accepted outcome. Anything else must be one of the two bodies in
      // full, so "(cut)" counts as wrong too.
      if (body != "(refused)") ++(body == bodies[0] || body == bodies[1] ? whole : wrong);
    }
  }
  // The child tells its result by its exit status. With _exit it leaves without running the
  // fixture's end, which would take down the drive that the parent still uses.
  if (me) _exit(wrong > 0 || whole < 20);
  int status = -1;
  // Waiting comes before the checks, so the child is done with the files when this test ends.
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(wrong, 0);
  EXPECT_GE(whole, 20);
  // A copy may fail while the other process writes its source. Nothing else may have been shown.
  EXPECT_THAT(Shown(), testing::Each(HasSubstr("Unable to create the fast loading file")));
}

}  // namespace
