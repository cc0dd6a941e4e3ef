// Definitions of controls, and how their windows follow them on open forms.
#include "siblings/blobs.h"
#include "tests/support/new_action.h"
#include "tests/ui/controls/with_controls.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/vltblob.h"

namespace {

using namespace platform;
using namespace siblings;
using testing::ElementsAre;
using testing::HasSubstr;

// Checks how definitions of controls are completed, named, layered and changed, and how windows on
// open forms follow them. Tests add controls before or after opening forms, and then compare
// window order, texts, handles and result codes. To change a control, they take its data with
// InfoOf, alter part of it and hand it back with flags for what has changed. Most failures to
// create a control must also show up as message boxes, which the tests take and compare.
class ControlDefinitions : public WithControls {
 protected:
  // Reports a failed call without ending the test, since a function that returns a value can't use
  // ASSERT_EQ.
  static _CtlExInfoS InfoOf(_CtlS* control) {
    _CtlExInfoS info = {};
    EXPECT_EQ(CtlExGetCtlInfoF(control, &info), kSuccess);
    return info;
  }
  // Added while the fixture is constructed, which is before SetUp runs, and anew for each test.
  _FldS* field_ = AddField({.name = u"NAME", .prompt = u"Your name"});
};

TEST_F(ControlDefinitions, AreCompletedByTheirRules) {
  AddAction(ModuleNamed(), u"GO", 777);
  // An id that is given stays, as 11 and 7 do. The button "go" gets 777 from the action GO,
  // whatever the case of the letters. A button with id 7 gets the tab index 0x10000 + 7, and the
  // picture with id 10 gets 0x1000A, but the button with style 0 gets none. Class names come back
  // in capitals and without trailing spaces.
  const struct {
    NewControl given;
    uint32_t id, tab_index;
    std::u16string_view window_class;
  } kCases[] = {
      {{.unique_index = 5}, 8005, 0, u"EDIT"},
      {{.unique_index = 1899}, 5999, 0, u"EDIT"},
      {{.type = kCtlComboBox, .window_class = u"combobox "}, 6000, 0, u"ZQCOMBOBOX"},
      {{.id = 11, .window_class = u"ComboBox2"}, 11, 0, u"COMBOBOX2"},
      {{.type = kCtlButton, .id = 7}, 7, 0x10007, u"BUTTON"},
      {{.type = kCtlButton, .name = u"go", .style = 0}, 777, 0, u"BUTTON"},
      {{.type = kCtlPicture}, 10, 0x1000A, u"BLOBCTL"},
  };
  // The controls stay in the group from case to case, so the order of the cases may matter for ids
  // that are not given.
  for (const auto& c : kCases) {
    const _CtlExInfoS info = InfoOf(AddControl(c.given));
    EXPECT_EQ(std::tuple(info.id, info.tab_index, info.class_name == c.window_class),
              std::tuple(c.id, c.tab_index, true));
  }
}

TEST_F(ControlDefinitions, NamesAreChecked) {
  AddControl({.name = u"Taken"});
  // "name" collides with the field NAME, and "TAKEN " with the control, since neither case nor a
  // trailing space tells names apart. The last name has 31 characters, which is too long.
  for (auto [name, result] : {std::pair<const char16_t*, ResultCode>{u"_é1", kSuccess},
                              {u"1a", kBadParameter},
                              {u"a-b", kBadParameter},
                              {u"", kBadParameter},
                              {u"name", kAlreadyExists},
                              {u"TAKEN ", kAlreadyExists},
                              {u"a234567890123456789012345678901", kBadParameter}})
    EXPECT_EQ(CtlValidCtlNameF(field_->group, name), result) << Utf8(name);
}

TEST_F(ControlDefinitions, InputLiesAboveWhatOnlyShowsAndTheSmallAboveTheLarge) {
  _CtlS* large = AddControl({.type = kCtlGroupBox, .width = 200});
  _CtlS* label = AddControl({.type = kCtlLabel, .text = u":NAME"});
  _CtlS* lost = AddControl({.type = kCtlLabel, .text = u"@NOWHERE", .width = 90});
  Form* form = Open();
  // Added when the form is already open, and yet its window must come to the top of the order.
  _CtlS* edit = AddControl({.field = field_, .x = 10, .y = 20, .width = 40});
  // GW_CHILD gives the topmost child, and GW_HWNDNEXT the one below it, so the loop goes from top
  // to bottom.
  Handle window = GetWindow(FormWindowH(form), GW_CHILD);
  for (_CtlS* control : {edit, label, lost, large})
    EXPECT_EQ(std::exchange(window, GetWindow(window, GW_HWNDNEXT)), WindowOf(control));
  // ":NAME" shows the prompt of the field. "@NOWHERE" leads to nothing and is shown as it stands.
  EXPECT_EQ(TextOf(label) + TextOf(lost), u"Your name@NOWHERE");

  Rect place;
  Point origin;
  CtlGetScrollingPosF(FormGetCtlSetH(form), &origin.x, &origin.y);
  // The last two values are width and height, not edges. One unit is two pixels here: x 10 gives
  // 20, y 20 gives 40 and width 40 gives 80, while the right edge would be at 100.
  CtlGetRealPixPosF(CtlFindActiveCtlInstH(edit), &place.left, &place.top, &place.right, &place.bottom);
  EXPECT_EQ(place, (Rect{20 - origin.x, 40 - origin.y, 80, 24}));
}

TEST_F(ControlDefinitions, EqualFontsAreOneObjectUntilTheLastUserGoes) {
  QrvlFont font = {10, 700 << 16 | kCtlFontItalic | kCtlFontClipStroke | kCtlFontProofQuality, u"Serif", 0};
  LogFont described;
  QrvlFont back;
  CtlCnvQrvlFontToLogFontV(&font, &described, false);
  CtlCnvLogFontToQrvlFontV(&described, &back);
  // Compares all bytes, so the way back must also clear the rest of the face name after its end.
  EXPECT_EQ(memcmp(&font, &back, sizeof font), 0);

  // Leaves the face name without a terminator. The control must cut it to 31 characters and a
  // null.
  std::ranges::fill(font.face, u'x');
  _CtlS *first = AddControl({.font = &font}), *second = AddControl({.font = &font});
  // Kept apart, because the first control is deleted before the handle is tested.
  const Handle shared = first->font_handle;
  EXPECT_EQ(second->font_handle, shared);
  EXPECT_EQ(wcslen(first->font.face), 31u);
  CtlDelCtlF(first);
  EXPECT_TRUE(GetObjectW(shared, described));
  CtlDelCtlF(second);
  EXPECT_FALSE(GetObjectW(shared, described));
}

TEST_F(ControlDefinitions, AChangeShowsOnAllFormsAndEachKeepsItsOwnChain) {
  _CtlS* label = AddControl({.type = kCtlLabel, .text = u"Old text"});
  Form *first = Open(), *second = Open();
  _CtlS* edit = AddControl({.field = field_, .y = 30});
  // The field's chain starts with the control on the form that has the focus: the second form once
  // it is opened, and the first after FormSetFocusF.
  EXPECT_EQ(CtlGetFormH(field_->first_control_instance), second);
  FormSetFocusF(first);
  EXPECT_EQ(CtlGetFormH(field_->first_control_instance), first);
  EXPECT_EQ(CtlGetCtlWndH(field_->first_control_instance, 2), nullptr);

  _CtlExInfoS info = InfoOf(label);
  // Skips "Old ", so each form shows "text". The windows must stay the same ones, as only their
  // text changes.
  info.text += 4;
  const Handle before = WindowOf(label);
  EXPECT_EQ(CtlExChgCtlF(label, kCtlChangeText, &info), kSuccess);
  EXPECT_EQ(TextOf(label, first) + TextOf(label, second), u"texttext");
  EXPECT_EQ(WindowOf(label), before);

  // What the user has typed must survive a change of all parts of the definition.
  Type(u"kept");
  info = InfoOf(edit);
  info.style |= WS_BORDER;
  EXPECT_EQ(CtlChgCtlF(edit, ~0u, &info), kSuccess);
  EXPECT_EQ(TextOf(edit, first), u"kept");
  info.class_name = u"NOSUCHCLASS";
  EXPECT_EQ(CtlChgCtlF(edit, kCtlChangeClass, &info), kOutOfMemory);
  // Two labels and two edits were open; the failed change costs one edit, which leaves three.
  EXPECT_EQ(CtlGetCtlInstCountU(FormGetCtlSetH(first)) + CtlGetCtlInstCountU(FormGetCtlSetH(second)), 3u);
  EXPECT_EQ(AddControl({.window_class = u"NOSUCHCLASS"}), nullptr);
  // The control that could not be added leaves no definition behind, so only the label and the
  // edit count.
  EXPECT_EQ(CtlGetCtlGrpCountU(u"G"), 2u);
  // The edit's definition now names the missing class, so a new form gets the label alone.
  EXPECT_EQ(CtlGetCtlInstCountU(FormGetCtlSetH(Open())), 1u) << "the form does without it";
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("the control 'NOSUCHCLASS'")));
}

TEST_F(ControlDefinitions, AButtonFollowsItsAction) {
  _ActionS* action = DefineAction(ModuleNamed(), u"GO", 777);
  _CtlS* button = AddControl({.type = kCtlButton, .name = u"GO", .y = 40});
  Form* first = Open();
  Open();
  Click(button);
  EXPECT_THAT(commands_, ElementsAre(777));
  // Takes the window on the form opened first, to show that the action reaches forms other than
  // the latest.
  const Handle window = WindowOf(button, first);
  ActDisableActionF(action, true);
  ActHideActionF(action, true);
  EXPECT_FALSE(IsWindowEnabled(window) || IsWindowVisible(window));
  EXPECT_EQ(CtlEnableButtonF(first, 778, true), kNotFound);
  // Deleting the action takes the button with it, both the window and the definition.
  ActDelActionF(action);
  EXPECT_FALSE(IsWindow(window) || CtlValidHndH(button));
}

TEST_F(ControlDefinitions, APictureButtonNeverHoldsADeletedBitmap) {
  const std::vector<uint8_t> png = WritePng({2, 2, std::vector<uint32_t>(4, 0xFFFF0000)});
  VltBlobModAddBlobF(ModuleNamed(), 0, u"RED", u"", 2,
                     BlobFromMemH(png.data(), png.size(), kBlobPng, nullptr), nullptr);
  // The exclamation mark makes the text name a picture, and "red" finds the blob RED.
  _CtlS* button = AddControl({.type = kCtlButton, .text = u"!red", .y = 40});
  Open();
  EXPECT_EQ(driver::PixelOf(WindowOf(button), {80, 12}), RGB(255, 0, 0));
  _CtlExInfoS info = InfoOf(button);
  // Hands the button the very handles it has already. It must not delete the bitmap as an old one
  // and then go on using it.
  CtlExChgCtlF(button, kCtlChangeHandles, &info);
  BitmapInfo size;
  EXPECT_TRUE(GetObjectW(InfoOf(button).bitmaps[0], size));
  info.text = u"plain";
  CtlExChgCtlF(button, kCtlChangeText, &info);
  EXPECT_EQ(InfoOf(button).bitmaps[0], nullptr);
}

TEST_F(ControlDefinitions, InDesignHiddenControlsShowAndTakeNoInput) {
  // Has no WS_VISIBLE, so it is hidden when the form runs.
  _CtlS* edit = AddControl({.style = WS_CHILD, .y = 40});
  _GCtlInstS* set = FormGetCtlSetH(Open());
  CtlSetGrpCtlInstModeF(set, kCtlModeDesign);
  EXPECT_TRUE(IsWindowVisible(WindowOf(edit)));
  Click(edit);
  EXPECT_NE(GetFocus(), WindowOf(edit));
  CtlSetGrpCtlInstModeF(set, kCtlModeRun);
  EXPECT_FALSE(IsWindowVisible(WindowOf(edit)));
}

TEST_F(ControlDefinitions, ANoticeStandsForAHostedControlAndKeepsWhatThatHasStored) {
  // No component has this class id, so a notice takes the place of the control.
  _CtlS* hosted = AddControl({.type = kCtlHosted,
                              .field = field_,
                              .name = u"Chart",
                              .window_class = u"{0000000A-0000-0000-0000-000000000000}"});
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("component 'Chart'")));
  _CtlS* edit = AddControl({.field = field_, .y = 40});
  char key[kCtlPersistenceKeySize];
  CtlBuildPersistenceKeyV(u"G", u"Chart", key);
  // Stores five bytes under the key of the control before the form opens, as if the component had
  // saved them earlier.
  PersAddFormPersistenceH(u"M", 1, 0, key, sizeof key, key, sizeof key, "state", 5);
  Open();
  EXPECT_EQ(TextOf(hosted), u"Unable to create the control 'Chart'. Try to correct the problem!");
  Type(u"works");
  EXPECT_EQ(ValueOf(field_), u"works");
  // The notice shares the field with the edit, but must not show the field's value.
  EXPECT_EQ(TextOf(hosted), u"Unable to create the control 'Chart'. Try to correct the problem!");

  _CtlInstS *notice = CtlFindActiveCtlInstH(hosted), *other = CtlFindActiveCtlInstH(edit);
  EXPECT_EQ(CtlGetCtlWndH(notice, 2), nullptr);
  EXPECT_FALSE(CtlIsSelectableB(notice));
  // A notice has no component to carry out a verb, which differs from a control that isn't hosted
  // at all.
  EXPECT_EQ(CtlDoVerbF(notice, 0, 0, 0), kNotFound);
  EXPECT_EQ(CtlDoVerbF(other, 0, 0, 0), kBadParameter);
  // In pixels; at two pixels to a unit, the definition gets 30 by 16.
  int32_t width = 60, height = 32;
  EXPECT_EQ(CtlValidateSizeF(notice, 0, &width, &height), kSuccess);
  EXPECT_EQ(std::pair(InfoOf(hosted).width, InfoOf(hosted).height), std::pair(30, 16));

  _PersItemS* item = nullptr;
  // The notice has no state of its own to save, so the stored bytes must come back as they were.
  EXPECT_EQ(CtlRegeneratePersistenceF(notice, &item, 0, 0), kSuccess);
  const void* state = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(PersGetPersistenceF(item, &state, &size), kSuccess);
  EXPECT_EQ(std::string(static_cast<const char*>(state), size), "state");
}

}  // namespace
