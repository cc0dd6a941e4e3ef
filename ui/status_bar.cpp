// The status bar: the host's window and its main text, which help texts cover without changing it.
#include "foundation/errors/internal_error.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/desktop.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kMostMainText = 132, kMostFieldError = 80;
constexpr uint32_t kMissingAtom = Place(Module::SBARDEF, 0);

struct StatusBar {
  void Show(const char16_t* text) const { SetWindowTextW(window, text); }

  WindowHandle window = nullptr;
  char16_t main_text[kMostMainText + 1] = {};
  bool tells_of_field = false;  // the main text is the error of a field
};
InstanceTable<StatusBar> status_bars;

// The host's functions that take the texts in the place of the window.
struct Redirection {
  Redirection() { PrgGetRedirectFuncV(nullptr, &main_text, &zone_text, nullptr, nullptr, &context); }

  PrgTextFunc main_text = nullptr, zone_text = nullptr;
  void* context = nullptr;
};

}  // namespace

ResultCode SbarInitTaskF(uint32_t instance) {
  return PrgGetBatchModeF() & kBatchNoInterface ? kSuccess : status_bars.Make(instance);
}

void SbarSetSBarWndV(WindowHandle window) {
  if (!MisIsInstInitializedB()) return;
  if (!status_bars.Current()) SbarInitTaskF(MisGetCurDataInstIdU());
  if (StatusBar* bar = status_bars.Current()) bar->window = window;
}

void SbarSetMainTextV(const char16_t* text) {
  if (StatusBar* bar = status_bars.Current()) bar->tells_of_field = false;
  if (const Redirection host; host.main_text) {
    if (text) host.main_text(host.context, text);
  } else if (StatusBar* bar = status_bars.Current()) {
    CopyCut(bar->main_text, TextOrEmpty(text));
    bar->Show(bar->main_text);
  }
}

void SbarDispTxtV(const char16_t* text) {
  if (status_bars.Current()) SbarSetMainTextV(text);
}

void SbarDispErrV(const char16_t* text) {
  if (!status_bars.Current()) return;
  SbarSetMainTextV(text);
  WutBeepV();
}

void SbarCancelErrV() {
  SbarDispTxtV(u"");
  if (const StatusBar* bar = status_bars.Current())
    UpdateWindow(bar->window);  // what follows may wait for long
}

void SbarDispHelpV(const char16_t* text) {
  if (const StatusBar* bar = status_bars.Current()) bar->Show(text ? text : bar->main_text);
}

void SbarDispTxtInZone1V(const char16_t* text) {
  if (!text) text = u"";
  if (const Redirection host; host.zone_text) {
    host.zone_text(host.context, text);
  } else if (const StatusBar* bar = status_bars.Current()) {
    SendMessageW(bar->window, SB_SETTEXT, 1, reinterpret_cast<int64_t>(text));
  }
}

void SbarDispMsgWithAtomV(const char16_t* atom) {
  if (!status_bars.Current()) return;
  if (!atom) return ReportMissing(kMissingAtom);
  const char16_t* text = nullptr;
  if (const ResultCode result = AtomGetGTxtF(atom, &text))
    return ReportAndBreak(kMissingAtom, u"Code=%i, Atom=%s", {result, atom});
  SbarSetMainTextV(text);
}

void SbarDispFldErrByNoF(ResultCode code, _FldS* field) {
  if (!status_bars.Current()) return;
  char16_t text[kMostFieldError + 1];
  ErrBuildFldErrMsgV(code, field, text, std::size(text));
  const char16_t* atom = nullptr;
  ErrGetAnsAtomNameF(code, &atom);
  if (PrgTriggerEventUl(kEventErrorMessage, atom, reinterpret_cast<const void*>(1)) == kProgrammerRefused)
    return;
  if (!text[0]) return;
  SbarDispErrV(text);
  if (StatusBar* bar = status_bars.Current()) bar->tells_of_field = true;
}

void SbarCancelFldErrV() {
  const StatusBar* bar = status_bars.Current();
  if (bar && bar->tells_of_field && !(PrgGetBatchModeF() & kBatchKeepStatusErrors)) SbarCancelErrV();
}
