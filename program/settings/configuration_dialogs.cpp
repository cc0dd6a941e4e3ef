// The dialog that asks for the level and the name of a saved setting, and the one that saves a macro-command.
// The second opens the first, so each has its state on the stack of its caller.
#include <optional>
#include <vector>

#include "environment/levels.h"
#include "environment/windows/dialog_base.h"
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "program/macros/macro.h"
#include "program/runtime/instance.h"
#include "program/settings/saved_settings.h"
#include "resources/configuration.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace saved;

namespace {

constexpr uint32_t kMostLabel = 256;

// A query about the settings of the running program. Its first column is a name.
class NameQuery : public RepositoryQuery {
 public:
  NameQuery() : RepositoryQuery(Here(30)) {}

  bool Prepare(const char16_t* text) {
    if (Open(text)) return false;
    system_.Set(Program().system);
    program_.Set(Program().name);
    Bind(u":LANGUE", EnvGetCurLangPsz(), kFldNumber);  // not every text has it
    const ResultCode result = BindAll({{u":APPSYSTNAME", system_.text}, {u":APPNAME", program_.text}});
    return Expect(result ? result : DefineAll(name), Here(31));
  }

  const char16_t* program() const { return program_.text; }

  siblings::DbText<kMostLevelName> name;

 private:
  KeyText<kMostModuleName> system_, program_;
};

bool HasSetting(NameQuery& query, int32_t level) {
  // At these two levels layouts lie in files, and the other settings in the repository.
  if (level == kCfgWorkstation && PersLocalCfgFileExistsB(Program().system, Program().name)) return true;
  if (level == kCfgUser && PersLocalUsrCfgFileExistsB(Program().system, Program().name)) return true;
  const NumberText number(static_cast<uint32_t>(level));
  ResultCode result = query.BindAll(
      {{u":ACCESS", number.text, kFldNumber}, {u":RELNAME", NameAtLevel(level, query.program())}});
  if (!result) result = DbExecF(query);
  return !Expect(result, Here(32)) || DbFetchF(query) != kNotFound;
}

struct LevelDialog {
  const char16_t* title;
  const char16_t* names_atom = nullptr;
  const char16_t* existence_query = nullptr;
  uint32_t prompt = kCfgNoPrompt;
  int32_t level = kCfgNoLevel;
  int32_t highest_level = kCfgSystem;
  std::optional<std::u16string> allowed_levels = {};  // each level is a digit
  char16_t name[kMostLevelName + 1] = {};

  void TakeRights(const char16_t* right, const char16_t* levels_right) {
    const char16_t* levels = nullptr;
    if (levels_right &&
        ProtGetAssignValF(PrgGetCurProfileH(), u"$SYSTEM", levels_right, &levels) == kSuccess && levels &&
        !wcsstr(levels, u"-1")) {
      allowed_levels = levels;
    } else {
      highest_level = ProtGetAssignValNumL(PrgGetCurProfileH(), u"$SYSTEM", right);
    }
  }

  int32_t Ask(uint32_t dialog, char16_t* answer = nullptr, uint32_t most = 0) {
    const auto result =
        static_cast<int32_t>(ShowDialog(dialog, ProgramMainWindow(), PrgCfgFullDlgBoxProcB, this));
    if (answer) {
      FillWithBlanks(answer + CopyCut(answer, size_t{most} + 1, name), answer + most);
      answer[most] = 0;
    }
    return result;
  }

  void Open(Handle dialog) const {
    if (title) SetWindowTextW(dialog, title);
    for (uint32_t message : {+EM_LIMITTEXT, +CB_LIMITTEXT})
      SendDlgItemMessageW(dialog, kCfgNameBox, message, kMostLevelName, 0);
    EnableLevels(dialog);
    for (int32_t of = kCfgWorkstation; of <= kCfgCompany; ++of) {
      const int32_t note = kCfgWorkstationNote + of - kCfgWorkstation;
      char16_t format[kMostLabel + 1] = {}, text[kMostLabel + 1];
      GetDlgItemTextW(dialog, note, format, std::size(format));
      FormatInto(text, format, {NameAtLevel(of)});
      SetDlgItemTextW(dialog, note, text);
    }
    char16_t text[kMostLabel];
    if (prompt && WutGetTxtFromInstResF(nullptr, prompt, text, kMostLabel - 1) == kSuccess)
      SetDlgItemTextW(dialog, kCfgPromptLabel, text);
  }

  void Click(Handle dialog, int32_t id) {
    if (id >= kCfgFirstLevelButton && id <= kCfgFirstLevelButton + kCfgSystem) {
      if (!IsWindowEnabled(GetDlgItem(dialog, id))) return;
      CheckRadioButton(dialog, kCfgFirstLevelButton, kCfgFirstLevelButton + kCfgSystem, id);
      level = id - kCfgFirstLevelButton;
    } else if (id == IDCANCEL || id == kCfgCancelButton) {
      EndDialog(dialog, kCfgNoLevel);
    } else if (id == IDOK && level == kCfgNoLevel) {
      constexpr TwoLanguages kText = {u"Choisissez d'abord un niveau.", u"Choose a level first."};
      ShowText(kText.Now(), nullptr, kIconExclamation, {});
    } else if (id == IDOK && (level != kCfgOption || TakeName(dialog))) {
      EndDialog(dialog, level);
    }
  }

 private:
  bool IsAllowed(int32_t which) const {
    return which <= highest_level &&
           (!allowed_levels ||
            allowed_levels->find(static_cast<char16_t>(u'0' + which)) != std::u16string::npos);
  }

  void EnableLevels(Handle dialog) const {
    const bool has_names = !names_atom || PrgCfgFillNameListU(dialog, names_atom) > 0;
    EnableWindow(GetDlgItem(dialog, kCfgNameBox), has_names && IsAllowed(kCfgOption));
    EnableWindow(GetDlgItem(dialog, kCfgFirstLevelButton), has_names && IsAllowed(kCfgOption));
    NameQuery query;
    const bool must_exist = existence_query && query.Prepare(existence_query);
    for (int32_t which = kCfgWorkstation; which <= kCfgSystem; ++which) {
      const bool is_offered = IsAllowed(which) && (!must_exist || HasSetting(query, which));
      EnableWindow(GetDlgItem(dialog, kCfgFirstLevelButton + which), is_offered);
    }
  }

  bool TakeName(Handle dialog) {
    if (names_atom) {
      const int64_t row = SendDlgItemMessageW(dialog, kCfgNameBox, CB_GETCURSEL, 0, 0);
      if (row < 0) {
        MessageBeep(0);
        return false;
      }
      SendDlgItemMessageW(dialog, kCfgNameBox, CB_GETLBTEXT, row, reinterpret_cast<int64_t>(name));
    } else {
      GetDlgItemTextW(dialog, kCfgNameBox, name, std::size(name));
      if (TrimRight(name).empty()) {
        ShowAtomMessage(u"$MACRO_MISS_OPT_NAME", {}, kIconExclamation);
        SetFocus(GetDlgItem(dialog, kCfgNameBox));
        return false;
      }
    }
    _wcsupr(name, std::size(name));
    return true;
  }
};

struct SaveMacroDialog {
  const char16_t* program;
  std::vector<uint32_t> menu_ids = {};  // the menu id of each row

  void Open(Handle dialog) {
    for (uint32_t position = 1, count = MacroGetNbOfUnsavedMacroU(); position <= count; ++position) {
      menu_ids.push_back(MacroFindUnsavedMacroByPosU(position));
      SendDlgItemMessageW(
          dialog, kCfgMacroList, LB_ADDSTRING, 0,
          reinterpret_cast<int64_t>(macros::CaptionOf(*macros::Find(menu_ids.back())).c_str()));
    }
    SendDlgItemMessageW(dialog, kCfgMacroList, LB_SETCURSEL, 0, 0);
  }

  void SaveSelected(Handle dialog) const {
    const int64_t row = SendDlgItemMessageW(dialog, kCfgMacroList, LB_GETCURSEL, 0, 0);
    if (row < 0 || row >= std::ssize(menu_ids)) return;
    LevelDialog question = {
        .title = nullptr, .prompt = kCfgPromptSaveMacro, .highest_level = macros::HighestLevel()};
    Expect(AtomGetGTxtF(u"$MSA", &question.title), Here(33));
    const int32_t level = question.Ask(kCfgLoadOrDeleteDialog);
    if (level < 0) return;
    KeyText<kMostModuleName> own_name;
    own_name.Set(program);
    const char16_t* name = level == kCfgOption ? question.name : NameAtLevel(level, own_name.text);
    if (MacroSaveAMacroInVltF(menu_ids[row], program, level, name) == kSuccess) {
      MboxDispTxtWithAtomV(u"$MSO");
    } else {
      ShowAtomMessage(u"$MNS", {}, kIconExclamation);
    }
    EndDialog(dialog, 0);
  }
};

}  // namespace

int32_t PrgCfgOpenCfgDlgI(const char16_t* title, char16_t* name, uint32_t most, const char16_t* names_atom,
                          const char16_t* existence_query, const char16_t* right,
                          const char16_t* levels_right, uint32_t dialog, uint32_t prompt) {
  LevelDialog question = {title, names_atom, existence_query, prompt};
  if (right) question.TakeRights(right, levels_right);
  return question.Ask(dialog, name, most);
}

int32_t PrgCfgOpenMacroDlgI(const char16_t* title, char16_t* name, uint32_t most,
                            const char16_t* names_atom) {
  LevelDialog question = {.title = title, .names_atom = names_atom, .level = kCfgOption};
  return question.Ask(kSelectMacroDialog, name, most);
}

int64_t PrgCfgFullDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  auto* state = DialogState<LevelDialog>(dialog);
  if (!state) return false;
  if (message == WM_INITDIALOG) state->Open(dialog);
  if (message == WM_COMMAND) state->Click(dialog, wparam & 0xFFFF);
  return message == WM_INITDIALOG || message == WM_COMMAND;
}

uint32_t PrgCfgFillNameListU(WindowHandle dialog, const char16_t* names_atom) {
  const char16_t* text;
  if (ResultCode result = AtomGetSqlCmdF(names_atom, &text)) {
    ReportAndBreak(result, Here(34), u"Code=%i, Sql cmd=%s", {result, names_atom});
    return 0;
  }
  SendDlgItemMessageW(dialog, kCfgNameBox, CB_RESETCONTENT, 0, 0);
  NameQuery query;
  if (!query.Prepare(text) || !Expect(DbExecF(query), Here(35))) return 0;
  uint32_t count = 0;
  query.ForEachRow(OnFailure::kInternalError, Here(36), [&]() -> ResultCode {
    SendDlgItemMessageW(dialog, kCfgNameBox, CB_ADDSTRING, 0, reinterpret_cast<int64_t>(query.name.Cut()));
    ++count;
    return kSuccess;
  });
  return count;
}

void PrgCfgSaveMacroDlgV(const char16_t* program) {
  SaveMacroDialog state = {program};
  ShowDialog(kSaveMacroDialog, ProgramMainWindow(), PrgCfgSelMacroDlgBoxProcB, &state);
}

int64_t PrgCfgSelMacroDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  auto* state = DialogState<SaveMacroDialog>(dialog);
  if (!state) return false;
  if (message == WM_INITDIALOG) state->Open(dialog);
  if (message != WM_COMMAND) return message == WM_INITDIALOG;
  const int32_t id = wparam & 0xFFFF;
  const bool is_double_click = id == kCfgMacroList && (wparam >> 16 & 0xFFFF) == LBN_DBLCLK;
  if (id == IDOK || id == kCfgSaveMacroButton || is_double_click) state->SaveSelected(dialog);
  if (id == IDCANCEL || id == kCfgCancelButton) EndDialog(dialog, 1);
  return true;
}
