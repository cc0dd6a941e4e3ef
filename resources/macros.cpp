#include "resources/macros.h"

#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {kMessageNoQuestion, u"DLa recherche simple '%S' ne se réfère à aucun champ. Vous devez la recréer.",
     u"DThe simple selection macro-command '%S' does not refer to any field. You must re-create the macro."},
});
const KernelStrings texts(kTexts);

constexpr Wording kCancel = {u"Annuler", u"Cancel"};

constexpr DialogItem kDeleteItems[] = {
    ListBox(kMacroDialogList, {7, 7, 150, 108}),
    DefaultButton(kDeleteMacroErase, {u"Retirer", u"Erase"}, {164, 7, 50, 14}),
    PushButton(IDCANCEL, kCancel, {164, 25, 50, 14}),
};
constexpr DialogTemplate kDelete{{u"Retirer du menu", u"Erase a Macro"}, 221, 122, kDeleteItems};
const InFiveLanguages delete_dialog(kDeleteMacroDialog, &kDelete);

constexpr DialogItem kNewItems[] = {
    ListBox(kMacroDialogList, {7, 7, 150, 108}),
    DefaultButton(kNewSelectionCreate, {u"Créer", u"Create"}, {164, 7, 50, 14}),
    PushButton(kNewSelectionCancel, kCancel, {164, 25, 50, 14}),
};
constexpr DialogTemplate kNew{
    {u"Créer une recherche simple", u"Create a Simple Selection Macro"}, 221, 122, kNewItems};
const InFiveLanguages new_dialog(kNewSelectionDialog, &kNew);

constexpr DialogItem kRunItems[] = {
    GroupBox(101, {u"Type de recherche", u"Type of Search"}, {7, 5, 276, 125}),
    Label(121, {u"Extraire la ou les fiches", u"Extract the card(s)"}, {14, 17, 150, 9}),
    FirstRadioButton(kCompareAtLeast, {u"Plus grand ou égal à", u"Greater or Equal to"}, {14, 31, 90, 10}),
    NextRadioButton(kCompareAtMost, {u"Plus petit ou égal à", u"Less or Equal to"}, {14, 47, 90, 10}),
    NextRadioButton(kCompareEqual, {u"Égal à", u"Equal"}, {14, 63, 90, 10}),
    NextRadioButton(kCompareDifferent, {u"Différent de", u"Different from"}, {14, 79, 90, 10}),
    NextRadioButton(kCompareBetween, {u"Entre", u"Between"}, {14, 95, 90, 10}),
    NextRadioButton(kCompareLike, {u"Comme", u"Like"}, {14, 111, 90, 10}),
    EditBox(kValueAtLeast, {108, 30, 168, 12}),
    EditBox(kValueAtMost, {108, 46, 168, 12}),
    EditBox(kValueEqual, {108, 62, 168, 12}),
    EditBox(kValueDifferent, {108, 78, 168, 12}),
    EditBox(kValueFrom, {108, 94, 72, 12}),
    Label(123, {u"Et", u"And"}, {182, 96, 20, 9}, SS_CENTER),
    EditBox(kValueTo, {204, 94, 72, 12}),
    EditBox(kValueLike, {108, 110, 168, 12}),
    GroupBox(102, {u"Source de la sélection", u"Source of the Selection"}, {7, 134, 276, 30}),
    FirstRadioButton(kSourceDatabase, {u"Base de données", u"Database"}, {14, 148, 90, 10}),
    NextRadioButton(kSourceSelectionBox, {u"Boîte de sélection", u"Selection Box"}, {108, 148, 90, 10}),
    DefaultButton(IDOK, u"OK", {179, 171, 50, 14}),
    PushButton(IDCANCEL, kCancel, {233, 171, 50, 14}),
};
constexpr DialogTemplate kRun{u"", 290, 192, kRunItems};
const InFiveLanguages run_dialog(kRunSelectionDialog, &kRun);

}  // namespace
