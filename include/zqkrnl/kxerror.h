// Errors that an operation hands back instead of showing them: KXError is one, KXErrors the list that owns
// them in the order in which they came. The program keeps one list (PrgGetErrorListH).
#pragma once

#include <string>
#include <vector>

#include "zqkrnl/base.h"
#include "zqkrnl/wrp.h"

enum _ErrorLevelE : int32_t { kLevelNotGiven = 0, kLevelError = 3 };
enum _ObjTypeE : int32_t { kObjectNone = -1, kObjectGroup = 0, kObjectCardDefinition = 1, kObjectField = 3 };

class KXErrors;

// An error is made by KXErrors::AddH. Deleting it takes it out of its list.
class ZQ_CLASS KXError {
 public:
  virtual ~KXError();
  KXError(const KXError&) = delete;
  KXError& operator=(const KXError&) = delete;

  int32_t IsTavrixB() const { return tavrix_; }
  int32_t GetNumberI() const { return number_; }
  void SetNumberV(int32_t number) { number_ = number; }
  _ErrorLevelE GetLevelE() const { return level_; }
  void SetLevelV(_ErrorLevelE level) { level_ = level; }
  _ObjTypeE GetObjTypeE() const { return object_type_; }
  void SetObjTypeV(_ObjTypeE type) { object_type_ = type; }
  void* GetObjP() const { return object_; }
  void SetObjV(void* object) { object_ = object; }

  std::u16string GetMsgStr() const { return message_; }
  std::u16string GetSourceStr() const { return source_; }
  void SetMsgV(std::u16string message) { message_ = std::move(message); }
  void SetSourceV(std::u16string source) { source_ = std::move(source); }
  // These are valid until the text changes.
  const char16_t* GetMsgPsz() const { return message_.c_str(); }
  const char16_t* GetSourcePsz() const { return source_.c_str(); }

  static bool IsHndValidB(const void* error);  // false for a deleted one, too
  // These serve the objects that stand for errors in scripts and automation (wrp.h).
  static void RegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                               WrapperFunc add_reference, WrapperFunc release);
  void* GetWrapperObjP(uint32_t kind);

  static void* operator new(size_t size);
  static void operator delete(void* memory);

 private:
  friend class KXErrors;
  KXError(int32_t tavrix, int32_t number, _ErrorLevelE level, std::u16string message, std::u16string source,
          _ObjTypeE object_type, void* object, KXErrors* owner);

  int32_t tavrix_;
  int32_t number_;
  std::u16string message_;
  std::u16string source_;
  _ObjTypeE object_type_;
  void* object_;
  _ErrorLevelE level_;
  KXErrors* owner_;
  void* wrappers_[3] = {};
  uint16_t tag_;
};

class ZQ_CLASS KXErrors {
 public:
  KXErrors();
  virtual ~KXErrors();  // deletes its errors
  KXErrors(const KXErrors&) = delete;
  KXErrors& operator=(const KXErrors&) = delete;

  KXError* AddH(int32_t tavrix, int32_t number, _ErrorLevelE level, std::u16string message,
                std::u16string source, _ObjTypeE object_type, void* object);
  KXError* AddH(int32_t number);
  uint32_t CountU() const { return static_cast<uint32_t>(errors_.size()); }
  KXError* GetErrorH(uint32_t index) const;  // from 0; null past the end
  void ClearV();

  static bool IsHndValidB(const void* errors);
  static void RegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                               WrapperFunc add_reference, WrapperFunc release);
  void* GetWrapperObjP(uint32_t kind);

  static void* operator new(size_t size);
  static void operator delete(void* memory);

 private:
  friend class KXError;
  void RemoveErrorv(KXError* error);

  std::vector<KXError*> errors_;
  void* wrappers_[3] = {};
  uint16_t tag_;
};
