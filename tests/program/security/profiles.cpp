#include "tests/program/security/with_rights.h"
#include "zqkrnl/attr.h"

namespace {

class Profiles : public WithRights {
 protected:
  static std::string Value(_ProfileS* profile, const std::string& entry, const char16_t* context = nullptr) {
    const _DatePacketS day = {2024, 3, 5, 0, 0, 0}, time = {1980, 1, 1, 12, 0, 0};
    const char16_t* value = nullptr;
    EXPECT_EQ(ProtGetContextAssignValF(profile, u"T", platform::Utf16(entry).c_str(), context, u"C1", u"DESK",
                                       &day, &day, &time, &time, 2, 2, 1, 21, &value),
              kSuccess);
    return value ? platform::Utf8(value) : "";
  }
};

TEST_F(Profiles, FollowGroupsOfUsersAndProgramsAndRoles) {
  Change(
      "INSERT INTO PROTUSRGRPMBR VALUES('CIRCLE',2,'STAFF'),('STAFF',2,'CIRCLE'),('GONE',1,'ANNA');"
      "INSERT INTO PROTUSRGRP VALUES('CIRCLE')");
  for (const char* source : {"repository", "file"}) {
    SCOPED_TRACE(source);
    _SecurityS* block = Load();
    _ProfileS *anna = Profile(block, u"ANNA"), *ben = Profile(block, u"BEN");
    EXPECT_TRUE(May(anna, u"$INS_CARD") && May(ben, u"$LOGIN") && May(ben, u"$DEL_CARD"));
    EXPECT_FALSE(May(anna, u"$DEL_CARD"));
    EXPECT_FALSE(May(Profile(block, u"ANNA", u"PRODUCTS"), u"$INS_CARD"));
    EXPECT_TRUE(May(Profile(block, u"ANNA", u"UNKNOWN"), u"$EXEC_PROG"));
    EXPECT_TRUE(ProtIsRoleAssignedB(ben, u"SHOP", u"MANAGER"));
    EXPECT_FALSE(ProtIsRoleAssignedB(anna, u"SHOP", u"MANAGER"));
    EXPECT_EQ(platform::Utf8(AttrGetValPsz(AttrFindAttrH(ProtGetAttrListP(anna), u"Desk"))), "2");
    EXPECT_EQ(Profile(block, u"anna"), nullptr);
    EXPECT_EQ(ProtFindProfileH(block, u"anna ", u"shop", u"orders"), anna);
    _ProfileS* super = Profile(block, u"$SUPERUSER");
    EXPECT_TRUE(May(super, u"$ACCESS_IDS"));
    EXPECT_FALSE(ProtIsRoleAssignedB(super, u"SHOP", u"CLERK"));
  }
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
}

TEST_F(Profiles, CombineValuesByTheRuleOfTheirEntry) {
  const struct {
    int type, rule;
    std::vector<const char*> values;
    const char* result;
  } cases[] = {{1, 1, {"F", "T"}, "T"},
               {1, 2, {"F", "T"}, "F"},
               {1, 3, {"F", "T"}, "D"},
               {1, 3, {"T", "T"}, "T"},
               {2, 1, {"10", "7"}, "7"},
               {2, 2, {"10", "7"}, "10"},
               {3, 1, {"A,B,C", "B,C,D"}, "B,C"},
               {3, 1, {"A", "B", "C"}, ""},
               {3, 1, {"A+,B", "A-,B"}, "B"},
               {3, 2, {"A,B,C", "B,C,D"}, "A,B,C,D"},
               {3, 3, {"A", "A"}, "D"},
               {4,
                1,
                {"2024/01/02  09:00:00", "2024/01/02  08:00:00", "2024/01/03  01:00:00"},
                "2024/01/02  08:00:00"}};
  // Returns the name of a case's entry. Values with equal conditions are combined when the profile is loaded,
  // others when it is asked.
  auto name = [&](const auto& c, bool equal) { return std::to_string(&c - cases) + (equal ? "E" : "U"); };
  for (const auto& c : cases) {
    for (bool equal : {true, false}) {
      Define(name(c, equal), c.type, c.rule, "D");
      int weekday = 2;
      for (const char* value : c.values)
        Assign(name(c, equal), value, "WEEKDAYEND=" + std::to_string(equal ? weekday : weekday++));
    }
  }
  // Rights do not depend on how the program searches.
  PrgSetDefLangOrderF(2);
  PrgSetDefFindMethodF(2);
  _ProfileS* anna = Profile(Load(), u"ANNA");
  for (const auto& c : cases) {
    for (bool equal : {true, false}) EXPECT_EQ(Value(anna, name(c, equal)), c.result) << name(c, equal);
  }
}

TEST_F(Profiles, GrantOnlyWhereAllConditionsHold) {
  const struct {
    const char* change;
    bool holds;
    const char16_t* context = nullptr;
  } cases[] = {{"COMPID='C1',STATIONID='DESK',LANGUAGE=1,DBENGINEID=21,WEEKDAYSTART=1,WEEKDAYEND=5", true},
               {"COMPID='C2'", false},
               {"STATIONID='OTHER'", false},
               {"LANGUAGE=2", false},
               {"DBENGINEID=6", false},
               {"WEEKDAYSTART=3,WEEKDAYEND=5", false},
               {"DATEEND='2024-03-05 00:00:00'", true},
               {"DATEEND='2024-03-04 00:00:00'", false},
               {"TIMESTART='1980-01-01 12:00:01'", false},
               {"TIMESTART='1980-01-01 22:00:00',TIMEEND='1980-01-01 06:00:00'", false},
               {"TIMESTART='1980-01-01 22:00:00',TIMEEND='1980-01-01 12:00:00'", true},
               {"TIMESTART='1980-01-01 11:00:00',TIMEEND='1980-01-01 06:00:00'", true},
               {"WEEKDAYSTART=5,WEEKDAYEND=1", false},
               {"WEEKDAYSTART=5,WEEKDAYEND=2", true},
               {"ASSIGNUSRTYPE=1,USRID='BEN'", false},
               {"SYSTID='SHOP',PRGID='PRODUCTS'", false},
               {"USERCONTEXT='ORD*'", true, u"ORDERS"},
               {"USERCONTEXT='*'", false},
               {"COMPID='$ALL'", false, u"ORDERS"}};
  for (const auto& c : cases) {
    Define(std::to_string(&c - cases), 1, 1, "F");
    Assign(std::to_string(&c - cases), "T", c.change);
  }
  Define("COMPANIES", 1, 1, "D");
  Assign("COMPANIES", "F", "COMPID='C1'");
  Assign("COMPANIES", "T", "COMPID='C2'");
  _ProfileS* anna = Profile(Load(), u"ANNA");
  for (const auto& c : cases)
    EXPECT_EQ(Value(anna, std::to_string(&c - cases), c.context), c.holds ? "T" : "F") << c.change;
  EXPECT_EQ(Value(anna, "COMPANIES"), "F") << "a right of another company";

  EXPECT_FALSE(ProtIsUserContextAssignValTrueB(anna, u"T", u"TYPO", u"X"));
  EXPECT_THAT(boxes_.TakeTexts(), testing::ElementsAre(testing::HasSubstr("TYPO isn't defined")));
}

TEST_F(Profiles, AreWholeOrNotAtAllAndGiveBackAllTheirMemory) {
  static int allowed, held;
  auto take = [](uint32_t size) { return allowed-- > 0 ? (++held, std::malloc(size)) : nullptr; };
  auto give_back = [](void* memory) -> ResultCode {
    --held;
    std::free(memory);
    return kSuccess;
  };
  _SecurityS* block = nullptr;
  _ProfileS* ben = nullptr;
  for (int limit = 0; !ben; ++limit) {
    allowed = limit;
    if (ProtLoadSecurityF(take, give_back, &block, kSecurityCheckStamp) == kSuccess) {
      const ResultCode result = ProtLoadProfileF(take, give_back, block, u"BEN", u"SHOP", u"ORDERS", 0, &ben);
      EXPECT_EQ(result, ben ? kSuccess : kOutOfMemory);
      EXPECT_EQ(May(ben, u"$DEL_CARD"), ben != nullptr);
      EXPECT_EQ(ProtFreeSecurityF(block), kSuccess);
    }
    ASSERT_EQ(held, 0) << limit;
  }
  EXPECT_EQ(ProtFreeProfileF(ben), kBadHandle);
  EXPECT_EQ(ProtFreeSecurityF(block), kBadHandle);
}

}  // namespace
