/*
 * Checks how handles are given out, looked up by type, refused and closed, and how host errors
 * become the numbers that callers know. A Door counts its closings in a local variable of the
 * test, so it must be closed before that variable goes. A refusal shows in the last error, which
 * is set to 0 beforehand so that an older number cannot pass for it.
 */
#include "platform/handles.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "platform/memory.h"
#include "platform/modules.h"
#include "platform/test_hooks.h"

namespace platform {
namespace {

struct Door : Object {
  explicit Door(int* counter) : closed(counter) {}
  // The comma counts the closing first and then reports success.
  bool Close() override { return ++*closed, true; }
  const char* Kind() const override { return "door"; }
  int* closed;
};
struct Window : Object {
  const char* Kind() const override { return "window"; }
};

TEST(Handles, AClosedHandleIsRefusedAlsoWhenItsPlaceIsTakenAgain) {
  int closed = 0;
  const Handle first = AddHandle(std::make_shared<Door>(&closed));
  ASSERT_TRUE(CloseHandle(first));
  const Handle second = AddHandle(std::make_shared<Door>(&closed));
  EXPECT_NE(first, second);
  SetLastError(0);
  EXPECT_FALSE(CloseHandle(first));
  EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  // The refused call must not have closed the second door, which would make this 2.
  EXPECT_EQ(closed, 1);
  EXPECT_TRUE(FindObject<Door>(second));
  EXPECT_TRUE(CloseHandle(second));
}

TEST(Handles, ForeignValuesAreRefused) {
  int closed = 0, local = 0;
  const Handle door = AddHandle(std::make_shared<Door>(&closed));
  const Handle foreign[] = {nullptr, kInvalidHandle, &local, reinterpret_cast<Handle>(1),
                            reinterpret_cast<Handle>(reinterpret_cast<uintptr_t>(door) + 1)};
  for (Handle handle : foreign) {
    SetLastError(0);
    EXPECT_FALSE(FindObject(handle)) << handle;
    EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  }
  SetLastError(0);
  EXPECT_FALSE(FindObject<Window>(door)) << "another kind";
  EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  EXPECT_TRUE(CloseHandle(door));
}

TEST(Handles, ModulesAndGlobalMemoryCannotBeClosed) {
  const Handle block = GlobalAlloc(0, 5);
  for (Handle handle : {KernelModule(), block}) {
    SetLastError(0);
    EXPECT_FALSE(CloseHandle(handle));
    EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
    // The refused close must leave the object in place.
    EXPECT_TRUE(FindObject(handle));
  }
  GlobalFree(block);
}

TEST(Handles, WhatIsLeftOpenIsClosedAndNamed) {
  int closed = 0;
  AddHandle(std::make_shared<Door>(&closed));
  const Handle window = AddHandle(std::make_shared<Window>());
  AddHandle(std::make_shared<Door>(&closed));
  std::vector<std::string> left_open;
  // Objects are picked by the text of Kind(), so the window stays open and is closed by hand
  // below.
  CloseLeftOpen("door", left_open);
  EXPECT_EQ(left_open, (std::vector<std::string>{"door", "door"}));
  EXPECT_EQ(closed, 2);
  EXPECT_EQ(CountHandles("door"), 0u);
  EXPECT_TRUE(CloseHandle(window));
}

TEST(Errors, HostErrorsLeaveTheNumbersThatCallersKnow) {
  struct {
    int host;
    uint32_t error;
    int runtime;
  } rows[] = {{ENOENT, 2, ENOENT},   {ENOTDIR, 3, ENOENT}, {EMFILE, 4, EMFILE}, {EROFS, 5, EACCES},
              {EBADF, 6, EBADF},     {ENOMEM, 8, ENOMEM},  {EBUSY, 32, EACCES}, {EEXIST, 183, EEXIST},
              {EDQUOT, 112, ENOSPC}, {EINVAL, 87, EINVAL}, {EPIPE, 31, EIO},    {ENAMETOOLONG, 206, EINVAL}};
  for (auto& row : rows) {
    // The two conversions do not undo each other: ENOTDIR becomes 3, and 3 becomes ENOENT.
    EXPECT_EQ(ErrorFromErrno(row.host), row.error);
    EXPECT_EQ(ErrnoFromError(row.error), row.runtime);
  }
  // No row yields this number, as EEXIST becomes 183, yet both numbers lead back to EEXIST.
  EXPECT_EQ(ErrnoFromError(kErrorFileExists), EEXIST);
}

}  // namespace
}  // namespace platform
