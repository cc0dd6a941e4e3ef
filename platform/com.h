// COM start per thread, counted, and the running-object table: a list in the process.
#pragma once

#include <vector>

#include "platform/base.h"

namespace platform {

void OleInitialize();
void OleUninitialize();        // harmless without a start
int32_t OleInitializeCount();  // of the calling thread

struct RunningObject {
  uint32_t instance;
  std::u16string system, program;
  bool operator==(const RunningObject&) const = default;
};
void AddRunningObject(const RunningObject& object);  // once
void RemoveRunningObject(uint32_t instance);         // harmless when it was never added
std::vector<RunningObject> RunningObjects();

}  // namespace platform
