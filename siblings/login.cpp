#include "siblings/login.h"

#include <cstdlib>
#include <cstring>

#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/dialogs/unseen.h"
#include "platform/process.h"
#include "platform/text.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prot.h"

namespace siblings {
namespace {

using namespace platform;
using namespace platform::rows;

constexpr uint32_t kMostFailures = 3;
constexpr uint32_t kFrench = 1, kEnglish = 2;
constexpr size_t kPasswordSize = 41;

constexpr DialogItem kItems[] = {
    Label(kNoId, {u"&Utilisateur :", u"&User:"}, {7, 9, 52, 9}),
    EditBox(kLoginUser, {62, 7, 106, 12}),
    Label(kNoId, {u"&Mot de passe :", u"&Password:"}, {7, 25, 52, 9}),
    EditBox(kLoginPassword, {62, 23, 106, 12}, ES_PASSWORD),
    Label(kNoId, {u"&Société :", u"&Company:"}, {7, 41, 52, 9}),
    EditBox(kLoginCompany, {62, 39, 106, 12}),
    Label(kNoId, {u"&Langue :", u"&Language:"}, {7, 57, 52, 9}),
    ComboBox(kLoginLanguage, {62, 55, 106, 40}, CBS_DROPDOWNLIST),
    DefaultButton(IDOK, u"OK", {74, 75, 45, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {123, 75, 45, 14}),
};
constexpr DialogTemplate kLayout{{u"Connexion", u"Login"}, 175, 96, kItems};
constexpr Wording kRefusal{u"Utilisateur inconnu ou mot de passe incorrect.",
                           u"Unknown user or wrong password."};

constexpr Wording kNoUser{u"Personne ne voit le dialogue. Définissez ZQ_USER et ZQ_PASSWORD.",
                          u"Nobody can see the dialog. Set ZQ_USER and ZQ_PASSWORD."};

struct Entry {
  char16_t user[kLoginCodeSize], company[kLoginCodeSize];
  uint32_t language;
};

bool IsRefusal(ResultCode check) { return check == kBadParameter || check == kNotFound; }

// Checks the password. A user's code that is unknown as it was typed is tried in upper case, too.
ResultCode CheckPassword(Entry& entry, const char16_t* password) {
  const ResultCode answer = ProtExIsPwdValidF(nullptr, entry.user, password);
  const std::u16string upper = UpperCase(entry.user);
  if (answer != kNotFound || upper == entry.user) return answer;
  CopyCut(entry.user, upper);
  return ProtExIsPwdValidF(nullptr, entry.user, password);
}

// Logs in where nobody sees a dialog: has one try, with user and password of the environment. Texts that are
// too long for the dialog are refused.
ResultCode LogInUnattended(Entry& entry) {
  const Language wording = entry.language == kFrench ? Language::kFrench : Language::kEnglish;
  const char *named_user = std::getenv("ZQ_USER"), *named_password = std::getenv("ZQ_PASSWORD");
  if (!named_user || !*named_user) {
    TellUnseen(kLayout.caption.In(wording), {kNoUser.In(wording)}, 0);
    return kLoginError;
  }
  const std::u16string user = Utf16(named_user);
  std::u16string password = Utf16(named_password ? named_password : "");
  CopyCut(entry.user, user);
  const bool fits = user.size() < kLoginCodeSize && password.size() < kPasswordSize;
  const ResultCode answer = fits ? CheckPassword(entry, password.data()) : kBadParameter;
  explicit_bzero(password.data(), password.size() * sizeof(char16_t));
  if (!IsRefusal(answer)) return answer;
  TellUnseen(kLayout.caption.In(wording), {kRefusal.In(wording)}, 0);
  return kOperationCanceled;
}

class Login {
 public:
  explicit Login(Entry& entry)
      : entry_(entry), wording_(entry.language == kFrench ? Language::kFrench : Language::kEnglish) {}

  ResultCode Ask(WindowHandle owner) {
    const auto procedure = [this](Handle dialog, uint32_t message, uint64_t wparam, int64_t) {
      if (message == WM_INITDIALOG) Fill(dialog);
      if (message == WM_COMMAND && wparam == IDOK) Check(dialog);
      if (message == WM_COMMAND && wparam == IDCANCEL) EndDialog(dialog, kLoginError);
      return false;
    };
    const int64_t value = RunDialog({kLayout, wording_, owner, procedure});
    return value < 0 ? kLoginError : static_cast<ResultCode>(value);
  }

 private:
  void Fill(Handle dialog) const {
    for (int32_t id : {kLoginUser, kLoginCompany})
      SendDlgItemMessageW(dialog, id, EM_LIMITTEXT, kLoginCodeSize - 1, 0);
    SendDlgItemMessageW(dialog, kLoginPassword, EM_LIMITTEXT, kPasswordSize - 1, 0);
    SetDlgItemTextW(dialog, kLoginUser, entry_.user);
    SetDlgItemTextW(dialog, kLoginCompany, entry_.company);
    for (const char16_t* name : {u"Français", u"English"})
      SendDlgItemMessageW(dialog, kLoginLanguage, CB_ADDSTRING, 0, reinterpret_cast<int64_t>(name));
    SendDlgItemMessageW(dialog, kLoginLanguage, CB_SETCURSEL, entry_.language != kFrench, 0);
    FocusControl(GetDlgItem(dialog, entry_.user[0] ? kLoginPassword : kLoginUser));
  }

  void Read(Handle dialog) {
    GetDlgItemTextW(dialog, kLoginUser, entry_.user, kLoginCodeSize);
    GetDlgItemTextW(dialog, kLoginCompany, entry_.company, kLoginCodeSize);
    // The further languages have English texts, and stay when English does.
    if (SendDlgItemMessageW(dialog, kLoginLanguage, CB_GETCURSEL, 0, 0) == 0) {
      entry_.language = kFrench;
    } else if (entry_.language == kFrench) {
      entry_.language = kEnglish;
    }
  }

  // Checks what the user has typed. An unknown user and a wrong password give the same message and another
  // try; the third failure ends the login.
  void Check(Handle dialog) {
    Read(dialog);
    char16_t password[kPasswordSize];
    GetDlgItemTextW(dialog, kLoginPassword, password, kPasswordSize);
    SetDlgItemTextW(dialog, kLoginPassword, u"");
    const ResultCode answer = CheckPassword(entry_, password);
    explicit_bzero(password, sizeof password);
    if (!IsRefusal(answer)) {
      EndDialog(dialog, answer);
      return;
    }
    MessageBoxW(dialog, kRefusal.In(wording_), kLayout.caption.In(wording_), kButtonsOk | kIconExclamation);
    if (++failures_ == kMostFailures) EndDialog(dialog, kOperationCanceled);
    FocusControl(GetDlgItem(dialog, kLoginPassword));
  }

  Entry& entry_;
  const Language wording_;
  uint32_t failures_ = 0;
};

// Finds the company's name in the settings. One that has none there is called by its code.
void FindCompanyName(const char16_t* code, char16_t (&name)[kLoginNameSize]) {
  name[0] = 0;
  if (*code) IniReadPrivateProfileStrI(u"COMPANY", code, code, name, kLoginNameSize - 1);
}

}  // namespace

ResultCode LoginDialog(WindowHandle owner, char16_t (&user)[kLoginCodeSize],
                       char16_t (&company)[kLoginCodeSize], char16_t (&company_name)[kLoginNameSize],
                       uint32_t& language) {
  const bool is_seen = GetWindowStationFlags() & WSF_VISIBLE || CanBeAnswered();
  Entry entry{{}, {}, language};
  CopyCut(entry.user, {user, wcsnlen(user, kLoginCodeSize)});
  CopyCut(entry.company, {company, wcsnlen(company, kLoginCodeSize)});
  const ResultCode result = is_seen ? Login(entry).Ask(owner) : LogInUnattended(entry);
  if (result != kSuccess) return result;

  CopyCut(user, entry.user);
  CopyCut(company, entry.company);
  FindCompanyName(company, company_name);
  language = entry.language;
  return kSuccess;
}

}  // namespace siblings
