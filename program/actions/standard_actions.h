// The standard actions: for each its handler, and what a program and its user must have for it. An action
// that has no row here is the application's own: an entry of a chain menu or a macro-command.
#pragma once

#include "zqkrnl/prgaction.h"

namespace actions {

enum Way : uint8_t {
  kAtOnce = 0,
  // What the memo editor holds belongs to the record, which the action saves or leaves.
  kClosesMemo = 1,
  kAnswers = 2,  // has a result of its own; scripts see the current field left and entered again before it
  kManagesRecords = 4,   // does nothing in a program that manages no records
  kReadsRepository = 8,  // runs in a transaction of the repository
  kOnRecord = kClosesMemo | kAnswers,
  kOnWholeRecord = kOnRecord | kManagesRecords,
};

struct StandardAction {
  uint32_t id;
  uint32_t groups;     // a program has the action when it has one of these (PrgGetActionGrpL); 0: each has it
  uint8_t rights = 0;  // a user may use it who has one of these; 0: each may
  uint8_t way = kAtOnce;
  ResultCode (*run)(int64_t argument) = nullptr;  // null: a popup or a separator

  bool Is(Way any_of_bits) const { return way & any_of_bits; }
};
const StandardAction* FindStandardAction(uint32_t id);  // or null

}  // namespace actions
