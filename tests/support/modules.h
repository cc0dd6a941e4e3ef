// Modules and atoms for tests that load none.
#pragma once

#include <string>

#include "zqkrnl/atom.h"
#include "zqkrnl/mod.h"

// Returns the module, which is made when it is first asked for.
inline _ModuleS* ModuleOf(const char16_t* system, const char16_t* name, uint32_t type = kModuleIncluded) {
  _ModuleS* module = ModFindModuleH(system, name);
  return module ? module : ModCreateModuleH(system, nullptr, name, type, nullptr, kNewModuleId, nullptr);
}

inline _ModuleS* PrivateModule() {
  return ModFindPrivateModuleH() ? ModFindPrivateModuleH() : ModuleOf(u"SHOP", u"$PRIVATE", kModulePrivate);
}

// Defines the atom as an SQL command, a message and a global text, in the place of earlier ones.
inline void SetAtom(const std::u16string& name, const std::u16string& text) {
  for (uint32_t type : {kAtomSqlCommand, kAtomMessage, kAtomGlobalText}) {
    AtomDelAtomF(name.c_str(), 0, type);
    AtomAddAtomF(PrivateModule(), name.c_str(), 0, text.c_str(), type, 2);
  }
}

inline void SetAtoms(std::initializer_list<std::pair<std::u16string, std::u16string>> atoms) {
  for (const auto& [name, text] : atoms) SetAtom(name, text);
}
