// The statements of a field group. Keys are listed from the root master down, and each column only once: one
// that a detail shares with a master belongs to the master.
#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"
#include "platform/code_page.h"
#include "resources/messages.h"
#include "rowsets/cards/card.h"
#include "rowsets/sql/sql.h"
#include "siblings/database/names.h"
#include "zqkrnl/card.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/db.h"
#include "zqkrnl/dynarray.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgtables.h"
#include "zqkrnl/stringbuilder.h"
#include "zqkrnl/strquote.h"

template class DynArrayBase<char16_t*, 32>;
template class DynArrayPsz<32>;

namespace {

using Text = std::u16string_view;
using platform::EqualNoCase;

constexpr uint32_t kUnknownJoinType = Place(Module::CARDMAIN, 1);
constexpr uint32_t kUsualStatementLength = 2048;

constexpr const char16_t* kJoinWords[] = {u" INNER JOIN ", u" LEFT OUTER JOIN ", u" RIGHT OUTER JOIN ",
                                          u" FULL OUTER JOIN ", u" CROSS JOIN "};

// How an INSERT treats auto-increment columns.
enum class Numbering { kLeftOut, kDefaultWord, kBound };

Numbering NumberingOf(_CardGrpS* card_group, _DbConnectS* connection) {
  const uint32_t mode = card_group ? CardGrpGetAutoIncrementModeE(card_group) : 0;
  const uint32_t abilities = DbConnCapsU(connection) & (kDbAutoIncrement | kDbDefaultWord);
  if (mode == kAutoIncrementBound || abilities == 0) return Numbering::kBound;
  if (abilities == kDbAutoIncrement) return Numbering::kLeftOut;
  return abilities == kDbDefaultWord || mode == kAutoIncrementDefault ? Numbering::kDefaultWord
                                                                      : Numbering::kLeftOut;
}

// Writes `first` before the first item of a list, and `next` before each other one.
class Separator {
 public:
  Separator(StringBuilder& text, const char16_t* first, const char16_t* next)
      : text_(text), first_(first), next_(next) {}
  void operator()() { text_ += std::exchange(is_used_, true) ? next_ : first_; }
  bool IsUsed() const { return is_used_; }

 private:
  StringBuilder& text_;
  const char16_t *first_, *next_;
  bool is_used_ = false;
};

class Builder {
 public:
  Builder(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors, bool with_spicing)
      : card_group_(card_group), group_(KXGrp::FindGrpPo(group)), ancestors_(ancestors ? ancestors : u"") {
    if (card_group) CardGrpGetSqlCmdF(card_group, &connection_, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (!connection_) connection_ = DbDataConnH();
    if (!group_) return;
    if (with_spicing) group_spicing_ = group_->GetSqlSpicingInfoPt();
    if (with_spicing && card_group) card_spicing_ = CardGrpGetSqlSpicingInfoPt(card_group);
    if (const _FldS* key = group_->GetFirstPrimKeyFldH()) {
      table_ = key->table;
    } else if (*ancestors_) {
      table_ = group_->GetPrimTablePsz();
    }
  }

  // Returns why nothing can be built, or 0.
  ResultCode Obstacle() const {
    if (!group_) return kNotFound;
    return NameOf(table_).empty() ? kBadParameter : kSuccess;
  }

  // Hands out what `write` appends, unless it fails.
  template <class Write>
  ResultCode Build(char16_t** text, Write write) {
    text_.Empty();
    if (ResultCode result = write()) return result;
    *text = text_.AllocText(true);
    return *text ? kSuccess : kOutOfMemory;
  }
  // Hands out the application's own statement if it has one, and else what `write` appends. `text` is null
  // when nobody asks for it.
  template <class Write>
  ResultCode BuildStatement(_SpicingTextE which, char16_t** text, Write write) {
    if (!text) return kSuccess;
    const char16_t* own = OwnText(which);
    if (!own) return Build(text, write);
    *text = NewText(Text(own));
    return *text ? kSuccess : kOutOfMemory;
  }

  ResultCode Select(bool qualify, bool own_key) {
    qualify |= group_spicing_ && group_spicing_->joins.count > 0;
    text_ += u"SELECT ";
    Separator columns(text_, u"", u",");
    ForTableFields([&](_FldS& field) {
      columns();
      Column(field, qualify);
    });
    if (ResultCode result = SpicedColumns(columns)) return result;
    text_ += u" INTO ";
    Separator destinations(text_, u"", u",");
    ForTableFields([&](_FldS& field) {
      destinations();
      Bind(field);
    });
    if (ResultCode result = SpicedDestinations(destinations)) return result;
    text_ += u" FROM ";
    Name(table_);
    Joins();
    if (ResultCode result = Where(qualify, own_key)) return result;
    if (group_spicing_ && group_spicing_->texts[kSpicingGroupBy]) {
      text_ += u" ";
      text_ += group_spicing_->texts[kSpicingGroupBy];
    }
    return OrderBy(qualify);
  }

  ResultCode Where(bool qualify, bool own_key) {
    const char16_t* own = card_spicing_ ? card_spicing_->texts[kSpicingWhere] : nullptr;
    if (own && card_spicing_->replaces_where) {
      text_ += u" ";
      text_ += own;
      return kSuccess;
    }
    bool has_conditions;
    const ResultCode result = Conditions(qualify, own_key, has_conditions);
    if (own && !has_conditions) text_ += u" WHERE ";
    if (own) text_ += own;
    return result;
  }

  ResultCode OrderBy(bool qualify) {
    if (const char16_t* own = OwnText(kSpicingOrderBy)) {
      text_ += u" ";
      text_ += own;
      text_ += u" ";
      return kSuccess;
    }
    Separator separate(text_, u" ORDER BY ", u",");
    return ForKeys(true, [&](_FldS& field) {
      separate();
      Column(field, qualify);
    });
  }

  ResultCode Insert() {
    const Numbering numbering = NumberingOf(card_group_, connection_);
    struct Item {
      _FldS& field;
      bool is_default;
    };
    std::vector<Item> items;
    std::vector<_FldS*> returned;
    if (ResultCode result = ForKeys(false, [&](_FldS& field) { items.push_back({field, false}); }))
      return result;
    ForTableFields([&](_FldS& field) {
      const bool is_numbered = field.Has(kAttrAutoIncrement);
      if (key_columns_.Contains(ColumnOf(field))) return;
      if (is_numbered && numbering == Numbering::kLeftOut) return returned.push_back(&field);
      items.push_back({field, is_numbered && numbering == Numbering::kDefaultWord});
    });
    text_ += u"INSERT INTO ";
    Name(table_);
    const auto list = [&](auto write) {
      Separator separate(text_, u" (", u",");
      for (const Item& item : items) {
        separate();
        write(item);
      }
      text_ += u")";
    };
    if (items.empty()) {  // the database numbers the row, and that is all it has
      text_ += u" DEFAULT VALUES";
    } else {
      list([&](const Item& item) { Column(item.field, false); });
      text_ += u" VALUES";
      list([&](const Item& item) { item.is_default ? text_.Append(u"DEFAULT") : Bind(item.field); });
    }
    if (DbConnCapsU(connection_) & kDbRowIds) return kSuccess;
    Separator separate(text_, u" RETURNING ", u",");
    for (_FldS* field : returned) {
      separate();
      Column(*field, false);
    }
    return kSuccess;
  }

  // Writes the UPDATE for the fields that `is_wanted`. It sets no column that belongs to a master's key: a
  // detail may have a field for such a column, which a new line leaves blank, and the first update would part
  // it from its master.
  template <class IsWanted>
  ResultCode Update(IsWanted is_wanted) {
    const ResultCode masters = ForKeys(false, [](_FldS&) {});
    text_ += u"UPDATE ";
    Name(table_);
    Separator separate(text_, u" SET ", u",");
    ForTableFields([&](_FldS& field) {
      if (field.Has(kAttrKey | kAttrAutoIncrement) || !FldIsValUpdatableInDbB(&field)) return;
      if (!is_wanted(field) || key_columns_.Contains(ColumnOf(field))) return;
      separate();
      Equation(field, false);
    });
    if (!separate.IsUsed()) {
      text_.Empty();
      return kSuccess;
    }
    return masters ? masters : WholeKey(kBadParameter);
  }

  ResultCode Delete() {
    text_ += u"DELETE FROM ";
    Name(table_);
    return WholeKey(kNotFound);
  }

  // Writes an UPDATE of the key columns that `moved` adds to those of its masters: they hold :O0, :O1 ... and
  // get :N0, :N1 ..., numbered like its key fields. Writes nothing when this table does not have them.
  ResultCode UpdateKeyOf(const KXGrp& moved) {
    const auto bind = [&](const char16_t* prefix, const _FldS& field) {
      uint32_t number = 0;
      for (const _FldS& key : FieldsOf(&moved, kOnlyKeys)) {
        if (&key == &field) break;
        ++number;
      }
      text_ += u"=";
      text_ += prefix;
      text_ += platform::Utf16(std::to_string(number)).c_str();
    };
    text_ += u"UPDATE ";
    Name(table_);
    Separator assign(text_, u" SET ", u",");
    const ResultCode result = ForKeys(true, [&](_FldS& field) {
      if (field.group != &moved) return;
      assign();
      Column(field, false);
      bind(u":N", field);
    });
    if (result || !assign.IsUsed()) {
      text_.Empty();
      return result;
    }
    Separator separate(text_, u" WHERE ", u" AND ");
    bool is_in_moved = false, is_below = false;
    return ForKeys(true, [&](_FldS& field) {
      is_below |= is_in_moved && field.group != &moved;
      is_in_moved |= field.group == &moved;
      if (is_below) return;
      separate();
      if (!is_in_moved) return Equation(field, false);
      Column(field, false);
      bind(u":O", field);
    });
  }

 private:
  const char16_t* OwnText(_SpicingTextE which) const {
    if (card_spicing_ && card_spicing_->texts[which]) return card_spicing_->texts[which];
    return group_spicing_ ? group_spicing_->texts[which] : nullptr;
  }

  // ---- Names

  void Append(Text text) { text_.Append(text.data(), static_cast<uint32_t>(text.size())); }

  void Name(const char16_t* name) { Append(siblings::SqlName(TextOrEmpty(name))); }

  // Returns the column that a field has in this group's table, also for a master's field.
  const char16_t* ColumnOf(_FldS& field) const {
    if (field.group != group_) return group_->CnvColNameToPhysPsz(field.column);
    const char16_t* column = field.column;
    FldGetAttachedColPhysNameF(&field, &column);
    return column;
  }

  void Qualifier(const char16_t* table) {
    Name(table);
    text_ += u".";
  }
  void Column(_FldS& field, bool qualify) {
    if (qualify) Qualifier(table_);
    Name(ColumnOf(field));
  }
  void Bind(const char16_t* group, const char16_t* field) {
    text_ += u":";
    Append(NameOf(group));
    text_ += u".";
    Append(NameOf(field));
  }
  void Bind(const _FldS& field) { Bind(field.GroupName(), field.name); }
  void Equation(_FldS& field, bool qualify) {
    Column(field, qualify);
    text_ += u"=";
    Bind(field);
  }

  // ---- Lists of fields

  template <class Visit>
  void ForTableFields(Visit visit) {
    for (_FldS& field : FieldsOf(group_)) {
      if (FldIsPartOfMainTblB(&field) && EqualNoCase(NameOf(field.table), NameOf(table_))) visit(field);
    }
  }

  // Visits the key fields of the masters and perhaps the group's own. Their columns are in `key_columns_`
  // afterwards.
  template <class Visit>
  ResultCode ForKeys(bool own_key, Visit visit) {
    key_columns_.Clear();
    const auto visit_keys_of = [&](const KXGrp* group) {
      for (_FldS& field : FieldsOf(group, kOnlyKeys)) {
        const char16_t* column = group_->CnvColNameToPhysPsz(field.column);
        if (key_columns_.Contains(column)) continue;
        key_columns_.Append(const_cast<char16_t*>(column));
        visit(field);
      }
    };
    const uint32_t masters = *ancestors_ ? StrDquoteGetNbOfSubStrU(ancestors_, u",") + 1 : 0;
    for (uint32_t i = 0; i < masters; ++i) {
      char16_t name[kMostFieldName + 1] = {};
      StrDquoteExtractNArgF(ancestors_, u",", i, name, kMostFieldName);
      const KXGrp* master = KXGrp::FindGrpPo(name);
      if (!master) return kNotFound;
      visit_keys_of(master);
    }
    if (own_key) visit_keys_of(group_);
    return kSuccess;
  }

  ResultCode Conditions(bool qualify, bool own_key, bool& any) {
    Separator separate(text_, u" WHERE ", u" AND ");
    const ResultCode result = ForKeys(own_key, [&](_FldS& field) {
      separate();
      Equation(field, qualify);
    });
    any = separate.IsUsed();
    return result;
  }

  ResultCode WholeKey(ResultCode without_key) {
    bool has_conditions;
    if (ResultCode result = Conditions(false, true, has_conditions)) return result;
    return has_conditions ? kSuccess : without_key;
  }

  // ---- Joins and computed fields

  ResultCode MissingField(const char16_t* name) {
    ErrAddPrgErrToErrorListV(nullptr, kMessageNoField, true, kNameNotFound, kLevelError, u"BuildSqlCommand",
                             kObjectGroup, group_, name, group_->GetNamePsz());
    return kNameNotFound;
  }

  static const char16_t* AliasOf(const _JoinDefS& join) { return *join.alias ? join.alias : join.join_table; }

  ResultCode SpicedColumns(Separator& separate) {
    if (!group_spicing_) return kSuccess;
    ResultCode result = kSuccess;
    for (const _JoinDefS& join : ItemsOf<_JoinDefS>(group_spicing_->joins)) {
      for (const _DestFldS& destination : ItemsOf<_DestFldS>(join.destinations)) {
        if (!destination.name[0]) continue;
        const _FldS* field = group_->FindFldH(destination.name);
        if (!field) {
          result = MissingField(destination.name);
          continue;
        }
        separate();
        Qualifier(AliasOf(join));
        Name(group_->CnvColNameToPhysPsz(join.join_table, field->column));
      }
    }
    for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(group_spicing_->computed_fields)) {
      separate();
      Computation(computed);
    }
    return result;
  }

  bool IsAliasOfComputation(Text name) const {
    for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(group_spicing_->computed_fields)) {
      if (*computed.alias && EqualNoCase(computed.alias, name)) return true;
    }
    return false;
  }

  void Computation(const _ComputedFldS& computed) {
    text_ += computed.expression;
    if (*computed.alias || !IsAliasOfComputation(computed.destination)) {
      text_ += u" AS ";
      Name(*computed.alias ? computed.alias : computed.destination);
      return;
    }
    char16_t name[kMostFieldName + 12];
    uint32_t number = 0;
    do {
      platform::FormatText(name, std::size(name), u"%s_%d", +computed.destination, ++number);
    } while (IsAliasOfComputation(name));
    text_ += u" ";
    text_ += name;
  }

  ResultCode SpicedDestinations(Separator& separate) {
    if (!group_spicing_) return kSuccess;
    ResultCode result = kSuccess;
    const auto write = [&](const char16_t* name) {
      if (!group_->FindFldH(name)) result = MissingField(name);
      separate();
      Bind(group_->GetNamePsz(), name);
    };
    for (const _JoinDefS& join : ItemsOf<_JoinDefS>(group_spicing_->joins)) {
      for (const _DestFldS& destination : ItemsOf<_DestFldS>(join.destinations)) {
        if (destination.name[0]) write(destination.name);
      }
    }
    for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(group_spicing_->computed_fields))
      write(computed.destination);
    return result;
  }

  // Writes a column of a join. One that the repository does not list has the same name in the database.
  void JoinColumn(const char16_t* qualifier, const char16_t* table, const char16_t* column) {
    Qualifier(qualifier);
    Name(PrgCnvColToPhysNamePsz(ModGetSysNamePsz(group_->GetModH()), table, column));
  }

  void Joins() {
    if (!group_spicing_) return;
    for (const _JoinDefS& join : ItemsOf<_JoinDefS>(group_spicing_->joins)) {
      if (Expect(join.type < std::size(kJoinWords) ? kSuccess : kBadParameter, kUnknownJoinType))
        text_ += kJoinWords[join.type];
      Name(join.join_table);
      if (*join.alias) {
        text_ += u" ";
        Name(join.alias);
      }
      if (join.type == kJoinCross) continue;
      text_ += u" ON ";
      const char16_t* aliased = group_->FindTblNameFromAliasPsz(join.source_table);
      Separator separate(text_, u"", u" AND ");
      for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns)) {
        separate();
        JoinColumn(join.source_table, aliased ? aliased : join.source_table, pair.source_column);
        text_ += u"=";
        JoinColumn(AliasOf(join), join.join_table, pair.join_column);
      }
    }
  }

  _CardGrpS* card_group_;
  KXGrp* group_;
  const char16_t* ancestors_;
  const char16_t* table_ = nullptr;
  _DbConnectS* connection_ = nullptr;
  const _GrpSqlSpicingInfoS* group_spicing_ = nullptr;
  const _CardGrpSqlSpicingS* card_spicing_ = nullptr;
  DynArrayPsz<32> key_columns_;
  StringBuilder text_{kUsualStatementLength};
};

}  // namespace

ResultCode CardBuildSqlCmdOfGrpF(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors,
                                 bool qualify, bool own_key, bool selective, char16_t** select,
                                 char16_t** insert, char16_t** update, char16_t** remove) {
  for (char16_t** text : {select, insert, update, remove}) {
    if (text) *text = nullptr;
  }
  Builder sql(card_group, group, ancestors, true);
  ResultCode result = sql.Obstacle();
  if (!result)
    result = sql.BuildStatement(kSpicingSelect, select, [&] { return sql.Select(qualify, own_key); });
  if (!result) result = sql.BuildStatement(kSpicingInsert, insert, [&] { return sql.Insert(); });
  const auto is_written = [&](_FldS& field) { return !selective || FldIsValChgB(&field); };
  if (!result) result = sql.BuildStatement(kSpicingUpdate, update, [&] { return sql.Update(is_written); });
  if (!result) result = sql.BuildStatement(kSpicingDelete, remove, [&] { return sql.Delete(); });
  return result;
}

ResultCode rowsets::BuildUpdate(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors,
                                const FieldSet& fields, char16_t** update) {
  Builder sql(card_group, group, ancestors, false);
  if (ResultCode result = sql.Obstacle()) return result;
  const auto is_set = [&](const _FldS& field) { return std::ranges::find(fields, &field) != fields.end(); };
  return sql.Build(update, [&] { return sql.Update(is_set); });
}

ResultCode rowsets::BuildKeyUpdate(_CardGrpS& card_group, const KXGrp& moved, std::u16string& text) {
  const std::u16string masters = cards::AncestorList(card_group);
  Builder sql(&card_group, card_group.group->GetNamePsz(), masters.c_str(), false);
  if (ResultCode result = sql.Obstacle()) return result;
  char16_t* built = nullptr;
  const ResultCode result = sql.Build(&built, [&] { return sql.UpdateKeyOf(moved); });
  text = TextOrEmpty(built);
  if (built) MemFreeF(built);
  return result;
}

ResultCode CardBuildWhereClauseF(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors,
                                 bool qualify, bool own_key, bool with_spicing, char16_t** clause) {
  if (!clause) return kBadParameter;
  *clause = nullptr;
  Builder sql(card_group, group, ancestors, with_spicing);
  if (ResultCode result = sql.Obstacle()) return result;
  return sql.Build(clause, [&] { return sql.Where(qualify, own_key); });
}

ResultCode CardBuildOrderByClauseF(_CardGrpS* card_group, const char16_t* group, const char16_t* ancestors,
                                   bool qualify, bool with_spicing, char16_t** clause) {
  if (!clause) return kBadParameter;
  *clause = nullptr;
  Builder sql(card_group, group, ancestors, with_spicing);
  if (ResultCode result = sql.Obstacle()) return result;
  return sql.Build(clause, [&] { return sql.OrderBy(qualify); });
}
