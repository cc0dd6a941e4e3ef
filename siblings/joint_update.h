// UPDATEs of several tables that run as one: references between these are only checked after the last.
#pragma once

#include <vector>

#include "siblings/database.h"

namespace siblings {

class JointUpdate {
 public:
  // The texts have the same named inputs, apart from fields of groups. `group` means what it does for
  // DbOpenGrpF.
  ResultCode Open(_DbConnectS* connection, const std::vector<std::u16string>& texts, KXGrp* group,
                  int32_t report);
  // Binds an input of all texts as DbBindF does. `whole` is the value of which the buffer holds only a part,
  // or null.
  ResultCode Bind(const char16_t* name, uint32_t type, const void* buffer, uint32_t length,
                  const std::vector<uint8_t>* whole);
  // Runs the UPDATEs. After a failure none of them has changed anything.
  ResultCode Execute();

  const std::vector<DbCursor>& cursors() const { return cursors_; }
  _FVSqlS* last() const { return cursors_.empty() ? nullptr : static_cast<_FVSqlS*>(cursors_.back()); }

 private:
  ResultCode ExecuteOneByOne();

  std::vector<DbCursor> cursors_;
};

}  // namespace siblings
