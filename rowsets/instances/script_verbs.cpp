// The statements of scripts about group instances.
#include "rowsets/instances/instance.h"
#include "siblings/forms.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/ginstspt.h"

using namespace siblings;

namespace {

constexpr uint32_t kNotDeleted = Place(Module::ginstspt, 1), kNotReset = Place(Module::ginstspt, 2),
                   kNoInstanceToStepIn = Place(Module::ginstspt, 3),
                   kFormNotFreed = Place(Module::ginstspt, 4);
constexpr uint32_t kHighestMode = 3;
constexpr uint32_t kSelectInForm = 1;

template <class Value>
void Put(Value* place, std::type_identity_t<Value> value) {
  if (place) *place = value;
}

ResultCode CheckList(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  return instance->IsVertical() ? kBadMode : kSuccess;
}

ResultCode Step(_GrpInstS* instance, bool forward, bool with_children, bool display, ResultCode* answer) {
  Put(answer, kSuccess);
  if (ResultCode result = CheckList(instance)) {
    if (result == kBadHandle) ReportAndBreak(result, kNoInstanceToStepIn);
    return result;
  }
  const uint32_t line = forward ? instance->current_line + 1 : instance->current_line - 1;
  if (!instance->HasLine(line)) return kNotFound;
  return GinstSptSelectLineF(instance, line, with_children, display, answer);
}

}  // namespace

// ---- The current line

ResultCode GinstSptGetLineStateF(_GrpInstS* instance, uint32_t* state) {
  if (!IsInstance(instance)) return kBadHandle;
  Put(state, instance->IsActive() ? GinstGetLineStateU(instance) : GinstGetThisLineStateU(instance, 0));
  return kSuccess;
}

ResultCode GinstSptSetLineStateF(_GrpInstS* instance, uint32_t state) {
  if (!IsInstance(instance)) return kBadHandle;
  return state > kLineInserted ? kBadParameter : GinstSetLineStateF(instance, state);
}

ResultCode GinstSptGetLineEmptyStateF(_GrpInstS* instance, int32_t* is_empty) {
  if (ResultCode result = CheckList(instance)) return result;
  if (instance->line_count == 0) {
    Put(is_empty, kScriptNoLine);
  } else {
    Put(is_empty, GinstIsLineEmptyB(instance) ? kScriptTrue : kScriptFalse);
  }
  return kSuccess;
}

ResultCode GinstSptAddBlankLineF(_GrpInstS* instance, bool append, bool validate, ResultCode* answer) {
  Put(answer, kSuccess);
  if (ResultCode result = CheckList(instance)) return result;
  Put(answer, append || instance->line_count == 0
                  ? GinstExAppendEmptyLineF(instance, kLineInserted, true, validate, 0, true)
                  : GinstExInsEmptyLineF(instance, kLineInserted, true, validate, 0));
  return kSuccess;
}

ResultCode GinstSptDuplicateLineF(_GrpInstS* instance) { return GinstDuplicateLineF(instance, false); }

ResultCode GinstSptDelLineF(_GrpInstS* instance) {
  const ResultCode result = GinstDelLineF(instance);
  return result == kBadParameter ? kBadMode : result;
}

// ---- Selecting

ResultCode GinstSptSelectLineF(_GrpInstS* instance, uint32_t line, bool with_children, bool display,
                               ResultCode* answer) {
  Put(answer, kSuccess);
  if (!IsInstance(instance)) return kBadHandle;
  if (Form* form = display ? FormOfGInstH(instance) : nullptr) {
    Put(answer, FormSelLineF(form, line, kSelectInForm));
    return kSuccess;
  }
  if (instance->IsVertical()) return kBadMode;
  const InstanceRef living(instance);
  const TemporarySelection selected(*instance);
  if (selected.failure()) return selected.failure();
  const ResultCode result = GinstExSelLineF(instance, line, with_children ? kSelectChildren : 0u, 0);
  if (!result && display && living) GinstRefreshDispV(*instance, with_children);
  return result == kNotFound ? kBadParameter : result;
}

ResultCode GinstSptSelectUndelLineF(_GrpInstS* instance, uint32_t undeleted_line, bool with_children,
                                    bool display, ResultCode* answer) {
  Put(answer, kSuccess);
  if (!IsInstance(instance)) return kBadHandle;
  const uint32_t line = GinstCnvUndelLineToLineU(instance, undeleted_line);
  return line ? GinstSptSelectLineF(instance, line, with_children, display, answer) : kNotFound;
}

ResultCode GinstSptNextLineF(_GrpInstS* instance, bool with_children, bool display, ResultCode* answer) {
  return Step(instance, true, with_children, display, answer);
}

ResultCode GinstSptPrevLineF(_GrpInstS* instance, bool with_children, bool display, ResultCode* answer) {
  return Step(instance, false, with_children, display, answer);
}

// ---- The whole instance

ResultCode GinstSptResetAllLineStateF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  const TemporarySelection selected(*instance);
  if (selected.failure()) return selected.failure();
  Expect(
      instance->IsVertical() ? GinstResetStateOfALineF(instance, true) : GinstResetStateOfAllLineF(instance),
      kNotReset);
  return kSuccess;
}

ResultCode GinstSptEmptyGInstF(_GrpInstS* instance, uint32_t mode) {
  if (mode > kHighestMode) return kBadParameter;
  if (!IsInstance(instance)) return kBadHandle;
  const TemporarySelection selected(*instance);
  if (selected.failure()) return selected.failure();
  if (instance->IsVertical()) {
    GinstClearGrpValV(*instance, true);
    GinstEmptyGInstF(instance, false, true);
  } else if (Form* form = FormOfGInstH(instance)) {
    FormDelAllLinesF(form, mode);
  } else {
    GinstDelAllLineF(instance, mode);
  }
  return kSuccess;
}

ResultCode GinstSptDelGInstF(_GrpInstS* instance, uint32_t mode) {
  if (mode > kHighestMode) return kBadParameter;
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->card_instance) return kBadParameter;
  const InstanceRef living(instance);
  if (Form* form = FormOfGInstH(instance)) Expect(FormFreeF(form), kFormNotFreed);
  if (living) Expect(GinstDelGInstF(instance, mode), kNotDeleted);
  return kSuccess;
}
