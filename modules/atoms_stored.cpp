// Atoms in the repository, in its check-in log and in a module's file. The section of a file, with texts as a
// u32 count and the characters:
//
//   for each atom:   u32 0xFFFFFFFF | u32 type | u32 language | name | name as written | text
//   then             u32 0
#include "environment/files/checked_reader.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "modules/actions/section.h"
#include "modules/atoms.h"
#include "platform/code_page.h"
#include "resources/messages.h"
#include "zqkrnl/err.h"

namespace {

using siblings::DbText;

constexpr uint32_t kNotBound = AtomPlace(20), kNotDefined = AtomPlace(21), kNotExecuted = AtomPlace(22),
                   kNotFetched = AtomPlace(23), kNotClosed = AtomPlace(24), kNotRead = AtomPlace(25),
                   kNotCreated = AtomPlace(26), kOddLanguage = AtomPlace(27), kNotWritten = AtomPlace(28),
                   kWriterNotClosed = AtomPlace(29);
// Set in AtomVltUpdateF and read in AtomVltEndTransF, to find the modules whose date has to be
// renewed.
constexpr uint32_t kAtomsWereWritten = 1;  // among a module's user flags

// ---- Reading rows

constexpr char16_t kAtomQuery[] =
    u"SELECT STRNAME,STRNAMECASE,LANGUE,STRTYPE,STRDESC FROM APPSTR WHERE (LANGUE=:2 OR STRTYPE=1 OR "
    u"STRTYPE=4 "
    u"OR STRTYPE=5) AND APPSYSTNAME=:1 AND MODNAME=:3";
// The columns must stay in the order of the outputs in AtomModApplyTransLogF: name, name as
// written, type, language and code. Rows of type 1, 4 or 5 are read whatever their language.
constexpr char16_t kLogQuery[] =
    u"SELECT STRINGDATA1,STRINGDATA2,STRINGDATA3,NUMDATA2,MODCODE,LONGDATA1 FROM VCSCKTRANSLOG WHERE "
    u"(NUMDATA2=:LANGUE OR STRINGDATA3=1 OR STRINGDATA3=4 OR STRINGDATA3=5) AND APPSYSTNAME=:APPSYSTNAME AND "
    u"COMPNAME=:COMPNAME AND COMPTYPE=4 AND NUMDATA1=14";
// Columns count from 1, and the text follows those that have an output: four in the first query,
// five in the second.
constexpr uint32_t kAtomTextColumn = 5, kLogTextColumn = 6;

// One row is filled again by each fetch. The NewAtom that Take returns only points into it, so it
// must be used up before the next fetch.
struct AtomRow {
  // Makes an atom of the row. Its text has no output, which every fetch would fill with blanks to its whole
  // width.
  NewAtom Take(_FVSqlS* cursor, uint32_t text_column, uint32_t bank) {
    uint32_t size;
    const auto* bytes = static_cast<const char*>(DbColBytesP(cursor, text_column, &size));
    // The byte count is room enough, as UTF-8 never takes fewer bytes than UTF-16 takes units: a
    // letter of two bytes becomes one unit. The second resize cuts the text to what was written.
    // An empty column is passed over, since the conversion fails for a length of 0.
    text.resize(size);
    const int room = static_cast<int>(size);
    if (size > 0)
      text.resize(platform::MultiByteToWideChar(platform::kUtf8, 0, bytes, room, text.data(), room));
    // Ends the text at the first zero character, and at the latest where it still fits a buffer of
    // kLongTextSize with its end mark.
    text.resize(platform::wcsnlen(text.c_str(), kLongTextSize - 1));
    const bool is_script = type.Value() == kAtomScript || type.Value() == kAtomMetaScript;
    while (!is_script && text.ends_with(u'\r')) text.pop_back();
    return {name.Cut(), name_as_written.Cut(), text, bank, type.Value(), language.Value()};
  }

  DbText<kMostAtomName> name, name_as_written;
  DbNumber<3> type, language, log_code;
  std::u16string text;
};

template <class TakeRow, class... Outputs>
ResultCode ReadRows(const char16_t* text, std::initializer_list<RepositoryQuery::Input> inputs,
                    TakeRow take_row, Outputs&... outputs) {
  RepositoryQuery query(kNotClosed);
  if (query.Open(text) != kSuccess) return kSqlParseError;
  if (ResultCode result = query.Check(query.BindAll(inputs), OnFailure::kShow, kNotBound)) return result;
  if (ResultCode result = query.Check(query.DefineAll(outputs...), OnFailure::kShow, kNotDefined))
    return result;
  if (ResultCode result = query.Execute(kNotExecuted)) return result;
  return query.ForEachRow(OnFailure::kInternalError, kNotFetched, [&] { return take_row(query); });
}

// Applies a row of the check-in log. `fits` is cleared when the row does not go with the atoms that there
// are.
ResultCode ApplyLogRow(_ModuleS* module, const AtomRow& row, const NewAtom& logged, bool& fits) {
  const uint32_t code = row.log_code.Value();
  if (code < kAtomChanged || code > kAtomAdded) {
    ShowMessage(kMessageBadLogCode, {row.name.text});
    return kSuccess;
  }
  _AtomS* atom = nullptr;
  if (code == kAtomAdded) {
    // The result is not needed: when no atom was made, the null pointer below marks the row as one
    // that does not fit.
    CreateAtom(module, logged, AtomSource::kCaller, &atom);
  } else {
    atom = AtomFindAtomH(row.name.text, logged.bank, logged.type);
  }
  if (!atom) {
    fits = false;
    return kSuccess;
  }
  // An added atom has its text from the row already. The others get a copy, because the next row
  // overwrites `row.text`.
  ResultCode result = code == kAtomAdded ? kSuccess : AtomHndSetTxtF(atom, row.text.c_str(), true);
  // Removal only takes the atom out of the index, so the handle still serves to set the code,
  // which AtomModCleanUpAfterCheckInV reads later.
  if (!result && code == kAtomRemoved) result = AtomHndRemoveAtomFromListF(atom, logged.bank, logged.type);
  return result ? result : AtomHndSetVcsModCodeF(atom, code);
}

// ---- Writing rows

constexpr const char16_t* kWritingTexts[] = {
    u"INSERT INTO APPSTR (APPSYSTNAME,SECTFULLPATH,MODNAME,LANGUE,STRNAME,STRNAMECASE,STRTYPE,STRDESC) "
    u"VALUES "
    u"(:APPSYSTNAME,:SECTFULLPATH,:MODNAME,:LANGUE,:STRNAME,:STRNAMECASE,:STRTYPE,:STRDESC)",
    u"UPDATE APPSTR SET STRDESC=:STRDESC WHERE APPSYSTNAME=:APPSYSTNAME AND MODNAME=:MODNAME AND "
    u"LANGUE=:LANGUE "
    u"AND STRNAME=:STRNAME AND STRTYPE=:STRTYPE",
    u"DELETE FROM APPSTR WHERE APPSYSTNAME=:APPSYSTNAME AND MODNAME=:MODNAME AND LANGUE=:LANGUE AND "
    u"STRNAME=:STRNAME AND STRTYPE=:STRTYPE"};

// Keeps one statement for each kind of writing, so that a run of updates on one connection need
// not open the same SQL text again.
struct AtomTransaction {
  // Closes the statements without a report: when nobody has ended the transaction, their cursors went with
  // their connections.
  ~AtomTransaction() {
    for (RepositoryQuery& statement : statements) statement.Close();
  }
  RepositoryQuery statements[std::size(kWritingTexts)] = {RepositoryQuery(kWriterNotClosed),
                                                          RepositoryQuery(kWriterNotClosed),
                                                          RepositoryQuery(kWriterNotClosed)};
};

InstanceTable<AtomTransaction> transactions;  // made at the first update

ResultCode WriteRow(RepositoryQuery& statement, const _AtomS& atom, uint32_t type, uint32_t operation) {
  const ModuleKey key(*atom.module);
  const NumberText language(atom.language), type_text(type);
  // Only the INSERT names :SECTFULLPATH and :STRNAMECASE; the other two statements get null for
  // them.
  const bool inserts = operation == kAtomInsert;
  ResultCode result = statement.BindAll({{u":APPSYSTNAME", key.system.text},
                                         {u":SECTFULLPATH", inserts ? atom.module->section : nullptr},
                                         {u":MODNAME", key.name.text},
                                         {u":LANGUE", language.text, kFldNumber},
                                         {u":STRNAME", atom.name},
                                         {u":STRNAMECASE", inserts ? atom.name_as_written : nullptr},
                                         {u":STRTYPE", type_text.text, kFldNumber}});
  if (!result && operation != kAtomDelete) {  // blanks at the end of a prompt count
    const std::u16string_view text = atom.text;
    result = siblings::BindExactly(statement, u":STRDESC", text.data(), static_cast<uint32_t>(text.size()));
  }
  if (!result) result = DbExecF(statement);
  // An update or a delete must meet exactly one row. With 0 rows the statement has run without an
  // error, yet nothing was written, so that counts as a failure.
  if (!result && !inserts && DbRowsU(statement) != 1) result = kNotFound;
  return statement.Check(result, OnFailure::kShow, kNotWritten);
}

}  // namespace

ResultCode AtomModLoadAllAtomFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                      uint32_t language, const char16_t* query, uint32_t bank) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  const ModuleKey key(*module, system, module_name);
  const NumberText language_text(language);
  AtomRow row;
  const auto add_atom = [&](_FVSqlS* cursor) -> ResultCode {
    const ResultCode result =
        CreateAtom(module, row.Take(cursor, kAtomTextColumn, bank), AtomSource::kRepository);
    // In bank 0 a second row of the same name is shown and skipped, so the first one wins. In
    // another bank CreateAtom replaces the earlier atom instead.
    if (result != kAlreadyExists) return result;
    ShowMessage(kMessageAtomDefinedTwice, {row.name.text, module->name});
    return kSuccess;
  };
  // A query of the caller needs the same three inputs, and the same five columns in this order,
  // with the text last.
  return ReadRows(query ? query : kAtomQuery,
                  {{u":1", key.system.text}, {u":2", language_text.text, kFldNumber}, {u":3", key.name.text}},
                  add_atom, row.name, row.name_as_written, row.language, row.type);
}

ResultCode AtomModApplyTransLogF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                 uint32_t language, uint32_t bank) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  const ModuleKey key(*module, system, module_name);
  const NumberText language_text(language);
  AtomRow row;
  bool fits = true;
  const auto apply = [&](_FVSqlS* cursor) {
    return ApplyLogRow(module, row, row.Take(cursor, kLogTextColumn, bank), fits);
  };
  const ResultCode result =
      ReadRows(kLogQuery,
               {{u":APPSYSTNAME", key.system.text},
                {u":COMPNAME", key.name.text},
                {u":LANGUE", language_text.text, kFldNumber}},
               apply, row.name, row.name_as_written, row.type, row.language, row.log_code);
  // One message covers the whole log, however many rows did not fit.
  if (!fits) ShowMessage(kMessageLogDoesNotFit, {module->name});
  return result;
}

// ---- In a module's file

ResultCode AtomModSaveToUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  actions::SectionWriter writer(file);
  for (uint32_t type = 0; type < kAtomTypeCount; ++type) {
    // Only bank 0 goes into the file, removed atoms included. The walk ends at the first failed
    // write.
    for (const _AtomS* atom = AtomModFindFirstAtomExH(module, 0, type, true); atom && writer;
         atom = atom->next_in_module) {
      // An atom with the names AB and Ab and the text x takes 34 bytes: 12 for mark, type and
      // language, 8 for each name and 6 for the text.
      writer.Record(std::array{type, atom->language});
      for (const char16_t* text : {atom->name, atom->name_as_written, atom->text}) writer.Text(text);
    }
  }
  return writer.Finish();
}

// `buffer` must have room for kLongTextSize characters. It is used for one text after another, as
// CreateAtom copies what it is given. The bank is left at 0.
ResultCode AtomModLoadFromUVltF(_ModuleS* module, _BufFileS* file, char16_t* buffer) {
  if (!buffer) return kBadParameter;
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file);
  while (reader.Marker<uint32_t>()) {
    char16_t name[kMostAtomName + 1], name_as_written[kMostAtomName + 1];
    NewAtom stored = {};
    stored.type = reader.Number<uint32_t>();
    stored.language = reader.Number<uint32_t>();
    stored.name = reader.WholeText(name);
    stored.name_as_written = reader.WholeText(name_as_written);
    stored.text = reader.WholeText({buffer, kLongTextSize});
    // A failed read leaves the loop before a half-read atom is made, and Finish below gives the
    // result.
    if (!reader) break;
    if (ResultCode result = CreateAtom(module, stored, AtomSource::kFile)) {
      ReportAndBreak(result, kNotCreated, u"Code=%i, Name=%s", {result, name});
      return result;
    }
  }
  return reader.Finish(kNotRead);
}

// ---- The transaction

void AtomVltInitTransV() {
  // Must run before the first update of a transaction. AtomVltEndTransF does not clear the marks,
  // so modules from an earlier one would get a new date again.
  for (_ModuleS* module = ModFindNextModuleH(nullptr); module; module = module->next)
    module->user_flags &= ~kAtomsWereWritten;
}

ResultCode AtomVltUpdateF(_DbConnectS* connection, _AtomS* atom, uint32_t type, uint32_t operation) {
  if (!AtomValidHndH(atom)) return kBadHandle;
  if (operation > kAtomDelete) return kBadParameter;
  // Take would cut a longer text when it is read back.
  if (operation != kAtomDelete && TextOrEmpty(atom->text).size() >= kLongTextSize) return kBadParameter;
  if (!transactions.Current() && transactions.Make(MisGetCurDataInstIdU()) != kSuccess) return kOutOfMemory;
  if (!connection) connection = DbVltConnH();
  // The operation is the index of both arrays, so kAtomDelete has to be the number of their last
  // entry.
  RepositoryQuery& statement = transactions.Current()->statements[operation];
  // A statement that belongs to another connection, or is not open yet, is opened on this one
  // first.
  if (!connection || DbStmtConnH(statement) != connection) {
    if (ResultCode result = statement.OpenOn(connection, kWritingTexts[operation])) return result;
  }
  if (atom->language != 1 && atom->language != 2) {
    ReportAndBreak(kOddLanguage, u"Language=%u", {atom->language});
    if (!AtomValidHndH(atom)) return kBadHandle;
  }
  // Set before the write, so a module counts as written even if the row fails.
  atom->module->user_flags |= kAtomsWereWritten;
  return WriteRow(statement, *atom, type, operation);
}

ResultCode AtomVltEndTransF(_DbConnectS* connection, bool renew_dates) {
  if (AtomTransaction* transaction = transactions.Current()) {
    for (RepositoryQuery& statement : transaction->statements) Expect(statement.Close(), kWriterNotClosed);
  }
  if (!renew_dates) return kSuccess;
  for (const _ModuleS* module = ModFindNextModuleH(nullptr); module; module = module->next) {
    if (!(module->user_flags & kAtomsWereWritten)) continue;
    // The first failure ends the renewal; modules further on keep their old date.
    if (ResultCode result =
            ModChgLastModifDateF(connection, module->system, module->section, module->name, nullptr))
      return result;
  }
  return kSuccess;
}
