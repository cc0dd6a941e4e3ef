// What scripts must know of each event: its name, where it happens, and how one that fails refuses it.
#pragma once

#include <algorithm>
#include <iterator>
#include <optional>

#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldtypes.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/prgevent.h"

namespace siblings {

// What an event's object is. It decides how narrow the place of a script can be that handles the event.
enum class EventObject {
  kOther,  // belongs to no group and no field
  // The objects of events of a group
  kGroupName,
  kInstance,  // a group instance, or its form
  kDelayedRead,
  // The objects of events of a field
  kField,  // or null for the whole row
  kFieldPair,
  kChangedLine,  // the field's instance, or that of the group
};
inline bool IsOfGroup(EventObject object) { return object >= EventObject::kGroupName; }
inline bool IsOfField(EventObject object) { return object >= EventObject::kField; }

struct ScriptEvent {
  uint32_t number;
  EventObject object;
  // The answer when its script fails; without one the standard answer holds. Reading has none, since what was
  // read in part would be saved so, nor has the end of the program, which nobody could leave.
  std::optional<uint64_t> refusal = {};
  const char16_t* name = nullptr;  // without one scripts name its number
};

inline constexpr uint64_t kNoAction = 0;

inline constexpr ScriptEvent kScriptEvents[] = {
    // ---- The program
    {kEventVariablesInit, EventObject::kOther, {}, u"VARINIT"},
    {kEventProgramInit, EventObject::kOther, kProgrammerRefused, u"PROGINIT"},
    {kEventProgramStarting, EventObject::kOther, {}, u"PROGSTARTING"},
    {kEventBeforeClose, EventObject::kOther},
    {kEventProgramEnd, EventObject::kOther},
    {kEventActivateProgram, EventObject::kOther},
    {kEventTimer, EventObject::kOther},
    {kEventBeforeAction, EventObject::kOther, kNoAction},
    {kEventAfterAction, EventObject::kOther},
    {kEventMessageText, EventObject::kOther},
    {kEventGlobalText, EventObject::kOther},
    {kEventErrorMessage, EventObject::kOther},
    {kEventProgramHelp, EventObject::kOther},
    {kEventSystemHelp, EventObject::kOther},
    {kEventProcedureHelp, EventObject::kOther},
    {kEventAnswersObject, EventObject::kOther},
    {kEventAnswersArgument, EventObject::kOther},

    // ---- Moves of the user, and searches
    {kEventFldEntered, EventObject::kFieldPair},
    {kEventFldLeft, EventObject::kFieldPair},
    {kEventFieldHelp, EventObject::kFieldPair},
    {kEventBeforeRowChange, EventObject::kInstance, kProgrammerRefused},
    {kEventRowChanged, EventObject::kInstance},
    {kEventChangeCheck, EventObject::kOther},
    {kEventLeaveChangedRecord, EventObject::kOther},
    {kEventSelectionBuffer, EventObject::kOther},
    {kEventUseRowIds, EventObject::kOther},
    {kEventStandardSql, EventObject::kGroupName},
    {kEventRecordFormSql, EventObject::kGroupName},
    {kEventListFormSql, EventObject::kGroupName},
    {kEventBeforeSelection, EventObject::kOther},
    {kEventDirectSearch, EventObject::kFieldPair},
    {kEventBeforeMacro, EventObject::kOther, kProgrammerRefused},
    {kEventAfterMacro, EventObject::kOther},

    // ---- Records and rows in the database
    {kEventBeforeCardRead, EventObject::kInstance},
    {kEventAfterCardRead, EventObject::kInstance},
    {kEventBeforeDelayedRead, EventObject::kDelayedRead},
    {kEventBeforeAddFetchedLine, EventObject::kInstance},
    {kEventAfterAddFetchedLine, EventObject::kInstance},
    {kEventBeforeCardInsert, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterCardInsert, EventObject::kInstance, kProgrammerRefused},
    {kEventBeforeCardUpdate, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterCardUpdate, EventObject::kInstance, kProgrammerRefused},
    {kEventBeforeCardDelete, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterCardDelete, EventObject::kInstance, kProgrammerRefused},
    {kEventBeforeRowInsert, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterRowInsert, EventObject::kInstance, kProgrammerRefused},
    {kEventBeforeRowUpdate, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterRowUpdate, EventObject::kInstance, kProgrammerRefused},
    {kEventBeforeRowDelete, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterRowDelete, EventObject::kInstance, kProgrammerRefused},

    // ---- Lines of a group
    {kEventBeforeAddLine, EventObject::kInstance},
    {kEventAfterAddLine, EventObject::kInstance},
    {kEventBeforeDeleteLine, EventObject::kInstance},
    {kEventAfterDeleteLine, EventObject::kInstance},
    {kEventBeforeValidLine, EventObject::kInstance, kProgrammerRefused},
    {kEventAfterValidLine, EventObject::kInstance, kProgrammerRefused},
    {kEventLineSelected, EventObject::kInstance, {}, u"LINESELECTED"},
    {kEventLineChanged, EventObject::kChangedLine, {}, u"LINECHANGED"},
    {kEventLineDeleted, EventObject::kInstance, {}, u"LINEDELETED"},
    {kEventLineInserted, EventObject::kInstance, {}, u"LINEINSERTED"},
    {kEventLinesReset, EventObject::kInstance, {}, u"LINESRESET"},

    // ---- Values
    {kEventFldDefaultAnswer, EventObject::kFieldPair, {}, u"FLDDEFANS"},
    {kEventFldBeforeValid, EventObject::kFieldPair, kProgrammerRefused, u"FLDBEFOREVALID"},
    {kEventFldValid, EventObject::kFieldPair, kProgrammerRefused, u"FLDVALID"},
    {kEventFldCharacterCheck, EventObject::kFieldPair, kProgrammerRefused, u"FLDCHRCHK"},
    {kEventFldAnswerChanged, EventObject::kFieldPair, {}, u"FLDANSCHG"},
    {kEventFldBeforeJoin, EventObject::kFieldPair, {}, u"FLDBEFOREJOIN"},
    {kEventFldAfterJoin, EventObject::kFieldPair, {}, u"FLDAFTERJOIN"},
    {kEventFldBeforeChoice, EventObject::kFieldPair, kProgrammerRefused, u"FLDBEFORECHOICE"},
    {kEventFldAfterChoice, EventObject::kFieldPair, {}, u"FLDAFTERCHOICE"},
    {kEventFldClick, EventObject::kFieldPair, {}, u"FLDCLICK"},
    {kEventFldError, EventObject::kFieldPair, {}, u"FLDERROR"},
    {kEventFldDisplayChanged, EventObject::kFieldPair, {}, u"FLDDISPCHG"},
    {kEventFldPropertyChanged, EventObject::kFieldPair, {}, u"FLDPROPCHG"},
    {kEventFldValueToDb, EventObject::kFieldPair, {}, u"FLDVALTODB"},
    {kEventFldDbToValue, EventObject::kFieldPair, {}, u"FLDDBTOVAL"},
    {kEventGrpBeforeDbToValue, EventObject::kGroupName, {}, u"GRPBEFOREDBTOVAL"},
    {kEventGrpAfterDbToValue, EventObject::kGroupName, {}, u"GRPAFTERDBTOVAL"},
    {kEventGrpBeforeValueToDb, EventObject::kGroupName, {}, u"GRPBEFOREVALTODB"},
    {kEventGrpAfterValueToDb, EventObject::kGroupName, {}, u"GRPAFTERVALTODB"},

    // ---- Printing
    {kEventReportColumn, EventObject::kField},
    {kEventBeforePrinting, EventObject::kOther, kProgrammerRefused},
    {kEventPrintingEnded, EventObject::kOther},
    {kEventPrintingAborted, EventObject::kOther},
    {kEventBeforeReport, EventObject::kGroupName, kProgrammerRefused},
    {kEventAfterReport, EventObject::kGroupName},
    {kEventBeforePageHeader, EventObject::kOther},
    {kEventAfterPageHeader, EventObject::kOther},
    {kEventStandardReport, EventObject::kGroupName},
    {kEventBeforePageEnd, EventObject::kOther},
    {kEventPageFlushed, EventObject::kOther},
    {kEventBeforePageDrawn, EventObject::kOther},
};

// Returns what is known of an event. A number that the table lacks may be a host's own.
inline ScriptEvent FindScriptEvent(uint32_t number) {
  const auto found = std::ranges::find(kScriptEvents, number, &ScriptEvent::number);
  return found == std::end(kScriptEvents) ? ScriptEvent{number, EventObject::kOther} : *found;
}

}  // namespace siblings
