/*
 * Tests how scripts are compiled, attached to events, run, saved and loaded. Most scripts here
 * have the text "native NAME", for which the native engine runs the C++ function registered under
 * that name. Add registers a function and sets the source, Compile makes the scripts live, and
 * Raise triggers an event and compares its answer. The functions note their names in the shared
 * list ran, which Raise hands back and empties, so each check sees its own event. Later tests put
 * in another engine and a file, and the last two cover text conversions.
 */
#include "siblings/scripts.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/test_hooks.h"
#include "program/runtime/instance.h"
#include "siblings/common/module.h"
#include "siblings/tasks.h"
#include "siblings/test_hooks.h"
#include "tests/support/instance.h"
#include "tests/support/new_field.h"
#include "tests/support/settings.h"
#include "zqkrnl/file.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/kxdecimal.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"

namespace {

using namespace siblings;
using namespace std::string_literals;
using Names = std::vector<std::u16string>;

// Kept outside the fixture, because HostHandler and the script_error callback are plain functions
// that can't capture it.
Names ran;

void HostHandler(uint32_t, void*, void* argument, uint64_t* answer) {
  ran.push_back(u"host");
  // The host answers only if it gets an argument, and then replaces what a script has answered
  // before it.
  if (argument) *answer = reinterpret_cast<uint64_t>(argument);
}

class ScriptTest : public WithInstance {
 protected:
  ScriptTest() {
    PrgSetBatchModeV(kBatchNoInterface);
    SptSetNativeEngineF();
  }

  // Adds a script that notes that it has run.
  static void Add(
      const std::u16string& name, uint64_t answer = 0, std::function<void()> work = [] {}) {
    // The captures are copies, since the function is called long after Add has returned.
    SptRegisterNativeF(name.c_str(), [=](uint32_t, void*, void*, uint64_t& given) {
      ran.push_back(name);
      work();
      // Zero means that the script leaves the answer as it found it, and then the next wider
      // script gets its turn.
      if (answer) given = answer;
    });
    SptSetSourceF(ScriptKind::kScript, name.c_str(), (u"native " + name + u"\r").c_str());
  }
  static uint32_t Compile() {
    // Both compilations add to this one counter, so a bad script of each kind makes 2.
    uint32_t errors = 0;
    EXPECT_EQ(SptExCompileAllMetaSptF(0, &errors), kSuccess);
    EXPECT_EQ(SptExCompileAllSptF(0, 0, 0, &errors), kSuccess);
    return errors;
  }
  static Names Raise(uint32_t event, const void* subject, uint64_t expected = 0, uint64_t argument = 0) {
    EXPECT_EQ(PrgTriggerEventUl(event, subject, reinterpret_cast<void*>(argument)), expected);
    return std::exchange(ran, {});
  }
  static uint32_t CountScripts() {
    uint32_t count = 0;
    // The search starts from null and gives null after the last script.
    for (ScriptHandle script = nullptr; (script = SptFindNextSptH(script));) ++count;
    return count;
  }
};

TEST_F(ScriptTest, NamesSayWhichEventsAreEnabled) {
  // Just the first three name events: 1151, 1170 and 1244. The others have a number next to the
  // range 1125 to 1245 used in events.cpp, a letter too many, no dollar sign, or nothing behind
  // it. They still compile as ordinary scripts.
  for (auto name : {u"$fldAnsChg", u"$EVENT1170.CUST", u"$LINESRESET.CUST", u"$EVENT1124", u"$EVENT1246",
                    u"$EVENT1171X", u"FLDVALID", u"$FLDVALIDX", u"$"})
    Add(name);
  // The sources are set, but the search doesn't find scripts before they are compiled.
  EXPECT_EQ(SptFindNextSptH(nullptr), nullptr);
  EXPECT_EQ(Compile(), 0u);
  EXPECT_EQ(CountScripts(), 9u);
  for (uint32_t event = 1100; event < 1300; ++event)
    EXPECT_EQ(SptIsEventEnabledB(event), event == 1151 || event == 1170 || event == 1244) << event;

  // A script without a place counts as attached to whatever group is asked about.
  EXPECT_TRUE(SptIsSptAttachToGrpEventB(u"ANY", 1151));
  // Case and trailing blanks don't matter in a group's name, but the beginning of a name, as in
  // CUS, isn't enough.
  EXPECT_TRUE(SptIsSptAttachToGrpEventB(u"cust  ", 1170) && SptIsSptAttachToGrpEventB(u"CUST", 1244));
  EXPECT_FALSE(SptIsSptAttachToGrpEventB(u"CUS", 1170) || SptIsSptAttachToGrpEventB(u"CUS", 1244) ||
               SptIsSptAttachToGrpEventB(u"CUST", 1171));
}

TEST_F(ScriptTest, EventsGoFromTheNarrowestScriptToTheHost) {
  PrgRegisterEventHandlerP(HostHandler);
  Add(u"PLAIN");
  Compile();
  // Registering returns the handler that was there before. Getting HostHandler back shows that the
  // module hasn't put its own in front.
  EXPECT_EQ(PrgRegisterEventHandlerP(HostHandler), HostHandler) << "no event script, so no handler";

  for (auto name : {u"$FLDVALID", u"$FLDVALID.CUST", u"$FLDVALID.CUST.NAME", u"$GRPAFTERVALTODB.CUST"})
    Add(name);
  Add(u"$FLDVALID.CUST.CITY", 17);
  Compile();
  // Compiling a second time may not chain the module's handler twice, or the names below would
  // appear more than once.
  Compile();
  _FldEventInfoS of_name = {nullptr, AddField({.group = u"Cust", .name = u"Name"})};
  _FldEventInfoS of_city = {nullptr, AddField({.group = u"Cust", .name = u"CITY"})};
  EXPECT_EQ(Raise(1128, &of_name), (Names{u"$FLDVALID.CUST.NAME", u"$FLDVALID.CUST", u"$FLDVALID", u"host"}));
  // The answer 17 ends the search, so the scripts for the group and for no place don't run, but
  // the host still does.
  EXPECT_EQ(Raise(1128, &of_city, 17), (Names{u"$FLDVALID.CUST.CITY", u"host"}));
  // The script answers 17 again, and then the host puts its argument 5 in its place.
  EXPECT_EQ(Raise(1128, &of_city, 5, 5), (Names{u"$FLDVALID.CUST.CITY", u"host"}));
  EXPECT_EQ(Raise(1148, u"cust"), (Names{u"$GRPAFTERVALTODB.CUST", u"host"}));
  EXPECT_EQ(Raise(1148, u"ITEM"), Names{u"host"});

  // The switch outlasts compiling: the scripts are compiled again below, but the event stays off.
  SptDisableAllEventsV();
  Compile();
  EXPECT_FALSE(SptIsEventEnabledB(1128));
  EXPECT_EQ(Raise(1128, &of_city), Names{u"host"});

  // A second clean-up has to do nothing. The handler found afterwards is the host's, so the module
  // has withdrawn its own.
  SptMetaCleanUpTaskV(0);
  SptMetaCleanUpTaskV(0);
  EXPECT_EQ(PrgRegisterEventHandlerP(nullptr), HostHandler);
}

// The standard answer to the event after a join is the join's result, which comes as the argument.
TEST_F(ScriptTest, AnEventKeepsItsStandardAnswerUntilAScriptChangesIt) {
  _FldEventInfoS info = {nullptr, AddField({.group = u"CUST", .name = u"NAME"})};
  Add(u"$PROGINIT");
  Compile();
  // The module handles events because of $PROGINIT, but with no script for this one the 30 goes
  // through unchanged.
  EXPECT_EQ(Raise(1143, &info, 30, 30), Names{});
  Add(u"$FLDAFTERJOIN.CUST");
  Add(u"$FLDAFTERJOIN");
  Compile();
  EXPECT_EQ(Raise(1143, &info, 30, 30), (Names{u"$FLDAFTERJOIN.CUST", u"$FLDAFTERJOIN"}));
  // Replaces the function behind a script that is already compiled, without compiling again and in
  // another spelling. Its 0 differs from the standard 30 and so counts as an answer: the wider
  // script, which would leave its name in ran, doesn't run.
  SptRegisterNativeF(u"$FldAfterJoin.Cust", [](uint32_t, void*, void*, uint64_t& answer) { answer = 0; });
  EXPECT_EQ(Raise(1143, &info, 0, 30), Names{});
}

TEST_F(ScriptTest, AScriptMayDeleteScriptsOrEndTheModule) {
  // Deletes itself while it runs, and also the script that would be next, since its answer of 0
  // changes nothing and the search would go on.
  Add(u"$GRPAFTERVALTODB.A", 0, [] {
    SptDelSptF(u"$grpaftervaltodb.a");
    SptDelSptF(u"$GRPAFTERVALTODB");
  });
  Add(u"$GRPAFTERVALTODB");
  // Ends the module from inside the event. The answer 3 still has to reach the caller.
  Add(u"$PROGINIT", 3, [] { SptMetaCleanUpTaskV(0); });
  Compile();
  EXPECT_EQ(Raise(1148, u"A"), Names{u"$GRPAFTERVALTODB.A"});
  EXPECT_FALSE(SptIsEventEnabledB(1148));
  EXPECT_EQ(Raise(1152, nullptr, 3), Names{u"$PROGINIT"});
  EXPECT_FALSE(SptIsEventEnabledB(1152));
}

TEST_F(ScriptTest, WhatDoesNotCompileIsCountedAndTraced) {
  std::vector<TraceLine> lines;
  TraceCollectLines(&lines);
  TraceSetLevel(u"Script\\Compile", 1);
  Add(u"$PROGINIT");
  SptSetSourceF(ScriptKind::kMetaScript, u"Meta", u"native missing");
  SptSetSourceF(ScriptKind::kScript, u"Other", u"native");
  EXPECT_EQ(Compile(), 2u);
  ASSERT_EQ(lines.size(), 2u);
  // Meta comes first because Compile takes the metascripts before the others.
  EXPECT_EQ(lines[0].text, u"Script Meta was not compiled: no function is registered as missing\n");
  EXPECT_TRUE(SptIsEventEnabledB(1152));

  // Without an engine the compiled scripts are gone but their sources stay, so all three now fail
  // and the trace grows from 2 lines to 5.
  SptSetEngineF(nullptr);
  EXPECT_FALSE(SptIsEventEnabledB(1152));
  EXPECT_EQ(Compile(), 3u);
  EXPECT_EQ(lines.size(), 5u);
  // The collector points at a local variable, so it has to be taken away before the test returns.
  TraceCollectLines(nullptr);
}

// Reading goes on although a script has failed, and so does the end of the program.
TEST_F(ScriptTest, AScriptThatFailsIsToldAndRefusesWhatItCan) {
  // An exception with a text is told by that text, and one of an unknown type, such as a thrown
  // number, just as "exception".
  const std::pair<std::function<void()>, std::u16string> failures[] = {
      {[] { throw std::runtime_error("a mistake"); }, u"a mistake"},
      {[] { throw KXDecError(kDivisionByZero); }, u"Division by zero"},
      {[] { throw 1; }, u"exception"}};
  // Each row holds an event, the number passed as its subject, and the answer expected once the
  // script has failed.
  const std::tuple<uint32_t, uint64_t, uint64_t> answers[] = {{kEventAfterRowUpdate, 0, kProgrammerRefused},
                                                              {kEventBeforeAction, kActUpdateRecord, 0},
                                                              {kEventBeforeClose, 0, 0},
                                                              {kEventBeforeCardRead, 0, 0},
                                                              {kEventChangeCheck, 3, 3}};
  UseLanguage(2);
  // The message goes into ran like the names of scripts, so the check below also covers the order:
  // the script, its failure, then the host.
  CurrentProgram()->redirection.script_error = [](void*, const char16_t*, const char16_t*,
                                                  const char16_t* message, int32_t,
                                                  int32_t) { ran.push_back(message); };
  PrgRegisterEventHandlerP(HostHandler);
  for (const auto& [fail, reason] : failures) {
    for (const auto& [event, object, answer] : answers) {
      const std::u16string name = u"$EVENT" + platform::Utf16(std::to_string(event));
      Add(name, 0, fail);
      Compile();
      EXPECT_EQ(Raise(event, EventNumber(object), answer), (Names{name, name + u": " + reason, u"host"}));
    }
  }
}

TEST_F(ScriptTest, AFailureThatRepeatsForEachRowIsToldOnce) {
  uint32_t told = 0;
  // The callback can't capture anything, so it reaches the counter through the context.
  CurrentProgram()->redirection.context = &told;
  CurrentProgram()->redirection.script_error = [](void* context, const char16_t*, const char16_t*,
                                                  const char16_t*, int32_t, int32_t) {
    // Counting comes before the event is raised again. The failure has to be marked as told before
    // this callback is called, or the two would call each other without end.
    ++*static_cast<uint32_t*>(context);
    // The box lets the window below it be drawn, which raises the event again.
    PrgTriggerEventUl(kEventGrpAfterDbToValue, u"CUST", nullptr);
  };
  Add(u"$GRPAFTERDBTOVAL", 0, [] { throw std::runtime_error("a mistake"); });
  Compile();
  for (int row = 0; row < 100; ++row) Raise(kEventGrpAfterDbToValue, u"CUST");
  EXPECT_EQ(told, 1u);
}

TEST_F(ScriptTest, ForgetsByKindAndWhatCameFromTheSystem) {
  Add(u"A");
  SptSetSourceF(ScriptKind::kMetaScript, u"A", u"native A");
  SptSetSourceF(ScriptKind::kScript, u"$VARINIT", u"native A", true);
  Compile();
  // Only the metascript A goes, although a script has the same name, and deleting it once more
  // still succeeds. That leaves two of three.
  EXPECT_EQ(SptDelMetaSptF(u"a"), kSuccess);
  EXPECT_EQ(SptDelMetaSptF(u"A"), kSuccess);
  EXPECT_EQ(CountScripts(), 2u);
  // Removes the script whose source was set with the last argument true, and with it the event
  // 1215 that $VARINIT stood for.
  SptCleanSystemPrototypeV();
  EXPECT_EQ(CountScripts(), 1u);
  EXPECT_FALSE(SptIsEventEnabledB(1215));
}

TEST_F(ScriptTest, HandsOutOnlyEventChannelsThatAreOn) {
  EXPECT_EQ(SptGetEventTraceH(1151), nullptr);
  TraceSetLevel(u"Event\\1151", 1);
  EXPECT_NE(SptGetEventTraceH(1151), nullptr);
  EXPECT_EQ(SptGetEventTraceH(1152), nullptr);
  // A number that belongs to no event gives null instead of a channel.
  EXPECT_EQ(SptGetEventTraceH(0), nullptr);
}

// An engine for scripts whose text begins with the number of the event that they handle. They are saved as
// that text.
class NumberEngine : public ScriptEngine {
 public:
  std::u16string_view Name() const override { return u"numbers"; }
  bool Compile(std::u16string_view, std::u16string_view text, CompiledScript& compiled,
               std::u16string&) override {
    // The saved form is the text itself, so compiling can share the work of Load.
    std::string bytes = platform::Utf8(text);
    return Load({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, compiled);
  }
  void Run(void* object, uint32_t, void*, void*, uint64_t& answer) override {
    // The length of the text serves as the answer, which shows both that the script ran and that
    // its text came through whole.
    answer = TextOf(object).size();
  }
  bool Save(void* object, std::vector<uint8_t>& bytes) override {
    bytes.assign(TextOf(object).begin(), TextOf(object).end());
    return true;
  }
  bool Load(std::span<const uint8_t> bytes, CompiledScript& compiled) override {
    auto text = std::make_shared<std::string>(bytes.begin(), bytes.end());
    // The shared pointer keeps the text alive as the script's object. The number ends at the first
    // character that isn't a digit, so blanks may follow it.
    compiled = {text, {static_cast<uint32_t>(std::atoi(text->c_str()))}};
    return true;
  }

 private:
  // The cast holds because the objects come from this engine's own Load, which makes them strings.
  static const std::string& TextOf(void* object) { return *static_cast<std::string*>(object); }
};

TEST_F(ScriptTest, AHostsEngineIsToldTheFlagsAndEndsWithTheModule) {
  auto engine = std::make_shared<NumberEngine>();
  EXPECT_EQ(SptSetEngineF(engine), kSuccess);
  SptSetSourceF(ScriptKind::kScript, u"A", u"1152");
  Compile();
  // Setting the same engine again keeps what it has compiled: the event below is answered with 4,
  // the length of "1152", without compiling anew.
  EXPECT_EQ(SptSetEngineF(engine), kSuccess);
  Raise(1152, nullptr, 4);
  EXPECT_EQ(SptRegisterNativeF(u"A", nullptr), kBadParameter);

  EXPECT_FALSE(SptIsExternDllErrorIgnoredB() || SptIsBreakPointSetB() || VarGetErrCodeU());
  SptIgnoreExternDllErrorV();
  SptSetBreakPointV();
  VarSetErrCodeV(kNotFound);
  EXPECT_TRUE(SptIsExternDllErrorIgnoredB() && SptIsBreakPointSetB() && VarGetErrCodeU() == kNotFound);
  SptResetBreakPointV();
  EXPECT_FALSE(SptIsBreakPointSetB());

  SptMetaCleanUpTaskV(0);
  // The count of 1 is the test's own pointer, so the module has let go of the engine. After that
  // it takes no new one.
  EXPECT_EQ(engine.use_count(), 1);
  EXPECT_EQ(SptSetEngineF(engine), kBadHandle);
}

class ScriptFileTest : public ScriptTest {
 protected:
  // Drive D leads to the temporary directory, so path_ and the streams opened with TempDir() reach
  // the same file.
  ScriptFileTest() { platform::SetDrive(u'D', testing::TempDir()); }
  ~ScriptFileTest() override { platform::DeleteFileW(path_.c_str()); }

  void Save(uint8_t compression = 0) {
    _BufFileS* file = FileOpenFileExH(path_.c_str(), kFileCreate | compression, nullptr);
    EXPECT_EQ(SptSaveCompiledObjF(file), kSuccess);
    // The mark behind the section lets Load check that reading stops exactly at its end.
    FileWriteNByteF(file, "!", 1);
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
  }
  ResultCode Load(uint8_t compression = 0) {
    _BufFileS* file = FileOpenFileExH(path_.c_str(), kFileRead | compression, nullptr);
    ResultCode result = SptLoadCompiledObjF(file);
    char behind = 0;
    EXPECT_TRUE(result || (FileReadNByteF(file, &behind, 1) == kSuccess && behind == '!'));
    FileCloseFileF(file);
    return result;
  }
  // Taking the engine away drops the compiled scripts but keeps the sources, which a later Load is
  // compared with.
  static void Forget() {
    SptSetEngineF(nullptr);
    SptSetNativeEngineF();
  }

  // The process number keeps test programs that run at the same time from sharing a file. The path
  // below is built from this name, so the name has to be declared first.
  const std::string name_ = "zq-scripts-" + std::to_string(getpid());
  const std::u16string path_ = u"D:\\" + platform::Utf16(name_);
};

TEST_F(ScriptFileTest, LoadingTakesThePlaceOfCompiling) {
  SptSetEngineF(std::make_shared<NumberEngine>());
  // Four digits and 150000 blanks give the answer 150004 below, if nothing is lost on the way
  // through the compressed file.
  SptSetSourceF(ScriptKind::kMetaScript, u"Long", (u"1153" + std::u16string(150000, u' ')).c_str());
  SptSetSourceF(ScriptKind::kScript, u"$PROGINIT", u"1152");
  Compile();
  Save(kFileCompressed);
  Forget();
  EXPECT_EQ(Load(kFileCompressed), kBadVersion) << "another engine";
  SptSetEngineF(std::make_shared<NumberEngine>());
  EXPECT_EQ(Load(kFileCompressed), kSuccess);
  Raise(1153, nullptr, 150004);
  Raise(1152, nullptr, 4);
}

TEST_F(ScriptFileTest, ASectionForOtherScriptsIsRefused) {
  Add(u"$PROGINIT");
  Add(u"$VARINIT");
  Compile();
  Save();
  Forget();
  // The name is the same as in the file but the text isn't, so the compiled form no longer belongs
  // to it.
  SptSetSourceF(ScriptKind::kScript, u"$VARINIT", u"native $PROGINIT");
  EXPECT_EQ(Load(), kBadVersion) << "changed";
  // A null source removes the script, and now the file holds one that the program lacks.
  SptSetSourceF(ScriptKind::kScript, u"$VARINIT", nullptr);
  EXPECT_EQ(Load(), kBadVersion) << "gone";
  Add(u"$VARINIT");
  Add(u"NEW");
  EXPECT_EQ(Load(), kBadVersion) << "not in the file";
  // The scripts that did match may not be loaded either.
  EXPECT_EQ(CountScripts(), 0u);
  SptSetSourceF(ScriptKind::kScript, u"NEW", nullptr);
  EXPECT_EQ(Load(), kSuccess);
  EXPECT_EQ(Raise(1215, nullptr), Names{u"$VARINIT"});
}

TEST_F(ScriptFileTest, DamageAnywhereLoadsNothing) {
  Add(u"$PROGINIT");
  Add(u"$VARINIT");
  Compile();
  Save();
  Forget();
  std::ifstream saved(testing::TempDir() + name_, std::ios::binary);
  const std::string whole(std::istreambuf_iterator<char>(saved), {});
  // The last byte is the mark, which isn't part of the section. Stopping before it matters for the
  // cuts too, as a file without just the mark would still load.
  for (size_t at = 0; at + 1 < whole.size(); ++at) {
    std::string flipped = whole;
    // Turning over two bits changes the byte whatever its value.
    flipped[at] ^= 0xC0;
    for (const std::string& damaged : {whole.substr(0, at), flipped}) {
      // The stream is a temporary object, so the file is closed at the end of this statement and
      // complete when Load opens it.
      std::ofstream(testing::TempDir() + name_, std::ios::binary) << damaged;
      ASSERT_EQ(Load(), kBadVersion) << at;
      ASSERT_EQ(CountScripts(), 0u);
    }
  }
}

TEST(ScriptTexts, OleStringsAreCutToTheirRoom) {
  // Laid out like an OLE string, with the length in bytes right in front of the text. Six bytes
  // are three characters, so the d doesn't belong to it.
  struct {
    uint32_t bytes = 6;
    char16_t text[5] = u"abcd";
  } string;
  // The room includes the final zero: 3 leaves space for "ab", 1 for the zero alone, and with 0
  // the output isn't touched.
  for (auto [room, expected] : {std::pair{8u, u"abc"}, {3u, u"ab"}, {1u, u""}, {0u, u"?"}}) {
    char16_t output[8] = u"?";
    EXPECT_EQ(VarCnvBStrToStrBufF(string.text, output, room), kSuccess);
    EXPECT_EQ(output, std::u16string(expected));
  }
  char16_t text[22] = u"?";
  VarCnvBStrToStrBufF(nullptr, text, 2);
  EXPECT_EQ(text[0], 0);
  uint64_t handle = 0x0000000100000002;
  // Four bytes are read, the low half of the number on a little-endian machine, so the upper part
  // is written as 0 and not as the 1 stored behind it.
  VarCnvHndToTxtV(&handle, 4, text);
  EXPECT_EQ(text, u"0x00000000:0x00000002"s);
}

TEST(ScriptTexts, ClassIdsHaveOneWrittenForm) {
  const std::u16string bare = u"f123abcd-0e0f-8000-ff01-0203a4b5c6d7";
  ClassId id = {};
  char16_t text[50];
  for (const std::u16string& good : {bare, u'{' + bare + u'}'}) {
    ASSERT_EQ(VarCnvStrToGuidF(good.c_str(), &id), kSuccess);
    // The last eight bytes stand in the order in which they are written, across the hyphen: FF and
    // 01 before it, then 02 to D7.
    EXPECT_EQ(id, (ClassId{0xF123ABCD, 0x0E0F, 0x8000, {0xFF, 1, 2, 3, 0xA4, 0xB5, 0xC6, 0xD7}}));
    EXPECT_EQ(VarCnvGuidToStrBufF(&id, text, 49, 1), kSuccess);
    EXPECT_EQ(text, u"{F123ABCD-0E0F-8000-FF01-0203A4B5C6D7}"s);
  }
  EXPECT_EQ(VarCnvGuidToStrBufF(&id, text, 37, 0), kDestinationFull);
  // In turn: empty, a lone brace, a brace that isn't closed, a digit too many, a letter that isn't
  // hexadecimal, and a digit in place of a hyphen.
  for (const std::u16string& bad : {u""s, u"{"s, u'{' + bare, bare + u'0', u'g' + bare.substr(1),
                                    u"f123abcd00e0f-8000-ff01-0203a4b5c6d7"s})
    EXPECT_EQ(VarCnvStrToGuidF(bad.c_str(), &id), kBadParameter) << platform::Utf8(bad);
}

}  // namespace
