// Growable arrays of pointers, for hosts and sibling modules.
#include <algorithm>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "zqkrnl/list.h"
#include "zqkrnl/mem.h"

namespace {

bool IsGood(const VarArray* array) { return LiveOrNull<VarArray>(const_cast<VarArray*>(array)); }

// Returns null without memory, and for more slots than a block can hold.
void** NewSlots(uint64_t slots) { return static_cast<void**>(MemAllocP(slots * sizeof(void*))); }

// Moves the items to a new slot block.
ResultCode SetAllocation(VarArray* array, uint64_t slots) {
  slots = std::max<uint64_t>(slots, 1);
  if (slots == array->allocated) return kSuccess;
  void** items = NewSlots(slots);
  if (!items) return kOutOfMemory;
  std::copy_n(array->items, std::min<uint64_t>(array->count, slots), items);
  Expect(MemFreeF(array->items), Place(Module::VarArray, 3));
  array->items = items;
  array->allocated = static_cast<uint32_t>(slots);
  return kSuccess;
}

ResultCode FreeItem(void* item, void*) { return MemFreeF(item); }

}  // namespace

VarArray* VarArrayCreateH(uint32_t slots) {
  slots = std::max(slots, 1u);
  auto array = static_cast<VarArray*>(MemAllocP(sizeof(VarArray)));
  if (!array) return nullptr;
  array->items = NewSlots(slots);
  if (!array->items) {
    Expect(MemFreeF(array), Place(Module::VarArray, 2));
    return nullptr;
  }
  array->allocated = slots;
  array->tag = VarArray::kTag;
  return array;
}

ResultCode VarArrayFreeF(VarArray* array, VarArrayItemFunc callback, void* context) {
  if (!IsGood(array)) return kBadParameter;
  ResultCode result = VarArrayEmptyF(array, callback, context);
  array->tag = kDeadTag;
  Expect(MemFreeF(array->items), Place(Module::VarArray, 3));
  Expect(MemFreeF(array), Place(Module::VarArray, 2));
  return result;
}

ResultCode VarArrayFreeWithMemFreeF(VarArray* array) { return VarArrayFreeF(array, FreeItem, nullptr); }

ResultCode VarArrayEmptyF(VarArray* array, VarArrayItemFunc callback, void* context) {
  if (!IsGood(array)) return kBadParameter;
  ResultCode result = kSuccess;
  for (uint32_t i = 0; callback && i < array->count && result == kSuccess; ++i) {
    if (array->items[i]) result = callback(array->items[i], context);
  }
  array->count = 0;
  return result;
}

ResultCode VarArrayEmptyWithMemFreeF(VarArray* array) { return VarArrayEmptyF(array, FreeItem, nullptr); }

ResultCode VarArrayAddItemF(VarArray* array, uint32_t position, void* item) {
  if (!IsGood(array) || position > array->count) return kBadParameter;
  if (array->count == array->allocated) {
    if (ResultCode result = SetAllocation(array, uint64_t{array->allocated} * 2)) return result;
  }
  void** slot = array->items + position;
  std::move_backward(slot, array->items + array->count, array->items + array->count + 1);
  *slot = item;
  ++array->count;
  return kSuccess;
}

ResultCode VarArrayAppendItemF(VarArray* array, void* item) {
  return VarArrayAddItemF(array, VarArrayGetCountU(array), item);
}

ResultCode VarArrayRemoveItemF(VarArray* array, uint32_t position) {
  if (!IsGood(array) || position >= array->count) return kBadParameter;
  void** end = array->items + array->count;
  std::move(array->items + position + 1, end, array->items + position);
  end[-1] = nullptr;
  --array->count;
  return kSuccess;
}

ResultCode VarArraySwapItemF(VarArray* array, uint32_t a, uint32_t b) {
  if (!IsGood(array) || a >= array->count || b >= array->count) return kBadParameter;
  std::swap(array->items[a], array->items[b]);
  return kSuccess;
}

ResultCode VarArrayMoveItemAtPosF(VarArray* array, uint32_t from, uint32_t to) {
  if (!IsGood(array) || from >= array->count || to >= array->count) return kBadParameter;
  void** items = array->items;
  if (from < to) {
    std::rotate(items + from, items + from + 1, items + to + 1);
  } else {
    std::rotate(items + to, items + from, items + from + 1);
  }
  return kSuccess;
}

uint32_t VarArrayFindItemPosU(const VarArray* array, const void* item) {
  if (!IsGood(array)) return kNoPosition;
  void** end = array->items + array->count;
  void** found = std::find(array->items, end, item);
  return found == end ? kNoPosition : static_cast<uint32_t>(found - array->items);
}

void* VarArrayGetNItemP(const VarArray* array, uint32_t position) {
  return IsGood(array) && position < array->count ? array->items[position] : nullptr;
}

uint32_t VarArrayGetCountU(const VarArray* array) { return IsGood(array) ? array->count : 0; }

uint32_t VarArrayGetAllocSizeU(const VarArray* array) { return IsGood(array) ? array->allocated : 0; }

void** VarArrayGetArrayP(const VarArray* array, uint32_t* count) {
  if (count) *count = VarArrayGetCountU(array);
  return IsGood(array) ? array->items : nullptr;
}

ResultCode VarArrayShrinkF(VarArray* array) {
  return IsGood(array) ? SetAllocation(array, array->count) : kBadParameter;
}

ResultCode VarArrayCopyF(const VarArray* source, VarArray* destination, bool exact) {
  if (!IsGood(source) || !IsGood(destination)) return kBadParameter;
  uint64_t slots = destination->allocated;
  if (exact) {
    slots = source->count;
  } else if (slots < source->count) {
    slots = uint64_t{source->allocated} * 2;
  }
  if (ResultCode result = SetAllocation(destination, slots)) return result;
  if (source != destination) std::copy_n(source->items, source->count, destination->items);
  destination->count = source->count;
  return kSuccess;
}

VarArray* VarArrayCloneH(const VarArray* source, bool exact) {
  if (!IsGood(source)) return nullptr;
  VarArray* clone = VarArrayCreateH(exact ? source->count : source->allocated);
  if (!clone) return nullptr;
  std::copy_n(source->items, source->count, clone->items);
  clone->count = source->count;
  return clone;
}
