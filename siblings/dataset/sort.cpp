// Sorting and merging of data sets. Both first make a key record for each element and order those, which
// calls the caller but changes nothing. Only then, and if the sets are still what they were, do elements
// move.
#include <algorithm>
#include <cstring>

#include "platform/text.h"
#include "siblings/dataset/store.h"

namespace siblings {

namespace {

constexpr size_t Aligned(size_t size) {
  constexpr size_t kAlignment = alignof(std::max_align_t);
  return (size + kAlignment - 1) / kAlignment * kAlignment;
}

// Tells whether the elements of a set may still be touched after a callback.
class Watch {
 public:
  explicit Watch(DsetHandle handle) : handle_(handle), changes_(FindDataSet(handle)->changes) {}
  ResultCode Check() const {
    const DataSet* set = FindDataSet(handle_);
    if (!set) return kBadHandle;
    return set->changes == changes_ ? kSuccess : kInUse;
  }

 private:
  DsetHandle handle_;
  uint64_t changes_;
};

struct Ordering {
  uint32_t key_size;
  DsetKeyFunc make_key;
  DsetCompareFunc compare;
  void* context;
};

struct Keyed {
  const void* key;
  Element* element;
};

// A range of a set in the order of its keys.
class SortedRange {
 public:
  ResultCode Make(DsetHandle handle, uint32_t first, uint32_t end, Ordering ordering) {
    const DataSet& set = *FindDataSet(handle);
    const Watch watch(handle);
    std::vector<Element*> elements = set.order.Range(first, end);
    items_.reserve(elements.size());
    // The callback gets a copy, which lives whatever it does to the set and can be read as a whole record.
    std::vector<std::byte> data(std::max(set.buffer_size, 1u));
    for (Element* element : elements) {
      if (element->size > data.size()) return kInUse;
      size_t size = element->size;
      std::byte* key = RoomForKey(ordering.key_size);
      std::memcpy(data.data(), set.DataOf(*element), size);
      const uint32_t used = ordering.make_key(ordering.context, data.data(), key);
      if (used == kDsetNoKey) return kOutOfMemory;
      free_ = free_.subspan(Aligned(std::min(used, ordering.key_size)));
      if (ResultCode result = watch.Check()) return result;
      std::memset(data.data(), 0, size);
      items_.push_back({key, element});
    }
    auto compare = [](void* own, const void* a, const void* b) -> int {
      const Ordering& by = *static_cast<Ordering*>(own);
      return by.compare(by.context, static_cast<const Keyed*>(a)->key, static_cast<const Keyed*>(b)->key);
    };
    platform::qsort_s(items_.data(), items_.size(), sizeof(Keyed), compare, &ordering);
    return watch.Check();
  }

  std::span<const Keyed> items() const { return items_; }

 private:
  // Returns room for a key of at most that size. Keys lie one after the other, each as long as it turned out:
  // the size that is announced for a text is that of its field.
  std::byte* RoomForKey(uint32_t most) {
    if (blocks_.empty() || free_.size() < Aligned(most)) {
      const size_t size = std::max<size_t>(4 * Aligned(most), 16 * 1024);
      std::byte* block = blocks_.emplace_back(NewRawBytes(size)).get();
      std::memset(block, 0, size);
      free_ = {block, size};
    }
    return free_.data();
  }

  std::vector<RawBytes> blocks_;
  std::span<std::byte> free_;  // the rest of the last block
  std::vector<Keyed> items_;
};

struct MergeStep {
  enum Action { kKeep, kRemove, kTake } action;
  Element* element;  // of the source for kTake
};

std::vector<MergeStep> PlanMerge(std::span<const Keyed> own, std::span<const Keyed> incoming, uint32_t mode,
                                 const Ordering& ordering) {
  std::vector<MergeStep> steps;
  steps.reserve(own.size() + incoming.size());
  auto compare = [&](const Keyed& a, const Keyed& b) {
    return ordering.compare(ordering.context, a.key, b.key);
  };
  auto next = own.begin();
  const Keyed* matched = nullptr;  // the last of the target that had an incoming key
  for (const Keyed& item : incoming) {
    for (int32_t order; next != own.end() && (order = compare(*next, item)) <= 0; ++next) {
      matched = order == 0 ? &*next : nullptr;
      steps.push_back(
          {matched && mode == kDsetMergeReplacing ? MergeStep::kRemove : MergeStep::kKeep, next->element});
    }
    bool is_known = mode == kDsetMergeMissing && matched && compare(*matched, item) == 0;
    if (!is_known) steps.push_back({MergeStep::kTake, item.element});
  }
  for (; next != own.end(); ++next) steps.push_back({MergeStep::kKeep, next->element});
  return steps;
}

// What the line callback is told, with the headers as they were before the merge.
struct Notices {
  std::vector<uint64_t> bookmarks;  // of the new element; 0 for one that was removed
  std::vector<std::byte> headers;
};

// Carries out the merge. All that can fail comes before the first change.
Notices ApplyMerge(DataSet& target, const DataSet& source, const std::vector<MergeStep>& steps,
                   bool copies_headers, uint32_t* current) {
  Notices notices;
  decltype(target.elements) taken;
  std::vector<Element*> order;
  order.reserve(steps.size() + 1);
  std::vector<uint64_t> removed;
  if (target.order.count() > 0) order.push_back(&target.order[0]);
  auto take = [&](const void* header, const void* data, uint32_t size) {
    std::unique_ptr<Element> element = target.NewElement(header, data, size);
    order.push_back(element.get());
    return taken.emplace(element->bookmark, std::move(element)).first->first;
  };
  if (order.empty() && !steps.empty()) take(nullptr, nullptr, 0);

  bool has_current = current && *current != 0 && *current < target.order.count();
  const Element* followed = has_current ? &target.order[*current] : nullptr;
  size_t followed_to = 0;
  for (const auto& [action, element] : steps) {
    if (element == followed) followed_to = order.size();
    if (action == MergeStep::kKeep) {
      order.push_back(element);
      continue;
    }
    const std::byte* header = element->bytes.get();
    notices.headers.insert(notices.headers.end(), header, header + target.header_size);
    if (action == MergeStep::kRemove) removed.push_back(element->bookmark);
    notices.bookmarks.push_back(action == MergeStep::kRemove ? 0
                                                             : take(copies_headers ? header : nullptr,
                                                                    source.DataOf(*element), element->size));
  }
  target.elements.reserve(target.elements.size() + taken.size());
  try {
    target.order = Sequence(order);
  } catch (const std::bad_alloc&) {
    target.order.Claim();
    throw;
  }

  target.elements.merge(taken);
  for (uint64_t bookmark : removed) target.elements.erase(bookmark);
  target.has_outgrown_elements |= source.has_outgrown_elements || source.record_size < target.record_size;
  target.changes += 1;
  if (has_current) *current = static_cast<uint32_t>(std::min(followed_to, order.size() - 1));
  return notices;
}

// Calls the line callback. The target is whole by now, and is looked up anew after each call.
ResultCode Tell(DsetHandle handle, const Notices& notices, std::span<std::byte> header, DsetLineFunc on_line,
                void* context) {
  ResultCode first_failure = kSuccess;
  const size_t size = FindDataSet(handle)->header_size;
  std::byte *written = header.data(), *incoming = header.data() + header.size() / 2;
  for (size_t i = 0; i < notices.bookmarks.size(); ++i) {
    const uint64_t bookmark = notices.bookmarks[i];
    std::ranges::fill(header, std::byte());
    std::copy_n(notices.headers.begin() + i * size, size, bookmark ? incoming : written);
    ResultCode result = on_line(written, bookmark ? incoming : nullptr, context);
    if (first_failure == kSuccess) first_failure = result;
    DataSet* target = FindDataSet(handle);
    if (!target) return kBadHandle;
    if (auto found = target->elements.find(bookmark); found != target->elements.end())
      std::copy_n(written, size, found->second->bytes.get());
  }
  return first_failure;
}

}  // namespace

ResultCode DsetSortF(DsetHandle handle, uint32_t first, uint32_t last, uint32_t, uint32_t key_size,
                     DsetKeyFunc make_key, DsetCompareFunc compare, uint32_t* current, void* context) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) -> ResultCode {
    if (first > last) return kSuccess;
    if (last >= set.order.count() || !make_key || !compare) return kBadParameter;
    SortedRange sorted;
    if (ResultCode result = sorted.Make(handle, first, last + 1, {key_size, make_key, compare, context}))
      return result;
    bool has_current = current && *current != 0 && *current >= first && *current <= last;
    const Element* followed = has_current ? &set.order[*current] : nullptr;
    uint32_t index = first;
    for (const Keyed& item : sorted.items()) set.order.Replace(index++, *item.element);
    if (followed) *current = set.order.IndexOf(*followed);
    set.changes += 1;
    return kSuccess;
  });
}

ResultCode DsetMergeF(DsetHandle target, DsetHandle source, uint32_t, uint32_t key_size, DsetKeyFunc make_key,
                      DsetCompareFunc compare, uint32_t* current, uint32_t* count, void* context,
                      uint32_t mode, DsetLineFunc on_line) {
  return Operate(FindDataSet(target), target, [&](DataSet& to) -> ResultCode {
    const DataSet* from = FindDataSet(source);
    if (count) *count = to.order.count();
    if (!from) return source ? kBadHandle : kSuccess;
    if (from == &to || mode > kDsetMergeReplacing || from->header_size != to.header_size || !make_key ||
        !compare)
      return kBadParameter;

    const Ordering ordering{key_size, make_key, compare, context};
    const Watch target_watch(target), source_watch(source);
    SortedRange own, incoming;
    ResultCode result = own.Make(target, 1, std::max(to.order.count(), 1u), ordering);
    if (!result) result = source_watch.Check();
    if (!result) result = incoming.Make(source, 1, std::max(from->order.count(), 1u), ordering);
    if (result) return result;
    std::vector<MergeStep> steps = PlanMerge(own.items(), incoming.items(), mode, ordering);
    if ((result = target_watch.Check()) || (result = source_watch.Check())) return result;
    if (std::ranges::any_of(steps,
                            [&](const MergeStep& step) { return step.element->size > to.buffer_size; }))
      return kBadParameter;

    std::vector<std::byte> two_headers(2 * Aligned(size_t{to.header_size} + 1));
    Notices notices = ApplyMerge(to, *from, steps, !on_line, current);
    if (count) *count = to.order.count();
    return on_line ? Tell(target, notices, two_headers, on_line, context) : kSuccess;
  });
}

}  // namespace siblings
