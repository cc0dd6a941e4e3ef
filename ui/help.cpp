// Help on fields and on the program. A help text is looked for in this order:
//
//   field:    "$HESQL7" (the field in its group) > "$HESQL2" (the field anywhere) > the message "$NHD"
//   program:  "$HESQL1" > the message "$NHD_PRG"
//
// All that a dialog shows is gathered before it opens, since handlers may delete the field at any step.
#include "resources/help.h"

#include <optional>
#include <string>
#include <vector>

#include "environment/windows/dialog_base.h"
#include "environment/windows/window_state.h"
#include "fields/loading/repository_query.h"
#include "foundation/text/format.h"
#include "siblings/forms.h"
#include "ui/line_ends.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kMissingQuery = Place(Module::HLPMAIN, 12), kBinding = Place(Module::HLPMAIN, 14),
                   kExecuting = Place(Module::HLPMAIN, 16), kFetching = Place(Module::HLPMAIN, 17),
                   kClosing = Place(Module::HLPMAIN, 19), kFieldHelpRefused = Place(Module::HLPMAIN2, 9);
constexpr uint32_t kMostHelpText = 8191;
constexpr int32_t kLineHeight = 16;

struct HelpState {
  bool is_field_help_open = false;
};
InstanceTable<HelpState> help_states;

struct HelpPage {
  std::u16string title, text;
  std::vector<std::pair<HelpControl, std::u16string>> definition = {};
};

std::u16string Trimmed(const char16_t* text) { return std::u16string(TrimRight(TextOrEmpty(text))); }

// ---- The help text

template <uint32_t N>
std::u16string Key(const char16_t* name) {
  KeyText<N> key;
  key.Set(name);
  return key.text;
}

// Runs a query for a help text, with the keys bound to ":1", ":2" ... Returns an empty text when it finds
// none, and nothing when the search is to end.
std::optional<std::u16string> QueryText(const char16_t* atom, std::span<const std::u16string> keys) {
  const char16_t* statement = nullptr;
  siblings::DbText<kMostHelpText> found;
  RepositoryQuery query(kClosing);
  if (!Expect(AtomGetSqlCmdF(atom, &statement), kMissingQuery) || query.Open(statement)) return u"";
  char16_t name[] = u":1";
  for (const std::u16string& key : keys) {
    if (!Expect(query.Bind(name, key.c_str()), kBinding)) return std::nullopt;
    ++name[1];
  }
  if (!Expect(query.DefineAll(found), kBinding) || query.Execute(kExecuting)) return std::nullopt;
  if (const ResultCode result = DbFetchF(query)) {
    if (result != kNotFound) DbReportV(query, result, kFetching);
    return u"";
  }
  return WithLineFeeds(TrimRight({found.text, std::min(found.length, kMostHelpText)}));
}

std::u16string TextOrMessage(const std::optional<std::u16string>& found, const char16_t* message_atom) {
  if (found && !found->empty()) return *found;
  const char16_t* message = nullptr;
  return ErrGetTxtF(message_atom, &message) == kSuccess ? WithLineFeeds(TextOrEmpty(message)) : u"";
}

std::u16string FieldHelpText(const _FldS& field) {
  const std::u16string keys[] = {Key<kMostModuleName>(ModGetSysNamePsz(field.module)),
                                 Key<kMostFieldName>(field.name), EnvGetCurLangPsz(),
                                 Key<kMostFieldName>(field.GroupName())};
  std::optional<std::u16string> text = QueryText(u"$HESQL7", keys);
  if (text && text->empty()) text = QueryText(u"$HESQL2", std::span(keys).first(3));
  return TextOrMessage(text, u"$NHD");
}

std::u16string ProgramHelpText() {
  const std::u16string keys[] = {Key<kMostModuleName>(PrgGetSysNamePsz()),
                                 Key<kMostModuleName>(PrgGetNamePsz()), EnvGetCurLangPsz()};
  return TextOrMessage(QueryText(u"$HESQL1", keys), u"$NHD_PRG");
}

// ---- The definition of a field

std::u16string NumberText(uint32_t number) {
  char16_t text[12];
  FormatInto(text, u"%u", {number});
  return text;
}

std::u16string YesOrNo(bool yes) {
  char16_t text[20] = {};
  WutGetTxtFromInstResF(nullptr, yes ? kHelpYesText : kHelpNoText, text, std::size(text) - 1);
  return text;
}

std::u16string TypeName(uint32_t type) {
  const char16_t* types = nullptr;
  if (AtomGetGTxtF(u"$QUTYPE", &types) != kSuccess) return u"";
  const uint32_t index =
      ChoiceCnvValToIndexU(types, kFldAlphanumericChoice, NumberText(type).c_str(), nullptr, {});
  char16_t name[kChoicePartLength + 1] = {};
  if (index != kNoChoice) ChoiceFindNChoiceDescF(types, index, name, kChoicePartLength);
  return Trimmed(name);
}

std::u16string BoundText(const char16_t* label, const Bcd* bound) {
  char16_t number[256] = {};
  if (!bound || BcdCnvBcdToStrF(bound, number, std::size(number)) != kSuccess) return u"";
  const std::u16string text = Trimmed(number);
  return text.empty() ? text : label + text;
}

void AddDefinition(HelpPage& page, _FldS& field) {
  std::u16string type = TypeName(field.type);
  if (field.Type().Is(kKindMasked))
    type += BoundText(u" Min: ", field.minimum) + BoundText(u" Max: ", field.maximum);
  page.definition = {
      {kHelpName, Trimmed(field.GroupName()) + u'.' + Trimmed(field.name)},
      {kHelpTable, field.table},
      {kHelpColumn, field.column},
      {kHelpType, type},
      {kHelpLeastSize, NumberText(FldGetMinValSizeU(&field))},
      {kHelpMostSize, NumberText(FldGetMaxValSizeU(&field))},
      {kHelpUpdatable, YesOrNo(FldIsValUpdatableInDbB(&field))},
      {kHelpPrimaryKey, YesOrNo(FldIsPartOfPrimKeyB(&field))},
      {kHelpRequired, YesOrNo(FldIsValRequiredB(&field))},
      {kHelpSelectable, YesOrNo(FldIsSelectableB(&field))},
      {kHelpHasChoices, YesOrNo(FldIsChoiceAvailableB(&field))},
  };
}

// ---- The dialogs

void MoveAndHeighten(Handle window, Handle parent, int32_t down, int32_t higher) {
  const Rect place = PlaceIn(parent, window);
  MoveWindow(window, place.left, place.top + down, place.Width(), place.Height() + higher, true);
}

// Makes the dialog as high as its text needs, up to three quarters of the screen; a longer text scrolls.
void MakeRoomForText(Handle dialog) {
  const Handle edit = GetDlgItem(dialog, kHelpTextBox);
  Rect room;
  SendMessageW(edit, EM_GETRECT, 0, reinterpret_cast<int64_t>(&room));
  const auto lines = static_cast<int32_t>(SendMessageW(edit, EM_GETLINECOUNT, 0, 0));
  const int32_t missing = (lines - room.Height() / kLineHeight) * kLineHeight;
  if (missing <= 0) return;
  const int32_t spare = GetSystemMetrics(SM_CYSCREEN) * 3 / 4 - PlaceIn(nullptr, dialog).Height();
  const int32_t growth = std::max(std::min(missing, spare), 0);
  MoveAndHeighten(dialog, nullptr, 0, growth);
  MoveAndHeighten(edit, dialog, 0, growth);
  MoveAndHeighten(GetDlgItem(dialog, IDCANCEL), dialog, growth, 0);
  if (growth < missing) ShowScrollBar(edit, SB_VERT, true);
  WutCenterWndV(nullptr, dialog);
}

void Fill(Handle dialog, const HelpPage& page) {
  if (!page.title.empty()) SetWindowTextW(dialog, page.title.c_str());
  for (const auto& [control, value] : page.definition) SetDlgItemTextW(dialog, control, value.c_str());
  SetDlgItemTextW(dialog, kHelpTextBox, page.text.c_str());
  MakeRoomForText(dialog);
}

void Show(HelpPage page, WindowHandle parent) {
  if (!parent) parent = MisGetFatherWndH();
  ShowDialog(page.definition.empty() ? kStandardHelpDialog : kFullHelpDialog, parent, HlpDlgProcB, &page);
}

void HelpOnField(WindowHandle parent, _FldS& field) {
  const FieldRef living(&field);
  const auto answer = static_cast<int32_t>(RaiseFieldEvent(kEventFieldHelp, field));
  if (answer >= kHelpAlreadyShown || !living) return;
  HelpPage page = {Trimmed(field.texts[kPromptText]), {}};
  if (answer == kHelpWithDefinition) AddDefinition(page, field);
  page.text = FieldHelpText(field);
  Show(std::move(page), parent);
}

// Notes that the help on a field is open, until the end of a scope. A handler may have ended the data
// instance by then, and may throw.
class FieldHelpTime {
 public:
  explicit FieldHelpTime(HelpState& state) { state.is_field_help_open = true; }
  ~FieldHelpTime() {
    if (HelpState* still_there = help_states.Current()) still_there->is_field_help_open = false;
  }
  FieldHelpTime(const FieldHelpTime&) = delete;
};

}  // namespace

ResultCode HlpInitTaskF(uint32_t instance) { return help_states.Make(instance); }
ResultCode HlpMain2InitTaskF(uint32_t) { return kSuccess; }

int64_t HlpDlgProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) {
    if (const HelpPage* page = DialogState<HelpPage>(dialog)) Fill(dialog, *page);
    return true;
  }
  if (message == WM_COMMAND && LowWord(wparam) == IDCANCEL) EndDialog(dialog, 0);
  return message == WM_COMMAND;
}

ResultCode HlpDispFldHlpF(WindowHandle parent, _FldS* field, const char16_t*, const char16_t*) {
  HelpState* state = help_states.Current();
  if (!state || !IsField(field)) return kBadHandle;
  if (state->is_field_help_open) return kUnknownError;
  const FieldHelpTime open(*state);
  HelpOnField(parent, *field);
  return kSuccess;
}

void HlpPopupFieldHelpV(WindowHandle parent, _FldS* field) {
  if (IsField(field)) Expect(HlpDispFldHlpF(parent, field), kFieldHelpRefused);
}

void HlpOpenFldDlgV() {
  if (siblings::Form* form = siblings::FormWithFocusH())
    HlpPopupFieldHelpV(nullptr, siblings::FormCurFldH(form));
}

ResultCode HlpDispPrgHlpF(const void* object, const void* argument) {
  if (PrgTriggerEventUl(kEventProgramHelp, object, argument) != 0) return kUnknownError;
  if (help_states.Current()) Show({Trimmed(PrgGetFullNamePsz()), ProgramHelpText()}, nullptr);
  return kSuccess;
}

void HlpOpenSysDlgV() { PrgTriggerEventUl(kEventSystemHelp, nullptr, nullptr); }
void HlpOpenProcDlgV() { PrgTriggerEventUl(kEventProcedureHelp, nullptr, nullptr); }
