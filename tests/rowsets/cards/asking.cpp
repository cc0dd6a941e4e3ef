// Handlers that ask for any detail of a card, at every event. The outcome is the same as without them, and
// nothing that was made for them stays.
#include <random>

#include "rowsets/cards/card.h"
#include "siblings/scripts.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/script_events.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

// Plays the same random work on a card twice for each seed, once with a handler that asks for
// details at the events and once without, and compares what comes out. Play drives Do step by
// step, while the events reach Ask through on_event_. The flag is_asking_ links them: it keeps Ask
// from being entered again and also switches the handler off for the quiet run. The parameter says
// whether the instances of ship_ are created with delay.
class AskingForDetails : public WithTrees, public testing::WithParamInterface<bool> {
 protected:
  static constexpr const char16_t* kGroups[] = {u"ORD", u"BILL", u"LINE", u"SHIP", u"NOTE"};

  void SetUp() override {
    StartOrders();
    EXPECT_EQ(CardGrpSetDelayCreationF(ship_, GetParam()), kSuccess);
    for (uint32_t event = kEventFldDefaultAnswer; event <= kEventLinesReset; ++event)
      siblings::SptEnableEventV(event, true);
    on_event_ = [this](uint32_t, void*, void*) {
      if (!is_asking_) Ask();
      return 0;
    };
  }

  // Asks for details, as scripts do that add them up. A card is listed before it is made, and until it is
  // gone.
  void Ask() {
    // The flag is exchanged only when an instance is listed, so leaving early for want of one does
    // not block later events.
    auto* order = static_cast<_CardInstS*>(card_->instances.head);
    if (!order || std::exchange(is_asking_, true)) return;
    for (_CardGrpS* group : {note_, ship_, line_})
      asked_ += GinstGetNbOfLineU(CardInstGetCurrentGInstH(order, group));
    _GrpInstS* lines = CardInstGetCurrentGInstH(order, line_);
    // Lines count from 1. The remainder of asked_ picks child 0 or 1, so the details asked for
    // vary with the counts found so far.
    for (uint32_t line = 1; line <= GinstGetNbOfLineU(lines); ++line)
      asked_ += GinstGetNbOfLineU(GinstGetChildGInstH(lines, asked_ % 2, line, true, false));
    is_asking_ = false;
  }

  // The save allocates the block and the caller frees it. Both calls get the same options, so the
  // states written are also the ones read.
  static void ThroughADocument(_CardInstS* order, bool xml) {
    void* block = nullptr;
    uint32_t size = 0;
    const uint32_t options = kDocInstanceState | kDocLineStates | kDocValueStates;
    EXPECT_EQ(CardInstSaveToBufF(order, &block, false, false, false, xml, nullptr, options, nullptr, nullptr,
                                 nullptr, &size),
              kSuccess);
    EXPECT_EQ(CardInstReadFromBufF(order, block, size, false, false, xml, options, nullptr, nullptr, nullptr),
              kSuccess);
    MemFreeF(block);
  }

  // What is drawn depends only on the seed and the card, so two runs stay in step as long as their
  // cards agree. With no lines the modulus is 1 and `line` is 1, but the check on `count` returns
  // before it is used. New numbers run from 100 to 124 and so do not repeat within a run.
  void Do(_CardInstS* order, std::mt19937& random, int step) {
    _GrpInstS *root = CardInstGetRootGInstH(order), *lines = Child(root, line_);
    const uint32_t count = GinstGetNbOfLineU(lines), line = 1 + random() % std::max(count, 1u);
    const std::u16string text = Number(random() % 1000), number = Number(100 + step);
    const uint32_t deed = random() % 10;
    if (deed == 0) return void(ReadByKey(order, random() % 2 ? u"1" : u"2"));
    if (deed == 1) return ThroughADocument(order, random() % 2);
    if (deed == 2) return Append(lines, number.c_str(), text.c_str());
    if (deed == 3) return void(CardInstUpdateCardToDbF(order, false));
    if (deed == 4) {
      EXPECT_EQ(GinstSelGInstF(root), kSuccess);
      return Type(u"ORD", u"NAME", text.c_str());
    }
    if (count == 0) return;
    if (deed == 5) return Edit(lines, line, text.c_str());
    if (deed == 6) return Delete(lines, line);
    Select(lines, line);
    // Deed 7 works on notes, 8 and 9 on shipments. 7 and 8 edit the first detail if there is one;
    // 9 appends in any case.
    _CardGrpS* group = deed == 7 ? note_ : ship_;
    _GrpInstS* details = GinstGetChildGInstH(lines, CardGrpGetIdU(group), 0, true, true);
    if (!details || GinstGetNbOfLineU(details) == 0 || deed == 9)
      return Append(details, number.c_str(), text.c_str());
    Edit(details, 1, text.c_str());
  }

  Lines Play(uint32_t seed, bool asks) {
    std::mt19937 random(seed);
    // A set flag silences the handler, hence the negation.
    is_asking_ = !asks;
    _CardInstS* order = CardInstCreateH(card_);
    EXPECT_EQ(ReadByKey(order, u"1"), kSuccess);
    Lines outcomes;
    for (int step = 0; step < 25; ++step) {
      Do(order, random, step);
      if (step % 5) continue;
      // The handler is off while the outcome is taken, and delayed details are read for all lines
      // first, since a run that asks may have made some that the other has not.
      const bool was_asking = std::exchange(is_asking_, true);
      EXPECT_EQ(CardInstReadDelayCardForAllLinesF(order), kSuccess);
      outcomes.push_back(Describe(order));
      is_asking_ = was_asking;
    }
    EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
    // The query uses the same connection before the rollback, so it sees what the update wrote;
    // the rollback then restores the rows for the next run.
    outcomes.push_back(Ask(u"SELECT GROUP_CONCAT(ORDNO||NAME) FROM ORDERS", connection_));
    EXPECT_EQ(DbConnRollbackF(connection_), kSuccess);
    EXPECT_EQ(CardInstDelCardInstF(order), kSuccess);
    // With the card instance gone, an instance still counted here was left behind, perhaps by the
    // asking.
    for (const char16_t* group : kGroups) {
      EXPECT_EQ(KXGrp::FindGrpPo(group)->GetGInstCountU(), 0u) << platform::Utf8(group) << ", seed " << seed;
    }
    is_asking_ = true;
    return outcomes;
  }

  // The Ask above hides the one inherited from WithDatabase, so the query is offered again under
  // this name, as UTF-8.
  std::string Ask(const char16_t* text, _DbConnectS* connection) {
    return platform::Utf8(WithDatabase::Ask(text, connection));
  }

  bool is_asking_ = true;
  uint32_t asked_ = 0;
};

TEST_P(AskingForDetails, ChangesNothing) {
  for (uint32_t seed = 1; seed <= 60 && !HasFailure(); ++seed) {
    const Lines expected = Play(seed, false), outcomes = Play(seed, true);
    // Outcomes are taken at steps 0, 5, 10, 15 and 20, and one more after the last update. A
    // difference at index 2 is thus reported as 10 steps, and one in the final query, index 5, as
    // 25.
    const auto [is, should] = std::ranges::mismatch(outcomes, expected);
    if (is == outcomes.end()) continue;
    ADD_FAILURE() << "seed " << seed << ", after " << 5 * (is - outcomes.begin()) << " steps\n"
                  << *is << "\n"
                  << *should;
  }
  // Without this, a handler that was not called would let the comparison pass for nothing.
  EXPECT_GT(asked_, 0u);
}

INSTANTIATE_TEST_SUITE_P(OfLines, AskingForDetails, testing::Bool());

}  // namespace
