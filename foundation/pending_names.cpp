// Functions that are declared and called but not built yet. Each answers 0 until its definition replaces it.
// clang-format off
#define PENDING(name) extern "C" __attribute__((weak)) long name() { return 0; }

PENDING(ActCatEnableAllActionV)
PENDING(CardReadOnRecChgF)
PENDING(CtlGetGrpCtlInstModeU)
PENDING(GinstDelAllGInstOfGrpV)
PENDING(PrgChkBeforeCardChgF)
PENDING(PrgReadPrgLastModifDateF)
PENDING(ProtLoadSecurityF)
PENDING(SboxGetCurPosUl)
PENDING(SboxGetNbOfCardIdUl)
PENDING(_ZN8siblings13FormGetStyleUEPNS_4FormE)
PENDING(_ZN8siblings14FormGetCtlSetHEPNS_4FormE)
PENDING(_ZN8siblings15FormDesignHookBERKN8platform7MessageE)
