/*
 * Undoes what a test changed in the platform and reports what it left open. One list passes
 * through the calls that close things, and ResetAll returns it; plain settings go back to their
 * defaults afterwards.
 */
#include "tests/support/reset_all.h"

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/sharing.h"
#include "platform/test_hooks.h"
#include "siblings/test_hooks.h"
#include "tests/support/desktop_driver.h"

namespace platform {
namespace {

// The paths are noted first, since a closed file is no longer listed. What CloseLeftOpen names is
// dropped, or files would be reported twice.
void CloseFiles(std::vector<std::string>& left_open) {
  for (const OpenFile& file : OpenFiles()) left_open.push_back("file " + Utf8(file.path));
  std::vector<std::string> already_named;
  CloseLeftOpen("file", already_named);
  for (const OpenFile& file : OpenFiles()) CloseDescriptor(file.descriptor);
}

}  // namespace

std::vector<std::string> ResetAll() {
  // Comes first, so that no planned failure strikes the clean-up itself.
  ClearFailurePlan();
  std::vector<std::string> left_open;
  driver::StartOver();  // so that windows and the clipboard close what they hold
  ResetMenus(left_open);
  ResetPrinting(left_open);
  ResetDrawing(left_open);
  ResetFonts();

  pretend_simple_file_system = false;
  CloseFiles(left_open);
  for (const char* kind : {"search", "event", "global memory", "HTTP request", "HTTP connection",
                           "HTTP session", "channel", "packet"})
    CloseLeftOpen(kind, left_open);

  RunClock();
  SetTimeZone({});
  SetThreadLocale(0);
  for (uint32_t item = 0; item < kLocaleItems; ++item)
    SetFreeLocaleItem(static_cast<LocaleItem>(item), nullptr);
  SetWaitLimit(0);
  SetUnhandledExceptionFilter(nullptr);
  SetDebugHelp(nullptr);
  HttpSettings() = {};
  siblings::ResetTrace();
  ResetModules();
  ResetPlaces();
  ResetReplacedAnswers();
  return left_open;
}

}  // namespace platform
