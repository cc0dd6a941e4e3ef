#include "environment/files/paths.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"
#include "zqkrnl/wutpath.h"

namespace {

using testing::ElementsAre, testing::IsEmpty;
using Text = std::u16string;
using Paths = platform::DriveTest;

TEST_F(Paths, AreTakenApartAndJoinedButNeverCut) {
  EXPECT_EQ(FolderOf(u"C:\\a.b/f"), u"C:\\a.b/");
  EXPECT_EQ(FileNameOf(u"C:f.txt"), u"f.txt");
  EXPECT_EQ(ExtensionOf(u"C:\\a.b\\f"), u"");
  EXPECT_EQ(ExtensionOf(u"f.tar.gz"), u".gz");
  EXPECT_EQ(JoinPath(u"C:\\a\\/", u"f"), u"C:\\a\\f");
  EXPECT_EQ(JoinPath(u"", u"f"), u"f");
  EXPECT_EQ(WithOneSeparator(u"\\"), u"\\");
  EXPECT_EQ(JoinPath(Text(258, u'a'), u"f").size(), 260u);
  EXPECT_EQ(JoinPath(Text(259, u'a'), u"f"), u"");
}

TEST_F(Paths, BecomeRelativeAsFarAsTheFlagsAllow) {
  const struct {
    const char16_t *base, *relative;
    uint32_t allowing;  // 0: no flag is needed
  } rows[] = {
      {u"d:\\A\\É\\", u"f.txt", 0},
      {u"D:\\a", u"é\\f.txt", 1 | 4 | 8},
      {u"D:\\", u"a\\é\\f.txt", 1 | 8},
      {u"D:\\a\\é\\c\\d", u"..\\..\\f.txt", 2 | 4 | 8},
      {u"a\\éx", u"..\\é\\f.txt", 4 | 8},
      {u"D:\\x", u"..\\a\\é\\f.txt", 8},
      {u"C:\\a", u"", 0},
      {u"", u"", 0},
  };
  for (const auto& row : rows) {
    for (uint32_t flags : {0, 1, 2, 4, 8}) {
      char16_t path[261] = u"old";
      Text expected = !row.allowing || (flags & row.allowing) ? row.relative : u"";
      EXPECT_EQ(WutMakePathRelativeB(u"D:\\a\\é\\f.txt", row.base, flags, path, 261), !expected.empty());
      EXPECT_EQ(path, expected) << platform::Utf8(row.base) << flags;
    }
  }
  char16_t path[400];
  EXPECT_FALSE(WutMakePathRelativeB(u"D:\\f.txt", u"D:\\", 8, path, 5));
  EXPECT_FALSE(
      WutMakePathRelativeB((Text(200, u'a') + u'\\' + Text(60, u'b')).c_str(), u"D:\\", 8, path, 400));
  platform::SetShare(u"\\\\server\\one", folder_.string());
  platform::SetShare(u"\\\\server\\two", folder_.string());
  EXPECT_TRUE(WutMakePathRelativeB(u"\\\\server\\one\\f", u"\\\\server\\one\\a", 8, path, 400));
  EXPECT_FALSE(WutMakePathRelativeB(u"\\\\server\\one\\f", u"\\\\server\\two", 8, path, 400));
}

TEST_F(Paths, BecomeAbsolute) {
  const Text deep = u"C:\\" + Text(255, u'a');
  const struct {
    const char16_t *relative, *base, *absolute;
  } rows[] = {
      {u"..\\..\\f.txt", u"C:\\a\\b\\c", u"C:\\a\\f.txt"},
      {u".\\..\\.\\f.txt", u"C:\\a\\  ", u"C:\\f.txt"},
      {u"..f\\..\\g", u"C:\\a", u"C:\\a\\..f\\..\\g"},
      {u"..\\f", u"\\a", u"\\f"},
      {u"..\\f", u"C:\\", u""},
      {u"C:f", u"C:\\a", u""},
      {u"\\f", u"C:\\a", u""},
      {u"/f", u"C:\\a", u""},
      {u"f", u"", u""},
      {u"ff", deep.c_str(), u""},
  };
  for (const auto& row : rows) {
    char16_t path[400] = u"old";
    EXPECT_EQ(WutMakePathAbsoluteB(row.relative, row.base, path, 400), *row.absolute != 0);
    EXPECT_EQ(Text(path), row.absolute) << platform::Utf8(row.relative);
  }
}

TEST_F(Paths, FoldersAreMadeWithAllAboveThem) {
  EXPECT_EQ(WutMakeDirF(u"D:\\new\\sub\\  "), kSuccess);
  EXPECT_TRUE(Exists("new/sub"));
  EXPECT_EQ(WutMakeDirF(u"NEW\\SUB"), kAlreadyExists);
  EXPECT_EQ(WutMakeDirF(u"D:\\"), kAlreadyExists);
  platform::SetShare(u"\\\\server\\share", (folder_ / "new").string());
  EXPECT_EQ(WutMakeDirF(u"\\\\server\\share\\a\\b"), kSuccess);
  EXPECT_TRUE(Exists("new/a/b"));

  Write("file", "");
  EXPECT_EQ(WutMakeDirF(u"D:\\file\\sub"), kBadParameter);
  EXPECT_EQ(WutMakeDirF(u"Q:\\sub"), kBadParameter);
  EXPECT_EQ(WutMakeDirF((u"D:\\" + Text(253, u'a')).c_str()), kBadParameter);
  platform::PlanFailure(
      {.operation = platform::Operation::kMakeFolder, .error = platform::kErrorAccessDenied});
  EXPECT_EQ(WutMakeDirF(u"D:\\denied"), kAlreadyExists);
}

TEST_F(Paths, WalksFindFilesAndFolders) {
  for (const char* name : {"README", "a.ocxx", "f.ll", "sub/x.DLL", "sub/y.txt", "z.exe"}) Write(name, "");
  // Links to folders are not followed.
  std::filesystem::create_directory_symlink(folder_, folder_ / "sub/circle");
  struct Walk {
    std::vector<Text> paths;
    size_t most;
  };
  int32_t answer;
  auto walk = [&](const char16_t* path, bool recurse, const char16_t* extensions, size_t most = 99) {
    Walk found{{}, most};
    auto note = [](void* context, const char16_t* file, const _FindDataS* data) {
      auto& self = *static_cast<Walk*>(context);
      EXPECT_EQ(FileNameOf(file), data->name);
      self.paths.push_back(file);
      return self.paths.size() < self.most ? 7 : 0;
    };
    answer = WutExecOnFileV(path, recurse, extensions, note, &found);
    return found.paths;
  };
  EXPECT_THAT(walk(u"D:\\", true, u"exe,dll,ocx"), ElementsAre(u"D:\\f.ll", u"D:\\sub\\x.DLL", u"D:\\z.exe"));
  EXPECT_EQ(answer, 7);
  EXPECT_THAT(walk(u"D:\\sub", false, nullptr),
              ElementsAre(u"D:\\a.ocxx", u"D:\\f.ll", u"D:\\README", u"D:\\z.exe"));
  EXPECT_THAT(walk(u"", true, nullptr), ElementsAre(u"a.ocxx", u"f.ll", u"README", u"sub\\circle",
                                                    u"sub\\x.DLL", u"sub\\y.txt", u"sub", u"z.exe"));
  EXPECT_EQ(walk(u"", true, nullptr, 4).size(), 4u);
  EXPECT_EQ(answer, 0);
  EXPECT_THAT(walk(u"D:\\none\\", true, nullptr), IsEmpty());
  EXPECT_EQ(answer, 1);
}

}  // namespace
