// How an entry of the chain menu looks:   | gap | picture | gap | label |
#include "environment/windows/window_state.h"
#include "modules/menus/chain_menu.h"
#include "modules/menus/menu_item.h"
#include "platform/desktop/graphics.h"
#include "resources/menus.h"
#include "zqkrnl/desktop.h"

using namespace menus;
using namespace platform;

namespace {

constexpr int32_t kGap = 4, kSpareCharacters = 3;
constexpr uint32_t kTabStop = 3, kTextFormat = DT_EXPANDTABS | DT_TABSTOP | kTabStop << 8;

ChainLook NewLook() {
  ChainLook look = {};
  look.menu_picture = LoadBitmapW(nullptr, kChainMenuPicture);
  look.program_picture = LoadBitmapW(nullptr, kChainProgramPicture);
  for (Handle picture : {look.menu_picture, look.program_picture}) {
    BitmapInfo info = {};
    GetObjectW(picture, info);
    look.picture_width = std::max(look.picture_width, info.width);
    look.picture_height = std::max(look.picture_height, info.height);
  }
  look.font = GetStockObject(SYSTEM_FONT);
  const Handle context = GetDC(nullptr);
  const Handle former_font = SelectObject(context, look.font);
  TextMetrics metrics = {};
  GetTextMetricsW(context, metrics);
  SelectObject(context, former_font);
  ReleaseDC(nullptr, context);
  look.item_height = std::max(look.picture_height + 2, metrics.height + metrics.internal_leading);
  look.average_width = metrics.average_width;
  look.half_leading = metrics.internal_leading / 2;
  return look;
}

const ChainLook& Look() {
  std::optional<ChainLook>& look = CurrentChainMenu()->look;
  if (!look) look = NewLook();
  return *look;
}

// Returns a label as it is drawn: `\t` is a tab, and other backslashes are dropped.
std::u16string ShownText(std::u16string_view label) {
  std::u16string text;
  for (size_t at = 0; at < label.size(); ++at) {
    if (label[at] != u'\\') {
      text += label[at];
    } else if (label.substr(at + 1).starts_with(u't')) {
      text += u'\t';
      ++at;
    }
  }
  return text;
}

char16_t MnemonicOf(std::u16string_view label) {
  const size_t mark = label.rfind(u'&');
  return mark != label.npos && mark + 1 < label.size() ? platform::towupper(label[mark + 1]) : 0;
}

void DrawPicture(Handle context, const Rect& place, const _ChainMenuItemS& entry) {
  const ChainLook& look = Look();
  const Handle source = CreateCompatibleDC(context);
  const Handle former = SelectObject(
      source, entry.program.starts_with(kLeadsToMenu) ? look.menu_picture : look.program_picture);
  BitBlt(context, place.left, place.top + (place.Height() - look.picture_height) / 2, look.picture_width,
         look.picture_height, source, 0, 0, SRCCOPY);
  SelectObject(source, former);
  DeleteDC(source);
}

}  // namespace

void menus::EndChainMenu() {
  ChainMenu* menu = CurrentChainMenu();
  if (!menu || !menu->look) return;
  for (Handle object : {menu->look->menu_picture, menu->look->program_picture, menu->look->font})
    DeleteObject(object);
  menu->look.reset();
}

void MenuMeasureChainMenuItemV(WindowHandle window, _MeasureItemS* item) {
  const _ChainMenuItemS* entry = item ? LiveChainEntry(reinterpret_cast<const void*>(item->data)) : nullptr;
  if (!entry) return;
  const ChainLook& look = Look();
  const Handle context = GetDC(window);
  const Handle former_font = SelectObject(context, look.font);
  Rect text = {};
  DrawTextW(context, entry->label.c_str(), -1, text, DT_CALCRECT);
  SelectObject(context, former_font);
  ReleaseDC(window, context);
  item->width = look.picture_width + text.Width() + kSpareCharacters * look.average_width + 2 * kGap;
  item->height = look.item_height;
}

void MenuDrawChainMenuItemV(WindowHandle, const _DrawItemS* item) {
  _ChainMenuItemS* entry = item ? LiveChainEntry(reinterpret_cast<const void*>(item->data)) : nullptr;
  if (!entry) return;
  entry->mnemonic = MnemonicOf(entry->label);
  const Handle context = item->context;
  const auto [left, top, right, bottom] = item->rectangle;
  Rect place = {left + kGap, top, right, bottom};
  if (!entry->program.empty()) DrawPicture(context, place, *entry);
  place.left += Look().picture_width + kGap;

  SaveDC(context);
  if (entry->inactive) {
    SetTextColor(context, GetSysColor(COLOR_GRAYTEXT));
  } else if (item->state & ODS_SELECTED) {
    SetBkColor(context, GetSysColor(COLOR_HIGHLIGHT));
    SetTextColor(context, GetSysColor(COLOR_HIGHLIGHTTEXT));
  }
  const _RectS ground = {place.left, top, right, bottom};
  WutDrawFastRectV(context, &ground);
  place.top += Look().half_leading;
  DrawTextW(context, ShownText(entry->label).c_str(), -1, place, kTextFormat);
  RestoreDC(context, -1);
}
