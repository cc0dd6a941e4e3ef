// Collections searched by a text inside each item: HashList keeps its items in a list as well, HashArray in
// an index.
//
// The items stay their owner's, and their keys must not change while they are in. Functions return kBadHandle
// for a bad handle, kAlreadyExists when an item with an equal key is in already (nothing is added then),
// kNotFound when there is none, kOutOfMemory without memory.
#pragma once

#include "zqkrnl/list.h"

struct HashList;
struct HashArray;

// Makes a list. `key_offset` is the place of the key inside an item. Where the item only holds a pointer to
// its key, it is the place of that pointer, negated. `hash_offset` is the place of a 32-bit number inside the
// item that the table may use, or -1. The links and the order are those of the list (ListInitHeaderV).
ZQ_API HashList* HashListCreateH(uint32_t initial_size, int32_t key_offset, int32_t hash_offset,
                                 uint32_t next_link, uint32_t previous_link, ListOrderFunc order,
                                 bool ignore_case);
ZQ_API bool HashListIsHndValidB(HashList* list);
ZQ_API ResultCode HashListDeleteF(HashList* list);
ZQ_API ResultCode HashListEmptyListF(HashList* list, ListItemFunc callback);  // like ListEmptyListF

ZQ_API void* HashListFindItemP(HashList* list, const char16_t* key);  // or null
ZQ_API void* HashListGetFirstItemP(HashList* list);
ZQ_API void* HashListGetLastItemP(HashList* list);
ZQ_API uint32_t HashListGetItemCountU(HashList* list);

// These put the item where the functions of those names in list.h do.
ZQ_API ResultCode HashListInsItemF(HashList* list, void* item);
ZQ_API ResultCode HashListAppendItemF(HashList* list, void* item);
ZQ_API ResultCode HashListInsItemAtPosF(HashList* list, void* position, void* item);
ZQ_API ResultCode HashListInsItemAfterPosF(HashList* list, void* position, void* item);
// Removes the item that has the same key as `item`.
ZQ_API ResultCode HashListRemoveItemF(HashList* list, void* item);

ZQ_API ResultCode HashListSwapItemF(HashList* list, void* a, void* b);
ZQ_API ResultCode HashListMoveItemAfterPosF(HashList* list, void* position, void* item);
ZQ_API ResultCode HashListSortF(HashList* list, ListCompareFunc compare, void*** array);
ZQ_API ResultCode HashListIntoArrayF(HashList* list, void*** array);

// This is called for each item. Returning anything but 0 stops the walk.
using HashArrayItemFunc = ResultCode (*)(void* item, uint32_t slot);

ZQ_API HashArray* HashArrayCreateH(uint32_t initial_size, int32_t key_offset, bool ignore_case);
ZQ_API bool HashArrayIsHndValidB(HashArray* array);
ZQ_API ResultCode HashArrayDeleteF(HashArray* array);
// Calls `callback` (or null) for the items in their order and returns what it returned last. The array is
// empty afterwards, also when the callback stopped the walk.
ZQ_API ResultCode HashArrayEmptyArrayF(HashArray* array, HashArrayItemFunc callback);

ZQ_API void* HashArrayFindItemP(HashArray* array, const char16_t* key);  // or null
ZQ_API void* HashArrayGetNItemP(HashArray* array, uint32_t position);    // null past the end
ZQ_API uint32_t HashArrayGetItemCountU(HashArray* array);

ZQ_API ResultCode HashArrayAppendItemF(HashArray* array, void* item);
// Removes the item that has the same key as `item`.
ZQ_API ResultCode HashArrayRemoveItemF(HashArray* array, void* item);
ZQ_API ResultCode HashArrayRemoveItemAtF(HashArray* array, uint32_t position);
// Sorts by key, with the sort flags of StrLangCmpStrUsingSortOrderI.
ZQ_API ResultCode HashArraySortArrayF(HashArray* array, uint32_t sort_order);
