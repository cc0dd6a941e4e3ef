// The four statements that a card group keeps, the clauses of its SELECT, and its spicing.
#include "fields/sql/spicing_texts.h"
#include "foundation/text/text_block.h"
#include "rowsets/cards/registry.h"
#include "siblings/xml.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/strcnv.h"
#include "zqkrnl/strsql.h"

using namespace cards;

namespace {

// ---- Clauses

ResultCode CheckSelect(_CardGrpS* card_group) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  // The clause functions work on the text of the SELECT, so a card group without one is in the
  // wrong mode for them, though its handle is good.
  return card_group->statements[kSpicingSelect] ? kSuccess : kBadMode;
}

ResultCode GetClause(_CardGrpS* card_group, char16_t* (*get)(const char16_t*), char16_t** clause) {
  // The output is cleared before the checks, so that a caller who ignores the result finds null
  // and not an old pointer.
  if (clause) *clause = nullptr;
  if (ResultCode result = CheckSelect(card_group)) return result;
  if (clause) *clause = get(card_group->statements[kSpicingSelect]);
  return kSuccess;
}

// Shared by the four setters. `set` builds a whole new SELECT from the old one and the clause, and
// `without_text` is what its null means for that clause.
ResultCode SetClause(_CardGrpS* card_group, char16_t* (*set)(const char16_t*, const char16_t*),
                     const char16_t* clause, ResultCode without_text) {
  if (ResultCode result = CheckSelect(card_group)) return result;
  char16_t*& select = card_group->statements[kSpicingSelect];
  char16_t* changed = set(select, clause);
  // Nothing has been changed up to here, so a failure leaves the card group with its old SELECT.
  if (!changed) return without_text;
  // The old text is freed only after the new one is complete, since `set` reads from it.
  ReplaceBlock(select, changed);
  return kSuccess;
}

// ---- Spicing

// The XML elements of the texts, in the order of _SpicingTextE.
constexpr std::u16string_view kSpicingElements[] = {u"SelectCmd", u"InsertCmd", u"UpdateCmd",
                                                    u"DeleteCmd", u"OrderBy",   u"Where"};

// Takes the children of the reader's current element. The texts go to `room`, which is as long as the
// document, so that all of them fit.
bool ParseSpicing(XmlInterface& xml, std::span<char16_t> room, _CardGrpSqlSpicingS& spicing) {
  while (xml.SelectElemB()) {
    char16_t word[33];
    if (!xml.ReadNameB(word, std::size(word))) return false;
    const size_t which = IndexOfName(kSpicingElements, word);
    // A name that isn't in the list gives kSpicingTexts as its index. One such element refuses the
    // whole document.
    if (which == kSpicingTexts) return false;
    if (which == kSpicingWhere) {
      // A Where element must have this attribute. Any word but True, in whatever case, means that
      // the clause doesn't replace the other.
      if (!xml.ReadAttrB(u"Replace", word, std::size(word))) return false;
      spicing.replaces_where = platform::EqualNoCase(word, u"True");
    }
    xml.ReadTextB(room.data(), static_cast<uint32_t>(room.size()));
    const std::u16string_view text = room.data();
    // An empty Where counts as no text, unless it replaces: then the empty text is kept, since it
    // says that there is to be no condition. The other elements keep an empty text as a text.
    const bool adds_nothing = which == kSpicingWhere && text.empty() && !spicing.replaces_where;
    spicing.texts[which] = adds_nothing ? nullptr : text.data();
    // The texts lie one behind the other in the room, each with its terminator. After a text of 3
    // characters, the next one starts 4 places further on.
    room = room.subspan(text.size() + 1);
    if (!xml.LeaveElemB()) return false;
  }
  return true;
}

// The parsed texts point into `room`, which is freed on return. Only the copy made at the end may
// leave this function.
ResultCode SpicingFromXml(std::u16string_view xml, _CardGrpSqlSpicingS*& spicing) {
  uint32_t bytes;
  const OwnedBlock<char16_t> room(NewText(uint64_t{xml.size()}));
  // The reader is given UTF-8. It is declared after this buffer and so is destroyed before it.
  const OwnedBlock<char> utf8(StrCnvUTF16ToUTF8Psz(xml.data(), static_cast<uint32_t>(xml.size()), &bytes));
  if (!room || !utf8) return kOutOfMemory;
  XmlInterface::Owner reader;
  if (ResultCode result = XmlInterface::CreateReaderFromMemF(utf8.get(), bytes, false, &reader))
    return result;
  _CardGrpSqlSpicingS parsed = {};
  // The first SelectElemB enters the outermost element, whose name isn't checked. ParseSpicing
  // then takes its children.
  if (!reader->SelectElemB() || !ParseSpicing(*reader, {room.get(), xml.size() + 1}, parsed))
    return kBadParameter;
  spicing = CopySpicing(parsed);
  return spicing ? kSuccess : kOutOfMemory;
}

}  // namespace

ResultCode cards::BuildStatements(_CardGrpS& card_group, bool qualify) {
  // The old texts go first, so a failure below leaves this card group with no statements rather
  // than outdated ones.
  ForgetStatements(card_group);
  // These names are references to the card group's own pointers, in the order of the array, so the
  // call below fills the record directly.
  auto& [select, insert, update, remove] = card_group.statements;
  ResultCode result =
      CardBuildSqlCmdOfGrpF(&card_group, GroupNameOf(card_group), AncestorList(card_group).c_str(), qualify,
                            false, false, &select, &insert, &update, &remove);
  if (result != kSuccess) return result;
  const _GrpSqlSpicingInfoS* of_group = card_group.group ? card_group.group->GetSqlSpicingInfoPt() : nullptr;
  card_group.given_statements = 0;
  for (uint32_t i = 0; i < std::size(card_group.statements); ++i) {
    // A statement counts as given when the card group or its field group has a text for it. Texts
    // for SELECT and UPDATE, numbers 0 and 2, give 1 + 4 = 5. OrderBy and Where lie beyond the
    // four statements and set no bit.
    if ((card_group.spicing && card_group.spicing->texts[i]) || (of_group && of_group->texts[i]))
      card_group.given_statements |= 1 << i;
  }
  for (_CardGrpS& child : ChildrenOf(card_group)) {
    const ResultCode of_child = BuildStatements(child, qualify);
    // The first failure is kept while the remaining children are still built.
    if (result == kSuccess) result = of_child;
  }
  return result;
}

// The texts handed out still belong to the card group. They hold until its statements are built or
// set again, and the caller must not free them. Outputs that are null are left out.
ResultCode CardGrpGetSqlCmdF(_CardGrpS* card_group, _DbConnectS** connection, uint32_t* cache_option,
                             const char16_t** select, const char16_t** insert, const char16_t** update,
                             const char16_t** remove) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  if (connection) *connection = card_group->connection;
  if (cache_option) *cache_option = card_group->settings.sql_cache_option;
  if (select) *select = card_group->statements[kSpicingSelect];
  if (insert) *insert = card_group->statements[kSpicingInsert];
  if (update) *update = card_group->statements[kSpicingUpdate];
  if (remove) *remove = card_group->statements[kSpicingDelete];
  return kSuccess;
}

// Bit i of the mask selects statement i, so 5 replaces SELECT and UPDATE and leaves the other two
// alone. A selected statement whose text is null is removed.
ResultCode CardGrpSetSqlCmdF(_CardGrpS* card_group, uint32_t mask, const char16_t* select,
                             const char16_t* insert, const char16_t* update, const char16_t* remove) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  const char16_t* const texts[] = {select, insert, update, remove};
  OwnedBlock<char16_t> old_texts[std::size(texts)];  // any of them may be among the new ones
  for (uint32_t i = 0; i < std::size(texts); ++i) {
    if (!(mask & 1 << i)) continue;
    char16_t* copy = texts[i] ? NewText(texts[i]) : nullptr;
    // The old block is parked until the function returns, so a text that a later round copies from
    // it is still there.
    old_texts[i].reset(std::exchange(card_group->statements[i], copy));
    card_group->given_statements |= 1 << i;
    if (texts[i] && !copy) return kOutOfMemory;
  }
  return kSuccess;
}

ResultCode CardGrpGetSelSelectF(_CardGrpS* card_group, char16_t** clause) {
  return GetClause(card_group, StrGetSelectClausePsz, clause);
}
ResultCode CardGrpGetSelIntoF(_CardGrpS* card_group, char16_t** clause) {
  return GetClause(card_group, StrGetIntoClausePsz, clause);
}
ResultCode CardGrpGetSelWhereF(_CardGrpS* card_group, char16_t** clause) {
  return GetClause(card_group, StrGetWhereClausePsz, clause);
}
ResultCode CardGrpGetSelOrderByF(_CardGrpS* card_group, char16_t** clause) {
  return GetClause(card_group, StrGetOrderByPsz, clause);
}

// For this clause and for INTO, a null from the text function is returned as kBadMode. For WHERE
// and ORDER BY it is kOutOfMemory.
ResultCode CardGrpSetSelSelectF(_CardGrpS* card_group, const char16_t* clause) {
  return SetClause(card_group, StrSetSelectClausePsz, clause, kBadMode);
}
ResultCode CardGrpSetSelIntoF(_CardGrpS* card_group, const char16_t* clause) {
  return SetClause(card_group, StrSetIntoClausePsz, clause, kBadMode);
}
ResultCode CardGrpSetSelWhereF(_CardGrpS* card_group, const char16_t* clause) {
  return SetClause(card_group, StrSetWhereClausePsz, clause, kOutOfMemory);
}
ResultCode CardGrpSetSelOrderByF(_CardGrpS* card_group, const char16_t* clause) {
  return SetClause(card_group, StrSetOrderByPsz, clause, kOutOfMemory);
}

_CardGrpSqlSpicingS* cards::CopySpicing(const _CardGrpSqlSpicingS& spicing) {
  auto* copy = NewSpicing<_CardGrpSqlSpicingS>(spicing.texts, TrailingBlanks::kKeep);
  // The flag isn't one of the texts, so it has to be carried over separately. Without this line a
  // replacing Where would turn into an added one.
  if (copy) copy->replaces_where = spicing.replaces_where;
  return copy;
}

ResultCode CardGrpParseSqlSpicingXmlF(_CardGrpS* card_group, const char16_t* xml) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  _CardGrpSqlSpicingS* spicing = nullptr;
  // Null or empty XML is the way to remove the spicing: it succeeds and leaves `spicing` null.
  const ResultCode result = TextOrEmpty(xml).empty() ? kSuccess : SpicingFromXml(xml, spicing);
  // This runs after a failed parse too, so bad XML also takes away the former spicing. The
  // statements aren't rebuilt here.
  ReplaceBlock(card_group->spicing, spicing);
  return result;
}

// The result is the card group's own block, which the next call of CardGrpParseSqlSpicingXmlF
// frees.
_CardGrpSqlSpicingS* CardGrpGetSqlSpicingInfoPt(_CardGrpS* card_group) {
  return MemberOf(card_group, &_CardGrpS::spicing);
}
