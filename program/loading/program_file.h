// The program file: a micro-repository file (zqkrnl/filevlt.h) whose date is the program's. Its sections have
// no tags:
//
//   description | module list | table information | the users' sections below | compiled scripts
//
// All starts share it, so only those that load every section read or write it. One with fewer takes the
// repository and the modules' files.
#pragma once

#include <span>
#include <string>

#include "zqkrnl/prgload.h"

// A kind of what users have saved for a program, with the functions that load, read and write it.
struct UserSection {
  _PrgSectionE section;
  uint32_t option;  // a start needs it to load the section; 0: every start does
  ResultCode (*from_repository)(const char16_t* system, const char16_t* program);
  ResultCode (*read)(_BufFileS* file);
  ResultCode (*write)(_BufFileS* file);

  bool IsIn(uint32_t sections, uint32_t options) const {
    return (sections & section) && (options & option) == option;
  }
};
std::span<const UserSection> UserSections();

// Returns the path of the program file in one of the folders; empty for a start that may not use the file.
std::u16string ProgramFilePath(const char16_t* system, const char16_t* program, uint32_t sections,
                               uint32_t options, uint32_t folder, bool name_only = false);

// Reads the program's description. Returns kFileNotFound, and changes nothing, when it is damaged.
ResultCode ReadDescription(_BufFileS* file);
ResultCode ReadTableInformation(_BufFileS* file);
