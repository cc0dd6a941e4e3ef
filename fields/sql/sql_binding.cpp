// Finds the fields that an SQL text names, and fetches rows into fields.
//
// Cursors that FldBindGrpFldToSqlColF has defined write into the db forms as into any buffer; the bindings
// here remember which fields those are. The other outputs are tied in the database interface, which converts
// them.
#include "fields/sql/sql_binding.h"

#include <list>
#include <vector>

#include "environment/windows/wait_cursor.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/text_block.h"
#include "resources/messages.h"
#include "siblings/database.h"
#include "siblings/database/sql_text.h"
#include "siblings/scripts.h"
#include "zqkrnl/db.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/safe.h"

namespace {

// Connects the names in SQL texts with fields and moves values between them and the database.
// Search turns a name into a field. For inputs, BindArguments walks a text and hands each field it
// finds to a callback, which binds it to a cursor or adds it to an argument list. For outputs,
// DefineColumns lets a cursor write straight into the fields, and FldSqlFetchToFldF completes,
// converts and shows them after each fetch. Bindings hold plain pointers, so they must be dropped
// before their cursor or field goes. Default answers take another path, through a buffer of their
// own.
constexpr uint32_t kNotExecuted = Place(Module::FLDDB, 114), kNotBound = Place(Module::FLDDB, 116),
                   kNotDefined = Place(Module::FLDDB, 117), kNotFetched = Place(Module::FLDDB, 118),
                   kUnknownMode = Place(Module::FLDDB, 119), kTooLong = Place(Module::FLDDB, 120),
                   kNoDefaultCursor = Place(Module::FLDDB, 121), kNotClosed = Place(Module::FLDDB, 122);
constexpr uint32_t kMostGroupList = 255, kMostInputName = 87, kMostShortName = 16, kSearchModeBits = 0x7F;

// ---- Bindings

struct Binding {
  _FVSqlS* cursor;
  _FldS* field;
  uint32_t length = 0;  // written by each fetch
};
// A list, because the database keeps the address of each binding's length from DbDefineF on.
// Adding or removing other bindings must not move it.
InstanceTable<std::list<Binding>> bindings;

// Returns null without memory or data instance.
Binding* AddBinding(_FVSqlS* cursor, _FldS* field) {
  // The list of a data instance is made when its first binding is added. A result of Make other
  // than 0 counts as failure.
  if (!bindings.Current() && (!FieldTask() || bindings.Make(MisGetCurDataInstIdU()))) return nullptr;
  return &bindings.Current()->emplace_back(Binding{cursor, field});
}

template <class Condition>
void DropBindings(Condition goes) {
  if (!bindings.Current()) return;
  bindings.Current()->remove_if([&](const Binding& binding) {
    if (!goes(binding)) return false;
    // The database must forget the address before the binding is destroyed, or a later fetch could
    // write its length into freed memory.
    DbForgetBufV(&binding.length, sizeof binding.length);
    return true;
  });
}

void DropBindingsOf(const _FVSqlS* cursor) {
  DropBindings([&](const Binding& binding) { return binding.cursor == cursor; });
}

// Clears the rest of each db form after its fetched value, and returns the fields.
std::vector<FieldRef> CompleteDbValues(const _FVSqlS* cursor) {
  std::vector<FieldRef> fields;
  if (!bindings.Current()) return fields;
  for (const Binding& binding : *bindings.Current()) {
    if (binding.cursor != cursor) continue;
    // With a fetched length of 6 in a form of 20, the first 6 stay and the other 14 are cleared,
    // so nothing of a longer earlier value remains.
    binding.field->DbValue().Clear(binding.length);
    fields.emplace_back(binding.field);
  }
  return fields;
}

// ---- From names to fields

// Finds the fields that the names of an SQL text stand for, in the groups that the caller has listed. It
// keeps its own copy of the list, since a message may delete the group that lent it.
class Search {
 public:
  Search(const char16_t* groups, uint32_t mode) : groups_(TextOrEmpty(groups)), mode_(mode) {}

  // A name with a dot is looked up as a variable, whatever the mode and the groups are. Other
  // names are tried in each listed group in turn, and then everywhere if the mode allows it.
  _FldS* Input(const char16_t* name) const {
    if (std::u16string_view(name).find(u'.') != std::u16string_view::npos) return siblings::VarFindFldH(name);
    if (!IsModeKnown()) return nullptr;
    if (groups_.size() > kMostGroupList) SafeAssertStrSizeV(groups_.c_str(), kMostGroupList, kTooLong);
    // For "A, B" the first round takes A and leaves " B", and the second trims the blank and takes
    // B. The min keeps the last round from removing a comma that is not there.
    for (std::u16string_view rest = groups_; mode_ != kSearchAllGroups && !rest.empty();) {
      const size_t comma = std::min(rest.find(u','), rest.size());
      char16_t group[kMostFieldName + 1];
      CopyCut(group, TrimLeft(rest.substr(0, comma)));
      if (_FldS* field = InGroup(group, name)) return field;
      rest.remove_prefix(std::min(comma + 1, rest.size()));
    }
    return Anywhere(name);
  }

  // Here the groups are taken as the name of one group, not as a list. That group comes first,
  // then all groups if the mode allows it, and last the group again with the shortened name.
  _FldS* Output(const char16_t* name) const {
    if (!IsModeKnown() || !*name) return nullptr;
    if (mode_ == kSearchAllGroups) return Anywhere(name);
    if (_FldS* field = InGroup(groups_.c_str(), name)) return field;
    if (_FldS* field = Anywhere(name)) return field;
    const std::u16string_view whole = name;
    char16_t short_name[kMostShortName + 1];
    // Without a dot find returns npos, and adding 1 gives 0, so the whole name is used. "T.NAME"
    // becomes NAME. The copy is cut to kMostShortName characters.
    CopyCut(short_name, whole.substr(whole.find(u'.') + 1));
    return FldGrpFindFldH(groups_.c_str(), short_name);
  }

  _FldS* Column(const char16_t* name) const {
    if (!IsModeKnown() || !*name) return nullptr;
    _FldS* field = mode_ == kSearchAllGroups ? nullptr : FldGrpFindFldByColNameH(groups_.c_str(), name);
    // A hit in the group is final, and so is a miss when only the listed groups may be searched.
    // Unlike the other searches, this one tries column names only, never field names.
    return field || mode_ == kSearchListedGroups ? field : FldFindFldNotInMacroGrpByColNameH(name);
  }

 private:
  bool IsModeKnown() const {
    // kSearchAllGroups is the highest mode. A higher one is reported and then finds nothing.
    if (mode_ > kSearchAllGroups) ReportAndBreak(kUnknownMode, u"Flag=%i", {mode_});
    return mode_ <= kSearchAllGroups;
  }
  // A column name wins over a field name, so when two fields of a group compete, the one with that
  // column is taken.
  static _FldS* InGroup(const char16_t* group, const char16_t* name) {
    _FldS* field = FldGrpFindFldByColNameH(group, name);
    return field ? field : FldGrpFindFldH(group, name);
  }
  _FldS* Anywhere(const char16_t* name) const {
    if (mode_ == kSearchListedGroups) return nullptr;
    _FldS* field = FldFindFldNotInMacroGrpByColNameH(name);
    return field ? field : FldFindFldNotInMacroGrpH(name);
  }

  std::u16string groups_;
  uint32_t mode_;
};

// Tells the user of a name that no field has. Both texts are copies: handlers of the message may close the
// statement that owns them.
void TellUnknown(uint32_t message, std::u16string name, std::u16string sql) {
  ShowMessage(message, {name.c_str(), sql.c_str()});
}

// Hands each argument of the text to `bind`, with its field in db form. Returns the number of failures.
template <class Bind>
uint32_t BindArguments(const siblings::SqlText& text, const char16_t* groups, uint32_t mode_word, Bind bind) {
  // The mode word also carries flags such as kSearchWithMessages. They are masked off here, since
  // Search takes a mode above kSearchAllGroups for an unknown one.
  const Search search(groups, mode_word & kSearchModeBits);
  const std::u16string_view sql = text.Given();
  uint32_t failures = 0;
  for (size_t colon = sql.find(u':'); colon != sql.npos; colon = sql.find(u':', colon + 1)) {
    const std::u16string_view part = sql.substr(colon + 1);
    const std::u16string name(siblings::InputName(part));
    // A colon in quotes or in a comment begins no input.
    if ((part.size() > 1 && part[1] == u'=') || !text.FindInput(name)) continue;
    if (const FieldRef field(search.Input(name.c_str())); field) {
      FldCnvValToDbValF(field.Get());
      // The conversion may delete the field, and then the reference turns false. That counts as a
      // failure, and `bind` never sees the dead field.
      failures += !field || !bind(name.c_str(), *field.Get());
    } else {
      // Counted with or without a message, and the loop goes on, so one call can name several
      // unknown inputs.
      ++failures;
      if (mode_word & kSearchWithMessages) TellUnknown(kMessageUnknownInput, name, text.Given());
    }
  }
  return failures;
}

// Returns whether the result is 0. Anything else is shown as a failure of the cursor.
bool Succeeded(_FVSqlS* cursor, ResultCode result, uint32_t place) {
  if (result != kSuccess) DbReportV(cursor, result, static_cast<int32_t>(place));
  return result == kSuccess;
}

ResultCode DefineColumns(_FVSqlS* cursor, const char16_t* sql, const Search& search) {
  // A cursor may be defined again, and its old bindings would otherwise be completed along with
  // the new ones.
  DropBindingsOf(cursor);
  siblings::FetchWholeNumbers(cursor);
  for (uint32_t column = 1, columns = DbSelCountU(sql); column <= columns; ++column) {
    char16_t name[kMostFieldName + 1];
    DbSelNameF(sql, column, name, kMostFieldName);
    _FldS* field = search.Column(name);
    if (!field) {
      TellUnknown(kMessageUnknownColumn, name, sql);
      return kNotFound;
    }
    // Made before the definition, which needs the address of its length. After a failure the
    // bindings made so far stay until the cursor is closed or defined again.
    Binding* binding = AddBinding(cursor, field);
    if (!binding) return kOutOfMemory;
    const ResultCode result =
        DbDefineF(cursor, column, field->db_value, field->db_size, &binding->length, field->type, nullptr);
    if (!Succeeded(cursor, result, kNotDefined)) return result;
  }
  return kSuccess;
}

}  // namespace

// To be called while the field still exists. A binding knows its field only by address, and a
// later fetch would use that address.
void ForgetBindingsOf(const _FldS& field) {
  DropBindings([&](const Binding& binding) { return binding.field == &field; });
}

// ---- Inputs

uint32_t FldSubstSqlFldArgU(_FVSqlS* cursor, const char16_t* sql, const char16_t* groups,
                            uint32_t mode_word) {
  if (!sql || !DbStmtConnH(cursor)) return 1;
  const siblings::SqlText text(sql);
  const uint32_t failures = BindArguments(text, groups, mode_word, [&](const char16_t* name, _FldS& field) {
    return Succeeded(cursor, DbBindF(cursor, name, field.type, field.db_value, field.db_size), kNotBound);
  });
  // The text is set only when every input is bound. A failure to set it counts as 1.
  return failures ? failures : !Succeeded(cursor, DbSetTextF(cursor, text.Given().c_str()), kNotBound);
}

uint32_t FldCreateSqlBindListU(const char16_t* sql, const char16_t* groups, uint32_t mode_word,
                               _DbArgS** list) {
  // Set before anything can fail, so the caller may hand the list to DbArgFreeV whatever the
  // result is.
  if (list) *list = nullptr;
  if (!sql || !list) return 1;
  const siblings::SqlText text(sql);
  const uint32_t failures = BindArguments(text, groups, mode_word, [&](const char16_t* name, _FldS& field) {
    *list = DbArgAddFldH(*list, name, &field);
    return *list != nullptr;
  });
  return failures ? failures : DbArgEndF(*list, text.Given().c_str()) != kSuccess;
}

uint32_t FldBindFVSqlVarOldWayU(_FVSqlS* statement, const char16_t* groups, uint32_t search_mode,
                                uint32_t show_messages) {
  if (!DbStmtConnH(statement)) return 1;
  const Search search(groups, search_mode);
  uint32_t failures = 0;
  const char16_t* given_name;
  bool is_bound;
  for (uint32_t input = 0; DbInNameF(statement, input, &given_name, &is_bound) == kSuccess; ++input) {
    // Inputs that are already bound keep their binding, and those without a name cannot be
    // searched for. Neither counts as a failure.
    if (is_bound || !*given_name) continue;
    const std::u16string name = given_name;
    SafeAssertStrSizeV(name.c_str(), kMostInputName, kTooLong);
    if (_FldS* field = search.Input(name.c_str())) {
      Expect(DbInBindFldF(statement, input, field), kNotBound);
      continue;
    }
    ++failures;
    if (show_messages) TellUnknown(kMessageUnknownInput, name, DbTextPsz(statement));
  }
  return failures;
}

// ---- Outputs

uint32_t FldAssociateFVSqlArgOldWayU(_FVSqlS* statement, const char16_t* group, uint32_t search_mode,
                                     uint32_t show_messages) {
  const Search search(group, search_mode);
  uint32_t failures = 0, kind;
  const char16_t* destination;
  for (uint32_t output = 0; DbOutNameF(statement, output, &destination, &kind, nullptr) == kSuccess;
       ++output) {
    if (kind != kOutFree) continue;
    char16_t column[kMostFieldName + 1] = u"";
    // An output without a destination is searched for by its column name. Outputs count from 0 in
    // DbOutNameF but from 1 in DbDescribeF and DbOutFldF, so output 0 is column 1.
    if (!*destination) DbDescribeF(statement, output + 1, column, kMostFieldName, nullptr, nullptr);
    const std::u16string name = *destination ? destination : column;
    if (_FldS* field = search.Output(name.c_str())) {
      Expect(DbOutFldF(statement, output + 1, field), kNotDefined);
      continue;
    }
    ++failures;
    if (show_messages) TellUnknown(kMessageUnknownColumn, name, DbTextPsz(statement));
  }
  return failures;
}

ResultCode FldBindGrpFldToSqlColF(_FVSqlS* cursor, const char16_t* sql, const char16_t* group,
                                  uint32_t search_mode) {
  if (!sql) return kBadParameter;
  // A cursor in another state gets no definitions and goes straight to DbExecF, whose result tells
  // the caller.
  if (DbStateU(cursor) == kDbStateUsable) {
    if (ResultCode result = DefineColumns(cursor, sql, Search(group, search_mode))) return result;
  }
  const ResultCode result = DbExecF(cursor);
  // kBadHandle is returned without a report, since there is no valid cursor to report it on.
  if (result != kBadHandle) Succeeded(cursor, result, kNotExecuted);
  return result;
}

_FVSqlS* FldSqlCompileAndSubstVarH(const char16_t* sql, int32_t option, const char16_t* group,
                                   uint32_t search_mode, uint32_t parameter) {
  _FVSqlS* cursor;
  if (DbOpenF(DbDataConnH(), sql, option, 0, kReportAlways, &cursor)) return nullptr;
  DbSetParamV(cursor, parameter);
  if (FldBindGrpFldToSqlColF(cursor, sql, group, search_mode) == kSuccess) return cursor;
  // Closed this way and not with DbCloseF, because DefineColumns may have left bindings to this
  // cursor.
  FldCloseSqlHndF(cursor);
  return nullptr;
}

ResultCode FldSqlFetchToFldF(_FVSqlS* cursor, _VsScrnS* screen, bool convert) {
  const ResultCode result = DbStateU(cursor) == kDbStateUsable ? DbFetchF(cursor) : kBadParameter;
  // Having no more rows is not shown as an error. The fields are still completed, converted and
  // displayed, and the caller gets kNotFound.
  if (result != kNotFound && !Succeeded(cursor, result, kNotFetched)) return result;
  const std::vector<FieldRef> fields = CompleteDbValues(cursor);
  if (convert) {
    // A pass of its own, so that all fields carry their fetched mark before the first conversion
    // runs.
    for (const FieldRef& field : fields) FldSetDbValFetchedV(field.Get());
  }
  for (const FieldRef& field : fields) {
    if (convert) {
      FldCnvDbValToValF(field.Get(), true);
      // Converting, and then displaying, may delete the field, so the reference is tested again
      // before each next step.
      if (field) FldDispValF(screen, field.Get());
    }
    if (field) Apply(*field.Get(), kEntered);
  }
  return result;
}

ResultCode FldCloseSqlHndF(_FVSqlS* cursor) {
  // Dropped before the cursor is closed. A later cursor at the same address would otherwise take
  // over these bindings.
  DropBindingsOf(cursor);
  return DbCloseF(cursor);
}

// Reaches only the bindings of the current data instance, and closes no cursors.
void FldSqlCleanUpTaskV() {
  DropBindings([](const Binding&) { return true; });
}

// ---- Default answers

ResultCode QueryDefault(_DbConnectS* connection, const char16_t* sql, _FldS* field, const TakeDefault& take) {
  const FieldRef living(field);
  // A copy, since messages shown while the inputs are bound may free the caller's text, which is
  // needed again for the query.
  const std::u16string text = sql;
  const WaitCursor waiting;

  _DbArgS* list;
  const uint32_t failures = FldCreateSqlBindListU(text.c_str(), field->GroupName(),
                                                  kSearchListedThenAll | kSearchWithMessages, &list);
  // Takes the list over at once, so that each return below frees it, even when binding has failed
  // halfway.
  const std::unique_ptr<_DbArgS, void (*)(_DbArgS*)> arguments(list, DbArgFreeV);
  if (!living) return kBadHandle;
  // The query is not run and `take` is not called, so the field keeps its value. The result is
  // still kSuccess.
  if (failures) return kSuccess;

  // The answer goes to this buffer and not to the field, which may be deleted while the query
  // runs.
  const std::unique_ptr<void, ResultCode (*)(void*)> buffer(NewText(uint64_t{field->db_size}), MemFreeF);
  if (!buffer) {
    ErrDispOOMV();
    return kOutOfMemory;
  }
  const Slot answer = {buffer.get(), field->db_size, field->Type().db_content};
  _FVSqlS* cursor = DbQueryRowH(connection ? connection : DbDataConnH(), text.c_str(), answer.data,
                                answer.width, field->type, nullptr, list);
  if (!cursor) {
    ReportAndBreak(kSqlParseError, kNoDefaultCursor, u"Sql cmd=%s", {text.c_str()});
    return kSqlParseError;
  }
  // Read before the cursor is closed, since it is the cursor that knows it.
  const ResultCode result = DbQueryCodeF(cursor);
  Expect(DbCloseF(cursor), kNotClosed);

  if (result == kNotFound) answer.Clear();
  // No row counts as an empty answer, so `take` gets the cleared slot. After any other failure it
  // gets null, and if the field is gone it is not called.
  if (living) take(result == kSuccess || result == kNotFound ? &answer : nullptr);
  return result;
}

// Null means that the query failed: the value and the display stay as they are, but the field is
// still marked as changed and the line change triggered. Converting and displaying may delete the
// field, hence the tests of `living`.
ResultCode PutDefault(const Slot* answer, _VsScrnS* screen, _FldS* field) {
  const FieldRef living(field);
  const ResultCode result = answer ? FldCnvDbSourceToValF(answer->data, field) : kSuccess;
  if (answer && living) FldDispValF(screen, field);
  FldSetValChgStateF(living.Get(), true);
  if (living) GinstTriggerLineChangedV(nullptr, field);
  return result;
}

ResultCode FldSqlGetDefValF(_DbConnectS* connection, const char16_t* sql, _VsScrnS* screen, _FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (!sql) return kBadParameter;
  ResultCode put = kSuccess;
  const ResultCode result = QueryDefault(
      connection, sql, field, [&](const Slot* answer) { put = PutDefault(answer, screen, field); });
  // The result of the query comes first, so kNotFound is returned even though the empty answer was
  // put into the field. The result of putting counts only after kSuccess.
  return result ? result : put;
}
