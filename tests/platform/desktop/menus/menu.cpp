/*
 * Drives menus with simulated mouse, keys and scripted steps, and checks which commands reach the
 * owner window. The fixture gives the parent window a bar loaded from a small table. A test queues
 * its input and then pumps: the menu opens, takes the rest of the input and posts its choice.
 * Meanwhile `on_message` can watch the owner's messages or change and destroy menus under way.
 * Tests that call TrackPopupMenu queue their steps first, because that call returns after the
 * popup has closed.
 */
#include "platform/desktop/controls.h"
#include "platform/desktop/resource.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "tests/support/control_parent.h"
#include "tests/support/reset_all.h"

namespace {

using namespace platform;
using namespace platform::driver;
using namespace platform::rows;

constexpr MenuItem kRecent[] = {Command(21, u"&One"), Command(22, u"&Two")};
// The first entry has a text for each of two languages: BAR1 shows "Ouvrir" and BAR2 "Open". Save
// is grey and the separator takes a position, so Recent is at position 3.
constexpr MenuItem kFile[] = {Command(11, {u"&Ouvrir", u"&Open\tCtrl+O"}), Command(12, u"&Save", MF_GRAYED),
                              Separator(), Popup(u"&Recent", kRecent)};
// Both entries have the mnemonic W, which the key test relies on. The double ampersand stands for
// a single one in the shown text.
constexpr MenuItem kView[] = {Command(31, u"&Wrap", MF_CHECKED), Command(32, u"&Wide && high")};
constexpr MenuItem kBar[] = {Popup(u"&File", kFile), Popup(u"&View", kView), Command(41, u"&Help")};
// Ctrl+S belongs to the grey Save entry, so it shows what happens to a key whose command is
// disabled.
constexpr Accelerator kKeys[] = {{'O', Accelerator::kControl, 11},
                                 {'S', Accelerator::kControl, 12},
                                 {VK_F1, Accelerator::kAlt | Accelerator::kShift, 41}};

class Menus : public ControlParent {
 protected:
  // Replaces the window of the base class by one with a caption, on which the screen places below
  // depend. The pump and the new start of the notes keep the messages of its creation out of the
  // first Commands().
  Menus() {
    DestroyWindow(parent);
    MakeParent(WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | WS_MAXIMIZEBOX);
    SetMenu(parent, bar);
    Pump();
    NoteMessages(true);
  }

  // Dispatches all waiting messages and returns the commands that were posted.
  Numbers Commands(uint32_t message = WM_COMMAND) {
    // Queued input becomes commands only while messages are pumped, so this comes before the notes
    // are read. Starting the notes anew afterwards lets each call return just what came since the
    // last one.
    Pump();
    Numbers commands;
    for (const NotedMessage& noted : NotedMessages(parent))
      if (noted.message == message && noted.is_posted) commands.push_back(static_cast<int32_t>(noted.wparam));
    NoteMessages(true);
    return commands;
  }
  static void OpenByKey(uint32_t key) { PressKey(key, {VK_MENU}); }
  static uint32_t ScreenPixel(Point place) {
    const Picture screen = TakePicture();
    return screen.pixels[place.y * screen.width + place.x];
  }

  // These places are in screen coordinates.
  static constexpr Point kFileTitle{20, 30}, kViewTitle{70, 30}, kHelpTitle{120, 30}, kOpen{40, 50},
      kSave{40, 75}, kSeparator{40, 89}, kRecentEntry{40, 105}, kTwo{200, 125};

  // Members are initialised in the order of their declaration. The tables must stand before `bar`,
  // or LoadMenuW would find no BAR2, and `file` and `recent` are in turn looked up in `bar`.
  const Resource bar_table{nullptr, u"BAR", kBar, Resource::kFiveLanguages},
      key_table{nullptr, u"KEYS", kKeys};
  const Handle bar = LoadMenuW(nullptr, u"BAR2"), file = GetSubMenu(bar, 0), recent = GetSubMenu(file, 3);
};

TEST_F(Menus, AreChangedByPositionOrByCommandAtAnyDepth) {
  EXPECT_TRUE(InsertMenuW(recent, 1, MF_BYPOSITION | MF_MENUBARBREAK, 23, u"Between"));
  // A position past the end appends. For an owner-drawn entry the last argument is not a text but
  // a value handed back to the owner, so the pointer 1 is never read.
  EXPECT_TRUE(
      InsertMenuW(recent, 99, MF_BYPOSITION | MF_OWNERDRAW, 24, reinterpret_cast<const char16_t*>(1)));
  // The answer is the state before the change. Command 22 is found two levels below the bar and
  // was not checked, hence 0; Save was grey, hence MF_GRAYED; an unknown command gives -1.
  EXPECT_EQ(CheckMenuItem(bar, 22, MF_CHECKED), 0);
  EXPECT_EQ(EnableMenuItem(file, 1, MF_BYPOSITION | MF_ENABLED), MF_GRAYED);
  EXPECT_EQ(EnableMenuItem(bar, 99, MF_GRAYED), -1);
  EXPECT_TRUE(ModifyMenuW(bar, 21, MF_GRAYED, 25, u"Other"));
  EXPECT_EQ(PrintMenu(file),
            "&Open\tCtrl+O 11\n&Save 12\n-\n&Recent\n  Other 25 grey\n  Between 23 break\n  &Two 22 "
            "checked\n  (drawn) 24\n");
  char16_t text[4];
  // Four units hold three characters and the closing zero.
  EXPECT_EQ(GetMenuStringW(bar, 11, text, 4, MF_BYCOMMAND), 3);
  EXPECT_EQ(std::u16string(text), u"&Op");
  DrawMenuBar(parent);
  EXPECT_EQ(MenuBarDraws(), 1u);
}

TEST_F(Menus, SubMenusGoWithTheirEntryAndTheBarWithItsWindow) {
  // `recent` hangs below `file` and that below `bar`, so taking in `bar` would make the menus
  // contain themselves.
  EXPECT_FALSE(AppendMenuW(recent, MF_POPUP, AsNumber(bar), u"a circle"));
  // Deleting the entry destroys `file` and with it `recent`. The calls that follow use both dead
  // handles and must be refused.
  EXPECT_TRUE(DeleteMenu(bar, 0, MF_BYPOSITION));
  EXPECT_FALSE(DestroyMenu(recent));
  EXPECT_FALSE(AppendMenuW(file, 0, 1, u"into a dead one"));
  EXPECT_FALSE(AppendMenuW(bar, MF_POPUP, AsNumber(file), u"a dead one"));
  Rect client;
  GetClientRect(parent, client);
  EXPECT_EQ(client.Height(), 300 - 2 - 19 - 20);
  // The window owns its bar, so nothing is left for ResetAll() to report.
  DestroyWindow(parent);
  EXPECT_EQ(GetMenuItemCount(bar), -1);
  EXPECT_EQ(ResetAll(), std::vector<std::string>{});
}

TEST_F(Menus, ALoadThatFailsLeavesNothingBehind) {
  // One load creates 4 menus and inserts 3 + 4 + 2 + 2 = 11 entries. `pass` lets that many calls
  // succeed before one fails, so each of them fails once.
  for (const auto& [operation, calls] :
       {std::pair(Operation::kCreateMenu, 4u), {Operation::kInsertIntoMenu, 11u}}) {
    for (uint32_t pass = 0; pass < calls; ++pass) {
      PlanFailure({.operation = operation, .pass = pass, .fail = 1});
      EXPECT_EQ(LoadMenuW(nullptr, u"BAR1"), nullptr);
      ClearFailurePlan();
    }
  }
  // The table holds five languages, so there is no sixth.
  EXPECT_EQ(LoadMenuW(nullptr, u"BAR6"), nullptr);
  EXPECT_TRUE(PrintMenu(LoadMenuW(nullptr, u"BAR1")).starts_with("&File\n  &Ouvrir 11"));
  // The four menus are those of the successful load above. A failed load that kept a menu would
  // add to them, while the bar of the fixture belongs to its window and is not listed.
  EXPECT_EQ(ResetAll(), std::vector<std::string>(4, "menu")) << "only the last one";
}

TEST_F(Menus, AChoiceFromTheBarIsPostedAfterEachPopupWasPreparedAndAllIsClosed) {
  std::vector<std::tuple<uint32_t, uint64_t, int64_t>> seen;
  // Taken before a menu opens, to recognise later that the popup is off the screen again.
  const uint32_t closed = ScreenPixel(kOpen);
  on_message = [&](uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_INITMENUPOPUP && AsHandle(wparam) == recent) {
      EXPECT_NE(ScreenPixel({2, 50}), ScreenPixel({0, 50}));
      EXPECT_EQ(GetWindow(GetDesktopWindow(), GW_CHILD), parent) << "open menus are no windows";
      // Changes the entry while its popup is being prepared and not yet shown. The click on that
      // place must therefore post 29 instead of 22, and the owner must get 77 when it measures and
      // draws the entry.
      ModifyMenuW(recent, 22, MF_OWNERDRAW, 29, reinterpret_cast<const char16_t*>(77));
    }
    if (message == WM_MEASUREITEM) {
      seen.emplace_back(message, reinterpret_cast<MeasureItem*>(lparam)->data, 0);
    } else if (message == WM_DRAWITEM) {
      const DrawItem& item = *reinterpret_cast<DrawItem*>(lparam);
      seen.emplace_back(message, item.data, item.state);
    } else if (message == WM_INITMENU || message == WM_INITMENUPOPUP || message == WM_COMMAND) {
      seen.emplace_back(message, wparam, lparam);
    }
    if (message == WM_COMMAND) {
      // The command may open a window or draw, so the popups must be gone before it arrives.
      EXPECT_EQ(ScreenPixel(kOpen), closed);
    }
    return 0;
  };
  for (Point place : {kFileTitle, kRecentEntry, kTwo}) Click(nullptr, place);
  EXPECT_EQ(Commands(), Numbers{29});
  // The popup messages carry the position of their entry, 3 for Recent. The owner-drawn entry is
  // measured before it is drawn, first plain and then selected under the mouse.
  EXPECT_EQ(seen, (decltype(seen){{WM_INITMENU, AsNumber(bar), 0},
                                  {WM_INITMENUPOPUP, AsNumber(file), 0},
                                  {WM_INITMENUPOPUP, AsNumber(recent), 3},
                                  {WM_MEASUREITEM, 77, 0},
                                  {WM_DRAWITEM, 77, 0},
                                  {WM_DRAWITEM, 77, ODS_SELECTED},
                                  {WM_COMMAND, 29, 0}}));
  // The log lists the bar and then each popup as it opens, without separators, mnemonic marks or
  // key names. The owner-drawn entry has no text to list.
  EXPECT_EQ(MenuLog().at(0).entries, (Texts{u"File", u"View", u"Help", u"Open", u"Save", u"Recent", u"One"}));
  EXPECT_EQ(MenuLog().at(0).choice, 29u);
  EXPECT_EQ(CaptureWindow(), nullptr);
}

TEST_F(Menus, TheMouseFiresOnlyEnabledEntries) {
  // Clicks on a grey entry or a separator leave the menu open, so the next click on Open still
  // counts. A title without a popup fires at once. A second click on the title, or one outside,
  // closes the menu, and the last click then hits nothing.
  const std::pair<std::vector<Point>, Numbers> cases[] = {{{kFileTitle, kSave, kSeparator, kOpen}, {11}},
                                                          {{kHelpTitle}, {41}},
                                                          {{kFileTitle, kFileTitle, kOpen}, {}},
                                                          {{kFileTitle, {390, 290}, kOpen}, {}}};
  for (const auto& [clicks, commands] : cases) {
    MoveClock(1000);
    for (Point place : clicks) Click(nullptr, place);
    EXPECT_EQ(Commands(), commands);
  }
  MoveMouse(nullptr, kFileTitle);
  // One gesture with the button held: it goes down on File, moves to View, whose popup opens, and
  // is released over Wrap, which fires 31.
  HoldButton();
  QueueSteps({[](const ModalInfo&) { MoveMouse(nullptr, kViewTitle); },
              [](const ModalInfo&) {
                MoveMouse(nullptr, {80, 50});
                ReleaseButton();
              }});
  EXPECT_EQ(Commands(), Numbers{31});
  EXPECT_TRUE(Unanswered().empty());
}

TEST_F(Menus, KeysLeadThroughThem) {
  // In the third row S lands on the grey Save, where Return does nothing. Down then skips the
  // separator to Recent, Right opens it and End reaches Two. In the fourth, Left closes Recent,
  // Home goes to Open, Right moves on to View and Up wraps to its last entry. As W fits two
  // entries, it moves between them without firing. The first Escape returns to the bar, where H
  // still works, and the second leaves the menu.
  const std::pair<std::vector<uint32_t>, Numbers> cases[] = {
      {{VK_F10, VK_DOWN, VK_RETURN}, {11}},
      {{VK_MENU, VK_LEFT, VK_RETURN}, {41}},
      {{VK_F10, 'F', 'S', VK_RETURN, VK_DOWN, VK_RIGHT, VK_END, VK_RETURN}, {22}},
      {{VK_F10, 'F', 'R', VK_LEFT, VK_HOME, VK_RIGHT, VK_UP, VK_RETURN}, {32}},
      {{VK_F10, 'V', 'W', 'W', VK_RETURN}, {31}},
      {{VK_F10, 'F', VK_ESCAPE, 'H'}, {41}},
      {{VK_F10, 'F', VK_ESCAPE, VK_ESCAPE, 'H'}, {}},
      {{VK_MENU, VK_MENU, 'H'}, {}}};
  for (const auto& [keys, commands] : cases) {
    for (uint32_t key : keys) PressKey(key);
    EXPECT_EQ(Commands(), commands);
  }
  OpenByKey('H');
  // No title has this mnemonic, so the key causes the one beep and no command.
  OpenByKey('X');
  EXPECT_EQ(Commands(), Numbers{41});
  EXPECT_TRUE(Unanswered().empty());
  EXPECT_EQ(Beeps(0), 1u);
}

TEST_F(Menus, TheOwnerIsAskedAboutAKeyWithoutMnemonic) {
  on_message = [&](uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
    if (message != WM_MENUCHAR) return 0;
    EXPECT_EQ(AsHandle(lparam), file);
    EXPECT_EQ(HighWord(wparam), MF_POPUP);
    // The digit typed becomes the position to execute, so '0' answers with the first entry.
    return MakeLong(LowWord(wparam) - '0', MNC_EXECUTE);
  };
  // Bit 29 of the last argument says that Alt is held, and the low word is the repeat count. This
  // is how Alt+F arrives, and it opens File.
  PostMessageW(parent, WM_SYSCHAR, 'F', 0x20000001);
  TypeText(u"9120");  // no entry, a grey one, a separator, "Open"
  EXPECT_EQ(Commands(), Numbers{11});
}

TEST_F(Menus, AScriptChoosesByCommandOrPathAlsoWhatComesWhenAPopupOpens) {
  on_message = [&](uint32_t message, uint64_t wparam, int64_t) {
    // "Late" exists only once Recent is opening, so a path can reach it only if the script really
    // opens each popup on the way.
    if (message == WM_INITMENUPOPUP && AsHandle(wparam) == recent) AppendMenuW(recent, 0, 50, u"Late");
    return 0;
  };
  const std::pair<Step, int32_t> cases[] = {{step::ChoosePath({u"File", u"Recent", u"Late"}), 50},
                                            {step::Choose(32), 32},
                                            {step::ChoosePath({u"File", u"Recent", u"Two"}), 22},
                                            {step::ChoosePath({u"View", u"Wide & high"}), 32}};
  for (const auto& [choose, command] : cases) {
    QueueSteps({choose});
    // F10 starts the menu, which then takes the queued step as its answer.
    PressKey(VK_F10);
    EXPECT_EQ(Commands(), Numbers{command});
  }
}

TEST_F(Menus, ATrackedPopupStaysOnTheScreenAndIsDismissedWhenNobodyAnswers) {
  // The popup is asked for at 1275, 1020. This pixel lies above and to the left of that place, so
  // the popup covers it only after being moved back onto the screen.
  const uint32_t closed = ScreenPixel({1270, 1000});
  SetModalHook([&](const ModalInfo&) { EXPECT_NE(ScreenPixel({1270, 1000}), closed); });
  EXPECT_TRUE(TrackPopupMenu(file, 0, 1275, 1020, 0, parent, nullptr));
  EXPECT_EQ(Commands(), Numbers{});
  EXPECT_EQ(Unanswered().size(), 1u);
  EXPECT_EQ(ScreenPixel({1270, 1000}), closed);
  SetModalHook(nullptr);

  // The right button chooses an entry only with TPM_RIGHTBUTTON, so one command is expected with
  // the flag and none without.
  for (uint32_t flags : {0u, TPM_RIGHTBUTTON}) {
    QueueSteps({[](const ModalInfo&) { Click(nullptr, {520, 510}, VK_RBUTTON); }});
    TrackPopupMenu(file, flags, 500, 500, 0, parent, nullptr);
    EXPECT_EQ(Commands().size(), flags != 0);
  }
  // A quit message ends the popup but must not be swallowed by it: the Pump() below still has to
  // see it and answer false.
  PostQuitMessage(3);
  EXPECT_TRUE(TrackPopupMenu(file, 0, 0, 0, 0, parent, nullptr));
  EXPECT_FALSE(Pump());
  EXPECT_FALSE(TrackPopupMenu(nullptr, 0, 0, 0, 0, parent, nullptr));
}

TEST_F(Menus, APopupHigherThanTheScreenTakesMoreColumns) {
  // Recent now has 62 entries. Command 144 is the 47th, and yet the click finds it near the top of
  // the screen, because another column has begun there.
  for (uint32_t id = 100; id < 160; ++id) AppendMenuW(recent, 0, id, u"Entry");
  QueueSteps({[](const ModalInfo&) { Click(nullptr, {120, 10}); }});
  TrackPopupMenu(recent, 0, 0, 0, 0, parent, nullptr);
  EXPECT_EQ(Commands(), Numbers{144});
}

TEST_F(Menus, VanishAtOnceWhenSomethingModalDisablesTheirOwner) {
  const uint32_t closed = ScreenPixel({520, 510});
  QueueSteps({[&](const ModalInfo&) {
    EnableWindow(parent, false);
    // Checked inside the same step, so the popup has to leave the screen within EnableWindow and
    // not at the next message.
    EXPECT_EQ(ScreenPixel({520, 510}), closed);
  }});
  TrackPopupMenu(file, 0, 500, 500, 0, parent, nullptr);
  EXPECT_TRUE(Unanswered().empty());
}

TEST_F(Menus, TheSystemMenuSendsItsIdsAsTheyAre) {
  const Handle system = GetSystemMenu(parent, false);
  EXPECT_EQ(GetSystemMenu(parent, false), system);
  EXPECT_TRUE(PrintMenu(system).ends_with("-\n&Close\tAlt+F4 61536\n"));
  // 203 is no multiple of 16, as the system's own commands are. It must arrive with its low bits
  // intact.
  AppendMenuW(system, 0, 203, u"&About");
  on_message = [&](uint32_t message, uint64_t, int64_t lparam) {
    // The high word is 1 when the popup is the system menu.
    EXPECT_TRUE(message != WM_INITMENUPOPUP || HighWord(lparam) == 1);
    return 0;
  };
  OpenByKey(VK_SPACE);
  PressKey('A');
  EXPECT_EQ(Commands(WM_SYSCOMMAND), Numbers{203});
  Click(nullptr, {8, 8});
  PressKey('X');
  Pump();
  EXPECT_TRUE(IsZoomed(parent));
}

TEST_F(Menus, AcceleratorsNeedExactlyTheirModifiersAndGreyEntriesSwallowThem) {
  const Handle keys = LoadAcceleratorsW(nullptr, u"KEYS");
  EXPECT_EQ(LoadAcceleratorsW(nullptr, u"NONE"), nullptr);
  std::vector<uint64_t> sent;
  on_message = [&](uint32_t message, uint64_t wparam, int64_t) {
    if (message == WM_COMMAND) sent.push_back(wparam);
    return 0;
  };
  PressKey('O');
  PressKey('O', {VK_CONTROL});
  PressKey('O', {VK_CONTROL, VK_SHIFT});
  PressKey('S', {VK_CONTROL});
  PressKey(VK_F1, {VK_MENU, VK_SHIFT});
  // Of the five keys, plain O and Ctrl+Shift+O do not match. Ctrl+S is taken although Save is
  // grey, so three keys are taken and two commands sent.
  int taken = 0;
  for (Message message; PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);)
    taken += TranslateAcceleratorW(parent, keys, message);
  EXPECT_EQ(taken, 3);
  // The 1 in the high word marks a command that comes from an accelerator.
  EXPECT_EQ(sent, (std::vector<uint64_t>{0x10000 + 11, 0x10000 + 41}));
}

TEST_F(Menus, WindowAndMenusMayBeDestroyedInsideEveryMessage) {
  const std::function<void(Handle)> harms[] = {[&](Handle) { DestroyWindow(parent); },
                                               [](Handle menu) { DestroyMenu(menu); },
                                               [](Handle menu) { DeleteMenu(menu, 0, MF_BYPOSITION); },
                                               [](Handle menu) {
                                                 while (DeleteMenu(GetSubMenu(menu, 0), 0, MF_BYPOSITION))
                                                   continue;
                                               }};
  for (const auto& harm : harms) {
    // Run number `fatal` does its harm at that message, counted from 0. `seen` holds how many
    // messages the last run had, so the loop goes on until each has been the fatal one. It starts
    // at 1 to let the first run begin.
    for (int32_t fatal = 0, seen = 1; fatal < seen; ++fatal) {
      // The harm of the run before may have spared the window, so it goes before a new one is
      // made.
      DestroyWindow(parent);
      MakeParent(WS_POPUP | WS_VISIBLE | WS_CAPTION);
      const Handle menu = LoadMenuW(nullptr, u"BAR2"), popup = GetSubMenu(menu, 0);
      for (Handle into : {menu, popup, popup}) AppendMenuW(into, MF_OWNERDRAW, 60, nullptr);
      SetMenu(parent, menu);
      seen = 0;
      on_message = [&](uint32_t message, uint64_t, int64_t lparam) -> int64_t {
        if (message == WM_DRAWITEM) {
          // While an entry is being drawn its menu must still exist. CheckMenuItem answers 0 for
          // the unchecked entry and would answer -1 if it were gone.
          EXPECT_EQ(CheckMenuItem(reinterpret_cast<DrawItem*>(lparam)->window, 60, MF_UNCHECKED), 0)
              << "it is gone";
        }
        if (seen++ == fatal) harm(menu);
        return message == WM_MENUCHAR ? MakeLong(1, MNC_EXECUTE) : 0;
      };
      for (Point place : {kFileTitle, kRecentEntry}) Click(nullptr, place);
      for (uint32_t key : {VK_DOWN, VK_LEFT, uint32_t{'Q'}, VK_RIGHT, VK_LEFT, VK_UP}) PressKey(key);
      // Closes a menu that is still waiting after the keys, so that Pump() comes back.
      QueueSteps({step::Close()});
      Pump();
      // The function refers to locals of this round, and destroying the window in the next round
      // sends messages again.
      on_message = nullptr;
      ASSERT_EQ(CaptureWindow(), nullptr);
    }
  }
}

}  // namespace
