/*
 * Checks how named parameters are written to and read from the fixed-size block of a catalog
 * entry. Each test gets its own zeroed entry, changes it by building, setting or converting, and
 * then reads it through Get, which folds the value and the result code into one string to compare.
 * A refused change is expected to leave what was stored before, so several tests read the old
 * value again after a failure. The last test holds the same rule against blocks with random
 * damage.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>

#include "platform/code_page.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

namespace {

class DbParameters : public testing::Test {
 protected:
  // Returns the value, or the number of the result code.
  std::string Get(const char16_t* name, uint32_t size = 300) {
    // The call is told of size characters only, so the extra '#' at the end shows a write past
    // that room.
    std::u16string buffer(size + 1, u'#');
    ResultCode code = DbParGetF(&entry_, name, buffer.data(), size);
    EXPECT_EQ(buffer[size], u'#');
    return code == kSuccess ? platform::Utf8(buffer.c_str()) : std::to_string(code);
  }

  _CatEntryS entry_{};
};

TEST_F(DbParameters, ReadBackWhatWasWritten) {
  const char16_t* names[] = {u"Host", u"PORT", u"host"};
  // "Host" and "host" count as one name, so the later value replaces "old".
  const char16_t* values[] = {u"old", u"a;b=c", u"é😀"};
  int32_t failed = 7;
  // Starting failed at 7 shows that success really writes -1 to it.
  ASSERT_EQ(DbParBuildF(entry_.parameters, 21, names, values, 3, &failed), kSuccess);
  EXPECT_EQ(failed, -1);
  EXPECT_EQ(Get(u"HOST"), "é😀");
  EXPECT_EQ(Get(u"port"), "a;b=c");
  // Five characters and the terminator need exactly 6, so 5 is the first size that is refused.
  EXPECT_EQ(Get(u"port", 6), "a;b=c");
  EXPECT_EQ(Get(u"port", 5), "12") << "no room for the terminator";
  EXPECT_EQ(Get(u"USER"), "30");

  EXPECT_EQ(DbParSetF(&entry_, u"Port", u"1"), kSuccess);
  EXPECT_EQ(Get(u"PORT"), "1");
  // An empty value removes the parameter: PORT then gives 30, as USER did, which was never set,
  // and HOST stays.
  EXPECT_EQ(DbParSetF(&entry_, u"port", u""), kSuccess);
  EXPECT_EQ(Get(u"PORT"), "30");
  EXPECT_EQ(Get(u"HOST"), "é😀");
}

TEST_F(DbParameters, RefuseBadNamesAndWhatDoesNotFit) {
  std::u16string long_value(470, u'x'), long_name(31, u'N');
  const char16_t* names[] = {u"A", u"B", u"C"};
  const char16_t* values[] = {u"1", long_value.c_str(), long_value.c_str()};
  int32_t failed = -1;
  // The values of A and B still fit together, the second 470 characters do not, so failed is the
  // zero-based index 2. The overlong name below is reported at its own index, 1.
  EXPECT_EQ(DbParBuildF(entry_.parameters, 0, names, values, 3, &failed), kBadParameter);
  EXPECT_EQ(failed, 2);
  names[1] = long_name.c_str();
  EXPECT_EQ(DbParBuildF(entry_.parameters, 0, names, values, 3, &failed), kBadParameter);
  EXPECT_EQ(failed, 1);
  EXPECT_EQ(DbParBuildF(entry_.parameters, 23, names, values, 0, &failed), kBadParameter);

  // With a count of 0 the arrays are not needed and may be null.
  EXPECT_EQ(DbParBuildF(entry_.parameters, 22, nullptr, nullptr, 0, &failed), kSuccess);
  EXPECT_EQ(DbParSetF(&entry_, u"A", u"kept"), kSuccess);
  EXPECT_EQ(DbParSetF(&entry_, u"A", std::u16string(504, u'x').c_str()), kBadParameter);
  EXPECT_EQ(DbParSetF(&entry_, u"", u"x"), kBadParameter);
  EXPECT_EQ(Get(u"A"), "kept");
}

TEST_F(DbParameters, KeepTheDriverBesideThem) {
  // Any case of the name is accepted, the id comes back in capitals, and the name of the database
  // system is filled in with it. Unlike an ordinary parameter, the driver can't be removed with an
  // empty value.
  EXPECT_EQ(DbParSetF(&entry_, u"$drvid", u"zqlit"), kSuccess);
  EXPECT_EQ(Get(u"$DrvId"), "ZQLIT");
  EXPECT_EQ(std::u16string_view(entry_.dbms_name), u"SQLite 3");
  EXPECT_EQ(DbParSetF(&entry_, u"$DrvId", u"ZQNONE"), kBadParameter);
  EXPECT_EQ(DbParSetF(&entry_, u"$DrvId", u""), kBadParameter);
  EXPECT_EQ(Get(u"$DrvId"), "ZQLIT");
}

TEST_F(DbParameters, ReadADriverIdWithoutTerminatorNoFurtherThanItsRoom) {
  // No field has a terminator now. Success with room for 9 means that at most eight characters
  // were taken as the id.
  std::memset(&entry_, 'A', sizeof entry_);
  char16_t id[9];
  EXPECT_EQ(DbParGetF(&entry_, u"$DrvId", id, 9), kSuccess);
  EXPECT_EQ(DbParSetF(&entry_, u"$DrvId", u"ZQLIT"), kSuccess);
  EXPECT_EQ(Get(u"$DrvId"), "ZQLIT");
}

TEST_F(DbParameters, ComeFromOlderCatalogsOnlyInTheirOwnForm) {
  uint8_t old_block[256] = {};
  EXPECT_EQ(DbParCnvOldF(u"", old_block, entry_.parameters, 1), kSuccess);
  EXPECT_EQ(Get(u"A"), "30");

  ASSERT_EQ(DbParSetF(&entry_, u"A", u"1"), kSuccess);
  // The first 256 bytes of a block that was just written serve as one in the old form.
  std::memcpy(old_block, entry_.parameters, sizeof old_block);
  EXPECT_EQ(DbParCnvOldF(u"ZQLIT", old_block, entry_.parameters, 1), kSuccess);
  EXPECT_EQ(Get(u"A"), "1");

  old_block[0] = 'X';
  EXPECT_EQ(DbParCnvOldF(u"ZQLIT", old_block, entry_.parameters, 1), kBadRecord);
  EXPECT_EQ(Get(u"A"), "1") << "nothing was written";
}

TEST_F(DbParameters, LeaveDamagedBlocksAlone) {
  ASSERT_EQ(DbParSetF(&entry_, u"HOST", u"server"), kSuccess);
  const _CatEntryS good = entry_;
  // The fixed seed gives the same damage in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 20000; ++round) {
    entry_ = good;
    for (unsigned count = 1 + random() % 4; count > 0; --count) {
      entry_.parameters[random() % 20] = static_cast<uint8_t>(random());
    }
    const _CatEntryS damaged = entry_;
    // The result doesn't matter here, since damage may hide the value or alter it. Get still
    // checks its guard character.
    Get(u"HOST");
    bool changed = DbParSetF(&entry_, u"HOST", u"x") == kSuccess;
    // The entry may differ from the damaged copy only if the call reported success, and must
    // differ then.
    EXPECT_EQ(std::memcmp(&damaged, &entry_, sizeof entry_) != 0, changed);
  }
}

}  // namespace
