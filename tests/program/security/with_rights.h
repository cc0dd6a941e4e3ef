// The sample's repository, with a folder for cache files and ways to change its rights.
#pragma once

#include <gmock/gmock.h>

#include "tests/support/database_witness.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/prot.h"

class WithRights : public WithSmallShop {
 protected:
  void SetUp() override {
    WithSmallShop::SetUp();
    std::filesystem::create_directory(folder_ / "first");
    platform::CopyCut(CurrentSettings().micro_repository_paths, u"D:\\first");
  }

  static void Change(const std::string& script) {
    ASSERT_EQ(siblings::DbRunScript(kRepository, script), u"");
  }
  // Assigns a value to everybody, for all programs and times; then `change` is applied to its row.
  static void Assign(const std::string& entry, const std::string& value,
                     const std::string& change = "COMPID=COMPID") {
    Change("INSERT INTO PROTASSIGN VALUES('T','" + entry +
           "',1,1,'$SYSTEM','$ALL','$DEFAULT',2,'$EVERYBODY','$ALL','$ALL','1980-01-01 00:00:00','2499-12-31 "
           "00:00:00',"
           "'1980-01-01 00:00:00','1980-01-01 23:59:59',-1,-1,-1,-1,'" +
           value + "'); UPDATE PROTASSIGN SET " + change + " WHERE ROWID=LAST_INSERT_ROWID()");
  }
  static void Define(const std::string& entry, int type, int rule, const std::string& default_value) {
    Change("INSERT INTO PROTENTRY VALUES('T','" + entry + "'," + std::to_string(type) + ",'" + default_value +
           "','SUPER'," + std::to_string(rule) + ")");
  }

  static _SecurityS* Load(uint32_t mode = kSecurityCheckStamp) {
    _SecurityS* block = nullptr;
    ProtLoadSecurityF(nullptr, nullptr, &block, mode);
    return block;
  }
  static _ProfileS* Profile(_SecurityS* block, const char16_t* user, const char16_t* program = u"ORDERS") {
    _ProfileS* profile = nullptr;
    ProtLoadProfileF(nullptr, nullptr, block, user, u"SHOP", program, 1, &profile);
    return profile;
  }
  static bool May(_ProfileS* profile, const char16_t* right) {
    return profile && ProtIsAssignValTrueB(profile, u"$SYSTEM", right);
  }

  ShownBoxes boxes_;
};
