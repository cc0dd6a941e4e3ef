// The handlers to which the dispatcher routes, and what they share.
#pragma once

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "program/runtime/focus_cycle.h"
#include "program/runtime/instance.h"

namespace actions {

constexpr uint32_t At(uint32_t number) { return Place(Module::PRGACT, number); }

void ShowAboutDialog();
void RunFieldAction(uint32_t id);
void RunSettingsAction(uint32_t id);
void RemoveMacros(uint32_t menu_kind);  // those that the user picks
// Reads the records found and the one shown again, behind a change of many.
void ShowPresentState();

// Whether the user lacks the right to an action, which he is told then. Every way to run one leads through
// this: a key, a menu, a host's tool bar, a question that saves.
bool IsRefused(uint32_t id);
void TellThatRightIsMissing();

inline void ShowFailure(const char16_t* atom) { ShowAtomMessage(atom, {}, kIconExclamation); }

// Makes an action the current one until the end of the scope.
class CurrentAction {
 public:
  explicit CurrentAction(uint32_t id) { PrgSetCurActionIdV(id); }
  ~CurrentAction() { PrgSetCurActionIdV(outer_); }
  CurrentAction(const CurrentAction&) = delete;

 private:
  const uint32_t outer_ = PrgGetCurActionIdU();
};

}  // namespace actions
