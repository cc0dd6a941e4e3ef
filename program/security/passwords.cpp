// Passwords (zqkrnl/prot.h). A peer is given a digest over the password itself, so the stored form must be
// reversible:
//
//   marker | count n | n enciphered bytes | end byte | 0          the first 40 bytes are stored
//
// The cipher keeps the length and is no key stream: ten Feistel rounds over the two halves of the 2n
// half-bytes, with HMAC-SHA-256 of {round, n, other half} under the installation's key.
#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include <algorithm>

#include "fields/loading/repository_query.h"
#include "foundation/ciphers/secrets.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/strcrypt.h"

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PROTMAIN, number); }

constexpr uint32_t kMostPassword = kStoredPasswordSize - 2;
constexpr uint8_t kMarker = 0xA5, kEndByte = 0x5A, kFitsNothing = 0xFF;
constexpr uint8_t kRounds = 10;

using Form = SecretBytes<kMostPassword + 4>;
struct PasswordText {
  char16_t text[kMostPassword + 2];  // one character more tells that it is too long
};
using Password = Wiped<PasswordText>;

// Enciphers or deciphers bytes in place. Returns false without the key, and tells the user.
bool RunCipher(uint8_t* bytes, uint8_t count, bool encipher) {
  if (count == 0) return true;
  SecretBytes<32> key, mask;
  if (!ReadSecretOrTell(Secret::kPasswordKey, key.bytes)) return false;

  SecretBytes<2 * kMostPassword> digits;
  SecretBytes<2 + kMostPassword> input;
  auto digit = [](const uint8_t* of, size_t i) {
    return static_cast<uint8_t>(i % 2 ? of[i / 2] & 15 : of[i / 2] >> 4);
  };
  for (size_t i = 0; i < 2u * count; ++i) digits.bytes[i] = digit(bytes, i);
  for (uint8_t step = 0; step < kRounds; ++step) {
    const uint8_t round = encipher ? step : kRounds - 1 - step;
    uint8_t* changed = digits.bytes + (round % 2 ? count : 0);
    input.bytes[0] = round;
    input.bytes[1] = count;
    std::copy_n(digits.bytes + (round % 2 ? 0 : count), count, input.bytes + 2);
    if (!HMAC(EVP_sha256(), key.bytes, sizeof key.bytes, input.bytes, 2u + count, mask.bytes, nullptr))
      return false;
    for (size_t i = 0; i < count; ++i) changed[i] ^= digit(mask.bytes, i);
  }
  for (size_t i = 0; i < count; ++i)
    bytes[i] = static_cast<uint8_t>(digits.bytes[2 * i] << 4 | digits.bytes[2 * i + 1]);
  return true;
}

// Puts the password into its stored form. Returns false for what can be no password, and without the key.
bool Scramble(std::u16string_view password, Form& form) {
  if (password.size() > kMostPassword || std::ranges::any_of(password, [](char16_t c) { return c > 0xFF; }))
    return false;
  const auto count = static_cast<uint8_t>(password.size());
  form.bytes[0] = kMarker;
  form.bytes[1] = count;
  *std::ranges::copy(password, form.bytes + 2).out = kEndByte;
  return RunCipher(form.bytes + 2, count, true);
}

bool ScrambleUpperCase(const char16_t* typed, Form& form) {
  Password password;
  CopyCut(password.text, TextOrEmpty(typed));
  platform::_wcsupr(password.text, std::size(password.text));
  return Scramble(password.text, form);
}

bool Unscramble(const uint8_t* form, Password& password) {
  if (form[0] != kMarker || form[1] > kMostPassword) return false;
  SecretBytes<kMostPassword> plain;
  std::copy_n(form + 2, form[1], plain.bytes);
  if (!RunCipher(plain.bytes, form[1], false)) return false;
  std::copy_n(plain.bytes, form[1], password.text);
  return true;
}

// Returns kSuccess and kNotFound as they are. Any other result is shown, and becomes kAlreadyShown.
ResultCode Reported(_FVSqlS* cursor, ResultCode result, uint32_t place) {
  if (result == kSuccess || result == kNotFound) return result;
  if (cursor) DbReportV(cursor, result, static_cast<int32_t>(place));
  return kAlreadyShown;
}

// Digests the pattern with the password in place of its inserts. The whole text is never put together, so it
// lies nowhere in memory.
bool DigestPattern(std::u16string_view pattern, std::u16string_view password, _MD5CtxS& context) {
  for (size_t i = 0; i < pattern.size(); ++i) {
    std::u16string_view piece = pattern.substr(i, 1);
    if (piece == u"%") {
      const std::u16string_view insert = pattern.substr(++i, 2);
      const bool goes_on =
          insert.size() == 2 && (insert[1] == u'!' || (insert[1] >= u'0' && insert[1] <= u'9'));
      if (insert.starts_with(u'1') && !goes_on) {
        piece = password;
      } else if (!insert.starts_with(u'%')) {
        return false;
      }
    }
    StrMD5UpdateV(&context, reinterpret_cast<const uint8_t*>(piece.data()),
                  static_cast<uint32_t>(piece.size() * sizeof(char16_t)));
  }
  return true;
}

}  // namespace

uint32_t ProtScramblePwdV(const void*, const char16_t* password, uint8_t* output) {
  const std::u16string_view text = TextOrEmpty(password);
  if (!output) return ReportMissing(Here(30), 0u);
  Form form;
  if (Scramble(text, form)) {
    std::copy_n(form.bytes, text.size() + 4, output);
  } else {
    std::fill_n(std::fill_n(output, 2, kFitsNothing), text.size() + 2, 0);
  }
  return static_cast<uint32_t>(text.size());
}

void ProtUnScramblePwdV(const void*, const uint8_t* form, char16_t* output) {
  if (!output) return ReportMissing(Here(31));
  Password password;
  if (form) Unscramble(form, password);
  CopyCut(output, kMostPassword + 1, password.text);
}

ResultCode ProtReadStoredPwdF(_DbConnectS* connection, const char16_t* user, uint8_t* form) {
  if (!user || !form) return kBadParameter;
  uint32_t length = 0;
  RepositoryQuery query(Here(32));
  ResultCode result =
      query.DbCursor::Open(connection, u"SELECT PASSWORD FROM PROTUSR WHERE USRID = :USER_ID ");
  if (!result) result = query.Bind(u":USER_ID", user);
  if (!result) result = DbDefineF(query, 1, form, kStoredPasswordSize, &length, kFldRaw, nullptr);
  if (!result) result = DbExecF(query);
  if (!result) result = DbFetchF(query);
  if (result != kSuccess || length == 0) std::fill_n(form, kStoredPasswordSize, 0);
  return Reported(query, result, Here(33));
}

ResultCode ProtExIsPwdValidF(_DbConnectS* connection, const char16_t* user, const char16_t* password) {
  Form stored, typed;
  if (ResultCode result = ProtReadStoredPwdF(connection, user, stored.bytes)) return result;
  if (stored.bytes[0] == 0) return TextOrEmpty(password).empty() ? kSuccess : kBadParameter;
  const bool fits = ScrambleUpperCase(password, typed) &&
                    CRYPTO_memcmp(stored.bytes + 1, typed.bytes + 1, 1u + typed.bytes[1]) == 0;
  return fits ? kSuccess : kBadParameter;
}

ResultCode ProtIsPwdValidF(const char16_t* user, const char16_t* password) {
  return ProtExIsPwdValidF(nullptr, user, password);
}

ResultCode ProtUpdPwdInVltF(const char16_t* user, const char16_t* password) {
  Form form;
  if (!user || !ScrambleUpperCase(password, form)) return kBadParameter;
  RepositoryQuery query(Here(34));
  ResultCode result = query.Open(u"UPDATE PROTUSR SET PASSWORD = :PWD WHERE USRID = :USER_ID ");
  if (!result) result = query.Bind(u":USER_ID", user);
  if (!result) result = DbBindF(query, u":PWD", kFldRaw, form.bytes, kStoredPasswordSize);
  if (!result) result = DbExecF(query);
  if (!result && DbRowsU(query) == 0) result = kNotFound;
  return Reported(query, result, Here(35));
}

ResultCode ProtHashPwdWithMD5F(const char16_t* user, const char16_t* pattern, char16_t* digest) {
  if (!pattern || !digest) return kBadParameter;
  *digest = 0;
  Form stored;
  if (ResultCode result = ProtReadStoredPwdF(nullptr, user, stored.bytes)) return result;
  Password password;
  if (stored.bytes[0] != 0 && !Unscramble(stored.bytes, password)) return kBadParameter;

  Wiped<_MD5CtxS> context;
  StrMD5InitV(&context);
  if (!DigestPattern(pattern, password.text, context)) return kBadParameter;
  uint8_t bytes[16];
  StrMD5FinalV(bytes, &context);
  for (uint8_t byte : bytes) {
    *digest++ = u"0123456789abcdef"[byte >> 4];
    *digest++ = u"0123456789abcdef"[byte & 15];
  }
  *digest = 0;
  return kSuccess;
}
