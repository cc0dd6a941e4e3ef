// Regular expressions, as the input masks of fields use them: the advanced syntax of Tcl 8.6 (re_syntax). Of
// all matches the earliest wins, and of those the longest. A match may stand anywhere in the text: a pattern
// for the whole value carries its own "^" and "$".
//
// Tcl's library is loaded when the first pattern is compiled.
#pragma once

#include "zqkrnl/base.h"

struct _RegExpS;

// Compiles a pattern. Returns null, without a message, for one that does not compile, and without memory.
// With `multi_line`, "^" and "$" also match after and before a line feed. The handle is the caller's, for
// the calling thread and its data instance, until RegExpFreeV.
ZQ_API _RegExpS* RegExpCompileExpH(const char16_t* pattern, bool ignore_case, bool multi_line);

// Searches `length` characters (or kToTerminator). Returns 1 with the match's first character in `start` and
// the one after its last in `end`; 0 without a match; -1 for a bad handle, a missing text or a failure.
// `start` and `end` may be null; without a match they hold -1.
ZQ_API int32_t RegExpExecI(_RegExpS* expression, const char16_t* text, uint32_t length, int32_t* start,
                           int32_t* end);

// A null or bad handle is ignored.
ZQ_API void RegExpFreeV(_RegExpS* expression);
