// Some work has to go on when the host's heap is used up: reports of just that, and clean-ups.
#pragma once

#include <new>

#include "zqkrnl/err.h"

// Runs a step that the caller can do without. When memory runs out, the step ends there.
template <class Step>
void AsFarAsMemoryGoes(Step step) {
  try {
    step();
  } catch (const std::bad_alloc&) {
  }
}

// Runs what the user has begun. When memory runs out it ends there, the user is told, and this returns false.
template <class Step>
bool OrTellLackOfMemory(Step step) {
  try {
    step();
    return true;
  } catch (const std::bad_alloc&) {
    ErrDispOOMV();
    return false;
  }
}
