#include "resources/configuration.h"

#include <array>

#include "resources/strings.h"
#include "resources/templates.h"
#include "zqkrnl/prgcfg.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {2157, u"Charge le format d'écran du niveau suivant :", u"Loads screen format of following level:"},
    {2158, u"Sauvegarde le format d'écran au niveau suivant :", u"Saves screen format at following level:"},
    {2159, u"Détruit le format d'écran du niveau suivant :", u"Deletes screen format of following level:"},
    {2160, u"Charge les réponses par défaut\ndu niveau suivant :",
     u"Loads default answers group of\nfollowing level:"},
    {2161, u"Sauvegarde les réponses par défaut\nau niveau suivant :",
     u"Saves default answers group at\nfollowing level:"},
    {2162, u"Détruit les réponses par défaut\ndu niveau suivant :",
     u"Deletes default answers group of\nfollowing level:"},
    {2163, u"Charge le format de rapport du niveau suivant :", u"Loads report format of following level:"},
    {2164, u"Sauvegarde le format de rapport au niveau suivant :",
     u"Saves report format at following level:"},
    {2165, u"Détruit le format de rapport du niveau suivant :", u"Deletes report format of following level:"},
    {2166, u"Enregistre la recherche ou le rapport au niveau suivant :",
     u"Saves macro(s) at following level:"},
});
const KernelStrings texts(kTexts);

constexpr Wording kCancel = {u"Annuler", u"Cancel"};

struct LevelNotes {
  Wording everybody, company, user, workstation;
};

constexpr auto LevelItems(Wording prompt, LevelNotes notes, DialogItem name_box) {
  constexpr uint32_t kNote = SS_LEFT | SS_NOPREFIX;
  return std::array{
      Label(kCfgPromptLabel, prompt, {7, 6, 266, 19}),
      GroupBox(kCfgLevelGroup, {u"Niveau", u"Level"}, {7, 27, 266, 116}),
      FirstRadioButton(kCfgFirstLevelButton + kCfgOption, u"Option", {14, 41, 80, 10}),
      NextRadioButton(kCfgFirstLevelButton + kCfgWorkstation, {u"Poste de travail", u"Workstation"},
                      {14, 69, 80, 10}),
      NextRadioButton(kCfgFirstLevelButton + kCfgUser, {u"Utilisateur", u"User"}, {14, 83, 80, 10}),
      NextRadioButton(kCfgFirstLevelButton + kCfgCompany, {u"Société", u"Company"}, {14, 97, 80, 10}),
      NextRadioButton(kCfgFirstLevelButton + kCfgCompanyGroup, {u"Groupe de sociétés", u"Company Group"},
                      {14, 111, 80, 10}),
      NextRadioButton(kCfgFirstLevelButton + kCfgSystem, {u"Système", u"System"}, {14, 125, 80, 10}),
      Label(kNoId, notes.everybody, {98, 126, 170, 9}),
      Label(kCfgCompanyGroupNote, notes.everybody, {98, 112, 170, 9}),
      Label(kCfgCompanyNote, notes.company, {98, 98, 170, 9}, kNote),
      Label(kCfgUserNote, notes.user, {98, 84, 170, 9}, kNote),
      Label(kCfgWorkstationNote, notes.workstation, {98, 70, 170, 9}, kNote),
      Label(kNoId, {u"(Accessible sur demande)", u"(Optionnally accessible)"}, {98, 42, 170, 9}),
      name_box,
      DefaultButton(IDOK, u"OK", {169, 150, 50, 14}),
      PushButton(IDCANCEL, kCancel, {223, 150, 50, 14}),
  };
}

constexpr auto kSaveItems =
    LevelItems({u"Sauvegarde la configuration au niveau :", u"Save configuration at level:"},
               {{u"(Pour tous les utilisateurs)", u"(Valid for all users)"},
                {u"(Pour les utilisateurs de la société %s)", u"(Valid for users of company %s)"},
                {u"(Pour l'utilisateur %s)", u"(Valid for user %s)"},
                {u"(Pour le poste %s)", u"(Valid for workstation %s)"}},
               EditBox(kCfgNameBox, {98, 53, 168, 12}));
constexpr DialogTemplate kSave{{u"Sauvegarder", u"Save"}, 280, 171, kSaveItems};
const InFiveLanguages save_dialog(kCfgSaveDialog, &kSave);

constexpr auto kLoadItems =
    LevelItems({u"Détruit la configuration du niveau :", u"Deletes configuration at level:"},
               {{u"(Tous les utilisateurs)", u"(All users)"}, u"(%s)", u"(%s)", u"(%s)"},
               ComboBox(kCfgNameBox, {98, 53, 168, 90}, CBS_DROPDOWN));
constexpr DialogTemplate kLoad{{u"Charger/Détruire", u"Load/Delete"}, 280, 171, kLoadItems};
const InFiveLanguages load_dialog(kCfgLoadOrDeleteDialog, &kLoad);

constexpr DialogItem kSelectMacroItems[] = {
    Label(kCfgNameLabel, {u"Nom de la recherche ou du rapport", u"Macro Name"}, {7, 7, 166, 9}),
    ComboBox(kCfgNameBox, {7, 18, 166, 90}, CBS_DROPDOWNLIST),
    DefaultButton(IDOK, u"OK", {69, 38, 50, 14}),
    PushButton(IDCANCEL, kCancel, {123, 38, 50, 14}),
};
constexpr DialogTemplate kSelectMacro{
    {u"Choisir une recherche ou un rapport", u"Select Macro"}, 180, 59, kSelectMacroItems};
const InFiveLanguages select_macro_dialog(kSelectMacroDialog, &kSelectMacro);

constexpr DialogItem kSaveMacroItems[] = {
    ListBox(kCfgMacroList, {7, 7, 150, 90}),
    DefaultButton(kCfgSaveMacroButton, u"OK", {164, 7, 50, 14}),
    PushButton(kCfgCancelButton, kCancel, {164, 25, 50, 14}),
};
constexpr DialogTemplate kSaveMacro{
    {u"Enregistrer une recherche ou un rapport", u"Save Macro"}, 221, 104, kSaveMacroItems};
const InFiveLanguages save_macro_dialog(kSaveMacroDialog, &kSaveMacro);

}  // namespace
