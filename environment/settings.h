// What a data instance keeps of its environment: the block of its settings, and the Env module's own state.
#pragma once

#include <list>

#include "foundation/ciphers/secrets.h"
#include "foundation/instances/instance_table.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/env.h"
#include "zqkrnl/envblock.h"

inline constexpr char16_t kGeneralSection[] = u"WEXHOLM";

// Returns the block of the current data instance, in step with the thread's locale. Without an instance it is
// one with neutral values, which all threads share and the kernel only reads.
_EnvBlockS& CurrentSettings();

// Takes the locale part from the calling thread's locale. An item that the locale lacks stays as it is.
void ReadLocalePart(_EnvBlockS& block);
// Fills in all that a settings file decides; for null, the file is looked for. Returns kAlreadyShown when no
// home folder can be found.
ResultCode ReadSettingsFile(_EnvBlockS& block, const char16_t* path);

// The Env module's own state. It has no clean-up: members free what they own.
struct EnvironmentState {
  char16_t language_text[4] = {};
  uint32_t id_base = 0, id_counter = 0;
  std::list<Wiped<_CatEntryS>> connections;  // those that live in memory only, the oldest first
};
extern InstanceTable<EnvironmentState> environment_states;
