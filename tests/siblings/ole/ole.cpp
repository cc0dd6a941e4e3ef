/*
 * Hosts controls of a registered test class in a form and checks their creation, state, placement,
 * focus, recorded calls and removal, and the list of components that a module keeps in a file. The
 * fixture builds a window, a hidden control that marks the place, and a form, in that order, and
 * then registers the class. Tests call Create, which leaves the handle in control_, and hand that
 * handle to the functions under test. The control's planned answers and recorded calls are reached
 * through OleTestControlP.
 */
#include "siblings/ole.h"

#include <gtest/gtest.h>

#include "platform/com.h"
#include "platform/desktop/driver.h"
#include "program/runtime/instance.h"
#include "siblings/tasks.h"
#include "tests/platform/drive.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "tests/support/new_control.h"
#include "tests/support/window.h"
#include "zqkrnl/file.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace {

using namespace siblings;
using namespace platform;
using namespace std::string_literals;

constexpr const char16_t* kClass = u"{0000000A-0000-0000-0000-000000000000}";
// The first number is the leading part of the written class id, so 10 is the 0000000A of kClass.
constexpr ClassId kFirst{10, 0, 0, {}}, kSecond{11, 0, 0, {}};

class HostedControls : public DriveTest {
 protected:
  HostedControls() {
    // A dialog unit is a quarter of the base width across and an eighth of the base height down,
    // so 4 and 8 put x = 10, y = 20 at pixel 10, 20.
    driver::SetDialogBaseUnits(4, 8);  // one pixel each
    AddField({.attributes = kAttrHidden});
    place_ = AddControl({.type = kCtlPositionMark, .style = 0, .x = 10, .y = 20, .width = 100, .height = 40});
    FormCreateF({.parent = main_window_,
                 .width = 300,
                 .height = 200,
                 .instance = GinstCreateGInstH(u"G", kVerticalInstance, false, 0, 0)},
                &form_);
    // Registered in lower case without braces, but looked up through kClass in upper case with
    // them, so both spellings have to name one class.
    OleRegisterTestClassF(u"0000000a-0000-0000-0000-000000000000", {.state = {'m'}});
  }
  void TearDown() override {
    DestroyWindow(main_window_);
    instance_.reset();
    DriveTest::TearDown();
  }
  // A null state and an empty one both have length 0 and differ only in the pointer, which decides
  // whether the class's own state is used. The length comes from strlen, so a state given here
  // can't contain a zero byte.
  ResultCode Create(const char16_t* class_id = kClass, const char* state = nullptr) {
    return OleCreateControlF(class_id, ~0u, form_, CtlFindActiveCtlInstH(place_), 0, state,
                             state ? strlen(state) : 0, &control_);
  }
  // The saved bytes are copied by their size, and the block is the caller's to free. A control
  // that saves nothing gives a null pointer, reported as "(null)".
  std::string State() {
    void* data;
    uint32_t size;
    EXPECT_EQ(OleSavePersistenceInMemF(control_, &data, &size, 0), kSuccess);
    if (!data) return "(null)";
    std::string state(static_cast<char*>(data), size);
    EXPECT_EQ(MemFreeF(data), kSuccess);
    return state;
  }

  // Members are initialised in the order of declaration, so the data instance exists before the
  // window is made, and the constructor's body finds both.
  std::optional<DataInstance> instance_{std::in_place};
  Handle main_window_ = CreateTestWindow({.place = {50, 50, 350, 250}});
  _CtlS* place_ = nullptr;  // a hidden control, whose place the hosted ones take
  Form* form_ = nullptr;
  OleControl control_ = nullptr;
};

TEST_F(HostedControls, OnlyRegisteredClassesAreCreated) {
  // The first is a well-formed class id that nobody registered, the second no class id at all.
  for (const char16_t* unknown : {u"{0000000B-0000-0000-0000-000000000000}", u"BUTTON"}) {
    EXPECT_EQ(Create(unknown), kNotFound);
    EXPECT_EQ(VarUDTFindTypeUsingClassIdH(unknown), nullptr);
  }
  EXPECT_NE(VarUDTFindTypeUsingClassIdH(kClass), nullptr);
  // The plan counts creations from here: the first succeeds and the second gets kInUse. That
  // failure also overwrites the earlier handle with null.
  OlePlanCreationFailureV(2, kInUse);
  EXPECT_EQ(Create(), kSuccess);
  EXPECT_EQ(static_cast<uint32_t>(GetWindowLongW(OleGetOCXWndH(control_), GWL_STYLE)),
            WS_CHILD | WS_VISIBLE | WS_TABSTOP | 1);
  EXPECT_EQ(Create(), kInUse);
  EXPECT_EQ(control_, nullptr);
  // The planned failure is used up by one attempt, and the next one shows that nothing left behind
  // stands in its way.
  PlanFailure({.operation = Operation::kCreateWindow, .fail = 1});
  EXPECT_NE(Create(), kSuccess);
  EXPECT_EQ(Create(), kSuccess);
}

TEST_F(HostedControls, StateComesFromTheStoreOrTheClass) {
  // Without a stored state the control saves the class's "m". A stored text comes back as it was,
  // and an empty one replaces the class's state too, leaving nothing to save.
  for (auto [stored, expected] :
       {std::pair<const char*, const char*>{nullptr, "m"}, {"stored", "stored"}, {"", "(null)"}}) {
    ASSERT_EQ(Create(kClass, stored), kSuccess);
    EXPECT_EQ(State(), expected);
  }
}

TEST_F(HostedControls, TheWindowFollowsPlaceVisibilityTextAndFocus) {
  ASSERT_EQ(Create(), kSuccess);
  Handle window = OleGetOCXWndH(control_);
  EXPECT_TRUE(OleQueryHitPointU(control_, 10, 20, 0));
  _CtlExInfoS moved = {};
  moved.x = 10;
  moved.y = -5;
  // The move is made on the hidden control, and OleResetControlPosF then brings the hosted window
  // after it.
  CtlExChgCtlF(place_, kCtlChangePlace, &moved);
  int32_t scrolled = 0;
  CtlGetScrollingPosF(FormGetCtlSetH(form_), nullptr, &scrolled);
  EXPECT_EQ(OleResetControlPosF(control_), kSuccess);
  Rect place;
  EXPECT_EQ(OleGetRealPixPosF(control_, &place.left, &place.top, &place.right, &place.bottom), kSuccess);
  // The last two numbers are width and height, not edges. With no scrolling the window spans y
  // from -5 up to 35, so the point at y = 35 below is the first one outside.
  EXPECT_EQ(place, (Rect{10, -5 - scrolled, 100, 40}));
  EXPECT_FALSE(OleQueryHitPointU(control_, 10, 35, 0));

  // Waiting messages are dealt with before recording starts, so that the last recorded call
  // belongs to the update below.
  driver::Pump();
  RecordDrawing(true);
  EXPECT_TRUE(OleSetWindowTextB(control_, u"Unable"));
  EXPECT_EQ(OleUpdateWindowF(control_), kSuccess);
  EXPECT_EQ(DrawingCalls(window).back().text, u"Unable");

  EXPECT_EQ(OleSetFocusToControlF(control_, true, false), kSuccess);
  EXPECT_EQ(GetFocus(), window);
  EXPECT_EQ(OleKillFocusFromControlF(control_, 0, 0, 0), kSuccess);
  EXPECT_EQ(GetFocus(), FormWindowH(form_));
  EXPECT_TRUE(OleIsVisibleB(control_) && OleIsSelectableB(control_));
  EXPECT_EQ(OleSetVisibleStateF(control_, false), kSuccess);
  EXPECT_FALSE(OleIsVisibleB(control_));

  EXPECT_EQ(OleDeleteControlF(control_), kSuccess);
  // The old handle is used on purpose after the deletion: it has to answer like a null one, and a
  // second deletion has to give kBadHandle.
  EXPECT_FALSE(IsWindow(window) || OleIsSelectableB(control_) || OleIsSelectableB(nullptr));
  EXPECT_EQ(OleDeleteControlF(control_), kBadHandle);
}

TEST_F(HostedControls, AnswerAsTheyAreToldAndRecordTheirCalls) {
  ASSERT_EQ(Create(), kSuccess);
  int32_t width = 7, height = 8;
  // No size is planned yet, so the width passed in stays at 7.
  EXPECT_EQ(OleValidateSizeF(control_, 0, &width, &height), kSuccess);
  EXPECT_EQ(width, 7);
  EXPECT_EQ(OleShowPropertyPagesF(nullptr, control_, 0, 0, 0), kNotFound);
  *OleTestControlP(control_) = {.do_verb = kSuccess, .size = Point{30, 31}};
  OleValidateSizeF(control_, 4, &width, &height);
  EXPECT_EQ((Point{width, height}), (Point{30, 31}));
  OleDoVerbF(control_, 1, 2, 3);
  OleGetVerbsF(control_, 1, 2, 3);
  uint64_t handle = AsNumber(control_);
  // Assigning the whole test control also emptied its list of calls, so the earlier
  // OleValidateSizeF with 0 is missing here. OleGetVerbsF was given no answer and records
  // kNotFound.
  EXPECT_EQ(OleTestControlP(control_)->calls,
            (std::vector<RecordedCall>{{"OleValidateSizeF", {handle, 4ul}, 0},
                                       {"OleDoVerbF", {handle, 1ul, 2ul, 3ul}, 0},
                                       {"OleGetVerbsF", {handle, 1ul, 2ul, 3ul}, kNotFound}}));

  Message key{
      .window = nullptr, .message = WM_KEYDOWN, .wparam = VK_TAB, .lparam = 0, .time = 0, .position = {}};
  EXPECT_FALSE(OleTranslateAccB(key));
  OleSetAccHookV([](const Message& message) { return message.wparam == VK_TAB; });
  EXPECT_TRUE(OleTranslateAccB(key));
}

TEST_F(HostedControls, MayBeDeletedFromInsideTheirOwnCalls) {
  const Handle other =
      CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        // The exchange clears control_ before the deletion starts, so a further loss of focus
        // can't pass the same handle again.
        if (message == WM_KILLFOCUS) OleDeleteControlF(std::exchange(control_, nullptr));
        return DefWindowProcW(window, message, wparam, lparam);
      });
  SetFocus(other);
  ASSERT_EQ(Create(), kSuccess);
  // The window procedure clears control_ during the next call, so a copy is needed to ask about
  // the control afterwards.
  OleControl control = control_;
  OleSetFocusToControlF(control, false, false);
  EXPECT_EQ(OleTestControlP(control), nullptr);
  DestroyWindow(other);
}

TEST_F(HostedControls, TheCleanUpEndsWindowsAndTheEntryOfTheProgram) {
  CurrentProgram()->system = u"SALES";
  CurrentProgram()->name = u"ORDERS";
  // Removing an entry that isn't there does no harm, and registering twice further down still
  // leaves a single entry.
  OleRemoveFromROTV();
  OleRegisterInROTV();
  OleRemoveFromROTV();
  EXPECT_TRUE(RunningObjects().empty());
  OleRegisterInROTV();
  OleRegisterInROTV();
  EXPECT_EQ(RunningObjects(), (std::vector<RunningObject>{{MisGetCurDataInstIdU(), u"SALES", u"ORDERS"}}));
  ASSERT_EQ(Create(), kSuccess);
  Handle window = OleGetOCXWndH(control_);
  OleCleanUpTaskV(0);
  EXPECT_TRUE(RunningObjects().empty());
  EXPECT_FALSE(IsWindow(window));
}

TEST_F(HostedControls, ComponentsComeBackFromAFileWholeOrNotAtAll) {
  _ModuleS *saved = ModuleOf(u"S", u"SAVED"), *loaded = ModuleOf(u"S", u"LOADED");
  OleModAddTypeInfoNameF(saved, &kFirst);
  OleModAddTypeInfoNameF(saved, &kSecond);
  _BufFileS* file = FileOpenFileExH(u"names", kFileCreate, nullptr);
  EXPECT_EQ(OleModSaveTypeInfoNameFromMVltF(saved, file), kSuccess);
  FileCloseFileF(file);
  const std::string whole = Read("names");
  // The count 2 takes four bytes, low byte first. Then comes the length of the first name in two
  // bytes, 0x26 = 38, for 36 characters and two braces, and then the name itself in UTF-16.
  EXPECT_EQ(whole.substr(0, 8), "\2\0\0\0\x26\0{\0"s);

  auto load = [&](const std::string& bytes) {
    Write("names", bytes);
    file = FileOpenFileExH(u"names", kFileRead, nullptr);
    ResultCode result = OleModLoadTypeInfoNameFromMVltF(loaded, file);
    char behind = 0;
    EXPECT_TRUE(result || (FileReadNByteF(file, &behind, 1) == kSuccess && behind == '!'));
    FileCloseFileF(file);
    return result;
  };
  // In turn: nothing, one byte short, a count far beyond the two names present, and a last
  // character changed to x.
  for (const std::string& damaged :
       {""s, whole.substr(0, whole.size() - 1), "\xFF\xFF\xFF\xFF" + whole.substr(4),
        whole.substr(0, whole.size() - 2) + "x\0"s})
    EXPECT_EQ(load(damaged), kBadVersion);
  // Some of the damaged files held the first name intact, yet a failed load may not leave even
  // that behind.
  EXPECT_FALSE(OleModIsTypeInfoNameExistB(loaded, &kFirst));
  EXPECT_EQ(load(whole + "!"), kSuccess);
  EXPECT_TRUE(OleModIsTypeInfoNameExistB(loaded, &kFirst) && OleModIsTypeInfoNameExistB(loaded, &kSecond));
}

}  // namespace
