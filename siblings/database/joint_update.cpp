// Several UPDATEs as one: in one text where the engine takes that, else with all references deferred.
#include "siblings/joint_update.h"
#include "platform/code_page.h"
#include "siblings/database/records.h"

namespace siblings {

namespace {

// Joins the texts to WITH Z0 AS (first),Z1 AS (second) last
std::u16string Joined(const std::vector<std::u16string>& texts) {
  std::u16string joined;
  for (size_t i = 0; i + 1 < texts.size(); ++i) {
    joined += (i == 0 ? u"WITH Z" : u",Z") + platform::Utf16(std::to_string(i)) + u" AS (" + texts[i] + u")";
  }
  return joined + (texts.size() > 1 ? u" " : u"") + texts.back();
}

}  // namespace

ResultCode JointUpdate::Open(_DbConnectS* connection, const std::vector<std::u16string>& texts, KXGrp* group,
                             int32_t report) {
  cursors_.clear();
  const DbInstance* instance = CurrentDbInstance();
  if (!instance || !instance->IsOpen(connection) || texts.empty()) return kBadHandle;
  const bool joins = connection->driver->JoinsUpdates();
  for (const std::u16string& text : joins ? std::vector{Joined(texts)} : texts) {
    if (ResultCode result = cursors_.emplace_back().OpenOnGroup(connection, text.c_str(), group, report))
      return result;
  }
  return kSuccess;
}

ResultCode JointUpdate::Bind(const char16_t* name, uint32_t type, const void* buffer, uint32_t length,
                             const std::vector<uint8_t>* whole) {
  for (const DbCursor& cursor : cursors_) {
    if (ResultCode result = DbBindF(cursor, name, type, buffer, length)) return result;
    if (whole) BindWholeValue(cursor, name, *whole);
  }
  return kSuccess;
}

ResultCode JointUpdate::Execute() { return cursors_.size() == 1 ? DbExecF(last()) : ExecuteOneByOne(); }

ResultCode JointUpdate::ExecuteOneByOne() {
  DbInstance* instance = CurrentDbInstance();
  const _FVSqlS* open = LiveCursor(last());
  if (!open) return kBadHandle;
  _DbConnectS& connection = *open->connection;
  const WorkEndNotice notice(instance);
  const auto refuse = [&](const DbError& error) {
    connection.failure = MakeFailure(connection, nullptr, error);
    return error.result;
  };
  bool began;
  if (const auto refused = BeginWrite(*instance, connection, began)) return refuse(*refused);
  ResultCode result = connection.driver->BeginJointUpdate();
  if (result) {
    refuse(connection.driver->error());
  } else {
    for (size_t i = 0; !result && i < cursors_.size(); ++i) result = DbExecF(cursors_[i]);
    if (!instance->IsOpen(&connection)) return kBadHandle;  // a handler of a conversion has closed it
    if (connection.driver->EndJointUpdate(!result) && !result) result = refuse(connection.driver->error());
  }
  EndWrite(*instance, connection, {.result = result, .began = began && !connection.has_work});
  return result;
}

}  // namespace siblings
