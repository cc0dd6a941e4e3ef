#include "platform/test_hooks.h"

namespace platform {
namespace {

// Steps register while the process starts, before any constructor of this file could run.
constinit const ResetStep* first_step = nullptr;

}  // namespace

ResetStep::ResetStep(Function function) : function_(function), next_(first_step) { first_step = this; }

std::vector<std::string> ResetAll() {
  std::vector<std::string> left_open;
  for (const ResetStep* step = first_step; step; step = step->next_) step->function_(left_open);
  return left_open;
}

}  // namespace platform
