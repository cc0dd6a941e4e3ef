// Hosted controls. None can be made here, so a notice says so in its place, and the requests of a host find
// nothing that could answer them. What such a control has stored is kept as it is.
#include "ui/controls/control.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/strcnv.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

namespace {

constexpr uint32_t kTextNotCreated = 2169;
constexpr uint32_t kStateType = 0;  // of the stored item

struct Key {
  explicit Key(const _CtlS& control) {
    CtlBuildPersistenceKeyV(control.group->GetNamePsz(), control.name, bytes);
  }
  char bytes[kCtlPersistenceKeySize];
};

ResultCode Answer(_CtlInstS* instance, ResultCode when_hosted) {
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  return instance->control->IsHosted() ? when_hosted : kBadParameter;
}

}  // namespace

std::u16string controls::NoticeFor(const _CtlS& hosted) {
  char16_t format[158] = {}, text[158];
  WutGetTxtFromInstResF(nullptr, kTextNotCreated, format, std::size(format) - 1);
  FormatText(text, std::size(text), format, hosted.name);
  return text;
}

// ---- Requests

ResultCode CtlShowPropertyPagesF(WindowHandle, _CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  return Answer(instance, kNotFound);
}

ResultCode CtlGetVerbsF(_CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  return Answer(instance, kNotFound);
}

ResultCode CtlDoVerbF(_CtlInstS* instance, uint64_t, uint64_t, uint64_t) {
  return Answer(instance, kNotFound);
}

void* CtlGetAutoObjPo(_CtlInstS*, uint64_t, uint64_t, uint64_t) { return nullptr; }

bool CtlIsPersistenceDirtyB(_CtlInstS*, uint64_t, uint64_t, uint64_t) { return false; }

// Accepts any size, since only a notice is shown.
ResultCode CtlValidateSizeF(_CtlInstS* instance, uint64_t, int32_t* width, int32_t* height) {
  if (ResultCode result = Answer(instance, width && height ? kSuccess : kBadParameter)) return result;
  if (*width == 0 || *height == 0) return kSuccess;
  _CtlS& control = *instance->control;
  const uint32_t units = GetDialogBaseUnits();
  control.pixel_width = *width;
  control.pixel_height = *height;
  control.width = Bounded(int64_t{*width} * 4 / std::max(LowWord(units), 1u));
  control.height = Bounded(int64_t{*height} * 8 / std::max(HighWord(units), 1u));
  MoveToPlace(*instance);
  return kSuccess;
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

ResultCode CtlRegeneratePersistenceF(_CtlInstS* instance, _PersItemS** item, uint64_t, uint32_t) {
  if (item) *item = nullptr;
  if (!CtlValidInstHndH(instance)) return kBadHandle;
  if (item && instance->control->IsHosted()) *item = CtlGetPersistenceH(instance->control);
  return kSuccess;
}
