// An application made up from a seed, as somebody makes one who follows docs/application.md: tables with
// rows, and the repository's rows that describe them. Each choice is drawn by a label of its own, so that one
// can be left out without changing the others.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "tests/program/office_tables.h"
#include "zqkrnl/fldtypes.h"

namespace made_up {

using office::Texts;
using std::string;

using Dice = std::function<uint32_t(uint32_t limit)>;  // a number below the limit

// A column of a table, and its field. Values stand in plain form: 12.50, 20240507, 083000, 20240507083000,
// what the table has for a choice, the digits of bytes, a text.
struct Column {
  string name = {};    // the name of the field
  string column = {};  // the name in the table, if that is another one
  uint32_t type = kFldAlphanumeric, size = 10, decimals = 0, attributes = 0;
  string choices = {}, output_mask = {}, input_mask = {}, minimum = {}, maximum = {}, default_value = {};
  string sql = {}, list_sql = {};  // the SQL of its join or default, and that of its choices
  int joined_by = -1;              // the field whose join fills it, from this column
  string joined_column = {};
  int computed_from = -1;        // twice the number in that column
  string given = {};             // the value that the database gives to each new row; nobody else writes it
  uint32_t db_limit = 0;         // a limit that only the database knows
  bool is_stepped = false;       // has a default answer of the user's own
  bool has_control = false;      // without one it is shown as plain text
  bool is_number_below = false;  // no other row below its master has the same number
  bool is_today = false;         // its default is today's date
  bool is_noted = false;         // a handler of rows writes it, in other lines and in the master

  bool Is(uint32_t bits) const { return attributes & bits; }
  bool IsStored() const { return !Is(kAttrNotInMainTable) || !given.empty(); }
  bool IsStamp() const { return Is(kAttrStampOnInsert | kAttrStampOnUpdate); }
  // Returns whether users type into the field on the form. A memo without a control takes text in its own
  // window only.
  bool IsTyped() const {
    return IsStored() && !Is(kAttrHidden | kAttrNotSelectable | kAttrAutoIncrement) &&
           (type != kFldMemo || has_control);
  }
  string SqlName() const;
  bool IsNumber() const { return type <= kFldCurrency; }
  bool IsDay() const { return type == kFldDate || type == kFldTime || type == kFldDateTime; }
  bool Joins() const { return Is(kAttrJoin | kAttrJoinAfterValidation); }

  struct Choice {
    string value, code;
  };
  std::vector<Choice> Choices() const;
  bool TakesSeveral() const { return type == kFldMultipleChoice || type == kFldNumericMultipleChoice; }
  string CodeOf(const string& plain) const;  // the value itself where it is no choice

  string AnyValue(const Dice& dice) const;
  // Returns the plain form of what a form shows, in program form, or of what a table holds.
  string Plain(string text) const;
  string Typed(const string& plain, bool has_comma) const;
  string ProgramForm(const string& plain) const;
  string Literal(const string& plain) const;
};

struct Group {
  string name, table;
  std::vector<Column> columns = {};  // the keys come first, and the master's before its own
  size_t keys = 0, master_keys = 0;
  const Group* master = nullptr;
  // The index of the first of the master's keys that the group holds, too. Where tables have keys of their
  // own, those of the master's master stand before it.
  size_t first_master_key = 0;
  bool is_record = false;  // there is at most one for each row of its master

  bool IsThere() const { return !columns.empty(); }
  string SqlName() const;
  bool HoldsKeyOf(const Texts& master_row, const Texts& row) const;
};

class Application {
 public:
  // `without` names features, such as L2.default for one field and L.default for all.
  Application(uint32_t seed, std::set<string> without);

  string Data() const;
  string Definitions() const;
  // Returns all groups, masters first.
  std::array<const Group*, 5> Groups() const { return {&record, &lines, &details, &paper, &tag}; }
  // Returns whether lines have keys that a copy of the record would share with it.
  bool HasFixedKeys() const {
    return has_own_keys && !lines.columns[lines.master_keys].Is(kAttrAutoIncrement);
  }

  Texts features;  // features that it has and could do without
  Group record, lines, details;
  Group paper, tag;  // records of which the record and a line may have one each
  bool has_card, has_comma, has_undo, has_odd_searches, has_scripts, has_colleague, has_own_keys,
      may_lack_key, may_pass_numbers_on, may_lose_things, has_other_program;
  // Events of the lines. The handler of `noting_event`, which is one of them or 0, writes into the columns
  // that are `is_noted`.
  static constexpr std::array<uint32_t, 5> kRowEvents = {1136, 1132, 1160, 1161, 1158};
  uint32_t noting_event = 0;
  // What a script writes into the column SW of each new line.
  static constexpr const char* kWritten = "by a script";
  // The numbers of rows in THINGS and SORTS, to which others refer.
  static constexpr uint32_t kThings = 8, kSorts = 3;
  // The number of people at first, and the most when colleagues have added theirs.
  static constexpr uint32_t kPeople = 4, kMostPeople = 9;
  static constexpr const char* kToday = "20260202";
  static string NewPerson(uint32_t number);  // returns a statement
  static string Joined(std::string_view column, uint32_t number);

 private:
  uint32_t Pick(const string& label, uint32_t limit) const;
  bool Has(const string& label, uint32_t percent);
  Dice DiceOf(const string& label) const;

  void MakeGroups();
  void TakeNamesOfWeb();
  void Fill(Group& group, const string& label, uint32_t count);
  void AddReference(Group& group, const string& name);
  void AddTraits(Group& group, const string& label);
  void MakeRecordBelow(Group& group, const char* name, const Group& master);
  Column MakeColumn(const string& name);
  string Rows(const Group& group, const string& label, const Texts& master,
              std::map<const Group*, uint32_t>& numbers) const;
  string Fields(const Group& group, std::set<string>& known) const;
  string Controls() const;

  const uint32_t seed_;
  const std::set<string> without_;
};

}  // namespace made_up
