// Groups and fields as text, so that a test can compare all of them at once.
#pragma once

#include <string>
#include <utility>

#include "fields/definitions/group.h"
#include "platform/code_page.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/bcd.h"

// Returns a text such as "[4 NAME] join A>B as X 1 on C=D into E,F; G := H as Y;"
inline std::string Dump(const _GrpSqlSpicingInfoS* spicing) {
  using platform::Utf8;
  if (!spicing) return "none";
  std::string text;
  for (uint32_t i = 0; i < kSpicingTexts; ++i) {
    if (spicing->texts[i]) text += "[" + std::to_string(i) + " " + Utf8(spicing->texts[i]) + "]";
  }
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing->joins)) {
    text += "join " + Utf8(join.source_table) + ">" + Utf8(join.join_table) + " as " + Utf8(join.alias) +
            " " + std::to_string(join.type);
    for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns))
      text += " on " + Utf8(pair.source_column) + "=" + Utf8(pair.join_column);
    for (const char* before = " into "; const _DestFldS& field : ItemsOf<_DestFldS>(join.destinations))
      text += std::exchange(before, ",") + Utf8(field.name);
    text += ";";
  }
  for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(spicing->computed_fields))
    text +=
        Utf8(computed.destination) + " := " + Utf8(computed.expression) + " as " + Utf8(computed.alias) + ";";
  return text;
}

inline std::string Dump(const _ListHeaderS* attributes) {
  std::string text;
  for (_AttrS* attribute = AttrGetNAttrH(attributes, 0); attribute; attribute = AttrGetNextH(attribute))
    text += platform::Utf8(AttrGetNamePsz(attribute)) + "=" + platform::Utf8(AttrGetValPsz(attribute)) + ";";
  return text;
}

inline std::string Dump(const Bcd* bound) {
  char16_t text[80];
  return BcdCnvBcdToStrF(bound, text, std::size(text)) == kSuccess ? platform::Utf8(text) : "none";
}

inline std::string Dump(const _FldS& f) {
  std::string text;
  for (const char16_t* name : {f.name, f.table, f.column, f.join_atom, f.property_name, f.choice_atom})
    text += platform::Utf8(name) + "|";
  for (uint32_t number : {f.position, f.type, f.attributes, f.prompt_x, f.prompt_y, f.value_x, f.value_y,
                          f.prompt_colour, f.value_colour, f.least_size, f.size, f.display_size, f.decimals,
                          f.display_flags, f.control_type, f.value_size, f.db_size})
    text += std::to_string(number) + " ";
  for (uint8_t which = 0; which < kChoiceSqlText; ++which)
    text += "|" + platform::Utf8(f.Text(FieldText(which)));
  return text + "|" + Dump(f.minimum) + ".." + Dump(f.maximum) + " " + Dump(&f.attribute_list);
}

// Returns a line for each group of the data instance and for each of its fields.
inline std::string DumpAllGroups() {
  std::string text;
  for (KXGrp* group = KXGrp::GetNextGrpPo(nullptr); group; group = KXGrp::GetNextGrpPo(group)) {
    for (const char16_t* name : {group->GetNamePsz(), group->GetClassNamePsz(), group->GetPrimTablePsz()})
      text += platform::Utf8(name) + "|";
    text += Dump(group->GetAttrListP()) + Dump(group->GetSqlSpicingInfoPt()) + "\n";
    for (const _FldS& field : FieldsOf(group)) text += "  " + Dump(field) + "\n";
  }
  return text;
}
