// The record of a module. Only modules/ looks into it.
#pragma once

#include "fields/loading/repository_query.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/mod.h"

inline constexpr uint32_t kMostSectionPath = 80;
// The room for the longest text of an atom, an action or a field, with its terminator.
inline constexpr uint32_t kLongTextSize = 32768;

// A module's atoms of one bank and type. They are appended as they come, and sorted when somebody looks.
struct ModuleAtoms {
  _ListHeaderS* InOrder();

  _ListHeaderS list;
  bool unsorted;
  uint32_t removed;  // how many were removed, and so are in no index
};

struct _ModuleS {
  static constexpr uint16_t kTag = 307;
  static constexpr uint32_t kHeadSize = 256;

  // The members up to `reserved` are the head of the record, which a program's file holds as it stands here.
  uint16_t tag;
  char16_t system[kMostModuleName + 1];
  char16_t section[kMostSectionPath + 1];
  char16_t name[kMostModuleName + 1];
  uint32_t type;
  _DatePacketS changed;
  uint32_t unique_id;
  uint32_t reserved;

  _ModuleS *next, *previous;
  uint32_t place;  // in the list, from 0
  uint32_t user_flags, version;
  bool checked_out, under_version_control;
  char16_t full_name[2 * kMostModuleName + 2];
  ModuleAtoms atoms[kBankCount][kAtomTypeCount];
  _ListHeaderS blobs[kBankCount], actions[kBankCount];
  _ListHeaderS menu_items, fields, controls, variables, type_names, attributes;
  void* wrappers[kWrapperKinds];
};
static_assert(offsetof(_ModuleS, system) == 2 && offsetof(_ModuleS, section) == 36 &&
              offsetof(_ModuleS, name) == 198 && offsetof(_ModuleS, type) == 232 &&
              offsetof(_ModuleS, changed) == 236 && offsetof(_ModuleS, unique_id) == 248 &&
              offsetof(_ModuleS, reserved) == 252 && offsetof(_ModuleS, next) == _ModuleS::kHeadSize);

// The names by which the repository knows a module. One that is given wins over the module's own.
struct ModuleKey {
  explicit ModuleKey(const _ModuleS& module, const char16_t* other_system = nullptr,
                     const char16_t* other_name = nullptr) {
    system.Set(other_system ? other_system : module.system);
    name.Set(other_name ? other_name : module.name);
  }
  KeyText<kMostModuleName> system, name;
};

bool IsKernelModule(const _ModuleS& module);

// Returns the name of a local file, without its extension. The folder of a system has only the first 15
// characters of its name, so the file carries what would tell two of them apart.
std::u16string LocalFileName(const char16_t* system, const char16_t* name);

// Returns whether a program loads the modules of a section: its own section is that one or lies below. Every
// program lies below a section without a name. This decides what is loaded and what is dated.
bool LiesInSection(std::u16string_view program_section, std::u16string_view module_section);

// Internal errors of the module list, its loading and its dates: 0 to 19, 20 to 99, from 100.
constexpr uint32_t ModulePlace(uint16_t number) { return Place(Module::MODDEF, number); }
