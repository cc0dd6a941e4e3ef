// Host program of the sample application, a shop's orders: starts a data instance of the kernel, opens the
// application's databases, works with them and ends.
#include <zqkrnl/zqkrnl.h>

#include <cstdio>
#include <cstring>
#include <filesystem>

#include "database.h"
#include "order.h"

namespace {

// Orders that wait for being sent. Inputs and outputs are plain variables: an execution reads the former,
// every fetch fills the latter.
bool ListOpenOrders() {
  constexpr const char16_t* kQuery =
      u"SELECT ORDER_ID,ORDERED,NAME FROM ORDERS JOIN CUSTOMERS USING(CUSTOMER_ID) "
      u"WHERE STATUS<:SENT ORDER BY 1";
  constexpr uint32_t kNumberWidth = 8, kNameWidth = 40;
  char16_t number[kNumberWidth + 1] = u"", name[kNameWidth + 1] = u"";
  _DatePacketS ordered;
  uint32_t name_length;

  _FVSqlS* orders;
  if (DbOpenF(DbDataConnH(), kQuery, 0, 0, kReportAlways, &orders) != kSuccess) return false;
  DbBindF(orders, u"SENT", kFldNumber, u"3", 0);
  DbDefineF(orders, 1, number, kNumberWidth, nullptr, kFldNumber, nullptr);
  DbDefineF(orders, 2, &ordered, sizeof ordered, nullptr, kFldDate, nullptr);
  DbDefineF(orders, 3, name, kNameWidth, &name_length, kFldAlphanumeric, nullptr);

  std::puts("Orders to be sent:");
  ResultCode result = DbExecF(orders);
  while (result == kSuccess && (result = DbFetchF(orders)) == kSuccess) {
    std::printf("  %s  %u-%02u-%02u  %s\n", Utf8(number).c_str(), ordered.year, ordered.month, ordered.day,
                Utf8({name, name_length}).c_str());
  }
  if (result != kNotFound) DbReportV(orders, result, kReportAlways);
  DbCloseF(orders);
  return result == kNotFound;
}

// The kernel shows a failure in a message box. On a console nobody sees one, so this host prints its text and
// gives the default answer.
int32_t PrintMessageBox(uint32_t, const char16_t*, const char16_t* text, uint32_t, uint32_t*) {
  std::fprintf(stderr, "%s\n", Utf8(text).c_str());
  return 0;
}

int RunShop(const std::filesystem::path& settings) {
  std::puts("Starting a data instance...");
  std::fflush(stdout);
  MisInitTaskH(nullptr, std::filesystem::absolute(settings).u16string().c_str(), nullptr);
  std::printf("Data instance %u is at work.\n", MisGetCurDataInstIdU());

  DbSetVltConnV(OpenDatabase(u"REPOSITORY"));
  if (DbVltConnH()) DbSetDataConnV(OpenDatabase(u"SHOP"));
  bool done = DbDataConnH() && ListOpenOrders() && EnterAnOrder();

  std::puts("Ending it...");
  std::fflush(stdout);
  MisCleanUpTaskV(0);
  std::puts(done ? "Done." : "The shop could not be read.");
  return done ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  PrgSetBatchModeV(kBatchNoInterface);
  MboxAddCallBackV(1, PrintMessageBox);
  bool makes_repository = argc > 3 && std::strcmp(argv[1], "--make-repository") == 0;
  if (makes_repository || (argc > 3 && std::strcmp(argv[1], "--make-data") == 0)) {
    MisInitTaskH(nullptr, nullptr, nullptr);
    bool done = MakeDatabase(argv[2], makes_repository, argc - 3, argv + 3);
    MisCleanUpTaskV(0);
    return done ? 0 : 1;
  }
  if (argc == 3 && std::strcmp(argv[1], "--make-catalog") == 0) {
    const std::filesystem::path settings = std::filesystem::absolute(argv[2]);
    MisInitTaskH(nullptr, settings.u16string().c_str(), nullptr);
    bool done = MakeCatalog(settings.parent_path());
    MisCleanUpTaskV(0);
    return done ? 0 : 1;
  }
  if (argc == 2) return RunShop(argv[1]);
  std::fprintf(stderr,
               "usage: %s SETTINGS-FILE                           runs the shop\n"
               "       %s --make-repository DATABASE SCRIPT...    makes its databases\n"
               "       %s --make-data DATABASE SCRIPT...\n"
               "       %s --make-catalog SETTINGS-FILE            names them in its catalog\n",
               argv[0], argv[0], argv[0], argv[0]);
  return 2;
}
