// An SQL text as a caller wrote it and as the engine gets it.
//
//   SELECT NAME INTO CUST.NAME FROM CUSTOMERS WHERE ID=:CUST.ID       given
//   SELECT NAME FROM CUSTOMERS WHERE ID=?1                            sent; input 1 is CUST.ID
//
// Nothing is changed inside comments, and of quoted parts only what a driver asks for. Any text is accepted:
// what is no SQL, the engine refuses.
#pragma once

#include <map>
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
  bool IsEmpty() const { return tokens_.empty(); }  // but for blanks and comments
  std::u16string Sent() const;
  // Returns the place in the given text that belongs to a place in the sent one; both count from 0.
  size_t GivenPlace(size_t sent_place) const;

  // Names of the inputs ?1, ?2 ... as first written, without ":". What has no such name, a "?", can't be
  // bound.
  const std::vector<std::u16string>& Inputs() const { return inputs_; }
  std::vector<size_t> PlacesOfNamedInputs() const;  // of each ":" in the given text that begins one
  // Returns the number of an input, from 1, by a name with or without ":"; 0 when the text has none of that
  // name.
  uint32_t FindInput(std::u16string_view name) const;
  // Returns the number of the input at each place that has one, in the order of the text.
  const std::vector<uint32_t>& InputOfEachPlace() const { return places_; }
  // The names after INTO, without ":".
  const std::optional<std::vector<std::u16string>>& Into() const { return into_; }

  // Returns the place in the given text of the first such word outside quotes, comments and brackets, or
  // npos.
  size_t FindOuterWord(std::u16string_view word) const;
  size_t End() const { return tokens_.empty() ? 0 : tokens_.back().end; }  // without last blanks and comments

  struct Column {
    std::u16string_view expression;  // without its alias
    std::u16string alias;            // quotes off, empty without one
    bool all = false;                // "*" or "T.*": the database knows how many there are

    std::u16string Name() const;  // the alias, else the column without its table, else the expression
    bool IsNumber() const;        // arithmetic, or a function that counts or sums up
  };
  // Returns the select list, empty when the text is no SELECT. The views live as long as this object.
  std::vector<Column> Columns() const;

  // What a text does, for drivers whose engine doesn't tell.
  enum class Purpose : uint8_t {
    kRead,
    kChangeRows,
    kBegin,
    kCommit,
    kRollback,
    kSavepoint,
    kRollbackTo,
    kRelease,
    kOther
  };
  Purpose FindPurpose() const;
  // Returns whether this text ends a transaction, or a part of one, and keeps its changes.
  bool IsCommit() const { return FindPurpose() == Purpose::kCommit || FindPurpose() == Purpose::kRelease; }
  std::u16string Savepoint() const;  // the name of the one that the text is about
  // Returns whether the text creates or alters what the database keeps as it is written, for everybody:
  // tables, indexes, views, triggers. A table that is made with its rows (AS SELECT) is none of it.
  bool IsSchema() const;
  bool HasSecondStatement() const;
  bool ReadsOneTable() const;  // a SELECT that gives each row of a table once at most
  bool TakesLimit() const;     // a SELECT without a limit
  // Returns whether a SELECT may do more than read: it takes a next number, locks rows, or calls a function
  // of which nothing is known.
  bool MayWrite() const;
  bool MayAnswerAnew() const;  // even on the same rows: it may write, or asks for the time or the last number
  // Returns whether the text holds something that a server ends elsewhere than this class does: $$...$$,
  // E'...', a comment inside a comment, a "--" comment that ends with a carriage return alone.
  bool HasUnknownQuoting() const;

  // Turns a SELECT without an order into one that finds its rows for each of `count` sets of inputs. Each row
  // begins with the number of its set, from 0. The inputs keep their order, one set after the other.
  std::u16string ForManySets(uint32_t count) const;

  void LimitRows(uint32_t most);  // for a text that takes a limit; before all other changes

  // These change what some engines don't take.
  void DropForUpdate();                  // FOR UPDATE at the end of a SELECT
  void NullForDefault();                 // DEFAULT in a list of values
  void StoreQuotedDates(bool are_long);  // '2024/01/31 10:30' gets the form in which dates are stored
  // The condition of kDbIndicatorKeys, whose OR keeps an engine from using the key's index, becomes
  // (C IS :C AND (:$C=0 OR C IS NOT NULL)).
  void CompareKeysWithIs();
  void DropInputNumbers();     // every input becomes "?"
  void StoreToDateCalls();     // TO_DATE('2024/01/31','YYYY/MM/DD') becomes a text in the stored form
  void ByteaForBlob();         // the type of a column, with its size
  void EscapeNothingInLike();  // ESCAPE '' where there is no ESCAPE
  void CallOwnFunctions();     // UPPER and LOWER of one value become ZQ_UPPER and ZQ_LOWER
  void AskForLocalTime();      // DATE('now') becomes DATE('now','localtime'): the engine tells UTC
  void MarkNames();            // "NAME" becomes `NAME`, which is never taken for a text
  void GlobForLike();          // A LIKE 'x%' becomes A GLOB 'x*', which tells upper from lower case
  // NamesBeforeLike finds the columns that are compared with a pattern. CastToText turns A LIKE 'x%' into
  // A::TEXT LIKE 'x%'.
  std::vector<size_t> NamesBeforeLike() const;
  void CastToText(size_t name);
  // The inputs that are nothing but patterns of LIKE: whoever binds them turns these into patterns of GLOB.
  const std::vector<uint32_t>& Patterns() const { return patterns_; }

 private:
  // A word, a number, a quoted part, an input or a sign; comments and blanks are none.
  enum class Kind : uint8_t { kQuotedText, kQuotedName, kWord, kNumber, kInput, kSign };
  struct Token {
    Kind kind;
    uint32_t depth;  // open brackets around it
    size_t start, end;
  };
  static std::vector<Token> Split(std::u16string_view text);

  std::u16string_view View(size_t token) const;
  bool Is(size_t token, std::u16string_view word) const;
  bool IsAnyOf(size_t token, std::initializer_list<std::u16string_view> words) const;
  size_t FindSelect() const;
  size_t FindEndOfList(size_t token) const;
  bool EndsOperand(size_t token) const;
  size_t SkipBrackets(size_t token) const;
  size_t SkipOperand(size_t token) const;
  size_t CountArguments(size_t bracket) const;
  bool IsLike(size_t token) const;
  void InsertBehind(size_t token, std::u16string_view text);
  std::vector<std::pair<size_t, size_t>> SplitAtCommas(size_t first, size_t end) const;
  Column ColumnOf(size_t first, size_t end) const;

  void CutInto();
  void NumberInputs();
  void Replace(size_t start, size_t end, std::u16string text);

  struct Edit {
    size_t end;
    std::u16string text;
  };
  std::u16string given_;
  std::vector<Token> tokens_;
  std::map<size_t, Edit> edits_;  // by their start in the given text; they don't overlap
  std::vector<std::u16string> inputs_;
  std::vector<uint32_t> places_, patterns_;
  std::optional<std::vector<std::u16string>> into_;
};

// Puts a text on one line: line ends become blanks. A "--" comment would then swallow the rest, so it becomes
// a blank with its line end.
std::u16string SqlOnOneLine(std::u16string_view text);

// Returns the name at the start of a text, without its ":": letters, digits and "_", ".", "$", and a "!" that
// begins no "!=".
std::u16string_view InputName(std::u16string_view text);

// Returns the pattern of GLOB that matches what a pattern of LIKE does. A quoted one stays quoted.
std::string GlobOfLike(std::string_view pattern, std::string_view escape = {});

}  // namespace siblings
