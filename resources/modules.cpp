// Messages about modules and atoms, and the captions of the steps in which modules are loaded.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageNoRepository, u"DIncapable d'accéder aux tables du référentiel.",
     u"DUnable to access the repository tables."},
    {kMessageAtomDefinedTwice,
     u"DL'atome '%S' est défini plusieurs fois (plusieurs langues) dans le module '%S'.",
     u"DThe atom '%S' is defined more than once (in many languages) in the module '%S'."},
    {kMessageBadLogCode, u"DL'atome '%S' a un code de modification erroné dans le journal de transactions.",
     u"DThe atom '%S' has a bad modification code in the transaction log."},
    {kMessageLogDoesNotFit,
     u"DUne ou plusieurs erreurs d'intégrité entre le journal de transactions et le référentiel sont "
     u"survenues "
     u"au chargement du module %s.",
     u"DOne or more integrity errors between the transaction log and the repository occurred during loading "
     u"of "
     u"the module %s."},
    {2002, u"Chargement des modules", u"Loading modules"},
    {2003, u"Chargement des atomes du module %s,%s", u"Loading atoms of module %s,%s"},
    {2004, u"Chargement des blobs du module %s,%s", u"Loading blobs of module %s,%s"},
    {2005, u"Chargement des actions du module %s,%s", u"Loading actions of module %s,%s"},
    {2006, u"Chargement des menus du module %s,%s", u"Loading menus of module %s,%s"},
    {2007, u"Chargement des champs du module %s,%s", u"Loading fields of module %s,%s"},
    {2008, u"Chargement des formulaires du module %s,%s", u"Loading forms of module %s,%s"},
    {2009, u"Génération du micro-référentiel pour le module %s,%s",
     u"Creating micro-repository of module %s,%s"},
    {2016, u"Chargement des attributs", u"Loading persistences"},
    {2017, u"Chargement des types d'automation", u"Loading automation types"},
    {2143, u"Nom", u"Name"},
});
const KernelStrings registered(kTexts);

}  // namespace
