// Choice lists in list boxes and combo boxes. A row is a code and its description:
//
//   list box, drop-down list     code <tab> description
//   editable combo box           code, blanks, description     only the width of the codes parts the two
#include "ui/controls/lists.h"

#include "fields/choices/choice_text.h"
#include "siblings/controls.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

struct ListWindow::Messages {
  uint32_t sorted_style, reset, add, insert, select, selection, set_tab_stops, find, find_exact, text,
      text_length;
};

namespace {

constexpr uint32_t kNoList = Place(Module::CTLVAL, 10);
constexpr int32_t kBlanksBehindCodes = 4, kMostExtraBlanks = 64;

// In the system font, as the stops of tabs are counted.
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

class RowLayout {
 public:
  enum Gap { kTab, kFixedBlanks, kMeasuredBlanks };

  RowLayout(Handle window, Gap gap, const char16_t* list, uint32_t code_width) : ruler_(window), gap_(gap) {
    size_t longest = 0;
    int32_t widest = 0;
    for (ChoiceReader choice(list, ChoiceRules::Current()); choice.Next();) {
      longest = std::max(longest, choice->code.size());
      if (gap != kFixedBlanks) widest = std::max(widest, ruler_.Width(choice->code));
    }
    blank_width_ = std::max(ruler_.Width(u" "), 1);
    description_x_ = widest + kBlanksBehindCodes * blank_width_;
    code_width_ = code_width ? code_width : static_cast<uint32_t>(longest);
  }

  uint32_t code_width() const { return code_width_; }
  int32_t TabStop() const {  // dialog units
    const auto base_unit = static_cast<int32_t>(std::max(LowWord(GetDialogBaseUnits()), 1u));
    return static_cast<int32_t>(WutGetFontRatioD() * description_x_) * 4 / base_unit;
  }

  void Write(const ChoiceEntry& choice, std::u16string& row) const {
    row = choice.code;
    if (choice.description.empty()) return;
    const size_t filled = std::max<size_t>(std::min(code_width_, kChoicePartLength), row.size());
    if (gap_ == kTab) {
      row += u'\t';
    } else if (gap_ == kFixedBlanks) {
      row.resize(filled + kBlanksBehindCodes, kBlank);
    } else {
      row.resize(filled, kBlank);
      row.append(std::clamp((description_x_ - ruler_.Width(row)) / blank_width_, 0, kMostExtraBlanks),
                 kBlank);
    }
    row += choice.description;
  }

 private:
  const Ruler ruler_;
  const Gap gap_;
  int32_t blank_width_, description_x_;
  uint32_t code_width_;
};

// A value with a comma is one code, unless its codes stand in quotes.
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
  static constexpr Messages kOfListBox = {
      LBS_SORT,       LB_RESETCONTENT, LB_ADDSTRING,       LB_INSERTSTRING, LB_SETCURSEL, LB_GETCURSEL,
      LB_SETTABSTOPS, LB_FINDSTRING,   LB_FINDSTRINGEXACT, LB_GETTEXT,      LB_GETTEXTLEN};
  static constexpr Messages kOfComboBox = {
      CBS_SORT,       CB_RESETCONTENT,           CB_ADDSTRING,  CB_INSERTSTRING,    CB_SETCURSEL,
      CB_GETCURSEL,   siblings::kCtlrSetTabStop, CB_FINDSTRING, CB_FINDSTRINGEXACT, CB_GETLBTEXT,
      CB_GETLBTEXTLEN};
  return is_combo_box ? kOfComboBox : kOfListBox;
}

int64_t ListWindow::Send(uint32_t message, int64_t wparam, const void* lparam) const {
  return SendMessageW(window_, message, static_cast<uint64_t>(wparam), AsParameter(lparam));
}

bool ListWindow::IsSorted() const { return WindowStyle(window_) & messages_.sorted_style; }
int64_t ListWindow::SelectedRow() const { return Send(messages_.selection); }
void ListWindow::Select(int64_t row) const { Send(messages_.select, row); }

uint32_t ListWindow::Fill(const char16_t* given_list, bool fixed_font, const char16_t* selected,
                          uint32_t code_width) const {
  const std::u16string list(TextOrEmpty(given_list)), codes = AsCodes(selected);
  RowLayout::Gap gap = fixed_font ? RowLayout::kFixedBlanks : RowLayout::kMeasuredBlanks;
  if (!is_combo_box_ || (WindowStyle(window_) & CBS_DROPDOWNLIST) == CBS_DROPDOWNLIST) gap = RowLayout::kTab;
  const RowLayout layout(window_, gap, list.c_str(), code_width);
  const DisplayScope display;
  Send(messages_.reset);
  if (gap == RowLayout::kTab) {
    const int32_t stop = layout.TabStop();
    Send(messages_.set_tab_stops, 1, &stop);
  }

  const uint32_t add = IsSorted() ? messages_.add : messages_.insert;
  std::u16string row;
  int64_t selected_row = kNoRow;
  for (ChoiceReader choice(list.c_str(), ChoiceRules::Current()); choice.Next();) {
    layout.Write(*choice, row);
    const int64_t added = Send(add, kNoRow, row.c_str());
    if (added >= 0 && added <= selected_row) ++selected_row;
    if (!codes.empty() && HoldsCode(codes.c_str(), choice->code)) selected_row = added;
  }
  if (selected_row >= 0) Select(selected_row);
  return layout.code_width();
}

int64_t ListWindow::FindCode(std::u16string_view code, size_t width) const {
  std::u16string wanted(code);
  int64_t row = Send(messages_.find_exact, kNoRow, wanted.c_str());
  if (row < 0) row = Send(messages_.find, kNoRow, (wanted + u'\t').c_str());
  wanted.resize(std::max(width, wanted.size()), kBlank);
  if (row < 0 && width > 0) row = Send(messages_.find, kNoRow, wanted.c_str());
  return row;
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

// Into an editable combo box of a field that is no choice the user may type whatever the field holds.
void controls::LoadChoices(_CtlInstS& instance, bool fixed_font, const char16_t* list,
                           const char16_t* selected) {
  const _CtlS& control = *instance.control;
  const bool is_combo_box = control.type == kCtlComboBox;
  const bool takes_any_text =
      is_combo_box && !control.IsDropDownList() && control.field && !IsSingleChoice(control.field->type);
  const Ref living(&instance);
  const uint32_t width =
      ListWindow(instance.window, is_combo_box)
          .Fill(list, fixed_font, selected, takes_any_text ? control.field->value_size : 0);
  if (living) instance.choice_width = width;
}

uint32_t CtlSetChoiceListU(WindowHandle window, uint32_t type, uint32_t, bool fixed_font,
                           const char16_t* list, const char16_t* selected, uint32_t code_width) {
  if (type == kCtlListBox || type == kCtlComboBox)
    return ListWindow(window, type == kCtlComboBox).Fill(list, fixed_font, selected, code_width);
  ReportAndBreak(kNoList, u"Ctl Type=%i", {type});
  return 0;
}

ResultCode CtlSetCtlChoiceListF(_CtlS* control, bool fixed_font, const char16_t* list,
                                const char16_t* selected) {
  if (!CtlValidHndH(control)) return kBadHandle;
  if (!control->Is(kList)) return kBadParameter;
  return ForEach(InstancesOf(*control),
                 [&](_CtlInstS& instance) { LoadChoices(instance, fixed_font, list, selected); });
}

void CtlGetCBTxtV(WindowHandle combo_box, char16_t* buffer, uint32_t length) {
  if (buffer) CopyCut(buffer, size_t{length} + 1, ComboBoxText(combo_box));
}
