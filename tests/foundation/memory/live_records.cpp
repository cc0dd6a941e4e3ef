#include "foundation/memory/live_records.h"

#include <gtest/gtest.h>

#include <memory>

#include "tests/support/instance.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using Handles = WithInstance;

TEST_F(Handles, AreAcceptedOnlyAsWhatTheyAre) {
  struct Kind {
    const char* name;
    void* record;
    bool (*accepts)(void*);
  };
  auto errors = std::make_unique<KXErrors>();
  const Kind kinds[] = {
      {"hash list", HashListCreateH(10, 0, -1, 64, 72, nullptr, true),
       [](void* handle) { return HashListIsHndValidB(static_cast<HashList*>(handle)); }},
      {"hash array", HashArrayCreateH(10, 0, true),
       [](void* handle) { return HashArrayIsHndValidB(static_cast<HashArray*>(handle)); }},
      {"undo buffer", UbCreateBufH(1000),
       [](void* handle) { return UbResetF(static_cast<UndoBuffer*>(handle)) == kSuccess; }},
      {"error list", errors.get(), [](void* handle) { return KXErrors::IsHndValidB(handle); }},
      {"error", errors->AddH(1), [](void* handle) { return KXError::IsHndValidB(handle); }},
  };

  void* freed = MemAllocP(500);
  MemFreeF(freed);
  auto* in_block = static_cast<char16_t*>(MemAllocP(1000));
  std::fill_n(in_block, 499, u'x');
  std::u16string of_the_host(11, u'x');
  std::vector<void*> strangers = {nullptr, freed, const_cast<char16_t*>(u"a constant text")};
  for (uintptr_t number : {uintptr_t{1}, uintptr_t{0x1234568}, uintptr_t{1} << 63, ~uintptr_t{7}})
    strangers.push_back(reinterpret_cast<void*>(number));
  for (int offset = 0; offset < 24; ++offset) {
    for (char16_t* text : {in_block, of_the_host.data()})
      strangers.push_back(reinterpret_cast<char*>(text) + offset);
  }

  for (const Kind& kind : kinds) {
    for (const Kind& other : kinds)
      EXPECT_EQ(kind.accepts(other.record), &kind == &other) << other.name << " as " << kind.name;
    for (void* stranger : strangers) EXPECT_FALSE(kind.accepts(stranger)) << stranger << " as " << kind.name;
  }
}

}  // namespace
