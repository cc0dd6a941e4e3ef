// A message box is a dialog that is laid out for its text. Where nobody could see or answer it, none is made,
// and the answer needs no memory: the box may be the one that says that there is none left.
#include "platform/desktop/dialogs/message_box.h"

#include <new>

#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/dialogs/unseen.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

// ---- What a style means

struct ButtonSet {
  int32_t buttons[3];
  int32_t unmarked;  // the answer of a box that nobody sees, when the style marks no button
  int32_t escape;    // the answer of the Esc key; 0: the key does nothing
};
constexpr ButtonSet kButtonSets[] = {
    {{IDOK}, IDOK, IDOK},
    {{IDOK, IDCANCEL}, IDOK, IDCANCEL},
    {{IDABORT, IDRETRY, IDIGNORE}, IDIGNORE, 0},
    {{IDYES, IDNO, IDCANCEL}, IDYES, IDCANCEL},
    {{IDYES, IDNO}, IDYES, 0},
    {{IDRETRY, IDCANCEL}, IDCANCEL, IDCANCEL},
};

const ButtonSet& ButtonsOf(uint32_t style) {
  return kButtonSets[(style & 7) < std::size(kButtonSets) ? style & 7 : 0];
}

int32_t MarkedButton(uint32_t style, int32_t otherwise) {
  const uint32_t marked = style >> 8 & 3;
  const int32_t button = marked == 1 || marked == 2 ? ButtonsOf(style).buttons[marked] : 0;
  return button ? button : otherwise;
}

// Returns the answer to a box that nobody can see. Where the display has ended, somebody was at work and has
// agreed to nothing: No stands for Yes then, and Cancel for OK.
int32_t AnswerOfNobody(uint32_t style) {
  const auto& [agreeing, refusing, last] = ButtonsOf(style).buttons;
  const int32_t usual = MarkedButton(style, ButtonsOf(style).unmarked);
  return IsViewerLost() && usual == agreeing && refusing ? refusing : usual;
}

const char16_t* IconOf(uint32_t style) {  // returns the icon's name as a resource, or null
  constexpr const char16_t* kIcons[8] = {nullptr, u"#32513", u"#32514", u"#32515", u"#32516"};
  return kIcons[style >> 4 & 7];
}

// ---- The buttons' captions

struct ButtonName {
  const char16_t* key;  // the caption's name in the settings
  Wording caption;
};
constexpr ButtonName kButtonNames[] = {{u"OK", u"OK"},
                                       {u"Cancel", {u"Annuler", u"Cancel"}},
                                       {u"Abort", {u"&Abandonner", u"&Abort"}},
                                       {u"Retry", {u"&Réessayer", u"&Retry"}},
                                       {u"Ignore", {u"&Ignorer", u"&Ignore"}},
                                       {u"Yes", {u"&Oui", u"&Yes"}},
                                       {u"No", {u"&Non", u"&No"}}};

std::u16string CaptionIn(Language language, int32_t answer) {
  const ButtonName& name = kButtonNames[answer - IDOK];
  const std::string setting = DesktopSetting(u"Buttons", name.key);
  return setting.empty() ? name.caption.In(language) : Utf16(setting);
}

// ---- The layout, in dialog units

constexpr int32_t kMargin = 8, kGap = 4, kButtonHeight = 14, kLeastButtonWidth = 42, kMostTextWidth = 280;
constexpr int32_t kTextId = 0xFFFF, kIconId = 20;

// Measures in the font of dialogs.
class Ruler {
 public:
  Ruler() { SelectObject(context_, font_); }
  Ruler(const Ruler&) = delete;
  ~Ruler() {
    ReleaseDC(nullptr, context_);
    DeleteObject(font_);
  }

  static Point InUnits(Point pixels) {  // rounded up
    const Point units = PointOf(GetDialogBaseUnits());
    return {(pixels.x * 4 + units.x - 1) / std::max(units.x, 1),
            (pixels.y * 8 + units.y - 1) / std::max(units.y, 1)};
  }

  Point Size(std::u16string_view text, int32_t most_width = kMostTextWidth) const {
    Rect area{0, 0, most_width * SignedLowWord(GetDialogBaseUnits()) / 4, 0};
    DrawTextW(context_, text.data(), static_cast<int32_t>(text.size()), area,
              DT_CALCRECT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX);
    return InUnits({Bounded(area.right), Bounded(area.bottom)});
  }

 private:
  const Handle context_ = GetDC(nullptr), font_ = CreateDialogFont();
};

std::u16string WithLineEndsOfEdits(std::u16string_view text) {
  std::u16string lines;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text.substr(i, 2) == u"\r\n") continue;
    lines += text[i] == u'\r' || text[i] == u'\n' ? u"\r\n" : text.substr(i, 1);
  }
  return lines;
}

// Places the icon left of the text, and the buttons below at the right.
class BoxLayout {
 public:
  BoxLayout(Language language, const char16_t* text, const char16_t* title, uint32_t style) : text_(text) {
    const ButtonSet& set = ButtonsOf(style);
    const auto count = static_cast<int32_t>(std::ranges::count_if(set.buttons, std::identity()));
    int32_t button_width = kLeastButtonWidth;
    for (int32_t i = 0; i < count; ++i) {
      captions_[i] = CaptionIn(language, set.buttons[i]);
      button_width = std::max(button_width, ruler_.Size(captions_[i]).x + 2 * kMargin);
    }
    const int32_t row_width = count * (button_width + kGap) - kGap;
    const Point end = AddMessage(IconOf(style));
    const int32_t title_width = std::min(ruler_.Size(title).x + 3 * kMargin, kMostTextWidth);
    const int32_t width =
        std::max({end.x + kMargin, row_width + 2 * kMargin, title_width, 3 * kLeastButtonWidth});
    const int32_t top = end.y + kMargin + 2;
    for (int32_t i = 0; i < count; ++i) {
      const bool is_default = set.buttons[i] == MarkedButton(style, set.buttons[0]);
      const int32_t left = width - kMargin - row_width + i * (button_width + kGap);
      items_.push_back(rows::PushButton(set.buttons[i], captions_[i].c_str(),
                                        Place(left, top, {button_width, kButtonHeight}),
                                        is_default ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON)
                           .Without(i > 0 ? WS_GROUP : 0));
    }
    layout = {title, static_cast<int16_t>(width), static_cast<int16_t>(top + kButtonHeight + kMargin), items_,
              set.escape ? kDialogStyle : kDialogStyle & ~WS_SYSMENU};
  }
  BoxLayout(const BoxLayout&) = delete;

  DialogTemplate layout{};

 private:
  static ItemPlace Place(int32_t x, int32_t y, Point size) {
    return {static_cast<int16_t>(x), static_cast<int16_t>(y), static_cast<int16_t>(size.x),
            static_cast<int16_t>(size.y)};
  }

  // Adds the icon and the text, and returns their bottom right corner. A text that does not fit on the screen
  // as a label goes into an edit, which scrolls and breaks long words.
  Point AddMessage(const char16_t* icon) {
    const Point icon_size = icon ? Ruler::InUnits({32, 32}) : Point{};
    if (icon) items_.push_back(rows::Label(kIconId, icon, Place(kMargin, kMargin, icon_size), SS_ICON));
    const int32_t left = kMargin + (icon ? icon_size.x + kMargin : 0);
    const Point screen =
        Ruler::InUnits({GetSystemMetrics(SM_CXFULLSCREEN), GetSystemMetrics(SM_CYFULLSCREEN)});
    const Point most{std::min(kMostTextWidth, screen.x * 3 / 4), screen.y * 2 / 3};
    Point size = ruler_.Size(text_, most.x);
    const int32_t top = kMargin + std::max(0, icon_size.y - size.y) / 2;
    if (size.x <= most.x && size.y <= most.y) {
      items_.push_back(rows::Label(kTextId, text_.c_str(), Place(left, top, size), SS_NOPREFIX));
    } else {
      text_ = WithLineEndsOfEdits(text_);
      const int64_t more_lines = size.x / std::max(most.x, 1) + 2;
      size = {most.x,
              static_cast<int32_t>(std::min<int64_t>(size.y + more_lines * ruler_.Size(u"X").y, most.y))};
      items_.push_back(
          rows::EditBox(kTextId, Place(left, top, size), ES_MULTILINE | ES_READONLY | WS_VSCROLL));
      items_.back().text = text_.c_str();
    }
    return {left + size.x, std::max(top + size.y, kMargin + icon_size.y)};
  }

  const Ruler ruler_;
  std::u16string text_, captions_[3];
  std::vector<DialogItem> items_;
};

// Shows the box and returns the answer, below 0 when there was none.
int32_t ShowBox(Language language, Handle owner, const char16_t* text, const char16_t* title,
                uint32_t style) {
  if (!CanBeAnswered()) {
    if (witness) witness->SeeUnanswered({driver::ModalKind::kMessageBox, nullptr, 0, title, text});
    return -1;
  }
  const BoxLayout box(language, text, title, style);
  const ButtonSet& set = ButtonsOf(style);
  const auto procedure = [&](Handle dialog, uint32_t message, uint64_t wparam, int64_t) -> int64_t {
    if (message == WM_INITDIALOG) SetFocus(FindDefaultButton(dialog));
    if (message != WM_COMMAND || HighWord(wparam) != BN_CLICKED) return false;
    const auto answer = static_cast<int32_t>(wparam == IDCANCEL ? set.escape : LowWord(wparam));
    if (answer && std::ranges::count(set.buttons, answer)) EndDialog(dialog, answer);
    return true;
  };
  return static_cast<int32_t>(RunDialog({.layout = box.layout,
                                         .owner = IsWindow(owner) ? owner : nullptr,
                                         .procedure = procedure,
                                         .kind = driver::ModalKind::kMessageBox,
                                         .text = text}));
}

}  // namespace

int32_t MessageBoxIn(Language language, Handle owner, const char16_t* text, const char16_t* title,
                     uint32_t style) {
  if (!text) text = u"";
  if (!title) title = u"";
  int32_t answer = witness ? witness->AnswerBox() : 0;
  bool is_seen = true;
  try {
    if (!answer) {
      is_seen = CanBeAnswered();
      answer = ShowBox(language, owner, text, title, style);
    }
  } catch (const std::bad_alloc&) {  // the box counts as one that nobody sees
    is_seen = false;
  }
  if (answer <= 0) answer = AnswerOfNobody(style);
  if (!is_seen) TellUnseen(title, {text}, answer);
  if (witness) witness->SeeBox(owner, title, text, style, answer);
  return answer;
}

int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style) {
  return MessageBoxIn(Language::kEnglish, owner, text, title, style);
}

std::u16string ButtonCaption(Language language, int32_t answer) { return CaptionIn(language, answer); }

}  // namespace platform
