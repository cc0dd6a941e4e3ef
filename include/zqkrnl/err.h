// Messages to the user: the kernel's numbered messages, those of other modules, those of the application, and
// free texts.
//
// A numbered message begins with the letter of its class, which chooses the title and is not shown, and may
// hold tags such as "!group!" that become the program's own word. Functions that show something return the
// button that the user has pressed. The formats' directives are those of StrPSPrintF (strfmt.h).
#pragma once

#include <cstdarg>

#include "zqkrnl/base.h"

struct _FldS;

// ---- Numbered messages; a null module is the kernel

ZQ_API int32_t ErrDispVAErrWithResV(uint32_t number, ...);
ZQ_API int32_t ErrDispVAErrWithInstResV(ModuleHandle module, uint32_t number, uint32_t style, ...);
// Shows a message. With an output buffer, which has room for size + 1 characters, the message is only written
// there, and this returns 0 or kBadParameter.
ZQ_API int32_t ErrDispPrgErrParamV(ModuleHandle module, uint32_t number, uint32_t style, char16_t* output,
                                   uint32_t size, va_list arguments);

// Gives the text of a result code. Returns kNotFound when it has none, kDestinationFull when it was cut.
ZQ_API ResultCode ErrGetErrTextFromErrCodeF(ResultCode code, char16_t* buffer, uint32_t size);

ZQ_API ResultCode ErrReplaceTagsF(const char16_t* text, char16_t* buffer, uint32_t size);
ZQ_API char16_t* ErrReplaceTagsPsz(const char16_t* text);  // a new block that the caller frees, or null
// Returns the seven words that replace the tags now.
ZQ_API const char16_t* const* ErrGetTagWordsP();

// Formats into a buffer with room for size + 1 characters and returns 0. A missing argument is shown as a
// message.
ZQ_API int32_t ErrFormatOrReportF(const char16_t* format, char16_t* output, uint32_t size, va_list arguments);

// ---- Free texts, at most 1024 characters; a null title is the program's name

ZQ_API int32_t ErrDispVAErrV(const char16_t* format, const char16_t* title, uint32_t style, ...);
ZQ_API int32_t ErrDispPErrIntV(const char16_t* format, const char16_t* title, uint32_t style,
                               uint32_t more_style, va_list arguments);
ZQ_API void ErrDispOOMV();  // "Out of memory"; allocates nothing

// ---- Messages of the application

// Finds the text of a message, which stays the application's. Returns kNotFound when there is none of that
// name.
ZQ_API ResultCode ErrGetTxtF(const char16_t* atom, const char16_t** text);
// Shows a message. Returns 0 when the application has shown it itself, or has none of that name.
ZQ_API int32_t ErrDispVAErrWithAtomV(const char16_t* atom, uint32_t style, ...);

// ---- Errors of field validation: what the user reads when a field refuses a value

// Gives the name of the atom that holds the text of a result code, such as "$ANSID" for an invalid date.
// Returns kNotFound, and an empty name, when the code has none.
ZQ_API ResultCode ErrGetAnsAtomNameF(ResultCode code, const char16_t** atom);
ZQ_API ResultCode ErrGetFldErrTxtPsz(ResultCode code, const char16_t** text);
// Finds the text for a field's error. The application may word one for a single field: "$ANSID.CUST.NAME",
// else "$ANSID.NAME", else "$ANSID". Returns null when there is none.
ZQ_API const char16_t* ErrFindFldAnsTxtPsz(ResultCode code, _FldS* field);
// Writes "Error - " and the text of the error, or an empty text when there is none. For kProgrammerRefused it
// is the text that the error list has for the field.
ZQ_API void ErrBuildFldErrMsgV(ResultCode code, _FldS* field, char16_t* buffer, uint32_t size);

// ---- Additions to the program's error list

ZQ_API void ErrAddFldErrToErrorListV(ResultCode code, _FldS* field);  // nothing without a text
// Adds a numbered message of at most 1024 characters, without showing it.
ZQ_API void ErrAddPrgErrToErrorListV(ModuleHandle module, uint32_t message, uint32_t tavrix, int32_t number,
                                     uint32_t level, const char16_t* source, int32_t object_type,
                                     void* object, ...);

// ---- Failed SQL statements and scripts, in a window of their own
//
// These first ask the message-box callbacks, then the host's function for such errors. Only when neither
// takes the error does the window open, and the call returns when it is closed. The window marks the faulty
// part: of a statement the name at `position` (counted from 1, 0 is none), of a script the offsets from
// `start` up to `end` (counted from 0, -1 is none). Escape closes it, Tab leads from text to text.

// `place` is an internal-error code or -1, `engine_code` the database's own or 0. Lone line feeds of the
// message become carriage returns.
ZQ_API void ErrOpenDbErrDlgV(int32_t place, int32_t engine_code, uint32_t position, char16_t* message,
                             const char16_t* statement, const char16_t* sent_statement,
                             const char16_t* engine);
ZQ_API void ErrOpenSptErrDlgV(void* context, const char16_t* title, const char16_t* script,
                              const char16_t* message, int32_t start, int32_t end);
// These open the windows without asking anybody.
ZQ_API void ErrOpenDbErrWndV(int32_t place, int32_t engine_code, uint32_t position, const char16_t* message,
                             const char16_t* statement, const char16_t* sent_statement,
                             const char16_t* engine);
ZQ_API void ErrOpenSptErrWndV(const char16_t* caption, const char16_t* script, const char16_t* message,
                              int32_t start, int32_t end);
ZQ_API int64_t ErrProcessDispMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);

// These show the last error of the current data connection as one text in a message box. Codes that are -1
// are left out.
ZQ_API void ErrDispIntDbErrV(int32_t place, int32_t engine_code, const char16_t* statement);
ZQ_API void ErrDispDbErrV(int32_t engine_code, const char16_t* statement);

// These keep the place and size of a window in a section of the settings file. Each place to fill may be
// null.
ZQ_API void ErrSaveWndPlacementV(WindowHandle window, const char16_t* section);
ZQ_API void ErrLoadWndPlacementV(const char16_t* section, int32_t* x, int32_t* y, int32_t* width,
                                 int32_t* height, bool* maximized);
