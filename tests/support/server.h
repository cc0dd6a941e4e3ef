// The database server in tests. A test runs on it when its full name holds "OnServer": each file that it
// names, as D:\test.db, then stands for a database there, which goes with the test.
//
// ctest's fixture starts one cluster for all, and leaves the link "server" to it beside the test programs.
// Without that, the test's process starts one of its own. Where there is no PostgreSQL, the test fails.
#pragma once

#include <string>
#include <vector>

class Cluster;
struct _CatEntryS;

namespace server {

bool IsInUse();
const Cluster& TheCluster();
void UseOwnCluster();  // called first by a test that kills the cluster

void PointAt(const char16_t* path, _CatEntryS& entry);
// Copies the rows of the file, and the tables that the database lacks. INTEGER PRIMARY KEY becomes an
// identity column.
void CopyFile(const char16_t* path);
// Returns what another program sees, as DbLookFromOutside does for files.
std::vector<std::string> Look(const char16_t* path, const std::string& query);
void DropDatabases();

}  // namespace server

// A test of a fixture that runs twice, on a file and on the server.
#define TEST_ON_BOTH(fixture, name)              \
  class fixture##_##name : public fixture {      \
   protected:                                    \
    void Body();                                 \
  };                                             \
  TEST_F(fixture##_##name, OnFile) { Body(); }   \
  TEST_F(fixture##_##name, OnServer) { Body(); } \
  void fixture##_##name::Body()
