// Loads groups from the repository, writes and reads them in local files, and copies them. In a file, where a
// text is a u16 count and its characters, they have this form:
//
//   for each group:   u8 1 | name | class name | primary table | attribute list | spicing
//   then              u8 0
#include "environment/files/checked_reader.h"
#include "fields/definitions/group.h"
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "platform/code_page.h"
#include "platform/host_library.h"
#include "resources/messages.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mod.h"

namespace {

using siblings::DbText;

// The longest class name that LoadGrpFromUVltF has room for, not counting the terminating zero.
constexpr uint32_t kMostStoredClassName = 1024;
constexpr uint32_t kNotBound = Place(Module::KXGrp, 60), kNotDefined = Place(Module::KXGrp, 61),
                   kNotExecuted = Place(Module::KXGrp, 62), kNotFetched = Place(Module::KXGrp, 63),
                   kNotClosed = Place(Module::KXGrp, 64), kBadAttributes = Place(Module::KXGrp, 65),
                   kBadSpicing = Place(Module::KXGrp, 66), kNotRead = Place(Module::KXGrp, 67),
                   kNotWritten = Place(Module::KXGrp, 68), kAttributesNotCopied = Place(Module::KXGrp, 69),
                   kFieldNotCopied = Place(Module::KXGrp, 70), kSpicingNotCopied = Place(Module::KXGrp, 71);

// DefineAll in ReadGrpFromVltF relies on this order of columns. A column added or moved here must
// be added or moved there too, or its text lands in the wrong member of GroupRow.
constexpr char16_t kGroupQuery[] =
    u"SELECT GRPNAME,TABLENAME,ATTRSVAL,GRPNAMECASE,CLASSNAME,DMLCMD FROM MODGRP WHERE "
    u"APPSYSTNAME=:APPSYSTNAME "
    u"AND MODNAME=:MODNAME ORDER BY GRPNAME";

// Holds one fetched row. The next fetch overwrites it, so AddGroup must be done with it by then.
// The spicing alone takes about 64 KB, too much for a stack.
struct GroupRow {
  DbText<30> name, table, name_as_written;
  DbText<255> attributes;
  DbText<80> class_name;
  DbText<32766> spicing;
};

// Returns kAlreadyShown when the name is taken, and kOutOfMemory without memory.
ResultCode AddGroup(_ModuleS* module, const char16_t* name, const char16_t* table, bool resolve,
                    KXGrp*& group) {
  group = KXGrp::AddGrpPo(module, name, table, resolve);
  if (group) return kSuccess;
  // AddGrpPo gives null for a taken name and for lack of memory alike. If a group of this name is
  // found, the name was the reason, and the message tells where both belong.
  const KXGrp* other = KXGrp::FindGrpPo(name);
  if (!other) return kOutOfMemory;
  ShowMessage(kMessageGroupDefinedTwice,
              {name, ModGetSysNamePsz(other->GetModH()), ModGetNamePsz(other->GetModH()),
               ModGetSysNamePsz(module), ModGetNamePsz(module)});
  return kAlreadyShown;
}

// A code other than kSuccess ends the load in ReadGrpFromVltF. So bad attributes or bad spicing
// are handed to Expect and the groups after this one still load, while a taken name, lack of
// memory or a missing library stops everything.
ResultCode AddGroup(_ModuleS* module, GroupRow& row) {
  KXGrp* group;
  const char16_t* name = (row.name_as_written.IsBlank() ? row.name : row.name_as_written).Cut();
  if (ResultCode result = AddGroup(module, name, row.table.Cut(), true, group)) return result;
  group->SetClassNameV(row.class_name.Cut());
  Expect(AttrParseListF(group->GetAttrListP(), row.attributes.Cut()), kBadAttributes);
  // The group may be gone once its attributes are parsed. Its row is then passed over, and the
  // load goes on.
  if (!KXGrp::IsGrpValidB(group)) return kSuccess;
  const ResultCode result =
      group->ParseSQLSpicingXmlF(ModGetSysNamePsz(module), row.spicing.Cut(), false, false);
  if (result == kNotSupported) {  // without its joins the program would show, and save, half of its records
    ShowMessage(kMessageNoLibrary, {platform::Utf16(platform::HostLibrary::FileOf("xml2")).c_str()});
    return kAlreadyShown;
  }
  // The group stays without its full spicing. Fail makes AllowsCopyOf refuse, so that this gap
  // does not get into a local copy.
  if (!Expect(result, kBadSpicing)) WholeLoad::Fail();
  return kSuccess;
}

}  // namespace

ResultCode KXGrp::ReadGrpFromVltF(_ModuleS* module, uint32_t) {
  if (!ModGetNamePsz(module)) return kBadHandle;
  // With nothrow a failed allocation gives null, and so a code for the caller instead of an
  // exception.
  const std::unique_ptr<GroupRow> row(new (std::nothrow) GroupRow);
  if (!row) return kOutOfMemory;
  // These buffers and the row are declared before the query, so they are destroyed after it: the
  // cursor closes while its inputs and outputs still exist.
  KeyText<kMostModuleName> system, name;
  system.Set(ModGetSysNamePsz(module));
  name.Set(ModGetNamePsz(module));

  RepositoryQuery query(kNotClosed);
  if (ResultCode result = query.Open(kGroupQuery)) return result;
  // The bitwise or makes both calls, and is zero only when both succeed.
  ResultCode result = query.Bind(u":APPSYSTNAME", system.text) | query.Bind(u":MODNAME", name.text);
  if (!Expect(result, kNotBound)) return result;
  result = query.DefineAll(row->name, row->table, row->attributes, row->name_as_written, row->class_name,
                           row->spicing);
  if (!Expect(result, kNotDefined)) return result;
  if ((result = query.Execute(kNotExecuted))) return result;

  while ((result = DbFetchF(query)) == kSuccess) {
    // Returns past the report below, because a failure of AddGroup is not one of the database.
    // Groups added from earlier rows stay.
    if ((result = AddGroup(module, *row))) return result;
  }
  // Running out of rows is the normal end, also for a module without groups.
  if (result == kNotFound) return kSuccess;
  if (result != kAlreadyShown) DbReportV(query, result, kNotFetched);
  return result;
}

// The order of writing is the file's format, and LoadGrpFromUVltF reads in the same order, so the
// two must change together. A module without groups writes a single 0.
ResultCode KXGrp::SaveGrpToUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  const auto write_marker = [&](uint8_t marker) { return FileWriteNByteF(file, &marker, sizeof marker); };
  for (const KXGrp* group = ModGetFirstGrpPo(module); group; group = ModGetNextGrpPo(group)) {
    if (ResultCode result = write_marker(1)) return result;
    for (const char16_t* text : {+group->name_, +group->class_name_, +group->primary_table_}) {
      FileWriteStrV(file, text, kNotWritten);
      // FileWriteStrV hands back no result, so the file is asked after each text.
      if (ResultCode result = WritingResult(file)) return result;
    }
    if (ResultCode result = AttrSaveListToUVltF(file, &group->attributes_)) return result;
    group->SaveSqlSpicingInfoToUVltv(file);
  }
  return write_marker(0);
}

ResultCode KXGrp::LoadGrpFromUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file);
  while (reader.Marker<uint8_t>()) {
    char16_t name[kMostFieldName + 1], class_name[kMostStoredClassName + 1], table[kMostFieldName + 1];
    reader.Name(name), reader.Name(class_name), reader.Name(table);
    // After a failed read the three texts cannot be relied on, so no group is made of them. Finish
    // then gives the result.
    if (!reader) break;
    KXGrp* group;
    if (ResultCode result = AddGroup(module, name, table, false, group)) {
      // AddGroup has already shown a message for a taken name. Lack of memory has had none yet.
      if (result == kOutOfMemory) ErrDispOOMV();
      return result;
    }
    group->SetClassNameV(class_name);
    // The attributes and the spicing are read from the file directly, not through the reader. The
    // next marker is found only if both take exactly what SaveGrpToUVltF wrote for them.
    if (ResultCode result = AttrLoadListFromUVltF(file, &group->attributes_)) return result;
    // The spicing of this group still stands unread in the file, so the load cannot pass on to the
    // next group as the one from the repository does.
    if (!IsGrpValidB(group)) return kBadHandle;
    if (ResultCode result = group->ReadSqlSpicingInfoFromUVltf(file)) return result;
  }
  return reader.Finish(kNotRead);
}

void KXGrp::ResolveTblInfoV(bool from_repository) {
  for (KXGrp* group = GetNextGrpPo(nullptr); group; group = GetNextGrpPo(group)) {
    group->AttachTableInfo(from_repository);
    if (IsGrpValidB(group)) group->ResolveJoinTblInfov(ModGetSysNamePsz(group->module_), false, false);
  }
}

KXGrp* KXGrp::Clone(const char16_t* name, const char16_t* primary_table, bool resolve) {
  KXGrp* copy = AddGrpPo(module_, name, primary_table, resolve);
  // Asked again after the steps that leave this method, since either group may be gone when they
  // return, and its members must not be touched then.
  const auto both_live = [&, original = this] { return IsGrpValidB(original) && IsGrpValidB(copy); };
  if (!both_live()) return nullptr;

  char16_t own_table[kMostFieldName + 1];
  CopyCut(own_table, NameOf(GetPrimTablePsz()));
  // Without a given table the copy keeps the original's. The name has to be final before
  // AttachTableInfo and before the fields are copied, as both come after it and the fields take it
  // over.
  CopyCut(copy->primary_table_, NameOf(NameOf(primary_table).empty() ? own_table : primary_table));
  copy->AttachTableInfo(resolve);
  if (!both_live()) return nullptr;
  copy->SetClassNameV(class_name_);
  Expect(AttrCloneAttrListF(&attributes_, &copy->attributes_), kAttributesNotCopied);
  if (!both_live()) return nullptr;

  WalkFields(*this, 0, [&](_FldS& field) -> ResultCode {
    // Fields of the original's primary table move to the copy's; others keep their table. When a
    // group on ORDERS is copied to OLDORDERS, a field of ORDERS becomes one of OLDORDERS, and a
    // field of CUSTOMERS stays as it is.
    const char16_t* table =
        platform::EqualNoCase(field.table, own_table) ? copy->primary_table_ : field.table;
    _FldS* clone;
    Expect(FldCloneFldF(&field, copy, nullptr, table, nullptr, kAsInOriginal, kAsInOriginal, &clone),
           kFieldNotCopied);
    return both_live() ? kSuccess : kBadHandle;
  });
  if (both_live()) Expect(copy->CloneSqlSpicingInfof(spicing_), kSpicingNotCopied);
  return IsGrpValidB(copy) ? copy : nullptr;
}
