// The dialogs in which the user chooses default answers: the list of a group's fields, and the editor of one.
// Timers and handlers run while they are open, so they know their fields by FieldRef only.
#include "resources/default_dialogs.h"

#include <vector>

#include "environment/windows/dialog_base.h"
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kNotSaved = Place(Module::FLDDFDLG, 6), kNoField = Place(Module::FLDDFDLG, 7);
constexpr int32_t kLongestText = 80, kUnits = 3;

std::u16string Trimmed(const char16_t* text) { return std::u16string(TrimRight(TextOrEmpty(text))); }

// The fields that the rows of a list box or combo box stand for.
class FieldRows {
 public:
  void Add(Handle control, uint32_t add_message, _FldS& field) {
    std::u16string name = Trimmed(field.texts[kPromptText]);
    if (name.empty()) name.append(u"[").append(field.name).append(u"]");
    if (SendMessageW(control, add_message, 0, reinterpret_cast<int64_t>(name.c_str())) >= 0)
      fields_.emplace_back(&field);
  }
  size_t size() const { return fields_.size(); }
  // Returns the field of a row; null for no row, and for a field that is gone.
  _FldS* At(int64_t row) const {
    return row >= 0 && row < std::ssize(fields_) ? fields_[row].Get() : nullptr;
  }

 private:
  std::vector<FieldRef> fields_;
};

struct FieldList {
  const char16_t* group;
  WindowHandle notify_window;
  FieldRows rows = {};
};

struct EditorKind {
  uint32_t dialog;
  int32_t first_unit;  // 0 where the method keeps no unit
};

EditorKind KindOf(const _FldS& field) {
  const FieldType& type = field.Type();
  if (type.Is(kKindDate)) return {kDefaultDateDialog, type.Is(kKindTime) ? 0 : kFirstDateUnit};
  if (type.Is(kKindTime)) return {kDefaultTimeDialog, kFirstTimeUnit};
  if (type.Is(kKindDbNumber) || field.type == kFldHexadecimal) return {kDefaultNumberDialog, 0};
  const bool is_free_text = type.Is(kKindUnnamed) || field.type == kFldMemo;
  return {kDefaultTextDialog, is_free_text ? 0 : kFirstTextUnit};
}

class Editor {
 public:
  explicit Editor(_FldS& field) : field_(&field), first_unit_(KindOf(field).first_unit) {}

  // Fills the dialog, and places the focus.
  void Open(Handle dialog) {
    dialog_ = dialog;
    _FldS* field = field_.Get();
    if (!field) return (void)EndDialog(dialog, 0);
    const _FldDefValS& method = field->default_answer ? *field->default_answer : kBlankDefault;
    const bool from_field = method.method == kDefaultFromField;
    const std::u16string prompt = Trimmed(field->texts[kPromptText]);
    if (!prompt.empty()) SetWindowTextW(dialog, prompt.c_str());

    ListOthers(*field, from_field ? FldGrpFindFldH(field->GroupName(), method.source) : nullptr);
    if (field->Has(kAttrEchoOff))
      SendDlgItemMessageW(dialog, kOriginConstantText, EM_SETPASSWORDCHAR, u'*', 0);
    ShowText(kOriginConstantText, from_field ? u"" : method.constant);
    ShowText(kOperationStep, method.step_text);
    CheckDlgButton(dialog, method.step_operation == kStepSubtract ? kOperationSubtract : kOperationAdd, true);
    if (first_unit_ && method.step_unit <= kUnits)
      CheckDlgButton(dialog, first_unit_ + std::max(static_cast<int32_t>(method.step_unit), 1) - 1, true);
    CheckDlgButton(dialog, kSettingHidden, (field->user_settings & kUserHidden) != 0);
    CheckDlgButton(dialog, kSettingCaretAtEnd, (field->user_settings & kUserCaretAtEnd) != 0);
    const int32_t origin = from_field ? kOriginField : kOriginConstant;
    CheckDlgButton(dialog, origin, true);
    const bool is_in_force = !field->Has(kAttrDefaultBySql) && TrimRight(field->Text(kDefaultText)).empty();
    if (!is_in_force) DisableMethod();
    SetFocus(GetDlgItem(dialog, is_in_force ? origin : kSettingHidden));
  }

  bool Click(int32_t id) {
    if (id == kSettingHidden || id == kSettingCaretAtEnd) {
      CheckDlgButton(dialog_, id, !IsChecked(id));
      hidden_is_switched_ ^= id == kSettingHidden;
      return true;
    }
    if (id == IDCANCEL || (id == IDOK && Save())) EndDialog(dialog_, 0);
    return id == IDCANCEL || id == IDOK;
  }

  bool hidden_is_switched() const { return hidden_is_switched_; }

 private:
  bool IsChecked(int32_t id) const { return IsDlgButtonChecked(dialog_, id); }

  // Disables the controls for the method where the application's own default goes before it.
  void DisableMethod() const {
    for (const int32_t id : {kOriginConstant, kOriginField, kOriginConstantText, kOriginFields, kOperationAdd,
                             kOperationSubtract, kOperationStep})
      EnableWindow(GetDlgItem(dialog_, id), false);
    for (int32_t unit = 0; first_unit_ && unit < kUnits; ++unit)
      EnableWindow(GetDlgItem(dialog_, first_unit_ + unit), false);
  }

  void ListOthers(const _FldS& field, const _FldS* source) {
    Handle combo = GetDlgItem(dialog_, kOriginFields);
    for (_FldS& other : FieldsOf(field.group)) {
      if (&other == &field || !MayBeDefaultOf(other, field)) continue;
      if (other.Has(kAttrHidden) && &other != source) continue;  // the default would show its value
      const size_t row = others_.size();
      others_.Add(combo, CB_ADDSTRING, other);
      if (&other == source) SendMessageW(combo, CB_SETCURSEL, row, 0);
    }
  }

  void ShowText(int32_t id, const char16_t* text) const {
    SendDlgItemMessageW(dialog_, id, EM_LIMITTEXT, kLongestText, 0);
    SetDlgItemTextW(dialog_, id, Trimmed(text).c_str());
  }

  // Returns null for a blank text.
  const char16_t* ReadText(int32_t id, char16_t (&text)[kLongestText + 1]) const {
    GetDlgItemTextW(dialog_, id, text, kLongestText + 1);
    StrTrimStrV(text);
    return text[0] ? text : nullptr;
  }

  uint32_t CheckedUnit() const {
    for (int32_t unit = 0; first_unit_ && unit < kUnits; ++unit) {
      if (IsChecked(first_unit_ + unit)) return unit + 1;
    }
    return kUnitNone;
  }

  // Returns false when the user has not chosen the field to take the default from.
  bool Save() const {
    _FldS* field = field_.Get();
    if (!field) return true;
    const _FldS* source = nullptr;
    if (IsChecked(kOriginField)) {
      source = others_.At(SendDlgItemMessageW(dialog_, kOriginFields, CB_GETCURSEL, 0, 0));
      if (!source) {
        WutBeepV();
        return false;
      }
    }
    char16_t constant[kLongestText + 1] = u"", step[kLongestText + 1] = u"";
    const uint32_t settings = (IsChecked(kSettingHidden) ? kUserHidden : 0u) |
                              (IsChecked(kSettingCaretAtEnd) ? kUserCaretAtEnd : 0u);
    const auto save = field->default_answer ? FldChgDefValMethodF : FldCreateDefValMethodF;
    Expect(save(field, source ? kDefaultFromField : kDefaultConstant,
                source ? nullptr : ReadText(kOriginConstantText, constant), source ? source->name : nullptr,
                IsChecked(kOperationSubtract) ? kStepSubtract : kStepAdd, CheckedUnit(),
                ReadText(kOperationStep, step), settings),
           kNotSaved);
    return true;
  }

  const FieldRef field_;
  const int32_t first_unit_;
  Handle dialog_ = nullptr;
  FieldRows others_;
  bool hidden_is_switched_ = false;
};

}  // namespace

int64_t FldProcessDefValFldListDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  FieldList* list = DialogState<FieldList>(dialog);
  if (!list) return false;
  if (message == WM_INITDIALOG) {
    for (_FldS& field : FieldsOf(KXGrp::FindGrpPo(list->group))) {
      // With a default, a new record would get what nobody may enter in these fields.
      if (!field.Has(kAttrHidden) && !field.Has(kAttrNotSelectable))
        list->rows.Add(GetDlgItem(dialog, kDefaultFields), LB_ADDSTRING, field);
    }
    return true;
  }
  if (message != WM_COMMAND) return false;
  const auto id = static_cast<int32_t>(LowWord(wparam));
  if (id == IDCANCEL) {
    EndDialog(dialog, 0);
    return true;
  }
  if (id != kDefaultModify && !(id == kDefaultFields && HighWord(wparam) == LBN_DBLCLK)) return false;
  if (_FldS* field = list->rows.At(SendDlgItemMessageW(dialog, kDefaultFields, LB_GETCURSEL, 0, 0)))
    FldOpenDefValDlgV(dialog, list->notify_window, field);
  return true;
}

int64_t FldProcessDefValDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  Editor* editor = DialogState<Editor>(dialog);
  if (!editor) return false;
  if (message == WM_INITDIALOG) {
    editor->Open(dialog);
    return false;
  }
  return message == WM_COMMAND && HighWord(wparam) == BN_CLICKED &&
         editor->Click(static_cast<int32_t>(LowWord(wparam)));
}

void FldOpenDefValFldListDlgV(const char16_t* group, WindowHandle notify_window) {
  const _MasterS* master = MisFindCurMasterP();
  FieldList list = {group, notify_window};
  ShowDialog(kDefaultListDialog, master ? master->main_window : nullptr, FldProcessDefValFldListDlgB, &list);
}

void FldOpenDefValDlgV(WindowHandle parent, WindowHandle notify_window, _FldS* field) {
  if (!IsField(field)) return ReportAndBreak(kBadHandle, kNoField);
  if (!FldIsDefValChangeableB(field)) return;
  Editor editor(*field);
  ShowDialog(KindOf(*field).dialog, parent, FldProcessDefValDlgB, &editor);
  if (editor.hidden_is_switched() && notify_window) SendMessageW(notify_window, FLDM_VISIBILITYCHANGED, 0, 0);
}
