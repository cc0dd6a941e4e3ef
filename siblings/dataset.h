// Data sets: the storage behind the lines of a rowset and behind its list of deleted lines.
//
// A data set holds elements, numbered from 0: data of at most the record size, a header of fixed size, a
// bookmark and three wrapper pointers. Data goes in and out through the set's work buffer. Everything stays
// in memory; adding, deleting and finding, by index or by bookmark, take logarithmic time.
//
// A null handle answers 0, null or -1, one that is stale or of another data instance kBadHandle, 0, null or
// -1. An index past the end answers kNotFound where an element is read or deleted, else kBadParameter.
// Without memory the answer is kOutOfMemory and nothing has changed. Arguments without a name mean nothing.
#pragma once

#include <cstddef>

#include "zqkrnl/base.h"

namespace siblings {

using DsetHandle = struct DsetTag*;

inline constexpr uint32_t kDsetEnd = 0xFFFFFFFF;
inline constexpr uint32_t kDsetWrapperKinds = 3;

DsetHandle DsetCreateH(uint32_t record_size, uint32_t /*cache size*/, uint32_t, uint32_t,
                       const char16_t* name, uint32_t header_size);
// Wrappers are not released. An unknown handle is an internal error at that place.
void DsetFreeV(DsetHandle set, uint32_t place);

// Room for the record size, at one address until that changes. Null without memory.
void* DsetGetWorkBufP(DsetHandle set);
// The buffer keeps its content, the elements stay as they are. One may be as long as any record size so far.
ResultCode DsetSetRecordSizeF(DsetHandle set, uint32_t size);
uint32_t DsetGetNbOfElemUl(DsetHandle set);

// ---- Elements. Without a header a new element gets zeros, an old one keeps its own.

// Replaces data and header; bookmark and wrappers stay. At index = count it adds an element.
ResultCode DsetSaveElemF(DsetHandle set, uint32_t index, uint32_t data_size, uint32_t, const void* header);
// Before the element at `index`.
ResultCode DsetAddElemF(DsetHandle set, uint32_t data_size, uint32_t index, uint32_t, const void* header);
// Adds an element at the end that was deleted, with the bookmark that it had. kBadParameter when
// another one has it.
ResultCode DsetReturnElemF(DsetHandle set, uint32_t data_size, const void* header, uint64_t bookmark);
// Loads the data into the work buffer; zeros fill the rest for an element without data, and for one that
// was written for a smaller record. `data` and `header` may be null.
ResultCode DsetFindElemF(DsetHandle set, uint32_t index, uint32_t, void** data, void* header);
uint32_t DsetGetElemSizeU(DsetHandle set, uint32_t index);
ResultCode DsetReadHeaderF(DsetHandle set, uint32_t index, void* header);
ResultCode DsetWriteHeaderF(DsetHandle set, uint32_t index, const void* header);
ResultCode DsetDelElemF(DsetHandle set, uint32_t index);
ResultCode DsetDelAllF(DsetHandle set);

// Stays with its element and is never given to another one in this set. 0 past the end.
uint64_t DsetGetBookmarkU(DsetHandle set, uint32_t index);
int32_t DsetFindBookmarkI(DsetHandle set, uint64_t bookmark);  // -1: none

ResultCode DsetSwapF(DsetHandle set, uint32_t a, uint32_t b);
ResultCode DsetMoveF(DsetHandle set, uint32_t from, uint32_t to);  // the element stands at `to` afterwards
// Data and headers of all elements, with new bookmarks and no wrappers. kBadParameter when the sizes of the
// sets differ.
ResultCode DsetCopyF(DsetHandle source, DsetHandle destination);

void* DsetGetWrapperP(DsetHandle set, uint32_t index, uint32_t kind);
ResultCode DsetSetWrapperF(DsetHandle set, uint32_t index, uint32_t kind, void* wrapper);
ResultCode DsetGetWrappersF(DsetHandle set, uint32_t index, void** wrappers);  // all three
ResultCode DsetSetWrappersF(DsetHandle set, uint32_t index, void* const* wrappers);

// ---- Sorting and merging
//
// Callbacks may do anything. When a key or compare callback frees or changes one of the sets that are being
// worked on, the operation moves nothing and answers kBadHandle or kInUse.

// Makes the key record of an element, once for each, and answers its size: only so much of it is kept.
// The data lives during the call.
using DsetKeyFunc = uint32_t (*)(void* context, const void* data, void* key);
// Its failure: the operation moves nothing and answers kOutOfMemory.
inline constexpr uint32_t kDsetNoKey = 0xFFFFFFFF;
using DsetCompareFunc = int32_t (*)(void* context, const void* a, const void* b);

// Orders first to last; equal elements keep their order. `current` (null or 0: none) follows its element.
ResultCode DsetSortF(DsetHandle set, uint32_t first, uint32_t last, uint32_t, uint32_t key_size,
                     DsetKeyFunc make_key, DsetCompareFunc compare, uint32_t* current, void* context);

enum : uint32_t {
  kDsetMergeAll = 0,        // equal keys behind those of the target
  kDsetMergeMissing = 1,    // only keys that the target lacks
  kDsetMergeReplacing = 2,  // all, and the target's elements with such keys are removed
};
// For an element that is taken over: its new header, zeros to be filled, and that of the source. For one that
// is removed: its header and null. Never for one that stays.
using DsetLineFunc = ResultCode (*)(void* header, const void* incoming, void* context);

// The target ends up in the order of the keys; the source does not change. Element 0 of both is left alone,
// and `count` includes it. When the current element is removed, `current` names the one that takes its place.
// Without a line callback headers are copied. A failure of that callback does not stop the merge: the first
// one is its answer, and `current` and `count` are right all the same. kBadParameter when the header sizes
// differ or an element is too long for the target.
ResultCode DsetMergeF(DsetHandle target, DsetHandle source, uint32_t, uint32_t key_size, DsetKeyFunc make_key,
                      DsetCompareFunc compare, uint32_t* current, uint32_t* count, void* context,
                      uint32_t mode, DsetLineFunc on_line);

}  // namespace siblings
