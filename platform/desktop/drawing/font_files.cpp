// FreeType and fontconfig are loaded on first use and called under one lock: a face has one size at a time.
#include "platform/desktop/drawing/font_files.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_SYNTHESIS_H
#include FT_TRUETYPE_TABLES_H

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>
#include <mutex>

#include "platform/host_library.h"
#include "platform/reserve.h"
#include "platform/sanitizers.h"

#ifdef ZQ_ADDRESS_SANITIZER
#include <sanitizer/lsan_interface.h>
using LibraryBlocks = __lsan::ScopedDisabler;
#else
struct LibraryBlocks {
  LibraryBlocks() {}
};
#endif

namespace platform {
namespace {

struct FreeType : HostLibrary {
  FreeType() : HostLibrary("freetype") {}
  ZQ_HOST_FUNCTION(FT_Init_FreeType);
  ZQ_HOST_FUNCTION(FT_New_Face);
  ZQ_HOST_FUNCTION(FT_Done_Face);
  ZQ_HOST_FUNCTION(FT_Get_Char_Index);
  ZQ_HOST_FUNCTION(FT_Get_Advance);
  ZQ_HOST_FUNCTION(FT_Get_Sfnt_Table);
  ZQ_HOST_FUNCTION(FT_Set_Char_Size);
  ZQ_HOST_FUNCTION(FT_Load_Glyph);
  ZQ_HOST_FUNCTION(FT_GlyphSlot_Embolden);
  ZQ_HOST_FUNCTION(FT_GlyphSlot_Oblique);
  ZQ_HOST_FUNCTION(FT_Render_Glyph);
};

struct FontConfig : HostLibrary {
  FontConfig() : HostLibrary("fontconfig") {}
  ZQ_HOST_FUNCTION(FcInit);
  ZQ_HOST_FUNCTION(FcPatternCreate);
  ZQ_HOST_FUNCTION(FcPatternDestroy);
  ZQ_HOST_FUNCTION(FcPatternAddString);
  ZQ_HOST_FUNCTION(FcPatternAddInteger);
  ZQ_HOST_FUNCTION(FcPatternAddBool);
  ZQ_HOST_FUNCTION(FcPatternAddCharSet);
  ZQ_HOST_FUNCTION(FcPatternGetString);
  ZQ_HOST_FUNCTION(FcPatternGetInteger);
  ZQ_HOST_FUNCTION(FcPatternGetBool);
  ZQ_HOST_FUNCTION(FcPatternGetMatrix);
  ZQ_HOST_FUNCTION(FcCharSetCreate);
  ZQ_HOST_FUNCTION(FcCharSetAddChar);
  ZQ_HOST_FUNCTION(FcCharSetDestroy);
  ZQ_HOST_FUNCTION(FcConfigSubstitute);
  ZQ_HOST_FUNCTION(FcDefaultSubstitute);
  ZQ_HOST_FUNCTION(FcFontMatch);
  ZQ_HOST_FUNCTION(FcObjectSetCreate);
  ZQ_HOST_FUNCTION(FcObjectSetAdd);
  ZQ_HOST_FUNCTION(FcObjectSetDestroy);
  ZQ_HOST_FUNCTION(FcFontList);
  ZQ_HOST_FUNCTION(FcFontSetDestroy);
};

struct Fonts {
  std::mutex lock;
  FreeType type;
  FontConfig config;
  FT_Library library = nullptr;
  std::deque<FontFile> files;  // they never move
  bool is_ready = false;

  Fonts() {
    LibraryBlocks not_ours;  // fontconfig loses a block while it reads its settings
    is_ready = type && config && config.FcInit() && type.FT_Init_FreeType(&library) == 0 &&
               Find({"", "sans-serif"}).file;
  }

  FoundFont Find(const FontWish& wish, char32_t character = 0);
  const FontFile* Open(const char* path, int32_t index, bool is_fixed);
  int32_t Number(FcPattern* pattern, const char* name, int32_t otherwise) const {
    int value;
    return config.FcPatternGetInteger(pattern, name, 0, &value) == FcResultMatch ? value : otherwise;
  }
};

Fonts& TheFonts() {
  static Fonts& fonts = *new Fonts;
  return fonts;
}

const FcChar8* Text(const char* text) { return reinterpret_cast<const FcChar8*>(text); }

FoundFont Fonts::Find(const FontWish& wish, char32_t character) {
  ExpectMemory(256 * 1024);
  std::unique_ptr<FcPattern, decltype(config.FcPatternDestroy)> pattern(config.FcPatternCreate(),
                                                                        config.FcPatternDestroy);
  if (!wish.face.empty()) config.FcPatternAddString(pattern.get(), FC_FAMILY, Text(wish.face.c_str()));
  config.FcPatternAddString(pattern.get(), FC_FAMILY, Text(wish.generic));
  config.FcPatternAddInteger(pattern.get(), FC_WEIGHT, wish.bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
  config.FcPatternAddInteger(pattern.get(), FC_SLANT, wish.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
  config.FcPatternAddBool(pattern.get(), FC_SCALABLE, FcTrue);
  // Where fontconfig knows no family of the generic kind, it takes any font, be it a typewriter's: so the
  // spacing is asked for, too.
  if (std::string_view(wish.generic) != "monospace")
    config.FcPatternAddInteger(pattern.get(), FC_SPACING, FC_PROPORTIONAL);
  if (character) {
    FcCharSet* characters = config.FcCharSetCreate();
    config.FcCharSetAddChar(characters, character);
    config.FcPatternAddCharSet(pattern.get(), FC_CHARSET, characters);
    config.FcCharSetDestroy(characters);
  }
  config.FcConfigSubstitute(nullptr, pattern.get(), FcMatchPattern);
  config.FcDefaultSubstitute(pattern.get());
  FcResult result;
  std::unique_ptr<FcPattern, decltype(config.FcPatternDestroy)> match(
      config.FcFontMatch(nullptr, pattern.get(), &result), config.FcPatternDestroy);
  FcChar8* path;
  if (!match || config.FcPatternGetString(match.get(), FC_FILE, 0, &path) != FcResultMatch) return {};
  const FontFile* file = Open(reinterpret_cast<const char*>(path), Number(match.get(), FC_INDEX, 0),
                              Number(match.get(), FC_SPACING, FC_PROPORTIONAL) >= FC_MONO);
  // With fontconfig's usual settings, a plain font counts as bold or slanted, with a note that it has to be
  // made so.
  FcBool is_emboldened = FcFalse;
  config.FcPatternGetBool(match.get(), FC_EMBOLDEN, 0, &is_emboldened);
  FcMatrix* matrix = nullptr;
  const bool is_slanted = config.FcPatternGetMatrix(match.get(), FC_MATRIX, 0, &matrix) == FcResultMatch;
  const bool is_light = Number(match.get(), FC_WEIGHT, FC_WEIGHT_REGULAR) < FC_WEIGHT_DEMIBOLD;
  const bool is_upright = Number(match.get(), FC_SLANT, FC_SLANT_ROMAN) == FC_SLANT_ROMAN;
  return {file, wish.bold && (is_light || is_emboldened), wish.italic && (is_upright || is_slanted)};
}

const FontFile* Fonts::Open(const char* path, int32_t index, bool is_fixed) {
  for (const FontFile& file : files)
    if (file.path == path && file.index == index) return &file;
  FT_Face face;
  if (type.FT_New_Face(library, path, index, &face) != 0) return nullptr;
  const double em = face->units_per_EM;
  if (em == 0 || face->ascender - face->descender <= 0) {  // pictures instead of outlines, as for emoji
    type.FT_Done_Face(face);
    return nullptr;
  }

  auto advance = [&](char32_t character) {
    FT_Fixed units = 0;
    type.FT_Get_Advance(face, type.FT_Get_Char_Index(face, character), FT_LOAD_NO_SCALE, &units);
    return std::max(units / em, 0.01);
  };
  is_fixed = is_fixed || FT_IS_FIXED_WIDTH(face);
  auto table = static_cast<const TT_OS2*>(type.FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  const double average =
      !is_fixed && table && table->xAvgCharWidth > 0 ? table->xAvgCharWidth / em : advance('x');
  std::array<uint32_t, 256> first_glyphs;
  for (uint32_t i = 0; i < first_glyphs.size(); ++i) first_glyphs[i] = type.FT_Get_Char_Index(face, i);
  return &files.emplace_back(
      FontFile{.path = path,
               .index = index,
               .face = face,
               .is_fixed = is_fixed,
               .ascent = face->ascender / em,
               .descent = -face->descender / em,
               .line_gap = std::max(0.0, (face->height - face->ascender + face->descender) / em),
               .average_width = average,
               .maximum_width = is_fixed ? average : std::max(average, face->max_advance_width / em),
               .first_glyphs = first_glyphs});
}

}  // namespace

bool HasInstalledFonts() { return TheFonts().is_ready; }

FoundFont FindInstalledFont(const FontWish& wish) {
  Fonts& fonts = TheFonts();
  std::lock_guard lock(fonts.lock);
  const FoundFont found = fonts.Find(wish);
  return found.file ? found : fonts.Find({"", "sans-serif"});
}

const FontFile* FindFontWithCharacter(char32_t character) {
  Fonts& fonts = TheFonts();
  std::lock_guard lock(fonts.lock);
  for (const FontFile& file : fonts.files)
    if (fonts.type.FT_Get_Char_Index(file.face, character)) return &file;
  const FontFile* file = fonts.Find({"", "sans-serif"}, character).file;
  return file && fonts.type.FT_Get_Char_Index(file->face, character) ? file : nullptr;
}

std::vector<FontFamily> InstalledFamilies() {
  Fonts& fonts = TheFonts();
  std::lock_guard lock(fonts.lock);
  const FontConfig& config = fonts.config;
  FcPattern* pattern = config.FcPatternCreate();
  config.FcPatternAddBool(pattern, FC_SCALABLE, FcTrue);
  FcObjectSet* wanted = config.FcObjectSetCreate();
  for (const char* name : {FC_FAMILY, FC_WEIGHT, FC_SLANT, FC_SPACING, FC_SYMBOL})
    config.FcObjectSetAdd(wanted, name);
  FcFontSet* list = config.FcFontList(nullptr, pattern, wanted);

  std::vector<FontFamily> families;
  for (int i = 0; list && i < list->nfont; ++i) {
    FcPattern* font = list->fonts[i];
    FcChar8* name;
    if (config.FcPatternGetString(font, FC_FAMILY, 0, &name) != FcResultMatch) continue;
    auto family = std::find_if(families.begin(), families.end(), [&](const FontFamily& known) {
      return known.name == reinterpret_cast<const char*>(name);
    });
    if (family == families.end()) {
      FcBool is_symbol = FcFalse;
      config.FcPatternGetBool(font, FC_SYMBOL, 0, &is_symbol);
      families.push_back({reinterpret_cast<const char*>(name),
                          fonts.Number(font, FC_SPACING, FC_PROPORTIONAL) >= FC_MONO,
                          is_symbol != FcFalse,
                          {}});
      family = std::prev(families.end());
    }
    const std::pair style{fonts.Number(font, FC_WEIGHT, FC_WEIGHT_REGULAR) >= FC_WEIGHT_DEMIBOLD,
                          fonts.Number(font, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN};
    if (std::find(family->styles.begin(), family->styles.end(), style) == family->styles.end())
      family->styles.push_back(style);
  }
  if (list) config.FcFontSetDestroy(list);
  config.FcObjectSetDestroy(wanted);
  config.FcPatternDestroy(pattern);

  for (FontFamily& family : families) std::sort(family.styles.begin(), family.styles.end());
  std::sort(families.begin(), families.end(),
            [](const FontFamily& a, const FontFamily& b) { return a.name < b.name; });
  return families;
}

uint32_t FindGlyph(const FontFile& file, char32_t character) {
  if (character < file.first_glyphs.size()) return file.first_glyphs[character];
  Fonts& fonts = TheFonts();
  std::lock_guard lock(fonts.lock);
  return fonts.type.FT_Get_Char_Index(file.face, character);
}

double GlyphAdvance(const FontFile& file, uint32_t glyph) {
  Fonts& fonts = TheFonts();
  std::lock_guard lock(fonts.lock);
  FT_Fixed units = 0;
  fonts.type.FT_Get_Advance(file.face, glyph, FT_LOAD_NO_SCALE, &units);
  return units / static_cast<double>(file.face->units_per_EM);
}

GlyphImage DrawGlyph(const FoundFont& font, uint32_t glyph, double em_width, double em_height) {
  Fonts& fonts = TheFonts();
  const FreeType& type = fonts.type;
  std::lock_guard lock(fonts.lock);
  FT_Face face = font.file->face;
  auto size = [](double em) { return std::max(1L, std::lround(em * 64)); };
  if (type.FT_Set_Char_Size(face, size(em_width), size(em_height), 72, 72) != 0 ||
      type.FT_Load_Glyph(face, glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP) != 0)
    return {};
  if (font.embolden) type.FT_GlyphSlot_Embolden(face->glyph);
  if (font.slant) type.FT_GlyphSlot_Oblique(face->glyph);
  if (type.FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL) != 0) return {};

  const FT_Bitmap& bitmap = face->glyph->bitmap;
  const int32_t left = face->glyph->bitmap_left, top = -face->glyph->bitmap_top;
  GlyphImage image;
  image.place = {left, top, left + static_cast<int32_t>(bitmap.width),
                 top + static_cast<int32_t>(bitmap.rows)};
  image.coverage.reserve(size_t{bitmap.width} * bitmap.rows);
  for (uint32_t y = 0; y < bitmap.rows; ++y) {
    const uint8_t* row = bitmap.buffer + static_cast<ptrdiff_t>(y) * bitmap.pitch;
    image.coverage.insert(image.coverage.end(), row, row + bitmap.width);
  }
  return image;
}

}  // namespace platform
