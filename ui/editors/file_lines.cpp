#include "ui/editors/file_lines.h"

#include <functional>

#include "foundation/text/fixed_text.h"
#include "ui/screens/screen.h"

namespace editors {

using namespace platform;

namespace {

constexpr size_t kMostPiece = 255;

size_t HashOf(std::u16string_view text) { return std::hash<std::u16string_view>()(text); }

std::string BytesOf(const std::u16string& path) {
  std::string bytes;
  const int file = _wsopen(path.c_str(), _O_RDONLY, _SH_DENYNO);
  if (file < 0) return bytes;
  constexpr uint32_t kBlock = 1 << 16;
  for (int read = kBlock; read == kBlock;) {
    const size_t size = bytes.size();
    bytes.resize(size + kBlock);
    read = _read(file, &bytes[size], kBlock);
    bytes.resize(size + std::max(read, 0));
  }
  _close(file);
  return bytes;
}

}  // namespace

// ---- Reading

// Reads a part of a line, without line end and trailing blanks. Returns false at the end of the file.
bool LineReader::ReadPiece(std::u16string& piece) {
  piece.assign(kMostPiece + 1, u' ');
  if (!stream_->ReadLine(piece.data(), piece.size())) return false;
  piece.resize(piece.rfind(u'\0'));  // the file may hold such characters, too
  goes_on_ = !piece.ends_with(u'\n');
  while (!piece.empty() && IsWhiteSpace(piece.back())) piece.pop_back();
  return true;
}

bool LineReader::Read(std::u16string& line) {
  bool is_rest;
  do {
    is_rest = goes_on_;
    if (!ReadPiece(line)) return false;
  } while (is_rest && line.empty());
  std::erase(line, u'\r');
  line = screens::ExpandTabs(line);
  return true;
}

// ---- Saving

FileLines::FileLines(const std::u16string& path, uint32_t columns) : bytes_(BytesOf(path)) {
  auto stream = TextStream::Open(path.c_str(), "r");
  if (!stream) return;
  LineReader reader(std::move(stream));
  std::u16string text;
  for (uint64_t start = reader.stream().position(); reader.Read(text); start = lines_.back().end) {
    const std::u16string_view shown = TrimRight(screens::PartThatFits(text, columns));
    const bool is_rest = !lines_.empty() && lines_.back().goes_on;
    if (is_rest) lines_.back().hides_text = true;
    if (!shown.empty()) last_text_ = lines_.size();
    by_text_[HashOf(shown)].lines.push_back(lines_.size());
    lines_.push_back({start, std::min<uint64_t>(reader.stream().position(), bytes_.size()),
                      is_rest || shown.size() < text.size(), reader.goes_on()});
  }
  hidden_ = std::ranges::count_if(lines_, &Line::hides_text);
  if (!lines_.empty() && !lines_[0].goes_on) first_line_ = bytes_.substr(0, lines_[0].end);
}

void FileLines::Forget() {
  lines_.clear();
  by_text_.clear();
  last_text_ = kNone;
  hidden_ = 0;
}

size_t FileLines::TakeLineWith(std::u16string_view text) {
  const auto alike = by_text_.find(HashOf(text));
  if (alike == by_text_.end() || alike->second.taken == alike->second.lines.size()) return kNone;
  return alike->second.lines[alike->second.taken++];
}

void FileLines::Begin(TextEncoding encoding) {
  encoding_ = encoding;
  content_ = MarkOf(encoding);
  empty_lines_.clear();
  former_ = former_text_ = kNone;
  hidden_left_ = hidden_;
  keeps_order_ = true;
  for (auto& [hash, alike] : by_text_) alike.taken = 0;

  // New lines end like the first one of the file.
  std::string line_feed;
  EncodeText(u"\n", encoding, line_feed);
  line_end_.clear();
  EncodeText(u"\r\n", encoding, line_end_);
  if (first_line_.ends_with(line_feed) && !first_line_.ends_with(line_end_)) line_end_ = line_feed;
}

bool FileLines::Append(const std::u16string& text) {
  const size_t line = TakeLineWith(text);
  std::string bytes;
  if (former_ != kNone && former_ + 1 == lines_.size() && lines_[former_].goes_on) bytes = line_end_;
  if (line != kNone) {
    bytes.append(bytes_, lines_[line].start, lines_[line].end - lines_[line].start);
    hidden_left_ -= lines_[line].hides_text;
  } else if (EncodeText(text, encoding_, bytes)) {
    bytes += line_end_;
  } else {
    return false;
  }
  // The parts of a long line stay together.
  const bool is_rest = line != kNone && line > 0 && lines_[line - 1].goes_on;
  const bool is_followed = former_ != kNone && former_ + 1 < lines_.size() && lines_[former_].goes_on;
  if ((is_rest || is_followed) && line != former_ + 1) keeps_order_ = false;
  former_ = line;

  empty_lines_ += bytes;
  if (text.empty()) return true;
  former_text_ = line;
  content_ += std::exchange(empty_lines_, {});
  return true;
}

bool FileLines::End() {
  // Empty lines at the end of the file are no part of the window's text.
  if (former_text_ != kNone && former_text_ == last_text_) {
    content_.append(bytes_, lines_[last_text_].end);
    hidden_left_ -=
        std::count_if(lines_.begin() + last_text_ + 1, lines_.end(), std::mem_fn(&Line::hides_text));
  }
  return keeps_order_ && hidden_left_ == 0;
}

}  // namespace editors
