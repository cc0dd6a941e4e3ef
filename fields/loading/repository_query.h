// A query that loads definitions from the repository, with the reports that all of them make.
#pragma once

#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "siblings/database.h"

inline constexpr uint32_t kMostModuleName = 16;  // and of a system

// A name as the repository's keys hold it.
template <uint32_t N>
struct KeyText {
  void Set(const char16_t* name) {
    CopyCut(text, NameOf(name, N));
    platform::_wcsupr(text, N + 1);
  }
  char16_t text[N + 1] = {};
};

// The output of a whole number; null reads as 0.
template <uint32_t N>
struct DbNumber : siblings::DbText<N> {
  uint32_t Value() const { return static_cast<uint32_t>(platform::_wtoi64(this->text)); }
  uint32_t ValueOr(uint32_t for_null) const { return this->length ? Value() : for_null; }
};

class RepositoryQuery : public siblings::DbCursor {
 public:
  explicit RepositoryQuery(uint32_t place_of_closing) : place_of_closing_(place_of_closing) {}
  ~RepositoryQuery() { Expect(Close(), place_of_closing_); }

  ResultCode Open(const char16_t* text, int32_t option = 0) {
    return DbCursor::Open(DbVltConnH(), text, kReportAlways, option);
  }
  // All columns, in the order of the select list.
  template <class... Outputs>
  ResultCode DefineAll(Outputs&... outputs) {
    ResultCode result = kSuccess;
    uint32_t column = 0;
    ((result = result ? result : Define(++column, outputs, TypeOfOutput(outputs))), ...);
    return result;
  }
  // A failure is shown.
  ResultCode Execute(uint32_t place) {
    const ResultCode result = DbExecF(*this);
    if (result != kSuccess) DbReportV(*this, result, static_cast<int32_t>(place));
    return result;
  }

 private:
  template <uint32_t N>
  static uint32_t TypeOfOutput(const siblings::DbText<N>&) {
    return kFldAlphanumeric;
  }
  template <uint32_t N>
  static uint32_t TypeOfOutput(const DbNumber<N>&) {
    return kFldNumber;
  }

  uint32_t place_of_closing_;
};
