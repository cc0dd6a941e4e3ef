// What the drawing files share: device contexts, and where they draw to.
//
//   call -> DeviceContext (logical units, selected objects, clipping) -> Canvas (its own pixels)
//
// A Canvas is the picture of a bitmap or of a top-level window (Surface), or a printed page. It gets plain
// shapes, texts and pictures, each with the region that may be touched.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <variant>

#include "platform/desktop/drawing/fonts.h"
#include "platform/desktop/graphics.h"
#include "platform/desktop/handle_table.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/zoom.h"

namespace platform {

#pragma GCC visibility push(hidden)

// ---- Canvases. Colours are 0x00BBGGRR, too.

inline uint32_t ToPixel(uint32_t color) {
  return 0xFF000000 | (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
}

// Takes over the desktop's colours when it has become light or dark. It only posts messages, and waits for no
// other thread.
void FollowDesktopColors();

// How an area is filled.
struct Brush {
  enum Kind { kNone, kSolid, kHatch } kind = kNone;
  uint32_t color = 0;
  int32_t hatch = 0;               // HS_ number
  uint32_t background = kNoColor;  // between the lines of a hatch; kNoColor: what is there
  int32_t system_color = -1;       // the system's colour that it follows; -1: none
};

// A rectangle with corners that are quarters of an ellipse of this width and height.
struct Shape {
  Rect box;
  int32_t corner_width = 0, corner_height = 0;

  Shape Shrunk(int32_t x, int32_t y) const {
    return {box.Shrunk(x, y), std::max(0, corner_width - 2 * x), std::max(0, corner_height - 2 * y)};
  }
  // Returns the shape's pixels in line `y`, as a rectangle one pixel high; empty outside.
  Rect Line(int32_t y) const;
};

enum class PictureMode { kCopy, kAnd, kBlend };

struct TextRun {
  const SizedFont& font;     // says how wide the characters are
  const SizedFont& letters;  // the same in the pixels of the canvas
  std::u16string_view text;
  Point place;  // top left of the first cell
  uint32_t color;
};

class Canvas {
 public:
  virtual ~Canvas() = default;
  // Returns how many of its pixels make a unit. All calls count in units.
  virtual Zoom PixelsPerUnit() const { return {}; }
  // `hole` may be null: what it covers is left out.
  virtual void Fill(const Shape& shape, const Shape* hole, const Brush& brush, const Region& clip) = 0;
  // Draws a line without its last point. `pen` is its width and height.
  virtual void DrawLine(Point from, Point to, Point pen, uint32_t color, const Region& clip) = 0;
  virtual void Invert(const Rect& area, const Region& clip) = 0;
  // Inverts every second pixel of the border.
  virtual void InvertBorder(const Rect& area, const Region& clip) = 0;
  virtual void DrawPicture(const Rect& place, const Picture& picture, PictureMode mode,
                           const Region& clip) = 0;
  virtual void DrawText(const TextRun& run, const Region& clip) = 0;
};

// Returns whether a picture may have this size. No larger one is ever made.
inline bool IsPictureSize(int64_t width, int64_t height) {
  return width > 0 && height > 0 && width <= (1 << 26) / height;
}

Zoom ScreenZoom();
void SetScreenZoom(Zoom zoom);  // everything is painted again

// Pixels in memory. Several threads may use them: the owner draws while the desktop composes its picture.
class Surface : public Canvas {
 public:
  // Makes a white surface with pixels like those of the screen.
  Surface(int32_t width, int32_t height);
  explicit Surface(Picture picture)
      : zoom_{}, bounds_{0, 0, picture.width, picture.height}, picture_(std::move(picture)) {}

  Zoom PixelsPerUnit() const override { return zoom_; }
  const Rect& Bounds() const { return bounds_; }
  Picture Read(const Rect& area) const;  // white where the area passes the bounds
  // Copies `area`, as far as it lies inside both pictures, so that its top left corner comes to `place`. Both
  // count in pixels.
  void CopyTo(Picture& target, const Rect& area, Point place) const;

  // Copies pixels as they are from another surface, beginning at `from`. Where that ends, nothing changes.
  void CopyFrom(const Surface& other, Point from, const Rect& place, const Region& clip);
  // Returns whether something that moves so far would be drawn with the same pixels.
  bool MovesInWholePixels(Point by) const {
    return by.x * zoom_.percent % 100 == 0 && by.y * zoom_.percent % 100 == 0;
  }

  void Fill(const Shape& shape, const Shape* hole, const Brush& brush, const Region& clip) override;
  void DrawLine(Point from, Point to, Point pen, uint32_t color, const Region& clip) override;
  void Invert(const Rect& area, const Region& clip) override;
  void InvertBorder(const Rect& area, const Region& clip) override;
  void DrawPicture(const Rect& place, const Picture& picture, PictureMode mode, const Region& clip) override;
  void DrawText(const TextRun& run, const Region& clip) override;

 private:
  template <class Change>
  void ChangeSpans(const Shape& shape, const Shape* hole, const Region& clip, Change change);
  template <class Change>
  void ChangePixels(const Shape& shape, const Shape* hole, const Region& clip, Change change);
  std::vector<Rect> InPixels(const Region& clip) const;
  Shape InPixels(const Shape& shape) const;
  Rect PixelBounds() const { return {0, 0, picture_.width, picture_.height}; }

  const Zoom zoom_;
  const Rect bounds_;
  mutable std::mutex mutex_;
  Picture picture_;
};

// ---- Objects. Contexts keep copies, so an object that is deleted lives on where it is selected.

struct Pen {
  bool is_null = false;
};
using DrawingObject = std::variant<Brush, Pen, LogFont, std::shared_ptr<Surface>, Region>;

Handle AddDrawingObject(DrawingObject object);
std::optional<DrawingObject> FindDrawingObject(Handle handle);

template <class T>
std::optional<T> FindDrawingObject(Handle handle) {
  std::optional<DrawingObject> object = FindDrawingObject(handle);
  T* found = object ? std::get_if<T>(&*object) : nullptr;
  return found ? std::optional<T>(std::move(*found)) : std::nullopt;
}

// ---- Device contexts

Rect AreaAt(int32_t x, int32_t y, int32_t width, int32_t height);

// Converts logical units to device units, and back.
struct Mapping {
  int32_t mode = MM_TEXT;
  Point window_extent{1, 1}, viewport_extent{1, 1}, origin;

  bool IsScaled() const { return mode == MM_ANISOTROPIC; }
  Scale PixelsPerUnit() const;
  Point ToDevice(Point logical) const;
  Rect ToDevice(const Rect& logical) const;
  int32_t WidthToLogical(int32_t width) const;
  int32_t HeightToLogical(int32_t height) const;
};

template <class T>
struct Selected {
  Handle handle = nullptr;
  T object{};
};

struct DrawingState {
  Selected<Brush> brush;
  Selected<Pen> pen;
  Selected<LogFont> font;
  Selected<std::shared_ptr<Surface>> bitmap;
  // These are made of font, mapping and canvas when they are needed.
  std::shared_ptr<const SizedFont> sized_font, letters;
  uint32_t text_color = RGB(0, 0, 0), background_color = RGB(255, 255, 255);
  int32_t background_mode = OPAQUE;
  Point position;
  Mapping mapping;
  std::optional<Region> clip;  // device units
};

const DrawingState& FreshState();  // with the stock objects

struct DeviceContext {
  Handle handle = nullptr;
  Handle window = nullptr;                        // null unless it draws on a window
  std::shared_ptr<Canvas> canvas;                 // null: nothing is drawn
  Point origin;                                   // where the device units begin on the canvas
  Region visible;                                 // on the canvas
  std::shared_ptr<const DeviceTraits> traits;     // null: those of the screen
  bool is_memory = false;                         // draws on the bitmap that is selected
  std::shared_ptr<struct PrinterDevice> printer;  // for a page, else null
  DrawingState state;
  std::vector<DrawingState> saved;

  const SizedFont& Font();
  const SizedFont& Letters();  // in the pixels of the canvas
  void ForgetFonts() { state.sized_font = state.letters = nullptr; }
  Point ToCanvas(Point logical) const {
    const Point point = state.mapping.ToDevice(logical);
    return {point.x + origin.x, point.y + origin.y};
  }
  Rect ToCanvas(const Rect& logical) const {
    return state.mapping.ToDevice(logical).MovedBy(origin.x, origin.y);
  }
  // Returns what the visible region and the context's own clipping leave, on the canvas.
  Region Drawable() const;
  Point PenSize() const;  // one logical unit, at least one pixel
  // `hole` may be null: what it covers is left out.
  void Fill(const Shape& shape, const Shape* hole, Brush brush) const;
  // Adds a call to the record of drawing calls that tests read. The place is on the canvas.
  void Note(DrawingCall::Kind kind, const Rect& place, uint32_t color, uint32_t background = kNoColor,
            std::u16string_view text = {}) const;
};

// Adds a context, which gets the state of a fresh one and belongs to the calling thread. Returns null when
// there is no room.
Handle AddDeviceContext(DeviceContext context);
DeviceContext* FindDeviceContext(Handle handle);  // null unless the calling thread owns it
std::shared_ptr<const DeviceTraits> TraitsOf(const DeviceContext& context);
bool IsRecordingDrawing();

// Returns an icon of message boxes by its IDI_ number, or null for any other number. These icons belong to
// the system.
Handle LoadSystemIcon(uint32_t number);
// Draws the icon of a program whose windows have none: a form with some fields.
Picture DrawProgramIcon();
const Picture* FindIcon(Handle icon);  // lives as long as the process
// Draws a picture as icons are drawn: alpha decides what shows.
bool BlendPicture(Handle context, Point at, const Picture& picture);
inline constexpr int32_t kSmallIcon = 16;
void DrawSmallIcon(Handle context, Point at, Handle icon);  // whatever its own size

#pragma GCC visibility pop

}  // namespace platform
