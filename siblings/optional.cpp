#include "siblings/optional.h"

#include "platform/modules.h"
#include "zqkrnl/env.h"

namespace siblings {
namespace {

// Returns the entry of a module that the kernel has loaded, or null.
template <class Entry, class Name>
Entry FindEntry(const char16_t* base_name, Name name) {
  char16_t path[kPathSize];
  EnvBuildDllFullPathNameV(base_name, path);
  platform::Handle module = platform::GetModuleHandleW(path);
  return module ? reinterpret_cast<Entry>(platform::GetProcAddress(module, name)) : nullptr;
}

using Start = ResultCode (*)(uint32_t instance);

}  // namespace

ResultCode CsInitTaskF(uint32_t instance) {
  auto start = FindEntry<Start>(u"ZQCS", 208u);
  return start ? start(instance) : kSuccess;
}

void CsCleanUpTaskV(uint32_t flag) {
  if (auto end = FindEntry<void (*)(uint32_t)>(u"ZQCS", 200u)) end(flag);
}

ResultCode CsAnswerPacketF(const void* packet, void* answer) {
  auto answer_packet = FindEntry<ResultCode (*)(const void*, void*)>(u"ZQCS", "CsAnswerPacketF");
  return answer_packet ? answer_packet(packet, answer) : kSuccess;
}

ResultCode DddInitF() {
  auto start = FindEntry<ResultCode (*)()>(u"ZQDBDD", 100u);
  return start ? start() : kSuccess;
}

ResultCode MsmqInitTaskF(uint32_t instance) {
  auto start = FindEntry<Start>(u"ZQMSMQ", 110u);
  return start ? start(instance) : kSuccess;
}

void MsmqCleanUpV() {
  if (auto end = FindEntry<void (*)()>(u"ZQMSMQ", 101u)) end();
}

}  // namespace siblings
