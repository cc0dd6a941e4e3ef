// Data blobs: bytes with a kind and a word of flags, on their way between the repository, files and the
// picture control. A blob belongs to the data instance, has one or more owners, and never changes its bytes.
//
// These functions work without the module's initialiser. For a null handle they return 0 or null, for a stale
// one kBadHandle, 0 or null. A place for a status may be null. Arguments without a name mean nothing.
#pragma once

#include "platform/base.h"
#include "platform/desktop/geometry.h"
#include "zqkrnl/base.h"

struct _BufFileS;
struct _FVSqlS;

namespace siblings {

using BlobHandle = struct BlobTag*;

enum : uint32_t {
  kBlobBitmap = 3,  // a bitmap file
  kBlobData = 5,
  kBlobPng = 200,
  // Pictures that are known but not shown.
  kBlobJpeg = 201,
  kBlobGif = 202,
  kBlobTiff = 203,
  kBlobIcon = 204,
  kBlobMetafile = 205,
};
inline constexpr uint32_t kBlobOwnedByRecord = 1;  // flag: a repository-blob record holds it

// ---- Making. The caller is the first owner of the new blob. A failure returns null, with its reason in the
// status.

BlobHandle BlobFromMemH(const void* bytes, uint32_t length, uint32_t kind, ResultCode* status);
// Runs a SELECT of chunks and their numbers, whose inputs are bound already, and joins the chunks by number.
// The first bytes tell the blob's kind. The status is kNotFound when there is no row.
BlobHandle BlobFromCursorH(_FVSqlS* cursor, uint32_t, uint32_t, ResultCode* status);
// Reads, without decompression, a blob that BlobToFileF has written. The status is kBadVersion for anything
// else.
BlobHandle BlobFromFileH(_BufFileS* file, ResultCode* status);

// Runs an INSERT for each chunk, and one for an empty blob; numbers begin with 1. Stops at the first failure.
ResultCode BlobToCursorF(BlobHandle blob, _FVSqlS* cursor, uint32_t, uint32_t, const char16_t* number_name,
                         const char16_t* chunk_name, uint32_t chunk_size);
ResultCode BlobToFileF(BlobHandle blob, _BufFileS* file);

// Adds an owner. Returns the blob, or null when it is gone.
BlobHandle BlobRetainH(BlobHandle blob);
// Takes an owner away; without any, the blob is destroyed. The module's clean-up destroys all blobs: a call
// after it returns 0.
ResultCode BlobFreeF(BlobHandle blob);

uint32_t BlobGetKindU(BlobHandle blob);
uint32_t BlobGetFlagsU(BlobHandle blob);
void BlobSetFlagsV(BlobHandle blob, uint32_t flags);

void BlobPrepareV(BlobHandle blob);  // has nothing to do: the bytes are always in memory
// Gives the bytes as a block of global memory. It stays the blob's, at one address, and can be locked even
// when it is empty.
ResultCode BlobGetMemF(BlobHandle blob, platform::Handle* memory, uint32_t* size);

// ---- Pictures. What is transparent in them is shown on white.

// Decodes the picture and keeps it until BlobReleaseV. Returns kBadFileType for a kind that is no picture,
// kInvalidDataFormat for a damaged one.
ResultCode BlobLoadF(BlobHandle blob);
void BlobReleaseV(BlobHandle blob);  // drops only the decoded picture
// Returns a copy of the picture as a bitmap, which the caller deletes; null when there is none to show.
platform::Handle BlobMakeBitmapH(BlobHandle blob);

ResultCode BlobDrawBitmapF(platform::Handle context, const platform::Rect& area, platform::Handle bitmap);
inline constexpr uint32_t kBlobDrawFitted = 4;  // in proportion, centred, made smaller when it must be
// Draws the picture. Returns kBadParameter for any other mode than these. A picture that is known but not
// shown draws nothing.
ResultCode BlobDrawF(platform::Handle context, const platform::Rect& area, BlobHandle blob, uint32_t mode);

// ---- The picture control. It also takes WM_COPY, WM_CUT and WM_PASTE.

inline constexpr const char16_t* kBlobControlClass = u"BLOBCTL";

enum : uint32_t {
  kBlobControlGet = 2024,      // returns its blob, which stays the control's
  kBlobControlSet = 2025,      // lParam: a blob, of which it becomes an owner, or 0
  kBlobControlGetDone = 2026,  // does nothing: the blob is still used after it
  kBlobControlLayout = 2027,   // lParam: the flags below; without any, the picture is left and top
};
enum : uint32_t {
  kBlobCentredAcross = 1,
  kBlobRight = 2,
  kBlobCentredDown = 4,
  kBlobBottom = 8,
  kBlobStretched = 16,
  kBlobHorizontalBar = 256,
  kBlobVerticalBar = 512,
};

// Returns the decoded picture, which stays the blob's until BlobReleaseV; null when there is none to show.
platform::Handle BlobGetBitmapH(BlobHandle blob);

}  // namespace siblings
