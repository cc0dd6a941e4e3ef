// Output of a program that nobody watches. Where a slot of the data instance holds a function, that is called
// and nothing is shown. The kernel's own functions write into a log file, as UTF-16.
#pragma once

#include "zqkrnl/base.h"

using PrgMessageBoxFunc = int32_t (*)(void* context, WindowHandle owner, const char16_t* text,
                                      const char16_t* title, uint32_t style);
using PrgTextFunc = void (*)(void* context, const char16_t* text);
using PrgDbErrorFunc = void (*)(void* context, int32_t place, int32_t engine_code, uint32_t position,
                                const char16_t* message, const char16_t* statement,
                                const char16_t* sent_statement, const char16_t* engine);
using PrgScriptErrorFunc = void (*)(void* context, const char16_t* title, const char16_t* script,
                                    const char16_t* message, int32_t start, int32_t end);

struct _RedirectFuncS {
  PrgMessageBoxFunc message_box;
  PrgTextFunc display_text;
  PrgTextFunc status_bar;
  PrgDbErrorFunc database_error;
  PrgScriptErrorFunc script_error;
  void* context;
};

// Replaces all slots. Where one is null, that kind of output is shown again.
ZQ_API void PrgSetRedirectFuncV(PrgMessageBoxFunc message_box, PrgTextFunc display_text,
                                PrgTextFunc status_bar, PrgDbErrorFunc database_error,
                                PrgScriptErrorFunc script_error, void* context);
// Gives what the slots hold. Each place to fill may be null.
ZQ_API void PrgGetRedirectFuncV(PrgMessageBoxFunc* message_box, PrgTextFunc* display_text,
                                PrgTextFunc* status_bar, PrgDbErrorFunc* database_error,
                                PrgScriptErrorFunc* script_error, void** context);

// Redirects all output. With `to_log` it is appended to the file of the setting LOGFILENAME; when that cannot
// be opened, nothing changes. Without `to_log` it is dropped.
ZQ_API void PrgRedirectOutToLogV(bool to_log);
ZQ_API void PrgRedirectOutV();  // to the log
ZQ_API void PrgCloseLogFileV();

// Returns what a box of that style answers when nobody sees it.
ZQ_API int32_t PrgGetMessageBoxDefAnsI(uint32_t style);

// ---- The kernel's functions for the slots. The context is the log file; null is nowhere.

ZQ_API int32_t PrgMessageBoxI(void* context, WindowHandle owner, const char16_t* text, const char16_t* title,
                              uint32_t style);
ZQ_API void PrgDispTxtV(void* context, const char16_t* text);
ZQ_API void PrgOpenDbErrDlgV(void* context, int32_t place, int32_t engine_code, uint32_t position,
                             const char16_t* message, const char16_t* statement,
                             const char16_t* sent_statement, const char16_t* engine);
ZQ_API void PrgOpenSptErrDlgV(void* context, const char16_t* title, const char16_t* script,
                              const char16_t* message, int32_t start, int32_t end);
