// The eleven lists of a security block. Each record names its members once, in `Members`, in the order that
// its query and the cache file share; reading from either and writing the file all go by that.
#pragma once

#include <deque>
#include <memory_resource>
#include <string_view>
#include <unordered_map>

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/prot.h"

namespace security {

using Text = std::u16string_view;  // trimmed and terminated; it lies in the lists' memory

inline constexpr uint32_t kMostId = 16, kMostValue = 128, kMostContext = 255;
inline constexpr Text kAll = u"$ALL", kAllSystems = u"$SYSTEM", kDefaultContext = u"$DEFAULT";

// The kinds of what a member or an assignment names. Any other number means a group, too.
inline constexpr int32_t kSingle = 1, kGroup = 2;

struct Key {
  Text system, id;
  bool operator==(const Key&) const = default;
  void Members(auto& visit) {
    visit(system, kMostId);
    visit(id, kMostId);
  }
};
struct KeyHash {
  size_t operator()(const Key& key) const {
    return std::hash<Text>()(key.system) * 31 + std::hash<Text>()(key.id);
  }
};

struct Entry {
  enum Type : int32_t { kBoolean = 1, kNumber, kCodes, kMoment };
  // Which of two values holds. The first rule takes true, the smaller, the common codes or the earlier one,
  // the second rule the opposite.
  enum Rule : int32_t { kFirstRule = 1, kSecondRule, kTakeDefault };

  Key key;
  int32_t type = 0;
  Text default_value, super_value;
  int32_t rule = 0;

  void Members(auto& visit) {
    key.Members(visit);
    visit(type);
    visit(default_value, kMostValue);
    visit(super_value, kMostValue);
    visit(rule);
  }
};

// A program ("$ALL" stands for all of its system), a group of programs, or a role.
struct Named {
  Key key;
  void Members(auto& visit) { key.Members(visit); }
};

struct User {
  Key key;  // without system, like the groups of users
  _ListHeaderS attributes = {};

  void Members(auto& visit) {
    visit(key.id, kMostId);
    visit(attributes);
  }
};

struct UserGroup {
  Key key;
  void Members(auto& visit) { visit(key.id, kMostId); }
};

struct Membership {
  Key group;
  int32_t kind = 0;
  Key member;
};
struct ProgramMembership : Membership {
  void Members(auto& visit) {
    group.Members(visit);
    visit(kind);
    member.Members(visit);
  }
};
struct UserMembership : Membership {
  void Members(auto& visit) {
    visit(group.id, kMostId);
    visit(kind);
    visit(member.id, kMostId);
  }
};

struct Function {
  Key key, entry_key;
  Text value;
  const Entry* entry = nullptr;

  void Members(auto& visit) {
    key.Members(visit);
    entry_key.Members(visit);
    visit(value, kMostValue);
  }
};

struct RoleFunction {
  Key role_key;
  Text function_id;  // the function's id in the role's system
  const Named* role = nullptr;
  const Function* function = nullptr;

  void Members(auto& visit) {
    role_key.Members(visit);
    visit(function_id, kMostId);
  }
};

// When and where an assignment holds. A number of -1 means any. Times lie on 1980-01-01.
struct Conditions {
  Text user_context, company, station;
  _DatePacketS first_day = {}, last_day = {}, first_time = {}, last_time = {};
  int32_t first_weekday = 0, last_weekday = 0, language = 0, engine = 0;
};

struct Assignment : Conditions {
  Key target;
  int32_t program_kind = 0, user_kind = 0;
  Key program;
  Text user, value;
  const Entry* entry = nullptr;  // one of `entry` and `role` is null
  const Named* role = nullptr;

  void Members(auto& visit) {
    target.Members(visit);
    visit(program_kind);
    program.Members(visit);
    visit(user_context, kMostContext);
    visit(user_kind);
    for (Text* text : {&user, &company, &station}) visit(*text, kMostId);
    for (_DatePacketS* day : {&first_day, &last_day}) visit(*day, kFldDate);
    for (_DatePacketS* time : {&first_time, &last_time}) visit(*time, kFldTime);
    for (int32_t* number : {&first_weekday, &last_weekday, &language, &engine}) visit(*number);
    visit(value, kMostValue);
  }
};

// Takes memory through the pair of functions that a host gave. Throws std::bad_alloc.
class HostMemory final : public std::pmr::memory_resource {
 public:
  HostMemory(ProtAllocFunc take, ProtFreeFunc give_back);

 private:
  void* do_allocate(size_t size, size_t) override;
  void do_deallocate(void* memory, size_t, size_t) override;
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  ProtAllocFunc take_;
  ProtFreeFunc give_back_;
};

// Keeps records in the order of reading. Of several with one key, Find returns the first.
template <class Record>
class KeyedList {
 public:
  explicit KeyedList(std::pmr::memory_resource* memory) : records(memory), index_(memory) {}
  Record& Add(const Record& record) {
    Record& added = records.emplace_back(record);
    index_.emplace(added.key, &added);
    return added;
  }
  Record* Find(const Key& key) const {
    const auto found = index_.find(key);
    return found == index_.end() ? nullptr : found->second;
  }

  std::pmr::deque<Record> records;

 private:
  std::pmr::unordered_map<Key, Record*, KeyHash> index_;
};

// The eleven lists. Every reference in them leads to a record of the same lists. Growing throws
// std::bad_alloc.
class Lists {
  HostMemory host_memory_;
  std::pmr::monotonic_buffer_resource memory_{&host_memory_};

 public:
  explicit Lists(const HostMemory& memory) : host_memory_(memory) {}
  ~Lists();

  Text Keep(std::u16string_view text);
  // These add a record. One that names something unknown is dropped, and they return false.
  bool Add(const ProgramMembership& membership);
  bool Add(const UserMembership& membership);
  bool Add(Function function);
  bool Add(RoleFunction function);
  bool Add(Assignment assignment, bool of_role);
  // Returns whether the key names both an entry and a role. The cache file can't tell which of the two an
  // assignment means.
  bool NamesEntryAndRole(const Key& key) const { return roles.Find(key) && entries.Find(key); }

  bool are_from_file = false;
  KeyedList<Entry> entries{&memory_};
  KeyedList<Named> programs{&memory_}, program_groups{&memory_};
  std::pmr::deque<ProgramMembership> program_memberships{&memory_};
  KeyedList<User> users{&memory_};
  KeyedList<UserGroup> user_groups{&memory_};
  std::pmr::deque<UserMembership> user_memberships{&memory_};
  KeyedList<Function> functions{&memory_};
  KeyedList<Named> roles{&memory_};
  std::pmr::deque<RoleFunction> role_functions{&memory_};
  std::pmr::deque<Assignment> assignments{&memory_};
};

// ---- The repository (repository.cpp). After a failure, which is shown, it returns kAlreadyShown.

ResultCode ReadFromRepository(_DbConnectS* connection, Lists& lists);
// Reads the stamp, which tells the version of the security tables. Returns false when it cannot be known.
bool ReadStamp(_DbConnectS* connection, _DatePacketS& stamp);

// ---- The cache file (cache_file.cpp)

// Reads the lists from a cache file. Returns false when there is no sound file with that stamp; a null stamp
// stands for any. The lists may hold a part of the file then.
bool ReadCacheFile(const char16_t* path, const _DatePacketS* stamp, Lists& lists);
// Writes the lists to a cache file. Returns false after a failure, when no file is wanted, and when another
// program has it open. A failure is shown.
bool WriteCacheFile(const char16_t* path, const _DatePacketS& stamp, Lists& lists);

}  // namespace security
