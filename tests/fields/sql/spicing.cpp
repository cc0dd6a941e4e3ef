#include "tests/fields/dump.h"
#include "tests/fields/with_tables.h"

namespace {

class Spicing : public WithTables {
 protected:
  ResultCode Parse(const std::string& xml) {
    return group_->ParseSQLSpicingXmlF(u"SHOP", platform::Utf16(xml).c_str(), false, false);
  }
  static std::string Join(const std::string& attributes, const std::string& content = "") {
    return "<Join SourceTableName='A' JoinTableName='B' " + attributes + ">" + content + "</Join>";
  }

  KXGrp* group_ = AddField({})->group;
};

TEST_F(Spicing, ParsingReplacesItAndKeepsWhatCameBeforeAFailure) {
  const std::string inner = Join("Type='Inner' DestField='F'"), inner_dump = "join A>B as  0 into F;",
                    pair = "<JoinCol SourceTableCol='C' JoinTableCol='D '/>", name(30, 'N');
  const struct {
    std::string content;
    ResultCode result;
    std::string dump;
  } cases[] = {
      {"", 0, ""},
      {"<groupby>G  </groupby><SelectCmd>1</SelectCmd><DeleteCmd/><SELECTCMD>é &lt; 2</SELECTCMD>", 0,
       "[0 é < 2][3 ][5 G]"},
      {"<OrderBy>N</OrderBy>" + Join("type='left outer' DestField='F,G' JoinTableAlias='X'", pair + pair), 0,
       "[4 N]join A>B as X 1 on C=D on C=D into F,G;"},
      {Join("Type='CROSS' DestField='F , G,," + name + "XY,'"), 0,
       "join A>B as  4 into F, G,," + name + ",;"},
      {Join("Type='Full Outer' DestField='F' JoinTableAlias='" + name + "XY'"), 0,
       "join A>B as " + name + " 3 into F;"},
      {"<ComputedField DestField='T' ExprAlias='E'>P*Q </ComputedField>" + inner +
           "<ComputedField DestField='U'>1</ComputedField>",
       0, inner_dump + "T := P*Q as E;U := 1 as ;"},
      {inner + "<SelectCmd>1</SelectCmd>", 12, inner_dump},
      {"<OrderBy>N</OrderBy><Other/>", 12, "[4 N]"},
      {"<OrderBy>N<Other/></OrderBy>", 12, "none"},
      {inner + Join("Type='Outer' DestField='F'"), 12, inner_dump},
      {Join("Type='Inner'"), 12, ""},
      {Join("Type='Inner' DestField='F'", "<JoinCol SourceTableCol='C'/>"), 12, inner_dump},
      {Join("Type='Inner' DestField='F'", "<Other/>"), 12, inner_dump},
      {"<ComputedField DestField='T'/>", 12, ""},
      {"<ComputedField>1</ComputedField>", 12, ""},
      {"<Join>", 12, "none"},
  };
  for (const auto& [content, result, dump] : cases) {
    EXPECT_EQ(Parse("<Any>" + content + "</Any>"), result) << content;
    EXPECT_EQ(Dump(group_->GetSqlSpicingInfoPt()), dump) << content;
  }
  ASSERT_EQ(Parse("<Sql/>"), kSuccess);
  EXPECT_EQ(Parse(""), kSuccess);
  EXPECT_FALSE(group_->GetSqlSpicingInfoPt());
}

TEST_F(Spicing, ADocumentCannotNameOutsideTexts) {
  EXPECT_EQ(Parse("<!DOCTYPE S [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><S><OrderBy>&e;</OrderBy></S>"),
            kBadParameter);
  EXPECT_FALSE(group_->GetSqlSpicingInfoPt());
}

TEST_F(Spicing, AnAliasNamesTheTableOfItsFirstJoin) {
  EXPECT_FALSE(group_->FindTblNameFromAliasPsz(u""));
  ASSERT_EQ(
      Parse("<S><Join SourceTableName='A' JoinTableName='C' JoinTableAlias='X' Type='Inner' DestField='F'/>" +
            Join("Type='Inner' DestField='F' JoinTableAlias='X'") + Join("Type='Inner' DestField='F'") +
            "</S>"),
      kSuccess);
  EXPECT_EQ(TextOrEmpty(group_->FindTblNameFromAliasPsz(u"x")), u"C");
  EXPECT_EQ(TextOrEmpty(group_->FindTblNameFromAliasPsz(u"")), u"B");
  EXPECT_FALSE(group_->FindTblNameFromAliasPsz(u"B"));
}

TEST_F(Spicing, ACloneOfAGroupHasItsOwnWithFieldsAndAttributes) {
  _FldS* key = AddField({.name = u"ID", .attributes = kAttrKey, .table = u"t"});
  AddField({.name = u"CITY", .table = u"OTHER"});
  AttrParseListF(&key->attribute_list, u"k=1");
  AttrParseListF(group_->GetAttrListP(), u"a=1");
  group_->SetClassNameV(u"Class");
  ASSERT_EQ(Parse("<S><OrderBy>N</OrderBy>" +
                  Join("Type='Cross' DestField='CITY'", "<JoinCol SourceTableCol='C' JoinTableCol='D'/>") +
                  "<ComputedField DestField='F' ExprAlias='E'>1</ComputedField></S>"),
            kSuccess);
  const std::string spicing = Dump(group_->GetSqlSpicingInfoPt());
  EXPECT_FALSE(group_->Clone(u"g", nullptr, false));

  ASSERT_EQ(Run(u"INSERT INTO SYSTTABLECOL VALUES('SHOP','T','ID','NUMERO',1)"), kSuccess);
  KXGrp *moved = group_->Clone(u"MOVED", u"Archive", false), *same = group_->Clone(u"SAME", u"", true);
  ASSERT_TRUE(moved && same);
  EXPECT_EQ(TextOrEmpty(same->CnvColNameToPhysPsz(u"ID")), u"NUMERO");
  EXPECT_EQ(Dump(*same->FindFldH(u"ID")), Dump(*key));
  FldGrpDelAllFldF(u"G");
  KXGrp::DelGrpF(group_);
  EXPECT_EQ(TextOrEmpty(same->GetPrimTablePsz()), u"t");
  EXPECT_EQ(TextOrEmpty(moved->GetPrimTablePsz()), u"Archive");
  EXPECT_EQ(TextOrEmpty(moved->GetClassNamePsz()), u"Class");
  EXPECT_EQ(Dump(moved->GetAttrListP()), "a=1;");
  EXPECT_EQ(Dump(moved->GetSqlSpicingInfoPt()), spicing);
  std::u16string tables;
  for (const _FldS& field : FieldsOf(moved)) tables += std::u16string(field.name) + u":" + field.table + u" ";
  EXPECT_EQ(tables, u"F:Archive ID:Archive CITY:OTHER ");
}

}  // namespace
