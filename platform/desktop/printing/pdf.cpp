// One canvas serves all pages. cairo draws it, in the dots of the printer, and is loaded with the first
// document.
#include "platform/desktop/printing/pdf.h"

#include <cairo-ft.h>
#include <cairo-pdf.h>
#include <fontconfig/fontconfig.h>

#include <algorithm>

#include "platform/code_page.h"
#include "platform/host_library.h"

namespace platform {
namespace {

// ---- Libraries, loaded with the first document

struct Cairo : HostLibrary {
  // A function can be called through `cairo_` only when it is listed here, so a new cairo call
  // further down needs its own entry first.
  Cairo() : HostLibrary("cairo") {}
  ZQ_HOST_FUNCTION(cairo_pdf_surface_create_for_stream);
  ZQ_HOST_FUNCTION(cairo_pdf_surface_set_metadata);
  ZQ_HOST_FUNCTION(cairo_surface_finish);
  ZQ_HOST_FUNCTION(cairo_surface_destroy);
  ZQ_HOST_FUNCTION(cairo_surface_status);
  ZQ_HOST_FUNCTION(cairo_surface_mark_dirty);
  ZQ_HOST_FUNCTION(cairo_image_surface_create);
  ZQ_HOST_FUNCTION(cairo_image_surface_get_data);
  ZQ_HOST_FUNCTION(cairo_image_surface_get_stride);
  ZQ_HOST_FUNCTION(cairo_create);
  ZQ_HOST_FUNCTION(cairo_destroy);
  ZQ_HOST_FUNCTION(cairo_status);
  ZQ_HOST_FUNCTION(cairo_save);
  ZQ_HOST_FUNCTION(cairo_restore);
  ZQ_HOST_FUNCTION(cairo_scale);
  ZQ_HOST_FUNCTION(cairo_translate);
  ZQ_HOST_FUNCTION(cairo_reset_clip);
  ZQ_HOST_FUNCTION(cairo_clip);
  ZQ_HOST_FUNCTION(cairo_rectangle);
  ZQ_HOST_FUNCTION(cairo_move_to);
  ZQ_HOST_FUNCTION(cairo_line_to);
  ZQ_HOST_FUNCTION(cairo_curve_to);
  ZQ_HOST_FUNCTION(cairo_close_path);
  ZQ_HOST_FUNCTION(cairo_set_fill_rule);
  ZQ_HOST_FUNCTION(cairo_fill);
  ZQ_HOST_FUNCTION(cairo_set_line_width);
  ZQ_HOST_FUNCTION(cairo_stroke);
  ZQ_HOST_FUNCTION(cairo_paint);
  ZQ_HOST_FUNCTION(cairo_set_operator);
  ZQ_HOST_FUNCTION(cairo_set_source_rgb);
  ZQ_HOST_FUNCTION(cairo_set_source_surface);
  ZQ_HOST_FUNCTION(cairo_get_source);
  ZQ_HOST_FUNCTION(cairo_pattern_set_filter);
  ZQ_HOST_FUNCTION(cairo_set_font_face);
  ZQ_HOST_FUNCTION(cairo_set_font_matrix);
  ZQ_HOST_FUNCTION(cairo_show_text_glyphs);
  ZQ_HOST_FUNCTION(cairo_glyph_path);
  ZQ_HOST_FUNCTION(cairo_show_page);
  ZQ_HOST_FUNCTION(cairo_ft_font_face_create_for_pattern);
  ZQ_HOST_FUNCTION(cairo_font_face_destroy);
};

// cairo opens font files by itself, from a pattern that names one.
struct FontPatterns : HostLibrary {
  FontPatterns() : HostLibrary("fontconfig") {}
  ZQ_HOST_FUNCTION(FcPatternCreate);
  ZQ_HOST_FUNCTION(FcPatternDestroy);
  ZQ_HOST_FUNCTION(FcPatternAddString);
  ZQ_HOST_FUNCTION(FcPatternAddInteger);
  ZQ_HOST_FUNCTION(FcPatternAddBool);
};

// The library object is made at the first call and never deleted. Documents keep a plain reference
// to it and use it in their destructor, so it has to outlive the last of them.
const Cairo& TheCairo() {
  static const Cairo& cairo = *new Cairo;
  return cairo;
}
const FontPatterns& ThePatterns() {
  static const FontPatterns& patterns = *new FontPatterns;
  return patterns;
}

// ---- The document

constexpr double kPointsPerInch = 72, kScreenDotsPerInch = 96;

// Returns a text as readers get it to search and copy; each character keeps its number of bytes. cairo fails
// the whole document for one of the codes that Unicode sets aside as no characters.
std::string Searchable(std::u16string_view text) {
  // The text is changed unit by unit and never gets shorter or longer. DrawText depends on that:
  // it counts bytes from the original characters and uses the counts to walk through this result.
  std::u16string units(text);
  for (size_t i = 0; i < units.size(); ++i) {
    char16_t& unit = units[i];
    // The last two codes of each higher plane are no characters either. As two units they are a
    // first half ending in the bits 0x3F and a second half of 0xDFFE or 0xDFFF. U+1FFFE, for
    // example, is D83F DFFE and becomes D83F DFFD, which still takes four bytes.
    const bool ends_plane = i > 0 && (units[i - 1] & 0xFC3F) == 0xD83F && (unit & 0xFFFE) == 0xDFFE;
    // Tabs and line ends are replaced as well. A blank is one byte in UTF-8, just as they are.
    if (unit < u' ') unit = u' ';
    // The replacement U+FFFD takes three bytes, as do all the codes that it stands in for here.
    if (unit >= 0xFFFE || (unit >= 0xFDD0 && unit <= 0xFDEF)) unit = 0xFFFD;
    if (ends_plane) unit = 0xDFFD;
  }
  return Utf8(units);
}

// Draws on a cairo PDF surface whose bytes leave through the writer. cairo keeps the first error
// and ignores later calls, so the drawing methods check nothing; EndPage and End report what went
// wrong before them.
class Document : public PdfDocument {
 public:
  Document(std::u16string_view title, const PageLayout& layout, PdfWriter writer)
      : layout_(layout), writer_(std::move(writer)) {
    // The size of one dot in points. At 600 dots per inch it is 0.12, so paper of 4961 dots
    // becomes 595.32 points wide.
    const double points = kPointsPerInch / layout.dots_per_inch;
    // cairo keeps `this` for its calls of Write, so a document must stay at its address for as
    // long as the surface lives.
    surface_ = cairo_.cairo_pdf_surface_create_for_stream(Write, this, layout.width * points,
                                                          layout.height * points);
    cairo_.cairo_pdf_surface_set_metadata(surface_, CAIRO_PDF_METADATA_TITLE, Searchable(title).c_str());
    context_ = cairo_.cairo_create(surface_);
    // The scale has to come before the shift: the shift is then measured in dots, as the layout
    // gives it, and all later coordinates are dots of the canvas.
    cairo_.cairo_scale(context_, points, points);
    cairo_.cairo_translate(context_, layout.left, layout.top);
    // With this rule an area enclosed twice stays empty. Fill relies on it to cut a hole by adding
    // a second outline to the same path.
    cairo_.cairo_set_fill_rule(context_, CAIRO_FILL_RULE_EVEN_ODD);
  }
  ~Document() override {
    // Destroying an unfinished surface makes cairo write the rest of the file. Without a writer,
    // Write refuses those bytes. After End there is nothing left to write.
    writer_ = nullptr;  // what is not finished is given up
    cairo_.cairo_destroy(context_);
    cairo_.cairo_surface_destroy(surface_);
    for (const auto& [file, face] : faces_) cairo_.cairo_font_face_destroy(face);
  }

  bool EndPage() override {
    // The page is written out and the next one begins in the same cairo context. The clipping
    // carries over to it, so `clip_` still tells the truth on the new page.
    cairo_.cairo_show_page(context_);
    return IsSound();
  }
  bool End() override {
    // Finishing sends the rest of the file through Write, so the status means something only after
    // it. Nothing can be drawn from here on.
    cairo_.cairo_surface_finish(surface_);
    return cairo_.cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS;
  }
  bool IsSound() const {
    return cairo_.cairo_status(context_) == CAIRO_STATUS_SUCCESS &&
           cairo_.cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS;
  }

  void Fill(const Shape& shape, const Shape* hole, const Brush& brush, const Region& clip) override;
  void DrawLine(Point from, Point to, Point pen, uint32_t color, const Region& clip) override;
  // Nothing is inverted on paper: selection and focus are marks for the screen.
  void Invert(const Rect&, const Region&) override {}
  void InvertBorder(const Rect&, const Region&) override {}
  void DrawPicture(const Rect& place, const Picture& picture, PictureMode mode, const Region& clip) override;
  void DrawText(const TextRun& run, const Region& clip) override;

 private:
  // A refusal by the writer becomes an error of the surface. It stays there, and IsSound or End
  // finds it later.
  static cairo_status_t Write(void* document, const unsigned char* bytes, unsigned int size) {
    const PdfWriter& writer = static_cast<Document*>(document)->writer_;
    return writer && writer({bytes, size}) ? CAIRO_STATUS_SUCCESS : CAIRO_STATUS_WRITE_ERROR;
  }
  // Red is in the lowest byte: 0x0000FF gives (1, 0, 0) and 0xFF0000 gives (0, 0, 1).
  void SetColor(uint32_t color) {
    cairo_.cairo_set_source_rgb(context_, (color & 0xFF) / 255.0, (color >> 8 & 0xFF) / 255.0,
                                (color >> 16 & 0xFF) / 255.0);
  }
  void SetClip(const Region& clip, const Rect& area);
  void AddRectangle(const Rect& area) {
    cairo_.cairo_rectangle(context_, area.left, area.top, area.Width(), area.Height());
  }
  void AddPath(const Shape& shape);
  void DrawHatch(const Rect& area, const Brush& brush);
  void DrawCells(const TextRun& run);
  void SetFont(const OutlineFont& font, const FontFile& file, double em_width);

  const Cairo& cairo_ = TheCairo();
  const PageLayout layout_;
  PdfWriter writer_;
  cairo_surface_t* surface_;
  cairo_t* context_;
  // The clipping that cairo has at present, or nothing when it has none. SetClip skips its work by
  // this value, so code that clips in another way must undo it with save and restore, as Fill
  // does.
  std::optional<Region> clip_;
  // One face for each font file, made at its first use and released by the destructor. The key is
  // the address of the FontFile, so these objects must stay where they are while the document
  // lives.
  std::map<const FontFile*, cairo_font_face_t*> faces_;
};

// Sets the clipping for what is drawn in an area. An area inside it needs none, which would cost more than
// the drawing itself.
void Document::SetClip(const Region& clip, const Rect& area) {
  // A single part has to hold the whole area. With parts from 0 to 100 and from 100 to 200, an
  // area from 50 to 150 is clipped although nothing of it would be lost. A region without parts
  // holds nothing, so it takes the long way and hides everything.
  const bool is_inside = std::any_of(clip.Parts().begin(), clip.Parts().end(),
                                     [&](const Rect& part) { return Intersection(part, area) == area; });
  const std::optional<Region> wanted = is_inside ? std::nullopt : std::optional(clip);
  // Neighbouring calls often share a clip, and setting it again would add more operators to the
  // file.
  if (clip_ == wanted) return;
  clip_ = wanted;
  // cairo can only narrow a clip further, so the old one must go before another is set.
  cairo_.cairo_reset_clip(context_);
  if (!wanted) return;
  // All parts form one path and become one clip. They must not overlap, since the even-odd rule
  // would leave out what is covered twice.
  for (const Rect& part : clip.Parts()) AddRectangle(part);
  cairo_.cairo_clip(context_);
}

void Document::AddPath(const Shape& shape) {
  // An empty hole adds nothing, so Fill then paints the whole shape.
  if (shape.box.IsEmpty()) return;
  if (shape.corner_width == 0 || shape.corner_height == 0) return AddRectangle(shape.box);
  // How far from the corner a curve like a quarter of a circle has its handles.
  constexpr double kHandle = 0.4477152502;
  const double left = shape.box.left, top = shape.box.top, right = shape.box.right, bottom = shape.box.bottom;
  // The corner sizes are those of a whole ellipse, so a corner reaches half as far. A corner width
  // of 20 starts the curve 10 dots from the corner and puts its handle at about 4.5.
  const double x = shape.corner_width / 2.0, y = shape.corner_height / 2.0;
  // The outline runs clockwise from the end of the top left corner, with a straight edge and then
  // a curve for each side.
  cairo_.cairo_move_to(context_, left + x, top);
  cairo_.cairo_line_to(context_, right - x, top);
  cairo_.cairo_curve_to(context_, right - x * kHandle, top, right, top + y * kHandle, right, top + y);
  cairo_.cairo_line_to(context_, right, bottom - y);
  cairo_.cairo_curve_to(context_, right, bottom - y * kHandle, right - x * kHandle, bottom, right - x,
                        bottom);
  cairo_.cairo_line_to(context_, left + x, bottom);
  cairo_.cairo_curve_to(context_, left + x * kHandle, bottom, left, bottom - y * kHandle, left, bottom - y);
  cairo_.cairo_line_to(context_, left, top + y);
  cairo_.cairo_curve_to(context_, left, top + y * kHandle, left + x * kHandle, top, left + x, top);
  cairo_.cairo_close_path(context_);
}

void Document::Fill(const Shape& shape, const Shape* hole, const Brush& brush, const Region& clip) {
  SetClip(clip, shape.box);
  const bool is_hatch = brush.kind == Brush::kHatch;
  // A hatch without a background colour leaves what is already on the page visible between its
  // lines.
  if (!is_hatch || brush.background != kNoColor) {
    AddPath(shape);
    if (hole) AddPath(*hole);
    SetColor(is_hatch ? brush.background : brush.color);
    cairo_.cairo_fill(context_);
  }
  if (!is_hatch) return;
  // The shape becomes a further clip on top of that of SetClip, because the hatch lines run beyond
  // its box. The restore takes it away again and keeps `clip_` correct.
  cairo_.cairo_save(context_);
  AddPath(shape);
  if (hole) AddPath(*hole);
  cairo_.cairo_clip(context_);
  DrawHatch(shape.box, brush);
  cairo_.cairo_restore(context_);
}

// Draws lines as far apart and as strong as on the screen.
void Document::DrawHatch(const Rect& area, const Brush& brush) {
  // The size of a screen pixel in dots. At 600 dots per inch it is 6.25, so the lines are 6.25
  // dots strong and begin every 50 dots.
  const double pixel = layout_.dots_per_inch / kScreenDotsPerInch;
  SetColor(brush.color);
  cairo_.cairo_set_line_width(context_, pixel);
  // The lines rise at 45 degrees, so the first must begin one height to the left of the area to
  // fill its top left corner. With a height of 100 and a left edge of 0 it runs from -100 at the
  // bottom to 0 at the top.
  for (double x = area.left - area.Height(); x < area.right; x += 8 * pixel) {
    cairo_.cairo_move_to(context_, x, area.bottom);
    cairo_.cairo_line_to(context_, x + area.Height(), area.top);
    // Other hatches get the rising lines only; this one gets the falling lines too.
    if (brush.hatch != HS_DIAGCROSS) continue;
    cairo_.cairo_move_to(context_, x, area.top);
    cairo_.cairo_line_to(context_, x + area.Height(), area.bottom);
  }
  cairo_.cairo_stroke(context_);
}

void Document::DrawLine(Point from, Point to, Point pen, uint32_t color, const Region& clip) {
  // The points are the top left corners of the pen, so the area that is touched reaches one pen
  // size further to the right and down.
  SetClip(clip, {std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x) + pen.x,
                 std::max(from.y, to.y) + pen.y});
  SetColor(color);
  // cairo knows one line width only, so the longer side of the pen decides.
  cairo_.cairo_set_line_width(context_, std::max(pen.x, pen.y));
  // cairo centres a stroke on its path, hence the shift by half a pen. With a pen of 4 by 4, a
  // level line at y = 20 has its path at 22 and covers 20 to 24.
  cairo_.cairo_move_to(context_, from.x + pen.x / 2.0, from.y + pen.y / 2.0);
  cairo_.cairo_line_to(context_, to.x + pen.x / 2.0, to.y + pen.y / 2.0);
  cairo_.cairo_stroke(context_);
}

void Document::DrawPicture(const Rect& place, const Picture& picture, PictureMode mode, const Region& clip) {
  // Only blending looks at the top byte of a pixel. In the other format cairo ignores it, so the
  // pixels can be copied as they are.
  cairo_surface_t* image = cairo_.cairo_image_surface_create(
      mode == PictureMode::kBlend ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, picture.width, picture.height);
  // An image that cairo cannot make is left out of the page; the document itself goes on.
  if (cairo_.cairo_surface_status(image) == CAIRO_STATUS_SUCCESS) {
    unsigned char* row = cairo_.cairo_image_surface_get_data(image);
    // Rows are a stride apart, which cairo chooses and which may be more than the width of the
    // picture.
    for (int32_t y = 0; y < picture.height; ++y, row += cairo_.cairo_image_surface_get_stride(image)) {
      auto pixels = reinterpret_cast<uint32_t*>(row);
      for (int32_t x = 0; x < picture.width; ++x) {
        const uint32_t pixel = picture.pixels[size_t(y) * picture.width + x], alpha = pixel >> 24;
        pixels[x] = pixel;
        if (mode != PictureMode::kBlend) continue;
        pixels[x] = alpha << 24;  // cairo wants the colours multiplied with it
        // The pixel 0x80FF0000 has the alpha 128, so its red becomes 255 * 128 / 255 = 128 and the
        // result is 0x80800000.
        for (int shift = 0; shift < 24; shift += 8)
          pixels[x] |= (pixel >> shift & 0xFF) * alpha / 255 << shift;
      }
    }
    // cairo has to be told that the pixels were written without it, or it may use what it
    // remembered of the image.
    cairo_.cairo_surface_mark_dirty(image);
    SetClip(clip, place);
    cairo_.cairo_save(context_);
    // Multiplying does for black and white what AND does on the screen: white leaves the page as
    // it is and black turns it black.
    if (mode == PictureMode::kAnd) cairo_.cairo_set_operator(context_, CAIRO_OPERATOR_MULTIPLY);
    // From here one unit is one pixel of the picture. A picture 100 pixels wide in a place of 300
    // dots is scaled by 3.
    cairo_.cairo_translate(context_, place.left, place.top);
    cairo_.cairo_scale(context_, place.Width() / static_cast<double>(picture.width),
                       place.Height() / static_cast<double>(picture.height));
    cairo_.cairo_set_source_surface(context_, image, 0, 0);
    // The filter belongs to the source that was just set, so the order counts. It keeps enlarged
    // pixels as sharp squares.
    cairo_.cairo_pattern_set_filter(cairo_.cairo_get_source(context_), CAIRO_FILTER_NEAREST);
    cairo_.cairo_rectangle(context_, 0, 0, picture.width, picture.height);
    cairo_.cairo_fill(context_);
    cairo_.cairo_restore(context_);
  }
  cairo_.cairo_surface_destroy(image);
}

void Document::SetFont(const OutlineFont& font, const FontFile& file, double em_width) {
  constexpr double kSlant = 0.2126;  // as on the screen
  // This refers to the entry in the map, which is null at first, so the assignment below also
  // stores the face for later runs.
  cairo_font_face_t*& face = faces_[&file];
  if (!face) {
    const FontPatterns& patterns = ThePatterns();
    FcPattern* pattern = patterns.FcPatternCreate();
    patterns.FcPatternAddString(pattern, FC_FILE, reinterpret_cast<const FcChar8*>(file.path.c_str()));
    patterns.FcPatternAddInteger(pattern, FC_INDEX, file.index);
    patterns.FcPatternAddBool(pattern, FC_HINTING, FcFalse);
    face = cairo_.cairo_ft_font_face_create_for_pattern(pattern);
    // The face has its own copy of the pattern.
    patterns.FcPatternDestroy(pattern);
  }
  // What cairo itself adds to a font is forgotten when that is embedded.
  const double slant = font.Found().slant ? -kSlant * font.EmHeight() : 0;
  // y grows downwards, so a negative slant moves to the right what lies above the base line. With
  // an em height of 100, a point one em above it moves by 21.26 dots. Width and height are
  // separate, which allows narrowed or widened fonts.
  const cairo_matrix_t size{em_width, 0, slant, font.EmHeight(), 0, 0};
  cairo_.cairo_set_font_face(context_, face);
  cairo_.cairo_set_font_matrix(context_, &size);
}

void Document::DrawText(const TextRun& run, const Region& clip) {
  SetClip(clip, {run.place.x, run.place.y, run.place.x + run.font.Width(run.text),
                 run.place.y + run.font.Metrics().height});
  SetColor(run.color);
  // Fonts without outlines have only images of their characters, so they are drawn cell by cell
  // and leave no text to search.
  auto font = dynamic_cast<const OutlineFont*>(&run.font);
  if (!font) return DrawCells(run);

  // Characters of one file are shown together, with their text for readers that search and copy.
  const std::string text = Searchable(run.text);
  // Counts the bytes of `text` that earlier calls of `show` have used up.
  size_t shown = 0;
  std::vector<cairo_glyph_t> glyphs;
  std::vector<cairo_text_cluster_t> clusters;
  OutlineFont::Glyph last = {};
  // Shows what has been gathered since the last change of the font, then empties the lists.
  // Nothing has been gathered when the first character calls it.
  auto show = [&] {
    if (glyphs.empty()) return;
    int size = 0;
    // The clusters must cover exactly the bytes and glyphs that are handed over. Otherwise cairo
    // reports an error, and the whole document fails.
    for (const cairo_text_cluster_t& cluster : clusters) size += cluster.num_bytes;
    SetFont(*font, *last.file, last.em_width);
    cairo_.cairo_show_text_glyphs(context_, text.data() + shown, size, glyphs.data(),
                                  static_cast<int>(glyphs.size()), clusters.data(),
                                  static_cast<int>(clusters.size()), cairo_text_cluster_flags_t{});
    // Bold is made by drawing the outline on top of the glyphs. At an em height of 240 the line is
    // 10 dots strong and adds 5 on each side. As a mere path it does not double the text for
    // readers.
    if (font->Found().embolden) {
      constexpr double kStrokesPerEm = 24;  // as on the screen
      cairo_.cairo_glyph_path(context_, glyphs.data(), static_cast<int>(glyphs.size()));
      cairo_.cairo_set_line_width(context_, font->EmHeight() / kStrokesPerEm);
      cairo_.cairo_stroke(context_);
    }
    shown += static_cast<size_t>(size);
    glyphs.clear();
    clusters.clear();
  };
  int32_t x = run.place.x;
  const int32_t base_line = run.place.y + font->Metrics().ascent;
  font->ForEachCharacter(run.text, [&](char32_t character, int32_t advance) {
    const OutlineFont::Glyph glyph = font->FindGlyph(character);
    // A new width needs another font matrix even within one file. `show` uses `last`, which
    // therefore may change only after this call.
    if (glyph.file != last.file || glyph.em_width != last.em_width) show();
    last = glyph;
    glyphs.push_back({glyph.number, static_cast<double>(x), static_cast<double>(base_line)});
    // The length of the character in UTF-8: "A" counts 1, U+00E9 counts 2, U+20AC counts 3, and
    // what lies above U+FFFF counts 4. Each character is one cluster with one glyph.
    clusters.push_back({1 + (character >= 0x80) + (character >= 0x800) + (character >= 0x10000), 1});
    x += advance;
  });
  show();
}

void Document::DrawCells(const TextRun& run) {
  int32_t x = run.place.x;
  run.font.ForEachCharacter(run.text, [&](char32_t character, int32_t advance) {
    const auto& [place, coverage] = run.font.Image(character);
    for (int32_t y = 0; y < place.Height(); ++y) {
      const uint8_t* row = &coverage[size_t(y) * place.Width()];
      for (int32_t from = 0, to; from < place.Width(); from = to) {
        // Finds the end of a run of equal coverage. The row 0 255 255 255 0 gives one rectangle
        // from 1 to 4 instead of three.
        for (to = from + 1; to < place.Width() && row[to] == row[from];) ++to;
        // Every coverage above 0 is painted in the full colour.
        if (row[from])
          AddRectangle(Rect{from, y, to, y + 1}.MovedBy(x + place.left, run.place.y + place.top));
      }
    }
    x += advance;
  });
  cairo_.cairo_fill(context_);
}

}  // namespace

std::shared_ptr<PdfDocument> BeginPdf(std::u16string_view title, const PageLayout& layout, PdfWriter writer) {
  // Both libraries are loaded here if they are not yet, and either one missing means that no
  // document can be made.
  if (!TheCairo() || !ThePatterns()) return nullptr;
  auto document = std::make_shared<Document>(title, layout, std::move(writer));
  // The constructor cannot report a failure, but cairo hands out objects that carry their error,
  // so it shows up here.
  return document->IsSound() ? document : nullptr;
}

}  // namespace platform
