// Standard reports: the records of the selection buffer on the print page (prt.h). Fields with echo off print
// as blanks.
#pragma once

#include "zqkrnl/base.h"

// The argument of kEventReportColumn. The event is raised for the group (object null) and then for each
// visible field; the largest answer counts.
enum _PrtPhaseE : uint32_t {
  kPrtPhaseStart = 0,       // anything but 0 refuses the report
  kPrtPhaseRowStart = 1,    // returns the lines that the row needs
  kPrtPhaseBeforeRow = 2,   // kPrtLeaveOut: nothing is printed; from a field: that one is not
  kPrtPhaseAfterRow = 3,    // the row is printed again with the fields that do not answer kPrtLeaveOut
  kPrtPhasePrepareRow = 4,  // before each of the last two
  kPrtPhaseRowEnd = 5,
  kPrtPhaseHeader = 6,  // only for the group; anything but 0: no standard header
  kPrtPhaseAborted = 9,
  kPrtPhaseFinished = 10,
};
inline constexpr int32_t kPrtLeaveOut = -1;

// A report prints values side by side under their titles, or prompts and values at their places in a virtual
// screen. Fields with controls have none, and are not printed there, before FldSetPromptPosInVsF and
// FldSetValPosInVsF.
inline constexpr uint32_t kPrtColumnLayout = 0, kPrtFormLayout = 1;

// These ask the user for font and copies. A page that is open already is used, and stays open.
ZQ_API void PrtStartStdReportWithImpV(const char16_t* document);  // a row of the print group for each record
ZQ_API void PrtStartStdReportWithQvV(const char16_t* document);   // the fields of the record form

// Prints one row of the values that the group holds. Returns what kEventBeforeReport refused with, else the
// answer of kEventAfterReport. With `flagged_only`, fields that a phase has left out are not printed.
ZQ_API uint64_t PrtPrintGrpRowV(const char16_t* group, uint32_t layout, bool flagged_only);
ZQ_API uint64_t PrtPrintRowV(const char16_t* group, uint32_t layout);  // all fields
ZQ_API uint64_t PrtPrintIMPRowV();                                     // the print group, flagged fields only

// Places the visible fields side by side (those of the list form are only measured). Returns the width + 1.
ZQ_API int32_t PrtSetGrpColPosI(const char16_t* group);
ZQ_API void PrtPrintColHeaderV(const char16_t* group);
ZQ_API void PrtPrintBarV();  // the column titles of the print group
// Ends the page, and returns true, when so many more lines would not fit above its footer.
ZQ_API bool PrtSkipPageIfEndOfVPPB(uint32_t lines);
ZQ_API int32_t PrtTriggerOldPrtEventN(uint32_t phase);  // for the print group; returns the largest answer
