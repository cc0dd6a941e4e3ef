// Data blobs. In a file a blob is    u32 mark | u32 kind | u32 length | bytes
#include "siblings/blobs.h"

#include <algorithm>
#include <cstring>

#include "platform/desktop/graphics.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "siblings/common/module.h"
#include "siblings/database.h"
#include "siblings/tasks.h"
#include "zqkrnl/file.h"

namespace siblings {

namespace {

using namespace std::string_view_literals;
using platform::Handle;
using platform::Rect;

constexpr uint32_t kFileMark = 0x424F4C42;  // "BLOB"

struct FileHeader {
  uint32_t mark, kind, length;
};
static_assert(sizeof(FileHeader) == 12);

struct Blob {
  Blob(uint32_t its_length, uint32_t its_kind)
      : memory(platform::GlobalAlloc(platform::GMEM_MOVEABLE, its_length)),
        bytes(static_cast<uint8_t*>(platform::GlobalLock(memory))),
        length(its_length),
        kind(its_kind) {
    platform::GlobalUnlock(memory);
  }
  Blob(const Blob&) = delete;
  ~Blob() {
    DropBitmap();
    platform::GlobalFree(memory);
  }
  void DropBitmap() {
    if (bitmap) platform::DeleteObject(std::exchange(bitmap, nullptr));
  }

  const Handle memory;
  uint8_t* const bytes;  // null without memory
  const uint32_t length;
  uint32_t kind, flags = 0, owners = 1;
  Handle bitmap = nullptr;
  bool is_damaged = false;  // found out once, not at every painting
};

using Blobs = LiveObjects<Blob, BlobHandle>;
InstanceBlocks<Blobs> blocks;

Blob* Find(BlobHandle handle) {
  Blobs* blobs = blocks.Current();
  return blobs ? blobs->Find(handle) : nullptr;
}

std::unique_ptr<Blob> NewBlob(size_t length, uint32_t kind) {
  AskForMemory();
  auto blob = length <= UINT32_MAX ? std::make_unique<Blob>(static_cast<uint32_t>(length), kind) : nullptr;
  if (!blob || !blob->bytes) throw std::bad_alloc();
  return blob;
}

// Returns the handle of the blob that `fill` makes, or null, with the failure in the status.
template <class Fill>
BlobHandle Make(ResultCode* status, Fill fill) {
  BlobHandle handle = nullptr;
  ResultCode result = Attempt([&]() -> ResultCode {
    std::unique_ptr<Blob> blob;
    if (ResultCode failure = fill(blob)) return failure;
    if (!blocks.Current() && blocks.Make(MisGetCurDataInstIdU()) != kSuccess) return kOutOfMemory;
    handle = blocks.Current()->Add(std::move(blob));
    return kSuccess;
  });
  if (status) *status = result;
  return handle;
}

uint32_t KindOf(std::string_view bytes) {
  constexpr std::pair<std::string_view, uint32_t> kMarks[] = {
      {"BM", kBlobBitmap},         {"\x89PNG\r\n\x1A\n", kBlobPng},
      {"\xFF\xD8\xFF", kBlobJpeg}, {"GIF8", kBlobGif},
      {"II*\0"sv, kBlobTiff},      {"MM\0*"sv, kBlobTiff},
      {"\0\0\1\0"sv, kBlobIcon},   {"\xD7\xCD\xC6\x9A", kBlobMetafile},
  };
  for (auto [mark, kind] : kMarks) {
    if (bytes.starts_with(mark)) return kind;
  }
  return kBlobData;
}

// Lends memory to cursors: none of them keeps its address beyond this scope.
struct LentToCursor {
  ~LentToCursor() { DbForgetBufV(address, size); }
  const void* address;
  size_t size;
};

struct Chunk {
  int64_t number;
  size_t start, size;  // in the bytes as they were fetched
};

// Fetches all chunks. Their column gets no buffer, so that none is cut, however long it is.
ResultCode FetchChunks(_FVSqlS* cursor, std::vector<Chunk>& chunks, std::string& fetched) {
  constexpr uint32_t kDigits = 20;
  char16_t number[kDigits + 1] = {};
  const LentToCursor lent{number, sizeof(number)};
  ResultCode result = DbDefineF(cursor, 1, nullptr, 0, nullptr, kFldRaw, nullptr);
  if (!result) result = DbDefineF(cursor, 2, number, kDigits, nullptr, kFldNumber, nullptr);
  if (!result) result = DbExecF(cursor);
  while (!result && !(result = DbFetchF(cursor))) {
    uint32_t size = 0;
    auto* bytes = static_cast<const char*>(DbColBytesP(cursor, 1, &size));
    chunks.push_back({platform::_wtoi64(number), fetched.size(), size});
    fetched += std::string_view(bytes, size);
  }
  return result == kNotFound && !chunks.empty() ? kSuccess : result;
}

void ShowOnWhite(platform::Picture& picture) {
  for (uint32_t& pixel : picture.pixels) {
    const uint32_t alpha = pixel >> 24;
    if (alpha == 255) continue;
    uint32_t shown = 0xFF000000;
    for (int shift : {0, 8, 16}) shown |= (255 - (255 - (pixel >> shift & 255)) * alpha / 255) << shift;
    pixel = shown;
  }
}

ResultCode Load(Blob& blob) {
  if (blob.bitmap || (blob.kind > kBlobPng && blob.kind <= kBlobMetafile)) return kSuccess;
  if (blob.kind != kBlobBitmap && blob.kind != kBlobPng) return kBadFileType;
  return Attempt([&] {
    platform::Picture picture;
    if (!blob.is_damaged) picture = platform::ReadPicture({blob.bytes, blob.length});
    blob.is_damaged = picture.pixels.empty();
    if (blob.is_damaged) return kInvalidDataFormat;
    ShowOnWhite(picture);
    blob.bitmap = platform::CreateBitmapFromPicture(picture);
    return blob.bitmap ? kSuccess : kOutOfMemory;
  });
}

ResultCode Stretch(Handle context, const Rect& area, Handle bitmap) {
  using namespace platform;
  BitmapInfo info;
  if (!GetObjectW(bitmap, info)) return bitmap ? kBadHandle : kSuccess;
  Handle source = CreateCompatibleDC(context);
  if (!source) return kOutOfMemory;
  SelectObject(source, bitmap);
  bool is_drawn = StretchBlt(context, area.left, area.top, area.Width(), area.Height(), source, 0, 0,
                             info.width, info.height, SRCCOPY);
  DeleteDC(source);
  return is_drawn ? kSuccess : kBadParameter;
}

Rect Fitted(int64_t width, int64_t height, const Rect& area) {
  if (width > area.Width() || height > area.Height()) {
    const bool is_wider = width * area.Height() >= height * area.Width();
    std::tie(width, height) = std::pair<int64_t, int64_t>(
        is_wider ? area.Width() : std::max<int64_t>(1, width * area.Height() / height),
        is_wider ? std::max<int64_t>(1, height * area.Width() / width) : area.Height());
  }
  const Rect place{0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
  return place.MovedBy(area.left + (area.Width() - place.right) / 2,
                       area.top + (area.Height() - place.bottom) / 2);
}

}  // namespace

ResultCode BlobInitTaskF(uint32_t instance) { return blocks.Make(instance); }

void BlobCleanUpTaskV(uint32_t flag) {
  std::unique_ptr<Blobs> blobs = blocks.Take();
  if (blobs && flag != 0) Abandon(std::move(blobs));
}

// ---- Making and storing

BlobHandle BlobFromMemH(const void* bytes, uint32_t length, uint32_t kind, ResultCode* status) {
  BlobHandle made = Make(status, [&](std::unique_ptr<Blob>& blob) {
    if (!bytes && length > 0) return kBadParameter;
    blob = NewBlob(length, kind);
    std::copy_n(static_cast<const uint8_t*>(bytes), length, blob->bytes);
    return kSuccess;
  });
  return made;
}

BlobHandle BlobFromCursorH(_FVSqlS* cursor, uint32_t, uint32_t, ResultCode* status) {
  BlobHandle made = Make(status, [&](std::unique_ptr<Blob>& blob) -> ResultCode {
    std::vector<Chunk> chunks;
    std::string fetched;
    if (ResultCode result = FetchChunks(cursor, chunks, fetched)) return result;
    std::ranges::stable_sort(chunks, {}, &Chunk::number);
    blob = NewBlob(fetched.size(), kBlobData);
    auto* next = reinterpret_cast<char*>(blob->bytes);
    for (const Chunk& chunk : chunks) next += fetched.copy(next, chunk.size, chunk.start);
    blob->kind = KindOf({reinterpret_cast<const char*>(blob->bytes), blob->length});
    return kSuccess;
  });
  return made;
}

BlobHandle BlobFromFileH(_BufFileS* file, ResultCode* status) {
  BlobHandle made = Make(status, [&](std::unique_ptr<Blob>& blob) {
    if (!FileValidHndH(file)) return kBadHandle;
    FileHeader header;
    if (FileReadNUncompressedByteF(file, &header, sizeof(header)) != kSuccess || header.mark != kFileMark ||
        uint64_t{FileGetFilePosL(file)} + header.length > FileGetSizeUl(file))
      return kBadVersion;
    blob = NewBlob(header.length, header.kind);
    return FileReadNUncompressedByteF(file, blob->bytes, blob->length) == kSuccess ? kSuccess : kBadVersion;
  });
  return made;
}

ResultCode BlobToCursorF(BlobHandle handle, _FVSqlS* cursor, uint32_t, uint32_t, const char16_t* number_name,
                         const char16_t* chunk_name, uint32_t chunk_size) {
  return Operate(Find(handle), handle, [&](Blob& blob) -> ResultCode {
    if (chunk_size == 0) return kBadParameter;
    char16_t digits[12];
    const LentToCursor lent[] = {{digits, sizeof(digits)}, {blob.bytes, size_t{blob.length} + 1}};
    for (uint32_t done = 0, number = 1;; ++number) {
      const uint32_t size = std::min(chunk_size, blob.length - done);
      platform::FormatText(digits, std::size(digits), u"%u", number);
      ResultCode result = DbBindF(cursor, number_name, kFldNumber, digits, 0);
      if (!result) result = DbBindF(cursor, chunk_name, kFldRaw, blob.bytes + done, size);
      if (!result) result = DbExecF(cursor);
      if (!result && !Find(handle)) result = kBadHandle;
      if (result || (done += size) == blob.length) return result;
    }
  });
}

ResultCode BlobToFileF(BlobHandle handle, _BufFileS* file) {
  return Operate(Find(handle), handle, [&](Blob& blob) {
    if (!FileValidHndH(file)) return kBadHandle;
    const FileHeader header{kFileMark, blob.kind, blob.length};
    bool is_written = FileWriteNUncompressedByteF(file, &header, sizeof(header)) == kSuccess &&
                      FileWriteNUncompressedByteF(file, blob.bytes, blob.length) == kSuccess;
    return is_written ? kSuccess : kDestinationFull;
  });
}

// ---- Owners and contents

BlobHandle BlobRetainH(BlobHandle handle) {
  Blob* blob = Find(handle);
  if (!blob) return nullptr;
  blob->owners += 1;
  return handle;
}

ResultCode BlobFreeF(BlobHandle handle) {
  if (!blocks.Current()) return kSuccess;
  return Operate(Find(handle), handle, [&](Blob& blob) {
    if (--blob.owners == 0) blocks.Current()->Remove(handle);
    return kSuccess;
  });
}

uint32_t BlobGetKindU(BlobHandle handle) {
  Blob* blob = Find(handle);
  return blob ? blob->kind : 0;
}

uint32_t BlobGetFlagsU(BlobHandle handle) {
  Blob* blob = Find(handle);
  return blob ? blob->flags : 0;
}

void BlobSetFlagsV(BlobHandle handle, uint32_t flags) {
  if (Blob* blob = Find(handle)) blob->flags = flags;
}

void BlobPrepareV(BlobHandle) {}

ResultCode BlobGetMemF(BlobHandle handle, Handle* memory, uint32_t* size) {
  Blob* blob = Find(handle);
  if (memory) *memory = blob ? blob->memory : nullptr;
  if (size) *size = blob ? blob->length : 0;
  return Operate(blob, handle, [](Blob&) { return kSuccess; });
}

// ---- Pictures

ResultCode BlobLoadF(BlobHandle handle) { return Operate(Find(handle), handle, Load); }

void BlobReleaseV(BlobHandle handle) {
  if (Blob* blob = Find(handle)) blob->DropBitmap();
}

Handle BlobGetBitmapH(BlobHandle handle) {
  Blob* blob = Find(handle);
  return blob && Load(*blob) == kSuccess ? blob->bitmap : nullptr;
}

Handle BlobMakeBitmapH(BlobHandle handle) {
  Handle bitmap = nullptr;
  Attempt([&] {
    bitmap = platform::CreateBitmapFromPicture(platform::GetBitmapPicture(BlobGetBitmapH(handle)));
    return kSuccess;
  });
  return bitmap;
}

ResultCode BlobDrawBitmapF(Handle context, const Rect& area, Handle bitmap) {
  return Attempt([&] { return Stretch(context, area, bitmap); });
}

ResultCode BlobDrawF(Handle context, const Rect& area, BlobHandle handle, uint32_t mode) {
  return Operate(Find(handle), handle, [&](Blob& blob) -> ResultCode {
    if (mode != kBlobDrawFitted) return kBadParameter;
    if (ResultCode result = Load(blob)) return result;
    platform::BitmapInfo info;
    if (area.IsEmpty() || !platform::GetObjectW(blob.bitmap, info)) return kSuccess;
    return Stretch(context, Fitted(info.width, info.height, area), blob.bitmap);
  });
}

}  // namespace siblings
