#include "siblings/window_utilities.h"

#include <dlfcn.h>
#include <elf.h>
#include <errno.h>
#include <link.h>
#include <sys/auxv.h>

#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "platform/code_page.h"
#include "platform/desktop/desktop.h"
#include "platform/modules.h"
#include "platform/process.h"

namespace siblings {
namespace {

void CopyFileName(const char* path, char16_t (&name)[64]) {
  if (const char* slash = strrchr(path, '/')) path = slash + 1;
  int length = static_cast<int>(strnlen(path, std::size(name) - 1));  // no more units than bytes
  int written =
      length ? platform::MultiByteToWideChar(platform::kUtf8, 0, path, length, name, std::size(name) - 1) : 0;
  name[written] = 0;
}

// Returns the program headers of a loaded file. A library has them at its start, where the host has found it.
// The program's own are asked for, since the host may have found only one of its segments.
std::span<const ElfW(Phdr)> ProgramHeaders(const dl_find_object& object) {
  if (!*object.dlfo_link_map->l_name)
    return {reinterpret_cast<const ElfW(Phdr)*>(getauxval(AT_PHDR)), getauxval(AT_PHNUM)};
  auto header = static_cast<const ElfW(Ehdr)*>(object.dlfo_map_start);
  if (memcmp(header->e_ident, ELFMAG, SELFMAG) != 0) return {};
  return {reinterpret_cast<const ElfW(Phdr)*>(reinterpret_cast<const char*>(header) + header->e_phoff),
          header->e_phnum};
}

}  // namespace

// Asks the host which object holds the address: it knows that without a lock or a search through them all.
bool WndUtilDescribeAddress(const void* address, CodePlace& place) {
  dl_find_object object;
  if (_dl_find_object(const_cast<void*>(address), &object) != 0) return false;
  uintptr_t position = reinterpret_cast<uintptr_t>(address) - object.dlfo_link_map->l_addr;
  uint32_t section = 0;
  for (const ElfW(Phdr) & segment : ProgramHeaders(object)) {
    if (segment.p_type != PT_LOAD) continue;
    ++section;
    if (position - segment.p_vaddr >= segment.p_memsz) continue;
    const char* path = object.dlfo_link_map->l_name;
    CopyFileName(*path ? path : program_invocation_name, place.module);
    place.section = section;
    place.offset = static_cast<uint32_t>(position - segment.p_vaddr);
    return true;
  }
  return false;
}

void WndUtilGetProductVersion(char16_t* buffer, uint32_t size) {
  if (size == 0) return;
  buffer[0] = 0;
  char16_t path[4096];
  if (!platform::GetModuleFileNameW(platform::KernelModule(), path, std::size(path))) return;
  std::vector<char16_t> block(platform::GetFileVersionInfoSizeW(path) / sizeof(char16_t));
  const void* version;
  uint32_t length;
  if (platform::GetFileVersionInfoW(path, static_cast<uint32_t>(block.size() * sizeof(char16_t)),
                                    block.data()) &&
      platform::VerQueryValueW(block.data(), u"\\StringFileInfo\\040904b0\\FileVersion", &version, &length) &&
      length <= size) {
    memcpy(buffer, version, length * sizeof(char16_t));
  }
}

WindowHandle WndUtilAttachUpDown(WindowHandle edit, uint32_t id, int32_t lowest, int32_t highest) {
  using namespace platform;
  Handle parent = GetParent(edit);
  Rect place;
  if (!parent || !GetWindowRect(edit, place) || !MapWindowPoints(nullptr, parent, place)) return nullptr;
  Handle control =
      CreateWindowExW(0, u"msctls_updown32", u"", WS_CHILD | WS_VISIBLE, place.right, place.top,
                      GetSystemMetrics(SM_CXVSCROLL), place.Height(), parent, id, nullptr, nullptr);
  SendMessageW(control, UDM_SETBUDDY, AsNumber(edit), 0);
  SendMessageW(control, UDM_SETRANGE32, static_cast<uint64_t>(lowest), highest);
  return control;
}

}  // namespace siblings
