#include "siblings/controls.h"

#include "platform/desktop/dialogs/dialog.h"
#include "platform/modules.h"
#include "platform/text.h"
#include "tests/support/control_parent.h"
#include "tests/support/data_instance.h"
#include "tests/support/picture.h"
#include "zqkrnl/act.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/mod.h"

namespace siblings {
namespace {

using namespace platform;
using namespace platform::driver;

class ControlsModule : public ControlParent {
  DataInstance instance_;
};

TEST_F(ControlsModule, ItsComboBoxTakesAFontAndATabStop) {
  const Handle font = CreateFontW(20, 0, 0, 0, 0, false, false, false, 0, 0, 0, 0, 0, u"Arial");
  const Handle combo = CreateWindowExW(0, u"ZQCOMBOBOX", u"", WS_CHILD | WS_VISIBLE | CBS_DROPDOWN, 0, 0, 200,
                                       100, parent, kId, nullptr, font);
  Rect place;
  GetWindowRect(combo, place);
  EXPECT_EQ(place.Height(), 28);
  EXPECT_EQ(SendDlgItemMessageW(combo, 1001, WM_GETFONT, 0, 0), AsNumber(font));
  const int32_t stop = 30;
  const Handle list = GetDlgItem(combo, 1000);
  Send(combo, CB_ADDSTRING, 0, u"A\tant");
  Send(combo, 2024, 1, &stop);
  Send(combo, CB_SHOWDROPDOWN, true);
  EXPECT_EQ(DrawnTexts(list), (decltype(DrawnTexts(list)){{u"A", 4}, {u"ant", 64}}));
  DeleteObject(font);

  for (const auto& [name, is_visible] : {std::pair(u"ZQCOMBOBOX", false), {u"ZQCOMBO", true}}) {
    EXPECT_EQ(IsWindowVisible(CreateWindowExW(0, name, u"", WS_CHILD | CBS_DROPDOWNLIST, 0, 0, 99, 99, parent,
                                              1, nullptr, nullptr)),
              is_visible);
  }
}

TEST_F(ControlsModule, AProgressBarShowsItsShareAtOnce) {
  const Handle bar = Add(u"ZQPROGRESS", 0, {0, 0, 102, 12});
  Send(bar, 2025, 5);
  EXPECT_EQ(PixelOf(bar, {1, 5}), GetSysColor(COLOR_WINDOW));
  Send(bar, 2024, 0, 16);
  Send(bar, 2025, 4);
  EXPECT_EQ(PixelOf(bar, {25, 5}), GetSysColor(COLOR_HIGHLIGHT));
  EXPECT_EQ(PixelOf(bar, {26, 5}), GetSysColor(COLOR_WINDOW));
  Send(bar, 2025, 17);
  EXPECT_EQ(PixelOf(bar, {100, 5}), GetSysColor(COLOR_HIGHLIGHT));
  Send(bar, 2025, -1);
  EXPECT_EQ(PixelOf(bar, {1, 5}), GetSysColor(COLOR_WINDOW));
}

class Tips : public ControlsModule {
 protected:
  Tips() {
    _ModuleS* module =
        ModCreateModuleH(u"SHOP", nullptr, u"TIPS", kModulePrivate, nullptr, kNewModuleId, nullptr);
    ActAddActionF(module, 0, u"SAVE", kActCategoryGeneral, 1, u"Save", u"", u"", u"", 0, nullptr);
    ActAddActionF(module, 0, u"PRINT", kActCategoryGeneral, 2, u"Print", u"", u"", u"", 0, nullptr);
    for (Handle button : {save, print, mute}) CtlrAddButtonV(button, parent);
  }
  static void PointAt(Handle button) {
    MoveMouse(button, {5, 5});
    CtlrPointerMovedV(button, GetDlgCtrlID(button), 5, 5);
  }
  static std::u16string TipAfter(Handle button, uint32_t milliseconds = 500) {
    PointAt(button);
    AdvanceClock(milliseconds);
    const Handle tip = Find({.window_class = u"ZQTIP"});
    return IsWindowVisible(tip) ? WindowText(tip) : u"";
  }
  const Handle save = Add(u"BUTTON", 0, {0, 0, 30, 30}, 1), print = Add(u"BUTTON", 0, {30, 0, 60, 30}, 2),
               mute = Add(u"BUTTON", 0, {60, 0, 90, 30}, 3), unknown = Add(u"BUTTON", 0, {90, 0, 120, 30}, 1);
};

TEST_F(Tips, ComeAfterHalfASecondOverAKnownButtonAndLeaveTheFocusAlone) {
  EXPECT_EQ(TipAfter(save), u"") << "not enabled yet";
  CtlrEnableTooltipsV();
  EXPECT_EQ(TipAfter(save, 499), u"");
  EXPECT_EQ(TipAfter(save, 1), u"Save");
  EXPECT_TRUE(IsWindowVisible(Find({.window_class = u"ZQTIP"})));
  EXPECT_EQ(GetFocus(), parent);
  EXPECT_EQ(TipAfter(print, 0), u"");
  EXPECT_EQ(TipAfter(print), u"Print");
  EXPECT_EQ(TipAfter(mute), u"");
  EXPECT_EQ(TipAfter(unknown), u"");
}

TEST_F(Tips, ComeOnceForEachVisitAndForSomeSeconds) {
  CtlrEnableTooltipsV();
  ASSERT_EQ(TipAfter(save), u"Save");
  CtlrHideTipV(nullptr);  // as a click does
  EXPECT_EQ(TipAfter(save), u"");
  EXPECT_EQ(TipAfter(print), u"Print");
  EXPECT_EQ(TipAfter(print, 6000), u"");
}

TEST_F(Tips, GoWithoutLeavingAWindow) {
  CtlrEnableTooltipsV();
  const std::function<void()> ways[] = {
      [] { CtlrHideTipV(nullptr); },  [&] { MoveMouse(parent, {200, 200}); },
      [] { HoldButton(VK_MBUTTON); }, [&] { CtlrDelButtonV(save); },
      [] { CtlrCleanUpTaskV(0); },    [&] { DestroyWindow(save); }};
  for (const auto& leave : ways) {
    CtlrInitTaskF(MisGetCurDataInstIdU());
    CtlrEnableTooltipsV();
    CtlrAddButtonV(save, parent);
    ASSERT_EQ(TipAfter(save), u"Save");
    leave();
    AdvanceClock(100);
    EXPECT_FALSE(IsWindowVisible(Find({.window_class = u"ZQTIP"})));
    ReleaseButton(VK_MBUTTON);
    MoveMouse(parent, {200, 200});
    AdvanceClock(100);
    EXPECT_EQ(Find({.window_class = u"ZQTIP"}), nullptr);
  }
}

TEST_F(ControlsModule, DrawsPictureButtons) {
  constexpr uint32_t kRed = 0xFFFF0000, kFace = 0xFFC0C0C0;
  const Handle bitmap = CreateBitmapFromPicture({2, 2, {kFace, kFace, kFace, kRed}}), context = GetDC(parent);
  const auto draw = [&](uint32_t style, Point place) {
    EXPECT_EQ(CtlrDrawButtonF(context, {10, 10, 30, 30}, bitmap, 2, 2, 0, style), kSuccess);
    return PixelOf(parent, place);
  };
  EXPECT_EQ(draw(2, {20, 20}), RGB(255, 0, 0));
  EXPECT_EQ(draw(3, {21, 21}), RGB(255, 0, 0));
  const uint32_t grey = draw(4, {20, 20});
  EXPECT_NEAR(grey & 0xFF, grey >> 16, 16) << "no red is left";
  EXPECT_LT(grey, PixelOf(parent, {19, 19}));
  EXPECT_EQ(PixelOf(parent, {19, 19}), PixelOf(parent, {13, 13})) << "the picture's ground is the button's";
  EXPECT_GT(draw(11, {13, 13}), draw(3, {13, 13}));
  EXPECT_EQ(CtlrDrawButtonF(context, {10, 10, 30, 30}, nullptr, 2, 2, 0, 2), kBadParameter);
  ReleaseDC(parent, context);
  DeleteObject(bitmap);
}

TEST_F(Tips, ProgressBarsAndPictureButtonsKeepTheirLook) {
  SetMonitors({{{0, 0, 300, 120}, {0, 0, 300, 120}, true}});
  const Handle bar = Add(u"ZQPROGRESS", WS_BORDER, {10, 90, 290, 108});
  Send(bar, kCtlrSetSteps, 0, 16);
  Send(bar, kCtlrSetPosition, 5);
  CtlrEnableTooltipsV();
  TipAfter(print);
  Picture picture{16, 16, std::vector<uint32_t>(256, 0xFFC0C0C0)};
  for (int32_t at = 0; at < 144; ++at)
    picture.pixels[(2 + at / 12) * 16 + 2 + at % 12] = at < 48 ? 0xFF000080 : 0xFFFFD040;
  const Handle bitmap = CreateBitmapFromPicture(picture), context = GetDC(parent);
  FillRect(context, {0, 0, 300, 120}, GetSysColorBrush(COLOR_BTNFACE));
  for (int32_t left = 100; uint32_t style : {kCtlrNormal, kCtlrPushed, kCtlrDisabled, kCtlrMarked}) {
    left += 38;
    CtlrDrawButtonF(context, {left, 10, left + 30, 40}, bitmap, 16, 16, 0, style);
  }
  ReleaseDC(parent, context);
  DeleteObject(bitmap);
  ExpectPicture(nullptr, 3347663015);
}

TEST_F(ControlsModule, PropertyRowsGiveEachKindOfValueCutToItsBuffer) {
  struct Object {
    const char16_t *text = u"pointed at", *no_text = nullptr;
    Bcd *decimal = BcdCreateBcdH(u"-12.5", 10, 2), *no_decimal = nullptr, *null = BcdCreateBcdH(u"", 10, 2);
    uint32_t number = 4'000'000'000;
    char16_t inside[8] = u"inside";
  } object;
  const CtlrPropertyRow::Decode decode = [](uint32_t selector, void* of, char16_t* buffer, uint32_t size) {
    FormatText(buffer, size, u"%u %s", selector, static_cast<Object*>(of)->inside);
  };
  uint32_t label = 1;
  while (!FindString(nullptr, label + 10000)) ASSERT_LT(++label, 10000u);
  const std::u16string expected_name = FindString(nullptr, label + 10000);
  const std::pair<CtlrPropertyRow, std::u16string> cases[] = {
      {{label, offsetof(Object, text), 1}, u"pointed at"},
      {{label, offsetof(Object, no_text), 1}, u""},
      {{label, offsetof(Object, number), 3}, u"4000000000"},
      {{label, offsetof(Object, inside), 6}, u"inside"},
      {{label, offsetof(Object, decimal), 7}, u"-12.5"},
      {{label, offsetof(Object, no_decimal), 7}, u""},
      {{label, offsetof(Object, null), 7}, u""},
      {{label, 5000, 99, 0, decode}, u"5000 inside"}};
  for (const auto& [row, expected] : cases) {
    for (uint32_t size : {1, 4, 40}) {
      std::vector<char16_t> name(size, u'?'), value(size, u'?');
      EXPECT_EQ(CtlrGetPropInfoF(0, &object, row, name.data(), size, value.data(), size), kSuccess);
      EXPECT_EQ(name.data(), expected_name.substr(0, size - 1));
      EXPECT_EQ(value.data(), expected.substr(0, size - 1));
    }
  }
  BcdDeleteBcdF(object.decimal);
  BcdDeleteBcdF(object.null);
}

}  // namespace
}  // namespace siblings
