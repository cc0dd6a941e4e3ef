// Data sets: the storage behind the lines of a rowset and behind its list of deleted lines.
//
// A data set holds elements, numbered from 0: data of at most the record size, a header of fixed size, a
// bookmark and three wrapper pointers. Data goes in and out through the set's work buffer. Everything stays
// in memory; adding, deleting and finding, by index or by bookmark, take logarithmic time.
//
// For a null handle functions return 0, null or -1, for one that is stale or of another data instance
// kBadHandle, 0, null or -1. An index past the end gives kNotFound where an element is read or deleted, else
// kBadParameter. Without memory the result is kOutOfMemory and nothing has changed. Arguments without a name
// mean nothing.
#pragma once

#include <cstddef>

#include "zqkrnl/base.h"

namespace siblings {

using DsetHandle = struct DsetTag*;

inline constexpr uint32_t kDsetEnd = 0xFFFFFFFF;
inline constexpr uint32_t kDsetWrapperKinds = 3;

DsetHandle DsetCreateH(uint32_t record_size, uint32_t /*cache size*/, uint32_t, uint32_t,
                       const char16_t* name, uint32_t header_size);
// Frees the set, but not the wrappers of its elements. An unknown handle is an internal error at that place.
void DsetFreeV(DsetHandle set, uint32_t place);

// Returns the work buffer. It has room for the record size, and one address until that changes. It is null
// without memory.
void* DsetGetWorkBufP(DsetHandle set);
// Changes the record size. The work buffer keeps its content, and the elements stay as they are: one may be
// as long as any record size so far.
ResultCode DsetSetRecordSizeF(DsetHandle set, uint32_t size);
uint32_t DsetGetNbOfElemUl(DsetHandle set);

// ---- Elements. When `header` is null, a new element gets zeros, and an old one keeps its header.

// Replaces data and header; bookmark and wrappers stay. At index = count it adds an element.
ResultCode DsetSaveElemF(DsetHandle set, uint32_t index, uint32_t data_size, uint32_t, const void* header);
// Inserts an element before the one at `index`.
ResultCode DsetAddElemF(DsetHandle set, uint32_t data_size, uint32_t index, uint32_t, const void* header);
// Puts a deleted element back, at the end and with the bookmark that it had. Returns kBadParameter when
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

// Returns the bookmark of an element. It stays with that and is never given to another one in this set. It is
// 0 past the end.
uint64_t DsetGetBookmarkU(DsetHandle set, uint32_t index);
int32_t DsetFindBookmarkI(DsetHandle set, uint64_t bookmark);  // -1: none

ResultCode DsetSwapF(DsetHandle set, uint32_t a, uint32_t b);
ResultCode DsetMoveF(DsetHandle set, uint32_t from, uint32_t to);  // the element stands at `to` afterwards
// Copies data and headers of all elements. The copies have new bookmarks and no wrappers. Returns
// kBadParameter when the sizes of the sets differ.
ResultCode DsetCopyF(DsetHandle source, DsetHandle destination);

void* DsetGetWrapperP(DsetHandle set, uint32_t index, uint32_t kind);
ResultCode DsetSetWrapperF(DsetHandle set, uint32_t index, uint32_t kind, void* wrapper);
ResultCode DsetGetWrappersF(DsetHandle set, uint32_t index, void** wrappers);  // all three
ResultCode DsetSetWrappersF(DsetHandle set, uint32_t index, void* const* wrappers);

// ---- Sorting and merging
//
// Callbacks may do anything. When a key or compare callback frees or changes one of the sets that are being
// worked on, the operation moves nothing and returns kBadHandle or kInUse.

// Makes the key record of an element and returns its size: only so much of it is kept. It is called once for
// each element, whose data lives during the call.
using DsetKeyFunc = uint32_t (*)(void* context, const void* data, void* key);
// A key callback returns this when it fails. The operation then moves nothing and returns kOutOfMemory.
inline constexpr uint32_t kDsetNoKey = 0xFFFFFFFF;
using DsetCompareFunc = int32_t (*)(void* context, const void* a, const void* b);

// Sorts the elements from `first` to `last`; equal ones keep their order. `current` is the index of an
// element, which it follows (null or 0: none).
ResultCode DsetSortF(DsetHandle set, uint32_t first, uint32_t last, uint32_t, uint32_t key_size,
                     DsetKeyFunc make_key, DsetCompareFunc compare, uint32_t* current, void* context);

enum : uint32_t {
  kDsetMergeAll = 0,        // all elements; those with equal keys come after the target's
  kDsetMergeMissing = 1,    // only elements whose keys the target lacks
  kDsetMergeReplacing = 2,  // all elements; the target's with the same keys are removed
};
// This is called for each element that is taken over, with its new header, zeros to be filled, and its header
// in the source; and for each that is removed, with its header and null.
using DsetLineFunc = ResultCode (*)(void* header, const void* incoming, void* context);

// Merges the source's elements into the target, which ends up in the order of the keys. The source does not
// change. Element 0 of both is left alone, and `count` includes it. When the current element is removed,
// `current` names the one that takes its place. Without a line callback headers are copied. A failure of that
// callback does not stop the merge: the first one is returned, and `current` and `count` are right all the
// same. Returns kBadParameter when the header sizes differ or an element is too long for the target.
ResultCode DsetMergeF(DsetHandle target, DsetHandle source, uint32_t, uint32_t key_size, DsetKeyFunc make_key,
                      DsetCompareFunc compare, uint32_t* current, uint32_t* count, void* context,
                      uint32_t mode, DsetLineFunc on_line);

}  // namespace siblings
