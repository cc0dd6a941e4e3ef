// Texts of actions and menus, and the pictures of the chain menu.
#include "resources/menus.h"

#include "platform/desktop/graphics.h"
#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;

constexpr auto kTexts = InFiveSlots({
    {kMessageMenuNotInserted, u"SIncapable d'insérer le menu %S (identifiant du menu=%d).",
     u"SUnable to insert the menu %S (menu id=%d)."},
    {kMessageNoMenu, u"DLe menu relié à la macro-commande '%S' n'est pas défini.",
     u"DThe menu related to the macro-command '%S' is not defined."},
    {kMessageNoAction, u"DL'élément de menu '%S' est relié à une action non définie ('%S').",
     u"DThe menu item '%S' is attached to an undefined action ('%S')."},
    {kMessageNoFather, u"DLe père '%S' de l'élément de menu '%S' n'est pas défini.",
     u"DThe father '%S' of the menu item '%S' is not defined."},
    {kMessageSameId, u"DLes actions '%S' et '%S' pointent sur le même identifiant d'action %d.",
     u"DThe actions '%S' and '%S' point to the same action id %d."},
    {kMessageTwoIds, u"DL'action '%S' pointe sur les identifiants d'action %d et %d.",
     u"DThe action '%S' points to action id %d and %d."},

    // Properties of an action
    {2144, u"Nom", u"Name"},
    {2145, u"Indentifiant", u"Indentifier"},
    {2146, u"Catégorie", u"Category"},
    {2147, u"Invisible", u"Invisible"},
    {2148, u"Coché", u"Checked"},
    {2149, u"Grisé", u"Greyed"},
    {2150, u"Texte aide en bulle", u"Tool tip text"},
    {2151, u"Texte barre de statut", u"Status bar text"},
    {2152, u"Texte bouton", u"Button text"},

    // Categories of actions
    {2175, u"Général", u"General"},
    {2176, u"Fiche (DB)", u"Card (DB)"},
    {2177, u"Ligne", u"Line"},
    {2178, u"Formulaire", u"Form"},
    {2179, u"Fiche (MEM)", u"Card (MEM)"},
    {2180, u"Choix", u"Choice"},
    {2181, u"Mémo", u"Memo"},
    {2182, u"Transaction", u"Transaction"},
    {2183, u"Copier", u"Copy"},
    {2184, u"Coller", u"Paste"},
    {2185, u"Configuration", u"Configuration"},
    {2186, u"Macro", u"Macro"},
    {2187, u"Enchaînement", u"Chaining"},
});
const KernelStrings registered(kTexts);

// Both pictures fill their square, so that they look right on a selected entry, too.
constexpr PictureTemplate::Ink kInks[] = {
    {'#', RGB(84, 98, 116)},   {'b', RGB(52, 120, 200)}, {'-', RGB(160, 172, 186)},
    {'y', RGB(250, 214, 120)}, {'o', RGB(176, 128, 32)},
};

// clang-format off
constexpr const char* kMenuRows[] = {
    "oooooooooooooooo",
    "oyyyyyyyyyyyyyyo",
    "oyyyyyyyyyyyyyyo",
    "oyy##########yyo",
    "oyyyyyyyyyyyyyyo",
    "oyyyyyyyyyyyyyyo",
    "oyy#####yy#yyyyo",
    "oyyyyyyyyy##yyyo",
    "oyyyyyyyyy###yyo",
    "oyy#####yy####yo",
    "oyyyyyyyyy###yyo",
    "oyyyyyyyyy##yyyo",
    "oyy#####yy#yyyyo",
    "oyyyyyyyyyyyyyyo",
    "oyyyyyyyyyyyyyyo",
    "oooooooooooooooo",
};
constexpr const char* kProgramRows[] = {
    "################",
    "#bbbbbbbbbbbbbb#",
    "#bbbbbbbbbbb  b#",
    "#bbbbbbbbbbbbbb#",
    "#              #",
    "#              #",
    "# ### -------- #",
    "#              #",
    "#              #",
    "# ### -------- #",
    "#              #",
    "#              #",
    "# ### -----    #",
    "#              #",
    "#              #",
    "################",
};
// clang-format on
constexpr PictureTemplate kMenu{kMenuRows, kInks}, kProgram{kProgramRows, kInks};
const Resource menu_picture(nullptr, kChainMenuPicture, &kMenu);
const Resource program_picture(nullptr, kChainProgramPicture, &kProgram);

}  // namespace
