// Variables of scripts, and the texts of their values.
#include <algorithm>
#include <cstring>
#include <map>

#include "platform/text.h"
#include "siblings/common/module.h"
#include "siblings/scripts.h"
#include "siblings/tasks.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/strfmt.h"

namespace siblings {

namespace {

struct Variable {
  _FldS* field;
  uint32_t field_id;  // another field may get the address
};

struct Variables {
  ResultCode error_code = kSuccess;
  LiveObjects<Variable, VarHandle> living;
  std::map<const _FldS*, VarHandle> of_field;
};
InstanceBlocks<Variables> variables;

// Returns null when the variable or its field is gone.
Variable* FindVariable(VarHandle handle) {
  Variables* current = variables.Current();
  Variable* variable = current ? current->living.Find(handle) : nullptr;
  return variable && FldGetUniqueIdU(variable->field) == variable->field_id ? variable : nullptr;
}

// Returns the value of a hexadecimal digit; -1 for any other character.
int HexValue(char16_t c) {
  if (platform::iswdigit(c)) return c - u'0';
  c = platform::toupper(c);
  return c >= u'A' && c <= u'F' ? c - u'A' + 10 : -1;
}

}  // namespace

ResultCode VarMainInitTaskF(uint32_t instance) { return variables.Make(instance); }

void VarMainCleanUpTaskV(uint32_t) { variables.Take(); }

void VarSetErrCodeV(ResultCode code) {
  if (Variables* current = variables.Current()) current->error_code = code;
}

_FldS* VarFindFldH(const char16_t* name) {
  const std::u16string_view whole = platform::TextOrEmpty(name);
  const size_t point = whole.find(u'.');
  if (point == whole.npos) return nullptr;
  char16_t group[31];
  platform::CopyCut(group, whole.substr(0, point));
  return FldGrpFindFldH(group, name + point + 1);
}

VarHandle VarFindGlobalVarH(const char16_t* name) {
  Variables* current = variables.Current();
  _FldS* field = VarFindFldH(name);
  VarHandle found = nullptr;
  if (current && field) {
    Attempt([&] {
      VarHandle& known = current->of_field[field];
      if (!FindVariable(known)) {
        current->living.Remove(known);
        known = current->living.Add(std::make_unique<Variable>(Variable{field, FldGetUniqueIdU(field)}));
      }
      found = known;
      return kSuccess;
    });
  }
  return found;
}

ResultCode VarDelFldVarF(_FldS* field) {
  if (Variables* current = variables.Current()) {
    if (auto known = current->of_field.extract(field)) current->living.Remove(known.mapped());
  }
  return kSuccess;
}

ResultCode VarGetVarValF(VarHandle handle, char16_t** text, bool* caller_frees) {
  if (text) *text = nullptr;
  if (caller_frees) *caller_frees = false;
  return Operate(FindVariable(handle), handle, [&](const Variable& variable) {
    return FldSptGetPrgValueF(nullptr, variable.field, 0, false, nullptr, 0, text, caller_frees);
  });
}

ResultCode VarSetVarValF(VarHandle handle, const char16_t* text) {
  return Operate(FindVariable(handle), handle, [&](const Variable& variable) {
    return FldSptSetPrgValueF(nullptr, variable.field, 0, text, true, kReasonCaller, false);
  });
}

void VarModInitVarListV(_ListHeaderS* list) { ListInitHeaderV(list, 0, kSinglyLinked, nullptr); }

ResultCode VarCnvBStrToStrBufF(const void* string, char16_t* output, uint32_t room) {
  uint32_t bytes = 0;
  if (string) std::memcpy(&bytes, static_cast<const char*>(string) - sizeof(bytes), sizeof(bytes));
  platform::CopyCut(output, room, {string ? static_cast<const char16_t*>(string) : u"", bytes / 2});
  return kSuccess;
}

void VarCnvHndToTxtV(const void* bytes, uint32_t size, char16_t* text) {
  uint64_t handle = 0;
  std::memcpy(&handle, bytes, std::min<size_t>(size, sizeof(handle)));
  StrCnvHndToTxtV(handle, text);
}

ResultCode VarCnvStrToGuidF(const char16_t* text, ClassId* id) {
  constexpr std::string_view kForm = "00000000-0000-0000-0000-000000000000";
  if (!text || !id) return kBadParameter;
  std::u16string_view digits = text;
  if (digits.starts_with(u'{') && digits.ends_with(u'}')) digits = digits.substr(1, digits.size() - 2);
  if (digits.size() != kForm.size()) return kBadParameter;

  uint64_t halves[2] = {};
  for (size_t i = 0, count = 0; i < kForm.size(); ++i) {
    int value = HexValue(digits[i]);
    if (kForm[i] == '-' ? digits[i] != u'-' : value < 0) return kBadParameter;
    if (value < 0) continue;
    uint64_t& half = halves[count++ / 16];
    half = half << 4 | value;
  }
  *id = {static_cast<uint32_t>(halves[0] >> 32),
         static_cast<uint16_t>(halves[0] >> 16),
         static_cast<uint16_t>(halves[0]),
         {}};
  for (int i = 0; i < 8; ++i) id->rest[i] = static_cast<uint8_t>(halves[1] >> (56 - 8 * i));
  return kSuccess;
}

ResultCode VarCnvGuidToStrBufF(const ClassId* id, char16_t* buffer, uint32_t length, uint32_t) {
  if (!id || !buffer) return kBadParameter;
  *buffer = 0;
  if (length < kClassIdLength) return kDestinationFull;
  const uint8_t* rest = id->rest;
  platform::FormatText(buffer, kClassIdLength + 1, u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}",
                       id->first, id->second, id->third, rest[0], rest[1], rest[2], rest[3], rest[4], rest[5],
                       rest[6], rest[7]);
  return kSuccess;
}

}  // namespace siblings

ResultCode VarGetErrCodeU() {
  const siblings::Variables* current = siblings::variables.Current();
  return current ? current->error_code : kSuccess;
}
