// Message boxes and questions. Before a box is shown, every registered callback may answer in the user's
// place; a host may take over the display; without a visible desktop the style's default is the answer.
//
// Texts are cut at 1024 characters. Answers are the numbers of the buttons (kAnswerOk ...).
#pragma once

#include "zqkrnl/base.h"

// This is called before a box is shown. It returns 0 to suppress the box, and may write the answer that
// counts then.
using MboxCallBack = int32_t (*)(uint32_t id, const char16_t* title, const char16_t* text, uint32_t style,
                                 uint32_t* answer);

struct _MboxCallBackS {
  _MboxCallBackS* next;
  uint32_t id;
  MboxCallBack function;
};

ZQ_API uint32_t MboxDispMBoxU(const char16_t* title, const char16_t* text, uint32_t style);

// These show a text with the program's name as the title.
ZQ_API void MboxDispTxtV(const char16_t* text);
ZQ_API void MboxDispTxtWithAtomV(const char16_t* atom);
// These ask with the buttons OK and Cancel. They return 0 for OK, else 1. Without a main window they return
// 0, and nobody is asked.
ZQ_API uint32_t MboxAskU(const char16_t* text);
ZQ_API uint32_t MboxAskWithAtomU(const char16_t* atom);
// These ask with the buttons Yes and No. They return 0 for Yes, else 1. Without a main window they return 1,
// and nobody is asked.
ZQ_API uint32_t MboxAskYNU(const char16_t* text, uint32_t default_no);
ZQ_API uint32_t MboxAskYNWithAtomU(const char16_t* atom, uint32_t default_no);
// Shows a text of a module's string table (null: the kernel's) in the current language, with its arguments.
// Returns 0 when there is none.
ZQ_API int32_t MboxDispVATxtWithInstResF(ModuleHandle module, uint32_t number, ...);
ZQ_API int32_t MboxDispVATraceTxtF();  // does nothing

// Callbacks belong to the process and are called in their order, for several users at once. They stay until
// they are removed, which they may do themselves. An id that is there gets the new function.
ZQ_API void MboxAddCallBackV(uint32_t id, MboxCallBack function);
ZQ_API ResultCode MboxRemoveCallBackF(uint32_t id);
ZQ_API MboxCallBack MboxFindCallBackPt(uint32_t id);
ZQ_API _MboxCallBackS* MboxFindCallBackNodeP(uint32_t id);  // under the caller's lock
// Asks the callbacks without showing anything. `answer` gets theirs. Returns 0 when one of them suppresses
// the box.
ZQ_API int32_t MboxCallRedirectFuncB(const char16_t* title, const char16_t* text, uint32_t style,
                                     uint32_t* answer);
