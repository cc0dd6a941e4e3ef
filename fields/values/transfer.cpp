// Moves values between the two forms of a field or of a whole group, from field to field, and from the clock.
// Here conversions get their states, events and messages.
#include "fields/definitions/group.h"
#include "fields/values/formatted_strings.h"
#include "fields/values/unshown_values.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "resources/messages.h"
#include "siblings/scripts.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strpad.h"

namespace {

constexpr uint32_t kStampNotConverted = Place(Module::FLDSTATE, 20),
                   kSourceNotRead = Place(Module::FLDSTATE, 30), kCopyNotStored = Place(Module::FLDSTATE, 31);

// Returns the bytes that count: those of a text without its trailing blanks.
std::string_view ContentOf(const SlotView& slot) {
  return {static_cast<const char*>(slot.data),
          slot.content == Content::kText ? slot.Text().size() * sizeof(char16_t) : slot.width};
}

// Converts the value. Since it may be saved without a validation, decimals in a whole number are refused
// here, too, and "@" stands for the present moment.
ResultCode ValueToDb(const _FldS& field, const Slot& db) {
  const bool is_now =
      field.Type().Is(kKindDate | kKindTime) && TrimLeft(field.Value().Text()).starts_with(u'@');
  WorkText now(is_now ? field.value_size : 0);
  if (is_now) PutPresentMoment(field.type, now.AsSlot());
  const ResultCode result = ScreenToDb(FormatOf(field), is_now ? now.AsSlot() : field.Value(), db);
  const bool has_decimals =
      !result && field.Type().typing == Typing::kInteger && db.Text().find(u'.') != db.Text().npos;
  return has_decimals ? kInvalidValue : result;
}

// The db form that the field's value gives.
struct MadeDbForm {
  explicit MadeDbForm(const _FldS& field)
      : room(std::max<size_t>(field.db_size, sizeof(_DatePacketS))),
        slot{room.data(), field.db_size, field.Type().db_content} {
    result = ValueToDb(field, slot);
  }
  bool Is(const SlotView& db) const { return result == kSuccess && ContentOf(slot) == ContentOf(db); }

  WorkText room;
  Slot slot;
  ResultCode result;
};

// ---- Plain texts

// Returns whether both forms of the field are the same text.
bool HasOneForm(const _FldS& field) {
  const FieldType& type = field.Type();
  return !type.kinds && type.db_content == Content::kText && field.type != kFldFormattedString &&
         !(field.display_flags & kDispJustification);
}

// Copies a text with its padding, so that nobody has to look for where that begins.
ResultCode CopyText(const SlotView& from, const Slot& to) {
  to.Put({from.Characters(), platform::wcsnlen(from.Characters(), from.width)});
  to.Characters()[to.width] = 0;
  return kSuccess;
}

// ---- To db form

ResultCode ConvertToDb(_FldS& field, Slot db, bool show_failure) {
  field.state |= kValDbValid;
  if (field.stored.KeepsDbForm()) {
    if (db.data == field.db_value) return kSuccess;
    db.Put(field.db_value, field.db_size);
    if (db.content == Content::kText) db.Characters()[db.width] = 0;
    return kSuccess;
  }
  if (HasOneForm(field)) return CopyText(field.Value(), db);

  // Raw data may be longer than a value can be. What the value does not hold stays.
  if (db.content == Content::kBytes) db.width = std::min(db.width, field.value_size);
  const ResultCode result = ValueToDb(field, db);
  if (result == kSuccess || !show_failure) return result;
  ShowMessage(kMessageNotConverted,
              {field.GroupName(), field.name, Discreetly(field, field.Value().Text()).c_str()});
  return kSuccess;
}

// ---- To screen form

// Returns a db value that could not be converted as the message shows it.
std::u16string DescribeDbValue(const _FldS& field, const SlotView& db) {
  if (db.content != Content::kPacket) return Discreetly(field, db.Text());
  _DatePacketS packet;
  memcpy(&packet, db.data, sizeof packet);
  const auto or_zero = [](uint16_t part) { return part == kBlankDatePacket.year ? 0u : part; };
  char16_t date[11];
  DatCnvYMDToDateStrV(or_zero(packet.year), or_zero(packet.month), or_zero(packet.day),
                      EnvGetDefDateFormatU(), date, std::size(date));
  return Discreetly(field, date);
}

std::u16string DescribeUnshownValue(const _FldS& field, const SlotView& db, ResultCode result) {
  constexpr TwoLanguages kNoNumber = {
      u"La valeur '%s' de la base de données ne peut pas être affichée comme nombre dans le champ %s. Elle y "
      u"reste tant que vous n'en tapez pas une autre.",
      u"The value '%s' of the database can't be shown as a number in the field %s. It stays there until you "
      u"type another one."};
  const bool is_number_of_row = field.Type().Is(kKindMasked) && db.data == field.db_value;
  const std::u16string value =
      is_number_of_row ? Discreetly(field, NumberOfRow(field)) : DescribeDbValue(field, db);
  char16_t text[kMostMessageLength + 1];
  if (field.Type().Is(kKindMasked)) {
    FormatInto(text, kNoNumber.Now(), {value.c_str(), field.name});
  } else if (result == kInvalidFieldDate) {
    FormatMessage(kMessageInvalidDate, text, std::size(text), {value.c_str(), field.name, field.GroupName()});
  } else {
    FormatMessage(kMessageNoChoice, text, std::size(text), {value.c_str()});
  }
  return text;
}

ResultCode ConvertToScreen(_FldS& field, const SlotView& db, Transition transition, bool with_event) {
  const FieldRef living(&field);
  const bool is_own = db.data == field.db_value;
  if (is_own) field.stored.KeepDbForm();
  const auto show = [&] {
    const Slot screen = is_own ? field.SameValue() : field.NewValue();
    return HasOneForm(field) ? CopyText(db, screen)
           : is_own          ? ShowDbForm(field, screen)
                             : DbToScreen(FormatOf(field), db, screen);
  };
  ResultCode result = show();
  if (result && MayHaveNewChoices(field)) result = show();
  if (!living) return kBadHandle;
  const auto conclude = [&] {
    if (with_event && living) RaiseFieldEvent(kEventFldDbToValue, field);
    if (living) Apply(field, transition);
  };
  if (result == kSuccess) [[likely]] {
    conclude();
    return kSuccess;
  }
  std::u16string message = UnshownValues::IsNextTold() ? DescribeUnshownValue(field, db, result) : u"";
  conclude();
  UnshownValues::Tell(std::move(message));
  return result;
}

ResultCode LoadValue(_FldS& field, Transition transition, uint32_t events) {
  const FieldRef living(&field);
  ResultCode result = kSuccess;
  if (field.state & kValDbValid) {
    if (!WholeOf(field)) field.stored.DropWhole();
    result = ConvertToScreen(field, field.DbValue(), transition, events & kRaiseFldDbToValue);
  } else {
    field.NewValue().Clear();
  }
  if (events & kRaiseFldAnswerChanged && living) RaiseAnswerChanged(field, kReasonFromDb);
  return result;
}

// ---- Groups

// A group that handlers may delete, and with it the name that the caller gave.
class NamedGroup {
 public:
  explicit NamedGroup(const char16_t* name) : group_(KXGrp::FindGrpPo(name)) {
    if (group_) CopyCut(name_, group_->GetNamePsz());
  }
  KXGrp* Get() const {
    return KXGrp::IsGrpValidB(group_) && std::u16string_view(name_) == group_->GetNamePsz() ? group_
                                                                                            : nullptr;
  }
  void Raise(uint32_t event) const {
    if (Get()) PrgTriggerEventUl(event, name_, nullptr);
  }
  // Visits the group's fields. Returns kNotFound when none of them is in line.
  template <class Visit>
  ResultCode WalkFieldsInLine(Visit visit) const {
    KXGrp* group = Get();
    return FieldsOf(group, kSkipOutOfLine).empty() ? kNotFound : WalkFields(*group, kSkipOutOfLine, visit);
  }

 private:
  KXGrp* group_;
  char16_t name_[kMostFieldName + 1] = {};
};

// ---- Copying

void CopyFormattedString(_VsScrnS* screen, const _FldS& source, const SlotView& value, _FldS& destination) {
  const FieldRef living(&destination);
  WorkText internal(value.width);
  if (!IsBlankValue(source, value)) {
    const std::u16string text =
        value.data == source.value ? TextUnderMask(source) : TextUnderMask(FormatOf(source), value.Text());
    Expect(
        MaskCnvFmtStrToIntF(text.c_str(), internal.data(), source.texts[kInputMaskText], internal.length()),
        kSourceNotRead);
  }
  if (!living) return;
  if (destination.type == kFldRaw) {
    destination.NewValue().Put(internal.Text());
  } else {
    Expect(FldChgValByTypeF(screen, &destination, internal.data(), false, kReasonCaller), kCopyNotStored);
    if (living && FormatOf(destination).MovesPlaces())
      KeepFirstPlace(destination, FirstPlace(UnmovedText(destination, internal.AsSlot())));
  }
}

void CopyValue(_VsScrnS* screen, const _FldS& source, const SlotView& value, _FldS& destination) {
  if (source.type == kFldFormattedString) return CopyFormattedString(screen, source, value, destination);
  const Slot copy = value.data == destination.value ? destination.SameValue() : destination.NewValue();
  if (source.type != kFldRaw) {
    copy.Put(TextForOthers(source, value.Text()));
    if (destination.type != kFldRaw) Justify(destination.display_flags, copy);
  } else if (destination.type == kFldRaw) {
    copy.Put(value.data, value.width);
  } else {
    copy.Put(SlotView{value.data, value.width / 2, Content::kText}.Text());
  }
}

Transition TransitionOfCopy(uint32_t source_state, uint32_t options) {
  constexpr uint32_t kCopiedBits = kValSet | kValValid | kBothChanged | kValTypedOrLoaded;
  if (options & kCopyWithState) return {kCopiedBits, source_state & kCopiedBits};
  if (options & kCopyMergingState) return {~source_state & kValValid, source_state & kValChanged};
  return {kCopiedBits, kValSet | kValTypedOrLoaded | (options & kCopyAsUnchanged ? 0 : kBothChanged) |
                           (options & kCopyAsValid ? kValValid : 0u)};
}

_FldS* FindCounterpart(const KXGrp& group, const _FldS& source, uint32_t options) {
  _FldS* found = nullptr;
  if (!(options & kCopyByColumn)) {
    found = group.FindFldH(source.name);
  } else if (source.column[0]) {
    found = group.FindFldByColNameH(source.column);
  }
  return found && (!(options & kCopyOnlyKeys) || found->Has(kAttrKey)) ? found : nullptr;
}

// ---- Stamping

void Stamp(_FldS& field) {
  const FieldRef living(&field);
  const bool is_moment = field.Type().Is(kKindDate | kKindTime);
  if (is_moment) {
    PutPresentMoment(field.type, field.NewValue());
  } else {
    ShowMessage(kMessageNoDateToStamp, {field.name, field.GroupName()});
  }
  if (living) Expect(FldCnvValToDbValF(&field), kStampNotConverted);
  if (!is_moment || !living) return;
  Apply(field, kStamped);
  AnnounceNewValue(field, kReasonStamped);
}

}  // namespace

// ---- The db form that a field keeps

bool SaysAll(const _FldS& field) {
  if (field.stored.whole()) return false;
  return (HasOneForm(field) && field.db_size <= field.value_size) || MadeDbForm(field).Is(field.DbValue());
}

std::optional<std::u16string> CodeInList(const _FldS& field, const SlotView& db) {
  const ValueFormat format = FormatOf(field);
  WorkText code(field.value_size), whole(field.value_size + kRoomForOneMoreChoice);
  const bool is_listed = DbToScreen(format, db, code.AsSlot()) == kSuccess && !code.Text().empty() &&
                         DbToScreen(format, db, whole.AsSlot()) == kSuccess &&
                         TrimLeft(code.Text()) == TrimLeft(whole.Text());
  return is_listed ? std::optional<std::u16string>(code.Text()) : std::nullopt;
}

bool KeepMeaning(_FldS& field) {
  if (field.stored.KeepsDbForm() || field.type == kFldRaw || HasOneForm(field)) return true;
  if (field.type == kFldFormattedString && !field.texts[kInputMaskText]) return true;
  const FieldRef living(&field);
  const MadeDbForm made(field);
  if (!living) return false;
  if (made.result != kSuccess || made.slot.IsBlank()) return true;
  field.DbValue().Put(made.slot.data, made.slot.width);
  field.stored.KeepDbForm();
  return true;
}

bool ShowsDbForm(const _FldS& field) {
  if (field.type == kFldRaw)
    return std::ranges::equal(field.Value().Bytes(), field.DbValue().Bytes().first(field.value_size));
  WorkText shown(field.value_size);
  ShowDbForm(field, shown.AsSlot());
  if (shown.Text() == field.Value().Text()) return true;
  // Programs may have written a time with other separators.
  return field.Type().db_content == Content::kPacket && MadeDbForm(field).Is(field.DbValue());
}

// Returns a hash of the screen form and the db form, since another value may have looked the same.
static uint32_t HashOfLook(const _FldS& field) {
  const std::hash<std::string_view> hash;
  return static_cast<uint32_t>(31 * hash(ContentOf(field.Value())) + hash(ContentOf(field.DbValue()))) | 1;
}
void NoteLook(_FldS& field) { field.former_look = HashOfLook(field); }

bool IsOverwritten(const _FldS& field) {
  if (!field.stored.KeepsDbForm() || ShowsDbForm(field) || field.former_look == HashOfLook(field))
    return false;
  // A code that the present list lacks goes on standing for its value in a former one.
  return !field.Type().Is(kKindChoice) || MadeDbForm(field).result == kSuccess;
}

void ShowAsUnderThisLocale(_FldS& field) {
  field.stored.KeepDbForm();
  if (MadeDbForm(field).Is(field.DbValue())) return;
  ShowDbForm(field, field.SameValue());
}

// ---- One field

ResultCode FldExCnvValToDbValF(_FldS* field, bool with_event, bool show_failure) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  const ResultCode result = ConvertToDb(*field, field->DbValue(), show_failure);
  if (!with_event || !living) return result;
  const std::string kept(field->stored.KeepsDbForm() ? ContentOf(field->DbValue()) : "");
  RaiseFieldEvent(kEventFldValueToDb, *field);
  // A db form that a handler has changed counts for this conversion only: the next one starts from the value
  // again.
  if (living && field->stored.KeepsDbForm() && ContentOf(field->DbValue()) != kept) field->stored.Write();
  return result;
}

ResultCode FldCnvValToDbValF(_FldS* field) {
  return FldExCnvValToDbValF(field, siblings::SptIsEventEnabledB(kEventFldValueToDb), true);
}

ResultCode FldCnvValToDbDestF(_FldS* field, void* db_value) {
  if (!IsField(field)) return kBadHandle;
  if (!db_value) return kBadParameter;
  const Slot db = {db_value, field->db_size, field->Type().db_content};
  // Keeps the part that no value holds.
  if (db.content == Content::kBytes) db.Put(field->db_value, field->db_size);
  return ConvertToDb(*field, db, true);
}

void FldSetDbValFetchedV(_FldS* field) {
  if (!IsField(field)) return;
  field->state |= kValDbValid;
  field->stored.Load();
}

ResultCode FldExCnvDbValToValF(_FldS* field, bool unchanged, uint32_t events) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  const ResultCode result = LoadValue(*field, unchanged ? kLoaded : kLoadedAsChanged, events);
  if (living) GinstTriggerLineChangedV(nullptr, field);
  return result;
}

ResultCode FldCnvDbValToValF(_FldS* field, bool unchanged) {
  return FldExCnvDbValToValF(field, unchanged, kRaiseFldDbToValue | kRaiseFldAnswerChanged);
}

ResultCode FldCnvDbSourceToValF(const void* db_value, _FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (!db_value) return kBadParameter;
  const FieldRef living(field);
  const ResultCode result =
      ConvertToScreen(*field, SourceSlot(db_value, field->Type().db_content, field->db_size), kLoaded, false);
  if (living) RaiseAnswerChanged(*field, kReasonFromDb);
  return result;
}

// ---- A whole group

ResultCode FldGrpExCnvAllDbValToValF(const char16_t* group_name, uint32_t events) {
  const NamedGroup group(group_name);
  if (events & kRaiseGrpBeforeDbToValue) group.Raise(kEventGrpBeforeDbToValue);
  const ResultCode result = group.WalkFieldsInLine([&](_FldS& field) {
    LoadValue(field, kLoaded, events & kRaiseFldAnswerChanged);
    return kSuccess;
  });
  if (events & kRaiseGrpAfterDbToValue) group.Raise(kEventGrpAfterDbToValue);
  if (const KXGrp* living = group.Get()) GinstTriggerLineChangedV(living->GetActiveGInstH(), nullptr);
  return result;
}

ResultCode FldGrpCnvAllDbValToValF(const char16_t* group) {
  return FldGrpExCnvAllDbValToValF(
      group, kRaiseFldAnswerChanged | kRaiseGrpBeforeDbToValue | kRaiseGrpAfterDbToValue);
}

ResultCode FldGrpExCnvAllValToDbValF(const char16_t* group_name, uint32_t events, bool silent) {
  const NamedGroup group(group_name);
  if (events & kRaiseGrpBeforeValueToDb) group.Raise(kEventGrpBeforeValueToDb);
  const ResultCode result =
      group.WalkFieldsInLine([&](_FldS& field) { return FldExCnvValToDbValF(&field, false, !silent); });
  if (events & kRaiseGrpAfterValueToDb) group.Raise(kEventGrpAfterValueToDb);
  return result;
}

ResultCode FldGrpCnvAllValToDbValF(const char16_t* group) {
  return FldGrpExCnvAllValToDbValF(group, kRaiseGrpBeforeValueToDb | kRaiseGrpAfterValueToDb, false);
}

// ---- Copying

std::u16string_view TextForOthers(const _FldS& field, std::u16string_view shown) {
  const bool is_justified =
      field.type != kFldFormattedString && (field.display_flags & kDispJustification) > kJustifyLeft;
  return is_justified || field.Type().Is(kKindMasked) ? TrimLeft(shown) : shown;
}

ResultCode CopyToField(_VsScrnS* screen, const _FldS& source, const SlotView& value, uint32_t state,
                       _FldS& destination, uint32_t options) {
  const FieldRef living(&destination);
  const bool is_number = AreBothNumbers(source, destination);
  if (is_number && value.data != destination.value) {
    WorkText number(destination.value_size);
    if (!PutNumberOf(source, value.Text(), destination, number.AsSlot())) return kValueTruncated;
    destination.NewValue().Put(number.Text());
  }
  if (!is_number) CopyValue(screen, source, value, destination);
  if (options & kCopyToDbForm && living) {
    if (ResultCode result = FldCnvValToDbValF(&destination)) return result;
  }
  if (!living) return kSuccess;
  Apply(destination, TransitionOfCopy(state, options));
  const ResultCode result = FldDispValF(screen, &destination);
  if (living) AnnounceNewValue(destination, kReasonCaller);
  return result;
}

ResultCode FldCopyFldToFldF(_VsScrnS* screen, _FldS* source, _FldS* destination, uint32_t options) {
  if (!IsField(source) || !IsField(destination)) return kBadHandle;
  return CopyToField(screen, *source, source->Value(), source->state, *destination, options);
}

ResultCode FldGrpCopyAllFldToFldF(_VsScrnS* screen, const char16_t* source_name,
                                  const char16_t* destination_name, uint32_t options) {
  KXGrp* source = KXGrp::FindGrpPo(source_name);
  const NamedGroup destination(destination_name);
  if (!source || !destination.Get()) return kNotFound;
  FrozenLineEvents frozen(destination.Get()->GetActiveGInstH());
  return WalkFields(*source, options & kCopyOnlyKeys ? kOnlyKeys : 0u, [&](_FldS& field) -> ResultCode {
    const KXGrp* group = destination.Get();
    _FldS* counterpart = group ? FindCounterpart(*group, field, options) : nullptr;
    return counterpart ? FldCopyFldToFldF(screen, &field, counterpart, options) : kSuccess;
  });
}

// ---- Stamping

ResultCode FldGrpStampAllStampableFldF(const char16_t* group_name, uint32_t occasions) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  if (FieldsOf(group).empty()) return kNotFound;
  const uint32_t attributes = (occasions & kStampForUpdate ? kAttrStampOnUpdate : 0u) |
                              (occasions & kStampForInsert ? kAttrStampOnInsert : 0u);
  return WalkFields(*group, 0, [&](_FldS& field) {
    if (field.Has(attributes)) Stamp(field);
    return kSuccess;
  });
}
