// Atoms: the named texts of an application, such as messages, SQL commands and scripts.
//
// An atom belongs to a module, a bank (mod.h) and a type. Names hold at most 80 characters and are found
// without regard to case. An atom is in one of three states:
//
//   effective   of all atoms of its name, bank and type, its module stands last: look-ups find this one
//   shadowed    it waits behind the effective one, and takes its place when that goes
//   removed     only its module still knows it
//
// Texts that come back stay the atom's. A bad handle returns null, 0 or kBadHandle. A type above 5 is an
// internal error and kBadParameter where a function returns a code.
#pragma once

#include "zqkrnl/list.h"

struct _AtomS;
struct _BufFileS;
struct _DbConnectS;
struct _ModuleS;

enum _AtomTypeE : uint32_t {
  kAtomText = 0,
  kAtomSqlCommand = 1,
  kAtomMessage = 2,
  kAtomGlobalText = 3,
  kAtomScript = 4,
  kAtomMetaScript = 5,
};
inline constexpr uint32_t kAtomTypeCount = 6;

// What the check-in log has done to an atom.
enum : uint32_t { kAtomUntouched = 0, kAtomChanged = 1, kAtomRemoved = 2, kAtomAdded = 3 };

// ---- Effective atoms

// These give the text of an atom, or return kNotFound when there is none. The short forms look into bank 0.
ZQ_API ResultCode AtomGetTxtF(const char16_t* name, uint32_t bank, const char16_t** text, uint32_t type);
ZQ_API ResultCode AtomGetSqlCmdF(const char16_t* name, const char16_t** text);
ZQ_API ResultCode AtomGetGTxtF(const char16_t* name, const char16_t** text);
ZQ_API _AtomS* AtomFindAtomH(const char16_t* name, uint32_t bank, uint32_t type);

// These walk in the order of the upper-case names. The forms with Ex do the same.
ZQ_API _AtomS* AtomGetFirstAtomH(uint32_t bank, uint32_t type);
ZQ_API _AtomS* AtomGetFirstAtomExP(uint32_t bank, uint32_t type);
ZQ_API _AtomS* AtomGetNextAtomH(_AtomS* atom);
ZQ_API _AtomS* AtomGetNextAtomExP(_AtomS* atom);
// Returns the next atom, or the first when `atom` is null. A bad bank or type gives `atom` back.
ZQ_API _AtomS* AtomHndGetNextH(_AtomS* atom, uint32_t bank, uint32_t type);
// Returns the names as "A,B,C" in a new block that the caller frees, or null without memory.
ZQ_API char16_t* AtomGetNameListPsz(uint32_t bank, uint32_t type);

// ---- The atoms of one module, in the same order; the removed ones only when asked for

ZQ_API _AtomS* AtomModFindAtomH(_ModuleS* module, const char16_t* name, uint32_t bank, uint32_t type);
ZQ_API _AtomS* AtomModFindFirstAtomH(_ModuleS* module, uint32_t bank, uint32_t type);
ZQ_API _AtomS* AtomModFindNextAtomH(_AtomS* atom);
ZQ_API _AtomS* AtomModFindFirstAtomExH(_ModuleS* module, uint32_t bank, uint32_t type, bool removed_too);
ZQ_API _AtomS* AtomModFindNextAtomExH(_AtomS* atom, bool removed_too);
ZQ_API _AtomS* AtomModFindNextSiblingAtomH(_AtomS* atom);  // the one that it shadows

// ---- One atom

ZQ_API _AtomS* AtomValidHndH(_AtomS* atom);                  // null for a bad handle
ZQ_API const char16_t* AtomHndGetNamePsz(_AtomS* atom);      // in upper case
ZQ_API const char16_t* AtomHndGetNameCasePsz(_AtomS* atom);  // as its designer wrote it
ZQ_API const char16_t* AtomHndGetTxtPsz(_AtomS* atom);
ZQ_API uint32_t AtomHndGetLangU(_AtomS* atom);
ZQ_API _ModuleS* AtomHndGetModuleH(_AtomS* atom);
ZQ_API uint32_t AtomHndGetVcsModCodeU(_AtomS* atom);
ZQ_API ResultCode AtomHndSetVcsModCodeF(_AtomS* atom, uint32_t code);

// Sets the text. Without `copy` it is a kernel block, which the atom takes over.
ZQ_API ResultCode AtomHndSetTxtF(_AtomS* atom, const char16_t* text, bool copy);
ZQ_API ResultCode AtomHndNotifySavedF(_AtomS* atom);  // the current text is now the saved one

// ---- Making and deleting

// Adds an atom with a copy of the text. Returns kBadParameter without name or text. When the module has that
// name already, removed or not, bank 0 returns kAlreadyExists and bank 1 replaces it. Bit 0 of `flags` is the
// bank.
ZQ_API ResultCode AtomAddAtomF(_ModuleS* module, const char16_t* name, uint32_t flags, const char16_t* text,
                               uint32_t type, uint32_t language);
// Adds copies of all atoms that are not removed, up to the first failure.
ZQ_API ResultCode AtomModCloneAllAtomF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                       uint32_t target_bank);

// Deletes the atom. Bank and type must be its own; else there is an internal error, and it returns
// kBadParameter.
ZQ_API ResultCode AtomHndDelAtomF(_AtomS* atom, uint32_t bank, uint32_t type);
// Removes the atom. Returns kBadParameter when it is removed already.
ZQ_API ResultCode AtomHndRemoveAtomFromListF(_AtomS* atom, uint32_t bank, uint32_t type);
// Puts a removed atom back. Returns kBadParameter when it is not removed, kAlreadyExists when its module has
// another of the name.
ZQ_API ResultCode AtomHndAddAtomToListF(_AtomS* atom, uint32_t bank, uint32_t type);

// These delete effective atoms only: what they shadowed stays.
ZQ_API ResultCode AtomDelAtomF(const char16_t* name, uint32_t bank, uint32_t type);  // or kNotFound
ZQ_API ResultCode AtomDelAllAtomOfTypeF(uint32_t type, uint32_t bank);  // kNotFound, also after success
ZQ_API void AtomCleanUpV(uint32_t bank);                                // of all types

// ---- For the loader of modules. Null names stand for the module's own; kSqlParseError without a cursor.

ZQ_API void AtomInitModListV(_ListHeaderS* list);
// Loads the texts of that language, and the SQL commands and scripts of any. `query` (or null) replaces the
// kernel's own; it has the same inputs (:1 system, :2 language, :3 module) and columns.
ZQ_API ResultCode AtomModLoadAllAtomFromVltF(_ModuleS* module, const char16_t* system,
                                             const char16_t* module_name, uint32_t language,
                                             const char16_t* query, uint32_t bank);
// These write and read the atoms of bank 0 in a local file. `buffer` has room for 32,768 characters. Returns
// kAlreadyShown for a text that is too long.
ZQ_API ResultCode AtomModSaveToUVltF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode AtomModLoadFromUVltF(_ModuleS* module, _BufFileS* file, char16_t* buffer);

// Applies the changes that wait for the module's check-in. Those that do not fit are shown, and are no
// failure.
ZQ_API ResultCode AtomModApplyTransLogF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                        uint32_t language, uint32_t bank);
// Deletes the atoms that the log has removed, and forgets what it did to the others.
ZQ_API void AtomModCleanUpAfterCheckInV(_ModuleS* module);

// ---- Writing to the repository: begin, any number of updates, end. A null connection is that of the
// repository. Nothing is committed.

enum : uint32_t { kAtomInsert = 0, kAtomUpdate = 1, kAtomDelete = 2 };

ZQ_API void AtomVltInitTransV();
// Writes one atom. Failures are shown. Returns kNotFound when an update or a delete has not met exactly one
// row; kBadParameter for a text of more than 32,767 characters, which would come back cut.
ZQ_API ResultCode AtomVltUpdateF(_DbConnectS* connection, _AtomS* atom, uint32_t type, uint32_t operation);
// Ends the updates. With `renew_dates` the modules that were written to get a new date of change
// (ModChgLastModifDateF).
ZQ_API ResultCode AtomVltEndTransF(_DbConnectS* connection, bool renew_dates);
