// The records of macro-commands and of their questions, and what the sources of this folder share.
//
// A handler or a dialog may delete any macro-command: across them keep the menu id, not the record.
#pragma once

#include <list>
#include <string>
#include <vector>

#include "zqkrnl/macro.h"

class KXGrp;

namespace macros {

inline constexpr uint32_t kMostName = 32;  // the limit for unique names and scope ids, too
inline constexpr uint32_t kMostCardName = 30;
inline constexpr uint32_t kMostSql = 8192;
inline constexpr uint32_t kMostDescription = 240;
inline constexpr uint32_t kMostQuestionName = 30;
inline constexpr uint32_t kMostArgumentName = 61;
inline constexpr uint32_t kMostPrompt = 80;  // the limit for default answers, too

}  // namespace macros

struct _MacroQuestS {
  std::u16string name;  // the name of its field
  std::u16string argument_name;
  _MacroS* owner = nullptr;
  void* wrappers[kWrapperKinds] = {};
};

struct _MacroS {
  std::u16string unique_name, name;
  uint32_t type = kMacroNoType;
  int32_t scope = kMacroUnsaved;
  std::u16string scope_id, card_name;
  uint32_t accelerator = 0;
  std::list<_MacroQuestS> questions;
  uint32_t menu_id = 0;
  void* wrappers[kWrapperKinds] = {};
  uint32_t state = kMacroNew;
  std::u16string sql, description;
  int32_t stored_scope = kMacroUnsaved;  // the scope that the repository has
  bool is_going = false;
};

namespace macros {

// Returns the macro-command with that menu id, or null. Unlike MacroFindMacroP, it finds none for kNoMacro.
_MacroS* Find(uint32_t menu_id);
std::vector<uint32_t> MenuIds();  // returns the ids of all, from the newest
void MarkChanged(_MacroS& macro);
// Returns a macro-command's name as a title shows it: without the mnemonic's mark and the key that the menu
// names.
std::u16string CaptionOf(const _MacroS& macro);

// Returns the group of the questions' fields, or null before the first question.
KXGrp* GroupOf(const _MacroS& macro);
KXGrp* FindOrMakeGroupOf(const _MacroS& macro);  // null without memory
// Adds a question to a macro-command. Its field is in the group of the questions' fields already.
void AppendQuestion(_MacroS& macro, const char16_t* name, const char16_t* argument_name);
void DeleteQuestions(_MacroS& macro);  // and their group

// Lets go of the wrappers of a macro-command's questions.
void DetachQuestions(_MacroS& macro);

// Returns whether the program leaves out macro-commands of that type: a program without changes by SQL has
// none that make them.
bool IsLeftOut(uint32_t type);
// Returns the highest level (prgcfg.h) at which the user may save macro-commands, and erase them.
int32_t HighestLevel();

// Returns the owner of the dialogs; null without a data instance.
WindowHandle MainWindow();
// Returns the table of the first key field of the record form's group. Empty when there is none, which is
// reported as an internal error and told to the user.
std::u16string RecordTable(uint32_t place);

}  // namespace macros
