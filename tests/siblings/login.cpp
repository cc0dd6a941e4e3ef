#include "siblings/login.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prot.h"

namespace siblings {
namespace {

template <size_t N>
void Fill(char16_t (&field)[N], std::u16string_view text) {
  text = text.substr(0, N - 1);
  *std::ranges::copy(text, field).out = 0;
}

// Only ANNA with the password "key" is known; the database fails for user DOWN.
class Login : public WithDatabase {
 protected:
  void SetUp() override {
    setenv("ZQ_PASSWORD_KEY", std::string(64, '7').c_str(), 1);
    Start(
        "CREATE TABLE PROTUSR(USRID VARCHAR(16),PASSWORD BLOB(40)); INSERT INTO PROTUSR "
        "VALUES('ANNA',0),('DOWN',0)");
    ASSERT_EQ(ProtUpdPwdInVltF(u"ANNA", u"key"), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    ASSERT_EQ(DbRunScript(kPath,
                          "ALTER TABLE PROTUSR RENAME TO USERS; CREATE VIEW PROTUSR AS SELECT USRID,"
                          "IIF(USRID='DOWN',JSON(USRID),PASSWORD) AS PASSWORD FROM USERS"),
              u"");
    PrgSetRedirectFuncV(nullptr, nullptr, nullptr, PrgOpenDbErrDlgV, nullptr, nullptr);
  }
  ~Login() override { EXPECT_EQ(platform::driver::Complaints(), std::vector<std::string>()); }

  struct Try {
    std::u16string user, password;
  };
  // Opens the dialog to a user who types these names and passwords one after the other, and then presses
  // Escape.
  ResultCode LogInWith(std::vector<Try> tries) {
    using namespace platform;
    using namespace platform::driver;
    tries_used_ = 0;
    SetModalHook([this, tries](const ModalInfo& modal) {
      if (modal.kind == ModalKind::kMessageBox) PressKey(VK_RETURN);
      const Handle dialog = modal.kind == ModalKind::kDialog ? modal.window : GetParent(modal.window);
      EXPECT_EQ(GetWindowTextLengthW(GetDlgItem(dialog, kLoginPassword)), 0)
          << "that of the try before is gone";
      if (tries_used_ == tries.size()) return PressKey(VK_ESCAPE);
      if (tries_used_ == 3) return;
      const Try& next = tries[tries_used_++];
      PressKey('U', {VK_MENU});
      TypeText(next.user + u"\t" + next.password + u"\tACME\tf\r");
    });
    return LoginDialog(nullptr, user_, company_, company_name_, language_);
  }

  char16_t user_[17] = u"BEN", company_[17] = u"OLD", company_name_[41] = u"";
  uint32_t language_ = 2;
  size_t tries_used_ = 0;
};

TEST_F(Login, UnattendedItChecksTheUserOfTheEnvironmentOnce) {
  const struct {
    const char *user, *password;
    ResultCode result;
    const char* told;
  } kCases[] = {
      {nullptr, "key", kLoginError, "ZQ_USER"},
      {"ANNA", "secret", kOperationCanceled, "wrong password"},
      {"ANNA", nullptr, kOperationCanceled, "wrong password"},
      {"NOBODY", "key", kOperationCanceled, "wrong password"},
      {"DOWN", "key", kAlreadyShown, ""},
      {"ANNA", "key", kSuccess, ""},
  };
  for (const auto& row : kCases) {
    row.user ? setenv("ZQ_USER", row.user, 1) : unsetenv("ZQ_USER");
    row.password ? setenv("ZQ_PASSWORD", row.password, 1) : unsetenv("ZQ_PASSWORD");
    testing::internal::CaptureStderr();
    EXPECT_EQ(LoginDialog(nullptr, user_, company_, company_name_, language_), row.result);
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.find(row.told), told.npos) << told;
    EXPECT_EQ(told.find("secret"), told.npos);
    EXPECT_EQ(std::u16string(user_), row.result == kSuccess ? u"ANNA" : u"BEN");
    EXPECT_EQ(std::u16string(company_), u"OLD");
  }
  unsetenv("ZQ_USER");
  unsetenv("ZQ_PASSWORD");
}

TEST_F(Login, TheRightPasswordFillsWhatTheProgramStores) {
  IniWritePrivateProfileStrI(u"COMPANY", u"ACME", u"Acme & Sons");
  EXPECT_EQ(LogInWith({{u"ANNA", u"key"}}), kSuccess);
  EXPECT_EQ(user_, std::u16string(u"ANNA"));
  EXPECT_EQ(company_, std::u16string(u"ACME"));
  EXPECT_EQ(company_name_, std::u16string(u"Acme & Sons"));
  EXPECT_EQ(language_, 1u);
}

TEST_F(Login, ACodeMayBeTypedInLowerCase) {
  EXPECT_EQ(LogInWith({{u"anna", u"no"}}), kLoginError);
  EXPECT_EQ(LogInWith({{u"anna", u"key"}}), kSuccess);
  EXPECT_EQ(user_, std::u16string(u"ANNA")) << "rights are looked up by this code";
}

TEST_F(Login, ACompanyWithoutANameIsCalledByItsCode) {
  EXPECT_EQ(LogInWith({{u"ANNA", u"key"}}), kSuccess);
  EXPECT_EQ(company_name_, std::u16string(u"ACME"));
}

TEST_F(Login, WrongEntriesGetThreeTriesWithOneMessageForAllAndChangeNothing) {
  struct {
    std::vector<Try> tries;
    ResultCode result;
    size_t used;
  } rows[] = {
      {{{u"ANNA", u"no"}, {u"ANNA", u"key"}}, kSuccess, 2},
      {{{u"ANNA", u"no"}, {u"NOBODY", u"key"}, {u"ANNA", u"key"}}, kSuccess, 3},
      {{{u"ANNA", u""}, {u"NOBODY", u""}, {u"ANNA", u"no"}, {u"ANNA", u"key"}}, kOperationCanceled, 3},
      {{{u"DOWN", u"key"}, {u"ANNA", u"key"}}, kAlreadyShown, 1},
      {{{u"ANNA", u"no"}}, kLoginError, 1},
      {{}, kLoginError, 0},
  };
  for (const auto& row : rows) {
    Fill(user_, u"BEN");
    language_ = 2;
    EXPECT_EQ(LogInWith(row.tries), row.result);
    EXPECT_EQ(tries_used_, row.used);
    EXPECT_EQ(user_, std::u16string(row.result == kSuccess ? u"ANNA" : u"BEN"));
  }
  const auto& boxes = platform::MessageBoxLog();
  ASSERT_EQ(boxes.size(), 1u + 2 + 3 + 0 + 1);
  for (const auto& box : boxes) EXPECT_EQ(box.text, boxes[0].text) << "nothing tells whether the user exists";
}

TEST_F(Login, ItSpeaksTheLanguageOfItsCallerAndShowsThePasswordNowhere) {
  using namespace platform::driver;
  for (const auto& [language, title] : {std::pair{1u, "Connexion"}, {4u, "Login"}}) {
    std::string seen;
    const Step look = [&](const ModalInfo&) {
      seen = PrintTree();
      for (const platform::DrawingCall& call : platform::DrawingCalls(nullptr))
        seen += platform::Utf8(call.text);
    };
    platform::RecordDrawing(true);
    QueueSteps({step::Type(u"key"), look, step::Press(platform::IDOK)});
    Fill(user_, u"ANNA");
    language_ = language;
    EXPECT_EQ(LoginDialog(nullptr, user_, company_, company_name_, language_), kSuccess);
    EXPECT_EQ(language_, language);
    EXPECT_NE(seen.find(title), seen.npos);
    EXPECT_EQ(seen.find("key"), seen.npos);
  }
}

TEST_F(Login, WithoutARepositoryNobodyGetsIn) {
  DbConnCloseF(connection_);
  EXPECT_EQ(LogInWith({{u"ANNA", u"key"}}), kAlreadyShown);
}

TEST_F(Login, WithoutAnybodyToAskTheLoginIsCancelled) {
  EXPECT_EQ(LoginDialog(nullptr, user_, company_, company_name_, language_), kLoginError);
}

}  // namespace
}  // namespace siblings
