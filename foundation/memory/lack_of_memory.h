// For the work that has to go on when the host's heap is used up: reports of just that, and clean-ups.
#pragma once

#include <new>

// Runs a step that the caller can do without. It ends where memory does.
template <class Step>
void AsFarAsMemoryGoes(Step step) {
  try {
    step();
  } catch (const std::bad_alloc&) {
  }
}
