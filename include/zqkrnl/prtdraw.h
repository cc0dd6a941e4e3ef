// Plain pictures of a form's controls on any device context, such as a printer's page. The windows are asked
// for their state by messages. Of a class that is not known only the border is drawn; passwords never are.
//
// The desktop's colours are not made for paper: only those that a control's definition names are drawn.
//
// At kEventBeforePageDrawn this puts a picture of the form onto each page. `logo` is the window of its
// control, and stands for the parent, too:
//
//   PrtSetDrawMappingModeV(PrtGetDCH(), 0, 0, 1500, 100, 0, 0, 0, 0);
//   PrtDrawThisControlV(PrtGetDCH(), logo, logo, false);
#pragma once

#include "zqkrnl/wutwindow.h"

struct _CtlS;

// Makes a logical unit one pixel of the screen, puts the origin at (x - origin_x, y - origin_y), and clips to
// the area from (x, y) to the margins, or to a width and height that are not 0. All of these count in the
// device's units.
ZQ_API void PrtSetDrawMappingModeV(void* context, int32_t origin_x, int32_t origin_y, int32_t x, int32_t y,
                                   int32_t width, int32_t height, int32_t right_margin,
                                   int32_t bottom_margin);

// Draws one control of a form, at its place in `parent` plus the offsets. Without `scroll_bars` the text
// takes their room. Returns whether the context is left as it was; for a control that is not visible, returns
// its style.
ZQ_API uint32_t PrtDrawAllGrpCtlV(WindowHandle parent, _CtlS* control, WindowHandle window, void* context,
                                  int32_t x_offset, int32_t y_offset, bool scroll_bars);
// Draws any window, visible or not, with its scroll bars.
ZQ_API void PrtDrawThisControlV(void* context, WindowHandle parent, WindowHandle window, bool border);

struct _PrtCtlDrawS {
  void* context;
  WindowHandle parent;
  int32_t x_offset, y_offset;
  uint32_t scroll_bars;
  WindowHandle window;
  void* brush;  // of the background
  uint32_t style;
  _RectS place;  // of the whole window, on the context
};
// Draws the scroll bars that the style has as grey bars or, without `scroll_bars`, widens `area` over them.
ZQ_API void PrtAddScrollBarAreasV(const _PrtCtlDrawS* drawing, _RectS* area);
