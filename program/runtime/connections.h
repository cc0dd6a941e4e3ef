// The connections of a program, and the login that follows their opening.
#pragma once

#include "program/runtime/instance.h"
#include "zqkrnl/db.h"

// Opens a program's connections, and closes them at its end unless it is told to keep them.
class ProgramConnections {
 public:
  ProgramConnections() = default;
  ~ProgramConnections() { Close(); }
  ProgramConnections(const ProgramConnections&) = delete;

  // Opens the data connection. A current one stays, unless it is the repository's, which stands in for data
  // that nobody has named.
  ResultCode OpenData(const char16_t* data_name);
  ResultCode OpenAndLogIn(const char16_t* repository_name, const char16_t* data_name, uint32_t options,
                          uint32_t language);
  void Keep() { is_used_ = false; }
  void Close();

 private:
  ResultCode Open(const char16_t* repository_name, const char16_t* data_name);

  _DbConnectS *const login_ = Program().repository, *const former_data_ = DbDataConnH();
  bool is_used_ = false;
  _DbConnectS *repository_ = nullptr, *data_ = nullptr;
};

// Closes the current connections, whoever has opened them. Pending work is rolled back.
void CloseCurrentConnections();

// Returns more than 1 when the supervisor has logged the user in and has checked the right to run the
// program. Returns 1 without a supervisor, and when the user has logged in here, even if the supervisor knows
// of that by now.
uint64_t AskSupervisorAboutLogin();
void SendTextToSupervisor(uint32_t request, const char16_t* text);
