// Messages about the SQL of group instances.
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {1, u"DAucun champ n'est défini dans le !group! %S.", u"DNo fields are defined in the %S !group!."},
    {213,
     u"DImpossible de trouver le champ '%s' défini dans la partie personnalisée de la commande SQL du "
     u"!group! '%s'.",
     u"DUnable to find the field '%s' defined in the customized portion of the SQL command of the !group! "
     u"'%s'."},
    {214,
     u"DImpossible de trouver la colonne '%s' définie dans la partie personnalisée de la commande SQL du "
     u"!group! '%s'.",
     u"DUnable to find the column '%s' defined in the customized portion of the SQL command of the !group! "
     u"'%s'."},
    {215,
     u"DImpossible de trouver la table '%s' définie dans la partie personnalisée de la commande SQL du "
     u"!group! '%s'.",
     u"DUnable to find the table '%s' defined in the customized portion of the SQL command of the !group! "
     u"'%s'."},
});
const KernelStrings registered(kTexts);

}  // namespace
