// Modules (loaded libraries), their entries and resources. The kernel is one of them, from its library
// constructor on.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "platform/base.h"

namespace platform {

// Returns the module of the kernel itself, for which calls about resources also accept null.
Handle KernelModule();

// Returns a library registered in the process under that path or name, else a file that the host can load,
// else null. A name without a folder is looked for among the registered ones only. A second load returns the
// same module, and needs a FreeLibrary of its own.
Handle LoadLibraryW(const char16_t* path);
// The flag changes nothing: a library names the folders of those that it needs itself.
enum : uint32_t { LOAD_WITH_ALTERED_SEARCH_PATH = 8 };
inline Handle LoadLibraryExW(const char16_t* path, uint32_t) { return LoadLibraryW(path); }
Handle GetModuleHandleW(const char16_t* path);  // look-up without loading; null: the executable
// Ends one load. The handle of a file's library is stale after the last one.
bool FreeLibrary(Handle module);
Function GetProcAddress(Handle module, const char* name);
// Finds an entry by its number. A file's library offers number n as the symbol ord<n>.
Function GetProcAddress(Handle module, uint32_t number);

// A row of a string table. Tables are sorted by number and stay where they are: they are searched in place.
struct StringResource {
  uint32_t number;
  const char16_t* text;
};
// Adds a table to those of the module; where both have a number, the later table's text holds.
void RegisterStrings(Handle module, std::span<const StringResource> rows);
// Copies a text, always terminated, and returns the number of its characters, at most size - 1; 0 for a
// missing text.
int LoadStringW(Handle module, uint32_t number, char16_t* buffer, int size);
// Returns the whole text, or null.
const char16_t* FindString(Handle module, uint32_t number);

// Adds data under a name such as "#2000". The bytes must stay where they are.
void RegisterDataResource(Handle module, const char16_t* name, std::span<const uint8_t> bytes);
std::span<const uint8_t> LoadDataResource(Handle module, const char16_t* name);  // empty: missing

// Version data: a block registered for the path, else a side file (path + ".ver", UTF-8 lines name=value).
// The kernel's own file always has one.
uint32_t GetFileVersionInfoSizeW(const char16_t* path);  // bytes; 0 when there is none
bool GetFileVersionInfoW(const char16_t* path, uint32_t size, void* block);
// Finds a value, which lies in the block. "\VarFileInfo\Translation" gives pairs of language and code page,
// and their length in bytes; "\StringFileInfo\<language><code page>\<name>" gives a terminated text, and its
// length in characters with the terminator.
bool VerQueryValueW(const void* block, const char16_t* query, const void** value, uint32_t* length);

// Lists the process's modules in the host's order, the executable first.
bool EnumProcessModules(std::vector<Handle>& modules);
// These copy the path of a module (null: of the executable), and the executable's name with extension. Both
// return the length, or 0 when it does not fit.
uint32_t GetModuleFileNameExW(Handle module, char16_t* buffer, uint32_t size);
uint32_t GetModuleBaseNameW(char16_t* buffer, uint32_t size);

// A library that lives in this process: its path then also exists as a file.
struct RegisteredLibrary {
  std::u16string path;
  std::vector<std::pair<std::string, Function>> named;
  std::vector<std::pair<uint32_t, Function>> numbered;
};
bool IsLibraryRegistered(std::u16string_view path);

}  // namespace platform
