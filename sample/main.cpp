// Host program of the sample application, a shop's orders: starts a data instance of the kernel, works, ends it.
#include <zqkrnl/zqkrnl.h>

#include <cstdio>
#include <filesystem>

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s SETTINGS-FILE\n", argv[0]);
    return 2;
  }
  std::u16string settings = std::filesystem::absolute(argv[1]).u16string();

  std::puts("Starting a data instance...");
  std::fflush(stdout);
  MisInitTaskH(nullptr, settings.c_str(), nullptr);
  std::printf("Data instance %u is at work.\n", MisGetCurDataInstIdU());
  std::puts("Ending it...");
  std::fflush(stdout);
  MisCleanUpTaskV(0);
  std::puts(MisIsInstInitializedB() ? "It is still there." : "Done: nothing is left behind.");
}
