// The records of saved settings, which the program's local file holds byte for byte, and their lists.
#pragma once

#include <string>

#include "foundation/errors/places.h"
#include "zqkrnl/list.h"
#include "zqkrnl/prgcfg.h"

struct _FldS;

namespace saved {

inline constexpr uint32_t kMostLevelName = 32, kMostName = 30, kMostText = 80, kTools = 8;

constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGCFG, number); }

// The level and name for which a setting is saved. Every record begins with it.
struct Owner {
  int32_t level;
  char16_t name[kMostLevelName + 1];
  uint16_t reserved;
  Owner* next;  // means nothing in a file
};
static_assert(offsetof(Owner, next) == 72 && sizeof(Owner) == 80);

}  // namespace saved

struct _ScrFormatS {
  saved::Owner owner;
  int32_t record_form_size, register_window, tool_presence, tool_state;
  int32_t x[saved::kTools], y[saved::kTools];  // in dialog units
};
static_assert(offsetof(_ScrFormatS, x) == 96 && offsetof(_ScrFormatS, y) == 128 &&
              sizeof(_ScrFormatS) == 160);

struct _ValDefCfgS {
  saved::Owner owner;
  char16_t group[saved::kMostName + 1], field[saved::kMostName + 1];
  uint32_t method;
  char16_t constant[saved::kMostText + 1], source[saved::kMostName + 1];
  uint32_t step_operation;
  char16_t step_text[saved::kMostText + 1];
  uint16_t reserved;
  uint32_t step_unit, user_settings;
};
static_assert(offsetof(_ValDefCfgS, field) == 142 && offsetof(_ValDefCfgS, method) == 204 &&
              offsetof(_ValDefCfgS, source) == 370 && offsetof(_ValDefCfgS, step_operation) == 432 &&
              offsetof(_ValDefCfgS, step_unit) == 600 && sizeof(_ValDefCfgS) == 608);

struct _PrtDefCfgS {
  saved::Owner owner;
  char16_t group[saved::kMostName + 1], field[saved::kMostName + 1];
  uint32_t display_size, position, visible;
};
static_assert(offsetof(_PrtDefCfgS, display_size) == 204 && sizeof(_PrtDefCfgS) == 216);

namespace saved {

// A list that owns its records.
struct List : _ListHeaderS {
  List() { ListInitHeaderV(this, offsetof(Owner, next), kSinglyLinked, nullptr); }
  ~List() { PrgCfgEmptyListV(this); }
  List(const List&) = delete;

  Owner* First() const { return static_cast<Owner*>(head); }
  // Puts a copy of the record at the head. kOutOfMemory has been shown.
  template <class Record>
  ResultCode Add(const Record& record) {
    return AddBytes(&record, sizeof record);
  }

 private:
  ResultCode AddBytes(const void* record, size_t size);
};

template <class Record>
const Record& As(const Owner& owner) {
  return reinterpret_cast<const Record&>(owner);
}

// These convert the constant of a default answer to program form, which means the same in every locale, and
// back. A text that can't be converted is taken as it stands: earlier releases saved what the user had typed.
std::u16string ToSavedConstant(_FldS* field, const char16_t* shown);
std::u16string FromSavedConstant(_FldS* field, const char16_t* saved);

// Applies a record to its field. A field that is gone is passed over, and one that has become too short for
// its default answer gets none; any other failure is an internal error.
ResultCode Apply(const _ValDefCfgS& record);
ResultCode Apply(const _PrtDefCfgS& record);

}  // namespace saved

struct _PrgCfgS {
  saved::List default_answers, screen_formats, print_definitions;
};

_PrgCfgS* CurrentSavedSettings();  // null without a data instance
