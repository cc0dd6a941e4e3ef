// Cards from the sample's repository and from local files.
#include <gmock/gmock.h>

#include <sstream>

#include "platform/failure_plan.h"
#include "rowsets/cards/card.h"
#include "tests/support/database_witness.h"
#include "tests/support/new_field.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/file.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Cards travel a circle here: FromRepository reads them from the MODCARD and MODCARDGRP rows,
// Saved writes the module's cards to a file and returns its bytes, Load reads such bytes back, and
// AllCards turns what is in memory into text. Tests compare these texts or bytes instead of single
// settings, so a setting that Described leaves out is compared just through the saved bytes.
class CardStorage : public WithSmallShop {
 protected:
  // The library's path and folder_ / "copy" have to name the same file: Saved writes through the
  // one and reads through the other, and Load does the reverse.
  static constexpr const char16_t* kCopy = u"D:\\copy";

  CardStorage() { UseLanguage(2); }
  // A test that provokes message boxes must fetch them with TakeTexts before it ends, otherwise
  // this check fails it.
  ~CardStorage() override { EXPECT_THAT(boxes_.TakeTexts(), IsEmpty()) << "nobody expected these boxes"; }

  static void Change(const char* script) { ASSERT_EQ(siblings::DbRunScript(kRepository, script), u""); }
  static void Enrich() {
    // The values differ from column to column so that a mix-up shows. CARDOPT=5 and ISPKBROKEN=9
    // lie outside what a card keeps and both come back as 1, and ROOTLESS gets no group at all.
    Change(R"(UPDATE MODCARD SET CLASSNAME='Purchase',ATTRSVAL='a=1;b=2',CARDOPT=5;
              INSERT INTO MODCARD(APPSYSTNAME,MODNAME,CARDNAME) VALUES('SHOP','ORDERS','ROOTLESS');
              UPDATE MODCARDGRP SET CLASSNAME='Note',SEQNAME='SEQ',ATTRSVAL='c=3',ISPKBROKEN=9,AUTOINCMODE=2,
                SQLCACHEOPT=4,DELCACHESIZE=7,DMLCMD='<S><OrderBy>ORDER BY 1</OrderBy><Where Replace="True"/></S>'
                WHERE GRPNAME='REMARK')");
  }
  // Groups hang on cards, so the cards are read first, and a failure there is returned without
  // trying the groups.
  static ResultCode FromRepository() {
    const ResultCode result = CardDefReadFromVltF(ModuleNamed(), nullptr, nullptr, nullptr);
    return result ? result : CardGrpReadFromVltF(ModuleNamed(), nullptr, nullptr, nullptr);
  }
  std::string Saved() {
    _BufFileS* file = FileOpenFileExH(kCopy, kFileCreate, nullptr);
    EXPECT_EQ(CardDefSaveToUVltF(ModuleNamed(), file), kSuccess);
    // Closing comes before the file is read back, since buffered bytes may reach the disk no
    // earlier than that.
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
    std::ifstream stream(folder_ / "copy", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  static void DeleteCards(_ModuleS* module = ModuleNamed()) {
    // The argument with the next card is evaluated before std::exchange hands out the current one,
    // so the successor is known before its predecessor is deleted.
    for (_CardDefS* card = CardDefModGetFirstH(module); card;)
      CardDefDelCardF(std::exchange(card, CardDefModGetNextH(card)));
  }
  // Loads cards from a file in the place of the module's own.
  ResultCode Load(const std::string& bytes, _ModuleS* module = ModuleNamed()) {
    // Names still held by the module would end the load as duplicates, so its cards go first.
    // Cards of other modules stay.
    DeleteCards(module);
    // The stream is a temporary that closes at the end of this statement, which puts the bytes on
    // disk before the library opens the file.
    std::ofstream(folder_ / "copy", std::ios::binary) << bytes;
    _BufFileS* file = FileOpenFileExH(kCopy, 0, nullptr);
    const ResultCode result = CardDefLoadFromUVltF(module, file);
    FileCloseFileF(file);
    return result;
  }

  static std::string Described(const _ListHeaderS& attributes) {
    std::string text;
    for (_AttrS* one = AttrGetNAttrH(&attributes, 0); one; one = AttrGetNextH(one))
      text += " " + platform::Utf8(AttrGetNamePsz(one)) + "=" + platform::Utf8(AttrGetValPsz(one));
    return text;
  }
  // The line reads father>group/class/sequence, then ten numbers, then the spicing if there is
  // one, then the attributes. A root has nothing before the ">".
  static std::string Described(const _CardGrpS& card_group) {
    const CardGroupSettings& s = card_group.settings;
    std::ostringstream text;
    text << platform::Utf8(card_group.father ? card_group.father->settings.group_name : u"") << ">"
         << platform::Utf8(s.group_name) << "/" << platform::Utf8(s.class_name) << "/"
         << platform::Utf8(s.sequence_name);
    // The order of this list is the order of the numbers in the expected texts. The cast to a
    // signed type prints a setting of 0xFFFFFFFF as -1.
    for (uint32_t number : {s.type, s.options, s.sql_cache_option, s.cache_size, s.deleted_cache_size,
                            s.keep_values, s.delayed, s.key_broken, s.auto_increment_mode, s.most_lines})
      text << " " << static_cast<int32_t>(number);
    if (card_group.spicing) {
      // A null part prints as "-" and an empty one as nothing, because the two differ: an empty
      // Where with Replace="True" ends the REMARK line as "||1", a missing one would show a dash.
      for (const char16_t* part : card_group.spicing->texts)
        text << "|" << (part ? platform::Utf8(part) : "-");
      text << "|" << card_group.spicing->replaces_where;
    }
    return text.str() + Described(card_group.attributes);
  }
  static std::vector<std::string> AllCards() {
    std::vector<std::string> lines;
    // The walk names no module, so cards that a test left in another module appear as well. A card
    // without groups adds just its own line.
    for (_CardDefS* card = CardDefGetNextH(nullptr); card; card = card->next) {
      lines.push_back(platform::Utf8(card->name) + "/" + platform::Utf8(card->class_name) + " " +
                      std::to_string(card->delete_optimization) + Described(card->attributes));
      for (const _CardGrpS& card_group : cards::TreeOf(card->root)) lines.push_back(Described(card_group));
    }
    return lines;
  }

  ShownBoxes boxes_;
};

TEST_F(CardStorage, RepositoryAndFileGiveTheSameCards) {
  Enrich();
  ASSERT_EQ(FromRepository(), kSuccess);
  EXPECT_THAT(
      AllCards(),
      ElementsAre("Order/Purchase 1 a=1 b=2", ">ORDER// 1 3 0 -1 -1 0 0 0 0 0",
                  "ORDER>INVOICE// 1 3 0 -1 -1 0 0 0 0 0", "ORDER>ORDERLINE// 2 3 0 -1 -1 0 0 0 0 0",
                  "ORDERLINE>DELIVERY// 2 3 0 -1 -1 0 0 0 0 0",
                  "ORDERLINE>REMARK/Note/SEQ 2 3 4 -1 7 0 1 1 2 0|-|-|-|-|ORDER BY 1||1 c=3", "ROOTLESS/ 0"));
  // The limit is set in memory after the reading, so the file has to carry a value that no row
  // supplied.
  CardGrpSetMaxLinesToReadF(CardDefGetRootCardGrpH(CardDefFindCardH(u"Order")), 50);
  const std::vector<std::string> before = AllCards();
  const std::string bytes = Saved();
  ASSERT_EQ(Load(bytes), kSuccess);
  EXPECT_EQ(AllCards(), before);
  // Saving the loaded cards again must give the same bytes, which also covers settings that the
  // texts don't print.
  EXPECT_EQ(Saved(), bytes);
}

TEST_F(CardStorage, TheFileHasItsLayoutAndNothingBehindTerminators) {
  _CardDefS* card;
  _CardGrpS* root;
  CardDefCreateCardF(ModuleNamed(), u"C", 1, &card);
  // The numbers 1 to 10 are each passed once, so two swapped fields would change the image below.
  CardGrpExCreateCardGrpF(card, nullptr, nullptr, u"G", u"A long name", 2, 3, 4, 5, 6, 7, 8, nullptr, 1, 9,
                          u"S", 10, &root);
  CardGrpSetClassNameF(root, u"K");
  CardGrpParseSqlSpicingXmlF(root, u"<S><OrderBy>O</OrderBy></S>");

  // Everything not listed must be zero, so leftover memory behind a short name would fail the
  // comparison. The names start at 36, 98 and 160, which is 62 bytes or 31 char16_t apart, and the
  // long name appears nowhere.
  std::string image(2224, 0);
  for (auto [offset, byte] : std::initializer_list<std::pair<int, char>>{{0, 0x12},
                                                                         {1, 9},
                                                                         {4, 2},
                                                                         {8, 3},
                                                                         {12, 1},
                                                                         {16, 7},
                                                                         {20, 8},
                                                                         {24, 6},
                                                                         {28, 4},
                                                                         {32, 5},
                                                                         {36, 'G'},
                                                                         {98, 'S'},
                                                                         {160, 'K'},
                                                                         {2212, 9},
                                                                         {2216, 10}})
    image[offset] = byte;
  // A string literal converted to std::string ends at its first zero byte, so runs of zeros are
  // built by count.
  const auto zeros = [](size_t count) { return std::string(count, 0); };
  EXPECT_EQ(Saved(), "\1\1" + zeros(1) + "C" + zeros(3) + "\1" + zeros(7) + "\2" + image + zeros(4) + "\1" +
                         zeros(16) + "\2" + zeros(7) + "O" + zeros(3) + zeros(3));
}

TEST_F(CardStorage, TheDeleteOptimisationIsTakenModuloFourAndThreeIsRefused) {
  // 6 modulo 4 gives 2, 4 gives 0 and NULL counts as 0. A 3 is not taken over, and the card then
  // holds 2.
  for (auto [column, expected] : {std::pair{"6", 2u}, {"3", 2u}, {"4", 0u}, {"NULL", 0u}}) {
    Change((std::string("UPDATE MODCARD SET CARDOPT=") + column).c_str());
    ASSERT_EQ(FromRepository(), kSuccess);
    EXPECT_EQ(Load(Saved()), kSuccess);
    EXPECT_EQ(CardDefGetDeleteOptimizationU(CardDefFindCardH(u"Order")), expected) << column;
    DeleteCards();
  }
}

TEST_F(CardStorage, ATakenNameIsSkippedInTheRepositoryAndEndsAFile) {
  Enrich();
  ASSERT_EQ(FromRepository(), kSuccess);
  const std::string bytes = Saved();
  // This frees the name ROOTLESS, so the other module can take that card while Order stays taken.
  CardDefDelCardF(CardDefFindCardH(u"ROOTLESS"));
  const auto told = ElementsAre(
      "The card 'Order' of the module 'SHOP.OTHER' is already defined in the module 'SHOP.ORDERS'.");
  _ModuleS* other = ModuleNamed(u"OTHER");
  bool duplicate = false;
  EXPECT_EQ(CardDefReadFromVltF(other, u"shop", u"orders", &duplicate), kSuccess);
  EXPECT_TRUE(duplicate);
  EXPECT_THAT(boxes_.TakeTexts(), told);
  // The flag is still true from the reading of the cards, so this call must set it back itself.
  EXPECT_EQ(CardGrpReadFromVltF(other, u"shop", u"orders", &duplicate), kSuccess);
  EXPECT_FALSE(duplicate);
  EXPECT_EQ(CardDefModGetCountU(other), 1u);
  // Five is the number of groups Order had before; the second reading must not hang its groups on
  // the existing card again.
  EXPECT_EQ(CardDefGetChildListU(CardDefFindCardH(u"Order"), nullptr), 5u);

  EXPECT_EQ(Load(bytes, other), kAlreadyShown);
  EXPECT_THAT(boxes_.TakeTexts(), told);
  // Load removed ROOTLESS from this module beforehand, so its name is free. A count of zero
  // therefore shows that loading stopped at Order instead of skipping it.
  EXPECT_EQ(CardDefModGetCountU(other), 0u);
}

TEST_F(CardStorage, BadRowsAreReported) {
  const struct {
    const char* change;
    ResultCode result;
    size_t reports;
  } cases[] = {{"DMLCMD='<'", kSuccess, 1},
               {"DMLCMD=NULL,SQLCACHEOPT=5", kBadParameter, 1},
               {"SQLCACHEOPT=0,FATHERCARDGRPID=5", kBadHandle, 2}};
  for (const auto& [change, result, reports] : cases) {
    Change((std::string("UPDATE MODCARDGRP SET ") + change + " WHERE CARDGRPID=2").c_str());
    EXPECT_EQ(FromRepository(), result) << change;
    EXPECT_THAT(boxes_.TakeTexts(), SizeIs(reports)) << change;
    DeleteCards();
  }
}

TEST_F(CardStorage, DamagedFilesEndWithACode) {
  Enrich();
  Change("DELETE FROM MODCARDGRP WHERE GRPNAME IN ('INVOICE','DELIVERY')");
  ASSERT_EQ(FromRepository(), kSuccess);
  const std::string bytes = Saved();
  // True when the 65 bytes around a position are zero, for instance 68 to 132 for position 100.
  // The test for 32 keeps the unsigned subtraction from wrapping. Of such positions just the
  // multiples of 97 are tried, which keeps the loop short.
  const auto lies_in_filling = [&](size_t at) {
    return at > 32 && bytes.find_first_not_of('\0', at - 32) > at + 32 && at + 32 < bytes.size();
  };
  for (size_t at = 0; at < bytes.size(); ++at) {
    if (lies_in_filling(at) && at % 97 != 0) continue;
    EXPECT_NE(Load(bytes.substr(0, at)), kSuccess) << at;
    std::string changed = bytes;
    changed[at] = static_cast<char>(~changed[at]);
    // A flipped byte may still give a valid file, so success is allowed here. A damaged length
    // must not surface as a lack of memory, though.
    EXPECT_NE(Load(changed), kOutOfMemory) << at;
    // The text is dropped; the walk makes sure that whatever was loaded can still be traversed.
    AllCards();
  }
  EXPECT_THAT(boxes_.TakeTexts(), testing::Each(testing::Not(HasSubstr("memory"))));
}

TEST_F(CardStorage, TreesDeeperThan256LevelsAreRefused) {
  for (auto [levels, result] : {std::pair{256, kSuccess}, {257, kAlreadyShown}}) {
    _CardDefS* card;
    _CardGrpS* last = nullptr;
    CardDefCreateCardF(ModuleNamed(), u"Deep", 0, &card);
    // last goes in as the father and comes out as the new group, so each round adds one level, and
    // the initial null makes the first group the root.
    for (int level = 0; level < levels; ++level)
      CardGrpExCreateCardGrpF(card, last, nullptr, u"G", nullptr, 2, 3, 0, 0, 0, 0, 0, nullptr, 0, 0, u"", 0,
                              &last);
    EXPECT_EQ(Load(Saved()), result);
    DeleteCards();
  }
  EXPECT_THAT(boxes_.TakeTexts(), SizeIs(1));
}

TEST_F(CardStorage, AFailedWriteOfTheSpicingIsTheAnswer) {
  ASSERT_EQ(FromRepository(), kSuccess);
  const std::u16string xml = u"<S><OrderBy>" + std::u16string(200'000, u'x') + u"</OrderBy></S>";
  ASSERT_EQ(CardGrpParseSqlSpicingXmlF(CardDefGetRootCardGrpH(CardDefFindCardH(u"Order")), xml.c_str()),
            kSuccess);
  _BufFileS* file = FileOpenFileExH(kCopy, kFileCreate, nullptr);
  // The plan is made once the file is open, so the failure falls into the saving, and the save
  // itself has to return it.
  platform::PlanFailure({.operation = platform::Operation::kWrite, .name_part = u"copy", .fail = 1});
  EXPECT_EQ(CardDefSaveToUVltF(ModuleNamed(), file), kDestinationFull);
  FileCloseFileF(file);
}

}  // namespace
