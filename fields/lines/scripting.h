// What the services for scripts and the field instances share: the lines of group instances.
#pragma once

#include "fields/definitions/field.h"
#include "zqkrnl/ginst.h"

inline bool HasNoLine(_GrpInstS* instance) {
  return GinstGetTypeU(instance) == kHorizontalInstance && GinstGetNbOfLineU(instance) == 0;
}

// Returns the line's number in the rowset, where that of a vertical instance is 0.
inline uint32_t RowsetLine(_GrpInstS* instance, uint32_t line) {
  return GinstGetTypeU(instance) == kVerticalInstance ? 0 : line;
}

// Returns whether the fields of the instance's group hold that line, which counts from 1.
inline bool IsInFields(_GrpInstS* instance, uint32_t line) {
  return GinstGetActiveGInstOfGInstH(instance) == instance && GinstGetCurLineU(instance) == line;
}

// Brings a line of a living instance into the fields of its group. At the end of the scope they hold again
// what they held before. Handlers may delete the instance and the group meanwhile.
class VisitedLine {
 public:
  // The places that internal errors name.
  struct Places {
    uint32_t save_instance, select_instance, save_line, select_line, restore_line, restore_instance;
  };

  VisitedLine(_GrpInstS* instance, uint32_t line, const Places& places);
  ~VisitedLine();
  VisitedLine(const VisitedLine&) = delete;

  // Returns why the line could not be selected, or 0. After a failure the fields hold another line, and must
  // not be changed.
  ResultCode failure() const { return failure_; }

 private:
  bool Step(ResultCode result, uint32_t place);

  KXGrp* group_;
  _GrpInstS* instance_;
  const Places& places_;
  ResultCode failure_ = kSuccess;
  bool instance_is_saved_ = false, line_is_saved_ = false;
};
