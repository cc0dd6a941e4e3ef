// Fields for tests: AddField({.name = u"PRICE", .type = kFldCurrency, .display_mask = u"#,###.##"}).
#pragma once

#include "tests/support/modules.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/prg.h"

struct NewField {
  const char16_t *module = u"ORDERS", *group = u"G",
                 *name = u"F";  // module and group are made when they are new
  uint32_t type = kFldAlphanumeric, size = 10, decimals = 0, attributes = 0;
  uint32_t position = 0;  // 0 stands for the place after the last
  const char16_t* table = u"T";
  const char16_t* column = nullptr;  // null when it is the field's name
  uint32_t least_size = 0, display_size = 0, display_flags = 0, control_type = 0;
  const char16_t *minimum = nullptr, *maximum = nullptr;
  const char16_t *choices = nullptr, *input_mask = nullptr, *display_mask = nullptr, *check_digit = nullptr;
  const char16_t *join_atom = nullptr, *choice_atom = nullptr;
  const char16_t *prompt = nullptr, *default_text = nullptr, *help = nullptr;
};

inline _ModuleS* ModuleNamed(const char16_t* name = NewField().module) {
  PrivateModule();  // as every program has one
  return ModuleOf(u"SHOP", name);
}

// Adds a field. Returns null when it is refused; `result` tells why.
inline _FldS* AddField(const NewField& f, ResultCode* result = nullptr) {
  KXGrp* group = KXGrp::FindGrpPo(f.group);
  if (!group) group = KXGrp::AddGrpPo(ModuleNamed(f.module), f.group);
  const KXGrpObj* last = group->GetLastObjH();
  const uint32_t position = f.position ? f.position : (last ? last->GetPosIndexU() : 0) + 10;
  const auto bound = [&](const char16_t* text) {
    return text ? BcdCreateBcdH(text, f.size, f.decimals) : nullptr;
  };
  _FldS* field = nullptr;
  const ResultCode code = FldAllocFldF(
      ModuleNamed(f.module), group, f.name, position, f.table, f.column ? f.column : f.name, f.join_atom,
      f.type, f.attributes, 0, 0, 0, 0, 1, 256, f.least_size, f.size, f.display_size, bound(f.minimum),
      bound(f.maximum), f.decimals, f.display_flags, f.choices, f.choice_atom, f.input_mask, f.display_mask,
      f.check_digit, f.prompt, nullptr, nullptr, f.control_type, f.default_text, nullptr, f.help, &field);
  if (result) *result = code;
  return field;
}
