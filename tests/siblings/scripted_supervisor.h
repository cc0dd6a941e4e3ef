// Plays the supervisor within the test. It returns the planned answer to each request, and keeps what
// arrives, in order.
#pragma once

#include <map>

#include "siblings/local_communication.h"

namespace siblings {

class ScriptedSupervisor final : public Supervisor {
 public:
  struct Request {
    char kind;  // 'M' message, 'P' packet
    uint32_t code;
    uint64_t argument;
    std::vector<uint8_t> data;
    bool operator==(const Request&) const = default;
  };

  std::map<uint32_t, uint64_t> answers;              // 0 for all others
  std::map<uint32_t, std::vector<uint8_t>> packets;  // the answer is a new packet with these data
  std::vector<Request> requests;

 private:
  uint64_t OnMessage(uint32_t code, uint64_t argument) override { return Answer({'M', code, argument, {}}); }
  uint64_t OnPacket(uint32_t code, std::span<const uint8_t> data) override {
    return Answer({'P', code, 0, {data.begin(), data.end()}});
  }
  uint64_t Answer(Request request) {
    uint32_t code = request.code;
    requests.push_back(std::move(request));
    if (auto packet = packets.find(code); packet != packets.end()) return CommPreparePacket(packet->second);
    auto answer = answers.find(code);
    return answer == answers.end() ? 0 : answer->second;
  }
};

}  // namespace siblings
