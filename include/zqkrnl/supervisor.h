// The supervisor's side of local communication, for a host that chains from one program to the next. It lives
// in the same process as the data instances; their side and the requests: wutsupervisor.h.
//
//   instance -> supervisor   a request, sent and answered in one call. The answer is a value, or the handle
//                            of a packet to read.
//   supervisor -> instance   packets that wait in the instance's channel. A message tells the host of them.
//                            Each is read, and answered through the channel.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "zqkrnl/base.h"

// The host forwards this message to the kernel. wParam is kCommPacketWaits, lParam the id of the channel or
// the handle of the packet.
inline constexpr uint32_t kCommMessage = 1049;
inline constexpr uint64_t kCommPacketWaits = 200;
inline constexpr uint32_t kCommMostBytes = 8192;  // of a packet

// A supervisor has a hidden window, by which data instances know it (MisInitTaskH). They are answered on the
// thread that made it, whenever that takes messages; on that thread it must end, too.
class ZQ_CLASS Supervisor {
 public:
  Supervisor();
  Supervisor(const Supervisor&) = delete;
  virtual ~Supervisor();
  WindowHandle window() const { return window_; }

  // Answers a request code with an argument, which came as kSupervisorMessage.
  virtual uint64_t OnMessage(uint32_t code, uint64_t argument) = 0;
  // Answers a packet. What it returns is the reply, 0 for none.
  virtual uint64_t OnPacket(uint32_t code, std::span<const uint8_t> data) = 0;

 private:
  const WindowHandle window_;
};

// One user's way from program to program. It hands out the settings, remembers who has logged in, so that
// nobody is asked twice, and hears where the menu of programs leads. A host that runs one program at a time
// needs no other supervisor: whoever asks for a second one beside the first, with Ctrl, is told so.
class ZQ_CLASS ProgramSession final : public Supervisor {
 public:
  // Takes the settings file and the first program.
  ProgramSession(std::u16string settings, std::u16string system, std::u16string program);

  // Returns whether a program is to be started: the first, and then the one to which the last has led. If
  // that could not start (`has_started`), the user gets the one before it again.
  bool TakeNext(bool has_started = true);
  const char16_t* system() const { return system_.c_str(); }
  const char16_t* program() const { return program_.c_str(); }

  uint64_t OnMessage(uint32_t code, uint64_t argument) override;
  uint64_t OnPacket(uint32_t code, std::span<const uint8_t> data) override;

 private:
  uint64_t SettingsPacket() const;

  const std::u16string settings_;
  std::u16string system_, program_;
  std::u16string former_, next_;  // "SYSTEM,PROGRAM", "PROGRAM" of the same system, or empty
  uint32_t programs_started_ = 0, language_ = 0;
  std::u16string user_, company_code_, company_name_;
};

// Returns the handle of a packet, by which that can be read once, or 0 when it is too long.
ZQ_API uint64_t CommPreparePacket(std::span<const uint8_t> data);
// Puts a packet into a channel. Returns false when there is no such channel or the packet is too long.
ZQ_API bool CommQueuePacket(uint64_t channel, std::span<const uint8_t> data);
// Posts kCommMessage to the main window of a host.
ZQ_API bool CommTellOfPacket(WindowHandle main_window, uint64_t packet_or_channel);

struct CommAnswer {
  uint64_t request;
  std::vector<uint8_t> data;
};
// Takes the oldest answer that was given through a channel. Returns false when there is none.
ZQ_API bool CommTakeAnswer(uint64_t channel, CommAnswer& answer);
