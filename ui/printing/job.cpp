// Opening and closing a print job, and the table of the raw printer.
//
//   PRINTER.TBL: 260 entries of 16 bytes. 0 to 255 characters (not applied), 256 and 257 control sequences,
//   258 columns and lines as two little-endian numbers of 32 bits, 259 reserved.
#include <cstdio>
#include <cstring>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "platform/runtime_files.h"
#include "platform/text.h"
#include "program/runtime/instance.h"
#include "ui/printing/page.h"
#include "ui/printing/printers.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vs.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kDocumentNotEnded = Place(Module::PRTVPP, 1), kBadTableSize = Place(Module::PRTVPP, 2),
                   kTableNotRead = Place(Module::PRTVPP, 3), kBadSequence = Place(Module::PRTVPP, 4),
                   kBadTable = Place(Module::PRTVPP, 5);

constexpr uint32_t kEntrySize = 16, kTableSize = 260 * kEntrySize, kFirstSequence = 256, kSequences = 3,
                   kSizeEntry = 258;
constexpr PageSize kUsualRawSize = {132, 64};
constexpr uint32_t kMostPreviewCells = 32000, kMostCells = 1 << 24;
constexpr char16_t kUsualFace[] = u"Courier New";
constexpr uint32_t kUsualPoints = 10;

bool IsWatched() { return HasUserInterface() && !Program().redirection.display_text; }

// Gives back all that the job holds. A document that was not ended is discarded.
void Release(Page& page) {
  const Job job = std::exchange<Job>(page, {});
  page.table = {};
  if (job.raw_device) _close(job.raw_device);
  if (job.context) {
    AbortDoc(job.context);
    PrtReleasePrintFontV(job.context);
    DeleteDC(job.context);
  }
  if (job.preview) VsDelScrnF(job.preview);
  PrtCloseAbortDlgV();
}

ResultCode MakeCells(Page& page, PageSize size) {
  const uint64_t count = uint64_t{size.columns} * size.lines;
  if (count == 0) return kDeviceNotReady;
  if (count > kMostCells) return kOutOfMemory;
  page.cells.resize(count);
  page.columns = size.columns;
  page.lines = size.lines;
  return kSuccess;
}

// Opens a job. `prepare` gives the page its destination and its cells.
template <class Prepare>
ResultCode Open(Prepare prepare) {
  Page* page = CurrentPage();
  if (!page) return kNotOpened;
  if (page->is_open) return kAlreadyOpened;
  static_cast<Job&>(*page) = {};
  page->is_open = true;
  Printers()->abort_state = kPrtPrinting;
  Printers()->disk_is_full = false;
  if (const ResultCode result = prepare(*page)) {
    Release(*page);
    return result;
  }
  if (IsWatched()) PrtOpenAbortDlgV(page->context);
  if (PrgTriggerEventUl(kEventBeforePrinting, nullptr, nullptr) != 0) {
    PrtCloseVPPF(kPrtAbortSilently);
    return kProgrammerRefused;
  }
  PrtPrintStdHeaderF(nullptr);
  return kSuccess;
}

// Chooses the font when the user is not asked. Where the caller names no size, it is the usual one, or a
// smaller one in which the report fits.
void ChooseFont(PrintChoice& choice) {
  if (choice.face.empty()) choice.face = kUsualFace;
  if (choice.points == 0) {
    choice.points = kUsualPoints;
    while (choice.points > kLeastPoints &&
           !PageSizeWith(choice.context, choice.face, choice.points).Holds(choice))
      --choice.points;
  }
  PrtCreatePrintFontH(choice.context, choice.face.c_str(), choice.points);
}

ResultCode PreparePreview(Page& page, PageSize size, const PrintChoice& choice) {
  PrtReleasePrintFontV(page.context);
  DeleteDC(std::exchange(page.context, nullptr));
  size.columns = std::max(size.columns, choice.least_columns);
  size.lines =
      std::min(std::max(size.lines, choice.least_lines), kMostPreviewCells / std::max(size.columns, 1u));
  if (const ResultCode result = MakeCells(page, size)) return result;
  page.preview = VsCreateScrnH(size.columns, size.lines, kVsWraps);
  if (page.preview) return kSuccess;
  ErrDispOOMV();
  return kOutOfMemory;
}

ResultCode PreparePrinter(Page& page, const char16_t* document, bool asks, PrintChoice& choice) {
  char16_t name[kPrinterNameSize];
  if (const ResultCode result = PrtGetCurPrinterNameF(name)) return result;
  choice.printer = name;
  choice.context = CreatePrinterContext(name);
  if (!choice.context) return kDeviceNotReady;
  if (!asks) ChooseFont(choice);
  const bool is_refused = asks && !AskUser(choice);
  page.context = choice.context;
  if (is_refused) return kUserRefused;
  if (!Printers()->print_font) return kOutOfMemory;
  page.face = choice.face;
  page.points = choice.points;

  PageSize size;
  PrtGetVPPSizeV(page.context, &size.columns, &size.lines);
  if (choice.preview) return PreparePreview(page, size, choice);
  if (const ResultCode result = MakeCells(page, size)) return result;
  if (StartDocW(page.context, {document, nullptr, u"TEXT"}) > 0)
    return StartSheet(page) ? kSuccess : kAlreadyShown;
  FailJob(page);
  return kAlreadyShown;
}

ResultCode PrepareRawDevice(Page& page) {
  const int device = _wsopen(u"PRN", _O_WRONLY, _SH_DENYNO);
  if (device < 0) return kDeviceNotReady;
  page.raw_device = device;
  PrtReadXlateTblV();
  uint32_t given[2] = {};
  if (!page.table.empty()) std::memcpy(given, &page.table[kSizeEntry * kEntrySize], sizeof given);
  return MakeCells(page,
                   {given[0] ? given[0] : kUsualRawSize.columns, given[1] ? given[1] : kUsualRawSize.lines});
}

void EndDocument(Page& page) {
  EndSheet(page);
  if (!page.context || Printers()->abort_state != kPrtPrinting) return;
  if (const int32_t code = EndDoc(page.context); code <= 0 && Printers()->disk_is_full) {
    FailJob(page);
  } else if (code <= 0) {
    page.has_failed = true;
    StopJob();
    ReportAndBreak(kDocumentNotEnded, u"Code=%i", {code});
  }
  const std::u16string path = FinishedDocument(page.context);
  if (!path.empty()) SbarDispTxtV((TwoLanguages{u"Imprimé : ", u"Printed: "}.Now() + path).c_str());
}

}  // namespace

ResultCode PrtOpenVPPExF(const char16_t* document, bool ask, uint32_t least_columns, uint32_t least_lines,
                         const char16_t* face, uint32_t points, bool preview, bool draft, uint32_t* copies) {
  PrintChoice choice = {.may_change_printer = true,
                        .least_columns = least_columns,
                        .least_lines = least_lines,
                        .face = std::u16string(TrimRight(TextOrEmpty(face).substr(0, kPrtFaceLength))),
                        .points = points,
                        .draft = draft,
                        .preview = preview};
  const ResultCode result =
      Open([&](Page& page) { return PreparePrinter(page, document, ask && IsWatched(), choice); });
  Fill(copies, result == kSuccess ? choice.copies : 0);
  return result;
}

ResultCode PrtOpenVPPViaUsrF(const char16_t* document, uint32_t least_columns, uint32_t least_lines,
                             uint32_t* copies) {
  return PrtOpenVPPExF(document, true, least_columns, least_lines, nullptr, 0, false, false, copies);
}

ResultCode PrtOpenVPPF(const char16_t* document, const char16_t* face, uint32_t points, bool preview,
                       bool draft) {
  return PrtOpenVPPExF(document, false, 0, 0, face, points, preview, draft, nullptr);
}

ResultCode PrtDirectOpenF(const char16_t* document, const char16_t* face, uint32_t points) {
  return PrtOpenVPPF(document, face, points, false, false);
}

ResultCode PrtOpenVPPForPRNF() { return Open(PrepareRawDevice); }

ResultCode PrtCloseVPPF(uint32_t abort_code) {
  if (abort_code != kPrtFinish) PrtUserAbortV();
  Page* page = OpenPage();
  if (!page || std::exchange(page->is_closing, true)) return kNotFound;
  if (page->is_dirty) Flush(*page);
  if (!PrtIsAbortedB()) {
    PrtClearVPPV();
    PrgTriggerEventUl(kEventPrintingEnded, nullptr, nullptr);
  } else if (abort_code != kPrtAbortSilently) {
    PrgTriggerEventUl(kEventPrintingAborted, nullptr, nullptr);
  }
  if (page->context && Printers()->abort_state == kPrtPrinting) EndDocument(*page);
  const bool has_failed = page->has_failed;
  Release(*page);
  page->has_column_titles = false;
  return has_failed ? kAlreadyShown : kSuccess;
}

void PrtVppCleanUpTaskV(uint32_t flag) {
  if (flag == 0 && OpenPage()) PrtCloseVPPF(kPrtAbortSilently);
}

// ---- The table

void PrtReadXlateTblV() {
  Page* page = CurrentPage();
  if (!page) return;
  page->table = {};
  const int file = _wsopen(u"PRINTER.TBL", _O_RDONLY, _SH_DENYNO);
  if (file < 0) return;
  std::string table(kTableSize, 0);
  const int64_t size = _lseek(file, 0, SEEK_END);
  const bool is_read = _lseek(file, 0, SEEK_SET) == 0 && _read(file, table.data(), kTableSize) == kTableSize;
  _close(file);
  if (size != kTableSize)
    return ReportAndBreak(kBadTableSize, u"Size to save=%u, Saved=%u", {kTableSize, size});
  if (!is_read) return ReportAndBreak(kTableNotRead, u"%d", {kTableSize});
  page->table = std::move(table);
}

void PrtDelXlateTblV() {
  if (Page* page = CurrentPage()) page->table = {};
}

const char* PrtCnvChrPsz(uint32_t table, uint32_t code, uint32_t* length) {
  Fill(length, 0);
  if (table != kPrtControlSequences) {
    ReportAndBreak(kBadTable, u"Table=%u, Char=%u", {table, code});
    return nullptr;
  }
  if (code >= kSequences) {
    ReportAndBreak(kBadSequence, u"Char=%u", {code});
    code = 0;
  }
  const Page* page = CurrentPage();
  if (!page || page->table.empty()) return "";
  const char* sequence = &page->table[(kFirstSequence + code) * kEntrySize];
  Fill(length, strnlen(sequence, kEntrySize));
  return sequence;
}
