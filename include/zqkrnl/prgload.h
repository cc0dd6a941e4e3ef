// Loading a program's definitions, and the dates that tell when they have changed.
//
// A program comes from its local file (filevlt.h) when one of the folders has one of its date. Else it comes
// from the repository, and the file is written for the next start. The file holds all that a start can load:
// one without all sections, scripts, formats, print definitions or macros always takes the repository.
// Options are those of the start (_PrgStartOptE).
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _CardInstS;
struct _DbConnectS;
struct _PrgBaseInfoS;

// What is loaded of the users' own settings.
enum _PrgSectionE : uint32_t {
  kPrgSectionMacros = 1,
  kPrgSectionFormats = 2,
  kPrgSectionDefaults = 4,
  kPrgSectionPrinting = 8,
  kPrgAllSections = 15,
};

// Loads a program. With a null date a file of any date will do. Returns kAlreadyShown also when the user
// cancels; kFileNotFound with kPrgNoConnections.
ZQ_API ResultCode PrgLoadProgramF(const char16_t* system, const char16_t* program, uint32_t sections,
                                  const _DatePacketS* date, uint32_t options);
ZQ_API _CardInstS* PrgGetMainCardInstH();  // null when the program has none
ZQ_API const char16_t* PrgGetDllVersionPsz();

// ---- Its steps

// Loads the program from its local file. Returns kFileNotFound when no folder has a current one. A file that
// fails further in is deleted everywhere.
ZQ_API ResultCode PrgLoadFromMicroVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                                       const _DatePacketS* date, uint32_t* folder, uint32_t options);
// Loads the program from the repository. `compile_errors` has all bits set when a module is checked out.
// Unless it is 0, the program must get no file.
ZQ_API ResultCode PrgLoadFromVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                                  uint32_t* compile_errors, uint32_t options);
// Writes the program's local file. Failures are shown, but for a file that is in use, and leave no file.
ZQ_API ResultCode PrgSaveMicroVltF(const char16_t* system, const char16_t* program, uint32_t sections,
                                   uint32_t folder, const _DatePacketS* date, uint32_t options);
// Reads what the repository says of the program. `section_path` has room for 81 characters.
ZQ_API ResultCode PrgReadPrgBaseInfoF(const char16_t* system, const char16_t* program, uint32_t language,
                                      _PrgBaseInfoS* base, char16_t* section_path);
ZQ_API ResultCode PrgCreateMainCardF(const _PrgBaseInfoS* base);
// Checks whether the repository has the structure that this kernel expects. If not, it returns kAlreadyShown,
// or the process ends.
ZQ_API ResultCode PrgChkVltVersionF(bool exit_on_failure);

// ---- Dates. A null connection is that of the repository, a null date is now. Nothing is committed. Returns
// kNotFound when no program was dated.

// Reads a program's date. An unknown program is shown (kAlreadyShown) or, without `show_errors`, added to the
// error list (kNotFound).
ZQ_API ResultCode PrgReadPrgLastModifDateF(const char16_t* system, const char16_t* program, bool show_errors,
                                           _DatePacketS* date);
// Makes the program's files stale. "$ALL" names all programs of the system, a name with "%" is a pattern.
ZQ_API ResultCode PrgChgPrgLastModifDateF(_DbConnectS* connection, const char16_t* system,
                                          const char16_t* program, const _DatePacketS* date);
// Makes stale the files of a program, of those in a section or, without any name, of all; and those of their
// modules, sections and system.
ZQ_API ResultCode PrgChgPrgLastModifDateExF(_DbConnectS* connection, const char16_t* system,
                                            const char16_t* section, const char16_t* program, bool system_too,
                                            bool sections_too, const _DatePacketS* date);
