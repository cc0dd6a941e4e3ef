// The requests that a search sends to a server when each record found has a join. It is a count, so it is the
// same in every run.
#include <benchmark/benchmark.h>

#include <thread>

#include "tests/program/records/standard_forms.h"
#include "tests/support/cluster.h"
#include "tests/support/data_instance.h"

namespace {

constexpr int kOrders = 10'000, kItems = 200;

// Returns the number of transactions that the server has run. Each statement outside a transaction counts as
// one. The server counts those of a connection only when the connection ends.
double CountRequests(const PlainConnection& observer) {
  while (observer.Run("SELECT COUNT(*) FROM pg_stat_activity WHERE datname='postgres'")[0] != "0")
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return std::stod(observer.Run("SELECT xact_commit FROM pg_stat_database WHERE datname='postgres'")[0]);
}

void SearchOnServer(benchmark::State& state) {
  const Cluster cluster;
  const PlainConnection observer(cluster, "template1");
  PlainConnection(cluster, "postgres")
      .Run(kOrderTables +
           ("INSERT INTO ITEMS SELECT 'I'||I,'Item '||I FROM generate_series(0," +
            std::to_string(kItems - 1) + ") I; INSERT INTO ORDERS SELECT 'A',I,'I'||I%" +
            std::to_string(kItems) + ",1 FROM generate_series(1," + std::to_string(kOrders) + ") I"));
  const double before = CountRequests(observer);

  const DataInstance instance;
  _CatEntryS entry{};
  cluster.PointAt("postgres", entry);
  DbSetDataConnV(DbConnMakeH(&entry, nullptr));
  DbConnLogOnF(DbDataConnH());
  AddOrderGroups();
  AddField({.group = u"LST", .name = u"LABEL", .table = u"", .column = u""});
  FldSetFldAttrF(FldGrpFindFldH(u"LST", u"NAME"), kAttrJoin);
  FldSetJoinSqlCmdF(FldGrpFindFldH(u"LST", u"NAME"),
                    u"SELECT LABEL INTO :LST.LABEL FROM ITEMS WHERE ITEM=:LST.NAME");
  const WindowHandle window = StartStandardForms();
  for (auto _ : state) {
    if (FindAllOrders() != kOrders) state.SkipWithError("not found");
  }
  platform::DestroyWindow(window);
  CardCloseStdCursorsV();
  DbConnCloseF(DbDataConnH());
  state.counters["requests"] = CountRequests(observer) - before;
  state.counters["joined_values"] = kItems;
}
BENCHMARK(SearchOnServer)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
