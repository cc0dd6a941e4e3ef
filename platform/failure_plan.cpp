/*
 * Keeps the planned failures and tells for an operation whether it fails, moves a short count or
 * goes on as usual. Planning an entry raises the flag that the inline question reads without a
 * lock; only while it is up is the list walked under the mutex. Asking uses up the counters of the
 * entries, so the order of entries and of calls decides the outcome.
 */
#include "platform/failure_plan.h"

#include <mutex>
#include <vector>

#include "platform/text.h"

namespace platform {

std::atomic<bool> failure_plan_active{false};

namespace {

struct Plan {
  std::mutex mutex;
  std::vector<PlannedFailure> failures;
};

Plan& ThePlan() {
  // Not deleted, so that the mutex and the list outlive the destructors of other static objects.
  static Plan& plan = *new Plan;
  return plan;
}

size_t FindNoCase(std::u16string_view text, std::u16string_view part, size_t from = 0) {
  for (; from + part.size() <= text.size(); ++from)
    if (EqualNoCase(text.substr(from, part.size()), part)) return from;
  return text.npos;
}

// Returns true when `folder` stands in the path as whole names with something below it.
bool LiesBelow(std::u16string_view path, std::u16string_view folder) {
  if (folder.ends_with(u'\\')) folder.remove_suffix(1);
  for (size_t at = FindNoCase(path, folder); at != path.npos; at = FindNoCase(path, folder, at + 1))
    if (path.substr(at + folder.size()).starts_with(u'\\')) return true;
  return false;
}

bool Covers(const PlannedFailure& failure, Operation operation, std::u16string_view name) {
  if (failure.operation == Operation::kFolder) {
    // An entry for a folder answers only these three questions. Reading, renaming or deleting
    // below the folder goes on, unless the caller also asks with kFolder.
    const bool changes = operation == Operation::kFolder || operation == Operation::kWrite ||
                         operation == Operation::kMakeFolder;
    return changes && LiesBelow(name, failure.name_part);
  }
  return failure.operation == operation && FindNoCase(name, failure.name_part) != name.npos;
}

}  // namespace

void PlanFailure(PlannedFailure failure) {
  std::lock_guard lock(ThePlan().mutex);
  ThePlan().failures.push_back(std::move(failure));
  failure_plan_active = true;
}

void ClearFailurePlan() {
  std::lock_guard lock(ThePlan().mutex);
  ThePlan().failures.clear();
  failure_plan_active = false;
}

Verdict AskFailurePlan(Operation operation, std::u16string_view name) {
  std::lock_guard lock(ThePlan().mutex);
  for (PlannedFailure& failure : ThePlan().failures) {
    if (!Covers(failure, operation, name)) continue;
    // With pass = 2 and fail = 1 the first two calls that fit go through, the third fails, and
    // later ones are left to the entries behind this one. A call let through here can still fail
    // by a later entry.
    if (failure.pass > 0) {
      --failure.pass;
      continue;
    }
    if (failure.fail == 0) continue;
    // ~0u means without end and is not counted down.
    if (failure.fail != ~0u) --failure.fail;
    // A short count is no failure, so the last error number stays as it was.
    if (failure.short_count >= 0) return {false, 0, failure.short_count};
    SetLastError(failure.error);
    return {true, failure.error, -1};
  }
  return {};
}

}  // namespace platform
