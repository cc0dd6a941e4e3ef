// The value of a field: reading, changing, clearing and choosing it, and the bits of its state.
//
// A change goes the same way whoever makes it:
//
//   the text is stored > state > name case, justification > kEventFldAnswerChanged > drawing
//     > the line has changed
#include "fields/values/value.h"

#include <utility>
#include <vector>

#include "fields/choices/choice_text.h"
#include "fields/definitions/group.h"
#include "fields/masks/typed_number.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "siblings/forms.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/strnum.h"
#include "zqkrnl/strpad.h"

namespace {

using namespace siblings;
using Text = std::u16string_view;

constexpr uint32_t At(uint16_t number) { return Place(Module::FLDSTATE, number); }
constexpr uint32_t kNumberNotRead = At(8), kNoFieldToChange = At(9), kChangeNotDrawn = At(11),
                   kChoicesNotBuilt = At(18), kChoiceNotDrawn = At(19), kNoCommand = At(21),
                   kCommandFailed = At(22), kNotMadeCurrent = At(33);

// ---- Reading

// Returns the field's screen form, which is empty for raw data: that is no text, and has no terminator.
const char16_t* ScreenText(const _FldS& field) { return field.type == kFldRaw ? u"" : field.value; }

template <class Number>
Number ReadNumber(const _FldS* field, Number (*read)(const char16_t*)) {
  if (!IsField(field)) return 0;
  WorkText number(field->value_size);
  ReadShownNumber(ScreenText(*field), field->texts[kDisplayMaskText], number);
  return read(number.data());
}

// Returns the type by which the field's list is read. Fields of other types may have one, too.
uint32_t ChoiceTypeOf(const _FldS& field) {
  return field.Type().Is(kKindChoice) ? field.type : kFldAlphanumericChoice;
}

template <class Number>
Number ReadChoiceValue(_FldS* field, Number (*read)(const char16_t*)) {
  char16_t value[13] = {};
  FldCnvValToChoiceValF(field, value, std::size(value));
  return read(value);
}

// ---- From program form

ResultCode PutRawData(_FldS& field, const void* bytes) {
  const Slot value = field.NewValue();
  value.Put(bytes, value.width);
  if (!value.IsBlank()) return kSuccess;
  field.DbValue().Clear();  // zeros that somebody gives are no lack of data, which is stored as NULL
  KeepAsWhole(field);
  return kSuccess;
}

ResultCode PutScreenValue(_FldS& field, const char16_t* text) {
  if (field.type == kFldRaw) return PutRawData(field, text);
  return field.NewValue().Put(TrimRight(TextOrEmpty(text))) ? kSuccess : kValueTruncated;
}

// Returns whether the db form has room for what the field's mask shows of a number.
bool FitsAsShown(const _FldS& field, WorkText& number) {
  if (number.Text().size() <= field.db_size) return true;
  WorkText shown(field.value_size);
  return MaskCnvNumToExtF(number.data(), shown.data(), field.texts[kDisplayMaskText], shown.length()) !=
             kSuccess ||
         HasRoomForShownNumber(field, shown.data());
}

// Gives the field a number. Only decimals may be cut: when the integer part has no room, the value stays as
// it is.
ResultCode PutNumber(_FldS& field, Text text) {
  if (!IsPlainNumber(text, u'.')) return kBadParameter;
  WorkText number(text.size()), shown(field.value_size);
  Expect(MaskCnvNumToIntF(text.data(), number.data(), number.length()), kNumberNotRead);
  const Text digits = number.Text();
  const char16_t* mask = field.texts[kDisplayMaskText];
  const bool is_masked = !TrimRight(TextOrEmpty(mask)).empty();
  if (is_masked ? !FitsAsShown(field, number) : std::min(digits.find(u'.'), digits.size()) > shown.length())
    return kValueTruncated;
  const ResultCode result = MaskCnvNumToExtF(number.data(), shown.data(), mask, shown.length());
  if (result != kSuccess) return result == kValueTruncated ? result : kBadParameter;
  field.NewValue().Put(shown.data(), shown.length());
  return !is_masked && digits.size() > shown.length() ? kValueTruncated : kSuccess;
}

ResultCode PutProgramMoment(_FldS& field, Text text) {
  _DatePacketS packet;
  const uint32_t wanted = PartsOfMoment(field.Type());
  if ((DatCnvDateStrToDatePacketU(text.data(), kYearMonthDay, &packet) & wanted) != wanted)
    return kBadParameter;
  char16_t shown[20];
  DatCnvDatePacketToDateStrV(&packet, EnvGetDefDateFormatU(), field.type, shown, std::size(shown));
  field.NewValue().Put(TextOrEmpty(shown));
  if (!field.Type().Is(kKindTime)) packet.hour = packet.minute = packet.second = 0;
  if (!field.Type().Is(kKindDate)) {
    packet.year = 1980;
    packet.month = packet.day = 1;
  }
  memcpy(field.db_value, &packet, sizeof packet);  // the field may show no seconds
  field.stored.KeepDbForm();
  return kSuccess;
}

// Returns room enough to tell whether all codes fit into the field.
WorkText RoomForCodes(const _FldS& field) { return WorkText(field.value_size + kRoomForOneMoreChoice); }

// Gives the field its codes. Of several, those that do not fit are left out.
ResultCode PutCodes(_FldS& field, WorkText& codes) {
  const Text text = codes.Text();
  if (text.size() <= field.value_size || !field.Type().Is(kKindMultiple))
    return field.NewValue().Put(text) ? kSuccess : kValueTruncated;
  WorkText fitting(field.value_size);
  TextSink sink(fitting.data(), fitting.length());
  for (ChoiceReader items(codes.data(), ChoiceRules::Current(), ChoiceReader::kItems); items.Next();)
    WriteChoiceItem(sink, items->code, sink.length() == 0);
  field.NewValue().Put({fitting.data(), sink.length()});
  return kValueTruncated;
}

ResultCode PutChoice(_FldS& field, Text text) {
  if (!field.texts[kChoicesText]) return kBadParameter;
  const FieldRef living(&field);
  WorkText value(text), codes = RoomForCodes(field);
  const auto find = [&] {
    return ChoiceCnvValToCodeF(field.texts[kChoicesText], field.type, value.data(), codes.data(),
                               codes.length(), false) == 0;
  };
  const bool failed = !find() && !(MayHaveNewChoices(field) && find());
  if (!living) return kBadHandle;
  const ResultCode result = PutCodes(field, codes);
  return failed ? kBadParameter : result;
}

// Gives the field a formatted string. The text comes with all its literals, with the stored ones, or with
// none, and may end before the mask does.
ResultCode PutFormattedString(_FldS& field, Text text) {
  const char16_t* mask = field.texts[kInputMaskText];
  if (IsBlankUnderMask(text, mask)) {
    PutClearedValue(field, field.NewValue());
    return kSuccess;
  }
  WorkText given(text), shown(std::max<size_t>(text.size(), field.value_size));
  const auto fits = [&] {
    StrTrimStrRightU(shown.data());
    return MaskValidFmtStrF(mask, shown.data(), nullptr) == kSuccess;
  };
  shown.AsSlot().Put(text);
  for (bool both_literals : {false, true}) {
    if (fits()) break;
    MaskCnvFmtStrToExtF(given.data(), shown.data(), mask, shown.length(), both_literals);
    if (both_literals) fits();  // for the case of its letters
  }
  return field.NewValue().Put(shown.Text()) ? kSuccess : kValueTruncated;
}

ResultCode PutProgramValue(_FldS& field, const char16_t* text) {
  const FieldType& type = field.Type();
  if (field.type == kFldRaw) return PutScreenValue(field, text);
  const Text trimmed = TrimRight(TextOrEmpty(text));
  if (field.type == kFldFormattedString && *text) return PutFormattedString(field, trimmed);
  if (trimmed.empty()) {
    field.NewValue().Clear();
    return kSuccess;
  }
  if (type.Is(kKindMasked)) return PutNumber(field, trimmed);
  if (type.Is(kKindDate | kKindTime)) return PutProgramMoment(field, trimmed);
  if (type.Is(kKindChoice)) return PutChoice(field, trimmed);
  return field.NewValue().Put(trimmed) ? kSuccess : kValueTruncated;
}

// ---- Changing

// A value that a save has sent. Whoever writes the same one again, as handlers do, leaves nothing to send.
class SentValue {
 public:
  SentValue() = default;
  explicit SentValue(const _FldS& field) {
    if (field.stored.mark() == RowMark::kSent && !field.stored.whole()) forms_ = FormsOf(field);
  }
  void Compare(_FldS& field) const {
    if (forms_ && *forms_ == FormsOf(field)) field.stored.Send();
  }

 private:
  using Bytes = std::vector<uint8_t>;
  // Returns the screen form, and the db form where the screen form alone would give another one.
  static std::pair<Bytes, Bytes> FormsOf(const _FldS& field) {
    const auto value = field.Value().Bytes();
    const auto db_value = field.DbValue().Bytes();
    const bool says_all = !field.stored.KeepsDbForm() || SaysAll(field);
    return {{value.begin(), value.end()}, says_all ? Bytes() : Bytes(db_value.begin(), db_value.end())};
  }

  std::optional<std::pair<Bytes, Bytes>> forms_;
};

void AfterChange(_VsScrnS* screen, _FldS& field, bool changed, uint32_t reason, const SentValue& former) {
  const FieldRef living(&field);
  if (changed) Apply(field, kEntered);
  if (field.Type().kinds) {
    ApplyDisplayFlags(field, field.SameValue());
  } else if (field.display_flags) {
    Rewrite(field, [&](const Slot& value) { ApplyDisplayFlags(field, value); });
  }
  // A masked number ends early when its sign takes no room. Whoever edits it needs blanks up to the end.
  if (field.Type().Is(kKindMasked)) field.SameValue().Put(field.Value().Text());
  former.Compare(field);
  if (changed) RaiseAnswerChanged(field, reason);
  if (living) Expect(FldDispValExF(screen, &field, kDrawWithNotice), kChangeNotDrawn);
}

ResultCode Change(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed, uint32_t reason,
                  ResultCode (*put)(_FldS&, const char16_t*)) {
  if (!IsField(field)) return kBadHandle;
  if (!text) return kBadParameter;
  const FieldRef living(field);
  const SentValue former(*field);
  const ResultCode result = put(*field, text);
  if (reason != kReasonNone && living) AfterChange(screen, *field, changed, reason, former);
  if (living) GinstTriggerLineChangedV(nullptr, field);
  return result;
}

void Clear(_FldS& field, bool with_event) {
  PutClearedValue(field, field.NewValue());
  if (field.type == kFldRaw) field.DbValue().Clear(field.value_size);  // also the part that no value holds
  Apply(field, kCleared);
  if (with_event) return AnnounceNewValue(field, kReasonCleared);
  GinstTriggerLineChangedV(nullptr, &field);
}

// ---- Choosing

void MakeCurrentInList(_FldS& field) {
  Form* form = FormOfGInstH(field.ActiveInstance());
  if (form && FormIsListB(form)) Expect(FormSelFldInListF(form, &field), kNotMadeCurrent);
}

// Lets the user choose from the field's list. The dialog works on copies, since anything may happen to the
// field while it is open.
bool AskForChoice(WindowHandle parent, _FldS& field, const char16_t* title) {
  const FieldRef living(&field);
  WorkText choices(field.Text(kChoicesText)), value = RoomForCodes(field);
  value.AsSlot().Put(ScreenText(field));
  const bool chosen = ChoiceOpenChoiceListDlgWithTitleF(parent, choices.data(), ChoiceTypeOf(field),
                                                        value.data(), value.length(), title) == 0;
  if (chosen && living && PutCodes(field, value) != kSuccess)
    ShowMessage(kMessageFieldTooSmall, {field.name, field.GroupName()});
  return chosen;
}

// ---- SQL before an insert

void RunJoinAtom(_FldS& field) {
  const FieldRef living(&field);
  WorkText atom(TextOrEmpty(field.join_atom)), group(TextOrEmpty(field.GroupName()));
  _DbConnectS* connection = FldGetGrpConnectionH(&field);
  const char16_t* sql = nullptr;
  if (ResultCode result = FldGetAtomSqlCmdF(atom.data(), &sql, &connection))
    return ReportAndBreak(result, kNoCommand, u"Code=%i   Name='%s'", {result, atom.data()});
  if (!living) return;
  const ResultCode result = FldSqlExecJoinF(connection, &field, sql, false, group.data(), nullptr, false);
  if (result != kSuccess && result != kNotFound)
    ReportAndBreak(result, kCommandFailed, u"Code=%i   DbError=%i", {result, DbConnErrCodeI(DbDataConnH())});
}

// ---- The state

constexpr Transition Switched(uint32_t bits, bool on) { return {bits, on ? bits : 0}; }

ResultCode ApplyToField(_FldS* field, Transition transition) {
  if (!IsField(field)) return kBadHandle;
  Apply(*field, transition);
  return kSuccess;
}

ResultCode ApplyToGroup(const char16_t* name, Transition transition) {
  const KXGrp* group = KXGrp::FindGrpPo(name);
  for (_FldS& field : FieldsOf(group, kSkipOutOfLine)) Apply(field, transition);
  return group ? kSuccess : kNotFound;
}

}  // namespace

// ---- Another line's value

static std::vector<uint8_t> CopyOf(std::span<const uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

OwnValueAside::OwnValueAside(_FldS& field)
    : field_(&field),
      value_(CopyOf(field.Value().Bytes())),
      db_value_(CopyOf(field.DbValue().Bytes())),
      state_(field.state),
      stored_(std::exchange(field.stored, {})) {}

OwnValueAside::~OwnValueAside() {
  _FldS* field = field_.Get();
  if (!field) {
    stored_.DropWhole();
    return;
  }
  field->stored.DropWhole();
  field->SameValue().Put(value_.data(), field->value_size);
  field->DbValue().Put(db_value_.data(), field->db_size);
  field->state = state_;
  field->stored = stored_;
}

// ---- Reading

ResultCode FldGetValF(_FldS* field, char16_t** value) {
  if (!IsField(field)) return kBadHandle;
  if (!value) return kBadParameter;
  *value = const_cast<char16_t*>(field->value);
  return kSuccess;
}

ResultCode FldGetDbValF(_FldS* field, char16_t** db_value) {
  if (!IsField(field)) return kBadHandle;
  if (!db_value) return kBadParameter;
  *db_value = field->db_value;
  return kSuccess;
}

int32_t FldCnvValToLongL(_FldS* field) { return ReadNumber(field, platform::_wtoi); }
double FldCnvValToDoubleD(_FldS* field) { return ReadNumber(field, StrCnvAsciiToDblD); }

uint32_t FldCnvValToChoiceIndexU(_FldS* field) {
  if (!IsField(field) || !field->texts[kChoicesText]) return 0;
  ChoiceReader entry(field->texts[kChoicesText], ChoiceRules::Current());
  return FindTypedCode(entry, ScreenText(*field)) ? entry.index() : kNoChoice;
}

ResultCode FldCnvValToChoiceValF(_FldS* field, char16_t* buffer, uint32_t size) {
  if (!IsField(field)) return kBadHandle;
  if (!buffer || size == 0) return kBadParameter;
  if (const char16_t* choices = field->texts[kChoicesText])
    ChoiceCnvCodeToValF(choices, ChoiceTypeOf(*field), ScreenText(*field), buffer, size - 1, false);
  return kSuccess;
}

uint32_t FldCnvValToChoiceValU(_FldS* field) {
  return static_cast<uint32_t>(ReadChoiceValue(field, platform::_wtoi64));
}
int32_t FldCnvValToChoiceValL(_FldS* field) { return ReadChoiceValue(field, platform::_wtoi); }

// ---- Changing

void ApplyDisplayFlags(const _FldS& field, const Slot& screen) {
  if (!(field.display_flags & (kDispNameCase | kDispJustification)) || field.type == kFldRaw) return;
  if (IsBlankValue(field, screen)) return;
  if (field.display_flags & kDispNameCase) StrCnvToNameCaseV(screen.Characters());
  Justify(field.display_flags, screen);
}

void AnnounceNewValue(_FldS& field, uint32_t reason) {
  const FieldRef living(&field);
  RaiseAnswerChanged(field, reason);
  if (living) GinstTriggerLineChangedV(nullptr, &field);
}

ResultCode FldChgValByTypeF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                            uint32_t reason) {
  return Change(screen, field, text, changed, reason, PutProgramValue);
}

ResultCode FldChgRawValF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                         uint32_t reason) {
  return Change(screen, field, text, changed, reason, PutScreenValue);
}

ResultCode FldChgValF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed) {
  return FldChgValByTypeF(screen, field, text, changed, kReasonCaller);
}

ResultCode FldChgValExF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed, uint32_t reason,
                        bool raw) {
  return (raw ? FldChgRawValF : FldChgValByTypeF)(screen, field, text, changed, reason);
}

void FldAfterValChgV(_VsScrnS* screen, _FldS* field, bool changed, uint32_t reason) {
  if (!IsField(field)) return ReportAndBreak(kBadHandle, kNoFieldToChange);
  if (changed) field->stored.Write();  // the caller has written into its buffer
  AfterChange(screen, *field, changed, reason, {});
}

ResultCode FldChgDbValF(_FldS* field, const void* db_value) {
  if (!IsField(field)) return kBadHandle;
  if (!db_value) return kBadParameter;
  const Slot db = field->DbValue();
  ResultCode result = kSuccess;
  const bool is_just_fetched = field->stored.mark() == RowMark::kFetched;
  field->stored.Write();
  if (is_just_fetched) field->stored.KeepDbForm();  // the value is still the former one
  if (db.content == Content::kText) {
    const Text text = TextOrEmpty(static_cast<const char16_t*>(db_value));
    if (CopyCut(field->db_value, size_t{db.width} + 1, text) < text.size()) result = kValueTruncated;
  } else if (db.content == Content::kPacket && memcmp(db_value, u"", sizeof(char16_t)) == 0) {
    db.Clear();
  } else {
    db.Put(db_value, db.width);
  }
  GinstTriggerLineChangedV(nullptr, field);
  return result;
}

// ---- Clearing

void PutClearedValue(const _FldS& field, const Slot& screen) {
  if (field.type != kFldFormattedString) return screen.Clear();
  WorkText literals(screen.width);
  MaskCnvFmtStrToExtF(u"", literals.data(), field.texts[kInputMaskText], literals.length(), true);
  screen.Put(literals.Text());
}

ResultCode FldClearValF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  Clear(*field, true);
  return kSuccess;
}

ResultCode FldGrpExClearAllValF(const char16_t* group_name, bool with_events, bool mark_set) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  if (!group) return kSuccess;
  return WalkFields(*group, kSkipOutOfLine | kFreezeLineEvents, [&](_FldS& field) {
    const FieldRef living(&field);
    Clear(field, with_events);
    if (mark_set && living) field.state |= kValSet;
    return kSuccess;
  });
}

ResultCode FldGrpClearAllValF(const char16_t* group) { return FldGrpExClearAllValF(group, true, false); }

// ---- Choosing

ResultCode FldOpenChoiceListDlgWithTitleF(WindowHandle parent, _VsScrnS* screen, WindowHandle, _FldS* field,
                                          const char16_t* title) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  const auto has_list = [&] { return living && field->texts[kChoicesText]; };
  if (has_list()) MayHaveNewChoices(*field);
  if (living) Expect(FldBuildInitialChoiceListF(field, false), kChoicesNotBuilt);
  if (has_list()) MakeCurrentInList(*field);
  const bool chosen = has_list() && AskForChoice(parent, *field, title);
  if (living) Expect(FldDispValF(screen, field), kChoiceNotDrawn);
  if (!chosen || !living) return kSuccess;

  ApplyTyped(*field);
  AnnounceNewValue(*field, kReasonChosen);
  return kSuccess;
}

ResultCode FldOpenChoiceListDlgF(WindowHandle parent, _VsScrnS* screen, WindowHandle form_window,
                                 _FldS* field) {
  return FldOpenChoiceListDlgWithTitleF(parent, screen, form_window, field, nullptr);
}

// ---- SQL before an insert

ResultCode FldTriggerSqlCmdOfAllFldF(uint32_t mode) {
  if (mode != kSqlBeforeInsert) return kBadParameter;
  std::vector<FieldRef> fields;
  for (_FldS* field = FldGetFirstH(); field; field = field->in_instance.next) {
    if (field->Has(kAttrSqlBeforeInsert)) fields.emplace_back(field);
  }
  for (const FieldRef& field : fields) {
    if (field) RunJoinAtom(*field.Get());
  }
  return kSuccess;
}

// ---- The state

ResultCode FldSetValChgStateF(_FldS* field, bool changed) {
  if (IsField(field) && changed && IsOverwritten(*field)) field->stored.Write();
  return ApplyToField(field, changed ? kEntered : kMarkedUnchanged);
}
ResultCode FldGrpSetAllValChgStateF(const char16_t* name, bool changed) {
  const KXGrp* group = KXGrp::FindGrpPo(name);
  for (_FldS& field : FieldsOf(group, kSkipOutOfLine)) FldSetValChgStateF(&field, changed);
  return group ? kSuccess : kNotFound;
}
ResultCode FldSetValidFlagF(_FldS* field, bool valid) {
  return ApplyToField(field, Switched(kValValid, valid));
}
ResultCode FldGrpSetAllValidFlagF(const char16_t* group, bool valid) {
  return ApplyToGroup(group, Switched(kValValid, valid));
}
ResultCode FldSetDbValValidStateF(_FldS* field) { return ApplyToField(field, Switched(kValDbValid, true)); }
ResultCode FldGrpSetAllDbValValidStateF(const char16_t* group, bool valid) {
  return ApplyToGroup(group, Switched(kValDbValid, valid));
}
void FldGrpSetAllStateToOldStateV(const char16_t* group_name) {
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  ApplyToGroup(group_name, kAsJustRead);
  for (_FldS& field : FieldsOf(group)) field.stored.Settle(RowMark::kSent);
}

// ---- User flags

ResultCode FldSetFlagF(_FldS* field, uint32_t user_flag, bool on) {
  if (!IsField(field)) return kBadHandle;
  const uint32_t bit = BitOfUserFlag(user_flag);
  return bit ? ApplyToField(field, Switched(bit, on)) : kBadPosition;
}

ResultCode FldGrpSetFlagOfAllFldF(const char16_t* group, uint32_t user_flag, bool on) {
  const uint32_t bit = BitOfUserFlag(user_flag);
  if (!bit) return kBadPosition;
  ApplyToGroup(group, Switched(bit, on));
  return kSuccess;
}

ResultCode FldGrpSetFlagOfAllPrimTableFldF(const char16_t* group_name, uint32_t user_flag) {
  const uint32_t bit = BitOfUserFlag(user_flag);
  if (!bit) return kBadPosition;
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  const _FldS* key = group ? group->GetFirstPrimKeyFldH() : nullptr;
  for (_FldS& field : FieldsOf(group))
    Apply(field, Switched(bit, key && platform::EqualNoCase(field.table, key->table)));
  if (!key) ShowMessage(kMessageNoKey, {group_name ? group_name : u""});
  return kSuccess;
}
