// Parameters of the DBMS inside a catalog entry: 512 bytes that nobody else reads.
//
//   "DBP1" | u16 bytes used after it | "NAME" 0 "value" 0 "NAME" 0 "value" 0 ... | zeros
//
// Texts are UTF-8, names upper case. A block of zeros is empty. Blocks come from files: one that doesn't have
// this form belongs to another program, is never changed and holds no parameters.
#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/code_page.h"
#include "platform/text.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

namespace {

constexpr std::string_view kMark = "DBP1";
constexpr size_t kHeader = kMark.size() + sizeof(uint16_t);
constexpr size_t kBlock = sizeof(_CatEntryS::parameters), kOldBlock = 256;
constexpr size_t kLongestName = 30;
constexpr std::u16string_view kDriverId = u"$DrvId";

struct Parameter {
  std::string name, value;
};
using Parameters = std::vector<Parameter>;

std::string StoredName(const char16_t* name) { return platform::Utf8(platform::UpperCase(name)); }

// Takes a text with its terminator from the front. Returns false when it has none.
bool TakeText(std::string_view& bytes, std::string& text) {
  size_t end = bytes.find('\0');
  if (end == bytes.npos) return false;
  text = bytes.substr(0, end);
  bytes.remove_prefix(end + 1);
  return true;
}

// Returns the parameters of a block, or nothing for one of another form.
std::optional<Parameters> Read(const uint8_t* block, size_t size) {
  if (std::all_of(block, block + size, [](uint8_t byte) { return byte == 0; })) return Parameters();
  std::string_view bytes(reinterpret_cast<const char*>(block), size);
  uint16_t used;
  std::memcpy(&used, block + kMark.size(), sizeof used);
  if (!bytes.starts_with(kMark) || used > size - kHeader) return {};
  bytes = bytes.substr(kHeader, used);
  Parameters parameters;
  while (!bytes.empty()) {
    Parameter& next = parameters.emplace_back();
    if (!TakeText(bytes, next.name) || !TakeText(bytes, next.value)) return {};
  }
  return parameters;
}

// Fills a block with the parameters. Returns false, with the block as it was, when it is too small.
bool Write(const Parameters& parameters, uint8_t* block) {
  std::string bytes;
  for (const Parameter& parameter : parameters) {
    bytes.append(parameter.name).append(1, '\0').append(parameter.value).append(1, '\0');
  }
  if (bytes.size() > kBlock - kHeader) return false;
  auto used = static_cast<uint16_t>(bytes.size());
  std::memset(block, 0, kBlock);
  std::memcpy(block, kMark.data(), kMark.size());
  std::memcpy(block + kMark.size(), &used, sizeof used);
  std::memcpy(block + kHeader, bytes.data(), bytes.size());
  return true;
}

bool Set(uint8_t* block, const char16_t* name, const char16_t* value) {
  size_t length = name ? platform::wcslen(name) : 0;
  auto parameters = Read(block, kBlock);
  if (length == 0 || length > kLongestName || !parameters) return false;
  std::string stored_name = StoredName(name);
  std::erase_if(*parameters, [&](const Parameter& known) { return known.name == stored_name; });
  if (value && *value) parameters->push_back({stored_name, platform::Utf8(value)});
  return Write(*parameters, block);
}

// Returns the driver's id. That of an entry from a file may lack the terminator.
std::u16string_view DriverOf(const _CatEntryS& entry) {
  return {entry.driver_id, platform::wcsnlen(entry.driver_id, std::size(entry.driver_id) - 1)};
}

ResultCode SetDriver(_CatEntryS& entry, std::u16string_view driver_id) {
  if (platform::EqualNoCase(DriverOf(entry), driver_id)) return kSuccess;
  for (const _DbmsKindS& kind : kDbmsKinds) {
    if (!platform::EqualNoCase(kind.driver_id, driver_id)) continue;
    platform::CopyWhole(entry.driver_id, std::size(entry.driver_id), kind.driver_id);
    platform::CopyWhole(entry.dbms_name, std::size(entry.dbms_name), kind.name);
    return kSuccess;
  }
  return kBadParameter;
}

}  // namespace

ResultCode DbParBuildF(uint8_t* block, uint32_t kind_index, const char16_t* const* names,
                       const char16_t* const* values, uint32_t count, int32_t* failed) {
  *failed = -1;
  if (kind_index >= std::size(kDbmsKinds)) return kBadParameter;
  Write({}, block);
  for (uint32_t i = 0; i < count; ++i) {
    if (Set(block, names[i], values[i])) continue;
    *failed = static_cast<int32_t>(i);
    return kBadParameter;
  }
  return kSuccess;
}

ResultCode DbParGetF(const _CatEntryS* entry, const char16_t* name, char16_t* buffer, uint32_t size) {
  if (!entry || !name || size == 0) return kBadParameter;
  buffer[0] = 0;
  std::u16string value;
  if (platform::EqualNoCase(name, kDriverId)) {
    value = DriverOf(*entry);
  } else {
    auto parameters = Read(entry->parameters, kBlock).value_or(Parameters());
    auto found =
        std::find_if(parameters.begin(), parameters.end(),
                     [stored = StoredName(name)](const Parameter& known) { return known.name == stored; });
    if (found == parameters.end()) return kNotFound;
    value = platform::Utf16(found->value);
  }
  if (value.size() >= size) return kBadParameter;
  platform::CopyWhole(buffer, size, value);
  return kSuccess;
}

ResultCode DbParSetF(_CatEntryS* entry, const char16_t* name, const char16_t* value) {
  if (!entry || !name) return kBadParameter;
  if (platform::EqualNoCase(name, kDriverId)) return SetDriver(*entry, value ? value : u"");
  return Set(entry->parameters, name, value) ? kSuccess : kBadParameter;
}

ResultCode DbParCnvOldF(const char16_t*, const uint8_t* old_block, uint8_t* block, uint32_t) {
  auto parameters = Read(old_block, kOldBlock);
  return parameters && Write(*parameters, block) ? kSuccess : kBadRecord;
}
