// What becomes of a modal window that nobody answers.
#include "platform/desktop/dialogs/modal.h"

#include <atomic>

#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

using driver::ModalInfo;
using driver::ModalKind;

std::atomic<uint32_t> spans = 0;  // of all threads

// The modal windows of a thread that are open, from the innermost outwards.
struct Opened {
  Opened(Modal& a_modal, ModalInfo an_info, const std::function<bool()>& an_end)
      : modal(a_modal), info(std::move(an_info)), is_over(an_end), outer(std::exchange(innermost, this)) {}
  Opened(const Opened&) = delete;
  ~Opened() { innermost = outer; }

  static inline thread_local Opened* innermost = nullptr;
  const ModalSpan span;
  Modal& modal;
  const ModalInfo info;
  const std::function<bool()>& is_over;
  Opened* const outer;
  bool is_unanswered = false;
};

void TellOpened(const ModalInfo& info) {
  if (witness) witness->SeeOpened(info);
}

void TellUnanswered(const ModalInfo& info) {
  if (witness) witness->SeeUnanswered(info);
}

// Returns the pop-up for which the thread waits in a loop of the program, else null.
Window* FindModalPopup() {
  const ThreadState* thread = CurrentThreadOrNull();
  Window* window = thread ? FindOwnWindow(thread->active) : nullptr;
  constexpr uint32_t kLooks = WS_POPUP | WS_CAPTION | WS_VISIBLE;
  return window && (window->style & (kLooks | WS_DISABLED)) == kLooks && !IsDialog(window->handle) ? window
                                                                                                   : nullptr;
}

ModalInfo DescribePopup(Handle window) { return {ModalKind::kPopup, window, 0, WindowText(window)}; }

}  // namespace

constinit Witness* witness = nullptr;

bool CanBeAnswered() { return HasViewer() || (witness && witness->CanAnswer()); }

ModalSpan::ModalSpan() { ++spans; }
ModalSpan::~ModalSpan() { --spans; }
bool IsAnyModalOpen() { return spans > 0; }

Modal* InnermostModal() { return Opened::innermost ? &Opened::innermost->modal : nullptr; }

bool Modal::Run(ModalInfo info, const std::function<bool()>& is_over,
                const std::function<bool(Message&)>& take) {
  Opened opened(*this, std::move(info), is_over);
  TellOpened(opened.info);
  return RunModalLoop(is_over, take);
}

bool RunNextStep(bool in_modal_loop) {
  Window* popup = in_modal_loop ? nullptr : FindModalPopup();
  if (!popup && !(in_modal_loop && Opened::innermost)) return false;
  if (popup && popup->as_modal == Window::kUnseen) {
    popup->as_modal = Window::kAnnounced;
    TellOpened(DescribePopup(popup->handle));
    return true;
  }
  return witness && witness->TakeStep(popup ? DescribePopup(popup->handle) : Opened::innermost->info);
}

bool DismissUnanswered(bool in_modal_loop) {
  if (HasViewer()) return false;
  if (in_modal_loop) {
    Opened* opened = Opened::innermost;
    if (!opened || opened->is_over()) return false;
    if (!std::exchange(opened->is_unanswered, true)) TellUnanswered(opened->info);
    opened->modal.Dismiss();
    return true;
  }
  Window* popup = FindModalPopup();
  if (!popup || popup->as_modal != Window::kAnnounced) return false;
  popup->as_modal = Window::kAskedToClose;
  const Handle window = popup->handle;
  TellUnanswered(DescribePopup(window));
  PostMessageW(window, WM_SYSCOMMAND, SC_CLOSE, 0);
  return true;
}

}  // namespace platform
