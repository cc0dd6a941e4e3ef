// One change of dates in the repository: all its statements run on one connection and write the same moment.
#pragma once

#include "modules/loading/module.h"

struct DateChange {
  // A null connection stands for the repository's, and a null date for the present moment.
  DateChange(_DbConnectS* given_connection, const _DatePacketS* given_date);
  // Runs a statement that takes the date as its input :1. Returns kNotFound when no row has it now, and
  // kSqlParseError without a cursor; other failures are shown.
  ResultCode Update(const char16_t* text, std::initializer_list<RepositoryQuery::Input> inputs) const;

  _DbConnectS* connection;
  _DatePacketS date;
};

// Makes kNotFound a success, for dates of what need not be there.
inline ResultCode IfAny(ResultCode result) { return result == kNotFound ? kSuccess : result; }

// The name of a system, module or program as an input; null stays null.
class OptionalKey {
 public:
  explicit OptionalKey(const char16_t* name) : is_given_(name) { key_.Set(name); }
  const char16_t* Text() const { return is_given_ ? key_.text : nullptr; }

 private:
  KeyText<kMostModuleName> key_;
  bool is_given_;
};
