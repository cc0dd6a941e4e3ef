// Host program of the sample application, a small shop. What the shop is and does lies in its repository; a
// host only gives each program a data instance and a window.
#include <zqkrnl/zqkrnl.h>

#include <cstdio>
#include <filesystem>

#include "main_window.h"
#include "session.h"

namespace {

// Answers the program's exit code.
int32_t RunProgram(Session& session, const ProgramName& name) {
  int32_t exit_code = 1;
  MisInitTaskH(session.window(), nullptr, nullptr);
  PrgSetExitCodeVarV(&exit_code);
  SptSetNativeEngineF();
  {
    MainWindow window;
    const ResultCode started =
        PrgExStartPrgF(1, name.system.c_str(), name.program.c_str(), u"", u"REPOSITORY",
                       kPrgStandardOptions & ~kPrgExitOnFailure, 0, true, 0, u"SHOP");
    if (started == kSuccess) {
      SetMenu(window.handle(), MenuGetBarMenuH());
      window.Run();
    } else {
      exit_code = 1;
    }
  }
  PrgCleanUpTaskV();
  MisCleanUpTaskV(0);
  return exit_code;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    std::fprintf(stderr, "usage: %s SETTINGS-FILE [PROGRAM]\n", argv[0]);
    return 2;
  }
  const std::filesystem::path first_program = argc > 2 ? argv[2] : "ORDERS";
  Session session(std::filesystem::absolute(argv[1]).u16string(), {u"SHOP", first_program.u16string()});
  int32_t exit_code = 0;
  while (const std::optional<ProgramName> next = session.TakeNextProgram())
    exit_code = RunProgram(session, *next);
  return exit_code;
}
