// Data sets: their life and their elements. A set owns its elements in a table by bookmark; their order is a
// Sequence beside it.
#include "siblings/dataset.h"

#include <algorithm>
#include <cstring>

#include "platform/memory.h"
#include "platform/process.h"
#include "siblings/dataset/store.h"
#include "siblings/tasks.h"
#include "zqkrnl/safe.h"

namespace siblings {

namespace {

// Keeps the elements of each set in a table by bookmark, which owns them, and their order in a
// Sequence of plain pointers. Data passes through the set's one work buffer: a caller fills it
// before adding or saving and reads it after finding, so each load overwrites the last. Steps that
// can throw come before the first lasting change, or are undone. Adding, removing and reordering
// raise `changes`, by which sorting and merging notice that a callback has interfered.
constexpr uint32_t kMostElements = INT32_MAX;

// Call this before an element is written, so that tests can plan its failure.
void AskForElement() {
  if (platform::Planned(platform::Operation::kMalloc, u"data set").fails) throw std::bad_alloc();
}

Element* FindElement(DsetHandle handle, uint32_t index) {
  DataSet* set = FindDataSet(handle);
  return set && index < set->order.count() ? &set->order[index] : nullptr;
}

// Adds an element. It gets a new bookmark, unless it is given one.
ResultCode Add(DataSet& set, uint32_t index, uint32_t size, const void* header, uint64_t bookmark = 0) {
  if (index > set.order.count() || size > set.buffer_size) return kBadParameter;
  // Indexes must fit an int32_t, since DsetFindBookmarkI returns them as one and needs -1 for
  // none.
  if (set.order.count() == kMostElements) return kOutOfMemory;
  std::unique_ptr<Element> element = set.NewElement(header, size ? set.WorkBuffer() : nullptr, size);
  if (bookmark) element->bookmark = bookmark;
  auto added = set.elements.emplace(element->bookmark, std::move(element)).first;
  try {
    set.order.Insert(index, *added->second);
  } catch (const std::bad_alloc&) {
    // Otherwise the table would own an element that has no place in the order: it would not be
    // counted, yet its bookmark would be taken.
    set.elements.erase(added);
    throw;
  }
  set.changes += 1;
  return kSuccess;
}

// Keeps the Element object and replaces at most its bytes, so the pointer in the order stays
// valid. `changes` is not raised, so Watch in sort.cpp does not notice a rewrite.
ResultCode Rewrite(DataSet& set, Element& element, uint32_t size, const void* header) {
  if (size > set.buffer_size) return kBadParameter;
  // The buffer may have to be made here, which can throw, so this comes before the element is
  // touched.
  const std::byte* data = size ? set.WorkBuffer() : nullptr;
  // A block is replaced when it is too small or less than a quarter would be used. With room for
  // 100, size 25 stays in place, while size 24 gets a new block of exactly 24.
  if (size > element.room || size < element.room / 4) {
    RawBytes bytes = NewRawBytes(size_t{set.header_size} + size);
    std::memcpy(bytes.get(), element.bytes.get(), set.header_size);
    element.bytes = std::move(bytes);
    element.room = size;
  }
  if (header) std::memcpy(element.bytes.get(), header, set.header_size);
  std::copy_n(data, size, set.DataOf(element));
  element.size = size;
  return kSuccess;
}

void SetWrappers(Element& element, const Element::Wrappers& wrappers) {
  // Three nulls are stored as no array at all, and WrappersOf turns that back into three nulls.
  if (wrappers == Element::Wrappers()) return element.wrappers.reset();
  if (!element.wrappers) {
    AskForMemory();
    element.wrappers = std::make_unique<Element::Wrappers>();
  }
  *element.wrappers = wrappers;
}

Element::Wrappers WrappersOf(const Element& element) {
  return element.wrappers ? *element.wrappers : Element::Wrappers();
}

}  // namespace

InstanceBlocks<DataSets> data_sets;

RawBytes NewRawBytes(size_t size) {
  // At least one byte is asked for: a malloc of 0 bytes may return null, which would pass for a
  // shortage.
  RawBytes bytes(static_cast<std::byte*>(platform::PlainMalloc(std::max<size_t>(size, 1))));
  if (!bytes) throw std::bad_alloc();
  return bytes;
}

// Puts header and data into one block, header first, without spare room. A bookmark is used up
// even if the caller then drops the element, so a failed insertion can leave a gap. `data` may be
// null only for size 0.
std::unique_ptr<Element> DataSet::NewElement(const void* header, const void* data, uint32_t size) {
  auto element =
      std::make_unique<Element>(NewRawBytes(size_t{header_size} + size), size, size, ++last_bookmark);
  header ? std::memcpy(element->bytes.get(), header, header_size)
         : std::memset(element->bytes.get(), 0, header_size);
  std::copy_n(static_cast<const std::byte*>(data), size, DataOf(*element));
  return element;
}

std::byte* DataSet::WorkBuffer() {
  if (!buffer) buffer = NewRawBytes(buffer_size);
  return buffer.get();
}

DataSet* FindDataSet(DsetHandle handle) {
  DataSets* block = data_sets.Current();
  return block ? block->Find(handle) : nullptr;
}

// ---- Life

ResultCode DsetInitTaskF(uint32_t instance) { return data_sets.Make(instance); }

void DsetCleanUpTaskV(uint32_t flag) {
  std::unique_ptr<DataSets> block = data_sets.Take();
  if (block && flag != 0) Abandon(std::move(block));
}

DsetHandle DsetCreateH(uint32_t record_size, uint32_t, uint32_t, uint32_t, const char16_t*,
                       uint32_t header_size) {
  DsetHandle handle = nullptr;
  if (DataSets* block = data_sets.Current()) {
    Attempt([&] {
      AskForMemory();
      handle = block->Add(std::make_unique<DataSet>(record_size, header_size, record_size));
      return kSuccess;
    });
  }
  return handle;
}

void DsetFreeV(DsetHandle set, uint32_t place) {
  DataSets* block = data_sets.Current();
  if (block && set && !block->Remove(set) && SafeDispIntErrV(kBadHandle, place)) platform::DebugBreak();
}

void* DsetGetWorkBufP(DsetHandle handle) {
  void* buffer = nullptr;
  if (DataSet* set = FindDataSet(handle)) {
    Attempt([&] {
      buffer = set->WorkBuffer();
      return kSuccess;
    });
  }
  return buffer;
}

ResultCode DsetSetRecordSizeF(DsetHandle handle, uint32_t size) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    // Without a buffer there is nothing to carry over, and WorkBuffer makes one later at the new
    // size. The allocation precedes all changes, so its failure leaves the set as it was.
    if (set.buffer && size > set.buffer_size) {
      RawBytes buffer = NewRawBytes(size);
      std::memcpy(buffer.get(), set.buffer.get(), set.buffer_size);
      set.buffer = std::move(buffer);
    }
    // Notes that elements may be shorter than the records now read, so that DsetFindElemF fills up
    // with zeros. It compares with the current record size, not the largest: going from 100 to 40
    // and back to 100 sets the flag on the way back, as elements may have been written at 40. It
    // must run before `record_size` is overwritten.
    set.has_outgrown_elements |= size > set.record_size && set.order.count() > 0;
    set.record_size = size;
    // This never shrinks, because elements from a time of larger records remain, and DsetFindElemF
    // copies their full size into the buffer.
    set.buffer_size = std::max(set.buffer_size, size);
    return kSuccess;
  });
}

uint32_t DsetGetNbOfElemUl(DsetHandle handle) {
  DataSet* set = FindDataSet(handle);
  return set ? set->order.count() : 0;
}

// ---- Elements

ResultCode DsetSaveElemF(DsetHandle handle, uint32_t index, uint32_t size, uint32_t, const void* header) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    AskForElement();
    return index < set.order.count() ? Rewrite(set, set.order[index], size, header)
                                     : Add(set, index, size, header);
  });
}

ResultCode DsetAddElemF(DsetHandle handle, uint32_t size, uint32_t index, uint32_t, const void* header) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    AskForElement();
    return Add(set, index == kDsetEnd ? set.order.count() : index, size, header);
  });
}

ResultCode DsetReturnElemF(DsetHandle handle, uint32_t size, const void* header, uint64_t bookmark) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) -> ResultCode {
    // Add relies on this check: for a bookmark in use its emplace would keep the old element,
    // which would then stand in the order twice.
    if (bookmark == 0 || set.elements.contains(bookmark)) return kBadParameter;
    AskForElement();
    return Add(set, set.order.count(), size, header, bookmark);
  });
}

ResultCode DsetFindElemF(DsetHandle handle, uint32_t index, uint32_t, void** data, void* header) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count()) return kNotFound;
    const Element& element = set.order[index];
    std::byte* buffer = set.WorkBuffer();
    // Bytes past the element's size can be left from an earlier load. With records of 100 that
    // never grew, an element of 30 leaves bytes 30 to 99 alone, while one of 0 clears all 100.
    std::memcpy(buffer, set.DataOf(element), element.size);
    // The rest isn't always cleared: records are often far longer than their elements.
    if ((element.size == 0 || set.has_outgrown_elements) && element.size < set.record_size)
      std::memset(buffer + element.size, 0, set.record_size - element.size);
    if (data) *data = buffer;
    if (header) std::memcpy(header, element.bytes.get(), set.header_size);
    return kSuccess;
  });
}

uint32_t DsetGetElemSizeU(DsetHandle set, uint32_t index) {
  Element* element = FindElement(set, index);
  return element ? element->size : 0;
}

ResultCode DsetReadHeaderF(DsetHandle handle, uint32_t index, void* header) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count()) return kNotFound;
    if (!header) return kBadParameter;
    std::memcpy(header, set.order[index].bytes.get(), set.header_size);
    return kSuccess;
  });
}

ResultCode DsetWriteHeaderF(DsetHandle handle, uint32_t index, const void* header) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count() || !header) return kBadParameter;
    std::memcpy(set.order[index].bytes.get(), header, set.header_size);
    return kSuccess;
  });
}

ResultCode DsetDelElemF(DsetHandle handle, uint32_t index) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count()) return kNotFound;
    // The bookmark is copied because erasing destroys the element that holds it. The order only
    // points to the element, so it lets go first.
    uint64_t bookmark = set.order[index].bookmark;
    set.order.Remove(index);
    set.elements.erase(bookmark);
    set.changes += 1;
    return kSuccess;
  });
}

ResultCode DsetDelAllF(DsetHandle handle) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    // `last_bookmark` is not reset along with these, so new elements do not get the bookmarks of
    // deleted ones.
    set.order = Sequence();
    set.elements = decltype(set.elements)();  // gives the table back, too
    set.changes += 1;
    return kSuccess;
  });
}

uint64_t DsetGetBookmarkU(DsetHandle set, uint32_t index) {
  Element* element = FindElement(set, index);
  return element ? element->bookmark : 0;
}

int32_t DsetFindBookmarkI(DsetHandle handle, uint64_t bookmark) {
  int32_t index = -1;
  if (DataSet* set = FindDataSet(handle)) {
    auto found = set->elements.find(bookmark);
    // IndexOf climbs from the element's leaf instead of scanning, so every change of the order
    // must keep `leaf` right.
    if (found != set->elements.end()) index = static_cast<int32_t>(set->order.IndexOf(*found->second));
  }
  return index;
}

ResultCode DsetSwapF(DsetHandle handle, uint32_t a, uint32_t b) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (std::max(a, b) >= set.order.count()) return kBadParameter;
    // Both are looked up before the first Replace, after which place `a` holds `second` and the
    // order no longer leads to `first`.
    Element &first = set.order[a], &second = set.order[b];
    set.order.Replace(a, second);
    set.order.Replace(b, first);
    set.changes += 1;
    return kSuccess;
  });
}

ResultCode DsetMoveF(DsetHandle handle, uint32_t from, uint32_t to) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (std::max(from, to) >= set.order.count()) return kBadParameter;
    if (from == to) return kSuccess;
    // The element is inserted first, and then taken out of its old place: only the insertion can fail.
    set.order.Insert(to > from ? to + 1 : to, set.order[from]);
    // Moving 2 to 5 inserts before 6 and removes 2, so the element ends at 5. Moving 5 to 2
    // inserts at 2, which pushes the old place to 6. Remove does not touch the element's `leaf`,
    // which Insert has already set to the new one.
    set.order.Remove(to > from ? from : from + 1);
    set.changes += 1;
    return kSuccess;
  });
}

ResultCode DsetCopyF(DsetHandle source, DsetHandle destination) {
  return Operate(FindDataSet(source), source, [&](DataSet& from) {
    DataSet* to = FindDataSet(destination);
    if (!to) return destination ? kBadHandle : kSuccess;
    if (to->record_size != from.record_size || to->header_size != from.header_size) return kBadParameter;
    if (to == &from) return kSuccess;
    // The copies are collected aside, so a failure on the way leaves the destination with its old
    // elements.
    decltype(to->elements) elements(from.order.count());
    Sequence order;
    for (const Element* original : from.order.Range(0, from.order.count())) {
      // Equal record sizes are not enough: a source that went from 200 down to 100 may hold an
      // element of 150, too long for the buffer of a destination that never exceeded 100.
      if (original->size > to->buffer_size) return kBadParameter;
      auto copy = to->NewElement(original->bytes.get(), from.DataOf(*original), original->size);
      order.Insert(order.count(), *copy);
      elements.emplace(copy->bookmark, std::move(copy));
    }
    to->order = std::move(order);
    to->elements = std::move(elements);
    to->has_outgrown_elements = from.has_outgrown_elements;
    to->changes += 1;
    return kSuccess;
  });
}

// ---- Wrappers

void* DsetGetWrapperP(DsetHandle set, uint32_t index, uint32_t kind) {
  Element* element = FindElement(set, index);
  return element && kind < kDsetWrapperKinds ? WrappersOf(*element)[kind] : nullptr;
}

ResultCode DsetSetWrapperF(DsetHandle handle, uint32_t index, uint32_t kind, void* wrapper) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count() || kind >= kDsetWrapperKinds) return kBadParameter;
    Element& element = set.order[index];
    // All three are read and written back, so the other two survive. Clearing the last one set
    // releases the array.
    Element::Wrappers wrappers = WrappersOf(element);
    wrappers[kind] = wrapper;
    SetWrappers(element, wrappers);
    return kSuccess;
  });
}

ResultCode DsetGetWrappersF(DsetHandle handle, uint32_t index, void** wrappers) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count()) return kNotFound;
    if (!wrappers) return kBadParameter;
    std::ranges::copy(WrappersOf(set.order[index]), wrappers);
    return kSuccess;
  });
}

ResultCode DsetSetWrappersF(DsetHandle handle, uint32_t index, void* const* wrappers) {
  return Operate(FindDataSet(handle), handle, [&](DataSet& set) {
    if (index >= set.order.count() || !wrappers) return kBadParameter;
    SetWrappers(set.order[index], {wrappers[0], wrappers[1], wrappers[2]});
    return kSuccess;
  });
}

}  // namespace siblings
