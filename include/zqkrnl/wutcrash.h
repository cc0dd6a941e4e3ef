// Crash dumps, their way to a server, and call stacks as text.
//
// Dumps wait in "TavrixDump\ToProcess" below the temporary folder, which only their user can read, until a
// later start of the same program handles them. Those that are kept go to "TavrixDump\Processed".
#pragma once

#include "zqkrnl/base.h"

// The functions of dumps return this when the system refuses something.
inline constexpr ResultCode kDumpFailed = 0xFFFFFFFF;

// ---- Writing dumps. Nothing is shown.

// Sets the mode of the whole process. With -1 no dump is written; else a fault that nobody handles writes a
// dump of this type, and then goes its usual way. Type 0 holds no memory of the process, the others the
// failing thread's stack.
ZQ_API void WutSetMiniDumpModeV(int32_t mode);
ZQ_API int32_t WutGetMiniDumpModeU();
ZQ_API ResultCode WutCreateMiniDumpF(int32_t type);  // of the present state; the program goes on

struct _ExceptionInfoS {
  uint32_t signal;
  const void* address;
  uint32_t thread;
  const void* context;  // ucontext_t, or null
};
// Writes a dump of the current mode, for a host with a handler of its own. Returns 0.
ZQ_API int32_t WutUnhandledExceptionFilterL(const _ExceptionInfoS* information);

// Creates the first new file whose name is the format with 0, 1 ... and leaves that name in the buffer.
// Returns the system's handle, or -1.
ZQ_API void* WutCreateUniqueFileNameH(const char16_t* format, char16_t* name, uint32_t size, uint32_t tries);

// ---- Handling them. Reports travel unencrypted unless `over_tls` (the setting MiniDumpProcessSSL) is set.

enum : uint32_t {
  kDumpCopy = 1,
  kDumpUpload = 2,  // counts only with a host
  kDumpKeep = 4,    // else a dump that was copied or uploaded is deleted
  kDumpAsk = 8,     // before the upload
};
// Handles the dumps that wait. The options hold for the program's newest one; the older ones are only moved.
// After Cancel or a failed upload it waits for the next start, and so it does with kBadParameter when there
// is neither a key nor the secret. Returns kBadParameter also for a dump folder that cannot be made or is
// somebody else's.
ZQ_API ResultCode WutProcessMiniDumpFilesF(uint32_t options, const char16_t* copy_folder,
                                           const char16_t* host, const char16_t* page, uint32_t port,
                                           bool over_tls, const char16_t* key);
// Uploads a dump, and returns what HTTPUploadFileF does. Without a key one is made with the secret
// CrashReportWord; without that it returns kBadParameter.
ZQ_API ResultCode WutUploadMiniDumpF(const char16_t* path, const char16_t* process_name, const char16_t* host,
                                     const char16_t* page, uint16_t port, bool over_tls, const char16_t* key);
// Posts a form: the part "file", then the fields. Returns 0 for the status 200; kFileNotFound when the file
// cannot be opened, kNotFound when the server cannot be reached, kDestinationFull for anything else. Nothing
// is shown, and no redirect is followed.
ZQ_API ResultCode HTTPUploadFileF(const char16_t* path, const char16_t* user_agent, const char16_t* host,
                                  const char16_t* page, uint16_t port, bool over_tls,
                                  const char16_t* const* names, const char16_t* const* values,
                                  uint32_t count);

// ---- Call stacks

// Returns the frames below number `end`, without the first `skip`; frame 0 is this function. Each has a line:
//   exp:!Run +0x0000001f() Line #12 of run.cpp
// Lines are known for code that was compiled with debug information. The caller frees the text; null without
// memory.
ZQ_API char16_t* WutDumpStackTraceV(uint32_t skip, uint32_t end);

struct _SymbolInfoS {
  const char16_t* name;
  uint32_t type;  // as the source of the symbols numbers it
  bool is_parameter;
};
struct _ParameterTextS {
  char16_t* text;  // terminated
  uint32_t size;
};
// Adds a parameter, as far as it fits, to those of a frame: "int count, wchar_t* name". Returns true to go
// on.
ZQ_API bool WutEnumSymbolsCallbackB(const _SymbolInfoS* symbol, uint32_t symbol_size,
                                    _ParameterTextS* parameters);
