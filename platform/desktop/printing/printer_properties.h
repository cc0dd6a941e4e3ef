// The properties dialog of a printer, and the papers that it offers.
#pragma once

#include <functional>

#include "platform/desktop/test_hooks.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct Paper {
  int16_t number;
  const char16_t* name;
  int16_t width, length;  // tenths of a millimetre
};
inline constexpr Paper kPapers[] = {
    {DMPAPER_A4, u"A4", 2100, 2970},       {DMPAPER_A3, u"A3", 2970, 4200},
    {DMPAPER_A5, u"A5", 1480, 2100},       {DMPAPER_LETTER, u"Letter", 2159, 2794},
    {DMPAPER_LEGAL, u"Legal", 2159, 3556},
};

// Returns false when the user has cancelled the dialog; nothing has changed then. The folder is the printer's
// own and no part of a device mode: a new one goes to `keep_folder`, which returns whether that worked.
bool AskPrinterProperties(Language language, Handle owner, const Printer& printer, DeviceMode& mode,
                          const std::function<bool(const std::string& folder)>& keep_folder);

#pragma GCC visibility pop

}  // namespace platform
