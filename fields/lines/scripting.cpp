// The services for scripts. They keep no state: each finds the instance, the line and the form that a plain
// operation on a field needs, and calls that.
#include "fields/lines/scripting.h"

#include <optional>

#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "siblings/forms.h"
#include "zqkrnl/card.h"
#include "zqkrnl/err.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/wrp.h"

namespace {

using namespace siblings;

constexpr uint32_t At(uint16_t number) { return Place(Module::fldspt, number); }
constexpr uint32_t kLineNotLoaded = At(3);
constexpr VisitedLine::Places kPlacesOfSetting = {At(13), At(14), At(15), At(16), At(17), At(18)};
constexpr uint32_t kMessageFieldMadeVisible = 1025;

template <class Value>
void Tell(Value* place, std::type_identity_t<Value> value) {
  if (place) *place = value;
}

// ---- Forms

Form* ActiveFormOf(const KXGrp& group) { return FormOfGInstH(group.GetActiveGInstH()); }

Form* AnyFormOf(const _FldS& field) {
  if (!field.group) return nullptr;
  Form* form = ActiveFormOf(*field.group);
  for (_GrpInstS* instance = field.group->GetFirstGInstH(); instance && !form;
       instance = GinstGetNextGInstH(instance)) {
    form = FormOfGInstH(instance);
  }
  return form;
}

// ---- Lines

// Replaces a null instance by the active one, and line 0 by the current one. The line stays 0 where there is
// none.
ResultCode FindLine(_FldS* field, _GrpInstS*& instance, uint32_t& line) {
  if (!IsField(field) || (instance && !GinstGetTypeU(instance))) return kBadHandle;
  if (instance && GinstGetGrpH(instance) != field->group) return kBadParameter;
  if (!instance) instance = field->ActiveInstance();
  if (!instance) {
    line = 0;
    return kSuccess;
  }
  if (line == 0) {
    line = GinstGetCurLineU(instance);
    return kSuccess;
  }
  const uint32_t last = GinstGetTypeU(instance) == kVerticalInstance ? 1 : GinstGetNbOfLineU(instance);
  return line <= last ? kSuccess : kOutOfBound;
}

// Reads the screen form of a line's value, for FldSptGetLineValP and others. Returns why there is no text.
ResultCode ReadLine(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* buffer, uint32_t size,
                    char16_t*& text, bool& allocated) {
  if (ResultCode result = FindLine(field, instance, line)) return result;
  if (line == 0 || IsInFields(instance, line)) {
    text = field->SameValue().Characters();
    return kSuccess;
  }

  Slot value = field->SameValue();
  const bool fits = buffer && size > value.width;
  text = fits ? buffer : NewText(uint64_t{value.width});
  if (!text) {
    ErrDispOOMV();
    return kOutOfMemory;
  }
  allocated = !fits;
  value.data = text;
  memset(value.Bytes().data() + value.ByteSize(), 0, value.UnitSize());
  PutClearedValue(*field, value);
  Expect(GinstLoadFldValF(instance, field, RowsetLine(instance, line), text), kLineNotLoaded);
  return kSuccess;
}

// Takes the trailing blanks off a screen text. One that is the field's own is copied for that.
ResultCode TrimScreenText(const _FldS& field, char16_t* buffer, uint32_t size, char16_t*& text,
                          bool& allocated) {
  const std::u16string_view trimmed = TrimRight(TextOrEmpty(text));
  if (text != field.value) {
    text[trimmed.size()] = 0;
  } else if (buffer && trimmed.size() < size) {
    CopyCut(text = buffer, size, trimmed);
  } else {
    text = NewText(trimmed);
    allocated = text != nullptr;
  }
  return text ? kSuccess : kOutOfMemory;
}

// ---- Groups

ResultCode CheckCurrentLine(const KXGrp* group) {
  if (!KXGrp::IsGrpValidB(group)) return kBadHandle;
  return group->GetNbOfFldU() == 0 || HasNoLine(group->GetActiveGInstH()) ? kNotFound : kSuccess;
}

void TellOfInvalidField(_GrpInstS* instance, const FieldRef& field, uint32_t made_visible) {
  if (Form* form = FormOfGInstH(instance); form && field) FormNoteInvalidFldV(form, field.Get());
  if (instance && field) GinstNotifyViewSinksF(instance, kViewAnswerValidated, field.Get(), made_visible);
  const _MasterS* master = MisFindCurMasterP();
  if (made_visible && master && master->main_window)
    platform::SendMessageW(master->main_window, kMessageFieldMadeVisible, 0, 0);
}

bool MayScriptMake(uint32_t type, uint32_t attributes) {
  if (!IsFieldType(type) || TypeOf(type).Is(kKindUnnamed)) return false;
  if (attributes & kAttrChoicesOnce && attributes & kAttrChoicesEachTime) return false;
  return !(attributes & kAttrKey && attributes & (kAttrNotInMainTable | kAttrOutOfLine));
}

}  // namespace

// ---- Visiting a line

VisitedLine::VisitedLine(_GrpInstS* instance, uint32_t line, const Places& places)
    : group_(GinstGetGrpH(instance)), instance_(instance), places_(places) {
  instance_is_saved_ = Step(group_ ? group_->SaveActiveGInstF() : kBadHandle, places.save_instance);
  if (!instance_is_saved_ || !Step(GinstExSelGInstF(instance, false, 0), places.select_instance)) return;
  if (GinstGetCurLineU(instance) == line) return;
  line_is_saved_ = Step(GinstSaveLinePosF(instance), places.save_line);
  if (line_is_saved_) Step(GinstExSelLineF(instance, line, kSelectQuietly, 0), places.select_line);
}

VisitedLine::~VisitedLine() {
  if (line_is_saved_ && GinstGetTypeU(instance_))
    Expect(GinstRestoreLinePosF(instance_, false), places_.restore_line);
  if (instance_is_saved_ && KXGrp::IsGrpValidB(group_))
    Expect(group_->RestoreActiveGInstF(false), places_.restore_instance);
}

bool VisitedLine::Step(ResultCode result, uint32_t place) { return Expect(failure_ = result, place); }

// ---- The context

void FldSptGetFldContextV(_FldS* field, char16_t* group_name, _GrpInstS** active_instance, void** form,
                          _VsScrnS** screen, uint32_t* instance_type) {
  field = FldValidHndH(field);
  _GrpInstS* instance = field ? field->ActiveInstance() : nullptr;
  Form* found = field && !active_instance ? AnyFormOf(*field) : FormOfGInstH(instance);
  if (group_name) CopyCut(group_name, kMostFieldName + 1, field ? field->GroupName() : u"");
  Tell(active_instance, instance);
  Tell(form, found);
  Tell(screen, FormScreenH(found));
  Tell(instance_type, GinstGetTypeU(instance));
}

// ---- Values

char16_t* FldSptGetLineValP(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* buffer, uint32_t size,
                            bool* allocated) {
  if (!allocated) return nullptr;
  char16_t* text = nullptr;
  ReadLine(instance, field, line, buffer, size, text, *allocated = false);
  return text;
}

ResultCode FldSptGetPrgValueF(_GrpInstS* instance, _FldS* field, uint32_t line, bool raw, char16_t* buffer,
                              uint32_t size, char16_t** value, bool* caller_frees) {
  if (!value || !caller_frees) return IsField(field) ? kBadParameter : kBadHandle;
  *value = nullptr;
  *caller_frees = false;
  ResultCode result = raw ? ReadLine(instance, field, line, buffer, size, *value, *caller_frees)
                          : FindLine(field, instance, line);
  if (result != kSuccess) return result == kOutOfBound ? kBadParameter : result;
  if (raw)
    return field->type == kFldRaw ? kSuccess : TrimScreenText(*field, buffer, size, *value, *caller_frees);

  std::optional<OwnValueAside> own;
  if (line != 0 && !IsInFields(instance, line)) {
    own.emplace(*field);
    PutClearedValue(*field, field->SameValue());
    Expect(GinstLoadFldValF(instance, field, RowsetLine(instance, line), field->SameValue().Characters()),
           kLineNotLoaded);
  }
  return FldCnvTxtToPrgValF(field, field->value, buffer, size, value, caller_frees);
}

ResultCode FldSptSetPrgValueF(_GrpInstS* instance, _FldS* field, uint32_t line, const char16_t* value,
                              bool changed, uint32_t reason, bool raw) {
  if (ResultCode result = FindLine(field, instance, line)) return result;
  if (!value) return kBadParameter;
  if (line == 0) return FormSetFldValF(FormOfGInstH(instance), field, value, changed, reason, raw);

  // The value may lie in a field of the group, and those are about to get another line.
  const size_t bytes = field->type == kFldRaw ? field->value_size : TextOrEmpty(value).size() * sizeof *value;
  WorkText kept((bytes + 1) / sizeof *value);
  memcpy(kept.data(), value, bytes);
  const FieldRef living(field);
  const VisitedLine visited(instance, line, kPlacesOfSetting);
  if (visited.failure()) return visited.failure();
  return FormSetFldValF(FormOfGInstH(instance), living.Get(), kept.data(), changed, reason, raw);
}

// ---- The current line of a group

ResultCode FldSptGrpCopyFldF(KXGrp* source, KXGrp* destination, uint32_t options) {
  if (!KXGrp::IsGrpValidB(destination)) return kBadHandle;
  for (const KXGrp* group : {source, destination}) {
    if (ResultCode result = CheckCurrentLine(group)) return result;
  }
  return FldGrpCopyAllFldToFldF(FormScreenH(ActiveFormOf(*destination)), source->GetNamePsz(),
                                destination->GetNamePsz(), options);
}

ResultCode FldSptGrpResetAnsF(KXGrp* group) {
  if (ResultCode result = CheckCurrentLine(group)) return result;
  return FldGrpChgAllValToDefValF(group->GetNamePsz(), FormScreenH(ActiveFormOf(*group)));
}

ResultCode FldSptGrpValidAnsF(KXGrp* group, bool stop, bool clear_errors, _FldS** failed_field,
                              ResultCode* code, uint32_t* made_visible) {
  Tell(failed_field, nullptr), Tell(code, kSuccess), Tell(made_visible, 0);
  if (ResultCode result = CheckCurrentLine(group)) return result;
  _GrpInstS* instance = group->GetActiveGInstH();
  Form* form = FormOfGInstH(instance);
  _FldS* failed = nullptr;
  uint32_t shown = 0;
  if (FldGrpValidAllValF(group->GetNamePsz(), stop, clear_errors, FormScreenH(form), FormWindowH(form),
                         &failed, &shown) != kSuccess) {
    const FieldRef living(FldValidHndH(failed));
    TellOfInvalidField(instance, living, shown);
    Tell(failed_field, living.Get()), Tell(code, kInvalidValue);
  }
  Tell(made_visible, shown);
  return kSuccess;
}

// ---- A field on its form

ResultCode FldSptValidateFldF(_FldS* field, ResultCode* code, char16_t* error_text, uint32_t size) {
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  Form* form = AnyFormOf(*field);
  const ResultCode result = FldExValidValF(FormScreenH(form), FormWindowH(form), field, error_text, size);
  Tell(code, result);
  if (result != kSuccess && form && living && FormCurFldH(form) != field)
    FormMakeFldCurF(form, field, 0, 0, 0);
  return kSuccess;
}

ResultCode FldSptSelFldF(_FldS* field, uint32_t mode, uint32_t option, uint32_t* answer) {
  if (!IsField(field)) return kBadHandle;
  if (mode > 2 || option > 2) return kBadParameter;
  const FieldRef living(field);
  Form* form = AnyFormOf(*field);
  if (!form) form = static_cast<Form*>(WrpFindFormByFldH(field));
  if (!living) return kBadHandle;
  if (!form) return kBadMode;
  Tell(answer,
       mode == 0 ? FormMakeFldCurF(form, field, 0, option, 0) : FormSelFldF(form, field, mode, option));
  return kSuccess;
}

ResultCode FldSptPopupChoiceListF(WindowHandle parent, _FldS* field, const char16_t* title,
                                  uint32_t* answer) {
  if (!IsField(field)) return kBadHandle;
  Form* form = AnyFormOf(*field);
  Tell(answer, FldOpenChoiceListDlgWithTitleF(parent, FormScreenH(form), FormWindowH(form), field,
                                              title ? title : u""));
  return kSuccess;
}

// ---- Making and deleting

ResultCode FldSptAddFldF(KXGrp* group, const char16_t* name, uint32_t position, const char16_t* table,
                         const char16_t* column, uint32_t type, uint32_t attributes, uint32_t least_size,
                         uint32_t size, uint32_t decimals, Bcd* minimum, Bcd* maximum,
                         const char16_t* join_atom, const char16_t* choice_atom, _FldS** field) {
  Tell(field, nullptr);
  if (!KXGrp::IsGrpValidB(group)) return kBadHandle;
  if (NameOf(name).empty() || !MayScriptMake(type, attributes)) return kBadParameter;
  if (size > kMostValueSize || least_size > size || decimals > size) return kBadParameter;
  const ResultCode result =
      FldExAddFldF(ModFindPrivateModuleH(), group, name, position, table, column, join_atom, type, attributes,
                   0, 0, 0, 0, 0, 0, least_size, size, 0, minimum, maximum, decimals, 0, nullptr, choice_atom,
                   nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, kCtlEdit, nullptr, nullptr);
  if (result == kSuccess) Tell(field, group->FindFldH(name));
  return result;
}

ResultCode FldSptDelFldF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (!field->group) return kNotFound;
  return field->group->GetGInstCountU() > 0 ? kInUse : FldDelFldF(field);
}

ResultCode FldSptGrpDelGrpF(KXGrp* group) {
  if (!KXGrp::IsGrpValidB(group)) return kBadHandle;
  if (group->GetGInstCountU() > 0 || CardGrpFindByGrpH(group)) return kInUse;
  const ResultCode result = FldGrpDelAllFldExF(group->GetNamePsz());
  return result == kSuccess || result == kNotFound ? KXGrp::DelGrpF(group) : result;
}
