// The way of an event (zqkrnl/prgevent.h):
//
//   trace > dispatch handler: standard answer > the registered handler > standard behaviour
#include "foundation/errors/internal_error.h"
#include "program/actions/record_checks.h"
#include "program/runtime/instance.h"
#include "program/runtime/transactions.h"
#include "rowsets/instances/instance.h"
#include "siblings/forms.h"
#include "siblings/forms/typing.h"
#include "siblings/scripts.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/fldtypes.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbox.h"

namespace {

// Counts the events that are being raised within each other. A handler may throw, and may end the data
// instance.
class NestedEvent {
 public:
  explicit NestedEvent(_PrgInstS& program) : outer_(program.event_nesting++) {}
  ~NestedEvent() {
    if (_PrgInstS* program = CurrentProgram()) program->event_nesting = outer_;
  }
  NestedEvent(const NestedEvent&) = delete;

 private:
  const uint32_t outer_;
};

uint64_t StandardAnswer(uint32_t event, const void* object, const void* argument) {
  constexpr uint64_t kMinusOne = ~uint64_t{0};
  switch (event) {
    case kEventReportColumn: {
      const auto phase = static_cast<uint16_t>(reinterpret_cast<uint64_t>(argument));
      return phase == 1 ? 1 : phase == 3 ? kMinusOne : 0;
    }
    case kEventBeforeAction:
    case kEventChangeCheck:
    case kEventBeforeSelection:
    case kEventAnswersObject:
      return reinterpret_cast<uint64_t>(object);
    case kEventFldAfterJoin:
    case kEventDirectSearch:
    case kEventAnswersArgument:
      return reinterpret_cast<uint64_t>(argument);
    case kEventUseRowIds:
      return kMinusOne;
    default:
      return 0;
  }
}

bool IsSelectionGrid(const void* form) {
  return siblings::FormGetStyleU(static_cast<siblings::Form*>(const_cast<void*>(form))) &
         siblings::kFormReadOnlyGrid;
}

// Returns whether a field's value was changed by the user: the program's own reasons have the lower numbers.
bool IsOfUser(const void* reason) { return reinterpret_cast<uint64_t>(reason) > kReasonFromBuffer; }

// Returns whether the kernel itself is moving to another record, as record actions and searches do. They have
// dealt with the user's changes before.
bool MovesByItself(uint32_t action) {
  return Program().record_writes > 0 || action == kActDirectSearch || action >= kActFirstMacro;
}

uint64_t AnswerBeforeRecordIsLeft(uint64_t answer) {
  if (HalfWrittenRecord::Exists()) return kProgrammerRefused;
  if (MovesByItself(PrgGetCurActionIdU())) return 0;
  // A report has asked before it began.
  const uint32_t action = PrgGetCurActionIdU();
  const bool has_asked = action == kActPrintReport || action == kActPrintCustomReport;
  return has_asked || PrgChkBeforeCardChgF(nullptr) == kSuccess ? answer : uint64_t{kProgrammerRefused};
}

void ReadRecordOfRow(uint64_t row) {
  if (SboxGetCurPosUl() != row) ReportAndBreak(kBadPosition, Place(Module::PRGMAIN, 1));
  if (SboxGetNbOfCardIdUl() == 0) return ReportAndBreak(kNotFound, Place(Module::PRGMAIN, 2));
  CardReadOnRecChgF();
}

}  // namespace

uint64_t PrgDefEventHandlerUl(uint32_t event, const void* object, const void* argument) {
  uint64_t answer = StandardAnswer(event, object, argument);
  if (PrgEventHandler handler = Program().event_handler)
    handler(event, const_cast<void*>(object), const_cast<void*>(argument), &answer);

  if (event == kEventFldAnswerChanged) {
    _FldS* field = static_cast<const _FldEventInfoS*>(object)->field;
    siblings::FormNoteNewValueV(field, IsOfUser(argument));
    if (IsOfUser(argument)) actions::NoteTyping(field);
  }
  // A text that is open in an editor window belongs to the row that is left.
  if (event == kEventBeforeRowChange && answer != kProgrammerRefused && FldCloseMemoF() != kSuccess)
    return kProgrammerRefused;
  if (event == kEventBeforeRowChange && IsSelectionGrid(object)) return AnswerBeforeRecordIsLeft(answer);
  if (event == kEventRowChanged && answer == 0 && IsSelectionGrid(object))
    ReadRecordOfRow(reinterpret_cast<uint64_t>(argument));
  return answer;
}

uint64_t PrgTriggerEventUl(uint32_t event, const void* object, const void* argument) {
  const bool with_interface = HasUserInterface();
  _PrgInstS* program = with_interface && !ProgramMainWindow() ? nullptr : CurrentProgram();
  if (!program) return 0;

  const uint32_t nesting = program->event_nesting;
  const siblings::TraceChannel* channel =
      siblings::SptExIsEventEnabledB(event) ? siblings::SptGetEventTraceH(event) : nullptr;
  const bool traced = siblings::TraceIsEnabled(channel);
  if (traced) siblings::TraceEventEntryV(channel, nesting, event, object, argument);

  const NestedEvent nested(*program);
  FieldsInUse* const lent = FieldsInUse::Lend();
  const uint64_t answer =
      (with_interface ? program->dispatch_handler : PrgDefEventHandlerUl)(event, object, argument);
  FieldsInUse::TakeBack(lent);
  if (traced) siblings::TraceEventExitV(channel, nesting, event, answer);
  return answer;
}

PrgEventHandler PrgRegisterEventHandlerP(PrgEventHandler handler) {
  _PrgInstS* program = CurrentProgram();
  return program ? std::exchange(program->event_handler, handler) : nullptr;
}

PrgDispatchHandler PrgChgDfltEvtHandlerP(PrgDispatchHandler handler) {
  _PrgInstS* program = CurrentProgram();
  return program ? std::exchange(program->dispatch_handler, handler ? handler : PrgDefEventHandlerUl)
                 : nullptr;
}
