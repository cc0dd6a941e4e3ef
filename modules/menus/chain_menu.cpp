// The entries of the chain menu, and their loading from the repository.
#include "modules/menus/chain_menu.h"

#include "environment/windows/wait_cursor.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/fixed_text.h"
#include "modules/menus/generated.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgstart.h"

using namespace menus;

namespace {

constexpr uint32_t kNotOpen = GeneratedPlace(10), kNotBound = GeneratedPlace(11),
                   kNotDefined = GeneratedPlace(12), kNotExecuted = GeneratedPlace(13),
                   kNoParent = GeneratedPlace(14), kRowRefused = GeneratedPlace(15),
                   kNotFetched = GeneratedPlace(16), kNotClosed = GeneratedPlace(17),
                   kNotDeleted = GeneratedPlace(18);

constexpr uint32_t kMostLabel = 45, kMostProgram = 128, kMostSecurityId = 16, kMostRepeats = 99;
constexpr size_t kMostEntries = kActFirstMacro - kActFirstChained;
constexpr char16_t kMarkOfNewColumn = u'*', kMarkOfInactive = u'~';

constexpr char16_t kSelectEntries[] =
    u"SELECT   Y.MENUDESC, X.MENUPROG, X.ACCESSCAT, X.MENUPOS, X.APPOWNSYSTNAME, X.TALVIKPRGID "
    u"FROM     SYSTMENULIST X, SYSTMENULISTTXT Y "
    u"WHERE    X.APPSYSTNAME    = :1 "
    u"  AND    X.APPSUBSYSTNAME = :2 "
    u"  AND    X.APPSYSTNAME    = Y.APPSYSTNAME "
    u"  AND    X.APPSUBSYSTNAME = Y.APPSUBSYSTNAME "
    u"  AND    X.APPOWNSYSTNAME = Y.APPOWNSYSTNAME "
    u"  AND    X.MENUPOS        = Y.MENUPOS "
    u"  AND    LANGUE           = :3 "
    u"ORDER BY X.MENUPOS";

InstanceTable<ChainMenu> chain_menus;

// Returns the label, if need be with the first number that makes it unique.
std::optional<std::u16string> UniqueLabel(ChainMenu& menu, std::u16string_view label) {
  std::u16string candidate(label);
  const auto has_it = [&](const _ChainMenuItemS& entry) { return entry.label == candidate; };
  for (uint32_t repeat = 1; menu.Find(has_it); ++repeat) {
    if (repeat > kMostRepeats) return std::nullopt;
    const std::u16string suffix = u'(' + std::u16string(NumberText(repeat).text) + u')';
    candidate = std::u16string(label.substr(0, kMostLabel - suffix.size())) + suffix;
  }
  return candidate;
}

// Takes a deleted action off its entry. This is the trigger of each entry's action, since anybody may delete
// that.
void ForgetDeletedAction(uint32_t event, _ActionS*, void* entry) {
  if (event == kActEventDeleted) static_cast<_ChainMenuItemS*>(entry)->action = nullptr;
}

ResultCode AddActionAndItem(_ChainMenuItemS& entry, uint32_t id, const std::u16string& father,
                            bool is_separator, bool new_column) {
  _ModuleS* module = ModFindPrivateModuleH();
  const std::u16string name = GeneratedName(id);
  _ActionS* action = nullptr;
  ResultCode result = ActAddActionF(module, 0, name.c_str(), kActCategoryChaining, id, u"", u"", u"", u"",
                                    entry.inactive ? uint32_t{kActDisabled} : 0, &action);
  if (result != kSuccess) return result;
  if ((result = ActAttachTriggerF(action, ForgetDeletedAction, &entry)) != kSuccess) {
    ActDelActionF(action);
    return result;
  }
  entry.action = action;
  return MenuAddItemF(module, name.c_str(), is_separator ? kMenuSeparator : kMenuOwnerDrawn,
                      new_column ? kMenuNewColumn : 0, father.c_str(), action, kMenuLastPosition,
                      is_separator ? u"" : reinterpret_cast<const char16_t*>(&entry), 0);
}

const _ChainMenuItemS* EntryOf(const _ActionS* action) {
  if (!action || !CurrentChainMenu()) return nullptr;
  return CurrentChainMenu()->Find([action](const _ChainMenuItemS& entry) { return entry.action == action; });
}

struct Row {
  // Returns whether the user may run the program, which is "NAME" or "SYSTEM,NAME".
  bool MayBeRun() {
    std::u16string_view own_system = system.Trimmed();
    if (const size_t comma = program.Stored().find(u','); comma != own_system.npos) {
      own_system = program.Stored().substr(0, comma);
      if (own_system.starts_with(kLeadsToMenu)) own_system.remove_prefix(1);
    }
    return PrgChkExecRightF(access_category.Value(), std::u16string(own_system).c_str(), security_id.Cut()) !=
           0;
  }

  ResultCode Add(bool create) {
    const char16_t* text = label.Cut();
    const bool new_column = *text == kMarkOfNewColumn;
    if (new_column) ++text;
    const bool inactive = *text == kMarkOfInactive;
    if (inactive) ++text;
    return MenuAddChainItemF(text, program.Cut(), access_category.Value(), security_id.Cut(), new_column,
                             inactive, create);
  }

  siblings::DbText<kMostMenuText> label;
  siblings::DbText<kMostProgram> program;
  DbNumber<12> access_category, position;
  siblings::DbText<kMostModuleName> system;
  siblings::DbText<kMostSecurityId> security_id;
};

ResultCode AddRows(RepositoryQuery& query, Row& row, bool create) {
  bool any_accepted = false;
  const ResultCode result = query.ForEachRow(OnFailure::kInternalError, kNotFetched, [&]() -> ResultCode {
    if (create && (CurrentChainMenu()->entries.size() >= kMostEntries || !row.MayBeRun())) return kSuccess;
    any_accepted = true;
    return query.Check(row.Add(create), OnFailure::kInternalError, kRowRefused);
  });
  if (result != kSuccess && result != kNotFound) return result;
  return any_accepted ? kSuccess : kNotFound;
}

}  // namespace

ResultCode menus::StartChainMenu(uint32_t instance) { return chain_menus.Make(instance); }
ChainMenu* menus::CurrentChainMenu() { return chain_menus.Current(); }

_ChainMenuItemS* menus::LiveChainEntry(const void* address) {
  if (!CurrentChainMenu()) return nullptr;
  return CurrentChainMenu()->Find([address](const _ChainMenuItemS& entry) { return &entry == address; });
}

void MenuSetCurLangV(uint32_t language) {
  if (ChainMenu* menu = CurrentChainMenu()) menu->language = language;
}

ResultCode MenuLoadChainMenuFromVltExF(const char16_t* system, const char16_t* subsystem, bool create) {
  using enum OnFailure;
  ChainMenu* menu = CurrentChainMenu();
  if (!menu) return kBadHandle;
  const WaitCursor waiting;
  if (menu->language == 0) menu->language = EnvGetCurLangU();
  const NumberText language(menu->language);
  // The names are copied, since they may lie in an entry that is deleted now.
  KeyText<kMostModuleName> system_key;
  system_key.Set(system);
  const std::u16string subsystem_key(TextOrEmpty(subsystem));
  MenuDelAllChainMenuV();

  Row row;
  RepositoryQuery query(kNotClosed);
  if (query.Open(kSelectEntries) != kSuccess) return query.Check(kSqlParseError, kInternalError, kNotOpen);
  ResultCode result = query.BindAll(
      {{u":1", system_key.text}, {u":2", subsystem_key.c_str()}, {u":3", language.text, kFldNumber}});
  if (query.Check(result, kInternalError, kNotBound) != kSuccess) return result;
  result =
      query.DefineAll(row.label, row.program, row.access_category, row.position, row.system, row.security_id);
  if (query.Check(result, kInternalError, kNotDefined) != kSuccess) return result;
  if ((result = query.Execute(kNotExecuted)) != kSuccess) return result;
  if (create && !ActFindActionByIdH(0, kActChainMenu))
    return query.Check(kNotFound, kInternalError, kNoParent);
  return AddRows(query, row, create);
}

ResultCode MenuLoadChainMenuFromVltF(const char16_t* system, const char16_t* subsystem) {
  return MenuLoadChainMenuFromVltExF(system, subsystem, true);
}

ResultCode MenuAddChainItemF(const char16_t* label, const char16_t* program, uint32_t access_category,
                             const char16_t* security_id, bool new_column, bool inactive, bool create) {
  ChainMenu* menu = CurrentChainMenu();
  if (!menu) return kBadHandle;
  const std::u16string father = create ? NameOfItemOf(ActFindActionH(0, kChainMenuName)) : u"";
  if (create && father.empty()) return kNotFound;
  if (create && menu->entries.size() >= kMostEntries) return kAlreadyExists;
  const auto id = static_cast<uint32_t>(kActFirstChained + menu->entries.size());

  const std::u16string_view wanted = NameOf(label, kMostLabel);
  const bool is_separator = inactive && wanted.starts_with(u"-----");
  const std::optional own_label = is_separator ? std::u16string(wanted) : UniqueLabel(*menu, wanted);
  if (!own_label) return kAlreadyExists;
  menu->entries.push_back({*own_label, std::u16string(TextOrEmpty(program)),
                           std::u16string(NameOf(security_id, kMostSecurityId)), access_category, inactive});
  return create ? AddActionAndItem(menu->entries.back(), id, father, is_separator, new_column) : kSuccess;
}

void MenuDelAllChainMenuV() {
  ChainMenu* menu = CurrentChainMenu();
  while (menu && !menu->entries.empty()) {
    _ActionS* action = menu->entries.front().action;
    if (action) ActUnattachTriggerF(action, &menu->entries.front());
    menu->entries.pop_front();
    if (action) Expect(ActDelActionF(action), kNotDeleted);
  }
}

_ChainMenuItemS* MenuGetNextCMenuH(const _ChainMenuItemS* entry) {
  if (!CurrentChainMenu()) return nullptr;
  const _ChainMenuItemS* before = nullptr;
  return CurrentChainMenu()->Find(
      [&](const _ChainMenuItemS& candidate) { return std::exchange(before, &candidate) == entry; });
}

ResultCode MenuGetCMenuInfoF(const _ChainMenuItemS* entry, const char16_t** label, const char16_t** program,
                             uint32_t* access_category, uint32_t* inactive) {
  if (!LiveChainEntry(entry)) return kBadHandle;
  if (label) *label = entry->label.c_str();
  if (program) *program = entry->program.c_str();
  if (access_category) *access_category = entry->access_category;
  if (inactive) *inactive = entry->inactive;
  return kSuccess;
}

uint32_t MenuGetChainPrgAccessCatU(const _ActionS* action) {
  const _ChainMenuItemS* entry = EntryOf(action);
  return entry ? entry->access_category : 0;
}

const char16_t* MenuGetChainPrgNamePsz(const _ActionS* action) {
  const _ChainMenuItemS* entry = EntryOf(action);
  return entry ? entry->program.c_str() : nullptr;
}

uint32_t MenuFindChainMenuPosU(uint32_t character) {
  const char16_t mnemonic = platform::towupper(static_cast<char16_t>(character));
  if (mnemonic == 0 || !CurrentChainMenu()) return kNoPosition;
  uint32_t position = 0;
  for (const _ChainMenuItemS& entry : CurrentChainMenu()->entries) {
    if (entry.mnemonic == mnemonic && !entry.inactive) return position;
    ++position;
  }
  return kNoPosition;
}
