#include "program/security/lists.h"

#include <algorithm>

#include "foundation/errors/internal_error.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/mem.h"

namespace security {

HostMemory::HostMemory(ProtAllocFunc take, ProtFreeFunc give_back)
    : take_(take ? take : static_cast<ProtAllocFunc>(MemAllocP)),
      give_back_(give_back ? give_back : MemFreeF) {}

void* HostMemory::do_allocate(size_t size, size_t) {
  void* memory = size <= UINT32_MAX ? take_(static_cast<uint32_t>(size)) : nullptr;
  if (!memory) throw std::bad_alloc();
  return memory;
}

void HostMemory::do_deallocate(void* memory, size_t, size_t) {
  Expect(give_back_(memory), Place(Module::PROTMAIN, 1));
}

Lists::~Lists() {
  for (User& user : users.records) AttrDelAllAttrV(&user.attributes);
}

Text Lists::Keep(std::u16string_view text) {
  auto* kept = std::pmr::polymorphic_allocator<char16_t>(&memory_).allocate(text.size() + 1);
  *std::ranges::copy(text, kept).out = 0;
  return {kept, text.size()};
}

bool Lists::Add(const ProgramMembership& membership) {
  if (!program_groups.Find(membership.group)) return false;
  program_memberships.push_back(membership);
  return true;
}

bool Lists::Add(const UserMembership& membership) {
  if (!user_groups.Find(membership.group)) return false;
  user_memberships.push_back(membership);
  return true;
}

bool Lists::Add(Function function) {
  function.entry = entries.Find(function.entry_key);
  if (!function.entry) return false;
  functions.Add(function);
  return true;
}

bool Lists::Add(RoleFunction function) {
  function.role = roles.Find(function.role_key);
  function.function = functions.Find({function.role_key.system, function.function_id});
  if (!function.role || !function.function) return false;
  role_functions.push_back(function);
  return true;
}

bool Lists::Add(Assignment assignment, bool of_role) {
  assignment.role = of_role ? roles.Find(assignment.target) : nullptr;
  assignment.entry = of_role ? nullptr : entries.Find(assignment.target);
  if (!assignment.role && !assignment.entry) return false;
  assignments.push_back(assignment);
  return true;
}

}  // namespace security
