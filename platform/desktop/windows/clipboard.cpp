// The clipboard keeps what it is given, format by format. The other formats of the same family (three of
// text, two of pictures) are made when somebody asks for them. Both 8-bit texts are in the layer's one code
// page.
#include "platform/desktop/windows/clipboard.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "platform/code_page.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/viewer.h"
#include "platform/failure_plan.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace platform {
namespace {

// An item starts as kGiven when it comes from outside, or as kMade when FindOrMake has converted
// it from another one. kReplaced takes an item out of every search but keeps its data alive,
// because a program may still read a handle it got earlier.
struct Item {
  uint32_t format;
  Handle data;  // global memory; for CF_BITMAP a bitmap
  enum { kGiven, kMade, kReplaced } state;
};

// Who has the clipboard open. Both members count when OpenClipboard compares holders, so the same
// thread with another window is another holder.
struct Holder {
  uint32_t thread;
  Handle window;
  bool operator==(const Holder&) const = default;
};
// The null window makes IsHeld true for good, and no real thread is meant to match the number, so
// IsHeldByCaller stays false until HoldClipboard lets go.
constexpr Holder kAnotherProgram{~0u, nullptr};

struct Clipboard {
  std::recursive_mutex mutex;
  std::vector<Item> items;  // all stay readable until the next emptying
  std::optional<Holder> holder;
  bool has_news_for_host = false;
  // The last text that went either way, in UTF-8. While host_text_waits is set, it is also the
  // text that waits.
  std::string last_exchanged;
  bool host_text_waits = false;  // until the clipboard is closed

  std::u16string selected_text;
  bool has_selection_for_host = false;
};

// Never destroyed, so threads that still run while the process ends can use it.
Clipboard& TheClipboard() {
  static auto& clipboard = *new Clipboard;
  return clipboard;
}

// ---- Blocks

Handle MakeBlock(const void* bytes, size_t size) {
  // The caller owns the block. Null means that no memory was to be had.
  const Handle block = GlobalAlloc(GMEM_MOVEABLE, size);
  void* place = GlobalLock(block);
  if (!place) {
    GlobalFree(block);
    return nullptr;
  }
  // An empty span may have a null pointer, which memcpy must not get even for a size of 0.
  if (size > 0) std::memcpy(place, bytes, size);
  GlobalUnlock(block);
  return block;
}

// The terminator is part of the block: "ab" takes 6 bytes as CF_UNICODETEXT and 3 in the 8-bit
// formats. Those are converted unit by unit, with '?' for what the code page lacks.
Handle MakeTextBlock(uint32_t format, const std::u16string& text) {
  if (format == CF_UNICODETEXT) return MakeBlock(text.c_str(), (text.size() + 1) * sizeof(char16_t));
  std::string bytes;
  for (char16_t c : text) bytes += AnsiFromWide(c) < 0 ? '?' : static_cast<char>(AnsiFromWide(c));
  return MakeBlock(bytes.c_str(), bytes.size() + 1);
}

// Null tells that the block cannot be locked, while an empty block gives an empty vector.
std::optional<std::vector<uint8_t>> ReadBlock(Handle block) {
  const auto* place = static_cast<const uint8_t*>(GlobalLock(block));
  if (!place) return std::nullopt;
  std::vector<uint8_t> bytes(place, place + GlobalSize(block));
  GlobalUnlock(block);
  return bytes;
}

// Reads a text up to the terminator or the end of the block, whichever comes first.
std::optional<std::u16string> ReadText(const Item& item) {
  const auto bytes = ReadBlock(item.data);
  if (!bytes) return std::nullopt;
  std::u16string text;
  if (item.format == CF_UNICODETEXT) {
    // An odd last byte is dropped: 5 bytes make 2 units.
    text.resize(bytes->size() / sizeof(char16_t));
    if (!text.empty()) std::memcpy(text.data(), bytes->data(), text.size() * sizeof(char16_t));
  } else {
    for (uint8_t byte : *bytes) text += WideFromAnsi(byte);
  }
  // The string ends with its own zero, so the search for the terminator stops there at the latest
  // when the block has none.
  text.resize(wcslen(text.c_str()));
  return text;
}

// ---- Formats. All under the clipboard's lock.

uint32_t FamilyOf(uint32_t format) {
  // The family is named after its richest format, which FindSource relies on. A format without
  // relatives is a family of its own.
  if (format == CF_TEXT || format == CF_OEMTEXT) return CF_UNICODETEXT;
  return format == CF_BITMAP ? CF_DIB : format;
}

// The pointer leads into the vector: the next Keep or Empty makes it invalid.
const Item* FindItem(uint32_t format) {
  for (const Item& item : TheClipboard().items)
    if (item.format == format && item.state != Item::kReplaced) return &item;
  return nullptr;
}

// Returns what a format can be made from: the richest of its family, when there are several.
const Item* FindSource(uint32_t format) {
  const Item* source = nullptr;
  // Made items are passed over, so nothing is converted twice. With CF_TEXT and CF_UNICODETEXT
  // both given, CF_OEMTEXT is made from CF_UNICODETEXT; without the latter, from the first item
  // given.
  for (const Item& item : TheClipboard().items)
    if (item.state == Item::kGiven && FamilyOf(item.format) == FamilyOf(format))
      if (!source || item.format == FamilyOf(format)) source = &item;
  return source;
}

// Expects a source of the same family but of another format, since FindOrMake has already returned
// an item of the format itself. CF_DIB thus comes from a bitmap, CF_BITMAP from a DIB, and the
// rest is text.
Handle Convert(const Item& source, uint32_t format) {
  if (format == CF_DIB) {
    const std::vector<uint8_t> bytes = WriteDib(GetBitmapPicture(source.data));
    return bytes.empty() ? nullptr : MakeBlock(bytes.data(), bytes.size());
  }
  if (format == CF_BITMAP) {
    const auto bytes = ReadBlock(source.data);
    return bytes ? CreateBitmapFromPicture(ReadPicture(*bytes)) : nullptr;
  }
  const auto text = ReadText(source);
  return text ? MakeTextBlock(format, *text) : nullptr;
}

// From here on the clipboard owns the data, and Empty releases it.
void Keep(const Item& item) {
  if (item.format != CF_BITMAP) GiveGlobalToClipboard(item.data);
  TheClipboard().items.push_back(item);
}

Handle FindOrMake(uint32_t format) {
  if (const Item* item = FindItem(format)) return item->data;
  const Item* source = FindSource(format);
  // Converting comes before Keep, which may move the items and leave `source` dangling.
  const Handle made = source ? Convert(*source, format) : nullptr;
  if (made) Keep({format, made, Item::kMade});
  return made;
}

// Releases replaced items too, so handles that GetClipboardData returned earlier end here.
void Empty() {
  for (const Item& item : std::exchange(TheClipboard().items, {})) {
    if (item.format == CF_BITMAP) {
      DeleteObject(item.data);
    } else {
      FreeClipboardGlobal(item.data);
    }
  }
}

// A holder whose window has been destroyed no longer blocks others. One that opened it without a
// window holds it until it closes it.
bool IsHeld() {
  const std::optional<Holder>& holder = TheClipboard().holder;
  return holder && (!holder->window || IsWindow(holder->window));
}

// Compares the thread alone, so the calls between opening and closing need not name the window.
bool IsHeldByCaller() {
  const std::optional<Holder>& holder = TheClipboard().holder;
  return holder && holder->thread == GetCurrentThreadId();
}

// Gives each bare LF its CR: "a\nb" becomes "a\r\nb", while "a\r\nb" stays as it is.
std::u16string FromHost(std::string_view given) {
  std::u16string text;
  for (char16_t c : Utf16(given)) {
    if (c == u'\n' && !text.ends_with(u'\r')) text += u'\r';
    text += c;
  }
  return text;
}

// Drops the CR of each CR LF and turns a lone CR into LF: "a\r\nb\rc" becomes "a\nb\nc".
std::string ForHost(std::u16string_view text) {
  std::u16string lines;
  for (size_t i = 0; i < text.size(); ++i)
    if (text.substr(i, 2) != u"\r\n") lines += text[i] == u'\r' ? u'\n' : text[i];
  return Utf8(lines);
}

void TakeWaitingHostText() {
  Clipboard& clipboard = TheClipboard();
  // IsHeld is asked first, so the flag survives while somebody has the clipboard open and a later
  // call takes the text.
  if (IsHeld() || !std::exchange(clipboard.host_text_waits, false)) return;
  const std::u16string text = FromHost(clipboard.last_exchanged);
  Empty();
  // The host's text has replaced what a program put there, so there is nothing left to hand back.
  clipboard.has_news_for_host = false;
  if (const Handle block = MakeTextBlock(CF_UNICODETEXT, text)) Keep({CF_UNICODETEXT, block, Item::kGiven});
}

}  // namespace

bool OpenClipboard(Handle window) {
  Clipboard& clipboard = TheClipboard();
  const Holder caller{GetCurrentThreadId(), window};
  if ((window && !IsWindow(window)) || Planned(Operation::kOpenClipboard).fails) return false;
  std::lock_guard lock(clipboard.mutex);
  // Opening again with the same thread and window succeeds, but is not counted: one CloseClipboard
  // ends it.
  if (IsHeld()) return clipboard.holder == caller;
  // Must come before the holder is set, which would make the text wait on. The program then sees
  // the host's newest text.
  TakeWaitingHostText();
  clipboard.holder = caller;
  return true;
}

bool CloseClipboard() {
  std::lock_guard lock(TheClipboard().mutex);
  WakeViewer();  // the viewer hands a new text on
  if (!IsHeldByCaller()) return false;
  TheClipboard().holder.reset();
  // A text that the host offered meanwhile now replaces what the program has just put. The holder
  // must be gone by then.
  TakeWaitingHostText();
  return true;
}

bool EmptyClipboard() {
  std::lock_guard lock(TheClipboard().mutex);
  if (!IsHeldByCaller()) return false;
  Empty();
  return true;
}

Handle SetClipboardData(uint32_t format, Handle data) {
  Clipboard& clipboard = TheClipboard();
  std::lock_guard lock(clipboard.mutex);
  if (!IsHeldByCaller() || format == 0 || Planned(Operation::kSetClipboardData).fails) return nullptr;
  // Checks that the handle is usable: a bitmap by asking for its data, a memory block by locking
  // it for a moment. On null the caller still owns the data; otherwise the clipboard does.
  if (BitmapInfo info; format == CF_BITMAP ? !GetObjectW(data, info) : !GlobalLock(data)) return nullptr;
  if (format != CF_BITMAP) GlobalUnlock(data);
  // What was made from older data would be out of date: a new CF_TEXT also retires a
  // CF_UNICODETEXT made from the old one. Relatives that were given themselves stay.
  for (Item& item : clipboard.items)
    if (item.format == format || (item.state == Item::kMade && FamilyOf(item.format) == FamilyOf(format)))
      item.state = Item::kReplaced;
  Keep({format, data, Item::kGiven});
  // Only ever sets the flag, so a picture put after a text does not hide the text from the host.
  clipboard.has_news_for_host |= FamilyOf(format) == CF_UNICODETEXT;
  return data;
}

// The handle still belongs to the clipboard and stays readable until the next emptying, even after
// its format has been set anew.
Handle GetClipboardData(uint32_t format) {
  std::lock_guard lock(TheClipboard().mutex);
  return IsHeldByCaller() ? FindOrMake(format) : nullptr;
}

// Needs no open clipboard and converts nothing: it is enough that a relative of the format was
// given.
bool IsClipboardFormatAvailable(uint32_t format) {
  std::lock_guard lock(TheClipboard().mutex);
  return FindSource(format);
}

// ---- Texts

bool PutClipboardText(Handle window, std::u16string_view text) {
  if (!OpenClipboard(window)) return false;
  const Handle block = MakeTextBlock(CF_UNICODETEXT, std::u16string(text));
  // The block is made before the clipboard is emptied, so a lack of memory leaves the old contents
  // in place.
  const bool is_put = block && EmptyClipboard() && SetClipboardData(CF_UNICODETEXT, block);
  if (!is_put) GlobalFree(block);
  CloseClipboard();
  return is_put;
}

std::optional<std::u16string> GetClipboardText(Handle window) {
  if (!OpenClipboard(window)) return std::nullopt;
  // The text is copied before closing, since afterwards another thread may empty the clipboard and
  // free the block.
  auto text = ReadText({CF_UNICODETEXT, GetClipboardData(CF_UNICODETEXT), Item::kGiven});
  CloseClipboard();
  return text;
}

void OfferHostText(std::string_view text) {
  Clipboard& clipboard = TheClipboard();
  std::lock_guard lock(clipboard.mutex);
  // An empty text never empties the clipboard here.
  if (text.empty() || text == clipboard.last_exchanged) return;
  clipboard.last_exchanged = text;
  // If an earlier text still waits, the new one takes its place.
  clipboard.host_text_waits = true;
  TakeWaitingHostText();
}

std::optional<std::string> TakeTextForHost() {
  Clipboard& clipboard = TheClipboard();
  std::lock_guard lock(clipboard.mutex);
  TakeWaitingHostText();
  // While the clipboard is held the flag stays set, so the text is handed over after closing.
  if (IsHeld() || !std::exchange(clipboard.has_news_for_host, false)) return std::nullopt;
  const Item* source = FindSource(CF_UNICODETEXT);
  const auto text = source ? ReadText(*source) : std::nullopt;
  if (!text) return std::nullopt;
  // Remembering the text lets OfferHostText recognise it when the host offers it back.
  return clipboard.last_exchanged = ForHost(*text);
}

void PutSelectedText(std::u16string text) {
  std::lock_guard lock(TheClipboard().mutex);
  TheClipboard().selected_text = std::move(text);
  TheClipboard().has_selection_for_host = true;
  WakeViewer();
}

std::u16string SelectedText() {
  std::lock_guard lock(TheClipboard().mutex);
  return TheClipboard().selected_text;
}

void OfferHostSelection(std::string_view text) {
  std::lock_guard lock(TheClipboard().mutex);
  // Leaves has_selection_for_host alone, since the host knows its own text.
  TheClipboard().selected_text = FromHost(text);
}

std::optional<std::string> TakeSelectionForHost() {
  std::lock_guard lock(TheClipboard().mutex);
  if (!std::exchange(TheClipboard().has_selection_for_host, false)) return std::nullopt;
  return ForHost(TheClipboard().selected_text);
}

void ResetClipboard() {
  Clipboard& clipboard = TheClipboard();
  std::lock_guard lock(clipboard.mutex);
  Empty();
  clipboard.holder.reset();
  // Forgotten too, so that a text offered before the reset counts as news again.
  clipboard.last_exchanged.clear();
  clipboard.has_news_for_host = clipboard.host_text_waits = clipboard.has_selection_for_host = false;
  clipboard.selected_text.clear();
}

// ---- For tests

namespace driver {

// Works whoever holds the clipboard, and does not mark a text as news for the host.
void SetClipboard(uint32_t format, std::span<const uint8_t> bytes) {
  std::lock_guard lock(TheClipboard().mutex);
  Empty();
  const Handle data = format == CF_BITMAP ? CreateBitmapFromPicture(ReadPicture(bytes))
                                          : MakeBlock(bytes.data(), bytes.size());
  if (data) Keep({format, data, Item::kGiven});
}

// Asks like a program, so it may add a converted item. A bitmap comes back as the bytes of a DIB.
std::vector<uint8_t> ReadClipboard(uint32_t format) {
  std::lock_guard lock(TheClipboard().mutex);
  const Handle data = FindOrMake(format);
  if (data && format == CF_BITMAP) return WriteDib(GetBitmapPicture(data));
  return ReadBlock(data).value_or(std::vector<uint8_t>());
}

void SetClipboardText(std::u16string_view text) {
  // The block gets no terminator; ReadText then stops at its end.
  SetClipboard(CF_UNICODETEXT, {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof text[0]});
}

std::u16string ClipboardText() {
  std::lock_guard lock(TheClipboard().mutex);
  const Item* source = FindSource(CF_UNICODETEXT);
  return source ? ReadText(*source).value_or(u"") : u"";
}

// Letting go drops any holder. A waiting host text is not taken here but by the next call that
// looks for it, such as OpenClipboard.
void HoldClipboard(bool hold) {
  std::lock_guard lock(TheClipboard().mutex);
  TheClipboard().holder = hold ? std::optional(kAnotherProgram) : std::nullopt;
}

}  // namespace driver
}  // namespace platform
