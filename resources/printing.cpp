// The dialogs and messages of printing.
#include "resources/printing.h"

#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {kBadPrintCursorMessage,
     u"PLa position du curseur de la page d'impression virtuelle est incorrecte (X=%d,Y=%d).",
     u"PThe cursor position of the virtual print page has been incorrectly set to (X=%d,Y=%d)."},
    {kPrinterFailedMessage, u"SIncapable d'ouvrir l'imprimante.", u"SUnable to open the printer."},
    {kTooFewColumnsMessage, u"PCe rapport demande un minimum de %d caractères par ligne.",
     u"PThis report needs a minimum of %d characters per line."},
    {kTooFewLinesMessage, u"PCe rapport demande un minimum de %d lignes par page.",
     u"PThis report needs a minimum of %d lines per page."},
});
const KernelStrings registered(kTexts);

constexpr Wording kCancel = {u"Annuler", u"Cancel"};
constexpr DialogItem Value(int32_t id, ItemPlace place, Wording text = {}) {
  return Label(id, text, place, SS_NOPREFIX);
}

constexpr DialogItem kAbortItems[] = {
    Label(12, {u"Appuyez sur <ANNULER> pour arrêter l'impression", u"Press <CANCEL> to stop printing"},
          {7, 10, 196, 9}, SS_CENTER),
    DefaultButton(IDCANCEL, kCancel, {82, 28, 45, 14}),
};
constexpr DialogTemplate kAbort{
    {u"Annulation de l'impression", u"Cancel printing"}, 210, 49, kAbortItems, kDialogStyle | WS_VISIBLE};
const InFiveLanguages abort_dialog(kAbortPrintingDialog, &kAbort);

constexpr DialogItem kFormatItems[] = {
    ListBox(kReportFields, {7, 7, 130, 110}),
    GroupBox(kReportFieldTitle, {u"CHAMP", u"FIELD"}, {144, 5, 139, 66}),
    Label(121, {u"Position :", u"Position:"}, {151, 21, 44, 9}),
    EditBox(kReportPosition, {197, 19, 32, 12}, ES_NUMBER),
    Value(kReportPresentPosition, {237, 21, 36, 9}),
    Label(122, {u"Longueur :", u"Length:"}, {151, 37, 44, 9}),
    EditBox(kReportLength, {197, 35, 32, 12}, ES_NUMBER),
    Value(kReportMostLength, {237, 37, 36, 9}),
    CheckBox(kReportIncluded, {u"Inclure dans le rapport", u"Include in report"}, {151, 54, 125, 10}),
    Label(123, {u"Longueur de la ligne :", u"Length of the line:"}, {151, 79, 84, 9}),
    Value(kReportLineLength, {237, 79, 36, 9}),
    DefaultButton(IDOK, u"OK", {238, 103, 45, 14}),
};
constexpr DialogTemplate kFormat{{u"Format du rapport", u"Report Format"}, 290, 124, kFormatItems};
const InFiveLanguages format_dialog(kReportFormatDialog, &kFormat);

// Both dialogs begin with the printer; that of the set-up leaves room for a button beside its name.
#define PRINTER_ITEMS(name_width)                                                                          \
  GroupBox(kNoId, {u"Imprimante", u"Printer"}, {7, 5, 306, 76}),                                           \
      Label(kNoId, {u"Nom :", u"Name:"}, {14, 19, 58, 9}),                                                 \
      ComboBox(kPrinterNames, {74, 17, name_width, 80}, CBS_DROPDOWNLIST),                                 \
      Label(kNoId, {u"Type :", u"Type:"}, {14, 35, 58, 9}), Value(kPrinterType, {74, 35, 232, 9}),         \
      Label(kNoId, {u"Emplacement :", u"Where:"}, {14, 47, 58, 9}), Value(kPrinterPort, {74, 47, 232, 9}), \
      Label(kNoId, {u"Commentaire :", u"Comment:"}, {14, 59, 58, 9}),                                      \
      Value(kPrinterComment, {74, 59, 232, 18})

constexpr DialogItem kSetupItems[] = {
    PRINTER_ITEMS(170),
    PushButton(kPrinterProperties, {u"Propriétés...", u"Properties..."}, {248, 16, 58, 14}),
    DefaultButton(IDOK, u"OK", {219, 87, 45, 14}),
    PushButton(IDCANCEL, kCancel, {268, 87, 45, 14}),
};
constexpr DialogTemplate kSetup{{u"Configuration de l'imprimante", u"Printer Setup"}, 320, 108, kSetupItems};
const InFiveLanguages setup_dialog(kPrinterSetupDialog, &kSetup);

constexpr DialogItem kPrintItems[] = {
    PRINTER_ITEMS(232),
    GroupBox(kNoId, {u"Polices", u"Fonts"}, {7, 85, 196, 100}),
    ListBox(kPrintFaces, {14, 97, 142, 58}, LBS_SORT),
    ListBox(kPrintSizes, {160, 97, 36, 58}),
    Label(kNoId, {u"Nombre de caractères par ligne :", u"Number of characters per line:"}, {14, 159, 120, 9}),
    Value(kPrintColumns, {136, 159, 64, 9}, u"132"),
    Label(kNoId, {u"Nombre de lignes par page :", u"Number of lines per page:"}, {14, 171, 120, 9}),
    Value(kPrintLines, {136, 171, 64, 9}, u"65"),
    GroupBox(kNoId, u"Options", {209, 85, 104, 100}),
    Label(kNoId, {u"Nombre de copies :", u"Number of copies:"}, {216, 97, 90, 9}),
    EditBox(kPrintCopies, {216, 108, 36, 12}, ES_NUMBER),
    CheckBox(kPrintDraft, {u"Qualité brouillon", u"Draft quality"}, {216, 129, 92, 10}),
    CheckBox(kPrintToScreen, {u"Impression à l'écran", u"Print to screen"}, {216, 143, 92, 10}),
    DefaultButton(IDOK, u"OK", {219, 191, 45, 14}),
    PushButton(IDCANCEL, kCancel, {268, 191, 45, 14}),
};
constexpr DialogTemplate kPrint{{u"Impression", u"Print"}, 320, 212, kPrintItems};
const InFiveLanguages print_dialog(kPrintDialog, &kPrint);

}  // namespace
