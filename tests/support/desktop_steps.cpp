// The steps of a script. Each puts a user's input into the queue; where he would look at the result before he
// goes on, the rest is a step of its own, which runs next.
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/menus/menu.h"
#include "platform/desktop/windows/window.h"
#include "tests/support/desktop_driver.h"

namespace platform::driver::step {

// A step that needs the screen to react first queues its remainder here, so that it runs before
// the script's next step.
void DoNext(std::vector<Step> steps);  // puts them before the queued ones (desktop_driver.cpp)

namespace {

void Complain(const char* text) { witness->HearComplaint(text); }

// Ids by which GetDlgItem finds the list and the edit part of a combo box. A control without such
// a child is used itself.
constexpr int32_t kComboList = 1000, kComboEdit = 1001;

bool CanBeUsed(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && IsShown(*window) && IsUsable(*window);
}

// The control is looked up when the step runs, so a script can name controls of a dialog that is
// not open yet. GetDlgItem is tried first, then Find at any depth. If the control is missing,
// hidden or disabled, there is a complaint and `act` is not called.
Step WithControl(int32_t id, std::function<void(Handle control)> act) {
  return [id, act = std::move(act)](const ModalInfo& modal) {
    Handle control = GetDlgItem(modal.window, id);
    if (!control) control = Find({.id = id, .parent = modal.window});
    if (CanBeUsed(control)) return act(control);
    Complain(("a step could not use control " + std::to_string(id)).c_str());
  };
}

// Clicks into the middle of the area. The click never becomes the second half of a double click.
void ClickInto(Handle window, const Rect& area, bool twice = false) {
  CurrentThread().last_press = {};
  const Point middle{area.left + area.Width() / 2, area.top + area.Height() / 2};
  twice ? DoubleClick(window, middle) : Click(window, middle);
}

Rect ClientOf(Handle window) {
  Rect client;
  GetClientRect(window, client);
  return client;
}

void ClickRow(Handle list, int32_t row, bool twice) {
  if (row < 0 || row >= SendMessageW(list, LB_GETCOUNT, 0, 0)) return Complain("a step found no such row");
  // Computed anew at each call, because scrolling moves the row. A row cut off by the edge is
  // clicked in the part that shows: in a list 50 high, a row from 40 to 56 is hit at 45.
  const auto seen_part = [=] {
    Rect place;
    SendMessageW(list, LB_GETITEMRECT, row, reinterpret_cast<int64_t>(&place));
    return Intersection(place, ClientOf(list));
  };
  if (seen_part().IsEmpty()) SendMessageW(list, LB_SETTOPINDEX, row, 0);
  ClickInto(list, seen_part(), twice);
}

// A list box, or a combo box whose list is visible, is clicked directly. Otherwise the list must
// be dropped down first.
Step OnRow(int32_t id, int32_t row, bool twice) {
  return WithControl(id, [=](Handle control) {
    const Handle list = GetDlgItem(control, kComboList);
    if (!list || IsWindowVisible(list)) return ClickRow(list ? list : control, row, twice);
    Rect button = ClientOf(control);
    // The drop-down button is as wide as a scroll bar, at the right edge: with a width of 100 and
    // a bar of 17 it begins at 83.
    button.left = button.right - GetSystemMetrics(SM_CXVSCROLL);
    ClickInto(control, button);
    // The click on the button is only queued so far. The row can be clicked once the list has
    // opened, hence in the next step.
    DoNext({[=](const ModalInfo&) { ClickRow(list, row, false); }});
  });
}

}  // namespace

Step SetText(int32_t id, std::u16string text) {
  std::erase(text, u'\n');  // the Enter key makes both characters of a line's end
  return WithControl(id, [text](Handle control) {
    if (const Handle edit = GetDlgItem(control, kComboEdit)) control = edit;
    SetFocus(control);
    // With everything selected, the first typed character replaces the old text. An empty text
    // types nothing, so the Delete key has to remove the selection.
    SendMessageW(control, EM_SETSEL, 0, -1);
    text.empty() ? PressKey(VK_DELETE) : TypeText(text);
  });
}

Step Press(int32_t id) {
  return WithControl(id, [](Handle button) { ClickInto(button, ClientOf(button)); });
}

Step SelectRow(int32_t id, int32_t row) { return OnRow(id, row, false); }
Step DoubleClickRow(int32_t id, int32_t row) { return OnRow(id, row, true); }

// Rows 2, 5 and 7 become: click 2, hold Ctrl, click 5, click 7, release Ctrl. The first click is
// plain and so drops an earlier selection; with Ctrl the others add to it. Without the release,
// Ctrl would stay down for the steps that follow.
Step SelectRows(int32_t id, std::vector<int32_t> rows) {
  std::vector<Step> steps;
  for (int32_t row : rows) {
    steps.push_back(SelectRow(id, row));
    if (steps.size() == 1) steps.push_back([](const ModalInfo&) { HoldKey(VK_CONTROL); });
  }
  if (!rows.empty()) steps.push_back([](const ModalInfo&) { ReleaseKey(VK_CONTROL); });
  return [steps](const ModalInfo&) { DoNext(steps); };
}

Step ClickColumn(int32_t id, int32_t column) {
  return WithControl(id, [=](Handle view) {
    const Handle header = AsHandle(SendMessageW(view, LVM_GETHEADER, 0, 0));
    Rect title, seen = ClientOf(view);
    SendMessageW(header, HDM_GETITEMRECT, column, reinterpret_cast<int64_t>(&title));
    // Titles are measured in the header's coordinates, so the visible area of the view is
    // converted to these. A column scrolled out of it leaves nothing to click.
    MapWindowPoints(view, header, seen);
    seen = Intersection(seen, title);
    seen.IsEmpty() ? Complain("a step saw no such column") : ClickInto(header, seen);
  });
}

// A popup counts when the command is found at any depth inside it. Whether inner entries are
// enabled is asked only when their own menu is open.
static bool LeadsTo(const MenuEntry& entry, uint32_t command) {
  if (!entry.popup) return entry.command == command;
  const std::optional<Menu> menu = CopyOfMenu(entry.popup);
  return menu &&
         std::ranges::any_of(menu->entries, [=](const MenuEntry& inner) { return LeadsTo(inner, command); });
}

// Returns a step that chooses with the keys, beginning at the innermost open menu. What follows in a popup is
// a step of its own.
static Step ChooseEntry(MenuChoice choice) {
  return [choice = std::move(choice)](const ModalInfo& modal) {
    const Modal* open = InnermostModal();
    const Handle handle = open ? open->InnermostMenu() : nullptr;
    // Without an open menu this is an empty one, which ends in the complaint below.
    const Menu menu = CopyOfMenu(handle).value_or(Menu());
    const auto entry = std::ranges::find_if(menu.entries, [&](const MenuEntry& candidate) {
      return candidate.IsEnabled() && (choice.path.empty() ? LeadsTo(candidate, choice.command)
                                                           : candidate.PlainLabel() == choice.path.front());
    });
    if (entry == menu.entries.end()) return Complain("a step found no menu entry to choose");
    // Home goes to the first entry, then one arrow key passes each entry before the wanted one,
    // separators excepted. In New, separator, Open, Save, it takes two to reach Save. A menu bar
    // runs sideways and needs the right arrow.
    PressKey(VK_HOME);
    for (auto before = menu.entries.begin(); before != entry; ++before)
      if (!before->IsSeparator()) PressKey(handle == GetMenu(modal.window) ? VK_RIGHT : VK_DOWN);
    PressKey(VK_RETURN);
    // A path loses its first text with each menu that opens; a command is searched again,
    // unchanged, in the popup just entered.
    if (choice.path.size() > 1) {
      DoNext({ChooseEntry({0, {choice.path.begin() + 1, choice.path.end()}})});
    } else if (choice.path.empty() && entry->popup) {
      DoNext({ChooseEntry(choice)});
    }
  };
}

Step Choose(uint32_t command) { return ChooseEntry({command, {}}); }
Step ChoosePath(std::vector<std::u16string> path) { return ChooseEntry({0, std::move(path)}); }

Step Key(uint32_t key, std::vector<uint32_t> with) {
  return [=](const ModalInfo&) {
    for (uint32_t held : with) HoldKey(held);
    PressKey(key);
    for (uint32_t held : with) ReleaseKey(held);
  };
}

Step Type(std::u16string text) {
  return [=](const ModalInfo&) { TypeText(text); };
}

Step Post(uint32_t message, uint64_t wparam, int64_t lparam) {
  return [=](const ModalInfo& modal) { PostMessageW(modal.window, message, wparam, lparam); };
}

Step Wait(uint32_t milliseconds) {
  return [=](const ModalInfo&) { AdvanceClock(milliseconds); };
}

Step Close() {
  return [](const ModalInfo& modal) {
    // The close command goes through the queue, so the window reacts after the step has returned;
    // a menu is dismissed at once.
    modal.kind == ModalKind::kMenu ? InnermostModal()->Dismiss()
                                   : void(PostMessageW(modal.window, WM_SYSCOMMAND, SC_CLOSE, 0));
  };
}

}  // namespace platform::driver::step
