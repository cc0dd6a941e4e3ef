// Printers and documents.
//
//   CreateDCW -> StartDocW -> { StartPage, drawing, EndPage } ... -> EndDoc
//
// The device context owns its PrinterDevice, which holds the document that is open. The file is written under
// another name and gets its own when the document ends; whatever ends it earlier leaves no file.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <optional>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/printing/pdf.h"
#include "platform/desktop/printing/printer_properties.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"
#include "platform/memory.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

// ---- Printers

const Paper& FindPaper(int16_t number, const Paper& otherwise = kPapers[0]) {
  // The result may be `otherwise` itself, so callers must pass a paper that lives on; they pass
  // entries of kPapers. Without one, an unknown number gives A4, the first entry.
  for (const Paper& paper : kPapers)
    if (paper.number == number) return paper;
  return otherwise;
}

constexpr std::u16string_view kMark = u"Printer ";  // and the printer's name: a section of the settings
constexpr size_t kLongestName = 224;                // callers keep it in buffers of this size

Printer PrinterFromSettings(std::u16string_view section, std::u16string_view name) {
  Printer printer{.name = std::u16string(name), .folder = DesktopSetting(section, u"Folder")};
  printer.comment = Utf16(DesktopSetting(section, u"Comment"));
  printer.dots_per_inch = DesktopNumber(section, u"DotsPerInch", 72, 2400, printer.dots_per_inch);
  // The settings hold whole millimetres and the printer holds tenths: 5 becomes 50. The default is
  // divided first, so that it survives the multiplication.
  printer.margin = DesktopNumber(section, u"Margin", 0, 50, printer.margin / 10) * 10;
  printer.is_default = DesktopNumber(section, u"Default", 0, 1, 0);
  // The name must match an entry of the table exactly, including its case. Otherwise the printer
  // keeps its initial paper.
  const std::u16string paper_name = Utf16(DesktopSetting(section, u"Paper"));
  for (const Paper& paper : kPapers)
    if (paper_name == paper.name) printer.paper_size = paper.number;
  return printer;
}

std::vector<Printer> PrintersOfUser() {
  // The section "Printer Office" gives the printer "Office". Sections whose name would not fit
  // into the callers' buffers are skipped.
  std::vector<Printer> printers;
  for (const std::u16string& section : DesktopSections())
    if (section.starts_with(kMark) && section.size() <= kMark.size() + kLongestName)
      printers.push_back(PrinterFromSettings(section, std::u16string_view(section).substr(kMark.size())));
  // Without any section there is still one printer.
  if (printers.empty()) printers.push_back({.name = u"PDF"});
  // This is empty for a user without a home. The folder then stays empty too, and PrintFile
  // refuses to open a file.
  const std::string data = UserFolder("XDG_DATA_HOME", ".local/share");
  for (Printer& printer : printers) {
    if (printer.folder.empty() && !data.empty()) printer.folder = data + "/zqkrnl/printed";
    printer.port = Utf16(printer.folder);
  }
  // One printer is marked at the least, which PrintDlgW relies on. If several are marked, it takes
  // the first.
  if (std::none_of(printers.begin(), printers.end(),
                   [](const Printer& printer) { return printer.is_default; }))
    printers[0].is_default = true;
  return printers;
}

// The lock guards the two lists. It is held only for short accesses and never while the settings
// are read.
struct Printing {
  std::mutex lock;
  std::optional<std::vector<Printer>> printers;  // set by a test
  std::vector<std::shared_ptr<PrintJob>> jobs;
};
Printing& ThePrinting() {
  static Printing& printing = *new Printing;
  return printing;
}

// Returns copies, read afresh from the settings with each call, so a change there counts from the
// next call on.
std::vector<Printer> Printers() {
  {
    std::lock_guard lock(ThePrinting().lock);
    if (ThePrinting().printers) return *ThePrinting().printers;
  }
  return PrintersOfUser();
}

std::optional<Printer> FindPrinter(std::u16string_view name) {
  for (Printer& printer : Printers())
    if (EqualNoCase(printer.name, name)) return std::move(printer);
  return std::nullopt;
}

bool KeepFolder(const std::u16string& name, const std::string& folder) {
  // The lock lasts until the end of this `if` and is free again before the settings are changed.
  if (std::lock_guard lock(ThePrinting().lock); ThePrinting().printers) {
    for (Printer& printer : *ThePrinting().printers)
      if (printer.name == name) printer.folder = folder;
    return true;
  }
  // The name must be spelled as in the section. It is, because callers take it from a printer that
  // was found.
  return ChangeDesktopSetting(std::u16string(kMark) + name, u"Folder", folder);
}

// Guarded by DesktopLock. Only the name is kept, so that each use of a handle sees the present
// settings of the printer.
constinit HandleTable<std::u16string> open_printers{HandleKind::kPrinter};  // the names of open printers

// The name is copied under the lock, because another thread could close the handle. Nothing is
// returned for an unknown handle, nor for a printer that has vanished from the settings since it
// was opened.
std::optional<Printer> FindPrinter(Handle handle) {
  std::u16string name;
  {
    DesktopLock lock;
    const std::u16string* open = open_printers.Find(handle);
    if (!open) return std::nullopt;
    name = *open;
  }
  return FindPrinter(name);
}

// Writes the records first, and then their texts.
bool WriteRecords(const std::vector<Printer>& printers, void* buffer, uint32_t size, uint32_t& needed) {
  // Counts each text with its closing zero: "PDF" takes 4 units or 8 bytes. An empty comment is
  // counted as well although its pointer will be null, so the last bytes may stay unused.
  size_t units = 0;
  for (const Printer& printer : printers)
    for (const std::u16string* text : {&printer.name, &printer.port, &printer.driver, &printer.comment})
      units += text->size() + 1;
  needed = static_cast<uint32_t>(printers.size() * sizeof(PrinterInfo) + units * sizeof(char16_t));
  // `needed` is set already, so a caller can ask for it with a size of 0. Without printers it is
  // 0, and even a null buffer passes.
  if (size < needed) return Fail(kErrorInsufficientBuffer);
  auto record = static_cast<PrinterInfo*>(buffer);
  // The texts begin right behind the last record, where any address suits their smaller units.
  auto texts = reinterpret_cast<char16_t*>(record + printers.size());
  auto copy = [&](const std::u16string& text) {
    char16_t* start = texts;
    texts = std::copy_n(text.c_str(), text.size() + 1, texts);
    return start;
  };
  for (const Printer& printer : printers)
    *record++ = {copy(printer.name), copy(printer.port), copy(printer.driver),
                 printer.comment.empty() ? nullptr : copy(printer.comment)};
  return true;
}

DeviceMode ModeOf(const Printer& printer) {
  DeviceMode mode{.fields = DM_ORIENTATION | DM_PAPERSIZE | DM_SCALE | DM_COPIES | DM_PRINTQUALITY | DM_COLOR,
                  .orientation = DMORIENT_PORTRAIT,
                  .paper_size = printer.paper_size,
                  .scale = 100,
                  .copies = 1,
                  .print_quality = static_cast<int16_t>(printer.dots_per_inch),
                  .color = 2};
  // At most 31 units are copied into the zeroed field, so a longer name is cut and still ends with
  // a zero.
  printer.name.copy(mode.device_name, std::size(mode.device_name) - 1);
  return mode;
}

// Brings a program's mode to what the printer can do. Orientation, width and length pass through
// unchanged; LayoutOf looks after them.
DeviceMode AsObeyed(const Printer& printer, DeviceMode mode) {
  mode.scale = 100;
  mode.copies = 1;
  // An unknown paper becomes the printer's: 77 turns into 8 when that is A3.
  if (mode.fields & DM_PAPERSIZE)
    mode.paper_size = FindPaper(mode.paper_size, FindPaper(printer.paper_size)).number;
  return mode;
}

// ---- Documents

PageLayout LayoutOf(const Printer& printer, const DeviceMode& mode) {
  // Members whose bit is not set hold no meaning, so each is read only after this test.
  auto has = [&](uint32_t field) { return (mode.fields & field) != 0; };
  const Paper& own = FindPaper(printer.paper_size);
  const Paper& paper = has(DM_PAPERSIZE) ? FindPaper(mode.paper_size, own) : own;
  // Width and length replace the paper's independently of each other, and a value of 0 or less
  // does not count.
  int32_t width = has(DM_PAPERWIDTH) && mode.paper_width > 0 ? mode.paper_width : paper.width;
  int32_t height = has(DM_PAPERLENGTH) && mode.paper_length > 0 ? mode.paper_length : paper.length;
  // The sides are swapped after that, so a size set by the program is turned as well.
  if (has(DM_ORIENTATION) && mode.orientation == DMORIENT_LANDSCAPE) std::swap(width, height);
  // An inch has 254 tenths of a millimetre. The 2100 of A4 at 600 dots per inch are 4960.6,
  // rounded to 4961.
  auto dots = [&](int32_t length) { return MulDiv(length, printer.dots_per_inch, 254); };
  // With a quarter of each side as the limit, at least half of the paper remains for the canvas in
  // both directions, however small it is.
  const int32_t margin = std::min({printer.margin, width / 4, height / 4});
  return {printer.dots_per_inch, dots(width), dots(height), dots(margin), dots(margin)};
}

// Makes a file name of a document's name: "Order 7/2: \"new\"" becomes "Order 72 new". Date, counter and
// ending still fit after it.
std::string FileNameOf(std::u16string_view document) {
  constexpr std::u16string_view kForbidden = u"\\/:*?\"<>|";
  constexpr size_t kMostUnits = 80, kMostBytes = 200;
  std::u16string name;
  for (char16_t c : document) {
    // A leading period would make a hidden file. Both tests look at what has been kept so far, so
    // "..  plan" becomes "plan".
    const bool would_hide_it = c == u'.' && name.empty();
    const bool is_leading_blank = c == u' ' && name.empty();
    const bool is_control = c < u' ' || (c >= 0x7F && c < 0xA0);
    if (!is_control && kForbidden.find(c) == kForbidden.npos && !would_hide_it && !is_leading_blank)
      name += c;
  }
  // Cutting can leave a blank at the end or split a character that takes two units. Only names
  // that are not empty may be asked, which the loop below ensures by its order.
  auto ends_badly = [&] { return name.back() == u' ' || IsFirstHalf(name.back()); };
  // Units are limited first and bytes afterwards: 80 characters of three bytes make 240, so 66 of
  // them remain with 198 bytes.
  name.resize(std::min(name.size(), kMostUnits));
  while (!name.empty() && (ends_badly() || Utf8(name).size() > kMostBytes)) name.pop_back();
  // A name of nothing but forbidden characters still needs some file name.
  return name.empty() ? "document" : Utf8(name);
}

std::string TimeForFileName() {
  const SystemTime now = GetLocalTime();
  char text[64];
  // Periods stand between hours, minutes and seconds because FileNameOf rules out colons. The year
  // comes first, so sorting by name sorts by time.
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d.%02d.%02d", now.year, now.month, now.day, now.hour,
                now.minute, now.second);
  return text;
}

// The file of one document. It is either nameless or has a temporary name in the same folder, and
// only Finish gives it the final one. Being destroyed earlier removes it.
class PrintFile {
 public:
  explicit PrintFile(std::string folder) : folder_(std::move(folder)) {
    if (folder_.empty()) return;  // the user has no home
    std::error_code error;
    // An error here is not looked at, since the opening below fails without the folder.
    std::filesystem::create_directories(folder_, error);
    // A file without a name leaves nothing, however the process ends. Some file systems know no such files.
    if (!pretend_simple_file_system)
      descriptor_ = open(folder_.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0600);
    if (descriptor_ >= 0) return;
    // The temporary file is in the target folder, so that the later renaming stays within one file
    // system. That `unfinished_` has a value tells TakeName which way to go.
    unfinished_ = folder_ + "/document" + NewFileSuffix();
    descriptor_ = open(unfinished_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  }
  PrintFile(const PrintFile&) = delete;
  ~PrintFile() {
    // The descriptor is -1 when nothing could be opened or Finish has closed the file. A finished
    // document is therefore left alone.
    if (descriptor_ < 0) return;
    close(descriptor_);
    unlink(unfinished_.c_str());
  }
  bool IsOpen() const { return descriptor_ >= 0; }

  bool Write(std::span<const uint8_t> bytes) {
    // A planned failure leaves an error number like a real one, so AbortCode tells the abort
    // procedure the same as it would for a full disk.
    if (const Verdict verdict = Planned(Operation::kSpooler); verdict.fails) {
      errno_ = verdict.error == kErrorDiskFull ? ENOSPC : EIO;
      return false;
    }
    // The system may take only part of the bytes, or be interrupted by a signal before it has
    // taken any. Both cases lead to another round.
    while (!bytes.empty()) {
      const ssize_t written = write(descriptor_, bytes.data(), bytes.size());
      if (written > 0) {
        bytes = bytes.subspan(static_cast<size_t>(written));
      } else if (errno != EINTR) {
        errno_ = errno;
        return false;
      }
    }
    return true;
  }

  // Gives the file its name, with a number where others have it already. Returns the path, or nothing for a
  // failure.
  std::string Finish(const std::string& name) {
    // The second document of a name becomes "name (2).pdf", and so on up to 9999.
    for (int number = 1; number < 10000; ++number) {
      const std::string path =
          folder_ + "/" + name + (number > 1 ? " (" + std::to_string(number) + ")" : "") + ".pdf";
      const bool has_name = TakeName(path);
      // Only a name that is taken leads to the next number. Any other error would come back with
      // each of them.
      if (!has_name && errno == EEXIST) continue;
      // Closing can be the first to report that data was not stored, so it counts as part of
      // writing. The descriptor is given up before that, and the destructor will not close it
      // again.
      if (has_name && close(std::exchange(descriptor_, -1)) == 0) return path;
      // The error is kept before `unlink`, which could replace it; AbortCode needs it afterwards.
      errno_ = errno;
      if (has_name) unlink(path.c_str());
      return {};
    }
    return {};
  }

  // A used-up quota counts as a full disk. Everything else is a general error, also when no error
  // number was noted.
  int32_t AbortCode() const { return errno_ == ENOSPC || errno_ == EDQUOT ? SP_OUTOFDISK : SP_ERROR; }

 private:
  // Gives the file this name, unless another file has it.
  bool TakeName(const std::string& path) const {
    if (unfinished_.empty()) {
      // A nameless file can be linked through its entry in /proc. That is a symbolic link, so it
      // has to be followed. Linking never replaces a file but fails with EEXIST, which Finish
      // waits for.
      const std::string file = "/proc/self/fd/" + std::to_string(descriptor_);
      return linkat(AT_FDCWD, file.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
    }
    // Renaming would silently replace a file of that name. So an empty file takes the name first,
    // which fails if another has it, and the renaming then replaces only this one.
    const int place = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (place < 0) return false;
    close(place);
    if (rename(unfinished_.c_str(), path.c_str()) == 0) return true;
    // Finish decides by this number whether to try another name, so the clean-up must not change
    // it.
    const int error = errno;
    unlink(path.c_str());
    errno = error;
    return false;
  }

  const std::string folder_;
  std::string unfinished_;  // the name of the unfinished file; empty when it has none
  int descriptor_ = -1;
  int errno_ = 0;
};

// Returns the font that a page begins with: Courier New at 10 points, whatever the printer's resolution.
LogFont FreshFont(const Printer& printer) {
  // At 600 dots per inch the height is -83. A negative height gives the size of the characters
  // themselves, without the space above them in the line.
  return {.height = -MulDiv(10, printer.dots_per_inch, 72),
          .pitch_and_family = FIXED_PITCH,
          .face = u"Courier New"};
}

constexpr int32_t kDone = 1, kFailed = -1;

}  // namespace

// What a printer context knows beyond other contexts. Printer and mode are copies from CreateDCW,
// so later changes of the settings do not reach it. Layout and font are computed from these two
// and must be declared after them.
struct PrinterDevice {
  const Printer printer;
  const DeviceMode mode;
  const PageLayout layout = LayoutOf(printer, mode);
  const Handle font = AddDrawingObject(FreshFont(printer));  // what a page begins with
  AbortProcedure ask = nullptr;

  // No document is open, one is open between its pages, or a page is being drawn. The functions
  // below accept only the state that they follow on.
  enum { kIdle, kDocument, kPage } state = kIdle;
  std::u16string name;
  std::string finished_document;
  std::unique_ptr<PrintFile> file;
  std::shared_ptr<PdfDocument> document;  // writes to the file
  std::shared_ptr<PrintJob> job;          // for tests; null when nothing is recorded
  // How many drawing calls of the context already belong to earlier pages or came before the
  // document.
  size_t noted_calls = 0;

  PrinterDevice(const Printer& a_printer, const DeviceMode& a_mode) : printer(a_printer), mode(a_mode) {}
  ~PrinterDevice() {
    GiveUp();
    DeleteObject(font);
  }
  // The document goes first because its writer refers to the file. An open canvas shares the
  // document, so it must be taken off the context before this. After a successful EndDoc nothing
  // is lost here: the file has its name, and the job is no longer open.
  void GiveUp() {
    document = nullptr;
    file = nullptr;
    state = kIdle;
    if (job && job->state == PrintJob::kOpen) job->state = PrintJob::kAborted;
  }
  // Returns false when the document is to be cancelled. The abort procedure handles messages of the thread
  // and may end anything.
  bool MayGoOn(Handle context, int32_t code) const { return !ask || ask(context, code); }
  int32_t FailWriting(Handle context) {
    // The code has to be read before GiveUp deletes the file. The procedure is called last and
    // only informed: its answer changes nothing, and it may already start anew or delete the
    // context.
    const int32_t code = file->AbortCode();
    GiveUp();
    MayGoOn(context, code);
    return kFailed;
  }
  void NotePage(Handle context) {
    if (!job) return;
    // This is the whole record of the context, so the calls noted before are removed. With 5 noted
    // and 8 in the record, the page gets 3 and the count becomes 8. The minimum covers a record
    // that has become shorter.
    std::vector<DrawingCall> calls = DrawingCalls(context);
    calls.erase(calls.begin(), calls.begin() + static_cast<ptrdiff_t>(std::min(noted_calls, calls.size())));
    noted_calls += calls.size();
    job->pages.push_back(std::move(calls));
  }
};

namespace {

// Returns the device of a page's context. It is shared, so that it outlives the context when a callback
// deletes that.
std::shared_ptr<PrinterDevice> FindDevice(Handle context) {
  // Null for an unknown context and for one that belongs to no printer.
  const DeviceContext* dc = FindDeviceContext(context);
  return dc ? dc->printer : nullptr;
}

}  // namespace

void ResetPrinting(std::vector<std::string>& left_open) {
  DestroyOwnWindows();  // their procedures close what they hold
  {
    DesktopLock lock;
    // Only what is still open after the windows are gone was really left open.
    open_printers.CloseLeftOpen("printer", left_open);
  }
  std::lock_guard lock(ThePrinting().lock);
  ThePrinting().printers.reset();
  ThePrinting().jobs.clear();
}

// ---- Printers

bool EnumPrintersW(uint32_t flags, std::nullptr_t, uint32_t level, void* buffer, uint32_t size,
                   uint32_t& needed, uint32_t& count) {
  // Both numbers are set on every way out, so a caller never reads old values after a failure.
  needed = count = 0;
  if (level != 2 || Planned(Operation::kEnumPrinters).fails) return false;
  // Without the flag for local printers the list is empty, which succeeds with 0 bytes.
  const std::vector<Printer> printers = flags & PRINTER_ENUM_LOCAL ? Printers() : std::vector<Printer>();
  if (!WriteRecords(printers, buffer, size, needed)) return false;
  count = static_cast<uint32_t>(printers.size());
  return true;
}

bool OpenPrinterW(const char16_t* name, Handle& printer, std::nullptr_t) {
  printer = nullptr;
  // The printer is looked up before the lock is taken, so no settings are read under it.
  const auto found = name ? FindPrinter(name) : std::nullopt;
  if (!found || Planned(Operation::kOpenPrinter, name).fails) return false;
  DesktopLock lock;
  // Keeps the name as the settings spell it, not as the caller typed it. KeepFolder compares it
  // exactly.
  printer = open_printers.Add(std::make_unique<std::u16string>(found->name));
  return printer != nullptr;
}

bool ClosePrinter(Handle printer) {
  DesktopLock lock;
  return open_printers.Remove(printer) != nullptr;
}

int32_t DocumentPropertiesW(Handle owner, Handle handle, const char16_t*, DeviceMode* out,
                            const DeviceMode* in, uint32_t mode, Language language) {
  // Everything works on a fresh copy of the printer, so a folder chosen in an earlier dialog is
  // already in it.
  const auto printer = FindPrinter(handle);
  if (!printer || Planned(Operation::kDeviceMode, printer->name).fails) return kFailed;
  if (mode == 0) return sizeof(DeviceMode);
  if (!(mode & DM_OUT_BUFFER) || !out) return kFailed;
  const bool asks = mode & DM_IN_PROMPT;
  // A mode that comes in without its flag is ignored in favour of the printer's own settings.
  DeviceMode chosen = mode & DM_IN_BUFFER && in ? *in : ModeOf(*printer);
  // The dialog gets the mode unadjusted, so it can show an unknown paper as a custom size.
  if (!asks) chosen = AsObeyed(*printer, chosen);
  const auto keep_folder = [&](const std::string& folder) { return KeepFolder(printer->name, folder); };
  // The dialog works on the local copy, so `out` keeps its content when the user cancels.
  if (asks && !AskPrinterProperties(language, owner, *printer, chosen, keep_folder)) return IDCANCEL;
  *out = chosen;
  return IDOK;
}

bool PrintDlgW(PrintDialog& dialog) {
  dialog.device_mode = dialog.device_names = nullptr;
  // Other flags, even together with this one, are refused, as there is no dialog to show.
  if (dialog.flags != PD_RETURNDEFAULT || Planned(Operation::kDefaultPrinter).fails) return false;
  const std::vector<Printer> printers = Printers();
  const auto printer =
      std::find_if(printers.begin(), printers.end(), [](const Printer& one) { return one.is_default; });
  if (printer == printers.end()) return true;

  std::u16string texts;
  DeviceNames names{.is_default = 1};
  auto add = [&](uint16_t& place, const std::u16string& text) {
    // Places count from the start of the block. The four numbers before the texts take 4 units, so
    // the driver stands at 4; if it has 3 units, the device follows at 4 + 3 + 1 = 8.
    place = static_cast<uint16_t>(sizeof names / sizeof(char16_t) + texts.size());
    texts.append(text) += u'\0';
  };
  add(names.driver, printer->driver);
  add(names.device, printer->name);
  add(names.output, printer->port);
  const DeviceMode mode = ModeOf(*printer);
  dialog.device_mode = GlobalAlloc(GMEM_MOVEABLE, sizeof mode);
  dialog.device_names = GlobalAlloc(GMEM_MOVEABLE, sizeof names + texts.size() * sizeof(char16_t));
  // The caller gets both handles or none, so after a failure it has nothing to free.
  if (!dialog.device_mode || !dialog.device_names) {
    GlobalFree(std::exchange(dialog.device_mode, nullptr));
    GlobalFree(std::exchange(dialog.device_names, nullptr));
    return false;
  }
  std::memcpy(GlobalLock(dialog.device_mode), &mode, sizeof mode);
  GlobalUnlock(dialog.device_mode);
  auto block = static_cast<uint8_t*>(GlobalLock(dialog.device_names));
  std::memcpy(block, &names, sizeof names);
  std::memcpy(block + sizeof names, texts.data(), texts.size() * sizeof(char16_t));
  GlobalUnlock(dialog.device_names);
  return true;
}

// ---- Documents

Handle CreateDCW(const char16_t*, const char16_t* name, const char16_t*, const DeviceMode* mode) {
  const auto printer = name ? FindPrinter(name) : std::nullopt;
  if (!printer || !printer->is_ready) return nullptr;
  DeviceContext dc;
  // The mode is kept as the program gave it; LayoutOf replaces an unknown paper when the page is
  // measured.
  dc.printer = std::make_shared<PrinterDevice>(*printer, mode ? *mode : ModeOf(*printer));
  const PageLayout& layout = dc.printer->layout;
  // The margin is the same on all sides. A4 at 600 dots per inch with 5 mm has margins of 118 dots
  // and a canvas 4961 - 236 = 4725 wide.
  const int32_t width = layout.width - 2 * layout.left, height = layout.height - 2 * layout.top;
  // The origin is the inner corner of the margins, which matches the shift in the PDF.
  dc.visible = Region(Rect{0, 0, width, height});
  DeviceTraits traits = printer->traits;
  traits.caps.insert({{HORZRES, width},
                      {VERTRES, height},
                      {LOGPIXELSX, layout.dots_per_inch},
                      {LOGPIXELSY, layout.dots_per_inch}});
  dc.traits = std::make_shared<const DeviceTraits>(std::move(traits));
  // The font is read first, while `dc` still has its device; the second initializer moves it away.
  const Handle font = dc.printer->font, context = AddDeviceContext(std::move(dc));
  SelectObject(context, font);
  return context;
}

int32_t StartDocW(Handle context, const DocumentInfo& info) {
  const auto device = FindDevice(context);
  // A context holds one document at a time, so the last one must be finished or aborted first.
  if (!device || device->state != PrinterDevice::kIdle || Planned(Operation::kStartDocument).fails)
    return kFailed;
  device->name = info.name ? info.name : u"";
  device->file = std::make_unique<PrintFile>(device->printer.folder);
  // The writer keeps this reference. It stays valid because the file is on the heap and GiveUp
  // drops the document before it.
  PrintFile& file = *device->file;
  if (file.IsOpen())
    device->document =
        BeginPdf(device->name, device->layout, [&file](auto bytes) { return file.Write(bytes); });
  // One check serves both failures: with a file that did not open, no document was begun. GiveUp
  // also removes a file that was made in vain.
  if (!device->document) {
    device->GiveUp();
    return kFailed;
  }
  device->state = PrinterDevice::kDocument;
  // The job of an earlier document stays in the list for the tests but is no longer changed from
  // here.
  device->job = nullptr;
  if (IsRecordingDrawing()) {
    device->job = std::make_shared<PrintJob>(
        PrintJob{device->name, device->printer.name, device->mode, {}, PrintJob::kOpen, {}});
    // What was drawn on the context before the document must not appear on its first page.
    device->noted_calls = DrawingCalls(context).size();
    std::lock_guard lock(ThePrinting().lock);
    ThePrinting().jobs.push_back(device->job);
  }
  return kDone;
}

int32_t StartPage(Handle context) {
  const auto device = FindDevice(context);
  if (!device || device->state != PrinterDevice::kDocument || Planned(Operation::kStartPage).fails)
    return kFailed;
  device->state = PrinterDevice::kPage;
  DeviceContext& dc = *FindDeviceContext(context);
  // Drawing reaches the document only from here until EndPage takes the canvas off again.
  dc.canvas = device->document;
  dc.state.text_color = FreshState().text_color;
  dc.state.background_color = FreshState().background_color;
  SelectObject(context, device->font);
  return kDone;
}

int32_t EndPage(Handle context) {
  // Holding the device keeps it alive when the abort procedure deletes the context.
  const auto device = FindDevice(context);
  if (!device || device->state != PrinterDevice::kPage) return kFailed;
  // The context is brought back to the state between pages before the procedure is called, since
  // that may abort the document or delete the context.
  FindDeviceContext(context)->canvas = nullptr;
  device->state = PrinterDevice::kDocument;
  device->NotePage(context);
  if (!device->document->EndPage()) return device->FailWriting(context);
  // This planned failure leaves the document open, unlike a failed write, which gives it up.
  if (Planned(Operation::kEndPage).fails) return kFailed;
  if (!device->MayGoOn(context, 0)) device->GiveUp();
  return kDone;  // a page that was cancelled did not fail
}

int32_t EndDoc(Handle context) {
  const auto device = FindDevice(context);
  if (!device || device->state != PrinterDevice::kDocument) return kFailed;
  // The remaining bytes are written before anything else, so a full disk is noticed while the file
  // still has no final name.
  if (!device->document->End()) return device->FailWriting(context);
  const bool fails = Planned(Operation::kEndDocument).fails;
  // The procedure is asked before the file gets its name, so a cancelled document never appears in
  // the folder.
  const bool is_cancelled = !fails && !device->MayGoOn(context, 0);
  if (fails || is_cancelled) device->GiveUp();
  // The procedure may have aborted the document or deleted the context, and then there is nothing
  // to name. Cancelling counts as success, as in EndPage.
  if (!device->file || !FindDeviceContext(context)) return fails ? kFailed : kDone;  // given up meanwhile

  const std::string path = device->file->Finish(FileNameOf(device->name) + " " + TimeForFileName());
  if (path.empty()) return device->FailWriting(context);
  // This outlives GiveUp and later failures; only the next finished document replaces it.
  device->finished_document = path;
  if (device->job) {
    device->job->file = path;
    // The state is set before GiveUp, which would mark a job that is still open as aborted.
    device->job->state = PrintJob::kFinished;
  }
  device->GiveUp();
  return kDone;
}

std::u16string FinishedDocument(Handle context) {
  const auto device = FindDevice(context);
  return device ? Utf16(device->finished_document) : u"";
}

int32_t AbortDoc(Handle context) {
  const auto device = FindDevice(context);
  if (!device || device->state == PrinterDevice::kIdle) return kFailed;
  // The canvas shares the document. Left in place, it would keep it alive after its file is gone.
  FindDeviceContext(context)->canvas = nullptr;
  device->GiveUp();
  return kDone;
}

int32_t SetAbortProc(Handle context, AbortProcedure procedure) {
  const auto device = FindDevice(context);
  if (!device) return kFailed;
  // Stays set for all later documents of the context. With null, MayGoOn agrees without asking.
  device->ask = procedure;
  return kDone;
}

// ---- For tests

void SetPrinters(std::vector<Printer> printers) {
  std::lock_guard lock(ThePrinting().lock);
  ThePrinting().printers = std::move(printers);
}

// Copies the jobs, so what a test holds does not change when printing goes on.
std::vector<PrintJob> PrintJobs() {
  std::lock_guard lock(ThePrinting().lock);
  std::vector<PrintJob> jobs;
  for (const auto& job : ThePrinting().jobs) jobs.push_back(*job);
  return jobs;
}

}  // namespace platform
