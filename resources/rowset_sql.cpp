// Messages about the SQL of group instances.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageNoFields, u"DAucun champ n'est défini dans le !group! %S.",
     u"DNo fields are defined in the %S !group!."},
    {kMessageNoField,
     u"DImpossible de trouver le champ '%s' défini dans la partie personnalisée de la commande SQL du "
     u"!group! '%s'.",
     u"DUnable to find the field '%s' defined in the customized portion of the SQL command of the !group! "
     u"'%s'."},
});
const KernelStrings registered(kTexts);

}  // namespace
