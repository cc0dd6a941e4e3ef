// Reads whole cards from the database, and writes them. A card lives as long as its root does, so that after
// anything that raises events a reference to the root tells of both.
#include "rowsets/cards/registry.h"
#include "rowsets/lines/visiting.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strsql.h"

using namespace cards;

namespace {

constexpr uint32_t kRootNotSelected = Place(Module::cardinst, 10),
                   kKeyNotCopied = Place(Module::cardinst, 11), kNoLineForKey = Place(Module::cardinst, 12);

// The shape a caller needs the root to have: kRecord asks for a vertical root, kList for one that
// is not, and kAny takes both.
enum class Root { kAny, kRecord, kList };

// Tells apart three reasons why a card cannot be used: no root gives kBadHandle, a root of the
// wrong shape kBadParameter, and a definition whose statements were not built kSqlCommandNotFound.
// With kList and a vertical root, for instance, the comparison is true != false, so the call is
// refused.
ResultCode CheckReady(_CardInstS* card, Root wanted) {
  const _GrpInstS* root = CardInstGetRootGInstH(card);
  if (!root) return kBadHandle;
  if (wanted != Root::kAny && root->IsVertical() != (wanted == Root::kRecord)) return kBadParameter;
  return CardDefIsSqlCmdBuiltB(card->definition) ? kSuccess : kSqlCommandNotFound;
}

// Copies the root's record into the card's key copy, if it has one. The root is active then.
void RefreshKeyCopy(const InstanceRef& root) {
  if (!root || !root.Get()->card_instance->key_copy) return;
  // Selecting can raise events whose handlers delete the root, so the reference is tested once
  // more after it, and the key copy is fetched afresh below instead of being kept from the first
  // test.
  if (!Expect(GinstSelGInstF(root.Get()), kRootNotSelected) || !root) return;
  if (_GrpInstS* key_copy = root.Get()->card_instance->key_copy)
    Expect(VinstSaveGrpValF(key_copy->Storage(), key_copy->StoredLine(), {}), kKeyNotCopied);
}

// ---- Reading

ResultCode ReadTree(const InstanceRef& root, bool append, bool show_errors) {
  // Callers empty the card before they come here, and the events of that may have ended the root.
  // So this test must stay ahead of the first use of the card.
  if (!root) return kBadHandle;
  _CardInstS& card = *root.Get()->card_instance;
  ResultCode result;
  {
    // The inner block ends the delay scope before the key copy is refreshed, so that the scope
    // covers the read alone.
    const DelayScope delay(card, card.delays_reads);
    result = GinstReadCardF(root.Get(), append, show_errors);
  }
  // Done whatever the read returned. RefreshKeyCopy does nothing if the root has gone meanwhile.
  RefreshKeyCopy(root);
  return result;
}

// Gives the card group's SELECT another WHERE clause until the end of the scope, and then puts the former
// text back.
class TemporaryWhere {
 public:
  // Swaps the changed text into the card group and keeps the former one in original_. If no
  // changed text could be made, the statement stays as it was and is_in_force() is false.
  TemporaryWhere(_CardGrpS& card_group, const char16_t* clause) : card_group_(&card_group) {
    char16_t*& select = card_group.statements[kSpicingSelect];
    if (char16_t* changed = StrSetWhereClausePsz(select, clause))
      original_.reset(std::exchange(select, changed));
  }
  ~TemporaryWhere() {
    // The read in between may have deleted the card group, so the pointer is checked before
    // anything is written through it. In that case original_ still owns the former text and frees
    // it.
    if (original_ && CardGrpIsHndValidB(card_group_))
      ReplaceBlock(card_group_->statements[kSpicingSelect], original_.release());
  }
  TemporaryWhere(const TemporaryWhere&) = delete;

  bool is_in_force() const { return original_ != nullptr; }

 private:
  _CardGrpS* card_group_;
  OwnedBlock<char16_t> original_;
};

// Copies the caller's key. Its values may lie in fields, which are about to get another line.
std::vector<std::u16string> CopyKey(const std::vector<_FldS*>& fields, const char16_t* const* key) {
  std::vector<std::u16string> values(fields.size());
  for (size_t i = 0; i < fields.size(); ++i) {
    if (fields[i]->type != kFldRaw) {
      values[i] = key[i];
      continue;
    }
    // A raw value is counted in bytes but held in 16-bit units, so the size is rounded up: 5 bytes
    // need (5 + 1) / 2 = 3 units. Only value_size bytes are copied from the caller.
    values[i].resize((fields[i]->value_size + 1) / sizeof(char16_t));
    memcpy(values[i].data(), key[i], fields[i]->value_size);
  }
  return values;
}

// Puts the key into the fields, from which the SELECT binds it. They must hold a line of the root: any other
// one would take the key as an edit.
ResultCode PutKey(const InstanceRef& root, const std::vector<_FldS*>& fields,
                  const std::vector<std::u16string>& values, bool raw) {
  // If the selection fails because the root was deleted on the way, the answer is kBadHandle and
  // not the code of the selection.
  if (ResultCode result = GinstSelGInstF(root.Get())) return root ? result : kBadHandle;
  // A horizontal root has just been emptied by the caller and has no line that could hold the key,
  // so it gets an empty one first.
  if (GinstGetTypeU(root.Get()) == kHorizontalInstance) {
    const ResultCode result = GinstAppendEmptyLineF(root.Get(), kLineInserted);
    if (!Expect(result, kNoLineForKey)) return result;
  }
  for (size_t i = 0; i < fields.size(); ++i) {
    // Each change of a field may run handlers that delete the root or select another instance.
    // Both are tested before every value, since the next one would otherwise land in a foreign
    // line.
    if (!root) return kBadHandle;
    if (!root.Get()->IsActive()) return kInstanceNotSelected;
    const char16_t* value = values[i].c_str();
    const ResultCode result =
        raw ? FldChgRawValF(nullptr, fields[i], value, true, kReasonTyped)
            : FldSptSetPrgValueF(nullptr, fields[i], 0, value, true, kReasonTyped, false);
    if (result != kSuccess) return result;
  }
  return root.Check();
}

// Returns the clause that asks for the key, together with the application's own condition, if it has one.
std::u16string WithOwnCondition(const _CardGrpSqlSpicingS& spicing, std::u16string key_clause) {
  // The own text may come with or without its WHERE, in upper or lower case. With a key clause K =
  // ? the text "where A = 1 OR B = 2" gives K = ? AND (A = 1 OR B = 2). Without the brackets the
  // OR would let in lines with other keys. A text of blanks adds nothing.
  constexpr std::u16string_view kWhere = u"WHERE ";
  std::u16string_view own = TrimLeft(spicing.texts[kSpicingWhere]);
  if (platform::EqualNoCase(own.substr(0, kWhere.size()), kWhere)) own.remove_prefix(kWhere.size());
  if (TrimRight(own).empty()) return key_clause;
  return key_clause.append(u" AND (").append(own).append(u")");
}

ResultCode ReadByKeyInFields(const InstanceRef& root, bool show_errors) {
  _CardGrpS& card_group = *root.Get()->card_group;
  if (!card_group.statements[kSpicingSelect]) return kSqlCommandNotFound;
  const _CardGrpSqlSpicingS* spicing = card_group.spicing;
  // If the application's text replaces the WHERE clause, the builder is told so by its last flag,
  // and the condition is joined to the key here. Otherwise the clause is used as the builder
  // returns it.
  const bool is_replaced = spicing && spicing->replaces_where && spicing->texts[kSpicingWhere];
  char16_t* built;
  const ResultCode result =
      CardBuildWhereClauseF(&card_group, root.Get()->GroupName(), u"", true, true, !is_replaced, &built);
  if (result != kSuccess) return result;
  const OwnedBlock<char16_t> block(built);
  const std::u16string clause = is_replaced ? WithOwnCondition(*spicing, built) : built;
  const TemporaryWhere where(card_group, clause.c_str());
  // The read is finished before the destructor of where puts the former SELECT back, so the
  // temporary clause holds for this one read.
  return where.is_in_force() ? ReadTree(root, false, show_errors) : kOutOfMemory;
}

// ---- Writing

using Write = ResultCode (*)(_GrpInstS* root, ResultCode* status, bool show_errors);
using Reset = ResultCode (*)(_GrpInstS* root);

// The common course of the insert and both updates. A write reports in two ways, by its return
// value and through status, and the lines are reset only if both are kSuccess. After a failure
// they therefore keep their states, and the user can correct them and write again.
ResultCode WriteAndReset(const InstanceRef& root, Write write, Reset reset, bool show_errors) {
  ResultCode status = kSuccess;
  if (ResultCode result = write(root.Get(), &status, show_errors)) return result;
  if (status != kSuccess) return status;
  // The write itself has succeeded at this point, so a root that was deleted by a handler is no
  // error.
  if (!root || !root.Get()->card_instance->resets_itself) return kSuccess;
  if (ResultCode result = reset(root.Get())) return result;
  // RefreshKeyCopy selects the root, so the selection is recorded before it is called.
  const rowsets::KeptSelection selection(GinstGetGrpH(root.Get()));
  RefreshKeyCopy(root);
  return kSuccess;
}

}  // namespace

ResultCode CardInstReadCardFromDbF(_CardInstS* card, bool append, bool show_errors) {
  // Appending makes sense for a list alone, so a vertical root is refused when append is set.
  if (ResultCode result = CheckReady(card, append ? Root::kList : Root::kAny)) return result;
  const InstanceRef root(card->root);
  const FrozenLineEvents frozen(card->root, kFreezeBoth);
  if (ResultCode result = append ? kSuccess : GinstEmptyGInstF(card->root, false, true)) return result;
  return ReadTree(root, append, show_errors);
}

ResultCode CardInstReadCardFromDbUsingPKF(_CardInstS* card, const char16_t* const* key, uint32_t count,
                                          bool raw, bool show_errors) {
  const InstanceRef root(CardInstGetRootGInstH(card));
  if (!root) return kBadHandle;
  const std::vector<_FldS*> fields = KeyFieldsOf(*card->root->group);
  // Everything that can be refused is refused before the card is emptied, so a wrong key leaves
  // the present lines alone. A card without key fields cannot be read this way, as a count of 0 is
  // refused too.
  if (count != fields.size() || count == 0 || !key || std::count(key, key + count, nullptr) > 0)
    return kBadParameter;
  if (!card->root->card_group->statements[kSpicingSelect]) return kSqlCommandNotFound;
  // Must come before the emptying, since the caller's pointers may lead into the very fields that
  // are emptied.
  const std::vector<std::u16string> values = CopyKey(fields, key);

  const FrozenLineEvents frozen(card->root, kFreezeBoth);
  if (ResultCode result = GinstEmptyGInstF(card->root, false, true)) return result;
  if (ResultCode result = PutKey(root, fields, values, raw)) return result;
  return ReadByKeyInFields(root, show_errors);
}

ResultCode CardInstFetchLinesFromDbF(_CardInstS* card, _FVSqlS* cursor, bool all, bool append) {
  const InstanceRef root(CardInstGetRootGInstH(card));
  if (!root) return kBadHandle;
  if (!DbCanFetchB(cursor)) return kBadParameter;
  // The events belong to a complete fetch; one that takes only part of the lines raises neither. A
  // handler that answers with anything but 0 stops the fetch, and the caller still gets kSuccess.
  if (all && PrgTriggerEventUl(kEventBeforeCardRead, EventObjectOf(*card->root), nullptr) != 0)
    return kSuccess;
  if (!root) return kBadHandle;
  {
    const DelayScope delay(*card, card->delays_reads);
    if (ResultCode result = GinstFetchLinesF(card->root, cursor, all, append)) return result;
  }
  RefreshKeyCopy(root);
  if (!all || !root) return root.Check();
  // The handler's answer becomes the result of the whole call, so a value other than 0 reaches the
  // caller as an error code.
  return static_cast<ResultCode>(PrgTriggerEventUl(kEventAfterCardRead, EventObjectOf(*card->root), nullptr));
}

ResultCode CardInstInsertCardToDbF(_CardInstS* card, bool show_errors) {
  if (ResultCode result = CheckReady(card, Root::kRecord)) return result;
  const InstanceRef root(card->root);
  PrgClearErrorListV();
  // A record that is copied would lose the details that nobody has looked at.
  if (ResultCode result = ReadDelayedParts(*card, *card->root, nullptr, false, true)) return result;
  return WriteAndReset(root, GinstInsertCardF, GinstResetStateOfAllLineF, show_errors);
}

ResultCode CardInstUpdateCardToDbF(_CardInstS* card, bool show_errors) {
  if (ResultCode result = CheckReady(card, Root::kAny)) return result;
  return WriteAndReset(InstanceRef(card->root), GinstUpdateCardF, GinstResetStateOfAllLineF, show_errors);
}

ResultCode CardInstUpdateCardLineToDbF(_CardInstS* card, bool show_errors) {
  if (ResultCode result = CheckReady(card, Root::kAny)) return result;
  // Resets the one line and not all of them. The lambda captures nothing, so that it converts to
  // the plain function pointer that WriteAndReset takes.
  const Reset reset_line = [](_GrpInstS* root) { return GinstResetStateOfALineF(root, true); };
  return WriteAndReset(InstanceRef(card->root), GinstUpdateCardLineF, reset_line, show_errors);
}

ResultCode CardInstDeleteCardFromDbF(_CardInstS* card, uint32_t* answer, bool show_errors) {
  uint32_t refusal = 0;
  // With a local stand-by for the answer, a caller who passes null still gets the test for a
  // refusal below.
  if (!answer) answer = &refusal;
  *answer = 0;
  if (ResultCode result = CheckReady(card, Root::kRecord)) return result;
  const InstanceRef root(card->root);
  if (ResultCode result = GinstDeleteCardF(card->root, answer, show_errors)) return result;
  // What is not deleted stays, with all that was typed.
  return root && card->resets_itself && *answer == 0 ? CardInstEmptyCardF(card, true) : kSuccess;
}
