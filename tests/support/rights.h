// Rights for tests that have no repository.
#pragma once

#include <utility>

#include "program/security/security_block.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/prg.h"

// Gives the program a profile in which only these entries of "$SYSTEM" exist, with these values.
inline void UseRights(std::initializer_list<std::pair<std::u16string, std::u16string>> values) {
  security::HostMemory memory(nullptr, nullptr);
  auto lists = std::make_unique<security::Lists>(memory);
  for (const auto& [id, value] : values) {
    const security::Text kept = lists->Keep(value);
    lists->entries.Add({{security::kAllSystems, lists->Keep(id)}, security::Entry::kBoolean, kept, kept, 1});
  }
  auto* block =
      new (memory.allocate(sizeof(_SecurityS))) _SecurityS{memory, nullptr, 0, std::move(lists), {}, {}};
  security::CurrentHandles()->blocks.push_back(block);
  _ProfileS* profile = nullptr;
  ProtLoadProfileF(nullptr, nullptr, block, u"$SUPERUSER", u"", u"", 1, &profile);
  PrgSetProfileHndV(profile);
}
