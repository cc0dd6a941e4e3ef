/*
 * Runs the file calls on a real folder that serves as drive D:, and checks both what the caller
 * sees, such as results, error numbers, attributes and times, and what is then on the host's disk.
 * Try, Put and Get turn an outcome into a number or a text, so that one comparison covers success
 * and failure. Where a rule concerns other processes, a forked child does its part and reports
 * back through a pipe or its exit status, or holds its files until a scope ends.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <thread>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/modules.h"
#include "platform/sharing.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

std::string ErrorText() { return std::string("error ").append(std::to_string(GetLastError())); }

class Files : public DriveTest {
 protected:
  // Shares reading only, so a file that somebody has open for writing is refused.
  static Handle OpenToRead(const char16_t* path) {
    return CreateFileW(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
  }
  // Shares nothing, so it succeeds only while nobody else has the file open. Tests also use it to
  // find out whether a file is free.
  static Handle OpenToWrite(const char16_t* path, uint32_t disposition = OPEN_EXISTING, uint32_t flags = 0) {
    return CreateFileW(path, GENERIC_READ | GENERIC_WRITE, 0, disposition, flags);
  }
  // Returns 0 for an open file, which it closes, or else the error number.
  static uint32_t Try(Handle file) {
    // The error number must be read before any other call can replace it.
    if (file == kInvalidHandle) return GetLastError();
    EXPECT_TRUE(CloseHandle(file));
    return 0;
  }
  // The argument is evaluated before the body runs, so the number read here is that of the call
  // just made.
  static uint32_t Try(bool succeeded) { return succeeded ? 0 : GetLastError(); }
  // Returns the number of bytes written as text, or "error N".
  static std::string Put(Handle file, std::string text) {
    uint32_t count;
    const bool written = WriteFile(file, text.data(), static_cast<uint32_t>(text.size()), &count);
    return written ? std::to_string(count) : ErrorText();
  }
  static std::string Get(Handle file, uint32_t size) {
    std::string text(size, ' ');
    uint32_t count;
    if (!ReadFile(file, text.data(), size, &count)) return ErrorText();
    // At the end of the file the read succeeds with a count of 0, so the result is empty and not
    // an error text.
    return text.substr(0, count);
  }
};

// Another process, which does its work before the test goes on, and lives until the end of the scope.
class OtherProcess {
 public:
  // The child works, sends a byte through ready and then blocks on end. The parent waits for that
  // byte, so the work is done when the constructor returns. What the child opened stays open,
  // since it neither closes it nor exits until the destructor runs.
  explicit OtherProcess(const std::function<void()>& work) {
    int ready[2], end[2];
    EXPECT_EQ(pipe(ready) + pipe(end), 0);
    process_ = fork();
    if (process_ == 0) {
      // If the child kept its own copy of the writing end, its read below would never see the end
      // of the pipe and the child would never leave.
      close(end[1]);
      work();
      char byte = 1;
      (void)!write(ready[1], &byte, 1);
      (void)!read(end[0], &byte, 1);
      // _exit skips the rest of the test and the clean-up, which belong to the parent and would
      // otherwise run twice.
      _exit(0);
    }
    // Without this the parent would hold a writing end itself, and the read below would hang if
    // the child died before sending its byte.
    close(ready[1]);
    close(end[0]);
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 1);
    close(ready[0]);
    end_ = end[1];
  }
  ~OtherProcess() {
    // Closing the last writing end wakes the child with an end of file. Waiting for it then makes
    // sure that its files are closed before the next statement of the test.
    close(end_);
    waitpid(process_, nullptr, 0);
  }

 private:
  pid_t process_;
  int end_;
};

TEST_F(Files, DispositionsDecideWhatHappensToTheContent) {
  const struct {
    uint32_t disposition;
    uint32_t error_when_missing;
    uint32_t error_when_there;
    const char* content;
  } rows[] = {{OPEN_EXISTING, 2, 0, "old"},
              {CREATE_ALWAYS, 0, 0, ""},
              {CREATE_NEW, 0, 80, "old"},
              {OPEN_ALWAYS, 0, 0, "old"}};
  for (const auto& row : rows) {
    // The row before may have made the file, and each row needs it missing first.
    fs::remove(folder_ / "new");
    EXPECT_EQ(Try(OpenToWrite(u"new", row.disposition)), row.error_when_missing);
    EXPECT_EQ(Exists("new"), row.error_when_missing == 0);
    Write("there", "old");
    // The capitals must find the file "there", although the host tells the two names apart.
    EXPECT_EQ(Try(OpenToWrite(u"THERE", row.disposition)), row.error_when_there);
    EXPECT_EQ(Read("there"), row.content);
  }
  // A missing folder on the way gives 3, while a missing file in a folder that exists gives 2.
  EXPECT_EQ(Try(OpenToRead(u"none\\x")), 3u);
  fs::create_directory(folder_ / "folder");
  EXPECT_EQ(Try(OpenToRead(u"folder")), 5u);
  EXPECT_EQ(Try(OpenToWrite(u"folder", CREATE_ALWAYS)), 5u);
}

TEST_F(Files, BytesMoveAtTheFilePointer) {
  const Handle file = OpenToWrite(u"f", CREATE_ALWAYS);
  EXPECT_EQ(Put(file, "0123456789"), "10");
  // Writing left the pointer at 10, the end, so there is nothing to read until it is moved back.
  EXPECT_EQ(Get(file, 5), "");
  EXPECT_EQ(SetFilePointer(file, 2, FILE_BEGIN), 2u);
  EXPECT_EQ(Get(file, 3), "234");
  EXPECT_EQ(SetFilePointer(file, 0, FILE_CURRENT), 5u);
  EXPECT_EQ(Get(file, 100), "56789");
  // Four before the end of 10 bytes is 6. The "x" goes there and moves the pointer to 7, where
  // SetEndOfFile then cuts the file.
  EXPECT_EQ(SetFilePointer(file, -4, FILE_END), 6u);
  EXPECT_EQ(Put(file, "x"), "1");
  EXPECT_TRUE(SetEndOfFile(file));
  EXPECT_EQ(GetFileSize(file), 7u);
  // Moving past the end of the 7 bytes is allowed. The "y" lands at 9, and the bytes 7 and 8 in
  // between read as zeros.
  EXPECT_EQ(SetFilePointer(file, 9, FILE_BEGIN), 9u);
  EXPECT_EQ(Put(file, "y"), "1");
  // A move to before the start fails and leaves the pointer where the last write put it, at 10.
  EXPECT_EQ(SetFilePointer(file, -1, FILE_BEGIN), kNoFileValue);
  EXPECT_EQ(SetFilePointer(file, 0, FILE_CURRENT), 10u);
  EXPECT_TRUE(CloseHandle(file));
  // The length is given because the text contains zero bytes, at which a plain literal would end.
  EXPECT_EQ(Read("f"), std::string("012345x\0\0y", 10));
}

TEST_F(Files, AClosedFileAndNoFileAtAllAreRefused) {
  const Handle file = OpenToWrite(u"f", CREATE_ALWAYS);
  EXPECT_TRUE(CloseHandle(file));
  EXPECT_FALSE(CloseHandle(file));
  for (Handle bad : {file, Handle(nullptr), kInvalidHandle}) {
    EXPECT_EQ(Put(bad, "x"), "error 6");
    EXPECT_EQ(GetFileSize(bad), kNoFileValue);
    EXPECT_EQ(SetFilePointer(bad, 0, FILE_CURRENT), kNoFileValue);
  }
}

TEST_F(Files, ASizeOf4GigabytesIsNeverCut) {
  Write("big", "");
  // The low 32 bits of this size are 5, so a size cut to 32 bits would pass for a tiny file.
  // Growing the file this way writes no content.
  fs::resize_file(folder_ / "big", 0x1'0000'0005);
  const Handle file = OpenToRead(u"big");
  EXPECT_EQ(GetFileSize(file), kNoFileValue);
  EXPECT_EQ(SetFilePointer(file, 0, FILE_END), kNoFileValue);
  EXPECT_TRUE(CloseHandle(file));
}

TEST_F(Files, ATemporaryFileDisappearsWhenItCloses) {
  const Handle file = OpenToWrite(u"t", CREATE_ALWAYS, FILE_FLAG_DELETE_ON_CLOSE);
  EXPECT_TRUE(Exists("t"));
  EXPECT_TRUE(CloseHandle(file));
  EXPECT_FALSE(Exists("t"));
}

// Two opens go together only if each one shares what the other accesses. In the fifth row the
// first open shares everything, but the second shares only reading while the first also writes, so
// the second gets 32.
TEST_F(Files, SharingHoldsInThisProcessAndBetweenProcesses) {
  constexpr uint32_t kRead = GENERIC_READ, kBoth = GENERIC_READ | GENERIC_WRITE;
  constexpr uint32_t kShareRead = FILE_SHARE_READ, kShareBoth = FILE_SHARE_READ | FILE_SHARE_WRITE;
  const struct {
    uint32_t first_access, first_share, second_access, second_share;
    uint32_t error;
  } rows[] = {
      {kRead, kShareRead, kRead, kShareRead, 0},  {kRead, kShareRead, kBoth, kShareBoth, 32},
      {kRead, kShareRead, kRead, 0, 32},          {kBoth, 0, kRead, kShareBoth, 32},
      {kBoth, kShareBoth, kRead, kShareRead, 32}, {kBoth, kShareBoth, kBoth, kShareBoth, 0},
      {kRead, kShareBoth, kBoth, kShareRead, 0},  {GENERIC_WRITE, kShareBoth, GENERIC_WRITE, kShareBoth, 0},
  };
  for (const bool is_simple : {false, true}) {
    pretend_simple_file_system = is_simple;
    for (const auto& row : rows) {
      Write("f", "content");
      const auto open_first = [&] {
        return CreateFileW(u"f", row.first_access, row.first_share, OPEN_EXISTING);
      };
      const auto open_second = [&] {
        // CREATE_ALWAYS empties the file when the open is granted, so the content afterwards shows
        // whether a refused open touched it.
        return Try(CreateFileW(u"f", row.second_access, row.second_share, CREATE_ALWAYS));
      };
      const Handle first = open_first();
      EXPECT_EQ(open_second(), row.error);
      EXPECT_EQ(Read("f"), row.error ? "content" : "") << "a refusal comes before the truncation";
      EXPECT_TRUE(CloseHandle(first));
      // On the simple file system only the sharing within this process is checked.
      if (is_simple) continue;
      {
        // The handle that open_first returns is dropped without being closed, so the child holds
        // the file until this scope ends.
        const OtherProcess other(open_first);
        EXPECT_EQ(open_second(), row.error);
      }
      EXPECT_EQ(open_second(), 0u) << "the marks go with the process";
    }
  }
}

// Emptying must come after the wait for the lock. If the file were emptied first, the bytes
// written during the wait would survive.
TEST_F(Files, WhatOthersWriteWhileAnOpenWaitsIsEmptiedToo) {
  Write("f", "");
  Descriptor other(open((folder_ / "f").c_str(), O_RDWR));
  ASSERT_TRUE(LockOutOthers(other.value, {}));
  std::thread opener([] { EXPECT_EQ(Try(OpenToWrite(u"f", CREATE_ALWAYS)), 0u); });
  // Gives the opener time to reach its wait. If it comes later, the test still passes, but without
  // having tried the case.
  usleep(20'000);
  EXPECT_EQ(write(other.value, "late", 4), 4);
  // Assigning an empty Descriptor gives up the old one and its lock. This must come before the
  // join, because the opener is waiting for that lock.
  other = Descriptor();
  opener.join();
  EXPECT_EQ(Read("f"), "");
}

TEST_F(Files, AFileInUseIsNotDeletedMovedOrReplaced) {
  Write("used", "old");
  Write("new", "new");
  // The child shares reading and writing, yet its open file must still keep others from deleting,
  // moving or replacing it.
  const OtherProcess other(
      [] { CreateFileW(u"used", GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING); });
  EXPECT_EQ(Try(DeleteFileW(u"used")), 32u);
  EXPECT_EQ(Try(MoveFileW(u"used", u"other")), 32u);
  EXPECT_EQ(Try(ReplaceFileW(u"used", u"new")), 32u);
  EXPECT_EQ(Read("used") + Read("new"), "oldnew");
}

TEST_F(Files, OneThreadAtATimeHoldsAFileThatIsNotShared) {
  Write("f", "");
  std::atomic<int> holders = 0, opened = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      for (int turn = 0; turn < 200; ++turn) {
        const Handle file = OpenToWrite(u"f", OPEN_ALWAYS);
        // A refusal is normal here, as long as its reason is the sharing and not, for example, a
        // file that was deleted at that moment.
        if (file == kInvalidHandle) {
          EXPECT_EQ(GetLastError(), kErrorSharingViolation);
          continue;
        }
        ++opened;
        // The count goes up after the open and down before the close, so it covers only time in
        // which the file is held. Any value above 1 means that two threads had it at once.
        EXPECT_EQ(++holders, 1);
        --holders;
        // A file may be deleted and made again between two turns of the others.
        EXPECT_TRUE(CloseHandle(file));
        // The result is not checked, since another thread may hold the file or have deleted it
        // already.
        if (turn % 10 == 0) DeleteFileW(u"f");
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_GT(opened, 0);
}

TEST_F(Files, OneOfManyWinsANewFile) {
  int results[2];
  ASSERT_EQ(pipe(results), 0);
  std::vector<pid_t> processes;
  for (int i = 0; i < 8; ++i) {
    processes.push_back(fork());
    if (processes.back() != 0) continue;
    const Handle file = CreateFileW(u"race", GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW);
    // One byte holds either answer: 'w' for the winner or an error number, of which 80 is the one
    // expected.
    const char result = file == kInvalidHandle ? static_cast<char>(GetLastError()) : 'w';
    (void)!write(results[1], &result, 1);
    _exit(0);
  }
  // The eight bytes fit into the pipe, so no child blocks, and after this wait one read gets them
  // all.
  for (pid_t process : processes) waitpid(process, nullptr, 0);
  char answers[9] = {};
  ASSERT_EQ(read(results[0], answers, 8), 8);
  EXPECT_EQ(std::count(answers, answers + 8, 'w'), 1);
  // The losers must hear that the file exists, not that it is in use, even while the winner still
  // has it open.
  EXPECT_EQ(std::count(answers, answers + 8, char{80}), 7);
  close(results[0]);
  close(results[1]);
}

// The host lets the super user write in spite of missing write permission, so these refusals
// cannot be left to the host.
TEST_F(Files, AReadOnlyFileResistsAlsoTheSuperUser) {
  Write("f", "content");
  Write("new", "new");
  ASSERT_TRUE(SetFileAttributesW(u"f", FILE_ATTRIBUTE_READONLY));
  EXPECT_EQ(Try(OpenToWrite(u"f")), 5u);
  EXPECT_EQ(Try(OpenToWrite(u"f", CREATE_ALWAYS)), 5u);
  EXPECT_EQ(Try(DeleteFileW(u"f")), 5u);
  EXPECT_EQ(Try(ReplaceFileW(u"f", u"new")), 5u);
  EXPECT_EQ(Try(CopyFileW(u"new", u"f", false)), 5u);
  EXPECT_EQ(Try(OpenToRead(u"f")), 0u);
  EXPECT_EQ(Read("f"), "content");
  ASSERT_TRUE(SetFileAttributesW(u"f", FILE_ATTRIBUTE_NORMAL));
  EXPECT_TRUE(DeleteFileW(u"f"));
}

TEST_F(Files, AttributesReadBackAsTheyWereSet) {
  for (const bool is_simple : {false, true}) {
    pretend_simple_file_system = is_simple;
    Write("f", "");
    fs::create_directory(folder_ / "d");
    EXPECT_EQ(GetFileAttributesW(u"f"), 32u);
    EXPECT_EQ(GetFileAttributesW(u"d"), 16u);
    // The values are sums of single bits: 39 is 32 + 4 + 2 + 1. A folder is given only bit 2 of
    // them, and its own 16 comes back with it.
    for (uint32_t attributes : {1u, 2u, 3u, 39u, 128u, 4u, 32u}) {
      EXPECT_TRUE(SetFileAttributesW(u"f", attributes));
      EXPECT_EQ(GetFileAttributesW(u"f"), attributes);
      EXPECT_TRUE(SetFileAttributesW(u"d", attributes & 2));
      EXPECT_EQ(GetFileAttributesW(u"d"), 16u | (attributes & 2));
    }
    fs::remove(folder_ / "f");
    fs::remove(folder_ / "d");
  }
  EXPECT_EQ(GetFileAttributesW(u"f"), kNoFileValue);
  EXPECT_EQ(GetLastError(), 2u);
}

TEST_F(Files, AllThreeTimesReadBackWhatWasSet) {
  const Handle file = OpenToWrite(u"f", CREATE_ALWAYS);
  // The times count steps of 100 nanoseconds, and the odd last digits would be lost in a store
  // with coarser steps.
  const FileTime creation = FileTime::From(125'911'584'000'000'001),
                 access = FileTime::From(126'000'000'000'000'123),
                 write = FileTime::From(133'000'000'001'234'567);
  FileTime times[3];
  ASSERT_TRUE(GetFileTime(file, &times[0], nullptr, &times[2]));
  EXPECT_NE(times[0].value(), 0u);
  ASSERT_TRUE(SetFileTime(file, &creation, &access, &write));
  ASSERT_TRUE(GetFileTime(file, &times[0], &times[1], &times[2]));
  EXPECT_EQ(times[0], creation);
  EXPECT_EQ(times[1], access);
  EXPECT_EQ(times[2], write);
  // A null pointer leaves that time alone, so the access time set before must still be there.
  ASSERT_TRUE(SetFileTime(file, nullptr, nullptr, &creation));
  ASSERT_TRUE(GetFileTime(file, nullptr, &times[1], &times[2]));
  EXPECT_EQ(times[1], access);
  EXPECT_EQ(times[2], creation);
  EXPECT_TRUE(CloseHandle(file));
}

// Both directions must apply the same offset. If one went by the season of the date and the other
// by the season of the clock, a January file read in July would be an hour off.
TEST_F(Files, AFileDateOfWinterReadsBackInSummer) {
  // In this notation -1 means one hour ahead of UTC. Summer time runs from the last Sunday of
  // March to the last Sunday of October.
  SetTimeZone("CET-1CEST,M3.5.0,M10.5.0/3");
  // The third field, the day of the week, is 0 although both days are Mondays; the conversion has
  // to accept that.
  const SystemTime january = {2024, 1, 0, 15, 12, 30, 42, 0}, july = {2024, 7, 0, 15, 12, 30, 42, 0};
  for (const SystemTime& now : {january, july}) {
    FileTime local, utc, read_back;
    ASSERT_TRUE(SystemTimeToFileTime(now, local) && LocalFileTimeToFileTime(local, utc));
    SetClock(utc, 0);
    for (const SystemTime& date : {january, july}) {
      const Handle file = OpenToWrite(u"f", OPEN_ALWAYS);
      ASSERT_TRUE(SystemTimeToFileTime(date, local) && LocalFileTimeToFileTime(local, utc));
      EXPECT_TRUE(SetFileTime(file, &utc, &utc, &utc));
      EXPECT_TRUE(GetFileTime(file, nullptr, nullptr, &read_back));
      EXPECT_TRUE(FileTimeToLocalFileTime(read_back, read_back));
      EXPECT_EQ(read_back, local);
      EXPECT_TRUE(CloseHandle(file));
    }
  }
}

// Mode 0 asks only whether the name exists, and mode 4 whether it can be read.
TEST_F(Files, ExistenceAndReadingAreAskedApart) {
  Write("Lib.DLL", "");
  fs::create_directory(folder_ / "d");
  EXPECT_EQ(_waccess_s(u"lib.dll", 0), 0);
  EXPECT_EQ(_waccess_s(u"d", 0), 0);
  EXPECT_EQ(_waccess_s(u"none", 0), ENOENT);
  fs::create_symlink("gone", folder_ / "link");
  EXPECT_EQ(_waccess_s(u"link", 0), ENOENT);
  // A registered library counts as existing although the folder bin is not even there.
  RegisterLibrary({.path = u"D:\\bin\\registered.dll", .named = {}, .numbered = {}});
  EXPECT_EQ(_waccess_s(u"bin\\REGISTERED.DLL", 0), 0);
  UnregisterLibrary(u"D:\\bin\\registered.dll");
  EXPECT_EQ(_waccess_s(u"bin\\REGISTERED.DLL", 0), ENOENT);
  EXPECT_EQ(_waccess_s(u"none\\none", 4), ENOENT);
  // The planned failure hits opening. The check for existence must not notice it, while the check
  // for reading must.
  PlanFailure({.operation = Operation::kOpen, .name_part = u"lib", .error = kErrorAccessDenied});
  EXPECT_EQ(_waccess_s(u"lib.dll", 0), 0);
  EXPECT_EQ(_waccess_s(u"lib.dll", 4), EACCES);
  EXPECT_EQ(_waccess_s(u"d", 4), 0);
}

TEST_F(Files, MovingNeverOverwrites) {
  Write("a", "a");
  Write("b", "b");
  // "B" finds the file "b", so the move would overwrite it and is refused.
  EXPECT_EQ(Try(MoveFileW(u"a", u"B")), 183u);
  EXPECT_EQ(Read("a") + Read("b"), "ab");
  EXPECT_TRUE(MoveFileW(u"a", u"A")) << "a change of case alone";
  // Exists asks the host, which tells "a" from "A", so this shows that the name on disk really
  // changed.
  EXPECT_FALSE(Exists("a"));
  EXPECT_EQ(Read("A"), "a");
  EXPECT_TRUE(MoveFileW(u"a", u"a")) << "onto itself";
  EXPECT_EQ(Try(MoveFileW(u"none", u"c")), 2u);
  EXPECT_EQ(Try(MoveFileW(u"a", u"none\\c")), 3u);
}

TEST_F(Files, FoldersMoveWithinTheirDriveOnly) {
  Write("d/f", "f");
  fs::create_directory(folder_ / "e");
  // Drive E: lies inside the folder of D:, so the host could simply rename the folder. The refusal
  // has to come from the differing drives.
  SetDrive(u'E', (folder_ / "e").string());
  EXPECT_EQ(Try(MoveFileW(u"d", u"E:\\d")), 5u);
  EXPECT_TRUE(MoveFileW(u"d\\f", u"E:\\f"));
  EXPECT_EQ(Read("e/f"), "f");
  EXPECT_TRUE(MoveFileW(u"d", u"moved"));
  EXPECT_TRUE(Exists("moved"));
}

TEST_F(Files, AFileMovesAndReplacesAcrossFileSystems) {
  // The process number keeps test runs at the same time out of each other's folder.
  const fs::path shared = "/dev/shm/zqkrnl-test-" + std::to_string(getpid());
  std::error_code error;
  fs::create_directory(shared, error);
  struct stat here, there;
  // The host cannot rename from one file system to another, so the file has to be copied and then
  // removed. With equal device numbers that path would not be tried.
  if (error || stat(folder_.c_str(), &here) || stat(shared.c_str(), &there) || here.st_dev == there.st_dev) {
    fs::remove(shared, error);
    GTEST_SKIP() << "only one file system";
  }
  SetDrive(u'E', shared.string());
  Write("f", "content");
  // The attribute must neither stop the move from removing the source nor get lost on the way.
  ASSERT_TRUE(SetFileAttributesW(u"f", FILE_ATTRIBUTE_READONLY));
  EXPECT_TRUE(MoveFileW(u"f", u"E:\\f"));
  EXPECT_FALSE(Exists("f"));
  EXPECT_EQ(GetFileAttributesW(u"E:\\f") & FILE_ATTRIBUTE_READONLY, 1u);
  EXPECT_TRUE(SetFileAttributesW(u"E:\\f", 0));
  Write("target", "old");
  EXPECT_TRUE(ReplaceFileW(u"target", u"E:\\f"));
  EXPECT_EQ(Read("target"), "content");
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1) << "nothing is left behind";
  EXPECT_TRUE(fs::is_empty(shared));
  fs::remove_all(shared);
}

TEST_F(Files, ACopyKeepsWriteTimeAndAttributes) {
  Write("f", std::string(1'000'000, 'x') + "end");
  fs::permissions(folder_ / "f", fs::perms::owner_read | fs::perms::owner_write);
  // A write time far in the past cannot be mistaken for the moment of copying.
  fs::last_write_time(folder_ / "f", fs::file_time_type::clock::now() - std::chrono::hours(1000));
  ASSERT_TRUE(SetFileAttributesW(u"f", FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_HIDDEN));
  EXPECT_TRUE(CopyFileW(u"f", u"copy", true));
  EXPECT_EQ(Read("copy"), Read("f"));
  EXPECT_EQ(fs::last_write_time(folder_ / "copy"), fs::last_write_time(folder_ / "f"));
  EXPECT_EQ(GetFileAttributesW(u"copy"), 3u);
  // The source began with reading and writing for its owner, and the read-only attribute took the
  // writing away. The copy must not give rights to anybody else.
  EXPECT_EQ(fs::status(folder_ / "copy").permissions(), fs::perms::owner_read)
      << "a private file stays private";

  Write("g", "g");
  EXPECT_EQ(Try(CopyFileW(u"f", u"g", true)), 80u);
  EXPECT_EQ(Read("g"), "g");
  EXPECT_TRUE(CopyFileW(u"g", u"new", false));
  // The missing source must be noticed before the existing target is emptied.
  EXPECT_EQ(Try(CopyFileW(u"none", u"new", false)), 2u);
  EXPECT_EQ(Read("new"), "g");
}

TEST_F(Files, ACopyOntoItselfKeepsTheFile) {
  Write("f", "content");
  // A hard link is the same file under an unrelated name, so comparing names is not enough.
  // Emptying the target would destroy the source.
  fs::create_hard_link(folder_ / "f", folder_ / "same");
  EXPECT_EQ(Try(CopyFileW(u"f", u"F", false)), 32u);
  EXPECT_EQ(Try(CopyFileW(u"f", u"same", false)), 32u);
  EXPECT_EQ(Read("f"), "content");
}

// The host drops a process's record locks on a file when any descriptor of that file is closed, so a copy
// must not close one.
TEST_F(Files, ACopyLeavesTheRecordLocksOfADatabaseAlone) {
  Write("db", "content");
  const int database = open((folder_ / "db").c_str(), O_RDWR);
  struct flock lock = {};
  lock.l_type = F_WRLCK;
  // The locked byte lies far behind the 7 bytes of content, which record locks allow.
  lock.l_start = 0x40000000;
  lock.l_len = 1;
  ASSERT_EQ(fcntl(database, F_SETLK, &lock), 0);
  EXPECT_TRUE(CopyFileW(u"db", u"copy", true));
  EXPECT_EQ(Try(OpenToWrite(u"db")), 0u) << "the copy's own marks are gone";
  const pid_t other = fork();
  // A process does not see its own locks with F_GETLK, and a child does not inherit them. So the
  // child asks: the type stays F_WRLCK while the parent's lock holds and becomes F_UNLCK once it
  // is lost.
  if (other == 0) _exit(fcntl(database, F_GETLK, &lock) == 0 && lock.l_type == F_WRLCK ? 0 : 1);
  int status;
  waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  close(database);
}

TEST_F(Files, HalfACopyIsNotLeftBehind) {
  Write("f", std::string(600'000, 'x'));
  // The copy is written in pieces: the first gets through, the second meets the full disk, and the
  // target begun by then must go.
  PlanFailure({.operation = Operation::kWrite, .name_part = u"copy", .pass = 1, .error = kErrorDiskFull});
  EXPECT_EQ(Try(CopyFileW(u"f", u"copy", false)), 112u);
  EXPECT_FALSE(Exists("copy"));
}

TEST_F(Files, AReplacementTakesThePlaceAndTheRightsOfTheOldFile) {
  Write("target", "old");
  fs::permissions(folder_ / "target", fs::perms::owner_read | fs::perms::owner_write);
  ASSERT_TRUE(SetFileAttributesW(u"target", FILE_ATTRIBUTE_HIDDEN));
  fs::create_symlink("target", folder_ / "link");
  Write("new", "new");
  // The new content goes to the file behind the link, and the link itself stays a link.
  EXPECT_TRUE(ReplaceFileW(u"link", u"new"));
  EXPECT_TRUE(fs::is_symlink(folder_ / "link"));
  EXPECT_EQ(Read("target"), "new");
  EXPECT_FALSE(Exists("new"));
  EXPECT_EQ(GetFileAttributesW(u"target"), 2u);
  EXPECT_EQ(fs::status(folder_ / "target").permissions(), fs::perms::owner_read | fs::perms::owner_write);

  Write("new", "newer");
  // With no old file to replace, the new one just takes the name.
  EXPECT_TRUE(ReplaceFileW(u"made", u"new"));
  EXPECT_EQ(Read("made"), "newer");
}

TEST_F(Files, TheFilesOfAColleagueAreNeitherLostNorTakenAway) {
  constexpr uid_t kColleague = 60001, kUser = 60002;
  constexpr gid_t kTeam = 60003;
  // Everybody may rename within this folder, so the host would let the user put a new file over
  // "theirs". Only the rights of the file itself, 0644, speak against it.
  fs::permissions(folder_, fs::perms::all);
  for (const auto& [name, mode] : {std::pair{"theirs", 0644}, {"replaced", 0660}, {"copied", 0660}}) {
    Write(name, "old");
    fs::permissions(folder_ / name, fs::perms(mode));
    // Only the super user can give files away, so other users skip the test here.
    if (chown((folder_ / name).c_str(), kColleague, kTeam) != 0) GTEST_SKIP() << "only one user";
  }
  const OtherProcess user([&] {
    // The user changes last, because without the super user's rights the groups could no longer be
    // set. A child does this, as there is no way back.
    if (setgroups(1, &kTeam) != 0 || setgid(kUser) != 0 || setuid(kUser) != 0) return;
    Write("new", "new");
    CopyFileW(u"new", u"copied", false);
    // This must fail and leave "new" in place, since the next call uses it up.
    ReplaceFileW(u"theirs", u"new");
    ReplaceFileW(u"replaced", u"new");
  });
  EXPECT_EQ(Read("theirs"), "old");
  EXPECT_EQ(Read("copied"), "new");
  EXPECT_EQ(Read("replaced"), "new");
  struct stat status;
  ASSERT_EQ(stat((folder_ / "replaced").c_str(), &status), 0);
  EXPECT_EQ(status.st_gid, kTeam);
}

TEST_F(Files, ACopyToThePrinterLeavesItsDeviceAsItIs) {
  Write("device", "");
  Write("f", "page");
  SetRawPrinterDevice((folder_ / "device").string());
  // A copy normally takes over the read-only attribute, but the device must stay writable and keep
  // its 32.
  ASSERT_TRUE(SetFileAttributesW(u"f", FILE_ATTRIBUTE_READONLY));
  EXPECT_TRUE(CopyFileW(u"f", u"PRN", false));
  EXPECT_EQ(Read("device"), "page");
  EXPECT_EQ(GetFileAttributesW(u"device"), 32u);
}

TEST_F(Files, FoldersAreMadeAndRemovedOneLevelAtATime) {
  Write("file", "");
  EXPECT_TRUE(CreateDirectoryW(u"d"));
  EXPECT_EQ(Try(CreateDirectoryW(u"D")), 183u);
  // The name is taken, no matter whether by a folder or a file.
  EXPECT_EQ(Try(CreateDirectoryW(u"file")), 183u);
  EXPECT_EQ(Try(CreateDirectoryW(u"none\\x")), 3u);
  EXPECT_EQ(Try(CreateDirectoryW(u"file\\x")), 3u);
  EXPECT_TRUE(CreateDirectoryW(u"d\\e"));
  EXPECT_EQ(Try(RemoveDirectoryW(u"d")), 145u);
  EXPECT_EQ(Try(DeleteFileW(u"d")), 5u);
  EXPECT_TRUE(RemoveDirectoryW(u"d\\e"));
  EXPECT_TRUE(RemoveDirectoryW(u"d"));
  EXPECT_EQ(Try(RemoveDirectoryW(u"d")), 2u);
}

TEST_F(Files, FilesBelowTheTemporaryFolderArePrivate) {
  SetTemporaryFolder((folder_ / "temp").string());
  char16_t temp[260];
  ASSERT_GT(GetTempPathW(260, temp), 0u);
  // CreateDirectoryW makes one level only, so the temporary folder has to exist by now.
  EXPECT_TRUE(CreateDirectoryW(u"temp\\d"));
  EXPECT_EQ(Try(OpenToWrite(u"temp\\d\\f", CREATE_ALWAYS)), 0u);
  EXPECT_EQ(fs::status(folder_ / "temp/d").permissions(), fs::perms::owner_all);
  EXPECT_EQ(fs::status(folder_ / "temp/d/f").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  Write("victim", "content");
  fs::create_symlink(folder_ / "victim", folder_ / "temp/link");
  // Following this link would make a new file outside the temporary folder, just as following the
  // other would empty an existing one.
  fs::create_symlink(folder_ / "made", folder_ / "temp/dangling");
  EXPECT_NE(Try(OpenToWrite(u"temp\\link", CREATE_ALWAYS)), 0u);
  EXPECT_NE(Try(OpenToWrite(u"temp\\dangling", OPEN_ALWAYS)), 0u);
  EXPECT_EQ(Read("victim"), "content");
  EXPECT_FALSE(Exists("made"));
}

TEST_F(Files, AFullOrForbiddenFolderRefusesUntilItIsFreed) {
  Write("d/f", "content");
  PlanFailure({.operation = Operation::kFolder, .name_part = u"D:\\d", .error = kErrorDiskFull});
  EXPECT_EQ(Try(OpenToWrite(u"d\\new", CREATE_ALWAYS)), 112u);
  EXPECT_FALSE(Exists("d/new"));
  EXPECT_EQ(Try(CreateDirectoryW(u"d\\e")), 112u);
  Write("outside", "");
  EXPECT_EQ(Try(MoveFileW(u"outside", u"d\\new")), 112u);
  EXPECT_EQ(Try(ReplaceFileW(u"d\\new", u"outside")), 112u);
  // A full disk does not stop the opening of a file that exists; only the write fails. With access
  // denied, further down, the open for writing is refused already.
  const Handle file = OpenToWrite(u"d\\f");
  EXPECT_EQ(Put(file, "x"), "error 112");
  EXPECT_TRUE(CloseHandle(file));
  ClearFailurePlan();
  PlanFailure({.operation = Operation::kFolder, .name_part = u"D:\\d", .error = kErrorAccessDenied});
  EXPECT_EQ(Try(OpenToWrite(u"d\\f")), 5u);
  EXPECT_EQ(Try(OpenToRead(u"d\\f")), 0u);
  ClearFailurePlan();
  EXPECT_EQ(Try(OpenToWrite(u"d\\new", CREATE_ALWAYS)), 0u);
}

std::string List(const char16_t* pattern) {
  FindData data;
  const Handle search = FindFirstFileW(pattern, data);
  if (search == kInvalidHandle) return ErrorText();
  std::string names = Utf8(data.name);
  while (FindNextFileW(search, data)) names.append(" ").append(Utf8(data.name));
  EXPECT_TRUE(FindClose(search));
  // A search that has ended must be refused like any other closed handle.
  EXPECT_FALSE(FindClose(search));
  return names;
}

TEST_F(Files, PatternsFitNamesWithoutRegardToCase) {
  for (const char* name :
       {"d/b.TXT", "d/a.txt", "d/README", "d/_x", "d/a.b.txt", "d/*odd", "d/\u00C9t\u00E9.txt"})
    Write(name, "");
  Write("d/back\\slash", "");
  // The expected order compares names as capitals: README comes before _x because "R" precedes
  // "_", while "r" would follow it. "*.*" and "readme.*" also fit names without a dot, and "?"
  // stands for exactly one character, which leaves out a.b.txt.
  const struct {
    const char16_t* pattern;
    const char* names;
  } rows[] = {
      {u"d\\*", "*odd . .. a.b.txt a.txt b.TXT README _x \u00C9t\u00E9.txt"},
      {u"d/*.*", "*odd . .. a.b.txt a.txt b.TXT README _x \u00C9t\u00E9.txt"},
      {u"d\\*.txt", "a.b.txt a.txt b.TXT \u00C9t\u00E9.txt"},
      {u"d\\?.txt", "a.txt b.TXT"},
      {u"d\\readme", "README"},
      {u"d\\readme.*", "README"},
      {u"d\\a*.*t", "a.b.txt a.txt"},
      {u"D:d\\\u00E9T*", "\u00C9t\u00E9.txt"},
      {u"d\\*.none", "error 2"},
      {u"none\\*", "error 3"},
      {u"d\\README\\*", "error 3"},
  };
  for (const auto& row : rows) EXPECT_EQ(List(row.pattern), row.names) << Utf8(row.pattern);
}

TEST_F(Files, AWalkEndsWhenFilesGoAndLinksLeadBackUp) {
  Write("a/f1", "12345");
  Write("a/f2", "");
  Write("b/f3", "");
  fs::create_directory_symlink("..", folder_ / "a/up");
  fs::create_directory_symlink("../b", folder_ / "a/b");
  fs::create_directory_symlink("../a", folder_ / "b/a");
  // Counts the entries below a folder, whose name must end in a backslash. The limit of 100 turns
  // an endless walk into a failure.
  const std::function<int(std::u16string)> count_entries = [&](std::u16string folder) {
    FindData data;
    int count = 0;
    const Handle search = FindFirstFileW((folder + u"*").c_str(), data);
    do {
      if (data.name[0] == u'.') continue;
      ++count;
      if (count > 100) ADD_FAILURE() << "walks in a circle";
      if (data.attributes & FILE_ATTRIBUTE_DIRECTORY) count += count_entries(folder + data.name + u"\\");
    } while (count <= 100 && FindNextFileW(search, data));
    FindClose(search);
    return count;
  };
  // The entries are a with b (a, f3), f1, f2 and up, and b with a (b, f1, f2, up) and f3.
  EXPECT_EQ(count_entries(u"D:\\"), 2 + 6 + 6);

  FindData data;
  const Handle search = FindFirstFileW(u"a\\f*", data);
  EXPECT_EQ(data.size_low, 5u);
  // f2 goes between the two steps of the search, which must then end instead of reporting a file
  // that is gone.
  fs::remove(folder_ / "a/f2");
  EXPECT_FALSE(FindNextFileW(search, data));
  EXPECT_TRUE(FindClose(search));
}

}  // namespace
}  // namespace platform
