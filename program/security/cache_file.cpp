// The security cache file: a micro-repository file (zqkrnl/filevlt.h) whose date is the repository's stamp.
// Its body holds the eleven lists, each as a u32 count and the records' members:
//
//   text   u32 length, characters     number   i32     date   packet     attributes   as zqkrnl/attr.h
#include <algorithm>
#include <memory>

#include "environment/files/checked_reader.h"
#include "fields/loading/whole_load.h"
#include "foundation/errors/internal_error.h"
#include "platform/files.h"
#include "program/security/lists.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"

namespace security {
namespace {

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

  // Reads a section, and hands each record to `take`, which returns false for one that the writer cannot have
  // written.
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

// Writes records, member by member. The file remembers a failed write, and tells it at its end.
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
  void Sections(auto&... lists) { (Section(lists), ...); }

  _BufFileS* file;
};

ResultCode WriteWhole(OpenFile file, const _DatePacketS& stamp, Lists& lists) {
  FileWriteMVltHeaderF(file.get(), &stamp, kMVltSecuritySignature);
  SectionWriter{file.get()}.Sections(
      lists.entries.records, lists.programs.records, lists.program_groups.records, lists.program_memberships,
      lists.users.records, lists.user_groups.records, lists.user_memberships, lists.functions.records,
      lists.roles.records, lists.role_functions, lists.assignments);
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
  return reader.IsSound();
}

bool WriteCacheFile(const char16_t* path, const _DatePacketS& stamp, Lists& lists) {
  auto is_ambiguous = [&](const Assignment& assignment) {
    return lists.NamesEntryAndRole(assignment.target);
  };
  if (!*path || std::ranges::any_of(lists.assignments, is_ambiguous)) return false;

  uint32_t system_error = 0;
  OpenFile file(FileOpenFileExH(path, kFileCreate | kFileCompressed, &system_error));
  if (!file && FileTraceMVltErrorF(system_error, path) == kSuccess) return false;
  if (file && WriteWhole(std::move(file), stamp, lists) == kSuccess) return true;
  if (!system_error) {
    FileTraceMVltErrorF(kSystemDriveFull, path);
    platform::DeleteFileW(path);
  }
  WholeLoad::TellNotWritten(path);
  return false;
}

}  // namespace security
