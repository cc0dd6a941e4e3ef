// The standard forms' groups and their SQL.
#pragma once

#include "zqkrnl/base.h"

ZQ_API ResultCode
CardReadOnRecChgF();  // reads and shows the record of the current row of the selection buffer
