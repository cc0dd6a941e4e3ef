// Where controls stand: dialog units become pixels, grow by the resize ratios, and scroll with the form's
// screen. Forms were designed with each of the ways to round that stand here, so they are not to be merged.
#include "platform/desktop/measure.h"
#include "ui/controls/control.h"
#include "zqkrnl/vs.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

namespace {

constexpr uint32_t kNoOrigin = Place(Module::CTLGRP, 10);

int32_t Truncated(double pixels) {
  return static_cast<int32_t>(std::clamp<double>(pixels, -kFarthest, kFarthest));
}

// How places and lengths in one direction become pixels.
struct Axis {
  int64_t base_unit, units_per_base;
  double ratio;
  int32_t origin = 0;  // of the scrolled form

  int64_t Pixels(int64_t units) const { return units * base_unit / units_per_base; }
  int32_t Grown(int64_t length) const { return Truncated(ratio * static_cast<double>(length)); }

  int32_t AtCreation(int32_t units) const {
    return Truncated(ratio * static_cast<double>(Pixels(units)) - origin);
  }
  int32_t AfterChange(int32_t units) const { return Bounded(int64_t{Grown(Pixels(units))} - origin); }
  int32_t MovedAlone(int32_t units) const {
    return Truncated(ratio * units * static_cast<double>(base_unit) / static_cast<double>(units_per_base) -
                     origin);
  }
  int32_t InExtent(int32_t units, int64_t length = 0) const {
    return Bounded(Pixels(int64_t{Grown(units)} + Grown(length)));
  }
};

struct Axes {
  Axes() = default;
  explicit Axes(const _GCtlInstS& set) {
    uint32_t column, line;
    if (!set.screen || VsGetViewPortOrgF(set.screen, &column, &line) != kSuccess) return;
    Expect(VsCnvChrPosToPixF(set.screen, static_cast<int32_t>(column - 1), static_cast<int32_t>(line - 1),
                             &x.origin, &y.origin),
           kNoOrigin);
  }

  uint32_t base_units = GetDialogBaseUnits();
  Axis x = {LowWord(base_units), 4, WutGetResizeXRatioD()};
  Axis y = {HighWord(base_units), 8, WutGetResizeYRatioD()};
};

constexpr uint32_t kOnlyMove = SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE;

// Moves all windows of a set together. Returns false, with nothing moved, when the moves could not be
// gathered.
bool MoveTogether(const _GCtlInstS& set, const Axes& axes) {
  Handle moves = BeginDeferWindowPos(static_cast<int32_t>(set.instances.count));
  for (const _CtlInstS* instance = set.First(); instance && moves; instance = instance->in_set.next) {
    if (!IsWindow(instance->window)) continue;
    moves = DeferWindowPos(moves, instance->window, nullptr, axes.x.AtCreation(instance->control->x),
                           axes.y.AtCreation(instance->control->y), 0, 0, kOnlyMove);
  }
  return moves && EndDeferWindowPos(moves);
}

int32_t ClosedHeight(const _CtlS& combo_box) {
  return TextMeasure(combo_box.font_handle).Metrics().height + 4 * GetSystemMetrics(SM_CYBORDER);
}

void Hand(int32_t* place, int32_t value) {
  if (place) *place = value;
}

}  // namespace

_CtlPlaceS controls::PlaceOf(const _CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  const Axes axes(*instance.set);
  return {instance.set->form_window, axes.x.AtCreation(control.x), axes.y.AtCreation(control.y),
          axes.x.Grown(control.pixel_width), axes.y.Grown(control.pixel_height)};
}

void controls::MoveToPlace(const _CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  const Axes axes(*instance.set);
  SetWindowPos(instance.window, nullptr, axes.x.AfterChange(control.x), axes.y.AfterChange(control.y),
               axes.x.Grown(control.pixel_width), axes.y.Grown(control.pixel_height),
               SWP_NOZORDER | SWP_NOACTIVATE);
}

void controls::Stack(const _CtlInstS& instance) {
  const _CtlInstS* above = instance.in_set.previous;
  SetWindowPos(instance.window, above ? above->window : nullptr, 0, 0, 0, 0,
               SWP_NOSIZE | SWP_NOMOVE | SWP_NOACTIVATE);
}

ResultCode CtlGetWantedPlaceF(_CtlInstS* instance, _CtlPlaceS* place) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  if (!place) return kBadParameter;
  *place = PlaceOf(*instance);
  return kSuccess;
}

ResultCode CtlResetGrpCtlPosF(_GCtlInstS* set) {
  if (!CtlValidGrpHndH(set)) return kBadHandle;
  const Axes axes(*set);
  const Instances instances = InstancesOf(*set);
  if (MoveTogether(*set, axes)) return kSuccess;
  return ForEach(instances, [&](const _CtlInstS& instance) {
    SetWindowPos(instance.window, nullptr, axes.x.MovedAlone(instance.control->x),
                 axes.y.MovedAlone(instance.control->y), 0, 0, kOnlyMove);
  });
}

ResultCode CtlCheckGrpCtlAlignPosF(_GCtlInstS* set) { return CtlValidGrpHndH(set) ? kSuccess : kBadHandle; }

ResultCode CtlGetScrollingPosF(_GCtlInstS* set, int32_t* x, int32_t* y) {
  if (!CtlValidGrpHndH(set)) return kBadHandle;
  const Axes axes(*set);
  Hand(x, axes.x.origin);
  Hand(y, axes.y.origin);
  return kSuccess;
}

ResultCode CtlGetRealPixPosF(_CtlInstS* instance, int32_t* x, int32_t* y, int32_t* width, int32_t* height) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  Rect place;
  if (!GetWindowRect(instance->window, place)) return kBadHandle;
  MapWindowPoints(nullptr, GetParent(instance->window), place);
  Hand(x, place.left);
  Hand(y, place.top);
  Hand(width, place.Width());
  Hand(height, place.Height());
  return kSuccess;
}

ResultCode CtlGrpComputeCtlExtentF(const char16_t* group_name, int32_t* left, int32_t* top, int32_t* right,
                                   int32_t* bottom) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  const Axes axes;
  Rect extent;
  bool any_is_visible = false;
  for (_CtlS* control = nullptr; (control = CtlGetNextCtlGrpH(group, control));) {
    if (!(control->style & WS_VISIBLE)) continue;
    any_is_visible = true;
    const int32_t upper = axes.y.InExtent(control->y);
    const int32_t lower = control->type == kCtlComboBox
                              ? upper + ClosedHeight(*control)
                              : axes.y.InExtent(control->y, int64_t{control->height} - 1);
    extent = {std::min(extent.left, axes.x.InExtent(control->x)), std::min(extent.top, upper),
              std::max(extent.right, axes.x.InExtent(control->x, int64_t{control->width} - 1)),
              std::max(extent.bottom, lower)};
  }
  Hand(left, extent.left);
  Hand(top, extent.top);
  Hand(right, extent.right);
  Hand(bottom, extent.bottom);
  return any_is_visible ? kSuccess : kBadHandle;
}
