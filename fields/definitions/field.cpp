// Making, copying and deleting fields; the field module's block of a data instance; notifications.
#include "fields/definitions/field.h"

#include <map>

#include "fields/definitions/atom_choices.h"
#include "fields/definitions/group.h"
#include "fields/sql/sql_binding.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/text_block.h"
#include "platform/sanitizers.h"
#include "resources/messages.h"
#include "siblings/scripts.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/db.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/masknum.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/regexp.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wrp.h"

// The lists are told by offsetof where in a field their links lie.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace {

// Each constant marks a spot for a failure report. kNotUnlinked and kNotFreed are shared by
// several calls, so a report with one of them names the kind of step that failed and not the exact
// line.
constexpr uint32_t kUnknownType = Place(Module::FLDDB, 0), kNoModuleList = Place(Module::FLDDB, 1),
                   kNotUnlinked = Place(Module::FLDDB, 2), kNotFreed = Place(Module::FLDDB, 3),
                   kControlsNotDeleted = Place(Module::FLDDB, 4),
                   kAttributesNotCopied = Place(Module::FLDDB, 5), kNoChannel = Place(Module::FLDDEF, 7);
// RaiseAnswerChanged stops raising events at this depth. A display size above the second limit is
// replaced by 1 in CompleteHead.
constexpr uint32_t kMostAnswerChangedDepth = 17, kMostDisplaySize = 255;

struct Task : _FldTaskS {
  // Holds the fields whose choices text begins with '@'. The pointers are not owned, so an entry
  // has to go before its field is freed; AdoptText sees to that when FldDelFldF drops the choices
  // text.
  std::map<uint32_t, _FldS*> naming_atoms;  // by unique id
};

InstanceTable<Task> tasks;
// One table serves all data instances, unlike the lists and handlers, which are kept for each
// instance.
_WrpClassS field_wrappers;

// Brings naming_atoms in line with the field's present choices text, so it must run after each
// change of that text and after unique_id is set. Running it twice does no harm: emplace keeps an
// entry that is there, and erase ignores one that is not.
void NoteChoiceList(_FldS& field) {
  Task* task = tasks.Current();
  if (!task) return;
  if (field.texts[kChoicesText] && field.texts[kChoicesText][0] == u'@') {
    task->naming_atoms.emplace(field.unique_id, &field);
  } else {
    task->naming_atoms.erase(field.unique_id);
  }
}

// ---- The lists of the data instance and of the module

void InitList(_ListHeaderS* list, size_t links) {
  // `links` is the offset of a FieldLinks member within the field. Adding the offset of next or
  // previous inside FieldLinks gives the distance from the start of the field, which is what the
  // list needs.
  ListInitHeaderV(list, static_cast<uint32_t>(links + offsetof(FieldLinks, next)),
                  static_cast<uint32_t>(links + offsetof(FieldLinks, previous)), FldCmpFldf);
}

// Inserts a field before the first one that does not sort before it. The search starts where the field's
// group stands, so that it takes a step or two however long the list is. `module` is the one whose list this
// is, or null.
void InsertInOrder(_ListHeaderS& list, FieldLinks _FldS::*links, _FldS& field, const _ModuleS* module) {
  // Asks the group for the neighbour, so the field must already stand at its new place in the
  // group when this is called.
  _FldS* previous = field.group ? field.group->GetPrevFldH(field.member) : nullptr;
  // A group can hold fields of several modules. Those of another module are not in this module's
  // list, so their links must not be followed here.
  while (previous && module && previous->module != module)
    previous = field.group->GetPrevFldH(previous->member);
  if (!previous && field.group) previous = GroupInside::LastFieldBefore(*field.group, module);

  while (previous && FldCmpFldf(&field, previous)) previous = (previous->*links).previous;
  // FldCmpFldf is also true for equal positions, so a newcomer goes ahead of its equals. With 10,
  // 20, 30 in the list and a new 20, the loop above steps back from the old 20 to 10, and this one
  // stops at once because the new 20 does not sort after the old one.
  for (auto* next = previous ? (previous->*links).next : static_cast<_FldS*>(list.head);
       next && !FldCmpFldf(&field, next); next = (next->*links).next) {
    previous = next;
  }
  // `previous` is null here when no field in the list sorts before the new one, which then belongs
  // at the head.
  ListInsItemAfterPosV(&list, previous, &field);
}

// ---- Making

void DeleteDecimal(Bcd* decimal) {
  if (decimal) Expect(BcdDeleteBcdF(decimal), kNotFreed);
}

// Takes a pointer to const because the default answer's record is held as one; the cast is needed
// only to hand the block to MemFreeF.
void FreeBlock(const void* block) {
  if (block) Expect(MemFreeF(const_cast<void*>(block)), kNotFreed);
}

// Leaves the texts as the field will keep them: trimmed, and empty where it keeps none.
void ChooseTexts(FieldDefinition& definition) {
  auto& texts = definition.texts;
  // The span ends before kDefaultText, so the default text and the help text after it keep their
  // trailing blanks. Only the views shrink; the caller's characters are left alone.
  for (std::u16string_view& text : std::span(texts, kDefaultText)) text = TrimRight(text);
  // With either attribute the given choices are dropped, so the new field is not entered in
  // naming_atoms on their account.
  if (definition.attributes & (kAttrChoicesOnce | kAttrChoicesEachTime)) texts[kChoicesText] = {};
  // A bad format mask does not make the definition fail; the field is made without one. The copy
  // into a string supplies the terminator that a view need not have.
  if (definition.type == kFldFormattedString &&
      MaskValidFmtMaskF(std::u16string(texts[kInputMaskText]).c_str(), nullptr) != kSuccess) {
    texts[kInputMaskText] = {};
  }
}

// Returns how many characters the screen form needs.
uint64_t WorkingSize(const FieldDefinition& definition) {
  const FieldType& type = TypeOf(definition.type);
  const std::u16string_view display_mask = definition.texts[kDisplayMaskText],
                            input_mask = definition.texts[kInputMaskText];
  if (type.Is(kKindMasked) && !display_mask.empty()) {
    // A size of 0 means that the mask gave no usable length, and the rules below decide instead.
    if (uint32_t size = MaskComputeNumMaxSizeU(std::u16string(display_mask).c_str())) return size;
  }
  if (definition.type == kFldFormattedString) {
    // The literals of the mask take room beside the characters typed: size 9 with 2 literals needs
    // 11. The sum is made in 64 bits so that a huge size cannot wrap round to a small one.
    return uint64_t{definition.size} + MaskComputeFmtLitSizeU(std::u16string(input_mask).c_str());
  }
  // A size of 3 for a type whose least value size is 8 gives 8.
  return std::max<uint32_t>(definition.size, type.least_value_size);
}

uint32_t AllowedControlType(const FieldDefinition& definition) {
  constexpr uint32_t kForAnyType = 1 << kCtlListBox | 1 << kCtlComboBox | 1 << kCtlEdit;
  const uint32_t wanted = definition.control_type;
  // The test against 32 comes first because shifting a 32-bit value by 32 or more is undefined.
  // The mask has one bit for each allowed control type, and a type whose bit is not set becomes 0
  // instead of an error.
  return wanted < 32 && (kForAnyType | TypeOf(definition.type).own_controls) >> wanted & 1 ? wanted : 0;
}

// Returns the room for a slot and the terminator after it, in 16-bit units.
uint64_t RoomOf(const Slot& slot) { return (slot.ByteSize() + slot.UnitSize() + 1) / sizeof(char16_t); }

// Makes a field's block with its head, its texts and two blank values. Returns null without memory.
_FldS* NewFieldBlock(const FieldDefinition& definition, uint64_t working_size) {
  const FieldType& type = TypeOf(definition.type);
  // A packet has a fixed layout, so the definition's size plays no part in its database form.
  const uint32_t db_size = type.db_content == Content::kPacket ? sizeof(_DatePacketS) : definition.size;
  // Only the value buffer is capped here. CompleteHead still receives the uncapped working size.
  const auto value_size = static_cast<uint32_t>(std::min<uint64_t>(working_size, kMostValueSize));
  const uint64_t db_room = RoomOf({nullptr, db_size, type.db_content});
  constexpr size_t kGap = platform::kBufferGap / sizeof(char16_t);
  uint64_t room = db_room + kGap + RoomOf({nullptr, value_size, type.ValueContent()});
  // Each text that is not empty takes its characters, a terminator and a gap, so "Yes" takes 3 + 1
  // + kGap units. These sums must match the steps of `trailer` below, or the last buffer would run
  // past the block.
  for (std::u16string_view text : definition.texts) room += text.empty() ? 0 : text.size() + 1 + kGap;

  // One allocation holds the field and its first buffers, so they are freed together. Empty texts
  // get no pointer below, so the code counts on the block arriving filled with zeros.
  auto* field = static_cast<_FldS*>(MemAllocP(sizeof(_FldS) + room * sizeof(char16_t)));
  if (!field) return nullptr;
  // Copies the head only. The module, the decimals and the text views lie outside it and are set
  // separately.
  static_cast<FieldHead&>(*field) = definition;
  auto* trailer = reinterpret_cast<char16_t*>(field + 1);
  for (size_t i = 0; i < std::size(definition.texts); ++i) {
    const std::u16string_view text = definition.texts[i];
    if (text.empty()) continue;
    field->texts[i] = trailer;
    // The bit tells AdoptText that this text is part of the field's block and must not be freed by
    // itself.
    field->inline_texts |= 1 << i;
    // Steps over the characters copied and their terminator, then over the gap that was counted in
    // `room`.
    trailer = platform::CloseBufferGap(trailer + CopyCut(trailer, text.size() + 1, text) + 1);
  }
  field->db_size = db_size;
  field->db_value = trailer;
  field->value_size = value_size;
  // The screen value starts after the whole room of the database value and a gap, which is the
  // order in which `room` was added up.
  field->value = platform::CloseBufferGap(trailer + db_room);
  // While this is true, GrowValue and FldDelFldF must not free the value, since it lies inside the
  // field's block.
  field->value_is_inline = true;
  field->DbValue().Clear();
  field->SameValue().Clear();
  return field;
}

// Cuts and trims a name, and fills the rest of its array with zeros, since local files hold the whole array.
template <size_t N>
void Normalize(char16_t (&name)[N]) {
  // Looking at N - 1 characters at most leaves the last element zero, so the name is terminated
  // even when it fills the array.
  std::fill(name + NameOf(name, N - 1).size(), name + N, u'\0');
}

void CompleteHead(_FldS& field, uint64_t working_size) {
  Normalize(field.name), Normalize(field.table), Normalize(field.column);
  Normalize(field.join_atom), Normalize(field.property_name), Normalize(field.choice_atom);
  field.unused_1 = 0, field.unused_2 = field.unused_3 = 0, field.unused_4 = 0;
  // A part of a masked number would be another number.
  const bool is_shown_whole = field.Type().Is(kKindMasked) && !field.Text(kDisplayMaskText).empty();
  // With a working size of 14, a display size of 0 becomes 14. A display size of 10 stays 10 for a
  // plain field but becomes 14 for a masked type with a display mask.
  const uint64_t least = field.display_size && !is_shown_whole ? 0 : working_size;
  const uint64_t display_size = std::max<uint64_t>(field.display_size, least);
  // Too large a size is not cut to the limit: 255 stays 255, while 256 becomes 1.
  field.display_size = display_size <= kMostDisplaySize ? static_cast<uint32_t>(display_size) : 1;
  // Without this, a required field would carry a least size that an empty answer meets.
  if (field.least_size == 0 && field.Has(kAttrRequired)) field.least_size = 1;
  if (!field.column[0]) field.attributes |= kAttrNotInMainTable;
  // Zero in either coordinate counts as not positioned, so both must be set.
  if (field.prompt_x && field.prompt_y) field.state |= kValPromptPositioned;
  if (field.value_x && field.value_y) field.state |= kValValuePositioned;
}

// Makes a field. When that fails, the minimum and the maximum still belong to the caller.
ResultCode Make(FieldDefinition definition, _FldS** made) {
  if (made) *made = nullptr;
  _FldTaskS* task = tasks.Current();
  _ListHeaderS* module_fields = ModGetListHeaderPt(definition.module, kModuleFields);
  if (!IsFieldType(definition.type)) {
    // CompleteHead has not run yet, so the name is cleaned here before it goes into the report.
    Normalize(definition.name);
    ReportAndBreak(kUnknownType, u"Type=%u   Field='%s'", {definition.type, +definition.name});
  }
  if (!task || !module_fields || !KXGrp::IsGrpValidB(definition.group)) return kBadHandle;
  const bool from_file = task->origin == Origin::kFile;
  // The search for a field of the same name covers this group and module, and is skipped for
  // fields that come from a file.
  if (!from_file &&
      GroupInside::FindOwnField(*definition.group, definition.module, NameOf(definition.name))) {
    return kAlreadyExists;
  }

  ChooseTexts(definition);
  // Must follow ChooseTexts, because the size depends on the trimmed masks and on whether a bad
  // format mask was dropped.
  const uint64_t working_size = WorkingSize(definition);
  _FldS* field = NewFieldBlock(definition, working_size);
  if (!field) return kOutOfMemory;
  field->tag = _FldS::kTag;
  field->origin = task->origin;
  field->control_type = AllowedControlType(definition);
  CompleteHead(*field, working_size);
  // Joining the group comes before the lists because InsertInOrder starts from the field's
  // neighbour in the group. On failure nothing else refers to the field yet, so marking it dead
  // and freeing its block is enough.
  if (!definition.group->AddObjH(field, nullptr, field->position)) {
    field->tag = kDeadTag;
    FreeBlock(field);
    return kOutOfMemory;
  }

  field->module = definition.module;
  // Must be set before NoteChoiceList, which files the field under this id.
  field->unique_id = ++task->last_unique_id;
  // The field takes over the decimals only here, after the last step that can fail, so no early
  // return leaves them with two owners.
  field->minimum = definition.minimum;
  field->maximum = definition.maximum;
  // A shared record that stands for a blank default. DeleteDefaultAnswer compares against its
  // address so as not to free it.
  field->default_answer = &kBlankDefault;
  AttrInitListV(&field->attribute_list);
  CompileInputMask(*field);
  NoteChoiceList(*field);
  InsertInOrder(task->fields, &_FldS::in_instance, *field, nullptr);
  // Fields from a file keep the order of their arrival in the module's list, while the instance's
  // list is sorted in both cases.
  if (from_file) {
    ListAppendItemV(module_fields, field);
  } else {
    InsertInOrder(*module_fields, &_FldS::in_module, *field, field->module);
  }
  if (made) *made = field;
  return kSuccess;
}

// The decimals are new copies, which the caller must hand to MakeField or delete. The texts are
// views into the field, so the field must outlive the definition.
FieldDefinition DefinitionOf(const _FldS& field) {
  FieldDefinition definition(field);
  definition.module = field.module;
  definition.group = field.group;
  definition.minimum = field.minimum ? BcdCreateBcdFromBcdH(field.minimum) : nullptr;
  definition.maximum = field.maximum ? BcdCreateBcdFromBcdH(field.maximum) : nullptr;
  for (size_t i = 0; i < std::size(definition.texts); ++i) definition.texts[i] = field.Text(FieldText(i));
  return definition;
}

// ---- Deleting

// Deletes the field that `first` finds until it finds none. Returns kNotFound when there was none at all.
template <class First>
ResultCode DeleteAll(First first) {
  // Each deletion must take the field out of what `first` searches, or the loop would find it
  // again. For the same reason a failure ends the loop at once, and its code is returned.
  ResultCode result = kNotFound;
  while (_FldS* field = first()) {
    result = FldDelFldF(field);
    if (result != kSuccess) break;
  }
  return result;
}

// Lets go of what is not freed together with the data instance's memory.
void LetGoOfOutsiders(_FldS& field) {
  // The exchange clears the pointer as the expression is freed, so the field is not left pointing
  // at freed memory.
  RegExpFreeV(std::exchange(field.input_expression, nullptr));
  AttrDelAllAttrV(&field.attribute_list);
  WrpDetachFromWrapperV(&field_wrappers, field.wrappers);
}

}  // namespace

// ---- The block of the data instance

std::atomic<uint64_t> field_departures{0};

_FldS* FieldRef::LookUp() const { return field_.Get(); }

_FldTaskS* FieldTask() { return tasks.Current(); }

ResultCode FldInitTaskF(uint32_t instance) {
  if (ResultCode result = tasks.Make(instance)) return result;
  // Relies on the instance just made being the current one.
  _FldTaskS& task = *tasks.Current();
  InitList(&task.fields, offsetof(_FldS, in_instance));
  Expect(siblings::TraceOpenChannelF(u"GroupInstance\\Dirty", 0, 0, 1, &task.dirty_channel), kNoChannel);
  return kSuccess;
}

void FldCleanUpTaskV() {
  for (_FldS* field = FldGetFirstH(); field; field = FldGetNextH(field)) LetGoOfOutsiders(*field);
  // One step stands for all fields of the instance. FldDelFldF also raises this count, so a
  // changed value tells that some field has gone.
  ++field_departures;
}

// A field has separate links for the module's list and the instance's list, which lets it stand in
// both at once.
void FldInitModFldListV(_ListHeaderS* list) { InitList(list, offsetof(_FldS, in_module)); }

// ---- Making

ResultCode MakeField(const FieldDefinition& definition, _FldS** field) {
  // Takes over the minimum and the maximum whatever the outcome: the new field owns them on
  // success, and they are deleted here on failure. Callers must not touch them afterwards.
  const ResultCode result = Make(definition, field);
  if (result != kSuccess) {
    DeleteDecimal(definition.minimum);
    DeleteDecimal(definition.maximum);
  }
  return result;
}

// Calls Make and not MakeField, so after a failure the caller still has to delete the minimum and
// the maximum. The texts are copied into the field's block, so the caller's strings need last only
// for the call.
ResultCode FldAllocFldF(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position,
                        const char16_t* table, const char16_t* column, const char16_t* join_atom,
                        uint32_t type, uint32_t attributes, uint32_t prompt_x, uint32_t prompt_y,
                        uint32_t value_x, uint32_t value_y, uint32_t prompt_colour, uint32_t value_colour,
                        uint32_t least_size, uint32_t size, uint32_t display_size, Bcd* minimum, Bcd* maximum,
                        uint32_t decimals, uint32_t display_flags, const char16_t* choices,
                        const char16_t* choice_atom, const char16_t* input_mask, const char16_t* display_mask,
                        const char16_t* check_digit_formula, const char16_t* prompt, const char16_t* title_1,
                        const char16_t* title_2, uint32_t control_type, const char16_t* default_text,
                        const char16_t* property_name, const char16_t* help, _FldS** field) {
  FieldDefinition definition;
  definition.module = module, definition.group = group;
  CopyCut(definition.name, NameOf(name));
  CopyCut(definition.table, NameOf(table));
  CopyCut(definition.column, NameOf(column));
  CopyCut(definition.join_atom, NameOf(join_atom, kMostAtomName));
  CopyCut(definition.choice_atom, NameOf(choice_atom, kMostAtomName));
  CopyCut(definition.property_name, NameOf(property_name, kMostAtomName));
  definition.position = position, definition.type = type, definition.attributes = attributes;
  definition.prompt_x = prompt_x, definition.prompt_y = prompt_y, definition.prompt_colour = prompt_colour;
  definition.value_x = value_x, definition.value_y = value_y, definition.value_colour = value_colour;
  definition.least_size = least_size, definition.size = size, definition.display_size = display_size;
  definition.minimum = minimum, definition.maximum = maximum, definition.decimals = decimals;
  definition.display_flags = display_flags, definition.control_type = control_type;
  // The texts are matched to FieldText by place alone, so this order must follow the enumeration.
  const char16_t* const in_order_of_field_text[] = {
      title_1, title_2, check_digit_formula, prompt, display_mask, input_mask, choices, default_text, help};
  // Catches a text that is added or left out, but not two that are swapped.
  static_assert(std::size(in_order_of_field_text) == std::extent_v<decltype(definition.texts)>);
  std::ranges::transform(in_order_of_field_text, definition.texts, TextOrEmpty);
  return Make(definition, field);
}

// Does not hand back the new field, and gives it no help text.
ResultCode FldExAddFldF(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position,
                        const char16_t* table, const char16_t* column, const char16_t* join_atom,
                        uint32_t type, uint32_t attributes, uint32_t prompt_x, uint32_t prompt_y,
                        uint32_t value_x, uint32_t value_y, uint32_t prompt_colour, uint32_t value_colour,
                        uint32_t least_size, uint32_t size, uint32_t display_size, Bcd* minimum, Bcd* maximum,
                        uint32_t decimals, uint32_t display_flags, const char16_t* choices,
                        const char16_t* choice_atom, const char16_t* input_mask, const char16_t* display_mask,
                        const char16_t* check_digit_formula, const char16_t* prompt, const char16_t* title_1,
                        const char16_t* title_2, uint32_t control_type, const char16_t* default_text,
                        const char16_t* property_name) {
  return FldAllocFldF(module, group, name, position, table, column, join_atom, type, attributes, prompt_x,
                      prompt_y, value_x, value_y, prompt_colour, value_colour, least_size, size, display_size,
                      minimum, maximum, decimals, display_flags, choices, choice_atom, input_mask,
                      display_mask, check_digit_formula, prompt, title_1, title_2, control_type, default_text,
                      property_name, nullptr, nullptr);
}

// Asks for control type 0, which is also what AllowedControlType gives for a type it turns down.
ResultCode FldAddFldF(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position,
                      const char16_t* table, const char16_t* column, const char16_t* join_atom, uint32_t type,
                      uint32_t attributes, uint32_t prompt_x, uint32_t prompt_y, uint32_t value_x,
                      uint32_t value_y, uint32_t prompt_colour, uint32_t value_colour, uint32_t least_size,
                      uint32_t size, uint32_t display_size, Bcd* minimum, Bcd* maximum, uint32_t decimals,
                      uint32_t display_flags, const char16_t* choices, const char16_t* choice_atom,
                      const char16_t* input_mask, const char16_t* display_mask,
                      const char16_t* check_digit_formula, const char16_t* prompt, const char16_t* title_1,
                      const char16_t* title_2) {
  return FldExAddFldF(module, group, name, position, table, column, join_atom, type, attributes, prompt_x,
                      prompt_y, value_x, value_y, prompt_colour, value_colour, least_size, size, display_size,
                      minimum, maximum, decimals, display_flags, choices, choice_atom, input_mask,
                      display_mask, check_digit_formula, prompt, title_1, title_2, 0, nullptr, nullptr);
}

ResultCode FldCloneFldF(_FldS* field, KXGrp* group, const char16_t* name, const char16_t* table,
                        const char16_t* column, uint32_t attributes, uint32_t position, _FldS** clone) {
  // An empty or null name, table or column means the original's, and kAsInOriginal does the same
  // for the numbers, so that 0 remains a real value. The clone stays in the original's module, and
  // the name check in Make applies to it as to any new field.
  if (!IsField(field)) return kBadHandle;
  FieldDefinition definition = DefinitionOf(*field);
  if (group) definition.group = group;
  if (name && *name) CopyCut(definition.name, NameOf(name));
  if (table && *table) CopyCut(definition.table, NameOf(table));
  if (column && *column) CopyCut(definition.column, NameOf(column));
  if (attributes != kAsInOriginal) definition.attributes = attributes;
  if (position != kAsInOriginal) definition.position = position;
  // Goes through MakeField so that the copied decimals are deleted if the clone cannot be made.
  const ResultCode result = MakeField(definition, clone);
  if (result == kSuccess && clone) {
    Expect(AttrCloneAttrListF(&field->attribute_list, &(*clone)->attribute_list), kAttributesNotCopied);
  }
  return result;
}

ResultCode FldCopyFldToGrpF(_FldS* field, _ModuleS* module, const char16_t* group_name, _FldS** copy) {
  if (!IsField(field) || !ModGetListHeaderPt(module, kModuleFields)) return kBadHandle;
  // Watches the field while a group is looked up or added. If the field goes meanwhile, the check
  // below returns before anything is read from it.
  const FieldRef original(field);
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  // A group added here stays even if the copy then fails.
  if (!group) group = KXGrp::AddGrpPo(module, group_name);
  if (!group) return kOutOfMemory;
  if (!original) return kBadHandle;
  FieldDefinition definition = DefinitionOf(*field);
  definition.module = module;
  definition.group = group;
  // The help text is the one text that is not carried over.
  definition.texts[kHelpText] = {};
  return MakeField(definition, copy);
}

// ---- Changing

void SetAttributes(_FldS& field, uint32_t attributes) {
  if (field.group) {
    // The old attributes are taken out of the group's counts and the new ones put in, so this must
    // come before field.attributes is overwritten.
    GroupInside::CountField(*field.group, field.attributes, -1);
    GroupInside::CountField(*field.group, attributes, +1);
    // The exclusive or leaves the key bit set only if it differs between old and new. Changing
    // other attributes of a key field does not count as a change of layout.
    if ((field.attributes ^ attributes) & kAttrKey) GroupInside::NoteLayoutChange(*field.group);
  }
  field.attributes = attributes;
}

void AdoptText(_FldS& field, FieldText which, char16_t* block) {
  // The field becomes the owner of `block`, which must be null or a block that MemFreeF can free.
  // A text inside the field's own block is only let go; its room comes back when the field is
  // freed.
  if (!(field.inline_texts >> which & 1)) FreeBlock(field.texts[which]);
  field.inline_texts &= ~(1 << which);
  field.texts[which] = block;
  if (which == kChoicesText) NoteChoiceList(field);
}

_FldS* NextFieldNamingAnAtom(uint32_t after_unique_id) {
  const Task* task = tasks.Current();
  if (!task) return nullptr;
  // Finds the first id above the given one, which need not exist any more, so a walk can go on
  // after its last field was deleted. With ids 3, 7 and 9, 3 gives 7, 8 gives 9, and 9 gives null.
  const auto next = task->naming_atoms.upper_bound(after_unique_id);
  return next == task->naming_atoms.end() ? nullptr : next->second;
}

ResultCode ReplaceText(_FldS& field, FieldText which, std::u16string_view text) {
  // The new block is made before the old text is given up, so the field keeps its text when memory
  // runs out.
  char16_t* block = NewText(text);
  if (!block) return kOutOfMemory;
  AdoptText(field, which, block);
  return kSuccess;
}

ResultCode ReplaceOrDropText(_FldS& field, FieldText which, const char16_t* text) {
  // Null removes the text and needs no memory, so this path cannot fail.
  if (!text) {
    AdoptText(field, which, nullptr);
    return kSuccess;
  }
  const ResultCode result = ReplaceText(field, which, text);
  // The user is told here, and the caller still gets the code.
  if (result != kSuccess) ErrDispOOMV();
  return result;
}

ResultCode GrowValue(_FldS& field, uint32_t size) {
  char16_t* block = NewText(uint64_t{size});
  if (!block) return kOutOfMemory;
  // The present value is carried over before its old buffer is freed. If the new block cannot be
  // made, the field is left as it was.
  Slot{block, size, Content::kText}.Put(field.Value().Text());
  if (!field.value_is_inline) FreeBlock(field.value);
  field.value = block;
  field.value_size = size;
  field.value_is_inline = false;
  return kSuccess;
}

void CompileInputMask(_FldS& field) {
  // The old expression goes first, so a field whose mask was removed ends up with none.
  // ReplaceText does not call this, so whoever changes the input mask has to.
  RegExpFreeV(std::exchange(field.input_expression, nullptr));
  // For a formatted string the mask is a format mask, as ChooseTexts checks it, and not a regular
  // expression.
  if (field.type == kFldFormattedString || field.Text(kInputMaskText).empty()) return;
  field.input_expression = RegExpCompileExpH(field.texts[kInputMaskText], field.type == kFldUpperAlphanumeric,
                                             field.type == kFldMemo);
}

ResultCode DeleteDefaultAnswer(_FldS& field) {
  // The pointer becomes null, which differs from pointing at kBlankDefault, so a second call
  // returns kNotFound.
  const _FldDefValS* record = std::exchange(field.default_answer, nullptr);
  if (!record) return kNotFound;
  if (record != &kBlankDefault) FreeBlock(record);
  field.user_settings = 0;
  return kSuccess;
}

ResultCode FldChgFldLogPosF(_FldS* field, uint32_t position) {
  if (!IsField(field)) return kBadHandle;
  if (KXGrp* group = field->group) {
    // The position cannot change while the group has instances. This test comes before any change,
    // so a refusal leaves everything as it was.
    if (group->GetGInstCountU() > 0) return kInUse;
    // The group's own index moves first, because InsertInOrder asks the group for the field's new
    // neighbour.
    Expect(group->ChgIndexPosF(field->member, position), kNotUnlinked);
  }
  // Must be set before the field is inserted again, since FldCmpFldf sorts by it.
  field->position = position;
  _ListHeaderS& fields = tasks.Current()->fields;
  Expect(ListRemoveItemF(&fields, field), kNotUnlinked);
  InsertInOrder(fields, &_FldS::in_instance, *field, nullptr);
  return kSuccess;
}

ResultCode FldGrpRenumAllFldLogPosF(const char16_t* group_name) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  if (FieldsOf(group).empty()) return kNotFound;
  uint32_t position = 0;
  // Three fields get 10, 20 and 30, which leaves room to place others between them.
  for (_FldS& field : FieldsOf(group)) field.position = position += 10;
  GroupInside::FollowFieldPositions(*group);
  return kSuccess;
}

bool FldCmpFldf(const void* a, const void* b) {
  if (!a || !b) return false;
  const auto &first = *static_cast<const _FldS*>(a), &second = *static_cast<const _FldS*>(b);
  // True means "does not sort after", so two fields with the same position each compare true
  // against the other. Between groups the name decides, without regard to case.
  if (first.group == second.group) return first.position <= second.position;
  return platform::_wcsicmp(first.GroupName(), second.GroupName()) <= 0;
}

// ---- Deleting

ResultCode FldDelFldF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  _ListHeaderS* module_fields = ModGetListHeaderPt(field->module, kModuleFields);
  if (!module_fields || !tasks.Current()) {
    ReportAndBreak(kNoModuleList, u"Field='%S.%S'", {field->GroupName(), +field->name});
    return kAlreadyShown;
  }
  // Controls and wrappers run code outside the kernel when they go, which must still find a whole field.
  const FieldRef doomed(field);
  // The code run here may delete this very field, so `doomed` is asked again after each step that
  // calls out.
  Expect(CtlDelAllCtlOfFldF(field), kControlsNotDeleted);
  if (doomed) LetGoOfOutsiders(*field);
  // The field was already deleted on the way, which is what the caller wanted.
  if (!doomed) return kSuccess;

  // The field leaves its group and both lists while it is still whole; only then is its tag marked
  // dead, after which IsField no longer accepts the handle.
  if (field->group) Expect(field->group->DelObjF(field->member), kNotUnlinked);
  Expect(ListRemoveItemF(&tasks.Current()->fields, field), kNotUnlinked);
  Expect(ListRemoveItemF(module_fields, field), kNotUnlinked);
  field->tag = kDeadTag;
  ++field_departures;
  // The field's buffers may still be bound in the database layer, so the bindings and the
  // addresses must be forgotten before the memory is freed.
  ForgetBindingsOf(*field);
  for (const Slot& slot : {field->DbValue(), field->SameValue()})
    DbForgetBufV(slot.data, slot.ByteSize() + slot.UnitSize());

  DeleteDefaultAnswer(*field);
  field->stored.DropWhole();
  DeleteDecimal(field->minimum), DeleteDecimal(field->maximum);
  // Adopting null frees each text that has its own block and, for the choices, also takes the
  // field out of naming_atoms.
  for (uint8_t text = 0; text < kFieldTexts; ++text) AdoptText(*field, FieldText(text), nullptr);
  if (!field->value_is_inline) FreeBlock(field->value);
  // Comes last, since this block also holds the head, the inline texts and the first value buffers
  // read above.
  FreeBlock(field);
  return kSuccess;
}

ResultCode FldGrpDelAllFldF(const char16_t* group_name) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  return DeleteAll([&] { return FldGrpGetFirstFldH(group); });
}

ResultCode FldGrpDelAllFldExF(const char16_t* group_name) {
  KXGrp* group = KXGrp::FindGrpPo(group_name);
  return DeleteAll([&] {
    _FldS* field = FldGrpGetFirstFldH(group);
    // The variable goes first, while the field it is found by still exists.
    if (field) siblings::VarDelFldVarF(field);
    return field;
  });
}

void FldModDelAllFldV(_ModuleS* module) {
  DeleteAll([&] { return FldModFindFirstFldH(module); });
}

ResultCode FldDelAllFldF() {
  FldSqlCleanUpTaskV();
  const ResultCode result = DeleteAll(FldGetFirstH);
  // Done even if a deletion failed, so that fields made from now on are checked for duplicate
  // names and sorted into the module's list again.
  if (_FldTaskS* task = tasks.Current()) task->origin = Origin::kProgram;
  return result;
}

// ---- Handles

_FldS* FldValidHndH(const void* handle) {
  // Lets callers test an unchecked handle once and then work with null.
  return IsField(handle) ? static_cast<_FldS*>(const_cast<void*>(handle)) : nullptr;
}

uint32_t FldGetUniqueIdU(_FldS* field) { return IsField(field) ? field->unique_id : 0; }

void FldRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&field_wrappers, kind, create, detach, add_reference, release);
}

void* FldGetWrapperObjP(_FldS* field, uint32_t kind) {
  return IsField(field) ? WrpGetWrapperObjP(field, &field_wrappers, kind, field->wrappers) : nullptr;
}

// ---- Events and notifications

_FldEventInfoS EventPair(_FldS& field, _GrpInstS* instance) {
  // Without an instance the event carries a null field instance beside the field.
  return {instance ? GinstFindFldInstH(instance, &field) : nullptr, &field};
}

uint64_t RaiseFieldEvent(uint32_t event, _FldS& field, const void* argument) {
  // The pair lives on the stack, so a receiver may use its address only during the event.
  const _FldEventInfoS pair = EventPair(field, field.ActiveInstance());
  return PrgTriggerEventUl(event, &pair, argument);
}

void RaiseAnswerChanged(_FldS& field, uint32_t reason) {
  // Only changes with kReasonCaller are counted, since `task` stays null for the others. From a
  // depth of 0, 17 nested events are raised, and the eighteenth shows the message instead.
  _FldTaskS* task = reason == kReasonCaller ? tasks.Current() : nullptr;
  if (task && task->answer_changed_depth >= kMostAnswerChangedDepth) {
    ShowMessage(kMessageRecursion, {field.GroupName(), field.name});
    return;
  }
  // Lowers the depth on every way out of the function, so an early exit cannot leave the count too
  // high.
  struct Deeper {
    _FldTaskS* task;
    explicit Deeper(_FldTaskS* a_task) : task(a_task) {
      if (task) ++task->answer_changed_depth;
    }
    ~Deeper() {
      // A receiver may have ended or switched the data instance, so the count is touched only if
      // the same block is still current.
      if (task && task == tasks.Current()) --task->answer_changed_depth;
    }
  } deeper(task);
  RaiseFieldEvent(kEventFldAnswerChanged, field, AsArgument(reason));
}

FldDisplayHandler FldSetEventHandlerP(FldDisplayHandler handler) {
  _FldTaskS* task = tasks.Current();
  // Returns the handler that was set before, so the caller can put it back later.
  return task ? std::exchange(task->display_handler, handler) : nullptr;
}

void FldSetErrHandlerV(FldErrorHandler handler) {
  if (_FldTaskS* task = tasks.Current()) task->error_handler = handler;
}

FldErrorHandler FldGetErrHandlerP() {
  const _FldTaskS* task = tasks.Current();
  return task ? task->error_handler : nullptr;
}

void FldTriggerErrV(_FldS* field, ResultCode code) {
  const FieldRef living(FldValidHndH(field));
  if (!living) return;
  char16_t text[129];
  ErrBuildFldErrMsgV(code, field, text, std::size(text));
  // The handler may delete the field, so `living` is tested again before the event is raised. The
  // text is a local array, and both receivers must copy it if they want to keep it.
  if (FldErrorHandler handler = FldGetErrHandlerP(); handler && living) handler(field, code, text);
  const _FldErrorInfoS error = {code, text};
  if (living) RaiseFieldEvent(kEventFldError, *field, &error);
}

void FldTriggerDispChgV(_FldS* field, uint32_t display_code) {
  const FieldRef living(FldValidHndH(field));
  const _FldTaskS* task = tasks.Current();
  // The handler runs before the event and may delete the field, in which case no event follows.
  if (living && task && task->display_handler) task->display_handler(field, display_code);
  if (living) RaiseFieldEvent(kEventFldDisplayChanged, *field, AsArgument(display_code));
}

void FldTriggerPropChgV(_FldS* field, uint32_t property_code) {
  if (!IsField(field)) return;
  // A property belongs to the field and not to one of its instances, so the pair has no field
  // instance.
  const _FldEventInfoS pair = EventPair(*field, nullptr);
  PrgTriggerEventUl(kEventFldPropertyChanged, &pair, AsArgument(property_code));
}
