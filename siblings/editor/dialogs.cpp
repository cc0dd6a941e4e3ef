/*
 * Builds the find, replace and font dialogs and runs each as a modal question. AskForSearch and
 * AskForFont put the proposal into a question object on their stack, and Ask opens the template
 * for the current language with that object's address. RunQuestion, which serves all three
 * dialogs, lets the object fill the controls with Show at the start and read them with Take on OK.
 * A Take that refuses keeps the dialog open; after a cancel the object is dropped with whatever it
 * has read.
 */
#include "siblings/editor/dialogs.h"

#include <set>

#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/resource.h"
#include "platform/text.h"
#include "siblings/editor.h"
#include "zqkrnl/env.h"

namespace siblings::editor {
namespace {

using namespace platform;
using namespace platform::rows;

constexpr Wording kSought{u"&Rechercher :", u"Fi&nd what:"}, kCancel{u"Annuler", u"Cancel"},
    kMatchCase{u"Respecter la &casse", u"Match &case"};

// Each label stands right before the box it names, since its access key moves the focus to the
// control that follows.
constexpr DialogItem kFindItems[] = {
    Label(kNoId, kSought, {7, 9, 52, 9}),
    EditBox(kEdwSoughtId, {62, 7, 131, 12}),
    CheckBox(kEdwMatchCaseId, kMatchCase, {62, 23, 131, 10}),
    DefaultButton(IDOK, {u"Rechercher", u"Find"}, {81, 40, 54, 14}),
    PushButton(IDCANCEL, kCancel, {139, 40, 54, 14}),
};
constexpr DialogItem kReplaceItems[] = {
    Label(kNoId, kSought, {7, 9, 60, 9}),
    EditBox(kEdwSoughtId, {70, 7, 132, 12}),
    Label(kNoId, {u"Remplacer &par :", u"Re&place with:"}, {7, 25, 60, 9}),
    EditBox(kEdwReplacementId, {70, 23, 132, 12}),
    CheckBox(kEdwMatchCaseId, kMatchCase, {70, 39, 132, 10}),
    DefaultButton(IDOK, {u"Tout remplacer", u"Replace all"}, {70, 56, 64, 14}),
    PushButton(IDCANCEL, kCancel, {138, 56, 64, 14}),
};
constexpr DialogItem kFontItems[] = {
    Label(kNoId, {u"&Police :", u"&Font:"}, {7, 7, 130, 9}),
    ListBox(kEdwFacesId, {7, 18, 130, 82}),
    Label(kNoId, {u"&Taille :", u"&Size:"}, {144, 7, 45, 9}),
    EditBox(kEdwPointsId, {144, 18, 45, 12}, ES_NUMBER),
    DefaultButton(IDOK, u"OK", {95, 107, 45, 14}),
    PushButton(IDCANCEL, kCancel, {144, 107, 45, 14}),
};
constexpr DialogTemplate kFind{{u"Rechercher", u"Find"}, 200, 61, kFindItems};
constexpr DialogTemplate kReplace{{u"Remplacer", u"Replace"}, 209, 77, kReplaceItems};
constexpr DialogTemplate kFont{{u"Police", u"Font"}, 196, 128, kFontItems};
// Ask adds 64 for each language after the first, so the find dialog goes by 1000, 1064, 1128 and
// so on. The numbers in the first language must not differ by a multiple of 64.
const Resource find_dialog(nullptr, kEdwFindDialog, &kFind, Resource::kFiveLanguages);
const Resource replace_dialog(nullptr, kEdwReplaceDialog, &kReplace, Resource::kFiveLanguages);
const Resource font_dialog(nullptr, kEdwFontDialog, &kFont, Resource::kFiveLanguages);

constexpr char16_t kQuestionProperty[] = u"EdwQuestion";

// Handles the messages of a question's dialog. The question fills that with Show, and reads it with Take,
// which may refuse what it finds.
template <class Question>
int64_t RunQuestion(Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_INITDIALOG) {
    // Later messages don't bring the question's address, so the dialog keeps it as a property.
    // Messages that arrive before this one find none and are left to the dialog manager.
    SetPropW(dialog, kQuestionProperty, AsHandle(lparam));
    reinterpret_cast<Question*>(lparam)->Show(dialog);
    return true;
  }
  auto* question = reinterpret_cast<Question*>(GetPropW(dialog, kQuestionProperty));
  if (message != WM_COMMAND || !question) return false;
  const auto id = static_cast<int32_t>(LowWord(wparam));
  if (id == kEdwMatchCaseId) return CheckDlgButton(dialog, id, !IsDlgButtonChecked(dialog, id));
  // The id becomes the result of DialogBoxParamW, where Ask takes anything but IDOK as a cancel, a
  // failure to open included.
  if (id == IDCANCEL || (id == IDOK && question->Take(dialog))) EndDialog(dialog, id);
  return true;
}

template <class Question>
bool Ask(Handle owner, uint32_t number, Question& question) {
  return DialogBoxParamW(nullptr, number + 64 * (EnvGetCurLangU() - 1), owner, RunQuestion<Question>,
                         reinterpret_cast<int64_t>(&question)) == IDOK;
}

// Returns false so that Take can pass the refusal on directly. The whole entry is selected, so
// that typing replaces it.
bool Refuse(Handle dialog, int32_t id) {
  MessageBeep(0);
  SetFocus(GetDlgItem(dialog, id));
  SendDlgItemMessageW(dialog, id, EM_SETSEL, 0, -1);
  return false;
}

struct SearchQuestion {
  Search search;

  void Show(Handle dialog) const {
    SetDlgItemTextW(dialog, kEdwSoughtId, search.sought.c_str());
    SetDlgItemTextW(dialog, kEdwReplacementId, search.replacement.c_str());
    CheckDlgButton(dialog, kEdwMatchCaseId, search.matches_case);
  }
  bool Take(Handle dialog) {
    search.sought = WindowText(GetDlgItem(dialog, kEdwSoughtId));
    // The find dialog has no such box; the replacement proposed to it then stays as it was.
    if (GetDlgItem(dialog, kEdwReplacementId))
      search.replacement = WindowText(GetDlgItem(dialog, kEdwReplacementId));
    search.matches_case = IsDlgButtonChecked(dialog, kEdwMatchCaseId);
    // An empty text would be found at every place without moving the search on, and
    // EditWindow::ReplaceAll relies on each match having a length.
    return !search.sought.empty() || Refuse(dialog, kEdwSoughtId);
  }
};

struct FontQuestion {
  // GetDlgItemInt gives 0 for an empty or unreadable entry, so the lower limit refuses that too.
  static constexpr uint32_t kFewestPoints = 4, kMostPoints = 72;

  LogFont font;
  std::set<std::u16string> faces = {};

  // Returns the font's size in points, of which each is 4/3 pixels. A height above 0 is that of the cell,
  // about a fifth more.
  int32_t Points() const { return font.height < 0 ? (2 - 3 * font.height) / 4 : (5 * font.height + 4) / 8; }

  void Show(Handle dialog) {
    // The set sorts the faces and keeps one of each, as the enumeration can report a face once for
    // every character set.
    const FontCallback note = [](const LogFont& found, const TextMetrics&, uint32_t, int64_t found_faces) {
      reinterpret_cast<std::set<std::u16string>*>(found_faces)->insert(found.face);
      return 1;
    };
    const Handle screen = GetDC(nullptr);
    EnumFontFamiliesExW(screen, {.character_set = DEFAULT_CHARSET}, note, reinterpret_cast<int64_t>(&faces),
                        0);
    ReleaseDC(nullptr, screen);
    // The current face is added even if the enumeration did not find it, so there is always a row
    // to select. Rows follow the order of the set, by which Take turns a row back into a face.
    const auto current = faces.insert(font.face).first;
    for (const std::u16string& face : faces)
      SendDlgItemMessageW(dialog, kEdwFacesId, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(face.c_str()));
    SendDlgItemMessageW(dialog, kEdwFacesId, LB_SETCURSEL, std::distance(faces.begin(), current), 0);
    char16_t points[12];
    FormatText(points, std::size(points), u"%d", Points());
    SetDlgItemTextW(dialog, kEdwPointsId, points);
  }
  bool Take(Handle dialog) {
    const uint32_t points = GetDlgItemInt(dialog, kEdwPointsId, nullptr, false);
    if (points < kFewestPoints || points > kMostPoints) return Refuse(dialog, kEdwPointsId);
    // Rounds 4/3 pixels a point to the nearest: 10 points give -(41 / 3) = -13, from which Points
    // gets (2 + 39) / 4 = 10 again. Below 0 the height is that of the characters, not of the cell.
    font.height = -static_cast<int32_t>((4 * points + 1) / 3);
    font.width = 0;
    const int64_t row = SendDlgItemMessageW(dialog, kEdwFacesId, LB_GETCURSEL, 0, 0);
    // Without a selected row the list box answers below 0, and the face stays.
    if (row >= 0 && row < std::ssize(faces)) CopyCut(font.face, *std::next(faces.begin(), row));
    return true;
  }
};

}  // namespace

std::optional<Search> AskForSearch(Handle owner, Search search, bool with_replacement) {
  SearchQuestion question{std::move(search)};
  if (!Ask(owner, with_replacement ? kEdwReplaceDialog : kEdwFindDialog, question)) return std::nullopt;
  return question.search;
}

std::optional<LogFont> AskForFont(Handle owner, LogFont font) {
  FontQuestion question{font};
  if (!Ask(owner, kEdwFontDialog, question)) return std::nullopt;
  return question.font;
}

}  // namespace siblings::editor
