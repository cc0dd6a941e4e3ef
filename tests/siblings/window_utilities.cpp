/*
 * Checks the window helpers against a live process: addresses from its modules, stack and heap for
 * the lookup, and windows with recorded messages for the up-down control. The version text is
 * judged only by its shape, a digit first and a dot somewhere, and by what a buffer that is too
 * small receives.
 */
#include "siblings/window_utilities.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace siblings {
namespace {

int global_value = 1;

TEST(WindowUtilities, ACodeAddressIsPlacedInASegmentOfItsModule) {
  CodePlace code, data, library;
  ASSERT_TRUE(WndUtilDescribeAddress(reinterpret_cast<void*>(&WndUtilDescribeAddress), code));
  EXPECT_EQ(code.module, std::u16string(u"test_siblings"));
  ASSERT_TRUE(WndUtilDescribeAddress(&global_value, data));
  EXPECT_GT(code.section, 0u);
  EXPECT_GT(data.section, code.section) << "data lie in a later segment than code";

  // dlsym gives the address inside the library itself, where &getpid could give a stub in the test
  // program.
  void* library_code = dlsym(RTLD_DEFAULT, "getpid");
  ASSERT_TRUE(WndUtilDescribeAddress(library_code, library));
  EXPECT_TRUE(std::u16string(library.module).starts_with(u"libc")) << "a library of the process";
}

TEST(WindowUtilities, AnAddressOutsideAllModulesHasNoPlace) {
  CodePlace place;
  int on_stack;
  std::string on_heap(100, 'x');
  for (const void* address :
       {static_cast<const void*>(nullptr), static_cast<const void*>(&on_stack),
        static_cast<const void*>(on_heap.data()), reinterpret_cast<const void*>(~uintptr_t{0})})
    EXPECT_FALSE(WndUtilDescribeAddress(address, place));
}

TEST(WindowUtilities, AnUpDownControlStandsBesideItsEditAndKnowsItsRange) {
  using namespace platform;
  Handle dialog = CreateTestWindow({.place = {100, 200, 400, 500}});
  Handle edit = CreateTestWindow({.style = WS_CHILD, .place = {10, 20, 60, 38}, .parent = dialog});
  // Recording starts before the control is created, or the messages checked below would be missed.
  driver::NoteMessages(true);

  Handle control = WndUtilAttachUpDown(edit, 123, 1, 99);
  ASSERT_NE(control, nullptr);
  EXPECT_EQ(GetDlgItem(dialog, 123), control);
  Rect place;
  GetWindowRect(control, place);
  // On the screen the edit ends at 100 + 60 = 160 and spans 200 + 20 to 200 + 38, so the control
  // begins where the edit stops and has its height.
  EXPECT_EQ(place, (Rect{160, 220, 160 + GetSystemMetrics(SM_CXVSCROLL), 238}));
  using Sent = std::vector<std::tuple<uint32_t, uint64_t, int64_t>>;
  Sent sent;
  for (const auto& noted : driver::NotedMessages(control)) {
    if (noted.message >= UDM_SETBUDDY) sent.emplace_back(noted.message, noted.wparam, noted.lparam);
  }
  EXPECT_EQ(sent, (Sent{{UDM_SETBUDDY, AsNumber(edit), 0}, {UDM_SETRANGE32, 1, 99}}));

  DestroyWindow(dialog);
  // Destroying the dialog destroys its child too, so edit is now a stale handle.
  EXPECT_EQ(WndUtilAttachUpDown(edit, 123, 1, 99), nullptr);
  EndWindowTest();
}

TEST(WindowUtilities, TheProductVersionIsTheKernelsFileVersion) {
  char16_t version[40], short_text[2] = u"x";
  WndUtilGetProductVersion(version, 40);
  EXPECT_TRUE(version[0] >= u'0' && version[0] <= u'9');
  EXPECT_NE(std::u16string(version).find(u'.'), std::u16string::npos);
  // Two places hold one character and the terminator, and the x shows that the buffer is really
  // overwritten.
  WndUtilGetProductVersion(short_text, 2);
  EXPECT_EQ(short_text[0], 0) << "a text that does not fit is left out";
}

}  // namespace
}  // namespace siblings
