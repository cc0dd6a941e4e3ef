/*
 * Names and writes the file from which a program can start without the repository, and reads its
 * description and table information back into the current program. One table of user sections
 * drives both directions: WriteSections walks it here, and the loading code walks it through
 * UserSections. Since the sections follow each other without tags, writer and readers must agree
 * on order and on every count. A start that leaves out a section gets an empty path, and so
 * neither reads nor writes the file. A file that cannot be completed is deleted again.
 */
#include "program/loading/program_file.h"

#include "environment/files/checked_reader.h"
#include "modules/loading/module.h"
#include "platform/files.h"
#include "program/loading/table_info.h"
#include "program/runtime/instance.h"
#include "siblings/scripts.h"
#include "zqkrnl/env.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/prgcfg.h"

namespace {

// Windows error codes: access denied, sharing violation and disk full.
constexpr uint32_t kSystemNoRights = 5, kSystemInUse = 32, kSystemDriveFull = 112;
constexpr ResultCode kFileNotMade = 0xFFFFFFFF;

// The order of the entries is the order in the file, so moving, adding or removing one makes
// existing files unreadable. An entry may appear twice with the same section and option if its
// parts have different functions. With option 0 the test in IsIn holds for any options.
constexpr UserSection kUserSections[] = {
    {kPrgSectionFormats, kPrgLoadFormats,
     [](const char16_t* system, const char16_t* program) {
       return PersLoadToolFormatFromVltF(system, program, EnvGetCurLangU(), -1, -1, nullptr);
     },
     [](_BufFileS* file) {
       // Reads category 0 and then 2, the order in which they are written below.
       const ResultCode result = PersLoadCatFromUVltF(file, 0);
       return result ? result : PersLoadCatFromUVltF(file, 2);
     },
     [](_BufFileS* file) {
       const ResultCode result = PersSaveCatToUVltF(file, 0, nullptr, 0);
       return result ? result : PersSaveCatToUVltF(file, 2, nullptr, 0);
     }},
    {kPrgSectionFormats, kPrgLoadFormats, PrgCfgReadAllScrFormatFromVltF, PrgCfgLoadScrFormatFromUVltF,
     PrgCfgSaveScrFormatToUVltF},
    {kPrgSectionDefaults, 0, PrgCfgReadAllValDefFromVltF, PrgCfgLoadValDefFromUVltF, PrgCfgSaveValDefToUVltF},
    {kPrgSectionPrinting, kPrgLoadPrintDefinitions,
     [](const char16_t* system, const char16_t* program) -> ResultCode {
       PrgCfgReadAllPrtDefFromVltF(system, program);  // a program runs without them, too
       return kSuccess;
     },
     PrgCfgLoadPrtDefFromUVltV, PrgCfgSavePrtDefToUVltF},
    {kPrgSectionMacros, kPrgLoadMacros, MacroReadAllFromVltF, MacroReadAllFromFileF, MacroWriteAllToFileF},
};

// Writes a count. It returns no result, since the file remembers a failed write.
void WriteCount(_BufFileS* file, size_t size) {
  // Narrowed to four bytes, which is what the readers take, whatever the size of size_t.
  const auto count = static_cast<uint32_t>(size);
  FileWriteNByteF(file, &count, sizeof count);
}

// The count is in characters, not bytes, and no end mark is written: AB becomes the count 2 and
// four bytes of text.
void WriteText(_BufFileS* file, std::u16string_view text) {
  WriteCount(file, text.size());
  FileWriteNByteF(file, text.data(), static_cast<uint32_t>(text.size() * sizeof(char16_t)));
}

// Reads a text. One that is longer than its place is damage, not something to cut.
template <size_t N>
const char16_t* ReadText(CheckedReader& reader, char16_t (&text)[N]) {
  const auto length = reader.Number<uint32_t>();
  // One place is kept for the end mark: a place of 9 characters takes a text of 8 and refuses one
  // of 9.
  if (length >= N) reader.Fail(kBadRecord);
  reader.Characters(length, text);
  return text;
}

// ReadTableInformation takes the same sequence: number of tables, then for each its system, name
// and number of columns, then two names for each column.
void WriteTableInformation(_BufFileS* file) {
  WriteCount(file, KnownTables()->size());
  for (const _TblInfoS& table : *KnownTables()) {
    WriteText(file, table.system);
    WriteText(file, table.table);
    WriteCount(file, table.columns.size());
    for (const _TblInfoColS& column : table.columns) {
      WriteText(file, column.name);
      WriteText(file, column.physical);
    }
  }
}

// Asks for the scripts and every user section. A start without kPrgLoadMacros, for instance, fails
// here, since its file would lack the macros that other starts expect.
bool LoadsAll(uint32_t sections, uint32_t options) {
  return (options & kPrgLoadScripts) && std::ranges::all_of(kUserSections, [&](const UserSection& section) {
           return section.IsIn(sections, options);
         });
}

ResultCode WriteSections(_BufFileS* file, const _DatePacketS* date) {
  FileWriteMVltHeaderF(file, date, kMVltSignature);
  // Written as raw bytes, so a change to the layout of _PrgBaseInfoS changes the file format as
  // well.
  FileWriteNByteF(file, &Program().base, sizeof(_PrgBaseInfoS));
  WriteText(file, Program().section_path);
  ResultCode result = ModSaveModuleListToUVltF(file);
  WriteTableInformation(file);
  for (const UserSection& section : kUserSections) {
    if (!result) result = section.write(file);
  }
  if (!result) result = siblings::SptSaveCompiledObjF(file);
  // The trailer is written after all sections have succeeded, so a file that was broken off has
  // none.
  return result ? result : FileWriteMVltTrailerF(file, date, kMVltSignature);
}

}  // namespace

std::span<const UserSection> UserSections() { return kUserSections; }

std::u16string ProgramFilePath(const char16_t* system, const char16_t* program, uint32_t sections,
                               uint32_t options, uint32_t folder, bool name_only) {
  if (!LoadsAll(sections, options)) return {};
  // Zeroed beforehand, so the result is an empty text if the call writes nothing.
  char16_t path[kPathSize] = {};
  FileExBuildMicroVltFileNameV(DbVltConnH(), system, LocalFileName(system, program).c_str(), 0,
                               options & kPrgClassicMode ? kMVltProgram : kMVltKindR, folder, name_only,
                               path);
  return path;
}

// Reads into local variables and copies them to the current program once both parts have been read
// in full. That is why the caller can still try another folder after a failure.
ResultCode ReadDescription(_BufFileS* file) {
  CheckedReader reader(file);
  _PrgBaseInfoS base;
  decltype(_PrgInstS::section_path) section_path = {};
  reader.Block(&base, sizeof base);
  ReadText(reader, section_path);
  if (!reader) return kFileNotFound;

  using Text = std::span<char16_t>;
  // The block comes from the file as it is, and a text in it might have no end mark. Setting the
  // last character of each to 0 keeps later readers within the field.
  for (Text text :
       {Text(base.full_name), Text(base.chain_menu), Text(base.author), Text(base.version),
        Text(base.record_group), Text(base.list_group), Text(base.print_group), Text(base.selection_group)})
    text.back() = 0;
  CurrentProgram()->base = base;
  std::ranges::copy(section_path, CurrentProgram()->section_path);
  return kSuccess;
}

ResultCode ReadTableInformation(_BufFileS* file) {
  CheckedReader reader(file);
  char16_t system[_TblInfoS::kMostSystem + 1], name[_TblInfoS::kMostName + 1],
      physical[_TblInfoS::kMostPhysicalName + 1];
  for (auto tables = reader.Number<int32_t>(); tables > 0 && reader; --tables) {
    ReadText(reader, system);
    // The table is added before the columns are read, because their names go into the same buffer
    // as the table's name.
    _TblInfoS* table = PrgAddTblInfoP(system, ReadText(reader, name));
    // A column takes at least 8 bytes, the two counts of empty texts; this is the least size that
    // Count is given.
    for (uint32_t columns = reader.Count(2 * sizeof(uint32_t)); columns > 0 && reader; --columns) {
      ReadText(reader, name);
      PrgTblInfoAddColF(table, name, ReadText(reader, physical));
    }
  }
  return reader ? kSuccess : kBadRecord;
}

ResultCode PrgSaveMicroVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                            uint32_t folder, const _DatePacketS* date, uint32_t options) {
  if (!CurrentProgram() || !system || !program || !date) return kBadParameter;
  const std::u16string path = ProgramFilePath(system, program, sections, options, folder);
  if (path.empty()) return kFileNotMade;
  uint32_t system_error = 0;
  _BufFileS* file = FileOpenFileExH(path.c_str(), kFileCreate | kFileCompressed, &system_error);
  // Another process has the file open, so this start does without writing, and neither traces nor
  // tells it.
  if (!file && system_error == kSystemInUse) return kFileNotMade;

  ResultCode result = kFileNotMade;
  if (file) {
    result = WriteSections(file, date);
    // Closing can fail too, so its result counts, but an earlier failure goes first.
    const ResultCode closing = FileCloseFileF(file);
    if (result == kSuccess) result = closing;
    if (result == kSuccess) return result;
    if (result == kDestinationFull) FileTraceMVltErrorF(kSystemDriveFull, path.c_str());
    // An incomplete file must not stay for later starts to find. If it cannot be deleted, that is
    // the error traced below.
    if (!platform::DeleteFileW(path.c_str())) system_error = kSystemNoRights;
  }
  FileTraceMVltErrorF(system_error, path.c_str());
  WholeLoad::TellNotWritten(path.c_str());
  return result;
}
