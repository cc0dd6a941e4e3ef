// The saved settings in the repository. Screen formats have fixed statements; those of default answers and
// print definitions are SQL atoms, whose inputs and columns go by their position.
#include <vector>

#include "environment/windows/wait_cursor.h"
#include "fields/definitions/group.h"
#include "fields/loading/repository_query.h"
#include "fields/masks/number_locale.h"
#include "foundation/errors/messages.h"
#include "program/runtime/instance.h"
#include "program/settings/saved_settings.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/prgload.h"

using namespace saved;
using siblings::DbText;

namespace {

// Reads, writes and deletes saved settings with SQL. Each kind of setting is a struct with its
// output columns and conversions, which the templates for reading and writing take as a parameter.
// Key supplies the inputs that name a program and level, and Statement numbers inputs and columns.
// Reading for all levels fills a list of CurrentSavedSettings, from which default answers and
// print definitions are then applied; reading one level applies each row at once. Saving inserts
// first, and only when a row exists already does it delete those of the level and insert again.
constexpr char16_t kReadScreenFormats[] =
    u"SELECT  SFACCESS,SFRELNAME,SFQVSIZE,SFREGWINDOW,TOOLPRESENCE,TOOLSTATE,TOOL0XPOS,TOOL0YPOS,TOOL1XPOS,"
    u"TOOL1YPOS,TOOL2XPOS,TOOL2YPOS,TOOL3XPOS,TOOL3YPOS,TOOL4XPOS,TOOL4YPOS,TOOL5XPOS,TOOL5YPOS,TOOL6XPOS,"
    u"TOOL6YPOS,TOOL7XPOS,TOOL7YPOS FROM    APPSCRFORMAT WHERE   APPSYSTNAME = :1 AND    APPNAME     = :2 AND"
    u"    SFACCESS    > 0";
// The places :1 to :4 follow Key::OfLevel without a language: system, program, level, level name.
constexpr char16_t kDeleteScreenFormat[] =
    u"DELETE FROM   APPSCRFORMAT WHERE  APPSYSTNAME = :1 AND  APPNAME     = :2 AND  SFACCESS    = :3 AND"
    u"  SFRELNAME   = :4";

// ---- Statements

struct Input {
  // Only the pointer is kept, so the text must live until the statement has run.
  const char16_t* text;
  uint32_t type = kFldAlphanumeric;
};
using Inputs = std::vector<Input>;

// The program, level and name whose settings are meant.
struct Key {
  // A null name counts as the empty one. The level is left at its default where only OfProgram is
  // called.
  Key(const char16_t* system_name, const char16_t* program_name, int32_t level_number = kCfgOption,
      const char16_t* name = nullptr)
      : level(static_cast<uint32_t>(level_number)), level_name(name ? name : u"") {
    system.Set(system_name);
    program.Set(program_name);
  }
  Inputs OfProgram(bool with_language) const {
    Inputs inputs = {{system.text}, {program.text}};
    if (with_language) inputs.push_back({EnvGetCurLangPsz(), kFldNumber});
    return inputs;
  }
  // Gives system, program, language, level and name as inputs 1 to 5 or, without a language, level
  // and name as 3 and 4. The inputs point into this key, which must outlive their use.
  Inputs OfLevel(bool with_language) const {
    Inputs inputs = OfProgram(with_language);
    inputs.insert(inputs.end(), {{level.text, kFldNumber}, {level_name}});
    return inputs;
  }

  KeyText<kMostModuleName> system, program;
  NumberText level;
  const char16_t* level_name;
};

class Statement : public RepositoryQuery {
 public:
  Statement() : RepositoryQuery(Here(10)) {}

  ResultCode OpenText(const char16_t* text, const Inputs& inputs) {
    return Open(text) ? kSqlParseError : BindFrom(1, inputs);
  }
  // Looks up the atom's SQL text and goes on as OpenText does. A failed lookup is reported with
  // its own code, but the caller gets kSqlCommandNotFound.
  ResultCode OpenAtom(const char16_t* atom, const Inputs& inputs) {
    const char16_t* text;
    const ResultCode result = AtomGetSqlCmdF(atom, &text);
    if (result == kSuccess) return OpenText(text, inputs);
    ReportAndBreak(result, Here(11), u"Code=%i, Sql cmd=%s", {result, atom});
    return kSqlCommandNotFound;
  }
  // Names each input by its decimal number, counting up from `number`, and stops at the first that
  // fails. Insert calls it again for the values that follow the key.
  ResultCode BindFrom(size_t number, const Inputs& inputs) {
    for (const auto& input : inputs) {
      const NumberText name(static_cast<uint32_t>(number++));
      if (ResultCode result = Bind(name.text, input.text, input.type))
        return Check(result, OnFailure::kInternalError, Here(12));
    }
    return kSuccess;
  }
  // Defines the outputs of the next columns.
  template <class... Outputs>
  ResultCode DefineNext(Outputs&... outputs) {
    // After a failure the remaining outputs are neither defined nor counted. The count runs on
    // from one call to the next: ReadEverybodys takes columns 1 and 2 for level and name, so the
    // kind's own begin at 3.
    ResultCode result = kSuccess;
    ((result = result ? result : Define(++columns_, outputs, TypeOf(outputs))), ...);
    return Check(result, OnFailure::kInternalError, Here(13));
  }

 private:
  // The overloads derive the SQL type from the type of the buffer, so it need not be passed with
  // each output.
  template <uint32_t N>
  static uint32_t TypeOf(const DbText<N>&) {
    return kFldAlphanumeric;
  }
  template <uint32_t N>
  static uint32_t TypeOf(const DbNumber<N>&) {
    return kFldNumber;
  }

  uint32_t columns_ = 0;
};

// ---- The three kinds: their columns after the level and its name, and what else tells them apart

struct ScreenFormats {
  using Record = _ScrFormatS;

  // The order is that of kReadScreenFormats after SFACCESS and SFRELNAME: columns 3 to 6 first,
  // then x and y in turn, so that tool 0 has columns 7 and 8 and tool 7 has 21 and 22.
  ResultCode Define(Statement& query) {
    ResultCode result = query.DefineNext(size, register_window, presence, state);
    for (uint32_t tool = 0; tool < kTools && !result; ++tool) result = query.DefineNext(x[tool], y[tool]);
    return result;
  }
  void Fill(Record& record) const {
    record.record_form_size = static_cast<int32_t>(size.Value());
    record.register_window = static_cast<int32_t>(register_window.Value());
    record.tool_presence = static_cast<int32_t>(presence.Value());
    record.tool_state = static_cast<int32_t>(state.Value());
    for (uint32_t tool = 0; tool < kTools; ++tool) {
      record.x[tool] = static_cast<int32_t>(x[tool].Value());
      record.y[tool] = static_cast<int32_t>(y[tool].Value());
    }
  }

  DbNumber<3> register_window;
  DbNumber<12> size, presence, state, x[kTools], y[kTools];
};

struct DefaultAnswers {
  using Record = _ValDefCfgS;
  // Puts the current language among the inputs of the atoms below, as number 3 in loading and
  // deleting and as number 4 in saving.
  static constexpr bool kByLanguage = true;
  static constexpr const char16_t *kLoad = u"$RILOAD", *kSave = u"$RISAVE", *kDelete = u"$RIDEL";

  // Serves both $RILOAD and $RILOADALL, so both must select these nine columns in this order, the
  // latter after level and name.
  ResultCode Define(Statement& query) {
    return query.DefineNext(group, field, method, constant, source, operation, step, unit, settings);
  }
  void Fill(Record& record) const {
    CopyCut(record.group, group.Trimmed());
    CopyCut(record.field, field.Trimmed());
    CopyCut(record.constant, constant.Trimmed());
    CopyCut(record.source, source.Trimmed());
    CopyCut(record.step_text, step.Trimmed());
    record.method = method.Value();
    record.step_operation = operation.Value();
    record.step_unit = unit.Value();
    record.user_settings = settings.Value();
  }
  // Hands `insert` the inputs that follow the field's name.
  template <class Insert>
  static ResultCode Describe(_FldS* field, Insert insert) {
    uint32_t method, operation, unit, settings;
    const char16_t *constant, *source, *step;
    // A field whose default answer can't be read gets no row, and the success lets Insert go on
    // with the next field.
    if (!Expect(FldGetDefValMethodF(field, &method, &constant, &source, &operation, &unit, &step, &settings),
                Here(14)))
      return kSuccess;
    KeyText<kMostName> source_name;
    source_name.Set(source);
    const std::u16string saved_constant = ToSavedConstant(field, constant);
    std::u16string saved_step(TextOrEmpty(step));
    // With a decimal comma, 1,5 is saved as 1.5. The steps of other kinds of field stay as they
    // are.
    if (field->Type().Is(kKindMasked))
      std::ranges::replace(saved_step, DecimalSeparator(Here(22)), u'.');  // every locale reads a point
    // The temporary texts live until this whole expression ends, by which time `insert` has
    // executed the statement; Inputs kept any longer would dangle. The order is that of inputs 9
    // to 15 of $RISAVE.
    return insert({{NumberText(method).text},
                   {saved_constant.c_str()},
                   {source_name.text},
                   {NumberText(operation).text},
                   {saved_step.c_str()},
                   {NumberText(unit).text},
                   {NumberText(settings).text}});
  }

  DbText<kMostName> group, field, source;
  DbText<kMostText> constant, step;
  DbNumber<3> method, operation, unit;
  DbNumber<12> settings;
};

struct PrintDefinitions {
  using Record = _PrtDefCfgS;
  // Without a language, level and name are inputs 3 and 4 of $PRTDEFLOAD and $PRTDEFDEL.
  static constexpr bool kByLanguage = false;
  static constexpr const char16_t *kLoad = u"$PRTDEFLOAD", *kSave = u"$PRTDEFSAVE", *kDelete = u"$PRTDEFDEL";

  ResultCode Define(Statement& query) { return query.DefineNext(group, field, size, position, visible); }
  void Fill(Record& record) const {
    CopyCut(record.group, group.Trimmed());
    CopyCut(record.field, field.Trimmed());
    record.display_size = size.Value();
    record.position = position.Value();
    record.visible = visible.Value();
  }
  template <class Insert>
  static ResultCode Describe(_FldS* field, Insert insert) {
    // Stays 0, and is saved so, if the call fails without setting it.
    uint32_t position = 0;
    Expect(FldGetLogPosF(field, &position), Here(15));
    // These are inputs 8 to 10 of $PRTDEFSAVE.
    return insert({{NumberText(FldGetValDispSizeU(field)).text, kFldNumber},
                   {NumberText(position).text, kFldNumber},
                   {NumberText(FldIsVisibleB(field)).text, kFldNumber}});
  }

  DbText<kMostName> group, field;
  DbNumber<12> size, position;
  DbNumber<3> visible;
};

// ---- Reading

// Hands `take` each row of an open query as a record without an owner.
template <class Kind, class Take>
ResultCode ReadRecords(Statement& query, Take take) {
  // The members of the row are the buffers that the query fills, so it must live until the last
  // row has been taken.
  Kind row;
  ResultCode result = row.Define(query);
  if (!result) result = query.Execute(Here(16));
  if (result) return result;
  return query.ForEachRow(OnFailure::kShow, Here(17), [&] {
    // Each row gets a fresh record of zeros, so nothing is left over from the row before.
    typename Kind::Record record = {};
    row.Fill(record);
    return take(record);
  });
}

// Replaces the list with the rows of all levels. It is empty after a failure.
template <class Kind>
ResultCode ReadEverybodys(Statement& query, List _PrgCfgS::*which) {
  if (!CurrentSavedSettings()) return kBadHandle;
  List& list = CurrentSavedSettings()->*which;
  PrgCfgEmptyListV(&list);
  DbNumber<3> level;
  DbText<kMostLevelName> name;
  // Level and name must be defined before the kind's own columns, which take the numbers that
  // follow.
  if (ResultCode result = query.DefineNext(level, name)) return result;
  const ResultCode result = ReadRecords<Kind>(query, [&](auto& record) {
    record.owner.level = static_cast<int32_t>(level.Value());
    CopyCut(record.owner.name, name.Trimmed());
    return list.Add(record);
  });
  if (result) PrgCfgEmptyListV(&list);
  return result;
}

// Hands the rows on without touching the lists. The owner in each record stays zero, since the
// inputs already fix level and name.
template <class Kind, class Take>
ResultCode ReadOneLevel(const char16_t* program, int32_t level, const char16_t* level_name, Take take) {
  const WaitCursor waiting;
  const Key key(Program().system, program, level, level_name);
  Statement query;
  const ResultCode result = query.OpenAtom(Kind::kLoad, key.OfLevel(Kind::kByLanguage));
  return result ? result : ReadRecords<Kind>(query, take);
}

// ---- Writing

ResultCode RenewProgramDate(const char16_t* program, int32_t level) {
  // Settings of level kCfgOption leave the program's date alone.
  if (level == kCfgOption) return kSuccess;
  return PrgChgPrgLastModifDateF(DbVltConnH(), Program().system, program, nullptr);
}

// The inputs name no group or field, so the deletion is meant for a whole level, not for a single
// setting.
template <class Kind>
ResultCode Delete(const Key& key) {
  Statement statement;
  const ResultCode result = statement.OpenAtom(Kind::kDelete, key.OfLevel(Kind::kByLanguage));
  return result ? result : statement.Execute(Here(18));
}

// Inserts a row for each field. kAlreadyExists is not shown.
template <class Kind>
ResultCode Insert(const Key& key, const std::vector<FieldRef>& fields) {
  // Both are bound once, when the statement is opened, and refilled for each field before it is
  // executed. Declared before the statement, they also outlive it.
  KeyText<kMostName> group, name;
  Inputs inputs = key.OfLevel(Kind::kByLanguage);
  // The section path goes second, which moves the rest up. For default answers, inputs 1 to 8 are
  // then system, path, program, language, level, level name, group and field; print definitions
  // lack the language and have seven.
  inputs.insert(inputs.begin() + 1, {Program().section_path});
  inputs.insert(inputs.end(), {{group.text}, {name.text}});
  Statement statement;
  if (ResultCode result = statement.OpenAtom(Kind::kSave, inputs)) return result;

  const auto insert = [&](const Inputs& values) {
    // Unlike the key, the values are bound anew for each row, as their texts are temporary.
    ResultCode result = statement.BindFrom(inputs.size() + 1, values);
    if (result) return result;
    result = DbExecF(statement);
    // A duplicate goes back without a message because Save answers it by deleting and trying
    // again.
    return result == kAlreadyExists ? result : statement.Check(result, OnFailure::kShow, Here(19));
  };
  for (const FieldRef& field : fields) {
    if (!field) continue;
    group.Set(field.Get()->GroupName());
    name.Set(field.Get()->name);
    if (ResultCode result = Kind::Describe(field.Get(), insert)) return result;
  }
  return kSuccess;
}

template <class Kind>
ResultCode Save(const char16_t* program, int32_t level, const char16_t* level_name,
                const std::vector<FieldRef>& fields) {
  const Key key(Program().system, program, level, level_name);
  ResultCode result = Insert<Kind>(key, fields);
  // The first pass may have inserted rows before it met the duplicate. If A, B and C are to be
  // saved and B exists, A is in already; the deletion is to take out both, and the second pass
  // inserts all three.
  if (result == kAlreadyExists) {
    result = Delete<Kind>(key);
    if (!result) result = Insert<Kind>(key, fields);
  }
  if (!result) return RenewProgramDate(program, level);
  ReportAndBreak(result, Here(20), u"Code=%i, LastErrCode=%i", {result, DbConnErrCodeI(DbVltConnH())});
  return result;
}

// Returns whether a field's default answer is saved. That of a macro-command's question, of a column of the
// selection buffer, and of a field without a group is not: it could not be found again.
bool HasSavedDefaultAnswer(const _FldS& field) {
  const std::u16string_view group = field.GroupName();
  return field.group && !IsMacroGroup(group) && !platform::EqualNoCase(group, u"$LST");
}

bool TellOfTooLongAnswer(_FldS* field) {
  const char16_t* constant = nullptr;
  FldGetDefValMethodF(field, nullptr, &constant, nullptr, nullptr, nullptr, nullptr, nullptr);
  // Trailing blanks don't count: an answer of 80 characters followed by blanks passes, and one of
  // 81 doesn't.
  if (TrimRight(TextOrEmpty(constant)).size() <= kMostText) return false;
  constexpr TwoLanguages kText = {u"La réponse par défaut de %s dépasse 80 caractères.",
                                  u"The default answer of %s has more than 80 characters."};
  ShowText(kText.Now(), nullptr, kIconExclamation, {field->name});
  return true;
}

}  // namespace

// Fills the list and applies nothing, unlike the two functions that follow.
ResultCode PrgCfgReadAllScrFormatFromVltF(const char16_t* system, const char16_t* program) {
  const Key key(system, program);
  Statement query;
  const ResultCode result = query.OpenText(kReadScreenFormats, key.OfProgram(false));
  return result ? result : ReadEverybodys<ScreenFormats>(query, &_PrgCfgS::screen_formats);
}

ResultCode PrgCfgReadAllValDefFromVltF(const char16_t* system, const char16_t* program) {
  const Key key(system, program);
  Statement query;
  ResultCode result = query.OpenAtom(u"$RILOADALL", key.OfProgram(DefaultAnswers::kByLanguage));
  if (!result) result = ReadEverybodys<DefaultAnswers>(query, &_PrgCfgS::default_answers);
  return result ? result : PrgCfgApplyValDefF();
}

ResultCode PrgCfgReadAllPrtDefFromVltF(const char16_t* system, const char16_t* program) {
  const Key key(system, program);
  Statement query;
  ResultCode result = query.OpenAtom(u"$PRTDEFLOADALL", key.OfProgram(PrintDefinitions::kByLanguage));
  if (!result) result = ReadEverybodys<PrintDefinitions>(query, &_PrgCfgS::print_definitions);
  return result ? result : PrgCfgApplyPrtDefF();
}

// The result of Apply goes back to the loop over the rows, whereas PrgCfgLoadPrtDefFromVltF drops
// it.
ResultCode PrgCfgLoadValDefFromVltF(const char16_t* program, int32_t level, const char16_t* level_name) {
  return ReadOneLevel<DefaultAnswers>(program, level, level_name,
                                      [](const _ValDefCfgS& record) { return saved::Apply(record); });
}

ResultCode PrgCfgLoadPrtDefFromVltF(const char16_t* program, int32_t level, const char16_t* level_name) {
  bool has_rows = false;
  const ResultCode result = ReadOneLevel<PrintDefinitions>(program, level, level_name,
                                                           [&](const _PrtDefCfgS& record) -> ResultCode {
                                                             // Set before the record is applied, so that a row
                                                             // whose field is gone still counts as found.
                                                             has_rows = true;
                                                             saved::Apply(record);
                                                             return kSuccess;
                                                           });
  // Groups as (result || has_rows) ? result : kNotFound, so a failure is returned as it is, and
  // success without a row becomes kNotFound.
  return result || has_rows ? result : kNotFound;
}

ResultCode PrgCfgSaveValDefF(const char16_t* program, int32_t level, const char16_t* level_name) {
  std::vector<FieldRef> fields;
  for (_FldS* field = FldGetFirstH(); field; field = FldGetNextH(field)) {
    if (!HasSavedDefaultAnswer(*field)) continue;
    // The check comes before anything is written, so an answer that is too long leaves the
    // repository as it was.
    if (TellOfTooLongAnswer(field)) return kAlreadyShown;
    fields.emplace_back(field);
  }
  return Save<DefaultAnswers>(program, level, level_name, fields);
}

ResultCode PrgCfgSavePrtDefF(const char16_t* program, int32_t level, const char16_t* level_name,
                             const char16_t* group_name) {
  std::vector<FieldRef> fields;
  for (_FldS& field : FieldsOf(FldGrpFindGrpH(group_name))) fields.emplace_back(&field);
  return Save<PrintDefinitions>(program, level, level_name, fields);
}

ResultCode PrgCfgDeleteValDefF(const char16_t* program, int32_t level, const char16_t* level_name) {
  const ResultCode result = Delete<DefaultAnswers>(Key(Program().system, program, level, level_name));
  // The date is renewed only after a successful deletion.
  return result ? result : RenewProgramDate(program, level);
}

ResultCode PrgCfgDeletePrtDefF(const char16_t* program, int32_t level, const char16_t* level_name) {
  const ResultCode result = Delete<PrintDefinitions>(Key(Program().system, program, level, level_name));
  // Here the date is renewed even after a failed deletion, whose result still takes precedence.
  const ResultCode renewal = RenewProgramDate(program, level);
  return result ? result : renewal;
}

ResultCode PrgCfgDelScrFormatFromVltF(const char16_t* program, int32_t level, const char16_t* level_name) {
  const Key key(Program().system, program, level, level_name);
  Statement statement;
  // The language must stay out, or it would take the place of the level at :3.
  const ResultCode result = statement.OpenText(kDeleteScreenFormat, key.OfLevel(false));
  return result ? result : statement.Execute(Here(21));
}
