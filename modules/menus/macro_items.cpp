// The menu entries of macro-commands.
#include "foundation/errors/messages.h"
#include "modules/menus/generated.h"
#include "resources/messages.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prgaction.h"

using namespace menus;

namespace {

constexpr uint32_t kUnknownType = GeneratedPlace(0), kNoAction = GeneratedPlace(1),
                   kNoItem = GeneratedPlace(2);

struct MacroMenu {
  uint32_t parent, separator, second_separator;
};
constexpr MacroMenu kSearches = {kActSearchMenu, kActSearchSeparator, kActSecondSearchSeparator},
                    kChanges = {kActRecordMenu, kActRecordSeparator, kActSecondRecordSeparator},
                    kQueries = {kActQueryMenu, kActQuerySeparator, kActSecondQuerySeparator};
// The menus of the types of macro-commands, from type 1 on.
constexpr MacroMenu kMenuOfType[] = {kSearches, kChanges, kChanges, kQueries, kSearches, kQueries, kChanges};

void AddEntry(const std::u16string& father, uint32_t kind, uint32_t id, const char16_t* label, uint32_t key) {
  _ModuleS* module = ModFindPrivateModuleH();
  const std::u16string name = GeneratedName(id);
  _ActionS* action = nullptr;
  const ResultCode result =
      ActAddActionF(module, 0, name.c_str(), kActCategoryMacro, id, label, label, label, u"", 0, &action);
  if (!Expect(result, kNoAction)) return;
  Expect(MenuAddItemF(module, name.c_str(), kind, 0, father.c_str(), action, kMenuLastPosition, label, key),
         kNoItem);
}

void AddSeparatorOnce(const std::u16string& father, uint32_t id) {
  if (!ActFindActionByIdH(0, id)) AddEntry(father, kMenuSeparator, id, u"", 0);
}

}  // namespace

ResultCode MenuAddMacroItemF(const char16_t* label, uint32_t macro_type, bool second_separator, uint32_t id,
                             uint32_t key) {
  if (macro_type == 0 || macro_type > std::size(kMenuOfType)) {
    ReportAndBreak(kUnknownType, u"Macro type=%u", {macro_type});
    return kBadParameter;
  }
  if (!label) label = u"";
  const MacroMenu& menu = kMenuOfType[macro_type - 1];
  const std::u16string father = NameOfItemOf(ActFindActionByIdH(0, menu.parent));
  if (father.empty()) {
    ShowMessage(kMessageNoMenu, {label});
    return kAlreadyShown;
  }
  AddSeparatorOnce(father, menu.separator);
  if (second_separator) AddSeparatorOnce(father, menu.second_separator);
  AddEntry(father, kMenuText, id, label, key);
  return kSuccess;
}
