// How lists, combo boxes, bars and menus look, in all their states.
#include "platform/desktop/controls.h"
#include "platform/desktop/resource.h"
#include "tests/support/control_parent.h"
#include "tests/support/picture.h"

namespace {

using namespace platform;
using namespace platform::driver;
using namespace platform::rows;

// Sets up scenes of controls in chosen states and hands each to ExpectPicture with the number
// expected for it. The fixture fixes the monitor, the parent's size and its background, and its
// helpers make and fill the controls. Places, texts, focus and the order of calls are all part of
// a scene, so changing one can change its picture. Pump runs before a picture of controls is
// taken; the menu's picture is taken by a queued step while the menu is open.
class Looks : public ControlParent {
 protected:
  Looks() {
    // Monitor and parent have the same 560 by 340 pixels, and the scenes are laid out within them.
    SetMonitors({{{0, 0, 560, 340}, {0, 0, 560, 340}, true}});
    MoveWindow(parent, 0, 0, 560, 340, true);
    // The parent paints its own background. The result of FillRect tells that the erasing is done;
    // other messages get 0.
    on_message = [](uint32_t message, uint64_t wparam, int64_t) {
      return message == WM_ERASEBKGND &&
             FillRect(AsHandle(wparam), {0, 0, 560, 340}, GetSysColorBrush(COLOR_BTNFACE));
    };
  }

  Handle Sunken(const char16_t* window_class, uint32_t style, Rect place) {
    // The place holds edges, while the call wants width and height.
    return CreateWindowExW(WS_EX_CLIENTEDGE, window_class, u"", WS_CHILD | WS_VISIBLE | style, place.left,
                           place.top, place.Width(), place.Height(), parent, kId, nullptr, nullptr);
  }
  // List boxes and combo boxes differ only in their messages, so these are passed in. Row 1,
  // Canada, gets selected, and the handle is returned so that the call can wrap the creation.
  static Handle Filled(Handle control, uint32_t add, uint32_t select) {
    for (const char16_t* text :
         {u"BE\tBelgium", u"CA\tCanada", u"FR\tFrance", u"JP\tJapan", u"PY\tParaguay", u"SE\tSweden"})
      Send(control, add, 0, text);
    Send(control, select, 1);
    return control;
  }
  Handle List(uint32_t style, Rect place) {
    // LBS_USETABSTOPS makes the tab in the texts a jump to the next stop, which puts code and
    // country in two columns.
    return Filled(Sunken(u"LISTBOX", LBS_USETABSTOPS | style, place), LB_ADDSTRING, LB_SETCURSEL);
  }
  Handle Combo(uint32_t style, Rect place) {
    // The height of a combo box includes its dropped list. Places may therefore overlap, as at y =
    // 10 and y = 45, while the lists are closed.
    return Filled(Add(u"COMBOBOX", WS_VSCROLL | style, place), CB_ADDSTRING, CB_SETCURSEL);
  }
};

TEST_F(Looks, OfListBoxesAndListViews) {
  const Handle many = List(LBS_EXTENDEDSEL | WS_VSCROLL, {10, 10, 180, 100});
  // Adds row 3 to the selection of this list, which also gets the focus.
  Send(many, LB_SETSEL, true, 3);
  SetFocus(many);
  List(WS_VSCROLL, {195, 10, 365, 120});
  List(WS_VSCROLL | WS_DISABLED, {380, 10, 550, 100});
  List(LBS_MULTICOLUMN | WS_HSCROLL, {10, 130, 200, 200});
  const Handle view = Sunken(u"SysListView32", LVS_REPORT | LVS_SHOWSELALWAYS, {215, 130, 550, 270});
  Send(view, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LVS_EX_FULLROWSELECT);
  for (const ListViewColumn& column :
       {ListViewColumn{110, u"Module"}, {90, u"Version"}, {160, u"Description"}})
    Send(view, LVM_INSERTCOLUMN, 9, &column);
  for (int32_t row = 0; row < 8; ++row) {
    Texts cells{u"library", u"8.0.1", u"What it is good for"};
    for (int32_t column = 0; column < 3; ++column) {
      const ListViewItem cell{row, column, cells[column].data(), 0};
      // Column 0 has to come first: it creates the row, and the others only fill in its cells.
      Send(view, column ? LVM_SETITEMTEXT : LVM_INSERTITEM, row, &cell);
    }
  }
  const HeaderItem sorted{HDF_SORTUP};
  Send(AsHandle(Send(view, LVM_GETHEADER)), HDM_SETITEM, 0, &sorted);
  // Sent straight to the view because the focus is in the first list; a key typed by the driver
  // would go there.
  Send(view, WM_KEYDOWN, VK_DOWN);
  Pump();
  ExpectPicture(nullptr, 4211454918);
}

TEST_F(Looks, OfComboBoxesAndBars) {
  SetFocus(Combo(CBS_DROPDOWNLIST, {10, 10, 180, 100}));
  Combo(CBS_DROPDOWN, {195, 10, 365, 100});
  Combo(CBS_DROPDOWNLIST | WS_DISABLED, {380, 10, 550, 100});
  Combo(CBS_DROPDOWN | WS_DISABLED, {380, 45, 550, 100});
  Combo(CBS_SIMPLE, {195, 45, 365, 150});
  const Handle dropped = Combo(CBS_DROPDOWNLIST, {10, 45, 180, 150});
  // The same group is drawn twice, enabled at y = 170 and disabled at y = 205.
  for (const uint32_t state : {0u, WS_DISABLED}) {
    const int32_t y = state ? 205 : 170;
    const Handle edit = Sunken(u"EDIT", state, {10, y, 70, y + 24});
    const Handle arrows = Add(u"msctls_updown32", state, {70, y, 87, y + 24});
    Send(arrows, UDM_SETBUDDY, AsNumber(edit));
    Send(arrows, UDM_SETPOS32, 0, 12);
    const Handle bar = Add(u"SCROLLBAR", state, {110, y, 365, y + 17});
    // The range must be set before the position, which is clamped to it; a new bar's range is
    // empty.
    SetScrollRange(bar, SB_CTL, 0, 100, true);
    SetScrollPos(bar, SB_CTL, 30, true);
  }
  const Handle status = Add(u"msctls_statusbar32", 0, {0, 318, 560, 340});
  // These are right edges, and -1 stretches the last part to the end of the bar.
  const int32_t edges[] = {400, -1};
  Send(status, SB_SETPARTS, 2, edges);
  Send(status, SB_SETTEXT, 0, u"Ready");
  Send(status, SB_SETTEXT, 1, u"Line 3 of 12");
  Send(dropped, CB_SHOWDROPDOWN, true);
  Pump();
  ExpectPicture(nullptr, 2206772747);
}

TEST_F(Looks, OfMenus) {
  // The menus refer to one another's arrays, so inner ones come first. They are static because a
  // constexpr object may only point to static storage.
  static constexpr MenuItem kRecent[] = {Command(1, u"Customers"), Command(2, u"Orders"),
                                         Command(3, u"Stock", MF_MENUBARBREAK), Command(4, u"Staff")};
  static constexpr MenuItem kFile[] = {Command(5, u"&Open...\tCtrl+O"),
                                       Command(6, u"&Save\tCtrl+S", MF_GRAYED),
                                       Separator(),
                                       Command(7, u"&Keep a copy", MF_CHECKED),
                                       Popup(u"&Recent", kRecent),
                                       Separator(),
                                       Command(8, u"E&xit")};
  static constexpr MenuItem kBar[] = {Popup(u"&File", kFile), Command(9, u"&Edit"),
                                      Command(10, u"&Help", MF_GRAYED)};
  // Offers the bar as menu number 1, which LoadMenuW then finds, so it must exist before that
  // call.
  const Resource table(nullptr, 1, kBar);
  SetWindowLongW(parent, GWL_STYLE, GetWindowLongW(parent, GWL_STYLE) | WS_CAPTION | WS_SYSMENU);
  SetWindowTextW(parent, u"Sales");
  SetMenu(parent, LoadMenuW(nullptr, 1));
  // Queued before F10 because the open menu runs its own loop inside Pump. F opens File and R
  // opens Recent, then the picture is taken with both open.
  QueueSteps(
      {step::Type(u"fr"), [](const ModalInfo&) { ExpectPicture(nullptr, 2132300900); }, step::Close()});
  PressKey(VK_F10);
  Pump();
  // If the menu had not opened, the picture step would still be waiting and nothing would have
  // been compared.
  EXPECT_EQ(StepsLeft(), 0u);
}

}  // namespace
