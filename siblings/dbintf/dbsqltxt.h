// SQL texts as callers write them and as the engine gets them.
//
//   SELECT NAME INTO CUST.NAME FROM CUSTOMERS WHERE ID=:CUST.ID       given
//   SELECT NAME FROM CUSTOMERS WHERE ID=?1                            sent; input 1 is CUST.ID
//
// Nothing is changed inside quotes and comments. Any text is accepted: what is no SQL, the engine refuses.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

// A text made from pieces of another one, which knows where each place comes from.
class RewrittenSql {
 public:
  const std::u16string& Text() const { return text_; }
  // Place in the former text of a place in this one; both count from 0.
  size_t FormerPlace(size_t place) const;

  void Keep(std::u16string_view former, size_t from, size_t end);  // copies former[from, end)
  void Replace(size_t from, std::u16string_view text);             // puts `text` where `from` was

 private:
  struct Piece {
    size_t start, former_start;
    bool kept;
  };
  std::u16string text_;
  std::vector<Piece> pieces_;
};

struct SqlStatement {
  RewrittenSql sql;                    // inputs are ?1, ?2 ..., INTO is cut out
  std::vector<std::u16string> inputs;  // their names as first written, without ":"
  bool has_into = false;
  std::vector<std::u16string> into;  // destinations as written, without ":"

  // Number of an input from 1, 0 when the text has none of that name. Accepts what DbBindF does.
  uint32_t FindInput(std::u16string_view name) const;
};
SqlStatement ParseSql(std::u16string_view text);

// The name at the start of a text, without ":": letters, digits and "_", ".", "$", "!".
std::u16string_view InputName(std::u16string_view text);

// What SQLite doesn't take: FOR UPDATE goes, DEFAULT in a list of values becomes NULL. With `plain_dates`
// quoted dates such as '2024/1/31' get the form in which dates are stored.
RewrittenSql RewriteForSqlite(std::u16string_view text, bool plain_dates);

// Blanks and comments only: what may stand behind a statement.
bool HoldsNoSql(std::u16string_view text);

struct SelectColumn {
  std::u16string_view expression;  // without its alias
  std::u16string_view alias;       // quotes off, empty without one
};
// The select list of a text, empty when it is no SELECT.
std::vector<SelectColumn> SelectList(std::u16string_view text);

}  // namespace siblings
