// The kinds of objects that a module holds, in the order in which they are loaded and stand in its file.
#pragma once

#include <span>

#include "modules/loading/module.h"

// What the progress window says; a step's caption is text 2002 + step.
enum class LoadingStep : int32_t {
  kNone = -2,
  kOnlyAdvance = -1,
  kModuleList = 0,
  kAtoms = 1,
  kBlobs = 2,
  kActions = 3,
  kMenus = 4,
  kFields = 5,
  kForms = 6,
  kWritingFile = 7,
  kPersistence = 14,
  kTypeNames = 15,
};

struct RepositoryLoad {
  _ModuleS* module;
  uint32_t language;
  bool clash = false;  // something was left out, as another module has its name or id
};

struct ModuleSection {
  LoadingStep step;  // what the progress window shows before it
  ResultCode (*load)(RepositoryLoad& load);
  ResultCode (*write)(_ModuleS* module, _BufFileS* file);
  ResultCode (*read)(_ModuleS* module, _BufFileS* file, char16_t* long_text);
  // Later sections point into earlier ones: empty them from the last to the first.
  void (*empty)(_ModuleS* module);
  bool shows_its_failures = false;  // kAlreadyShown needs no further report
  bool is_optional = false;         // a failure in the repository is reported, and the load goes on
};

std::span<const ModuleSection> ModuleSections();
