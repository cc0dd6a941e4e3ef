#include "resources/choice_dialog.h"

#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

template <uint32_t kSelection>
constexpr DialogItem kItems[] = {
    DefaultButton(IDOK, u"OK", {162, 6, 40, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {162, 27, 40, 14}),
    ListBox(kChoiceRows, {6, 6, 150, 66}, LBS_USETABSTOPS | kSelection),
};
constexpr Wording kCaption = {u"Sélectionner une réponse", u"Select an Answer"};
constexpr DialogTemplate kSingle{kCaption, 212, 78, kItems<0>};
constexpr DialogTemplate kMultiple{kCaption, 212, 78, kItems<LBS_EXTENDEDSEL>};
const InFiveLanguages single_dialog(kSingleChoiceDialog, &kSingle);
const InFiveLanguages multiple_dialog(kMultipleChoiceDialog, &kMultiple);

}  // namespace
