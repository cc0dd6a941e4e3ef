/*
 * Keeps a block for each data instance, in which the registered KXChoiceLst objects form a linked
 * list. Registering sets an object's pointer back to the block and unregistering clears it; both
 * walk the list from its start. Cleaning up cuts off the objects that are left.
 */
#include "fields/choices/choice_task.h"

#include "foundation/errors/internal_error.h"
#include "foundation/instances/instance_table.h"
#include "zqkrnl/kxchoicelst.h"
#include "zqkrnl/tasks.h"

namespace {

InstanceTable<_ChoiceTaskS> tasks;

}  // namespace

ResultCode ChoiceInitTaskF(uint32_t instance) { return tasks.Make(instance); }

void ChoiceCleanUpTaskV() {
  if (_ChoiceTaskS* task = tasks.Current()) task->OrphanObjects();
}

_ChoiceTaskS* _ChoiceTaskS::Current() { return tasks.Current(); }

void _ChoiceTaskS::Register(KXChoiceLst* object) {
  KXChoiceLst** link = &first_object;
  while (*link) link = &(*link)->next_;
  *link = object;
  object->task_ = this;
}

void _ChoiceTaskS::Unregister(KXChoiceLst* object) {
  KXChoiceLst** link = &first_object;
  while (*link && *link != object) link = &(*link)->next_;
  if (!*link) return ReportAndBreak(kNotFound, Place(Module::KXChoiceLst, 0));
  *link = object->next_;
  object->next_ = nullptr;
  object->task_ = nullptr;
}

void _ChoiceTaskS::OrphanObjects() {
  // The first object is read anew each time, since the calls below may change the list.
  while (KXChoiceLst* object = first_object) {
    object->Detach();
    if (object != first_object) continue;  // it has deleted itself
    object->Orphan();
  }
}
