/*
 * Checks that COM starts are counted for each thread by itself, and that a running object is
 * listed once until its program is removed or everything is reset.
 */
#include "platform/com.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/test_hooks.h"

namespace platform {
namespace {

TEST(Com, StartsAreCountedPerThread) {
  OleInitialize();
  OleInitialize();
  std::thread([] {
    OleUninitialize();  // harmless without a start
    EXPECT_EQ(OleInitializeCount(), 0);
  }).join();
  OleUninitialize();
  EXPECT_EQ(OleInitializeCount(), 1);
  // One of the two starts is still open here, and ResetAll reports it as left over.
  EXPECT_EQ(ResetAll(), std::vector<std::string>{"COM start"});
}

TEST(RunningObjects, AreListedOnceUntilTheirProgramEnds) {
  RunningObject orders = {1, u"SHOP", u"ORDERS"}, stock = {2, u"SHOP", u"STOCK"};
  // Removing an unknown program must do no harm.
  RemoveRunningObject(1);
  AddRunningObject(orders);
  AddRunningObject(stock);
  AddRunningObject(orders);
  EXPECT_EQ(RunningObjects(), (std::vector<RunningObject>{orders, stock}));
  RemoveRunningObject(1);
  EXPECT_EQ(RunningObjects(), std::vector<RunningObject>{stock});
  ResetAll();
  EXPECT_TRUE(RunningObjects().empty());
}

}  // namespace
}  // namespace platform
