// The fields that lines were packed with. A group may get, lose and resize fields while it has instances, so
// whoever keeps packed lines keeps their layout, too, and repacks them at their next use.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "fields/definitions/group.h"
#include "siblings/dataset.h"

enum class LineForm : uint8_t {
  kScreen,   // for each field: u32 length, value | u32 state, as group_stream.cpp packs them
  kBoth,     // u32 length, value | u32 length, db value | u32 state
  kCompact,  // u32 length, db value
};

// The parts of one field in a packed line. They are borrowed, and not aligned.
struct PackedField {
  std::span<const uint8_t> value, db_value, whole;
  uint32_t state = 0;
};

struct LineLayout {
  struct Field {
    uint32_t unique_id;
    uint32_t value_bytes, db_bytes;
    uint8_t value_unit, db_unit;  // bytes that a length counts
    bool is_key;
    bool operator==(const Field&) const = default;
  };

  explicit LineLayout(const KXGrp& group);
  bool PacksLike(const LineLayout& other) const { return fields == other.fields && lists == other.lists; }
  bool IsThatOf(const KXGrp& group) const { return version == GroupInside::LayoutVersion(group); }
  uint32_t RecordSize(LineForm form) const;  // of the longest line; never 0
  // Takes a packed line apart. `parts` has an element for each field, or for the first ones.
  void Split(const void* line, LineForm form, std::span<PackedField> parts) const;

  uint32_t version;
  std::vector<Field> fields;
  std::vector<size_t> lists;  // of each field: which choice list the lines show its values with
  uint32_t value_bytes = 0, db_bytes = 0, key_bytes = 0;  // of all fields
};

// What the row of a line held in a column when it was read, or saved last.
struct ReadValue {
  std::vector<uint8_t> db_form;
  bool is_fetched;       // else it is what was saved, of which the database may have made something else
  bool is_told = false;  // somebody else's value, which a refused save has named
  std::optional<std::vector<uint8_t>> whole = {};  // where the db form is only a part (zqkrnl/fldcut.h)
  bool is_cut_told = false;                        // a refused save has told that the field shows only a part
};

// A key as the database has it.
struct LineKey {
  struct Whole {
    uint32_t unique_id;  // of the field
    std::vector<uint8_t> bytes;
    bool operator==(const Whole&) const = default;
  };

  std::vector<uint8_t> db_values;  // one after the other
  std::vector<Whole> wholes;       // where they are only a part (zqkrnl/fldcut.h): hardly ever
  bool operator==(const LineKey&) const = default;
};
std::vector<LineKey::Whole> WholesOfKey(const KXGrp& group);
// Puts the whole values back into the key fields, which have got the db forms already.
void PutWholesOfKey(const KXGrp& group, std::span<const LineKey::Whole> wholes);

// Returns the present layout of a group's lines, which its instances share.
std::shared_ptr<const LineLayout> PresentLayoutOf(KXGrp& group);

// How the elements of a data set are packed.
struct Packing {
  LineForm form = LineForm::kBoth;
  std::shared_ptr<const LineLayout> layout;
  // After a repacking that has run out of memory, the first `repacked` elements have this layout already.
  std::shared_ptr<const LineLayout> next_layout = {};
  uint32_t repacked = 0;
};

ResultCode RepackLines(siblings::DsetHandle set, Packing& packing, KXGrp& group);
// Repacks the elements if the fields have changed. Call it before elements are read, written, added, deleted
// or moved.
inline ResultCode FollowLayout(siblings::DsetHandle set, Packing& packing, KXGrp& group) {
  return packing.layout->IsThatOf(group) ? kSuccess : RepackLines(set, packing, group);
}
