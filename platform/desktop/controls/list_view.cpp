// "SysListView32" in report style: rows of cells under the titles of a "SysHeader32", its child, which keeps
// the columns. Scroll bars come when they are needed. Scrolling down and selecting: rows.h.
#include <numeric>

#include "platform/desktop/controls.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/controls/rows.h"
#include "platform/desktop/measure.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "platform/failure_plan.h"
#include "platform/text.h"

namespace platform {
namespace {

// 256 columns of at most 32768 pixels make 2^23 together, so sums of widths fit into int32_t.
constexpr int32_t kCellMargin = 6, kArrowRoom = 14, kWidestColumn = 1 << 15, kMostColumns = 256;

void DrawCell(Handle context, std::u16string_view text, Rect place) {
  // DT_NOPREFIX shows an ampersand as it is instead of underlining the next character.
  DrawTextW(context, text.data(), static_cast<int32_t>(text.size()), place,
            DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
}

// Owns the columns for the list view too, which looks this control up through its window and reads
// and changes `columns` directly. There is no second copy to keep in step.
class Header : public Control {
 public:
  using Control::Control;

  struct Column {
    std::u16string title;
    int32_t width;
    uint32_t format = 0;
  };
  std::vector<Column> columns;

  // The number of columns is a valid argument as well and gives the width of all together.
  int32_t LeftOf(size_t column) const {
    int32_t left = 0;
    for (size_t before = 0; before < column; ++before) left += columns[before].width;
    return left;
  }

  Rect TitlePlace(size_t column) const {
    const Rect client = Client();
    return column < columns.size() ? Rect{LeftOf(column), 0, LeftOf(column + 1), client.bottom} : Rect{};
  }

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    const auto item = reinterpret_cast<HeaderItem*>(lparam);
    switch (message) {
      case HDM_GETITEM:
        if (!item || wparam >= columns.size()) return false;
        // Only the format, which holds the sort arrow, is passed in either direction; the other
        // fields of the item stay as they are.
        item->format = columns[wparam].format;
        return true;
      case HDM_SETITEM:
        if (!item || wparam >= columns.size()) return false;
        columns[wparam].format = item->format;
        Repaint();
        return true;
      case HDM_GETITEMRECT:
        if (!lparam || wparam >= columns.size()) return false;
        *reinterpret_cast<Rect*>(lparam) = TitlePlace(wparam);
        return true;
      case WM_LBUTTONDOWN:
        pressed_ = ColumnAt(PointOf(lparam));
        // With the capture, the release of the button arrives here even when the mouse has left
        // the header.
        if (pressed_ >= 0) SetCapture(window_);
        Repaint();
        return 0;
      case WM_LBUTTONUP:
        Release(PointOf(lparam));
        return 0;
      default:
        return ReceiveUsual(message, wparam, lparam);
    }
  }

 private:
  int32_t ColumnAt(Point place) const {
    for (size_t column = 0; column < columns.size(); ++column)
      if (TitlePlace(column).Contains(place)) return static_cast<int32_t>(column);
    return -1;
  }

  // Tells the parent of the list view that a title was clicked, in the name of the list view.
  void Release(Point place) {
    // The pressed column is forgotten before anything else happens, so a release without a press
    // on a title does nothing.
    const int32_t column = std::exchange(pressed_, -1);
    if (column < 0) return;
    ReleaseCapture();
    Repaint();
    // A click counts only if the button comes up over the title on which it went down.
    if (ColumnAt(place) != column) return;
    const Handle view = GetParent(window_);
    const auto id = static_cast<uint64_t>(GetDlgCtrlID(view));
    // The item is -1 because a title belongs to no row. The notice may live on the stack, since
    // SendMessageW returns only after it has been handled.
    ListViewNotice notice{{view, id, LVN_COLUMNCLICK}, -1, column};
    SendMessageW(GetParent(view), WM_NOTIFY, id, reinterpret_cast<int64_t>(&notice));
  }

  void Paint(Handle context) override {
    const Rect client = Client();
    const uint32_t ink = look::Ink(IsEnabled());
    const Handle line = GetSysColorBrush(COLOR_BTNSHADOW);
    look::Fill(context, client, look::LightFace());
    SetBkMode(context, TRANSPARENT);
    SetTextColor(context, ink);
    for (size_t column = 0; column < columns.size(); ++column) {
      const Rect place = TitlePlace(column);
      const uint32_t order = columns[column].format & (HDF_SORTUP | HDF_SORTDOWN);
      Rect text = place.Shrunk(kCellMargin, 0);
      if (static_cast<int32_t>(column) == pressed_) look::Fill(context, place, look::IdleSelection());
      if (order) {
        // The title gives up the room of the arrow, so a long one is cut off before it.
        text.right = place.right - kArrowRoom;
        look::Arrow(context, {text.right, place.top, place.right - 3, place.bottom},
                    order == HDF_SORTDOWN ? look::Direction::kDown : look::Direction::kUp, ink);
      }
      DrawCell(context, columns[column].title, text);
      FillRect(context, {place.right - 1, place.top + 3, place.right, place.bottom - 4}, line);
    }
    // Comes last, because the fill of a pressed title reaches down over this line.
    FillRect(context, {0, client.bottom - 1, client.right, client.bottom}, line);
  }

  int32_t pressed_ = -1;
};

// Keeps the cells by row, while the header keeps the columns. A row may have fewer cells than
// there are columns: InsertRow makes only the first, SetCell adds others on demand, and CellText
// reads the missing ones as empty.
class ListView : public RowControl {
 public:
  using RowControl::RowControl;
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override;

  std::u16string_view CellText(int32_t row, int32_t column) const override {
    return static_cast<size_t>(column) < rows_[row].size() ? rows_[row][column] : std::u16string_view(u"");
  }
  int32_t Columns() const override {
    // Without a header there are no columns, and LeftOf(0) does not ask for one, so
    // LeftOf(Columns()) works in that case too.
    const Header* header = FindControl<Header>(header_);
    return header ? static_cast<int32_t>(header->columns.size()) : 0;
  }

 private:
  int32_t HeaderHeight() const { return RowHeight() + 3; }
  Rect RowsArea() const override { return {0, HeaderHeight(), client_.right, client_.bottom}; }
  bool IsLit(int32_t row) const override {
    return IsSelected(row) && (Style() & LVS_SHOWSELALWAYS || !IsDimmed());
  }
  int32_t LeftOf(int32_t column) const { return column ? FindControl<Header>(header_)->LeftOf(column) : 0; }
  bool IsColumn(int32_t column) const { return column >= 0 && column < Columns(); }
  bool IsCell(const ListViewItem* cell) const {
    // Column 0 is valid even before there are columns, since each row gets its first cell when it
    // is inserted.
    return cell && IsRow(cell->item) && (cell->column == 0 || IsColumn(cell->column));
  }

  void DrawRow(Handle context, int32_t row, const Rect& place) const override;
  void LayOut() override;
  void ScrollSideways(int64_t left);
  int64_t InsertColumn(int32_t column, const ListViewColumn* description);
  bool SetColumnWidth(int32_t column, int32_t width);
  int64_t InsertRow(const ListViewItem* item);
  bool SetCell(const ListViewItem* cell);
  bool Sort(ListViewCompare compare, int64_t context);

  std::vector<std::vector<std::u16string>> rows_;
  Handle header_ = nullptr;
  int32_t left_ = 0;  // pixels scrolled out of view
  // `changes_` counts what alters the number or order of the rows, so that Sort can notice it. New
  // text in a cell does not count.
  uint32_t extended_style_ = 0, changes_ = 0;
};

void ListView::DrawRow(Handle context, int32_t row, const Rect& place) const {
  for (int32_t column = 0; column < Columns(); ++column) {
    const Rect cell{LeftOf(column) - left_, place.top, LeftOf(column + 1) - left_, place.bottom};
    // Without full row selection only the first cell stays lit. Once at column 1 is enough: the
    // fill reaches to the end of the row, and the text color stays set for the cells that follow.
    if (column == 1 && IsLit(row) && !(extended_style_ & LVS_EX_FULLROWSELECT)) {
      FillRect(context, {cell.left, cell.top, place.right, cell.bottom}, GetSysColorBrush(COLOR_WINDOW));
      SetTextColor(context, look::Ink(IsEnabled(), COLOR_WINDOWTEXT));
    }
    DrawCell(context, CellText(row, column), cell.Shrunk(kCellMargin, 0));
  }
}

// Shows the scroll bars that are needed. Each takes room from the other direction, so both are decided by the
// room that there is without them.
void ListView::LayOut() {
  const int32_t bar_width = GetSystemMetrics(SM_CXVSCROLL), bar_height = GetSystemMetrics(SM_CYHSCROLL);
  GetClientRect(window_, client_);
  // A bar that is there now has already shrunk the client area, so its size is added back.
  // Otherwise the bars would influence their own decision and could flicker.
  const int32_t spare_width = client_.right + (Style() & WS_VSCROLL ? bar_width : 0) - LeftOf(Columns());
  const int64_t spare_height =
      RowsArea().Height() + (Style() & WS_HSCROLL ? bar_height : 0) - int64_t{Count()} * RowHeight();
  // In a window without a client area nobody knows the room that there is without bars.
  const bool has_room = client_.right > 0 && client_.bottom > 0;
  // Bars can call for each other. With bars of 17, 10 pixels of spare width and rows 30 too high,
  // the vertical bar is needed, and as it takes 17 of the 10, so is the horizontal one.
  const bool vertical = spare_height < (spare_width < 0 ? bar_height : 0);
  const bool horizontal = spare_width < (vertical ? bar_width : 0);
  const uint32_t bars = (vertical ? WS_VSCROLL : 0) | (horizontal ? WS_HSCROLL : 0);
  if (has_room && (Style() & (WS_VSCROLL | WS_HSCROLL)) != bars) {
    SetWindowLongPtrW(window_, GWL_STYLE, (Style() & ~(WS_VSCROLL | WS_HSCROLL)) | bars);
    UpdateFrame(window_);
  }
  RowControl::LayOut();
  // Widths may have changed, so the old position is limited anew, and the header is moved along
  // with it.
  ScrollSideways(left_);
}

void ListView::ScrollSideways(int64_t left) {
  const int32_t width = LeftOf(Columns());
  // With columns 500 wide in a window of 300, at most 200 can be scrolled away. The inner maximum
  // keeps the upper limit from falling below the lower one when everything fits.
  left_ = static_cast<int32_t>(std::clamp<int64_t>(left, 0, std::max(0, width - client_.right)));
  SetScrollLines(window_, SB_HORZ, width, client_.right, left_);
  Repaint();
  InvalidateRect(header_, nullptr, false);
  // The header window itself is shifted to the left and widened by the same amount. So its right
  // edge stays at that of the client area, and its titles need no knowledge of the scrolling.
  MoveWindow(header_, -left_, 0, left_ + client_.right, HeaderHeight(), true);
}

int64_t ListView::InsertColumn(int32_t column, const ListViewColumn* description) {
  Header* header = FindControl<Header>(header_);
  if (!header || !description || column < 0 || Columns() == kMostColumns) return -1;
  // A number beyond the last column appends.
  column = std::min(column, Columns());
  if (column < Columns()) {
    // The cells to the right move along with their titles. Rows that end before the new column
    // need nothing, nor does a column at the end, since missing cells read as empty.
    for (std::vector<std::u16string>& cells : rows_)
      if (static_cast<size_t>(column) < cells.size()) cells.emplace(cells.begin() + column);
  }
  header->columns.insert(
      header->columns.begin() + column,
      {description->title ? description->title : u"", std::clamp(description->width, 0, kWidestColumn)});
  LayOut();
  return column;
}

bool ListView::SetColumnWidth(int32_t column, int32_t width) {
  if (!IsColumn(column)) return false;
  Header::Column& record = FindControl<Header>(header_)->columns[column];
  // Any negative width fits the column to its content. A title 40 wide needs 40 + 6 + 14 = 60 and
  // a cell 50 wide needs 50 + 12 = 62, so the column gets 62.
  if (width < 0) {
    const TextMeasure measure(font_);
    width = measure.Width(record.title) + kCellMargin + kArrowRoom;
    for (int32_t row = 0; row < Count(); ++row)
      width = std::max(width, measure.Width(CellText(row, column)) + 2 * kCellMargin);
  }
  // Only the upper limit is left to apply, as a negative width has been replaced by now.
  record.width = std::min(width, kWidestColumn);
  LayOut();
  return true;
}

int64_t ListView::InsertRow(const ListViewItem* item) {
  if (!item || item->item < 0) return -1;
  const std::u16string text = item->text ? item->text : u"";
  // Refuses before anything has changed, so a failed insertion leaves the list as it was.
  if (Planned(Operation::kAddToList, text).fails) return -1;
  const int32_t row = std::min(item->item, Count());
  rows_.insert(rows_.begin() + row, {text});
  ++changes_;
  RowInserted(row);
  // Once the vertical bar is there, one more row cannot change which bars are needed, so filling a
  // long list does not lay it out each time.
  if (!(Style() & WS_VSCROLL)) LayOut();
  return row;
}

bool ListView::SetCell(const ListViewItem* cell) {
  if (!IsCell(cell)) return false;
  std::vector<std::u16string>& cells = rows_[cell->item];
  // Fills the gap up to the column with empty cells: writing column 3 of a row with one cell makes
  // it four. The row never gets shorter.
  cells.resize(std::max<size_t>(cells.size(), cell->column + 1));
  cells[cell->column] = cell->text ? cell->text : u"";
  Repaint();
  return true;
}

// Sorts the rows. They stay where they are until their order is known, and altogether when the comparison has
// changed the list.
bool ListView::Sort(ListViewCompare compare, int64_t context) {
  if (!compare) return false;
  // The comparison is a function of the program and may send messages to this very list, so the
  // count is remembered.
  const uint32_t changes = changes_;
  auto ask = [&](int32_t first, int32_t second) {
    // After a change the row numbers no longer mean the same rows. The rest of the sort then gets
    // 0 for an answer, without calling the comparison again.
    return changes_ == changes && IsWindow(window_) ? compare(first, second, context) : 0;
  };
  std::vector<int32_t> order(rows_.size());
  std::iota(order.begin(), order.end(), 0);
  // Sorts row numbers, not rows, because the comparison is given numbers and may read their cells
  // meanwhile. qsort_s takes a plain function, so `ask` travels as its context.
  qsort_s(
      order.data(), order.size(), sizeof order[0],
      [](void* asking, const void* first, const void* second) {
        return (*static_cast<decltype(ask)*>(asking))(*static_cast<const int32_t*>(first),
                                                      *static_cast<const int32_t*>(second));
      },
      &ask);
  // The increment counts this sort as a change too. Should it have been started from within the
  // comparison of another sort, that one gives up.
  if (changes_++ != changes || !IsWindow(window_)) return false;
  std::vector<std::vector<std::u16string>> sorted;
  sorted.reserve(order.size());
  // An entry tells which former row comes to its place: if order[0] is 4, row 4 becomes the first.
  // The base class gets the same list, after the rows have moved.
  for (int32_t row : order) sorted.push_back(std::move(rows_[row]));
  rows_ = std::move(sorted);
  RowsReordered(order);
  return true;
}

int64_t ListView::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  // A row or a column, depending on the message.
  const auto number = static_cast<int32_t>(wparam);
  switch (message) {
    case WM_CREATE:
      header_ = CreateWindowExW(0, u"SysHeader32", u"", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, window_, 0,
                                nullptr, nullptr);
      // An answer of -1 to WM_CREATE makes the creation of the window fail.
      if (!header_) return -1;
      break;
    case WM_SETFONT:
      // The header needs the font as well; the message then goes on to the base class, as
      // WM_ENABLE does below.
      SendMessageW(header_, message, wparam, lparam);
      break;
    case WM_ENABLE:
      EnableWindow(header_, wparam != 0);
      break;
    case WM_HSCROLL:
      ScrollSideways(ScrolledPosition(window_, message, wparam, 2 * character_width_));
      return 0;
    case WM_KEYDOWN:
      // The other keys move the caret, or whatever else RowControl makes of them.
      if (wparam != VK_LEFT && wparam != VK_RIGHT) break;
      ScrollSideways(left_ + (wparam == VK_LEFT ? -4 : 4) * character_width_);
      return 0;
    case LVM_GETHEADER:
      return AsNumber(header_);
    case LVM_GETITEMCOUNT:
      return Count();
    case LVM_SETEXTENDEDLISTVIEWSTYLE: {
      // A mask of zero means all bits. With any other, only the bits in it change: a mask of
      // LVS_EX_FULLROWSELECT and a value of 0 clear just that style. The answer is the former
      // style.
      const uint32_t mask = wparam ? static_cast<uint32_t>(wparam) : ~0u;
      Repaint();
      return std::exchange(extended_style_,
                           (extended_style_ & ~mask) | (static_cast<uint32_t>(lparam) & mask));
    }
    case LVM_INSERTCOLUMN:
      return InsertColumn(number, reinterpret_cast<const ListViewColumn*>(lparam));
    case LVM_SETCOLUMNWIDTH:
      // Read with its sign, so that a request to fit the content stays negative.
      return SetColumnWidth(number, SignedLowWord(lparam));
    case LVM_INSERTITEM:
      return InsertRow(reinterpret_cast<const ListViewItem*>(lparam));
    case LVM_DELETEALLITEMS:
      rows_.clear();
      ++changes_;
      RowsCleared();
      // Without rows the vertical bar may go, so the layout follows after the base class has heard
      // of the clearing. The columns stay.
      LayOut();
      return true;
    case LVM_SETITEMTEXT:
    case LVM_GETITEMTEXT: {
      if (!lparam) return 0;
      // The row comes in `wparam` and replaces the one in the description. That is done in a copy,
      // which leaves the caller's structure unchanged.
      ListViewItem cell = *reinterpret_cast<const ListViewItem*>(lparam);
      cell.item = number;
      if (message == LVM_SETITEMTEXT) return SetCell(&cell);
      if (!cell.text || cell.size <= 0) return 0;
      // A cell that does not exist gives an empty text, so the buffer is filled in any case.
      return CopyCut(cell.text, cell.size, IsCell(&cell) ? CellText(cell.item, cell.column) : u"");
    }
    case LVM_SORTITEMSEX:
      return Sort(reinterpret_cast<ListViewCompare>(lparam), static_cast<int64_t>(wparam));
    default:
      break;
  }
  return RowControl::Receive(message, wparam, lparam);
}

// Without CS_DBLCLKS the second of two quick clicks arrives as another WM_LBUTTONDOWN, so each of
// them counts as a click on the title.
const StandardClass header_class{u"SysHeader32", ControlProcedure<Header>, 0};
const StandardClass list_view_class{u"SysListView32", ControlProcedure<ListView>, CS_DBLCLKS};

}  // namespace
}  // namespace platform
