// Macro-commands: searches and statements that users add to the menus.
//
// They belong to the current data instance, and go by their menu id, which is also the id of their action:
// sending that action runs one. Their list runs from the newest to the oldest. Names are cut to 32 characters
// (those of questions to 30, of arguments to 61), lose their trailing blanks, and are found whatever their
// case. Texts that are returned stay the kernel's. For a menu id that names nothing, functions that return a
// result code return kNotFound, the others null or 0 unless they say otherwise.
#pragma once

#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _CardDefS;
struct _FldS;
struct _MacroS;
struct _MacroQuestS;

enum _MacroTypeE : uint32_t {
  kMacroNoType = 0,
  kMacroSelection = 1,  // its SQL continues the selection of the record form
  kMacroUpdate = 2,
  kMacroDelete = 3,
  kMacroQuery = 4,            // its rows go to the interrogation window
  kMacroSimpleSelection = 5,  // a comparison on the field of its first question
  kMacroMenuOnly = 6,         // stands with the queries, and cannot run
  kMacroInsert = 7,
};

// The menu in which a type stands.
enum MacroMenuKind : uint32_t {
  kMacroMenuOfSelections = 1,
  kMacroMenuOfChanges = 2,
  kMacroMenuOfQueries = 3,
};

// Who has a macro-command. The scope id names the workstation, user or company, and compares with its case.
enum MacroScope : int32_t {
  kMacroUnsaved = -2,
  kMacroNoScope = -1,
  kMacroScopeOption = 0,  // stored under a typed name, and read only on request
  kMacroScopeWorkstation = 1,
  kMacroScopeUser = 2,
  kMacroScopeCompany = 3,
  kMacroScopeCompanyGroup = 4,
  kMacroScopeSystem = 5,
};

// Every change but that of the state itself turns kMacroStored into kMacroChanged.
enum MacroState : uint32_t {
  kMacroStored = 0,
  kMacroChanged = 1,
  kMacroNew = 2,
  kMacroAccepted = 3,  // never saved
};

inline constexpr uint32_t kNoMacro = UINT32_MAX;  // the "-1" of menu ids, states and counts

// ---- Making and deleting

// Makes a macro-command. One that belongs to no card and whose scope applies gets an action and a menu item.
// When that fails (kBadParameter for an unknown type, kAlreadyShown for a missing menu) it is made all the
// same.
ZQ_API ResultCode MacroCreateMacroF(const char16_t* unique_name, const char16_t* name, uint32_t type,
                                    int32_t scope, const char16_t* scope_id, const char16_t* sql,
                                    const char16_t* description, uint32_t accelerator,
                                    const char16_t* card_name, uint32_t state, uint32_t* menu_id);
// These delete macro-commands with their questions, actions and menu items, but leave the repository alone.
ZQ_API void MacroDestroyMacroV(_MacroS* macro);
ZQ_API ResultCode MacroDelMacroF(uint32_t menu_id);
ZQ_API ResultCode MacroDelAllMacroF();  // kNotFound when there was none
ZQ_API void MacroDelOutOfScopeMacroV();

// ---- Finding. Positions count from 1; numbers that name a macro-command are menu ids.

ZQ_API _MacroS* MacroFindMacroP(uint32_t menu_id);  // kNoMacro: the first
ZQ_API uint32_t MacroGetMenuIdU(_MacroS* macro);    // kNoMacro for null
ZQ_API bool MacroIsMenuIdValidB(uint32_t menu_id);  // all but kNoMacro
ZQ_API uint32_t MacroFindMacroByNameU(const char16_t* unique_name);
ZQ_API uint32_t MacroGetCountU();
ZQ_API uint32_t MacroFindNextMacroU(uint32_t menu_id);  // 0: the first
ZQ_API uint32_t MacroGetNbOfMacroU(uint32_t type);
ZQ_API uint32_t MacroFindMacroByPosU(uint32_t type, uint32_t position);
ZQ_API uint32_t MacroGetNbOfMacroByTypeU(uint32_t menu_kind);
ZQ_API uint32_t MacroFindMacroByTypeByPosU(uint32_t menu_kind, uint32_t position);
ZQ_API uint32_t MacroGetNbOfUnsavedMacroU();
ZQ_API uint32_t MacroFindUnsavedMacroByPosU(uint32_t position);
ZQ_API uint32_t MacroGetLastExecMacroU();
ZQ_API void MacroSetLastExecMacroV(uint32_t menu_id);
// Returns whether a scope applies to this workstation, user and company. An unknown one is an internal error.
ZQ_API bool MacroIsAccessMatchB(int32_t scope, const char16_t* scope_id);

// ---- Properties. Setting a number that is no type, scope or state returns kBadParameter. The menu item
// stays as it is.

ZQ_API const char16_t* MacroGetMacroUniqueNamePsz(uint32_t menu_id);
ZQ_API const char16_t* MacroGetMacroNamePsz(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroNameF(uint32_t menu_id, const char16_t* name);
ZQ_API uint32_t MacroGetMacroTypeU(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroTypeF(uint32_t menu_id, uint32_t type);
ZQ_API int32_t MacroGetMacroScopeU(uint32_t menu_id);  // kMacroNoScope without a macro-command
ZQ_API ResultCode MacroSetMacroScopeU(uint32_t menu_id, int32_t scope);
ZQ_API const char16_t* MacroGetMacroScopeIdPsz(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroScopeIdF(uint32_t menu_id, const char16_t* scope_id);
ZQ_API const char16_t* MacroGetMacroSqlCmdPsz(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroSqlCmdF(uint32_t menu_id, const char16_t* sql);
ZQ_API const char16_t* MacroGetMacroDescPsz(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroDescF(uint32_t menu_id, const char16_t* description);
ZQ_API uint32_t MacroGetMacroAccKeyU(uint32_t menu_id);
ZQ_API ResultCode MacroSetMacroAccKeyF(uint32_t menu_id, uint32_t accelerator);
ZQ_API uint32_t MacroGetStateU(uint32_t menu_id);  // kNoMacro without a macro-command
ZQ_API ResultCode MacroSetStateF(uint32_t menu_id, uint32_t state);
ZQ_API _CardDefS* MacroGetAttachedCardH(uint32_t menu_id);
ZQ_API ResultCode MacroSetAttachedCardF(uint32_t menu_id, _CardDefS* card);  // always kSuccess

// ---- Questions. Each is a field of the group "$" and the menu id, which holds its prompt and its answer;
// the SQL knows the answer by the question's argument name.

// Makes a question. Its field is read from the system's dictionary; when it is not there, this returns
// kNotFound. Returns kAlreadyExists for a second question of one name.
ZQ_API ResultCode MacroCreateMacroFldF(uint32_t menu_id, const char16_t* field_name,
                                       uint32_t logical_position, const char16_t* table,
                                       const char16_t* prompt, const char16_t* default_answer,
                                       const char16_t* argument_name, uint32_t attributes, bool mark_changed);
ZQ_API ResultCode MacroDelMacroFldF(uint32_t menu_id, const char16_t* field_name);
ZQ_API ResultCode MacroDelAllMacroFldF(uint32_t menu_id);
ZQ_API _MacroQuestS* MacroFindQuestionP(uint32_t menu_id, const char16_t* field_name);
ZQ_API uint32_t MacroGetNbOfMacroFldU(uint32_t menu_id);
// These give the field, and the argument name, of the question at a position from 1; 0 means the first, too.
ZQ_API ResultCode MacroFindMacroFldByPosU(uint32_t menu_id, uint32_t position, _FldS** field);
ZQ_API ResultCode MacroGetNbOfMacroArgU(uint32_t menu_id, uint32_t position, const char16_t** argument_name);

ZQ_API uint32_t MacroArgGetCountU(uint32_t menu_id);                      // kNoMacro without a macro-command
ZQ_API _MacroQuestS* MacroArgGetNArgH(uint32_t menu_id, uint32_t index);  // from 0
ZQ_API _MacroQuestS* MacroArgFindByNameH(uint32_t menu_id, const char16_t* argument_name);
ZQ_API _MacroQuestS* MacroArgFindByFldNameH(uint32_t menu_id, const char16_t* field_name);
ZQ_API bool MacroArgIsHndValidB(_MacroQuestS* question);
ZQ_API _FldS* MacroArgGetFldH(_MacroQuestS* question);              // null when the dictionary has lost it
ZQ_API uint32_t MacroArgGetFatherU(_MacroQuestS* question);         // the menu id; kNoMacro for null
ZQ_API const char16_t* MacroArgGetNamePsz(_MacroQuestS* question);  // the argument name

// ---- Wrappers (wrp.h)

ZQ_API void MacroRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                  WrapperFunc add_reference, WrapperFunc release);
ZQ_API void MacroArgRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                     WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* MacroGetWrapperObjP(uint32_t menu_id, uint32_t kind);
ZQ_API void* MacroArgGetWrapperObjP(_MacroQuestS* question, uint32_t kind);

// ---- In the repository, in the current language. What the database refuses is shown, and its code returned.

// Reads all but those of kMacroScopeOption, whoever they are for; only those that apply get a menu item.
ZQ_API ResultCode MacroReadAllFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode MacroReadScopeMacrosFromVltF(const char16_t* system, const char16_t* program, int32_t scope,
                                               const char16_t* scope_id);
ZQ_API ResultCode MacroReadQuestionsFromVltF(uint32_t menu_id);  // those of the running program

// These three save or delete a macro-command and commit. They renew the program's date, unless the scope is
// kMacroScopeOption. After a failure they roll back, and the date stays. A new macro-command whose unique
// name is taken gets the next free one. One that is saved again for the same users replaces what they have;
// for others it returns kAlreadyExists. Without a scope to save it for (kMacroUnsaved) it returns
// kBadParameter.
ZQ_API ResultCode MacroSaveAMacroInVltF(uint32_t menu_id, const char16_t* program, int32_t scope,
                                        const char16_t* scope_id);
ZQ_API ResultCode MacroUpdateMacroInVltF(uint32_t menu_id);  // when it is kMacroNew or kMacroChanged
ZQ_API ResultCode MacroDelMacroFromVltF(uint32_t menu_id);

// These are the steps of saving, which commit nothing. The first gives the macro-command the scope.
ZQ_API ResultCode MacroInsertMacroInVltF(uint32_t menu_id, const char16_t* program, int32_t scope,
                                         const char16_t* scope_id);
ZQ_API ResultCode MacroSaveQuestionsToVltF(uint32_t menu_id);
// Runs an SQL atom, which may use :MACROUNIQUENAME, :APPSYSTNAME, :APPNAME and :LANGUE. Returns kNotFound
// when it touched no row.
ZQ_API ResultCode MacroExecVltAtomF(const char16_t* atom, uint32_t menu_id);

// ---- In the program's local file, which holds everybody's macro-commands. After all were written or read,
// those that do not apply here are deleted from memory.

ZQ_API ResultCode MacroWriteAllToFileF(_BufFileS* file);
ZQ_API ResultCode MacroReadAllFromFileF(_BufFileS* file);
ZQ_API ResultCode MacroWriteQuestionsToFileF(_BufFileS* file, _MacroS* macro);
ZQ_API ResultCode MacroReadQuestionsFromFileF(_BufFileS* file, _MacroS* macro, void* unused_buffer);

// ---- Searches, which fill the selection buffer and tell the user of their failures. The caller opens the
// data transaction.

// Finds the records that have the value of this field of the record form or the list form.
ZQ_API void MacroExecDirectSearchV(_FldS* field);

// Lets the user choose a field, and makes an unsaved macro-command of that type on it.
ZQ_API void MacroOpenSMacroCreationDlgV(uint32_t type);
ZQ_API int64_t MacroProcessSMacroCreationDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                              int64_t lparam);
ZQ_API uint32_t MacroFillSMacroCandListU(WindowHandle dialog);  // returns how many fields are offered
ZQ_API ResultCode MacroCreateSMacroFromFldF(_FldS* field);      // nothing is left of one that fails

// Asks for a comparison and its values, and searches: afresh, or within the last simple selection.
ZQ_API void MacroExecSMacroV(uint32_t menu_id);
ZQ_API int64_t MacroProcessSMacroExecDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                          int64_t lparam);
ZQ_API ResultCode MacroExecSMacroSearchF(WindowHandle dialog);  // kSuccess: the dialog may close
// Takes the text of an edit into the field of the running macro-command, and returns what its validation
// does.
ZQ_API ResultCode MacroReadSMacroAnswerF(WindowHandle dialog, uint32_t edit);
// These write the field's value as a literal of the data connection's SQL, or an empty text when it cannot be
// one. `size` counts the terminator.
ZQ_API void MacroBuildDateLitV(_FldS* field, char16_t* literal, uint32_t size);
ZQ_API void MacroBuildTimeLitV(_FldS* field, char16_t* literal, uint32_t size);
ZQ_API void MacroBuildTimestampLitV(_FldS* field, char16_t* literal, uint32_t size);

// ---- Macro-commands in SQL

ZQ_API void MacroOpenCMacroCreationDlgV(uint32_t type);
ZQ_API void MacroExecCMacroV(uint32_t menu_id, uint32_t type);

// ---- The dialog that deletes a macro-command of a menu, from the repository too

ZQ_API void MacroOpenDelMacroDlgV(uint32_t menu_kind);
ZQ_API int64_t MacroProcessDelMacroDlgV(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                        int64_t lparam);
ZQ_API void MacroFillDelMacroListV(WindowHandle dialog, uint32_t menu_kind);
