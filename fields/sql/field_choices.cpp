// The choice list of a field: reading it by SQL, replacing it, and telling those who show it.
#include "fields/choices/choice_text.h"
#include "fields/definitions/atom_choices.h"
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "resources/messages.h"
#include "siblings/database.h"
#include "siblings/database/joins.h"
#include "siblings/forms.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"

namespace {

constexpr int32_t kNotPrepared = Place(Module::FLDDB, 141);
constexpr uint32_t kNotRefreshed = Place(Module::FLDDB, 142), kNotRead = Place(Module::FLDDB, 143),
                   kNotReplaced = Place(Module::FLDDB, 144);
constexpr uint32_t kReadBySql = kAttrChoicesOnce | kAttrChoicesEachTime;

// Visits all fields, and goes on after one that is deleted meanwhile.
template <class Visit>
void WalkAllFields(Visit visit) {
  for (_FldS* field = FldGetFirstH(); field;) {
    const FieldRef current(field), following(FldGetNextH(field));
    visit(*field);
    field = current ? FldGetNextH(field) : following.Get();
  }
}

ResultCode LoadControls(const _FldS& field, const char16_t* selected) {
  return CtlSetCtlChoiceListF(field.first_control, field.display_flags & kDispFixedFont,
                              field.texts[kChoicesText], selected);
}

// Gives the field another list, or none. Its value stays the same, and is shown by the code that the new list
// has for it. If the list lacks the value, but has the code that somebody has typed, that code gets its new
// value: lists may depend on another field. If it lacks both, code and value stay as they were.
void AdoptList(_FldS& field, char16_t* list) {
  const bool is_choice = field.Type().Is(kKindChoice), is_entered = is_choice && !field.stored.KeepsDbForm();
  if (is_entered) KeepMeaning(field);
  const bool is_new = field.Text(kChoicesText) != TextOrEmpty(list);
  AdoptText(field, kChoicesText, list);
  if (is_choice && is_new && field.group) GroupInside::NoteLayoutChange(*field.group);
  if (!is_choice || !field.stored.KeepsDbForm()) return;
  WorkText value(field.db_size);
  if (const auto code = CodeInList(field, field.DbValue())) {
    field.SameValue().Put(*code);
  } else if (is_entered && ScreenToDb(FormatOf(field), field.Value(), value.AsSlot()) == kSuccess) {
    field.stored.Write();  // the value is now what the present list has for the code
  }
}

void TellHandlers(const FieldRef& field) {
  FldTriggerDispChgV(field.Get(), kDisplayChoices);
  FldTriggerPropChgV(field.Get(), kPropertyChoices);
}

// Reads the list by SQL. The old one stays until the statement has run, since the field's own value may be
// one of its inputs.
ResultCode ReadRows(const FieldRef& living, _DbConnectS* connection, const char16_t* sql) {
  _FldS& field = *living.Get();
  siblings::DbCursor statement;
  const bool is_ready = statement.OpenOnGroup(connection, sql, field.group, kNotPrepared) == kSuccess &&
                        FldBindFVSqlVarOldWayU(statement, field.GroupName(), kSearchListedThenAll, true) == 0;
  char16_t* list = nullptr;
  const ResultCode result = is_ready ? ChoiceBuildChoiceListWithSqlCmdF(statement, &list) : kAlreadyShown;
  if (!living) {
    if (list) MemFreeF(list);
    return kBadHandle;
  }
  AdoptList(field, list);
  if (!is_ready) return result;

  FldCheckChoiceSizeF(&field);
  if (living && field.first_control) {
    LoadControls(field, nullptr);
    if (living && field.first_control_instance && field.control_bound)
      Expect(CtlDispCtlInstValF(field.first_control_instance), kNotRefreshed);
  }
  if (living) RaiseFieldEvent(kEventFldAfterChoice, field);
  return result;
}

ResultCode SetAttribute(_FldS* field, bool (*is_allowed)(uint32_t type), uint32_t attribute, bool on) {
  if (!IsField(field)) return kBadHandle;
  if (!is_allowed(field->type)) return kBadMode;
  SetAttributes(*field, on ? field->attributes | attribute : field->attributes & ~attribute);
  return kSuccess;
}

}  // namespace

// ---- Reading by SQL

ResultCode FldReadChoiceListF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  if (PrgIsTavrixInDesignModeB()) return kSuccess;
  // A handler may give a list of his own now, or change the one that is read. Such a list does not count as
  // given by a caller, since he will be asked again when it is due.
  if (RaiseFieldEvent(kEventFldBeforeChoice, *field) != 0) {
    if (living) field->has_given_choices = false;
    return kSuccess;
  }
  _DbConnectS* connection = FldGetGrpConnectionH(living.Get());
  const char16_t* sql = FldGetChoiceListSqlCmdExPsz(living.Get(), &connection);
  if (!living) return kBadHandle;
  if (!sql) ShowMessage(kMessageNoCommand, {field->choice_atom, field->name, field->GroupName()});
  const ResultCode result = sql ? ReadRows(living, connection, sql) : kSuccess;
  if (sql && living) field->has_given_choices = false;
  TellHandlers(living);
  return result;
}

ResultCode FldRefreshChoiceListF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  return field->Has(kReadBySql) ? FldReadChoiceListF(field) : kSuccess;
}

bool MayHaveNewChoices(_FldS& field) {
  // Thousands of rows may hold a choice that is gone, and the list is read once for all of them.
  if (!field.Type().Is(kKindChoice) || !field.Has(kAttrChoicesOnce) || field.has_given_choices ||
      !siblings::IsAskedFirst(&field))
    return false;
  const FieldRef living(&field);
  const std::u16string former(field.Text(kChoicesText));
  const ResultCode result = FldReadChoiceListF(&field);
  if (result && living && !former.empty()) {  // the former list is better than none
    FldChgChoiceListF(&field, former.c_str());
    if (living) field.has_given_choices = false;
  }
  return !result && living && field.Text(kChoicesText) != former;
}

ResultCode KXGrp::RefreshChoiceListF() {
  return WalkFields(*this, 0, [](_FldS& field) { return FldRefreshChoiceListF(&field); });
}

ResultCode KXGrp::RefreshAllChoiceListF() {
  for (KXGrp* group = GetNextGrpPo(nullptr); group;) {
    KXGrp* following = GetNextGrpPo(group);
    if (ResultCode result = group->RefreshChoiceListF()) return result;
    group = IsGrpValidB(group) ? GetNextGrpPo(group) : IsGrpValidB(following) ? following : nullptr;
  }
  return kSuccess;
}

ResultCode FldBuildInitialChoiceListF(_FldS* field, bool silent) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  const auto drop = [&](uint32_t attribute, const char16_t* number) {
    if (!living || !field->Has(attribute)) return;
    SetAttributes(*field, field->attributes & ~attribute);
    if (!silent) ShowMessage(kMessageSourceDropped, {field->name, field->GroupName(), number});
  };
  const uint32_t control = field->first_control ? CtlGetCtlTypeE(field->first_control) : 0;
  const bool is_choice = IsChoiceType(field->type);
  if (is_choice || control == kCtlComboBox) drop(kAttrChoicesEachTime, u"0x8000");
  if (is_choice && (control == kCtlRadioButtons || control == kCtlCheckBoxes))
    drop(kAttrChoicesOnce, u"0x4000");

  if (!living) return kSuccess;
  if (field->Has(kAttrChoicesEachTime) || (field->Has(kAttrChoicesOnce) && !field->texts[kChoicesText])) {
    const ResultCode result = FldReadChoiceListF(field);
    if (living) Expect(result, kNotRead);
  }
  return kSuccess;
}

void FldBuildAllInitialChoiceListV() {
  WalkAllFields([](_FldS& field) {
    if (IsChoiceType(field.type)) FldBuildInitialChoiceListF(&field, false);
  });
}

// ---- Replacing

ResultCode FldChgChoiceListExF(_FldS* field, const char16_t* list, bool notify) {
  if (!IsField(field)) return kBadHandle;
  const bool was_available = FldIsChoiceAvailableB(field);
  char16_t* copy = list ? NewText(TrimRight(TextOrEmpty(list))) : nullptr;
  AdoptList(*field, copy);
  field->has_given_choices = copy;
  if (notify) FldNotifyChoiceListChgV(field, was_available);
  return list && !copy ? kOutOfMemory : kSuccess;
}

ResultCode FldChgChoiceListF(_FldS* field, const char16_t* list) {
  return FldChgChoiceListExF(field, list, true);
}

void FldNotifyChoiceListChgV(_FldS* field, bool was_available) {
  if (!IsField(field)) return;
  const FieldRef living(field);
  // This is asked before the handlers run: one that changes the list again sends its own notice.
  const bool is_available = FldIsChoiceAvailableB(field);
  if (!field->first_control) {
    siblings::FormRefreshFldF(field, siblings::kChoicesChanged);
  } else if (ResultCode result = LoadControls(*field, field->value); result != kBadParameter) {
    Expect(result, kNotRefreshed);
  }
  FldCheckChoiceSizeF(living.Get());
  TellHandlers(living);
  const _MasterS* master = MisFindCurMasterP();
  if (is_available != was_available && master && master->main_window)
    platform::SendMessageW(master->main_window, PRGM_INFOCHANGED, 0, 0);
}

ResultCode FldTriggerChoiceListChgF(_FldS* field, bool was_available) {
  if (!IsField(field)) return kBadHandle;
  FldNotifyChoiceListChgV(field, was_available);
  return kSuccess;
}

ResultCode FldCheckChoiceSizeF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  size_t longest = 0;
  for (ChoiceReader reader(field->texts[kChoicesText], ChoiceRules::Current()); reader.Next();)
    longest = std::max(longest, reader->code.size());
  if (longest <= field->value_size) return kSuccess;
  char16_t name[2 * (kMostFieldName + 1)];
  FldBuildVarNameF(field, name);
  ShowMessage(kMessageCodeTooLong, {name, static_cast<uint32_t>(longest), field->value_size});
  return kSuccess;
}

void FldResolveFldAtChoiceListV(_FldS* field) {
  if (!IsField(field) || field->Has(kReadBySql) || !field->Text(kChoicesText).starts_with(u'@')) return;
  const char16_t* list;
  if (AtomGetTxtF(field->texts[kChoicesText] + 1, CtlGetActiveBankU(), &list, kAtomGlobalText)) return;
  if (Expect(FldChgChoiceListExF(field, list, false), kNotReplaced)) FldCheckChoiceSizeF(field);
}

void FldResolveAtChoiceListV() {
  for (uint32_t tried = 0; _FldS* field = NextFieldNamingAnAtom(tried);) {
    tried = field->unique_id;
    FldResolveFldAtChoiceListV(field);
  }
}

// ---- Attributes

uint32_t FldGetAutoRefreshChoiceListModeE(_FldS* field) {
  const uint32_t attributes = FldGetFldAttrUl(field);
  return attributes & kAttrRefreshChoices1 ? 1 : attributes & kAttrRefreshChoices2 ? 2 : 0;
}

ResultCode FldSetAutoRefreshChoiceListModeF(_FldS* field, uint32_t mode) {
  constexpr uint32_t kBits[] = {0, kAttrRefreshChoices1, kAttrRefreshChoices2};
  if (!IsField(field)) return kBadHandle;
  if (mode >= std::size(kBits)) return kBadParameter;
  SetAttributes(*field, (field->attributes & ~(kAttrRefreshChoices1 | kAttrRefreshChoices2)) | kBits[mode]);
  return kSuccess;
}

bool FldIsUnknownChoiceInvalidateValueB(_FldS* field) {
  return FldGetFldAttrUl(field) & kAttrRefuseUnknownChoice;
}

ResultCode FldSetIsUnknownChoiceInvalidateValueF(_FldS* field, bool on) {
  return SetAttribute(field, IsChoiceType, kAttrRefuseUnknownChoice, on);
}

bool FldIsIntValueCopiedIfUnknownChoiceB(_FldS* field) {
  return FldGetFldAttrUl(field) & kAttrCopyUnknownChoice;
}

ResultCode FldSetIsIntValueCopiedIfUnknownChoiceF(_FldS* field, bool on) {
  return SetAttribute(field, IsSingleChoice, kAttrCopyUnknownChoice, on);
}
