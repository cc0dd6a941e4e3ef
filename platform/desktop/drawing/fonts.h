// Fonts at a size: how wide each character is, and what it looks like.
//
// There are two sources. Outlines come from the installed fonts. Cells (for tests, and where nothing is
// installed) give every character the same width and a pattern made of its code.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "platform/desktop/drawing/font_files.h"
#include "platform/desktop/graphics.h"
#include "platform/text.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct Scale {  // how many pixels a logical unit of a context takes
  double x = 1, y = 1;
  bool operator==(const Scale&) const = default;
};

// A font at one size, which counts everything in pixels. All threads may use it.
class SizedFont {
 public:
  SizedFont() = default;
  SizedFont(const SizedFont&) = delete;
  virtual ~SizedFont();

  const TextMetrics& Metrics() const { return metrics_; }

  // Calls visit(character, advance) for each one. Both halves of a pair make one character.
  template <class Visitor>
  void ForEachCharacter(std::u16string_view text, Visitor visit) const {
    for (size_t i = 0; i < text.size(); ++i) {
      char32_t character = text[i];
      if (IsPairAt(text, i)) character = 0x10000 + ((character & 0x3FF) << 10 | (text[++i] & 0x3FF));
      visit(character, Advance(character));
    }
  }
  // Returns the width of a text, which is never less than that of its beginning.
  int32_t Width(std::u16string_view text) const {
    int32_t width = 0;
    ForEachCharacter(text, [&](char32_t, int32_t advance) { width += advance; });
    return width;
  }
  // Returns a character's image, which stays valid as long as the font.
  const GlyphImage& Image(char32_t character) const {
    const bool is_frequent = character < first_images_.size();
    const GlyphImage* image =
        is_frequent ? first_images_[character].load(std::memory_order_acquire) : nullptr;
    return image ? *image : FindImage(character);
  }

 protected:
  TextMetrics metrics_{};

  virtual int32_t FindAdvance(char32_t character) const = 0;
  virtual GlyphImage MakeImage(char32_t character) const = 0;

 private:
  // Advances of 256 characters, made when the first of them is asked for.
  using AdvancePage = std::array<uint16_t, 256>;

  int32_t Advance(char32_t character) const {
    if (character > 0xFFFF) return FindAdvance(character);
    const AdvancePage* page = advances_[character >> 8].load(std::memory_order_acquire);
    return (page ? *page : MakePage(character >> 8))[character & 0xFF];
  }
  const AdvancePage& MakePage(uint32_t index) const;
  const GlyphImage& FindImage(char32_t character) const;

  mutable std::array<std::atomic<const AdvancePage*>, 256> advances_{};
  mutable std::mutex images_lock_;
  mutable std::map<char32_t, GlyphImage> images_;
  mutable std::array<std::atomic<const GlyphImage*>, 256> first_images_{};  // found without the lock
};

// A font that is made of an installed one, for canvases that draw outlines themselves.
class OutlineFont : public SizedFont {
 public:
  OutlineFont(const LogFont& description, const Scale& scale);

  struct Glyph {
    const FontFile* file;  // another one for characters that the font itself has not got
    uint32_t number;
    double em_width;  // less than the font's for one that is too wide for the cells of a fixed pitch
  };
  Glyph FindGlyph(char32_t character) const;
  const FoundFont& Found() const { return font_; }
  double EmHeight() const { return em_height_; }

 private:
  Glyph GlyphOf(const FontFile& other, char32_t character) const;
  int32_t FindAdvance(char32_t character) const override;
  GlyphImage MakeImage(char32_t character) const override;

  FoundFont font_;
  double em_width_, em_height_;
};

// Returns the font that comes closest to a description, for a context with that scale. It is never null.
std::shared_ptr<const SizedFont> FindSizedFont(const LogFont& description, const Scale& scale);

#pragma GCC visibility pop

}  // namespace platform
