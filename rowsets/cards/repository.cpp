// The cards of a module from the repository: the rows of MODCARD, then those of MODCARDGRP.
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "rowsets/cards/registry.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mod.h"

using namespace cards;

namespace {

using siblings::DbText;
using Number = DbNumber<12>;

constexpr uint32_t kCardNotMade = Place(Module::carddef, 10), kBadCardAttributes = Place(Module::carddef, 11);
constexpr uint32_t kNoFather = Place(Module::cardgrp, 10), kCardGroupNotMade = Place(Module::cardgrp, 11),
                   kBadCardGroupAttributes = Place(Module::cardgrp, 12),
                   kBadSpicing = Place(Module::cardgrp, 13);
// The numbers of places, to be used with the source module of a row.
enum : uint16_t { kNotBound = 20, kNotDefined, kNotExecuted, kNotFetched, kNotClosed };

// One row is a buffer used again for each fetch, so AddCard has to hand on or copy whatever it
// needs before it returns.
struct CardRow {
  static constexpr Module kSource = Module::carddef;
  static constexpr char16_t kQuery[] =
      u"SELECT CARDNAME,CARDOPT,ATTRSVAL,CARDNAMECASE,CLASSNAME FROM MODCARD WHERE APPSYSTNAME=:1 AND "
      u"MODNAME=:2 ORDER BY CARDNAME";

  // The arguments stand in the order of the SELECT list, not of the members: CARDNAMECASE is the
  // fourth column and so lands in name_as_written. A column added to the query needs the same
  // place here.
  ResultCode DefineIn(RepositoryQuery& query) {
    return query.DefineAll(name, delete_optimization, attributes, name_as_written, class_name);
  }

  DbText<kMostCardName> name, name_as_written;
  Number delete_optimization;
  DbText<255> attributes;
  DbText<kMostCardClassName> class_name;
};

// The rows come sorted by card and then by CARDGRPID. FindFather searches only the card groups
// made so far, so a father needs a lower number than its children.
struct CardGroupRow {
  static constexpr Module kSource = Module::cardgrp;
  static constexpr char16_t kQuery[] =
      u"SELECT CARDNAME,CARDGRPID,GRPNAME,FATHERCARDGRPID,GRPTYPE,GRPINSTOPT,DELAYREADING,SQLCACHEOPT,"
      u"DATACACHESIZE,DELCACHESIZE,ISPKBROKEN,AUTOINCMODE,SEQNAME,ATTRSVAL,CLASSNAME,DMLCMD FROM MODCARDGRP "
      u"WHERE APPSYSTNAME=:1 AND MODNAME=:2 ORDER BY CARDNAME,CARDGRPID";

  // Sixteen columns are matched to the members by position alone. Swapping two numbers here would
  // still compile and would mix up their settings.
  ResultCode DefineIn(RepositoryQuery& query) {
    return query.DefineAll(card_name, id, group_name, father_id, type, options, delayed, sql_cache_option,
                           cache_size, deleted_cache_size, key_broken, auto_increment_mode, sequence_name,
                           attributes, class_name, spicing);
  }

  DbText<kMostCardName> card_name, group_name, sequence_name;
  Number id, father_id, type, options, delayed, sql_cache_option, cache_size, deleted_cache_size, key_broken,
      auto_increment_mode;
  DbText<255> attributes;
  DbText<80> class_name;
  DbText<32766> spicing;
};

// Hands the module's rows to `take`, until it returns a failure.
template <class Row, class Take>
ResultCode ReadRows(_ModuleS* module, const char16_t* system, const char16_t* module_name, Take take) {
  // The name doubles as the test of the handle: a module without one counts as a bad handle.
  if (!ModGetNamePsz(module)) return kBadHandle;
  // The row lives on the heap because a card group's row contains a DbText<32766>, which is large
  // for a stack. The nothrow form turns a lack of memory into a result code.
  const std::unique_ptr<Row> row(new (std::nothrow) Row);
  if (!row) return kOutOfMemory;
  KeyText<kMostModuleName> system_key, module_key;
  // A name from the caller goes before the module's own. The rows of one module can thus be read
  // into another, since the records are made in `module` either way.
  system_key.Set(system ? system : ModGetSysNamePsz(module));
  module_key.Set(module_name ? module_name : ModGetNamePsz(module));

  RepositoryQuery query(Place(Row::kSource, kNotClosed));
  if (query.Open(Row::kQuery)) return kSqlParseError;
  // The second bind is tried only after the first succeeded, so the one check below covers both.
  ResultCode result = query.Bind(u":1", system_key.text);
  if (result == kSuccess) result = query.Bind(u":2", module_key.text);
  if (!Expect(result, Place(Row::kSource, kNotBound))) return result;
  result = row->DefineIn(query);
  if (!Expect(result, Place(Row::kSource, kNotDefined))) return result;
  if ((result = query.Execute(Place(Row::kSource, kNotExecuted)))) return result;

  // A failure of `take` ends the reading at once and is passed on as it is, without a report from
  // here.
  while ((result = DbFetchF(query)) == kSuccess) {
    if ((result = take(*row))) return result;
  }
  // Running out of rows is the normal end, so a module without rows gives success too.
  if (result == kNotFound) return kSuccess;
  ReportAndBreak(result, Place(Row::kSource, kNotFetched));
  return result;
}

// A taken name is no failure: the user is told, the flag is set, the row is skipped and the
// reading goes on. Other failures to make the card end it.
ResultCode AddCard(_ModuleS* module, CardRow& row, bool* duplicate) {
  const char16_t* name = (row.name_as_written.IsBlank() ? row.name : row.name_as_written).Cut();
  _CardDefS* card;
  const ResultCode result = CardDefCreateCardF(module, name, kDeleteByStatement, &card);
  if (result == kAlreadyExists) {
    ShowDefinedTwice(module, name);
    if (duplicate) *duplicate = true;
    return kSuccess;
  }
  if (!Expect(result, kCardNotMade)) return result;
  CardDefSetClassNameF(card, row.class_name.Cut());
  // Only the two low bits of this column matter. Their fourth value has no meaning, and the setter refuses
  // it.
  CardDefSetDeleteOptimizationF(card, row.delete_optimization.Value() % 4);
  // The result of this check is dropped on purpose of control flow: attributes that can't be
  // parsed are reported, but the card stays and the next row is read.
  Expect(AttrParseListF(&card->attributes, row.attributes.Cut()), kBadCardAttributes);
  return kSuccess;
}

// Returns the card group with that number in the repository. Null for the root, and after a report.
_CardGrpS* FindFather(const _CardDefS& card, uint32_t id) {
  if (id == 0) return nullptr;
  // Numbers are compared within one card only, so two cards can both have a card group 1.
  for (_CardGrpS& card_group : TreeOf(card.root)) {
    if (card_group.repository_id == id) return &card_group;
  }
  ReportAndBreak(kNotFound, kNoFather, u"Card=%s FATHERCARDGRPID=%u", {card.name, id});
  return nullptr;
}

ResultCode AddCardGroup(_ModuleS* module, CardGroupRow& row) {
  // A row whose card isn't found in the module is skipped as a success, so one such card doesn't
  // stop the card groups of the others.
  _CardDefS* card = CardDefModFindCardH(module, row.card_name.Cut());
  if (!card) return kSuccess;
  _CardGrpS* card_group;
  // The field group is given by its name, with null for its handle, as a row holds no handles.
  const ResultCode result = CardGrpExCreateCardGrpF(
      card, FindFather(*card, row.father_id.Value()), nullptr, row.group_name.Cut(), row.class_name.Cut(),
      row.type.Value(), row.options.Value(), row.delayed.Value(), row.key_broken.Value() != 0, false,
      row.cache_size.Value(), row.deleted_cache_size.Value(), nullptr, row.sql_cache_option.Value(),
      row.auto_increment_mode.Value(), row.sequence_name.Cut(), 0, &card_group);
  if (!Expect(result, kCardGroupNotMade)) return result;
  // Later rows depend on this number. If this row has CARDGRPID 1, a following row with
  // FATHERCARDGRPID 1 finds its father only because the 1 is stored here.
  card_group->repository_id = row.id.Value();
  // From here on the card group exists, so a failure in its attributes or its spicing is reported
  // without undoing it or ending the reading.
  Expect(AttrParseListF(&card_group->attributes, row.attributes.Cut()), kBadCardGroupAttributes);
  Expect(CardGrpParseSqlSpicingXmlF(card_group, row.spicing.Cut()), kBadSpicing);
  return kSuccess;
}

}  // namespace

// The first owner is looked up by the card's name alone, so the message can show the system and
// module of both definitions. The name must therefore still be taken when this is called.
void cards::ShowDefinedTwice(_ModuleS* module, const char16_t* name) {
  _ModuleS* first = CardDefGetModuleH(CardDefFindCardH(name));
  ShowMessage(kMessageCardDefinedTwice, {name, ModGetSysNamePsz(module), ModGetNamePsz(module),
                                         ModGetSysNamePsz(first), ModGetNamePsz(first)});
}

// This has to run before CardGrpReadFromVltF for the same module, since card groups are attached
// to cards that exist already.
ResultCode CardDefReadFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                               bool* duplicate) {
  if (duplicate) *duplicate = false;
  return ReadRows<CardRow>(module, system, module_name,
                           [&](CardRow& row) { return AddCard(module, row, duplicate); });
}

// Rows of card groups raise no duplicates, so the flag is only cleared here.
ResultCode CardGrpReadFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                               bool* duplicate) {
  if (duplicate) *duplicate = false;
  return ReadRows<CardGroupRow>(module, system, module_name,
                                [&](CardGroupRow& row) { return AddCardGroup(module, row); });
}
