/*
 * Tests how a message is found, worded, formatted and finally shown or answered. Texts come from
 * the string table of a module, by number and language, or from atoms and the program itself, by
 * name. ShownBoxes catches the boxes as title, text and style, and Take also empties its list, so
 * each check sees what came since the last one. In the second half, registered callbacks get each
 * box first: a callback that returns 0 keeps the box from being shown, and the answer it left is
 * used. MessageBoxes removes such callbacks after each test, and Questions adds the main window
 * without which nobody is asked.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdarg>
#include <functional>
#include <random>
#include <thread>

#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "platform/clock.h"
#include "platform/failure_plan.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "program/runtime/instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/instance.h"
#include "tests/support/modules.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/safe.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Returns a module with a string table of its own.
ModuleHandle OtherModule() {
  // A row is found under the message number plus 10000 for each language slot: message 1 is row 1
  // in French and row 10001 in English. The first letter is a class and not part of the shown
  // text: D and A select a title, T marks texts meant for buffers only. Messages 2, 3 and 4
  // deliberately exist in one slot each.
  static constexpr platform::StringResource kRows[] = {
      {1, u"DBonjour %s"},
      {5, u"A!Thecard! est fermé!e! sans !cardgroup!."},
      {7, u"Question %d ?"},
      {10001, u"DHello %s"},
      {10002, u"TText %d"},
      {10003, u"A!Card! !group! !groupinstance!!e!."},
      {10005, u"A!Thecard! has no !cardgroup!."},
      {10007, u"Question %d?"},
      {20004, u"BOnly here"},
  };
  // Initialized once, so the library is registered a single time however many tests ask for it.
  static ModuleHandle module = [] {
    ModuleHandle made = platform::RegisterLibrary({u"C:\\BIN\\OTHER.DLL", {}, {}});
    platform::RegisterStrings(made, kRows);
    return made;
  }();
  return module;
}

// Turns its own arguments into the list that ErrDispPrgErrParamV wants. The size does not count
// the terminator, so the buffer needs size + 1 characters.
ResultCode FormatIntoBuffer(ModuleHandle module, uint32_t number, char16_t* output, uint32_t size, ...) {
  va_list list;
  va_start(list, size);
  int32_t result = ErrDispPrgErrParamV(module, number, 0, output, size, list);
  va_end(list);
  return static_cast<ResultCode>(result);
}

class Messages : public WithInstance {
 protected:
  // This name is the title of boxes whose message has no class with a title of its own.
  Messages() { PrgSetPrgNameV(u"Shop"); }
  ShownBoxes boxes_;
};

TEST_F(Messages, ShowTheUserLanguageUnderTheTitleOfTheirClass) {
  // Trailing spaces of the name are dropped before it is put into the text. Further down "%s" is
  // passed as an argument and must appear as it is, which shows that arguments are not formatted
  // again.
  ErrDispVAErrWithResV(14, u"$HELLO   ");
  ErrDispVAErrWithInstResV(OtherModule(), 1, kIconStop, u"you");
  UseLanguage(1);
  ErrDispVAErrWithResV(66, u"%s");
  ErrDispVAErrWithInstResV(OtherModule(), 1, kIconStop, u"toi");
  EXPECT_THAT(boxes_.Take(),
              ElementsAre(ShownBox{"Application definition error in the dictionnary.",
                                   "The error message $HELLO is not defined in the dictionary.", 48},
                          ShownBox{"Application definition error in the dictionnary.", "Hello you", 16},
                          ShownBox{"Erreur dans la programmation.",
                                   "Nombre d'arguments incorrect pour la fonction "
                                   "GenVPrintIntF. Message = %s",
                                   48},
                          ShownBox{"Erreur dans la définition de l'application dans le "
                                   "dictionnaire.",
                                   "Bonjour toi", 16}));
}

TEST_F(Messages, AreLookedForInTheNextSlotWhenTheFirstHasNone) {
  // Message 4 exists only as row 20004, so each of these languages has to end up there.
  for (uint32_t language : {1, 2, 3, 7}) {
    UseLanguage(language);
    ErrDispVAErrWithInstResV(OtherModule(), 4, 0);
  }
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("Only here", "Only here", "Only here", "Only here"));
}

TEST_F(Messages, ReportTheNumberOfAMissingOne) {
  // One answer is prepared for the first report: Retry makes the call return 1. The second report,
  // made while filling the buffer, yields 0.
  boxes_.Answer({kAnswerRetry});
  EXPECT_EQ(ErrDispVAErrWithInstResV(OtherModule(), 99, 0), 1) << "the user asked for a debugger break";
  char16_t buffer[11] = u"old";
  EXPECT_EQ(FormatIntoBuffer(OtherModule(), 99, buffer, 10), 0u);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Module = ERRDISP.\nCode = 0\nInfo = [Code=99]"),
                                              HasSubstr("[Code=99]")));
}

TEST_F(Messages, OfClassTextOnlyGoIntoBuffers) {
  char16_t buffer[11];
  EXPECT_EQ(FormatIntoBuffer(OtherModule(), 2, buffer, 10, 5), kSuccess);
  EXPECT_EQ(platform::Utf8(buffer), "Text 5");
  // Checks that filling the buffer showed nothing. Showing the same message as a box is an
  // internal error instead.
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  ErrDispVAErrWithInstResV(OtherModule(), 2, 0, 5);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Code = 25\nInfo = [12]")));
}

TEST_F(Messages, FillABufferOfSizePlusOne) {
  // With size 10 the text takes indexes 0 to 9 and the terminator index 10, so the filler at index
  // 11 must survive.
  char16_t buffer[13] = u"############";
  EXPECT_EQ(FormatIntoBuffer(OtherModule(), 1, buffer, 10, u"everybody"), kSuccess);
  EXPECT_EQ(platform::Utf8(buffer), "Hello ever");
  EXPECT_EQ(buffer[11], u'#');
}

// The case of a tag's first letter decides that of the word: "!Card!" gives "Card" and "!group!"
// gives "group". The tag "!e!" is the French feminine ending, so it adds an "e" for "fiche",
// nothing for "rowset tree" and nothing in English. Languages 5 and 9 use the English words.
TEST_F(Messages, SpeakTheWordsOfTheProgram) {
  struct {
    uint32_t language;
    bool rowsets;
    const char* text;
  } cases[] = {{1, false, "Fiche groupe Instance de groupee de la fiche"},
               {1, true, "Rowset tree rowset Rowset du rowset tree"},
               {2, false, "Card group Group instance of the card"},
               {5, true, "Rowset tree rowset Rowset of the rowset tree"},
               {9, false, "Card group Group instance of the card"}};
  for (auto& c : cases) {
    UseLanguage(c.language);
    PrgSetTavrixModeV(c.rowsets);
    char16_t buffer[100];
    EXPECT_EQ(ErrReplaceTagsF(u"!Card! !group! !GroupInstance!!e! !ofthecard!", buffer, 100), kSuccess);
    EXPECT_EQ(platform::Utf8(buffer), c.text);
  }
}

TEST_F(Messages, AreNullWhenTheirBlockFindsNoMemory) {
  // Pass 0 makes the first heap request fail and pass 1 the second, so both allocations on the way
  // are covered. The plan is cleared each time, so that it cannot affect the next request.
  for (uint32_t pass : {0, 1}) {
    platform::PlanFailure({.operation = platform::Operation::kHeap, .pass = pass, .fail = 1});
    EXPECT_EQ(ErrReplaceTagsPsz(u"!Group!"), nullptr);
    platform::ClearFailurePlan();
  }
  // The caller owns the returned text and gives it back with MemFreeF.
  char16_t* text = ErrReplaceTagsPsz(u"!Group!");
  EXPECT_EQ(platform::Utf8(text), "Group");
  EXPECT_EQ(MemFreeF(text), kSuccess);
}

TEST_F(Messages, FollowAChangeOfLanguageOrVocabularyAtOnce) {
  auto show = [](uint32_t language, bool rowsets) {
    UseLanguage(language);
    PrgSetTavrixModeV(rowsets);
    ErrDispVAErrWithInstResV(OtherModule(), 5, 0);
  };
  // Each call changes only one of the two settings, so a text kept from the previous call would
  // show up as the wrong language or the wrong vocabulary.
  show(2, false);
  show(1, false);
  show(1, true);
  show(2, true);
  EXPECT_THAT(boxes_.Take(),
              ElementsAre(ShownBox{"Data error", "The card has no cardgroup.", 0},
                          ShownBox{"Erreur de données", "La fiche est fermée sans groupe fiche.", 0},
                          ShownBox{"Erreur de données", "Le rowset tree est fermé sans noeud.", 0},
                          ShownBox{"Data error", "The rowset tree has no node.", 0}));
}

TEST_F(Messages, ExplainResultCodes) {
  char16_t text[100];
  EXPECT_EQ(ErrGetErrTextFromErrCodeF(kInvalidDate, text, 100), kSuccess);
  EXPECT_EQ(platform::Utf8(text), "Invalid date");
  // Here the size includes the terminator, unlike in FormatIntoBuffer: 4 leaves room for "Fie",
  // and the cut is reported as kDestinationFull.
  EXPECT_EQ(ErrGetErrTextFromErrCodeF(kFieldTooBig, text, 4), kDestinationFull);
  EXPECT_EQ(platform::Utf8(text), "Fie");
  for (ResultCode code : {4u, 126u, 257u, ~0u})
    EXPECT_EQ(ErrGetErrTextFromErrCodeF(code, text, 100), kNotFound);
}

TEST_F(Messages, OfTheApplicationAreShownByName) {
  // Texts of atoms have neither class letters nor tags, so "P!group!" is shown unchanged and under
  // the program's name. "%S" drops the trailing spaces of "Order  ".
  SetAtoms({{u"$LATE", u"%S is %d days late"}, {u"$TAG", u"P!group!"}});
  ErrDispVAErrWithAtomV(u"$LATE", kIconStop, u"Order  ", 3);
  ShowAtomMessage(u"$TAG", {}, 0);
  ErrDispVAErrWithAtomV(u"$NONE", kIconStop);
  EXPECT_THAT(boxes_.Take(),
              ElementsAre(ShownBox{"Shop", "Order is 3 days late", 16}, ShownBox{"Shop", "P!group!", 0},
                          ShownBox{"Application definition error in the dictionnary.",
                                   "The error message $NONE is not defined in the dictionary.", 48}));
}

// The text of a message comes from the application. It may name more arguments than the call has, and of
// other types.
TEST_F(Messages, OfTheApplicationReadNoArgumentsThatAreNotThere) {
  SetAtoms({{u"$GREEDY", u"[%s][%S][%A][%d][%s][%s][%s][%s][%s][%s]"}});
  // Ten arguments meet ten specifiers. Numbers given to text specifiers print nothing instead of
  // being followed as addresses, yet each still uses up its place, so the 4 reaches "%d" and "end"
  // the last "%s".
  ErrDispVAErrWithAtomV(u"$GREEDY", 0, uint64_t{1234567}, uint64_t{0xDEAD00000000}, uint64_t{3}, 4,
                        uint64_t{5}, ~uint64_t{0}, uint64_t{0x8000000000000000}, uint64_t{8}, nullptr,
                        u"end");
  // With a single argument the nine other specifiers print nothing, "%d" included.
  ShowAtomMessage(u"$GREEDY", {1234567}, 0);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("[][][][4][][][][][][end]", "[][][][][][][][][][]"));
}

TEST_F(Messages, OfTheApplicationStayInsideTheirArguments) {
  std::u16string many;
  for (int i = 0; i < 20000; ++i) many += u"%d";
  SetAtoms({{u"$OLE", u"[%o]"}, {u"$MANY", many}});
  // The text is preceded by a length of 4 bytes, which would cut it to "pl". Passed as a pointer
  // to characters it is read up to its terminator instead.
  const char16_t behind_a_length[] = u"\4\0plain";
  ErrDispVAErrWithAtomV(u"$OLE", 0, behind_a_length + 2);
  // Only the first of 20000 specifiers has an argument, and the expanded text is far longer than a
  // box takes, so only its start is checked.
  ErrDispVAErrWithAtomV(u"$MANY", 0, 7);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("[plain]", testing::StartsWith("7")));
}

TEST_F(Messages, CanBeSuppliedByTheProgram) {
  PrgSetBatchModeV(kBatchNoInterface);
  SetAtoms({{u"$B", u"from the atom"}});
  // The handler is asked before the atoms. It supplies the text of $A and leaves $B to its atom,
  // while $C is found nowhere and yields kNotFound and a null text. Its text is a literal, so the
  // pointer it hands out stays valid. For $SHOWN it refuses the display itself, so no box appears.
  PrgRegisterEventHandlerP([](uint32_t event, void* name, void*, uint64_t* answer) {
    std::u16string_view atom = static_cast<const char16_t*>(name);
    if (event == kEventMessageText && atom == u"$A")
      *answer = reinterpret_cast<uint64_t>(u"from the program");
    if (event == kEventErrorMessage && atom == u"$SHOWN") *answer = kProgrammerRefused;
  });
  const char16_t* text;
  EXPECT_EQ(ErrGetTxtF(u"$A", &text), kSuccess);
  EXPECT_EQ(platform::Utf8(text), "from the program");
  EXPECT_EQ(ErrGetTxtF(u"$B", &text), kSuccess);
  EXPECT_EQ(platform::Utf8(text), "from the atom");
  EXPECT_EQ(ErrGetTxtF(u"$C", &text), kNotFound);
  EXPECT_EQ(text, nullptr);
  ErrDispVAErrWithAtomV(u"$SHOWN", 0);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

TEST_F(Messages, NamedInAFormatAreWrittenIntoIt) {
  SetAtoms({{u"$CITY", u"Paris %d"}});
  // A named message is inserted as it stands, so its "%d" takes no argument. The unknown name is
  // reported in a box of its own, shown before the one being formatted, and leaves nothing in the
  // text. The last name lacks its closing brace and runs to the end of the format.
  ErrDispVAErrV(u"%{$CITY}|%{UNKNOWN}x|%{$CITY", nullptr, 0);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("The error message UNKNOWN is not defined in the dictionary.",
                                              "Paris %d|x|Paris %d"));
}

TEST_F(Messages, AboutMissingMemoryNeedNone) {
  // Both ways of getting memory are planned to fail, so the title and the text have to come from
  // what already exists.
  platform::PlanFailure({platform::Operation::kHeap, u""});
  platform::PlanFailure({platform::Operation::kMalloc, u""});
  for (uint32_t language : {1, 2, 7}) {
    UseLanguage(language);
    ErrDispOOMV();
  }
  platform::ClearFailurePlan();
  EXPECT_THAT(boxes_.Take(),
              ElementsAre(ShownBox{"Shop", "Plus de mémoire disponible", 48},
                          ShownBox{"Shop", "Out of memory", 48}, ShownBox{"Shop", "Out of memory", 48}));
}

TEST_F(Messages, StayInsideTheirBufferWhateverTheFormat) {
  // Five of the 27 characters are percent signs, so that many random formats contain specifiers,
  // also broken and doubled ones.
  constexpr std::u16string_view kPieces = u"%%%%%sSAcdiluXxhmoq{}\r\nAB é";
  // The length stands directly in front of the characters and counts bytes: 6 bytes are 3
  // characters, so "ole" is printed and the dots are not.
  const struct {
    uint32_t bytes = 6;
    char16_t characters[6] = u"ole..";
  } ole;
  const void* address = ole.characters;
  char16_t both[20];
  // The same specifier treats its arguments by their type: the untyped address has a length in
  // front of it, the text literal ends at its terminator.
  FormatInto(both, u"%o|%o", {address, u"text"});
  EXPECT_EQ(std::u16string(both), u"ole|text");

  // The fixed seed gives the same formats on each run, so a failure can be repeated.
  std::minstd_rand random(1);
  for (int round = 0; round < 20000; ++round) {
    std::u16string format(random() % 30, u' ');
    for (char16_t& c : format) c = kPieces[random() % kPieces.size()];
    uint32_t size = 1 + random() % 40;
    // The size counts the terminator here, and one character more is allocated as a guard. After
    // each call the length must be below the size, the terminator must stand at the length and the
    // guard must be untouched.
    std::u16string output(size + 1, u'#');
    uint32_t length =
        FormatInto(output.data(), size, format.c_str(),
                   {u"text", 12, "ansi", address, u"padded   ", uint64_t{1} << 40, u"", -1}, random() % 2);
    ASSERT_LT(length, size);
    ASSERT_EQ(output[length], 0);
    ASSERT_EQ(output[size], u'#') << platform::Utf8(format);
  }
}

// ---- Message boxes

// Tests register Callback, which notes its calls here and does what `step` says.
std::vector<std::string> calls;
// When empty, Callback returns 1 and so lets the box go on.
std::function<int32_t(uint32_t id, uint32_t* answer)> step;
int32_t Callback(uint32_t id, const char16_t* title, const char16_t* text, uint32_t style, uint32_t* answer) {
  // The answer is noted before `step` can change it, so an entry shows the default or what an
  // earlier callback left.
  calls.push_back(std::to_string(id) + " " + platform::Utf8(title) + " " + platform::Utf8(text) + " " +
                  std::to_string(style) + " " + std::to_string(*answer));
  return step ? step(id, answer) : 1;
}

class MessageBoxes : public Messages {
 protected:
  ~MessageBoxes() override {
    // Callbacks outlive the test that registers them. The range covers the ids used here, and
    // removing one that is not registered merely returns kNotFound.
    for (uint32_t id = 0; id < 10; ++id) MboxRemoveCallBackF(id);
    calls.clear();
    step = nullptr;
  }
};

TEST_F(MessageBoxes, ShowTrimmedTextsOfAtMost1024Characters) {
  EXPECT_EQ(MboxDispMBoxU(u"T", std::u16string(2000, u'x').c_str(), 0), kAnswerOk);
  MboxDispTxtV(u"text   ");
  EXPECT_THAT(boxes_.Take(),
              ElementsAre(ShownBox{"T", std::string(1024, 'x'), 0}, ShownBox{"Shop", "text", 64}));
}

TEST_F(MessageBoxes, AnswerByDefaultWhereNobodySeesThem) {
  // Without this redirection the boxes no longer reach boxes_, and the call must choose an answer
  // by itself.
  CurrentProgram()->redirection.message_box = nullptr;
  EXPECT_EQ(MboxDispMBoxU(u"", u"?", kButtonsYesNo), kAnswerYes);
  EXPECT_EQ(MboxDispMBoxU(u"", u"?", kButtonsAbortRetryIgnore), kAnswerIgnore);
}

TEST_F(MessageBoxes, AskEveryCallbackInOrder) {
  MboxAddCallBackV(1, nullptr);
  EXPECT_EQ(MboxFindCallBackNodeP(1), nullptr);
  // Id 1 is added twice but asked once, and one removal is enough to get rid of it.
  for (uint32_t id : {1, 2, 1}) MboxAddCallBackV(id, Callback);
  step = [](uint32_t id, uint32_t* answer) {
    if (id == 1) *answer = kAnswerNo;
    return id != 1;
  };
  EXPECT_EQ(MboxDispMBoxU(u"T", u"text ", kButtonsYesNo), kAnswerNo);
  // Callback 1 is offered 6, the default for yes and no, then writes 7 and refuses. Callback 2 is
  // still asked and sees the 7. Its consent does not undo the refusal, so no box appears.
  // Callbacks get the text with its trailing space.
  EXPECT_THAT(calls, ElementsAre("1 T text  4 6", "2 T text  4 7"));
  EXPECT_THAT(boxes_.Take(), IsEmpty());

  uint32_t answer;
  // False means that a callback took the box over. Once id 1 is gone, only the consenting id 2 is
  // left and the result is true.
  EXPECT_FALSE(MboxCallRedirectFuncB(u"T", u"t", kButtonsOk, &answer));
  EXPECT_EQ(answer, kAnswerNo);
  EXPECT_EQ(MboxRemoveCallBackF(1), kSuccess);
  EXPECT_EQ(MboxRemoveCallBackF(1), kNotFound);
  EXPECT_EQ(MboxFindCallBackPt(1), nullptr);
  EXPECT_EQ(MboxFindCallBackPt(2), &Callback);
  EXPECT_TRUE(MboxCallRedirectFuncB(u"T", u"t", kButtonsOk, &answer));
}

TEST_F(MessageBoxes, LetCallbacksRemoveThemselvesAndOthers) {
  for (uint32_t id : {1, 2, 3, 4}) MboxAddCallBackV(id, Callback);
  step = [](uint32_t id, uint32_t*) {
    // While the outer box is offered, callback 2 removes 1, itself and 3, registers again and
    // opens an inner box. The inner one asks 4 and then the new 2, which now stands last. Back in
    // the outer walk, 3 is skipped because it is gone, and the new 2 is not asked because it came
    // after the walk began.
    if (id == 2) {
      for (uint32_t removed : {1, 2, 3}) EXPECT_EQ(MboxRemoveCallBackF(removed), kSuccess);
      MboxAddCallBackV(2, Callback);
      step = nullptr;
      MboxDispMBoxU(u"", u"inner", 0);
    }
    return 1;
  };
  MboxDispMBoxU(u"", u"outer", 0);
  MboxDispMBoxU(u"", u"after", 0);
  EXPECT_THAT(calls, ElementsAre("1  outer 0 1", "2  outer 0 1", "4  inner 0 1", "2  inner 0 1",
                                 "4  outer 0 1", "4  after 0 1", "2  after 0 1"));
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("inner", "outer", "after"));
}

// Each thread serves another user, so none may wait until another one's box is closed.
TEST_F(MessageBoxes, OfOthersAreAnsweredWhileOneUserThinks) {
  // Static so that the callback can use it without capturing, and therefore reset for each run of
  // the test.
  static std::atomic<int> thinking;
  thinking = 0;
  MboxAddCallBackV(1, [](uint32_t, const char16_t*, const char16_t*, uint32_t, uint32_t*) {
    ++thinking;
    // Each callback waits up to 1000 * 10 ms for the other one. If calls were made one after
    // another, the first would give up alone and return 1, and its check would fail.
    for (int wait = 0; wait < 1000 && thinking < 2; ++wait) platform::Sleep(10);
    return thinking < 2 ? 1 : 0;
  });
  uint32_t answer;
  std::thread other([] {
    uint32_t answer_of_other;
    EXPECT_FALSE(MboxCallRedirectFuncB(u"", u"other", kButtonsOk, &answer_of_other));
  });
  EXPECT_FALSE(MboxCallRedirectFuncB(u"", u"one", kButtonsOk, &answer));
  other.join();
}

TEST_F(MessageBoxes, AskNobodyWithoutAMainWindow) {
  // By the meaning seen in Questions, the first call counts as agreed and the second as refused.
  EXPECT_EQ(MboxAskU(u"?"), 0u);
  EXPECT_EQ(MboxAskYNU(u"?", 0), 1u);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

class Questions : public MessageBoxes {
 protected:
  Questions() {
    // The address of the fixture merely serves as a main window that is not null. The destructor
    // takes it back before the object is gone.
    MisFindCurMasterP()->main_window = this;
    SetAtoms({{u"$SAVE", u"Save?"}});
    boxes_.Take();
  }
  ~Questions() override { MisFindCurMasterP()->main_window = nullptr; }
};

TEST_F(Questions, TellWhetherTheUserAgreed) {
  // The results are 0 for agreement and 1 for refusal: OK, Cancel, Yes, No, No become 0, 1, 0, 1,
  // 1. A second argument of 1 adds 256 to the style, 36 + 256 = 292, which preselects the second
  // button.
  boxes_.Answer({kAnswerOk, kAnswerCancel, kAnswerYes, kAnswerNo, kAnswerNo});
  EXPECT_EQ(MboxAskU(u"Go on?"), 0u);
  EXPECT_EQ(MboxAskWithAtomU(u"$SAVE"), 1u);
  EXPECT_EQ(MboxAskYNU(u"Delete?", 1), 0u);
  EXPECT_EQ(MboxAskYNU(u"Delete?", 0), 1u);
  EXPECT_EQ(MboxAskYNWithAtomU(u"$SAVE", 0), 1u);
  EXPECT_THAT(boxes_.Take(), ElementsAre(ShownBox{"Shop", "Go on?", 33}, ShownBox{"Shop", "Save?", 33},
                                         ShownBox{"Shop", "Delete?", 292}, ShownBox{"Shop", "Delete?", 36},
                                         ShownBox{"Shop", "Save?", 36}));
}

TEST_F(Questions, AndAllOtherBoxesOfARunAreAnsweredByOneCallback) {
  CurrentProgram()->redirection.message_box = nullptr;
  platform::SetWindowStationFlags(platform::WSF_VISIBLE);
  platform::MessageBoxLog().clear();
  // Ten ways to address the user. With the callback all ten are noted and none reaches the
  // platform. Without it eight become message boxes, and the database and script errors open the
  // two windows of their own.
  auto run = [] {
    ErrDispVAErrWithResV(14, u"$NONE");
    ErrDispVAErrWithAtomV(u"$SAVE", 0);
    MboxDispTxtWithAtomV(u"$SAVE");
    ErrDispOOMV();
    SafeDispIntErrV(kBadParameter, 0);
    ErrDispDbErrV(1, u"SELECT");
    ErrOpenDbErrDlgV(-1, 1, 0, nullptr, u"SELECT", u"SELECT", u"engine");
    ErrOpenSptErrDlgV(nullptr, u"Script", u"x = 1 +", u"Missing operand", 6, 7);
    return std::pair(MboxAskU(u"Go on?"), MboxAskYNU(u"Delete?", 0));
  };
  MboxAddCallBackV(1, Callback);
  // The comma operator stores the answer first and then returns 0. "No" also counts as a refusal
  // for the question that offers OK and Cancel.
  step = [](uint32_t, uint32_t* answer) { return *answer = kAnswerNo, 0; };
  EXPECT_EQ(run(), std::pair(1u, 1u));
  EXPECT_EQ(calls.size(), 10u);
  EXPECT_THAT(platform::MessageBoxLog(), IsEmpty());

  MboxRemoveCallBackF(1);
  EXPECT_EQ(run(), std::pair(0u, 0u));
  EXPECT_EQ(platform::MessageBoxLog().size(), 8u);
  EXPECT_EQ(std::ranges::count(platform::driver::Unanswered(), platform::driver::ModalKind::kPopup,
                               &platform::driver::ModalInfo::kind),
            2);
  platform::SetWindowStationFlags(0);
}

TEST_F(Questions, AreAskedWithoutTheirTextWhenTheAtomIsMissing) {
  MboxAskWithAtomU(u"$NONE");
  MboxAskYNWithAtomU(u"$NONE", 0);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Module = MBOXMAIN.\nCode = 0\nInfo = [Err "
                                                        "= 30. Atom name = $NONE]"),
                                              "???", HasSubstr("Code = 1\nInfo = [30]"), "???"));
}

TEST_F(Questions, OfAModuleAreShownAsTheyStand) {
  EXPECT_EQ(MboxDispVATxtWithInstResF(OtherModule(), 7, 5), 1);
  // Unlike the error messages, these texts keep their class letter and tags. A missing number
  // returns 0 and shows nothing.
  EXPECT_EQ(MboxDispVATxtWithInstResF(OtherModule(), 3), 1);
  EXPECT_EQ(MboxDispVATxtWithInstResF(OtherModule(), 99), 0);
  EXPECT_THAT(boxes_.Take(), ElementsAre(ShownBox{"Shop", "Question 5?", 0},
                                         ShownBox{"Shop", "A!Card! !group! !groupinstance!!e!.", 0}));
}

}  // namespace
