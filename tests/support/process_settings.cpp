// No test opens a window on the user's desktop or logs in as the user. Those of the real window and of the
// login change this for their own process.
#include <cstdlib>

[[gnu::constructor]] static void LeaveTheUserAlone() {
  setenv("ZQ_VIEWER", "0", 1);
  unsetenv("ZQ_USER");
}
