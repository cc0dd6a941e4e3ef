// Where things stand: the fields on the screens, the windows in the frame, and the part that is in view.
#include "platform/desktop/windows/scroll_bar.h"
#include "siblings/forms/form.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/vs.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

constexpr int32_t kMargin = 6, kHeadingPadding = 5;  // pixels
constexpr int32_t kFirstColumn = 2;                  // of a list, which leaves a margin
constexpr int32_t kMostCells = kVsMostCells, kMostListColumns = kMostCells / 2;

int32_t PromptLength(_FldS* field) {
  const char16_t* prompt = nullptr;
  FldGetPromptTxtF(field, &prompt);
  return prompt ? Bounded(std::u16string_view(prompt).size()) : 0;
}

// Returns the width of the field's value as it is shown, with the description after the code of a choice.
int32_t ShownWidth(_FldS* field) {
  const uint32_t type = FldGetTypeU(field), size = FldGetValDispSizeU(field);
  const char16_t* choices = nullptr;
  if (type == kFldNumericChoice || type == kFldAlphanumericChoice || type == kFldLogical)
    FldGetChoiceListF(field, &choices);
  return Bounded(choices && *choices ? std::max(size, FldGetMaxValSizeU(field)) : size);
}

_FldS* FirstField(const FormRecord& form) { return form.Group() ? form.group->GetFirstFldH() : nullptr; }

Span PositionOfValue(_FldS* field) {
  uint32_t column = 0, line = 0;
  FldGetValPosInVsF(field, &column, &line);
  if (!column || !line) return {};
  return {Bounded(column), Bounded(line),
          Bounded(std::min(FldGetValDispSizeU(field), FldGetMaxValSizeU(field)))};
}

Point SizeOf(_VsScrnS* screen) {
  uint32_t columns = 0, lines = 0;
  VsGetVsSizeF(screen, &columns, &lines);
  return {Bounded(columns), Bounded(lines)};
}

bool MakeScreen(_VsScrnS*& screen, WindowHandle window, Point size) {
  _VsScrnS* made = VsCreateScrnH(size.x, size.y, kVsWraps);
  if (!made) return false;
  if (screen) VsDelScrnF(screen);
  screen = made;
  VsSetWndF(screen, window);
  return true;
}

// ---- The fields of a record form

void GivePositions(FormRecord& form) {
  uint32_t line = 0;
  for (_FldS* field = FirstField(form); field; field = FldGrpGetNextFldH(field)) {
    if (!FldIsVisibleB(field) || !FldIsClassicFldB(field)) continue;
    FldSetPromptPosInVsF(field, 1, ++line);
    FldSetValPosInVsF(field, kUnplacedValueColumn, line);
  }
}

// Returns the size of a record form's screen. The controls keep its handle, so it is made once: with room for
// the fields that are hidden now, and for controls that grow.
Point RoomForRecord(const FormRecord& form) {
  Point needed = form.content;
  for (_FldS* field = FirstField(form); field; field = FldGrpGetNextFldH(field)) {
    uint32_t column = 0, line = 0;
    FldGetPromptVsPosF(field, &column, &line);
    const Span value = PositionOfValue(field);
    needed.x = std::max({needed.x, Bounded(column) + PromptLength(field), value.column + ShownWidth(field)});
    needed.y = std::max({needed.y, Bounded(line), value.line});
  }
  if (form.has_own_positions) needed.y = std::max(needed.y, Bounded(form.group->GetNbOfFldU()));
  if (int64_t{needed.x} * needed.y * 4 <= kMostCells) return {2 * needed.x, 2 * needed.y};
  const int32_t columns = std::min(needed.x + 1, kMostCells);
  return {columns, std::min(needed.y, kMostCells / columns)};
}

void MeasureRecord(FormRecord& form) {
  uint32_t columns = 1, lines = 1;
  if (FldGrpComputeVsSizeF(form.group_name.c_str(), &columns, &lines) == kOneFieldPerLine)
    form.has_own_positions = true;
  if (form.has_own_positions) {
    GivePositions(form);
    FldGrpComputeVsSizeF(form.group_name.c_str(), &columns, &lines);
  }
  form.content = {Bounded(columns) + 1, Bounded(lines)};
  form.places.clear();
  for (_FldS* field = FirstField(form); field; field = FldGrpGetNextFldH(field)) {
    const Span span = PositionOfValue(field);
    if (!span.line || !FldIsVisibleB(field) || !FldIsClassicFldB(field)) continue;
    form.places.push_back({field, span, FldIsSelectableB(field)});
    form.content.x = std::max(form.content.x, span.column + ShownWidth(field));
  }
}

// ---- The columns of a list

void MeasureList(FormRecord& form) {
  form.places.clear();
  int32_t column = kFirstColumn;
  for (_FldS* field = FirstField(form); field; field = FldGrpGetNextFldH(field)) {
    const int32_t width =
        std::min(std::max(ShownWidth(field), PromptLength(field)), kMostListColumns - 2 - column);
    if (!FldIsVisibleB(field) || width <= 0) continue;
    form.places.push_back({field, {column, 0, width}, FldIsSelectableB(field)});
    FldSetPromptPosInVsF(field, column, 1);
    column += width + 1;
  }
  form.content = {column - 1, 0};
}

// Makes the screens of a list with as many lines as fit on the desktop, so that resizing seldom needs new
// ones.
bool MakeListScreens(FormRecord& form) {
  const int32_t columns = form.content.x + 1;
  if (SizeOf(form.heading).x < columns && !MakeScreen(form.heading, form.inner, {columns, 1})) return false;
  const int32_t height = std::max(GetSystemMetrics(SM_CYSCREEN), ClientArea(form.frame).bottom);
  const Point wanted = {columns, std::min(height / CellSize(form).y + 2, kMostCells / columns)};
  const Point size = SizeOf(form.screen);
  return (size.x >= wanted.x && size.y >= wanted.y) || MakeScreen(form.screen, form.surface, wanted);
}

// ---- Windows

// Places the forms that are docked to this one, and returns what they leave of the area.
Rect PlaceDockedForms(const FormRecord& host, Rect area) {
  std::vector<HeldForm> docked = AllForms();
  std::erase_if(docked, [&](const HeldForm& form) {
    return form->host != host.handle || form->is_ending || !FormIsShownB(form->handle);
  });
  int64_t wanted = 0;
  for (const HeldForm& form : docked) wanted += Bounded(std::max(form->docked_height, 0));
  // The docked forms share the room that the record does not need, and get up to a third in any case.
  const int32_t spare = area.Height() - 2 * kMargin - host.content.y * CellSize(host).y;
  const int64_t granted = std::max<int64_t>(std::min<int64_t>(wanted, area.Height() / 3), spare);
  // The records found lie below the lines of the record.
  std::ranges::stable_partition(docked, &FormRecord::IsReadOnlyGrid);
  for (const HeldForm& form : docked) {
    const int32_t height = Bounded(granted / std::ssize(docked));
    area.bottom -= height;
    MoveWindow(form->frame, 0, area.bottom, area.right, height, true);
  }
  return area;
}

void Move(WindowHandle window, const Rect& place) {
  MoveWindow(window, place.left, place.top, std::max(place.Width(), 0), std::max(place.Height(), 0), true);
}

void PlaceWindows(FormRecord& form) {
  Rect area = ClientArea(form.frame);
  form.laid_out = {area.right, area.bottom};
  if (!form.IsList()) {
    area = PlaceDockedForms(form, area);
    return Move(form.inner, {kMargin, kMargin, area.right, area.bottom});
  }
  area.top = form.HasSplit() ? kSplitHeight : form.host ? 1 : 0;
  Move(form.inner, area);
  Move(form.surface, {0, CellSize(form).y + kHeadingPadding, area.right, area.Height()});
}

// ---- Scrolling

// Shows the scroll bars that the content needs; they take room from each other. Returns how many whole cells
// are left.
Point ShowNeededBars(FormRecord& form, Point content) {
  Rect whole;
  GetWindowRect(form.surface, whole);
  const Point cell = CellSize(form);
  bool across = false, down = false;
  Point view;
  for (int pass = 0; pass < 3; ++pass) {
    view = {std::max((whole.Width() - (down ? GetSystemMetrics(SM_CXVSCROLL) : 0)) / cell.x, 1),
            std::max((whole.Height() - (across ? GetSystemMetrics(SM_CYHSCROLL) : 0)) / cell.y, 1)};
    if (form.IsList()) view.y = std::min(view.y, SizeOf(form.screen).y);
    across = content.x > view.x;
    down = content.y > view.y;
  }
  ShowScrollBar(form.surface, SB_HORZ, across);
  ShowScrollBar(form.surface, SB_VERT, down);
  return view;
}

void FollowRecord(FormRecord& form) {
  const Point size = SizeOf(form.screen);
  const Point content = {std::min(form.content.x, size.x), std::min(form.content.y, size.y)};
  form.view = ShowNeededBars(form, content);
  form.origin = {std::max(std::min(form.origin.x, content.x - form.view.x + 1), 1),
                 std::max(std::min(form.origin.y, content.y - form.view.y + 1), 1)};
  SetScrollLines(form.surface, SB_HORZ, content.x, form.view.x, form.origin.x - 1);
  SetScrollLines(form.surface, SB_VERT, content.y, form.view.y, form.origin.y - 1);
  uint32_t column = 0, line = 0;
  VsGetViewPortOrgF(form.screen, &column, &line);
  if (Point{Bounded(column), Bounded(line)} == form.origin) return;
  VsScrollVwpOrgF(form.screen, form.origin.x, form.origin.y);
  // The screen leaves the pixels above its first line alone, but the boxes reach up there.
  const Rect top = {0, 0, ClientArea(form.surface).right, CellSize(form).y / 2};
  InvalidateRect(form.surface, &top, false);
  if (form.controls) CtlResetGrpCtlPosF(form.controls);
}

// Takes over which part is in view: the owner of the window has made the scroll bars, and scrolls by itself,
// too.
void FollowExtension(FormRecord& form) {
  const Point cell = CellSize(form);
  const Rect client = ClientArea(form.surface);
  form.view = {std::max(client.right / cell.x, 1), std::max(client.bottom / cell.y, 1)};
  uint32_t column = 1, line = 1;
  VsGetViewPortOrgF(form.screen, &column, &line);
  form.origin = {Bounded(column), Bounded(line)};
}

void FollowColumns(FormRecord& form) {
  form.origin.x = std::max(std::min(form.origin.x, form.content.x - form.view.x + 1), 1);
  SetScrollLines(form.surface, SB_HORZ, form.content.x, form.view.x, form.origin.x - 1);
  for (const auto& [screen, window] : {std::pair{form.heading, form.inner}, {form.screen, form.surface}}) {
    uint32_t column = 0;
    VsGetViewPortOrgF(screen, &column, nullptr);
    if (Bounded(column) == form.origin.x) continue;
    VsSetViewPortOrgF(screen, form.origin.x, 1);
    InvalidateRect(window, nullptr, false);
  }
}

// Brings a list's scroll bar and rows in step with its instance. The bar counts all lines, those that are not
// drawn included.
void FollowRows(FormRecord& form) {
  const uint32_t count = GinstGetNbOfLineU(form.instance);
  const int32_t last_top = std::max(static_cast<int32_t>(LineFrom(form, count + 1, -form.view.y)), 1);
  form.origin.y = std::clamp(form.origin.y, 1, last_top);
  SetScrollLines(form.surface, SB_VERT, count, count - last_top + 1, form.origin.y - 1);
  std::vector<uint32_t> rows;
  const size_t most = std::min(form.view.y + 1, SizeOf(form.screen).y);
  for (uint32_t line = form.origin.y - 1; rows.size() < most && (line = LineFrom(form, line, 1));)
    rows.push_back(line);
  if (rows != form.rows) InvalidateRows(form);
  form.rows = std::move(rows);
}

void FollowCurrentLine(FormRecord& form) {
  const uint32_t current = GinstGetCurLineU(form.instance);
  if (current != form.shown_line) {
    InvalidateRow(form, std::exchange(form.shown_line, current));
    InvalidateRow(form, current);
  }
  const auto found = std::ranges::find(form.rows, current);
  const int32_t line = found == form.rows.end() ? 0 : Bounded(found - form.rows.begin()) + 1;
  form.caret.y = form.anchor.y = form.selection_end.y = line;
  if (!GinstIsCurrentB(form.instance)) return;
  for (const ValuePlace& place : form.places) FldSetValPosInVsF(place.field.Get(), place.span.column, line);
}

void FollowList(FormRecord& form) {
  const auto lines = static_cast<int32_t>(GinstGetNbOfUndelLineU(form.instance));
  form.view = ShowNeededBars(form, {form.content.x, lines});
  FollowColumns(form);
  FollowRows(form);
  FollowCurrentLine(form);
}

// Returns the first cell to show: `origin`, moved until the `count` cells from `wanted` on are among the
// `view` cells that are shown, or at least the first of them.
int64_t OriginShowing(int64_t origin, int64_t view, int64_t wanted, int64_t count) {
  return std::min(std::max(origin, wanted + count - view), wanted);
}

}  // namespace

Rect forms::ClientArea(WindowHandle window) {
  Rect client;
  return GetClientRect(window, client) ? client : Rect();
}

Point forms::CellSize(const FormRecord& form) {
  _VsScrnS* screen = form.IsList() ? form.heading : form.screen;
  Point first, second;
  VsCnvChrPosToPixF(screen, 0, 0, &first.x, &first.y);
  VsCnvChrPosToPixF(screen, 1, 1, &second.x, &second.y);
  return {std::max(second.x - first.x, 1), std::max(second.y - first.y, 1)};
}

Span forms::ValueSpanOf(const FormRecord& form, _FldS* field) {
  if (!form.IsList()) return FldIsClassicFldB(field) ? PositionOfValue(field) : Span();
  for (const ValuePlace& place : form.places) {
    if (field && place.field.Get() == field) return {place.span.column, form.caret.y, place.span.width};
  }
  return {};
}

bool forms::Arrange(FormRecord& form) {
  if (form.is_ending || form.IsExtension()) return true;
  if (form.IsList()) {
    MeasureList(form);
    if (!MakeListScreens(form)) return false;
  } else {
    MeasureRecord(form);
    if (!form.screen && !MakeScreen(form.screen, form.surface, RoomForRecord(form))) return false;
  }
  DrawFields(form);
  return true;
}

void forms::LayOut(FormRecord& form) {
  if (form.is_ending || !form.screen || form.IsExtension() || form.is_laying_out) return;
  form.is_laying_out = true;
  PlaceWindows(form);
  if (form.IsList() && ClientArea(form.frame).bottom > GetSystemMetrics(SM_CYSCREEN)) MakeListScreens(form);
  form.is_laying_out = false;
  Follow(form);
}

void forms::Follow(FormRecord& form) {
  if (form.is_ending || !form.screen || form.is_filling || form.is_laying_out) return;
  form.is_laying_out = true;
  if (form.IsExtension()) {
    FollowExtension(form);
  } else if (form.IsList()) {
    FollowList(form);
  } else {
    FollowRecord(form);
  }
  form.is_laying_out = false;
  ShowMarks(form);
}

void forms::ScrollTo(FormRecord& form, int64_t column, int64_t line) {
  const Point wanted = {Bounded(std::max<int64_t>(column, 1)),
                        static_cast<int32_t>(std::clamp<int64_t>(line, 1, INT32_MAX))};
  if (wanted == form.origin) return;
  form.origin = wanted;
  if (form.IsExtension() && VsSetViewPortOrgF(form.screen, wanted.x, wanted.y) == kSuccess) {
    VsCommitChgF(form.screen);
    SetScrollPos(form.surface, SB_HORZ, wanted.x, true);
    SetScrollPos(form.surface, SB_VERT, wanted.y, true);
  }
  Follow(form);
}

void forms::ScrollToShow(FormRecord& form, const Span& span) {
  if (span.column == 0 || (span.line == 0 && !form.IsList())) return;
  if (form.IsExtension()) FollowExtension(form);
  const int32_t before = form.IsList() ? 1 : 0;  // the blank with the column's line
  ScrollTo(form, OriginShowing(form.origin.x, form.view.x, span.column - before, span.width + before),
           form.IsList() ? form.origin.y : OriginShowing(form.origin.y, form.view.y, span.line, 1));
}

void forms::ScrollToCurrent(FormRecord& form) {
  Follow(form);
  if (form.is_filling) return;
  if (const uint32_t line = form.IsList() ? GinstGetCurLineU(form.instance) : 0) {
    const uint32_t least_top = LineFrom(form, line + 1, -form.view.y);
    ScrollTo(form, form.origin.x, std::min(std::max<uint32_t>(form.origin.y, least_top), line));
  }
  if (form.Control() || form.IsReadOnlyGrid()) return;
  const Span value = ValueSpanOf(form, form.current.Get());
  if (value.width < form.view.x) ScrollToShow(form, value);
  if (value.width) ScrollToShow(form, {form.caret.x, form.caret.y, 1});
}

bool FormNeedsLayoutB(Form* handle) {
  return Ask(handle, [](const FormRecord& form) {
    const Rect client = ClientArea(form.frame);
    return form.laid_out != Point{client.right, client.bottom} ||
           std::ranges::count(AllForms(), form.handle, [](const HeldForm& other) { return other->host; }) > 0;
  });
}

ResultCode FormLayoutF(Form* handle) {
  return WithForm(handle, [](FormRecord& form) {
    if (form.controls) MeasureRecord(form);  // the controls may have grown with the window
    LayOut(form);
    if (form.controls) CtlResetGrpCtlPosF(form.controls);
  });
}

ResultCode FormShowRectF(Form* handle, int32_t left, int32_t top, int32_t width, int32_t height) {
  return WithForm(handle, [&](FormRecord& form) {
    if (form.IsList()) return;
    Point corner = {Bounded(left), Bounded(top)};
    MapWindowPoints(form.frame, form.surface, &corner, 1);
    const Point cell = CellSize(form);
    const Rect client = ClientArea(form.surface);
    const auto cells = [](int32_t start, int32_t size, int32_t room, int32_t step) {
      const int32_t excess = start + Bounded(size) - 1 - room;
      if (start < 0) return -((step - 1 - start) / step);
      return excess > 0 ? std::min((excess + step - 1) / step, start / step) : 0;
    };
    ScrollTo(form, form.origin.x + cells(corner.x, width, client.right, cell.x),
             form.origin.y + cells(corner.y, height, client.bottom, cell.y));
  });
}

}  // namespace siblings
