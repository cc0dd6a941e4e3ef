/*
 * Tests the reports of internal errors and what they rest on: the names and ids of source modules,
 * the assertions and the checks of a caller's memory. A report takes a place, looks up the
 * module's name by the upper half and prints the lower half as the code. The user's answer or a
 * setting then decides whether the program goes on, asks for a debugger or ends. Ending is
 * replaced by an exception, so that tests can observe it. Registered modules are state of the
 * whole process, so the test that adds some cleans up before and after.
 */
#include "program/runtime/instance.h"
#include "zqkrnl/safe.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/errors/internal_error.h"
#include "platform/failure_plan.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/tasks.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Thrown instead of ending the process and carries the exit code out to the test.
struct ProcessEnded {
  int32_t exit_code;
};

class InternalErrors : public testing::Test {
 protected:
  InternalErrors() {
    platform::SetTerminateHook([](int32_t exit_code) { throw ProcessEnded{exit_code}; });
  }
  // Tests of other fixtures must not meet a hook that throws.
  ~InternalErrors() override { platform::SetTerminateHook(nullptr); }
  ShownBoxes boxes_;
};

constexpr uint32_t kPlace = Place(Module::MISMAIN, 1);

TEST_F(InternalErrors, NameModuleNumberDetailAndProcess) {
  // The detail [12] in the text is the value of kBadParameter, and the code is the 1 from kPlace.
  EXPECT_EQ(SafeDispIntErrV(kBadParameter, kPlace), 0);
  std::vector<ShownBox> boxes = boxes_.Take();
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_THAT(boxes[0].text,
              AllOf(StartsWith("Internal error.\nModule = MISMAIN.\nCode = "
                               "1\nInfo = [12]\nPID = " +
                               std::to_string(platform::GetCurrentProcessId()) + "\nProcess = "),
                    HasSubstr("\\test_foundation")));
  EXPECT_EQ(boxes[0].style, 0x232u);
  EXPECT_EQ(boxes[0].title, "") << "no data instance, no program name";
}

TEST_F(InternalErrors, SpeakTheUserLanguage) {
  struct {
    uint32_t language;
    // Language 3 has a text of its own, recognizable by its odd capitals, while 9 uses the English
    // one. The null format leaves the detail empty.
    const char* start;
  } cases[] = {{1, "Erreur interne.\nModule = MISMAIN.\nCode = 1\nInfo = []"},
               {2, "Internal error.\nModule = MISMAIN.\nCode = 1\nInfo = []"},
               {3, "Internal error.\nModule = MISMAIN.\nCoDe = 1\nInFo = []"},
               {9, "Internal error.\nModule = MISMAIN.\nCode = 1\nInfo = []"}};
  for (auto& c : cases) {
    UseLanguage(c.language);
    SafeDispVAIntErrV(nullptr, kPlace);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(c.start)));
  }
}

TEST_F(InternalErrors, CutTheFormatOfTheDetailButNotItsArguments) {
  // The whole template may have 128 characters, of which its start takes 51.
  std::string text(200, 'x');
  // After 51 of 128 characters, 77 are left for the format: "%s " takes 3 and 74 of the 100 y
  // remain. The argument is put in afterwards and keeps all its 200 characters.
  SafeDispVAIntErrV((u"%s " + std::u16string(100, u'y') + u"   ").c_str(), kPlace,
                    std::u16string(200, u'x').c_str());
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("[" + text + " " + std::string(74, 'y') + "]\nPID")));
}

TEST_F(InternalErrors, AskForADebuggerOnRetryOnly) {
  boxes_.Answer({kAnswerRetry, kAnswerIgnore, kAnswerRetry});
  EXPECT_EQ(SafeDispIntErrV(1, kPlace), 1);
  EXPECT_EQ(SafeDispIntErrV(1, kPlace), 0);
  uint32_t breaks = platform::DebugBreakCount();
  // The third answer, Retry, causes the one break that is counted. No answer is prepared for the
  // second call, which must go on without a break.
  ReportAndBreak(1, kPlace);
  ReportAndBreak(1, kPlace);
  EXPECT_EQ(platform::DebugBreakCount(), breaks + 1);
}

TEST_F(InternalErrors, EndTheProcessWhenTheUserOrTheSettingsSaySo) {
  boxes_.Answer({kAnswerAbort});
  EXPECT_THROW(SafeDispIntErrV(1, kPlace), ProcessEnded);

  DataInstance instance;
  // With 1 the report returns as if ignored, with 2 it ends the process. The box then has no
  // choice of buttons, which the last check sees as style 0x30 instead of 0x232.
  UseSetting(u"WEXHOLM", u"InternalErrorButton", u"1");
  EXPECT_EQ(SafeDispIntErrV(1, kPlace), 0);
  UseSetting(u"WEXHOLM", u"InternalErrorButton", u"2");
  EXPECT_THROW(SafeDispIntErrV(1, kPlace), ProcessEnded);
  std::vector<ShownBox> boxes = boxes_.Take();
  EXPECT_EQ(boxes.back().style, 0x30u);
}

TEST_F(InternalErrors, EndInAFewBoxesWhenTheReportItselfFails) {
  DataInstance instance;
  static int boxes_shown;
  boxes_shown = 0;
  // Showing the report causes another report, which would go on without end. The nesting has to
  // stop by itself after at most five boxes.
  CurrentProgram()->redirection.message_box = [](void*, WindowHandle, const char16_t*, const char16_t*,
                                                 uint32_t) -> int32_t {
    ++boxes_shown;
    SafeDispIntErrV(1, kPlace);
    return kAnswerIgnore;
  };
  SafeDispIntErrV(1, kPlace);
  EXPECT_GE(boxes_shown, 1);
  EXPECT_LE(boxes_shown, 5);
}

TEST_F(InternalErrors, AreReportedByAssertionsOnlyWhenTheyFail) {
  // These are the limits that still pass: a result already shown to the user, a text exactly as
  // long as its size, and -1 with a bound of 0.
  EXPECT_EQ(SafeAssertNotExitV(kSuccess, kPlace), 0);
  EXPECT_EQ(SafeAssertNotExitV(kAlreadyShown, kPlace), 0);
  EXPECT_EQ(SafeAssertStrSizeV(u"12345", 5, kPlace), 0);
  EXPECT_EQ(SafeAssertBoundV(-1, 0, kPlace), 0);
  EXPECT_THAT(boxes_.Take(), IsEmpty());

  SafeAssertNotExitV(kNotFound, kPlace);
  SafeAssertStrSizeV(u"123456", 5, kPlace);
  // An index equal to its bound is already outside, and this assertion ends the process. The text
  // that is too long gives two boxes, so three failures make four texts.
  EXPECT_THROW(SafeAssertBoundV(7, 7, kPlace), ProcessEnded);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("[30]"), HasSubstr("[6 > 5]"),
                                              "A memory block of size 5 contains a string of "
                                              "length 6.\nString = '123456'",
                                              HasSubstr("[7 >= 7]")));
}

TEST_F(InternalErrors, OfComObjectsExplainTheResult) {
  // As a signed number 0x80004005 is -2147467259, which is how the report prints it.
  SafeDispCOMIntErrV(static_cast<int32_t>(0x80004005), kPlace);
  char16_t text[384];
  EXPECT_EQ(SafeGetCOMErrStrPsz(static_cast<int32_t>(0x80004005), text, 384), text);
  EXPECT_NE(text[0], 0);
  EXPECT_THAT(boxes_.TakeTexts(),
              ElementsAre("Internal error.\nModule = MISMAIN.\nCode = 1\nCOM = -2147467259\n" +
                          platform::Utf8(text)));
  char16_t shorter[5] = u"####";
  // The size includes the terminator, so 4 leaves room for three characters of the explanation.
  SafeGetCOMErrStrPsz(static_cast<int32_t>(0x80004005), shorter, 4);
  EXPECT_EQ(std::u16string(shorter), std::u16string(text, 3));
  EXPECT_EQ(SafeGetCOMErrStrPsz(0x1234567, nullptr, 0), nullptr);
}

TEST_F(InternalErrors, EmergencyExitTakesTheCodeOfTheProgram) {
  for (uint32_t flag : {0, 3, 64}) {
    // The call must not return for any of these flags. Reaching the line after it is a failure.
    try {
      SafeEmergencyExitV(flag);
      ADD_FAILURE() << "went on";
    } catch (const ProcessEnded& end) {
      EXPECT_EQ(end.exit_code, 99) << "the code without a data instance";
    }
  }
}

TEST(SourceModules, HaveNamesAndNumbers) {
  struct {
    uint16_t id;
    const char16_t* name;
  } cases[] = {{0, u"PROGRAM"}, {53, u"MISMAIN"}, {60, u"VLTBLOB"}, {118, u"VarUtil"}, {119, u"UNKNOWN"}};
  // The built-in ids end at 118. Id 0 is a real name here but also the result of a search that
  // finds nothing.
  for (auto& c : cases) EXPECT_EQ(std::u16string(SafeGetModNamePsz(c.id)), c.name);
  EXPECT_EQ(SafeFindModIdUn(u"mismain"), 53);
  EXPECT_EQ(SafeFindModIdUn(u"nobody"), 0);
}

TEST(SourceModules, OfOtherLibrariesAreRegisteredOnce) {
  SafeCleanUpV();
  const char16_t* first[] = {u"ALPHA", u"BETA%s", u"GAMMA"};
  const char16_t* second[] = {u"DELTA"};
  const char16_t* again[] = {u"beta%S", u"OTHER"};
  // Ids are given out in a row from 120: ALPHA 120, BETA%s 121, GAMMA 122, DELTA 123. The later
  // array has a name known already, compared without regard to case, so it gets 120 back and its
  // other name, OTHER, is not added.
  EXPECT_EQ(SafeRegisterModuleUn(3, first), 120);
  EXPECT_EQ(SafeRegisterModuleUn(1, second), 123);
  EXPECT_EQ(SafeRegisterModuleUn(3, first), 120);
  EXPECT_EQ(SafeRegisterModuleUn(2, again), 120) << "the first id of the library that has the name";
  EXPECT_EQ(SafeRegisterModuleUn(0, first), 0);
  EXPECT_EQ(SafeFindModIdUn(u"gamma"), 122);
  EXPECT_EQ(SafeFindModIdUn(u"OTHER"), 0);
  {
    ShownBoxes boxes;
    // Id 121 is the name with "%s" in it, which must be printed as written.
    SafeDispIntErrV(7, 121 << 16 | 5);
    EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("Module = BETA%s.\nCode = 5\nInfo = [7]")));
  }
  SafeCleanUpV();
  EXPECT_EQ(std::u16string(SafeGetModNamePsz(121)), u"UNKNOWN");
  // After the cleanup numbering starts at 120 again, so ids from before must not be used any more.
  EXPECT_EQ(SafeRegisterModuleUn(1, second), 120);
  SafeCleanUpV();
}

TEST(SourceModules, AreNotRegisteredWithoutMemory) {
  ShownBoxes boxes;
  const char16_t* names[] = {u"ALPHA"};
  // One failing request is enough: the user is told, the result is 0 and the name stays unknown.
  platform::PlanFailure({platform::Operation::kMalloc, u"", 0, 1});
  EXPECT_EQ(SafeRegisterModuleUn(1, names), 0);
  platform::ClearFailurePlan();
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre("Out of memory"));
  EXPECT_EQ(SafeFindModIdUn(u"ALPHA"), 0);
}

TEST(CallersMemory, IsCheckedBeforeItIsUsed) {
  uint64_t local = 0;
  // Neither address is null, so a mere null check would let them through. The second is the very
  // last address, where not even one character fits.
  auto wild = reinterpret_cast<char16_t*>(0x10);
  auto last = reinterpret_cast<char16_t*>(~uintptr_t{0});
  EXPECT_EQ(SafeChkBufF(&local, sizeof(local)), kSuccess);
  EXPECT_EQ(SafeChkBufF(nullptr, 0), kBadParameter);
  EXPECT_EQ(SafeChkBufF(wild, 8), kBadParameter);
  EXPECT_EQ(SafeChkStrF(u"text"), kSuccess);
  EXPECT_EQ(SafeChkStrF(nullptr), kBadParameter);
  EXPECT_EQ(SafeChkStrF(wild), kBadParameter);
  EXPECT_EQ(SafeChkStrF(last), kBadParameter);
}

}  // namespace
