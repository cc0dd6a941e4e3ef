// Pictures as bytes: PNG files, and device-independent bitmaps with or without the header of a BMP file.
//
// A device-independent bitmap is    header | masks | palette | rows, as a rule from the bottom up
//
// Its numbers come from outside: every size is checked against the bytes that are there.
#include <png.h>

#include <array>
#include <cstring>

#include "platform/desktop/drawing/drawing.h"
#include "platform/host_library.h"

namespace platform {
namespace {

// Turns encoded images into pictures of 32-bit pixels, alpha in the top byte, and back. The reader
// looks at the first bytes: PNG data goes to libpng, a BMP file loses its file header, and
// anything else is taken as a bare bitmap. The bitmap reader works in a fixed order, header, then
// colours, then pixels, since each step relies on what the one before has checked and stored.
// Input that cannot be decoded gives an empty picture, and a failed PNG write gives no bytes.
constexpr uint32_t kOpaque = 0xFF000000;

// Reads up to 4 bytes, lowest first: 0x28, 0x01 give 0x128. It does not check the range, so
// callers must do that beforehand.
uint32_t ReadNumber(std::span<const uint8_t> bytes, size_t at, size_t size) {
  uint32_t value = 0;
  for (size_t i = 0; i < size; ++i) value |= uint32_t{bytes[at + i]} << (8 * i);
  return value;
}

// ---- PNG

struct Png : HostLibrary {
  Png() : HostLibrary("png") {}
  ZQ_HOST_FUNCTION(png_image_begin_read_from_memory);
  ZQ_HOST_FUNCTION(png_image_finish_read);
  ZQ_HOST_FUNCTION(png_image_write_to_memory);
  ZQ_HOST_FUNCTION(png_image_free);
};

const Png& ThePng() {
  // Made on first use and never destroyed, so the library's functions can be called until the
  // process ends.
  static const Png& png = *new Png;
  return png;
}

Picture ReadPng(std::span<const uint8_t> bytes) {
  const Png& png = ThePng();
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png || !png.png_image_begin_read_from_memory(&image, bytes.data(), bytes.size())) return {};
  Picture picture;
  constexpr uint64_t kMostPixelsPerByte = 8 * 1032;  // one bit each, packed as tightly as can be
  // Checked before any pixel memory is allocated, in 64 bits so that the product cannot wrap. A
  // file of 1000 bytes may claim at most 8,256,000 pixels; 4000 x 4000 is refused.
  if (IsPictureSize(image.width, image.height) &&
      uint64_t{image.width} * image.height <= kMostPixelsPerByte * bytes.size()) {
    // The format is set between the two calls, because the first one fills in the file's own.
    // Blue, green, red, alpha in memory read as one little-endian number with alpha on top.
    image.format = PNG_FORMAT_BGRA;
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // else 16 bits count as linear and come out pale
    picture = {static_cast<int32_t>(image.width), static_cast<int32_t>(image.height),
               std::vector<uint32_t>(size_t{image.width} * image.height)};
    // A failure midway may leave some rows filled, so the whole picture is dropped.
    if (!png.png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr)) picture = {};
  }
  // Needed where the size was refused and the reading never finished; after a finished read there
  // is nothing left to free.
  png.png_image_free(&image);
  return picture;
}

// ---- Device-independent bitmaps

enum : uint32_t { kPlain = 0, kRunLength8 = 1, kRunLength4 = 2, kMasks = 3 };

// The old short header has neither compression nor colour count; both then stay 0, which means
// plain rows and a full palette.
struct DibHeader {
  uint32_t size;
  int32_t width, height;  // a negative height: rows from the top
  uint32_t bits, compression, colors;
};
constexpr uint32_t kOldHeader = 12, kHeader = 40;

// Returns a channel of a pixel of 16 or 32 bits, stretched to 8 bits.
uint32_t Channel(uint32_t pixel, uint32_t mask) {
  // Counting the trailing zeros of 0 is undefined, so an absent channel ends here.
  if (mask == 0) return 0;
  const int shift = __builtin_ctz(mask);
  const uint64_t most = mask >> shift;
  // With mask 0x7C00 and pixel 0x4000 the value is 16 of at most 31, giving 16 * 255 / 31 = 131.
  // The product needs 64 bits when a mask is wide.
  return static_cast<uint32_t>(uint64_t{(pixel & mask) >> shift} * 255 / most);
}

// Good for a single Read(), which moves the picture out. It keeps only a view, so the bytes must
// outlive it.
class DibReader {
 public:
  // `bytes` begins with the header. `pixels_at`: where the rows begin; 0: right after the palette.
  DibReader(std::span<const uint8_t> bytes, size_t pixels_at) : bytes_(bytes), pixels_at_(pixels_at) {}

  Picture Read() {
    if (!ReadHeader() || !ReadColors()) return {};
    picture_ = {header_.width, std::abs(header_.height), {}};
    const bool is_run_length = header_.compression == kRunLength8 || header_.compression == kRunLength4;
    // Plain rows must all be present before memory is taken for them. Runs may end early, so they
    // are checked while being read.
    if (!is_run_length && !HasAllRows()) return {};
    // Pixels that the runs skip or never reach stay opaque black.
    picture_.pixels.resize(size_t(picture_.width) * picture_.height, kOpaque);
    is_run_length ? ReadRuns() : ReadRows();
    return std::move(picture_);
  }

 private:
  bool ReadHeader();
  bool ReadColors();
  // Rows are padded to a multiple of 4 bytes: 5 pixels of 24 bits fill 15 bytes and take up 16.
  size_t RowSize() const { return (size_t(header_.width) * header_.bits + 31) / 32 * 4; }
  bool HasAllRows() const {
    // The first comparison keeps the subtraction in the second from wrapping below zero.
    return pixels_at_ <= bytes_.size() && RowSize() * picture_.height <= bytes_.size() - pixels_at_;
  }
  uint32_t* Row(int32_t index) {  // counts rows in the order in which they are stored
    // With 10 rows stored from the bottom up, stored row 0 is picture row 9.
    const int32_t y = header_.height > 0 ? picture_.height - 1 - index : index;
    return &picture_.pixels[size_t(y) * picture_.width];
  }
  void ReadRows();
  void ReadRuns();
  uint32_t PixelAt(const uint8_t* row, int32_t x) const;

  const std::span<const uint8_t> bytes_;
  size_t pixels_at_;
  DibHeader header_{};
  std::array<uint32_t, 3> masks_{};      // red, green, blue
  std::array<uint32_t, 256> palette_{};  // as pixels
  Picture picture_;
};

bool DibReader::ReadHeader() {
  if (bytes_.size() < kOldHeader) return false;
  header_.size = ReadNumber(bytes_, 0, 4);
  if (header_.size == kOldHeader) {
    // This header has 16-bit sizes without a sign, so its rows always run from the bottom up.
    header_.width = static_cast<int32_t>(ReadNumber(bytes_, 4, 2));
    header_.height = static_cast<int32_t>(ReadNumber(bytes_, 6, 2));
    header_.bits = ReadNumber(bytes_, 10, 2);
  } else {
    // Guarantees the 40 bytes read below, and that the colours start within the data.
    if (header_.size < kHeader || header_.size > bytes_.size()) return false;
    header_.width = static_cast<int32_t>(ReadNumber(bytes_, 4, 4));
    header_.height = static_cast<int32_t>(ReadNumber(bytes_, 8, 4));
    header_.bits = ReadNumber(bytes_, 14, 2);
    header_.compression = ReadNumber(bytes_, 16, 4);
    header_.colors = ReadNumber(bytes_, 32, 4);
  }
  // Widened to 64 bits first, as the lowest 32-bit height has no positive counterpart in 32 bits.
  if (!IsPictureSize(header_.width, std::abs(int64_t{header_.height}))) return false;
  // PixelAt() and ReadRuns() rely on these pairs and do not test the depth again.
  switch (header_.compression) {
    case kPlain:
      return header_.bits == 1 || header_.bits == 4 || header_.bits == 8 || header_.bits == 16 ||
             header_.bits == 24 || header_.bits == 32;
    case kRunLength8:
      return header_.bits == 8;
    case kRunLength4:
      return header_.bits == 4;
    case kMasks:
      return header_.bits == 16 || header_.bits == 32;
  }
  return false;
}

// Reads the masks and the palette that follow the header. A longer header holds the masks itself.
bool DibReader::ReadColors() {
  size_t at = header_.size;
  // Defaults for plain pixels: 5 bits a channel at 16 bits, otherwise 8 bits a channel.
  masks_ = header_.bits == 16 ? std::array<uint32_t, 3>{0x7C00, 0x3E0, 0x1F}
                              : std::array<uint32_t, 3>{0xFF0000, 0xFF00, 0xFF};
  if (header_.compression == kMasks) {
    if (bytes_.size() < kHeader + 12) return false;
    for (size_t i = 0; i < 3; ++i) masks_[i] = ReadNumber(bytes_, kHeader + 4 * i, 4);
    // Masks lie at offset 40 in either case. After a 40-byte header the palette moves on to 52; a
    // header of 108 bytes already contains them, so it stays at 108.
    at = std::max<size_t>(at, kHeader + 12);
  }
  const size_t entry_size = header_.size == kOldHeader ? 3 : 4;
  size_t colors = header_.colors;
  if (header_.bits <= 8) {
    const size_t most = size_t{1} << header_.bits;
    // No count means a full palette, 16 entries for 4 bits; a larger count is cut to that. Above 8
    // bits the count only tells how much to skip.
    colors = colors == 0 ? most : std::min(colors, most);
  }
  // `at` cannot be past the end here, and dividing avoids a product that might overflow.
  if (colors > (bytes_.size() - at) / entry_size) return false;
  for (size_t i = 0; i < std::min(colors, palette_.size()); ++i)
    palette_[i] = kOpaque | ReadNumber(bytes_, at + i * entry_size, 3);
  if (pixels_at_ == 0) pixels_at_ = at + colors * entry_size;
  return true;
}

// Any index of up to 8 bits fits the palette array; one without an entry in the file gives 0.
uint32_t DibReader::PixelAt(const uint8_t* row, int32_t x) const {
  switch (header_.bits) {
    case 1:
      // The highest bit is the leftmost pixel: x = 10 is bit 5 of byte 1.
      return palette_[row[x / 8] >> (7 - x % 8) & 1];
    case 4:
      return palette_[x % 2 ? row[x / 2] & 15 : row[x / 2] >> 4];
    case 8:
      return palette_[row[x]];
    case 24:
      return kOpaque | ReadNumber({row + 3 * size_t(x), 3}, 0, 3);
  }
  // Only 16 and 32 bits are left. The result is opaque whatever the bits outside the masks hold.
  const size_t size = header_.bits / 8;
  const uint32_t pixel = ReadNumber({row + size * x, size}, 0, size);
  return kOpaque | Channel(pixel, masks_[0]) << 16 | Channel(pixel, masks_[1]) << 8 |
         Channel(pixel, masks_[2]);
}

void DibReader::ReadRows() {
  for (int32_t i = 0; i < picture_.height; ++i) {
    const uint8_t* source = bytes_.data() + pixels_at_ + i * RowSize();
    uint32_t* row = Row(i);
    for (int32_t x = 0; x < picture_.width; ++x) row[x] = PixelAt(source, x);
  }
}

// Reads pairs of bytes: a count and a colour (with 4 bits two colours in turn), or 0 and a command: 0 end of
// the row, 1 end of the picture, 2 a step to the right and up, else that many colours as they stand.
void DibReader::ReadRuns() {
  const bool has_halves = header_.compression == kRunLength4;
  int64_t x = 0, row = 0;
  auto put = [&](uint32_t color) {
    // Colours beyond the edge are dropped, but x still moves on, so the rest of the data keeps its
    // meaning.
    if (x < picture_.width && row < picture_.height) Row(static_cast<int32_t>(row))[x] = palette_[color];
    ++x;
  };
  auto color_of = [&](uint8_t byte, uint32_t i) {
    // A byte of 0x3A repeated four times gives the colours 3, 10, 3, 10.
    return has_halves ? (i % 2 ? byte & 15 : byte >> 4) : byte;
  };
  // Data that stops without an end command keeps what has been painted so far.
  for (size_t at = pixels_at_; at + 2 <= bytes_.size() && row < picture_.height;) {
    const uint8_t count = bytes_[at], value = bytes_[at + 1];
    at += 2;
    if (count > 0) {
      for (uint32_t i = 0; i < count; ++i) put(color_of(value, i));
    } else if (value == 0) {
      x = 0;
      ++row;
    } else if (value == 1) {
      return;
    } else if (value == 2) {
      if (at + 2 > bytes_.size()) return;
      x += bytes_[at];
      row += bytes_[at + 1];
      at += 2;
    } else {
      const size_t size = has_halves ? (value + 1u) / 2 : value;
      if (size > bytes_.size() - at) return;
      for (uint32_t i = 0; i < value; ++i) put(color_of(bytes_[at + (has_halves ? i / 2 : i)], i));
      // Literal colours are padded to an even number of bytes: 5 colours of 4 bits take 3 bytes
      // and skip 4.
      at += (size + 1) / 2 * 2;
    }
  }
}

}  // namespace

Picture ReadPicture(std::span<const uint8_t> bytes) {
  constexpr uint8_t kPngMark[] = {0x89, 'P', 'N', 'G'};
  if (bytes.size() >= sizeof kPngMark && std::memcmp(bytes.data(), kPngMark, sizeof kPngMark) == 0)
    return ReadPng(bytes);
  constexpr size_t kFileHeader = 14;
  if (bytes.size() < kFileHeader || bytes[0] != 'B' || bytes[1] != 'M') return DibReader(bytes, 0).Read();
  const uint32_t pixels_at = ReadNumber(bytes, 10, 4);
  // The offset counts from the start of the file, so 54 becomes 40 after the file header. Exactly
  // 14 would become 0, which the reader takes as "right after the palette".
  if (pixels_at <= kFileHeader) return {};
  return DibReader(bytes.subspan(kFileHeader), pixels_at - kFileHeader).Read();
}

std::vector<uint8_t> WritePng(const Picture& picture) {
  const Png& png = ThePng();
  if (!png || picture.pixels.empty()) return {};
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = static_cast<uint32_t>(picture.width);
  image.height = static_cast<uint32_t>(picture.height);
  image.format = PNG_FORMAT_BGRA;
  // An upper limit for the result. The write call replaces it with the true size, to which the
  // buffer is cut afterwards.
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::vector<uint8_t> bytes(size);
  const bool is_written =
      png.png_image_write_to_memory(&image, bytes.data(), &size, 0, picture.pixels.data(), 0, nullptr);
  bytes.resize(is_written ? size : 0);
  return bytes;
}

// Writes a 40-byte header and 32-bit rows without a file header, a form that ReadPicture() takes
// as a bare bitmap.
std::vector<uint8_t> WriteDib(const Picture& picture) {
  std::vector<uint8_t> bytes;
  if (picture.pixels.empty()) return bytes;
  auto write = [&](uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<uint8_t>(value >> shift));
  };
  const auto width = static_cast<uint32_t>(picture.width), height = static_cast<uint32_t>(picture.height);
  bytes.reserve(kHeader + picture.pixels.size() * 4);
  // Ten numbers of 4 bytes make up the header. The fourth packs two 16-bit fields: 1 plane below,
  // 32 bits a pixel above.
  for (uint32_t value :
       {kHeader, width, height, 32u << 16 | 1, uint32_t{kPlain}, width * height * 4, 0u, 0u, 0u, 0u})
    write(value);
  // The positive height promises rows from the bottom up, so the last one goes first. Rows of
  // 32-bit pixels need no padding.
  for (uint32_t y = height; y-- > 0;)
    for (uint32_t x = 0; x < width; ++x) write(picture.pixels[size_t{y} * width + x] & ~kOpaque);
  return bytes;
}

}  // namespace platform
