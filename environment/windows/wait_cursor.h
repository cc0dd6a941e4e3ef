// Shows the hourglass until the end of the scope. Such scopes nest.
#pragma once

#include "zqkrnl/wutwindow.h"

class WaitCursor {
 public:
  WaitCursor() { WutSelWaitCursV(); }
  ~WaitCursor() { WutSelNormCursV(); }
  WaitCursor(const WaitCursor&) = delete;
};
