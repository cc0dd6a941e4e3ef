// Stands in for the user: keeps the message boxes of a test and answers them.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "platform/code_page.h"
#include "program/runtime/instance.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"

struct ShownBox {
  std::string title, text;
  uint32_t style;
  bool operator==(const ShownBox&) const = default;
};

class ShownBoxes {
 public:
  // Gets the message boxes of the current data instance; when there is none, those of all later ones.
  ShownBoxes() {
    if (CurrentProgram()) {
      CurrentProgram()->redirection.message_box = &Show;
      CurrentProgram()->redirection.context = this;
    } else {
      of_process_ = this;
      MboxAddCallBackV(kCallBackId, ShowForProcess);
    }
  }
  ~ShownBoxes() {
    if (of_process_ == this) MboxRemoveCallBackF(kCallBackId);
    if (CurrentProgram() && CurrentProgram()->redirection.context == this) CurrentProgram()->redirection = {};
  }
  ShownBoxes(const ShownBoxes&) = delete;

  // Sets the answers to the next boxes. Boxes after these get the default answer of their style.
  void Answer(std::deque<int32_t> answers) { answers_ = std::move(answers); }
  std::vector<ShownBox> Take() { return std::exchange(boxes_, {}); }
  std::vector<std::string> TakeTexts() {
    std::vector<std::string> texts;
    for (ShownBox& box : Take()) texts.push_back(std::move(box.text));
    return texts;
  }

 private:
  static int32_t Show(void* context, WindowHandle, const char16_t* text, const char16_t* title,
                      uint32_t style) {
    auto& self = *static_cast<ShownBoxes*>(context);
    self.boxes_.push_back({platform::Utf8(title), platform::Utf8(text), style});
    if (self.answers_.empty()) return PrgGetMessageBoxDefAnsI(style);
    int32_t answer = self.answers_.front();
    self.answers_.pop_front();
    return answer;
  }

  static int32_t ShowForProcess(uint32_t, const char16_t* title, const char16_t* text, uint32_t style,
                                uint32_t* answer) {
    if (Program().redirection.message_box) return 1;
    *answer = static_cast<uint32_t>(Show(of_process_, nullptr, text, title, style));
    return 0;
  }

  static constexpr uint32_t kCallBackId = 0x5B0E5;
  static inline ShownBoxes* of_process_ = nullptr;
  std::vector<ShownBox> boxes_;
  std::deque<int32_t> answers_;
};
