// The dialogs in which the user picks one entry of a choice list, or several. Row n of the list box is entry
// n.
#include "resources/choice_dialog.h"

#include <string>

#include "environment/windows/dialog_base.h"
#include "environment/windows/window_state.h"
#include "fields/choices/choice_task.h"
#include "fields/choices/choice_text.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/measure.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/vs.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kSortedRows = Place(Module::CHOICE, 14);
// Both are negative, so a single test for an answer below 0 finds either cancellation, while row 0
// stays a valid answer.
constexpr int64_t kNoRow = LB_ERR, kSeveralCancelled = -2;

// What a dialog works on. The list and the value are copies, since the caller's may change while it is open.
struct Choosing {
  // The padding lets the dialogs write size() characters through data(); a terminator behind them
  // falls on the string's own.
  std::u16string list, value;  // the value is padded to the caller's length
  const char16_t* title;
  uint32_t type;
};

int64_t AsParameter(const void* address) { return reinterpret_cast<int64_t>(address); }

// Returns the row to select: that of the value, else the first whose code or description begins like it, else
// the first of all. Enter takes the selected row.
uint32_t RowFor(const Choosing& choosing, ChoiceRules rules) {
  // An exact code wins over an earlier entry that merely begins like the value. The reader stays
  // on the entry it found, so its index is the row.
  if (ChoiceReader entry(choosing.list.c_str(), rules); FindTypedCode(entry, choosing.value))
    return entry.index();
  // Without trimming, the padding would take part in the comparison. A blank value becomes empty,
  // and since every text begins with that, the first entry is taken.
  const std::u16string_view typed = TrimLeft(TrimRight(choosing.value));
  // For "ab", the text "Abel" is cut to "Ab" and matches, while the shorter "a" does not.
  const auto begins_like_it = [&](std::u16string_view text) {
    return EqualNoCase(text.substr(0, typed.size()), typed);
  };
  ChoiceReader entry(choosing.list.c_str(), rules);
  return entry.Find([&] { return begins_like_it(entry->code) || begins_like_it(entry->description); })
             ? entry.index()
             : 0;
}

// Fills the list box and returns the width of its widest row.
int32_t FillRows(Handle dialog, const Choosing& choosing) {
  const Handle rows = GetDlgItem(dialog, kChoiceRows);
  const TextMeasure measure(reinterpret_cast<Handle>(SendMessageW(rows, WM_GETFONT, 0, 0)));
  const bool takes_several = IsMultipleChoice(choosing.type);
  int32_t widest_code = 0, widest_description = 0;
  std::u16string row;
  SendMessageW(rows, LB_RESETCONTENT, 0, 0);
  const ChoiceRules rules = ChoiceRules::Current();
  for (ChoiceReader entry(choosing.list.c_str(), rules); entry.Next();) {
    widest_code = std::max(widest_code, measure.Width(entry->code));
    widest_description = std::max(widest_description, measure.Width(entry->description));
    row.assign(entry->code).append(1, u'\t').append(entry->description);
    SendMessageW(rows, LB_ADDSTRING, 0, AsParameter(row.c_str()));
    // The row just added has the entry's number, so it can be selected at once. The copy gives the
    // code a terminator.
    if (takes_several && ChoiceIsCodeInAnswerB(choosing.value.c_str(), std::u16string(entry->code).c_str(),
                                               kFldMultipleChoice))
      SendMessageW(rows, LB_SETSEL, true, entry.index());
  }
  if (!takes_several) SendMessageW(rows, LB_SETCURSEL, RowFor(choosing, rules), 0);
  const int32_t tab = widest_code + 4 * measure.Width(u" ");
  // Tab stops count in quarters of the base width, which is in the low word: 100 pixels at a base
  // width of 8 make 100 * 4 / 8 = 50 units.
  const int32_t tab_in_dialog_units = tab * 4 / static_cast<int32_t>(GetDialogBaseUnits() & 0xFFFF);
  SendMessageW(rows, LB_SETTABSTOPS, 1, AsParameter(&tab_in_dialog_units));
  return tab + widest_description;
}

// The place is relative to `parent`, or to the screen if that is null, as MoveWindow expects for
// child and top-level windows.
void MoveAndEnlarge(Handle window, Handle parent, int32_t to_the_right, int32_t wider, int32_t higher) {
  const Rect place = PlaceIn(parent, window);
  MoveWindow(window, place.left + to_the_right, place.top, place.Width() + wider, place.Height() + higher,
             true);
}

// Returns the height that the list box lacks to show its last visible row whole.
int32_t MissingHeight(Handle rows) {
  Rect room, row;
  GetClientRect(rows, room);
  SendMessageW(rows, LB_GETITEMRECT, 0, AsParameter(&row));
  // With rows of 16 and a room of 100, 4 pixels of a row show and 12 are missing; with a room of
  // 96 the outer remainder turns 16 into 0. An empty list box has no row to measure and must not
  // lead to a division by 0.
  return row.IsEmpty() ? 0 : (row.Height() - room.Height() % row.Height()) % row.Height();
}

void MakeRoomFor(Handle dialog, int32_t widest_row) {
  const Handle rows = GetDlgItem(dialog, kChoiceRows);
  int32_t character = 0, line = 0;
  VsCnvChrPosToPixF(nullptr, 1, 1, &character, &line);
  const int32_t missing =
      widest_row + GetSystemMetrics(SM_CXVSCROLL) + 8 * character - PlaceIn(dialog, rows).Width();
  const int32_t spare = GetSystemMetrics(SM_CXFULLSCREEN) - 2 * character - PlaceIn(nullptr, dialog).Width();
  // The dialog never shrinks and never grows beyond the spare width: 120 missing and 80 spare give
  // 80, and -30 missing gives 0.
  const int32_t wider = std::max(std::min(missing, spare), 0), higher = MissingHeight(rows);
  // Dialog and list box grow by the same amounts, and the buttons move right by the added width,
  // so the distances to the right edge stay as they were.
  MoveAndEnlarge(dialog, nullptr, 0, wider, higher);
  MoveAndEnlarge(rows, dialog, 0, wider, higher);
  for (int32_t button : {IDOK, IDCANCEL}) MoveAndEnlarge(GetDlgItem(dialog, button), dialog, wider, 0, 0);
  if (wider > 0) WutCenterWndV(nullptr, dialog);
}

void Open(Handle dialog, const Choosing& choosing) {
  // A null title keeps the dialog's own. An empty one does so only for a single choice; with
  // several it clears the title.
  if (choosing.title && (*choosing.title || IsMultipleChoice(choosing.type)))
    SetWindowTextW(dialog, choosing.title);
  // The rows must be in the list box first, since both their width and their height decide the new
  // size.
  MakeRoomFor(dialog, FillRows(dialog, choosing));
  SetFocus(GetDlgItem(dialog, kChoiceRows));
}

// Handles the messages that both dialogs treat alike. `obey` gets the commands.
template <class Obey>
int64_t Receive(Handle dialog, uint32_t message, uint64_t wparam, Obey obey) {
  if (message != WM_INITDIALOG && message != WM_COMMAND) return false;
  Choosing* choosing = DialogState<Choosing>(dialog);
  if (!choosing || !_ChoiceTaskS::Current()) {
    EndDialog(dialog, kDialogNotAnswered);
    return true;
  }
  if (message == WM_INITDIALOG) {
    Open(dialog, *choosing);
    // False keeps Windows from setting the focus itself, which would undo the choice of the list
    // box in Open.
    return false;
  }
  obey(*choosing, static_cast<int32_t>(wparam & 0xFFFF), static_cast<uint32_t>(wparam >> 16 & 0xFFFF));
  return true;
}

}  // namespace

// OK and a double click on a row take the selected row, and the dialog's answer is its number. The
// code goes into the copy of the value, not to the caller.
int64_t ChoiceProcessSChoiceDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  return Receive(dialog, message, wparam, [&](Choosing& choosing, int32_t control, uint32_t notice) {
    if (control == IDCANCEL) EndDialog(dialog, kNoRow);
    if (control != IDOK && (control != kChoiceRows || notice != LBN_DBLCLK)) return;
    const int64_t row = SendMessageW(GetDlgItem(dialog, kChoiceRows), LB_GETCURSEL, 0, 0);
    // Without a selected row, as in an empty list, the dialog stays open.
    if (row == kNoRow) return;
    ChoiceFindNChoiceCodeF(choosing.list.c_str(), static_cast<uint32_t>(row), choosing.value.data(),
                           static_cast<uint32_t>(choosing.value.size()));
    EndDialog(dialog, row);
  });
}

// OK is accepted without any selected row, too, and then leaves a blank value. A double click does
// nothing here.
int64_t ChoiceProcessMChoiceDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  return Receive(dialog, message, wparam, [&](Choosing& choosing, int32_t control, uint32_t) {
    if (control == IDCANCEL) EndDialog(dialog, kSeveralCancelled);
    if (control != IDOK) return;
    ChoiceGetMChoiceValFromListBoxF(GetDlgItem(dialog, kChoiceRows), choosing.list.c_str(),
                                    choosing.value.data(), static_cast<uint32_t>(choosing.value.size()));
    EndDialog(dialog, 0);
  });
}

// Writes the codes of the selected rows with commas between them and fills up with blanks. The
// buffer needs room for `length` characters and a terminator. An item that does not fit is left
// out and makes the result 1, but later, shorter ones may still be written.
int32_t ChoiceGetMChoiceValFromListBoxF(WindowHandle list_box, const char16_t* list, char16_t* screen_value,
                                        uint32_t length) {
  if (!screen_value) return 1;
  // Sorting by the list box would break the rule that row n is entry n, on which the loop below
  // relies.
  if (GetWindowLongW(list_box, GWL_STYLE) & LBS_SORT) ReportAndBreak(kBadParameter, kSortedRows);
  TextSink sink(screen_value, length);
  bool all_fit = true;
  for (ChoiceReader entry(list, ChoiceRules::Current()); entry.Next();) {
    if (SendMessageW(list_box, LB_GETSEL, entry.index(), 0) > 0)
      all_fit &= WriteChoiceItem(sink, entry->code, sink.length() == 0);
  }
  FillWithBlanks(screen_value + sink.length(), screen_value + length);
  screen_value[length] = 0;
  return all_fit ? 0 : 1;
}

// Returns 0 after a choice; otherwise 1 for a multiple choice and -1 for a single one, with the
// caller's value unchanged. The buffer needs `length` + 1 characters.
int32_t ChoiceOpenChoiceListDlgWithTitleF(WindowHandle parent, const char16_t* list, uint32_t type,
                                          char16_t* screen_value, uint32_t length, const char16_t* title) {
  const bool takes_several = IsMultipleChoice(type);
  const int32_t cancelled = takes_several ? 1 : -1;
  if (!screen_value) return cancelled;
  Choosing choosing = {std::u16string(TextOrEmpty(list)),
                       {screen_value, wcsnlen(screen_value, length)},
                       title,
                       takes_several ? kFldMultipleChoice : kFldAlphanumericChoice};
  choosing.value.resize(length, kBlank);

  const Handle focus = GetFocus();
  const int64_t answer =
      takes_several ? ShowDialog(kMultipleChoiceDialog, parent, ChoiceProcessMChoiceDlgMsgB, &choosing)
                    : ShowDialog(kSingleChoiceDialog, parent, ChoiceProcessSChoiceDlgMsgB, &choosing);
  // The window that had the focus may have been destroyed while the dialog was open.
  if (IsWindow(focus)) SetFocus(focus);
  if (answer < 0) return cancelled;
  CopyCut(screen_value, size_t{length} + 1, choosing.value);
  return 0;
}

int32_t ChoiceOpenChoiceListDlgF(const char16_t* list, uint32_t type, char16_t* screen_value,
                                 uint32_t length) {
  return ChoiceOpenChoiceListDlgWithTitleF(MisGetFatherWndH(), list, type, screen_value, length, nullptr);
}
