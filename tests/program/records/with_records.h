// The standard forms over three orders, of which the first has no number.
#pragma once

#include <gmock/gmock.h>

#include "fields/definitions/field.h"
#include "tests/program/records/standard_forms.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"

class WithRecords : public WithDatabase {
 protected:
  using Texts = std::vector<std::string>;

  WithRecords() {
    current_ = this;
    UseLanguage(2);
    // No window opens; DbTest().shown keeps the errors.
    CurrentProgram()->redirection.database_error = [](void*, int32_t, int32_t, uint32_t, const char16_t*,
                                                      const char16_t*, const char16_t*, const char16_t*) {};
    PrgRegisterEventHandlerP([](uint32_t event, void*, void* argument, uint64_t* answer) {
      if (!current_) return;
      if (event == kEventUseRowIds && !current_->uses_row_ids_) *answer = 0;
      if (current_->on_event_) current_->on_event_(event, argument, *answer);
    });
    Start(std::string(kOrderTables) + R"(
INSERT INTO ORDERS VALUES('A',NULL,'Nil',0.5),('A',1,'Ada',1.5),('A',2,'Tom',2.25);
INSERT INTO LINES VALUES('A',NULL,1,'void'),('A',1,1,'pen'),('A',1,2,'ink'),('A',1,3,NULL),('A',2,1,'cup');
INSERT INTO ITEMS VALUES('pen','Pen'),('Ada','Miss'))");
    AddOrderGroups();
  }
  ~WithRecords() override {
    current_ = nullptr;
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
    for (const siblings::DbShownError& error : siblings::DbTest().shown)
      ADD_FAILURE() << platform::Utf8(error.text + u" in " + error.given);
    if (window_) platform::DestroyWindow(window_);
    CardCloseStdCursorsV();
  }

  // Starts the forms and finds all orders. Ada's is shown then, if there is a grid.
  void StartAndFind(bool with_grid = true) {
    window_ = StartStandardForms(with_grid);
    ASSERT_EQ(FindAllOrders(), 3);
    ASSERT_EQ(SboxSelLineF(2), kSuccess);
  }

  static _FldS* Field(const char16_t* group, const char16_t* name) { return FldGrpFindFldH(group, name); }
  static std::string Value(const char16_t* group, const char16_t* name) {
    return platform::Utf8(TrimLeft(Field(group, name)->Value().Text()));
  }
  static void Type(const char16_t* group, const char16_t* name, const char16_t* text) {
    EXPECT_EQ(FldChgRawValF(nullptr, Field(group, name), text, true, kReasonTyped), kSuccess);
  }
  static Texts Column(_GrpInstS* lines, _FldS* field) {
    Texts column;
    for (uint32_t line = 1; line <= GinstGetNbOfLineU(lines); ++line) {
      char16_t value[41] = {}, *room = value;
      GinstExLoadFldValF(lines, line, 1, &field, &room, nullptr);
      column.push_back(platform::Utf8(TrimLeft(TrimRight(TextOrEmpty(value)))));
    }
    return column;
  }
  static siblings::Form* List() { return Program().list_form; }
  static Texts Items(const char16_t* name = u"ITEM") {
    return Column(siblings::FormGetGInstH(List()), Field(u"H", name));
  }
  static Texts Found(const char16_t* name = u"NAME") {
    return Column(SboxGetMainSBoxGinstHndH(), Field(u"LST", name));
  }
  // Adds a field LABEL to the group. A join fills it from ITEMS, by the value of the field `name`.
  static void AddJoin(const char16_t* group, const char16_t* name) {
    AddField({.group = group, .name = u"LABEL", .table = u"", .column = u""});
    const std::u16string in = std::u16string(u":") + group + u".";
    FldSetFldAttrF(Field(group, name), kAttrJoin);
    FldSetJoinSqlCmdF(Field(group, name),
                      (u"SELECT LABEL INTO " + in + u"LABEL FROM ITEMS WHERE ITEM=" + in + name).c_str());
  }

  // Commits, and returns the rows as another program sees them.
  Texts Rows(const char* query) {
    EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
    return siblings::DbLookFromOutside(kPath, query);
  }
  Texts Orders() { return Rows("SELECT IFNULL(NO,'-'),NAME,PRICE FROM ORDERS ORDER BY NO"); }
  Texts Lines() { return Rows("SELECT IFNULL(NO,'-'),POS,IFNULL(ITEM,'-') FROM LINES ORDER BY NO,POS"); }
  static size_t TakeDbErrors() { return std::exchange(siblings::DbTest().shown, {}).size(); }

  bool uses_row_ids_ = true;
  std::function<void(uint32_t event, void* argument, uint64_t& answer)> on_event_;
  WindowHandle window_ = nullptr;
  ShownBoxes boxes_;

 private:
  static inline WithRecords* current_ = nullptr;
};
