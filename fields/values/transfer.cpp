// Values on the move: between the two forms of a field or of a whole group, from field to field, and from the
// clock. Here conversions get their states, events and messages.
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "siblings/scripts.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strpad.h"

namespace {

constexpr uint32_t kStampNotConverted = Place(Module::FLDSTATE, 20),
                   kSourceNotRead = Place(Module::FLDSTATE, 30), kCopyNotStored = Place(Module::FLDSTATE, 31);
constexpr uint32_t kMessageNotConverted = 2, kMessageNoChoice = 24, kMessageInvalidDate = 27,
                   kMessageNoDateToStamp = 68;

// ---- What a screen form does not show: a number too wide for its mask, decimals behind the mask's, a choice
// that the list lacks, an impossible date, the end of a very long text. Saving a record must not wipe it out.

// From the left, where a number or a date soon shows that it is there.
bool IsShownBlank(const _FldS& field) {
  const char16_t* first = field.value;
  while (*first == kBlank) ++first;
  return *first == 0;
}

size_t CountDecimals(std::u16string_view number) {
  const size_t point = number.find(u'.');
  return point == number.npos ? 0 : number.find_last_not_of(u'0') - point;
}

// Whether the mask (or null) shows a number with all its decimals, and nothing that could be read as a part
// of it.
bool ShowsWhole(const char16_t* mask, const char16_t* number) {
  const auto skip_digits = [&] {
    const char16_t* first = number;
    while (platform::iswdigit(*number)) ++number;
    return number - first;
  };
  number += *number == u'-';
  if (skip_digits() == 0) return false;
  number += *number == u'.';
  ptrdiff_t decimals = skip_digits();
  while (*number == kBlank) ++number;
  if (*number || !mask) return !*number;

  while (*mask && *mask != u'.' && *mask != u'_') ++mask;
  for (; *mask && *mask != u'_'; ++mask) decimals -= *mask == u'#';
  return !*mask && decimals <= 0;
}

bool ShowsWholeMoment(const _FldS& field) {
  constexpr uint32_t kMomentLength = 19;
  _DatePacketS packet;
  memcpy(&packet, field.db_value, sizeof packet);
  return field.value_size >= kMomentLength && !IsShownBlank(field) && packet.hour < 24 &&
         packet.minute < 60 && packet.second < 60 && EnvGetDefDateFormatU() != kDayNameYear;
}

bool MayHidePartOfConverted(const _FldS& field) {
  const FieldType& type = field.Type();
  if (field.type == kFldDateTime) return !ShowsWholeMoment(field);
  // The packet of a date holds no time, nor that of a time a date.
  constexpr uint32_t kTimeLength = 8;
  if (field.type == kFldTime) return field.value_size < kTimeLength || IsShownBlank(field);
  if (field.type == kFldDate) return IsShownBlank(field) || EnvGetDefDateFormatU() == kDayNameYear;
  if (type.Is(kKindMasked))
    return IsShownBlank(field) || !ShowsWhole(field.texts[kDisplayMaskText], field.db_value);
  return true;
}

inline bool MayHidePartOfDbValue(const _FldS& field) {
  if (field.Type().kinds) return MayHidePartOfConverted(field);
  if (field.type == kFldFormattedString || field.type == kFldRaw) return field.type != kFldRaw;
  // Justification takes the blanks in front.
  return field.db_size > field.value_size ||
         (field.display_flags & kDispJustification && field.db_value[0] == kBlank);
}

// Whether loading the db form seals it. Decimals beyond the field's are stored as the mask rounds them,
// unless they come from a column (zqkrnl/fldcut.h).
bool IsKeptAsLoaded(const _FldS& field) {
  if (field.whole) return true;
  if (!MayHidePartOfDbValue(field) || field.DbValue().IsBlank()) return false;
  return !field.Type().Is(kKindMasked) || IsShownBlank(field) ||
         CountDecimals(field.DbValue().Text()) <= field.decimals;
}

// The bytes that count: a text's without its trailing blanks.
std::string_view ContentOf(const Slot& slot) {
  return {static_cast<const char*>(slot.data),
          slot.content == Content::kText ? slot.Text().size() * sizeof(char16_t) : slot.width};
}

size_t Fingerprint(const _FldS& field) {
  const std::hash<std::string_view> hash;
  return (hash(ContentOf(field.Value())) * 31 + hash(ContentOf(field.DbValue()))) | 1;
}

// Whether the screen form is just what loading the db form gives, and may hide a part of it.
bool LooksAsLoaded(const _FldS& field) {
  if (!MayHidePartOfDbValue(field) || field.DbValue().IsBlank()) return false;
  WorkText shown(field.value_size);
  ValueFormat format = FormatOf(field);
  format.is_quiet = true;
  DbToScreen(format, field.DbValue(), shown.AsSlot());
  if (shown.Text() == field.Value().Text()) return true;
  if (field.Type().db_content != Content::kPacket || shown.Text().empty()) return false;

  // Programs write a time with other separators.
  const auto read = [&](const Slot& screen, _DatePacketS& packet) {
    return ScreenToDb(format, screen, {&packet, sizeof packet, Content::kPacket}) == kSuccess;
  };
  _DatePacketS loaded, present;
  return read(shown.AsSlot(), loaded) && read(field.Value(), present) &&
         memcmp(&loaded, &present, sizeof loaded) == 0;
}

// `db` may be the field's own.
void PutSealedDbValue(const _FldS& field, const Slot& db) {
  db.Put(field.db_value, ContentOf(field.DbValue()).size() / db.UnitSize());
  if (db.content == Content::kText) db.Characters()[db.width] = 0;
}

// ---- Plain texts

// Whether both forms of the field are the same text.
bool HasOneForm(const _FldS& field) {
  const FieldType& type = field.Type();
  return !type.kinds && type.db_content == Content::kText && field.type != kFldFormattedString &&
         !(field.display_flags & kDispJustification);
}

// With its padding, so that nobody has to look for where that begins.
ResultCode CopyText(const Slot& from, const Slot& to) {
  to.Put(from.data, platform::wcsnlen(from.Characters(), from.width));
  to.Characters()[to.width] = 0;
  return kSuccess;
}

// ---- To db form

ResultCode ConvertToDb(_FldS& field, Slot db, bool show_failure) {
  field.state |= kValDbValid;
  if (IsSealed(field)) {
    PutSealedDbValue(field, db);
    return kSuccess;
  }
  if (HasOneForm(field)) return CopyText(field.Value(), db);

  // Raw data may be longer than a value can be. What the value does not hold stays.
  if (db.content == Content::kBytes) db.width = std::min(db.width, field.value_size);
  const ResultCode result = ScreenToDb(FormatOf(field), field.Value(), db);
  if (result == kSuccess || !show_failure) return result;
  ErrDispVAErrWithResV(kMessageNotConverted, field.GroupName(), field.name,
                       Discreetly(field, field.Value().Text()).c_str());
  return kSuccess;
}

// ---- To screen form

// A db value that could not be converted, for the message.
std::u16string DescribeDbValue(const _FldS& field, const Slot& db) {
  if (db.content != Content::kPacket) return Discreetly(field, db.Text());
  _DatePacketS packet;
  memcpy(&packet, db.data, sizeof packet);
  const auto or_zero = [](uint16_t part) { return part == kBlankDatePacket.year ? 0u : part; };
  char16_t date[11];
  DatCnvYMDToDateStrV(or_zero(packet.year), or_zero(packet.month), or_zero(packet.day),
                      EnvGetDefDateFormatU(), date, std::size(date));
  return Discreetly(field, date);
}

ResultCode ConvertToScreen(_FldS& field, const Slot& db, Transition transition, bool with_event) {
  const FieldRef living(&field);
  const ResultCode result =
      HasOneForm(field) ? CopyText(db, field.Value()) : DbToScreen(FormatOf(field), db, field.Value());
  if (living) field.db_seal = db.data == field.db_value && IsKeptAsLoaded(field) ? Fingerprint(field) : 0;
  const auto conclude = [&] {
    if (with_event && living) RaiseFieldEvent(kEventFldDbToValue, field);
    if (living) Apply(field, transition);
  };
  if (result == kSuccess) [[likely]] {
    conclude();
    return kSuccess;
  }
  const std::u16string refused = DescribeDbValue(field, db);
  conclude();
  if (!living) return result;
  if (result == kInvalidFieldDate) {
    ErrDispVAErrWithResV(kMessageInvalidDate, refused.c_str(), field.name, field.GroupName());
  } else {
    ErrDispVAErrWithResV(kMessageNoChoice, refused.c_str());
  }
  return result;
}

ResultCode LoadValue(_FldS& field, Transition transition, uint32_t events) {
  const FieldRef living(&field);
  ResultCode result = kSuccess;
  if (!WholeOf(field)) DropWhole(field);
  field.db_seal = 0;
  if (field.state & kValDbValid) {
    result = ConvertToScreen(field, field.DbValue(), transition, events & kRaiseFldDbToValue);
  } else {
    field.Value().Clear();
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
  // kNotFound when no field is in line.
  template <class Visit>
  ResultCode WalkFieldsInLine(Visit visit) const {
    KXGrp* group = Get();
    return FieldsOf(group, kSkipOutOfLine).empty() ? kNotFound : WalkFields(*group, kSkipOutOfLine, visit);
  }

 private:
  KXGrp* group_;
  char16_t name_[kMostFieldName + 1] = {};
};

// ---- Formatted strings

std::u16string PutUnderMask(const _FldS& field, const Slot& db) {
  ValueFormat format = FormatOf(field);
  format.display_flags = 0;
  WorkText text(field.value_size);
  DbToScreen(format, db, text.AsSlot());
  return std::u16string(text.Text());
}

// ---- Copying

void CopyFormattedString(_VsScrnS* screen, const _FldS& source, const Slot& value, _FldS& destination) {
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
    destination.Value().Put(internal.Text());
  } else {
    Expect(FldChgValByTypeF(screen, &destination, internal.data(), false, kReasonCaller), kCopyNotStored);
    if (living && FormatOf(destination).MovesPlaces())
      KeepFirstPlace(destination, FirstPlace(PutUnderMask(destination, internal.AsSlot())));
  }
}

void CopyValue(_VsScrnS* screen, const _FldS& source, const Slot& value, _FldS& destination) {
  if (source.type == kFldFormattedString) return CopyFormattedString(screen, source, value, destination);
  if (source.type != kFldRaw) {
    destination.Value().Put(TextForOthers(source, value.Text()));
    if (destination.type != kFldRaw)
      Justify(destination.Type(), destination.display_flags, destination.Value());
  } else if (destination.type == kFldRaw) {
    destination.Value().Put(value.data, value.width);
  } else {
    destination.Value().Put(Slot{value.data, value.width / 2, Content::kText}.Text());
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
    PutPresentMoment(field.type, field.Value());
    field.db_seal = 0;
  } else {
    ErrDispVAErrWithResV(kMessageNoDateToStamp, field.name, field.GroupName());
  }
  if (living) Expect(FldCnvValToDbValF(&field), kStampNotConverted);
  if (!is_moment || !living) return;
  Apply(field, kStamped);
  AnnounceNewValue(field, kReasonStamped);
}

}  // namespace

// ---- Seals

bool IsSealed(const _FldS& field) {
  return field.db_seal && (field.db_seal == _FldS::kJustFetched || field.db_seal == Fingerprint(field));
}

void SealDbValue(_FldS& field) { field.db_seal = Fingerprint(field); }

bool SealMeaning(_FldS& field) {
  if (IsSealed(field) || field.type == kFldRaw || HasOneForm(field)) return true;
  if (field.type == kFldFormattedString && !field.texts[kInputMaskText]) return true;
  WorkText room(field.db_size);
  const Slot made = {room.data(), field.db_size, field.Type().db_content};
  const FieldRef living(&field);
  const ResultCode result = ScreenToDb(FormatOf(field), field.Value(), made);
  if (!living) return false;
  if (result != kSuccess || made.IsBlank()) return true;
  DropWhole(field);
  field.DbValue().Put(made.data, made.width);
  SealDbValue(field);
  return true;
}

bool DependsOnSeal(_FldS& field) {
  if (!IsSealed(field)) return false;
  if (field.db_seal == _FldS::kJustFetched || field.type == kFldRaw || field.whole) return true;
  WorkText room(field.db_size);
  const Slot made = {room.data(), field.db_size, field.Type().db_content};
  const FieldRef living(&field);
  const ResultCode result = ScreenToDb(FormatOf(field), field.Value(), made);
  return living && (result != kSuccess || ContentOf(made) != ContentOf(field.DbValue()));
}

void SealIfAsLoaded(_FldS& field) {
  if (LooksAsLoaded(field)) SealDbValue(field);
}

void ShowAsUnderThisLocale(_FldS& field) {
  ValueFormat format = FormatOf(field);
  format.is_quiet = true;
  WorkText room(std::max<size_t>(field.db_size, sizeof(_DatePacketS)));
  const Slot made = {room.data(), field.db_size, field.Type().db_content};
  const ResultCode result = ScreenToDb(format, field.Value(), made);
  if (result != kSuccess || ContentOf(made) != ContentOf(field.DbValue()))
    DbToScreen(format, field.DbValue(), field.Value());
}

bool HasLostItsSeal(const _FldS& field) { return !IsSealed(field) && LooksAsLoaded(field); }

std::u16string TextUnderMask(const _FldS& field) {
  const ValueFormat format = FormatOf(field);
  if (!format.MovesPlaces() || field.db_seal == _FldS::kJustFetched || !IsSealed(field))
    return TextUnderMask(format, field.Value().Text());
  return PutUnderMask(field, field.DbValue());
}

void KeepFirstPlace(_FldS& field, size_t place) {
  field.db_seal = 0;
  ValueFormat format = FormatOf(field);
  const std::u16string_view shown = field.Value().Text();
  if (IsBlankValue(field, field.Value()) || FirstPlace(TextUnderMask(format, shown)) == place) return;
  DropWhole(field);
  format.display_flags = 0;
  const std::u16string text = std::u16string(place, kBlank).append(TrimLeft(shown));
  ScreenToDb(format, SourceSlot(text.c_str()), field.DbValue());
  SealDbValue(field);
}

EditInPlace::EditInPlace(const _FldS& field, bool is_masked_edit) {
  if (!FormatOf(field).MovesPlaces() || IsBlankValue(field, field.Value())) return;
  shift_ = FirstPlace(TextUnderMask(field)) -
           FirstPlace(is_masked_edit ? EditableText(field) : field.Value().Text());
}

void EditInPlace::Finish(_FldS& field) const {
  field.db_seal = 0;
  const size_t place = shift_ ? FirstPlace(field.Value().Text()) + *shift_ : 0;
  if (shift_ && place < field.value_size) KeepFirstPlace(field, place);
}

// ---- One field

ResultCode FldExCnvValToDbValF(_FldS* field, bool with_event, bool show_failure) {
  if (!IsField(field)) return kBadHandle;
  if (field->db_seal == _FldS::kJustFetched) return kSuccess;
  const FieldRef living(field);
  const ResultCode result = ConvertToDb(*field, field->DbValue(), show_failure);
  if (with_event && living) RaiseFieldEvent(kEventFldValueToDb, *field);
  return result;
}

ResultCode FldCnvValToDbValF(_FldS* field) {
  return FldExCnvValToDbValF(field, siblings::SptIsEventEnabledB(kEventFldValueToDb), true);
}

ResultCode FldCnvValToDbDestF(_FldS* field, void* db_value) {
  if (!IsField(field)) return kBadHandle;
  if (!db_value) return kBadParameter;
  const Slot db = {db_value, field->db_size, field->Type().db_content};
  if (db.content == Content::kBytes) db.Put(field->db_value, field->db_size);  // for what no value holds
  return ConvertToDb(*field, db, true);
}

void FldSetDbValFetchedV(_FldS* field) {
  if (!IsField(field)) return;
  field->state |= kValDbValid;
  field->db_seal = _FldS::kJustFetched;
  DropWhole(*field);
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

ResultCode CopyToField(_VsScrnS* screen, const _FldS& source, const Slot& value, uint32_t state,
                       _FldS& destination, uint32_t options) {
  const FieldRef living(&destination);
  const bool is_number = AreBothNumbers(source, destination);
  if (is_number && !PutNumberOf(source, value.Text(), destination, destination.Value()))
    return kValueTruncated;
  if (value.data != destination.value) destination.db_seal = 0;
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
