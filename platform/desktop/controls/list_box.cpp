// "LISTBOX": texts in rows. Scrolling and selecting: rows.h.
#include "platform/desktop/controls/list_box.h"

#include "platform/desktop/graphics.h"
#include "platform/failure_plan.h"
#include "platform/text.h"

namespace platform {
namespace {

// The margin is in pixels, the tab stop in dialog units. Insert refuses more than kMostRows rows.
constexpr int32_t kTextMargin = 4, kUsualTabStop = 32, kMostRows = 1 << 24;

// A null parameter counts as an empty text.
std::u16string_view TextAt(int64_t lparam) {
  return lparam ? reinterpret_cast<const char16_t*>(lparam) : u"";
}

const StandardClass list_box_class{u"LISTBOX", ControlProcedure<ListBox>, CS_DBLCLKS};

}  // namespace

RowControl::Choice ListBox::Choices() const {
  // LBS_NOSEL wins when both styles are set.
  if (Style() & LBS_NOSEL) return Choice::kNone;
  return Style() & LBS_EXTENDEDSEL ? Choice::kMany : Choice::kOne;
}

bool ListBox::Tell(Event event) {
  // The event is the index here, so the codes have to stand in the order of the enum's values.
  // Without LBS_NOTIFY the parent hears nothing and the answer is true.
  constexpr uint32_t kCodes[] = {LBN_SELCHANGE, LBN_DBLCLK, LBN_SETFOCUS, LBN_KILLFOCUS};
  return !(Style() & LBS_NOTIFY) || Notify(kCodes[static_cast<int>(event)]);
}

// ---- Texts

int64_t ListBox::Insert(int32_t row, std::u16string_view text) {
  // A row equal to the count is valid and appends.
  if (row < 0 || row > Count()) return LB_ERR;
  if (Count() == kMostRows || Planned(Operation::kAddToList, text).fails) return LB_ERRSPACE;
  // The text is put in before the base class hears of the row. A refusal above leaves both
  // untouched.
  texts_.emplace(texts_.begin() + row, text);
  RowInserted(row);
  return row;
}

// Returns the row that a text gets in a sorted list: after equal texts.
int32_t ListBox::SortedPlace(std::u16string_view text) const {
  const auto is_before = [](std::u16string_view a, std::u16string_view b) { return CompareNoCase(a, b) < 0; };
  // A text that does not come before the last one is appended without a search, which makes
  // filling in order cheap. The search below relies on the list being sorted.
  if (texts_.empty() || !is_before(text, texts_.back())) return Count();
  return static_cast<int32_t>(std::ranges::upper_bound(texts_, text, is_before) - texts_.begin());
}

int64_t ListBox::Delete(int32_t row) {
  if (!IsRow(row)) return LB_ERR;
  texts_.erase(texts_.begin() + row);
  RowDeleted(row);
  return Count();
}

// Looks for a text from the row after `after` on, and goes on at the first row when it comes to the end.
int64_t ListBox::Find(int32_t after, std::u16string_view text, bool whole) const {
  // With 5 rows and `after` 3, the order is 4, 0, 1, 2, 3, so the starting row itself is tried
  // last. An `after` that is no row, such as -1, starts at row 0.
  const int32_t start = IsRow(after) ? after + 1 : 0;
  for (int32_t passed = 0; passed < Count(); ++passed) {
    const int32_t row = (start + passed) % Count();
    // Unless the whole text has to match, only as many characters as are sought are compared, so
    // an empty text matches the first row looked at.
    if (EqualNoCase(CellText(row, 0).substr(0, whole ? text.npos : text.size()), text)) return row;
  }
  return LB_ERR;
}

int64_t ListBox::SetSelected(int32_t row, bool selected) {
  if (!(Style() & LBS_EXTENDEDSEL) || (row != -1 && !IsRow(row))) return LB_ERR;
  // Row -1 stands for all rows. The caret then stays where it is, as it does when a row is
  // deselected.
  if (row == -1) {
    Mark(0, Count() - 1, selected);
  } else {
    Mark(row, row, selected);
    if (selected) MoveCaret(row);
  }
  return 0;
}

// ---- Drawing

bool ListBox::SetTabStops(uint64_t count, const int32_t* stops) {
  if (!(Style() & LBS_USETABSTOPS) || count > UINT16_MAX || (count > 0 && !stops)) return false;
  // A count of zero empties the stops and thereby brings back the usual distance.
  tab_stops_.assign(stops, stops + count);
  Repaint();
  return true;
}

// Returns a tab stop in pixels. After the last one that was given, more follow at the distance of the first.
int32_t ListBox::TabStop(size_t number) const {
  const int64_t distance = tab_stops_.empty() ? kUsualTabStop : Bounded(tab_stops_[0]);
  const int64_t last = tab_stops_.empty() ? 0 : tab_stops_.back();
  // With stops at 20 and 50, number 2 is 50 + 20 = 70 and number 3 is 90; without any, they are
  // 32, 64, 96.
  const int64_t units = number < tab_stops_.size()
                            ? tab_stops_[number]
                            : last + distance * static_cast<int64_t>(number + 1 - tab_stops_.size());
  // A horizontal dialog unit is a quarter of the low word of the base units: with 8, 70 units are
  // 140 pixels. The product is taken in 64 bits so that it cannot overflow.
  return Bounded(int64_t{Bounded(units)} * LowWord(GetDialogBaseUnits()) / 4);
}

void ListBox::DrawRow(Handle context, int32_t row, const Rect& place) const {
  std::u16string_view text = texts_[row];
  const int32_t left = place.left + kTextMargin;
  for (int32_t x = left, tab = 0; x < place.right; ++tab) {
    // Draws the text piece by piece up to each tab. Without the style the whole text is one piece.
    const std::u16string_view part = text.substr(0, Style() & LBS_USETABSTOPS ? text.find(u'\t') : text.npos);
    Point size;
    GetTextExtentPoint32W(context, part.data(), static_cast<int32_t>(part.size()), size);
    TextOutW(context, x, place.top + (place.Height() - size.y) / 2, part.data(),
             static_cast<int32_t>(part.size()));
    // No tab was left. Past this line there is one, so removing one character more than the piece
    // stays within the text.
    if (part.size() == text.size()) return;
    text.remove_prefix(part.size() + 1);
    // A piece that runs beyond its stop pushes the next one on instead of being drawn over.
    x = std::max(x + Bounded(size.x), left + TabStop(tab));
  }
}

int64_t ListBox::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  const auto row = static_cast<int32_t>(wparam);  // -1 comes in 32 or 64 bits
  switch (message) {
    case LB_ADDSTRING: {
      const std::u16string_view text = TextAt(lparam);
      // Only this message sorts; LB_INSERTSTRING takes the row as given.
      return Insert(Style() & LBS_SORT ? SortedPlace(text) : Count(), text);
    }
    case LB_INSERTSTRING:
      return Insert(row == -1 ? Count() : row, TextAt(lparam));
    case LB_DELETESTRING:
      return Delete(row);
    case LB_RESETCONTENT:
      // Assigning a new vector gives the memory back, which clear() would not do.
      texts_ = std::vector<std::u16string>();
      RowsCleared();
      return 0;
    case LB_GETCOUNT:
      return Count();
    case LB_GETTEXTLEN:
      return IsRow(row) ? static_cast<int64_t>(texts_[row].size()) : LB_ERR;
    case LB_GETTEXT:
      if (!IsRow(row) || !lparam) return LB_ERR;
      // The message tells no buffer size, so the caller has to provide room for the text and its
      // final null, as LB_GETTEXTLEN lets it find out.
      return CopyCut(reinterpret_cast<char16_t*>(lparam), texts_[row].size() + 1, texts_[row]);
    case LB_FINDSTRING:
    case LB_FINDSTRINGEXACT:
      return Find(row, TextAt(lparam), message == LB_FINDSTRINGEXACT);
    case LB_SETCURSEL:
      // Row -1 removes the selection, yet the answer to it is LB_ERR.
      if (row == -1 || IsRow(row)) SelectOnly(row);
      return IsRow(row) ? row : LB_ERR;
    case LB_GETCURSEL:
      return Current();
    case LB_SETSEL:
      // Here the row comes in `lparam` and the state in `wparam`, unlike in the other messages.
      return SetSelected(static_cast<int32_t>(lparam), wparam != 0);
    case LB_GETSEL:
      return IsRow(row) ? IsSelected(row) : LB_ERR;
    case LB_GETTOPINDEX:
      return top_;
    case LB_SETTOPINDEX:
      if (!IsRow(row)) return LB_ERR;
      ScrollTo(row);
      return 0;
    case LB_GETITEMRECT:
      // Row 0 is answered in an empty list too, so the height of a row can be asked before there
      // are texts.
      if (!lparam || (row != 0 && !IsRow(row))) return LB_ERR;
      *reinterpret_cast<Rect*>(lparam) = RowPlace(row);
      return 1;
    case LB_SETTABSTOPS:
      return SetTabStops(wparam, reinterpret_cast<const int32_t*>(lparam));
    default:
      return RowControl::Receive(message, wparam, lparam);
  }
}

}  // namespace platform
