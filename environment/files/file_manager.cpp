// Files and folders by name, with the kernel's result codes; text files of any encoding as UTF-16.
#include <atomic>
#include <cstring>
#include <memory>

#include "environment/files/paths.h"
#include "foundation/text/text_block.h"
#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/runtime_files.h"
#include "platform/text.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/filemgr.h"

using platform::TextEncoding;

namespace {

constexpr size_t kTooManyTextBytes = 2'147'483'644;
constexpr uint32_t kPieceSize = 64 * 1024;  // stays in the processor's cache between reading and decoding

std::atomic<uint16_t> error_mode{0};

ResultCode ResultOf(bool succeeded) { return succeeded ? kSuccess : kBadParameter; }

ResultCode HandOut(std::u16string_view text, char16_t** output, ResultCode result = kSuccess) {
  *output = NewText(text);
  return *output ? result : kOutOfMemory;
}

// Returns the current folder; empty when its path is too long.
std::u16string CurrentFolder() {
  char16_t folder[kPathSize];
  return std::u16string(folder, platform::GetCurrentDirectoryW(kPathSize, folder));
}

// Makes a text of a file's content, which may come in pieces.
class TextDecoder {
 public:
  explicit TextDecoder(TextEncoding unmarked) : encoding_(unmarked) {}

  // Takes the mark off the first piece, chooses the encoding by it, and makes room for the whole text.
  ResultCode Start(std::string_view& piece, size_t content_size) {
    const TextEncoding marked = platform::EncodingByMark(piece);
    if (marked != TextEncoding::kAnsi) encoding_ = marked;
    size_t mark = platform::MarkOf(encoding_).size(), size = content_size - mark;
    piece.remove_prefix(mark);
    if (size >= kTooManyTextBytes) return kOutOfMemory;
    text_.reset(NewText(IsUtf16() ? size / 2 : size));
    end_ = text_.get();
    return text_ ? kSuccess : kOutOfMemory;
  }

  // Decodes a piece. What it leaves of it must come again in front of the next one. An odd last byte of
  // UTF-16 is dropped.
  ResultCode Take(std::string_view& piece, bool is_last) {
    size_t size = IsUtf16() ? piece.size() & ~size_t{1} : piece.size();
    if (IsUtf8() && !is_last) size = StartOfLastCharacter(piece);
    if (size == 0) return kSuccess;
    size_t length =
        IsUtf16() ? CopyUnits(piece.data(), size / 2) : Convert(piece.data(), static_cast<int>(size));
    end_ += length;
    *end_ = 0;
    piece.remove_prefix(size);
    is_ansi_ = length == 0 && encoding_ == TextEncoding::kPlainUtf8;
    return ResultOf(length > 0);
  }

  char16_t* Release() { return text_.release(); }
  bool is_ansi() const { return is_ansi_; }  // the text was taken for UTF-8, but isn't

 private:
  bool IsUtf8() const { return encoding_ == TextEncoding::kUtf8 || encoding_ == TextEncoding::kPlainUtf8; }
  bool IsUtf16() const {
    return encoding_ == TextEncoding::kUtf16Little || encoding_ == TextEncoding::kUtf16Big;
  }

  static size_t StartOfLastCharacter(std::string_view utf8) {
    size_t start = utf8.size() - 1;
    while (start + 4 > utf8.size() && (utf8[start] & 0xC0) == 0x80) --start;
    return start;
  }

  size_t CopyUnits(const char* bytes, size_t count) {
    std::memcpy(end_, bytes, 2 * count);
    if (encoding_ == TextEncoding::kUtf16Little) return count;
    for (char16_t *unit = end_, *last = end_ + count; unit != last; ++unit) *unit = __builtin_bswap16(*unit);
    return count;
  }

  // Converts bytes, and returns the number of units. There is always room for these, since no byte gives more
  // than one.
  size_t Convert(const char* bytes, int size) {
    uint32_t code_page = IsUtf8() ? platform::kUtf8 : platform::kAnsi;
    return platform::MultiByteToWideChar(code_page, platform::MB_ERR_INVALID_CHARS, bytes, size, end_, size);
  }

  TextEncoding encoding_;
  bool is_ansi_ = false;
  std::unique_ptr<char16_t, decltype(&MemFreeF)> text_{nullptr, MemFreeF};
  char16_t* end_ = nullptr;
};

// Makes a text of a file's content, which `decode` hands to the decoder. Without a mark it is read as UTF-8
// if all of it can be that, else as ANSI.
template <class Decode>
ResultCode DecodeText(Decode decode, char16_t*& text) {
  TextDecoder utf8(TextEncoding::kPlainUtf8);
  ResultCode result = decode(utf8);
  text = result == kSuccess ? utf8.Release() : nullptr;
  if (!utf8.is_ansi()) return result;
  TextDecoder ansi(TextEncoding::kAnsi);
  result = decode(ansi);
  text = result == kSuccess ? ansi.Release() : nullptr;
  return result;
}

ResultCode DecodeFile(platform::Handle file, TextDecoder& decoder) {
  const uint32_t size = platform::GetFileSize(file);
  std::unique_ptr<char[]> buffer(new (std::nothrow) char[kPieceSize]);
  if (!buffer) return kOutOfMemory;
  std::string_view piece(buffer.get(), 0);
  uint32_t done = 0;
  do {
    std::memmove(buffer.get(), piece.data(), piece.size());
    uint32_t wanted = std::min(size - done, kPieceSize - static_cast<uint32_t>(piece.size())), read = 0;
    if (!platform::ReadFile(file, &buffer[piece.size()], wanted, &read) || read != wanted)
      return kBadParameter;
    piece = {buffer.get(), piece.size() + read};
    if (ResultCode result = done == 0 ? decoder.Start(piece, size) : kSuccess) return result;
    done += read;
    if (ResultCode result = decoder.Take(piece, done == size)) return result;
  } while (done < size);
  return kSuccess;
}

}  // namespace

ResultCode GetFileAttrF(const char16_t* path, uint32_t* attributes) {
  if (!attributes) return kBadParameter;
  *attributes = path ? platform::GetFileAttributesW(path) : platform::kNoFileValue;
  return ResultOf(*attributes != platform::kNoFileValue);
}

ResultCode SetFileAttrF(const char16_t* path, uint32_t attributes) {
  return ResultOf(path && platform::SetFileAttributesW(path, attributes));
}

ResultCode FileSizeF(const char16_t* path, uint32_t* size) {
  platform::FileStatus status;
  if (!path || !size || platform::_wstat(path, status) != 0) return kBadParameter;
  *size = status.size;
  return kSuccess;
}

ResultCode FileDateTimeF(const char16_t* path, char16_t** text, uint32_t kind) {
  if (!text) return kBadParameter;
  *text = nullptr;
  platform::FindData found;
  if (!path || kind < kTimeOfAccess || kind > kTimeOfCreation || !platform::DescribeFile(path, found))
    return kBadParameter;
  constexpr uint32_t kSize = 20;
  *text = NewText(kSize - 1);
  if (!*text) return kOutOfMemory;

  const platform::FileTime times[] = {found.access, found.write, found.creation};
  platform::SystemTime local;
  if (platform::_localtime64_s(local, platform::ToMoment(times[kind - kTimeOfAccess]).seconds) != 0)
    return kBadParameter;
  char16_t date[kSize];
  DatCnvYMDToDateStrV(local.year, local.month, local.day, kYearMonthDay, date, kSize);
  platform::FormatText(*text, kSize, u"%s %02d:%02d:%02d", date, local.hour, local.minute, local.second);
  return kSuccess;
}

ResultCode DelFileF(const char16_t* path) { return ResultOf(path && platform::DeleteFileW(path)); }

ResultCode FileRenameF(const char16_t* old_path, const char16_t* new_path) {
  return ResultOf(old_path && new_path && platform::_wrename(old_path, new_path) == 0);
}

ResultCode FileMoveF(const char16_t* old_path, const char16_t* new_path) {
  return ResultOf(old_path && new_path && platform::MoveFileW(old_path, new_path));
}

ResultCode FileCopyF(const char16_t* source, const char16_t* destination, bool fail_if_exists) {
  return ResultOf(source && destination && platform::CopyFileW(source, destination, fail_if_exists));
}

ResultCode MkDirF(const char16_t* path) { return ResultOf(path && platform::CreateDirectoryW(path)); }
ResultCode RmDirF(const char16_t* path) { return ResultOf(path && platform::RemoveDirectoryW(path)); }
ResultCode ChgDirF(const char16_t* path) { return ResultOf(path && platform::SetCurrentDirectoryW(path)); }

ResultCode CurDirF(char16_t** folder) {
  if (!folder) return kBadParameter;
  *folder = nullptr;
  std::u16string current = CurrentFolder();
  return current.empty() ? kBadParameter : HandOut(current, folder);
}

ResultCode CurDriveF(char16_t** letter) {
  if (!letter) return kBadParameter;
  std::u16string current = CurrentFolder();
  size_t colon = current.find(u':');
  return colon == current.npos ? HandOut(u"", letter, kBadParameter)
                               : HandOut(current.substr(0, colon), letter);
}

ResultCode ChgDriveF(char16_t* drive) {
  const char16_t* colon = drive ? platform::wcschr(drive, u':') : nullptr;
  if (!colon) return kBadParameter;
  drive[colon - drive] = 0;
  return ResultOf(platform::_wchdrive(platform::toupper(drive[0]) - u'A' + 1) == 0);
}

void FileMgrSetErrorModeV(uint16_t mode) { error_mode = mode; }
uint16_t FileMgrGetErrorModeUn() { return error_mode; }

char16_t* FileReadAllTextPsz(const char16_t* path, ResultCode* status) {
  using namespace platform;
  const auto read = [&](TextDecoder& decoder) -> ResultCode {
    Handle file = path ? CreateFileW(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING) : kInvalidHandle;
    if (file == kInvalidHandle) return kNotFound;
    const ResultCode result = DecodeFile(file, decoder);
    CloseHandle(file);
    return result;
  };
  char16_t* text;
  const ResultCode result = DecodeText(read, text);
  if (status) *status = result;
  return text;
}

char16_t* FileGetTextFromFileContentPsz(const void* bytes, uint32_t size, uint64_t, uint64_t) {
  if (!bytes && size > 0) return nullptr;
  const auto decode = [&](TextDecoder& decoder) {
    std::string_view content(static_cast<const char*>(bytes), size);
    const ResultCode result = decoder.Start(content, size);
    return result ? result : decoder.Take(content, true);
  };
  char16_t* text;
  DecodeText(decode, text);
  return text;
}
