// The library of the control that stands in for one that cannot be made. It lives in this one, and its class
// is a test control: that shows its text, and keeps the state of the control that it stands for.
#include "platform/modules.h"
#include "siblings/ole.h"
#include "zqkrnl/env.h"

namespace siblings {
namespace {

constexpr ClassId kIndicatorClass = {0x5A514552, 0x5200, 0x4000, {0x80, 0, 0, 0, 0, 0, 0, 1}};

const ClassId* IndicatorClass() { return &kIndicatorClass; }

int32_t Install() {
  char16_t class_id[kClassIdLength + 1];
  VarCnvGuidToStrBufF(&kIndicatorClass, class_id, kClassIdLength, 0);
  return OleRegisterTestClassF(class_id, {.is_selectable = false}) == kSuccess ? 0 : -1;
}

}  // namespace

void OleRegisterErrorIndicatorV() {
  char16_t path[kPathSize];
  EnvBuildDllFullPathNameV(kErrorIndicatorLibrary, path);
  if (platform::IsLibraryRegistered(path)) return;
  platform::RegisterLibrary({path,
                             {{"DllRegisterServer", reinterpret_cast<platform::Function>(Install)},
                              {"ZqErrGetCtlGuidPt", reinterpret_cast<platform::Function>(IndicatorClass)}},
                             {}});
}

}  // namespace siblings
