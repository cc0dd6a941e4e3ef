// An SQL text as a caller wrote it and as the engine gets it.
//
//   SELECT NAME INTO CUST.NAME FROM CUSTOMERS WHERE ID=:CUST.ID       given
//   SELECT NAME FROM CUSTOMERS WHERE ID=?1                            sent; input 1 is CUST.ID
//
// Nothing is changed inside quotes and comments. Any text is accepted: what is no SQL, the engine refuses.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

class SqlText {
 public:
  explicit SqlText(std::u16string_view given);

  const std::u16string& Given() const { return given_; }
  std::u16string Sent() const;
  // Place in the given text of a place in the sent one; both count from 0.
  size_t GivenPlace(size_t sent_place) const;

  // Names of the inputs ?1, ?2 ... as first written, without ":".
  const std::vector<std::u16string>& Inputs() const { return inputs_; }
  // Number of an input from 1, by a name with or without ":"; 0 when the text has none of that name.
  uint32_t FindInput(std::u16string_view name) const;
  // The names behind INTO, without ":".
  const std::optional<std::vector<std::u16string>>& Into() const { return into_; }

  struct Column {
    std::u16string_view expression;  // without its alias
    std::u16string_view alias;       // quotes off, empty without one
  };
  // The select list, empty when the text is no SELECT. The views live as long as this object.
  std::vector<Column> Columns() const;

  // What drivers change for engines that don't take it.
  void DropForUpdate();     // FOR UPDATE at the end of a SELECT
  void NullForDefault();    // DEFAULT in a list of values
  void StoreQuotedDates();  // '2024/01/31 10:30' gets the form in which dates are stored

 private:
  enum class Kind : uint8_t { kQuotedText, kQuotedName, kWord, kNumber, kInput, kSign };
  struct Token {
    Kind kind;
    uint32_t depth;  // open brackets around it
    size_t start, end;
  };
  struct Edit {
    size_t start, end;  // of the given text
    std::u16string text;
  };

  std::u16string_view View(const Token& token) const;
  bool Is(size_t token, std::u16string_view word) const;
  void Split();
  void NumberInputs();
  void CutInto();
  size_t FindSelect() const;
  size_t FindClause(size_t from) const;
  void Replace(size_t start, size_t end, std::u16string text);

  std::u16string given_;
  std::vector<Token> tokens_;  // without comments
  std::vector<Edit> edits_;    // in order, apart from each other
  std::vector<std::u16string> inputs_;
  std::optional<std::vector<std::u16string>> into_;
};

// The name at the start of a text, without its ":": letters, digits and "_", ".", "$", "!".
std::u16string_view InputName(std::u16string_view text);

// Blanks and comments only: what may stand behind a statement.
bool HoldsNoSql(std::u16string_view text);

}  // namespace siblings
