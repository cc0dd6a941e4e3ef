// Tool formats: items whose user data is a FormatKey. Those of a workstation and of a user live in the local
// settings files, all others in the repository.
#include "environment/levels.h"
#include "modules/persistence/item_tables.h"
#include "zqkrnl/env.h"

using namespace persistence;

namespace {

constexpr uint32_t FormatPlace(uint16_t number) { return Place(Module::PERSPRG, number); }

constexpr ItemStatements::Places kLoading = {.rows_not_opened = kReportNever,
                                             .data_not_opened = FormatPlace(0),
                                             .not_bound = FormatPlace(1),
                                             .not_executed = FormatPlace(3),
                                             .not_closed = FormatPlace(4)};
constexpr ItemStatements::Places kSaving = {.rows_not_opened = FormatPlace(6),
                                            .data_not_opened = FormatPlace(7),
                                            .not_bound = FormatPlace(8),
                                            .not_executed = FormatPlace(15),
                                            .not_closed = FormatPlace(16)};
constexpr uint32_t kNotDefined = FormatPlace(2), kDataNotDeleted = FormatPlace(20),
                   kRowsNotDeleted = FormatPlace(21), kUnknownLevel = FormatPlace(22);

constexpr uint32_t kMostRelatedName = 128, kMostLoginName = 16;
constexpr uint32_t kAboveAllLevels = 9999;

constexpr char16_t kSelectAllLevels[] =
    u"SELECT TOOLTYPE, TOOLTAG, TOOLVALID, TOOLCAT, TOOLACCESS, TOOLRELNAME FROM APPTOOLFORMAT "
    u"WHERE APPSYSTNAME = :1 AND   APPNAME     = :2 AND   LANGUE      = :3 AND   TOOLACCESS  <> 1 "
    u"AND   TOOLACCESS  <> 2";
constexpr char16_t kSelectLevel[] =
    u"SELECT TOOLTYPE, TOOLTAG, TOOLVALID, TOOLCAT FROM APPTOOLFORMAT WHERE APPSYSTNAME = :1 "
    u"AND   APPNAME     = :2 AND   LANGUE      = :3 AND   TOOLACCESS  = :4 AND   TOOLRELNAME = :5";
constexpr char16_t kSelectCategory[] =
    u"SELECT TOOLTYPE, TOOLTAG, TOOLVALID FROM APPTOOLFORMAT WHERE APPSYSTNAME = :1 AND   APPNAME     = :2 "
    u"AND   LANGUE      = :3 AND   TOOLACCESS  = :4 AND   TOOLRELNAME = :5 AND   TOOLCAT     = :6 ";
constexpr char16_t kSelectData[] =
    u"SELECT TOOLDATA, TOOLSEQ FROM APPTOOLFORMATDATA WHERE APPSYSTNAME = :1 AND   APPNAME     = :2 "
    u"AND   LANGUE      = :3 AND   TOOLACCESS  = :4 AND   TOOLRELNAME = :5 AND   TOOLCAT     = :6 "
    u"AND   TOOLTYPE    = :7 AND   TOOLTAG     = :8";
constexpr char16_t kInsertRow[] =
    u"INSERT INTO APPTOOLFORMAT(APPSYSTNAME,SECTFULLPATH,APPNAME,LANGUE,TOOLACCESS,TOOLRELNAME,TOOLCAT,"
    u"TOOLTYPE,TOOLTAG,TOOLVALID) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10)";
constexpr char16_t kInsertData[] =
    u"INSERT INTO APPTOOLFORMATDATA(APPSYSTNAME,SECTFULLPATH,APPNAME,LANGUE,TOOLACCESS,TOOLRELNAME,TOOLCAT,"
    u"TOOLTYPE,TOOLTAG,TOOLSEQ,TOOLDATA) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11)";
constexpr char16_t kDeleteData[] = u"DELETE FROM APPTOOLFORMATDATA",
                   kDeleteRows[] = u"DELETE FROM APPTOOLFORMAT",
                   kOfCategory[] = u" WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND TOOLCAT=:4",
                   kOfLevel[] = u" AND TOOLACCESS=:5 AND TOOLRELNAME=:6";

// The formats that a call is about, as inputs.
struct Selection {
  Selection(const char16_t* its_system, const char16_t* its_program, uint32_t its_language,
            uint32_t its_category, uint32_t its_level, const char16_t* its_name)
      : language(its_language),
        category(its_category),
        level(its_level),
        name(its_name ? its_name : u""),
        key(its_level, name),
        has_category(its_category != kPersAllCategories),
        has_level(its_level != kPersAllLevels) {
    system.Set(its_system);
    program.Set(its_program);
  }

  KeyText<kMostModuleName> system, program;
  NumberText language, category, level;
  const char16_t* name;
  FormatKey key;
  bool has_category, has_level;
};

class FormatLoader {
 public:
  FormatLoader(const Selection& wanted, uint32_t category, Existing existing)
      : wanted_(wanted),
        category_(category),
        selects_category_(wanted.has_level && wanted.has_category),
        existing_(existing) {}

  ResultCode Run() {
    const char16_t* text = selects_category_   ? kSelectCategory
                           : wanted_.has_level ? kSelectLevel
                                               : kSelectAllLevels;
    if (!tables_.Open(text, kSelectData)) return kSuccess;
    ResultCode result = Bind();
    if (!result) result = tables_.rows.Check(Define(), OnFailure::kShow, kNotDefined);
    return result ? result : tables_.ReadAll([this] { return TakeRow(); });
  }

 private:
  // Binds the inputs. What the caller leaves open of the data's key is taken from each row.
  ResultCode Bind() {
    ResultCode result = tables_.Bind(tables_.data, {{u":4", level_.text, kFldNumber},
                                                    {u":6", row_.category.text, kFldNumber},
                                                    {u":7", row_.type.text, kFldNumber}});
    if (!result)
      result = tables_.BindBoth({{u":1", wanted_.system.text},
                                 {u":2", wanted_.program.text},
                                 {u":3", wanted_.language.text, kFldNumber}});
    if (!result && wanted_.has_level)
      result = tables_.BindBoth({{u":4", wanted_.level.text, kFldNumber}, {u":5", wanted_.name}});
    if (!result && selects_category_) result = tables_.BindBoth({{u":6", wanted_.category.text, kFldNumber}});
    return result;
  }

  ResultCode Define() {
    RepositoryQuery& rows = tables_.rows;
    ResultCode result = rows.DefineAll(row_.type, row_.tag);
    if (!result) result = row_.DefineValid(rows, 3);
    if (!result && !selects_category_) result = rows.Define(4, row_.category, kFldNumber);
    if (!result && !wanted_.has_level) result = rows.Define(5, level_, kFldNumber);
    if (!result && !wanted_.has_level) result = rows.Define(6, name_);
    return result;
  }

  ResultCode TakeRow() {
    const uint32_t category = selects_category_ ? category_ : row_.category.Value();
    if (wanted_.has_category && category != category_) return kSuccess;
    ResultCode result = tables_.BindWhole(tables_.data, u":8", row_.tag.Stored());
    if (!result && !wanted_.has_level) result = tables_.BindWhole(tables_.data, u":5", name_.Stored());
    if (result != kSuccess) return result;
    const FormatKey key = wanted_.has_level ? wanted_.key : FormatKey(level_.Value(), name_.Stored());
    return tables_.ReadItem(
        {category, row_.type.Value(), ToAnsi(row_.tag.Stored()), row_.Valid(), key.AsBytes()}, existing_);
  }

  const Selection& wanted_;
  const uint32_t category_;
  const bool selects_category_;
  const Existing existing_;
  ItemColumns row_;
  DbNumber<12> level_;
  siblings::DbText<kMostRelatedName> name_;
  ItemStatements tables_{kLoading, OnFailure::kShow};
};

ResultCode InsertFormat(ItemStatements& tables, const _PersItemS& item) {
  const NumberText type(item.head.type);
  const std::u16string tag = FromAnsi(item.head.tag);
  ResultCode result = tables.BindBoth({{u":8", type.text, kFldNumber}});
  if (!result) result = tables.BindWhole(tables.rows, u":9", tag);
  if (!result) result = tables.BindWhole(tables.data, u":9", tag);
  return result ? result
                : tables.InsertItem(item, tag, {.valid = u":10", .chunk_number = u"10", .chunk = u"11"});
}

std::optional<ResultCode> DeleteFormats(const char16_t* statement, const Selection& wanted, uint32_t place) {
  const std::u16string text = std::u16string(statement) + kOfCategory + (wanted.has_level ? kOfLevel : u"");
  return DeleteRows(text.c_str(),
                    {{u":1", wanted.system.text},
                     {u":2", wanted.program.text},
                     {u":3", wanted.language.text, kFldNumber},
                     {u":4", wanted.category.text, kFldNumber},
                     {u":5", wanted.has_level ? wanted.level.text : nullptr, kFldNumber},
                     {u":6", wanted.has_level ? wanted.name : nullptr}},
                    OnFailure::kShow, place);
}

bool IsMeantForThisLogin(const FormatKey& key) {
  if (const char16_t* own = NameAtLevel(key.level))
    return key.Name() == FormatKey(key.level, NameOf(own, kMostLoginName)).Name();
  if (key.level > kPersSystem) ReportAndBreak(kUnknownLevel, u"Access=%u", {key.level});
  return LevelApplies(key.level, nullptr, 0);
}

}  // namespace

ResultCode persistence::LoadToolFormats(const char16_t* system, const char16_t* program, uint32_t language,
                                        uint32_t category, uint32_t level, const char16_t* related_name,
                                        Existing existing) {
  for (uint32_t local : {kPersWorkstation, kPersUser}) {
    if (level == local || level == kPersAllLevels) ReadLocalFile(system, program, local, existing);
  }
  if (IsLocalLevel(level)) return kSuccess;
  const Selection wanted(system, program, language, category, level, related_name);
  return FormatLoader(wanted, category, existing).Run();
}

ResultCode PersLoadToolFormatFromVltF(const char16_t* system, const char16_t* program, uint32_t language,
                                      uint32_t category, uint32_t level, const char16_t* related_name) {
  return LoadToolFormats(system, program, language, category, level, related_name, Existing::kReplaced);
}

ResultCode PersSaveToolFormatToVltF(const char16_t* system, const char16_t* section, const char16_t* program,
                                    uint32_t language, uint32_t category, uint32_t level,
                                    const char16_t* related_name) {
  if (IsLocalLevel(level)) return WriteLocalFiles(system, program, level);
  const Selection wanted(system, program, language, category, level, related_name);
  // An empty name would be stored as null, which no comparison finds again.
  if (wanted.key.Name().empty() || wanted.key.Name().size() > kMostRelatedName) return kBadParameter;
  ItemStatements tables(kSaving, OnFailure::kInternalError);
  if (!tables.Open(kInsertRow, kInsertData)) return kSqlParseError;
  if (ResultCode result = tables.BindBoth({{u":1", wanted.system.text},
                                           {u":2", section ? section : u""},
                                           {u":3", wanted.program.text},
                                           {u":4", wanted.language.text, kFldNumber},
                                           {u":5", wanted.level.text, kFldNumber},
                                           {u":6", wanted.name},
                                           {u":7", wanted.category.text, kFldNumber}}))
    return result;
  const auto is_wanted = [&](const Head& head) {
    const std::optional<FormatKey> key = FormatKey::Of(head);
    return head.category == category && key && key->level == level && key->Name() == wanted.key.Name();
  };
  return ForEachItem(is_wanted, [&](const _PersItemS* item) { return InsertFormat(tables, *item); });
}

ResultCode PersDelToolFormatFromVltF(const char16_t* system, const char16_t* program, uint32_t language,
                                     uint32_t category, uint32_t level, const char16_t* related_name) {
  if (IsLocalLevel(level)) return DeleteLocalFiles(system, program, level);
  const Selection wanted(system, program, language, category, level, related_name);
  if (ResultCode result = DeleteFormats(kDeleteData, wanted, kDataNotDeleted).value_or(kSuccess))
    return result;
  return DeleteFormats(kDeleteRows, wanted, kRowsNotDeleted).value_or(kSqlParseError);
}

ResultCode PersCollectToolFormatF(uint32_t category, uint32_t level, const char16_t* related_name) {
  const FormatKey key(level, TextOrEmpty(related_name));
  return PersCollectItemsF(category, &key, sizeof key);
}

ResultCode PersApplyToolFormatF(uint32_t category, uint32_t level, const char16_t* related_name) {
  const FormatKey key(level, TextOrEmpty(related_name));
  return PersApplyItemsF(category, &key, sizeof key);
}

ResultCode PersAddToolFormatF(uint32_t category, uint32_t type, const void* tag, uint32_t tag_size,
                              uint32_t level, const char16_t* related_name, const void* valid,
                              uint32_t valid_size, const void* data, uint32_t data_size) {
  if (!data && data_size > 0) return kBadParameter;
  const FormatKey key(level, TextOrEmpty(related_name));
  return ReplaceItem({category, type, BytesAt(tag, tag_size), BytesAt(valid, valid_size), key.AsBytes()},
                     BytesAt(data, data_size), Replacing::kAlsoNewestOfTag);
}

ResultCode PersGetToolFormatF(uint32_t type, const void* tag, uint32_t tag_size, _PersItemS** item) {
  const std::string wanted_tag(BytesAt(tag, tag_size));  // it may lie in an item that is refused
  const auto is_candidate = [&](const Head& head) { return head.type == type && head.tag == wanted_tag; };
  // All checks come before the choice, since one may delete any item.
  ForEachItem(is_candidate, [](_PersItemS* candidate) {
    if (PersCheckItemF(candidate, false) != kSuccess) PersDelPersistenceF(candidate);
    return kSuccess;
  });
  _PersItemS* best = nullptr;
  uint32_t best_level = kAboveAllLevels;
  ForEachItem(is_candidate, [&](_PersItemS* candidate) {
    const std::optional<FormatKey> key = FormatKey::Of(candidate->head);
    if (key && key->level < best_level && IsMeantForThisLogin(*key)) {
      best = candidate;
      best_level = key->level;
    }
    return kSuccess;
  });
  if (item) *item = best;
  return best ? kSuccess : kNotFound;
}
