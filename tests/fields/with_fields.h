// A data instance in which events are raised and noted, and message boxes are kept.
#pragma once

#include <gmock/gmock.h>

#include <functional>

#include "fields/definitions/field.h"
#include "tests/support/instance.h"
#include "tests/support/new_field.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/ginstview.h"
#include "zqkrnl/prg.h"

class WithFields : public virtual WithInstance {
 protected:
  WithFields() {
    current_ = this;
    PrgSetBatchModeV(kBatchNoInterface);
    PrgRegisterEventHandlerP(Note);
  }
  ~WithFields() override {
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
  }

  // Returns the events since the last call, such as "1151 PRICE 3": the event, its field or group, and its
  // argument where that is a number.
  std::vector<std::string> TakeEvents() { return std::exchange(events_, {}); }

  // Creates an instance of the group, which is made if it is new. The instance's events kEventLineChanged are
  // counted in `lines_changed_`.
  static _GrpInstS* WatchLines(const char16_t* group = NewField().group) {
    if (!KXGrp::FindGrpPo(group)) KXGrp::AddGrpPo(ModuleNamed(), group);
    return GinstExCreateGInstH(group, kVerticalInstance, 0, true, 0, 0, 0);
  }

  // These return the screen form, and a db form that is a text, without trailing blanks.
  static std::string Shown(const _FldS* field) { return platform::Utf8(field->Value().Text()); }
  static std::string Stored(const _FldS* field) { return platform::Utf8(field->DbValue().Text()); }
  // Puts a value in as if the user had typed it.
  static void Type(_FldS* field, std::u16string_view text) {
    field->NewValue().Put(text);
    Apply(*field, kEntered);
  }

  ShownBoxes boxes_;
  uint32_t lines_changed_ = 0;
  // The program's handler. Without one, every event gets its standard answer.
  std::function<uint64_t(uint32_t event, _FldS* field, void* argument)> on_event_;

 private:
  static void Note(uint32_t event, void* object, void* argument, uint64_t* answer) {
    if (event == kEventLineChanged) ++current_->lines_changed_;
    if (event >= kEventLineSelected && event <= kEventLinesReset) return;
    const bool of_group = event >= kEventGrpAfterDbToValue && event <= kEventGrpBeforeValueToDb;
    if (event == kEventMessageText || event == kEventGlobalText || event == kEventErrorMessage) return;
    _FldS* field = of_group ? nullptr : static_cast<_FldEventInfoS*>(object)->field;
    const auto number = reinterpret_cast<uint64_t>(argument);
    // Nearly every change draws the value again: that would only bury the events that these tests are about.
    if (event == kEventFldDisplayChanged && number == kDisplayValue) return;
    current_->events_.push_back(std::to_string(event) + " " +
                                platform::Utf8(field ? field->name : static_cast<const char16_t*>(object)) +
                                (number <= 0xFFFF ? " " + std::to_string(number) : ""));
    if (current_->on_event_) *answer = current_->on_event_(event, field, argument);
  }

  static inline WithFields* current_;
  std::vector<std::string> events_;
};
