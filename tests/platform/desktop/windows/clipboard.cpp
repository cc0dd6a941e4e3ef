#include "platform/desktop/windows/clipboard.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/failure_plan.h"
#include "platform/memory.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/reset_all.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using Bytes = std::vector<uint8_t>;

class Clipboard : public testing::Test {
 public:
  ~Clipboard() override { EXPECT_EQ(ResetAll(), std::vector<std::string>()); }

 protected:
  static Handle Block(const Bytes& bytes) {
    const Handle block = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
    std::memcpy(GlobalLock(block), bytes.data(), bytes.size());
    GlobalUnlock(block);
    return block;
  }
};

TEST_F(Clipboard, IsOpenForOneAtATime) {
  const Handle first = CreateTestWindow(), second = CreateTestWindow();
  EXPECT_FALSE(EmptyClipboard());
  ASSERT_TRUE(OpenClipboard(first));
  EXPECT_TRUE(OpenClipboard(first));
  EXPECT_FALSE(OpenClipboard(second));
  std::thread([] { EXPECT_FALSE(OpenClipboard(nullptr) || EmptyClipboard() || CloseClipboard()); }).join();
  EXPECT_TRUE(CloseClipboard());
  EXPECT_FALSE(CloseClipboard());

  ASSERT_TRUE(OpenClipboard(second));
  DestroyWindow(second);
  EXPECT_FALSE(OpenClipboard(second));
  EXPECT_TRUE(PutClipboardText(first, u"a window that is gone holds nothing"));
  driver::HoldClipboard(true);
  EXPECT_FALSE(GetClipboardText(first));
  driver::HoldClipboard(false);
  EXPECT_TRUE(GetClipboardText(first));
}

TEST_F(Clipboard, MakesTextFormatsFromEachOther) {
  const struct {
    uint32_t format;
    Bytes given, narrow, wide;
  } cases[] = {
      {CF_UNICODETEXT, {'a', 0, 0xAC, 0x20, 0x16, 4, 0, 0, 'x', 0}, {'a', 0x80, '?', 0}, {}},
      {CF_UNICODETEXT, {'a', 0, 'b'}, {'a', 0}, {}},  // without a terminator, and with half a character
      {CF_TEXT, {0x80, 0, 'x'}, {}, {0xAC, 0x20, 0, 0}},
      {CF_OEMTEXT, {'a', 'b'}, {'a', 'b', 0}, {'a', 0, 'b', 0, 0, 0}},
  };
  for (const auto& c : cases) {
    driver::SetClipboard(c.format, c.given);
    for (uint32_t format : {CF_TEXT, CF_OEMTEXT, CF_UNICODETEXT})
      EXPECT_TRUE(IsClipboardFormatAvailable(format));
    EXPECT_FALSE(IsClipboardFormatAvailable(CF_DIB));
    EXPECT_EQ(driver::ReadClipboard(CF_TEXT), c.narrow.empty() ? c.given : c.narrow);
    EXPECT_EQ(driver::ReadClipboard(CF_UNICODETEXT), c.wide.empty() ? c.given : c.wide);
  }
}

TEST_F(Clipboard, MakesPictureFormatsFromEachOther) {
  const Picture picture{2, 1, {0xFF102030, 0xFF405060}};
  ASSERT_TRUE(OpenClipboard(nullptr));
  const Handle bitmap = CreateBitmapFromPicture(picture);
  ASSERT_EQ(SetClipboardData(CF_BITMAP, bitmap), bitmap);
  EXPECT_EQ(ReadPicture(driver::ReadClipboard(CF_DIB)).pixels, picture.pixels);
  EmptyClipboard();
  BitmapInfo info;
  EXPECT_FALSE(GetObjectW(bitmap, info));
  SetClipboardData(CF_DIB, Block(WriteDib(picture)));
  EXPECT_EQ(GetBitmapPicture(GetClipboardData(CF_BITMAP)).pixels, picture.pixels);
  SetClipboardData(CF_DIB, Block({1, 2, 3}));
  EXPECT_EQ(GetClipboardData(CF_BITMAP), nullptr);
}

TEST_F(Clipboard, OwnsItsBlocksUntilItIsEmptied) {
  ASSERT_TRUE(OpenClipboard(nullptr));
  const Handle first = Block({'1', 0});
  ASSERT_EQ(SetClipboardData(CF_TEXT, first), first);
  EXPECT_EQ(GlobalFree(first), first);
  const Handle made = GetClipboardData(CF_UNICODETEXT);
  SetClipboardData(CF_TEXT, Block({'2', 0}));
  EXPECT_EQ(driver::ReadClipboard(CF_UNICODETEXT), (Bytes{'2', 0, 0, 0}));
  EXPECT_EQ(GlobalSize(first) + GlobalSize(made), 6u);
  EmptyClipboard();
  EXPECT_EQ(GlobalSize(first) + GlobalSize(made), 0u);
  EXPECT_FALSE(IsClipboardFormatAvailable(CF_TEXT));
  EXPECT_EQ(SetClipboardData(CF_TEXT, first), nullptr);
}

TEST_F(Clipboard, FailuresLeaveNothingOpenOrAllocated) {
  for (Operation operation : {Operation::kOpenClipboard, Operation::kSetClipboardData,
                              Operation::kGlobalMemory, Operation::kLockGlobal}) {
    PlanFailure({.operation = operation, .fail = 1});
    EXPECT_FALSE(PutClipboardText(nullptr, u"lost"));
    EXPECT_FALSE(CloseClipboard());
  }
}

TEST_F(Clipboard, ExchangesTextsWithTheHost) {
  EXPECT_FALSE(TakeTextForHost());
  PutClipboardText(nullptr, u"é\r\nb");
  EXPECT_EQ(TakeTextForHost(), "é\nb");
  EXPECT_FALSE(TakeTextForHost());

  driver::SetClipboard(CF_DIB, Bytes{1});
  OfferHostText("é\nb");  // the desktop's own text, which comes back from the host
  EXPECT_TRUE(IsClipboardFormatAvailable(CF_DIB));

  ASSERT_TRUE(OpenClipboard(nullptr));
  OfferHostText("x\ny\r\n");
  EXPECT_TRUE(IsClipboardFormatAvailable(CF_DIB));  // the format stays while somebody reads it
  CloseClipboard();
  EXPECT_EQ(GetClipboardText(nullptr), u"x\r\ny\r\n");
  EXPECT_FALSE(IsClipboardFormatAvailable(CF_DIB));
  EXPECT_FALSE(TakeTextForHost());
}

}  // namespace
