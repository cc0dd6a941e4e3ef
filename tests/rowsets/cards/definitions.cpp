// Card definitions and card groups.
#include "rowsets/cards/card.h"
#include "tests/rowsets/with_cards.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/mem.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Checks the rules for making, finding, changing, cloning and deleting card definitions and the
// trees of card groups below them. Most tests start from the fixture's card, whose root ORD has
// the children BILL and LINE, with SHIP and NOTE below LINE. They change it through the card
// functions and then compare result codes, the paths of the tree or the stored statements.
// Deleting a card or a card group makes the handles below it invalid, so the order of deletions
// and checks matters.
class CardDefinitions : public WithCards {
 protected:
  // Lists the tree from the root down, with paths such as "ORD,LINE,NOTE". Both functions are
  // called twice, first with null to learn the size and then to fill the buffer. The length of a
  // path counts its final zero, hence the 1 taken off.
  static std::vector<std::string> Paths(_CardDefS* card) {
    std::vector<_CardGrpS*> all(CardDefGetChildListU(card, nullptr));
    CardDefGetChildListU(card, all.data());
    std::vector<std::string> paths;
    for (_CardGrpS* card_group : all) {
      std::u16string path(CardGrpGetHierarchyU(card_group, nullptr) - 1, 0);
      CardGrpGetHierarchyU(card_group, path.data());
      paths.push_back(platform::Utf8(path));
    }
    return paths;
  }
  // Gives the field group by name alone, so the name may be of a group that does not exist. A null
  // `father` asks for a root.
  static ResultCode AddUnbound(_CardDefS* card, _CardGrpS* father, const char16_t* name,
                               uint32_t sql_cache = 0) {
    return CardGrpExCreateCardGrpF(card, father, nullptr, name, nullptr, kHorizontalInstance, 3, 0, 0, 0, 0,
                                   0, nullptr, sql_cache, 0, nullptr, 0, nullptr);
  }
  // The order is select, insert, update, delete, with "none" for a statement that is not there.
  static std::vector<std::string> Statements(_CardGrpS* card_group) {
    const char16_t* texts[4];
    EXPECT_EQ(CardGrpGetSqlCmdF(card_group, nullptr, nullptr, texts, texts + 1, texts + 2, texts + 3),
              kSuccess);
    std::vector<std::string> all;
    for (const char16_t* text : texts) all.push_back(text ? platform::Utf8(text) : "none");
    return all;
  }
};

TEST_F(CardDefinitions, NamesAreUniqueOverAllModulesOnThirtyCharacters) {
  _ModuleS* other = ModuleNamed(u"OTHER");
  _CardDefS* made = card_;
  // Case, trailing blanks and the other module make no difference to the clash. `made` still holds
  // card_ here, so the next check shows that a failure clears it.
  EXPECT_EQ(CardDefCreateCardF(other, u"ORDER  ", 0, &made), kAlreadyExists);
  EXPECT_EQ(made, nullptr);
  EXPECT_EQ(CardDefCreateCardF(other, u"New", 3, &made), kBadParameter);
  // The name has 31 characters. The search below differs in the last one and in case, and still
  // finds the card, because only the first 30 count.
  ASSERT_EQ(CardDefCreateCardF(other, u"A23456789012345678901234567890X", 0, &made), kSuccess);
  _CardDefS* last = AddCard(u"Last");

  EXPECT_EQ(CardDefFindCardH(u"a23456789012345678901234567890Y"), made);
  EXPECT_EQ(CardDefModFindCardH(other, u"Order"), nullptr);
  // `made` was added between these two but belongs to the other module, so the walk within the
  // module passes it over.
  EXPECT_EQ(CardDefModGetNextH(card_), last);
  // Until a class name is set, the card's own name serves as one; afterwards the old name no
  // longer finds it.
  EXPECT_EQ(CardDefFindCardByClassNameH(u"order"), card_);
  CardDefSetClassNameF(card_, u"Purchase ");
  EXPECT_EQ(CardDefFindCardByClassNameH(u"order"), nullptr);
  EXPECT_EQ(CardDefFindCardByClassNameH(u"PURCHASE"), card_);
  // Without a card handle, the name must carry the card before the dot; the group alone finds
  // nothing.
  EXPECT_EQ(CardDefFindCardGrpH(nullptr, u"order.note"), note_);
  EXPECT_EQ(CardDefFindCardGrpH(nullptr, u"note"), nullptr);

  for (_CardDefS* card : {card_, last}) EXPECT_EQ(CardDefDelCardF(card), kSuccess);
  EXPECT_EQ(CardDefGetCountU(), 1u);
  EXPECT_EQ(CardDefGetNextH(nullptr), made);
  // Deleting the card also frees its field groups: NOTE has no card group any more.
  EXPECT_EQ(CardGrpFindByGrpH(KXGrp::FindGrpPo(u"NOTE")), nullptr);
}

TEST_F(CardDefinitions, CardGroupsAreMadeOnlyInTheirPlace) {
  _CardDefS* other = AddCard(u"Other");
  EXPECT_EQ(AddUnbound(card_, nullptr, u"X"), kBadHandle) << "a second root";
  // The father must belong to the same card.
  EXPECT_EQ(AddUnbound(other, ord_, u"X"), kBadParameter);
  // 4 is the highest cache setting accepted here, and 5 is refused before anything is made, so the
  // next call can still create the root.
  EXPECT_EQ(AddUnbound(other, nullptr, u"X", 5), kBadParameter);
  EXPECT_EQ(AddUnbound(other, nullptr, u"X", 4), kSuccess);

  _CardDefS* plain = AddCard(u"Plain");
  _CardGrpS* root = AddCardGroup(plain, nullptr, {u"ORD", kVerticalInstance});
  EXPECT_FALSE(CardDefIsAnyDelayCardGrpB(plain));
  // Below this vertical root the wish for delay is dropped without an error, whereas asking for it
  // afterwards fails with kBadMode. The card counts as having a delayed card group all the same.
  _CardGrpS* below_record = AddCardGroup(plain, root, {.group = u"LINE", .delayed = true});
  EXPECT_EQ(below_record->settings.delayed, 0u);
  EXPECT_TRUE(CardDefIsAnyDelayCardGrpB(plain));
  EXPECT_EQ(CardGrpSetDelayCreationF(below_record, true), kBadMode);
}

// An id is the place among the children of one father, so it must not be kept across a deletion.
// BILL, LINE and the new NOTE have 0, 1 and 2; once LINE is gone, NOTE moves to 1 and the next
// child gets 2. SHIP goes together with LINE, its father.
TEST_F(CardDefinitions, IdsStayPositionsAfterADeletion) {
  _CardGrpS* third = AddCardGroup(card_, ord_, {u"NOTE"});
  EXPECT_EQ(CardGrpDelF(line_), kSuccess);
  EXPECT_FALSE(CardGrpIsHndValidB(ship_));
  EXPECT_EQ(CardGrpFindChildByIdH(ord_, 1), third);
  EXPECT_EQ(CardGrpGetIdU(AddCardGroup(card_, ord_, {u"SHIP"})), 2u);
  EXPECT_THAT(Paths(card_), ElementsAre("ORD", "ORD,BILL", "ORD,NOTE", "ORD,SHIP"));
}

TEST_F(CardDefinitions, ACloneHasTheTreeButNoClassNameOrStatements) {
  CardDefSetClassNameF(card_, u"Purchase");
  CardDefSetAllowDeleteLineF(card_, false);
  AttrAddAttrH(CardGrpGetAttrListP(note_), u"Colour", u"red");
  CardGrpParseSqlSpicingXmlF(note_, u"<S><Where Replace='true'>WHERE 1 </Where></S>");
  CardGrpSetSqlCmdF(ord_, kSqlCmdSelect, u"S", nullptr, nullptr, nullptr);
  _CardDefS* copy = CardDefCloneCardF(card_, u"Copy", true);
  // The paths are noted and the original is deleted before the copy is looked at, so the copy must
  // own all that is checked below.
  const std::vector<std::string> paths = Paths(card_);
  CardDefDelCardF(card_);

  EXPECT_EQ(Paths(copy), paths);
  // Since the class name was not taken over, the copy answers with its own name.
  EXPECT_EQ(std::u16string(CardDefGetClassNamePsz(copy)), u"Copy");
  EXPECT_EQ(Statements(CardDefGetRootCardGrpH(copy))[0], "none");
  _CardGrpS* note = CardDefFindCardGrpH(copy, u"NOTE");
  // The refusal was set on the card, not on NOTE, so this shows that the card's allowances are
  // copied too.
  EXPECT_FALSE(CardGrpAllowDeleteLineB(note));
  EXPECT_NE(AttrFindAttrH(CardGrpGetAttrListP(note), u"Colour"), nullptr);
  EXPECT_EQ(std::u16string(CardGrpGetSqlSpicingInfoPt(note)->texts[kSpicingWhere]), u"WHERE 1 ");
  EXPECT_TRUE(CardGrpGetSqlSpicingInfoPt(note)->replaces_where);
  // A clone obeys the rule of unique names, without regard to case, and gives null when the name
  // is taken.
  EXPECT_EQ(CardDefCloneCardF(copy, u"COPY", false), nullptr);
}

TEST_F(CardDefinitions, ATreeIsClonedIntoItselfOnce) {
  // The target SHIP lies inside the tree being copied. LINE is copied as BILL with its children
  // SHIP and NOTE, but the copied SHIP has no BILL below it: the copy does not take in its own
  // result, which would have no end.
  ASSERT_NE(CardGrpCloneCardGrpH(line_, card_, ship_, KXGrp::FindGrpPo(u"BILL"), true), nullptr);
  EXPECT_THAT(Paths(card_),
              ElementsAre("ORD", "ORD,BILL", "ORD,LINE", "ORD,LINE,SHIP", "ORD,LINE,SHIP,BILL",
                          "ORD,LINE,SHIP,BILL,SHIP", "ORD,LINE,SHIP,BILL,NOTE", "ORD,LINE,NOTE"));
}

TEST_F(CardDefinitions, ABrokenKeyLowersTheDeleteOptimisationAndRestartsTheAncestors) {
  _CardGrpS* deepest = AddCardGroup(card_, note_, {u"BILL"});
  EXPECT_EQ(cards::AncestorList(*deepest), u"ORD,LINE,NOTE");
  // A broken key cuts the list for the card groups below: they begin at LINE instead of ORD. LINE
  // itself still lists ORD. A list does not contain the card group it is asked for.
  EXPECT_EQ(CardGrpSetPrimKeyBrokenF(line_, true), kSuccess);
  EXPECT_EQ(cards::AncestorList(*deepest), u"LINE,NOTE");
  EXPECT_EQ(cards::AncestorList(*line_), u"ORD");
  EXPECT_EQ(CardDefSetDeleteOptimizationF(card_, kDeleteByStatement), kBadMode);
  // While a key is broken, kDeleteByStatement is refused. After mending it, the card stands at
  // kDeleteLeavesByStatement until the higher setting is asked for again.
  CardGrpSetPrimKeyBrokenF(line_, false);
  EXPECT_EQ(CardDefGetDeleteOptimizationU(card_), kDeleteLeavesByStatement);

  ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, kDeleteByStatement), kSuccess);
  CardGrpApplyDeleteOptimizationV(ord_);
  EXPECT_FALSE(note_->settings.options & kGinstKeepsDeletedLines);
  // A broken key below SHIP is enough to make its sibling NOTE keep deleted lines again: the whole
  // tree is affected, not just the branch with the broken key.
  _CardGrpS* broken = AddCardGroup(card_, ship_, {.group = u"BILL", .key_broken = true});
  CardGrpApplyDeleteOptimizationV(ord_);
  EXPECT_TRUE(note_->settings.options & kGinstKeepsDeletedLines);
  CardGrpDelF(broken);
  EXPECT_EQ(CardDefGetDeleteOptimizationU(card_), kDeleteByStatement);
}

TEST_F(CardDefinitions, ACardGroupsOwnAllowanceGoesBeforeTheCards) {
  // The pointer has three states: null leaves the decision to the card, zero refuses, and another
  // value allows. 7 shows that it need not be 1.
  const uint32_t yes = 7, no = 0;
  CardDefSetAllowInsertLineF(card_, false);
  CardGrpSetAllowInsertLineF(line_, &yes);
  CardGrpSetAllowDeleteLineF(line_, &no);
  EXPECT_EQ(CardGrpGetRestrictionE(line_), kRestrictionAllowInsert | kRestrictionRefuseDelete);
  EXPECT_TRUE(CardGrpAllowInsertLineB(line_));
  EXPECT_FALSE(CardGrpAllowInsertLineB(ship_));
  EXPECT_FALSE(CardGrpAllowDeleteLineB(line_));
  // Taking away the own setting brings back that of the card, which still allows deleting.
  CardGrpSetAllowDeleteLineF(line_, nullptr);
  EXPECT_TRUE(CardGrpAllowDeleteLineB(line_));
}

TEST_F(CardDefinitions, ACardThatNamesMissingGroupsIsShownOnceAndDeleted) {
  _CardDefS *bad = AddCard(u"Bad"), *good = AddCard(u"Good");
  // Two groups are missing, but one box is expected, naming the first. The other card names its
  // group in lower case and must be bound to SHIP, although the call as a whole returns kNotFound.
  AddUnbound(bad, nullptr, u"LINE");
  AddUnbound(bad, CardDefGetRootCardGrpH(bad), u"GONE");
  AddUnbound(bad, CardDefGetRootCardGrpH(bad), u"LOST");
  AddUnbound(good, nullptr, u"ship");
  EXPECT_EQ(CardDefDelUnresolvedCardF(), kNotFound);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("The group 'GONE' is included in the card 'Bad'")));
  EXPECT_EQ(CardDefFindCardH(u"Bad"), nullptr);
  EXPECT_EQ(CardGrpGetGrpH(CardDefGetRootCardGrpH(good)), KXGrp::FindGrpPo(u"SHIP"));
}

TEST_F(CardDefinitions, ADeletedFieldGroupLeavesItsCardGroupUnbound) {
  // The field support refuses to delete a group that a card uses, so the test deletes it through
  // KXGrp directly. The card group then stays in the tree without a field group: no instance can
  // be made of the card, but refreshing its choice lists still succeeds.
  EXPECT_EQ(FldSptGrpDelGrpF(KXGrp::FindGrpPo(u"ORD")), kInUse);
  KXGrp::DelGrpF(KXGrp::FindGrpPo(u"ORD"));
  EXPECT_EQ(CardGrpGetGrpH(ord_), nullptr);
  EXPECT_EQ(CardInstCreateH(card_), nullptr);
  EXPECT_EQ(CardDefRefreshChoiceListF(card_), kSuccess);
  EXPECT_TRUE(CardDefCheckForXMLNameClashB(card_, nullptr, nullptr, true, u"", u"", u""));
}

TEST_F(CardDefinitions, StatementsCanBeGivenBackToTheirCardGroup) {
  CardGrpSetSqlCmdF(ord_, 15, u"SELECT A INTO :A FROM T", u"I", u"U", u"D");
  const char16_t *select, *update;
  CardGrpGetSqlCmdF(ord_, nullptr, nullptr, &select, nullptr, &update, nullptr);
  // The texts read from the card group go back to it with select and update swapped, so both must
  // be taken in before the old ones are given up. The mask names just these two; "X" is therefore
  // ignored and insert remains "I".
  EXPECT_EQ(CardGrpSetSqlCmdF(ord_, kSqlCmdSelect | kSqlCmdUpdate, update, u"X", select, nullptr), kSuccess);
  EXPECT_THAT(Statements(ord_), ElementsAre("U", "I", "SELECT A INTO :A FROM T", "D"));
  EXPECT_EQ(CardGrpSetSelIntoF(ord_, u"INTO :B"), kBadMode);

  CardGrpSetSqlCmdF(ord_, kSqlCmdSelect, u"SELECT A FROM T ORDER BY A", nullptr, nullptr, nullptr);
  EXPECT_EQ(CardGrpSetSelWhereF(ord_, u"WHERE A=1"), kSuccess);
  char16_t* clause;
  // The clause is handed over to the caller, who frees it.
  ASSERT_EQ(CardGrpGetSelWhereF(ord_, &clause), kSuccess);
  EXPECT_THAT(platform::Utf8(clause), HasSubstr("WHERE A=1"));
  MemFreeF(clause);

  EXPECT_EQ(CardDefEmptySqlCmdF(card_), kSuccess);
  // Emptied statements still count as built, yet a WHERE clause is refused for them.
  EXPECT_TRUE(CardDefIsSqlCmdBuiltB(card_));
  EXPECT_EQ(CardGrpSetSelWhereF(ord_, u"WHERE A=1"), kBadMode);
}

TEST_F(CardDefinitions, SpicingIsParsedOrLeavesNone) {
  // `spicing` is what the loop below writes: six texts, each followed by a bar, and then
  // replaces_where. A dash is a missing text, and nothing before the bar is an empty one. In the
  // first case tags match in any case, the second select command wins, and the empty OrderBy gives
  // an empty fifth text: "b<|-|-|-||-|0". A Where with text but no Replace, an unknown tag, a
  // nested tag or a missing end refuses the whole input.
  const struct {
    const char16_t* xml;
    ResultCode result;
    const char* spicing;
  } cases[] = {
      {u"<S><selectcmd>a</selectcmd><OrderBy/><SelectCmd>b&lt;</SelectCmd></S>", kSuccess, "b<|-|-|-||-|0"},
      {u"<S><Where Replace='tRUE'/></S>", kSuccess, "-|-|-|-|-||1"},
      {u"<S><Where Replace='no'/><DeleteCmd> d </DeleteCmd></S>", kSuccess, "-|-|-| d |-|-|0"},
      {u"<S><Where>w</Where></S>", kBadParameter, "none"},
      {u"<S><OrderBy>o</OrderBy><GroupBy>g</GroupBy></S>", kBadParameter, "none"},
      {u"<S><OrderBy><X/></OrderBy></S>", kBadParameter, "none"},
      {u"<S>", kBadParameter, "none"},
      {u"", kSuccess, "none"},
  };
  for (const auto& [xml, result, expected] : cases) {
    // Each case begins with a valid spicing, so "none" proves that a failure or an empty text
    // removes the old one instead of keeping it.
    ASSERT_EQ(CardGrpParseSqlSpicingXmlF(ord_, u"<S><InsertCmd>old</InsertCmd></S>"), kSuccess);
    EXPECT_EQ(CardGrpParseSqlSpicingXmlF(ord_, xml), result) << platform::Utf8(xml);
    std::string described;
    if (const _CardGrpSqlSpicingS* spicing = CardGrpGetSqlSpicingInfoPt(ord_)) {
      for (const char16_t* text : spicing->texts) described += (text ? platform::Utf8(text) : "-") + "|";
      described += spicing->replaces_where ? "1" : "0";
    }
    EXPECT_EQ(described.empty() ? "none" : described, expected) << platform::Utf8(xml);
  }
}

TEST_F(CardDefinitions, BadHandlesAnswerTheirCode) {
  _CardDefS* gone = CardDefCloneCardF(card_, u"Gone", true);
  _CardGrpS* gone_group = CardDefGetRootCardGrpH(gone);
  CardDefDelCardF(gone);
  // Tries null, a card and a card group that are deleted, and a living handle of another kind, a
  // field. Each is cast to all four handle types, so the functions must check a handle before they
  // use what is behind it.
  for (void* handle : std::initializer_list<void*>{nullptr, gone, gone_group, Field(u"ORD", u"NO")}) {
    auto* card = static_cast<_CardDefS*>(handle);
    auto* card_group = static_cast<_CardGrpS*>(handle);
    auto* instance = static_cast<_CardInstS*>(handle);
    auto* lines = static_cast<_GrpInstS*>(handle);
    // The other handles passed, such as card_ and ord_, are valid, so that the bad one alone
    // decides the result.
    const ResultCode results[] = {
        CardDefSetClassNameF(card, u"X"),
        CardDefSetAllowChangeLineF(card, true),
        CardDefSetDeleteOptimizationF(card, 0),
        CardDefSetAutoIncrementModeF(card, 0),
        CardDefBuildSqlCmdF(card, false),
        CardDefEmptySqlCmdF(card),
        CardDefRefreshChoiceListF(card),
        CardDefRefreshFldF(card),
        CardDefBulkEndLoadingF(card),
        CardDefAddCardInstF(card_, instance),
        CardGrpDelF(card_group),
        CardGrpSetSelectiveUpdateF(card_group, true, true),
        CardGrpSetSqlCacheInfoF(card_group, 0),
        CardGrpSetDbConnectF(card_group, nullptr),
        CardGrpSetDelayCreationF(card_group, true),
        CardGrpSetPrimKeyBrokenF(card_group, 1),
        CardGrpSetClassNameF(card_group, nullptr),
        CardGrpSetAllowInsertLineF(card_group, nullptr),
        CardGrpSetSelOrderByF(card_group, u""),
        CardGrpParseSqlSpicingXmlF(card_group, u""),
        CardInstDelCardInstF(instance),
        CardInstSetAutoResetF(instance, true),
        CardInstReadCardFromDbF(instance, false, false),
        ReadByKey(instance, u"1"),
        CardInstFetchLinesFromDbF(instance, nullptr, true, true),
        CardInstReadDelayCardF(instance, nullptr, nullptr, true),
        CardInstReadDelayCardForAllLinesF(instance),
        CardInstInsertCardToDbF(instance, false),
        CardInstUpdateCardToDbF(instance, false),
        CardInstUpdateCardLineToDbF(instance, false),
        CardInstDeleteCardFromDbF(instance, nullptr, false),
        CardInstFindItemUsingPKF(instance, ord_, 1, nullptr, true, true, true, nullptr, nullptr),
        CardInstCheckRestrictionF(instance),
        GinstResetStateOfAllLineF(lines),
        GinstResetStateOfALineF(lines, true)};
    EXPECT_THAT(results, testing::Each(kBadHandle));
    // Functions that return a number have no result code, so kNoCardValue stands for a bad handle;
    // 0 would look like a real id or count. Pointers come back null and questions are answered
    // with false.
    const uint32_t numbers[] = {CardDefGetInstCountU(card), CardDefGetDeleteOptimizationU(card),
                                CardGrpGetNbOfChildU(card_group), CardGrpGetIdU(card_group),
                                CardGrpGetMaxLinesToReadU(card_group)};
    EXPECT_THAT(numbers, testing::Each(kNoCardValue));
    const void* const pointers[] = {CardDefGetNamePsz(card),
                                    CardDefCloneCardF(card, u"X", true),
                                    CardDefModGetNextH(card),
                                    CardGrpGetClassNamePsz(card_group),
                                    CardGrpFindChildByIdH(card_group, 0),
                                    CardInstCreateH(card),
                                    CardInstGetCurrentGInstH(instance, ord_),
                                    GinstGetChildGInstH(lines, 0, 0, true, true)};
    EXPECT_THAT(pointers, testing::Each(nullptr));
    EXPECT_FALSE(CardDefAllowChangeLineB(card) || CardGrpAllowChangeLineB(card_group) ||
                 CardInstIsModifiedB(instance) || GinstIsModifiedB(lines) ||
                 GinstIsChildModifiedB(lines, true));
  }
}

}  // namespace
