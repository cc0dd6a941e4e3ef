// Finding fields in a group, in a module and in the data instance.
#include "fields/definitions/group.h"
#include "zqkrnl/mod.h"

namespace {

// The blank belongs to the prefix, so "$LST" alone does not count. For names shorter than five
// characters substr returns what there is, and the comparison fails.
bool IsListGroup(std::u16string_view name) { return platform::EqualNoCase(name.substr(0, 5), u"$LST "); }

// Tries the fields of all groups in the order of the instance's list, one by one. The result is
// null both when nothing fits and when there is no field task.
template <class Condition>
_FldS* FirstOfInstance(Condition fits) {
  _FldS* field = FldGetFirstH();
  while (field && !fits(*field)) field = field->in_instance.next;
  return field;
}

_FldS* NthOfGroup(const char16_t* group, uint32_t flags, uint32_t n) {
  for (_FldS& field : FieldsOf(KXGrp::FindGrpPo(group), flags)) {
    // Counts from 1, and only fields that the flags let through. With n = 3 the test sees 3, 2 and
    // 1, and so returns the third; n = 0 returns the first, just as 1 does.
    if (n-- <= 1) return &field;
  }
  return nullptr;
}

// Asks the named group a question. Returns null or 0 when there is no such group.
template <class Answer, class... Arguments>
Answer AskGroup(const char16_t* name, Answer (KXGrp::*question)(Arguments...) const, Arguments... arguments) {
  const KXGrp* group = KXGrp::FindGrpPo(name);
  return group ? (group->*question)(arguments...) : Answer();
}

}  // namespace

bool IsMacroGroup(std::u16string_view name) {
  // Only the first character after the dollar sign is tested: "$12" and "$1A" both pass, while "$"
  // and "$LST X" do not. The size test comes first so that name[1] exists.
  return name.size() > 1 && name[0] == u'$' && platform::iswdigit(name[1]);
}

// ---- In a group

KXGrp* FldGetGrpH(_FldS* field) { return IsField(field) ? field->group : nullptr; }
KXGrp* FldGrpFindGrpH(const char16_t* group) { return KXGrp::FindGrpPo(group); }

_FldS* FldGrpFindFldH(const char16_t* group, const char16_t* name) {
  return AskGroup(group, &KXGrp::FindFldH, name);
}
void* FldGrpFindFldExP(const char16_t* group, const char16_t* name) { return FldGrpFindFldH(group, name); }
void* FldGrpExFindFldP(const char16_t* group, const char16_t* name) { return FldGrpFindFldH(group, name); }

_FldS* FldGrpFindFldByColNameH(const char16_t* group, const char16_t* column) {
  return AskGroup(group, &KXGrp::FindFldByColNameH, column);
}
_FldS* FldGrpFindFldByPropNameH(const char16_t* group, const char16_t* property) {
  return AskGroup(group, &KXGrp::FindFldByPropNameH, property);
}

_FldS* FldGrpFindNFldH(const char16_t* group, uint32_t n) { return NthOfGroup(group, 0, n); }
_FldS* FldGrpGetNPrimKeyFldH(const char16_t* group, uint32_t n) { return NthOfGroup(group, kOnlyKeys, n); }

_FldS* FldGrpGetFirstFldH(KXGrp* group) {
  return KXGrp::IsGrpValidB(group) ? group->GetFirstFldH() : nullptr;
}
_FldS* FldGrpGetNextFldH(_FldS* field) { return IsField(field) ? field->NextInGroup() : nullptr; }
void* FldGrpGetNextFldExP(void* field) { return FldGrpGetNextFldH(static_cast<_FldS*>(field)); }

_FldS* FldGrpGetNextPrimKeyFldH(_FldS* field) {
  const KXGrp* group = FldGetGrpH(field);
  // The group is null for a bad handle as well as for a field without a group, so the field is
  // read only when neither is the case.
  return group ? group->GetNextPrimKeyFldH(field->member) : nullptr;
}

uint32_t FldGrpGetNbOfFldU(const char16_t* group) { return AskGroup(group, &KXGrp::GetNbOfFldU); }
uint32_t FldGrpGetNbOfPrimKeyFldU(const char16_t* group) {
  return AskGroup(group, &KXGrp::GetNbOfPrimKeyFldU);
}
uint32_t FldGrpGetNbOfFldPartOfMainTblU(const char16_t* group) {
  return AskGroup(group, &KXGrp::GetNbOfFldPartOfMainTblU);
}

// ---- In a module

_FldS* FldModFindFirstFldH(_ModuleS* module) {
  // The head is cast straight to a field, which relies on this list of the module holding nothing
  // but _FldS records. FldModFindNextFldH goes on along their in_module links.
  const _ListHeaderS* fields = ModGetListHeaderPt(module, kModuleFields);
  return fields ? static_cast<_FldS*>(fields->head) : nullptr;
}

_FldS* FldModFindNextFldH(_FldS* field) { return IsField(field) ? field->in_module.next : nullptr; }

_FldS* FldFindDupFldH(_ModuleS* module, const char16_t* group, const char16_t* name) {
  const KXGrp* found = KXGrp::FindGrpPo(group);
  // Unlike FldGrpFindFldH, this finds only a field that the given module defines, and not one of
  // the same name from another module in the group.
  return found ? GroupInside::FindOwnField(*found, module, NameOf(name)) : nullptr;
}

// ---- In the data instance

uint32_t FldGetNbOfFldU() {
  const _FldTaskS* task = FieldTask();
  return task ? task->fields.count : 0;
}

_FldS* FldGetFirstH() {
  const _FldTaskS* task = FieldTask();
  return task ? static_cast<_FldS*>(task->fields.head) : nullptr;
}

_FldS* FldGetNextH(_FldS* field) {
  // Null starts the walk, so a loop can begin with a null field. A handle that is no longer valid
  // ends it, hence whoever deletes the current field must fetch the next one beforehand.
  if (!field) return FldGetFirstH();
  return IsField(field) ? field->in_instance.next : nullptr;
}

_FldS* FldFindNFldH(uint32_t n) {
  // The lambda counts the parameter itself down: for n = 2 the first field makes it 1 and the
  // second makes it 0 and fits. Zero is caught before, since it would wrap round to the largest
  // number.
  return n == 0 ? nullptr : FirstOfInstance([&](const _FldS&) { return --n == 0; });
}

_FldS* FldFindFldH(const char16_t* name) {
  return FirstOfInstance(
      [wanted = NameOf(name)](const _FldS& field) { return platform::EqualNoCase(field.name, wanted); });
}

_FldS* FldFindFldByColNameH(const char16_t* column) {
  return FirstOfInstance(
      [wanted = NameOf(column)](const _FldS& field) { return platform::EqualNoCase(field.column, wanted); });
}

// Questions of macro-commands may bear the same name as a field of a real group. Passing over
// their groups keeps such a question from being found first.
_FldS* FldFindFldNotInMacroGrpH(const char16_t* name) {
  return FirstOfInstance([wanted = NameOf(name)](const _FldS& field) {
    return platform::EqualNoCase(field.name, wanted) && !IsMacroGroup(field.GroupName());
  });
}

// Leaves out the "$LST " groups besides those of macro-commands, which the search by field name
// does not do.
_FldS* FldFindFldNotInMacroGrpByColNameH(const char16_t* column) {
  return FirstOfInstance([wanted = NameOf(column)](const _FldS& field) {
    return platform::EqualNoCase(field.column, wanted) && !IsMacroGroup(field.GroupName()) &&
           !IsListGroup(field.GroupName());
  });
}

ResultCode FldBuildVarNameF(_FldS* field, char16_t* buffer) {
  if (!IsField(field)) return kBadHandle;
  if (!buffer) return kBadParameter;
  // The buffer must have room for two names of kMostFieldName characters, the dot and the end
  // mark, which makes 2 * (kMostFieldName + 1). The plus sign turns the name array into a pointer
  // for the formatter.
  platform::FormatText(buffer, 2 * (kMostFieldName + 1), u"%s.%s", field->GroupName(), +field->name);
  return kSuccess;
}
