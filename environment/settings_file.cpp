// The settings file: where it is, how it fills an environment block, and its other keys by name.
#include "environment/colours.h"
#include "environment/files/paths.h"
#include "environment/settings.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/graphics.h"
#include "platform/files.h"
#include "platform/ini_file.h"
#include "platform/locale.h"
#include "platform/modules.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "resources/messages.h"

using Text = std::u16string_view;

namespace {

constexpr uint32_t kWhite = 0xFFFFFF;

// How many characters of a value count.
constexpr size_t kNumberLength = 11, kColourLength = 14, kCodeLength = 15, kHomeLength = 243,
                 kTextLength = 259;

// A key that holds a number. One outside its range becomes `otherwise`. Numbers are unsigned: a negative one
// is large.
struct NumberKey {
  Text key;
  uint32_t _EnvBlockS::*member;
  uint32_t default_value = 0;
  uint32_t most = UINT32_MAX;
  uint32_t otherwise = most;
  uint32_t least = 0;
  size_t length = kNumberLength;
};
constexpr NumberKey kNumberKeys[] = {
    {u"LANGUE", &_EnvBlockS::language, 2, 5, 2, 1},
    {u"CURSORSIZE", &_EnvBlockS::caret_size, 4, 8, 1, 1},
    // Limits
    {u"MAXNBRCHOICE", &_EnvBlockS::most_choices, 65535},
    {u"MAXNBRROW", &_EnvBlockS::most_rows},
    {u"MAXNBRVISIBLEQHLINE", &_EnvBlockS::most_visible_lines, 32, 128},
    {u"MULTIFETCHPOOLSIZE", &_EnvBlockS::multi_fetch_pool, 4096, 64950},
    {u"NBRPAGESFORINSTCACHE", &_EnvBlockS::instance_cache_pages, 1, 255},
    {u"NBRPAGESFORSELBUF", &_EnvBlockS::selection_buffer_pages, 1, 32},
    // Yes or no
    {u"CHAINMENUPOPUP", &_EnvBlockS::chain_menus, 1, 1},
    {u"SAFECOMMIT", &_EnvBlockS::safe_commit, 0, 1},
    {u"ShowProgress", &_EnvBlockS::show_progress, 1, 1},
    {.key = u"SKIPVLTDATECHECK", .member = &_EnvBlockS::skip_date_check, .most = 1, .length = 14},
    // Modes
    {u"ASYNCMODE", &_EnvBlockS::asynchronous, 1},
    {u"CHKHEAP", &_EnvBlockS::heap_check, 1},
    {u"COMMIT", &_EnvBlockS::commit_delay},
    {u"COMPATIBILITYMODE", &_EnvBlockS::compatibility},
    {u"CONFIRM", &_EnvBlockS::confirmation, 2},
    {u"CURSOR", &_EnvBlockS::mouse_cursor, 1},
    {u"GENTRACE", &_EnvBlockS::general_trace},
    {u"PROTECTDOSMEM", &_EnvBlockS::protect_memory},
    {u"TestMode", &_EnvBlockS::test_mode},
    {u"TOOLBOX", &_EnvBlockS::tool_box},
    // Crash reports
    {u"MiniDumpMode", &_EnvBlockS::dump_mode},
    {u"MiniDumpProcessOpt", &_EnvBlockS::report_options},
    {u"MiniDumpProcessPort", &_EnvBlockS::report_port, 80},
    {u"MiniDumpProcessSSL", &_EnvBlockS::report_over_tls},
};

constexpr struct {
  Text key;
  uint32_t _EnvBlockS::*member;
  int32_t system_colour;
} kColourKeys[] = {
    {u"QVBACKGROUND", &_EnvBlockS::record_background, platform::COLOR_BTNFACE},
    {u"QHBACKGROUND", &_EnvBlockS::list_background, platform::COLOR_WINDOW},
    {u"QHGRIDCOLOR", &_EnvBlockS::list_grid_colour, platform::COLOR_WINDOWFRAME},
};

bool Exists(const std::u16string& path) {
  return !path.empty() && platform::_waccess_s(path.c_str(), 0) == 0;
}

// Returns the folder of the kernel's library, without its last separator; empty when it is not known.
std::u16string KernelFolder() {
  char16_t file[kPathSize] = {};
  platform::GetModuleFileNameW(platform::KernelModule(), file, kPathSize);
  size_t last = Text(file).rfind(u'\\');
  return std::u16string(file, last == Text::npos ? 0 : last);
}

// Returns the folder of the installation.
std::u16string RootFolder() {
  std::u16string folder = KernelFolder();
  return folder.substr(0, platform::UpperCase(folder).rfind(u"\\BIN\\ZQWIN64"));
}

std::u16string FindSettingsFile() {
  for (Text near : {u".\\QRVL.INI", u"..\\QRVL.INI"}) {
    std::u16string path = platform::FullPath(near);
    if (path.size() <= kMostPathLength && Exists(path)) return path;
  }
  std::u16string beside_kernel = KernelFolder() + u"\\QRVL.INI";
  return Exists(beside_kernel) ? beside_kernel : RootFolder() + u"\\BIN\\QRVL.INI";
}

// Returns the folder two levels above the current one; empty when that does not lie deep enough.
std::u16string TwoFoldersUp() {
  char16_t current[kPathSize] = {};
  platform::GetCurrentDirectoryW(kPathSize, current);
  Text folder = current;
  size_t last = folder.rfind(u'\\');
  if (last == Text::npos) return {};
  return std::u16string(folder.substr(0, folder.substr(0, last).rfind(u'\\') + 1));
}

class GeneralKeys {
 public:
  explicit GeneralKeys(const char16_t* file) : section_(file, kGeneralSection) {}

  Text TextOf(Text key, size_t length = kTextLength, Text default_text = u"") const {
    return section_.Find(key).value_or(default_text).substr(0, length);
  }
  uint32_t NumberOf(const NumberKey& row) const {
    auto text = section_.Find(row.key);
    if (!text) return row.default_value;
    char16_t digits[16];
    CopyCut(digits, text->substr(0, row.length));
    auto number = static_cast<uint32_t>(platform::_wtoi(digits));
    return number >= row.least && number <= row.most ? number : row.otherwise;
  }
  uint32_t ColourOf(Text key, int32_t system_colour) const {
    auto text = section_.Find(key);
    if (!text) return platform::GetSysColor(system_colour);
    return EnvParseRgbU(std::u16string(text->substr(0, kColourLength)).c_str());
  }

 private:
  platform::ProfileSection section_;
};

// Returns the home folder with its last separator; empty when none can be found.
std::u16string HomeFolder(const GeneralKeys& keys) {
  std::u16string home(keys.TextOf(u"DIR", kHomeLength));
  if (home.empty()) home = RootFolder();
  if (home.empty()) home = TwoFoldersUp();
  return WithOneSeparator(home);
}

void ReadFolders(const GeneralKeys& keys, Text home, _EnvBlockS& block) {
  CopyPath(block.home_folder, home);
  CopyPath(block.module_folder, JoinPath(home, u"BIN\\ZQWIN64\\"));
  CopyPath(block.micro_repository_paths, JoinPath(home, u"MICROVLT\\"));
  CopyPath(block.database_config_folder, TrimRight(keys.TextOf(u"DBCFGDIR")));
  if (!CopyPath(block.html_folder, keys.TextOf(u"HTMLDIR")))
    CopyPath(block.html_folder, JoinPath(home, u"htmldir\\"));
  if (!CopyPath(block.catalog_path, TrimRight(keys.TextOf(u"QRVLREG")))) {
    std::u16string beside_modules = JoinPath(home, u"BIN\\ZQWIN64\\QRVLREG.DAU");
    CopyPath(block.catalog_path,
             Exists(beside_modules) ? beside_modules : JoinPath(home, u"BIN\\QRVLREG.DAU"));
  }
}

void ReadTexts(const GeneralKeys& keys, _EnvBlockS& block) {
  CopyCut(block.log_file, keys.TextOf(u"LOGFILENAME", kTextLength, u"./logfile.txt"));
  CopyCut(block.import_log_file, keys.TextOf(u"IMPORTLOGFILENAME", kTextLength, u"./importlogfile.txt"));
  CopyCut(block.report_copy_folder, keys.TextOf(u"MiniDumpProcessCopyDir"));
  CopyCut(block.report_host, keys.TextOf(u"MiniDumpProcessHostName"));
  CopyCut(block.report_page,
          keys.TextOf(u"MiniDumpProcessPageName", kTextLength, u"/crashdump/qrvl/crashdump.aspx"));
  CopyCut(block.login_company_code, keys.TextOf(u"DEFCOMPANYCODE", kCodeLength, u"WEXHOLM"));
  if (CopyCut(block.station, keys.TextOf(u"STATION", kCodeLength)) == 0) {
    platform::GetComputerNameW(block.station, std::size(block.station));
  }
}

const char16_t* SectionOrGeneral(const char16_t* section) { return section ? section : kGeneralSection; }

}  // namespace

ResultCode ReadSettingsFile(_EnvBlockS& block, const char16_t* path) {
  CopyPath(block.settings_path, path ? std::u16string(TrimRight(path)) : FindSettingsFile());
  GeneralKeys keys(block.settings_path);
  // The numbers come first, since one of them is the language of the message below.
  for (const NumberKey& row : kNumberKeys) block.*row.member = keys.NumberOf(row);
  std::u16string home = HomeFolder(keys);
  if (home.empty()) {
    ShowMessage(kMessageNoHomeFolder, {});
    return kAlreadyShown;
  }
  ReadFolders(keys, home, block);
  ReadTexts(keys, block);
  ReadColours(block);
  ReadLocalePart(block);
  std::ranges::fill(block.host_values, UINT32_MAX);
  return kSuccess;
}

void ReadColours(_EnvBlockS& block) {
  const GeneralKeys keys(block.settings_path);
  for (const auto& row : kColourKeys) block.*row.member = keys.ColourOf(row.key, row.system_colour);
}

void ReadLocalePart(_EnvBlockS& block) {
  block.locale = platform::GetThreadLocale();
  char16_t text[13];
  auto read = [&](platform::LocaleItem item) {
    return platform::GetLocaleInfoW(block.locale, item, text, std::size(text)) != 0;
  };
  if (read(platform::LOCALE_SCURRENCY)) CopyCut(block.currency, text);
  if (read(platform::LOCALE_IDATE)) {
    int32_t order = platform::_wtoi(text);
    block.date_order = order == 0 ? 3 : order == 1 ? 2 : 1;
  }
  if (read(platform::LOCALE_SDATE)) block.date_separator = text[0];
  if (read(platform::LOCALE_SDECIMAL)) block.decimal_separator = text[0];
  if (read(platform::LOCALE_SMONTHOUSANDSEP)) block.thousands_separator = text[0];
  if (read(platform::LOCALE_STIME)) block.time_separator = text[0];
}

uint32_t EnvParseRgbU(const char16_t* text) {
  uint32_t parts[3] = {255, 255, 255};
  for (uint32_t& part : parts) {
    if (!text) break;
    part = static_cast<uint32_t>(platform::_wtoi(text));
    if (part > 255) return kWhite;
    text = platform::wcschr(text, u',');
    if (text) ++text;
  }
  return platform::RGB(parts[0], parts[1], parts[2]);
}

// ---- Keys by name. The report of an internal error reads one itself, so nothing is reported here.

int32_t IniReadPrivateProfileStrI(const char16_t* section, const char16_t* key, const char16_t* default_text,
                                  char16_t* buffer, uint32_t length) {
  if (!buffer) return 0;
  const char16_t* file = CurrentSettings().settings_path;
  uint32_t size = std::max(length, length + 1);
  if (!key || !*file)
    return static_cast<int32_t>(CopyCut(buffer, size, TrimRight(TextOrEmpty(default_text))));
  return static_cast<int32_t>(
      platform::GetPrivateProfileStringW(SectionOrGeneral(section), key, default_text, buffer, size, file));
}

int32_t IniWritePrivateProfileStrI(const char16_t* section, const char16_t* key, const char16_t* value) {
  const char16_t* file = CurrentSettings().settings_path;
  if (!key || !*file) return 1;
  std::u16string text(TextOrEmpty(value));
  text.erase(0, text.find_first_not_of(u" \t"));
  // Reading takes one pair of quotes off.
  if (text.starts_with(u'"') || text.starts_with(u'\'')) text = u'"' + text + u'"';
  return platform::WritePrivateProfileStringW(SectionOrGeneral(section), key, text.c_str(), file) ? 0 : 1;
}

uint32_t IniReadPrivateProfileIntU(const char16_t* section, const char16_t* key, uint32_t default_value) {
  char16_t default_text[13], text[13];
  platform::FormatText(default_text, std::size(default_text), u"%u", default_value);
  IniReadPrivateProfileStrI(section, key, default_text, text, std::size(text) - 1);
  return static_cast<uint32_t>(platform::_wtoi(text));
}

int32_t IniWritePrivateProfileIntI(const char16_t* section, const char16_t* key, uint32_t value) {
  char16_t text[13];
  platform::FormatText(text, std::size(text), u"%u", value);
  return IniWritePrivateProfileStrI(section, key, text);
}
