// XML readers and writers, behind one interface. An object is one or the other: the operations of the other
// kind return false. Deleting the object releases it.
//
// Every `size` is that of a buffer in characters with the terminator. Buffers are always terminated; an
// operation that returns false leaves an empty text, never a cut one.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "zqkrnl/base.h"

class XmlInterface {
 public:
  using Owner = std::unique_ptr<XmlInterface>;

  // The limits of a document, for readers and writers.
  static constexpr uint32_t kMostLevels = 256;
  static constexpr uint32_t kLongestName = 1024;
  static constexpr uint32_t kMostAttributes = 1024;  // of one element
  static constexpr uint32_t kMostNamespaces = 1024;  // in scope at one place

  static constexpr const char16_t* kSchemaNamespace = u"http://www.w3.org/2001/XMLSchema";
  static constexpr const char16_t* kSchemaInstanceNamespace = u"http://www.w3.org/2001/XMLSchema-instance";

  // ---- Factories. They return 0 with the object, else a code with null: kOutOfMemory without memory,
  // kNotFound for a file or folder that is not there, or kProtectionViolation, kInUse, kDestinationFull or
  // kInputOutputError for a file that is protected, in use, on a full disk or faulty.

  // These read the whole document, UTF-8 or UTF-16; nothing outside it is ever loaded. They return
  // kBadParameter when it is not well-formed, has a document type or passes a limit, kNotSupported on a host
  // without libxml2. The flag means nothing.
  static ResultCode CreateReaderFromMemF(const void* memory, size_t bytes, bool, Owner* reader);
  static ResultCode CreateReaderFromFileF(const char16_t* path, bool, Owner* reader);

  // The encoding must be "UTF-8" or "UTF-16", else the result is kBadParameter. Indentation stands only
  // between elements.
  static ResultCode CreateWriterToMemF(Owner* writer, bool indented, bool, const char16_t* encoding);
  // The file gets its name in FinishB. Without that, nothing is left behind and an older file stays.
  static ResultCode CreateWriterToFileF(const char16_t* path, Owner* writer, bool indented, bool,
                                        const char16_t* encoding);

  virtual ~XmlInterface() = default;

  // While this is on, element names stand in the document in the form of StrEncodeXmlTagPsz, for readers and
  // writers.
  virtual bool SetSpecialEncodingB(bool on) = 0;

  // ---- Reader: a cursor on the tree of elements. Names are local names, compared without regard to case.

  // Enters the next child that was not read yet, at first the document element. Returns false when there is
  // none.
  virtual bool SelectElemB() { return false; }
  // Returns whether there is another unread child. Until the next select, leave or skip, the three operations
  // on names then tell of that child; attributes and text are always those of the current element.
  virtual bool PeekElemB() { return false; }
  // Goes back to the parent. Returns false, and stays, while there are unread children.
  virtual bool LeaveElemB() { return false; }
  virtual bool SkipElemB() { return false; }  // skips the next child with all below it
  virtual bool SkipRestB() { return false; }  // skips all unread children

  // These three give or compare the element's name. `prefix` is a leading text of it ("C_" in C_CUST), null
  // or empty for none.
  virtual bool ReadNameB(char16_t* buffer, uint32_t size) { return ExtractNameB(nullptr, buffer, size); }
  virtual bool IsThisNameB(const char16_t* /*prefix*/, const char16_t* /*name*/) { return false; }
  // Gives the name without its prefix; returns false when it does not begin with that.
  virtual bool ExtractNameB(const char16_t* /*prefix*/, char16_t* buffer, uint32_t size) {
    return Nothing(buffer, size);
  }

  virtual bool ReadAttrB(const char16_t* /*name*/, char16_t* buffer, uint32_t size) {
    return Nothing(buffer, size);
  }
  virtual bool ReadAttrB(const char16_t* /*name*/, std::u16string* /*value*/) { return false; }
  // Reads a decimal number; "-1" is 0xFFFFFFFF. The value stays when the attribute is absent or no such
  // number.
  virtual bool ReadAttrB(const char16_t* /*name*/, uint32_t* /*value*/) { return false; }
  // Gives all character data directly inside the element, exactly as written. Returns false when there is
  // none.
  virtual bool ReadTextB(char16_t* buffer, uint32_t size) { return Nothing(buffer, size); }
  virtual bool ReadTextB(std::u16string* /*text*/) { return false; }

  // ---- Writer. What would spoil the document (a bad name, an attribute twice or after content, a second
  // document element) is refused and leaves no trace. After a lack of memory or a failed write all operations
  // return false.

  // Begins an element inside the current one. A prefix with a namespace is declared here unless it is in
  // scope. A namespace alone is the default one from here on; a prefix alone must be in scope. Without both
  // the element inherits the default one.
  virtual bool StartElemB(const char16_t* /*prefix*/, const char16_t* /*name*/, const char16_t* /*space*/) {
    return false;
  }
  virtual bool DeclarePrefixB(const char16_t* /*prefix*/, const char16_t* /*space*/) { return false; }
  // "xmlns" and "xmlns:p" count as declarations. Characters that XML forbids become U+FFFD.
  virtual bool WriteAttrB(const char16_t* /*name*/, std::u16string_view /*value*/) { return false; }
  virtual bool WriteAttrB(const char16_t* /*name*/, uint32_t /*value*/) { return false; }
  // Declares the prefix on this element unless it is in scope.
  virtual bool WriteAttrB(const char16_t* /*prefix*/, const char16_t* /*name*/, const char16_t* /*space*/,
                          std::u16string_view /*value*/) {
    return false;
  }
  // Writes any text: a reader gives it back exactly.
  virtual bool WriteTextB(std::u16string_view /*text*/) { return false; }
  virtual bool EndElemB() { return false; }

  // Both end the open elements, and the writer with them. A document without an element is refused. A writer
  // to memory gives its document as a block that the caller frees with MemFreeF, or null. Two zero bytes
  // follow its `bytes`.
  virtual void* TakeDocumentP(uint32_t* bytes) {
    if (bytes) *bytes = 0;
    return nullptr;
  }
  virtual bool FinishB() { return false; }  // for a writer to a file

 protected:
  static bool Nothing(char16_t* buffer, uint32_t size) {
    if (buffer && size > 0) *buffer = 0;
    return false;
  }
  static std::u16string_view TextOf(const char16_t* text) { return text ? text : u""; }
  // Returns the code for the platform's last failure with a file.
  static ResultCode LastFileCode();

  // <?zqc 1B?> stands for a character that XML forbids.
  static constexpr std::string_view kCharacterInstruction = "zqc";
};
