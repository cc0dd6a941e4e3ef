// Wrappers of kernel objects, and the callbacks of the worlds that show fields on forms of their own.
#include <algorithm>
#include <atomic>
#include <utility>

#include "foundation/instances/instance_table.h"
#include "zqkrnl/wrp.h"

namespace {

// The callbacks of each kind of wrapper, made at the first registration.
InstanceTable<std::array<_WrpClassFnsS, kWrapperKinds>> form_callbacks;

// Sets a callback that is still missing. Class tables are shared by all threads.
template <class Function>
void FillOnce(Function& slot, Function function) {
  Function empty = nullptr;
  std::atomic_ref(slot).compare_exchange_strong(empty, function);
}

void Call(WrapperFunc& slot, void* wrapper) {
  const WrapperFunc function = std::atomic_ref(slot).load();
  if (function && wrapper) function(wrapper);
}

// Returns the callbacks of a kind. They are read anew for each, since a callback may register others.
_WrpClassFnsS FormCallbacks(uint32_t kind) {
  const auto* kinds = form_callbacks.Current();
  return kinds ? (*kinds)[kind] : _WrpClassFnsS{};
}

}  // namespace

void WrpRegisterWrapperV(_WrpClassS* table, uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  if (!table || kind >= kWrapperKinds) return;
  WrapperCallbacks& slots = table->kinds[kind];
  // Creation is set last: whoever can make a wrapper can also count its references.
  FillOnce(slots.detach, detach);
  FillOnce(slots.add_reference, add_reference);
  FillOnce(slots.release, release);
  FillOnce(slots.create, create);
}

void WrpInitWrapperPtrV(void** wrappers) { std::fill_n(wrappers, kWrapperKinds, nullptr); }

void* WrpGetWrapperObjP(void* object, _WrpClassS* table, uint32_t kind, void** wrappers) {
  if (kind >= kWrapperKinds) return nullptr;
  WrapperCallbacks& slots = table->kinds[kind];
  const WrapperCreateFunc create = std::atomic_ref(slots.create).load();
  if (!wrappers[kind] && create) wrappers[kind] = create(object, table);
  void* wrapper = wrappers[kind];
  Call(slots.add_reference, wrapper);
  return wrapper;
}

void WrpSetWrapperObjV(_WrpClassS* table, uint32_t kind, void** wrappers, void* wrapper) {
  // Releasing the wrapper that is being set could be its end.
  if (kind >= kWrapperKinds || wrappers[kind] == wrapper) return;
  Call(table->kinds[kind].release, std::exchange(wrappers[kind], nullptr));
  wrappers[kind] = wrapper;
  Call(table->kinds[kind].add_reference, wrapper);
}

void WrpDetachFromWrapperV(_WrpClassS* table, void** wrappers) {
  for (uint32_t kind = 0; kind < kWrapperKinds; ++kind) {
    if (!wrappers[kind]) continue;
    Call(table->kinds[kind].detach, wrappers[kind]);
    Call(table->kinds[kind].release, std::exchange(wrappers[kind], nullptr));
  }
}

void WrpRegisterClassV(uint32_t kind, const _WrpClassFnsS* callbacks) {
  if (kind >= kWrapperKinds || !MisIsInstInitializedB()) return;
  if (!form_callbacks.Current() && form_callbacks.Make(MisGetCurDataInstIdU()) != kSuccess) return;
  (*form_callbacks.Current())[kind] = callbacks ? *callbacks : _WrpClassFnsS{};
}

void* WrpFindFormByFldH(_FldS* field) {
  for (uint32_t kind = 0; kind < kWrapperKinds; ++kind) {
    const auto find_form = FormCallbacks(kind).find_form;
    if (void* form = find_form ? find_form(field) : nullptr) return form;
  }
  return nullptr;
}

bool WrpSetFocusToFldCtlB(void* first, void* second) {
  for (uint32_t kind = 0; kind < kWrapperKinds; ++kind) {
    const auto set_focus = FormCallbacks(kind).set_focus;
    if (set_focus && set_focus(first, second)) return true;
  }
  return false;
}

void WrpFireFldCtlEventV(uint32_t event, uint64_t argument) {
  for (uint32_t kind = 0; kind < kWrapperKinds; ++kind) {
    if (const auto tell = FormCallbacks(kind).event) tell(event, argument);
  }
}
