/*
 * Tests the life of a data instance: starting its modules, finding it from a thread, and ending
 * it. MisInitTaskH starts an instance and MisCleanUpTaskV ends it; in single-thread mode all
 * threads share instance 0, while after MisSetMultiThreadV each thread that starts one gets its
 * own, up to 64. The order of module starts and ends is read from the trace lines that
 * StartUpLines collects. Optional libraries are played by the Start and End templates, which note
 * their calls in one shared list.
 */
#include "zqkrnl/mis.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <unistd.h>

#include <fstream>
#include <latch>
#include <thread>

#include "platform/modules.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/sanitizers.h"
#include "platform/test_hooks.h"
#include "siblings/test_hooks.h"
#include "siblings/trace.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/zqkrnl.h"

using testing::ElementsAreArray;

namespace {

// Thrown by the terminate hook, so that a test gets control back where the process would otherwise
// end.
struct Exited {
  int32_t code;
};

// Collects the lines of the trace channel for the start, as long as it exists.
class StartUpLines {
 public:
  StartUpLines() {
    siblings::TraceSetLevel(u"General\\StartUp", 1);
    siblings::TraceCollectLines(&lines_);
  }
  // Ends the collecting before lines_ is destroyed, since the trace holds a pointer to it.
  ~StartUpLines() { siblings::TraceCollectLines(nullptr); }

  // Empties the collection, so that the next call returns just what was traced since this one.
  std::vector<std::u16string> Take() {
    std::vector<std::u16string> texts;
    for (auto& line : lines_) texts.push_back(line.text);
    lines_.clear();
    return texts;
  }

 private:
  std::vector<siblings::TraceLine> lines_;
};

// Builds the lines expected from a complete start. For number 0 and module Trace the first is "[0]
// - Trace module initialized. Status=0"; the closing session line bears no number.
std::vector<std::u16string> StartLines(std::u16string number,
                                       std::initializer_list<const char16_t*> modules) {
  std::vector<std::u16string> lines;
  for (const char16_t* module : modules) {
    lines.push_back(u"[" + number + u"] - " + module + u" module initialized. Status=0\n");
  }
  lines.push_back(u"Session instance initialized.\n");
  return lines;
}

std::vector<std::u16string> EndLines(std::initializer_list<const char16_t*> texts) {
  std::vector<std::u16string> lines;
  for (const char16_t* text : texts) lines.push_back(std::u16string(u"[0] - ") + text + u"\n");
  return lines;
}

// The first two fields of statm are the total and the resident size in pages, hence the
// multiplication by the page size.
uint64_t ResidentBytes() {
  std::ifstream file("/proc/self/statm");
  uint64_t total, resident;
  file >> total >> resident;
  return resident * static_cast<uint64_t>(getpagesize());
}

// Start and End are the entries of an optional library, and note their calls here.
std::vector<std::pair<std::string, uint32_t>> calls;
// What each Start returns; any value but 0 makes the start of the instance fail.
uint32_t start_answer = 0;

// The letter makes a separate function for each library, so that the list tells them apart, as in
// "C start".
template <char Name>
uint32_t Start(uint32_t instance) {
  calls.emplace_back(std::string(1, Name) + " start", instance);
  return start_answer;
}
template <char Name>
void End(uint32_t flag) {
  calls.emplace_back(std::string(1, Name) + " end", flag);
}
// Casts functions of different signatures to the one type that a library table holds. The caller
// must cast back to the true signature before the call.
template <class F>
platform::Function Entry(F* function) {
  return reinterpret_cast<platform::Function>(function);
}

// Returns the path where an instance without settings looks for a library of the product.
std::u16string ModulePath(const char16_t* base_name) {
  _EnvBlockS block = {};
  // Works before any instance has started, so a test can register its libraries first.
  EnvRetrieveEnvInfoF(0, &block, nullptr);
  // For ZQCS this gives the module folder followed by ZQCSv80U.DLL.
  return std::u16string(block.module_folder) + base_name + u"v80U.DLL";
}

// One per thread, because KeepBox is registered once and runs on whichever thread shows a box.
thread_local std::u16string last_box;
int32_t KeepBox(uint32_t, const char16_t*, const char16_t* text, uint32_t, uint32_t*) {
  last_box = text;
  return 0;
}

// Works with texts, lists and messages that all bear this name, and checks that no other name turns up. Frees
// all that it allocates.
void WorkUnderTheName(const std::u16string& name) {
  struct Item {
    Item *next, *previous;
    const char16_t* key;
  } items[10] = {};
  // The list finds links and key by their offsets in Item. The key offset is passed negated, and
  // the key field holds a pointer to the text, not the text itself.
  HashList* list = HashListCreateH(2, -int32_t{offsetof(Item, key)}, -1, offsetof(Item, next),
                                   offsetof(Item, previous), nullptr, true);
  VarArray* texts = VarArrayCreateH(1);
  for (char16_t digit = u'0'; Item & item : items) {
    // Replaces the tag !Group! by its word, so that name "x" and digit 7 give the key "Group x7".
    // The text is allocated and belongs to the array from the append on.
    char16_t* text = ErrReplaceTagsPsz((u"!Group! " + name + digit++).c_str());
    item.key = text;
    ASSERT_EQ(VarArrayAppendItemF(texts, text), kSuccess);
    ASSERT_EQ(HashListAppendItemF(list, &item), kSuccess);
  }
  // Asks in capitals for a key stored as "Group", so the search must ignore case.
  ASSERT_EQ(HashListFindItemP(list, (u"GROUP " + name + u"7").c_str()), &items[7]);

  ErrDispVAErrWithResV(14, items[3].key);
  ASSERT_EQ(last_box, u"The error message Group " + name + u"3 is not defined in the dictionary.");
  SafeDispVAIntErrV(u"%s", 0, name.c_str());
  // The name is passed as information for the message, which shows it in brackets.
  ASSERT_NE(last_box.find(u"[" + name + u"]"), last_box.npos);
  ErrAddPrgErrToErrorListV(nullptr, 14, 0, 0, 0, name.c_str(), -1, nullptr, u"");
  ASSERT_EQ(PrgGetErrorListH()->CountU(), 1u);
  ASSERT_EQ(PrgGetErrorListH()->GetErrorH(0)->GetSourceStr(), name);
  // The next round expects exactly one error again.
  PrgGetErrorListH()->ClearV();

  // The list goes first, as its items still point to the texts that the array frees next.
  ASSERT_EQ(HashListDeleteF(list), kSuccess);
  ASSERT_EQ(VarArrayFreeWithMemFreeF(texts), kSuccess);
}

}  // namespace

TEST(DataInstance, StartsAndEndsItsModulesInOrder) {
  StartUpLines lines;
  ModuleHandle kernel = MisInitTaskH(nullptr, nullptr, nullptr);
  EXPECT_EQ(kernel, platform::KernelModule());
  // Compares the complete sequence, so a module that is added, dropped or moved must be changed
  // here too.
  EXPECT_THAT(lines.Take(),
              ElementsAreArray(StartLines(
                  u"0", {u"Trace",    u"Persistence", u"Program",     u"Action",  u"Atom",     u"Blob",
                         u"CardH",    u"Card",        u"CardP",       u"CardV",   u"CDN",      u"Choice",
                         u"CtlDef",   u"Ctlr",        u"DbIntf",      u"DSET",    u"Editor",   u"EnvMain",
                         u"GrpDef",   u"FldDef",      u"Ginst",       u"HlpMain", u"MacCompl", u"MacroDef",
                         u"MacroDel", u"MacroInt",    u"SimpleMacro", u"MenuDef", u"ModDef",   u"ModHtml",
                         u"OLE",      u"PrgCfg",      u"PrgHFrm",     u"PrgVFrm", u"Prot",     u"PrtDlgf",
                         u"PrgDlgp",  u"PrtStd",      u"PrtVPP",      u"VltBlob", u"Vlt",      u"SBARDef",
                         u"SBOX",     u"SptMeta",     u"VarMain",     u"VInst",   u"VSMain",   u"VswEdt",
                         u"VswFrm",   u"VswView",     u"Zip",         u"Form",    u"KXGrp",    u"ZQAUTO"})));
  MisCleanUpTaskV(0);
  // The end has an order of its own and is not the start reversed; OLE even appears twice.
  EXPECT_THAT(
      lines.Take(),
      ElementsAreArray(EndLines({u"ModHTML module cleared.",       u"CEV_TAVRIX_DYING has been triggered.",
                                 u"SptMeta module cleared.",       u"VarMain module cleared.",
                                 u"Choice module cleared.",        u"CtlDef module cleared.",
                                 u"Ctrl module cleared.",          u"OLE module cleared.",
                                 u"Blob module cleared.",          u"Editor module cleared.",
                                 u"IDS interface module cleared.", u"Form module cleared.",
                                 u"PrtVPP module cleared.",        u"Card module cleared.",
                                 u"DbIntf module cleared.",        u"Vlt module cleared.",
                                 u"SBOX module cleared.",          u"Ginst module cleared.",
                                 u"VSMain module cleared.",        u"Program module cleared.",
                                 u"MenuDef module cleared.",       u"OLE module cleared.",
                                 u"DSET module cleared.",          u"Prot module cleared.",
                                 u"WUT module cleared.",           u"Group module cleared.",
                                 u"Card Main module cleared.",     u"Action module cleared.",
                                 u"FldDef module cleared.",        u"ModDef module cleared.",
                                 u"Trace shutting down."})));
}

TEST(DataInstance, LeavesOutWhatFlagsAndBatchModeExclude) {
  // The mode must be set before the start, which decides by it and by the flags which modules to
  // leave out.
  PrgSetBatchModeV(kBatchNoInterface);
  StartUpLines lines;
  MisExInitTaskH(nullptr, nullptr, nullptr, 0);
  auto start = lines.Take();
  for (const char16_t* absent : {u"Blob", u"VltBlob", u"SBARDef", u"ZQAUTO", u"Editor"}) {
    std::u16string line = std::u16string(u"[0] - ") + absent + u" module initialized. Status=0\n";
    EXPECT_THAT(start, testing::Not(testing::Contains(line)));
  }
  MisCleanUpTaskV(0);
  // The end clears Blob even though the start has left it out.
  EXPECT_THAT(lines.Take(), testing::Contains(u"[0] - Blob module cleared.\n"));
}

TEST(DataInstance, HasAMasterRecordForTheNeighbours) {
  int supervisor = 0;
  _MasterS master;
  _DataInstS instance = {};
  instance.master = &master;
  // Fills the record that instance.master points to; no instance is started for this.
  MisInitMasterV(&instance, &supervisor);
  EXPECT_EQ(master.supervisor_window, &supervisor);
  EXPECT_EQ(master.marker, 0x95200u);
  EXPECT_EQ(master.versions_1[0], 8u);
  EXPECT_EQ(master.versions_2[0], 8u);
}

TEST(DataInstance, ASecondStartKeepsTheFirst) {
  int context = 0;
  MisInitTaskH(nullptr, nullptr, &context);
  StartUpLines lines;
  constexpr int32_t kNoDumps = -1;  // a value that the settings of the first start may hold
  // Set after the first start: had the second one loaded the settings again, this value would be
  // lost.
  WutSetMiniDumpModeV(kNoDumps);
  MisInitTaskH(nullptr, nullptr, nullptr);
  EXPECT_TRUE(lines.Take().empty());
  EXPECT_EQ(WutGetMiniDumpModeU(), kNoDumps);
  // The null context of the second call has not replaced the first one.
  EXPECT_EQ(MisGetCurContextP(), &context);
  EXPECT_TRUE(MisIsThisInstInitializedB(0));
  EXPECT_FALSE(MisIsThisInstInitializedB(1));

  MisCleanUpTaskV(0);
  // Ending twice must do no harm; the checks below find the state of a thread without an instance.
  MisCleanUpTaskV(0);
  EXPECT_EQ(MisGetCurDataInstIdU(), kNoInstance);
  EXPECT_EQ(MisFindCurMasterP(), nullptr);
  EXPECT_EQ(MisGetCurContextP(), nullptr);
}

TEST(DataInstance, ServesEveryThreadInSingleThreadMode) {
  MisInitTaskH(nullptr, nullptr, nullptr);
  std::thread([] {
    void* channel;
    // The new thread finds instance 0 already there and uses it, instead of getting one of its
    // own.
    EXPECT_EQ(MisDoInitTaskF(nullptr, nullptr, nullptr, 31, &channel), kAlreadyExists);
    EXPECT_EQ(MisGetCurDataInstIdU(), 0u);
  }).join();
  MisCleanUpTaskV(0);
}

TEST(DataInstance, SixtyFourThreadsHaveOneEachAndTheNextStartIsRefused) {
  MisSetMultiThreadV();
  std::atomic<uint64_t> numbers{0};
  std::atomic<int> started{0};
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  // Each thread keeps its instance until done is set, so all 64 exist at the same time.
  for (int i = 0; i < 64; ++i) {
    threads.emplace_back([&] {
      MisInitTaskH(nullptr, nullptr, nullptr);
      uint32_t number = MisGetCurDataInstIdU();
      // One bit per number. 64 threads can fill all 64 bits only if no number is given out twice.
      numbers |= uint64_t{1} << number;
      EXPECT_EQ(MisFindCurDataInstP()->number, number);
      // Raised after the number is noted, so the main thread may read numbers once this reaches
      // 64.
      ++started;
      while (!done) std::this_thread::yield();
      EXPECT_EQ(MisGetCurDataInstIdU(), number);
      MisCleanUpTaskV(0);
    });
  }
  while (started < 64) std::this_thread::yield();
  EXPECT_EQ(numbers, ~uint64_t{0});
  EXPECT_FALSE(MisCanAddNewInstB());

  // The main thread would be the 65th: it gets null and remains without an instance.
  EXPECT_EQ(MisInitTaskH(nullptr, nullptr, nullptr), nullptr);
  EXPECT_FALSE(MisIsInstInitializedB());
  done = true;
  for (auto& thread : threads) thread.join();
  EXPECT_TRUE(MisCanAddNewInstB());
}

// The environment variable ZQ_TEST_SECONDS lets the threads work for longer.
TEST(DataInstance, SixtyFourWorkSideBySideAndSeeOnlyWhatIsTheirs) {
  const char* seconds = std::getenv("ZQ_TEST_SECONDS");
  // Without the variable the end is now, and the 20 rounds of the loop below decide.
  auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
  MisSetMultiThreadV();
  // Registered once before the threads start and removed after they are joined; it serves all of
  // them.
  MboxAddCallBackV(1, KeepBox);
  std::latch all_started(64);
  std::atomic<int> all_rounds{0};
  auto work = [&](uint32_t index) {
    MisInitTaskH(nullptr, nullptr, nullptr);
    MemEmptyNewBlkListV();
    // Thread 5 leaves 5 blocks and thread 0 none, so a count taken from another thread's heap
    // would show up below.
    for (uint32_t i = 0; i < index; ++i) MemAllocP(10);
    const _MemHeapInfoS before = *MemGetHeapInfoP();
    // No round begins before all 64 instances exist, so that the threads really work side by side.
    all_started.arrive_and_wait();
    for (int round = 0; round < 20 || std::chrono::steady_clock::now() < end; ++round, ++all_rounds) {
      // The names are 1 to 64 characters long and thus differ in each thread.
      WorkUnderTheName(std::u16string(1 + index, u'x'));
      // A failed ASSERT leaves just the helper, so the loop has to end by itself.
      if (HasFailure()) break;
    }
    const _MemHeapInfoS after = *MemGetHeapInfoP();
    EXPECT_EQ(after.blocks, before.blocks);
    EXPECT_EQ(after.user_bytes, before.user_bytes);
    EXPECT_EQ(after.allocation_calls - before.allocation_calls, after.free_calls - before.free_calls);
    // The blocks since the mark are those allocated before the rounds, because the rounds free
    // their own.
    EXPECT_EQ(MemGetNewBlockCountUl(), index);
    MisCleanUpTaskV(0);
  };
  std::vector<std::thread> threads;
  for (uint32_t index = 0; index < 64; ++index) threads.emplace_back(work, index);
  for (auto& thread : threads) thread.join();
  MboxRemoveCallBackF(1);
  RecordProperty("rounds", all_rounds);
}

TEST(DataInstance, AThreadOwnsAtMostOne) {
  MisSetMultiThreadV();
  MisSetInstIdV(1, 4711);
  // Giving the same thread to number 2 takes it away from number 1, which then reads 0.
  MisSetInstIdV(2, 4711);
  EXPECT_EQ(MisGetInstIdDw(1), 0u);
  EXPECT_EQ(MisGetInstIdDw(2), 4711u);
  // The numbers run from 0 to 63; beyond them the answer is 0.
  EXPECT_EQ(MisGetInstIdDw(64), 0u);
}

TEST(DataInstance, EnteringMultiThreadModeGivesASecondOneAndLeavingGivesTheFirstBack) {
  int window = 0, context = 0;
  MisInitTaskH(nullptr, nullptr, &context);
  MisFindCurMasterP()->main_window = &window;
  // Belongs to the first instance, so freeing it below succeeds only if that instance is the
  // current one again.
  void* mine = MemAllocP(10);

  ASSERT_EQ(MisEnterMultiThreadF(), kSuccess);
  EXPECT_EQ(MisEnterMultiThreadF(), kAlreadyExists);
  EXPECT_EQ(MisGetCurDataInstIdU(), 1u);
  // The second instance takes over the window and the context of the first.
  EXPECT_EQ(MisGetFatherWndH(), &window);
  EXPECT_EQ(MisGetCurContextP(), &context);

  ASSERT_EQ(MisLeaveMultiThreadF(), kSuccess);
  EXPECT_EQ(MisLeaveMultiThreadF(), kNotFound);
  EXPECT_EQ(MisGetCurDataInstIdU(), 0u);
  EXPECT_EQ(MemFreeF(mine), kSuccess);
  MisCleanUpTaskV(0);
}

TEST(DataInstance, LeavingMultiThreadModeTakesNoOtherThreadsInstance) {
  MisInitTaskH(nullptr, nullptr, nullptr);
  ASSERT_EQ(MisEnterMultiThreadF(), kSuccess);
  // Steps: 1 when the other thread has its instance, 2 when this thread has left its second one.
  // In between, the other instance must survive.
  std::atomic<int> step{0};
  std::thread other([&] {
    MisInitTaskH(nullptr, nullptr, nullptr);
    uint32_t number = MisGetCurDataInstIdU();
    step = 1;
    while (step == 1) std::this_thread::yield();
    EXPECT_EQ(MisGetCurDataInstIdU(), number);
    MisCleanUpTaskV(0);
  });
  while (step == 0) std::this_thread::yield();
  ASSERT_EQ(MisLeaveMultiThreadF(), kSuccess);
  EXPECT_EQ(MisGetCurDataInstIdU(), 0u);
  // The mode is still on after this thread has left, while the other thread's instance lives.
  EXPECT_TRUE(MisIsMultiThreadB());
  step = 2;
  other.join();
  MisCleanUpTaskV(0);
}

TEST(DataInstance, StartsAndEndsOptionalModulesInTheirPlaces) {
  // ZQCS and ZQMSMQ offer their entries by number, zqauto by name. The last has no end entry,
  // which is why five calls are expected and not six.
  platform::RegisterLibrary({ModulePath(u"ZQCS"), {}, {{208, Entry(Start<'C'>)}, {200, Entry(End<'C'>)}}});
  platform::RegisterLibrary({ModulePath(u"ZQMSMQ"), {}, {{110, Entry(Start<'M'>)}, {101, Entry(End<'M'>)}}});
  platform::RegisterLibrary({ModulePath(u"zqauto"), {{"AutoInitTaskF", Entry(Start<'A'>)}}, {}});
  EXPECT_FALSE(MisIsOptDllPresentB(kOptionalClientServer))
      << "without an instance nobody knows where to look";
  StartUpLines lines;
  MisInitTaskH(nullptr, nullptr, nullptr);
  EXPECT_TRUE(MisIsOptDllPresentB(kOptionalClientServer));
  // Neither of the two libraries is registered, so the combined question is answered with no.
  EXPECT_FALSE(MisIsOptDllPresentB(kOptionalVersionControl | kOptionalDataDictionary));
  auto start = lines.Take();
  EXPECT_THAT(start, testing::Contains(u"[0] - ZQCS module initialized. Status=0\n"));
  // The last line is that of the session, so the one before it belongs to the last module started.
  EXPECT_EQ(start[start.size() - 2], u"[0] - MQA module initialized. Status=0\n");
  MisCleanUpTaskV(0);
  EXPECT_EQ(lines.Take().front(), u"[0] - MQA module cleared.\n");
  // Nothing here empties calls, so this count needs a process in which no earlier test has reached
  // Start or End.
  ASSERT_EQ(calls.size(), 5u);
  EXPECT_EQ(calls[0].first, "C start");
  EXPECT_EQ(calls[1].first, "A start");
  EXPECT_EQ(calls[2].first, "M start");
  EXPECT_EQ(calls[3].first, "M end");
  EXPECT_EQ(calls[4].first, "C end");
}

TEST(DataInstance, AFailedStartEndsTheProcessAndLeavesNoInstance) {
  platform::RegisterLibrary({ModulePath(u"ZQMSMQ"), {}, {{110, Entry(Start<'M'>)}}});
  start_answer = 1;
  // The hook throws instead of returning; otherwise the start would go on to end the test process.
  platform::SetTerminateHook([](int32_t code) { throw Exited{code}; });
  EXPECT_THROW(MisInitTaskH(nullptr, nullptr, nullptr), Exited);
  EXPECT_EQ(MisGetCurDataInstIdU(), kNoInstance);
  EXPECT_FALSE(MisIsThisInstInitializedB(0));
}

TEST(DataInstance, TenThousandStartsAndEndsLeaveNothingBehind) {
#if defined(ZQ_ADDRESS_SANITIZER) || defined(ZQ_THREAD_SANITIZER)
  GTEST_SKIP() << "the sanitizer's own memory grows";
#endif
  uint64_t resident = ResidentBytes(), on_host_heap = 0;
  for (int i = 1; i <= 10000; ++i) {
    MisInitTaskH(nullptr, nullptr, nullptr);
    // Neither this block nor the error below is freed here: the end of the instance has to do it.
    MemAllocP(100);
    PrgAddErrorH(0, i, 0, u"An error that nobody reads", u"", -1, nullptr);
    MisCleanUpTaskV(0);
    // The first ten rounds let caches and pools fill up; the values taken after them are the base
    // for the other 9990.
    if (i != 10) continue;
    resident = ResidentBytes();
    on_host_heap = mallinfo2().uordblks;
  }
  // A single block lost per start would take more than one byte each time and so exceed this
  // limit.
  EXPECT_LE(mallinfo2().uordblks, on_host_heap + 9990)
      << "a byte per start: the host keeps a few freed blocks";
  // Allows 64 KiB of growth over all the rounds.
  EXPECT_LE(ResidentBytes(), resident + (64 << 10)) << "the host counts pages in batches";
}
