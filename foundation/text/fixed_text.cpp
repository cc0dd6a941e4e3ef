#include "foundation/text/fixed_text.h"

#include <cstring>

#include "foundation/errors/internal_error.h"
#include "platform/blanks.h"

void FillWithBlanks(char16_t* from, char16_t* end) {
  if (from < end) platform::PutBlanks(from, static_cast<size_t>(end - from));
}

void StrApplyCasePatternV(char16_t* text, const char16_t* pattern) {
  if (!text || !pattern) return ReportMissing(Place(Module::STRCNV, 46));
  for (; *text && *pattern; ++text, ++pattern)
    *text = platform::iswlower(*pattern) ? platform::towlower(*text) : platform::towupper(*text);
}
