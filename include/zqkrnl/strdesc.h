// Records of a fixed layout, read and changed member by member through descriptors in text form.
//
// A descriptor is a type and its arguments; the members of a record follow one another, each aligned for its
// type.
//
//   SHORT, INT                        numbers of 16 and 32 bits
//   ENUM_B, _S, _I = name:value,...   numbers of 8, 16 and 32 bits that have names
//   STRING, USTRING = least,most      terminated UTF-16 text of so many characters
//   ASTRING = least,most              the same in ANSI
//   FIX_B = count,value               so many equal bytes
//   FIX_S, FIX_I = value              a number that is always the same
//   BYTES = least,most                bytes, as hexadecimal text; takes the room of the most
//
// A type may be abbreviated to its beginning. A member without a name is a filler.
#pragma once

#include "zqkrnl/base.h"

enum _StructMemberTypeE : uint32_t {
  kMemberShort = 0,
  kMemberInt = 1,
  kMemberEnumByte = 2,
  kMemberEnumShort = 3,
  kMemberEnumInt = 4,
  kMemberString = 5,
  kMemberAnsiString = 6,
  kMemberUnicodeString = 7,
  kMemberFixedBytes = 8,
  kMemberFixedShort = 9,
  kMemberFixedInt = 10,
  kMemberBytes = 11,
};

// Gives the type, offset and size of each member; the size of a text is the number of its characters. Returns
// kBadRecord at the first bad descriptor.
ZQ_API ResultCode StrGetStructMemberInfoF(const void* record, uint32_t count,
                                          const char16_t* const* descriptors, uint32_t* types,
                                          uint32_t* offsets, uint32_t* sizes);

// Writes the value of the member of that name into `text`, cut at `size` - 1 characters. For BYTES the text
// tells beforehand, by its length, how many are wanted. Returns kNotFound for an unknown name, kBadRecord for
// a bad descriptor, kBadParameter for a number without a name.
ZQ_API ResultCode StrGetStructMemberF(const void* record, uint32_t count, const char16_t* const* names,
                                      const char16_t* const* descriptors, const char16_t* name,
                                      char16_t* text, uint32_t size);

// Changes members of a record, all or none. Without `value_names` the values are those of all members but the
// fixed ones, in their order. When every named member gets a value the whole record is made anew. Returns
// kNotFound for an unknown name, kBadRecord for a bad descriptor or one after the end of the record,
// kBadParameter for a bad value. `failed` gets the number of that value, else -1.
ZQ_API ResultCode StrUpdateStructMemberF(void* record, uint32_t record_size, uint32_t count,
                                         const char16_t* const* names, const char16_t* const* descriptors,
                                         uint32_t value_count, const char16_t* const* value_names,
                                         const char16_t* const* values, int32_t* failed);
