// Reading the WHERE clause of a statement as far as deleting needs it.
#include "rowsets/sql/conditions.h"

#include "fields/definitions/field.h"
#include "foundation/text/fixed_text.h"
#include "siblings/database/sql_text.h"
#include "zqkrnl/kxgrp.h"

namespace rowsets {

namespace {

using Text = std::u16string_view;
using platform::EqualNoCase;

// Returns the place after the quoted part or comment that begins at `at`, or `at` when none does.
size_t BehindInertPart(Text text, size_t at) {
  constexpr std::pair<Text, Text> kParts[] = {{u"'", u"'"}, {u"\"", u"\""}, {u"--", u"\n"}, {u"/*", u"*/"}};
  for (const auto& [opening, closing] : kParts) {
    if (!text.substr(at).starts_with(opening)) continue;
    const size_t end = text.find(closing, at + opening.size());
    return end == Text::npos ? text.size() : end + closing.size();
  }
  return at;
}

BindName Split(Text name) {
  const size_t point = name.find(u'.');
  return point == Text::npos ? BindName{{}, name} : BindName{name.substr(0, point), name.substr(point + 1)};
}

}  // namespace

std::vector<Condition> ConditionsOf(Text text) {
  std::vector<Condition> conditions;
  bool is_divisible = true;
  int32_t depth = 0;
  for (size_t at = 0; at < text.size();) {
    if (const size_t behind = BehindInertPart(text, at); behind != at) {
      at = behind;
      continue;
    }
    const bool is_bind = text[at] == u':';
    const Text word = siblings::InputName(text.substr(at + is_bind));
    depth += (text[at] == u'(') - (text[at] == u')');
    if (is_bind) {
      if (!conditions.empty()) conditions.back().binds.push_back(Split(word));
    } else if (depth == 0 && EqualNoCase(word, conditions.empty() ? u"WHERE" : u"AND")) {
      conditions.push_back({at - (at > 0 && IsWhiteSpace(text[at - 1])), {}});
    } else if (depth == 0 && !conditions.empty()) {
      is_divisible &= !EqualNoCase(word, u"OR") && !EqualNoCase(word, u"BETWEEN");
    }
    at += std::max<size_t>(word.size() + is_bind, 1);
  }
  for (; !is_divisible && conditions.size() > 1; conditions.erase(conditions.begin() + 1)) {
    conditions[0].binds.insert(conditions[0].binds.end(), conditions[1].binds.begin(),
                               conditions[1].binds.end());
  }
  return conditions;
}

bool Binds(Text text, const _FldS& field) {
  const std::u16string all_of_it = std::u16string(u"WHERE ").append(text);
  for (const Condition& part : ConditionsOf(all_of_it)) {
    for (const BindName& bind : part.binds) {
      const bool is_of_group = bind.group.empty() || EqualNoCase(bind.group, field.GroupName());
      const bool is_column = bind.group.empty() && EqualNoCase(bind.field, NameOf(field.column));
      if (is_of_group && (is_column || EqualNoCase(bind.field, NameOf(field.name)))) return true;
    }
  }
  return false;
}

bool WhereNamesFieldOf(Text text, const KXGrp& group) {
  for (const Condition& condition : ConditionsOf(text)) {
    for (const BindName& bind : condition.binds) {
      const std::u16string name(bind.field);
      if (bind.group.empty() ? group.FindFldByColNameH(name.c_str()) || group.FindFldH(name.c_str())
                             : EqualNoCase(bind.group, group.GetNamePsz())) {
        return true;
      }
    }
  }
  return false;
}

Text WithoutKeyLevels(Text text, uint32_t levels) {
  std::vector<Condition> conditions = ConditionsOf(text);
  const auto last_can_go = [&] { return conditions.size() > 1 && !conditions.back().binds.empty(); };
  // A plain name is a level of its own.
  const auto last_level = [&] {
    const BindName& bind = conditions.back().binds[0];
    return bind.group.empty() ? bind.field : bind.group;
  };
  for (; levels > 0 && last_can_go(); --levels) {
    const Text level = last_level();
    while (last_can_go() && EqualNoCase(last_level(), level)) {
      text = text.substr(0, conditions.back().start);
      conditions.pop_back();
    }
  }
  return text;
}

}  // namespace rowsets
