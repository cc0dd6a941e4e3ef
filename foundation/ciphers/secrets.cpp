#include "foundation/ciphers/secrets.h"

#include <algorithm>
#include <array>
#include <string>

#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "platform/process.h"
#include "platform/text.h"
#include "resources/messages.h"
#include "zqkrnl/env.h"
#include "zqkrnl/strcode.h"

namespace {

struct Source {
  const char16_t* setting;
  const char16_t* variable;
  size_t size;                    // bytes, each written as two hexadecimal digits
  bool one_byte_for_all = false;  // a setting of one byte stands for `size` equal ones
  bool is_text = false;           // the setting is a text, and its characters are the bytes
};
constexpr Source kSources[] = {
    {.setting = u"CatalogKey", .variable = u"ZQ_CATALOG_KEY", .size = 32},
    {.setting = u"ScramblerTable", .variable = u"ZQ_SCRAMBLER_TABLE", .size = 8, .one_byte_for_all = true},
    {.setting = u"CrashReportWord", .variable = u"ZQ_CRASH_REPORT_WORD", .size = 16, .is_text = true},
    {.setting = u"PasswordKey", .variable = u"ZQ_PASSWORD_KEY", .size = 32},
};
constexpr size_t kMostBytes = 32;

constexpr const Source& SourceOf(Secret secret) { return kSources[static_cast<size_t>(secret)]; }

// What a data instance knows of a secret: its value once it was read, or that the user was told of its lack.
// This is kept since a catalog unscrambles thousands of records in a row.
struct KnownSecret {
  SecretBytes<kMostBytes> value;
  bool is_known = false;
  bool is_told_missing = false;
};
struct KnownSecrets {
  std::array<KnownSecret, std::size(kSources)> secrets;
};
InstanceTable<KnownSecrets> known_secrets;

// Returns what the current data instance knows of a secret; null without an instance.
KnownSecret* Known(Secret secret) {
  uint32_t instance = MisGetCurDataInstIdU();
  if (instance == kNoInstance) return nullptr;
  if (!known_secrets.Current() && known_secrets.Make(instance) != kSuccess) return nullptr;
  return &known_secrets.Current()->secrets[static_cast<size_t>(secret)];
}

bool Parse(const Source& source, const char16_t* text, uint8_t* value) {
  if (source.is_text) {
    if (platform::wcslen(text) * sizeof(char16_t) != source.size) return false;
    std::memcpy(value, text, source.size);
    return true;
  }
  auto size = static_cast<uint32_t>(source.size);
  if (StrCnvHexCompressedF(text, &value, &size) != 0) return false;
  // Blanks between the digits are refused: a text that is too long could have been cut at one.
  if (platform::wcslen(text) != 2 * size) return false;
  if (size == 1 && source.one_byte_for_all) {
    std::fill_n(value, source.size, value[0]);
    return true;
  }
  return size == source.size;
}

bool ReadFromSource(const Source& source, uint8_t* value) {
  std::u16string variable;
  if (platform::GetEnvironmentText(source.variable, variable) && !variable.empty()) {
    bool is_good = Parse(source, variable.c_str(), value);
    explicit_bzero(variable.data(), variable.size() * sizeof(char16_t));
    return is_good;
  }
  constexpr uint32_t kMostDigits = 2 * kMostBytes + 2;  // a text that is too long must not pass by being cut
  char16_t setting[kMostDigits + 1];
  IniReadPrivateProfileStrI(u"SECRETS", source.setting, u"", setting, kMostDigits);
  bool is_good = Parse(source, setting, value);
  explicit_bzero(setting, sizeof setting);
  return is_good;
}

}  // namespace

bool ReadSecret(Secret secret, uint8_t* value) {
  const Source& source = SourceOf(secret);
  KnownSecret* known = Known(secret);
  if (known && known->is_known) {
    std::copy_n(known->value.bytes, source.size, value);
    return true;
  }
  if (!ReadFromSource(source, value)) return false;
  if (known) {
    std::copy_n(value, source.size, known->value.bytes);
    known->is_known = true;
  }
  return true;
}

void ShowMissingSecret(Secret secret) {
  const Source& source = SourceOf(secret);
  char16_t settings_file[kPathSize];
  EnvGetQrvlIniFullPathNameF(settings_file);
  ShowMessage(kMessageNoSecret, {source.setting, settings_file, source.variable});
}

bool ReadSecretOrTell(Secret secret, uint8_t* value) {
  if (ReadSecret(secret, value)) return true;
  KnownSecret* known = Known(secret);
  if (known && known->is_told_missing) return false;
  if (known) known->is_told_missing = true;
  ShowMissingSecret(secret);
  return false;
}
