
#include <gmock/gmock.h>

#include "platform/files.h"
#include "platform/memory.h"
#include "platform/threads.h"
#include "tests/platform/drive.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

using Reset = DriveTest;

TEST_F(Reset, NamesWhatWasLeftOpenAndClosesIt) {
  CreateFileW(u"f", GENERIC_WRITE, 0, CREATE_NEW);
  CreateEventW();
  const Handle block = GlobalAlloc(GMEM_MOVEABLE, 5);
  const Handle on_clipboard = GlobalAlloc(GMEM_MOVEABLE, 5);
  GiveGlobalToClipboard(on_clipboard);
  EXPECT_THAT(ResetAll(), testing::UnorderedElementsAre("file D:\\f", "event", "global memory"));
  EXPECT_EQ(ResetAll(), std::vector<std::string>());
  EXPECT_EQ(GlobalLock(block), nullptr);
  EXPECT_EQ(GlobalSize(on_clipboard), 5u);
  FreeClipboardGlobal(on_clipboard);
}

}  // namespace
}  // namespace platform
