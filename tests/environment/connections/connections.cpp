// Connections by name, and the dialogs in which the user picks one.
#include "resources/connections.h"
#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "resources/messages.h"
#include "tests/environment/connections/catalog_fixture.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/picture.h"
#include "tests/support/settings.h"
#include "zqkrnl/wutwindow.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// ---- The same in a catalog and in memory

class NamedConnections : public CatalogTest, public testing::WithParamInterface<bool> {
 protected:
  ResultCode Make(const char16_t* name, const char16_t* password = nullptr) {
    return Create(name, password, kDataConnection, GetParam());
  }
  std::string Get(const char16_t* name, const char16_t* member, const char16_t* password = nullptr) {
    return Member(name, member, password, GetParam());
  }
  ResultCode Change(const char16_t* name, const char16_t* parameters, const char16_t* password = nullptr) {
    return EnvUpdateConnectionUsingParamStrF(nullptr, GetParam(), name, password, parameters, &failed_);
  }
  int32_t failed_ = 99;
};
INSTANTIATE_TEST_SUITE_P(, NamedConnections, testing::Bool(),
                         [](auto place) { return place.param ? "InMemory" : "InACatalog"; });

TEST_P(NamedConnections, AreMadeOnceAndReadByMember) {
  EXPECT_EQ(Make(u"payroll"), 0u);
  EXPECT_EQ(Make(u"PAYROLL  "), 31u);
  EXPECT_EQ(Create(u"OTHER", nullptr, kDataConnection, GetParam(), 23), 12u);
  const std::pair<const char16_t*, const char*> kMembers[] = {
      {u"$connectionname", "PAYROLL"}, {u"$Password", ""},        {u"$PasswordType", "NoPassword"},
      {u"$UserCode", "ANNE"},          {u"$CompanyCode", "C1"},   {u"$ConnectionType", "Data"},
      {u"$Language", "English"},       {u"$MicroVltPath", "VLT"}, {u"$DRVID", "ZQLIT"},
      {u"database", "D:\\shop.db"},    {u"$Colour", "error 30"},  {u"HOST", "error 30"}};
  for (const auto& [member, value] : kMembers) EXPECT_EQ(Get(u"Payroll", member), value);
  EXPECT_EQ(Get(u"OTHER", u"$UserCode"), "error 30");
  EXPECT_EQ(Create(u"BOTH", nullptr, 3, GetParam()), 0u);
  EXPECT_EQ(Get(u"BOTH", u"$ConnectionType"), "error 12");
  EXPECT_EQ(Exists(kFile), !GetParam());

  const std::u16string longest(40, u'x');
  EXPECT_EQ(Make(u"LOCKED", (longest + u'y').c_str()), 12u) << "a part of a password would open nothing";
  EXPECT_EQ(Make(u"LOCKED", longest.c_str()), 0u);
  EXPECT_EQ(Get(u"LOCKED", u"$UserCode", longest.c_str()), "ANNE");
}

TEST_F(CatalogTest, NoConnectionIsAddedUnderAnotherKey) {
  Write(kFile, Abc('U'));
  const auto size = std::filesystem::file_size(folder_ / kFile);
  setenv("ZQ_CATALOG_KEY", std::string(64, '7').c_str(), 1);
  EXPECT_EQ(Create(u"B"), kBadRecord);
  EXPECT_EQ(std::filesystem::file_size(folder_ / kFile), size);
}

TEST_F(CatalogTest, NoConnectionIsAddedBehindADamagedOne) {
  std::string catalog = Catalog('U', {{"A"}, {"B"}, {"C"}});
  catalog[12 + 1280] ^= 1;
  Write(kFile, catalog);
  EXPECT_EQ(Create(u"NEW"), kBadRecord);
  EXPECT_EQ(std::filesystem::file_size(folder_ / kFile), catalog.size());
}

TEST_P(NamedConnections, ChangeInAllMembersOrInNone) {
  Make(u"A");
  Make(u"B");
  const struct {
    const char16_t* parameters;
    ResultCode result;
    int32_t failed;
  } kRefused[] = {{u"HOST=srv;PORT", 12, 1},
                  {u"HOST=srv;$UserCode=X;$Language=Latin", 12, 2},
                  {u"HOST=srv;$Colour=red", 30, 1},
                  {u"$ConnectionName=", 12, 0},
                  {u"HOST=srv;$ConnectionName=b ", 31, -1}};
  for (const auto& row : kRefused) {
    EXPECT_EQ(Change(u"A", row.parameters), row.result) << Utf8(row.parameters);
    EXPECT_EQ(failed_, row.failed);
    EXPECT_EQ(Get(u"A", u"HOST"), "error 30");
  }
  EXPECT_EQ(Change(u"A", u""), 0u);
  EXPECT_EQ(Change(u"A", u"$ConnectionName=a"), 0u);
  EXPECT_EQ(
      Change(
          u"A",
          u"$ConnectionName=new;$Password=p;$PasswordType=DBPassword;$UserCode=U;$ConnectionType=Repository;"
          u"$Language=German;$MicroVltPath=X;;Y;$CompanyCode=;HOST=a=b"),
      0u);
  EXPECT_EQ(Get(u"A", u"HOST"), "error 30");
  EXPECT_EQ(Get(u"NEW", u"HOST"), "a=b");
  EXPECT_EQ(Get(u"NEW", u"$MicroVltPath"), "X;Y");
  EXPECT_EQ(Get(u"NEW", u"$Password"), "p");
  EXPECT_EQ(Get(u"NEW", u"$DrvId"), "ZQLIT");
  EXPECT_EQ(Get(u"NEW", u"DATABASE"), "D:\\shop.db");
  EXPECT_EQ(Get(u"B", u"$UserCode"), "ANNE");
}

TEST_P(NamedConnections, MakeEveryWrongPasswordWait) {
  Make(u"A", u"Sésame");
  SetClock({}, 0);
  EXPECT_EQ(Get(u"A", u"$Password", u"SÉSAME"), "Sésame");
  EXPECT_EQ(SleptMilliseconds(), 0u);
  EXPECT_EQ(Get(u"A", u"$Password", u"Sésam"), "error 80");
  EXPECT_EQ(Get(u"A", u"$Password"), "error 80");
  EXPECT_EQ(Change(u"A", u"$PasswordType=NoPassword", u""), 80u);
  EXPECT_EQ(SleptMilliseconds(), 300u);
}

// ---- What only one of the two does

using ConnectionSource = CatalogTest;

TEST_F(ConnectionSource, MemoryKeepsItsOrderUntilTheInstanceEnds) {
  for (const char16_t* name : {u"one", u"two", u"three"}) {
    const _CatEntryS entry = siblings::DbMakeEntry(name, u"D:\\shop.db");
    EXPECT_EQ(EnvCreateMemCatEntryF(&entry), 0u);
    EXPECT_EQ(EnvCreateMemCatEntryF(&entry), 31u);
  }
  EXPECT_EQ(EnvDeleteMemCatEntryF(u"Two "), 0u);
  EXPECT_EQ(EnvDeleteMemCatEntryF(u"Two"), 30u);
  _CatEntryS entry;
  ASSERT_EQ(EnvGetNMemCatEntryF(1, &entry), 0u);
  EXPECT_EQ(Utf8(entry.connection_name), "THREE");
  EXPECT_EQ(EnvGetNMemCatEntryF(2, &entry), 30u);
  GoOnInAnotherInstance();
  EXPECT_EQ(EnvGetMemCatEntryCountU(), 0u);
}

TEST_F(ConnectionSource, AnOpenCatalogServesAndTellsOfItsFailures) {
  auto create = [](int32_t descriptor) {
    return EnvCreateConnectionUsingParamStrIntF(descriptor, false, u"A", kSqlite, 0, u"", u"", u"", 0, u"", 1,
                                                u"", nullptr);
  };
  EXPECT_EQ(create(-1), 76u);
  ASSERT_EQ(Open(), 0u);
  FailOneWrite();
  EXPECT_EQ(create(file_), 77u);
  EXPECT_EQ(create(file_), 0u);
  EXPECT_EQ(Create(u"B"), 49u);

  const char16_t *names[] = {u"$UserCode", u"HOST"}, *values[] = {u"BOB", u"srv"};
  EXPECT_EQ(EnvUpdateConnectionIntF(file_, false, u"a", nullptr, names, values, 2, nullptr), 0u);
  char16_t user[3], host[9];
  char16_t* buffers[] = {user, host};
  const uint32_t sizes[] = {3, 9};
  EXPECT_EQ(EnvGetConnectionInfoIntF(file_, false, u"a", nullptr, names, buffers, sizes, 2), 0u);
  EXPECT_EQ(Utf8(user) + Utf8(host), "BOsrv");

  Close();
  EXPECT_EQ(EnvGetConnectionInfoF(u" ", false, u"A", nullptr, u"HOST", host, 9), 0u);
  EXPECT_EQ(EnvUpdateConnectionF(u"", false, u"A", nullptr, names, values, 2, nullptr), 49u);
}

TEST_F(ConnectionSource, RawRecordsAreReadInEveryKindAndWrittenInTheCurrentOne) {
  const struct {
    char kind;
    bool unicode, aes;
    ResultCode reading, writing;
  } kCases[] = {{'U', 1, 1, 0, 0}, {'D', 0, 1, 0, 67}, {'C', 0, 0, 0, 67}, {'U', 1, 0, 12, 12}};
  for (const auto& [kind, unicode, aes, reading, writing] : kCases) {
    void* made;
    uint32_t size;
    EXPECT_EQ(EnvCreateRawConnectionUsingParamStrF(unicode, aes, u"a", kSqlite, kEntryPassword, u"sésame",
                                                   u"ANNE", u"C1", 2, u"VLT", 1, u"DATABASE=D:\\shop.db",
                                                   nullptr, &made, &size),
              writing);
    std::string record = Record(kind, {"A"});
    EXPECT_EQ(std::string_view(static_cast<char*>(made), size), writing ? "" : record);
    if (made) MemFreeF(made);

    size = static_cast<uint32_t>(record.size());
    const char16_t* member = u"DATABASE";
    char16_t value[20] = u"", *buffer = value;
    const uint32_t room = 20;
    EXPECT_EQ(EnvGetRawConnectionInfoF(unicode, aes, record.data(), size - 1, u"sésame", &member, &buffer,
                                       &room, 1),
              12u);
    EXPECT_EQ(
        EnvGetRawConnectionInfoF(unicode, aes, record.data(), size, u"sésame", &member, &buffer, &room, 1),
        reading);
    EXPECT_EQ(Utf8(value), reading ? "" : "D:\\shop.db");
    EXPECT_EQ(EnvUpdateRawConnectionUsingParamStrF(unicode, aes, record.data(), size, u"sésame",
                                                   u"$ConnectionName=b", nullptr),
              writing);
    EXPECT_EQ(record, Record(kind, {writing ? "A" : "B"}));
  }
}

TEST_F(ConnectionSource, ARawRecordLogsOnWithItsPassword) {
  const std::string record = Record('U', {"A"});
  auto connects = [&](const char16_t* password) {
    _DbConnectS* connection = EnvConnectToRawConnectionF(true, true, record.data(), 1280, password);
    return DbConnIsValidB(connection) && DbConnCloseF(connection) == kSuccess;
  };
  siblings::DbTest();
  EXPECT_FALSE(connects(u"sésame"));  // no such database yet
  EXPECT_EQ(siblings::DbCountLive().connections, 0u);
  ASSERT_EQ(siblings::DbRunScript(u"D:\\shop.db", "CREATE TABLE T(A)"), u"");
  EXPECT_TRUE(connects(u"SÉSAME"));
  EXPECT_FALSE(connects(u"wrong"));
  EXPECT_THAT(DialogLog(), IsEmpty());
  QueueSteps({step::Type(u"sésame"), step::Key(VK_RETURN), step::Key(VK_ESCAPE)});
  EXPECT_TRUE(connects(nullptr));
  EXPECT_FALSE(connects(nullptr));
  siblings::DbForgetTest();
}

// ---- Asking

class AskingForAConnection : public CatalogTest {
 protected:
  void TearDown() override {
    EXPECT_EQ(StepsLeft(), 0u);
    EXPECT_THAT(Complaints(), IsEmpty());
    EXPECT_EQ(Unanswered().size(), 0u);
    CatalogTest::TearDown();
  }
  // Lets the user choose a connection. Returns the entry's name, or the result code, with which the entry
  // must be empty.
  static std::string Ask(const char16_t* name, uint32_t mask = 0, const char16_t* password = nullptr,
                         bool silent = false) {
    _CatEntryS entry;
    std::memset(&entry, 'x', sizeof entry);
    const ResultCode result =
        EnvAskConCatInfoF(nullptr, EnvGetCurLangU(), nullptr, name, &entry, password, mask, silent);
    if (result == kSuccess) return Utf8(entry.connection_name);
    EXPECT_EQ(BytesOf(entry), std::string(sizeof entry, '\0'));
    return std::to_string(result);
  }
  static void Enter(std::vector<Step>& steps, std::initializer_list<const char16_t*> passwords) {
    for (const char16_t* password : passwords)
      steps.insert(steps.end(), {step::Type(password), step::Key(VK_RETURN)});
  }
};

TEST_F(AskingForAConnection, TellsWhyThereIsNone) {
  EXPECT_EQ(Ask(u"%s"), "254");
  EXPECT_THAT(Shown(), ElementsAre(testing::StartsWith("The settings file (")));
  UseSetting(u"WEXHOLM", u"LANGUE", u"2");
  EXPECT_EQ(Ask(u"%s"), "254");
  EXPECT_THAT(Shown(), ElementsAre("Unable to access the connection file (Conn=%s File=D:\\QRVLREG.DAU)."));
  const struct {
    std::vector<uint32_t> types;
    const char16_t* name;
    uint32_t mask;
    const char* message;
  } kCases[] = {{{}, u"A", 0, "No connection defined."},
                {{1}, nullptr, 2, "No connection defined."},
                {{3}, nullptr, 2, "No connection for the repository"},
                {{1, 1}, u"", 2, "No connection for the repository"},
                {{2, 3}, nullptr, 1, "No connection defined."},
                {{1}, u"Z", 0, "The connection doesn't exist.\nConn=Z File=D:\\QRVLREG.DAU"}};
  for (const auto& row : kCases) {
    Write(kFile, Catalog('U', {}));
    for (std::u16string name = u"A"; uint32_t type : row.types) Create((name += u'A').c_str(), nullptr, type);
    EXPECT_EQ(Ask(row.name, row.mask), "254");
    EXPECT_THAT(Shown(), ElementsAre(testing::StartsWith(row.message)));
    EXPECT_EQ(Ask(row.name, row.mask, nullptr, true), "30");
  }
}

TEST_F(AskingForAConnection, NeedsNoDialogWhenNameOrTypeDecide) {
  Create(u"SHOP", u"secret");
  EXPECT_EQ(Ask(nullptr, 0, u"SECRET"), "SHOP");
  Create(u"VLT", nullptr, kRepositoryConnection);
  EXPECT_EQ(Ask(nullptr, 2), "VLT");
  EXPECT_EQ(Ask(u"shop", 2), "254");
  Create(u"SHOP", nullptr, kDataConnection, true);
  Create(u"VLT", u"in memory", kDataConnection, true);
  EXPECT_EQ(Ask(u"shop"), "SHOP");   // from memory, which has no password
  EXPECT_EQ(Ask(u"vlt", 2), "VLT");  // from the catalog, which has the right type
  EXPECT_THAT(DialogLog(), IsEmpty());
}

TEST_F(AskingForAConnection, GivesThreeTriesAndHandsOutNothingAfterThem) {
  Create(u"SHOP", u"secret");
  std::vector<Step> steps = {[](const ModalInfo&) { EXPECT_FALSE(WutIsWaitCursorOnB()); }};
  Enter(steps, {u"one", u"two", u"three", u"", u"secrets", u"Secret"});
  steps.push_back(step::Key(VK_ESCAPE));
  QueueSteps(steps);
  WutSelWaitCursV();
  EXPECT_EQ(Ask(u"SHOP", 0, u"wrong"), "1");
  EXPECT_TRUE(WutIsWaitCursorOnB());
  WutSelNormCursV();
  EXPECT_EQ(Beeps(0), 3u);
  EXPECT_EQ(Ask(u"SHOP"), "SHOP");
  EXPECT_EQ(Ask(u"SHOP"), "2");

  PlanFailure({.operation = Operation::kCreateDialog});
  EXPECT_EQ(Ask(u"SHOP"), "254");
  EXPECT_EQ(Shown().size() + PlainBoxes().size(), 1u);
}

TEST_F(AskingForAConnection, WorksWithTheKeyboardAlone) {
  Create(u"ZULU");
  Create(u"VLT", nullptr, kRepositoryConnection);
  Create(u"ALPHA", u"secret", kDataConnection, false, 6);
  std::vector<Step> steps = {[](const ModalInfo& info) {
                               EXPECT_THAT(Rows(GetDlgItem(info.window, kConnectionsList)),
                                           ElementsAre(u"ZULU\tSQLite 3", u"ALPHA\tODBC"));
                             },
                             step::Key(VK_DOWN), step::Key(VK_RETURN)};
  Enter(steps, {u"secert", u"secret"});
  QueueSteps(steps);
  EXPECT_EQ(Ask(nullptr, 1), "ALPHA");

  // Escape at the question for the password leads back to the list.
  QueueSteps({step::Key(VK_END), step::Key(VK_RETURN), step::Key(VK_ESCAPE), step::Key(VK_ESCAPE)});
  EXPECT_EQ(Ask(nullptr), "89");
}

TEST_F(AskingForAConnection, TakesTheRecordOfTheLineThatIsDoubleClicked) {
  std::string catalog = Catalog('U', {{"DAMAGED"}, {"NO ROOM"}, {"B"}, {"C"}});
  catalog[12] ^= 1;
  Write(kFile, catalog);
  PlanFailure({.operation = Operation::kAddToList, .name_part = u"NO ROOM"});
  QueueSteps({step::DoubleClickRow(kConnectionsList, 1)});
  EXPECT_EQ(Ask(nullptr, 0, u"sésame"), "C");
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("Index=1")));
}

TEST_F(AskingForAConnection, LooksAsItDid) {
  UseFixedMetrics(true);
  Create(u"MANAGEMENT_WORKS", u"secret", kDataConnection, false, 1);
  Create(u"Société", nullptr, kDataConnection, false, 18);
  const struct {
    uint32_t language, list, password;
  } kPictures[] = {{1, 1453072203, 1980671299}, {2, 1931688969, 1150414475}};
  for (const auto& row : kPictures) {
    UseLanguage(row.language);
    QueueSteps({[&](const ModalInfo& info) { ExpectPicture(info.window, row.list); }, step::Press(IDOK),
                step::Type(u"secret"),
                [&](const ModalInfo& info) { ExpectPicture(info.window, row.password); }, step::Press(IDOK)});
    EXPECT_EQ(Ask(nullptr), "MANAGEMENT_WORKS");
  }
}

}  // namespace
