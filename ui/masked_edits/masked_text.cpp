// The text of a masked edit. The mask is walked once, when it is set, for the places of its literals.
#include "ui/masked_edits/masked_text.h"

#include "foundation/text/fixed_text.h"
#include "zqkrnl/maskstr.h"

// Edits a text of fixed length in place, next to a parallel string that holds a literal or 0 for
// each position of the mask. SetMask fills that string once, and from then on questions about
// positions go through IsLiteral; just Accepts consults the mask itself again. The writers cut
// what lies beyond length(), so the length changes in SetMask and SetLength alone. Paste first
// tries the text with its literals in place, then falls back to entering it character by
// character.
int32_t MaskedText::NextEditable(int32_t position) const {
  while (position < length() && IsLiteral(position)) ++position;
  return std::min(position, length());
}

int32_t MaskedText::PreviousEditable(int32_t position) const {
  // The min lets a position beyond the end start at the last character. With a literal at 2,
  // position 3 leads to 1.
  int32_t previous = std::min(position, length()) - 1;
  while (previous >= 0 && IsLiteral(previous)) --previous;
  return previous;
}

bool MaskedText::IsLiteralBefore(int32_t position, char16_t character) const {
  while (position > 0 && IsLiteral(position - 1)) {
    if (literals_[--position] == character) return true;
  }
  return false;
}

bool MaskedText::IsInWord(int32_t position) const {
  // The position is not checked here, so callers must keep it from 0 to length() - 1.
  return text_[position] != kBlank && !IsLiteral(position);
}

int32_t MaskedText::LastFilled() const {
  auto last = static_cast<int32_t>(TrimRight(text_).size()) - 1;
  while (last >= 0 && !IsInWord(last)) --last;
  return last;
}

int32_t MaskedText::NextWord(int32_t position) const {
  const int32_t last = LastFilled();
  // The passes skip a gap, a word and the gap behind it. In "1 /05" position 0 leads to 3, and 3
  // leads to 5, one behind the last filled position.
  for (const bool in_word : {false, true, false}) {
    while (position <= last && IsInWord(position) == in_word) ++position;
  }
  return position;
}

int32_t MaskedText::PreviousWord(int32_t position) const {
  const int32_t first = FirstEditable();
  for (const bool in_word : {false, true}) {
    while (position > first && IsInWord(position - 1) == in_word) --position;
  }
  return position;
}

std::u16string MaskedText::Value(int32_t start, int32_t end) const {
  std::u16string value;
  for (int32_t i = start; i < std::min(end, length()); ++i) {
    if (!IsLiteral(i)) value += text_[i];
  }
  return value;
}

std::u16string MaskedText::Concealed() const {
  std::u16string shown(text_.size(), kBlank);
  const int32_t end = has_mask_ ? length() : LastFilled() + 1;
  for (int32_t i = 0; i < end; ++i) shown[i] = IsLiteral(i) ? literals_[i] : u'*';
  return shown;
}

void MaskedText::SetMask(const char16_t* mask) {
  // Read before the literals change, because Value() picks the editable positions by the old ones.
  const std::u16string value = has_mask_ ? Value() : u"";
  has_mask_ = MaskValidFmtMaskF(mask, nullptr) == kSuccess;
  mask_ = has_mask_ ? mask : u"";
  const uint32_t size = MaskComputeMaskSizeU(mask_.c_str());
  literals_.resize(size);
  if (!has_mask_) return;
  MaskExtractLiteralFromMaskF(mask_.c_str(), literals_.data(), size + 1, 0);
  text_.resize(size);
  SetValue(value);
}

void MaskedText::SetLength(int32_t length) {
  // SetText takes a view, and resizing could move the characters under it, hence the copy.
  const std::u16string text = text_;
  text_.resize(length);
  SetText(text);
}

void MaskedText::SetText(std::u16string_view text) {
  for (int32_t i = 0; i < length(); ++i) {
    const char16_t given = i < std::ssize(text) ? text[i] : kBlank;
    // Under ##_/## the text "12 34" becomes "12/34". A character other than a blank replaces even
    // a literal.
    text_[i] = given == kBlank && IsLiteral(i) ? literals_[i] : given;
  }
}

void MaskedText::SetValue(std::u16string_view value) {
  size_t taken = 0;
  for (int32_t i = 0; i < length(); ++i) {
    if (IsLiteral(i)) {
      text_[i] = literals_[i];
    } else {
      text_[i] = taken < value.size() ? value[taken++] : kBlank;
    }
  }
}

void MaskedText::Overwrite(int32_t start, std::u16string_view characters) {
  // Without the test, the subtraction would give a negative count, which as a size is huge.
  if (start < length()) characters.copy(text_.data() + start, length() - start);
}

void MaskedText::Blank(int32_t start, int32_t end) {
  for (int32_t i = start; i < std::min(end, length()); ++i) {
    if (!IsLiteral(i)) text_[i] = kBlank;
  }
}

bool MaskedText::Accepts(int32_t position, char16_t& character) const {
  return position < length() && MaskValidFmtChrF(mask_.c_str(), position, &character) == 0;
}

bool MaskedText::PutWithLiterals(int32_t start, std::u16string_view text) {
  if (start + std::ssize(text) > length()) return false;
  // Checks work on a copy, because Accepts may change the case and a refusal halfway must leave
  // text_ alone.
  std::u16string shown(text);
  for (size_t i = 0; i < text.size(); ++i) {
    const int32_t position = start + static_cast<int32_t>(i);
    if (IsLiteral(position) ? literals_[position] != shown[i] : !Accepts(position, shown[i])) return false;
  }
  Overwrite(start, shown);
  return true;
}

int32_t MaskedText::Paste(int32_t position, std::u16string_view text) {
  // Starts at the literals right before the position, so that the pasted text may bring them
  // along: "/05" at position 3 goes in from 2 and ends at 5.
  const int32_t start = PreviousEditable(position) + 1;
  if (PutWithLiterals(start, text)) return NextEditable(start + static_cast<int32_t>(text.size()));
  const std::u16string former = text_;
  for (char16_t character : text) {
    position = NextEditable(position);
    if (Accepts(position, character)) {
      Overwrite(position++, {&character, 1});
    } else if (platform::iswalnum(character)) {
      text_ = former;
      return -1;
    }
  }
  return NextEditable(position);
}
