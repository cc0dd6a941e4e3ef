// The XML reader. libxml2 parses the whole document, which is kept as flat arrays:
//
//   elements     in document order; each knows where its descendants end, which is where its next sibling
//                stands. Element 0 stands for the document itself.
//   attributes   in the same order
//   names        each one once
//   characters   all texts and attribute values
#include <libxml/parser.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <functional>
#include <unordered_map>

#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/host_library.h"
#include "platform/text.h"
#include "siblings/common/module.h"
#include "siblings/xml.h"
#include "zqkrnl/strhtml.h"

namespace {

using siblings::Attempt;

constexpr int kMostNames = 1 << 16;  // beyond it the parser's dictionary gets slow
// Keeps the 32-bit positions in Document from overflowing, since no byte of input gives more than
// one character. Read checks it before each piece, so the last piece may go past it.
constexpr size_t kMostBytes = 0x7FFFFFFF;

struct Parser : platform::HostLibrary {
  Parser() : HostLibrary("xml2") {
    if (*this) xmlInitParser();
  }
  ZQ_HOST_FUNCTION(xmlInitParser);
  ZQ_HOST_FUNCTION(xmlCreateIOParserCtxt);
  ZQ_HOST_FUNCTION(xmlCtxtUseOptions);
  ZQ_HOST_FUNCTION(xmlParseDocument);
  ZQ_HOST_FUNCTION(xmlStopParser);
  ZQ_HOST_FUNCTION(xmlFreeParserCtxt);
  ZQ_HOST_FUNCTION(xmlDictSize);
  ZQ_HOST_FUNCTION(xmlSetStructuredErrorFunc);
  ZQ_HOST_FUNCTION(__xmlStructuredError);
  ZQ_HOST_FUNCTION(__xmlStructuredErrorContext);
};
const Parser& TheParser() {
  static const Parser& parser = *new Parser;
  return parser;
}

// While one lives, the calling thread's parser prints nothing. Then the former handler is back, since a host
// may use the library, too.
class Silence {
 public:
  Silence() {
    TheParser().xmlSetStructuredErrorFunc(nullptr, [](void*, auto*) {});
  }
  ~Silence() { TheParser().xmlSetStructuredErrorFunc(context_, handler_); }

 private:
  // Members are initialized before the constructor's body runs, so these two still get the former
  // handler and its context.
  xmlStructuredErrorFunc handler_ = *TheParser().__xmlStructuredError();
  void* context_ = *TheParser().__xmlStructuredErrorContext();
};

// Say element a has an attribute x of 1, the empty children b and c, and the text hi. Then a, b
// and c are elements 1, 2 and 3 with the ends 4, 3 and 4, the names are a, x, b, c, and the
// characters are 1hi. Text holds positions instead of pointers, because the characters move while
// the string grows.
struct Document {
  struct Text {
    uint32_t start = 0, length = 0;
  };
  struct Element {
    // `attributes` is a count; they stand together from first_attribute on.
    uint32_t name, first_attribute, attributes;
    uint32_t end = 0;
    Text text = {};
  };
  struct Attribute {
    uint32_t name;
    Text value;
  };
  std::u16string_view View(Text text) const { return {characters.data() + text.start, text.length}; }

  std::vector<Element> elements;
  std::vector<Attribute> attributes;
  std::vector<std::u16string> names;
  std::u16string characters;
};

// Fills the buffer with the next bytes of the document. Returns how many, or -1.
using Source = std::function<int(char* buffer, int size)>;

class DocumentBuilder {
 public:
  DocumentBuilder(Document& document, Source source, std::string_view character_instruction)
      : document_(document), source_(std::move(source)), character_instruction_(character_instruction) {}

  ResultCode Build() {
    const Parser& parser = TheParser();
    if (!parser) return kNotSupported;
    document_.elements.push_back({0, 0, 0});
    // Sized once for the document and all allowed levels, so that open_[level_] is in range from 0
    // to 256.
    open_.resize(XmlInterface::kMostLevels + 1);

    Silence silence;
    xmlSAXHandler handler = Handler();
    auto read = [](void* self, char* buffer, int size) { return Self(self).Read(buffer, size); };
    // The first `this` comes back as `self` in the handlers, the second in `read`. There is no
    // close function: whoever made the source closes what it reads.
    context_ = parser.xmlCreateIOParserCtxt(&handler, this, read, nullptr, this, XML_CHAR_ENCODING_NONE);
    if (!context_) return kOutOfMemory;
    // Without a document type the only entities to replace are the five that are built in.
    parser.xmlCtxtUseOptions(context_, XML_PARSE_NOENT | XML_PARSE_NONET);
    parser.xmlParseDocument(context_);
    // An earlier code is kept, as it tells the cause: a failed read may also leave a document that
    // is not well-formed. A size of 1 means that only the entry of the document itself is there.
    if (result_ == kSuccess && (!context_->wellFormed || level_ != 0 || document_.elements.size() == 1))
      result_ = kBadParameter;
    parser.xmlFreeParserCtxt(context_);
    // OnEnd never closes element 0, and the reader needs its end to know when the document has no
    // more children.
    document_.elements[0].end = static_cast<uint32_t>(document_.elements.size());
    return result_;
  }

 private:
  struct OpenElement {
    uint32_t index = 0;
    int namespaces = 0;  // in scope
    std::u16string text;
  };

  static DocumentBuilder& Self(void* self) { return *static_cast<DocumentBuilder*>(self); }
  static std::string_view Bytes(const xmlChar* bytes, size_t size) {
    return {reinterpret_cast<const char*>(bytes), size};
  }
  static std::string_view Bytes(const xmlChar* bytes) {
    return bytes ? reinterpret_cast<const char*>(bytes) : "";
  }

  // Runs a step for the parser, through which no exception may pass.
  template <auto Step, class... Arguments>
  static void Run(void* self, Arguments... arguments) {
    DocumentBuilder& builder = Self(self);
    // The first failure stays: once there is one, later callbacks of the parser do nothing but
    // stop it again.
    if (builder.result_ == kSuccess) builder.result_ = Attempt([&] { return (builder.*Step)(arguments...); });
    if (builder.result_ != kSuccess) TheParser().xmlStopParser(builder.context_);
  }

  static xmlSAXHandler Handler() {
    xmlSAXHandler handler = {};
    // Without this mark libxml2 would not call the two handlers that know namespaces.
    handler.initialized = XML_SAX2_MAGIC;
    handler.internalSubset = Run<&DocumentBuilder::OnDocumentType>;
    handler.startElementNs = Run<&DocumentBuilder::OnStart>;
    handler.endElementNs = Run<&DocumentBuilder::OnEnd>;
    handler.characters = handler.ignorableWhitespace = handler.cdataBlock = Run<&DocumentBuilder::OnText>;
    handler.processingInstruction = Run<&DocumentBuilder::OnInstruction>;
    return handler;
  }

  // Gives the parser the next few thousand bytes. It goes on after an error, and older ones compare all
  // attributes of a tag with each other before they tell of the tag: so the limits are also watched here.
  int Read(char* buffer, int size) {
    bool is_hostile = context_ && (!context_->wellFormed || IsTagTooLong() || HasTooManyNames());
    if (result_ == kSuccess && (is_hostile || bytes_ > kMostBytes)) result_ = kBadParameter;
    // 0 looks like the end of the document to the parser; the real cause waits in result_ for
    // Build.
    if (result_ != kSuccess) return 0;
    int count = source_(buffer, size);
    if (count < 0) result_ = kInputOutputError;
    bytes_ += std::max(count, 0);
    return std::max(count, 0);
  }
  bool IsTagTooLong() const {
#if LIBXML_VERSION < 21400
    // The exact limit is in OnStart. This one is compared with the room that the parser has
    // allotted: 20480 slots, where 1024 attributes need 5120, so that growth in steps does not
    // refuse a permitted tag. nsNr counts two entries for each namespace.
    constexpr int kAttributeRoom = 5 * 4 * XmlInterface::kMostAttributes;  // five slots each, grown in steps
    return context_->maxatts > kAttributeRoom || context_->nsNr / 2 > int{XmlInterface::kMostNamespaces};
#else
    return false;  // the parser finds them by their hashes
#endif
  }
  bool HasTooManyNames() const { return TheParser().xmlDictSize(context_->dict) > kMostNames; }

  ResultCode OnDocumentType(const xmlChar*, const xmlChar*, const xmlChar*) { return kBadParameter; }

  // Takes the start of an element. Each of its attributes is five pointers: local name, prefix, namespace,
  // start and end of the value.
  ResultCode OnStart(const xmlChar* name, const xmlChar*, const xmlChar*, int namespaces, const xmlChar**,
                     int count, int, const xmlChar** attributes) {
    // The parser counts just the declarations of this tag; those of the parents are added. With 3
    // in scope and 2 new ones the element has 5, and OnEnd drops the new ones with the level.
    namespaces += open_[level_].namespaces;
    if (level_ == XmlInterface::kMostLevels || count > int{XmlInterface::kMostAttributes} ||
        namespaces > int{XmlInterface::kMostNamespaces})
      return kBadParameter;
    open_[++level_].namespaces = namespaces;
    open_[level_].index = static_cast<uint32_t>(document_.elements.size());
    document_.elements.push_back(
        {NumberOf(name), static_cast<uint32_t>(document_.attributes.size()), static_cast<uint32_t>(count)});
    for (; count > 0; --count, attributes += 5) {
      auto start = static_cast<uint32_t>(document_.characters.size());
      Append(document_.characters, Bytes(attributes[3], attributes[4] - attributes[3]));
      document_.attributes.push_back({NumberOf(attributes[0]), TextFrom(start)});
    }
    return longest_name_ > XmlInterface::kLongestName ? kBadParameter : kSuccess;
  }

  // Hands over the text gathered at this level. Children end first, so with x, a child holding y,
  // then z, the characters get y and then xz in one piece. The cleared entry serves the next
  // element at this level.
  ResultCode OnEnd(const xmlChar*, const xmlChar*, const xmlChar*) {
    OpenElement& open = open_[level_--];
    auto start = static_cast<uint32_t>(document_.characters.size());
    document_.characters += open.text;
    open.text.clear();
    Document::Element& element = document_.elements[open.index];
    element.text = TextFrom(start);
    element.end = static_cast<uint32_t>(document_.elements.size());
    return kSuccess;
  }

  ResultCode OnText(const xmlChar* bytes, int size) {
    Append(open_[level_].text, Bytes(bytes, size));
    return kSuccess;
  }

  ResultCode OnInstruction(const xmlChar* target, const xmlChar* data) {
    if (Bytes(target) != character_instruction_) return kSuccess;
    std::string_view digits = Bytes(data);
    // With blanks alone find_last_not_of gives npos, and npos + 1 is 0: the digits are then empty
    // and from_chars refuses them.
    digits = digits.substr(0, digits.find_last_not_of(" \t\n") + 1);
    uint16_t character = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), character, 16);
    // All of it must be hexadecimal digits of a 16-bit number: 1B gives 27, while 1G stops early
    // and 10000 is out of range.
    if (error != std::errc() || end != digits.data() + digits.size()) return kBadParameter;
    open_[level_].text += static_cast<char16_t>(character);
    return kSuccess;
  }

  static void Append(std::u16string& text, std::string_view utf8) {
    if (utf8.empty()) return;
    size_t length = text.size();
    int size = static_cast<int>(utf8.size());
    // UTF-8 never gives more units than it has bytes, so this is room enough; the next step cuts
    // what is left over. A two-byte character after 3 units makes the length 5, then 4.
    text.resize(length + utf8.size());
    text.resize(length +
                platform::MultiByteToWideChar(platform::kUtf8, 0, utf8.data(), size, &text[length], size));
  }
  Document::Text TextFrom(uint32_t start) const {
    return {start, static_cast<uint32_t>(document_.characters.size() - start)};
  }

  // Returns the number of a name, which the parser keeps at one address.
  uint32_t NumberOf(const xmlChar* name) {
    // Comparing addresses is enough to find equal names. Only local names come here, so the same
    // name under two prefixes has one number.
    auto [known, is_new] = numbers_.try_emplace(name, static_cast<uint32_t>(document_.names.size()));
    if (is_new) {
      document_.names.push_back(platform::Utf16(Bytes(name)));
      longest_name_ = std::max(longest_name_, document_.names.back().size());
    }
    return known->second;
  }

  Document& document_;
  Source source_;
  std::string_view character_instruction_;
  xmlParserCtxt* context_ = nullptr;
  ResultCode result_ = kSuccess;
  std::vector<OpenElement> open_;
  uint32_t level_ = 0;
  std::unordered_map<const xmlChar*, uint32_t> numbers_;
  size_t longest_name_ = 0, bytes_ = 0;
};

// next_ moves only forward, so an element can be entered or skipped once. It stands after the
// current element and at most at its end; when it equals that end, no child is left. In the
// example at Document, selecting a makes next_ 2 and selecting b makes it 3, which is the end of
// b: b can be left, and c is next.
class Reader final : public XmlInterface {
 public:
  static ResultCode Make(Source source, Owner* made) {
    siblings::AskForMemory();
    auto reader = std::make_unique<Reader>();
    ResultCode result = DocumentBuilder(reader->document_, std::move(source), kCharacterInstruction).Build();
    if (result == kSuccess) *made = std::move(reader);
    return result;
  }

  bool SetSpecialEncodingB(bool on) override {
    return kSuccess == Attempt([&] {
             // Same order as document_.names, so that NameAfter can use the same number in either
             // list. Attribute names are not decoded: FindAttribute reads the document's own.
             decoded_names_ = on ? document_.names : std::vector<std::u16string>();
             for (std::u16string& name : decoded_names_) {
               StrDecodeXmlTagF(name.c_str(), name.data(), static_cast<uint32_t>(name.size() + 1));
               name.resize(platform::wcslen(name.c_str()));
             }
             return kSuccess;
           });
  }

  bool SelectElemB() override {
    uint32_t child = next_;
    // SkipElemB does the check and ends the peek, but puts next_ behind the whole child. It is set
    // back below to the place right after the child, where its first descendant would be.
    if (!SkipElemB()) return false;
    path_[++level_] = child;
    next_ = child + 1;
    return true;
  }
  bool PeekElemB() override { return is_peeking_ = HasUnreadChild(); }
  bool LeaveElemB() override {
    is_peeking_ = false;
    if (level_ == 0 || HasUnreadChild()) return false;
    // next_ is the end of the element being left, which is already the parent's next child or the
    // parent's own end.
    level_ -= 1;
    return true;
  }
  bool SkipElemB() override {
    is_peeking_ = false;
    if (!HasUnreadChild()) return false;
    next_ = document_.elements[next_].end;
    return true;
  }
  bool SkipRestB() override {
    is_peeking_ = false;
    next_ = Current().end;
    return true;
  }

  bool IsThisNameB(const char16_t* prefix, const char16_t* name) override {
    std::u16string_view rest;
    return NameAfter(TextOf(prefix), rest) && platform::EqualNoCase(rest, TextOf(name));
  }
  bool ExtractNameB(const char16_t* prefix, char16_t* buffer, uint32_t size) override {
    std::u16string_view rest;
    return NameAfter(TextOf(prefix), rest) ? HandOut(rest, buffer, size) : Nothing(buffer, size);
  }

  bool ReadAttrB(const char16_t* name, char16_t* buffer, uint32_t size) override {
    const Document::Attribute* attribute = FindAttribute(TextOf(name));
    return attribute ? HandOut(document_.View(attribute->value), buffer, size) : Nothing(buffer, size);
  }
  bool ReadAttrB(const char16_t* name, std::u16string* value) override {
    const Document::Attribute* attribute = FindAttribute(TextOf(name));
    if (attribute) *value = document_.View(attribute->value);
    return attribute;
  }
  bool ReadAttrB(const char16_t* name, uint32_t* value) override {
    const Document::Attribute* attribute = FindAttribute(TextOf(name));
    if (!attribute || !value) return false;
    std::u16string_view digits = document_.View(attribute->value);
    digits = platform::TrimRight(digits);
    while (digits.starts_with(u' ')) digits.remove_prefix(1);
    // The sign negates the 64-bit number at the end, and the low half is kept: -1 gives 0xFFFFFFFF
    // and -5 gives 0xFFFFFFFB.
    bool is_negative = digits.starts_with(u'-');
    if (is_negative) digits.remove_prefix(1);
    uint64_t number = 0;
    for (char16_t digit : digits) {
      // A character that is no digit may spoil the number here, but the next line refuses it in
      // the same step. As the number was at most UINT32_MAX before, ten times that fits 64 bits.
      number = number * 10 + (digit - u'0');
      if (!platform::iswdigit(digit) || number > UINT32_MAX) return false;
    }
    if (digits.empty()) return false;
    *value = static_cast<uint32_t>(is_negative ? -number : number);
    return true;
  }
  bool ReadTextB(char16_t* buffer, uint32_t size) override {
    std::u16string_view text = document_.View(Current().text);
    return level_ > 0 && !text.empty() ? HandOut(text, buffer, size) : Nothing(buffer, size);
  }
  bool ReadTextB(std::u16string* text) override {
    *text = level_ > 0 ? document_.View(Current().text) : std::u16string_view();
    return !text->empty();
  }

 private:
  const Document::Element& Current() const { return document_.elements[path_[level_]]; }
  bool HasUnreadChild() const { return next_ < Current().end; }

  bool NameAfter(std::u16string_view prefix, std::u16string_view& rest) const {
    // Element 0 carries the name number 0, which belongs to the document element; without this
    // test the document would seem to have that name.
    if (level_ == 0 && !is_peeking_) return false;
    const auto& names = decoded_names_.empty() ? document_.names : decoded_names_;
    std::u16string_view name = names[(is_peeking_ ? document_.elements[next_] : Current()).name];
    // A shorter name gives a shorter piece, which does not match, so the substr below stays in
    // range. An empty prefix matches.
    if (!platform::EqualNoCase(name.substr(0, prefix.size()), prefix)) return false;
    rest = name.substr(prefix.size());
    return true;
  }

  const Document::Attribute* FindAttribute(std::u16string_view name) const {
    const Document::Element& element = Current();
    for (uint32_t i = 0; i < element.attributes; ++i) {
      const Document::Attribute& attribute = document_.attributes[element.first_attribute + i];
      if (platform::EqualNoCase(document_.names[attribute.name], name)) return &attribute;
    }
    return nullptr;
  }

  static bool HandOut(std::u16string_view text, char16_t* buffer, uint32_t size) {
    // A text of 4 units needs a size of 5, for the terminator. A refusal leaves the cursor in
    // place, so a caller may ask again with a larger buffer.
    if (!buffer || text.size() >= size) return Nothing(buffer, size);
    platform::CopyCut(buffer, size, text);
    return true;
  }

  Document document_;
  std::vector<std::u16string> decoded_names_;  // with the special encoding
  uint32_t path_[kMostLevels + 1] = {};        // from the document to the current element
  uint32_t level_ = 0;
  uint32_t next_ = 1;  // the first element that was not read yet
  bool is_peeking_ = false;
};

}  // namespace

ResultCode XmlInterface::LastFileCode() {
  switch (platform::GetLastError()) {
    case platform::kErrorFileNotFound:
    case platform::kErrorPathNotFound:
      return kNotFound;
    case platform::kErrorNotEnoughMemory:
      return kOutOfMemory;
    case platform::kErrorAccessDenied:
      return kProtectionViolation;
    case platform::kErrorSharingViolation:
      return kInUse;
    case platform::kErrorDiskFull:
      return kDestinationFull;
    default:
      return kInputOutputError;
  }
}

ResultCode XmlInterface::CreateReaderFromMemF(const void* memory, size_t bytes, bool, Owner* reader) {
  reader->reset();
  if (!memory) return kBadParameter;
  std::string_view rest(static_cast<const char*>(memory), bytes);
  // Captured by reference, because std::function copies the lambda: the copies then advance the
  // same rest. When that is empty, copy gives 0, which ends the document.
  auto read = [&rest](char* buffer, int size) {
    size_t count = rest.copy(buffer, size);
    rest.remove_prefix(count);
    return static_cast<int>(count);
  };
  return Attempt([&] { return Reader::Make(read, reader); });
}

ResultCode XmlInterface::CreateReaderFromFileF(const char16_t* path, bool, Owner* reader) {
  using namespace platform;
  reader->reset();
  if (!path) return kBadParameter;
  Handle file = CreateFileW(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
  if (file == kInvalidHandle) return LastFileCode();
  auto read = [file](char* buffer, int size) {
    uint32_t count = 0;
    // -1 becomes kInputOutputError in DocumentBuilder::Read, and a count of 0 ends the document.
    return ReadFile(file, buffer, size, &count) ? static_cast<int>(count) : -1;
  };
  // An exception must not get past this line, or the file would stay open. Nothing reads the file
  // later, as Make has parsed the whole document.
  ResultCode result = Attempt([&] { return Reader::Make(read, reader); });
  CloseHandle(file);
  return result;
}
