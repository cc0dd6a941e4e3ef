/*
 * Checks the bridge that loads a debugger library on demand and forwards open, save and close
 * requests to it. A fake library, registered under the path the program itself would build,
 * records each forwarded request in a shared list. The tests vary what decides about loading and
 * forwarding: a running program, a lock, batch mode, a missing entry and the calling thread. A
 * library has to be installed before the data instance first looks for it, because the result of
 * that search is kept.
 */
#include <atomic>
#include <thread>

#include "platform/modules.h"
#include "platform/test_hooks.h"
#include "platform/threads.h"
#include "program/runtime/instance.h"
#include "siblings/database.h"
#include "siblings/window_utilities.h"
#include "tests/environment/desktop.h"
#include "tests/support/database_witness.h"

namespace {

using namespace platform;
using testing::ElementsAre, testing::IsEmpty;
using Text = std::u16string;

// Shared by the fake entries and the tests; it outlives a test, so the fixture clears it.
std::vector<std::string> calls;

void OpenDebugger(WindowHandle owner) {
  calls.push_back(owner == MisFindCurMasterP()->main_window ? "open" : "?");
}
// Returns something other than success, so that a forwarded save can be told from the success the
// bridge reports by itself.
ResultCode SaveDebugger() { return calls.push_back("save"), kUserCanceled; }
void CloseDebugger() { calls.push_back("close"); }

class DebuggerBridge : public WithDesktop {
 protected:
  DebuggerBridge() {
    calls.clear();
    CurrentProgram()->system = u"SHOP";
  }

  // An incomplete library has its third entry under another name, so the search for IdsForceCloseV
  // fails.
  static void Install(bool is_complete = true) {
    char16_t path[261];
    EnvBuildDllFullPathNameV(u"ZQIDSX", path);
    RegisterLibrary({path,
                     {{"IdsMasterDlgV", reinterpret_cast<Function>(OpenDebugger)},
                      {"IdsSaveInfoF", reinterpret_cast<Function>(SaveDebugger)},
                      {is_complete ? "IdsForceCloseV" : "Other", CloseDebugger}},
                     {}});
  }
  static bool PressBreak() {
    driver::PressKey(VK_CANCEL, {VK_CONTROL});
    return IdsIsSysReqKeyPressedB();
  }
};

TEST_F(DebuggerBridge, LoadsForARunningProgramAndForwardsItsRequests) {
  Install();
  // Without a system no program is running, and the requests end in the bridge.
  CurrentProgram()->system = nullptr;
  IdsOpenInfoDlgV();
  EXPECT_EQ(IdsSaveChangeF(), kSuccess);
  EXPECT_THAT(calls, IsEmpty());

  CurrentProgram()->system = u"SHOP";
  IdsOpenInfoDlgV();
  EXPECT_EQ(IdsSaveChangeF(), kUserCanceled);
  IdsCloseDebV();
  CurrentProgram()->base.debugger_locked = true;
  EXPECT_EQ(IdsSaveChangeF(), kSuccess);
  EXPECT_FALSE(PressBreak());
  // Ending the instance closes the debugger once more, which gives the second "close" in the list.
  instance_.reset();
  EXPECT_THAT(calls, ElementsAre("open", "save", "close", "close"));
}

TEST_F(DebuggerBridge, BindsAllEntriesOrNone) {
  Install(false);
  EXPECT_TRUE(PressBreak());
  IdsOpenInfoDlgV();
  EXPECT_EQ(IdsSaveChangeF(), kSuccess);
  // Open and save do exist in this library, but one missing entry keeps them from being used.
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(DebuggerBridge, LooksOncePerDataInstance) {
  // This first query searches in vain, and installing the library afterwards changes nothing until
  // a new instance searches again.
  EXPECT_FALSE(PressBreak());
  Install();
  IdsInitializeV();
  EXPECT_FALSE(PressBreak());

  instance_.emplace();
  EXPECT_FALSE(IdsIsSysReqKeyPressedB());
  driver::HoldKey(VK_CANCEL);
  EXPECT_TRUE(IdsIsSysReqKeyPressedB());
  Message key;
  // The query must not leave the key's message in the queue.
  EXPECT_FALSE(PeekMessageW(key, nullptr, WM_KEYFIRST, WM_KEYLAST, PM_NOREMOVE));
}

TEST_F(DebuggerBridge, IsNotThereInBatchMode) {
  instance_.reset();
  // The mode is set between two instances, so that the new one starts with it.
  PrgSetBatchModeV(kBatchNoInterface);
  instance_.emplace();
  Install();
  IdsInitializeV();
  IdsOpenInfoDlgV();
  IdsCloseDebV();
  EXPECT_FALSE(PressBreak());
  EXPECT_EQ(IdsSaveChangeF(), kSuccess);
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(DebuggerBridge, OtherThreadsWaitForTheMainOne) {
  Install();
  SetWaitLimit(20000);
  std::atomic<int> waiting = 3;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) threads.emplace_back([&] { IdsInitializeV(), --waiting; });
  int requests = 0;
  // The other threads wait until this one takes their messages, so the loop has to go on until the
  // last of them has returned.
  for (Message message; waiting > 0; std::this_thread::yield()) {
    if (!PeekMessageW(message, nullptr, kMessageLoadDebugger, kMessageLoadDebugger, PM_REMOVE)) continue;
    // At the first request nothing is loaded yet, so save succeeds without being forwarded. The
    // call below loads the library, and later saves reach it.
    EXPECT_EQ(IdsSaveChangeF(), requests++ == 0 ? kSuccess : kUserCanceled);
    IdsInitializeV();
  }
  EXPECT_EQ(requests, 3);

  // Without a queue in the main thread a request cannot be delivered; the caller has to return at
  // once instead of waiting until the limit.
  driver::TakeQueueAway(GetCurrentThreadId());
  std::thread(IdsInitializeV).join();
  EXPECT_EQ(GivenUpWaits(), 0u);
}

TEST_F(DebuggerBridge, ALockedProgramShowsTechnicalInformation) {
  Install();
  IdsInitializeV();
  CurrentProgram()->base.debugger_locked = true;
  char16_t path[261];
  EnvBuildTmpFileNameV(u"data", path, 261);
  _CatEntryS entry = siblings::DbMakeEntry(u"TEST", path, u"CREATE=1");
  DbSetDataConnV(DbConnMakeH(&entry, nullptr));
  ASSERT_EQ(DbConnLogOnF(DbDataConnH()), kSuccess);
  if (siblings::DbCursor cursor; cursor.Open(DbDataConnH(), u"SELECT NOBODY", kReportNever) == kSuccess)
    DbExecF(cursor);

  // A copy taken before the dialog opens. The dialog must show these same figures, so nothing may
  // be allocated from this heap in between.
  _MemHeapInfoS heap = *MemGetHeapInfoP();
  auto look = [&](const driver::ModalInfo& dialog) {
    char16_t position[9];
    GetDlgItemTextW(dialog.window, 101, position, 9);
    EXPECT_EQ(Text(position), u"8/8");
    std::vector<uint32_t> numbers;
    for (int32_t id : {100, 102, 103, 104, 105, 106, 107})
      numbers.push_back(GetDlgItemInt(dialog.window, id, nullptr, false));
    EXPECT_THAT(numbers, ElementsAre(1, 0, heap.blocks, heap.user_bytes, heap.gross_bytes,
                                     heap.allocation_calls, heap.free_calls));
  };
  driver::QueueSteps({look, driver::step::Press(IDCANCEL)});
  IdsOpenInfoDlgV();
  EXPECT_THAT(driver::DialogLog(), ElementsAre(driver::LoggedDialog{282 + 64, IDCANCEL}));
  EXPECT_THAT(calls, IsEmpty());
  // The instance and its connection have to end before the database file is deleted.
  instance_.reset();
  EXPECT_EQ(DelFileF(path), kSuccess);
}

TEST_F(DebuggerBridge, DescribesCodeAddresses) {
  const void* address = reinterpret_cast<const void*>(&IdsDescribeCodeAddrV);
  char16_t text[40];
  IdsDescribeCodeAddrV(address, text, 40);
  EXPECT_THAT(platform::Utf8(text), testing::MatchesRegex("test_environment#0. Ofs:[0-9A-F]{8}"));
  // Room for 7 includes the terminating zero, so six characters remain.
  IdsDescribeCodeAddrV(address, text, 7);
  EXPECT_EQ(Text(text), u"test_e");
  IdsDescribeCodeAddrV(nullptr, text, 40);
  EXPECT_EQ(Text(text), u"???");
}

}  // namespace
