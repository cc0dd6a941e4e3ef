// Settings that users save for a program: default answers, print definitions and screen formats.
//
// Each is kept in the repository under a level and a level name. A start reads everybody's and applies those
// of the lowest level that is meant for this workstation, user and company. What the database refuses is
// shown and returned; a missing SQL atom gives kSqlCommandNotFound, a refused statement kSqlParseError.
// Nothing here commits: the caller holds the repository transaction, and rolls it back after a failure.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _ListHeaderS;

enum _CfgLevelE : int32_t {
  kCfgNoLevel = -2,      // a dialog was cancelled
  kCfgOption = 0,        // under a typed name; applies only on request
  kCfgWorkstation = 1,   // under the console name
  kCfgUser = 2,          // under the login user code
  kCfgCompany = 3,       // under the login company code
  kCfgCompanyGroup = 4,  // this and the next under the program name; they apply to everybody
  kCfgSystem = 5,
};

// ---- While a program loads

// Everybody's settings go into the lists of the data instance; default answers and print definitions are
// applied at once.
ZQ_API ResultCode PrgCfgReadAllScrFormatFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode PrgCfgReadAllValDefFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode PrgCfgReadAllPrtDefFromVltF(const char16_t* system, const char16_t* program);

// These write and read the sections of the program's local file. Afterwards only the screen format that
// applies is kept. A section that ends too early is kBadRecord, and nothing of it is applied.
ZQ_API ResultCode PrgCfgSaveScrFormatToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgSaveValDefToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgSavePrtDefToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadScrFormatFromUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadValDefFromUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadPrtDefFromUVltV(_BufFileS* file);

// These apply all records of the best level and name. A field that is gone is passed over; one that is too
// short for its default answer gets none.
ZQ_API ResultCode PrgCfgApplyValDefF();
ZQ_API ResultCode PrgCfgApplyPrtDefF();
ZQ_API void PrgCfgKeepBestScrFormatV();

// Returns the record that applies here, from `first` on in one of the lists: the first of the lowest level,
// or null.
ZQ_API void* PrgCfgFindBestCfgP(void* first);
ZQ_API void PrgCfgEmptyListV(_ListHeaderS* list);  // frees its records

// Gives the screen format that applies, with positions in pixels, or returns kNotFound. Every pointer may be
// null. Tools 0 and 1 keep a position that is not above 0 as it is stored, tool 2 any.
ZQ_API ResultCode PrgCfgGetWndPosSetF(uint32_t* record_form_size, uint32_t* register_window,
                                      uint32_t* tool_presence, uint32_t* tool_state, uint32_t* tool2_x,
                                      uint32_t* tool0_x, uint32_t* tool0_y, uint32_t* tool1_x,
                                      uint32_t* tool1_y, uint32_t* tool6_x, uint32_t* tool6_y,
                                      uint32_t* tool7_x, uint32_t* tool7_y);

// ---- On request, in the running system. Saving replaces what is there. Saving and deleting default answers
// or print definitions renew the program's date, unless the level is kCfgOption.

ZQ_API ResultCode PrgCfgLoadValDefFromVltF(const char16_t* program, int32_t level,
                                           const char16_t* level_name);
ZQ_API ResultCode PrgCfgSaveValDefF(const char16_t* program, int32_t level, const char16_t* level_name);
ZQ_API ResultCode PrgCfgDeleteValDefF(const char16_t* program, int32_t level, const char16_t* level_name);

// Returns kNotFound when nothing is saved under that level and name.
ZQ_API ResultCode PrgCfgLoadPrtDefFromVltF(const char16_t* program, int32_t level,
                                           const char16_t* level_name);
ZQ_API ResultCode PrgCfgSavePrtDefF(const char16_t* program, int32_t level, const char16_t* level_name,
                                    const char16_t* group_name);
ZQ_API ResultCode PrgCfgDeletePrtDefF(const char16_t* program, int32_t level, const char16_t* level_name);

ZQ_API ResultCode PrgCfgDelScrFormatFromVltF(const char16_t* program, int32_t level,
                                             const char16_t* level_name);

// ---- Dialogs

enum CfgDialog : uint32_t { kCfgSaveDialog = 310, kCfgLoadOrDeleteDialog = 311 };

// Interface texts that tell what a dialog is for.
enum CfgPrompt : uint32_t {
  kCfgNoPrompt = 0,
  kCfgPromptLoadScreenFormat = 2157,
  kCfgPromptSaveScreenFormat,
  kCfgPromptDeleteScreenFormat,
  kCfgPromptLoadDefaults,
  kCfgPromptSaveDefaults,
  kCfgPromptDeleteDefaults,
  kCfgPromptLoadReportFormat,
  kCfgPromptSaveReportFormat,
  kCfgPromptDeleteReportFormat,
  kCfgPromptSaveMacro,
};

// Asks for a level, and for a name with kCfgOption. Returns the level; below 0 when none was chosen. `name`
// gets `most` characters, in upper case and padded with blanks, and a terminator. The other texts may be
// null:
//   names_atom       an SQL atom that lists the names to choose from; without it the name is typed
//   existence_query  finds the rows of :ACCESS and :RELNAME; levels without a setting cannot be chosen
//   right            a right of "$SYSTEM" whose number is the highest level that the user may choose
//   levels_right     one whose text lists the levels instead, unless it holds "-1"
ZQ_API int32_t PrgCfgOpenCfgDlgI(const char16_t* title, char16_t* name, uint32_t most,
                                 const char16_t* names_atom, const char16_t* existence_query,
                                 const char16_t* right, const char16_t* levels_right, uint32_t dialog,
                                 uint32_t prompt);
// Asks only for one of the names that the atom lists, and returns kCfgOption.
ZQ_API int32_t PrgCfgOpenMacroDlgI(const char16_t* title, char16_t* name, uint32_t most,
                                   const char16_t* names_atom);
// Lets the user choose an unsaved macro-command and a level, and saves it.
ZQ_API void PrgCfgSaveMacroDlgV(const char16_t* program);

ZQ_API int64_t PrgCfgFullDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t PrgCfgSelMacroDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                         int64_t lparam);
ZQ_API uint32_t PrgCfgFillNameListU(WindowHandle dialog, const char16_t* names_atom);  // returns their count
