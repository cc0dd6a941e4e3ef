// The value of a field in its controls, and what the user makes of it there. Controls show and give the
// screen form: of a choice its code.
//
// The n-th radio button or check box of a field stands for entry n of its choice list.
#include "fields/choices/choice_text.h"
#include "fields/values/value.h"
#include "siblings/forms.h"
#include "ui/controls/lists.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldval.h"

using namespace controls;
using namespace platform;

namespace {

constexpr uint32_t kListCannotShow = Place(Module::CTLVAL, 1), kListCannotGive = Place(Module::CTLVAL, 2),
                   kUnknownNotification = Place(Module::CTLVAL, 3), kNotEntered = Place(Module::CTLVAL, 4);
constexpr uint32_t kMessageFieldTooSmall = 75;
constexpr uint32_t kReasonDateCorrected = 6;

bool IsSet(const char16_t* setting) { return IniReadPrivateProfileIntU(nullptr, setting, 0) != 0; }

std::u16string_view ValueText(const _FldS& field) {
  return field.Value().content == Content::kText ? field.Value().Text() : u"";
}

ListWindow ListOf(const _CtlInstS& instance) {
  return {instance.window, instance.control->type == kCtlComboBox};
}

// Those of the instance's type, in the order of the chain.
Instances MembersOf(_CtlInstS& instance) {
  Instances members = ChainOf(instance);
  std::erase_if(members,
                [&](const auto& member) { return member.Get()->control->type != instance.control->type; });
  return members;
}

void SetCheck(_CtlInstS& member, bool checked) {
  member.is_checked = checked;
  SendMessageW(member.window, BM_SETCHECK, checked, 0);
}

void MarkRadioButton(_CtlInstS& any_member, uint32_t entry) {
  uint32_t index = 0;
  ForEach(MembersOf(any_member), [&](_CtlInstS& member) { SetCheck(member, index++ == entry); });
}

std::u16string CodeOfEntry(const _FldS& field, uint32_t entry) {
  ChoiceReader choice(field.texts[kChoicesText], ChoiceRules::Current());
  return entry != kNoChoice && choice.FindIndex(entry) ? std::u16string(choice->code) : u"";
}

int32_t NumberOfEntry(const _FldS& field, uint32_t entry) {
  char16_t value[13] = {};
  ChoiceFindNChoiceValF(field.texts[kChoicesText], field.type, entry, value, std::size(value) - 1);
  return _wtoi(value);
}

// The box of a logical field stands for "true", also where the list begins with "false".
uint32_t EntryOfCheckBox(const _FldS& field, uint32_t index) {
  return field.type == kFldLogical && NumberOfEntry(field, index) == 0 ? index + 1 : index;
}

// ---- From the field to the control

void ShowCheckBoxes(_CtlInstS& any_member, _FldS& field) {
  const bool is_by_bits = field.type == kFldNumericMultipleChoice;
  const int32_t bits = is_by_bits ? FldCnvValToChoiceValL(&field) : 0;
  const std::u16string value(ValueText(field));
  uint32_t index = 0;
  ForEach(MembersOf(any_member), [&](_CtlInstS& member) {
    const uint32_t entry = EntryOfCheckBox(field, index++);
    SetCheck(member, is_by_bits ? (NumberOfEntry(field, entry) & bits) != 0
                                : !value.empty() && HoldsCode(value.c_str(), CodeOfEntry(field, entry)));
  });
}

void ShowSingleChoice(const _CtlInstS& instance, _FldS& field) {
  const ListWindow list = ListOf(instance);
  const uint32_t entry = FldCnvValToChoiceIndexU(&field);
  if (entry == kNoChoice) return list.Select(ListWindow::kNoRow);
  list.Select(list.IsSorted() ? list.FindCode(CodeOfEntry(field, entry), instance.choice_width) : entry);
}

void ShowMultipleChoice(const _CtlInstS& instance, const _FldS& field) {
  const Handle window = instance.window;
  const ListWindow list = ListOf(instance);
  const bool is_sorted = list.IsSorted();
  const std::u16string value(ValueText(field)), choices(field.Text(kChoicesText));
  for (ChoiceReader choice(choices.c_str(), ChoiceRules::Current()); choice.Next();) {
    const int64_t row = is_sorted ? list.FindCode(choice->code, 0) : choice.index();
    if (row >= 0) SendMessageW(window, LB_SETSEL, HoldsCode(value.c_str(), choice->code), row);
  }
}

std::u16string ShownText(const _FldS& field) {
  const std::u16string_view text = ValueText(field);
  const bool is_number = field.type >= kFldNumber && field.type <= kFldCurrency;
  return std::u16string(is_number && text.starts_with(kBlank) && !IsSet(u"KeepBlankInNumCtl") ? TrimLeft(text)
                                                                                              : text);
}

// A line's end takes two characters of the edit, and one of the value.
void MakeRoomForLineFeeds(Handle edit, const _FldS& field) {
  SendMessageW(edit, EM_LIMITTEXT, field.value_size + std::ranges::count(WindowText(edit), u'\n'), 0);
}

// Only when they differ, or the caret would jump at every refresh.
void ShowLines(Handle edit, const _FldS& field) {
  const std::u16string text = ShownText(field);
  std::u16string lines;
  for (size_t i = 0; i < text.size(); ++i) {
    lines += text[i];
    if (text[i] == u'\r' && text[i + 1] != u'\n') lines += u'\n';
  }
  if (lines != WindowText(edit)) SetWindowTextW(edit, lines.c_str());
  MakeRoomForLineFeeds(edit, field);
}

void ShowInComboBox(const _CtlInstS& instance, const _FldS& field) {
  const Handle window = instance.window;
  const ListWindow list = ListOf(instance);
  const bool keeps_any_text = !instance.control->IsDropDownList();
  const std::u16string text = ShownText(field);
  const bool may_be_code = !text.empty() && text.size() <= instance.choice_width;
  const int64_t row = may_be_code ? list.FindCode(text, field.value_size) : ListWindow::kNoRow;
  list.Select(row);
  if (row < 0 && keeps_any_text) SetWindowTextW(window, text.c_str());
}

void ShowValue(_CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  if (!control.field || !instance.window || !control.Is(kEdit | kList | kChoiceMember)) return;
  _FldS& field = *control.field;
  const DisplayScope display;
  if (control.type == kCtlRadioButtons) return MarkRadioButton(instance, FldCnvValToChoiceIndexU(&field));
  if (control.type == kCtlCheckBoxes) return ShowCheckBoxes(instance, field);
  if (control.Is(kList) && IsSingleChoice(field.type)) return ShowSingleChoice(instance, field);
  if (control.type == kCtlComboBox) return ShowInComboBox(instance, field);
  if (control.type == kCtlListBox) {
    if (IsMultipleChoice(field.type)) return ShowMultipleChoice(instance, field);
    return ReportAndBreak(kListCannotShow, u"Field Type=%u", {field.type});
  }
  if (control.IsMultiLine()) return ShowLines(instance.window, field);
  const bool is_masked = control.type == kCtlFormattedEdit;
  SetWindowTextW(instance.window, (is_masked ? EditableText(field) : ShownText(field)).c_str());
}

// In the controls of its field on its form that are not done with it: one radio button shows them all.
void ShowInOthersOfField(_CtlInstS& instance) {
  if (!instance.control->field || instance.control->field->first_control->next_of_field == nullptr) return;
  std::set<uint32_t> done_types = {instance.control->type};
  ForEach(ChainOf(instance), [&](_CtlInstS& other) {
    if (&other == &instance) return;
    if (!other.control->Is(kChoiceMember) || done_types.insert(other.control->type).second) ShowValue(other);
  });
}

bool ShowsActiveRecord(const _GCtlInstS& set) {
  const _GrpInstS* active = set.group ? set.group->GetActiveGInstH() : nullptr;
  return !active || active == siblings::FormGetGInstH(set.form);
}

// ---- From the control to the field. False: nothing has been taken.

bool Put(const FieldRef& living, std::u16string_view text) {
  _FldS* field = living.Get();
  if (!field || field->Value().content != Content::kText) return false;
  field->Value().Put(text);
  field->db_seal = 0;
  return true;
}

// By its code: the value of an entry that names none does not always lead back to it.
bool EnterChoice(const FieldRef& field, const std::u16string& code) {
  return field &&
         Expect(FldChgValExF(nullptr, field.Get(), code.c_str(), true, kReasonCaller, true), kNotEntered);
}

// Those that do not fit are left out and lose their marks, and the user is told.
bool PutCodes(const Ref<_CtlInstS>& source, const std::vector<std::u16string>& codes) {
  if (!source) return false;
  _FldS* field = source.Get()->control->field;
  const FieldRef living(field);
  std::u16string value(field->value_size, kBlank);
  TextSink sink(value.data(), value.size());
  bool all_fit = true;
  for (const std::u16string& code : codes) all_fit &= WriteChoiceItem(sink, code, sink.length() == 0);
  const bool is_taken = Put(living, value);
  if (!all_fit) ShowValue(*source.Get());
  if (!all_fit && living) ErrDispVAErrWithResV(kMessageFieldTooSmall, field->name, field->GroupName());
  return is_taken;
}

bool TakeFromListBox(_CtlInstS& instance, _FldS& field) {
  const Ref source(&instance);
  const FieldRef living(&field);
  const Handle window = instance.window;
  const ListWindow list = ListOf(instance);
  if (IsSingleChoice(field.type)) return EnterChoice(living, list.CodeOf(list.SelectedRow()));
  if (!IsMultipleChoice(field.type)) {
    ReportAndBreak(kListCannotGive, u"Field Type=%u", {field.type});
    return false;
  }
  std::vector<std::u16string> codes;
  for (int64_t row = 0, rows = SendMessageW(window, LB_GETCOUNT, 0, 0); row < rows; ++row) {
    if (SendMessageW(window, LB_GETSEL, row, 0) > 0) codes.push_back(list.CodeOf(row));
  }
  return PutCodes(source, codes);
}

bool TakeFromComboBox(const _CtlInstS& instance, _FldS& field, uint32_t notification) {
  if (notification != CBN_SELCHANGE && notification != CBN_EDITCHANGE) {
    ReportAndBreak(kUnknownNotification, u"Event=%u", {notification});
    return false;
  }
  const FieldRef living(&field);
  const Handle window = instance.window;
  const ListWindow list = ListOf(instance);
  const uint32_t width = instance.choice_width;
  if (instance.control->IsDropDownList()) return Put(living, list.CodeOf(list.SelectedRow()));
  if (notification == CBN_SELCHANGE) {
    const DisplayScope display;
    list.Select(list.SelectedRow());  // its edit still shows the old text
  }
  return Put(living, ComboBoxText(window).substr(0, width));
}

bool TakeFromRadioButton(_CtlInstS& button, _FldS& field) {
  const FieldRef living(&field);
  const uint32_t entry = button.control->id - 1;
  const std::u16string code = CodeOfEntry(field, entry);
  MarkRadioButton(button, entry);
  return EnterChoice(living, code);
}

bool TakeFromCheckBoxes(_CtlInstS& any_member, _FldS& field) {
  const Ref source(&any_member);
  std::vector<std::u16string> codes;
  uint32_t index = 0;
  ForEach(MembersOf(any_member), [&](_CtlInstS& member) {
    const std::u16string code = CodeOfEntry(field, EntryOfCheckBox(field, index++));
    if (SendMessageW(member.window, BM_GETCHECK, 0, 0) != 0 && !code.empty()) codes.push_back(code);
  });
  return PutCodes(source, codes);
}

bool TakeFromEdit(_CtlInstS& instance, _FldS& field) {
  const FieldRef living(&field);
  std::u16string text = WindowText(instance.window);
  std::erase(text, u'\n');
  if (!living) return false;
  const EditInPlace edit(field, instance.control->type == kCtlFormattedEdit);
  if (!Put(living, text)) return false;
  edit.Finish(field);
  if (!instance.control->IsMultiLine()) return true;
  MakeRoomForLineFeeds(instance.window, field);
  if (text.size() > field.value_size) ShowValue(instance);  // it has taken the room of former line feeds
  return true;
}

bool TakeValue(_CtlInstS& instance, _FldS& field, uint32_t notification) {
  const _CtlS& control = *instance.control;
  if (control.type == kCtlListBox) return TakeFromListBox(instance, field);
  if (control.type == kCtlComboBox) return TakeFromComboBox(instance, field, notification);
  if (control.type == kCtlRadioButtons) return TakeFromRadioButton(instance, field);
  if (control.type == kCtlCheckBoxes) return TakeFromCheckBoxes(instance, field);
  return control.Is(kEdit) && TakeFromEdit(instance, field);
}

bool TellsOfChange(const _CtlS& control, uint32_t notification) {
  if (control.type == kCtlListBox) return notification == LBN_SELCHANGE;
  if (control.type == kCtlComboBox) return notification == CBN_SELCHANGE || notification == CBN_EDITCHANGE;
  if (control.Is(kChoiceMember)) return notification == BN_CLICKED;
  return control.Is(kEdit) && (notification == EN_CHANGE || notification == kFmtZoneCorrected);
}

uint32_t ReasonOf(uint32_t notification) {
  if (notification == kFmtZoneCorrected) return kReasonDateCorrected;
  const bool is_typed = notification == EN_CHANGE || notification == CBN_EDITCHANGE;
  return is_typed && !IsSet(u"OldFldAnsChgReason") ? kReasonTyped : kReasonChosen;
}

}  // namespace

void controls::ShowValueIfActive(_CtlInstS& instance) {
  if (instance.control->field && ShowsActiveRecord(*instance.set)) ShowValue(instance);
}

ResultCode CtlDispFldValInCtlF(_CtlInstS* instance) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  ShowValue(*instance);
  return kSuccess;
}

ResultCode CtlDispCtlInstValF(_CtlInstS* instance) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  if (!ShowsActiveRecord(*instance->set)) return kSuccess;
  const Ref living(instance);
  ShowValue(*instance);
  if (living) ShowInOthersOfField(*instance);
  return kSuccess;
}

ResultCode CtlChgCtlMaskF(_CtlS* control, const char16_t* mask) {
  if (!CtlValidHndH(control)) return kBadHandle;
  if (control->type != kCtlFormattedEdit && control->type != kCtlDateEdit) return kSuccess;
  return ForEach(InstancesOf(*control), [&](const _CtlInstS& instance) { SetMask(instance.window, mask); });
}

ResultCode CtlResetDateFormatF(_CtlS* control, const char16_t* format) {
  if (!CtlValidHndH(control)) return kBadHandle;
  return control->type == kCtlDateEdit ? CtlChgCtlMaskF(control, format) : kSuccess;
}

void CtlDispatchCmdV(uint64_t wparam, WindowHandle window) {
  _CtlInstS* instance = CtlFindCtlH(window);
  if (!instance || CurrentTask()->displays) return;
  const _CtlS& control = *instance->control;
  if (control.type == kCtlButton) {
    SendMessageW(MainWindow(), WM_COMMAND, control.id, 0);
  } else if (TellsOfChange(control, HighWord(wparam))) {
    CtlProcessCtlNotifF(instance, HighWord(wparam));
  }
}

ResultCode CtlProcessCtlNotifF(_CtlInstS* instance, uint32_t notification) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  _FldS* field = instance->control->field;
  if (!field || instance->guard) return kSuccess;
  const Ref living(instance);
  const FieldRef living_field(field);
  if (!TakeValue(*instance, *field, notification)) return kSuccess;
  if (living) ShowInOthersOfField(*instance);
  if (!living_field) return kSuccess;
  Apply(*field, kEntered);
  RaiseAnswerChanged(*field, ReasonOf(notification));
  return kSuccess;
}
