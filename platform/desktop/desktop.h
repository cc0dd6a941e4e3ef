// The desktop: windows, messages and dialogs. Until it stands it answers as without a screen.
#pragma once

#include <functional>
#include <vector>

#include "platform/base.h"

namespace platform {

Handle GetFocus();
Handle GetParent(Handle window);
enum : int32_t { GWL_STYLE = -16 };
enum : uint32_t { WS_CHILD = 0x40000000 };
int64_t GetWindowLongPtrW(Handle window, int32_t index);

struct Rectangle {
  int32_t left, top, right, bottom;
};
struct WindowPlacement {
  bool maximized;
  Rectangle normal;  // never the maximised one
};
bool GetWindowPlacement(Handle window, WindowPlacement& placement);

// Calls the window's procedure and answers what it does. Until windows exist, a test answers for them.
int64_t SendMessageW(Handle window, uint32_t message, uint64_t w_param, int64_t l_param);
using MessageReceiver =
    std::function<int64_t(Handle window, uint32_t message, uint64_t w_param, int64_t l_param)>;
void SetMessageReceiver(MessageReceiver receiver);

// Every box is logged. Without a viewer the answer is the style's marked default button, else the harmless
// one.
int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style);

struct LoggedBox {
  Handle owner;
  std::u16string title, text;
  uint32_t style;
  int32_t answer;
};
std::vector<LoggedBox>& MessageBoxLog();
void AnswerNextBoxes(std::vector<int32_t> answers);  // in order; then the defaults again

}  // namespace platform
