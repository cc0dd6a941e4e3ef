// Fuzzes settings files: the user's own, and those that programs share.
#include "fuzz/fixture.h"
#include "platform/ini_file.h"
#include "tests/platform/drive.h"

namespace {

// Reads every section that an input turns out to have, whatever the values are, and then checks
// that a write into such a file still works.
class Settings : public ReaderOn<platform::DriveTest> {
  static constexpr const char16_t* kPath = u"D:\\settings.ini";

  std::vector<std::string> Seeds() override {
    std::vector<std::string> seeds;
    // All rounds write to the same file, so a later seed also carries what earlier rounds left in
    // it. The third value mixes characters of one UTF-16 unit with one that takes two.
    for (const char16_t* value : {u"1", u" \"quoted\" ", u"é€𝄞", u""}) {
      platform::WritePrivateProfileStringW(u"General", value, value, kPath);
      platform::WritePrivateProfileStringW(u"Screen", u"Viewer", value, kPath);
      seeds.push_back(Get(folder_ / "settings.ini"));
    }
    LeaveDisk();
    return seeds;
  }

  void Read(const std::string& bytes) override {
    const std::filesystem::path path = folder_ / "settings.ini";
    std::filesystem::remove(path);
    Put(path, bytes);
    char16_t value[40];
    for (const std::u16string& section : platform::ListProfileSections(path)) {
      platform::ReadProfile(path, section, u"1");
      // The size counts characters, 40 here, and not bytes.
      platform::GetPrivateProfileStringW(section.c_str(), u"Viewer", u"none ", value, std::size(value),
                                         kPath);
    }
    platform::WritePrivateProfileStringW(u"Screen", u"Viewer", u"new", kPath);
    // The default is empty, so a value that was lost cannot pass for the one just written.
    platform::GetPrivateProfileStringW(u"Screen", u"Viewer", u"", value, std::size(value), kPath);
    if (std::u16string_view(value) != u"new") std::abort();  // what is written comes back
  }
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<Settings>(); }
