// Profiles. Who and which program is settled once, when a profile is loaded: groups and roles are resolved,
// and what applies is sorted by entry. A question then only compares the conditions of one entry's grants
// with the moment.
#include <algorithm>
#include <cstring>

#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "program/security/combining.h"
#include "program/security/security_block.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strquote.h"

using namespace security;

// Answers which value a security entry has, and whether a role is held, for one user in one
// program. ProtLoadProfileF fills `grants`, a map from the address of an entry or role to values
// and their conditions; a question then finds the record in the block's lists, describes the
// moment with Situation and lets Hold pick the grants. Map keys and conditions point into those
// lists, so a profile must not outlive them. A loaded profile stands both in its block and in the
// set of known handles, and both must change together. A returned value may lie in the profile
// itself and lasts only until the next question.
struct _ProfileS {
  struct Grant {
    // Points at the assignment in the block's lists, of which the conditions are a part.
    const Conditions* conditions;
    // A copy of its own, because Combine may change it while grants are collected. Empty in the
    // grants of a role.
    std::u16string value;
  };

  _ProfileS(const HostMemory& host_memory, _SecurityS* of) : memory(host_memory), block(of) {
    AttrInitListV(&own_attributes);
  }
  // Clears only the profile's own list. The list of a known user belongs to the block's lists and
  // stays.
  ~_ProfileS() { AttrDelAllAttrV(&own_attributes); }

  // Must stand before `grants`, which takes its memory from here: members are built in this order
  // and destroyed in the reverse one.
  HostMemory memory;
  _SecurityS* const block;
  std::u16string user, system, program;
  // The grants of each entry and role.
  std::pmr::unordered_map<const void*, std::pmr::vector<Grant>> grants{&memory};
  // Stays in use for the super user, who needs no record among the users.
  _ListHeaderS own_attributes;
  // Loading turns this to the list in the user's record, if the user is not the super user.
  _ListHeaderS* attributes = &own_attributes;
  std::u16string value;  // the last value that was returned
  void* wrappers[3] = {};
};

namespace {

constexpr uint32_t kMessageUndefinedEntry = 2168;
constexpr Text kSuperUser = u"$SUPERUSER", kEverybody = u"$EVERYBODY";
// In a rule, the number that leaves weekday, language or engine open.
constexpr int32_t kAny = -1;

_WrpClassS wrapper_class;

Text Trimmed(const char16_t* text) { return TrimRight(TextOrEmpty(text)); }

// The pointer is only looked up in the set of known handles and not followed, so a stale one is
// not read here.
_ProfileS* Live(_ProfileS* profile) { return ProtIsProfileHandleValidB(profile) ? profile : nullptr; }
// Only null stands for the current profile. A handle that is not null but unknown gives null and
// does not fall back.
_ProfileS* LiveOrCurrent(_ProfileS* profile) { return Live(profile ? profile : PrgGetCurProfileH()); }

// ---- Loading

using Keys = std::unordered_set<Key, KeyHash>;

// Returns all groups that hold the member, themselves or through others.
Keys GroupsOf(const Key& member, const auto& memberships) {
  // Leads from a group to the groups directly around it, so that the search below can climb from
  // the inside out.
  std::unordered_multimap<Key, Key, KeyHash> outer_groups;
  std::vector<Key> found;
  for (const Membership& row : memberships) {
    if (row.kind == kSingle && row.member == member) found.push_back(row.group);
    if (row.kind == kGroup) outer_groups.emplace(row.member, row.group);
  }
  Keys groups;
  // `found` holds the groups still to be climbed from. With a user in G1, G1 in G2 and G2 in G1,
  // it takes G1, then G2, then G1 again, which is dropped; the result is G1 and G2.
  while (!found.empty()) {
    const Key group = found.back();
    found.pop_back();
    // A group seen before is not climbed from again. Without this, groups that hold each other
    // would keep the loop going for ever.
    if (!groups.insert(group).second) continue;
    for (auto [outer, end] = outer_groups.equal_range(group); outer != end; ++outer)
      found.push_back(outer->second);
  }
  return groups;
}

// Tries the program itself, then the record for its whole system, then the one for all systems.
// Without `fall_back` the loop returns in its first round, with null for an unknown program.
const Named* FindProgram(const Lists& lists, const Key& program, bool fall_back) {
  for (const Key& key : {program, Key{program.system, kAll}, Key{kAllSystems, kAll}}) {
    const Named* found = lists.programs.Find(key);
    if (found || !fall_back) return found;
  }
  return nullptr;
}

// Tells whether two grants of an entry can be merged while loading. Those with a user context of
// their own are kept apart even if the contexts are equal, and are weighed only when a question is
// asked. Spans must agree exactly; overlapping is not enough.
bool AreSame(const Conditions& a, const Conditions& b) {
  auto same = [](const _DatePacketS& x, const _DatePacketS& y) { return std::memcmp(&x, &y, sizeof x) == 0; };
  return a.company == b.company && a.station == b.station && a.user_context == kDefaultContext &&
         b.user_context == kDefaultContext && same(a.first_day, b.first_day) &&
         same(a.last_day, b.last_day) && same(a.first_time, b.first_time) && same(a.last_time, b.last_time) &&
         a.first_weekday == b.first_weekday && a.last_weekday == b.last_weekday && a.language == b.language &&
         a.engine == b.engine;
}

// Keeps one grant for each set of conditions that AreSame can match, and merges a further value
// into it through Combine, with the earlier value as the one that is changed.
void GrantValue(_ProfileS& profile, const Entry& entry, const Conditions& conditions, Text value) {
  auto& grants = profile.grants[&entry];
  for (_ProfileS::Grant& grant : grants) {
    if (AreSame(*grant.conditions, conditions)) return Combine(entry, grant.value, std::u16string(value));
  }
  // The address of the conditions is kept, so the caller must pass a record of the lists and no
  // temporary.
  grants.push_back({&conditions, std::u16string(value)});
}

// Collects the user's grants for a program. `known_as` is the program itself, or what stands in for an
// unknown one.
void CollectGrants(_ProfileS& profile, const Lists& lists, const Key& user, const Key& program,
                   const Key& known_as) {
  const Keys user_groups = GroupsOf(user, lists.user_memberships);
  const Keys program_groups = GroupsOf(program, lists.program_memberships);
  // Sorted by role once, so that an assignment of a role need not search all rows again.
  std::unordered_map<const Named*, std::vector<const Function*>> functions;
  for (const RoleFunction& row : lists.role_functions) functions[row.role].push_back(row.function);

  auto is_for_user = [&](const Assignment& row) {
    if (row.user_kind == kSingle) return row.user == user.id;
    // User groups have no system, hence the empty first half of the key.
    return row.user == kEverybody || user_groups.contains({{}, row.user});
  };
  auto is_for_program = [&](const Assignment& row) {
    if (row.program_kind != kSingle) return program_groups.contains(row.program);
    return row.program == known_as || row.program == Key{known_as.system, kAll} ||
           row.program == Key{kAllSystems, kAll};
  };
  // Grants are added in the order of the assignments, and ValueOf later combines them in that
  // order.
  for (const Assignment& row : lists.assignments) {
    if (!is_for_user(row) || !is_for_program(row)) continue;
    if (row.entry) {
      GrantValue(profile, *row.entry, row, row.value);
      continue;
    }
    // A role has no value itself. Each of its functions grants one to an entry, under the
    // conditions of the role's assignment. A role without functions gets an empty list here and
    // grants nothing.
    for (const Function* function : functions[row.role])
      GrantValue(profile, *function->entry, row, function->value);
    // Kept under the role as well, so that ProtIsContextRoleAssignedB can find it. No merging is
    // needed, because there one grant that holds is enough.
    profile.grants[row.role].push_back({&row, {}});
  }
}

// ---- Questions

// Returns the situation that a question is about, with the present one for what is not given. It has the form
// of an assignment's conditions, but never means "any".
Conditions Situation(const char16_t* user_context, const char16_t* company, const char16_t* station,
                     const _DatePacketS* first_day, const _DatePacketS* last_day,
                     const _DatePacketS* first_time, const _DatePacketS* last_time, int32_t first_weekday,
                     int32_t last_weekday, int32_t language, int32_t engine) {
  _DatePacketS now;
  EnvGetCurDateV(0xFFFFFFFF, &now);
  // Day and time are split into two packets. 2024-01-31 08:30:00 gives the day 2024-01-31 at
  // 00:00:00 and the time 1980-01-01 at 08:30:00. RowTaker puts the times of rules on that same
  // day, so only the clock counts when they are compared.
  const _DatePacketS day = {now.year, now.month, now.day, 0, 0, 0};
  const _DatePacketS time = {1980, 1, 1, now.hour, now.minute, now.second};
  const uint32_t weekday = DatCnvDaysToDayOfWeekU(DatCnvYMDToDaysL(now.year, now.month, now.day));
  // Replaces only kProtCurrent; any other number is taken as it is given.
  auto given_or = [](int32_t given, auto current) {
    return given == kProtCurrent ? static_cast<int32_t>(current) : given;
  };
  // A missing user context becomes the default one, while company and station come from the
  // environment.
  return {user_context ? Text(user_context) : kDefaultContext,
          Trimmed(company ? company : EnvGetLoginCompanyCodePsz()),
          Trimmed(station ? station : EnvGetConsoleNamePsz()),
          first_day ? *first_day : day,
          last_day ? *last_day : day,
          first_time ? *first_time : time,
          last_time ? *last_time : time,
          given_or(first_weekday, weekday),
          given_or(last_weekday, weekday),
          given_or(language, EnvGetCurLangU()),
          given_or(engine, DbConnKindI(DbDataConnH()))};
}

bool FitsContext(Text pattern, Text context) {
  // The default context fits only itself, so a wildcard pattern does not take it in. This must be
  // settled before the pattern is matched.
  if (pattern == kDefaultContext || context == kDefaultContext) return pattern == context;
  // Only pointers are passed on, so both texts must end with a zero.
  return StrFindWildCharStringB(context.data(), pattern.data());
}

// Returns whether a rule's span holds the span that is asked about. One that ends before it begins goes over
// midnight, or over the end of the week.
bool HoldsSpan(auto first, auto last, auto from, auto until, auto in_order) {
  // For a rule from 22:00 to 06:00, a question about 23:00 to 23:30 has begun but seems to have
  // ended, and one about 05:00 to 05:30 is the other way round. Either half is enough, so both
  // fit; 12:00 to 12:30 has neither and is refused.
  const bool has_begun = in_order(first, from), has_not_ended = in_order(until, last);
  // Only a question that does not itself cross the end gets the looser test. 23:00 to 05:00 must
  // pass both halves, and does under a rule from 22:00 to 06:00.
  const bool goes_over_end = !in_order(first, last) && in_order(from, until);
  return goes_over_end ? has_begun || has_not_ended : has_begun && has_not_ended;
}

// A rule holds only if each of its conditions does, and the days asked about must lie wholly
// within its days. Days have no wrap-around, unlike times and weekdays.
bool Hold(const Conditions& rule, const Conditions& asked) {
  auto in_order = [](const _DatePacketS& a, const _DatePacketS& b) { return DatCmpDatePacketF(&a, &b) <= 0; };
  // The weekday test is left out only if both ends are open.
  const bool any_weekday = rule.first_weekday == kAny && rule.last_weekday == kAny;
  return (rule.company == kAll || rule.company == asked.company) &&
         (rule.station == kAll || rule.station == asked.station) &&
         FitsContext(rule.user_context, asked.user_context) && in_order(rule.first_day, asked.first_day) &&
         in_order(asked.last_day, rule.last_day) &&
         HoldsSpan(rule.first_time, rule.last_time, asked.first_time, asked.last_time, in_order) &&
         (any_weekday || HoldsSpan(rule.first_weekday, rule.last_weekday, asked.first_weekday,
                                   asked.last_weekday, std::less_equal())) &&
         (rule.language == kAny || rule.language == asked.language) &&
         (rule.engine == kAny || rule.engine == asked.engine);
}

// Gives an empty span for an entry or role without grants. The span looks into the profile's map,
// which stays unchanged once loading is done.
std::span<const _ProfileS::Grant> GrantsOf(const _ProfileS& profile, const void* entry_or_role) {
  const auto found = profile.grants.find(entry_or_role);
  return found == profile.grants.end() ? std::span<const _ProfileS::Grant>() : found->second;
}

const char16_t* ValueOf(_ProfileS& profile, const Entry& entry, const Conditions& asked) {
  // The super user's value depends on no conditions, and no grants were collected for this user.
  if (profile.user == kSuperUser) return entry.super_value.data();
  // Needed because `profile.value` still holds the answer to an earlier question, so its content
  // cannot tell whether a grant has been found.
  bool is_assigned = false;
  for (const _ProfileS::Grant& grant : GrantsOf(profile, &entry)) {
    if (!Hold(*grant.conditions, asked)) continue;
    // Lists without a common code stay without one; any other empty value gives way.
    const bool keeps_empty = entry.type == Entry::kCodes && entry.rule == Entry::kFirstRule;
    // With the values "" and "T", the empty one is replaced by "T". For codes under kFirstRule the
    // empty value stays and goes to Combine like any other.
    if (!is_assigned || (profile.value.empty() && !keeps_empty)) {
      profile.value = grant.value;
    } else {
      // Changes the profile's copy and not the grant, so the next question starts from the values
      // as loaded.
      Combine(entry, profile.value, grant.value);
    }
    is_assigned = true;
  }
  // The default is for an entry without a fitting grant. If a grant fits and its value is empty,
  // the answer is empty.
  return is_assigned ? profile.value.c_str() : entry.default_value.data();
}

// Returns the value of an entry; empty after a failure, which is shown.
const char16_t* ValueOrTell(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                            const char16_t* user_context) {
  const char16_t* value = nullptr;
  const ResultCode result = ProtGetUserContextAssignValF(profile, system, entry, user_context, &value);
  if (result == kSuccess) return value;
  if (result == kNotFound) {
    ShowMessage(kMessageUndefinedEntry, {entry});
  } else {
    ReportAndBreak(result, Place(Module::PROTMAIN, 20), u"Code=%i");
  }
  // An empty text instead of null lets callers compare or convert the result without a check: it
  // is not "T", and it counts as 0.
  return u"";
}

}  // namespace

// Fails with kNotFound if the block has no lists, or if the user or the program is unknown; the
// super user needs neither. `*loaded` is null after each failure. Loading the same names twice
// gives two profiles.
ResultCode ProtLoadProfileF(ProtAllocFunc allocate, ProtFreeFunc release, _SecurityS* block,
                            const char16_t* user, const char16_t* system, const char16_t* program,
                            uint32_t fall_back, _ProfileS** loaded) {
  if (loaded) *loaded = nullptr;
  if (!ProtIsSecurityHandleValidB(block)) return kBadHandle;
  if (!loaded) return kBadParameter;
  if (!block->lists) return kNotFound;
  const Lists& lists = *block->lists;
  const Key program_key = {Trimmed(system), Trimmed(program)};
  const bool is_super_user = Trimmed(user) == kSuperUser;
  User* known_user = lists.users.Find({{}, Trimmed(user)});
  const Named* known_program = FindProgram(lists, program_key, fall_back == 1);
  if (!is_super_user && (!known_user || !known_program)) return kNotFound;

  try {
    HostMemory memory(allocate, release);
    // The pointer owns the profile until it is registered, so an exception while grants are
    // collected deletes it again.
    std::unique_ptr<_ProfileS, void (*)(_ProfileS*)> profile(
        new (memory.allocate(sizeof(_ProfileS))) _ProfileS(memory, block), Delete<_ProfileS>);
    profile->user = NameOf(user, kMostId);
    profile->system = NameOf(system, kMostId);
    profile->program = NameOf(program, kMostId);
    if (!is_super_user) {
      profile->attributes = &known_user->attributes;
      // The program's own key serves for groups, the key that was found for single assignments;
      // with `fall_back` the two can differ.
      CollectGrants(*profile, lists, known_user->key, program_key, known_program->key);
    }
    // Room is made first, so that the last step cannot fail for want of memory after the profile
    // has been released from its owner. If adding the handle fails, the block does not yet know
    // the profile.
    block->profiles.reserve(block->profiles.size() + 1);
    CurrentHandles()->profiles.insert(profile.get());
    *loaded = block->profiles.emplace_back(profile.release());
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;  // the grant that is missing may be the one that refuses
  }
  return kSuccess;
}

// Takes the profile out of each place that could still lead to it before deleting it.
ResultCode ProtFreeProfileF(_ProfileS* profile) {
  if (!Live(profile)) return kBadHandle;
  // A null handle means the current profile, so it must not go on pointing at this one.
  if (profile == PrgGetCurProfileH()) PrgSetProfileHndV(nullptr);
  CurrentHandles()->profiles.erase(profile);
  std::erase(profile->block->profiles, profile);
  // The wrappers must let go while the profile still exists.
  WrpDetachFromWrapperV(&wrapper_class, profile->wrappers);
  Delete(profile);
  return kSuccess;
}

// The loop ends because freeing takes the first profile out of the block. That relies on each
// profile of the block being in the set of known handles too.
ResultCode ProtFreeAllProfileF(_SecurityS* block) {
  if (!ProtIsSecurityHandleValidB(block)) return kBadHandle;
  while (!block->profiles.empty()) ProtFreeProfileF(block->profiles.front());
  return kSuccess;
}

// Brings the names into key form before comparing. If the same names were loaded twice, the
// earlier profile is returned.
_ProfileS* ProtFindProfileH(_SecurityS* block, const char16_t* user, const char16_t* system,
                            const char16_t* program) {
  if (!ProtIsSecurityHandleValidB(block)) return nullptr;
  KeyText<kMostId> wanted_user, wanted_system, wanted_program;
  wanted_user.Set(user);
  wanted_system.Set(system);
  wanted_program.Set(program);
  for (_ProfileS* profile : block->profiles) {
    if (profile->user == wanted_user.text && profile->system == wanted_system.text &&
        profile->program == wanted_program.text)
      return profile;
  }
  return nullptr;
}

// An invalid block gives UINT32_MAX, to tell it from a block without profiles.
uint32_t ProtGetProfileCountU(_SecurityS* block) {
  return ProtIsSecurityHandleValidB(block) ? static_cast<uint32_t>(block->profiles.size()) : UINT32_MAX;
}

// Counts from 0 in the order of loading. Freeing a profile moves the later ones down, so a number
// is no lasting name.
_ProfileS* ProtGetNProfileH(_SecurityS* block, uint32_t n) {
  return ProtIsSecurityHandleValidB(block) && n < block->profiles.size() ? block->profiles[n] : nullptr;
}

// Takes any address, since it is only compared with the known ones.
bool ProtIsProfileHandleValidB(const void* profile) {
  const Handles* known = CurrentHandles();
  return known && known->profiles.contains(profile);
}

ResultCode ProtChkProfileF(_ProfileS* profile) { return Live(profile) ? kSuccess : kBadHandle; }
// The text belongs to the profile and ends with it.
const char16_t* ProtGetProfileUserIdPsz(_ProfileS* profile) {
  return Live(profile) ? profile->user.c_str() : nullptr;
}
const char16_t* ProtGetProfileSystemPsz(_ProfileS* profile) {
  return Live(profile) ? profile->system.c_str() : nullptr;
}
const char16_t* ProtGetProfileProgramPsz(_ProfileS* profile) {
  return Live(profile) ? profile->program.c_str() : nullptr;
}
// For a known user this is the list in the user's record, so profiles of the same user share it
// and a change shows in each.
_ListHeaderS* ProtGetAttrListP(_ProfileS* profile) { return Live(profile) ? profile->attributes : nullptr; }

// A null handle asks the current profile. Null pointers and kProtCurrent stand for the present
// situation, except that a null user context means the default one. The caller does not own the
// returned text and must copy it to keep it beyond the next question.
ResultCode ProtGetContextAssignValF(_ProfileS* handle, const char16_t* system, const char16_t* id,
                                    const char16_t* user_context, const char16_t* company,
                                    const char16_t* station, const _DatePacketS* first_day,
                                    const _DatePacketS* last_day, const _DatePacketS* first_time,
                                    const _DatePacketS* last_time, int32_t first_weekday,
                                    int32_t last_weekday, int32_t language, int32_t engine,
                                    const char16_t** value) {
  if (!value) return kBadParameter;
  *value = nullptr;
  _ProfileS* profile = LiveOrCurrent(handle);
  if (!profile) return kBadHandle;
  // The record in the block's lists is needed because its address is the key to the grants.
  const Entry* entry = profile->block->lists->entries.Find({TextOrEmpty(system), TextOrEmpty(id)});
  // Says that the entry is not defined. A defined entry without grants succeeds and gives its
  // default.
  if (!entry) return kNotFound;
  *value = ValueOf(*profile, *entry,
                   Situation(user_context, company, station, first_day, last_day, first_time, last_time,
                             first_weekday, last_weekday, language, engine));
  return kSuccess;
}

ResultCode ProtGetUserContextAssignValF(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                        const char16_t* user_context, const char16_t** value) {
  return ProtGetContextAssignValF(profile, system, entry, user_context, nullptr, nullptr, nullptr, nullptr,
                                  nullptr, nullptr, kProtCurrent, kProtCurrent, kProtCurrent, kProtCurrent,
                                  value);
}

ResultCode ProtGetAssignValF(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                             const char16_t** value) {
  return ProtGetUserContextAssignValF(profile, system, entry, nullptr, value);
}

// Only exactly "T" counts as true. A failure is shown to the user and counts as false.
bool ProtIsUserContextAssignValTrueB(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                     const char16_t* user_context) {
  return Text(ValueOrTell(profile, system, entry, user_context)) == u"T";
}

// Asks for a usable profile first, so that without one the answer is false and no message appears.
bool ProtIsAssignValTrueB(_ProfileS* profile, const char16_t* system, const char16_t* entry) {
  return LiveOrCurrent(profile) && ProtIsUserContextAssignValTrueB(profile, system, entry, nullptr);
}

// Reads the text as a 64-bit number and cuts it to 32 bits. Text without a number gives 0, as does
// a failure, which is shown.
int32_t ProtGetUserContextAssignValNumL(_ProfileS* profile, const char16_t* system, const char16_t* entry,
                                        const char16_t* user_context) {
  return static_cast<int32_t>(platform::_wtoi64(ValueOrTell(profile, system, entry, user_context)));
}

int32_t ProtGetAssignValNumL(_ProfileS* profile, const char16_t* system, const char16_t* entry) {
  return ProtGetUserContextAssignValNumL(profile, system, entry, nullptr);
}

// Is true if one assignment of the role holds in the situation. For the super user it is false,
// because no grants are collected when that profile is loaded.
bool ProtIsContextRoleAssignedB(_ProfileS* handle, const char16_t* system, const char16_t* id,
                                const char16_t* user_context, const char16_t* company,
                                const char16_t* station, const _DatePacketS* first_day,
                                const _DatePacketS* last_day, const _DatePacketS* first_time,
                                const _DatePacketS* last_time, int32_t first_weekday, int32_t last_weekday,
                                int32_t language, int32_t engine) {
  const _ProfileS* profile = LiveOrCurrent(handle);
  if (!profile) return false;
  const Conditions asked = Situation(user_context, company, station, first_day, last_day, first_time,
                                     last_time, first_weekday, last_weekday, language, engine);
  // An unknown role is no error; it has no grants, so the answer is false.
  const Named* role = profile->block->lists->roles.Find({TextOrEmpty(system), TextOrEmpty(id)});
  return std::ranges::any_of(GrantsOf(*profile, role),
                             [&](const _ProfileS::Grant& grant) { return Hold(*grant.conditions, asked); });
}

// Refuses a null profile, where ProtIsContextRoleAssignedB would turn to the current one.
bool ProtIsRoleAssignedB(_ProfileS* profile, const char16_t* system, const char16_t* role) {
  return profile &&
         ProtIsContextRoleAssignedB(profile, system, role, nullptr, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr, kProtCurrent, kProtCurrent, kProtCurrent, kProtCurrent);
}

// Registers for the one class that is shared by the wrappers of all profiles.
void ProtRegisterProfWrapperV(uint32_t kind, decltype(WrapperCallbacks::create) create, void (*detach)(void*),
                              void (*add_reference)(void*), void (*release)(void*)) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* ProtGetProfWrapperObjP(_ProfileS* profile, uint32_t kind) {
  return Live(profile) ? WrpGetWrapperObjP(profile, &wrapper_class, kind, profile->wrappers) : nullptr;
}
