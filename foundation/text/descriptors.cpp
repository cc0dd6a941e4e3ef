// Records of a fixed layout, read and changed through descriptors (zqkrnl/strdesc.h).
#include "zqkrnl/strdesc.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>

#include "foundation/text/fixed_text.h"
#include "zqkrnl/strcnv.h"
#include "zqkrnl/strcode.h"

namespace {

using Text = std::u16string_view;

// ---- Descriptors

enum class Kind : uint8_t { kNumber, kChoice, kText, kAnsiText, kFixedBytes, kFixedNumber, kBytes };

struct Type {
  Text keyword;
  Kind kind;
  uint8_t alignment;  // also the size of a number, or of a character
};

// The types that a descriptor can name. Callers get a type's place in this table as its number.
constexpr Type kTypes[] = {
    {u"SHORT", Kind::kNumber, 2},      {u"INT", Kind::kNumber, 4},        {u"ENUM_B", Kind::kChoice, 1},
    {u"ENUM_S", Kind::kChoice, 2},     {u"ENUM_I", Kind::kChoice, 4},     {u"STRING", Kind::kText, 2},
    {u"ASTRING", Kind::kAnsiText, 1},  {u"USTRING", Kind::kText, 2},      {u"FIX_B", Kind::kFixedBytes, 1},
    {u"FIX_S", Kind::kFixedNumber, 2}, {u"FIX_I", Kind::kFixedNumber, 4}, {u"BYTES", Kind::kBytes, 2},
};

struct Choice {
  Text name;
  int32_t value;
};

// Takes the first choice of "name:value,name:value". Returns nothing when it lacks the ":".
std::optional<Choice> TakeChoice(Text& choices) {
  Text choice = choices.substr(0, choices.find(u','));
  size_t colon = choice.find(u':');
  if (colon == Text::npos) return std::nullopt;
  choices.remove_prefix(std::min(choice.size() + 1, choices.size()));
  return Choice{choice.substr(0, colon), platform::_wtoi(choice.data() + colon + 1)};
}

bool AreChoices(Text choices) {
  while (!choices.empty()) {
    if (!TakeChoice(choices)) return false;
  }
  return true;
}

template <class Fits>
std::optional<Choice> FindChoice(Text choices, Fits fits) {
  while (!choices.empty()) {
    std::optional<Choice> choice = TakeChoice(choices);
    if (choice && fits(*choice)) return choice;
  }
  return std::nullopt;
}

struct Member {
  const Type* type = nullptr;
  uint64_t offset = 0, size = 0;  // in the record
  int32_t least = 0, most = 0;    // how many characters or bytes are allowed
  int32_t fixed_value = 0;
  Text choices = {};

  Kind kind() const { return type->kind; }
  bool is_text() const { return kind() == Kind::kText || kind() == Kind::kAnsiText; }
  bool is_fixed() const { return kind() == Kind::kFixedBytes || kind() == Kind::kFixedNumber; }
  bool Allows(size_t length) const {
    return static_cast<int64_t>(length) >= least && length <= static_cast<size_t>(most);
  }
};

std::optional<Member> ParseDescriptor(const char16_t* descriptor) {
  Text text = descriptor;
  size_t equals = text.find(u'=');
  Text word = text.substr(0, equals);
  if (word.empty()) return std::nullopt;
  auto type = std::find_if(std::begin(kTypes), std::end(kTypes), [word](const Type& candidate) {
    return platform::EqualNoCase(candidate.keyword.substr(0, word.size()), word);
  });
  if (type == std::end(kTypes)) return std::nullopt;
  Member member{.type = type, .size = type->alignment};
  if (type->kind == Kind::kNumber) return member;

  if (equals == Text::npos || equals + 1 == text.size()) return std::nullopt;
  Text arguments = text.substr(equals + 1);
  if (type->kind == Kind::kChoice) {
    member.choices = arguments;
    return AreChoices(arguments) ? std::optional(member) : std::nullopt;
  }
  int32_t first = platform::_wtoi(arguments.data());
  if (type->kind == Kind::kFixedNumber) {
    member.fixed_value = first;
    return member;
  }
  size_t comma = arguments.find(u',');
  if (comma == Text::npos) return std::nullopt;
  int32_t second = platform::_wtoi(arguments.data() + comma + 1);
  if (type->kind == Kind::kFixedBytes) {
    member.most = first;
    member.fixed_value = second;
  } else {
    member.least = first;
    member.most = second;
  }
  if (member.most < 0) return std::nullopt;
  auto most = static_cast<uint64_t>(member.most);
  member.size = member.is_text() ? (most + 1) * type->alignment : most;
  return member;
}

// Walks the members of a record.
class Layout {
 public:
  // Returns the next member, or nothing when its descriptor is bad or the record grows beyond 4 GB.
  std::optional<Member> Next(const char16_t* descriptor) {
    std::optional<Member> member = ParseDescriptor(descriptor);
    if (!member) return std::nullopt;
    uint64_t alignment = member->type->alignment;
    member->offset = (end_ + alignment - 1) / alignment * alignment;
    end_ = member->offset + member->size;
    return end_ <= UINT32_MAX ? member : std::nullopt;
  }

 private:
  uint64_t end_ = 0;
};

// ---- Values

// These read and write a number of 1, 2 or 4 bytes, the low byte first; a single byte has no sign.
int32_t LoadNumber(const uint8_t* place, uint32_t bytes) {
  int32_t number = 0;
  std::memcpy(&number, place, bytes);
  return bytes == 2 ? static_cast<int16_t>(number) : number;
}
void StoreNumber(int32_t number, uint8_t* place, uint32_t bytes) { std::memcpy(place, &number, bytes); }

void WriteNumber(int32_t number, char16_t* text, uint32_t size) {
  char16_t digits[12];
  platform::FormatText(digits, std::size(digits), u"%d", number);
  CopyCut(text, size, digits);
}

void ReadAnsiText(const char* ansi, size_t most, char16_t* text, uint32_t size) {
  if (size == 0) return;
  auto length = static_cast<uint32_t>(std::min<size_t>(strnlen(ansi, most), size - 1));
  StrCnvAnsiToUnicodeV(ansi, length, text);
  text[length] = 0;
}

// Returns whether hexadecimal text of this length gives a number of bytes that the member allows.
bool FitsBytes(const Member& member, size_t length) { return length % 2 == 0 && member.Allows(length / 2); }

ResultCode ReadMember(const Member& member, const uint8_t* place, char16_t* text, uint32_t size) {
  switch (member.kind()) {
    case Kind::kNumber:
    case Kind::kFixedNumber:
      WriteNumber(LoadNumber(place, member.type->alignment), text, size);
      return kSuccess;
    case Kind::kFixedBytes:
      WriteNumber(member.fixed_value, text, size);
      return kSuccess;
    case Kind::kChoice: {
      int32_t value = LoadNumber(place, member.type->alignment);
      auto found =
          FindChoice(member.choices, [value](const Choice& choice) { return choice.value == value; });
      if (!found) return kBadParameter;
      CopyCut(text, size, found->name);
      return kSuccess;
    }
    case Kind::kText: {
      auto stored = reinterpret_cast<const char16_t*>(place);
      CopyCut(text, size, Text(stored, platform::wcsnlen(stored, member.most)));
      return kSuccess;
    }
    case Kind::kAnsiText:
      ReadAnsiText(reinterpret_cast<const char*>(place), member.most, text, size);
      return kSuccess;
    case Kind::kBytes: {
      size_t length = platform::wcsnlen(text, size);
      if (length == size || !FitsBytes(member, length)) return kBadParameter;
      StrCnvBinToXmlHexV(place, static_cast<uint32_t>(length / 2), text);
      return kSuccess;
    }
  }
  return kBadRecord;
}

// Writes a member's value. A member that always has the same value ignores the text.
ResultCode WriteMember(const Member& member, uint8_t* place, Text text) {
  switch (member.kind()) {
    case Kind::kNumber: {
      const int32_t number = platform::_wtoi(text.data());
      if (member.type->alignment == 2 && number != static_cast<int16_t>(number)) return kBadParameter;
      StoreNumber(number, place, member.type->alignment);
      return kSuccess;
    }
    case Kind::kFixedNumber:
      StoreNumber(member.fixed_value, place, member.type->alignment);
      return kSuccess;
    case Kind::kFixedBytes:
      std::memset(place, member.fixed_value, member.size);
      return kSuccess;
    case Kind::kChoice: {
      auto found = FindChoice(
          member.choices, [text](const Choice& choice) { return platform::EqualNoCase(choice.name, text); });
      if (!found) return kBadParameter;
      StoreNumber(found->value, place, member.type->alignment);
      return kSuccess;
    }
    case Kind::kText:
      if (!member.Allows(text.size())) return kBadParameter;
      std::memset(place, 0, member.size);
      std::memcpy(place, text.data(), text.size() * sizeof(char16_t));
      return kSuccess;
    case Kind::kAnsiText:
      if (!member.Allows(text.size())) return kBadParameter;
      std::memset(place, 0, member.size);
      return StrCnvUnicodeToAnsiF(text.data(), static_cast<uint32_t>(text.size()),
                                  reinterpret_cast<char*>(place));
    case Kind::kBytes:
      if (!FitsBytes(member, text.size())) return kBadParameter;
      return StrCnvXmlHexToBinF(text.data(), static_cast<uint32_t>(text.size()), place);
  }
  return kBadRecord;
}

// ---- Names

constexpr uint32_t kNone = 0xFFFFFFFF;

// Returns the place of a name in a list, or kNone. The empty name is never found.
uint32_t FindName(const char16_t* const* names, uint32_t count, Text name) {
  if (name.empty()) return kNone;
  for (uint32_t i = 0; i < count; ++i) {
    if (platform::EqualNoCase(names[i], name)) return i;
  }
  return kNone;
}

// Returns whether there is a value for every member that has a name, and nothing when a value is for none of
// them.
std::optional<bool> NameAllMembers(const char16_t* const* value_names, uint32_t value_count,
                                   const char16_t* const* names, uint32_t count) {
  uint32_t named = 0, found = 0;
  for (uint32_t i = 0; i < count; ++i) {
    named += *names[i] != 0;
    found += FindName(value_names, value_count, names[i]) != kNone;
  }
  return found == value_count ? std::optional(found == named) : std::nullopt;
}

}  // namespace

ResultCode StrGetStructMemberInfoF(const void*, uint32_t count, const char16_t* const* descriptors,
                                   uint32_t* types, uint32_t* offsets, uint32_t* sizes) {
  Layout layout;
  for (uint32_t i = 0; i < count; ++i) {
    std::optional<Member> member = layout.Next(descriptors[i]);
    if (!member) return kBadRecord;
    types[i] = static_cast<uint32_t>(member->type - kTypes);
    offsets[i] = static_cast<uint32_t>(member->offset);
    sizes[i] = static_cast<uint32_t>(member->is_text() ? member->most : member->size);
  }
  return kSuccess;
}

ResultCode StrGetStructMemberF(const void* record, uint32_t count, const char16_t* const* names,
                               const char16_t* const* descriptors, const char16_t* name, char16_t* text,
                               uint32_t size) {
  uint32_t wanted = FindName(names, count, name);
  if (wanted == kNone) return kNotFound;
  Layout layout;
  std::optional<Member> member;
  for (uint32_t i = 0; i <= wanted; ++i) {
    member = layout.Next(descriptors[i]);
    if (!member) return kBadRecord;
  }
  return ReadMember(*member, static_cast<const uint8_t*>(record) + member->offset, text, size);
}

ResultCode StrUpdateStructMemberF(void* record, uint32_t record_size, uint32_t count,
                                  const char16_t* const* names, const char16_t* const* descriptors,
                                  uint32_t value_count, const char16_t* const* value_names,
                                  const char16_t* const* values, int32_t* failed) {
  *failed = -1;
  std::optional<bool> is_whole = true;
  if (value_names) is_whole = NameAllMembers(value_names, value_count, names, count);
  if (!is_whole) return kNotFound;

  auto wipe_and_free = [record_size](uint8_t* bytes) {  // a record may hold a password
    explicit_bzero(bytes, record_size);
    delete[] bytes;
  };
  std::unique_ptr<uint8_t[], decltype(wipe_and_free)> copy(new (std::nothrow) uint8_t[record_size](),
                                                           wipe_and_free);
  if (!copy) return kOutOfMemory;
  if (!*is_whole) std::memcpy(copy.get(), record, record_size);

  Layout layout;
  uint32_t next_value = 0;
  for (uint32_t i = 0; i < count; ++i) {
    std::optional<Member> member = layout.Next(descriptors[i]);
    if (!member || member->offset + member->size > record_size) return kBadRecord;
    uint32_t value = kNone;
    if (value_names) {
      value = FindName(value_names, value_count, names[i]);
    } else if (!member->is_fixed()) {
      value = next_value++;
      if (value >= value_count) return kBadParameter;
    }
    // When all members are given, fillers get their fixed value. Any other member without a value stays as it
    // is.
    if (value == kNone && !(*is_whole && member->is_fixed())) continue;
    ResultCode result =
        WriteMember(*member, copy.get() + member->offset, value == kNone ? u"" : values[value]);
    if (result == kSuccess) continue;
    *failed = static_cast<int32_t>(value);
    return result;
  }
  std::memcpy(record, copy.get(), record_size);
  return kSuccess;
}
