// The value of a field in its controls, and what the user makes of it there. Controls show and give the
// screen form, of a choice its code: what stands in an edit differs from the value by padding and the ends of
// lines only.
#include "fields/choices/choice_text.h"
#include "fields/values/formatted_strings.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "siblings/forms.h"
#include "siblings/forms/typing.h"
#include "ui/controls/lists.h"
#include "ui/line_ends.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/strpad.h"

using namespace controls;
using namespace platform;

namespace {

constexpr uint32_t kListCannotShow = Place(Module::CTLVAL, 1), kListCannotGive = Place(Module::CTLVAL, 2),
                   kUnknownNotification = Place(Module::CTLVAL, 3), kNotEntered = Place(Module::CTLVAL, 4);
constexpr uint32_t kReasonDateCorrected = 6;

bool IsSet(const char16_t* setting) { return IniReadPrivateProfileIntU(nullptr, setting, 0) != 0; }

std::u16string_view ValueText(const _FldS& field) {
  return field.Value().content == Content::kText ? field.Value().Text() : u"";
}

ListWindow ListOf(const _CtlInstS& instance) {
  return {instance.window, instance.control->type == kCtlComboBox};
}

// Returns the controls of the field that have the instance's type, in the order of the chain.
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
  ForEach(MembersOf(any_member),
          [&](_CtlInstS& member) { SetCheck(member, EntryOf(*member.control) == entry); });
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

uint32_t EntryOfTruth(const _FldS& field, bool is_true) {
  ChoiceReader choice(field.texts[kChoicesText], ChoiceRules::Current());
  const bool exists = choice.Find([&] { return (NumberOfEntry(field, choice.index()) != 0) == is_true; });
  return exists ? choice.index() : kNoChoice;
}

// ---- From the field to the control

void ShowCheckBoxes(_CtlInstS& any_member, _FldS& field) {
  const bool is_by_bits = field.type == kFldNumericMultipleChoice;
  const int32_t bits = is_by_bits ? FldCnvValToChoiceValL(&field) : 0;
  const std::u16string value(ValueText(field));
  ForEach(MembersOf(any_member), [&](_CtlInstS& member) {
    const uint32_t entry = EntryOf(*member.control);
    SetCheck(member, is_by_bits ? (NumberOfEntry(field, entry) & bits) != 0
                                : !value.empty() && HoldsCode(value.c_str(), CodeOfEntry(field, entry)));
  });
}

void ShowMultipleChoice(const _CtlInstS& instance, const _FldS& field) {
  const Handle window = instance.window;
  const ListWindow list = ListOf(instance);
  const bool is_sorted = list.IsSorted();
  const std::u16string value(ValueText(field)), choices(field.Text(kChoicesText));
  for (ChoiceReader choice(choices.c_str(), ChoiceRules::Current()); choice.Next();) {
    const int64_t row = is_sorted ? list.FindCode(choice->code) : choice.index();
    if (row >= 0) SendMessageW(window, LB_SETSEL, HoldsCode(value.c_str(), choice->code), row);
  }
}

// Returns the text that a control shows for its field, without the blanks that a mask or a justification has
// put in front: the user could type nothing after them.
std::u16string ShownText(const _CtlS& control) {
  const _FldS& field = *control.field;
  if (control.type == kCtlFormattedEdit) {
    const std::u16string text = EditableText(field);
    return IsBlankUnderMask(text, field.texts[kInputMaskText]) ? u"" : text;
  }
  std::u16string_view text = ValueText(field);
  const bool is_placed = field.Type().Is(kKindMasked)
                             ? !IsSet(u"KeepBlankInNumCtl")
                             : (field.display_flags & kDispJustification) > kJustifyLeft;
  if (is_placed && field.type != kFldFormattedString) text = TrimLeft(text);
  return control.IsMultiLine() ? WithLineFeeds(text) : std::u16string(text);
}

// Limits an edit with several lines. `shown` is the length of a text in the edit, `stored` that of the same
// text in the value.
void LimitLines(Handle edit, const _FldS& field, size_t shown, size_t stored) {
  const DisplayScope display;  // a masked edit tells of a new limit as of a new text
  SendMessageW(edit, EM_LIMITTEXT, field.value_size + shown - std::min(shown, stored), 0);
}

// Gives a formatted edit room for a value that goes on after the mask: it is shown and edited whole.
void MakeRoomBehindMask(Handle edit, const _FldS& field, size_t needed) {
  const char16_t* mask = field.texts[kInputMaskText];
  const size_t places = TextOrEmpty(mask).empty() ? field.value_size : MaskComputeMaskSizeU(mask);
  needed = std::max(needed, places);
  if (SendMessageW(edit, WM_GETTEXTLENGTH, 0, 0) != static_cast<int64_t>(needed))
    SendMessageW(edit, EM_LIMITTEXT, needed, 0);
}

// Shows a text in an edit. An equal text is never set again, so that caret, selection and the way back stay.
// A new one is selected, as the next key is meant to replace it; but what comes in answer to a key is to be
// typed on.
void ShowText(_CtlInstS& instance, const std::u16string& text, int64_t row = ListWindow::kNoRow) {
  const Handle edit = EditOf(instance);
  const std::u16string former = WindowText(edit);
  if (TrimRight(former) == TrimRight(text)) {
    if (row >= 0 && ListOf(instance).CodeOf(row) == former) ListOf(instance).Select(row);
    return;
  }
  uint32_t caret = 0;
  SendMessageW(edit, EM_GETSEL, 0, AsParameter(&caret));
  if (instance.control->type == kCtlComboBox) ListOf(instance).Select(row);
  SetWindowTextW(instance.window, text.c_str());
  if (CtlFindCtlH(GetFocus()) != &instance) return;
  if (!instance.is_giving) return SelectForUser(instance);
  if (instance.control->IsMasked()) return;  // its caret has stayed
  const size_t behind = former.size() - std::min<size_t>(caret, former.size());
  caret = static_cast<uint32_t>(text.size() - std::min(behind, text.size()));
  SendMessageW(edit, EM_SETSEL, caret, caret);
}

// Returns the row of the list with that text. A number is also found when it has got its mask since it was
// chosen.
int64_t RowOfText(const ListWindow& list, const _FldS& field, const std::u16string& text) {
  const int64_t row = text.empty() ? ListWindow::kNoRow : list.FindCode(text);
  if (row >= 0 || text.empty() || !field.Type().Is(kKindMasked)) return row;
  const auto number = [&](const std::u16string& code) {
    WorkText read(code.size());
    const bool is_number =
        ReadTypedNumber(code.c_str(), field.texts[kDisplayMaskText], read.data(), read.length()) == kSuccess;
    return std::u16string(is_number ? TrimRight(TextOrEmpty(read.data())) : u"");
  };
  const std::u16string wanted = number(text);
  if (wanted.empty()) return ListWindow::kNoRow;
  for (int64_t other = 0, rows = list.Count(); other < rows; ++other) {
    if (number(list.CodeOf(other)) == wanted) return other;
  }
  return ListWindow::kNoRow;
}

void ShowInList(_CtlInstS& instance, _FldS& field) {
  const ListWindow list = ListOf(instance);
  const std::u16string text = ShownText(*instance.control);
  int64_t row = ListWindow::kNoRow;
  if (!IsSingleChoice(field.type)) {
    row = RowOfText(list, field, text);
  } else if (const uint32_t entry = FldCnvValToChoiceIndexU(&field); entry != kNoChoice) {
    row = list.IsSorted() ? list.FindCode(CodeOfEntry(field, entry)) : entry;
  }
  if (EditOf(instance)) return ShowText(instance, text, row);
  list.Select(row);
}

void ShowValue(_CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  if (!control.field || !instance.window || !control.Is(kEdit | kList | kChoiceMember)) return;
  _FldS& field = *control.field;
  const DisplayScope display;
  if (control.type == kCtlRadioButtons) return MarkRadioButton(instance, FldCnvValToChoiceIndexU(&field));
  if (control.type == kCtlCheckBoxes) return ShowCheckBoxes(instance, field);
  if (control.type == kCtlComboBox || (control.type == kCtlListBox && IsSingleChoice(field.type)))
    return ShowInList(instance, field);
  if (control.type == kCtlListBox) {
    if (IsMultipleChoice(field.type)) return ShowMultipleChoice(instance, field);
    return ReportAndBreak(kListCannotShow, u"Field Type=%u", {field.type});
  }
  const std::u16string text = ShownText(control);
  if (control.type == kCtlFormattedEdit) MakeRoomBehindMask(instance.window, field, text.size());
  const Ref living(&instance);
  ShowText(instance, text);
  if (living && control.IsMultiLine())
    LimitLines(instance.window, field, text.size(), ValueText(field).size());
}

// Shows the value in the other controls of the field on the same form. One radio button or check box shows it
// for all of its type.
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

// ---- From the control to the field. These return false when nothing has been taken.

bool Put(const FieldRef& living, std::u16string_view text) {
  _FldS* field = living.Get();
  if (!field || field->Value().content != Content::kText) return false;
  field->NewValue().Put(text);
  return true;
}

// Enters a choice by its code: the value of an entry that names none does not always lead back to it.
bool EnterChoice(const FieldRef& field, const std::u16string& code) {
  return field &&
         Expect(FldChgValExF(nullptr, field.Get(), code.c_str(), true, kReasonCaller, true), kNotEntered);
}

// Enters the codes that are marked. Those that do not fit are left out and lose their marks, and the user is
// told.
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
  if (!all_fit && living) ShowMessage(kMessageFieldTooSmall, {field->name, field->GroupName()});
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

// Takes the value of a combo box. When a row is chosen, its edit still shows the old text.
bool TakeFromComboBox(const _CtlInstS& instance, _FldS& field, uint32_t notification) {
  if (notification != CBN_SELCHANGE && notification != CBN_EDITCHANGE) {
    ReportAndBreak(kUnknownNotification, u"Event=%u", {notification});
    return false;
  }
  const FieldRef living(&field);
  const ListWindow list = ListOf(instance);
  return Put(living,
             notification == CBN_SELCHANGE ? list.CodeOf(list.SelectedRow()) : WindowText(instance.window));
}

bool TakeFromRadioButton(_CtlInstS& button, _FldS& field) {
  const FieldRef living(&field);
  const uint32_t entry = EntryOf(*button.control);
  const std::u16string code = CodeOfEntry(field, entry);
  MarkRadioButton(button, entry);
  return EnterChoice(living, code);
}

bool TakeFromCheckBoxes(_CtlInstS& any_member, _FldS& field) {
  const Ref source(&any_member);
  std::vector<std::u16string> codes;
  ForEach(MembersOf(any_member), [&](_CtlInstS& member) {
    const bool is_checked = SendMessageW(member.window, BM_GETCHECK, 0, 0) != 0;
    // The box of a logical field also answers "no".
    const uint32_t entry = is_checked                  ? EntryOf(*member.control)
                           : field.type == kFldLogical ? EntryOfTruth(field, false)
                                                       : kNoChoice;
    const std::u16string code = CodeOfEntry(field, entry);
    if (!code.empty()) codes.push_back(code);
  });
  return PutCodes(source, codes);
}

bool TakeFromEdit(_CtlInstS& instance, _FldS& field) {
  const FieldRef living(&field);
  const bool has_lines = instance.control->IsMultiLine();
  const std::u16string text = WindowText(instance.window);
  if (!living) return false;
  const std::u16string value = has_lines ? WithFormerLineEnds(text, ValueText(field)) : text;
  const EditInPlace edit(field, instance.control->type == kCtlFormattedEdit);
  if (!Put(living, value)) return false;
  edit.Finish(field);
  if (has_lines) LimitLines(instance.window, field, text.size(), value.size());
  if (value.size() > field.value_size) ShowValue(instance);  // it has taken the room of former line feeds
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

uint32_t controls::EntryOf(const _CtlS& member) {
  const bool is_box_of_logical = member.type == kCtlCheckBoxes && member.field->type == kFldLogical;
  return is_box_of_logical ? EntryOfTruth(*member.field, true) : member.id - 1;
}

std::optional<std::u16string> controls::LabelOf(const _CtlS& member) {
  const char16_t* list = member.field ? member.field->texts[kChoicesText] : nullptr;
  if (!member.Is(kChoiceMember) || !list || list[0] == u'@') return {};
  ChoiceReader choice(list, ChoiceRules::Current());
  const uint32_t entry = EntryOf(member);
  const bool exists = entry != kNoChoice && choice.FindIndex(entry) && !choice->DescriptionOrCode().empty();
  return std::u16string(exists ? choice->DescriptionOrCode() : kNoSuchChoice);
}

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
  if (!control->IsMasked()) return kSuccess;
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
  } else if (control.type == kCtlComboBox && HighWord(wparam) == CBN_DROPDOWN) {
    if (control.field) MayHaveNewChoices(*control.field);  // what is not offered, nobody can choose
  } else if (TellsOfChange(control, HighWord(wparam))) {
    CtlProcessCtlNotifF(instance, HighWord(wparam));
  } else if (control.IsMasked() && HighWord(wparam) == EN_MAXTEXT) {
    SbarDispFldErrByNoF(kInvalidCharacter, control.field);
  }
}

ResultCode CtlProcessCtlNotifF(_CtlInstS* instance, uint32_t notification) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  _FldS* field = instance->control->field;
  if (!field || instance->guard) return kSuccess;
  const Ref living(instance);
  const FieldRef living_field(field);
  siblings::FormNoteTypingV(instance->set->form);
  const bool was_giving = std::exchange(instance->is_giving, true);
  const bool is_taken = TakeValue(*instance, *field, notification);
  if (is_taken && living) ShowInOthersOfField(*instance);
  if (is_taken && living_field) {
    ApplyTyped(*field);
    RaiseAnswerChanged(*field, ReasonOf(notification));
  }
  if (living) instance->is_giving = was_giving;
  return kSuccess;
}
