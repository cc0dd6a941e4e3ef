/*
 * Checks how pictures are read from bytes, written, and turned into bitmaps and icons. Write lays
 * out a Dib as header, palette and rows, and ReadPicture must turn these bytes into pixels with
 * the top row first and alpha in the highest byte. Bytes that cannot be read give a picture
 * without pixels, which is what the tests of damaged input look for. The tests that create handles
 * end with ResetAll, which must find nothing left open.
 */
#include <gtest/gtest.h>

#include "platform/desktop/graphics.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

using Bytes = std::vector<uint8_t>;

// Writes the lowest byte first, as the format wants it: 0x1234 in two bytes becomes 0x34, 0x12.
// With the value 0 it also serves to fill any number of bytes with zeros.
void Append(Bytes& bytes, uint64_t value, int size) {
  for (int i = 0; i < size; ++i, value >>= 8) bytes.push_back(static_cast<uint8_t>(value));
}

// The rows are stored exactly as they appear in the bytes, with their padding. A negative height
// means that the top row comes first, and with compression 3 the palette holds the three colour
// masks.
struct Dib {
  int32_t width, height;
  uint32_t bits, compression;
  std::vector<uint32_t> palette;
  Bytes rows;
};

Bytes Write(const Dib& dib) {
  Bytes bytes;
  Append(bytes, 40, 4);
  Append(bytes, static_cast<uint32_t>(dib.width), 4);
  Append(bytes, static_cast<uint32_t>(dib.height), 4);
  Append(bytes, 1, 2);
  Append(bytes, dib.bits, 2);
  Append(bytes, dib.compression, 4);
  // These twelve bytes are three fields at once: the size of the image and the two resolutions.
  Append(bytes, 0, 12);
  // Masks follow the header just as colours do, but they do not count as a palette.
  Append(bytes, dib.compression == 3 ? 0 : dib.palette.size(), 4);
  Append(bytes, 0, 4);
  for (uint32_t color : dib.palette) Append(bytes, color, 4);
  bytes.insert(bytes.end(), dib.rows.begin(), dib.rows.end());
  return bytes;
}

constexpr uint32_t kBlack = 0xFF000000, kWhite = 0xFFFFFFFF, kRed = 0xFFFF0000, kBlue = 0xFF0000FF;

// All forms hold the same picture: white and red above black and blue.
const std::vector<uint32_t> kPixels = {kWhite, kRed, kBlack, kBlue};
// The highest byte of these entries is 0, yet the pixels expected are opaque, so the reader has to
// supply the alpha.
const std::vector<uint32_t> kPalette = {0x000000, 0xFFFFFF, 0xFF0000, 0x0000FF};
// Unless the height is negative the lower row comes first, and rows without runs are padded to
// four bytes. In the first form 0x03 holds the indices 0 and 3, black and blue, and 0x12 holds
// white and red. In the forms with runs a pair is a count and an index; 0, 0 ends a row and 0, 1
// the picture.
const Dib kForms[] = {
    {2, 2, 4, 0, kPalette, {0x03, 0, 0, 0, 0x12, 0, 0, 0}},
    {2, 2, 8, 0, kPalette, {0, 3, 0, 0, 1, 2, 0, 0}},
    {2, -2, 8, 0, kPalette, {1, 2, 0, 0, 0, 3, 0, 0}},
    {2, 2, 16, 0, {}, {0, 0, 0x1F, 0, 0xFF, 0x7F, 0, 0x7C}},
    {2, 2, 16, 3, {0xF800, 0x7E0, 0x1F}, {0, 0, 0x1F, 0, 0xFF, 0xFF, 0, 0xF8}},
    {2, 2, 24, 0, {}, {0, 0, 0, 255, 0, 0, 0, 0, 255, 255, 255, 0, 0, 255, 0, 0}},
    {2, 2, 32, 0, {}, {0, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0, 0, 0, 255, 0}},
    {2, 2, 32, 3, {0xFF, 0xFF00, 0xFF0000}, {0, 0, 0, 0, 0, 0, 255, 0, 255, 255, 255, 0, 255, 0, 0, 0}},
    {2, 2, 8, 1, kPalette, {1, 0, 1, 3, 0, 0, 1, 1, 1, 2, 0, 1}},
    {2, 2, 4, 2, kPalette, {2, 0x03, 0, 0, 2, 0x12, 0, 1}},
};

TEST(DesktopPictures, EveryFormOfADeviceIndependentBitmapIsRead) {
  for (const Dib& form : kForms) {
    const std::string name = std::to_string(form.bits) + " bits, form " + std::to_string(form.compression);
    const Bytes bytes = Write(form);
    EXPECT_EQ(ReadPicture(bytes).pixels, kPixels) << name;

    Bytes file{'B', 'M'};
    Append(file, 0, 8);
    // The last field of the file header says where the rows begin: 14 + 40 = 54 for the form of 24
    // bits, and 16 more with the palette of four colours.
    Append(file, 14 + bytes.size() - form.rows.size(), 4);
    file.insert(file.end(), bytes.begin(), bytes.end());
    EXPECT_EQ(ReadPicture(file).pixels, kPixels) << name << ", as a file";

    // Runs may stop early and still leave a picture, so for them the cuts below check only that
    // reading comes to an end.
    const bool has_runs = form.compression == 1 || form.compression == 2;
    for (size_t size = 0; size < bytes.size(); ++size) {
      const Bytes cut(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
      const Picture picture = ReadPicture(cut);
      EXPECT_TRUE(has_runs || picture.pixels.empty()) << name << ", cut to " << size;
    }
  }
  // A picture compressed in runs, with a row that is copied as it stands and a step over two pixels of the
  // upper row.
  const Dib runs{4, 2, 8, 1, kPalette, {0, 3, 1, 2, 3, 0, 1, 1, 0, 2, 0, 0, 0, 0, 0, 2, 2, 0, 9, 3, 0, 1}};
  EXPECT_EQ(ReadPicture(Write(runs)).pixels,
            (std::vector<uint32_t>{kBlack, kBlack, kBlue, kBlue, kWhite, kRed, kBlue, kWhite}));
}

TEST(DesktopPictures, LyingHeadersGiveNoPicture) {
  const struct {
    const char* name;
    size_t at;
    uint64_t value;
  } rows[] = {
      {"size of the header", 0, 41},
      {"width 0", 4, 0},
      {"negative width", 4, 0xFFFFFFFF},
      {"huge width", 4, 0x7FFFFFFF},
      {"height 0", 8, 0},
      {"least height", 8, 0x80000000},
      {"more rows than there are", 8, 3},
      {"7 bits", 14, 7},
      {"unknown form", 16, 4},
      {"runs of 24 bits", 16, 1},
      {"huge palette", 32, 0xFFFFFFFF},
  };
  // The form of 24 bits has no palette and no runs, so each row of the table spoils a single field
  // of a header that is otherwise good.
  const Bytes good = Write(kForms[5]);
  ASSERT_EQ(ReadPicture(good).pixels, kPixels);
  for (const auto& row : rows) {
    Bytes bad = good;
    // The number of bits takes only two bytes; writing four at 14 would also overwrite the
    // compression at 16.
    for (int i = 0; i < (row.at == 14 ? 2 : 4); ++i)
      bad[row.at + i] = static_cast<uint8_t>(row.value >> (8 * i));
    EXPECT_TRUE(ReadPicture(bad).pixels.empty()) << row.name;
  }
}

TEST(DesktopPictures, PicturesAreWrittenAndReadBack) {
  const Picture picture{2, 2, kPixels};
  EXPECT_EQ(ReadPicture(WriteDib(picture)).pixels, kPixels);
  // Unlike the other colours, the red here is half transparent, and its alpha must survive the way
  // through the PNG.
  Bytes png = WritePng({2, 2, {kWhite, 0x80FF0000, kBlack, kBlue}});
  EXPECT_EQ(ReadPicture(png).pixels, (std::vector<uint32_t>{kWhite, 0x80FF0000, kBlack, kBlue}));
  png.resize(png.size() / 2);
  EXPECT_TRUE(ReadPicture(png).pixels.empty());
  EXPECT_TRUE(WritePng({}).empty());
  EXPECT_TRUE(WriteDib({}).empty());

  const Handle bitmap = CreateBitmapFromPicture(picture);
  BitmapInfo info;
  ASSERT_TRUE(GetObjectW(bitmap, info));
  EXPECT_EQ(info.width, 2);
  EXPECT_EQ(info.height, 2);
  EXPECT_EQ(GetBitmapPicture(bitmap).pixels, kPixels);
  EXPECT_TRUE(DeleteObject(bitmap));
  // The handle is no longer valid here, and asking for its picture must give an empty one.
  EXPECT_TRUE(GetBitmapPicture(bitmap).pixels.empty());
  EXPECT_EQ(CreateBitmapFromPicture({}), nullptr);
  EXPECT_TRUE(ResetAll().empty());
}

TEST(DesktopPictures, APngOfSixteenBitsKeepsItsBrightness) {
  // One pixel of the grey 0x8080; the file says nothing about gamma.
  const Bytes png = {0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A, 0x00, 0x00, 0x00, 0x0D, 0x49, 0x48,
                     0x44, 0x52, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x01, 0x10, 0x00, 0x00, 0x00,
                     0x00, 0x6A, 0xEE, 0x47, 0x16, 0x00, 0x00, 0x00, 0x0B, 0x49, 0x44, 0x41, 0x54, 0x78,
                     0x9C, 0x63, 0x68, 0x68, 0x00, 0x00, 0x01, 0x83, 0x01, 0x01, 0x18, 0x35, 0x22, 0x15,
                     0x00, 0x00, 0x00, 0x00, 0x49, 0x45, 0x4E, 0x44, 0xAE, 0x42, 0x60, 0x82};
  // Both bytes of the grey are 0x80, so eight bits give 0x80 again. A gamma correction on the way
  // would make it lighter or darker.
  EXPECT_EQ(ReadPicture(png).pixels, std::vector<uint32_t>{0xFF808080});
}

TEST(DesktopPictures, IconsLetThroughWhatIsBehindThem) {
  const Handle screen = GetDC(nullptr), context = CreateCompatibleDC(screen);
  const Handle bitmap = CreateCompatibleBitmap(screen, 3, 1);
  SelectObject(context, bitmap);
  const Handle icon = CreateIconFromPicture({2, 1, {0x00000000, kRed}});
  EXPECT_TRUE(DrawIcon(context, 1, 0, icon));
  // The icon starts at x = 1. Its transparent pixel leaves the white of the new bitmap, its red
  // one lands at x = 2, and x = 0 is not touched.
  EXPECT_EQ(GetBitmapPicture(bitmap).pixels, (std::vector<uint32_t>{kWhite, kWhite, kRed}));
  // A handle of another kind is refused, even though a bitmap has pixels too.
  EXPECT_FALSE(DrawIcon(context, 1, 0, bitmap));
  DeleteDC(context);
  DeleteObject(bitmap);
  ReleaseDC(nullptr, screen);
  EXPECT_TRUE(ResetAll().empty());
}

}  // namespace
}  // namespace platform
