// The macro-commands of a data instance: making, deleting and finding them, and their properties.
#include <map>
#include <utility>

#include "environment/levels.h"
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "program/macros/macro.h"
#include "program/macros/search.h"
#include "resources/messages.h"
#include "zqkrnl/act.h"
#include "zqkrnl/card.h"
#include "zqkrnl/env.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/tasks.h"

using namespace macros;

namespace {

constexpr uint32_t kActionNotDeleted = Place(Module::MACDEF, 0), kUnknownScope = Place(Module::MACDEF, 1);

// Shared by all instances: MacroRegisterWrapperV fills it once per kind, while the wrapper objects
// themselves hang on each record.
_WrpClassS wrapper_class;

// The macro-commands of one data instance. The map owns the records and does not move them when
// others come or go, so a pointer from Find holds until that very record is erased.
struct _MacroListS {
  // Menu ids only grow, so the newest stands first.
  std::map<uint32_t, _MacroS, std::greater<>> by_menu_id;
  // A menu id, 0 for none. Deleting that macro-command alone does not reset it, so look it up with
  // Find before use.
  uint32_t last_executed = 0;

  // Only lets go of wrappers, which may outlive the records. Menu actions and the groups of
  // questions are left alone here, unlike in MacroDestroyMacroV.
  ~_MacroListS() {
    for (auto& [menu_id, macro] : by_menu_id) {
      DetachQuestions(macro);
      WrpDetachFromWrapperV(&wrapper_class, macro.wrappers);
    }
  }
};
// Current() is null without a data instance. The functions below then answer with null, zero or an
// error code, so they can be called at any time.
InstanceTable<_MacroListS> lists;

// Guards the index into kMenuOfType: a record can hold a type outside this range, since
// MacroCreateMacroF stores what it is given.
constexpr bool IsType(uint32_t type) { return type >= kMacroSelection && type <= kMacroInsert; }

// The menu for each type, from kMacroSelection on.
constexpr MacroMenuKind kMenuOfType[] = {kMacroMenuOfSelections, kMacroMenuOfChanges,    kMacroMenuOfChanges,
                                         kMacroMenuOfQueries,    kMacroMenuOfSelections, kMacroMenuOfQueries,
                                         kMacroMenuOfChanges};

auto OfType(uint32_t type) {
  return [=](const _MacroS& macro) { return macro.type == type; };
}
// The type is tested first because the index, type - 1, would miss the table for kMacroNoType.
auto InMenu(uint32_t kind) {
  return [=](const _MacroS& macro) { return IsType(macro.type) && kMenuOfType[macro.type - 1] == kind; };
}
bool IsUnsaved(const _MacroS& macro) { return macro.scope == kMacroUnsaved; }
bool IsAny(const _MacroS&) { return true; }

// Adds up the predicate's answers, each counting as 0 or 1.
template <class Wanted>
uint32_t Count(Wanted wanted) {
  const _MacroListS* list = lists.Current();
  if (!list) return 0;
  uint32_t count = 0;
  for (const auto& [menu_id, macro] : list->by_menu_id) count += wanted(macro);
  return count;
}

// Positions start at 1 and count only matches, from the newest. With ids 9, 7 and 4 of which 9 and
// 4 match, position 2 gives 4. Position 0 or one past the last match gives 0.
template <class Wanted>
uint32_t MenuIdAt(uint32_t position, Wanted wanted) {
  const _MacroListS* list = lists.Current();
  if (!list || position == 0) return 0;
  for (const auto& [menu_id, macro] : list->by_menu_id) {
    if (wanted(macro) && --position == 0) return menu_id;
  }
  return 0;
}

// The pointer leads into the record itself: it is good only until that property changes or the
// macro-command is deleted. Copy the text to keep it across either.
const char16_t* TextOf(uint32_t menu_id, std::u16string _MacroS::*property) {
  const _MacroS* macro = Find(menu_id);
  return macro ? (macro->*property).c_str() : nullptr;
}

// type_identity_t keeps the last argument out of the deduction, so the property alone sets the
// type and a plain 0 can stand for an unsigned none.
template <class Number>
Number NumberOf(uint32_t menu_id, Number _MacroS::*property, std::type_identity_t<Number> for_none) {
  const _MacroS* macro = Find(menu_id);
  return macro ? macro->*property : for_none;
}

// The common path of the setters. An unknown id is answered before a forbidden value, and in both
// cases the record stays as it was. Setting an equal value still marks the record as changed.
template <class Property, class Value>
ResultCode Change(uint32_t menu_id, Property _MacroS::*property, Value value, bool is_allowed = true) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  if (!is_allowed) return kBadParameter;
  macro->*property = value;
  MarkChanged(*macro);
  return kSuccess;
}

}  // namespace

_MacroS* macros::Find(uint32_t menu_id) {
  _MacroListS* list = lists.Current();
  if (!list) return nullptr;
  const auto found = list->by_menu_id.find(menu_id);
  return found == list->by_menu_id.end() ? nullptr : &found->second;
}

// A copy of the ids, which lets callers delete macro-commands while they go through it.
std::vector<uint32_t> macros::MenuIds() {
  std::vector<uint32_t> ids;
  if (const _MacroListS* list = lists.Current()) {
    for (const auto& [menu_id, macro] : list->by_menu_id) ids.push_back(menu_id);
  }
  return ids;
}

bool macros::IsLeftOut(uint32_t type) {
  // The type must be valid before it serves as an index; types outside the range are never left
  // out.
  return IsType(type) && kMenuOfType[type - 1] == kMacroMenuOfChanges && ActIsDeniedB(kActRecordMacroMenu);
}

int32_t macros::HighestLevel() {
  const char16_t* level = nullptr;
  const ResultCode result = ProtGetAssignValF(PrgGetCurProfileH(), u"$SYSTEM", u"$SAVE_MACRO", &level);
  if (result != kSuccess || !level) return kMacroScopeSystem;  // the repository does not limit it
  return static_cast<int32_t>(platform::_wtoi64(level));
}

std::u16string macros::CaptionOf(const _MacroS& macro) {
  // The name ends at a tab or at the two characters \a, whichever comes first; with neither, both
  // searches give npos and the whole name stays. "&Open\tCtrl+O" gives "Open".
  std::u16string caption = macro.name.substr(0, std::min(macro.name.find(u'\t'), macro.name.find(u"\\a")));
  // The search goes on one past the erased mark, so the second of a doubled mark survives: "R&&D"
  // gives "R&D".
  for (size_t mark = caption.find(u'&'); mark != caption.npos; mark = caption.find(u'&', mark + 1))
    caption.erase(mark, 1);
  return caption;
}

void macros::MarkChanged(_MacroS& macro) {
  // Only a stored record becomes a changed one. A new record stays new, however often its
  // properties are set.
  if (macro.state == kMacroStored) macro.state = kMacroChanged;
}

WindowHandle macros::MainWindow() {
  const _MasterS* master = MisFindCurMasterP();
  return master ? master->main_window : nullptr;
}

std::u16string macros::RecordTable(uint32_t place) {
  const std::u16string table = search::KeyTableOf(PrgGetStdVGrpNamePsz());
  if (table.empty()) {
    ReportAndBreak(place, u"No key, Group=%s", {PrgGetStdVGrpNamePsz()});
    ShowMessage(kMessageNoRecordKey, {});
  }
  return table;
}

// ---- Making and deleting

ResultCode MacroDefInitTaskF(uint32_t instance) { return lists.Make(instance); }

// Makes the record first and then, where it is due, its menu item. The type is not checked here,
// and the scope counts as the stored one, too.
ResultCode MacroCreateMacroF(const char16_t* unique_name, const char16_t* name, uint32_t type, int32_t scope,
                             const char16_t* scope_id, const char16_t* sql, const char16_t* description,
                             uint32_t accelerator, const char16_t* card_name, uint32_t state,
                             uint32_t* menu_id) {
  _MacroListS* list = lists.Current();
  if (!list) return kBadHandle;
  const uint32_t id = ActNewMenuIdU();
  _MacroS& macro = list->by_menu_id[id];
  macro.unique_name = NameOf(unique_name, kMostName);
  macro.name = NameOf(name, kMostName);
  macro.type = type;
  macro.scope = macro.stored_scope = scope;
  macro.scope_id = NameOf(scope_id, kMostName);
  macro.card_name = NameOf(card_name, kMostCardName - 1);
  macro.accelerator = accelerator;
  macro.menu_id = id;
  macro.state = state;
  macro.sql = TextOrEmpty(sql);
  macro.description = TextOrEmpty(description);
  // Handed out before the menu is touched: if adding the item fails, the record stays and the
  // caller can still reach it.
  if (menu_id) *menu_id = id;

  // A copy, because the record could be deleted while the menu is being changed.
  const std::u16string label = macro.name;
  // No item for a macro-command with an existing card, for a scope that does not apply, or for a
  // type left out. That is still a success: the record is there and can be found.
  if (MacroGetAttachedCardH(id) || !MacroIsAccessMatchB(scope, scope_id) || IsLeftOut(type)) return kSuccess;
  return MenuAddMacroItemF(label.c_str(), type, scope < kMacroScopeWorkstation, id, accelerator);
}

// Takes a record of the current instance and leaves the pointer dangling. Deleting the action or
// the questions may lead back here for the same record; is_going makes such a nested call return
// at once, so nothing is released twice.
void MacroDestroyMacroV(_MacroS* macro) {
  _MacroListS* list = lists.Current();
  if (!list || !macro || std::exchange(macro->is_going, true)) return;
  // Kept apart from the record, as it is needed for the action and again for the final erase.
  const uint32_t menu_id = macro->menu_id;
  if (_ActionS* action = ActFindActionByIdH(0, menu_id)) Expect(ActDelActionF(action), kActionNotDeleted);
  DeleteQuestions(*macro);
  WrpDetachFromWrapperV(&wrapper_class, macro->wrappers);
  // Must come last: it destroys the record that the steps above still use.
  list->by_menu_id.erase(menu_id);
}

ResultCode MacroDelMacroF(uint32_t menu_id) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  MacroDestroyMacroV(macro);
  return kSuccess;
}

ResultCode MacroDelAllMacroF() {
  // Works from a copy of the ids, since deleting changes the map. An id that vanished meanwhile is
  // just not found, and that result is ignored.
  const std::vector<uint32_t> ids = MenuIds();
  for (uint32_t menu_id : ids) MacroDelMacroF(menu_id);
  MacroSetLastExecMacroV(0);
  return ids.empty() ? kNotFound : kSuccess;
}

void MacroDelOutOfScopeMacroV() {
  for (uint32_t menu_id : MenuIds()) {
    // Looked up again for each id, because an earlier deletion may have taken this one along.
    const _MacroS* macro = Find(menu_id);
    if (macro && !MacroIsAccessMatchB(macro->scope, macro->scope_id.c_str())) MacroDelMacroF(menu_id);
  }
}

// ---- Finding

bool MacroIsAccessMatchB(int32_t scope, const char16_t* scope_id) {
  // These two scopes apply to everyone, so the scope id is not looked at.
  if (scope == kMacroUnsaved || scope == kMacroScopeOption) return true;
  if (scope >= kMacroScopeWorkstation && scope <= kMacroScopeSystem)
    return LevelApplies(static_cast<uint32_t>(scope), scope_id, kMostName);
  // An unknown scope is reported and counts as no match: such a macro-command gets no menu item,
  // and MacroDelOutOfScopeMacroV deletes it.
  ReportAndBreak(kUnknownScope, u"Access type=%i, Name=%s", {scope, scope_id});
  return false;
}

// kNoMacro stands for the newest macro-command here.
_MacroS* MacroFindMacroP(uint32_t menu_id) {
  return Find(menu_id == kNoMacro ? MacroFindNextMacroU(0) : menu_id);
}

uint32_t MacroGetMenuIdU(_MacroS* macro) { return macro ? macro->menu_id : kNoMacro; }
bool MacroIsMenuIdValidB(uint32_t menu_id) { return menu_id != kNoMacro; }

// Ignores case. If several share a unique name, the newest is found.
uint32_t MacroFindMacroByNameU(const char16_t* unique_name) {
  const std::u16string_view name = NameOf(unique_name, kMostName);
  return MenuIdAt(1, [&](const _MacroS& macro) { return platform::EqualNoCase(macro.unique_name, name); });
}

// Steps from newest to oldest, starting with 0 and ending with 0. The given id must still exist,
// so fetch the next one before deleting the current.
uint32_t MacroFindNextMacroU(uint32_t menu_id) {
  if (menu_id == 0) return MenuIdAt(1, IsAny);
  if (!Find(menu_id)) return 0;
  const auto& all = lists.Current()->by_menu_id;
  // The map sorts downwards, so upper_bound gives the next smaller id: with 9, 7 and 4, it leads
  // from 9 to 7.
  const auto next = all.upper_bound(menu_id);
  return next == all.end() ? 0 : next->first;
}

uint32_t MacroGetCountU() { return Count(IsAny); }
uint32_t MacroGetNbOfMacroU(uint32_t type) { return Count(OfType(type)); }
// Uses the same test as the count above, so positions 1 up to that count all give an id, as long
// as nothing is added or deleted in between.
uint32_t MacroFindMacroByPosU(uint32_t type, uint32_t position) { return MenuIdAt(position, OfType(type)); }
uint32_t MacroGetNbOfMacroByTypeU(uint32_t menu_kind) { return Count(InMenu(menu_kind)); }
uint32_t MacroFindMacroByTypeByPosU(uint32_t menu_kind, uint32_t position) {
  return MenuIdAt(position, InMenu(menu_kind));
}
uint32_t MacroGetNbOfUnsavedMacroU() { return Count(IsUnsaved); }
uint32_t MacroFindUnsavedMacroByPosU(uint32_t position) { return MenuIdAt(position, IsUnsaved); }

uint32_t MacroGetLastExecMacroU() {
  const _MacroListS* list = lists.Current();
  return list ? list->last_executed : 0;
}

// The id is stored unchecked; 0 clears it.
void MacroSetLastExecMacroV(uint32_t menu_id) {
  if (_MacroListS* list = lists.Current()) list->last_executed = menu_id;
}

// ---- Properties

const char16_t* MacroGetMacroUniqueNamePsz(uint32_t menu_id) {
  return TextOf(menu_id, &_MacroS::unique_name);
}
const char16_t* MacroGetMacroNamePsz(uint32_t menu_id) { return TextOf(menu_id, &_MacroS::name); }
const char16_t* MacroGetMacroScopeIdPsz(uint32_t menu_id) { return TextOf(menu_id, &_MacroS::scope_id); }
const char16_t* MacroGetMacroSqlCmdPsz(uint32_t menu_id) { return TextOf(menu_id, &_MacroS::sql); }
const char16_t* MacroGetMacroDescPsz(uint32_t menu_id) { return TextOf(menu_id, &_MacroS::description); }
uint32_t MacroGetMacroTypeU(uint32_t menu_id) { return NumberOf(menu_id, &_MacroS::type, kMacroNoType); }
int32_t MacroGetMacroScopeU(uint32_t menu_id) { return NumberOf(menu_id, &_MacroS::scope, kMacroNoScope); }
uint32_t MacroGetMacroAccKeyU(uint32_t menu_id) { return NumberOf(menu_id, &_MacroS::accelerator, 0); }
// An unknown id gives kNoMacro, which callers must tell apart from the states.
uint32_t MacroGetStateU(uint32_t menu_id) { return NumberOf(menu_id, &_MacroS::state, kNoMacro); }

// The record keeps the card's name, not a pointer, and the card is looked up on each call. Null
// thus means no macro-command, no name or no card of that name.
_CardDefS* MacroGetAttachedCardH(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  return macro && !macro->card_name.empty() ? CardDefFindCardH(macro->card_name.c_str()) : nullptr;
}

// Changes the record only; the menu is not called from here.
ResultCode MacroSetMacroNameF(uint32_t menu_id, const char16_t* name) {
  return Change(menu_id, &_MacroS::name, NameOf(name, kMostName));
}

ResultCode MacroSetMacroTypeF(uint32_t menu_id, uint32_t type) {
  // Stricter than MacroCreateMacroF: kMacroNoType is refused.
  return Change(menu_id, &_MacroS::type, type, IsType(type));
}

ResultCode MacroSetMacroScopeU(uint32_t menu_id, int32_t scope) {
  // kMacroUnsaved is tested on its own, apart from the range of real scopes. stored_scope is left
  // alone, so the record still tells which scope the repository has after the user picks another.
  const bool is_scope = scope == kMacroUnsaved || (scope >= kMacroScopeOption && scope <= kMacroScopeSystem);
  return Change(menu_id, &_MacroS::scope, scope, is_scope);
}

ResultCode MacroSetMacroScopeIdF(uint32_t menu_id, const char16_t* scope_id) {
  return Change(menu_id, &_MacroS::scope_id, NameOf(scope_id, kMostName));
}

ResultCode MacroSetMacroSqlCmdF(uint32_t menu_id, const char16_t* sql) {
  return Change(menu_id, &_MacroS::sql, TextOrEmpty(sql));
}

ResultCode MacroSetMacroDescF(uint32_t menu_id, const char16_t* description) {
  return Change(menu_id, &_MacroS::description, TextOrEmpty(description));
}

ResultCode MacroSetMacroAccKeyF(uint32_t menu_id, uint32_t accelerator) {
  return Change(menu_id, &_MacroS::accelerator, accelerator);
}

ResultCode MacroSetAttachedCardF(uint32_t menu_id, _CardDefS* card) {
  // A null card empties the name and so detaches the card. The result of the change is dropped: an
  // unknown id is a success as well.
  Change(menu_id, &_MacroS::card_name, NameOf(card ? CardDefGetNamePsz(card) : nullptr, kMostCardName));
  return kSuccess;
}

// Sets the state directly instead of through Change, whose MarkChanged would turn kMacroStored
// into kMacroChanged at once.
ResultCode MacroSetStateF(uint32_t menu_id, uint32_t state) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  if (state > kMacroAccepted) return kBadParameter;
  macro->state = state;
  return kSuccess;
}

// ---- Wrappers

void MacroRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                           WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* MacroGetWrapperObjP(uint32_t menu_id, uint32_t kind) {
  _MacroS* macro = Find(menu_id);
  // The slots belong to the record, one for each kind, and MacroDestroyMacroV detaches them before
  // the record goes.
  return macro ? WrpGetWrapperObjP(macro, &wrapper_class, kind, macro->wrappers) : nullptr;
}
