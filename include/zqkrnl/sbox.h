// The selection buffer: a line for each record that the last search found, with the fields of the program's
// selection group (cardstd.h). Its current line is the record shown. Lines count from 1.
//
// The lines lie in a group instance, and a grid window may show them. Only with that window does selecting a
// line raise kEventBeforeRowChange and kEventRowChanged, and thus read the record.
//
// A *packed row* is the screen forms of all fields in their order, each padded to its size, with nothing
// between or after them.
#pragma once

#include "zqkrnl/base.h"

struct _FVSqlS;
struct _GrpInstS;
namespace siblings {
struct Form;
}

// ---- The lines

ZQ_API ResultCode SboxCreateGInstF();  // kAlreadyExists the second time
ZQ_API _GrpInstS* SboxGetMainSBoxGinstHndH();
ZQ_API uint32_t SboxGetNbOfCardIdUl();
ZQ_API uint32_t SboxGetCurPosUl();  // 0 for none

// Executes the cursor and appends its rows; unless it has outputs, its columns go to the fields in their
// order. Reaching `most_rows` (0: no limit) is told by the message "$SBO". Returns kBadHandle for a dead
// cursor; a failure of the database has been shown. `count` is 0 after a failure.
ZQ_API ResultCode SboxFillFromCursorF(_FVSqlS* cursor, uint32_t most_rows, uint32_t* count);
ZQ_API ResultCode SboxSelLineF(uint32_t line);  // kNotFound, kProgrammerRefused
ZQ_API void SboxEmptyV();
// Deletes a line, or returns kNotFound. The current line, if it is another one, keeps its number.
ZQ_API ResultCode SboxDelLineF(uint32_t line);

// ---- Packed rows. Writing passes over the fields outside the main table and runs the group's joins.

ZQ_API uint32_t SboxGetLineSizeU();                   // in characters; it grows with the fields
ZQ_API ResultCode SboxInsLineF(const char16_t* row);  // before the current line; the new one is current
ZQ_API ResultCode SboxChgCurLineF(const char16_t* row);
ZQ_API ResultCode SboxGetCurLineF(char16_t* row);
ZQ_API ResultCode SboxGetCurCardIdF(char16_t* identifier);  // only the first field; kBadHandle without one

// ---- The grid window. It starts hidden, and closing it hides it.

ZQ_API ResultCode SboxCreateWndF(WindowHandle parent);  // kNotFound before the lines exist, kAlreadyExists
ZQ_API siblings::Form* SboxGetMainSBoxFormHndH();       // or null
ZQ_API ResultCode SboxShowWndF(bool show);  // showing selects the current line again; kNotFound without it
ZQ_API bool SboxIsWndVisibleB();
ZQ_API void SboxRefreshWndV();
ZQ_API void SboxSetTitleV(const char16_t* title);
// The window's form calls this when the user closes it and when it is destroyed.
ZQ_API bool SboxNotifyOnEventB(uint32_t event, uint64_t first, uint64_t second, uint32_t* answer);

// Asks the user for a line and selects it.
ZQ_API void SboxGoToLineDlgV();
ZQ_API int64_t SboxDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
