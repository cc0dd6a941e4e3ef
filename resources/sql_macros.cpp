#include "resources/sql_macros.h"

#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kMessages = InFiveSlots({
    {kMessageLineTooLong,
     u"DLe rapport utilise %d caractères par ligne. Le maximum est de %d caractères par ligne.",
     u"DThe macro-command used %d characters/line. The maximum value is %d characters/line."},
});
const KernelStrings messages(kMessages);

constexpr Wording kCaption = {u"Créer une recherche ou un rapport", u"Create a Macro"},
                  kCancel = {u"Annuler", u"Cancel"}, kCreate = {u"Créer", u"Create"};
constexpr uint32_t kParagraph = ES_MULTILINE | ES_AUTOVSCROLL | WS_VSCROLL;

constexpr DialogItem kMacroItems[] = {
    Label(121, {u"Description :", u"Description of the Macro:"}, {7, 7, 230, 9}),
    EditBox(kSqlMacroDescription, {7, 18, 230, 30}, kParagraph),
    Label(122, {u"Commande SQL :", u"SQL Command:"}, {7, 54, 230, 9}),
    Label(kSqlMacroPrefix, u"", {7, 65, 230, 9}, SS_LEFT | SS_NOPREFIX),
    EditBox(kSqlMacroText, {7, 76, 230, 70}, kParagraph | ES_WANTRETURN),
    Label(kSqlMacroNameLabel, {u"Nom dans le menu :", u"Name of the Macro:"}, {7, 154, 76, 9}),
    EditBox(kSqlMacroName, {87, 152, 150, 12}),
    Label(kSqlMacroUniqueNameLabel, {u"Nom unique :", u"Unique Name:"}, {7, 170, 76, 9}),
    EditBox(kSqlMacroUniqueName, {87, 168, 150, 12}),
    Label(124, {u"Liste des tables :", u"List of Tables:"}, {244, 7, 119, 9}),
    ComboBox(kSqlMacroTables, {244, 18, 119, 54}, CBS_SIMPLE),
    Label(146, {u"Liste des colonnes :", u"List of Columns:"}, {244, 78, 119, 9}),
    ListBox(kSqlMacroColumns, {244, 89, 119, 91}),
    DefaultButton(IDOK, u"OK", {205, 187, 50, 14}),
    PushButton(IDCANCEL, kCancel, {259, 187, 50, 14}),
    PushButton(kSqlMacroInfo, u"Info...", {313, 187, 50, 14}),
};
constexpr DialogTemplate kMacro{kCaption, 370, 208, kMacroItems};
const InFiveLanguages macro_dialog(kSqlMacroDialog, &kMacro);

constexpr DialogItem kInputsItems[] = {
    ListBox(kSqlInputsList, {7, 7, 150, 90}),
    DefaultButton(kSqlCreateButton, kCreate, {164, 7, 50, 14}),
    PushButton(IDCANCEL, kCancel, {164, 25, 50, 14}),
};
constexpr DialogTemplate kInputs{kCaption, 221, 104, kInputsItems};
const InFiveLanguages inputs_dialog(kSqlInputsDialog, &kInputs);

constexpr DialogItem kQuestionItems[] = {
    Label(121, {u"Nom du champ :", u"Field Name:"}, {7, 7, 140, 9}),
    EditBox(kSqlQuestionName, {7, 18, 140, 12}),
    Label(122, {u"Texte du champ :", u"Field Text:"}, {7, 37, 140, 9}),
    EditBox(kSqlQuestionPrompt, {7, 48, 140, 12}),
    Label(123, {u"Valeur par défaut :", u"Default Value:"}, {7, 67, 140, 9}),
    EditBox(kSqlQuestionDefault, {7, 78, 140, 12}),
    Label(142, {u"Liste des champs :", u"List of Fields:"}, {154, 7, 119, 9}),
    ListBox(kSqlQuestionFields, {154, 18, 119, 72}),
    DefaultButton(kSqlCreateButton, kCreate, {169, 97, 50, 14}),
    PushButton(IDCANCEL, kCancel, {223, 97, 50, 14}),
};
constexpr DialogTemplate kQuestion{kCaption, 280, 118, kQuestionItems};
const InFiveLanguages question_dialog(kSqlQuestionDialog, &kQuestion);

constexpr DialogItem kDestinationItems[] = {
    GroupBox(101, {u"Choisir la destination", u"Specify destination"}, {7, 5, 226, 74}),
    FirstRadioButton(kToWindowButton, {u"Fenêtre", u"Window"}, {14, 19, 66, 10}),
    NextRadioButton(kToClipboardButton, {u"Presse-papiers", u"Clipboard"}, {14, 33, 66, 10}),
    NextRadioButton(kToFileButton, {u"Fichier", u"File"}, {14, 47, 66, 10}),
    NextRadioButton(kToPrinterButton, {u"Imprimante", u"Printer"}, {14, 61, 66, 10}),
    EditBox(kDestinationPath, {84, 46, 142, 12}),
    DefaultButton(IDOK, u"OK", {129, 86, 50, 14}),
    PushButton(IDCANCEL, kCancel, {183, 86, 50, 14}),
};
constexpr DialogTemplate kDestination{u"Destination", 240, 107, kDestinationItems};
const InFiveLanguages destination_dialog(kDestinationDialog, &kDestination);

}  // namespace
