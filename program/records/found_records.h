// The records that searches find, as lines of the selection buffer.
#pragma once

#include <string>
#include <unordered_set>

#include "program/records/standard_groups.h"
#include "rowsets/instances/instance.h"
#include "siblings/database/joins.h"
#include "zqkrnl/sbox.h"

namespace records {

// The rows of a cursor, one by one in the fields of the selection group. The selection buffer is on line 0
// for that long, so that no handler takes a row for one of its lines.
class FoundRows {
 public:
  // A caller who takes only so many records, and has to know whether there are more, gives their number as
  // `most`; 0 stands for all.
  explicit FoundRows(_FVSqlS* cursor, uint32_t most = 0)
      : cursor_(cursor), most_rows_(most ? most + 1 : 0), lines_(SboxGetMainSBoxGinstHndH()) {}

  ResultCode Execute();  // unless the cursor has outputs, its columns go to the fields in their order
  ResultCode Fetch();    // returns kNotFound after the last row
  ResultCode RunJoins();

 private:
  ResultCode FetchNext();

  _FVSqlS* cursor_;
  uint32_t most_rows_;  // the limit for the database; 0: all rows
  const InstanceRef lines_;
  std::vector<FieldRef> joined_;
  const siblings::RememberedJoins remembered_;
};

// Picks the rows that are listed. Each record is listed once, even by a search that joins its lines.
class FoundRecords {
 public:
  explicit FoundRecords(_FVSqlS* cursor);
  // Returns whether the row that has been fetched into the selection group is to be listed.
  bool Take();

 private:
  const FieldList fields_;  // empty when all rows are listed
  std::unordered_set<std::string> taken_;
};

// Names records in a condition, by keys that are bound to its inputs.
class KeysOfRecords {
 public:
  void Add(const FieldList& identifying);  // takes the key from their db forms
  const Text& Condition() const { return condition_; }
  ResultCode Bind(_FVSqlS* cursor) const;

 private:
  struct Input {
    Text name;
    uint32_t type, width;
    std::vector<uint8_t> db_form, whole = {};
  };
  Text ComparisonWith(_FldS& field);

  std::vector<Input> inputs_;
  Text condition_;
};

// Searches in its scope find only what the selection buffer lists now.
class SearchWithinList {
 public:
  SearchWithinList();
  ~SearchWithinList();
  SearchWithinList(const SearchWithinList&) = delete;

  bool Has(const std::string& identity) const { return listed_.contains(identity); }
  // Returns the search with the keys of the listed records as one more condition, so that a server does not
  // send all others that it finds. For many records the search stays as it is.
  Text Narrowed(const Text& text) const;
  ResultCode BindKeys(_FVSqlS* cursor) const { return keys_.Bind(cursor); }

 private:
  std::unordered_set<std::string> listed_;
  KeysOfRecords keys_;
};

// Reads all lines again, for what others or a macro-command have changed. Lines whose records are gone are
// deleted.
void RefreshSelection();
// Reads the current line again, whose record is known to exist.
void RefreshCurrentLine();
// Reads what a search computes for the current line, such as a customer's name. A line that is made from a
// record lacks that.
void ReadComputedColumns();
// Makes a line current while the record form keeps showing what it shows. Nobody is asked or told.
void SelectLineQuietly(uint32_t line);

}  // namespace records
