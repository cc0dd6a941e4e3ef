// Modules that are there when their file is: client/server, data dictionary, message queue. Calls look the
// entry up in the loaded library and answer 0 when it is missing.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

ResultCode CsInitTaskF(uint32_t instance);
void CsCleanUpTaskV(uint32_t flag);
// For every message of the supervising process: a packet of 1312 bytes in, 512 bytes out.
ResultCode CsAnswerPacketF(const void* packet, void* answer);
ResultCode DddInitF();
ResultCode MsmqInitTaskF(uint32_t instance);
void MsmqCleanUpV();

}  // namespace siblings
