// Fields by their places.
#include "tests/siblings/forms/with_forms.h"
#include "zqkrnl/fldclassic.h"

namespace {

// The fields stand in these places:
//   A   B   C
//     D     E
//   F
class FieldNavigation : public WithForms {
 protected:
  FieldNavigation() {
    const std::pair<uint32_t, uint32_t> places[] = {{11, 1}, {31, 1}, {51, 1}, {21, 3}, {51, 3}, {11, 5}};
    for (const auto& [column, line] : places) {
      const std::u16string name(1, static_cast<char16_t>(u'A' + fields_.size()));
      fields_.push_back(PlacedField({.group = u"N", .name = name.c_str(), .size = 5}, column, line));
    }
  }
  std::string From(ResultCode (*find)(_FldS*, _FldS**)) {
    std::string names;
    for (_FldS* field : fields_) {
      EXPECT_EQ(find(field, &field), kSuccess);
      names += platform::Utf8(field->name);
    }
    return names;
  }
  std::vector<_FldS*> fields_;
};

TEST_F(FieldNavigation, NeighboursInEveryDirection) {
  EXPECT_EQ(From(FldGrpFindRightFldF), "BCEEFA");
  EXPECT_EQ(From(FldGrpFindLeftFldF), "EABBDA");
  EXPECT_EQ(From(FldGrpFindBelowFldF), "DDEFFA");
  EXPECT_EQ(From(FldGrpFindAboveFldF), "FFFACD");
  FldSetSelStateF(fields_[3], false);
  FldSetValPosInVsF(fields_[5], 11, 258);
  EXPECT_EQ(From(FldGrpFindBelowFldF), "EEEAAA");
  EXPECT_EQ(From(FldGrpFindNextFldF), "BCDEFA");
  EXPECT_EQ(From(FldGrpGetPrevFldH), "FABCDE");
  EXPECT_EQ(FldGrpFindLeftFldF(nullptr, nullptr), kBadHandle);
}

TEST_F(FieldNavigation, FieldsUnderCellsAndTheRoomForAll) {
  Form* form = RecordForm(u"N");
  uint32_t offset = 0, columns = 0, lines = 0;
  EXPECT_EQ(FldGrpFindFldByValVsPosH(form, 24, 2, &offset), fields_[3]);
  EXPECT_EQ(offset, 4u);
  EXPECT_EQ(FldGrpFindFldByValVsPosH(form, 25, 2, &offset), nullptr);
  EXPECT_EQ(FldGrpFindFldByValVsPosFEVersionH(form, 25, 2, &offset), fields_[3]);
  EXPECT_EQ(FldGrpFindFldByPromptVsPosH(form, 10, kAnyLine), fields_[3]);
  EXPECT_EQ(FldGrpFindFldByPromptVsPosH(form, 11, 2), nullptr);
  EXPECT_EQ(FldGrpComputeVsSizeF(u"N", &columns, &lines), kLaidOutByPositions);
  EXPECT_EQ(std::pair(columns, lines), std::pair(55u, 5u));
  EXPECT_EQ(FldGrpComputeVsSizeF(u"CUST", &columns, &lines), kOneFieldPerLine);
  EXPECT_EQ(std::pair(columns, lines), std::pair(49u, 3u));
  EXPECT_EQ(FldGrpComputeVsSizeF(u"NONE", &columns, &lines), kNotFound);
}

}  // namespace
