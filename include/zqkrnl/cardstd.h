// The data of the standard forms. A program names four groups (prg.h):
//
//   V     the record form: one row of the main table
//   H     the list form: its detail lines, whose table has columns named like V's key
//   P     what a report prints for each record
//   Lst   the columns of the selection buffer (sbox.h), whose current line says which record is shown
//
// A record is found again by its row identifier where the database has them, else by its key. What changes
// or deletes it names the key that it had when it was read, whatever the key fields hold by now. With a main
// card, the card reads and writes; only the selection and the saved key are kept here.
//
// Statements run on the data connection, in the caller's transaction. A failure of the database has been
// shown, but for kAlreadyExists and kReferentialIntegrity of a write. kSqlParseError tells that the statement
// did not open. Texts that are returned stay the kernel's, and are null before they are built.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"

struct _FVSqlS;

// ---- The groups

// Prepares the groups when a program is loaded: runs CardBuildStdFldListsF, with `check` when the program
// manages records, and then CardSetLstKeyFldF.
ZQ_API ResultCode CardChkStdGrpF(bool exit_on_error);
// Notes the key fields and main-table fields of the groups. Returns kAlreadyShown after a message for an H
// that has a key and no column and, with `check`, for a V without key or column.
ZQ_API ResultCode CardBuildStdFldListsF(bool check, bool exit_on_error);
// Gives Lst the key fields of V. A missing Lst is made in the private module.
ZQ_API ResultCode CardSetLstKeyFldF();
ZQ_API ResultCode CardAddRowIdFldF();  // "$ROWID", the first field of Lst
// Prepares the standard forms when a program starts: decides how records are found again, makes the selection
// buffer and builds the texts.
ZQ_API void CardInitStdFormsV();
ZQ_API bool CardIsAutoLstGrpB();  // Lst was made by CardSetLstKeyFldF
ZQ_API bool CardIsRowIdModeB();
ZQ_API bool CardIsDbmsAutoIncB();  // the database fills auto-increment columns: INSERTs leave them out

// ---- Keys in statements

// Appends the condition "this column is the key field's value" to `count` targets: StringBuilder objects with
// `builders`, else terminated buffers that have the room. An empty value finds NULL where the database can.
ZQ_API void CardAddKeyCondV(_FldS* field, const char16_t* column, const char16_t* bind_name, bool builders,
                            uint32_t count, ...);
// Binds the db forms of the fields by their columns, after making them with `convert`. `indicators` has two
// characters for each field and lives until the execution. Returns the bits of all failures.
ZQ_API ResultCode CardBindKeyValF(_FVSqlS* cursor, const ListHnd* fields, char16_t* indicators, bool convert);
// Gives the fields the values of their namesakes in Lst. Returns kAlreadyShown when one is missing or of
// another size.
ZQ_API ResultCode CardCopyLstKeyToGrpF(const ListHnd* fields, const char16_t* group);

// ---- The texts, as the argument of kEventStandardSql and of the event that follows it. A handler may put
// texts of its own in their places; they are copied when the events have returned. The lists hold fields.

inline constexpr uint16_t kSpentSqlTextsTag = 0x2020;  // after the events

struct _CardVSqlS {
  static constexpr uint16_t kTag = 287;
  uint16_t tag;
  const char16_t* select_row;
  const char16_t* selection;
  const char16_t* update;  // never run: each UPDATE is made of the fields that have changed
  const char16_t* insert;
  const char16_t* remove;
  const void* unused;
  const char16_t* order_by;
  ListHnd* fields;
  ListHnd* keys;
};

struct _CardHSqlS {
  static constexpr uint16_t kTag = 288;
  uint16_t tag;
  const char16_t* select;
  const char16_t* insert;
  const char16_t* remove_all;
  const char16_t* remove_line;
  const char16_t* update;
  ListHnd* fields;
  ListHnd* keys;
  ListHnd* master_keys;
};

// ---- Searching

ZQ_API void CardVBuildSqlV();
ZQ_API const char16_t* CardVGetSelectInSBufPsz();  // the SELECT of Lst, without an order
ZQ_API const char16_t* CardVGetOrderByPsz();       // " ORDER BY " and V's key
// Returns the SELECT of Lst joined with H's table. It ends in " AND ", ready for one more condition.
ZQ_API const char16_t* CardHGetJoinSqlPsz();

// These replace the lines of the selection buffer by at most MAXNBRROW rows and return their number, 0 after
// a failure. The last two also select the first, which reads its record. A cursor stays the caller's.
ZQ_API uint32_t CardVFillSBufF(_FVSqlS* cursor);
ZQ_API int32_t CardVFillSBufWithSqlHndL(_FVSqlS* cursor);
ZQ_API int32_t CardVFillSBufWithSqlCmdL(const char16_t* text);

// ---- The record

// Reads and shows the record of the selection buffer's current line, with its lines. Returns kNotFound when
// it is gone: the form is empty then, and the status bar tells why.
ZQ_API ResultCode CardReadOnRecChgF();
ZQ_API ResultCode CardVReadRowFromDbF();  // only into the db forms of V
ZQ_API ResultCode CardVDispRowF();        // from there into the form; reads the lines, too

ZQ_API void CardVSaveKeyV();  // the db forms of V's key fields are the key of the record shown from now on
// Returns kPrimaryKeyChanged when a key field holds another value than the record's key. One that was blanked
// does not count.
ZQ_API ResultCode CardVChkKeyChgF();

ZQ_API ResultCode CardVInsertRowInDbF();  // kNotFound without an INSERT text
// Writes the changed columns. Returns kNotFound when there is nothing to write or no current line,
// kPrimaryKeyChanged, kBadRecord when the row is not there any more.
ZQ_API ResultCode CardVUpdateRowInDbF();
// Deletes the row. Returns kNotFound without a current line and when the row is not there any more;
// kPrimaryKeyChanged.
ZQ_API ResultCode CardVDelRowInDbF();

// Reads the identifier of the row with the key that V holds. `destination` has room for a packed row and the
// terminator.
ZQ_API ResultCode CardVReadRowIdF(char16_t* destination);
// Writes V's values into a packed row (sbox.h); the parts outside the main table stay as they are. The row
// identifier is that of the current line, or with `after_insert` that of the new row: ask before its lines
// are inserted.
ZQ_API ResultCode CardVBuildSBufLineF(char16_t* row, bool after_insert);
ZQ_API void CardVCloseCursorsV();

// ---- The record's lines. For an H without key all of these do nothing and return 0. The writing ones also
// return what a handler has refused with, and leave the states of the lines as they are.

ZQ_API void CardHInitSqlV();
ZQ_API uint32_t CardHReadAllLineFromDbF();    // returns their number, 0 after a failure
ZQ_API ResultCode CardHInsertAllLineInDbF();  // under the key that V holds: the record is new
ZQ_API ResultCode CardHUpdateAllLineInDbF();  // writes the changed, then the deleted, then the new ones
ZQ_API ResultCode CardHDelAllLineInDbF();
ZQ_API void CardHCloseCursorV();

// ---- The record's row in a report

ZQ_API void CardPBuildSqlV();  // a P without key or column ends the program after a message
// Selects that line of the selection buffer, then reads P. Returns kNotFound for a line or a row that does
// not exist, kProgrammerRefused, kAlreadyShown.
ZQ_API ResultCode CardPReadRowFromDbF(uint32_t line);
ZQ_API void CardPCloseCursorV();
