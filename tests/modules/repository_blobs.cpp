/*
 * Checks named blobs that belong to modules and lie in numbered banks. Add puts one into a module,
 * VltBlobModFindH looks within one module, and VltBlobFindH picks the effective one among the
 * modules. The tests follow the blobs through copying and deleting, through the database tables
 * APPBLOB and APPBLOBDATA, and through sections of a module's file. Forget empties the memory
 * before each reading back, so that the result can only come from the stored form.
 */
#include "platform/memory.h"
#include "tests/support/modules.h"
#include "tests/support/stored_items.h"

namespace {

using namespace siblings;

class RepositoryBlobs : public WithStoredItems {
 protected:
  static _VltBlobS* Add(_ModuleS* module, const char16_t* name, std::string_view bytes) {
    _VltBlobS* blob = nullptr;
    EXPECT_EQ(VltBlobModAddBlobF(module, 0, name, u"About it ", 2, NewData(bytes), &blob), kSuccess);
    return blob;
  }
  static std::string BytesOf(_VltBlobS* blob) {
    platform::Handle memory;
    uint32_t size;
    // A nonzero result means that there is no memory to lock, and memory and size are not used
    // then.
    if (!blob || BlobGetMemF(VltBlobGetBlobH(blob), &memory, &size)) return "none";
    const std::string bytes(static_cast<const char*>(platform::GlobalLock(memory)), size);
    platform::GlobalUnlock(memory);
    return bytes;
  }
  Texts InModule(uint32_t bank) {
    Texts all;
    for (_VltBlobS* blob = VltBlobModFindFirstH(first_, bank); blob; blob = VltBlobModFindNextH(blob))
      all.push_back(BytesOf(blob));
    return all;
  }

  // The order of these initializers matters: a blob of a module made later hides one of the same
  // name in an earlier module.
  _ModuleS *first_ = ModuleOf(u"Shop", u"L'été"), *second_ = ModuleOf(u"Shop", u"B"),
           *third_ = ModuleOf(u"Shop", u"C");
};

TEST_F(RepositoryBlobs, TheLaterModuleWinsWhateverTheOrderOfAdding) {
  Add(second_, u"LOGO", "second");
  Add(third_, u"Logo ", "third");
  Add(first_, u"LOGO", "first");
  // The three blobs share one name, since case and trailing blanks do not tell them apart here.
  EXPECT_EQ(VltBlobGetCountU(0), 1u);
  EXPECT_EQ(VltBlobGetCountU(2), 0u);
  // Within a module the case does count, while trailing blanks are still ignored.
  EXPECT_EQ(VltBlobModFindH(first_, 0, u"logo"), nullptr);
  EXPECT_EQ(BytesOf(VltBlobModFindH(first_, 0, u"LOGO  ")), "first");
  // Each deletion uncovers the blob of the next earlier module, and the deleted handle is refused
  // at once.
  for (const char* expected : {"third", "second", "first"}) {
    _VltBlobS* effective = VltBlobFindH(0, u"logo ");
    EXPECT_EQ(BytesOf(effective), expected);
    EXPECT_EQ(VltBlobDelBlobF(effective), kSuccess);
    EXPECT_EQ(VltBlobDelBlobF(effective), kBadHandle);
  }
  EXPECT_EQ(VltBlobFindFirstH(0), nullptr);
}

TEST_F(RepositoryBlobs, ACopyOutlivesItsOriginal) {
  _VltBlobS* original = Add(first_, u"LOGO", "bytes");
  const BlobHandle data = VltBlobGetBlobH(original);
  BlobRetainH(data);  // as a picture control does
  ASSERT_EQ(VltBlobModCloneAllVltBlobF(first_, 0, second_, 1), kSuccess);
  ASSERT_EQ(VltBlobModCloneAllVltBlobF(first_, 0, second_, 2), kSuccess);
  VltBlobDelBlobF(original);
  // The copy shares the data of the original instead of duplicating it, so the handle is the same
  // and must outlive the original's deletion.
  EXPECT_EQ(VltBlobGetBlobH(VltBlobFindH(1, u"LOGO")), data);
  EXPECT_EQ(BlobGetFlagsU(data), kBlobOwnedByRecord);
  VltBlobDelAllV(1);
  EXPECT_EQ(BlobGetFlagsU(data), 0u);
  // With the records gone, the reference taken by BlobRetainH is the last one. Giving it back ends
  // the blob, and a second attempt finds none.
  EXPECT_EQ(BlobFreeF(data), kSuccess);
  EXPECT_EQ(BlobFreeF(data), kBadHandle);
}

TEST_F(RepositoryBlobs, TheWantedLanguageStaysElseTheHighestWithData) {
  // Language 5 has a row but no data, and so has HOLLOW. The pieces of language 2 are inserted in
  // the wrong order, "wo" before "t", and must be joined by their number.
  Change(R"(INSERT INTO APPBLOB SELECT 'SHOP','L''ÉTÉ',column1,'LOGO',NULL FROM (VALUES(3),(1),(2),(5));
            INSERT INTO APPBLOB VALUES('SHOP','L''ÉTÉ',1,'HOLLOW',NULL);
            INSERT INTO APPBLOBDATA SELECT 'SHOP','L''ÉTÉ',column1,'LOGO',column2,CAST(column3 AS BLOB)
              FROM (VALUES(1,1,'one'),(2,2,'wo'),(2,1,'t'),(3,1,'three')))");
  const struct {
    // Language 4 does not exist, so the highest one with data is taken: 3, because 5 is empty.
    // Bank 1 receives two languages in one go, the wanted one first.
    uint32_t language, bank;
    Texts loaded;
  } cases[] = {{2, 0, {"two"}}, {1, 0, {"one"}}, {4, 0, {"three"}}, {2, 1, {"two", "one"}}};
  for (const auto& [language, bank, loaded] : cases) {
    Forget();
    EXPECT_EQ(VltBlobModLoadAllFromVltF(first_, nullptr, nullptr, language, bank), kSuccess);
    EXPECT_EQ(InModule(bank), loaded) << language;
  }
  DropTable("APPBLOBDATA");
  // The error has already been shown to the user, and the code tells the caller not to show it
  // again.
  EXPECT_EQ(VltBlobModLoadAllFromVltF(first_, nullptr, nullptr, 2, 0), kAlreadyShown);
  boxes_.Take();
}

TEST_F(RepositoryBlobs, AHostMakesAndReadsThemBySql) {
  Change("INSERT INTO APPBLOB VALUES('SHOP','L''ÉTÉ',2,'LOGO',NULL)");
  // Zero bytes, 0xFF and a trailing blank would suffer if a piece were treated as text anywhere on
  // the way.
  const std::string pieces[] = {std::string(4096, '\0'), std::string("\xFF\0 ", 3)};
  _FVSqlS *insert, *select;
  ASSERT_EQ(DbOpenF(DbVltConnH(),
                    u"INSERT INTO APPBLOBDATA(APPSYSTNAME,MODNAME,LANGUE,BLOBNAME,BLOBSEQNO,BLOBDATA)"
                    u" VALUES('SHOP','L''ÉTÉ',2,'LOGO',:NUMBER,:PIECE)",
                    0, 0, kReportAlways, &insert),
            kSuccess);
  for (const char16_t* number : {u"1", u"2"}) {
    // Turns the digit into an index: "1" gives 0 and "2" gives 1.
    const std::string& piece = pieces[number[0] - u'1'];
    DbBindF(insert, u":NUMBER", kFldNumber, number, 0);
    DbBindF(insert, u":PIECE", kFldRaw, piece.data(), static_cast<uint32_t>(piece.size()));
    // The statement is opened once and run again with new values bound for each piece.
    ASSERT_EQ(DbExecF(insert), kSuccess);
  }
  DbCloseF(insert);
  ASSERT_EQ(DbConnCommitF(DbVltConnH()), kSuccess);
  ASSERT_EQ(VltBlobModLoadAllFromVltF(first_, nullptr, nullptr, 2, 0), kSuccess);
  EXPECT_EQ(BytesOf(VltBlobFindH(0, u"LOGO")), pieces[0] + pieces[1]);

  ASSERT_EQ(
      DbOpenF(DbVltConnH(), u"SELECT BLOBDATA FROM APPBLOBDATA WHERE BLOBNAME='LOGO' ORDER BY BLOBSEQNO", 0,
              0, kReportAlways, &select),
      kSuccess);
  ASSERT_EQ(DbExecF(select), kSuccess);
  std::string read;
  uint32_t size;
  while (DbFetchF(select) == kSuccess) {
    const void* piece = DbColBytesP(select, 1, &size);
    // The size comes from the fetch, because a piece may contain zeros and has no terminator.
    read.append(static_cast<const char*>(piece), size);
  }
  DbCloseF(select);
  EXPECT_EQ(read, pieces[0] + pieces[1]);
}

TEST_F(RepositoryBlobs, TheSectionComesBackAndSurvivesDamage) {
  const auto write = [&](_BufFileS* file) { return VltBlobModSaveToUVltF(first_, file); };
  const auto read = [&](_BufFileS* file) { return VltBlobModLoadFromUVltF(first_, file); };
  // A module without blobs still writes four zero bytes, so a reader always finds a section.
  EXPECT_EQ(WriteSection(write), std::string(4, '\0'));
  Add(first_, u"EMPTY", "");
  Add(first_, u"É", "bytes");
  const std::string section = WriteSection(write);
  // The blob added last is written first. Its name É takes the single byte C9 followed by a zero.
  // The length of 20 is given because the literal contains zeros.
  EXPECT_EQ(section.substr(0, 20), std::string("\xFF\xFF\xFF\xFF\x2A\1\2\0\0\0\1\0\0\0\xC9\0\x08\0\0\0", 20));
  Forget();
  ASSERT_EQ(ReadSection(section, read), kSuccess);
  EXPECT_EQ(InModule(0), (Texts{"", "bytes"}));
  // The trailing blank that Add gave to the description is gone, and the lower-case é finds É.
  EXPECT_EQ(std::u16string(VltBlobGetDescPsz(VltBlobFindH(0, u"é"))), u"About it");
  ExpectDamageIsSurvived(section, read);
}

TEST_F(RepositoryBlobs, AModulesFileCarriesThemBetweenItsCompressedSections) {
  const std::string picture(50000, 'p');
  Add(second_, u"LOGO", picture);
  // Adds a persistent item for the same module, so that the file holds blobs as well as items.
  // Reading either wrongly would lose the place for what follows.
  PersAddFormPersistenceH(u"B", kPersForms, 0, "key", 3, nullptr, 0, "state", 5);
  ASSERT_EQ(ModSaveToMVltF(second_), kSuccess);
  Forget();
  ASSERT_EQ(ModLoadFromMPathF(second_, nullptr), kSuccess);
  EXPECT_EQ(BytesOf(VltBlobFindH(0, u"LOGO")), picture);
  EXPECT_EQ(AllData(), Texts{"state"});
}

TEST_F(RepositoryBlobs, AnEditorSeesTheName) {
  UseLanguage(2);
  _VltBlobS* blob = Add(first_, u"LOGO", "");
  char16_t name[20], value[20];
  ASSERT_EQ(VltBlobGetPropInfoF(blob, 1, name, 20, value, 20), kSuccess);
  EXPECT_EQ(name + std::u16string(u"=") + value, u"Name=LOGO");
  // The name is the only property up to here; asking for the next number ends an editor's listing.
  EXPECT_EQ(VltBlobGetPropInfoF(blob, 2, name, 20, value, 20), kNotFound);
}

}  // namespace
