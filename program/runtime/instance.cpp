// The program's record, and what hosts read and set of it (zqkrnl/prg.h).
#include "program/runtime/instance.h"

#include <atomic>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/clock.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/graphics.h"
#include "siblings/trace.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/tasks.h"

InstanceTable<_PrgInstS> programs;

namespace {

constexpr uint32_t kMostListedMessage = 512;

std::atomic<uint32_t> batch_mode;
std::atomic<bool> forms_are_docked;
_WrpClassS wrapper_class;

template <class Member, class Value>
void Set(Member _PrgInstS::*member, Value value) {
  if (_PrgInstS* program = CurrentProgram()) program->*member = value;
}

ResultCode SetOneOrTwo(uint32_t _PrgInstS::*member, uint32_t value) {
  if (value != 1 && value != 2) return kBadParameter;
  Set(member, value);
  return kSuccess;
}

uint32_t ColourSetting(_EnvEntryE entry) {
  uint32_t colour = 0;
  Expect(EnvGetEntryValF(nullptr, entry, &colour), Place(Module::PRGINFO, 1));
  return colour;
}

}  // namespace

const _PrgInstS& Program() {
  if (const _PrgInstS* program = CurrentProgram()) [[likely]]
    return *program;
  static const auto* none = new _PrgInstS;  // never deleted: it is asked for until the process's last moment
  return *none;
}

ResultCode PrgInitTaskF(uint32_t instance) {
  if (ResultCode result = programs.Make(instance)) return result;
  Set(&_PrgInstS::creation_time, platform::GetSystemTimeAsFileTime().value());
  siblings::TraceChannel* channel = nullptr;
  siblings::TraceOpenChannelF(u"General\\MicroVlt", 1, 0, 1, &channel);
  return kSuccess;
}

void PrgMainCleanUpTaskV(uint32_t flag) {
  _PrgInstS* program = CurrentProgram();
  if (flag != 0 || !program) return;
  for (void** brush : {&program->record_brush, &program->list_brush}) {
    if (*brush) platform::DeleteObject(std::exchange(*brush, nullptr));
  }
  program->errors.reset();
  WrpDetachFromWrapperV(&wrapper_class, program->wrappers);
}

// ---- Modes of the process

void PrgSetBatchModeV(uint32_t mode) { batch_mode = mode; }
uint32_t PrgGetBatchModeF() { return batch_mode; }
void PrgSetStdWindowUseDockingV(bool docking) { forms_are_docked = docking; }
bool PrgIsStdWindowUseDockingB() { return forms_are_docked; }

// ---- What the host sets

void PrgSetGlobWndV(WindowHandle main_window) {
  if (_MasterS* master = MisFindCurMasterP()) master->main_window = main_window;
}
void PrgSetClientWndV(WindowHandle window) { Set(&_PrgInstS::client_window, window); }
WindowHandle PrgGetClientWndH() { return Program().client_window; }

void PrgSetExitCodeVarV(int32_t* variable) { Set(&_PrgInstS::exit_code, variable); }
void PrgSetExitCodeV(int32_t code) {
  if (int32_t* variable = Program().exit_code) *variable = code;
}
int32_t PrgGetExitCodeI() {
  if (!MisIsInstInitializedB()) return 99;
  return Program().exit_code ? *Program().exit_code : -1;
}

uint32_t PrgGetLoginOptionU() { return Program().login_option; }
uint32_t PrgSetLoginOptionU(uint32_t option) {
  const uint32_t former = Program().login_option;
  Set(&_PrgInstS::login_option, option);
  return former;
}

// ---- The start

uint32_t PrgGetStartingOptionL() { return Program().options; }
bool PrgIsStartedB() { return Program().started; }
uint32_t PrgGetPrgIdU() { return Program().id; }
const char16_t* PrgGetSysNamePsz() { return Program().system; }
const char16_t* PrgGetNamePsz() { return Program().name; }
const char16_t* PrgGetCmdLinePsz() { return Program().command_line ? Program().command_line : u""; }
const uint64_t* PrgGetInstanceCreationTimePt() {
  return CurrentProgram() ? &Program().creation_time : nullptr;
}

bool PrgIsInstanceSyncB() {
  const _PrgInstS& program = Program();
  if (program.date_at_start.year == 0) return true;
  _DatePacketS now = {};
  return PrgReadPrgLastModifDateF(program.system, program.name, true, &now) == kSuccess &&
         DatCmpDatePacketF(&now, &program.date_at_start) == 0;
}

// ---- The description

const char16_t* PrgGetSectFullPathPsz() { return Program().section_path; }
const char16_t* PrgGetFullNamePsz() { return Program().base.full_name; }
const char16_t* PrgGetDefChainMenuPsz() { return Program().base.chain_menu; }
const char16_t* PrgGetAuthorNamePsz() { return Program().base.author; }
const char16_t* PrgGetVersionPsz() { return Program().base.version; }
const _DatePacketS* PrgGetCreationDateP() { return &Program().base.created; }
const _DatePacketS* PrgGetLastModifDateP() { return &Program().base.changed; }
const char16_t* PrgGetStdHGrpNamePsz() { return Program().base.list_group; }
const char16_t* PrgGetStdPGrpNamePsz() { return Program().base.print_group; }
const char16_t* PrgGetStdLstGrpNamePsz() { return Program().base.selection_group; }
uint32_t PrgGetActionGrpL() { return Program().base.action_groups; }
bool PrgIsIdsLockedB() { return Program().base.debugger_locked; }

const char16_t* PrgGetStdVGrpNamePsz() {
  const _PrgInstS& program = Program();
  return program.root_group.empty() ? program.base.record_group : program.root_group.c_str();
}

void PrgSetPrgNameV(const char16_t* full_name) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return;
  CopyCut(program->base.full_name,
          // The text is copied first, since it may be base.full_name itself.
          std::u16string(TrimRight(TextOrEmpty(full_name))));
  if (!(batch_mode & (kBatchNoInterface | kBatchKeepTitle)) && ProgramMainWindow())
    platform::SetWindowTextW(ProgramMainWindow(), program->base.full_name);
}

// ---- Rights

_SecurityS* PrgGetSecurityH() { return Program().security; }
_ProfileS* PrgGetProfileHndH() { return Program().profile; }
_ProfileS* PrgGetCurProfileH() { return PrgGetProfileHndH(); }
void PrgSetProfileHndV(_ProfileS* profile) { Set(&_PrgInstS::profile, profile); }

ResultCode PrgLoadSecurityF(uint64_t supervisor_answer) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return kBadHandle;
  return ProtLoadSecurityF(nullptr, nullptr, &program->security,
                           supervisor_answer < 2 ? kSecurityCheckStamp : kSecurityTrustFile);
}

// ---- Modes

uint32_t PrgGetAsyncModeU() { return Program().asynchronous; }
void PrgSetAsyncModeV(uint32_t mode) { Set(&_PrgInstS::asynchronous, mode != 0); }
bool PrgIsInDesignModeB() { return Program().design_mode; }
void PrgSetDesignModeV(bool design) { Set(&_PrgInstS::design_mode, design); }
bool PrgIsTavrixModeB() { return Program().tavrix_mode; }
void PrgSetTavrixModeV(bool tavrix) { Set(&_PrgInstS::tavrix_mode, tavrix); }
bool PrgIsTavrixInDesignModeB() { return Program().tavrix_design_mode; }
void PrgSetTavrixDesignModeV(bool design) { Set(&_PrgInstS::tavrix_design_mode, design); }
uint32_t PrgGetCurActionIdU() { return Program().current_action; }
void PrgSetCurActionIdV(uint32_t id) { Set(&_PrgInstS::current_action, id); }

uint32_t PrgGetDefSortMethodE() { return Program().sort_method; }
uint32_t PrgGetDefFindMethodE() { return Program().find_method; }
uint32_t PrgGetDefLangOrderE() { return Program().language_order; }
ResultCode PrgSetDefSortMethodF(uint32_t method) { return SetOneOrTwo(&_PrgInstS::sort_method, method); }
ResultCode PrgSetDefFindMethodF(uint32_t method) { return SetOneOrTwo(&_PrgInstS::find_method, method); }
ResultCode PrgSetDefLangOrderF(uint32_t order) { return SetOneOrTwo(&_PrgInstS::language_order, order); }

// ---- Colours

void* PrgGetBGndBrushH(uint32_t which) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return nullptr;
  void*& brush = which == 1 ? program->list_brush : program->record_brush;
  if (!brush)
    brush = platform::CreateSolidBrush(ColourSetting(which == 1 ? kEnvListBackground : kEnvRecordBackground));
  return brush;
}

uint32_t PrgGetMainBGndRGBColorT(uint32_t which) {
  return ColourSetting(which == 1 ? kEnvRecordBackground : kEnvListBackground);
}
uint32_t PrgGetMainGridRGBColorT() { return ColourSetting(kEnvListGridColour); }

// ---- The error list

KXErrors* PrgGetErrorListH() {
  _PrgInstS* program = CurrentProgram();
  if (!program) return nullptr;
  if (!program->errors) program->errors.reset(new KXErrors);
  return program->errors.get();
}

void PrgClearErrorListV() {
  if (KXErrors* errors = PrgGetErrorListH()) errors->ClearV();
}

KXError* PrgAddErrorH(uint32_t tavrix, int32_t number, uint32_t level, const char16_t* message,
                      const char16_t* source, int32_t object_type, void* object) {
  KXErrors* errors = PrgGetErrorListH();
  if (!errors) return nullptr;
  return errors->AddH(static_cast<int32_t>(tavrix), number, static_cast<_ErrorLevelE>(level),
                      std::u16string(TextOrEmpty(message)), std::u16string(TextOrEmpty(source)),
                      static_cast<_ObjTypeE>(object_type), object);
}

KXError* PrgAddPrgErrParamH(ModuleHandle module, uint32_t message, int32_t number, uint32_t level,
                            const char16_t* source, int32_t object_type, void* object, va_list arguments) {
  char16_t text[kMostListedMessage + 1] = {};
  ErrDispPrgErrParamV(module, message, kButtonsOk, text, kMostListedMessage, arguments);
  return PrgAddErrorH(1, number, level, text, source ? source : u"Tavrix", object_type, object);
}

KXError* PrgAddVAErrWithResH(ModuleHandle module, uint32_t message, int32_t number, uint32_t level,
                             const char16_t* source, int32_t object_type, void* object, ...) {
  va_list arguments;
  va_start(arguments, object);
  KXError* error = PrgAddPrgErrParamH(module, message, number, level, source, object_type, object, arguments);
  va_end(arguments);
  return error;
}

bool PrgIsErrorLoggedSinceResetB() { return Program().error_logged; }
void PrgSetErrorLoggedSinceResetV(bool logged) { Set(&_PrgInstS::error_logged, logged); }

// ---- Wrappers

void PrgRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* PrgGetWrapperObjP(uint32_t kind) {
  _PrgInstS* program = CurrentProgram();
  if (!program || kind >= std::size(program->wrappers) || !wrapper_class.kinds[kind].create) return nullptr;
  if (!program->wrappers[kind]) {
    if (void* shared = wrapper_class.kinds[kind].create(reinterpret_cast<void*>(1), &wrapper_class))
      return shared;
  }
  return WrpGetWrapperObjP(program, &wrapper_class, kind, program->wrappers);
}
