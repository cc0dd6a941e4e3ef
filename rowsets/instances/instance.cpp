// Making and deleting group instances, and what a data instance keeps for them.
#include "rowsets/instances/instance.h"

#include <atomic>

#include "foundation/instances/instance_table.h"
#include "rowsets/cards/card.h"
#include "siblings/forms.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wrp.h"

using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::GINST, number); }
constexpr uint32_t kChannelNotOpened = At(10), kCachePagesNotRead = At(11), kActiveLineNotSaved = At(12),
                   kFormNotDetached = At(13), kNotUnlisted = At(14), kNotFreed = At(15),
                   kListNotFreed = At(16), kNotDeletedWithGroup = At(17);
constexpr uint32_t kCachePageSize = 32768, kDefaultDeletedCacheSize = 16384;

// The trace channels, in the order of InstanceChannel.
constexpr struct {
  const char16_t* name;
  uint32_t levels;
} kChannels[] = {
    {u"GroupInstance\\Consistency", 2},   {u"GroupInstance\\Creation", 1},
    {u"GroupInstance\\Deletion", 1},      {u"GroupInstance\\Selection", 1},
    {u"GroupInstance\\LineSelection", 1}, {u"GroupInstance\\Dirty", 1},
    {u"GroupInstance\\LineEvent", 1},     {u"GroupInstance\\LineEventFreeze", 2},
};

struct InstanceTask {
  uint32_t cache_pages = kDefaultCacheSize;  // until the first instance is made
  TraceChannel* channels[std::size(kChannels)] = {};
  FieldsInUse* in_use = nullptr;  // the innermost
  bool has_ended = false;
};
InstanceTable<InstanceTask> tasks;
std::atomic<uint64_t> last_unique_id;
_WrpClassS instance_wrappers;

const char16_t* CardNameOf(const _GrpInstS& instance) {
  const _CardInstS* card = LiveOrNull<_CardInstS>(instance.card_instance);
  return card ? card->definition->name : u"Not link to a card";
}

// ---- Releasing

void GiveRowBack(const _GrpInstS& instance) {
  KXGrp& group = *instance.group;
  _GrpInsVS* shared = group.GetVInstH();
  if (group.GetVertGInstCountU() == 0) {
    VinstFreeF(shared);
    group.SetVInstV(nullptr);
  } else {
    shared->free_rows.push_back(instance.vertical_row);
    std::ranges::push_heap(shared->free_rows, std::greater());
  }
}

// Frees an instance with all that it owns. It touches no other instance.
void Destroy(_GrpInstS& instance) {
  WrpDetachFromWrapperV(&instance_wrappers, instance.wrappers);
  FldInstFreeArrayF(instance.field_instances);
  if (_CardInstS* card = LiveOrNull<_CardInstS>(instance.card_instance)) {
    if (card->root == &instance) card->root = nullptr;
    if (card->key_copy == &instance) card->key_copy = nullptr;
  }
  if (instance.IsActive()) instance.group->SetActiveGInstV(nullptr);
  Expect(instance.group->RemoveGInstF(&instance), kNotUnlisted);
  if (instance.IsVertical()) GiveRowBack(instance);
  VinstFreeF(instance.rowset);
  if (instance.deleted_list) DsetFreeV(instance.deleted_list, kListNotFreed);
  *const_cast<volatile uint16_t*>(&instance.tag) = kDeadTag;
  instance.~_GrpInstS();
  Expect(MemFreeF(&instance), kNotFreed);
}

void GinstFreeGInstV(_GrpInstS& instance, bool clear) {
  const InstanceRef alive(instance);
  if (!std::exchange(instance.being_released, true)) NotifySinks(instance, kViewReleased);
  if (!alive) return;
  DisownChildren(ChildrenOfAllLines(instance));  // a sink may have made some
  LeaveFather(instance);
  if (instance.ghost) instance.ghost->ghost_owner = nullptr;
  if (instance.ghost_owner) instance.ghost_owner->ghost = nullptr;

  const std::u16string group_to_clear = clear && instance.IsActive() ? instance.GroupName() : u"";
  Destroy(instance);
  if (group_to_clear.empty()) return;
  BlankFields(group_to_clear);
  FldGrpDispAllValF(group_to_clear.c_str(), nullptr);
}

void DetachForms(_GrpInstS& instance) {
  const InstanceRef alive(instance);
  while (Form* form = alive ? FormOfGInstH(&instance) : nullptr) {
    if (!Expect(FormAttachGInstF(form, nullptr, kAttachByKernel), kFormNotDetached)) return;
  }
}

// ---- Making

void ChooseCacheSizes(InstanceTask& task, InstanceSettings& settings) {
  if (task.cache_pages == kDefaultCacheSize)
    Expect(EnvGetEntryValF(nullptr, kEnvInstanceCachePages, &task.cache_pages), kCachePagesNotRead);
  if (settings.cache_size != kDefaultCacheSize && settings.deleted_cache_size != kDefaultCacheSize) return;
  settings.cache_size = task.cache_pages * kCachePageSize;
  settings.deleted_cache_size = kDefaultDeletedCacheSize;
}

_GrpInstS* AllocateRecord(const InstanceSettings& settings) {
  const size_t slots_size = settings.child_count * sizeof(_GrpInstS*);
  const size_t array_size = FldInstComputeArraySizeU(settings.group);
  auto* block =
      static_cast<uint8_t*>(MemAllocP(sizeof(_GrpInstS) + slots_size + array_size + settings.user_size));
  if (!block) return nullptr;
  auto* instance = new (block) _GrpInstS;
  uint8_t* slots = block + sizeof(_GrpInstS);
  instance->children = reinterpret_cast<_GrpInstS**>(slots);
  instance->field_instances = reinterpret_cast<_FldInstArrayS*>(slots + slots_size);
  instance->user_area = settings.user_size ? slots + slots_size + array_size : nullptr;

  instance->unique_id = ++last_unique_id;
  instance->type = settings.type;
  instance->options = settings.options;
  instance->group = settings.group;
  instance->card_instance = settings.card_instance;
  instance->card_group = settings.card_group;
  instance->child_count = settings.child_count;
  instance->cache_size = settings.cache_size;
  instance->deleted_cache_size = settings.deleted_cache_size;
  instance->user_size = settings.user_size;
  instance->max_lines_to_read = settings.max_lines_to_read;
  instance->layout = PresentLayoutOf(*settings.group);
  FldInstInitArrayV(instance, instance->field_instances);
  return instance;
}

// Gives a record a blank row in the rowset that the records of its group share. It must not be listed in the
// group yet.
bool TakeRow(_GrpInstS& instance) {
  KXGrp& group = *instance.group;
  // Its row, and delayed details below it, are those of the key that was read.
  if (instance.IsDbBound() && instance.card_group)
    instance.old_key.db_values.resize(std::max(instance.layout->key_bytes, 1u));
  if (!group.GetVInstH()) {
    group.SetVInstV(VinstCreateH(group, instance.cache_size, true, 0));
    return group.GetVInstH();
  }
  std::vector<uint32_t>& free_rows = group.GetVInstH()->free_rows;
  instance.vertical_row = free_rows.empty() ? group.GetVertGInstCountU() : free_rows.front();
  if (VinstSaveGrpValF(*group.GetVInstH(), instance.vertical_row, {}, false) != kSuccess) return false;
  if (free_rows.empty()) return true;
  std::ranges::pop_heap(free_rows, std::greater());
  free_rows.pop_back();
  return true;
}

bool MakeListStorage(_GrpInstS& instance) {
  // A db-bound list needs the db forms for its old keys, whatever its options say.
  instance.rowset = VinstCreateH(*instance.group, instance.cache_size,
                                 instance.Has(kGinstDbBound | kGinstKeepsDbValues), instance.child_count);
  if (!instance.rowset) return false;
  if (instance.IsDbBound()) instance.old_key.db_values.resize(std::max(instance.layout->key_bytes, 1u));
  if (!instance.HasDeletedList()) return true;
  instance.deleted_packing = {LineForm::kCompact, instance.layout};
  instance.deleted_list = DsetCreateH(instance.layout->RecordSize(LineForm::kCompact),
                                      instance.deleted_cache_size, 1, 1, instance.GroupName(), 0);
  return instance.deleted_list;
}

_GrpInstS* GinstAllocGInstH(const InstanceSettings& settings) {
  _GrpInstS* instance = AllocateRecord(settings);
  if (!instance) return nullptr;
  if (!(instance->IsVertical() ? TakeRow(*instance) : MakeListStorage(*instance))) {
    VinstFreeF(instance->rowset);
    instance->~_GrpInstS();
    Expect(MemFreeF(instance), kNotFreed);
    return nullptr;
  }
  settings.group->InsGInstV(instance, settings.type);
  return instance;
}

// Makes a new instance the active one of its group. Returns false when a handler has deleted it.
bool TakeOverFields(_GrpInstS& instance, bool keep_values) {
  const InstanceRef alive(instance);
  instance.group->SetActiveGInstV(&instance);
  TraceSelection(instance, false, kSuccess);
  if (!keep_values) {
    const SuppressedLineEvents suppressed(instance);
    BlankFields(instance.GroupName());
  } else if (instance.IsVertical()) {
    StoreCurrentLine(instance);  // a failure does no harm: the next save stores them
  }
  return bool(alive);
}

}  // namespace

ResultCode GinstInitTaskF(uint32_t data_instance) {
  if (ResultCode result = tasks.Make(data_instance)) return result;
  InstanceTask* task = tasks.Current();
  for (size_t i = 0; task && i < std::size(kChannels); ++i)
    Expect(TraceOpenChannelF(kChannels[i].name, 0, 0, kChannels[i].levels, &task->channels[i]),
           kChannelNotOpened);
  return kSuccess;
}

void GinstCleanUpTaskV(uint32_t flag) {
  if (InstanceTask* task = tasks.Current()) task->has_ended = true;
  if (flag != 0) return;
  for (KXGrp* group = KXGrp::GetNextGrpPo(nullptr); group; group = KXGrp::GetNextGrpPo(group)) {
    while (_GrpInstS* instance = group->GetFirstGInstH()) Destroy(*instance);
  }
}

TraceChannel* ChannelOf(InstanceChannel channel) {
  const InstanceTask* task = tasks.Current();
  return task ? task->channels[static_cast<size_t>(channel)] : nullptr;
}

FieldsInUse::FieldsInUse(_GrpInstS& instance, uint64_t bookmark) : line_(instance, bookmark) {
  if (InstanceTask* task = tasks.Current()) outer_ = std::exchange(task->in_use, this);
}

FieldsInUse::~FieldsInUse() {
  if (InstanceTask* task = tasks.Current(); task && task->in_use == this) task->in_use = outer_;
}

bool FieldsInUse::Hold(const _GrpInstS& instance) {
  const InstanceTask* task = tasks.Current();
  const FieldsInUse* use = task ? task->in_use : nullptr;
  while (use && !use->line_.IsCurrentIn(instance)) use = use->outer_;
  return use;
}

FieldsInUse* FieldsInUse::Lend() {
  InstanceTask* task = tasks.Current();
  FieldsInUse* const innermost = task ? task->in_use : nullptr;
  if (!innermost || innermost->is_lent_) return nullptr;
  FieldsInUse* use = innermost;
  for (; use && !use->is_lent_; use = use->outer_) use->is_lent_ = true;
  innermost->lent_before_ = use;
  return innermost;
}

void FieldsInUse::TakeBack(FieldsInUse* lent) {
  InstanceTask* task = lent ? tasks.Current() : nullptr;
  if (!task || task->in_use != lent) return;
  const auto each = [lent](auto visit) {
    for (FieldsInUse* use = lent; use != lent->lent_before_; use = use->outer_) visit(*use);
  };
  // Bringing one line back raises events, whose handlers may move the others again. These events are needed:
  // some applications convert their keys there, which would pass for new ones otherwise. A handler that moves
  // a line each time would hold the program up for ever, so there is a limit, after which the work is
  // refused.
  bool is_settled = false;
  constexpr int kMostRounds = 8;
  for (int round = 0; !is_settled && round < kMostRounds; ++round) {
    is_settled = true;
    each([&](FieldsInUse& use) {
      if (use.line_.IsInPlace()) return;
      use.Resume();
      is_settled = false;
    });
  }
  each([](FieldsInUse& use) { use.is_lent_ = false; });
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // it holds maps, but nothing virtual
void GinstInitGrpInstListV(_ListHeaderS* list) {
  ListInitHeaderV(list, offsetof(_GrpInstS, next), offsetof(_GrpInstS, previous), nullptr);
}
#pragma GCC diagnostic pop

_GrpInstS* GinstCreateCoreH(const InstanceSettings& given) {
  InstanceTask* task = tasks.Current();
  if (!task || task->has_ended || !KXGrp::IsGrpValidB(given.group)) return nullptr;
  if (given.type != kVerticalInstance && given.type != kHorizontalInstance) return nullptr;
  InstanceSettings settings = given;
  if (settings.options & kGinstKeepsDeletedLines) settings.options |= kGinstDbBound;
  ChooseCacheSizes(*task, settings);

  const InstanceRef father(settings.father);
  const uint64_t owner = GinstGetLineBookmarkP(settings.father, settings.father_line);
  if (ResultCode result = SaveFieldsOfGroup(*settings.group)) {
    ExpectUnlessGone(result, kActiveLineNotSaved);
    return nullptr;
  }
  uint32_t line = 0;
  if (settings.father) {
    line = father ? GinstGetLineIndexFromBookmarkU(settings.father, owner) : 0;
    if (line == 0) return nullptr;  // a handler has deleted it
    if (_GrpInstS* made = GinstGetChildSlotH(*settings.father, line, settings.card_group->id)) return made;
  }
  _GrpInstS* instance = GinstAllocGInstH(settings);
  if (!instance) return nullptr;
  if (settings.father) {  // before any event, or a handler that asks for it would make another one
    instance->father = settings.father;
    GinstSetChildSlotV(*settings.father, line, settings.card_group->id, instance);
  }
  if (!TakeOverFields(*instance, settings.keep_values)) return nullptr;
  TraceWriteV(ChannelOf(InstanceChannel::kCreation), 1, u"Instance=%h\tFather = %h\t%s\t%s\t%s\n",
              {instance, instance->father, instance->GroupName(),
               instance->IsVertical() ? u"vertical  " : u"horizontal", CardNameOf(*instance)});
  GinstCheckConsistencyV(instance, CheckSource::kCreate);
  return instance;
}

_GrpInstS* GinstExCreateGInstH(const char16_t* group, uint32_t type, uint32_t options, bool keep_values,
                               uint32_t cache_size, uint32_t deleted_cache_size, uint32_t user_size) {
  return GinstCreateCoreH({.group = KXGrp::FindGrpPo(group),
                           .type = type,
                           .options = options,
                           .keep_values = keep_values,
                           .cache_size = cache_size,
                           .deleted_cache_size = deleted_cache_size,
                           .user_size = user_size});
}

_GrpInstS* GinstCreateGInstH(const char16_t* group, uint32_t type, bool keep_values, uint32_t cache_size,
                             uint32_t deleted_cache_size) {
  return GinstExCreateGInstH(group, type, kGinstDbBound | kGinstKeepsDbValues | kGinstLineEditEvents,
                             keep_values, cache_size, deleted_cache_size, 0);
}

// Returns kSuccess also when a handler deletes the instance on the way.
ResultCode GinstDeleteTreeF(_GrpInstS& instance, bool delete_lines, bool clear) {
  const InstanceRef alive(instance);
  if (instance.ghost && !instance.ghost->father) {
    if (ResultCode result = GinstDeleteTreeF(*instance.ghost, delete_lines, false)) return result;
  }
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDeleteTree);
  if (alive) GinstDelAllLineChildrenV(instance, delete_lines, true);
  if (alive && delete_lines && instance.IsHorizontal()) {
    ResultCode result = GinstDelAllLineCoreF(instance, kDropLines, clear);
    if (!result) result = GinstEmptyDelLineListF(alive.Get());
    if (result && alive) return result;
  }
  if (alive) DetachForms(instance);
  if (!alive) return kSuccess;
  TraceWriteV(ChannelOf(InstanceChannel::kDeletion), 1, u"Instance = %h\tFather=%h\t%s\t%s\tfRetVal=%d\n",
              {&instance, instance.father, instance.GroupName(), CardNameOf(instance), 0});
  GinstFreeGInstV(instance, clear);
  return kSuccess;
}

void DisownChildren(const std::vector<InstanceRef>& children) {
  for (const InstanceRef& child : children) {
    if (child) DetachForms(*child.Get());
    if (!child) continue;
    const std::u16string group_to_clear = child.Get()->IsActive() ? child.Get()->GroupName() : u"";
    GinstFreeGInstV(*child.Get(), false);
    if (!group_to_clear.empty()) BlankFields(group_to_clear, false);
  }
}

ResultCode GinstDelGInstF(_GrpInstS* instance, uint32_t delete_lines) {
  return IsInstance(instance) ? GinstDeleteTreeF(*instance, delete_lines, true) : kBadHandle;
}

void GinstDelAllGInstOfGrpV(KXGrp* group) {
  const InstanceTask* task = tasks.Current();
  if (!task || task->has_ended || !KXGrp::IsGrpValidB(group)) return;
  while (_GrpInstS* instance = group->GetFirstGInstH()) {
    if (!Expect(GinstDeleteTreeF(*instance, false, false), kNotDeletedWithGroup)) return;
  }
}

void GinstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                           WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&instance_wrappers, kind, create, detach, add_reference, release);
}

void* GinstGetWrapperObjP(_GrpInstS* instance, uint32_t kind) {
  return IsInstance(instance) ? WrpGetWrapperObjP(instance, &instance_wrappers, kind, instance->wrappers)
                              : nullptr;
}
