// What both forms of documents do with instances.
#include "rowsets/documents/documents.h"
#include "zqkrnl/ginstmod.h"

using namespace rowsets;

namespace documents {

namespace {

constexpr uint32_t kLineNotRestored = Place(Module::ginstser, 1);
constexpr uint32_t kOptionsOfLayout = kGinstDbBound | kGinstKeepsDbValues | kGinstKeepsDeletedLines;

// The bits of the state word that allow each operation. As in a restriction byte, the next higher bit refuses
// it.
constexpr std::pair<cards::LineOperation, uint32_t> kAllowingBits[] = {{cards::LineOperation::kInsert, 2},
                                                                       {cards::LineOperation::kDelete, 8},
                                                                       {cards::LineOperation::kChange, 32}};

uint32_t AllowanceBitsOf(const _GrpInstS& instance) {
  uint32_t bits = 0;
  for (const auto& [operation, allowing] : kAllowingBits) {
    if (const auto allowed = cards::AllowanceIn(instance.allowances, operation))
      bits |= *allowed ? allowing : allowing << 1;
  }
  return bits;
}

uint32_t RecordBitsOf(const _GrpInstS& record) {
  return (HasRow(record) ? 0 : kLacksRow) | (record.state == kLineInserted ? kIsNewRecord : 0);
}

uint32_t SumOfCharacters(std::u16string_view text) {
  uint32_t sum = 0;
  for (char16_t character : text) sum += character;
  return sum;
}

uint32_t Signature(const KXGrp* group, uint32_t type, uint32_t options, uint32_t key_size) {
  uint32_t types = 0, sizes = 0, names = 0;
  for (const _FldS& field : FieldsOf(group)) {
    types += field.type;
    sizes += field.value_size + field.db_size;
    names += SumOfCharacters(field.name);
  }
  uint32_t x = key_size * 16 + types;
  x = x * 256 + sizes;
  x = x * 64 + names;
  x = x * 32 + (group ? SumOfCharacters(group->GetNamePsz()) : 0);
  x = x * 16 + (options & kOptionsOfLayout);
  return type + 2 * x - 1;
}

}  // namespace

void TakeAllowances(_GrpInstS& instance, uint32_t state_word) {
  for (const auto& [operation, allowing] : kAllowingBits) {
    const uint32_t allowed = state_word & allowing;
    cards::SetAllowance(instance.allowances, operation,
                        allowed || state_word & allowing << 1 ? &allowed : nullptr);
  }
}

void TakeRecordState(_GrpInstS& record, uint32_t state_word) {
  record.lacks_row = state_word & kLacksRow;
  if (state_word & kIsNewRecord) ChangeLineState(record, kLineInserted);
}

uint32_t SignatureOf(const _GrpInstS& instance) {
  uint32_t key_size = 0;
  if (instance.IsHorizontal() && instance.IsDbBound()) {
    for (const _FldS& field : FieldsOf(instance.group, kOnlyKeys))
      key_size += static_cast<uint32_t>(field.DbValue().ByteSize());
    key_size = std::max(key_size, 1u);
  }
  return Signature(instance.group, instance.type, instance.options, key_size);
}

uint32_t SignatureOf(const _CardGrpS& card_group) {
  return Signature(card_group.group, card_group.settings.type, card_group.settings.options, 0);
}

// ---- Writing

ResultCode Writer::WriteUnderKeyOfRow(_GrpInstS& record) {
  if (ResultCode result = StoreCurrentLine(record)) return result;
  const FieldsInUse written(record);
  PutKeyIntoFields(record, *KeyOfRow(record), true);
  ResultCode result = WriteValuesOfRow(record);
  if (!result) result = written.Resume();
  return result ? result : LoadCurrentLine(record);
}

ResultCode Writer::WriteLine(_GrpInstS& instance, bool with_children, bool only_modified) {
  const HeldLine line(instance);
  // The reader would not know what lies below a line without a row, and all that lies below a deleted one
  // goes.
  const bool leaves_details_out = only_modified && instance.state == kLineDeleted;
  only_modified &= HasRow(instance);
  ResultCode result =
      instance.IsVertical() && HasOtherKeyThanRow(instance) ? WriteUnderKeyOfRow(instance) : kSuccess;
  if (!result) {
    const FieldsInUse written(instance);
    const bool was_inserted = instance.state == kLineInserted && HasRow(instance);
    result = WriteValues(instance, was_inserted ? kLineChanged : instance.state, with_children);
    if (!result) result = written.Resume();
  }
  for (uint32_t slot = 0; !result && with_children && slot < instance.child_count; ++slot) {
    const InstanceRef child(GinstGetChildSlotH(instance, 0, slot));
    const bool is_wanted =
        !leaves_details_out && (!only_modified || GinstIsGInstOrChildModifiedB(child.Get()));
    result = BeginChild(is_wanted && child);
    if (!result && is_wanted && child) result = WriteInstance(*child.Get(), true, only_modified);
    if (!result) result = line.Resume();
  }
  return result;
}

ResultCode Writer::WriteList(_GrpInstS& list, InstanceHeader header, bool with_children, bool only_modified) {
  const InstanceRef living(list);
  const HeldLine current(list);
  uint32_t up_to_current = 0;
  std::vector<uint64_t> lines;  // bookmarks
  for (uint32_t line = 1; living && line <= list.line_count; ++line) {
    if (IsRowDeleted(list, line) || (only_modified && !GinstIsLineOrChildModifiedB(&list, line))) continue;
    lines.push_back(GinstGetLineBookmarkP(&list, line));
    if (line <= current.Number()) ++up_to_current;
  }
  if (ResultCode result = Reselect(living)) return result;
  header.line_count = static_cast<uint32_t>(lines.size());
  if (settings_.Has(kDocInstanceState)) {
    header.current_line = only_modified && !lines.empty() ? std::max(up_to_current, 1u) : up_to_current;
    header.deleted_lines = list.deleted_lines - CountDeletedRows(list);
  }

  ResultCode result = BeginInstance(list, header);
  for (size_t i = 0; !result && i < lines.size(); ++i) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, lines[i]);
    result = line ? ReturnToLine(list, line) : kNotFound;
    if (!result) result = WriteLine(list, with_children, only_modified);
  }
  if (!result && list.HasDeletedList() && list.deleted_lines > CountDeletedRows(list)) {
    LeaveLine(list);
    result = WriteDeletedLines(list);
  }
  if (Reselect(living)) return kBadHandle;
  // An empty list gets back what was typed into it.
  const uint32_t line = current.Number();
  list.current_line = line || !current.bookmark() ? line : std::min(1u, list.line_count);
  ExpectUnlessGone(LoadCurrentLine(list), kLineNotRestored);
  return result;
}

ResultCode Writer::WriteInstance(_GrpInstS& instance, bool with_children, bool only_modified) {
  TemporarySelection selected(instance);
  ResultCode result = selected.failure();
  if (!result) result = GinstSaveActiveLineF(&instance);
  if (!result) result = selected.Resume();
  if (result) return result;

  InstanceHeader header;
  if (settings_.Has(kDocInstanceState)) {
    header.changed_since_reset = instance.changed_since_reset;
    header.state_word = (instance.all_lines_read ? kAllLinesRead : 0) |
                        (settings_.Has(kDocAllowances) ? AllowanceBitsOf(instance) : 0) |
                        (instance.IsVertical() ? RecordBitsOf(instance) : 0);
  }
  if (instance.IsHorizontal()) {
    result = WriteList(instance, header, with_children, only_modified);
  } else if (!(result = BeginInstance(instance, header))) {
    result = WriteLine(instance, with_children, only_modified);
  }
  return result ? result : EndInstance();
}

ResultCode Writer::WriteCurrentLine(_GrpInstS& instance) {
  if (!instance.HasCurrentLine()) return kSuccess;
  TemporarySelection selected(instance);
  ResultCode result = selected.failure();
  if (!result) result = SettleLines(instance);
  if (!result) result = selected.Resume();
  return result ? result : WriteLine(instance, settings_.with_children, settings_.only_modified);
}

// ---- Reading

ResultCode EmptyForReading(_GrpInstS& instance) {
  const InstanceRef living(instance);
  instance.positions.clear();
  ForgetMovedRow(instance, 0);
  return GinstEmptyGInstF(&instance, true, true) ? kBadHandle : living.Check();
}

ReplacedLine::ReplacedLine(_GrpInstS& instance) : instance_(instance), living_(instance), line_(instance) {
  if (instance.IsHorizontal()) LeaveLine(instance);
}

ResultCode ReplacedLine::Conclude(ResultCode result) const {
  if (ResultCode gone = Reselect(living_)) return gone;
  if (instance_.IsHorizontal()) {
    const uint32_t line = line_.Number();
    if (!result && line) return TakeFieldsAsLine(instance_, line);
    ReturnToLine(instance_, line);
    return result ? result : kNotFound;
  }
  if (result) {
    LoadCurrentLine(instance_);  // half a record would count as an edit
    return result;
  }
  RememberKey(instance_);
  return Reselect(living_);
}

_GrpInstS* ChildToRead(_GrpInstS& instance, uint32_t slot) {
  if (_GrpInstS* child = GinstGetChildSlotH(instance, 0, slot)) return child;
  return GinstCreateChildGInstH(&instance, instance.card_instance,
                                CardGrpFindChildByIdH(instance.card_group, slot));
}

}  // namespace documents
