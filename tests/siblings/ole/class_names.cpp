/*
 * Saves a module's component names to a file, then loads them back whole and damaged, checking
 * that a good load stops exactly where the saved bytes end.
 */
#include "siblings/ole.h"

#include <gtest/gtest.h>

#include "tests/platform/drive.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "zqkrnl/file.h"

namespace {

using namespace siblings;
using namespace std::string_literals;

class ComponentNames : public platform::DriveTest {
 protected:
  void TearDown() override {
    instance_.reset();
    DriveTest::TearDown();
  }
  std::optional<DataInstance> instance_{std::in_place};
};

TEST_F(ComponentNames, TakeTheirPlaceInAFileAndNoMore) {
  _ModuleS* module = ModuleOf(u"S", u"MODULE");
  _BufFileS* file = FileOpenFileExH(u"names", kFileCreate, nullptr);
  EXPECT_EQ(OleModSaveTypeInfoNameFromMVltF(module, file), kSuccess);
  FileCloseFileF(file);
  const std::string whole = Read("names");

  // The marker is read only after a successful load, because a nonzero result ends the condition
  // early.
  const auto load = [&](const std::string& bytes) {
    Write("names", bytes);
    file = FileOpenFileExH(u"names", kFileRead, nullptr);
    const ResultCode result = OleModLoadTypeInfoNameFromMVltF(module, file);
    char behind = 0;
    EXPECT_TRUE(result || (FileReadNByteF(file, &behind, 1) == kSuccess && behind == '!'));
    FileCloseFileF(file);
    return result;
  };
  EXPECT_EQ(load(whole + "!"), kSuccess);
  // The file is empty, one byte short, or holds nothing but four 0xFF bytes where the count of
  // names belongs.
  for (const std::string& damaged : {""s, whole.substr(0, whole.size() - 1), "\xFF\xFF\xFF\xFF"s})
    EXPECT_EQ(load(damaged), kBadVersion);
}

}  // namespace
