// Memory for small allocations when the host's heap is used up: what a user has begun, a save above all, can
// still be ended.
#pragma once

#include <cstddef>
#include <new>

namespace platform {

// Fills the reserve, unless it is full, and returns whether it is full now. The first call makes it.
bool KeepMemoryReserve();

// Returns the new handler that the host has set, or null.
std::new_handler NewHandlerOfHost();

// Throws std::bad_alloc when there isn't so much memory left. This comes before a call of a library that
// would not survive a lack of it.
inline void ExpectMemory(size_t size) { ::operator delete(::operator new(size)); }

}  // namespace platform
