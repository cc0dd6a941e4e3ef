// The script that answers modal windows, and their logs.
#include "platform/desktop/modal.h"

#include "platform/codepage.h"
#include "platform/desktop/window.h"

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

template <class Entry>
void Log(std::vector<Entry>& log, Entry entry) {
  if (log.size() >= kMostLogged) log.erase(log.begin(), log.begin() + kMostLogged / 2);
  log.push_back(std::move(entry));
}

// The modal windows of a thread that are open, from the innermost outwards.
struct Opened {
  Opened(Modal& a_modal, ModalInfo an_info)
      : modal(a_modal), info(std::move(an_info)), outer(std::exchange(innermost, this)) {}
  Opened(const Opened&) = delete;
  ~Opened() { innermost = outer; }

  static inline thread_local Opened* innermost = nullptr;
  Modal& modal;
  const ModalInfo info;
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

void LogUnanswered(const ModalInfo& info) {
  std::function<void(const ModalInfo&)> tell;
  {
    DesktopLock lock;
    Log(TheScript().unanswered, info);
    tell = TheScript().on_unanswered;
  }
  if (tell) tell(info);
}

}  // namespace

bool Modal::Run(ModalInfo info, const std::function<bool()>& is_over,
                const std::function<bool(Message&)>& take) {
  Opened opened(*this, std::move(info));
  TellHook(opened.info);
  return RunModalLoop(is_over, take);
}

bool RunNextStep(bool in_modal_loop) {
  if (!in_modal_loop || !Opened::innermost) return false;
  driver::Step step;
  {
    DesktopLock lock;
    auto& steps = TheScript().steps;
    if (steps.empty()) return false;
    step = std::move(steps.front());
    steps.pop_front();
  }
  step(Opened::innermost->info);
  return true;
}

bool DismissUnanswered(bool in_modal_loop) {
  Opened* opened = Opened::innermost;
  if (!in_modal_loop || !opened) return false;
  if (!std::exchange(opened->is_unanswered, true)) LogUnanswered(opened->info);
  opened->modal.Dismiss();
  return true;
}

void LogMenu(driver::LoggedMenu menu) {
  DesktopLock lock;
  Log(TheScript().menus, std::move(menu));
}

void LogDialog(driver::LoggedDialog dialog) {
  DesktopLock lock;
  Log(TheScript().dialogs, dialog);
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
