// The saved states of the controls on forms: items whose user data is the name of their module, and whose tag
// is the key of the control. A row holds the two halves of that key apart:
//
//   31 bytes group name -> GRPNAME, in upper case | 31 bytes control name -> PERSTAG
#include "modules/persistence/item_tables.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/kxgrp.h"

using namespace persistence;

namespace {

// Moves the states of form controls between the persistence items in memory and two repository
// tables, FORMPERSIST for the rows and FORMPERSISTDATA for the chunks of data. Loading runs one
// query for the rows, and for each row a second one whose inputs are the very buffers the row was
// fetched into; each row with data becomes an item. Saving only inserts, so states stored earlier
// under the same key have to be deleted first. Each function keeps its input texts in local
// objects that are declared before the statements, because bound texts must outlive them.
constexpr uint32_t FormPlace(uint16_t number) { return Place(Module::PERSFRM, number); }

constexpr ItemStatements::Places kLoading = {.rows_not_opened = kReportNever,
                                             .data_not_opened = FormPlace(1),
                                             .not_bound = FormPlace(2),
                                             .not_executed = FormPlace(4),
                                             .not_closed = FormPlace(5)};
constexpr ItemStatements::Places kSaving = {.rows_not_opened = FormPlace(7),
                                            .data_not_opened = FormPlace(8),
                                            .not_bound = FormPlace(9),
                                            .not_executed = FormPlace(15),
                                            .not_closed = FormPlace(16)};
constexpr uint32_t kNotDefined = FormPlace(3), kNoControlKey = FormPlace(10), kDataNotDeleted = FormPlace(20),
                   kRowsNotDeleted = FormPlace(21);

// A group name is at most one byte shorter than its half of the key, which leaves room for a
// closing zero.
constexpr uint32_t kHalfKey = kCtlPersistenceKeySize / 2, kMostGroupName = kHalfKey - 1;

// The first four columns and the first three inputs are the same in both row queries, so that one
// piece of code can define and bind them. Only this one returns GRPNAME, since a whole module may
// have rows of several groups.
constexpr char16_t kSelectModule[] =
    u"SELECT PERSCAT, PERSTYPE, PERSTAG, PERSVALID, GRPNAME FROM FORMPERSIST WHERE APPSYSTNAME = :1 "
    u"AND   MODNAME     = :2 AND   LANGUE      = :3 ";
constexpr char16_t kSelectGroup[] =
    u"SELECT PERSCAT, PERSTYPE, PERSTAG, PERSVALID FROM FORMPERSIST WHERE APPSYSTNAME = :1 "
    u"AND   MODNAME     = :2 AND   LANGUE      = :3 AND   GRPNAME     = :4 ";
constexpr char16_t kSelectData[] =
    u"SELECT PERSDATA, PERSSEQ FROM FORMPERSISTDATA WHERE APPSYSTNAME = :1 AND   MODNAME     = :2 "
    u"AND   LANGUE      = :3 AND   GRPNAME     = :4 AND   PERSCAT     = :5 AND   PERSTYPE    = :6 "
    u"AND   PERSTAG     = :7";
// Inputs :1 to :8 mean the same in both INSERT statements and are bound by one list. From :9 on
// they differ: PERSVALID here, the chunk number and the chunk in the other.
constexpr char16_t kInsertRow[] =
    u"INSERT INTO FORMPERSIST(APPSYSTNAME,SECTFULLPATH,MODNAME,GRPNAME,LANGUE,PERSCAT,PERSTYPE,PERSTAG,"
    u"PERSVALID) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9)";
constexpr char16_t kInsertData[] =
    u"INSERT INTO FORMPERSISTDATA(APPSYSTNAME,SECTFULLPATH,MODNAME,GRPNAME,LANGUE,PERSCAT,PERSTYPE,PERSTAG,"
    u"PERSSEQ,PERSDATA) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10)";
// DeleteStates joins these pieces: a table, then the group, then the control if there is one. The
// inputs keep their numbers in either form.
constexpr char16_t kDeleteData[] = u"DELETE FROM FORMPERSISTDATA", kDeleteRows[] = u"DELETE FROM FORMPERSIST",
                   kOfGroup[] = u" WHERE APPSYSTNAME=:1 AND MODNAME=:2 AND GRPNAME =:3 AND LANGUE=:4",
                   kOfControl[] = u" AND PERSCAT=:5 AND PERSTYPE =:6 AND PERSTAG =:7";

// Trailing blanks are dropped and the size is in bytes, so "ABC " gives 6. The result points into
// the caller's string and must not outlive it. A null module gives empty user data, which FindItem
// takes as matching any.
Bytes UserDataOf(const char16_t* module) {
  const std::u16string_view name = TrimRight(TextOrEmpty(module));
  return BytesAt(name.data(), name.size() * sizeof(char16_t));
}

struct GroupInputs {
  GroupInputs(const char16_t* its_system, const char16_t* its_module, const char16_t* its_group,
              uint32_t its_language)
      : language(its_language) {
    system.Set(its_system);
    module.Set(its_module);
    group.Set(its_group);
  }
  KeyText<kMostModuleName> system, module;
  KeyText<kMostGroupName> group;
  NumberText language;
};

struct ControlInputs {
  explicit ControlInputs(const Head& head) : category(head.category), type(head.type) {
    // The minimum keeps substr from throwing when the tag is shorter than half a key.
    const Bytes half = head.tag.substr(std::min<size_t>(kHalfKey, head.tag.size()), kHalfKey);
    // The name ends at the first zero of its half; without one, find returns npos and the whole
    // half is taken.
    name = FromAnsi(half.substr(0, half.find('\0')));
    if (head.tag.size() != kCtlPersistenceKeySize) ReportAndBreak(kBadParameter, kNoControlKey);
  }
  NumberText category, type;
  std::u16string name;
};

// Returns a group's name as it is spelled, since controls make their keys of that.
const char16_t* SpellingOf(const char16_t* stored_name) {
  const KXGrp* group = KXGrp::FindGrpPo(stored_name);
  // A group that is not found leaves the stored spelling in the key.
  return group ? group->GetNamePsz() : stored_name;
}

// Deletes the states of a control, or for null those of the whole group.
ResultCode DeleteStates(const GroupInputs& of, const ControlInputs* control) {
  // Both tables have the same key columns, so one list of inputs serves both deletions. Without a
  // control, :5 to :7 do not occur in the text and their values are null.
  const auto run = [&](const char16_t* statement, uint32_t place) {
    const std::u16string text = std::u16string(statement) + kOfGroup + (control ? kOfControl : u"");
    return DeleteRows(text.c_str(),
                      {{u":1", of.system.text},
                       {u":2", of.module.text},
                       {u":3", of.group.text},
                       {u":4", of.language.text, kFldNumber},
                       {u":5", control ? control->category.text : nullptr, kFldNumber},
                       {u":6", control ? control->type.text : nullptr, kFldNumber},
                       {u":7", control ? control->name.c_str() : nullptr}},
                      OnFailure::kInternalError, place);
  };
  // A failure to delete the data counts: chunks that stay would be read together with those of the next save.
  const ResultCode data_deleted = run(kDeleteData, kDataNotDeleted).value_or(kSuccess);
  // The rows are deleted even if deleting the data failed. Here a statement that cannot be opened
  // counts as kSqlParseError, while for the data it is passed over.
  const ResultCode rows_deleted = run(kDeleteRows, kRowsNotDeleted).value_or(kSqlParseError);
  // If both deletions fail, the caller gets the code of the first.
  return data_deleted ? data_deleted : rows_deleted;
}

}  // namespace

// Returns the new item, or null after a failure. It is also null when the check function of the
// type has refused the item, for then it is already deleted although ReplaceItem succeeded.
_PersItemS* PersAddFormPersistenceH(const char16_t* module, uint32_t category, uint32_t type, const void* tag,
                                    uint32_t tag_size, const void* valid, uint32_t valid_size,
                                    const void* data, uint32_t data_size) {
  if (!data && data_size > 0) return nullptr;
  const std::string key(BytesAt(tag, tag_size));  // it may lie in the item that is replaced
  const Head head = {category, type, key, BytesAt(valid, valid_size), UserDataOf(module)};
  if (ReplaceItem(head, BytesAt(data, data_size)) != kSuccess) return nullptr;
  return FindItem(type, key, head.user_data);
}

// A null group loads the groups of the whole module. A key_group takes the place of the group name
// in every key, so that states stored under one group can serve the controls of another.
ResultCode PersLoadFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                           const char16_t* group, uint32_t language,
                                           const char16_t* key_group) {
  const GroupInputs of(system, module, group, language);
  ItemColumns row;
  siblings::DbText<kMostGroupName> group_of_row;
  ItemStatements tables(kLoading, OnFailure::kShow);
  // Statements that cannot be opened count as having nothing to load.
  if (!tables.Open(group ? kSelectGroup : kSelectModule, kSelectData)) return kSuccess;

  // These are the buffers that each fetch fills, so the data query follows the current row without
  // being bound again.
  ResultCode result = tables.Bind(tables.data, {{u":4", group_of_row.text},
                                                {u":5", row.category.text, kFldNumber},
                                                {u":6", row.type.text, kFldNumber},
                                                {u":7", row.tag.text}});
  // This must come second: for a single group it binds :4 of the data query anew to the group
  // asked for, because group_of_row is then never filled.
  if (!result)
    result = tables.BindBoth({{u":1", of.system.text},
                              {u":2", of.module.text},
                              {u":3", of.language.text, kFldNumber},
                              {u":4", group ? of.group.text : nullptr}});
  if (result != kSuccess) return result;
  result = tables.rows.DefineAll(row.category, row.type, row.tag);
  if (!result) result = row.DefineValid(tables.rows, 4);
  // Column 5 exists only in kSelectModule.
  if (!result && !group) result = tables.rows.Define(5, group_of_row);
  if (tables.rows.Check(result, OnFailure::kShow, kNotDefined) != kSuccess) return result;

  return tables.ReadAll([&] {
    // All bytes of the key are compared when an item is looked up, so those behind the names must
    // be zero.
    char key[kCtlPersistenceKeySize] = {};
    CtlBuildPersistenceKeyV(key_group ? key_group : SpellingOf(group ? of.group.text : group_of_row.Cut()),
                            row.tag.Cut(), key);
    return tables.ReadItem(
        {row.category.Value(), row.type.Value(), BytesAt(key, sizeof key), row.Valid(), UserDataOf(module)});
  });
}

ResultCode PersSaveFormPersistenceToVltF(const char16_t* system, const char16_t* section,
                                         const char16_t* module, const char16_t* group, uint32_t language,
                                         _PersItemS* item) {
  // Only the second half of the item's tag is used below. The group comes from the caller, so an
  // item can be stored under a group other than the one in its key.
  if (!LiveItem(item)) return kBadHandle;
  const GroupInputs of(system, module, group, language);
  const ControlInputs control(item->head);
  ItemStatements tables(kSaving, OnFailure::kInternalError);
  if (!tables.Open(kInsertRow, kInsertData)) return kSqlParseError;
  // A null section is bound as an empty text, as null in these lists stands for an input that the
  // statement lacks.
  if (ResultCode result = tables.BindBoth({{u":1", of.system.text},
                                           {u":2", section ? section : u""},
                                           {u":3", of.module.text},
                                           {u":4", of.group.text},
                                           {u":5", of.language.text, kFldNumber},
                                           {u":6", control.category.text, kFldNumber},
                                           {u":7", control.type.text, kFldNumber},
                                           {u":8", control.name.c_str()}}))
    return result;
  return tables.InsertItem(*item, TrimRight(control.name),
                           {.valid = u":9", .chunk_number = u"9", .chunk = u"10"});
}

// Deletes only what is stored; the item stays in memory and merely supplies the key.
ResultCode PersDelFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                          const char16_t* group, uint32_t language, _PersItemS* item) {
  if (!LiveItem(item)) return kBadHandle;
  const ControlInputs control(item->head);
  return DeleteStates({system, module, group, language}, &control);
}

ResultCode PersDelAllFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                             const char16_t* group, uint32_t language) {
  return DeleteStates({system, module, group, language}, nullptr);
}
