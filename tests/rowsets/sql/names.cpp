// Tables and columns whose names mean something else to the engine.
#include "siblings/database/names.h"

#include <gmock/gmock.h>

#include "fields/definitions/field.h"
#include "tests/support/database.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/card.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/prgtables.h"

namespace {

using testing::ElementsAre;

TEST(SqlNames, OnlyWordsOfSqlGetQuotes) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {{u"Order  ", u"\"Order\""},
                                                               {u"USER", u"\"USER\""},
                                                               {u"ORDERS", u"ORDERS"},
                                                               {u"\"order\"", u"\"order\""},
                                                               {u"public.order", u"public.order"},
                                                               {u"", u""}};
  for (const auto& [name, written] : cases) EXPECT_EQ(siblings::SqlName(name), std::u16string(written));
  EXPECT_EQ(siblings::NameWithoutQuotes(u"\"a\"\"b\""), std::u16string(u"a\"b"));
  EXPECT_EQ(siblings::NameWithoutQuotes(u"[order]"), std::u16string(u"order"));
  for (const char16_t* name : {u"Part", u"main.Part", u"main.\"Part\"", u"\"a.b\".[Part]"})
    EXPECT_EQ(siblings::NameWithoutSchema(name), std::u16string(u"Part"));
}

class AnyNames : public WithDatabase {
 protected:
  // Makes a card of that group alone.
  _CardInstS* NewCard(KXGrp* group) {
    _CardDefS* definition = nullptr;
    EXPECT_EQ(CardDefCreateCardF(ModuleNamed(), u"CARD", kDeleteByStatement, &definition), kSuccess);
    EXPECT_EQ(CardGrpCreateCardGrpF(definition, nullptr, group, kVerticalInstance,
                                    kGinstDbBound | kGinstKeepsDbValues, false, false, false,
                                    kDefaultCacheSize, kDefaultCacheSize, nullptr, 0, nullptr),
              kSuccess);
    EXPECT_EQ(CardDefBuildSqlCmdF(definition, false), kSuccess);
    return CardInstCreateH(definition);
  }
  ShownBoxes boxes_;
};

TEST_ON_BOTH(AnyNames, AreReadAndWritten) {
  Start(R"(CREATE TABLE "order"(id INTEGER PRIMARY KEY, "user" VARCHAR(10), "dueDate" VARCHAR(10)))");
  PrgTblInfoAddColF(PrgAddTblInfoP(u"SHOP", u"order"), u"DUE", u"\"dueDate\"");
  KXGrp* group = KXGrp::AddGrpPo(ModuleNamed(), u"G", u"order", true);
  const auto add = [](const char16_t* name, const char16_t* column, uint32_t type, uint32_t attributes) {
    return AddField(
        {.name = name, .type = type, .attributes = attributes, .table = u"order", .column = column});
  };
  _FldS* id = add(u"ID", u"id", kFldNumber, kAttrKey | kAttrAutoIncrement);
  _FldS* user = add(u"WHO", u"user", kFldAlphanumeric, 0);
  _FldS* due = add(u"DUE", u"due", kFldAlphanumeric, 0);
  _CardInstS* card = NewCard(group);
  ASSERT_EQ(FldChgValF(nullptr, user, u"Ada", true), kSuccess);
  ASSERT_EQ(CardInstInsertCardToDbF(card, false), kSuccess);
  EXPECT_EQ(platform::Utf8(platform::TrimLeft(id->Value().Text())), "1");
  ASSERT_EQ(FldChgValF(nullptr, due, u"soon", true), kSuccess);
  ASSERT_EQ(CardInstUpdateCardToDbF(card, false), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Look(kPath, "SELECT * FROM \"order\""), ElementsAre("1|Ada|soon"));

  ASSERT_EQ(Run(u"UPDATE \"order\" SET \"user\"='Eve'"), kSuccess);
  const char16_t* key = u"1";
  ASSERT_EQ(CardInstReadCardFromDbUsingPKF(card, &key, 1, false, false), kSuccess);
  EXPECT_EQ(platform::Utf8(user->Value().Text()) + platform::Utf8(due->Value().Text()), "Evesoon");
  ASSERT_EQ(CardInstDeleteCardFromDbF(card, nullptr, false), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Look(kPath, "SELECT * FROM \"order\""), testing::IsEmpty());
}

TEST_ON_BOTH(AnyNames, MayBeMadeByTheDatabaseAsKeys) {
  Start("CREATE TABLE PUPIL(ID VARCHAR(36) DEFAULT 'c0ffee' PRIMARY KEY, NAME VARCHAR(10))");
  PrgAddTblInfoP(u"SHOP", u"PUPIL");
  KXGrp* group = KXGrp::AddGrpPo(ModuleNamed(), u"G", u"PUPIL", true);
  _FldS* id = AddField({.name = u"ID",
                        .type = kFldAlphanumeric,
                        .size = 36,
                        .attributes = kAttrKey | kAttrAutoIncrement,
                        .table = u"PUPIL"});
  _FldS* name = AddField({.name = u"NAME", .type = kFldAlphanumeric, .table = u"PUPIL"});
  _CardInstS* card = NewCard(group);
  ASSERT_EQ(FldChgValF(nullptr, name, u"Ada", true), kSuccess);
  ASSERT_EQ(CardInstInsertCardToDbF(card, false), kSuccess);
  EXPECT_EQ(platform::Utf8(platform::TrimRight(id->Value().Text())), "c0ffee");
}

}  // namespace
