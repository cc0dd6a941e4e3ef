// Crash dumps.
//
//   <temporary folder>\TavrixDump\ToProcess\<program>_<time, 16 hexadecimal digits><counter, 4 digits>.dmp
//
// Writing runs on a failing thread, which may have no data instance or a damaged one: it uses the platform
// only, and shows nothing.
#include "environment/diagnostics/crash_dumps.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "environment/files/paths.h"
#include "foundation/ciphers/secrets.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "platform/debug_help.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "resources/environment.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/wut.h"

using namespace platform;

namespace {

constexpr int32_t kNoDumps = -1;
constexpr uint32_t kNamesToTry = 9999;
constexpr size_t kCounterLength = 4;

std::atomic<int32_t> dump_mode = kNoDumps;
std::mutex mode_lock;  // keeps the filter in step with the mode when data instances start side by side

// ---- Folders and names

struct DumpFolders {
  std::u16string waiting, processed;
};

ResultCode WutGetDumpFoldersF(DumpFolders& folders) {
  char16_t temporary[kPathSize];
  if (!GetTempPathW(kPathSize, temporary)) return kDumpFailed;
  const std::u16string both = std::u16string(temporary) + u"TavrixDump\\";
  folders = {both + u"ToProcess\\", both + u"Processed\\"};
  for (const std::u16string& folder : {both, folders.waiting, folders.processed}) {
    const ResultCode result = WutMakeDirF(folder.c_str());
    if (result != kSuccess && result != kAlreadyExists) return result;
    if (!KeepFolderPrivate(folder)) return kBadParameter;
  }
  return kSuccess;
}

// Returns the program's file name without its extension; empty when it cannot be read.
std::u16string ProcessName() {
  char16_t buffer[kPathSize];
  const std::u16string_view name(buffer, GetModuleBaseNameW(buffer, kPathSize));
  return std::u16string(name.substr(0, name.size() - ExtensionOf(name).size()));
}

// Returns whether a file is a dump of this program. The search for those of "app" also finds the dumps of
// "app_x".
bool IsDumpOf(std::u16string_view process, std::u16string_view name) {
  name.remove_suffix(ExtensionOf(name).size());
  if (name.size() != process.size() + 1 + kDumpTimeLength + kCounterLength) return false;
  const std::u16string_view numbers = name.substr(process.size() + 1);
  return std::ranges::all_of(numbers, [](char16_t c) { return kHexValues[c] != kNoDigit; }) &&
         std::ranges::all_of(numbers.substr(kDumpTimeLength), platform::iswdigit);
}

// Returns the names of a program's dumps in a folder, the newest last.
std::vector<std::u16string> DumpsOf(const std::u16string& process, const std::u16string& folder) {
  std::vector<std::u16string> names;
  FindData found;
  const Handle search = FindFirstFileW((folder + process + u"_*.dmp").c_str(), found);
  if (search == kInvalidHandle) return names;
  do {
    if (!(found.attributes & FILE_ATTRIBUTE_DIRECTORY) && IsDumpOf(process, found.name))
      names.emplace_back(found.name);
  } while (FindNextFileW(search, found));
  FindClose(search);
  std::ranges::sort(names);
  return names;
}

// ---- Writing

Handle WutCreateDumpFileH(char16_t (&path)[kPathSize]) {
  DumpFolders folders;
  const std::u16string process = ProcessName();
  if (process.empty() || WutGetDumpFoldersF(folders) != kSuccess) return kInvalidHandle;
  std::u16string format;
  for (char16_t c : folders.waiting + process) format.append(c == u'%' ? 2 : 1, c);
  char16_t time[kDumpTimeLength];
  WriteDigits<16>(DatGetTickCountU64(), kDumpTimeLength, time);
  format.append(u"_").append(time, kDumpTimeLength).append(u"%04d.dmp");
  return WutCreateUniqueFileNameH(format.c_str(), path, kPathSize, kNamesToTry);
}

ResultCode WutWriteMiniDumpI(Handle file, int32_t type, const ExceptionInformation* information) {
  const Handle library = WutLoadDbgHelpH();
  const Function entry = library ? GetProcAddress(library, "MiniDumpWriteDump") : nullptr;
  const auto write = reinterpret_cast<decltype(&MiniDumpWriteDump)>(entry);
  return write && write(GetCurrentProcessId(), file, static_cast<uint32_t>(type), information) ? kSuccess
                                                                                               : kDumpFailed;
}

ResultCode WriteDump(int32_t type, const ExceptionInformation* information) {
  char16_t path[kPathSize];
  const Handle file = WutCreateDumpFileH(path);
  if (file == kInvalidHandle) return kDumpFailed;
  const ResultCode result = WutWriteMiniDumpI(file, type, information);
  const bool is_empty = GetFileSize(file) == 0;
  CloseHandle(file);
  // An empty dump would be the newest, and be sent in place of one that says something.
  if (is_empty) DeleteFileW(path);
  return result;
}

int32_t FilterFault(const ExceptionInformation& information) {
  WriteDump(dump_mode, &information);
  return 0;
}

// ---- Handling

bool CopyDump(const std::u16string& path, const char16_t* folder) {
  if (TrimRight(TextOrEmpty(folder)).empty()) return false;
  WutMakeDirF(folder);
  return CopyFileW(path.c_str(), JoinPath(TrimRight(folder), FileNameOf(path)).c_str(), true);
}

bool CanMakeKey() {
  SecretBytes<kCrashReportWordSize> word;
  return ReadSecretOrTell(Secret::kCrashReportWord, word.bytes);
}

uint32_t AskWhetherToSend() {
  char16_t text[256];
  if (WutGetTxtFromInstResF(nullptr, kTextSendReport, text, std::size(text) - 1) != kSuccess)
    CopyCut(text, kSendReportInEnglish);
  return MboxDispMBoxU(PrgGetFullNamePsz(), text, kButtonsYesNoCancel | kIconExclamation);
}

}  // namespace

Handle WutLoadDbgHelpH() {
  constexpr const char16_t* kName = u"dbghelp.dll";
  char16_t executable[kPathSize];
  if (GetModuleFileNameW(nullptr, executable, kPathSize)) {
    const std::u16string beside = std::u16string(FolderOf(executable)) + kName;
    if (Handle loaded = GetModuleHandleW(beside.c_str())) return loaded;
    if (_waccess_s(beside.c_str(), 0) == 0) {
      if (Handle loaded = LoadLibraryExW(beside.c_str(), LOAD_WITH_ALTERED_SEARCH_PATH)) return loaded;
    }
  }
  return LoadLibraryW(kName);
}

void WutSetMiniDumpModeV(int32_t mode) {
  const std::lock_guard guard(mode_lock);
  const bool was_off = dump_mode.exchange(mode) == kNoDumps;
  if (was_off != (mode == kNoDumps)) SetUnhandledExceptionFilter(was_off ? FilterFault : nullptr);
}

int32_t WutGetMiniDumpModeU() { return dump_mode; }

ResultCode WutCreateMiniDumpF(int32_t type) {
  ResultCode result = kDumpFailed;
  WithFaultInformation(
      [&](const ExceptionInformation& information) { result = WriteDump(type, &information); });
  return result;
}

int32_t WutUnhandledExceptionFilterL(const _ExceptionInfoS* information) {
  if (dump_mode == kNoDumps) return 0;
  if (information)
    return FilterFault(
        {information->signal, information->address, information->thread, information->context});
  WriteDump(dump_mode, nullptr);
  return 0;
}

void* WutCreateUniqueFileNameH(const char16_t* format, char16_t* name, uint32_t size, uint32_t tries) {
  if (!format || !name || size == 0) return kInvalidHandle;
  for (uint32_t number = 0; number < tries && FormatText(name, size, format, number) >= 0; ++number) {
    const Handle file = CreateFileW(name, GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW);
    if (file != kInvalidHandle) return file;
    const bool is_taken = GetLastError() == kErrorFileExists || _waccess_s(name, 0) == 0;
    if (!is_taken) break;  // no other number will do better
  }
  return kInvalidHandle;
}

ResultCode WutProcessMiniDumpFilesF(uint32_t options, const char16_t* copy_folder, const char16_t* host,
                                    const char16_t* page, uint32_t port, bool over_tls, const char16_t* key) {
  DumpFolders folders;
  if (ResultCode result = WutGetDumpFoldersF(folders)) return result;
  const std::u16string process = ProcessName();
  const ResultCode answer = process.empty() ? kDumpFailed : kSuccess;
  const std::vector<std::u16string> dumps = DumpsOf(process, folders.waiting);
  if (dumps.empty()) return answer;

  auto put_aside = [&](const std::u16string& name) {
    MoveFileW((folders.waiting + name).c_str(), (folders.processed + name).c_str());
  };
  std::for_each(dumps.begin(), dumps.end() - 1, put_aside);

  const std::u16string newest = folders.waiting + dumps.back();
  bool is_delivered = (options & kDumpCopy) && CopyDump(newest, copy_folder);
  if ((options & kDumpUpload) && !TrimRight(TextOrEmpty(host)).empty()) {
    if (port > UINT16_MAX || (TextOrEmpty(key).empty() && !CanMakeKey())) return kBadParameter;
    const uint32_t wish = options & kDumpAsk ? AskWhetherToSend() : kAnswerYes;
    if (wish != kAnswerNo) {
      if (wish != kAnswerYes || WutUploadMiniDumpF(newest.c_str(), process.c_str(), host, page,
                                                   static_cast<uint16_t>(port), over_tls, key) != kSuccess)
        return answer;
      is_delivered = true;
    }
  }
  if (is_delivered && !(options & kDumpKeep)) {
    DeleteFileW(newest.c_str());
  } else {
    put_aside(dumps.back());
  }
  return answer;
}
