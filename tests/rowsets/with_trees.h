// The card Order, read and edited on every level, and whole trees of instances as texts.
#pragma once

#include "rowsets/instances/instance.h"
#include "siblings/test_hooks.h"
#include "tests/rowsets/with_cards.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstfind.h"

class WithTrees : public WithCards {
 protected:
  using Lines = std::vector<std::string>;
  static constexpr uint32_t kBound = kGinstDbBound | kGinstKeepsDbValues;

  // Counters that do not add up are internal errors, whose boxes fail the test.
  WithTrees() {
    siblings::TraceCollectLines(&trace_);
    siblings::TraceSetLevel(u"GroupInstance\\Consistency", 1);
  }
  ~WithTrees() override {
    siblings::TraceSetLevel(u"GroupInstance\\Consistency", 0);
    siblings::TraceCollectLines(nullptr);
  }

  // ---- Free lists of the group LINE

  // Makes a list of unchanged lines with the keys 1, 2 ...; the last one is current.
  static _GrpInstS* NewList(std::initializer_list<const char16_t*> items, uint32_t options = kBound) {
    _GrpInstS* list = GinstExCreateGInstH(u"LINE", kHorizontalInstance, options, false, 0, 0, 0);
    for (const char16_t* item : items) {
      Append(list, Number(GinstGetNbOfLineU(list) + 1).c_str(), item);
      GinstSetLineStateF(list, kLineUnchanged);
    }
    return list;
  }
  static std::u16string Number(size_t number) { return platform::Utf16(std::to_string(number)); }

  // Selects a line. The list is active afterwards, with the details of that line.
  static void Select(_GrpInstS* list, uint32_t line) {
    ASSERT_EQ(GinstSelGInstF(list), kSuccess);
    ASSERT_EQ(GinstExSelLineF(list, line, kSelectChildren, 0), kSuccess);
  }
  static void Edit(_GrpInstS* list, uint32_t line, const char16_t* text) {
    Select(list, line);
    ASSERT_EQ(FldChgValF(nullptr, list->group->GetLastFldH(), text, true), kSuccess);
  }
  static void Delete(_GrpInstS* list, uint32_t line) {
    Select(list, line);
    ASSERT_EQ(GinstDelLineF(list), kSuccess);
  }

  // ---- Orders

  _CardInstS* ReadOrder(const char16_t* key) {
    _CardInstS* order = CardInstCreateH(card_);
    EXPECT_EQ(ReadByKey(order, key), kSuccess);
    return order;
  }
  _GrpInstS* LinesOf(_CardInstS* order) { return Child(CardInstGetRootGInstH(order), line_); }

  // Edits order 1 on every level, and leaves it with its first line current.
  void EditEverywhere(_CardInstS* order) {
    _GrpInstS* lines = LinesOf(order);
    ASSERT_EQ(GinstExSelGInstF(CardInstGetRootGInstH(order), true, false), kSuccess);
    Type(u"ORD", u"NAME", u"Eve");
    Type(u"BILL", u"AMOUNT", u"11");
    Select(lines, 2);
    Edit(Child(lines, ship_), 1, u"66");
    Delete(Child(lines, ship_), 2);
    Append(lines, u"3", u"nib");
    Append(Child(lines, ship_), u"1", u"9");
    Edit(lines, 1, u"quill");
  }

  // Describes an instance as in "pen (5) () | *ink | +nib | -old -2": each line with its state and its
  // details ("?": not read), then the size of the deleted-line list. Nothing is selected for it.
  static std::string Describe(_GrpInstS* instance) {
    if (!instance) return "?";
    GinstGetGInstStateU(instance);  // tracks
    const Lines texts = Texts(instance);
    std::string all;
    for (uint32_t line = 1; line <= texts.size(); ++line) {
      const char* marks[] = {"", "*", "+", "-"};
      all += (line > 1 ? " | " : "") + (marks[GinstGetThisLineStateU(instance, line)] + texts[line - 1]);
      for (uint32_t slot = 0; slot < instance->child_count; ++slot) {
        _GrpInstS* child = GinstGetChildSlotH(*instance, line, slot);
        EXPECT_TRUE(!child || (child->father == instance &&
                               GinstGetFatherGInstLineU(child) == (instance->IsVertical() ? 0 : line)));
        all += " (" + Describe(child) + ")";
      }
    }
    const bool has_entries = instance->HasDeletedList() && GinstGetNbOfDelLineU(instance) > 0;
    return has_entries ? all + " -" + std::to_string(GinstGetNbOfDelLineU(instance)) : all;
  }
  static std::string Describe(_CardInstS* card) { return Describe(CardInstGetRootGInstH(card)); }

  // Returns what ran since the log was switched on, but for SELECTs.
  static Lines TakeWrites() {
    Lines texts;
    for (const siblings::DbLoggedCall& call : std::exchange(siblings::DbTest().calls, {})) {
      if (call.operation == siblings::DbOperation::kExecute && !call.given.starts_with(u"SELECT"))
        texts.push_back(platform::Utf8(call.given));
    }
    return texts;
  }

 private:
  std::vector<siblings::TraceLine> trace_;
};
