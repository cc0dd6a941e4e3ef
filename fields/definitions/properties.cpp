// Properties of fields and questions about them. Most functions check the handle, and then read or set one
// member of the record.
#include <functional>

#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"
#include "siblings/forms.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/regexp.h"

namespace {

using namespace siblings;

constexpr uint32_t kControlNotRefreshed = Place(Module::FLDATTR, 0),
                   kFormNotRefreshed = Place(Module::FLDATTR, 1);

// ---- Members

template <class Value, class Owner>
Value Member(const _FldS* field, Value Owner::*member) {
  // A bad handle yields the zero of the type: 0, false or null. Callers cannot tell this from a
  // member that really is zero; the functions with a result code can.
  return IsField(field) ? field->*member : Value();
}

// Reads a property into `place`: `read` takes the field and returns the value.
template <class Value, class Read>
ResultCode Get(_FldS* field, Value* place, Read read) {
  // The handle is checked before the place, and the place is written only on success. Since
  // std::invoke does the reading, `read` may be a data member, a member function or a lambda.
  if (!IsField(field)) return kBadHandle;
  if (!place) return kBadParameter;
  *place = std::invoke(read, *field);
  return kSuccess;
}

// Writes the bare member and neither refreshes a control nor raises an event. A setter whose
// change must be seen elsewhere has to see to that itself, as FldChgCtlPropF does.
template <class Value, class Owner>
ResultCode Set(_FldS* field, Value Owner::*member, Value value) {
  if (!IsField(field)) return kBadHandle;
  field->*member = value;
  return kSuccess;
}

// Hands out the field's own pointer and not a copy. It is null when the field has no such text,
// which FldGetHelpF turns into an empty one.
ResultCode GetText(_FldS* field, FieldText which, const char16_t** text) {
  return Get(field, text, [&](const _FldS& living) { return living.texts[which]; });
}

using AtomName = char16_t (FieldHead::*)[kMostAtomName + 1];

ResultCode GetAtomName(_FldS* field, AtomName member, char16_t* name) {
  if (!IsField(field)) return kBadHandle;
  if (!name) return kBadParameter;
  // The caller's buffer must hold kMostAtomName + 1 characters, as no size is passed in.
  CopyCut(name, kMostAtomName + 1, field->*member);
  return kSuccess;
}

ResultCode SetAtomName(_FldS* field, AtomName member, const char16_t* name) {
  if (!IsField(field)) return kBadHandle;
  auto& kept = field->*member;
  // The rest of the array is cleared after the copy, so nothing of a longer former name stays
  // behind: "XY" put over "ABCDE" leaves "XY" and zeros.
  std::fill(kept + CopyCut(kept, NameOf(name, kMostAtomName)), std::end(kept), u'\0');
  return kSuccess;
}

bool Has(const _FldS* field, uint32_t attribute) { return IsField(field) && field->Has(attribute); }
// This is not the opposite of Has, because both answer false for a bad handle. The questions built
// on it thus never say yes about a field that is gone.
bool Lacks(const _FldS* field, uint32_t attributes) { return IsField(field) && !field->Has(attributes); }
bool IsOfKind(const _FldS* field, uint8_t kind) { return IsField(field) && field->Type().Is(kind); }
bool UserHasSet(const _FldS* field, uint32_t setting) {
  return Member(field, &_FldS::user_settings) & setting;
}

// The other bits stay as they are: from 0101, switching 0100 off gives 0001, and switching 0010 on
// gives 0111.
uint32_t WithBits(uint32_t word, uint32_t bits, bool on) { return on ? word | bits : word & ~bits; }

// The new word goes through SetAttributes and is not written to the member directly. Nothing is
// announced here, so callers follow up with the events they need.
ResultCode SwitchAttribute(_FldS* field, uint32_t attribute, bool on) {
  if (!IsField(field)) return kBadHandle;
  SetAttributes(*field, WithBits(field->attributes, attribute, on));
  return kSuccess;
}

// ---- Passing a change on

void Refresh(_FldS& field, FormFieldChange change = kNoFormChange) {
  // A field with a control has that control refreshed, whatever the kind of change. Without one
  // the form is told, but only if the caller names a change; by default nothing happens then.
  // Failures go to Expect and do not reach the caller.
  if (field.first_control) {
    Expect(CtlRefreshFldCtlF(field.first_control), kControlNotRefreshed);
  } else if (change != kNoFormChange) {
    Expect(FormRefreshFldF(&field, change), kFormNotRefreshed);
  }
}

// Takes a reference instead of a pointer because the handlers of the first event may delete the
// field. The reference is asked again for the second event, so no stale pointer is passed on.
ResultCode Announce(const FieldRef& field, _FldDisplayCodeE display, _FldPropertyCodeE property) {
  FldTriggerDispChgV(field.Get(), display);
  FldTriggerPropChgV(field.Get(), property);
  return kSuccess;
}

ResultCode AnnounceAttributes(const FieldRef& field) {
  return Announce(field, kDisplayAttributes, kPropertyAttributes);
}

// `changed` chooses which of the two switches to touch, and `visible_for` gives their new state.
// With changed = kVisibleForUser and visible_for = 0, the field becomes hidden for the user while
// kAttrHidden stays as it was. Both are stored the other way round, as hidden.
ResultCode ChangeVisibility(_FldS* field, uint32_t visible_for, uint32_t changed, FormFieldChange change) {
  if (!IsField(field)) return kBadHandle;
  if (changed & kVisibleForProgram) SwitchAttribute(field, kAttrHidden, !(visible_for & kVisibleForProgram));
  if (changed & kVisibleForUser) {
    field->user_settings = WithBits(field->user_settings, kUserHidden, !(visible_for & kVisibleForUser));
  }
  // The reference must exist before Refresh, which runs code of controls and forms. After that
  // call the plain pointer is not used any more.
  const FieldRef living(field);
  Refresh(*field, change);
  return AnnounceAttributes(living);
}

// Changes a text that labels the field. Without memory the field is left without that text.
ResultCode ChangeLabel(_FldS& field, FieldText which, const char16_t* text) {
  const ResultCode result = ReplaceText(field, which, TrimRight(TextOrEmpty(text)));
  if (result != kSuccess) AdoptText(field, which, nullptr);
  return result;
}

// Gives a value less room where its number can be shown there under the field's mask. Else the value stays.
void ShrinkValue(_FldS& field, uint32_t size, WorkText& number) {
  WorkText shown(size);
  // Without a display mask the length of the number decides: one of 8 characters does not go into
  // 5, and the value keeps its size.
  if (TrimRight(field.Text(kDisplayMaskText)).empty() && number.Text().size() > size) return;
  // The conversion writes to scratch memory first, so a number that does not fit the mask leaves
  // both value and size untouched.
  if (MaskCnvNumToExtF(number.data(), shown.data(), field.texts[kDisplayMaskText], size) != kSuccess) return;
  field.value_size = size;
  field.SameValue().Put(shown.Text());
  // The end mark goes right behind the new width. This place exists because FldChgNumMaskF shrinks
  // only to a size below the present one, and the larger memory is kept.
  field.SameValue().Characters()[size] = 0;
  NoteLook(field);
}

// Prepares the field for another mask or other flags: call this before they change. Returns false when the
// field is gone.
bool PrepareOtherLook(_FldS& field) {
  // KeepMeaning may find the field gone, and then NoteLook must not touch it.
  if (!KeepMeaning(field)) return false;
  NoteLook(field);
  return true;
}

// Puts the kept db form under the present input mask, where it has room with all its literals.
void ShowUnderMask(_FldS& field, bool is_blank) {
  // Without a kept db form there is nothing to convert from. A value that was blank is cleared
  // anew under the present mask, and any other stays as it stands.
  if (!field.stored.KeepsDbForm()) return is_blank ? PutClearedValue(field, field.SameValue()) : void();
  const ValueFormat format = FormatOf(field);
  // The db form is turned into a screen text and back again in scratch memory. Only if the way
  // back gives the same db form is the text taken over. Had a mask room for just four characters,
  // "12345" would come back as "1234", and the old text would stay.
  WorkText shown(field.value_size), made(field.db_size);
  if (DbToScreen(format, field.DbValue(), shown.AsSlot()) != kSuccess) return;
  if (ScreenToDb(format, shown.AsSlot(), made.AsSlot()) != kSuccess) return;
  if (made.Text() != field.DbValue().Text()) return;
  field.SameValue().Put(shown.Text());
}

}  // namespace

// ---- Names

ResultCode FldGetNameF(_FldS* field, const char16_t** name) { return Get(field, name, &_FldS::name); }
ResultCode FldGetGrpNameF(_FldS* field, const char16_t** name) { return Get(field, name, &_FldS::GroupName); }
ResultCode FldGetModF(_FldS* field, _ModuleS** module) { return Get(field, module, &_FldS::module); }
ResultCode FldGetAttachedTblNameF(_FldS* field, const char16_t** table) {
  return Get(field, table, &_FldS::table);
}
ResultCode FldGetAttachedColNameF(_FldS* field, const char16_t** column) {
  return Get(field, column, &_FldS::column);
}

ResultCode FldGetPropNameF(_FldS* field, const char16_t** name) {
  return Get(field, name, &_FldS::PropertyName);
}
ResultCode FldSetPropNameF(_FldS* field, const char16_t* name) {
  return SetAtomName(field, &_FldS::property_name, name);
}

ResultCode FldGetAttachedColPhysNameF(_FldS* field, const char16_t** column) {
  return Get(field, column, [](const _FldS& living) -> const char16_t* {
    // Only a field outside the main table is looked up among the joins, and its column is then
    // translated for the joined table. If no join fills it, the group translates the name, and a
    // field without a group returns its column name unchanged.
    if (const _JoinDefS* join = living.Has(kAttrNotInMainTable) ? FindJoinOf(living) : nullptr) {
      return PrgCnvColToPhysNamePsz(ModGetSysNamePsz(living.module), join->join_table, living.column);
    }
    return living.group ? living.group->CnvColNameToPhysPsz(living.column) : living.column;
  });
}

ResultCode FldGetJoinAtomNameF(_FldS* field, char16_t* name) {
  return GetAtomName(field, &_FldS::join_atom, name);
}
ResultCode FldChgJoinAtomNameF(_FldS* field, const char16_t* name) {
  return SetAtomName(field, &_FldS::join_atom, name);
}
ResultCode FldGetChoiceListAtomNameF(_FldS* field, char16_t* name) {
  return GetAtomName(field, &_FldS::choice_atom, name);
}
ResultCode FldChgChoiceListAtomNameF(_FldS* field, const char16_t* name) {
  return SetAtomName(field, &_FldS::choice_atom, name);
}

bool FldIsThisFldHandleB(_FldS* field, const char16_t* group, const char16_t* name) {
  // The test for a null group matters: an unknown group name also gives null, and a field without
  // a group would otherwise pass as its member.
  return IsField(field) && field->group && field->group == KXGrp::FindGrpPo(group) &&
         platform::EqualNoCase(field->name, NameOf(name));
}

// ---- Type and sizes

uint32_t FldGetTypeU(_FldS* field) { return Member(field, &_FldS::type); }
uint32_t FldGetMaxValSizeU(_FldS* field) { return Member(field, &_FldS::value_size); }
uint32_t FldGetMinValSizeU(_FldS* field) { return Member(field, &_FldS::least_size); }
uint32_t FldGetDbValSizeU(_FldS* field) { return Member(field, &_FldS::db_size); }
uint32_t FldGetValDispSizeU(_FldS* field) { return Member(field, &_FldS::display_size); }
uint32_t FldGetValMaxNbOfDecU(_FldS* field) { return Member(field, &_FldS::decimals); }
Bcd* FldGetMinValH(_FldS* field) { return Member(field, &_FldS::minimum); }
Bcd* FldGetMaxValH(_FldS* field) { return Member(field, &_FldS::maximum); }

ResultCode FldSetValDispSizeF(_FldS* field, uint32_t size) {
  // Size 0 stands for the full width of the value. For a bad handle that width is 0 too, and Set
  // then refuses the call.
  return Set(field, &_FldS::display_size, size ? size : FldGetMaxValSizeU(field));
}
ResultCode FldSetValMaxNbOfDecF(_FldS* field, uint32_t decimals) {
  return Set(field, &_FldS::decimals, decimals);
}

bool FldIsChoiceTypeB(_FldS* field) { return IsOfKind(field, kKindChoice); }
bool FldIsNumTypeB(_FldS* field) { return IsOfKind(field, kKindNumber); }
bool FldIsDbNumTypeB(_FldS* field) { return IsOfKind(field, kKindDbNumber); }
bool FldIsMemoTypeB(_FldS* field) { return FldGetTypeU(field) == kFldMemo; }

bool FldIsChoiceAvailableB(_FldS* field) {
  if (!IsField(field)) return false;
  // A logical field is of the choice kind but does not count for that alone. It needs one of the
  // two choice attributes or a choice text that is not blank.
  return (field->Type().Is(kKindChoice) && field->type != kFldLogical) ||
         field->Has(kAttrChoicesOnce | kAttrChoicesEachTime) || !TrimRight(field->Text(kChoicesText)).empty();
}

// ---- Place and look

ResultCode FldGetLogPosF(_FldS* field, uint32_t* position) { return Get(field, position, &_FldS::position); }
bool FldGrpIsFirstFldB(_FldS* field) { return FldGetGrpH(field) && field->group->GetFirstFldH() == field; }
bool FldGrpIsLastFldB(_FldS* field) { return FldGetGrpH(field) && field->group->GetLastFldH() == field; }

ResultCode FldGetPromptVsPosF(_FldS* field, uint32_t* x, uint32_t* y) {
  const ResultCode result = Get(field, x, &_FldS::prompt_x);
  // This relies on kSuccess being 0. The places are checked one after the other, so a null y is
  // noticed only after x has been written.
  return result ? result : Get(field, y, &_FldS::prompt_y);
}
ResultCode FldGetValPosInVsF(_FldS* field, uint32_t* x, uint32_t* y) {
  const ResultCode result = Get(field, x, &_FldS::value_x);
  return result ? result : Get(field, y, &_FldS::value_y);
}
ResultCode FldSetPromptPosInVsF(_FldS* field, uint32_t x, uint32_t y) {
  // The result can be dropped here, because the second call checks the same handle and returns the
  // same code.
  Set(field, &_FldS::prompt_x, x);
  return Set(field, &_FldS::prompt_y, y);
}
ResultCode FldSetValPosInVsF(_FldS* field, uint32_t x, uint32_t y) {
  Set(field, &_FldS::value_x, x);
  return Set(field, &_FldS::value_y, y);
}

ResultCode FldGetPromptColorF(_FldS* field, uint32_t* colour) {
  return Get(field, colour, &_FldS::prompt_colour);
}
ResultCode FldSetPromptColorF(_FldS* field, uint32_t colour) {
  return Set(field, &_FldS::prompt_colour, colour);
}
ResultCode FldGetValColorF(_FldS* field, uint32_t* colour) {
  return Get(field, colour, &_FldS::value_colour);
}
ResultCode FldSetValColorF(_FldS* field, uint32_t colour) { return Set(field, &_FldS::value_colour, colour); }
ResultCode FldGetDispFlagF(_FldS* field, uint32_t* flags) { return Get(field, flags, &_FldS::display_flags); }

ResultCode FldSetDispFlagF(_FldS* field, uint32_t flags) {
  // The preparation reads the value under the old flags, so it has to come before the assignment.
  // If the field is gone afterwards, the caller gets the same answer as for a bad handle.
  if (!IsField(field) || !PrepareOtherLook(*field)) return kBadHandle;
  field->display_flags = flags;
  Refresh(*field);
  return kSuccess;
}

// ---- Texts and masks

ResultCode FldGetPromptTxtF(_FldS* field, const char16_t** prompt) {
  return GetText(field, kPromptText, prompt);
}
ResultCode FldGetReportColTitle1F(_FldS* field, const char16_t** title) {
  return GetText(field, kTitle1Text, title);
}
ResultCode FldGetReportColTitle2F(_FldS* field, const char16_t** title) {
  return GetText(field, kTitle2Text, title);
}
ResultCode FldGetChoiceListF(_FldS* field, const char16_t** choices) {
  return GetText(field, kChoicesText, choices);
}
ResultCode FldGetCdnCmdF(_FldS* field, const char16_t** formula) {
  return GetText(field, kCheckDigitText, formula);
}
ResultCode FldGetStrMaskF(_FldS* field, const char16_t** mask) {
  return GetText(field, kInputMaskText, mask);
}
ResultCode FldGetNumMaskF(_FldS* field, const char16_t** mask) {
  return GetText(field, kDisplayMaskText, mask);
}
_ListHeaderS* FldGetAttrListP(_FldS* field) { return IsField(field) ? &field->attribute_list : nullptr; }

ResultCode FldChgPromptF(_FldS* field, const char16_t* prompt) {
  if (!IsField(field)) return kBadHandle;
  // Taken before the refresh and the events, since either may run code that deletes the field.
  const FieldRef living(field);
  if (ResultCode result = ChangeLabel(*field, kPromptText, prompt)) return result;
  Refresh(*field, kPromptChanged);
  return Announce(living, kDisplayPrompt, kPropertyPrompt);
}

ResultCode FldChgReportColTitle1F(_FldS* field, const char16_t* title) {
  if (!IsField(field)) return kBadHandle;
  const ResultCode result = ChangeLabel(*field, kTitle1Text, title);
  // The event is raised on failure too, because ChangeLabel has then left the field without its
  // title, which is also a change.
  FldTriggerPropChgV(field, kPropertyTitle1);
  return result;
}

ResultCode FldChgReportColTitle2F(_FldS* field, const char16_t* title) {
  if (!IsField(field)) return kBadHandle;
  if (ResultCode result = ChangeLabel(*field, kTitle2Text, title)) return result;
  FldTriggerPropChgV(field, kPropertyTitle2);
  return kSuccess;
}

ResultCode FldGetHelpF(_FldS* field, const char16_t** help) {
  const ResultCode result = GetText(field, kHelpText, help);
  // Whoever passes a place gets a text that can be read, even for a bad handle or a field without
  // help. The result code still tells the difference.
  if (help && (result != kSuccess || !*help)) *help = u"";
  return result;
}

ResultCode FldSetHelpF(_FldS* field, const char16_t* help) {
  return IsField(field) ? ReplaceOrDropText(*field, kHelpText, help) : kBadHandle;
}

ResultCode FldSetCdnCmdF(_FldS* field, const char16_t* formula) {
  if (!IsField(field)) return kBadHandle;
  // Null is refused here, whereas the labels take it as an empty text. To empty the formula, pass
  // an empty string.
  return formula ? ReplaceText(*field, kCheckDigitText, TrimRight(formula)) : kBadParameter;
}

ResultCode FldChgStrMaskF(_FldS* field, const char16_t* mask) {
  if (!IsField(field)) return kBadHandle;
  if (!mask) return kBadParameter;
  if (field->type == kFldFormattedString) {
    // An invalid mask is not an error for a formatted string but counts as no mask. For the other
    // types the text is stored unchecked.
    if (MaskValidFmtMaskF(mask, nullptr) != kSuccess) mask = u"";
    if (!PrepareOtherLook(*field)) return kBadHandle;
  }
  // Has to be asked while the old mask is in place, because that mask says which characters are
  // mere literals. A text of blanks and slashes may be blank under the old mask and not under the
  // new one.
  const bool is_blank = IsBlankValue(*field, field->Value());
  if (ResultCode result = ReplaceText(*field, kInputMaskText, TrimRight(mask))) return result;
  // Takes nothing but the field, so the new mask must already be stored in it.
  CompileInputMask(*field);
  if (field->type == kFldFormattedString) ShowUnderMask(*field, is_blank);
  if (field->first_control)
    Expect(CtlChgCtlMaskF(field->first_control, field->texts[kInputMaskText]), kControlNotRefreshed);
  return kSuccess;
}

// Works in three stages: it settles the size that the mask needs, gets all memory while the old
// mask still holds, and only then swaps the mask and fits the value. Refusals for size or memory
// thus leave the old mask in force.
ResultCode FldChgNumMaskF(_FldS* field, const char16_t* mask, bool resize) {
  if (!IsField(field)) return kBadHandle;
  if (!mask) return kBadParameter;
  uint32_t needed = field->value_size;
  if (field->Type().Is(kKindMasked)) {
    const uint32_t of_mask = MaskComputeNumMaxSizeU(mask);
    // A mask that yields no size falls back on the db size, and the result is capped at
    // kMostValueSize. If the value has 8 characters and the mask needs 12, needed is 12, and
    // without `resize` the call is refused.
    needed = std::min(of_mask ? of_mask : field->db_size, kMostValueSize);
  }
  const bool grows = needed > field->value_size;
  if (grows && !resize) return kBadParameter;
  if (!PrepareOtherLook(*field)) return kBadHandle;
  char16_t* copy = NewText(mask);  // not trimmed, since its last blank may be a literal
  if (!copy) return kOutOfMemory;
  if (grows && GrowValue(*field, needed) != kSuccess) {
    // The field does not own the copy before AdoptText, so it has to be freed here.
    MemFreeF(copy);
    return kOutOfMemory;
  }
  WorkText number(field->value_size);
  // The number is read under the old mask, hence before AdoptText replaces it. If it cannot be
  // read, the value is not shrunk and keeps its room.
  const bool shrinks = resize && needed < field->value_size &&
                       ReadShownNumber(field->value, field->texts[kDisplayMaskText], number) == kSuccess;
  AdoptText(*field, kDisplayMaskText, copy);
  // The display width follows a growing value but is not reduced with a shrinking one, and a wider
  // setting stays.
  if (grows) field->display_size = std::max(field->display_size, needed);
  if (shrinks) ShrinkValue(*field, needed, number);
  // Counted whenever resizing was allowed, even if the size came out the same. Whoever compares
  // layout versions may thus see a change too many, but misses none made here.
  if (resize && field->group) GroupInside::NoteLayoutChange(*field->group);
  FldTriggerPropChgV(field, kPropertyDisplayMask);
  return kSuccess;
}

bool FldMatchInputMaskB(_FldS* field, const char16_t* text) {
  if (!IsField(field)) return false;
  const std::u16string_view trimmed = TrimRight(TextOrEmpty(text));
  // A field without an expression accepts every text, and a blank text passes in any case. The
  // length is passed along because the trimmed view does not end at an end mark.
  return !field->input_expression || trimmed.empty() ||
         RegExpExecI(field->input_expression, trimmed.data(), static_cast<uint32_t>(trimmed.size()), nullptr,
                     nullptr) == 1;
}

// ---- Attributes

uint32_t FldGetFldAttrUl(_FldS* field) { return Member(field, &_FldS::attributes); }
ResultCode FldSetAutoIncrementF(_FldS* field, bool on) {
  return SwitchAttribute(field, kAttrAutoIncrement, on);
}
ResultCode FldSetUserFlagF(_FldS* field, bool on) { return SwitchAttribute(field, kAttrUserFlag, on); }

ResultCode FldSetFldAttrF(_FldS* field, uint32_t attributes) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  // Replaces the whole word: attributes that the caller does not name are switched off. The
  // functions for single attributes keep the others.
  SetAttributes(*field, attributes);
  Refresh(*field);
  return AnnounceAttributes(living);
}

ResultCode FldSetPrimKeyAttrF(_FldS* field) {
  const ResultCode result = SwitchAttribute(field, kAttrKey, true);
  return result ? result : AnnounceAttributes(FieldRef(field));
}

ResultCode FldSetValRequiredF(_FldS* field, bool required) {
  if (!IsField(field)) return kBadHandle;
  // Comes before the early return on purpose. If only the user setting demands a value, the
  // attribute already equals `required`, and the setting would otherwise stay and keep
  // FldIsValRequiredB true.
  if (!required) field->user_settings &= ~kUserRequired;
  // An unchanged attribute raises no event.
  if (field->Has(kAttrRequired) == required) return kSuccess;
  SwitchAttribute(field, kAttrRequired, required);
  FldTriggerPropChgV(field, kPropertyAttributes);
  return kSuccess;
}

ResultCode FldSetSelStateF(_FldS* field, bool selectable) {
  if (ResultCode result = SwitchAttribute(field, kAttrNotSelectable, !selectable)) return result;
  const FieldRef living(field);
  if (field->first_control) {
    // A control gets the new state itself instead of a plain refresh. Refresh in the other branch
    // can therefore only reach the form.
    Expect(CtlSetFldCtlSelStateF(field, field->first_control, selectable), kControlNotRefreshed);
  } else {
    Refresh(*field, kSelectabilityChanged);
  }
  return AnnounceAttributes(living);
}

ResultCode FldGetVisibleStateF(_FldS* field, uint32_t* visible_for) {
  // Cleared before the handle is checked, so after a failure the caller reads "visible for nobody"
  // and not an old value.
  if (visible_for) *visible_for = 0;
  return Get(field, visible_for, [](const _FldS& living) {
    return (living.Has(kAttrHidden) ? 0u : kVisibleForProgram) |
           (living.user_settings & kUserHidden ? 0u : kVisibleForUser);
  });
}

ResultCode FldChgAllVisibleFlagF(_FldS* field, uint32_t visible_for) {
  return ChangeVisibility(field, visible_for, kVisibleForProgram | kVisibleForUser, kVisibilityChanged);
}
ResultCode FldChgPrgVisibleFlagF(_FldS* field, bool visible) {
  // All bits are passed as the wanted state, since the next argument limits the change to the
  // program's switch. With kNoFormChange the form is not told when the field has no control.
  return ChangeVisibility(field, visible ? ~0u : 0, kVisibleForProgram, kNoFormChange);
}
ResultCode FldChgUserVisibleFlagF(_FldS* field, bool visible) {
  return ChangeVisibility(field, visible ? ~0u : 0, kVisibleForUser, kVisibilityChanged);
}

// The program and the user must both allow the field to be seen; either can hide it alone.
bool FldIsVisibleB(_FldS* field) { return Lacks(field, kAttrHidden) && !UserHasSet(field, kUserHidden); }
// The field may be used directly after the first test, which is false for a bad handle.
bool FldIsSelectableB(_FldS* field) { return FldIsVisibleB(field) && !field->Has(kAttrNotSelectable); }
bool FldIsValRequiredB(_FldS* field) { return Has(field, kAttrRequired) || UserHasSet(field, kUserRequired); }
bool FldIsPartOfPrimKeyB(_FldS* field) { return Has(field, kAttrKey); }
bool FldIsPartOfMainTblB(_FldS* field) { return Lacks(field, kAttrNotInMainTable); }
bool FldIsValUpdatableInDbB(_FldS* field) { return Lacks(field, kAttrNotUpdated); }
bool FldIsAutoIncrementB(_FldS* field) { return Has(field, kAttrAutoIncrement); }
bool FldIsUserFlagB(_FldS* field) { return Has(field, kAttrUserFlag); }
bool FldIsEchoOffB(_FldS* field) { return Has(field, kAttrEchoOff); }
bool FldIsDefValChangeableB(_FldS* field) { return Lacks(field, kAttrNoDefault); }
bool FldIsAutoSkipB(_FldS* field) { return UserHasSet(field, kUserAutoSkip); }

bool FldIsSearchableB(_FldS* field) {
  // The order of the tests is the order of precedence. Never beats always, and always beats hidden
  // and memo. What remains is searchable in the main table, and outside it only if a join or a
  // computation supplies the field.
  if (!Lacks(field, kAttrNeverSearchable)) return false;
  if (field->Has(kAttrAlwaysSearchable)) return true;
  if (field->Has(kAttrHidden) || field->type == kFldMemo) return false;
  return !field->Has(kAttrNotInMainTable) || FindJoinOf(*field) || FindComputationOf(*field);
}

// ---- The state of the value

uint32_t FldGetValStateU(_FldS* field) { return Member(field, &_FldS::state) & ~kValProposed; }
ResultCode FldSetValStateF(_FldS* field, uint32_t state) { return Set(field, &_FldS::state, state); }
bool FldIsValSetB(_FldS* field) { return FldGetValStateU(field) & kValSet; }
bool FldIsValValidB(_FldS* field) { return FldGetValStateU(field) & kValValid; }
bool FldIsValChgB(_FldS* field) { return FldGetValStateU(field) & kValChanged; }
bool FldIsFlagSetB(_FldS* field, uint32_t user_flag) {
  return FldGetValStateU(field) & BitOfUserFlag(user_flag);
}

bool IsBlankUnderMask(std::u16string_view text, const char16_t* mask) {
  text = TrimRight(text);
  if (text.empty() || !mask) return text.empty();
  WorkText work(text.size());
  MaskExtractLiteralFromMaskF(mask, work.data(), work.length() + 1, kBlank);
  // Each character must be blank or equal to the literal at its place. Under a mask whose third
  // place is a slash, "  /" is blank and "1 /" is not. Texts of different length are never equal,
  // so they count as filled.
  return std::ranges::equal(text, work.Text(),
                            [](char16_t c, char16_t literal) { return c == kBlank || c == literal; });
}

bool IsBlankValue(const _FldS& field, const SlotView& value) {
  // A formatted string carries the literals of its mask even when nothing has been entered, so it
  // needs the comparison with the mask. For the other types the view decides.
  return field.type == kFldFormattedString ? IsBlankUnderMask(value.Text(), field.texts[kInputMaskText])
                                           : value.IsBlank();
}

bool FldIsValNullB(_FldS* field) { return IsField(field) && IsBlankValue(*field, field->Value()); }
bool FldIsDbValNullB(_FldS* field) { return IsField(field) && field->DbValue().IsBlank(); }

bool FldIsFmtValNullB(_FldS* field, const char16_t* screen_value) {
  if (!IsField(field)) return false;
  if (!screen_value) return true;
  // Borrows the view of the field's own value and swaps only the data, so the text is judged by
  // the field's type and mask. Just a text gets its width from its length; for other contents
  // `screen_value` must be as wide as the field's value.
  SlotView value = field->Value();
  value.data = screen_value;
  if (value.content == Content::kText) value.width = static_cast<uint32_t>(platform::wcslen(screen_value));
  return IsBlankValue(*field, value);
}

bool FldGrpIsThisFlagSetInAnyFldB(const char16_t* group, uint32_t user_flag) {
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group), kSkipOutOfLine)) {
    if (field.state & BitOfUserFlag(user_flag)) return true;
  }
  return false;
}

bool FldGrpIsAnyValChgB(const char16_t* group) {
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group), kSkipOutOfLine)) {
    // A field changed to blank counts here too, unlike in FldGrpIsAnyValChgExceptB. The walk stops
    // at the first hit, so the trace names one field at most.
    if (!(field.state & kValChanged)) continue;
    TraceWriteV(FieldTask()->dirty_channel, 1, u"Field %s.%s is dirty\n", {field.GroupName(), +field.name});
    return true;
  }
  return false;
}

bool FldGrpIsAnyValChgExceptB(const char16_t* group, _FldS* excepted) {
  // Fields out of line are included here, in contrast to the neighbouring questions. With a null
  // `excepted` no field is left out.
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group))) {
    if (&field != excepted && field.state & kValChanged && !IsBlankValue(field, field.Value())) return true;
  }
  return false;
}

bool FldGrpHasOnlyDefValB(const char16_t* group) {
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group), kSkipOutOfLine)) {
    // A typed or loaded value that is blank does not count against the group. A group without
    // fields, or a name that no group bears, gives true.
    if (field.state & kValTypedOrLoaded && !IsBlankValue(field, field.Value())) return false;
  }
  return true;
}

bool FldGrpHasNoLineFldB(const char16_t* group) {
  return FieldsOf(KXGrp::FindGrpPo(group), kSkipOutOfLine).empty();
}

// ---- For forms and controls

uint32_t FldGetDefCtlTypeE(_FldS* field) { return Member(field, &_FldS::control_type); }
ResultCode FldSetDefCtlTypeF(_FldS* field, uint32_t control_type) {
  return Set(field, &_FldS::control_type, control_type);
}
ResultCode FldGetCtlPropF(_FldS* field, uint32_t* word) { return Get(field, word, &_FldS::control_property); }
_CtlS* FldFindFirstAttachedCtlH(_FldS* field) { return Member(field, &_FldS::first_control); }
ResultCode FldSetFirstAttachedCtlF(_FldS* field, _CtlS* control) {
  return Set(field, &_FldS::first_control, control);
}
_CtlInstS* FldFindFirstAttachedCtlInstH(_FldS* field) {
  return Member(field, &_FldS::first_control_instance);
}
ResultCode FldSetFirstAttachedCtlInstF(_FldS* field, _CtlInstS* control) {
  return Set(field, &_FldS::first_control_instance, control);
}
ResultCode FldSetCtlBoundStateF(_FldS* field, uint32_t bound) {
  return Set(field, &_FldS::control_bound, bound);
}
bool FldIsClassicFldB(_FldS* field) { return IsField(field) && !field->control_bound; }

ResultCode FldChgCtlPropF(_FldS* field, uint32_t word) {
  const ResultCode result = Set(field, &_FldS::control_property, word);
  // Only the form is told, and only when the field has no control. An existing control is left
  // alone, though Refresh would otherwise redraw it.
  if (result == kSuccess && !field->first_control) Refresh(*field, kControlPropertyChanged);
  return result;
}
