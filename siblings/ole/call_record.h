// The record that a test control keeps of the calls made for it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

namespace siblings {

struct CallArgument {
  template <class Number>
  requires(std::is_integral_v<Number> || std::is_enum_v<Number>) CallArgument(Number value)
      : number(static_cast<uint64_t>(value)) {}
  CallArgument(const void* address) : number(reinterpret_cast<uintptr_t>(address)) {}
  CallArgument(const char16_t* value) : text(value) {}
  uint64_t number = 0;
  const char16_t* text = nullptr;
};
using CallArguments = std::initializer_list<CallArgument>;

// A call that has ended. Out arguments, buffers and arguments without meaning are left out.
struct RecordedCall {
  std::string name;
  std::vector<std::variant<uint64_t, std::u16string>> arguments;
  uint64_t answer;
  bool operator==(const RecordedCall&) const = default;
};

inline RecordedCall DescribeCall(const char* name, CallArguments arguments, uint64_t answer) {
  RecordedCall call{name, {}, answer};
  for (const CallArgument& argument : arguments) {
    if (argument.text) {
      call.arguments.emplace_back(std::u16string(argument.text));
    } else {
      call.arguments.emplace_back(argument.number);
    }
  }
  return call;
}

}  // namespace siblings
