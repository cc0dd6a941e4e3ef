// The edit control: "EDIT", and "RICHEDIT", which keeps its changes to itself until it is asked for them.
#include <atomic>

#include "platform/desktop/controls/look.h"
#include "platform/desktop/controls/text_view.h"
#include "platform/text.h"

namespace platform {
namespace {

// Adds to the text view what an edit's styles and messages decide. Messages come in through
// Answer, which handles a few and hands the rest to TextView. The overrides work out options,
// letter case and colours from the live style, so a change of style counts the next time one of
// them is asked. Notifications go to the parent, and RichEdit differs only in when EN_CHANGE is
// among them.
class Edit : public TextView {
 public:
  explicit Edit(Handle window, bool tells_changes = true)
      : TextView(window, 1), tells_changes_(tells_changes) {}
  // Stays true under ES_PASSWORD even when EM_SETPASSWORDCHAR has set 0 and the mask is off.
  bool HidesText() const override { return HasStyle(ES_PASSWORD) || password_character_ > 0; }

 protected:
  int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam) override;

  bool tells_changes_;

 private:
  Options CurrentOptions() const override;
  std::u16string Adopted(std::u16string_view text) const override;
  void TellChanged() override {
    // The parent may destroy the control during EN_UPDATE; Notify then returns false, and
    // tells_changes_ is not touched.
    if (Notify(EN_UPDATE) && tells_changes_) Notify(EN_CHANGE);
  }
  void TellFull() override { Notify(EN_MAXTEXT); }
  Handle PrepareColors(Handle context) override;

  Rect FormattingRectangle() const;
  bool Refuses(char16_t character) const;

  std::atomic<int32_t> password_character_ = -1;  // -1: as the style has it
};

class RichEdit : public Edit {
 public:
  explicit RichEdit(Handle window) : Edit(window, false) {}

 private:
  int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message != EM_SETEVENTMASK) return Edit::Answer(message, wparam, lparam);
    // Only the ENM_CHANGE bit is kept. It is 1, so the old flag returned as 0 or 1 is also the old
    // mask, as far as it is kept.
    return std::exchange(tells_changes_, lparam & ENM_CHANGE);
  }
};

Edit::Options Edit::CurrentOptions() const {
  const uint32_t style = Style();
  // Read once, so that the test and the use below see the same value. With ES_PASSWORD, -1 gives
  // '*', 35 gives '#' and 0 gives no mask.
  const int32_t character = password_character_;
  return {.line_end = style & ES_MULTILINE ? u"\r\n" : u"",
          .wraps = style & ES_MULTILINE && !(style & (ES_AUTOHSCROLL | WS_HSCROLL)),
          .mask = static_cast<char16_t>(character >= 0        ? character
                                        : style & ES_PASSWORD ? u'*'
                                                              : 0),
          .alignment = style & (ES_CENTER | ES_RIGHT),
          .always_shows_selection = (style & ES_NOHIDESEL) != 0};
}

std::u16string Edit::Adopted(std::u16string_view text) const {
  // Upper case wins when both styles are set.
  if (HasStyle(ES_UPPERCASE)) return UpperCase(text);
  std::u16string adopted(text);
  if (HasStyle(ES_LOWERCASE))
    for (char16_t& c : adopted) c = towlower(c);
  return adopted;
}

Handle Edit::PrepareColors(Handle context) {
  const bool is_enabled = IsEnabled();
  const uint32_t message = is_enabled && !IsReadOnly() ? WM_CTLCOLOREDIT : WM_CTLCOLORSTATIC;
  const Handle brush = look::AskBackground(window_, context, message);
  // Comes after the parent was asked, so grey replaces a text colour that it has set.
  if (!is_enabled) SetTextColor(context, GetSysColor(COLOR_GRAYTEXT));
  return brush;
}

// Returns the part of the client area that holds the text. It begins where the first line does, and an edit
// of many lines ends it with a whole line.
Rect Edit::FormattingRectangle() const {
  Rect area = TextArea();
  const int32_t top = std::max(FirstRowTop(), 0);
  // Rounds down to whole rows: with top 0, a bottom of 50 and rows of 16, 50 / 16 = 3 rows end at
  // 48.
  if (HasStyle(ES_MULTILINE)) area.bottom = top + area.bottom / RowHeight() * RowHeight();
  area.top = top;
  return area;
}

bool Edit::Refuses(char16_t character) const {
  // Control characters pass, so that Backspace still reaches the text view.
  return HasStyle(ES_NUMBER) && character >= u' ' && character != 127 && !iswdigit(character);
}

int64_t Edit::Answer(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
      TextView::Answer(message, wparam, lparam);
      Notify(message == WM_SETFOCUS ? EN_SETFOCUS : EN_KILLFOCUS);
      return 0;
    case WM_CHAR:
      if (!Refuses(static_cast<char16_t>(wparam))) break;
      MessageBeep(0);
      return 0;
    case WM_GETDLGCODE: {
      // HasStyle asks for both bits: without ES_WANTRETURN, Enter is left to the dialog.
      const bool wants_key = wparam == VK_RETURN && HasStyle(ES_MULTILINE | ES_WANTRETURN) && !IsReadOnly();
      return DLGC_WANTCHARS | DLGC_WANTARROWS | DLGC_HASSETSEL | (wants_key ? DLGC_WANTALLKEYS : 0);
    }
    case EM_GETRECT:
      if (lparam) *reinterpret_cast<Rect*>(lparam) = FormattingRectangle();
      return 0;
    case EM_GETMARGINS:
      return MakeLong(left_margin_, right_margin_);
    case EM_SETMARGINS:
      // The words are signed: 0xFFFF reads as -1 and becomes a margin of 0.
      if (wparam & EC_LEFTMARGIN) left_margin_ = std::max(0, SignedLowWord(lparam));
      if (wparam & EC_RIGHTMARGIN) right_margin_ = std::max(0, SignedHighWord(lparam));
      Refresh();
      return 0;
    case EM_GETPASSWORDCHAR:
      return CurrentOptions().mask;
    case EM_SETPASSWORDCHAR:
      // The cast leaves no negative value, so from here on the style no longer decides the mask.
      password_character_ = static_cast<char16_t>(wparam);
      Refresh();
      return 0;
    default:
      break;
  }
  return TextView::Answer(message, wparam, lparam);
}

const StandardClass edit_class{u"EDIT", ControlProcedure<Edit>, CS_DBLCLKS, IDC_IBEAM};
const StandardClass rich_edit_class{u"RICHEDIT", ControlProcedure<RichEdit>, CS_DBLCLKS, IDC_IBEAM};

}  // namespace
}  // namespace platform
