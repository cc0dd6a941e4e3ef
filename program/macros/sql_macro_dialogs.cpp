// Making a macro-command in SQL. Each dialog opens the next:
//
//   the statement and its names > the inputs that need a question > the field of one question
//
// The macro-command exists from the first OK on, and goes again when the list of inputs is cancelled.
#include <unordered_set>

#include "environment/windows/dialog_base.h"
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "program/macros/macro.h"
#include "program/macros/search.h"
#include "program/macros/sql_macros.h"
#include "program/runtime/instance.h"
#include "resources/sql_macros.h"
#include "siblings/database/names.h"
#include "siblings/database/sql_text.h"
#include "siblings/scripts.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/err.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vsw.h"
#include "zqkrnl/wutwindow.h"

using namespace macros;
using namespace platform;
using siblings::DbText;
using siblings::SqlText;

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::MACCOMPL, number); }

constexpr uint32_t kMostName = 240, kMostColumnComment = 80, kMostColumnInfo = 164, kMostShownPrefix = 80;
constexpr uint32_t kStepOfPositions = 10;
enum : int32_t { kDone = 0, kCancelled = 1 };  // how the two inner dialogs end

struct _MacComplTaskS {
  uint32_t type = kMacroNoType;
  std::u16string table, prefix;
  std::u16string name, unique_name, description;
  std::u16string text;   // what follows the prefix
  std::u16string input;  // the input whose question is being defined
  uint32_t menu_id = 0, last_position = 0;
  bool is_busy = false;  // an OK is being handled: another may come while a message is shown

  std::u16string Statement() const { return StatementOf(type, prefix, text); }
};
InstanceTable<_MacComplTaskS> tasks;

// ---- Controls

struct Command {
  explicit Command(uint64_t wparam) : id(wparam & 0xFFFF), notice(wparam >> 16 & 0xFFFF) {}
  bool Is(int32_t control, uint32_t what) const { return id == control && notice == what; }
  int32_t id;
  uint32_t notice;
};

struct ListMessages {
  uint32_t selection, length, text;
};
constexpr ListMessages kOfList = {LB_GETCURSEL, LB_GETTEXTLEN, LB_GETTEXT},
                       kOfCombo = {CB_GETCURSEL, CB_GETLBTEXTLEN, CB_GETLBTEXT};

int64_t SendText(Handle dialog, int32_t id, uint32_t message, const char16_t* text, int64_t row = 0) {
  return SendDlgItemMessageW(dialog, id, message, row, reinterpret_cast<int64_t>(text));
}

// Returns the text of the selected row; empty without a selection.
std::u16string SelectedText(Handle dialog, int32_t id, const ListMessages& messages = kOfList) {
  const int64_t row = SendDlgItemMessageW(dialog, id, messages.selection, 0, 0);
  const int64_t length = row < 0 ? 0 : SendDlgItemMessageW(dialog, id, messages.length, row, 0);
  std::u16string text(std::max<int64_t>(length, 0), u' ');
  if (!text.empty()) SendText(dialog, id, messages.text, text.data(), row);
  return text;
}

std::u16string TypedText(Handle dialog, int32_t id) {
  std::u16string text(GetWindowTextLengthW(GetDlgItem(dialog, id)), u' ');
  text.resize(GetDlgItemTextW(dialog, id, text.data(), static_cast<int32_t>(text.size() + 1)));
  return text;
}

void LimitEdits(Handle dialog, std::initializer_list<std::pair<int32_t, uint32_t>> limits) {
  for (auto [id, most] : limits) SendDlgItemMessageW(dialog, id, EM_LIMITTEXT, most, 0);
}

// ---- What the repository knows of tables

class DictionaryQuery : public RepositoryQuery {
 public:
  DictionaryQuery() : RepositoryQuery(Here(30)) { system_.Set(Program().system); }

  template <class... Outputs>
  bool Run(const char16_t* atom, const char16_t* table, const char16_t* column, Outputs&... outputs) {
    const char16_t* text;
    if (!Expect(AtomGetSqlCmdF(atom, &text), Here(31)) || Open(text)) return false;
    ResultCode result =
        BindAll({{u":APPSYSTNAME", system_.text}, {u":TABLENAME", table}, {u":COLNAME", column}});
    if (!result) result = DefineAll(outputs...);
    return !Check(result, OnFailure::kShow, Here(32)) && !Execute(Here(33));
  }

 private:
  KeyText<kMostModuleName> system_;
};

template <class Take>
void ForEachName(const char16_t* atom, const char16_t* table, Take take) {
  DbText<kMostName> name;
  DictionaryQuery query;
  if (!query.Run(atom, table, nullptr, name)) return;
  query.ForEachRow(OnFailure::kShow, Here(34), [&]() -> ResultCode {
    take(name.Cut());
    return kSuccess;
  });
}

std::u16string TypeText(uint32_t code, uint32_t length, uint32_t decimals) {
  constexpr uint32_t kNumber = 3;
  constexpr const char16_t* kFormats[] = {u"Unknown(%d)", u"VARCHAR(%d)", u"TIMESTAMP", u"NUMBER(%d)",
                                          u"RAW(%d)",     u"SMALLINT",    u"INTEGER",   u"FLOAT",
                                          u"CHAR(%d)",    u"DATE",        u"TIME"};
  char16_t text[40];
  if (code == kNumber && decimals) {
    FormatInto(text, u"NUMBER(%d,%d)", {length - 1, decimals});
  } else {
    FormatInto(text, kFormats[code < std::size(kFormats) ? code : 0], {length});
  }
  return text;
}

// ---- The statement

void OpenStatementDialog(const _MacComplTaskS& task, Handle dialog) {
  const std::u16string shown = task.type == kMacroSelection ? u"SELECT [ROW] FROM " + task.table
                                                            : task.prefix.substr(0, kMostShownPrefix);
  SetDlgItemTextW(dialog, kSqlMacroPrefix, shown.c_str());
  LimitEdits(dialog, {{kSqlMacroDescription, kMostDescription},
                      {kSqlMacroText, kMostSql},
                      {kSqlMacroName, kMostName},
                      {kSqlMacroUniqueName, kMostName}});
  MacroFillTblListV(dialog);
}

void PasteIntoStatement(Handle dialog, const std::u16string& name) {
  if (!name.empty() && WutCopyTextToClipboardF(siblings::SqlName(name).c_str()) == kSuccess)
    SendDlgItemMessageW(dialog, kSqlMacroText, WM_PASTE, 0, 0);
}

void ShowSelectedColumn(Handle dialog) {
  const std::u16string column = SelectedText(dialog, kSqlMacroColumns);
  if (column.empty()) return;
  Handle button = GetDlgItem(dialog, kSqlMacroInfo);
  EnableWindow(button, false);
  MacroShowColInfoV(dialog, SelectedText(dialog, kSqlMacroTables, kOfCombo).c_str(), column.c_str());
  EnableWindow(button, true);
  SetFocus(button);
}

// Makes the macro-command from what the dialog holds. Nothing is left of it after a failure.
ResultCode Create(_MacComplTaskS& task, Handle dialog) {
  if (ResultCode result = MacroReadCMacroDlgF(dialog)) return result;
  if (TrimRight(task.name).empty() || TrimRight(task.unique_name).empty()) return kNotFound;
  if (MacroFindMacroByNameU(task.unique_name.c_str())) return kAlreadyExists;
  if (siblings::DbCursor().Open(DbDataConnH(), task.Statement().c_str())) return kSqlParseError;

  task.menu_id = task.last_position = 0;
  ResultCode result =
      MacroCreateMacroF(task.unique_name.c_str(), task.name.c_str(), task.type, kMacroUnsaved, u"",
                        task.text.c_str(), task.description.c_str(), 0, nullptr, kMacroNew, &task.menu_id);
  if (!result && MacroOpenCMacroArgSelDlgI(dialog) != kDone) result = kUserCanceled;
  if (result && Find(task.menu_id)) MacroDelMacroF(task.menu_id);
  return result;
}

void TellWhichNameIsMissing(const _MacComplTaskS& task, Handle dialog) {
  const bool has_name = !TrimRight(task.name).empty();
  const std::u16string label = TypedText(dialog, has_name ? kSqlMacroUniqueNameLabel : kSqlMacroNameLabel);
  ShowAtomMessage(u"$NON", {label.substr(0, label.find_last_not_of(u" :") + 1).c_str()}, kIconExclamation);
  SetFocus(GetDlgItem(dialog, has_name ? kSqlMacroUniqueName : kSqlMacroName));
}

void Accept(_MacComplTaskS& task, Handle dialog) {
  if (std::exchange(task.is_busy, true)) return;
  const ResultCode result = Create(task, dialog);
  if (result == kOutOfMemory) ErrDispOOMV();
  if (result == kSuccess || result == kOutOfMemory) {
    EndDialog(dialog, result == kSuccess);
  } else if (result == kNotFound) {
    TellWhichNameIsMissing(task, dialog);
  } else if (result != kSqlParseError && result != kUserCanceled) {
    ShowAtomMessage(result == kAlreadyExists ? u"$MAD" : u"$MNC", {}, kIconExclamation);
  }
  task.is_busy = false;
}

// ---- The inputs of the statement

// Returns the names of the inputs, in upper case, each once. What stands between INTO and FROM is written to,
// not read.
std::vector<std::u16string> InputsOf(const std::u16string& statement) {
  const SqlText text(statement);
  const size_t from = text.FindOuterWord(u"FROM");
  const bool skips = from != statement.npos && (text.Into() || text.FindOuterWord(u"INTO") < from);
  std::vector<std::u16string> inputs;
  for (size_t colon : text.PlacesOfNamedInputs()) {
    if (skips && colon < from) continue;
    const std::u16string_view typed = siblings::InputName(std::u16string_view(statement).substr(colon + 1));
    const std::u16string name = UpperCase(typed.substr(0, kMostArgumentName));
    if (std::ranges::find(inputs, name) == inputs.end()) inputs.push_back(name);
  }
  return inputs;
}

void DefineSelectedInput(Handle dialog) {
  const int64_t row = SendDlgItemMessageW(dialog, kSqlInputsList, LB_GETCURSEL, 0, 0);
  if (row < 0 || MacroOpenCMacroVarSubstDlgI(dialog, SelectedText(dialog, kSqlInputsList).c_str()) != kDone)
    return;
  if (SendDlgItemMessageW(dialog, kSqlInputsList, LB_DELETESTRING, row, 0) > 0) {
    SendDlgItemMessageW(dialog, kSqlInputsList, LB_SETCURSEL, 0, 0);
  } else {
    EndDialog(dialog, kDone);
  }
}

// ---- A question

void OpenQuestionDialog(Handle dialog) {
  LimitEdits(dialog, {{kSqlQuestionName, kMostQuestionName},
                      {kSqlQuestionPrompt, kMostPrompt},
                      {kSqlQuestionDefault, kMostPrompt}});
  std::unordered_set<std::u16string> listed;
  for (_FldS* field = FldGetFirstH(); field; field = FldGetNextH(field)) {
    const auto [name, is_new] = listed.emplace(NameOf(field->name));
    if (is_new) SendText(dialog, kSqlQuestionFields, LB_ADDSTRING, name->c_str());
  }
}

void TakeSelectedField(Handle dialog) {
  const std::u16string name = SelectedText(dialog, kSqlQuestionFields);
  if (name.empty()) return;
  const _FldS* field = FldGrpFindFldH(PrgGetStdVGrpNamePsz(), name.c_str());
  SetDlgItemTextW(dialog, kSqlQuestionName, name.c_str());
  SetDlgItemTextW(dialog, kSqlQuestionPrompt, field ? field->texts[kPromptText] : u" ");
}

void CreateQuestion(_MacComplTaskS& task, Handle dialog) {
  const std::u16string name = UpperCase(TypedText(dialog, kSqlQuestionName));
  const std::u16string prompt = TypedText(dialog, kSqlQuestionPrompt);
  const std::u16string answer(TrimRight(TypedText(dialog, kSqlQuestionDefault)));
  task.last_position += kStepOfPositions;
  const ResultCode result =
      MacroCreateMacroFldF(task.menu_id, name.c_str(), task.last_position, u" ", prompt.c_str(),
                           answer.c_str(), task.input.c_str(), kAttrRequired, true);
  if (result == kSuccess) {
    EndDialog(dialog, kDone);
  } else if (result == kNotFound || result == kAlreadyExists) {
    ShowAtomMessage(result == kNotFound ? u"$QNF" : u"$QAD", {}, kIconExclamation);
  } else {
    ReportAndBreak(result, Here(35), u"Code=%i");
    ShowAtomMessage(u"$ENF", {}, kIconExclamation);
  }
}

}  // namespace

ResultCode MacComplInitTaskF(uint32_t instance) { return tasks.Make(instance); }

void MacroOpenCMacroCreationDlgV(uint32_t type) {
  _MacComplTaskS* task = tasks.Current();
  if (!task) return;
  const std::u16string table = RecordTable(Here(36));
  const std::optional<std::u16string> prefix = table.empty() ? std::nullopt : PrefixOf(type, table);
  if (!prefix) return;
  task->type = type;
  task->table = table;
  task->prefix = *prefix;
  ShowDialog(kSqlMacroDialog, ProgramMainWindow(), MacroProcessCMacroCreationDlgB);
}

int64_t MacroProcessCMacroCreationDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  _MacComplTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG) OpenStatementDialog(*task, dialog);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;
  const Command command(wparam);
  const auto table = [=] { return SelectedText(dialog, kSqlMacroTables, kOfCombo); };
  if (command.Is(kSqlMacroTables, CBN_SELCHANGE)) MacroFillColListV(dialog, table().c_str());
  if (command.Is(kSqlMacroTables, CBN_DBLCLK)) PasteIntoStatement(dialog, table());
  if (command.Is(kSqlMacroColumns, LBN_DBLCLK))
    PasteIntoStatement(dialog, SelectedText(dialog, kSqlMacroColumns));
  if (command.id == kSqlMacroInfo) ShowSelectedColumn(dialog);
  if (command.id == IDOK) Accept(*task, dialog);
  if (command.id == IDCANCEL) EndDialog(dialog, 1);
  return true;
}

void MacroFillTblListV(WindowHandle dialog) {
  const std::u16string record_table = search::KeyTableOf(PrgGetStdVGrpNamePsz());
  int64_t its_row = -1;
  SendDlgItemMessageW(dialog, kSqlMacroTables, CB_RESETCONTENT, 0, 0);
  ForEachName(u"$LSTTBL", nullptr, [&](const char16_t* table) {
    const int64_t row = SendText(dialog, kSqlMacroTables, CB_ADDSTRING, table);
    if (siblings::SqlName(table) == record_table) its_row = row;
  });
  if (its_row < 0) return;
  SendDlgItemMessageW(dialog, kSqlMacroTables, CB_SETCURSEL, its_row, 0);
  MacroFillColListV(dialog, SelectedText(dialog, kSqlMacroTables, kOfCombo).c_str());
}

void MacroFillColListV(WindowHandle dialog, const char16_t* table) {
  SendDlgItemMessageW(dialog, kSqlMacroColumns, LB_RESETCONTENT, 0, 0);
  if (!table) return;
  ForEachName(u"$LSTCOL", table,
              [=](const char16_t* column) { SendText(dialog, kSqlMacroColumns, LB_ADDSTRING, column); });
}

void MacroShowColInfoV(WindowHandle dialog, const char16_t* table, const char16_t* column) {
  constexpr const char16_t* kNullTexts[] = {u"", u" NULL\r", u" NOT NULL\r", u" ???\r"};
  DbText<kMostColumnComment> comment;
  DbNumber<12> type, length, decimals, nullability;
  DictionaryQuery query;
  if (!table || !column ||
      !query.Run(u"$COLINFO", table, column, comment, type, length, decimals, nullability))
    return;
  const ResultCode result = DbFetchF(query);
  if (result == kNotFound || query.Check(result, OnFailure::kShow, Here(37))) return;
  Expect(query.Close(), Here(38));

  std::u16string text(TrimRight(column));
  text.append(u" ").append(TypeText(type.Value(), length.Value(), decimals.Value()));
  text.append(kNullTexts[std::min(nullability.Value(), 3u)]).append(comment.Trimmed());
  VswCreateVsFormF(dialog, text.substr(0, kMostColumnInfo).c_str(), kVswNoIcon, nullptr, kVswOk, nullptr,
                   u"Info...");
}

ResultCode MacroReadCMacroDlgF(WindowHandle dialog) {
  _MacComplTaskS* task = tasks.Current();
  if (!task) return kBadHandle;
  task->description = TypedText(dialog, kSqlMacroDescription);
  task->text = u" " + siblings::SqlOnOneLine(TypedText(dialog, kSqlMacroText));
  task->name = TypedText(dialog, kSqlMacroName);
  task->unique_name = TypedText(dialog, kSqlMacroUniqueName);
  return task->prefix.size() + task->text.size() > kMostSql ? kOutOfMemory : kSuccess;
}

int32_t MacroOpenCMacroArgSelDlgI(WindowHandle owner) {
  const _MacComplTaskS* task = tasks.Current();
  if (!task || InputsOf(task->Statement()).empty()) return kDone;
  return static_cast<int32_t>(ShowDialog(kSqlInputsDialog, owner, MacroProcessCMacroArgSelDlgB));
}

int64_t MacroProcessCMacroArgSelDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG && MacroFillCMacroArgListI(dialog) == 0) EndDialog(dialog, kDone);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;
  const Command command(wparam);
  if (command.id == kSqlCreateButton || command.Is(kSqlInputsList, LBN_DBLCLK)) DefineSelectedInput(dialog);
  if (command.id == IDCANCEL) EndDialog(dialog, kCancelled);
  return true;
}

int32_t MacroFillCMacroArgListI(WindowHandle dialog) {
  const _MacComplTaskS* task = tasks.Current();
  if (!task) return 0;
  int32_t count = 0;
  SendDlgItemMessageW(dialog, kSqlInputsList, LB_RESETCONTENT, 0, 0);
  for (const std::u16string& input : InputsOf(task->Statement())) {
    if (FldFindFldByColNameH(input.c_str()) || siblings::VarFindFldH(input.c_str())) continue;
    SendText(dialog, kSqlInputsList, LB_ADDSTRING, input.c_str());
    ++count;
  }
  SendDlgItemMessageW(dialog, kSqlInputsList, LB_SETCURSEL, 0, 0);
  return -count;
}

int32_t MacroOpenCMacroVarSubstDlgI(WindowHandle owner, const char16_t* input) {
  _MacComplTaskS* task = tasks.Current();
  if (!task || !input) return kCancelled;
  task->input = input;
  return static_cast<int32_t>(ShowDialog(kSqlQuestionDialog, owner, MacroProcessCMacroVarSubstDlgB));
}

int64_t MacroProcessCMacroVarSubstDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  _MacComplTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG) OpenQuestionDialog(dialog);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;
  const Command command(wparam);
  if (command.Is(kSqlQuestionFields, LBN_SELCHANGE)) TakeSelectedField(dialog);
  if (command.id == kSqlCreateButton || command.Is(kSqlQuestionFields, LBN_DBLCLK))
    CreateQuestion(*task, dialog);
  if (command.id == IDCANCEL) EndDialog(dialog, kCancelled);
  return true;
}
