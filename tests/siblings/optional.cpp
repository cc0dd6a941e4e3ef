#include "siblings/optional.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/modules.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"
#include "zqkrnl/env.h"

namespace siblings {
namespace {

std::string calls;

ResultCode ClientServerStart(uint32_t instance) {
  calls += "start " + std::to_string(instance) + ";";
  return kOutOfMemory;
}
void ClientServerEnd(uint32_t flag) { calls += "end " + std::to_string(flag) + ";"; }
ResultCode DictionaryStart() { return kBadHandle; }
ResultCode AnswerPacket(const void* packet, void* answer) {
  *static_cast<char*>(answer) = *static_cast<const char*>(packet);
  return kNotFound;
}

std::u16string ModulePath(const char16_t* base_name) {
  char16_t path[261];
  EnvBuildDllFullPathNameV(base_name, path);
  return path;
}

TEST(OptionalModules, WithoutTheirFilesEveryStartSucceedsAndEveryEndIsQuiet) {
  EXPECT_EQ(CsInitTaskF(1), kSuccess);
  EXPECT_EQ(DddInitF(), kSuccess);
  EXPECT_EQ(MsmqInitTaskF(1), kSuccess);
  EXPECT_EQ(CsAnswerPacketF("x", nullptr), kSuccess);
  CsCleanUpTaskV(1);
  MsmqCleanUpV();
}

TEST(OptionalModules, CallsReachTheEntriesThatAPresentModuleHas) {
  // The answer function is found by its name, start and end by the numbers 208 and 200.
  platform::RegisterLibrary({ModulePath(u"ZQCS"),
                             {{"CsAnswerPacketF", reinterpret_cast<platform::Function>(AnswerPacket)}},
                             {{208, reinterpret_cast<platform::Function>(ClientServerStart)},
                              {200, reinterpret_cast<platform::Function>(ClientServerEnd)}}});
  platform::RegisterLibrary({ModulePath(u"ZQMSMQ"), {}, {}});
  platform::RegisterLibrary(
      {ModulePath(u"ZQDBDD"), {}, {{100, reinterpret_cast<platform::Function>(DictionaryStart)}}});
  char answer = 0;
  EXPECT_EQ(DddInitF(), kBadHandle);
  EXPECT_EQ(CsInitTaskF(3), kOutOfMemory);
  EXPECT_EQ(CsAnswerPacketF("x", &answer), kNotFound);
  EXPECT_EQ(answer, 'x');
  CsCleanUpTaskV(0);
  CsCleanUpTaskV(1);
  EXPECT_EQ(calls, "start 3;end 0;end 1;");
  // The library is there but empty, which has to count as success just like a missing file.
  EXPECT_EQ(MsmqInitTaskF(3), kSuccess) << "a module without the entry";
  platform::ResetAll();
}

}  // namespace
}  // namespace siblings
