// Files of the run-time library: plain host descriptors, so that host programs can hand in theirs, and text
// streams. A call that fails leaves its errno.
#pragma once

#include <memory>

#include "platform/base.h"
#include "platform/clock.h"

namespace platform {

// Line ends are never translated.
enum : int { _O_RDONLY = 0, _O_WRONLY = 1, _O_RDWR = 2, _O_CREAT = 0x100, _O_TRUNC = 0x200 };
enum : int { _SH_DENYRW = 0x10, _SH_DENYWR = 0x20, _SH_DENYNO = 0x40 };
enum : int { _S_IREAD = 0x100, _S_IWRITE = 0x80 };

// Opens a file. Returns a descriptor above 2, or -1 (ENOENT: no such file; EACCES: refused).
int _wsopen(const char16_t* path, int flags, int sharing, int permission = _S_IREAD | _S_IWRITE);
// Less than asked is read only at the end of the file.
int _read(int descriptor, void* buffer, uint32_t size);
int _write(int descriptor, const void* data, uint32_t size);
int64_t _lseek(int descriptor, int64_t offset, int origin);  // SEEK_SET, SEEK_CUR, SEEK_END
int _chsize(int descriptor, int64_t size);
int _close(int descriptor);

int _wrename(const char16_t* old_path, const char16_t* new_path);  // fails when the new name exists
int _wremove(const char16_t* path);

struct FileStatus {
  uint32_t size;
  Moment access, write, creation;
};
int _wstat(const char16_t* path, FileStatus& status);  // fails for 4 GB and more
int _wutime(const char16_t* path, const Moment& access, const Moment& write);
int _localtime64_s(SystemTime& local, int64_t seconds);  // fails for negative values

// ---- Text streams. Line ends on disk are CR LF, in memory LF.

enum class TextEncoding { kAnsi, kUtf16Little, kUtf16Big, kUtf8, kPlainUtf8 };

// Returns the mark that files in an encoding begin with, which is empty for ANSI and plain UTF-8.
std::string_view MarkOf(TextEncoding encoding);
// Returns the encoding that the mark at the start of a file stands for, or ANSI without one.
TextEncoding EncodingByMark(std::string_view bytes);
struct DecodedCharacter {
  char16_t units[2];  // the second is 0 for most characters
  size_t size;        // in bytes
};
// Returns the first character of some bytes. A byte that doesn't fit the encoding is read as ANSI, so it
// never looks like the end.
DecodedCharacter DecodeCharacter(std::string_view bytes, TextEncoding encoding);
// Appends a text. Returns false, with nothing appended, when the encoding lacks a character.
bool EncodeText(std::u16string_view text, TextEncoding encoding, std::string& output);

class TextStream {
 public:
  // "r" reads; "r+" reads an existing file first and may then write; "w" empties it or makes a new one in the
  // given encoding. Returns null when the file cannot be opened or its start cannot be read.
  static std::unique_ptr<TextStream> Open(const char16_t* path, std::string_view mode,
                                          TextEncoding encoding = TextEncoding::kAnsi);
  ~TextStream();
  TextStream(const TextStream&) = delete;

  // Reads at most size - 1 characters of the next line with its line feed, and terminates them; a longer line
  // comes in pieces. Returns false at the end of the file, and when the disk cannot be read: has_failed()
  // tells them apart.
  bool ReadLine(char16_t* buffer, size_t size);
  // Returns false when the disk is full, or when the encoding lacks a character; nothing of the text is then
  // written.
  bool Write(std::u16string_view text);
  bool Flush();
  // Returns the position in a file that is only read.
  uint64_t position() const { return bytes_read_ - (input_.size() - at_); }
  bool CutHere();  // cuts the file at the current position, unless the stream has failed
  bool Close();    // false when the stream has failed, now or earlier
  // Returns true once bytes could not be read or written: what was read may not be the whole file.
  bool has_failed() const { return has_failed_; }
  // Returns the encoding in which the file is to be written again. Without a mark the first character beyond
  // ASCII that is read tells UTF-8 from ANSI; until then it is ANSI.
  TextEncoding encoding() const { return encoding_; }
  bool is_ascii() const { return is_ascii_; }  // whether all that was read is ASCII, without a mark

 private:
  TextStream(int descriptor, TextEncoding encoding) : descriptor_(descriptor), encoding_(encoding) {}
  void Fill();
  int NextUnit();
  bool LeaveInput();

  int descriptor_;
  TextEncoding encoding_;
  bool has_failed_ = false, is_ascii_ = false;
  std::string input_;  // bytes read from the file, handed out up to `at_`
  size_t at_ = 0;
  uint64_t bytes_read_ = 0;
  char16_t second_half_ = 0;  // the one still to come of a character that takes two units
  std::string output_;        // bytes that wait to be written
};

}  // namespace platform
