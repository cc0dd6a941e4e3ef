#include "foundation/text/format.h"

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "platform/code_page.h"
#include "platform/memory.h"
#include "resources/messages.h"
#include "siblings/scripts.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/err.h"
#include "zqkrnl/ids.h"

namespace {

constexpr uint32_t kMostNameLength = 80;

// How many arguments a format of data can take: the stack ends somewhere after those that were given.
constexpr size_t kMostOfData = 32;

using Kind = FormatArgument::Kind;

// Where the text goes: from `next` up to `last`, the place of the terminator.
class Output {
 public:
  Output(char16_t* start, uint32_t size) : start_(start), next_(start), last_(start + size - 1) {}

  bool full() const { return next_ == last_; }
  size_t room() const { return static_cast<size_t>(last_ - next_); }

  void Add(char16_t c) {
    if (c && !full()) *next_++ = c;
  }
  void AddCut(std::u16string_view text) { next_ += CopyCut(next_, room() + 1, text); }
  void AddCut(const char16_t* text) {
    while (*text && !full()) *next_++ = *text++;
  }
  // Adds nothing at all when the text would reach the last position.
  void AddWhole(std::u16string_view text) {
    if (text.size() < room()) AddCut(text);
  }
  void AddWholeAnsi(std::string_view text) {
    if (text.size() >= room()) return;
    for (char c : text) *next_++ = platform::WideFromAnsi(static_cast<uint8_t>(c));
  }
  void AddOleString(const void* string) {
    ResultCode result = siblings::VarCnvBStrToStrBufF(string, next_, static_cast<uint32_t>(room() + 1));
    if (!Expect(result, Place(Module::STRCNV, 57))) return;
    next_ += platform::wcsnlen(next_, room());
  }
  uint32_t Finish() {
    *next_ = 0;
    return static_cast<uint32_t>(next_ - start_);
  }

 private:
  char16_t *start_, *next_, *last_;
};

// The arguments, taken one by one. One that is missing or of another kind counts as null.
class Arguments {
 public:
  explicit Arguments(FormatArguments list) : next_(list.begin()), end_(list.end()) {}

  const FormatArgument* Take(Kind kind, Kind other_kind) {
    if (next_ == end_) return nullptr;
    const FormatArgument* argument = next_++;
    return argument->kind() == kind || argument->kind() == other_kind ? argument : nullptr;
  }
  const FormatArgument* Take(Kind kind) { return Take(kind, kind); }

 private:
  const FormatArgument *next_, *end_;
};

void AddDecimal(Output& output, uint32_t value, bool negative) {
  char16_t digits[11];
  char16_t* first = std::end(digits);
  do {
    *--first = static_cast<char16_t>(u'0' + value % 10);
  } while (value /= 10);
  if (negative) *--first = u'-';
  output.AddWhole({first, std::end(digits)});
}

void AddSigned(Output& output, int32_t value) {
  uint32_t bits = static_cast<uint32_t>(value);
  AddDecimal(output, value < 0 ? 0 - bits : bits, value < 0);
}

void AddHexadecimal(Output& output, uint32_t value, const char16_t* digits) {
  char16_t text[8];
  WriteDigits<16>(value, 8, text, digits);
  output.AddWhole({text, 8});
}

void AddHandle(Output& output, uint64_t handle) {
  char16_t text[kHandleTextLength];
  WriteHandleText(handle, text);
  output.AddWhole({text, kHandleTextLength});
}

void AddCodeAddress(Output& output, const void* address) {
  char16_t description[128] = u"";
  IdsDescribeCodeAddrV(address, description, 128);
  output.AddWhole(description);
}

// Returns the end of the name in "%{NAME}": its brace, or the end of a format that has none.
const char16_t* FindNameEnd(const char16_t* name) {
  while (*name && *name != u'}') ++name;
  return name;
}

void AddNamedText(Output& output, std::u16string_view name) {
  char16_t copy[kMostNameLength + 1];
  CopyCut(copy, name);
  const char16_t* text = nullptr;
  if (ErrGetTxtF(copy, &text) != kSuccess && AtomGetGTxtF(copy, &text) != kSuccess) {
    ShowMessage(kMessageNoAtom, {copy});
    return;
  }
  if (text) output.AddWhole(text);
}

void AddDirective(Output& output, char16_t directive, Arguments& arguments) {
  switch (directive) {
    case u's':
      if (auto* text = arguments.Take(Kind::kText); text && text->text()) output.AddCut(text->text());
      return;
    case u'S':
      if (auto* text = arguments.Take(Kind::kText); text && text->text())
        output.AddCut(TrimRight(text->text()));
      return;
    case u'A':
      if (auto* text = arguments.Take(Kind::kAnsiText); text && text->ansi_text())
        output.AddWholeAnsi(text->ansi_text());
      return;
    case u'c':
      if (auto* character = arguments.Take(Kind::kNumber))
        output.Add(static_cast<char16_t>(character->number()));
      return;
    case u'd':
    case u'i':
    case u'l':
      if (auto* number = arguments.Take(Kind::kNumber))
        AddSigned(output, static_cast<int32_t>(number->number()));
      return;
    case u'u':
      if (auto* number = arguments.Take(Kind::kNumber))
        AddDecimal(output, static_cast<uint32_t>(number->number()), false);
      return;
    case u'X':
    case u'x':
      if (auto* number = arguments.Take(Kind::kNumber, Kind::kAddress))
        AddHexadecimal(output, static_cast<uint32_t>(number->number()),
                       directive == u'X' ? kHexCapitals : kHexSmallLetters);
      return;
    case u'h':
      if (auto* handle = arguments.Take(Kind::kNumber, Kind::kAddress)) AddHandle(output, handle->number());
      return;
    case u'm':
      if (auto* address = arguments.Take(Kind::kAddress, Kind::kNumber))
        AddCodeAddress(output, address->address());
      return;
    case u'o':
      if (auto* text = arguments.Take(Kind::kAddress, Kind::kText); text && text->address()) {
        // An OLE string has its length in front of it, which a plain text lacks.
        text->kind() == Kind::kText ? output.AddCut(text->text()) : output.AddOleString(text->address());
      }
      return;
    default:
      output.Add(directive);
  }
}

bool IsLineEnd(char16_t c) { return c == u'\r' || c == u'\n'; }

const char16_t* AddLineEnds(Output& output, const char16_t* format) {
  output.AddWhole(u"\r\n");
  while (IsLineEnd(*format)) ++format;
  return format;
}

}  // namespace

uint32_t FormatInto(char16_t* target, uint32_t size, const char16_t* format, FormatArguments list,
                    bool join_line_ends) {
  if (size == 0) return 0;
  Output output(target, size);
  Arguments arguments(list);
  while (*format && !output.full()) {
    char16_t c = *format;
    if (join_line_ends && IsLineEnd(c)) {
      format = AddLineEnds(output, format);
    } else if (c != u'%') {
      output.Add(c);
      ++format;
    } else if (format[1] == u'{') {
      const char16_t* end = FindNameEnd(format + 2);
      AddNamedText(output, {format + 2, end});
      format = *end ? end + 1 : end;
    } else if (format[1]) {
      AddDirective(output, format[1], arguments);
      format += 2;
    } else {
      break;
    }
  }
  return output.Finish();
}

void WriteHandleText(uint64_t handle, char16_t* output) {
  CopyCut(output, kHandleTextLength, u"0x00000000:0x");
  WriteDigits<16>(handle >> 32, 8, output + 2, kHexCapitals);
  WriteDigits<16>(handle, 8, output + 13, kHexCapitals);
}

// Nothing tells how many arguments were given. A format of data that asks for more reads at most kMostOfData
// words of the caller's stack. This is meant, so the address sanitizer must not look at it.
__attribute__((no_sanitize("address")))
VariableArguments::VariableArguments(const char16_t* format, va_list arguments, Format origin) {
  if (!format) return;
  list_.reserve(kMostOfData);
  auto readable = [origin](const void* text, size_t most) {
    return origin == Format::kOfCaller || !text ||
           !platform::IsBadStringPtrW(static_cast<const char16_t*>(text), most);
  };
  while (*format && (origin == Format::kOfCaller || list_.size() < kMostOfData)) {
    if (*format++ != u'%' || !*format) continue;
    switch (*format++) {
      case u'{':
        format = FindNameEnd(format);
        break;
      case u's':
      case u'S': {
        auto* text = va_arg(arguments, const char16_t*);
        list_.push_back(readable(text, 65535) ? text : nullptr);
        break;
      }
      case u'A': {
        auto* text = va_arg(arguments, const char*);
        list_.push_back(readable(text, 1) ? text : nullptr);
        break;
      }
      case u'o': {
        auto* text = va_arg(arguments, const void*);
        if (origin == Format::kOfCaller) {
          list_.push_back(text);
        } else {  // it may be a plain text, with no length in front of it
          list_.push_back(readable(text, 65535) ? static_cast<const char16_t*>(text) : nullptr);
        }
        break;
      }
      case u'm':
        list_.push_back(va_arg(arguments, const void*));
        break;
      case u'h':
        list_.push_back(va_arg(arguments, uint64_t));
        break;
      case u'c':
      case u'd':
      case u'i':
      case u'l':
      case u'u':
      case u'X':
      case u'x':
        list_.push_back(va_arg(arguments, uint32_t));
        break;
      default:
        break;
    }
  }
}
