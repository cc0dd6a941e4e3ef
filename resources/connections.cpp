#include "resources/connections.h"

#include "resources/messages.h"
#include "resources/strings.h"
#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr auto kTexts = InFiveSlots({
    {kMessageNoCatalog, u"SImpossible d'accéder au fichier des connexions (%S).",
     u"SUnable to access the connection file (%S)."},
    {kMessageNoConnection,
     u"DAucune connexion n'est définie.\nUtilisez 'ZQTool' ou l'assistant de connexion pour en définir une.",
     u"DNo connection defined.\nUse 'ZQTool' or the 'Connection Wizard' to define a connection."},
    {kMessageNoRepositoryConnection,
     u"DAucune connexion au dictionnaire autre que 'Programmeur seulement' n'est définie.\n"
     u"Utilisez le programme 'ZQTools' pour en définir une.",
     u"DNo connection for the repository and not 'Programmer Only' defined.\n"
     u"Use the 'ZQTools' program to define one."},
    {kMessageUnknownConnection, u"DLa connexion n'existe pas.\n%S", u"DThe connection doesn't exist.\n%S"},
    {kMessageNoSettingsFile,
     u"SLe fichier de configuration (%S) n'existe pas. Il indique où se trouve le fichier des connexions.",
     u"SThe settings file (%S) doesn't exist. It tells where the connection file is."},
});
const KernelStrings texts(kTexts);

constexpr DialogItem kConnectionsItems[] = {
    Label(kNoId, {u"C&onnexions :", u"C&onnections:"}, {7, 7, 186, 9}),
    ListBox(kConnectionsList, {7, 18, 186, 84}, LBS_USETABSTOPS),
    DefaultButton(IDOK, {u"&Connecter", u"&Connect"}, {89, 109, 50, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {143, 109, 50, 14}),
};
constexpr DialogTemplate kConnections{
    {u"Choix d'une connexion", u"Select a Connection"}, 200, 130, kConnectionsItems};
const InFiveLanguages connections_dialog(kConnectionsDialog, &kConnections);

constexpr DialogItem kPasswordItems[] = {
    GroupBox(kPasswordFrame, u"", {7, 5, 186, 34}),
    Label(kNoId, {u"&Mot de passe :", u"&Password:"}, {14, 21, 52, 9}),
    EditBox(kPasswordEdit, {69, 19, 117, 12}, ES_PASSWORD),
    DefaultButton(IDOK, u"OK", {89, 46, 50, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {143, 46, 50, 14}),
};
constexpr DialogTemplate kPassword{
    {u"Mot de passe de la connexion", u"Connection Password"}, 200, 67, kPasswordItems};
const InFiveLanguages password_dialog(kPasswordDialog, &kPassword);

}  // namespace
