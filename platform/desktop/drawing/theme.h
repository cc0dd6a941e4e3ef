// Visual styles: two libraries that are absent unless they are asked for. ZQ_PRESENT names them from the
// start of the process ("uxtheme.dll;comctl32.dll"), SwitchVisualStyles while it runs. Callers load them
// through modules.h and cast their entries to the types here. Answers of type int32_t are 0 when done.
#pragma once

#include "platform/desktop/graphics.h"
#include "platform/modules.h"

namespace platform {

inline constexpr int32_t EP_EDITTEXT = 1, ETS_NORMAL = 1;  // the one part and its state
inline constexpr int32_t TMT_BORDERSIZE = 1201;

// "uxtheme.dll". Only the class "EDIT" has a theme.
using OpenThemeDataFunction = Handle (*)(Handle window, const char16_t* window_class);
using CloseThemeDataFunction = int32_t (*)(Handle theme);
using GetThemeIntFunction = int32_t (*)(Handle theme, Handle context, int32_t part, int32_t state,
                                        int32_t property, int32_t* value);
using DrawThemeBackgroundFunction = int32_t (*)(Handle theme, Handle context, int32_t part, int32_t state,
                                                const Rect* area, const Rect* clip);  // clip: null for none
using DrawThemeTextFunction = int32_t (*)(Handle theme, Handle context, int32_t part, int32_t state,
                                          const char16_t* text, int32_t length, uint32_t flags,
                                          uint32_t more_flags, const Rect* area);  // flags: DT_

// "comctl32.dll". Visual styles come with major version 6.
struct LibraryVersion {
  uint32_t size, major, minor, build, platform;
};
using DllGetVersionFunction = int32_t (*)(LibraryVersion* version);

// The library with its entries when it is one of the two, else one without any.
RegisteredLibrary MakePresentLibrary(std::u16string name);

// Tells every window of the process.
void SwitchVisualStyles(bool present);

}  // namespace platform
