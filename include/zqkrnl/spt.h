// Script engines. The kernel keeps a program's scripts and knows which events they handle; what their text
// means is the business of an engine, which the host installs after the start of each data instance and
// before a program is loaded. Without one, every script counts as a compile error.
//
// A script named "$" and an event ("$FLDANSCHG", or "$EVENT1170" for one without a name) handles that event:
// everywhere, or with ".GROUP" or ".GROUP.FIELD" after it only where its object lies. Scripts run from the
// narrowest place to the widest until one changes the standard answer. The handler that the program had
// registered (prg.h) is called after them in every case, and has the last word.
//
// All of this belongs to the calling thread's data instance. Without one, result codes are kBadHandle.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "zqkrnl/base.h"

struct CompiledScript {
  std::shared_ptr<void> object;  // the engine's own; let go before the engine is
  std::vector<uint32_t> events;  // that it handles everywhere, beside the one that its name says
};

// An engine's functions may call the kernel. Only Run may throw.
class ZQ_CLASS ScriptEngine {
 public:
  virtual ~ScriptEngine() = default;
  // The engine's name is saved with its objects: those of another one are not loaded.
  virtual std::u16string_view Name() const = 0;
  // Returns false with the reason in `error`.
  virtual bool Compile(std::u16string_view name, std::u16string_view text, CompiledScript& compiled,
                       std::u16string& error) = 0;
  // Runs a script. `answer` holds the event's standard answer at first. The script may raise events, compile,
  // and delete itself.
  virtual void Run(void* object, uint32_t event, void* subject, void* argument, uint64_t& answer) = 0;
  virtual bool Save(void* object, std::vector<uint8_t>& bytes) = 0;
  // Reads what Save has written. The bytes come from a file: it returns false when they are none of Save's.
  virtual bool Load(std::span<const uint8_t> bytes, CompiledScript& compiled) = 0;
};

// The data instance holds the engine until it ends or gets another one; null leaves it without. What another
// engine has compiled is forgotten.
ZQ_API ResultCode SptSetEngineF(std::shared_ptr<ScriptEngine> engine);

// ---- The engine that comes with the kernel: the text `native NAME` runs the function registered under NAME.

ZQ_API ResultCode SptSetNativeEngineF();  // as SptSetEngineF; kOutOfMemory without memory

using NativeScript = std::function<void(uint32_t event, void* subject, void* argument, uint64_t& answer)>;
// Registers a function, before the scripts that name it are compiled or loaded. It takes the place of one of
// the same name, in any case. Returns kBadParameter without a name or a function, kOutOfMemory without
// memory.
ZQ_API ResultCode SptRegisterNativeF(const char16_t* name, NativeScript function);

// ---- What engines are told

// Returns whether missing libraries that a script declares are to be ignored.
ZQ_API bool SptIsExternDllErrorIgnoredB();
// Asks engines to stop at the next statement, until the next message has been taken.
ZQ_API void SptSetBreakPointV();
ZQ_API bool SptIsBreakPointSetB();
// Returns the code that the kernel's last reading or writing of lines has left for scripts; 0 at first.
ZQ_API ResultCode VarGetErrCodeU();

// ---- Scripts that cannot work
//
// A script for a place that its event does not have, such as a group for a timer, counts as a compile error.
//
// One that throws has failed, which the user is told. It refuses what can be refused: an action, a value, a
// move, what is written or printed, the start. A reading goes on, and so does the end of the program.
