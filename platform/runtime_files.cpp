#include "platform/runtime_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <utility>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/sharing.h"
#include "platform/text.h"

namespace platform {
namespace {

int Answer(bool succeeded) {
  if (succeeded) return 0;
  errno = ErrnoFromError(GetLastError());
  return -1;
}

uint32_t LetsOthers(int sharing) {
  if (sharing == _SH_DENYRW) return 0;
  return sharing == _SH_DENYWR ? uint32_t{kReading} : kReading | kWriting;
}

constexpr size_t kBlockSize = 16 * 1024;

constexpr TextEncoding kMarkedEncodings[] = {TextEncoding::kUtf8, TextEncoding::kUtf16Little,
                                             TextEncoding::kUtf16Big};

bool HasSurrogateAlone(std::u16string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    if (IsPairAt(text, i)) {
      ++i;
    } else if (IsFirstHalf(text[i]) || IsSecondHalf(text[i])) {
      return true;
    }
  }
  return false;
}

}  // namespace

// ---- Descriptors

int _wsopen(const char16_t* path, int flags, int sharing, int permission) {
  const int access = flags & (_O_WRONLY | _O_RDWR);
  const int descriptor = OpenShared({.path = path,
                                     .access = access == _O_RDWR     ? kReading | kWriting
                                               : access == _O_WRONLY ? uint32_t{kWriting}
                                                                     : uint32_t{kReading},
                                     .lets_others = LetsOthers(sharing),
                                     .making = flags & _O_CREAT ? Making::kWhenMissing : Making::kNever,
                                     .empties = (flags & _O_TRUNC) != 0,
                                     .new_file_mode = permission & _S_IWRITE ? 0666u : 0444u});
  return descriptor < 0 ? Answer(false) : descriptor;
}

int _read(int descriptor, void* buffer, uint32_t size) {
  size_t moved;
  return ReadDescriptor(descriptor, buffer, std::min<size_t>(size, INT_MAX), moved) ? static_cast<int>(moved)
                                                                                    : Answer(false);
}

int _write(int descriptor, const void* data, uint32_t size) {
  size_t moved;
  return WriteDescriptor(descriptor, data, std::min<size_t>(size, INT_MAX), moved) ? static_cast<int>(moved)
                                                                                   : Answer(false);
}

int64_t _lseek(int descriptor, int64_t offset, int origin) {
  const int64_t position = lseek(descriptor, offset, origin);
  return position < 0 ? Answer(Fail(ErrorFromErrno(errno))) : position;
}

int _chsize(int descriptor, int64_t size) { return Answer(ResizeDescriptor(descriptor, size)); }

int _close(int descriptor) { return Answer(CloseDescriptor(descriptor)); }

// ---- Names

int _wrename(const char16_t* old_path, const char16_t* new_path) {
  return Answer(MoveFileW(old_path, new_path));
}

int _wremove(const char16_t* path) { return Answer(DeleteFileW(path)); }

int _wstat(const char16_t* path, FileStatus& status) {
  FindData data;
  if (!DescribeFile(path, data)) return Answer(false);
  if (data.size_high != 0) return Answer(Fail(kErrorGeneralFailure));
  status = {data.size_low, ToMoment(data.access), ToMoment(data.write), ToMoment(data.creation)};
  return 0;
}

int _wutime(const char16_t* path, const Moment& access, const Moment& write) {
  const HostPath host = ToHostPath(path, PathUse::kExisting);
  if (!host) return Answer(Fail(host.error));
  if (Planned(Operation::kSetTimes, FullPath(path)).fails) return Answer(false);
  const timespec times[2] = {{access.seconds, access.nanoseconds}, {write.seconds, write.nanoseconds}};
  return Answer(utimensat(AT_FDCWD, host.path.c_str(), times, 0) == 0 || Fail(ErrorFromErrno(errno)));
}

int _localtime64_s(SystemTime& local, int64_t seconds) {
  FileTime time;
  constexpr int64_t kFarAway = int64_t{1} << 39;  // beyond the years that a SystemTime holds
  if (seconds >= 0 && seconds < kFarAway && FileTimeToLocalFileTime(ToFileTime({seconds}), time) &&
      FileTimeToSystemTime(time, local))
    return 0;
  errno = EINVAL;
  return EINVAL;
}

// ---- Encodings

std::string_view MarkOf(TextEncoding encoding) {
  switch (encoding) {
    case TextEncoding::kUtf8:
      return "\xEF\xBB\xBF";
    case TextEncoding::kUtf16Little:
      return "\xFF\xFE";
    case TextEncoding::kUtf16Big:
      return "\xFE\xFF";
    case TextEncoding::kAnsi:
    case TextEncoding::kPlainUtf8:
      break;
  }
  return {};
}

TextEncoding EncodingByMark(std::string_view bytes) {
  for (TextEncoding encoding : kMarkedEncodings)
    if (bytes.starts_with(MarkOf(encoding))) return encoding;
  return TextEncoding::kAnsi;
}

static bool IsUtf8(TextEncoding encoding) {
  return encoding == TextEncoding::kUtf8 || encoding == TextEncoding::kPlainUtf8;
}

DecodedCharacter DecodeCharacter(std::string_view bytes, TextEncoding encoding) {
  const auto first = static_cast<uint8_t>(bytes[0]);
  if (IsUtf8(encoding)) {
    const size_t size = Utf8CharacterSize(bytes);
    const std::u16string character = Utf16(bytes.substr(0, size));
    if (size > 0) return {{character[0], character[1]}, size};
  } else if (encoding != TextEncoding::kAnsi && bytes.size() >= 2) {
    const auto second = static_cast<uint8_t>(bytes[1]);
    const int unit = encoding == TextEncoding::kUtf16Little ? first | second << 8 : first << 8 | second;
    return {{static_cast<char16_t>(unit), 0}, 2};
  }
  return {{WideFromAnsi(first), 0}, 1};
}

bool EncodeText(std::u16string_view text, TextEncoding encoding, std::string& output) {
  if (IsUtf8(encoding)) {
    if (HasSurrogateAlone(text)) return false;
    output += Utf8(text);
    return true;
  }
  const size_t start = output.size();
  for (char16_t c : text) {
    const char low = static_cast<char>(c), high = static_cast<char>(c >> 8);
    if (encoding == TextEncoding::kUtf16Little) output.append({low, high});
    if (encoding == TextEncoding::kUtf16Big) output.append({high, low});
    if (encoding != TextEncoding::kAnsi) continue;
    const int byte = AnsiFromWide(c);
    if (byte < 0) {
      output.resize(start);
      return false;
    }
    output += static_cast<char>(byte);
  }
  return true;
}

// ---- Text streams

std::unique_ptr<TextStream> TextStream::Open(const char16_t* path, std::string_view mode,
                                             TextEncoding encoding) {
  const bool makes = mode == "w";
  const int flags = makes ? _O_WRONLY | _O_CREAT | _O_TRUNC : mode == "r+" ? int{_O_RDWR} : int{_O_RDONLY};
  const int descriptor = _wsopen(path, flags, _SH_DENYNO);
  if (descriptor < 0) return nullptr;
  std::unique_ptr<TextStream> stream(new TextStream(descriptor, encoding));
  if (makes) {
    stream->output_ = MarkOf(encoding);
  } else {
    stream->Fill();
    if (stream->has_failed_) {
      const int error = errno;
      stream.reset();
      errno = error;
      return nullptr;
    }
    stream->encoding_ = EncodingByMark(stream->input_);
    stream->is_ascii_ = stream->encoding_ == TextEncoding::kAnsi;
    stream->at_ = MarkOf(stream->encoding_).size();
  }
  return stream;
}

TextStream::~TextStream() { Close(); }

// Reads more of the file when less than a few characters are left.
void TextStream::Fill() {
  if (input_.size() - at_ >= 16) return;
  input_.erase(0, at_);
  at_ = 0;
  const size_t kept = input_.size();
  input_.resize(kept + kBlockSize);
  size_t moved;
  has_failed_ |= Answer(ReadDescriptor(descriptor_, &input_[kept], kBlockSize, moved)) != 0;
  input_.resize(kept + moved);
  bytes_read_ += moved;
}

// Decides by what most bytes beyond ASCII are, so that one stray byte makes no other encoding.
static bool LooksLikeUtf8(std::string_view bytes) {
  constexpr size_t kLongestCharacter = 4;
  size_t in_characters = 0, alone = 0;
  while (!bytes.empty() && (bytes.size() >= kLongestCharacter || in_characters + alone == 0)) {
    const size_t size = bytes[0] & 0x80 ? Utf8CharacterSize(bytes) : 0;
    in_characters += size > 1;
    alone += bytes[0] & 0x80 && size <= 1;
    bytes.remove_prefix(std::max<size_t>(size, 1));
  }
  return in_characters >= alone;
}

// Returns the next UTF-16 unit, or -1 at the end.
int TextStream::NextUnit() {
  if (second_half_) return std::exchange(second_half_, u'\0');
  if (at_ == input_.size()) return -1;
  const std::string_view rest = std::string_view(input_).substr(at_);
  if (is_ascii_ && rest[0] & 0x80) {
    is_ascii_ = false;
    if (LooksLikeUtf8(rest)) encoding_ = TextEncoding::kPlainUtf8;
  }
  const DecodedCharacter next = DecodeCharacter(rest, encoding_);
  at_ += next.size;
  second_half_ = next.units[1];
  return next.units[0];
}

bool TextStream::ReadLine(char16_t* buffer, size_t size) {
  if (!output_.empty()) Flush();
  size_t length = 0;
  while (length + 1 < size) {
    Fill();
    const size_t before = at_;
    int unit = NextUnit();
    if (unit < 0) break;
    if (second_half_ && length > 0 && length + 2 == size) {  // both halves come in the next piece
      second_half_ = 0;
      at_ = before;
      break;
    }
    if (unit == u'\r') {
      const size_t after = at_;
      if (NextUnit() == u'\n') {
        unit = u'\n';
      } else {
        second_half_ = 0;
        at_ = after;
      }
    }
    buffer[length++] = static_cast<char16_t>(unit);
    if (unit == u'\n') break;
  }
  if (size > 0) buffer[length] = 0;
  return length > 0;
}

// Goes back to where reading stopped, for a write or a cut there.
bool TextStream::LeaveInput() {
  const auto unread = static_cast<int64_t>(input_.size() - at_);
  input_.clear();
  at_ = 0;
  second_half_ = 0;
  return unread == 0 || _lseek(descriptor_, -unread, SEEK_CUR) >= 0;
}

bool TextStream::Write(std::u16string_view text) {
  std::u16string with_line_ends;
  for (char16_t c : text) {
    if (c == u'\n') with_line_ends += u'\r';
    with_line_ends += c;
  }
  if (!EncodeText(with_line_ends, encoding_, output_)) {
    errno = EILSEQ;
    return false;
  }
  return LeaveInput() && (output_.size() < kBlockSize || Flush());
}

bool TextStream::Flush() {
  const std::string waiting = std::exchange(output_, {});
  if (waiting.empty()) return true;
  if (_write(descriptor_, waiting.data(), static_cast<uint32_t>(waiting.size())) ==
      static_cast<int>(waiting.size()))
    return true;
  has_failed_ = true;
  return false;
}

bool TextStream::CutHere() {
  return !has_failed_ && LeaveInput() && Flush() &&
         _chsize(descriptor_, _lseek(descriptor_, 0, SEEK_CUR)) == 0;
}

bool TextStream::Close() {
  if (descriptor_ < 0) return !has_failed_;
  const bool flushed = Flush();
  const bool closed = _close(std::exchange(descriptor_, -1)) == 0;
  has_failed_ |= !flushed || !closed;
  return !has_failed_;
}

}  // namespace platform
