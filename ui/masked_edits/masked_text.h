// A text of fixed length under a format mask, or under none. It knows nothing of windows.
//
//   mask       ##_/##       positions after the mask's end are editable and take any character
//   text       "1 /05"      always length() characters; a blank is an empty position
//   value      "1 05"       the editable positions alone
#pragma once

#include <cstdint>
#include <string>

class MaskedText {
 public:
  explicit MaskedText(std::u16string text) : text_(std::move(text)) {}

  const std::u16string& text() const { return text_; }
  int32_t length() const { return static_cast<int32_t>(text_.size()); }
  bool has_mask() const { return has_mask_; }

  // ---- Positions

  bool IsLiteral(int32_t position) const { return position < std::ssize(literals_) && literals_[position]; }
  // Returns whether the character is one of the literals that stand right before the position.
  bool IsLiteralBefore(int32_t position, char16_t character) const;
  int32_t NextEditable(int32_t position) const;      // at or after it; length() when there is none
  int32_t PreviousEditable(int32_t position) const;  // before it; -1 when there is none
  int32_t FirstEditable() const { return NextEditable(0); }
  int32_t LastEditable() const { return PreviousEditable(length()); }
  int32_t LastFilled() const;  // among the editable ones, or -1
  // These return where the keys for the next and the previous word lead. Blanks and literals lie between
  // words.
  int32_t NextWord(int32_t position) const;
  int32_t PreviousWord(int32_t position) const;

  // ---- Reading

  std::u16string Value(int32_t start = 0, int32_t end = INT32_MAX) const;
  // Returns what a password shows: asterisks at all editable positions or, without a mask, as far as it is
  // filled.
  std::u16string Concealed() const;

  // ---- Changing. What does not fit is cut.

  // Sets the mask. The text gets its length, and keeps the value that stood under a former mask. Null or a
  // bad mask leaves the text as it is, without one.
  void SetMask(const char16_t* mask);
  void SetLength(int32_t length);
  void SetText(std::u16string_view text);  // literals come back where it has blanks or has ended
  void SetValue(std::u16string_view value);
  void Overwrite(int32_t start, std::u16string_view characters);  // unchecked, literals too
  void Blank(int32_t start, int32_t end);
  // Returns whether the character may stand at that editable position. It is given the case that the mask
  // asks for.
  bool Accepts(int32_t position, char16_t& character) const;
  // Puts a text in, from an editable position on. It may have the mask's literals, or others or none between
  // its letters and digits. Returns where it ends; -1, with an unchanged text, when it does not fit.
  int32_t Paste(int32_t position, std::u16string_view text);

 private:
  bool IsInWord(int32_t position) const;
  bool PutWithLiterals(int32_t start, std::u16string_view text);

  std::u16string text_, mask_;
  std::u16string literals_;  // for each position of the mask its literal, or 0
  bool has_mask_ = false;    // an empty mask is one, too
};
