// The security block and one profile, from the repository and from the file. 10,000 users with 100,000
// assignments may take 12 times as long as a tenth of each.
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

void LoadRights(benchmark::State& state, Files files) {
  const Repository repository(1, state.range());
  MeasureLoading<Rights>(state, files);
}
void ATenthAndAll(benchmark::internal::Benchmark* run) { FiveTimes(run->Arg(1'000)->Arg(10'000)); }
BENCHMARK_CAPTURE(LoadRights, FromTheRepository, Files::kNone)->Apply(ATenthAndAll);
BENCHMARK_CAPTURE(LoadRights, FromTheFile, Files::kRead)->Apply(ATenthAndAll);

}  // namespace
