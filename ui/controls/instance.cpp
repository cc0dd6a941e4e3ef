// A control on one form: making its window, filling it, following its definition, and its end.
//
// An instance stands in its lists before its window is made, and leaves them before that is destroyed:
// whoever is called meanwhile can delete it, its definition or its form.
#include "platform/modules.h"
#include "siblings/blobs.h"
#include "siblings/controls.h"
#include "siblings/window_utilities.h"
#include "ui/controls/lists.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

constexpr uint32_t kUnknownType = Place(Module::CTLGRP, 1), kNoSeparator = Place(Module::CTLGRP, 3),
                   kChoicesNotBuilt = Place(Module::CTLGRP, 4);

_WrpClassS wrapper_class;

// Doubles each "&". Labels and buttons take a single one for the mark of a key, which only a designer means.
std::u16string Verbatim(std::u16string_view text) {
  std::u16string doubled;
  for (const char16_t c : text) doubled.append(c == u'&' ? 2 : 1, c);
  return doubled;
}

// Returns the text to show on a control. A reference that leads nowhere is shown as it stands.
std::u16string CaptionOf(const _CtlS& control) {
  if (control.IsHosted()) return Verbatim(NoticeFor(control));
  if (const auto label = LabelOf(control)) return Verbatim(*label);
  const char16_t *name = control.text + 1, *text = nullptr;
  if (control.text[0] == u':') {
    if (const _FldS* field = control.group->FindFldH(name)) return Verbatim(field->Text(kPromptText));
  }
  if (control.text[0] == u'@' && AtomGetTxtF(name, CtlGetActiveBankU(), &text, kAtomGlobalText))
    text = nullptr;
  if (control.text[0] == u'#') {
    text = ActGetButtonTextPsz(ActFindActionH(CtlGetActiveBankU(), name));
    if (text && !*text) text = nullptr;
  }
  return text ? text : control.text;
}

// ---- The window

uint32_t CreationStyle(const _CtlS& control) {
  // The text of a date field has the order of the locale and four digits for the year, whatever the stored
  // style says: the bits of a date edit have another meaning in other edits.
  constexpr uint32_t kDateBits = kFmtShortYear | kFmtMonthFirst | kFmtDayFirst;
  if (control.IsHosted()) return (control.style & WS_VISIBLE) | WS_CHILD | WS_CLIPSIBLINGS | WS_BORDER;
  uint32_t style = control.style | WS_CHILD | WS_CLIPSIBLINGS;
  if (control.type == kCtlDateEdit && control.field)
    style = (style & ~kDateBits) | (StyleOfField(control) & kDateBits);
  return control.HasClass(kCtlrComboClass) ? style & ~WS_VISIBLE : style;
}

// Makes the control's window. Returns false when there is none, or no instance any more.
bool MakeWindow(_CtlInstS& instance, const char16_t* text) {
  const Ref living(&instance);
  const _CtlS control = *instance.control;
  const _CtlPlaceS place = PlaceOf(instance);
  const GuardScope guard(instance);
  const Handle window =
      CreateWindowExW(0, control.IsHosted() ? kNoticeClass : control.class_name, text, CreationStyle(control),
                      place.x, place.y, place.width, place.height, place.form_window, control.id,
                      KernelModule(), control.type == kCtlComboBox ? control.font_handle : nullptr);
  if (control.HasClass(u"RICHEDIT")) SendMessageW(window, EM_SETEVENTMASK, 0, 0xFFFFFFFF);
  if (control.type < kCtlLabel || control.type > kCtlHosted)
    ReportAndBreak(kUnknownType, u"%d", {control.type});
  if (!living || instance.window) {  // a change from inside has made one already
    DestroyWindow(window);
    return static_cast<bool>(living);
  }
  instance.window = window;
  return window;
}

// ---- Its content

void SetSeparator(Handle date_edit, uint32_t message, uint32_t entry) {
  char16_t separator = 0;
  if (Expect(EnvGetEntryValF(nullptr, entry, &separator), kNoSeparator))
    SendMessageW(date_edit, message, separator, 0);
}

void SetLimits(_CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  if (!control.field) return;
  const DisplayScope display;
  const Handle window = instance.window;
  const uint32_t size = control.field->value_size;
  if (control.type == kCtlListBox) {
    constexpr int32_t kTabStop = 80;
    SendMessageW(window, LB_SETTABSTOPS, 1, AsParameter(&kTabStop));
  } else if (control.type == kCtlComboBox) {
    SendMessageW(window, CB_LIMITTEXT, size, 0);
  } else if (control.type == kCtlDateEdit) {
    SetSeparator(window, kFmtSetDateSeparator, kEnvDateSeparator);
    SetSeparator(window, kFmtSetTimeSeparator, kEnvTimeSeparator);
  } else if (control.type == kCtlFormattedEdit) {
    const std::u16string mask(control.field->Text(kInputMaskText));
    SendMessageW(window, EM_LIMITTEXT, size, 0);
    SetMask(window, mask.c_str());
  } else if (control.Is(kEdit)) {
    SendMessageW(window, EM_LIMITTEXT, size, 0);
  }
}

void FillList(_CtlInstS& instance, bool build_choices) {
  _FldS* field = instance.control->field;
  const Ref living(&instance);
  if (build_choices) Expect(FldBuildInitialChoiceListF(field, false), kChoicesNotBuilt);
  if (living)
    ListWindow(instance.window, instance.control->type == kCtlComboBox)
        .Fill(field->texts[kChoicesText], nullptr);
}

// Returns the layout of a picture. The low bits of its style choose the edges that it keeps to; where they
// choose none it is centred.
uint32_t PictureLayout(uint32_t style) {
  constexpr uint32_t kLeft = 1, kRight = 2, kTop = 4, kBottom = 8, kStretched = 16;
  uint32_t layout = 0;
  if (style & WS_HSCROLL) layout |= kBlobHorizontalBar;
  if (style & WS_VSCROLL) layout |= kBlobVerticalBar;
  if (style & kStretched) return layout | kBlobStretched;
  if (!(style & kLeft)) layout |= style & kRight ? kBlobRight : kBlobCentredAcross;
  if (!(style & kTop)) layout |= style & kBottom ? kBlobBottom : kBlobCentredDown;
  return layout;
}

void ShowPicture(const _CtlInstS& instance, const char16_t* name) {
  const Handle window = instance.window;
  const uint32_t layout = PictureLayout(instance.control->style);
  if (void* blob = TrimRight(name).empty() ? nullptr : FindPicture(name))
    SendMessageW(window, kBlobControlSet, 0, AsParameter(blob));
  SendMessageW(window, kBlobControlLayout, 0, layout);
}

// Gives the window its font. An edit keeps its margins: the new ones that come with a font would move its
// text.
void ApplyFont(const _CtlInstS& instance) {
  const _CtlS& control = *instance.control;
  const Handle window = instance.window;
  const bool is_fixed = control.field && control.field->display_flags & kDispFixedFont;
  const Handle edit = control.font_handle && !control.IsMultiLine() ? EditOf(instance) : nullptr;

  const Handle font = control.font_handle ? control.font_handle : WutGetAdjustedSystemFontH();
  const int64_t margins = SendMessageW(edit, EM_GETMARGINS, 0, 0);
  SendMessageW(window, WM_SETFONT, AsNumber(font), true);
  SendMessageW(edit, EM_SETMARGINS, EC_LEFTMARGIN | EC_RIGHTMARGIN, margins);
  if (is_fixed) SendMessageW(window, WM_SETFONT, AsNumber(GetStockObject(SYSTEM_FIXED_FONT)), false);
}

// Keeps the text away from the mark of its choices.
void MakeRoomForChoiceMark(const _CtlInstS& instance) {
  const Rect mark = ChoiceMarkOf(instance);
  if (!mark.IsEmpty())
    SendMessageW(instance.window, EM_SETMARGINS, EC_RIGHTMARGIN, MakeLong(0, mark.Width()));
}

// ---- Following the definition

bool NeedsNewWindow(const _CtlS& control, uint32_t mask) {
  return mask & (kCtlChangeId | kCtlChangeClass | kCtlChangeStyle) ||
         (mask & kCtlChangeFont && control.HasClass(kCtlrComboBoxClass)) ||
         (mask & kCtlChangeText && control.Is(kAlwaysMultiLine));
}

// Lets the user go on in the new window where he was in the old one.
void HandOver(Handle former_edit, _CtlInstS& instance) {
  const Handle edit = EditOf(instance);
  const std::u16string text = WindowText(former_edit);
  int32_t start = 0, end = 0;
  SendMessageW(former_edit, EM_GETSEL, AsNumber(&start), AsParameter(&end));
  const DisplayScope display;
  const Ref living(&instance);
  // The text of the new window has lost the blanks at its end.
  if (TrimRight(WindowText(edit)) == TrimRight(text)) SetWindowTextW(edit, text.c_str());
  SetFocus(instance.window);
  if (!living) return;
  if (instance.control->IsMasked()) {
    start = static_cast<int32_t>(SendMessageW(former_edit, kFmtGetCaret, 0, 0));
    end = start - 1;
  }
  if (start > 0 || end > 0) SendMessageW(edit, EM_SETSEL, static_cast<uint64_t>(start), end);
}

ResultCode MakeWindowAgain(_CtlInstS& instance, const char16_t* text) {
  const Ref living(&instance);
  const bool has_focus = CtlFindCtlH(GetFocus()) == &instance;
  const Handle former_edit = EditOf(instance), former = DisownWindows(instance);
  const bool is_made = MakeWindow(instance, text);
  if (is_made) CtlInitCtlContentF(&instance, text, false, true);
  if (is_made && living && has_focus) HandOver(former_edit, instance);
  DestroyWindow(former);
  if (is_made || !living) return kSuccess;
  DestroyInstance(instance);
  return kOutOfMemory;
}

// Sets the text of a window, unless that shows a value: then the value is its text, also on a form whose
// record is not in the fields.
void SetCaption(_CtlInstS& instance, const char16_t* text) {
  if (instance.control->field && instance.control->Is(kEdit | kList)) return;
  const GuardScope guard(instance);
  SetWindowTextW(instance.window, text);
}

}  // namespace

Handle controls::EditOf(const _CtlInstS& instance) {
  constexpr int32_t kEditOfComboBox = 1001;
  if (instance.control->type == kCtlComboBox) return GetDlgItem(instance.window, kEditOfComboBox);
  return instance.control->Is(kEdit) ? instance.window : nullptr;
}

void controls::SetMask(Handle window, const char16_t* mask) {
  const DisplayScope display;
  SendMessageW(window, kFmtSetMask, 0, mask && *mask ? AsParameter(mask) : 0);  // "" would leave no position
}

void controls::DestroyInstance(_CtlInstS& instance) {
  const Ref living(&instance);
  WrpDetachFromWrapperV(&wrapper_class, instance.wrappers);
  if (!living) return;
  const Handle window = DisownWindows(instance);
  ListRemoveItemV(&instance.set->instances, &instance);
  _CtlInstS** link = &instance.control->first_instance;
  while (*link != &instance) link = &(*link)->next_of_control;
  *link = instance.next_of_control;
  PointFieldAt(*instance.set, instance.control->field);
  FreeRecord(instance);

  DestroyWindow(window);
}

_CtlInstS* CtlCreateCtlInstH(_GCtlInstS* set, _CtlS* control, bool stack) {
  if (!CtlValidGrpHndH(set) || !CtlValidHndH(control)) return nullptr;
  if (_CtlInstS* existing = InstanceIn(*set, *control)) return existing;
  _CtlInstS* instance = NewRecord<_CtlInstS>();
  if (!instance) return nullptr;
  instance->control = control;
  instance->set = set;
  instance->order_key = control->area;
  instance->next_of_control = std::exchange(control->first_instance, instance);
  ListInsItemV(&set->instances, instance);
  PointFieldAt(*set, control->field);

  const Ref living(instance);
  const std::u16string text = CaptionOf(*control);
  if (!MakeWindow(*instance, text.c_str())) {
    if (living) DestroyInstance(*instance);
    return nullptr;
  }
  CtlInitCtlContentF(instance, text.c_str(), true, stack);
  return living.Get();
}

ResultCode CtlInitCtlContentF(_CtlInstS* instance, const char16_t* text, bool build_choices, bool stack) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  const Ref living(instance);
  const _CtlS& control = *instance->control;
  Subclass(*instance);
  if (living) SetLimits(*instance);
  if (living) RefreshState(*instance);
  if (living && stack) Stack(*instance);
  if (living && control.Is(kList) && control.field) FillList(*instance, build_choices);
  if (living && control.type == kCtlPicture) ShowPicture(*instance, text ? text : u"");
  if (living) ApplyFont(*instance);
  if (living) MakeRoomForChoiceMark(*instance);
  if (living) ShowValueIfActive(*instance);
  return kSuccess;
}

ResultCode CtlUpdateCtlInstF(_CtlInstS* instance, uint32_t mask) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  const Ref living(instance);
  const _CtlS& control = *instance->control;
  if (mask & (kCtlChangeSize | kCtlChangeType)) {
    ListRemoveItemV(&instance->set->instances, instance);
    instance->order_key = control.area;
    ListInsItemV(&instance->set->instances, instance);
  }
  const std::u16string text = CaptionOf(control);
  if (NeedsNewWindow(control, mask)) return MakeWindowAgain(*instance, text.c_str());

  if (mask & (kCtlChangePlace | kCtlChangeSize)) {
    Stack(*instance);
    if (living) MoveToPlace(*instance);
  }
  if (!living) return kSuccess;
  SetCaption(*instance, text.c_str());
  if (living && mask & kCtlChangeText && control.type == kCtlPicture) ShowPicture(*instance, text.c_str());
  if (living) RefreshState(*instance);
  if (living) ApplyFont(*instance);
  if (living) ShowValueIfActive(*instance);
  if (living)
    InvalidateRect(instance->window, nullptr, true);  // colours and bitmaps are asked for in painting
  return kSuccess;
}

void CtlInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                             WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* CtlInstGetWrapperObjP(_CtlInstS* instance, uint32_t kind) {
  if (!CtlValidInstHndH(instance)) return nullptr;
  return WrpGetWrapperObjP(instance, &wrapper_class, kind, instance->wrappers);
}
