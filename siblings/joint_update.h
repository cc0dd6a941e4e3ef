// UPDATEs of several tables that run as one: references between these are only checked behind the last.
#pragma once

#include <vector>

#include "siblings/database.h"

namespace siblings {

class JointUpdate {
 public:
  // The texts name the same inputs, beside fields of groups. `group` is as for DbOpenGrpF.
  ResultCode Open(_DbConnectS* connection, const std::vector<std::u16string>& texts, KXGrp* group,
                  int32_t report);
  // As DbBindF; `whole` is what the buffer holds a part of, or null.
  ResultCode Bind(const char16_t* name, uint32_t type, const void* buffer, uint32_t length,
                  const std::vector<uint8_t>* whole);
  // After a failure none of them has done anything.
  ResultCode Execute();

  const std::vector<DbCursor>& cursors() const { return cursors_; }
  _FVSqlS* last() const { return cursors_.empty() ? nullptr : static_cast<_FVSqlS*>(cursors_.back()); }

 private:
  ResultCode ExecuteOneByOne();

  std::vector<DbCursor> cursors_;
};

}  // namespace siblings
