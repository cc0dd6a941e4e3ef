#include "environment/window_state.h"
#include "foundation/internal_error.h"
#include "siblings/localcomm.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/tasks.h"

InstanceTable<WindowServiceState> window_service_states;

ResultCode WutInitTaskF(uint32_t instance) { return window_service_states.Make(instance); }

void WutCleanUpTaskV(uint32_t) {
  WindowServiceState* state = window_service_states.Current();
  if (!state) return;
  if (state->channel) Expect(siblings::CommCloseChannel(state->channel), Place(WutError::kChannelNotClosed));
  window_service_states.Clear(MisGetCurDataInstIdU());
}
