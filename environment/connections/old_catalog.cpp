// Catalogs of the generation before, made into current ones:
//
//   question -> records into CONVERT.WRK -> copy of the catalog as .V21 -> CONVERT.WRK replaces the catalog
//
// Until the last step, which is a single rename, the catalog is only read.
#include <algorithm>

#include "environment/connections/catalog.h"
#include "environment/files/paths.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/desktop/desktop.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/runtime_files.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/strcrypt.h"

using namespace platform;

namespace {

constexpr size_t kMostCatalogPathLength = 140, kMostBackupPathLength = 64;

struct OldHeader {
  char magic[8];
  uint16_t count;
};
static_assert(sizeof(OldHeader) == 10);

constexpr struct {
  std::u16string_view old_id, id;
} kDrivers[] = {
    {u"VJDBM", u"ZQDB2"}, {u"VJDEC", u"ZQDEC"}, {u"VJORA", u"ZQORA"},
    {u"VJOR7", u"ZQOR7"}, {u"VJSR2", u"ZQSRV"}, {u"VJODB", u"ZQWAT"},
};

// ---- Messages

constexpr char16_t kTitle[] = u"Conversion";
constexpr TwoLanguages kQuestion{
    u"Le catalogue de connexions '%s' est d'une version précédente.\rDésirez-vous le convertir maintenant?",
    u"The connection catalog file '%s' is an older version.\rDo you wish to convert it now?"};
constexpr TwoLanguages kConverted{u"Le catalogue de connexions '%s' a été converti avec succès.",
                                  u"The connection catalog file '%s' has been successfully converted."};
constexpr TwoLanguages kNotConverted{u"Le catalogue de connexions '%s' n'a pas été converti.",
                                     u"The connection catalog file '%s' has not been converted."};
constexpr TwoLanguages kNoWorkFile{u"Incapable d'ouvrir le fichier de travail temporaire '%s'",
                                   u"Unable to open temporary work file '%s'"};
constexpr TwoLanguages kNoBackup{u"Incapable de renommer le fichier original '%s' à '%s'",
                                 u"Unable to rename original file '%s' to '%s'"};
constexpr TwoLanguages kNotReplaced{u"Incapable de renommer le fichier de travail temporaire '%s' à '%s'",
                                    u"Unable to rename temporary work file '%s' to '%s'"};

int32_t ShowBox(const TwoLanguages& format, const char16_t* path, const char16_t* title, uint32_t style) {
  char16_t text[kMostMessageLength + 1];
  FormatInto(text, format.Now(), {path});
  return MessageBoxW(MisGetFatherWndH(), text, title, style);
}

ResultCode ShowFailure(const TwoLanguages& format, FormatArguments paths, ResultCode result) {
  ShowText(format.Now(), kTitle, kIconStop, paths);
  return result;
}

// ---- Steps

// Returns an empty path when it would be too long.
std::u16string BackupPathOf(std::u16string_view path) {
  std::u16string backup(path.substr(0, path.size() - ExtensionOf(path).size()));
  backup += u".V21";
  return backup.size() <= kMostBackupPathLength ? backup : u"";
}

bool MakeBackup(const char16_t* path, const std::u16string& backup) {
  // The catalog is kept open so that it cannot be deleted: the backup's name may lead to the catalog itself.
  const OwnedDescriptor catalog(_wsopen(path, _O_RDONLY, _SH_DENYNO));
  if (!catalog.is_open() || backup.empty()) return false;
  DeleteFileW(backup.c_str());
  return CopyFileW(path, backup.c_str(), true);
}

ResultCode OpenOldCatalog(const char16_t* path, OwnedDescriptor& file, OldHeader& header) {
  file.Reset(_wsopen(path, _O_RDONLY, _SH_DENYNO));
  if (!file.is_open()) return kNotFound;
  if (ReadAt(file, 0, &header, sizeof header)) return kInputOutputError;
  return std::string_view(header.magic, sizeof header.magic) == kOldCatalogMagic ? kSuccess : kBadVersion;
}

ResultCode Convert(const char16_t* path) {
  OwnedDescriptor old;
  OldHeader header;
  if (ResultCode result = OpenOldCatalog(path, old, header)) return result;
  if (!HasSecretsForOldCatalog()) return kBadParameter;
  char16_t work_path[kPathSize];
  CnvCatBuildWorkFileNameV(path, work_path);
  if (!work_path[0] || BackupPathOf(path).empty()) return kBufferTooShort;

  // The catalog is closed while the user is asked. Several programs may ask at once, and one that has it open
  // would keep the others from replacing it.
  old.Reset();
  if (ResultCode result = CnvCatAskConvertF(path)) return result;
  if (ResultCode result = OpenOldCatalog(path, old, header)) {
    _CatHeaderS converted;
    return ReadCatalogHeader(old, converted) ? kSuccess : result;
  }

  OwnedDescriptor work(CreateWorkFile(work_path));
  if (!work.is_open()) return ShowFailure(kNoWorkFile, {work_path}, kAlreadyShown);
  if (ResultCode result = CnvCatCopyAllRecordsF(old, work, header.count)) return result;
  if (!work.Reset()) return kInputOutputError;
  old.Reset();
  return CnvCatSwapFilesF(path, work_path);
}

}  // namespace

ResultCode CnvCatConvertFileF(const char16_t* path) {
  if (!path) path = u"";
  const ResultCode result = Convert(path);
  if (result == kUserCanceled || result == kAlreadyShown || result == kBadParameter) return result;
  CnvCatDispResultV(path, result);
  return result == kSuccess ? kSuccess : kAlreadyShown;
}

ResultCode CnvCatAskConvertF(const char16_t* path) {
  const int32_t answer = ShowBox(kQuestion, path, u"Confirmation", kButtonsYesNo | kIconQuestion);
  return answer == kAnswerYes ? kSuccess : kUserCanceled;
}

void CnvCatDispResultV(const char16_t* path, ResultCode result) {
  ShowBox(result == kSuccess ? kConverted : kNotConverted, path, kTitle, kIconInformation);
}

void CnvCatBuildWorkFileNameV(const char16_t* path, char16_t* work_path) {
  const std::u16string full = FullPath(TextOrEmpty(path));
  const bool fits = !full.empty() && full.size() <= kMostCatalogPathLength;
  CopyPath(work_path, kPathSize, fits ? JoinPath(FolderOf(full), u"CONVERT.WRK") : u"");
}

ResultCode CnvCatReadOldRecordF(int32_t descriptor, uint32_t index, _OldCatEntryS* record) {
  const uint64_t offset = sizeof(OldHeader) + uint64_t{index} * sizeof *record;
  if (ResultCode result = ReadAt(descriptor, offset, record, sizeof *record)) return result;
  if (ResultCode result = StrExtScrambleF(reinterpret_cast<uint8_t*>(record), sizeof *record, 0, 0))
    return result;
  return record->tag == kRecordTag && record->sentinel == kRecordSentinel ? kSuccess : kBadRecord;
}

void CnvCatCnvRecordV(const _OldCatEntryS* record, _CatEntryS* entry) {
  *entry = {};
  CopyCut(entry->connection_name, TextIn(record->connection_name));
  CopyCut(entry->password, TextIn(record->password));
  CopyCut(entry->dbms_name, TextIn(record->dbms_name));
  CnvCatMapDriverIdV(std::u16string(TextIn(record->driver_id)).c_str(), entry->driver_id);
  entry->password_type = record->password_type;
  CopyCut(entry->user_code, TextIn(record->user_code));
  entry->connection_type = kRepositoryConnection;
  entry->language = static_cast<uint8_t>(EnvGetCurLangU());
  CopyCut(entry->micro_repository_paths, u"MICROVLT");
  std::ranges::copy(record->parameters, entry->parameters);
}

void CnvCatMapDriverIdV(const char16_t* old_id, char16_t* id) {
  const auto found =
      std::ranges::find(kDrivers, TextOrEmpty(old_id), [](const auto& row) { return row.old_id; });
  CopyCut(id, std::size(_CatEntryS{}.driver_id), found == std::end(kDrivers) ? u"" : found->id);
}

ResultCode CnvCatCopyAllRecordsF(int32_t old_descriptor, int32_t work_descriptor, uint32_t count) {
  ConvertedCatalog converted(work_descriptor, kKindU);
  for (uint32_t i = 0; i < count; ++i) {
    Wiped<_OldCatEntryS> record;
    const ResultCode read = CnvCatReadOldRecordF(old_descriptor, i, &record);
    if (read == kEndOfFile) break;
    if (read != kSuccess) return read;
    Wiped<_CatEntryS> entry;
    CnvCatCnvRecordV(&record, &entry);
    if (ConvertOldParameters(entry) != kSuccess) {
      converted.Refuse(entry);
    } else if (ResultCode result = converted.Add(entry)) {
      return result;
    }
  }
  return converted.Finish();
}

ResultCode CnvCatSwapFilesF(const char16_t* path, const char16_t* work_path) {
  const std::u16string backup = BackupPathOf(path);
  if (!MakeBackup(path, backup)) return ShowFailure(kNoBackup, {path, backup.c_str()}, kInputOutputError);
  if (ReplaceFileW(path, work_path)) return kSuccess;
  SetFileAttributesW(backup.c_str(), FILE_ATTRIBUTE_NORMAL);  // it may have been copied as read-only
  DeleteFileW(backup.c_str());
  return ShowFailure(kNotReplaced, {work_path, path}, kInputOutputError);
}
