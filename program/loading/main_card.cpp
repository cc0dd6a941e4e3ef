// The main card: the card that has the name of the program's record group (zqkrnl/prgload.h).
#include "foundation/errors/messages.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "zqkrnl/card.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/prgload.h"

namespace {

// Shows the reason at once and returns the result that tells callers such as Told not to report it
// again.
ResultCode Refuse(uint32_t message, FormatArguments arguments) {
  ShowMessage(message, arguments);
  return kAlreadyShown;
}

// The members get their 0 before the constructor's body runs, although they are declared below it,
// so what the call does not fill in stays 0.
struct Traits {
  explicit Traits(_CardGrpS* card_group) {
    CardGrpGetInfoF(card_group, &type, &options, nullptr, nullptr, nullptr, nullptr, nullptr);
  }
  bool FollowsDatabase() const { return (options & kGinstDbBound) && (options & kGinstKeepsDbValues); }
  uint32_t type = 0, options = 0;
};

// A list without a group passes if its name is empty or $QH1; any other name is refused. A group
// that does exist must be a child of the root, horizontal, bound to the database with its values
// kept, and must not keep deleted lines.
ResultCode CheckList(const char16_t* card, _CardGrpS* root, const char16_t* list) {
  KXGrp* group = KXGrp::FindGrpPo(list);
  if (!group)
    return !*list || std::u16string_view(list) == u"$QH1" ? kSuccess : Refuse(kMessageNoListGroup, {list});
  _CardGrpS* child = CardGrpFindChildH(root, group);
  if (!child) return Refuse(kMessageListIsNoChild, {list, card, PrgGetStdVGrpNamePsz()});
  const Traits traits(child);
  if (traits.type != kHorizontalInstance) return Refuse(kMessageListNotHorizontal, {card, list});
  if (!traits.FollowsDatabase()) return Refuse(kMessageNoLineStates, {card, list});
  return traits.options & kGinstKeepsDeletedLines ? Refuse(kMessageShowsDeletedLines, {card, list})
                                                  : kSuccess;
}

}  // namespace

// A program without a card of that name is no error and simply gets no main card.
ResultCode PrgCreateMainCardF(const _PrgBaseInfoS* base) {
  _PrgInstS* program = CurrentProgram();
  if (!program || !base) return kBadParameter;
  const char16_t* name = base->record_group;
  _CardDefS* card = CardDefFindCardH(name);
  if (!card) return kSuccess;
  _CardGrpS* root = CardDefGetRootCardGrpH(card);
  if (!root || !CardGrpGetGrpH(root)) return Refuse(kMessageNoRoot, {name});

  // Set before the checks below, so it stays set even when one of them refuses the card.
  program->root_group = CardGrpGetGrpH(root)->GetNamePsz();
  const Traits traits(root);
  if (traits.type != kVerticalInstance) return Refuse(kMessageRootNotVertical, {name});
  if (!traits.FollowsDatabase()) return Refuse(kMessageNoLineStates, {name, PrgGetStdVGrpNamePsz()});
  if (ResultCode result = CheckList(name, root, base->list_group)) return result;
  // Created after all checks, so a refused card leaves main_card as it was.
  program->main_card = CardInstCreateH(card);
  return program->main_card ? kSuccess : Refuse(kMessageCardNotCreated, {name});
}

_CardInstS* PrgGetMainCardInstH() { return Program().main_card; }
