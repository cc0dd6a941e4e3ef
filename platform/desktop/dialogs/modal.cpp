// The script that answers modal windows, and their logs.
#include "platform/desktop/dialogs/modal.h"

#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

using driver::ModalInfo;
using driver::ModalKind;

struct Script {
  std::function<void(const ModalInfo&)> hook;
  std::deque<driver::Step> steps;
  std::function<void(const ModalInfo&)> on_unanswered;
  std::vector<ModalInfo> unanswered;
  std::vector<driver::LoggedDialog> dialogs;
  std::vector<driver::LoggedMenu> menus;
};

Script& TheScript() {  // under the lock
  static auto& script = *new Script;
  return script;
}

// The modal windows of a thread that are open, from the innermost outwards.
struct Opened {
  Opened(Modal& a_modal, ModalInfo an_info, const std::function<bool()>& an_end)
      : modal(a_modal), info(std::move(an_info)), is_over(an_end), outer(std::exchange(innermost, this)) {}
  Opened(const Opened&) = delete;
  ~Opened() { innermost = outer; }

  static inline thread_local Opened* innermost = nullptr;
  Modal& modal;
  const ModalInfo info;
  const std::function<bool()>& is_over;
  Opened* const outer;
  bool is_unanswered = false;
};

void TellHook(const ModalInfo& info) {
  std::function<void(const ModalInfo&)> hook;
  {
    DesktopLock lock;
    hook = TheScript().hook;
  }
  if (hook) hook(info);
}

// The pop-up that the thread waits for in a loop of the program, else null.
Window* FindModalPopup() {
  Window* window = FindOwnWindow(driver::ActiveWindow());
  constexpr uint32_t kLooks = WS_POPUP | WS_CAPTION | WS_VISIBLE;
  return window && (window->style & (kLooks | WS_DISABLED)) == kLooks && !IsDialog(window->handle) ? window
                                                                                                   : nullptr;
}

ModalInfo DescribePopup(Handle window) { return {ModalKind::kPopup, window, 0, WindowText(window)}; }

driver::Step TakeStep() {  // empty when there is none
  DesktopLock lock;
  std::deque<driver::Step>& steps = TheScript().steps;
  if (steps.empty()) return {};
  driver::Step step = std::move(steps.front());
  steps.pop_front();
  return step;
}

}  // namespace

bool CanBeAnswered() {
  if (HasViewer()) return true;
  DesktopLock lock;
  return TheScript().hook || !TheScript().steps.empty() || HasIdleHook();
}

void LogUnanswered(const ModalInfo& info) {
  std::function<void(const ModalInfo&)> tell;
  {
    DesktopLock lock;
    AddToLog(TheScript().unanswered, info);
    tell = TheScript().on_unanswered;
  }
  if (tell) tell(info);
}

bool Modal::Run(ModalInfo info, const std::function<bool()>& is_over,
                const std::function<bool(Message&)>& take) {
  Opened opened(*this, std::move(info), is_over);
  TellHook(opened.info);
  return RunModalLoop(is_over, take);
}

bool RunNextStep(bool in_modal_loop) {
  Window* popup = in_modal_loop ? nullptr : FindModalPopup();
  if (!popup && !(in_modal_loop && Opened::innermost)) return false;
  if (popup && popup->as_modal == Window::kUnseen) {
    popup->as_modal = Window::kAnnounced;
    TellHook(DescribePopup(popup->handle));
    return true;
  }
  const driver::Step step = TakeStep();
  if (step) step(popup ? DescribePopup(popup->handle) : Opened::innermost->info);
  return step != nullptr;
}

bool DismissUnanswered(bool in_modal_loop) {
  if (HasViewer()) return false;
  if (in_modal_loop) {
    Opened* opened = Opened::innermost;
    if (!opened || opened->is_over()) return false;
    if (!std::exchange(opened->is_unanswered, true)) LogUnanswered(opened->info);
    opened->modal.Dismiss();
    return true;
  }
  Window* popup = FindModalPopup();
  if (!popup || popup->as_modal != Window::kAnnounced) return false;
  popup->as_modal = Window::kAskedToClose;
  const Handle window = popup->handle;
  LogUnanswered(DescribePopup(window));
  PostMessageW(window, WM_SYSCOMMAND, SC_CLOSE, 0);
  return true;
}

void DoNext(std::vector<driver::Step> steps) {
  DesktopLock lock;
  TheScript().steps.insert(TheScript().steps.begin(), steps.begin(), steps.end());
}

void DismissInnermost() {
  if (Opened::innermost) Opened::innermost->modal.Dismiss();
}

void LogMenu(driver::LoggedMenu menu) {
  DesktopLock lock;
  AddToLog(TheScript().menus, std::move(menu));
}

void LogDialog(driver::LoggedDialog dialog) {
  DesktopLock lock;
  AddToLog(TheScript().dialogs, dialog);
}

namespace driver {

void SetModalHook(std::function<void(const ModalInfo&)> hook) {
  DesktopLock lock;
  TheScript().hook = std::move(hook);
}

void QueueSteps(std::vector<Step> steps) {
  DesktopLock lock;
  for (Step& step : steps) TheScript().steps.push_back(std::move(step));
}

size_t StepsLeft() {
  DesktopLock lock;
  return TheScript().steps.size();
}

void OnUnanswered(std::function<void(const ModalInfo&)> tell) {
  DesktopLock lock;
  TheScript().on_unanswered = std::move(tell);
}

std::vector<ModalInfo> Unanswered() {
  DesktopLock lock;
  return TheScript().unanswered;
}

std::vector<LoggedDialog> DialogLog() {
  DesktopLock lock;
  return TheScript().dialogs;
}

std::vector<LoggedMenu> MenuLog() {
  DesktopLock lock;
  return TheScript().menus;
}

namespace step {

static Step ChooseEntry(MenuChoice choice) {
  return [choice = std::move(choice)](const ModalInfo&) {
    if (!Opened::innermost || !Opened::innermost->modal.Choose(choice))
      Complain("a step found no menu entry to choose");
  };
}

Step Choose(uint32_t command) { return ChooseEntry({command, {}}); }
Step ChoosePath(std::vector<std::u16string> path) { return ChooseEntry({0, std::move(path)}); }

}  // namespace step
}  // namespace driver

void ResetScript() {
  DesktopLock lock;
  TheScript() = {};
}

}  // namespace platform
