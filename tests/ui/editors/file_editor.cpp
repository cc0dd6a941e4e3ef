// Editor windows over text files, worked by keys and mouse.
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "siblings/forms.h"
#include "tests/ui/screens/with_screens.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;
using namespace platform::driver;
using namespace siblings;
using testing::ElementsAre;
using testing::HasSubstr;

class FileEditor : public WithScreens {
 protected:
  FileEditor() {
    char name[] = "/tmp/drive-XXXXXX";
    folder_ = std::filesystem::canonical(mkdtemp(name));
    SetDrive(u'D', folder_.string());
  }
  ~FileEditor() override { std::filesystem::remove_all(folder_); }

  void Open(const std::string& content, uint32_t width = 20) {
    std::ofstream(folder_ / "data.txt", std::ios::binary) << content;
    ASSERT_EQ(VswCreateVsFileEdtF(u"D:\\data.txt", window_, u"Data", width, 5, 20, &editor_), kSuccess);
    edit_ = VswGetVsEdtWndH(editor_);
    screen_ = VswGetVsEdtVsH(editor_);
  }
  void Close(int32_t answer = IDOK) {
    Pump();
    QueueSteps({step::Press(answer)});
    EXPECT_EQ(VswDelVsEdtF(editor_), kSuccess);
    EXPECT_EQ(VsValidVsHndH(screen_), nullptr);
  }
  void Key(uint32_t code) {
    VswProcessVsEdtKeyF(editor_, code);
    Pump();
  }
  std::string Read(const char* name = "data.txt") {
    std::ifstream file(folder_ / name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }
  static std::string Joined(std::vector<std::string> lines) {
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    std::string text;
    for (const std::string& line : lines) text += line + "\r\n";
    return text;
  }
  static std::vector<std::string> NumberedLines(int count) {
    std::vector<std::string> lines;
    for (int i = 1; i <= count; ++i) lines.push_back(i % 3 == 2 ? "" : std::to_string(i));
    return lines;
  }

  std::filesystem::path folder_;
  _VsEdtS* editor_ = nullptr;
  _VsScrnS* screen_ = nullptr;
  Handle edit_ = nullptr;
};

TEST_F(FileEditor, SavesWhatWasTypedInAnyScriptAndKeepsABackup) {
  const std::string old_text = "\xEF\xBB\xBF" + Joined(NumberedLines(1000));
  Open(old_text);
  TypeText(u"ŁБא漢😀😀");
  PressKey(VK_BACK);
  Close();
  EXPECT_EQ(Read(), "\xEF\xBB\xBFŁБא漢😀" + old_text.substr(3));
  EXPECT_EQ(Read("data.BAK"), old_text);
}

TEST_F(FileEditor, SavesALineThatNobodyHasChangedByteForByte) {
  const std::string numbers = Joined(NumberedLines(40)), long_line(600, 'x');
  const std::pair<std::string, std::string> cases[] = {
      {"a\tb \t\r\n\r\n", ""},
      {"a\nb\r\nc\nno end", ""},
      {"caf\xC3\xA9 \xE9\r\n\xE9 na\xC3\xAF\r\n", ""},
      {"\xE9\r\n" + numbers + "caf\xC3\xA9 na\xC3\xAF\r\n", ""},
      {numbers + "\t\t\tx\r\n\r\n", "doesn't show in full"},
      {numbers + long_line + "\r\n" + long_line + "\r\nb\r\n", "doesn't show in full"}};
  for (const auto& [content, warning] : cases) {
    SCOPED_TRACE(content.substr(0, 20));
    Open("first\n" + content);
    EXPECT_EQ(boxes_.TakeTexts().size(), size_t{!warning.empty()}) << "before anybody types";
    Key(kKeyEnd);
    TypeText(u"é");
    Pump();
    Key(kKeyEnter);
    TypeText(u"new");
    Close();
    const bool is_utf8 = content.find("\xC3") != content.npos;
    EXPECT_EQ(Read(), std::string("first") + (is_utf8 ? "é" : "\xE9") + "\nnew\n" + content);
  }
}

TEST_F(FileEditor, AsksAlsoWhenTheHostQuitsWithItsMainWindow) {
  DestroyWindow(window_);
  window_ = CreateTestWindow({.place = {0, 0, 700, 500}},
                             [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
                               if (message == WM_DESTROY) PostQuitMessage(7);
                               return DefWindowProcW(window, message, wparam, lparam);
                             });
  Open("old\n");
  TypeText(u"new ");
  Pump();
  QueueSteps({step::Press(IDOK)});
  DestroyWindow(window_);
  EXPECT_EQ(Read(), "new old\n");
  Message message;
  ASSERT_TRUE(PeekMessageW(message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  EXPECT_EQ(message.wparam, 7u);
}

// A text that can't be saved is kept in a new file beside the old one, or elsewhere if there is no room.
TEST_F(FileEditor, LosesNoTextThatCannotBeSaved) {
  const std::string long_line(21, 'x');
  const struct {
    std::string content;
    const char16_t* typed;
    bool is_disk_full;
    std::string kept;
  } cases[] = {{long_line + "\r\n", u"\by", false, "y" + long_line.substr(2) + "\r\n"},
               {"\xE9\r\n", u"Б", false, "\xEF\xBB\xBFБé\r\n"},
               {"a\nb\t\n", u"y", true, "ya\nb\t\n"}};
  for (const auto& one : cases) {
    Open(one.content);
    boxes_.Take();
    if (one.typed[0] == u'\b') PressKey(VK_DELETE);
    TypeText(one.typed + (one.typed[0] == u'\b'));
    if (one.is_disk_full) PlanFailure({.operation = Operation::kFolder, .name_part = u"D:"});
    Close();
    ClearFailurePlan();
    EXPECT_EQ(Read(), one.content);
    const std::vector<std::string> told = boxes_.TakeTexts();
    ASSERT_THAT(told, ElementsAre(HasSubstr("Unable to save")));
    const size_t name = told[0].rfind(" '") + 2;
    const std::filesystem::path path = told[0].substr(name, told[0].rfind("'") - name);
    EXPECT_EQ(path.parent_path() == folder_, !one.is_disk_full);
    std::ifstream kept(path, std::ios::binary);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(kept), {}), one.kept);
    std::filesystem::remove(path);
  }
}

TEST_F(FileEditor, AsksAboutAFileThatAnotherProgramHasRewrittenMeanwhile) {
  const std::string others = "rewritten\n";
  for (auto [lines, answer] : {std::pair{3000, 0}, {3, kAnswerNo}, {3, kAnswerYes}}) {
    SCOPED_TRACE(answer);
    const std::string content = Joined(NumberedLines(lines));
    Open(content);
    std::ofstream(folder_ / "data.txt", std::ios::binary) << others;
    TypeText(u"y");
    boxes_.Answer({answer});
    Close();
    EXPECT_EQ(Read(), answer == kAnswerYes ? "y1\n\n3\n" : others);
    EXPECT_EQ(Read("data.BAK"), answer == kAnswerYes ? others : "");
    EXPECT_EQ(Read("data (1).txt").substr(0, 2), answer == kAnswerYes ? "" : "y1");
    EXPECT_EQ(boxes_.TakeTexts().size(), answer == kAnswerNo ? 2u : 1u);
    std::filesystem::remove(folder_ / "data (1).txt");
  }
}

TEST_F(FileEditor, KeepsUtf8WithoutAMarkAndTakesItWhereAnsiWillNotDo) {
  const std::string numbers = Joined(NumberedLines(100));
  for (const auto& [content, typed, saved] :
       {std::tuple{numbers + "caf\xC3\xA9\r\n", u"é", "é" + numbers + "café\r\n"},
        {numbers + "caf\xE9\r\n", u"é", "\xE9" + numbers + "caf\xE9\r\n"},
        {numbers, u"é", "\xE9" + numbers},
        {numbers, u"éŁ", "éŁ" + numbers}}) {
    Open(content);
    TypeText(typed);
    Close();
    EXPECT_EQ(Read(), saved);
  }
}

TEST_F(FileEditor, TheKeysOfTheClipboardWorkAndCopyFromAViewerToo) {
  Open("one two\r\n");
  for (const auto& [with, cut, paste] :
       {std::tuple{VK_CONTROL, uint32_t{'X'}, uint32_t{'V'}}, {VK_SHIFT, VK_DELETE, VK_INSERT}}) {
    PressKey(VK_HOME);
    for (int i = 0; i < 3; ++i) PressKey(VK_RIGHT, {VK_SHIFT});
    PressKey(cut, {with});
    PressKey(VK_END);
    PressKey(paste, {with});
    Pump();
  }
  EXPECT_EQ(TextOf(screen_), "oone tw|");
  Close(IDCANCEL);

  ASSERT_EQ(VswCreateVsFileViewerF(u"D:\\data.txt", window_, u"Data", 20, 5, 20, &editor_), kSuccess);
  Handle viewer = VswGetVsEdtWndH(editor_);
  Point end;
  VsCnvChrPosToPixF(VswGetVsEdtVsH(editor_), 3, 0, &end.x, &end.y);
  MoveMouse(viewer, {0, end.y});
  HoldButton();
  MoveMouse(viewer, end);
  ReleaseButton();
  PressKey('X', {VK_CONTROL});
  PressKey('C', {VK_CONTROL});
  Pump();
  EXPECT_EQ(ClipboardText(), u"one");
  PressKey(VK_F4, {VK_CONTROL});
  Pump();
  EXPECT_FALSE(IsWindow(viewer));
  ASSERT_EQ(VswCreateVsFileViewerF(u"D:\\data.txt", window_, u"Data", 20, 5, 20, &editor_), kSuccess);
  viewer = VswGetVsEdtWndH(editor_);
  PressKey(VK_ESCAPE);
  Pump();
  EXPECT_FALSE(IsWindow(viewer));
}

TEST_F(FileEditor, AWindowToReadInShowsAsMuchAsItHasRoomFor) {
  std::ofstream(folder_ / "data.txt", std::ios::binary) << Joined({"1", "2", "3", "4", "5", "6", "7", "8"});
  ASSERT_EQ(VswCreateVsFileViewerF(u"D:\\data.txt", window_, u"Data", 10, 3, 20, &editor_), kSuccess);
  edit_ = VswGetVsEdtWndH(editor_);
  screen_ = VswGetVsEdtVsH(editor_);
  for (const int32_t height : {400, 60, 100, 400}) {
    SetWindowPos(edit_, nullptr, 0, 0, 200, height, SWP_NOMOVE | SWP_NOZORDER);
    uint32_t lines = 0, above = 99;
    VsGetVsSizeF(screen_, nullptr, &lines);
    VsGetOvlPosF(screen_, &above);
    EXPECT_EQ(lines > 8, height == 400);
    EXPECT_TRUE(height != 400 || above == 0) << "no line is out of reach";
    EXPECT_EQ(TextOf(screen_), "1|2|3|4|5|6|7|8|");
    Pump();
    ExpectNoStalePixels(edit_);
    for (int page = 0; page < 9; ++page) SendMessageW(edit_, WM_VSCROLL, SB_PAGEDOWN, 0);
  }
  EXPECT_EQ(VswDelVsEdtF(editor_), kSuccess);
}

TEST_F(FileEditor, AWindowToReadInHasTheKeysAtOnceAndScrollsByThem) {
  std::ofstream(folder_ / "data.txt", std::ios::binary) << "1\n2\n3\n4\n5\n6\n7\n8";
  ASSERT_EQ(VswCreateVsFileViewerF(u"D:\\data.txt", window_, u"Data", 10, 3, 20, &editor_), kSuccess);
  const std::pair<uint32_t, uint32_t> kKeys[] = {
      {VK_DOWN, 1}, {VK_NEXT, 4}, {VK_UP, 3}, {VK_DELETE, 3}, {VK_HOME, 0}};
  for (const auto& [key, expected] : kKeys) {
    PressKey(key);
    Pump();
    uint32_t above = 99;
    VsGetOvlPosF(VswGetVsEdtVsH(editor_), &above);
    EXPECT_EQ(above, expected) << key;
  }
  EXPECT_EQ(VswDelVsEdtF(editor_), kSuccess);
}

TEST_F(FileEditor, CancelDiscardsTheEdits) {
  Open("a\r\n");
  TypeText(u"b");
  Close(IDCANCEL);
  EXPECT_EQ(Read(), "a\r\n");
  EXPECT_EQ(VswCreateVsFileViewerF(u"D:\\none.txt", window_, u"", 20, 5, 20, &editor_), kNotFound);
}

TEST_F(FileEditor, RandomEditsChangeNoOtherLine) {
  std::vector<std::string> lines = NumberedLines(3000);
  Open(Joined(lines));
  std::mt19937 random(1);
  const uint32_t keys[] = {kKeyUp,    kKeyDown,      kKeyDown,      kKeyHome, kKeyEnd,    kKeyLeft,
                           kKeyEnter, kKeyBackspace, kKeyBackspace, 'x',      kKeyPageUp, kKeyPageDown};
  for (int round = 0; round < 3000; ++round) {
    uint32_t above = 0;
    VsGetOvlPosF(screen_, &above);
    const size_t column = CursorOf(screen_).first - 1, row = above + CursorOf(screen_).second - 1;
    const uint32_t key = keys[random() % std::size(keys)];
    std::string& line = lines[row];
    if (column > line.size() || (key == 'x' && line.size() > 15)) {
      Key(kKeyHome);
      continue;
    }
    if (key == 'x') line.insert(column, "x");
    if (key == kKeyBackspace && column > 0) line.erase(column - 1, 1);
    if (key == kKeyBackspace && column == 0 && row > 0 && lines[row - 1].size() + line.size() <= 20) {
      lines[row - 1] += line;
      lines.erase(lines.begin() + row);
    }
    if (key == kKeyEnter) {
      const std::string rest = line.substr(column);
      line.resize(column);
      lines.insert(lines.begin() + row + 1, rest);
    }
    Key(key);
  }
  Close();
  EXPECT_EQ(Read(), Joined(lines));
}

TEST_F(FileEditor, ASelectionGrowsWhileTheTextScrollsAndIsReplacedByTyping) {
  Open("1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n7\r\n8\r\n9\r\n");
  Key(kKeyDown);
  for (int i = 0; i < 6; ++i) Key(kKeyDown | kWithShift);
  ExpectNoStalePixels(edit_);
  Key(kVswKeyOverwrite);
  Key('x');
  Close();
  EXPECT_EQ(Read(), "1\r\nx8\r\n9\r\n");
}

TEST_F(FileEditor, DraggingOverTheTopLeftSelectsToTheStart) {
  Open("abc\r\ndef\r\n");
  Point pixel;
  VsCnvChrPosToPixF(screen_, 2, 1, &pixel.x, &pixel.y);
  SendMessageW(edit_, WM_LBUTTONDOWN, MK_LBUTTON, MakeLong(pixel.x, pixel.y));
  SendMessageW(edit_, WM_LBUTTONUP, 0, MakeLong(-5, -5));
  SendMessageW(edit_, WM_CUT, 0, 0);
  EXPECT_EQ(Utf8(ClipboardText()), "abc\r\nde");
  Close();
  EXPECT_EQ(Read(), "f\r\n");
}

TEST_F(FileEditor, BearsAnyInputAndLeavesNoStalePixels) {
  SetFontCell(u"", 0, {.width = 7, .height = 13, .ascent = 10, .external_leading = 1});
  Open(Joined(NumberedLines(60)), 8);
  std::mt19937 random(2);
  const uint32_t keys[] = {kKeyUp,  kKeyDown,   kKeyLeft,   kKeyRight, kKeyHome, kKeyEnd, kKeyEnter,
                           kKeyTab, kKeyDelete, kKeyInsert, 'x',       0xD83D,   0xDE00,  kKeyBackspace};
  const uint32_t messages[] = {WM_VSCROLL,   WM_HSCROLL, WM_LBUTTONDOWN, WM_MOUSEMOVE,
                               WM_LBUTTONUP, WM_CUT,     WM_COPY,        WM_PASTE};
  for (int round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    if (random() % 2) Key(keys[random() % std::size(keys)] | (random() % 3 ? 0 : kWithShift));
    SendMessageW(edit_, messages[random() % std::size(messages)], MakeLong(random() % 6, random() % 80),
                 MakeLong(int(random() % 200) - 20, int(random() % 140) - 20));
    ExpectNoStalePixels(edit_);
  }
  Close(IDCANCEL);
}

}  // namespace
