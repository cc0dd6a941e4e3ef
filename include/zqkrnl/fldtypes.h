// Types, attributes, states and events of fields.
//
// A field keeps its value in two forms, and callers speak a third:
//
//                  screen form                 db form                   program form
//   numbers        1 234,50 $                  1234.5                    1234.5
//   dates, times   as the user's locale says   a _DatePacketS            2019/12/25 08:30:00
//   choices        the entry's code            the entry's value         the entry's value
//   formatted      H2X 1Y4                     H2X1Y4                    either
//   other texts    padded with blanks          padded with blanks        without them
#pragma once

#include "zqkrnl/base.h"

struct _FldS;       // a field
struct _FldInstS;   // a field inside one group instance
struct Bcd;         // a packed decimal
struct _ModuleS;    // the module of the application that defines a field
struct _GrpInstS;   // a group instance: lines of values of a group
struct _CtlS;       // a control that shows a field
struct _CtlInstS;   // ... on one form
struct _GCtlInstS;  // the controls of a group on one form
struct _VsScrnS;    // a virtual screen
class KXGrp;

enum _FldTypeE : uint32_t {
  kFldNumber = 1,
  kFldDecimal = 2,
  kFldPercentage = 3,
  kFldDecimalPercentage = 4,
  kFldCurrency = 5,
  kFldDate = 6,
  kFldTime = 7,
  kFldNumericChoice = 8,
  kFldAlphanumeric = 9,
  kFldUpperAlphanumeric = 10,
  kFldAlphanumericChoice = 11,
  kFldText12 = 12,
  kFldFormattedString = 13,
  kFldLogical = 14,
  kFldText15 = 15,
  kFldRaw = 16,
  kFldMultipleChoice = 17,
  kFldHexadecimal = 18,
  kFldNumericMultipleChoice = 19,
  kFldMemo = 20,
  kFldDateTime = 21,
};

enum _FldAttrE : uint32_t {
  kAttrHidden = 0x1,  // by the program
  kAttrNotSelectable = 0x2,
  kAttrNoDefault = 0x4,  // no default answer is applied, and the user may not set one
  kAttrEchoOff = 0x8,    // a password
  kAttrNotUpdated = 0x10,
  kAttrKey = 0x20,
  kAttrNotInMainTable = 0x40,  // set by itself when the field has no column
  kAttrJoin = 0x80,            // its join runs after a validation, and with the group's joins
  kAttrJoinRequired = 0x100,   // a join that fails makes the value invalid
  kAttrDefaultBySql = 0x200,
  kAttrRequired = 0x400,
  kAttrStampOnUpdate = 0x800,
  kAttrStampOnInsert = 0x1000,
  kAttrSqlBeforeInsert = 0x2000,
  kAttrChoicesOnce = 0x4000,  // the choice list is read by SQL
  kAttrChoicesEachTime = 0x8000,
  kAttrJoinAfterValidation = 0x10000,
  kAttrOutOfLine = 0x20000,  // most operations on a whole group pass it over
  kAttrUserFlag = 0x40000,
  kAttrAutoIncrement = 0x80000,
  kAttrJoinWithGroup = 0x100000,
  kAttrNeverSearchable = 0x200000,
  kAttrAlwaysSearchable = 0x400000,
  kAttrCopyUnknownChoice = 0x1000000,
  kAttrRefuseUnknownChoice = 0x2000000,
  kAttrRefreshChoices1 = 0x4000000,
  kAttrRefreshChoices2 = 0x8000000,
};

// User flag n (1 to 9) is bit 0x10 << (n - 1) of the same word: flags 3 to 6 are state bits.
enum _FldValStateE : uint32_t {
  kValSet = 0x1,
  kValValid = 0x2,
  kValDbValid = 0x4,  // the db form is that of the screen form
  kValChanged = 0x8,
  kValTypedOrLoaded = 0x40,  // neither a default answer nor cleared
  kValPromptPositioned = 0x80,
  kValValuePositioned = 0x100,
  kValChangedToo = 0x200,  // comes and goes with kValChanged
};

enum _FldDispFlagE : uint32_t {
  kDispJustification = 0x3,  // 1 left, 2 right, 3 centred
  kDispNameCase = 0x4,
  kDispRefuseBlank = 0x8,
  kDispBlankAsUnderscore = 0x10,
  kDispFixedFont = 0x20,  // of choice controls
};

// What the user has set for a field.
enum _FldUserSettingE : uint32_t {
  kUserHidden = 0x1,
  kUserAutoSkip = 0x2,
  kUserCaretAtEnd = 0x4,
  kUserRequired = 0x400,
};

// ---- Events, raised through PrgTriggerEventUl. Those of a field get a _FldEventInfoS as their object, those
// of a group its name.

struct _FldEventInfoS {
  _FldInstS* instance;  // or null
  _FldS* field;
};

enum _FldEventE : uint32_t {
  kEventFldDefaultAnswer = 1125,
  kEventFldValid = 1128,
  kEventFldCharacterCheck = 1142,
  kEventFldAfterJoin = 1143,
  kEventFldBeforeJoin = 1144,
  kEventFldValueToDb = 1145,
  kEventFldDbToValue = 1146,
  kEventGrpAfterDbToValue = 1147,
  kEventGrpAfterValueToDb = 1148,
  kEventGrpBeforeDbToValue = 1149,
  kEventGrpBeforeValueToDb = 1150,
  kEventFldAnswerChanged = 1151,  // argument: a _FldReasonE
  kEventFldBeforeValid = 1178,
  kEventFldClick = 1216,
  kEventFldError = 1230,           // argument: a _FldErrorInfoS
  kEventFldDisplayChanged = 1233,  // argument: a _FldDisplayCodeE
  kEventFldBeforeChoice = 1236,
  kEventFldAfterChoice = 1237,
  kEventFldPropertyChanged = 1245,  // argument: a _FldPropertyCodeE
};

enum _FldReasonE : uint32_t {
  kReasonFromDb = 0,
  kReasonCleared = 1,
  kReasonDefault = 2,
  kReasonCaller = 3,  // or copied from another field
  kReasonStamped = 4,
  kReasonFromBuffer = 5,
  kReasonTyped = 8,
  kReasonChosen = 9,  // or reformatted by a validation
  kReasonMemoEdited = 10,
  kReasonNone = 0xFFFFFFFF,  // for a change that leaves the state alone and raises no event
};

enum _FldDisplayCodeE : uint32_t {
  kDisplayPrompt = 0,
  kDisplayValue = 1,
  kDisplayChoices = 2,
  kDisplayAttributes = 3,
};

enum _FldPropertyCodeE : uint32_t {
  kPropertyPrompt = 0,
  kPropertyChoices = 1,
  kPropertyAttributes = 2,
  kPropertyTitle1 = 3,
  kPropertyTitle2 = 4,
  kPropertyDisplayMask = 6,
};

struct _FldErrorInfoS {
  ResultCode code;
  const char16_t* text;
};
