// Help on a field, the program, the system and a procedure. The application can take each over through its
// event. For the first two the kernel has modal dialogs, with texts from the repository.
#pragma once

#include "zqkrnl/fldtypes.h"

enum _HlpEventE : uint32_t {
  kEventFieldHelp = 1196,    // the object is a _FldEventInfoS; the handler returns a _HlpAnswerE
  kEventProgramHelp = 1197,  // the handler returns anything but 0 when it has shown its own help
  kEventSystemHelp = 1198,
  kEventProcedureHelp = 1199,
};

enum _HlpAnswerE : int32_t {
  kHelpWithDefinition = 0,  // the field's definition above its help text
  kHelpTextOnly = 1,        // negative numbers mean the same
  kHelpAlreadyShown = 2,    // and all above: no dialog
};

// Shows help on a field. A null parent stands for the frame window. Returns kUnknownError while help on a
// field is open, kBadHandle for what is no field.
ZQ_API ResultCode HlpDispFldHlpF(WindowHandle parent, _FldS* field, const char16_t* unused_name = nullptr,
                                 const char16_t* unused_prompt = nullptr);
// Does the same, but does nothing for a bad handle, and a refusal is an internal error.
ZQ_API void HlpPopupFieldHelpV(WindowHandle parent, _FldS* field);
ZQ_API void HlpOpenFldDlgV();  // on the current field of the form that has the focus, if there is one

// Shows help on the program. The arguments are those of kEventProgramHelp. Returns kUnknownError when the
// application has taken over.
ZQ_API ResultCode HlpDispPrgHlpF(const void* object, const void* argument);

// These two only raise their events.
ZQ_API void HlpOpenSysDlgV();
ZQ_API void HlpOpenProcDlgV();

// This is the procedure of both dialogs.
ZQ_API int64_t HlpDlgProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
