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
static_assert(std::size(kEntities) == kNamed + 0x100 - kFirstNamed);

// Further names that are understood but not written.
struct OtherEntity {
  std::u16string_view text;
  char16_t character;
};
constexpr OtherEntity kOtherEntities[] = {{u"&brvbar;", 0xA6}, {u"&die;", 0xA8}, {u"&hibar;", 0xAF}};

// Empty when the character stands for itself.
std::u16string_view EntityOf(char16_t character) {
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

// The code of "233;...": 0 without digits or when no single unit holds it.
char16_t CharacterOfCode(const char16_t* digits) {
  uint32_t code = 0;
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
  for (const char16_t* part : {first, name, last}) WriteHtml(sink, part);
  sink.Write(u'>');
}

uint32_t Written(const TextSink& sink) { return static_cast<uint32_t>(sink.length()); }

// ---- XML

// Put before the local part of a name that is no tag name without it. In what follows "." stands for "$".
constexpr std::u16string_view kEncodedMark = u"_.1";

bool IsXmlNameCharacter(char16_t character) {
  if (character >= 0xC0) return character <= 0xFF && character != 0xD7 && character != 0xF7;
  char16_t lower = character | 0x20;
  return (lower >= u'a' && lower <= u'z') || platform::iswdigit(character) || character == u'_' ||
         character == u':';
}

size_t PrefixLength(std::u16string_view name) { return name.find(u':') + 1; }

bool NeedsMark(std::u16string_view name) {
  size_t prefix = PrefixLength(name);
  bool starts_with_digit = !name.empty() && platform::iswdigit(name[0]);
  return name.find(u'$', prefix) != name.npos || (prefix == 0 && starts_with_digit);
}

// False as soon as a character does not fit.
bool WriteReplacing(TextSink& sink, std::u16string_view text, char16_t from, char16_t to) {
  return std::all_of(text.begin(), text.end(), [&](char16_t c) { return sink.Write(c == from ? to : c); });
}

}  // namespace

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
  return CharacterOf(start.substr(0, start.find(u';') + 1));
}

uint32_t StrCnvStrToHtmlU(const char16_t* text, char16_t* output) {
  return StrExCnvStrToHtmlU(text, output, false);
}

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
  end = std::remove_if(text, end, [](char16_t c) { return !IsXmlNameCharacter(c); });
  *end = 0;
  return static_cast<uint32_t>(end - text);
}
uint32_t StrRemoveIllegalXMLNameWCharV(char16_t* text) { return StrRemoveIllegalXMLNameCharV(text); }

char16_t* StrEncodeXmlTagPsz(const char16_t* name, char16_t* output, uint32_t size) {
  if (!output || size == 0) return output;
  std::u16string_view text = TextOrEmpty(name);
  size_t prefix = PrefixLength(text);
  TextSink sink(output, size - 1);
  sink.Write(text.substr(0, prefix));
  if (!NeedsMark(text) || sink.Write(kEncodedMark)) WriteReplacing(sink, text.substr(prefix), u'$', u'.');
  sink.Terminate();
  return output;
}

uint32_t StrGetXmlTagEncodingSizeU(const char16_t* name) {
  return NeedsMark(TextOrEmpty(name)) ? static_cast<uint32_t>(kEncodedMark.size()) : 0;
}

ResultCode StrDecodeXmlTagF(const char16_t* tag, char16_t* output, uint32_t size) {
  if (!output || size == 0) return kDestinationFull;
  std::u16string_view text = TextOrEmpty(tag);
  std::u16string_view prefix = text.substr(0, PrefixLength(text)), local = text.substr(prefix.size());
  bool is_encoded = local.starts_with(kEncodedMark);
  if (!is_encoded && output == tag) return text.size() < size ? kSuccess : kDestinationFull;
  if (is_encoded) local.remove_prefix(kEncodedMark.size());

  TextSink sink(output, size - 1);
  bool fits = sink.Write(prefix) && WriteReplacing(sink, local, is_encoded ? u'.' : u'$', u'$');
  sink.Terminate();
  return fits ? kSuccess : kDestinationFull;
}
