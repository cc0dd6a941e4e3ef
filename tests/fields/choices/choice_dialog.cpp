/*
 * Drives the modal dialog that picks entries from a choice list, checking its answer and the text
 * it leaves in the value buffer. Because the dialog call blocks, a test queues its steps first;
 * they then run inside the open dialog, either acting on it or inspecting it. The fixture supplies
 * a master window with a focused child, and its destructor checks that no step is left over. Later
 * tests reach the same dialog through KXChoiceLst and through a field.
 */
#include "resources/choice_dialog.h"

#include "platform/desktop/measure.h"
#include "tests/fields/with_tables.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;
using std::u16string;
using testing::ElementsAre;

class ChoiceDialog : public WithTables {
 protected:
  ChoiceDialog() {
    MisFindCurMasterP()->main_window = main_window_ = CreateTestWindow({.place = {100, 100, 500, 400}});
    // The focus sits on a child so that the destructor can tell whether the dialog gave it back to
    // the very window that had it.
    SetFocus(focus_ = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = main_window_}));
  }
  ~ChoiceDialog() override {
    EXPECT_EQ(GetFocus(), focus_);
    EXPECT_THAT(Complaints(), testing::IsEmpty());
    EXPECT_THAT(Unanswered(), testing::IsEmpty());
    EXPECT_EQ(StepsLeft(), 0u);
    EndWindowTest();
  }

  // What the dialog returns, and the value afterwards.
  using Outcome = std::pair<int32_t, u16string>;
  // The value is a copy that the dialog overwrites in place, and its length is the room offered.
  // The whole string is returned, so padding counts: b with three blanks comes back as B with
  // three blanks.
  static Outcome Choose(const char16_t* list, uint32_t type, u16string value, std::vector<Step> steps) {
    QueueSteps(std::move(steps));
    const int32_t answer =
        ChoiceOpenChoiceListDlgF(list, type, value.data(), static_cast<uint32_t>(value.size()));
    return {answer, value};
  }
  static Step Selected(std::vector<int32_t> rows) {
    return [=](const ModalInfo& dialog) {
      EXPECT_EQ(SelectedRows(GetDlgItem(dialog.window, kChoiceRows)), rows);
      EXPECT_EQ(GetFocus(), GetDlgItem(dialog.window, kChoiceRows));
    };
  }
  static Rect PlaceOf(Handle window) {
    Rect place;
    GetWindowRect(window, place);
    return place;
  }

  Handle main_window_, focus_;
};

TEST_F(ChoiceDialog, OneEntryIsChosen) {
  constexpr uint32_t kType = kFldAlphanumericChoice;
  const char16_t* list = u"Z,B,\"a:b\"";
  EXPECT_EQ(Choose(list, kType, u"b   ", {Selected({1}), step::Press(IDOK)}), Outcome(0, u"B   "));
  // Cancelling gives -1 and leaves the value alone, although row 0 was selected meanwhile.
  EXPECT_EQ(
      Choose(list, kType, u"a:b", {Selected({2}), step::SelectRow(kChoiceRows, 0), step::Press(IDCANCEL)}),
      Outcome(-1, u"a:b"));
  EXPECT_EQ(Choose(list, kFldAlphanumeric, u"   ", {Selected({0}), step::DoubleClickRow(kChoiceRows, 2)}),
            Outcome(0, u"a:b"));
  // Without an exact match, the start of a code or of a description is enough, so A finds A1 and
  // fr finds France; ? matches neither and falls back to row 0.
  for (auto [typed, row] : {std::pair(u"?  ", 0), {u"A  ", 2}, {u" fr", 1}})
    Choose(u"US:United States,CH:France,A1:", kType, typed, {Selected({row}), step::Press(IDCANCEL)});
  EXPECT_EQ(Choose(list, kType, u"B", {step::Key(VK_UP), step::Key(VK_RETURN)}), Outcome(0, u"Z"));
  // OK with nothing to select leaves the dialog open, which is why a second step has to close it.
  EXPECT_EQ(Choose(nullptr, kType, u"B", {step::Press(IDOK), step::Close()}), Outcome(-1, u"B"));
  EXPECT_EQ(Choose(u"\"1:10\",1", kType, u"1:10", {Selected({0}), step::Press(IDOK)}), Outcome(0, u"1:10"));
  EXPECT_EQ(Choose(u"7,\" 7\"", kType, u" 7", {Selected({1}), step::Press(IDOK)}), Outcome(0, u" 7"));
}

TEST_F(ChoiceDialog, AnEntryIsFoundByTypingItsCodeOrItsName) {
  const Step shows_whole_rows = [](const ModalInfo& dialog) {
    const Handle rows = GetDlgItem(dialog.window, kChoiceRows);
    Rect room, row;
    GetClientRect(rows, room);
    SendMessageW(rows, LB_GETITEMRECT, 0, reinterpret_cast<int64_t>(&row));
    EXPECT_EQ(room.Height() % row.Height(), 0);
  };
  // No entry begins with ff, so the second f moves on from France to Finland; the x in bx matches
  // nothing and leaves Belgium selected.
  const std::pair<const char16_t*, const char16_t*> kCases[] = {
      {u"f", u"FR"}, {u"fi", u"FI"}, {u"ff", u"FI"}, {u"fra", u"FR"}, {u"united k", u"UK"}, {u"bx", u"BE"},
  };
  for (const auto& [typed, code] : kCases)
    EXPECT_EQ(Choose(u"AT:Austria,BE:Belgium,US:United States,FR:France,FI:Finland,UK:United Kingdom",
                     kFldAlphanumericChoice, u"  ", {shows_whole_rows, step::Type(typed), step::Press(IDOK)}),
              Outcome(0, code))
        << Utf8(typed);
}

TEST_F(ChoiceDialog, SeveralEntriesAreChosenAsFarAsTheyFit) {
  const char16_t* list = u"A,\"x,y\",C";
  const auto pick = [&](u16string value, std::vector<int32_t> before, std::vector<int32_t> after,
                        int32_t button) {
    return Choose(list, kFldNumericMultipleChoice, value,
                  {Selected(before), step::SelectRows(kChoiceRows, after), step::Press(button)});
  };
  EXPECT_EQ(pick(u"A,C  ", {0, 2}, {0}, IDOK), Outcome(0, u"A    "));
  EXPECT_EQ(pick(u"\"x,y\"    ", {1}, {0, 1, 2}, IDOK), Outcome(0, u"A,\"x,y\",C"));
  // Four characters hold A and C but not the quoted entry between them, which is skipped while the
  // later, shorter one still goes in.
  EXPECT_EQ(pick(u"    ", {}, {0, 1, 2}, IDOK), Outcome(0, u"A,C "));
  // Cancelling answers 1 for a multiple choice, where a single choice answers -1.
  EXPECT_EQ(pick(u"C", {2}, {0}, IDCANCEL), Outcome(1, u"C"));
}

TEST_F(ChoiceDialog, LongRowsWidenItUpToTheScreen) {
  for (size_t length : {1, 50, 240}) {
    const u16string description(length, u'm'), list = u"CODE:" + description;
    const Step look = [&](const ModalInfo& dialog) {
      const Handle rows = GetDlgItem(dialog.window, kChoiceRows);
      const Rect whole = PlaceOf(dialog.window), box = PlaceOf(rows),
                 ok = PlaceOf(GetDlgItem(dialog.window, IDOK));
      const int32_t needed =
          TextMeasure(reinterpret_cast<Handle>(SendMessageW(rows, WM_GETFONT, 0, 0))).Width(description);
      // At 240 letters the description is wider than the list box, because the dialog must stay
      // within the screen; the layout checks below have to hold even then.
      EXPECT_EQ(box.Width() > needed, length < 240);
      EXPECT_TRUE(whole.left >= 0 && box.right < ok.left && ok.right < whole.right &&
                  box.bottom < whole.bottom && whole.right <= GetSystemMetrics(SM_CXFULLSCREEN))
          << length;
    };
    Choose(list.c_str(), kFldAlphanumericChoice, u" ", {look, step::Press(IDCANCEL)});
  }
}

TEST_F(ChoiceDialog, ColoursFromTheDatabasePopUpInEachForm) {
  CurrentSettings().most_choices = 2;
  _FldS* colour = AddField({.type = kFldNumericChoice});
  KXChoiceLst object;
  object.SetFldV(colour);
  ASSERT_EQ(object.BuildFromDbF(nullptr, u"SELECT ID*10,CODE,NAME FROM COLOURS", 0, 0), kSuccess);
  ExpectBoxes({"The limit of 2 choices"});

  // The mode decides how the buffer names an entry: White is 20 by database value, WW by code and
  // 2 by its position counted from one. A null or empty title gives a caption in the current
  // language.
  const struct {
    uint32_t mode, language;
    const char16_t *before, *after, *title, *caption;
  } kCases[] = {{KXChoiceLst::kPopupDbValue, 1, u"10", u"20", nullptr, u"Sélectionner une réponse"},
                {KXChoiceLst::kPopupScreenValue, 2, u"R", u"WW", u"", u"Select an Answer"},
                {KXChoiceLst::kPopupEntryNumber, 2, u"1", u"2", u"Colour", u"Colour"}};
  char16_t answer[8];
  for (const auto& c : kCases) {
    UseLanguage(c.language);
    const Step look = [&](const ModalInfo& dialog) {
      EXPECT_EQ(Find({.text = c.caption}), dialog.window);
      EXPECT_THAT(Rows(GetDlgItem(dialog.window, kChoiceRows)), ElementsAre(u"R\tRed", u"WW\tWhite, warm"));
    };
    QueueSteps({look, Selected({0}), step::DoubleClickRow(kChoiceRows, 1)});
    CopyCut(answer, c.before);
    EXPECT_EQ(object.PopupF(nullptr, answer, c.title, 8, c.mode), kSuccess);
    EXPECT_EQ(u16string(answer), c.after);
  }
  // Deleting the field while the popup is open must not disturb it; cancelling then still
  // succeeds, and empties the buffer that held 2.
  QueueSteps({[&](const ModalInfo&) { FldDelFldF(colour); }, step::Press(IDCANCEL)});
  EXPECT_EQ(object.PopupF(main_window_, answer, nullptr, 8, KXChoiceLst::kPopupEntryNumber), kSuccess);
  EXPECT_EQ(u16string(answer), u"");
}

TEST_F(ChoiceDialog, OfAFieldEntersWhatWasChosen) {
  WatchLines();
  _FldS* colour = AddField({.choices = u"R,G,B"});
  colour->NewValue().Put(u"G");
  const auto open = [&](std::vector<Step> steps) {
    QueueSteps(std::move(steps));
    EXPECT_EQ(FldOpenChoiceListDlgF(main_window_, nullptr, nullptr, colour), kSuccess);
  };
  open({Selected({1}), step::SelectRow(kChoiceRows, 0), step::Press(IDCANCEL)});
  EXPECT_EQ(Shown(colour), "G");
  EXPECT_EQ(colour->state, 0u);
  open({step::DoubleClickRow(kChoiceRows, 2)});
  EXPECT_EQ(Shown(colour), "B");
  EXPECT_EQ(colour->state, 0x249u);
  open({[&](const ModalInfo&) { FldDelFldF(colour); }, step::DoubleClickRow(kChoiceRows, 0)});
  colour = name_;  // this field has no list
  open({});
  // Four openings leave a single event, from the accepted B: cancelling, deleting the field while
  // the dialog is open and a field without a list report nothing.
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 F 9"));
  EXPECT_EQ(lines_changed_, 1u);
}

TEST_F(ChoiceDialog, OfAFieldTellsWhenNotAllThatWasChosenFits) {
  // MO,TU,WE takes eight characters against a size of six, so the value ends after TU and a box
  // names the field.
  _FldS* days = AddField({.name = u"DAYS", .type = kFldMultipleChoice, .size = 6, .choices = u"MO,TU,WE"});
  QueueSteps({step::SelectRows(kChoiceRows, {0, 1, 2}), step::Press(IDOK)});
  EXPECT_EQ(FldOpenChoiceListDlgF(main_window_, nullptr, nullptr, days), kSuccess);
  EXPECT_EQ(Shown(days), "MO,TU");
  ExpectBoxes({"'DAYS' in the group 'G' is too small"});
}

}  // namespace
