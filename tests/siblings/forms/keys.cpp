#include <gtest/gtest.h>

#include "siblings/forms.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace siblings;

TEST(FormKeys, EachStrokeGivesOneCode) {
  std::vector<uint32_t> codes;
  CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
    uint32_t code = 1;
    const uint32_t answer = FormKeyCodeU(message, wparam, lparam, &code);
    EXPECT_EQ(code, answer);
    if (code) codes.push_back(code);
    return message >= WM_KEYFIRST && message <= WM_KEYLAST ? 0
                                                           : DefWindowProcW(window, message, wparam, lparam);
  });
  const struct {
    uint32_t key;
    std::initializer_list<uint32_t> with;
    std::vector<uint32_t> codes;
  } cases[] = {
      {VK_F1, {}, {0x10000}},
      {VK_F10, {}, {0xA0000}},
      {VK_F1 + 15, {VK_SHIFT}, {0x500000}},
      {VK_F1 + 16, {}, {}},
      {VK_F4, {VK_CONTROL}, {0x840000}},
      {VK_LEFT, {}, {0x110000}},
      {VK_NEXT, {}, {0x160000}},
      {VK_HOME, {VK_CONTROL, VK_SHIFT}, {0xD70000}},
      {VK_DELETE, {}, {0x220000}},
      {VK_TAB, {}, {9}},
      {VK_TAB, {VK_SHIFT}, {0x400009}},
      {VK_RETURN, {VK_SHIFT}, {13}},
      {VK_ESCAPE, {}, {27}},
      {'A', {VK_SHIFT}, {'A'}},
      {'E', {VK_CONTROL}, {0x800005}},
      {'E', {VK_MENU}, {}},
      {VK_SHIFT, {}, {}},
  };
  for (const auto& c : cases) {
    codes.clear();
    driver::PressKey(c.key, c.with);
    driver::Pump();
    EXPECT_EQ(codes, c.codes) << "key " << c.key;
  }
  driver::HoldKey(VK_CONTROL);
  driver::HoldKey(VK_MENU);
  driver::Pump();
  EXPECT_EQ(FormKeyCodeU(WM_CHAR, u'€', 0, nullptr), uint32_t{u'€'});
  EndWindowTest();
}

TEST(FormKeys, ShortKeysAreThoseOfMenusAndButtons) {
  const std::pair<uint32_t, uint16_t> cases[] = {
      {kKeyHome | kWithControl, 0x9700}, {0x800005, 0x8005}, {kKeyF1, 0x100}, {u'é', 0xE9}, {0x9700, 0}};
  for (const auto& [code, short_key] : cases) EXPECT_EQ(FormShortKeyU(code), short_key);
}

}  // namespace
