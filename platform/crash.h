// Faults that nobody handles: the process's filter sees them before the process ends.
#pragma once

#include <functional>

#include "platform/base.h"

namespace platform {

struct ExceptionInformation {
  uint32_t code;        // the host's signal number
  const void* address;  // what the failing instruction touched; null for an abort
  uint32_t thread;
  const void* context;  // ucontext_t of the failing thread
};

// A filter runs on the failing thread, may open files and allocate, and returns 0. The fault then goes to the
// action that was there before: a host's own handler, or the end of the process with its core file. A second
// fault inside the filter, or ten seconds without an end, leads there at once.
using ExceptionFilter = int32_t (*)(const ExceptionInformation& information);

// Installs a filter; null puts the former actions back. Returns the filter that was installed before.
ExceptionFilter SetUnhandledExceptionFilter(ExceptionFilter filter);

// Gives the calling thread a stack for the filter, so that it also runs after a stack overflow. Every thread
// that starts a data instance calls this; once is enough, more do no harm.
void PrepareFaultStack();

// Calls the function with exception information as of an access fault here and now, and goes on.
void WithFaultInformation(const std::function<void(const ExceptionInformation&)>& function);

}  // namespace platform
