// Atoms in memory and in the repository.
#include <gmock/gmock.h>

#include "siblings/scripts.h"
#include "tests/support/database_witness.h"
#include "tests/support/modules.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/mem.h"

namespace {

using platform::Utf8;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Atoms : public WithSmallShop {
 protected:
  static _AtomS* Add(_ModuleS* module, const char16_t* name, const char16_t* text,
                     uint32_t type = kAtomText) {
    EXPECT_EQ(AtomAddAtomF(module, name, 0, text, type, 2), kSuccess);
    return AtomModFindAtomH(module, name, 0, type);
  }
  static std::string Text(const char16_t* name, uint32_t type = kAtomText, uint32_t bank = 0) {
    const char16_t* text;
    return AtomGetTxtF(name, bank, &text, type) == kSuccess ? Utf8(text) : "none";
  }
  static std::string Names() {
    char16_t* block = AtomGetNameListPsz(0, kAtomText);
    const std::string names = Utf8(block);
    MemFreeF(block);
    return names;
  }
  static void Sql(const char* script) { ASSERT_EQ(Utf8(siblings::DbRunScript(kRepository, script)), ""); }

  _ModuleS *first_ = ModuleOf(u"SHOP", u"Period"), *second_ = ModuleOf(u"SHOP", u"L'été"),
           *last_ = PrivateModule();
  ShownBoxes boxes_;
};

TEST_F(Atoms, TheLaterModuleIsInForceInWhateverOrderTheyCome) {
  _AtomS* middle = Add(second_, u"Été", u"second");
  _AtomS* top = Add(last_, u"ÉTÉ", u"last");
  _AtomS* bottom = Add(first_, u"été", u"first");
  EXPECT_EQ(Text(u"éTé  "), "last");
  EXPECT_EQ(AtomModFindNextSiblingAtomH(top), middle);
  EXPECT_EQ(AtomModFindNextSiblingAtomH(middle), bottom);

  EXPECT_EQ(AtomHndRemoveAtomFromListF(top, 0, kAtomText), kSuccess);
  EXPECT_EQ(Text(u"été"), "second");
  EXPECT_EQ(AtomAddAtomF(last_, u"été", 0, u"again", kAtomText, 2), kAlreadyExists);
  EXPECT_EQ(AtomModFindFirstAtomH(last_, 0, kAtomText), nullptr);
  EXPECT_EQ(AtomModFindFirstAtomExH(last_, 0, kAtomText, true), top);
  EXPECT_EQ(AtomHndAddAtomToListF(top, 0, kAtomText), kSuccess);
  EXPECT_EQ(AtomHndDelAtomF(middle, 0, kAtomText), kSuccess);
  EXPECT_EQ(AtomHndDelAtomF(middle, 0, kAtomText), kBadHandle);
  EXPECT_EQ(AtomDelAllAtomOfTypeF(kAtomText, 0), kNotFound);
  EXPECT_EQ(Text(u"été"), "first");
}

TEST_F(Atoms, AreWalkedInTheOrderOfTheirNames) {
  EXPECT_EQ(Names(), "");
  for (const char16_t* name : {u"m", u"z", u"a"}) Add(first_, name, u"");
  EXPECT_EQ(Names(), "A,M,Z");
  for (const char16_t* name : {u"z", u"a", u"b"}) Add(last_, name, u"");
  EXPECT_EQ(Names(), "A,B,M,Z");
  std::string own;
  for (_AtomS* atom = AtomModFindFirstAtomH(last_, 0, kAtomText); atom; atom = AtomModFindNextAtomH(atom))
    own += Utf8(AtomHndGetNameCasePsz(atom));
  EXPECT_EQ(own, "abz");
  AtomCleanUpV(0);
  EXPECT_EQ(Names(), "A,Z");
}

TEST_F(Atoms, TheSecondBankTakesCopiesThatReplaceEachOther) {
  _AtomS* atom = Add(first_, u"A", u"one");
  EXPECT_EQ(AtomModCloneAllAtomF(first_, 0, first_, 1), kSuccess);
  for (const char16_t* text : {u"two", u"three"}) AtomHndSetTxtF(atom, text, true);
  AtomHndNotifySavedF(atom);
  AtomHndSetTxtF(atom, u"four", true);
  EXPECT_EQ(Text(u"A", kAtomText, 1), "one");
  EXPECT_EQ(AtomModCloneAllAtomF(first_, 0, first_, 1), kSuccess);
  EXPECT_EQ(AtomModCloneAllAtomF(first_, 1, first_, 1), kSuccess);
  EXPECT_EQ(AtomModCloneAllAtomF(first_, 1, first_, 0), kAlreadyExists);
  EXPECT_EQ(AtomHndDelAtomF(atom, 0, kAtomText), kSuccess);
  EXPECT_EQ(Text(u"A", kAtomText, 1), "four");
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

TEST_F(Atoms, ACompiledScriptIsForgottenWhenAnotherComesIntoForce) {
  SptSetNativeEngineF();
  SptRegisterNativeF(u"F", [](uint32_t, void*, void*, uint64_t&) {});
  const auto compile = [] {
    siblings::SptSetSourceF(siblings::ScriptKind::kScript, u"S", u"native F", false);
    siblings::SptCompileAllSptF(0, 0, 0);
  };
  const auto is_compiled = [] { return siblings::SptFindNextSptH(nullptr) != nullptr; };
  Add(second_, u"S", u"", kAtomScript);
  compile();
  AtomHndDelAtomF(Add(first_, u"S", u"", kAtomScript), 0, kAtomScript);
  EXPECT_TRUE(is_compiled());
  Add(last_, u"S", u"", kAtomScript);
  EXPECT_FALSE(is_compiled());
  compile();
  AtomDelAtomF(u"s", 0, kAtomScript);
  EXPECT_FALSE(is_compiled());
}

TEST_F(Atoms, ComeFromTheRepositoryAndItsLog) {
  UseLanguage(2);
  Sql(R"(INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC) SELECT 'SHOP','L''ÉTÉ',* FROM (VALUES
           (2,'T',0,'100% é'||char(13,13)), (1,'T',0,'French'), (2,'N',0,12), (2,'E',0,NULL),
           (1,'S',4,'x'||char(13)), (1,'Q',1,'first'), (2,'Q',1,'second'));
         INSERT INTO VCSCKTRANSLOG(APPSYSTNAME,COMPNAME,COMPTYPE,NUMDATA1,NUMDATA2,STRINGDATA1,STRINGDATA3,MODCODE,LONGDATA1)
           SELECT 'SHOP','L''ÉTÉ',4,14,2,* FROM (VALUES ('ODD',0,7,''), ('T',0,1,'changed'), ('Q',1,2,''),
           ('NEW',0,3,'added'), ('MISSING',0,1,'')))");
  ASSERT_EQ(AtomModLoadAllAtomFromVltF(second_, nullptr, nullptr, 2, nullptr, 0), kSuccess);
  EXPECT_THAT((std::vector{Text(u"T"), Text(u"N"), Text(u"E"), Text(u"S", 4), Text(u"Q", 1)}),
              ElementsAre("100% é", "12", "", "x\r", "first"));
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("'Q' is defined more than once")));

  ASSERT_EQ(AtomModApplyTransLogF(second_, nullptr, nullptr, 2, 0), kSuccess);
  EXPECT_THAT((std::vector{Text(u"T"), Text(u"Q", 1), Text(u"NEW")}),
              ElementsAre("changed", "none", "added"));
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("'ODD'"), HasSubstr("integrity errors")));
  EXPECT_EQ(AtomHndGetVcsModCodeU(AtomModFindFirstAtomExH(second_, 0, 1, true)), kAtomRemoved);
  AtomModCleanUpAfterCheckInV(second_);
  EXPECT_EQ(AtomModFindFirstAtomExH(second_, 0, 1, true), nullptr);
}

TEST_F(Atoms, AreWrittenBackAndDateThePrograms) {
  const auto look = [](const char* query) { return siblings::DbLookFromOutside(kRepository, query); };
  _AtomS *kept = Add(first_, u"Kept", u"old"), *gone = Add(first_, u"Gone", u"old");
  AtomVltInitTransV();
  EXPECT_EQ(AtomVltUpdateF(nullptr, kept, kAtomText, kAtomUpdate), kNotFound);
  for (_AtomS* atom : {kept, gone})
    EXPECT_EQ(AtomVltUpdateF(nullptr, atom, kAtomText, kAtomInsert), kSuccess);
  AtomHndSetTxtF(kept, std::u16string(32768, u'x').c_str(), true);
  EXPECT_EQ(AtomVltUpdateF(nullptr, kept, kAtomText, kAtomUpdate), kBadParameter);
  AtomHndSetTxtF(kept, u"l'été: ", true);
  EXPECT_EQ(AtomVltUpdateF(nullptr, kept, kAtomText, kAtomUpdate), kSuccess);
  EXPECT_EQ(AtomVltUpdateF(nullptr, gone, kAtomText, kAtomDelete), kSuccess);
  EXPECT_EQ(AtomVltEndTransF(nullptr, true), kSuccess);
  DbConnCommitF(nullptr);
  EXPECT_THAT(
      look("SELECT STRNAME,STRNAMECASE,LANGUE,STRDESC FROM APPSTR WHERE MODNAME='PERIOD' AND STRTYPE=0"),
      ElementsAre("KEPT|Kept|2|l'été: "));
  EXPECT_THAT(look("SELECT APPNAME FROM SYSTAPP WHERE APPMODIF>'2025-01-01'"), ElementsAre("ORDERS"));
}

}  // namespace
