// Access to a repository, the database that holds an application's definitions.
#pragma once

#include "zqkrnl/base.h"

struct _DbConnectS;

// Makes the tables of an empty repository and commits them. Returns kAlreadyExists when one of them exists,
// kTransactionInUse when the connection has uncommitted changes; then nothing is changed.
ZQ_API ResultCode VltCreateTablesF(_DbConnectS* connection);
ZQ_API bool VltIsRepositoryB(_DbConnectS* connection);  // it has the tables of systems and programs
