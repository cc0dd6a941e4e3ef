// "msctls_statusbar32": a row of texts. Part 0 is the window's text. A part keeps its text whether or not
// SB_SETPARTS has given it a place.
#include "platform/desktop/controls/control.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

// SB_SETTEXT takes its part number modulo this, so a wparam of 0x0201 means part 1, and texts_
// cannot grow past 256 entries.
constexpr size_t kMostParts = 256;
constexpr int32_t kTextMargin = 6;

class StatusBar : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case WM_CREATE:
        return SetText(0, reinterpret_cast<const CreateRecord*>(lparam)->text);
      case WM_SETTEXT:
      case SB_SETTEXT:  // the bits above the part's number ask for edges
        return SetText(message == SB_SETTEXT ? wparam % kMostParts : 0,
                       reinterpret_cast<const char16_t*>(lparam));
      case WM_GETTEXT:
        return lparam ? CopyCut(reinterpret_cast<char16_t*>(lparam), wparam, Text(0)) : 0;
      case WM_GETTEXTLENGTH:
        return std::ssize(Text(0));
      case SB_SETPARTS: {
        const auto edges = reinterpret_cast<const int32_t*>(lparam);
        // Refused edges leave the former ones standing, so right_edges_ is never empty and assign
        // reads at most 256 values.
        if (!edges || wparam == 0 || wparam > kMostParts) return false;
        right_edges_.assign(edges, edges + wparam);
        Repaint();
        return true;
      }
      default:
        return ReceiveUsual(message, wparam, lparam);
    }
  }

  std::u16string_view Text(size_t part) const {
    // The view points into texts_, so it holds only until the next SetText.
    return part < texts_.size() ? texts_[part] : std::u16string_view(u"");
  }

 private:
  bool SetText(size_t part, const char16_t* text) {
    // Only grows: a text for part 3 while just part 0 exists adds parts 1 and 2 as empty texts.
    texts_.resize(std::max(texts_.size(), part + 1));
    texts_[part] = TextOrEmpty(text);
    Repaint();
    return true;
  }

  void Paint(Handle context) override {
    const Rect client = Client();
    const uint32_t line = look::Separator();
    look::Fill(context, client, GetSysColor(COLOR_BTNFACE));
    look::Fill(context, {0, 0, client.right, 1}, line);
    SetTextColor(context, GetSysColor(COLOR_BTNTEXT));
    // The top of 1 keeps the parts below the line drawn along the upper edge.
    Rect place{0, 1, 0, client.bottom};
    for (size_t part = 0; part < right_edges_.size(); ++part) {
      place.left = place.right;
      // A negative edge reaches the client's right side, and an edge left of the former one leaves
      // its part no width. In a client 300 wide, the edges 100, 50 and -1 give 0 to 100, 100 to
      // 100 and 100 to 300.
      place.right = right_edges_[part] < 0 ? client.right : std::max(place.left, Bounded(right_edges_[part]));
      if (part > 0) look::Fill(context, {place.left, place.top + 3, place.left + 1, place.bottom - 3}, line);
      look::Text(context, Text(part), place.Shrunk(kTextMargin, 0), DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
    }
  }

  std::vector<std::u16string> texts_;
  std::vector<int32_t> right_edges_{-1};  // -1: the window's
};

const StandardClass status_bar_class{kStatusBarClass, ControlProcedure<StatusBar>, 0};

}  // namespace

std::u16string driver::StatusText(Handle window, uint32_t part) {
  const StatusBar* bar = FindControl<StatusBar>(window);
  // The text is copied, so the result outlasts later changes of the bar.
  return std::u16string(bar ? bar->Text(part) : u"");
}

}  // namespace platform
