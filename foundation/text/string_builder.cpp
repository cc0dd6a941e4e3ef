// A growable text (zqkrnl/stringbuilder.h).
#include "zqkrnl/stringbuilder.h"

#include <algorithm>
#include <utility>

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"

namespace {

constexpr uint32_t kLeastCapacity = 16;
// Capacities count characters without the terminator, for which NewText adds room.
constexpr uint32_t kMostCapacity = 0x3FFFFFFF;

void CheckCapacity(uint64_t capacity) {
  // Thrown as a pointer, so handlers must catch StringBuilderException*.
  if (capacity > kMostCapacity) throw new StringBuilderException(u"Capacity too large");
}

char16_t* NewBuffer(uint32_t capacity) {
  char16_t* buffer = NewText(uint64_t{capacity});
  if (!buffer) throw new StringBuilderException(u"Out of memory");
  return buffer;
}

void Copy(const char16_t* source, char16_t* destination, size_t count) {
  std::char_traits<char16_t>::move(destination, source, count);
}

unsigned int LengthOf(const char16_t* text) { return static_cast<unsigned int>(TextOrEmpty(text).size()); }

}  // namespace

StringBuilder::StringBuilder() { Init(0, nullptr, 0); }
StringBuilder::StringBuilder(unsigned int capacity) { Init(capacity, nullptr, 0); }
StringBuilder::StringBuilder(unsigned int capacity, const char16_t* text) {
  Init(capacity, text, LengthOf(text));
}
StringBuilder::StringBuilder(unsigned int capacity, const char16_t* text, unsigned int length) {
  Init(capacity, text, length);
}
StringBuilder::StringBuilder(const StringBuilder& other) {
  Init(other.capacity_, other.buffer_, other.length_);
}

StringBuilder::~StringBuilder() {
  MemFreeF(buffer_);
  capacity_ = 0;
}

// For constructors only, as an earlier buffer would not be freed. Capacity 0 with 20 characters
// gives 20, with 5 it gives 16.
void StringBuilder::Init(unsigned int capacity, const char16_t* text, unsigned int length) {
  capacity_ = std::max({capacity, length, kLeastCapacity});
  CheckCapacity(capacity_);
  buffer_ = NewBuffer(capacity_);
  length_ = length;
  if (text) Copy(text, buffer_, length);
}

// Makes room for `needed` characters. Returns the buffer that is outgrown, if any: the caller frees it once
// nothing of it is needed any more.
char16_t* StringBuilder::EnsureCapacity(uint64_t needed) {
  if (needed <= capacity_) [[likely]]
    return nullptr;
  CheckCapacity(needed);
  // Doubling keeps repeated appends cheap. From 16, a need of 17 gives 32 and one of 40 gives 40.
  // The cap cannot fall below the need, which was checked above.
  auto capacity =
      static_cast<uint32_t>(std::min<uint64_t>(std::max(uint64_t{capacity_} * 2, needed), kMostCapacity));
  // May throw, so it comes before any field changes and the builder stays as it was.
  char16_t* larger = NewBuffer(capacity);
  Copy(buffer_, larger, length_);
  capacity_ = capacity;
  return std::exchange(buffer_, larger);
}

StringBuilder& StringBuilder::operator=(const StringBuilder& other) {
  if (this == &other) return *this;
  // The copy is made first, so a failure leaves this builder unchanged. After the swaps it holds
  // the old buffer, which its destructor frees.
  StringBuilder copy(other);
  std::swap(capacity_, copy.capacity_);
  std::swap(length_, copy.length_);
  std::swap(buffer_, copy.buffer_);
  return *this;
}

void StringBuilder::Append(const char16_t* text, unsigned int count) {
  // Added in 64 bits, so that a sum beyond 32 bits is refused instead of wrapping.
  char16_t* outgrown = EnsureCapacity(uint64_t{length_} + count);
  Copy(text, buffer_ + length_, count);  // the text may lie in the outgrown buffer
  length_ += count;
  buffer_[length_] = 0;
  if (outgrown) [[unlikely]]
    MemFreeF(outgrown);
}

void StringBuilder::Append(const char16_t* text) { Append(text, LengthOf(text)); }
// A builder may be appended to itself: pointer and length are read before the buffer can change,
// and the outgrown one is freed last.
void StringBuilder::Append(const StringBuilder& other) { Append(other.buffer_, other.length_); }

void StringBuilder::AppendLine(const char16_t* text) {
  Append(text);
  Append(u"\r\n", 2);
}

StringBuilder& StringBuilder::operator+=(const char16_t* text) {
  Append(text);
  return *this;
}
StringBuilder& StringBuilder::operator+=(const StringBuilder& other) {
  Append(other);
  return *this;
}

unsigned int StringBuilder::GetLength() const { return length_; }
unsigned int StringBuilder::GetCapacity() const { return capacity_; }
// The pointer holds until the builder grows, is assigned to or is destroyed.
char16_t* StringBuilder::GetBuffer() const { return buffer_; }

void StringBuilder::Empty() { Trim(0); }

// Only shortens, and keeps the buffer and its capacity.
void StringBuilder::Trim(unsigned int length) {
  if (length >= length_) return;
  length_ = length;
  buffer_[length] = 0;
}

char16_t* StringBuilder::AllocText(bool terminated) const {
  // An empty builder without terminator still asks for one character.
  uint32_t characters = std::max(length_ + terminated, 1u);
  auto* text = static_cast<char16_t*>(MemAllocP(characters * sizeof(char16_t)));
  if (text) FillBuf(text, terminated);
  return text;
}

void StringBuilder::FillBuf(char16_t* destination, bool terminated) const {
  // One more character takes along the terminator at buffer_[length_]; the destination needs room
  // for it.
  Copy(buffer_, destination, length_ + terminated);
}
