// Scripts and the variables that stand for fields.
//
// The module keeps scripts, their compiled objects and the events that they handle. zqkrnl/spt.h tells about
// engines, and how a script names its event. Everything here belongs to the calling thread's data instance.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "siblings/trace.h"
#include "zqkrnl/base.h"
#include "zqkrnl/list.h"
#include "zqkrnl/prgevent.h"
#include "zqkrnl/spt.h"

struct _BufFileS;

struct _FldS;

namespace siblings {

inline constexpr uint32_t kFirstScriptEvent = 1125, kLastScriptEvent = 1245;

// The types of the atoms that hold scripts.
enum class ScriptKind : uint32_t { kScript = 4, kMetaScript = 5 };

// ---- Flags that engines read

void SptIgnoreExternDllErrorV();
void SptResetBreakPointV();

// ---- What the host has installed, to be given to a data instance that stands in for this one

struct InstalledScripting {
  std::shared_ptr<ScriptEngine> engine;
  std::map<std::u16string, NativeScript> natives;  // by their names in upper case
};
InstalledScripting SptGetInstalled();
void SptInstallV(InstalledScripting scripting);

// ---- Compiling

// Gives the module a script to compile, or with a null text takes it away. Names are compared without regard
// to case. `is_system`: it comes from the module "$SYSTEM"."$ALL".
ResultCode SptSetSourceF(ScriptKind kind, const char16_t* name, const char16_t* text, bool is_system = false);

// These compile all scripts of a kind. They return 0 when the work could be done. A script that does not
// compile, as none does without an engine, is no failure: it writes a line on the trace channel
// "Script\Compile" and is added to the count.
ResultCode SptExCompileAllMetaSptF(uint32_t, uint32_t* errors);
ResultCode SptExCompileAllSptF(uint32_t, uint32_t, uint32_t, uint32_t* errors);
ResultCode SptCompileAllMetaSptF(uint32_t);
ResultCode SptCompileAllSptF(uint32_t, uint32_t, uint32_t);

// The scripts that did not compile since the last call, for whoever tells the user.
struct UncompiledScript {
  std::u16string name, text, reason;
};
std::vector<UncompiledScript> SptTakeUncompiled();

// Writes the compiled objects as one section at the file's position, through its buffer. Returns
// kNotSupported when the engine cannot save an object.
ResultCode SptSaveCompiledObjF(_BufFileS* file);
// Loads a section of compiled objects, which takes the place of compiling. Returns kBadVersion, and changes
// nothing, unless the section is whole, comes from the same engine and holds exactly the scripts that there
// are, with the texts that they have.
ResultCode SptLoadCompiledObjF(_BufFileS* file);

// These forget compiled objects; one that is missing is no failure.
ResultCode SptDelSptF(const char16_t* name);
ResultCode SptDelMetaSptF(const char16_t* name);
void SptCleanSystemPrototypeV();  // forgets those of "$SYSTEM"."$ALL"

// ---- Events

// Returns whether any script handles the event. The kernel leaves out the work for those that none does.
bool SptIsEventEnabledB(uint32_t event);
inline bool SptExIsEventEnabledB(uint32_t event) { return SptIsEventEnabledB(event); }
void SptDisableAllEventsV();  // for the rest of the data instance, whatever is compiled later
// Returns whether nobody but scripts hears the program's events. `handler`: the one that is registered.
bool SptAreOnlyListenersB(PrgEventHandler handler);
// Returns whether a script handles the event everywhere, or in this group.
bool SptIsSptAttachToGrpEventB(const char16_t* group, uint32_t event);
// Returns the event's trace channel, such as "Event\1151"; null unless it is switched on.
TraceChannel* SptGetEventTraceH(uint32_t event);

// SptFindNextSptH returns the first compiled script for null, else the next one; null at the end, and after
// one that is gone.
using ScriptHandle = struct ScriptTag*;
ScriptHandle SptFindNextSptH(ScriptHandle script);

// ---- Variables and their texts

void VarSetErrCodeV(ResultCode code);

// Returns the field that "GROUP.FIELD" names, in any case; else null.
_FldS* VarFindFldH(const char16_t* name);

// Every field has a variable that is also named "GROUP.FIELD". It is made when it is first asked for, and
// goes with its field.
using VarHandle = struct VarHandleTag*;
VarHandle VarFindGlobalVarH(const char16_t* name);
ResultCode VarDelFldVarF(_FldS* field);  // 0 also when nobody has asked for it
// Gives the field's current value in program form. The text is a kernel block that the caller frees if
// `caller_frees` says so. It is null after a failure.
ResultCode VarGetVarValF(VarHandle variable, char16_t** text, bool* caller_frees);
ResultCode VarSetVarValF(VarHandle variable, const char16_t* text);  // marked as changed, as by FldChgValF

void VarModInitVarListV(_ListHeaderS* list);

// Writes the text of an OLE string (a pointer to characters with their length in bytes before them) into
// `room` characters with the terminator, cut where it must be. Null writes an empty text. Always returns 0.
ResultCode VarCnvBStrToStrBufF(const void* string, char16_t* output, uint32_t room);
// Writes a handle of 4 or 8 bytes as text into a buffer of 22 characters.
void VarCnvHndToTxtV(const void* bytes, uint32_t size, char16_t* text);

struct ClassId {
  uint32_t first;
  uint16_t second, third;
  uint8_t rest[8];
  bool operator==(const ClassId&) const = default;
};
static_assert(sizeof(ClassId) == 16);
inline constexpr uint32_t kClassIdLength = 38;

// Reads 8-4-4-4-12 hexadecimal digits, with or without braces. Returns kBadParameter for anything else, and
// leaves the id as it was.
ResultCode VarCnvStrToGuidF(const char16_t* text, ClassId* id);
// Writes the id in upper case with braces, whatever the form. The buffer has room for `length` characters and
// the terminator. Returns kDestinationFull, with an empty text, when that is too little.
ResultCode VarCnvGuidToStrBufF(const ClassId* id, char16_t* buffer, uint32_t length, uint32_t form);

}  // namespace siblings
