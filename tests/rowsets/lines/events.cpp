// Line events and view sinks.
#include "siblings/scripts.h"
#include "siblings/test_hooks.h"
#include "tests/rowsets/with_lines.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/spt.h"

namespace {

class LineEvents : public WithLines {
 protected:
  void Watch(_GrpInstS* instance) {
    GinstRegisterViewSinkF(instance, reinterpret_cast<uint64_t>(this),
                           [](uint64_t key, _GrpInstS*, uint32_t notice, int64_t, int64_t) -> uint32_t {
                             auto& self = *reinterpret_cast<LineEvents*>(key);
                             self.NoteEvent("s" + std::to_string(notice));
                             return notice == self.refused_ ? 5 : 0;
                           });
  }
  uint32_t refused_ = 0;
};

TEST_F(LineEvents, FrozenOnesBecomeOne) {
  notes_changes_ = true;
  const std::pair<std::function<void(_GrpInstS*)>, const char*> cases[] = {
      {[](_GrpInstS* l) {
         GinstSelLineF(l, 3);
         GinstSelLineF(l, 1);
       },
       ""},
      {[](_GrpInstS* l) {
         GinstSelLineF(l, 3);
         GinstSelLineF(l, 2);
       },
       "1240:2"},
      {[&](_GrpInstS*) {
         Set(name_, u"A");
         Set(due_, u"");
       },
       "1241:1"},
      {[&](_GrpInstS* l) {
         Set(name_, u"A");
         GinstSelLineF(l, 2);
       },
       "1244:0 1240:2"},
      {[&](_GrpInstS* l) {
         GinstAppendEmptyLineF(l, 0);
         Set(name_, u"A");
       },
       "1243:4 1240:4"},
  };
  for (const auto& [edit, events] : cases) {
    _GrpInstS* list = NewList({u"Ann", u"Bob", u"Cy"}, kGinstDbBound);
    EXPECT_EQ(GinstFreezeLineEventI(list, kFreezeBoth), 1);
    edit(list);
    EXPECT_EQ(TakeEvents(), "");
    EXPECT_EQ(GinstUnfreezeLineEventI(list, kFreezeBoth, true), 0);
    EXPECT_EQ(TakeEvents(), events);
    EXPECT_EQ(GinstUnfreezeLineEventI(list, kFreezeOwn, true), -2);
  }
}

TEST_F(LineEvents, SinksAreToldInOrderAndMayRefuse) {
  const struct {
    ResultCode (*edit)(_GrpInstS*);
    uint32_t before;
    const char *refused, *done;
  } cases[] = {
      {[](_GrpInstS* l) { return GinstExSelLineF(l, 2, kSelectAndValidate, 0); }, 5, "s5 1240:1",
       "s5 s3 s4 s6 1240:2"},
      {[](_GrpInstS* l) { return GinstInsEmptyLineF(l, 2); }, 9, "s9", "s9 1177:1 1172:1 s10 1243:1 1240:1"},
      {[](_GrpInstS* l) { return GinstAppendEmptyLineF(l, 2); }, 11, "s11",
       "s11 1177:4 1172:4 s12 1243:4 1240:4"},
      {[](_GrpInstS* l) { return GinstDuplicateLineF(l, false); }, 13, "s13",
       "s13 1177:1 1172:1 s14 1243:1 1240:1"},
      {GinstDelLineF, 7, "s7 s8", "s7 1171:1 1242:1 1240:1 1176:1 s8"},
      {[](_GrpInstS* l) { return GinstDelAllLineF(l, kDropLines); }, 1, "s1", "s1 s16 1244:0 1240:0"},
  };
  for (const auto& c : cases) {
    _GrpInstS* list = NewList();
    Watch(list);
    refused_ = c.before;
    EXPECT_EQ(c.edit(list), 5u);
    EXPECT_EQ(TakeEvents(), c.refused);
    EXPECT_EQ(Lines(list), "1 Ann, 2 Bob, 3 Cy");
    refused_ = 0;
    EXPECT_EQ(c.edit(list), kSuccess);
    EXPECT_EQ(TakeEvents(), c.done);
    GinstDelGInstF(list, false);
    EXPECT_EQ(TakeEvents(), "s15");
  }
}

TEST_F(LineEvents, AnInvalidLineIsNotLeft) {
  SetAttributes(*name_, kAttrRequired);
  _GrpInstS* list = NewList();
  Watch(list);
  Set(name_, u"");
  EXPECT_EQ(GinstExSelLineF(list, 2, kSelectAndValidate, 0), kInvalidValue);
  EXPECT_EQ(TakeEvents(), "s5 s2 1240:1");
  EXPECT_FALSE(boxes_.Take().empty());
  _FldS* field;
  ResultCode code;
  EXPECT_EQ(GinstValidActiveLineF(list, true, true, &field, &code), kSuccess);
  EXPECT_TRUE(field == name_ && code == kInvalidValue);
  on_event_ = [](uint32_t event, void*, void*) { return event == kEventBeforeValidLine ? 7 : 0; };
  GinstValidActiveLineF(list, true, true, &field, &code);
  EXPECT_TRUE(!field && code == 7);
  boxes_.Take();
}

TEST_F(LineEvents, TheTraceTellsWhatHandlersGet) {
  _GrpInstS* list = NewList();
  siblings::TraceSetLevel(u"GroupInstance\\LineEvent", 1);
  Set(name_, u"Al");
  GinstDelLineF(list);
  siblings::TraceSetLevel(u"GroupInstance\\LineEvent", 0);
  std::vector<std::string> lines;
  for (const siblings::TraceLine& line : trace_) lines.push_back(platform::Utf8(line.text));
  using testing::HasSubstr;
  EXPECT_THAT(lines, testing::ElementsAre(
                         HasSubstr("(CUST) LineChanged. Line=1 Field=NAME"),
                         testing::AllOf(HasSubstr("LineDeleted. Line=1 Bmk="), HasSubstr("Removed=1")),
                         HasSubstr("LineSelected. Line=1")));
}

TEST_F(LineEvents, AScriptOfAGroupGetsOnlyItsLines) {
  std::string ran;
  SptSetNativeEngineF();
  for (const char16_t* name : {u"$LINESELECTED.CUST", u"$LINESELECTED.OTHER", u"$LINECHANGED.CUST.DUE"}) {
    SptRegisterNativeF(name,
                       [&ran, name](uint32_t, void*, void*, uint64_t&) { ran += platform::Utf8(name); });
    siblings::SptSetSourceF(siblings::ScriptKind::kScript, name, (u"native " + std::u16string(name)).c_str());
  }
  _GrpInstS* list = NewList();
  uint32_t errors = 0;
  siblings::SptExCompileAllSptF(0, 0, 0, &errors);
  GinstSelLineF(list, 2);
  Set(name_, u"Bo");
  Set(due_, u"2019/12/25");
  EXPECT_EQ(ran, "$LINESELECTED.CUST$LINECHANGED.CUST.DUE");
}

}  // namespace
