#include "resources/default_dialogs.h"

#include <algorithm>
#include <array>

#include "resources/templates.h"

namespace {

using namespace platform;
using namespace platform::rows;

constexpr DialogItem kListItems[] = {
    ListBox(kDefaultFields, {7, 7, 150, 108}),
    DefaultButton(kDefaultModify, {u"Modifier...", u"Modify..."}, {164, 7, 50, 14}),
    PushButton(IDCANCEL, {u"Fermer", u"Close"}, {164, 25, 50, 14}),
};
constexpr DialogTemplate kList{
    {u"Choisir une valeur par défaut", u"Select a Default Value"}, 221, 122, kListItems};
const InFiveLanguages list_dialog(kDefaultListDialog, &kList);

// ---- The editors, in the order of the Tab key: what stands before the units, those, and the rest

constexpr std::array kBeforeUnits = {
    GroupBox(kNoId, {u"Origine", u"Origin"}, {7, 5, 236, 49}),
    FirstRadioButton(kOriginConstant, {u"Constante", u"Constant"}, {14, 19, 68, 10}),
    NextRadioButton(kOriginField, {u"Valeur courante", u"Actual Value"}, {14, 35, 68, 10}),
    EditBox(kOriginConstantText, {86, 18, 150, 12}),
    ComboBox(kOriginFields, {86, 35, 150, 100}, CBS_DROPDOWNLIST),
    GroupBox(kNoId, {u"Opération", u"Operation"}, {7, 58, 236, 47}),
    FirstRadioButton(kOperationAdd, {u"Additionner", u"Add"}, {14, 72, 68, 10}),
    NextRadioButton(kOperationSubtract, {u"Soustraire", u"Substract"}, {14, 88, 68, 10}),
    Label(kNoId, {u"Pas :", u"Step:"}, {86, 73, 22, 9}),
    EditBox(kOperationStep, {110, 71, 126, 12}),
};
constexpr std::array kAfterUnits = {
    GroupBox(kNoId, {u"Attribut", u"Attribute"}, {7, 109, 236, 31}),
    CheckBox(kSettingHidden, {u"Champ invisible", u"Invisible Field"}, {14, 123, 68, 10}),
    CheckBox(kSettingCaretAtEnd, {u"Positionnement à la fin", u"Positionning at the End"},
             {86, 123, 150, 10}),
    DefaultButton(IDOK, u"OK", {139, 147, 50, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {193, 147, 50, 14}),
};

constexpr std::array<DialogItem, 3> Units(int32_t first_id, Wording first, Wording second, Wording third) {
  return {FirstRadioButton(first_id, first, {86, 88, 54, 10}),
          NextRadioButton(first_id + 1, second, {142, 88, 42, 10}),
          NextRadioButton(first_id + 2, third, {186, 88, 52, 10})};
}

template <size_t N>
constexpr auto EditorItems(const std::array<DialogItem, N>& units) {
  std::array<DialogItem, kBeforeUnits.size() + N + kAfterUnits.size()> items{};
  auto next = std::ranges::copy(kBeforeUnits, items.begin()).out;
  std::ranges::copy(kAfterUnits, std::ranges::copy(units, next).out);
  return items;
}

constexpr auto kNumberItems = EditorItems<0>({});
constexpr auto kDateItems =
    EditorItems(Units(kFirstDateUnit, {u"Jour", u"Day"}, {u"Mois", u"Month"}, {u"Année", u"Year"}));
constexpr auto kTimeItems =
    EditorItems(Units(kFirstTimeUnit, {u"Seconde", u"Second"}, u"Minute", {u"Heure", u"Hour"}));
constexpr auto kTextItems =
    EditorItems(Units(kFirstTextUnit, {u"Numérique", u"Numeric"}, {u"Lettre", u"Letter"}, u"Alpha-num."));

constexpr DialogTemplate Editor(std::span<const DialogItem> items) {
  return {{u"Modifier la valeur par défaut", u"Modify Default Value"}, 250, 168, items};
}
constexpr DialogTemplate kNumber = Editor(kNumberItems), kDate = Editor(kDateItems),
                         kTime = Editor(kTimeItems), kText = Editor(kTextItems);
const InFiveLanguages number_dialog(kDefaultNumberDialog, &kNumber), date_dialog(kDefaultDateDialog, &kDate),
    time_dialog(kDefaultTimeDialog, &kTime), text_dialog(kDefaultTextDialog, &kText);

}  // namespace
