// Fonts, from a description to characters with widths and images.
//
//   description -> installed font -> em size -> advances in whole pixels, images on demand
//
// A description asks for a height; the em size follows from it, the width from the em size unless the
// description fixes the average width. Both grow steadily with the height. Cells replace the installed fonts
// in tests and where there are none.
#include <cmath>
#include <cstring>
#include <set>
#include <unordered_map>

#include "platform/code_page.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr int32_t kSystemHeight = 16;
constexpr int32_t kGreatestSize = 8000, kGreatestImage = 2000;  // pixels, whatever a description asks for

int32_t Round(double size) {
  return static_cast<int32_t>(std::lround(std::clamp<double>(size, -kGreatestSize, kGreatestSize)));
}
int32_t Pixels(double size) { return std::max(1, Round(size)); }

// ---- Descriptions

std::u16string_view FaceOf(const LogFont& description) {
  return {description.face, wcsnlen(description.face, std::size(description.face))};
}

// Faces that are known on every machine, each standing for an installed one.
constexpr struct {
  const char16_t* face;
  const char* generic;
} kKnownFaces[] = {
    {u"Arial", "sans-serif"},   {u"Courier", "monospace"},     {u"Courier New", "monospace"},
    {u"Fixedsys", "monospace"}, {u"Helvetica", "sans-serif"},  {u"MS Sans Serif", "sans-serif"},
    {u"Tahoma", "sans-serif"},  {u"Times New Roman", "serif"},
};
// Returns the number of cells that a character takes in a font of a fixed pitch. One that takes two units of
// a text takes two cells, so that the text after it stays in place.
int32_t CellsOf(char32_t character) { return character > 0xFFFF ? 2 : 1; }

bool IsHalfPair(char32_t character) { return character >= 0xD800 && character < 0xE000; }

constexpr uint8_t kFamilyMask = 0x70, kRoman = 0x10, kSwiss = 0x20, kModern = 0x30;

// Returns the kind of face to take where the one asked for is not installed. "System" has both pitches.
const char* GenericFace(const LogFont& description) {
  for (const auto& known : kKnownFaces)
    if (EqualNoCase(known.face, FaceOf(description))) return known.generic;
  const int family = description.pitch_and_family & kFamilyMask;
  if ((description.pitch_and_family & 3) == FIXED_PITCH || family == kModern) return "monospace";
  return family == kRoman ? "serif" : "sans-serif";
}

bool IsBold(const LogFont& description) { return description.weight > 550; }

// Returns metrics with only those members that repeat the description.
TextMetrics MetricsOf(const LogFont& description, bool is_fixed) {
  TextMetrics metrics{};
  metrics.weight = description.weight ? description.weight : FW_NORMAL;
  metrics.italic = description.italic;
  metrics.underlined = description.underline;
  metrics.struck_out = description.strike_out;
  metrics.character_set =
      description.character_set == DEFAULT_CHARSET ? ANSI_CHARSET : description.character_set;
  const char* generic = GenericFace(description);
  const uint8_t family = std::strcmp(generic, "serif") == 0 ? kRoman : is_fixed ? kModern : kSwiss;
  metrics.pitch_and_family = static_cast<uint8_t>(family | (is_fixed ? 0 : TMPF_FIXED_PITCH));
  return metrics;
}

// ---- Cells

struct CellRule {
  std::u16string face;
  int32_t height;
  FontCell cell;
};

class CellFont : public SizedFont {
 public:
  CellFont(const LogFont& description, const Scale& scale, const FontCell* rule)
      : is_bold_(IsBold(description)), is_italic_(description.italic) {
    FontCell cell;
    if (rule) {
      cell = *rule;
    } else {
      cell.height = description.height ? Pixels(std::fabs(description.height)) : kSystemHeight;
      cell.width = (cell.height + 1) / 2;
      cell.ascent = cell.height * 13 / 16;
    }
    if (description.width) cell.width = Pixels(std::fabs(description.width));
    metrics_ = MetricsOf(description, std::strcmp(GenericFace(description), "monospace") == 0);
    metrics_.height = Pixels(cell.height * scale.y);
    metrics_.ascent = std::min(Round(cell.ascent * scale.y), metrics_.height);
    metrics_.descent = metrics_.height - metrics_.ascent;
    metrics_.internal_leading = Round(cell.internal_leading * scale.y);
    metrics_.external_leading = Round(cell.external_leading * scale.y);
    metrics_.average_width = metrics_.maximum_width = Pixels(cell.width * scale.x);
  }

 private:
  int32_t FindAdvance(char32_t character) const override {
    return CellsOf(character) * metrics_.average_width;
  }

  // Draws the bits of the character's code as four rows of four blocks above the base line.
  GlyphImage MakeImage(char32_t character) const override {
    const int32_t width = metrics_.average_width, height = metrics_.ascent;
    if (character <= u' ' || height < 2) return {};  // the top row stays empty
    const bool is_slanted = is_italic_ && width > 1;
    GlyphImage image{{0, 0, width, height}, std::vector<uint8_t>(size_t(width) * height)};
    const int32_t inner_width = std::max(1, width - 1 - is_slanted), inner_height = height - 1;
    for (int32_t y = 0; y < inner_height; ++y)
      for (int32_t x = 0; x < inner_width; ++x) {
        const int32_t bit = y * 4 / inner_height * 4 + x * 4 / inner_width;
        if (!(character >> (15 - bit) & 1)) continue;
        uint8_t* pixel = &image.coverage[size_t(y + 1) * width + x + (is_slanted && y < height / 2)];
        *pixel = 255;
        if (is_bold_ && x + 1 < inner_width) pixel[1] = 255;
      }
    return image;
  }

  const bool is_bold_, is_italic_;
};

// ---- The fonts in use

struct FontKey {
  LogFont description;
  Scale scale;
  bool operator==(const FontKey&) const = default;
};
struct FontKeyHash {
  size_t operator()(const FontKey& key) const {
    const std::string_view bytes(reinterpret_cast<const char*>(&key.description), sizeof key.description);
    return std::hash<std::string_view>()(bytes) ^ std::hash<double>()(key.scale.x);
  }
};

struct FontCache {
  std::mutex lock;
  std::unordered_map<FontKey, std::shared_ptr<const SizedFont>, FontKeyHash> fonts;
  bool fixed_metrics = false;
  std::vector<CellRule> cells;  // the last that fits holds
};

FontCache& Cache() {
  static FontCache& cache = *new FontCache;
  return cache;
}

constexpr size_t kMostUnusedFonts = 100;

const FontCell* FindCell(const std::vector<CellRule>& rules, const LogFont& description) {
  for (auto rule = rules.rbegin(); rule != rules.rend(); ++rule)
    if ((rule->face.empty() || EqualNoCase(rule->face, FaceOf(description))) &&
        (rule->height == 0 || rule->height == description.height))
      return &rule->cell;
  return nullptr;
}

// ---- Lists of fonts

DeviceTraits::Font Listed(std::u16string_view face, bool is_fixed, bool is_symbol, bool is_bold,
                          bool is_italic) {
  LogFont description{.height = kSystemHeight,
                      .weight = is_bold ? FW_BOLD : FW_NORMAL,
                      .italic = is_italic,
                      .character_set = is_symbol ? SYMBOL_CHARSET : ANSI_CHARSET,
                      .pitch_and_family = is_fixed ? FIXED_PITCH : VARIABLE_PITCH};
  face.copy(description.face, std::size(description.face) - 1);
  return {description, TRUETYPE_FONTTYPE};
}

// Lists the known faces, and then the installed ones by name, each in all its styles.
std::vector<DeviceTraits::Font> ListFonts(bool with_installed) {
  std::vector<DeviceTraits::Font> fonts;
  for (const auto& known : kKnownFaces)
    for (int style = 0; style < 4; ++style)
      fonts.push_back(
          Listed(known.face, std::strcmp(known.generic, "monospace") == 0, false, style & 1, style & 2));
  if (!with_installed) return fonts;
  for (const FontFamily& family : InstalledFamilies()) {
    const std::u16string face = Utf16(family.name);
    const bool is_known = std::any_of(std::begin(kKnownFaces), std::end(kKnownFaces),
                                      [&](const auto& known) { return EqualNoCase(known.face, face); });
    if (is_known || face.size() >= std::size(LogFont{}.face)) continue;
    for (const auto& [is_bold, is_italic] : family.styles)
      fonts.push_back(Listed(face, family.is_fixed, family.is_symbol, is_bold, is_italic));
  }
  return fonts;
}

bool UsesInstalledFonts() {
  std::lock_guard lock(Cache().lock);
  return !Cache().fixed_metrics && HasInstalledFonts();
}

}  // namespace

void ResetFonts() {
  FontCache& cache = Cache();
  std::lock_guard lock(cache.lock);
  cache.fonts.clear();
  cache.fixed_metrics = false;
  cache.cells.clear();
}

// ---- Sized fonts

SizedFont::~SizedFont() {
  for (auto& page : advances_) delete page.load();
}

const SizedFont::AdvancePage& SizedFont::MakePage(uint32_t index) const {
  auto page = std::make_unique<AdvancePage>();
  for (uint32_t i = 0; i < page->size(); ++i) (*page)[i] = static_cast<uint16_t>(FindAdvance(index << 8 | i));
  const AdvancePage* former = nullptr;
  if (advances_[index].compare_exchange_strong(former, page.get())) return *page.release();
  return *former;  // another thread was faster
}

const GlyphImage& SizedFont::FindImage(char32_t character) const {
  std::lock_guard lock(images_lock_);
  auto found = images_.find(character);
  if (found == images_.end()) {
    const bool is_drawn = std::max(metrics_.height, metrics_.average_width) <= kGreatestImage;
    found = images_.emplace(character, is_drawn ? MakeImage(character) : GlyphImage()).first;
  }
  if (character < first_images_.size())
    first_images_[character].store(&found->second, std::memory_order_release);
  return found->second;
}

OutlineFont::OutlineFont(const LogFont& description, const Scale& scale)
    : font_(FindInstalledFont({Utf8(FaceOf(description)), GenericFace(description), IsBold(description),
                               description.italic != 0})) {
  const FontFile& file = *font_.file;
  const double line = file.ascent + file.descent;
  metrics_ = MetricsOf(description, file.is_fixed);
  metrics_.pitch_and_family |= TMPF_TRUETYPE;
  if (description.height < 0) {
    em_height_ = std::min<double>(std::fabs(description.height) * scale.y, kGreatestSize);
    metrics_.height = std::max(Pixels(line * em_height_), Pixels(em_height_));
  } else {
    metrics_.height = Pixels((description.height ? description.height : kSystemHeight) * scale.y);
    em_height_ = metrics_.height / line;
  }
  metrics_.ascent = std::min(Pixels(file.ascent * em_height_), metrics_.height);
  metrics_.descent = metrics_.height - metrics_.ascent;
  metrics_.internal_leading = std::max(0, metrics_.height - Round(em_height_));
  metrics_.external_leading = Round(file.line_gap * em_height_);

  em_width_ = std::min<double>(em_height_ * scale.x / scale.y, kGreatestSize);
  if (description.width) em_width_ = Pixels(std::fabs(description.width) * scale.x) / file.average_width;
  metrics_.average_width = Pixels(file.average_width * em_width_);
  // Characters of a fixed pitch are as wide as their cells: nothing is left to adjust when they are drawn.
  if (file.is_fixed) em_width_ = metrics_.average_width / file.average_width;
  metrics_.maximum_width = std::max(metrics_.average_width, Round(file.maximum_width * em_width_));
}

OutlineFont::Glyph OutlineFont::FindGlyph(char32_t character) const {
  if (character < u' ' || (character >= 0x7F && character < 0xA0)) character = u' ';
  if (uint32_t glyph = platform::FindGlyph(*font_.file, character)) return {font_.file, glyph, em_width_};
  const FontFile* other = IsHalfPair(character) ? nullptr : FindFontWithCharacter(character);
  return other ? GlyphOf(*other, character) : Glyph{font_.file, 0, em_width_};
}

OutlineFont::Glyph OutlineFont::GlyphOf(const FontFile& other, char32_t character) const {
  const uint32_t number = platform::FindGlyph(other, character);
  const double width = font_.file->is_fixed ? GlyphAdvance(other, number) * em_width_ : 0;
  const int32_t room = CellsOf(character) * metrics_.average_width;
  return {&other, number, width > room ? em_width_ * room / width : em_width_};
}

int32_t OutlineFont::FindAdvance(char32_t character) const {
  if (font_.file->is_fixed) return CellsOf(character) * metrics_.average_width;
  if (IsHalfPair(character)) return 0;
  const Glyph glyph = FindGlyph(character);
  return std::clamp(Round(GlyphAdvance(*glyph.file, glyph.number) * em_width_), 0, 0xFFFF);
}

GlyphImage OutlineFont::MakeImage(char32_t character) const {
  const Glyph glyph = FindGlyph(character);
  GlyphImage image =
      DrawGlyph({glyph.file, font_.embolden, font_.slant}, glyph.number, glyph.em_width, em_height_);
  image.place = image.place.MovedBy(0, metrics_.ascent);
  return image;
}

std::shared_ptr<const SizedFont> FindSizedFont(const LogFont& description, const Scale& scale) {
  FontCache& cache = Cache();
  std::lock_guard lock(cache.lock);
  const FontKey key{description, scale};
  if (auto found = cache.fonts.find(key); found != cache.fonts.end()) return found->second;
  if (cache.fonts.size() >= kMostUnusedFonts)
    std::erase_if(cache.fonts, [](const auto& entry) { return entry.second.use_count() == 1; });

  std::shared_ptr<const SizedFont> font;
  if (cache.fixed_metrics || !HasInstalledFonts())
    font = std::make_shared<CellFont>(description, scale, FindCell(cache.cells, description));
  else
    font = std::make_shared<OutlineFont>(description, scale);
  cache.fonts.emplace(key, font);
  return font;
}

void UseFixedMetrics(bool use) {
  FontCache& cache = Cache();
  std::lock_guard lock(cache.lock);
  cache.fixed_metrics = use;
  cache.fonts.clear();
}

void SetFontCell(std::u16string_view face, int32_t height, const FontCell& cell) {
  FontCache& cache = Cache();
  std::lock_guard lock(cache.lock);
  cache.cells.push_back({std::u16string(face), height, cell});
  cache.fonts.clear();
}

// ---- Exported calls

Handle CreateFontIndirectW(const LogFont& description) {
  if (Planned(Operation::kFont, FaceOf(description)).fails) return nullptr;
  LogFont copy = description;
  copy.face[std::size(copy.face) - 1] = 0;
  return AddDrawingObject(copy);
}

Handle CreateFontW(int32_t height, int32_t width, int32_t escapement, int32_t orientation, int32_t weight,
                   bool italic, bool underline, bool strike_out, uint32_t character_set,
                   uint32_t output_precision, uint32_t clip_precision, uint32_t quality,
                   uint32_t pitch_and_family, const char16_t* face) {
  LogFont description{height,
                      width,
                      escapement,
                      orientation,
                      weight,
                      italic,
                      underline,
                      strike_out,
                      static_cast<uint8_t>(character_set),
                      static_cast<uint8_t>(output_precision),
                      static_cast<uint8_t>(clip_precision),
                      static_cast<uint8_t>(quality),
                      static_cast<uint8_t>(pitch_and_family)};
  if (face) std::copy_n(face, wcsnlen(face, std::size(description.face) - 1), description.face);
  return CreateFontIndirectW(description);
}

bool GetTextMetricsW(Handle context, TextMetrics& metrics) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  const Mapping& mapping = dc->state.mapping;
  metrics = dc->Font().Metrics();
  // Tables on a screen are read line by line, and hardly any font of a fixed pitch leaves room between them.
  constexpr int32_t kLeastAir = 2;
  const bool is_installed = metrics.pitch_and_family & TMPF_TRUETYPE;
  if (is_installed && !(metrics.pitch_and_family & TMPF_FIXED_PITCH) && !dc->printer)
    metrics.external_leading = std::max(metrics.external_leading, kLeastAir);
  if (!mapping.IsScaled()) return true;
  for (int32_t* height :
       {&metrics.height, &metrics.ascent, &metrics.internal_leading, &metrics.external_leading})
    *height = mapping.HeightToLogical(*height);
  metrics.descent = metrics.height - metrics.ascent;
  for (int32_t* width : {&metrics.average_width, &metrics.maximum_width})
    *width = std::max(1, mapping.WidthToLogical(*width));
  return true;
}

int32_t GetTextFaceW(Handle context, int32_t size, char16_t* buffer) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc || !buffer || size <= 0) return 0;
  return static_cast<int32_t>(CopyCut(buffer, size, FaceOf(dc->state.font.object)));
}

int32_t EnumFontFamiliesExW(Handle context, const LogFont& description, FontCallback callback, int64_t value,
                            uint32_t) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc || !callback) return 0;
  std::vector<DeviceTraits::Font> fonts = TraitsOf(*dc)->fonts;
  if (fonts.empty()) fonts = ListFonts(UsesInstalledFonts());

  const std::u16string_view face = FaceOf(description);
  std::set<std::pair<std::u16string, uint8_t>> shown;
  for (const auto& [font, type] : fonts) {
    const std::u16string_view family = FaceOf(font);
    if (description.character_set != DEFAULT_CHARSET && description.character_set != font.character_set)
      continue;
    if (face.empty() ? !shown.emplace(family, font.character_set).second : !EqualNoCase(face, family))
      continue;
    if (callback(font, FindSizedFont(font, {})->Metrics(), type, value) == 0) return 0;
  }
  return 1;
}

}  // namespace platform
