// The dialog and the message of the selection buffer.
#include "resources/selection_buffer.h"

#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

using namespace platform;
using namespace platform::rows;

namespace {

constexpr DialogItem kGoToItems[] = {
    Label(kGoToLabel, {u"Aller à la fiche (1 à %lu) :", u"Goto to card (1 to %lu) :"}, {7, 9, 112, 9}),
    EditBox(kGoToNumber, {123, 7, 50, 12}),
    DefaultButton(IDOK, u"OK", {38, 28, 45, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {87, 28, 45, 14}),
    PushButton(kGoToApply, {u"Appliquer", u"Apply"}, {136, 28, 45, 14}),
};
constexpr DialogTemplate kGoTo{{u"Aller à la fiche", u"Go to Card"}, 188, 49, kGoToItems};
const InFiveLanguages go_to_dialog(kGoToLineDialog, &kGoTo);

constexpr auto kTexts = InFiveSlots({
    {kMessageInvalidLine,
     u"DLe tampon de sélection contient une valeur invalide. Un code de validation du programmeur pourrait "
     u"être en erreur.",
     u"DThe selection buffer contains an invalid value. A programmer's validation code could be in error."},
});
const KernelStrings registered(kTexts);

}  // namespace
