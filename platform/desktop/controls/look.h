// The look that all controls share: light, flat and calm. Outlines are one pixel of COLOR_BTNSHADOW, what can
// be pressed is lighter than the dialog, what is chosen or has the focus takes COLOR_HIGHLIGHT, what is
// disabled COLOR_GRAYTEXT. Every colour is made of the system's, so that all follow them.
#pragma once

#include "platform/desktop/graphics.h"

namespace platform::look {

#pragma GCC visibility push(hidden)

// ---- Colours

uint32_t Mix(uint32_t color, uint32_t other, int32_t percent_of_other);
uint32_t Outline();
uint32_t Separator();  // a fainter line
uint32_t DisabledFace();
uint32_t LightFace();      // for what can be pressed: buttons, column titles
uint32_t IdleSelection();  // behind the selection in a control without the focus
// Returns the system's `color`, or its grey for what is disabled.
inline uint32_t Ink(bool is_enabled, int32_t color = COLOR_BTNTEXT) {
  return GetSysColor(is_enabled ? color : COLOR_GRAYTEXT);
}

// Asks the control's parent (WM_CTLCOLOR...), which may also set the colours of the context, and returns the
// brush for the background. The control may be gone afterwards.
Handle AskBackground(Handle control, Handle context, uint32_t message);

// ---- Areas

void Fill(Handle context, const Rect& area, uint32_t color);
void Frame(Handle context, const Rect& area, uint32_t color, int32_t thickness = 1);  // inside the area

struct State {
  bool is_enabled = true, is_pressed = false;
  bool is_default = false;  // whether Enter presses this push button
};
// Draws the face of a push button, of a combo box's button, or of a half of an up-down control.
void ButtonFace(Handle context, const Rect& area, State state);
// Draws a frame around the text or row that the keys act on. It inverts colours, so it is drawn last, and
// once.
inline void FocusMark(Handle context, const Rect& area) { DrawFocusRect(context, area); }

// Draws a text as DrawTextW does, without a background, in the context's font and text colour, or grey.
void Text(Handle context, std::u16string_view text, Rect area, uint32_t flags, bool is_enabled = true);

// ---- Signs, each in the middle of its area

enum class Direction { kUp, kDown, kLeft, kRight };
void Arrow(Handle context, const Rect& area, Direction direction, uint32_t color);  // 7 x 4 pixels
void CheckMark(Handle context, const Rect& area, uint32_t color);                   // 9 x 9
// Draws a square sign, whose rows are given as bits.
void Sign(Handle context, const Rect& area, std::span<const uint16_t> rows, uint32_t color);

#pragma GCC visibility pop

}  // namespace platform::look
