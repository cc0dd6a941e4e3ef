// What the pending functions answer until their rooms are built. Tests fill it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "zqkrnl/prg.h"

struct PendingAnswers {
  std::map<std::u16string, std::u16string> atoms;    // of every type, by name
  uint32_t* lines_changed = nullptr;                 // counts the notices that a line has changed
  const struct _CtlPlaceS* control_place = nullptr;  // of every control instance
  class KXGrp* group_of_instances = nullptr;         // of every group instance
  bool components_are_used = false;
  bool tavrix_mode = false, design_mode = false;
  uint32_t control_type = 0;  // of every control
  uint32_t batch_mode = 0;
  uint32_t sort_method = 1, find_method = 1, language_order = 1;
  std::u16string program_name;
  const char16_t* system_name = nullptr;
  std::map<uint32_t, std::u16string> tooltips;  // of actions, by id
  std::vector<ResultCode>* status_bar_errors = nullptr;
  bool debugger_locked = false;
  int32_t assigned_number = 0;
  PrgMessageBoxFunc message_box = nullptr;
  PrgDbErrorFunc database_error = nullptr;
  PrgScriptErrorFunc script_error = nullptr;
  void* message_box_context = nullptr;
  PrgEventHandler event_handler = nullptr;
  ResultCode (*password_check)(const char16_t* user, const char16_t* password) = nullptr;
};
PendingAnswers& Pending();

struct _ModuleS;
// The module of that name in the current data instance, made when it is first asked for.
_ModuleS* PendingModule(const char16_t* system, const char16_t* name);
