// A document of 50 MB, lines of ten fields, written and read. Yardstick: plain libxml2, its text writer and
// its tree.
#include "siblings/xml.h"

#include <benchmark/benchmark.h>
#include <libxml/parser.h>
#include <libxml/xmlwriter.h>

#include <string>

#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kLines = 80000, kFields = 10;

// A block of the kernel.
void* WriteDocument(uint32_t& size) {
  XmlInterface::Owner writer;
  XmlInterface::CreateWriterToMemF(&writer, false, false, u"UTF-8");
  writer->SetSpecialEncodingB(true);
  writer->StartElemB(nullptr, u"seqCUST", nullptr);
  for (uint32_t line = 0; line < kLines; ++line) {
    writer->StartElemB(nullptr, u"CUST", nullptr);
    for (uint32_t field = 0; field < kFields; ++field) {
      writer->StartElemB(nullptr, u"F_NAME", nullptr);
      writer->WriteAttrB(u"FieldState", 67u);
      writer->WriteTextB(u"Lefèvre & Sons, Harbour St");
      writer->EndElemB();
    }
    writer->EndElemB();
  }
  return writer->TakeDocumentP(&size);
}

void XmlWrite(benchmark::State& state) {
  DataInstance instance;
  uint32_t size = 0;
  for (auto _ : state) MemFreeF(WriteDocument(size));
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(XmlWrite)->Unit(benchmark::kMillisecond);

void PlainXmlWrite(benchmark::State& state) {
  for (auto _ : state) {
    xmlBuffer* buffer = xmlBufferCreate();
    xmlBufferSetAllocationScheme(buffer, XML_BUFFER_ALLOC_DOUBLEIT);
    xmlTextWriter* writer = xmlNewTextWriterMemory(buffer, 0);
    xmlTextWriterStartDocument(writer, nullptr, "UTF-8", nullptr);
    xmlTextWriterStartElement(writer, BAD_CAST "seqCUST");
    for (uint32_t line = 0; line < kLines; ++line) {
      xmlTextWriterStartElement(writer, BAD_CAST "CUST");
      for (uint32_t field = 0; field < kFields; ++field) {
        xmlTextWriterStartElement(writer, BAD_CAST "F_NAME");
        xmlTextWriterWriteAttribute(writer, BAD_CAST "FieldState", BAD_CAST "67");
        xmlTextWriterWriteString(writer, BAD_CAST "Lefèvre & Sons, Harbour St");
        xmlTextWriterEndElement(writer);
      }
      xmlTextWriterEndElement(writer);
    }
    xmlTextWriterEndDocument(writer);
    xmlFreeTextWriter(writer);
    xmlBufferFree(buffer);
  }
}
BENCHMARK(PlainXmlWrite)->Unit(benchmark::kMillisecond);

void XmlRead(benchmark::State& state) {
  DataInstance instance;
  uint32_t size = 0, number;
  void* document = WriteDocument(size);
  char16_t text[100];
  for (auto _ : state) {
    XmlInterface::Owner reader;
    if (XmlInterface::CreateReaderFromMemF(document, size, false, &reader))
      return state.SkipWithError("refused");
    for (reader->SelectElemB(); reader->SelectElemB(); reader->LeaveElemB()) {
      for (; reader->SelectElemB(); reader->LeaveElemB()) {
        reader->ExtractNameB(u"F_", text, 100);
        reader->ReadAttrB(u"FieldState", &number);
        reader->ReadTextB(text, 100);
      }
    }
  }
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(XmlRead)->Unit(benchmark::kMillisecond);

void PlainXmlRead(benchmark::State& state) {
  DataInstance instance;
  uint32_t size = 0;
  auto* document = static_cast<const char*>(WriteDocument(size));
  for (auto _ : state) {
    xmlDoc* tree = xmlReadMemory(document, static_cast<int>(size), nullptr, nullptr, XML_PARSE_COMPACT);
    for (xmlNode* line = xmlDocGetRootElement(tree)->children; line; line = line->next) {
      for (xmlNode* field = line->children; field; field = field->next) {
        benchmark::DoNotOptimize(xmlHasProp(field, BAD_CAST "FieldState"));
        benchmark::DoNotOptimize(field->children->content);
      }
    }
    xmlFreeDoc(tree);
  }
}
BENCHMARK(PlainXmlRead)->Unit(benchmark::kMillisecond);

}  // namespace
