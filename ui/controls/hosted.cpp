// Hosted controls: making them from their stored state, the notice that stands in for one that cannot be
// made, and the requests of a host that go through to them.
#include <mutex>

#include "foundation/errors/messages.h"
#include "platform/modules.h"
#include "resources/messages.h"
#include "siblings/ole.h"
#include "ui/controls/control.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/strcnv.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

constexpr uint32_t kStateNotRead = Place(Module::CTLGRP, 30), kStateNotSaved = Place(Module::CTLGRP, 31),
                   kStateNotDeleted = Place(Module::CTLGRP, 32), kStateNotStored = Place(Module::CTLGRP, 33);
constexpr uint32_t kTextNotCreated = 2169;
constexpr uint32_t kStateType = 0, kStateCategory = 1;  // of the stored item
constexpr uint32_t kOwnStyleBit = 1;

struct Key {
  explicit Key(const _CtlS& control) {
    CtlBuildPersistenceKeyV(control.group->GetNamePsz(), control.name, bytes);
  }
  char bytes[kCtlPersistenceKeySize];
};

// ---- The notice

// Its class id, once a library has given one. For the whole process.
std::mutex notice_lock;
char16_t notice_class[kClassIdLength + 1];

void AskForNoticeClass() {
  char16_t path[kPathSize];
  EnvBuildDllFullPathNameV(kErrorIndicatorLibrary, path);
  const Handle library = LoadLibraryW(path);
  if (!library) return;
  const auto install = reinterpret_cast<int32_t (*)()>(GetProcAddress(library, "DllRegisterServer"));
  const auto class_id = reinterpret_cast<const ClassId* (*)()>(GetProcAddress(library, "ZqErrGetCtlGuidPt"));
  if (const ClassId* id = install && class_id && install() >= 0 ? class_id() : nullptr)
    VarCnvGuidToStrBufF(id, notice_class, kClassIdLength, 1);
  FreeLibrary(library);
}

// Empty when there is none; the next call then asks again.
std::u16string NoticeClass() {
  const std::lock_guard guard(notice_lock);
  if (!notice_class[0]) AskForNoticeClass();
  return notice_class;
}

void WriteNotice(OleControl notice, const char16_t* control_name) {
  char16_t format[158] = {}, text[158];
  WutGetTxtFromInstResF(nullptr, kTextNotCreated, format, std::size(format) - 1);
  FormatText(text, std::size(text), format, control_name);
  OleSetWindowTextB(notice, text);
}

// ---- Making

std::vector<uint8_t> StoredState(_CtlS& control) {
  _PersItemS* item = CtlGetPersistenceH(&control);
  const void* data = nullptr;
  uint32_t size = 0;
  if (!item || !Expect(PersGetPersistenceF(item, &data, &size), kStateNotRead)) return {};
  return {static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size};
}

OleControl Host(const Ref<_CtlInstS>& living, const char16_t* class_id, uint32_t style,
                const std::vector<uint8_t>& state) {
  _CtlInstS* instance = living.Get();
  OleControl hosted = nullptr;
  if (!instance || OleCreateControlF(class_id, style, instance->set->form, instance, 0,
                                     state.empty() ? nullptr : state.data(),
                                     static_cast<uint32_t>(state.size()), &hosted) != kSuccess)
    return nullptr;
  if (living) return instance->hosted = hosted;
  OleDeleteControlF(hosted);
  return nullptr;
}

template <class Ask>
ResultCode AskHosted(_CtlInstS* instance, Ask ask) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  return instance->is_hosted ? ask(instance->hosted) : kBadParameter;
}

OleControl HostedOf(_CtlInstS* instance) { return CtlValidInstHndH(instance) ? instance->hosted : nullptr; }

}  // namespace

bool controls::MakeHostedControl(_CtlInstS& instance) {
  const Ref living(&instance);
  const _CtlS control = *instance.control;
  const std::vector<uint8_t> state = StoredState(*instance.control);
  if (Host(living, control.class_name, control.style & (WS_VISIBLE | WS_TABSTOP | kOwnStyleBit), state))
    return true;

  const std::u16string notice_id = NoticeClass();
  if (const OleControl notice =
          notice_id.empty() ? nullptr : Host(living, notice_id.c_str(), WS_VISIBLE | kOwnStyleBit, state)) {
    WriteNotice(notice, control.name);
    return static_cast<bool>(living);
  }
  if (living) ShowMessage(kMessageNotCreated, {control.class_name, control.group->GetNamePsz()});
  return false;
}

// ---- Requests

ResultCode CtlShowPropertyPagesF(WindowHandle parent, _CtlInstS* instance, uint64_t first, uint64_t second,
                                 uint64_t third) {
  return AskHosted(instance, [&](OleControl hosted) {
    return OleShowPropertyPagesF(parent, hosted, first, second, third);
  });
}

ResultCode CtlGetVerbsF(_CtlInstS* instance, uint64_t first, uint64_t second, uint64_t third) {
  return AskHosted(instance, [&](OleControl hosted) { return OleGetVerbsF(hosted, first, second, third); });
}

ResultCode CtlDoVerbF(_CtlInstS* instance, uint64_t first, uint64_t second, uint64_t third) {
  return AskHosted(instance, [&](OleControl hosted) { return OleDoVerbF(hosted, first, second, third); });
}

void* CtlGetAutoObjPo(_CtlInstS* instance, uint64_t first, uint64_t second, uint64_t third) {
  return OleGetAutoObjPo(HostedOf(instance), first, second, third);
}

bool CtlIsPersistenceDirtyB(_CtlInstS* instance, uint64_t first, uint64_t second, uint64_t third) {
  return OleIsPersistenceDirtyB(HostedOf(instance), first, second, third);
}

ResultCode CtlValidateSizeF(_CtlInstS* instance, uint64_t argument, int32_t* width, int32_t* height) {
  return AskHosted(instance, [&](OleControl hosted) -> ResultCode {
    if (!width || !height) return kBadParameter;
    const Ref living(instance);
    const ResultCode result = OleValidateSizeF(hosted, argument, width, height);
    if (result != kSuccess || !living || *width == 0 || *height == 0) return result;
    _CtlS& control = *instance->control;
    const uint32_t units = GetDialogBaseUnits();
    control.pixel_width = *width;
    control.pixel_height = *height;
    control.width = Bounded(int64_t{*width} * 4 / std::max(LowWord(units), 1u));
    control.height = Bounded(int64_t{*height} * 8 / std::max(HighWord(units), 1u));
    MoveToPlace(*instance);
    return result;
  });
}

// ---- The stored state

void CtlBuildPersistenceKeyV(const char16_t* group, const char16_t* control, void* key) {
  if (!key) return;
  char* bytes = static_cast<char*>(key);
  std::fill_n(bytes, kCtlPersistenceKeySize, '\0');
  for (const char16_t* text : {group, control}) {
    const std::u16string_view name = NameOf(text, kMostName);
    if (!name.empty()) StrCnvUnicodeToAnsiF(name.data(), static_cast<uint32_t>(name.size()), bytes);
    bytes += kMostName + 1;
  }
}

_PersItemS* CtlGetPersistenceH(_CtlS* control) {
  if (!CtlValidHndH(control)) return nullptr;
  return PersFindPersistenceH(nullptr, kStateType, Key(*control).bytes, kCtlPersistenceKeySize, nullptr, 0);
}

ResultCode CtlRegeneratePersistenceF(_CtlInstS* instance, _PersItemS** item, uint64_t, uint32_t option) {
  if (item) *item = nullptr;
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  if (!instance->hosted) return kSuccess;
  _CtlS* control = instance->control;
  const Key key(*control);
  const char16_t* module_name = ModGetNamePsz(control->module);
  void* data = nullptr;
  uint32_t size = 0;
  if (!Expect(OleSavePersistenceInMemF(instance->hosted, &data, &size, option), kStateNotSaved))
    return kSuccess;
  if (_PersItemS* stored = CtlGetPersistenceH(control)) Expect(PersDelPersistenceF(stored), kStateNotDeleted);
  if (!data) return kSuccess;
  _PersItemS* added = PersAddFormPersistenceH(module_name, kStateCategory, kStateType, key.bytes,
                                              sizeof key.bytes, key.bytes, sizeof key.bytes, data, size);
  MemFreeF(data);
  if (!added) ReportAndBreak(kOutOfMemory, kStateNotStored);
  if (item) *item = added;
  return kSuccess;
}
