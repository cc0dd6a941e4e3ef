// Modules (loaded libraries), their entries and resources. The kernel registers itself in its library
// constructor.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "platform/base.h"

namespace platform {

// The record of the kernel itself; all calls that take a module accept null for it.
Handle KernelModule();

// A library registered in the process under that path or name, else a file that the host can load, else null.
Handle LoadLibraryW(const char16_t* path);
Handle GetModuleHandleW(const char16_t* path);  // look-up without loading; null: the executable
bool FreeLibrary(Handle module);
Function GetProcAddress(Handle module, const char* name);
Function GetProcAddress(Handle module,
                        uint32_t number);  // a file library offers it as the symbol ord<number>

// String table rows {number, text}. Rows of the kernel come from resources/; a later registration adds to
// them.
struct StringResource {
  uint32_t number;
  const char16_t* text;
};
void RegisterStrings(Handle module, std::span<const StringResource> rows);
// Characters copied, at most size - 1, always terminated; 0 for a missing text.
int LoadStringW(Handle module, uint32_t number, char16_t* buffer, int size);
// The whole text, or null.
const char16_t* FindString(Handle module, uint32_t number);

void RegisterDataResource(Handle module, const char16_t* name, std::span<const uint8_t> bytes);  // "#2000"
std::span<const uint8_t> LoadDataResource(Handle module, const char16_t* name);  // empty: missing

// Version data: a block registered for the path, else a side file (path + ".ver", UTF-8 lines name=value).
uint32_t GetFileVersionInfoSizeW(const char16_t* path);
bool GetFileVersionInfoW(const char16_t* path, uint32_t size, void* block);
bool VerQueryValueW(const void* block, const char16_t* query, const void** value, uint32_t* length);

// Process modules in the host's order, the executable first.
bool EnumProcessModules(std::vector<Handle>& modules);
uint32_t GetModuleFileNameExW(Handle module, char16_t* buffer, uint32_t size);
uint32_t GetModuleBaseNameW(char16_t* buffer, uint32_t size);  // of the executable

// For tests and for siblings that live in this library: the path then also exists as a file.
struct RegisteredLibrary {
  std::u16string path;
  std::vector<std::pair<std::string, Function>> named;
  std::vector<std::pair<uint32_t, Function>> numbered;
};
Handle RegisterLibrary(RegisteredLibrary library);
void UnregisterLibrary(const char16_t* path);
bool IsLibraryRegistered(std::u16string_view path);
void RegisterVersion(const char16_t* path, std::vector<std::pair<std::u16string, std::u16string>> values);

}  // namespace platform
