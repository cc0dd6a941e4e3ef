#include "zqkrnl/strcrypt.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "foundation/ciphers/aes.h"
#include "tests/support/instance.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"

namespace {

using Bytes = std::basic_string<uint8_t>;

std::string Hex(const uint8_t* bytes, size_t count) {
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    text += "0123456789abcdef"[bytes[i] / 16];
    text += "0123456789abcdef"[bytes[i] % 16];
  }
  return text;
}

// Returns the digest of a text that is given in two pieces.
std::string Md5(const std::string& text, size_t cut) {
  auto bytes = reinterpret_cast<const uint8_t*>(text.data());
  _MD5CtxS context;
  StrMD5InitV(&context);
  StrMD5UpdateV(&context, bytes, static_cast<uint32_t>(cut));
  StrMD5UpdateV(&context, bytes + cut, static_cast<uint32_t>(text.size() - cut));
  uint8_t digest[16];
  StrMD5FinalV(digest, &context);
  _MD5CtxS cleared = {};
  EXPECT_EQ(std::memcmp(&context, &cleared, sizeof context), 0);
  return Hex(digest, 16);
}

TEST(Md5, GivesTheKnownDigestsHoweverTheTextIsCut) {
  const std::pair<std::string, const char*> cases[] = {
      {"", "d41d8cd98f00b204e9800998ecf8427e"},
      {"a", "0cc175b9c0f1b6a831c399e269772661"},
      {"abc", "900150983cd24fb0d6963f7d28e17f72"},
      {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
      {"abcdefghijklmnopqrstuvwxyz", "c3fcd3d76192e4007dfb496cca67e13b"},
      {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
      {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
       "57edf4a22be3c955ac49da2e2107b67a"},
      {std::string(56, 'x'), "668a72d5ba17f08e62dabcafad6db14b"},
      {std::string(64, 'x'), "c1bb4f81d892b2d57947682aeb252456"},
  };
  for (const auto& [text, digest] : cases) {
    for (size_t cut = 0; cut <= text.size(); ++cut) EXPECT_EQ(Md5(text, cut), digest) << text;
  }
}

TEST(Aes, GivesTheStandardsExamples) {
  uint8_t key[32];
  for (uint8_t i = 0; i < 32; ++i) key[i] = i;
  const std::pair<uint32_t, const char*> cases[] = {
      {kAes128, "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {kAes192, "dda97ca4864cdfe06eaf70a0ec0d7191"},
      {kAes256, "8ea2b7ca516745bfeafc49904b496089"},
      {7, "8ea2b7ca516745bfeafc49904b496089"},
  };
  for (const auto& [key_size, expected] : cases) {
    uint8_t block[16];
    for (uint8_t i = 0; i < 16; ++i) block[i] = i * 0x11;
    EXPECT_EQ(EncryptAes(block, 16, key, key_size), kSuccess);
    EXPECT_EQ(Hex(block, 16), expected);
    EXPECT_EQ(DecryptAes(block, 16, key, key_size), kSuccess);
    EXPECT_EQ(Hex(block, 16), "00112233445566778899aabbccddeeff");
  }
}

constexpr const char16_t* kKey = u"00112233445566778899AABBCCDDEEFF00112233445566778899aabbccddeeff";

class Scramblers : public WithInstance {
 protected:
  Scramblers() {
    unsetenv("ZQ_CATALOG_KEY");
    unsetenv("ZQ_SCRAMBLER_TABLE");
  }

  static void Set(const char16_t* setting, const char16_t* value) { UseSetting(u"SECRETS", setting, value); }
  static Bytes Scramble(Bytes bytes, uint32_t mode, uint32_t direction, ResultCode expected = kSuccess) {
    EXPECT_EQ(StrExtScrambleF(bytes.data(), static_cast<uint32_t>(bytes.size()), mode, direction), expected);
    return bytes;
  }

  const Bytes plain_ = Bytes(16, 'a') + Bytes(16, 'a');
  ShownBoxes boxes_;
};

TEST_F(Scramblers, TheTableChainsTheBytes) {
  Set(u"ScramblerTable", u"0102030405060708");
  EXPECT_EQ(Scramble({0, 0, 0, 0xF0, 0, 0, 0, 0, 0}, 0, 1),
            (Bytes{1, 3, 0, 0xF4, 0xF1, 0xF7, 0xF0, 0xF8, 0xF9}));
  Bytes scrambled = Scramble(plain_, 0, 1);
  EXPECT_EQ(Scramble(scrambled, 0, 0), plain_);

  scrambled[9] ^= 0x55;
  Bytes damaged = Scramble(scrambled, 0, 0);
  for (size_t i = 0; i < plain_.size(); ++i) EXPECT_EQ(damaged[i] != plain_[i], i == 9 || i == 10) << i;

  Bytes same = plain_;
  StrScrambleV(same.data(), static_cast<uint32_t>(same.size()), 1);
  EXPECT_EQ(same, Scramble(plain_, 0, 1));
}

TEST_F(Scramblers, OneByteStandsForTheWholeTable) {
  Set(u"ScramblerTable", u"5A");
  EXPECT_EQ(Scramble({1, 2, 3}, 0, 1), (Bytes{0x5B, 0x03, 0x5A}));
}

TEST_F(Scramblers, TheCatalogKeyEnciphersEachBlockOnItsOwn) {
  Set(u"CatalogKey", kKey);
  Bytes scrambled = Scramble(plain_, 1, 1);
  EXPECT_NE(scrambled, plain_);
  EXPECT_EQ(scrambled.substr(0, 16), scrambled.substr(16));
  EXPECT_EQ(Scramble(scrambled, 1, 0), plain_);
  EXPECT_EQ(Scramble(plain_.substr(0, 20), 1, 1, kBadParameter), plain_.substr(0, 20));
}

TEST_F(Scramblers, TheEnvironmentWinsOverTheSettings) {
  Set(u"ScramblerTable", u"01");
  setenv("ZQ_SCRAMBLER_TABLE", "02", 1);
  EXPECT_EQ(Scramble({0}, 0, 1), Bytes{2});
}

TEST_F(Scramblers, WithoutSecretsNothingIsScrambledAndTheUserIsToldOnce) {
  for (int record = 0; record < 3; ++record) {
    EXPECT_EQ(Scramble(plain_, 1, 1, kBadParameter), plain_);
    EXPECT_EQ(Scramble(plain_, 1, 0, kBadParameter), plain_);
  }
  std::vector<std::string> texts = boxes_.TakeTexts();
  ASSERT_EQ(texts.size(), 1u);
  EXPECT_NE(texts[0].find("'CatalogKey'"), std::string::npos) << texts[0];
  EXPECT_NE(texts[0].find("ZQ_CATALOG_KEY"), std::string::npos) << texts[0];

  EXPECT_EQ(Scramble(plain_, 0, 1, kBadParameter), plain_);
  Bytes bytes = plain_;
  StrScrambleV(bytes.data(), 32, 0);
  EXPECT_EQ(bytes, plain_);
  StrScrambleV(bytes.data(), 32, 1);
  EXPECT_EQ(bytes, Bytes(32, 0)) << "plain text must not be stored";
  EXPECT_EQ(boxes_.Take().size(), 1u);
}

TEST_F(Scramblers, MalformedSecretsAreNone) {
  const std::u16string key = kKey;
  for (const std::u16string& bad : {key + u"00", key + u"  00", key.substr(2), key.substr(1),
                                    u"G" + key.substr(1), std::u16string(u"00")}) {
    Set(u"CatalogKey", bad.c_str());
    Scramble(plain_, 1, 1, kBadParameter);
  }
  for (const char16_t* bad : {u"0102", u"010203040506070809", u"xy"}) {
    Set(u"ScramblerTable", bad);
    Scramble(plain_, 0, 1, kBadParameter);
  }
  Set(u"CatalogKey", kKey);
  Scramble(plain_, 1, 1);  // works as soon as the key is right again
}

}  // namespace
