// Items in the repository. Tool formats and the states of controls each have two tables with the same key: a
// row for each item, and the numbered chunks of its data.
#pragma once

#include "fields/loading/repository_query.h"
#include "modules/persistence/item.h"

namespace persistence {

inline constexpr uint32_t kMostStoredTag = 64, kMostStoredValid = 128;

using Inputs = std::initializer_list<RepositoryQuery::Input>;

// The columns that the rows of both kinds have.
struct ItemColumns {
  ResultCode DefineValid(_FVSqlS* cursor, uint32_t column) {
    return DbDefineF(cursor, column, valid, sizeof valid, &valid_size, kFldRaw, nullptr);
  }
  Bytes Valid() const { return {valid, valid_size}; }

  DbNumber<12> category, type;
  siblings::DbText<kMostStoredTag> tag;
  char valid[kMostStoredValid];
  uint32_t valid_size = 0;
};

// A statement on each of the two tables. Whatever is bound must live as long as they run.
class ItemStatements {
 public:
  struct Places {
    uint32_t rows_not_opened, data_not_opened, not_bound, not_executed, not_closed;
  };
  ItemStatements(const Places& places, OnFailure on_binding)
      : rows(places.not_closed), data(places.not_closed), places_(places), on_binding_(on_binding) {}

  // Opens both statements. When that on the rows fails, the other is not tried: one complaint, or none, is
  // enough.
  bool Open(const char16_t* rows_text, const char16_t* data_text);
  ResultCode Bind(RepositoryQuery& statement, Inputs inputs);
  ResultCode BindBoth(Inputs inputs);
  // Binds a text with the blanks and zeros at its end.
  ResultCode BindWhole(RepositoryQuery& statement, const char16_t* name, std::u16string_view text);

  // Runs the query. `take_row` binds what is still open of the data's key and calls ReadItem.
  template <class TakeRow>
  ResultCode ReadAll(TakeRow take_row) {
    ResultCode result = rows.Execute(places_.not_executed);
    if (!result) result = rows.ForEachRow(OnFailure::kSayNothing, 0, take_row);
    return result == kNotFound ? kSuccess : result;
  }
  // Reads the data of a row, and makes its item. Returns kNotFound for a row without data.
  ResultCode ReadItem(const Head& head, Existing existing = Existing::kReplaced);

  // The names of the inputs that are not part of the key.
  struct ValueInputs {
    const char16_t *valid, *chunk_number, *chunk;
  };
  // Inserts an item, whose key must be bound already. `tag` is what stands in its column. An item that could
  // not be read back is refused.
  ResultCode InsertItem(const _PersItemS& item, std::u16string_view tag, const ValueInputs& names);

  RepositoryQuery rows, data;

 private:
  const Places places_;
  const OnFailure on_binding_;
};

// Runs a DELETE. Returns nothing when it cannot be opened.
std::optional<ResultCode> DeleteRows(const char16_t* text, Inputs key, OnFailure on_execution,
                                     uint32_t place);

}  // namespace persistence
