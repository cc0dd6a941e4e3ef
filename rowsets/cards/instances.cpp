// Card instances: making and deleting them, their properties, and finding lines in their trees.
#include "fields/values/value.h"
#include "rowsets/cards/registry.h"
#include "rowsets/instances/instance.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/strlang.h"

using namespace cards;

namespace {

constexpr uint32_t kKeyCopyNotDeleted = Place(Module::cardinst, 1),
                   kRootNotDeleted = Place(Module::cardinst, 2), kNotFreed = Place(Module::cardinst, 3);

// Makes the root and, for a card that needs it, the key copy. Returns false after a failure; the card may be
// gone then.
bool MakeInstances(_CardInstS& card) {
  const DelayScope delay(card, true);
  _GrpInstS* root = GinstCreateCardRootH(&card, nullptr, nullptr);
  if (!root || !CardInstIsHndValidB(&card)) return false;
  card.root = root;
  if (!card.definition->has_delayed_groups || !root->IsVertical()) return true;

  _GrpInstS* key_copy =
      GinstExCreateGInstH(root->GroupName(), kVerticalInstance, kGinstKeepsDbValues, false, 0, 0, 0);
  if (!key_copy || !CardInstIsHndValidB(&card)) return false;
  card.key_copy = key_copy;
  key_copy->card_instance = &card;
  return true;
}

ResultCode SetFlag(_CardInstS* card, bool _CardInstS::*flag, bool on) {
  if (!CardInstIsHndValidB(card)) return kBadHandle;
  card->*flag = on;
  return kSuccess;
}

// ---- Finding

bool IsOfCard(_CardGrpS* card_group, _CardInstS* card) {
  return CardInstIsHndValidB(card) && CardGrpGetCardDefH(card_group) == card->definition;
}

struct KeyPart {
  std::vector<_FldS*> fields;
  const char16_t* const* values;
  bool screen_form;
};

// Compares a record with a key. The searches of lists find nothing in a record.
ResultCode MatchRecord(_GrpInstS& record, const KeyPart& key) {
  for (size_t i = 0; i < key.fields.size(); ++i) {
    _FldS* field = key.fields[i];
    if (field->type == kFldRaw || !key.values[i]) return kBadParameter;
    WorkText held(field->value_size), converted(field->value_size);
    char16_t* const buffer = held.data();
    if (ResultCode result = GinstExLoadFldValF(&record, 1, 1, &field, &buffer, nullptr)) return result;
    const char16_t* wanted = key.values[i];
    if (!key.screen_form) {
      const uint32_t size = converted.length() + 1;
      if (ResultCode result = FldCnvValFromProgToExtWithFldF(wanted, converted.data(), size, field))
        return result;
      if (!*converted.data() && !TrimRight(wanted).empty()) return kNotFound;  // it has no screen form
      wanted = converted.data();
    }
    if (NameOf(buffer, held.length()) != TrimRight(wanted)) return kNotFound;
  }
  return kSuccess;
}

// Looks for a key in one instance of the tree. `line` is as for GinstFindItemF.
ResultCode FindOnLevel(_GrpInstS& instance, const KeyPart& key, bool display, bool undeleted_only,
                       uint32_t* line) {
  if (instance.IsVertical() || key.fields.empty()) {
    if (line) *line = GinstGetCurLineU(&instance);
    return MatchRecord(instance, key);
  }
  const std::vector<uint32_t> methods(key.fields.size(), kCompareByCode);
  const auto find = undeleted_only ? GinstFindUndelItemF : GinstFindItemF;
  return find(&instance, 1, static_cast<uint32_t>(methods.size()), key.fields.data(), methods.data(),
              key.values, key.screen_form, false, display, line);
}

}  // namespace

// ---- Making and deleting

bool CardInstIsHndValidB(const void* card) { return HasTag(card, &_CardInstS::tag, _CardInstS::kTag); }

_CardInstS* CardInstCreateH(_CardDefS* definition) {
  _CardGrpS* root = CardDefGetRootCardGrpH(definition);
  if (!root || !root->group) return nullptr;
  CardGrpApplyDeleteOptimizationV(root);
  auto* card = static_cast<_CardInstS*>(MemAllocP(sizeof(_CardInstS)));
  if (!card) return nullptr;
  card->tag = _CardInstS::kTag;
  card->definition = definition;
  card->delays_reads = true;
  card->resets_itself = true;
  CardDefAddCardInstF(definition, card);  // comes first: handlers can't change the tree from here on
  if (MakeInstances(*card)) return card;
  CardInstDelCardInstF(card);
  return nullptr;
}

ResultCode CardInstDelCardInstF(_CardInstS* card) {
  if (!CardInstIsHndValidB(card)) return kBadHandle;
  // A sink or handler that runs meanwhile may ask for it once more.
  if (std::exchange(card->is_being_deleted, true)) return kSuccess;
  if (card->key_copy) Expect(GinstDelGInstF(card->key_copy, false), kKeyCopyNotDeleted);
  if (card->root) Expect(GinstDelGInstF(card->root, false), kRootNotDeleted);
  WrpDetachFromWrapperV(&instance_wrappers, card->wrappers);
  CardDefRemoveCardInstF(card->listed_by, card);
  card->tag = 0;
  Expect(MemFreeF(card), kNotFreed);
  return kSuccess;
}

// ---- Properties

_CardDefS* CardInstGetCardDefH(_CardInstS* card) { return MemberOf(card, &_CardInstS::definition); }
_GrpInstS* CardInstGetRootGInstH(_CardInstS* card) { return MemberOf(card, &_CardInstS::root); }
_CardInstS* CardInstGetNextCardInstH(_CardInstS* card) { return MemberOf(card, &_CardInstS::next); }

bool CardInstIsDelayReadingActiveB(_CardInstS* card) { return MemberOf(card, &_CardInstS::delays_reads); }
ResultCode CardInstSetDelayReadingModeF(_CardInstS* card, bool on) {
  return SetFlag(card, &_CardInstS::delays_reads, on);
}

bool CardInstIsAutoResetB(_CardInstS* card) { return MemberOf(card, &_CardInstS::resets_itself); }
ResultCode CardInstSetAutoResetF(_CardInstS* card, bool on) {
  return SetFlag(card, &_CardInstS::resets_itself, on);
}

uint32_t CardInstGetMaxLinesToReadU(_CardInstS* card) {
  return GinstGetMaxLinesToReadU(CardInstGetRootGInstH(card));
}
ResultCode CardInstSetMaxLinesToReadF(_CardInstS* card, uint32_t most_lines) {
  return GinstSetMaxLinesToReadF(CardInstGetRootGInstH(card), most_lines);
}
bool CardInstIsAllLineReadB(_CardInstS* card) { return GinstIsAllLineReadB(CardInstGetRootGInstH(card)); }
ResultCode CardInstResetStateOfAllLineF(_CardInstS* card) {
  return GinstResetStateOfAllLineF(CardInstGetRootGInstH(card));
}
ResultCode CardInstCheckRestrictionF(_CardInstS* card) {
  return GinstCheckRestrictionF(CardInstGetRootGInstH(card));
}
bool CardInstIsModifiedB(_CardInstS* card) {
  return GinstIsGInstOrChildModifiedB(CardInstGetRootGInstH(card));
}
ResultCode CardInstEmptyCardF(_CardInstS* card, bool display) {
  const InstanceRef root(CardInstGetRootGInstH(card));
  if (ResultCode result = GinstEmptyGInstF(root.Get(), true, display)) return result;
  // An unchanged line counts as valid, but nobody has checked these blanks: a required field would pass.
  if (root && root.Get()->IsVertical() && root.Get()->IsActive())
    FldGrpSetAllValidFlagF(root.Get()->GroupName(), false);
  return kSuccess;
}

// ---- Finding

ResultCode CardInstFindItemUsingPKF(_CardInstS* card, _CardGrpS* card_group, uint32_t count,
                                    const char16_t* const* key, bool screen_form, bool display,
                                    bool undeleted_only, _GrpInstS** instance, uint32_t* line) {
  if (instance) *instance = nullptr;
  if (line) *line = 0;
  if (!IsOfCard(card_group, card)) return kBadHandle;
  std::vector<uint32_t> ids;  // from the root down
  uint32_t key_fields = 0;
  for (const _CardGrpS* level = card_group; level; level = level->father) {
    ids.insert(ids.begin(), level->id);
    if (level->group) key_fields += level->group->GetNbOfPrimKeyFldU();
  }
  if (count != key_fields || count == 0 || !key) return kBadParameter;

  InstanceRef found(card->root);
  uint32_t found_line = 0;
  std::span<const char16_t* const> values(key, count);
  for (size_t level = 0; level < ids.size(); ++level) {
    if (level > 0)
      found = InstanceRef(GinstGetChildGInstH(found.Get(), ids[level], found_line, true, !instance));
    if (!found) return kNotFound;
    const KeyPart part = {KeyFieldsOf(*found.Get()->group), values.data(), screen_form};
    if (part.fields.size() > values.size()) return kBadParameter;  // a handler has added a key field
    values = values.subspan(part.fields.size());
    if (ResultCode result =
            FindOnLevel(*found.Get(), part, display, undeleted_only, line ? &found_line : nullptr))
      return result;
  }
  if (instance) *instance = found.Get();
  if (line) *line = found_line;
  return found.Check();
}

_GrpInstS* CardInstGetCurrentGInstH(_CardInstS* card, _CardGrpS* card_group) {
  if (!IsOfCard(card_group, card)) return nullptr;
  if (!card_group->father) return card->root;
  const uint32_t id = card_group->id;
  return GinstGetChildGInstH(CardInstGetCurrentGInstH(card, card_group->father), id, 0, true, false);
}

// ---- Wrappers

void CardInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                              WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&instance_wrappers, kind, create, detach, add_reference, release);
}

void* CardInstGetWrapperObjP(_CardInstS* card, uint32_t kind) {
  return CardInstIsHndValidB(card) ? WrpGetWrapperObjP(card, &instance_wrappers, kind, card->wrappers)
                                   : nullptr;
}
