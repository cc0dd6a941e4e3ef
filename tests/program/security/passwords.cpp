#include "tests/program/security/with_rights.h"

namespace {

class PasswordsWithoutKey : public WithRights {
 protected:
  PasswordsWithoutKey() { unsetenv("ZQ_PASSWORD_KEY"); }
};
class Passwords : public WithRights {
 protected:
  Passwords() { setenv("ZQ_PASSWORD_KEY", std::string(64, 'a').c_str(), 1); }
};

TEST_ON_BOTH(Passwords, FitOnlyThemselvesInAnyCase) {
  const std::u16string longest(38, u'x');
  const struct {
    std::u16string set, typed;
    bool fits;
  } cases[] = {{u"", u"", true},       {u"", u"a", false},       {u"é", u"É", true},
               {u"Abc", u"aBC", true}, {u"ABC", u"ŁBC", false},  {u"ABC", u"AB", false},
               {u"ABC", u"", false},   {longest, longest, true}, {longest, longest + u"xyz", false}};
  for (const auto& c : cases) {
    ASSERT_EQ(ProtUpdPwdInVltF(u"ANNA", c.set.c_str()), kSuccess);
    EXPECT_EQ(ProtIsPwdValidF(u"ANNA", c.typed.c_str()), c.fits ? kSuccess : kBadParameter)
        << platform::Utf8(c.typed);
  }
  EXPECT_EQ(ProtUpdPwdInVltF(u"ANNA", (longest + u"x").c_str()), kBadParameter);
  EXPECT_EQ(ProtUpdPwdInVltF(u"ANNA", u"Ł"), kBadParameter);
  EXPECT_EQ(ProtUpdPwdInVltF(u"NOBODY", u"a"), kNotFound);
  EXPECT_EQ(ProtIsPwdValidF(u"NOBODY", u""), kNotFound);
}

TEST_F(Passwords, ThatDifferInOneCharacterHaveUnlikeForms) {
  uint8_t first[20], second[20];
  ProtScramblePwdV(nullptr, u"AAAAAAAAAAAAAAAa", first);
  ProtScramblePwdV(nullptr, u"AAAAAAAAAAAAAAAb", second);
  int equal = 0;
  for (int i = 2; i < 18; ++i) equal += first[i] == second[i];
  EXPECT_LE(equal, 2);
  char16_t text[41];
  ProtUnScramblePwdV(nullptr, first, text);
  EXPECT_EQ(platform::Utf8(text), "AAAAAAAAAAAAAAAa");
  first[1] = 40;
  ProtUnScramblePwdV(nullptr, first, text);
  EXPECT_EQ(platform::Utf8(text), "");
}

TEST_F(Passwords, AreProvedByADigest) {
  ProtUpdPwdInVltF(u"ANNA", u"key");
  char16_t digest[33];
  EXPECT_EQ(ProtHashPwdWithMD5F(u"ANNA", u"<%1|%%|%1>", digest), kSuccess);
  EXPECT_EQ(platform::Utf8(digest), "c31f0617e72f235f231d21b78f8d7a9e");
  for (const char16_t* pattern : {u"%2", u"%1!s!", u"%10", u"%"})
    EXPECT_EQ(ProtHashPwdWithMD5F(u"ANNA", pattern, digest), kBadParameter);
  Run(u"UPDATE PROTUSR SET PASSWORD=X'0102'");
  EXPECT_EQ(ProtHashPwdWithMD5F(u"ANNA", u"%1", digest), kBadParameter) << "unreadable is not empty";
}

TEST_F(PasswordsWithoutKey, LetInOnlyThoseWhoHaveNone) {
  Change("UPDATE PROTUSR SET PASSWORD=IIF(USRID='BEN',X'A501415A',NULL)");
  EXPECT_EQ(ProtIsPwdValidF(u"ANNA", u""), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
  EXPECT_EQ(ProtIsPwdValidF(u"BEN", u"A"), kBadParameter);
  EXPECT_EQ(ProtUpdPwdInVltF(u"ANNA", u"A"), kBadParameter);
  EXPECT_THAT(boxes_.TakeTexts(), testing::ElementsAre(testing::HasSubstr("PasswordKey")));
  uint8_t form[5];
  ProtScramblePwdV(nullptr, u"A", form);
  EXPECT_THAT(form, testing::ElementsAre(0xFF, 0xFF, 0, 0, 0));
}

}  // namespace
