// The names of XML elements, and the schema as libxml2's validator takes it.
#include <libxml/parser.h>
#include <libxml/xmlschemas.h>

#include <fstream>

#include "platform/failure_plan.h"
#include "platform/host_library.h"
#include "tests/rowsets/with_cards.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

// The headers supply the types, while the calls go through these members, which carry the names of
// libxml2's functions. Complaints tests the object before it uses one of them.
struct Schemas : platform::HostLibrary {
  Schemas() : HostLibrary("xml2") {}
  ZQ_HOST_FUNCTION(xmlReadMemory);
  ZQ_HOST_FUNCTION(xmlFreeDoc);
  ZQ_HOST_FUNCTION(xmlSchemaNewMemParserCtxt);
  ZQ_HOST_FUNCTION(xmlSchemaSetParserStructuredErrors);
  ZQ_HOST_FUNCTION(xmlSchemaParse);
  ZQ_HOST_FUNCTION(xmlSchemaFreeParserCtxt);
  ZQ_HOST_FUNCTION(xmlSchemaFree);
  ZQ_HOST_FUNCTION(xmlSchemaNewValidCtxt);
  ZQ_HOST_FUNCTION(xmlSchemaSetValidStructuredErrors);
  ZQ_HOST_FUNCTION(xmlSchemaValidateDoc);
  ZQ_HOST_FUNCTION(xmlSchemaFreeValidCtxt);
};

// Returns what the validator says, which is nothing when the schema loads and accepts the document.
std::string Complaints(const std::string& schema_text, const std::string& document_text) {
  // The object is made on first use and never destroyed, so the functions stay usable until the
  // process ends.
  static const Schemas& xml = *new Schemas;
  if (!xml) return "No library has schemas.";
  std::string complaints;
  // Without a capture the lambda converts to the plain function pointer that libxml2 wants, and
  // the string travels through the void pointer. The auto parameter fits the error pointer whether
  // or not it is declared const.
  const auto note = [](void* all, auto* error) { *static_cast<std::string*>(all) += error->message; };
  auto* parser = xml.xmlSchemaNewMemParserCtxt(schema_text.data(), static_cast<int>(schema_text.size()));
  xml.xmlSchemaSetParserStructuredErrors(parser, note, &complaints);
  xmlSchema* schema = xml.xmlSchemaParse(parser);
  // The parser context is no longer needed once the schema exists, and freeing it before the check
  // covers the failing path too.
  xml.xmlSchemaFreeParserCtxt(parser);
  if (!schema) return "The schema does not load: " + complaints;

  xmlDoc* document =
      xml.xmlReadMemory(document_text.data(), static_cast<int>(document_text.size()), "", nullptr, 0);
  auto* validator = xml.xmlSchemaNewValidCtxt(schema);
  xml.xmlSchemaSetValidStructuredErrors(validator, note, &complaints);
  // Zero means valid. A text that isn't XML gives a null document, for which the validator returns
  // -1, so the answer is non-empty even if no message came.
  if (xml.xmlSchemaValidateDoc(validator, document) != 0) complaints += "in " + document_text;
  // The validation context refers to the schema and therefore goes before it.
  xml.xmlSchemaFreeValidCtxt(validator);
  xml.xmlFreeDoc(document);
  xml.xmlSchemaFree(schema);
  return complaints;
}

// Takes over a block that the library allocated: the text is copied by its size, not up to a
// terminator, and the block goes back through MemFreeF.
std::string Taken(void* block, uint32_t size) {
  const std::string text(static_cast<char*>(block), size);
  if (block) MemFreeF(block);
  return text;
}

class CardXml : public WithCards {
 protected:
  // A null card together with a group gives the schema of that group alone, which is how the field
  // types are tested.
  static std::string SchemaOf(_CardDefS* card, KXGrp* group = nullptr, const char16_t* name_space = nullptr,
                              uint32_t options = 0, const char16_t* prefix = nullptr) {
    void* block;
    uint32_t size;
    EXPECT_EQ(CardDefCreateXMLSchemaToBufF(card, nullptr, group, name_space, options, nullptr, prefix,
                                           nullptr, &block, &size),
              kSuccess);
    return Taken(block, size);
  }
};

TEST_F(CardXml, TheFewestPrefixesAreFound) {
  const struct {
    const char16_t *card, *root, *child, *field;
    // Names are compared without regard to case, and a group also occupies its name with "seq" in
    // front: seqa3 meets the seqA3 of group A3. A prefix can cause the next clash: card A6 becomes
    // C_A6, the name of its child group, so the groups need a prefix too. C8 uses one group twice,
    // which is no clash.
    uint32_t bits;
  } cases[] = {
      {u"C1", u"A1", u"B1", u"F", 0},
      {u"a2", u"A2", u"B2", u"F", kCardPrefixBit},
      {u"C3", u"A3", u"seqa3", u"F", kCardGroupPrefixBit},
      {u"C4", u"A4", u"B4", u"SEQA4", kCardGroupPrefixBit},
      {u"C5", u"A5", u"B5", u"C5", kCardPrefixBit},
      {u"A6", u"A6", u"C_A6", u"F", kCardPrefixBit | kCardGroupPrefixBit},
      {u"A7", u"A7", u"B7", u"C_A7", kCardPrefixBit | kFieldPrefixBit},
      {u"C8", u"A8", u"A8", u"F", 0},
  };
  for (const auto& [name, root, child, field, bits] : cases) {
    AddField({.group = root, .name = u"KEY"});
    AddField({.group = child, .name = field});
    _CardDefS* card = AddCard(name);
    AddCardGroup(card, AddCardGroup(card, nullptr, {root}), {child});
    EXPECT_EQ(CardDefFindXMLMinPrefixE(card, nullptr, nullptr, false, u"C_", u"G_", u"F_"), bits)
        << platform::Utf8(name);
    EXPECT_EQ(CardDefCheckForXMLNameClashB(card, nullptr, nullptr, false, nullptr, u"", nullptr), bits != 0);
  }
  // An empty or blank group prefix can't help, and c_ and f_ equal the card's and the field's
  // prefix once case is ignored.
  for (const char16_t* prefix : {u"", u" ", u"c_", u"f_"})
    EXPECT_EQ(CardDefFindXMLMinPrefixE(card_, nullptr, nullptr, false, u"C_", prefix, u"F_"),
              kNoPrefixesHelp);
  EXPECT_EQ(CardDefFindXMLMinPrefixE(nullptr, line_, nullptr, false, nullptr, u"G_", u"F_"), 0u);
  CardGrpSetClassNameF(note_, u"Item");
  // With the class name Item on note_ and the fourth argument now true, the same group that needed
  // nothing above needs the group prefix.
  EXPECT_EQ(CardDefFindXMLMinPrefixE(nullptr, line_, nullptr, true, nullptr, u"G_", u"F_"),
            kCardGroupPrefixBit);
}

TEST_F(CardXml, EveryTypeAcceptsItsValuesAndRefusesOthers) {
  const struct {
    NewField field;
    // Choices without values count from 1, so "A,B" allows 2 and refuses 3. With "x=A,B" the value
    // of A is x, while B stands for itself. A raw field of size 2 takes four hex digits, and six
    // are too many.
    const char *good, *bad;
  } cases[] = {
      {{.type = kFldNumber, .size = 5}, "-12", "1.5"},
      {{.type = kFldNumber, .size = 12}, "123456789012", "12345678901234"},
      {{.type = kFldCurrency, .size = 8, .decimals = 2}, "12.25", "1.255"},
      {{.type = kFldDate}, "2019-12-25", "2500-01-01"},
      {{.type = kFldTime}, "08:30:00", "8h"},
      {{.type = kFldDateTime}, "2019-12-25T08:30:00", "1700-12-25T08:30:00"},
      {{.type = kFldNumericChoice, .choices = u"A,B"}, "2", "3"},
      {{.type = kFldNumericChoice, .choices = u"1.5=A,7=B"}, "1.5", "A"},
      {{.type = kFldAlphanumericChoice, .choices = u"x=A,B"}, "B", "A"},
      {{.type = kFldLogical, .choices = u"1=Y,0=N"}, "0", "2"},
      {{.type = kFldLogical, .choices = u"Y,N"}, "2", "true"},
      {{.type = kFldNumericMultipleChoice, .choices = u"A,B"}, "4294967295", "-1"},
      {{.type = kFldRaw, .size = 2}, "00FF", "00FF00"},
      {{.size = 3, .least_size = 2}, "abc", "a"},
  };
  std::u16string name = u"G";
  for (auto [field, good, bad] : cases) {
    // Each case gets a group of its own, Gx, Gxx and so on. The field keeps a pointer into this
    // string, which stays valid because the string isn't changed again before the next round.
    name += u"x";
    field.group = name.c_str();
    const std::string schema = SchemaOf(nullptr, AddField(field)->group), group = platform::Utf8(name);
    // Both documents differ in the value alone, so a complaint about the bad one is due to that
    // value.
    const auto document = [&](std::string value) {
      return "<seq" + group + " State='1'><" + group + "><F FieldState='3'>" + value + "</F></" + group +
             "></seq" + group + ">";
    };
    EXPECT_EQ(Complaints(schema, document(good)), "") << field.type;
    EXPECT_NE(Complaints(schema, document(bad)), "") << field.type;
  }
}

TEST_F(CardXml, TheSchemaAcceptsTheDocumentsOfItsCard) {
  StartOrders();
  _CardInstS* order = CardInstCreateH(card_);
  // Name space and group prefix must match those of the save below, otherwise the element names in
  // the document are unknown to the schema.
  const std::string schema = SchemaOf(card_, nullptr, u"urn:shop", 0, u"G_");
  const auto complaints = [&](bool only_modified) {
    void* block;
    uint32_t size = 0;
    const uint32_t options = kDocInstanceState | kDocLineStates | kDocValueStates | kDocAllowances;
    EXPECT_EQ(CardInstSaveToBufF(order, &block, false, only_modified, false, true, u"urn:shop", options,
                                 nullptr, u"G_", nullptr, &size),
              kSuccess);
    return Complaints(schema, Taken(block, size));
  };
  ASSERT_EQ(ReadByKey(order, u"1"), kSuccess);
  EXPECT_EQ(complaints(false), "");
  // An added, a deleted and an edited record each bring their own states into the document, and
  // the schema has to allow them in the full and in the modified-only form.
  Append(CardInstGetCurrentGInstH(order, note_), u"5", u"");
  ASSERT_EQ(GinstDelLineF(CardInstGetCurrentGInstH(order, ship_)), kSuccess);
  // Type works on the current record, so the root is selected again after the work on its
  // descendants.
  GinstSelGInstF(CardInstGetRootGInstH(order));
  Type(u"ORD", u"NO", u"7");
  EXPECT_EQ(complaints(false), "");
  EXPECT_EQ(complaints(true), "");
}

TEST_F(CardXml, NamesAreEncodedAndCut) {
  // An XML name can't start with a digit or contain a dollar sign, so this class name has to be
  // encoded before the schema can load.
  CardDefSetClassNameF(card_, u"1st$order");
  CardGrpSetClassNameF(ord_, std::u16string(200, u'o').c_str());
  const std::string schema = SchemaOf(card_, nullptr, u"urn:shop", kDocClassNames, u"G_");
  // The closing quote right after 110 letters proves the cut; the other 90 of the 200 are gone.
  EXPECT_THAT(schema, testing::HasSubstr("\"seqG_" + std::string(110, 'o') + "\""));
  // The document is refused in any case, as its element isn't declared. What counts is that the
  // schema itself loads.
  EXPECT_THAT(Complaints(schema, "<other/>"), testing::Not(testing::HasSubstr("does not load")));
}

TEST_F(CardXml, AFailedExportLeavesNoFile) {
  const auto to_file = [](_CardDefS* card, uint32_t options = 0) {
    // The field prefix is empty, which passes with options of 0 but not together with
    // kDocFewestPrefixes.
    return CardDefCreateXMLSchemaToFileF(u"D:\\card.xsd", card, nullptr, nullptr, nullptr, options, u"C",
                                         u"G", u"");
  };
  EXPECT_EQ(to_file(AddCard(u"Rootless")), kNotFound);
  EXPECT_EQ(to_file(nullptr), kBadParameter);
  EXPECT_EQ(to_file(card_, kDocFewestPrefixes), kBadParameter);
  // The failing write comes after the file was created, so the export has to remove what it began.
  // The same call succeeds afterwards.
  platform::PlanFailure({.operation = platform::Operation::kWrite, .fail = 1});
  EXPECT_EQ(to_file(card_), kOutOfMemory);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "card.xsd"));
  EXPECT_EQ(to_file(card_), kSuccess);
  EXPECT_TRUE(std::filesystem::exists(folder_ / "card.xsd"));
}

}  // namespace
