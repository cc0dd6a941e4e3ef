// Program events: the one channel through which the kernel tells the running program what happens and lets it
// decide. The events of fields, lines, cards and the help stand in the headers of these.
//
// An event has an object, an argument and an answer, each of 64 bits; numbers travel as pointers. Events are
// raised only with a main window or with kBatchNoInterface; otherwise each returns 0. "Refuses": any answer
// but 0 stops the operation. The standard answer is 0 unless another one is named.
#pragma once

#include "zqkrnl/base.h"

enum _PrgEventE : uint32_t {
  // ---- The program's life
  kEventVariablesInit = 1215,    // 1 unless the supervisor did the login
  kEventProgramInit = 1152,      // refuses the start
  kEventProgramStarting = 1238,  // right after it
  kEventBeforeClose = 1174,      // the argument of PrgCloseB; refuses
  kEventProgramEnd = 1153,       // the close was accepted
  kEventActivateProgram = 1207,  // 1 or 0, the other thread
  kEventTimer = 1208,            // the timer's id

  // ---- Actions: id, action
  kEventBeforeAction = 1138,  // returns the id to run (standard: the same), 0 for none
  kEventAfterAction = 1127,

  // ---- Moves of the user
  kEventFldEntered = 1205,       // _FldEventInfoS, form
  kEventFldLeft = 1211,          // the same
  kEventBeforeRowChange = 1183,  // form, the new row; kProgrammerRefused refuses
  kEventRowChanged = 1184,       // the same; with 0 the selection buffer's record is read
  kEventChangeCheck = 1181,  // number of changed parts; answers the number that counts (standard: the same)
  // 0, 1 (key changed) or 2; answers 0 ask, 1 insert, 2 update, 3 discard, 4 stay
  kEventLeaveChangedRecord = 1129,
  kEventSelectionBuffer = 1154,  // a notice of its window; with 0 the selection buffer handles it

  // ---- SQL of the standard forms, searches and macro-commands
  kEventUseRowIds = 1192,        // anything but 0 (standard: -1) finds records by row identifier
  kEventStandardSql = 1139,      // group name, its SQL texts, which the handler may change
  kEventRecordFormSql = 1224,    // the same, next, for the record form
  kEventListFormSql = 1225,      // and for the list form
  kEventBeforeSelection = 1206,  // the SQL text (standard answer: the same)
  kEventDirectSearch = 1194,     // search record, SQL text; answers the text to run (standard: the same)
  kEventBeforeMacro = 1156,      // macro-command, type; refuses
  kEventAfterMacro = 1173,

  // ---- Messages, by the name of their atom
  kEventMessageText = 1179,   // a non-zero answer is the text to use instead of the atom's
  kEventGlobalText = 1221,    // kProgrammerRefused: the application has shown the text itself
  kEventErrorMessage = 1222,  // kProgrammerRefused: the application has shown the message itself

  // ---- Printing
  kEventReportColumn = 1126,    // field or null, phase; standard: 1 in phase 1, -1 in phase 3
  kEventBeforePrinting = 1185,  // refuses
  kEventPrintingEnded = 1186,
  kEventPrintingAborted = 1187,
  kEventBeforeReport = 1188,  // refuses
  kEventAfterReport = 1189,
  kEventBeforePageHeader = 1190,  // anything but 0: the program prints its own
  kEventAfterPageHeader = 1191,
  kEventStandardReport = 1193,
  kEventBeforePageEnd = 1200,
  kEventPageFlushed = 1203,
  kEventBeforePageDrawn = 1204,

  // ---- For hosts to raise
  kEventAnswersObject = 1157,    // standard answer: the object
  kEventAnswersArgument = 1223,  // standard answer: the argument
};

// Returns a number in the form that the object or argument of an event has.
inline const void* EventNumber(uint64_t number) { return reinterpret_cast<const void*>(number); }

// Raises an event, and returns the answer of the dispatch handler; with kBatchNoInterface that is always
// PrgDefEventHandlerUl.
ZQ_API uint64_t PrgTriggerEventUl(uint32_t event, const void* object, const void* argument);

// A handler sees every event. `answer` holds the standard answer at first; what the handler leaves there
// counts.
using PrgEventHandler = void (*)(uint32_t event, void* object, void* argument, uint64_t* answer);
// Registers a handler for the current data instance. Returns the former one, which the new one should call:
// scripts run through it.
ZQ_API PrgEventHandler PrgRegisterEventHandlerP(PrgEventHandler handler);

// This is the standard dispatch handler. It takes the standard answer, asks the registered handler, and then
// does what is usual.
ZQ_API uint64_t PrgDefEventHandlerUl(uint32_t event, const void* object, const void* argument);
using PrgDispatchHandler = uint64_t (*)(uint32_t event, const void* object, const void* argument);
// Replaces the dispatch handler, and returns the former one. Null brings the standard one back.
ZQ_API PrgDispatchHandler PrgChgDfltEvtHandlerP(PrgDispatchHandler handler);
