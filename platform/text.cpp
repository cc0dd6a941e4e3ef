#include "platform/text.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <new>
#include <vector>

#include "platform/sanitizers.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace platform {

#include "platform/character_table.inc"

// ---- Characters

namespace {

// Compares two characters in lower case. Most are equal as they stand, and need no look-up.
int Difference(char16_t a, char16_t b) { return a == b ? 0 : towlower(a) - towlower(b); }

}  // namespace

int _wcsicmp(const char16_t* a, const char16_t* b) { return _wcsnicmp(a, b, SIZE_MAX); }

int _wcsnicmp(const char16_t* a, const char16_t* b, size_t n) {
  for (size_t i = 0; i < n; ++i) {
    if (int difference = Difference(a[i], b[i])) return difference;
    if (a[i] == 0) return 0;
  }
  return 0;
}

int CompareNoCase(std::u16string_view a, std::u16string_view b) {
  size_t both = std::min(a.size(), b.size());
  for (size_t i = 0; i < both; ++i) {
    if (int difference = Difference(a[i], b[i])) return difference;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

void _wcsupr(char16_t* text, size_t size) {
  for (size_t i = 0; i < size && text[i] != 0; ++i) text[i] = towupper(text[i]);
}

std::u16string UpperCase(std::u16string_view text) {
  std::u16string result(text);
  for (char16_t& c : result) c = towupper(c);
  return result;
}

// ---- Terminated texts

size_t wcslen(const char16_t* text) { return wcsnlen(text, SIZE_MAX); }

// Runs on nearly every text, so it reads aligned blocks of eight characters. Such a block never crosses into
// another page, but it may reach beyond the text, which the sanitizers would report.
size_t wcsnlen(const char16_t* text, size_t most) {
#if defined(__SSE2__) && !defined(ZQ_ADDRESS_SANITIZER) && !defined(ZQ_THREAD_SANITIZER)
  const auto address = reinterpret_cast<uintptr_t>(text);
  if (most > 0 && address % sizeof *text == 0) {
    const size_t bytes_before = address % sizeof(__m128i);
    auto block = reinterpret_cast<const __m128i*>(address - bytes_before);
    auto zero_bytes = [&] {  // a bit for each byte of a terminator
      return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi16(*block++, _mm_setzero_si128())));
    };
    if (uint32_t zeros = zero_bytes() >> bytes_before)
      return std::min<size_t>(std::countr_zero(zeros) / 2, most);
#pragma GCC unroll 4
    for (size_t length = 8 - bytes_before / 2; length < most; length += 8) {
      if (uint32_t zeros = zero_bytes()) return std::min(length + std::countr_zero(zeros) / 2, most);
    }
    return most;
  }
#endif
  size_t length = 0;
  while (length < most && text[length]) ++length;
  return length;
}

int wcscmp(const char16_t* a, const char16_t* b) { return wcsncmp(a, b, SIZE_MAX); }

int wcsncmp(const char16_t* a, const char16_t* b, size_t n) {
  for (size_t i = 0; i < n; ++i) {
    if (a[i] != b[i]) return a[i] < b[i] ? -1 : 1;
    if (a[i] == 0) return 0;
  }
  return 0;
}

const char16_t* wcschr(const char16_t* text, char16_t c) {
  for (;; ++text) {
    if (*text == c) return text;
    if (*text == 0) return nullptr;
  }
}

const char16_t* wcsstr(const char16_t* text, const char16_t* part) {
  std::u16string_view all(text);
  size_t at = all.find(part);
  return at == all.npos ? nullptr : text + at;
}

bool SplitsCharacterAt(std::u16string_view text, size_t at) { return at > 0 && IsPairAt(text, at - 1); }

uint32_t CopyWhole(char16_t* buffer, size_t size, std::u16string_view text) {
  if (text.size() >= size) return Fail(kErrorInsufficientBuffer);
  *std::ranges::copy(text, buffer).out = 0;
  return static_cast<uint32_t>(text.size());
}

// ---- Numbers

namespace {

const char16_t* SkipSpaces(const char16_t* text) {
  while (iswspace(*text)) ++text;
  return text;
}

// Reads an integer. One that is too large gives the limit of the signed type, but what fits the unsigned type
// keeps its bits.
template <class Signed, class Unsigned>
Signed ReadInteger(const char16_t* text) {
  constexpr Unsigned kMostUnsigned = std::numeric_limits<Unsigned>::max();
  constexpr Unsigned kMostNegative = kMostUnsigned / 2 + 1;
  text = SkipSpaces(text);
  bool negative = *text == u'-';
  if (negative || *text == u'+') ++text;
  Unsigned value = 0;
  bool too_large = false;
  for (; iswdigit(*text); ++text) {
    too_large |= __builtin_mul_overflow(value, Unsigned{10}, &value);
    too_large |= __builtin_add_overflow(value, static_cast<Unsigned>(*text - u'0'), &value);
  }
  if (negative) {
    if (too_large || value > kMostNegative) value = kMostNegative;
    return static_cast<Signed>(Unsigned{0} - value);
  }
  return too_large ? std::numeric_limits<Signed>::max() : static_cast<Signed>(value);
}

}  // namespace

int32_t _wtoi(const char16_t* text) { return ReadInteger<int32_t, uint32_t>(text); }
int64_t _wtoi64(const char16_t* text) { return ReadInteger<int64_t, uint64_t>(text); }

double TextToDouble(std::u16string_view text, size_t* used) {
  if (used) *used = 0;
  size_t at = 0;
  while (at < text.size() && iswspace(text[at])) ++at;
  bool negative = at < text.size() && text[at] == u'-';
  if (at < text.size() && (negative || text[at] == u'+')) ++at;

  // Only what a decimal number is made of reaches the reader, so it never sees "inf", "nan" or "0x".
  auto is_part = [](char16_t c) {
    return iswdigit(c) || c == u'.' || c == u'e' || c == u'E' || c == u'+' || c == u'-';
  };
  auto end_of_number = std::find_if_not(text.begin() + at, text.end(), is_part);
  std::string digits(text.begin() + at, end_of_number);
  if (digits.empty() || digits[0] == '+' || digits[0] == '-') return 0.0;

  double value = 0.0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error == std::errc::invalid_argument) return 0.0;
  if (error == std::errc::result_out_of_range) {  // infinite or 0: the host's reader tells which
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    value = strtod_l(digits.c_str(), nullptr, plain);
  }
  if (used) *used = at + static_cast<size_t>(end - digits.data());
  return negative ? -value : value;
}

std::u16string DoubleToText(double value, int places) {
  constexpr int kMostPlaces = 1100;  // the smallest double has 1074
  char digits[kMostPlaces + 320];
  auto end = std::to_chars(digits, std::end(digits), value, std::chars_format::fixed,
                           std::clamp(places, 0, kMostPlaces))
                 .ptr;
  return std::u16string(digits, end);
}

// ---- Formatting

namespace {

struct Directive {
  char16_t kind = 0;  // 0: the format ended inside the directive
  bool leading_zeros = false, wide = false;
  size_t width = 0;
  int places = 6;
};

constexpr size_t kMostWidth = 1024;

size_t ReadWidth(const char16_t*& format) {
  size_t width = 0;
  for (; iswdigit(*format); ++format) width = std::min<size_t>(width * 10 + (*format - u'0'), kMostWidth);
  return width;
}

// Reads the directive that follows a "%", and moves past it.
Directive ReadDirective(const char16_t*& format) {
  Directive directive;
  if (*format == u'0') directive.leading_zeros = true;
  directive.width = ReadWidth(format);
  if (*format == u'.') directive.places = static_cast<int>(ReadWidth(++format));
  if (wcsncmp(format, u"I64", 3) == 0) {
    directive.wide = true;
    format += 3;
  } else if (*format == u'l') {
    ++format;
  }
  directive.kind = *format;
  if (directive.kind != 0) ++format;
  return directive;
}

std::u16string IntegerText(int64_t value, const Directive& directive) {
  bool is_signed = directive.kind == u'd' || directive.kind == u'i';
  if (!directive.wide)
    value = is_signed ? int64_t{static_cast<int32_t>(value)} : static_cast<uint32_t>(value);
  char digits[24];
  int base = directive.kind == u'x' || directive.kind == u'X' ? 16 : 10;
  char* end = is_signed ? std::to_chars(digits, std::end(digits), value, base).ptr
                        : std::to_chars(digits, std::end(digits), static_cast<uint64_t>(value), base).ptr;
  std::u16string text(digits, end);
  return directive.kind == u'X' ? UpperCase(text) : text;
}

std::u16string Padded(std::u16string text, const Directive& directive) {
  if (text.size() >= directive.width) return text;
  bool behind_sign = directive.leading_zeros && text[0] == u'-';
  text.insert(behind_sign ? 1 : 0, directive.width - text.size(), directive.leading_zeros ? u'0' : u' ');
  return text;
}

// A bounded, always terminated text that remembers whether something was cut off.
class BoundedText {
 public:
  BoundedText(char16_t* buffer, size_t size) : buffer_(buffer), size_(size) {}
  void Append(std::u16string_view text) {
    size_t copied = std::min(text.size(), size_ - 1 - length_);
    std::copy_n(text.data(), copied, buffer_ + length_);
    length_ += copied;
    cut_ |= copied < text.size();
  }
  int Finish() {
    buffer_[length_] = 0;
    return cut_ ? -1 : static_cast<int>(length_);
  }

 private:
  char16_t* buffer_;
  size_t size_, length_ = 0;
  bool cut_ = false;
};

void AppendArgument(BoundedText& output, const TextArgument& argument, const Directive& directive) {
  switch (directive.kind) {
    case u's':
    case u'S':
      if (argument.kind == TextArgument::kText && argument.text) output.Append(argument.text);
      return;
    case u'c':
      if (argument.kind == TextArgument::kInteger && argument.integer != 0) {
        output.Append(std::u16string(1, static_cast<char16_t>(argument.integer)));
      }
      return;
    case u'd':
    case u'i':
    case u'u':
    case u'x':
    case u'X':
      if (argument.kind == TextArgument::kInteger) {
        output.Append(Padded(IntegerText(argument.integer, directive), directive));
      }
      return;
    case u'f':
      if (argument.kind == TextArgument::kDouble) {
        output.Append(Padded(DoubleToText(argument.real, directive.places), directive));
      }
      return;
  }
}

}  // namespace

int FormatTextList(char16_t* buffer, size_t size, const char16_t* format,
                   std::initializer_list<TextArgument> arguments) {
  if (size == 0) return -1;
  BoundedText output(buffer, size);
  const TextArgument* next = arguments.begin();
  while (const char16_t* percent = wcschr(format, u'%')) {
    output.Append({format, percent});
    format = percent + 1;
    Directive directive = ReadDirective(format);
    if (directive.kind == u'%') {
      output.Append(u"%");
    } else if (next != arguments.end()) {
      AppendArgument(output, *next++, directive);
    }
  }
  output.Append(format);
  return output.Finish();
}

// ---- Sorting and searching

namespace {

// Merge sort. Equal values keep their order, and whatever `compare` returns, nothing leaves the range.
// `spare` has room for half of the values.
//
// Values are mostly pointers to records all over the memory, so the records that will be compared soon are
// fetched ahead, and no branch depends on the outcome of a comparison.
template <class Value, class Compare>
void MergeSort(Value* values, size_t count, Value* spare, const Compare& compare) {
  if (count < 2) return;
  size_t half = count / 2;
  MergeSort(values, half, spare, compare);
  MergeSort(values + half, count - half, spare, compare);
  if (compare(values[half - 1], values[half]) <= 0) return;

  constexpr ptrdiff_t kAhead = 16;
  std::copy_n(values, half, spare);
  const Value *left = spare, *left_end = spare + half;
  const Value *right = values + half, *right_end = values + count;
  while (left < left_end && right < right_end) {
    if (left_end - left > kAhead) __builtin_prefetch(reinterpret_cast<const void*>(left[kAhead]));
    if (right_end - right > kAhead) __builtin_prefetch(reinterpret_cast<const void*>(right[kAhead]));
    bool take_right = compare(*left, *right) > 0;
    *values++ = *(take_right ? right : left);
    right += take_right;
    left += !take_right;
  }
  std::copy(left, left_end, values);
}

// Sorts into the same order without any memory, but slower: runs are merged by rotating their middle parts.
template <class Compare>
struct InPlaceSort {
  char* At(size_t index) const { return items + index * width; }

  void Sort(size_t first, size_t end) const {
    if (end - first < 2) return;
    const size_t middle = first + (end - first) / 2;
    Sort(first, middle);
    Sort(middle, end);
    Merge(first, middle, end);
  }

  void Merge(size_t first, size_t middle, size_t end) const {
    if (first == middle || middle == end) return;
    // The right run's items that belong in front of the left run's middle one go there.
    const size_t pivot = first + (middle - first) / 2;
    size_t cut = middle;
    for (size_t limit = end; cut < limit;) {
      const size_t probe = cut + (limit - cut) / 2;
      if (compare(At(pivot), At(probe)) > 0) {
        cut = probe + 1;
      } else {
        limit = probe;
      }
    }
    std::rotate(At(pivot), At(middle), At(cut));
    const size_t moved_pivot = pivot + (cut - middle);
    Merge(first, pivot, moved_pivot);
    Merge(moved_pivot + 1, cut, end);
  }

  char* items;
  size_t width;
  const Compare& compare;
};

template <class Value>
std::unique_ptr<Value[]> RoomOrNull(size_t count) {
  return std::unique_ptr<Value[]>(new (std::nothrow) Value[count]);
}

// Sorts an array. If there is memory, the items move only at the end, so an exception of the callback leaves
// the array as it was.
template <class Compare>
void Sort(void* items, size_t count, size_t width, const Compare& compare) {
  if (count < 2) return;
  auto bytes = static_cast<char*>(items);
  const InPlaceSort<Compare> in_place = {bytes, width, compare};
  if (width == sizeof(uint64_t)) {
    const auto values = RoomOrNull<uint64_t>(count + count / 2);
    if (!values) return in_place.Sort(0, count);
    std::memcpy(values.get(), items, count * width);
    MergeSort(values.get(), count, values.get() + count,
              [&](const uint64_t& a, const uint64_t& b) { return compare(&a, &b); });
    std::memcpy(items, values.get(), count * width);
    return;
  }
  const auto slots = RoomOrNull<const char*>(count + count / 2);
  const auto sorted = RoomOrNull<char>(count * width);
  if (!slots || !sorted) return in_place.Sort(0, count);
  for (size_t i = 0; i < count; ++i) slots[i] = bytes + i * width;
  MergeSort(slots.get(), count, slots.get() + count, compare);
  for (size_t i = 0; i < count; ++i) std::memcpy(&sorted[i * width], slots[i], width);
  std::memcpy(items, sorted.get(), count * width);
}

}  // namespace

void qsort(void* items, size_t count, size_t width, int (*compare)(const void*, const void*)) {
  Sort(items, count, width, compare);
}

void qsort_s(void* items, size_t count, size_t width, int (*compare)(void*, const void*, const void*),
             void* context) {
  Sort(items, count, width, [=](const void* a, const void* b) { return compare(context, a, b); });
}

void* bsearch(const void* key, const void* items, size_t count, size_t width,
              int (*compare)(const void*, const void*)) {
  return const_cast<void*>(std::bsearch(key, items, count, width, compare));
}

// ---- Trimming

namespace {

// Four characters, read as one word; the last one lies in its highest bits.
constexpr size_t kWordCharacters = 4;
constexpr uint64_t kFourBlanks = 0x0020'0020'0020'0020;
static_assert(std::endian::native == std::endian::little);

uint64_t DifferenceFromBlanks(const char16_t* four_characters) {
  uint64_t word;
  std::memcpy(&word, four_characters, sizeof word);
  return word ^ kFourBlanks;
}

// Blocks have a fixed length, so that the compiler makes vector code of the loop over one.
constexpr size_t kBlockCharacters = 128;
bool IsBlankBlock(const char16_t* block) {
  uint64_t differences = 0;
  for (size_t i = 0; i < kBlockCharacters; i += kWordCharacters)
    differences |= DifferenceFromBlanks(block + i);
  return differences == 0;
}

}  // namespace

size_t TrimmedLength(const char16_t* field, size_t length) {
  if (length == 0 || field[length - 1] != u' ') return length;
  while (length >= kBlockCharacters && IsBlankBlock(field + length - kBlockCharacters))
    length -= kBlockCharacters;
  while (length >= kWordCharacters) {
    uint64_t difference = DifferenceFromBlanks(field + length - kWordCharacters);
    if (difference) return length - static_cast<size_t>(std::countl_zero(difference)) / 16;
    length -= kWordCharacters;
  }
  while (length > 0 && field[length - 1] == u' ') --length;
  return length;
}

}  // namespace platform
