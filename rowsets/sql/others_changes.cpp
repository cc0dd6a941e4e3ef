#include "rowsets/sql/others_changes.h"

#include "fields/values/value.h"
#include "foundation/errors/messages.h"
#include "rowsets/cards/card.h"
#include "rowsets/sql/conditions.h"
#include "rowsets/sql/statements.h"
#include "siblings/database/last_failure.h"
#include "siblings/database/names.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/fldprop.h"

namespace rowsets {

namespace {

constexpr size_t kMostShown = 600;  // characters of all values in the message

// A db form, filled up with blanks as its field has it, and with room for a terminator.
class DbForm {
 public:
  DbForm(const _FldS& field, std::span<const uint8_t> bytes)
      : bytes_(field.DbValue().ByteSize() + sizeof(char16_t)),
        slot_{bytes_.data(), field.db_size, field.DbValue().content} {
    const size_t units = bytes.size() / slot_.UnitSize();
    if (slot_.content == Content::kText) {
      slot_.Put({reinterpret_cast<const char16_t*>(bytes.data()), units});
    } else {
      slot_.Put(bytes.data(), units);
    }
  }
  const Slot& slot() const { return slot_; }
  // Returns the screen form, or the value as it is stored where it can't be shown, such as a choice that the
  // list lacks: that is no blank.
  std::u16string ShownIn(const _FldS& field) const {
    WorkText shown(field.value_size);
    const bool is_shown = DbToScreen(FormatOf(field), slot_, shown.AsSlot()) == kSuccess;
    return std::u16string(is_shown || slot_.content != Content::kText ? shown.Text() : slot_.Text());
  }

 private:
  std::vector<uint8_t> bytes_;
  const Slot slot_;
};

// Compares two texts without their blanks and in any case of letters: the database may write a value that was
// sent in another way, as in JSON.
bool ReadAlike(std::u16string one, std::u16string other) {
  std::erase(one, u' ');
  std::erase(other, u' ');
  return platform::EqualNoCase(one, other);
}

bool HasChanged(const _FldS& field, const ReadValue& read, const DbForm& now) {
  const DbForm former(field, read.db_form);
  if (std::ranges::equal(former.slot().Bytes(), now.slot().Bytes())) return false;
  const std::u16string shown = now.ShownIn(field);
  return shown != field.Value().Text() && (read.is_fetched || !ReadAlike(shown, former.ShownIn(field)));
}

std::u16string TextOf(const TypedColumn& column, size_t most) {
  const _FldS& field = *column.field.Get();
  const std::u16string shown = DbForm(field, column.read.db_form).ShownIn(field);
  std::u16string text(TextForOthers(field, shown));
  constexpr TwoLanguages kNothing = {u"(vide)", u"(empty)"};
  if (text.empty()) return kNothing.Now();
  if (text.size() > most)
    text.replace(platform::CutLength(text, static_cast<uint32_t>(most)), text.npos, u"...");
  return Discreetly(field, text);
}

std::u16string Quoted(const _FldS& field) {
  const std::u16string_view prompt = TrimRight(field.Text(kPromptText));
  std::u16string text(1, u'"');
  return text.append(prompt.empty() ? std::u16string_view(field.name) : prompt) + u'"';
}

std::u16string MessageOf(const std::vector<TypedColumn>& changes) {
  constexpr TwoLanguages kChanged = {u"Quelqu'un d'autre a modifié ", u"Somebody else has changed "},
                         kTheirs = {u" entre-temps. Sa valeur : ", u" meanwhile. Their value: "},
                         kAllTheirs = {u" entre-temps. Ses valeurs :", u" meanwhile. Their values:"},
                         kSaveAgain =
                             {u"Rien n'est enregistré. Enregistrez encore une fois pour la "
                              u"remplacer par la vôtre.",
                              u"Nothing is saved. Save once more to replace it with yours."},
                         kSaveAllAgain = {
                             u"Rien n'est enregistré. Enregistrez encore une fois pour les "
                             u"remplacer par les vôtres.",
                             u"Nothing is saved. Save once more to replace them with yours."};
  if (changes.size() == 1) {
    const std::u16string value = TextOf(changes[0], kMostShown);
    return kChanged.Now() + Quoted(*changes[0].field.Get()) + kTheirs.Now() + value +
           (value.ends_with(u'.') ? u" " : u". ") + kSaveAgain.Now();
  }
  std::u16string names, values;
  for (const TypedColumn& change : changes) {
    const std::u16string name = Quoted(*change.field.Get());
    names += (names.empty() ? u"" : u", ") + name;
    values += u"\r" + name + u": " + TextOf(change, kMostShown / changes.size());
  }
  return kChanged.Now() + names + kAllTheirs.Now() + values + u"\r" + kSaveAllAgain.Now();
}

// Returns the columns that a person has typed into, of those that the UPDATE sets in the current line.
std::vector<TypedColumn> TypedColumnsOf(_GrpInstS& instance, const FieldSet& fields,
                                        std::u16string_view update) {
  std::vector<TypedColumn> columns;
  // A row that has just got another key is not asked.
  if (instance.distrusts_row_marks || instance.state == kLineInserted) return columns;
  for (const _FldS* field : fields) {
    if (!field->stored.IsTyped() || field->Has(kAttrKey) || !Binds(update, *field)) continue;
    KeepReadValues(instance);  // a record may not have been tracked yet
    if (const ReadValue* read = FindReadValue(*field))
      columns.push_back({FieldRef(const_cast<_FldS*>(field)), *read});
  }
  return columns;
}

ResultCode Refuse(const ErrorSource& source, const std::u16string& message, bool show) {
  AddDbError(source, kProgrammerRefused, message.c_str());
  if (show) ShowText(u"%s", nullptr, kIconExclamation, {message.c_str()});
  return kProgrammerRefused;
}

bool HoldsText(const _FldS& field) {
  return field.type != kFldRaw && !field.Type().Is(kKindMasked | kKindDate | kKindTime);
}

size_t LengthOfText(const ReadValue& read) {
  if (!read.whole || read.whole->empty())
    return TrimRight({reinterpret_cast<const char16_t*>(read.db_form.data()),
                      read.db_form.size() / sizeof(char16_t)})
        .size();
  WorkText text(read.whole->size());
  siblings::UnpackDbForm({reinterpret_cast<const char*>(read.whole->data()), read.whole->size()}, kFldMemo,
                         text.data(), text.length());
  return text.Text().size();
}

std::u16string ColumnOf(_FldS& field) {
  const char16_t* column = field.column;
  FldGetAttachedColPhysNameF(&field, &column);
  return siblings::SqlName(TextOrEmpty(column));
}

// Opens and runs a SELECT of the row that is about to be written. On a server, views that sum up or join take
// no FOR UPDATE. Where the row can't be asked, `is_read` stays false, and the write itself tells why.
ResultCode ReadRow(siblings::DbCursor& row, const siblings::ReadBeforeWrite& until_written,
                   const std::u16string& select,
                   const std::function<ResultCode(const char16_t* select)>& open, bool& is_read) {
  for (const char16_t* lock : {u" FOR UPDATE", u""}) {
    ResultCode result = open((select + lock).c_str());
    if (until_written.result()) return until_written.result();
    if (!result) result = DbExecF(row);
    is_read = !result;
    if (is_read) break;
    if (siblings::LastDatabaseFailure().is_locked) return result;
  }
  return kSuccess;
}

}  // namespace

void KeepReadValues(_GrpInstS& instance) {
  const auto [row, is_new] = instance.read_values.try_emplace(CurrentBookmark(instance));
  std::vector<uint8_t> line;
  _GrpInsVS& storage = instance.Storage();
  if (!is_new || VinstCopyPackedF(storage, instance.StoredLine(), line)) return;
  // A SELECT that was given may leave columns out.
  const bool reads_all = !instance.card_group || !(instance.card_group->given_statements & kSqlCmdSelect);
  const LineLayout& layout = *storage.packing.layout;
  std::vector<PackedField> parts(layout.fields.size());
  layout.Split(line.data(), storage.packing.form, parts);
  auto part = parts.begin();
  for (const _FldS& field : FieldsOf(instance.group)) {
    const PackedField& packed = *part++;
    StoredValue stored = {};
    stored.Unpack(packed.state);
    if (stored.mark() != RowMark::kInRow || !(reads_all || stored.IsKnown())) continue;
    ReadValue& read = row->second[field.unique_id];
    read = {{packed.db_value.begin(), packed.db_value.end()}, stored.KeepsDbForm()};
    if (packed.state & kWholeFollows) read.whole.emplace(packed.whole.begin(), packed.whole.end());
  }
}

const ReadValue* FindReadValue(const _FldS& field) {
  const _GrpInstS* instance = field.ActiveInstance();
  if (!instance) return nullptr;
  const auto row = instance->read_values.find(CurrentBookmark(*instance));
  if (row == instance->read_values.end()) return nullptr;
  const auto read = row->second.find(field.unique_id);
  return read == row->second.end() ? nullptr : &read->second;
}

void PutBackDbForm(_FldS& field, const ReadValue& read) {
  const Slot db = field.DbValue();
  db.Put(read.db_form.data(), read.db_form.size() / db.UnitSize());
  FldSetDbValFetchedV(&field);
  if (read.whole) KeepWhole(field, *read.whole);
  field.stored.Settle(RowMark::kFetched);
}

ResultCode FindOthersChanges(
    siblings::DbCursor& row, const siblings::ReadBeforeWrite& until_written,
    const std::vector<TypedColumn>& columns, const std::u16string& from,
    const std::function<ResultCode(siblings::DbCursor& row, const char16_t* select)>& open,
    std::vector<TypedColumn>& changes) {
  std::u16string select = u"SELECT ";
  std::vector<DbForm> values;
  for (const TypedColumn& column : columns) {
    if (!values.empty()) select += u',';
    select += ColumnOf(*column.field.Get());
    values.emplace_back(*column.field.Get(), std::span<const uint8_t>());
  }
  select += from;
  const auto open_and_define = [&](const char16_t* text) {
    ResultCode result = open(row, text);
    siblings::FetchWholeNumbers(row);
    for (uint32_t i = 0; !result && i < columns.size(); ++i) {
      const Slot& slot = values[i].slot();
      result = DbDefineF(row, i + 1, slot.data, slot.width, nullptr, columns[i].field.Get()->type, nullptr);
    }
    return result;
  };
  bool is_read = false;
  const ResultCode refusal = ReadRow(row, until_written, select, open_and_define, is_read);
  if (refusal || !is_read || DbFetchF(row)) return refusal;
  for (size_t i = 0; i < columns.size(); ++i) {
    const _FldS* field = columns[i].field.Get();
    if (!field || !HasChanged(*field, columns[i].read, values[i])) continue;
    const auto bytes = values[i].slot().Bytes();
    changes.push_back({columns[i].field, {{bytes.begin(), bytes.end()}, true, true}});
  }
  return kSuccess;
}

ResultCode TellOthersChanges(const ErrorSource& source, const std::vector<TypedColumn>& changes, bool show) {
  return Refuse(source, MessageOf(changes), show);
}

void KeepCutTexts(std::vector<TypedColumn>& columns) {
  std::erase_if(columns, [](const TypedColumn& column) {
    const _FldS& field = *column.field.Get();
    return !HoldsText(field) || column.read.is_cut_told ||
           LengthOfText(column.read) <= std::min(field.value_size, field.db_size);
  });
}

ResultCode TellCutTexts(const ErrorSource& source, const std::vector<TypedColumn>& texts, bool show) {
  constexpr TwoLanguages
      kBeginning = {u"Seul le début de ", u"Only the beginning of "},
      kSaveAgain = {
          u" est affiché : le texte est plus long que son champ. Rien n'est enregistré. "
          u"Enregistrez encore une fois pour ne garder que ce qui est affiché.",
          u" is shown: the text is longer than its field. Nothing is saved. Save once more "
          u"to keep only what is shown."};
  std::u16string names;
  for (const TypedColumn& text : texts) names += (names.empty() ? u"" : u", ") + Quoted(*text.field.Get());
  return Refuse(source, kBeginning.Now() + names + kSaveAgain.Now(), show);
}

bool MayCutTexts(Write& write) {
  _GrpInstS& instance = write.instance;
  std::vector<TypedColumn> texts;
  for (_FldS& field : FieldsOf(instance.group)) {
    if (!field.stored.IsTyped() || !FldIsPartOfMainTblB(&field)) continue;
    KeepReadValues(instance);  // a record may not have been tracked yet
    if (const ReadValue* read = FindReadValue(field)) texts.push_back({FieldRef(&field), *read});
  }
  KeepCutTexts(texts);
  if (texts.empty()) return true;
  for (auto& [line, values] : instance.read_values) {  // told once for all lines
    for (const TypedColumn& text : texts) {
      const auto read = values.find(text.field.Get()->unique_id);
      if (read != values.end()) read->second.is_cut_told = true;
    }
  }
  return write.Take({TellCutTexts({write.sql.connection, &instance}, texts, write.show), kSuccess});
}

bool MayReplace(Write& write, const FieldSet& fields, const std::u16string& update,
                std::optional<siblings::ReadBeforeWrite>& until_written) {
  _GrpInstS& instance = write.instance;
  const std::vector<TypedColumn> typed = TypedColumnsOf(instance, fields, update);
  if (typed.empty()) return true;
  until_written.emplace(write.sql.connection);
  const cards::PathShown path(instance);  // a handler may have moved a master
  if (!write.Check(path.result())) return false;
  const auto open = [&](siblings::DbCursor& row, const char16_t* select) {
    const ResultCode result = row.OpenOnGroup(write.sql.connection, select, instance.group, kReportNever);
    return result || !write.sql.table ? result : write.sql.table->Bind(row);
  };
  siblings::DbCursor row;
  std::vector<TypedColumn> changes;
  if (!write.Report(row, FindOthersChanges(row, *until_written, typed, FromOf(update), open, changes)))
    return false;
  if (changes.empty()) return true;
  for (const TypedColumn& change : changes)
    instance.read_values[CurrentBookmark(instance)][change.field.Get()->unique_id] = change.read;
  const ResultCode refusal = TellOthersChanges({write.sql.connection, &instance}, changes, write.show);
  return write.Take({refusal, kSuccess});
}

bool FindRowToDelete(Write& write, std::optional<siblings::ReadBeforeWrite>& until_deleted, bool& is_there) {
  constexpr std::u16string_view kVerb = u"DELETE";
  until_deleted.emplace(write.sql.connection);
  siblings::DbCursor row;
  const auto open = [&](const char16_t* text) {
    return row.OpenOnGroup(write.sql.connection, text, write.instance.group, kReportNever);
  };
  const std::u16string select = u"SELECT 1" + write.sql.remove.substr(kVerb.size());
  return write.HoldPath([&] {
    bool is_read = false;
    if (!write.Report(row, ReadRow(row, *until_deleted, select, open, is_read))) return false;
    is_there = !is_read || DbFetchF(row) != kNotFound;
    return true;
  });
}

}  // namespace rowsets
