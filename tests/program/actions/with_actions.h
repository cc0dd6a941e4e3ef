// A program of the sample, a user who types into it, and a host that looks at its events.
#pragma once

#include "fields/definitions/field.h"
#include "siblings/forms.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/program.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/sbox.h"

class WithActions : public WithProgram {
 protected:
  using Texts = std::vector<std::string>;

  void Open(const char16_t* program, const char* user = "BEN") {
    UseLanguage(2);
    ASSERT_EQ(StartProgram(program, user), kSuccess);
    CurrentProgram()->commit_delay = 0;
    CurrentProgram()->confirm_level = 0;
    former_handler_ =
        PrgRegisterEventHandlerP([](uint32_t event, void* object, void* argument, uint64_t* answer) {
          if (former_handler_) former_handler_(event, object, argument, answer);
          if (on_event_) on_event_(event, object, argument, *answer);
        });
  }
  void TearDown() override {
    on_event_ = nullptr;
    EXPECT_THAT(Boxes(), testing::IsEmpty()) << "nobody expected these boxes";
    WithProgram::TearDown();
  }

  int64_t Do(uint32_t id, int64_t argument = 0) {
    return ::SendMessageW(main_window_, WM_COMMAND, id, argument);
  }
  static _FldS* Field(const char16_t* name, const char16_t* group = PrgGetStdVGrpNamePsz()) {
    return FldGrpFindFldH(group, name);
  }
  static std::string Value(const char16_t* name) {
    return platform::Utf8(TrimLeft(Field(name)->Value().Text()));
  }
  static void Enter(_FldS* field) {
    ASSERT_EQ(siblings::FormMakeFldCurF(Program().record_form, field, 0, siblings::kFormSelectAll, 0),
              kSuccess);
  }
  // Types in place of what the field holds.
  static void Type(_FldS* field, std::u16string_view text) {
    Enter(field);
    PrgProcessActionL(kActClearField, 0);
    platform::driver::PressKey(platform::VK_HOME);
    platform::driver::TypeText(text);
    platform::driver::Pump();
  }
  uint32_t Find(const char16_t* name, std::u16string_view text) {
    Do(kActNewRecord);
    Type(Field(name), text);
    Do(kActDirectSearch);
    return SboxGetNbOfCardIdUl();
  }

  static inline std::function<void(uint32_t event, void* object, void* argument, uint64_t& answer)> on_event_;

 private:
  static inline PrgEventHandler former_handler_;
};
