// Places of internal errors in the modules of environment/ whose numbers no caller knows. New ones go to the
// end.
#pragma once

#include "foundation/errors/places.h"

enum class EnvError : uint16_t {
  kNoPathBuffer,
  kNoNameBuffer,
  kNoIdBuffer,
  kIdWithoutInstance,
  kNoTimeBuffer,
  kNoDateBuffer,
};
constexpr uint32_t Place(EnvError error) { return Place(Module::ENVMAIN, static_cast<uint16_t>(error)); }

enum class WutError : uint16_t {
  kPacketNotSent,
  kChannelNotClosed,
  kUnknownCursor,
  kNothingToReposition,
  kTextNotCopied,
  kUnknownColour,
  kBrushNotMade,
  kModalListNotFreed,
  kTextMissing,
  kModuleNotFreed,
};
constexpr uint32_t Place(WutError error) { return Place(Module::WNDUTIL, static_cast<uint16_t>(error)); }
