// The message loop (zqkrnl/prgloop.h). Who may take a message, in this order:
//
//   in design mode the forms > hooks and accelerators of the registered windows, from the message's window
//   upwards > a registered dialog among these > the window's own procedure
#include <algorithm>
#include <atomic>
#include <bit>
#include <optional>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/memory/lack_of_memory.h"
#include "platform/desktop/desktop.h"
#include "platform/reserve.h"
#include "platform/threads.h"
#include "program/runtime/instance.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/ids.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

struct LoopUser {
  WindowHandle window;
  PrgLoopHook hook;
  bool is_dialog;
  void* accelerators;
};

struct IdleItem {
  PrgIdleFunc function;
  bool awake;
};

struct LoopList {
  std::vector<LoopUser> users;
  std::vector<IdleItem> idle_items;  // the newest first
};
InstanceTable<LoopList> loop_lists;

std::atomic<uint32_t> owner_thread;
std::atomic<bool> has_quit;

// Returns the data instance's list, which is made on first use, or null without a data instance.
LoopList* CurrentList() {
  if (!loop_lists.Current() && CurrentProgram()) loop_lists.Make(MisGetCurDataInstIdU());
  return loop_lists.Current();
}

// Returns what is registered for the window, if anything. It is a copy, because hooks register and unregister
// windows.
std::optional<LoopUser> UserOf(WindowHandle window) {
  const LoopList* list = loop_lists.Current();
  if (!list) return {};
  const auto found = std::ranges::find(list->users, window, &LoopUser::window);
  return found == list->users.end() ? std::nullopt : std::optional(*found);
}

IdleItem* IdleItemOf(PrgIdleFunc function) {
  LoopList* list = loop_lists.Current();
  if (!list) return nullptr;
  const auto found = std::ranges::find(list->idle_items, function, &IdleItem::function);
  return found == list->idle_items.end() ? nullptr : &*found;
}

bool IsKey(uint32_t message) { return message >= WM_KEYFIRST && message < WM_KEYLAST; }
bool IsMouse(uint32_t message) { return message >= WM_MOUSEFIRST && message <= 0x20D; }
bool IsPopup(WindowHandle window) { return GetWindowLongPtrW(window, GWL_STYLE) & WS_POPUP; }
bool Floats(WindowHandle window) { return GetPropW(window, u"PROP_ZQFLOAT") == reinterpret_cast<Handle>(1); }

bool FormInDesignTakes(const Message& message) {
  const bool is_input = (message.message >= WM_KEYFIRST && message.message <= WM_CHAR + 1) ||
                        (message.message >= WM_MOUSEFIRST && message.message <= WM_MBUTTONDBLCLK);
  siblings::Form* form = is_input ? siblings::FormOfWndH(message.window) : nullptr;
  return form && CtlGetGrpCtlInstModeU(siblings::FormGetCtlSetH(form)) && siblings::FormDesignHookB(message);
}

bool RegisteredWindowTakes(_MessageS& message) {
  for (WindowHandle window = message.window; window; window = GetParent(window)) {
    if (const std::optional<LoopUser> user = UserOf(window)) {
      if (user->hook && user->hook(window, &message)) return true;
      if (user->accelerators && IsKey(message.message) &&
          TranslateAcceleratorW(window, user->accelerators, std::bit_cast<Message>(message)))
        return true;
    }
    if (IsPopup(window) && !Floats(window)) break;
  }
  return false;
}

bool DialogTakes(Message& message) {
  if (!IsKey(message.message) && !IsMouse(message.message)) return false;
  for (WindowHandle window = message.window; window; window = GetParent(window)) {
    const std::optional<LoopUser> user = UserOf(window);
    if (user && user->is_dialog && IsDialogMessageW(window, message)) return true;
    if (IsPopup(window)) break;
  }
  return false;
}

// Offers a key to the menu while a control of the host's, outside the forms, has the focus. Forms look after
// their own keys.
bool MenuTakes(const Message& message) {
  if (message.message == WM_SYSKEYDOWN && message.wparam != VK_F10)
    return false;  // with Alt another key is meant
  const uint32_t code = siblings::FormKeyCodeU(message.message, message.wparam, message.lparam, nullptr);
  if (code == 0 || siblings::FormOfWndH(message.window) ||
      WutGetTopLevelWndH(message.window) != ProgramMainWindow())
    return false;
  const uint16_t key = siblings::FormShortKeyU(code);
  return key && MenuProcessAccKeyF(key, false) == kSuccess;
}

// Tells the user once each time that memory gets short. What has been typed can still be saved.
void TellWhenMemoryIsShort() {
  static bool is_told = false;  // only the loop's thread comes here
  const bool is_short = !KeepMemoryReserve();
  if (std::exchange(is_told, is_short) || !is_short) return;
  constexpr TwoLanguages kText = {
      u"La mémoire de l'ordinateur est presque épuisée. Enregistrez votre travail, puis fermez d'autres "
      u"programmes.",
      u"The computer's memory is nearly used up. Save your work, and then end other programs."};
  ShowText(kText.Now(), nullptr, kIconExclamation, {});
}

void HandleMessage(Message message) {
  TellWhenMemoryIsShort();
  if (message.message == kMessageOpenDebugger) IdsOpenInfoDlgV();
  if (message.message == kMessageLoadDebugger) IdsInitializeV();
  if (message.window && CurrentProgram()) {
    auto offered = std::bit_cast<_MessageS>(message);
    if (PrgMsgPreTranslateMsgB(&offered)) return;
    message = std::bit_cast<Message>(offered);
    if (DialogTakes(message) || MenuTakes(message)) return;
  }
  if (!ProgramMainWindow()) return;
  TranslateMessage(message);
  DispatchMessageW(message);
}

// Returns whether idle functions are called again after the message. Painting, the caret's blinking and a
// mouse that stands still give them nothing new to do.
bool BeginsIdlePhase(const Message& message) {
  static Message last_move;  // only the loop's thread comes here
  if (message.message != WM_MOUSEMOVE && message.message != WM_NCMOUSEMOVE)
    return message.message != WM_PAINT && message.message != WM_SYSTIMER;
  const Message former = std::exchange(last_move, message);
  return former.message != message.message || former.position.x != message.position.x ||
         former.position.y != message.position.y;
}

void HandleWaitingMessages(bool once) {
  Message message;
  while (PeekMessageW(message, nullptr, 0, 0, PM_REMOVE)) {
    if (message.message == WM_QUIT) return has_quit.store(true);
    HandleMessage(message);
    if (once) return;
  }
}

void WaitAndHandleMessages(bool once) {
  Message message;
  bool idle = true;
  int32_t idle_count = 0;
  for (;;) {
    while (idle && CurrentProgram() && !PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE))
      idle = PrgMsgOnIdleB(idle_count++);
    if (!GetMessageW(message, nullptr, 0, 0)) return has_quit.store(true);
    HandleMessage(message);
    if (once || has_quit) return;
    if (BeginsIdlePhase(message)) {
      idle = true;
      idle_count = 0;
    }
  }
}

}  // namespace

bool PrgMsgLoopB(uint32_t wait, uint32_t once) {
  uint32_t owner = 0;
  if (!owner_thread.compare_exchange_strong(owner, GetCurrentThreadId()) && owner != GetCurrentThreadId())
    return !has_quit;
  // A pass in the middle of some work may have taken WM_QUIT: no second one will come.
  const auto handle_messages = [=] {
    wait && !has_quit ? WaitAndHandleMessages(once) : HandleWaitingMessages(once);
  };
  // After a lack of memory the loop goes on with the next message.
  while (!OrTellLackOfMemory(handle_messages) && !once) {
  }
  return !has_quit;
}

bool PrgMsgPreTranslateMsgB(_MessageS* message) {
  if (!CurrentProgram() || !message) return ReportMissing(Place(Module::PRGMAIN, 10), false);
  const bool taken = (PrgIsInDesignModeB() && FormInDesignTakes(std::bit_cast<Message>(*message))) ||
                     RegisteredWindowTakes(*message);
  siblings::SptResetBreakPointV();
  return taken;
}

bool PrgMsgOnIdleB(int32_t count) {
  const LoopList* list = CurrentList();
  if (!list) return ReportMissing(Place(Module::PRGMAIN, 11), false);
  bool wants_more = false;
  // The functions may unregister themselves and each other.
  for (const IdleItem& listed : std::vector(list->idle_items)) {
    IdleItem* item = IdleItemOf(listed.function);
    if (!item || (!item->awake && count > 0)) continue;
    const bool awake = listed.function(count);
    wants_more |= awake;
    if ((item = IdleItemOf(listed.function))) item->awake = awake;
  }
  return wants_more;
}

ResultCode PrgMsgLoopRegisterUserF(WindowHandle window, PrgLoopHook hook, bool is_dialog,
                                   void* accelerators) {
  LoopList* list = CurrentList();
  if (!list || !IsWindow(window)) return kBadParameter;
  if (UserOf(window)) return kAlreadyExists;
  list->users.push_back({window, hook, is_dialog, accelerators});
  return kSuccess;
}

ResultCode PrgMsgLoopUnregisterUserF(WindowHandle window) {
  if (!UserOf(window)) return kNotFound;
  std::erase_if(CurrentList()->users, [&](const LoopUser& user) { return user.window == window; });
  return kSuccess;
}

ResultCode PrgMsgLoopRegisterIdleF(PrgIdleFunc function) {
  LoopList* list = CurrentList();
  if (!list || !function) return kBadParameter;
  if (IdleItemOf(function)) return kAlreadyExists;
  list->idle_items.insert(list->idle_items.begin(), {function, false});
  return kSuccess;
}

ResultCode PrgMsgLoopUnregisterIdleF(PrgIdleFunc function) {
  if (!IdleItemOf(function)) return kNotFound;
  std::erase_if(CurrentList()->idle_items, [&](const IdleItem& item) { return item.function == function; });
  return kSuccess;
}
