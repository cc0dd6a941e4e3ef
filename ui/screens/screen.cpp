// The screens of a data instance: their life, their font, and their plain properties.
#include "ui/screens/screen.h"

#include "environment/settings.h"
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/graphics.h"
#include "platform/failure_plan.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace screens;

namespace {

// Keeps the live screens of each data instance in one list, from which they are made, found and
// deleted. A caller's handle is a bare pointer: Hold looks it up in that list and gives back a
// shared owner, and WithScreen builds on this for most functions here. SetFont picks a font and
// measures it, and the cell sizes it stores are what PixelOfCell and CellOfPixel reckon with.
// Without a current instance no screen can be made and Hold finds nothing, so VsInitTaskF comes
// first.
constexpr uint32_t kGuardDamaged = Place(Module::VSMAIN1, 1), kBadSize = Place(Module::VSMAIN2, 0),
                   kNoInstanceForScreen = Place(Module::VSMAIN2, 1), kNoCells = Place(Module::VSMAIN2, 3),
                   kNoOverflowFile = Place(Module::VSMAIN2, 6), kNoTwin = Place(Module::VSMAIN2, 7);
constexpr uint32_t kFontIsNotFixed = 178;
constexpr char16_t kUsualFace[] = u"Courier New";
constexpr uint32_t kUsualPoints = 8, kMostNibble = 15;

// Screens keep a pointer to has_wrapped, so this record must stay where it is as long as one of
// them lives.
struct Screens {
  std::vector<HeldScreen> all;  // the newest last
  // Made on first use by OrDefault. It is in the list too, so VsDelScrnF must clear this pointer
  // when that screen goes.
  _VsScrnS* default_screen = nullptr;
  // Owned here and deleted in VsCleanUpTaskV; screens merely borrow it.
  Handle default_font = nullptr;
  // One flag for all screens of the instance, set by AdvanceCursor when it leaves a full line.
  bool has_wrapped = false;
};
InstanceTable<Screens> instances;

TextMetrics Measure(WindowHandle window, Handle font) {
  // With a null window GetDC gives the context of the whole display, so a font can be measured
  // without a living window.
  if (!IsWindow(window)) window = nullptr;
  TextMetrics metrics = {};
  const Handle context = GetDC(window);
  const Handle former = SelectObject(context, font);
  GetTextMetricsW(context, metrics);
  // The font has to leave the context before anyone may delete it, as DefaultFont does with a
  // rejected one.
  SelectObject(context, former);
  ReleaseDC(window, context);
  return metrics;
}

Handle MakeFixedFont(const char16_t* face, uint32_t points) {
  LogFont description;
  // A negative height asks Windows for the height of the characters without internal leading; a
  // positive one would mean the whole cell.
  description.height = -WutCnvPtToPixX(nullptr, static_cast<int32_t>(points));
  description.pitch_and_family = FIXED_PITCH;
  CopyCut(description.face, std::size(description.face), face);
  return CreateFontIndirectW(description);
}

Handle DefaultFont(WindowHandle window) {
  Screens* screens = instances.Current();
  if (!screens) return nullptr;
  if (screens->default_font) return screens->default_font;

  char16_t face[std::size(LogFont().face)];
  IniReadPrivateProfileStrI(kGeneralSection, u"DefaultQhFontName", kUsualFace, face, std::size(face) - 1);
  const Handle wanted =
      MakeFixedFont(face, IniReadPrivateProfileIntU(kGeneralSection, u"DefaultQhFontSize", kUsualPoints));
  // Despite its name, Windows sets this bit for fonts of variable pitch.
  const bool is_variable = wanted && (Measure(window, wanted).pitch_and_family & TMPF_FIXED_PITCH);
  // Stored before the message is shown, so that a call arriving meanwhile finds this font and
  // makes no second one. If no font could be made, null is stored and the next call tries again.
  const Handle font = screens->default_font = is_variable ? MakeFixedFont(kUsualFace, kUsualPoints) : wanted;
  if (is_variable) {
    DeleteObject(wanted);
    ShowMessage(kFontIsNotFixed, {});
  }
  return font;
}

// A null font stands for the default one. The former font is not deleted, since the screen does
// not own it. The average width serves as the width of every cell, which is exact just for a fixed
// font.
void SetFont(_VsScrnS& screen, Handle font) {
  const WindowHandle window = screen.window ? screen.window : MainWindow();
  screen.font = font ? font : DefaultFont(window);
  const TextMetrics metrics = Measure(window, screen.font);
  screen.cell_width = metrics.average_width;
  screen.cell_height = metrics.height;
  screen.leading = metrics.external_leading;
}

// Returns null without memory.
HeldScreen AddScreen(Screens& screens, uint32_t columns, uint32_t lines) try {
  if (Planned(Operation::kMalloc).fails) return nullptr;
  auto screen = std::make_shared<_VsScrnS>();
  screen->columns = columns;
  screen->lines = lines;
  // Two more cells hold the guards: 80 columns by 25 lines give 2002 cells, with the text at
  // indexes 1 to 2000. Hold checks the guards to notice writes past either end.
  screen->cells.resize(size_t{columns} * lines + 2);
  screen->cells.front().character = _VsScrnS::kFirstGuard;
  screen->cells.back().character = _VsScrnS::kLastGuard;
  screen->has_wrapped = &screens.has_wrapped;
  ClearScreen(*screen);
  // The list is the lasting owner. Running out of memory while it grows also ends in the handler
  // below, and the new screen is then freed.
  return screens.all.emplace_back(std::move(screen));
} catch (const std::bad_alloc&) {
  return nullptr;
}

// Passes a given handle on unchecked and replaces null by a screen of one cell, enough for
// converting positions with the default font.
_VsScrnS* OrDefault(_VsScrnS* screen) {
  Screens* screens = instances.Current();
  if (screen || !screens) return screen;
  if (!screens->default_screen) {
    screens->default_screen = VsCreateScrnH(1, 1, kVsWraps);
    // VsCreateScrnH has given it the main window; without this, VsFindVsByWndF could return it for
    // that window.
    if (screens->default_screen) screens->default_screen->window = nullptr;
  }
  return screens->default_screen;
}

// The attribute holds the foreground in its upper four bits (shift 4) and the background in its
// lower four (shift 0). Setting foreground 2 in 0x17 clears the upper half to 0x07 and adds 0x20,
// giving 0x27. A colour above 15 would spill over and is refused.
ResultCode SetColor(_VsScrnS* handle, uint32_t color, int shift) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (color > kMostNibble) return kBadParameter;
    screen.attribute = static_cast<uint8_t>((screen.attribute & ~(kMostNibble << shift)) | color << shift);
    return kSuccess;
  });
}

// Grows the area to the smallest rectangle around both. Right and bottom lie one past the last
// cell.
void Enlarge(Rect& area, uint32_t left, uint32_t top, uint32_t right, uint32_t bottom) {
  const Rect more = {Bounded(left), Bounded(top), Bounded(right), Bounded(bottom)};
  if (more.IsEmpty()) return;
  // An empty area must not take part in the minimum: with {0, 0, 0, 0}, a change at {4, 2, 8, 3}
  // would otherwise mark everything from the upper left corner.
  if (area.IsEmpty()) area = more;
  area = {std::min(area.left, more.left), std::min(area.top, more.top), std::max(area.right, more.right),
          std::max(area.bottom, more.bottom)};
}

}  // namespace

std::span<_VsCellS> _VsScrnS::Change(Position from, uint32_t count) {
  const uint32_t left = from.column - 1;
  count = std::min(count, columns - left);
  Enlarge(changed, left, from.line - 1, left + count, from.line);
  return std::span(cells).subspan(1 + size_t{from.line - 1} * columns + left, count);
}

std::span<_VsCellS> _VsScrnS::ChangeLines(uint32_t first, uint32_t last) {
  Enlarge(changed, 0, first - 1, columns, last);
  return std::span(cells).subspan(1 + size_t{first - 1} * columns, size_t{last + 1 - first} * columns);
}

// The handle is compared and not dereferenced, so a stale or foreign pointer simply yields null.
// Damaged guards are reported, but the screen is still returned.
HeldScreen screens::Hold(const void* handle) {
  const Screens* screens = handle ? instances.Current() : nullptr;
  if (!screens) return nullptr;
  const auto found = std::find_if(screens->all.rbegin(), screens->all.rend(),
                                  [&](const HeldScreen& screen) { return screen.get() == handle; });
  if (found == screens->all.rend()) return nullptr;
  HeldScreen screen = *found;
  const int32_t first = screen->cells.front().character, last = screen->cells.back().character;
  if (first != _VsScrnS::kFirstGuard || last != _VsScrnS::kLastGuard)
    ReportAndBreak(kGuardDamaged, u"Tamp[0]=%i, Tamp[size-1]=%i", {first, last});
  return screen;
}

Point screens::PixelOfCell(const _VsScrnS& screen, int64_t column, int64_t line) {
  return {Bounded(screen.cell_width * column), Bounded(screen.Pitch() * line + screen.leading)};
}

Point screens::CellOfPixel(const _VsScrnS& screen, Point pixel) {
  const int32_t y = pixel.y >= screen.leading ? pixel.y - screen.leading : pixel.y;
  return {screen.cell_width > 0 ? pixel.x / screen.cell_width : 0,
          screen.Pitch() > 0 ? y / screen.Pitch() : 0};
}

// ---- Life

ResultCode VsInitTaskF(uint32_t instance) { return instances.Make(instance); }

// Flag 0 deletes the screens too, the newest first; each deletion shortens the list, which ends
// the loop.
void VsCleanUpTaskV(uint32_t flag) {
  Screens* screens = instances.Current();
  if (!screens) return;
  if (screens->default_font) DeleteObject(std::exchange(screens->default_font, nullptr));
  while (flag == 0 && !screens->all.empty()) VsDelScrnF(screens->all.back().get());
}

_VsScrnS* VsCreateScrnH(uint32_t columns, uint32_t lines, uint32_t mode) {
  // Multiplied in 64 bits, as 65536 by 65536 would come out as 0 in 32.
  const uint64_t cells = uint64_t{columns} * lines;
  if (cells == 0 || cells > kVsMostCells) {
    ReportAndBreak(kBadSize, u"Char nb=%u, Line nb=%u", {columns, lines});
    return nullptr;
  }
  Screens* screens = instances.Current();
  if (!screens) return ReportMissing<_VsScrnS*>(kNoInstanceForScreen, nullptr);
  const HeldScreen screen = AddScreen(*screens, columns, lines);
  if (!screen) {
    ReportAndBreak(kNoCells, u"Size=%u", {static_cast<uint32_t>(cells * sizeof(_VsCellS) + 2)});
    return nullptr;
  }
  screen->mode = mode;
  screen->window = MainWindow();
  SetFont(*screen, nullptr);
  // Overflowing screens alone need the file, with records as wide as a line. If it cannot be
  // opened, the half-made screen is removed from the list again.
  if (mode != kVsOverflows || Expect(screen->overflow.Open(columns), kNoOverflowFile)) return screen.get();
  VsDelScrnF(screen.get());
  return nullptr;
}

// Takes over size and mode alone; text, cursor, colours and font start afresh.
_VsScrnS* VsCreateNewInstH(_VsScrnS* handle) {
  const HeldScreen model = Hold(handle);
  if (!model) return nullptr;
  _VsScrnS* twin = VsCreateScrnH(model->columns, model->lines, model->mode);
  if (!twin) ReportAndBreak(kBadHandle, kNoTwin);
  return twin;
}

ResultCode VsDelScrnF(_VsScrnS* handle) {
  const HeldScreen screen = Hold(handle);
  if (!screen) return kBadHandle;
  // Others may still hold the record, so its file, source and window are cut off now and not when
  // the last holder lets go.
  screen->overflow.Close();
  screen->source.fetch = nullptr;
  screen->window = nullptr;
  // Hold has found the screen, so there is a current instance.
  Screens& screens = *instances.Current();
  if (screens.default_screen == handle) screens.default_screen = nullptr;
  std::erase(screens.all, screen);
  return kSuccess;
}

_VsScrnS* VsValidVsHndH(void* screen) { return Hold(screen).get(); }
uint32_t VsGetChrIntSizeU() { return sizeof(_VsCellS); }

ResultCode VsGetVsSizeF(_VsScrnS* handle, uint32_t* columns, uint32_t* lines) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    Tell(columns, screen.columns);
    Tell(lines, screen.lines);
  });
}

ResultCode VsSetFlagF(_VsScrnS* handle, uint32_t flags) {
  return WithScreen(handle, [&](_VsScrnS& screen) { screen.mode = flags & kVsOverflows; });
}

ResultCode VsGetStyleF(_VsScrnS* handle, uint32_t* style) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(style, screen.style); });
}

ResultCode VsSetStyleF(_VsScrnS* handle, uint32_t style) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (style > kMostNibble) return kBadParameter;
    screen.style = static_cast<uint8_t>(style);
    return kSuccess;
  });
}

// ---- Window and font

ResultCode VsGetWndF(_VsScrnS* handle, WindowHandle* window) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(window, screen.window); });
}

ResultCode VsSetWndF(_VsScrnS* handle, WindowHandle window) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    // The font is measured again because its sizes depend on the window's device context.
    screen.window = window;
    SetFont(screen, screen.font);
  });
}

// The search runs on after a match, so the newest screen of a window wins. Without a match the
// caller's pointer is set to null.
ResultCode VsFindVsByWndF(WindowHandle window, _VsScrnS** screen) {
  const Screens* screens = instances.Current();
  _VsScrnS* found = nullptr;
  if (screens) {
    for (const HeldScreen& candidate : screens->all)
      if (candidate->window == window) found = candidate.get();
  }
  Tell(screen, found);
  return found ? kSuccess : kNotFound;
}

void* VsGetFontH(_VsScrnS* handle) {
  const HeldScreen screen = Hold(handle);
  return screen ? screen->font : nullptr;
}

ResultCode VsSetFontF(_VsScrnS* handle, void* font) {
  return WithScreen(handle, [&](_VsScrnS& screen) { SetFont(screen, font); });
}

ResultCode VsCnvChrPosToPixF(_VsScrnS* handle, int32_t column, int32_t line, int32_t* x, int32_t* y) {
  return WithScreen(OrDefault(handle), [&](_VsScrnS& screen) {
    const Point pixel = PixelOfCell(screen, column, line);
    Tell(x, pixel.x);
    Tell(y, pixel.y);
  });
}

ResultCode VsCnvPixToChrPosF(_VsScrnS* handle, int32_t x, int32_t y, int32_t* column, int32_t* line) {
  return WithScreen(OrDefault(handle), [&](_VsScrnS& screen) {
    const Point cell = CellOfPixel(screen, {x, y});
    Tell(column, cell.x);
    Tell(line, cell.y);
  });
}

// ---- Cursor and colours

ResultCode VsGetCursPosF(_VsScrnS* handle, uint32_t* column, uint32_t* line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    Tell(column, screen.cursor.column);
    Tell(line, screen.cursor.line);
  });
}

ResultCode VsSetCursPosF(_VsScrnS* handle, uint32_t column, uint32_t line) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    // Positions count from 1. A 0 is refused as well, because Contains subtracts 1 unsigned and
    // gets the largest number.
    if (!screen.Contains({column, line})) return kBadPosition;
    screen.cursor = {column, line};
    return kSuccess;
  });
}

ResultCode VsGetFGndColorF(_VsScrnS* handle, uint32_t* color) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(color, screen.attribute >> 4); });
}

ResultCode VsGetBGndColorF(_VsScrnS* handle, uint32_t* color) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(color, screen.attribute & kMostNibble); });
}

ResultCode VsSetFGndColorF(_VsScrnS* screen, uint32_t color) { return SetColor(screen, color, 4); }
ResultCode VsSetBGndColorF(_VsScrnS* screen, uint32_t color) { return SetColor(screen, color, 0); }
