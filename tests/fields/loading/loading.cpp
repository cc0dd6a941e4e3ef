// Groups and fields from the sample's repository and from local files.
#include <gmock/gmock.h>

#include <cstring>
#include <ctime>
#include <random>

#include "platform/failure_plan.h"
#include "platform/sanitizers.h"
#include "tests/fields/dump.h"
#include "tests/support/database_witness.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/file.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/mem.h"

namespace {

using siblings::DbOperation;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

constexpr const char16_t *kModules[] = {u"ORDERS", u"Period", u"CUSTOMERS", u"PRODUCTS"},
                         *kCopy = u"D:\\copy";
constexpr uint32_t kEnglish = 2;

// A file's content, made by hand.
struct Bytes : std::string {
  template <class Value>
  Bytes& Raw(const Value& value) {
    append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  Bytes& U8(uint8_t number) { return Raw(number); }
  Bytes& U32(uint32_t number) { return Raw(number); }
  Bytes& Characters(std::u16string_view text) {
    for (char16_t c : text) Raw(c);
    return *this;
  }
  Bytes& Name(std::u16string_view text) { return Raw(static_cast<uint16_t>(text.size())).Characters(text); }
  Bytes& Text(std::u16string_view text) { return U32(text.size()).Characters(text); }
  Bytes& Bound(const std::string& block) {
    U32(block.size()).append(block);
    return *this;
  }
};

class Loading : public WithSmallShop {
 protected:
  Loading() { UseLanguage(kEnglish); }
  ~Loading() override { EXPECT_THAT(boxes_.TakeTexts(), IsEmpty()) << "nobody expected these boxes"; }

  static void Change(const char* script) { ASSERT_EQ(siblings::DbRunScript(kRepository, script), u""); }
  static ResultCode FromRepository(const char16_t* module = u"ORDERS") {
    const ResultCode result = KXGrp::ReadGrpFromVltF(ModuleNamed(module), kEnglish);
    return result ? result : FldReadAllFldOfModFromDbF(ModuleNamed(module), kEnglish);
  }
  // Adds to the definitions what the sample does not use.
  static void Enrich() {
    Change(R"(UPDATE SYSTQUEST SET ATTRSVAL='Unit=km;Kind=place',ANSDEFAULT='Lyon',PROPNAME='Town',DISPFLG=4,
                QUNAMECASE='City',CTLTYPE=7 WHERE QUNAME='CITY';
              UPDATE SYSTQUESTTXT SET QUHELP='Where it is',COLDESC2='(town)' WHERE QUNAME='CITY';
              UPDATE MODGRP SET CLASSNAME='Bill',DMLCMD='<S><SelectCmd>S</SelectCmd><GroupBy/><Join SourceTableName="A"
                JoinTableName="B" JoinTableAlias="X" Type="Cross" DestField="PAID,ISSUED"/>
                <ComputedField DestField="AMOUNT" ExprAlias="E">1+2</ComputedField></S>' WHERE GRPNAME='INVOICE')");
  }
  static void Forget() {
    FldDelAllFldF();
    KXGrp::InitTaskV();
  }
  static std::string NamesOfAll() {
    std::string names;
    for (_FldS* field = nullptr; (field = FldGetNextH(field));) names += platform::Utf8(field->name) + " ";
    return names;
  }
  static _FldS& Field(const char16_t* group, const char16_t* name) {
    _FldS* field = KXGrp::FindGrpPo(group)->FindFldH(name);
    if (!field) throw std::runtime_error("no field " + platform::Utf8(name));
    return *field;
  }

  template <class Write>
  std::string Written(Write write, uint8_t mode = 0) {
    _BufFileS* file = FileOpenFileExH(kCopy, kFileCreate | mode, nullptr);
    write(file);
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
    std::ifstream stream(folder_ / "copy", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  template <class Read>
  ResultCode Reading(const std::string& bytes, Read read, uint8_t mode = 0) {
    std::ofstream(folder_ / "copy", std::ios::binary) << bytes;
    _BufFileS* file = FileOpenFileExH(kCopy, mode, nullptr);
    const ResultCode result = read(file);
    FileCloseFileF(file);
    return result;
  }
  std::string CopyOfAll(uint8_t mode) {
    return Written(
        [](_BufFileS* file) {
          for (const char16_t* module : kModules) {
            EXPECT_EQ(KXGrp::SaveGrpToUVltF(ModuleNamed(module), file), kSuccess);
            EXPECT_EQ(FldWriteAllFldToFileF(ModuleNamed(module), file), kSuccess);
          }
        },
        mode);
  }
  ResultCode LoadAll(const std::string& bytes, uint8_t mode) {
    return Reading(
        bytes,
        [&](_BufFileS* file) {
          ResultCode result = kSuccess;
          for (const char16_t* module : kModules) {
            if (!result) result = KXGrp::LoadGrpFromUVltF(ModuleNamed(module), file);
            if (!result) result = FldReadAllFldFromFileF(ModuleNamed(module), file, choices_.data());
          }
          return result;
        },
        mode);
  }
  ResultCode LoadGroups(const std::string& bytes) {
    return Reading(bytes, [](_BufFileS* file) { return KXGrp::LoadGrpFromUVltF(ModuleNamed(), file); });
  }
  ResultCode LoadFields(const std::string& bytes) {
    return Reading(
        bytes, [&](_BufFileS* file) { return FldReadAllFldFromFileF(ModuleNamed(), file, choices_.data()); });
  }
  // Returns the record of a numeric field, with the marker that stands before it. All nine texts of the field
  // are the same, and it has the attribute a=1.
  static Bytes Record(const char16_t* group, const std::u16string& text = {}, const std::string& minimum = {},
                      uint32_t size = 4) {
    FieldHead head = {};
    head.tag = 266, head.origin = Origin::kRepository, head.name[0] = u'F', head.column[0] = u'C';
    head.type = kFldNumber, head.size = head.display_size = size;
    Bytes bytes;
    bytes.U32(0xFFFFFFFF).Name(group).Raw(head).Bound(minimum).Bound({});
    for (int i = 0; i < 9; ++i) bytes.Text(text);
    return bytes.U32(1).Name(u"a").Name(u"1");
  }

  ShownBoxes boxes_;
  std::vector<char16_t> choices_ = std::vector<char16_t>(kChoiceBufferSize);
  const std::string end_ = Bytes().U32(0),
                    bound_ = {"\x37\x01\0\0\4\0\0\0\0\0\0\0\x00\x04\x20\0\0\0", 18};  // 42
};

// ---- From the repository

TEST_F(Loading, AModulesRowWinsOverTheDictionary) {
  Enrich();
  Change(
      R"(UPDATE APPQUEST SET ATTRSVAL='kind=own',ANSDEFAULT=' ',PROPNAME='Own ',DISPFLG=0,QUATTR=5,ANSATTR=0,
              INPMASK='a*',OUTMASK='#',CDNCMD='(1)',SQLNAME='J',LISTSQLNAME='L',QUSTATE=2147483712
            WHERE GRPNAME='ORDER' AND QUNAME='CITY';
            UPDATE APPQUESTTXT SET QUHELP='Mine' WHERE GRPNAME='ORDER' AND QUNAME='CITY')");
  ASSERT_EQ(FromRepository(u"ORDERS") | FromRepository(u"CUSTOMERS"), kSuccess);
  EXPECT_EQ(Dump(Field(u"ORDER", u"CITY")),
            "City|CUSTOMERS|CITY|J|Own|L|40 9 2147483712 2 4 18 4 5 0 0 30 30 0 0 7 30 30 "
            "|City|(town)|(1)|Delivered to|#|a*|| |Mine|none..none kind=own;Unit=km;");
  EXPECT_EQ(Dump(Field(u"CUSTOMER", u"CITY")),
            "City|CUSTOMERS|CITY||Town||50 9 0 2 5 18 5 1 256 0 30 30 0 4 7 30 30 "
            "|City|(town)||City||||Lyon|Where it is|none..none Unit=km;Kind=place;");
  EXPECT_THAT(Dump(Field(u"CUSTOMER", u"DISCOUNT")), HasSubstr("|##.##%|||||0..50"));
  EXPECT_EQ(Field(u"ORDER", u"STATUS").Text(kChoicesText), u"NEW,PACKING,SENT");
  EXPECT_FALSE(KXGrp::FindGrpPo(u"ORDER")->FindFldH(u"FAX")) << "the dictionary lacks it";
  EXPECT_THAT(
      DumpAllGroups(),
      testing::AllOf(
          HasSubstr("Order|Order|ORDERS|Colour=green;none"),
          HasSubstr("INVOICE|Bill|INVOICES|[0 S][5 ]join A>B as X 4 into PAID,ISSUED;AMOUNT := 1+2 as E;"),
          HasSubstr("join CUSTOMERS>COUNTRIES as  1 on COUNTRY=COUNTRY into COUNTRY_NAME;")));

  std::vector<uint32_t> types;
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(u"StandingOrder"))) types.push_back(field.type);
  EXPECT_THAT(types, ElementsAre(1, 13, 6, 5, 8, 11, 14, 17, 19, 16, 20));
}

TEST_F(Loading, ALongChoiceListIsWholeAndAnyOtherLongTextIsTold) {
  Change(
      "UPDATE SYSTQUESTTXT SET ANSCHOICE=printf('%.*c',9999,'A') WHERE QUNAME='STATUS';"
      "UPDATE SYSTQUEST SET ANSDEFAULT=printf('%.*c',240,'B') WHERE QUNAME='STATUS';"
      "UPDATE APPQUEST SET ANSDEFAULT=printf('%.*c',241,'C') WHERE GRPNAME='ORDER' AND QUNAME='CITY'");
  ASSERT_EQ(FromRepository(u"ORDERS"), kSuccess);
  EXPECT_EQ(Field(u"ORDER", u"STATUS").Text(kChoicesText), std::u16string(9999, u'A'));
  EXPECT_EQ(Field(u"ORDER", u"STATUS").Text(kDefaultText), std::u16string(240, u'B'));
  EXPECT_EQ(Field(u"ORDER", u"CITY").Text(kDefaultText), std::u16string(240, u'C'));
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("field CITY has more than 240")));
}

TEST_F(Loading, RowsGoByTheGivenLanguageAndTheDictionaryByTheCurrentOne) {
  ASSERT_EQ(FldReadAllFldOfModFromDbF(ModuleNamed(), 3), kSuccess);
  EXPECT_EQ(KXGrp::GetNbOfGrpU(), 0u);

  KXGrp* foreign = KXGrp::AddGrpPo(ModuleNamed(u"OTHER"), u"INVOICE");
  ASSERT_EQ(FldReadAllFldOfModFromDbF(ModuleNamed(), 1), kSuccess);
  EXPECT_EQ(Field(u"ORDER", u"CITY").Text(kPromptText), u"Livré à");
  EXPECT_EQ(Field(u"ORDER", u"DAYS").Text(kPromptText), u"Days");
  EXPECT_EQ(foreign->GetNbOfFldU(), 0u);

  const auto read = [&](const char16_t* system, const char16_t* name) {
    return FldReadFldFromVltF(ModuleNamed(u"OTHER"), system, 1, foreign, name, 7, u"T", 0, nullptr, nullptr,
                              nullptr, nullptr, nullptr, nullptr, 3, kNotGiven, 9, kNotGiven, 11, 12, 13, 14);
  };
  EXPECT_EQ(read(u"NONE", u"ZIP"), kNotFound);
  EXPECT_EQ(read(nullptr, u"zip "), kSuccess);
  EXPECT_EQ(
      Dump(Field(u"INVOICE", u"ZIP")),
      "ZIP|T|ZIP||||7 10 0 11 12 13 14 1 9 0 8 3 0 0 0 8 8 |Code postal|||Code postal||||||none..none ");
}

TEST_F(Loading, ABoundThatNoValueCouldPassIsNone) {
  const struct {
    const char *settings, *bounds;
  } cases[] = {
      {"ANSMAXCHR=5,ANSNUMDEC=2,ANSMINVALUE=-999.99,ANSMAXVALUE=1000", "-999.99..none"},
      {"ANSMAXCHR=5,ANSNUMDEC=2,ANSMINVALUE=-1000,ANSMAXVALUE=999.999", "none..none"},
      {"ANSMAXCHR=2,ANSNUMDEC=2,ANSMINVALUE=-0.25,ANSMAXVALUE=0.5", "-.25...5"},
      {"ANSMAXCHR=2,ANSNUMDEC=2,ANSMINVALUE=0,ANSMAXVALUE=1", "0..none"},
      {"ANSMAXCHR=18,ANSNUMDEC=0,ANSMINVALUE=NULL,ANSMAXVALUE=999999999999999", "none..999999999999999"},
  };
  for (const auto& [settings, bounds] : cases) {
    Change(("UPDATE SYSTQUEST SET " + std::string(settings) + " WHERE QUNAME='AMOUNT'").c_str());
    ASSERT_EQ(FromRepository(), kSuccess);
    const _FldS& field = Field(u"INVOICE", u"AMOUNT");
    EXPECT_EQ(Dump(field.minimum) + ".." + Dump(field.maximum), bounds) << settings;
    Forget();
  }
}

TEST_F(Loading, BadRowsAreShown) {
  Change("UPDATE MODGRP SET DMLCMD='<S>',ATTRSVAL='a=1;b' WHERE GRPNAME='PERIOD'");
  EXPECT_EQ(FromRepository(u"PERIOD"), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), SizeIs(2));
  EXPECT_EQ(KXGrp::FindGrpPo(u"PERIOD")->GetNbOfFldU(), 2u);

  Change("UPDATE SYSTQUEST SET ANSMAXCHR=-2 WHERE QUNAME='STOCK'");
  EXPECT_EQ(FromRepository(u"PRODUCTS"), kOutOfMemory);
  EXPECT_THAT(boxes_.TakeTexts(), testing::Contains(HasSubstr("Val=1   Field='STOCK'")));
  EXPECT_EQ(FieldTask()->origin, Origin::kProgram);
}

TEST_F(Loading, AGroupNameThatIsTakenEndsBothLoads) {
  for (const char16_t* owner : {u"OTHER", u"ORDERS"}) {
    KXGrp::AddGrpPo(ModuleNamed(owner), u"delivery");
    EXPECT_EQ(FromRepository(), kAlreadyShown);
    EXPECT_EQ(LoadGroups(Bytes().U8(1).Name(u"DELIVERY").Name(u"").Name(u"")), kAlreadyShown);
    const auto message = HasSubstr("DELIVERY is defined in module SHOP." + platform::Utf8(owner) +
                                   " and in module SHOP.ORDERS.");
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(message, message));
    EXPECT_EQ(KXGrp::GetNbOfGrpU(), 1u);
    Forget();
  }
}

TEST_F(Loading, EveryFailureOfTheDatabaseIsShownAndEndsTheLoad) {
  for (DbOperation operation :
       {DbOperation::kOpen, DbOperation::kBind, DbOperation::kExecute, DbOperation::kFetch}) {
    uint32_t pass = 0;
    for (;; ++pass, Forget()) {
      siblings::DbTest().failures = {{operation, pass, {23, 1, u"planned"}}};
      const ResultCode result = FromRepository(u"PERIOD");
      if (!siblings::DbTest().failures.empty()) break;
      EXPECT_EQ(result, operation == DbOperation::kOpen && pass > 0 ? 254 : 23) << pass;
      EXPECT_GT(boxes_.Take().size() + std::exchange(siblings::DbTest().shown, {}).size(), 0u);
      EXPECT_EQ(FieldTask()->origin, Origin::kProgram);
      EXPECT_EQ(siblings::DbCountLive().cursors, 0u);
    }
    EXPECT_GE(pass, 3u) << "all three queries";
    Forget();
  }
}

// ---- Local files

TEST_F(Loading, ACopyGivesTheSameWithoutAnyDatabase) {
  Enrich();
  Change("UPDATE APPQUEST SET QUINDEX=NULL WHERE GRPNAME='INVOICE'");  // these share their place
  for (const char16_t* module : kModules) ASSERT_EQ(FromRepository(module), kSuccess);
  const std::string dump = DumpAllGroups(), order = NamesOfAll();
  AddField({.group = u"ORDER", .name = u"OF_THE_PROGRAM"});
  const std::string plain = CopyOfAll(0), compressed = CopyOfAll(kFileCompressed);
  while (_DbConnectS* connection = DbConnNextH(nullptr)) DbConnCloseF(connection);

  for (const auto& [bytes, mode] :
       {std::pair<std::string, uint8_t>{plain, 0}, {compressed, kFileCompressed}}) {
    Forget();
    ASSERT_EQ(LoadAll(bytes, mode), kSuccess);
    EXPECT_EQ(DumpAllGroups(), dump);
    EXPECT_EQ(NamesOfAll(), order);
  }
  EXPECT_EQ(FieldTask()->origin, Origin::kProgram);
  EXPECT_TRUE(CopyOfAll(0) == plain) << "of a copy another one can be made";
}

TEST_F(Loading, TheFormsInAFileAreFixed) {
  Bytes groups;
  groups.U8(1).Name(u"G").Name(u"Class").Name(u"T").U32(1).Name(u"a").Name(u"1");
  groups.U8(1).U32(0).U32(2).U32(0).U32(0).U32(3).U32(0).Characters({u"I\0OB\0", 5});
  groups.U32(1).Name(u"A").Name(u"B").Name(u"X").U32(2).U32(1).Name(u"C").Name(u"D").U32(1).Name(u"F");
  groups.U32(1).Name(u"F").Name(u"E").Name(u"1+2").U8(0);
  ASSERT_EQ(LoadGroups(groups), kSuccess);
  EXPECT_EQ(DumpAllGroups(), "G|Class|T|a=1;[1 I][4 OB]join A>B as X 2 on C=D into F;F := 1+2 as E;\n");
  EXPECT_EQ(Written([](_BufFileS* file) { KXGrp::SaveGrpToUVltF(ModuleNamed(), file); }), groups);

  Bytes record{Record(u"ELSEWHERE", {}, bound_).substr(4, 2 + 18 + 744 + 22 + 4)};
  for (const char16_t* text :
       {u"choices", u"prompt", u"one", u"two", u"in", u"##", u"check", u"default", u"help"})
    record.Text(text);
  record.U32(0);
  ASSERT_EQ(Reading(record,
                    [&](_BufFileS* file) {
                      return FldReadFldFromFileF(ModuleNamed(), file, KXGrp::FindGrpPo(u"G"), false,
                                                 choices_.data());
                    }),
            kSuccess);
  _FldS& field = Field(u"G", u"F");
  EXPECT_THAT(Dump(field), HasSubstr("|one|two|check|prompt|##|in|choices|default|help|42..none"));
  EXPECT_EQ(Written([&](_BufFileS* file) { FldWriteFldToFileF(file, &field); }),
            Bytes().Name(u"G") + record.substr(20));

  ReplaceText(field, kPromptText, std::u16string(100, u'p'));
  EXPECT_EQ(Written([&](_BufFileS* file) { FldWriteFldToFileF(file, &field); }).size(),
            record.size() - 16 + 2 * (80 - 6));
}

// The section is spelled out here without FieldHead, whose members could change places unnoticed.
TEST_F(Loading, EachByteOfAFieldSectionHasItsPlace) {
  const auto padded = [](std::u16string text, size_t units) { return text.resize(units), text; };
  Bytes section;
  section.U32(0xFFFFFFFF)
      .Name(u"Grp")
      .U8(0x0A)
      .U8(0x01)
      .U8('L')
      .U8(0)
      .Characters(padded(u"Price", 32))
      .U32(70);
  section.Characters(padded(u"TBL", 31) + padded(u"COL", 31) + padded(u"JOIN", 81) + padded(u"Prop", 81));
  for (uint32_t number : {2, 0x40, 11, 12, 13, 14, 15, 16, 3, 5, 9, 2}) section.U32(number);
  section.Characters(padded(u"LIST", 82)).U32(4).U32(7).U32(0);
  ASSERT_EQ(section.size(), 4u + 8 + 744);
  section.Bound({"\x37\x01\0\0\5\0\0\0\2\0\0\0\x80\x01\x50\0\0\0", 18});
  section.Bound({"\x37\x01\0\0\5\0\0\0\2\0\0\0\x01\x23\x45\0\0\0", 18});
  for (const char16_t* text : {u"A,B", u"é", u"one", u"two", u"in", u"###.##", u"check", u"default", u"help"})
    section.Text(text);
  section.U32(1).Name(u"a").Name(u"1").U32(0);

  _FldS* field;
  {
    const OriginScope origin(Origin::kRepository);
    ASSERT_EQ(FldAllocFldF(ModuleNamed(), KXGrp::AddGrpPo(ModuleNamed(), u"Grp"), u"Price  ", 70, u"TBL",
                           u"COL", u"A LONGER ONE", kFldDecimal, 0x40, 11, 12, 13, 14, 15, 16, 3, 5, 9,
                           BcdCreateBcdH(u"-1.5", 5, 2), BcdCreateBcdH(u"123.45", 5, 2), 2, 4, u"A,B",
                           u"LIST", u"in", u"###.##", u"check", u"é", u"one", u"two", 7, u"default", u"Prop",
                           u"help", &field),
              kSuccess);
  }
  FldChgJoinAtomNameF(field, u"JOIN");
  AttrParseListF(&field->attribute_list, u"a=1");
  EXPECT_EQ(Written([](_BufFileS* file) { FldWriteAllFldToFileF(ModuleNamed(), file); }), section);

  const std::string dump = DumpAllGroups();
  Forget();
  ASSERT_EQ(LoadFields(section), kSuccess);
  EXPECT_EQ(DumpAllGroups(), dump);
}

TEST_F(Loading, WhatIsTooLongIsCutAndTheRestStaysInStep) {
  const std::u16string name(40, u'N');
  ASSERT_EQ(LoadFields(Record(name.c_str(), std::u16string(40000, u'9')) + Record(u"G") + end_), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Size=40   Max=30")));
  std::vector<size_t> lengths;
  for (uint8_t which = 0; which < kChoiceSqlText; ++which)
    lengths.push_back(Field(name.c_str(), u"F").Text(FieldText(which)).size());
  EXPECT_THAT(lengths, ElementsAre(80, 80, 240, 80, 80, 240, 32767, 240, 8191));
  EXPECT_EQ(Dump(&Field(u"G", u"F").attribute_list), "a=1;");

  Forget();
  Bytes groups;
  groups.U8(1).Name(u"G").Name(u"").Name(name).U32(1).Name(name + name + name).Name(u"1");
  groups.U8(1).U32(2).U32(2).U32(0).U32(0).U32(0).U32(0).Characters(u"SSII");
  groups.U32(0).U32(1).Name(name).Name(u"E").Name(u"1").U8(0);
  ASSERT_EQ(LoadGroups(groups), kSuccess);
  const std::string cut(30, 'N');
  EXPECT_EQ(DumpAllGroups(),
            "G|G|" + cut + "|" + std::string(80, 'N') + "=1;[0 S][1 I]" + cut + " := 1 as E;\n");
  EXPECT_THAT(boxes_.TakeTexts(), SizeIs(3));
}

TEST_F(Loading, AFieldLoadsWithoutABoundThatCannotBeUsed) {
  const auto load = [&](const std::string& bound, bool without_memory = false) {
    Forget();
    KXGrp::AddGrpPo(ModuleNamed(), u"G");
    EXPECT_EQ(Reading(Record(u"G", u"9", bound) + end_,
                      [&](_BufFileS* file) {
                        if (without_memory)
                          platform::PlanFailure({.operation = platform::Operation::kHeap, .fail = 1});
                        return FldReadAllFldFromFileF(ModuleNamed(), file, choices_.data());
                      }),
              kSuccess);
    EXPECT_THAT(Dump(Field(u"G", u"F")), testing::EndsWith("|9|none..none a=1;"));
    EXPECT_THAT(boxes_.TakeTexts(), SizeIs(1));
  };
  // Each of these damages one part of a decimal: its tag, precision, scale or digit.
  for (const auto& [offset, byte] : {std::pair{0, 0x38}, {4, 40}, {4, 0}, {8, 5}, {13, 0x0A}})
    load(std::string(bound_).replace(offset, 1, 1, static_cast<char>(byte)));
  load(bound_.substr(0, 3));
  load(bound_, true);
}

TEST_F(Loading, CountsAndSizesAreNotBelieved) {
  const Bytes group = Bytes().U8(1).Name(u"G").Name(u"").Name(u"");
  const std::string no_statements = Bytes(group).U32(0).U8(1) + std::string(24, 0), rest(64, 0);
  const std::pair<std::string, ResultCode> cases[] = {
      {Bytes(group).U32(0xFFFFFFFF), kNotFound},
      {Bytes(group).U32(0).U8(1).U32(0x80000000).U32(0x80000001), kNotFound},
      {no_statements + Bytes().U32(0xFFFFFFFF), kNotFound},
      {no_statements + Bytes().U32(0).U32(0xFFFFFFFF), kNotFound},
      {no_statements + Bytes().U32(1).Name(u"A").Name(u"B").Name(u"").U32(5), kBadParameter},
  };
  for (const auto& [bytes, result] : cases) {
    EXPECT_EQ(LoadGroups(bytes + rest), result);
    EXPECT_THAT(boxes_.TakeTexts(), SizeIs(1));
    EXPECT_EQ(DumpAllGroups().find("join"), std::string::npos);
    Forget();
  }
  for (uint32_t size : {0xFFFFFFFFu, 0x80000004u, 0x20000004u})
    EXPECT_EQ(LoadFields(Record(u"G", {}, {}, size) + end_), kOutOfMemory);
}

TEST_F(Loading, AFailedWriteIsTheAnswer) {
  ASSERT_EQ(FromRepository(), kSuccess);
  for (auto write : {FldWriteAllFldToFileF, KXGrp::SaveGrpToUVltF}) {
    // The buffer runs full at all kinds of places in the records.
    for (uint32_t room = 0; room < 240; room += 3) {
      _BufFileS* file = FileOpenFileExH(kCopy, kFileCreate, nullptr);
      FileWriteNByteF(file, choices_.data(), 16384 - room);
      platform::PlanFailure({.operation = platform::Operation::kWrite, .fail = 1});
      EXPECT_EQ(write(ModuleNamed(), file), kDestinationFull) << room;
      EXPECT_LE(boxes_.Take().size(), 1u);
      FileCloseFileF(file);
    }
  }
}

TEST_F(Loading, ALackOfMemoryIsNeverSilentAndLosesNone) {
  Enrich();
  ASSERT_EQ(FromRepository(), kSuccess);
  const std::string groups = Written([](_BufFileS* file) { KXGrp::SaveGrpToUVltF(ModuleNamed(), file); });
  Forget();
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  ASSERT_EQ(LoadGroups(groups), kSuccess);
  const std::string dump = DumpAllGroups();
  uint32_t pass = 0;
  for (ResultCode result = kOutOfMemory; result == kOutOfMemory; ++pass) {
    Forget();
    EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
    result = Reading(groups, [&](_BufFileS* file) {
      platform::PlanFailure({.operation = platform::Operation::kHeap, .pass = pass, .fail = 1});
      return KXGrp::LoadGrpFromUVltF(ModuleNamed(), file);
    });
    platform::ClearFailurePlan();
    boxes_.Take();
  }
  EXPECT_GT(pass, 6u);
  EXPECT_EQ(DumpAllGroups(), dump);
}

// For a long run, repeat it with other values of --gtest_random_seed.
TEST_F(Loading, DamagedCopiesLoadOrFailWithinASecond) {
#ifdef ZQ_THREAD_SANITIZER
  constexpr std::clock_t kSecond = 5 * CLOCKS_PER_SEC;  // it shadows every page of a huge field several times
#else
  constexpr std::clock_t kSecond = CLOCKS_PER_SEC;
#endif
  Enrich();
  for (const char16_t* module : kModules) ASSERT_EQ(FromRepository(module), kSuccess);
  const std::string plain = CopyOfAll(0), compressed = CopyOfAll(kFileCompressed);
  Forget();
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  std::vector<size_t> telling;  // most of the file is padding
  for (size_t at = 0; at + 4 < plain.size(); ++at) {
    if (plain[at] || plain[at + 1] || plain[at + 2] || plain[at + 3]) telling.push_back(at);
  }

  std::mt19937 random(testing::GTEST_FLAG(random_seed));
  for (int variant = 0; variant < 500; ++variant) {
    const uint8_t mode = variant % 5 == 4 ? kFileCompressed : 0;
    std::string bytes = mode ? compressed : plain;
    const auto somewhere = [&] {
      if (mode || random() % 4 == 0) return random() % (bytes.size() - 4);
      return telling[random() % (random() % 4 ? telling.size() : 400)];  // the groups stand first
    };
    const bool is_cut = variant % 3 == 0;
    if (is_cut) bytes.resize(somewhere());
    for (uint32_t left = is_cut ? 0 : 1 + random() % 6; left > 0; --left) {
      const uint32_t counts[] = {0xFFFFFFFF, 0x7FFFFFFF, 0x80000000, 0x00FFFFFF, 0xFFFF, 8192, 241, 31};
      if (variant % 3 == 1) bytes[somewhere()] ^= static_cast<char>(1 << random() % 8);
      if (variant % 3 == 2)
        std::memcpy(&bytes[somewhere()], &counts[random() % std::size(counts)], 2 << random() % 2);
    }

    const std::clock_t start = std::clock();
    const ResultCode result = LoadAll(bytes, mode);
    EXPECT_LT(std::clock() - start, kSecond) << variant;
    EXPECT_TRUE(!is_cut || result == kNotFound) << variant << " answers " << result;
    EXPECT_EQ(FieldTask()->origin, Origin::kProgram);
    DumpAllGroups();  // reads all that was made
    Forget();
    ASSERT_EQ(MemGetHeapInfoP()->blocks, blocks) << variant;
    boxes_.Take();
  }
}

}  // namespace
