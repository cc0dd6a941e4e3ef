// The two ways of loading a program (zqkrnl/prgload.h). Both take the same steps, each applied as soon as it
// is read:
//
//   description > modules > table information > menus > what users have saved > main card, standard groups >
//   scripts
#include <memory>

#include "fields/loading/whole_load.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/desktop.h"
#include "platform/files.h"
#include "program/loading/program_file.h"
#include "program/runtime/instance.h"
#include "program/runtime/start_trace.h"
#include "program/runtime/transactions.h"
#include "siblings/scripts.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/env.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/safe.h"

using namespace siblings;

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGINFO, number); }

constexpr std::u16string_view kRepositoryVersion = u"HMQV1.00.31", kLeastSystemVersion = u"V08.00.02";
// Stands in for a count of compile errors. Being other than 0, it makes LoadAndWriteFile return
// before it writes a program file.
constexpr uint32_t kModuleIsCheckedOut = 0xFFFFFFFF;

// The arguments of one start, handed on together. It keeps the pointers and copies no text, so the
// caller's texts must outlive it.
struct Load {
  const char16_t *system, *program;
  uint32_t sections, options;

  // True if at least one bit of the option is set, whereas UserSection::IsIn asks for all bits of
  // its option.
  bool Has(_PrgStartOptE option) const { return options & option; }
  // Empty for a start that does not load every section, which the callers use as the test for "no
  // file for this start".
  std::u16string Path(uint32_t folder, bool name_only = false) const {
    return ProgramFilePath(system, program, sections, options, folder, name_only);
  }
};

// Shows how far the program is loaded. The main window takes no commands meanwhile.
class LoadingDisplay {
 public:
  // Without a user interface the main window is null, and both constructor and destructor then do
  // nothing. The setting is read for starts with kPrgUserInterface; for others the preset 0 stands
  // and no progress window is made, though the main window is still disabled.
  explicit LoadingDisplay(const Load& load)
      : main_window_(HasUserInterface() ? ProgramMainWindow() : nullptr) {
    if (!main_window_) return;
    uint32_t shows_progress = 0;
    if (load.Has(kPrgUserInterface))
      Expect(EnvGetEntryValF(nullptr, kEnvShowProgress, &shows_progress), Here(40));
    if (shows_progress) monitor_ = PrgCreatePMonitorH(main_window_);
    platform::EnableWindow(main_window_, false);
  }
  // The main window is enabled before the progress window goes, so that Windows can give the
  // activation back to it and not to another application.
  ~LoadingDisplay() {
    if (main_window_) platform::EnableWindow(main_window_, true);
    if (monitor_) platform::DestroyWindow(monitor_);
  }
  LoadingDisplay(const LoadingDisplay&) = delete;

 private:
  const WindowHandle main_window_;
  WindowHandle monitor_ = nullptr;
};

// Returns kAlreadyShown once the user has cancelled. Callers treat that like any failed step,
// which is how Cancel ends a load.
ResultCode Progress(_PrgProgressStepE step) { return PrgUpdatePMonitorF(step, nullptr, nullptr); }

// Leaves out results whose message the user has already seen, so that nothing is shown twice. The
// result comes back unchanged, so a call can be wrapped in the middle of a chain.
ResultCode Told(ResultCode result, uint32_t place) {
  if (result != kAlreadyShown) Expect(result, place);
  return result;
}

// The two results after which the search goes on to the next folder and then to the repository.
// Any other failure ends the load.
bool MeansNoFile(ResultCode result) { return result == kFileNotFound || result == kInUse; }

const char16_t* Folders() { return EnvGetMicroVltDirPsz(DbVltConnH()); }
uint32_t FolderCount() { return FileGetNbOfPathInMPathU(Folders()); }

// The folder "from" holds the good file. The outcome goes to the start trace alone, since a failed
// copy does not harm a program that is already loaded.
void CopyToOtherFolders(const Load& load, uint32_t from, uint32_t direction, const char16_t* trace) {
  for (uint32_t folder = 0; folder < FolderCount(); ++folder) load.Path(folder);  // makes the sub-folders
  const std::u16string name = load.Path(from, true);
  TraceStartStep(trace, WholeLoad::CopyToOtherFolders(name.c_str(), Folders(), from, direction));
}

// Serves both ways of loading; load_one takes a section from the repository or from the file.
// After the first failure the remaining sections are passed over. When reading a file none may be
// left out, since the next reader would start at the wrong place; ProgramFilePath sees to that by
// giving a path to full loads alone.
ResultCode LoadUserSections(const Load& load, auto load_one) {
  ResultCode result = load.sections & kPrgSectionFormats ? Progress(kProgressProgramData) : kSuccess;
  for (const UserSection& section : UserSections()) {
    if (!result && section.IsIn(load.sections, load.options)) result = Told(load_one(section), Here(41));
  }
  return result;
}

// Does nothing outside classic mode. The main card is created first, and a refusal there ends the
// step before the standard groups are checked.
ResultCode SetUpStandardGroups(const Load& load) {
  if (!load.Has(kPrgClassicMode)) return kSuccess;
  if (!ModFindPrivateModuleH()) {
    constexpr TwoLanguages kText = {u"Le programme %s n'a pas de module de son nom et de type 3.",
                                    u"The program %s has no module of its name and type 3."};
    ShowText(kText.Now(), nullptr, kIconStop, {load.program});
    return kAlreadyShown;
  }
  // PrgCreateMainCardF also succeeds when no card has the record group's name, so the check of the
  // standard groups runs in that case too.
  const ResultCode result = PrgCreateMainCardF(&Program().base);
  return result ? result : CardChkStdGrpF(load.Has(kPrgExitOnFailure));
}

// ---- From the repository

ResultCode LoadFromRepository(const Load& load, uint32_t& compile_errors) {
  // PrgLoadFromVltF has checked that there is a current program. Its base and section path are
  // filled here first, because the name and the loading of the modules below depend on them.
  _PrgInstS& program = *CurrentProgram();
  ResultCode result =
      PrgReadPrgBaseInfoF(load.system, load.program, EnvGetCurLangU(), &program.base, program.section_path);
  if (result) return result;
  PrgSetPrgNameV(program.base.full_name);
  if ((result = ModLoadPrgModulesFromVltF(load.system, program.section_path, load.program))) return result;
  KXGrp::ResolveTblInfoV(true);
  if (load.Has(kPrgRealizeMenus)) Expect(MenuRealizeF(), Here(42));

  result = LoadUserSections(
      load, [&](const UserSection& section) { return section.from_repository(load.system, load.program); });
  if (!result) result = Progress(kProgressMetaScripts);
  // Meta-scripts are compiled before the standard groups are set up, the other scripts after.
  // Compile errors reach the caller through the counter, apart from the result, so a load can
  // succeed and still have errors.
  if (!result && load.Has(kPrgLoadScripts)) result = SptExCompileAllMetaSptF(0, &compile_errors);
  if (!result) result = Progress(kProgressScripts);
  if (!result) result = SetUpStandardGroups(load);
  if (!result && load.Has(kPrgLoadScripts)) result = SptExCompileAllSptF(0, 0, 0, &compile_errors);
  return result;
}

// Once the program is loaded and its version accepted, trouble with the file no longer counts: a
// failed save is traced and the start still succeeds.
ResultCode LoadAndWriteFile(const Load& load) {
  uint32_t compile_errors = 0;
  ResultCode result =
      PrgLoadFromVltF(load.system, load.program, load.sections, &compile_errors, load.options);
  if (TraceStartStep(u"Loading program database repository", result)) return result;
  result = TraceStartStep(u"Checking program version", PrgChkVltVersionF(load.Has(kPrgExitOnFailure)));
  if (!result) result = Progress(kProgressProgramFile);
  if (result) return result;
  // No file is written from scripts with errors or while a module is checked out; for the latter
  // the count is 0xFFFFFFFF. The program starts all the same, unless the call was for loading
  // only.
  if (compile_errors != 0) return load.Has(kPrgLoadOnly) ? kAlreadyShown : kSuccess;
  // No file is written without a folder, for a start that leaves out a section (its path is
  // empty), or when WholeLoad does not allow a copy with this date.
  if (FolderCount() == 0 || load.Path(0).empty() || !WholeLoad::AllowsCopyOf(*PrgGetLastModifDateP()))
    return kSuccess;

  // Folder 0 is written first and then serves as the source for the copies in the other folders.
  result =
      PrgSaveMicroVltF(load.system, load.program, load.sections, 0, PrgGetLastModifDateP(), load.options);
  TraceStartStep(result ? u"Unable to create the u-vlt" : u"U-vlt has been successfuly created", result);
  if (!result) CopyToOtherFolders(load, 0, kPropagateUp, u"U-vlt has been propagated upward");
  return kSuccess;
}

// ---- From a file

ResultCode CompileScripts(uint32_t* errors) {
  ResultCode result = Progress(kProgressMetaScripts);
  if (result) return result;
  result = SptExCompileAllMetaSptF(0, errors);
  if (!result) result = Progress(kProgressScripts);
  return result ? result : SptExCompileAllSptF(0, 0, 0, errors);
}

// Dates the program as changed, so that the next start writes its files anew.
void MarkAsChanged(const Load& load) {
  // Without a connection there is no date to change, and the compiled scripts just stay in memory
  // for this start.
  _DbConnectS* repository = DbVltConnH();
  if (!repository) return;
  // The null date leaves the choice to DateChange. Programs, modules and section are dated by
  // several updates, so a failure in one rolls all of them back.
  if (PrgChgPrgLastModifDateExF(repository, load.system, PrgGetSectFullPathPsz(), load.program, true, true,
                                nullptr)) {
    DbConnRollbackF(repository);
  } else {
    CommitOrReport(repository);
  }
}

ResultCode ReadScripts(const Load& load, _BufFileS* file) {
  uint32_t errors = 0;
  // With a module checked out the compiled scripts in the file are passed over and everything is
  // compiled anew. They are the last section, so nothing behind them is misread.
  if (ModGetNbOfModCheckedOutU() > 0) return CompileScripts(&errors);
  ResultCode result = Progress(kProgressCompiledScripts);
  // Returns here if the user cancelled or the compiled scripts were read. If reading them fails
  // the load goes on, and the scripts are compiled instead.
  if (result || SptLoadCompiledObjF(file) == kSuccess) return result;
  result = CompileScripts(&errors);
  if (errors == 0) MarkAsChanged(load);  // a host that lacks a function could write no better files
  return result;
}

// Goes on where ReadDescription stopped. The sections have no tags, so this order must match that
// of WriteSections, and each reader must take exactly what its writer wrote.
ResultCode ReadSectionsBehindDescription(const Load& load, _BufFileS* file) {
  ResultCode result = Told(ModLoadPrgModulesFromUVltF(file), Here(43));
  if (!result) result = Told(ReadTableInformation(file), Here(44));
  if (result) return result;
  KXGrp::ResolveTblInfoV(false);
  Expect(MenuRealizeF(), Here(45));
  result = LoadUserSections(load, [&](const UserSection& section) { return section.read(file); });
  if (!result) result = SetUpStandardGroups(load);
  return result ? result : ReadScripts(load, file);
}

// Until the description has been read, every failure is returned as kFileNotFound, since nothing
// of the program has changed and another folder or the repository can still serve. The file is
// closed on every way out by the pointer's deleter, which is not called for a null file.
ResultCode LoadFromFile(const Load& load, const std::u16string& path, const _DatePacketS* date) {
  if (path.empty()) return kFileNotFound;
  uint32_t system_error = 0;
  const std::unique_ptr<_BufFileS, ResultCode (*)(_BufFileS*)> file(
      FileOpenFileExH(path.c_str(), kFileRead | kFileCompressed, &system_error), FileCloseFileF);
  if (!file) FileTraceMVltErrorF(system_error, path.c_str());
  if (!file || FileCheckMVltFileF(file.get(), date, kMVltSignature) || ReadDescription(file.get()))
    return kFileNotFound;
  PrgSetPrgNameV(PrgGetFullNamePsz());

  // Once this file has added a module, no other source may add its own, so the result must not mean "no
  // file".
  const uint32_t modules_before = ModGetNbOfModU();
  const ResultCode result = ReadSectionsBehindDescription(load, file.get());
  // For example, kInUse from a later section after one module was added becomes kBadRecord. That
  // stops the search through the folders and keeps PrgLoadProgramF from turning to the repository.
  return MeansNoFile(result) && ModGetNbOfModU() != modules_before ? kBadRecord : result;
}

}  // namespace

ResultCode PrgLoadFromVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                           uint32_t* compile_errors, uint32_t options) {
  if (!CurrentProgram() || !compile_errors) return kBadParameter;
  *compile_errors = 0;
  const ResultCode result = LoadFromRepository({system, program, sections, options}, *compile_errors);
  // Replaces the real count, even after a failed load, so that callers who test for 0 also learn
  // of a module that is checked out.
  if (ModGetNbOfModCheckedOutU() > 0) *compile_errors = kModuleIsCheckedOut;
  return result;
}

// Tries the folders from 0 upward until one gives something other than "no file". Without folders
// the result stays kFileNotFound. found_in is written on success alone, so the caller must preset
// it.
ResultCode PrgLoadFromMicroVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                                const _DatePacketS* date, uint32_t* found_in, uint32_t options) {
  if (!CurrentProgram() || !system || !program) return kBadParameter;
  const Load load = {system, program, sections, options};
  ResultCode result = kFileNotFound;
  for (uint32_t folder = 0; folder < FolderCount() && MeansNoFile(result); ++folder) {
    result = LoadFromFile(load, load.Path(folder), date);
    if (result == kSuccess && found_in) *found_in = folder;
  }
  // A damaged file is deleted from all folders, which hold copies of it: they would end every later start as
  // well. Without a connection nothing could write them again.
  if (result != kSuccess && !MeansNoFile(result) && !load.Has(kPrgNoConnections) &&
      !Program().progress_cancelled) {
    // A load the user cancelled fails as well, but says nothing about the file, which is why the
    // condition above keeps the file in that case.
    for (uint32_t folder = 0; folder < FolderCount(); ++folder)
      platform::DeleteFileW(load.Path(folder).c_str());
  }
  return result;
}

// Tries the program files first and turns to the repository if no folder has a usable one. A
// damaged file ends this start with its error; as the file is deleted, the next start can go to
// the repository.
ResultCode PrgLoadProgramF(const char16_t* system, const char16_t* program, uint32_t sections,
                           const _DatePacketS* date, uint32_t options) {
  const WholeLoad whole_load;
  const Load load = {system, program, sections, options};
  // Must come before the load, during which the scripts are compiled.
  if (load.Has(kPrgLoadScripts) && load.Has(kPrgLoadOnly)) SptIgnoreExternDllErrorV();
  // Lives until the function returns, so the main window stays disabled through loading, copying
  // and the version check.
  const LoadingDisplay display(load);
  uint32_t folder = 0;
  ResultCode result = PrgLoadFromMicroVltF(system, program, sections, date, &folder, options);
  TraceStartStep(u"Loading program from u-vlt", result);
  if (MeansNoFile(result) && !load.Has(kPrgNoConnections)) {
    result = LoadAndWriteFile(load);
    MacroDelOutOfScopeMacroV();  // also when no file was written
    return result;
  }
  if (result) return result;

  // A file found in folder 2, say, means that folders 0 and 1 had no usable one, so it is copied
  // down from 2.
  if (folder > 0) CopyToOtherFolders(load, folder, kPropagateDown, u"U-vlt has been propagated downward");
  result = Progress(kProgressOnly);
  // The repository way has made this check in LoadAndWriteFile; a program from a file is checked
  // here.
  return result ? result : PrgChkVltVersionF(load.Has(kPrgExitOnFailure));
}

ResultCode PrgChkVltVersionF(bool exit_on_failure) {
  // An atom that cannot be read gives an empty text, which fails both comparisons below.
  auto text_of = [](const char16_t* atom) {
    const char16_t* text = nullptr;
    return TextOrEmpty(AtomGetGTxtF(atom, &text) == kSuccess ? text : nullptr);
  };
  // The repository must match exactly, the system may be newer. Comparing as text works because
  // the parts have leading zeros: V08.00.10 comes after V08.00.02, whereas V8.0.10 would come
  // before V8.0.2.
  if (text_of(u"$VER") == kRepositoryVersion && text_of(u"$SYSVER") >= kLeastSystemVersion) return kSuccess;
  ShowAtomMessage(u"$BVE", {}, kIconStop);
  if (exit_on_failure) SafeEmergencyExitV(0);
  return kAlreadyShown;
}

const char16_t* PrgGetDllVersionPsz() { return u"030000"; }
