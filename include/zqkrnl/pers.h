// Persistence: saved states of tools and controls, which the kernel keeps without looking into them.
//
// A component registers a *type* with its callbacks. Each saved state is an *item* of the data instance:
//
//   type, tag, user data   its key. The category is no part of it
//   valid                  a short stamp, for the type's check
//   data                   a data blob, which the item owns
//
//   category           user data               kept in
//   kPersToolFormats   access level and name   the local settings files (workstation, user), else the
//                                              repository and the program's file
//   kPersForms         the module's name       the repository and the module's file
//   kPersProgram       any                     the program's file
//
// Walks see the newest item first. Sizes count bytes. A bad item returns kBadHandle, and so does a call
// without a data instance. Transactions around the repository's writes are the caller's. Whoever saves for a
// company or for everybody must date the program (PrgChgPrgLastModifDateF): otherwise the next start takes
// its old file, without these items.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _PersItemS;
namespace siblings {
struct BlobTag;
}

enum _PersCatE : uint32_t { kPersToolFormats = 0, kPersForms = 1, kPersProgram = 2 };

// Whom a tool format is for. Its related name is that of the console, the user or the company.
enum _PersAccessE : uint32_t {
  kPersOption = 0,  // loaded only when asked for
  kPersWorkstation = 1,
  kPersUser = 2,
  kPersCompany = 3,
  kPersCompanyGroup = 4,
  kPersSystem = 5,
};
inline constexpr uint32_t kPersAllLevels = 0xFFFFFFFF, kPersAllCategories = 0xFFFFFFFF;

// The most that a file can hold of each. A larger item is left out of it, with an internal error.
inline constexpr uint32_t kPersMostTag = 65, kPersMostValid = 129, kPersMostUserData = 257;

// ---- Types. What a callback hands out is made with MemAllocP, and the kernel frees it.

// Gives the tags whose state can be saved now, as two arrays and a block for each tag.
using PersEnumFunc = ResultCode (*)(void* context, void*** tags, uint32_t** tag_sizes, uint32_t* count);
using PersGetDataFunc = ResultCode (*)(void* context, const void* tag, uint32_t tag_size, void** data,
                                       uint32_t* data_size, void** valid, uint32_t* valid_size);
using PersApplyFunc = ResultCode (*)(void* context, _PersItemS* item);
// Returns 0 to accept the item. `is_new` tells that it has just been made or read.
using PersCheckFunc = ResultCode (*)(void* context, _PersItemS* item, bool is_new);

// Registers a type. Any callback may be null. Returns kAlreadyExists for a known category and type.
ZQ_API ResultCode PersAddPersistenceTypeF(uint32_t category, uint32_t type, PersEnumFunc enumerate,
                                          void* enumerate_context, PersGetDataFunc get_data,
                                          void* get_data_context, PersApplyFunc apply, void* apply_context,
                                          PersCheckFunc check, void* check_context);

// Has the item's type check it. Returns kBadVersion when that refuses the item.
ZQ_API ResultCode PersCheckItemF(_PersItemS* item, bool is_new);
// Hands the items with exactly this user data to their types, up to the first failure. Returns kNotFound for
// an item of a type that nobody has registered.
ZQ_API ResultCode PersApplyItemsF(uint32_t category, const void* user_data, uint32_t user_data_size);
// Asks the types for their states, which replace the items of that user data. Stops at the first failure.
ZQ_API ResultCode PersCollectItemsF(uint32_t category, const void* user_data, uint32_t user_data_size);

// ---- Items

// Makes an item. When this returns 0 the blob is the item's, or gone with it when its type's check has
// refused it. After kAlreadyExists and every other failure it stays the caller's.
ZQ_API ResultCode PersCreateItemF(uint32_t category, uint32_t type, const void* tag, uint32_t tag_size,
                                  const void* valid, uint32_t valid_size, siblings::BlobTag* data,
                                  const void* user_data, uint32_t user_data_size);
// Finds an item, from `start` itself on, or from the first one when that is null. Without user data any will
// do.
ZQ_API _PersItemS* PersFindPersistenceH(_PersItemS* start, uint32_t type, const void* tag, uint32_t tag_size,
                                        const void* user_data, uint32_t user_data_size);
ZQ_API _PersItemS* PersFindNextPersistenceH(_PersItemS* item);  // null gives the first
ZQ_API ResultCode PersDelPersistenceF(_PersItemS* item);
ZQ_API void PersDelAllPersistenceV(uint32_t category);

// What these give stays the item's. Each place for it may be null.
ZQ_API ResultCode PersGetCatF(_PersItemS* item, uint32_t* category);
ZQ_API ResultCode PersGetTypeF(_PersItemS* item, uint32_t* type);
ZQ_API ResultCode PersGetTagF(_PersItemS* item, const void** tag, uint32_t* size);
ZQ_API ResultCode PersGetValidF(_PersItemS* item, const void** valid, uint32_t* size);
ZQ_API ResultCode PersGetBlobH(_PersItemS* item, siblings::BlobTag** data);
ZQ_API ResultCode PersGetPersistenceF(_PersItemS* item, const void** data, uint32_t* size);
// Copies the user data into a buffer that holds all of it: ask for the size with a null buffer first.
ZQ_API ResultCode PersGetUserDataF(_PersItemS* item, void* buffer, uint32_t* size);

// ---- Sections of a local file, which are never compressed

// Writes the items of the category, and of that user data when there is any. Of the tool formats,
// kPersWorkstation and kPersUser write their own, and any other level all the rest. Returns kDestinationFull
// when a write fails.
ZQ_API ResultCode PersWriteItemsF(_BufFileS* file, uint32_t category, const void* user_data,
                                  uint32_t user_data_size, uint32_t level);
// Reads items, which take the places of those in memory that have their keys. A damaged record ends it with
// kAlreadyShown.
ZQ_API ResultCode PersReadItemsF(_BufFileS* file);
// These write and read the section of a category. For kPersToolFormats they first write, or read, the local
// settings files of the running program.
ZQ_API ResultCode PersSaveCatToUVltF(_BufFileS* file, uint32_t category, const void* user_data,
                                     uint32_t user_data_size);
ZQ_API ResultCode PersLoadCatFromUVltF(_BufFileS* file, uint32_t category);
ZQ_API void PersToolFormatHookV();  // does nothing

// ---- Local settings files, in the folders of filevlt.h. That of the workstation ("Cfg") lies in the first
// folder, that of the user ("UsrCfg") in all.

// Writes "...\PROGRAM_USER.SFM", for kPersWorkstation "...\PROGRAM_USER_CONSOLE.SFM"; `path` has room for
// kPathSize characters. What the system's folder lacks of its name stands after the program's, as in
// "PROGRAM.X_USER.SFM". The path is empty when there is no such folder or name.
ZQ_API void PersBuildLocalFileNameV(const char16_t* system, const char16_t* program, uint32_t folder,
                                    uint32_t level, bool name_only, char16_t* path);
ZQ_API bool PersHasAccessLevelItemB(uint32_t level);
// These write the files. Without an item of that level nothing happens. A failure is an internal error and
// leaves the old file.
ZQ_API void PersWriteLocalCfgFileV(const char16_t* system, const char16_t* program);
ZQ_API void PersWriteLocalUsrCfgFilesV(const char16_t* system, const char16_t* program);
ZQ_API void PersReadLocalCfgFileV(const char16_t* system, const char16_t* program);
// Reads the newest copy, and copies it to the folders before its own.
ZQ_API void PersReadLocalUsrCfgFileV(const char16_t* system, const char16_t* program);
ZQ_API void PersDelLocalCfgFileV(const char16_t* system, const char16_t* program);
ZQ_API void PersDelLocalUsrCfgFilesV(const char16_t* system, const char16_t* program);
ZQ_API bool PersLocalCfgFileExistsB(const char16_t* system, const char16_t* program);
ZQ_API bool PersLocalUsrCfgFileExistsB(const char16_t* system, const char16_t* program);

// ---- Tool formats. kPersWorkstation and kPersUser stand for their whole local file.

// Reads the tool formats of a program. It takes kPersAllCategories, and kPersAllLevels without a name. What
// is read takes the places of the items that have its keys. A row without data ends it with 0, as does a
// repository without these tables.
ZQ_API ResultCode PersLoadToolFormatFromVltF(const char16_t* system, const char16_t* program,
                                             uint32_t language, uint32_t category, uint32_t level,
                                             const char16_t* related_name);
// Saves the items in memory. Rows are only inserted: delete them first. A local file is replaced in one step:
// don't delete it first. Returns kSqlParseError without the tables; kBadParameter for a blank name, for an
// item that the tables could not give back, and for a local file without a folder.
ZQ_API ResultCode PersSaveToolFormatToVltF(const char16_t* system, const char16_t* section,
                                           const char16_t* program, uint32_t language, uint32_t category,
                                           uint32_t level, const char16_t* related_name);
// Deletes what is saved. It takes kPersAllLevels, which leaves the local files. Items in memory stay.
ZQ_API ResultCode PersDelToolFormatFromVltF(const char16_t* system, const char16_t* program,
                                            uint32_t language, uint32_t category, uint32_t level,
                                            const char16_t* related_name);

ZQ_API ResultCode PersCollectToolFormatF(uint32_t category, uint32_t level, const char16_t* related_name);
ZQ_API ResultCode PersApplyToolFormatF(uint32_t category, uint32_t level, const char16_t* related_name);
// Replaces the newest item of the type and tag, whatever its level. The data is copied.
ZQ_API ResultCode PersAddToolFormatF(uint32_t category, uint32_t type, const void* tag, uint32_t tag_size,
                                     uint32_t level, const char16_t* related_name, const void* valid,
                                     uint32_t valid_size, const void* data, uint32_t data_size);
// Gives the format of the lowest level above kPersOption that is meant for this console, user and company, or
// returns kNotFound. Items that their type refuses are deleted on the way.
ZQ_API ResultCode PersGetToolFormatF(uint32_t type, const void* tag, uint32_t tag_size, _PersItemS** item);

// ---- States of the controls on forms. The tag is the key that CtlBuildPersistenceKeyV makes.

// Replaces the module's item of the type and tag; the data is copied. Returns null for a failure or a
// refusal.
ZQ_API _PersItemS* PersAddFormPersistenceH(const char16_t* module, uint32_t category, uint32_t type,
                                           const void* tag, uint32_t tag_size, const void* valid,
                                           uint32_t valid_size, const void* data, uint32_t data_size);
// Reads the states of a group's controls, or of all in the module without a group. A key group stands in the
// keys in the place of the rows' group. A row without data ends it with 0, as does a repository without these
// tables.
ZQ_API ResultCode PersLoadFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                                  const char16_t* group, uint32_t language,
                                                  const char16_t* key_group);
// Saves a state. This only inserts: delete the former one first. This and the two deletes return
// kSqlParseError without the tables.
ZQ_API ResultCode PersSaveFormPersistenceToVltF(const char16_t* system, const char16_t* section,
                                                const char16_t* module, const char16_t* group,
                                                uint32_t language, _PersItemS* item);
ZQ_API ResultCode PersDelFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                                 const char16_t* group, uint32_t language, _PersItemS* item);
ZQ_API ResultCode PersDelAllFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                                    const char16_t* group, uint32_t language);
