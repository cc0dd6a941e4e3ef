// Converts values from one form to another, type by type. Nothing here changes a field or raises an event.
//
//   program form  <-->  db form  <-->  screen form
//
// The program form is the db form, but for dates and times, which it writes as texts.
#include <chrono>

#include "fields/masks/typed_number.h"
#include "fields/masks/written_number.h"
#include "fields/values/formatted_strings.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/digits.h"
#include "foundation/text/text_block.h"
#include "foundation/written_moments.h"
#include "siblings/scripts.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/strpad.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kLiteralsNotDropped = Place(Module::FLDSTATE, 14),
                   kLiteralsNotAdded = Place(Module::FLDSTATE, 16),
                   kNoSeparator = Place(Module::FLDSTATE, 30);
constexpr uint32_t kPacketSize = sizeof(_DatePacketS), kMomentLength = 19, kHandleLength = 21;
constexpr uint32_t kTimeSeparatorIndex = 1;

Slot SlotOf(_DatePacketS& packet) { return {&packet, kPacketSize, Content::kPacket}; }

// Returns whether values of the type are texts, and the same in all three forms.
bool IsPlainText(uint32_t type) {
  const FieldType& row = TypeOf(type);
  return row.db_content == Content::kText && !row.Is(kKindMasked | kKindChoice) &&
         type != kFldFormattedString;
}

// ---- Screen form to db form. The text is not blank, and blanks and a terminator follow it; `db` is blank.

ResultCode NumberToDb(Text text, const char16_t* mask, const Slot& db) {
  WorkText number(text.size());
  // Nobody may have checked yet what was typed: neither 12x nor 1-2 is 12.
  const ResultCode read = IsPlainNumber(text, NumberLocale::Current().decimal_separator)
                              ? ReadShownNumber(text.data(), mask, number)
                              : ReadTypedNumber(text.data(), mask, number.data(), number.length());
  if (read != kSuccess) return kInvalidValue;
  const Text digits = number.Text();
  if (digits.empty() || digits.size() > db.width) return kInvalidValue;
  db.Put(digits);
  return kSuccess;
}

// Reads a time. Each part has its fixed position, and is 0 when the text ends before it is complete.
bool ReadTime(Text text, _DatePacketS& packet) {
  const auto part = [&](size_t position, size_t least_length) {
    return text.size() >= least_length ? static_cast<uint32_t>(platform::_wtoi(text.data() + position)) : 0;
  };
  const uint32_t hour = part(0, 1), minute = part(3, 5), second = part(6, 8);
  packet.hour = static_cast<uint16_t>(hour);
  packet.minute = static_cast<uint16_t>(minute);
  packet.second = static_cast<uint16_t>(second);
  return hour <= 23 && minute <= 59 && second <= 59;
}

// Returns whether the date can be shown. What may be typed is bounded more narrowly.
bool CanBeShown(const _DatePacketS& packet) {
  using namespace std::chrono;
  return packet.year >= 1 && packet.year <= 9999 &&
         year_month_day(year(packet.year), month(packet.month), day(packet.day)).ok();
}

bool ReadDate(Text text, _DatePacketS& packet) {
  uint32_t year, month, day;
  const uint32_t order = EnvGetDefDateFormatU();
  if (DatValidAndCnvDateStrToIntF(text.data(), order, &year, &month, &day) != kSuccess) {
    const auto written = ReadWrittenMoment(text.substr(0, text.find(kBlank)), order, true, false);
    if (!written) return false;
    const auto number = [&](MomentPart part) {
      return static_cast<uint32_t>(platform::_wtoi((*written)[part].c_str()));
    };
    year = number(kYearPart);
    month = number(kMonthPart);
    day = number(kDayPart);
  }
  packet.year = static_cast<uint16_t>(year);
  packet.month = static_cast<uint16_t>(month);
  packet.day = static_cast<uint16_t>(day);
  return CanBeShown(packet);
}

ResultCode MomentToDb(const FieldType& type, Text text, const Slot& db) {
  if (db.width < kPacketSize) return type.Is(kKindDate) && type.Is(kKindTime) ? kInvalidValue : kBadParameter;
  _DatePacketS packet = {1980, 1, 1, 0, 0, 0};
  if (type.Is(kKindDate)) {
    text = TrimLeft(text);
    if (!ReadDate(text, packet)) return kInvalidValue;
    const size_t blank = text.find(kBlank);
    text = blank == text.npos ? Text() : text.substr(blank + 1);
  }
  if (type.Is(kKindTime) && !ReadTime(text, packet)) return kInvalidValue;
  db.Put(&packet, kPacketSize);
  return kSuccess;
}

// Converts codes to the value that the database stores. One that has no room is refused, since a part of it
// would name other entries, or none.
ResultCode ChoiceToDb(const ValueFormat& format, const char16_t* codes, const Slot& db) {
  if (!format.choices) return kBadParameter;
  WorkText value(size_t{db.width} + kRoomForOneMoreChoice);
  if (ChoiceCnvCodeToValF(format.choices, format.type, codes, value.data(), value.length(), false) != 0 ||
      value.Text().size() > db.width)
    return kInvalidValue;
  db.Put(value.Text());
  return kSuccess;
}

ResultCode TextToDb(const ValueFormat& format, Text text, const Slot& db) {
  const FieldType& type = TypeOf(format.type);
  if (type.Is(kKindMasked)) return NumberToDb(text, format.display_mask, db);
  if (type.db_content == Content::kPacket) return MomentToDb(type, text, db);
  if (type.Is(kKindChoice)) return ChoiceToDb(format, text.data(), db);
  if (format.type != kFldFormattedString) {
    db.Put(text);
  } else if (!IsBlankUnderMask(text, format.input_mask)) {
    const bool is_moved = format.MovesPlaces();
    const std::u16string unmoved = is_moved ? TextUnderMask(format, text) : u"";
    Expect(MaskCnvFmtStrToIntF(is_moved ? unmoved.c_str() : text.data(), db.Characters(), format.input_mask,
                               db.width),
           kLiteralsNotDropped);
    StrPadRightV(db.Characters(), db.width);
  }
  return kSuccess;
}

// ---- Db form to screen form. `screen` is blank.

void PutMoment(const FieldType& type, const _DatePacketS& packet, const Slot& screen) {
  char16_t text[kMomentLength + 1];
  char16_t* end = text;
  if (type.Is(kKindDate)) {
    DatCnvYMDToDateStrV(packet.year, packet.month, packet.day, EnvGetDefDateFormatU(), text, std::size(text));
    end += platform::wcslen(text);
    *end++ = kBlank;
  }
  if (type.Is(kKindTime)) {
    const auto separator = static_cast<char16_t>(EnvGetConfigInfoI(kTimeSeparatorIndex));
    end = WriteDigits<10>(packet.hour, 2, end);
    for (uint16_t part : {packet.minute, packet.second}) {
      *end++ = separator;
      end = WriteDigits<10>(part, 2, end);
    }
  }
  screen.Put(Text(text, end));
}

ResultCode MomentToScreen(const FieldType& type, const SlotView& db, const Slot& screen) {
  if (db.IsBlank()) return kSuccess;
  _DatePacketS packet;
  memcpy(&packet, db.data, kPacketSize);
  if (type.Is(kKindDate) && !CanBeShown(packet)) return kInvalidFieldDate;
  PutMoment(type, packet, screen);
  return kSuccess;
}

ResultCode ChoiceToScreen(const ValueFormat& format, const char16_t* value, const Slot& screen) {
  if (!format.choices) return kSuccess;
  const int32_t result =
      ChoiceCnvValToCodeF(format.choices, format.type, value, screen.Characters(), screen.width, true);
  const bool means_none = result != 0 && format.type == kFldNumericChoice && platform::_wtoi(value) == 0;
  return means_none ? kSuccess : static_cast<ResultCode>(result);
}

ResultCode NumberToScreen(const ValueFormat& format, const char16_t* number, const Slot& screen) {
  while (*number == kBlank) ++number;
  if (!*number) return kSuccess;
  if (MaskCnvNumToExtF(number, screen.Characters(), format.display_mask, screen.width) != kSuccess) {
    screen.Clear();
    return kInvalidValue;
  }
  screen.Put(screen.Text());  // it may have ended early, for want of a sign
  return kSuccess;
}

ResultCode TextToScreen(const ValueFormat& format, const SlotView& db, const Slot& screen) {
  const FieldType& type = TypeOf(format.type);
  if (format.type == kFldFormattedString && MaskValidFmtMaskF(format.input_mask, nullptr) == kSuccess) {
    Expect(MaskCnvFmtStrToExtF(db.Characters(), screen.Characters(), format.input_mask, screen.width, false),
           kLiteralsNotAdded);
    StrPadRightV(screen.Characters(), screen.width);
    return kSuccess;
  }
  if (type.Is(kKindMasked)) return NumberToScreen(format, db.Characters(), screen);
  const Text text = db.Text();
  if (text.empty()) return kSuccess;
  if (type.Is(kKindChoice)) return ChoiceToScreen(format, text.data(), screen);
  screen.Put(text);
  return kSuccess;
}

// ---- Program form

// Writes a date or a time in program form. The result is empty for a text that is blank or no value of the
// field.
void MomentToProgram(const _FldS& field, const char16_t* screen_value, char16_t* buffer, uint32_t size) {
  _DatePacketS packet;
  buffer[0] = 0;
  if (screen_value == field.value && field.stored.KeepsDbForm()) {  // the db form may say more than the text
    memcpy(&packet, field.db_value, sizeof packet);
  } else if (ScreenToDb(FormatOf(field), SourceSlot(screen_value), SlotOf(packet)) != kSuccess) {
    return;
  }
  DatCnvDatePacketToDateStrExV(&packet, kYearMonthDay, field.type, u"/", buffer, size);
  StrTrimStrRightU(buffer);
}

// Copies raw data into a buffer of `size` bytes, whose last one becomes 0.
void CopyRawData(const void* source, uint32_t source_size, void* buffer, uint64_t size) {
  const size_t copied = std::min<size_t>(source_size, size - 1);
  memmove(buffer, source, copied);
  memset(static_cast<uint8_t*>(buffer) + copied, 0, size - copied);
}

// Returns whether the db form tells more of the value than the text, whose list or mask may have changed
// since. A number that its mask cannot show is blank there.
bool HasKeptDbForm(const _FldS& field) {
  if (!field.stored.KeepsDbForm()) return false;
  const bool is_blank = IsBlankValue(field, field.Value());
  if (field.Type().Is(kKindMasked)) return is_blank;
  return !is_blank && (field.type == kFldFormattedString || field.Type().Is(kKindChoice));
}

// Writes the value in program form to `work`, which is empty, and stays so for a text that is no value of the
// field.
ResultCode ToScriptValue(const _FldS& field, const char16_t* screen_value, WorkText& work) {
  if (field.type == kFldRaw) {
    if (field.value_size != sizeof(uint32_t) && field.value_size != sizeof(uint64_t)) return kBadParameter;
    siblings::VarCnvHndToTxtV(screen_value, field.value_size, work.data());
  } else if (field.Type().db_content == Content::kPacket) {
    MomentToProgram(field, screen_value, work.data(), work.length() + 1);
  } else if (screen_value == field.value && HasKeptDbForm(field)) {
    work.AsSlot().Put(field.DbValue().Text());
  } else {
    ValueFormat format = FormatOf(field);
    format.required = false;
    if (ScreenToDb(format, SourceSlot(screen_value), work.AsSlot()) != kSuccess) work.data()[0] = 0;
  }
  return kSuccess;
}

}  // namespace

// ---- Between screen form and db form

ResultCode ReadShownNumber(const char16_t* shown, const char16_t* mask, WorkText& number) {
  const std::u16string written = ReadWrittenNumber(TextOrEmpty(shown), mask);
  return written.empty() ? MaskCnvNumToIntExF(shown, number.data(), number.length(), false)
                         : MaskCnvNumToIntF(written.c_str(), number.data(), number.length());
}

bool HasRoomForShownNumber(const _FldS& field, const char16_t* shown) {
  WorkText stored(platform::wcslen(shown));
  ReadShownNumber(shown, field.texts[kDisplayMaskText], stored);
  return stored.Text().size() <= field.db_size;
}

ResultCode ReadTypedNumber(const char16_t* typed, const char16_t* mask, char16_t* number, uint32_t length) {
  const std::u16string written = ReadWrittenNumber(TextOrEmpty(typed), mask);
  if (!written.empty()) return MaskCnvNumToIntF(written.c_str(), number, length);
  // This leaves out the literals of the mask, of which the user may have left only some.
  std::u16string plain;
  std::ranges::remove_copy_if(TextOrEmpty(typed), std::back_inserter(plain), [&](char16_t c) {
    return !platform::iswdigit(c) && Text(u"-+()%., ").find(c) == Text::npos &&
           TextOrEmpty(mask).find(c) != Text::npos;
  });
  const std::u16string read = ReadNumberAsWritten(plain, NumberLocale::Current());
  if (read.empty()) return kInvalidCharacter;
  return CopyCut(number, size_t{length} + 1, read) < read.size() ? kInvalidRange : kSuccess;
}

bool PutNumberOf(const _FldS& source, Text shown, const _FldS& destination, const Slot& screen) {
  if (source.Text(kDisplayMaskText) == destination.Text(kDisplayMaskText) && shown.size() <= screen.width)
    return screen.Put(shown);
  const char16_t *source_mask = source.texts[kDisplayMaskText], *mask = destination.texts[kDisplayMaskText];
  WorkText given(shown), number(shown.size());
  if (ReadTypedNumber(given.data(), source_mask, number.data(), number.length()) != kSuccess) {
    shown = TrimLeft(shown);  // no number, which its validation will tell
    return shown.size() <= screen.width && screen.Put(shown);
  }

  const Text digits = number.Text();
  const size_t point = std::min(digits.find(u'.'), digits.size());
  uint32_t display_size, decimals;
  // Rounding is left to the validation.
  if (MaskGetAllSizeInfoF(mask, &display_size, &decimals) == kSuccess &&
      digits.size() <= point + 1 + decimals) {
    WorkText masked(screen.width);
    if (MaskCnvNumToExtF(number.data(), masked.data(), mask, masked.length()) == kSuccess)
      return screen.Put(masked.Text());
  }
  if (point > screen.width) return false;
  screen.Put(digits);
  LocalizePoint(screen, DecimalSeparator(kNoSeparator));
  return true;
}

ResultCode ScreenToDb(const ValueFormat& format, const SlotView& screen, const Slot& db) {
  if (format.type == kFldRaw) {
    db.Put(screen.data, screen.width);
    return kSuccess;
  }
  if (db.content == Content::kText) db.Characters()[db.width] = 0;
  db.Clear();

  Text text = screen.Text();
  if ((format.display_flags & kDispJustification) > kJustifyLeft && format.type != kFldFormattedString)
    text = TrimLeft(text);
  const ResultCode result = text.empty() ? kSuccess : TextToDb(format, text, db);
  if (result == kSuccess && format.type == kFldNumericMultipleChoice && format.required && db.IsBlank())
    db.Put(u"0");
  return result;
}

ResultCode DbToScreen(const ValueFormat& format, const SlotView& db, const Slot& screen) {
  if (format.type == kFldRaw) {
    screen.Put(db.data, db.width);
    return kSuccess;
  }
  screen.Characters()[screen.width] = 0;
  screen.Clear();

  const ResultCode result = db.content == Content::kPacket ? MomentToScreen(TypeOf(format.type), db, screen)
                                                           : TextToScreen(format, db, screen);
  if (result != kSuccess) return result;
  if (!IsBlankUnderMask(screen.Text(), format.type == kFldFormattedString ? format.input_mask : nullptr))
    Justify(format.display_flags, screen);
  return kSuccess;
}

void Justify(uint32_t display_flags, const Slot& screen) {
  const uint32_t justification = display_flags & kDispJustification;
  if (!justification) return;
  screen.Clear(static_cast<uint32_t>(screen.Text().size()));  // a number may end early, for want of a sign
  StrJustifyStrV(screen.Characters(), justification);
}

void PutPresentMoment(uint32_t type, const Slot& screen) {
  _DatePacketS now;
  DatSetToDayDateV(&now);
  PutMoment(TypeOf(type), now, screen);
}

ResultCode FldCnvExtToDbF(const char16_t* screen_value, void* db_value, uint32_t width, uint32_t type,
                          const char16_t* choices, const char16_t* input_mask, uint32_t display_flags,
                          bool required, bool trim) {
  if (!screen_value || !db_value) return kBadParameter;
  if (type == kFldRaw) {
    CopyRawData(screen_value, width, db_value, uint64_t{width} + 1);
    return kSuccess;
  }
  const Content content = TypeOf(type).db_content;
  const Slot db = {db_value, content == Content::kPacket ? std::min(width, kPacketSize) : width, content};
  const ResultCode result =
      ScreenToDb({type, choices, input_mask, nullptr, display_flags, required}, SourceSlot(screen_value), db);
  if (trim && type == kFldFormattedString) StrTrimStrRightU(db.Characters());
  return result;
}

ResultCode FldCnvSourceToDbDestF(const char16_t* screen_value, void* db_value, uint32_t width, uint32_t type,
                                 const char16_t* choices, const char16_t* input_mask,
                                 uint32_t display_flags) {
  return FldCnvExtToDbF(screen_value, db_value, width, type, choices, input_mask, display_flags, true, true);
}

ResultCode FldCnvDbToExtF(const void* db_value, char16_t* screen_value, uint32_t width, uint32_t type,
                          const char16_t* choices, const char16_t* input_mask, const char16_t* display_mask,
                          uint32_t display_flags) {
  if (!db_value || !screen_value) return kBadParameter;
  if (type == kFldRaw) {
    CopyRawData(db_value, width, screen_value, uint64_t{width} + 1);
    return kSuccess;
  }
  return DbToScreen({type, choices, input_mask, display_mask, display_flags, false},
                    SourceSlot(db_value, TypeOf(type).db_content, kPacketSize),
                    {screen_value, width, Content::kText});
}

ResultCode FldCnvValToDatePacketF(_FldS* field, _DatePacketS* packet) {
  if (!IsField(field)) return kBadHandle;
  if (!packet || field->Type().db_content != Content::kPacket) return kBadParameter;
  return ScreenToDb(FormatOf(*field), field->Value(), SlotOf(*packet));
}

// ---- Between program form and screen form

ResultCode ProgramToMoment(const _FldS& field, const char16_t* text, const Slot& screen) {
  _DatePacketS packet;
  const uint32_t wanted = PartsOfMoment(field.Type());
  if (DatCnvDateStrToDatePacketU(text, kYearMonthDay, &packet) != wanted) return kInvalidValue;
  return DbToScreen(FormatOf(field), SlotOf(packet), screen);
}

ResultCode FldCnvValFromProgToExtWithFldF(const char16_t* program_value, char16_t* buffer, uint32_t size,
                                          _FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (!program_value || !buffer) return kBadParameter;
  if (size == 0) return kSuccess;
  if (field->type == kFldRaw) {
    CopyRawData(program_value, field->value_size, buffer, size);
    return kSuccess;
  }
  if (IsPlainText(field->type)) {
    StrNCopyRTrimV(program_value, buffer, size);
    return kSuccess;
  }

  const Slot screen = {buffer, size - 1, Content::kText};
  const ResultCode result = field->Type().db_content == Content::kPacket
                                ? ProgramToMoment(*field, program_value, screen)
                                : DbToScreen(FormatOf(*field), SourceSlot(program_value), screen);
  buffer[result == kSuccess ? screen.Text().size() : 0] = 0;
  return kSuccess;
}

ResultCode FldCnvValFromExtToProgWithFldF(const char16_t* screen_value, char16_t* buffer, uint32_t size,
                                          _FldS* field) {
  if (!IsField(field) || size < 2) return kBadHandle;
  if (!screen_value || !buffer) return kBadParameter;
  if (field->type == kFldRaw) {
    CopyRawData(screen_value, field->value_size, buffer, size);
  } else if (field->Type().db_content == Content::kPacket) {
    MomentToProgram(*field, screen_value, buffer, size);
  } else if (IsPlainText(field->type)) {
    CopyCut(buffer, size, TrimRight(TextForOthers(*field, TextOrEmpty(screen_value))));
  } else {
    ValueFormat format = FormatOf(*field);
    format.required = true;
    if (ScreenToDb(format, SourceSlot(screen_value), {buffer, size - 1, Content::kText}) != kSuccess)
      buffer[0] = 0;
    if (format.type == kFldFormattedString) StrTrimStrRightU(buffer);
  }
  return kSuccess;
}

ResultCode FldCnvTxtToPrgValF(_FldS* field, const char16_t* screen_value, char16_t* buffer, uint32_t size,
                              char16_t** program_value, bool* caller_frees) {
  if (!IsField(field)) return kBadHandle;
  if (!screen_value || !program_value || !caller_frees) return kBadParameter;
  *program_value = nullptr;
  *caller_frees = false;
  const auto hand_out = [&](Text text) -> ResultCode {
    if (buffer && text.size() < size) {
      CopyCut(buffer, size, text);
      *program_value = buffer;
      return kSuccess;
    }
    *program_value = NewText(text);
    *caller_frees = *program_value;
    return *program_value ? kSuccess : kOutOfMemory;
  };
  if (IsPlainText(field->type)) return hand_out(TrimRight(TextForOthers(*field, TextOrEmpty(screen_value))));

  const bool is_text = field->Type().db_content == Content::kText;
  WorkText work(is_text ? std::max(field->value_size, field->db_size)
                        : std::max(kMomentLength, kHandleLength));
  if (ResultCode result = ToScriptValue(*field, screen_value, work)) return result;
  return hand_out(work.Text());
}
