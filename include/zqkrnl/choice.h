// Choice lists: what a choice field may hold, as one text.
//
//   1=Y:Yes,2=N:No,"a,b":"In quotes, with "" for a quote"
//
// Entries are separated by a comma or a line end. Each has a *code*, which the user sees and types; before
// "=" it may have a *value*, which the database stores, and after ":" a *description*. A part keeps at most
// 240 characters (80 with bit 3 of COMPATIBILITYMODE) and no trailing blanks. Entries count from 0.
//
// The field type (fld.h) says what a field holds, and what the value of entry i is when it names none:
//
//   type                             screen value       db value                  implied value
//   kFldNumericChoice, kFldLogical   one code           its value                 i + 1
//   kFldAlphanumericChoice           one code           its value                 the code
//   kFldMultipleChoice               codes, by commas   their values, by commas   the code
//   kFldNumericMultipleChoice        codes, by commas   their values ORed         bit i mod 32
//
// A null text counts as an empty one, and trailing blanks of what is looked for do not count. Buffers are the
// caller's; one given with a `length` holds that many characters and the terminator, and what does not fit is
// cut. *Padded* means filled with blanks to that length.
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/fldtypes.h"
#include "zqkrnl/strlang.h"

struct _CardGrpS;
struct _DbConnectS;
struct _FVSqlS;
class KXGrp;

inline constexpr uint32_t kChoicePartLength = 240;
inline constexpr uint32_t kNoChoice = 0xFFFFFFFF;  // as an index

// A find method: kCompareByDefault, kCompareByCode or kCompareByLanguage, perhaps with kCompareIgnoreCase.
using _CmpMethodWithDefE = uint32_t;

// ---- Reading. A null buffer is left out.

enum : uint32_t { kChoiceWithDescription = 0, kChoiceWithoutDescription = 1, kChoiceListEnd = 2 };

// Reads the entry at the cursor and moves the cursor to the next one. Returns one of the three above. The
// parts are not padded; the value is empty when the entry names none.
ZQ_API uint32_t ChoiceGetNextChoiceF(const char16_t** cursor, char16_t* value, uint32_t value_length,
                                     char16_t* code, uint32_t code_length, char16_t* description,
                                     uint32_t description_length);
ZQ_API uint32_t ChoiceGetNbOfChoiceU(const char16_t* list);

// These give one part of an entry, padded. They return 0, or -1 and blanks past the end. Here the implied
// value of kFldLogical is i.
ZQ_API int32_t ChoiceFindNChoiceValF(const char16_t* list, uint32_t type, uint32_t index, char16_t* value,
                                     uint32_t length);
ZQ_API int32_t ChoiceFindNChoiceCodeF(const char16_t* list, uint32_t index, char16_t* code, uint32_t length);
// Gives the description of an entry, and returns what ChoiceGetNextChoiceF returns.
ZQ_API uint32_t ChoiceFindNChoiceDescF(const char16_t* list, uint32_t index, char16_t* description,
                                       uint32_t length);

// ---- Questions about screen values. Case does not count.

// Returns whether the value is not blank and all its codes are in the list; leading blanks and quotes are
// ignored. A valid single code is given the case that it has in the list. Any type but the five is an
// internal error.
ZQ_API bool ChoiceIsCodeValidB(const char16_t* list, char16_t* screen_value, uint32_t type);
// Returns whether the code is among those of a screen value.
ZQ_API bool ChoiceIsCodeInAnswerB(const char16_t* screen_value, const char16_t* code, uint32_t type);
// Returns whether the entry is among those that a screen value names.
ZQ_API bool ChoiceIsChoiceSelectedB(const char16_t* list, uint32_t type, const char16_t* screen_value,
                                    uint32_t index);

// ---- Searching: the index of the first entry that fits, or kNoChoice. By language an entry that is equal
// wins over one that is only equivalent. The buffer may be null; it holds kChoicePartLength + 1 characters
// and gets that part of the entry, or an empty text.

// Finds an entry by its value. Case is ignored under every method.
ZQ_API uint32_t ChoiceCnvValToIndexU(const char16_t* list, uint32_t type, const char16_t* value,
                                     char16_t* code, _CmpMethodWithDefE method);
// Finds an entry by its code, in the same way. Where the entry names no value, `value` gets the code as it
// was given here, in capitals with bit 2 of COMPATIBILITYMODE.
ZQ_API uint32_t ChoiceCnvCodeToIndexU(const char16_t* list, uint32_t type, const char16_t* code,
                                      char16_t* value, _CmpMethodWithDefE method);
// Finds an entry by its description, or by its code where it has none.
ZQ_API uint32_t ChoiceCnvDescToIndexU(const char16_t* list, const char16_t* description, char16_t* code,
                                      _CmpMethodWithDefE method);

// ---- Between db value and screen value, which must not overlap. Returns 0, or -1 and an empty text when an
// item has no entry, a db value that is a number does not fit, or the type is none of the five (an internal
// error). Of several items, those from the first that does not fit are left out.
//
// A single code is found as by ChoiceIsCodeValidB. An implied value is the code as the list has it, in
// capitals with bit 2 of COMPATIBILITYMODE.

ZQ_API int32_t ChoiceCnvValToCodeF(const char16_t* list, uint32_t type, const char16_t* db_value,
                                   char16_t* screen_value, uint32_t length, bool pad);
ZQ_API int32_t ChoiceCnvCodeToValF(const char16_t* list, uint32_t type, const char16_t* screen_value,
                                   char16_t* db_value, uint32_t length, bool pad);

// ---- Editing. Parts that are null or empty are left out; the others get the quotes that they need.

// Appends to a list whose buffer holds `length` characters and the terminator. Returns kBadParameter without
// a list or with neither value nor code, kAlreadyExists when the list has the code, kDestinationFull without
// room; the list then stays as it is.
ZQ_API ResultCode ChoiceAppendChoiceF(char16_t* list, uint32_t length, uint32_t type, const char16_t* value,
                                      const char16_t* code, const char16_t* description);
// Returns the list with a new entry before entry `index`, or at the end when there is no such entry. It is a
// new kernel block, which the caller frees, or null without memory.
ZQ_API char16_t* ChoiceAddChoicePsz(const char16_t* list, uint32_t index, const char16_t* value,
                                    const char16_t* code, const char16_t* description);
// Removes an entry in place. Returns kNotFound when there is no such entry.
ZQ_API ResultCode ChoiceRemoveChoiceByIndexF(char16_t* list, uint32_t index);
// Removes the entry with that code, or with that value when no code is given. Returns kBadParameter with
// neither.
ZQ_API ResultCode ChoiceRemoveChoiceFromListF(char16_t* list, uint32_t type, const char16_t* value,
                                              const char16_t* code);

// ---- Sorting and merging. Implied values follow the new places of their entries.

// Sorts the list in place, by code or by description and then code, under the bits of _SortOrderE. Equal
// entries keep their order. Returns kOutOfMemory without memory. Returns kAlreadyShown after an internal
// error when the list would grow, because a part holds a quote and stands in none; it then stays as it is.
ZQ_API ResultCode ChoiceSortChoiceListF(char16_t* list, uint32_t by_description, uint32_t sort_order);

enum _ChoiceMergeTypeE : uint32_t {
  kMergeUnion = 0,         // the first list, then the entries of the second whose codes it lacks
  kMergeDifference = 1,    // the entries of the first whose codes the second lacks
  kMergeIntersection = 2,  // the entries of the first whose codes the second has
  kMergeByCode = 4,        // how codes are compared and sorted; wins over the next one
  kMergeByLanguage = 8,    // neither: the program's default sort method
  kMergeIgnoreCase = 16,
  kMergeSortAscending = 32,  // wins over the next one
  kMergeSortDescending = 64,
};

// Merges two lists into a new kernel block, which the caller frees. Returns kOutOfMemory and null without
// memory, kBadParameter without `merged`.
ZQ_API ResultCode ChoiceMergeChoiceListF(const char16_t* first, const char16_t* second, char16_t** merged,
                                         uint32_t merge_type);

// ---- The dialog, and lists from SQL

// Lets the user change a screen value, which comes back padded, and returns 0. When the user cancels or the
// dialog cannot be made, the value stays, and the result is -1, or 1 for the two multiple types. The title
// may be null.
ZQ_API int32_t ChoiceOpenChoiceListDlgWithTitleF(WindowHandle parent, const char16_t* list, uint32_t type,
                                                 char16_t* screen_value, uint32_t length,
                                                 const char16_t* title);
// Does the same over the window that owns the kernel's dialogs.
ZQ_API int32_t ChoiceOpenChoiceListDlgF(const char16_t* list, uint32_t type, char16_t* screen_value,
                                        uint32_t length);
// These are the procedures of the dialog for one entry and of that for several. They work only in the dialogs
// that these two functions open.
ZQ_API int64_t ChoiceProcessSChoiceDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                           int64_t lparam);
ZQ_API int64_t ChoiceProcessMChoiceDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                           int64_t lparam);
// Gives the codes of the selected rows of a list box that shows the entries in their order, padded. Returns 1
// when one was left out for lack of room, else 0.
ZQ_API int32_t ChoiceGetMChoiceValFromListBoxF(WindowHandle list_box, const char16_t* list,
                                               char16_t* screen_value, uint32_t length);

// Runs the statement and makes an entry of each row, up to MAXNBRCHOICE with a notice. The columns are those
// that INTO calls $VAL, $CODE and $DESC; without it code, or code and description, or all three. `list` gets
// a new kernel block, which the caller frees. Returns kAlreadyShown after a failure that was shown.
ZQ_API ResultCode ChoiceBuildChoiceListWithSqlCmdF(_FVSqlS* statement, char16_t** list);
// Does the same with the text of a statement, which is opened as by DbOpenGrpF.
ZQ_API ResultCode ChoiceBuildChoiceListOldWayF(_DbConnectS* connection, const char16_t* sql, KXGrp* group,
                                               _CardGrpS* card_group, uint32_t first_number,
                                               uint32_t second_number, char16_t** list);
