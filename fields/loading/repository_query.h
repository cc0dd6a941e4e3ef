// A query that loads definitions from the repository, with the reports that all of them make. One that fails
// leaves the load incomplete (whole_load.h).
#pragma once

#include <charconv>

#include "fields/definitions/field.h"
#include "fields/loading/whole_load.h"
#include "foundation/errors/internal_error.h"
#include "siblings/database.h"

inline constexpr uint32_t kMostModuleName = 16;  // also for the name of a system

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

// A whole number as an input of type kFldNumber.
struct NumberText {
  explicit NumberText(uint32_t number) {
    char digits[11] = {};
    std::copy(digits, std::to_chars(digits, digits + 10, number).ptr, text);
  }
  char16_t text[11] = {};
};

// How the user hears of a step that has failed.
enum class OnFailure {
  kShow,           // the database's own message
  kInternalError,  // "Code=..."
  kSayNothing,
};

class RepositoryQuery : public siblings::DbCursor {
 public:
  explicit RepositoryQuery(uint32_t place_of_closing) : place_of_closing_(place_of_closing) {}
  ~RepositoryQuery() { Expect(Close(), place_of_closing_); }

  ResultCode Open(const char16_t* text, int32_t option = 0) {
    return OpenOn(nullptr, text, kReportAlways, option);
  }
  // Opens the query. A null connection stands for the repository's. With kReportNever a text that cannot run
  // is refused in silence.
  ResultCode OpenOn(_DbConnectS* connection, const char16_t* text, int32_t report = kReportAlways,
                    int32_t option = 0) {
    return Noted(DbCursor::Open(connection ? connection : DbVltConnH(), text, report, option));
  }

  // An input's buffer must live as long as the cursor runs. One without a buffer is left out.
  struct Input {
    const char16_t* name;
    const void* buffer;
    uint32_t type = kFldAlphanumeric;
  };
  ResultCode BindAll(std::initializer_list<Input> inputs) {
    for (const Input& input : inputs) {
      if (!input.buffer) continue;
      if (ResultCode result = DbBindF(*this, input.name, input.type, input.buffer, 0)) return result;
    }
    return kSuccess;
  }
  // Defines the outputs of all columns, in the order of the select list.
  template <class... Outputs>
  ResultCode DefineAll(Outputs&... outputs) {
    ResultCode result = kSuccess;
    uint32_t column = 0;
    ((result = result ? result : Define(++column, outputs, TypeOfOutput(outputs))), ...);
    return result;
  }
  // Runs the query, and shows a failure.
  ResultCode Execute(uint32_t place) {
    const ResultCode result = Noted(DbExecF(*this));
    if (result != kSuccess) DbReportV(*this, result, static_cast<int32_t>(place));
    return result;
  }

  // Hands the result of a step back, and tells of it when it is a failure.
  ResultCode Check(ResultCode result, OnFailure how, uint32_t place) {
    if (Noted(result) == kSuccess) return result;
    if (how == OnFailure::kShow) DbReportV(*this, result, static_cast<int32_t>(place));
    if (how == OnFailure::kInternalError) ReportAndBreak(result, place, u"Code=%i");
    return result;
  }
  // Fetches to the end, or until `take_row` returns a code. `how` is for the failures of fetching only.
  template <class TakeRow>
  ResultCode ForEachRow(OnFailure how, uint32_t place, TakeRow take_row) {
    ResultCode fetched;
    while ((fetched = DbFetchF(*this)) == kSuccess) {
      if (ResultCode result = take_row()) return result;
    }
    return fetched == kNotFound ? kSuccess : Check(fetched, how, place);
  }

 private:
  static ResultCode Noted(ResultCode result) {
    if (result != kSuccess) WholeLoad::Fail();
    return result;
  }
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
