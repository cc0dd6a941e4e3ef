// The record of a field, and what the sources of fields/ share about it.
//
//   one kernel block:   FieldHead | links, sizes, pointers | texts | db value | value
//
// A field stands in three lists: its group's, its module's and its data instance's.
//
// Events, handlers, messages and drawing may delete any field or group. Whoever goes on after one holds a
// FieldRef and asks it.
#pragma once

#include <atomic>
#include <cstddef>
#include <span>

#include "fields/definitions/slot.h"
#include "foundation/memory/live_records.h"
#include "siblings/trace.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/kxgrp.h"

struct _RegExpS;

inline constexpr uint32_t kMostFieldName = 30, kMostAtomName = 80, kMostValueSize = 32767;

// Where a field came from. Only those of the repository are written to a module's local file.
enum class Origin : uint8_t { kProgram = 0, kRepository = 'L', kFile = 'U' };

// The part that local files hold byte for byte.
struct FieldHead {
  uint16_t tag;
  Origin origin;
  uint8_t unused_1;
  char16_t name[kMostFieldName + 1];
  uint16_t unused_2;
  uint32_t position;
  char16_t table[kMostFieldName + 1], column[kMostFieldName + 1];
  char16_t join_atom[kMostAtomName + 1], property_name[kMostAtomName + 1];
  uint32_t type;
  uint32_t attributes;  // once the field is made, only SetAttributes changes them
  uint32_t prompt_x, prompt_y, value_x, value_y, prompt_colour, value_colour;
  uint32_t least_size, size, display_size, decimals;
  char16_t choice_atom[kMostAtomName + 1];
  uint16_t unused_3;
  uint32_t display_flags, control_type;
  uint32_t unused_4;
};
static_assert(sizeof(FieldHead) == 744 && offsetof(FieldHead, name) == 4 &&
              offsetof(FieldHead, position) == 68 && offsetof(FieldHead, table) == 72 &&
              offsetof(FieldHead, column) == 134 && offsetof(FieldHead, join_atom) == 196 &&
              offsetof(FieldHead, property_name) == 358 && offsetof(FieldHead, type) == 520 &&
              offsetof(FieldHead, least_size) == 552 && offsetof(FieldHead, choice_atom) == 568 &&
              offsetof(FieldHead, display_flags) == 732);

// The texts that a field owns. Those it was made with lie in its block, later ones in blocks of their own.
enum FieldText : uint8_t {
  kTitle1Text,
  kTitle2Text,
  kCheckDigitText,
  kPromptText,
  kDisplayMaskText,
  kInputMaskText,
  kChoicesText,
  kDefaultText,
  kHelpText,
  kChoiceSqlText,
  kJoinSqlText,
  kFieldTexts,
};

// How a field finds its default answer when it has neither SQL nor a text for it. One kernel block with its
// texts; all fields that nobody has given another share kBlankDefault.
struct _FldDefValS {
  uint32_t method;  // 1 the constant, 2 the value of the source field
  char16_t source[kMostFieldName + 1];
  const char16_t* constant;
  uint32_t step_operation;  // 0 none, 1 add, 2 subtract
  const char16_t* step_text;
  uint32_t step_unit;
};
inline constexpr _FldDefValS kBlankDefault = {1, u"", u" ", 0, u" ", 0};

struct FieldLinks {
  _FldS *next, *previous;
};

// Whether the row of the line holds the field's value.
enum class RowMark : uint8_t {
  kNone,     // no, it holds another one
  kFetched,  // unknown: the value came from some row, perhaps that of a join
  kSent,     // yes, but the statement may still be undone
  kInRow,
};

// What the database has of a field's value. Five events move it:
//
//   Load    a fetch has filled the db form. That is written back as it is, whatever the value leaves out
//   Write   the field has got another value
//   Type    the same, and a person has typed it. Whoever else writes another value ends that
//   Send    a statement has written the value into the row of the line
//   Settle  the row that was fetched is that of the line, or what was sent can't be undone any more
class StoredValue {
 public:
  void Load() {
    DropWhole();
    KeepDbForm();
    AwaitRow();
  }
  void Write() {
    keeps_db_form_ = false;
    LeaveRow();
    if (whole_) DropWhole();
  }
  void Type() { is_typed_or_written_ = true; }  // to be called after the value is written
  void Send() { mark_ = RowMark::kSent; }
  void Settle(RowMark former) {
    if (mark_ != former) return;
    mark_ = RowMark::kInRow;
    is_typed_or_written_ = former == RowMark::kSent;
  }

  // The next three are parts of these events, for a value that stays the same. The db form is that of the
  // value from now on:
  void KeepDbForm() { keeps_db_form_ = true; }
  // The row is being fetched, perhaps without this column:
  void AwaitRow() { Mark(RowMark::kFetched); }
  // The line has no such row, or its row is to get the value again:
  void LeaveRow() { Mark(RowMark::kNone); }

  RowMark mark() const { return mark_; }
  bool IsOfRow() const { return mark_ == RowMark::kSent || mark_ == RowMark::kInRow; }
  bool KeepsDbForm() const { return keeps_db_form_; }
  bool IsTyped() const { return is_typed_or_written_ && mark_ != RowMark::kInRow; }
  // Returns whether the column was read or written, for a value that its row holds. A SELECT may leave the
  // column out.
  bool IsKnown() const { return keeps_db_form_ || is_typed_or_written_; }

  // What the database holds where the kept db form is only a part of it; or null. See WholeOf.
  const struct WholeDbValue* whole() const { return whole_; }
  void AdoptWhole(WholeDbValue* block);
  void DropWhole();

  // All of this but `whole` goes as bits into the state of a packed line.
  static constexpr uint32_t kPackedDbForm = 0x80000000, kPacked = 0x9C000000;
  uint32_t Packed() const {
    return (keeps_db_form_ ? kPackedDbForm : 0) | static_cast<uint32_t>(mark_) << kMarkShift |
           (is_typed_or_written_ ? kPackedTyped : 0);
  }
  void Unpack(uint32_t state) {
    keeps_db_form_ = state & kPackedDbForm;
    mark_ = static_cast<RowMark>(state >> kMarkShift & 3);
    is_typed_or_written_ = state & kPackedTyped;
  }

 private:
  static constexpr uint32_t kMarkShift = 27, kPackedTyped = 0x04000000;

  void Mark(RowMark mark) {
    mark_ = mark;
    is_typed_or_written_ = false;
  }

  bool keeps_db_form_;
  bool is_typed_or_written_;  // typed by a person; or written by a statement, if the row holds the value
  RowMark mark_;
  WholeDbValue* whole_;
};

struct _FldS : FieldHead {
  static constexpr uint16_t kTag = 266;

  FieldLinks in_instance, in_module;
  _ModuleS* module;
  KXGrp* group;  // null, as `member` is, when the group has been deleted
  KXGrpObj* member;
  uint32_t unique_id;

  uint32_t state;                // _FldValStateE
  uint32_t value_size, db_size;  // in units of their slots
  // The screen form, followed by the db form. Each has one more unit that is 0, and holds bytes where the
  // type says so.
  const char16_t* value;
  char16_t* db_value;
  StoredValue stored;

  const char16_t* texts[kFieldTexts];  // null where there is none; changed through ReplaceText
  uint16_t inline_texts;               // bit n: text n lies in the field's block
  bool value_is_inline;
  bool join_sql_is_built;  // from the group's spicing, and stale when that changes
  bool join_is_checked;    // it has been checked whether the fields that the join names exist
  bool has_given_choices;  // the choices are a caller's, and are not read again
  uint32_t user_settings;  // _FldUserSettingE
  uint32_t former_look;    // 0, or the hash of a text that a former mask or former flags may have made
  const _FldDefValS* default_answer;  // or null

  Bcd *minimum, *maximum;
  _RegExpS* input_expression;

  uint32_t control_bound, control_property;
  _CtlS* first_control;
  _CtlInstS* first_control_instance;
  void* wrappers[3];
  _ListHeaderS attribute_list;

  const FieldType& Type() const { return TypeOf(type); }
  bool Has(uint32_t any_of_attributes) const { return attributes & any_of_attributes; }
  SlotView Value() const { return {value, value_size, Type().ValueContent()}; }
  // Returns the slot for another value. Read what is needed of the former one first.
  Slot NewValue() {
    stored.Write();
    return SameValue();
  }
  // Returns the slot to show the same value in another way.
  Slot SameValue() { return {const_cast<char16_t*>(value), value_size, Type().ValueContent()}; }
  Slot DbValue() const { return {db_value, db_size, Type().db_content}; }
  std::u16string_view Text(FieldText which) const { return TextOrEmpty(texts[which]); }
  const char16_t* PropertyName() const { return property_name[0] ? property_name : name; }
  const char16_t* GroupName() const { return group ? group->GetNamePsz() : u""; }
  _GrpInstS* ActiveInstance() const { return group ? group->GetActiveGInstH() : nullptr; }
  _FldS* NextInGroup() const { return group ? group->GetNextFldH(member) : nullptr; }
};

inline bool IsField(const void* handle) { return HasTag<_FldS, uint16_t>(handle, &_FldS::tag, _FldS::kTag); }

// Grows whenever fields are deleted, in any data instance. While it stays the same, a field that was alive
// still is.
extern __attribute__((visibility("hidden"))) std::atomic<uint64_t> field_departures;

// A quick Ref: as long as no field at all has been deleted, it need not look at its own.
class FieldRef {
 public:
  FieldRef() = default;
  explicit FieldRef(_FldS* living_or_null) : field_(living_or_null) {}
  _FldS* Get() const {
    return departures_ == field_departures.load(std::memory_order_relaxed) ? field_.Unchecked() : LookUp();
  }
  explicit operator bool() const { return Get(); }
  bool Is(const _FldS& living) const { return field_.Is(living); }

 private:
  _FldS* LookUp() const;

  Ref<_FldS> field_;
  uint64_t departures_ = field_departures.load(std::memory_order_relaxed);
};

// Returns a name as look-ups take it: cut to its greatest length, and without trailing blanks.
inline std::u16string_view NameOf(const char16_t* text, uint32_t most = kMostFieldName) {
  return text ? TrimRight({text, platform::wcsnlen(text, most)}) : std::u16string_view();
}

// ---- The fields of a data instance

// A value that is being edited in an editor window.
struct MemoEditing {
  struct _VsEdtS* editor = nullptr;
  FieldRef field;
  _VsScrnS* screen = nullptr;       // belongs to the editor, and is deleted with it
  _VsScrnS* form_screen = nullptr;  // where the field is shown, or null
  uint32_t fetched = 0;             // how many characters of the value have been fetched
};

struct _FldTaskS {
  _ListHeaderS fields;
  uint32_t last_unique_id = 0;
  Origin origin = Origin::kProgram;  // of the fields that are made now
  uint32_t answer_changed_depth = 0;
  FldDisplayHandler display_handler = nullptr;
  FldErrorHandler error_handler = nullptr;
  MemoEditing memo;
  siblings::TraceChannel* dirty_channel = nullptr;
};
_FldTaskS* FieldTask();  // null without a data instance

// Gives the fields that are made in its scope an origin.
class OriginScope {
 public:
  explicit OriginScope(Origin origin) { Set(origin); }
  ~OriginScope() { Set(Origin::kProgram); }
  OriginScope(const OriginScope&) = delete;

 private:
  static void Set(Origin origin) {
    if (_FldTaskS* task = FieldTask()) task->origin = origin;
  }
};

// ---- Making and changing

// All that a field is made from. The head's tag and origin are not read.
struct FieldDefinition : FieldHead {
  FieldDefinition() : FieldHead() {}
  explicit FieldDefinition(const FieldHead& head) : FieldHead(head) {}

  _ModuleS* module = nullptr;
  KXGrp* group = nullptr;
  Bcd *minimum = nullptr, *maximum = nullptr;
  std::u16string_view texts[kChoiceSqlText];
};
// Makes a field as FldAllocFldF does, but deletes the minimum and the maximum after every failure.
ResultCode MakeField(const FieldDefinition& definition, _FldS** field);

// Changes the attributes, and the counts that the group keeps of some of them.
void SetAttributes(_FldS& field, uint32_t attributes);

// Gives the field a copy of the text, which may be its own. Returns kOutOfMemory without memory; the old one
// stays then.
ResultCode ReplaceText(_FldS& field, FieldText which, std::u16string_view text);
// Does the same, but null leaves the field without that text, and missing memory is shown to the user.
ResultCode ReplaceOrDropText(_FldS& field, FieldText which, const char16_t* text);
// Makes a kernel block the field's text, which then belongs to the field. Null leaves it without one.
void AdoptText(_FldS& field, FieldText which, char16_t* block);
// Gives a value of text more room, in a block of its own. Returns kOutOfMemory without memory.
ResultCode GrowValue(_FldS& field, uint32_t size);
void CompileInputMask(_FldS& field);
// Returns kNotFound when the field has no default answer.
ResultCode DeleteDefaultAnswer(_FldS& field);

// ---- The state of a value: what each event takes away and adds

struct Transition {
  uint32_t removed, added;
};
inline constexpr uint32_t kBothChanged = kValChanged | kValChangedToo;
// Set beside kValChanged when a default answer or a join has put the value in. Such a value is saved with the
// others, but nobody would miss it. Streams and files do not hold it.
inline constexpr uint32_t kValProposed = 0x2000;
inline constexpr Transition kEntered = {kValValid, kValSet | kBothChanged | kValTypedOrLoaded};
inline constexpr Transition kMarkedUnchanged = {kBothChanged, 0};
inline constexpr Transition kLoaded = {kBothChanged, kValSet | kValValid | kValTypedOrLoaded};
inline constexpr Transition kLoadedAsChanged = {kValValid, kValSet | kBothChanged};
inline constexpr Transition kAsJustRead = {kBothChanged, kValValid | kValDbValid | kValTypedOrLoaded};
inline constexpr Transition kCleared = {kValSet | kValValid | kValTypedOrLoaded, kBothChanged};
inline constexpr Transition kOfNewLine = {kValSet | kValValid | kBothChanged | kValTypedOrLoaded, 0};
inline constexpr Transition kStamped = {0, kValSet | kValValid | kBothChanged};
inline constexpr Transition kDefaultPutIn = {kValValid | kValTypedOrLoaded, kValSet | kBothChanged};
inline constexpr Transition kNoDefaultFound = {kValTypedOrLoaded, kValSet};

inline void Apply(_FldS& field, Transition transition) {
  if ((transition.removed | transition.added) & kValChanged) transition.removed |= kValProposed;
  field.state = (field.state & ~transition.removed) | transition.added;
  if (transition.added & kValChanged) field.stored.LeaveRow();
}

// Marks a value that a person has typed or chosen just now.
inline void ApplyTyped(_FldS& field) {
  Apply(field, kEntered);
  field.stored.Type();
}

inline bool IsChangedByUser(const _FldS& field) {
  return (field.state & (kValChanged | kValProposed)) == kValChanged;
}
// Notes that nobody has typed the changed value.
inline void MarkProposed(_FldS& field) {
  if (field.state & kValChanged) field.state |= kValProposed;
}

// Returns 0 for a number that is no user flag.
constexpr uint32_t BitOfUserFlag(uint32_t flag) { return flag >= 1 && flag <= 9 ? 0x10u << (flag - 1) : 0; }

// Returns whether a displayed text holds nothing but blanks and the literals, of both kinds, of a format mask
// (or null).
bool IsBlankUnderMask(std::u16string_view text, const char16_t* mask);
// Returns whether a value in screen form is blank. It may be the field's own or that of another line.
bool IsBlankValue(const _FldS& field, const SlotView& value);

// ---- The db form that a field keeps

// What the database holds where the kept db form is only a part of it (zqkrnl/fldcut.h). Empty: unknown.
struct WholeDbValue {
  uint32_t size;
  uint32_t db_form;  // a hash of the one it belongs to: hosts fetch into that buffer without a word
  const uint8_t* data() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
void KeepWhole(_FldS& field, std::span<const uint8_t> bytes);  // the field has the db form already
// Takes the whole value from a document, and makes the db form from it. Returns false when the bytes are no
// value of the field.
bool LoadWhole(_FldS& field, std::span<const uint8_t> bytes);
const WholeDbValue* WholeOf(const _FldS& field);  // or null

// This bit in the state of a packed line or a stream says that the whole value follows, of which the forms
// are only a part.
inline constexpr uint32_t kWholeFollows = 0x40000000;

// Streams and XML may hold kNoState in place of a state. The value then counts as entered.
inline constexpr uint32_t kNoState = 0xFFFFFFFF;
inline void TakeStoredState(_FldS& field, uint32_t state) {
  constexpr uint32_t kNoneOfIt = StoredValue::kPacked | kWholeFollows;
  Apply(field, state == kNoState ? kEntered : Transition{~0u, state & ~kNoneOfIt});
}

// Prepares a field for a line that holds screen forms only. A db form that could not be made from these is
// kept as if it had been cut. This converts, and so may show a message.
void KeepHiddenDbForm(_FldS& field);

// ---- Events

// Returns the object of a field's event: the field, and its field instance in the group instance, which may
// be null.
_FldEventInfoS EventPair(_FldS& field, _GrpInstS* instance);
// Raises an event of the field in the active instance of its group.
uint64_t RaiseFieldEvent(uint32_t event, _FldS& field, const void* argument = nullptr);
inline const void* AsArgument(uint64_t number) { return reinterpret_cast<const void*>(number); }
// Raises kEventFldAnswerChanged. Handlers that change the field again and again are stopped with a message.
void RaiseAnswerChanged(_FldS& field, uint32_t reason);
