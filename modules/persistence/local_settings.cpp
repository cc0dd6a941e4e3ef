// The local settings files: the frame of filevlt.h round one section of tool formats. They are the only place
// of a workstation's and a user's formats, so a new file takes the old one's place only when it is whole.
#include <memory>

#include "fields/definitions/field.h"
#include "modules/loading/module.h"
#include "modules/persistence/item.h"
#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"

using namespace persistence;

namespace {

constexpr uint32_t kNotWritten = MainPlace(20), kNotClosed = MainPlace(21), kNotDeleted = MainPlace(22),
                   kNameTooLong = MainPlace(23);
constexpr uint32_t kMostLoginName = 16;

// ---- Names

const char16_t* Folders() { return EnvGetMicroVltDirPsz(nullptr); }

uint32_t FolderCount(uint32_t level) {
  const uint32_t count = FileGetNbOfPathInMPathU(Folders());
  return level == kPersWorkstation ? std::min(count, 1u) : count;
}

// Returns a user code or console name as a piece of a file name, which cannot lead out of the folder.
std::u16string NamePiece(const char16_t* name) {
  constexpr std::u16string_view kRefused = u"\\/:*?\"<>|";
  std::u16string piece(NameOf(name, kMostLoginName));
  const bool is_only_points = piece.find_first_not_of(u'.') == piece.npos;
  for (char16_t& c : piece) {
    const bool is_control = c < 0x20 || (c >= 0x7F && c < 0xA0);
    if (is_only_points || is_control || kRefused.find(c) != kRefused.npos) c = u'_';
  }
  return u'_' + piece;
}

// A folder has only the beginning of its system's name. Earlier releases let systems whose names differ only
// after that share one file.
enum class Naming { kOwn, kShared };

// Returns the path of a settings file; empty when there is none.
std::u16string PathOf(const char16_t* system, const char16_t* program, uint32_t folder, uint32_t level,
                      bool name_only = false, Naming naming = Naming::kOwn) {
  if (NameOf(program).empty() || (!name_only && folder >= FileGetNbOfPathInMPathU(Folders()))) return {};
  const std::u16string own(LocalFileName(system, program)), shared(NameOf(program));
  if (naming == Naming::kShared && shared == own) return {};
  const std::u16string& name = naming == Naming::kOwn ? own : shared;
  char16_t start[kPathSize];
  FileBuildMicroVltFileNameV(system, name.c_str(), 0, kMVltPersistence, folder, name_only, start);
  if (!start[0]) return {};
  std::u16string path = start + NamePiece(EnvGetLoginUsrCodePsz());
  if (level == kPersWorkstation) path += NamePiece(EnvGetConsoleNamePsz());
  path += u".SFM";
  if (path.size() < kMostPathLength) return path;
  ReportAndBreak(kBufferTooShort, kNameTooLong);
  return {};
}

// ---- Reading

struct CloseFile {
  void operator()(_BufFileS* file) const { Expect(FileCloseFileF(file), kNotClosed); }
};
using OpenFile = std::unique_ptr<_BufFileS, CloseFile>;

OpenFile OpenToRead(const std::u16string& path) {
  return OpenFile(path.empty() ? nullptr
                               : FileOpenFileExH(path.c_str(), kFileRead | kFileCompressed, nullptr));
}

struct Copy {
  Naming naming;
  uint32_t folder;
};

// Finds the newest copy, and the first of several with the latest date. One whose copying was interrupted is
// newer than the others, but does not count. A shared one counts only where the system has none of its own.
std::optional<Copy> FindNewestCopy(const char16_t* system, const char16_t* program, uint32_t level) {
  std::optional<Copy> newest;
  _DatePacketS latest = {};
  for (Naming naming : {Naming::kOwn, Naming::kShared}) {
    for (uint32_t folder = 0; folder < FolderCount(level); ++folder) {
      const OpenFile file = OpenToRead(PathOf(system, program, folder, level, false, naming));
      if (!file || FileCheckMVltFileF(file.get(), nullptr, kMVltPersistenceSignature) != kSuccess) continue;
      _DatePacketS date;
      if (FileGetFileDateF(file.get(), &date) != kSuccess) date = {};
      if (newest && DatCmpDatePacketF(&date, &latest) <= 0) continue;
      newest = {naming, folder};
      latest = date;
    }
    if (newest) break;
  }
  return newest;
}

bool ReadFile(const std::u16string& path, Existing existing) {
  const OpenFile file = OpenToRead(path);
  return file && FileCheckMVltFileF(file.get(), nullptr, kMVltPersistenceSignature) == kSuccess &&
         ReadItems(file.get(), existing) == kSuccess;
}

// ---- Writing

ResultCode CodeOf(uint32_t system_error) {
  return system_error == platform::kErrorDiskFull ? kDestinationFull : kInputOutputError;
}

ResultCode WriteNewFile(const std::u16string& path, uint32_t level, const _DatePacketS& date) {
  uint32_t system_error;
  _BufFileS* file = FileOpenFileExH(path.c_str(), kFileCreate | kFileCompressed, &system_error);
  if (!file) return system_error ? CodeOf(system_error) : kOutOfMemory;
  ResultCode result = FileWriteMVltHeaderF(file, &date, kMVltPersistenceSignature);
  if (!result) result = PersWriteItemsF(file, kPersToolFormats, nullptr, 0, level);
  if (!result) result = FileWriteMVltTrailerF(file, &date, kMVltPersistenceSignature);
  const ResultCode closed = FileCloseFileF(file);
  return result ? result : closed;
}

ResultCode ReplaceFile(const std::u16string& path, uint32_t level, const _DatePacketS& date) {
  const std::u16string unfinished = path + platform::Utf16(platform::NewFileSuffix());
  ResultCode result = WriteNewFile(unfinished, level, date);
  if (!result && !platform::ReplaceFileW(path.c_str(), unfinished.c_str()))
    result = CodeOf(platform::GetLastError());
  if (result != kSuccess) platform::DeleteFileW(unfinished.c_str());
  Expect(result, kNotWritten);
  return result;
}

}  // namespace

namespace persistence {

ResultCode WriteLocalFiles(const char16_t* system, const char16_t* program, uint32_t level) {
  if (FolderCount(level) == 0) return kBadParameter;
  if (!PersHasAccessLevelItemB(level)) return kSuccess;
  _DatePacketS date;
  DatSetToDayDateV(&date);
  date.second -= date.second % 2;  // files keep only even seconds
  ResultCode first_failure = kSuccess;
  for (uint32_t folder = 0; folder < FolderCount(level); ++folder) {
    const std::u16string path = PathOf(system, program, folder, level);
    const ResultCode result = path.empty() ? kBadParameter : ReplaceFile(path, level, date);
    if (!first_failure) first_failure = result;
  }
  return first_failure;
}

// Deletes a shared file, too, which would come back otherwise.
ResultCode DeleteLocalFiles(const char16_t* system, const char16_t* program, uint32_t level) {
  ResultCode result = kSuccess;
  for (uint32_t folder = 0; folder < FolderCount(level); ++folder) {
    for (Naming naming : {Naming::kOwn, Naming::kShared}) {
      const std::u16string path = PathOf(system, program, folder, level, false, naming);
      if (path.empty() || platform::DeleteFileW(path.c_str())) continue;
      const uint32_t error = platform::GetLastError();
      if (error == platform::kErrorFileNotFound || error == platform::kErrorPathNotFound) continue;
      result = kInputOutputError;
      ReportAndBreak(result, kNotDeleted);
    }
  }
  return result;
}

void ReadLocalFile(const char16_t* system, const char16_t* program, uint32_t level, Existing existing) {
  const std::optional<Copy> copy = FindNewestCopy(system, program, level);
  const auto path = [&](bool name_only) {
    return PathOf(system, program, copy->folder, level, name_only, copy->naming);
  };
  if (copy && ReadFile(path(false), existing) && copy->folder > 0)
    FilePropagateMVltThroughMPathF(path(true).c_str(), Folders(), copy->folder, kPropagateDown);
}

}  // namespace persistence

void PersBuildLocalFileNameV(const char16_t* system, const char16_t* program, uint32_t folder, uint32_t level,
                             bool name_only, char16_t* path) {
  if (path) CopyCut(path, kMostPathLength, PathOf(system, program, folder, level, name_only));
}

bool PersHasAccessLevelItemB(uint32_t level) {
  for (const _PersItemS* item = FirstItem(); item; item = item->next) {
    const std::optional<FormatKey> key = FormatKey::Of(item->head);
    if (item->head.category == kPersToolFormats && key && key->level == level) return true;
  }
  return false;
}

void PersWriteLocalCfgFileV(const char16_t* system, const char16_t* program) {
  WriteLocalFiles(system, program, kPersWorkstation);
}

void PersWriteLocalUsrCfgFilesV(const char16_t* system, const char16_t* program) {
  WriteLocalFiles(system, program, kPersUser);
}

void PersReadLocalCfgFileV(const char16_t* system, const char16_t* program) {
  ReadLocalFile(system, program, kPersWorkstation, Existing::kReplaced);
}

void PersReadLocalUsrCfgFileV(const char16_t* system, const char16_t* program) {
  ReadLocalFile(system, program, kPersUser, Existing::kReplaced);
}

void PersDelLocalCfgFileV(const char16_t* system, const char16_t* program) {
  DeleteLocalFiles(system, program, kPersWorkstation);
}

void PersDelLocalUsrCfgFilesV(const char16_t* system, const char16_t* program) {
  DeleteLocalFiles(system, program, kPersUser);
}

bool PersLocalCfgFileExistsB(const char16_t* system, const char16_t* program) {
  return FindNewestCopy(system, program, kPersWorkstation).has_value();
}

bool PersLocalUsrCfgFileExistsB(const char16_t* system, const char16_t* program) {
  return FindNewestCopy(system, program, kPersUser).has_value();
}
