// The context menu of edits. Its commands are the messages that the edit is to be sent.
#include "resources/edit_menu.h"

#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr MenuItem kCommands[] = {
    Command(WM_CUT, {u"Coupe&r", u"Cu&t"}),
    Command(WM_COPY, {u"&Copier", u"&Copy"}),
    Command(WM_PASTE, {u"C&oller", u"&Paste"}),
    Command(WM_CLEAR, {u"E&ffacer", u"&Delete"}),
    Separator(),
    Command(EM_SETSEL, {u"Tout &sélectionner", u"Select &All"}),
};
constexpr MenuItem kMenu[] = {Popup({u"Édition", u"Edit"}, kCommands)};
const InFiveLanguages context_menu(kEditContextMenu, kMenu);

}  // namespace
