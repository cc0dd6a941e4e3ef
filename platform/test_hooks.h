// Bringing the whole layer back to its defaults between two tests.
#pragma once

#include <string>
#include <vector>

namespace platform {

// A file of the layer that keeps state hooks itself in with one of these at namespace scope:
//
//   const ResetStep reset{[](std::vector<std::string>& left_open) { ... }};
//
// The step forgets what tests have set, closes what they left open, and names it in `left_open`.
class ResetStep {
 public:
  using Function = void (*)(std::vector<std::string>& left_open);
  explicit ResetStep(Function function);
  ResetStep(const ResetStep&) = delete;

 private:
  friend std::vector<std::string> ResetAll();
  Function function_;
  const ResetStep* next_;
};

// Runs every step. Answers what was left open: files, events, global blocks, thunks, channels.
std::vector<std::string> ResetAll();

}  // namespace platform
