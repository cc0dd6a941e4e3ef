// Texts of the kernel's file formats.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageFileNotWritten, u"SIncapable de créer le fichier de chargement rapide %s.",
     u"SUnable to create the fast loading file %s."},
});
const KernelStrings registered(kTexts);

}  // namespace
