#include <gmock/gmock.h>

#include <stdexcept>

#include "program/runtime/instance.h"
#include "tests/support/instance.h"
#include "zqkrnl/fldtypes.h"

namespace {

class ProgramEvents : public WithInstance {
 protected:
  ~ProgramEvents() override { PrgSetBatchModeV(0); }
  static uint64_t Replaced(uint32_t, const void*, const void*) { return 5; }
  static void Refuse(uint32_t, void*, void*, uint64_t* answer) { *answer = kProgrammerRefused; }
};

TEST_F(ProgramEvents, HaveStandardAnswers) {
  PrgSetBatchModeV(kBatchNoInterface);
  constexpr uint64_t kMinusOne = ~uint64_t{0};
  const struct {
    uint32_t event;
    uint64_t object, argument, answer;
  } cases[] = {{kEventReportColumn, 7, 0x10001, 1},
               {kEventReportColumn, 7, 3, kMinusOne},
               {kEventReportColumn, 7, 2, 0},
               {kEventBeforeAction, 401, 9, 401},
               {kEventFldAfterJoin, 7, 30, 30},
               {kEventUseRowIds, 0, 0, kMinusOne},
               {kEventDirectSearch, 7, 1ull << 40, 1ull << 40},
               {kEventProgramInit, 7, 9, 0}};
  for (const auto& c : cases)
    EXPECT_EQ(PrgTriggerEventUl(c.event, EventNumber(c.object), EventNumber(c.argument)), c.answer)
        << c.event;
}

TEST_F(ProgramEvents, ReachTheHandlerThatTheModeChooses) {
  PrgRegisterEventHandlerP(Refuse);
  EXPECT_EQ(PrgChgDfltEvtHandlerP(Replaced), PrgDefEventHandlerUl);
  EXPECT_EQ(PrgTriggerEventUl(kEventProgramInit, nullptr, nullptr), 0u) << "no main window";
  int window;
  PrgSetGlobWndV(&window);
  EXPECT_EQ(PrgTriggerEventUl(kEventProgramInit, nullptr, nullptr), 5u);
  PrgSetGlobWndV(nullptr);
  PrgSetBatchModeV(kBatchNoInterface);
  EXPECT_EQ(PrgTriggerEventUl(kEventProgramInit, nullptr, nullptr), kProgrammerRefused);
}

TEST_F(ProgramEvents, LoseNoNestingWhenAHandlerThrows) {
  PrgSetBatchModeV(kBatchNoInterface);
  PrgRegisterEventHandlerP([](uint32_t event, void*, void*, uint64_t*) {
    if (event == kEventTimer) throw std::runtime_error("inner");
    PrgTriggerEventUl(kEventTimer, nullptr, nullptr);
  });
  EXPECT_THROW(PrgTriggerEventUl(kEventProgramInit, nullptr, nullptr), std::runtime_error);
  EXPECT_EQ(Program().event_nesting, 0u);
}

}  // namespace
