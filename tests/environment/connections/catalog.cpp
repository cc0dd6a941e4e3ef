// The catalog file and its records.
#include <functional>

#include "platform/runtime_files.h"
#include "tests/environment/connections/catalog_fixture.h"
#include "tests/support/desktop_driver.h"

namespace {

using namespace platform;
using testing::AllOf;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using CatalogFile = CatalogTest;

// Checks the catalog file through the calls that open, convert, search, change and read it. Most
// tests write a file of a given kind, run calls on it and compare the whole file with bytes built
// by Catalog, Abc or Record, so a stray change anywhere shows up. Planned failures of reads,
// writes, opens and renames show what is left on disk when a change breaks off. Further tests
// cover damaged bytes, other instances and secrets that are missing or malformed.
TEST_F(CatalogFile, IsMadeOnlyByOpeningForWriting) {
  EXPECT_EQ(EnvOpenCatI(nullptr, &header_, true), -1);
  EXPECT_EQ(Open(kCatalogRead), 30u);
  EXPECT_EQ(EnvCnvCatToUnicodeF(nullptr), 30u);
  EXPECT_FALSE(Exists(kFile));
  EXPECT_EQ(EnvCnvCatToAESF(nullptr), 31u);
  EXPECT_EQ(Read(kFile), Catalog('U', {}));
  EXPECT_EQ(EnvCnvCatToUnicodeF(nullptr), 8u);

  // Three bytes are less than the 12 that precede the first record, so the file holds no catalog
  // yet and opening it for writing makes an empty one.
  Write(kFile, "UAT");
  EXPECT_EQ(Open(), 0u);
  EXPECT_EQ(Read(kFile), Catalog('U', {}));
  EXPECT_THAT(NamesInFile(), IsEmpty());
}

TEST_F(CatalogFile, IsNotEmptiedWhenItIsInUseOrUnreadable) {
  Write(kFile, Abc('U'));
  ASSERT_EQ(Open(), 0u);
  _CatHeaderS second;
  EXPECT_EQ(EnvOpenCatI(kPath, &second, false), -1);
  EXPECT_EQ(EnvDeleteCatEntryF(u"", u"A"), 49u);
  EXPECT_EQ(EnvCnvCatToUnicodeF(kPath), 8u);  // readers may open it, and see that it is current
  // A failed read must not pass for a file that is too short, which opening for writing would
  // replace with an empty catalog.
  PlanFailure({.operation = Operation::kRead});
  EXPECT_EQ(Open(), 30u);
  EXPECT_EQ(Read(kFile), Abc('U'));
}

TEST_F(CatalogFile, HoldsItsRecordsByteForByte) {
  // The names go in as small letters and are stored as capitals, since the file has to equal the
  // one with A, B and C.
  for (const char16_t* name : {u"a", u"b", u"c"}) ASSERT_EQ(Create(name, u"sésame"), 0u);
  EXPECT_EQ(Read(kFile), Abc('U'));
}

TEST_F(CatalogFile, KeepsEveryCharacterForAnotherInstance) {
  ASSERT_EQ(Create(u"été😀", u"clé𝄞"), 0u);
  GoOnInAnotherInstance();
  EnvSetEntryValF(nullptr, kEnvCatalogPath, kPath);
  // Name and password are given in another case than at creation. The name comes back in capitals,
  // the password as it was entered.
  EXPECT_EQ(Member(u"Été😀", u"$ConnectionName", u"CLÉ𝄞"), "ÉTÉ😀");
  EXPECT_EQ(Member(u"Été😀", u"$Password", u"CLÉ𝄞"), "clé𝄞");
}

TEST_F(CatalogFile, OpensByKindAndMode) {
  const struct {
    char kind;
    uint32_t mode;
    ResultCode result;
    // Each row gives the kind, the mode, the result and the kind left in the file. A refused
    // opening can still change the file: C with mode 0 returns 10 and leaves D.
    char kind_afterwards;
  } kCases[] = {{'U', 1, 0, 'U'},  {'U', 2, 0, 'U'},  {'U', 0, 0, 'U'}, {'C', 1, 0, 'C'}, {'C', 2, 0, 'U'},
                {'C', 0, 10, 'D'}, {'D', 1, 10, 'D'}, {'D', 2, 0, 'U'}, {'D', 3, 10, 'D'}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::Message() << row.kind << row.mode);
    Close();
    Write(kFile, Abc(row.kind));
    EXPECT_EQ(EnvCnvCatToAESF(kPath), row.kind == 'U' ? 31u : 30u);
    EXPECT_EQ(Open(row.mode), row.result);
    EXPECT_EQ(Read(kFile), Abc(row.kind_afterwards));
    // Nothing but the catalog may remain in the folder, even after a conversion.
    EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));
    ASSERT_EQ(file_ == -1, row.result != 0);
    if (file_ == -1) continue;
    uint32_t unicode, aes, index;
    EXPECT_EQ(EnvGetCatalogInfoF(file_, &unicode, &aes), 0u);
    // Both answers are checked through their sum, which is 2 for U and 0 for a catalog left as C.
    EXPECT_EQ(unicode + aes, row.kind_afterwards == 'U' ? 2u : 0u);
    _CatEntryS entry;
    // The search ignores case and trailing blanks, so "c  " finds C, the third record.
    ASSERT_EQ(EnvLocateCatEntryF(file_, u"c  ", &header_, &entry, &index), 0u);
    EXPECT_EQ(index, 2u);
    EXPECT_EQ(Utf8(entry.password), "sésame");
  }
}

TEST_F(CatalogFile, FindsEveryNameUpToADamagedRecord) {
  std::vector<Stored> many;
  for (int i = 0; i < 70; ++i) many.push_back({"CONNECTION" + std::to_string(100000 + i)});
  many[3].name = "lower  ";
  for (char kind : {'U', 'C'}) {
    std::string bytes = Catalog(kind, many);
    const size_t size = (bytes.size() - 12) / many.size();
    // Record 65 ends where record 66 begins, at 12 + 66 * size, and its mark is the last four
    // bytes. With 1280 bytes a record, the flipped bit is in byte 84488.
    bytes[12 + 66 * size - 4] ^= 1;  // the end mark of record 65
    Write(kFile, bytes);
    ASSERT_EQ(Open(kCatalogRead), 0u);
    for (uint32_t i = 0; i < 70; ++i) {
      const std::u16string name =
          i == 3 ? u"LOWER" : Utf16("connection" + std::to_string(100000 + i) + " is cut");
      uint32_t index = 99;
      EXPECT_EQ(EnvLocateCatEntryF(file_, name.c_str(), &header_, nullptr, &index), i < 65 ? 0u : 30u);
      // A failed search leaves the caller's index at 99. Records behind the damaged one are not
      // found either.
      EXPECT_EQ(index, i < 65 ? i : 99);
    }
    _CatEntryS* entries;
    uint32_t count;
    // The result is 10, yet the 65 records before the damage are handed over and have to be freed.
    // The last of them is checked to come without password and parameters.
    EXPECT_EQ(EnvReadAllCatInfoF(file_, &entries, &count), 10u);
    ASSERT_EQ(count, 65u);
    EXPECT_THAT(entries[64].password, testing::Each(0));
    EXPECT_THAT(entries[64].parameters, testing::Each(0));
    MemFreeF(entries);
  }
}

TEST_F(CatalogFile, MovesAndRemovesRecords) {
  Write(kFile, Abc('U'));
  ASSERT_EQ(Open(), 0u);
  EXPECT_EQ(EnvMoveCatEntryF(file_, 0, 2), 0u);
  EXPECT_THAT(NamesInFile(), ElementsAre("B", "C", "A"));
  // The second index is the place after the move: A goes from 2 to 1, and C makes way.
  EXPECT_EQ(EnvMoveCatEntryF(file_, 2, 1), 0u);
  EXPECT_THAT(NamesInFile(), ElementsAre("B", "A", "C"));
  // With three records, 3 is already past the last index.
  EXPECT_EQ(EnvMoveCatEntryF(file_, 1, 3), 12u);
  EXPECT_EQ(EnvDeleteCatEntryIntF(file_, u"seventeen letters"), 12u);
  EXPECT_EQ(EnvDeleteCatEntryIntF(file_, u"D"), 30u);
  EXPECT_EQ(EnvDeleteCatEntryIntF(file_, u"b"), 0u);
  EXPECT_EQ(Read(kFile), Catalog('U', {{"A"}, {"C"}}));
  EXPECT_EQ(EnvDeleteCatEntryIntF(file_, u"c"), 0u);
  EXPECT_EQ(Read(kFile), Catalog('U', {{"A"}}));
  EXPECT_EQ(EnvRemoveAllCatEntryF(file_, &header_), 0u);
  EXPECT_EQ(header_.count, 0u);
  EXPECT_EQ(Read(kFile), Catalog('U', {}));
}

TEST_F(CatalogFile, IsTheWholeOldOneOrTheWholeNewOneAtEveryMomentOfAChange) {
  const std::string b = Record('U', {"B"});
  _CatEntryS entry;
  const struct {
    // The lambdas capture by reference, so each run uses the file, header and entry as they are at
    // that moment. The entry is read from index 1, which is why the update of index 0 yields a
    // second B.
    std::function<ResultCode()> change;
    std::string changed;
  } kCases[] = {
      {[&] { return EnvMoveCatEntryF(file_, 0, 2); }, Catalog('U', {{"B"}, {"C"}, {"A"}})},
      {[&] { return EnvDeleteCatEntryIntF(file_, u"a"); }, Catalog('U', {{"B"}, {"C"}})},
      {[&] { return EnvSaveRawCatEntryF(file_, 0, b.data(), 1280); }, Catalog('U', {{"B"}, {"B"}, {"C"}})},
      {[&] { return EnvUpdateCatEntryF(file_, &header_, &entry, 0); }, Catalog('U', {{"B"}, {"B"}, {"C"}})},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(&row - kCases);
    Close();
    Write(kFile, Abc('U'));
    ASSERT_EQ(Open(), 0u);
    ASSERT_EQ(EnvReadCatEntryF(file_, &header_, &entry, 1), 0u);
    // Breaks the change off by a short write, by an error after one write has passed and by a
    // failed rename. Each time the old bytes must remain, with no other file beside them.
    for (const PlannedFailure& failure :
         {PlannedFailure{.operation = Operation::kWrite, .short_count = 1000},
          PlannedFailure{.operation = Operation::kWrite, .pass = 1, .error = 112},
          PlannedFailure{.operation = Operation::kRename}}) {
      PlanFailure(failure);
      EXPECT_EQ(row.change(), 76u);
      ClearFailurePlan();
      EXPECT_EQ(Read(kFile), Abc('U'));
      EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));
    }

    _CatHeaderS header;
    // This reader opens before the change and must go on seeing the old catalog, where A is still
    // found, while the path already leads to the new one.
    const int32_t reader = EnvOpenCatI(kPath, &header, true);
    EXPECT_EQ(row.change(), 0u);
    EXPECT_EQ(Read(kFile), row.changed);
    EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));
    EXPECT_EQ(EnvLocateCatEntryF(reader, u"A", &header, nullptr, nullptr), 0u) << "not the old catalog";
    EXPECT_EQ(EnvMoveCatEntryF(reader, 0, 1), 76u);
    EXPECT_EQ(Read(kFile), row.changed);
    EnvCloseCatalogV(reader);

    // The open descriptor now belongs to the new file, and still keeps other writers out.
    EXPECT_EQ(EnvOpenCatI(kPath, &header, false), -1);
    EXPECT_EQ(EnvRemoveAllCatEntryF(file_, &header_), 0u);
    EXPECT_EQ(Read(kFile), Catalog('U', {}));
  }
}

TEST_F(CatalogFile, ChangesAlsoInAFolderThatLetsNoFileBeReplaced) {
  // Unlike the failed rename in the test before, these refusals with error 5 must not stop the
  // change, which has to reach the file without replacing it.
  for (const PlannedFailure& refusal :
       {PlannedFailure{.operation = Operation::kOpen, .name_part = u".WRK", .error = 5},
        PlannedFailure{.operation = Operation::kRename, .error = 5}}) {
    Close();
    Write(kFile, Abc('U'));
    ASSERT_EQ(Open(), 0u);
    PlanFailure(refusal);
    EXPECT_EQ(EnvMoveCatEntryF(file_, 2, 0), 0u);
    EXPECT_EQ(EnvDeleteCatEntryIntF(file_, u"A"), 0u);
    EXPECT_EQ(Read(kFile), Catalog('U', {{"C"}, {"B"}}));
    EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));
    ClearFailurePlan();
  }
}

TEST_F(CatalogFile, AppendsBehindWhatTheCallersHeaderDoesNotKnow) {
  ASSERT_EQ(Open(), 0u);
  // The raw save isn't given header_, so the record gets into the file without the caller's header
  // being told.
  ASSERT_EQ(EnvSaveRawCatEntryF(file_, 0, Record('U', {"A"}).data(), 1280), 0u);
  _CatEntryS entry;
  ASSERT_EQ(EnvReadCatEntryF(file_, &header_, &entry, 0), 0u);
  entry.connection_name[0] = u'B';
  FailOneWrite(1);
  EXPECT_EQ(EnvAppendCatEntryF(file_, &header_, &entry), 76u);
  // The failed append must not be counted, nor leave part of a record behind, as the comparison at
  // the end shows.
  EXPECT_EQ(header_.count, 1u);
  EXPECT_EQ(EnvAppendCatEntryF(file_, &header_, &entry), 0u);
  EXPECT_EQ(header_.count, 2u);
  EXPECT_EQ(EnvUpdateCatEntryF(file_, &header_, &entry, 1000), 76u);
  EXPECT_EQ(Read(kFile), Catalog('U', {{"A"}, {"B"}}));
}

TEST_F(CatalogFile, TakesOnlyFinishedRecordsOfAnOlderKind) {
  Write(kFile, Catalog('C', {{"A"}, {"B"}}));
  // Opened directly, because opening through the catalog calls could convert the file or refuse
  // it. The header is therefore filled by hand.
  file_ = _wsopen(kPath, _O_RDWR, _SH_DENYWR);
  header_ = {{'C', 'A', 'T', '3', '0', '0', '0', '0'}, 2};
  const _CatEntryS entry{};
  EXPECT_EQ(EnvAppendCatEntryF(file_, &header_, &entry), 67u);
  EXPECT_EQ(EnvUpdateCatEntryF(file_, &header_, &entry, 0), 67u);

  std::string record = Record('C', {"C"});
  // Index 3 would leave a gap behind two records, and 647 bytes are one short of a record of this
  // kind. Index 2 with all 648 bytes appends.
  EXPECT_EQ(EnvSaveRawCatEntryF(file_, 3, record.data(), 648), 12u);
  EXPECT_EQ(EnvSaveRawCatEntryF(file_, 2, record.data(), 647), 12u);
  EXPECT_EQ(EnvSaveRawCatEntryF(file_, 2, record.data(), 648), 0u);
  EXPECT_EQ(Read(kFile), Abc('C'));
  // Without a buffer the call only tells the record size, whatever the index. With one, it returns
  // 0 past the last record.
  EXPECT_EQ(EnvReadRawCatEntryU(file_, 9, nullptr), 648u);
  EXPECT_EQ(EnvReadRawCatEntryU(file_, 3, record.data()), 0u);
  EXPECT_EQ(EnvReadRawCatEntryU(file_, 1, record.data()), 648u);
  EXPECT_EQ(record, Record('C', {"B"}));
}

TEST_F(CatalogFile, NamesTheMissingSecretInOneMessageAndStaysAsItIs) {
  const struct {
    char kind;
    const char *variable, *setting;
  } kCases[] = {{'O', "ZQ_SCRAMBLER_TABLE", "ScramblerTable"}, {'C', "ZQ_SCRAMBLER_TABLE", "ScramblerTable"},
                {'O', "ZQ_CATALOG_KEY", "CatalogKey"},         {'C', "ZQ_CATALOG_KEY", "CatalogKey"},
                {'D', "ZQ_CATALOG_KEY", "CatalogKey"},         {'U', "ZQ_CATALOG_KEY", "CatalogKey"}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::Message() << row.kind << row.setting);
    // Copied before unsetenv, since the pointer from getenv need not stay valid. The value is put
    // back at the end of each round because later rows read the same variable again.
    const std::string secret = getenv(row.variable);
    unsetenv(row.variable);
    GoOnInAnotherInstance();
    Write(kFile, Abc(row.kind));
    EXPECT_EQ(EnvOpenCatExF(kPath, &header_, kCatalogConvert, &file_), 12u);
    EXPECT_THAT(Shown(), ElementsAre(AllOf(HasSubstr(row.setting), HasSubstr(row.variable),
                                           HasSubstr("SECRETS"), HasSubstr(".ini"))));
    EXPECT_THAT(PlainBoxes(), IsEmpty());
    EXPECT_EQ(Read(kFile), Abc(row.kind));
    setenv(row.variable, secret.c_str(), 1);
  }
}

TEST_F(CatalogFile, NoOperationGoesOnWithoutTheKey) {
  setenv("ZQ_CATALOG_KEY", "malformed", 1);
  EXPECT_EQ(Create(u"A"), 12u);
  EXPECT_FALSE(Exists(kFile));
  Write(kFile, Abc('U'));
  _CatEntryS entry;
  EXPECT_EQ(EnvOpenCatI(nullptr, &header_, true), -1);
  EXPECT_EQ(Member(u"A", u"$UserCode"), "error 12");
  EXPECT_EQ(EnvDeleteCatEntryF(nullptr, u"A"), 12u);
  EXPECT_EQ(EnvGetRawConnectionInfoF(true, true, Record('U', {"A"}).data(), 1280, nullptr, {}, {}, {}, 0),
            12u);
  EXPECT_EQ(EnvAskConnectInfoF(nullptr, 2, u"A", &entry, nullptr, 0), 12u);
  // Six calls above fail for want of the key, and each accounts for one message. The call below
  // comes after this count, and only its result is checked.
  EXPECT_THAT(Shown(), AllOf(testing::SizeIs(6), testing::Each(HasSubstr("CatalogKey"))));
  EXPECT_EQ(EnvAskConCatInfoF(nullptr, 2, kPath, u"A", &entry, nullptr, 0, true), 12u);
}

TEST_F(CatalogFile, AnswersAResultWhateverByteIsDamaged) {
  for (char kind : {'U', 'D', 'C', 'O'}) {
    ForEachDamage(Catalog(kind, {{"A"}}), [&](const std::string& bytes) {
      std::filesystem::remove(folder_ / kFile);  // emptying it would wait for the disk
      Write(kFile, bytes);
      AnswerNextBoxes({kAnswerYes, kAnswerOk, kAnswerOk});
      // Putting a converted file in place waits for the disk, and has its own tests.
      PlanFailure({.operation = Operation::kRename});
      if (Open(kCatalogRead) == kSuccess) {
        // Neither variable has a starting value, so the call must set both whatever it returns.
        _CatEntryS* entries;
        uint32_t count;
        EXPECT_THAT(EnvReadAllCatInfoF(file_, &entries, &count), AnyOf(0, 10, 76));
        EXPECT_LE(count, 1u);
        if (entries) MemFreeF(entries);
      }
      if (kind != 'O' && Open() == kSuccess) {
        // The calls below open the catalog on their own, and a deletion is refused while file_
        // holds it open for writing.
        Close();
        Member(u"A", u"DATABASE", u"sésame");
        EXPECT_THAT(Create(u"NEW"), AnyOf(0, 10, 77));
        EXPECT_THAT(EnvDeleteCatEntryF(nullptr, u"A"), AnyOf(0, 30, 76));
      }
      Close();
      // At most the damaged record and the new one may follow the first 12 bytes: 12 + 2 * 1280 =
      // 2572.
      EXPECT_LE(Read(kFile).size(), 12u + 2 * 1280);
      ClearFailurePlan();
      Shown();
    });
  }
}

}  // namespace
