// Messages and texts about the controls of forms.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageNoSuchChoice,
     u"PLe nombre de choix du champ '%S' (!group! '%S') ne correspond pas\nau nombre de contrôles définis "
     u"pour ce champ.",
     u"PThe number of choices for the field '%S' (!group! '%S') doesn't match\nthe number of controls "
     u"defined for this field."},
    {kMessageComponentNotListed,
     u"DIncapable de créer le composant ActiveX '%s'. Causes possibles de cette erreur :\n\n- L'utilisation "
     u"de ce composant dans le !group! '%s' n'a pas été définie pour ce module.\nUtilisez la boîte de "
     u"dialogue Composants pour l'ajouter dès que possible.\n\n- Le composant ActiveX n'a pas été installé "
     u"(ou pas correctement) sur cet ordinateur.",
     u"DUnable to create the ActiveX component '%s'. Possible causes for this error are:\n\n- The use of "
     u"this component in the !group! '%s' has not been defined for this module.\nUse the Component dialog "
     u"box to add it as soon as possible.\n\n- The ActiveX component was not installed (or was not installed "
     u"correctly) on this computer."},
    {2155, u"Arrêt de tabulation", u"Tab stop"},
    {2156,
     u"Erreur de programme : le formulaire contient un contrôle Date lié à un champ qui n'est pas de type "
     u"Date. Changez le type du champ en Date pour accéder à ce formulaire (Type=%d).",
     u"Program error : the form contains a Date control linked to a non-Date field. Modify the field type to "
     u"Date to acceed this form (Type=%d)."},
    {2167, u"Le composant est utilisé dans un des formulaires du module et ne peut être enlevé.",
     u"The component is used in one of the modules' forms and cannot be removed."},
    {2169, u"Incapable de créer le contrôle '%s'. Essayez de corriger le problème !",
     u"Unable to create the control '%s'. Try to correct the problem!"},
});
const KernelStrings registered(kTexts);

}  // namespace
