// Lines and keys of a field group, kept outside its fields.
//
//   slot           the db form of one field: its db size, in bytes for packets and raw data, else in
//                  characters
//   whole line     the slots of all fields, in line or not, in the group's order, with nothing between them
//   key            the same for the key fields
//   compact line   per field a u32 count and that many units of its slot; texts lose their trailing blanks
//
// Buffers are the caller's, need no alignment and hold their whole form; a compact line takes at most 4 bytes
// per field more than a whole one. Sizes count bytes. A group that is unknown, or has no field for the form,
// returns kNotFound or the size 0; a missing buffer gives kBadParameter.
#pragma once

#include "zqkrnl/base.h"

// ---- Whole lines

ZQ_API uint32_t FldComputeAllGrpFldValSizeU(const char16_t* group);
ZQ_API ResultCode FldCopyAllGrpFldToBufF(const char16_t* group, void* line);
// Makes a compact line and returns its size.
ZQ_API uint32_t FldGrpPackLineBufU(const char16_t* group, const void* line, void* compact);
ZQ_API void FldGrpUnpackLineBufV(const char16_t* group, const void* compact, void* line);

// ---- Keys

ZQ_API uint32_t FldGrpGetPrimKeyValSizeU(const char16_t* group);
ZQ_API ResultCode FldGrpCopyPrimKeyValToBufF(const char16_t* group, void* key);
// Does the same. With `convert` each screen form is first brought to db form, as by FldExCnvValToDbValF.
ZQ_API ResultCode FldGrpExCopyPrimKeyValToBufF(const char16_t* group, void* key, bool convert,
                                               bool with_event);
// Writes the key into both forms of the key fields.
ZQ_API ResultCode FldGrpSetPrimKeyValFromBufF(const char16_t* group, const void* key, bool unchanged);
// Copies the key into a whole line, whose other slots stay as they are.
ZQ_API ResultCode FldGrpCopyPrimKeyBufToLineBufF(const char16_t* group, const void* key, void* line);
// Compares the key fields with a key. Each is first brought to db form, up to the one that differs. Returns 0
// when all are equal, or there are none; else -1.
ZQ_API int32_t FldCmpPrimKeyF(const char16_t* group, const void* key, bool with_event);
