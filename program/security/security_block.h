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
  std::vector<_ProfileS*> profiles;        // those loaded from this block; they point into the lists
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

// Reads the block from the repository, and frees its profiles, if it was read from a cache file. Call it
// before a refusal, since such a copy may be wrong. Returns false when the block stays as it was.
bool ReadInsteadOfCopy(_SecurityS* block);

// Deletes a record that keeps, as `memory`, the functions that it was allocated with.
template <class Record>
void Delete(Record* record) {
  HostMemory memory = record->memory;
  std::pmr::polymorphic_allocator<>(&memory).delete_object(record);
}

}  // namespace security
