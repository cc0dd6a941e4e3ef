// Which of the rows that a search fetches become lines of the selection buffer.
#include "program/records/standard_groups.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/sbox.h"

namespace records {

namespace {

FieldList IdentifyingFields() {
  const char16_t* group = PrgGetStdLstGrpNamePsz();
  FieldList fields;
  if (_FldS* row_id = Groups().uses_row_ids ? FldGrpFindFldH(group, kRowIdField) : nullptr) {
    fields.Add(*row_id);
  } else {
    for (_FldS& key : FieldsOf(KXGrp::FindGrpPo(group), kOnlyKeys)) fields.Add(key);
  }
  return fields;
}

// Of the record whose row or line the fields hold. What they show may be less than what the database has.
std::string IdentityIn(const FieldList& fields) {
  std::string identity;
  const auto add = [&](const void* data, size_t size) {
    identity.append(reinterpret_cast<const char*>(&size), sizeof size);
    identity.append(static_cast<const char*>(data), size);
  };
  fields.Each([&](_FldS& field) {
    FldExCnvValToDbValF(&field, false, false);
    const Slot db = field.DbValue();
    const size_t size = db.content == Content::kText ? db.Text().size() * sizeof(char16_t) : db.ByteSize();
    add(db.data, size);
    if (const WholeDbValue* whole = WholeOf(field)) add(whole->data(), whole->size);
  });
  return identity;
}

std::unordered_set<std::string> ListedRecords() {
  std::unordered_set<std::string> listed;
  _GrpInstS* lines = SboxGetMainSBoxGinstHndH();
  const uint32_t current = GinstGetCurLineU(lines);
  const FieldList fields = IdentifyingFields();
  ActivateSelectionBuffer();
  for (uint32_t line = 1; line <= GinstGetNbOfLineU(lines); ++line) {
    if (GinstReadLineF(lines, line) == kSuccess) listed.insert(IdentityIn(fields));
  }
  if (current != 0) GinstReadLineF(lines, current);
  return listed;
}

}  // namespace

FoundRecords::FoundRecords() : fields_(IdentifyingFields()) {}

bool FoundRecords::Take() {
  if (fields_.empty()) return true;
  const std::string identity = IdentityIn(fields_);
  const std::unordered_set<std::string>* listed = Groups().search_within;
  return (!listed || listed->contains(identity)) && taken_.insert(identity).second;
}

SearchWithinList::SearchWithinList() : listed_(ListedRecords()) { Groups().search_within = &listed_; }
SearchWithinList::~SearchWithinList() { Groups().search_within = nullptr; }

}  // namespace records
