// Security blocks and profiles, as the sources of this folder share them.
#pragma once

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "program/security/lists.h"

struct _SecurityS {
  security::HostMemory memory;
  _DbConnectS* connection;
  uint64_t serial;                         // tells it from a later block at its address
  std::unique_ptr<security::Lists> lists;  // null while it is loaded, and after a failure
  std::vector<_ProfileS*> profiles;        // its own; they point into the lists
  void* wrappers[3];
};

namespace security {

// The handles of a data instance. They lie in the host's memory, so only these lists can tell that they live.
struct Handles {
  std::vector<_SecurityS*> blocks;
  std::unordered_set<const void*> profiles;
  uint64_t blocks_made = 0;
};
Handles* CurrentHandles();

// Reads the block from the repository when it holds a copy, which may be damaged: before a refusal. Frees the
// profiles then. False when there is nothing newer to ask.
bool ReadInsteadOfCopy(_SecurityS* block);

// Records that keep, as `memory`, the functions that they themselves were allocated with.
template <class Record>
void Delete(Record* record) {
  HostMemory memory = record->memory;
  std::pmr::polymorphic_allocator<>(&memory).delete_object(record);
}

}  // namespace security
