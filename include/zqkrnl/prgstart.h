// Starting and ending a program, and going on to the next.
//
//   MisInitTaskH > PrgSetGlobWndV, PrgSetClientWndV, status bar, exit code, script engine, event handler
//     > PrgExStartPrgF > SetMenu(MenuGetBarMenuH()) > PrgMsgLoopB
//     > on WM_CLOSE: PrgCloseB > destroy the window > PrgCleanUpTaskV > MisCleanUpTaskV
//
// desktop.h tells what the host's window procedure passes on in between. A data instance runs one program.
// The trace channel "General\StartUp" gets a line for each step of the start.
#pragma once

#include "zqkrnl/prg.h"

// Opens the connections that the catalog has under these names, logs the user in, checks the rights, loads
// the program and shows its forms, as far as the options (_PrgStartOptE) say. A connection that is current
// already is taken as it is; without a name for the data they lie in the repository. Language 0 is the
// current one. System, program and command line must live as long as the data instance.
//
// Returns kBadParameter without a main window, unless in batch mode; kLoginError when the login is cancelled,
// kUserCanceled when it is refused; kPrgStartRefused; kAlreadyShown; kBadMode for a second program in a data
// instance, which without MisSetMultiThreadV all threads share. A failure closes what this call has opened.
ZQ_API ResultCode PrgExStartPrgF(uint32_t program_id, const char16_t* system, const char16_t* program,
                                 const char16_t* command_line, const char16_t* repository_name,
                                 uint32_t options, uint64_t login_parameter, bool raise_init,
                                 uint32_t language, const char16_t* data_name);
inline constexpr ResultCode kPrgStartRefused = 0xFFFFFFFF;  // by the answer to kEventProgramInit
// Starts a program with kPrgStandardOptions, so that a failure after the login ends the process; and without
// kEventProgramInit.
ZQ_API ResultCode PrgStartPrgF(uint32_t program_id, const char16_t* system, const char16_t* program,
                               const char16_t* command_line, const char16_t* repository_name);
// Connects and logs in, no more. A start that follows asks for no second login. The repository is the data
// connection, too, until that start names the data: it may choose them by the company (env.h) of the login.
ZQ_API ResultCode PrgConnectToDbF(const char16_t* repository_name, uint64_t login_parameter,
                                  uint32_t language);
// Raises kEventProgramInit for a program that was started without it. The answer kProgrammerRefused closes
// the connections.
ZQ_API ResultCode PrgSendProgInitEventF();
// Returns 0 for a version of the host's interface that this kernel serves, else -1.
ZQ_API int32_t PrgChkVersionF(const char16_t* version);

// Asks about unsaved work, the program and the debugger. Returns false when the program goes on, true when
// all that was saved is committed, and the process may end.
ZQ_API bool PrgCloseB(WindowHandle window, uint64_t argument);
// Commits what is pending and closes the connections.
ZQ_API void PrgCleanUpTaskV();

// ---- Chaining: the supervisor (supervisor.h) starts the next program

// Returns whether the user may run that program or, without its names, programs of the access category: 0 no,
// 1 yes, -1 there is nothing to ask.
ZQ_API int32_t PrgChkExecRightF(uint32_t access_category, const char16_t* system, const char16_t* program);
inline constexpr uint32_t kChainBeside = 1;          // this program stays
inline constexpr uint32_t kChainWithoutClose = 128;  // the host closes this program itself
// Goes on to another program, which `target` names as "SYSTEM,PROGRAM". Returns kFileNotFound without one,
// kBadParameter for a bad one, kProtectionViolation without the right.
ZQ_API ResultCode PrgChainPrgF(const char16_t* target, uint32_t access_category, uint32_t flags);
// Goes on to the program that the process's command line names after "/PRG:" or "/DLL:", else to this one.
ZQ_API ResultCode PrgRestartPrgF();
