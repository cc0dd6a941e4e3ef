// What the sources of printing share about printers, the print font and the dialogs.
#pragma once

#include <span>
#include <string>
#include <utility>

#include "platform/clock.h"
#include "platform/desktop/printing.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/prtprinter.h"

namespace printing {

// What the print dialog is asked, and what the user chooses.
struct PrintChoice {
  platform::Handle context = nullptr;
  std::u16string printer = {};
  bool may_change_printer = false;  // the dialog then deletes `context` and leaves another one
  uint32_t least_columns = 0, least_lines = 0;

  std::u16string face = {};
  uint32_t points = 0, copies = 1;
  bool draft = false, preview = false;
};

}  // namespace printing

struct _PrtDlgS {
  ~_PrtDlgS();

  _PrtSettingsS* current = nullptr;   // null until first needed
  _PrtSettingsS* settings = nullptr;  // a list of all, the newest first
  platform::Handle print_font = nullptr, replaced_font = nullptr;
  printing::PrintChoice* choice = nullptr;  // set while the print dialog is open
  uint32_t abort_state = kPrtPrinting;
  bool disk_is_full = false;  // a full disk has stopped the job
  WindowHandle abort_dialog = nullptr;
  platform::Countdown until_next_look = {};  // until waiting messages are looked for again during a job
};

namespace printing {

inline constexpr uint32_t kLeastPoints = 4, kMostPoints = 127;
inline constexpr char16_t kNoPrinterAtom[] = u"$DNF", kNotReadyAtom[] = u"$DNR";

_PrtDlgS* Printers();  // null without a data instance

template <class Value, class Given>
void Fill(Value* place_or_null, Given value) {
  if (place_or_null) *place_or_null = static_cast<Value>(value);
}

class InstalledPrinters {
 public:
  InstalledPrinters() : result_(PrtEnumPrintersF(&printers_, &count_)) {}
  ~InstalledPrinters();
  InstalledPrinters(const InstalledPrinters&) = delete;

  ResultCode result() const { return result_; }
  std::span<const _PrinterInfoS> All() const { return {printers_, count_}; }
  const _PrinterInfoS* Find(std::u16string_view name) const;  // ignores case

 private:
  _PrinterInfoS* printers_ = nullptr;
  uint32_t count_ = 0;
  ResultCode result_;
};

// Returns a context for the printer of that exact name, with the settings that its next job would have, or
// null when it is not ready.
platform::Handle CreatePrinterContext(const char16_t* name);

struct PageSize {
  uint32_t columns = 0, lines = 0;
  bool Holds(const PrintChoice& choice) const {
    return columns >= choice.least_columns && lines >= choice.least_lines;
  }
};
PageSize PageSizeWith(platform::Handle context, const std::u16string& face, uint32_t points);

// Shows the print dialog. Returns true when there are copies to print; the print font is selected then.
bool AskUser(PrintChoice& choice);

// These serve both the print dialog and the set-up dialog.
bool FillPrinterNames(WindowHandle dialog);  // returns false without a printer
std::u16string ChosenPrinter(WindowHandle dialog);
void ShowChosenPrinter(WindowHandle dialog);

// Ends the job after the printer has failed.
void StopJob();

}  // namespace printing
