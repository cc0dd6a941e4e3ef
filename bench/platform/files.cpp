// Settings are read at every start and by some calls each time; the kernel opens many small files. Each
// stands beside the bare host calls that such an operation cannot do without.
#include "platform/files.h"
#include "bench/scratch_drive.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/handles.h"
#include "platform/ini_file.h"
#include "platform/paths.h"

namespace platform {
namespace {

// Drive D: with a settings file of 200 lines and a folder of 1000 files.
class Drive {
 public:
  Drive() {
    std::ofstream settings(drive_ / "QRVL.INI");
    settings << "[WEXHOLM]\n";
    for (int i = 0; i < 200; ++i) settings << "KEY" << i << "=value " << i << "\n";
    std::filesystem::create_directory(drive_ / "many");
    for (int i = 0; i < 1000; ++i) std::ofstream(drive_ / "many" / ("File" + std::to_string(i) + ".S02u"));
    settings.close();
    usleep(200'000);  // a file that has just changed is not kept
  }
  std::string Host(const char* name) const { return drive_ / name; }

 private:
  ScratchDrive drive_{u'D'};
};

void ReadSetting(benchmark::State& state) {
  const Drive drive;
  char16_t buffer[260];
  for (auto _ : state) GetPrivateProfileStringW(u"WEXHOLM", u"KEY150", u"", buffer, 260, u"D:\\QRVL.INI");
}
void HostStatTwice(benchmark::State& state) {
  const Drive drive;
  const std::string path = drive.Host("QRVL.INI");
  struct stat status;
  for (auto _ : state) benchmark::DoNotOptimize(lstat(path.c_str(), &status) + stat(path.c_str(), &status));
}

void OpenAndClose(benchmark::State& state) {
  const Drive drive;
  for (auto _ : state)
    CloseHandle(CreateFileW(u"D:\\QRVL.INI", GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING));
}
void HostOpenAndClose(benchmark::State& state) {
  const Drive drive;
  const std::string path = drive.Host("QRVL.INI");
  for (auto _ : state) close(open(path.c_str(), O_RDONLY | O_CLOEXEC));
}

void FindNameInAnotherCase(benchmark::State& state) {
  const Drive drive;
  for (auto _ : state) benchmark::DoNotOptimize(ToHostPath(u"D:\\MANY\\FILE999.S02U", PathUse::kExisting));
}
void HostListFolder(benchmark::State& state) {
  const Drive drive;
  for (auto _ : state)
    benchmark::DoNotOptimize(std::distance(std::filesystem::directory_iterator(drive.Host("many")), {}));
}

BENCHMARK(ReadSetting);
BENCHMARK(HostStatTwice);
BENCHMARK(OpenAndClose);
BENCHMARK(HostOpenAndClose);
BENCHMARK(FindNameInAnotherCase);
BENCHMARK(HostListFolder);

}  // namespace
}  // namespace platform
