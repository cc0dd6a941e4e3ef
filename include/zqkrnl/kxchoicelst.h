// A choice list (choice.h) as an object. It has a text of its own, or it is attached to a field and then
// reads and changes that field's list.
//
//   KXChoiceLst colours;
//   colours.CreateF(kFldAlphanumericChoice);
//   colours.PutChoiceListF(ChoiceAddChoicePsz(u"", 0, u"1", u"R", u"Red"));
//   colours.AddChoiceU(u"2", u"G", u"Green", kNoChoice);
//
// The host owns the object. Before CreateF or SetFldV, and after the end of its data instance, operations
// return kBadHandle, or null, 0, -1 or kNoChoice; it may be destroyed at any time. Sizes count the
// terminator, results have no trailing blanks, and a missing buffer or out argument gives kBadParameter.
#pragma once

#include "zqkrnl/choice.h"

struct _ChoiceTaskS;

class ZQ_CLASS KXChoiceLst {
 public:
  KXChoiceLst();
  virtual ~KXChoiceLst();
  // This is called when the data instance ends, while the object still works. It does nothing here.
  virtual void Detach();
  KXChoiceLst(const KXChoiceLst&) = delete;
  KXChoiceLst& operator=(const KXChoiceLst&) = delete;

  // Gives the object its type. Returns kAlreadyExists when it has a type already, kBadParameter for a type
  // that is no choice type.
  ResultCode CreateF(uint32_t type);
  // Attaches the object to a field and takes that one's type, or kFldAlphanumericChoice when that is no
  // choice type. Null detaches it and leaves it without a type.
  void SetFldV(_FldS* field);
  // Returns null once the field has been deleted. The object then has no text, and changes return kBadHandle.
  _FldS* GetFldH() const;
  uint32_t GetTypeU() const { return type_; }

  // ---- The text

  // Sets the text. The object takes over the kernel block; null leaves it without a text.
  void SetChoiceV(char16_t* list);
  // Does the same, but after kBadHandle the block is still the caller's.
  ResultCode PutChoiceListF(char16_t* list);
  // Returns null without a text. The text is valid until the list changes.
  const char16_t* GetChoiceListPsz() const;

  // ---- Reading

  uint32_t GetCountU() const;
  // These return kNotFound, and give an empty text, past the end. An entry without description has an empty
  // one.
  ResultCode GetNValueF(uint32_t index, char16_t* value, uint32_t size) const;
  ResultCode GetNCodeF(uint32_t index, char16_t* code, uint32_t size) const;
  ResultCode GetNDescF(uint32_t index, char16_t* description, uint32_t size) const;
  // Reads the entry that begins at a position of the text. Returns the position of the next one, or -1 when
  // there was no entry. Buffers may be null.
  int32_t ExtractChoiceI(int32_t position, char16_t* value, uint32_t value_size, char16_t* code,
                         uint32_t code_size, char16_t* description, uint32_t description_size) const;

  // ---- Checking, searching, converting. These return 0 also when nothing is found

  ResultCode IsCodeValidF(char16_t* screen_value, bool* is_valid) const;  // may change the value's case
  ResultCode IsValueValidF(const char16_t* db_value, bool* is_valid) const;
  // The index is kNoChoice when no entry fits.
  ResultCode FindValueF(const char16_t* value, uint32_t* index, _CmpMethodWithDefE method) const;
  ResultCode FindCodeF(const char16_t* code, uint32_t* index, _CmpMethodWithDefE method) const;
  ResultCode FindDescF(const char16_t* description, uint32_t* index, _CmpMethodWithDefE method) const;
  // The result is empty when the conversion fails.
  ResultCode ConvertValueToCodeF(const char16_t* db_value, char16_t* screen_value, uint32_t size) const;
  ResultCode ConvertCodeToValueF(const char16_t* screen_value, char16_t* db_value, uint32_t size) const;

  // ---- Changing. These return kOutOfMemory without memory. After a failure the list is as it was.

  // Inserts before entry `index`, or at the end. Returns the new entry's index; kNoChoice when the list has
  // the code, when there is no text (an empty one will do) and without memory.
  uint32_t AddChoiceU(const char16_t* value, const char16_t* code, const char16_t* description,
                      uint32_t index);
  // Returns kNotFound when there is no such entry, also before the object is created.
  ResultCode RemoveChoiceF(uint32_t index);
  // Merges as ChoiceMergeChoiceListF does, with this list as the first. A null `other` has no entries.
  ResultCode MergeChoiceListF(uint32_t merge_type, const KXChoiceLst* other);
  ResultCode SortChoiceListF(uint32_t by_description, uint32_t sort_order);

  // Makes the list from the rows of a statement. When a field is attached, the inputs are first bound to its
  // group.
  ResultCode BuildFromDbF(_FVSqlS* statement);
  // These make the list as ChoiceBuildChoiceListOldWayF does. Null stands for the current data connection and
  // for the field's group.
  ResultCode BuildFromDbF(_DbConnectS* connection, const char16_t* sql, uint32_t first_number,
                          uint32_t second_number, KXGrp* group, _CardGrpS* card_group);
  ResultCode BuildFromDbF(_DbConnectS* connection, const char16_t* sql, uint32_t first_number,
                          uint32_t second_number);

  // ---- The dialog

  enum : uint32_t { kPopupDbValue = 0, kPopupScreenValue = 1, kPopupEntryNumber = 2 };  // numbers from 1

  // Lets the user choose. `answer` holds the choice before and after, in the form that the mode names; it is
  // empty when the user cancels. A null parent is the window with the focus. Returns kOutOfMemory without
  // memory.
  ResultCode PopupF(WindowHandle parent, char16_t* answer, const char16_t* title, uint32_t size,
                    uint32_t mode);

 private:
  friend struct _ChoiceTaskS;

  ResultCode Check(const void* output, uint32_t size = 1) const;
  ResultCode Replace(char16_t* list);
  void JoinInstance();
  void FreeOwnText();
  void Orphan();

  uint32_t type_ = 0;
  char16_t* own_text_ = nullptr;
  _FldS* field_ = nullptr;
  uint32_t field_id_ = 0;  // tells it from a later field at its address
  KXChoiceLst* next_ = nullptr;
  _ChoiceTaskS* task_ = nullptr;  // where the object is registered
  bool is_orphan_ = false;
};
