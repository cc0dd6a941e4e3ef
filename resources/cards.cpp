// Messages about the definitions of cards.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

// Supplies two messages in French and English: a card includes a group that isn't defined for the
// current language, or a card is defined in two modules. Both languages take their inserts in the
// same order.
constexpr auto kTexts = InFiveSlots({
    {kMessageGroupMissing,
     u"DLe !group! '%S' est inclus dans !thecard! '%S' mais n'est pas défini dans le référentiel pour la "
     u"langue courante.",
     u"DThe !group! '%s' is included in the !card! '%s' without being defined in the repository in the "
     u"actual language."},
    {kMessageCardDefinedTwice,
     u"D!Thecard! '%S' du module '%S.%S' est déjà défini!e! dans le module '%S.%S'.",
     u"DThe !card! '%S' of the module '%S.%S' is already defined in the module '%S.%S'."},
});
const KernelStrings registered(kTexts);

}  // namespace
