// Optional modules: client/server, data dictionary, message queue. Each is there when its file is. Calls look
// their entry up in the loaded library, and return 0 when it is missing.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

ResultCode CsInitTaskF(uint32_t instance);
void CsCleanUpTaskV(uint32_t flag);
// Answers a message of the supervising process: reads a packet of 1312 bytes, writes one of 512.
ResultCode CsAnswerPacketF(const void* packet, void* answer);
ResultCode DddInitF();
ResultCode MsmqInitTaskF(uint32_t instance);
void MsmqCleanUpV();

}  // namespace siblings
