// The fonts that are installed on the host: finding them, their measures and the images of their glyphs.
// Measures count in ems, so that they hold for every size.
#pragma once

#include <array>
#include <string>
#include <utility>
#include <vector>

#include "platform/desktop/geometry.h"

struct FT_FaceRec_;

namespace platform {

#pragma GCC visibility push(hidden)

// An installed font. Its file stays open for the life of the process.
struct FontFile {
  std::string path;
  int32_t index;  // which font of the file it is
  FT_FaceRec_* face;
  bool is_fixed;  // every character has the same width
  double ascent, descent, line_gap, average_width, maximum_width;
  std::array<uint32_t, 256> first_glyphs;  // for the most frequent characters, found without a lock
};

struct FontWish {
  std::string face;     // empty: any
  const char* generic;  // "monospace", "sans-serif", "serif": where the face is not installed
  bool bold = false, italic = false;
};

struct FoundFont {
  const FontFile* file = nullptr;
  bool embolden = false, slant = false;  // what the file has not got and drawing must add
};

struct FontFamily {
  std::string name;
  bool is_fixed, is_symbol;
  std::vector<std::pair<bool, bool>> styles;  // bold, italic
};

// How much of each pixel a character covers, 0 to 255.
struct GlyphImage {
  Rect place;  // on the surface of its cell, from the top left
  std::vector<uint8_t> coverage;
};

// Returns false where the host has no fonts, or not the libraries for them, which are loaded here. The other
// functions may only be called when this returns true.
bool HasInstalledFonts();
FoundFont FindInstalledFont(const FontWish& wish);
const FontFile* FindFontWithCharacter(char32_t character);  // null: none has it
std::vector<FontFamily> InstalledFamilies();                // sorted by name

uint32_t FindGlyph(const FontFile& file, char32_t character);  // 0: it has none
double GlyphAdvance(const FontFile& file, uint32_t glyph);
// Draws a glyph; the em sizes count in pixels. The image's place counts from the glyph's origin on the base
// line.
GlyphImage DrawGlyph(const FoundFont& font, uint32_t glyph, double em_width, double em_height);

#pragma GCC visibility pop

}  // namespace platform
