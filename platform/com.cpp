#include "platform/com.h"

#include <algorithm>
#include <mutex>

namespace platform {
namespace {

thread_local int32_t initialize_count = 0;

struct RunningObjectTable {
  std::mutex mutex;
  std::vector<RunningObject> objects;
};

RunningObjectTable& Table() {
  static auto* table = new RunningObjectTable;
  return *table;
}

}  // namespace

void OleInitialize() { ++initialize_count; }
void OleUninitialize() {
  if (initialize_count > 0) --initialize_count;
}
int32_t OleInitializeCount() { return initialize_count; }

void AddRunningObject(const RunningObject& object) {
  std::lock_guard guard(Table().mutex);
  auto& objects = Table().objects;
  if (std::ranges::find(objects, object) == objects.end()) objects.push_back(object);
}

void RemoveRunningObject(uint32_t instance) {
  std::lock_guard guard(Table().mutex);
  std::erase_if(Table().objects, [=](const RunningObject& object) { return object.instance == instance; });
}

std::vector<RunningObject> RunningObjects() {
  std::lock_guard guard(Table().mutex);
  return Table().objects;
}

}  // namespace platform
