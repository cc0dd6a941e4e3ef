// Following the fields of a group: repacking lines, and the buffers of an instance.
#include "rowsets/instances/layout.h"

#include <optional>

#include "fields/values/value.h"
#include "rowsets/instances/instance.h"

using namespace siblings;

namespace {

constexpr uint32_t kDeletedLinesNotRepacked = Place(Module::GINST, 1);
constexpr size_t kNoField = SIZE_MAX;

using Bytes = std::span<const uint8_t>;

uint32_t TakeNumber(const uint8_t*& at) {
  uint32_t number;
  memcpy(&number, at, sizeof number);
  at += sizeof number;
  return number;
}

Bytes TakeCounted(const uint8_t*& at, uint32_t unit) {
  const size_t size = size_t{TakeNumber(at)} * unit;
  return {std::exchange(at, at + size), size};
}

void PutNumber(std::vector<uint8_t>& line, uint32_t number) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&number);
  line.insert(line.end(), bytes, bytes + sizeof number);
}

void PutCounted(std::vector<uint8_t>& line, Bytes bytes, uint32_t most_bytes, uint32_t unit) {
  bytes = bytes.first(std::min<size_t>(bytes.size(), most_bytes));
  PutNumber(line, static_cast<uint32_t>(bytes.size() / unit));
  line.insert(line.end(), bytes.begin(), bytes.end());
}

size_t IndexOf(const LineLayout& layout, uint32_t unique_id) {
  const auto found = std::ranges::find(layout.fields, unique_id, &LineLayout::Field::unique_id);
  return found == layout.fields.end() ? kNoField : found - layout.fields.begin();
}

const _FldS* FindField(const KXGrp& group, uint32_t unique_id) {
  for (const _FldS& field : FieldsOf(&group)) {
    if (field.unique_id == unique_id) return &field;
  }
  return nullptr;
}

std::u16string TextIn(Bytes bytes) {
  std::u16string text(bytes.size() / sizeof(char16_t), 0);
  memcpy(text.data(), bytes.data(), bytes.size());
  return text;
}

// A number whose field has less room now, in both forms. Its db form is made again from what was shown, since
// that of an edited value may be older; only a kept one says more.
class NarrowedNumber {
 public:
  NarrowedNumber(const PackedField& part, const _FldS& field, uint32_t width)
      : shown_(TrimLeft(TextIn(part.value))), db_value_(field.db_size), value_(width) {
    const ValueFormat format = FormatOf(field);
    const Slot db = db_value_.AsSlot();
    if (part.state & (StoredValue::kPackedDbForm | kWholeFollows) && !part.db_value.empty()) {
      db.Put(TextIn(part.db_value));
    } else if (ScreenToDb(format, SourceSlot(shown_.c_str()), db) != kSuccess) {
      return;
    }
    is_number_ = true;
    DbToScreen(format, db, value_.AsSlot());
  }

  // Puts both forms into the part, which borrows them from here.
  void PutInto(PackedField& part, LineForm form) {
    part.value = BytesOf(is_number_ ? value_.Text() : shown_);
    if (!is_number_ || form != LineForm::kBoth) return;
    part.db_value = BytesOf(db_value_.Text());
    part.state |= StoredValue::kPackedDbForm;
  }

 private:
  static Bytes BytesOf(std::u16string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)};
  }

  const std::u16string shown_;
  WorkText db_value_, value_;
  bool is_number_ = false;
};

// Shows a value that keeps its db form as the present list of choices has it. `text` then holds what the part
// borrows.
void ShowInPresentList(PackedField& part, const _FldS& field, std::u16string& text) {
  if (!(part.state & StoredValue::kPackedDbForm)) return;
  const std::u16string value = TextIn(part.db_value);
  std::optional<std::u16string> code = CodeInList(field, SourceSlot(value.c_str()));
  if (!code) return;
  text = std::move(*code);
  part.value = {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)};
}

void PutField(std::vector<uint8_t>& line, PackedField part, const LineLayout::Field& field, LineForm form,
              const KXGrp& group) {
  std::optional<NarrowedNumber> narrowed;
  if (const _FldS* resized =
          part.value.size() > field.value_bytes ? FindField(group, field.unique_id) : nullptr;
      resized && resized->Type().Is(kKindMasked)) {
    narrowed.emplace(part, *resized, field.value_bytes / field.value_unit);
    narrowed->PutInto(part, form);
  }
  std::vector<uint8_t> blank;  // in a compact line packets and raw data stand whole
  if (form == LineForm::kCompact && field.db_unit == 1 && part.db_value.empty()) {
    blank.resize(field.db_bytes, field.value_unit == 1 ? 0 : ' ');
    part.db_value = blank;
  }
  if (form != LineForm::kCompact) PutCounted(line, part.value, field.value_bytes, field.value_unit);
  if (form != LineForm::kScreen) PutCounted(line, part.db_value, field.db_bytes, field.db_unit);
  if (form != LineForm::kCompact) PutNumber(line, part.state);
  if (form != LineForm::kCompact && part.state & kWholeFollows) PutCounted(line, part.whole, UINT32_MAX, 1);
}

ResultCode RepackRemainingLines(DsetHandle set, Packing& packing, const KXGrp& group) {
  const LineLayout &from = *packing.layout, &to = *packing.next_layout;
  const uint32_t room = std::max(from.RecordSize(packing.form), to.RecordSize(packing.form));
  if (ResultCode result = DsetSetRecordSizeF(set, room)) return result;
  std::vector<size_t> sources;
  for (const LineLayout::Field& field : to.fields) sources.push_back(IndexOf(from, field.unique_id));

  std::vector<PackedField> parts(from.fields.size());
  std::vector<uint8_t> line;
  for (uint32_t& index = packing.repacked; index < DsetGetNbOfElemUl(set); ++index) {
    void* work;
    if (ResultCode result = DsetFindElemF(set, index, 0, &work, nullptr)) return result;
    from.Split(work, packing.form, parts);
    line.clear();
    for (size_t i = 0; i < sources.size(); ++i) {
      PackedField part = sources[i] == kNoField ? PackedField() : parts[sources[i]];
      std::u16string code;
      if (packing.form == LineForm::kBoth && sources[i] != kNoField && from.lists[sources[i]] != to.lists[i])
        ShowInPresentList(part, *FindField(group, to.fields[i].unique_id), code);
      PutField(line, part, to.fields[i], packing.form, group);
    }
    if (line.size() > room) {
      if (ResultCode result = DsetSetRecordSizeF(set, static_cast<uint32_t>(line.size()))) return result;
      work = DsetGetWorkBufP(set);
    }
    std::ranges::copy(line, static_cast<uint8_t*>(work));
    if (ResultCode result = DsetSaveElemF(set, index, static_cast<uint32_t>(line.size()), 0, nullptr))
      return result;
  }
  return DsetSetRecordSizeF(set, to.RecordSize(packing.form));
}

// Returns the old key as the present key fields need it. A field that was no key so far brings its present db
// form.
LineKey RepackedKey(const _GrpInstS& instance) {
  LineKey key = {{}, instance.old_key.wholes};
  for (const _FldS& field : FieldsOf(instance.group, kOnlyKeys)) {
    Bytes slot = field.DbValue().Bytes();
    size_t offset = 0;
    for (const LineLayout::Field& old : instance.layout->fields) {
      if (!old.is_key) continue;
      if (old.unique_id == field.unique_id && old.db_bytes == slot.size())
        slot = Bytes(instance.old_key.db_values).subspan(offset, slot.size());
      offset += old.db_bytes;
    }
    key.db_values.insert(key.db_values.end(), slot.begin(), slot.end());
  }
  if (key.db_values.empty()) key.db_values.push_back(0);
  return key;
}

bool HasSameKey(const LineLayout& layout, const KXGrp& group) {
  std::vector<LineLayout::Field> former = layout.fields, present = LineLayout(group).fields;
  for (auto* fields : {&former, &present})
    std::erase_if(*fields, [](const auto& field) { return !field.is_key; });
  return former == present;
}

void FitBuffers(_GrpInstS& instance) {
  KXGrp& group = *instance.group;
  if (instance.layout->IsThatOf(group)) return;
  if (instance.KeepsOldKey()) instance.old_key = RepackedKey(instance);
  if (!HasSameKey(*instance.layout, group)) instance.new_lines.clear();
  instance.whole_line.clear();
  instance.layout =
      group.GetFirstGInstH() == &instance ? std::make_shared<LineLayout>(group) : PresentLayoutOf(group);
}

}  // namespace

std::vector<LineKey::Whole> WholesOfKey(const KXGrp& group) {
  std::vector<LineKey::Whole> wholes;
  for (const _FldS& field : FieldsOf(&group, kOnlyKeys)) {
    if (const WholeDbValue* whole = WholeOf(field))
      wholes.push_back({field.unique_id, {whole->data(), whole->data() + whole->size}});
  }
  return wholes;
}

void PutWholesOfKey(const KXGrp& group, std::span<const LineKey::Whole> wholes) {
  for (_FldS& field : FieldsOf(&group, kOnlyKeys)) {
    const auto whole = std::ranges::find(wholes, field.unique_id, &LineKey::Whole::unique_id);
    if (whole == wholes.end()) {
      field.stored.DropWhole();
      continue;
    }
    KeepWhole(field, whole->bytes);
  }
}

LineLayout::LineLayout(const KXGrp& group) : version(GroupInside::LayoutVersion(group)) {
  for (const _FldS& field : FieldsOf(&group)) {
    const SlotView value = field.Value(), db_value = field.DbValue();
    const Field& added = fields.emplace_back(
        Field{field.unique_id, value.width * value.UnitSize(), db_value.width * db_value.UnitSize(),
              static_cast<uint8_t>(value.UnitSize()), static_cast<uint8_t>(db_value.UnitSize()),
              field.Has(kAttrKey)});
    lists.push_back(field.Type().Is(kKindChoice) ? std::hash<std::u16string_view>()(field.Text(kChoicesText))
                                                 : 0);
    value_bytes += added.value_bytes;
    db_bytes += added.db_bytes;
    if (added.is_key) key_bytes += added.db_bytes;
  }
}

uint32_t LineLayout::RecordSize(LineForm form) const {
  const auto numbers = static_cast<uint32_t>(fields.size() * sizeof(uint32_t));
  const uint32_t screen_forms = form == LineForm::kCompact ? 0 : value_bytes + 2 * numbers;
  const uint32_t db_forms = form == LineForm::kScreen ? 0 : db_bytes + numbers;
  return std::max(screen_forms + db_forms, 1u);
}

void LineLayout::Split(const void* line, LineForm form, std::span<PackedField> parts) const {
  const auto* at = static_cast<const uint8_t*>(line);
  for (size_t i = 0; i < parts.size(); ++i) {
    if (form != LineForm::kCompact) parts[i].value = TakeCounted(at, fields[i].value_unit);
    if (form != LineForm::kScreen) parts[i].db_value = TakeCounted(at, fields[i].db_unit);
    if (form == LineForm::kCompact) continue;
    parts[i].state = TakeNumber(at);
    parts[i].whole = parts[i].state & kWholeFollows ? TakeCounted(at, 1) : Bytes();
  }
}

std::shared_ptr<const LineLayout> PresentLayoutOf(KXGrp& group) {
  _GrpInstS* first = group.GetFirstGInstH();
  if (!first) return std::make_shared<LineLayout>(group);
  FitBuffers(*first);
  return first->layout;
}

ResultCode RepackLines(DsetHandle set, Packing& packing, KXGrp& group) {
  while (!packing.layout->IsThatOf(group)) {
    if (!packing.next_layout) packing.next_layout = PresentLayoutOf(group);
    if (!packing.next_layout->PacksLike(*packing.layout)) {
      if (ResultCode result = RepackRemainingLines(set, packing, group)) return result;
    }
    packing.layout = std::move(packing.next_layout);
    packing.repacked = 0;
  }
  return kSuccess;
}

ResultCode FollowLayoutOfDeletedLines(_GrpInstS& instance) {
  return instance.deleted_list
             ? FollowLayout(instance.deleted_list, instance.deleted_packing, *instance.group)
             : kSuccess;
}

DsetHandle DeletedLinesOf(_GrpInstS& instance) {
  Expect(FollowLayoutOfDeletedLines(instance), kDeletedLinesNotRepacked);
  return instance.deleted_list;
}

LineKey& OldKeyOf(_GrpInstS& instance) {
  FitBuffers(instance);
  return instance.old_key;
}

uint8_t* WholeLineOf(_GrpInstS& instance) {
  FitBuffers(instance);
  instance.whole_line.resize(instance.layout->db_bytes + 1);
  return instance.whole_line.data();
}
