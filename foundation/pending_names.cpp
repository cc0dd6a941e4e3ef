// Functions that are declared and called but not built yet. Each answers 0 until its definition replaces it.
// clang-format off
#define PENDING(name) extern "C" __attribute__((weak)) long name() { return 0; }

PENDING(MacroExecCMacroV)
PENDING(MacroOpenCMacroCreationDlgV)
