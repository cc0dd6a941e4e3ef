// Data files and column values.
//
//   file               signature (8; bit 7 of its first byte: a date follows) | date packet (12) | body
//   integer, date      1, then 1, 2, 4 or 12 bytes; or 0 alone for null
//   text, number       u16 length, then UTF-16; through a serializer in its encoding. Length 0 is null, and a
//                      single zero character is the empty text
//   data               u16 length, then twice as many bytes; through a serializer as many
#include "environment/files/data_file.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/code_page.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldtypes.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kReadFileNotClosed = Place(Module::FILEZIP, 0);
constexpr uint32_t kNewFileNotClosed = Place(Module::FILEZIP, 1);
constexpr uint32_t kUnknownTypeWritten = Place(Module::FILEZIP, 3);
constexpr uint32_t kUnknownTypeRead = Place(Module::FILEZIP, 5);
constexpr uint32_t kColumnsNotFreed = Place(Module::FILEZIP, 6);

// ---- Headers

using Signature = std::array<uint8_t, 8>;
constexpr uint8_t kDateFollows = 0x80;

_BufFileS* OpenFile(const char16_t* path, uint8_t mode, bool compressed) {
  return FileOpenFileExH(path, compressed ? mode | kFileCompressed : mode, nullptr);
}

ResultCode ReadHeader(DirectFileMedium file, const void* expected, _DatePacketS* date) {
  Signature signature;
  if (file.ReadValue(signature)) return kBadRecord;
  if (signature[0] & kDateFollows) {
    _DatePacketS stored;
    if (file.ReadValue(stored)) return kBadRecord;
    if (date) *date = stored;
  }
  signature[0] &= ~kDateFollows;
  return std::memcmp(signature.data(), expected, signature.size()) == 0 ? kSuccess : kBadVersion;
}

ResultCode WriteHeader(DirectFileMedium file, const void* given, const _DatePacketS* date) {
  auto signature = LoadLittleEndian<Signature>(static_cast<const uint8_t*>(given));
  signature[0] = date ? signature[0] | kDateFollows : signature[0] & ~kDateFollows;
  return file.WriteValue(signature) || (date && file.WriteValue(*date)) ? kDestinationFull : kSuccess;
}

// ---- Values

constexpr uint8_t kPresent = 1;

bool IsIntegerObject(uint32_t type) { return type >= kStoredByte && type <= kStoredLong; }
bool IsTextObject(uint32_t type) { return type == kStoredText || type == kStoredNumber; }
uint32_t SizeOfInteger(uint32_t type) { return 1u << (type - kStoredByte); }

// Returns the result of a serializer's function, but `failure` in place of a success when the serializer is
// in error. Its functions for texts and numbers return 0 then, and must go on failing as those for bytes do.
ResultCode OrFailure(const KXFileSerializer& serializer, ResultCode result, ResultCode failure) {
  return result == kSuccess && serializer.IsInErrorB() ? failure : result;
}

ResultCode PutPresent(ByteMedium& medium, const void* bytes, uint32_t size) {
  if (ResultCode result = medium.WriteValue(kPresent)) return result;
  return medium.Write(bytes, size);
}

ResultCode PutCounted(ValueMedium medium, const void* value, bool is_text, uint32_t length) {
  if (length > UINT16_MAX) return kOverflow;
  const auto count = static_cast<uint16_t>(length);
  KXFileSerializer* serializer = medium.serializer;
  if (serializer && is_text) {
    const auto* text = static_cast<const char16_t*>(value);
    return OrFailure(*serializer, serializer->WriteF(text, length, kStringLength16), kDestinationFull);
  }
  const ResultCode result = serializer ? OrFailure(*serializer, serializer->WriteF(count), kDestinationFull)
                                       : medium.bytes.WriteValue(count);
  return result || length == 0 ? result : medium.bytes.Write(value, serializer ? length : 2 * length);
}

void PadAndTerminate(char16_t* text, uint32_t length, uint32_t maximum) {
  FillWithBlanks(text + length, text + maximum);
  text[maximum] = 0;
}

ResultCode GetInteger(ByteMedium& medium, char16_t* text, uint32_t type, uint32_t& length, uint32_t maximum) {
  uint8_t presence = 0;
  if (ResultCode result = medium.ReadValue(presence)) return result;
  char digits[12];
  char* end = digits;
  if (presence == kPresent) {
    int32_t number = 0;
    if (ResultCode result = medium.Read(&number, SizeOfInteger(type))) return result;
    end = std::to_chars(digits, std::end(digits), type == kStoredWord ? static_cast<int16_t>(number) : number)
              .ptr;
    if (end - digits > maximum) return kOverflow;
    length = SizeOfInteger(type);
  }
  std::copy(digits, end, text);
  PadAndTerminate(text, static_cast<uint32_t>(end - digits), maximum);
  return kSuccess;
}

ResultCode GetDate(ByteMedium& medium, uint8_t* packet, uint32_t& length, uint32_t maximum) {
  uint8_t presence = 0;
  if (ResultCode result = medium.ReadValue(presence)) return result;
  if (presence != kPresent) {
    *std::fill_n(packet, maximum, ' ') = 0;
    return kSuccess;
  }
  if (ResultCode result = medium.Read(packet, sizeof(_DatePacketS))) return result;
  length = sizeof(_DatePacketS);
  return kSuccess;
}

ResultCode GetCounted(ValueMedium medium, char16_t* value, uint32_t& length, uint32_t maximum) {
  KXFileSerializer* serializer = medium.serializer;
  uint16_t count = 0;
  ResultCode result = serializer ? OrFailure(*serializer, serializer->ReadF(&count), kNotFound)
                                 : medium.bytes.ReadValue(count);
  if (result) return result;
  if (count > maximum) return kOverflow;
  if (!serializer) value[count] = 0;
  if (count > 0) result = medium.bytes.Read(value, serializer ? count : 2u * count);
  if (result == kSuccess) length = count;
  return result;
}

// Reads a text and finds its length, which the serializer doesn't tell. The text may hold zero characters:
// the last of them is its terminator.
ResultCode GetSerializedText(KXFileSerializer& serializer, char16_t* text, uint32_t& length,
                             uint32_t maximum) {
  FillWithBlanks(text, text + maximum + 1);
  const ResultCode result =
      OrFailure(serializer, serializer.ReadF(text, maximum + 1, kStringLength16), kNotFound);
  const size_t end = TrimRight({text, maximum + 1}).size();
  length = static_cast<uint32_t>(end > 0 ? end - 1 : 0);
  return result;
}

ResultCode GetText(ValueMedium medium, char16_t* text, uint32_t type, uint32_t& length, uint32_t maximum) {
  const ResultCode result = medium.serializer ? GetSerializedText(*medium.serializer, text, length, maximum)
                                              : GetCounted(medium, text, length, maximum);
  if (result) return result;
  if (type == kStoredNumber) std::replace(text, text + length, u',', u'.');
  PadAndTerminate(text, length, maximum);
  return kSuccess;
}

// ---- Specifications

struct ColumnKind {
  char16_t letter;
  _FileObjTypeE object_type;
  uint32_t database_type;
  uint32_t size;  // 0: it follows the letter, in three digits
};
constexpr ColumnKind kColumnKinds[] = {
    {u'A', kStoredText, kFldAlphanumeric, 0},  {u'B', kStoredByte, kFldNumber, 4},
    {u'D', kStoredDate, kFldDate, 12},         {u'L', kStoredLong, kFldNumber, 12},
    {u'N', kStoredNumber, kFldDecimal, 0},     {u'R', kStoredData, kFldRaw, 0},
    {u'S', kStoredDateTime, kFldDateTime, 12}, {u'T', kStoredTime, kFldTime, 12},
    {u'W', kStoredWord, kFldNumber, 6},        {u'X', kStoredNumber, kFldDecimal, kAnyNumberSize},
};

// Reads one column of a specification and moves past it. Returns false for an invalid one.
bool TakeColumn(const char16_t*& text, _FileColS& column) {
  const char16_t letter = *text++;
  const ColumnKind* kind = std::ranges::find(kColumnKinds, platform::toupper(letter), &ColumnKind::letter);
  if (kind == std::end(kColumnKinds)) return false;
  column = {{}, kind->size, letter == kind->letter ? kind->database_type : 0, kind->object_type, nullptr};
  if (kind->size) return true;
  for (int digits = 0; digits < 3; ++digits, ++text) {
    if (!platform::iswdigit(*text)) return false;
    column.size = column.size * 10 + (*text - u'0');
  }
  if (column.size == 999 && kind->object_type != kStoredNumber) column.size = kMostColumnSize;
  return true;
}

}  // namespace

// ---- Data files

ResultCode FileExOpenF(const char16_t* path, const void* signature, _DatePacketS* date, bool compressed,
                       _BufFileS** file) {
  if (date) *date = {};
  if (file) *file = nullptr;
  if (!signature || !file) return kBadParameter;
  *file = OpenFile(path, kFileRead, compressed);
  if (!*file) return kNotOpened;
  const ResultCode result = ReadHeader(DirectFileMedium(*file), signature, date);
  if (result) Expect(FileCloseFileF(std::exchange(*file, nullptr)), kReadFileNotClosed);
  return result;
}

ResultCode FileOpenF(const char16_t* path, const void* signature, bool compressed, _BufFileS** file) {
  return FileExOpenF(path, signature, nullptr, compressed, file);
}

ResultCode FileExCreateOutFileF(const char16_t* path, const void* signature, const _DatePacketS* date,
                                bool compressed, _BufFileS** file) {
  if (file) *file = nullptr;
  if (!signature || !file) return kBadParameter;
  *file = OpenFile(path, kFileCreate, compressed);
  if (!*file) return kNotOpened;
  const ResultCode result = WriteHeader(DirectFileMedium(*file), signature, date);
  if (result == kSuccess) return result;
  // The close repeats the failure that the handle remembers.
  const ResultCode closing = FileCloseFileF(std::exchange(*file, nullptr));
  if (closing != result) Expect(closing, kNewFileNotClosed);
  return result;
}

ResultCode FileCreateOutFileF(const char16_t* path, const void* signature, bool compressed,
                              _BufFileS** file) {
  return FileExCreateOutFileF(path, signature, nullptr, compressed, file);
}

ResultCode FileSetDateStampF(_BufFileS* file, const _DatePacketS* date) {
  if (!date) return kBadParameter;
  if (ResultCode result = FileSetPosF(file, sizeof(Signature))) return result;
  return DirectFileMedium(file).WriteValue(*date);
}

// ---- Values

ResultCode PutValue(ValueMedium medium, const void* value, uint32_t type, uint32_t length) {
  if (IsTextObject(type) || type == kStoredData) return PutCounted(medium, value, IsTextObject(type), length);
  if (!IsIntegerObject(type) && !IsDateObject(type)) {
    ReportAndBreak(kUnknownTypeWritten, u"Object type=%u", {type});
    return kSuccess;
  }
  if (length == 0) return medium.bytes.WriteValue(uint8_t{0});
  if (IsDateObject(type)) return PutPresent(medium.bytes, value, sizeof(_DatePacketS));
  const int32_t number = platform::_wtoi(static_cast<const char16_t*>(value));
  return PutPresent(medium.bytes, &number, SizeOfInteger(type));
}

static bool IsIntegerStoredWhole(const char16_t* value, uint32_t type) {
  while (*value == u' ') ++value;
  const bool is_negative = *value == u'-';
  if (is_negative || *value == u'+') ++value;
  const int64_t half = int64_t{1} << (8 * SizeOfInteger(type) - 1);
  const int64_t most = type == kStoredByte ? (is_negative ? 0 : UINT8_MAX) : half - !is_negative;
  for (int64_t amount = 0; platform::iswdigit(*value); ++value) {
    amount = amount * 10 + (*value - u'0');
    if (amount > most) return false;
  }
  return TrimRight(value).empty();
}

bool IsStoredWhole(ValueMedium medium, const char16_t* value, uint32_t type, uint32_t length) {
  if (length == 0) return true;
  if (IsIntegerObject(type)) return IsIntegerStoredWhole(value, type);
  const bool is_ansi =
      medium.serializer && (medium.serializer->GetModeE() & ~kSerializeAligned) == kSerializeAnsi;
  return !is_ansi || !IsTextObject(type) ||
         std::all_of(value, value + length, [](char16_t c) { return platform::AnsiFromWide(c) >= 0; });
}

ResultCode GetValue(ValueMedium medium, void* value, uint32_t type, uint32_t& length, uint32_t maximum) {
  auto* text = static_cast<char16_t*>(value);
  length = 0;
  ResultCode result = kAlreadyShown;
  if (IsTextObject(type)) {
    result = GetText(medium, text, type, length, maximum);
  } else if (IsIntegerObject(type)) {
    result = GetInteger(medium.bytes, text, type, length, maximum);
  } else if (IsDateObject(type)) {
    result = GetDate(medium.bytes, static_cast<uint8_t*>(value), length, maximum);
  } else if (type == kStoredData) {
    result = GetCounted(medium, text, length, maximum);
  } else {
    ReportAndBreak(kUnknownTypeRead, u"Object type=%u", {type});
  }
  return result == kNotFound ? kUnexpectedEndOfFile : result;
}

ResultCode FilePutObjectF(FileWriteFunc write, void* user, const void* value, uint32_t type,
                          uint32_t length) {
  if (!value && length > 0) return kBadParameter;
  CallbackMedium medium(nullptr, write, user);
  return PutValue({medium}, value, type, length);
}

ResultCode FilePutObjectExF(KXFileSerializer* serializer, const void* value, uint32_t type, uint32_t length) {
  if (!serializer || (!value && length > 0)) return kBadParameter;
  SerializerMedium medium(*serializer);
  return PutValue({medium, serializer}, value, type, length);
}

ResultCode FileGetObjectF(FileReadFunc read, void* user, void* value, uint32_t type, uint32_t* length,
                          uint32_t maximum) {
  if (!value || !length) return kBadParameter;
  CallbackMedium medium(read, nullptr, user);
  return GetValue({medium}, value, type, *length, maximum);
}

ResultCode FileGetObjectExF(KXFileSerializer* serializer, void* value, uint32_t type, uint32_t* length,
                            uint32_t maximum) {
  if (!serializer || !value || !length) return kBadParameter;
  SerializerMedium medium(*serializer);
  return GetValue({medium, serializer}, value, type, *length, maximum);
}

ResultCode FileGetStrF(FileReadFunc read, void* user, char16_t* buffer, uint32_t length) {
  return length > INT32_MAX ? kOverflow : CallbackMedium(read, nullptr, user).Read(buffer, 2 * length);
}

ResultCode FilePutStrF(FileWriteFunc write, void* user, const char16_t* text, uint32_t length) {
  return length > INT32_MAX ? kOverflow : CallbackMedium(nullptr, write, user).Write(text, 2 * length);
}

ResultCode FileGetStrExF(KXFileSerializer* serializer, char16_t* buffer, uint32_t length) {
  return serializer ? serializer->ReadF(buffer, length + 1, kStringFixedTerminated) : kBadParameter;
}

ResultCode FilePutStrExF(KXFileSerializer* serializer, char16_t* text, uint32_t length) {
  if (!serializer || !text || length == kToTerminator) return kBadParameter;
  std::fill(text + platform::wcsnlen(text, length), text + length, 0);
  return serializer->WriteF(text, length, kStringFixed);
}

// ---- Column lists

_FileObjTypeE FileDbTypeToObjTypeE(uint32_t database_type) {
  switch (database_type) {
    case kFldNumber:
    case kFldDecimal:
    case kFldLogical:
      return kStoredNumber;
    case kFldDate:
      return kStoredDate;
    case kFldTime:
      return kStoredTime;
    case kFldDateTime:
      return kStoredDateTime;
    case kFldAlphanumeric:
    case kFldMemo:
      return kStoredText;
    case kFldRaw:
      return kStoredData;
    default:
      return kStoredNone;
  }
}

void StartColumnList(_ListHeaderS& columns) {
  ListInitHeaderV(&columns, offsetof(_FileColS, next), kSinglyLinked, nullptr);
}

bool AppendColumn(_ListHeaderS& columns, const _FileColS& column) {
  void* block = MemAllocP(sizeof column);
  if (!block) {
    ErrDispOOMV();
    return false;
  }
  ListAppendItemV(&columns, new (block) _FileColS(column));
  return true;
}

void EmptyColumnList(_ListHeaderS& columns) { Expect(ListEmptyListF(&columns, MemFreeF), kColumnsNotFreed); }

void FileCnvSpecStrToListV(const char16_t* specification, _ListHeaderS* columns) {
  if (!columns) return;
  StartColumnList(*columns);
  for (_FileColS column; specification && *specification;) {
    if (!TakeColumn(specification, column) || !AppendColumn(*columns, column))
      return EmptyColumnList(*columns);
  }
}
