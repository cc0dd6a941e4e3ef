// Field groups: named sets of fields and controls that are shown, read and written together.
//
// The groups of a data instance belong to it; their names are unique there. Names are cut to 30 characters,
// lose their trailing blanks and are compared without regard to case. Texts that a group returns stay its
// own. Where a member, field or control is asked for, null means that there is none.
#pragma once

#include <memory>

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"
#include "zqkrnl/spicing.h"
#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _GrpInsVS;  // what the vertical instances of a group share
struct _TblInfoS;  // the columns of a table

class KXStream;
class XmlInterface;

// What stands before the names of XML elements. The texts are borrowed; null or empty for nothing.
struct _XMLPrefixS {
  const char16_t *card, *card_group, *field;
};

// A member of a group: one field or one control.
class ZQ_CLASS KXGrpObj {
 public:
  KXGrpObj(const KXGrpObj&) = delete;
  KXGrpObj& operator=(const KXGrpObj&) = delete;

  _FldS* GetFldH() const { return field_; }
  _CtlS* GetCtlH() const { return control_; }
  uint32_t GetPosIndexU() const { return position_; }
  _CtlInstS* GetCtlInstH(_GCtlInstS* controls) const;  // the control on that form

 private:
  friend class KXGrp;
  friend struct GroupInside;
  KXGrpObj(_FldS* field, _CtlS* control, uint32_t position, const KXGrp* group)
      : field_(field), control_(control), position_(position), group_(group) {}
  ~KXGrpObj() = default;

  _FldS* field_;
  _CtlS* control_;
  KXGrpObj *next_ = nullptr, *previous_ = nullptr;                  // among all members
  KXGrpObj *next_of_kind_ = nullptr, *previous_of_kind_ = nullptr;  // among the fields, or the controls
  uint32_t position_;
  const KXGrp* group_;
};

// The layout of a group's values, for code outside the kernel. It is one block with all that it points to;
// arrays hold one element per field. A capped size is in bytes and at most 128, but for raw data.
struct _GrpIntInfoS {
  uint32_t field_count;
  uint32_t value_record_size, db_record_size;  // sums of the capped sizes
  _FldS** fields;
  uint8_t** db_buffers;  // each of its field's full db size
  uint32_t* types;
  uint32_t *value_sizes, *db_sizes;  // capped
  uint32_t *value_offsets, *db_offsets;
  uint32_t work_size, scratch_size;
  uint8_t *work, *scratch_1, *scratch_2;
};

class ZQ_CLASS KXGrp {
 public:
  virtual ~KXGrp();  // its instances go with it; its fields live on without a group
  KXGrp(const KXGrp&) = delete;
  KXGrp& operator=(const KXGrp&) = delete;

  // ---- The groups of the data instance, in the order of their making

  // Makes a group. Returns null when the name is taken, and without memory. With `resolve` the columns of the
  // primary table are read from the repository unless the program knows them.
  static KXGrp* AddGrpPo(_ModuleS* module, const char16_t* name, const char16_t* primary_table, bool resolve);
  static KXGrp* AddGrpPo(_ModuleS* module, const char16_t* name);
  static ResultCode DelGrpF(KXGrp* group);  // kBadHandle when it is none of them
  static void InitTaskV();                  // deletes all

  // With bit 0 of COMPATIBILITYMODE a longer name also finds the group of its first 16 characters.
  static KXGrp* FindGrpPo(const char16_t* name);
  static KXGrp* FindGrpByClassNamePo(const char16_t* class_name);
  static KXGrp* GetNextGrpPo(const KXGrp* group);  // null gives the first
  static uint32_t GetNbOfGrpU();
  static bool IsGrpValidB(const void* group);  // false for a deleted one, too
  static KXGrp* ModGetFirstGrpPo(const _ModuleS* module);
  static KXGrp* ModGetNextGrpPo(const KXGrp* group);
  static uint32_t ModGetNbOfGrpU(const _ModuleS* module);
  // These are for callers that don't know the types.
  static void* FindGrpExP(const char16_t* name) { return FindGrpPo(name); }
  static void* GetNextGrpExP(const void* group) { return GetNextGrpPo(static_cast<const KXGrp*>(group)); }

  // ---- Properties

  const char16_t* GetNamePsz() const { return name_; }
  _ModuleS* GetModH() const { return module_; }
  _ListHeaderS* GetAttrListP() { return &attributes_; }
  const char16_t* GetClassNamePsz() const { return class_name_[0] ? class_name_ : name_; }
  void SetClassNameV(const char16_t* class_name);  // at most 80 characters
  const char16_t* GetPrimTablePsz() const;         // its own, else that of the first key field, else empty
  _GrpSqlSpicingInfoS* GetSqlSpicingInfoPt() const { return spicing_; }
  // Returns the group's layout, which is valid until its fields change, or null without memory.
  _GrpIntInfoS* GetGrpIntInfoPt();
  void* GetFldFetchBufF(_FldS*) const { return nullptr; }
  void* GetWrapperObjP(uint32_t kind);

  // ---- Members, in the order of their positions; of equal ones the newest stands first

  // Adds a field or a control; returns null when both or neither are given. Making a field adds it by itself,
  // and deleting it removes it.
  KXGrpObj* AddObjH(_FldS* field, _CtlS* control, uint32_t position);
  ResultCode DelObjF(KXGrpObj* member);  // kNotFound when it is another group's
  ResultCode ChgIndexPosF(KXGrpObj* member, uint32_t position);
  KXGrpObj* FindObjH(const _FldS* field) const;
  KXGrpObj* FindObjH(const _CtlS* control) const;

  KXGrpObj* GetFirstObjH() const { return static_cast<KXGrpObj*>(members_.head); }
  KXGrpObj* GetLastObjH() const { return static_cast<KXGrpObj*>(members_.tail); }
  KXGrpObj* GetNextObjH(const KXGrpObj* member) const { return member ? member->next_ : nullptr; }
  KXGrpObj* GetPrevObjH(const KXGrpObj* member) const { return member ? member->previous_ : nullptr; }

  _FldS* GetFirstFldH() const { return FieldOf(fields_.head); }
  void* GetFirstFldExP() const { return GetFirstFldH(); }
  _FldS* GetLastFldH() const { return FieldOf(fields_.tail); }
  _FldS* GetNextFldH(const KXGrpObj* member) const {
    return member ? FieldOf(member->next_of_kind_) : nullptr;
  }
  _FldS* GetPrevFldH(const KXGrpObj* member) const {
    return member ? FieldOf(member->previous_of_kind_) : nullptr;
  }
  _FldS* GetFirstPrimKeyFldH() const;
  _FldS* GetNextPrimKeyFldH(const KXGrpObj* member) const;
  _FldS* FindFldH(const char16_t* name) const;
  _FldS* FindFldByColNameH(const char16_t* column) const;  // the fields of the main table first
  _FldS* FindFldByPropNameH(const char16_t* property) const;

  _CtlS* GetFirstCtlH() const { return ControlOf(controls_.head); }
  _CtlS* GetLastCtlH() const { return ControlOf(controls_.tail); }
  _CtlS* GetNextCtlH(const KXGrpObj* member) const {
    return member ? ControlOf(member->next_of_kind_) : nullptr;
  }
  _CtlS* GetPrevCtlH(const KXGrpObj* member) const {
    return member ? ControlOf(member->previous_of_kind_) : nullptr;
  }

  uint32_t GetNbOfFldU() const { return fields_.count; }
  uint32_t GetNbOfCtlU() const { return controls_.count; }
  uint32_t GetNbOfFldPartOfMainTblU() const;
  uint32_t GetNbOfPrimKeyFldU() const { return key_fields_; }
  uint32_t GetAutoIncFldCountU() const { return counting_fields_; }
  uint32_t GetAutoIncPKFldCountU() const { return counting_key_fields_; }

  // ---- Instances. The current line of the active one lies in the fields.

  void InsGInstV(_GrpInstS* instance, uint32_t type);
  ResultCode RemoveGInstF(_GrpInstS* instance);  // kNotFound when it is not listed
  _GrpInstS* GetFirstGInstH() const { return static_cast<_GrpInstS*>(instances_.head); }
  uint32_t GetGInstCountU() const { return instances_.count; }
  uint32_t GetVertGInstCountU() const { return vertical_instances_; }
  _GrpInstS* GetActiveGInstH() const { return active_instance_; }
  void SetActiveGInstV(_GrpInstS* instance) { active_instance_ = instance; }  // no line moves
  // These keep the active instance on a stack of 32, and make it active again. They return kOverflow at the
  // stack's ends; restoring an instance that is gone returns kBadParameter.
  ResultCode SaveActiveGInstF();
  ResultCode RestoreActiveGInstF(bool with_children);
  _GrpInsVS* GetVInstH() const { return shared_rowset_; }
  void SetVInstV(_GrpInsVS* rowset) { shared_rowset_ = rowset; }
  _GCtlInstS* GetActiveGrpCtlH() const { return active_controls_; }
  void SetActiveGrpCtlV(_GCtlInstS* controls) { active_controls_ = controls; }

  // ---- Choice lists that are read by SQL

  // These read the lists anew, for the fields of this group or of all groups, up to the first failure.
  ResultCode RefreshChoiceListF();
  static ResultCode RefreshAllChoiceListF();

  // ---- Tables, spicing, copies, the repository and its local files

  // These convert between a column's name in the repository and in the database, for the primary table or for
  // a named one of the group's system. A name that is not known is returned as it came.
  const char16_t* CnvColNameToPhysPsz(const char16_t* column) const;
  const char16_t* CnvColNameToPhysPsz(const char16_t* table, const char16_t* column) const;
  const char16_t* CnvPhysToColNamePsz(const char16_t* physical) const;
  const char16_t* CnvPhysToColNamePsz(const char16_t* table, const char16_t* physical) const;
  // This is called once the program's modules are loaded. For all groups it has the program know their joined
  // tables, and finds the columns of their primary tables. It reads those that the program does not know only
  // with `from_repository`.
  static void ResolveTblInfoV(bool from_repository);

  // Replaces the spicing by that of the text (spicing.h); an empty one leaves none. The flags go with the
  // joined tables to PrgReadTblInfoFromVltH. Returns kBadParameter for a bad text, kOutOfMemory without
  // memory: the joins and computed fields before the failure stay.
  ResultCode ParseSQLSpicingXmlF(const char16_t* system, const char16_t* xml, bool refresh,
                                 bool current_system);
  const char16_t* FindTblNameFromAliasPsz(const char16_t* alias) const;  // of the first such join, or null

  // Makes a group of the same module with copies of the fields, attributes and spicing. Returns null where
  // AddGrpPo does. The fields of the primary table move to the given one, unless that is null or empty.
  KXGrp* Clone(const char16_t* name, const char16_t* primary_table, bool resolve);

  // These three load and save the groups of a module, without their fields (fldload.h). A name that is taken
  // is shown and ends a load with kAlreadyShown; the groups that a failed load has made stay. Returns
  // kBadHandle for a bad module or file.
  static ResultCode ReadGrpFromVltF(_ModuleS* module, uint32_t unused);
  // Returns kDestinationFull when any write has failed.
  static ResultCode SaveGrpToUVltF(_ModuleS* module, _BufFileS* file);
  // Returns kNotFound for a file that ends early, kBadParameter for an unknown type of join, kOutOfMemory
  // without memory.
  static ResultCode LoadGrpFromUVltF(_ModuleS* module, _BufFileS* file);

  // ---- Values in buffers, streams and XML: the line that the fields hold, those out of line included

  // Buffers and streams hold screen forms, db forms or both, and the states. Their reader needs the same
  // fields and the same choice. Db forms alone are made from the screen forms first, and give them when they
  // are read. Returns kBadHandle when a handler adds or deletes fields meanwhile.
  //
  // A loaded db form that its screen form does not show in full (fldcnv.h) is kept by db forms alone, by a
  // buffer with both forms (bit 31 of the stored state says so; readers never get it), and by a stream with
  // both forms and states while the value is unchanged. Screen forms alone carry only what is shown. Streams
  // and XML then note a value that is not shown at all or cut, and no statement writes it (fldcut.h).
  // Numbers and moments may come from another locale in XML, and in streams with db forms and states.

  // Writes the line to a buffer, and its size in bytes to `size`, which may be null. With a null buffer it
  // only gives the size.
  ResultCode SaveToBufF(void* buffer, bool values, bool db_values, uint32_t* size);
  // Reads all fields, or the first `count` of `fields`. With `value_buffers` their screen forms go there, and
  // the fields stay as they are; `states` gets their states. Each array may be null; the latter two have an
  // element for each field that is taken. Texts are terminated, and with `pad` first filled up with blanks to
  // their size. With `with_events` each raises kEventFldAnswerChanged. Returns the bytes of the line, or 0
  // when reading ends before its last field: at the buffer's `size`, or with an internal error at a value
  // that is longer than its field.
  uint32_t ReadFromBufU(const void* buffer, bool values, bool db_values, uint32_t count, _FldS* const* fields,
                        char16_t* const* value_buffers, uint32_t* states, bool with_events, bool pad,
                        uint32_t size = UINT32_MAX);

  // Writes the line to a stream. Without states the fields will be read as changed. A failed write is an
  // internal error, and its code is returned.
  ResultCode SaveToStreamF(KXStream* stream, bool values, bool db_values, bool states);
  // Reads all fields or only one. That one's screen form or db form, not both (kBadParameter), may go to
  // `value_buffer`: padded, not terminated. Returns the stream's failure, or kAlreadyShown for a value that
  // is longer than its field.
  ResultCode ReadFromStreamF(KXStream* stream, bool values, bool db_values, _FldS* only_field,
                             void* value_buffer, bool with_events);

  // Writes an element for each field inside the writer's open element, the same under every locale. It is
  // named by the field's name or property name. `prefixes` may be null. Returns kOutOfMemory when the writer
  // fails.
  ResultCode SaveToXMLF(bool only_changed, bool states, bool by_property, XmlInterface* writer,
                        const _XMLPrefixS* prefixes);
  // Clears the group, then takes the children of the reader's current element. Those that name no field or
  // hold no value of it are passed over, with a line on the trace channel "Serialize\Field". A field without
  // a state counts as changed. Returns kOutOfMemory without memory, kBadHandle when a handler deletes the
  // group.
  ResultCode ReadFromXMLF(bool by_property, XmlInterface* reader, const _XMLPrefixS* prefixes);

  static void* operator new(size_t size);
  static void operator delete(void* memory);

 private:
  friend struct GroupInside;
  struct FieldIndex;
  static constexpr uint32_t kMostSavedInstances = 32;

  KXGrp(_ModuleS* module, const char16_t* name);
  static _FldS* FieldOf(const void* member) {
    return member ? static_cast<const KXGrpObj*>(member)->field_ : nullptr;
  }
  static _CtlS* ControlOf(const void* member) {
    return member ? static_cast<const KXGrpObj*>(member)->control_ : nullptr;
  }
  _ListHeaderS& ListOfKind(const KXGrpObj& member) { return member.field_ ? fields_ : controls_; }
  static bool FindFldb(uint32_t count, _FldS* const* fields, const _FldS* field, int32_t* index);
  void CountField(uint32_t attributes, int32_t step);
  void AttachTableInfo(bool from_repository);
  void ReplaceSpicing(_GrpSqlSpicingInfoS* spicing);
  void ResolveJoinTblInfov(const char16_t* system, bool refresh, bool current_system) const;
  ResultCode CloneSqlSpicingInfof(const _GrpSqlSpicingInfoS* source);
  void SaveSqlSpicingInfoToUVltv(_BufFileS* file) const;
  ResultCode ReadSqlSpicingInfoFromUVltf(_BufFileS* file);

  uint32_t magic_;
  _ListHeaderS members_, fields_, controls_;
  std::unique_ptr<FieldIndex> fields_by_name_;
  char16_t name_[31] = {}, class_name_[81] = {}, primary_table_[31] = {};
  _ModuleS* module_;
  _TblInfoS* table_info_ = nullptr;  // the program's
  _GrpSqlSpicingInfoS* spicing_ = nullptr;
  _GrpIntInfoS* layout_ = nullptr;
  uint32_t layout_version_ = 1, version_in_layout_ = 0;
  uint32_t key_fields_ = 0, counting_fields_ = 0, counting_key_fields_ = 0;
  _ListHeaderS attributes_;
  _ListHeaderS instances_;
  uint32_t vertical_instances_ = 0, saved_count_ = 0;
  _GrpInstS *active_instance_ = nullptr, *saved_instances_[kMostSavedInstances];
  _GrpInsVS* shared_rowset_ = nullptr;
  _GCtlInstS* active_controls_ = nullptr;
  void* wrappers_[3] = {};
  KXGrp *next_ = nullptr, *previous_ = nullptr;
};

// Returns false when the first member comes after the second.
ZQ_API bool CmpObjPosf(const void* first, const void* second);
// These serve the objects that stand for groups in scripts and automation (wrp.h).
ZQ_API void GrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release);
