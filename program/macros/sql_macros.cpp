// Running macro-commands in SQL: asking their questions, binding the answers, and the statement of each type.
#include "program/macros/sql_macros.h"

#include <set>
#include <vector>

#include "environment/windows/wait_cursor.h"
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "program/actions/record_checks.h"
#include "program/macros/macro.h"
#include "program/macros/search.h"
#include "siblings/database.h"
#include "siblings/database/sql_text.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/vsw.h"

using namespace macros;
using siblings::SqlText;

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::MACCOMPL, number); }
constexpr int32_t ShownAt(uint16_t number) { return static_cast<int32_t>(Here(number)); }

constexpr uint32_t kDescriptionWidth = 60;
constexpr ResultCode kNoSelectionText = 0xFFFFFFFF;

struct Question {
  std::u16string input;  // with its ":"
  FieldRef field;
};

std::vector<Question> QuestionsOf(uint32_t menu_id) {
  std::vector<Question> questions;
  if (_MacroS* macro = Find(menu_id)) {
    for (_MacroQuestS& question : macro->questions)
      questions.push_back({u":" + question.argument_name, FieldRef(MacroArgGetFldH(&question))});
  }
  return questions;
}

// ---- Asking

// Puts the questions below one another, from `line` on. Returns the number of columns that they take.
uint32_t PlaceQuestions(const std::vector<Question>& questions, uint32_t line) {
  uint32_t widest_prompt = 0, widest_value = 0;
  for (const Question& question : questions) {
    const char16_t* prompt = nullptr;
    Expect(FldGetPromptTxtF(question.field.Get(), &prompt), Here(1));
    widest_prompt = std::max(widest_prompt, static_cast<uint32_t>(TextOrEmpty(prompt).size()));
    widest_value = std::max(widest_value, FldGetValDispSizeU(question.field.Get()));
  }
  for (const Question& question : questions) {
    Expect(FldSetPromptPosInVsF(question.field.Get(), 1, line), Here(2));
    Expect(FldSetValPosInVsF(question.field.Get(), widest_prompt + 2, line++), Here(3));
  }
  return widest_prompt + widest_value + 2;
}

bool AskInForm(const _MacroS& macro) {
  const KXGrp* fields = GroupOf(macro);
  if (!fields) return ReportMissing(Here(4), false);
  const std::u16string group = fields->GetNamePsz(), title = CaptionOf(macro),
                       description = macro.description;
  const std::vector<Question> questions = QuestionsOf(macro.menu_id);
  const uint32_t lines = VsPrintStrWordWrapU(nullptr, description.c_str(), kDescriptionWidth);
  const uint32_t columns = std::max(PlaceQuestions(questions, lines + 2), kDescriptionWidth);
  _VsScrnS* screen = VsCreateScrnH(columns, lines + static_cast<uint32_t>(questions.size()) + 2, kVsWraps);
  if (!screen) return false;

  Expect(FldGrpClearAllValF(group.c_str()), Here(5));
  for (const Question& question : questions) {
    if (question.field && !TrimRight(question.field.Get()->Text(kDefaultText)).empty())
      FldChgValToDefValF(screen, question.field.Get());
  }
  Expect(FldGrpDispAllPromptF(group.c_str(), screen), Here(6));
  Expect(FldGrpDispAllValF(group.c_str(), screen), Here(7));
  VsSetCursPosF(screen, 1, 1);
  VsPrintStrWordWrapU(screen, description.c_str(), kDescriptionWidth);
  const uint32_t answer = VswCreateVsFormF(PrgGetClientWndH(), nullptr, kVswNoIcon, group.c_str(),
                                           kVswOkCancel, screen, title.c_str());
  Expect(VsDelScrnF(screen), Here(8));
  return answer == kAnswerOk;
}

// ---- Binding. An answer wins over a field of the same name.

ResultCode BindAnswer(_FVSqlS* cursor, const Question& question) {
  ResultCode result = FldExCnvValToDbValF(question.field.Get(), true, false);
  if (!result && !question.field) result = kBadHandle;
  if (!result) {
    const _FldS& field = *question.field.Get();
    result = DbBindF(cursor, question.input.c_str(), field.type, field.db_value, field.db_size);
  }
  if (result) ReportAndBreak(result, Here(9), u"Code=%i, SqlArg=%s", {result, question.input.c_str()});
  return result;
}

ResultCode BindAnswers(_FVSqlS* cursor, const std::vector<Question>& questions) {
  for (const Question& question : questions) {
    if (ResultCode result = BindAnswer(cursor, question)) return result;
  }
  return kSuccess;
}

void BindRecordFields(_FVSqlS* cursor, const std::u16string& statement) {
  FldSubstSqlFldArgU(cursor, statement.c_str(), PrgGetStdVGrpNamePsz(), kSearchListedGroups);
}

// Returns how many input names have no value yet. A statement may use one several times.
uint32_t CountOpenInputs(_FVSqlS* cursor) {
  std::set<std::u16string> open;
  const char16_t* name;
  bool is_bound;
  for (uint32_t input = 0; DbInNameF(cursor, input, &name, &is_bound) == kSuccess; ++input) {
    if (!is_bound) open.insert(platform::UpperCase(name));
  }
  return static_cast<uint32_t>(open.size());
}

void TellHowMany(uint32_t type, uint32_t rows) {
  constexpr TwoLanguages kChanged = {u"Fiches modifiées : %u", u"Records changed: %u"};
  constexpr TwoLanguages kDeleted = {u"Fiches supprimées : %u", u"Records deleted: %u"};
  constexpr TwoLanguages kAdded = {u"Fiches ajoutées : %u", u"Records added: %u"};
  const TwoLanguages& text = type == kMacroUpdate ? kChanged : type == kMacroDelete ? kDeleted : kAdded;
  char16_t told[40];
  platform::FormatText(told, std::size(told), text.Now(), rows);
  SbarDispTxtV(told);
}

}  // namespace

std::optional<std::u16string> macros::PrefixOf(uint32_t type, const std::u16string& table) {
  switch (type) {
    case kMacroSelection:
      if (const char16_t* selection = CardVGetSelectInSBufPsz()) return selection;
      return std::nullopt;
    case kMacroUpdate:
      return u"UPDATE " + table + u" SET ";
    case kMacroDelete:
      return u"DELETE FROM " + table + u" WHERE ";
    case kMacroQuery:
      return u"SELECT ";
    case kMacroInsert:
      return u"INSERT INTO " + table;
    default:
      ReportAndBreak(Here(10), u"Macro type=%u", {type});
      return std::nullopt;
  }
}

std::u16string macros::StatementOf(uint32_t type, const std::u16string& prefix, std::u16string_view text) {
  constexpr std::u16string_view kWhere = u"WHERE";
  const SqlText typed(text);
  const size_t where = typed.FindOuterWord(kWhere);
  const bool narrows = type == kMacroSelection && where != text.npos &&
                       SqlText(text.substr(0, where)).IsEmpty() &&
                       SqlText(prefix).FindOuterWord(kWhere) != text.npos;
  const bool lacks_blank = !prefix.ends_with(u' ') && !text.starts_with(u' ');
  if (!narrows) return prefix + (lacks_blank ? u" " : u"") + typed.Given();

  size_t end = text.size();
  for (const char16_t* clause : {u"GROUP", u"HAVING", u"ORDER", u"LIMIT", u"UNION", u"INTERSECT", u"EXCEPT"})
    end = std::min(end, typed.FindOuterWord(clause));
  const size_t start = where + kWhere.size();
  std::u16string statement = search::WithCondition(prefix, text.substr(start, end - start));
  return end < text.size() ? statement.append(u" ").append(text.substr(end)) : statement;
}

bool MacroAskQuestionsF(uint32_t menu_id) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return false;
  const std::u16string title = CaptionOf(*macro);
  for (_MacroQuestS& question : macro->questions) {
    if (MacroArgGetFldH(&question)) continue;
    constexpr TwoLanguages kLost = {u"Cette macro-commande demande le champ %s, qui n'existe plus.",
                                    u"This macro-command asks for the field %s, which no longer exists."};
    ShowText(kLost.Now(), title.c_str(), kIconExclamation, {question.name.c_str()});
    return false;
  }
  if (!macro->questions.empty()) return AskInForm(*macro);

  const std::u16string description(TrimRight(macro->description));
  if (description.empty() && macro->type == kMacroSelection) return true;
  const char16_t* text = description.c_str();
  if (description.empty()) Expect(AtomGetGTxtF(u"$MACRO_NO_DESCRIPTION", &text), Here(11));
  return MboxDispMBoxU(title.c_str(), text, kButtonsYesNoCancel) == kAnswerYes;
}

void MacroExecCMacroV(uint32_t menu_id, uint32_t type) {
  if (!MacroAskQuestionsF(menu_id)) return;
  if (type == kMacroSelection && actions::MayLeaveRecord(nullptr, true) != kSuccess) return;
  const auto raise = [=](uint32_t event) {
    return static_cast<ResultCode>(PrgTriggerEventUl(event, EventNumber(menu_id), EventNumber(type)));
  };
  ResultCode result = raise(kEventBeforeMacro);
  if (result == kSuccess) {
    const WaitCursor waiting;
    result = MacroExecCMacroByTypeF(menu_id, type);
    if (result == kSuccess) raise(kEventAfterMacro);
  }
  if (result == kOutOfMemory) return ErrDispOOMV();
  MacroSetLastExecMacroV(menu_id);
}

ResultCode MacroExecCMacroByTypeF(uint32_t menu_id, uint32_t type) {
  if (type == kMacroSelection) return MacroExecSelMacroF(menu_id);
  if (type == kMacroQuery) return MacroExecQueryMacroF(menu_id);
  if (type != kMacroUpdate && type != kMacroDelete && type != kMacroInsert) return kSuccess;
  const ResultCode result = MacroExecSqlMacroF(menu_id, type);
  if (result == kSuccess) return result;
  if (DbDataConnH()) Expect(DbConnRollbackF(DbDataConnH()), Here(12));
  if (type == kMacroUpdate && result != kAlreadyShown) ShowAtomMessage(u"$UMS", {}, kIconExclamation);
  return result;
}

ResultCode MacroExecSelMacroF(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const std::optional<std::u16string> selection = PrefixOf(kMacroSelection, {});
  if (!selection) return kNoSelectionText;
  const std::u16string statement = StatementOf(kMacroSelection, *selection, macro->sql);
  PrgTriggerEventUl(kEventBeforeSelection, statement.c_str(), nullptr);

  siblings::DbCursor cursor;
  if (cursor.Open(DbDataConnH(), statement.c_str(), ShownAt(13), 7, 2)) return kSqlParseError;
  const std::vector<Question> questions = QuestionsOf(menu_id);
  if (ResultCode result = BindAnswers(cursor, questions)) return result;
  // Binds the inputs that are still open.
  FldBindFVSqlVarOldWayU(cursor, PrgGetStdVGrpNamePsz(), kSearchListedGroups, false);
  CardVFillSBufWithSqlHndL(cursor);  // it tells the outcome itself
  return kSuccess;
}

ResultCode MacroExecQueryMacroF(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const std::u16string statement = *PrefixOf(kMacroQuery, {}) + macro->sql, title = CaptionOf(*macro);
  std::vector<Question> questions = QuestionsOf(menu_id);
  const SqlText text(statement);
  std::erase_if(questions, [&](const Question& question) { return !text.FindInput(question.input); });

  _FVSqlS* cursor = nullptr;
  if (DbOpenF(DbDataConnH(), statement.c_str(), 4, -1, ShownAt(14), &cursor)) return kSqlParseError;
  BindRecordFields(cursor, statement);
  const ResultCode result = BindAnswers(cursor, questions);
  if (result == kSuccess) return MacroOpenInterrogWndF(cursor, statement.c_str(), title.c_str());
  Expect(DbCloseF(cursor), Here(15));
  return result;
}

ResultCode MacroExecSqlMacroF(uint32_t menu_id, uint32_t type) {
  if (type != kMacroUpdate && type != kMacroDelete && type != kMacroInsert) {
    ReportAndBreak(Here(16), u"Macro type=%u", {type});
    return kBadParameter;
  }
  const std::u16string table = RecordTable(Here(17));
  if (table.empty()) return kAlreadyShown;
  const _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  const std::u16string statement = *PrefixOf(type, table) + macro->sql;
  const std::vector<Question> questions = QuestionsOf(menu_id);

  siblings::DbCursor cursor;
  if (cursor.Open(DbDataConnH(), statement.c_str(), ShownAt(18), 4)) return kSqlParseError;
  BindRecordFields(cursor, statement);
  const uint32_t left_to_questions = CountOpenInputs(cursor);
  if (ResultCode result = BindAnswers(cursor, questions)) return result;
  if (left_to_questions != questions.size())
    ReportAndBreak(Here(19), u"Index=%u, nb Quest=%u",
                   {left_to_questions, static_cast<uint32_t>(questions.size())});
  const ResultCode result = DbExecF(cursor);
  if (result != kSuccess) {
    DbReportV(cursor, result, ShownAt(20));
  } else {
    TellHowMany(type, DbRowsU(cursor));
  }
  return result;
}
