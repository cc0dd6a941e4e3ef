// A masked or date edit with the focus, and a user at it.
#pragma once

#include "tests/support/control_parent.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/ctlfmt.h"

class WithEdit : public ControlParent {
 protected:
  void Open(const char16_t* window_class, uint32_t style, int32_t width = 200) {
    platform::DestroyWindow(edit);
    edit = Add(window_class, style, {10, 10, 10 + width, 32});
    platform::SetFocus(edit);
    Changes();
  }
  void Type(std::u16string_view text) {
    platform::driver::TypeText(text);
    platform::driver::Pump();
  }
  void Key(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    platform::driver::PressKey(key, with);
    platform::driver::Pump();
  }

  std::u16string Text() { return TextOf(edit); }
  std::u16string Value() {
    char16_t value[300];
    return {value, static_cast<size_t>(Send(edit, kFmtGetValue, std::size(value), value))};
  }
  int64_t Caret() { return Send(edit, kFmtGetCaret); }
  Numbers Selection() {
    Numbers ends(2);
    Send(edit, platform::EM_GETSEL, reinterpret_cast<int64_t>(&ends[0]), &ends[1]);
    return ends;
  }
  // Returns the notifications since the last call, except those of painting.
  Numbers Changes() {
    Numbers codes = Told();
    std::erase(codes, platform::EN_UPDATE);
    return codes;
  }
  static uint32_t Beeps() { return platform::driver::Beeps(0) + platform::driver::Beeps(~0u); }

  DataInstance instance{"LANGUE=2"};
  platform::Handle edit = nullptr;
};
