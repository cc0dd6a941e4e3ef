// Messages about group instances.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageDiskFull, u"SLe disque est plein. Pas d'espace pour le fichier de recouvrement.",
     u"SDisk is full. No space for the overlay file."},
    {kMessageNoRoomForLine, u"SMémoire ou espace disque insuffisant pour agrandir le fichier temporaire.",
     u"SOut of memory or out of disk space when increasing temporary file size."},
    {kMessageNoInstance, u"DIncapable de créer l'occurrence de !group! '%s'.",
     u"DUnable to create the !groupinstance! '%s'."},
});
const KernelStrings registered(kTexts);

}  // namespace
