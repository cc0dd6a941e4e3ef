#include "siblings/login.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "foundation/pending.h"
#include "platform/desktop/desktop.h"
#include "platform/testhooks.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/env.h"

namespace siblings {
namespace {

template <size_t N>
void Fill(char16_t (&field)[N], std::u16string_view text) {
  text = text.substr(0, N - 1);
  *std::ranges::copy(text, field).out = 0;
}

// Only ANNA with the password "key" is known; the database fails for user DOWN.
ResultCode CheckPassword(const char16_t* user, const char16_t* password) {
  std::u16string_view name = user;
  if (name == u"DOWN") return kAlreadyShown;
  if (name != u"ANNA") return kNotFound;
  return std::u16string_view(password) == u"key" ? kSuccess : kBadParameter;
}

class Login : public testing::Test {
 protected:
  Login() { Pending().password_check = CheckPassword; }
  ~Login() override {
    Pending().password_check = nullptr;
    platform::ResetAll();
    platform::MessageBoxLog().clear();
  }

  struct Try {
    std::u16string user, password;
  };
  // The user types these in turn, then presses Cancel.
  ResultCode LogInWith(std::vector<Try> tries) {
    tries_used_ = 0;
    LoginAnswers().user = [this, tries](LoginEntry& entry) {
      EXPECT_EQ(entry.password[0], 0) << "the password of the try before is gone";
      if (tries_used_ == tries.size()) return false;
      Fill(entry.user, tries[tries_used_].user);
      Fill(entry.password, tries[tries_used_].password);
      Fill(entry.company, u"ACME");
      entry.language = 1;
      ++tries_used_;
      return true;
    };
    return LoginDialog(nullptr, user_, company_, company_name_, language_, 7, 15 + 32);
  }

  char16_t user_[17] = u"BEN", company_[17] = u"OLD", company_name_[41] = u"";
  uint32_t language_ = 2;
  size_t tries_used_ = 0;
};

TEST_F(Login, TheRightPasswordFillsWhatTheProgramStores) {
  DataInstance instance;
  IniWritePrivateProfileStrI(u"COMPANY", u"ACME", u"Acme & Sons");
  EXPECT_EQ(LogInWith({{u"ANNA", u"key"}}), kSuccess);
  EXPECT_EQ(user_, std::u16string(u"ANNA"));
  EXPECT_EQ(company_, std::u16string(u"ACME"));
  EXPECT_EQ(company_name_, std::u16string(u"Acme & Sons"));
  EXPECT_EQ(language_, 1u);
  EXPECT_EQ(LoginAnswers().calls, (std::vector<LoginCall>{{7, 47}}));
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
    EXPECT_EQ(LogInWith(row.tries), row.result);
    EXPECT_EQ(tries_used_, row.used);
    EXPECT_EQ(user_, std::u16string(row.result == kSuccess ? u"ANNA" : u"BEN"));
  }
  const auto& boxes = platform::MessageBoxLog();
  ASSERT_EQ(boxes.size(), 1u + 2 + 3 + 0 + 1);
  for (const auto& box : boxes) EXPECT_EQ(box.text, boxes[0].text) << "nothing tells whether the user exists";
}

TEST_F(Login, UntilPasswordsCanBeCheckedNobodyGetsIn) {
  Pending().password_check = nullptr;
  EXPECT_EQ(LogInWith({{u"ANNA", u"key"}}), kAlreadyShown);
}

TEST_F(Login, WithoutAnybodyToAskTheLoginIsCancelled) {
  EXPECT_EQ(LoginDialog(nullptr, user_, company_, company_name_, language_, 0, 15), kLoginError);
}

TEST_F(Login, TheClientIsUnknownUnlessATestNamesIt) {
  char16_t identity[21], second[21];
  int16_t number = 5;
  uint32_t rest[3];
  EXPECT_NE(LoginGetIdentity(identity, second), kSuccess);
  EXPECT_NE(LoginGetClientNumber(identity, number, rest[0], rest[1], rest[2]), kSuccess);
  EXPECT_EQ(number, 5);
  LoginAnswers().client_number = -3;
  EXPECT_EQ(LoginGetIdentity(identity, second), kSuccess);
  EXPECT_EQ(LoginGetClientNumber(identity, number, rest[0], rest[1], rest[2]), kSuccess);
  EXPECT_EQ(number, -3);
}

}  // namespace
}  // namespace siblings
