// Finding definitions of controls, their order, and what can be read of them.
#include "siblings/controls.h"
#include "siblings/scripts.h"
#include "ui/controls/control.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

namespace {

// Members of a choice come first, by unique index; then other controls by area, smallest first;
// static ones last. An edit control of area 2800 comes before a static one of area 100, since the
// first number decides.
std::tuple<int, uint32_t, uint32_t> Rank(const _CtlS& control) {
  if (control.Is(kChoiceMember)) return {0, control.unique_index, 0};
  return {control.Is(kStatic) ? 2 : 1, control.area, control.id};
}

bool ComesBefore(const _CtlS& a, const _CtlS& b) {
  // The arrival breaks ties. Without it the set would take two controls of equal rank for the same
  // one and refuse the second.
  return std::pair(Rank(a), a.arrival) < std::pair(Rank(b), b.arrival);
}

bool HasName(const _CtlS& control, const char16_t* name) { return EqualNoCase(control.name, NameOf(name)); }

template <class Fits>
_CtlS* FindInGroup(const KXGrp* group, Fits fits) {
  if (!KXGrp::IsGrpValidB(group)) return nullptr;
  // Asks `fits` once for each control, in the group's order, and stops at the first match. Callers
  // that count inside `fits` depend on this.
  _CtlS* control = group->GetFirstCtlH();
  while (control && !fits(*control)) control = group->GetNextCtlH(control->member);
  return control;
}

template <class Fits>
_CtlS* FindInChain(_FldS* field, Fits fits) {
  _CtlS* control = IsField(field) ? field->first_control : nullptr;
  while (control && !fits(*control)) control = control->next_of_field;
  return control;
}

template <class Member, class Record>
Member MemberOf(_CtlS* control, Member Record::*member) {
  // A dead or null handle gives an empty value: 0 or null.
  return CtlValidHndH(control) ? control->*member : Member();
}

// The rows of the property table below carry these numbers in place of an offset.
enum Property : uint32_t { kInvisible = 1, kTabStop = 2 };

void DecodeProperty(uint32_t property, void* handle, char16_t* buffer, uint32_t size) {
  constexpr uint32_t kTextTrue = 2153, kTextFalse = 2154, kMostLength = 7;
  const uint32_t style = static_cast<const _CtlS*>(handle)->stored_style;
  // The first property is the reverse of its style bit: it holds when WS_VISIBLE is absent.
  const bool holds = property == kInvisible ? !(style & WS_VISIBLE) : style & WS_TABSTOP;
  // An unknown property keeps the question marks.
  char16_t text[kMostLength + 1] = u"???";
  if (property == kInvisible || property == kTabStop)
    WutGetTxtFromInstResF(nullptr, holds ? kTextTrue : kTextFalse, text, kMostLength);
  CopyCut(buffer, size, text);
}

}  // namespace

// ---- Order

bool DefinitionOrder::operator()(const _CtlS* a, const _CtlS* b) const {
  // Sorting by group first keeps the controls of a group together, so that a search by group alone
  // finds where they begin.
  return a->group == b->group ? ComesBefore(*a, *b) : (*this)(a, b->group);
}

// Leaves out the arrival, so for equal ranks it is false both ways. Null on either side gives
// false too.
bool CtlCmpCtlSizef(const void* first, const void* second) {
  return first && second &&
         Rank(*static_cast<const _CtlS*>(first)) < Rank(*static_cast<const _CtlS*>(second));
}

_CtlS* CtlGrpGetFirstCtlH(KXGrp* group) {
  const Task* task = CurrentTask();
  if (!task) return nullptr;
  const auto first = task->definitions.lower_bound(group);
  // The search stops at the first control not before the group, which may belong to another group
  // when this one is empty.
  return first != task->definitions.end() && (*first)->group == group ? *first : nullptr;
}

_CtlS* CtlGrpGetNextCtlH(_CtlS* control) {
  const Task* task = CurrentTask();
  if (!task || !CtlValidHndH(control)) return nullptr;
  const auto next = task->definitions.upper_bound(control);
  return next != task->definitions.end() && (*next)->group == control->group ? *next : nullptr;
}

_CtlS* CtlModGetFirstCtlH(_ModuleS* module) {
  const _ListHeaderS* list = ModGetListHeaderPt(module, kModuleControls);
  return list ? static_cast<_CtlS*>(list->head) : nullptr;
}

_CtlS* CtlModGetNextCtlH(_CtlS* control) { return MemberOf(control, &_CtlS::in_module).next; }

_CtlS* CtlGetNextCtlGrpH(KXGrp* group, _CtlS* control) {
  if (!KXGrp::IsGrpValidB(group)) return nullptr;
  // Follows the group's own list, placed by tab index, and not the order by rank that
  // CtlGrpGetNextCtlH uses. Null starts at the front.
  return control ? group->GetNextCtlH(MemberOf(control, &_CtlS::member)) : group->GetFirstCtlH();
}

// ---- Finding

_CtlS* CtlFindCtlDefUsingNameH(KXGrp* group, const char16_t* name) {
  const Task* task = CurrentTask();
  if (!task || !name) return nullptr;
  if (group) return FindInGroup(group, [&](const _CtlS& control) { return HasName(control, name); });
  // The set is sorted by group first, so the first match need not be the best across groups; all
  // are compared.
  _CtlS* first = nullptr;
  for (_CtlS* control : task->definitions) {
    if (HasName(*control, name) && (!first || ComesBefore(*control, *first))) first = control;
  }
  return first;
}

_CtlS* CtlFindPushButtonCtlH(const char16_t* group, uint32_t id, uint32_t n) {
  // Counts from 0. The count goes down only for a matching id, because the comparison stands
  // first.
  return FindInGroup(KXGrp::FindGrpPo(group),
                     [&](const _CtlS& control) { return control.id == id && n-- == 0; });
}

uint32_t CtlGetCtlGrpCountU(const char16_t* group_name) {
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  return group ? group->GetNbOfCtlU() : 0;
}

_CtlS* CtlFindFldCtlUsingNameH(_FldS* field, const char16_t* name) {
  return FindInChain(field, [&](const _CtlS& control) { return name && HasName(control, name); });
}

_CtlS* CtlGetFldCtlByPosH(_FldS* field, uint32_t n) {
  // Counts from 1, and 0 gives the first control too. For 3 the tests see 3, 2 and 1, so the third
  // one fits.
  return FindInChain(field, [&](const _CtlS&) { return n-- <= 1; });
}

uint32_t CtlGetFldCtlCountU(_FldS* field) {
  uint32_t count = 0;
  for (_CtlS* control = CtlGetFldCtlByPosH(field, 1); control; control = control->next_of_field) ++count;
  return count;
}

ResultCode CtlValidCtlNameF(KXGrp* group, const char16_t* text) {
  const std::u16string_view name = TrimRight(TextOrEmpty(text));
  if (name.size() > kMostName) return kBadParameter;
  if (!KXGrp::IsGrpValidB(group)) return kBadHandle;
  // A name begins with a letter or an underscore; digits may follow. "A1" passes, "1A" does not.
  if (name.empty() || (name[0] != u'_' && !platform::iswalpha(name[0]))) return kBadParameter;
  if (!std::ranges::all_of(name, [](char16_t c) { return c == u'_' || platform::iswalnum(c); }))
    return kBadParameter;
  // Fields and controls of a group share their names, so both are searched.
  return group->FindFldH(text) || CtlFindCtlDefUsingNameH(group, text) ? kAlreadyExists : kSuccess;
}

// ---- Reading

_CtlS* CtlValidHndH(void* control) { return LiveOrNull<_CtlS>(control); }

uint32_t CtlGetCtlTypeE(_CtlS* control) { return MemberOf(control, &_CtlS::type); }
KXGrp* CtlGetGrpH(_CtlS* control) { return MemberOf(control, &_CtlS::group); }
_FldS* CtlGetFldH(_CtlS* control) { return MemberOf(control, &_CtlS::field); }
const void* CtlGetUserDefTypeH(_CtlS*) { return nullptr; }
const char16_t* CtlGetNamePsz(_CtlS* control) { return CtlValidHndH(control) ? control->name : nullptr; }

ResultCode CtlGetNameF(_CtlS* control, const char16_t** name) {
  if (!CtlValidHndH(control)) return kBadHandle;
  if (!name) return kBadParameter;
  *name = control->name;
  return kSuccess;
}

uint32_t CtlGetCtlStyleU(_CtlS* control) {
  // Worked out from the field as it is now, so it can differ from the style stored at the last
  // change.
  return CtlValidHndH(control) ? control->stored_style | StyleOfField(*control) : 0;
}

ResultCode CtlGetOcxPropInfoF(_CtlS* control, uint32_t row, char16_t* name, uint32_t name_size,
                              char16_t* value, uint32_t value_size) {
  using Row = siblings::CtlrPropertyRow;
  constexpr uint32_t kTextName = 2143, kTextInvisible = 2147, kTextTabStop = 2155;
  // The second value is an offset for the text row but a Property for the decoded ones.
  constexpr Row kRows[] = {
      {kTextName, offsetof(Head, name), Row::kText},
      {kTextInvisible, kInvisible, Row::kDecoded, 0, DecodeProperty},
      {kTextTabStop, kTabStop, Row::kDecoded, 0, DecodeProperty},
  };
  if (row > std::size(kRows) || !name || !value) return kNotFound;
  // Row 0 is a placeholder that needs no control; the real rows are 1 to 3.
  if (row == 0) {
    CopyCut(name, name_size, u"dummy name");
    CopyCut(value, value_size, u"dummy value");
    return kSuccess;
  }
  if (!CtlValidHndH(control)) return kBadHandle;
  return siblings::CtlrGetPropInfoF(0, control, kRows[row - 1], name, name_size, value, value_size);
}

void CtlAttachAllCtlToUDTV() {}

void CtlSetActiveBankV(uint32_t bank) {
  // Only the lowest bit counts, so 3 selects bank 1.
  if (Task* task = CurrentTask()) task->bank = bank & 1;
}

uint32_t CtlGetActiveBankU() {
  const Task* task = CurrentTask();
  return task ? task->bank : 0;
}
