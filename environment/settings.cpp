// The environment blocks of the data instances, their numbered entries, and the small services that stand on
// them.
//
// The blocks are static: an instance's memory manager reads its level of checks there, so a block is filled
// before there is any memory to take it from. Only its instance's thread touches a block.
#include "environment/settings.h"

#include <array>
#include <cstring>

#include "environment/error_places.h"
#include "environment/files/paths.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/clock.h"
#include "platform/locale.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wut.h"

InstanceTable<EnvironmentState> environment_states;

namespace {

constexpr uint32_t kEnglish = 2;
constexpr uint32_t kAsPacket = 0xFFFFFFFF;
constexpr uint32_t kSecondsOfADay = 86'400, kTicksOfADay = 1000 * kSecondsOfADay;
constexpr uint32_t kIdBases = 62 * 62 * 62 * 62 * 62;

_EnvBlockS blocks[kMostInstances];

constinit _EnvBlockS neutral_block = [] {
  _EnvBlockS block = {};
  block.language = kEnglish;
  block.heap_check = 1;
  block.most_choices = 65535;
  block.date_order = kYearMonthDay;
  block.date_separator = u'/';
  block.time_separator = u':';
  block.currency[0] = u'$';
  block.decimal_separator = u'.';
  block.thousands_separator = u',';
  return block;
}();

_EnvBlockS* GivenOrCurrent(_EnvBlockS* block) {
  if (block) return block;
  uint32_t instance = MisGetCurDataInstIdU();
  return instance < kMostInstances ? &blocks[instance] : nullptr;
}

_EnvBlockS& InStepWithLocale(_EnvBlockS* block) {
  if (!block) return neutral_block;
  if (block->locale != platform::GetThreadLocale()) [[unlikely]]
    ReadLocalePart(*block);
  return *block;
}

// ---- Entries

// A numbered entry: where its member lies in the block. The member's size tells what the entry holds.
struct Entry {
  enum Size : uint16_t { kNone = 0, kByte = 1, kCharacter = 2, kNumber = 4 };  // any other: a text
  uint16_t offset, size;
};

constexpr auto kEntries = [] {
  std::array<Entry, kEnvTestMode + 1> entries = {};
#define ENTRY(number, member) entries[number] = {offsetof(_EnvBlockS, member), sizeof(_EnvBlockS::member)}
  ENTRY(kEnvHomeFolder, home_folder);
  ENTRY(kEnvHeapCheck, heap_check);
  ENTRY(kEnvCommitDelay, commit_delay);
  ENTRY(kEnvConfirmation, confirmation);
  ENTRY(kEnvCaretSize, caret_size);
  ENTRY(kEnvDateOrder, date_order);
  ENTRY(kEnvDateSeparator, date_separator);
  ENTRY(kEnvValue9, value_9);
  ENTRY(kEnvMicroRepositoryPaths, micro_repository_paths);
  ENTRY(kEnvLanguage, language);
  ENTRY(kEnvMostChoices, most_choices);
  ENTRY(kEnvMostRows, most_rows);
  ENTRY(kEnvCompatibility, compatibility);
  ENTRY(kEnvMultiFetchPool, multi_fetch_pool);
  ENTRY(kEnvInstanceCachePages, instance_cache_pages);
  ENTRY(kEnvSelectionBufferPages, selection_buffer_pages);
  ENTRY(kEnvListBackground, list_background);
  ENTRY(kEnvListGridColour, list_grid_colour);
  ENTRY(kEnvRecordBackground, record_background);
  ENTRY(kEnvMouseCursor, mouse_cursor);
  ENTRY(kEnvStation, station);
  ENTRY(kEnvTimeSeparator, time_separator);
  ENTRY(kEnvToolBox, tool_box);
  ENTRY(kEnvLoginCompanyCode, login_company_code);
  ENTRY(kEnvLoginCompanyName, login_company_name);
  ENTRY(kEnvLoginUser, login_user);
  ENTRY(kEnvCatalogPath, catalog_path);
  ENTRY(kEnvModuleFolder, module_folder);
  ENTRY(kEnvCurrency, currency);
  ENTRY(kEnvDecimalSeparator, decimal_separator);
  ENTRY(kEnvThousandsSeparator, thousands_separator);
  ENTRY(kEnvProtectMemory, protect_memory);
  ENTRY(kEnvAsynchronous, asynchronous);
  ENTRY(kEnvSettingsPath, settings_path);
  ENTRY(kEnvSkipDateCheck, skip_date_check);
  ENTRY(kEnvSafeCommit, safe_commit);
  ENTRY(kEnvMostVisibleLines, most_visible_lines);
  ENTRY(kEnvDatabaseConfigFolder, database_config_folder);
  ENTRY(kEnvShowProgress, show_progress);
  ENTRY(kEnvLogFile, log_file);
  ENTRY(kEnvChainMenus, chain_menus);
  ENTRY(kEnvHtmlFolder, html_folder);
  ENTRY(kEnvImportLogFile, import_log_file);
  ENTRY(kEnvTestMode, test_mode);
#undef ENTRY
  for (size_t i = 0; i < std::extent_v<decltype(_EnvBlockS::host_values)>; ++i) {
    entries[kEnvHostValue1 + i] = {static_cast<uint16_t>(offsetof(_EnvBlockS, host_values) + 4 * i),
                                   Entry::kNumber};
  }
  return entries;
}();

Entry FindEntry(uint32_t number) { return number < kEntries.size() ? kEntries[number] : Entry{}; }

bool CanBeSet(uint32_t number) { return number <= kEnvThousandsSeparator || number == kEnvAsynchronous; }

std::byte* MemberOf(_EnvBlockS& block, Entry entry) {
  return reinterpret_cast<std::byte*>(&block) + entry.offset;
}

template <class Value>
void Store(void* place, Value value) {
  std::memcpy(place, &value, sizeof value);
}

// ---- Loading

// Terminates all texts of a block that comes from another program, so that none runs on beyond its member.
void TerminateTexts(_EnvBlockS& block) {
  for (Entry entry : kEntries) {
    if (entry.size > Entry::kNumber) Store(MemberOf(block, entry) + entry.size - sizeof(char16_t), u'\0');
  }
  for (char16_t* text : {block.report_copy_folder, block.report_host, block.report_page})
    text[kMostPathLength] = 0;
}

ResultCode AskSupervisor(const _MasterS& master, _EnvBlockS& block) {
  uint64_t caller =
      master.main_window ? reinterpret_cast<uint64_t>(master.main_window) : platform::GetCurrentProcessId();
  _EnvBlockS packet;  // after a failure the clean-up still needs the block as it was
  if (ResultCode result = WutReceivePacketFromGodF(kRequestEnvironment, caller, &packet, sizeof packet)) {
    SafeEmergencyExitV(0);
    return result;
  }
  TerminateTexts(packet);
  block = packet;
  return kSuccess;
}

ResultCode Load(_EnvBlockS& block, const char16_t* settings_path) {
  const _MasterS* master = MisFindCurMasterP();
  bool is_supervised = master && master->supervisor_window;
  ResultCode result = is_supervised ? AskSupervisor(*master, block) : ReadSettingsFile(block, settings_path);
  if (result == kSuccess) WutSetMiniDumpModeV(static_cast<int32_t>(block.dump_mode));
  return result;
}

// Writes the lowest `count` digits to base 62 and returns where they end.
char16_t* WriteBase62(uint64_t value, size_t count, char16_t* output) {
  constexpr char kDigits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  for (size_t place = count; place-- > 0; value /= 62) output[place] = kDigits[value % 62];
  return output + count;
}

ResultCode HandOutPath(const char16_t* path, char16_t* output) {
  if (!output) return ReportMissing(Place(EnvError::kNoPathBuffer), kBadParameter);
  CopyPath(output, kPathSize, path);
  return kSuccess;
}

}  // namespace

_EnvBlockS& CurrentSettings() { return InStepWithLocale(GivenOrCurrent(nullptr)); }

ResultCode EnvLoadEnvBlockF(uint32_t instance, const char16_t* settings_path) {
  if (instance >= kMostInstances) return kBadParameter;
  blocks[instance] = {};  // whoever was logged in to the slot's last instance is not logged in to this one
  return Load(blocks[instance], settings_path);
}

ResultCode EnvResyncPrgEnvBlockF() {
  _EnvBlockS* block = GivenOrCurrent(nullptr);
  return block ? Load(*block, nullptr) : kNotFound;
}

ResultCode EnvRetrieveEnvInfoF(uint32_t, _EnvBlockS* block, const char16_t* settings_path) {
  block = GivenOrCurrent(block);
  return block ? ReadSettingsFile(*block, settings_path) : kNotFound;
}

ResultCode EnvInitTaskF(uint32_t instance) {
  if (ResultCode result = environment_states.Make(instance)) return result;
  // Instances that start in the same tick, also in other processes and machines, make different ids.
  if (EnvironmentState* state = environment_states.Current())
    state->id_base = platform::RandomBits() % kIdBases;
  return kSuccess;
}

ResultCode EnvGetEntryValF(_EnvBlockS* block, uint32_t number, void* value) {
  _EnvBlockS& settings = InStepWithLocale(GivenOrCurrent(block));
  Entry entry = FindEntry(number);
  if (entry.size == Entry::kNone) return kNotFound;
  if (!value) return kBadParameter;
  const std::byte* member = MemberOf(settings, entry);
  if (entry.size == Entry::kNumber) [[likely]] {
    std::memcpy(value, member, sizeof(uint32_t));
  } else if (entry.size == Entry::kCharacter) {
    std::memcpy(value, member, sizeof(char16_t));
  } else if (entry.size == Entry::kByte) {
    Store(value, std::to_integer<uint32_t>(*member));
  } else {
    Store(value, member);
  }
  return kSuccess;
}

ResultCode EnvSetEntryValF(_EnvBlockS* block, uint32_t number, const void* value) {
  block = GivenOrCurrent(block);
  Entry entry = FindEntry(number);
  if (!block || entry.size == Entry::kNone || !CanBeSet(number)) return kNotFound;
  if (!value) return kBadParameter;
  std::byte* member = MemberOf(*block, entry);
  if (entry.size == Entry::kNumber || entry.size == Entry::kByte) {
    std::memmove(member, value, entry.size);
  } else if (entry.size == Entry::kCharacter) {
    Store<char16_t>(member, *static_cast<const uint8_t*>(value));
  } else {
    CopyCut(reinterpret_cast<char16_t*>(member), entry.size / sizeof(char16_t),
            TrimRight(static_cast<const char16_t*>(value)));
  }
  return kSuccess;
}

// ---- Language

uint32_t EnvGetCurLangU() {
  uint32_t language = CurrentSettings().language;
  return language ? language : kEnglish;
}

uint32_t EnvGetCurToolLangU() { return std::min(EnvGetCurLangU(), kEnglish); }
uint32_t EnvGetCurLangOffsetU() { return EnvGetCurToolLangU() - 1; }

const char16_t* EnvGetCurLangPsz() {
  EnvironmentState* state = environment_states.Current();
  if (!state) return EnvGetCurLangU() == 1 ? u"1" : u"2";
  platform::FormatText(state->language_text, std::size(state->language_text), u"%u", EnvGetCurLangU());
  return state->language_text;
}

void EnvSetCurLangV(uint32_t language) {
  _EnvBlockS* block = GivenOrCurrent(nullptr);
  if (!block || block->language == language) return;
  WutCallGodUl(kRequestLanguage, language);
  MenuSetCurLangV(language);
  block->language = language;
}

// ---- Getters

uint32_t EnvGetDefDateFormatU() { return CurrentSettings().date_order; }
uint32_t EnvGetCursSizeU() { return CurrentSettings().caret_size; }
const char16_t* EnvGetLoginUsrCodePsz() { return CurrentSettings().login_user; }
const char16_t* EnvGetLoginCompanyCodePsz() { return CurrentSettings().login_company_code; }
const char16_t* EnvGetLoginCompanyNamePsz() { return CurrentSettings().login_company_name; }
const char16_t* EnvGetConsoleNamePsz() { return CurrentSettings().station; }
const char16_t* EnvGetOsEnvVarValPsz(const char16_t*) { return nullptr; }

int32_t EnvGetConfigInfoI(uint32_t index) {
  const _EnvBlockS& block = CurrentSettings();
  const uint32_t values[] = {block.date_separator, block.time_separator, block.commit_delay,
                             block.confirmation, block.tool_box};
  return index < std::size(values) ? static_cast<int32_t>(values[index]) : 0;
}

// ---- Folders and files

const char16_t* EnvGetDirPsz(uint32_t kind) {
  const _EnvBlockS& block = CurrentSettings();
  const char16_t* folders[] = {
      block.home_folder, block.module_folder, block.micro_repository_paths, block.database_config_folder,
      block.html_folder, block.log_file};
  return kind < std::size(folders) ? folders[kind] : nullptr;
}

const char16_t* EnvGetMicroVltDirPsz(_DbConnectS* connection) {
  const char16_t* own = connection ? DbConnMVltPathPsz(connection) : nullptr;
  return own ? own : CurrentSettings().micro_repository_paths;
}

ResultCode EnvGetQrvlIniFullPathNameF(char16_t* path) {
  return HandOutPath(CurrentSettings().settings_path, path);
}
ResultCode EnvGetHomeDirF(char16_t* path) { return HandOutPath(CurrentSettings().home_folder, path); }

void EnvBuildDllFullPathNameV(const char16_t* base_name, char16_t* path) {
  HandOutPath(
      JoinPath(CurrentSettings().module_folder, std::u16string(TextOrEmpty(base_name)) + u"v80U.DLL").c_str(),
      path);
}

void EnvBuildTmpFileNameV(const char16_t* prefix, char16_t* buffer, uint32_t size) {
  if (!buffer) return ReportMissing(Place(EnvError::kNoNameBuffer));
  CopyPath(buffer, size, platform::_wtempnam(u".\\", prefix ? prefix : u""));
}

void EnvProcessMiniDumpFilesV() {
  const _EnvBlockS& block = CurrentSettings();
  WutProcessMiniDumpFilesF(block.report_options, block.report_copy_folder, block.report_host,
                           block.report_page, block.report_port, block.report_over_tls != 0, nullptr);
}

// ---- Clock and identifiers

// Makes a new identifier, of the tick at the instance's start, the day, the tick now, and a counter.
void EnvGetUidV(char16_t* id) {
  if (!id) return ReportMissing(Place(EnvError::kNoIdBuffer));
  *id = 0;
  EnvironmentState* state = environment_states.Current();
  if (!state) return ReportAndBreak(kNotFound, Place(EnvError::kIdWithoutInstance));
  state->id_counter = (state->id_counter + 1) % (62 * 62 * 62);
  id = WriteBase62(state->id_base, 5, id);
  id = WriteBase62(static_cast<uint64_t>(platform::_time64() / kSecondsOfADay), 3, id);
  id = WriteBase62(platform::GetTickCount() % kTicksOfADay, 5, id);
  *WriteBase62(state->id_counter, 3, id) = 0;
}

void EnvGetCurTimeV(char16_t* text) { EnvGetCurTimeExtV(text, 9, false); }

void EnvGetCurTimeExtV(char16_t* text, uint32_t size, bool with_milliseconds) {
  if (!text) return ReportMissing(Place(EnvError::kNoTimeBuffer));
  platform::SystemTime now = platform::GetLocalTime();
  const char16_t separator[] = {CurrentSettings().time_separator, 0};
  platform::FormatText(text, size, with_milliseconds ? u"%02u%s%02u%s%02u%s%03u" : u"%02u%s%02u%s%02u",
                       now.hour, separator, now.minute, separator, now.second, separator, now.millisecond);
}

void EnvGetCurDateV(uint32_t format, void* date) {
  if (!date) return ReportMissing(Place(EnvError::kNoDateBuffer));
  platform::SystemTime now = platform::GetLocalTime();
  if (format == kAsPacket)
    return Store(date, _DatePacketS{now.year, now.month, now.day, now.hour, now.minute, now.second});
  DatCnvYMDToDateStrV(now.year, now.month, now.day, format, static_cast<char16_t*>(date), 11);
}
