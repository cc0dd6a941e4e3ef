// The picture control: shows one blob, of which it is an owner.
#include <cstring>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/graphics.h"
#include "platform/memory.h"
#include "siblings/blobs.h"
#include "siblings/common/module.h"
#include "siblings/tasks.h"

namespace siblings {

namespace {

using namespace platform;

constexpr int32_t kScrollStep = 16;

// The flags that concern one direction.
struct Direction {
  int32_t bar;
  uint32_t has_bar, centred, at_end;
  int32_t Point::*part;
};
constexpr Direction kAcross{SB_HORZ, kBlobHorizontalBar, kBlobCentredAcross, kBlobRight, &Point::x};
constexpr Direction kDown{SB_VERT, kBlobVerticalBar, kBlobCentredDown, kBlobBottom, &Point::y};

std::vector<uint8_t> BitmapFileOf(const Picture& picture) {
  constexpr uint32_t kFileHeader = 14;
  std::vector<uint8_t> bytes = WriteDib(picture);  // its rows follow its header, which begins with its size
  if (bytes.empty()) return bytes;
  uint32_t numbers[3] = {static_cast<uint32_t>(kFileHeader + bytes.size()), 0, kFileHeader + bytes[0]};
  uint8_t header[kFileHeader] = {'B', 'M'};
  std::memcpy(header + 2, numbers, sizeof(numbers));
  bytes.insert(bytes.begin(), header, header + kFileHeader);
  return bytes;
}

class OpenedClipboard {
 public:
  explicit OpenedClipboard(Handle window) : is_open_(OpenClipboard(window)) {}
  OpenedClipboard(const OpenedClipboard&) = delete;
  ~OpenedClipboard() {
    if (is_open_) CloseClipboard();
  }
  explicit operator bool() const { return is_open_; }

 private:
  const bool is_open_;
};

class PictureControl : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case kBlobControlGet:
        return reinterpret_cast<int64_t>(blob_);
      case kBlobControlSet:
        Show(reinterpret_cast<BlobHandle>(lparam));
        return 0;
      case kBlobControlLayout:
        SetLayout(static_cast<uint32_t>(lparam));
        return 0;
      case WM_SIZE:
        Arrange();
        return 0;
      case WM_HSCROLL:
      case WM_VSCROLL:
        Scroll(message == WM_HSCROLL ? kAcross : kDown, wparam);
        return 0;
      case WM_COPY:
      case WM_CUT:
        if (Copy() && message == WM_CUT) Show(nullptr);
        return 0;
      case WM_PASTE:
        Paste();
        return 0;
      case WM_LBUTTONDOWN:
        SetFocus(window_);
        return 0;
      case WM_SETFOCUS:
      case WM_KILLFOCUS:
        Repaint();
        return 0;
      case WM_NCDESTROY:
        LetGo();
        break;
    }
    return ReceiveUsual(message, wparam, lparam);
  }

 private:
  void LetGo() {
    BlobReleaseV(blob_);
    BlobFreeF(std::exchange(blob_, nullptr));
  }

  void Show(BlobHandle blob) {
    const BlobHandle next = BlobRetainH(blob);  // first, since it may be the one that is shown
    LetGo();
    blob_ = next;
    scrolled_ = {};
    Arrange();
  }

  void SetLayout(uint32_t layout) {
    layout_ = layout;
    for (const Direction& direction : {kAcross, kDown})
      ShowScrollBar(window_, direction.bar, layout & direction.has_bar);
    Arrange();
  }

  Point AreaSize() const {
    const Rect area = Client();
    return {area.right, area.bottom};
  }

  Point PictureSize() const {
    BitmapInfo info;
    if (layout_ & kBlobStretched) return AreaSize();
    return GetObjectW(BlobGetBitmapH(blob_), info) ? Point{info.width, info.height} : Point();
  }

  // Returns how far the picture can be scrolled.
  int32_t Range(const Direction& direction) const {
    if (!(layout_ & direction.has_bar)) return 0;
    return std::max(0, PictureSize().*direction.part - AreaSize().*direction.part);
  }

  int32_t Start(const Direction& direction) const {
    if (Range(direction) > 0) return -(scrolled_.*direction.part);
    const int32_t spare = AreaSize().*direction.part - PictureSize().*direction.part;
    if (layout_ & direction.centred) return spare / 2;
    return layout_ & direction.at_end ? spare : 0;
  }

  void Arrange() {
    for (const Direction& direction : {kAcross, kDown}) {
      const int32_t range = Range(direction);
      scrolled_.*direction.part = std::clamp(scrolled_.*direction.part, 0, range);
      if (!(layout_ & direction.has_bar)) continue;
      SetScrollRange(window_, direction.bar, 0, range, false);
      SetScrollPos(window_, direction.bar, scrolled_.*direction.part, true);
    }
    Repaint();
  }

  void Scroll(const Direction& direction, uint64_t wparam) {
    int32_t& position = scrolled_.*direction.part;
    const int32_t page = AreaSize().*direction.part, thumb = HighWord(wparam);
    // The position that each code asks for, from SB_LINEUP to SB_BOTTOM.
    const int32_t targets[] = {
        position - kScrollStep, position + kScrollStep, position - page, position + page, thumb, thumb, 0,
        Range(direction)};
    if (LowWord(wparam) >= std::size(targets)) return;
    position = targets[LowWord(wparam)];
    Arrange();
  }

  void Paint(Handle context) override {
    const Rect area = Client();
    FillRect(context, area, GetSysColorBrush(COLOR_WINDOW));
    const Point size = PictureSize();
    BlobDrawBitmapF(context, Rect{0, 0, size.x, size.y}.MovedBy(Start(kAcross), Start(kDown)),
                    BlobGetBitmapH(blob_));
    if (GetFocus() == window_) DrawFocusRect(context, area.Shrunk(1, 1));
  }

  // Copies the picture in one format. The clipboard makes the other one by itself.
  bool Copy() {
    const Handle bitmap = BlobMakeBitmapH(blob_);
    if (!bitmap) return false;
    const OpenedClipboard clipboard(window_);
    if (clipboard && EmptyClipboard() && SetClipboardData(CF_BITMAP, bitmap)) return true;
    DeleteObject(bitmap);
    return false;
  }

  void Paste() {
    std::vector<uint8_t> file;
    if (const OpenedClipboard clipboard(window_); clipboard)
      file = BitmapFileOf(GetBitmapPicture(GetClipboardData(CF_BITMAP)));
    if (file.empty()) return;
    const BlobHandle blob =
        BlobFromMemH(file.data(), static_cast<uint32_t>(file.size()), kBlobBitmap, nullptr);
    if (blob) Show(blob);
    BlobFreeF(blob);
  }

  BlobHandle blob_ = nullptr;
  uint32_t layout_ = 0;
  Point scrolled_;
};

}  // namespace

void BlobRegisterClassV(ModuleHandle module) {
  RegisterClassExW({.style = CS_DBLCLKS,
                    .procedure = ControlProcedure<PictureControl>,
                    .instance = module,
                    .cursor = LoadCursorW(nullptr, IDC_ARROW),
                    .name = kBlobControlClass});
}

}  // namespace siblings
