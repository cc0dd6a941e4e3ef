// Message boxes without a screen, and what of the desktop is not built yet: each answers as without any
// window. Whoever builds one deletes it here.
#include "platform/desktop/window.h"

#include <iterator>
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

std::vector<int32_t>& NextAnswers() {
  static auto* answers = new std::vector<int32_t>;
  return *answers;
}

}  // namespace

int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style) {
  DesktopLock lock;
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
  DesktopLock lock;
  NextAnswers() = std::move(answers);
}

// ---- Not built yet

Handle CreateMenu() { return nullptr; }
Handle CreatePopupMenu() { return nullptr; }
bool DestroyMenu(Handle) { return false; }
bool InsertMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool AppendMenuW(Handle, uint32_t, uint64_t, const char16_t*) { return false; }
bool ModifyMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool DeleteMenu(Handle, uint32_t, uint32_t) { return false; }
int32_t CheckMenuItem(Handle, uint32_t, uint32_t) { return -1; }
int32_t EnableMenuItem(Handle, uint32_t, uint32_t) { return -1; }
int32_t GetMenuStringW(Handle, uint32_t, char16_t*, int32_t, uint32_t) { return 0; }
int32_t GetMenuItemCount(Handle) { return 0; }
Handle GetSubMenu(Handle, int32_t) { return nullptr; }
Handle GetSystemMenu(Handle, bool) { return nullptr; }
bool SetMenu(Handle, Handle) { return false; }
Handle GetMenu(Handle) { return nullptr; }
bool DrawMenuBar(Handle) { return false; }
bool TrackPopupMenu(Handle, uint32_t, int32_t, int32_t, int32_t, Handle, const Rect*) { return false; }
bool TranslateAcceleratorW(Handle, Handle, const Message&) { return false; }
int64_t DialogBoxParamW(Handle, uint32_t, Handle, DialogProcedure, int64_t) { return -1; }
Handle CreateDialogParamW(Handle, uint32_t, Handle, DialogProcedure, int64_t) { return nullptr; }
bool EndDialog(Handle, int64_t) { return false; }
bool IsDialogMessageW(Handle, Message&) { return false; }
bool SetDlgItemTextW(Handle, int32_t, const char16_t*) { return false; }
int32_t GetDlgItemTextW(Handle, int32_t, char16_t*, int32_t) { return 0; }
uint32_t GetDlgItemInt(Handle, int32_t, bool*, bool) { return 0; }
bool CheckDlgButton(Handle, int32_t, uint32_t) { return false; }
uint32_t IsDlgButtonChecked(Handle, int32_t) { return 0; }
bool CheckRadioButton(Handle, int32_t, int32_t, int32_t) { return false; }
int64_t SendDlgItemMessageW(Handle, int32_t, uint32_t, uint64_t, int64_t) { return 0; }
Handle LoadMenuW(Handle, ResourceName) { return nullptr; }
Handle LoadAcceleratorsW(Handle, ResourceName) { return nullptr; }

void DrawMenuBarInto(Handle, Handle, const Rect&) {}
void OpenMenuBar(Handle, char16_t) {}
void OpenMenuAt(Handle, int32_t, Point) {}

}  // namespace platform
