// HTML escapes and XML tag names (zqkrnl/strhtml.h).
#include "zqkrnl/strhtml.h"

#include <algorithm>
#include <iterator>

#include "foundation/text/fixed_text.h"
#include "foundation/text/text_sink.h"

namespace {

// ---- HTML

constexpr std::u16string_view kMarkup = u"\"&<>";
constexpr char16_t kFirstNamed = 0xA0;  // the named characters run from here to 0xFF

// Entities of the markup characters, then of the named ones.
constexpr std::u16string_view kEntities[] = {
    u"&quot;",   u"&amp;",    u"&lt;",     u"&gt;",     u"&nbsp;",   u"&iexcl;",  u"&cent;",   u"&pound;",
    u"&curren;", u"&yen;",    u"&brkbar;", u"&sect;",   u"&uml;",    u"&copy;",   u"&ordf;",   u"&laquo;",
    u"&not;",    u"&shy;",    u"&reg;",    u"&macr;",   u"&deg;",    u"&plusmn;", u"&sup2;",   u"&sup3;",
    u"&acute;",  u"&micro;",  u"&para;",   u"&middot;", u"&cedil;",  u"&sup1;",   u"&ordm;",   u"&raquo;",
    u"&frac14;", u"&frac12;", u"&frac34;", u"&iquest;", u"&Agrave;", u"&Aacute;", u"&Acirc;",  u"&Atilde;",
    u"&Auml;",   u"&Aring;",  u"&AElig;",  u"&Ccedil;", u"&Egrave;", u"&Eacute;", u"&Ecirc;",  u"&Euml;",
    u"&Igrave;", u"&Iacute;", u"&Icirc;",  u"&Iuml;",   u"&ETH;",    u"&Ntilde;", u"&Ograve;", u"&Oacute;",
    u"&Ocirc;",  u"&Otilde;", u"&Ouml;",   u"&times;",  u"&Oslash;", u"&Ugrave;", u"&Uacute;", u"&Ucirc;",
    u"&Uuml;",   u"&Yacute;", u"&THORN;",  u"&szlig;",  u"&agrave;", u"&aacute;", u"&acirc;",  u"&atilde;",
    u"&auml;",   u"&aring;",  u"&aelig;",  u"&ccedil;", u"&egrave;", u"&eacute;", u"&ecirc;",  u"&euml;",
    u"&igrave;", u"&iacute;", u"&icirc;",  u"&iuml;",   u"&eth;",    u"&ntilde;", u"&ograve;", u"&oacute;",
    u"&ocirc;",  u"&otilde;", u"&ouml;",   u"&divide;", u"&oslash;", u"&ugrave;", u"&uacute;", u"&ucirc;",
    u"&uuml;",   u"&yacute;", u"&thorn;",  u"&yuml;",
};
constexpr size_t kNamed = kMarkup.size();
// Keeps the table in step with the index arithmetic: 4 markup entities and 96 named ones make 100
// entries. A lost or doubled entry stops the build instead of shifting all later names.
static_assert(std::size(kEntities) == kNamed + 0x100 - kFirstNamed);

// Further names that are understood but not written.
struct OtherEntity {
  std::u16string_view text;
  char16_t character;
};
constexpr OtherEntity kOtherEntities[] = {{u"&brvbar;", 0xA6}, {u"&die;", 0xA8}, {u"&hibar;", 0xAF}};

// Returns the entity of a character, which is empty when the character stands for itself.
std::u16string_view EntityOf(char16_t character) {
  // Named characters are found by position: 0xE9 gives 4 + 233 - 160 = 77, which is "&eacute;".
  // Characters above 0xFF have no entity here.
  if (character >= kFirstNamed) return character <= 0xFF ? kEntities[kNamed + character - kFirstNamed] : u"";
  size_t markup = kMarkup.find(character);
  return markup < kMarkup.size() ? kEntities[markup] : u"";
}

char16_t CharacterOf(std::u16string_view entity) {
  size_t found = std::find(std::begin(kEntities), std::end(kEntities), entity) - std::begin(kEntities);
  if (found < kNamed) return kMarkup[found];
  if (found < std::size(kEntities)) return static_cast<char16_t>(kFirstNamed + found - kNamed);
  for (const OtherEntity& other : kOtherEntities)
    if (other.text == entity) return other.character;
  return 0;
}

// Returns the character of a code such as "233;". It is 0 without digits, or when no single unit holds the
// character.
char16_t CharacterOfCode(const char16_t* digits) {
  uint32_t code = 0;
  // Stopping once the code has passed 0xFFFF keeps a long row of digits from overflowing. Reading
  // ends at the first character that is no digit, so a ";" is not required.
  for (; platform::iswdigit(*digits) && code <= 0xFFFF; ++digits) code = code * 10 + (*digits - u'0');
  return code <= 0xFFFF ? static_cast<char16_t>(code) : 0;
}

void WriteHtml(TextSink& sink, const char16_t* text, bool keep_non_ascii = false) {
  for (char16_t character : TextOrEmpty(text)) {
    std::u16string_view entity = keep_non_ascii && character > 127 ? u"" : EntityOf(character);
    entity.empty() ? sink.Write(character) : sink.Write(entity);
  }
}

void WriteTag(TextSink& sink, std::u16string_view opening, const char16_t* first, const char16_t* name,
              const char16_t* last) {
  sink.Write(opening);
  // Each part is escaped on its own and joined without a separator, so a blank between a name and
  // what follows must come from the parts themselves.
  for (const char16_t* part : {first, name, last}) WriteHtml(sink, part);
  sink.Write(u'>');
}

uint32_t Written(const TextSink& sink) { return static_cast<uint32_t>(sink.length()); }

// ---- XML

// This mark precedes the local part of a name that would be no tag name otherwise. After it "." stands for
// "$", and "_x0020_" for the character with that code.
constexpr std::u16string_view kEncodedMark = u"_.1";
constexpr size_t kCodeLength = 7;

bool IsXmlNameCharacter(char16_t character) {
  if (character >= 0xC0) return character <= 0xFF && character != 0xD7 && character != 0xF7;
  char16_t lower = character | 0x20;
  return (lower >= u'a' && lower <= u'z') || platform::iswdigit(character) || character == u'_' ||
         character == u':';
}

// Without a colon, find returns npos and the addition wraps to 0, which means no prefix. The colon
// itself is counted: "a:b" gives 2.
size_t PrefixLength(std::u16string_view name) { return name.find(u':') + 1; }

// Returns whether no tag may hold this character, not even after its first one.
bool IsForeignToTags(char16_t c) {
  // "$" passes here because WriteEncoded turns it into "." and not into a code; NeedsMark
  // therefore tests for it separately.
  if (c < 0x80) return !IsXmlNameCharacter(c) && c != u'-' && c != u'.' && c != u'$';
  // Both ends of a range belong to it. The one from 0xD800 takes in the surrogates, so a character
  // made of two units is written as two codes.
  constexpr char16_t kRanges[][2] = {{0x80, 0xB6},     {0xB8, 0xBF},     {0xD7, 0xD7},     {0xF7, 0xF7},
                                     {0x37E, 0x37E},   {0x2000, 0x200B}, {0x200E, 0x203E}, {0x2041, 0x206F},
                                     {0x2190, 0x2BFF}, {0x2FF0, 0x3000}, {0xD800, 0xF8FF}, {0xFDD0, 0xFDEF},
                                     {0xFFFE, 0xFFFF}};
  return std::ranges::any_of(kRanges, [c](auto& range) { return c >= range[0] && c <= range[1]; });
}

bool NeedsMark(std::u16string_view name) {
  size_t prefix = PrefixLength(name);
  bool starts_with_digit = !name.empty() && platform::iswdigit(name[0]);
  // A leading digit matters only without a prefix, when it would be the first character of the
  // tag: "1a" needs the mark, "x:1a" does not. A "." does not call for the mark, since it has a
  // special meaning only after one.
  return (prefix == 0 && starts_with_digit) ||
         std::ranges::any_of(name.substr(prefix), [](char16_t c) { return c == u'$' || IsForeignToTags(c); });
}

// Writes what follows the mark. Returns false as soon as a character does not fit.
bool WriteEncoded(TextSink& sink, std::u16string_view text) {
  return std::ranges::all_of(text, [&](char16_t c) {
    // A "." in the name must go out as a code, because a bare "." after the mark is read back as
    // "$": "a$b.c" becomes "a.b_x002E_c".
    if (c != u'.' && !IsForeignToTags(c)) return sink.Write(c == u'$' ? u'.' : c);
    char16_t code[kCodeLength + 1];
    platform::FormatText(code, std::size(code), u"_x%04X_", uint32_t{c});
    return sink.Write(std::u16string_view(code, kCodeLength));
  });
}

// Returns the character of the code that a text such as "_x0020_..." begins with, or 0 when it begins with
// none.
char16_t CharacterOfTagCode(std::u16string_view text) {
  if (text.size() < kCodeLength || !text.starts_with(u"_x") || text[kCodeLength - 1] != u'_') return 0;
  uint32_t code = 0;
  for (char16_t c : text.substr(2, 4)) {
    const size_t digit = std::u16string_view(u"0123456789ABCDEF").find(c);
    if (digit == std::u16string_view::npos) return 0;
    code = 16 * code + static_cast<uint32_t>(digit);
  }
  const auto character = static_cast<char16_t>(code);
  // Accepts a code only for a character that WriteEncoded would have coded. "_x0041_" would be
  // "A", which needs no code, so it stays as seven ordinary characters.
  return character == u'.' || IsForeignToTags(character) ? character : 0;
}

bool WriteDecoded(TextSink& sink, std::u16string_view text) {
  while (!text.empty()) {
    const char16_t coded = CharacterOfTagCode(text);
    // A code is tried first, then "." as "$"; any other unit goes through as it is. So
    // "a.b_x002E_c" comes back as "a$b.c".
    if (!sink.Write(coded ? coded : text[0] == u'.' ? u'$' : text[0])) return false;
    text.remove_prefix(coded ? kCodeLength : 1);
  }
  return true;
}

}  // namespace

// The result is either an entity in the constant table or the caller's buffer, so it must be read
// through the returned pointer: the buffer stays untouched when there is an entity. Two units are
// enough for the buffer.
const char16_t* StrCnvChrToHtmlPsz(char16_t character, char16_t* buffer) {
  std::u16string_view entity = EntityOf(character);
  if (!entity.empty()) return entity.data();
  buffer[0] = character;
  buffer[1] = 0;
  return buffer;
}

char16_t StrCnvHtmlToChrC(const char16_t* text) {
  constexpr size_t kLongest = 14;
  if (!text || text[0] != u'&') return 0;
  if (text[1] == u'#') return CharacterOfCode(text + 2);
  std::u16string_view start(text, platform::wcsnlen(text, kLongest));
  // Without a ";" in reach, npos + 1 is 0 and the lookup gets an empty entity, which matches
  // nothing and gives 0. With "&lt;b" only "&lt;" is looked up.
  return CharacterOf(start.substr(0, start.find(u';') + 1));
}

uint32_t StrCnvStrToHtmlU(const char16_t* text, char16_t* output) {
  return StrExCnvStrToHtmlU(text, output, false);
}

// No size is passed, so the caller must provide the room: up to eight units for each character of
// the text, as in "&eacute;", and one for the terminator.
uint32_t StrExCnvStrToHtmlU(const char16_t* text, char16_t* output, bool keep_non_ascii) {
  TextSink sink(output);
  WriteHtml(sink, text, keep_non_ascii);
  sink.Terminate();
  return Written(sink);
}

uint32_t StrCreateHtmlTagU(const char16_t* first, const char16_t* name, const char16_t* last, bool closing,
                           char16_t* output, bool line_break) {
  TextSink sink(output);
  WriteTag(sink, closing ? u"</" : u"<", first, name, last);
  if (line_break) sink.Write(u"\r\n");
  return Written(sink);
}

uint32_t StrCreateHtmlNumValInTagU(int32_t value, const char16_t* first, const char16_t* name,
                                   const char16_t* last, char16_t* output) {
  char16_t digits[12];
  platform::FormatText(digits, std::size(digits), u"%d", value);
  TextSink sink(output);
  WriteTag(sink, u"<", first, name, last);
  sink.Write(digits);
  WriteTag(sink, u"<", first, name, last);
  return Written(sink);
}

uint32_t StrRemoveIllegalXMLNameCharV(char16_t* text) {
  if (!text) return 0;
  char16_t* end = text + platform::wcslen(text);
  // The kept characters move forward in their order inside the same buffer, so the text can only
  // become shorter: "a b-c" turns into "abc" and 3 is returned.
  end = std::remove_if(text, end, [](char16_t c) { return !IsXmlNameCharacter(c); });
  *end = 0;
  return static_cast<uint32_t>(end - text);
}
uint32_t StrRemoveIllegalXMLNameWCharV(char16_t* text) { return StrRemoveIllegalXMLNameCharV(text); }

// Returns output even when the name had to be cut. A caller that must keep the whole name asks
// StrGetXmlTagEncodingSizeU for the extra room first.
char16_t* StrEncodeXmlTagPsz(const char16_t* name, char16_t* output, uint32_t size) {
  if (!output || size == 0) return output;
  std::u16string_view text = TextOrEmpty(name);
  size_t prefix = PrefixLength(text);
  TextSink sink(output, size - 1);
  sink.Write(text.substr(0, prefix));
  const std::u16string_view local = text.substr(prefix);
  if (!NeedsMark(text)) {
    sink.Write(local.substr(0, size - 1 - sink.length()));
  } else if (sink.Write(kEncodedMark)) {
    WriteEncoded(sink, local);
  }
  sink.Terminate();
  return output;
}

// Returns how many units encoding adds to the name, or 0 when the name can stay as it is. "a b"
// becomes "_.1a_x0020_b", 12 units instead of 3, so the result is 9. The terminator is not
// included.
uint32_t StrGetXmlTagEncodingSizeU(const char16_t* name) {
  const std::u16string_view text = TextOrEmpty(name);
  if (!NeedsMark(text)) return 0;
  TextSink counter;
  WriteEncoded(counter, text.substr(PrefixLength(text)));
  return static_cast<uint32_t>(kEncodedMark.size() + PrefixLength(text) + counter.length() - text.size());
}

ResultCode StrDecodeXmlTagF(const char16_t* tag, char16_t* output, uint32_t size) {
  if (!output || size == 0) return kDestinationFull;
  std::u16string_view text = TextOrEmpty(tag);
  std::u16string_view prefix = text.substr(0, PrefixLength(text)), local = text.substr(prefix.size());
  bool is_encoded = local.starts_with(kEncodedMark);
  // A tag without the mark already stands where it belongs, so only its length is tested. A length
  // equal to size would leave no unit for the terminator.
  if (!is_encoded && output == tag) return text.size() < size ? kSuccess : kDestinationFull;
  if (is_encoded) local.remove_prefix(kEncodedMark.size());

  TextSink sink(output, size - 1);
  bool fits = sink.Write(prefix);
  if (fits && is_encoded) {
    fits = WriteDecoded(sink, local);
  } else if (fits) {
    // The cut lets as much as possible reach the output, and the comparison with the full length
    // then reports it: "abcde" with size 4 leaves "abc" and returns kDestinationFull.
    fits = sink.Write(local.substr(0, size - 1 - sink.length())) && sink.length() == text.size();
  }
  sink.Terminate();
  return fits ? kSuccess : kDestinationFull;
}
