// Security: users, their rights and their passwords.
//
//   security block   _SecurityS   the repository's security tables, in memory
//   profile          _ProfileS    what a block says for one user in one program
//   entry                         a right or a setting, named by a system and an id: "$SYSTEM", "$LOGIN"
//
// Identifiers are compared exactly. A null connection is the repository's. Handles belong to the data
// instance; a bad one gives kBadHandle, null or false.
//
// A block is kept in a cache file, which is trusted on its signature: whoever may write its folder decides
// over rights.
#pragma once

#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

struct _DbConnectS;
struct _ProfileS;
struct _SecurityS;

// Blocks and profiles take their memory from such functions; null stands for the kernel's own.
using ProtAllocFunc = void* (*)(uint32_t size);
using ProtFreeFunc = ResultCode (*)(void* memory);

// ---- Security blocks

enum _ProtLoadModeE : uint32_t {
  kSecurityTrustFile = 1,
  kSecurityCheckStamp = 2,  // a cache file counts only when it has the repository's stamp
};

// Loads a block from the cache file (setting TALVIK, else in the micro-repository folders), or from the
// repository, after which the file is written. A failure has been shown, and leaves the handle null.
ZQ_API ResultCode ProtExLoadSecurityF(_DbConnectS* connection, ProtAllocFunc allocate, ProtFreeFunc release,
                                      _SecurityS** block, uint32_t mode);
ZQ_API ResultCode ProtLoadSecurityF(ProtAllocFunc allocate, ProtFreeFunc release, _SecurityS** block,
                                    uint32_t mode);
// These load a block anew, and free it. Both free its profiles, the program's own too. A failed refresh
// leaves the block empty: it grants nothing.
ZQ_API ResultCode ProtRefreshSecurityF(_SecurityS* block);
ZQ_API ResultCode ProtFreeSecurityF(_SecurityS* block);
ZQ_API bool ProtIsSecurityHandleValidB(const void* block);
// Sets the stamp of the security tables, or a later one when the last change had this one. Whoever changes
// the security tables calls this, and commits: every cache file is then out of date.
ZQ_API ResultCode ProtChgLastModifDateF(_DbConnectS* connection, const _DatePacketS* date);

// ---- Profiles

// Loads a profile, which the block owns. Returns kNotFound for an unknown user or program; with `fall_back` 1
// an unknown program gets what holds for its whole system, else for all systems. "$SUPERUSER" has the super
// value of every entry, and no role.
ZQ_API ResultCode ProtLoadProfileF(ProtAllocFunc allocate, ProtFreeFunc release, _SecurityS* block,
                                   const char16_t* user, const char16_t* system, const char16_t* program,
                                   uint32_t fall_back, _ProfileS** profile);
ZQ_API ResultCode ProtFreeProfileF(_ProfileS* profile);
ZQ_API ResultCode ProtFreeAllProfileF(_SecurityS* block);
// Finds a profile by its three names, which are looked for in upper case.
ZQ_API _ProfileS* ProtFindProfileH(_SecurityS* block, const char16_t* user, const char16_t* system,
                                   const char16_t* program);
ZQ_API uint32_t ProtGetProfileCountU(_SecurityS* block);            // all bits set for a bad handle
ZQ_API _ProfileS* ProtGetNProfileH(_SecurityS* block, uint32_t n);  // from 0, in the order of loading
ZQ_API bool ProtIsProfileHandleValidB(const void* profile);
ZQ_API ResultCode ProtChkProfileF(_ProfileS* profile);
// What these return stays the profile's.
ZQ_API const char16_t* ProtGetProfileUserIdPsz(_ProfileS* profile);
ZQ_API const char16_t* ProtGetProfileSystemPsz(_ProfileS* profile);
ZQ_API const char16_t* ProtGetProfileProgramPsz(_ProfileS* profile);
ZQ_API _ListHeaderS* ProtGetAttrListP(_ProfileS* profile);  // the user's attributes (attr.h)

// ---- Values of entries. A null profile is the program's.

// Given for a number among the conditions, this means what holds here and now. For texts and packets null
// does.
inline constexpr int32_t kProtCurrent = -2;

// Gives the values of all assignments whose conditions hold, combined by the entry's rule; without one its
// default. The text lives until the next question to the profile. Returns kNotFound for an entry that is not
// defined. Weekday 0 is Sunday.
ZQ_API ResultCode ProtGetContextAssignValF(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                           const char16_t* user_context, const char16_t* company,
                                           const char16_t* station, const _DatePacketS* first_day,
                                           const _DatePacketS* last_day, const _DatePacketS* first_time,
                                           const _DatePacketS* last_time, int32_t first_weekday,
                                           int32_t last_weekday, int32_t language, int32_t engine,
                                           const char16_t** value);
ZQ_API ResultCode ProtGetUserContextAssignValF(_ProfileS* profile, const char16_t* system,
                                               const char16_t* entry, const char16_t* user_context,
                                               const char16_t** value);
ZQ_API ResultCode ProtGetAssignValF(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                    const char16_t** value);

// These return the value as a truth value or as a number. Only "T" is true. An entry that is not defined is
// shown to the user, and is false or 0.
ZQ_API bool ProtIsAssignValTrueB(_ProfileS* profile, const char16_t* system, const char16_t* entry);
ZQ_API bool ProtIsUserContextAssignValTrueB(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                            const char16_t* user_context);
ZQ_API int32_t ProtGetAssignValNumL(_ProfileS* profile, const char16_t* system, const char16_t* entry);
ZQ_API int32_t ProtGetUserContextAssignValNumL(_ProfileS* profile, const char16_t* system,
                                               const char16_t* entry, const char16_t* user_context);

// ---- Roles

ZQ_API bool ProtIsContextRoleAssignedB(_ProfileS* profile, const char16_t* system, const char16_t* role,
                                       const char16_t* user_context, const char16_t* company,
                                       const char16_t* station, const _DatePacketS* first_day,
                                       const _DatePacketS* last_day, const _DatePacketS* first_time,
                                       const _DatePacketS* last_time, int32_t first_weekday,
                                       int32_t last_weekday, int32_t language, int32_t engine);
// Here a null profile has no role.
ZQ_API bool ProtIsRoleAssignedB(_ProfileS* profile, const char16_t* system, const char16_t* role);

// ---- Passwords
//
// Passwords have at most 38 characters up to U+00FF, and are compared without regard to case. They are stored
// enciphered with the secret PasswordKey; what needs it returns kBadParameter without it. A user without a
// password needs none. Returns kNotFound for an unknown user, kAlreadyShown for a failure of the database.

inline constexpr uint32_t kStoredPasswordSize = 40;

// Returns 0 when the password is the user's, else kBadParameter.
ZQ_API ResultCode ProtExIsPwdValidF(_DbConnectS* connection, const char16_t* user, const char16_t* password);
ZQ_API ResultCode ProtIsPwdValidF(const char16_t* user, const char16_t* password);
ZQ_API ResultCode ProtUpdPwdInVltF(const char16_t* user, const char16_t* password);  // the caller commits
// Reads the stored form, of kStoredPasswordSize bytes. A first byte of 0 is no password.
ZQ_API ResultCode ProtReadStoredPwdF(_DbConnectS* connection, const char16_t* user, uint8_t* form);
// Proves the password to a peer: MD5 over the UTF-16 of the pattern, in which "%1" is the password and "%%"
// is "%", as 32 digits and the terminator. Returns kBadParameter for any other "%".
ZQ_API ResultCode ProtHashPwdWithMD5F(const char16_t* user, const char16_t* pattern, char16_t* digest);

// Writes the stored form of a text as it is, in its length + 4 bytes, and returns the length. Without the
// key, and for what can be no password, it is a form that nothing fits.
ZQ_API uint32_t ProtScramblePwdV(const void* unused, const char16_t* password, uint8_t* form);
// Reads a stored form; `password` has room for 41 characters, and is empty when the form cannot be read.
ZQ_API void ProtUnScramblePwdV(const void* unused, const uint8_t* form, char16_t* password);

// ---- Wrappers (wrp.h)

ZQ_API void ProtRegisterSecWrapperV(uint32_t kind, decltype(WrapperCallbacks::create) create,
                                    void (*detach)(void*), void (*add_reference)(void*),
                                    void (*release)(void*));
ZQ_API void ProtRegisterProfWrapperV(uint32_t kind, decltype(WrapperCallbacks::create) create,
                                     void (*detach)(void*), void (*add_reference)(void*),
                                     void (*release)(void*));
ZQ_API void* ProtGetSecWrapperObjP(_SecurityS* block, uint32_t kind);
ZQ_API void* ProtGetProfWrapperObjP(_ProfileS* profile, uint32_t kind);
