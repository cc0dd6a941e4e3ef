// The binary form of documents. Numbers are little-endian, flags one byte, all others four.
//
//   line document       line
//   instance document   flag 1, signatures of its tree of card groups, body with children
//                       | flag 0, its own signature, body
//   card document       signatures of all card groups, flag [tree of the root], flag 0 [tree of the key copy]
//   tree                flag: with children, body
//
//   body of a record    changed since reset, state word, line
//   body of a list      lines, current line, deleted lines, changed since reset, state word, each line,
//                       each entry of the deleted-line list: its size, its compact line (fldline.h),
//                       [for each key field that holds only a part of its value: position, size, the whole]
//   line                [of a record whose key was edited: marker byte, values under the key of its row],
//                       marker byte, [of a list: state], values (KXGrp::SaveToStreamF),
//                       flag [for each slot: flag [body with children]]
#include "environment/streams/counted_bytes.h"
#include "rowsets/documents/documents.h"
#include "rowsets/sql/statements.h"
#include "siblings/database.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/kxstream.h"

using namespace rowsets;

namespace documents {

namespace {

constexpr uint32_t kNotWritten = Place(Module::ginstser, 10), kDamaged = Place(Module::ginstser, 11);
constexpr uint8_t kMarkerScreenValues = 16, kMarkerDbValues = 32;
constexpr uint8_t kUnderKeyOfRow = 64;  // added to the marker

// The forms of the values of an instance's lines.
struct Forms {
  Forms(const _GrpInstS& instance, const Settings& settings)
      : db(instance.Has(kGinstKeepsDbValues)), screen(!db || settings.screen_values) {}
  uint8_t Marker() const { return screen ? kMarkerScreenValues : kMarkerDbValues; }

  bool db, screen;
};

// ---- Writing

class BinaryWriter : public Writer {
 public:
  BinaryWriter(KXStream& stream, const Settings& settings) : Writer(settings), stream_(stream) {}

  using Writer::WriteCurrentLine;

  ResultCode WriteInstanceDocument(_GrpInstS& instance) {
    const bool with_children = settings_.with_children && instance.child_count > 0;
    PutFlag(with_children);
    with_children ? PutSignatures(instance.card_group) : Put(SignatureOf(instance));
    return failure_ ? failure_ : WriteInstance(instance, with_children, settings_.only_modified);
  }

  ResultCode WriteCard(_CardInstS& card) {
    const InstanceRef root(card.root), key_copy(card.key_copy);
    PutSignatures(card.definition->root);
    const bool has_root = (!settings_.only_modified || CardInstIsModifiedB(&card)) && root;
    PutFlag(has_root);
    if (ResultCode result = has_root ? WriteTree(*root.Get(), settings_.only_modified) : kSuccess)
      return result;
    const bool has_key_copy = has_root && key_copy;
    PutFlag(!has_key_copy);
    return has_key_copy ? WriteTree(*key_copy.Get(), false) : failure_;
  }

 private:
  // Writes bytes, unless something has failed before.
  void PutBytes(const void* bytes, uint32_t size) {
    if (failure_) return;
    failure_ = stream_.WriteF(bytes, size);
    Expect(failure_, kNotWritten);
  }
  void Put(uint32_t number) { PutBytes(&number, sizeof number); }
  void PutByte(uint8_t byte) { PutBytes(&byte, 1); }
  void PutFlag(bool flag) { PutByte(flag); }
  void PutFields(const _GrpInstS& instance) {
    const Forms forms(instance, settings_);
    if (!failure_)
      failure_ =
          instance.group->SaveToStreamF(&stream_, forms.screen, forms.db, settings_.Has(kDocValueStates));
  }
  void PutSignatures(_CardGrpS* top) {
    for (const _CardGrpS& card_group : cards::TreeOf(top)) Put(SignatureOf(card_group));
  }

  ResultCode WriteTree(_GrpInstS& instance, bool only_modified) {
    PutFlag(instance.child_count > 0);
    return failure_ ? failure_ : WriteInstance(instance, instance.child_count > 0, only_modified);
  }

  ResultCode BeginInstance(_GrpInstS& instance, const InstanceHeader& header) override {
    if (instance.IsHorizontal()) {
      for (uint32_t number : {header.line_count, header.current_line, header.deleted_lines}) Put(number);
    }
    Put(header.changed_since_reset);
    Put(header.state_word);
    return failure_;
  }

  ResultCode WriteValues(_GrpInstS& instance, uint32_t state, bool with_children) override {
    PutByte(Forms(instance, settings_).Marker());
    if (instance.IsHorizontal()) Put(settings_.Has(kDocLineStates) ? state : kLineInserted);
    PutFields(instance);
    PutFlag(with_children);
    return failure_;
  }

  ResultCode WriteValuesOfRow(_GrpInstS& record) override {
    PutByte(Forms(record, settings_).Marker() | kUnderKeyOfRow);
    PutFields(record);
    return failure_;
  }

  ResultCode BeginChild(bool is_present) override {
    PutFlag(is_present);
    return failure_;
  }

  ResultCode WriteDeletedLines(_GrpInstS& list) override {
    if (!settings_.Has(kDocInstanceState)) return kSuccess;
    const siblings::DsetHandle entries = DeletedLinesOf(list);
    for (uint32_t index = CountDeletedRows(list); !failure_ && index < list.deleted_lines; ++index) {
      void* entry;
      if (ResultCode result = siblings::DsetFindElemF(entries, index, 0, &entry, nullptr)) return result;
      const uint32_t size = siblings::DsetGetElemSizeU(entries, index);
      const std::span<const LineKey::Whole> wholes = WholesOfDeletedKey(list, index + 1);
      uint32_t whole_size = 0;
      for (const LineKey::Whole& whole : wholes)
        whole_size += static_cast<uint32_t>(2 * sizeof(uint32_t) + whole.bytes.size());
      Put(size + whole_size);
      PutBytes(entry, size);
      for (const LineKey::Whole& whole : wholes) {
        Put(PositionOf(*list.group, whole.unique_id));
        Put(static_cast<uint32_t>(whole.bytes.size()));
        PutBytes(whole.bytes.data(), static_cast<uint32_t>(whole.bytes.size()));
      }
    }
    return failure_;
  }

  static uint32_t PositionOf(const KXGrp& group, uint32_t unique_id) {
    uint32_t position = 0;
    for (const _FldS& field : FieldsOf(&group)) {
      if (field.unique_id == unique_id) break;
      ++position;
    }
    return position;
  }

  ResultCode EndInstance() override { return failure_; }

  KXStream& stream_;
  ResultCode failure_ = kSuccess;
};

// ---- Reading

ResultCode Damaged(uint32_t number) {
  ReportAndBreak(kDamaged, u"Value=%u", {number});
  return kAlreadyShown;
}

ResultCode EarlyEndAsDamage(ResultCode result) { return result == kNotFound ? kBadParameter : result; }

// Returns whether an entry holds a count and a value for each field, then whole values of key fields, and
// nothing else. `wholes` gets the whole values.
bool IsDeletedLine(const KXGrp& group, std::span<const uint8_t> entry, std::vector<LineKey::Whole>& wholes) {
  std::vector<const _FldS*> fields;
  for (const _FldS& field : FieldsOf(&group)) {
    fields.push_back(&field);
    const Slot slot = field.DbValue();
    uint32_t count;
    if (entry.size() < sizeof count) return false;
    memcpy(&count, entry.data(), sizeof count);
    if (slot.content == Content::kText ? count > slot.width : count != slot.width) return false;
    const size_t size = sizeof count + size_t{count} * slot.UnitSize();
    if (entry.size() < size) return false;
    entry = entry.subspan(size);
  }
  for (uint32_t header[2]; entry.size() >= sizeof header;) {
    memcpy(header, entry.data(), sizeof header);
    const auto [position, size] = header;
    entry = entry.subspan(sizeof header);
    if (position >= fields.size() || !fields[position]->Has(kAttrKey) || size > entry.size()) return false;
    const std::span<const uint8_t> whole = entry.first(size);
    if (size > 0 && !siblings::IsPackedDbValue({reinterpret_cast<const char*>(whole.data()), size}))
      return false;
    wholes.push_back({fields[position]->unique_id, {whole.begin(), whole.end()}});
    entry = entry.subspan(size);
  }
  return entry.empty();
}

class BinaryReader {
 public:
  BinaryReader(KXStream& stream, const Settings& settings)
      : stream_(stream), settings_(settings), events_(ScriptEventMask(kRaiseFldAnswerChanged)) {}

  ResultCode ReadLineDocument(_GrpInstS& instance) {
    const InstanceRef living(instance);
    GinstDelCurLineChildrenV(instance, false);
    ResultCode result = living ? GinstSaveGrpActiveLineF(&instance) : kBadHandle;
    if (!result) result = Reselect(living);
    if (result) return result;

    uint32_t state;
    result = ReplaceValues(instance, state);
    if (!result && instance.IsHorizontal()) {
      result = GinstExSetLineStateF(&instance, state, ScriptsWantKeyEvents(), false);
      if (living) GinstRaiseLineEventV(instance, kEventLineChanged);
    }
    if (result || !living) return living ? result : kBadHandle;
    return FinishLine(instance, true);
  }

  ResultCode ReadTree(_GrpInstS& instance, bool with_signatures) {
    const FrozenLineEvents frozen(&instance, kFreezeBoth);
    bool with_children = false;
    ResultCode result = EmptyForReading(instance);
    if (!result) result = GetFlag(with_children);
    if (!result && with_children && instance.child_count == 0) result = kBadParameter;
    if (!result && with_signatures)
      result = with_children ? CheckSignatures(instance.card_group) : Check(SignatureOf(instance));
    return result ? result : ReadBody(instance, with_children);
  }

  ResultCode ReadCard(_CardInstS& card) {
    const InstanceRef root(card.root), key_copy(card.key_copy);
    _CardGrpS* top = card.definition->root;
    uint8_t has_root, ignored;
    ResultCode result = EmptyForReading(*card.root);
    if (!result) result = CheckSignatures(top);
    if (!result) result = EarlyEndAsDamage(Get(has_root));
    if (result || !has_root) return result;
    if ((result = ReadTree(*root.Get(), false)) || !key_copy) return result;
    if ((result = Get(ignored))) return EarlyEndAsDamage(result);
    return ReadTree(*key_copy.Get(), false);
  }

 private:
  template <class Number>
  ResultCode Get(Number& number) {
    return stream_.ReadF(&number, sizeof number);
  }
  ResultCode GetFlag(bool& flag) {
    uint8_t byte;
    if (ResultCode result = Get(byte)) return EarlyEndAsDamage(result);
    flag = byte;
    return byte > 1 ? Damaged(byte) : kSuccess;
  }
  ResultCode Check(uint32_t signature) {
    uint32_t found;
    return Get(found) || found != signature ? kBadParameter : kSuccess;
  }
  ResultCode CheckSignatures(_CardGrpS* top) {
    for (const _CardGrpS& card_group : cards::TreeOf(top)) {
      if (ResultCode result = Check(SignatureOf(card_group))) return result;
    }
    return kSuccess;
  }

  // Reads values into the fields, which hold a record or line 0.
  ResultCode ReadValues(_GrpInstS& instance, uint32_t& state) {
    const FieldsInUse held(instance);
    const Forms forms(instance, settings_);
    uint8_t marker;
    if (ResultCode result = Get(marker)) return result;
    is_under_key_of_row_ = instance.IsVertical() && marker == (forms.Marker() | kUnderKeyOfRow);
    if (marker != forms.Marker() && !is_under_key_of_row_) return kBadParameter;
    if (instance.IsHorizontal()) {
      if (ResultCode result = Get(state)) return result;
      if (state > (instance.Has(kGinstKeepsDeletedLines) ? kLineDeleted : kLineInserted))
        return Damaged(state);
    }
    ResultCode result =
        instance.group->ReadFromStreamF(&stream_, forms.screen, forms.db, nullptr, nullptr, false);
    if (!result) result = held.Resume();
    if (result || !events_) return result;
    AnnounceLoadedFields(*instance.group);
    return held.Resume();
  }

  ResultCode ReplaceValues(_GrpInstS& instance, uint32_t& state) {
    const auto replace = [&] {
      const ReplacedLine line(instance);
      return line.Conclude(ReadValues(instance, state));
    };
    const ResultCode result = replace();
    return !result && is_under_key_of_row_ ? ReadUnderEditedKey(instance, replace) : result;
  }

  ResultCode ReadChildren(_GrpInstS& instance) {
    const HeldLine line(instance);
    for (uint32_t slot = 0; slot < instance.child_count; ++slot) {
      bool is_present;
      ResultCode result = GetFlag(is_present);
      if (result) return result;
      if (!is_present) {
        GinstDelChildSlotV(instance, 0, slot, false);
      } else {
        _GrpInstS* child = ChildToRead(instance, slot);
        result = child ? ReadBody(*child, true) : kOutOfMemory;
      }
      if (result || (result = line.Resume())) return result;
    }
    return kSuccess;
  }

  // Reads what follows the values of the current line. The line is saved also when that fails.
  ResultCode FinishLine(_GrpInstS& instance, bool with_children) {
    const HeldLine line(instance);
    bool has_children;
    ResultCode result = GetFlag(has_children);
    if (!result && has_children && with_children) result = ReadChildren(instance);
    ResultCode saved = line.Resume();
    if (!saved && instance.IsHorizontal()) saved = StoreLoadedLine(instance, !Forms(instance, settings_).db);
    return result ? result : saved;
  }

  ResultCode AppendLine(_GrpInstS& list, bool with_children) {
    const InstanceRef living(list);
    LeaveLine(list);
    uint32_t state;
    ResultCode result = ReadValues(list, state);
    if (!result) result = GinstExAppendLineF(&list, state, 0);
    if (!result) result = living ? HeldLine(list, list.added_line).Resume() : kBadHandle;
    if (!result) return FinishLine(list, with_children);
    if (Reselect(living)) return kBadHandle;
    ReturnToLine(list, list.line_count);
    return result;
  }

  ResultCode ReadDeletedLines(_GrpInstS& list, uint32_t count) {
    std::vector<uint8_t> entry, line(FldComputeAllGrpFldValSizeU(list.GroupName()) + 1);
    for (; count > 0; --count) {
      if (ResultCode result = ReadCountedBytes(stream_, entry)) return result;
      std::vector<LineKey::Whole> wholes;
      if (!IsDeletedLine(*list.group, entry, wholes)) return Damaged(static_cast<uint32_t>(entry.size()));
      FldGrpUnpackLineBufV(list.GroupName(), entry.data(), line.data());
      if (ResultCode result = GinstAddDelLineToListF(&list, line.data())) return result;
      if (!wholes.empty()) list.deleted_wholes.push_back({list.deleted_lines, wholes});
    }
    return kSuccess;
  }

  ResultCode ReadLines(_GrpInstS& list, const InstanceHeader& header, bool with_children) {
    if (header.current_line > header.line_count) return Damaged(header.current_line);
    for (uint32_t line = 0; line < header.line_count; ++line) {
      if (ResultCode result = AppendLine(list, with_children)) return result;
    }
    if (ResultCode result = list.HasDeletedList() ? ReadDeletedLines(list, header.deleted_lines) : kSuccess)
      return result;
    if (header.current_line == 0 || header.current_line == list.current_line) return kSuccess;
    return GinstExSelLineF(&list, header.current_line, 0, 0);
  }

  ResultCode GetHeader(const _GrpInstS& instance, InstanceHeader& header) {
    uint32_t* const numbers[] = {&header.line_count, &header.current_line, &header.deleted_lines,
                                 &header.changed_since_reset, &header.state_word};
    for (uint32_t* number : std::span(numbers).last(instance.IsVertical() ? 2 : std::size(numbers))) {
      if (ResultCode result = Get(*number)) return result;
    }
    return header.changed_since_reset > 1 ? Damaged(header.changed_since_reset) : kSuccess;
  }

  // Reads the body of an instance, which must be empty.
  ResultCode ReadBody(_GrpInstS& instance, bool with_children) {
    TemporarySelection selected(instance);
    InstanceHeader header;
    ResultCode result = selected.failure();
    if (!result) result = GetHeader(instance, header);
    if (!result && instance.IsHorizontal()) {
      result = ReadLines(instance, header, with_children);
    } else if (uint32_t no_state; !result && !(result = ReplaceValues(instance, no_state))) {
      result = FinishLine(instance, with_children);
    }
    if (!result) result = selected.Resume();
    if (result) return EarlyEndAsDamage(result);
    instance.changed_since_reset = header.changed_since_reset;
    if (settings_.Has(kDocAllowances)) TakeAllowances(instance, header.state_word);
    if (instance.IsVertical()) TakeRecordState(instance, header.state_word);
    return kSuccess;
  }

  KXStream& stream_;
  const Settings settings_;
  const bool events_;                 // whether each value that is read raises its event
  bool is_under_key_of_row_ = false;  // whether the values read last are; the record itself follows
};

}  // namespace

ResultCode WriteBinary(const Document& document, KXStream& stream, const Settings& settings) {
  BinaryWriter writer(stream, settings);
  if (document.subject == Subject::kCard) return writer.WriteCard(*document.card);
  return document.subject == Subject::kLine ? writer.WriteCurrentLine(*document.instance)
                                            : writer.WriteInstanceDocument(*document.instance);
}

ResultCode ReadBinary(const Document& document, KXStream& stream, const Settings& settings) {
  if (document.subject == Subject::kLine)
    return BinaryReader(stream, settings).ReadLineDocument(*document.instance);
  if (document.subject == Subject::kInstance)
    return BinaryReader(stream, settings).ReadTree(*document.instance, true);
  Settings with_allowances = settings;
  with_allowances.options |= kDocAllowances;
  return BinaryReader(stream, with_allowances).ReadCard(*document.card);
}

}  // namespace documents
