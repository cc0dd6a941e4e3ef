// The state that a module keeps per data instance.
#pragma once

#include <array>
#include <memory>
#include <new>

#include "zqkrnl/mis.h"

// Every InstanceTable registers itself here, so that the end of an instance can empty the entries that no
// clean-up emptied.
class InstanceTableBase {
 public:
  static void ClearAll(uint32_t instance);

 protected:
  InstanceTableBase();
  virtual ~InstanceTableBase() = default;
  virtual void Clear(uint32_t instance) = 0;

 private:
  InstanceTableBase* next_;
};

// A module keeps its states in one table, which it uses so:
//
//   static InstanceTable<State> states;
//   ResultCode FooInitTaskF(uint32_t instance) { return states.Make(instance); }
//   State* state = states.Current();  // null when the calling thread has no instance
template <class State>
class InstanceTable final : InstanceTableBase {
 public:
  // Makes the state for a data instance that starts. Returns kOutOfMemory without memory.
  ResultCode Make(uint32_t instance) {
    states_[instance].reset(new (std::nothrow) State());
    return states_[instance] ? kSuccess : kOutOfMemory;
  }
  void Clear(uint32_t instance) override { states_[instance].reset(); }

  State* Current() const {
    uint32_t instance = MisGetCurDataInstIdU();
    return instance < states_.size() ? states_[instance].get() : nullptr;
  }

 private:
  std::array<std::unique_ptr<State>, kMostInstances> states_;
};
