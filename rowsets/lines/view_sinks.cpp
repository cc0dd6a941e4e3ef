// View sinks, and what the user of an instance is allowed to do.
#include "rowsets/cards/card.h"
#include "rowsets/instances/instance.h"

using cards::LineOperation;

namespace {

auto FindSink(_GrpInstS& instance, uint64_t key) {
  return std::ranges::find(instance.sinks, key, &ViewSink::key);
}

bool Allows(const _GrpInstS* instance, LineOperation operation) {
  if (!IsInstance(instance)) return false;
  if (const std::optional<bool> own = cards::AllowanceIn(instance->allowances, operation)) return *own;
  return !instance->card_group || cards::Allows(*instance->card_group, operation);
}

ResultCode Allow(_GrpInstS* instance, LineOperation operation, const uint32_t* allowed) {
  if (!IsInstance(instance)) return kBadHandle;
  cards::SetAllowance(instance->allowances, operation, allowed);
  return kSuccess;
}

}  // namespace

// ---- Sinks

ResultCode GinstRegisterViewSinkF(_GrpInstS* instance, uint64_t key, GinstViewSinkFunc sink) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!sink) return kBadParameter;
  if (FindSink(*instance, key) != instance->sinks.end()) return kAlreadyExists;
  instance->sinks.push_back({key, sink});
  return kSuccess;
}

ResultCode GinstUnregisterViewSinkF(_GrpInstS* instance, uint64_t key) {
  if (!IsInstance(instance)) return kBadHandle;
  return std::erase_if(instance->sinks, [&](const ViewSink& sink) { return sink.key == key; }) ? kSuccess
                                                                                               : kNotFound;
}

ResultCode NotifySinks(_GrpInstS& instance, uint32_t notice, int64_t first, int64_t second) {
  const InstanceRef alive(instance);
  for (const ViewSink& listed : std::vector(instance.sinks)) {
    const auto sink = FindSink(instance, listed.key);
    if (sink == instance.sinks.end()) continue;  // an earlier one has unregistered it
    const uint32_t answer = sink->callback(listed.key, &instance, notice, first, second);
    if (!alive) return kBadHandle;
    if (answer) return answer;
  }
  return kSuccess;
}

ResultCode GinstNotifyViewSinksF(_GrpInstS* instance, uint32_t notice, void* object, uint64_t argument) {
  if (!IsInstance(instance)) return kBadHandle;
  return NotifySinks(*instance, notice, reinterpret_cast<int64_t>(object), static_cast<int64_t>(argument));
}

// ---- Allowances

bool GinstAllowChangeLineB(_GrpInstS* instance) { return Allows(instance, LineOperation::kChange); }
bool GinstAllowDeleteLineB(_GrpInstS* instance) { return Allows(instance, LineOperation::kDelete); }
bool GinstAllowInsertLineB(_GrpInstS* instance) { return Allows(instance, LineOperation::kInsert); }

ResultCode GinstSetAllowChangeLineF(_GrpInstS* instance, const uint32_t* allowed) {
  return Allow(instance, LineOperation::kChange, allowed);
}

ResultCode GinstSetAllowDeleteLineF(_GrpInstS* instance, const uint32_t* allowed) {
  return Allow(instance, LineOperation::kDelete, allowed);
}

ResultCode GinstSetAllowInsertLineF(_GrpInstS* instance, const uint32_t* allowed) {
  return Allow(instance, LineOperation::kInsert, allowed);
}

void GinstPutAllowChangeLineV(_GrpInstS* instance, const uint32_t* allowed) {
  Allow(instance, LineOperation::kChange, allowed);
}

void GinstPutAllowDeleteLineV(_GrpInstS* instance, const uint32_t* allowed) {
  Allow(instance, LineOperation::kDelete, allowed);
}

void GinstPutAllowInsertLineV(_GrpInstS* instance, const uint32_t* allowed) {
  Allow(instance, LineOperation::kInsert, allowed);
}

uint8_t GinstGetRestrictionE(_GrpInstS* instance) { return IsInstance(instance) ? instance->allowances : 0; }

ResultCode GinstSetRestrictionF(_GrpInstS* instance, uint8_t allowances) {
  if (!IsInstance(instance)) return kBadHandle;
  instance->allowances = allowances;
  return kSuccess;
}
