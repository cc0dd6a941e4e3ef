#include "siblings/blobs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/memory.h"
#include "platform/test_hooks.h"
#include "siblings/tasks.h"
#include "tests/support/database.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/reset_all.h"
#include "tests/support/window.h"
#include "zqkrnl/file.h"

namespace {

using namespace siblings;
using namespace platform;

BlobHandle BlobOf(const std::string& bytes, uint32_t kind = kBlobData) {
  return BlobFromMemH(bytes.data(), bytes.size(), kind, nullptr);
}

std::string BytesOf(BlobHandle blob) {
  Handle memory;
  uint32_t size;
  BlobPrepareV(blob);
  if (!blob || BlobGetMemF(blob, &memory, &size) != kSuccess) return "(none)";
  auto* bytes = static_cast<const char*>(GlobalLock(memory));
  EXPECT_NE(bytes, nullptr);
  return {bytes, size};
}

bool EndsWithItsLastOwner(BlobHandle blob) {
  return BlobFreeF(blob) == kSuccess && BlobFreeF(blob) == kBadHandle;
}

std::string Pattern(size_t size) {
  std::string bytes(size, 0);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i % 251);
  return bytes;
}

TEST(Blobs, LiveUntilTheirLastOwnerAlsoWithoutTheInitialiser) {
  MisExInitTaskH(nullptr, nullptr, nullptr, 0);
  ResultCode status = kUnknownError;
  BlobHandle blob = BlobFromMemH("abc", 3, kBlobData, &status), left = BlobFromMemH(nullptr, 0, 5, nullptr);
  EXPECT_EQ(status, kSuccess);
  EXPECT_EQ(BytesOf(left), "");
  BlobSetFlagsV(blob, kBlobOwnedByRecord);
  BlobRetainH(blob);
  EXPECT_EQ(BlobFreeF(blob), kSuccess);
  EXPECT_EQ(BytesOf(blob), "abc");
  EXPECT_EQ(BlobGetFlagsU(blob), kBlobOwnedByRecord);
  EXPECT_EQ(BlobFreeF(blob), kSuccess);
  EXPECT_EQ(BlobFreeF(blob), kBadHandle);

  PlanFailure({Operation::kGlobalMemory});
  EXPECT_EQ(BlobFromMemH("abc", 3, kBlobData, &status), nullptr);
  EXPECT_EQ(status, kOutOfMemory);
  EXPECT_EQ(CountHandles("global memory"), 1u);
  BlobCleanUpTaskV(0);
  EXPECT_EQ(BlobFreeF(left), kSuccess) << "modules end later and free theirs";
  MisCleanUpTaskV(0);
  EXPECT_EQ(ResetAll(), std::vector<std::string>());
}

class StoredBlobs : public WithDatabase {
 protected:
  void SetUp() override {
    Start("CREATE TABLE PARTS(NAME VARCHAR(9), SEQ INTEGER CHECK(SEQ < 13), DATA BLOB(4096));");
    ASSERT_EQ(insert_.Open(nullptr, u"INSERT INTO PARTS VALUES(:1, :10, :11)", kReportNever), kSuccess);
    ASSERT_EQ(select_.Open(nullptr, u"SELECT DATA, SEQ FROM PARTS WHERE NAME = :1 ORDER BY SEQ DESC"),
              kSuccess);
  }
  ResultCode Store(const char16_t* name, const std::string& bytes, uint32_t chunk_size = 4096) {
    insert_.Bind(u"1", name);
    return BlobToCursorF(BlobOf(bytes), insert_, 0, 0, u"10", u"11", chunk_size);
  }
  BlobHandle Fetch(const char16_t* name) {
    select_.Bind(u"1", name);
    return BlobFromCursorH(select_, 0, 0, &status_);
  }

  DbCursor insert_, select_;
  ResultCode status_ = kUnknownError;
};

TEST_F(StoredBlobs, ComeBackFromTheirChunksInTheOrderOfTheNumbers) {
  struct {
    const char16_t* name;
    std::string bytes;
    uint32_t chunk_size;
    const char16_t* rows;
    uint32_t kind = kBlobData;
  } cases[] = {
      {u"EMPTY", "", 4096, u"1"},
      {u"FULL", Pattern(4096), 4096, u"1"},
      {u"MANY", Pattern(11 * 4096 + 1), 4096, u"12"},
      {u"ZEROS", std::string(5000, 0), 4096, u"2"},
      {u"WIDE", Pattern(20000), 10000, u"2"},
      {u"BLANKS", "BM      ", 4, u"2", kBlobBitmap},
      {u"PNG", "\x89PNG\r\n\x1A\n", 3, u"3", kBlobPng},
      {u"GIF", "GIF89a", 4096, u"1", kBlobGif},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(Store(one.name, one.bytes, one.chunk_size), kSuccess);
    EXPECT_EQ(Ask((u"SELECT MAX(SEQ) FROM PARTS WHERE NAME='" + std::u16string(one.name) + u"'").c_str()),
              one.rows);
    BlobHandle blob = Fetch(one.name);
    EXPECT_EQ(status_, kSuccess);
    EXPECT_TRUE(BytesOf(blob) == one.bytes);
    EXPECT_EQ(BlobGetKindU(blob), one.kind);
  }
  EXPECT_EQ(Fetch(u"NONE"), nullptr);
  EXPECT_EQ(status_, kNotFound);
  EXPECT_NE(Store(u"LONG", Pattern(20), 1), kSuccess);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM PARTS WHERE NAME='LONG'"), u"12");
  EXPECT_EQ(DbExecF(insert_), kSqlBindError) << "the cursor keeps no address of the module";
}

TEST_F(StoredBlobs, ComeBackFromAFileUnlessItIsDamaged) {
  for (uint8_t compression : {uint8_t{0}, uint8_t{kFileCompressed}}) {
    _BufFileS* file = FileOpenFileExH(u"D:\\blobs", kFileCreate | compression, nullptr);
    EXPECT_EQ(BlobToFileF(BlobOf(""), file), kSuccess);
    EXPECT_EQ(BlobToFileF(BlobOf(Pattern(70000), kBlobPng), file), kSuccess);
    FileWriteNByteF(file, "end", 4);
    FileCloseFileF(file);

    file = FileOpenFileExH(u"D:\\blobs", kFileRead | compression, nullptr);
    EXPECT_EQ(BytesOf(BlobFromFileH(file, &status_)), "");
    BlobHandle blob = BlobFromFileH(file, &status_);
    EXPECT_TRUE(BytesOf(blob) == Pattern(70000));
    EXPECT_EQ(BlobGetKindU(blob), kBlobPng);
    char behind[4] = {};
    EXPECT_EQ(FileReadNByteF(file, behind, 4), kSuccess);
    EXPECT_STREQ(behind, "end");
    FileCloseFileF(file);
  }

  using namespace std::string_literals;
  PlanFailure({Operation::kGlobalMemory});  // any allocation would fail, but there must be none
  for (const std::string& damaged :
       {"BLOB"s, "BLOC\5\0\0\0\0\0\0\0"s, "BLOB\5\0\0\0\2\0\0\0x"s, "BLOB\5\0\0\0\xFF\xFF\xFF\xFF"s}) {
    std::ofstream(folder_ / "blobs", std::ios::binary) << damaged;
    _BufFileS* file = FileOpenFileExH(u"D:\\blobs", kFileRead, nullptr);
    EXPECT_EQ(BlobFromFileH(file, &status_), nullptr);
    EXPECT_EQ(status_, kBadVersion);
    FileCloseFileF(file);
  }
  ClearFailurePlan();

  _BufFileS* file = FileOpenFileExH(u"D:\\blobs", kFileCreate, nullptr);
  PlanFailure({.operation = Operation::kWrite, .pass = 1, .short_count = 2});
  EXPECT_EQ(BlobToFileF(BlobOf("abcdef"), file), kDestinationFull);
  FileCloseFileF(file);
}

constexpr uint32_t kRed = RGB(255, 0, 0), kBlue = RGB(0, 0, 255), kWhite = RGB(255, 255, 255);

class PictureBlobs : public WithInstance {
 protected:
  // Returns a PNG picture that is red on the left and blue on the right.
  static BlobHandle Flag(int32_t width, int32_t height) {
    Picture picture{width, height};
    for (int32_t i = 0; i < width * height; ++i)
      picture.pixels.push_back(i % width < width / 2 ? 0xFFFF0000 : 0xFF0000FF);
    return Png(picture);
  }
  static BlobHandle Png(const Picture& picture) {
    std::vector<uint8_t> bytes = WritePng(picture);
    return BlobFromMemH(bytes.data(), bytes.size(), kBlobPng, nullptr);
  }
  static Rect ColouredPart(const Picture& picture) {
    Region coloured;
    for (int32_t y = 0; y < picture.height; ++y) {
      for (int32_t x = 0; x < picture.width; ++x) {
        uint32_t pixel = picture.pixels[y * picture.width + x];
        if (pixel == 0xFFFF0000 || pixel == 0xFF0000FF) coloured.Add(Rect{x, y, x + 1, y + 1});
      }
    }
    return coloured.Bounds();
  }
  int64_t Send(uint32_t message, int64_t lparam = 0, uint64_t wparam = 0) {
    int64_t answer = SendMessageW(control_, message, wparam, lparam);
    driver::Pump();
    return answer;
  }
  void Show(BlobHandle blob) { Send(kBlobControlSet, reinterpret_cast<int64_t>(blob)); }
  BlobHandle Shown() { return reinterpret_cast<BlobHandle>(Send(kBlobControlGet)); }

  Handle control_ = CreateWindowExW(0, kBlobControlClass, u"", WS_CHILD | WS_VISIBLE, 0, 0, 80, 60,
                                    CreateTestWindow(), 1, nullptr, nullptr);
};

TEST_F(PictureBlobs, GiveBitmapsByTheirKind) {
  BlobHandle blob = Png({2, 1, {0xFF102030, 0x00000000}});
  EXPECT_EQ(BlobLoadF(blob), kSuccess);
  Handle bitmap = BlobMakeBitmapH(blob);
  BlobReleaseV(blob);
  EXPECT_TRUE(EndsWithItsLastOwner(blob));
  EXPECT_EQ(GetBitmapPicture(bitmap).pixels, (std::vector<uint32_t>{0xFF102030, 0xFFFFFFFF}));
  for (auto [kind, result] :
       {std::pair{kBlobJpeg, kSuccess}, {kBlobBitmap, kInvalidDataFormat}, {kBlobData, kBadFileType}}) {
    blob = BlobOf("BM and no more", kind);
    EXPECT_EQ(BlobLoadF(blob), result);
    EXPECT_EQ(BlobMakeBitmapH(blob), nullptr);
  }
}

TEST_F(PictureBlobs, AreDrawnInProportionAndNeverLarger) {
  for (auto [size, place] : {std::pair<Point, Rect>{{10, 4}, {25, 18, 35, 22}},
                             {{80, 20}, {10, 15, 50, 25}},
                             {{20, 100}, {28, 10, 32, 30}}}) {
    Handle context = CreateCompatibleDC(GetDC(nullptr)), target = CreateCompatibleBitmap(context, 60, 40);
    SelectObject(context, target);
    EXPECT_EQ(BlobDrawF(context, {10, 10, 50, 30}, Flag(size.x, size.y), kBlobDrawFitted), kSuccess);
    EXPECT_EQ(ColouredPart(GetBitmapPicture(target)), place);
  }
}

TEST_F(PictureBlobs, TheControlOwnsWhatItShows) {
  BlobHandle first = Flag(2, 2), second = Flag(2, 2);
  Show(first);
  BlobFreeF(first);
  Show(first);
  EXPECT_EQ(Shown(), first);
  Send(kBlobControlGetDone);
  EXPECT_EQ(Shown(), first);
  Show(second);
  Show(first);
  EXPECT_EQ(Shown(), nullptr);
  Show(second);
  DestroyWindow(control_);
  EXPECT_TRUE(EndsWithItsLastOwner(second));
}

TEST_F(PictureBlobs, TheControlPlacesAndScrollsItsPicture) {
  Show(Flag(20, 10));
  for (auto [layout, place] : {std::pair<uint32_t, Rect>{0, {0, 0, 20, 10}},
                               {1 | 4, {30, 25, 50, 35}},
                               {2 | 8, {60, 50, 80, 60}},
                               {16 | 2, {0, 0, 80, 60}}}) {
    Send(kBlobControlLayout, layout);
    EXPECT_EQ(ColouredPart(driver::TakePicture(control_)), place) << layout;
  }

  Show(Flag(200, 10));
  Send(kBlobControlLayout, kBlobHorizontalBar | kBlobCentredAcross);
  EXPECT_EQ(GetWindowLongW(control_, GWL_STYLE) & (WS_HSCROLL | WS_VSCROLL), WS_HSCROLL);
  EXPECT_EQ(driver::PixelOf(control_, {79, 5}), kRed);
  Send(WM_HSCROLL, 0, SB_PAGEDOWN);
  EXPECT_EQ(driver::PixelOf(control_, {19, 5}), kRed);
  EXPECT_EQ(driver::PixelOf(control_, {20, 5}), kBlue);
  Send(WM_HSCROLL, 0, SB_PAGEDOWN);
  EXPECT_EQ(driver::ScrollPosition(control_, SB_HORZ), 120);

  driver::Click(control_, {5, 5});
  driver::Pump();
  EXPECT_EQ(GetFocus(), control_);
}

TEST_F(PictureBlobs, TheControlCutsAndPastesThroughTheClipboard) {
  Show(Flag(20, 10));
  driver::HoldClipboard(true);
  Send(WM_CUT);
  EXPECT_NE(Shown(), nullptr) << "nothing is lost while the clipboard is another program's";
  driver::HoldClipboard(false);
  Send(WM_CUT);
  EXPECT_EQ(driver::PixelOf(control_, {5, 5}), kWhite);

  std::vector<uint8_t> copied = driver::ReadClipboard(CF_DIB);
  driver::SetClipboard(CF_DIB, copied);
  Send(WM_PASTE);
  EXPECT_EQ(ColouredPart(driver::TakePicture(control_)), (Rect{0, 0, 20, 10}));
  EXPECT_EQ(driver::PixelOf(control_, {10, 5}), kBlue);
  EXPECT_EQ(BlobGetKindU(Shown()), kBlobBitmap);

  driver::SetClipboardText(u"no picture");
  Send(WM_PASTE);
  const BlobHandle pasted = Shown();
  EXPECT_NE(pasted, nullptr);
  DestroyWindow(control_);
  EXPECT_EQ(BlobFreeF(pasted), kBadHandle);
}

}  // namespace
