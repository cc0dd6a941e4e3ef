// Modules: the parts of an application, each with its atoms, blobs, actions, menu items, groups, fields,
// controls, cards and HTML files.
//
// A data instance keeps its modules in a list until it ends. Where several define the same name, the one that
// stands later in the list is in force. A bad handle returns null, 0, false or kBadHandle unless said.
#pragma once

#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _DbConnectS;
struct _ModuleS;

enum _ModuleTypeE : uint32_t {
  kModuleCommon = 0,     // loaded by the programs of its section and of those below, in every system
  kModuleOfSection = 1,  // by those of its own system
  kModuleIncluded = 2,   // by the programs that list it
  kModulePrivate = 3,    // a program's own: stands last, and takes what is made at run time
  kModuleTypeUnknown = 255,
};

enum _ModListKindE : uint32_t {
  kModuleMenuItems = 0,
  kModuleFields = 3,
  kModuleControls = 4,
  kModuleVariables = 5,
  kModuleTypeNames = 6,
};

// Atoms, blobs and actions live in two banks. The loader fills the first; the second is for design tools.
inline constexpr uint32_t kBankCount = 2;

inline constexpr uint32_t kNewModuleId = 0xFFFFFFFF;

// The module that holds the kernel's own definitions.
inline constexpr char16_t kKernelSystemName[] = u"$SYSTEM", kKernelModuleName[] = u"$ALL";

// ---- The list

// Makes an empty module, which is placed before the private ones. Names are cut to 16 characters, the section
// path to 80. `section` and `changed` may be null. `memory` is for the loader: pass null. Returns null
// without memory.
ZQ_API _ModuleS* ModCreateModuleH(const char16_t* system, const char16_t* section, const char16_t* name,
                                  uint32_t type, const _DatePacketS* changed, uint32_t unique_id,
                                  void* memory);
ZQ_API bool ModIsHndValidB(const void* module);

ZQ_API _ModuleS* ModFindModuleH(const char16_t* system, const char16_t* name);  // without regard to case
ZQ_API _ModuleS* ModFindModuleByIdH(uint32_t unique_id);
ZQ_API _ModuleS* ModFindNextModuleH(_ModuleS* module);      // null gives the first
ZQ_API _ModuleS* ModFindPreviousModuleH(_ModuleS* module);  // null gives the last
ZQ_API _ModuleS* ModFindPrivateModuleH();                   // null when there is none
ZQ_API bool ModIsModuleAfterB(_ModuleS* module, _ModuleS* other);

ZQ_API uint32_t ModGetNbOfModU();
ZQ_API uint32_t ModGetNbOfModCheckedOutU();
ZQ_API uint32_t ModGetNbOfModUnderVcsCtrlU();

// ---- One module. Texts, date and lists stay its own.

ZQ_API const char16_t* ModGetSysNamePsz(_ModuleS* module);
ZQ_API const char16_t* ModGetNamePsz(_ModuleS* module);
ZQ_API const char16_t* ModGetFullNamePsz(_ModuleS* module);  // "SYSTEM.Name"
ZQ_API const char16_t* ModGetSectFullPathPsz(_ModuleS* module);
ZQ_API const _DatePacketS* ModGetTimeStampPt(_ModuleS* module);  // of its last change in the repository
ZQ_API uint32_t ModGetTypeE(_ModuleS* module);                   // kModuleTypeUnknown for a bad handle
ZQ_API uint32_t ModGetUniqueIdU(_ModuleS* module);

// Bit 0 is the kernel's: atoms of the module were written in the running atom transaction (atom.h).
ZQ_API uint32_t ModGetUserFlagU(_ModuleS* module);
ZQ_API ResultCode ModSetUserFlagF(_ModuleS* module, uint32_t flags);
// A module that is checked out gets the changes of the check-in log after it is loaded.
ZQ_API bool ModGetCheckOutFlagB(_ModuleS* module);
ZQ_API ResultCode ModSetCheckOutFlagF(_ModuleS* module, bool checked_out);
ZQ_API bool ModGetVcsCtrlFlagB(_ModuleS* module);
ZQ_API uint32_t ModGetVcsVersionNoU(_ModuleS* module);  // all bits set for a bad handle
ZQ_API ResultCode ModSetVcsVersionNoF(_ModuleS* module, uint32_t version);

ZQ_API _ListHeaderS* ModGetAttrListP(_ModuleS* module);
// Returns the module's list of a kind (_ModListKindE), or null for the kinds 1 and 2; an unknown kind is an
// internal error.
ZQ_API _ListHeaderS* ModGetListHeaderPt(_ModuleS* module, uint32_t kind);
ZQ_API _ListHeaderS* ModGetActionListPt(_ModuleS* module, uint32_t bank);
ZQ_API _ListHeaderS* ModGetAtomListPt(_ModuleS* module, uint32_t bank, uint32_t type);
ZQ_API _ListHeaderS* ModGetVltBlobListPt(_ModuleS* module, uint32_t bank);

ZQ_API void ModRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* ModGetWrapperObjP(_ModuleS* module, uint32_t kind);

// ---- Loading
//
// A module's objects come from its local file (filevlt.h) when one of the folders has one of the module's
// date. Else they come from the repository, and the file is written for the next start. The result
// kAlreadyShown also stands for a load that the user has cancelled.

// The first two load the list of a program's modules, and all their objects. The second takes the list from a
// program's file, where the third has put it.
ZQ_API ResultCode ModLoadPrgModulesFromVltF(const char16_t* system, const char16_t* section,
                                            const char16_t* program);
ZQ_API ResultCode ModLoadPrgModulesFromUVltF(_BufFileS* file);
ZQ_API ResultCode ModSaveModuleListToUVltF(_BufFileS* file);

// Makes the program's modules, still empty: the common ones, those of the sections on the program's path,
// those that it lists, and its own. Ends the process when the repository's tables cannot be reached.
ZQ_API ResultCode ModLoadModuleListF(const char16_t* system, const char16_t* section,
                                     const char16_t* program);
ZQ_API ResultCode ModLoadAllModulesF();

// Loads a module from the first folder that has a valid file, whose number comes back. Returns kFileNotFound
// when none has.
ZQ_API ResultCode ModLoadFromMPathF(_ModuleS* module, uint32_t* folder);
// Loads a module from its local file. Returns kFileNotFound for a file that is missing, incomplete or of
// another date; kBadParameter for a bad module. After any other failure the module is empty again.
ZQ_API ResultCode ModLoadFromMVltF(_ModuleS* module, const char16_t* path);
// Loads a module from the repository. `name_clash` tells that another module has one of its cards' names or
// actions' ids. The module must get no file then, which would lack them in every program.
ZQ_API ResultCode ModLoadFromVltF(_ModuleS* module, bool* name_clash);
inline constexpr ResultCode kModuleFileNotOpened = 0xFFFFFFFF;
// Writes a module's local file into the first folder. Failures are shown, but for a file that is in use.
// kDestinationFull leaves no file; kModuleFileNotOpened when there is no folder or the file cannot be made.
ZQ_API ResultCode ModSaveToMVltF(_ModuleS* module);

// ---- Dates of change in the repository, by which local files know that they are stale
//
// A null connection is that of the repository, a null date is now. A section path is a LIKE pattern. Nothing
// is committed. Returns kNotFound when nothing was dated, kSqlParseError without a cursor; failures of the
// database are shown and returned.

// Whoever has changed a module calls this: it dates the module and every program that loads it. Without a
// module it dates the rows of the section and its system, without both that of the system: no program looks
// at those. Returns kBadParameter without a system.
ZQ_API ResultCode ModChgLastModifDateF(_DbConnectS* connection, const char16_t* system,
                                       const char16_t* section, const char16_t* module,
                                       const _DatePacketS* date);
// Dates the module and the programs that load it. Without a section, section and type are those that the
// repository has. Returns kNotFound when it has no such module.
ZQ_API ResultCode ModChgModuleLastModifDateF(_DbConnectS* connection, const char16_t* system,
                                             const char16_t* module, const char16_t* section, uint32_t type,
                                             const _DatePacketS* date);
// Dates the programs that list the module; without a module, those of other systems that list one of the
// section.
ZQ_API ResultCode ModChgExtPrgLastModifDateF(_DbConnectS* connection, const char16_t* system,
                                             const char16_t* section, const char16_t* module,
                                             const _DatePacketS* date);

// The functions below date no programs.
ZQ_API ResultCode ModChgModuleDateOnlyF(_DbConnectS* connection, const char16_t* system,
                                        const char16_t* module, const _DatePacketS* date);
// Dates the modules of a type (kModuleTypeUnknown: any) in a section; without a system, all of the type.
ZQ_API ResultCode ModChgAllSectionModuleDateOnlyF(_DbConnectS* connection, const char16_t* system,
                                                  const char16_t* section, uint32_t type,
                                                  const _DatePacketS* date);
// Dates a section; without system and section, all of them. Returns kBadParameter with only one of the two.
ZQ_API ResultCode ModChgSectionModifDateF(_DbConnectS* connection, const char16_t* system,
                                          const char16_t* section, bool system_too, const _DatePacketS* date);
// Dates a system; without one, all of them.
ZQ_API ResultCode ModChgSystModifDateF(_DbConnectS* connection, const char16_t* system,
                                       const _DatePacketS* date);
