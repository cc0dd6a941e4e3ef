// Libraries of the host that are loaded on first use, so that a process that never needs one does not pay for
// it. One record per library:
//
//   struct Compressor : HostLibrary {
//     Compressor() : HostLibrary("z") {}
//     ZQ_HOST_FUNCTION(compress);
//   };
//   static const Compressor& compressor = *new Compressor;
//   if (compressor) compressor.compress(...);
#pragma once

#include <dlfcn.h>

#include <string_view>

namespace platform {

class HostLibrary {
 public:
  // A library that the kernel was built with goes by its name (cmake/host_libraries.cmake), which loads the
  // version whose headers the kernel knows. Any other goes by its file.
  explicit HostLibrary(const char* name);
  HostLibrary(const HostLibrary&) = delete;
  // Returns false where the host has no such library, or one without a function that is needed.
  explicit operator bool() const { return is_complete_; }
  // Returns the file of a library as messages name it: "libxml2.so.2".
  static std::string_view FileOf(std::string_view name);

 protected:
  template <class Function>
  Function Find(const char* name) {
    void* found = file_ ? dlsym(file_, name) : nullptr;
    is_complete_ = is_complete_ && found;
    return reinterpret_cast<Function>(found);
  }

 private:
  void* const file_;
  bool is_complete_;
};

// The member has the name and the type of the function that the library's header declares.
#define ZQ_HOST_FUNCTION(name) decltype(&::name) const name = Find<decltype(&::name)>(#name)

}  // namespace platform
