// Attribute lists: named texts that an application's designer attaches to modules, groups, fields and cards.
//
// A list is a header inside its owner's record and keeps the order of adding. Names hold at most 80
// characters, values 255; both lose their trailing blanks. A bad attribute returns kBadHandle or null.
#pragma once

#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

struct _AttrS;
struct _BufFileS;

ZQ_API void AttrInitListV(_ListHeaderS* list);
// Appends an attribute, also when the list has that name already. The list owns it. Returns null without
// memory.
ZQ_API _AttrS* AttrAddAttrH(_ListHeaderS* list, const char16_t* name, const char16_t* value);
// Adds the pairs of "a=1;b=2", in which ";;" stands for ";". A name that the list has keeps its value.
// Returns kBadParameter at a pair without "=", kOutOfMemory without memory: the pairs before it stay.
ZQ_API ResultCode AttrParseListF(_ListHeaderS* list, const char16_t* text);
// Appends copies of the source's attributes. Returns kOutOfMemory without memory: those made so far stay.
ZQ_API ResultCode AttrCloneAttrListF(const _ListHeaderS* source, _ListHeaderS* target);

// These read and write a list in local files (file.h): a u32 count, then names and values as texts. Returns
// kBadHandle for a bad file. Loading appends, up to the first failure: kNotFound for a file that ends early,
// kOutOfMemory without memory. Saving returns kDestinationFull when any write has failed.
ZQ_API ResultCode AttrLoadListFromUVltF(_BufFileS* file, _ListHeaderS* list);
ZQ_API ResultCode AttrSaveListToUVltF(_BufFileS* file, const _ListHeaderS* list);

// Frees an attribute. `list` is null for one that stands in none. Returns kNotFound when it was not in the
// list; it is freed all the same.
ZQ_API ResultCode AttrDelAttrF(_ListHeaderS* list, _AttrS* attribute);
ZQ_API void AttrDelAllAttrV(_ListHeaderS* list);

ZQ_API _AttrS* AttrFindAttrH(const _ListHeaderS* list, const char16_t* name);  // without regard to case
ZQ_API _AttrS* AttrGetNAttrH(const _ListHeaderS* list, uint32_t n);            // from 0
ZQ_API _AttrS* AttrGetNextH(_AttrS* attribute);
ZQ_API bool AttrIsHndValidB(const void* attribute);

// The texts that these return stay the attribute's.
ZQ_API const char16_t* AttrGetNamePsz(_AttrS* attribute);
ZQ_API const char16_t* AttrGetValPsz(_AttrS* attribute);
// Sets the value. Returns kOutOfMemory without memory: the value is then empty.
ZQ_API ResultCode AttrSetValF(_AttrS* attribute, const char16_t* value);

// These serve the objects that stand for attributes in scripts and automation (wrp.h).
ZQ_API void AttrRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                 WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* AttrGetWrapperObjP(_AttrS* attribute, uint32_t kind);
