// For the work that has to go on when the host's heap is used up: reports of just that, and clean-ups.
#pragma once

#include <new>

#include "zqkrnl/err.h"

// Runs a step that the caller can do without. It ends where memory does.
template <class Step>
void AsFarAsMemoryGoes(Step step) {
  try {
    step();
  } catch (const std::bad_alloc&) {
  }
}

// For what the user has begun: it ends where memory does, and he is told. False when that has happened.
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
