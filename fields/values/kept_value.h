// All that a field holds, to be put back later.
#pragma once

#include <optional>
#include <vector>

#include "fields/definitions/field.h"

class KeptValue {
 public:
  explicit KeptValue(_FldS& field);
  // Puts all of it back, unless the field is gone. No event tells of it.
  void PutBack() const;
  _FldS* field() const { return field_.Get(); }

 private:
  using Bytes = std::vector<uint8_t>;

  FieldRef field_;
  Bytes value_, db_value_;
  uint32_t state_, stored_;
  std::optional<Bytes> whole_;  // what the database holds, if the value was cut (zqkrnl/fldcut.h)
};
