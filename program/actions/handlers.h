// The handlers of actions, and what they share.
#pragma once

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "program/runtime/focus_cycle.h"
#include "program/runtime/instance.h"

namespace actions {

constexpr uint32_t At(uint32_t number) { return Place(Module::PRGACT, number); }

// ---- Handlers of the standard actions (standard_actions.cpp)

void ShowAboutDialog();

// For the record shown
ResultCode WriteRecord(uint32_t id);  // inserting, updating and deleting
ResultCode BeginNewSearch();
ResultCode UndoPendingChange();
void PrintReport();
void PrintCustomReport();
void CloseMainWindow();

// For the form that has the focus
void ClearField();
void RestoreField();
void PutDefaultAnswer();
void OpenChoices();
void OpenMemo();
void UseClipboard(uint32_t id);
void ClearForm();
void RestoreForm();
void PutDefaultAnswers();
void DeleteLine();
void InsertLine();
void BeginNewRecord();

// For the records found
void SearchByCurrentField();
void SelectFirstRow();
void SelectLastRow();
void SelectPreviousRow();
void SelectNextRow();
ResultCode SelectRowOfArgument(int64_t argument);  // the row's number is the high word

void EditDefaultAnswers();
void ToggleBar(uint32_t id);
void ToggleSelectionBuffer();
void SaveMacros();
void UseSettings(uint32_t id);          // loads, saves or deletes them
void RemoveMacros(uint32_t menu_kind);  // those that the user picks

// ---- What they share

// Reads the records found and the one shown again, after a change of many.
void ShowPresentState();

// Returns whether the user lacks the right to an action, and tells him so. Every way to run one leads through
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
