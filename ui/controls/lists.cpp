// Choice lists in list boxes and combo boxes. A row is a code, a tab and its description. Of these an
// editable combo box takes the code into its text.
#include "ui/controls/lists.h"

#include "fields/choices/choice_text.h"
#include "siblings/controls.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

struct ListWindow::Messages {
  uint32_t sorted_style, reset, add, insert, select, selection, count, set_tab_stops, find, find_exact, text,
      text_length;
};

namespace {

constexpr uint32_t kNoList = Place(Module::CTLVAL, 10);
constexpr int32_t kBlanksBehindCodes = 4;

// Measures texts in the system font, in which the stops of tabs are counted.
class Ruler {
 public:
  explicit Ruler(Handle window) : window_(window), context_(GetDC(window)) {}
  ~Ruler() { ReleaseDC(window_, context_); }
  Ruler(const Ruler&) = delete;

  int32_t Width(std::u16string_view text) const {
    Point size;
    GetTextExtentPoint32W(context_, text.data(), static_cast<int32_t>(text.size()), size);
    return size.x;
  }

 private:
  const Handle window_, context_;
};

// Returns where the descriptions begin, in dialog units.
int32_t TabStop(Handle window, const char16_t* list) {
  const Ruler ruler(window);
  int32_t widest = 0;
  for (ChoiceReader choice(list, ChoiceRules::Current()); choice.Next();)
    widest = std::max(widest, ruler.Width(choice->code));
  const int32_t place = widest + kBlanksBehindCodes * std::max(ruler.Width(u" "), 1);
  const auto base_unit = static_cast<int32_t>(std::max(LowWord(GetDialogBaseUnits()), 1u));
  return static_cast<int32_t>(WutGetFontRatioD() * place) * 4 / base_unit;
}

// Returns the codes of a value. One with a comma is a single code, unless its codes stand in quotes.
std::u16string AsCodes(const char16_t* selected) {
  const std::u16string value(TrimRight(TextOrEmpty(selected)));
  return value.starts_with(u'"') || value.find(u',') == value.npos ? value : u'"' + value + u'"';
}

std::u16string BeforeTab(std::u16string text) {
  text.resize(std::min(text.find(u'\t'), text.size()));
  return text;
}

}  // namespace

ListWindow::ListWindow(Handle window, bool is_combo_box)
    : window_(window), is_combo_box_(is_combo_box), messages_(MessagesOf(is_combo_box)) {}

const ListWindow::Messages& ListWindow::MessagesOf(bool is_combo_box) {
  static constexpr Messages kOfListBox = {LBS_SORT,      LB_RESETCONTENT,    LB_ADDSTRING, LB_INSERTSTRING,
                                          LB_SETCURSEL,  LB_GETCURSEL,       LB_GETCOUNT,  LB_SETTABSTOPS,
                                          LB_FINDSTRING, LB_FINDSTRINGEXACT, LB_GETTEXT,   LB_GETTEXTLEN};
  static constexpr Messages kOfComboBox = {
      CBS_SORT,      CB_RESETCONTENT,    CB_ADDSTRING, CB_INSERTSTRING,
      CB_SETCURSEL,  CB_GETCURSEL,       CB_GETCOUNT,  siblings::kCtlrSetTabStop,
      CB_FINDSTRING, CB_FINDSTRINGEXACT, CB_GETLBTEXT, CB_GETLBTEXTLEN};
  return is_combo_box ? kOfComboBox : kOfListBox;
}

int64_t ListWindow::Send(uint32_t message, int64_t wparam, const void* lparam) const {
  return SendMessageW(window_, message, static_cast<uint64_t>(wparam), AsParameter(lparam));
}

bool ListWindow::IsSorted() const { return WindowStyle(window_) & messages_.sorted_style; }
int64_t ListWindow::SelectedRow() const { return Send(messages_.selection); }
int64_t ListWindow::Count() const { return Send(messages_.count); }
void ListWindow::Select(int64_t row) const { Send(messages_.select, row); }

void ListWindow::Fill(const char16_t* given_list, const char16_t* selected) const {
  const std::u16string list(TextOrEmpty(given_list)), codes = AsCodes(selected);
  const DisplayScope display;
  Send(messages_.reset);
  const int32_t stop = TabStop(window_, list.c_str());
  Send(messages_.set_tab_stops, 1, &stop);

  const uint32_t add = IsSorted() ? messages_.add : messages_.insert;
  std::u16string row;
  int64_t selected_row = kNoRow;
  for (ChoiceReader choice(list.c_str(), ChoiceRules::Current()); choice.Next();) {
    row = choice->code;
    if (!choice->description.empty()) (row += u'\t') += choice->description;
    const int64_t added = Send(add, kNoRow, row.c_str());
    if (added >= 0 && added <= selected_row) ++selected_row;
    if (!codes.empty() && HoldsCode(codes.c_str(), choice->code)) selected_row = added;
  }
  if (selected_row >= 0) Select(selected_row);
}

int64_t ListWindow::FindCode(std::u16string_view code) const {
  std::u16string wanted(code);
  const int64_t row = Send(messages_.find_exact, kNoRow, wanted.c_str());
  return row < 0 ? Send(messages_.find, kNoRow, (wanted += u'\t').c_str()) : row;
}

std::u16string ListWindow::CodeOf(int64_t row) const {
  const int64_t length = row < 0 ? 0 : Send(messages_.text_length, row);
  if (length <= 0) return {};
  std::u16string text(length, u'\0');
  Send(messages_.text, row, text.data());
  return BeforeTab(text.c_str());
}

bool controls::HoldsCode(const char16_t* value, std::u16string_view code) {
  char16_t terminated[kChoicePartLength + 1];
  CopyCut(terminated, code);
  return ChoiceIsCodeInAnswerB(value, terminated, kFldMultipleChoice);
}

std::u16string controls::WindowText(Handle window) {
  std::u16string text(std::max<int64_t>(SendMessageW(window, WM_GETTEXTLENGTH, 0, 0), 0), u'\0');
  SendMessageW(window, WM_GETTEXT, text.size() + 1, AsParameter(text.data()));
  text.resize(wcslen(text.c_str()));
  return text;
}

std::u16string controls::ComboBoxText(Handle combo_box) {
  if (SendMessageW(combo_box, WM_GETTEXTLENGTH, 0, 0) >= 0) return BeforeTab(WindowText(combo_box));
  const ListWindow list(combo_box, true);
  return list.CodeOf(list.SelectedRow());
}

uint32_t CtlSetChoiceListU(WindowHandle window, uint32_t type, uint32_t, bool, const char16_t* list,
                           const char16_t* selected, uint32_t code_width) {
  if (type != kCtlListBox && type != kCtlComboBox) {
    ReportAndBreak(kNoList, u"Ctl Type=%i", {type});
    return 0;
  }
  ListWindow(window, type == kCtlComboBox).Fill(list, selected);
  size_t longest = 0;
  for (ChoiceReader choice(list, ChoiceRules::Current()); choice.Next();)
    longest = std::max(longest, choice->code.size());
  return code_width ? code_width : static_cast<uint32_t>(longest);
}

ResultCode CtlSetCtlChoiceListF(_CtlS* control, bool, const char16_t* list, const char16_t* selected) {
  if (!CtlValidHndH(control)) return kBadHandle;
  bool any_shows_choices = false;
  Instances instances;
  for (; control; control = control->next_of_field) {
    if (!control->Is(kList | kChoiceMember)) continue;
    any_shows_choices = true;
    std::ranges::copy(InstancesOf(*control), std::back_inserter(instances));
  }
  if (!any_shows_choices) return kBadParameter;
  return ForEach(instances, [&](_CtlInstS& instance) -> ResultCode {
    if (instance.control->Is(kChoiceMember)) return CtlUpdateCtlInstF(&instance, 0);  // with another label
    ListWindow(instance.window, instance.control->type == kCtlComboBox).Fill(list, selected);
    return kSuccess;
  });
}

void CtlGetCBTxtV(WindowHandle combo_box, char16_t* buffer, uint32_t length) {
  if (buffer) CopyCut(buffer, size_t{length} + 1, ComboBoxText(combo_box));
}
