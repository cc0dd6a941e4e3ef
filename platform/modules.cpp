// One record per module, reached by its handle:
//
//   registered library   the kernel, neighbours that live in this library, libraries of tests: its registrar
//                        gives the entries, and it lives until it is unregistered
//   host's library       a file that the host has loaded, for LoadLibraryW or for the process itself
//
// Strings and data resources hang on the record in the tables of whoever registered them; nothing is copied.
#include "platform/modules.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>

#include "platform/code_page.h"
#include "platform/debug_help.h"
#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

using VersionValues = std::vector<std::pair<std::u16string, std::u16string>>;

struct Module final : Object {
  bool IsClosable() const override { return false; }
  const char* Kind() const override { return "module"; }

  Handle handle = nullptr;
  RegisteredLibrary library;  // has the path of every module, or the name under which it was registered
  bool is_registered = false;
  std::atomic<void*> host_library = nullptr;  // entries are looked up without the lock
  uint32_t loads = 0;
  std::vector<std::span<const StringResource>> strings;
  std::vector<std::pair<std::u16string, std::span<const uint8_t>>> data;
};

struct Registry {
  std::mutex lock;  // never held while the host loads or frees a library: its constructors may call in here
  std::vector<std::shared_ptr<Module>> modules;
  std::vector<std::pair<std::u16string, VersionValues>> versions;  // each with the path of its file
  std::optional<std::vector<Handle>> process_modules;
};

Module& AddModule(Registry& registry, RegisteredLibrary library, bool is_registered) {
  auto module = std::make_shared<Module>();
  module->library = std::move(library);
  module->is_registered = is_registered;
  module->handle = AddHandle(module);
  return *registry.modules.emplace_back(std::move(module));
}

void RemoveModule(Registry& registry, Handle handle) {
  RemoveHandle(handle);
  std::erase_if(registry.modules, [&](const auto& module) { return module->handle == handle; });
}

void AddDebugHelp(Registry& registry) {
  for (RegisteredLibrary& library : DebugHelpLibraries()) AddModule(registry, std::move(library), true);
}

Registry& TheRegistry() {
  static Registry* registry = [] {
    auto* made = new Registry;
    AddDebugHelp(*made);
    return made;
  }();
  return *registry;
}

// ---- Finding a module

bool HasFolder(std::u16string_view path) { return path.find_first_of(u"\\/:") != path.npos; }

std::u16string Absolute(const char16_t* path) {
  return HasFolder(path) ? FullPath(path) : std::u16string(path);
}

// Returns the path that the host's list of modules gives for a file, since several drives may lead to it.
std::u16string PathOnDisk(const std::u16string& name) {
  if (!HasFolder(name)) return name;
  HostPath host = ToHostPath(name, PathUse::kExisting);
  std::u16string path = host ? ToDrivePath(host.path) : u"";
  return path.empty() ? name : path;
}

// Returns whether a module has this path. A name without a folder stands for a library of that name in any
// folder.
bool IsCalled(const Module& module, std::u16string_view name) {
  std::u16string_view own = module.library.path;
  if (!HasFolder(name)) own.remove_prefix(own.find_last_of(u"\\") + 1);
  return !own.empty() && EqualNoCase(own, name);
}

Module* FindModule(Registry& registry, std::u16string_view name, bool registered_only) {
  for (auto& module : registry.modules) {
    if ((module->is_registered || !registered_only) && IsCalled(*module, name)) return module.get();
  }
  return nullptr;
}

std::u16string ExecutablePath() {
  char16_t path[4096];
  return {path, GetModuleFileNameW(nullptr, path, std::size(path))};
}

// Returns the path of a library that the host names as it was asked for it: that may be relative or hold
// "..". The path is empty when there is no file.
std::u16string LibraryPath(const std::filesystem::path& name) {
  if (name.is_absolute() && name == name.lexically_normal()) return ToDrivePath(name.native());
  std::error_code error;
  if (!is_regular_file(name, error)) return {};
  std::filesystem::path folder = canonical(("." / name).parent_path(), error);
  return error ? std::u16string() : ToDrivePath((folder / name.filename()).native());
}

// Returns the paths of the process's modules, the executable first. What has no file, such as the host's own
// page of code, is left out.
std::vector<std::u16string> HostModulePaths() {
  std::vector<std::string> host_paths;
  dl_iterate_phdr(
      [](dl_phdr_info* info, size_t, void* paths) {
        static_cast<std::vector<std::string>*>(paths)->push_back(info->dlpi_name);
        return 0;
      },
      &host_paths);
  std::vector<std::u16string> paths = {ExecutablePath()};
  for (const std::string& host_path : host_paths) paths.push_back(LibraryPath(host_path));
  std::erase(paths, std::u16string());
  return paths;
}

// Returns the process's modules, after it has made records for new ones and removed those of libraries that
// the host has unloaded by itself.
std::vector<Handle> ProcessModules() {
  Registry& registry = TheRegistry();
  KernelModule();
  std::vector<std::u16string> paths = HostModulePaths();
  std::lock_guard guard(registry.lock);
  std::erase_if(registry.modules, [&](const auto& module) {
    return !module->is_registered && module->loads == 0 &&
           std::ranges::find(paths, module->library.path) == paths.end() && RemoveHandle(module->handle);
  });
  std::vector<Handle> modules;
  for (std::u16string& path : paths) {
    Module* known = FindModule(registry, path, false);
    modules.push_back((known ? *known : AddModule(registry, {std::move(path), {}, {}}, false)).handle);
  }
  return modules;
}

// Returns the kernel's file: the library that holds this code, or the executable when it is linked into one.
std::u16string KernelPath() {
  Dl_info info;
  link_map* map = nullptr;
  if (!dladdr1(reinterpret_cast<void*>(&KernelPath), &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP))
    return {};
  return map->l_name[0] ? LibraryPath(map->l_name) : ExecutablePath();
}

std::shared_ptr<Module> ModuleOrKernel(Handle handle) {
  return FindObject<Module>(handle ? handle : KernelModule());
}

Function FoundOrFail(Function function) {
  if (!function) SetLastError(kErrorProcedureNotFound);
  return function;
}

// Returns the entry that was given at registration, else the host's symbol.
template <class Name>
Function FindEntry(const Module& module, const std::vector<std::pair<Name, Function>>& entries,
                   const Name& name, const std::string& symbol) {
  for (const auto& [known, function] : entries) {
    if (known == name) return function;
  }
  void* library = module.host_library;
  return FoundOrFail(library ? reinterpret_cast<Function>(dlsym(library, symbol.c_str())) : nullptr);
}

// ---- Version data
//
// A block is a text of 16-bit units: language, code page, then name and value of each entry, all terminated,
// and an empty name at the end.

constexpr char16_t kLanguage = 0x0409, kCodePage = 0x04B0;

VersionValues KernelVersion() {
  return {{u"CompanyName", u"ZQ Kernel Developers"},
          {u"FileDescription", u"Runtime kernel for database applications"},
          {u"FileVersion", ZQ_VERSION}};
}

VersionValues ReadSideFile(const std::u16string& path) {
  HostPath host = ToHostPath(path + u".ver", PathUse::kExisting);
  VersionValues values;
  if (!host) return values;
  std::ifstream file(host.path);
  for (std::string line; values.size() < 100 && std::getline(file, line);) {
    if (line.ends_with('\r')) line.pop_back();
    size_t equals = line.find('=');
    if (equals != 0 && equals != line.npos)
      values.emplace_back(Utf16(line.substr(0, equals)), Utf16(line.substr(equals + 1)));
  }
  return values;
}

VersionValues VersionOf(const char16_t* path) {
  std::u16string full = FullPath(path);
  Registry& registry = TheRegistry();
  {
    std::lock_guard guard(registry.lock);
    for (const auto& [known, values] : registry.versions) {
      if (EqualNoCase(known, full)) return values;
    }
  }
  char16_t kernel[4096];
  if (GetModuleFileNameW(KernelModule(), kernel, std::size(kernel)) && EqualNoCase(kernel, full))
    return KernelVersion();
  return ReadSideFile(full);
}

std::u16string VersionBlock(const char16_t* path) {
  std::u16string block;
  for (const auto& [name, value] : VersionOf(path)) {
    block.append(name).push_back(0);
    block.append(value).push_back(0);
  }
  if (!block.empty()) block.insert(0, {kLanguage, kCodePage}).push_back(0);
  return block;
}

}  // namespace

// Leaves the kernel, what the host has loaded, and what is always there.
void ResetModules() {
  Handle kernel = KernelModule();
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  std::erase_if(registry.modules, [&](const auto& module) {
    return module->is_registered && module->handle != kernel && RemoveHandle(module->handle);
  });
  AddDebugHelp(registry);
  registry.versions.clear();
  registry.process_modules.reset();
}

Handle KernelModule() {
  static Handle kernel = [] {
    std::u16string path = KernelPath();
    Registry& registry = TheRegistry();
    std::lock_guard guard(registry.lock);
    return AddModule(registry, {std::move(path), {}, {}}, true).handle;
  }();
  return kernel;
}

// ---- Loading

Handle LoadLibraryW(const char16_t* path) {
  if (Planned(Operation::kLoadLibrary, path).fails) return nullptr;
  std::u16string name = Absolute(path);
  Registry& registry = TheRegistry();
  {
    std::lock_guard guard(registry.lock);
    if (Module* module = FindModule(registry, name, true)) {
      ++module->loads;
      return module->handle;
    }
  }
  HostPath host;
  if (HasFolder(name)) host = ToHostPath(name, PathUse::kExisting);
  void* library = host && !host.path.empty() ? dlopen(host.path.c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr;
  if (!library) return Fail(kErrorModuleNotFound, nullptr);
  name = PathOnDisk(name);
  std::lock_guard guard(registry.lock);
  Module* known = FindModule(registry, name, false);
  Module& module = known ? *known : AddModule(registry, {std::move(name), {}, {}}, false);
  module.host_library = library;
  ++module.loads;
  return module.handle;
}

Handle GetModuleHandleW(const char16_t* path) {
  if (!path) {
    std::vector<Handle> modules = ProcessModules();
    return modules.empty() ? nullptr : modules.front();
  }
  std::u16string name = Absolute(path);
  Registry& registry = TheRegistry();
  {
    std::lock_guard guard(registry.lock);
    if (Module* module = FindModule(registry, name, true)) return module->handle;
  }
  ProcessModules();  // renews the records of what the host has loaded
  name = PathOnDisk(name);
  std::lock_guard guard(registry.lock);
  if (Module* module = FindModule(registry, name, false)) return module->handle;
  return Fail(kErrorModuleNotFound, nullptr);
}

bool FreeLibrary(Handle handle) {
  auto module = FindObject<Module>(handle);
  if (!module) return false;
  void* library;
  {
    Registry& registry = TheRegistry();
    std::lock_guard guard(registry.lock);
    if (module->loads == 0) return Fail(kErrorInvalidHandle);
    library = module->host_library;
    if (--module->loads == 0) {
      module->host_library = nullptr;
      if (!module->is_registered) RemoveModule(registry, handle);
    }
  }
  if (library) dlclose(library);
  return true;
}

Function GetProcAddress(Handle handle, const char* name) {
  auto module = ModuleOrKernel(handle);
  if (!module) return nullptr;
  return FindEntry(*module, module->library.named, std::string(name), name);
}

Function GetProcAddress(Handle handle, uint32_t number) {
  auto module = ModuleOrKernel(handle);
  if (!module) return nullptr;
  std::string symbol = "ord" + std::to_string(number);
  return FindEntry(*module, module->library.numbered, number, symbol);
}

Handle RegisterLibrary(RegisteredLibrary library) {
  library.path = Absolute(library.path.c_str());
  UnregisterLibrary(library.path.c_str());
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  return AddModule(registry, std::move(library), true).handle;
}

void UnregisterLibrary(const char16_t* path) {
  std::u16string name = Absolute(path);
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  Module* module = FindModule(registry, name, true);
  if (module && EqualNoCase(module->library.path, name)) RemoveModule(registry, module->handle);
}

bool IsLibraryRegistered(std::u16string_view path) {
  std::u16string full = FullPath(path);
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  return !full.empty() && FindModule(registry, full, true);
}

// ---- Resources

void RegisterStrings(Handle handle, std::span<const StringResource> rows) {
  assert(std::ranges::is_sorted(rows, {}, &StringResource::number));
  auto module = ModuleOrKernel(handle);
  if (!module) return;
  std::lock_guard guard(TheRegistry().lock);
  module->strings.push_back(rows);
}

const char16_t* FindString(Handle handle, uint32_t number) {
  auto module = ModuleOrKernel(handle);
  if (!module) return nullptr;
  std::lock_guard guard(TheRegistry().lock);
  for (auto table = module->strings.rbegin(); table != module->strings.rend(); ++table) {
    auto row = std::ranges::lower_bound(*table, number, {}, &StringResource::number);
    if (row != table->end() && row->number == number) return row->text;
  }
  return nullptr;
}

int LoadStringW(Handle module, uint32_t number, char16_t* buffer, int size) {
  if (size <= 0) return 0;
  const char16_t* text = FindString(module, number);
  return static_cast<int>(CopyCut(buffer, static_cast<size_t>(size), TextOrEmpty(text)));
}

void RegisterDataResource(Handle handle, const char16_t* name, std::span<const uint8_t> bytes) {
  auto module = ModuleOrKernel(handle);
  if (!module) return;
  std::lock_guard guard(TheRegistry().lock);
  module->data.emplace_back(name, bytes);
}

std::span<const uint8_t> LoadDataResource(Handle handle, const char16_t* name) {
  auto module = ModuleOrKernel(handle);
  if (!module) return {};
  std::lock_guard guard(TheRegistry().lock);
  for (auto resource = module->data.rbegin(); resource != module->data.rend(); ++resource) {
    if (EqualNoCase(resource->first, name)) return resource->second;
  }
  return {};
}

// ---- Version data

uint32_t GetFileVersionInfoSizeW(const char16_t* path) {
  return static_cast<uint32_t>(VersionBlock(path).size() * sizeof(char16_t));
}

bool GetFileVersionInfoW(const char16_t* path, uint32_t size, void* block) {
  std::u16string data = VersionBlock(path);
  if (data.empty()) return Fail(kErrorFileNotFound);
  if (size < data.size() * sizeof(char16_t)) return Fail(kErrorInsufficientBuffer);
  memcpy(block, data.data(), data.size() * sizeof(char16_t));
  return true;
}

bool VerQueryValueW(const void* block, const char16_t* query, const void** value, uint32_t* length) {
  constexpr std::u16string_view kStrings = u"\\StringFileInfo\\",
                                kTranslation = u"\\VarFileInfo\\Translation";
  constexpr size_t kLanguageAndPage = 9;  // eight digits and a separator
  auto text = static_cast<const char16_t*>(block);
  std::u16string_view asked = query;
  if (EqualNoCase(asked, kTranslation)) {
    *value = text;
    *length = 2 * sizeof(char16_t);
    return true;
  }
  if (asked.size() < kStrings.size() + kLanguageAndPage ||
      !EqualNoCase(asked.substr(0, kStrings.size()), kStrings))
    return Fail(kErrorInvalidParameter);
  asked.remove_prefix(kStrings.size() + kLanguageAndPage);
  for (const char16_t* name = text + 2; *name;) {
    const char16_t* found = name + wcslen(name) + 1;
    size_t found_length = wcslen(found) + 1;
    if (EqualNoCase(name, asked)) {
      *value = found;
      *length = static_cast<uint32_t>(found_length);
      return true;
    }
    name = found + found_length;
  }
  return Fail(kErrorFileNotFound);
}

void RegisterVersion(const char16_t* path, VersionValues values) {
  std::u16string full = FullPath(path);
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  std::erase_if(registry.versions, [&](const auto& known) { return EqualNoCase(known.first, full); });
  registry.versions.emplace_back(std::move(full), std::move(values));
}

// ---- Process modules

bool EnumProcessModules(std::vector<Handle>& modules) {
  Registry& registry = TheRegistry();
  std::optional<std::vector<Handle>> given;
  {
    std::lock_guard guard(registry.lock);
    given = registry.process_modules;
  }
  modules = given ? *given : ProcessModules();
  return !modules.empty() || Fail(kErrorGeneralFailure);
}

uint32_t GetModuleFileNameExW(Handle handle, char16_t* buffer, uint32_t size) {
  if (!handle) return CopyWhole(buffer, size, ExecutablePath());
  auto module = FindObject<Module>(handle);
  return module ? CopyWhole(buffer, size, module->library.path) : 0;
}

uint32_t GetModuleBaseNameW(char16_t* buffer, uint32_t size) {
  std::u16string path = ExecutablePath();
  return CopyWhole(buffer, size, std::u16string_view(path).substr(path.find_last_of(u'\\') + 1));
}

// ---- For tests

void SetProcessModules(std::optional<std::vector<Handle>> modules) {
  Registry& registry = TheRegistry();
  std::lock_guard guard(registry.lock);
  registry.process_modules = std::move(modules);
}

}  // namespace platform
