// The card Order with its field groups and tables, and short ways to edit it.
//
//   ORD         record       NO (key), NAME
//     BILL      record       AMOUNT
//     LINE      list         POS (key), ITEM
//       SHIP    list         SEQ (key), QTY
//       NOTE    delayed list SEQ (key), TEXT
#pragma once

#include <gmock/gmock.h>

#include <functional>

#include "fields/definitions/field.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/new_field.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/prg.h"

struct NewCardGroup {
  const char16_t* group;
  uint32_t type = kHorizontalInstance;
  bool delayed = false, key_broken = false;
  uint32_t options = kGinstDbBound | kGinstKeepsDbValues;
};

class WithCards : public WithDatabase {
 protected:
  WithCards() {
    current_ = this;
    UseLanguage(2);
    PrgSetBatchModeV(kBatchNoInterface);
    // No window opens; DbTest().shown keeps the errors.
    CurrentProgram()->redirection.database_error = [](void*, int32_t, int32_t, uint32_t, const char16_t*,
                                                      const char16_t*, const char16_t*, const char16_t*) {};
    PrgRegisterEventHandlerP([](uint32_t event, void* object, void* argument, uint64_t* answer) {
      if (current_ && current_->on_event_) *answer = current_->on_event_(event, object, argument);
    });
    AddGroup(u"ORD", u"ORDERS", u"NO", u"ORDNO", u"NAME");
    AddGroup(u"BILL", u"BILLS", nullptr, nullptr, u"AMOUNT");
    AddGroup(u"LINE", u"LINES", u"POS", u"POS", u"ITEM");
    AddGroup(u"SHIP", u"SHIPMENTS", u"SEQ", u"SEQ", u"QTY");
    AddGroup(u"NOTE", u"NOTES", u"SEQ", u"SEQ", u"TEXT");
    card_ = AddCard(u"Order");
    ord_ = AddCardGroup(card_, nullptr, {u"ORD", kVerticalInstance});
    bill_ = AddCardGroup(card_, ord_, {u"BILL", kVerticalInstance});
    line_ = AddCardGroup(card_, ord_, {u"LINE"});
    ship_ = AddCardGroup(card_, line_, {u"SHIP"});
    note_ = AddCardGroup(card_, line_, {.group = u"NOTE", .delayed = true});
  }
  ~WithCards() override {
    current_ = nullptr;
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
  }

  // ---- Definitions

  // Adds a field group with a number as its key, unless that is null, and a text.
  static KXGrp* AddGroup(const char16_t* name, const char16_t* table, const char16_t* key,
                         const char16_t* key_column, const char16_t* text) {
    KXGrp* group = KXGrp::AddGrpPo(ModuleNamed(), name, table, false);
    if (key) {
      AddField({.group = name,
                .name = key,
                .type = kFldNumber,
                .size = 5,
                .attributes = kAttrKey,
                .table = table,
                .column = key_column});
    }
    AddField({.group = name, .name = text, .table = table});
    return group;
  }
  static _CardDefS* AddCard(const char16_t* name, uint32_t delete_optimization = kDeleteByStatement) {
    _CardDefS* card = nullptr;
    EXPECT_EQ(CardDefCreateCardF(ModuleNamed(), name, delete_optimization, &card), kSuccess);
    return card;
  }
  static _CardGrpS* AddCardGroup(_CardDefS* card, _CardGrpS* father, const NewCardGroup& wanted) {
    _CardGrpS* made = nullptr;
    EXPECT_EQ(CardGrpCreateCardGrpF(card, father, KXGrp::FindGrpPo(wanted.group), wanted.type, wanted.options,
                                    wanted.delayed, wanted.key_broken, false, kDefaultCacheSize,
                                    kDefaultCacheSize, nullptr, 0, &made),
              kSuccess);
    return made;
  }

  // ---- The database

  // Connects to two orders, and builds the card's statements.
  void StartOrders() {
    Start(R"(
CREATE TABLE ORDERS(ORDNO INTEGER PRIMARY KEY, NAME VARCHAR(10));
CREATE TABLE BILLS(ORDNO INTEGER PRIMARY KEY REFERENCES ORDERS, AMOUNT VARCHAR(10));
CREATE TABLE LINES(ORDNO INTEGER REFERENCES ORDERS, POS INTEGER, ITEM VARCHAR(10), PRIMARY KEY(ORDNO,POS));
CREATE TABLE SHIPMENTS(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, QTY VARCHAR(10), PRIMARY KEY(ORDNO,POS,SEQ),
  FOREIGN KEY(ORDNO,POS) REFERENCES LINES);
CREATE TABLE NOTES(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, TEXT VARCHAR(10), PRIMARY KEY(ORDNO,POS,SEQ),
  FOREIGN KEY(ORDNO,POS) REFERENCES LINES);
INSERT INTO ORDERS VALUES(1,'Ada'),(2,'Tom');
INSERT INTO BILLS VALUES(1,'10'),(2,'20');
INSERT INTO LINES VALUES(1,1,'pen'),(1,2,'ink'),(2,1,'cup');
INSERT INTO SHIPMENTS VALUES(1,1,1,'5'),(1,2,1,'6'),(1,2,2,'7'),(2,1,1,'8');
INSERT INTO NOTES VALUES(1,1,1,'blue'),(1,2,1,'black'),(1,2,2,'urgent'),(2,1,1,'fragile');
)");
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  }
  static ResultCode ReadByKey(_CardInstS* card, const char16_t* key) {
    return CardInstReadCardFromDbUsingPKF(card, &key, 1, false, false);
  }
  // Commits, and returns the rows as another program sees them.
  std::vector<std::string> Rows(const char* query) {
    EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
    return Look(kPath, query);
  }

  // ---- Values

  static _FldS* Field(const char16_t* group, const char16_t* name) {
    return KXGrp::FindGrpPo(group)->FindFldH(name);
  }
  // Returns the value in a field, whichever instance is active.
  static std::string Value(const char16_t* group, const char16_t* name) {
    return platform::Utf8(TrimLeft(Field(group, name)->Value().Text()));
  }
  static void Type(const char16_t* group, const char16_t* name, const char16_t* text) {
    ASSERT_EQ(FldChgValF(nullptr, Field(group, name), text, true), kSuccess);
  }
  // Appends a line with the two values of its group. The list is active then.
  static void Append(_GrpInstS* list, const char16_t* key, const char16_t* text) {
    ASSERT_EQ(GinstSelGInstF(list), kSuccess);
    ASSERT_EQ(GinstAppendEmptyLineF(list, kLineInserted), kSuccess);
    ASSERT_EQ(FldChgValF(nullptr, GinstGetGrpH(list)->GetFirstFldH(), key, true), kSuccess);
    ASSERT_EQ(FldChgValF(nullptr, GinstGetGrpH(list)->GetLastFldH(), text, true), kSuccess);
  }
  // Returns a child of a line without reading it. Line 0 is the current one.
  static _GrpInstS* Child(_GrpInstS* father, _CardGrpS* card_group, uint32_t line = 0) {
    return GinstGetChildGInstH(father, CardGrpGetIdU(card_group), line, false, false);
  }
  // Returns the texts of all lines.
  static std::vector<std::string> Texts(_GrpInstS* instance) {
    std::vector<std::string> texts;
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(instance); ++line) {
      _FldS* field = GinstGetGrpH(instance)->GetLastFldH();
      char16_t text[64] = {}, *buffer = text;
      EXPECT_EQ(GinstExLoadFldValF(instance, line, 1, &field, &buffer, nullptr), kSuccess);
      texts.push_back(platform::Utf8(TrimRight(text)));
    }
    return texts;
  }

  ShownBoxes boxes_;
  std::function<uint64_t(uint32_t event, void* object, void* argument)> on_event_;
  _CardDefS* card_;
  _CardGrpS *ord_, *bill_, *line_, *ship_, *note_;

 private:
  static inline WithCards* current_;
};
