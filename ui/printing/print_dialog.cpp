// The print dialog: the printer, a fixed-pitch font in which the report fits the page, and the options.
#include <bitset>

#include "environment/windows/dialog_base.h"
#include "foundation/errors/messages.h"
#include "program/runtime/instance.h"
#include "resources/printing.h"
#include "siblings/window_utilities.h"
#include "ui/printing/control_messages.h"
#include "ui/printing/printers.h"
#include "zqkrnl/err.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace printing;

namespace {

constexpr int64_t kAccepted = 0, kRefused = 1;
constexpr int32_t kMostCopies = 99;
constexpr uint32_t kMostProposedPoints = 12;

using Sizes = std::bitset<kMostPoints + 1>;  // the bit of each size in points that a face has

// Calls `visit` with each font that suits printing, of one face or, for an empty one, of all, until it
// returns false.
template <class Visit>
void VisitPrintFonts(Handle context, std::u16string_view face, Visit visit) {
  LogFont wanted = {.character_set = DEFAULT_CHARSET};
  CopyCut(wanted.face, face);
  const auto filter = [](const LogFont& font, const TextMetrics& metrics, uint32_t type, int64_t value) {
    const bool suits = type & (TRUETYPE_FONTTYPE | DEVICE_FONTTYPE) && font.pitch_and_family & FIXED_PITCH &&
                       font.character_set != SYMBOL_CHARSET;
    return int32_t{!suits || (*reinterpret_cast<Visit*>(value))(font, metrics, type)};
  };
  EnumFontFamiliesExW(context, wanted, filter, reinterpret_cast<int64_t>(&visit), 0);
}

Sizes SizesOf(Handle context, std::u16string_view face) {
  Sizes sizes;
  if (GetDeviceCaps(context, TEXTCAPS) & (TC_SA_CONTIN | TC_SF_X_YINDEP)) return sizes.set();
  VisitPrintFonts(context, face, [&](const LogFont& font, const TextMetrics&, uint32_t type) {
    if (!(type & RASTER_FONTTYPE)) {
      sizes.set();
      return false;
    }
    const uint32_t points = WutCnvPixToPtU(context, std::abs(font.height));
    if (points <= kMostPoints) sizes.set(points);
    return true;
  });
  return sizes;
}

std::u16string PaddedFace(const char16_t* face) {
  std::u16string padded(face, wcsnlen(face, kPrtFaceLength));
  padded.resize(kPrtFaceLength, u' ');
  return padded;
}

class Dialog {
 public:
  Dialog(WindowHandle window, PrintChoice& choice) : window_(window), choice_(choice) {}

  void Open() {
    FillPrinterNames(window_);
    SelectPrinterOfContext();
    EnableWindow(GetDlgItem(window_, kPrinterNames), choice_.may_change_printer);
    SetDlgItemTextW(window_, kPrintCopies, u"1");
    // Nobody means to type more than two digits.
    SendDlgItemMessageW(window_, kPrintCopies, EM_LIMITTEXT, 2, 0);
    siblings::WndUtilAttachUpDown(GetDlgItem(window_, kPrintCopies), kPrintCopiesArrows, 0, kMostCopies);
    FillFaces();
  }

  void Obey(int32_t id, uint32_t notice) {
    if (id == IDOK) Accept();
    if (id == IDCANCEL) EndDialog(window_, kRefused);
    if (id == kPrinterNames && notice == CBN_SELCHANGE) ChangePrinter();
    if (id == kPrintFaces && notice == LBN_SELCHANGE) ChooseSize();
    if (id == kPrintSizes && notice == LBN_SELCHANGE) ShowPageSize();
    if (id == kPrintDraft || id == kPrintToScreen) ToggleCheckBox(window_, id);
  }

 private:
  std::u16string Selected(int32_t id) const {
    const Handle list = GetDlgItem(window_, id);
    return std::u16string(TrimRight(ListRow(list, Send(list, LB_GETCURSEL))));
  }

  // Takes the face and size that are selected. Returns false while one of them is not.
  bool ReadFont() {
    choice_.face = Selected(kPrintFaces);
    choice_.points = static_cast<uint32_t>(_wtoi(Selected(kPrintSizes).c_str()));
    return !choice_.face.empty() && choice_.points != 0;
  }

  void SelectPrinterOfContext() {
    const Handle names = GetDlgItem(window_, kPrinterNames);
    const int64_t row = Send(names, CB_FINDSTRINGEXACT, -1, choice_.printer.c_str());
    if (row != CB_ERR) Send(names, CB_SETCURSEL, row);
    ShowChosenPrinter(window_);
  }

  void ChangePrinter() {
    const std::u16string name = ChosenPrinter(window_);
    if (!choice_.may_change_printer || name == choice_.printer) return;
    if (const Handle context = CreatePrinterContext(name.c_str())) {
      DeleteDC(std::exchange(choice_.context, context));
      choice_.printer = name;
      FillFaces();
    } else {
      ErrDispVAErrWithAtomV(kNotReadyAtom, kIconExclamation);
    }
    SelectPrinterOfContext();
  }

  void FillFaces() {
    const Handle faces = GetDlgItem(window_, kPrintFaces);
    Send(faces, LB_RESETCONTENT);
    VisitPrintFonts(choice_.context, u"", [&](const LogFont& font, const TextMetrics&, uint32_t) {
      const std::u16string face = PaddedFace(font.face);
      if (!WutFindListBoxStrU(window_, kPrintFaces, face.c_str())) Send(faces, LB_ADDSTRING, 0, face.c_str());
      return true;
    });
    char16_t present[kPrtFaceLength + 1] = {};
    GetTextFaceW(choice_.context, std::size(present), present);
    const uint32_t place = WutFindListBoxStrU(window_, kPrintFaces, PaddedFace(present).c_str());
    Send(faces, LB_SETCURSEL, place ? place - 1 : 0);
    ChooseSize();
  }

  // Lists the sizes of the face, and selects the one before the first that is too large for the page, or for
  // anybody to want it.
  void ChooseSize() {
    const Handle list = GetDlgItem(window_, kPrintSizes);
    const std::u16string face = Selected(kPrintFaces);
    const Sizes sizes = face.empty() ? Sizes() : SizesOf(choice_.context, face);
    Send(list, LB_RESETCONTENT);
    int64_t chosen = LB_ERR;
    bool fits = true;
    for (uint32_t points = kLeastPoints; points <= kMostPoints; ++points) {
      if (!sizes[points]) continue;
      const int64_t row = Send(list, LB_ADDSTRING, 0, Decimal(points).c_str());
      fits = fits && PageSizeWith(choice_.context, face, points).Holds(choice_);
      if (fits && (points <= kMostProposedPoints || chosen == LB_ERR)) chosen = row;
    }
    Send(list, LB_SETCURSEL, chosen);
    ShowPageSize();
  }

  void ShowPageSize() {
    const bool is_chosen = ReadFont();
    const PageSize size =
        is_chosen ? PageSizeWith(choice_.context, choice_.face, choice_.points) : PageSize();
    const auto show = [&](int32_t id, uint32_t count, uint32_t least) {
      char16_t text[40] = {};
      if (is_chosen) FormatText(text, std::size(text), u"%d (min : %d)", count, least);
      SetDlgItemTextW(window_, id, text);
    };
    show(kPrintColumns, size.columns, choice_.least_columns);
    show(kPrintLines, size.lines, choice_.least_lines);
  }

  void Accept() {
    const bool is_chosen = ReadFont();
    const PageSize size =
        is_chosen ? PageSizeWith(choice_.context, choice_.face, choice_.points) : PageSize();
    if (!is_chosen || size.columns < choice_.least_columns) {
      ShowMessage(kTooFewColumnsMessage, {choice_.least_columns});
    } else if (size.lines < choice_.least_lines) {
      ShowMessage(kTooFewLinesMessage, {choice_.least_lines});
    } else {
      choice_.draft = IsDlgButtonChecked(window_, kPrintDraft);
      choice_.preview = IsDlgButtonChecked(window_, kPrintToScreen);
      choice_.copies = GetDlgItemInt(window_, kPrintCopies, nullptr, false);
      EndDialog(window_, kAccepted);
    }
  }

  const WindowHandle window_;
  PrintChoice& choice_;
};

}  // namespace

bool printing::AskUser(PrintChoice& choice) {
  const std::u16string first_printer = choice.printer;
  PrintChoice* outer = std::exchange(Printers()->choice, &choice);
  const int64_t answer = ShowDialog(kPrintDialog, ProgramMainWindow(), PrtPrintDlgBoxProcB);
  Printers()->choice = outer;
  if (answer != kAccepted) choice.copies = 0;
  if (choice.copies == 0) return false;
  if (choice.printer != first_printer) PrtSelectPrinterF(choice.printer.c_str(), nullptr);
  PrtCreatePrintFontH(choice.context, choice.face.c_str(), choice.points);
  return true;
}

int64_t PrtPrintDlgBoxProcB(WindowHandle window, uint32_t message, uint64_t wparam, int64_t) {
  PrintChoice* choice = Printers() ? Printers()->choice : nullptr;
  if (!choice) return false;
  Dialog dialog(window, *choice);
  if (message == WM_INITDIALOG) dialog.Open();
  if (message == WM_COMMAND) dialog.Obey(static_cast<int32_t>(LowWord(wparam)), HighWord(wparam));
  return message == WM_INITDIALOG || message == WM_COMMAND;
}

uint32_t PrtOpenPrintDlgU(void* context, const char16_t* printer, uint32_t least_columns,
                          uint32_t least_lines, uint32_t* draft, uint32_t* preview, void** font,
                          char16_t* face, uint32_t* points) {
  PrintChoice choice = {.context = context,
                        .printer = std::u16string(TextOrEmpty(printer)),
                        .least_columns = least_columns,
                        .least_lines = least_lines};
  const bool prints = Printers() && AskUser(choice);
  Fill(draft, choice.draft);
  Fill(preview, choice.preview);
  if (!prints) return 0;
  Fill(font, Printers()->print_font);
  Fill(points, choice.points);
  if (face) CopyCut(face, kPrtFaceLength + 1, choice.face);
  return choice.copies;
}
