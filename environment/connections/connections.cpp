// Connections live in a catalog, in memory, or in a single record that the caller holds. Creating, reading
// and changing one is written once, over a source that knows where it lives.
#include "environment/connections/connections.h"

#include <algorithm>
#include <vector>

#include "environment/connections/catalog.h"
#include "environment/settings.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/clock.h"
#include "zqkrnl/db.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strdesc.h"
#include "zqkrnl/strquote.h"

namespace {

constexpr uint32_t kWrongPasswordDelay = 100;  // milliseconds

// ---- Sources

class Source {
 public:
  virtual ResultCode Load(const char16_t* name, _CatEntryS& entry) = 0;
  virtual bool IsTaken(const char16_t* name) = 0;  // by another entry than the loaded one
  // Stores the entry in place of the loaded one, or as a new one when none was loaded.
  virtual ResultCode Store(const _CatEntryS& entry) = 0;

 protected:
  ~Source() = default;
};

// Returns null when there is no entry of that name, or no data instance.
Wiped<_CatEntryS>* FindInMemory(const char16_t* name) {
  EnvironmentState* state = environment_states.Current();
  if (!state) return nullptr;
  const ConnectionName wanted(name);
  for (Wiped<_CatEntryS>& entry : state->connections) {
    if (wanted.Is(entry.connection_name)) return &entry;
  }
  return nullptr;
}

class MemorySource final : public Source {
 public:
  ResultCode Load(const char16_t* name, _CatEntryS& entry) override {
    loaded_ = FindInMemory(name);
    if (!loaded_) return kNotFound;
    entry = *loaded_;
    return kSuccess;
  }
  bool IsTaken(const char16_t* name) override {
    const _CatEntryS* found = FindInMemory(name);
    return found && found != loaded_;
  }
  ResultCode Store(const _CatEntryS& entry) override {
    if (!loaded_) return EnvCreateMemCatEntryF(&entry);
    *loaded_ = entry;
    return kSuccess;
  }

 private:
  _CatEntryS* loaded_ = nullptr;
};

class CatalogSource final : public Source {
 public:
  CatalogSource(int32_t descriptor, const _CatHeaderS& header) : descriptor_(descriptor), header_(header) {}

  ResultCode Load(const char16_t* name, _CatEntryS& entry) override {
    return EnvLocateCatEntryF(descriptor_, name, &header_, &entry, &loaded_);
  }
  bool IsTaken(const char16_t* name) override {
    uint32_t index;
    return EnvLocateCatEntryF(descriptor_, name, &header_, nullptr, &index) == kSuccess && index != loaded_;
  }
  ResultCode Store(const _CatEntryS& entry) override {
    const ResultCode result = loaded_ == kNone ? EnvAppendCatEntryF(descriptor_, &header_, &entry)
                                               : EnvUpdateCatEntryF(descriptor_, &header_, &entry, loaded_);
    return result == kEndOfFile ? kInputOutputError : result;
  }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;
  const int32_t descriptor_;
  _CatHeaderS header_;
  uint32_t loaded_ = kNone;
};

// A single record, whose entry is found by any name.
class RawSource final : public Source {
 public:
  RawSource(const CatalogKind& kind, ByteRoom record) : kind_(kind), record_(record) {}

  ResultCode Load(const char16_t*, _CatEntryS& entry) override { return DecodeRecord(kind_, record_, entry); }
  bool IsTaken(const char16_t*) override { return false; }
  ResultCode Store(const _CatEntryS& entry) override { return EncodeRecord(kind_, entry, record_.data()); }

 private:
  const CatalogKind& kind_;
  const ByteRoom record_;
};

// Callers tell in one of these three ways where a connection lives. `With` opens that source for a piece of
// work.

struct ByDescriptor {
  int32_t descriptor;
  bool in_memory;

  ResultCode With(auto work) const {
    if (in_memory) return work(MemorySource());
    _CatHeaderS header;
    if (!ReadCatalogHeader(descriptor, header)) return kEndOfFile;
    if (!HasSecret(KindOf(header)->secret())) return kBadParameter;
    return work(CatalogSource(descriptor, header));
  }
};

struct ByPath {
  const char16_t* path;
  bool in_memory;

  ResultCode With(auto work) const {
    if (in_memory) return work(MemorySource());
    OwnedDescriptor file;
    _CatHeaderS header;
    if (ResultCode result = OpenCatalog(path, {}, file, header)) return result;
    return work(CatalogSource(file, header));
  }
};

struct ByRecord {
  bool unicode, aes;
  const void* record;  // changed only by work that stores
  uint32_t size;

  ResultCode With(auto work) const {
    const CatalogKind* kind = KindOf(unicode, aes);
    if (!kind || !record || !HasSecret(kind->secret())) return kBadParameter;
    return work(RawSource(*kind, {static_cast<uint8_t*>(const_cast<void*>(record)), size}));
  }
};

// ---- Members

// The members of an entry up to its parameters. The fillers stand for the tag, and for the name of the DBMS
// with the driver's id.
constexpr const char16_t* kMemberNames[] = {
    u"",
    u"$ConnectionName",
    u"$Password",
    u"",
    u"$PasswordType",
    u"$UserCode",
    u"$ConnectionType",
    u"$Language",
    u"$MicroVltPath",
    u"$CompanyCode",
};
constexpr const char16_t* kMemberDescriptors[] = {
    u"FIX_B=1,0",
    u"STRING=1,16",
    u"STRING=0,40",
    u"FIX_B=52,0",
    u"ENUM_I=NoPassword:0,DBPassword:1,EntryPassword:2",
    u"STRING=0,16",
    u"ENUM_B=Data:1,Repository:2",
    u"ENUM_B=Default:0,French:1,English:2,Spanish:3,German:4,Italian:5",
    u"STRING=1,255",
    u"STRING=0,16",
};
constexpr uint32_t kMemberCount = std::size(kMemberNames);
static_assert(std::size(kMemberDescriptors) == kMemberCount);

bool IsParameter(const char16_t* name) {
  return !name || name[0] != u'$' || platform::EqualNoCase(name, u"$DrvId");
}

ResultCode ReadMember(const _CatEntryS& entry, const char16_t* name, char16_t* buffer, uint32_t size) {
  if (!buffer) return kBadParameter;
  if (IsParameter(name)) return DbParGetF(&entry, name, buffer, size);
  return StrGetStructMemberF(&entry, kMemberCount, kMemberNames, kMemberDescriptors, name, buffer, size);
}

// Writes members one at a time: given all at once, their descriptors would make the entry anew and lose the
// rest.
ResultCode WriteMember(_CatEntryS& entry, const char16_t* name, const char16_t* value) {
  if (!value) value = u"";
  if (IsParameter(name)) return DbParSetF(&entry, name, value);
  int32_t failed;
  return StrUpdateStructMemberF(&entry, sizeof entry, kMemberCount, kMemberNames, kMemberDescriptors, 1,
                                &name, &value, &failed);
}

// The names and values that a caller has listed or written as a parameter string, and where the index of the
// one that fails goes.
class Members {
 public:
  Members(const char16_t* const* names, const char16_t* const* values, uint32_t count, int32_t* failed)
      : names_(names), values_(values), count_(count), failed_(failed ? failed : &unwanted_) {
    *failed_ = -1;
    if (count > 0 && (!names || !values)) status_ = kBadParameter;
  }
  Members(const char16_t* parameters, int32_t* failed) : Members(nullptr, nullptr, 0, failed) {
    if (parameters && *parameters) status_ = Split(parameters);
  }
  ~Members() {
    if (!items_) return;
    explicit_bzero(items_[0], text_bytes_);  // a value may be a password
    MemFreeF(items_);
  }
  Members(const Members&) = delete;

  ResultCode status() const { return status_; }

  ResultCode BuildParameters(_CatEntryS& entry, uint32_t dbms) const {
    return DbParBuildF(entry.parameters, dbms, names_, values_, count_, failed_);
  }
  ResultCode WriteInto(_CatEntryS& entry) const {
    for (uint32_t i = 0; i < count_; ++i) {
      if (ResultCode result = WriteMember(entry, names_[i], values_[i])) return Fail(i, result);
    }
    return kSuccess;
  }

 private:
  ResultCode Fail(uint32_t index, ResultCode result) const {
    *failed_ = static_cast<int32_t>(index);
    return result;
  }

  ResultCode Split(const char16_t* parameters) {
    items_ = StrSplitWithChrPpsz(parameters, u';', 1, &count_);
    if (!items_) return kOutOfMemory;
    const char16_t* last = items_[count_ - 1];
    text_bytes_ = (last + platform::wcslen(last) - items_[0]) * sizeof(char16_t);
    for (uint32_t i = 0; i < count_; ++i) {
      const size_t equals = std::u16string_view(items_[i]).find(u'=');
      if (equals == std::u16string_view::npos) return Fail(i, kBadParameter);
      items_[i][equals] = 0;
      split_values_.push_back(items_[i] + equals + 1);
    }
    names_ = items_;
    values_ = split_values_.data();
    return kSuccess;
  }

  const char16_t *const *names_, *const *values_;
  uint32_t count_;
  int32_t unwanted_;
  int32_t* const failed_;
  ResultCode status_ = kSuccess;
  char16_t** items_ = nullptr;  // the parts of a parameter string, in one kernel block
  size_t text_bytes_ = 0;
  std::vector<const char16_t*> split_values_;
};

// ---- The three operations

struct NewConnection {
  const char16_t* name;
  uint32_t dbms, password_type;
  const char16_t *password, *user_code, *company_code;
  uint32_t language;
  const char16_t* micro_repository_paths;
  uint32_t connection_type;
};

// Copies a text into a member. Returns false when it is too long, since a part of a password or a path is of
// no use; only blanks at its end may go.
template <size_t Size>
bool Keeps(char16_t (&member)[Size], const char16_t* text) {
  CopyCut(member, TextOrEmpty(text));
  return TrimRight(TextOrEmpty(text)).size() < Size;
}

ResultCode Fill(_CatEntryS& entry, const NewConnection& connection, const Members& members) {
  if (connection.dbms >= std::size(kDbmsKinds)) return kBadParameter;
  entry = {};
  ConnectionName(connection.name).PutInto(entry);
  CopyCut(entry.dbms_name, kDbmsKinds[connection.dbms].name);
  CopyCut(entry.driver_id, kDbmsKinds[connection.dbms].driver_id);
  if (!Keeps(entry.password, connection.password) || !Keeps(entry.user_code, connection.user_code) ||
      !Keeps(entry.company_code, connection.company_code) ||
      !Keeps(entry.micro_repository_paths, connection.micro_repository_paths))
    return kBadParameter;
  entry.language = static_cast<uint8_t>(connection.language);
  entry.connection_type = static_cast<uint8_t>(connection.connection_type);
  entry.password_type = connection.password_type;
  return members.BuildParameters(entry, connection.dbms);
}

ResultCode Create(const auto& place, const NewConnection& connection, const Members& members) {
  if (members.status() != kSuccess) return members.status();
  return place.With([&](Source&& source) -> ResultCode {
    if (source.IsTaken(connection.name)) return kAlreadyExists;
    Wiped<_CatEntryS> entry;
    if (ResultCode result = Fill(entry, connection, members)) return result;
    return source.Store(entry);
  });
}

ResultCode CreateRaw(bool unicode, bool aes, const NewConnection& connection, const Members& members,
                     void** record, uint32_t* record_size) {
  if (!record || !record_size) return kBadParameter;
  *record = nullptr;
  *record_size = 0;
  RecordRoom room;
  if (ResultCode result = Create(ByRecord{unicode, aes, room.bytes, sizeof room.bytes}, connection, members))
    return result;
  *record = MemAllocP(sizeof room.bytes);
  if (!*record) return kOutOfMemory;
  std::memcpy(*record, room.bytes, sizeof room.bytes);
  *record_size = sizeof room.bytes;
  return kSuccess;
}

ResultCode LoadWithPassword(Source& source, const char16_t* name, const char16_t* password,
                            _CatEntryS& entry) {
  if (ResultCode result = source.Load(name, entry)) return result;
  if (OpensEntry(entry, password)) return kSuccess;
  explicit_bzero(&entry, sizeof entry);
  platform::Sleep(kWrongPasswordDelay);
  return kInvalidPassword;
}

ResultCode Read(const auto& place, const char16_t* name, const char16_t* password,
                const char16_t* const* members, char16_t* const* buffers, const uint32_t* sizes,
                uint32_t count) {
  if (count > 0 && (!members || !buffers || !sizes)) return kBadParameter;
  return place.With([&](Source&& source) {
    Wiped<_CatEntryS> entry;
    ResultCode result = LoadWithPassword(source, name, password, entry);
    for (uint32_t i = 0; i < count && result == kSuccess; ++i)
      result = ReadMember(entry, members[i], buffers[i], sizes[i]);
    return result;
  });
}

ResultCode Update(const auto& place, const char16_t* name, const char16_t* password, const Members& members) {
  if (members.status() != kSuccess) return members.status();
  return place.With([&](Source&& source) -> ResultCode {
    Wiped<_CatEntryS> entry;
    if (ResultCode result = LoadWithPassword(source, name, password, entry)) return result;
    const ConnectionName former(entry.connection_name);
    if (ResultCode result = members.WriteInto(entry)) return result;
    ConnectionName(entry.connection_name).PutInto(entry);
    if (!former.Is(entry.connection_name) && source.IsTaken(entry.connection_name)) return kAlreadyExists;
    return source.Store(entry);
  });
}

}  // namespace

bool OpensEntry(const _CatEntryS& entry, const char16_t* password) {
  if (entry.password_type != kEntryPassword) return true;
  return password && platform::EqualNoCase(TextIn(entry.password), password);
}

// ---- Entries in memory

ResultCode EnvLocateMemCatEntryF(const char16_t* name, _CatEntryS* entry) {
  const _CatEntryS* found = FindInMemory(name);
  if (!found) return kNotFound;
  if (entry) *entry = *found;
  return kSuccess;
}

ResultCode EnvCreateMemCatEntryF(const _CatEntryS* entry) {
  if (!entry) return kBadParameter;
  if (FindInMemory(entry->connection_name)) return kAlreadyExists;
  EnvironmentState* state = environment_states.Current();
  if (!state) return kOutOfMemory;
  try {
    ConnectionName(entry->connection_name).PutInto(state->connections.emplace_back(*entry));
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  }
  return kSuccess;
}

ResultCode EnvDeleteMemCatEntryF(const char16_t* name) {
  const _CatEntryS* found = FindInMemory(name);
  if (!found) return kNotFound;
  environment_states.Current()->connections.remove_if(
      [found](const _CatEntryS& entry) { return &entry == found; });
  return kSuccess;
}

uint32_t EnvGetMemCatEntryCountU() {
  const EnvironmentState* state = environment_states.Current();
  return state ? static_cast<uint32_t>(state->connections.size()) : 0;
}

ResultCode EnvGetNMemCatEntryF(uint32_t index, _CatEntryS* entry) {
  if (index >= EnvGetMemCatEntryCountU()) return kNotFound;
  if (entry) *entry = *std::next(environment_states.Current()->connections.begin(), index);
  return kSuccess;
}

// ---- Creating

ResultCode EnvFillCatEntryF(_CatEntryS* entry, const char16_t* name, uint32_t dbms, uint32_t password_type,
                            const char16_t* password, const char16_t* user_code, const char16_t* company_code,
                            uint32_t language, const char16_t* paths, uint32_t type,
                            const char16_t* const* names, const char16_t* const* values, uint32_t count,
                            int32_t* failed) {
  const Members members(names, values, count, failed);
  if (!entry || members.status() != kSuccess) return kBadParameter;
  return Fill(*entry, {name, dbms, password_type, password, user_code, company_code, language, paths, type},
              members);
}

ResultCode EnvCreateConnectionF(const char16_t* path, bool in_memory, const char16_t* name, uint32_t dbms,
                                uint32_t password_type, const char16_t* password, const char16_t* user_code,
                                const char16_t* company_code, uint32_t language, const char16_t* paths,
                                uint32_t type, const char16_t* const* names, const char16_t* const* values,
                                uint32_t count, int32_t* failed) {
  return Create(ByPath{NullWhenBlank(path), in_memory},
                {name, dbms, password_type, password, user_code, company_code, language, paths, type},
                Members(names, values, count, failed));
}

ResultCode EnvCreateConnectionUsingParamStrF(const char16_t* path, bool in_memory, const char16_t* name,
                                             uint32_t dbms, uint32_t password_type, const char16_t* password,
                                             const char16_t* user_code, const char16_t* company_code,
                                             uint32_t language, const char16_t* paths, uint32_t type,
                                             const char16_t* parameters, int32_t* failed) {
  return Create(ByPath{NullWhenBlank(path), in_memory},
                {name, dbms, password_type, password, user_code, company_code, language, paths, type},
                Members(parameters, failed));
}

ResultCode EnvCreateConnectionUsingParamStrIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                                uint32_t dbms, uint32_t password_type,
                                                const char16_t* password, const char16_t* user_code,
                                                const char16_t* company_code, uint32_t language,
                                                const char16_t* paths, uint32_t type,
                                                const char16_t* parameters, int32_t* failed) {
  return Create(ByDescriptor{descriptor, in_memory},
                {name, dbms, password_type, password, user_code, company_code, language, paths, type},
                Members(parameters, failed));
}

ResultCode EnvCreateRawConnectionF(bool unicode, bool aes, const char16_t* name, uint32_t dbms,
                                   uint32_t password_type, const char16_t* password,
                                   const char16_t* user_code, const char16_t* company_code, uint32_t language,
                                   const char16_t* paths, uint32_t type, const char16_t* const* names,
                                   const char16_t* const* values, uint32_t count, int32_t* failed,
                                   void** record, uint32_t* record_size) {
  return CreateRaw(unicode, aes,
                   {name, dbms, password_type, password, user_code, company_code, language, paths, type},
                   Members(names, values, count, failed), record, record_size);
}

ResultCode EnvCreateRawConnectionUsingParamStrF(bool unicode, bool aes, const char16_t* name, uint32_t dbms,
                                                uint32_t password_type, const char16_t* password,
                                                const char16_t* user_code, const char16_t* company_code,
                                                uint32_t language, const char16_t* paths, uint32_t type,
                                                const char16_t* parameters, int32_t* failed, void** record,
                                                uint32_t* record_size) {
  return CreateRaw(unicode, aes,
                   {name, dbms, password_type, password, user_code, company_code, language, paths, type},
                   Members(parameters, failed), record, record_size);
}

// ---- Reading

ResultCode EnvGetConnectionInfoF(const char16_t* path, bool in_memory, const char16_t* name,
                                 const char16_t* password, const char16_t* member, char16_t* buffer,
                                 uint32_t size) {
  if (buffer && size > 0) buffer[0] = 0;
  return Read(ByPath{NullWhenBlank(path), in_memory}, name, password, &member, &buffer, &size, 1);
}

ResultCode EnvGetConnectionInfoIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                    const char16_t* password, const char16_t* const* members,
                                    char16_t* const* buffers, const uint32_t* sizes, uint32_t count) {
  return Read(ByDescriptor{descriptor, in_memory}, name, password, members, buffers, sizes, count);
}

ResultCode EnvGetRawConnectionInfoF(bool unicode, bool aes, const void* record, uint32_t record_size,
                                    const char16_t* password, const char16_t* const* members,
                                    char16_t* const* buffers, const uint32_t* sizes, uint32_t count) {
  return Read(ByRecord{unicode, aes, record, record_size}, nullptr, password, members, buffers, sizes, count);
}

// ---- Changing

ResultCode EnvUpdateConnectionF(const char16_t* path, bool in_memory, const char16_t* name,
                                const char16_t* password, const char16_t* const* names,
                                const char16_t* const* values, uint32_t count, int32_t* failed) {
  return Update(ByPath{path, in_memory}, name, password, Members(names, values, count, failed));
}

ResultCode EnvUpdateConnectionIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                   const char16_t* password, const char16_t* const* names,
                                   const char16_t* const* values, uint32_t count, int32_t* failed) {
  return Update(ByDescriptor{descriptor, in_memory}, name, password, Members(names, values, count, failed));
}

ResultCode EnvUpdateConnectionUsingParamStrF(const char16_t* path, bool in_memory, const char16_t* name,
                                             const char16_t* password, const char16_t* parameters,
                                             int32_t* failed) {
  return Update(ByPath{path, in_memory}, name, password, Members(parameters, failed));
}

ResultCode EnvUpdateConnectionUsingParamStrIntF(int32_t descriptor, bool in_memory, const char16_t* name,
                                                const char16_t* password, const char16_t* parameters,
                                                int32_t* failed) {
  return Update(ByDescriptor{descriptor, in_memory}, name, password, Members(parameters, failed));
}

ResultCode EnvUpdateRawConnectionUsingParamStrF(bool unicode, bool aes, void* record, uint32_t record_size,
                                                const char16_t* password, const char16_t* parameters,
                                                int32_t* failed) {
  return Update(ByRecord{unicode, aes, record, record_size}, nullptr, password, Members(parameters, failed));
}

// ---- Connecting

_DbConnectS* EnvConnectToRawConnectionF(bool unicode, bool aes, const void* record, uint32_t record_size,
                                        const char16_t* password) {
  Wiped<_CatEntryS> entry;
  const ByRecord place{unicode, aes, record, record_size};
  if (place.With([&](Source&& source) { return source.Load(nullptr, entry); }) != kSuccess) return nullptr;
  const bool may_open =
      password ? OpensEntry(entry, password) : EnvCheckConnectionPwdF(nullptr, &entry, nullptr) == kSuccess;
  _DbConnectS* connection = may_open ? DbConnMakeH(&entry, password) : nullptr;
  if (!connection || DbConnLogOnF(connection) == kSuccess) return connection;
  Expect(DbConnCloseF(connection), Place(Module::ENVMAIN, 50));
  return nullptr;
}
