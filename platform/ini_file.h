// Settings files: "[section]" lines, "key=value" lines, comments that begin with ";".
//
// Sections and keys are found without regard to case; the first of equal names wins. A change made by another
// program is seen at the next read.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base.h"

namespace platform {

// Copies a value, always terminated, and returns the number of its characters, at most size - 1. A missing
// file, section or key gives the default without its trailing blanks; a key without a value gives an empty
// text. Blanks around the value and one pair of quotes around it are dropped.
uint32_t GetPrivateProfileStringW(const char16_t* section, const char16_t* key, const char16_t* default_text,
                                  char16_t* buffer, uint32_t size, const char16_t* file);

// One section as it is at one moment, for those who read many keys.
class ProfileSection {
 public:
  ProfileSection(const char16_t* file, std::u16string_view section);
  // Returns the value as GetPrivateProfileStringW does, valid as long as this object, or nothing for a
  // missing file, section or key.
  std::optional<std::u16string_view> Find(std::u16string_view key) const;

 private:
  std::shared_ptr<const void> file_;  // holds the texts
  std::vector<std::pair<std::u16string_view, std::u16string_view>> values_;
};

// Sets a value, and makes file, section and key when they are missing; every other line stays as it is. The
// file is replaced in one step: another program sees the old or the new one, and two writers lose nothing.
bool WritePrivateProfileStringW(const char16_t* section, const char16_t* key, const char16_t* value,
                                const char16_t* file);

// These read settings of the platform itself, in files named by the host's path. What is missing is empty.
#pragma GCC visibility push(hidden)
std::vector<std::u16string> ListProfileSections(const std::string& host_path);  // in the order of the file
std::u16string ReadProfile(const std::string& host_path, std::u16string_view section,
                           std::u16string_view key);
#pragma GCC visibility pop

}  // namespace platform
