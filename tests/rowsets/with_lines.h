// A group "CUST" with the key NO and the fields NAME and DUE, and lists of it. Events are noted, the check of
// the counters is on, and a message box or internal error that no test takes is a failure.
#pragma once

#include <gmock/gmock.h>

#include <functional>

#include "fields/definitions/group.h"
#include "siblings/test_hooks.h"
#include "siblings/trace.h"
#include "tests/support/instance.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/prg.h"

class WithLines : public virtual WithInstance {
 protected:
  static constexpr uint32_t kListOptions = kGinstDbBound | kGinstKeepsDbValues | kGinstLineEditEvents;

  WithLines() {
    current_ = this;
    PrgSetBatchModeV(kBatchNoInterface);
    PrgRegisterEventHandlerP(Note);
    siblings::TraceCollectLines(&trace_);
    siblings::TraceSetLevel(u"GroupInstance\\Consistency", 1);
  }
  ~WithLines() override {
    PrgRegisterEventHandlerP(nullptr);
    siblings::TraceSetLevel(u"GroupInstance\\Consistency", 0);
    siblings::TraceCollectLines(nullptr);
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
  }

  // Makes a list of unchanged lines with the numbers 1, 2, ... The list is active, and its first line
  // current.
  _GrpInstS* NewList(std::initializer_list<const char16_t*> names = {u"Ann", u"Bob", u"Cy"},
                     uint32_t options = kListOptions) {
    _GrpInstS* list = GinstExCreateGInstH(u"CUST", kHorizontalInstance, options, false, 0, 0, 0);
    for (const char16_t* name : names) Append(list, GinstGetNbOfLineU(list) + 1, name);
    GinstExSelLineF(list, 1, 0, 0);
    events_.clear();
    return list;
  }
  static _GrpInstS* NewRecord() { return GinstCreateGInstH(u"CUST", kVerticalInstance, false, 0, 0); }

  // Appends a line to a list, which must be active.
  void Append(_GrpInstS* list, uint32_t number, const char16_t* name, uint32_t state = kLineUnchanged) {
    Set(no_, platform::Utf16(std::to_string(number)).c_str());
    Set(name_, name);
    FldGrpCnvAllValToDbValF(u"CUST");
    EXPECT_EQ(GinstAppendLineF(list, state), kSuccess);
  }
  static void Set(_FldS* field, const char16_t* value) {
    EXPECT_EQ(FldChgValF(nullptr, field, value, true), kSuccess);
  }

  static std::string Trimmed(std::u16string_view text) {
    text = TrimRight(text);
    return platform::Utf8(text.substr(std::min(text.find_first_not_of(u' '), text.size())));
  }
  static std::string ValueOf(_GrpInstS* instance, uint32_t line, _FldS* field) {
    std::u16string room(field->value_size, 0);
    char16_t* text = room.data();
    EXPECT_EQ(GinstExLoadFldValF(instance, line, 1, &field, &text, nullptr), kSuccess);
    return Trimmed(room);
  }
  // Returns the lines as in "1 Ann, 2 Bo*, 4 Di+, 3 Cy-", with a mark for changed, inserted and deleted ones.
  std::string Lines(_GrpInstS* instance) {
    GinstTrackActiveLineF(instance, false);
    std::string lines;
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(instance); ++line) {
      lines += (line > 1 ? ", " : "") + ValueOf(instance, line, no_) + " " + ValueOf(instance, line, name_);
      if (const uint32_t state = GinstGetThisLineStateU(instance, line)) lines += " *+-"[state];
    }
    return lines;
  }
  // Returns the keys on the list of deleted lines, as in "2 5".
  std::string DeletedKeys(_GrpInstS* list) {
    std::string keys;
    std::u16string line(FldComputeAllGrpFldValSizeU(u"CUST"), 0);
    for (uint32_t i = 1; i <= GinstGetNbOfDelLineU(list); ++i) {
      EXPECT_EQ(GinstRetrieveDelLineF(list, i, line.data()), kSuccess);
      keys += (i > 1 ? " " : "") + Trimmed(line.substr(0, no_->db_size));
    }
    return keys;
  }
  // Returns, as in "1177:2 1172:2 1243:2 1240:2", the line events and line-edit events with their lines, but
  // for kEventLineChanged unless `notes_changes_`.
  std::string TakeEvents() { return std::exchange(events_, {}); }
  void NoteEvent(const std::string& event) { events_ += (events_.empty() ? "" : " ") + event; }

  ShownBoxes boxes_;
  _FldS* no_ =
      AddField({.group = u"CUST", .name = u"NO", .type = kFldNumber, .size = 6, .attributes = kAttrKey});
  _FldS* name_ = AddField({.group = u"CUST", .name = u"NAME"});
  _FldS* due_ = AddField({.group = u"CUST", .name = u"DUE", .type = kFldDate});
  std::function<uint64_t(uint32_t event, void* object, void* argument)> on_event_;  // for all events
  bool notes_changes_ = false;
  std::vector<siblings::TraceLine> trace_;

 private:
  static void Note(uint32_t event, void* object, void* argument, uint64_t* answer) {
    const bool is_edit = event >= kEventBeforeDeleteLine && event <= kEventBeforeAddLine;
    const bool is_of_lines = event >= kEventLineSelected && event <= kEventLinesReset;
    if ((is_edit || is_of_lines) && (event != kEventLineChanged || current_->notes_changes_)) {
      const uint64_t line = event == kEventLineDeleted ? static_cast<_LineDeletedInfoS*>(argument)->line
                                                       : reinterpret_cast<uint64_t>(argument);
      current_->NoteEvent(std::to_string(event) + ":" + std::to_string(line));
    }
    if (auto handler = current_->on_event_) *answer = handler(event, object, argument);
  }

  static inline WithLines* current_;
  std::string events_;
};
