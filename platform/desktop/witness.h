// Who watches the desktop beside its user, and may act and answer in his place: the tests' driver
// (tests/support/desktop_driver.h). Nobody else does, and the desktop itself keeps nothing of what it shows.
#pragma once

#include <string>
#include <vector>

#include "platform/desktop/desktop.h"

namespace platform {

namespace driver {

enum class ModalKind {
  kDialog,
  kMessageBox,
  kMenu,
  kPrinterProperties,
  kPopup,  // the program waits in a loop of its own while its active window is a pop-up with a caption
};
struct ModalInfo {
  ModalKind kind;
  Handle window;        // for a menu its owner
  uint32_t number = 0;  // that of a dialog's template
  std::u16string title = {}, text = {};
  Handle menu = nullptr;
};

struct LoggedDialog {
  uint32_t number;
  int64_t value;
  bool operator==(const LoggedDialog&) const = default;
};
struct LoggedMenu {
  std::vector<std::u16string> entries;  // all that were shown
  uint32_t choice;                      // 0: dismissed
};

}  // namespace driver

#pragma GCC visibility push(hidden)

struct Window;

class Witness {
 public:
  // ---- In the user's place

  virtual bool ActsWhenIdle() = 0;  // whether ActWhenIdle would do something now
  virtual void ActWhenIdle() = 0;
  virtual bool CanAnswer() = 0;                         // whether it can answer a modal window
  virtual bool TakeStep(const driver::ModalInfo&) = 0;  // false: there is none left
  virtual int32_t AnswerBox() = 0;                      // asked before a box is shown; 0: it is to be shown

  // ---- Watching

  virtual void SeeMessage(const Window&, const Message&, bool is_posted) = 0;
  virtual void SeeOpened(const driver::ModalInfo&) = 0;
  virtual void SeeUnanswered(const driver::ModalInfo&) = 0;
  virtual void SeeBox(Handle owner, const char16_t* title, const char16_t* text, uint32_t style,
                      int32_t answer) = 0;
  virtual void SeeDialog(driver::LoggedDialog) = 0;
  virtual void SeeMenu(driver::LoggedMenu) = 0;
  virtual void SeeMenuBarDrawn() = 0;
  virtual void SeeCursorChange() = 0;
  virtual void HearBeep(uint32_t type) = 0;
  virtual void HearComplaint(const char* text) = 0;  // about what should not happen

 protected:
  ~Witness() = default;
};
extern Witness* witness;  // null: nobody; set before there are windows

#pragma GCC visibility pop

}  // namespace platform
