// Making, changing and deleting definitions of controls.
//
// Nothing calls out while a definition is half linked: messages to the user wait until it is whole.
#include <atomic>

#include "fields/choices/choice_text.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/text_block.h"
#include "resources/messages.h"
#include "siblings/blobs.h"
#include "siblings/controls.h"
#include "siblings/ole.h"
#include "ui/controls/control.h"
#include "zqkrnl/act.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vltblob.h"

using namespace controls;
using namespace platform;

namespace {

// Each value marks the spot that a failed Expect or a report names. CtlDelCtlF uses kNotUnlinked
// twice, for the module's list and for the group, so a report with it does not tell the two apart.
constexpr uint32_t kNoModuleList = Place(Module::CTLDEF, 0), kNotUnlinked = Place(Module::CTLDEF, 1),
                   kTriggerNotAttached = Place(Module::CTLDEF, 2),
                   kTriggerNotDetached = Place(Module::CTLDEF, 3),
                   kPictureNotLoaded = Place(Module::CTLDEF, 4), kTabIndexNotMoved = Place(Module::CTLDEF, 5),
                   kUnknownEvent = Place(Module::CTLVAL, 0);
constexpr uint32_t kTextNoDateField = 2156;

// Holds the definitions, fonts, active bank and highest unique index of a task. Current() can give
// null, so each entry point tests it before any use; AttachDefinition relies on the test in
// MakeDefinition.
InstanceTable<Task> tasks;
// One for all tasks: CtlRegisterWrapperV registers kinds here, and deleting a definition detaches
// its wrappers through it.
_WrpClassS wrapper_class;

// Copies a name and fills the rest with zeros, as files hold it.
template <size_t N>
void SetName(char16_t (&target)[N], const char16_t* text) {
  // One place less than the array is offered to the copy, which leaves room for a closing zero.
  // After FillIn the source can be the target itself, so the copy has to come before the fill.
  std::fill(target + CopyCut(target, NameOf(text, N - 1)), target + N, u'\0');
}

void SetClassName(Head& control, const char16_t* name) {
  SetName(control.class_name, name);
  _wcsupr(control.class_name, std::size(control.class_name));
}

// Serves drafts and finished definitions alike. The caller's style goes to stored_style; the style
// in effect is worked out from it later, in Complete.
void TakeNumbers(Head& control, const _CtlInfoS& info) {
  control.type = info.type;
  control.id = info.id;
  control.stored_style = info.style;
  control.tab_index = info.tab_index;
  control.accelerator = info.accelerator;
  control.x = info.x;
  control.y = info.y;
  control.width = info.width;
  control.height = info.height;
}

// Zero means that the field is neither a date nor a time, and TellOfWrongFieldType relies on that.
// A type of both kinds gets both bits.
uint32_t DateStyleOf(const _FldS& field) {
  const uint32_t date = field.Type().Is(kKindDate) ? uint32_t{kFmtWithDate} : 0;
  return field.Type().Is(kKindTime) ? date | kFmtWithTime : date;
}

uint32_t DateOrderStyle() {
  constexpr uint32_t kDayMonthYear = 2, kMonthDayYear = 3;
  const uint32_t order = EnvGetDefDateFormatU();
  if (order == kDayMonthYear) return kFmtDayFirst;
  return order == kMonthDayYear ? uint32_t{kFmtMonthFirst} : 0;
}

// Only informs: the definition stays as it is. A date control without a field passes silently.
// Callers wait until the definition is linked and check that it is still alive.
void TellOfWrongFieldType(const _CtlS& control) {
  if (control.type == kCtlDateEdit && control.field && !DateStyleOf(*control.field))
    MboxDispVATxtWithInstResF(nullptr, kTextNoDateField, control.field->type);
}

// ---- The rules that complete a definition

void GiveAutomaticId(_CtlS& control) {
  // An index below 1899 counts from 8000, one from there on counts from 4100: index 5 gives id
  // 8005, 1898 gives 9898 and 1899 gives 5999. The unique index must therefore be settled before
  // this runs.
  constexpr uint32_t kFirstHighIndex = 1899, kLowBase = 8000, kHighBase = 4100;
  if (control.id == kCtlAutomaticId && control.Is(kGetsAutomaticId))
    control.id = control.unique_index + (control.unique_index < kFirstHighIndex ? kLowBase : kHighBase);
}

// The order counts: QRVLCLP is renamed first, so the test that follows finds the new class and
// adds WS_CLIPCHILDREN for it too.
void ApplyClassRules(_CtlS& control) {
  if (control.HasClass(u"COMBOBOX")) SetClassName(control, siblings::kCtlrComboBoxClass);
  if (control.HasClass(u"QRVLCLP")) SetClassName(control, siblings::kBlobControlClass);
  if (control.HasClass(siblings::kBlobControlClass)) control.stored_style |= WS_CLIPCHILDREN;
  if (control.HasClass(u"LISTBOX")) control.stored_style |= LBS_USETABSTOPS;
}

void ApplyTabRule(_CtlS& control) {
  constexpr uint32_t kBehindAllFields = 0x10000;
  // A control that replaces its field, is no tab object or lacks WS_TABSTOP has no place of its
  // own in the tab order, whatever index was asked for.
  if (control.replaces_field || !control.Is(kTabObject) || !(control.stored_style & WS_TABSTOP)) {
    control.tab_index = 0;
  } else if (control.tab_index == 0) {
    // The id must be final here. Id 8005 gives 65536 + 8005 = 73541. FillIn later hands this
    // number back as the stored index, so a change of the id alone does not work it out again.
    control.tab_index = control.id + kBehindAllFields;
  }
}

// Gives a button its picture. It may report a damaged one, so the definition must be whole.
void CompletePicture(_CtlS& button) {
  using namespace siblings;
  // A leading exclamation mark makes the rest of the text the name of a picture: "!OPEN" looks for
  // "OPEN". Other texts are plain labels.
  if (button.type != kCtlButton || button.text[0] != u'!') return;
  const auto blob = static_cast<BlobHandle>(FindPicture(button.text + 1));
  const uint32_t kind = BlobGetKindU(blob);
  if (kind != kBlobBitmap && (kind < kBlobPng || kind > kBlobMetafile)) return;
  const Handle bitmap = Expect(BlobLoadF(blob), kPictureNotLoaded) ? BlobMakeBitmapH(blob) : nullptr;
  // The blob is needed only until the bitmap is made, so it is released here whether loading
  // worked or not.
  BlobReleaseV(blob);
  if (!bitmap) return;
  // The new handle is stored before the former one is deleted, so the definition at no time holds
  // a deleted bitmap.
  DeleteObject(std::exchange(button.bitmaps[kNormalBitmap], bitmap));
  // Tells TakeHandles that these bitmaps were made here and must be deleted when the definition
  // changes.
  button.bitmaps_are_from_blob = true;
  // Complete has already derived style from stored_style, so both need the bit. Change compares
  // stored_style with its former value to notice that a picture came in.
  button.stored_style |= BS_OWNERDRAW;
  button.style |= BS_OWNERDRAW;
}

// Sets what follows from the rest of the definition. `font` and `colors` may be its own.
void Complete(_CtlS& control, const QrvlFont* font, const _CtlColorsS* colors) {
  // In batch mode without an interface the units are 0, so both pixel sizes and the area become 0
  // and Rank falls back on the id.
  const uint32_t units = PrgGetBatchModeF() & kBatchNoInterface ? 0 : GetDialogBaseUnits();
  // Widths are in quarters and heights in eighths of the base units. With units of 8 by 16, a
  // control of 50 by 14 becomes 100 by 28 pixels. The product is formed in 64 bits so that it
  // cannot overflow before the division.
  control.pixel_width = Bounded(int64_t{control.width} * LowWord(units) / 4);
  control.pixel_height = Bounded(int64_t{control.height} * HighWord(units) / 8);
  control.area = static_cast<uint32_t>(int64_t{control.pixel_width} * control.pixel_height);
  // The part that follows from the field is added afresh each time and kept out of stored_style,
  // so a field that changes leaves no old bits behind.
  control.style = control.stored_style | StyleOfField(control);

  // The former font is kept aside because the new one is taken first and the old one released
  // last. A font that stays the same is then not given up in between.
  const QrvlFont former_font = control.font;
  control.font = font ? *font : QrvlFont();
  char16_t* face = control.font.face;
  // Clears what lies behind the end of the name, so that leftovers there cannot make two equal
  // fonts look different. The size is taken from former_font because face is only a pointer.
  std::fill(face + wcsnlen(face, std::size(former_font.face) - 1), face + std::size(former_font.face), u'\0');
  control.font_handle = UseFont(control.font);
  ReleaseFont(former_font);

  control.colors = colors ? *colors : _CtlColorsS();
  // The brush goes in any case and is made again only when a background colour is set; otherwise
  // it stays null.
  DeleteObject(std::exchange(control.brush, nullptr));
  if (control.colors.flags & kCtlBackgroundColorSet)
    control.brush = CreateSolidBrush(control.colors.background);
}

// Deletes all of them, also those that a caller handed in, and leaves null behind, so running it
// twice does no harm.
void DeleteBitmaps(_CtlS& control) {
  for (Handle& bitmap : control.bitmaps) DeleteObject(std::exchange(bitmap, nullptr));
  control.bitmaps_are_from_blob = false;
}

// ---- Links

void UpdateBoundState(_FldS& field) {
  // The first control of the chain that replaces the field decides, which is the one with the
  // lowest id. When none does, the state goes back to 0.
  const _CtlS* replacing = field.first_control;
  while (replacing && !replacing->replaces_field) replacing = replacing->next_of_field;
  FldSetCtlBoundStateF(&field, replacing ? replacing->replaces_field : 0);
}

// Keeps the chain of a field in rising order of ids; an equal id goes behind those already there.
// Into 10, 20, 30 a second 20 enters just before 30. CtlGetFldCtlByPosH counts in this order.
void EnterChain(_CtlS& control) {
  if (!control.field) return;
  _CtlS** link = &control.field->first_control;
  while (*link && (*link)->id <= control.id) link = &(*link)->next_of_field;
  control.next_of_field = std::exchange(*link, &control);
  UpdateBoundState(*control.field);
}

// Searches by address and not by id, so it still finds a control whose id has just been changed. A
// control that is not in the chain leaves it untouched.
void LeaveChain(_CtlS& control) {
  if (!control.field) return;
  _CtlS** link = &control.field->first_control;
  while (*link && *link != &control) link = &(*link)->next_of_field;
  if (*link) *link = control.next_of_field;
  UpdateBoundState(*control.field);
}

// The pointer is cleared before the trigger is detached, so a second call finds nothing left to
// do.
void LeaveAction(_CtlS& control) {
  if (_ActionS* action = std::exchange(control.action, nullptr))
    Expect(ActUnattachTriggerF(action, &control), kTriggerNotDetached);
}

// Only a button follows an action, the one with the same id. The pointer is stored only if
// attaching worked, so LeaveAction detaches just what was attached. An earlier action must have
// been left first.
void FollowAction(_CtlS& control) {
  _ActionS* action = control.type == kCtlButton ? ActFindActionByIdH(0, control.id) : nullptr;
  if (action && Expect(ActAttachTriggerF(action, CtlProcessActionNotifV, &control), kTriggerNotAttached))
    control.action = action;
}

// ---- Making

void TakeDraft(_CtlS& control, const Draft& draft) {
  static_cast<Head&>(control) = draft;
  control.tag = _CtlS::kTag;
  control.reserved_1 = control.reserved_2 = 0;
  // Complete releases the font it finds here, so it must start empty: the draft's font has not
  // been taken yet.
  control.font = {};
  control.module = draft.module;
  control.group = draft.group;
  // An invalid field is dropped rather than refused; the control is then made without one and with
  // an empty field name.
  control.field = IsField(draft.field) ? draft.field : nullptr;
  SetName(control.field_name, control.field ? control.field->name : u"");
  SetName(control.name, draft.name);
  SetClassName(control, draft.class_name);
  std::ranges::copy(draft.user_handles, control.user_handles);
  std::ranges::copy(draft.bitmaps, control.bitmaps);
}

void Number(_CtlS& control, Task& task) {
  // An index that is asked for also raises the highest one, so automatic indexes stay above it.
  // With 7 as the highest, an automatic control gets 8; after a given 20 the next one gets 21.
  if (control.unique_index == kCtlNextUniqueIndex) control.unique_index = task.highest_unique_index + 1;
  task.highest_unique_index = std::max(task.highest_unique_index, control.unique_index);
  GiveAutomaticId(control);
  if (control.type != kCtlButton || !control.name[0]) return;
  // For a named button the id of the action with that name wins over a given or automatic id.
  // FollowAction later finds the action by this id.
  if (const _ActionS* action = ActFindActionH(task.bank, control.name)) control.id = ActGetIdU(action);
}

// The class name of a hosted control is read as the text of a component's id. If it cannot be
// converted, the component counts as not listed and the id is not looked at.
bool IsListedComponent(const _CtlS& control) {
  siblings::ClassId id;
  return siblings::VarCnvStrToGuidF(control.class_name, &id) == kSuccess &&
         siblings::OleModIsTypeInfoNameExistB(control.module, &id);
}

// Leaves the group unset; whoever calls this or AttachDefinition has to supply it before
// MakeDefinition runs. Without a font or colours the draft keeps its defaults.
Draft DraftOf(_ModuleS* module, _FldS* field, const _CtlInfoS& info, const char16_t* name,
              uint32_t unique_index, uint32_t replaces_field) {
  Draft draft;
  draft.module = module;
  draft.field = field;
  draft.unique_index = unique_index;
  draft.replaces_field = replaces_field;
  draft.text = TextOrEmpty(info.text);
  TakeNumbers(draft, info);
  SetName(draft.name, name);
  SetName(draft.class_name, info.class_name);
  std::ranges::copy(info.user_handles, draft.user_handles);
  std::ranges::copy(info.bitmaps, draft.bitmaps);
  if (info.font) draft.font = *info.font;
  if (info.colors) draft.colors = *info.colors;
  return draft;
}

// ---- Changing

// Takes what the mask does not name from the definition.
void FillIn(const _CtlS& control, uint32_t mask, _CtlExInfoS& info) {
  // With a mask of 0 everything comes from the definition. Reading and refreshing both use it that
  // way.
  if (!(mask & kCtlChangeType)) info.type = control.type;
  if (!(mask & kCtlChangeId)) info.id = control.id;
  // Class, text, font, colours and name are handed out as pointers into the definition, not as
  // copies. A later change or deletion makes them stale.
  if (!(mask & kCtlChangeClass)) info.class_name = control.class_name;
  if (!(mask & kCtlChangeText)) info.text = control.text;
  if (!(mask & kCtlChangeStyle)) info.style = control.stored_style;
  if (!(mask & kCtlChangePlace)) std::tie(info.x, info.y) = std::pair(control.x, control.y);
  if (!(mask & kCtlChangeSize)) std::tie(info.width, info.height) = std::pair(control.width, control.height);
  if (!(mask & kCtlChangeHandles)) {
    std::ranges::copy(control.user_handles, info.user_handles);
    std::ranges::copy(control.bitmaps, info.bitmaps);
  }
  if (!(mask & kCtlChangeFont)) info.font = &control.font;
  if (!(mask & kCtlChangeColors)) info.colors = &control.colors;
  if (!(mask & kCtlChangeAccelerator)) info.accelerator = control.accelerator;
  if (!(mask & kCtlChangeTabIndex)) info.tab_index = control.tab_index;
  if (!(mask & kCtlChangeName)) info.name = control.name;
}

void TakeHandles(_CtlS& control, _CtlExInfoS& info) {
  if (control.bitmaps_are_from_blob) {
    for (void*& bitmap : info.bitmaps) {
      // The record may carry the very bitmaps that are about to be deleted, for instance after
      // FillIn, so they are taken out of it. This has to happen before DeleteBitmaps clears the
      // array it compares with.
      if (std::ranges::count(control.bitmaps, bitmap)) bitmap = nullptr;
    }
    DeleteBitmaps(control);
  }
  std::ranges::copy(info.user_handles, control.user_handles);
  std::ranges::copy(info.bitmaps, control.bitmaps);
}

// Takes the record over. Its pointers may point into the definition.
void TakeInfo(_CtlS& control, _CtlExInfoS& info) {
  TakeHandles(control, info);
  TakeNumbers(control, info);
  // The id is settled before ApplyTabRule, which may derive the tab index from it.
  GiveAutomaticId(control);
  ApplyClassRules(control);
  ApplyTabRule(control);
  SetClassName(control, info.class_name);
  SetName(control.name, info.name);
  Complete(control, info.font, info.colors);
}

// Runs once the new id is in the definition, because EnterChain places the control by it.
void MoveInChain(_CtlS& control) {
  LeaveChain(control);
  EnterChain(control);
  for (const _CtlInstS* instance = control.first_instance; instance; instance = instance->next_of_control)
    PointFieldAt(*instance->set, control.field);
}

// Order in the set depends on values that change here, so the definition is taken out, altered and
// put back, and only then are chain, group and action brought into line. Messages and the update
// of instances come last.
ResultCode Change(_CtlS& control, uint32_t mask, _CtlExInfoS& info) {
  Task* task = tasks.Current();
  auto node = task ? task->definitions.extract(&control) : decltype(Task::definitions)::node_type();
  if (!node) return kBadHandle;
  FillIn(control, mask, info);
  // The new text is made before anything is altered, so running out of memory leaves the old
  // content in place. If the record carries the definition's own text, no copy is needed.
  char16_t* text = TextOrEmpty(info.text) == control.text ? control.text : NewText(TextOrEmpty(info.text));
  const Head before = control;
  if (text) TakeInfo(control, info);
  // The old text is freed only after TakeInfo, since the record may still point into the
  // definition.
  if (text && text != control.text) MemFreeF(std::exchange(control.text, text));
  // Set while the definition is outside the set, because it breaks ties in ComesBefore.
  control.arrival = NewSerial();
  // Put back before the failure below is returned; otherwise the control would live on without
  // being found.
  task->definitions.insert(std::move(node));
  if (!text) return kOutOfMemory;

  if (control.id != before.id) MoveInChain(control);
  if (control.tab_index != before.tab_index)
    Expect(control.group->ChgIndexPosF(control.member, control.tab_index), kTabIndexNotMoved);
  // The action depends on both values: it is found by the id, and only for a button.
  if (control.id != before.id || control.type != before.type) {
    LeaveAction(control);
    FollowAction(control);
  }
  // From here on a message may be shown and the definition deleted meanwhile, so each later step
  // asks first whether it still lives.
  const Ref living(&control);
  CompletePicture(control);
  // Pictures may just have been made anew, so the record gets the present bitmaps in place of
  // those that TakeHandles removed.
  if (living && !(mask & kCtlChangeHandles)) std::ranges::copy(control.bitmaps, info.bitmaps);
  // A mask of 0 is a mere refresh, which does not repeat the message.
  if (living && mask) TellOfWrongFieldType(control);
  if (!living) return kSuccess;
  if (control.stored_style != before.stored_style) mask |= kCtlChangeStyle;  // also for a new picture
  return ForEach(InstancesOf(control),
                 [&](_CtlInstS& instance) { return CtlUpdateCtlInstF(&instance, mask); });
}

}  // namespace

// ---- Shared with the other sources

Task* controls::CurrentTask() { return tasks.Current(); }

// Serials begin at 1 and are shared by all tasks. Only their being distinct and rising matters, so
// relaxed order is enough.
uint64_t controls::NewSerial() {
  static std::atomic<uint64_t> last;
  return last.fetch_add(1, std::memory_order_relaxed) + 1;
}

Handle controls::MainWindow() {
  const _MasterS* master = MisFindCurMasterP();
  return master ? master->main_window : nullptr;
}

void* controls::FindPicture(const char16_t* name) {
  return VltBlobGetBlobH(VltBlobFindH(CtlGetActiveBankU(), name));
}

uint32_t controls::StyleOfField(const _CtlS& control) {
  _FldS* field = control.field;
  // Without a field nothing is added, not even WS_VISIBLE; such a control is visible only through
  // its stored style.
  if (!field) return 0;
  const bool is_visible = FldIsVisibleB(field);
  uint32_t style = is_visible && !control.is_hidden ? WS_VISIBLE : 0;
  if (control.type == kCtlListBox && IsMultipleChoice(field->type)) style |= LBS_EXTENDEDSEL;
  if (control.Is(kEdit) && !control.Is(kAlwaysMultiLine)) {
    // The masked flags serve as the index, so they must stay within 0 to 3. Both 0 and 1 align to
    // the left.
    constexpr uint32_t kAlignments[] = {ES_LEFT, ES_LEFT, ES_RIGHT, ES_CENTER};
    style |= kAlignments[field->display_flags & kDispJustification];
  }
  if (control.Is(kEdit) && is_visible && !FldIsSelectableB(field)) style |= ES_READONLY;
  if (control.type == kCtlDateEdit) style |= DateStyleOf(*field) | DateOrderStyle();
  if (control.Is(kEdit) && field->type == kFldAlphanumericChoice) style |= ES_UPPERCASE;
  if (control.Is(kEdit) && field->Has(kAttrEchoOff)) style |= ES_PASSWORD;
  return style;
}

// The search goes by name alone; the module matters only for a group that has to be added.
KXGrp* controls::FindOrAddGroup(_ModuleS* module, const char16_t* name) {
  KXGrp* group = KXGrp::FindGrpPo(name);
  return group ? group : KXGrp::AddGrpPo(module, name);
}

// Works in three stages: build the record, link it to everything that knows it, then talk to the
// user. A failure can be undone cheaply only in the first.
ResultCode controls::MakeDefinition(const Draft& draft, _CtlS** made) {
  *made = nullptr;
  Task* task = tasks.Current();
  _ListHeaderS* module_controls = ModGetListHeaderPt(draft.module, kModuleControls);
  if (!task || !module_controls || !KXGrp::IsGrpValidB(draft.group)) return kBadHandle;
  _CtlS* control = NewRecord<_CtlS>();
  if (!control) return kOutOfMemory;
  TakeDraft(*control, draft);
  // Needs the field that TakeDraft has set. A label that the field supplies takes the place of the
  // draft's text.
  const std::u16string text = LabelOf(*control).value_or(std::u16string(draft.text));
  Number(*control, *task);
  ApplyClassRules(*control);
  ApplyTabRule(*control);
  control->text = NewText(text);
  // The group is entered only when there is a text, so the one test below covers both failures.
  control->member = control->text ? draft.group->AddObjH(nullptr, control, control->tab_index) : nullptr;
  if (!control->member) {
    if (control->text) MemFreeF(control->text);
    FreeRecord(*control);
    return kOutOfMemory;
  }

  // Comes after the last step that can run out of memory, so the failure path above has no font or
  // brush to give back.
  Complete(*control, &draft.font, &draft.colors);
  if (control->id == kCtlHiddenId && control->field) control->stored_style &= ~WS_VISIBLE;
  control->arrival = control->unique_id;
  // The set sorts by group, area, id and arrival. All must be final by now and may not change
  // while the control is in it; Change takes it out for that reason.
  task->definitions.insert(control);
  ListAppendItemV(module_controls, control);
  EnterChain(*control);

  const Ref living(control);
  FollowAction(*control);
  if (living) CompletePicture(*control);
  if (living && LabelOf(*control) == kNoSuchChoice)
    ShowMessage(kMessageNoSuchChoice, {control->field->name, control->field->GroupName()});
  if (living && control->type == kCtlHosted && !IsListedComponent(*control))
    ShowMessage(kMessageComponentNotListed, {control->name, control->group->GetNamePsz()});
  if (living) TellOfWrongFieldType(*control);
  *made = living.Get();
  // If the control was deleted while a message was open, the caller gets null and kBadHandle, not
  // a dead pointer.
  return *made ? kSuccess : kBadHandle;
}

ResultCode controls::AttachDefinition(Draft draft, const char16_t* group_name, _CtlS** made) {
  *made = nullptr;
  if (!ModIsHndValidB(draft.module) || !group_name) return kBadHandle;
  draft.group = FindOrAddGroup(draft.module, group_name);
  if (!draft.group) return kOutOfMemory;
  _CtlS* control;
  if (ResultCode result = MakeDefinition(draft, &control)) return result;

  // The sets are gathered before any instance is made, because making one may change the list that
  // is walked here.
  std::vector<Ref<_GCtlInstS>> sets;
  for (_GCtlInstS* set = tasks.Current()->first_set; set; set = set->next) {
    if (set->group == control->group && ShowsControls(*set)) sets.emplace_back(set);
  }
  const Ref living(control);
  const ResultCode result = ForEach(sets, [&](_GCtlInstS& set) -> ResultCode {
    const Ref living_set(&set);
    // A set that vanished during the call is no failure; only one that still lives and got no
    // instance is.
    return CtlCreateCtlInstH(&set, living.Get(), true) || !living_set ? kSuccess : kUnknownError;
  });
  if (!living) return kBadHandle;
  // A partial result is not kept: the definition goes, with the instances already made.
  if (result != kSuccess) CtlDelCtlF(control);
  *made = living.Get();
  return result;
}

// ---- Start and end

ResultCode CtlInitTaskF(uint32_t instance) { return tasks.Make(instance); }

// Deletes the bitmaps of all controls and, when `flag` is 0, their brushes and fonts. Forms may still be
// painted afterwards, so no definition keeps what is deleted here.
void CtlCleanUpTaskV(uint32_t flag) {
  Task* task = tasks.Current();
  if (!task) return;
  // Bitmaps go whatever the flag is; a value other than 0 stops after them.
  for (_CtlS* control : task->definitions) DeleteBitmaps(*control);
  if (flag != 0) return;
  for (_CtlS* control : task->definitions) {
    DeleteObject(std::exchange(control->brush, nullptr));
    control->font_handle = nullptr;
  }
  // Definitions share these fonts. They have dropped their handles above, so each font is deleted
  // once, here.
  for (const auto& [description, font] : task->fonts) DeleteObject(font.handle);
  task->fonts.clear();
}

void CtlInitModCtlListV(_ListHeaderS* list) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // it has a base, but nothing virtual
  // The list knows its items only by these offsets, so a control is linked through its own
  // in_module.
  ListInitHeaderV(list, offsetof(_CtlS, in_module.next), offsetof(_CtlS, in_module.previous), nullptr);
#pragma GCC diagnostic pop
}

// ---- Making and deleting

_CtlS* CtlCreateCtlDefH(_ModuleS* module, KXGrp* group, _FldS* field, const char16_t* name, uint32_t type,
                        uint32_t id, uint32_t unique_index, uint32_t tab_index, uint32_t replaces_field,
                        const char16_t* class_name, const char16_t* text, uint32_t style, void* user_1,
                        void* user_2, void* user_3, void* normal_bitmap, void* pushed_bitmap,
                        void* disabled_bitmap, uint32_t accelerator, const QrvlFont* font,
                        const _CtlColorsS* colors, int32_t x, int32_t y, int32_t width, int32_t height) {
  const _CtlInfoS info = {type,
                          id,
                          class_name,
                          text,
                          style,
                          x,
                          y,
                          width,
                          height,
                          {user_1, user_2, user_3},
                          {normal_bitmap, pushed_bitmap, disabled_bitmap},
                          font,
                          colors,
                          accelerator,
                          tab_index};
  Draft draft = DraftOf(module, field, info, name, unique_index, replaces_field);
  // Takes the group by handle and, unlike the attaching functions, makes no instances in sets that
  // are already open.
  draft.group = group;
  _CtlS* control;
  // The result can be left unread: on failure the control is null.
  MakeDefinition(draft, &control);
  return control;
}

_CtlS* CtlAttachCtlToFldH(_ModuleS* module, const char16_t* group, _FldS* field, const char16_t* name,
                          uint32_t type, uint32_t id, uint32_t unique_index, uint32_t tab_index,
                          uint32_t replaces_field, const char16_t* class_name, const char16_t* text,
                          uint32_t style, void* normal_bitmap, void* pushed_bitmap, void* disabled_bitmap,
                          uint32_t accelerator, const QrvlFont* font, const _CtlColorsS* colors, int32_t x,
                          int32_t y, int32_t width, int32_t height) {
  const _CtlInfoS info = {type,
                          id,
                          class_name,
                          text,
                          style,
                          x,
                          y,
                          width,
                          height,
                          {},
                          {normal_bitmap, pushed_bitmap, disabled_bitmap},
                          font,
                          colors,
                          accelerator,
                          tab_index};
  _CtlS* control;
  AttachDefinition(DraftOf(module, field, info, name, unique_index, replaces_field), group, &control);
  return control;
}

_CtlS* CtlAttachCtlToFldExH(_ModuleS* module, const char16_t* group, _FldS* field, const char16_t* name,
                            uint32_t type, uint32_t id, uint32_t unique_index, uint32_t tab_index,
                            uint32_t replaces_field, const char16_t* class_name, const char16_t* text,
                            uint32_t style, void* user_1, void* user_2, void* user_3, uint32_t accelerator,
                            const QrvlFont* font, const _CtlColorsS* colors, int32_t x, int32_t y,
                            int32_t width, int32_t height) {
  const _CtlInfoS info = {type, id,   class_name, text,        style,
                          x,    y,    width,      height,      {user_1, user_2, user_3},
                          {},   font, colors,     accelerator, tab_index};
  _CtlS* control;
  AttachDefinition(DraftOf(module, field, info, name, unique_index, replaces_field), group, &control);
  return control;
}

ResultCode CtlDelCtlF(_CtlS* control) {
  Task* task = tasks.Current();
  if (!CtlValidHndH(control) || !task) return kBadHandle;
  _ListHeaderS* module_controls = ModGetListHeaderPt(control->module, kModuleControls);
  // Tested before anything is undone, so this failure leaves the control whole.
  if (!module_controls) return ReportMissing(kNoModuleList, kAlreadyShown);
  const Ref living(control);
  WrpDetachFromWrapperV(&wrapper_class, control->wrappers);
  while (living && control->first_instance) DestroyInstance(*control->first_instance);
  if (!living) return kSuccess;

  WrpDetachFromWrapperV(&wrapper_class, control->wrappers);  // those that were asked for meanwhile
  LeaveAction(*control);
  LeaveChain(*control);
  // The set finds the control by its order, so group, area and id must still be intact here; the
  // record is freed last.
  task->definitions.erase(control);
  Expect(ListRemoveItemF(module_controls, control), kNotUnlinked);
  Expect(control->group->DelObjF(control->member), kNotUnlinked);
  ReleaseFont(control->font);
  DeleteObject(control->brush);
  DeleteBitmaps(*control);
  MemFreeF(control->text);
  FreeRecord(*control);
  return kSuccess;
}

ResultCode CtlDelAllCtlOfFldF(_FldS* field) {
  if (!IsField(field)) return kBadHandle;
  // CtlDelCtlF unlinks the first control, so the next one moves up. The field may vanish on the
  // way, and an error ends the loop instead of trying the same control for ever.
  for (const FieldRef living(field); living && field->first_control;) {
    if (ResultCode result = CtlDelCtlF(field->first_control)) return result;
  }
  return kSuccess;
}

void CtlForgetGrpV(KXGrp* group) {
  Task* task = tasks.Current();
  if (!task) return;
  // Ends when the group has no control left, since null is refused, or when a deletion fails.
  while (CtlDelCtlF(CtlGrpGetFirstCtlH(group)) == kSuccess) {
  }
  // Open sets outlive the group, so they must not keep pointing at it.
  for (_GCtlInstS* set = task->first_set; set; set = set->next) {
    if (set->group == group) set->group = nullptr;
  }
}

void CtlProcessActionNotifV(uint32_t event, _ActionS*, void* handle) {
  _CtlS* button = CtlValidHndH(handle);
  // The button may be gone by the time the action calls, so the handle is checked first.
  if (!button) return;
  if (event == kActEventStateChanged) return CtlRefreshButtonStateV(button);
  if (event != kActEventDeleted && event != kActEventWithdrawn)
    return ReportAndBreak(kUnknownEvent, u"Event=%u", {event});
  if (event == kActEventDeleted) button->action = nullptr;  // its triggers go with it
  // For a withdrawn action the pointer is still set, so the deletion detaches the trigger itself.
  CtlDelCtlF(button);
}

// ---- Reading and changing

ResultCode CtlExGetCtlInfoF(_CtlS* control, _CtlExInfoS* info) {
  if (!CtlValidHndH(control)) return kBadHandle;
  if (!info) return kBadParameter;
  FillIn(*control, 0, *info);
  return kSuccess;
}

ResultCode CtlGetCtlInfoF(_CtlS* control, _CtlInfoS* info) {
  _CtlExInfoS whole;
  // A missing record is passed on as null, so that the checks and their order stay in one place.
  const ResultCode result = CtlExGetCtlInfoF(control, info ? &whole : nullptr);
  if (result == kSuccess) *info = whole;
  return result;
}

ResultCode CtlExChgCtlF(_CtlS* control, uint32_t mask, _CtlExInfoS* info) {
  if (!CtlValidHndH(control)) return kBadHandle;
  return info ? Change(*control, mask, *info) : kBadParameter;
}

ResultCode CtlChgCtlF(_CtlS* control, uint32_t mask, const _CtlInfoS* info) {
  _CtlExInfoS whole = {info ? *info : _CtlInfoS(), nullptr};
  // Bits from kCtlChangeTabIndex upwards are dropped, so the definition keeps its own tab index
  // whatever the record says. The caller's record is not written to.
  return CtlExChgCtlF(control, mask & (kCtlChangeTabIndex - 1), info ? &whole : nullptr);
}

ResultCode CtlRefreshFldCtlF(_CtlS* control) {
  if (!CtlValidHndH(control)) return kBadHandle;
  std::vector<Ref<_CtlS>> chain;
  // Starts at the given control and not at the head of the chain. The rest is collected first,
  // because a change may move or delete members.
  for (; control; control = control->next_of_field) chain.emplace_back(control);
  return ForEach(chain, [](_CtlS& member) {
    _CtlExInfoS info;
    // With no mask the values stay the same, but all that is derived from the field, such as the
    // style, is worked out again.
    return Change(member, 0, info);
  });
}

void CtlRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* CtlGetWrapperObjP(_CtlS* control, uint32_t kind) {
  return CtlValidHndH(control) ? WrpGetWrapperObjP(control, &wrapper_class, kind, control->wrappers)
                               : nullptr;
}
