// Types, result codes and small records that every family of exported functions shares.
//
// Texts are UTF-16. A *size* counts 16-bit units with the terminator, a *length* without it.
//
// Memory that grows with the data (rows, lines, texts, files) returns kOutOfMemory when it cannot be had.
// Small allocations then have a reserve. When that is gone, too, std::bad_alloc may leave a function, but no
// callback of a C library, and neither PrgProcessActionL nor PrgMsgLoopB.
#pragma once

#include <cstddef>
#include <cstdint>

// A plain exported function: found in the library by its name.
#define ZQ_API extern "C" __attribute__((visibility("default")))
// An exported class: its members and its type information.
#define ZQ_CLASS __attribute__((visibility("default")))

// Given as the length of a text: the text ends at its terminator.
inline constexpr uint32_t kToTerminator = 0xFFFFFFFF;

// The longest path, and the size of a buffer for it.
inline constexpr size_t kMostPathLength = 260;
inline constexpr size_t kPathSize = kMostPathLength + 1;

using WindowHandle = void*;
using ModuleHandle = void*;

// What the functions whose names end in F return. The numbers are those that hosts, scripts and files know;
// the text of a code is string 11000 + code.
using ResultCode = uint32_t;

enum : ResultCode {
  kSuccess = 0,
  kOutOfMemory = 1,
  kFileNotFound = 2,
  kNameNotFound = 3,
  kMessageNotFound = 5,
  kNoFreeHandle = 7,
  kBadMode = 8,
  kBadPosition = 9,
  kBadRecord = 10,
  kFieldNotSelected = 11,
  kBadParameter = 12,
  kInvalidDate = 13,
  kInvalidValue = 14,
  kBadRectangle = 16,
  kProgrammerRefused = 17,
  kStackError = 18,
  kPortBusy = 19,
  kLoginError = 22,
  kSqlParseError = 23,
  kBuffersNotDefined = 24,
  kSqlBindError = 25,
  kSqlExecuteError = 26,
  kSqlFetchError = 27,
  kSqlCloseError = 29,
  kNotFound = 30,
  kAlreadyExists = 31,
  kSqlCommandNotFound = 32,
  kInvalidCharacter = 33,
  kInvalidRange = 34,
  kInvalidFieldDate = 35,
  kInvalidFieldTime = 36,
  kValueTruncated = 38,
  kInvalidChoice = 39,
  kValueTooShort = 40,
  kValueRequired = 41,
  kDeviceNotReady = 42,
  kFieldInvisible = 43,
  kBadHandle = 44,
  kUserRefused = 45,
  kAlreadyOpened = 46,
  kProtectionViolation = 47,
  kTemporaryFileError = 48,
  kNotOpened = 49,
  kInUse = 50,
  kPrimaryKeyChanged = 51,
  kNotDirectlyEditable = 52,
  kBufferTooShort = 53,
  kInvalidCheckDigit = 54,
  kDestinationFull = 55,
  kReferentialIntegrity = 56,
  kInstanceNotSelected = 57,
  kMissingArgument = 58,
  kTooManyArguments = 59,
  kCheckDigitMissingAt = 60,
  kCheckDigitNumeric = 61,
  kCheckDigitCharacter = 62,
  kCheckDigitRange = 63,
  kCheckDigitOverflow = 64,
  kCheckDigitUnderflow = 65,
  kStopFetching = 66,
  kNotSupported = 67,
  kQuoteNotFound = 68,
  kBracketNotFound = 69,
  kBadCharacter = 70,
  kOperationCanceled = 71,
  kAlreadyFreed = 72,
  kBadVersion = 73,
  kUnexpectedEndOfFile = 74,
  kDivisionByZero = 75,
  kEndOfFile = 76,
  kInputOutputError = 77,
  kOutOfBound = 78,
  kOverflow = 79,
  kInvalidPassword = 80,
  kItemIdentical = 81,
  kMemoryNotLocked = 82,
  kInvalidDataFormat = 83,
  kClipboardNotOpened = 84,
  kTruncated = 85,
  kBadFileType = 86,
  kRecordSkipped = 87,
  kModuleAlreadyIncluded = 88,
  kUserCanceled = 89,
  kFixup = 90,
  kSystemNotFound = 95,
  kSectionNotFound = 96,
  kNotEmpty = 103,
  kFlushError = 104,
  kTimeOut = 105,
  kObjectOutOfScope = 108,
  kUndecodableValue = 109,
  kDisconnected = 118,
  kTwoPhaseCommitError = 119,
  kTransactionInUse = 120,
  kRollbackError = 121,
  kMustRollBack = 122,
  kAlreadyShown = 254,  // the user has seen the error: report it to nobody else
  kUnknownError = 255,
  kFieldTooBig = 256,
};

// Date and time as six numbers. The blank packet holds a pair of blanks in every one.
struct _DatePacketS {
  uint16_t year, month, day, hour, minute, second;
};
inline constexpr _DatePacketS kBlankDatePacket = {0x2020, 0x2020, 0x2020, 0x2020, 0x2020, 0x2020};

// What message boxes return, and their styles.
enum : uint32_t {
  kAnswerOk = 1,
  kAnswerCancel = 2,
  kAnswerAbort = 3,
  kAnswerRetry = 4,
  kAnswerIgnore = 5,
  kAnswerYes = 6,
  kAnswerNo = 7,

  kButtonsOk = 0,
  kButtonsOkCancel = 1,
  kButtonsAbortRetryIgnore = 2,
  kButtonsYesNoCancel = 3,
  kButtonsYesNo = 4,
  kButtonsRetryCancel = 5,
  kIconStop = 16,
  kIconQuestion = 32,
  kIconExclamation = 48,
  kIconInformation = 64,
  kSecondButtonDefault = 0x100,
  kThirdButtonDefault = 0x200,
};
