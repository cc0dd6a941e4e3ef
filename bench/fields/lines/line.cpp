// 100,000 lines of 20 fields of mixed types.
#include <benchmark/benchmark.h>
#include <libxml/parser.h>
#include <libxml/xmlwriter.h>

#include <vector>

#include "fields/definitions/group.h"
#include "siblings/xml.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxstream.h"
#include "zqkrnl/mem.h"

namespace {

constexpr size_t kLines = 100'000, kFields = 20;

struct OrderLines {
  OrderLines() {
    const std::pair<NewField, const char16_t*> kinds[] = {
        {{.type = kFldNumber, .size = 8}, u"10042"},
        {{.size = 30}, u"Tremblay et fils"},
        {{.size = 40}, u"12, rue des Érables"},
        {{.type = kFldCurrency, .size = 12, .decimals = 2, .display_mask = u"#,###,###.##$"}, u"-12345.6"},
        {{.type = kFldDate}, u"2019/12/25"},
        {{.type = kFldDateTime, .size = 19}, u"2019/12/25 08:30:15"},
        {{.type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent,P:Paid"}, u"2"},
        {{.type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"}, u"H2X1Y4"},
        {{.type = kFldUpperAlphanumeric}, u"AB-17"},
        {{.size = 20}, u""},
    };
    // Twenty fields out of ten kinds: K is again a number like A, and T an empty text like J.
    for (size_t i = 0; i < kFields; ++i) {
      auto [field, value] = kinds[i % std::size(kinds)];
      const char16_t name[] = {static_cast<char16_t>(u'A' + i), 0};
      field.name = name;
      FldChgValF(nullptr, AddField(field), value, true);
    }
    FldGrpCnvAllValToDbValF(u"G");
    size = FldComputeAllGrpFldValSizeU(u"G");
    whole.resize(kLines * size);
    // Leaves 80 bytes a line beyond the plain size, four for each field; the packed, buffered and
    // streamed forms are written here as well.
    other.resize(kLines * (size + kFields * sizeof(uint32_t)));
    for (size_t line = 0; line < kLines; ++line) FldCopyAllGrpFldToBufF(u"G", &whole[line * size]);
  }

  // Declared first, so it is made before the constructor's body adds fields and is destroyed after
  // the other members.
  DataInstance instance;
  size_t size;
  std::vector<uint8_t> whole, other;
};

// Items are values, each converted in both directions.
void LinesToScreenFormAndBack(benchmark::State& state) {
  OrderLines lines;
  const KXGrp* group = KXGrp::FindGrpPo(u"G");
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line) {
      const uint8_t* from = &lines.whole[line * lines.size];
      for (_FldS& field : FieldsOf(group)) {
        field.DbValue().Put(from, field.db_size);
        from += field.DbValue().ByteSize();
      }
      // The first call makes the shown values from the db forms, the second makes the db forms
      // from them again; in the other order the bytes just put in would be overwritten.
      FldGrpCnvAllDbValToValF(u"G");
      FldGrpCnvAllValToDbValF(u"G");
      FldCopyAllGrpFldToBufF(u"G", &lines.other[line * lines.size]);
    }
  }
  state.SetItemsProcessed(state.iterations() * kLines * kFields);
}
BENCHMARK(LinesToScreenFormAndBack)->Unit(benchmark::kMillisecond);

void LinesPackAndUnpack(benchmark::State& state) {
  OrderLines lines;
  const size_t room = lines.other.size() / kLines;
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line)
      FldGrpPackLineBufU(u"G", &lines.whole[line * lines.size], &lines.other[line * room]);
    for (size_t line = 0; line < kLines; ++line)
      FldGrpUnpackLineBufV(u"G", &lines.other[line * room], &lines.whole[line * lines.size]);
  }
}
BENCHMARK(LinesPackAndUnpack)->Unit(benchmark::kMillisecond);

void LinesToBufferAndBack(benchmark::State& state) {
  OrderLines lines;
  KXGrp* group = KXGrp::FindGrpPo(u"G");
  const size_t room = lines.other.size() / kLines;
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line)
      group->SaveToBufF(&lines.other[line * room], true, false, nullptr);
    // The lines are read into one and the same group, so a line replaces the values of the one
    // before.
    for (size_t line = 0; line < kLines; ++line)
      group->ReadFromBufU(&lines.other[line * room], true, false, 0, nullptr, nullptr, nullptr, false, true);
  }
}
BENCHMARK(LinesToBufferAndBack)->Unit(benchmark::kMillisecond);

// As a rowset that keeps db forms: each line is saved just after its load, the dearest moment.
void LoadedLinesToBufferAndBack(benchmark::State& state) {
  OrderLines lines;
  KXGrp* group = KXGrp::FindGrpPo(u"G");
  FldGrpCnvAllDbValToValF(u"G");
  uint32_t room;
  // With no buffer the call is asked just for the size, which it puts into room. The conversion
  // above comes first, so that the fields are in the state in which they are saved later.
  group->SaveToBufF(nullptr, true, true, &room);
  lines.other.resize(kLines * room);
  for (auto _ : state) {
    FldGrpCnvAllDbValToValF(u"G");
    for (size_t line = 0; line < kLines; ++line)
      group->SaveToBufF(&lines.other[line * room], true, true, nullptr);
    for (size_t line = 0; line < kLines; ++line)
      group->ReadFromBufU(&lines.other[line * room], true, true, 0, nullptr, nullptr, nullptr, false, true);
  }
}
BENCHMARK(LoadedLinesToBufferAndBack)->Unit(benchmark::kMillisecond);

void LinesToStreamAndBack(benchmark::State& state) {
  OrderLines lines;
  KXGrp* group = KXGrp::FindGrpPo(u"G");
  const auto size = static_cast<uint32_t>(lines.other.size());
  for (auto _ : state) {
    // Both streams lie over the same memory and start at its beginning in every pass. The reader
    // may exist early, as nothing is read before the last line is saved.
    KXStreamMem out(lines.other.data(), size, true, false), in(lines.other.data(), size, false, false);
    for (size_t line = 0; line < kLines; ++line) group->SaveToStreamF(&out, true, false, true);
    for (size_t line = 0; line < kLines; ++line) {
      // Any result but 0 counts as a failure and ends the benchmark.
      if (group->ReadFromStreamF(&in, true, false, nullptr, nullptr, false))
        return state.SkipWithError("refused");
    }
  }
}
BENCHMARK(LinesToStreamAndBack)->Unit(benchmark::kMillisecond);

void LinesYardstickCopyThereAndBack(benchmark::State& state) {
  OrderLines lines;
  for (auto _ : state) {
    for (auto [from, to] : {std::pair{&lines.whole, &lines.other}, {&lines.other, &lines.whole}}) {
      for (size_t at = 0; at < lines.whole.size(); at += lines.size)
        memcpy(&(*to)[at], &(*from)[at], lines.size);
      benchmark::ClobberMemory();
    }
  }
}
BENCHMARK(LinesYardstickCopyThereAndBack)->Unit(benchmark::kMillisecond);

// ---- XML

constexpr _XMLPrefixS kPrefixes = {u"", u"", u"F_"};

// A block of the kernel.
char* WriteXml(size_t count, uint32_t& size) {
  KXGrp* group = KXGrp::FindGrpPo(u"G");
  XmlInterface::Owner writer;
  XmlInterface::CreateWriterToMemF(&writer, false, false, u"UTF-8");
  // The root seqG holds one G for each line. xsi is declared on it once, so the lines below can
  // use the prefix.
  writer->StartElemB(nullptr, u"seqG", nullptr);
  writer->DeclarePrefixB(u"xsi", XmlInterface::kSchemaInstanceNamespace);
  for (size_t line = 0; line < count; ++line) {
    writer->StartElemB(nullptr, u"G", nullptr);
    group->SaveToXMLF(false, true, false, writer.get(), &kPrefixes);
    writer->EndElemB();
  }
  return static_cast<char*>(writer->TakeDocumentP(&size));
}

void LinesToXmlAndBack(benchmark::State& state) {
  OrderLines lines;
  KXGrp* group = KXGrp::FindGrpPo(u"G");
  for (auto _ : state) {
    uint32_t size;
    char* document = WriteXml(kLines, size);
    XmlInterface::Owner reader;
    if (XmlInterface::CreateReaderFromMemF(document, size, false, &reader))
      return state.SkipWithError("refused");
    // The first SelectElemB enters seqG; the one in the condition enters the next G and ends the
    // loop when none is left. Without LeaveElemB it would look inside the current G instead of
    // behind it.
    for (reader->SelectElemB(); reader->SelectElemB(); reader->LeaveElemB())
      group->ReadFromXMLF(false, reader.get(), &kPrefixes);
    MemFreeF(document);
  }
}
BENCHMARK(LinesToXmlAndBack)->Unit(benchmark::kMillisecond);

// Plain libxml2 writes the same text with its text writer and reads it into its tree.
void LinesYardstickPlainXmlAndBack(benchmark::State& state) {
  OrderLines lines;
  uint32_t size;
  // One line written by the kernel serves as the model; names, states and contents are taken from
  // its tree for all 100,000 lines.
  const char* one_line = WriteXml(1, size);
  xmlDoc* model = xmlReadMemory(one_line, static_cast<int>(size), nullptr, nullptr, 0);
  const xmlNode* model_root = xmlDocGetRootElement(model);
  for (auto _ : state) {
    xmlBuffer* buffer = xmlBufferCreate();
    // Doubles the buffer when it is full, so a document of this size is not copied again at every
    // small growth.
    xmlBufferSetAllocationScheme(buffer, XML_BUFFER_ALLOC_DOUBLEIT);
    xmlTextWriter* writer = xmlNewTextWriterMemory(buffer, 0);
    xmlTextWriterStartDocument(writer, nullptr, "UTF-8", nullptr);
    xmlTextWriterStartElement(writer, model_root->name);
    xmlTextWriterWriteAttribute(writer, BAD_CAST "xmlns:xsi", model_root->nsDef->href);
    for (size_t line = 0; line < kLines; ++line) {
      xmlTextWriterStartElement(writer, BAD_CAST "G");
      // The first child of the root is G and its children are the fields. This holds because no
      // white space stands between the elements, which would be a text node of its own.
      for (const xmlNode* field = model_root->children->children; field; field = field->next) {
        xmlTextWriterStartElement(writer, field->name);
        // Takes the first attribute of the model's field, so FieldState has to come first there.
        xmlTextWriterWriteAttribute(writer, BAD_CAST "FieldState", field->properties->children->content);
        if (field->children) xmlTextWriterWriteString(writer, field->children->content);
        // A field without content gets xsi:nil instead of text. The start tag is still open here,
        // as an attribute needs.
        if (!field->children) xmlTextWriterWriteAttribute(writer, BAD_CAST "xsi:nil", BAD_CAST "1");
        xmlTextWriterEndElement(writer);
      }
      xmlTextWriterEndElement(writer);
    }
    xmlTextWriterEndDocument(writer);
    // Writes out what the writer still holds, so it comes before the buffer is read. The buffer is
    // not the writer's and is freed on its own.
    xmlFreeTextWriter(writer);

    xmlDoc* tree = xmlReadMemory(reinterpret_cast<const char*>(xmlBufferContent(buffer)),
                                 xmlBufferLength(buffer), nullptr, nullptr, XML_PARSE_COMPACT);
    for (xmlNode* line = xmlDocGetRootElement(tree)->children; line; line = line->next) {
      // Looks up the state of every field, so that the tree is walked and not just built.
      for (xmlNode* field = line->children; field; field = field->next)
        benchmark::DoNotOptimize(xmlHasProp(field, BAD_CAST "FieldState"));
    }
    xmlFreeDoc(tree);
    xmlBufferFree(buffer);
  }
  // Freed after the loop, as every pass takes its names and contents from it.
  xmlFreeDoc(model);
}
BENCHMARK(LinesYardstickPlainXmlAndBack)->Unit(benchmark::kMillisecond);

}  // namespace
