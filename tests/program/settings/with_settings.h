// A program of the sample whose user saves, loads and deletes settings through the menu.
#pragma once

#include "resources/configuration.h"
#include "tests/program/macros/with_macros.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/prgcfg.h"

class WithSavedSettings : public WithMacros {
 protected:
  // Chooses an action and a level in its dialog. Returns what the user is told.
  Texts Choose(uint32_t action, int32_t level, const char16_t* typed_name = nullptr) {
    namespace step = platform::driver::step;
    std::vector<platform::driver::Step> steps = {step::Press(kCfgFirstLevelButton + level)};
    if (typed_name) steps.push_back(step::SetText(kCfgNameBox, typed_name));
    if (!typed_name && level == kCfgOption) steps.push_back(step::SelectRow(kCfgNameBox, 0));
    steps.push_back(step::Press(platform::IDOK));
    return Act(action, steps);
  }
  Texts Act(uint32_t action, std::vector<platform::driver::Step> steps) {
    platform::driver::QueueSteps(std::move(steps));
    PrgProcessActionL(action, 0);
    EXPECT_EQ(platform::driver::StepsLeft(), 0u);
    EXPECT_EQ(platform::driver::Complaints(), Texts());
    EXPECT_FALSE(DbConnIsWorkB(DbVltConnH()));
    return Boxes();
  }

  static _FldS* City() { return FldGrpFindFldH(u"CUSTOMER", u"CITY"); }
  static void SetDefaultCity(const char16_t* city) {
    ASSERT_EQ(FldChgDefValMethodF(City(), 1, city, u"", 0, 0, nullptr, 0), kSuccess);
  }
  static std::string DefaultCity() { return DefaultOf(City()); }
  static std::string DefaultOf(_FldS* field) {
    const char16_t* constant = nullptr;
    FldGetDefValMethodF(field, nullptr, &constant, nullptr, nullptr, nullptr, nullptr, nullptr);
    return platform::Utf8(platform::TrimRight(platform::TextOrEmpty(constant)));
  }
};
