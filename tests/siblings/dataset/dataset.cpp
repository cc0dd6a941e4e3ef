#include "siblings/dataset.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>
#include <set>

#include "platform/failure_plan.h"
#include "siblings/tasks.h"
#include "tests/support/instance.h"
#include "tests/support/live_data_sets.h"
#include "tests/support/shown_boxes.h"

namespace {

using namespace siblings;
using Texts = std::vector<std::string>;

// Data is a terminated text, its key the first letter. The header is a number, at first the element's index.
class DataSetTest : public WithInstance {
 protected:
  static constexpr uint32_t kRecordSize = 40;

  static DsetHandle Make(const Texts& texts = {}) {
    DsetHandle set = DsetCreateH(kRecordSize, 4096, 1, 1, u"TEST", sizeof(uint32_t));
    for (uint32_t i = 0; i < texts.size(); ++i)
      EXPECT_EQ(DsetAddElemF(set, Pack(set, texts[i]), kDsetEnd, 0, &i), 0u);
    return set;
  }
  static uint32_t Pack(DsetHandle set, const std::string& text) {
    std::memcpy(DsetGetWorkBufP(set), text.c_str(), text.size() + 1);
    return text.size() + 1;
  }
  static std::string At(DsetHandle set, uint32_t index) {
    void* data = nullptr;
    return DsetFindElemF(set, index, 0, &data, nullptr) == kSuccess ? static_cast<char*>(data) : "(none)";
  }
  static uint32_t HeaderAt(DsetHandle set, uint32_t index) {
    uint32_t header = ~0u;
    DsetReadHeaderF(set, index, &header);
    return header;
  }
  static Texts All(DsetHandle set) {
    Texts texts;
    for (uint32_t i = 0; i < DsetGetNbOfElemUl(set); ++i) {
      texts.push_back(At(set, i));
      EXPECT_EQ(DsetFindBookmarkI(set, DsetGetBookmarkU(set, i)), static_cast<int32_t>(i));
    }
    return texts;
  }

  static DataSetTest& Self(void* context) { return *static_cast<DataSetTest*>(context); }
  static uint32_t MakeKey(void* context, const void* data, void* key) {
    Self(context).keys_ += 1;
    Self(context).in_key_();
    return (*static_cast<char*>(key) = *static_cast<const char*>(data)) == '!' ? kDsetNoKey : 1;
  }
  static int32_t Compare(void* context, const void* a, const void* b) {
    Self(context).in_compare_();
    return std::memcmp(a, b, 1);
  }
  static ResultCode OnLine(void* header, const void* incoming, void* context) {
    auto& own = *static_cast<uint32_t*>(header);
    Self(context).lines_ +=
        incoming ? "+" + std::to_string(*static_cast<const uint32_t*>(incoming)) : "-" + std::to_string(own);
    if (incoming) own += 100 + *static_cast<const uint32_t*>(incoming);
    return Self(context).in_line_();
  }
  ResultCode Sort(DsetHandle set, uint32_t first, uint32_t last) {
    return DsetSortF(set, first, last, 1, 1, MakeKey, Compare, &current_, this);
  }
  ResultCode Merge(DsetHandle target, DsetHandle source, uint32_t mode) {
    lines_.clear();
    keys_ = 0;
    return DsetMergeF(target, source, 1, 1, MakeKey, Compare, &current_, &count_, this, mode, OnLine);
  }

  uint32_t keys_ = 0, current_ = 0, count_ = 0;
  std::string lines_;
  std::function<void()> in_key_ = [] {}, in_compare_ = [] {};
  std::function<ResultCode()> in_line_ = [] { return kSuccess; };
};

TEST_F(DataSetTest, BehavesLikeAPlainListThroughGrowthAndShrinking) {
  struct Line {
    std::string text;
    uint32_t header;
    uint64_t bookmark = 0;
    void* wrapper = nullptr;
  };
  std::vector<Line> lines;
  std::set<uint64_t> given = {0};
  std::mt19937 random(1);
  DsetHandle set = Make();
  for (uint32_t step = 0; step < 30000 || !lines.empty(); ++step) {
    uint32_t kind = random() % 10, a = random() % (lines.size() + 1), b = random() % (lines.size() + 1);
    std::string text = std::to_string(step) + std::string(random() % 30, '.');
    if (a == lines.size() || b == lines.size() || (kind < 3 && step < 30000)) {
      ASSERT_EQ(DsetAddElemF(set, Pack(set, text), a, 0, &step), kSuccess);
      lines.insert(lines.begin() + a, {text, step, DsetGetBookmarkU(set, a)});
      ASSERT_TRUE(given.insert(lines[a].bookmark).second);
      if (step < 30000) continue;
      kind = 0;
    }
    ASSERT_EQ(At(set, a), lines[a].text);
    ASSERT_EQ(HeaderAt(set, a), lines[a].header);
    ASSERT_EQ(DsetGetWrapperP(set, a, 2), lines[a].wrapper);
    ASSERT_EQ(DsetFindBookmarkI(set, lines[a].bookmark), static_cast<int32_t>(a));
    if (kind < 4) {
      ASSERT_EQ(DsetDelElemF(set, a), kSuccess);
      ASSERT_EQ(DsetFindBookmarkI(set, lines[a].bookmark), -1);
      const uint64_t bookmark = lines[a].bookmark;
      lines.erase(lines.begin() + a);
      if (kind == 3 && step < 30000) {
        ASSERT_EQ(DsetReturnElemF(set, Pack(set, text), &step, bookmark), kSuccess);
        ASSERT_EQ(DsetReturnElemF(set, 0, nullptr, bookmark), kBadParameter);
        lines.push_back({text, step, bookmark});
      }
      if (lines.size() == 1 && step >= 30000) DsetDelElemF(set, 0), lines.clear();
    } else if (kind < 6) {
      ASSERT_EQ(DsetSaveElemF(set, a, Pack(set, text), 0, kind == 4 ? &step : nullptr), kSuccess);
      lines[a].text = text;
      if (kind == 4) lines[a].header = step;
    } else if (kind == 6) {
      ASSERT_EQ(DsetSetWrapperF(set, a, 2, lines[a].wrapper = lines[a].wrapper ? nullptr : &random),
                kSuccess);
    } else if (kind == 7) {
      ASSERT_EQ(DsetSwapF(set, a, b), kSuccess);
      std::swap(lines[a], lines[b]);
    } else {
      ASSERT_EQ(DsetMoveF(set, a, b), kSuccess);
      auto at = lines.begin();
      a < b ? std::rotate(at + a, at + a + 1, at + b + 1) : std::rotate(at + b, at + a, at + a + 1);
    }
    ASSERT_EQ(DsetGetNbOfElemUl(set), lines.size());
  }
  EXPECT_EQ(CountDataSets().elements, 0u);
}

TEST_F(DataSetTest, HoldsAHundredThousandElements) {
  const size_t before = mallinfo2().uordblks;
  DsetHandle set = Make();
  for (uint32_t i = 0; i < 100000; ++i) ASSERT_EQ(DsetAddElemF(set, Pack(set, "x"), i / 2, 0, &i), kSuccess);
  for (uint32_t i = 0; i < 100000; ++i) {
    ASSERT_EQ(HeaderAt(set, i), i < 50000 ? 2 * i + 1 : 2 * (99999 - i));
    ASSERT_EQ(DsetFindBookmarkI(set, DsetGetBookmarkU(set, i)), static_cast<int32_t>(i));
  }
  uint64_t last = DsetGetBookmarkU(set, 49999);
  EXPECT_EQ(DsetDelAllF(set), kSuccess);
  EXPECT_LT(mallinfo2().uordblks, before + 100000) << "a byte for each that was there";
  EXPECT_EQ(DsetSaveElemF(set, 0, 0, 0, nullptr), kSuccess);
  EXPECT_GT(DsetGetBookmarkU(set, 0), last);
}

TEST_F(DataSetTest, AnEmptyOneIsSmallWhateverItsRecordAndCache) {
  size_t before = mallinfo2().uordblks;
  for (int i = 0; i < 1000; ++i) ASSERT_NE(DsetCreateH(65536, 1 << 20, 1, 1, u"EMPTY", 24), nullptr);
  EXPECT_LT(mallinfo2().uordblks - before, 1000 * 500u);
}

TEST_F(DataSetTest, TheWorkBufferCarriesDataAndFollowsTheRecordSize) {
  DsetHandle set = Make({"scratch", std::string(39, 'x')});
  auto* buffer = static_cast<char*>(DsetGetWorkBufP(set));
  EXPECT_EQ(DsetSaveElemF(set, 2, 0, 0, nullptr), kSuccess);
  EXPECT_EQ(At(set, 2), "");
  EXPECT_EQ(std::string(buffer, kRecordSize), std::string(kRecordSize, 0));
  EXPECT_EQ(DsetGetElemSizeU(set, 2) + HeaderAt(set, 2), 0u);

  Pack(set, "packed");
  uint32_t header = 9;
  EXPECT_EQ(DsetWriteHeaderF(set, 0, &header), kSuccess);
  EXPECT_EQ(At(set, 3), "(none)");
  EXPECT_EQ(DsetSetRecordSizeF(set, 1000), kSuccess);
  EXPECT_EQ(DsetSaveElemF(set, 2, 1000, 0, nullptr), kSuccess);
  EXPECT_EQ(DsetSetRecordSizeF(set, 10), kSuccess);
  EXPECT_EQ(All(set), (Texts{"scratch", std::string(39, 'x'), "packed"}));
  EXPECT_EQ(HeaderAt(set, 0), 9u);

  DsetHandle bare = DsetCreateH(0, 0, 1, 2, nullptr, 0);
  EXPECT_NE(DsetGetWorkBufP(bare), nullptr);
  EXPECT_EQ(DsetAddElemF(bare, 0, kDsetEnd, 0, nullptr), kSuccess);
  EXPECT_EQ(DsetFindElemF(bare, 0, 0, nullptr, nullptr), kSuccess);
}

TEST_F(DataSetTest, AnElementFromBeforeTheRecordGrewIsNotContinuedByAnotherOne) {
  DsetHandle set = Make({"scratch", "old"});
  EXPECT_EQ(DsetSetRecordSizeF(set, 100), kSuccess);
  DsetHandle copy = DsetCreateH(100, 0, 1, 1, u"COPY", 4), merged = DsetCreateH(100, 0, 1, 1, u"MERGED", 4);
  EXPECT_EQ(DsetCopyF(set, copy), kSuccess);
  EXPECT_EQ(Merge(merged, Make({"scratch", "old"}), kDsetMergeAll), kSuccess);
  for (DsetHandle grown : {set, copy, merged}) {
    Pack(grown, std::string(99, 'x'));
    EXPECT_EQ(At(grown, 1), "old");
    EXPECT_EQ(std::string(static_cast<char*>(DsetGetWorkBufP(grown)) + 3, 97), std::string(97, 0));
  }
}

TEST_F(DataSetTest, RefusesBadIndexesSizesAndHandles) {
  ShownBoxes shown;
  DsetHandle set = Make({"a"});
  EXPECT_EQ(DsetSaveElemF(set, 2, 1, 0, nullptr), kBadParameter);
  EXPECT_EQ(DsetSaveElemF(set, 0, kRecordSize + 1, 0, nullptr), kBadParameter);
  EXPECT_EQ(DsetAddElemF(set, kRecordSize + 1, 0, 0, nullptr), kBadParameter);
  EXPECT_EQ(DsetSwapF(set, 0, 1), kBadParameter);
  EXPECT_EQ(DsetMoveF(set, 1, 0), kBadParameter);
  EXPECT_EQ(DsetSetWrapperF(set, 0, 3, set), kBadParameter);
  EXPECT_EQ(DsetDelElemF(set, 1), kNotFound);
  EXPECT_EQ(DsetGetBookmarkU(set, 1), 0u);
  FailNextElement();
  EXPECT_EQ(DsetAddElemF(set, 1, 0, 0, nullptr), kOutOfMemory);
  EXPECT_EQ(DsetSaveElemF(set, 0, 2, 0, nullptr), kSuccess);

  DsetFreeV(set, 0x490001);
  DsetHandle next = Make({"b"});
  EXPECT_EQ(DsetDelAllF(set), kBadHandle);
  EXPECT_EQ(DsetCopyF(next, set), kBadHandle);
  EXPECT_EQ(DsetGetWorkBufP(set), nullptr);
  EXPECT_EQ(DsetDelAllF(nullptr), kSuccess);
  DsetFreeV(set, 0x490001);
  EXPECT_EQ(shown.Take().size(), 1u);
  DsetCleanUpTaskV(0);
  DsetFreeV(next, 0x490001);
  EXPECT_EQ(shown.Take().size(), 0u);
}

TEST_F(DataSetTest, CopiesDataAndHeadersButNoBookmarksOrWrappers) {
  DsetHandle source = Make({"scratch", "a", "b"}), copy = Make({"scratch", "old"});
  void *wrappers[] = {&source, nullptr, &copy}, *read[3];
  EXPECT_EQ(DsetSetWrappersF(source, 1, wrappers), kSuccess);
  uint64_t old = DsetGetBookmarkU(copy, 0);
  EXPECT_EQ(DsetCopyF(source, copy), kSuccess);
  EXPECT_EQ(All(copy), All(source));
  EXPECT_EQ(HeaderAt(copy, 2), 2u);
  EXPECT_EQ(DsetFindBookmarkI(copy, old), -1);
  EXPECT_EQ(DsetGetWrapperP(copy, 1, 0), nullptr);
  EXPECT_EQ(DsetGetWrappersF(source, 1, read), kSuccess);
  EXPECT_TRUE(std::ranges::equal(read, wrappers));
  EXPECT_EQ(DsetCopyF(source, DsetCreateH(kRecordSize, 0, 1, 2, u"", 8)), kBadParameter);
}

TEST_F(DataSetTest, SortsARangeStablyAndKeepsTheCurrentElement) {
  DsetHandle set = Make({"z", "c1", "b1", "c2", "a", "b2", "A"});
  uint64_t bookmark = DsetGetBookmarkU(set, current_ = 1);
  EXPECT_EQ(Sort(set, 1, 5), kSuccess);
  EXPECT_EQ(All(set), (Texts{"z", "a", "b1", "b2", "c1", "c2", "A"}));
  EXPECT_EQ(keys_, 5u);
  EXPECT_EQ(current_, 4u);
  EXPECT_EQ(DsetGetBookmarkU(set, 4), bookmark);
  EXPECT_EQ(HeaderAt(set, 4), 1u);
  EXPECT_EQ(Sort(set, 5, 6), kSuccess);
  EXPECT_EQ(current_, 4u);
  EXPECT_EQ(Sort(set, 1, 0), kSuccess);
  EXPECT_EQ(Sort(set, 1, 7), kBadParameter);

  set = Make({"b", "a", "!"});
  EXPECT_EQ(Sort(set, 0, 2), kOutOfMemory);
  EXPECT_EQ(All(set), (Texts{"b", "a", "!"}));
}

// A text key is announced with the size of its field, however little the lines hold.
TEST_F(DataSetTest, KeysTakeTheMemoryThatTheyUse) {
  Texts texts(2000, "b");
  texts.back() = "a";
  DsetHandle set = Make(texts);
  const auto in_use = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  size_t before = in_use(), during = 0;
  in_compare_ = [&] { during = during ? during : in_use(); };
  EXPECT_EQ(DsetSortF(set, 0, 1999, 1, 65536, MakeKey, Compare, nullptr, this), kSuccess);
  EXPECT_EQ(At(set, 0), "a");
  EXPECT_LT(during, before + 1000000);
}

TEST_F(DataSetTest, MergesInThreeModes) {
  struct {
    Texts target, source;
    uint32_t mode;
    Texts merged;
    const char* lines;
    uint32_t current;  // of the target's element 1
  } cases[] = {
      {{"t", "C3", "A1"}, {"s", "C3'", "B2"}, 0, {"t", "A1", "B2", "C3", "C3'"}, "+2+1", 3},
      {{"t", "C3", "A1"}, {"s", "C3'", "B2"}, 1, {"t", "A1", "B2", "C3"}, "+2", 3},
      {{"t", "C3", "A1"}, {"s", "C3'", "B2"}, 2, {"t", "A1", "B2", "C3'"}, "+2-1+1", 3},
      {{"t", "A1", "A2", "C"},
       {"s", "A3", "B1", "A4", "B2"},
       1,
       {"t", "A1", "A2", "B1", "B2", "C"},
       "+2+4",
       1},
      {{"t", "A1", "A2", "C"}, {"s", "A3", "A4"}, 2, {"t", "A3", "A4", "C"}, "-1-2+1+2", 1},
      {{"t", "B", "A"}, {"s"}, 2, {"t", "A", "B"}, "", 2},
      {{}, {"s", "A"}, 0, {"", "A"}, "+1", 1},
  };
  for (const auto& one : cases) {
    DsetHandle target = Make(one.target), source = Make(one.source);
    in_line_ = [&] {
      DsetHandle other = Make();
      DsetCopyF(source, other);
      DsetFreeV(other, 0);
      return kSuccess;
    };
    current_ = 1;
    EXPECT_EQ(Merge(target, source, one.mode), kSuccess);
    EXPECT_EQ(All(target), one.merged);
    EXPECT_EQ(All(source), one.source);
    EXPECT_EQ(lines_, one.lines);
    EXPECT_EQ(current_, one.current);
    EXPECT_EQ(count_, one.merged.size());
    EXPECT_EQ(keys_, std::max<size_t>(one.target.size(), 1) + one.source.size() - 2);
  }
}

TEST_F(DataSetTest, AMergeStoresHeadersAndTellsTheFirstFailureOfItsCallback) {
  DsetHandle target = Make({"t", "B"}), source = Make({"s", "C", "A"});
  EXPECT_EQ(Merge(target, target, 0), kBadParameter);
  EXPECT_EQ(Merge(target, source, 3), kBadParameter);
  in_line_ = [failure = ResultCode{17}]() mutable { return failure++; };
  EXPECT_EQ(Merge(target, source, 0), 17u);
  EXPECT_EQ(count_, 4u);
  EXPECT_EQ((std::array{HeaderAt(target, 1), HeaderAt(target, 2), HeaderAt(target, 3)}),
            (std::array{102u, 1u, 101u}));
}

TEST_F(DataSetTest, CallbacksMayChangeOrFreeTheSetsThatAreWorkedOn) {
  for (bool frees : {false, true}) {
    for (bool of_target : {false, true}) {
      for (std::function<void()>* callback : {&in_key_, &in_compare_}) {
        DsetHandle target = Make({"t", "B", "A"}), source = Make({"s", "D", "C"});
        DsetHandle victim = of_target ? target : source;
        *callback = [&] { frees ? DsetFreeV(std::exchange(victim, nullptr), 0) : void(DsetDelAllF(victim)); };
        EXPECT_EQ(Merge(target, source, 0), frees ? kBadHandle : kInUse);
        victim = Make({"B", "A"});
        EXPECT_EQ(Sort(victim, 0, 1), frees ? kBadHandle : kInUse);
        *callback = [] {};
      }
    }
  }
  DsetHandle target = Make({"t"});
  in_line_ = [&] { return DsetFreeV(target, 0), kSuccess; };
  EXPECT_EQ(Merge(target, Make({"s", "A", "B"}), 0), kBadHandle);
}

TEST_F(DataSetTest, WithoutMemoryNothingChanges) {
  const Texts before = {"t", "B", "A"};
  DsetHandle source = Make({"s", "A'", "C"}), set;
  const std::function<ResultCode()> operations[] = {
      [&] { return DsetAddElemF(set, 1, 0, 0, nullptr); },
      [&] { return DsetSaveElemF(set, 1, kRecordSize, 0, nullptr); },
      [&] { return DsetCopyF(source, set); },
      [&] { return Sort(set, 1, 2); },
      [&] { return Merge(set, source, 2); },
  };
  for (const auto& operation : operations) {
    set = Make(before);
    for (uint32_t pass = 0;; ++pass) {
      platform::PlanFailure({.operation = platform::Operation::kMalloc, .pass = pass});
      ResultCode result = operation();
      platform::ClearFailurePlan();
      if (result == kSuccess && pass > 0) break;
      ASSERT_EQ(result, kOutOfMemory);
      ASSERT_EQ(All(set), before);
      ASSERT_EQ(lines_, "");
    }
  }
}

}  // namespace
