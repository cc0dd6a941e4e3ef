// The messages that the host's main window passes on.
#include "environment/windows/window_state.h"
#include "fields/definitions/field.h"
#include "platform/desktop/desktop.h"
#include "program/actions/handlers.h"
#include "program/runtime/transactions.h"
#include "siblings/forms.h"
#include "siblings/local_communication.h"
#include "siblings/optional.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/sbox.h"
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

void PrepareEditMenu(WindowHandle window) {
  Form* form = FormWithFocusH();
  const bool is_read_only = FormGetStyleU(form) & kFormReadOnlyGrid;
  EnableCategory(kActCategoryCopy, form);
  EnableCategory(kActCategoryForm, form && !is_read_only);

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

void PrgOnInitMenuPopupV(WindowHandle window, void* menu) {
  const _ActionS* action = MenuFindActionByMenuHndH(menu);
  if (!action) return;
  switch (PrgTriggerEventUl(kEventBeforeAction, EventNumber(ActGetIdU(action)), action)) {
    case kActRecordMenu:
    case kActSearchMenu:
    case kActSelectionMenu:
      return EnableCategory(kActCategoryCommit, IsDataWorkPending());
    case kActEditMenu:
      return PrepareEditMenu(window);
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
  if (IsDataWorkPending()) CommitOrReport(DbDataConnH());
  return 0;
}

int64_t PrgOnCommitStateChangeMsgL(WindowHandle window) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return 0;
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
  _FldS* field = FormCurFldH(FormWithFocusH());
  const bool has_choices = field && FldIsChoiceAvailableB(field);
  const bool is_memo = field && FldIsMemoTypeB(field);
  program->choice_field = has_choices ? field : nullptr;
  EnableCategory(kActCategoryChoice, has_choices);
  EnableCategory(kActCategoryMemo, is_memo);
  return 0;
}

void PrgOnSysColorChangeV() {
  WndUtilRebuildSystemBrushes();
  WutSysColorChangeV();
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
