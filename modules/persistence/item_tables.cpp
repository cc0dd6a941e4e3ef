// The statements that read, insert and delete items in the repository.
#include "modules/persistence/item_tables.h"

namespace persistence {

namespace {

// Carries out the steps that loading, saving and deleting share for a pair of tables, one with a
// row for each item and one with its data. ItemStatements holds both statements, which are opened
// first, then bound, then run; the places given to the constructor tell in which step a failure
// occurred.
constexpr uint32_t kChunkSize = 4096;

}  // namespace

bool ItemStatements::Open(const char16_t* rows_text, const char16_t* data_text) {
  return rows.OpenOn(nullptr, rows_text, static_cast<int32_t>(places_.rows_not_opened)) == kSuccess &&
         data.OpenOn(nullptr, data_text, static_cast<int32_t>(places_.data_not_opened)) == kSuccess;
}

ResultCode ItemStatements::Bind(RepositoryQuery& statement, Inputs inputs) {
  return statement.Check(statement.BindAll(inputs), on_binding_, places_.not_bound);
}

ResultCode ItemStatements::BindBoth(Inputs inputs) {
  const ResultCode result = Bind(rows, inputs);
  // The data statement is left unbound once binding the rows has failed, so a wrong input is
  // reported once.
  return result ? result : Bind(data, inputs);
}

ResultCode ItemStatements::BindWhole(RepositoryQuery& statement, const char16_t* name,
                                     std::u16string_view text) {
  return statement.Check(
      siblings::BindExactly(statement, name, text.data(), static_cast<uint32_t>(text.size())), on_binding_,
      places_.not_bound);
}

ResultCode ItemStatements::ReadItem(const Head& head, Existing existing) {
  ResultCode result = kSuccess;
  const siblings::BlobHandle blob = siblings::BlobFromCursorH(data, 0, 0, &result);
  // From here the blob belongs to AdoptItem, whatever it returns.
  if (blob) return AdoptItem(head, blob, existing);
  // A row without data is not reported. Its code ends the walk over the rows, and ReadAll then
  // turns it into success.
  return result == kNotFound ? result : data.Check(result, OnFailure::kShow, places_.not_executed);
}

ResultCode ItemStatements::InsertItem(const _PersItemS& item, std::u16string_view tag,
                                      const ValueInputs& names) {
  // A row whose data is not found again would end every later load, and so cost the rows after it, too.
  const Bytes valid = item.head.valid;
  // The limits are the sizes of the buffers in ItemColumns: a tag of 64 characters passes, one of
  // 65 is refused.
  const bool fits = !tag.empty() && tag.size() <= kMostStoredTag && valid.size() <= kMostStoredValid;
  ResultCode result = kBadParameter;
  if (fits && item.data)
    result = DbBindF(rows, names.valid, kFldRaw, valid.data(), static_cast<uint32_t>(valid.size()));
  // For an item that does not fit, this reports the kBadParameter set above, and nothing is
  // inserted.
  if (rows.Check(result, on_binding_, places_.not_bound) != kSuccess) return result;
  if ((result = rows.Execute(places_.not_executed)) != kSuccess) return result;
  result = siblings::BlobToCursorF(item.data, data, 0, 0, names.chunk_number, names.chunk, kChunkSize);
  return data.Check(result, OnFailure::kShow, places_.not_executed);
}

std::optional<ResultCode> DeleteRows(const char16_t* text, Inputs key, OnFailure on_execution,
                                     uint32_t place) {
  RepositoryQuery statement(place);
  // An empty result lets the caller decide whether a statement that cannot be opened matters.
  if (statement.Open(text) != kSuccess) return std::nullopt;
  const ResultCode bound = statement.Check(statement.BindAll(key), OnFailure::kInternalError, place);
  return bound ? bound : statement.Check(DbExecF(statement), on_execution, place);
}

}  // namespace persistence
