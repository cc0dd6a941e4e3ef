// The help dialogs. Both end in the help text and the button below it, so that they can grow downwards.
#include "resources/help.h"

#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr DialogItem Value(int32_t id, ItemPlace place) { return Label(id, {}, place, SS_NOPREFIX); }
constexpr DialogItem Close(ItemPlace place) { return DefaultButton(IDCANCEL, {u"Fermer", u"Close"}, place); }
constexpr DialogItem HelpText(ItemPlace place) {
  return EditBox(kHelpTextBox, place, ES_MULTILINE | ES_READONLY);
}

// The button comes first and takes the focus: the text would open selected.
constexpr DialogItem kFullItems[] = {
    Close({268, 171, 45, 14}),
    GroupBox(kNoId, {u"Définition", u"Definition"}, {7, 5, 306, 62}),
    Label(kNoId, {u"Champ :", u"Field:"}, {14, 17, 36, 9}),
    Value(kHelpName, {52, 17, 254, 9}),
    Label(kNoId, {u"Table :", u"Table:"}, {14, 29, 36, 9}),
    Value(kHelpTable, {52, 29, 254, 9}),
    Label(kNoId, {u"Colonne :", u"Column:"}, {14, 41, 36, 9}),
    Value(kHelpColumn, {52, 41, 254, 9}),
    Label(kNoId, {u"Type :", u"Type:"}, {14, 53, 36, 9}),
    Value(kHelpType, {52, 53, 254, 9}),
    GroupBox(kNoId, {u"Propriétés", u"Properties"}, {7, 71, 306, 50}),
    Label(kNoId, {u"Taille minimum :", u"Minimum size:"}, {14, 83, 66, 9}),
    Value(kHelpLeastSize, {82, 83, 26, 9}),
    Label(kNoId, {u"Taille maximum :", u"Maximum size:"}, {14, 95, 66, 9}),
    Value(kHelpMostSize, {82, 95, 26, 9}),
    Label(kNoId, {u"Modifiable :", u"Updatable:"}, {116, 83, 58, 9}),
    Value(kHelpUpdatable, {176, 83, 20, 9}),
    Label(kNoId, {u"Clé primaire :", u"Primary key:"}, {116, 95, 58, 9}),
    Value(kHelpPrimaryKey, {176, 95, 20, 9}),
    Label(kNoId, {u"Obligatoire :", u"Required:"}, {116, 107, 58, 9}),
    Value(kHelpRequired, {176, 107, 20, 9}),
    Label(kNoId, {u"Sélectionnable :", u"Selectable:"}, {208, 83, 74, 9}),
    Value(kHelpSelectable, {284, 83, 20, 9}),
    Label(kNoId, {u"Choix disponible :", u"Choice available:"}, {208, 95, 74, 9}),
    Value(kHelpHasChoices, {284, 95, 20, 9}),
    HelpText({7, 127, 306, 38}),
};
constexpr DialogTemplate kFull{{u"Aide complète sur le champ", u"Full Field Help"}, 320, 192, kFullItems};
const InFiveLanguages full_dialog(kFullHelpDialog, &kFull);

constexpr DialogItem kStandardItems[] = {Close({208, 51, 45, 14}), HelpText({7, 7, 246, 38})};
constexpr DialogTemplate kStandard{{u"Aide standard", u"Standard Help"}, 260, 72, kStandardItems};
const InFiveLanguages standard_dialog(kStandardHelpDialog, &kStandard);

constexpr auto kTexts = InFiveSlots({{kHelpYesText, u"Oui", u"Yes"}, {kHelpNoText, u"Non", u"No"}});
const KernelStrings registered(kTexts);

}  // namespace
