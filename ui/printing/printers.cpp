// The installed printers, the current one, and the settings that a data instance keeps for each.
#include "ui/printing/printers.h"

#include "platform/memory.h"
#include "platform/text.h"
#include "program/runtime/instance.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"

using namespace platform;
using namespace printing;

static_assert(sizeof(_PrinterInfoS) == sizeof(PrinterInfo) &&
              offsetof(_PrinterInfoS, comment) == offsetof(PrinterInfo, comment));

namespace {

InstanceTable<_PrtDlgS> blocks;

class OpenedPrinter {
 public:
  explicit OpenedPrinter(const char16_t* name) { OpenPrinterW(name, handle_, nullptr); }
  ~OpenedPrinter() {
    if (handle_) ClosePrinter(handle_);
  }
  OpenedPrinter(const OpenedPrinter&) = delete;
  Handle handle() const { return handle_; }

 private:
  Handle handle_ = nullptr;
};

// Reads a printer's settings into a kernel block. Returns null after a failure.
DeviceMode* ReadDeviceMode(const char16_t* name) {
  const OpenedPrinter printer(name);
  if (!printer.handle()) return nullptr;
  const int32_t size = DocumentPropertiesW(ProgramMainWindow(), printer.handle(), name, nullptr, nullptr, 0);
  auto* mode = static_cast<DeviceMode*>(size > 0 ? MemAllocP(static_cast<uint32_t>(size)) : nullptr);
  if (!mode) return nullptr;
  if (DocumentPropertiesW(ProgramMainWindow(), printer.handle(), name, mode, nullptr, DM_OUT_BUFFER) >= 0)
    return mode;
  MemFreeF(mode);
  return nullptr;
}

_PrtSettingsS* FindOrAdd(const char16_t* name, const char16_t* output) {
  _PrtSettingsS* settings = PrtFindPrinterSettingsP(name, output);
  return settings ? settings : PrtAddPrinterSettingsP(name, output, nullptr);
}

// Returns the settings that a printer's next job has. If there are several records for it, the current one
// holds.
_PrtSettingsS* SettingsInUse(const char16_t* name) {
  _PrtSettingsS* current = Printers() ? Printers()->current : nullptr;
  return current && wcscmp(current->printer, name) == 0 ? current : FindOrAdd(name, nullptr);
}

struct Option {
  uint32_t bit;
  int16_t DeviceMode::*member;
  uint32_t replaces = 0;
};
constexpr Option kOptions[] = {
    {kPrtOrientation, &DeviceMode::orientation},
    {kPrtPaperSize, &DeviceMode::paper_size, kPrtPaperLength | kPrtPaperWidth},
    {kPrtPaperLength, &DeviceMode::paper_length, kPrtPaperSize},
    {kPrtPaperWidth, &DeviceMode::paper_width, kPrtPaperSize},
    {kPrtScale, &DeviceMode::scale},
    {kPrtCopies, &DeviceMode::copies},
    {kPrtPaperSource, &DeviceMode::default_source},
    {kPrtQuality, &DeviceMode::print_quality},
    {kPrtColour, &DeviceMode::color},
    {kPrtDuplex, &DeviceMode::duplex},
    {kPrtYResolution, &DeviceMode::y_resolution},
    {kPrtTrueType, &DeviceMode::truetype_option},
};

ResultCode SetOption(Handle printer, DeviceMode& mode, uint32_t bit, int32_t value) {
  const Option* option = std::ranges::find(kOptions, bit, &Option::bit);
  if (option == std::end(kOptions)) return kNotSupported;
  DeviceMode wanted = mode, possible;
  for (const Option& other : kOptions)
    if (option->replaces & other.bit) wanted.*other.member = 0;
  wanted.*option->member = static_cast<int16_t>(value);
  wanted.fields = (mode.fields & ~option->replaces) | bit;
  if (DocumentPropertiesW(nullptr, printer, nullptr, &possible, &wanted, DM_IN_BUFFER | DM_OUT_BUFFER) < 0)
    return kDeviceNotReady;
  if (possible.*option->member != value) return kNotSupported;
  mode = wanted;
  return kSuccess;
}

}  // namespace

_PrtDlgS::~_PrtDlgS() {
  if (print_font) DeleteObject(print_font);
  if (abort_dialog) DestroyWindow(abort_dialog);
}

ResultCode PrtDlgInitTaskF(uint32_t instance) { return blocks.Make(instance); }

namespace printing {

_PrtDlgS* Printers() { return blocks.Current(); }

InstalledPrinters::~InstalledPrinters() {
  if (printers_) MemFreeF(printers_);
}

const _PrinterInfoS* InstalledPrinters::Find(std::u16string_view name) const {
  for (const _PrinterInfoS& printer : All())
    if (EqualNoCase(printer.name, name)) return &printer;
  return nullptr;
}

Handle CreatePrinterContext(const char16_t* name) {
  const _PrtSettingsS* settings = SettingsInUse(name);
  if (!settings) return CreateDCW(name, name, nullptr, nullptr);
  return CreateDCW(name, name, settings->output, static_cast<const DeviceMode*>(settings->device_mode));
}

}  // namespace printing

ResultCode PrtEnumPrintersF(_PrinterInfoS** printers, uint32_t* count) {
  if (!printers || *printers || !count) return kBadParameter;
  constexpr uint32_t kAll = PRINTER_ENUM_LOCAL | PRINTER_ENUM_CONNECTIONS, kLevel = 2;
  uint32_t size = 0, found = 0;
  *count = 0;
  EnumPrintersW(kAll, nullptr, kLevel, nullptr, 0, size, found);
  if (size == 0) return kNotFound;
  void* block = MemAllocP(size);
  if (!block) return kOutOfMemory;
  const bool is_listed = EnumPrintersW(kAll, nullptr, kLevel, block, size, size, found);
  if (!is_listed || found == 0) {
    MemFreeF(block);
    return is_listed ? kNotFound : kProtectionViolation;
  }
  *printers = static_cast<_PrinterInfoS*>(block);
  *count = found;
  return kSuccess;
}

ResultCode PrtGetDefaultPrinterF(char16_t* name) {
  if (!name) return kBadParameter;
  name[0] = 0;
  PrintDialog dialog = {.owner = ProgramMainWindow(), .flags = PD_RETURNDEFAULT};
  if (!PrintDlgW(dialog)) return kBadParameter;
  if (dialog.device_mode) GlobalFree(dialog.device_mode);
  if (!dialog.device_names) return kNotFound;
  if (const void* block = GlobalLock(dialog.device_names)) {
    const uint16_t place = static_cast<const DeviceNames*>(block)->device;
    CopyCut(name, kPrinterNameSize, static_cast<const char16_t*>(block) + place);
    GlobalUnlock(dialog.device_names);
  }
  GlobalFree(dialog.device_names);
  return name[0] ? kSuccess : kNotFound;
}

ResultCode PrtGetCurPrinterNameF(char16_t* name) {
  _PrtDlgS* block = Printers();
  if (!name || !block) return kBadParameter;
  if (block->current) {
    CopyCut(name, kPrinterNameSize, block->current->printer);
    return kSuccess;
  }
  if (const ResultCode result = PrtGetDefaultPrinterF(name)) return result;
  block->current = FindOrAdd(name, nullptr);
  return kSuccess;
}

ResultCode PrtSelectPrinterF(const char16_t* name, const char16_t* output) {
  const InstalledPrinters installed;
  const _PrinterInfoS* printer = installed.Find(TextOrEmpty(name));
  if (!printer) return kNotFound;
  _PrtSettingsS* settings = FindOrAdd(printer->name, output);
  if (!settings) return kOutOfMemory;
  Printers()->current = settings;
  return kSuccess;
}

_PrtSettingsS* PrtAddPrinterSettingsP(const char16_t* name, const char16_t* output, void* device_mode) {
  _PrtDlgS* block = Printers();
  auto* settings = static_cast<_PrtSettingsS*>(name && block ? MemAllocP(sizeof(_PrtSettingsS)) : nullptr);
  if (!settings) return nullptr;
  CopyCut(settings->printer, name);
  CopyCut(settings->output, TextOrEmpty(output));
  settings->device_mode = device_mode ? device_mode : ReadDeviceMode(name);
  if (!settings->device_mode) {
    MemFreeF(settings);
    return nullptr;
  }
  settings->next = std::exchange(block->settings, settings);
  return settings;
}

_PrtSettingsS* PrtFindPrinterSettingsP(const char16_t* name, const char16_t* output) {
  if (!name || !Printers()) return nullptr;
  const std::u16string_view wanted = TrimRight({name, wcsnlen(name, kPrinterNameSize - 1)});
  for (_PrtSettingsS* settings = Printers()->settings; settings; settings = settings->next) {
    const bool has_output = !output || wcsncmp(settings->output, output, kPrinterOutputSize - 1) == 0;
    if (has_output && TrimRight(settings->printer) == wanted) return settings;
  }
  return nullptr;
}

ResultCode PrtSetupPrinterF(WindowHandle owner, const char16_t* name, uint32_t option, int32_t value) {
  char16_t current[kPrinterNameSize];
  if (TextOrEmpty(name).empty()) {
    if (const ResultCode result = PrtGetCurPrinterNameF(current)) return result;
    name = current;
  }
  const OpenedPrinter printer(name);
  if (!printer.handle()) return kNotFound;
  // Jobs look for their settings under the installed spelling.
  const InstalledPrinters installed;
  if (const _PrinterInfoS* spelt = installed.Find(name)) name = spelt->name;
  const _PrtSettingsS* settings = SettingsInUse(name);
  if (!settings) return kOutOfMemory;
  auto* mode = static_cast<DeviceMode*>(settings->device_mode);
  if (option != kPrtAskUser) return SetOption(printer.handle(), *mode, option, value);
  const int32_t answer = DocumentPropertiesW(owner ? owner : ProgramMainWindow(), printer.handle(), name,
                                             mode, mode, DM_IN_BUFFER | DM_IN_PROMPT | DM_OUT_BUFFER,
                                             EnvGetCurLangU() == 1 ? Language::kFrench : Language::kEnglish);
  return answer < 0 ? kDeviceNotReady : kSuccess;
}
