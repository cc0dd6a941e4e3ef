// The line that the fields of a group hold, in a buffer or a stream. Both have one form, for each field:
//
//   u32 length, value | u32 length, db value | u32 state
//
// The first two are there when they are asked for. Lengths count the units of the slot: a text stands without
// its trailing blanks, packets and raw data stand whole. Nothing is aligned, and nothing names a field.
//
// Where these are only a part of what the database holds, the whole is added: u32 length, bytes. In a buffer
// it follows the state. In a stream it stands after the last field, so that others who read streams find each
// field in its place; streams of former versions have it after the state, too.
//
// A buffer with both forms tells in the state whether the field keeps the db form. Streams become files and
// hold no such bit: there an unchanged value keeps the db form that it shows.
#include <bit>
#include <optional>
#include <utility>

#include "environment/streams/counted_bytes.h"
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/kxstream.h"

static_assert(std::endian::native == std::endian::little, "numbers and texts are copied as they lie");

namespace {

constexpr uint32_t kNotWritten = Place(Module::KXGrp, 40), kValueTooLong = Place(Module::KXGrp, 41);

// A buffer with the operations of a stream. Without memory it only counts.
struct BufferWriter {
  ResultCode WriteF(const void* data, uint32_t size) {
    if (bytes) memcpy(bytes + position, data, size);
    position += size;
    return kSuccess;
  }

  uint8_t* bytes;
  uint32_t position = 0;
};

struct BufferReader {
  ResultCode SkipF(uint32_t count) {
    if (count > size - position) return kNotFound;
    position += count;
    return kSuccess;
  }
  ResultCode ReadF(void* data, uint32_t count) {
    if (ResultCode result = SkipF(count)) return result;
    memcpy(data, bytes + position - count, count);
    return kSuccess;
  }
  ResultCode ReadCounted(std::span<const uint8_t>& data) {
    uint32_t count;
    ResultCode result = ReadF(&count, sizeof count);
    if (!result) result = SkipF(count);
    if (!result) data = {bytes + position - count, count};
    return result;
  }

  const uint8_t* bytes;
  uint32_t size, position = 0;
};

// Runs what may raise events. Returns kBadHandle when the group has gained or lost fields meanwhile, since
// the rest of the line would not match them.
template <class Call>
ResultCode CallOut(_FldS& field, Call call) {
  const FieldRef living(&field);
  const KXGrp* group = field.group;
  const uint32_t count = group->GetNbOfFldU();
  call();
  return living && field.group == group && group->GetNbOfFldU() == count ? kSuccess : kBadHandle;
}

// ---- Writing

template <class Writer>
ResultCode WriteSlot(Writer& writer, const SlotView& slot) {
  const auto length = static_cast<uint32_t>(slot.content == Content::kText ? slot.Text().size() : slot.width);
  if (ResultCode result = writer.WriteF(&length, sizeof length)) return result;
  return length > 0 ? writer.WriteF(slot.data, length * slot.UnitSize()) : kSuccess;
}

// Returns whether the db form is that of an unchanged value. The reader of a stream keeps it then, if the
// screen form is what it loads as.
bool IsUnchanged(uint32_t state) { return (state & (kValDbValid | kValChanged)) == kValDbValid; }

// Returns whether a value needs its list or its mask to be understood, which may be another one when its line
// is saved.
bool MayLoseItsMeaning(const _FldS& field) {
  return field.type == kFldFormattedString || field.Type().Is(kKindChoice);
}

// This bit in the state of a stream says that the whole value stands after the last field.
constexpr uint32_t kWholeBehindFields = 0x10000000;
// This bit in the state of a stream with both forms says that the db form tells all that the screen form
// tells. Numbers and moments look different under another locale, and a reader there takes them from the db
// form.
constexpr uint32_t kDbFormSaysAll = 0x20000000;

ResultCode WriteBesideScreenForm(KXStream& stream, const _FldS& field, bool& says_all) {
  says_all = field.Type().Is(kKindMasked | kKindDate | kKindTime) && !field.Value().IsBlank();
  const bool is_stale = !field.stored.KeepsDbForm() && (says_all || IsUnchanged(field.state));
  if (!is_stale || field.type == kFldRaw) return WriteSlot(stream, field.DbValue());
  WorkText room(field.db_size);
  const Slot db = {room.data(), field.db_size, field.Type().db_content};
  says_all &= ScreenToDb(FormatOf(field), field.Value(), db) == kSuccess;
  return WriteSlot(stream, db);
}

// Returns the length of the whole value, and the value.
std::string BytesOf(const WholeDbValue& whole) {
  std::string bytes(reinterpret_cast<const char*>(&whole.size), sizeof whole.size);
  return bytes.append(reinterpret_cast<const char*>(whole.data()), whole.size);
}

// Returns the state to write. When states are not asked for, only a value of which the forms are a part gets
// one, and counts as entered.
uint32_t StateInStream(const _FldS& field, bool states, bool has_rest) {
  if (states) return field.state & ~kValProposed;
  return has_rest ? (field.state & ~kEntered.removed) | kEntered.added : kNoState;
}

template <class Writer>
ResultCode WriteLine(const KXGrp& group, Writer& writer, bool values, bool db_values, bool states) {
  constexpr bool kInMemory = std::is_same_v<Writer, BufferWriter>;
  std::string wholes;
  const auto write_wholes = [&] {
    const std::string bytes = std::exchange(wholes, {});
    return bytes.empty() ? kSuccess : writer.WriteF(bytes.data(), static_cast<uint32_t>(bytes.size()));
  };
  for (_FldS& field : FieldsOf(&group)) {
    ResultCode result = kSuccess;
    if (!values && db_values) result = CallOut(field, [&] { FldCnvValToDbValF(&field); });
    if (kInMemory && values && db_values && MayLoseItsMeaning(field))
      result = CallOut(field, [&] { KeepMeaning(field); });
    if (!kInMemory && !db_values) result = CallOut(field, [&] { KeepHiddenDbForm(field); });
    if (!result && values) result = WriteSlot(writer, field.Value());
    bool db_form_says_all = false;
    if constexpr (!kInMemory) {
      if (!result && values && db_values && states)
        result = WriteBesideScreenForm(writer, field, db_form_says_all);
    }
    if (!result && db_values && (kInMemory || !values || !states))
      result = WriteSlot(writer, field.DbValue());
    if (result) return result;

    uint32_t state = field.state;
    const WholeDbValue* whole = WholeOf(field);
    if constexpr (kInMemory) {
      state |= field.stored.Packed();
      if (!whole && !(values && db_values)) state &= ~StoredValue::kPackedDbForm;
    } else {
      state = StateInStream(field, states, whole);
      if (db_form_says_all) state |= kDbFormSaysAll;
    }
    if (whole) {
      state |= kInMemory ? kWholeFollows : kWholeBehindFields;
      wholes += BytesOf(*whole);
    }
    result = writer.WriteF(&state, sizeof state);
    if (!result && kInMemory && whole) result = write_wholes();
    if (result) return result;
  }
  return write_wholes();
}

// ---- Reading

// Returns the slot at another address, which is null to skip its value.
Slot At(void* data, Slot slot) { return {data, slot.width, slot.content}; }

enum class Ending { kPadded, kPaddedAndTerminated, kTerminated };

template <class Reader>
ResultCode ReadSlot(Reader& reader, const Slot& slot, Ending ending) {
  uint32_t length;
  if (ResultCode result = reader.ReadF(&length, sizeof length)) return result;
  const uint64_t bytes = uint64_t{length} * slot.UnitSize();
  if (length > slot.width) [[unlikely]] {
    ReportAndBreak(kValueTooLong, u"Size=%u", {static_cast<uint32_t>(bytes)});
    return kAlreadyShown;
  }
  if (length > 0) {
    const auto count = static_cast<uint32_t>(bytes);
    if (ResultCode result = slot.data ? reader.ReadF(slot.data, count) : reader.SkipF(count)) return result;
  }
  if (!slot.data) return kSuccess;

  const bool is_text = slot.content == Content::kText;
  if (!is_text || ending != Ending::kTerminated) slot.Clear(length);
  if (is_text && ending != Ending::kPadded)
    slot.Characters()[ending == Ending::kTerminated ? length : slot.width] = 0;
  return kSuccess;
}

// Prepares the field for a value of another line.
void LeaveLine(_FldS& field) {
  field.stored.Write();
  if (field.type == kFldRaw)
    field.DbValue().Clear(field.value_size);  // no conversion would replace this part
}

// Returns whether the field may keep the db form that was read with an unchanged value. It may if that shows
// as the value, and if the value is a code that the present list lacks, which says nothing itself.
bool StandsForDbForm(const _FldS& field) {
  if (ShowsDbForm(field)) return true;
  WorkText value(field.db_size);
  return field.Type().Is(kKindChoice) &&
         ScreenToDb(FormatOf(field), field.Value(), value.AsSlot()) != kSuccess;
}

ResultCode DeriveValue(_FldS& field) {
  field.state |= kValDbValid;
  return CallOut(field, [&] { FldCnvDbValToValF(&field, false); });
}

// Gives the field what a stream says beside the forms: the state, and what the database holds where the forms
// are only a part of that.
ResultCode TakeRead(_FldS& field, uint32_t state, const std::optional<std::vector<uint8_t>>& whole,
                    bool into_field, bool both_forms) {
  const bool db_form_says_all = state != kNoState && state & kDbFormSaysAll;
  if (db_form_says_all) state &= ~kDbFormSaysAll;
  TakeStoredState(field, state);
  if (!into_field) return kSuccess;
  if (whole && !LoadWhole(field, *whole)) return kBadParameter;
  if (both_forms && db_form_says_all) {
    ShowAsUnderThisLocale(field);
  } else if (both_forms && !whole && IsUnchanged(state) && StandsForDbForm(field)) {
    field.stored.KeepDbForm();
  }
  return kSuccess;
}

ResultCode AnnounceRead(_FldS& field) {
  return CallOut(field, [&] { RaiseAnswerChanged(field, kReasonFromBuffer); });
}

}  // namespace

// ---- Buffers

ResultCode KXGrp::SaveToBufF(void* buffer, bool values, bool db_values, uint32_t* size) {
  BufferWriter writer = {static_cast<uint8_t*>(buffer)};
  const ResultCode result = WriteLine(*this, writer, values, db_values, true);
  if (size) *size = writer.position;
  return result;
}

bool KXGrp::FindFldb(uint32_t count, _FldS* const* fields, const _FldS* field, int32_t* index) {
  const auto found = static_cast<uint32_t>(std::find(fields, fields + count, field) - fields);
  *index = found < count ? static_cast<int32_t>(found) : -1;
  return found < count;
}

uint32_t KXGrp::ReadFromBufU(const void* buffer, bool values, bool db_values, uint32_t count,
                             _FldS* const* fields, char16_t* const* value_buffers, uint32_t* states,
                             bool with_events, bool pad, uint32_t size) {
  if (!buffer) return 0;
  BufferReader reader = {static_cast<const uint8_t*>(buffer), size};
  const Ending ending = pad ? Ending::kPaddedAndTerminated : Ending::kTerminated;
  int32_t index = -1;
  for (_FldS& field : FieldsOf(this)) {
    ++index;
    const bool taken = !fields || FindFldb(count, fields, &field, &index);
    const bool into_field = taken && !value_buffers;
    char16_t* value = into_field ? field.SameValue().Characters() : taken ? value_buffers[index] : nullptr;
    if (into_field && (values || db_values)) LeaveLine(field);
    if (values && ReadSlot(reader, At(value, field.SameValue()), ending)) return 0;
    if (db_values && ReadSlot(reader, At(into_field ? field.db_value : nullptr, field.DbValue()), ending))
      return 0;
    if (db_values && !values && into_field && DeriveValue(field)) return 0;

    uint32_t state;
    if (reader.ReadF(&state, sizeof state)) return 0;
    std::span<const uint8_t> whole;
    const bool is_cut = state & kWholeFollows;
    if (is_cut && reader.ReadCounted(whole)) return 0;
    if (into_field && (values || db_values)) {
      field.stored.Unpack(state);
      if (!values) field.stored.KeepDbForm();
    }
    state &= ~(kWholeFollows | StoredValue::kPacked);
    if (into_field && is_cut && (db_values || !LoadWhole(field, whole))) KeepWhole(field, whole);
    if (into_field) field.state = state;
    if (into_field && field.former_look) NoteLook(field);
    if (taken && states) states[index] = state;
    if (taken && with_events && AnnounceRead(field)) return 0;
  }
  return reader.position;
}

// ---- Streams

ResultCode KXGrp::SaveToStreamF(KXStream* stream, bool values, bool db_values, bool states) {
  if (!stream) return kBadParameter;
  const ResultCode result = WriteLine(*this, *stream, values, db_values, states);
  Expect(result, kNotWritten);
  return result;
}

ResultCode KXGrp::ReadFromStreamF(KXStream* stream, bool values, bool db_values, _FldS* only_field,
                                  void* value_buffer, bool with_events) {
  if (!stream || (value_buffer && (!only_field || (values && db_values)))) return kBadParameter;
  struct Read {
    FieldRef field;
    uint32_t state;
    std::optional<std::vector<uint8_t>> whole = {};
  };
  std::vector<Read> line;
  const auto read_whole_of = [&](Read& read, uint32_t bit) {
    const bool has_whole = read.state != kNoState && read.state & bit;
    return has_whole ? ReadCountedBytes(*stream, read.whole.emplace()) : kSuccess;
  };
  for (_FldS& field : FieldsOf(this)) {
    const bool taken = !only_field || only_field == &field, into_field = taken && !value_buffer;
    if (into_field && (values || db_values)) LeaveLine(field);
    const auto read = [&](const Slot& own) {
      return ReadSlot(*stream,
                      At(!taken         ? nullptr
                         : value_buffer ? value_buffer
                                        : own.data,
                         own),
                      Ending::kPadded);
    };
    uint32_t state;
    Slot value = field.SameValue();
    if (!taken) value.width = INT32_MAX;  // passed over, however long
    ResultCode result = values ? read(value) : kSuccess;
    if (!result && db_values) result = read(field.DbValue());
    if (!result && db_values && !values && into_field) result = DeriveValue(field);
    if (!result) result = stream->ReadF(&state, sizeof state);
    if (!result)
      result = read_whole_of(line.emplace_back(FieldRef(taken ? &field : nullptr), state), kWholeFollows);
    if (result) return result;
  }
  for (Read& read : line) {
    if (ResultCode result = read_whole_of(read, kWholeBehindFields)) return result;
  }
  for (const Read& read : line) {
    if (!read.field) continue;
    _FldS& field = *read.field.Get();
    if (ResultCode result = TakeRead(field, read.state, read.whole, !value_buffer, values && db_values))
      return result;
    if (ResultCode result = with_events ? AnnounceRead(field) : kSuccess) return result;
  }
  return kSuccess;
}
