#include "foundation/instances/instance_table.h"

namespace {

// The list of all tables. They are static objects, so it is complete before the first instance can start.
InstanceTableBase* first_table = nullptr;

}  // namespace

InstanceTableBase::InstanceTableBase() : next_(first_table) { first_table = this; }

void InstanceTableBase::ClearAll(uint32_t instance) {
  for (InstanceTableBase* table = first_table; table; table = table->next_) table->Clear(instance);
}
