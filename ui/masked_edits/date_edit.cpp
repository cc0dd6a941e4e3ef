// The date edit: a masked edit that makes its own mask and sees its text as zones.
//
//   text    31/12/2024 01:05 PM        zones   day, month, year, hour, minute, day half
//   value   20241231130500
//
// Of the day half only the initial is editable. The rest are literal blanks that are overwritten in place.
#include <array>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/written_moments.h"
#include "platform/desktop/windows/clipboard.h"
#include "ui/masked_edits/masked_edit.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kUnknownInitial = Place(Module::FMTDATE, 4);

enum Zone { kYear, kMonth, kDay, kHour, kMinute, kSecond, kDayHalf, kNoZone };

constexpr struct NumberZone {
  Zone zone;
  int32_t offset, length;  // in the value
} kNumberZones[] = {{kYear, 0, 4}, {kMonth, 4, 2},   {kDay, 6, 2},
                    {kHour, 8, 2}, {kMinute, 10, 2}, {kSecond, 12, 2}};

// Returns the number at the start of a text. Leading blanks are skipped; the first other character that is no
// digit ends it.
int32_t NumberOf(std::u16string_view text) {
  int32_t number = 0;
  for (const char16_t digit : TrimLeft(text)) {
    if (digit < u'0' || digit > u'9') break;
    number = number * 10 + (digit - u'0');
  }
  return number;
}

std::u16string Digits(int32_t number, size_t count) {
  std::u16string digits(count, u'0');
  for (; count > 0; number /= 10) digits[--count] = static_cast<char16_t>(u'0' + number % 10);
  return digits;
}

bool IsBlank(std::u16string_view text) { return TrimLeft(text).empty(); }

// The mask, and where the zones lie under it.
struct Layout {
  void AddLiteral(char16_t literal) {
    mask.append({u'_', literal ? literal : kBlank});
    ++length;
  }
  void AddNumber(Zone zone, int32_t digits) {
    zones[zone] = {length, digits};
    mask.append(digits, u'#');
    length += digits;
  }
  void AddDayHalf(std::u16string_view before_noon, std::u16string_view after_noon) {
    zones[kDayHalf] = {length++, static_cast<int32_t>(std::min(before_noon.size(), after_noon.size()))};
    mask.append({u'[', before_noon[0], u',', after_noon[0], u']'});
    for (int32_t i = 1; i < zones[kDayHalf].length; ++i) AddLiteral(kBlank);
  }

  bool Has(Zone zone) const { return zones[zone].length > 0; }
  Zone ZoneAt(int32_t position) const {
    const auto holds = [&](const Range& zone) {
      return position >= zone.start && position < zone.start + zone.length;
    };
    return static_cast<Zone>(std::ranges::find_if(zones, holds) - zones.begin());
  }

  struct Range {
    int32_t start = 0, length = 0;
  };
  std::array<Range, kNoZone> zones;
  std::u16string mask;
  int32_t length = 0;
};

struct _FmtDateS : WindowRecord<_FmtDateS, sizeof(void*)> {
  void AddDate(Layout& to) const {
    std::array order = {kYear, kMonth, kDay};
    if (options & kFmtMonthFirst) order = {kMonth, kDay, kYear};
    if (options & kFmtDayFirst) order = {kDay, kMonth, kYear};
    for (const Zone zone : order) {
      if (zone != order.front()) to.AddLiteral(date_separator);
      to.AddNumber(zone, options & kFmtShortYear ? 2 : kNumberZones[zone].length);
    }
  }

  void AddTime(Layout& to) const {
    for (const Zone zone : {kHour, kMinute, kSecond}) {
      if (zone == kSecond && options & kFmtNoSeconds) break;
      if (zone != kHour) to.AddLiteral(time_separator);
      to.AddNumber(zone, 2);
    }
    // The style's bit alone is not enough: plain edits use it for scrolling, and styles come from the
    // repository.
    if (options & kFmtTwelveHours && !time_texts[kFmtBeforeNoon].empty() &&
        !time_texts[kFmtAfterNoon].empty()) {
      to.AddLiteral(kBlank);
      to.AddDayHalf(time_texts[kFmtBeforeNoon], time_texts[kFmtAfterNoon]);
    } else if (!time_texts[kFmtTimeSuffix].empty()) {
      for (const char16_t literal : kBlank + time_texts[kFmtTimeSuffix]) to.AddLiteral(literal);
    }
  }

  void LayOut() {
    layout = {};
    if (options & kFmtWithDate) AddDate(layout);
    if (options & kFmtWithDate && options & kFmtWithTime) layout.AddLiteral(kBlank);
    if (options & kFmtWithTime) AddTime(layout);
  }

  uint32_t options = 0;
  char16_t date_separator = u'/', time_separator = u':';
  std::array<std::u16string, 3> time_texts;  // by _FmtTimeTextE
  std::u16string year_last_set;              // all four digits
  std::u16string typed, before;              // what was typed into the date in one go, and the text before
  int32_t typed_from = 0, typed_to = 0;      // the caret before and after that
  Layout layout;
};

// Both records of a window, held for the length of a message.
class DateEdit {
 public:
  explicit DateEdit(Handle window)
      : window_(window), date_(_FmtDateS::Of(window)), edit_(_FmtCtlS::Of(window)) {}
  explicit operator bool() const { return date_ && edit_; }

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam);
  void Rebuild() const { Rebuild(Hour()); }

 private:
  std::u16string Read(Zone zone) const;
  void Write(Zone zone, std::u16string_view text) const;
  void Tell(uint32_t code) const;
  void Rebuild(std::u16string_view hour) const;

  const std::u16string* ShownDesignator() const;
  std::u16string Hour() const;
  void SetHour(std::u16string_view hour) const;
  std::u16string Value() const;
  void SetValue(std::u16string_view value) const;
  void SetTimeText(uint64_t which, std::u16string_view text) const;
  bool Paste(std::u16string_view text) const;
  void UseClipboard(uint32_t message) const;

  Zone ZoneOfCaret() const { return date_->layout.ZoneAt(edit_->caret); }
  bool IsSeparator(char16_t character) const;
  bool StaysInDate(char16_t separator) const;
  bool IsDateOfItsOwn() const;
  void BeginAgain() const;
  int64_t Type(char16_t character) const;
  void TypeSeparator() const;
  void Complete(Zone zone) const;
  void CompleteNumber(Zone zone) const;
  void CompleteDayHalf() const;
  void CompleteAll() const;
  void ClearDayHalfWithoutInitial() const;
  int64_t ForwardAndWatch(uint32_t message, uint64_t wparam, int64_t lparam) const;

  const Handle window_;
  const _FmtDateS::Share date_;
  const _FmtCtlS::Share edit_;
};

// ---- Zones. A mask or a length from outside may have left less text than they need.

std::u16string DateEdit::Read(Zone zone) const {
  const auto [start, length] = date_->layout.zones[zone];
  std::u16string text = edit_->content.text().substr(std::min(start, edit_->content.length()), length);
  text.resize(length, kBlank);
  return text;
}

void DateEdit::Write(Zone zone, std::u16string_view text) const {
  const auto [start, length] = date_->layout.zones[zone];
  std::u16string padded(text);
  padded.resize(length, kBlank);
  edit_->content.Overwrite(start, padded);
}

void DateEdit::Tell(uint32_t code) const {
  edit_->modified = true;
  edit_->Redraw();
  edit_->Notify(code);
}

// Makes the mask anew. The hour is carried over by its value, since the clock or its designators may be
// others afterwards.
void DateEdit::Rebuild(std::u16string_view hour) const {
  date_->LayOut();
  date_->typed.clear();
  edit_->SetMask(date_->layout.mask.c_str());
  SetHour(hour);
  edit_->Notify(EN_CHANGE);
}

// ---- The value

// Returns the designator that the day half shows; null when the zone begins with neither initial. Designators
// with the same initial are told apart by the rest.
const std::u16string* DateEdit::ShownDesignator() const {
  const std::u16string shown = Read(kDayHalf);
  const std::u16string &before = date_->time_texts[kFmtBeforeNoon], &after = date_->time_texts[kFmtAfterNoon];
  if (after.starts_with(shown)) return &after;
  if (before[0] == shown[0]) return &before;
  return after[0] == shown[0] ? &after : nullptr;
}

// Returns the hour from 0 to 23, whatever clock is shown; or blanks.
std::u16string DateEdit::Hour() const {
  const std::u16string shown = Read(kHour);
  if (!date_->layout.Has(kDayHalf) || IsBlank(shown)) return shown;
  const int32_t hour = NumberOf(shown);
  const bool is_after_noon = ShownDesignator() == &date_->time_texts[kFmtAfterNoon];
  return Digits((hour == 12 ? 0 : hour) + (is_after_noon ? 12 : 0), 2);
}

void DateEdit::SetHour(std::u16string_view hour) const {
  if (!date_->layout.Has(kDayHalf) || IsBlank(hour)) {
    Write(kHour, hour);
    return Write(kDayHalf, u"");
  }
  const int32_t number = NumberOf(hour);
  Write(kHour, Digits(number == 0 ? 12 : number - (number > 12 ? 12 : 0), 2));
  Write(kDayHalf, date_->time_texts[number < 12 ? kFmtBeforeNoon : kFmtAfterNoon]);
}

std::u16string DateEdit::Value() const {
  std::u16string value(kFmtDateLength, u'0');
  for (const NumberZone& rule : kNumberZones) {
    std::u16string digits = rule.zone == kHour ? Hour() : Read(rule.zone);
    if (rule.zone == kYear && digits.size() == 2)
      digits = date_->year_last_set.ends_with(digits) ? date_->year_last_set : WholeYear(digits);
    value.replace(rule.offset, digits.size(), digits);
  }
  return value;
}

void DateEdit::SetValue(std::u16string_view value) const {
  if (value.size() != kFmtDateLength) return;
  for (const NumberZone& rule : kNumberZones) {
    const std::u16string_view digits = value.substr(rule.offset, rule.length);
    if (rule.zone == kYear) date_->year_last_set = digits;
    if (rule.zone == kHour) {
      SetHour(digits);
    } else {
      Write(rule.zone, digits.substr(rule.length - date_->layout.zones[rule.zone].length));
    }
  }
  Tell(EN_CHANGE);
}

void DateEdit::SetTimeText(uint64_t which, std::u16string_view text) const {
  const std::u16string hour = Hour();
  if (which < date_->time_texts.size()) date_->time_texts[which] = text.substr(0, kFmtMostTimeText);
  Rebuild(hour);
}

// Takes a written date or time, in the order of the zones or with the year in front. Returns false for any
// other text.
bool DateEdit::Paste(std::u16string_view text) const {
  if (text.size() == kFmtDateLength && text.find_first_not_of(u"0123456789 ") == text.npos) {
    SetValue(text);
    return true;
  }
  const uint32_t options = date_->options;
  const uint32_t order = options & kFmtDayFirst     ? kDayMonthYear
                         : options & kFmtMonthFirst ? kMonthDayYear
                                                    : kYearMonthDay;
  const auto moment = ReadWrittenMoment(text, order, options & kFmtWithDate, options & kFmtWithTime);
  if (!moment) return false;
  std::u16string value;
  for (const NumberZone& rule : kNumberZones)
    value += (*moment)[rule.zone].empty() ? std::u16string(rule.length, u'0') : (*moment)[rule.zone];
  SetValue(value);
  return true;
}

void DateEdit::UseClipboard(uint32_t message) const {
  edit_->SelectThrough(0, -1);
  if (message == WM_PASTE) {
    const std::optional<std::u16string> text = GetClipboardText(window_);
    if (!text || Paste(*text)) return;
    WutBeepV();
    return edit_->Notify(EN_MAXTEXT);
  }
  const std::u16string& text = edit_->content.text();
  if (!edit_->HasStyle(ES_PASSWORD) && edit_->content.LastFilled() >= 0) PutClipboardText(window_, text);
  if (message == WM_CUT) SendMessageW(window_, WM_CLEAR, 0, 0);
}

// ---- Completing. What is typed never becomes another number.

bool DateEdit::IsSeparator(char16_t character) const {
  constexpr std::u16string_view kUsual = u"/-.: ";
  return kUsual.find(character) != kUsual.npos || character == date_->date_separator ||
         character == date_->time_separator;
}

// Returns whether a separator leads to another part of the date. Where a time follows, some lead to that or
// stand in it.
bool DateEdit::StaysInDate(char16_t separator) const {
  const Zone zone = ZoneOfCaret();
  return !date_->layout.Has(kHour) || separator == u'/' || separator == u'-' ||
         (zone < kHour && separator != kBlank && separator != u':');
}

// Returns whether a date of its own has been typed over another one, as it may be from the middle of that: it
// has three parts, or more than are left.
bool DateEdit::IsDateOfItsOwn() const {
  const _FmtDateS& date = *date_;
  const int32_t hour = date.layout.zones[kHour].start;
  if (date.typed_from == 0 || !date.layout.Has(kYear) || (hour > 0 && date.typed_from >= hour)) return false;
  int64_t ended = 0, left = 0;
  for (size_t i = 1; i < date.typed.size(); ++i)
    ended += IsSeparator(date.typed[i]) && !IsSeparator(date.typed[i - 1]);
  for (const Zone zone : {kYear, kMonth, kDay}) left += date.layout.zones[zone].start > date.typed_from;
  return ended > std::min<int64_t>(left, 1);
}

void DateEdit::BeginAgain() const {
  const std::u16string typed = std::exchange(date_->typed, {});
  edit_->content.Overwrite(0, date_->before);  // some of it may have gone into the time
  for (const Zone zone : {kYear, kMonth, kDay}) Write(zone, u"");
  edit_->MoveByKey(VK_HOME, false, false);
  for (const char16_t character : typed) Type(character);
}

int64_t DateEdit::Type(char16_t character) const {
  _FmtDateS& date = *date_;
  const bool is_separator = IsSeparator(character), is_digit = character >= u'0' && character <= u'9';
  if (edit_->caret != date.typed_to || edit_->HasSelection() || !(is_separator || is_digit))
    date.typed.clear();
  if (date.typed.empty()) {
    date.typed_from = edit_->HasSelection() ? edit_->SelectionStart() : edit_->caret;
    date.before = edit_->content.text();
  }
  if (is_digit && !date.typed.empty() && IsSeparator(date.typed.back()) && !edit_->HasStyle(ES_READONLY)) {
    if (IsDateOfItsOwn()) BeginAgain();
    // The digit takes the place of the whole part.
    if (const Zone zone = ZoneOfCaret(); zone < kHour && edit_->caret == date.layout.zones[zone].start)
      Write(zone, u"");
  }
  const bool goes_on = is_digit || (is_separator && StaysInDate(character));
  int64_t answer = 0;
  if (is_separator) {
    TypeSeparator();
  } else {
    answer = ForwardAndWatch(WM_CHAR, character, 0);
  }
  goes_on ? date.typed.push_back(character) : date.typed.clear();
  date.typed_to = edit_->caret;
  return answer;
}

// Handles a separator. It ends the zone at the caret, unless the last digit has done so.
void DateEdit::TypeSeparator() const {
  const Zone zone = ZoneOfCaret();
  if (zone >= kDayHalf || edit_->HasStyle(ES_READONLY) || edit_->HasSelection()) return;
  const auto [start, length] = date_->layout.zones[zone];
  if (edit_->caret == start) return;
  // Digits that were typed between others don't make a part.
  const std::u16string shown = Read(zone), typed = shown.substr(0, edit_->caret - start);
  const bool is_between = date_->typed_from > start && !IsBlank(shown.substr(typed.size()));
  Write(zone, is_between ? u"" : typed);
  edit_->SelectThrough(start + length, start + length - 1);
  Tell(EN_CHANGE);
  Complete(zone);
}

// Completes the number of a zone. An empty text, or one with gaps, stays for the user to fill.
void DateEdit::CompleteNumber(Zone zone) const {
  const std::u16string typed = Read(zone);
  std::u16string digits(TrimLeft(TrimRight(typed)));
  if (digits.empty() || digits.find(kBlank) != digits.npos) return;
  if (zone == kYear && typed.size() > 2) digits = WholeYear(digits);
  if (zone != kYear) digits.insert(0, typed.size() - digits.size(), u'0');
  if (digits.size() < typed.size() || digits == typed) return;
  Write(zone, digits);
  Tell(kFmtZoneCorrected);
}

void DateEdit::CompleteDayHalf() const {
  if (Read(kDayHalf).starts_with(kBlank)) return;
  const std::u16string* designator = ShownDesignator();
  if (!designator) return ReportAndBreak(kBadParameter, kUnknownInitial);
  Write(kDayHalf, *designator);
  Tell(kFmtZoneCorrected);
}

void DateEdit::Complete(Zone zone) const {
  if (zone == kNoZone || !date_->layout.Has(zone) || edit_->HasStyle(ES_READONLY)) return;
  if (IniReadPrivateProfileIntU(nullptr, u"DateAutoCorrection", 1) != 1) return;
  zone == kDayHalf ? CompleteDayHalf() : CompleteNumber(zone);
}

// Completes what the user has left out. Whoever gives the hour need not give the minute and the second.
void DateEdit::CompleteAll() const {
  Complete(ZoneOfCaret());
  for (const auto& [given, missing] : {std::pair(kHour, kMinute), std::pair(kMinute, kSecond)}) {
    if (!date_->layout.Has(missing) || IsBlank(Read(given)) || !IsBlank(Read(missing))) continue;
    Write(missing, u" 0");
    Complete(missing);
  }
  ClearDayHalfWithoutInitial();
}

void DateEdit::ClearDayHalfWithoutInitial() const {
  const std::u16string shown = Read(kDayHalf);
  if (!shown.starts_with(kBlank) || IsBlank(shown)) return;
  Write(kDayHalf, u"");
  edit_->Redraw();
}

int64_t DateEdit::ForwardAndWatch(uint32_t message, uint64_t wparam, int64_t lparam) const {
  const Zone zone = ZoneOfCaret();
  const int64_t answer = CtlFmtWndProcL(window_, message, wparam, lparam);
  if (ZoneOfCaret() != zone) Complete(zone);
  ClearDayHalfWithoutInitial();
  return answer;
}

// ---- Messages

int64_t DateEdit::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  const auto text = reinterpret_cast<char16_t*>(lparam);
  switch (message) {
    case WM_CHAR:
      return Type(static_cast<char16_t>(wparam));
    case WM_KEYDOWN:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      return ForwardAndWatch(message, wparam, lparam);
    case WM_KILLFOCUS:
    case kFmtCompleteZone:
      date_->typed.clear();
      CompleteAll();
      break;
    case WM_CLEAR:
      CtlFmtWndProcL(window_, message, wparam, lparam);
      ClearDayHalfWithoutInitial();
      return 0;
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
      UseClipboard(message);
      return 0;
    case kFmtSetValue:
      SetValue(TextOrEmpty(text));
      return 0;
    case kFmtGetValue:
      return text ? CopyCut(text, LowWord(wparam), Value()) : 0;
    case kFmtGetValueLength:
      return kFmtDateLength;
    case kFmtSetDateSeparator:
    case kFmtSetTimeSeparator:
      (message == kFmtSetDateSeparator ? date_->date_separator : date_->time_separator) =
          static_cast<char16_t>(wparam);
      Rebuild();
      return 0;
    case kFmtGetDateSeparator:
      return date_->date_separator;
    case kFmtGetTimeSeparator:
      return date_->time_separator;
    case kFmtSetTimeText:
      SetTimeText(wparam, TextOrEmpty(text));
      return 0;
    case kFmtGetTimeText:
      if (text && wparam < date_->time_texts.size())
        CopyCut(text, kFmtMostTimeText + 1, date_->time_texts[wparam]);
      return 0;
  }
  return CtlFmtWndProcL(window_, message, wparam, lparam);
}

// Makes both records of a window. The masked edit starts without the window's text.
int64_t Create(Handle window, CreateRecord creation) {
  const auto date = std::make_shared<_FmtDateS>();
  date->options = static_cast<uint32_t>(GetWindowLongW(window, GWL_STYLE));
  if (!(date->options & (kFmtWithDate | kFmtWithTime))) date->options |= kFmtWithDate | kFmtWithTime;
  _FmtDateS::Attach(window, date);
  creation.text = nullptr;
  const int64_t answer = CtlFmtWndProcL(window, WM_CREATE, 0, reinterpret_cast<int64_t>(&creation));
  if (const DateEdit edit(window); edit) edit.Rebuild();
  return answer;
}

}  // namespace

int64_t CtlDateWndProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_CREATE && lparam) return Create(window, *reinterpret_cast<const CreateRecord*>(lparam));
  if (message == WM_DESTROY) _FmtDateS::Detach(window);
  DateEdit edit(window);
  return edit ? edit.Receive(message, wparam, lparam) : CtlFmtWndProcL(window, message, wparam, lparam);
}

void CtlRegisterFmtDateClassV(ModuleHandle module) {
  WindowClass window_class;
  if (!GetClassInfoExW(module, kMaskedEditClass, window_class)) return;
  window_class.procedure = CtlDateWndProcL;
  window_class.window_extra += sizeof(void*);
  window_class.instance = module;
  window_class.name = kDateEditClass;
  RegisterClassExW(window_class);
}
