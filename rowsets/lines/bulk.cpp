// Loads many lines from arrays, and copies lines to arrays.
#include <deque>

#include "fields/values/value.h"
#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/mem.h"

// A loading of many lines. It is a kernel block, and so is all that the records of this file own: one that is
// never ended leaves nothing behind.
struct _GinstBulkLoadS {
  static constexpr uint16_t kTag = 8664;

  uint16_t tag;
  InstanceRef instance;
  _CardDefS* card;  // whose count of bulk loads it has raised
  // Taken once when loading starts and used for each line after it, so what scripts ask for later
  // does not change a running load.
  uint32_t events;
  // ReturnToFirstLine compares this with the count at the end, to tell whether lines have come or
  // gone.
  uint32_t lines_at_start;
  HeldLine line_at_start;
  uint64_t loaded_line;  // the bookmark of the last one, until it is saved; or 0
  uint32_t field_count;  // their widths follow the record

  // The widths lie right behind the record, in the same block. A plain copy of the record does not
  // carry them, so this must not be called on the copy that GinstBulkEndLoadingF makes.
  uint32_t* Widths() { return reinterpret_cast<uint32_t*>(this + 1); }
};

// A descriptor's layout is fixed, with 8-byte pointers: field_count at 16 is padded to 24, and the
// three array pointers fill 24 to 48.
static_assert(sizeof(_GinstBulkCopyS) == 48 && offsetof(_GinstBulkCopyS, instance) == 8 &&
              offsetof(_GinstBulkCopyS, field_count) == 16 && offsetof(_GinstBulkCopyS, values) == 24 &&
              offsetof(_GinstBulkCopyS, widths) == 32 && offsetof(_GinstBulkCopyS, value_states) == 40);

namespace {

constexpr uint32_t kNotFreed = Place(Module::GINST, 100);
constexpr uint32_t kMomentWidth = 19;

// Counts characters without the closing zero. A date or time field gets at least 19 whatever its
// db_size: with a value_size of 10 it has width 19, while another field with value_size 10 and
// db_size 12 has 12.
uint32_t WidthOf(const _FldS& field) {
  const bool is_moment = field.Type().Is(kKindDate | kKindTime);
  return std::max(field.value_size, is_moment ? kMomentWidth : field.db_size);
}

// Needs room for one entry per field of the group. CheckWidths walks the fields in the same order,
// so the entries match by position.
void NoteWidths(const KXGrp& group, uint32_t* widths) {
  for (const _FldS& field : FieldsOf(&group)) *widths++ = WidthOf(field);
}

// The buffers were sized by the widths noted at the start, so a group whose fields have changed
// since is refused, whether a field grew or shrank. The count is compared first, which keeps the
// walk within the noted widths.
ResultCode CheckWidths(const KXGrp& group, uint32_t count, const uint32_t* widths) {
  if (group.GetNbOfFldU() != count) return kOutOfBound;
  for (const _FldS& field : FieldsOf(&group)) {
    if (*widths++ != WidthOf(field)) return kOutOfBound;
  }
  return kSuccess;
}

// Returns whether a live record lies in a kernel block. One on a host's stack may be live, too, but the
// kernel must not free it.
template <class Record>
bool IsOwnRecord(Record* record) {
  return LiveOrNull<Record>(record) && MemCheckStatusF(record) == kSuccess;
}

// ---- Loading

// Saves the current line. The one that was loaded last is not tracked: its values are no edits, and its state
// is the given one.
ResultCode SaveCurrentLine(_GinstBulkLoadS& load, _GrpInstS& instance) {
  // A loaded_line of 0 means that nothing is pending, and must not match a current line whose
  // bookmark is 0.
  const bool is_loaded = load.loaded_line && load.loaded_line == CurrentBookmark(instance);
  // Cleared before the save, so the exemption holds once: a later save of the same line is tracked
  // like any other.
  load.loaded_line = 0;
  if (!is_loaded) return GinstSaveActiveLineF(&instance);
  return GinstExSaveLineF(&instance, instance.current_line, load.events & kRaiseFldValueToDb, false, false);
}

// Puts the given values into the fields. Returns the first failure of a value.
ResultCode FillFields(_GrpInstS& instance, bool raw, const char16_t* const* values, const uint32_t* states,
                      uint32_t events) {
  // Setting a value can run scripts, so the instance's hold on the fields is noted here and asked
  // for again before the conversion below.
  const FieldsInUse held(instance);
  const uint32_t count = instance.group->GetNbOfFldU();
  ForgetRow(*instance.group);
  ResultCode failure = kSuccess;
  uint32_t index = 0;
  WalkFields(*instance.group, 0, [&](_FldS& field) -> ResultCode {
    // Changing the value may end the field itself, so its state is written only while this
    // reference still holds.
    const FieldRef living(&field);
    // A null array, or a null entry in it, leaves what the field holds now and counts as a
    // success.
    const ResultCode result = values && values[index]
                                  ? FldChgValExF(nullptr, &field, values[index], true, kReasonCaller, raw)
                                  : kSuccess;
    // A failure does not stop the walk. If the second of five values fails, the other three are
    // still put in, and the second one's code is returned.
    if (!failure) failure = result;
    // Set after the value, so that the given state is the one that remains.
    if (states && living) field.state = states[index];
    // Ends the walk at the last field of the group: with three fields, index reaches 3 in the
    // third call, and kEndOfFile stops it there.
    return ++index < count ? kSuccess : kEndOfFile;
  });
  if (held.Resume() == kSuccess) FldGrpExCnvAllValToDbValF(instance.GroupName(), events, false);
  return failure;
}

// Returns the line that gets new values: the current one, or the one that was so at the start.
uint32_t LineToSet(const _GinstBulkLoadS& load, const _GrpInstS& list) {
  // The result is 0 if there is neither line, which LoadLineFromArrays refuses with kBadParameter.
  return list.current_line ? list.current_line : load.line_at_start.Number();
}

// Makes the values in the fields those of `line`, or of a new line for 0. A list is on line 0 until then.
ResultCode StoreAs(_GrpInstS& instance, uint32_t line, uint32_t state) {
  if (instance.IsHorizontal() && line == 0) return GinstExAppendLineF(&instance, state, kAppendWithChildren);
  if (ResultCode result = instance.IsHorizontal() ? rowsets::TakeFieldsAsLine(instance, line) : kSuccess)
    return result;
  return GinstExSetLineStateF(&instance, state, false, false);
}

// Saves the line that is current, takes the list off its lines, fills the fields there, and then
// stores them as a new or an existing line. A vertical instance has no lines to choose from, so
// adding and setting do the same to it.
ResultCode LoadLineFromArrays(_GinstBulkLoadS* load, bool add, bool raw, const char16_t* const* values,
                              const uint32_t* value_states, uint32_t state) {
  if (!LiveOrNull<_GinstBulkLoadS>(load)) return kBadHandle;
  // Scripts that run below may end the loading and free its record, so the reference and the
  // events are copied out first.
  const InstanceRef alive = load->instance;
  const uint32_t events = load->events;
  _GrpInstS* instance = alive.Get();
  if (!instance) return kBadHandle;
  if (ResultCode result = CheckWidths(*instance->group, load->field_count, load->Widths())) return result;
  const bool is_list = instance->IsHorizontal(), sets = is_list && !add;
  if (state > (is_list ? kLineDeleted : kLineChanged)) return kBadParameter;
  if (sets && LineToSet(*load, *instance) == 0) return kBadParameter;
  if (ResultCode result = Reselect(alive)) return result;
  // The fields are about to be overwritten, so the line they hold is stored first. If it came from
  // the arrays, this is where it is saved without tracking.
  if (ResultCode result = is_list && instance->current_line ? SaveCurrentLine(*load, *instance) : kSuccess)
    return result;
  if (ResultCode result = Reselect(alive)) return result;

  // Asked again, since the save above may have changed line numbers. It is 0 when a line is added.
  const uint32_t line = sets ? LineToSet(*load, *instance) : 0;
  if (ResultCode result =
          sets && line != instance->current_line ? rowsets::ReturnToLine(*instance, line) : kSuccess)
    return result;
  // Holds the line itself, not its number: filling the fields can run scripts that move lines, and
  // the number is asked for when the values are stored.
  const HeldLine target(*instance);
  if (is_list) rowsets::LeaveLine(*instance);
  const HeldLine loose(*instance);
  const ResultCode failure = FillFields(*instance, raw, values, value_states, events);
  if (ResultCode result = loose.Resume()) return result;
  if (ResultCode result = StoreAs(*instance, sets ? target.Number() : 0, state)) return result;
  // Scripts may have ended the loading meanwhile, so the record is checked again before it is
  // written to. The bookmark lets the next SaveCurrentLine know this line.
  if (alive && LiveOrNull<_GinstBulkLoadS>(load)) load->loaded_line = CurrentBookmark(*instance);
  // The line has been stored even if a value failed, so a failure here does not mean that no line
  // was added.
  return failure;
}

// Takes the record by value, because the caller has already freed the original when this runs.
ResultCode ReturnToFirstLine(_GinstBulkLoadS load) {
  if (ResultCode result = Reselect(load.instance)) return result;
  _GrpInstS* instance = load.instance.Get();
  if (instance->IsVertical() || instance->line_count == 0) return kSuccess;
  if (instance->current_line != 0) {
    if (ResultCode result = SaveCurrentLine(load, *instance)) return result;
    if (ResultCode result = Reselect(load.instance)) return result;
    rowsets::LeaveLine(*instance);
  }
  const uint32_t line = std::max(load.line_at_start.Number(), 1u);
  // With an unchanged number of lines the line is just read again. Otherwise it is selected in
  // full, with the line event, using the events noted at the start.
  if (instance->line_count == load.lines_at_start)
    return GinstExReadLineF(instance, line, load.events & kRaiseFldAnswerChanged, false);
  return GinstExSelLineF(instance, line, kSelectGivenEvents, load.events);
}

// ---- Copying

// What a descriptor owns beside its fixed layout. This lies after the texts, in the same block.
struct CopyExtras {
  InstanceRef instance;
  char16_t** ProgramValues() { return reinterpret_cast<char16_t**>(this + 1); }  // kernel blocks or null
};

// Each field takes 16 bytes, for a pointer, a width and a state, beside its text. For widths 10
// and 19 that is 48 + 32 + 31 * 2 = 142 bytes, rounded up to 144 if the extras are aligned to 8.
size_t PublicSize(size_t fields, size_t characters) {
  const size_t size = sizeof(_GinstBulkCopyS) + 16 * fields + characters * sizeof(char16_t);
  return (size + alignof(CopyExtras) - 1) / alignof(CopyExtras) * alignof(CopyExtras);
}

// Finds the extras by adding up the widths again, so the widths must be filled in before the first
// call and must stay as they are.
CopyExtras& ExtrasOf(_GinstBulkCopyS& copy) {
  size_t characters = 0;
  for (uint32_t i = 0; i < copy.field_count; ++i) characters += copy.widths[i] + 1;
  return *reinterpret_cast<CopyExtras*>(reinterpret_cast<uint8_t*>(&copy) +
                                        PublicSize(copy.field_count, characters));
}

void FreeProgramValues(_GinstBulkCopyS& copy) {
  // Each slot is emptied before its block is freed, so a second call finds nothing left to free.
  for (char16_t*& text : std::span(ExtrasOf(copy).ProgramValues(), copy.field_count)) {
    if (text) Expect(MemFreeF(std::exchange(text, nullptr)), kNotFreed);
  }
}

// A vertical instance has a single set of values, so the line number does not matter for it.
bool IsInFields(const _GrpInstS& instance, uint32_t line) {
  return instance.IsActive() && (instance.IsVertical() || line == instance.current_line);
}

ResultCode GinstReadLineToArrayF(_GrpInstS& instance, uint32_t line, _GinstBulkCopyS& copy) {
  const bool is_in_fields = IsInFields(instance, line);
  uint32_t index = 0;
  for (const _FldS& field : FieldsOf(instance.group)) {
    const SlotView value = field.Value();
    char16_t* text = copy.values[index];
    if (value.content == Content::kBytes) {
      // All width + 1 characters are zeroed first, since the bytes may be fewer than the buffer
      // holds and carry no end mark.
      std::fill_n(text, copy.widths[index] + 1, 0);
      if (is_in_fields) memcpy(text, value.data, value.width);
    } else if (is_in_fields) {
      // Copies at most the width and puts the zero behind it. With width 10, a text of 12
      // characters is cut to 10, and the zero goes to index 10, the last one of the buffer.
      text[value.Text().copy(text, copy.widths[index])] = 0;
    }
    copy.value_states[index++] = field.state;
  }
  if (is_in_fields) return kSuccess;
  return VinstLoadFldValF(instance.Storage(), instance.StoredLine(line), {}, copy.values, copy.value_states,
                          false);
}

ResultCode ConvertToProgramForm(_GrpInstS& instance, uint32_t line, _GinstBulkCopyS& copy,
                                char16_t** values) {
  // The fields' own values are put aside here while another line is read into them. A deque does
  // not move its elements as it grows, as a vector would.
  std::deque<OwnValueAside> own;
  LineHeader ignored;
  if (!IsInFields(instance, line)) {
    // Every field must be put aside before the read, which overwrites all of them.
    for (_FldS& field : FieldsOf(instance.group)) own.emplace_back(field);
    if (ResultCode result = VinstExReadLineF(instance.Storage(), instance.StoredLine(line), ignored, false))
      return result;
  }
  char16_t** owned = ExtrasOf(copy).ProgramValues();
  uint32_t index = 0;
  for (_FldS& field : FieldsOf(instance.group)) {
    bool allocated = false;
    if (ResultCode result = FldCnvTxtToPrgValF(&field, field.value, nullptr, 0, &values[index], &allocated))
      return result;
    // Allocated texts are noted in the descriptor at once, so those made before a later field
    // fails are still freed by FreeProgramValues.
    if (allocated) owned[index] = values[index];
    ++index;
  }
  return kSuccess;
}

}  // namespace

ResultCode GinstBulkStartLoadingF(_GrpInstS* instance, _GinstBulkLoadS** load) {
  if (load) *load = nullptr;
  if (!IsInstance(instance)) return kBadHandle;
  // Lists that do not keep deleted lines are refused.
  if (!load || !instance->Has(kGinstKeepsDeletedLines)) return kBadParameter;
  const InstanceRef alive(instance);
  const uint32_t events = ScriptEventMask();
  if (ResultCode result = Reselect(alive)) return result;
  if (ResultCode result = instance->current_line ? GinstExSaveLineF(instance, instance->current_line,
                                                                    events & kRaiseFldValueToDb, false, true)
                                                 : GinstSaveActiveLineF(instance))
    return result;
  if (ResultCode result = Reselect(alive)) return result;

  // Counted after the save, whose scripts could have changed things, so that the block fits the
  // widths written into it.
  const uint32_t fields = instance->group->GetNbOfFldU();
  void* block = MemAllocP(sizeof(_GinstBulkLoadS) + fields * sizeof(uint32_t));
  if (!block) return kOutOfMemory;
  _CardDefS* card = instance->card_group ? instance->card_group->card : nullptr;
  *load = new (block) _GinstBulkLoadS{_GinstBulkLoadS::kTag, alive, card,  events, instance->line_count,
                                      HeldLine(*instance),   0,     fields};
  NoteWidths(*instance->group, (*load)->Widths());
  // Raised once nothing can fail any more, so no error path has to lower the count again.
  if (card) CardDefBulkStartLoadingF(card);

  if (instance->IsVertical()) return kSuccess;
  rowsets::LeaveLine(*instance);
  const FieldsInUse blanked(*instance);
  FldGrpExClearAllValF(instance->GroupName(), events & kRaiseFldAnswerChanged, false);
  if (blanked.Resume() == kSuccess) FldGrpExCnvAllValToDbValF(instance->GroupName(), events, false);
  return kSuccess;
}

ResultCode GinstBulkEndLoadingF(_GinstBulkLoadS* load) {
  if (!IsOwnRecord(load)) return kBadHandle;
  const _GinstBulkLoadS ended = *load;
  // The tag is cleared and the block freed before the list goes back to its line, so scripts that
  // run then cannot use this loading any more.
  load->tag = 0;
  Expect(MemFreeF(load), kNotFreed);
  const ResultCode result = ReturnToFirstLine(ended);
  // The card's count is lowered even if the list could not go back to its line.
  if (ended.card) CardDefBulkEndLoadingF(ended.card);
  return result;
}

ResultCode GinstBulkAddLineF(_GinstBulkLoadS* load, bool raw, const char16_t* const* values,
                             const uint32_t* value_states, uint32_t state) {
  return LoadLineFromArrays(load, true, raw, values, value_states, state);
}

// The target is the current line, which after an add is the line just added, or else the line of
// the start.
ResultCode GinstBulkSetLineF(_GinstBulkLoadS* load, bool raw, const char16_t* const* values,
                             const uint32_t* value_states, uint32_t state) {
  return LoadLineFromArrays(load, false, raw, values, value_states, state);
}

ResultCode GinstBulkStartCopyLinesToArrayF(_GrpInstS* instance, _GinstBulkCopyS** descriptor) {
  if (descriptor) *descriptor = nullptr;
  if (!IsInstance(instance)) return kBadHandle;
  if (!descriptor) return kBadParameter;
  const uint32_t fields = instance->group->GetNbOfFldU();
  size_t characters = 0;
  for (const _FldS& field : FieldsOf(instance->group)) characters += WidthOf(field) + 1;
  // One block holds it all: descriptor, text pointers, widths, states, texts, extras, and the
  // slots for program values. The parts up to the texts run from wide to narrow elements, which
  // keeps each one aligned.
  auto* copy = static_cast<_GinstBulkCopyS*>(
      MemAllocP(PublicSize(fields, characters) + sizeof(CopyExtras) + fields * sizeof(char16_t*)));
  if (!copy) return kOutOfMemory;

  auto* values = reinterpret_cast<char16_t**>(copy + 1);
  auto* widths = reinterpret_cast<uint32_t*>(values + fields);
  *copy = {_GinstBulkCopyS::kTag, instance, fields, values, widths, widths + fields};
  NoteWidths(*instance->group, widths);
  auto* text = reinterpret_cast<char16_t*>(copy->value_states + fields);
  // Each text gets its width plus one character. With widths 10 and 19 the second text starts at
  // character 11, and the texts end at 31.
  for (uint32_t i = 0; i < fields; ++i) values[i] = std::exchange(text, text + widths[i] + 1);
  // Must come after the widths are noted, as ExtrasOf computes its place from them.
  new (&ExtrasOf(*copy)) CopyExtras{InstanceRef(instance)};
  *descriptor = copy;
  return kSuccess;
}

ResultCode GinstBulkEndCopyLinesToArrayF(_GinstBulkCopyS* copy) {
  if (!IsOwnRecord(copy)) return kBadHandle;
  // Done while the widths can still be read, since they tell where the slots lie.
  FreeProgramValues(*copy);
  copy->tag = 0;
  return MemFreeF(copy);
}

ResultCode GinstBulkCopyLineToArrayF(_GinstBulkCopyS* copy, uint32_t line, bool screen_form,
                                     char16_t** values, uint32_t* value_states, uint32_t* state,
                                     uint8_t* allowances) {
  _GrpInstS* instance = IsOwnRecord(copy) ? ExtrasOf(*copy).instance.Get() : nullptr;
  if (!instance) return kBadHandle;
  if (ResultCode result = CheckWidths(*instance->group, copy->field_count, copy->widths)) return result;
  if (line == 0) line = instance->current_line;
  if (instance->IsHorizontal() && !instance->HasLine(line)) return kBadParameter;

  // Program values handed out by the previous call end here, so a host must have finished with
  // them before it copies another line.
  FreeProgramValues(*copy);
  ResultCode result = GinstReadLineToArrayF(*instance, line, *copy);
  if (!result && value_states) std::copy_n(copy->value_states, copy->field_count, value_states);
  // Copies pointers, not texts. They point into the descriptor, and the next call overwrites what
  // they show.
  if (!result && values && screen_form) std::copy_n(copy->values, copy->field_count, values);
  if (!result && values && !screen_form) result = ConvertToProgramForm(*instance, line, *copy, values);
  // The allowances and the state are given even if reading the line has failed, but not if the
  // call was refused above.
  if (allowances)
    *allowances = instance->allowances & (kChangeAllowed | kChangeRefused | kDeleteAllowed | kDeleteRefused);
  if (state) *state = GinstGetThisLineStateU(instance, line);
  return result;
}
