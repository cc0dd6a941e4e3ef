// Connections by name: made, read and changed member by member, and chosen by the user. They live
//
//   in a catalog     named by its path (null: that of the settings), which is opened for the call:
//                    kNotOpened when it cannot be; or, for the functions that end in IntF, open already
//                    (catalog.h)
//   in memory        until the data instance ends; with `in_memory` path and descriptor don't count
//   in a raw record  that the caller holds, scrambled as in a catalog; its kind as from EnvGetCatalogInfoF
//
// Members are $ConnectionName, $Password, $PasswordType (NoPassword, DBPassword, EntryPassword), $UserCode,
// $ConnectionType (Data, Repository), $Language (Default, French, English, Spanish, German, Italian),
// $MicroVltPath and $CompanyCode. $DrvId and names without "$" are parameters of the DBMS (db.h). A parameter
// string is "name=value;name=value", with ";;" for a ";" inside. `failed`, which may be null, gets the index
// of the member or item that was refused, else -1.
//
// A connection of the type EntryPassword is read or changed with its password only, in any case of letters:
// any other one returns kInvalidPassword after 100 ms.
//
// Other results: kBadParameter for a bad argument or a missing secret, kNotFound for no such connection or
// member, kAlreadyExists when the name is taken, kNotSupported for a kind that cannot be written, kEndOfFile
// when the catalog has no header, kInputOutputError when it cannot be written.
#pragma once

#include "zqkrnl/catalog.h"

struct _DbConnectS;

// ---- Entries in memory

ZQ_API ResultCode EnvLocateMemCatEntryF(const char16_t* name, _CatEntryS* entry);
ZQ_API ResultCode EnvCreateMemCatEntryF(const _CatEntryS* entry);
ZQ_API ResultCode EnvDeleteMemCatEntryF(const char16_t* name);
ZQ_API uint32_t EnvGetMemCatEntryCountU();
ZQ_API ResultCode EnvGetNMemCatEntryF(uint32_t index, _CatEntryS* entry);  // 0 is the oldest

// ---- Creating. `dbms` is a place in kDbmsKinds, `paths` are those of the micro-repository, `type` is the
// connection's. A name counts with its first 16 characters; any other text that is longer than its member is
// refused; null is empty. `names` and `values` are those of the DBMS's parameters. A blank path is like null.

ZQ_API ResultCode EnvFillCatEntryF(_CatEntryS* entry, const char16_t* name, uint32_t dbms,
                                   uint32_t password_type, const char16_t* password,
                                   const char16_t* user_code, const char16_t* company_code, uint32_t language,
                                   const char16_t* paths, uint32_t type, const char16_t* const* names,
                                   const char16_t* const* values, uint32_t count, int32_t* failed);
ZQ_API ResultCode EnvCreateConnectionF(const char16_t* path, bool in_memory, const char16_t* name,
                                       uint32_t dbms, uint32_t password_type, const char16_t* password,
                                       const char16_t* user_code, const char16_t* company_code,
                                       uint32_t language, const char16_t* paths, uint32_t type,
                                       const char16_t* const* names, const char16_t* const* values,
                                       uint32_t count, int32_t* failed);
ZQ_API ResultCode EnvCreateConnectionUsingParamStrF(const char16_t* path, bool in_memory,
                                                    const char16_t* name, uint32_t dbms,
                                                    uint32_t password_type, const char16_t* password,
                                                    const char16_t* user_code, const char16_t* company_code,
                                                    uint32_t language, const char16_t* paths, uint32_t type,
                                                    const char16_t* parameters, int32_t* failed);
ZQ_API ResultCode EnvCreateConnectionUsingParamStrIntF(
    int32_t descriptor, bool in_memory, const char16_t* name, uint32_t dbms, uint32_t password_type,
    const char16_t* password, const char16_t* user_code, const char16_t* company_code, uint32_t language,
    const char16_t* paths, uint32_t type, const char16_t* parameters, int32_t* failed);
// These make a raw record. It is a block that the caller frees; null after a failure.
ZQ_API ResultCode EnvCreateRawConnectionF(bool unicode, bool aes, const char16_t* name, uint32_t dbms,
                                          uint32_t password_type, const char16_t* password,
                                          const char16_t* user_code, const char16_t* company_code,
                                          uint32_t language, const char16_t* paths, uint32_t type,
                                          const char16_t* const* names, const char16_t* const* values,
                                          uint32_t count, int32_t* failed, void** record,
                                          uint32_t* record_size);
ZQ_API ResultCode EnvCreateRawConnectionUsingParamStrF(bool unicode, bool aes, const char16_t* name,
                                                       uint32_t dbms, uint32_t password_type,
                                                       const char16_t* password, const char16_t* user_code,
                                                       const char16_t* company_code, uint32_t language,
                                                       const char16_t* paths, uint32_t type,
                                                       const char16_t* parameters, int32_t* failed,
                                                       void** record, uint32_t* record_size);

// ---- Reading members as texts, up to the first that fails. A blank path is like null.

ZQ_API ResultCode EnvGetConnectionInfoF(const char16_t* path, bool in_memory, const char16_t* name,
                                        const char16_t* password, const char16_t* member, char16_t* buffer,
                                        uint32_t size);
ZQ_API ResultCode EnvGetConnectionInfoIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                           const char16_t* password, const char16_t* const* members,
                                           char16_t* const* buffers, const uint32_t* sizes, uint32_t count);
ZQ_API ResultCode EnvGetRawConnectionInfoF(bool unicode, bool aes, const void* record, uint32_t record_size,
                                           const char16_t* password, const char16_t* const* members,
                                           char16_t* const* buffers, const uint32_t* sizes, uint32_t count);

// ---- Changing members, all or none

ZQ_API ResultCode EnvUpdateConnectionF(const char16_t* path, bool in_memory, const char16_t* name,
                                       const char16_t* password, const char16_t* const* names,
                                       const char16_t* const* values, uint32_t count, int32_t* failed);
ZQ_API ResultCode EnvUpdateConnectionIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                          const char16_t* password, const char16_t* const* names,
                                          const char16_t* const* values, uint32_t count, int32_t* failed);
ZQ_API ResultCode EnvUpdateConnectionUsingParamStrF(const char16_t* path, bool in_memory,
                                                    const char16_t* name, const char16_t* password,
                                                    const char16_t* parameters, int32_t* failed);
ZQ_API ResultCode EnvUpdateConnectionUsingParamStrIntF(int32_t descriptor, bool in_memory,
                                                       const char16_t* name, const char16_t* password,
                                                       const char16_t* parameters, int32_t* failed);
ZQ_API ResultCode EnvUpdateRawConnectionUsingParamStrF(bool unicode, bool aes, void* record,
                                                       uint32_t record_size, const char16_t* password,
                                                       const char16_t* parameters, int32_t* failed);

// Returns a connection that is logged on, which the caller closes, or null. Without a password the user is
// asked for one where the entry has its own.
ZQ_API _DbConnectS* EnvConnectToRawConnectionF(bool unicode, bool aes, const void* record,
                                               uint32_t record_size, const char16_t* password);

// ---- Asking the user

enum : ResultCode { kPasswordMistyped = 1, kPasswordCanceled = 2 };
// Checks a password, which may be null. Where the entry has one of its own and this is not it, the user has
// three tries. Returns 0, one of the two above, or kAlreadyShown when there is no dialog.
ZQ_API ResultCode EnvCheckConnectionPwdF(WindowHandle owner, const _CatEntryS* entry,
                                         const char16_t* password);

// Finds the entry of a name, in memory first, or lets the user choose in the catalog when the name is null or
// empty; then checks the password as above. A mask other than 0 takes the entries whose whole type lies
// within it: 2 pure repository connections only. Returns kUserCanceled when the choice was cancelled;
// kAlreadyShown when the user has been told that there is no such entry (`silent`: kNotFound, and nobody is
// told), or that of the name is of another type. Any answer but 0 leaves the entry empty.
ZQ_API ResultCode EnvAskConCatInfoF(WindowHandle owner, uint32_t language, const char16_t* path,
                                    const char16_t* name, _CatEntryS* entry, const char16_t* password,
                                    uint32_t type_mask, bool silent);
// Does the same with the catalog of the settings.
ZQ_API ResultCode EnvAskConnectInfoF(WindowHandle owner, uint32_t language, const char16_t* name,
                                     _CatEntryS* entry, const char16_t* password, uint32_t type_mask);

// These are the procedures of the two dialogs. They do nothing for a window that the functions above have not
// opened.
ZQ_API int64_t EnvAskPwdProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t EnvSelectConnectProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
