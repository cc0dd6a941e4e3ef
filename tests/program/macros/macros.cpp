#include "tests/program/macros/with_macros.h"
#include "zqkrnl/card.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/kxgrp.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre;
using View = std::u16string_view;

class Macros : public WithMacros {
  void SetUp() override {
    WithMacros::SetUp();
    Begin(u"ORDERS");
  }
};

TEST_F(Macros, AreFoundByNameTypeMenuAndScopeFromTheNewest) {
  const uint32_t query = Make(u"Query  "), update = Make(u"Update", kMacroUpdate, kMacroScopeSystem),
                 insert = Make(u"A name of more than thirty-two characters", kMacroInsert);
  EXPECT_THAT(Names(), ElementsAre("A name of more than thirty-two c", "Update", "Query"));
  EXPECT_EQ(MacroFindMacroByNameU(u"QUERY "), query);
  EXPECT_EQ(MacroFindMacroByNameU(u"a name of more than thirty-two cats"), insert);
  EXPECT_EQ(MacroGetMenuIdU(MacroFindMacroP(kNoMacro)), insert);
  EXPECT_EQ(MacroGetNbOfMacroByTypeU(kMacroMenuOfChanges), 2u);
  EXPECT_EQ(MacroFindMacroByTypeByPosU(kMacroMenuOfChanges, 2), update);
  EXPECT_EQ(MacroFindMacroByPosU(kMacroQuery, 0), 0u);
  EXPECT_EQ(MacroFindUnsavedMacroByPosU(2), query);
  EXPECT_EQ(MacroFindNextMacroU(insert + 1), 0u);

  MacroSetLastExecMacroV(query);
  EXPECT_EQ(MacroDelAllMacroF(), kSuccess);
  EXPECT_EQ(MacroGetLastExecMacroU(), 0u);
  EXPECT_EQ(MacroDelAllMacroF(), kNotFound);
}

TEST_F(Macros, OnlyAStoredOneBecomesChanged) {
  const uint32_t id = Make(u"Towns");
  for (uint32_t state : {kMacroStored, kMacroNew, kMacroAccepted}) {
    MacroSetStateF(id, state);
    EXPECT_EQ(MacroSetMacroScopeU(id, -1), kBadParameter);
    EXPECT_EQ(MacroSetMacroTypeF(id, 8), kBadParameter);
    EXPECT_EQ(MacroGetStateU(id), state);
    EXPECT_EQ(MacroSetMacroSqlCmdF(id, MacroGetMacroSqlCmdPsz(id) + 1), kSuccess);
    EXPECT_EQ(MacroGetStateU(id), state == kMacroStored ? kMacroChanged : state);
  }
  EXPECT_EQ(MacroGetMacroSqlCmdPsz(id), View(u"ME FROM CUSTOMERS"));
  EXPECT_EQ(MacroSetMacroNameF(kNoMacro, u"None"), kNotFound);
}

TEST_F(Macros, TheMenuItemIsForWhomItAppliesAndGoesWhateverTheScopeHasBecome) {
  const uint32_t own = Make(u"Own one", kMacroQuery, kMacroScopeUser, u"BEN  ");
  Make(u"Other case", kMacroQuery, kMacroScopeUser, u"ben");
  uint32_t of_card = 0;
  MacroCreateMacroF(u"Card", u"Of a card", kMacroQuery, kMacroUnsaved, u"", u"", u"", 0, u"ORDER", kMacroNew,
                    &of_card);
  EXPECT_EQ(MacroGetAttachedCardH(of_card), CardDefFindCardH(u"ORDER"));
  EXPECT_TRUE(IsInMenu("Own one"));
  EXPECT_FALSE(IsInMenu("Other case") || IsInMenu("Of a card"));

  MacroSetMacroScopeIdF(own, u"ANNA");
  MacroDelOutOfScopeMacroV();
  EXPECT_THAT(Names(), ElementsAre("Card"));
  EXPECT_FALSE(IsInMenu("Own one"));
  EXPECT_EQ(Boxes(), Texts());
}

TEST_F(Macros, QuestionsAreFieldsThatGoWithThem) {
  const uint32_t fields = FldGetNbOfFldU(), groups = KXGrp::GetNbOfGrpU();
  const uint32_t id = MakeWithQuestions(u"Towns");
  EXPECT_EQ(MacroCreateMacroFldF(id, u"city", 30, u"", u"", u"", u"X", 0, true), kAlreadyExists);
  EXPECT_EQ(MacroCreateMacroFldF(id, u"UNKNOWN", 30, u"", u"", u"", u"X", 0, true), kNotFound);
  EXPECT_EQ(MacroArgGetCountU(id), 2u);
  _FldS* first = nullptr;
  EXPECT_EQ(MacroFindMacroFldByPosU(id, 0, &first), kSuccess);
  EXPECT_TRUE(FldIsThisFldHandleB(first, u"$31000", u"CITY"));
  EXPECT_EQ(MacroArgFindByNameH(id, u"least"), MacroArgGetNArgH(id, 1));

  static int detached;
  MacroArgRegisterWrapperV(
      0, [](void* question, _WrpClassS*) { return question; },
      [](void* question) {
        ++detached;
        MacroDelMacroF(MacroArgGetFatherU(static_cast<_MacroQuestS*>(question)));
      },
      [](void*) {}, [](void*) {});
  EXPECT_TRUE(MacroArgGetWrapperObjP(MacroArgGetNArgH(id, 0), 0));
  EXPECT_EQ(MacroDelMacroF(id), kSuccess);
  EXPECT_EQ(detached, 1);
  EXPECT_EQ(FldGetNbOfFldU(), fields);
  EXPECT_EQ(KXGrp::GetNbOfGrpU(), groups);
  EXPECT_EQ(Boxes(), Texts());
}

TEST_F(Macros, TheDeleteDialogErasesTheChosenOneOfItsMenu) {
  ASSERT_EQ(MacroSaveAMacroInVltF(MakeWithQuestions(u"Saved"), u"ORDERS", kMacroScopeSystem, u""), 0u);
  Make(u"Update", kMacroUpdate);
  MacroSetMacroNameF(Make(u"Nameless"), u"");
  const Step look = [](const ModalInfo& modal) {
    EXPECT_THAT(platform::driver::Rows(platform::GetDlgItem(modal.window, 91)),
                ElementsAre(u"???", u"Saved"));
  };
  QueueSteps({look, step::Press(6), step::DoubleClickRow(91, 1), step::Key(platform::VK_ESCAPE),
              step::DoubleClickRow(91, 1)});
  boxes_->Answer({kAnswerNo, kAnswerYes});
  MacroOpenDelMacroDlgV(kMacroMenuOfQueries);
  EXPECT_EQ(MacroGetCountU(), 3u);
  MacroOpenDelMacroDlgV(kMacroMenuOfQueries);
  EXPECT_THAT(Names(), ElementsAre("Nameless", "Update"));
  EXPECT_EQ(Boxes(), Texts(2, "Erase \"Saved\"?"));
  EXPECT_FALSE(IsInMenu("Saved"));
  EXPECT_EQ(Stored("SELECT 1 FROM APPMACRO UNION SELECT 1 FROM APPMACROQUEST"), Texts());
  DbConnCommitF(DbVltConnH());

  QueueSteps({step::SelectRow(91, 0), step::Press(6)});
  MacroOpenDelMacroDlgV(kMacroMenuOfQueries);
  EXPECT_THAT(Names(), ElementsAre("Update"));
  EXPECT_FALSE(DbConnIsWorkB(DbVltConnH())) << "it was not saved";
  EXPECT_EQ(Boxes(), Texts());
}

TEST_F(Macros, WhoMayNotSaveForEverybodyErasesNothingOfEverybody) {
  ChangeRepository("INSERT INTO PROTENTRY VALUES('$SYSTEM','$SAVE_MACRO',2,'2','5',2)");
  std::filesystem::remove_all(folder_ / "cache");
  for (auto [scope, is_left] : {std::pair{kMacroScopeSystem, true}, {kMacroScopeUser, false}}) {
    BeginAgain();
    const char16_t* for_whom = scope == kMacroScopeSystem ? u"CUSTOMERS" : u"ANNA";
    ASSERT_EQ(MacroSaveAMacroInVltF(Make(u"Town", kMacroSimpleSelection), u"CUSTOMERS", scope, for_whom), 0u);
    BeginAgain(u"CUSTOMERS", "ANNA");
    boxes_->Answer({kAnswerYes});
    QueueSteps({step::DoubleClickRow(91, 0), step::Key(platform::VK_ESCAPE)});
    PrgProcessActionL(kActRemoveSearchMacro, 0);
    EXPECT_EQ(Boxes(), Texts{is_left ? "You don't have the right to do this." : "Erase \"Town\"?"});
    EXPECT_EQ(Stored("SELECT MACRONAME FROM APPMACRO WHERE MACRONAME='Town'").size(), is_left);
    ChangeRepository("DELETE FROM APPMACRO WHERE MACRONAME='Town'");
  }
}

}  // namespace
