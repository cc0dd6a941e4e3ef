// Functions of rooms and neighbours that are not built yet, each with a harmless answer. Whoever builds one
// deletes it here. When the file is empty it goes.
#include "foundation/pending.h"

#include <list>

#include "foundation/instances/instance_table.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "siblings/forms.h"
#include "siblings/ole.h"
#include "siblings/tasks.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/card.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wrp.h"

PendingAnswers& Pending() {
  static auto* answers = new PendingAnswers;
  return *answers;
}

// ---- Initialisers, clean-ups and window classes

#define PENDING_START(name) \
  ResultCode name(uint32_t) { return kSuccess; }
#define PENDING_END(name) \
  void name(uint32_t) {}
#define PENDING_PLAIN_END(name) \
  void name() {}
#define PENDING_CLASSES(name) \
  void name(ModuleHandle) {}

PENDING_START(AtomInitTaskF)
PENDING_START(ModDefInitTaskF)
PENDING_START(ModHtmlInitTaskF)
PENDING_START(PersInitTaskF)
PENDING_START(VltBlobInitTaskF)
PENDING_START(CardHInitTaskF)
PENDING_START(CardPInitTaskF)
PENDING_START(CardVInitTaskF)
PENDING_START(MacComplInitTaskF)
PENDING_START(MacroDefInitTaskF)
PENDING_START(MacroDelInitTaskF)
PENDING_START(MacroIntInitTaskF)
PENDING_START(PrgCfgInitTaskF)
PENDING_START(PrgHFrmInitTaskF)
PENDING_START(PrgVFrmInitTaskF)
PENDING_START(SimpleMacroInitTaskF)
PENDING_START(CtlInitTaskF)
PENDING_START(PrtDlgInitTaskF)
PENDING_START(PrtDlgfInitTaskF)
PENDING_START(PrtStdImInitTaskF)
PENDING_START(PrtVppInitTaskF)
PENDING_START(SboxInitTaskF)

PENDING_PLAIN_END(CardCloseStdCursorsV)
PENDING_PLAIN_END(ModDefCleanUpTaskV)
PENDING_PLAIN_END(ModHtmlCleanUpTaskV)
PENDING_END(CtlCleanUpTaskV)
PENDING_END(PrtVppCleanUpTaskV)
PENDING_END(SboxCleanUpTaskV)

namespace siblings {

PENDING_CLASSES(FormRegisterFrameClassV)
PENDING_CLASSES(FormRegisterGridClassV)

}  // namespace siblings

// ---- The program

int32_t PrgChkExecRightF(uint32_t, const char16_t*, const char16_t*) { return 1; }

// ---- Atoms and wrappers

ResultCode AtomAddAtomF(_ModuleS*, const char16_t* name, uint32_t, const char16_t* text, uint32_t, uint32_t) {
  if (!name || !text) return kBadParameter;
  return Pending().atoms.emplace(name, text).second ? kSuccess : kAlreadyExists;
}

ResultCode AtomGetTxtF(const char16_t* name, uint32_t, const char16_t** text, uint32_t type) {
  if (type > 5) return kBadParameter;
  auto found = Pending().atoms.find(name);
  if (found == Pending().atoms.end()) return kNotFound;
  *text = found->second.c_str();
  return kSuccess;
}

ResultCode AtomGetSqlCmdF(const char16_t* name, const char16_t** text) {
  return AtomGetTxtF(name, 0, text, kAtomSqlCommand);
}

ResultCode AtomGetGTxtF(const char16_t* name, const char16_t** text) {
  return AtomGetTxtF(name, 0, text, kAtomGlobalText);
}

// ---- Modules: a name, a list of fields and one of components

struct _ModuleS {
  std::u16string system, name;
  _ListHeaderS fields, type_names = {};
};

namespace {

InstanceTable<std::list<_ModuleS>> modules;

_ModuleS* LivingModule(_ModuleS* module) {
  if (!modules.Current()) return nullptr;
  for (_ModuleS& known : *modules.Current()) {
    if (&known == module) return module;
  }
  return nullptr;
}

}  // namespace

_ModuleS* PendingModule(const char16_t* system, const char16_t* name) {
  if (!MisIsInstInitializedB()) return nullptr;
  if (!modules.Current() && modules.Make(MisGetCurDataInstIdU()) != kSuccess) return nullptr;
  for (_ModuleS& known : *modules.Current()) {
    if (known.system == system && known.name == name) return &known;
  }
  _ModuleS& module = modules.Current()->emplace_back(_ModuleS{system, name, {}});
  FldInitModFldListV(&module.fields);
  siblings::OleModInitTypeInfoNameListV(&module.type_names);
  return &module;
}

_ModuleS* ModCreateModuleH(const char16_t* system, const char16_t*, const char16_t* name, uint32_t,
                           const _DatePacketS*, uint32_t, void*) {
  return system && name ? PendingModule(system, name) : nullptr;
}

_ModuleS* ModFindPrivateModuleH() { return PendingModule(u"", u"$PRIVATE"); }
const char16_t* ModGetSysNamePsz(_ModuleS* module) {
  return LivingModule(module) ? module->system.c_str() : nullptr;
}
const char16_t* ModGetNamePsz(_ModuleS* module) {
  return LivingModule(module) ? module->name.c_str() : nullptr;
}

_ListHeaderS* ModGetListHeaderPt(_ModuleS* module, uint32_t kind) {
  if (!LivingModule(module)) return nullptr;
  if (kind == kModuleTypeNames) return &module->type_names;
  return kind == kModuleFields ? &module->fields : nullptr;
}

// ---- Controls and forms

uint32_t CtlGetCtlTypeE(_CtlS* control) { return control ? Pending().control_type : 0; }
uint32_t CtlGetActiveBankU() { return 0; }
ResultCode CtlSetCtlChoiceListF(_CtlS*, bool, const char16_t*, const char16_t*) { return kSuccess; }
ResultCode CtlDispCtlInstValF(_CtlInstS*) { return kSuccess; }
ResultCode CtlDelAllCtlOfFldF(_FldS*) { return kSuccess; }
_CtlInstS* CtlGetCtlInstH(_GCtlInstS*, _CtlS*) { return nullptr; }
ResultCode CtlRefreshFldCtlF(_CtlS*) { return kSuccess; }
ResultCode CtlChgCtlMaskF(_CtlS*, const char16_t*) { return kSuccess; }
ResultCode CtlSetFldCtlSelStateF(_FldS*, _CtlS*, bool) { return kSuccess; }
void FldProcessCFldChrV(void*, uint32_t) {}
uint32_t FldProcessCFldMsgF(void*, const char16_t*, _VsScrnS*, _VsScrnS*, WindowHandle, uint32_t, uint64_t,
                            int64_t, uint32_t) {
  return 1;
}

ResultCode CtlGetWantedPlaceF(_CtlInstS*, _CtlPlaceS* place) {
  if (!Pending().control_place) return kBadHandle;
  *place = *Pending().control_place;
  return kSuccess;
}

bool CtlModOnInsertComponentB(uint32_t inserts, const void*, uint32_t checks, _ModuleS*, const char16_t*,
                              const char16_t*, const char16_t*) {
  return inserts || !checks || !Pending().components_are_used;
}

namespace siblings {

Form* FormOfGInstH(_GrpInstS*) { return nullptr; }
Form* FormOfWndH(WindowHandle) { return nullptr; }
_FldS* FormCurFldH(Form*) { return nullptr; }
ResultCode FormMakeFldCurF(Form*, _FldS*, uint32_t, uint32_t, uint32_t) { return kSuccess; }
ResultCode FormSelFldF(Form*, _FldS*, uint32_t, uint32_t) { return kSuccess; }
void FormNoteInvalidFldV(Form*, _FldS*) {}
ResultCode FormSetFldValF(Form*, _FldS* field, const char16_t* value, bool changed, uint32_t reason,
                          bool raw) {
  return FldChgValExF(nullptr, field, value, changed, reason, raw);
}
ResultCode FormSelFldInListF(Form*, _FldS*) { return kSuccess; }
ResultCode FormRefreshFldF(_FldS*, FormFieldChange) { return kSuccess; }

}  // namespace siblings
