// The four groups of the standard forms: their checks at loading, the selection group, and the start.
#include "program/records/standard_groups.h"

#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "siblings/database.h"
#include "siblings/database/names.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

namespace records {

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::CARDMAIN, number); }
constexpr uint32_t kKeysNotCopied = At(10), kNoModule = At(11), kAttributesNotSet = At(12),
                   kFieldNotCopied = At(13), kPositionNotSet = At(14), kRowIdNotAdded = At(15),
                   kNoSelectionBuffer = At(16), kBufferNotActive = At(17), kKeyNotConverted = At(18);

constexpr uint32_t kUnseen = kAttrHidden | kAttrNotSelectable;
// For a key that the program needs in the list but the user should not see: the row id, or a key
// field added to a selection group that the application has defined itself.
constexpr uint32_t kUnseenKey = kUnseen | kAttrKey | kAttrRequired;
// For whichever of the two does not identify the rows: the row id field where row ids are not
// used, or a copied key field where they are.
constexpr uint32_t kUnused = kUnseen | kAttrNotInMainTable | kAttrOutOfLine;
// Copied keys get the positions 10, 20, 30 and so on, behind the row id field at 1.
constexpr uint32_t kPositionStep = 10;

InstanceTable<StandardGroups> states;

bool ManagesRecords() { return PrgGetActionGrpL() & kPrgManagesRecords; }

// The message has been shown here, and kAlreadyShown tells callers so. With `exit_on_error` the
// program is also ended.
ResultCode Refuse(uint32_t message, bool exit_on_error) {
  ShowMessage(message, {});
  if (exit_on_error) SafeEmergencyExitV(0);
  return kAlreadyShown;
}

// In a selection group made here the copied keys are all that the user can see, so they stay
// visible. In one that the application has defined they are hidden. They carry kAttrKey only
// without row ids, since otherwise the row id is the key.
uint32_t AttributesOfCopiedKey(bool is_new_group) {
  if (Groups().uses_row_ids) return is_new_group ? kAttrRequired : kUnused;
  return is_new_group ? kAttrRequired | kAttrKey : kUnseenKey;
}

void CopyKeyField(_FldS& key, _ModuleS* module, uint32_t attributes, uint32_t position) {
  _FldS* copy = nullptr;
  if (!Expect(FldCopyFldToGrpF(&key, module, PrgGetStdLstGrpNamePsz(), &copy), kFieldNotCopied)) return;
  Expect(FldSetFldAttrF(copy, attributes), kAttributesNotSet);
  Expect(FldChgFldLogPosF(copy, position), kPositionNotSet);
}

}  // namespace

// ---- Lists of fields

FieldList::FieldList(const ListHnd* handles) {
  // Handles that are no longer valid are dropped, so the list may be shorter than the chain it
  // came from.
  for (; handles; handles = handles->next) {
    if (_FldS* field = FldValidHndH(handles->handle)) Add(*field);
  }
}

bool FieldList::HasColumnOf(const _FldS& field) const {
  return std::ranges::any_of(fields_, [&](const FieldRef& listed) {
    return listed && platform::EqualNoCase(NameOf(listed.Get()->column), NameOf(field.column));
  });
}

ListHnd* FieldList::Handles() {
  nodes_.clear();
  Each([&](_FldS& field) { nodes_.push_back({&field, nullptr}); });
  // The nodes are linked only after the last push_back, because a growing vector moves its
  // elements and would leave earlier links dangling.
  for (size_t i = 1; i < nodes_.size(); ++i) nodes_[i - 1].next = &nodes_[i];
  return nodes_.empty() ? nullptr : nodes_.data();
}

// The keys are collected first, since the table of the first one decides which fields count as
// columns. Tables are compared by their names in SQL and without regard to case. Fields joined
// from other tables are left out.
GroupTable::GroupTable(const char16_t* group_name) {
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  for (_FldS& field : FieldsOf(group, kOnlyKeys)) keys.Add(field);
  if (!keys.empty()) table = NameOf(keys.At(0)->table);
  name = siblings::SqlName(table);
  for (_FldS& field : FieldsOf(group)) {
    if (FldIsPartOfMainTblB(&field) && platform::EqualNoCase(siblings::SqlName(field.table), name))
      columns.Add(field);
  }
}

uint32_t GroupTable::Defect(uint32_t no_column, uint32_t no_size) const {
  if (columns.empty()) return no_column;
  // One column with room for a value is enough; the others may have a size of 0.
  return columns.Where([](_FldS& field) { return field.value_size > 0; }).empty() ? no_size : 0;
}

ResultCode MakeStandardGroups(uint32_t instance) { return states.Make(instance); }
StandardGroups& Groups() { return CurrentOrUnbuilt(states); }

bool MainCardHasJoins() {
  _CardInstS* card = Program().main_card;
  const KXGrp* root = card ? CardGrpGetGrpH(CardDefGetRootCardGrpH(CardInstGetCardDefH(card))) : nullptr;
  return root && root->GetSqlSpicingInfoPt() && root->GetSqlSpicingInfoPt()->joins.count > 0;
}

// ---- The selection group

_FldS* FindNamesake(const char16_t* group, const _FldS& field) {
  if (_FldS* named = FldGrpFindFldH(group, field.name)) return named;
  return NameOf(field.column).empty() ? nullptr : FldGrpFindFldByColNameH(group, field.column);
}

void ActivateSelectionBuffer() {
  _GrpInstS* lines = SboxGetMainSBoxGinstHndH();
  // Selecting is skipped when the buffer is already current. Without a selection buffer nothing
  // happens, and the fields keep what they hold.
  if (lines && !GinstIsCurrentB(lines)) Expect(GinstSelGInstF(lines), kBufferNotActive);
}

// A key field that cannot be copied gets its own message, and the walk goes on. After
// kAlreadyShown some fields may therefore have new values and others their old ones, so the key
// must not be used.
ResultCode CopySelectedKey(const FieldList& keys, const char16_t* group) {
  ActivateSelectionBuffer();
  const char16_t* selection = PrgGetStdLstGrpNamePsz();
  ResultCode result = kSuccess;
  keys.Each([&](_FldS& key) {
    const _FldS* source = FindNamesake(selection, key);
    // The sizes must be equal, or a longer value would be cut and could name another record.
    if (!source || source->value_size != key.value_size) {
      ShowMessage(source ? kMessageKeySize : kMessageKeyMissing, {+key.name, group, selection});
      result = kAlreadyShown;
      return;
    }
    // Put takes a count of units and ByteSize gives bytes: with units of 2 bytes, 20 bytes become
    // 10.
    key.NewValue().Put(source->value, source->Value().ByteSize() / key.Value().UnitSize());
    Expect(FldCnvValToDbValF(&key), kKeyNotConverted);
    // A list may show less than its column holds: no decimals after those of a mask, no blanks before a
    // justified code.
    if (source->stored.KeepsDbForm() && source->type == key.type && source->db_size == key.db_size) {
      // Must follow the conversion above, which would overwrite it with a db form made from the
      // screen form. Type and size have to agree because the bytes are taken over unconverted.
      key.DbValue().Put(source->db_value, source->db_size);
      key.stored.KeepDbForm();
    }
    // Where the field holds only a part of a long value, the whole goes along with it, so that the
    // key does not lose the rest.
    if (const WholeDbValue* whole = WholeOf(*source)) KeepWhole(key, {whole->data(), whole->size});
  });
  return result;
}

}  // namespace records

using namespace records;

// Fills the groups that CardSetLstKeyFldF and CardInitStdFormsV work on, so it must run before
// them. `check` concerns the record group alone.
ResultCode CardBuildStdFldListsF(bool check, bool exit_on_error) {
  StandardGroups& groups = Groups();
  groups.record = GroupTable(PrgGetStdVGrpNamePsz());
  groups.list = GroupTable(PrgGetStdHGrpNamePsz());
  uint32_t message = 0;
  if (check) {
    message = groups.record.keys.empty() ? kMessageNoRecordKey
                                         : groups.record.Defect(kMessageNoRecordColumn, kMessageNoRecordSize);
  }
  // The list group is optional and is checked only if it has key fields. An earlier defect goes
  // first, so one message at most is shown.
  if (!message && !groups.list.keys.empty())
    message = groups.list.Defect(kMessageNoListColumn, kMessageNoListSize);
  return message ? Refuse(message, exit_on_error) : kSuccess;
}

ResultCode CardChkStdGrpF(bool exit_on_error) {
  if (ResultCode result = CardBuildStdFldListsF(ManagesRecords(), exit_on_error)) return result;
  if (ManagesRecords()) Expect(CardSetLstKeyFldF(), kKeysNotCopied);
  return kSuccess;
}

ResultCode CardSetLstKeyFldF() {
  const char16_t* name = PrgGetStdLstGrpNamePsz();
  KXGrp* group = KXGrp::FindGrpPo(name);
  const bool is_new = !group;
  if (is_new) group = KXGrp::AddGrpPo(ModFindPrivateModuleH(), name, Groups().record.table.c_str(), false);
  if (!group) return kOutOfMemory;
  // Joined by OR, because a second call finds the group that the first one made and would
  // otherwise reset the flag.
  Groups().has_made_selection_group |= is_new;
  _ModuleS* module = group->GetModH();
  if (!module) return Checked(kBadHandle, kNoModule);

  // Collected before any copying, so that no field is made during the walk over the group.
  FieldList keys;
  for (_FldS& key : FieldsOf(KXGrp::FindGrpPo(PrgGetStdVGrpNamePsz()), kOnlyKeys)) keys.Add(key);
  uint32_t position = 0;
  keys.Each([&](_FldS& key) {
    _FldS* present = is_new ? nullptr : FindNamesake(name, key);
    // The position advances only for keys that are copied: if the first and third are missing,
    // they get 10 and 20.
    if (!present) return CopyKeyField(key, module, AttributesOfCopiedKey(is_new), position += kPositionStep);
    // A field that the application has placed there keeps its other attributes; only the key mark
    // is set or removed, so that row id and key fields do not both identify the rows.
    const uint32_t others = present->attributes & ~kAttrKey;
    Expect(FldSetFldAttrF(present, Groups().uses_row_ids ? others : others | kAttrKey), kAttributesNotSet);
  });
  return kSuccess;
}

// The field is made even where row ids are not used. It then has no table and the attributes of
// kUnused.
ResultCode CardAddRowIdFldF() {
  FieldDefinition row_id;
  row_id.group = KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz());
  if (!row_id.group) return kBadHandle;
  row_id.module = row_id.group->GetModH();
  CopyCut(row_id.name, kRowIdField);
  CopyCut(row_id.column, u"ROWID");
  row_id.texts[kPromptText] = u"ROWID";
  row_id.position = 1;
  row_id.type = kFldAlphanumeric;
  row_id.least_size = 1;
  row_id.attributes = kUnused;
  if (Groups().uses_row_ids) {
    CopyCut(row_id.table, Groups().record.table);
    row_id.attributes = kUnseenKey;
    // The length of a row id depends on the database, so the connection is asked.
    row_id.size = row_id.display_size = DbConnRowIdSizeU(DbDataConnH());
  }
  return MakeField(row_id, nullptr);
}

void CardInitStdFormsV() {
  StandardGroups& groups = Groups();
  // Row ids need a table that has them and a main card without joins. Only then is kEventUseRowIds
  // raised, and an answer of 0 turns them off. This must be settled before the row id field is
  // made, whose attributes depend on it.
  groups.uses_row_ids = siblings::HasRowIds(DbDataConnH(), groups.record.name.c_str()) &&
                        !MainCardHasJoins() && PrgTriggerEventUl(kEventUseRowIds, nullptr, nullptr) != 0;
  if (!ManagesRecords() || groups.record.keys.empty()) return;
  // The row id field comes before the selection buffer and the statements, so that the selection
  // group is complete when they are made.
  Expect(CardAddRowIdFldF(), kRowIdNotAdded);
  Expect(SboxCreateGInstF(), kNoSelectionBuffer);
  CardVBuildSqlV();
  CardHInitSqlV();
  if (FldGrpGetNbOfFldU(PrgGetStdPGrpNamePsz()) > 0) CardPBuildSqlV();
}

bool CardIsAutoLstGrpB() { return Groups().has_made_selection_group; }
bool CardIsRowIdModeB() { return Groups().uses_row_ids; }

ResultCode CardCopyLstKeyToGrpF(const ListHnd* fields, const char16_t* group) {
  // The group name serves only for the messages about missing or unequal fields, so a null name
  // does not hinder the copying.
  return CopySelectedKey(FieldList(fields), group ? group : u"");
}

void CardCloseStdCursorsV() {
  CardVCloseCursorsV();
  CardHCloseCursorV();
  CardPCloseCursorV();
}
