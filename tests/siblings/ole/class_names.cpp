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

TEST_F(ComponentNames, ComeBackFromAFileWholeOrNotAtAll) {
  constexpr ClassId kFirst{10, 0, 0, {}}, kSecond{11, 0, 0, {}};
  _ModuleS *saved = ModuleOf(u"S", u"SAVED"), *loaded = ModuleOf(u"S", u"LOADED");
  OleModAddTypeInfoNameF(saved, &kFirst);
  OleModAddTypeInfoNameF(saved, &kSecond);
  _BufFileS* file = FileOpenFileExH(u"names", kFileCreate, nullptr);
  EXPECT_EQ(OleModSaveTypeInfoNameFromMVltF(saved, file), kSuccess);
  FileCloseFileF(file);
  const std::string whole = Read("names");
  EXPECT_EQ(whole.substr(0, 8), "\2\0\0\0\x26\0{\0"s);

  auto load = [&](const std::string& bytes) {
    Write("names", bytes);
    file = FileOpenFileExH(u"names", kFileRead, nullptr);
    ResultCode result = OleModLoadTypeInfoNameFromMVltF(loaded, file);
    char behind = 0;
    EXPECT_TRUE(result || (FileReadNByteF(file, &behind, 1) == kSuccess && behind == '!'));
    FileCloseFileF(file);
    return result;
  };
  for (const std::string& damaged :
       {""s, whole.substr(0, whole.size() - 1), "\xFF\xFF\xFF\xFF" + whole.substr(4),
        whole.substr(0, whole.size() - 2) + "x\0"s})
    EXPECT_EQ(load(damaged), kBadVersion);
  EXPECT_FALSE(OleModIsTypeInfoNameExistB(loaded, &kFirst));
  EXPECT_EQ(load(whole + "!"), kSuccess);
  EXPECT_TRUE(OleModIsTypeInfoNameExistB(loaded, &kFirst) && OleModIsTypeInfoNameExistB(loaded, &kSecond));
}

}  // namespace
