// The XML writer. Text gathers as UTF-16 and is encoded a block at a time, into memory or into a new file
// beside the one that it is to become. Writing needs no parser, so libxml2 is not loaded for it.
#include <algorithm>
#include <cstring>

#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "siblings/common/module.h"
#include "siblings/xml.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strhtml.h"

namespace {

using siblings::Attempt;
using Text = std::u16string_view;

// Builds an XML document from calls that start elements, add attributes and text, and end
// elements. The calls that add content run as steps through Write, which refuses work once the
// writer is over and sends gathered text through Flush to the virtual Put. The memory and file
// variants differ in where Put leaves the bytes and in how the finished document is handed over.
// Names, prefixes and limits are checked against the stacks open_, names_ and bindings_, which End
// cuts back together. Begin has to come first, and Complete ends the document once.
constexpr size_t kBlockLength = 32 * 1024;
constexpr Text kDeclarationName = u"xmlns";

// Setting bit 0x20 folds capitals onto small letters: 'A' (0x41) becomes 0x61, while '@' becomes
// 0x60 and '[' becomes 0x7B, both just outside a to z.
bool CanStartName(char16_t c) {
  if (c < 0x80) return ((c | 0x20) >= u'a' && (c | 0x20) <= u'z') || c == u'_';
  // Surrogates are left out, so a name with a character beyond U+FFFF is refused.
  constexpr char16_t kRanges[][2] = {{0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},
                                     {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F}, {0x2C00, 0x2FEF},
                                     {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}};
  return std::ranges::any_of(kRanges, [c](auto& range) { return c >= range[0] && c <= range[1]; });
}

bool CanContinueName(char16_t c) {
  return CanStartName(c) || platform::iswdigit(c) || c == u'-' || c == u'.' || c == 0xB7 ||
         (c >= 0x300 && c <= 0x36F) || c == 0x203F || c == 0x2040;
}

// Returns whether the text is a name without a colon.
bool IsName(Text name) {
  // The test for an empty name must precede the read of name[0]. No range admits a colon, so
  // callers have to split off the prefix beforehand.
  return !name.empty() && name.size() <= XmlInterface::kLongestName && CanStartName(name[0]) &&
         std::ranges::all_of(name, CanContinueName);
}

bool IsBlank(Text text) { return text.find_first_not_of(u' ') == text.npos; }

// Returns what stands for a character that a reader would take for markup or would change; null for all
// others.
const char16_t* ReferenceFor(char16_t c, bool in_attribute) {
  switch (c) {
    case u'<':
      return u"&lt;";
    case u'>':
      return u"&gt;";
    case u'&':
      return u"&amp;";
    case u'\r':
      return u"&#13;";
    case u'"':
      // IsPlain stops at quotation marks in text too. They must come back as themselves, since
      // null would send them to Escape's branch for characters that XML cannot hold.
      return in_attribute ? u"&quot;" : u"\"";
    case u'\n':
      // Readers turn line breaks and tabs inside an attribute value into blanks, so there they
      // need references.
      return in_attribute ? u"&#10;" : u"\n";
    case u'\t':
      return in_attribute ? u"&#9;" : u"\t";
    default:
      return nullptr;
  }
}

bool IsPlain(char16_t c) {
  if (c > u'>') return c < 0xD800 || (c >= 0xE000 && c < 0xFFFE);
  return c >= u' ' && c != u'<' && c != u'>' && c != u'&' && c != u'"';
}

class Writer : public XmlInterface {
 public:
  // Begins the document. Returns kBadParameter for an unknown encoding.
  ResultCode Begin(bool indented, const char16_t* encoding) {
    is_indented_ = indented;
    is_utf16_ = platform::EqualNoCase(TextOf(encoding), u"UTF-16");
    if (!is_utf16_ && !platform::EqualNoCase(TextOf(encoding), u"UTF-8")) return kBadParameter;
    text_ = is_utf16_ ? u"\uFEFF<?xml version=\"1.0\" encoding=\"UTF-16\"?>\n"
                      : u"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    return kSuccess;
  }

  bool SetSpecialEncodingB(bool on) override {
    encodes_names_ = on;
    return true;
  }

  bool StartElemB(const char16_t* prefix, const char16_t* name, const char16_t* space) override {
    char16_t encoded[kLongestName + 2];  // a name that is cut here is too long anyway
    if (encodes_names_) name = StrEncodeXmlTagPsz(name, encoded, std::size(encoded));
    return Write([&] { return Start(TextOf(prefix), TextOf(name), TextOf(space)); });
  }

  bool DeclarePrefixB(const char16_t* prefix, const char16_t* space) override {
    return Write([&] { return is_in_tag_ && !IsBlank(TextOf(space)) && Declare(TextOf(prefix), space); });
  }

  bool WriteAttrB(const char16_t* qualified_name, Text value) override {
    Text prefix, name = TextOf(qualified_name);
    // Only the first colon splits: "p:id" gives p and id, while "p:a:b" leaves "a:b" for IsName to
    // refuse. A leading colon stays in the name and is refused likewise.
    if (size_t colon = name.find(u':'); colon != 0 && colon != name.npos) {
      prefix = name.substr(0, colon);
      name.remove_prefix(colon + 1);
    }
    return Write([&] {
      if (!is_in_tag_) return false;
      if (prefix == kDeclarationName) return IsName(name) && !IsBlank(value) && Declare(name, value);
      if (prefix.empty() && name == kDeclarationName) return IsBlank(value) || Declare({}, value);
      return Attribute(prefix, name, {}, value);
    });
  }

  bool WriteAttrB(const char16_t* name, uint32_t value) override {
    // Ten places fit the largest value, 4294967295. Digits fill from the end, and the loop runs
    // once even for 0, which gives "0".
    char16_t digits[10];
    char16_t* first = std::end(digits);
    do *--first = static_cast<char16_t>(u'0' + value % 10);
    while (value /= 10);
    return WriteAttrB(name, Text(first, std::end(digits)));
  }

  bool WriteAttrB(const char16_t* prefix, const char16_t* name, const char16_t* space, Text value) override {
    // An attribute without a prefix belongs to no namespace, not even the default one, so a
    // namespace given without a prefix is refused.
    if (TextOf(prefix).empty()) return IsBlank(TextOf(space)) && WriteAttrB(name, value);
    return Write([&] { return is_in_tag_ && Attribute(prefix, TextOf(name), TextOf(space), value); });
  }

  bool WriteTextB(Text text) override {
    return Write([&] {
      if (open_.empty()) return false;
      // Empty text leaves the tag open, so attributes may still follow and the element can still
      // end as "/>".
      if (text.empty()) return true;
      CloseTag();
      open_.back().has_text = true;
      Escape(text, false);
      return true;
    });
  }

  bool EndElemB() override {
    return Write([&] {
      if (open_.empty()) return false;
      End();
      return true;
    });
  }

 protected:
  // Takes encoded bytes. Returns false when they cannot be kept.
  virtual bool Put(std::string_view bytes) = 0;

  // Ends the document. Returns true when all of it has been put.
  bool Complete() {
    // Elements still open are ended here, and a document without a root fails. The flush is part
    // of the step, so a failed Put makes the result false.
    bool is_whole = Write([&] {
      if (!has_element_) return false;
      while (!open_.empty()) End();
      text_ += u'\n';
      return Flush();
    });
    is_over_ = true;
    return is_whole;
  }

 private:
  struct OpenElement {
    size_t name_start;  // in names_
    size_t bindings;    // how many were in scope before it
    bool has_text;      // here or further out: blanks would become part of it
    bool has_children = false;
  };
  struct Binding {
    std::u16string prefix, space;
  };

  // Runs one step, then passes on a block if enough has gathered. A step that returns false
  // refuses only that call and the writer goes on; a failed Flush or a lack of memory ends it for
  // good.
  template <class Step>
  bool Write(Step step) {
    if (is_over_) return false;
    try {
      if (!step()) return false;
      // Flushing happens between steps, so the block length is a threshold and not a limit, and a
      // surrogate pair, which Escape appends whole, is not split between two blocks.
      is_over_ = text_.size() >= kBlockLength && !Flush();
    } catch (const std::bad_alloc&) {
      is_over_ = true;
    }
    return !is_over_;
  }

  bool Flush() {
    std::string_view bytes(reinterpret_cast<const char*>(text_.data()), text_.size() * sizeof(char16_t));
    if (!is_utf16_) {
      // One UTF-16 unit needs at most three bytes in UTF-8; a pair takes four for its two units.
      // The check keeps the tripled length within the int that the conversion takes.
      if (text_.size() > INT32_MAX / 3) return false;
      if (encoded_.size() < text_.size() * 3) encoded_.resize(text_.size() * 3);
      int size =
          platform::WideCharToMultiByte(platform::kUtf8, 0, text_.data(), static_cast<int>(text_.size()),
                                        encoded_.data(), static_cast<int>(encoded_.size()));
      bytes = {encoded_.data(), static_cast<size_t>(size)};
    }
    bool is_put = Put(bytes);
    text_.clear();
    return is_put;
  }

  bool Start(Text prefix, Text name, Text space) {
    if (!IsName(name) || open_.size() == kMostLevels || (open_.empty() && has_element_)) return false;
    // Both checks come before the first change, so a refused element leaves no trace. A new
    // namespace must be bindable now, so that Declare does not refuse it after the tag has begun.
    if (IsBlank(space) ? !IsUsable(prefix) : !IsBound(prefix, space) && !CanBind(prefix)) return false;
    CloseTag();
    bool in_text = !open_.empty() && open_.back().has_text;
    if (!open_.empty()) {
      open_.back().has_children = true;
      // The parent is still on top of open_, so a child of the root gets 2 * 1 blanks.
      if (!in_text) Indent();
    }
    open_.push_back({names_.size(), bindings_.size(), in_text});
    AppendName(names_, prefix, name);
    text_ += u'<';
    text_ += Text(names_).substr(open_.back().name_start);
    has_element_ = is_in_tag_ = true;
    attributes_.assign(1, u' ');
    attribute_count_ = 0;
    return IsBlank(space) || Declare(prefix, space);
  }

  void End() {
    OpenElement element = open_.back();
    // Popping first lets Indent put the end tag at the depth of its start tag. A tag that is still
    // open has had no content and closes in the short form.
    open_.pop_back();
    if (std::exchange(is_in_tag_, false)) {
      text_ += u"/>";
    } else {
      if (element.has_children && !element.has_text) Indent();
      text_ += u"</";
      text_ += Text(names_).substr(element.name_start);
      text_ += u'>';
    }
    names_.resize(element.name_start);
    bindings_.resize(element.bindings);
  }

  void CloseTag() {
    if (std::exchange(is_in_tag_, false)) text_ += u'>';
  }

  void Indent() {
    if (!is_indented_) return;
    text_ += u'\n';
    text_.append(2 * open_.size(), u' ');
  }

  // ---- Namespaces. The empty prefix stands for the default one.

  const Binding* Find(Text prefix) const {
    // The search runs from the newest binding, so an inner prefix hides the same one further out.
    auto found = std::find_if(bindings_.rbegin(), bindings_.rend(),
                              [prefix](const Binding& binding) { return binding.prefix == prefix; });
    return found == bindings_.rend() ? nullptr : &*found;
  }
  bool IsUsable(Text prefix) const { return prefix.empty() || prefix == u"xml" || Find(prefix); }
  bool IsBound(Text prefix, Text space) const {
    const Binding* binding = Find(prefix);
    return binding && binding->space == space;
  }
  bool CanBind(Text prefix) const {
    return bindings_.size() < kMostNamespaces &&
           (prefix.empty() || (IsName(prefix) && prefix != u"xml" && prefix != kDeclarationName));
  }

  bool Declare(Text prefix, Text space) {
    if (IsBound(prefix, space)) return true;
    const Binding* former = Find(prefix);
    // If two bindings were in scope before this element, one at index 2 is its own and can't be
    // given another namespace, while one at index 1 may be hidden by a new binding.
    bool is_declared_here = former && former >= bindings_.data() + open_.back().bindings;
    if (is_declared_here || !CanBind(prefix)) return false;
    bindings_.push_back({std::u16string(prefix), std::u16string(space)});
    prefix.empty() ? AppendAttribute({}, kDeclarationName, space)
                   : AppendAttribute(kDeclarationName, prefix, space);
    return true;
  }

  // ---- Attributes

  bool Attribute(Text prefix, Text name, Text space, Text value) {
    if (!IsName(name) || attribute_count_ == kMostAttributes) return false;
    size_t known = attributes_.size();
    AppendName(attributes_, prefix, name);
    attributes_ += u' ';
    // The search text is the new name with a blank on either side. After " id ", adding i gives "
    // id i ", where " i " is first found at 3, which is known - 1, so it is new; a second id would
    // be found at 0.
    bool is_new = attributes_.find(Text(attributes_).substr(known - 1)) == known - 1;
    // Declare is reached only for a new name, and before the attribute is appended, so its xmlns
    // text stands first. On refusal the name is taken back out of the list.
    if (!is_new || !(IsBlank(space) ? IsUsable(prefix) : Declare(prefix, space))) {
      attributes_.resize(known);
      return false;
    }
    attribute_count_ += 1;
    AppendAttribute(prefix, name, value);
    return true;
  }

  void AppendAttribute(Text prefix, Text name, Text value) {
    text_ += u' ';
    AppendName(text_, prefix, name);
    text_ += u"=\"";
    Escape(value, true);
    text_ += u'"';
  }

  static void AppendName(std::u16string& output, Text prefix, Text name) {
    if (!prefix.empty()) output.append(prefix) += u':';
    output += name;
  }

  void Escape(Text text, bool in_attribute) {
    while (true) {
      size_t plain = std::ranges::find_if_not(text, IsPlain) - text.begin();
      text_ += text.substr(0, plain);
      text.remove_prefix(plain);
      if (text.empty()) return;
      // Pairs are tested first because ReferenceFor knows no surrogates, and each half would be
      // replaced on its own.
      const bool is_pair = platform::IsPairAt(text, 0);
      if (is_pair) {
        text_ += text.substr(0, 2);
      } else if (const char16_t* reference = ReferenceFor(text[0], in_attribute)) {
        text_ += reference;
      } else if (in_attribute) {
        // XML allows no processing instruction inside an attribute value, so the character is lost
        // and U+FFFD marks its place.
        text_ += u'\uFFFD';
      } else {
        // Holds a blank, up to four hex digits, "?>" and the terminator: 1 + 4 + 2 + 1 = 8. For
        // U+001F it reads " 1F?>".
        char16_t digits[8];
        platform::FormatText(digits, std::size(digits), u" %X?>", uint32_t{text[0]});
        text_.append(u"<?").append(kCharacterInstruction.begin(), kCharacterInstruction.end()).append(digits);
      }
      text.remove_prefix(is_pair ? 2 : 1);
    }
  }

  bool is_indented_ = false, is_utf16_ = false, encodes_names_ = false;
  bool has_element_ = false;
  bool is_in_tag_ = false;  // attributes may still follow
  bool is_over_ = false;    // completed or failed
  std::vector<OpenElement> open_;
  std::u16string names_;  // of the open elements, one after the other
  std::vector<Binding> bindings_;
  std::u16string attributes_;  // names in the open tag, each between blanks
  uint32_t attribute_count_ = 0;
  std::u16string text_;
  std::string encoded_;
};

class MemoryWriter final : public Writer {
 public:
  // Completes the document, so a second call returns null. The count is zeroed first and stays
  // zero on failure.
  void* TakeDocumentP(uint32_t* bytes) override {
    if (bytes) *bytes = 0;
    auto* document = static_cast<char*>(Complete() ? MemAllocP(size_ + sizeof(char16_t)) : nullptr);
    if (!document) return nullptr;
    char* next = document;
    for (const std::string& block : std::exchange(blocks_, {})) next += block.copy(next, block.size());
    if (bytes) *bytes = static_cast<uint32_t>(size_);
    return document;
  }

 private:
  bool Put(std::string_view bytes) override {
    siblings::AskForMemory();
    blocks_.emplace_back(bytes);
    size_ += bytes.size();
    // Keeps the total within the 32-bit count that TakeDocumentP reports.
    return size_ < UINT32_MAX;
  }

  std::vector<std::string> blocks_;
  size_t size_ = 0;
};

class FileWriter final : public Writer {
 public:
  // The handle is closed before the file is deleted. unfinished_ has a name only between Open and
  // a successful FinishB, so an abandoned or failed document is removed and the target left alone.
  ~FileWriter() override {
    if (file_ != platform::kInvalidHandle) platform::CloseHandle(file_);
    if (!unfinished_.empty()) platform::DeleteFileW(unfinished_.c_str());
  }

  ResultCode Open(const char16_t* path) {
    using namespace platform;
    target_ = FullPath(path);
    if (target_.empty()) return LastFileCode();
    // A file that can't be replaced is refused now and not at the end, where there is no code to tell why.
    const Handle older = CreateFileW(target_.c_str(), GENERIC_WRITE, 0, OPEN_EXISTING);
    if (older != kInvalidHandle) {
      CloseHandle(older);
    } else if (GetLastError() != kErrorFileNotFound) {
      return LastFileCode();
    }
    std::u16string name = target_ + Utf16(NewFileSuffix());
    // CREATE_NEW refuses a name that is taken. unfinished_ is set only after success, so the
    // destructor can't delete a file that was not made here.
    file_ = CreateFileW(name.c_str(), GENERIC_WRITE, 0, CREATE_NEW);
    if (file_ == kInvalidHandle) return LastFileCode();
    unfinished_ = std::move(name);
    return kSuccess;
  }

  bool FinishB() override {
    // The file must be complete and closed before it replaces the target. The exchange clears
    // file_, so the destructor does not close the handle again.
    if (!Complete() || !platform::CloseHandle(std::exchange(file_, platform::kInvalidHandle))) return false;
    if (!platform::ReplaceFileW(target_.c_str(), unfinished_.c_str())) return false;
    unfinished_.clear();
    return true;
  }

 private:
  bool Put(std::string_view bytes) override {
    uint32_t written = 0;
    // A write that succeeds but stores fewer bytes counts as failed.
    return platform::WriteFile(file_, bytes.data(), static_cast<uint32_t>(bytes.size()), &written) &&
           written == bytes.size();
  }

  std::u16string target_, unfinished_;
  platform::Handle file_ = platform::kInvalidHandle;
};

}  // namespace

ResultCode XmlInterface::CreateWriterToMemF(Owner* writer, bool indented, bool, const char16_t* encoding) {
  writer->reset();
  return Attempt([&] {
    siblings::AskForMemory();
    auto made = std::make_unique<MemoryWriter>();
    ResultCode result = made->Begin(indented, encoding);
    if (result == kSuccess) *writer = std::move(made);
    return result;
  });
}

ResultCode XmlInterface::CreateWriterToFileF(const char16_t* path, Owner* writer, bool indented, bool,
                                             const char16_t* encoding) {
  writer->reset();
  if (!path || !*path) return kBadParameter;
  return Attempt([&] {
    siblings::AskForMemory();
    auto made = std::make_unique<FileWriter>();
    ResultCode result = made->Begin(indented, encoding);
    // Begin comes before Open, so an unknown encoding is refused before a file is made.
    if (result == kSuccess) result = made->Open(path);
    if (result == kSuccess) *writer = std::move(made);
    return result;
  });
}
