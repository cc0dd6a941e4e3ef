// Counts the data sets of the current data instance and their elements.
#pragma once

#include "siblings/dataset/store.h"

struct LiveDataSets {
  size_t sets = 0, elements = 0;
  bool operator==(const LiveDataSets&) const = default;
};

inline LiveDataSets CountDataSets() {
  LiveDataSets counts;
  const siblings::DataSets* all = siblings::data_sets.Current();
  for (siblings::DsetHandle set : all ? all->Handles() : std::vector<siblings::DsetHandle>()) {
    counts.sets += 1;
    counts.elements += all->Find(set)->elements.size();
  }
  return counts;
}

// Lets the next element that is added or saved find no memory.
inline void FailNextElement() {
  platform::PlanFailure({.operation = platform::Operation::kMalloc, .name_part = u"data set", .fail = 1});
}
