// Dialogs, menus, accelerators and pictures of the kernel. A layer keeps its own in a file beside its texts:
//
//   using namespace platform;
//   using namespace platform::rows;
//
//   constexpr DialogItem kSaveItems[] = {
//       Label(kNoId, {u"&Nom :", u"&Name:"}, {7, 9, 30, 9}),
//       EditBox(15, {40, 7, 113, 12}),
//       DefaultButton(IDOK, u"OK", {59, 26, 45, 14}),
//       PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {108, 26, 45, 14}),
//   };
//   constexpr DialogTemplate kSave{{u"Enregistrer", u"Save"}, 160, 47, kSaveItems};
//   const InFiveLanguages save_dialog(310, &kSave);
//
//   constexpr MenuItem kFile[] = {Command(102, {u"&Enregistrer", u"&Save"}), Separator(), ...};
//   constexpr MenuItem kBar[] = {Popup({u"&Fichier", u"&File"}, kFile), ...};
//   const InFiveLanguages memo_menu(u"MEMOMENU", kBar);  // "MEMOMENU1" to "MEMOMENU5"
//
//   constexpr Accelerator kKeys[] = {{'E', Accelerator::kControl, 116}, {VK_F1, 0, 190}};
//   const Resource memo_keys(nullptr, u"MEMO_ACC", kKeys);
//
// A dialog unit is two pixels. Dialogs look alike with a margin of 7 units, 4 between neighbours, buttons 14
// high, edits 12, check boxes and radio buttons 10, and labels 9, set 2 below the top of their edit. A
// character takes about 3.5 units.
#pragma once

#include "platform/desktop/resource.h"

// A resource in five languages, which stand at number + 64 x (language - 1), or at the name followed by the
// language's digit.
class InFiveLanguages : platform::Resource {
 public:
  InFiveLanguages(platform::ResourceName base, Content content)
      : Resource(nullptr, base, content, kFiveLanguages) {}
};
