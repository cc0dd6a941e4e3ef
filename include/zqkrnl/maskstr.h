// Format masks: which character may stand at each position of a code, and which literals are shown between.
//
//   A  letter or digit      #  digit                  _x  the literal x, shown only
//   L  letter               P  punctuation            .x  the literal x, stored too
//   E  a to z, A to Z       N  anything but a blank   [a-f,x]  a character of the set (codes up to 255)
//   ?  anything (a blank in the mask means the same)
//
// "<" or ">" before a position turns its character into lower or upper case. A text has two forms: under the
// mask ">L#>L_ #>L#" the *displayed* text "H2X 1Y4" is the *internal* text "H2X1Y4". With `both_literals` the
// literals of "." are left out of the internal form as well.
//
// Positions count from 0. Those past the end of the mask accept everything, and a null mask is an empty one.
// A function meets a bad position only when it gets that far: check a new mask with MaskValidFmtMaskF.
// All buffers are the caller's. One given with a `length` holds that many characters and the terminator.
// A missing text or buffer gives kBadParameter, or -1 where the answer is signed.
#pragma once

#include "zqkrnl/base.h"

// These tell why a character does not fit its position. They are no result codes.
enum _MaskErrorE : int32_t {
  kMaskWantsLetterOrDigit = 1,
  kMaskWantsLetter = 2,
  kMaskWantsDigit = 3,
  kMaskWantsNonBlank = 4,
  kMaskWantsLiteral = 5,
  kMaskWantsPunctuation = 6,
  kMaskWantsSetMember = 7,
};

// ---- Checks. They give the characters the case that their positions ask for.

// Returns 0, or kBadParameter for a null mask or a bad position; `bad_index` (may be null) then tells where
// that begins in the mask's text.
ZQ_API ResultCode MaskValidFmtMaskF(const char16_t* mask, uint32_t* bad_index);
// Checks one character. Returns 0, a _MaskErrorE, or -1 for a bad mask.
ZQ_API int32_t MaskValidFmtChrF(const char16_t* mask, uint32_t position, char16_t* character);
// Checks a displayed text. Returns 0, or a _MaskErrorE or kBadParameter (bad mask), with the position in
// `bad_index`, which may be null.
ZQ_API uint32_t MaskValidFmtStrF(const char16_t* mask, char16_t* text, uint32_t* bad_index);

// ---- Conversions. They check no character and cut what does not fit. Returns 0, or kBadParameter at a bad
// position: the character at hand is then the last one written.

// Makes the displayed text. It fills the whole mask, with blanks where the internal text has ended. The two
// texts must not overlap.
ZQ_API ResultCode MaskCnvFmtStrToExtF(const char16_t* internal, char16_t* displayed, const char16_t* mask,
                                      uint32_t length, bool both_literals);
// Makes the internal text. Whatever stands at the positions of literals is dropped. Both texts may be the
// same buffer.
ZQ_API ResultCode MaskCnvFmtStrToIntExF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                                        uint32_t length, bool both_literals);
// Does the same without `both_literals`.
ZQ_API ResultCode MaskCnvFmtStrToIntF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                                      uint32_t length);
// Does the same for `count` characters from `start`; `internal` holds count + 1.
ZQ_API ResultCode MaskCnvFmtSubStrToIntF(const char16_t* displayed, char16_t* internal, const char16_t* mask,
                                         uint32_t start, uint32_t count);
// Writes the literals, `password` at every other position, and one more `password` after the mask.
ZQ_API ResultCode MaskCnvFmtStrToPasswordF(char16_t* output, const char16_t* mask, uint32_t length,
                                           bool both_literals, char16_t password);
// Writes the literals of both kinds and `fill` at every other position, up to a bad one. `size` counts the
// terminator. Returns 0, or kDestinationFull when the text was cut.
ZQ_API ResultCode MaskExtractLiteralFromMaskF(const char16_t* mask, char16_t* output, uint32_t size,
                                              char16_t fill);

// ---- For editors. A position is *editable* when it holds no literal. -1 is also returned for a bad mask.

// Blanks the editable characters of a range, as far as the text goes. Nothing moves.
ZQ_API void MaskDelSubStrV(const char16_t* mask, char16_t* displayed, uint32_t start, uint32_t count);
// Returns 0 for a literal, 1 for an editable position.
ZQ_API int32_t MaskIsLiteralF(const char16_t* mask, uint32_t position);
// These return the number of "_" literals, and that of all positions; both count up to the first bad one.
ZQ_API uint32_t MaskComputeFmtLitSizeU(const char16_t* mask);
ZQ_API uint32_t MaskComputeMaskSizeU(const char16_t* mask);
// Returns the first editable position, or the number of positions when all are literals.
ZQ_API int32_t MaskGetFirstValidPosI(const char16_t* mask);
// Returns the mask's last editable position below `length`, or -1.
ZQ_API int32_t MaskGetLastValidPosI(const char16_t* mask, uint32_t length);
// Returns the mask's first editable position from `position` on. Without one it is position + 1 for a
// position that lies after the mask's end and below `length`, else the number of positions.
ZQ_API int32_t MaskFindNextValidPosI(const char16_t* mask, uint32_t position, uint32_t length);
// Returns the last editable position below `length` that holds no blank, also one past the mask; or -1.
ZQ_API int32_t MaskFindLastNonBlankPosI(const char16_t* mask, const char16_t* displayed, uint32_t length);
