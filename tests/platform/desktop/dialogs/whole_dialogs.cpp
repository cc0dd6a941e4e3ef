// Whole dialogs with all kinds of controls: filled by a user, and looked at.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

#include "platform/code_page.h"
#include "platform/desktop/controls.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/printing.h"
#include "platform/sanitizers.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/picture.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;
using namespace platform::rows;
using testing::ElementsAre;
using testing::IsEmpty;

// Gives each test fixed metrics and a configuration folder of its own, and checks at the end that
// the queued steps fitted: no complaints, no dialog without an answer and no steps left over. A
// test that provokes complaints must clear them itself with StartOver.
class Forms : public testing::Test {
 protected:
  Forms() {
    UseFixedMetrics(true);
    std::filesystem::create_directories(folder_ / "zqkrnl");
    setenv("XDG_CONFIG_HOME", folder_.c_str(), 1);
  }
  ~Forms() override {
    EXPECT_THAT(Complaints(), IsEmpty());
    EXPECT_THAT(Unanswered(), IsEmpty());
    EXPECT_EQ(StepsLeft(), 0u);
    EndWindowTest();
    std::filesystem::remove_all(folder_);
  }

  // The process id keeps test processes that run side by side out of each other's folder.
  const std::filesystem::path folder_ = testing::TempDir() + "forms" + std::to_string(getpid());
};

// ---- Filling

enum { kName = 101, kNotes, kTown, kColour, kGoods, kUrgent, kByPost, kByHand, kTable };

// The order matters: Tab walks through the items as they stand here, and a label's mnemonic leads
// to the item behind it, so Alt+W from "To&wn:" lands in kTown.
constexpr DialogItem kOrderItems[] = {
    Label(kNoId, u"&Name:", {7, 9, 30, 9}),
    EditBox(kName, {40, 7, 100, 12}),
    Label(kNoId, u"No&tes:", {7, 25, 30, 9}),
    EditBox(kNotes, {40, 23, 100, 30}, ES_MULTILINE | ES_WANTRETURN),
    Label(kNoId, u"To&wn:", {7, 58, 30, 9}),
    ComboBox(kTown, {40, 57, 100, 50}, CBS_DROPDOWN),
    Label(kNoId, u"&Colour:", {7, 73, 30, 9}),
    ComboBox(kColour, {40, 72, 100, 50}, CBS_DROPDOWNLIST),
    ListBox(kGoods, {147, 7, 70, 46}, LBS_EXTENDEDSEL),
    CheckBox(kUrgent, u"&Urgent", {7, 90, 45, 10}, BS_AUTOCHECKBOX),
    FirstRadioButton(kByPost, u"By &post", {56, 90, 42, 10}),
    NextRadioButton(kByHand, u"By &hand", {100, 90, 42, 10}),
    ListView(kTable, {147, 57, 70, 43}),
    DefaultButton(IDOK, u"OK", {123, 107, 45, 14}),
    PushButton(IDCANCEL, u"Cancel", {172, 107, 45, 14}),
};

// Fills a dialog by the steps. Returns the notices of double clicks and column titles, and then what the
// dialog held at OK.
std::string FillOrder(std::vector<Step> steps) {
  std::string filled;
  const auto fill = [](Handle dialog) {
    SetDlgItemTextW(dialog, kName, u"Nobody");
    for (int row = 0; row < 30; ++row) {
      const std::u16string text = Utf16("Row " + std::to_string(row));
      for (const auto& [id, add] :
           {std::pair{kTown, CB_ADDSTRING}, {kColour, CB_ADDSTRING}, {kGoods, LB_ADDSTRING}})
        SendDlgItemMessageW(dialog, id, add, 0, reinterpret_cast<int64_t>(text.c_str()));
    }
    // Index 9 lies beyond the last column, so each column is appended: Item becomes 0 and Price 1.
    for (const ListViewColumn& column : {ListViewColumn{60, u"Item"}, {70, u"Price"}})
      SendDlgItemMessageW(dialog, kTable, LVM_INSERTCOLUMN, 9, reinterpret_cast<int64_t>(&column));
  };
  const auto read = [&](Handle dialog) {
    for (int32_t id : {kName, kNotes, kTown, kColour})
      filled += Utf8(WindowText(GetDlgItem(dialog, id))) + "|";
    for (int row = 0; row < 30; ++row)
      if (SendDlgItemMessageW(dialog, kGoods, LB_GETSEL, row, 0) > 0) filled += std::to_string(row) + "|";
    for (int32_t id : {kUrgent, kByPost, kByHand}) filled += IsDlgButtonChecked(dialog, id) ? "x" : "-";
  };
  // The steps must be queued before the dialog opens, because RunDialog comes back only when the
  // dialog has ended.
  QueueSteps(std::move(steps));
  RunDialog({.layout = {u"Order", 224, 128, kOrderItems},
             .procedure = [&](Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
               if (message == WM_INITDIALOG) fill(dialog);
               if (message == WM_NOTIFY)
                 filled += "title " + std::to_string(reinterpret_cast<ListViewNotice*>(lparam)->column) + "|";
               if (message == WM_COMMAND && wparam == MakeLong(kGoods, LBN_DBLCLK)) filled += "twice|";
               if (message == WM_COMMAND && wparam == IDOK) read(dialog);
               // Compares the whole wparam, so that OK (1) and Cancel (2) end the dialog but a
               // notification does not: control ids start at 101, and a code in the high word
               // makes the value larger still.
               if (message == WM_COMMAND && wparam <= IDCANCEL) EndDialog(dialog, 1);
               return message == WM_INITDIALOG;
             }});
  return filled;
}

TEST_F(Forms, AUserFillsAndLeavesADialogWithTheKeyboardAlone) {
  const Step down = step::Key(VK_DOWN), tab = step::Key(VK_TAB), enter = step::Key(VK_RETURN);
  // The typed tabs lead from name to notes, town and colour, and "\r" stays in the notes because
  // of ES_WANTRETURN. Down picks Row 0; in the opened list Down and Enter take Row 1, while Escape
  // gives up the move to Row 2. End and Shift+Up select goods 29 and 28. Space checks kUrgent,
  // Down moves on to kByHand, and Alt+W returns to the town, where "Lyon" replaces "Paris". The
  // last Enter finds no open list and means OK.
  EXPECT_EQ(FillOrder({step::Type(u"Zoë\tone\rtwo\tParis\t"), down, step::Key(VK_DOWN, {VK_MENU}), down,
                       enter, step::Key(VK_DOWN, {VK_MENU}), down, step::Key(VK_ESCAPE), tab,
                       step::Key(VK_END), step::Key(VK_UP, {VK_SHIFT}), step::Type(u"\t \t"), down,
                       step::Key('W', {VK_MENU}), step::Type(u"Lyon"), enter}),
            "Zoë|one\r\ntwo|Lyon|Row 1|28|29|x-x");
}

TEST_F(Forms, StepsDoWhatAUserWould) {
  // Later steps win over earlier ones: "Nice" replaces the chosen town, and SelectRows replaces
  // the goods picked before it. Selecting row 2 twice is no double click, so "twice" appears once,
  // for row 20. The empty name accounts for the two bars after "title 1".
  EXPECT_EQ(FillOrder({step::SetText(kName, u""), step::SetText(kNotes, u"a\r\nb"), step::SelectRow(kTown, 1),
                       step::SetText(kTown, u"Nice"), step::SelectRow(kColour, 25),
                       step::SelectRow(kGoods, 2), step::SelectRow(kGoods, 2),
                       step::DoubleClickRow(kGoods, 20), step::SelectRows(kGoods, {29, 0, 7}),
                       step::ClickColumn(kTable, 1), step::Press(kByPost), step::Press(IDOK)}),
            "twice|title 1||a\r\nb|Nice|Row 25|0|7|29|-x-");
  // The first four steps are impossible here: there is no control 999, rows end at 29, columns end
  // at 1, and this dialog has no use for Choose. Close is still needed to end it.
  FillOrder({step::Press(999), step::SelectRow(kGoods, 30), step::ClickColumn(kTable, 2), step::Choose(1),
             step::Close()});
  EXPECT_EQ(Complaints().size(), 4u) << "and say so where he could not";
  StartOver();
}

// ---- Message boxes

TEST_F(Forms, ABoxKeepsItsButtonsOnTheScreenWhateverItsText) {
  std::u16string many_lines;
  for (int i = 0; i < 3000; ++i) many_lines += u"line\r";
  for (const std::u16string& text : {many_lines, std::u16string(100'000, u'x'), std::u16string(300, u'x')}) {
    // The intersection equals the box only if the box lies wholly on the screen. The text may come
    // back longer than it was given, but never shortened.
    const Step look = [&](const ModalInfo& box) {
      Rect place;
      GetWindowRect(box.window, place);
      EXPECT_EQ(Intersection(place, {0, 0, 1280, 1024}), place);
      EXPECT_GE(WindowText(Find({.window_class = u"EDIT"})).size(), text.size());
    };
    QueueSteps({look, step::Key(VK_RETURN)});
    EXPECT_EQ(MessageBoxW(nullptr, text.c_str(), text.c_str(), 0x134), IDNO);
  }
}

TEST_F(Forms, ABoxThatNobodySeesNeedsNoMemory) {
#if defined(ZQ_ADDRESS_SANITIZER) || defined(ZQ_THREAD_SANITIZER)
  GTEST_SKIP() << "the sanitizers need memory themselves";
#endif
  // Runs in the child process of EXPECT_EXIT, so the lost memory does not hurt the other tests.
  // The box's answer travels as the exit status and its text is looked for in the error output.
  const auto report_without_memory = [] {
    const rlimit none{1, 1};
    setrlimit(RLIMIT_DATA, &none);
    // The limit stops the heap from growing, and this loop eats what is still free in it: blocks
    // of 1024 bytes until malloc fails, then 1016 and so on down to 8, to fill the smaller gaps
    // too. The volatile pointer keeps the compiler from dropping the calls.
    for (size_t size = 1024; size > 0; size -= 8)
      while (void* volatile block = malloc(size)) (void)block;
    _exit(MessageBoxW(nullptr, u"There is no memory left for this.", u"Title", 0x35));
  };
  EXPECT_EXIT(report_without_memory(), testing::ExitedWithCode(IDCANCEL), "no memory left");
}

// ---- Settings

TEST_F(Forms, TheUsersSettingsShapeTheDesktop) {
  // The second monitor lies left of the first, so the whole picture is 800 + 640 = 1440 wide while
  // the main screen stays at 800. Colour 5, COLOR_WINDOW, has an unreadable part and therefore
  // keeps the value of the dark scheme.
  std::ofstream(folder_ / "zqkrnl/desktop.ini")
      << "[Screen]\nMonitors=0,0,800,600; -640,0,640,480\nBaseUnits=6,13\nDark=1\n"
         "[Colors]\n15=1,2,3\n5=1,2,x\n[Buttons]\nYes=&Oui\n";
  EXPECT_EQ(GetSystemMetrics(SM_CXSCREEN), 800);
  EXPECT_EQ(TakePicture().width, 1440);
  EXPECT_EQ(GetDialogBaseUnits(), MakeLong(6, 13));
  EXPECT_EQ(GetSysColor(COLOR_BTNFACE), RGB(1, 2, 3));
  EXPECT_EQ(GetSysColor(COLOR_WINDOW), RGB(28, 31, 37));
  QueueSteps({step::Type(u"o")});
  EXPECT_EQ(MessageBoxW(nullptr, u"?", u"", 0x104), IDYES);
}

// ---- Printer properties

TEST_F(Forms, PrinterPropertiesChangeTheModeAndKeepTheFolder) {
  enum { kPaper = 103, kFolder };
  Handle printer;
  ASSERT_TRUE(OpenPrinterW(u"PDF", printer, nullptr));
  DeviceMode mode{.fields = DM_PAPERLENGTH | DM_COPIES, .paper_length = 1000, .copies = 3};
  // The same mode goes in and comes out, so each call starts from what the one before it left.
  const auto ask = [&](std::vector<Step> steps) {
    QueueSteps(std::move(steps));
    return DocumentPropertiesW(nullptr, printer, u"PDF", &mode, &mode, 14);
  };
  const Step sideways = step::Key('L', {VK_MENU}), ok = step::Press(IDOK);
  const std::u16string folder = Utf16((folder_ / "new/pages").string());

  EXPECT_EQ(ask({sideways, step::SetText(kFolder, u"/elsewhere"), step::Press(IDCANCEL)}), IDCANCEL);
  EXPECT_EQ(mode.orientation, 0);
  EXPECT_EQ(ask({sideways, ok}), IDOK);
  EXPECT_EQ(mode.orientation, DMORIENT_LANDSCAPE);
  EXPECT_EQ(mode.fields, DM_PAPERLENGTH | DM_COPIES | DM_ORIENTATION) << "the program's own size stays";
  EXPECT_FALSE(std::filesystem::exists(folder_ / "zqkrnl/desktop.ini"));

  // "relative" and a path below /dev/null, which is no folder, are both refused with a message
  // box. That is why OK comes in pairs: one press for the dialog and one for the box, leaving two
  // boxes in the log.
  EXPECT_EQ(ask({step::SelectRow(kPaper, 2), step::SetText(kFolder, u"relative"), ok, ok,
                 step::SetText(kFolder, u"/dev/null/below"), ok, ok, step::SetText(kFolder, folder), ok}),
            IDOK);
  EXPECT_EQ(MessageBoxLog().size(), 2u);
  EXPECT_EQ(std::tie(mode.paper_size, mode.orientation, mode.copies),
            std::tuple(DMPAPER_A5, DMORIENT_LANDSCAPE, 3));
  EXPECT_FALSE(mode.fields & DM_PAPERLENGTH);
  const Step look = [&](const ModalInfo& modal) {
    EXPECT_EQ(modal.kind, ModalKind::kPrinterProperties);
    EXPECT_EQ(WindowText(GetDlgItem(modal.window, kFolder)), folder);
  };
  ask({look, step::Close()});

  const Step look_for_french = [](const ModalInfo& modal) {
    EXPECT_EQ(WindowText(modal.window), u"Propriétés de PDF");
    EXPECT_EQ(WindowText(GetDlgItem(modal.window, IDCANCEL)), u"Annuler");
  };
  QueueSteps({look_for_french, step::Close()});
  DocumentPropertiesW(nullptr, printer, u"PDF", &mode, &mode, 14, Language::kFrench);
  ClosePrinter(printer);
}

// ---- Pictures

Step Shows(uint32_t fingerprint) {
  return [=](const ModalInfo& modal) { ExpectPicture(modal.window, fingerprint); };
}

TEST_F(Forms, ButtonsAndStaticsLookAsTheyShould) {
  enum { kPlain = 100, kChecked, kUndecided, kPressed, kFocused };
  std::vector<DialogItem> items;
  int16_t y = 7;
  for (uint32_t state : {0u, WS_DISABLED}) {
    const auto at = [&](int x, int down, int width, int height) {
      return ItemPlace{int16_t(x), int16_t(y + down), int16_t(width), int16_t(height)};
    };
    items.insert(items.end(),
                 {GroupBox(kNoId, state ? u"Disabled" : u"&Enabled", at(7, 0, 246, 72)),
                  PushButton(kPlain, u"&Push", at(14, 12, 45, 14), state),
                  DefaultButton(kPlain, u"Default", at(63, 12, 45, 14), state),
                  PushButton(kPressed, u"Pressed", at(112, 12, 45, 14), state),
                  Label(kNoId, u"A &label that goes on in a second line", at(164, 10, 82, 18), state),
                  CheckBox(kFocused, u"&Clear", at(14, 31, 45, 10), state),
                  CheckBox(kChecked, u"Checked", at(63, 31, 45, 10), state),
                  {u"BUTTON", kUndecided, u"Partly", at(112, 31, 45, 10), kStop | BS_3STATE | state},
                  CheckBox(kPressed, u"Text first", at(164, 31, 50, 10), BS_LEFTTEXT | state),
                  FirstRadioButton(kPlain, u"Clear", at(14, 44, 45, 10), state),
                  NextRadioButton(kChecked, u"Chosen", at(63, 44, 45, 10), state),
                  NextRadioButton(kPressed, u"Pressed", at(112, 44, 45, 10), state)});
    // The group box was made without a style argument, so its state is added here. It is the first
    // of the twelve items just inserted, and must be found before the frames below are appended.
    items[items.size() - 12].style |= state;
    for (int kind = SS_BLACKRECT; kind <= int{SS_WHITEFRAME}; ++kind)
      items.push_back(Label(kNoId, u"", at(14 + 24 * (kind - SS_BLACKRECT), 58, 20, 8), kind));
    y += 78;
  }
  const auto procedure = [](Handle dialog, uint32_t message, uint64_t wparam, int64_t) {
    if (message == WM_COMMAND && wparam == IDCANCEL) EndDialog(dialog, 1);
    if (message != WM_INITDIALOG) return false;
    for (Handle child = GetWindow(dialog, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
      const int32_t id = GetDlgCtrlID(child);
      // The ids are chosen so that the distance from kPlain is the check state: 0 clear, 1
      // checked, 2 undecided.
      SendMessageW(child, id == kPressed ? BM_SETSTATE : BM_SETCHECK,
                   id == kPressed   ? 1
                   : id == kFocused ? 0
                                    : id - kPlain,
                   0);
    }
    // Both groups use the same ids, and GetDlgItem finds the first, enabled one. The procedure
    // then answers false, so that the dialog leaves this focus alone.
    SetFocus(GetDlgItem(dialog, kFocused));
    return false;
  };
  const Step focus_push = [](const ModalInfo& modal) { SetFocus(GetDlgItem(modal.window, kPlain)); };
  QueueSteps({Shows(1299242415), focus_push, Shows(153717087), step::Close()});
  RunDialog({.layout = {u"Buttons", 260, 164, items}, .procedure = procedure});
}

TEST_F(Forms, BoxesLookAsTheyShould) {
  // One queue serves both boxes: the first two steps go to the first box, the others to the
  // second.
  QueueSteps({Shows(3004311915), step::Close(), Shows(2493667124), step::Press(IDABORT)});
  MessageBoxW(nullptr, u"Save the changes?", u"Orders", 0x23);
  MessageBoxW(
      nullptr,
      u"The order cannot be saved, because another user has changed it since it was read. Read it again and "
      u"repeat your changes.\r\rTable:\tORDERS\nKey:\t4711 & 12\r\nThat is all.",
      u"Database", 0x112);
}

}  // namespace
