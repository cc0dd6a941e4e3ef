// The user picks a connection and gives its password. What a dialog works on lives on the stack of the call
// that shows it, and is wiped with it.
#include <algorithm>
#include <vector>

#include "environment/connections/catalog.h"
#include "environment/connections/connections.h"
#include "environment/files/paths.h"
#include "environment/settings.h"
#include "environment/windows/dialog_base.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/desktop/measure.h"
#include "platform/files.h"
#include "resources/connections.h"
#include "resources/messages.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::ENVMAIN, number); }

constexpr uint32_t kPasswordTries = 3, kMostChoices = 32767;
constexpr int32_t kColumnGap = 16;  // dialog units
constexpr int64_t kChosen = 0, kNotChosen = 1;

int32_t ControlOf(uint64_t wparam) { return static_cast<uint16_t>(wparam); }
uint32_t NoticeOf(uint64_t wparam) { return static_cast<uint16_t>(wparam >> 16); }

std::u16string Describe(const _CatEntryS& entry, const char16_t* separator) {
  return std::u16string(TextIn(entry.connection_name)).append(separator).append(TextIn(entry.dbms_name));
}

// ---- The password

struct PasswordPrompt {
  const _CatEntryS& entry;

  void Open(Handle dialog) const {
    std::u16string title;
    for (char16_t c : Describe(entry, u"  "))
      title.append(c == u'&' ? 2 : 1, c);  // a single & would underline what follows
    SetDlgItemTextW(dialog, kPasswordFrame, title.c_str());
    SetDlgItemTextW(dialog, kPasswordEdit, u"");
  }

  void Check(Handle dialog) const {
    char16_t typed[std::size(_CatEntryS{}.password)] = u"";
    GetDlgItemTextW(dialog, kPasswordEdit, typed, std::size(typed));
    const bool is_right = OpensEntry(entry, typed);
    explicit_bzero(typed, sizeof typed);
    if (!is_right) MessageBeep(0);
    EndDialog(dialog, is_right ? ResultCode{kSuccess} : kPasswordMistyped);
  }
};

// ---- The choice

bool Fits(const _CatEntryS& entry, uint32_t type_mask) {
  return type_mask == 0 || (entry.connection_type & type_mask) == entry.connection_type;
}

struct Choice {
  const CatalogImage& catalog;
  uint32_t type_mask;
  _CatEntryS& chosen;
  std::vector<uint32_t> record_of_line = {};

  void Open(Handle dialog) {
    const Handle list = GetDlgItem(dialog, kConnectionsList);
    const TextMeasure measure(reinterpret_cast<Handle>(SendMessageW(list, WM_GETFONT, 0, 0)));
    int32_t widest_name = 0;
    for (uint32_t index = 0; index < catalog.count(); ++index) {
      Wiped<_CatEntryS> entry;
      if (catalog.Decode(index, entry) != kSuccess || !Fits(entry, type_mask)) continue;
      if (type_mask != 0 && entry.connection_type == 0) continue;
      const std::u16string line = Describe(entry, u"\t");
      if (SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(line.c_str())) < 0) {
        ReportAndBreak(At(60), u"Index=%u", {index});
        continue;
      }
      record_of_line.push_back(index);
      widest_name = std::max(widest_name, measure.Width(entry.connection_name));
    }
    const int32_t tab_stop = widest_name * 4 / static_cast<uint16_t>(GetDialogBaseUnits()) + kColumnGap;
    SendMessageW(list, LB_SETTABSTOPS, 1, reinterpret_cast<int64_t>(&tab_stop));
    SendMessageW(list, LB_SETCURSEL, 0, 0);
  }

  void Take(Handle dialog) {
    const int64_t line = SendDlgItemMessageW(dialog, kConnectionsList, LB_GETCURSEL, 0, 0);
    if (line < 0) {
      MessageBeep(0);
    } else if (line >= std::ssize(record_of_line)) {
      ReportAndBreak(kOutOfBound, At(61));
    } else if (Expect(catalog.Decode(record_of_line[line], chosen), At(62))) {
      EndDialog(dialog, kChosen);
    }
  }
};

// ---- Asking

struct Question {
  WindowHandle owner;
  uint32_t language;
  const char16_t *path, *name, *password;
  uint32_t type_mask;
  bool silent;

  ResultCode Ask(_CatEntryS& entry) const {
    if (*name && EnvLocateMemCatEntryF(name, &entry) == kSuccess && Fits(entry, type_mask))
      return Unlock(entry);

    OwnedDescriptor file;
    _CatHeaderS header;
    const ResultCode opened = OpenCatalog(path, {.read_only = true, .silent = silent}, file, header);
    if (opened != kSuccess) return opened == kNotOpened ? TellNoCatalog() : opened;
    if (header.count == 0) return Tell(kMessageNoConnection);

    // The catalog is not kept open while the user thinks.
    if (*name) {
      const ResultCode found = EnvLocateCatEntryF(file, name, &header, &entry, nullptr);
      file.Reset();
      if (found != kSuccess) return Tell(kMessageUnknownConnection);
      return Fits(entry, type_mask) ? Unlock(entry) : kAlreadyShown;
    }
    if (header.count == 1) {
      const ResultCode read = EnvReadCatEntryF(file, &header, &entry, 0);
      file.Reset();
      if (!Expect(read, At(63))) return kAlreadyShown;
      return Fits(entry, type_mask) ? Unlock(entry) : TellNoneOfType(entry.connection_type & type_mask);
    }
    CatalogImage catalog;
    const ResultCode loaded =
        catalog.Load(file, header, 0, std::min(CountWholeRecords(file, header), kMostChoices));
    file.Reset();
    if (loaded != kSuccess) return loaded == kOutOfMemory ? loaded : Tell(kMessageNoCatalog);
    return AskAmong(catalog, entry);
  }

  ResultCode AskAmong(const CatalogImage& catalog, _CatEntryS& entry) const {
    uint32_t fitting = 0;
    for (uint32_t index = 0; index < catalog.count() && fitting < 2; ++index) {
      Wiped<_CatEntryS> candidate;
      if (catalog.Decode(index, candidate) != kSuccess || !Fits(candidate, type_mask)) continue;
      entry = candidate;
      ++fitting;
    }
    if (fitting == 0) return TellNoneOfType(type_mask);
    if (fitting == 1) return Unlock(entry);
    do {
      if (ResultCode result = LetChoose(catalog, entry)) return result;
    } while (Unlock(entry) != kSuccess);
    return kSuccess;
  }

  ResultCode LetChoose(const CatalogImage& catalog, _CatEntryS& entry) const {
    Choice choice{catalog, type_mask, entry};
    const int64_t answer = ShowDialog(kConnectionsDialog, owner, EnvSelectConnectProcB, &choice, language);
    if (const _MasterS* master = MisFindCurMasterP(); master && master->main_window)
      UpdateWindow(master->main_window);
    if (answer == kChosen) return kSuccess;
    return answer == kNotChosen ? kUserCanceled : kAlreadyShown;
  }

  ResultCode Unlock(const _CatEntryS& entry) const { return EnvCheckConnectionPwdF(owner, &entry, password); }

  ResultCode TellNoneOfType(uint32_t types) const {
    return Tell(types & kRepositoryConnection ? kMessageNoRepositoryConnection : kMessageNoConnection);
  }

  // Tells the user that the catalog is missing, or that the settings file is: without its settings an
  // installation looks for the catalog in the wrong place.
  ResultCode TellNoCatalog() const {
    const char16_t* settings = CurrentSettings().settings_path;
    if (silent || GetFileAttributesW(settings) != kNoFileValue) return Tell(kMessageNoCatalog);
    ShowMessage(kMessageNoSettingsFile, {settings});
    return kAlreadyShown;
  }

  ResultCode Tell(uint32_t message) const {
    if (silent) return kNotFound;
    char16_t subject[2 * kPathSize];
    FormatInto(subject, u"Conn=%s File=%s", {name, path});
    ShowMessage(message, {subject});
    return kAlreadyShown;
  }
};

}  // namespace

int64_t EnvAskPwdProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  const PasswordPrompt* prompt = DialogState<PasswordPrompt>(dialog);
  if (!prompt) return false;
  if (message == WM_INITDIALOG) {
    prompt->Open(dialog);
  } else if (message == WM_COMMAND && ControlOf(wparam) == IDOK) {
    prompt->Check(dialog);
  } else if (message == WM_COMMAND && ControlOf(wparam) == IDCANCEL) {
    EndDialog(dialog, kPasswordCanceled);
  } else {
    return false;
  }
  return true;
}

int64_t EnvSelectConnectProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  Choice* choice = DialogState<Choice>(dialog);
  if (!choice) return false;
  const bool is_double_click = ControlOf(wparam) == kConnectionsList && NoticeOf(wparam) == LBN_DBLCLK;
  if (message == WM_INITDIALOG) {
    choice->Open(dialog);
  } else if (message == WM_COMMAND && (ControlOf(wparam) == IDOK || is_double_click)) {
    choice->Take(dialog);
  } else if (message == WM_COMMAND && ControlOf(wparam) == IDCANCEL) {
    EndDialog(dialog, kNotChosen);
  } else {
    return false;
  }
  return true;
}

ResultCode EnvCheckConnectionPwdF(WindowHandle owner, const _CatEntryS* entry, const char16_t* password) {
  if (!entry) return kBadParameter;
  if (OpensEntry(*entry, password)) return kSuccess;
  PasswordPrompt prompt{*entry};
  const int32_t waits = WutForceCursorI(0);
  int64_t answer = kPasswordMistyped;
  for (uint32_t tries = 0; tries < kPasswordTries && answer == kPasswordMistyped; ++tries)
    answer = ShowDialog(kPasswordDialog, owner, EnvAskPwdProcB, &prompt);
  WutForceCursorI(waits);
  return answer == kDialogNotAnswered ? kAlreadyShown : static_cast<ResultCode>(answer);
}

ResultCode EnvAskConCatInfoF(WindowHandle owner, uint32_t language, const char16_t* path,
                             const char16_t* name, _CatEntryS* entry, const char16_t* password,
                             uint32_t type_mask, bool silent) {
  if (!entry) return kBadParameter;
  const Question question{owner, language, CatalogPath(path), name ? name : u"", password, type_mask, silent};
  Wiped<_CatEntryS> found;
  const ResultCode result = question.Ask(found);
  *entry = result == kSuccess ? static_cast<const _CatEntryS&>(found) : _CatEntryS{};
  return result;
}

ResultCode EnvAskConnectInfoF(WindowHandle owner, uint32_t language, const char16_t* name, _CatEntryS* entry,
                              const char16_t* password, uint32_t type_mask) {
  return EnvAskConCatInfoF(owner, language, nullptr, name, entry, password, type_mask, false);
}
