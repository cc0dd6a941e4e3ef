/*
 * Saves trees of records as documents and reads them back, in plain binary, compressed binary and
 * XML. The usual path is to read an order from the database, edit it, save it, read the document
 * into a different order and compare the two through Describe, the field values and the rows after
 * an update. Options and prefixes have to agree between saving and reading, which is why the
 * fixture's helpers fix them in one place. Updates are rolled back so that each form starts from
 * the same rows. The later tests feed in handwritten, damaged and half-written documents.
 */
#include <fstream>

#include "platform/failure_plan.h"
#include "tests/rowsets/with_trees.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

using testing::HasSubstr;

// With these options a document carries the states of instances, lines and values and the
// allowances; with 0 the lines read back count as new.
constexpr uint32_t kEverything = kDocInstanceState | kDocLineStates | kDocValueStates | kDocAllowances;
constexpr const char16_t* kFile = u"D:\\document";

struct Form {
  bool compressed, xml;
};
// Compression is combined with the binary form alone, so three of the four combinations are tried.
constexpr Form kPlain = {false, false}, kXml = {false, true}, kForms[] = {kPlain, {true, false}, kXml};

class Documents : public WithTrees {
 protected:
  void SetUp() override { StartOrders(); }

  // The caller of the save owns the block, so it is copied by size and then freed. A null block
  // gives an empty string.
  static std::string Take(void* block, uint32_t size) {
    if (!block) return "";
    const std::string bytes(static_cast<char*>(block), size);
    MemFreeF(block);
    return bytes;
  }
  static std::string Save(_GrpInstS* instance, Form form, uint32_t options = kEverything,
                          bool only_modified = false) {
    void* block;
    uint32_t size;
    EXPECT_EQ(GinstSaveGInstToBufF(instance, &block, form.compressed, true, only_modified, false, form.xml,
                                   nullptr, options, nullptr, nullptr, &size),
              kSuccess);
    return Take(block, size);
  }
  // The size is passed along because binary documents contain zero bytes and can't be measured by
  // a terminator.
  static ResultCode Read(_GrpInstS* instance, const std::string& bytes, Form form,
                         uint32_t options = kEverything) {
    return GinstReadGInstFromBufF(instance, bytes.data(), static_cast<uint32_t>(bytes.size()),
                                  form.compressed, false, form.xml, options, nullptr, nullptr, nullptr);
  }
  static ResultCode SaveFile(_CardInstS* card, Form form) {
    return CardInstSaveToFileF(card, kFile, form.compressed, false, true, form.xml, u"urn:shop", kEverything,
                               u"C_", u"G_", u"F_");
  }
  // Name prefixes and options repeat those of SaveFile; the XML elements are found again by their
  // prefixed names.
  static ResultCode ReadFile(_CardInstS* card, Form form, const char16_t* path = kFile) {
    return CardInstReadFromFileF(card, path, form.compressed, true, form.xml, kEverything, u"C_", u"G_",
                                 u"F_");
  }
};

TEST_F(Documents, ACardComesBackWithItsChangesAndSavesThem) {
  _CardInstS* order = ReadOrder(u"1");
  EditEverywhere(order);
  const uint32_t no = 0;
  // Forbids deletion on the original, so that the copy can show that kDocAllowances brought the
  // ban along.
  GinstSetAllowDeleteLineF(LinesOf(order), &no);
  const std::string edited = "*Eve (*11) (*quill (5) (?) | ink (*66 -1) (?) | +nib (+9) ())";
  for (Form form : kForms) {
    ASSERT_EQ(SaveFile(order, form), kSuccess);
    EXPECT_EQ(Describe(order), edited);
    // The target begins as another order, so whatever matches the original afterwards must have
    // come from the document.
    _CardInstS* copy = ReadOrder(u"2");
    ASSERT_EQ(ReadFile(copy, form), kSuccess);
    EXPECT_EQ(Describe(copy), edited);
    // Nothing is selected after the reading, so the document must also have restored which line
    // and which detail were current.
    EXPECT_EQ(Value(u"LINE", u"ITEM") + Value(u"SHIP", u"QTY"), "quill5");
    EXPECT_FALSE(GinstAllowDeleteLineB(LinesOf(copy)));
    EXPECT_EQ(Describe(GinstGetChildGInstH(LinesOf(copy), 1, 1, true, false)), "blue")
        << "under the key copy";
    ASSERT_EQ(FldGrpCnvAllDbValToValF(u"BILL"), kSuccess);
    EXPECT_EQ(Value(u"BILL", u"AMOUNT"), form.xml ? "11" : "10") << "restored, and not from another record";
    ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(QTY) FROM (SELECT QTY FROM SHIPMENTS ORDER BY ORDNO,POS)"),
              u"5,66,9,8");
    // Without the rollback the next form would start from rows that already hold the changes.
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(copy);
  }
}

TEST_F(Documents, ARecordUnderATypedKeyIsStillThatOfItsRow) {
  for (Form form : kForms) {
    _CardInstS* order = ReadOrder(u"1");
    // The record was read from row 1 and now shows key 2, so the document has to keep both the
    // typed key and the key of its row.
    Type(u"ORD", u"NO", u"2");
    Type(u"ORD", u"NAME", u"Eve");
    ASSERT_EQ(SaveFile(order, form), kSuccess);
    EXPECT_EQ(Value(u"ORD", u"NO"), "2");
    CardInstDelCardInstF(order);
    order = ReadOrder(u"2");
    ASSERT_EQ(ReadFile(order, form), kSuccess);
    // Row 2 exists, so moving row 1 to that key fails. Had the document forgotten its origin, the
    // update could have passed for a change of row 2.
    EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kAlreadyExists);
    DbConnRollbackF(connection_);
    GinstSelGInstF(CardInstGetRootGInstH(order));
    Type(u"ORD", u"NO", u"7");
    EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
    // Row 1 has become 7 and row 2 is untouched, and the next query shows that the lines pen and
    // ink moved along with the key.
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(ORDNO||NAME) FROM ORDERS"), u"2Tom,7Eve");
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(ITEM) FROM LINES WHERE ORDNO=7"), u"pen,ink");
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(order);
  }
}

TEST_F(Documents, ARecordAloneKnowsItsRowWithoutAnyState) {
  for (Form form : kForms) {
    // Line and instance go through different functions but must agree, even with options of 0: the
    // new values arrive, and the update still collides with row 2 because the record knows it came
    // from row 1.
    for (bool is_line : {false, true}) {
      _CardInstS* order = ReadOrder(u"1");
      _GrpInstS* record = CardInstGetRootGInstH(order);
      Type(u"ORD", u"NO", u"2");
      Type(u"ORD", u"NAME", u"Eve");
      ASSERT_EQ(is_line ? GinstSaveLineToFileF(record, kFile, form.compressed, false, false, form.xml,
                                               nullptr, 0, nullptr, nullptr, nullptr)
                        : GinstSaveGInstToFileF(record, kFile, form.compressed, false, false, true, form.xml,
                                                nullptr, 0, nullptr, nullptr),
                kSuccess);
      EXPECT_EQ(Value(u"ORD", u"NO") + Value(u"ORD", u"NAME"), "2Eve");
      CardInstDelCardInstF(order);
      order = ReadOrder(u"2");
      record = CardInstGetRootGInstH(order);
      ASSERT_EQ(is_line ? GinstReadLineFromFileF(record, kFile, form.compressed, form.xml, 0, nullptr,
                                                 nullptr, nullptr)
                        : GinstReadGInstFromFileF(record, kFile, form.compressed, true, form.xml, 0, nullptr,
                                                  nullptr, nullptr),
                kSuccess);
      EXPECT_EQ(Value(u"ORD", u"NO") + Value(u"ORD", u"NAME"), "2Eve");
      EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kAlreadyExists) << form.xml << is_line;
      DbConnRollbackF(connection_);
      CardInstDelCardInstF(order);
    }
  }
}

TEST_F(Documents, TheOptionsSayWhatIsKept) {
  const struct {
    uint32_t list_options, options;
    bool only_modified;
    const char* lines;
    uint32_t current;
  } cases[] = {{kBound, kEverything, false, "*x | c | +d -1", 2},
               {kBound, kEverything, true, "*x | +d -1", 1},
               {kBound, 0, false, "+x | +c | +d", 3},
               {kGinstDbBound, kEverything, false, "*x | c | +d -1", 2},
               {kBound | kGinstKeepsDeletedLines, kEverything, false, "*x | -b | c | +d", 3},
               {0, kEverything, false, "x | c | d", 2}};
  for (const auto& c : cases) {
    _GrpInstS *list = NewList({u"a", u"b", u"c"}, c.list_options), *copy = NewList({u"old"}, c.list_options);
    Append(list, u"4", u"d");
    Edit(list, 1, u"x");
    Delete(list, 2);
    // Counting from the end meets c in each case: three lines give 2, and a list that keeps
    // deleted lines has four and gives 3.
    Select(list, GinstGetNbOfLineU(list) - 1);
    for (Form form : kForms) {
      ASSERT_EQ(Read(copy, Save(list, form, c.options, c.only_modified), form), kSuccess);
      EXPECT_EQ(Describe(copy), c.lines) << form.xml;
      // A document of modified lines alone leaves c out, so the current line falls to 1.
      EXPECT_EQ(GinstGetCurLineU(copy), c.current);
      // The copy may stand on another line, but the field still shows c from the original list:
      // reading into the copy doesn't disturb the fields.
      EXPECT_EQ(Value(u"LINE", u"ITEM"), "c");
    }
  }
}

TEST_F(Documents, TheBinaryFormIsFixed) {
  _GrpInstS* list = NewList({u"a"}, 0);
  // Sums of characters: 545 for the two field names together and 296 for the group. The order of
  // the letters therefore has no influence.
  const uint32_t names = 'P' + 'O' + 'S' + 'I' + 'T' + 'E' + 'M', group = 'L' + 'I' + 'N' + 'E';
  const uint32_t sizes = FldGetMaxValSizeU(Field(u"LINE", u"POS")) + 5 + 10 + 10;
  // Types, sizes, field names and group name are mixed in unsigned arithmetic that may wrap. The
  // final 1 plus an even number keeps the signature odd, so it is never zero.
  const uint32_t signature =
      1 + 2 * ((((kFldNumber + kFldAlphanumeric) * 256 + sizes) * 64 + names) * 32 + group) * 16;
  Type(u"LINE", u"POS", u"");
  // The explicit length keeps the two zero bytes, which a conversion from the bare literal would
  // drop.
  std::string expected("G\0\0", 3);
  const auto add = [&](std::initializer_list<uint32_t> numbers) {
    // Numbers are appended as four bytes in the byte order of the machine.
    for (uint32_t number : numbers) expected.append(reinterpret_cast<char*>(&number), 4);
  };
  add({signature, 1, 0, 0, 1, 1});
  expected += '\x10';
  add({kLineInserted, 0, ~0u, 1});
  expected.append("a\0", 2);
  add({~0u});
  // The last zero is added as a character, because appending the literal "\0" would add nothing.
  EXPECT_EQ(Save(list, kPlain, 0), expected + '\0');
}

TEST_F(Documents, XmlReadsWellAndMayBeWrittenByHand) {
  _CardInstS* order = ReadOrder(u"2");
  EXPECT_THAT(Save(LinesOf(order), kXml, 0),
              HasSubstr("<seqLINE><LINE><POS>1</POS><ITEM>cup</ITEM></LINE>"
                        "<seqSHIP><SHIP><SEQ>1</SEQ><QTY>8</QTY></SHIP></seqSHIP></seqLINE>"));
  // The cases run one after another on the same list, and the last one succeeds, so the
  // description at the end is that of its line and note alone.
  const std::pair<const char*, ResultCode> cases[] = {
      {"<seqSHIP/>", kBadParameter},
      {"<seqLINE Signature='5'/>", kBadParameter},
      {"<seqLINE><SHIP/></seqLINE>", kBadParameter},
      {"<seqLINE><LINE><ITEM>a</ITEM></LINE><seqBILL/></seqLINE>", kBadParameter},
      {"<seqLINE><LINE><POS>1</POS>", kBadParameter},
      {"<seqLINE><LINE><POS>1</POS></LINE></seqLINE>", kValueRequired},
      {"<seqLINE><LINE><ITEM>a</ITEM></LINE><seqNOTE><NOTE><TEXT>b</TEXT></NOTE></seqNOTE></seqLINE>",
       kSuccess}};
  // This makes the document without an ITEM fail with kValueRequired under kDocValidate, although
  // its structure is right.
  FldSetValRequiredF(Field(u"LINE", u"ITEM"), true);
  for (const auto& [text, code] : cases)
    EXPECT_EQ(Read(LinesOf(order), text, kXml, kDocValidate), code) << text;
  EXPECT_EQ(Describe(LinesOf(order)), "+a (?) (+b)");
}

TEST_F(Documents, XmlHoldsFieldsOfAnyName) {
  // Spaces, ampersands, number signs and dollar signs can't stand in XML element names, so these
  // names must be encoded on saving and recognised on reading.
  for (const char16_t* name : {u"A B", u"A&B", u"A#", u"A.B$"}) AddField({.group = u"LINE", .name = name});
  _GrpInstS* list = NewList({u"pen"});
  FldChgValF(nullptr, Field(u"LINE", u"A&B"), u"x", true);
  FldChgValF(nullptr, Field(u"LINE", u"A.B$"), u"y", true);
  const std::string saved = Save(list, kXml);
  EXPECT_EQ(Read(list, saved, kXml), kSuccess);
  EXPECT_EQ(Save(list, kXml), saved);
  // Two equal documents could both have lost the fields, so the values x and y are looked for as
  // well.
  EXPECT_THAT(saved, testing::AllOf(HasSubstr(">x</"), HasSubstr(">y</")));
}

TEST_F(Documents, ALineTakesThePlaceOfTheCurrentOneWithItsDetails) {
  _GrpInstS *from = LinesOf(ReadOrder(u"1")), *empty = NewList({});
  Edit(from, 2, u"oil");
  for (Form form : kForms) {
    _GrpInstS* to = LinesOf(ReadOrder(u"2"));
    ASSERT_EQ(GinstSaveLineToFileF(from, kFile, form.compressed, true, false, form.xml, nullptr, kEverything,
                                   nullptr, nullptr, nullptr),
              kSuccess);
    const auto read = [&](_GrpInstS* list) {
      return GinstReadLineFromFileF(list, kFile, form.compressed, form.xml, 0, nullptr, nullptr, nullptr);
    };
    ASSERT_EQ(read(to), kSuccess);
    // Order 2 had a line of its own with details; line and details are both replaced, and 6 and 7
    // are those of the saved line.
    EXPECT_EQ(Describe(to), "*oil (6 | 7) (?)");
    // An empty list has no current line that could be replaced.
    EXPECT_EQ(read(empty), kNotFound);
  }
}

TEST_F(Documents, WhatCannotBeOpenedLeavesTheTargetAlone) {
  _CardInstS* order = ReadOrder(u"2");
  const std::string before = Describe(order);
  // An existing file with foreign content must give another code than a missing one.
  std::ofstream(folder_ / "document") << "something else";
  for (Form form : kForms) {
    EXPECT_EQ(ReadFile(order, form, u"D:\\absent"), kNotFound);
    EXPECT_EQ(ReadFile(order, form), kBadParameter);
    EXPECT_EQ(Read(LinesOf(order), "rubbish", form), kBadParameter);
    EXPECT_EQ(ReadFile(nullptr, form), kBadHandle);
  }
  EXPECT_EQ(Describe(order), before);
  // The options of the two lists differ in kGinstKeepsDbValues, and the binary form is refused for
  // such a target.
  EXPECT_EQ(Read(NewList({}, kGinstKeepsDbValues), Save(NewList({u"a"}), kPlain), kPlain), kBadParameter);
}

TEST_F(Documents, DamageIsAnsweredAndLeavesAUsableTree) {
  _CardInstS* order = ReadOrder(u"1");
  EditEverywhere(order);
  _GrpInstS* target = LinesOf(ReadOrder(u"2"));
  for (Form form : kForms) {
    const std::string good = Save(LinesOf(order), form);
    // The loop ends early, so the longest cut text still lacks two bytes and every cut must fail.
    for (size_t at = 0; at + 1 < good.size(); ++at) {
      EXPECT_NE(Read(target, good.substr(0, at), form), kSuccess) << at;
      // One bit is flipped at a time: the lowest, the third and the highest.
      for (int change : {1, 4, 0x80}) {
        std::string bad = good;
        bad[at] = static_cast<char>(bad[at] ^ change);
        // The result is ignored, as a changed letter inside a value still makes a valid document.
        // Describe then walks the tree to show that it can be used.
        Read(target, bad, form);
        Describe(target);
      }
      boxes_.Take();
    }
    ASSERT_EQ(Read(target, good, form), kSuccess);
    EXPECT_EQ(Describe(target), Describe(LinesOf(order)));
    EXPECT_EQ(target->modified_descendants, LinesOf(order)->modified_descendants);
    // The counters must agree up the tree after all the failed readings: the father's count is the
    // target's own count plus the target's modified lines.
    EXPECT_EQ(target->father->modified_descendants, target->modified_descendants + target->ModifiedLines());
  }
}

TEST_F(Documents, AFullDiskIsTold) {
  _CardInstS* order = ReadOrder(u"1");
  for (Form form : kForms) {
    // Each round lets one more write pass before the failure, so each write of the save fails
    // once. The loop ends with the first save that gets through.
    for (uint32_t writes = 0;; ++writes) {
      platform::PlanFailure({.operation = platform::Operation::kWrite, .pass = writes});
      const ResultCode result = SaveFile(order, form);
      // In the last round the planned failure was not used up and would otherwise hit a later
      // write.
      platform::ClearFailurePlan();
      boxes_.Take();
      if (result) continue;
      // Had the very first round succeeded, a failed write would have gone unreported.
      EXPECT_GT(writes, 0u);
      EXPECT_EQ(ReadFile(CardInstCreateH(card_), form), kSuccess);
      break;
    }
  }
}

}  // namespace
