// Macro-commands in SQL, step by step: MacroOpenCMacroCreationDlgV and MacroExecCMacroV (macro.h) are made of
// these. The user writes what follows a fixed start:
//
//   kMacroSelection   the selection of the record form     kMacroDelete   DELETE FROM table WHERE
//   kMacroUpdate      UPDATE table SET                     kMacroInsert   INSERT INTO table
//   kMacroQuery       SELECT
//
// An input :NAME is a field of the record form, or else a question. Statements run on the data connection,
// and nothing is committed here. A failure of the database has been shown; kSqlParseError means that the
// statement did not open.
#pragma once

#include "zqkrnl/macro.h"

struct _FVSqlS;
struct _MacroIntS;
struct _VsEdtS;

// ---- Making one. A data instance makes one at a time.

ZQ_API int64_t MacroProcessCMacroCreationDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                              int64_t lparam);
// These show what the repository knows of the system's tables.
ZQ_API void MacroFillTblListV(WindowHandle dialog);
ZQ_API void MacroFillColListV(WindowHandle dialog, const char16_t* table);
ZQ_API void MacroShowColInfoV(WindowHandle dialog, const char16_t* table, const char16_t* column);
// Takes the dialog's texts; the SQL goes on one line, without its "--" comments. Returns kOutOfMemory for a
// statement of more than 8192 characters.
ZQ_API ResultCode MacroReadCMacroDlgF(WindowHandle dialog);

// Has the user define a question for each input that needs one. Returns 0 when all have theirs.
ZQ_API int32_t MacroOpenCMacroArgSelDlgI(WindowHandle owner);
ZQ_API int64_t MacroProcessCMacroArgSelDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                            int64_t lparam);
ZQ_API int32_t MacroFillCMacroArgListI(WindowHandle dialog);  // how many it has listed, negated
// Does the same for one input.
ZQ_API int32_t MacroOpenCMacroVarSubstDlgI(WindowHandle owner, const char16_t* input);
ZQ_API int64_t MacroProcessCMacroVarSubstDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                              int64_t lparam);

// ---- Running one, with the answers that the fields of its questions hold

// Shows the description and asks the questions. Returns true when the user goes on.
ZQ_API bool MacroAskQuestionsF(uint32_t menu_id);
// Runs one of the next three, as the type says. When a change fails, the data connection is rolled back.
ZQ_API ResultCode MacroExecCMacroByTypeF(uint32_t menu_id, uint32_t type);
ZQ_API ResultCode MacroExecSelMacroF(uint32_t menu_id);  // all bits set when the program has no selection
ZQ_API ResultCode MacroExecQueryMacroF(uint32_t menu_id);
// Runs an UPDATE, a DELETE or an INSERT. Returns kAlreadyShown when the record form has no key, and so no
// table.
ZQ_API ResultCode MacroExecSqlMacroF(uint32_t menu_id, uint32_t type);

// ---- The interrogation window: the rows of a query as a table of text, below their names and a line of
// dashes. Columns have at most 80 characters; line ends and tabs in a value become blanks. A date takes 19
// characters, a day having the time 00:00:00, and a time 8. Numbers have the decimal separator of the locale,
// and in a file a point: programs read it by its columns.

// Asks the user where the rows shall go: a window, the clipboard, a file (UTF-16 without a mark, CR LF) or
// the printer. The cursor is open and bound, and is closed here. Cancelling is no failure.
ZQ_API ResultCode MacroOpenInterrogWndF(_FVSqlS* cursor, const char16_t* statement, const char16_t* title);
ZQ_API int64_t MacroProcessIntDlgBoxMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                         int64_t lparam);
ZQ_API ResultCode MacroDescribeColumnsF(const char16_t* statement, _MacroIntS* query);

// These are the callbacks of the window. A null window stands for the query that has none. The first returns
// 0 for each line. After the last one it returns what has ended the rows (kNotFound, or a failure), and from
// then on all bits set.
ZQ_API uint32_t MacroGetNextLineU(_VsEdtS* window);
ZQ_API void MacroCloseInterrogV(_VsEdtS* window);
ZQ_API void MacroPutCellV(_MacroIntS* query, const char16_t* text, uint32_t width);

enum MacroWriteMode : uint32_t {
  kMacroWriteFile = 0,
  kMacroWriteFileAfterAsking = 1,
  kMacroWritePrintPage = 2
};
// Writes all lines that are left. Returns kAlreadyShown when the file cannot be made, kDestinationFull when
// it is not whole.
ZQ_API ResultCode MacroWriteInterrogF(_MacroIntS* query, const char16_t* path, uint32_t mode);
