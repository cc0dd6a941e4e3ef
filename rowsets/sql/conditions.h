// The conditions at the end of an UPDATE or DELETE, and the groups that they bind to.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class KXGrp;
struct _FldS;

namespace rowsets {

// The name of an input. The views lie in the text that was read.
struct BindName {
  std::u16string_view group;  // empty for a plain name
  std::u16string_view field;
};

struct Condition {
  size_t start;  // the place of the white space before its WHERE or AND
  std::vector<BindName> binds;
};

// Returns what follows WHERE, split at each AND outside quotes, comments and parentheses. With an OR or a
// BETWEEN there, leaving a part out would change the meaning of the rest: it is all one condition then.
std::vector<Condition> ConditionsOf(std::u16string_view text);

// Returns whether the field is an input of the text, anywhere.
bool Binds(std::u16string_view text, const _FldS& field);
bool WhereNamesFieldOf(std::u16string_view text, const KXGrp& group);

// Returns the text without the conditions of the last `levels` groups; the first condition stays.
std::u16string_view WithoutKeyLevels(std::u16string_view text, uint32_t levels);

}  // namespace rowsets
