/*
 * Checks that calls are matched with planned failures by operation and by a part of the path,
 * without regard to case, and that a plan is used up call by call. Plans outlive the statement
 * that makes them, so each test clears them before its last check.
 */
#include "platform/failure_plan.h"

#include <gtest/gtest.h>

#include "tests/support/reset_all.h"

namespace platform {
namespace {

TEST(FailurePlan, LetsCallsPassThenFailsThenEnds) {
  // Of five fitting calls the first passes, the next two fail and the rest pass again: ".xx..".
  PlanFailure({.operation = Operation::kRead, .name_part = u"cards", .pass = 1, .fail = 2, .error = 5});
  PlanFailure({.operation = Operation::kWrite, .short_count = 7});
  std::string verdicts;
  for (int i = 0; i < 5; ++i) verdicts += Planned(Operation::kRead, u"C:\\APP\\CARDS.DAT").fails ? 'x' : '.';
  EXPECT_EQ(verdicts, ".xx..");
  EXPECT_EQ(GetLastError(), 5u);
  EXPECT_FALSE(Planned(Operation::kRead, u"C:\\APP\\OTHER").fails);
  EXPECT_EQ(Planned(Operation::kWrite, u"any").short_count, 7);
  ResetAll();
  EXPECT_EQ(Planned(Operation::kWrite, u"any").short_count, -1);
}

TEST(FailurePlan, AFullFolderRefusesWritesAndCreationsBelowItOnly) {
  PlanFailure({.operation = Operation::kFolder, .name_part = u"C:\\data\\", .error = kErrorDiskFull});
  EXPECT_TRUE(Planned(Operation::kWrite, u"C:\\DATA\\a\\b.txt").fails);
  EXPECT_TRUE(Planned(Operation::kMakeFolder, u"C:\\data\\new").fails);
  // The backslash at the end of the planned name keeps data2 from fitting.
  EXPECT_FALSE(Planned(Operation::kWrite, u"C:\\data2\\b.txt").fails);
  EXPECT_FALSE(Planned(Operation::kRead, u"C:\\data\\b.txt").fails);
  ClearFailurePlan();
  EXPECT_FALSE(Planned(Operation::kWrite, u"C:\\data\\b.txt").fails);
}

}  // namespace
}  // namespace platform
