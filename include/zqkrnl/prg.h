// The running program of the calling thread's data instance: what it is, its modes, its error list and its
// transactions. Before a start, and without a data instance, getters return null, 0 or an empty text and
// setters do nothing. Texts stay the kernel's.
#pragma once

#include <cstdarg>

#include "zqkrnl/base.h"
#include "zqkrnl/prgevent.h"
#include "zqkrnl/prgloop.h"
#include "zqkrnl/prgoutput.h"
#include "zqkrnl/prgtables.h"
#include "zqkrnl/wrp.h"

class KXError;
class KXErrors;
struct _ProfileS;
struct _SecurityS;

// ---- Modes of the whole process

enum _PrgBatchModeE : uint32_t {
  kBatchKeepStatusErrors = 4,  // errors stay in the status bar when a record is left
  kBatchNoInterface = 8,       // no main window is needed, and none is shown or told anything
  kBatchKeepTitle = 16,        // the program's name does not become the main window's title
};
ZQ_API void PrgSetBatchModeV(uint32_t mode);
ZQ_API uint32_t PrgGetBatchModeF();
// These set and tell whether lists are docked to the record form, instead of sharing the client window with
// it.
ZQ_API void PrgSetStdWindowUseDockingV(bool docking);
ZQ_API bool PrgIsStdWindowUseDockingB();

// ---- What the host sets before the start

ZQ_API void PrgSetGlobWndV(WindowHandle main_window);
ZQ_API void PrgSetClientWndV(WindowHandle window);  // the standard forms are laid out in it
ZQ_API WindowHandle PrgGetClientWndH();
// Names the variable that gets the exit code. It must live until the data instance has ended.
ZQ_API void PrgSetExitCodeVarV(int32_t* variable);
ZQ_API void PrgSetExitCodeV(int32_t code);
ZQ_API int32_t PrgGetExitCodeI();  // 99 without a data instance, -1 without a variable
// Sets the flags of the login dialog, which are 15 at first, and returns the former ones.
ZQ_API uint32_t PrgSetLoginOptionU(uint32_t option);
ZQ_API uint32_t PrgGetLoginOptionU();

// ---- The start

enum _PrgStartOptE : uint32_t {
  kPrgLoadSecurity = 0x1,  // and check the rights to log in and to run the program
  kPrgLoadScripts = 0x2,
  kPrgUserInterface = 0x4,  // menu bar, standard forms, selection buffer
  kPrgRegisterRunning = 0x8,
  kPrgExitOnFailure = 0x10,  // a failed date check, load or kEventProgramInit ends the process
  kPrgClassicMode = 0x20,    // with main card and standard groups; without it Tavrix mode
  kPrgRealizeMenus = 0x40,
  kPrgLoadFormats = 0x80,
  kPrgLoadPrintDefinitions = 0x100,
  kPrgLoadMacros = 0x200,
  kPrgLoginFlag16 = 0x400,
  kPrgNoConnections = 0x800,
  kPrgTavrixDesign = 0x1000,
  kPrgLoadOnly = 0x2000,  // in a data instance of its own, which ends with the call
  kPrgNoOutput = 0x4000,
  kPrgOutputToLog = 0x8000,
  kPrgConnectOnly = 0x10000,
  kPrgQuietDateCheck = 0x20000,

  kPrgStandardOptions = 0x3FF,
  kPrgAlwaysSet = kPrgRealizeMenus | kPrgLoadMacros,
};
ZQ_API uint32_t PrgGetStartingOptionL();
ZQ_API bool PrgIsStartedB();  // kEventProgramInit was raised by the start, and not refused
ZQ_API uint32_t PrgGetPrgIdU();
ZQ_API const char16_t* PrgGetSysNamePsz();  // null before a start
ZQ_API const char16_t* PrgGetNamePsz();     // likewise
ZQ_API const char16_t* PrgGetCmdLinePsz();
// Returns when the data instance began, in steps of 100 nanoseconds since 1601, UTC.
ZQ_API const uint64_t* PrgGetInstanceCreationTimePt();
// Returns whether the repository still holds the program as it was at the start. It returns true also when
// the program's date was not read then.
ZQ_API bool PrgIsInstanceSyncB();

// ---- What the repository says of the program

ZQ_API const char16_t* PrgGetSectFullPathPsz();
ZQ_API const char16_t* PrgGetFullNamePsz();
ZQ_API void PrgSetPrgNameV(const char16_t* full_name);  // at most 40 characters; the main window's title, too
ZQ_API const char16_t* PrgGetDefChainMenuPsz();
ZQ_API const char16_t* PrgGetAuthorNamePsz();
ZQ_API const char16_t* PrgGetVersionPsz();
ZQ_API const _DatePacketS* PrgGetCreationDateP();
ZQ_API const _DatePacketS* PrgGetLastModifDateP();
// These return the names of the groups of the record form, the list form, reports and the selection buffer.
ZQ_API const char16_t* PrgGetStdVGrpNamePsz();
ZQ_API const char16_t* PrgGetStdHGrpNamePsz();
ZQ_API const char16_t* PrgGetStdPGrpNamePsz();
ZQ_API const char16_t* PrgGetStdLstGrpNamePsz();

enum _PrgActionGroupE : uint32_t {
  kPrgManagesRecords = 0x80,  // the selection buffer and the record actions
  kPrgMayInsert = 0x10000,
  kPrgMayUpdate = 0x20000,
  kPrgMayDelete = 0x40000,
};
ZQ_API uint32_t PrgGetActionGrpL();  // the groups of standard actions that the program has
ZQ_API bool PrgIsIdsLockedB();       // the program has locked the debugger

// ---- Rights

ZQ_API _SecurityS* PrgGetSecurityH();
ZQ_API _ProfileS* PrgGetProfileHndH();  // of the user who has logged in
ZQ_API _ProfileS* PrgGetCurProfileH();  // the same
ZQ_API void PrgSetProfileHndV(_ProfileS* profile);
// Loads the program's security block. With an answer below 2, a cache file counts only when it has the
// repository's stamp.
ZQ_API ResultCode PrgLoadSecurityF(uint64_t supervisor_answer);

// ---- Modes

ZQ_API uint32_t PrgGetAsyncModeU();
ZQ_API void PrgSetAsyncModeV(uint32_t mode);
ZQ_API bool PrgIsInDesignModeB();
ZQ_API void PrgSetDesignModeV(bool design);
ZQ_API bool PrgIsTavrixModeB();  // the program speaks of rowsets instead of groups and cards
ZQ_API void PrgSetTavrixModeV(bool tavrix);
ZQ_API bool PrgIsTavrixInDesignModeB();  // it is being designed, not run
ZQ_API void PrgSetTavrixDesignModeV(bool design);
ZQ_API uint32_t PrgGetCurActionIdU();  // of the action that runs
ZQ_API void PrgSetCurActionIdV(uint32_t id);

// Each of these is 1 (at first) or 2; the setters return kBadParameter for anything else. As a method 1 is
// the order of codes, 2 that of the language.
ZQ_API uint32_t PrgGetDefSortMethodE();
ZQ_API uint32_t PrgGetDefFindMethodE();
ZQ_API uint32_t PrgGetDefLangOrderE();
ZQ_API ResultCode PrgSetDefSortMethodF(uint32_t method);
ZQ_API ResultCode PrgSetDefFindMethodF(uint32_t method);
ZQ_API ResultCode PrgSetDefLangOrderF(uint32_t order);

// ---- Colours of the standard forms, as 0x00BBGGRR. Mind that 1 means another form in each of the first two.

ZQ_API void* PrgGetBGndBrushH(uint32_t which);  // 1 the list's, else the record's; the program owns it
ZQ_API uint32_t PrgGetMainBGndRGBColorT(uint32_t which);  // 1 the record's, else the list's
ZQ_API uint32_t PrgGetMainGridRGBColorT();

// ---- The error list (kxerror.h). It is made on first use; the errors belong to it.

ZQ_API KXErrors* PrgGetErrorListH();
ZQ_API void PrgClearErrorListV();
ZQ_API KXError* PrgAddErrorH(uint32_t tavrix, int32_t number, uint32_t level, const char16_t* message,
                             const char16_t* source, int32_t object_type, void* object);
// Adds an error with a numbered message of a module (null: the kernel), of at most 512 characters. A null
// source is "Tavrix".
ZQ_API KXError* PrgAddVAErrWithResH(ModuleHandle module, uint32_t message, int32_t number, uint32_t level,
                                    const char16_t* source, int32_t object_type, void* object, ...);
ZQ_API KXError* PrgAddPrgErrParamH(ModuleHandle module, uint32_t message, int32_t number, uint32_t level,
                                   const char16_t* source, int32_t object_type, void* object,
                                   va_list arguments);
// These return and set a flag that is kept for the host.
ZQ_API bool PrgIsErrorLoggedSinceResetB();
ZQ_API void PrgSetErrorLoggedSinceResetV(bool logged);

// ---- Transactions. A commit that fails is reported as an internal error.

// Commits what is pending on the data connection: a unit of work begins on a clean one.
ZQ_API void PrgStartDataTransactionV();
// Ends a unit of work. With `complete` this commits as the setting COMMIT says: 0 commits now, a number above
// 0 after so many seconds, one below 0 when the user says so. Until then the work can be undone. Without
// `complete` nothing happens.
ZQ_API void PrgEndDataTransactionV(bool complete);
// These do the same around work on the repository. Both commit the user's pending data, too.
ZQ_API void PrgStartVltTransactionV();
ZQ_API void PrgEndVltTransactionV(bool commit);

// ---- Wrappers of the program itself (wrp.h)

ZQ_API void PrgRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release);
// While the program has no wrapper of that kind, `create` is first asked with the object 1; what it returns
// then is handed out and not kept.
ZQ_API void* PrgGetWrapperObjP(uint32_t kind);
