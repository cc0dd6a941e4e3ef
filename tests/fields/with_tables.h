// Fields and a small database for them. Errors of the database are kept in DbTest().shown.
#pragma once

#include "program/runtime/instance.h"
#include "tests/fields/with_fields.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/zqkrnl.h"

class WithTables : public WithFields, public WithDatabase {
 protected:
  WithTables() {
    UseLanguage(2);
    CurrentProgram()->redirection.database_error = [](void*, int32_t, int32_t, uint32_t, const char16_t*,
                                                      const char16_t*, const char16_t*, const char16_t*) {};
    Start(R"(
CREATE TABLE CUSTOMERS(ID INTEGER PRIMARY KEY, NAME VARCHAR(10), CITY VARCHAR(10), SINCE DATE, LOGO BLOB);
CREATE TABLE ORDERS(NO INTEGER PRIMARY KEY, CUSTOMER INTEGER, TICKET INTEGER DEFAULT 77);
CREATE TABLE LINES(NO INTEGER REFERENCES ORDERS, ITEM VARCHAR(10));
CREATE TABLE COLOURS(ID INTEGER PRIMARY KEY, CODE VARCHAR(10), NAME VARCHAR(40));
CREATE TABLE SYSTTABLECOL(APPSYSTNAME TEXT,TABLENAME TEXT,COLNAME TEXT,COLPHYSNAME TEXT,COLPOS INTEGER);
INSERT INTO CUSTOMERS VALUES(1,'Élodie','Lyon','2019-03-14',x'00000102'),(2,'Tom',NULL,NULL,NULL),
  (3,'Ada','Lyon','2021-09-01',x'07');
INSERT INTO COLOURS VALUES(1,'R','Red'),(2,'WW','White, warm'),(3,'I',NULL);
)");
    id_ = AddField({.group = u"CUST", .name = u"NUMBER", .type = kFldNumber, .size = 5, .column = u"ID"});
    name_ = AddField({.group = u"CUST", .name = u"NAME"});
    city_ = AddField({.group = u"CUST", .name = u"TOWN", .column = u"CITY"});
    since_ = AddField({.group = u"CUST", .name = u"SINCE", .type = kFldDate});
    logo_ = AddField({.group = u"CUST", .name = u"LOGO", .type = kFldRaw, .size = 4});
    customers_ = name_->group;
  }
  ~WithTables() override {
    EXPECT_THAT(TakeDbErrors(), testing::IsEmpty()) << "nobody expected these errors";
  }

  static std::vector<ResultCode> TakeDbErrors() {
    std::vector<ResultCode> codes;
    for (const auto& error : std::exchange(siblings::DbTest().shown, {})) codes.push_back(error.result);
    return codes;
  }
  // Expects one message box for each of the texts, which it must contain.
  void ExpectBoxes(const std::vector<std::string>& parts) {
    std::vector<testing::Matcher<std::string>> texts;
    for (const std::string& part : parts) texts.push_back(testing::HasSubstr(part));
    EXPECT_THAT(boxes_.TakeTexts(), testing::ElementsAreArray(texts));
  }
  static std::string Value(const _FldS* field) { return platform::Utf8(TrimLeft(field->Value().Text())); }
  static std::string BytesOf(const SlotView& slot) { return {slot.Bytes().begin(), slot.Bytes().end()}; }

  _FldS *id_, *name_, *city_, *since_, *logo_;
  KXGrp* customers_;
};
