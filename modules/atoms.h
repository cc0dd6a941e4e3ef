// The record of an atom, and its making, for the code that loads and stores atoms.
#pragma once

#include "modules/loading/module.h"

// One kernel block: behind the record lie its first text, its name and its name as written.
struct _AtomS {
  static constexpr uint16_t kTag = 292;
  uint16_t tag;
  uint8_t bank, type;
  bool removed;
  uint32_t language, log_code;
  const char16_t *name, *name_as_written;
  const char16_t *text, *saved_text;  // each the first text or a block; they may be the same
  _ModuleS* module;
  _AtomS *next, *previous, *shadowed;
  _AtomS *next_in_module, *previous_in_module;
};

enum class AtomSource {
  kCaller,      // a script that it shadows loses its compiled form
  kRepository,  // nothing is compiled yet
  kFile,        // ... and no name comes twice
};

struct NewAtom {
  std::u16string_view name, name_as_written, text;  // the second may be empty
  uint32_t bank, type, language;
};

// Answers like AtomAddAtomF.
ResultCode CreateAtom(_ModuleS* module, const NewAtom& wanted, AtomSource source, _AtomS** made = nullptr);

// Internal errors: 0 to 19 of atoms in memory, from 20 of their storage.
constexpr uint32_t AtomPlace(uint16_t number) { return Place(Module::ATOMLST, number); }
