// The files and memory blocks that hold documents, and the exported operations. A binary document begins
// with a signature for its subject, unless it is a compressed block.
#include "platform/base.h"
#include "rowsets/documents/documents.h"
#include "rowsets/sql/saves.h"
#include "siblings/xml.h"
#include "zqkrnl/file.h"
#include "zqkrnl/kxstream.h"

using namespace documents;
using namespace rowsets;

namespace {

constexpr uint32_t kFirstCapacity = 32768;

struct Signatures {
  const char16_t *memory, *plain_file, *compressed_file;
};
constexpr Signatures kSignatures[] = {  // by Subject
    {u"L", u"PLB1", u"CLB1"},
    {u"G", u"PGB1", u"CGB1"},
    {u"C", u"PCB1", u"CCB1"}};

// A document with all that the caller says about it.
struct Request {
  Document document;
  bool compressed, xml;
  Settings settings;

  bool HasSubject() const {
    return document.subject == Subject::kCard ? document.card != nullptr : IsInstance(document.instance);
  }
  const char16_t* MemorySignature() const { return kSignatures[static_cast<int>(document.subject)].memory; }
  const char16_t* FileSignature() const {
    const Signatures& signatures = kSignatures[static_cast<int>(document.subject)];
    return compressed ? signatures.compressed_file : signatures.plain_file;
  }
  const char16_t* Encoding() const { return settings.Has(kDocUtf16) ? u"UTF-16" : u"UTF-8"; }

  ResultCode ChoosePrefixes() {
    const _XMLPrefixS given = settings.prefixes;
    if (document.card)
      return cards::SelectXmlPrefixes(document.card->definition, nullptr, nullptr, settings.options, given,
                                      settings.prefixes);
    return cards::SelectXmlPrefixes(nullptr, document.instance->card_group, document.instance->group,
                                    settings.options, given, settings.prefixes);
  }
};

// Makes modified again what a rollback has taken back, so that the document shows it as unsaved.
ResultCode LearnOfSetbacks(const Document& document) {
  if (!document.instance) return kSuccess;
  const InstanceRef living(document.instance);
  ReturnToUnsaved(*document.instance);
  return living.Check();
}

Document OfCard(_CardInstS* handle) {
  _CardInstS* card = LiveOrNull<_CardInstS>(handle);
  return {Subject::kCard, card ? card->root : nullptr, card};
}

// ---- Writing

// Writes to a file, or to memory when `path` is null.
ResultCode WriteAsXml(Request& request, const char16_t* path, XmlInterface::Owner& writer) {
  if (ResultCode result = request.ChoosePrefixes()) return result;
  const bool indented = request.settings.Has(kDocIndented), flag = request.settings.Has(kDocFactoryFlag);
  if (ResultCode result =
          path ? XmlInterface::CreateWriterToFileF(path, &writer, indented, flag, request.Encoding())
               : XmlInterface::CreateWriterToMemF(&writer, indented, flag, request.Encoding())) {
    return result;
  }
  writer->SetSpecialEncodingB(true);
  return WriteXml(request.document, *writer, request.settings);
}

ResultCode SaveToMemory(Request request, void** block, uint32_t* size) {
  if (block) *block = nullptr;
  if (size) *size = 0;
  const bool is_card = request.document.subject == Subject::kCard;
  if (!request.HasSubject()) return is_card ? kSuccess : kBadHandle;
  if (!block || (is_card && request.xml && request.compressed)) return kBadParameter;
  if (ResultCode result = LearnOfSetbacks(request.document)) return result;
  uint32_t bytes = 0;
  if (request.xml) {
    XmlInterface::Owner writer;
    if (ResultCode result = WriteAsXml(request, nullptr, writer)) return result;
    *block = writer->TakeDocumentP(&bytes);
  } else {
    const std::unique_ptr<KXStream> stream(
        request.compressed
            ? static_cast<KXStream*>(StreamCreateZipMemStreamP(nullptr, kFirstCapacity, true, true, nullptr))
            : StreamCreateMemStreamP(nullptr, kFirstCapacity, request.MemorySignature(), true, true,
                                     nullptr));
    if (!stream) return kOutOfMemory;
    if (ResultCode result = WriteBinary(request.document, *stream, request.settings)) return result;
    *block = stream->AllocMemP(&bytes);
  }
  if (*block && size) *size = bytes;
  return *block ? kSuccess : kOutOfMemory;
}

ResultCode SaveToFile(Request request, const char16_t* path) {
  if (!request.HasSubject()) return kBadHandle;
  if (!path) return kBadParameter;
  if (ResultCode result = LearnOfSetbacks(request.document)) return result;
  if (request.xml) {
    XmlInterface::Owner writer;
    if (ResultCode result = WriteAsXml(request, path, writer)) return result;
    return writer->FinishB() ? kSuccess : kOutOfMemory;
  }
  // The end of a stream tells nobody of a failure; closing the file does.
  _BufFileS* file = FileOpenFileExH(path, kFileCreate | (request.compressed ? kFileCompressed : 0), nullptr);
  if (!file) return kBadParameter;
  ResultCode result;
  {
    KXStreamFile stream(file, request.FileSignature(), false, request.compressed, true);
    result = stream.WriteHeaderF();
    if (!result) result = WriteBinary(request.document, stream, request.settings);
  }
  const ResultCode closed = FileCloseFileF(file);
  return result ? result : closed;
}

// ---- Reading. Nothing is touched before the container is open.

ResultCode CheckTarget(Request& request) {
  const Document& document = request.document;
  if (!request.HasSubject() || !document.instance) return kBadHandle;
  if (document.subject == Subject::kLine && !document.instance->HasCurrentLine()) return kNotFound;
  return request.xml ? request.ChoosePrefixes() : kSuccess;
}

template <class Read>
ResultCode ReadInto(const Document& document, Read read) {
  _GrpInstS& instance = *document.instance;
  const FrozenLineEvents frozen(&instance, kFreezeBoth);
  const FilledCard filled(instance.card_instance);
  const KeptSelection kept(instance);
  const TemporarySelection selected(instance);
  return selected.failure() ? selected.failure() : read();
}

ResultCode ReadStream(const Request& request, KXStream* opened) {
  const std::unique_ptr<KXStream> stream(opened);
  return ReadInto(request.document, [&] { return ReadBinary(request.document, *stream, request.settings); });
}

ResultCode ReadAsXml(const Request& request, XmlInterface& reader, bool checks_signature) {
  reader.SetSpecialEncodingB(true);
  return ReadInto(request.document,
                  [&] { return ReadXml(request.document, reader, request.settings, checks_signature); });
}

ResultCode ReadFromMemory(Request request, const void* block, uint32_t size) {
  ResultCode result = CheckTarget(request);
  if (result || !block) return result ? result : kBadParameter;
  if (request.xml) {
    XmlInterface::Owner reader;
    result = XmlInterface::CreateReaderFromMemF(block, size, request.settings.Has(kDocFactoryFlag), &reader);
    return result ? result : ReadAsXml(request, *reader, true);
  }
  void* bytes = const_cast<void*>(block);
  KXStream* stream =
      request.compressed
          ? static_cast<KXStream*>(StreamCreateZipMemStreamP(bytes, size, false, false, &result))
          : StreamCreateMemStreamP(bytes, size, request.MemorySignature(), false, false, &result);
  return stream ? ReadStream(request, stream) : result;
}

ResultCode ReadFromFile(Request request, const char16_t* path) {
  ResultCode result = CheckTarget(request);
  if (result || !path) return result ? result : kBadParameter;
  const bool is_card = request.document.subject == Subject::kCard;
  if (request.xml) {
    XmlInterface::Owner reader;
    result = XmlInterface::CreateReaderFromFileF(path, request.settings.Has(kDocFactoryFlag), &reader);
    if (is_card && result == kProtectionViolation) return kNotFound;
    return result ? result : ReadAsXml(request, *reader, false);
  }
  const uint32_t mode = kFileRead | (request.compressed ? kFileCompressed : 0);
  if (KXStream* stream = StreamCreateFileStreamP(path, request.FileSignature(), mode, &result))
    return ReadStream(request, stream);
  const bool is_absent = result == platform::kErrorFileNotFound || result == platform::kErrorPathNotFound;
  return is_absent || (is_card && result == platform::kErrorAccessDenied) ? kNotFound : kBadParameter;
}

Settings ForReading(uint32_t options, bool screen_values, const _XMLPrefixS& prefixes) {
  return {.options = options, .screen_values = screen_values, .prefixes = prefixes};
}

}  // namespace

// ---- The current line

ResultCode GinstSaveLineToBufF(_GrpInstS* instance, void** block, bool compressed, bool with_children,
                               bool only_modified, bool screen_values, bool xml, const char16_t* name_space,
                               uint32_t options, const char16_t* card_prefix,
                               const char16_t* card_group_prefix, const char16_t* field_prefix,
                               uint32_t* size) {
  const _XMLPrefixS prefixes = {card_prefix, card_group_prefix, field_prefix};
  const Settings settings = {options, with_children, only_modified, screen_values, name_space, prefixes};
  return SaveToMemory({{Subject::kLine, instance}, compressed, xml, settings}, block, size);
}

ResultCode GinstSaveLineToFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                bool with_children, bool only_modified, bool xml, const char16_t* name_space,
                                uint32_t options, const char16_t* card_prefix,
                                const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const _XMLPrefixS prefixes = {card_prefix, card_group_prefix, field_prefix};
  const Settings settings = {options, with_children, only_modified, true, name_space, prefixes};
  return SaveToFile({{Subject::kLine, instance}, compressed, xml, settings}, path);
}

ResultCode GinstReadLineFromBufF(_GrpInstS* instance, const void* block, uint32_t size, bool compressed,
                                 bool screen_values, bool xml, uint32_t options, const char16_t* card_prefix,
                                 const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const Settings settings =
      ForReading(options, screen_values, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromMemory({{Subject::kLine, instance}, compressed, xml, settings}, block, size);
}

ResultCode GinstReadLineFromFileF(_GrpInstS* instance, const char16_t* path, bool compressed, bool xml,
                                  uint32_t options, const char16_t* card_prefix,
                                  const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const Settings settings = ForReading(options, true, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromFile({{Subject::kLine, instance}, compressed, xml, settings}, path);
}

// ---- An instance

ResultCode GinstSaveGInstToBufF(_GrpInstS* instance, void** block, bool compressed, bool with_children,
                                bool only_modified, bool screen_values, bool xml, const char16_t* name_space,
                                uint32_t options, const char16_t* card_group_prefix,
                                const char16_t* field_prefix, uint32_t* size) {
  const _XMLPrefixS prefixes = {nullptr, card_group_prefix, field_prefix};
  const Settings settings = {options, with_children, only_modified, screen_values, name_space, prefixes};
  return SaveToMemory({{Subject::kInstance, instance}, compressed, xml, settings}, block, size);
}

ResultCode GinstSaveGInstToFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                 bool with_children, bool only_modified, bool screen_values, bool xml,
                                 const char16_t* name_space, uint32_t options,
                                 const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const _XMLPrefixS prefixes = {nullptr, card_group_prefix, field_prefix};
  const Settings settings = {options, with_children, only_modified, screen_values, name_space, prefixes};
  return SaveToFile({{Subject::kInstance, instance}, compressed, xml, settings}, path);
}

ResultCode GinstReadGInstFromBufF(_GrpInstS* instance, const void* block, uint32_t size, bool compressed,
                                  bool screen_values, bool xml, uint32_t options, const char16_t* card_prefix,
                                  const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const Settings settings =
      ForReading(options, screen_values, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromMemory({{Subject::kInstance, instance}, compressed, xml, settings}, block, size);
}

ResultCode GinstReadGInstFromFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                   bool screen_values, bool xml, uint32_t options,
                                   const char16_t* card_prefix, const char16_t* card_group_prefix,
                                   const char16_t* field_prefix) {
  const Settings settings =
      ForReading(options, screen_values, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromFile({{Subject::kInstance, instance}, compressed, xml, settings}, path);
}

// ---- A card

ResultCode CardInstSaveToBufF(_CardInstS* card, void** block, bool compressed, bool only_modified,
                              bool screen_values, bool xml, const char16_t* name_space, uint32_t options,
                              const char16_t* card_prefix, const char16_t* card_group_prefix,
                              const char16_t* field_prefix, uint32_t* size) {
  const _XMLPrefixS prefixes = {card_prefix, card_group_prefix, field_prefix};
  const Settings settings = {options, true, only_modified, screen_values, name_space, prefixes};
  return SaveToMemory({OfCard(card), compressed, xml, settings}, block, size);
}

ResultCode CardInstSaveToFileF(_CardInstS* card, const char16_t* path, bool compressed, bool only_modified,
                               bool screen_values, bool xml, const char16_t* name_space, uint32_t options,
                               const char16_t* card_prefix, const char16_t* card_group_prefix,
                               const char16_t* field_prefix) {
  const _XMLPrefixS prefixes = {card_prefix, card_group_prefix, field_prefix};
  const Settings settings = {options, true, only_modified, screen_values, name_space, prefixes};
  return SaveToFile({OfCard(card), compressed, xml, settings}, path);
}

ResultCode CardInstReadFromBufF(_CardInstS* card, const void* block, uint32_t size, bool compressed,
                                bool screen_values, bool xml, uint32_t options, const char16_t* card_prefix,
                                const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const Settings settings =
      ForReading(options, screen_values, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromMemory({OfCard(card), compressed, xml, settings}, block, size);
}

ResultCode CardInstReadFromFileF(_CardInstS* card, const char16_t* path, bool compressed, bool screen_values,
                                 bool xml, uint32_t options, const char16_t* card_prefix,
                                 const char16_t* card_group_prefix, const char16_t* field_prefix) {
  const Settings settings =
      ForReading(options, screen_values, {card_prefix, card_group_prefix, field_prefix});
  return ReadFromFile({OfCard(card), compressed, xml, settings}, path);
}
