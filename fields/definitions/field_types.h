// What differs from one field type to the next. Whoever would switch over types asks here first.
#pragma once

#include <array>

#include "siblings/value_class.h"
#include "zqkrnl/ctl.h"

// What a buffer holds. Texts count 16-bit units, the other two bytes.
enum class Content : uint8_t { kText, kPacket, kBytes };

// What a user may type.
enum class Typing : uint8_t {
  kAny,
  kUpperCase,
  kInteger,
  kDecimal,
  kDate,
  kTime,
  kDateTime,
  kByMask,
  kHexadecimal
};

// How a default answer goes from one value to the next.
enum class Stepping : uint8_t { kNone, kDecimal, kCounter };

enum TypeKind : uint8_t {
  kKindMasked = 1,    // a number shown through the display mask
  kKindNumber = 2,    // a number in program form
  kKindDbNumber = 4,  // a number in db form: see siblings::ClassOf
  kKindChoice = 8,
  kKindMultiple = 16,
  kKindDate = 32,
  kKindTime = 64,
  kKindUnnamed = 128,  // no script makes it, and nothing sorts or shows it
};

struct FieldType {
  Content db_content;
  uint8_t kinds;
  Typing typing;
  Stepping stepping;
  uint8_t least_value_size = 0;
  uint32_t own_controls = 0;  // bit n: control type n may show it, beside those that show any type

  constexpr bool Is(uint8_t any_of_kinds) const { return kinds & any_of_kinds; }
  constexpr Content ValueContent() const {
    return db_content == Content::kBytes ? Content::kBytes : Content::kText;
  }
};

inline constexpr auto kFieldTypes = [] {
  using enum Content;
  constexpr uint8_t kAmount = kKindMasked | kKindNumber, kSeveral = kKindChoice | kKindMultiple;
  constexpr uint32_t kCalendar = 1 << kCtlDateEdit, kRadios = 1 << kCtlRadioButtons,
                     kChecks = 1 << kCtlCheckBoxes, kTicks = kChecks | 1 << kCtlMultipleChoice;
  std::array<FieldType, siblings::kLastFieldType + 1> row;
  row.fill({kText, 0, Typing::kAny, Stepping::kCounter});
  row[kFldNumber] = row[kFldPercentage] = {kText, kAmount, Typing::kInteger, Stepping::kDecimal};
  row[kFldDecimal] = row[kFldDecimalPercentage] =
      row[kFldCurrency] = {kText, kAmount, Typing::kDecimal, Stepping::kDecimal};
  row[kFldDate] = {kPacket, kKindDate, Typing::kDate, Stepping::kNone, 10, kCalendar};
  row[kFldTime] = {kPacket, kKindTime, Typing::kTime, Stepping::kNone, 2, kCalendar};
  row[kFldDateTime] = {kPacket, kKindDate | kKindTime, Typing::kDateTime, Stepping::kNone, 13, kCalendar};
  row[kFldNumericChoice] = {kText, kKindChoice, Typing::kAny, Stepping::kNone, 0, kRadios};
  row[kFldAlphanumericChoice] = {kText, kKindChoice, Typing::kAny, Stepping::kCounter, 0, kRadios};
  row[kFldLogical] = {kText, kKindChoice, Typing::kAny, Stepping::kNone, 0, kRadios | kChecks};
  row[kFldMultipleChoice] = {kText, kSeveral, Typing::kAny, Stepping::kCounter, 0, kTicks};
  row[kFldNumericMultipleChoice] = {kText, kSeveral | kKindNumber, Typing::kAny, Stepping::kCounter, 0,
                                    kTicks};
  row[kFldUpperAlphanumeric] = {kText, 0, Typing::kUpperCase, Stepping::kCounter};
  row[kFldFormattedString] = {kText, 0, Typing::kByMask, Stepping::kCounter, 0, 1 << kCtlFormattedEdit};
  row[kFldHexadecimal] = {kText, 0, Typing::kHexadecimal, Stepping::kNone};
  row[kFldRaw] = {kBytes, 0, Typing::kAny, Stepping::kNone};
  row[kFldText12].kinds = row[kFldText15].kinds = kKindUnnamed;
  for (uint32_t type = 0; type < row.size(); ++type)
    if (siblings::ClassOf(type) == siblings::ValueClass::kNumber) row[type].kinds |= kKindDbNumber;
  return row;
}();

constexpr bool IsFieldType(uint32_t type) { return type >= kFldNumber && type < kFieldTypes.size(); }

// Returns what is special about a type. A number that is no type counts as plain text.
constexpr const FieldType& TypeOf(uint32_t type) { return kFieldTypes[type < kFieldTypes.size() ? type : 0]; }
