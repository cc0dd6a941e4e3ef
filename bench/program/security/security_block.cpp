// The rights of 10,000 users with 100,000 assignments, and the profile of one, from the repository and from
// the file. Yardstick: plain SQLite stepping through the same rows.
#include "bench/large_program.h"
#include "zqkrnl/prot.h"

namespace {

using namespace large_program;

struct Rights : Connected {
  using Connected::Connected;
  static void Run() {
    _SecurityS* block = nullptr;
    _ProfileS* profile = nullptr;
    Require(!ProtLoadSecurityF(nullptr, nullptr, &block, kSecurityCheckStamp));
    Require(!ProtLoadProfileF(nullptr, nullptr, block, u"USER0", u"SHOP", u"LARGE", 1, &profile));
    Require(ProtIsAssignValTrueB(profile, u"SHOP", u"RIGHT90") &&
            !ProtIsAssignValTrueB(profile, u"SHOP", u"RIGHT91"));
  }
};

constexpr int64_t kManyUsers = 10'000;

void LoadRights(benchmark::State& state, Files files) {
  const Repository repository(1, kManyUsers);
  MeasureLoading<Rights>(state, files);
}
BENCHMARK_CAPTURE(LoadRights, FromTheRepository, Files::kNone)->Apply(FiveTimes);
BENCHMARK_CAPTURE(LoadRights, FromTheFile, Files::kRead)->Apply(FiveTimes);

void LoadRights_Yardstick_Sqlite(benchmark::State& state) {
  const Repository repository(1, kManyUsers);
  MeasureYardstick<Rights>(state);
}
BENCHMARK(LoadRights_Yardstick_Sqlite)->Apply(FiveTimes);

}  // namespace
