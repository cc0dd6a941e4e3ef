// The About dialog: which program runs, for whom, and on which database.
#include "environment/windows/dialog_base.h"
#include "program/actions/handlers.h"
#include "resources/actions.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fldtypes.h"
#include "zqkrnl/wutmodule.h"
#include "zqkrnl/wutwindow.h"

namespace actions {
namespace {

using namespace platform;

// A null text gives an empty one. The cut at `most` comes before the trimming, so blanks that end
// up last after the cut go too: 14 letters, 6 blanks and a limit of 16 leave 14 letters.
std::u16string Trimmed(const char16_t* text, size_t most = std::u16string::npos) {
  return std::u16string(TrimRight(TextOrEmpty(text).substr(0, most)));
}

// Null and empty both give the question marks; a text of blanks only is shown as it stands.
std::u16string OrUnknown(const char16_t* text) { return text && *text ? text : u"???"; }

std::u16string DateText(const _DatePacketS* date) {
  constexpr uint32_t kLength = 10;
  // Starts as all zeros, so a missing date or one with year 0 shows as empty. The converter is
  // told of 11 of the 12 places, which leaves the last as a terminator.
  char16_t text[kLength + 2] = {};
  if (date && date->year)
    DatCnvDatePacketToDateStrV(date, EnvGetDefDateFormatU(), kFldDate, text, kLength + 1);
  return Trimmed(text);
}

void FillTexts(WindowHandle dialog) {
  constexpr size_t kMostSystemName = 16;
  char16_t product[128] = {};
  siblings::WndUtilGetProductVersion(product, std::size(product));
  const char16_t* system_version = nullptr;
  AtomGetGTxtF(u"$SYSVER", &system_version);
  _DbConnectS* data = DbDataConnH();

  // Each entry owns a copy of its text, made before the first control is filled.
  const std::pair<int32_t, std::u16string> texts[] = {
      {kAboutProduct, product},
      {kAboutFullName, Trimmed(PrgGetFullNamePsz())},
      {kAboutProgram, Trimmed(PrgGetSysNamePsz(), kMostSystemName) + u"," + Trimmed(PrgGetNamePsz())},
      {kAboutAuthor, Trimmed(PrgGetAuthorNamePsz())},
      {kAboutVersion, Trimmed(PrgGetVersionPsz())},
      {kAboutCreated, DateText(PrgGetCreationDateP())},
      {kAboutChanged, DateText(PrgGetLastModifDateP())},
      {kAboutUser, Trimmed(EnvGetLoginUsrCodePsz())},
      {kAboutCompany, Trimmed(EnvGetLoginCompanyNamePsz())},
      {kAboutConnection, OrUnknown(DbConnNamePsz(data))},
      {kAboutDatabase, Trimmed(DbConnEnginePsz(data)) + u" (" + Trimmed(DbConnVersionPsz(data)) + u")"},
      {kAboutSystemVersion, OrUnknown(system_version)},
  };
  for (const auto& [id, text] : texts) SetDlgItemTextW(dialog, id, text.c_str());
}

int64_t AboutProcedure(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) {
    FillTexts(dialog);
    return true;
  }
  if (message != WM_COMMAND) return false;
  // The control's number is in the low 16 bits, below the notification code: 0x00010002 gives 2,
  // which is IDCANCEL.
  const auto id = static_cast<uint16_t>(wparam);
  if (id == IDOK || id == IDCANCEL) EndDialog(dialog, id);
  if (id == kAboutModules) WutShowVerInfoDlgBoxV(dialog, true);
  return true;
}

}  // namespace

void ShowAboutDialog() {
  ShowDialog(kAboutDialog, ProgramMainWindow(), AboutProcedure);
  WutResetCurCursV();
}

}  // namespace actions

void PrgChgSysMenuV() {
  // With false, the window's own menu is returned for changing, not reset. Nothing looks for an
  // earlier entry, so a second call would add the separator and the entry again.
  platform::Handle menu = platform::GetSystemMenu(ProgramMainWindow(), false);
  if (!menu) return;
  platform::AppendMenuW(menu, platform::MF_SEPARATOR, 0, nullptr);
  platform::AppendMenuW(menu, 0, kActAbout, u"About");
}
