// The commands of a running program, and what its main window passes on to the kernel.
//
//   menu, key, button > WM_COMMAND > PrgProcessActionL > kEventBeforeAction > handler > kEventAfterAction
//
// Handlers show their own failures. Rights withdraw actions from menus and keys: an id that arrives here
// runs.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;

// The command ids of actions (act.h). Those that end in Menu belong to popups, and run nothing.
enum _StdActionE : uint32_t {
  kActAbout = 200,

  kActHelpMenu = 350,
  kActSystemHelp = 351,
  kActProgramHelp = 352,
  kActFieldHelp = 353,
  kActProcedureHelp = 354,

  kActRecordMenu = 400,
  kActInsertRecord = 401,
  kActUpdateRecord = 402,
  kActDeleteRecord = 403,
  kActNewSearch = 404,
  kActPrintReport = 405,
  kActPrintCustomReport = 406,
  kActPrinterSetup = 407,
  kActDeleteRecordInTransaction = 408,  // in the caller's
  kActUndoRecord = 409,
  kActRecordMacroMenu = 410,
  kActCreateUpdateMacro = 411,
  kActCreateDeleteMacro = 412,
  kActCreateInsertMacro = 413,
  kActRemoveRecordMacro = 419,
  kActQuit = 424,
  kActRecordSeparator = 425,
  kActSecondRecordSeparator = 430,

  kActEditMenu = 450,
  kActClearField = 451,
  kActRestoreField = 452,
  kActDefaultField = 453,
  kActOpenChoices = 454,
  kActOpenMemo = 455,
  kActCopy = 457,
  kActCut = 458,
  kActPaste = 459,
  kActClearForm = 461,
  kActRestoreForm = 462,
  kActDefaultForm = 463,
  kActDeleteLine = 471,
  kActInsertLine = 472,
  kActNewRecord = 481,  // asks about changes first, and saves them where nobody watches

  kActSearchMenu = 500,
  kActCreateSimpleSearch = 501,
  kActCreateComplexSearch = 502,
  kActDirectSearch = 503,
  kActRemoveSearchMacro = 509,
  kActSearchSeparator = 510,
  kActSecondSearchSeparator = 520,

  kActSelectionMenu = 550,
  kActFirstRow = 551,
  kActLastRow = 552,
  kActGoToRow = 553,
  kActPreviousRow = 555,
  kActNextRow = 556,
  kActSelectRow = 559,

  kActQueryMenu = 600,
  kActCreateQuery = 602,
  kActRemoveQuery = 609,
  kActQuerySeparator = 610,
  kActIgnored = 611,
  kActSecondQuerySeparator = 620,

  kActOptionsMenu = 650,
  kActDefaultAnswers = 652,
  kActToggleFirstToolbar = 653,
  kActToggleSecondToolbar = 654,
  kActToggleStatusBar = 655,
  kActToggleSelectionBuffer = 656,
  kActMacrosMenu = 660,
  kActLoadMacros = 661,
  kActSaveMacros = 662,
  kActDefaultAnswersMenu = 670,
  kActLoadDefaultAnswers = 671,
  kActSaveDefaultAnswers = 672,
  kActDeleteDefaultAnswers = 673,
  kActToolFormatsMenu = 680,
  kActLoadToolFormats = 681,
  kActSaveToolFormats = 682,
  kActDeleteToolFormats = 683,
  kActPrintSettingsMenu = 690,
  kActLoadPrintSettings = 691,
  kActSavePrintSettings = 692,
  kActDeletePrintSettings = 693,

  kActChainMenu = 700,

  // The ids that are handed out at run time begin here.
  kActFirstAutomatic = 20000,
  kActFirstChained = 30000,
  kActFirstMacro = 31000,
};

// ---- Running actions

// Runs an action, for WM_COMMAND with its lparam. kEventBeforeAction may cancel the action (the answer is
// then 0) or name another. Record actions return their result, all others 1. An id without a handler does
// nothing.
ZQ_API int64_t PrgProcessActionL(uint32_t id, int64_t argument);
// Sends the command through the main window, where there is one.
ZQ_API void PrgExecActionV(uint32_t id, int64_t argument);

// kActToggleFirstToolbar and the next two switch their check marks and leave the rest to the host.
struct _PrgBarToggleS {
  enum : uint32_t { kStatusBar = 1, kToolbar = 2 };
  uint32_t kind;
  uint32_t toolbar_id;  // 0 for the status bar
  uint32_t shown;
};
using PrgBarToggleFunc = ResultCode (*)(_PrgBarToggleS* toggle);
ZQ_API void PrgSetStdTBarIdV(uint32_t first_id, uint32_t second_id, PrgBarToggleFunc toggle);

ZQ_API void PrgChgSysMenuV();  // adds "About" to the system menu of the main window

// ---- The record shown

inline constexpr int64_t kPrgActionUndone = -1;
// Runs a record action without its two events. Insert, update and delete write the record with its lines or
// nothing at all, and return 0 or:
//
//   kInvalidValue        a field is not valid, and has the focus; kAlreadyShown for one of the list form
//   kNotFound            no record is selected, nothing has changed, or the record to delete is gone
//   kBadRecord           the record to update is gone
//   kPrimaryKeyChanged   only an insert takes another key, or what was entered after kActNewRecord
//   kPrgActionUndone     the user has cancelled the confirmation of an insert or update (setting CONFIRM)
//
// or what the database or an event has refused with. kActUndoRecord works until the commit (prg.h).
ZQ_API int64_t PrgExecRecordActionL(uint32_t id);
// Returns how many of record and lines hold changes, as kEventChangeCheck answers it. `except` may be null;
// it does not count, and is marked as changed afterwards.
ZQ_API uint32_t PrgChkIfAnyChgF(_FldS* except, uint64_t argument);
// This is called before a record is left. It asks what to do with the changes, saves them if so, and commits
// what is pending. Returns 0 to go on, kAlreadyShown to stay. A user who may not save it is not asked: he has
// read in the status bar that he types in vain.
ZQ_API ResultCode PrgChkBeforeCardChgF(_FldS* except);
// This is called after the current record was deleted. It takes the record out of the selection buffer and
// ends the data transaction. With `ask` the user may undo both. The next record is shown.
ZQ_API void PrgRemoveCardFromSelBufV(bool ask);
// Shows "Record 3 of 10" by the atom "$NLL", in the status bar and as the title of the selection buffer.
ZQ_API void PrgUpdateSBoxTitleV();

// ---- The main window

// This is the procedure of the main window, for all that the host doesn't handle itself. It passes on what
// the program needs to hear, each message to its function below, and the rest to WutDefWindowProcL. WM_CLOSE
// asks PrgCloseB.
ZQ_API int64_t PrgMainWindowProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
// Runs the loop of a main window with that procedure, until the program has agreed to close.
ZQ_API void PrgServeUserV();

// These functions are for single messages. The host's window procedure returns what they return.

// Enables what can be done now; loads the chain menu when it first opens.
ZQ_API void PrgOnInitMenuPopupV(WindowHandle window, void* menu);
ZQ_API int64_t PrgOnMenuCharL(WindowHandle window, uint32_t character, void* menu);
// Timer 1 is the kernel's and commits; any other raises kEventTimer.
ZQ_API int64_t PrgOnTimerV(WindowHandle window, uint64_t id);
ZQ_API int64_t PrgOnActivateAppV(WindowHandle window, bool activated, uint32_t other_thread);
ZQ_API int64_t PrgOnLocalCommMsgL(WindowHandle window, uint64_t wparam, int64_t lparam);
ZQ_API int64_t PrgOnInfoChgMsgL();
ZQ_API int64_t PrgOnCommitStateChangeMsgL(WindowHandle window);
ZQ_API void PrgOnSysColorChangeV();
