// The Wut module's state: what the window services and the supervisor link keep per data instance.
#pragma once

#include "foundation/instances/instance_table.h"
#include "platform/base.h"
#include "platform/desktop/geometry.h"

struct WindowServiceState {
  platform::Handle default_icon = nullptr;
  int32_t waits = 0;
  uint32_t normal_cursor = 0;
  bool is_reporting_cursor = false;
  uint32_t focus_count = 0;
  platform::Handle channel = nullptr;  // to the supervisor
  double resize_ratio = 1.0;           // the same for widths, heights and fonts
  platform::Handle brushes[21] = {};   // by system colour
  platform::Handle adjusted_font = nullptr;
};
extern InstanceTable<WindowServiceState> window_service_states;

// Returns the place of a window in the client coordinates of another one, or in those of the screen for null.
platform::Rect PlaceIn(platform::Handle parent, platform::Handle window);

// Returns the program's main window; null without a data instance.
inline WindowHandle MainWindow() {
  _MasterS* master = MisFindCurMasterP();
  return master ? master->main_window : nullptr;
}
