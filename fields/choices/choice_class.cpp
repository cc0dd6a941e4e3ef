// A choice list as an object (zqkrnl/kxchoicelst.h).
//
// An object's own text is a kernel block and the field lives in a data instance, but the host decides when
// the object goes. So every object that has either is registered in that instance, whose end makes it an
// orphan: without type, text and field, for good.
#include "zqkrnl/kxchoicelst.h"

#include "fields/choices/choice_task.h"
#include "fields/choices/choice_text.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "zqkrnl/db.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/strpad.h"

namespace {

using std::u16string_view;

// Keeps a choice list either as a text of its own or in the field it is attached to, and offers
// the list functions on it. GetChoiceListPsz picks the source for reading, and changes build a new
// text and give it to Replace, which takes ownership. An object needs a type first, from CreateF
// or SetFldV; until then its methods refuse or find nothing. A field can die before the object
// does, so GetFldH checks it at each use. Once Orphan has run, the object cannot be given a type
// again.
void FreeText(char16_t* text) {
  if (text) Expect(MemFreeF(text), Place(Module::KXChoiceLst, 1));
}

// Returns whether the object has been created, and its field, if it was attached to one, still lives.
bool CanChange(const KXChoiceLst& object, const _FldS* attached) {
  // When the field has died, GetFldH() gives null while `attached` is still the old pointer, so
  // the two differ.
  return object.GetTypeU() != 0 && object.GetFldH() == attached;
}

// `part` selects the member of the entry to copy. `size` includes the terminator and must be at
// least 1, or `size - 1` would wrap around; the methods below run Check first.
ResultCode HandPart(const char16_t* list, uint32_t index, u16string_view ChoiceEntry::*part, char16_t* buffer,
                    uint32_t size) {
  ChoiceReader reader(list, ChoiceRules::Current());
  bool was_found = reader.FindIndex(index);
  HandChoicePart((*reader).*part, buffer, size - 1);
  return was_found ? kSuccess : kNotFound;
}

// These two convert an answer in the form that the mode of PopupF names to a screen value, and back.

void AnswerToCodes(const char16_t* list, uint32_t type, uint32_t mode, const char16_t* answer,
                   char16_t* codes, uint32_t length) {
  if (mode == KXChoiceLst::kPopupDbValue) {
    ChoiceCnvValToCodeF(list, type, answer, codes, length, false);
  } else if (mode == KXChoiceLst::kPopupScreenValue) {
    HandChoicePart(answer, codes, length);
  } else {
    // Answers count from one, indexes from zero: "3" selects index 2. An answer of "0" or without
    // a number wraps to 4294967295, which lies beyond the list. HandPart expects the size with the
    // terminator, hence `length + 1`.
    HandPart(list, static_cast<uint32_t>(platform::_wtoi(answer)) - 1, &ChoiceEntry::code, codes, length + 1);
  }
}

void CodesToAnswer(const char16_t* list, uint32_t type, uint32_t mode, const char16_t* codes,
                   char16_t* answer, uint32_t size) {
  if (mode == KXChoiceLst::kPopupDbValue) {
    ChoiceCnvCodeToValF(list, type, codes, answer, size - 1, false);
  } else if (mode == KXChoiceLst::kPopupScreenValue) {
    HandChoicePart(codes, answer, size - 1);
  } else {
    // Adds the one that AnswerToCodes takes off: index 2 is answered as "3".
    platform::FormatText(answer, size, u"%u",
                         ChoiceCnvCodeToIndexU(list, type, codes, nullptr, kCompareByCode) + 1);
  }
}

}  // namespace

// ---- Life

KXChoiceLst::KXChoiceLst() { JoinInstance(); }

KXChoiceLst::~KXChoiceLst() { Orphan(); }

void KXChoiceLst::Detach() {}

// Registers the object in the current data instance, unless it has one. This is called when it gets a text or
// a field, since it may have been made before there was an instance.
void KXChoiceLst::JoinInstance() {
  _ChoiceTaskS* current = _ChoiceTaskS::Current();
  if (current && !task_) current->Register(this);
}

// Frees the object's text. While another data instance is current, the block stays until its own instance
// ends.
void KXChoiceLst::FreeOwnText() {
  if (task_ && task_ == _ChoiceTaskS::Current()) FreeText(own_text_);
  // Cleared even when the block was not freed, so that this object cannot use it or free it later.
  own_text_ = nullptr;
}

void KXChoiceLst::Orphan() {
  // Has to come before Unregister, because FreeOwnText decides by `task_` whether it may free the
  // block.
  FreeOwnText();
  if (task_) task_->Unregister(this);
  type_ = 0;
  field_ = nullptr;
  // From here on CreateF and SetFldV refuse, so the type stays 0 and methods that check it return
  // kBadHandle.
  is_orphan_ = true;
}

ResultCode KXChoiceLst::CreateF(uint32_t type) {
  if (is_orphan_) return kBadHandle;
  // A type is given once. Only SetFldV can reset it, and after SetFldV(nullptr) a new CreateF is
  // possible.
  if (type_ != 0) return kAlreadyExists;
  if (!IsChoiceType(type)) return kBadParameter;
  type_ = type;
  return kSuccess;
}

void KXChoiceLst::SetFldV(_FldS* field) {
  if (is_orphan_) return;
  field_ = field;
  // The id is kept beside the pointer so that GetFldH can notice when the pointer no longer stands
  // for the same field.
  field_id_ = FldGetUniqueIdU(field);
  type_ = 0;
  if (!field) return;
  JoinInstance();
  uint32_t type = FldGetTypeU(field);
  // A field of another type is treated as an alphanumeric choice, so the object has a usable type
  // whenever it has a field.
  type_ = IsChoiceType(type) ? type : kFldAlphanumericChoice;
}

_FldS* KXChoiceLst::GetFldH() const {
  // The id is compared before the handle is validated: a valid handle alone could belong to a
  // newer field in the same place.
  return FldGetUniqueIdU(field_) == field_id_ ? FldValidHndH(field_) : nullptr;
}

ResultCode KXChoiceLst::Check(const void* output, uint32_t size) const {
  if (type_ == 0) return kBadHandle;
  // Insisting on a size above 0 lets the callers compute `size - 1` without wrapping around.
  return output && size > 0 ? kSuccess : kBadParameter;
}

// ---- The text

ResultCode KXChoiceLst::Replace(char16_t* list) {
  // An orphan takes this branch as well, with a null field, so it never gets a text of its own
  // that no instance would free.
  if (field_ || is_orphan_) {
    _FldS* field = GetFldH();
    ResultCode result = FldChgChoiceListF(field, list);
    // Failure is unexpected only for a living field; for a dead one the result is just returned.
    if (field) Expect(result, Place(Module::KXChoiceLst, 2));
    // The list is freed whether or not the field took the change. Callers must not touch it after
    // Replace, whatever the result.
    FreeText(list);
    return result;
  }
  // A caller may pass the object's own text back; freeing it then would leave `own_text_` pointing
  // to a released block. The old text goes before JoinInstance, while `task_` still says where it
  // belongs.
  if (list != own_text_) FreeOwnText();
  JoinInstance();
  own_text_ = list;
  return kSuccess;
}

void KXChoiceLst::SetChoiceV(char16_t* list) { Replace(list); }

ResultCode KXChoiceLst::PutChoiceListF(char16_t* list) {
  // After a refusal the list still belongs to the caller; in the other case Replace has taken it.
  if (!CanChange(*this, field_)) return kBadHandle;
  SetChoiceV(list);
  return kSuccess;
}

const char16_t* KXChoiceLst::GetChoiceListPsz() const {
  if (type_ == 0) return nullptr;
  if (!field_) return own_text_;
  const char16_t* list = nullptr;
  // Null means that the list cannot be had, as with a dead field, while a living field without a
  // list gives an empty text. AddChoiceU depends on the difference. The pointer is only good until
  // the list is next replaced.
  if (FldGetChoiceListF(GetFldH(), &list) != kSuccess) return nullptr;
  return list ? list : u"";
}

// ---- Reading

uint32_t KXChoiceLst::GetCountU() const { return ChoiceGetNbOfChoiceU(GetChoiceListPsz()); }

ResultCode KXChoiceLst::GetNValueF(uint32_t index, char16_t* value, uint32_t size) const {
  if (ResultCode error = Check(value, size)) return error;
  bool was_found = ChoiceFindNChoiceValF(GetChoiceListPsz(), type_, index, value, size - 1) == 0;
  // ChoiceFindNChoiceValF fills the buffer with blanks up to its length, so they are taken off
  // again here.
  StrTrimStrRightU(value);
  return was_found ? kSuccess : kNotFound;
}

ResultCode KXChoiceLst::GetNCodeF(uint32_t index, char16_t* code, uint32_t size) const {
  if (ResultCode error = Check(code, size)) return error;
  return HandPart(GetChoiceListPsz(), index, &ChoiceEntry::code, code, size);
}

ResultCode KXChoiceLst::GetNDescF(uint32_t index, char16_t* description, uint32_t size) const {
  if (ResultCode error = Check(description, size)) return error;
  return HandPart(GetChoiceListPsz(), index, &ChoiceEntry::description, description, size);
}

int32_t KXChoiceLst::ExtractChoiceI(int32_t position, char16_t* value, uint32_t value_size, char16_t* code,
                                    uint32_t code_size, char16_t* description,
                                    uint32_t description_size) const {
  const char16_t* list = GetChoiceListPsz();
  if (!list || position < 0) return -1;
  // A position past the end is moved back to the end, where no entry is found and the result is
  // -1.
  const char16_t* cursor = list + platform::wcsnlen(list, static_cast<size_t>(position));
  // For a size of 0 the buffer is passed as null, so the wrapped length beside it has nothing to
  // apply to.
  uint32_t kind =
      ChoiceGetNextChoiceF(&cursor, value_size ? value : nullptr, value_size - 1, code_size ? code : nullptr,
                           code_size - 1, description_size ? description : nullptr, description_size - 1);
  // The result is the position for the next call: begin with 0 and go on until -1.
  return kind == kChoiceListEnd ? -1 : static_cast<int32_t>(cursor - list);
}

// ---- Checking, searching, converting

ResultCode KXChoiceLst::IsCodeValidF(char16_t* screen_value, bool* is_valid) const {
  // For a single choice the check may also change `screen_value`, giving it the case of the entry
  // it found.
  if (ResultCode error = Check(is_valid)) return error;
  *is_valid = ChoiceIsCodeValidB(GetChoiceListPsz(), screen_value, type_);
  return kSuccess;
}

ResultCode KXChoiceLst::IsValueValidF(const char16_t* db_value, bool* is_valid) const {
  if (ResultCode error = Check(is_valid)) return error;
  // Only the outcome counts and the codes are thrown away. Those of a multiple choice that do not
  // fit are left out without making the value invalid.
  char16_t codes[kChoicePartLength + 1];
  *is_valid = ChoiceCnvValToCodeF(GetChoiceListPsz(), type_, db_value, codes, kChoicePartLength, false) == 0;
  return kSuccess;
}

ResultCode KXChoiceLst::FindValueF(const char16_t* value, uint32_t* index, _CmpMethodWithDefE method) const {
  // The result code speaks of the arguments only. A value that is not in the list gives kSuccess
  // and kNoChoice in `index`; FindCodeF and FindDescF do the same.
  if (ResultCode error = Check(index)) return error;
  *index = ChoiceCnvValToIndexU(GetChoiceListPsz(), type_, value, nullptr, method);
  return kSuccess;
}

ResultCode KXChoiceLst::FindCodeF(const char16_t* code, uint32_t* index, _CmpMethodWithDefE method) const {
  if (ResultCode error = Check(index)) return error;
  *index = ChoiceCnvCodeToIndexU(GetChoiceListPsz(), type_, code, nullptr, method);
  return kSuccess;
}

ResultCode KXChoiceLst::FindDescF(const char16_t* description, uint32_t* index,
                                  _CmpMethodWithDefE method) const {
  if (ResultCode error = Check(index)) return error;
  *index = ChoiceCnvDescToIndexU(GetChoiceListPsz(), description, nullptr, method);
  return kSuccess;
}

ResultCode KXChoiceLst::ConvertValueToCodeF(const char16_t* db_value, char16_t* screen_value,
                                            uint32_t size) const {
  if (ResultCode error = Check(screen_value, size)) return error;
  // The conversion's own outcome is not returned: a value without an entry gives kSuccess and an
  // empty text.
  ChoiceCnvValToCodeF(GetChoiceListPsz(), type_, db_value, screen_value, size - 1, false);
  return kSuccess;
}

ResultCode KXChoiceLst::ConvertCodeToValueF(const char16_t* screen_value, char16_t* db_value,
                                            uint32_t size) const {
  if (ResultCode error = Check(db_value, size)) return error;
  ChoiceCnvCodeToValF(GetChoiceListPsz(), type_, screen_value, db_value, size - 1, false);
  return kSuccess;
}

// ---- Changing

uint32_t KXChoiceLst::AddChoiceU(const char16_t* value, const char16_t* code, const char16_t* description,
                                 uint32_t index) {
  const char16_t* list = GetChoiceListPsz();
  ChoiceRules rules = ChoiceRules::Current();
  ChoiceReader reader(list, rules);
  // This search does two jobs. It refuses a code that is already there, without regard to case,
  // and when it fails it has read the whole list, so that `reader.count()` below is the number of
  // entries.
  if (!list || FindChoiceCode(reader, rules.Cut(TextOrEmpty(code)))) return kNoChoice;
  // A larger index means "at the end": with 3 entries, 9 becomes 3. The corrected index is also
  // what the caller gets back.
  index = std::min(index, reader.count());
  char16_t* longer = ChoiceAddChoicePsz(list, index, value, code, description);
  if (!longer) return kNoChoice;
  if (ChoiceGetNbOfChoiceU(longer) <= reader.count()) {  // an entry without any part cannot be the last
    // The text has not been given to Replace yet, so it has to be freed here.
    FreeText(longer);
    return kNoChoice;
  }
  return Replace(longer) == kSuccess ? index : kNoChoice;
}

ResultCode KXChoiceLst::RemoveChoiceF(uint32_t index) {
  const char16_t* list = GetChoiceListPsz();
  // A null list counts as empty, so every index ends here.
  if (index >= ChoiceGetNbOfChoiceU(list)) return kNotFound;
  // The entry is removed in place, and the current text may belong to the field, so the work is
  // done on a copy that Replace then takes over.
  char16_t* copy = NewText(TextOrEmpty(list));
  if (!copy) return kOutOfMemory;
  ChoiceRemoveChoiceByIndexF(copy, index);
  return Replace(copy);
}

ResultCode KXChoiceLst::MergeChoiceListF(uint32_t merge_type, const KXChoiceLst* other) {
  if (type_ == 0) return kBadHandle;
  char16_t* merged;
  ResultCode result = ChoiceMergeChoiceListF(GetChoiceListPsz(), other ? other->GetChoiceListPsz() : nullptr,
                                             &merged, merge_type);
  // `merged` has no initial value and may be read only after success.
  return result == kSuccess ? Replace(merged) : result;
}

ResultCode KXChoiceLst::SortChoiceListF(uint32_t by_description, uint32_t sort_order) {
  if (!CanChange(*this, field_)) return kBadHandle;
  const char16_t* list = GetChoiceListPsz();
  // Without a list there is nothing to sort, which counts as success.
  if (!list) return kSuccess;
  char16_t* copy = NewText(TextOrEmpty(list));
  if (!copy) return kOutOfMemory;
  ResultCode result = ChoiceSortChoiceListF(copy, by_description, sort_order);
  if (result == kSuccess) return Replace(copy);
  // Replace takes the copy only after a successful sort; otherwise it is still ours to free.
  FreeText(copy);
  return result;
}

ResultCode KXChoiceLst::BuildFromDbF(_FVSqlS* statement) {
  if (type_ == 0) return kBadHandle;
  if (field_) {
    const char16_t* group = nullptr;
    if (ResultCode result = FldGetGrpNameF(GetFldH(), &group)) return result;
    // The statement's variables are bound from the field's group before the query runs. Anything
    // but 0 is returned as the result, and the list stays as it was.
    if (uint32_t failures = FldBindFVSqlVarOldWayU(statement, group, kSearchListedThenAll, false))
      return failures;
  }
  char16_t* list = nullptr;
  ResultCode result = ChoiceBuildChoiceListWithSqlCmdF(statement, &list);
  return result == kSuccess ? Replace(list) : result;
}

ResultCode KXChoiceLst::BuildFromDbF(_DbConnectS* connection, const char16_t* sql, uint32_t first_number,
                                     uint32_t second_number, KXGrp* group, _CardGrpS* card_group) {
  if (!CanChange(*this, field_)) return kBadHandle;
  // CanChange has just confirmed that `field_` is still the living field, so it can be used
  // directly to find the group.
  if (!group) group = FldGetGrpH(field_);
  char16_t* list = nullptr;
  ResultCode result =
      ChoiceBuildChoiceListOldWayF(connection, sql, group, card_group, first_number, second_number, &list);
  return result == kSuccess ? Replace(list) : result;
}

ResultCode KXChoiceLst::BuildFromDbF(_DbConnectS* connection, const char16_t* sql, uint32_t first_number,
                                     uint32_t second_number) {
  return BuildFromDbF(connection, sql, first_number, second_number, nullptr, nullptr);
}

// ---- The dialog

ResultCode KXChoiceLst::PopupF(WindowHandle parent, char16_t* answer, const char16_t* title, uint32_t size,
                               uint32_t mode) {
  if (ResultCode error = Check(answer, size)) {
    // An object without a type still leaves an empty answer, so the caller does not mistake its
    // own input for a choice.
    if (answer && size > 0) answer[0] = 0;
    return error;
  }
  // The dialog works on a copy: the list may change while it is open. The codes lie after it in the same
  // block.
  u16string_view original = TextOrEmpty(GetChoiceListPsz());
  const auto length = static_cast<uint32_t>(original.size());
  // Doubling is done in 64 bits so that it cannot overflow. For a list of 10 characters the
  // terminator is at 10 and the codes start at 11, with room for another 10 characters.
  char16_t* list = NewText(uint64_t{length} * 2 + 1);
  if (!list) {
    ErrDispOOMV();
    return kOutOfMemory;
  }
  // The copy brings no terminator along; `list[length]` has to be 0 already from NewText.
  std::copy(original.begin(), original.end(), list);
  char16_t* codes = list + length + 1;
  // Taken before the dialog opens, since the object may change or become an orphan meanwhile.
  // After the dialog only local variables are used.
  const uint32_t type = type_;

  // `answer` is both input and output, so the preselection must be read from it before it is
  // emptied on the next line.
  AnswerToCodes(list, type, mode, answer, codes, length);
  answer[0] = 0;
  if (!parent) parent = platform::GetFocus();
  // Any result but 0 leaves the answer empty, and PopupF still returns kSuccess. The caller tells
  // a missing choice by the empty text.
  if (ChoiceOpenChoiceListDlgWithTitleF(parent, list, type, codes, length, title) == 0)
    CodesToAnswer(list, type, mode, codes, answer, size);
  FreeText(list);
  return kSuccess;
}
