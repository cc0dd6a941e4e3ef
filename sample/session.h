// One user's way from program to program. It plays the supervisor of each: it hands out the settings,
// remembers who has logged in, so that nobody is asked twice, and hears which program the menu leads to.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <optional>
#include <string>

struct ProgramName {
  std::u16string system, program;
};

class Session final : public Supervisor {
 public:
  Session(std::u16string settings_path, ProgramName first)
      : settings_path_(std::move(settings_path)), next_(first) {}

  std::optional<ProgramName> TakeNextProgram();

 private:
  uint64_t OnMessage(uint32_t code, uint64_t argument) override;
  uint64_t OnPacket(uint32_t code, std::span<const uint8_t> data) override;
  uint64_t SettingsPacket() const;

  const std::u16string settings_path_;
  std::optional<ProgramName> next_;
  int programs_started_ = 0;
  std::u16string user_, company_code_, company_name_;
  uint32_t language_ = 0;
};
