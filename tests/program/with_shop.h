// The sample application itself. Its login and its message boxes are really shown, and want an answer.
#pragma once

#include "platform/clock.h"
#include "platform/desktop/printing.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/program.h"

// Builds the sample application from SQL scripts before a test and starts an instance of it. SetUp
// hands the sample's scripts to Make, which a derived fixture can call with scripts of its own to
// get another application on the same standard rows. LogIn queues its keys before it starts the
// program, because the login wants them while StartProgram is still running.
class WithShop : public WithProgram {
 protected:
  void SetUp() override {
    Make(Scripts({"repository/shop", "repository/logo", "repository/rights", "repository/programs/customers",
                  "repository/programs/orders", "repository/programs/products",
                  "repository/programs/suppliers", "repository/finish"}),
         Scripts({"data/tables", "data/rows"}));
  }
  // Makes the application that these scripts describe.
  void Make(const std::string& definitions, const std::string& data) {
    ASSERT_EQ(VltCreateTablesF(Connect(u"REPOSITORY", u"CREATE=1", kRepository)), kSuccess);
    if (server::IsInUse()) MakeRepositoryFile();  // the scripts are written for files
    const std::string standard = Scripts({"standard/actions", "standard/rights", "standard/texts"});
    ASSERT_EQ(siblings::DbRunScript(kRepository, standard + definitions), u"");
    ASSERT_EQ(siblings::DbRunScript(kData, data), u"");
    // Both databases were filled as files, so they are copied only after the last script; rows
    // added later would be missing on the server.
    if (server::IsInUse()) {
      server::CopyFile(kRepository);
      server::CopyFile(kData);
    }
    std::filesystem::create_directory(folder_ / "cache");
    platform::SetWindowStationFlags(platform::WSF_VISIBLE);
    platform::SetPrinters({{.name = u"PDF", .folder = folder_.string(), .is_default = true}});
    // A fixed time makes a run repeatable, and it is set before the instance starts.
    platform::SetClock(platform::ToFileTime({.seconds = 1'770'000'000}), 0);
    NewInstance();
  }

  // Only an unset variable gives `usual`; a text that is no number gives 0, as atoi does.
  static uint32_t FromEnvironment(const char* name, uint32_t usual) {
    return getenv(name) ? static_cast<uint32_t>(atoi(getenv(name))) : usual;
  }

  ResultCode LogIn(const char16_t* program, const char16_t* user) {
    using namespace platform::driver;
    QueueSteps({step::Type(user), step::Key(platform::VK_RETURN)});
    return StartProgram(program);
  }

 private:
  // Nothing is put between the scripts, so each must end its own last statement.
  static std::string Scripts(std::initializer_list<std::string> names) {
    std::string text;
    for (const std::string& name : names) text += Script(("sample/" + name + ".sql").c_str());
    return text;
  }
};
