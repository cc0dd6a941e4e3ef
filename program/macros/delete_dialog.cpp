// The dialog in which the user deletes a macro-command.
#include "environment/windows/dialog_base.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/format.h"
#include "program/actions/handlers.h"
#include "program/macros/macro.h"
#include "resources/macros.h"
#include "zqkrnl/db.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/tasks.h"

using namespace platform;

namespace {

constexpr uint32_t kNotDeleted = Place(Module::MACDEL, 0);
constexpr uint32_t kMostListed = 64, kMostQuestion = 64;

struct _MacroDelTaskS {
  uint32_t menu_kind = 0;
  std::vector<uint32_t> listed;  // menu ids, by row
};
InstanceTable<_MacroDelTaskS> tasks;

constexpr TwoLanguages kQuestion = {u"Effacer \"%s\" ?", u"Erase \"%s\"?"};

// Returns whether the user may delete a macro-command. A stored one is taken from all who have it: he needs
// the rights to make it and to save it for as many, and has to agree.
bool MayErase(const _MacroS& macro) {
  if (macro.scope == kMacroUnsaved) return true;
  const bool is_simple = macro.type == kMacroSimpleSelection;
  if (actions::IsRefused(is_simple ? kActCreateSimpleSearch : kActCreateComplexSearch)) return false;
  if (macro.scope > macros::HighestLevel()) {
    actions::TellThatRightIsMissing();
    return false;
  }
  char16_t question[kMostQuestion];
  FormatInto(question, kQuestion.Now(), {macros::CaptionOf(macro).c_str()});
  return MboxAskYNU(question, true) == 0;
}

// Deletes a macro-command. It leaves the menu even when the repository refuses; the next start then brings it
// back.
void Erase(uint32_t menu_id) {
  if (!macros::Find(menu_id)) return;
  const int32_t scope = MacroGetMacroScopeU(menu_id);
  if (scope != kMacroUnsaved) Expect(MacroDelMacroFromVltF(menu_id), kNotDeleted);
  MacroDelMacroF(menu_id);
  if (scope != kMacroUnsaved && scope != kMacroScopeOption)
    PrgChgPrgLastModifDateF(DbVltConnH(), PrgGetSysNamePsz(), PrgGetNamePsz(), nullptr);
}

}  // namespace

ResultCode MacroDelInitTaskF(uint32_t instance) { return tasks.Make(instance); }

void MacroOpenDelMacroDlgV(uint32_t menu_kind) {
  _MacroDelTaskS* task = tasks.Current();
  if (!task) return;
  task->menu_kind = menu_kind;
  ShowDialog(kDeleteMacroDialog, macros::MainWindow(), MacroProcessDelMacroDlgV);
}

void MacroFillDelMacroListV(WindowHandle dialog, uint32_t menu_kind) {
  _MacroDelTaskS* task = tasks.Current();
  if (!task) return;
  SendDlgItemMessageW(dialog, kMacroDialogList, LB_RESETCONTENT, 0, 0);
  task->listed.clear();
  for (uint32_t position = 1; position <= kMostListed; ++position) {
    const _MacroS* macro = macros::Find(MacroFindMacroByTypeByPosU(menu_kind, position));
    if (!macro) break;
    const std::u16string caption = macros::CaptionOf(*macro);
    const char16_t* label = caption.empty() ? u"???" : caption.c_str();
    if (SendDlgItemMessageW(dialog, kMacroDialogList, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(label)) >= 0)
      task->listed.push_back(macro->menu_id);
  }
}

int64_t MacroProcessDelMacroDlgV(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  const _MacroDelTaskS* task = tasks.Current();
  if (!task) return false;
  if (message == WM_INITDIALOG) MacroFillDelMacroListV(dialog, task->menu_kind);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;

  const auto id = static_cast<int32_t>(LowWord(wparam));
  if (id == IDCANCEL) EndDialog(dialog, 0);
  if (id == kDeleteMacroErase || (id == kMacroDialogList && HighWord(wparam) == LBN_DBLCLK)) {
    const int64_t row = SendDlgItemMessageW(dialog, kMacroDialogList, LB_GETCURSEL, 0, 0);
    if (row < 0 || row >= std::ssize(task->listed)) return true;
    const uint32_t menu_id = task->listed[row];
    if (const _MacroS* macro = macros::Find(menu_id); macro && !MayErase(*macro)) return true;
    Erase(menu_id);
    EndDialog(dialog, 0);
  }
  return true;
}
