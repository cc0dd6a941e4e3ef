#include "environment/files/checked_reader.h"

#include "foundation/text/fixed_text.h"

ResultCode CheckedReader::Finish(uint32_t place) const {
  if (result_ != kSuccess && !met_too_long_) {
    ReportAndBreak(place, u"Code=%u", {result_});
  } else if (cut_name_size_ != 0) {
    ReportAndBreak(place, u"Size=%u   Max=%u", {cut_name_size_, cut_name_most_});
  }
  return result_;
}

bool CheckedReader::Fits(uint32_t size, uint32_t most, ResultCode too_long) {
  if (result_ == kSuccess && size > most) {
    result_ = too_long;
    met_too_long_ = true;
    cut_name_size_ = size;
    cut_name_most_ = most;
  }
  return result_ == kSuccess;
}

bool CheckedReader::MayHold(uint64_t bytes) {
  const bool is_direct = read_ != FileReadNByteF;
  if (bytes > (is_direct ? SizeOnDisk(file_) : MostBytesLeft(file_))) Fail(kNotFound);
  return result_ == kSuccess;
}

void CheckedReader::Skip(uint64_t bytes) {
  uint8_t piece[1024];
  while (bytes > 0 && MayHold(bytes)) {
    const auto size = static_cast<uint32_t>(std::min<uint64_t>(bytes, sizeof piece));
    Block(piece, size);
    bytes -= size;
  }
}

std::u16string_view CheckedReader::Characters(uint32_t count, std::span<char16_t> room) {
  const auto kept = static_cast<uint32_t>(std::min<size_t>(count, room.size() - 1));
  Block(room.data(), kept * sizeof(char16_t));
  if (kept < count) Skip(uint64_t{count - kept} * sizeof(char16_t));
  const uint32_t length = result_ == kSuccess ? kept : 0;
  room[length] = 0;
  return length > 0 ? TextOrEmpty(room.data()) : std::u16string_view();
}

std::u16string_view CheckedReader::Name(std::span<char16_t> room) {
  const uint32_t count = Number<uint16_t>();
  if (count >= room.size()) cut_name_size_ = count, cut_name_most_ = static_cast<uint32_t>(room.size() - 1);
  return Characters(count, room);
}
