// A fixture for tests of the kernel's file formats, with a data instance, a drive D: of its own, and the
// boxes that were shown.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <optional>
#include <random>
#include <string>

#include "foundation/errors/places.h"
#include "platform/failure_plan.h"
#include "tests/platform/drive.h"
#include "tests/support/data_instance.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/file.h"
#include "zqkrnl/mem.h"

inline constexpr uint32_t kCallersPlace = Place(Module::MODDEF, 77);

class FileFormatTest : public platform::DriveTest {
 protected:
  void SetUp() override {
    DriveTest::SetUp();
    StartInstance();
  }
  void TearDown() override {
    EndInstance();
    DriveTest::TearDown();
  }
  void StartInstance() {
    instance_.emplace();
    boxes_.emplace();
    blocks_at_start_ = MemGetHeapInfoP()->blocks;
  }
  void EndInstance() {
    platform::ClearFailurePlan();
    EXPECT_THAT(Shown(), testing::IsEmpty());
    if (!may_keep_blocks_) {
      EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks_at_start_);
    }
    boxes_.reset();
    instance_.reset();
  }
  void GoOnInAnotherInstance() {
    EndInstance();
    StartInstance();
  }
  ShownBoxes& Boxes() { return *boxes_; }
  std::vector<std::string> Shown() { return boxes_->TakeTexts(); }

  // Lets the disk be full for one write, after `pass` writes that succeed.
  static void FailOneWrite(uint32_t pass = 0) {
    platform::PlanFailure({.operation = platform::Operation::kWrite, .pass = pass, .fail = 1, .error = 112});
  }

  bool may_keep_blocks_ = false;

 private:
  std::optional<DataInstance> instance_;
  std::optional<ShownBoxes> boxes_;
  uint32_t blocks_at_start_ = 0;
};

inline std::string Noise(size_t size, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// Returns words, runs and stray bytes, which hold repetitions of every length and distance.
inline std::string Prose(size_t size, uint32_t seed = 1) {
  const char* const words[] = {"order ", "customer ", "the ", "of ", "invoice line ", "\r\n", "Total: ", "e"};
  std::mt19937 random(seed);
  std::string bytes;
  while (bytes.size() < size) {
    const uint32_t choice = random() % 100;
    if (choice == 0) bytes.append(random() % 700, static_cast<char>(random()));
    if (choice == 1 && !bytes.empty()) bytes += bytes.substr(random() % bytes.size(), random() % 600);
    bytes += choice < 10 ? std::string(1, static_cast<char>(random())) : words[random() % std::size(words)];
  }
  return bytes.substr(0, size);
}

// A run of one letter, and what any sensible encoder makes of it: a literal, a copy of 19 bytes from one byte
// back, and the end.
inline const std::string kRun(20, 'e'), kImplodedRun("\x01\x06\x76\xB4\x81\x80\x7F", 7);

template <class Value>
std::string BytesOf(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
inline std::string Utf16Bytes(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

// Calls `use` with damaged copies: for each byte, three with another value in its place, one that ends before
// it, and one with a byte added there.
inline void ForEachDamage(const std::string& sound, const std::function<void(const std::string&)>& use) {
  for (size_t at = 0; at < sound.size(); ++at) {
    for (int mask : {0x01, 0x80, 0xFF}) {
      std::string changed = sound;
      changed[at] = static_cast<char>(changed[at] ^ mask);
      use(changed);
    }
    use(sound.substr(0, at));
    use(std::string(sound).insert(at, 1, '\xFF'));
  }
}
