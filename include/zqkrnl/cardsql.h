// The SQL statements that read and write the lines of a field group, made from its definition.
//
//   SELECT NO,QTY INTO :LINE.NO,:LINE.QTY FROM LINES WHERE ORDNO=:ORD.NO ORDER BY ORDNO,NO
//   UPDATE LINES SET QTY=:LINE.QTY WHERE ORDNO=:ORD.NO AND NO=:LINE.NO
//
// No value ever stands in a text. A statement that the card group's spicing or else the field group's gives
// is taken as it is.
//
//   card_group   may be null. It gives the connection (else the current one), its spicing and the way in
//                which auto-increment columns are written
//   ancestors    the names of the master groups with commas between them, the root first; null for none. A
//                key column that the group shares with a master is written once, and bound to the master
//   qualify      columns are written as TABLE.COLUMN; a SELECT with joins always has that
//   own_key      the WHERE clause of a SELECT names the group's own key, too
//
// Texts are kernel blocks, which the caller frees with MemFreeF; null after a failure. Returns kNotFound for
// an unknown group, kBadParameter for one without a table, kNameNotFound when the spicing names a table,
// column or field that does not exist (the program's error list says which). A StringBuilderException passes
// through.
#pragma once

#include "zqkrnl/base.h"

struct _CardGrpS;

// Builds those statements whose argument is not null, in this order, up to the first failure. With
// `selective` the UPDATE sets only the fields that are changed now; one that has nothing to set is an empty
// text. Without any key column the UPDATE returns kBadParameter, the DELETE kNotFound.
ZQ_API ResultCode CardBuildSqlCmdOfGrpF(_CardGrpS* card_group, const char16_t* group,
                                        const char16_t* ancestors, bool qualify, bool own_key, bool selective,
                                        char16_t** select, char16_t** insert, char16_t** update,
                                        char16_t** remove);
// These build one clause of the SELECT, with a blank before it; the text is empty when there is none.
ZQ_API ResultCode CardBuildWhereClauseF(_CardGrpS* card_group, const char16_t* group,
                                        const char16_t* ancestors, bool qualify, bool own_key,
                                        bool with_spicing, char16_t** clause);
ZQ_API ResultCode CardBuildOrderByClauseF(_CardGrpS* card_group, const char16_t* group,
                                          const char16_t* ancestors, bool qualify, bool with_spicing,
                                          char16_t** clause);
