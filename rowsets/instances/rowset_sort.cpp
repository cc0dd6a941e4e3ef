// Sorting and merging rowsets. Each line gets a key record whose parts compare without any conversion:
//
//   number   u16 0 for an empty value, else 1; room for the digits of a decimal
//   moment   a date packet: zeros for an empty value, the blank one for a bad value
//   text     u32 length, characters
#include "fields/decimals/packed_digits.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "rowsets/instances/rowset.h"
#include "zqkrnl/strlang.h"

using namespace siblings;

namespace {

constexpr uint32_t kTypeWithoutOrder = Place(Module::VINST, 20), kNumberTooLong = Place(Module::VINST, 21);
constexpr uint32_t kDescending = 1, kMostNumberLength = 127;

enum class KeyKind { kNone, kNumber, kMoment, kText };

KeyKind KindOf(const _FldS& field) {
  if (field.Type().Is(kKindMasked) || field.type == kFldLogical) return KeyKind::kNumber;
  if (field.Type().Is(kKindDate | kKindTime)) return KeyKind::kMoment;
  if (field.type == kFldRaw) return KeyKind::kNone;
  if (!field.Type().Is(kKindUnnamed)) return KeyKind::kText;
  ReportAndBreak(kTypeWithoutOrder, u"%d", {field.type});
  return KeyKind::kNone;
}

template <class Part>
Part Take(const uint8_t*& at) {
  Part part;
  memcpy(&part, at, sizeof part);
  at += sizeof part;
  return part;
}

template <class Part>
void Put(uint8_t*& at, const Part& part) {
  memcpy(at, &part, sizeof part);
  at += sizeof part;
}

// The part of a key record that holds a number. Make and Compare move their pointers past it.
class NumberPart {
 public:
  explicit NumberPart(const _FldS& field)
      : scale_(field.Type().typing == Typing::kDecimal ? field.decimals : 0),
        precision_(field.value_size + scale_),
        digit_bytes_((BcdRawGetBcdSizeU(precision_) + 1) / 2 * 2) {}  // even, since a text may follow
  uint32_t size() const { return sizeof(uint16_t) + digit_bytes_; }

  bool Make(uint8_t*& at, const _FldS& field, WorkText& shown) const {
    Put(at, uint16_t{shown.length() > 0});
    uint8_t* digits = std::exchange(at, at + digit_bytes_);
    if (shown.length() == 0) return true;
    WorkText number(std::min(shown.length() + 2, kMostNumberLength));
    if (shown.length() > kMostNumberLength) ReportAndBreak(kBadParameter, kNumberTooLong);
    const bool is_number = shown.length() <= kMostNumberLength &&
                           ReadShownNumber(shown.data(), field.texts[kDisplayMaskText], number) == kSuccess &&
                           !number.Text().empty();
    number.data()[number.Text().size()] = 0;
    const ResultCode result =
        BcdRawCnvStrToBcdF(is_number ? number.data() : u"0", digits, precision_, scale_);
    return result == kSuccess || result == kOverflow;
  }

  int32_t Compare(const uint8_t*& a, const uint8_t*& b) const {
    const auto has_a = Take<uint16_t>(a), has_b = Take<uint16_t>(b);
    int32_t order = has_a - has_b;
    // All digits count, also of numbers that no arithmetic takes.
    if (has_a && has_b) order = CompareDigits({a, precision_, scale_}, {b, precision_, scale_});
    a += digit_bytes_;
    b += digit_bytes_;
    return has_a && has_b && order == kBcdUnordered ? 0 : order;
  }

 private:
  uint32_t scale_, precision_, digit_bytes_;
};

_DatePacketS MomentOf(const _FldS& field, WorkText& shown) {
  _DatePacketS packet = {};
  if (shown.length() == 0) return packet;
  const Slot slot = {&packet, sizeof packet, Content::kPacket};
  return ScreenToDb(FormatOf(field), shown.AsSlot(), slot) == kSuccess ? packet : kBlankDatePacket;
}

// The keys of one sort or merge.
class Ordering {
 public:
  explicit Ordering(const Packing& packing) : packing_(packing) {}
  Ordering(const Ordering&) = delete;

  ResultCode Describe(const KXGrp& group, const SortKeys& keys);
  uint32_t key_size() const { return key_size_; }

  static uint32_t MakeKey(void* self, const void* line, void* key);
  static int32_t Compare(void* self, const void* a, const void* b);

 private:
  struct Key {
    const _FldS* field;
    size_t index;  // in the line
    KeyKind kind;
    uint32_t order;
    NumberPart number;
  };

  const Packing packing_;
  std::vector<Key> keys_;
  std::vector<PackedField> parts_;  // up to the last key field
  uint32_t key_size_ = 1;
};

ResultCode Ordering::Describe(const KXGrp& group, const SortKeys& keys) {
  if (keys.count == 0 || !keys.fields) return kBadParameter;
  const std::vector<LineLayout::Field>& fields = packing_.layout->fields;
  for (uint32_t i = 0; i < keys.count; ++i) {
    const _FldS* field = keys.fields[i];
    if (!IsField(field) || field->group != &group) return kBadParameter;
    const KeyKind kind = KindOf(*field);
    if (kind == KeyKind::kNone) continue;
    const size_t index =
        std::ranges::find(fields, field->unique_id, &LineLayout::Field::unique_id) - fields.begin();
    if (index == fields.size()) return kBadParameter;
    keys_.push_back({field, index, kind, keys.orders ? keys.orders[i] : 0, NumberPart(*field)});
    parts_.resize(std::max(parts_.size(), index + 1));
    if (kind == KeyKind::kText) key_size_ += fields[index].value_bytes + sizeof(uint32_t);
    if (kind == KeyKind::kMoment) key_size_ += sizeof(_DatePacketS);
    if (kind == KeyKind::kNumber) key_size_ += keys_.back().number.size();
  }
  return kSuccess;
}

uint32_t Ordering::MakeKey(void* self, const void* line, void* key_record) {
  Ordering& ordering = *static_cast<Ordering*>(self);
  ordering.packing_.layout->Split(line, ordering.packing_.form, ordering.parts_);
  auto* at = static_cast<uint8_t*>(key_record);
  for (const Key& key : ordering.keys_) {
    const std::span<const uint8_t> value = ordering.parts_[key.index].value;
    const auto length = static_cast<uint32_t>(value.size() / sizeof(char16_t));
    if (key.kind == KeyKind::kText) {
      Put(at, length);
      at = std::ranges::copy(value, at).out;
      continue;
    }
    WorkText shown(length);
    memcpy(shown.data(), value.data(), value.size());
    if (key.kind == KeyKind::kMoment) {
      Put(at, MomentOf(*key.field, shown));
    } else if (!key.number.Make(at, *key.field, shown)) {
      return kDsetNoKey;
    }
  }
  return static_cast<uint32_t>(at - static_cast<uint8_t*>(key_record));
}

int32_t Ordering::Compare(void* self, const void* a, const void* b) {
  const auto *left = static_cast<const uint8_t*>(a), *right = static_cast<const uint8_t*>(b);
  for (const Key& key : static_cast<Ordering*>(self)->keys_) {
    int32_t order;
    if (key.kind == KeyKind::kText) {
      const auto left_length = Take<uint32_t>(left), right_length = Take<uint32_t>(right);
      order = StrLangCmpStrUsingSortOrderI(reinterpret_cast<const char16_t*>(left), left_length,
                                           reinterpret_cast<const char16_t*>(right), right_length, key.order);
      if (order != 0) return order;  // it is descending already, where that is asked for
      left += left_length * sizeof(char16_t);
      right += right_length * sizeof(char16_t);
    } else if (key.kind == KeyKind::kMoment) {
      const auto left_packet = Take<_DatePacketS>(left), right_packet = Take<_DatePacketS>(right);
      order = DatCmpDatePacketF(&left_packet, &right_packet);
    } else {
      order = key.number.Compare(left, right);
    }
    if (order != 0) return key.order & kDescending ? -order : order;
  }
  return 0;
}

struct Merging : Ordering {
  Merging(const _GrpInsVS& target, const MergeLineHook& line_hook)
      : Ordering(target.packing),
        hook(line_hook),
        child_count(target.child_count),
        slots(2 * child_count + 1) {}

  static ResultCode OnLine(void* header_bytes, const void* incoming_bytes, void* ordering) {
    auto& self = static_cast<Merging&>(*static_cast<Ordering*>(ordering));
    _GrpInstS **own = self.slots.data(), **incoming = own + self.child_count;
    LineHeader header = {.children = incoming_bytes ? incoming : own};
    std::ranges::fill(self.slots, nullptr);
    UnpackLineHeader(incoming_bytes ? incoming_bytes : header_bytes, self.child_count, header);
    const ResultCode result =
        self.hook ? self.hook(header.state, own, incoming_bytes ? incoming : nullptr) : kSuccess;
    header.children = own;
    if (incoming_bytes) PackLineHeader(header, self.child_count, header_bytes);
    return result;
  }

  const MergeLineHook& hook;
  const uint32_t child_count;
  std::vector<_GrpInstS*> slots;
};

}  // namespace

ResultCode VinstSortF(_GrpInsVS& rowset, uint32_t first, uint32_t last, uint32_t& current,
                      const SortKeys& keys) {
  if (ResultCode result = rowset.FollowLayout()) return result;
  Ordering ordering(rowset.packing);
  if (ResultCode result = ordering.Describe(*rowset.group, keys)) return result;
  ++rowset.changes;
  return DsetSortF(rowset.set, first, last, 1, ordering.key_size(), Ordering::MakeKey, Ordering::Compare,
                   &current, &ordering);
}

ResultCode VinstMergeF(_GrpInsVS& target, _GrpInsVS& source, uint32_t& current, const SortKeys& keys,
                       uint32_t mode, const MergeLineHook& hook) {
  if (&target == &source || mode > kDsetMergeReplacing) return kBadParameter;
  if (ResultCode result = PrepareToExchangeLines(target, source)) return result;
  Merging merging(target, hook);
  if (ResultCode result = merging.Describe(*target.group, keys)) return result;

  const DsetHandle set = target.set;
  uint32_t line = current, elements = 0;
  const ResultCode result =
      DsetMergeF(set, source.set, 1, merging.key_size(), Ordering::MakeKey, Ordering::Compare, &line,
                 &elements, static_cast<Ordering*>(&merging), mode, Merging::OnLine);
  elements = DsetGetNbOfElemUl(set);
  if (elements == 0) return kBadHandle;  // the hook has freed the target
  target.count = elements - 1;
  ++target.changes;
  current = std::min(line, target.count);
  return result;
}
