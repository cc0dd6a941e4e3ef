/*
 * Follows a crash dump from the fault to its end: it is written into a waiting folder, and a later
 * processing call copies, uploads, moves or deletes it. The fixture places the temporary folder
 * inside the test's own folder, names the program and supplies the word that goes into the upload
 * key. Faults run in the child process of a death test, and the parent then inspects the files
 * left on disk. A local web server plays the receiver. The later tests call the multipart upload
 * directly and pin the text of call stacks, first with a scripted symbol source and then with the
 * real one.
 */
#include <openssl/evp.h>
#include <sys/resource.h>

#include "platform/debug_help.h"
#include "platform/handles.h"
#include "platform/http.h"
#include "platform/process.h"
#include "platform/sanitizers.h"
#include "platform/test_hooks.h"
#include "tests/environment/files/file_fixture.h"
#include "tests/support/web_server.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wut.h"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using namespace testing;
using Names = std::vector<std::string>;

// Both are relative to the test's folder and end in a slash, so that a file name can be appended
// directly.
const std::string kWaiting = "temp/TavrixDump/ToProcess/", kProcessed = "temp/TavrixDump/Processed/";
// A dump's name is the program's name, 16 hex digits of time and four digits of a running number:
// here the time is 08d6c3f2a1b40000 and the number 0003.
const std::string kNewest = "app_08d6c3f2a1b400000003.dmp";

class CrashDumps : public FileFormatTest {
 protected:
  void SetUp() override {
    FileFormatTest::SetUp();
    platform::SetTemporaryFolder((folder_ / "temp").string());
    platform::SetModuleFileName(nullptr, u"D:\\app.exe");
    platform::HttpSettings().config.emplace();  // no proxy
    setenv("ZQ_CRASH_REPORT_WORD", "testword", 1);
  }

  // Loads the settings file into the environment of the current data instance, so UseSetting has
  // to come before this call.
  static void LoadSettings() {
    char16_t path[261];
    EnvGetQrvlIniFullPathNameF(path);
    ASSERT_EQ(EnvLoadEnvBlockF(MisGetCurDataInstIdU(), path), kSuccess);
  }
  Names FilesIn(const std::string& folder) {
    Names names;
    std::error_code missing;
    // With an error code, a folder that does not exist gives an empty list instead of an
    // exception. Directory order is unspecified, hence the sort below.
    for (const auto& entry : fs::directory_iterator(folder_ / folder, missing))
      names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
  }
  // A null key makes the upload derive one from the word in the environment; a key given here is
  // sent as it is.
  static ResultCode Process(uint32_t options, uint16_t port = 1, const char16_t* key = nullptr) {
    return WutProcessMiniDumpFilesF(options, u"D:\\copies", u"127.0.0.1", u"/report", port, false, key);
  }
  // Cuts a form field's value out of a multipart body: it starts after the blank line that ends
  // the part's headers and runs up to the next line break followed by two dashes. The text for an
  // absent field differs from an empty value.
  static std::string FieldOf(const std::string& body, const std::string& name) {
    const std::string head = "name=\"" + name + "\"\r\n\r\n";
    const size_t start = body.find(head);
    if (start == body.npos) return "(missing)";
    return body.substr(start + head.size(), body.find("\r\n--", start + head.size()) - start - head.size());
  }
};

[[gnu::noinline]] void Crash() {
  // Keeps the deliberate fault from leaving a core file. The address written to is 0x1000 or
  // 0x1008, depending on whether the process id is even or odd, which is why the dump is searched
  // for the common start 0x100.
  const rlimit no_core{0, 0};
  setrlimit(RLIMIT_CORE, &no_core);
  *reinterpret_cast<volatile int*>(uintptr_t{4096} + getpid() % 2 * 8) = 1;
}

// Expects that the fault still ends in a sanitizer's report, or in the signal that ends the process.
void ExpectCrash() {
#if defined(ZQ_ADDRESS_SANITIZER) || defined(ZQ_THREAD_SANITIZER)
  EXPECT_DEATH(Crash(), "Sanitizer: SEGV");
#else
  EXPECT_EXIT(Crash(), KilledBySignal(SIGSEGV), "");
#endif
}

// Gives two upper-case hex digits for each byte, the high half first: the byte 0x0f becomes "0F".
std::string Md5Of(const std::string& bytes) {
  unsigned char digest[16];
  EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, EVP_md5(), nullptr);
  std::string text;
  for (unsigned char byte : digest) text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  return text;
}

TEST_F(CrashDumps, ACrashLeavesAPrivateDumpThatTheNextStartSends) {
  // With no mask, the modes 0600 and 0700 found below can only come from the code that creates the
  // files and folders.
  umask(0);
  ExpectCrash();
  const Names dumps = FilesIn(kWaiting);
  ASSERT_THAT(dumps, ElementsAre(MatchesRegex("app_[0-9a-f]{16}0000\\.dmp")));
  // Skips the four characters of "app_" and takes the 16 time digits, which come back below as
  // TickCount and as a part of the key.
  const std::string dump = Read(kWaiting + dumps[0]), time = dumps[0].substr(4, 16);
  EXPECT_THAT(dump, HasSubstr("(SEGV) at address 0x100"));
  EXPECT_EQ(fs::status(folder_ / kWaiting / dumps[0]).permissions(), fs::perms(0600));
  for (const std::string& folder : {kWaiting, kProcessed})
    EXPECT_EQ(fs::status(folder_ / folder).permissions(), fs::perms(0700));

  web::Server server({});
  UseSetting(u"WEXHOLM", u"MiniDumpProcessOpt", u"10");
  UseSetting(u"WEXHOLM", u"MiniDumpProcessHostName", u"127.0.0.1");
  UseSetting(u"WEXHOLM", u"MiniDumpProcessPort", platform::Utf16(std::to_string(server.port)).c_str());
  LoadSettings();
  UseLanguage(2);
  const platform::SystemVersion system{6, 1, 7601, 1, 0};
  platform::SetSystemVersion(&system);
  PrgSetPrgNameV(u"Shop");
  // The answer has to be queued before the call that shows the box.
  Boxes().Answer({kAnswerYes});
  EnvProcessMiniDumpFilesV();

  EXPECT_THAT(Boxes().Take(),
              ElementsAre(FieldsAre("Shop", StartsWith("The program has encountered a problem."),
                                    kButtonsYesNoCancel | kIconExclamation)));
  EXPECT_THAT(server.Request(), AllOf(StartsWith("POST /crashdump/qrvl/crashdump.aspx "),
                                      HasSubstr("User-Agent: TavrixMiniDump\r\n")));
  const std::string body = server.Body();
  EXPECT_THAT(body, AllOf(HasSubstr("filename=\"" + dumps[0] + '"'), HasSubstr(dump)));
  // Searches behind the dump's own bytes, so that nothing inside the dump can satisfy the check of
  // the field order.
  EXPECT_THAT(body.substr(body.find(dump) + dump.size()),
              ContainsRegex("ClientId.*ProcessName.*TickCount.*VltVersion.*Platform.*OSVersion.*Key"));
  EXPECT_EQ(FieldOf(body, "ClientId"), "-1");
  EXPECT_EQ(FieldOf(body, "ProcessName"), "app");
  EXPECT_EQ(FieldOf(body, "TickCount"), time);
  EXPECT_THAT(FieldOf(body, "VltVersion"), StartsWith("8."));
  EXPECT_EQ(FieldOf(body, "Platform"), "x64");
  EXPECT_EQ(FieldOf(body, "OSVersion"), "6.1.7601 (SP1.0)");
  // The key is the MD5 of the UTF-16 text of time and word together, here 16 digits and the 8
  // letters of "testword", so 48 bytes.
  EXPECT_EQ(FieldOf(body, "Key"), Md5Of(Utf16Bytes(platform::Utf16(time + "testword"))));
  // After a successful upload the dump is in neither folder: it was deleted, not moved.
  EXPECT_THAT(FilesIn(kWaiting), IsEmpty());
  EXPECT_THAT(FilesIn(kProcessed), IsEmpty());
}

TEST_F(CrashDumps, ACopyIsAsPrivateAndOpenFoldersAreClosed) {
  umask(0);
  // Made with no mask, these folders start out open to everyone, so creating a dump has to narrow
  // existing folders too.
  fs::create_directories(folder_ / kWaiting);
  ASSERT_EQ(WutCreateMiniDumpF(0), kSuccess);
  for (const std::string& folder : {"temp"s, "temp/TavrixDump"s, kWaiting})
    EXPECT_EQ(fs::status(folder_ / folder).permissions(), fs::perms(0700));
  EXPECT_EQ(Process(kDumpCopy), kSuccess);
  ASSERT_THAT(FilesIn("copies"), SizeIs(1));
  EXPECT_EQ(fs::status(folder_ / "copies" / FilesIn("copies")[0]).permissions(), fs::perms(0600));
}

TEST_F(CrashDumps, WithoutAServerNobodyIsAsked) {
  unsetenv("ZQ_CRASH_REPORT_WORD");
  Write(kWaiting + kNewest, "dump");
  // Uploading and asking are both requested, but the test names no host. The dump then counts as
  // dealt with and moves to the processed folder, and the missing word does not matter.
  CurrentSettings().report_options = kDumpUpload | kDumpAsk;
  EnvProcessMiniDumpFilesV();
  EXPECT_THAT(FilesIn(kProcessed), ElementsAre(kNewest));
}

TEST_F(CrashDumps, TheSettingSwitchesThemOff) {
  UseSetting(u"WEXHOLM", u"MiniDumpMode", u"-1");
  LoadSettings();
  EXPECT_EQ(platform::InstalledExceptionFilter(), nullptr);
  ExpectCrash();
  // Zero tells the system to go on looking for a handler. The filter gets a null pointer here, so
  // while switched off it must not read its argument.
  EXPECT_EQ(WutUnhandledExceptionFilterL(nullptr), 0);
  EXPECT_FALSE(Exists(kWaiting));
}

TEST_F(CrashDumps, OneOnDemandLetsTheProgramGoOn) {
  // The percent sign shows that the name is not used as a format, and the extra dot that only the
  // last extension is cut off.
  platform::SetModuleFileName(nullptr, u"D:\\100%s.v2.exe");
  EXPECT_EQ(WutCreateMiniDumpF(1), kSuccess);
  ASSERT_THAT(FilesIn(kWaiting), ElementsAre(StartsWith("100%s.v2_")));
  EXPECT_THAT(Read(kWaiting + FilesIn(kWaiting)[0]), HasSubstr("\nStack:\n"));
  // Without this library no dump can be written, and the failed attempt must not leave a file
  // behind: the count stays at one.
  platform::UnregisterLibrary(u"dbghelp.dll");
  EXPECT_EQ(WutCreateMiniDumpF(0), kDumpFailed);
  EXPECT_THAT(FilesIn(kWaiting), SizeIs(1));
}

TEST_F(CrashDumps, AUniqueNameTakesTheFirstFreeNumber) {
  Write("f0", "kept");
  char16_t name[8];
  // The limit of 2 allows the numbers 0 and 1. As f0 exists, f1 is created and returned as an open
  // handle; the next call finds both taken and fails.
  EXPECT_TRUE(platform::CloseHandle(WutCreateUniqueFileNameH(u"f%d", name, 8, 2)));
  EXPECT_EQ(name, u"f1"s);
  EXPECT_EQ(WutCreateUniqueFileNameH(u"f%d", name, 8, 2), platform::kInvalidHandle);
  // "too long 0" has ten characters and does not fit into a buffer of eight, so nothing is
  // created.
  EXPECT_EQ(WutCreateUniqueFileNameH(u"too long %d", name, 8, 2), platform::kInvalidHandle);
  EXPECT_EQ(Read("f0"), "kept");
}

TEST_F(CrashDumps, AFolderThatSomebodyHasPlantedIsRefused) {
  Write("elsewhere/" + kNewest, "planted");
  fs::create_directories(folder_ / kProcessed);
  // A link in place of the waiting folder is refused for reading and for writing alike, and the
  // file behind it stays untouched.
  fs::create_directory_symlink(folder_ / "elsewhere", folder_ / "temp/TavrixDump/ToProcess");
  EXPECT_EQ(Process(0), kBadParameter);
  EXPECT_EQ(WutCreateMiniDumpF(0), kDumpFailed);
  EXPECT_THAT(FilesIn("elsewhere"), ElementsAre(kNewest));

  fs::remove(folder_ / "temp/TavrixDump/ToProcess");
  // A waiting folder that does not exist is no error; there is just nothing to process.
  EXPECT_EQ(Process(0), kSuccess);
  // Only a privileged user can give the folder to another owner, so the ownership check is skipped
  // when the change fails.
  if (chown((folder_ / kProcessed).c_str(), 12345, 12345) == 0) {
    EXPECT_EQ(Process(0), kBadParameter);
  }
}

TEST_F(CrashDumps, OlderOnesAreOnlyMovedAndThoseOfOthersStay) {
  // The first has an earlier time but the higher number 9, so time outranks number; the second
  // shares the newest one's time and loses by 2 against 3.
  const Names older = {"app_08d6c3f2a1b300000009.dmp", "app_08d6c3f2a1b400000002.dmp"};
  // Neither fits the pattern for the program "app": one has no time digits, and the other carries
  // a different program name, "app_x".
  const Names foreign = {"app_notes.dmp", "app_x_08d6c3f2a1b500000000.dmp"};
  for (const std::string& name : {older[0], older[1], foreign[0], foreign[1], kNewest})
    Write(kWaiting + name, name);
  EXPECT_EQ(Process(kDumpCopy), kSuccess);
  EXPECT_EQ(FilesIn(kProcessed), older);
  EXPECT_EQ(FilesIn(kWaiting), foreign);
  EXPECT_THAT(FilesIn("copies"), ElementsAre(kNewest));
}

TEST_F(CrashDumps, TheNewestGoesOnlyWhenItHasArrivedSomewhere) {
  // Deleted means in neither folder, kept means moved to the processed folder, and waits means
  // still in the waiting folder for another attempt.
  enum Fate { kDeleted, kKept, kWaits };
  // A failed upload or a cancelled question leaves the dump waiting even if a copy was made. A
  // "no" only drops the upload: with a successful copy the dump is deleted, without one it is
  // kept.
  const struct {
    uint32_t options;
    int32_t answer;  // 0: nobody is asked
    int status;      // 0: nothing is sent
    bool copy_exists;
    Fate fate;
  } cases[] = {
      {0, 0, 0, false, kKept},
      {kDumpCopy, 0, 0, false, kDeleted},
      {kDumpCopy, 0, 0, true, kKept},
      {kDumpCopy | kDumpKeep | kDumpAsk, 0, 0, false, kKept},
      {kDumpUpload, 0, 200, false, kDeleted},
      {kDumpUpload | kDumpKeep, 0, 200, false, kKept},
      {kDumpUpload | kDumpCopy, 0, 500, false, kWaits},
      {kDumpUpload | kDumpAsk, kAnswerNo, 0, false, kKept},
      {kDumpUpload | kDumpAsk | kDumpCopy, kAnswerNo, 0, false, kDeleted},
      {kDumpUpload | kDumpAsk | kDumpCopy, kAnswerCancel, 0, false, kWaits},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(&given - cases);
    // A copy left by the previous case would count as an existing one and change the outcome.
    for (const char* folder : {"temp", "copies"}) fs::remove_all(folder_ / folder);
    Write(kWaiting + kNewest, "dump");
    if (given.copy_exists) Write("copies/" + kNewest, "other");
    const std::string answer = "HTTP/1.1 " + std::to_string(given.status) + " X\r\nContent-Length: 0\r\n\r\n";
    // The server listens even when nothing should be sent, so that an unwanted request would be
    // noticed.
    web::Server server({given.status ? answer.c_str() : "HTTP/1.1 200 OK\r\n\r\n"});
    Boxes().Answer({given.answer});
    EXPECT_EQ(Process(given.options, server.port), kSuccess);
    EXPECT_EQ(server.StopListening().empty(), given.status == 0);
    EXPECT_EQ(Boxes().Take().size(), given.answer ? 1u : 0u);
    EXPECT_EQ(Exists(kWaiting + kNewest), given.fate == kWaits);
    EXPECT_EQ(Exists(kProcessed + kNewest), given.fate == kKept);
    // An existing copy must not be overwritten. The copy is made even when the upload fails, is
    // declined or is cancelled.
    EXPECT_EQ(Read("copies/" + kNewest), given.copy_exists           ? "other"
                                         : given.options & kDumpCopy ? "dump"
                                                                     : "(missing)");
  }
}

TEST_F(CrashDumps, WithoutTheWordTheDumpWaitsUnlessTheCallerHasAKey) {
  setenv("ZQ_CRASH_REPORT_WORD", "too long a word", 1);
  Write(kWaiting + kNewest, "dump");
  EXPECT_EQ(Process(kDumpUpload | kDumpAsk), kBadParameter);
  EXPECT_EQ(WutUploadMiniDumpF(u"f", u"app", u"127.0.0.1", u"/", 1, false, nullptr), kBadParameter);
  // Both calls fail, yet only one text is shown. It names the setting without repeating the word,
  // which is a secret.
  EXPECT_THAT(Shown(), ElementsAre(AllOf(HasSubstr("CrashReportWord"), Not(HasSubstr("too long")))));

  web::Server server({});
  // The refused run left the dump waiting, so it can still be sent now, and the caller's key makes
  // the unusable word irrelevant.
  EXPECT_EQ(Process(kDumpUpload, server.port, u"mine"), kSuccess);
  EXPECT_EQ(FieldOf(server.Body(), "Key"), "mine");
  EXPECT_EQ(FieldOf(server.Body(), "ClientId"), "-1");
  EXPECT_EQ(FieldOf(server.Body(), "TickCount"), "08d6c3f2a1b40000");
}

// ---- The upload

using Upload = CrashDumps;

// Sends two fields chosen to strain the format: a name with a quote and a line break, a value with
// the same, and a character that takes two UTF-16 units and four UTF-8 bytes.
ResultCode Post(uint16_t port, const char16_t* path = u"D:\\f", bool over_tls = false) {
  const char16_t* const names[] = {u"a\"\r\nb", u"é"};
  const char16_t* const values[] = {u"\"1\"\r\n", u"𝄞"};
  return HTTPUploadFileF(path, u"Agent", u"127.0.0.1", u"/page", port, over_tls, names, values, 2);
}

TEST_F(Upload, TheBodyIsExactAndNoNameLeavesItsQuotes) {
  for (size_t size : {0, 8192, 20000}) {
    Write("f", Noise(size));
    web::Server server({});
    ASSERT_EQ(Post(server.port), kSuccess);
    // The first line is the delimiter, which is two dashes plus the boundary. The header therefore
    // has to carry the line without its first two dashes.
    const std::string body = server.Body(), line = body.substr(0, body.find('\r'));
    EXPECT_THAT(line, MatchesRegex("-{23}[0-9a-f]{15,16}"));
    const std::string part = line + "\r\nContent-Disposition: form-data; name=";
    // In names a quote becomes %22 and a line break %0D%0A, so that they cannot end the quoted
    // text, while values go out unchanged. Noise has to give the same bytes for the same size.
    EXPECT_TRUE(body == part + "\"file\"; filename=\"f\"\r\nContent-Type: application/octet-stream\r\n\r\n" +
                            Noise(size) + "\r\n" + part + "\"a%22%0D%0Ab\"\r\n\r\n\"1\"\r\n\r\n" + part +
                            "\"é\"\r\n\r\n𝄞\r\n" + line + "--\r\n\r\n");
    EXPECT_THAT(server.Request(), HasSubstr("multipart/form-data; boundary=" + line.substr(2) + "\r\n"));
    EXPECT_THAT(server.Request(), HasSubstr("Content-Length: " + std::to_string(body.size()) + "\r\n"));
  }
}

TEST_F(Upload, EachFailureHasItsCode) {
  Write("f", Noise(20000));
  EXPECT_EQ(Post(1, u"D:\\missing"), kFileNotFound);
  EXPECT_EQ(Post(1), kNotFound);
  // The temporary server lives until the whole expression ends, so it still listens while Post
  // runs. The redirect is reported as a failure, not followed.
  EXPECT_EQ(Post(web::Server({"HTTP/1.1 302 Found\r\nLocation: /x\r\nContent-Length: 0\r\n\r\n"}).port), 55u);
  // Lets one read pass and fails the next, so the error strikes after reading has begun.
  platform::PlanFailure({.operation = platform::Operation::kRead, .pass = 1, .fail = 1, .short_count = 5});
  EXPECT_EQ(Post(web::Server({}).port), 55u);
  platform::PlanFailure({.operation = platform::Operation::kHttpWrite, .pass = 1, .fail = 1});
  EXPECT_EQ(Post(web::Server({}).port), 55u);
}

TEST_F(Upload, TlsNeedsATrustedCertificate) {
  Write("f", "dump");
  const web::Identity identity;
  EXPECT_EQ(Post(web::Server({.identity = &identity}).port, u"f", true), kNotFound);
  // The same identity is accepted once its own file is named as the authority.
  platform::HttpSettings().certificate_authority = identity.file;
  EXPECT_EQ(Post(web::Server({.identity = &identity}).port, u"f", true), kSuccess);
}

TEST_F(Upload, AnAutomaticProxyWinsOverTheFixedOne) {
  Write("f", "dump");
  for (bool is_found : {false, true}) {
    web::Server proxy({});
    const std::u16string address = platform::Utf16("127.0.0.1:" + std::to_string(proxy.port));
    // Nothing answers at the target port, so success proves that the proxy was used. In the second
    // round the fixed proxy points to a different port, and only the automatic answer leads to the
    // server.
    platform::HttpSettings().config = {{is_found ? u"127.0.0.1:2" : address, u""}, true, u""};
    if (is_found) platform::HttpSettings().proxy_for_url = {address, u""};
    EXPECT_EQ(Post(1), kSuccess);
    EXPECT_THAT(proxy.Request(), StartsWith("POST http://127.0.0.1:1/page "));
  }
}

// ---- Call stacks

using StackTexts = FileFormatTest;

// The caller owns the returned text, so it is copied and then freed.
std::string Take(char16_t* text) {
  const std::string copy = platform::Utf8(text);
  MemFreeF(text);
  return copy;
}

TEST_F(StackTexts, TheFormIsFixedToTheCharacter) {
  using namespace platform;
  struct Script : DebugHelp {
    void Capture(StackFrame& frame) override { frame = {4, 0}; }
    // Counts the instruction down from 4 and reports success each time, so the trace has to stop
    // by itself at 0: frames 3, 2 and 1 are shown even with a limit of 99.
    bool Walk(StackFrame& frame) override { return --frame.instruction, true; }
    int32_t SymbolKind(uint64_t address) override { return address == 3 ? 3 : address == 2 ? kNoModule : 9; }
    bool SymbolAt(uint64_t address, CodeSymbol& symbol) override {
      if (address != 2) symbol = {u"Run", 0x1f};
      return address != 2;
    }
    bool LineAt(uint64_t address, CodeLine& line) override { return line = {12, u"run.cpp"}, address == 3; }
    // The flag marks parameters; "local" lacks it and must not appear in the output.
    void EnumSymbols(const StackFrame& frame, const std::function<bool(const FrameSymbol&)>& add) override {
      if (frame.instruction == 3)
        add({u"count", true, 6}), add({u"local", false, 6}), add({u"name", true, 103});
      if (frame.instruction == 1) add({u"p", true, 101}), add({u"rows", true, 250}), add({u"odd", true, 4});
    }
    // Describes a type by its number, in which each hundred stands for a pointer.
    bool TypeOf(uint32_t type, SymbolType& description) override {
      // Type 250 points to 150, which points to 50, named Row, so it prints as Row**. Likewise 103
      // leads to 3 and prints as wchar_t*.
      description = {type == 50 ? u"Row" : u"", type > 100 ? type - 100 : 0, type};
      return true;
    }
  } script;
  SetDebugHelp(&script);
  const std::string first = "pdb:!Run +0x0000001f(int count, wchar_t* name) Line #12 of run.cpp\n";
  EXPECT_EQ(Take(WutDumpStackTraceV(1, 2)), first);
  // The second argument is an end that is not included: 1 to 2 gives one line and 2 to 2 none. The
  // escaped question marks keep the text from forming a trigraph.
  EXPECT_EQ(Take(WutDumpStackTraceV(1, 99)),
            first + "??\?\?!??? 00000000()\n???:!Run +0x0000001f(void * p, Row** rows, ??? odd)\n");
  EXPECT_EQ(Take(WutDumpStackTraceV(2, 2)), "");
  // Three traces start the symbol source once.
  EXPECT_EQ(SymbolStarts(), 1u);
}

TEST_F(StackTexts, TheRealStackNamesItsFunctions) {
  EXPECT_THAT(
      Take(WutDumpStackTraceV(0, 50)),
      MatchesRegex("exp:!WutDumpStackTraceV [^\n]*\n[^\n]*NamesItsFunctions_Test::TestBody \\+0x.*!main .*"));
}

}  // namespace
