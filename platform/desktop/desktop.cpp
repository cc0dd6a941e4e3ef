#include "platform/desktop/desktop.h"

#include <iterator>
#include <mutex>
#include <new>

namespace platform {

namespace {

enum : int32_t { kOk = 1, kCancel = 2, kAbort = 3, kRetry = 4, kIgnore = 5, kYes = 6, kNo = 7 };

// By the low three bits of the style: the buttons in their order, and the answer when none is marked.
struct ButtonSet {
  int32_t buttons[3];
  int32_t unmarked;
};
constexpr ButtonSet kButtonSets[] = {
    {{kOk}, kOk},
    {{kOk, kCancel}, kOk},
    {{kAbort, kRetry, kIgnore}, kIgnore},
    {{kYes, kNo, kCancel}, kYes},
    {{kYes, kNo}, kYes},
    {{kRetry, kCancel}, kCancel},
};

int32_t DefaultAnswer(uint32_t style) {
  uint32_t set = style & 7;
  if (set >= std::size(kButtonSets)) return kOk;
  uint32_t marked = style >> 8 & 3;
  int32_t answer = marked > 0 && marked < 3 ? kButtonSets[set].buttons[marked] : 0;
  return answer ? answer : kButtonSets[set].unmarked;
}

std::mutex box_lock;
std::vector<int32_t>& NextAnswers() {
  static auto* answers = new std::vector<int32_t>;
  return *answers;
}

}  // namespace

Handle GetFocus() { return nullptr; }
Handle GetParent(Handle) { return nullptr; }
int64_t GetWindowLongPtrW(Handle, int32_t) { return 0; }
bool GetWindowPlacement(Handle, WindowPlacement&) { return false; }

static MessageReceiver& Receiver() {
  static auto* receiver = new MessageReceiver;
  return *receiver;
}
int64_t SendMessageW(Handle window, uint32_t message, uint64_t w_param, int64_t l_param) {
  return Receiver() ? Receiver()(window, message, w_param, l_param) : 0;
}
void SetMessageReceiver(MessageReceiver receiver) { Receiver() = std::move(receiver); }

int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style) {
  std::lock_guard lock(box_lock);
  int32_t answer = DefaultAnswer(style);
  if (auto& next = NextAnswers(); !next.empty()) {
    answer = next.front();
    next.erase(next.begin());
  }
  try {
    MessageBoxLog().push_back({owner, title ? title : u"", text ? text : u"", style, answer});
  } catch (const std::bad_alloc&) {
    // The box may be the one that says so.
  }
  return answer;
}

std::vector<LoggedBox>& MessageBoxLog() {
  static auto* log = new std::vector<LoggedBox>;
  return *log;
}

void AnswerNextBoxes(std::vector<int32_t> answers) {
  std::lock_guard lock(box_lock);
  NextAnswers() = std::move(answers);
}

}  // namespace platform
