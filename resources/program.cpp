// Messages and dialogs of a program's start.
#include "resources/program.h"

#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {kMessageNoProgram, u"DLe programme %S du système %S n'est pas défini dans le dictionnaire.",
     u"DThe program %S from the system %S is not defined in the dictionary."},
    {kMessageNoLoginRight, u"SVous n'avez pas le droit d'ouvrir une session dans le contexte courant.",
     u"SYou don't have the rights to log in the current context."},
    {kMessageNoRunRight, u"SVous n'avez pas le droit d'exécuter le programme dans le contexte courant.",
     u"SYou don't have the rights to execute the program in the current context."},
    {kMessageNotInLanguage, u"DLe programme %S en %S du système %S n'est pas défini dans le dictionnaire.",
     u"DThe program %S in %S from the system %S is not defined in the dictionary."},
    {kMessageRootNotVertical, u"DLe !cardgroup! racine !ofthecard! %S doit être vertical.",
     u"DThe type of the root !cardgroup! of the !card! %S must be vertical."},
    {kMessageNoLineStates,
     u"DLe !cardgroup! %S.%S doit gérer les valeurs de la base de données et les états des lignes.",
     u"DThe !cardgroup! %S.%S must support database field values and line states."},
    {kMessageNoListGroup, u"DLe !group! %S, indiqué comme !group! horizontal principal, n'est pas défini.",
     u"DThe !group! %S specified as the main horizontal !group! is not defined."},
    {kMessageListIsNoChild,
     u"DLe !group! %S, indiqué comme !group! horizontal principal, n'est pas l'enfant direct du !cardgroup! "
     u"%S.%S.",
     u"DThe !group! %S specified as the main horizontal !group! is not the immediate child of the "
     u"!cardgroup! %S.%S."},
    {kMessageListNotHorizontal, u"DLe !cardgroup! %S.%S doit être horizontal.",
     u"DThe !cardgroup! %S.%S must be horizontal."},
    {kMessageCardNotCreated, u"DIncapable de créer une instance !ofthecard! principal!e! %S.",
     u"DUnable to create an instance of the main !card! %S."},
    {kMessageNoRoot, u"D!Thecard! principal!e! %S n'a pas de !cardgroup! racine.",
     u"DThe !card! %S defined as the main !card! has no root !cardgroup! defined."},
    {kMessageShowsDeletedLines, u"DLe !cardgroup! %S.%S ne doit pas montrer les lignes détruites.",
     u"DThe !cardgroup! %S.%S must not show the deleted lines."},
    {2010, u"Compilation du métalangage des scripts", u"Compiling script meta-language"},
    {2011, u"Compilation des scripts", u"Compiling script routines"},
    {2012, u"Chargement des données du programme", u"Loading program data"},
    {2013, u"Génération du micro-référentiel du programme", u"Creating the program micro-repository"},
    {2014, u"Chargement du métalangage et des scripts précompilés",
     u"Loading pre-compiled meta-language and script"},
    {2015, u"Chargement des atomes, blobs et actions des modules publics",
     u"Loading atoms/blobs/actions of public modules"},
});
const KernelStrings texts(kTexts);

constexpr DialogItem kProgressItems[] = {
    Label(kProgressText, u"", {7, 7, 216, 9}, SS_LEFT | SS_NOPREFIX),
    Label(kProgressFrame, u"", {7, 20, 216, 9}),
    // The button gets no focus: a blank that was typed ahead would press it.
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {178, 36, 45, 14}).Without(WS_TABSTOP),
};
constexpr DialogTemplate kProgress{u"", 230, 57, kProgressItems};
const InFiveLanguages progress_dialog(kProgressDialog, &kProgress);

}  // namespace
