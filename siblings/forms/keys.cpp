#include "platform/desktop/desktop.h"
#include "siblings/forms.h"

namespace siblings {
namespace {

using namespace platform;

constexpr uint32_t kFunctionKeys = 16;
constexpr std::pair<uint32_t, uint32_t> kNamedKeys[] = {
    {VK_LEFT, kKeyLeft},     {VK_UP, kKeyUp},         {VK_RIGHT, kKeyRight}, {VK_DOWN, kKeyDown},
    {VK_PRIOR, kKeyPageUp},  {VK_NEXT, kKeyPageDown}, {VK_HOME, kKeyHome},   {VK_END, kKeyEnd},
    {VK_INSERT, kKeyInsert}, {VK_DELETE, kKeyDelete}};

uint32_t IfDown(uint32_t key, uint32_t bits) { return GetKeyState(key) < 0 ? bits : 0; }

uint32_t CodeOfKey(uint64_t key) {
  uint32_t code = key - VK_F1 < kFunctionKeys ? static_cast<uint32_t>(key - VK_F1 + 1) * kKeyF1 : 0;
  for (const auto& [named, its_code] : kNamedKeys)
    if (key == named) code = its_code;
  return code ? code | IfDown(VK_SHIFT, kWithShift) | IfDown(VK_CONTROL, kWithControl) : 0;
}

uint32_t CodeOfCharacter(uint32_t character) {
  if (character == 0) return 0;
  return character | IfDown(VK_SHIFT, character == kKeyTab ? kWithShift : 0) |
         (IfDown(VK_CONTROL, kWithControl) & ~IfDown(VK_MENU, kWithControl));
}

}  // namespace

uint32_t FormKeyCodeU(uint32_t message, uint64_t wparam, int64_t, uint32_t* code) {
  uint32_t found = 0;
  if (message == WM_KEYDOWN || message == WM_SYSKEYDOWN) found = CodeOfKey(wparam);
  if (message == WM_CHAR) found = CodeOfCharacter(LowWord(wparam));
  if (code) *code = found;
  return found;
}

uint16_t FormShortKeyU(uint32_t code) {
  return LowWord(code) > 0xFF ? 0 : static_cast<uint16_t>(HighWord(code) << 8 | LowWord(code));
}

}  // namespace siblings
