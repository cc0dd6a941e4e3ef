// Secrets of the installation: environment variables, or keys in the section SECRETS of the settings file.
// None of them stands in the code. Every layer reads them here and nowhere else; they never go to a trace or
// a message.
#pragma once

#include <cstring>

#include "zqkrnl/base.h"

enum class Secret {
  kCatalogKey,       // 32 bytes
  kScramblerTable,   // 8 bytes
  kCrashReportWord,  // 16 bytes: 8 characters
  kPasswordKey,      // 32 bytes
};

// Returns false when the secret is missing or malformed. A data instance keeps what it has read until it
// ends.
bool ReadSecret(Secret secret, uint8_t* value);
// Tells the user which setting is missing, and where it belongs.
void ShowMissingSecret(Secret secret);
// Reads a secret, and shows the user when it is missing, at most once in the life of a data instance.
bool ReadSecretOrTell(Secret secret, uint8_t* value);

// A buffer for a secret, which is wiped at its end.
template <size_t Size>
struct SecretBytes {
  uint8_t bytes[Size] = {};
  ~SecretBytes() { explicit_bzero(bytes, Size); }
  SecretBytes() = default;
  SecretBytes(const SecretBytes&) = delete;
};

// A record that may hold a password: it is zero at first, and wiped at its end.
template <class Record>
struct Wiped : Record {
  Wiped() : Record{} {}
  explicit Wiped(const Record& record) : Record(record) {}
  ~Wiped() { explicit_bzero(static_cast<Record*>(this), sizeof(Record)); }
  Wiped(const Wiped&) = delete;
};
