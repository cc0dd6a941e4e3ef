// A module's blobs from the repository, and their section of its local file. The fields of a record there:
//
//   u32 language | u32 count, name | u32 count, description
#include <optional>

#include "environment/files/checked_reader.h"
#include "modules/direct_section.h"
#include "modules/repository_blobs.h"
#include "zqkrnl/err.h"

using namespace siblings;

namespace {

// Fills a module's blobs from the database or from a file section, and writes that section. From
// the database, one query lists names and languages while a second fetches the data of the row at
// hand, and BlobLoader decides which language of a name stays. Both ways of loading end in
// VltBlobModAddBlobF. The file section is written from bank 0 and loaded into it.
constexpr uint32_t kNotBound = VltBlobPlace(10), kNotDefined = VltBlobPlace(11),
                   kNotExecuted = VltBlobPlace(12), kNoData = VltBlobPlace(13), kNotClosed = VltBlobPlace(14),
                   kNotDeleted = VltBlobPlace(15), kNotRead = VltBlobPlace(16), kOtherTag = VltBlobPlace(17);

// The order matters: equal rows must be neighbours for RepeatsPreviousRow, and the languages of a
// name must come together for TakeRow.
constexpr char16_t kSelectRows[] =
    u"SELECT   LANGUE, BLOBNAME, BLOBDESC FROM     APPBLOB WHERE    APPSYSTNAME = :1   AND    MODNAME     = "
    u":2 "
    u"ORDER BY BLOBNAME, LANGUE";
constexpr char16_t kSelectData[] =
    u"SELECT   BLOBDATA, BLOBSEQNO FROM     APPBLOBDATA WHERE    APPSYSTNAME = :1   AND    MODNAME     = :2  "
    u" "
    u"AND    LANGUE      = :3   AND    BLOBNAME    = :4 ORDER BY BLOBSEQNO";

// Loads the blobs of a module. The languages of a name arrive in rising order.
class BlobLoader {
 public:
  BlobLoader(_ModuleS* module, const char16_t* system, const char16_t* name, uint32_t language, uint32_t bank)
      : module_(module),
        key_(*module, system, name),
        wanted_language_(language),
        bank_(bank),
        is_own_module_((!system || TextOrEmpty(system) == module->system) &&
                       (!name || TextOrEmpty(name) == module->name)) {}

  ResultCode Run() {
    using enum OnFailure;
    if (rows_.Open(kSelectRows) != kSuccess || data_.Open(kSelectData) != kSuccess) return kAlreadyShown;
    ResultCode result = rows_.Check(rows_.DefineAll(language_, name_, description_), kShow, kNotDefined);
    if (!result)
      result =
          rows_.Check(rows_.BindAll({{u":1", key_.system.text}, {u":2", key_.name.text}}), kShow, kNotBound);
    // Bound once for the whole run: :3 and :4 are buffers that each fetched row of rows_ refills,
    // so the second query follows the first without new binding.
    if (!result)
      result = data_.Check(data_.BindAll({{u":1", key_.system.text},
                                          {u":2", key_.name.text},
                                          {u":3", language_.text, kFldNumber},
                                          {u":4", name_.text}}),
                           kShow, kNotBound);
    if (!result) result = rows_.Execute(kNotExecuted);
    return result ? result : rows_.ForEachRow(kSayNothing, 0, [this] { return TakeRow(); });
  }

 private:
  bool RepeatsPreviousRow() {
    std::pair row(std::u16string(name_.Stored()), language_.Value());
    return std::exchange(previous_row_, row) == row;
  }

  ResultCode TakeRow() {
    if (RepeatsPreviousRow()) return kSuccess;
    _VltBlobS* known = VltBlobModFindH(module_, bank_, name_.text);
    // Take languages 1, 2 and 3 in bank 0, all with data. If 2 is wanted, 1 is added, 2 replaces
    // it and 3 is skipped here; if 5 is wanted, each replaces the one before and 3 stays. In bank
    // 1 the wanted language counts only once this run has put the name into last_name_, so a blob
    // from before the run doesn't block its row.
    if (known && known->language == wanted_language_ && (bank_ == 0 || name_.Trimmed() == last_name_))
      return kSuccess;

    // The data is read first: a row without any must not cost the blob of another language.
    ResultCode result = kSuccess;
    const BlobHandle data = BlobFromCursorH(data_, 0, 0, &result);
    if (!data) return result == kNotFound ? kSuccess : data_.Check(result, OnFailure::kShow, kNoData);

    // In bank 1 a module's own blob is added next to a known one of that name instead of replacing
    // it.
    const bool stands_beside = known && bank_ == 1 && is_own_module_;
    if (!stands_beside) last_name_ = name_.Trimmed();
    if (known && !stands_beside) Expect(VltBlobDelBlobF(known), kNotDeleted);
    result =
        VltBlobModAddBlobF(module_, bank_, name_.text, description_.text, language_.Value(), data, nullptr);
    // Lack of memory is the only failure that VltBlobModAddBlobF returns, and it shows no message
    // itself.
    if (result != kSuccess) ErrDispOOMV();
    return result;
  }

  _ModuleS* const module_;
  const ModuleKey key_;
  const uint32_t wanted_language_, bank_;
  const bool is_own_module_;
  std::optional<std::pair<std::u16string, uint32_t>> previous_row_;
  std::u16string last_name_;

  // These are outputs of `rows_`. The first two are inputs of `data_` as well.
  DbNumber<12> language_;
  DbText<kMostVltBlobText> name_, description_;
  // Declared last, so that the queries are destroyed before the buffers they are bound to.
  RepositoryQuery rows_{kNotClosed}, data_{kNotClosed};
};

}  // namespace

ResultCode VltBlobModLoadAllFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                     uint32_t language, uint32_t flags) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  // Only the lowest bit of the flags picks the bank: 2 gives bank 0, and 3 gives bank 1.
  return BlobLoader(module, system, module_name, language, flags & 1).Run();
}

ResultCode VltBlobModSaveToUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  DirectSectionWriter writer(file);
  for (const _VltBlobS* blob = VltBlobModFindFirstH(module, 0); blob && writer; blob = blob->next_in_module) {
    // The fields must be written in the order in which VltBlobModLoadFromUVltF reads them.
    writer.BeginRecord(_VltBlobS::kTag);
    writer.Number(blob->language);
    writer.Counted(TextOrEmpty(blob->name));
    writer.Counted(TextOrEmpty(blob->description));
    writer.EndRecord(blob->data);
  }
  return writer.Finish();
}

ResultCode VltBlobModLoadFromUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file, CheckedReader::kDirect);
  while (reader.Marker<uint32_t>()) {
    // After a failed read the number means nothing, so the tag is blamed only while the reader is
    // still good.
    if (reader.Number<uint16_t>() != _VltBlobS::kTag && reader) ReportAndBreak(kBadRecord, kOtherTag);
    const auto language = reader.Number<uint32_t>();
    char16_t name[kMostVltBlobText + 1], description[kMostVltBlobText + 1];
    reader.WholeText(name);
    reader.WholeText(description);
    // Leaves before the data is read and before unfilled texts could become a record; Finish then
    // settles the result.
    if (!reader) break;
    ResultCode result = kSuccess;
    const BlobHandle data = BlobFromFileH(file, &result);
    if (!result) result = VltBlobModAddBlobF(module, 0, name, description, language, data, nullptr);
    if (result != kSuccess) return result;
  }
  return reader.Finish(kNotRead) == kSuccess ? kSuccess : kAlreadyShown;
}
