// Micro-repository files: local copies of what a module, a program or the security tables would load from the
// repository. They live in a list of folders, separated by ";" and numbered from 0, and are copied from one
// folder to the others.
//
//   signature (12 characters with the terminator) | date packet | compressed body | signature, no terminator
//
// A writer opens the file with kFileCreate | kFileCompressed (file.h), writes header, body and trailer, and
// closes it. A reader opens it with kFileCompressed, has it checked, and reads the body.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _DbConnectS;

inline constexpr char16_t kMVltSignature[] = u"HMQV8.01.0I";  // modules and programs
inline constexpr char16_t kMVltSecuritySignature[] = u"HMQV8.00.00";
inline constexpr char16_t kMVltPersistenceSignature[] = u"CFGV1.00.00";

// ---- Folders and names

ZQ_API uint32_t FileGetNbOfPathInMPathU(const char16_t* paths);
// Writes one folder of the list, with a "\" at its end, into room for most + 1 characters. Returns kNotFound
// when there is none of that number, kBufferTooShort when it does not fit; nothing is written then.
ZQ_API ResultCode FileExtractPathFromMPathF(const char16_t* paths, uint32_t number, uint32_t most,
                                            char16_t* folder);
// Makes a relative path absolute in place. `path` has room for kMostPathLength characters with the
// terminator. A longer result is an internal error and leaves it empty.
ZQ_API void FileCompleteMVltPathV(const char16_t* home_folder, char16_t* path);

// The kind of a file, which chooses its extension. Any other kind has none.
enum : uint32_t {
  kMVltModule = 1,
  kMVltProgram = 2,
  kMVltSecurity = 3,
  kMVltKindR = 4,
  kMVltPersistence = 10
};

// Builds the path of a file, such as "folder\ZQWIN64\SYSTEM\NAME.S02u", in room for kPathSize characters, and
// makes the folders that it names. With `name_only` the first folder is left out and none is made.
// Connection, system and name may be null. A system or name that would lead out of the folder, and a path
// that is too long, are internal errors and give an empty text.
ZQ_API void FileExBuildMicroVltFileNameV(_DbConnectS* connection, const char16_t* system,
                                         const char16_t* name, uint32_t sub_kind, uint32_t kind,
                                         uint32_t folder_number, bool name_only, char16_t* path);
ZQ_API void FileBuildMicroVltFileNameV(const char16_t* system, const char16_t* name, uint32_t sub_kind,
                                       uint32_t kind, uint32_t folder_number, bool name_only, char16_t* path);

// ---- The frame

// These write the frame. They return kBadHandle for a bad handle, kDestinationFull when this or any earlier
// write has failed. The trailer gives the file its date.
ZQ_API ResultCode FileWriteMVltHeaderF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature);
ZQ_API ResultCode FileWriteMVltTrailerF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature);
// Returns 0 for a whole file of that signature and date (null: any), and moves to the start of its body; else
// kFileNotFound.
ZQ_API ResultCode FileCheckMVltFileF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature);

// ---- Copies

// What a copy returns besides 0, kOutOfMemory (no memory) and kNotFound (no source).
enum : int32_t {
  kCopySourceRefused = -1,
  kCopyReadFailed = -2,
  kCopyNoFolder = -3,
  kCopyNoRights = -4,
  kCopyDestinationInUse = -5,
  kCopyWriteFailed = -6,
  kCopyDriveFull = -7,
  kCopyDateNotSet = -8,
};
ZQ_API int32_t FileCopyFileF(const char16_t* source, const char16_t* destination, bool keep_date);

enum : uint32_t { kPropagateDown = 0, kPropagateUp = 1 };
// Copies a file, named as with `name_only`, from one folder to those after or before it, which must have its
// sub-folders. Failures are shown and the work goes on, but for a few that end it quietly, such as
// kCopyDestinationInUse. Returns the code of such a one, else 0 or kAlreadyShown for the last copy. Returns
// kBufferTooShort when the source's path is longer than 255 characters.
ZQ_API int32_t FilePropagateMVltThroughMPathF(const char16_t* name, const char16_t* paths,
                                              uint32_t folder_number, uint32_t direction);

// ---- Lines on the trace channel "General\MicroVlt"

// Writes a line about a system error. Returns 0, without a line, when the file is missing or in use;
// kAlreadyShown for an error that has a text, else the error.
ZQ_API ResultCode FileTraceMVltErrorF(uint32_t system_error, const char16_t* path);
// Shows and traces a failed copy and returns kAlreadyShown; a code without a text is only returned.
ZQ_API int32_t FileTracePropagationErrorV(int32_t copy_result, const char16_t* source,
                                          const char16_t* destination);
ZQ_API void FileTraceFileErrorV(const char16_t* message);
