// Loading the objects of modules. For each module in turn:
//
//   a valid file in one of the folders? -- yes --> its sections, then copies into the folders before it
//        | no                                          | a section fails: the module is emptied
//        v                                             v
//   the sections from the repository, then the file into the first folder and copies into those after it,
//   if the load is whole (fields/loading/whole_load.h)
//
// A module's file is the frame of filevlt.h round its sections. The list of modules in a program's file is a
// u32 count, then for each module the head of its record and its attributes.
#include <memory>

#include "environment/files/checked_reader.h"
#include "modules/loading/sections.h"
#include "platform/files.h"
#include "siblings/scripts.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/card.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prgforms.h"

namespace {

constexpr uint32_t kListNotRead = ModulePlace(20), kNotClosed = ModulePlace(21);
// The number of the section, from 0, is added to these two.
constexpr uint32_t kSectionNotRead = ModulePlace(40), kSectionNotLoaded = ModulePlace(60);

constexpr uint32_t kStepsPerModule = 9, kStepsOfProgram = 5;
constexpr uint32_t kMostStoredModules = 10000;
constexpr uint32_t kSystemAccessDenied = 5, kSystemFileInUse = 32, kSystemDiskFull = 112;

// Shows a step in the progress window. Returns kAlreadyShown once the user has cancelled. The host's windows
// get their messages here.
ResultCode Announce(LoadingStep step, const _ModuleS* module = nullptr) {
  if (step == LoadingStep::kNone) return kSuccess;
  return PrgUpdatePMonitorF(static_cast<int32_t>(step), module ? module->system : nullptr,
                            module ? module->name : nullptr);
}

void ReportSection(const ModuleSection& section, ResultCode result, uint32_t first_place) {
  if (result == kAlreadyShown && section.shows_its_failures) return;
  const auto number = static_cast<uint32_t>(&section - ModuleSections().data());
  ReportAndBreak(result, first_place + number, u"Code=%i");
}

// ---- Files and folders

const char16_t* Folders() { return EnvGetMicroVltDirPsz(DbVltConnH()); }

struct FileName {
  // The text stays empty when the module's names give no file name.
  FileName(const _ModuleS& module, uint32_t folder, bool name_only = false) {
    FileExBuildMicroVltFileNameV(DbVltConnH(), module.system,
                                 LocalFileName(module.system, module.name).c_str(), module.type, kMVltModule,
                                 folder, name_only, text);
  }
  char16_t text[kPathSize];
};

void CopyFile(const _ModuleS& module, uint32_t from_folder, uint32_t direction) {
  WholeLoad::CopyToOtherFolders(FileName(module, from_folder, true).text, Folders(), from_folder, direction);
}

ResultCode ReadSections(_ModuleS* module, _BufFileS* file) {
  const std::unique_ptr<char16_t[]> long_text(new (std::nothrow) char16_t[kLongTextSize]);
  if (!long_text) return kOutOfMemory;
  for (const ModuleSection& section : ModuleSections()) {
    if (ResultCode cancelled = Announce(section.step, module)) return cancelled;
    if (ResultCode result = section.read(module, file, long_text.get())) {
      ReportSection(section, result, kSectionNotRead);
      return result == kFileNotFound ? kAlreadyShown : result;  // that code would mean "try the next folder"
    }
  }
  return kSuccess;
}

void Empty(_ModuleS* module) {
  const std::span<const ModuleSection> sections = ModuleSections();
  for (auto section = sections.rbegin(); section != sections.rend(); ++section) section->empty(module);
}

ResultCode WriteFile(_ModuleS* module, _BufFileS* file) {
  if (ResultCode result = FileWriteMVltHeaderF(file, &module->changed, kMVltSignature)) return result;
  for (const ModuleSection& section : ModuleSections()) {
    // Some writers merge several codes into one: the file knows whether the disk was full.
    if (ResultCode result = section.write(module, file))
      return HasWritingFailed(file) ? kDestinationFull : result;
  }
  return FileWriteMVltTrailerF(file, &module->changed, kMVltSignature);
}

// Returns whether a local file may stand in for the repository. For a module without a date nothing tells
// whether the file is stale, so it is used only where there is no repository.
bool MayUseFile(const _ModuleS& module) {
  const _DatePacketS& date = module.changed;
  return DatValidDateF(date.year, date.month, date.day) == kSuccess || !DbVltConnH();
}

ResultCode LoadObjects(_ModuleS* module) {
  uint32_t folder = 0;
  if (MayUseFile(*module) && ModLoadFromMPathF(module, &folder) == kSuccess) {
    if (folder > 0) CopyFile(*module, folder, kPropagateDown);
    return kSuccess;
  }
  bool name_clash = false;
  if (ResultCode result = ModLoadFromVltF(module, &name_clash)) return result;
  if (IsKernelModule(*module)) siblings::SptCleanSystemPrototypeV();
  if (!name_clash && WholeLoad::AllowsCopyOf(module->changed) && ModSaveToMVltF(module) == kSuccess)
    CopyFile(*module, 0, kPropagateUp);
  return kSuccess;
}

ResultCode ReadModuleList(_BufFileS* file) {
  CheckedReader reader(file);
  const uint32_t count = reader.Count(_ModuleS::kHeadSize + sizeof(uint32_t));
  if (!reader.Fits(count, kMostStoredModules) || count == 0) return reader.Finish(kListNotRead);
  auto* records = static_cast<_ModuleS*>(MemAllocP(count * sizeof(_ModuleS)));
  if (!records) return kOutOfMemory;
  for (uint32_t i = 0; i < count; ++i) {
    _ModuleS head;
    if (reader.Block(&head, _ModuleS::kHeadSize) &&
        (head.tag != _ModuleS::kTag || head.type > kModulePrivate))
      reader.Fail(kBadRecord);
    if (!reader) break;
    // The names may lack their terminators: ModCreateModuleH reads none beyond its greatest length.
    _ModuleS* module = ModCreateModuleH(head.system, head.section, head.name, head.type, &head.changed,
                                        head.unique_id, records + i);
    if (!module) return kBadHandle;
    if (ResultCode result = AttrLoadListFromUVltF(file, &module->attributes)) return result;
  }
  return reader.Finish(kListNotRead);
}

}  // namespace

// ---- One module

ResultCode ModLoadFromMVltF(_ModuleS* module, const char16_t* path) {
  if (!ModIsHndValidB(module)) return kBadParameter;
  if (TextOrEmpty(path).empty()) return kFileNotFound;
  uint32_t system_error;
  _BufFileS* file = FileOpenFileExH(path, kFileRead | kFileCompressed, &system_error);
  if (!file) {
    FileTraceMVltErrorF(system_error, path);
    return kFileNotFound;
  }
  ResultCode result = kFileNotFound;
  if (FileCheckMVltFileF(file, &module->changed, kMVltSignature) == kSuccess) {
    result = ReadSections(module, file);
    if (result != kSuccess) Empty(module);
    Announce(LoadingStep::kOnlyAdvance);
  }
  Expect(FileCloseFileF(file), kNotClosed);
  return result;
}

ResultCode ModLoadFromMPathF(_ModuleS* module, uint32_t* folder) {
  if (!ModIsHndValidB(module)) return kBadParameter;
  for (uint32_t number = 0; number < FileGetNbOfPathInMPathU(Folders()); ++number) {
    const FileName name(*module, number);
    const ResultCode result = ModLoadFromMVltF(module, name.text);
    if (result == kSuccess && folder) *folder = number;
    if (result != kFileNotFound) return result;
  }
  return kFileNotFound;
}

ResultCode ModLoadFromVltF(_ModuleS* module, bool* name_clash) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  RepositoryLoad load = {module, EnvGetCurLangU()};
  for (const ModuleSection& section : ModuleSections()) {
    if (ResultCode cancelled = Announce(section.step, module)) return cancelled;
    const ResultCode result = section.load(load);
    if (name_clash) *name_clash = load.clash;
    if (result == kSuccess) continue;
    ReportSection(section, result, kSectionNotLoaded);
    if (!section.is_optional) return result;
    WholeLoad::Fail();
  }
  return Announce(LoadingStep::kWritingFile, module);
}

ResultCode ModSaveToMVltF(_ModuleS* module) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  if (FileGetNbOfPathInMPathU(Folders()) == 0) return kModuleFileNotOpened;
  const FileName name(*module, 0);
  if (!name.text[0]) return kModuleFileNotOpened;
  uint32_t system_error;
  _BufFileS* file = FileOpenFileExH(name.text, kFileCreate | kFileCompressed, &system_error);
  if (!file) {
    if (system_error == kSystemFileInUse) return kModuleFileNotOpened;
    WholeLoad::TellNotWritten(name.text);
    FileTraceMVltErrorF(system_error, name.text);
    return kModuleFileNotOpened;
  }

  const ResultCode written = WriteFile(module, file);
  const ResultCode closed = FileCloseFileF(file);
  const ResultCode result = closed == kDestinationFull ? closed : written;
  if (closed != kDestinationFull) Expect(closed, kNotClosed);
  if (result == kDestinationFull) {
    FileTraceMVltErrorF(kSystemDiskFull, name.text);
    if (!platform::DeleteFileW(name.text)) FileTraceMVltErrorF(kSystemAccessDenied, name.text);
  }
  if (result != kSuccess) WholeLoad::TellNotWritten(name.text);
  return result;
}

// ---- All of them

ResultCode ModLoadAllModulesF() {
  const WholeLoad load;
  PrgSetPMonitorRangeV(ModGetNbOfModU() * kStepsPerModule + kStepsOfProgram);
  ResultCode result = kSuccess;
  for (_ModuleS* module = ModFindNextModuleH(nullptr); module && !result; module = module->next) {
    result = LoadObjects(module);
    if (module->checked_out) AtomModApplyTransLogF(module, nullptr, nullptr, EnvGetCurLangU(), 0);
    FldResolveAtChoiceListV();
  }
  CardDefDelUnresolvedCardF();
  return result;
}

ResultCode ModLoadPrgModulesFromVltF(const char16_t* system, const char16_t* section,
                                     const char16_t* program) {
  const WholeLoad load;
  if (ResultCode cancelled = Announce(LoadingStep::kModuleList)) return cancelled;
  if (ResultCode result = ModLoadModuleListF(system, section, program)) return result;
  return ModLoadAllModulesF();
}

ResultCode ModLoadPrgModulesFromUVltF(_BufFileS* file) {
  if (ResultCode cancelled = Announce(LoadingStep::kModuleList)) return cancelled;
  if (!FileValidHndH(file)) return kBadHandle;
  if (ResultCode result = ReadModuleList(file)) return result;
  return ModLoadAllModulesF();
}

ResultCode ModSaveModuleListToUVltF(_BufFileS* file) {
  if (!FileValidHndH(file)) return kBadHandle;
  const uint32_t count = ModGetNbOfModU();
  ResultCode result = FileWriteNByteF(file, &count, sizeof count);
  for (const _ModuleS* module = ModFindNextModuleH(nullptr); module && !result; module = module->next) {
    result = FileWriteNByteF(file, module, _ModuleS::kHeadSize);
    if (!result) result = AttrSaveListToUVltF(file, &module->attributes);
  }
  return result;
}
