// The controls module: window classes of forms, tips over buttons, picture buttons, texts of property rows.
// tasks.h declares its start, its end and CtlrRegisterClassesV.
#pragma once

#include "platform/desktop/geometry.h"
#include "siblings/tasks.h"

namespace siblings {

// ---- Window classes

// Both are a "COMBOBOX" whose creation data may be its font. The second shows itself when it has been
// created.
inline constexpr char16_t kCtlrComboBoxClass[] = u"ZQCOMBOBOX", kCtlrComboClass[] = u"ZQCOMBO";
inline constexpr uint32_t kCtlrSetTabStop = 2024;  // sets tab stops in the list as LB_SETTABSTOPS does

inline constexpr char16_t kCtlrProgressClass[] = u"ZQPROGRESS";
inline constexpr uint32_t kCtlrSetSteps = 2024;     // lparam: how many steps there are
inline constexpr uint32_t kCtlrSetPosition = 2025;  // wparam: the step that is reached, at most their number

// ---- Tips. When the pointer has been over a known button for half a second, the tooltip of the action with
// the button's id is shown, until the pointer leaves or the button is pressed or goes.

void CtlrEnableTooltipsV();  // no tip is shown before this call
void CtlrAddButtonV(WindowHandle button, WindowHandle main_window);
void CtlrDelButtonV(WindowHandle button);
void CtlrPointerMovedV(WindowHandle button, uint32_t id, int32_t x, int32_t y);  // client coordinates
void CtlrHideTipV(const void* definition);  // hides whichever tip is shown

// ---- Picture buttons

enum CtlrButtonStyle : uint32_t { kCtlrNormal = 2, kCtlrPushed = 3, kCtlrDisabled = 4, kCtlrMarked = 11 };

// Draws a button with that width and height of the bitmap in its middle. Returns kBadParameter without a
// bitmap.
ResultCode CtlrDrawButtonF(void* context, const platform::Rect& place, void* bitmap, int32_t width,
                           int32_t height, uint32_t, uint32_t style);

// ---- Property rows

struct CtlrPropertyRow {
  enum Kind : uint32_t { kTextPointer = 1, kNumber = 3, kText = 6, kDecimal = 7, kDecoded = 99 };
  using Decode = void (*)(uint32_t selector, void* object, char16_t* buffer, uint32_t size);

  uint32_t label;  // number of one of the kernel's texts
  uint32_t place;  // of the value, in bytes from the object's start; for kDecoded it is the selector
  uint32_t kind;
  uint32_t unused = 0;
  Decode decode = nullptr;
};

// Writes the row's label in the current language, and its value. Sizes count the terminator; what does not
// fit is cut. Always returns 0.
ResultCode CtlrGetPropInfoF(uint32_t, void* object, const CtlrPropertyRow& row, char16_t* name,
                            uint32_t name_size, char16_t* value, uint32_t value_size);

}  // namespace siblings
