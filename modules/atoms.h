// The record of an atom, and its making, for the code that loads and stores atoms.
#pragma once

#include "modules/loading/module.h"

// An atom. Its kernel block holds this record, the name, the name as written, and the first text.
struct _AtomS {
  static constexpr uint16_t kTag = 292;
  uint16_t tag;
  uint8_t bank, type;
  bool removed;
  uint32_t language, log_code;
  const char16_t *name, *name_as_written;
  const char16_t *text, *saved_text;  // each is the first text or another block; they may be the same
  _ModuleS* module;
  _AtomS *next, *previous, *shadowed;
  _AtomS *next_in_module, *previous_in_module;
};

enum class AtomSource {
  kCaller,      // a script that it shadows loses its compiled form
  kRepository,  // nothing is compiled yet
  kFile,        // nothing is compiled yet, and no name comes twice
};

struct NewAtom {
  std::u16string_view name, name_as_written, text;  // name_as_written may be empty
  uint32_t bank, type, language;
};

// Makes an atom, and returns what AtomAddAtomF returns.
ResultCode CreateAtom(_ModuleS* module, const NewAtom& wanted, AtomSource source, _AtomS** made = nullptr);

// Internal errors: 0 to 19 of atoms in memory, from 20 of their storage.
constexpr uint32_t AtomPlace(uint16_t number) { return Place(Module::ATOMLST, number); }
