// The visual-styles theme of edits, for one window. It stays closed where the process has no such styles.
#pragma once

#include <string_view>

#include "platform/desktop/drawing/theme.h"

class EditTheme {
 public:
  EditTheme() = default;
  EditTheme(const EditTheme&) = delete;
  ~EditTheme() { Close(); }

  void Open(platform::Handle window);  // anew
  void Close();
  explicit operator bool() const { return theme_; }

  // Only while it is open.
  void DrawText(platform::Handle context, std::u16string_view text, uint32_t flags,
                const platform::Rect& area) const;
  void DrawBorder(platform::Handle window) const;  // over the client edge

 private:
  platform::Handle library_ = nullptr, theme_ = nullptr;
  platform::CloseThemeDataFunction close_ = nullptr;  // kept: the styles may be switched off meanwhile
};
