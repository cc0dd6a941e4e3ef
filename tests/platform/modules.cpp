/*
 * Checks how libraries are registered, loaded and searched for entries, strings, data and version
 * texts. A library here is either a table of functions registered under an invented path, or a
 * real shared object that a test compiles into its own folder and loads from there. In both cases
 * a handle leads from the load to the lookups, and failures are read back through the last error.
 * Registrations, drives and planned failures are state of the whole process, so the fixture resets
 * them after each test.
 */
#include "platform/modules.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/failure_plan.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

// These two are never called. They only supply two addresses that a lookup can be compared with.
void FirstEntry() {}
void SecondEntry() {}

// Gives each test a folder of its own, whose path it also has as a drive path.
class ModuleTest : public testing::Test {
 protected:
  ModuleTest() {
    // mkdtemp writes the final name over the X characters, so this has to be a writable array and
    // not a pointer to a literal.
    char name[] = "/tmp/zq-modules-XXXXXX";
    host_folder_ = mkdtemp(name);
    // The closing backslash lets a test append a file name directly.
    folder_ = ToDrivePath(host_folder_.string()) + u"\\";
  }
  ~ModuleTest() override {
    // The destructor also runs when an ASSERT has left a test early, so the reset can't be
    // skipped.
    ResetAll();
    std::filesystem::remove_all(host_folder_);
  }
  // Compiles a shared object with the host's C compiler. The ASSERT leaves only this helper and
  // not the test that called it, so a failed build shows up again in the caller as a library that
  // can't be loaded.
  void MakeLibrary(const char* name) {
    std::filesystem::path source = host_folder_ / "source.c", library = host_folder_ / name;
    // The temporary stream is closed at the end of this statement, so the source is complete
    // before the compiler reads it. Shared objects of the host have no entry numbers; the function
    // called ord12 is the one a test gets when it asks for entry 12.
    std::ofstream(source) << "int Three(void) { return 3; }\nint ord12(void) { return 12; }\n";
    ASSERT_EQ(std::system(("cc -shared -fPIC -o " + library.string() + " " + source.string()).c_str()), 0);
  }
  std::filesystem::path host_folder_;
  std::u16string folder_;
};

TEST_F(ModuleTest, ARegisteredLibraryIsFoundByItsPathInAnyCaseAndByItsName) {
  Handle library = RegisterLibrary({u"C:\\Programs\\HELPER.DLL", {{"RunF", FirstEntry}}, {{7, SecondEntry}}});
  // The spellings differ in case, in a folder that ".." takes back, in the kind of slash and in
  // leaving out the folder, yet each must give the handle of the one registration.
  for (auto name : {u"C:\\Programs\\HELPER.DLL", u"c:\\programs\\sub\\..\\helper.dll",
                    u"c:/programs/Helper.dll", u"helper.dll"}) {
    EXPECT_EQ(LoadLibraryW(name), library);
    EXPECT_EQ(GetModuleHandleW(name), library);
  }
  EXPECT_TRUE(IsLibraryRegistered(u"c:\\programs\\helper.dll"));
  EXPECT_FALSE(IsLibraryRegistered(u"helper.dll")) << "a name alone is a file of the current folder";

  EXPECT_EQ(GetProcAddress(library, "RunF"), FirstEntry);
  EXPECT_EQ(GetProcAddress(library, 7), SecondEntry);
  // Entry names, unlike library names, are compared with regard to case.
  EXPECT_EQ(GetProcAddress(library, "runf"), nullptr);
  EXPECT_EQ(GetLastError(), kErrorProcedureNotFound);
}

TEST_F(ModuleTest, LoadsAreCountedAndARegistrationOutlivesThem) {
  // Registering doesn't count as a load: two loads allow exactly two frees, and the third is
  // refused. The registration itself remains, so a later load gives the same handle again.
  Handle library = RegisterLibrary({u"C:\\a.dll", {}, {}});
  LoadLibraryW(u"C:\\a.dll");
  LoadLibraryW(u"C:\\a.dll");
  EXPECT_TRUE(FreeLibrary(library));
  EXPECT_TRUE(FreeLibrary(library));
  EXPECT_FALSE(FreeLibrary(library)) << "one free too many";
  EXPECT_EQ(LoadLibraryW(u"C:\\a.dll"), library);

  // One load is still open here, but removing the registration ends the handle all the same.
  UnregisterLibrary(u"C:\\a.dll");
  EXPECT_FALSE(FreeLibrary(library));
  EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  EXPECT_EQ(LoadLibraryW(u"C:\\a.dll"), nullptr);
}

TEST_F(ModuleTest, WhatCannotBeLoadedAnswersNull) {
  // The four names stand for a missing file, a file that is no library, a name that nobody
  // registered, and a library of the host, which can't be reached by its bare name either.
  std::ofstream(host_folder_ / "text.dll") << "not a library";
  for (const std::u16string& path : {folder_ + u"missing.dll", folder_ + u"text.dll",
                                     std::u16string(u"uxtheme.dll"), std::u16string(u"libc.so.6")}) {
    // Without this the error of the previous round could pass for the error of this one.
    SetLastError(kErrorNone);
    EXPECT_EQ(LoadLibraryW(path.c_str()), nullptr);
    EXPECT_EQ(GetLastError(), kErrorModuleNotFound);
  }
  RegisterLibrary({u"C:\\a.dll", {}, {}});
  // The plan makes one matching load fail with the given error. The load after it succeeds, which
  // shows that the plan is used up and the registration unharmed.
  PlanFailure(
      {.operation = Operation::kLoadLibrary, .name_part = u"a.dll", .fail = 1, .error = kErrorAccessDenied});
  EXPECT_EQ(LoadLibraryW(u"C:\\a.dll"), nullptr);
  EXPECT_EQ(GetLastError(), kErrorAccessDenied);
  EXPECT_NE(LoadLibraryW(u"C:\\a.dll"), nullptr);
}

TEST_F(ModuleTest, AFileIsLoadedWithItsNamedAndNumberedEntriesAndItsHandleEndsWithTheLastLoad) {
  MakeLibrary("Sums.dll");
  // The file is called Sums.dll, so on a host that tells case apart it must be searched for
  // without regard to case.
  Handle sums = LoadLibraryW((folder_ + u"SUMS.DLL").c_str());
  ASSERT_NE(sums, nullptr);
  auto three = reinterpret_cast<int (*)()>(GetProcAddress(sums, "Three"));
  auto twelve = reinterpret_cast<int (*)()>(GetProcAddress(sums, 12));
  // Both pointers are called next, so the test has to stop here if one is null.
  ASSERT_TRUE(three && twelve);
  EXPECT_EQ(three() + twelve(), 15);
  EXPECT_EQ(GetProcAddress(sums, 13), nullptr);

  char16_t path[300];
  // The path comes back with the spelling of the file on disk and not with that of the request.
  GetModuleFileNameExW(sums, path, 300);
  EXPECT_EQ(path, folder_ + u"Sums.dll");
  std::vector<Handle> process_modules;
  EXPECT_TRUE(EnumProcessModules(process_modules));
  EXPECT_EQ(std::ranges::count(process_modules, sums), 1);

  // A second load of the same file gives the same handle and raises its count to two. The first
  // free therefore leaves the entries reachable; after the second the handle itself is refused,
  // which the error tells apart from a missing entry.
  EXPECT_EQ(LoadLibraryExW((folder_ + u"sums.dll").c_str(), LOAD_WITH_ALTERED_SEARCH_PATH), sums);
  EXPECT_TRUE(FreeLibrary(sums));
  EXPECT_NE(GetProcAddress(sums, "Three"), nullptr);
  EXPECT_TRUE(FreeLibrary(sums));
  EXPECT_EQ(GetProcAddress(sums, "Three"), nullptr);
  EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  EXPECT_EQ(GetModuleHandleW((folder_ + u"sums.dll").c_str()), nullptr);
}

TEST_F(ModuleTest, ALibraryHasItsPlainPathHoweverTheHostWasAskedForIt) {
  MakeLibrary("Sums.dll");
  // The host resolves "bin/.." only if the folder bin exists.
  std::filesystem::create_directory(host_folder_ / "bin");
  // Both names contain a slash, so dlopen takes them as paths and doesn't search its library
  // folders. The second one leads to the file from the current folder of the process.
  for (auto name : {host_folder_ / "bin/../Sums.dll", "." / relative(host_folder_) / "Sums.dll"}) {
    void* library = dlopen(name.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr) << name;
    EXPECT_NE(GetModuleHandleW((folder_ + u"Sums.dll").c_str()), nullptr) << name;
    // The library is closed in each round, since dlopen would otherwise answer the second name
    // with the copy already loaded under the first.
    dlclose(library);
  }
}

TEST_F(ModuleTest, ALoadedFileIsFoundThroughEveryDriveThatLeadsToIt) {
  MakeLibrary("Sums.dll");
  // From here on the same file has two drive paths, one through the drive that folder_ was made
  // with and one through Q.
  SetDrive(u'Q', host_folder_.string());
  Handle sums = LoadLibraryW((folder_ + u"Sums.dll").c_str());
  ASSERT_NE(sums, nullptr);
  EXPECT_EQ(GetModuleHandleW((folder_ + u"Sums.dll").c_str()), sums);
  EXPECT_EQ(GetModuleHandleW(u"Q:\\Sums.dll"), sums);
  FreeLibrary(sums);
}

TEST_F(ModuleTest, EachModuleHasStringsOfItsOwnAndLaterTablesHold) {
  static constexpr StringResource kFirst[] = {{3, u"three"}, {900, u"nine hundred"}, {70000, u"much"}};
  static constexpr StringResource kLater[] = {{1, u"one"}, {900, u"other"}};
  Handle library = RegisterLibrary({u"C:\\texts.dll", {}, {}});
  RegisterStrings(library, kFirst);
  // A later table adds to the earlier one and wins where both have a number: 900 changes to
  // "other", while 3 and 70000 still come from the first table.
  RegisterStrings(library, kLater);
  EXPECT_EQ(FindString(library, 3), std::u16string(u"three"));
  EXPECT_EQ(FindString(library, 900), std::u16string(u"other"));
  EXPECT_EQ(FindString(library, 70000), std::u16string(u"much"));
  EXPECT_EQ(FindString(library, 2), nullptr);
  EXPECT_EQ(FindString(RegisterLibrary({u"C:\\none.dll", {}, {}}), 3), nullptr);

  static constexpr StringResource kOfKernel[] = {{4000000000, u"kernel"}};
  // A null handle stands for the kernel module, so both lookups must give the same pointer. The
  // number is above the range of a signed 32-bit integer.
  RegisterStrings(nullptr, kOfKernel);
  EXPECT_EQ(FindString(KernelModule(), 4000000000), FindString(nullptr, 4000000000));

  char16_t buffer[6] = u"-----";
  // The room of 4 includes the closing null, so "three" is cut to "thr" and the result counts the
  // 3 characters without the null. A number without a string gives 0 and an empty text.
  EXPECT_EQ(LoadStringW(library, 3, buffer, 4), 3);
  EXPECT_EQ(buffer, std::u16string(u"thr"));
  EXPECT_EQ(LoadStringW(library, 2, buffer, 6), 0);
  EXPECT_EQ(buffer[0], 0);
}

TEST_F(ModuleTest, DataResourcesAreFoundByName) {
  static constexpr uint8_t kVersions[16] = {1, 2, 3};
  Handle library = RegisterLibrary({u"C:\\data.dll", {}, {}});
  RegisterDataResource(library, u"#2000", kVersions);
  // Comparing addresses shows that the registered bytes are handed out in place and not copied, so
  // the array must live as long as its registration. Hence it is static.
  EXPECT_EQ(LoadDataResource(library, u"#2000").data(), kVersions);
  EXPECT_EQ(LoadDataResource(library, u"#2000").size(), 16u);
  EXPECT_TRUE(LoadDataResource(library, u"#2001").empty());
}

// Returns a text of a file's version block, asked for as the kernel does it.
std::u16string VersionText(const std::u16string& path, const std::u16string& query) {
  // A size of 0 means that the file has no version data.
  std::vector<char> block(GetFileVersionInfoSizeW(path.c_str()));
  if (block.empty() || !GetFileVersionInfoW(path.c_str(), static_cast<uint32_t>(block.size()), block.data()))
    return u"no version";
  const void* value;
  uint32_t length;
  if (!VerQueryValueW(block.data(), query.c_str(), &value, &length)) return u"no value";
  // The length includes the closing null: "9" has length 2, and an empty text has length 1. The
  // text is copied here because the value points into the block, which ends with this function.
  return {static_cast<const char16_t*>(value), length - 1};
}

TEST_F(ModuleTest, VersionDataComeFromARegistrationOrASideFile) {
  // The side file has the name of the program with ".ver" added; the program itself needn't exist.
  // Lines may end with or without a carriage return. The first equals sign divides name and value,
  // so FileVersion is "1.2=beta", and lines without a sign or a name do no harm.
  std::ofstream(host_folder_ / "shop.exe.ver")
      << "CompanyName=Caf\xC3\xA9\r\nno value here\nFileVersion=1.2=beta\n=nameless\nFileDescription=\n";
  struct {
    const char16_t *query, *answer;
  } rows[] = {
      {u"\\StringFileInfo\\040904b0\\CompanyName", u"Caf\u00E9"},
      {u"\\stringfileinfo\\000004E4\\fileversion", u"1.2=beta"},
      {u"\\StringFileInfo\\040904b0\\FileDescription", u""},
      {u"\\StringFileInfo\\040904b0\\Comments", u"no value"},
      {u"\\StringFileInfo\\0409", u"no value"},
  };
  // Names are matched without regard to case, and the text is also found under the language block
  // 000004E4. An empty value is a value, whereas an absent name or an incomplete query has none.
  for (const auto& row : rows) EXPECT_EQ(VersionText(folder_ + u"shop.exe", row.query), row.answer);

  // A registration goes before the side file, and its path is matched without regard to case.
  RegisterVersion((folder_ + u"SHOP.EXE").c_str(), {{u"FileVersion", u"9"}});
  EXPECT_EQ(VersionText(folder_ + u"shop.exe", rows[1].query), u"9");
  EXPECT_EQ(VersionText(folder_ + u"other.exe", rows[1].query), u"no version");
}

TEST_F(ModuleTest, TheTranslationOfAVersionBlockIsUnicodeEnglish) {
  RegisterVersion(u"C:\\a.exe", {{u"FileVersion", u"9"}});
  // The block holds UTF-16 text, for which a plain char array need not be aligned.
  alignas(char16_t) char block[200];
  ASSERT_TRUE(GetFileVersionInfoW(u"C:\\a.exe", sizeof block, block));
  // The query below reads the same block, so a refused call must leave the earlier contents
  // usable.
  EXPECT_FALSE(GetFileVersionInfoW(u"C:\\a.exe", 10, block));
  EXPECT_EQ(GetLastError(), kErrorInsufficientBuffer);
  const void* value;
  uint32_t length;
  ASSERT_TRUE(VerQueryValueW(block, u"\\VarFileInfo\\Translation", &value, &length));
  EXPECT_EQ(length, 4u);
  // These are two little-endian words, 0x0409 for US English and 0x04B0, which is 1200, for
  // Unicode. Together they form the 040904b0 of the text queries.
  EXPECT_EQ(memcmp(value, "\x09\x04\xB0\x04", 4), 0);
}

TEST_F(ModuleTest, TheKernelsOwnFileHasItsVersionTexts) {
  char16_t path[4096];
  ASSERT_GT(GetModuleFileNameExW(KernelModule(), path, 4096), 0u);
  for (auto name : {u"FileVersion", u"CompanyName", u"FileDescription"}) {
    std::u16string text = VersionText(path, std::u16string(u"\\StringFileInfo\\040904b0\\") + name);
    EXPECT_GT(text.size(), 0u);
    EXPECT_LE(text.size(), 64u);
    // VersionText reports its failures as texts that begin with "no ", so the size checks alone
    // would let them pass.
    EXPECT_FALSE(text.starts_with(u"no "));
  }
}

TEST_F(ModuleTest, ProcessModulesBeginWithTheExecutable) {
  std::vector<Handle> modules;
  ASSERT_TRUE(EnumProcessModules(modules));
  EXPECT_GT(modules.size(), 3u);
  EXPECT_EQ(modules[0], GetModuleHandleW(nullptr));
  char16_t path[4096], name[300], short_name[3];
  ASSERT_GT(GetModuleFileNameExW(modules[0], path, 4096), 0u);
  ASSERT_GT(GetModuleBaseNameW(name, 300), 0u);
  EXPECT_EQ(name, std::u16string(u"test_platform"));
  EXPECT_TRUE(std::u16string(path).ends_with(u"\\test_platform"));
  // The name needs 13 characters and a null. With too little room the result is 0 and not a
  // shortened name.
  EXPECT_EQ(GetModuleBaseNameW(short_name, 3), 0u);

  // A list that has been set replaces the real one, and an empty list makes the enumeration itself
  // fail.
  SetProcessModules(std::vector<Handle>{modules[1]});
  ASSERT_TRUE(EnumProcessModules(modules));
  EXPECT_EQ(modules.size(), 1u);
  SetProcessModules(std::vector<Handle>{});
  EXPECT_FALSE(EnumProcessModules(modules));
}

}  // namespace
}  // namespace platform
