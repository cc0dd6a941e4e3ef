// Bitmaps, and copying between device contexts.
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"

namespace platform {
namespace {

std::shared_ptr<Surface> FindSurface(Handle bitmap) {
  auto found = FindDrawingObject<std::shared_ptr<Surface>>(bitmap);
  return found ? std::move(*found) : nullptr;
}

}  // namespace

// ---- Bitmaps

Handle CreateCompatibleBitmap(Handle context, int32_t width, int32_t height) {
  if (!FindDeviceContext(context) || !IsPictureSize(width, height) || Planned(Operation::kBitmap).fails)
    return nullptr;
  return AddDrawingObject(std::make_shared<Surface>(width, height));
}

Handle CreateBitmapFromPicture(const Picture& picture) {
  if (picture.pixels.empty() || Planned(Operation::kBitmap).fails) return nullptr;
  return AddDrawingObject(std::make_shared<Surface>(picture));
}

bool GetObjectW(Handle bitmap, BitmapInfo& info) {
  const auto surface = FindSurface(bitmap);
  if (surface) info = {surface->Bounds().right, surface->Bounds().bottom, 32};
  return surface != nullptr;
}

Picture GetBitmapPicture(Handle bitmap) {
  const auto surface = FindSurface(bitmap);
  return surface ? surface->Read(surface->Bounds()) : Picture();
}

bool BitBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, Handle source,
            int32_t source_x, int32_t source_y, uint32_t code) {
  return StretchBlt(context, x, y, width, height, source, source_x, source_y, width, height, code);
}

bool StretchBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, Handle source,
                int32_t source_x, int32_t source_y, int32_t source_width, int32_t source_height,
                uint32_t code) {
  const DeviceContext *dc = FindDeviceContext(context), *from = FindDeviceContext(source);
  if (!dc || !from || (code != SRCCOPY && code != SRCAND)) return false;
  const auto surface = std::dynamic_pointer_cast<Surface>(from->canvas);
  if (!surface) return false;
  const Rect place = dc->ToCanvas(AreaAt(x, y, width, height));
  const Rect area = from->ToCanvas(AreaAt(source_x, source_y, source_width, source_height));
  if (!dc->canvas || place.IsEmpty() || area.IsEmpty()) return true;
  if (!IsPictureSize(area.Width(), area.Height())) return false;
  auto target = dynamic_cast<Surface*>(dc->canvas.get());
  const bool is_plain = code == SRCCOPY && target && target != surface.get() &&
                        target->PixelsPerUnit() == surface->PixelsPerUnit() &&
                        place.Width() == area.Width() && place.Height() == area.Height() &&
                        Intersection(area, surface->Bounds()) == area;
  if (is_plain)
    target->CopyFrom(*surface, {area.left, area.top}, place, dc->Drawable());
  else
    dc->canvas->DrawPicture(place, surface->Read(area),
                            code == SRCCOPY ? PictureMode::kCopy : PictureMode::kAnd, dc->Drawable());
  dc->Note(DrawingCall::kCopy, place, kNoColor);
  return true;
}

}  // namespace platform
