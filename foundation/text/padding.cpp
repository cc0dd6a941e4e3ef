// Blank-padded texts: copying, trimming and comparing them (zqkrnl/strpad.h).
#include "zqkrnl/strpad.h"

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"

namespace {

// Copies, trims, compares and edits texts in the caller's buffers, with trailing blanks taken as
// padding. Two measures must be kept apart: the size given to a copy function includes the
// terminator, while the length given to a field function does not. A typical bounded copy checks
// its arguments with CanCopy, limits what it reads with Start, and leaves the cutting to CopyCut.
// Edits inside a field work in place, for example by moving characters together and filling the
// freed places with blanks.
constexpr uint32_t At(uint16_t number) { return Place(Module::STRCNV, number); }

uint32_t Length(std::u16string_view text) { return static_cast<uint32_t>(text.size()); }

// Returns the text's first `most` characters; nothing after them is read.
std::u16string_view Start(const char16_t* text, uint32_t most) {
  // A length equal to `most` means that no terminator was met, which callers such as StrNCopyF
  // take as a text too long to copy whole.
  return {text, platform::wcsnlen(text, most)};
}

std::u16string_view Trimmed(const char16_t* text) { return TrimRight(TextOrEmpty(text)); }

// Returns whether a copy is possible: both texts are there, and room for the terminator.
bool CanCopy(const char16_t* source, const char16_t* destination, uint32_t size, uint16_t place) {
  if (source && destination && size > 0) [[likely]]
    return true;
  ReportMissing(At(place));
  return false;
}

// Moves `count` characters inside a text; both ranges may overlap.
void MoveCharacters(const char16_t* source, char16_t* destination, size_t count) {
  std::char_traits<char16_t>::move(destination, source, count);
}

// Returns whether the whole source was copied.
bool CopyUpperCase(const char16_t* source, char16_t* destination, uint32_t size) {
  const std::u16string_view start = Start(source, size);
  CopyCut(destination, size, start);
  StrUpperStrV(destination);
  return start.size() < size;
}

uint32_t CutAt(char16_t* text, size_t length) {
  // Writes only when there is something to cut off, so a text that needs no trimming is left
  // untouched. The length must not lie beyond the terminator.
  if (text[length]) text[length] = 0;
  return static_cast<uint32_t>(length);
}

}  // namespace

// ---- Characters and case

bool StrIsDigitB(char16_t character) { return platform::iswdigit(character); }
bool StrIsLetterB(char16_t character) { return platform::iswalpha(character); }
char16_t StrUpperChrC(char16_t character) { return platform::towupper(character); }
char16_t StrLowerChrC(char16_t character) { return platform::towlower(character); }

void StrUpperStrV(char16_t* text) {
  if (!text) return ReportMissing(At(4));
  for (; *text; ++text) *text = platform::towupper(*text);
}

void StrLowerStrV(char16_t* text) {
  if (!text) return ReportMissing(At(5));
  for (; *text; ++text) *text = platform::towlower(*text);
}

void StrCnvToNameCaseV(char16_t* text) {
  if (!text) return ReportMissing(At(6));
  bool in_word = false;
  for (; *text; ++text) {
    // An accent that is a character of its own belongs to the letter before it.
    const bool is_accent = *text >= 0x300 && *text < 0x370;
    // A separate accent keeps a word going but cannot start one. Anything else that is no letter
    // ends the word: "o'neil" becomes "O'Neil" and "2nd" becomes "2Nd".
    const bool is_letter = platform::iswalpha(*text) || (in_word && is_accent);
    *text = is_letter && !in_word ? platform::towupper(*text) : platform::towlower(*text);
    in_word = is_letter;
  }
}

int32_t StrNCopyToUpperF(const char16_t* source, char16_t* destination, uint32_t size) {
  if (!CanCopy(source, destination, size, 15)) return -1;
  return CopyUpperCase(source, destination, size) ? 0 : -1;
}

// Takes a missing source as an empty text, without a report, and does not tell whether the copy
// was cut. StrNCopyToUpperF returns -1 in both cases.
char16_t* StrCnvToUpperPsz(const char16_t* source, char16_t* destination, uint32_t size) {
  if (destination && size > 0) CopyUpperCase(source ? source : u"", destination, size);
  return destination;
}

uint32_t StrReplaceAllChrU(char16_t* text, char16_t from, char16_t to) {
  uint32_t replaced = 0;
  for (; text && *text; ++text) {
    if (*text != from) continue;
    *text = to;
    ++replaced;
  }
  return replaced;
}

// ---- Lengths and trimming

uint32_t StrPadGetSizeU(const char16_t* text) {
  if (!text) return ReportMissing(At(10), 0u);
  return Length(Trimmed(text));
}

uint32_t StrPadFastGetSizeU(const char16_t* field, uint32_t width) {
  return static_cast<uint32_t>(TrimmedLength(field, width));
}

uint32_t StrTrimStrRightU(char16_t* text) {
  if (!text) return ReportMissing(At(12), 0u);
  return CutAt(text, Trimmed(text).size());
}

uint32_t StrTrimToOneSpcU(char16_t* text) {
  if (!text) return ReportMissing(At(11), 0u);
  // The minimum length of 1 used below would otherwise look past the terminator of an empty text.
  // A text of blanks alone keeps one blank.
  if (text[0] == 0) return 0;
  return CutAt(text, std::max(Trimmed(text).size(), size_t{1}));
}

void StrTrimStrV(char16_t* text) {
  if (!text) return ReportMissing(At(26));
  std::u16string_view content = TrimLeft(Trimmed(text));
  MoveCharacters(content.data(), text, content.size());
  text[content.size()] = 0;
}

uint32_t StrRemoveTrailingCrLfV(char16_t* text) {
  if (!text) return ReportMissing(At(13), 0u);
  // When the text holds only line ends, npos + 1 gives 0 and it becomes empty. A blank after the
  // last line end stops the search, so such a text stays as it is.
  return CutAt(text, TextOrEmpty(text).find_last_not_of(u"\r\n") + 1);
}

// ---- Copies

int32_t StrNCopyF(const char16_t* source, char16_t* destination, uint32_t size) {
  if (!CanCopy(source, destination, size, 14)) return -1;
  std::u16string_view start = Start(source, size);
  CopyCut(destination, size, start);
  return start.size() < size ? 0 : -1;
}

void StrNCopyRTrimV(const char16_t* source, char16_t* destination, uint32_t size) {
  StrNCopyRTrimU(source, destination, size);
}

uint32_t StrNCopyRTrimU(const char16_t* source, char16_t* destination, uint32_t size) {
  if (!CanCopy(source, destination, size, 24)) return 0;
  // Blanks are trimmed before the cut, not after it: "ab cd" with size 4 yields "ab " and the
  // result is 3.
  return CopyCut(destination, size, Trimmed(source));
}

uint32_t StrCopyRTrimV(const char16_t* source, char16_t* destination) {
  if (!source || !destination) return ReportMissing(At(25), 0u);
  std::u16string_view content = Trimmed(source);
  return CopyCut(destination, content.size() + 1, content);
}

// An empty source returns -1, yet the field is still filled with blanks. A source that had to be
// cut counts as success.
int32_t StrPadCopyStrF(const char16_t* source, char16_t* destination, uint32_t size) {
  if (!CanCopy(source, destination, size, 8)) return -1;
  bool is_empty = *source == 0;
  uint32_t width = size - 1;
  uint32_t copied = CopyCut(destination, size, Start(source, size));
  FillWithBlanks(destination + copied, destination + width);
  destination[width] = 0;
  return is_empty ? -1 : 0;
}

int32_t StrPadCopyStrLessF(const char16_t* source, char16_t* destination, uint32_t size) {
  if (!CanCopy(source, destination, size, 9) || *source == 0) return -1;
  uint32_t width = size - 1;
  // Underscores count towards the width before they are dropped: "a_bc" with size 4 is read as
  // "a_b" and gives "ab" and one blank.
  std::u16string_view start = Start(source, width);
  char16_t* end = std::remove_copy(start.begin(), start.end(), destination, u'_');
  FillWithBlanks(end, destination + width);
  destination[width] = 0;
  return 0;
}

int32_t StrCmpStrRTrimF(const char16_t* a, const char16_t* b) {
  if (!a || !b) return ReportMissing(At(47), -1);
  std::u16string_view left = Trimmed(a), right = Trimmed(b);
  // Here -1 says only that the texts differ, not which comes first: swapping them gives -1 again.
  // An order is told only between texts of equal trimmed length.
  if (left.size() != right.size()) return -1;
  int order = left.compare(right);
  return (order > 0) - (order < 0);
}

// Returns true when the source could not be appended whole and false on success, unlike the copies
// that return 0 or -1.
bool StrConcatToStrB(const char16_t* source, char16_t* destination, uint32_t size) {
  if (size == 0) {
    ReportAndBreak(ResultCode{1}, At(51));  // 1 tells this report from that of a missing text
    return true;
  }
  if (!source || !destination) return ReportMissing(At(51), true);
  if (*source == 0) return false;
  uint32_t length = Length(Start(destination, size));
  if (length >= size - 1) return true;
  uint32_t room = size - length;
  std::u16string_view start = Start(source, room);
  CopyCut(destination + length, room, start);
  // The room includes the terminator. With "abc" in a destination of size 6 it is 3, so "de" fits,
  // while "def" fills all 3, is cut to "de" and gives true.
  return start.size() == room;
}

// ---- Editing inside a padded field

void StrJustifyStrV(char16_t* field, uint32_t mode) {
  if (!field) return ReportMissing(At(16));
  size_t width = TextOrEmpty(field).size();
  std::u16string_view content = TrimLeft(Trimmed(field));
  if (content.empty() || mode < kJustifyLeft || mode > kJustifyCentre) return;

  size_t free = width - content.size();
  // Centring leaves an odd blank on the right: a field of 5 with the content "ab" has 3 free
  // places, so the content starts at 3 / 2 = 1.
  char16_t* start = field + (mode == kJustifyLeft ? 0 : mode == kJustifyRight ? free : free / 2);
  // The move must come before the fills, which could overwrite the content at its old place. After
  // it, only the size of content may still be used.
  MoveCharacters(content.data(), start, content.size());
  FillWithBlanks(field, start);
  FillWithBlanks(start + content.size(), field + width);
}

void StrPadRemoveOneChrV(char16_t* field, uint32_t length, uint32_t position) {
  if (!field) return ReportMissing(At(17));
  if (position >= length) return;
  MoveCharacters(field + position + 1, field + position, length - position - 1);
  field[length - 1] = kBlank;
}

void StrPadRemoveAllBlankV(char16_t* field, uint32_t length) {
  if (!field) return ReportMissing(At(18));
  FillWithBlanks(std::remove(field, field + length, kBlank), field + length);
}

void StrPadInsOneChrV(char16_t* field, uint32_t length, uint32_t position, char16_t character) {
  if (!field) return ReportMissing(At(20));
  if (position >= length) return;
  // The last character drops out so that the field keeps its length: "abcd" with "x" at position 1
  // becomes "axbc".
  MoveCharacters(field + position, field + position + 1, length - position - 1);
  field[position] = character;
}

void StrPadBlankToEolV(char16_t* field, uint32_t length, uint32_t position) {
  if (!field) return ReportMissing(At(21));
  FillWithBlanks(field + position, field + length);
}

uint32_t StrFillSubStrWithBlankV(char16_t* text, uint32_t length, uint32_t position) {
  if (!text) return ReportMissing(At(22), 0u);
  FillWithBlanks(text + position, text + length);
  // Written behind the last blank, so the buffer needs length + 1 units. StrPadBlankToEolV writes
  // no terminator.
  text[length] = 0;
  return length;
}

void StrPadRightV(char16_t* text, uint32_t length) {
  if (!text) return ReportMissing(At(23));
  FillWithBlanks(text + Start(text, length).size(), text + length);
  text[length] = 0;
}

// ---- Line ends

char16_t* StrCnvStrCrLfToBlankPsz(char16_t* text) {
  if (!text) return ReportMissing(At(51), text);
  for (char16_t* character = text; *character; ++character)
    if (*character == u'\r' || *character == u'\n') *character = kBlank;
  return text;
}

ResultCode StrCnvStrCrToCrLfF(const char16_t* text, char16_t** converted) {
  if (!text) return ReportMissing(At(48), kBadParameter);
  if (!converted) return ReportMissing(At(49), kBadParameter);
  std::u16string_view content = Trimmed(text);
  // Counting first gives the exact growth, one unit for each "\r". Without a "\r" the result is
  // kNotFound and *converted stays as it was, so the caller must not use it then.
  auto line_ends = static_cast<size_t>(std::count(content.begin(), content.end(), u'\r'));
  if (line_ends == 0) return kNotFound;

  char16_t* target = *converted = NewText(content.size() + line_ends);
  if (!target) {
    ReportAndBreak(kOutOfMemory, At(50));
    return kOutOfMemory;
  }
  for (char16_t character : content) {
    *target++ = character;
    if (character == u'\r') *target++ = u'\n';
  }
  *target = 0;
  return kSuccess;
}
