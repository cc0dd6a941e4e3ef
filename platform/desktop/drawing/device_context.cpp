// Device contexts: their objects, mapping and clipping, and the shapes they draw.
//
//   logical units --mapping--> device units --origin of the window--> canvas
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

#include "platform/code_page.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"
#include "platform/process.h"

namespace platform {
namespace {

// Keeps drawing objects and device contexts behind handles and turns drawing calls in logical
// units into shapes on a Canvas. A call looks up its context for the calling thread, converts
// coordinates with ToCanvas, and hands the shape to the canvas together with the region from
// Drawable; Note then adds it to the record if one is kept. Selecting copies an object into
// DrawingState, which SaveDC and RestoreDC push and pop as a whole. Changes to the two handle
// tables happen under DesktopLock, while screen traits, nearest colours and the record have
// mutexes of their own. Code that changes font, mapping or bitmap must drop the cached fonts with
// ForgetFonts.
constexpr uint32_t kWhite = RGB(255, 255, 255), kBlack = RGB(0, 0, 0);
constexpr int32_t kScreenDotsPerInch = 96;

// ---- Objects

struct ObjectEntry {
  DrawingObject object;
  // DeleteObject reports success for such an object but leaves it in place, and ResetDrawing does
  // not count it as left open.
  bool belongs_to_system;
};
constinit HandleTable<ObjectEntry> objects{HandleKind::kDrawingObject};

Handle AddEntry(DrawingObject object, bool belongs_to_system) {
  // The entry is built before the lock is taken, so the lock covers just the insertion.
  auto entry = std::make_unique<ObjectEntry>(ObjectEntry{std::move(object), belongs_to_system});
  DesktopLock lock;
  return objects.Add(std::move(entry));
}

Brush SolidBrush(uint32_t color) { return {.kind = Brush::kSolid, .color = color}; }

LogFont SystemFont(uint8_t pitch) {
  return {.height = 16, .weight = FW_NORMAL, .pitch_and_family = pitch, .face = u"System"};
}

// Objects that exist once per process. The stock array is indexed by the stock number, with room
// up to SYSTEM_FIXED_FONT, which is 16. Numbers without a row below keep a null handle, so
// GetStockObject returns null for them as it does for an index out of range.
struct SystemObjects {
  std::array<Handle, 17> stock{};
  std::array<Handle, kSystemColors> color_brushes{};
  Handle bitmap;  // that of a memory context which has been given none

  SystemObjects() {
    const std::pair<int32_t, DrawingObject> rows[] = {
        {WHITE_BRUSH, SolidBrush(kWhite)},
        {LTGRAY_BRUSH, SolidBrush(RGB(192, 192, 192))},
        {GRAY_BRUSH, SolidBrush(RGB(128, 128, 128))},
        {BLACK_BRUSH, SolidBrush(kBlack)},
        {NULL_BRUSH, Brush()},
        {BLACK_PEN, Pen{}},
        {NULL_PEN, Pen{.is_null = true}},
        {SYSTEM_FONT, SystemFont(VARIABLE_PITCH)},
        {SYSTEM_FIXED_FONT, SystemFont(FIXED_PITCH)},
    };
    for (const auto& [index, object] : rows) stock[index] = AddEntry(object, true);
    // These brushes hold the number of a colour, not its value. Fill looks the value up at each
    // use, so the handles stay the same when the colours change.
    for (int32_t i = 0; i < kSystemColors; ++i)
      color_brushes[i] = AddEntry(Brush{.kind = Brush::kSolid, .system_color = i}, true);
    bitmap = AddEntry(std::make_shared<Surface>(1, 1), true);
  }
};

const SystemObjects& System() {
  // Allocated once and not freed, so the handles remain usable while the process shuts down. The
  // same pattern serves the colours, the screen and the record.
  static const SystemObjects& system = *new SystemObjects;
  return system;
}

// Finds a brush by its handle, or by the number of a system colour + 1.
std::optional<Brush> FindBrush(Handle brush) {
  // Counting starts at 1 so that 0 is not taken for a colour: number 6 means system colour 5. This
  // works as long as the object table gives out no handles in this small range.
  const uint64_t number = AsNumber(brush);
  if (number >= 1 && number <= kSystemColors)
    return Brush{.kind = Brush::kSolid, .system_color = static_cast<int32_t>(number) - 1};
  return FindDrawingObject<Brush>(brush);
}

// ---- Colours of the system

constexpr uint32_t kFace = RGB(239, 241, 245), kGround = RGB(222, 226, 232), kSlate = RGB(45, 55, 72),
                   kTrack = RGB(233, 236, 241), kPale = RGB(160, 168, 180), kOutline = RGB(130, 136, 148),
                   kBlue = RGB(37, 99, 235), kGray = RGB(128, 134, 144);
// The position in the table is the number that GetSysColor takes. Surplus entries do not compile,
// but a missing one would shift those behind it and leave 0, which is black, at the end.
constexpr std::array<uint32_t, kSystemColors> kDefaultColors = {
    kTrack, kGround, kSlate,  kPale, kFace,  kWhite, kOutline, kBlack, kBlack, kWhite,  // 0 to 9
    kFace,  kFace,   kGround, kBlue, kWhite, kFace,  kOutline, kGray,  kBlack, kSlate,  // 10 to 19
    kWhite, kFace,   kFace,   kFace, kFace,  kFace,  kFace,    kFace,  kFace,  kFace,  kFace};

constexpr uint32_t kNight = RGB(24, 27, 33), kCoal = RGB(28, 31, 37), kDusk = RGB(38, 42, 50),
                   kDuskTrack = RGB(46, 51, 61), kDuskEdge = RGB(62, 68, 80), kDuskSlate = RGB(55, 65, 85),
                   kDuskPale = RGB(70, 76, 88), kLightGray = RGB(140, 146, 158), kMoon = RGB(230, 233, 238);
// Must keep the same positions as kDefaultColors, as Choose copies either table over the same
// array.
constexpr std::array<uint32_t, kSystemColors> kDarkColors = {
    kDuskTrack, kNight, kDuskSlate, kDuskPale, kDusk,  kCoal, kOutline, kMoon,      kMoon, kWhite,  // 0 to 9
    kDusk,      kDusk,  kNight,     kBlue,     kWhite, kDusk, kOutline, kLightGray, kMoon, kMoon,  // 10 to 19
    kDuskEdge,  kDusk,  kDusk,      kDusk,     kDusk,  kDusk, kDusk,    kDusk,      kDusk, kDusk,  kDusk};

// Each colour is atomic, so one thread may paint while another changes the table. The table is not
// swapped as a whole: a reader may meet old and new colours side by side until the windows are
// painted again.
struct ColorTable {
  ColorTable() { Choose(IsDesktopDark()); }
  void Choose(bool dark) {
    is_dark = dark;
    std::ranges::copy(dark ? kDarkColors : kDefaultColors, colors.begin());
    // The desktop's own settings win over both tables, dark or light. An entry that does not have
    // exactly three numbers is ignored, and each number keeps just its low byte, so 300 becomes
    // 44.
    for (int32_t i = 0; i < kSystemColors; ++i)
      if (const std::vector<int> parts = DesktopNumbers(u"Colors", Utf16(std::to_string(i)));
          parts.size() == 3)
        colors[i] = RGB(parts[0] & 255, parts[1] & 255, parts[2] & 255);
  }

  std::atomic<bool> is_dark;
  std::array<std::atomic<uint32_t>, kSystemColors> colors;
};
ColorTable& Colors() {
  static ColorTable& table = *new ColorTable;
  return table;
}

void DrawAllAgain() {
  ScreenChanged(ScreenBounds());
  // Held while the list of top-level windows is walked, so that it cannot change under the loop.
  DesktopLock lock;
  for (Window* window = DesktopWindow().first_child; window; window = window->next)
    InvalidateWithChildren(*window);
}

// ---- What tests say about the screen, and the record of drawing calls

struct Screen {
  // Guards both members below. The traits are replaced as a whole and not edited, so a caller that
  // still holds the former pointer keeps a consistent set.
  std::mutex lock;
  std::shared_ptr<const DeviceTraits> traits = std::make_shared<DeviceTraits>();
  std::map<uint32_t, uint32_t> nearest_colors;
};
Screen& TheScreen() {
  static Screen& screen = *new Screen;
  return screen;
}

// Kept outside the mutex so that Note can return without locking when nothing is recorded.
std::atomic<bool> is_recording{false};
struct DrawingRecord {
  std::mutex lock;
  std::vector<DrawingCall> calls;
};
DrawingRecord& Record() {
  static DrawingRecord& record = *new DrawingRecord;
  return record;
}

// ---- Device contexts

constinit HandleTable<DeviceContext> contexts{HandleKind::kDeviceContext};

// Stands for an unlimited area: the start of a clip from which rectangles are cut, and the limit
// for regions made by callers.
constexpr Rect kEverywhere{-kFarthest, -kFarthest, kFarthest, kFarthest};

// Canvas, visible region and selected bitmap have to change together. The fonts go too, because
// the letters are sized for the pixels of the canvas.
void SelectBitmap(DeviceContext& dc, Handle handle, std::shared_ptr<Surface> surface) {
  dc.visible = Region(surface->Bounds());
  dc.canvas = surface;
  dc.ForgetFonts();
  dc.state.bitmap = {handle, std::move(surface)};
}

template <class T>
Handle Replace(Selected<T>& selected, Handle handle, T object) {
  // The caller gets the former handle so that it can select that object again later.
  const Handle former = selected.handle;
  selected = {handle, std::move(object)};
  return former;
}

// Draws a shape: its outline with the pen, its inside with the brush. `corner` is the size of the ellipse, in
// logical units, that rounds the corners; without one the whole shape is an ellipse.
bool DrawShape(Handle context, const Rect& area, std::optional<Point> corner) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  const Point pen = dc->PenSize();
  const bool has_outline = !dc->state.pen.object.is_null;
  Shape shape{dc->ToCanvas(area)};
  // Without a pen the shape loses one pen width at the right and bottom. Unscaled, a rectangle
  // from 0 to 10 then fills 0 to 9.
  if (!has_outline) {
    shape.box.right -= pen.x;
    shape.box.bottom -= pen.y;
  }
  // Only the width and height of the converted corner matter, so the origin cancels out. A corner
  // larger than the box is cut to it: 30 on a box 20 wide becomes 20. Without a corner the ellipse
  // is as large as the box.
  const Rect ellipse = corner ? dc->ToCanvas(Rect{0, 0, corner->x, corner->y}) : shape.box;
  shape.corner_width = std::min(ellipse.Width(), shape.box.Width());
  shape.corner_height = std::min(ellipse.Height(), shape.box.Height());

  if (has_outline) {
    // The inner shape is first the hole in the outline and then the area for the brush, so the two
    // do not paint the same pixels. Shrinking also takes twice the pen width off the corners: with
    // a pen of 1, a corner width of 6 becomes 4.
    const Shape inside = shape.Shrunk(pen.x, pen.y);
    dc->Fill(shape, &inside, SolidBrush(kBlack));
    shape = inside;
  }
  dc->Fill(shape, nullptr, dc->state.brush.object);
  return true;
}

}  // namespace

void ResetDrawing(std::vector<std::string>& left_open) {
  DestroyOwnWindows();  // their procedures close what they hold
  {
    DesktopLock lock;
    contexts.CloseLeftOpen("device context", left_open);
    objects.CloseLeftOpen("drawing object", left_open,
                          [](const ObjectEntry& entry) { return !entry.belongs_to_system; });
  }
  // Goes back to the plain light table, without the desktop's own colours, so that tests do not
  // depend on those settings.
  std::ranges::copy(kDefaultColors, Colors().colors.begin());
  SetScreenTraits({});
  // SetScreenTraits locks this same mutex, which is not recursive, so it has to be finished before
  // this line.
  std::lock_guard lock(TheScreen().lock);
  TheScreen().nearest_colors.clear();
  RecordDrawing(true);  // forgets the last record
  RecordDrawing(false);
}

// ---- Objects

Handle AddDrawingObject(DrawingObject object) { return AddEntry(std::move(object), false); }

// Returns a copy taken under the lock, so it stays usable after another thread deletes the object.
// For a bitmap the copy is a shared pointer, and drawing through it changes the same pixels.
std::optional<DrawingObject> FindDrawingObject(Handle handle) {
  DesktopLock lock;
  const ObjectEntry* entry = objects.Find(handle);
  return entry ? std::optional(entry->object) : std::nullopt;
}

bool DeleteObject(Handle handle) {
  std::unique_ptr<ObjectEntry> removed;  // destroyed without the lock
  // Must stay below the declaration of `removed`: locals are destroyed in reverse order, so the
  // lock is released first and the object dies after it.
  DesktopLock lock;
  const ObjectEntry* entry = objects.Find(handle);
  if (!entry) return false;
  if (!entry->belongs_to_system) removed = objects.Remove(handle);
  return true;
}

Handle GetStockObject(int32_t index) {
  const auto& stock = System().stock;
  return index >= 0 && static_cast<size_t>(index) < stock.size() ? stock[index] : nullptr;
}

Handle CreateSolidBrush(uint32_t color) {
  return Planned(Operation::kBrush).fails ? nullptr : AddDrawingObject(SolidBrush(color));
}

Handle CreateHatchBrush(int32_t kind, uint32_t color) {
  // The plan is asked first, so a call with an unsupported hatch kind consults it too.
  if (Planned(Operation::kBrush).fails || (kind != HS_BDIAGONAL && kind != HS_DIAGCROSS)) return nullptr;
  return AddDrawingObject(Brush{.kind = Brush::kHatch, .color = color, .hatch = kind});
}

Handle CreateRectRgn(int32_t left, int32_t top, int32_t right, int32_t bottom) {
  // Whatever lies beyond kEverywhere is cut off here.
  return AddDrawingObject(Region(Intersection(Rect{left, top, right, bottom}, kEverywhere)));
}

bool GetObjectW(Handle font, LogFont& description) {
  const auto found = FindDrawingObject<LogFont>(font);
  // Leaves the caller's description untouched when the handle is not that of a font.
  if (found) description = *found;
  return found.has_value();
}

// The kind of the object decides which slot of the state it fills. Null means that nothing was
// selected: the context or the object is unknown, the object is a region, or it is a bitmap and
// this is no memory context.
Handle SelectObject(Handle context, Handle handle) {
  DeviceContext* dc = FindDeviceContext(context);
  std::optional<DrawingObject> object = FindDrawingObject(handle);
  if (!dc || !object) return nullptr;
  if (auto brush = std::get_if<Brush>(&*object)) return Replace(dc->state.brush, handle, *brush);
  if (auto pen = std::get_if<Pen>(&*object)) return Replace(dc->state.pen, handle, *pen);
  if (auto font = std::get_if<LogFont>(&*object)) {
    dc->ForgetFonts();
    return Replace(dc->state.font, handle, *font);
  }
  auto surface = std::get_if<std::shared_ptr<Surface>>(&*object);
  if (!surface || !dc->is_memory) return nullptr;
  // Has to be read before SelectBitmap overwrites it.
  const Handle former = dc->state.bitmap.handle;
  SelectBitmap(*dc, handle, *surface);
  return former;
}

// ---- Colours of the system

uint32_t GetSysColor(int32_t index) {
  // An index out of range gives 0, which callers cannot tell from black.
  return index >= 0 && index < kSystemColors ? Colors().colors[index].load() : 0;
}
void SetSysColor(int32_t index, uint32_t color) {
  if (index < 0 || index >= kSystemColors) return;
  // The colour is stored before the windows are invalidated, so that the repainting reads the new
  // value.
  Colors().colors[index] = color;
  DrawAllAgain();
  TellTopLevelWindows(WM_SYSCOLORCHANGE, 0);
}
void FollowDesktopColors() {
  const bool dark = IsDesktopDark();
  // Returning here keeps colours set with SetSysColor for as long as the desktop stays light or
  // dark. Once it changes, Choose overwrites them.
  if (dark == Colors().is_dark) return;
  Colors().Choose(dark);
  DrawAllAgain();
  for (Handle window : TopLevelWindows()) PostMessageW(window, WM_SYSCOLORCHANGE, 0, 0);
}
Handle GetSysColorBrush(int32_t index) {
  return index >= 0 && index < kSystemColors ? System().color_brushes[index] : nullptr;
}

// ---- Device contexts

const DrawingState& FreshState() {
  // Built at the first call and then copied into each new context. The bitmap slot stays empty,
  // since only memory contexts have one, and AddDeviceContext fills it.
  static const DrawingState& fresh = []() -> auto& {
    auto stock = []<class T>(int32_t index, Selected<T>& selected) {
      const Handle handle = GetStockObject(index);
      // Dereferences without a check, so each index used below needs a row of the matching type in
      // SystemObjects.
      selected = {handle, *FindDrawingObject<T>(handle)};
    };
    auto& state = *new DrawingState;
    stock(WHITE_BRUSH, state.brush);
    stock(BLACK_PEN, state.pen);
    stock(SYSTEM_FONT, state.font);
    return state;
  }
  ();
  return fresh;
}

Handle AddDeviceContext(DeviceContext context) {
  if (Planned(Operation::kDeviceContext).fails) return nullptr;
  auto added = std::make_unique<DeviceContext>(std::move(context));
  // Replaces whatever state the caller filled in; the other fields, such as canvas, origin and
  // visible region, are kept.
  added->state = FreshState();
  // Has to follow the assignment of the state, which would wipe the selected bitmap. Until a
  // bitmap is chosen, memory contexts share the system's surface of one by one.
  if (added->is_memory)
    SelectBitmap(*added, System().bitmap, *FindDrawingObject<std::shared_ptr<Surface>>(System().bitmap));
  DeviceContext& dc = *added;
  DesktopLock lock;
  return dc.handle = contexts.Add(std::move(added), GetCurrentThreadId());
}

// The pointer can be used without a lock because DeleteDC makes the same ownership check, so
// another thread cannot delete the context through it. It ends with the context, so do not keep it
// across DeleteDC.
DeviceContext* FindDeviceContext(Handle handle) { return contexts.FindOwned(handle, GetCurrentThreadId()); }

Handle CreateCompatibleDC(Handle context) {
  // The given context is merely checked, and nothing is taken from it. Null is allowed.
  if (context && !FindDeviceContext(context)) return nullptr;
  DeviceContext memory;
  memory.is_memory = true;
  return AddDeviceContext(std::move(memory));
}

bool DeleteDC(Handle context) {
  if (!FindDeviceContext(context)) return false;
  std::unique_ptr<DeviceContext> removed;  // destroyed without the lock
  DesktopLock lock;
  removed = contexts.Remove(context);
  return true;
}

bool SaveDC(Handle context) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  // Copies the whole state: objects, mapping, clip, colours, position and cached fonts. Canvas,
  // origin and visible region are not part of it.
  dc->saved.push_back(dc->state);
  return true;
}

bool RestoreDC(Handle context, int32_t level) {
  DeviceContext* dc = FindDeviceContext(context);
  // Only -1, the most recently saved state, is supported. Without a saved state the call fails and
  // changes nothing.
  if (!dc || level != -1 || dc->saved.empty()) return false;
  dc->state = std::move(dc->saved.back());
  dc->saved.pop_back();
  // The state brings back the bitmap but not the canvas and visible region that belong to it, so
  // these are set again here.
  if (dc->is_memory) SelectBitmap(*dc, dc->state.bitmap.handle, dc->state.bitmap.object);
  return true;
}

const SizedFont& DeviceContext::Font() {
  // Sized when first needed. The reference is good until font, mapping or bitmap changes or a
  // state is restored.
  if (!state.sized_font) state.sized_font = FindSizedFont(state.font.object, state.mapping.PixelsPerUnit());
  return *state.sized_font;
}

const SizedFont& DeviceContext::Letters() {
  if (state.letters) return *state.letters;
  // Needs a canvas. At 150 percent, a mapping of 2 pixels per unit gives letters scaled by 2 * 1.5
  // = 3.
  const double pixels = canvas->PixelsPerUnit().percent / 100.0;
  const Scale scale = state.mapping.PixelsPerUnit();
  state.letters = FindSizedFont(state.font.object, {scale.x * pixels, scale.y * pixels});
  return *state.letters;
}

Region DeviceContext::Drawable() const {
  Region region = visible;
  if (!state.clip) return region;
  Region clip = *state.clip;
  // The clip counts in device units and the visible region in those of the canvas, so a copy of
  // the clip is moved first. With an origin of (10, 20), a clip that begins at (0, 0) begins at
  // (10, 20) on the canvas.
  clip.Move(origin.x, origin.y);
  region.Limit(clip);
  return region;
}

Point DeviceContext::PenSize() const {
  const Scale scale = state.mapping.PixelsPerUnit();
  // Rounds to the nearest pixel but not below one, so lines stay visible when scaled down: 0.3
  // gives 1, 2.5 gives 3.
  return {std::max(1, static_cast<int32_t>(std::lround(scale.x))),
          std::max(1, static_cast<int32_t>(std::lround(scale.y)))};
}

void DeviceContext::Fill(const Shape& shape, const Shape* hole, Brush brush) const {
  // Calls that end here are not recorded either, for example a fill with the null brush.
  if (!canvas || brush.kind == Brush::kNone || shape.box.IsEmpty()) return;
  // The brush was passed by value, so the selected one keeps following the system's colour.
  if (brush.system_color >= 0) brush.color = GetSysColor(brush.system_color);
  // In any other background mode the hatch keeps kNoColor, and what is between its lines stays.
  if (brush.kind == Brush::kHatch && state.background_mode == OPAQUE)
    brush.background = state.background_color;
  canvas->Fill(shape, hole, brush, Drawable());
  // Notes the box before clipping, so a fill that is clipped away entirely still appears in the
  // record.
  Note(hole ? DrawingCall::kFrame : DrawingCall::kFill, shape.box, brush.color, brush.background);
}

void DeviceContext::Note(DrawingCall::Kind kind, const Rect& place, uint32_t color, uint32_t background,
                         std::u16string_view text) const {
  // Relaxed order is enough because the mutex protects the calls themselves. A call that has
  // passed this check may still be added just after recording stops.
  if (!is_recording.load(std::memory_order_relaxed)) return;
  // Tests look calls up by this handle: the window, else the selected bitmap of a memory context,
  // else the context itself.
  const Handle target = window ? window : is_memory ? state.bitmap.handle : handle;
  std::lock_guard lock(Record().lock);
  // Takes the origin off again, so places are in device units: with an origin of 10, a left edge
  // at 15 on the canvas is noted as 5. The font is stored only with text.
  Record().calls.push_back({kind, target, place.MovedBy(-origin.x, -origin.y), color, background,
                            std::u16string(text), text.empty() ? LogFont() : state.font.object});
}

bool IsRecordingDrawing() { return is_recording; }

void RecordDrawing(bool record) {
  std::lock_guard lock(Record().lock);
  // Stopping keeps the calls so that they can be read afterwards; starting discards them.
  if (record) Record().calls.clear();
  is_recording = record;
}

std::vector<DrawingCall> DrawingCalls(Handle target) {
  std::lock_guard lock(Record().lock);
  std::vector<DrawingCall> calls = Record().calls;
  // A null target returns the calls of all targets, in the order they were noted.
  if (target) std::erase_if(calls, [&](const DrawingCall& call) { return call.target != target; });
  return calls;
}

// ---- Devices

std::shared_ptr<const DeviceTraits> TraitsOf(const DeviceContext& context) {
  if (context.traits) return context.traits;
  std::lock_guard lock(TheScreen().lock);
  return TheScreen().traits;
}

void SetScreenTraits(DeviceTraits traits) {
  std::lock_guard lock(TheScreen().lock);
  TheScreen().traits = std::make_shared<const DeviceTraits>(std::move(traits));
}

int32_t GetDeviceCaps(Handle context, int32_t index) {
  const DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return 0;
  const auto traits = TraitsOf(*dc);
  // Values in the traits win over the defaults below. An index found in neither gives 0, as does
  // an unknown context.
  if (const auto found = traits->caps.find(index); found != traits->caps.end()) return found->second;
  switch (index) {
    case HORZRES:
      return GetSystemMetrics(SM_CXSCREEN);
    case VERTRES:
      return GetSystemMetrics(SM_CYSCREEN);
    case TEXTCAPS:
      return TC_SF_X_YINDEP | TC_SA_CONTIN;
    case RASTERCAPS:
      return RC_STRETCHDIB;
    case LOGPIXELSX:
    case LOGPIXELSY:
      return kScreenDotsPerInch;
  }
  return 0;
}

uint32_t GetNearestColor(Handle context, uint32_t color) {
  if (!FindDeviceContext(context)) return kNoColor;
  std::lock_guard lock(TheScreen().lock);
  const auto found = TheScreen().nearest_colors.find(color);
  // A colour counts as available unless SetNearestColor has named another for it.
  return found == TheScreen().nearest_colors.end() ? color : found->second;
}

void SetNearestColor(uint32_t color, uint32_t available) {
  std::lock_guard lock(TheScreen().lock);
  TheScreen().nearest_colors[color] = available;
}

// ---- Mapping

Scale Mapping::PixelsPerUnit() const {
  if (!IsScaled()) return {};
  // Sizes must be positive even where a negative extent mirrors an axis. The window extents cannot
  // be zero here, since ChangeMapping refuses that.
  return {std::abs(viewport_extent.x / static_cast<double>(window_extent.x)),
          std::abs(viewport_extent.y / static_cast<double>(window_extent.y))};
}

Rect AreaAt(int32_t x, int32_t y, int32_t width, int32_t height) {
  // The sums are made in 64 bits, so a far position plus a large size cannot overflow before it is
  // bounded.
  return {Bounded(x), Bounded(y), Bounded(int64_t{x} + width), Bounded(int64_t{y} + height)};
}

Point Mapping::ToDevice(Point logical) const {
  if (!IsScaled()) return {Bounded(int64_t{origin.x} + logical.x), Bounded(int64_t{origin.y} + logical.y)};
  const Point inside{Bounded(logical.x), Bounded(logical.y)};
  // With an origin of 5, a viewport extent of 3 and a window extent of 2, the logical 10 becomes 5
  // + 10 * 3 / 2 = 20.
  return {Bounded(int64_t{origin.x} + MulDiv(inside.x, viewport_extent.x, window_extent.x)),
          Bounded(int64_t{origin.y} + MulDiv(inside.y, viewport_extent.y, window_extent.y))};
}

Rect Mapping::ToDevice(const Rect& logical) const {
  // Converts the edges rather than the size, so neighbouring rectangles still meet after rounding.
  // At 3 to 2, 0 to 1 becomes 0 to 2 and 1 to 2 becomes 2 to 3. Mirrored axes give a rectangle
  // whose edges are swapped.
  const Point start = ToDevice(Point{logical.left, logical.top});
  const Point end = ToDevice(Point{logical.right, logical.bottom});
  return {start.x, start.y, end.x, end.y};
}

int32_t Mapping::WidthToLogical(int32_t width) const {
  // A length ignores the origin. With a viewport extent of 200 and a window extent of 100, 50
  // pixels are 25 units.
  return IsScaled() ? MulDiv(width, window_extent.x, viewport_extent.x) : width;
}
int32_t Mapping::HeightToLogical(int32_t height) const {
  return IsScaled() ? MulDiv(height, window_extent.y, viewport_extent.y) : height;
}

int32_t SetMapMode(Handle context, int32_t mode) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc || (mode != MM_TEXT && mode != MM_ANISOTROPIC)) return 0;
  dc->ForgetFonts();
  // The extents are kept in MM_TEXT, though unused, and apply again once the mode is
  // MM_ANISOTROPIC. A result of 0 means failure.
  return std::exchange(dc->state.mapping.mode, mode);
}

static bool ChangeMapping(Handle context, Point Mapping::*member, Point value, Point* former) {
  DeviceContext* dc = FindDeviceContext(context);
  const bool is_extent = member != &Mapping::origin;
  // Extents serve as divisors in one direction or the other, so zero is refused for both axes. An
  // origin may be zero.
  if (!dc || (is_extent && (value.x == 0 || value.y == 0))) return false;
  if (former) *former = dc->state.mapping.*member;
  dc->state.mapping.*member = value;
  dc->ForgetFonts();
  return true;
}

bool SetWindowExtEx(Handle context, int32_t x, int32_t y, Point* former) {
  return ChangeMapping(context, &Mapping::window_extent, {x, y}, former);
}
bool SetViewportExtEx(Handle context, int32_t x, int32_t y, Point* former) {
  return ChangeMapping(context, &Mapping::viewport_extent, {x, y}, former);
}
bool SetViewportOrgEx(Handle context, int32_t x, int32_t y, Point* former) {
  return ChangeMapping(context, &Mapping::origin, {x, y}, former);
}

// ---- Clipping

bool SelectClipRgn(Handle context, Handle region) {
  DeviceContext* dc = FindDeviceContext(context);
  const auto found = FindDrawingObject<Region>(region);
  // A null region is valid and removes the clip, while a handle that is not a region fails and
  // leaves the clip as it was.
  if (!dc || (region && !found)) return false;
  // Stored as a copy in device units, so later changes to the region object or the mapping do not
  // affect it.
  dc->state.clip = found;
  return true;
}

static bool ChangeClip(Handle context, const Rect& logical, void (Region::*change)(const Rect&)) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  // Without a clip there is nothing to cut from, so it starts as everywhere. Later calls narrow
  // the same clip further.
  if (!dc->state.clip) dc->state.clip = Region(kEverywhere);
  ((*dc->state.clip).*change)(dc->state.mapping.ToDevice(logical));
  return true;
}

bool ExcludeClipRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom) {
  return ChangeClip(context, {left, top, right, bottom}, &Region::Remove);
}
bool IntersectClipRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom) {
  return ChangeClip(context, {left, top, right, bottom}, &Region::Limit);
}

// ---- Shapes

bool FillRect(Handle context, const Rect& rectangle, Handle brush) {
  const DeviceContext* dc = FindDeviceContext(context);
  const auto found = FindBrush(brush);
  if (!dc || !found) return false;
  // Covers the whole rectangle and ignores the pen, unlike Rectangle, which gives up an edge to
  // it.
  dc->Fill({dc->ToCanvas(rectangle)}, nullptr, *found);
  return true;
}

bool FrameRect(Handle context, const Rect& rectangle, Handle brush) {
  const DeviceContext* dc = FindDeviceContext(context);
  const auto found = FindBrush(brush);
  if (!dc || !found) return false;
  // The frame is as thick as one logical unit, whatever pen is selected.
  const Point line = dc->PenSize();
  const Shape outside{dc->ToCanvas(rectangle)};
  const Shape inside = outside.Shrunk(line.x, line.y);
  dc->Fill(outside, &inside, *found);
  return true;
}

static bool Invert(Handle context, const Rect& rectangle,
                   void (Canvas::*invert)(const Rect&, const Region&)) {
  const DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  const Rect area = dc->ToCanvas(rectangle);
  // Having nothing to draw on counts as success, and nothing is noted.
  if (!dc->canvas || area.IsEmpty()) return true;
  (dc->canvas.get()->*invert)(area, dc->Drawable());
  dc->Note(DrawingCall::kInvert, area, kNoColor);
  return true;
}

bool InvertRect(Handle context, const Rect& rectangle) { return Invert(context, rectangle, &Canvas::Invert); }
bool DrawFocusRect(Handle context, const Rect& rectangle) {
  return Invert(context, rectangle, &Canvas::InvertBorder);
}

bool Rectangle(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom) {
  // A corner of size zero means square corners; leaving it out, as Ellipse does, would make an
  // ellipse.
  return DrawShape(context, {left, top, right, bottom}, Point{0, 0});
}
bool RoundRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom, int32_t corner_width,
               int32_t corner_height) {
  return DrawShape(context, {left, top, right, bottom}, Point{corner_width, corner_height});
}
bool Ellipse(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom) {
  return DrawShape(context, {left, top, right, bottom}, std::nullopt);
}

bool MoveToEx(Handle context, int32_t x, int32_t y, Point* former) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  if (former) *former = dc->state.position;
  // Kept in logical units, so a change of mapping before LineTo also moves the start of the line.
  dc->state.position = {x, y};
  return true;
}

bool LineTo(Handle context, int32_t x, int32_t y) {
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return false;
  // The position moves on even if the checks below find nothing to draw, so a following LineTo
  // continues from the right place.
  const Point from = dc->ToCanvas(std::exchange(dc->state.position, {x, y})), to = dc->ToCanvas(Point{x, y});
  if (!dc->canvas || dc->state.pen.object.is_null) return true;
  dc->canvas->DrawLine(from, to, dc->PenSize(), kBlack, dc->Drawable());
  // The rectangle holds start and end here, not an ordered area, so right may be less than left.
  dc->Note(DrawingCall::kLine, {from.x, from.y, to.x, to.y}, kBlack);
  return true;
}

bool PatBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, uint32_t code) {
  const DeviceContext* dc = FindDeviceContext(context);
  // PATCOPY, a plain fill with the selected brush, is the one operation supported; other codes
  // fail without drawing.
  if (!dc || code != PATCOPY) return false;
  dc->Fill({dc->ToCanvas(AreaAt(x, y, width, height))}, nullptr, dc->state.brush.object);
  return true;
}

}  // namespace platform
