// Handlers that ask about lines, and others that work on another list and leave that selected. Whatever they
// do in the middle of an operation, its outcome is the same.
#include <random>

#include "siblings/scripts.h"
#include "tests/rowsets/with_lines.h"
#include "tests/support/script_events.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/mem.h"

namespace {

// Walk repeats the same random edits from a seed, with or without handlers that interfere, and the
// outcomes are compared step by step. Handlers and edits share is_asking_, which keeps a handler
// from running inside itself or while Edit selects its list. The parameter holds the options of
// the lists.
class AskingHandlers : public WithLines, public testing::WithParamInterface<uint32_t> {
 protected:
  enum class Handlers { kNone, kAsk, kWorkElsewhere };

  // Looks at another list of the group, and at another line of this one.
  void Ask() {
    // The calls below can raise events themselves. The exchange returns the old value, so a nested
    // call leaves at once.
    if (std::exchange(is_asking_, true)) return;
    GinstGetLineStateU(other_);
    GinstGetGInstStateU(list_);
    if (const uint32_t lines = GinstGetNbOfLineU(list_); lines > 0 && GinstIsCurrentB(list_)) {
      EXPECT_EQ(GinstSaveLinePosF(list_), kSuccess);
      EXPECT_EQ(GinstExSelLineF(list_, 1 + ++asked_ % lines, 0, 0), kSuccess);
      EXPECT_EQ(GinstRestoreLinePosF(list_, false), kSuccess);
    }
    is_asking_ = false;
  }

  // Names the last line of a list that nobody else uses, and now and then adds one.
  void WorkElsewhere() {
    if (std::exchange(is_asking_, true)) return;
    if (++asked_ % 3 == 0) {
      // The list stops growing at five lines, however often the handler runs.
      if (GinstGetNbOfLineU(third_) < 5) GinstAppendEmptyLineF(third_, kLineInserted);
      // The third list stays selected on purpose: the operation that raised the event has to find
      // its own way back.
      EXPECT_EQ(GinstSelGInstF(third_), kSuccess);
      EXPECT_EQ(GinstExSelLineF(third_, GinstGetNbOfLineU(third_), 0, 0), kSuccess);
      named_ = platform::Utf16("n" + std::to_string(asked_));
      FldChgValF(nullptr, name_, named_.c_str(), true);
    }
    is_asking_ = false;
  }

  // Saves the list to a block and reads it back into the same list. The options carry the states
  // of instance, lines and values along, without which the listing could differ afterwards. The
  // block is freed here, after reading.
  void ReadAgain(bool xml) {
    void* block = nullptr;
    uint32_t size = 0;
    const uint32_t options = kDocInstanceState | kDocLineStates | kDocValueStates;
    EXPECT_EQ(GinstSaveGInstToBufF(list_, &block, false, false, false, false, xml, nullptr, options, nullptr,
                                   nullptr, &size),
              kSuccess);
    EXPECT_EQ(
        GinstReadGInstFromBufF(list_, block, size, false, false, xml, options, nullptr, nullptr, nullptr),
        kSuccess);
    MemFreeF(block);
  }

  // Makes one random edit. The draws depend only on the seed and on the lines of the list, so two
  // walks stay in step as long as the handlers change nothing. An empty list counts as one line
  // here, which avoids a remainder by zero.
  void Edit(std::mt19937& random) {
    const uint32_t lines = GinstGetNbOfLineU(list_), line = 1 + random() % std::max(lines, 1u);
    const std::u16string number = platform::Utf16(std::to_string(random() % 100));
    const uint32_t ascending = 0;
    is_asking_ = true;  // or the handlers of this selection would leave the list again
    // A handler may have left the third list current, and the changes of fields below go to
    // whichever instance is current.
    GinstSelGInstF(list_);
    is_asking_ = false;
    switch (random() % 14) {
      case 0:
      case 1:
        return void(lines && FldChgValF(nullptr, no_, number.c_str(), true));
      case 2:
        return void(lines && FldChgValF(nullptr, name_, number.c_str(), true));
      case 3:
      case 4:
        return void(GinstExSelLineF(list_, line, random() % 2 * kSelectReloading, 0));
      case 5:
        return void(GinstInsEmptyLineF(list_, kLineInserted));
      case 6:
        return void(GinstAppendEmptyLineF(list_, kLineInserted));
      case 7:
        return void(GinstDuplicateLineF(list_, false));
      case 8:
        return void(GinstDelLineF(list_));
      case 9:
        return void(GinstSortGinstF(list_, 1, &name_, &ascending, 1, kToLastLine));
      case 10:
        return void(GinstCopyLineF(other_, list_, kCopyAsValid, false, false));
      case 11:
        // Resets the states in one of four cases only, since the draw must give 0 for the call to
        // be made.
        return void(random() % 4 || GinstResetStateOfAllLineF(list_));
      default:
        return ReadAgain(random() % 2);
    }
  }

  // Returns one text for each of the 40 steps. The list to be edited is made last and so is
  // current at the start. asked_ runs on from walk to walk, so the handlers interfere at other
  // moments each time.
  std::vector<std::string> Walk(uint32_t seed, Handlers handlers) {
    other_ = NewList({u"Xen", u"Yan"}, GetParam());
    third_ = NewList({u"Zoe"}, GetParam());
    list_ = NewList({u"Ann", u"Bob", u"Cy", u"Di"}, GetParam());
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event < kEventFldValueToDb) return 0;
      if (handlers == Handlers::kAsk) Ask();
      if (handlers == Handlers::kWorkElsewhere) WorkElsewhere();
      return 0;
    };
    std::mt19937 random(seed);
    std::vector<std::string> outcomes;
    for (int step = 0; step < 40; ++step) {
      Edit(random);
      std::string outcome = Lines(list_) + " at " + std::to_string(GinstGetCurLineU(list_));
      // Lists that do not keep deleted lines hold the deleted keys apart, so these have to be
      // compared as well.
      if (!(GetParam() & kGinstKeepsDeletedLines)) outcome += " without " + DeletedKeys(list_);
      outcomes.push_back(outcome + "; " + Lines(other_));
    }
    // Taken away before the checks and deletions below, which could otherwise set the handler off
    // again.
    on_event_ = nullptr;
    // The last name typed by WorkElsewhere must have reached its own list. In the other walks
    // named_ is empty and any listing contains it.
    EXPECT_THAT(Lines(third_), testing::HasSubstr(platform::Utf8(named_)));
    named_.clear();
    for (_GrpInstS* list : {other_, third_, list_}) EXPECT_EQ(GinstDelGInstF(list, false), kSuccess);
    trace_.clear();
    return outcomes;
  }

  _GrpInstS *list_ = nullptr, *other_ = nullptr, *third_ = nullptr;
  std::u16string named_;
  bool is_asking_ = false;
  uint32_t asked_ = 0;
};

TEST_P(AskingHandlers, ChangeNothing) {
  for (uint32_t event = kEventFldDefaultAnswer; event <= kEventLinesReset; ++event)
    siblings::SptEnableEventV(event, true);
  // Stops after the first seed that fails, as one difference usually brings others with it.
  for (uint32_t seed = 1; seed <= 40 && !HasFailure(); ++seed) {
    const std::vector<std::string> expected = Walk(seed, Handlers::kNone);
    for (Handlers handlers : {Handlers::kAsk, Handlers::kWorkElsewhere}) {
      const std::vector<std::string> outcomes = Walk(seed, handlers);
      // Both walks have the same number of steps, so wherever there is a differing outcome there
      // is also an expected one to print.
      const auto [is, should] = std::ranges::mismatch(outcomes, expected);
      if (is == outcomes.end()) continue;
      ADD_FAILURE() << "seed " << seed << ", step " << is - outcomes.begin() << "\n"
                    << (is == outcomes.begin() ? "" : *(is - 1)) << "\n"
                    << *is << "\n"
                    << *should;
    }
  }
}

// Handlers of the conversion may save the record, and with it what was typed.
TEST_P(AskingHandlers, FindAnEditedLineChangedWhileItsKeyIsConverted) {
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  list_ = NewList({u"Ann"}, GetParam());
  on_event_ = [&](uint32_t event, void*, void*) {
    if (event != kEventFldValueToDb) return 0;
    ++asked_;
    // The typed text is still on its way to the line here, yet the list must already report a
    // change.
    EXPECT_EQ(GinstGetGInstStateU(list_), kHasChangedLines);
    return 0;
  };
  FldChgValF(nullptr, name_, u"Eve", true);
  EXPECT_TRUE(GinstIsGInstOrChildModifiedB(list_));
  // Without this the test would also pass if the handler had never been called.
  EXPECT_GT(asked_, 0u);
}

INSTANTIATE_TEST_SUITE_P(Lists, AskingHandlers,
                         testing::Values(kGinstDbBound | kGinstKeepsDbValues | kGinstLineEditEvents,
                                         kGinstDbBound | kGinstKeepsDeletedLines | kGinstLineEditEvents));

}  // namespace
