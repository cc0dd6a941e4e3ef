// Before a record is written or read, scripts see the current field left and entered again.
#pragma once

#include "fields/definitions/field.h"
#include "siblings/forms.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/prgevent.h"

inline uint64_t RaiseForFormField(uint32_t event, siblings::Form* form, _FldS* field) {
  _FldEventInfoS pair;
  FldInstFillStructV(&pair, siblings::FormGetGInstH(form), field, false);
  return PrgTriggerEventUl(event, &pair, form);
}

inline void RaiseFocusCycle() {
  siblings::Form* form = siblings::FormWithFocusH();
  const FieldRef field(siblings::FormCurFldH(form));
  if (field) RaiseForFormField(kEventFldLeft, form, field.Get());
  if (field) RaiseForFormField(kEventFldEntered, form, field.Get());
}
