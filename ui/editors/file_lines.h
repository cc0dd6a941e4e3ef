// The lines of a text file, both as an editor window shows them and as the bytes that they are. A line that
// nobody has changed is saved as those bytes: with its tabs, its line end, a byte that fits no encoding, and
// what the window had no room for.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/runtime_files.h"

namespace editors {

class LineReader {
 public:
  explicit LineReader(std::unique_ptr<platform::TextStream> stream) : stream_(std::move(stream)) {}

  // Reads the next line, without its end and trailing blanks, and with blanks for its tabs. Returns false at
  // the end of the file.
  bool Read(std::u16string& line);
  bool goes_on() const { return goes_on_; }  // the line just read lacks its end
  const platform::TextStream& stream() const { return *stream_; }

 private:
  bool ReadPiece(std::u16string& piece);

  std::unique_ptr<platform::TextStream> stream_;
  bool goes_on_ = false;
};

class FileLines {
 public:
  // Reads the lines of the file as it is now, as a window of so many columns shows them.
  FileLines(const std::u16string& path, uint32_t columns);
  bool hide_text() const { return hidden_ > 0; }
  void Forget();  // forgets all lines, but not how they end

  // These make the file's new content from the texts of its lines.
  void Begin(platform::TextEncoding encoding);
  bool Append(const std::u16string& text);  // returns false when the encoding lacks a character
  // Completes the content. Returns false when a line that didn't show in full has been changed: nobody knows
  // what it would be now.
  bool End();
  const std::string& content() const { return content_; }

 private:
  struct Line {
    uint64_t start, end;  // in the file's bytes
    bool hides_text, goes_on;
  };
  struct Alike {
    std::vector<size_t> lines;
    size_t taken = 0;
  };
  static constexpr size_t kNone = ~size_t{0};
  size_t TakeLineWith(std::u16string_view text);  // the next one that showed this text

  std::string bytes_, first_line_;
  std::vector<Line> lines_;
  std::unordered_map<size_t, Alike> by_text_;  // by the hash of the text that was shown
  size_t last_text_ = kNone;                   // the last that isn't empty
  size_t hidden_ = 0;                          // lines that don't show in full

  platform::TextEncoding encoding_ = {};
  std::string content_, empty_lines_, line_end_;
  // The line of the file that was appended last, and the last one with a text.
  size_t former_ = kNone, former_text_ = kNone;
  size_t hidden_left_ = 0;
  bool keeps_order_ = true;
};

}  // namespace editors
