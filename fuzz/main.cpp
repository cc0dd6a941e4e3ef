// Calls the reader with what libFuzzer thinks of. The seeds go into the first folder of the command line.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "fuzz/reader.h"

static Reader* reader = nullptr;  // made once for the process

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  reader->Read({reinterpret_cast<const char*>(data), size});
  return 0;
}

// libFuzzer learns from these counters which code an input has reached. The compiler calls the function at
// the beginning of each block, and the linker leads the calls here.
[[gnu::section("__libfuzzer_extra_counters"), gnu::used]] static uint8_t counters[1 << 18];

extern "C" [[gnu::no_sanitize_coverage]] void __wrap___sanitizer_cov_trace_pc() {
  const auto here = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
  ++counters[(here - reinterpret_cast<uintptr_t>(&LLVMFuzzerTestOneInput)) % sizeof counters];
}

// The compiler also reports comparisons of these types, for which libFuzzer has no use.
extern "C" void __sanitizer_cov_trace_cmpf(float, float) {}
extern "C" void __sanitizer_cov_trace_cmpd(double, double) {}

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  setenv("ZQ_VIEWER", "0", 1);
  reader = MakeReader().release();
  const std::vector<std::string> seeds = reader->Seeds();
  for (int i = 1; i < *count; ++i) {
    const std::filesystem::path folder = (*arguments)[i];
    if (!std::filesystem::is_directory(folder)) continue;
    int number = 0;
    for (const std::string& seed : seeds)
      std::ofstream(folder / ("seed" + std::to_string(++number)), std::ios::binary) << seed;
    break;
  }
  return 0;
}
