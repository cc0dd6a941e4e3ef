// A program with standard forms, put together by hand so that a test can change each of its groups.
//
//   V     ORDERS   SHOP (key), NO (key, may be empty), NAME, PRICE
//   H     LINES    POS (key), ITEM
//   Lst   ORDERS   NAME, and the keys that the start adds
#pragma once

#include <string>

#include "platform/text.h"
#include "program/runtime/instance.h"
#include "program/runtime/standard_forms.h"
#include "siblings/forms.h"
#include "tests/support/new_field.h"
#include "tests/support/window.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

inline constexpr char kOrderTables[] = R"(
CREATE TABLE ORDERS(SHOP VARCHAR(2) NOT NULL, NO INTEGER, NAME VARCHAR(10), PRICE DECIMAL(8,2), UNIQUE(SHOP,NO));
CREATE TABLE LINES(SHOP VARCHAR(2), NO INTEGER, POS INTEGER, ITEM VARCHAR(10), UNIQUE(SHOP,NO,POS));
CREATE TABLE ITEMS(ITEM VARCHAR(10) PRIMARY KEY, LABEL VARCHAR(10));
)";

inline void AddOrderGroups() {
  constexpr uint32_t kRequiredKey = kAttrKey | kAttrRequired;
  AddField({.group = u"V", .name = u"SHOP", .size = 2, .attributes = kRequiredKey, .table = u"ORDERS"});
  AddField({.group = u"V",
            .name = u"NO",
            .type = kFldNumber,
            .size = 6,
            .attributes = kAttrKey,
            .table = u"ORDERS"});
  AddField({.group = u"V", .name = u"NAME", .table = u"ORDERS"});
  AddField({.group = u"V",
            .name = u"PRICE",
            .type = kFldDecimal,
            .decimals = 2,
            .table = u"ORDERS",
            .display_mask = u"######.##"});
  AddField({.group = u"H",
            .name = u"POS",
            .type = kFldNumber,
            .size = 6,
            .attributes = kRequiredKey,
            .table = u"LINES"});
  AddField({.group = u"H", .name = u"ITEM", .table = u"LINES"});
  AddField({.group = u"LST", .name = u"NAME", .table = u"ORDERS", .prompt = u"Name"});

  AtomAddAtomF(ModuleNamed(), u"$NLL", 0, u"Record %ld of %ld", kAtomGlobalText, 2);

  _PrgBaseInfoS& base = CurrentProgram()->base;
  platform::CopyCut(base.record_group, u"V");
  platform::CopyCut(base.list_group, u"H");
  platform::CopyCut(base.print_group, u"P");
  platform::CopyCut(base.selection_group, u"LST");
  base.action_groups = kPrgManagesRecords;
}

inline void AddOrderCard() {
  _CardDefS* card = nullptr;
  CardDefCreateCardF(ModuleNamed(), u"V", kDeleteByStatement, &card);
  _CardGrpS* father = nullptr;
  for (auto [group, type] : {std::pair{u"V", kVerticalInstance}, {u"H", kHorizontalInstance}}) {
    CardGrpCreateCardGrpF(card, father, KXGrp::FindGrpPo(group), type, kGinstDbBound | kGinstKeepsDbValues,
                          false, false, false, kDefaultCacheSize, kDefaultCacheSize, nullptr, 0, &father);
  }
}

// Takes the steps of a program's start that concern the standard forms. Returns the main window, which the
// caller destroys.
inline WindowHandle StartStandardForms(bool with_grid = true) {
  const WindowHandle window = CreateTestWindow({.place = {0, 0, 640, 400}});
  PrgSetGlobWndV(window);
  PrgSetClientWndV(window);
  PrgCreateMainCardF(&Program().base);
  CardChkStdGrpF(false);
  CardInitStdFormsV();
  CreateRecordForm(16384);
  CreateListForm(16383, nullptr);
  if (with_grid) SboxCreateWndF(window);
  return window;
}

inline int32_t FindAllOrders() {
  return CardVFillSBufWithSqlCmdL((std::u16string(CardVGetSelectInSBufPsz()) + CardVGetOrderByPsz()).c_str());
}
