// The connections of a program, and the login that follows their opening.
#pragma once

#include "program/runtime/instance.h"
#include "zqkrnl/db.h"

// Closes what it has opened, unless it is told to keep that.
class ProgramConnections {
 public:
  ProgramConnections() = default;
  ~ProgramConnections() { Close(); }
  ProgramConnections(const ProgramConnections&) = delete;

  // A current connection stays, but for the repository's that stands in for data that nobody has named.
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

// The current ones, whoever has opened them. What is pending is taken back.
void CloseCurrentConnections();

// Above 1 the supervisor has logged the user in, and has checked the rights to run. 1 without a supervisor,
// and where the user has logged in here, of which the supervisor may know by now.
uint64_t AskSupervisorAboutLogin();
void SendTextToSupervisor(uint32_t request, const char16_t* text);
