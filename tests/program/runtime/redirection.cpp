#include <gmock/gmock.h>

#include <cstring>
#include <fstream>

#include "environment/settings.h"
#include "foundation/errors/places.h"
#include "program/runtime/instance.h"
#include "tests/support/database.h"
#include "zqkrnl/mbox.h"

namespace {

using testing::HasSubstr;

class ProgramLog : public WithDatabase {
 protected:
  static void LogTo(const char16_t* path) {
    platform::CopyCut(CurrentSettings().log_file, path);
    PrgRedirectOutV();
  }
  std::string Log() const {
    std::ifstream file(folder_ / "log.txt");
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    std::u16string text(bytes.size() / 2, 0);
    std::memcpy(text.data(), bytes.data(), text.size() * 2);
    return platform::Utf8(text);
  }
};

TEST_F(ProgramLog, HoldsWhatAUserWouldHaveSeen) {
  CurrentProgram()->system = u"SHOP";
  CurrentProgram()->name = u"ORDERS";
  LogTo(u"D:\\log.txt");
  EXPECT_EQ(MboxDispMBoxU(u"Title", u"Très\n%s", kButtonsYesNo), kAnswerYes);
  PrgCloseLogFileV();
  MboxDispTxtV(u"nowhere");
  PrgRedirectOutV();
  void* file = Program().redirection.context;
  PrgDispTxtV(file, u"");
  PrgOpenDbErrDlgV(file, Place(Module::CARDV, 3), 19, 4, u"locked", u"mine", u"sent", u"SHOP");
  PrgOpenDbErrDlgV(file, -1, 1, 0, nullptr, nullptr, nullptr, u"X");

  const std::string log = Log();
  EXPECT_THAT(log, testing::StartsWith("----- System name = SHOP. Program name = ORDERS. Time = "));
  EXPECT_THAT(log,
              HasSubstr("'Message box popup.'\r\nTitle ='Title'\r\nMessage = 'Très\r\n%s'\r\n----\r\n\r\n"));
  EXPECT_THAT(log, HasSubstr("'Text displayed.'\r\n<Empty string>\r\n----"));
  EXPECT_THAT(log,
              HasSubstr("= 19. Error position = 4. Connection = 'SHOP'\r\nModule = 'CARDV'. Code = 3\r\n"));
  EXPECT_THAT(log, HasSubstr("Connection = 'X'\r\nError = \r\n"));
  EXPECT_THAT(log, testing::Not(HasSubstr("nowhere")));
}

TEST_F(ProgramLog, ThatCannotBeOpenedLeavesTheOutputOnScreen) {
  LogTo(u"D:\\missing\\log.txt");
  EXPECT_EQ(Program().redirection.message_box, nullptr);
}

}  // namespace
