// Help for finding out what went wrong: dumps of the process, and call stacks with names.
#pragma once

#include <functional>
#include <vector>

#include "platform/crash.h"
#include "platform/modules.h"

namespace platform {

// Writes the state of this process as text: time, executable, fault, registers, modules and call stack. Type
// 0 holds no memory of the process; other types add the failing thread's stack, at most 64 KB. Allocates
// nothing.
bool MiniDumpWriteDump(uint32_t process_id, Handle file, uint32_t type,
                       const ExceptionInformation* information);

// ---- Call stacks. `instruction` is where the frame goes on after its call.

struct StackFrame {
  uint64_t instruction = 0, stack = 0;
};
// Fills in the frame of the caller.
void RtlCaptureContext(StackFrame& context);
// Moves to the frame's caller. The stack ends when this returns false or gives an instruction of 0.
bool StackWalk64(StackFrame& frame);

// Both prepare the look-up of names, and are called once in a process, before the first.
void SymSetOptions(uint32_t options);
bool SymInitialize();

enum : int32_t { kNoModule = -1, kExportedSymbols = 4 };

struct CodeSymbol {
  std::u16string name;  // a function's name without its arguments
  uint64_t displacement = 0;
};
struct CodeLine {
  uint32_t number = 0;
  std::u16string file;
};
struct FrameSymbol {
  std::u16string name;
  bool is_parameter = false;
  uint32_t type = 0;
};
struct SymbolType {        // the first of these that is set describes the type:
  std::u16string name;     // the type's own name,
  uint32_t points_to = 0;  // the type it points to,
  uint32_t base_type = 0;  // the number of a base type
};

// Reads call stacks and symbols. Everything comes from the host's unwinder and symbols; a test replaces what
// it needs.
class DebugHelp {
 public:
  virtual ~DebugHelp() = default;
  virtual void Capture(StackFrame& context);  // `context` holds the caller of RtlCaptureContext already
  virtual bool Walk(StackFrame& frame);
  // Returns the kind of symbols that the module at an address has (0 none, 3 pdb, 4 exported names ...).
  virtual int32_t SymbolKind(uint64_t address);
  virtual bool SymbolAt(uint64_t address, CodeSymbol& symbol);
  virtual bool LineAt(uint64_t address, CodeLine& line);
  // Calls back for each parameter and variable of a frame, until the callback returns false. The host's
  // symbols tell of none.
  virtual void EnumSymbols(const StackFrame& frame, const std::function<bool(const FrameSymbol&)>& callback);
  virtual bool TypeOf(uint32_t type, SymbolType& description);
};
DebugHelp& TheDebugHelp();

// Returns "dbghelp.dll" and "KERNEL32", which callers look for by name.
std::vector<RegisteredLibrary> DebugHelpLibraries();

}  // namespace platform
