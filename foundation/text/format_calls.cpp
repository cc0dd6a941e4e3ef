// The exported calls of the formatter, and the text form of handles (zqkrnl/strfmt.h).
#include "zqkrnl/strfmt.h"

#include "foundation/errors/internal_error.h"
#include "foundation/text/digits.h"
#include "foundation/text/format.h"

namespace {

// Reads "0x" and eight digits, and moves past them. Returns false when something else stands there.
bool ReadHalfHandle(const char16_t*& text, uint32_t& half) {
  if (text[0] != u'0' || (text[1] != u'x' && text[1] != u'X')) return false;
  text += 2;
  half = 0;
  for (int i = 0; i < 8; ++i, ++text) {
    uint32_t digit = kHexValues[*text];
    if (digit == kNoDigit) return false;
    half = half << 4 | digit;
  }
  return true;
}

}  // namespace

ResultCode StrPSPrintExF(const char16_t* format, char16_t* output, uint32_t size, uint32_t join_line_ends,
                         va_list list) {
  if (!format || !output || size == 0) return ReportMissing(Place(Module::STRCNV, 45), kBadParameter);
  FormatInto(output, size, format, VariableArguments(format, list), join_line_ends != 0);
  return kSuccess;
}

ResultCode StrPSPrintF(const char16_t* format, char16_t* output, uint32_t size, va_list list) {
  return StrPSPrintExF(format, output, size, 0, list);
}

void StrCnvHndToTxtV(uint64_t handle, char16_t* text) {
  WriteHandleText(handle, text);
  text[kHandleTextLength] = 0;
}

ResultCode StrCnvTxtToHndF(const char16_t* text, uint64_t* handle) {
  uint32_t high, low;
  if (!text || !ReadHalfHandle(text, high) || *text++ != u':' || !ReadHalfHandle(text, low))
    return kBadParameter;
  *handle = uint64_t{high} << 32 | low;
  return kSuccess;
}
