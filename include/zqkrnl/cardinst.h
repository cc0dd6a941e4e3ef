// Card instances: loaded copies of a card (card.h). The root is a group instance, and each line of an
// instance owns one child instance for each child card group.
//
//   CardDefBuildSqlCmdF(definition, false);
//   _CardInstS* order = CardInstCreateH(definition);
//   CardInstReadCardFromDbUsingPKF(order, key, 1, true, true);
//   ... edit fields and lines ...
//   if (CardInstIsModifiedB(order)) CardInstUpdateCardToDbF(order, true);
//
// A bad handle returns kBadHandle, null or false. Reading and writing return kSqlCommandNotFound while the
// definition's statements are not built, and pass the codes of the group instances on (ginstdb.h). With
// `show_errors` the user is told of a failure. The transaction is the caller's.
#pragma once

#include "zqkrnl/card.h"
#include "zqkrnl/wrp.h"

struct _FVSqlS;
struct _GrpInstS;

// ---- Making and deleting

// Makes an instance, which the caller deletes. Returns null for a card without root, or whose root is
// unbound, and without memory.
ZQ_API _CardInstS* CardInstCreateH(_CardDefS* definition);
ZQ_API ResultCode CardInstDelCardInstF(_CardInstS* card);  // with all its group instances
ZQ_API bool CardInstIsHndValidB(const void* card);

// ---- Properties

ZQ_API _CardDefS* CardInstGetCardDefH(_CardInstS* card);
ZQ_API _GrpInstS* CardInstGetRootGInstH(_CardInstS* card);
ZQ_API _CardInstS* CardInstGetNextCardInstH(_CardInstS* card);  // of the same definition
// Returns whether reading the card leaves its delayed card groups out. It does at first.
ZQ_API bool CardInstIsDelayReadingActiveB(_CardInstS* card);
ZQ_API ResultCode CardInstSetDelayReadingModeF(_CardInstS* card, bool on);
// Returns whether a save resets the line states, and a deletion empties the card. They do at first.
ZQ_API bool CardInstIsAutoResetB(_CardInstS* card);
ZQ_API ResultCode CardInstSetAutoResetF(_CardInstS* card, bool on);

// These do to the root what their namesakes of the group instances do.
ZQ_API uint32_t CardInstGetMaxLinesToReadU(_CardInstS* card);
ZQ_API ResultCode CardInstSetMaxLinesToReadF(_CardInstS* card, uint32_t most_lines);
ZQ_API bool CardInstIsAllLineReadB(_CardInstS* card);
ZQ_API ResultCode CardInstResetStateOfAllLineF(_CardInstS* card);
ZQ_API ResultCode CardInstCheckRestrictionF(_CardInstS* card);
ZQ_API bool CardInstIsModifiedB(_CardInstS* card);  // anywhere in the tree
ZQ_API ResultCode CardInstEmptyCardF(_CardInstS* card, bool display);

// ---- Reading

// Reads the card with the root's SELECT as it stands. Returns kBadParameter for appending to a record.
ZQ_API ResultCode CardInstReadCardFromDbF(_CardInstS* card, bool append, bool show_errors);
// Reads the card whose root has that key. Its values are given in key order: as the fields hold them (`raw`),
// else in program form. Returns kBadParameter for another number of values, kNotFound when a record has no
// row.
ZQ_API ResultCode CardInstReadCardFromDbUsingPKF(_CardInstS* card, const char16_t* const* key, uint32_t count,
                                                 bool raw, bool show_errors);
// Fetches further rows of an open cursor, which become lines of the root. With `all` it goes on to the end,
// between the two events of a read. Returns kBadParameter for a cursor whose connection cannot fetch.
ZQ_API ResultCode CardInstFetchLinesFromDbF(_CardInstS* card, _FVSqlS* cursor, bool all, bool append);

// This event is raised before a delayed read, with a _DelayReadInfoS. Any answer but 0 leaves the parts
// unread.
inline constexpr uint32_t kEventBeforeDelayedRead = 1239;
struct _DelayReadInfoS {
  _GrpInstS* instance;
  _CardGrpS* card_group;  // null for all
  uint32_t first_level;
};
// Reads what was left out below the current line of `instance` (null: the root): all its children, or only
// that of `card_group`. With `first_level` delayed card groups below these stay unread. Unsaved edits stay.
ZQ_API ResultCode CardInstReadDelayCardF(_CardInstS* card, _GrpInstS* instance, _CardGrpS* card_group,
                                         bool first_level);
ZQ_API ResultCode CardInstReadDelayCardForAllLinesF(_CardInstS* card);

// ---- Writing. The first three return a failure, or the answer of an event that refused; either leaves the
// line states as they are.
//
// THEY VALIDATE NO VALUE AND ASK FOR NO RIGHT. In a program, PrgExecRecordActionL does both for the record
// shown. Whoever saves a card of his own selects each line and calls GinstValidActiveLineF, and asks
// ProtIsAssignValTrueB(nullptr, u"$SYSTEM", u"$UPD_CARD"), or for "$INS_CARD" or "$DEL_CARD".

// Writes the card as new rows, with the delayed parts. Returns kNotFound when their masters are gone,
// kBadParameter for a list. A record below another one gets no row while it lacks a required answer and
// nobody has put anything into it, unless a handler of kEventBeforeRowInsert gives the answer.
ZQ_API ResultCode CardInstInsertCardToDbF(_CardInstS* card, bool show_errors);
ZQ_API ResultCode CardInstUpdateCardToDbF(_CardInstS* card, bool show_errors);
ZQ_API ResultCode CardInstUpdateCardLineToDbF(_CardInstS* card, bool show_errors);  // the root's current line
// Deletes the card's rows. Returns kBadParameter when the root is a list. A refusal, by an event or by a
// foreign key, comes in `answer` (or null) only: the card stays as it is, and the caller rolls back.
ZQ_API ResultCode CardInstDeleteCardFromDbF(_CardInstS* card, uint32_t* answer, bool show_errors);

// ---- Finding. Delayed children are read on the way.

// Finds a line of `card_group` by its key, which follows the keys of all its masters from the root down.
// Without `line` the lines that are found become current, without `instance` their instances active. Returns
// kNotFound without such a line, and kBadParameter for another number of values.
ZQ_API ResultCode CardInstFindItemUsingPKF(_CardInstS* card, _CardGrpS* card_group, uint32_t count,
                                           const char16_t* const* key, bool screen_form, bool display,
                                           bool undeleted_only, _GrpInstS** instance, uint32_t* line);
// Returns the instance of that card group below the current lines of its masters, or null.
ZQ_API _GrpInstS* CardInstGetCurrentGInstH(_CardInstS* card, _CardGrpS* card_group);
// Returns the child of a line (0: the current one) for the card group with that id, or null. It stays the
// line's.
ZQ_API _GrpInstS* GinstGetChildGInstH(_GrpInstS* instance, uint32_t id, uint32_t line, bool read_if_missing,
                                      bool select);

// ---- The objects of a script or automation world that stand for card instances (wrp.h)

ZQ_API void CardInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                     WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* CardInstGetWrapperObjP(_CardInstS* card, uint32_t kind);
