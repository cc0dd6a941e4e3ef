// The clipboard for those who only deal in texts: controls, and the viewer with the real clipboard behind it.
// Formats and blocks: desktop.h.
#pragma once

#include <optional>

#include "platform/desktop/desktop.h"

namespace platform {

#pragma GCC visibility push(hidden)

// Both open and close the clipboard in the name of the window, which may be null.
bool PutClipboardText(Handle window, std::u16string_view text);  // in the place of all that is there
std::optional<std::u16string> GetClipboardText(Handle window);

// These keep the text that was last selected by mouse or keys, here or in another program. The middle button
// pastes it.
void PutSelectedText(std::u16string text);
std::u16string SelectedText();

// ---- For the viewer, on any thread, outside the DesktopLock. Texts are UTF-8, and their lines end with LF.

// Takes over what the real clipboard holds, as soon as nobody holds this one open. The text that went either
// way last is no news and changes nothing, so it may be offered at every opportunity.
void OfferHostText(std::string_view text);
// Returns the text that a program has put on the clipboard since the last call, if any. It is cheap enough
// for every frame.
std::optional<std::string> TakeTextForHost();

void OfferHostSelection(std::string_view text);
std::optional<std::string> TakeSelectionForHost();

#pragma GCC visibility pop

}  // namespace platform
