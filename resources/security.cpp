// Messages of the security module.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kMessages = InFiveSlots({
    {2168, u"DL'entrée de sécurité %s n'est pas définie dans le dictionnaire.",
     u"DThe security entry %s isn't defined in the dictionnary."},
});
const KernelStrings messages(kMessages);

}  // namespace
