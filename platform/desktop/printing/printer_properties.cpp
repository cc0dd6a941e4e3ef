/*
 * Runs the dialog in which the user chooses the orientation, paper and folder of a printer. Fill
 * puts the printer and the given mode into the controls when the dialog opens. On OK the folder is
 * dealt with first, and only if it is accepted does Read carry the other choices into the mode and
 * the dialog end. Until then the mode is untouched, so a refusal or Cancel needs nothing undone.
 */
#include "platform/desktop/printing/printer_properties.h"

#include <unistd.h>

#include <filesystem>

#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/dialogs/message_box.h"

namespace platform {
namespace {

using namespace rows;

// The two orientations must stay neighbours, since CheckRadioButton takes them as a range.
enum : int32_t { kPortrait = 101, kLandscape, kPaper, kFolder };

// One of the two bits is enough to make a size the program's own.
constexpr uint32_t kOwnSize = DM_PAPERLENGTH | DM_PAPERWIDTH;
constexpr uint32_t kWarning = 0x30;

constexpr Wording kNoFolder(u"Entrez le chemin complet d'un dossier où vous pouvez écrire.",
                            u"Enter the full path of a folder that you may write to.");
constexpr Wording kNotSaved(u"Le dossier n'a pas pu être enregistré dans vos réglages.",
                            u"The folder could not be saved in your settings.");

// The captions of the two buttons are replaced by Fill with those of the language.
constexpr DialogItem kItems[] = {
    Label(kNoId, {u"Orientation :", u"Orientation:"}, {7, 8, 42, 9}),
    FirstRadioButton(kPortrait, u"P&ortrait", {52, 7, 48, 10}),
    NextRadioButton(kLandscape, {u"Pa&ysage", u"&Landscape"}, {104, 7, 56, 10}),
    Label(kNoId, {u"&Papier :", u"&Paper:"}, {7, 24, 42, 9}),
    ComboBox(kPaper, {52, 23, 96, 70}, CBS_DROPDOWNLIST),
    Label(kNoId, {u"&Dossier :", u"&Folder:"}, {7, 41, 42, 9}),
    EditBox(kFolder, {52, 39, 171, 12}),
    DefaultButton(IDOK, u"OK", {129, 60, 45, 14}),
    PushButton(IDCANCEL, u"Cancel", {178, 60, 45, 14}),
};

// Returns the row of the list that a mode selects. The one after the papers stands for a size that the
// program has set.
int64_t RowOfPaper(const Printer& printer, const DeviceMode& mode) {
  // A mode that names no paper shows the printer's. A number that is not in the table is not
  // found, so it also leads to the row after the papers.
  const int16_t number = mode.fields & DM_PAPERSIZE ? mode.paper_size : printer.paper_size;
  return mode.fields & kOwnSize ? std::ssize(kPapers)
                                : std::ranges::find(kPapers, number, &Paper::number) - kPapers;
}

void Fill(Language language, Handle dialog, const Printer& printer, const DeviceMode& mode) {
  const bool is_sideways = mode.fields & DM_ORIENTATION && mode.orientation == DMORIENT_LANDSCAPE;
  CheckRadioButton(dialog, kPortrait, kLandscape, is_sideways ? kLandscape : kPortrait);
  const auto add = [&](const char16_t* name) {
    SendDlgItemMessageW(dialog, kPaper, CB_ADDSTRING, 0, reinterpret_cast<int64_t>(name));
  };
  for (const Paper& paper : kPapers) add(paper.name);
  const int64_t row = RowOfPaper(printer, mode);
  // The extra row is added only when it is selected, and last, so that the other rows keep the
  // index of their paper in kPapers.
  if (row == std::ssize(kPapers)) add(Wording(u"Personnalisé", u"Custom").In(language));
  SendDlgItemMessageW(dialog, kPaper, CB_SETCURSEL, row, 0);
  SetDlgItemTextW(dialog, kFolder, Utf16(printer.folder).c_str());
  for (int32_t id : {IDOK, IDCANCEL}) SetDlgItemTextW(dialog, id, ButtonCaption(language, id).c_str());
}

void Read(Handle dialog, DeviceMode& mode) {
  mode.fields |= DM_ORIENTATION;
  mode.orientation = IsDlgButtonChecked(dialog, kLandscape) ? DMORIENT_LANDSCAPE : DMORIENT_PORTRAIT;
  const int64_t row = SendDlgItemMessageW(dialog, kPaper, CB_GETCURSEL, 0, 0);
  // Without a selection, or with the custom row, the size in the mode stays as it came.
  if (row < 0 || row >= std::ssize(kPapers)) return;
  // LayoutOf prefers a width and length to a paper, so their bits must go or the chosen paper
  // would have no effect.
  mode.fields = (mode.fields & ~kOwnSize) | DM_PAPERSIZE;
  mode.paper_size = kPapers[row].number;
}

// Returns whether the user may write to a folder. Printing makes what is missing of its path.
bool CanHoldFiles(std::filesystem::path folder) {
  // The loop then climbs to the nearest folder that exists. For /home/a/x/y with only /home/a
  // there, the rights to /home/a decide. The root has no relative path, which ends the climb.
  if (!folder.is_absolute()) return false;
  std::error_code error;
  while (!std::filesystem::exists(folder, error) && folder.has_relative_path()) folder = folder.parent_path();
  return std::filesystem::is_directory(folder, error) && access(folder.c_str(), W_OK | X_OK) == 0;
}

}  // namespace

bool AskPrinterProperties(Language language, Handle owner, const Printer& printer, DeviceMode& mode,
                          const std::function<bool(const std::string&)>& keep_folder) {
  const std::u16string title =
      language == Language::kFrench ? u"Propriétés de " + printer.name : printer.name + u" Properties";
  const auto accept = [&](Handle dialog) {
    const std::u16string typed = WindowText(GetDlgItem(dialog, kFolder));
    // A folder that was not edited is neither checked nor saved, so the paper can be changed even
    // while the folder is unusable. A new one is saved only after it has passed the check.
    const Wording* refusal = typed == Utf16(printer.folder) ? nullptr
                             : !CanHoldFiles(Utf8(typed))   ? &kNoFolder
                             : !keep_folder(Utf8(typed))    ? &kNotSaved
                                                            : nullptr;
    if (refusal) {
      MessageBoxIn(language, dialog, refusal->In(language), title.c_str(), kWarning);
      // The dialog stays open with the typed path, and the user can correct it.
      return FocusControl(GetDlgItem(dialog, kFolder));
    }
    Read(dialog, mode);
    EndDialog(dialog, IDOK);
  };
  // It refers to the locals of this function, which is possible because RunDialog returns only
  // with the user's answer.
  const auto procedure = [&](Handle dialog, uint32_t message, uint64_t wparam, int64_t) {
    if (message == WM_INITDIALOG) Fill(language, dialog, printer, mode);
    if (message == WM_COMMAND && wparam == IDOK) accept(dialog);
    if (message == WM_COMMAND && wparam == IDCANCEL) EndDialog(dialog, IDCANCEL);
    return message == WM_INITDIALOG;
  };
  return RunDialog({.layout = {title.c_str(), 230, 81, kItems},
                    .language = language,
                    .owner = owner,
                    .procedure = procedure,
                    .kind = driver::ModalKind::kPrinterProperties}) == IDOK;
}

}  // namespace platform
