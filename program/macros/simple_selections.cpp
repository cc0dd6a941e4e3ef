// Simple selections: the dialog that makes one on a field, and the dialog that runs it.
//
// The conditions of the runs are kept, so that the next one can narrow them unless another search has come in
// between. Once one of them is on a field of the list form, the statement is the join with that form's table.
#include <algorithm>
#include <optional>
#include <utility>

#include "environment/windows/dialog_base.h"
#include "environment/windows/wait_cursor.h"
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "program/actions/record_checks.h"
#include "program/macros/literals.h"
#include "program/macros/macro.h"
#include "program/macros/search.h"
#include "program/records/found_records.h"
#include "resources/macros.h"
#include "resources/messages.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/tasks.h"

using namespace macros;
using namespace platform;

namespace {

constexpr uint32_t kNoKey = Place(Module::MACSIMPL, 0), kFieldInNoForm = Place(Module::MACSIMPL, 1);
constexpr uint32_t kPositionOfQuestion = 10;
constexpr size_t kEstimateTooLong = 510, kMostConditions = 511;
constexpr ResultCode kNoSelectionText = 0xFFFFFFFF;
constexpr std::u16string_view kAnd = u" AND ", kWhere = u" WHERE ";

enum : int64_t { kNoFieldToOffer = 0, kAnswered = 1, kHasSearched = 2 };  // how the dialogs end

struct Conditions {
  std::u16string text;
  bool joins_list = false;
  uint32_t search = 0;  // the number of the search that had them
};

struct _SimpleMacroTaskS {
  uint32_t type_to_create = kMacroSimpleSelection;
  std::vector<FieldRef> candidates;  // by row
  uint32_t running = 0;              // menu id
  Conditions kept;
};
InstanceTable<_SimpleMacroTaskS> tasks;

// Returns the form's field that a question is about. Both forms may have a field of that name, and what
// earlier releases have stored names the record's table for either.
_FldS* FieldOf(const _FldS& question) {
  _FldS *of_record = FldGrpFindFldH(PrgGetStdVGrpNamePsz(), question.name),
        *of_line = FldGrpFindFldH(PrgGetStdHGrpNamePsz(), question.name);
  const auto is_meant = [&](const _FldS* field) {
    return field && platform::EqualNoCase(NameOf(field->table), NameOf(question.table));
  };
  return !of_record || (is_meant(of_line) && !is_meant(of_record)) ? of_line : of_record;
}

_FldS* QuestionOf(uint32_t menu_id) { return MacroArgGetFldH(MacroArgGetNArgH(menu_id, 0)); }

bool HasSelection(const _FldS& field) {
  return std::ranges::any_of(MenuIds(), [&](uint32_t menu_id) {
    const _FldS* question = QuestionOf(menu_id);
    return question && MacroGetMacroTypeU(menu_id) == kMacroSimpleSelection && FieldOf(*question) == &field;
  });
}

// ---- Making one

std::u16string LabelOf(const _FldS& field) {
  return std::u16string(NameOf(field.texts[kPromptText], kMostPrompt));
}

void OfferFieldsOf(const char16_t* group, Handle dialog, std::vector<FieldRef>& candidates) {
  const std::u16string table = search::KeyTableOf(group);
  for (_FldS& field : FieldsOf(KXGrp::FindGrpPo(group))) {
    if (search::TableOf(&field) != table || !search::IsOffered(&field)) continue;
    const std::u16string label = LabelOf(field);
    if (HasSelection(field) || MacroFindMacroByNameU((u"$" + label).c_str())) continue;
    const auto text = reinterpret_cast<int64_t>(label.c_str());
    if (SendDlgItemMessageW(dialog, kMacroDialogList, LB_ADDSTRING, 0, text) >= 0)
      candidates.emplace_back(&field);
  }
}

// ---- Running one

struct Comparison {
  int32_t button, edit;
  std::u16string_view sign;
};
constexpr Comparison kComparisons[] = {
    {kCompareAtLeast, kValueAtLeast, u">="}, {kCompareAtMost, kValueAtMost, u"<="},
    {kCompareEqual, kValueEqual, u"="},      {kCompareDifferent, kValueDifferent, u"<>"},
    {kCompareBetween, kValueFrom, u">="},    {kCompareLike, kValueLike, u"LIKE"}};
constexpr Comparison kEndOfBetween = {kCompareBetween, kValueTo, u"<="};

const Comparison& ChosenComparison(Handle dialog) {
  for (const Comparison& comparison : kComparisons) {
    if (IsDlgButtonChecked(dialog, comparison.button)) return comparison;
  }
  return kComparisons[0];
}

// Does what a press of OK asks for. It works on a copy of the conditions, which is kept only when the
// statement runs.
class Search {
 public:
  Search(_SimpleMacroTaskS& task, Handle dialog)
      : task_(task),
        menu_id_(task.running),
        dialog_(dialog),
        narrows_(IsDlgButtonChecked(dialog, kSourceSelectionBox)) {
    if (!narrows_) return;
    if (task.kept.search == records::Groups().searches) conditions_ = task.kept;
    estimate_ = conditions_.text.size() + kAnd.size();
  }

  ResultCode Run() {
    const Comparison& comparison = ChosenComparison(dialog_);
    const bool is_between = comparison.button == kCompareBetween;
    if (ResultCode result = Prepare(is_between)) return result;
    if (estimate_ >= kEstimateTooLong) return RefuseAsTooLong();
    ResultCode result = Add(comparison);
    if (!result && is_between) result = Add(kEndOfBetween);
    if (result) return result;
    if (conditions_.text.size() > kMostConditions) return RefuseAsTooLong();

    const std::u16string statement =
        (conditions_.joins_list ? base_ + conditions_.text : search::WithCondition(base_, conditions_.text)) +
        order_;
    if (Raise(kEventBeforeMacro)) return kSuccess;
    const uint32_t former_search = records::Groups().searches;
    {
      // Other searches may have found what is listed, and the user may have added to it.
      std::optional<records::SearchWithinList> list;
      if (narrows_) list.emplace();
      CardVFillSBufWithSqlCmdL(statement.c_str());
    }
    conditions_.search = records::Groups().searches;
    if (conditions_.search != former_search) task_.kept = conditions_;
    Raise(kEventAfterMacro);
    return kSuccess;
  }

 private:
  // Finds all parts of the statement but the values.
  ResultCode Prepare(bool is_between) {
    _FldS* question = QuestionOf(menu_id_);
    if (!question) return kBadHandle;
    _FldS* field = FieldOf(*question);
    if (field == FldGrpFindFldH(PrgGetStdHGrpNamePsz(), question->name)) {
      // A new condition on the list replaces the former one: both would have to hold for one and the same
      // line, while the records listed may have a line for each.
      if (conditions_.joins_list) {
        conditions_.text.clear();
        estimate_ = 0;
      }
      conditions_.joins_list = true;
    }
    if (!field) {
      ReportAndBreak(kFieldInNoForm, u"Field=%s", {question->name});
      return kNotFound;
    }
    if (search::IsSecret(*field)) {  // it has become secret since the selection was made
      ShowAtomMessage(u"$SNE", {}, kIconExclamation);
      return kAlreadyShown;
    }
    const char16_t* base = conditions_.joins_list ? CardHGetJoinSqlPsz() : CardVGetSelectInSBufPsz();
    if (!base) return kNoSelectionText;
    base_ = base;
    column_ = search::ColumnOf(field);
    const size_t one_comparison = column_.size() + LiteralSize(*question);
    estimate_ += is_between ? one_comparison * 2 + 17 : one_comparison + 8;
    const FieldRef living(field), asked(question);
    order_ = search::AskForOrder(field);
    if (living) TakeChoices(living, asked);
    return kSuccess;
  }

  // Gives the question the choices of the form's field, which knows all codes, wherever its list comes from.
  static void TakeChoices(const FieldRef& field, const FieldRef& question) {
    if (!field.Get()->Type().Is(kKindChoice)) return;
    MayHaveNewChoices(*field.Get());
    if (field && question) FldChgChoiceListExF(question.Get(), field.Get()->texts[kChoicesText], false);
  }

  ResultCode Add(const Comparison& comparison) {
    if (ResultCode result = MacroReadSMacroAnswerF(dialog_, comparison.edit)) return result;
    const FieldRef question(QuestionOf(menu_id_));
    if (!question) return kBadHandle;
    const std::optional<std::u16string> literal = LiteralOf(*question.Get());
    if (!literal) {
      SbarDispFldErrByNoF(kInvalidCharacter, question.Get());
      if (question) FldTriggerErrV(question.Get(), kInvalidCharacter);
      return kInvalidCharacter;
    }
    if (!conditions_.text.empty()) conditions_.text += kAnd;
    if (search::IsSpan(*question.Get())) {
      conditions_.text += search::ConditionOnSpan(comparison.sign, column_ + u" >= " + *literal,
                                                  IsNotBehind(*question.Get(), *literal));
    } else {
      conditions_.text.append(column_).append(u" ").append(comparison.sign).append(u" ").append(*literal);
    }
    return kSuccess;
  }

  // Returns the condition that the column's value is not after the span. A column that holds plain days may
  // take a moment's literal for its day.
  std::u16string IsNotBehind(const _FldS& question, const std::u16string& literal) const {
    const std::u16string end = LiteralOfEnd(question);
    if (end.empty()) return column_ + u" IS NOT NULL";
    const std::u16string is_before_end = column_ + u" < " + end;
    return search::IsDay(question) ? is_before_end
                                   : u"(" + column_ + u" <= " + literal + u" OR " + is_before_end + u")";
  }

  // Tells the user that the statement is too long. Returns kSuccess, so that the dialog closes.
  ResultCode RefuseAsTooLong() const {
    const auto condition = static_cast<uint32_t>(std::max(estimate_, conditions_.text.size()));
    const auto statement = static_cast<uint32_t>(base_.size() + kWhere.size() + condition + order_.size());
    ShowAtomMessage(u"$SFU", {statement, condition}, kIconExclamation);
    return kSuccess;
  }

  uint64_t Raise(uint32_t event) const {
    return PrgTriggerEventUl(event, EventNumber(menu_id_), EventNumber(kMacroSimpleSelection));
  }

  _SimpleMacroTaskS& task_;
  const uint32_t menu_id_;
  const Handle dialog_;
  const bool narrows_;
  Conditions conditions_;
  size_t estimate_ = 0;  // the estimated length of the conditions, from the size of the field
  std::u16string base_, column_, order_;
};

// Selects a comparison. The Tab key then leads from its button to its own value.
void ChooseComparison(Handle dialog, int32_t button) {
  CheckRadioButton(dialog, kCompareAtLeast, kCompareLike, button);
  const auto set_tab_stop = [&](const Comparison& comparison) {
    const Handle edit = GetDlgItem(dialog, comparison.edit);
    const int32_t style = GetWindowLongW(edit, GWL_STYLE) & ~WS_TABSTOP;
    SetWindowLongW(edit, GWL_STYLE, comparison.button == button ? style | WS_TABSTOP : style);
  };
  std::ranges::for_each(kComparisons, set_tab_stop);
  set_tab_stop(kEndOfBetween);
}

// Selects the comparison next to which a value is typed.
void ChooseComparisonOf(Handle dialog, int32_t edit) {
  for (const Comparison& comparison : kComparisons) {
    if (edit == comparison.edit || (edit == kEndOfBetween.edit && comparison.button == kEndOfBetween.button))
      ChooseComparison(dialog, comparison.button);
  }
}

// Returns whether users can search by a pattern. Only a free text can hold its signs.
bool TakesPatterns(const _FldS& question) {
  const FieldType& type = question.Type();
  return (type.typing == Typing::kAny || type.typing == Typing::kUpperCase) && !type.Is(kKindChoice) &&
         question.Text(kInputMaskText).empty();
}

void OnRunCommand(Handle dialog, int32_t id, uint32_t notification, uint32_t menu_id) {
  SbarCancelFldErrV();  // clears the error of the last attempt
  if (notification == EN_CHANGE) return ChooseComparisonOf(dialog, id);
  if (id >= kCompareAtLeast && id <= kCompareLike) ChooseComparison(dialog, id);
  if (id == kSourceSelectionBox || id == kSourceDatabase)
    CheckRadioButton(dialog, kSourceSelectionBox, kSourceDatabase, id);
  if (id == IDCANCEL) EndDialog(dialog, kAnswered);
  if (id != IDOK) return;
  const WaitCursor waiting;
  if (MacroExecSMacroSearchF(dialog)) return;
  MacroSetLastExecMacroV(menu_id);
  EndDialog(dialog, kHasSearched);
}

}  // namespace

ResultCode SimpleMacroInitTaskF(uint32_t instance) { return tasks.Make(instance); }

// ---- Making one

void MacroOpenSMacroCreationDlgV(uint32_t type) {
  _SimpleMacroTaskS* task = tasks.Current();
  if (!task || RecordTable(kNoKey).empty()) return;
  task->type_to_create = type;
  const int64_t end = ShowDialog(kNewSelectionDialog, MainWindow(), MacroProcessSMacroCreationDlgB);
  task->candidates.clear();
  if (end == kNoFieldToOffer) ShowAtomMessage(u"$SNC", {}, kIconExclamation);
}

uint32_t MacroFillSMacroCandListU(WindowHandle dialog) {
  _SimpleMacroTaskS* task = tasks.Current();
  if (!task) return 0;
  SendDlgItemMessageW(dialog, kMacroDialogList, LB_RESETCONTENT, 0, 0);
  task->candidates.clear();
  OfferFieldsOf(PrgGetStdVGrpNamePsz(), dialog, task->candidates);
  OfferFieldsOf(PrgGetStdHGrpNamePsz(), dialog, task->candidates);
  return static_cast<uint32_t>(task->candidates.size());
}

int64_t MacroProcessSMacroCreationDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  const _SimpleMacroTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG && MacroFillSMacroCandListU(dialog) == 0) EndDialog(dialog, kNoFieldToOffer);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;

  const auto id = static_cast<int32_t>(LowWord(wparam));
  if (id == kNewSelectionCancel || id == IDCANCEL) EndDialog(dialog, kAnswered);
  if (id == kNewSelectionCreate || (id == kMacroDialogList && HighWord(wparam) == LBN_DBLCLK)) {
    const int64_t row = SendDlgItemMessageW(dialog, kMacroDialogList, LB_GETCURSEL, 0, 0);
    if (row < 0 || row >= std::ssize(task->candidates)) return true;
    MacroCreateSMacroFromFldF(task->candidates[row].Get());
    EndDialog(dialog, kAnswered);
  }
  return true;
}

ResultCode MacroCreateSMacroFromFldF(_FldS* field) {
  const _SimpleMacroTaskS* task = tasks.Current();
  if (!task || !IsField(field)) return kBadHandle;
  const std::u16string label = LabelOf(*field), name = field->name, column = field->column,
                       table = field->table;
  if (RecordTable(kNoKey).empty()) return kAlreadyShown;

  uint32_t menu_id = 0;
  ResultCode result = MacroCreateMacroF((u"$" + label).c_str(), label.c_str(), task->type_to_create,
                                        kMacroUnsaved, u"", u"", u"", 0, u"", kMacroNew, &menu_id);
  if (!result) {
    result = MacroCreateMacroFldF(menu_id, name.c_str(), kPositionOfQuestion, table.c_str(), label.c_str(),
                                  u" ", column.c_str(), kAttrRequired, true);
  }
  if (!result) return result;
  MacroDelMacroF(menu_id);
  if (result == kOutOfMemory) {
    ErrDispOOMV();
  } else if (result != kAlreadyShown) {
    ShowAtomMessage(u"$MNC", {}, kIconExclamation);
  }
  return result;
}

// ---- Running one

void MacroExecSMacroV(uint32_t menu_id) {
  _SimpleMacroTaskS* task = tasks.Current();
  if (!task) return;
  const _FldS* question = QuestionOf(menu_id);
  if (!question || !FieldOf(*question)) {
    const char16_t* name = MacroGetMacroNamePsz(menu_id);
    ShowMessage(kMessageNoQuestion, {name ? name : u""});
    return;
  }
  // A handler may run another selection while the dialog is open.
  const uint32_t outer = std::exchange(task->running, menu_id);
  const int64_t end = ShowDialog(kRunSelectionDialog, MainWindow(), MacroProcessSMacroExecDlgB);
  task->running = outer;
  if (end == kHasSearched) records::SelectForUser();  // the dialog had the focus when the record came
}

int64_t MacroProcessSMacroExecDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  const _SimpleMacroTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG) {
    if (const _MacroS* macro = Find(task->running)) SetWindowTextW(dialog, CaptionOf(*macro).c_str());
    ChooseComparison(dialog, kCompareAtLeast);
    CheckRadioButton(dialog, kSourceSelectionBox, kSourceDatabase, kSourceDatabase);
    const _FldS* question = QuestionOf(task->running);
    for (const int32_t id : {kCompareLike, kValueLike})
      EnableWindow(GetDlgItem(dialog, id), question && TakesPatterns(*question));
  }
  if (message == WM_COMMAND)
    OnRunCommand(dialog, static_cast<int32_t>(LowWord(wparam)), HighWord(wparam), task->running);
  return message == WM_INITDIALOG || message == WM_COMMAND;
}

ResultCode MacroExecSMacroSearchF(WindowHandle dialog) {
  _SimpleMacroTaskS* task = tasks.Current();
  if (!task) return kBadHandle;
  if (ResultCode result = actions::MayLeaveRecord(nullptr, true)) return result;
  return Search(*task, dialog).Run();
}

ResultCode MacroReadSMacroAnswerF(WindowHandle dialog, uint32_t edit) {
  const _SimpleMacroTaskS* task = tasks.Current();
  const FieldRef question(task ? QuestionOf(task->running) : nullptr);
  FldChgValToDefValF(nullptr, question.Get());
  _FldS* field = question.Get();
  if (!field) return kBadHandle;
  std::u16string typed(field->value_size + 1, 0);
  typed.resize(
      GetDlgItemTextW(dialog, static_cast<int32_t>(edit), typed.data(), static_cast<int32_t>(typed.size())));
  if (field->type == kFldFormattedString) {  // the mask's literals may be left out, as in a form
    FldChgValF(nullptr, field, typed.c_str(), true);
  } else {
    field->NewValue().Put(typed);
    Apply(*field, kEntered);
  }
  if (!search::CompleteDay(*field)) {
    if (ResultCode result = FldValidValF(nullptr, MainWindow(), field)) return result;
  }
  return FldCnvValToDbValF(question.Get());
}
