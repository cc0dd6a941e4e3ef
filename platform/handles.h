// The one table behind all handles of the layer: files, searches, events, modules, global memory.
// A handle carries a generation count, so a closed or foreign value is recognised and never dereferenced.
#pragma once

#include <memory>
#include <string>

#include "platform/base.h"

namespace platform {

// What a handle stands for. Derived classes are found by their type.
struct Object {
  virtual ~Object() = default;
  // Ends the object for CloseHandle. When it returns false it has left an error number; the handle is gone
  // all the same.
  virtual bool Close() { return true; }
  // Returns false for an object that only a function of its own may end: CloseHandle refuses it.
  virtual bool IsClosable() const { return true; }
  // Returns the name for the report of what was left open (test_hooks.h).
  virtual const char* Kind() const = 0;
};

Handle AddHandle(std::shared_ptr<Object> object);

// Returns the object of a live handle, else null with kErrorInvalidHandle.
std::shared_ptr<Object> FindObject(Handle handle);

template <class T>
std::shared_ptr<T> FindObject(Handle handle) {
  auto object = std::dynamic_pointer_cast<T>(FindObject(handle));
  if (!object) SetLastError(kErrorInvalidHandle);
  return object;
}

// Takes a handle out of the table and returns its object, or null with kErrorInvalidHandle when it is not
// live.
std::shared_ptr<Object> RemoveHandle(Handle handle);

// Closes a file, an event or a search. A second close is refused.
bool CloseHandle(Handle handle);

}  // namespace platform
