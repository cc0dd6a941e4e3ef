// Errors that are handed back instead of shown, and lists of them (zqkrnl/kxerror.h).
#include "zqkrnl/kxerror.h"

#include <algorithm>
#include <memory>

#include "foundation/memory/live_records.h"
#include "zqkrnl/wrp.h"

namespace {

constexpr uint16_t kErrorTag = 2321;

_WrpClassS error_wrappers, list_wrappers;

// Marks an object as dead at its end, since one on the stack or inside a host's record stays readable. The
// compiler must not take this last write for a useless one.
void MarkDead(uint16_t& tag) { *const_cast<volatile uint16_t*>(&tag) = kDeadTag; }

}  // namespace

// ---- KXError

KXError::KXError(int32_t tavrix, int32_t number, _ErrorLevelE level, std::u16string message,
                 std::u16string source, _ObjTypeE object_type, void* object, KXErrors* owner)
    : tavrix_(tavrix),
      number_(number),
      message_(std::move(message)),
      source_(std::move(source)),
      object_type_(object_type),
      object_(object),
      level_(level),
      owner_(owner),
      tag_(kErrorTag) {}

KXError::~KXError() {
  owner_->RemoveErrorv(this);
  WrpDetachFromWrapperV(&error_wrappers, wrappers_);
  MarkDead(tag_);
}

bool KXError::IsHndValidB(const void* error) { return HasTag(error, &KXError::tag_, kErrorTag); }

void KXError::RegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                               WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&error_wrappers, kind, create, detach, add_reference, release);
}

void* KXError::GetWrapperObjP(uint32_t kind) {
  return WrpGetWrapperObjP(this, &error_wrappers, kind, wrappers_);
}

void* KXError::operator new(size_t size) { return NewRecordMemory(size); }
void KXError::operator delete(void* memory) { DeleteRecordMemory(memory); }

// ---- KXErrors

KXErrors::KXErrors() : tag_(kErrorTag) {}

KXErrors::~KXErrors() {
  ClearV();
  WrpDetachFromWrapperV(&list_wrappers, wrappers_);
  MarkDead(tag_);
}

KXError* KXErrors::AddH(int32_t tavrix, int32_t number, _ErrorLevelE level, std::u16string message,
                        std::u16string source, _ObjTypeE object_type, void* object) {
  std::unique_ptr<KXError> error(
      new KXError(tavrix, number, level, std::move(message), std::move(source), object_type, object, this));
  errors_.push_back(error.get());
  return error.release();
}

KXError* KXErrors::AddH(int32_t number) {
  return AddH(0, number, kLevelNotGiven, u"", u"", kObjectNone, nullptr);
}

KXError* KXErrors::GetErrorH(uint32_t index) const {
  return index < errors_.size() ? errors_[index] : nullptr;
}

void KXErrors::ClearV() {
  while (!errors_.empty()) delete errors_.back();
}

// Takes an error out of the list. The search begins at the end, where ClearV takes its errors.
void KXErrors::RemoveErrorv(KXError* error) {
  auto found = std::find(errors_.rbegin(), errors_.rend(), error);
  if (found != errors_.rend()) errors_.erase(std::next(found).base());
}

bool KXErrors::IsHndValidB(const void* errors) { return HasTag(errors, &KXErrors::tag_, kErrorTag); }

void KXErrors::RegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&list_wrappers, kind, create, detach, add_reference, release);
}

void* KXErrors::GetWrapperObjP(uint32_t kind) {
  return WrpGetWrapperObjP(this, &list_wrappers, kind, wrappers_);
}

void* KXErrors::operator new(size_t size) { return NewRecordMemory(size); }
void KXErrors::operator delete(void* memory) { DeleteRecordMemory(memory); }
