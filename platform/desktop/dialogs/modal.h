// What dialogs, message boxes and open menus have in common: somebody must answer them. That is the person at
// the viewer, or a test's script (witness.h); where there is neither, they are dismissed, so that nothing
// hangs.
//
//   class OpenMenu : public Modal {
//     void Dismiss() override { is_over_ = true; }
//   };
//   menu.Run({.kind = driver::ModalKind::kMenu, .window = owner, .menu = handle}, is_over, take);
#pragma once

#include <functional>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/witness.h"

namespace platform {

#pragma GCC visibility push(hidden)

class Modal {
 public:
  // Tells the witness about the window, and then calls RunModalLoop. Whenever that would wait, the next step
  // of the test's script runs.
  bool Run(driver::ModalInfo info, const std::function<bool()>& is_over,
           const std::function<bool(Message&)>& take = {});

  // Dismisses the window, since there is nobody to answer it. This is called each time the loop would wait,
  // until it is over.
  virtual void Dismiss() = 0;
  virtual Handle InnermostMenu() const { return nullptr; }  // where the keys go; null: it is no menu

 protected:
  ~Modal() = default;
};

// Returns false when neither a person nor a test could answer a modal window.
bool CanBeAnswered();

// Lives as long as something modal is on its way: from before it shows until it is gone.
class ModalSpan {
 public:
  ModalSpan();
  ModalSpan(const ModalSpan&) = delete;
  ~ModalSpan();
};
bool IsAnyModalOpen();  // on any thread

// Returns the innermost modal window that is open on the calling thread, or null.
Modal* InnermostModal();

// ---- For the queue, when the thread would wait in a loop of the desktop or in one of the program. Both
// return whether they did something.

bool RunNextStep(bool in_modal_loop);
bool DismissUnanswered(bool in_modal_loop);

#pragma GCC visibility pop

}  // namespace platform
