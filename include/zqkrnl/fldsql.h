// Fields and SQL: statements that are bound to fields, joins, and choice lists.
//
// Fields are the variables of an application's SQL. An input ":NAME" reads the db form of a field, a column
// of the select list is fetched into one. "GROUP.FIELD" names a field anywhere; a plain name is looked for
// as the search mode says, within each group first as an attached column and then as a field's name.
//
// A field that is null, foreign or deleted returns kBadHandle, or null, 0 or false; a missing argument gives
// kBadParameter. A null virtual screen is the default one.
#pragma once

#include "zqkrnl/fldtypes.h"

struct _DbArgS;
struct _DbConnectS;
struct _FVSqlS;

enum _FldSearchModeE : uint32_t {
  kSearchListedGroups = 0,
  kSearchListedThenAll = 1,
  kSearchAllGroups = 2,       // but for those of macro-commands
  kSearchWithMessages = 0x80  // in a mode word: tell the user of each name that is not found
};

// ---- Inputs. `groups` holds names separated by commas, 255 characters at most. These return the number of
// names that could not be bound.

// Brings the fields that the text names to db form and binds those buffers to the cursor, which gets the
// text.
ZQ_API uint32_t FldSubstSqlFldArgU(_FVSqlS* cursor, const char16_t* sql, const char16_t* groups,
                                   uint32_t mode_word);
// Does the same, but binds the buffers to a new list of named values, which is null for a text without
// inputs. The caller frees it with DbArgFreeV, also after failures.
ZQ_API uint32_t FldCreateSqlBindListU(const char16_t* sql, const char16_t* groups, uint32_t mode_word,
                                      _DbArgS** list);
// Binds the inputs that are still open to fields, which are brought to db form at each execution.
ZQ_API uint32_t FldBindFVSqlVarOldWayU(_FVSqlS* statement, const char16_t* groups, uint32_t search_mode,
                                       uint32_t show_messages);

// ---- Outputs

// Ties the outputs that are still free to fields; returns the number of those that find none.
ZQ_API uint32_t FldAssociateFVSqlArgOldWayU(_FVSqlS* statement, const char16_t* group, uint32_t search_mode,
                                            uint32_t show_messages);

// Defines each column on the db form of the field that is attached to it, and executes the cursor. Returns
// kNotFound after a message for a column without a field. Such a cursor is closed with FldCloseSqlHndF.
ZQ_API ResultCode FldBindGrpFldToSqlColF(_FVSqlS* cursor, const char16_t* sql, const char16_t* group,
                                         uint32_t search_mode);
// Does the same on a new cursor of the current data connection, and returns it, or null after a failure.
ZQ_API _FVSqlS* FldSqlCompileAndSubstVarH(const char16_t* sql, int32_t option, const char16_t* group,
                                          uint32_t search_mode, uint32_t parameter);
// Fetches a row into the fields that FldBindGrpFldToSqlColF has bound, and marks them changed and not
// validated, also after the last row (kNotFound). With `convert` they get their screen form and are drawn. A
// failure of the database has been shown.
ZQ_API ResultCode FldSqlFetchToFldF(_FVSqlS* cursor, _VsScrnS* screen, bool convert);
ZQ_API ResultCode FldCloseSqlHndF(_FVSqlS* cursor);  // returns what DbCloseF does
ZQ_API void FldSqlCleanUpTaskV();  // no cursor of the data instance has such fields any more

// Gives the field the first column of the text's first row, and marks it changed. Without a row the value is
// blank, and it returns kNotFound. A value that the field can't show, such as a number that is too long, also
// leaves it blank, and returns why. Returns kSqlParseError for a text that the database refuses. When an
// input finds no field it returns 0, and nothing is changed.
ZQ_API ResultCode FldSqlGetDefValF(_DbConnectS* connection, const char16_t* sql, _VsScrnS* screen,
                                   _FldS* field);

// ---- Joins: a statement that fills other fields once a field has a value. A null connection is the current
// data connection.

// These run the text against the group and fetch its first row into the fields, which count as changed unless
// `field` is given and unchanged. They return kNotFound without a row, and when an input finds no field. With
// `redraw` 1 they are drawn.
ZQ_API ResultCode FldFVSqlExExecJoinF(_DbConnectS* connection, _FldS* field, const char16_t* sql,
                                      uint32_t option, const char16_t* group, _VsScrnS* screen,
                                      uint32_t redraw);
ZQ_API ResultCode FldFVSqlExecJoinF(_FldS* field, const char16_t* sql, uint32_t option, const char16_t* group,
                                    _VsScrnS* screen, uint32_t redraw);
ZQ_API ResultCode FldSqlExecJoinF(_DbConnectS* connection, _FldS* field, const char16_t* sql, uint32_t serial,
                                  const char16_t* group, _VsScrnS* screen, uint32_t redraw);

// These run the field's own join, between kEventFldBeforeJoin and kEventFldAfterJoin. They return what
// kEventFldAfterJoin does: 0, kProgrammerRefused or kNotFound; any other code is shown and becomes kNotFound.
// For a blank value no join runs. A field without a join text gives a message, and they return 0.
ZQ_API ResultCode FldExExecJoinF(_DbConnectS* connection, _VsScrnS* screen, _FldS* field, uint32_t redraw);
ZQ_API ResultCode FldExecJoinF(_VsScrnS* screen, _FldS* field, uint32_t redraw);
// These fill what the field's join shows outside the table, without the two events. They are for a value that
// nobody has typed, and that may be taken back. The columns of the table wait for the validation.
ZQ_API void FldShowNamesV(_VsScrnS* screen, _FldS* field);
ZQ_API void FldGrpShowNamesV(const char16_t* group, _VsScrnS* screen);
// These run the joins of a group's fields with kAttrJoin or kAttrJoinWithGroup, as far as they are valid.
// `count` (may be null) gets the number of all fields with such an attribute.
ZQ_API void FldGrpExExecAllJoinV(_DbConnectS* connection, const char16_t* group, _VsScrnS* screen,
                                 uint32_t redraw, uint32_t* count);
ZQ_API void FldGrpExecAllJoinV(const char16_t* group, _VsScrnS* screen, uint32_t redraw);

// ---- The SQL texts of a field. They stay their atom's or the field's, until that is changed or deleted.

// Gives the SQL text of an atom. When its name ends in ":$CONNECT=NAME" it also sets `connection`, which may
// be null. Returns kNotFound when there is no such atom, kAlreadyShown after a message when there is no such
// connection.
ZQ_API ResultCode FldGetAtomSqlCmdF(const char16_t* atom, const char16_t** sql, _DbConnectS** connection);
// Returns the connection that the field's group has in its card, or null when its active instance is in none.
ZQ_API _DbConnectS* FldGetGrpConnectionH(_FldS* field);

// These return the text that was set, else that of the field's choice atom, else null.
ZQ_API const char16_t* FldGetChoiceListSqlCmdExPsz(_FldS* field, _DbConnectS** connection);
ZQ_API const char16_t* FldGetChoiceListSqlCmdPsz(_FldS* field);
// These return the text that was set, else that of the field's join atom, else one that is built from a join
// of the group's spicing, else null.
ZQ_API const char16_t* FldGetJoinSqlCmdExPsz(_FldS* field, _DbConnectS** connection);
ZQ_API const char16_t* FldGetJoinSqlCmdPsz(_FldS* field);
// These set the text, of which the field keeps a copy; null removes it. They return kOutOfMemory without
// memory.
ZQ_API ResultCode FldSetChoiceListSqlCmdF(_FldS* field, const char16_t* sql);
ZQ_API ResultCode FldSetJoinSqlCmdF(_FldS* field, const char16_t* sql);

// ---- The choice list of a field (choice.h)

// Reads the list by SQL, between kEventFldBeforeChoice and kEventFldAfterChoice. Returns kAlreadyShown after
// a failure that was shown, which leaves the field without choices.
ZQ_API ResultCode FldReadChoiceListF(_FldS* field);
ZQ_API ResultCode FldRefreshChoiceListF(_FldS* field);  // only with kAttrChoicesOnce or kAttrChoicesEachTime
// Prepares the list at the start of a program. It takes kAttrChoicesOnce and kAttrChoicesEachTime away where
// the field or its control cannot have them, with a message unless `silent`, and reads a list that is due.
ZQ_API ResultCode FldBuildInitialChoiceListF(_FldS* field, bool silent);
ZQ_API void FldBuildAllInitialChoiceListV();  // of all fields of a choice type

// Gives the field a copy of the list; null removes its list. Returns kOutOfMemory without memory: the field
// has no list then. A list that SQL has read once is read again before it is offered, and for a value that it
// lacks; one that is given here is not.
ZQ_API ResultCode FldChgChoiceListExF(_FldS* field, const char16_t* list, bool notify);
ZQ_API ResultCode FldChgChoiceListF(_FldS* field, const char16_t* list);  // with notification

// This message is sent to the main window when other actions may be possible, and before the key of one is
// obeyed.
inline constexpr uint32_t PRGM_INFOCHANGED = 1040;
// These pass a new list on to controls and handlers. `was_available` is what FldIsChoiceAvailableB returned
// before the change.
ZQ_API void FldNotifyChoiceListChgV(_FldS* field, bool was_available);
ZQ_API ResultCode FldTriggerChoiceListChgF(_FldS* field, bool was_available);
ZQ_API ResultCode FldCheckChoiceSizeF(_FldS* field);  // a message when a code is longer than the value

// Replaces a list "@NAME" that is not read by SQL by the global text of that name, where there is one.
ZQ_API void FldResolveFldAtChoiceListV(_FldS* field);
ZQ_API void FldResolveAtChoiceListV();  // of all fields

// These get and set the refresh mode: 0, 1 for kAttrRefreshChoices1, or 2 for kAttrRefreshChoices2. Setting
// another one returns kBadParameter.
ZQ_API uint32_t FldGetAutoRefreshChoiceListModeE(_FldS* field);
ZQ_API ResultCode FldSetAutoRefreshChoiceListModeF(_FldS* field, uint32_t mode);
// These get and set kAttrRefuseUnknownChoice. Setting it returns kBadMode for a field that is of no choice
// type.
ZQ_API bool FldIsUnknownChoiceInvalidateValueB(_FldS* field);
ZQ_API ResultCode FldSetIsUnknownChoiceInvalidateValueF(_FldS* field, bool on);
// These get and set kAttrCopyUnknownChoice. Setting it returns kBadMode for a field that is no single choice.
ZQ_API bool FldIsIntValueCopiedIfUnknownChoiceB(_FldS* field);
ZQ_API ResultCode FldSetIsIntValueCopiedIfUnknownChoiceF(_FldS* field, bool on);
