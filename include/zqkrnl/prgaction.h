// The standard actions of a program.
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
  kActNewRecord = 481,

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

  // Where the ids begin that are handed out at run time.
  kActFirstAutomatic = 20000,
  kActFirstChained = 30000,
  kActFirstMacro = 31000,
};

// Before a changed record is left: 0 go on, kAlreadyShown stay. The field may be null.
ZQ_API ResultCode PrgChkBeforeCardChgF(_FldS* field);

ZQ_API int64_t PrgProcessActionL(uint32_t id, int64_t lparam);
ZQ_API int64_t PrgOnInfoChgMsgL();
ZQ_API void PrgOnInitMenuPopupV(WindowHandle window, void* menu);
ZQ_API uint64_t PrgOnTimerV(WindowHandle window, uint64_t id);
ZQ_API int64_t PrgOnCommitStateChangeMsgL(WindowHandle window);
ZQ_API void PrgUpdateSBoxTitleV();  // the selection buffer's window tells the current line and their number
