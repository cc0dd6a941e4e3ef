// A file in memory, for functions that read and write by the two callbacks of a medium.
#pragma once

#include <string>

#include "zqkrnl/kxfileserializer.h"

struct MemoryFile {
  std::string bytes = {};
  size_t position = 0;  // where the next read begins
  size_t room = std::string::npos;

  static ResultCode Read(void* user, void* buffer, uint32_t size) {
    auto& self = *static_cast<MemoryFile*>(user);
    if (size > self.bytes.size() - self.position) return kNotFound;
    self.position += self.bytes.copy(static_cast<char*>(buffer), size, self.position);
    return kSuccess;
  }
  static ResultCode Write(void* user, const void* data, uint32_t size) {
    auto& self = *static_cast<MemoryFile*>(user);
    if (self.bytes.size() + size > self.room) return kDestinationFull;
    self.bytes.append(static_cast<const char*>(data), size);
    return kSuccess;
  }
  KXFileSerializerGen Serializer(FileSerializerModeE mode) { return {Read, Write, this, mode, 0}; }
};
