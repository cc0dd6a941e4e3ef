#include "siblings/editor.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "siblings/forms.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/picture.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace siblings;
namespace step = driver::step;
using Told = std::vector<std::tuple<uint32_t, uint64_t, int64_t>>;

class Editors : public testing::Test {
 public:
  Editors() {
    UseFixedMetrics(true);
    SetClock({}, 0);
    EdwInitV(nullptr);
    main_ = CreateTestWindow({.place = {0, 0, 400, 300}},
                             [this](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
                               if (message > kEdwDrawsLine || message == WM_COMMAND)
                                 told_.emplace_back(message, wparam, lparam);
                               if (message == WM_KEYDOWN || message == WM_CHAR)
                                 told_.emplace_back(message, wparam, 0);
                               if (on_message_) on_message_(window, message, wparam, lparam);
                               return DefWindowProcW(window, message, wparam, lparam);
                             });
  }
  ~Editors() override {
    EXPECT_EQ(driver::Complaints(), std::vector<std::string>());
    EXPECT_EQ(driver::StepsLeft() + driver::Unanswered().size(), 0u);
    EndWindowTest();
  }

 protected:
  // Makes an editor that is ten characters wide and four lines high. "|" in the text stands for the caret,
  // brackets for the selection.
  void Create(std::u16string text, const char16_t* window_class = kEdwWindowClass) {
    const size_t start = std::min(text.find_first_of(u"|["), text.size());
    text.erase(start, 1);
    const size_t end = text.find(u']');
    if (end != text.npos) text.erase(end, 1);
    DestroyWindow(edit_);
    edit_ = CreateWindowExW(0, window_class, text.c_str(), WS_CHILD | WS_VISIBLE, 0, 0, 94, 64, main_, 1,
                            nullptr, text.data());
    Send(EM_SETSEL, start, static_cast<int64_t>(end == text.npos ? start : end));
    SetFocus(edit_);
  }
  int64_t Send(uint32_t message, uint64_t wparam = 0, int64_t lparam = 0) {
    return SendMessageW(edit_, message, wparam, lparam);
  }
  std::string State() {
    driver::Pump();
    std::u16string text = WindowText(edit_);
    const int64_t selection = Send(EM_GETSEL);
    const size_t start = LowWord(selection), end = HighWord(selection);
    return Utf8(start == end ? text.insert(start, u"|") : text.insert(end, u"]").insert(start, u"["));
  }
  std::string After(uint32_t command) {
    Send(WM_COMMAND, command);
    return State();
  }

  Handle main_, edit_ = nullptr;
  Told told_;
  std::function<void(Handle, uint32_t, uint64_t, int64_t)> on_message_;
};

TEST_F(Editors, EndLinesWithCrButNotOnTheClipboard) {
  Create(u"|a\r\nb\nc\r\r\n");
  EXPECT_EQ(State(), "|a\rb\rc\r\r");
  EXPECT_FALSE(Send(EM_GETMODIFY));
  Send(EM_SETSEL, 0, 3);
  EXPECT_EQ(After(kEdwCut), "|\rc\r\r");
  EXPECT_EQ(driver::ClipboardText(), u"a\r\nb");
  EXPECT_EQ(After(kEdwPaste), "a\rb|\rc\r\r");
  EXPECT_TRUE(Send(EM_GETMODIFY));
}

TEST_F(Editors, CarryOutCommandsUnlessReadOnlyAndUndoThem) {
  const struct {
    const char16_t* before;
    uint32_t command;
    const char* after;
  } cases[] = {
      {u"one\rt|wo\rsix", kEdwDeleteLine, "one\r|six"},
      {u"one\rt|wo", kEdwDeleteLine, "one|"},
      {u"o|ne", kEdwDeleteLine, "|"},
      {u"o|ne\rtwo", kEdwDeleteToLineEnd, "o|\rtwo"},
      {u"o|ne\rtwo", kEdwJoinLines, "one|two"},
      {u"one\rt|wo", kEdwJoinLines, "one\rt|wo"},
      {u"o|ne\rtwo", kEdwDuplicateLine, "one\ro|ne\rtwo"},
      {u"é[té\rt]wo", kEdwUpperCase, "é[TÉ\rT]wo"},
      {u"ONE T|WO", kEdwLowerCase, "ONE t|wo"},
      {u"a\r|b", kEdwTextBegin, "|a\rb"},
      {u"|a\rb", kEdwTextEnd, "a\rb|"},
      {u"o|ne, two", kEdwNextWord, "one|, two"},
      {u"one\r|two", kEdwPreviousWord, "|one\rtwo"},
      {u"o|ne", 171, "o|ne"},
  };
  for (const auto& c : cases) {
    Create(c.before);
    const std::u16string text = WindowText(edit_);
    EXPECT_EQ(After(c.command), c.after);
    EXPECT_EQ(Send(EM_GETMODIFY), WindowText(edit_) != text) << c.after;
    Send(WM_UNDO);
    EXPECT_EQ(WindowText(edit_), text);
    Create(c.before);
    Send(EM_SETREADONLY, 1);
    After(c.command);
    EXPECT_EQ(WindowText(edit_), text);
  }
}

TEST_F(Editors, UndoStepByStep) {
  Create(u"");
  driver::TypeText(u"one\rtwo\b");
  for (const char* state : {"one\rtw[o]", "one\r|", "one|", "|", "|"}) {
    driver::PressKey('Z', {VK_CONTROL});
    EXPECT_EQ(State(), state);
  }
}

TEST_F(Editors, BeepAtTheLimitAndNeverCutWhatIsThere) {
  Create(u"abcd|");
  Send(EM_LIMITTEXT, 2);
  driver::TypeText(u"x");
  EXPECT_EQ(State(), "abcd|");
  Send(EM_LIMITTEXT, 6);
  EXPECT_EQ(After(kEdwDuplicateLine), "abcd|");
  driver::SetClipboardText(u"\r\n123");
  EXPECT_EQ(After(kEdwPaste), "abcd\r1|");
  EXPECT_EQ(driver::Beeps(0), 3u);
}

TEST_F(Editors, TellTheirModesAndPassKeysOn) {
  Create(u"|ab\rc");
  EXPECT_EQ(std::exchange(told_, {}), (Told{{4102, 0, 1}, {4112, 0, 0}, {4116, 0, 0}}));
  SetFocus(main_);
  SetFocus(edit_);
  Send(kEdwSetWrap, 1);
  Send(WM_COMMAND, kEdwBlockSelection);
  Send(kEdwBindKey, kKeyF1, 190);
  for (uint32_t key : {VK_INSERT, VK_F1, VK_F4, VK_RIGHT}) driver::PressKey(key);
  driver::Pump();
  EXPECT_EQ(told_,
            (Told{{4116, 0, 1}, {4112, 1, 0}, {4102, 0, 0}, {WM_COMMAND, 190, 0}, {WM_KEYDOWN, VK_F4, 0}}));
  driver::TypeText(u"123");
  EXPECT_EQ(State(), "a123|\rc");
}

TEST_F(Editors, SelectBlocks) {
  Create(u"a[bcd\re\rfgh]i");
  Send(WM_COMMAND, kEdwBlockSelection);
  EXPECT_EQ(After(kEdwUpperCase), "a[BCd\re\rfGH]i");
  EXPECT_EQ(After(kEdwCut), "a|d\re\rfi");
  EXPECT_EQ(driver::ClipboardText(), u"BC\r\n\r\nGH");
}

TEST_F(Editors, MarksStayWithTheirLines) {
  Create(u"a\r|b\rc\rd");
  After(kEdwToggleMark);
  After(kEdwTextEnd);
  After(kEdwToggleMark);
  After(kEdwTextBegin);
  driver::TypeText(u"new\r");
  driver::Pump();
  EXPECT_EQ(After(kEdwNextMark), "new\ra\r|b\rc\rd");
  EXPECT_EQ(After(kEdwPreviousMark), "new\ra\rb\rc\r|d");
  EXPECT_EQ(After(kEdwNextMark), "new\ra\r|b\rc\rd");
  Send(EM_SETSEL, 0, -1);
  After(kEdwUpperCase);
  EXPECT_EQ(After(kEdwPreviousMark), "NEW\rA\r|B\rC\rD");
  After(kEdwDeleteLine);
  After(kEdwTextBegin);
  EXPECT_EQ(After(kEdwNextMark), "NEW\rA\rC\r|D");
  EXPECT_EQ(driver::PixelOf(edit_, {4, 56}), GetSysColor(COLOR_HIGHLIGHT));
  After(kEdwToggleMark);
  EXPECT_EQ(driver::PixelOf(edit_, {4, 56}), GetSysColor(COLOR_WINDOW));
  After(kEdwNextMark);
  EXPECT_EQ(driver::Beeps(0), 1u);
}

TEST_F(Editors, CenterTheCaretsLine) {
  Create(u"0\r1\r2\r3\r4\r|5\r6\r7\r8");
  After(kEdwCenterLine);
  EXPECT_EQ(Send(EM_GETFIRSTVISIBLELINE), 3);
}

TEST_F(Editors, FindWithTheKeyboardAlone) {
  Create(u"Été |ÉTÉ été");
  // Enter does nothing before there is a text.
  driver::QueueSteps({step::Key(VK_RETURN), step::Type(u"été\r")});
  EXPECT_EQ(After(kEdwFindAgain), "Été [ÉTÉ] été");
  EXPECT_EQ(GetFocus(), edit_);
  EXPECT_EQ(After(kEdwFindAgain), "Été ÉTÉ [été]");
  EXPECT_EQ(After(kEdwFindAgain), "[Été] ÉTÉ été");
  // The user leaves the proposed text, which is the selection, and chooses "match case".
  driver::QueueSteps({step::Type(u"\t \r")});
  EXPECT_EQ(After(kEdwFind), "[Été] ÉTÉ été");
  driver::QueueSteps({step::Type(u"x\x1B"), step::Type(u"x\r")});
  After(kEdwFind);
  EXPECT_EQ(driver::Beeps(0), 1u);
  EXPECT_EQ(After(kEdwFind), "[Été] ÉTÉ été");
  EXPECT_EQ(driver::Beeps(0), 2u);
}

TEST_F(Editors, ReplaceEverywhereOrNowhere) {
  Create(u"a b\rA a|.");
  Send(EM_LIMITTEXT, 11);
  driver::QueueSteps({step::Type(u"a\taaa\r"), step::SetText(kEdwReplacementId, u"aa"), step::Press(IDOK)});
  EXPECT_EQ(After(kEdwReplace), "a b\rA a|.");
  EXPECT_EQ(After(kEdwReplace), "aa b\raa aa|.");
  Send(WM_UNDO);
  EXPECT_EQ(WindowText(edit_), u"a b\rA a.");
}

TEST_F(Editors, TakeTheFontThatTheUserChooses) {
  SetScreenTraits({.fonts = {{{.face = u"Alpha"}}, {{.face = u"Beta"}}}});
  Create(u"text");
  driver::QueueSteps({step::SelectRow(kEdwFacesId, 1), step::SetText(kEdwPointsId, u"900"), step::Press(IDOK),
                      step::Type(u"18\r")});
  After(kEdwFont);
  const Handle font = AsHandle(Send(WM_GETFONT));
  LogFont description;
  ASSERT_TRUE(GetObjectW(font, description));
  EXPECT_EQ(std::u16string(description.face), u"Beta");
  EXPECT_EQ(description.height, -24);
  DestroyWindow(edit_);
  EXPECT_FALSE(GetObjectW(font, description));
}

TEST_F(Editors, PanesAreColoredByTheirParentLineByLineAsShown) {
  on_message_ = [&](Handle, uint32_t message, uint64_t row, int64_t lparam) {
    if (message != kEdwDrawsLine) return;
    const auto& line = *reinterpret_cast<EdwLine*>(lparam);
    EXPECT_EQ(line.pane, edit_);
    if (row == 1) line.attributes[line.length - 1] = 4;
  };
  Create(u"|one two three\rx", kEdwPaneClass);
  EXPECT_EQ(Send(kEdwGetPlace, 9), MakeLong(9, 0));
  Send(kEdwSetWrap, 1);
  EXPECT_EQ(Send(kEdwGetPlace, 9), MakeLong(1, 1));
  EXPECT_EQ(Send(kEdwGetPlace, 99), MakeLong(1, 2));
  Send(kEdwSetTextColor, 4, 0xFFFFFF);
  Send(kEdwSetBackColor, 4, 255);
  RecordDrawing(true);
  driver::Pump();
  std::vector<DrawingCall> marked = DrawingCalls(edit_);
  std::erase_if(marked,
                [](const auto& call) { return call.kind != DrawingCall::kText || call.color != 0xFFFFFF; });
  ASSERT_EQ(marked.size(), 1u);
  EXPECT_EQ(marked[0].place, (Rect{36, 16, 44, 32}));
  EXPECT_EQ(driver::PixelOf(edit_, {36, 16}), 255u);
}

TEST_F(Editors, AreNotMadeWithoutMemory) {
  for (const char16_t* name : {kEdwPaneClass, kEdwWindowClass}) {
    const auto make = [&] {
      return CreateWindowExW(0, name, u"", WS_POPUP, 0, 0, 99, 99, nullptr, 0, nullptr, nullptr);
    };
    PlanFailure({.operation = Operation::kMalloc, .fail = 1});
    EXPECT_EQ(make(), nullptr);
    EXPECT_TRUE(DestroyWindow(make()));
  }
}

TEST_F(Editors, LookRight) {
  Create(u"a[ wrapped line\r\r\tx]y");
  Send(kEdwSetWrap, 1);
  Send(EM_SETSEL, 18, 1);
  After(kEdwToggleMark);
  ExpectPicture(edit_, 2308356980);
  driver::QueueSteps(
      {[](const driver::ModalInfo& info) { ExpectPicture(info.window, 134323935); }, step::Close()});
  After(kEdwReplace);
}

TEST_F(Editors, BearBeingDestroyedOrRewrittenInEveryCallback) {
  for (const char16_t* window_class : {kEdwPaneClass, kEdwWindowClass}) {
    for (bool destroys : {true, false}) {
      for (int calls = 0, fatal = 1; calls >= fatal - 1; ++fatal) {
        calls = 0;
        const auto strike = [&] {
          if (++calls == fatal) destroys ? DestroyWindow(edit_) : SetWindowTextW(edit_, u"");
        };
        on_message_ = [&](Handle, uint32_t, uint64_t, int64_t) { strike(); };
        driver::SetModalHook([&](const driver::ModalInfo&) {
          strike();
          driver::QueueSteps({step::Type(u"o\r")});
        });
        Create(u"one\rt[wo\rs]ix", window_class);
        driver::Pump();
        for (uint32_t command : {kEdwFind, kEdwWordWrap, kEdwReplace, kEdwFont, kEdwUpperCase}) {
          Send(WM_COMMAND, command);
          driver::PressKey(VK_ESCAPE);
          driver::Pump();
        }
        on_message_ = nullptr;
      }
    }
  }
}

}  // namespace
