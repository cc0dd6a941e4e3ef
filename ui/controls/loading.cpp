// Definitions of controls from the repository, and in a module's local file. The section there:
//
//   for each:   u32 marker | Head | u32 count, text | group name | field name          then: u32 0
#include <deque>

#include "environment/files/checked_reader.h"
#include "environment/windows/wait_cursor.h"
#include "fields/loading/repository_query.h"
#include "siblings/scripts.h"
#include "ui/controls/control.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;
using siblings::DbText;

namespace {

// Brings the definitions of a module's controls in from two sources, the APPCTL table and a
// section of the module's local file, and writes them out to that file. From the table, the rows
// are first collected, then sorted, and then turned into drafts and attached one by one. From the
// file, a record becomes a definition as soon as it is read, so the order is the one in which the
// writer walked the module. The same table also tells whether a component's class is still in use
// before it is removed from a module.
constexpr uint32_t kNotClosed = Place(Module::CTLINST, 0), kNotExecuted = Place(Module::CTLINST, 1),
                   kNotFetched = Place(Module::CTLINST, 2), kClassNotRewritten = Place(Module::CTLINST, 3),
                   kNotRead = Place(Module::CTLINST, 4), kFieldMissing = Place(Module::CTLINST, 5),
                   kNameNotWritten = Place(Module::CTLINST, 6), kUsesNotCounted = Place(Module::CTLINST, 7);
// WriteRecord cuts a text at kMostText characters and ReadRecord caps the count at the same
// number, so both depend on it. The marker must not be 0, because 0 ends the section.
constexpr uint32_t kMostText = 240, kRecordMarker = 199;

struct Row {
  using Number = DbNumber<12>;

  DbText<kMostName> group, field, name;
  Number id, type, style;
  DbText<kMostClassName> class_name;
  DbText<kMostText> text;
  Number replaces_field, tab_index, x, y, width, height, font_size, font_style, text_color;
  DbText<32> face;
  Number background_color, accelerator, unique_index;

  // Binds by position: the arguments must stand in the order of the columns in the SELECT of
  // FetchRows, so CTLCLASS, the sixth column, lands in style.
  ResultCode DefineIn(RepositoryQuery& query) {
    return query.DefineAll(group, field, name, id, type, style, class_name, text, replaces_field, tab_index,
                           x, y, width, height, font_size, font_style, text_color, face, background_color,
                           accelerator, unique_index);
  }
  // Returns what the rows are sorted by. The database gives them in any order, and the order in which
  // controls are made decides between equal ones.
  auto Order() const {
    // Compared from left to right: a row with unique index 3 comes before one with 5 whatever
    // their groups, and two rows with 3 are told apart by group, then name, then id. y stands
    // before x, so rows equal up to there go from top to bottom first.
    return std::tuple(unique_index.Value(), group.Trimmed(), name.Trimmed(), id.Value(), y.Value(), x.Value(),
                      text.Stored());
  }
};

ResultCode FetchRows(_ModuleS* module, uint32_t language, std::deque<Row>& rows) {
  KeyText<kMostModuleName> system, name;
  system.Set(ModGetSysNamePsz(module));
  name.Set(ModGetNamePsz(module));
  const NumberText language_text(language);
  Row row;
  RepositoryQuery query(kNotClosed);
  if (query.Open(
          u"SELECT  GRPNAME, QUNAME, CTLNAME,CTLID,CTLTYPE,CTLCLASS,CTLCLASSNAME,CTLTEXT,CTLREPLACEFLD,"
          u"CTLINDEX, CTLPOSX,CTLPOSY,CTLEXTX,CTLEXTY,CTLFONTHEIGHT,CTLFONTSTYLE,CTLFONTCOLOR,"
          u"CTLFONTNAME,CTLBACKCOLOR,CTLACCKEY,CTLUNIQUEID FROM APPCTL WHERE APPSYSTNAME = :APPSYSTNAME "
          u"AND MODNAME = :MODNAME AND LANGUE = :LANGUE"))
    return kSqlParseError;
  ResultCode result = query.BindAll({{u":APPSYSTNAME", system.text},
                                     {u":MODNAME", name.text},
                                     {u":LANGUE", language_text.text, kFldNumber}});
  if (result == kSuccess) result = row.DefineIn(query);
  if (result == kSuccess) result = query.Execute(kNotExecuted);
  if (result != kSuccess) return result;
  // The query fills the same bound row each time, so it is copied before the next fetch. Rows that
  // arrived before a failure stay in the deque although the failure is returned.
  return query.ForEachRow(OnFailure::kShow, kNotFetched, [&] {
    rows.push_back(row);
    return kSuccess;
  });
}

// Writes a class id in one form, so that it compares equal wherever it stands.
void RewriteClassId(Draft& draft) {
  // Goes from text to the binary id and back. A class name that cannot be read as an id is left as
  // it is.
  siblings::ClassId id;
  if (siblings::VarCnvStrToGuidF(draft.class_name, &id) == kSuccess)
    Expect(siblings::VarCnvGuidToStrBufF(&id, draft.class_name, kMostClassName, 1), kClassNotRewritten);
}

Draft DraftOf(Row& row, _ModuleS* module) {
  Draft draft;
  draft.module = module;
  draft.field = row.field.IsBlank() ? nullptr : FldGrpFindFldH(row.group.Cut(), row.field.Cut());
  draft.id = row.id.Value();
  draft.unique_index = row.unique_index.Value();
  draft.type = row.type.Value();
  draft.replaces_field = row.replaces_field.Value();
  draft.stored_style = row.style.Value();
  draft.tab_index = row.tab_index.Value();
  draft.accelerator = row.accelerator.Value();
  draft.x = static_cast<int32_t>(row.x.Value());
  draft.y = static_cast<int32_t>(row.y.Value());
  draft.width = static_cast<int32_t>(row.width.Value());
  draft.height = static_cast<int32_t>(row.height.Value());
  draft.text = row.text.Stored().substr(0, kMostText);
  CopyCut(draft.name, row.name.Trimmed());
  CopyCut(draft.class_name, row.class_name.Trimmed());
  // Has to follow the two assignments it depends on, those of the type and of the class name.
  if (draft.type == kCtlHosted) RewriteClassId(draft);
  // With size 0 the draft keeps the font it was constructed with, and the stored style and face
  // are ignored.
  if (const uint32_t size = row.font_size.Value()) {
    draft.font = {static_cast<int32_t>(size), row.font_style.Value(), {}, 0};
    CopyCut(draft.font.face, row.face.Trimmed());
  }
  draft.colors = {0, row.text_color.Value(), row.background_color.Value()};
  // The flags record whether a colour was stored at all, which the value cannot show, since 0 is a
  // colour too, black.
  if (!row.text_color.IsBlank()) draft.colors.flags |= kCtlTextColorSet;
  if (!row.background_color.IsBlank()) draft.colors.flags |= kCtlBackgroundColorSet;
  return draft;
}

// Reads a definition and makes it. A failure to read is left in the reader.
ResultCode ReadRecord(CheckedReader& reader, _ModuleS* module) {
  char16_t text[kMostText + 1], group_name[kMostName + 1], field_name[kMostName + 1];
  Draft draft;
  reader.Block(static_cast<Head*>(&draft), sizeof(Head));
  draft.module = module;
  // Capping the count keeps the read inside the buffer; WriteRecord itself writes no more than
  // this.
  draft.text = reader.Characters(std::min(reader.Number<uint32_t>(), kMostText), text);
  reader.WholeText<uint16_t>(group_name);
  const bool has_field = !TrimRight(reader.WholeText<uint16_t>(field_name)).empty();
  // Stops before the group is looked up, so that a record cut short adds neither a group nor a
  // definition to the module.
  if (!reader) return kSuccess;

  draft.group = FindOrAddGroup(module, group_name);
  if (!draft.group) return kOutOfMemory;
  draft.field = has_field ? draft.group->FindFldH(field_name) : nullptr;
  // A field that the group does not have is reported, and the definition is then made without a
  // field.
  if (has_field && !draft.field)
    ReportAndBreak(kFieldMissing, u"CtlId=%i  Field='%s'", {draft.id, +field_name});
  _CtlS* control;
  return MakeDefinition(draft, &control) == kSuccess ? kSuccess : kOutOfMemory;
}

// Writes the parts in the order in which ReadRecord takes them; a change to one needs the same
// change in the other.
ResultCode WriteRecord(const _CtlS& control, _BufFileS* file) {
  // Stops at 240 even if no terminator has come by then. The terminator is not written, as the
  // count goes ahead of the text.
  const auto length = static_cast<uint32_t>(wcsnlen(control.text, kMostText));
  ResultCode result = FileWriteNByteF(file, &kRecordMarker, sizeof kRecordMarker);
  result |= FileWriteNByteF(file, static_cast<const Head*>(&control), sizeof(Head));
  result |= FileWriteNByteF(file, &length, sizeof length);
  if (length > 0) result |= FileWriteNByteF(file, control.text, length * sizeof(char16_t));
  if (result != kSuccess) return result;
  // These two calls return nothing, so whether they worked is asked of the file afterwards.
  FileWriteStrV(file, control.group->GetNamePsz(), kNameNotWritten);
  FileWriteStrV(file, control.field_name, kNameNotWritten);
  return WritingResult(file);
}

ResultCode CountUses(const char16_t* system_name, const char16_t* section, const char16_t* module_name,
                     const char16_t* class_id, uint32_t& count) {
  KeyText<kMostModuleName> system, name;
  system.Set(system_name);
  name.Set(module_name);
  DbNumber<12> found;
  RepositoryQuery query(kNotClosed);
  ResultCode result = query.Open(
      u"SELECT COUNT(*) FROM APPCTL WHERE APPSYSTNAME  = :1 AND   SECTFULLPATH = :2 AND   MODNAME      = :3 "
      u"AND   CTLCLASSNAME = :4 ");
  if (result == kSuccess)
    result = query.BindAll(
        {{u":1", system.text}, {u":2", section ? section : u""}, {u":3", name.text}, {u":4", class_id}});
  if (result == kSuccess) result = query.DefineAll(found);
  if (result == kSuccess) result = DbExecF(query);
  if (result == kSuccess) result = DbFetchF(query);
  // Set after a failure as well, when it means nothing; the caller must look at the result first.
  count = found.Value();
  return result;
}

}  // namespace

ResultCode CtlReadAllCtlOfModFromDbF(_ModuleS* module, uint32_t language) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  const WaitCursor waiting;
  std::deque<Row> rows;
  const ResultCode fetched = FetchRows(module, language, rows);

  // Pairs each sort key with a pointer to its row, so that sorting moves the pairs and leaves the
  // rows where they are.
  std::vector<std::pair<decltype(rows[0].Order()), Row*>> in_order;
  for (Row& row : rows) in_order.emplace_back(row.Order(), &row);
  std::ranges::stable_sort(
      in_order, {}, [](const auto& entry) -> auto& { return entry.first; });
  for (const auto& [order, row] : in_order) {
    _CtlS* control;
    // Only a lack of memory ends the loop. A row that fails for another reason is passed over, and
    // those after it are still made.
    if (AttachDefinition(DraftOf(*row, module), row->group.Cut(), &control) == kOutOfMemory)
      return kOutOfMemory;
  }
  // If the fetch broke off, the rows it did deliver have been made by now, and the caller still
  // gets the failure.
  return fetched;
}

ResultCode CtlReadAllCtlFromFileF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file);
  while (reader.Marker<uint32_t>()) {
    // ReadRecord returns an error only for a lack of memory; errors in reading come out of Finish
    // below.
    if (ResultCode result = ReadRecord(reader, module)) return result;
  }
  return reader.Finish(kNotRead);
}

ResultCode CtlWriteAllCtlToFileF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  ResultCode result = kSuccess;
  for (_CtlS* control = CtlModGetFirstCtlH(module); control && !result; control = CtlModGetNextCtlH(control))
    result = WriteRecord(*control, file);
  // Stands where the marker of a next record would, and so ends the reader's loop. A module
  // without controls gets just this number.
  constexpr uint32_t kEnd = 0;
  return result | FileWriteNByteF(file, &kEnd, sizeof kEnd);
}

bool CtlModOnInsertComponentB(uint32_t inserts, const void* class_id, uint32_t checks, _ModuleS* module,
                              const char16_t* system, const char16_t* section, const char16_t* name) {
  constexpr uint32_t kTextComponentInUse = 2167;
  // Only a removal for which checks are asked can be refused; anything else passes without a
  // query.
  if (inserts || !checks || !class_id) return true;
  char16_t id[kMostClassName + 1] = {};
  siblings::VarCnvGuidToStrBufF(static_cast<const siblings::ClassId*>(class_id), id, kMostClassName, 0);
  // Without a system name all three names are taken from the module, and a section or name passed
  // in is replaced.
  if (!system) {
    system = ModGetSysNamePsz(module);
    section = ModGetSectFullPathPsz(module);
    name = ModGetNamePsz(module);
  }
  uint32_t uses = 0;
  // A failed count does not block the removal; only a count above 0 does.
  if (!Expect(CountUses(system, section, name, id, uses), kUsesNotCounted) || uses == 0) return true;
  char16_t text[256] = {};
  WutGetTxtFromInstResF(nullptr, kTextComponentInUse, text, std::size(text) - 1);
  // The text goes in as an argument and not as the format, so a percent sign in it is shown as it
  // stands.
  ErrDispVAErrV(u"%s", nullptr, kIconExclamation, text);
  return false;
}
