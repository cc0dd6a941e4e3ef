// The messages that the host's main window passes on.
#include "environment/colours.h"
#include "environment/settings.h"
#include "environment/windows/window_state.h"
#include "fields/definitions/field.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/graphics.h"
#include "program/actions/handlers.h"
#include "program/runtime/transactions.h"
#include "siblings/forms.h"
#include "siblings/local_communication.h"
#include "siblings/optional.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/desktop.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgloop.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/vsw.h"
#include "zqkrnl/wutwindow.h"

namespace {

using namespace siblings;
using actions::At;

void EnableCategory(uint32_t category, bool enabled) {
  if (enabled) {
    ActCatEnableAllActionV(category);
  } else {
    ActCatDisableAllActionV(category);
  }
}

bool ClipboardHoldsEither(WindowHandle window, uint32_t format, uint32_t other_format) {
  if (!platform::OpenClipboard(window)) return false;
  const bool holds =
      platform::IsClipboardFormatAvailable(format) || platform::IsClipboardFormatAvailable(other_format);
  platform::CloseClipboard();
  return holds;
}

// Returns whether the form shows a report or a file, which is read or edited in front of the record. A memo's
// text is part of the record.
bool ShowsOtherText(Form* form) {
  const _VsEdtS* editor = VswFindVsEdtH(FormWindowH(form));
  return editor && editor != FieldTask()->memo.editor;
}

void PreparePasting(WindowHandle window) {
  Form* form = FormWithFocusH();
  const bool is_read_only = FormGetStyleU(form) & kFormReadOnlyGrid;
  const uint32_t control = FormGetCurCtlKindU(form);
  bool can_paste = false;
  if (control == kCtlPicture) {
    can_paste = ClipboardHoldsEither(window, platform::CF_DIB, platform::CF_BITMAP);
  } else if (control != 0 || !is_read_only) {
    can_paste = ClipboardHoldsEither(window, platform::CF_TEXT, platform::CF_OEMTEXT);
  }
  EnableCategory(kActCategoryPaste, can_paste);
}

void LoadChainMenuOnce() {
  _PrgInstS* program = CurrentProgram();
  if (!program || std::exchange(program->chain_menu_loaded, true)) return;
  if (MenuLoadChainMenuFromVltF(PrgGetSysNamePsz(), PrgGetDefChainMenuPsz()) != kSuccess)
    MenuLoadChainMenuFromVltF(u"$SYSTEM", u"MENU");
}

}  // namespace

int64_t PrgMainWindowProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return WutDefWindowProcL(window, message, wparam, lparam);
  const auto low_word = static_cast<uint16_t>(wparam);
  switch (message) {
    case WM_COMMAND:
      return PrgProcessActionL(low_word, lparam);
    case WM_SYSCOMMAND:
      if (wparam == kAboutCommand) return PrgProcessActionL(low_word, lparam);
      break;
    case WM_INITMENUPOPUP:
      PrgOnInitMenuPopupV(window, reinterpret_cast<void*>(wparam));
      return 0;
    case WM_MENUCHAR:
      return PrgOnMenuCharL(window, low_word, reinterpret_cast<void*>(lparam));
    case WM_MEASUREITEM:
      if (auto* item = reinterpret_cast<_MeasureItemS*>(lparam); item->type == ODT_MENU)
        MenuMeasureChainMenuItemV(window, item);
      return true;
    case WM_DRAWITEM:
      if (auto* item = reinterpret_cast<_DrawItemS*>(lparam); item->type == ODT_MENU)
        MenuDrawChainMenuItemV(window, item);
      return true;
    case WM_TIMER:
      return PrgOnTimerV(window, wparam);
    case WM_ACTIVATEAPP:
      return PrgOnActivateAppV(window, wparam != 0, static_cast<uint32_t>(lparam));
    case WM_SYSCOLORCHANGE:
      PrgOnSysColorChangeV();
      return 0;
    case PRGM_INFOCHANGED:
      return PrgOnInfoChgMsgL();
    case DBM_COMMITSTATE:
      return PrgOnCommitStateChangeMsgL(window);
    case kCommMessage:
      return PrgOnLocalCommMsgL(window, wparam, lparam);
    case platform::WM_QUERYENDSESSION:
      return PrgCloseB(window, 0);
    case WM_CLOSE:
      if (!program->is_closed) program->is_closed = PrgCloseB(window, 0);
      platform::PostMessageW(window, 0, 0, 0);  // wakes the loop
      return 0;
  }
  return WutDefWindowProcL(window, message, wparam, lparam);
}

// Handles messages until the program is closed. No WM_QUIT ends this: the kernel's loop would never forget
// it, and another program may follow.
void PrgServeUserV() {
  while (CurrentProgram() && !CurrentProgram()->is_closed && PrgMsgLoopB(true, true)) {
  }
}

void PrgOnInitMenuPopupV(WindowHandle window, void* menu) {
  const _ActionS* action = MenuFindActionByMenuHndH(menu);
  if (!action) return;
  PrgOnInfoChgMsgL();
  switch (PrgTriggerEventUl(kEventBeforeAction, EventNumber(ActGetIdU(action)), action)) {
    case kActRecordMenu:
    case kActSearchMenu:
    case kActSelectionMenu:
      return EnableCategory(kActCategoryCommit, IsDataWorkPending());
    case kActEditMenu:
      return PreparePasting(window);
    case kActChainMenu:
      return LoadChainMenuOnce();
  }
}

int64_t PrgOnMenuCharL(WindowHandle, uint32_t character, void* menu) {
  const _ActionS* action = MenuFindActionByMenuHndH(menu);
  if (!action || platform::TextOrEmpty(ActGetNamePsz(action)) != kChainMenuName) return 0;
  const uint32_t position = MenuFindChainMenuPosU(character);
  return position == kNoPosition ? 0 : position | platform::MNC_EXECUTE << 16;
}

int64_t PrgOnTimerV(WindowHandle, uint64_t id) {
  if (id != kCommitTimer)
    return static_cast<int64_t>(PrgTriggerEventUl(kEventTimer, EventNumber(id), nullptr));
  // Timers get through message boxes: the work may be half done, or about to be cancelled.
  if (Program().record_writes > 0) return 0;
  if (IsDataWorkPending() || IsPendingChangeLost()) CommitOrReport(DbDataConnH());
  return 0;
}

int64_t PrgOnCommitStateChangeMsgL(WindowHandle window) {
  _PrgInstS* program = CurrentProgram();
  // While work is pending in another database, or a change is lost, the timer goes on, which commits that
  // work or tells of the loss.
  if (!program || IsDataWorkPending() || IsPendingChangeLost()) return 0;
  program->pending_change = {};
  ActCatDisableAllActionV(kActCategoryCommit);
  if (Program().commit_delay > 0) platform::KillTimer(window, kCommitTimer);
  return 0;
}

int64_t PrgOnActivateAppV(WindowHandle, bool activated, uint32_t other_thread) {
  Form* form = FormWithFocusH();
  FormAppActivateV(form, activated);
  const FieldRef field(FormCurFldH(form));
  if (field && !activated) RaiseForFormField(kEventFldLeft, form, field.Get());
  uint64_t answer =
      PrgTriggerEventUl(kEventActivateProgram, EventNumber(activated), EventNumber(other_thread));
  if (field && activated) answer = RaiseForFormField(kEventFldEntered, form, field.Get());
  return static_cast<int64_t>(answer);
}

int64_t PrgOnLocalCommMsgL(WindowHandle, uint64_t wparam, int64_t lparam) {
  if (wparam != kCommPacketWaits) return 0;
  const auto request = static_cast<uint64_t>(lparam);
  alignas(uint64_t) uint8_t packet[1312] = {};
  alignas(uint64_t) uint8_t answer[512] = {};
  if (CommReadPacket(request, packet, sizeof packet) != kSuccess) return 0;
  Expect(CsAnswerPacketF(packet, answer), At(30));

  const WindowServiceState* state = window_service_states.Current();
  const CommHandle channel = state ? state->channel : nullptr;
  if (!channel) ReportAndBreak(kBadHandle, At(31));
  return CommAnswerPacket(channel, request, packet, sizeof packet);
}

int64_t PrgOnInfoChgMsgL() {
  _PrgInstS* program = CurrentProgram();
  if (!program) return 0;
  Form* form = FormWithFocusH();
  const bool is_on_record = !ShowsOtherText(form), is_read_only = FormGetStyleU(form) & kFormReadOnlyGrid;
  EnableCategory(kActCategoryCopy, form);
  EnableCategory(kActCategoryForm, form && is_on_record && !is_read_only);
  EnableCategory(kActCategoryCardInMemory, is_on_record);
  if (SboxGetNbOfCardIdUl() > 0) EnableCategory(kActCategoryCardInDb, is_on_record);

  _FldS* field = FormCurFldH(form);
  const bool has_choices = field && FldIsChoiceAvailableB(field);
  const bool is_memo = field && FldIsMemoTypeB(field);
  program->choice_field = has_choices ? field : nullptr;
  EnableCategory(kActCategoryChoice, has_choices);
  EnableCategory(kActCategoryMemo, is_memo);
  return 0;
}

void PrgOnSysColorChangeV() {
  WutSysColorChangeV();
  _PrgInstS* program = CurrentProgram();
  if (!program) return;
  ReadColours(CurrentSettings());
  for (void** brush : {&program->list_brush, &program->record_brush}) {
    if (*brush) platform::DeleteObject(std::exchange(*brush, nullptr));
  }
}

void PrgUpdateSBoxTitleV() {
  constexpr size_t kMostLength = 127;
  constexpr std::u16string_view kMark = u"%ld";
  const char16_t* text = nullptr;
  if (!Expect(AtomGetGTxtF(u"$NLL", &text), At(32))) return;

  std::u16string title(platform::TextOrEmpty(text).substr(0, kMostLength));
  for (const uint32_t number : {SboxGetCurPosUl(), SboxGetNbOfCardIdUl()}) {
    const size_t place = title.find(kMark);
    if (place == title.npos) break;
    char16_t digits[12];
    platform::FormatText(digits, std::size(digits), u"%u", number);
    title.replace(place, kMark.size(), digits);
  }
  SbarDispTxtInZone1V(title.c_str());
  SboxSetTitleV(title.c_str());
}
