// A main window with forms on the group "CUST" of WithLines, and a user who works in them.
#pragma once

#include "siblings/forms.h"
#include "tests/rowsets/with_lines.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/vs.h"

class WithForms : public WithLines {
 protected:
  using Form = siblings::Form;

  WithForms() {
    platform::UseFixedMetrics(true);
    for (_FldS* field : {no_, name_, due_}) Dress(field);
    on_event_ = [this](uint32_t event, void* object, void* argument) {
      return OnEvent(event, object, argument);
    };
  }
  void TearDown() override {
    platform::DestroyWindow(window_);
    EXPECT_EQ(siblings::FormWithFocusH(), nullptr);
    EndWindowTest();
  }

  // Gives a field its colours, and its name as the prompt if it has none.
  static _FldS* Dress(_FldS* field) {
    FldSetValColorF(field, kVsWhite);
    if (field->Text(kPromptText).empty()) FldChgPromptF(field, field->name);
    return field;
  }
  static _FldS* PlacedField(const NewField& definition, uint32_t column, uint32_t line) {
    _FldS* field = Dress(AddField(definition));
    FldSetPromptPosInVsF(field, column - 10, line);
    FldSetValPosInVsF(field, column, line);
    return field;
  }

  Form* Create(siblings::FormCreation creation) {
    if (!creation.parent) creation.parent = window_;
    if (!creation.width) creation.width = 600;
    if (!creation.height) creation.height = 200;
    Form* form = nullptr;
    EXPECT_EQ(FormCreateF(creation, &form), kSuccess);
    return form;
  }
  // Focused and the next three functions make a form that has the focus.
  Form* Focused(const siblings::FormCreation& creation) {
    Form* form = Create(creation);
    EXPECT_EQ(FormSetFocusF(form), kSuccess);
    platform::driver::Pump();
    moves_.clear();
    return form;
  }
  Form* RecordForm(const char16_t* group = u"CUST") {
    return Focused({.kind = siblings::kStandardRecordForm,
                    .instance = GinstCreateGInstH(group, kVerticalInstance, false, 0, 0)});
  }
  Form* ListForm(_GrpInstS* list) { return Focused({.kind = siblings::kStandardListForm, .instance = list}); }
  Form* Grid(_GrpInstS* list) {
    return Focused(
        {.kind = siblings::kListGrid, .style = siblings::kFormSelectionBufferStyle, .instance = list});
  }

  static void Press(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    platform::driver::PressKey(key, with);
    platform::driver::Pump();
  }
  static void Type(std::u16string_view text) {
    platform::driver::TypeText(text);
    platform::driver::Pump();
  }
  static platform::Handle SurfaceOf(Form* form) { return FormWindowH(form, FormIsListB(form) ? 0 : 1); }
  // Returns the pixel at a position in the field's value; in a list, that on the given line of the screen.
  static platform::Point PixelOf(Form* form, _FldS* field, uint32_t position = 0, uint32_t line = 0) {
    uint32_t left = 1, top = 1;
    VsGetViewPortOrgF(FormScreenH(form), &left, &top);
    platform::Point pixel;
    VsCnvChrPosToPixF(FormScreenH(form), field->value_x + position - left,
                      (line ? line : field->value_y) - top, &pixel.x, &pixel.y);
    return {pixel.x + 2, pixel.y + 4};
  }
  static void Click(Form* form, _FldS* field, uint32_t position = 0, uint32_t line = 0) {
    platform::driver::Click(SurfaceOf(form), PixelOf(form, field, position, line));
    platform::driver::Pump();
  }

  static std::string Value(_FldS* field) { return platform::Utf8(TrimRight(field->value)); }
  // Returns a line of the screen, with one blank in place of several.
  static std::string Shown(Form* form, uint32_t line) {
    platform::driver::Pump();
    std::u16string text(1000, 0);
    VsGetLineTxtF(FormScreenH(form), line, text.data());
    text.erase(
        std::unique(text.begin(), text.end(), [](char16_t a, char16_t b) { return a == u' ' && b == a; }),
        text.end());
    return Trimmed(text.c_str());
  }
  static void ExpectNoStalePixels(Form* form) {
    platform::driver::Pump();
    const platform::Handle frame = FormWindowH(form, siblings::kFormFrameWindow);
    const auto before = platform::driver::TakePicture(frame).pixels;
    for (const platform::Handle window : {frame, FormWindowH(form), SurfaceOf(form)})
      platform::InvalidateRect(window, nullptr, true);
    platform::driver::Pump();
    EXPECT_TRUE(before == platform::driver::TakePicture(frame).pixels);
  }

  // Returns what has happened since the last call, such as "-NO +NAME ?2 =2 !NO": fields left (-) and entered
  // (+), rows asked for (?) and reached (=), and fields with an error (!).
  std::string TakeMoves() { return std::exchange(moves_, {}); }

  platform::Handle window_ = CreateTestWindow({.place = {0, 0, 760, 540}});
  std::function<uint64_t(uint32_t event, void* object, void* argument)> handler_;

 private:
  uint64_t OnEvent(uint32_t event, void* object, void* argument) {
    const auto note = [&](const std::string& text) { moves_ += (moves_.empty() ? "" : " ") + text; };
    const auto name = [&] { return platform::Utf8(static_cast<_FldEventInfoS*>(object)->field->name); };
    const std::string number = std::to_string(reinterpret_cast<uint64_t>(argument));
    if (event == kEventFldLeft) note("-" + name());
    if (event == kEventFldEntered) note("+" + name());
    if (event == kEventFldError) note("!" + name());
    if (event == kEventBeforeRowChange) note("?" + number);
    if (event == kEventRowChanged) note("=" + number);
    const auto handler = handler_;
    // Only an application has texts for messages, and these tests have none.
    if (event == kEventErrorMessage) return kProgrammerRefused;
    if (event == kEventRowChanged && !handler) return 1;  // no record stands behind the rows
    return handler ? handler(event, object, argument) : 0;
  }

  std::string moves_;
};
