#include "resources/environment.h"

#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {kTextModules, u"Liste des modules", u"List of Modules"},
    {kTextFirstModuleColumn, u"Nom du module", u"Module Name"},
    {kTextFirstModuleColumn + 1, u"Société", u"Company"},
    {kTextFirstModuleColumn + 2, u"Version", u"Version"},
    {kTextFirstModuleColumn + 3, u"Description", u"Description"},
    {kTextSendReport,
     u"Le programme a rencontré un problème. Voulez-vous envoyer plus d'informations par internet pour aider "
     u"à "
     u"le diagnostiquer ?",
     kSendReportInEnglish},
});
const KernelStrings texts(kTexts);

constexpr DialogItem kModulesItems[] = {
    ListView(kModulesList, {7, 7, 366, 168}),
    DefaultButton(IDOK, u"OK", {108, 182, 50, 14}),
    PushButton(kModulesCopy, {u"Copier dans le presse-papiers", u"Copy to Clipboard"}, {162, 182, 110, 14}),
};
constexpr DialogTemplate kModules{
    {u"Liste des modules", u"Modules List"}, 380, 203, kModulesItems, kDialogStyle | WS_THICKFRAME};
const InFiveLanguages modules_dialog(kModulesDialog, &kModules);

constexpr int16_t TopOf(int32_t id) { return static_cast<int16_t>(7 + 16 * (id - kTechnicalErrorCode)); }
constexpr DialogItem Name(int32_t id, Wording text) {
  return Label(kNoId, text, {7, static_cast<int16_t>(TopOf(id) + 2), 88, 9});
}
constexpr DialogItem Value(int32_t id) { return EditBox(id, {99, TopOf(id), 64, 12}, ES_READONLY); }

constexpr DialogItem kTechnicalItems[] = {
    DefaultButton(IDOK, u"OK", {69, 138, 45, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {118, 138, 45, 14}),
    Name(kTechnicalErrorCode, {u"Code de l'erreur :", u"Error Code:"}),
    Value(kTechnicalErrorCode),
    Name(kTechnicalErrorPosition, {u"Position de l'erreur :", u"Error Position:"}),
    Value(kTechnicalErrorPosition),
    Name(kTechnicalDumpMode, {u"Mode de vidage :", u"Dump Mode:"}),
    Value(kTechnicalDumpMode),
    Name(kTechnicalBlocks, {u"Nb de blocs alloués :", u"Nb Allocated Blocks:"}),
    Value(kTechnicalBlocks),
    Name(kTechnicalUserBytes, {u"Taille des blocs alloués :", u"Size Allocated Blocks:"}),
    Value(kTechnicalUserBytes),
    Name(kTechnicalGrossBytes, {u"Taille totale :", u"Total Size:"}),
    Value(kTechnicalGrossBytes),
    Name(kTechnicalAllocations, {u"Nb d'allocations :", u"Nb of Allocations:"}),
    Value(kTechnicalAllocations),
    Name(kTechnicalFrees, {u"Nb de blocs libérés :", u"Nb of Free Blocks:"}),
    Value(kTechnicalFrees),
};
constexpr DialogTemplate kTechnical{
    {u"Informations techniques", u"Technical Information"}, 170, 159, kTechnicalItems};
const InFiveLanguages technical_dialog(kTechnicalDialog, &kTechnical);

}  // namespace
