// Actions: the named, numbered commands of a program. The number is the command id that menus, keys and
// buttons send to the main window; prgaction.h has the standard ones.
//
// Several modules may define one name. The definition of the latest module is the *effective* one, the others
// wait behind it. Names hold 16 characters and compare without case and trailing blanks. The two banks are
// separate spaces of names and ids; the kernel's own actions are in bank 0.
//
// Actions belong to their modules, texts to their actions. A bad action returns kBadHandle, null, 0 or false.
#pragma once

#include "zqkrnl/list.h"

struct _ActionS;
struct _BufFileS;
struct _ModuleS;
struct _WrpClassS;

enum _ActionCatE : uint32_t {
  kActCategoryGeneral = 0,
  kActCategoryCardInDb = 1,
  kActCategoryLine = 2,
  kActCategoryForm = 3,
  kActCategoryCardInMemory = 4,
  kActCategoryChoice = 5,
  kActCategoryMemo = 6,
  kActCategoryCommit = 7,  // enabled while there is work to commit
  kActCategoryCopy = 8,
  kActCategoryPaste = 9,
  kActCategoryConfiguration = 10,
  kActCategoryMacro = 11,
  kActCategoryChaining = 12,
  kActCategoryCount = 13,
  kActNoCategory = 255,  // of a bad action
};

enum : uint32_t {
  kActHidden = 1,
  kActDisabled = 2,
  kActChecked = 4,
  // These are for ActSetStateF only.
  kActEnabled = 8,
  kActUnchecked = 16,
  kActShown = 32,
};

inline constexpr uint32_t kActAutomaticId = 0xFFFFFFFF;  // asks for an id of the kernel's choice

// ---- Adding and deleting

// Adds an action to a module. A withdrawn one of that name is revived in place. `action` may be null. Returns
// kAlreadyExists when the name has a living action, or the module has the name or the id; kAlreadyShown when
// the id is another name's.
ZQ_API ResultCode ActAddActionF(_ModuleS* module, uint32_t bank, const char16_t* name, uint32_t category,
                                uint32_t id, const char16_t* tooltip, const char16_t* status_bar_text,
                                const char16_t* button_text, const char16_t* help_text, uint32_t state,
                                _ActionS** action);
// Frees an action that ActAddActionF has made. One from the repository is *withdrawn*: it stays, but is
// neither enabled nor visible.
ZQ_API ResultCode ActDelActionF(_ActionS* action);
// Frees the effective actions; those that wait behind them take their places. Returns kNotFound also after
// success, kBadParameter for an unknown bank.
ZQ_API ResultCode ActDelAllActionF(uint32_t bank);
// Adds a copy of each action of the source, as ActAddActionF does, up to the first failure.
ZQ_API ResultCode ActModCloneAllActionF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                        uint32_t target_bank);
ZQ_API uint32_t ActNewMenuIdU();  // the next id for a macro-command
ZQ_API void ActInitModListV(_ListHeaderS* list);

// ---- Finding. Walks go by name.

ZQ_API bool ActIsHndValidB(const void* action);
ZQ_API bool ActCmpActionf(const void* a, const void* b);  // whether the name of `a` sorts first

// These look among the effective actions.
ZQ_API _ActionS* ActFindActionH(uint32_t bank, const char16_t* name);
ZQ_API _ActionS* ActFindActionByIdH(uint32_t bank, uint32_t id);
ZQ_API _ActionS* ActFindFirstActionH(uint32_t bank);
ZQ_API _ActionS* ActFindNextActionH(const _ActionS* action);
ZQ_API uint32_t ActGetNbOfActionU(uint32_t bank);

// These look among the module's own actions, effective or not.
ZQ_API _ActionS* ActModFindActionH(_ModuleS* module, uint32_t bank, const char16_t* name);
ZQ_API _ActionS* ActModFindActionByIdH(_ModuleS* module, uint32_t bank, uint32_t id);
ZQ_API _ActionS* ActModFindFirstActionH(_ModuleS* module, uint32_t bank);
ZQ_API _ActionS* ActModFindNextActionH(const _ActionS* action);
ZQ_API uint32_t ActModGetNbOfActionU(_ModuleS* module, uint32_t bank);

// Returns the definition of the same name by the next earlier module.
ZQ_API _ActionS* ActModFindNextSiblingActionH(const _ActionS* action);
// Returns the n-th action of bank 0, from 1, of the module; without a module, the n-th effective one.
ZQ_API _ActionS* ItemH(_ModuleS* module, uint32_t n);

// ---- Properties. Texts are those of the effective action of the name, the rest is the action's own.

ZQ_API const char16_t* ActGetNamePsz(const _ActionS* action);
ZQ_API const char16_t* ActGetToolTipTextPsz(const _ActionS* action);
ZQ_API const char16_t* ActGetStatusBarTextPsz(const _ActionS* action);
ZQ_API const char16_t* ActGetButtonTextPsz(const _ActionS* action);
ZQ_API const char16_t* ActGetHelpTextPsz(const _ActionS* action);
// Sets the tooltip. Returns kBadParameter for a bad action, and without memory: the tooltip is then empty.
ZQ_API ResultCode ActSetToolTipTextF(_ActionS* action, const char16_t* text);
ZQ_API uint32_t ActGetIdU(const _ActionS* action);
ZQ_API _ActionCatE ActGetCategoryE(const _ActionS* action);
ZQ_API _ModuleS* ActGetModuleH(const _ActionS* action);

// Gives label and value of a row, 1 to 9, in a property editor; row 0 is a placeholder. Returns kNotFound
// beyond them.
ZQ_API ResultCode ActGetPropInfoF(_ActionS* action, uint32_t row, char16_t* name, uint32_t name_size,
                                  char16_t* value, uint32_t value_size);
// Writes a property as a text. `selector`: 1 the category, 2 whether the action is hidden, 3 disabled, 4
// checked.
ZQ_API void ActDecodePropValV(uint32_t selector, void* action, char16_t* value, uint32_t size);

// ---- State: always that of the effective action of the name.

// Disabling and hiding are counted, and each needs its own undoing, unless `absolute`.
ZQ_API ResultCode ActDisableActionF(_ActionS* action, bool absolute);
ZQ_API ResultCode ActEnableActionF(_ActionS* action, bool absolute);
ZQ_API ResultCode ActHideActionF(_ActionS* action, bool absolute);
ZQ_API ResultCode ActShowActionF(_ActionS* action, bool absolute);
ZQ_API ResultCode ActCheckMarkActionF(_ActionS* action);
ZQ_API ResultCode ActUncheckMarkActionF(_ActionS* action);
// Sets the states that the bits name. Where `state` holds two opposite bits, kActHidden, kActDisabled and
// kActChecked win.
ZQ_API ResultCode ActSetStateF(_ActionS* action, uint32_t state, bool absolute);
ZQ_API ResultCode ActGetStateF(const _ActionS* action, uint32_t* state);  // adds its bits to `state`

ZQ_API bool ActIsEnableB(const _ActionS* action);
ZQ_API bool ActIsVisibleB(const _ActionS* action);
ZQ_API bool ActIsCheckMarkB(const _ActionS* action);
ZQ_API bool ActIsAliveB(const _ActionS* action);  // not withdrawn

// These disable and enable all actions of a category in bank 0. A category is disabled once at most, however
// often this is asked for.
ZQ_API void ActCatDisableAllActionV(uint32_t category);
ZQ_API void ActCatEnableAllActionV(uint32_t category);
// These disable and enable the actions with the ids 400 to 449 and 500 to 599, and are counted. Enabling also
// brings kActCategoryCommit up to date.
ZQ_API void ActDisableAllDbActionV();
ZQ_API void ActEnableAllDbActionV();

// ---- Triggers: how menus and buttons follow an action

enum _ActEventE : uint32_t {
  kActEventDeleted = 0,  // the trigger goes with the action
  kActEventWithdrawn = 1,
  kActEventStateChanged = 2,
};

// A trigger's function. `action` is the one that the trigger is attached to. The function may unattach
// triggers and delete actions.
using ActTriggerFunc = void (*)(uint32_t event, _ActionS* action, void* context);

ZQ_API ResultCode ActAttachTriggerF(_ActionS* action, ActTriggerFunc callback, void* context);
// Removes the first trigger with that context. Returns kNotFound when there is none.
ZQ_API ResultCode ActUnattachTriggerF(_ActionS* action, void* context);

ZQ_API ResultCode ActTriggerEventF(uint32_t id);  // sends the command to the main window

// ---- Loading and rights

// Loads the actions of a module from the repository, with the SQL command "$READACTION". Null names stand for
// the module's. Returns kSqlParseError without a cursor.
ZQ_API ResultCode ActModLoadAllActionFromVltF(_ModuleS* module, const char16_t* system, const char16_t* name,
                                              uint32_t language, uint32_t bank);
// These write and read the section of a module's local file that holds the actions of bank 0. `scratch` holds
// 32,768 units. Loading returns kAlreadyShown for a damaged section.
ZQ_API ResultCode ActModSaveAllActionToUVltF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode ActModLoadAllActionFromUVltF(_ModuleS* module, _BufFileS* file, char16_t* scratch);

ZQ_API bool ActIsDeniedB(uint32_t id);  // by the program's action groups or by the user's rights
ZQ_API bool ActIsDeniedBySystemRightsB(uint32_t id);
// Withdraws the denied actions of the modules that every program loads.
ZQ_API void ActWithdrawDeniedActionsV();

// ---- The objects of a script or automation world that stand for actions (wrp.h)

ZQ_API void ActRegisterWrapperV(uint32_t kind, void* (*create)(void*, _WrpClassS*), void (*detach)(void*),
                                void (*add_reference)(void*), void (*release)(void*));
ZQ_API void* ActGetWrapperObjP(_ActionS* action, uint32_t kind);
