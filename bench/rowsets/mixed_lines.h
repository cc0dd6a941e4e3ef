// Groups of ten mixed fields with their tables, and cards of them.
#pragma once

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <string>

#include "bench/scratch_drive.h"
#include "platform/code_page.h"
#include "tests/support/data_instance.h"
#include "tests/support/database_witness.h"
#include "tests/support/new_field.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"

// The tables M (masters) and D (their details), open through the kernel and through plain SQLite. The card is
// the list M, with the list D below it where there are details; with `one_master` it is the record M instead.
struct MixedLines {
  MixedLines(int64_t masters, int64_t details_each, bool one_master = false) {
    // Both tables share these nine columns; with the key they make the ten fields of AddLevel,
    // which have the same names.
    const std::string columns =
        "NAME VARCHAR(30),CITY VARCHAR(20),CODE VARCHAR(8),QTY INTEGER,STOCK INTEGER,PRICE NUMBER,RATE "
        "NUMBER,"
        "DAY DATE,NOTE VARCHAR(40)";
    // Row 13 gets Customer 2944, City 13, C13, 13, 13, 13.25, 13.5, 2020-01-23 and its note. The
    // days run from 10 to 27, so they have two digits and exist in January. The brackets are
    // needed, as || binds more tightly than % in SQLite.
    const std::string values =
        "'Customer '||(I*7919%100003),'City '||(I%97),'C'||I,I%1000,I%77,I%5000+0.25,I%90+0.5,"
        "'2020-01-'||(10+I%18),'A note about line '||I";
    // Gives N one row even for a count of 0, so D is filled only where there are details.
    const auto numbers = [](int64_t count) {
      return "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" + std::to_string(count) +
             ") ";
    };
    siblings::DbRunScript(
        u"J:\\lines.db",
        "CREATE TABLE M(MID INTEGER PRIMARY KEY," + columns + ");CREATE TABLE D(MID INTEGER,DID INTEGER," +
            columns + ",PRIMARY KEY(MID,DID));" + numbers(masters) + "INSERT INTO M SELECT I," + values +
            " FROM N;" +
            (details_each ? numbers(details_each) + "INSERT INTO D SELECT MID,I," + values + " FROM M,N"
                          : ""));
    const _CatEntryS entry = siblings::DbMakeEntry(u"LINES", u"J:\\lines.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());
    // A second connection to the same file, by its path on the host; the script above has to have
    // made it.
    sqlite3_open((drive / "lines.db").c_str(), &plain);

    _CardDefS* definition;
    CardDefCreateCardF(ModuleNamed(), u"CARD", kDeleteByStatement, &definition);
    // The levels are made from the top down, as D needs M as its father, and the statements are
    // built once both are there.
    _CardGrpS* top = AddLevel(definition, nullptr, u"M", u"MID", one_master);
    if (details_each) AddLevel(definition, top, u"D", u"DID", false);
    CardDefBuildSqlCmdF(definition, false);
    card = CardInstCreateH(definition);
    root = CardInstGetRootGInstH(card);
  }
  ~MixedLines() {
    // Both connections are closed before the drive, a member, goes.
    sqlite3_close(plain);
    CardInstDelCardInstF(card);
    DbConnCloseF(DbDataConnH());
  }

  static _CardGrpS* AddLevel(_CardDefS* definition, _CardGrpS* father, const char16_t* name,
                             const char16_t* key, bool is_record) {
    const NewField fields[] = {
        {.name = key, .type = kFldNumber, .size = 8, .attributes = kAttrKey},
        {.name = u"NAME", .size = 30},
        {.name = u"CITY", .size = 20},
        {.name = u"CODE", .size = 8},
        {.name = u"QTY", .type = kFldNumber, .size = 6},
        {.name = u"STOCK", .type = kFldNumber, .size = 6},
        {.name = u"PRICE", .type = kFldCurrency, .size = 12, .decimals = 2, .display_mask = u"#,###,###.##"},
        {.name = u"RATE", .type = kFldDecimal, .size = 6, .decimals = 2, .display_mask = u"###.##"},
        {.name = u"DAY", .type = kFldDate},
        {.name = u"NOTE", .size = 40}};
    // Each field is copied, as its group and table depend on the level.
    for (NewField field : fields) {
      field.group = field.table = name;
      AddField(field);
    }
    _CardGrpS* made;
    CardGrpCreateCardGrpF(definition, father, KXGrp::FindGrpPo(name),
                          is_record ? kVerticalInstance : kHorizontalInstance,
                          kGinstDbBound | kGinstKeepsDbValues | kGinstMayHaveGhost, false, false, false, 0, 0,
                          nullptr, 0, &made);
    return made;
  }
  static _FldS* Field(const char16_t* group, const char16_t* name) {
    return KXGrp::FindGrpPo(group)->FindFldH(name);
  }
  ResultCode Read() const { return CardInstReadCardFromDbF(card, false, true); }

  DataInstance instance;
  ScratchDrive drive{u'J'};
  sqlite3* plain;
  _CardInstS* card;
  _GrpInstS* root;
};

// Marks the run as failed but does not leave the caller, whose pass goes on after it.
inline void Require(benchmark::State& state, ResultCode result) {
  if (result) state.SkipWithError(("result " + std::to_string(result)).c_str());
}
