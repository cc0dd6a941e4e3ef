// The modules of a data instance: their records, their order, and the reading of a program's list from the
// repository.
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "modules/loading/module.h"
#include "resources/messages.h"
#include "siblings/ole.h"
#include "siblings/scripts.h"
#include "zqkrnl/act.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vltblob.h"

namespace {

using siblings::DbText;

constexpr uint32_t kBadListKind = ModulePlace(0), kBadType = ModulePlace(1), kBadAttributes = ModulePlace(2),
                   kNotDefined = ModulePlace(3), kNotBound = ModulePlace(4), kNotExecuted = ModulePlace(5),
                   kNotClosed = ModulePlace(6);

struct ModuleList {
  ModuleList() { ListInitHeaderV(&list, offsetof(_ModuleS, next), offsetof(_ModuleS, previous), nullptr); }
  _ListHeaderS list;
  uint32_t next_id = 0;
};

InstanceTable<ModuleList> lists;
_WrpClassS module_wrappers;

_ModuleS* Live(_ModuleS* module) { return LiveOrNull<_ModuleS>(module); }

template <class Test>
_ModuleS* FirstThat(Test test) {
  _ModuleS* module = ModFindNextModuleH(nullptr);
  while (module && !test(*module)) module = module->next;
  return module;
}

uint32_t CountWith(bool _ModuleS::*flag) {
  uint32_t count = 0;
  for (const _ModuleS* module = ModFindNextModuleH(nullptr); module; module = module->next)
    count += module->*flag;
  return count;
}

template <class Value>
ResultCode Set(_ModuleS* module, Value _ModuleS::*member, Value value) {
  if (!Live(module)) return kBadHandle;
  module->*member = value;
  return kSuccess;
}

void InitLists(_ModuleS& module) {
  AttrInitListV(&module.attributes);
  for (uint32_t bank = 0; bank < kBankCount; ++bank) {
    for (ModuleAtoms& atoms : module.atoms[bank]) AtomInitModListV(&atoms.list);
    VltBlobInitModListV(&module.blobs[bank]);
    ActInitModListV(&module.actions[bank]);
  }
  MenuInitModItemListV(&module.menu_items);
  FldInitModFldListV(&module.fields);
  CtlInitModCtlListV(&module.controls);
  siblings::VarModInitVarListV(&module.variables);
  siblings::OleModInitTypeInfoNameListV(&module.type_names);
}

void Link(_ListHeaderS& list, _ModuleS* module) {
  if (_ModuleS* private_module = ModFindPrivateModuleH()) {
    ListInsItemAtPosV(&list, private_module, module);
  } else {
    ListAppendItemV(&list, module);
  }
  uint32_t place = 0;
  for (module = static_cast<_ModuleS*>(list.head); module; module = module->next) module->place = place++;
}

// ---- From the repository

constexpr char16_t kListedModulesQuery[] =
    u"SELECT INCSYSTNAME,INCSECTFULLPATH,INCMODNAME,MODTYPE,LASTMODIFDATE,SEQNO,ATTRSVAL,MODNAMECASE FROM "
    u"SYSTMODULELST A,SYSTMODULE B WHERE A.INCSYSTNAME=B.APPSYSTNAME AND A.INCMODNAME=B.MODNAME AND "
    u"A.APPSYSTNAME=:SYSNAME AND A.MODNAME=:PRGNAME ORDER BY SEQNO";

// This finds the program's own module, those of all sections and the common ones.
constexpr char16_t kImpliedModulesQuery[] =
    u"SELECT APPSYSTNAME,SECTFULLPATH,MODNAME,MODTYPE,LASTMODIFDATE,0,ATTRSVAL,MODNAMECASE FROM SYSTMODULE "
    u"WHERE (APPSYSTNAME=:SYSNAME AND MODNAME=:PRGNAME) OR (APPSYSTNAME=:SYSNAME AND MODTYPE=1) OR MODTYPE = "
    u"0 ORDER BY MODTYPE,MODNAME";

struct ModuleRow {
  DbText<kMostModuleName> system, name, name_as_written;
  DbText<kMostSectionPath> section;
  DbNumber<12> type, sequence;
  _DatePacketS changed;
  DbText<255> attributes;
};

struct LoadingProgram {
  LoadingProgram(const char16_t* its_system, const char16_t* its_name, const char16_t* its_section)
      : section(TextOrEmpty(its_section)) {
    system.Set(its_system);
    name.Set(its_name);
  }
  KeyText<kMostModuleName> system, name;
  std::u16string_view section;
};

ResultCode AddModule(ModuleRow& row, const LoadingProgram& program, bool is_listed) {
  KeyText<kMostModuleName> system, name;
  KeyText<kMostSectionPath> section;
  system.Set(row.system.Cut());
  name.Set(row.name.Cut());
  section.Set(row.section.Cut());
  uint32_t type = row.type.Value();
  if (type > kModulePrivate) {
    ReportAndBreak(kBadType, u"Type=%i", {type});
    type = kModuleIncluded;
  }
  const bool is_own = std::u16string_view(name.text) == program.name.text &&
                      std::u16string_view(system.text) == program.system.text;
  if (!is_listed && !is_own && !LiesInSection(program.section, section.text)) return kSuccess;

  const char16_t* shown_name = row.name_as_written.IsBlank() ? name.text : row.name_as_written.Cut();
  // A module that comes with its section, but is also in the program's list, has its place by that list:
  // later modules win. The kernel's own stays in front: it has the SQL by which the others are read.
  if (_ModuleS* known = ModFindModuleH(system.text, shown_name)) {
    if (IsKernelModule(*known)) return kSuccess;
    ListRemoveItemV(&lists.Current()->list, known);
    Link(lists.Current()->list, known);
    return kSuccess;
  }
  _ModuleS* module =
      ModCreateModuleH(system.text, section.text, shown_name, type, &row.changed, kNewModuleId, nullptr);
  if (!module) return kAlreadyShown;
  Expect(AttrParseListF(&module->attributes, row.attributes.Cut()), kBadAttributes);
  return kSuccess;
}

ResultCode DefineColumns(RepositoryQuery& query, ModuleRow& row) {
  ResultCode result = query.DefineAll(row.system, row.section, row.name, row.type);
  if (!result) result = DbDefineF(query, 5, &row.changed, sizeof row.changed, nullptr, kFldDateTime, nullptr);
  if (!result) result = query.Define(6, row.sequence, kFldNumber);
  if (!result) result = query.Define(7, row.attributes);
  return result ? result : query.Define(8, row.name_as_written);
}

ResultCode AddModules(const char16_t* text, const LoadingProgram& program, bool are_listed) {
  ModuleRow row;
  RepositoryQuery query(kNotClosed);
  if (query.Open(text) != kSuccess) {
    ShowMessage(kMessageNoRepository, {});
    SafeEmergencyExitV(0);
    return kSqlParseError;
  }
  if (ResultCode result = query.Check(DefineColumns(query, row), OnFailure::kShow, kNotDefined))
    return result;
  const ResultCode bound =
      query.BindAll({{u":SYSNAME", program.system.text}, {u":PRGNAME", program.name.text}});
  if (ResultCode result = query.Check(bound, OnFailure::kShow, kNotBound)) return result;
  if (ResultCode result = query.Execute(kNotExecuted)) return result;
  return query.ForEachRow(OnFailure::kSayNothing, 0, [&] { return AddModule(row, program, are_listed); });
}

}  // namespace

ResultCode ModDefInitTaskF(uint32_t instance) { return lists.Make(instance); }

void ModDefCleanUpTaskV() {
  for (_ModuleS* module = ModFindNextModuleH(nullptr); module; module = module->next) {
    WrpDetachFromWrapperV(&module_wrappers, module->wrappers);
    AttrDelAllAttrV(&module->attributes);
  }
}

bool IsKernelModule(const _ModuleS& module) {
  return platform::EqualNoCase(module.system, kKernelSystemName) &&
         platform::EqualNoCase(module.name, kKernelModuleName);
}

std::u16string LocalFileName(const char16_t* system, const char16_t* name) {
  constexpr size_t kMostFolderName = 15;
  const std::u16string_view cut_off = NameOf(system, kMostModuleName);
  std::u16string file_name(NameOf(name));
  if (cut_off.size() > kMostFolderName) file_name.append(u".").append(cut_off.substr(kMostFolderName));
  return file_name;
}

bool LiesInSection(std::u16string_view program_section, std::u16string_view module_section) {
  const auto bare = [](std::u16string_view path) {
    path = TrimRight(path);
    while (path.ends_with(u'\\')) path.remove_suffix(1);
    while (path.starts_with(u'\\')) path.remove_prefix(1);
    return path;
  };
  const std::u16string_view inner = bare(program_section), outer = bare(module_section);
  return outer.empty() || (platform::EqualNoCase(inner.substr(0, outer.size()), outer) &&
                           (inner.size() == outer.size() || inner[outer.size()] == u'\\'));
}

// ---- The list

_ModuleS* ModCreateModuleH(const char16_t* system, const char16_t* section, const char16_t* name,
                           uint32_t type, const _DatePacketS* changed, uint32_t unique_id, void* memory) {
  ModuleList* modules = lists.Current();
  if (!modules) return nullptr;
  if (!memory) memory = MemAllocP(sizeof(_ModuleS));
  if (!memory) {
    ErrDispOOMV();
    return nullptr;
  }
  auto* module = new (memory) _ModuleS{};
  module->tag = _ModuleS::kTag;
  CopyCut(module->system, NameOf(system, kMostModuleName));
  CopyCut(module->section, NameOf(section, kMostSectionPath));
  CopyCut(module->name, NameOf(name, kMostModuleName));
  CopyCut(module->full_name, std::u16string(module->system) + u'.' + module->name);
  module->type = type;
  if (changed) module->changed = *changed;
  module->unique_id = unique_id == kNewModuleId ? modules->next_id : unique_id;
  modules->next_id = std::max(modules->next_id, module->unique_id + 1);
  InitLists(*module);
  Link(modules->list, module);
  return module;
}

ResultCode ModLoadModuleListF(const char16_t* system, const char16_t* section, const char16_t* program) {
  const LoadingProgram loading(system, program, section);
  const ResultCode implied = AddModules(kImpliedModulesQuery, loading, false);
  const ResultCode listed = AddModules(kListedModulesQuery, loading, true);
  return implied ? implied : listed;
}

bool ModIsHndValidB(const void* module) { return HasTag(module, &_ModuleS::tag, _ModuleS::kTag); }

_ModuleS* ModFindModuleH(const char16_t* system, const char16_t* name) {
  if (!system || !name) return nullptr;
  return FirstThat([&](const _ModuleS& module) {
    return platform::EqualNoCase(module.name, NameOf(name, kMostModuleName)) &&
           platform::EqualNoCase(module.system, NameOf(system, kMostModuleName));
  });
}

_ModuleS* ModFindModuleByIdH(uint32_t unique_id) {
  return FirstThat([&](const _ModuleS& module) { return module.unique_id == unique_id; });
}

_ModuleS* ModFindNextModuleH(_ModuleS* module) {
  if (module) return Live(module) ? module->next : nullptr;
  return lists.Current() ? static_cast<_ModuleS*>(lists.Current()->list.head) : nullptr;
}

_ModuleS* ModFindPreviousModuleH(_ModuleS* module) {
  if (module) return Live(module) ? module->previous : nullptr;
  return lists.Current() ? static_cast<_ModuleS*>(lists.Current()->list.tail) : nullptr;
}

_ModuleS* ModFindPrivateModuleH() {
  const auto is_private = [](const _ModuleS& module) { return module.type == kModulePrivate; };
  _ModuleS* last = ModFindPreviousModuleH(nullptr);
  return last && is_private(*last) ? last : FirstThat(is_private);
}

bool ModIsModuleAfterB(_ModuleS* module, _ModuleS* other) {
  return Live(module) && Live(other) && module->place > other->place;
}

uint32_t ModGetNbOfModU() { return lists.Current() ? lists.Current()->list.count : 0; }
uint32_t ModGetNbOfModCheckedOutU() { return CountWith(&_ModuleS::checked_out); }
uint32_t ModGetNbOfModUnderVcsCtrlU() { return CountWith(&_ModuleS::under_version_control); }

// ---- One module

const char16_t* ModGetSysNamePsz(_ModuleS* module) { return Live(module) ? module->system : nullptr; }
const char16_t* ModGetNamePsz(_ModuleS* module) { return Live(module) ? module->name : nullptr; }
const char16_t* ModGetFullNamePsz(_ModuleS* module) { return Live(module) ? module->full_name : nullptr; }
const char16_t* ModGetSectFullPathPsz(_ModuleS* module) { return Live(module) ? module->section : nullptr; }
const _DatePacketS* ModGetTimeStampPt(_ModuleS* module) { return Live(module) ? &module->changed : nullptr; }
uint32_t ModGetTypeE(_ModuleS* module) { return Live(module) ? module->type : kModuleTypeUnknown; }
uint32_t ModGetUniqueIdU(_ModuleS* module) { return Live(module) ? module->unique_id : 0; }
uint32_t ModGetUserFlagU(_ModuleS* module) { return Live(module) ? module->user_flags : 0; }
bool ModGetCheckOutFlagB(_ModuleS* module) { return Live(module) && module->checked_out; }
bool ModGetVcsCtrlFlagB(_ModuleS* module) { return Live(module) && module->under_version_control; }
uint32_t ModGetVcsVersionNoU(_ModuleS* module) { return Live(module) ? module->version : UINT32_MAX; }

ResultCode ModSetUserFlagF(_ModuleS* module, uint32_t flags) {
  return Set(module, &_ModuleS::user_flags, flags);
}
ResultCode ModSetCheckOutFlagF(_ModuleS* module, bool checked_out) {
  return Set(module, &_ModuleS::checked_out, checked_out);
}
ResultCode ModSetVcsVersionNoF(_ModuleS* module, uint32_t version) {
  return Set(module, &_ModuleS::version, version);
}

_ListHeaderS* ModGetAttrListP(_ModuleS* module) { return Live(module) ? &module->attributes : nullptr; }

_ListHeaderS* ModGetListHeaderPt(_ModuleS* module, uint32_t kind) {
  if (!Live(module)) return nullptr;
  _ListHeaderS* const by_kind[] = {&module->menu_items, nullptr,           nullptr,
                                   &module->fields,     &module->controls, &module->variables,
                                   &module->type_names};
  if (kind < std::size(by_kind)) return by_kind[kind];
  ReportAndBreak(kBadListKind, u"Bad type %d", {kind});
  return nullptr;
}

_ListHeaderS* ModGetActionListPt(_ModuleS* module, uint32_t bank) {
  return Live(module) && bank < kBankCount ? &module->actions[bank] : nullptr;
}

_ListHeaderS* ModGetAtomListPt(_ModuleS* module, uint32_t bank, uint32_t type) {
  return Live(module) && bank < kBankCount && type < kAtomTypeCount ? module->atoms[bank][type].InOrder()
                                                                    : nullptr;
}

_ListHeaderS* ModGetVltBlobListPt(_ModuleS* module, uint32_t bank) {
  return Live(module) && bank < kBankCount ? &module->blobs[bank] : nullptr;
}

void ModRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&module_wrappers, kind, create, detach, add_reference, release);
}

void* ModGetWrapperObjP(_ModuleS* module, uint32_t kind) {
  return Live(module) ? WrpGetWrapperObjP(module, &module_wrappers, kind, module->wrappers) : nullptr;
}
