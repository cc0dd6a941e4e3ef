// Scripts and the variables that stand for fields.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

// Writes the text of an OLE string (a pointer to characters with their length in bytes before them) into
// `room` characters with the terminator, cut where it must be. Null writes an empty text. Answers 0.
ResultCode VarCnvBStrToStrBufF(const void* string, char16_t* output, uint32_t room);

}  // namespace siblings
