// The host program of the sample application, a small shop. All that the shop is and does is defined in its
// repository; a host only gives each program a data instance and a window.
#include <zqkrnl/zqkrnl.h>

#include <cstdio>
#include <filesystem>

#include "main_window.h"
#include "scripts.h"
#include "tour.h"

namespace {

// Runs a program until it is closed, and returns whether it has started. If there is a folder for the tour,
// the tour takes the user's place.
bool RunProgram(ProgramSession& session, const std::filesystem::path& tour_folder, int32_t& exit_code) {
  bool has_started;
  exit_code = 1;
  MisInitTaskH(session.window(), nullptr, nullptr);
  PrgSetExitCodeVarV(&exit_code);
  if (!tour_folder.empty()) AllowUndo();
  RegisterScripts();
  {
    MainWindow window;
    const ResultCode started = PrgExStartPrgF(1, session.system(), session.program(), u"", u"REPOSITORY",
                                              kPrgStandardOptions & ~kPrgExitOnFailure, 0, true, 0, u"SHOP");
    has_started = started == kSuccess;
    if (has_started) {
      SetMenu(window.handle(), MenuGetBarMenuH());
      SboxShowWndF(true);
      PrgUpdateSBoxTitleV();
      PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
      if (tour_folder.empty()) {
        PrgServeUserV();
      } else if (!TakeTour(window.handle(), tour_folder)) {
        exit_code = 1;
      }
    } else {
      exit_code = 1;
    }
  }
  PrgCleanUpTaskV();
  MisCleanUpTaskV(0);
  return has_started;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    std::fprintf(stderr, "usage: %s SETTINGS-FILE [PROGRAM | --tour]\n", argv[0]);
    return 2;
  }
  const std::filesystem::path settings = std::filesystem::absolute(argv[1]);
  const bool is_tour = argc > 2 && argv[2] == std::string_view("--tour");
  const std::filesystem::path first_program = argc > 2 && !is_tour ? argv[2] : "ORDERS";
  const std::filesystem::path tour_folder = is_tour ? settings.parent_path() / "tour" : "";
  if (is_tour) PrepareTour(tour_folder);

  ProgramSession session(settings.u16string(), u"SHOP", first_program.u16string());
  PrgSetStdWindowUseDockingV(true);
  int32_t exit_code = 0;
  for (bool has_started = true; session.TakeNext(has_started);)
    has_started = RunProgram(session, tour_folder, exit_code);
  return exit_code;
}
