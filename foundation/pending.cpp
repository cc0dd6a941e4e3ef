// Functions of rooms and neighbours that are not built yet, each with a harmless answer. Whoever builds one
// deletes it here. When the file is empty it goes.
#include "foundation/pending.h"

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "siblings/ole.h"
#include "siblings/tasks.h"
#include "zqkrnl/card.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/tasks.h"

PendingAnswers& Pending() {
  static auto* answers = new PendingAnswers;
  return *answers;
}

// ---- Initialisers, clean-ups and window classes

#define PENDING_START(name) \
  ResultCode name(uint32_t) { return kSuccess; }
#define PENDING_END(name) \
  void name(uint32_t) {}
#define PENDING_PLAIN_END(name) \
  void name() {}

PENDING_START(MacComplInitTaskF)
PENDING_START(MacroIntInitTaskF)
PENDING_START(SimpleMacroInitTaskF)
PENDING_START(CtlInitTaskF)
PENDING_START(PrtDlgInitTaskF)
PENDING_START(PrtDlgfInitTaskF)
PENDING_START(PrtStdImInitTaskF)
PENDING_START(PrtVppInitTaskF)

PENDING_END(CtlCleanUpTaskV)
PENDING_END(PrtVppCleanUpTaskV)

// ---- Controls and forms

uint32_t CtlGetCtlTypeE(_CtlS* control) { return control ? Pending().control_type : 0; }
uint32_t CtlGetActiveBankU() { return 0; }
ResultCode CtlSetCtlChoiceListF(_CtlS*, bool, const char16_t*, const char16_t*) { return kSuccess; }
ResultCode CtlDispCtlInstValF(_CtlInstS*) { return kSuccess; }
ResultCode CtlDelAllCtlOfFldF(_FldS*) { return kSuccess; }
_CtlInstS* CtlGetCtlInstH(_GCtlInstS*, _CtlS*) { return nullptr; }
ResultCode CtlRefreshFldCtlF(_CtlS*) { return kSuccess; }
ResultCode CtlChgCtlMaskF(_CtlS*, const char16_t*) { return kSuccess; }
ResultCode CtlSetFldCtlSelStateF(_FldS*, _CtlS*, bool) { return kSuccess; }

ResultCode CtlGetWantedPlaceF(_CtlInstS*, _CtlPlaceS* place) {
  if (!Pending().control_place) return kBadHandle;
  *place = *Pending().control_place;
  return kSuccess;
}

bool CtlModOnInsertComponentB(uint32_t inserts, const void*, uint32_t checks, _ModuleS*, const char16_t*,
                              const char16_t*, const char16_t*) {
  return inserts || !checks || !Pending().components_are_used;
}
