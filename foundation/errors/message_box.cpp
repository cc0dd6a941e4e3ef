// Message boxes. Every box of the kernel passes through MboxDispMBoxU:
//
//   callbacks  ->  the host's own message box  ->  the desktop's box  ->  the style's default answer
//
// Each of them can answer the box in place of those that follow.
#include "zqkrnl/mbox.h"

#include <iterator>

#include "foundation/errors/held_messages.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/memory/lack_of_memory.h"
#include "foundation/text/format.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/dialogs/message_box.h"
#include "platform/desktop/dialogs/unseen.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/wut.h"

namespace {

// Guards the callback list and the count of walks, which threads share.
class OtherThreadLock {
 public:
  OtherThreadLock() { MisLockOtherThreadV(); }
  ~OtherThreadLock() { MisUnlockOtherThreadV(); }
  OtherThreadLock(const OtherThreadLock&) = delete;
};

// Lets other threads go on while a callback runs, since it may ask a user.
class OtherThreadsGoOn {
 public:
  // The reverse of a lock: it releases on construction and takes again on destruction, so it may
  // only be created while the thread holds the lock.
  OtherThreadsGoOn() { MisUnlockOtherThreadV(); }
  ~OtherThreadsGoOn() { MisLockOtherThreadV(); }
  OtherThreadsGoOn(const OtherThreadsGoOn&) = delete;
};

// The registered callbacks, in order. They may be removed while they run, also by themselves and by other
// threads, and boxes that they show start walks of their own: while a walk is on, removed nodes stay linked
// without a function.
_MboxCallBackS* first_callback = nullptr;
uint32_t walks = 0;

// Runs only when no walk is on, because a walk keeps pointers to nodes. `link` points to the
// pointer that leads to the node, so the first node is unlinked like any other.
void FreeRemovedCallbacks() {
  for (_MboxCallBackS** link = &first_callback; *link;) {
    _MboxCallBackS* node = *link;
    if (node->function) {
      link = &node->next;
    } else {
      *link = node->next;
      platform::PlainFree(node);
    }
  }
}

// The walk that ends last frees the removed nodes. With two nested walks the count falls from 2 to
// 1, which frees nothing, and then to 0.
class CallbackWalk {
 public:
  CallbackWalk() { ++walks; }
  ~CallbackWalk() {
    if (--walks == 0) FreeRemovedCallbacks();
  }
  CallbackWalk(const CallbackWalk&) = delete;
};

// Asks each callback that was registered at the start, also after one has refused. Returns true when the box
// may be shown.
bool AskCallbacks(const char16_t* title, const char16_t* text, uint32_t style, uint32_t& answer) {
  // The lock comes before the walk, so that it is released after it: the count and the freeing in
  // the walk's destructor still need it.
  OtherThreadLock lock;
  CallbackWalk walk;
  // The answer is set first, so that it has a value even when a callback refuses the box without
  // giving one.
  answer = static_cast<uint32_t>(PrgGetMessageBoxDefAnsI(style));
  // Callbacks added during the walk go behind this node and are not asked. The node itself can be
  // removed but not freed while the walk is on.
  _MboxCallBackS* last = first_callback;
  while (last && last->next) last = last->next;

  bool show = true;
  for (_MboxCallBackS* node = first_callback; node; node = node == last ? nullptr : node->next) {
    // Copied under the lock, since the node may lose its function while the callback runs.
    const MboxCallBack function = node->function;
    if (!function) continue;
    // Ends with the loop's body, so the lock is held again when the loop reads the next node.
    const OtherThreadsGoOn thinking;
    if (!function(node->id, title, text, style, &answer)) show = false;
  }
  return show;
}

bool IsChildWindow(WindowHandle window) {
  return platform::GetWindowLongPtrW(window, platform::GWL_STYLE) & WS_CHILD;
}

// Returns the window that has the keyboard, or the top-level window that it is a part of.
WindowHandle FindOwner() {
  WindowHandle focus = platform::GetFocus();
  if (!focus) return MisGetFatherWndH();
  WindowHandle window = focus;
  while (window && IsChildWindow(window)) window = platform::GetParent(window);
  // The climb ends with null when a child window has no parent; the window with the keyboard then
  // serves as owner.
  return window ? window : focus;
}

// The language is only asked once the instance is initialized; until then the buttons are English.
platform::Language LanguageOfButtons() {
  const bool is_french = MisIsInstInitializedB() && EnvGetCurLangU() == 1;
  return is_french ? platform::Language::kFrench : platform::Language::kEnglish;
}

uint32_t ShowBox(const char16_t* title, const char16_t* text, uint32_t style) {
  WindowHandle owner = nullptr;
  // The owner stays null if the search does not finish.
  AsFarAsMemoryGoes([&] { owner = FindOwner(); });
  PrgMessageBoxFunc host_box = nullptr;
  void* context = nullptr;
  PrgGetRedirectFuncV(&host_box, nullptr, nullptr, nullptr, nullptr, &context);
  // The host's function takes the text before the title, the other way round than this one.
  if (host_box) return static_cast<uint32_t>(host_box(context, owner, text, title, style));
  bool is_interactive = false;
  AsFarAsMemoryGoes([&] { is_interactive = WutIsProcessInteractiveB(); });
  if (is_interactive)
    return static_cast<uint32_t>(platform::MessageBoxIn(LanguageOfButtons(), owner, text, title, style));
  // Nobody can answer here, so the style's default counts as the answer, and it is passed on
  // together with the text.
  const int32_t answer = PrgGetMessageBoxDefAnsI(style);
  AsFarAsMemoryGoes([&] { platform::TellUnseen(title, {text}, answer); });
  return static_cast<uint32_t>(answer);
}

bool HasMainWindow() {
  _MasterS* master = MisFindCurMasterP();
  return master && master->main_window;
}

// Returns the application's text of that name, or "???" when there is none.
const char16_t* GlobalText(const char16_t* atom, ResultCode& result) {
  const char16_t* text = nullptr;
  result = AtomGetTxtF(atom, 0, &text, kAtomGlobalText);
  return result == kSuccess ? text : u"???";
}

}  // namespace

// A box that offers a choice is shown at once, because its caller needs the answer; messages that
// wait come before it. A box with only OK may be held back, and its callbacks are then asked when
// it is shown, not now.
uint32_t MboxDispMBoxU(const char16_t* title, const char16_t* text, uint32_t style) {
  constexpr uint32_t kButtons = 7;
  if ((style & kButtons) != kButtonsOk) {
    HeldMessages::ShowAllBefore();
  } else if (HeldMessages::Hold([&] {
               // The texts are copied because the caller's buffers may be gone by then. The later
               // call comes from HeldMessages::Show, which has switched holding off, so it passes
               // on to the callbacks.
               return [title = std::u16string(platform::TextOrEmpty(title)),
                       text = std::u16string(platform::TextOrEmpty(text)),
                       style] { MboxDispMBoxU(title.c_str(), text.c_str(), style); };
             })) {
    return kAnswerOk;
  }
  uint32_t answer;
  if (AskCallbacks(title, text, style, answer)) {
    // Callbacks have received the caller's whole text; the box gets a copy that has to fit into
    // 1025 units.
    char16_t shown[kMostMessageLength + 1] = u"";
    StrNCopyRTrimV(text, shown, std::size(shown));
    answer = ShowBox(title, shown, style);
  }
  WutResetCurCursV();
  return answer;
}

void MboxDispTxtV(const char16_t* text) { MboxDispMBoxU(PrgGetFullNamePsz(), text, kIconInformation); }

// The application can refuse the text in the event. In that case, and when the text does not
// exist, no box appears.
void MboxDispTxtWithAtomV(const char16_t* atom) {
  if (PrgTriggerEventUl(kEventGlobalText, atom, nullptr) != kProgrammerRefused) {
    const char16_t* text = nullptr;
    if (AtomGetTxtF(atom, 0, &text, kAtomGlobalText) == kSuccess) MboxDispTxtV(text);
  }
  WutResetCurCursV();
}

// Returns 0 for OK and 1 for any other answer. Without a main window nobody is asked, and the
// result is the same as for OK.
uint32_t MboxAskU(const char16_t* text) {
  if (!HasMainWindow()) return 0;
  return MboxDispMBoxU(PrgGetFullNamePsz(), text, kButtonsOkCancel | kIconQuestion) != kAnswerOk;
}

// Returns 0 for Yes and 1 for any other answer. Without a main window it returns 1, as for No,
// unlike MboxAskU.
uint32_t MboxAskYNU(const char16_t* text, uint32_t default_no) {
  if (!HasMainWindow()) return 1;
  uint32_t style = kButtonsYesNo | kIconQuestion | (default_no ? kSecondButtonDefault : kButtonsOk);
  return MboxDispMBoxU(PrgGetFullNamePsz(), text, style) != kAnswerYes;
}

uint32_t MboxAskWithAtomU(const char16_t* atom) {
  ResultCode result;
  const char16_t* text = GlobalText(atom, result);
  if (result != kSuccess)
    ReportInternalError(Place(Module::MBOXMAIN, 0), u"Err = %d. Atom name = %s", {result, atom});
  return MboxAskU(text);
}

uint32_t MboxAskYNWithAtomU(const char16_t* atom, uint32_t default_no) {
  ResultCode result;
  const char16_t* text = GlobalText(atom, result);
  Expect(result, Place(Module::MBOXMAIN, 1));
  return MboxAskYNU(text, default_no);
}

int32_t MboxDispVATxtWithInstResF(ModuleHandle module, uint32_t number, ...) {
  char16_t* format = WutAllocTxtFromInstResPsz(module, number);
  if (!format) return 0;
  va_list list;
  va_start(list, number);
  // The list carries no types of its own, so the format goes along with it.
  VariableArguments arguments(format, list);
  va_end(list);
  int32_t answer = ShowText(format, nullptr, 0, arguments);
  Expect(MemFreeF(format), Place(Module::MBOXMAIN, 2));
  return answer;
}

int32_t MboxDispVATraceTxtF() { return 0; }

// ---- Callbacks

_MboxCallBackS* MboxFindCallBackNodeP(uint32_t id) {
  // During a walk a removed node is still linked, so the id alone does not identify a registered
  // callback. This function takes no lock; its callers here hold it.
  _MboxCallBackS* node = first_callback;
  while (node && !(node->id == id && node->function)) node = node->next;
  return node;
}

MboxCallBack MboxFindCallBackPt(uint32_t id) {
  OtherThreadLock lock;
  _MboxCallBackS* node = MboxFindCallBackNodeP(id);
  return node ? node->function : nullptr;
}

void MboxAddCallBackV(uint32_t id, MboxCallBack function) {
  if (!function) return;
  OtherThreadLock lock;
  // A known id keeps its place in the order and only changes its function. An id removed during a
  // walk is not found here and gets a new node at the end.
  if (_MboxCallBackS* node = MboxFindCallBackNodeP(id)) {
    node->function = function;
    return;
  }
  auto node = static_cast<_MboxCallBackS*>(platform::PlainMalloc(sizeof(_MboxCallBackS)));
  if (!node) return;
  *node = {nullptr, id, function};
  _MboxCallBackS** link = &first_callback;
  while (*link) link = &(*link)->next;
  *link = node;
}

ResultCode MboxRemoveCallBackF(uint32_t id) {
  OtherThreadLock lock;
  _MboxCallBackS* node = MboxFindCallBackNodeP(id);
  if (!node) return kNotFound;
  // If a callback removes itself, the walk count is at least 1: the node stays linked so that the
  // walk can go on from it, and is freed when the last walk ends.
  node->function = nullptr;
  if (walks == 0) FreeRemovedCallbacks();
  return kSuccess;
}

// Asks the callbacks without showing a box. The answer is overwritten in either case, at least
// with the style's default.
int32_t MboxCallRedirectFuncB(const char16_t* title, const char16_t* text, uint32_t style, uint32_t* answer) {
  return AskCallbacks(title, text, style, *answer);
}
