// This host has a script on every event, which may at any moment throw, refuse, ask or do what a user could
// do. Whatever comes of a save: the order and its line are stored together or not at all, and what is not
// stored still stands on the form.
//
// For longer runs set HOST_SAVES and HOST_SEED.
#include <random>

#include "fields/definitions/field.h"
#include "sample/scripts.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "siblings/scripts/events.h"
#include "tests/program/with_shop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbox.h"

namespace {

using namespace siblings;

class ScriptedHost : public WithShop {
 protected:
  void Start() {
    UseLanguage(2);
    RegisterScripts();
    ASSERT_EQ(LogIn(u"ORDERS", u"BEN"), kSuccess);
    CurrentProgram()->commit_delay = 0;
    CurrentProgram()->redirection.script_error = [](void*, const char16_t*, const char16_t*, const char16_t*,
                                                    int32_t, int32_t) { ++failures_; };
    SptRegisterNativeF(u"WHIM", [this](uint32_t event, void*, void*, uint64_t& answer) {
      if (has_whims_ && !acts_ && Below(30) == 0) FollowWhim(event, answer);
    });
    for (uint32_t event = kFirstScriptEvent; event <= kLastScriptEvent; ++event)
      SptSetSourceF(ScriptKind::kMetaScript, (u"$EVENT" + platform::Utf16(std::to_string(event))).c_str(),
                    u"native WHIM");
    uint32_t errors = 0;
    ASSERT_EQ(SptExCompileAllMetaSptF(0, &errors), kSuccess);
    ASSERT_EQ(errors, 0u);
  }

  void EditAndSave() {
    boxes_->Answer({kAnswerNo});  // he declines to save an empty form
    if (SboxGetNbOfCardIdUl() == 0 || Program().record_is_missing) Do(MacroFindMacroByNameU(u"OPENING"));
    boxes_->Answer({});
    SboxSelLineF(1 + Below(SboxGetNbOfCardIdUl()));
    const std::string order = Value(u"ORDER", u"ORDER_ID"), line = Value(u"ORDERLINE", u"LINE_NO");
    const std::string mark = std::to_string(++mark_);
    SCOPED_TRACE("order " + order + ", mark " + mark);
    Enter(u"ORDER", u"NOTE", mark);
    Enter(u"ORDERLINE", u"QUANTITY", mark);

    // The user saves the order, or agrees to save it when he leaves it.
    constexpr uint32_t kWays[] = {kActUpdateRecord, kActUpdateRecord, kActNextRow, kActFirstRow};
    const uint32_t way = kWays[Below(std::size(kWays))];
    whims_ = "action " + std::to_string(way) + ", at events:";
    has_whims_ = true;
    Do(way);
    has_whims_ = false;
    SCOPED_TRACE(whims_);
    const std::string stored = "SELECT COUNT(*) FROM ORDERS WHERE ORDER_ID=" + order + " AND NOTE='" + mark +
                               "' UNION ALL SELECT COUNT(*) FROM ORDER_LINES WHERE ORDER_ID=" + order +
                               " AND LINE_NO=" + line + " AND QUANTITY=" + mark;
    const std::vector<std::string> nothing = {"0", "0"}, all = {"1", "1"};
    const std::vector<std::string> found = Rows(stored.c_str());
    EXPECT_TRUE(found == nothing || found == all) << testing::PrintToString(found);
    if (found == all) return;
    ++refusals_;
    EXPECT_EQ(Value(u"ORDER", u"ORDER_ID"), order);
    EXPECT_EQ(Value(u"ORDER", u"NOTE"), mark);
    Do(kActUpdateRecord);
    EXPECT_EQ(Rows(stored.c_str()), all);
  }

  void Do(uint32_t action) {
    PrgProcessActionL(action, 0);
    PrgMsgLoopB(false, false);
    Boxes();
  }
  uint32_t Below(uint32_t end) { return random_() % end; }

  std::mt19937 random_{FromEnvironment("HOST_SEED", 1)};
  uint32_t refusals_ = 0, deeds_ = 0;
  static inline uint32_t failures_ = 0;

 private:
  void FollowWhim(uint32_t event, uint64_t& answer) {
    constexpr uint32_t kOtherLine = 1;  // not the number of an action
    constexpr uint32_t kDeeds[] = {kActNextRow,      kActPreviousRow, kActFirstRow,
                                   kActNewSearch,    kActNewRecord,   kActUndoRecord,
                                   kActUpdateRecord, kOtherLine,      kOtherLine};
    constexpr const char* kKinds[] = {" throws", " refuses", " asks", " does "};
    const uint32_t kind = Below(4), deed = kDeeds[Below(std::size(kDeeds))];
    whims_ += " " + std::to_string(event) + kKinds[kind] + (kind == 3 ? std::to_string(deed) : "");
    switch (kind) {
      case 0:
        throw std::runtime_error("a whim");
      case 1:
        if (FindScriptEvent(event).refusal == kProgrammerRefused) answer = kProgrammerRefused;
        return;
      case 2:
        MboxAskU(u"Shall it go on?");
        return;
      default:
        ++deeds_;
        acts_ = true;
        deed == kOtherLine ? SelectAnyLine() : void(PrgProcessActionL(deed, 0));
        acts_ = false;
    }
  }
  void SelectAnyLine() {
    _GrpInstS* lines = siblings::FormGetGInstH(Program().list_form);
    if (const uint32_t count = GinstGetNbOfLineU(lines)) GinstExSelLineF(lines, 1 + Below(count), 0, 0);
  }

  static _FldS* Field(const char16_t* group, const char16_t* name) { return FldGrpFindFldH(group, name); }
  static std::string Value(const char16_t* group, const char16_t* name) {
    return platform::Utf8(platform::TrimLeft(platform::TrimRight(Field(group, name)->Value().Text())));
  }
  static void Enter(const char16_t* group, const char16_t* name, const std::string& text) {
    EXPECT_EQ(FldChgRawValF(nullptr, Field(group, name), platform::Utf16(text).c_str(), true, kReasonTyped),
              kSuccess);
  }

  bool has_whims_ = false, acts_ = false;
  std::string whims_;  // what the scripts have done during the last save
  uint32_t mark_ = 1000;
};

TEST_ON_BOTH(ScriptedHost, SavesAllOrNothingWhateverItsScriptsDo) {
  Start();
  const uint32_t saves = FromEnvironment("HOST_SAVES", 60);
  for (uint32_t save = 0; save < saves && !HasFailure(); ++save) EditAndSave();
  EXPECT_GT(refusals_, 0u);
  EXPECT_GT(failures_, 0u);
  EXPECT_GT(deeds_, 0u);
}

}  // namespace
