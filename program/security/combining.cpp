#include "program/security/combining.h"

#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/dat.h"

namespace security {
namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PROTMAIN, number); }

using ValueBuffer = char16_t[kMostValue + 1];

// Returns a number that orders numbers and moments. A moment's time begins at index 12.
int64_t Rank(const Entry& entry, const std::u16string& value) {
  if (entry.type == Entry::kNumber) return static_cast<int32_t>(platform::_wtoi64(value.c_str()));
  constexpr size_t kDateLength = 10, kTimeAt = 12;
  const int64_t day = DatCnvDateStrToDaysL(value.substr(0, kDateLength).c_str(), kYearMonthDay);
  return (day << 32) + (value.size() > kTimeAt ? DatCnvTimeStrToSecL(value.c_str() + kTimeAt) : 0);
}

bool AreEqual(const Entry& entry, const std::u16string& a, const std::u16string& b) {
  if (entry.type == Entry::kCodes) return false;
  return entry.type == Entry::kBoolean ? a == b : Rank(entry, a) == Rank(entry, b);
}

bool CodeAt(const std::u16string& list, uint32_t index, ValueBuffer& code) {
  if (ChoiceFindNChoiceCodeF(list.c_str(), index, code, kMostValue) != 0) return false;
  code[TrimmedLength(code, kMostValue)] = 0;
  return true;
}

std::u16string CommonCodes(const std::u16string& list, const std::u16string& other) {
  ValueBuffer common, code;
  CopyCut(common, list);
  for (uint32_t index = 0; CodeAt(list, index, code); ++index) {
    if (ChoiceCnvCodeToIndexU(other.c_str(), kFldAlphanumericChoice, code, nullptr, kCompareByCode) !=
        kNoChoice)
      continue;
    if (ChoiceRemoveChoiceFromListF(common, kFldAlphanumericChoice, nullptr, code) != kSuccess) break;
  }
  return std::u16string(TrimRight(common));
}

std::u16string AllCodes(const std::u16string& list, const std::u16string& other) {
  ValueBuffer all, code;
  CopyCut(all, list);
  for (uint32_t index = 0; CodeAt(other, index, code); ++index) {
    if (platform::wcslen(code) + 1 + list.size() > kMostValue) {
      ReportAndBreak(kDestinationFull, Here(10));
      break;
    }
    if (ChoiceAppendChoiceF(all, kMostValue, kFldAlphanumericChoice, nullptr, code, nullptr) ==
        kDestinationFull)
      break;
  }
  return std::u16string(TrimRight(all));
}

}  // namespace

void Combine(const Entry& entry, std::u16string& value, const std::u16string& other) {
  if (entry.type < Entry::kBoolean || entry.type > Entry::kMoment)
    return ReportAndBreak(Here(11), u"Entry type=%u", {entry.type});
  if (AreEqual(entry, value, other)) return;
  if (entry.rule < Entry::kFirstRule || entry.rule > Entry::kTakeDefault)
    return ReportAndBreak(Here(12), u"Entry CRS=%u", {entry.rule});

  const bool first_rule = entry.rule == Entry::kFirstRule;
  if (entry.rule == Entry::kTakeDefault) {
    value = entry.default_value;
  } else if (entry.type == Entry::kCodes) {
    value = first_rule ? CommonCodes(value, other) : AllCodes(value, other);
  } else if (entry.type == Entry::kBoolean ? other.starts_with(first_rule ? u'T' : u'F')
                                           : first_rule == (Rank(entry, other) < Rank(entry, value))) {
    value = other;
  }
}

}  // namespace security
