// The security cache file: a micro-repository file (zqkrnl/filevlt.h) whose date is the repository's stamp.
// Its body holds the eleven lists, each as a u32 count and the records' members:
//
//   text   u32 length, characters        number   i32        date   packet        attributes   as
//   zqkrnl/attr.h
//
// A u64 checksum of all that follows them. Other writers may leave it out, and other readers stop before it.
#include <algorithm>
#include <memory>

#include "environment/files/checked_reader.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "platform/files.h"
#include "program/security/lists.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"

namespace security {
namespace {

constexpr uint32_t kMessageFileNotWritten = 26;
constexpr uint32_t kSystemDriveFull = 112;

struct FileCloser {
  void operator()(_BufFileS* file) const { FileCloseFileF(file); }
};
using OpenFile = std::unique_ptr<_BufFileS, FileCloser>;

class SectionReader {
 public:
  SectionReader(_BufFileS* file, Lists& lists) : file_(file), reader_(file), lists_(lists) {}
  bool IsSound() const { return static_cast<bool>(reader_); }

  void operator()(Text& text, uint32_t most) {
    char16_t characters[kMostContext];
    const auto length = reader_.Number<uint32_t>();
    if (length > most) reader_.Fail(kBadRecord);
    text = lists_.Keep({characters, reader_.Block(characters, length * sizeof(char16_t)) ? length : 0});
  }
  void operator()(int32_t& number) { number = reader_.Number<int32_t>(); }
  void operator()(_DatePacketS& packet, _FldTypeE) { reader_.Block(&packet, sizeof packet); }
  void operator()(_ListHeaderS& attributes) {
    AttrInitListV(&attributes);
    if (reader_) reader_.Fail(AttrLoadListFromUVltF(file_, &attributes));
  }

  // `take` answers false for a record that the writer cannot have written.
  template <class Record>
  void Section(auto take) {
    for (uint32_t count = reader_.Count(sizeof(uint32_t)); count > 0 && reader_; --count) {
      Record record;
      record.Members(*this);
      if (!take(record)) reader_.Fail(kBadRecord);
    }
  }
  template <class Record>
  void Into(KeyedList<Record>& list) {
    Section<Record>([&](const Record& record) { return &list.Add(record); });
  }
  template <class Record>
  void Referring() {
    Section<Record>([&](const Record& record) { return lists_.Add(record); });
  }

 private:
  _BufFileS* const file_;
  CheckedReader reader_;
  Lists& lists_;
};

// The file remembers a failed write, and tells it at its end.
struct SectionWriter {
  void operator()(Text& text, uint32_t) {
    Count(text.size());
    FileWriteNByteF(file, text.data(), static_cast<uint32_t>(text.size() * sizeof(char16_t)));
  }
  void operator()(int32_t& number) { FileWriteNByteF(file, &number, sizeof number); }
  void operator()(_DatePacketS& packet, _FldTypeE) { FileWriteNByteF(file, &packet, sizeof packet); }
  void operator()(_ListHeaderS& attributes) { AttrSaveListToUVltF(file, &attributes); }

  void Count(size_t size) {
    const auto count = static_cast<uint32_t>(size);
    FileWriteNByteF(file, &count, sizeof count);
  }
  void Section(auto& records) {
    Count(records.size());
    for (auto& record : records) record.Members(*this);
  }

  _BufFileS* file;
};

// A damaged text may still be one, and the assignment that refuses a right then somebody else's.
struct Checksum {
  void operator()(Text text, uint32_t = 0) {
    Add(text.size());
    for (char16_t character : text) Add(character);
  }
  void operator()(int32_t number) { Add(static_cast<uint32_t>(number)); }
  void operator()(const _DatePacketS& packet, _FldTypeE) {
    for (uint16_t part : {packet.year, packet.month, packet.day, packet.hour, packet.minute, packet.second})
      Add(part);
  }
  void operator()(const _ListHeaderS& attributes) {
    for (_AttrS* next = AttrGetNAttrH(&attributes, 0); next; next = AttrGetNextH(next)) {
      (*this)(AttrGetNamePsz(next));
      (*this)(AttrGetValPsz(next));
    }
  }
  void Section(auto& records) {
    Add(records.size());
    for (auto& record : records) record.Members(*this);
  }

  void Add(uint64_t part) { value = (value ^ part) * 0x100000001B3; }  // FNV-1a, by units
  uint64_t value = 0xCBF29CE484222325;
};

void ForEachSection(Lists& lists, auto visit) {
  visit(lists.entries.records);
  visit(lists.programs.records);
  visit(lists.program_groups.records);
  visit(lists.program_memberships);
  visit(lists.users.records);
  visit(lists.user_groups.records);
  visit(lists.user_memberships);
  visit(lists.functions.records);
  visit(lists.roles.records);
  visit(lists.role_functions);
  visit(lists.assignments);
}

uint64_t ChecksumOf(Lists& lists) {
  Checksum checksum;
  ForEachSection(lists, [&](auto& records) { checksum.Section(records); });
  return checksum.value;
}

ResultCode WriteWhole(OpenFile file, const _DatePacketS& stamp, Lists& lists) {
  FileWriteMVltHeaderF(file.get(), &stamp, kMVltSecuritySignature);
  SectionWriter writer{file.get()};
  ForEachSection(lists, [&](auto& records) { writer.Section(records); });
  const uint64_t checksum = ChecksumOf(lists);
  FileWriteNByteF(file.get(), &checksum, sizeof checksum);
  const ResultCode result = FileWriteMVltTrailerF(file.get(), &stamp, kMVltSecuritySignature);
  const ResultCode closing = FileCloseFileF(file.release());
  return result ? result : closing;
}

}  // namespace

bool ReadCacheFile(const char16_t* path, const _DatePacketS* stamp, Lists& lists) {
  uint32_t system_error = 0;
  const OpenFile file(FileOpenFileExH(path, kFileRead | kFileCompressed, &system_error));
  if (!file) FileTraceMVltErrorF(system_error, path);
  if (!file || FileCheckMVltFileF(file.get(), stamp, kMVltSecuritySignature) != kSuccess) return false;

  SectionReader reader(file.get(), lists);
  reader.Into(lists.entries);
  reader.Into(lists.programs);
  reader.Into(lists.program_groups);
  reader.Referring<ProgramMembership>();
  reader.Into(lists.users);
  reader.Into(lists.user_groups);
  reader.Referring<UserMembership>();
  reader.Referring<Function>();
  reader.Into(lists.roles);
  reader.Referring<RoleFunction>();
  reader.Section<Assignment>([&](const Assignment& assignment) {
    return !lists.NamesEntryAndRole(assignment.target) &&
           lists.Add(assignment, !lists.entries.Find(assignment.target));
  });
  if (!reader.IsSound()) return false;
  uint64_t checksum;
  return FileReadNByteF(file.get(), &checksum, sizeof checksum) != kSuccess || checksum == ChecksumOf(lists);
}

ResultCode WriteCacheFile(const char16_t* path, const _DatePacketS& stamp, Lists& lists, bool& written) {
  written = false;
  auto is_ambiguous = [&](const Assignment& assignment) {
    return lists.NamesEntryAndRole(assignment.target);
  };
  if (!*path || std::ranges::any_of(lists.assignments, is_ambiguous)) return kSuccess;

  uint32_t system_error = 0;
  OpenFile file(FileOpenFileExH(path, kFileCreate | kFileCompressed, &system_error));
  ResultCode result;
  if (!file) {
    result = FileTraceMVltErrorF(system_error, path);
  } else if ((result = WriteWhole(std::move(file), stamp, lists)) != kSuccess) {
    FileTraceMVltErrorF(kSystemDriveFull, path);
    platform::DeleteFileW(path);
  } else {
    written = true;
  }
  if (result != kSuccess) ShowMessage(kMessageFileNotWritten, {path});
  return result;
}

}  // namespace security
