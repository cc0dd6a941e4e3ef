/*
 * Checks the undo buffer, a ring of byte records of which the newest are kept and one is current.
 * Model does the same with a vector of strings, and a long random test compares both after each
 * step. Further tests pin down the space figures, the limits on sizes and offsets, the byte layout
 * of backups and the answers to damaged backups, broken links and bad handles. The layout seen
 * there is 24 header bytes, the ring and 4 more bytes, and a record takes 8 bytes besides its
 * data: its length and the offset of the next newer record.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "tests/support/instance.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/ub.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

struct Stats {
  uint32_t ring_size, usable_size, count, undo_bytes, redo_bytes, wrapped;
  bool operator==(const Stats&) const = default;
};
Stats StatsOf(UndoBuffer* buffer) {
  Stats stats{};
  EXPECT_EQ(UbGetStatsF(buffer, &stats.ring_size, &stats.usable_size, &stats.count, &stats.undo_bytes,
                        &stats.redo_bytes, &stats.wrapped),
            kSuccess);
  return stats;
}

ResultCode Add(UndoBuffer* buffer, const std::string& data) {
  return UbAddNewTransF(buffer, static_cast<uint32_t>(data.size()), data.data());
}
ResultCode Append(UndoBuffer* buffer, const std::string& data) {
  return UbAppendToCurTransF(buffer, static_cast<uint32_t>(data.size()), data.data());
}
std::string Current(UndoBuffer* buffer) {
  uint32_t size = 0;
  EXPECT_EQ(UbGetCurTransDataSizeF(buffer, &size), kSuccess);
  // The filler would show up in comparisons if the read left bytes untouched.
  std::string data(size, '?');
  EXPECT_EQ(UbReadCurTransDataF(buffer, 0, size, data.data()), kSuccess);
  return data;
}
// Returns all records, the oldest first. The current index stays as it is.
std::vector<std::string> Records(UndoBuffer* buffer) {
  uint32_t current = UbGetCurTransNdxU(buffer);
  std::vector<std::string> records;
  // Indexes count from 1; 0 stands before the oldest record, where no record is current.
  for (uint32_t i = 1; i <= UbGetNbOfTransU(buffer); ++i) {
    EXPECT_EQ(UbSetCurTransNdxF(buffer, i), kSuccess);
    records.push_back(Current(buffer));
  }
  EXPECT_EQ(UbSetCurTransNdxF(buffer, current), kSuccess);
  return records;
}

std::vector<uint8_t> Backup(UndoBuffer* buffer) {
  uint32_t size = 0;
  EXPECT_EQ(UbGetBackupSizeF(buffer, &size), kSuccess);
  std::vector<uint8_t> bytes(size);
  EXPECT_EQ(UbBackupBufF(buffer, size, bytes.data()), kSuccess);
  return bytes;
}
// Takes the pointer by reference because the restore creates the buffer and stores it there. Even
// after kBadHandle the tests pass the pointer to MemFreeF.
ResultCode Restore(UndoBuffer*& buffer, const std::vector<uint8_t>& bytes) {
  return UbRestoreBufF(&buffer, static_cast<uint32_t>(bytes.size()), bytes.data());
}
// Copies bytes instead of storing through a pointer, since offsets such as 24 + 17 aren't aligned
// for a uint32_t.
void Put(std::vector<uint8_t>& bytes, uint32_t at, uint32_t value) {
  std::memcpy(bytes.data() + at, &value, sizeof value);
}

class UndoBuffers : public WithInstance {
 protected:
  // RefuseBadHandles has already freed the buffer, which set the pointer to null; the call is then
  // merely refused.
  ~UndoBuffers() override { UbFreeBufF(&buffer_); }
  UndoBuffer* buffer_ = UbCreateBufH(64);
};

// Does with a plain list of records what an undo buffer must do.
struct Model {
  uint32_t ring_size;
  std::vector<std::string> records;
  // Records up to this index can be undone and those after it redone, so it stays between 0 and
  // the number of records.
  uint32_t current = 0;

  static uint32_t Space(const std::string& record) { return static_cast<uint32_t>(record.size()) + 8; }
  uint32_t Space(size_t from, size_t to) const {
    uint32_t space = 0;
    for (size_t i = from; i < to; ++i) space += Space(records[i]);
    return space;
  }
  void DropOldest() {
    // Together the records may fill the ring to the last byte. Each one dropped moves the others
    // down an index, so current follows. Callers have just made the newest record current and
    // checked that it fits alone, so the loop ends with current at 1 or more.
    while (Space(0, records.size()) > ring_size) {
      records.erase(records.begin());
      --current;
    }
  }
  ResultCode Add(const std::string& data) {
    // A single record must stay below the ring size: in 64 bytes, 55 of data take 63 and fit, but
    // 56 would take all 64. Checking before resize keeps the records open to redo when the new one
    // is refused.
    if (Space(data) >= ring_size) return kOutOfMemory;
    // A new record replaces everything that could have been redone.
    records.resize(current);
    records.push_back(data);
    ++current;
    DropOldest();
    return kSuccess;
  }
  ResultCode Append(const std::string& data) {
    // The order of the checks decides which code is returned when more than one applies: no
    // current record, then a newer one behind it, then the size.
    if (current == 0) return kNotFound;
    if (current != records.size()) return kBadParameter;
    if (Space(records.back() + data) >= ring_size) return kOutOfMemory;
    records.back() += data;
    DropOldest();
    return kSuccess;
  }
};

TEST_F(UndoBuffers, KeepTheNewestRecordsThroughAnySequenceOfChanges) {
  std::mt19937 random(1);
  // At 8 bytes even an empty record is refused, as its header alone fills the ring; at 9 just an
  // empty one fits. The odd sizes let headers wrap at any byte.
  for (uint32_t ring_size : {8u, 9u, 16u, 17u, 31u, 64u, 65u, 200u, 1000u}) {
    UndoBuffer* buffer = UbCreateBufH(ring_size);
    Model model{ring_size, {}};
    for (int step = 0; step < 6000; ++step) {
      SCOPED_TRACE(testing::Message() << "ring " << ring_size << ", step " << step);
      // Seven times in eight the data takes at most a quarter of the ring, so several records fit;
      // otherwise it may be too long for the ring altogether.
      uint32_t most = random() % 8 ? ring_size / 4 + 1 : ring_size + 2;
      std::string data(random() % most, '\0');
      std::generate(data.begin(), data.end(), [&] { return static_cast<char>(random()); });

      switch (random() % 8) {
        case 0:
        case 1:
        case 2:
          ASSERT_EQ(Add(buffer, data), model.Add(data));
          break;
        case 3:
        case 4:
          ASSERT_EQ(Append(buffer, data), model.Append(data));
          break;
        case 5: {
          // Ranges over 0, the existing records and one index past them, which has to be refused.
          uint32_t index = static_cast<uint32_t>(random() % (model.records.size() + 2));
          bool exists = index <= model.records.size();
          ASSERT_EQ(UbSetCurTransNdxF(buffer, index), exists ? kSuccess : kNotFound);
          if (exists) model.current = index;
          break;
        }
        case 6: {
          if (model.current == 0) break;
          std::string& record = model.records[model.current - 1];
          uint32_t offset = static_cast<uint32_t>(random() % (record.size() + 1));
          bool fits = offset + data.size() <= record.size();
          ASSERT_EQ(UbWriteOverCurTransDataF(buffer, offset, static_cast<uint32_t>(data.size()), data.data()),
                    fits ? kSuccess : kBadParameter);
          if (fits) record.replace(offset, data.size(), data);
          break;
        }
        case 7: {
          if (random() % 10 == 0) {
            ASSERT_EQ(UbResetF(buffer), kSuccess);
            model = {ring_size, {}};
          }
          // The buffer goes through a backup and is freed, and the steps after it work on the
          // restored one. The second backup must match byte for byte, remains of dropped records
          // included.
          std::vector<uint8_t> bytes = Backup(buffer);
          ASSERT_EQ(UbFreeBufF(&buffer), kSuccess);
          ASSERT_EQ(Restore(buffer, bytes), kSuccess);
          ASSERT_EQ(Backup(buffer), bytes);
          break;
        }
      }
      // Comes before Records, which moves the index and puts it back.
      ASSERT_EQ(UbGetCurTransNdxU(buffer), model.current);
      ASSERT_EQ(Records(buffer), model.records);
      Stats stats = StatsOf(buffer);
      ASSERT_EQ(stats.undo_bytes, model.Space(0, model.current));
      ASSERT_EQ(stats.redo_bytes, model.Space(model.current, model.records.size()));
    }
    EXPECT_EQ(UbFreeBufF(&buffer), kSuccess);
  }
}

TEST_F(UndoBuffers, TellHowTheirSpaceIsUsed) {
  EXPECT_EQ(StatsOf(buffer_), (Stats{64, 56, 0, 0, 0, 1}));
  EXPECT_EQ(Add(buffer_, std::string(56, 'a')), kOutOfMemory);
  EXPECT_EQ(Add(buffer_, std::string(55, 'a')), kSuccess);
  EXPECT_EQ(StatsOf(buffer_), (Stats{64, 56, 1, 63, 0, 0}));

  UbResetF(buffer_);
  for (char letter : {'a', 'b', 'c'}) EXPECT_EQ(Add(buffer_, std::string(20, letter)), kSuccess);
  // Each record takes 28 bytes, and three would need 84, so the oldest goes. The third starts at
  // 56 and runs past the end of the ring, which sets wrapped to 1.
  EXPECT_EQ(StatsOf(buffer_), (Stats{64, 56, 2, 56, 0, 1}));
  EXPECT_EQ(UbSetCurTransNdxF(buffer_, 0), kSuccess);
  EXPECT_EQ(StatsOf(buffer_), (Stats{64, 56, 2, 0, 56, 1}));
  EXPECT_EQ(UbGetStatsF(buffer_, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), kSuccess);

  // At index 0 both records are open to redo, so the new one replaces them and takes 3 + 8 = 11
  // bytes.
  EXPECT_EQ(Add(buffer_, "new"), kSuccess);
  EXPECT_EQ(StatsOf(buffer_), (Stats{64, 56, 1, 11, 0, 0}));
}

TEST_F(UndoBuffers, RefuseBytesOutsideTheCurrentRecord) {
  char bytes[32] = {};
  uint32_t size;
  EXPECT_EQ(UbGetCurTransDataSizeF(buffer_, &size), kNotFound);
  EXPECT_EQ(UbReadCurTransDataF(buffer_, 0, 0, bytes), kNotFound);
  Add(buffer_, std::string(20, 'a'));
  Add(buffer_, "b");
  UbSetCurTransNdxF(buffer_, 1);

  struct {
    uint32_t offset, length;
    ResultCode result;
  } cases[] = {{10, 10, kSuccess},     {20, 0, kSuccess},       {10, 11, kBadParameter},
               {21, 0, kBadParameter}, {~0u, 2, kBadParameter}, {2, ~0u, kBadParameter}};
  for (auto [offset, length, result] : cases) {
    EXPECT_EQ(UbReadCurTransDataF(buffer_, offset, length, bytes), result) << offset << "+" << length;
    EXPECT_EQ(UbWriteOverCurTransDataF(buffer_, offset, length, bytes), result) << offset << "+" << length;
  }
  EXPECT_EQ(UbAppendToCurTransF(buffer_, 1, "c"), kBadParameter);  // refused, since another record follows
  UbSetCurTransNdxF(buffer_, 0);
  EXPECT_EQ(UbAppendToCurTransF(buffer_, 1, "c"), kNotFound);
  EXPECT_EQ(UbReadCurTransDataF(buffer_, 0, 1, bytes), kNotFound);
}

TEST_F(UndoBuffers, RefuseSizesThatOnlyFitWhenTheirSumWraps) {
  Add(buffer_, "kept");
  // With 8 header bytes these wrap to 7, 0 and 4, which would seem to fit a ring of 64. The data
  // has far fewer bytes than claimed, so the refusal must come before any copying.
  for (uint32_t length : {~0u, ~0u - 7, ~0u - 3}) {
    EXPECT_EQ(UbAddNewTransF(buffer_, length, "x"), kOutOfMemory);
    EXPECT_EQ(UbAppendToCurTransF(buffer_, length, "x"), kOutOfMemory);
  }
  EXPECT_THAT(Records(buffer_), ElementsAre("kept"));
  // A ring needs at least the 8 bytes of one record header. Adding the 28 bytes around the ring to
  // ~0u - 27 wraps to 0.
  for (uint32_t ring_size : {0u, 7u, ~0u, ~0u - 27}) EXPECT_EQ(UbCreateBufH(ring_size), nullptr);
}

TEST_F(UndoBuffers, HaveOneLayoutInMemoryAndInBackups) {
  UndoBuffer* buffer = UbCreateBufH(24);
  for (const char* data : {"aa", "bb", "cc"}) EXPECT_EQ(Add(buffer, data), kSuccess);
  // The third record starts at 20, wraps inside its header and takes the place of the first.
  EXPECT_THAT(Backup(buffer),
              ElementsAreArray<int>({0x31, 3,   0,   0,   24,  0,   0,   0,   2,   0,   0, 0,
                                     2,    0,   0,   0,   10,  0,   0,   0,   20,  0,   0, 0,  //
                                     255,  255, 255, 255, 'c', 'c', 255, 255, 'a', 'a',        //
                                     2,    0,   0,   0,   20,  0,   0,   0,   'b', 'b',        //
                                     2,    0,   0,   0,                                        //
                                     0,    0,   0,   0}));
  // A backup takes 24 + 24 + 4 = 52 bytes. A null destination is accepted when the size is enough.
  EXPECT_EQ(UbBackupBufF(buffer, 51, nullptr), kBadParameter);
  EXPECT_EQ(UbBackupBufF(buffer, 52, nullptr), kSuccess);
  EXPECT_EQ(UbFreeBufF(&buffer), kSuccess);
}

TEST_F(UndoBuffers, RefuseUnsoundBackups) {
  Add(buffer_, "first");   // 13 bytes from 0
  Add(buffer_, "second");  // 14 bytes from 13
  // The ring starts at byte 24 of the backup. Each case below overwrites one 32-bit value: fields
  // of the header up to byte 20, then a record's length or, 4 bytes later, its link.
  std::vector<uint8_t> sound = Backup(buffer_);
  struct {
    const char* what;
    uint32_t at, value;
  } cases[] = {{"magic", 0, 818},
               {"ring size", 4, 65},
               {"fewer records", 8, 1},
               {"more records", 8, 3},
               {"no records", 8, 0},
               {"index above the count", 12, 3},
               {"first offset", 16, 64},
               {"no first offset", 16, ~0u},
               {"last offset", 20, 0},
               {"data longer than the ring", 24, 57},
               {"huge data", 24, ~0u},
               {"link into the data", 28, 12},
               {"link to itself", 28, 0},
               {"link behind the newest", 24 + 17, 27},
               {"records longer than the ring together", 24 + 13, 44}};
  for (auto [what, at, value] : cases) {
    std::vector<uint8_t> bytes = sound;
    Put(bytes, at, value);
    UndoBuffer* restored = nullptr;
    EXPECT_EQ(Restore(restored, bytes), kBadHandle) << what;
    EXPECT_EQ(UbResetF(restored), kBadHandle) << what;
    EXPECT_EQ(MemFreeF(restored), kSuccess) << what;
  }
  // The smallest ring has 8 bytes, so a backup needs at least 36. Shorter input is refused before
  // a buffer is made, hence the null pointer.
  for (uint32_t size : {0u, 28u, 29u, 35u}) {
    UndoBuffer* restored = nullptr;
    EXPECT_EQ(UbRestoreBufF(&restored, size, sound.data()), kBadParameter) << size;
    EXPECT_EQ(restored, nullptr);
  }
}

// Most bytes of a damaged backup still fit, so that many get past the first checks. With --gtest_shuffle and
// --gtest_repeat every round has other bytes.
TEST_F(UndoBuffers, WorkOnWhateverBytesTheyAccept) {
  std::mt19937 random(static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed()));
  int accepted = 0;
  for (int round = 0; round < 100000; ++round) {
    UbResetF(buffer_);
    for (uint32_t i = random() % 12; i > 0; --i) Add(buffer_, std::string(random() % 20, 'x'));
    std::vector<uint8_t> bytes = Backup(buffer_);
    for (uint32_t i = random() % 4; i > 0; --i) {
      // Half of the values stay below 64, which makes them plausible offsets and lengths in a ring
      // of 64 bytes.
      uint8_t value = static_cast<uint8_t>(random() % 2 ? random() : random() % 64);
      bytes[random() % bytes.size()] = value;
    }
    UndoBuffer* restored = nullptr;
    if (Restore(restored, bytes) != kSuccess) {
      MemFreeF(restored);
      continue;
    }
    ++accepted;
    std::vector<std::string> records = Records(restored);
    Stats stats = StatsOf(restored);
    ASSERT_LE(stats.undo_bytes + stats.redo_bytes, stats.ring_size);
    std::string data(random() % 50, 'y');
    // At most 49 bytes and the header make 57, so the record must fit, whatever the restored ones
    // hold.
    ASSERT_EQ(Add(restored, data), kSuccess);
    ASSERT_EQ(Current(restored), data);
    ASSERT_EQ(UbFreeBufF(&restored), kSuccess);
  }
  // Guards the test itself: if nearly all damaged backups were refused, the checks above would
  // hardly run.
  EXPECT_GT(accepted, 1000);
}

// A host that writes past its own memory can break the links of a buffer in use.
TEST_F(UndoBuffers, ReportBrokenLinksAndGoOnWithWhatIsLeft) {
  struct {
    uint32_t broken_record, current;
    std::string added;
    std::vector<std::string> left;
  } cases[] = {
      {1, 2, "d", {"d"}},       // the current record can't be found
      {2, 1, "d", {"a", "d"}},  // the records that the new one replaces can't be found
      {1, 3, std::string(40, 'd'), {"c", std::string(40, 'd')}},  // the second oldest record can't be found
  };
  for (auto& [broken_record, current, added, left] : cases) {
    ShownBoxes boxes;
    UbResetF(buffer_);
    for (const char* data : {"a", "b", "c"}) Add(buffer_, data);
    UbSetCurTransNdxF(buffer_, current);
    uint32_t outside = 1000;
    // Each record takes 9 bytes, 8 and one letter, and after the reset the first lies at the start
    // of the ring. For record 2 that is byte 24 + 9 + 4 = 37, its link, which now points beyond
    // the 64 bytes.
    std::memcpy(reinterpret_cast<char*>(buffer_) + 24 + (broken_record - 1) * 9 + 4, &outside, 4);

    EXPECT_EQ(Add(buffer_, added), kSuccess);
    EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("UNDOBUF")));
    EXPECT_EQ(Records(buffer_), left);
  }
}

TEST_F(UndoBuffers, RefuseBadHandles) {
  ShownBoxes boxes;
  // Keeps the old address, since freeing sets buffer_ to null.
  UndoBuffer* freed = buffer_;
  EXPECT_EQ(UbFreeBufF(&buffer_), kSuccess);
  EXPECT_EQ(buffer_, nullptr);
  void* other = MemAllocP(100u);
  // 817 is 0x331, the tag that a backup begins with, so the tag alone mustn't be enough to accept
  // a handle.
  uint16_t only_a_tag[64] = {817};
  only_a_tag[3] = 0xFFFF;  // a ring size that reaches far beyond the record

  for (void* wild : {static_cast<void*>(nullptr), static_cast<void*>(freed), other,
                     static_cast<void*>(only_a_tag), reinterpret_cast<void*>(0x1234)}) {
    auto* handle = static_cast<UndoBuffer*>(wild);
    uint32_t size;
    char byte = 0;
    // A copy, so that handle itself stays as it is for the calls that follow.
    UndoBuffer* to_free = handle;
    EXPECT_EQ(UbFreeBufF(&to_free), kBadHandle);
    EXPECT_EQ(UbResetF(handle), kBadHandle);
    EXPECT_EQ(UbSetCurTransNdxF(handle, 0), kBadHandle);
    EXPECT_EQ(UbAddNewTransF(handle, 1, &byte), kBadHandle);
    EXPECT_EQ(UbAppendToCurTransF(handle, 1, &byte), kBadHandle);
    EXPECT_EQ(UbGetCurTransDataSizeF(handle, &size), kBadHandle);
    EXPECT_EQ(UbReadCurTransDataF(handle, 0, 1, &byte), kBadHandle);
    EXPECT_EQ(UbWriteOverCurTransDataF(handle, 0, 1, &byte), kBadHandle);
    EXPECT_EQ(UbGetStatsF(handle, &size, &size, &size, &size, &size, &size), kBadHandle);
    EXPECT_EQ(UbGetBackupSizeF(handle, &size), kBadHandle);
    EXPECT_EQ(UbBackupBufF(handle, 28, nullptr), kBadHandle);
    // Functions with a result code refuse silently. The two that return a number can't report the
    // bad handle that way, so each shows a box and returns 0.
    EXPECT_TRUE(boxes.Take().empty());
    EXPECT_EQ(UbGetNbOfTransU(handle), 0u);
    EXPECT_EQ(UbGetCurTransNdxU(handle), 0u);
    EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("UNDOBUF"), HasSubstr("UNDOBUF")));
  }
  MemFreeF(other);
}

}  // namespace
