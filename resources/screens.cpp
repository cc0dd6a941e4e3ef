// Messages about virtual screens and edited files, and the menu and keys of the memo window.
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {178, u"SLa variable 'DefaultQhFontName' n'est pas une police à espacement fixe (QRVL.INI).",
     u"SThe variable 'DefaultQhFontName' is not a fixed pitch font (QRVL.INI)."},
    {740,
     u"ALe fichier '%s' contient des lignes que cette fenêtre ne montre pas en entier. Modifiez-y seulement "
     u"les autres.",
     u"AThe file '%s' contains lines that this window doesn't show in full. Change only the others here."},
    {741,
     u"SIncapable de sauvegarder le fichier '%s'. Il est resté comme avant, et votre texte se trouve dans "
     u"'%s'.",
     u"SUnable to save the file '%s'. It has stayed as it was, and your text is in '%s'."},
    {742,
     u"ALe fichier '%s' a été modifié par un autre programme entre-temps. Il a été laissé tel quel, et votre "
     u"texte se trouve dans '%s'.",
     u"AThe file '%s' has been changed by another program meanwhile. It has been left as it is, and your "
     u"text is in '%s'."},
    {743,
     u"ALe fichier '%s' a été modifié par un autre programme entre-temps. Le remplacer par votre texte ?",
     u"AThe file '%s' has been changed by another program meanwhile. Replace it by your text?"},
    {744, u"SPlus de place pour votre texte du fichier '%s'. Libérez-en, puis réessayez.",
     u"SThere is no room for your text of the file '%s'. Make some, then try again."},
});
const KernelStrings registered(kTexts);

constexpr MenuItem kFile[] = {
    Command(102, {u"&Enregistrer et quitter", u"&Save and Quit"}),
    Command(109, {u"&Quitter\tCtrl+F4", u"&Quit\tCtrl+F4"}),
};
constexpr MenuItem kEdit[] = {
    Command(110, {u"Mode &insertion\tInser", u"&Insert Mode\tIns"}),
    Command(111, {u"Sélection en &bloc", u"&Block Selection"}),
    Command(112, {u"&Retour automatique à la ligne", u"&Word Wrapping"}),
    Separator(),
    Command(115, {u"Effacer la &ligne\tCtrl+Retour arrière", u"&Delete Line\tCtrl+Backspace"}),
    Command(116, {u"&Effacer jusqu'à la fin de la ligne\tCtrl+E", u"Delete to &End of Line\tCtrl+E"}),
    Command(117, {u"&Joindre les lignes\tCtrl+J", u"&Join Line\tCtrl+J"}),
    Command(119, {u"&Dupliquer la ligne\tCtrl+D", u"Duplicate Li&ne\tCtrl+D"}),
    Separator(),
    Command(125, {u"Co&uper\tCtrl+X", u"Cu&t\tCtrl+X"}),
    Command(124, {u"&Copier\tCtrl+C", u"&Copy\tCtrl+C"}),
    Command(126, {u"C&oller\tCtrl+V", u"&Paste\tCtrl+V"}),
    Separator(),
    Command(130, {u"&Majuscules\tCtrl+U", u"&Uppercase\tCtrl+U"}),
    Command(129, {u"Mi&nuscules\tCtrl+Maj+U", u"&Lowercase\tCtrl+Shift+U"}),
};
constexpr MenuItem kView[] = {
    Command(170, {u"Changer la &police...", u"Change &Font..."}),
    Command(171, {u"Changer les &couleurs...", u"Change &Colors..."}, MF_GRAYED),
    Separator(),
    Command(175, {u"&Marquer ou non\tCtrl+F2", u"&Toggle Mark\tCtrl+F2"}),
    Command(176, {u"&Enlever toutes les marques", u"&Unmark All"}),
    Command(152, {u"Marque &suivante\tF2", u"Go &Next Mark\tF2"}),
    Command(153, {u"Marque p&récédente\tMaj+F2", u"Go &Previous Mark\tShift+F2"}),
};
constexpr MenuItem kPosition[] = {
    Command(148, {u"&Début du texte\tCtrl+Début", u"&Beginning of Text\tCtrl+Home"}),
    Command(149, {u"&Fin du texte\tCtrl+Fin", u"&End of Text\tCtrl+End"}),
    Command(150, {u"Mot &suivant\tCtrl+Droite", u"&Next Word\tCtrl+Right"}),
    Command(151, {u"Mot &précédent\tCtrl+Gauche", u"&Previous Word\tCtrl+Left"}),
    Command(172, {u"&Centrer la ligne\tCtrl+L", u"&Center Line\tCtrl+L"}),
};
constexpr MenuItem kSearch[] = {
    Command(180, {u"&Rechercher...\tCtrl+F", u"&Find...\tCtrl+F"}),
    Command(181, {u"Rechercher &encore\tF3", u"Find &Again\tF3"}),
    Command(184, {u"Rem&placer...\tCtrl+R", u"&Replace...\tCtrl+R"}),
};
constexpr MenuItem kHelp[] = {Command(190, {u"&Aide...\tF1", u"&Help...\tF1"})};
constexpr MenuItem kBar[] = {
    Popup({u"&Fichier", u"&File"}, kFile),       Popup({u"É&dition", u"&Edit"}, kEdit),
    Popup({u"Affi&chage", u"&View"}, kView),     Popup(u"&Position", kPosition),
    Popup({u"&Recherche", u"&Search"}, kSearch), Popup({u"&Aide", u"&Help"}, kHelp),
};
const InFiveLanguages memo_menu(u"MEMOMENU", kBar);

constexpr uint8_t kControl = Accelerator::kControl, kShift = Accelerator::kShift;
constexpr uint32_t kF2 = VK_F1 + 1, kF3 = VK_F1 + 2;
constexpr Accelerator kKeys[] = {
    {VK_F4, kControl, 109},
    {VK_INSERT, 0, 110},
    {VK_BACK, kControl, 115},
    {'E', kControl, 116},
    {'J', kControl, 117},
    {'D', kControl, 119},
    {'X', kControl, 125},
    {'C', kControl, 124},
    {'V', kControl, 126},
    {'U', kControl, 130},
    {'U', kControl | kShift, 129},
    {kF2, kControl, 175},
    {kF2, 0, 152},
    {kF2, kShift, 153},
    {VK_HOME, kControl, 148},
    {VK_END, kControl, 149},
    {VK_RIGHT, kControl, 150},
    {VK_LEFT, kControl, 151},
    {'L', kControl, 172},
    {'F', kControl, 180},
    {kF3, 0, 181},
    {'R', kControl, 184},
    {VK_F1, 0, 190},
};
const Resource memo_keys(nullptr, u"MEMO_ACC", kKeys);

}  // namespace
