// Column values and column lists, as the saving and restoring of tables uses them.
#pragma once

#include "environment/files/byte_medium.h"
#include "zqkrnl/filedata.h"

struct ValueMedium {
  ByteMedium& bytes;
  // The serializer under `bytes`, if there is one: it has forms of its own for texts and data.
  KXFileSerializer* serializer = nullptr;
};

ResultCode PutValue(ValueMedium medium, const void* value, uint32_t type, uint32_t length);
// Returns whether PutValue would store all of a value. Some is lost of an integer that has a fraction, or
// more bits than its type keeps, and of a text with characters that the medium's code page lacks.
bool IsStoredWhole(ValueMedium medium, const char16_t* value, uint32_t type, uint32_t length);
ResultCode GetValue(ValueMedium medium, void* value, uint32_t type, uint32_t& length, uint32_t maximum);

inline bool IsDateObject(uint32_t type) { return type >= kStoredDate && type <= kStoredDateTime; }

inline constexpr uint32_t kAnyNumberSize = 64;  // characters that hold any number

void StartColumnList(_ListHeaderS& columns);
// Returns false without memory, which the user has been told.
bool AppendColumn(_ListHeaderS& columns, const _FileColS& column);
void EmptyColumnList(_ListHeaderS& columns);
