// The About dialog, and the message of the record actions.
#include "resources/actions.h"

#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

// Describes the About dialog as constant data in French and English, and registers it and one
// message under their numbers through static objects. Value makes the empty labels of the right
// column, whose ids let the dialog's code fill them in, while the captions beside them need none.
// SS_NOPREFIX shows an ampersand in a name as it stands instead of underlining the next letter.
constexpr DialogItem Value(int32_t id, int16_t y) { return Label(id, {}, {92, y, 154, 9}, SS_NOPREFIX); }

// Each caption shares its y with its value, and rows are 12 units apart: 17, 29 and so on to 77 in
// the first box. A further row means moving whatever lies below it and raising the heights.
constexpr DialogItem kItems[] = {
    GroupBox(kNoId, {u"Programme", u"Program"}, {7, 5, 246, 87}),
    Label(kNoId, {u"Titre :", u"Title:"}, {14, 17, 76, 9}),
    Value(kAboutFullName, 17),
    Label(kNoId, {u"Nom :", u"Name:"}, {14, 29, 76, 9}),
    Value(kAboutProgram, 29),
    Label(kNoId, {u"Auteur :", u"Author:"}, {14, 41, 76, 9}),
    Value(kAboutAuthor, 41),
    Label(kNoId, {u"Version :", u"Version:"}, {14, 53, 76, 9}),
    Value(kAboutVersion, 53),
    Label(kNoId, {u"Créé le :", u"Created on:"}, {14, 65, 76, 9}),
    Value(kAboutCreated, 65),
    Label(kNoId, {u"Modifié le :", u"Modified on:"}, {14, 77, 76, 9}),
    Value(kAboutChanged, 77),
    GroupBox(kNoId, {u"Environnement", u"Environment"}, {7, 96, 246, 87}),
    Label(kNoId, {u"Utilisateur :", u"User:"}, {14, 108, 76, 9}),
    Value(kAboutUser, 108),
    Label(kNoId, {u"Société :", u"Company:"}, {14, 120, 76, 9}),
    Value(kAboutCompany, 120),
    Label(kNoId, {u"Connexion :", u"Connection:"}, {14, 132, 76, 9}),
    Value(kAboutConnection, 132),
    Label(kNoId, {u"Base de données :", u"Database:"}, {14, 144, 76, 9}),
    Value(kAboutDatabase, 144),
    Label(kNoId, {u"Version du système :", u"System version:"}, {14, 156, 76, 9}),
    Value(kAboutSystemVersion, 156),
    Label(kNoId, {u"Version du produit :", u"Product version:"}, {14, 168, 76, 9}),
    Value(kAboutProduct, 168),
    DefaultButton(IDOK, {u"OK", u"OK"}, {203, 189, 50, 14}),
    PushButton(kAboutModules, {u"Modules chargés...", u"Loaded Modules..."}, {7, 189, 80, 14}),
};
constexpr DialogTemplate kAbout{{u"À propos", u"About"}, 260, 210, kItems};
// Takes the template's address, so kAbout must have static storage.
const InFiveLanguages about_dialog(kAboutDialog, &kAbout);

constexpr auto kTexts =
    InFiveSlots({{kNothingToUndoMessage, u"PAucune transaction à annuler.", u"PNo transaction to cancel."}});
const KernelStrings registered(kTexts);

}  // namespace
