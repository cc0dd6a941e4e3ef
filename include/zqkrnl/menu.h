// Menus of the application: trees of named items, each of which fires an action (act.h) and follows its
// state.
//
// Modules define items; of one name the item of the latest module is the *effective* one. Names hold 16
// characters and compare without case and trailing blanks. *Realizing* binds the effective items to their
// actions and hangs them under their fathers; only then can menus of the desktop be built from them.
//
// Items belong to their modules. The handle of a popup changes whenever it is shown anew: do not keep it.
#pragma once

#include "zqkrnl/list.h"

struct _ActionS;
struct _BufFileS;
struct _ChainMenuItemS;
struct _DrawItemS;
struct _MeasureItemS;
struct _MenuItemS;
struct _ModuleS;

using MenuHandle = void*;

enum _MenuItemKindE : uint32_t {
  kMenuPopup = 1,
  kMenuText = 2,
  kMenuSeparator = 3,
  kMenuOwnerDrawn = 4,  // its "text" is the caller's item data, and is not copied
};

inline constexpr uint32_t kMenuNewColumn = 1;              // flag of an item
inline constexpr uint32_t kMenuLastPosition = 0xFFFFFFFF;  // for MenuAddItemF: after all brothers

inline constexpr char16_t kBarMenuName[] = u"$BAR_MENU";
inline constexpr char16_t kChainMenuName[] = u"$MENU_PRG_CHAIN";

// ---- Items. Texts are cut to 40 characters; `\a` in them is shown as a tab.

// Makes an item, and shows nothing. Returns kAlreadyExists when the module has that name, kBadHandle for a
// bad module.
ZQ_API ResultCode MenuCreateItemF(_ModuleS* module, const char16_t* name, uint32_t kind, uint32_t flags,
                                  const char16_t* father, const char16_t* action, uint32_t position,
                                  const char16_t* text, uint32_t key, bool made_at_run_time, bool alive);
ZQ_API void MenuDestroyItemV(_MenuItemS* item);  // its children stay, without father
// Adds an item or revives a hidden one, and shows it when the menus are realized. Returns kAlreadyExists for
// a living item of that name, kBadParameter for a bad action or when the hidden item is of another kind.
ZQ_API ResultCode MenuAddItemF(_ModuleS* module, const char16_t* name, uint32_t kind, uint32_t flags,
                               const char16_t* father, _ActionS* action, uint32_t position,
                               const char16_t* text, uint32_t key);
// Deletes an item with all below it: those made at run time are destroyed, the others hidden. Returns
// kNotFound without a living item.
ZQ_API ResultCode MenuDelItemF(const char16_t* name);

ZQ_API void MenuInitModItemListV(_ListHeaderS* list);
ZQ_API bool MenuCmpMItemPosf(const void* a, const void* b);  // whether the position of `a` is lower

// Finds an item; a null name asks for the newest one. Returns null when there is none.
ZQ_API _MenuItemS* MenuFindItemH(const char16_t* name);
ZQ_API _MenuItemS* MenuFindModItemH(_ModuleS* module, const char16_t* name);
ZQ_API const char16_t* MenuGetItemTxtPsz(const char16_t* name);  // the item's own; null when owner-drawn

// ---- Menus of the desktop

ZQ_API ResultCode MenuRealizeF();    // kAlreadyOpened when they are realized
ZQ_API ResultCode MenuUnrealizeF();  // kNotOpened when they are not. Built menus stay as they are.

// These build a menu of the children of that item; the caller or its window destroys it. Returns null when
// the menus are not realized or the item is not shown. The menu of MenuBuildMenuH follows the actions from
// then on, the popup does not.
ZQ_API MenuHandle MenuBuildMenuH(const char16_t* name);
ZQ_API MenuHandle MenuBuildPopupMenuH(const char16_t* name);
// Builds such a menu for the main window. Returns kNotOpened when the menus are not realized, kNotFound when
// nothing was built.
ZQ_API ResultCode MenuCreateBarMenuF(const char16_t* name);
ZQ_API MenuHandle MenuGetBarMenuH();

ZQ_API _ActionS* MenuFindActionByMenuHndH(MenuHandle popup);
ZQ_API _ActionS* MenuFindActionByAccKeyH(uint32_t key);
// Fires the action whose accelerator is that short key, at once with `send`; a disabled one only beeps.
// Returns kNotFound when there is none.
ZQ_API ResultCode MenuProcessAccKeyF(uint32_t key, bool send);
ZQ_API void MenuProcessActionNotifV(uint32_t event, _ActionS* action, void* item);  // the trigger of items

// ---- Loading

// Loads a module's items from the repository, with the SQL command "$READMITEM". Returns kSqlParseError
// without a cursor.
ZQ_API ResultCode MenuLoadItemsFromVltF(_ModuleS* module);
// These write and read the section of a module's local file that holds its items; owner-drawn ones are left
// out. Loading returns kBadParameter for a text that is too long, kAlreadyShown for other damage.
ZQ_API ResultCode MenuSaveItemsToMVltF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode MenuLoadItemsFromMVltF(_ModuleS* module, _BufFileS* file);

// ---- Macro-commands

// Adds an action with that id (ActNewMenuIdU) and its item, in the menu for that type of macro-command;
// deleting the action removes the item. Returns kBadParameter for an unknown type, kAlreadyShown when there
// is no such menu.
ZQ_API ResultCode MenuAddMacroItemF(const char16_t* label, uint32_t macro_type, bool second_separator,
                                    uint32_t id, uint32_t key);

// ---- The chain menu: the programs that the user can go to. Its entries live until the next load.

ZQ_API void MenuSetCurLangV(uint32_t language);  // of the loads from now on
// Loads the chain menu. With `create` the entries that the user may run get actions and items; without it all
// are only listed. Returns kNotFound when no entry was accepted, kSqlParseError without a cursor.
ZQ_API ResultCode MenuLoadChainMenuFromVltExF(const char16_t* system, const char16_t* subsystem, bool create);
ZQ_API ResultCode MenuLoadChainMenuFromVltF(const char16_t* system, const char16_t* subsystem);
// Adds an entry. A repeated label gets a number; an inactive one that begins with "-----" is a separator.
// Returns kNotFound without the item of kChainMenuName, kAlreadyExists when numbers or ids are used up.
ZQ_API ResultCode MenuAddChainItemF(const char16_t* label, const char16_t* program, uint32_t access_category,
                                    const char16_t* security_id, bool new_column, bool inactive, bool create);
ZQ_API void MenuDelAllChainMenuV();

ZQ_API _ChainMenuItemS* MenuGetNextCMenuH(const _ChainMenuItemS* entry);  // the first for null
// Describes an entry, whose texts stay its own. Outputs may be null.
ZQ_API ResultCode MenuGetCMenuInfoF(const _ChainMenuItemS* entry, const char16_t** label,
                                    const char16_t** program, uint32_t* access_category, uint32_t* inactive);
ZQ_API uint32_t MenuGetChainPrgAccessCatU(const _ActionS* action);      // 0 for no entry's action
ZQ_API const char16_t* MenuGetChainPrgNamePsz(const _ActionS* action);  // null for no entry's action

// These serve the main window's WM_MEASUREITEM, WM_DRAWITEM and WM_MENUCHAR.
ZQ_API void MenuMeasureChainMenuItemV(WindowHandle window, _MeasureItemS* item);
ZQ_API void MenuDrawChainMenuItemV(WindowHandle window, const _DrawItemS* item);
// Returns the first active entry that has been drawn with that mnemonic, else kNoPosition.
ZQ_API uint32_t MenuFindChainMenuPosU(uint32_t character);
