// Micro-repository files: their names, their frame, and their way from one folder to the others.
//
// Nobody reads a half-written one: while it is written or copied to, it is shared with nobody, and a file
// that was left unfinished lacks its trailer.
#include <algorithm>
#include <cerrno>
#include <optional>
#include <span>

#include "environment/files/buffered_file.h"
#include "environment/files/paths.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/runtime_files.h"
#include "platform/sharing.h"
#include "resources/messages.h"
#include "siblings/trace.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/env.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/wutpath.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kFolderMissing = Place(Module::FILEMAIN, 8);
constexpr uint32_t kHomeFolderMissing = Place(Module::FILEMAIN, 9);
constexpr uint32_t kPropagationFolderMissing = Place(Module::FILEMAIN, 14);
constexpr uint32_t kNoTraceChannel = Place(Module::FILEMAIN, 20);
constexpr uint32_t kNameLeavesFolder = Place(Module::FILEMAIN, 101);
constexpr uint32_t kPathTooLong = Place(Module::FILEMAIN, 102);
constexpr uint32_t kPropagationPathTooLong = Place(Module::FILEMAIN, 103);

// ---- Folders and names

constexpr size_t kMostSystemLength = 15;
constexpr size_t kMostPropagatedLength = 255;

std::optional<Text> FolderOfList(Text paths, uint32_t number) {
  if (paths.empty()) return std::nullopt;
  for (; number > 0; --number) {
    const size_t separator = paths.find(u';');
    if (separator == Text::npos) return std::nullopt;
    paths.remove_prefix(separator + 1);
  }
  return paths.substr(0, paths.find(u';'));
}

std::u16string EndedWithBackslash(Text folder) {
  return std::u16string(folder).append(!folder.ends_with(u'\\'), u'\\');
}

Text DriveOf(Text path) { return path.substr(0, path.size() >= 2 && path[1] == u':' ? 2 : 0); }

// Completes a path from the home folder. The result may have any length.
std::u16string Completed(Text home, Text path) {
  if (!DriveOf(path).empty() || path.starts_with(u"\\\\") || path.starts_with(u"//"))
    return std::u16string(path);
  if (path.starts_with(u'\\')) return std::u16string(DriveOf(home)).append(path);
  std::u16string completed(FolderOf(home));
  if (completed.empty() || !IsPathSeparator(completed.back())) completed += u'\\';
  return completed.append(path.substr(path.starts_with(u'/')));
}

// Returns the full path of one folder of the list. When it or the home folder is missing, that is reported.
std::optional<std::u16string> CompletedFolderOfList(const char16_t* paths, uint32_t number, uint32_t place) {
  const auto folder = FolderOfList(TextOrEmpty(paths), number);
  const char16_t* home = nullptr;
  if (!Expect(folder ? kSuccess : kNotFound, place)) return std::nullopt;
  if (!Expect(EnvGetEntryValF(nullptr, kEnvHomeFolder, &home), kHomeFolderMissing)) return std::nullopt;
  const std::u16string ended = EndedWithBackslash(TrimRight(*folder));
  // Where the home folder is a path of the host, so is the default folder, and such a path is complete.
  return TextOrEmpty(home).starts_with(u'/') && ended.starts_with(u'/') ? ended
                                                                        : Completed(TextOrEmpty(home), ended);
}

// Returns whether a name from the repository or the host would be more than one name in a path.
bool LeavesFolder(Text name) {
  name = TrimRight(name);
  return name == u"." || name == u".." || std::ranges::any_of(name, [](char16_t c) {
           return IsPathSeparator(c) || c == u':' || c < 0x20 || (c >= 0x7F && c < 0xA0);
         });
}

char16_t ExtensionLetter(uint32_t kind, uint32_t sub_kind) {
  switch (kind) {
    case kMVltModule:
      return sub_kind < 4 ? u"SGMV"[sub_kind] : u'M';
    case kMVltProgram:
      return u'P';
    case kMVltKindR:
      return u'R';
    default:
      return 0;
  }
}

std::u16string WithExtension(Text name, uint32_t kind, uint32_t sub_kind) {
  std::u16string file_name(name);
  if (const char16_t letter = ExtensionLetter(kind, sub_kind))
    file_name += {u'.', letter, u'0', static_cast<char16_t>(u'0' + EnvGetCurLangU()), u'u'};
  return file_name;
}

// ---- The frame

struct FileHeader {
  char16_t signature[12];
  _DatePacketS date;
};
static_assert(sizeof(FileHeader) == 36 && offsetof(FileHeader, date) == 24);

constexpr uint32_t kErrorCorrupted = 13;

// Writes a piece of the frame. Unlike other direct writes this returns kDestinationFull when the buffer
// cannot be written.
ResultCode WriteFramePiece(_BufFileS* file, const void* data, uint32_t size) {
  if (ResultCode result = FileFlushAndResetF(file)) return result;
  return FileWriteNUncompressedByteF(file, data, size);
}

// ---- Copies

constexpr uint32_t kCopyBufferSize = 128 * 1024;

int32_t WriteFailure() { return errno == ENOSPC ? kCopyDriveFull : kCopyWriteFailed; }

int32_t CopyContent(int from, int to, void* buffer) {
  platform::CopyWhatTheHostCan(from, to);
  while (const int count = platform::_read(from, buffer, kCopyBufferSize)) {
    if (count < 0) return errno == EBADF ? kCopySourceRefused : kCopyReadFailed;
    const int written = platform::_write(to, buffer, count);
    if (written != count) return written < 0 ? WriteFailure() : kCopyDriveFull;
  }
  return 0;
}

int32_t CopyToNewFile(int from, const char16_t* destination, void* buffer) {
  using namespace platform;
  const int to = _wsopen(destination, _O_WRONLY | _O_CREAT | _O_TRUNC, _SH_DENYRW);
  if (to < 0 && errno != EACCES) return kCopyNoFolder;
  if (to < 0) return _waccess_s(destination, 0) == 0 ? kCopyDestinationInUse : kCopyNoRights;
  const int32_t result = CopyContent(from, to, buffer);
  return _close(to) != 0 && result == 0 ? WriteFailure() : result;
}

int32_t Copy(const char16_t* source, const char16_t* destination, bool keep_date, void* buffer) {
  using namespace platform;
  const int from = _wsopen(source, _O_RDONLY, _SH_DENYWR);
  if (from < 0)
    return errno == ENOENT ? int32_t{kNotFound} : errno == EACCES ? kCopySourceRefused : kCopyReadFailed;
  int32_t result = CopyToNewFile(from, destination, buffer);
  if (result == 0 && keep_date) {
    FileStatus status;
    if (_wstat(source, status) != 0 || _wutime(destination, status.write, status.write) != 0)
      result = kCopyDateNotSet;
  }
  _close(from);
  return result;
}

// Builds the file's path in one folder of the list. Reports and returns kNotFound or kBufferTooShort when
// there is none.
ResultCode PathInFolder(Text name, const char16_t* paths, uint32_t number, std::u16string& path) {
  const auto folder = CompletedFolderOfList(paths, number, kPropagationFolderMissing);
  if (!folder) return kNotFound;
  path = *folder;
  path += name.substr(name.starts_with(u'\\'));
  if (path.size() <= kMostPropagatedLength) return kSuccess;
  ReportAndBreak(kBufferTooShort, kPropagationPathTooLong);
  return kBufferTooShort;
}

int32_t CopyAndTell(const char16_t* source, const char16_t* destination) {
  const int32_t result = FileCopyFileF(source, destination, true);
  // Another program is writing the source anew, and will copy it then.
  if (result == kCopySourceRefused && platform::GetLastError() == platform::kErrorSharingViolation)
    return result;
  if (result != kCopyDriveFull) return FileTracePropagationErrorV(result, source, destination);
  platform::_wremove(destination);
  FileTracePropagationErrorV(result, source, destination);
  return 0;
}

// ---- Traces

struct ErrorText {
  int64_t code;
  const char16_t* text;
};

constexpr ErrorText kCopyErrors[] = {
    {kNotFound, u"The source file does not exist."},
    {kCopySourceRefused, u"The source file exists but cannot be opened."},
    {kCopyReadFailed, u"\"I/O\" error while reading from source file."},
    {kCopyNoFolder, u"The destination directory does not exist."},
    {kCopyNoRights, u"Insufficient rights to create destination file."},
    {kCopyWriteFailed, u"\"I/O\" error while writting to destination file."},
    {kCopyDriveFull, u"Destination drive is full."},
    {kCopyDateNotSet, u"Unable to change date of destination file."},
};

constexpr ErrorText kSystemErrors[] = {
    {platform::kErrorPathNotFound, u"The directory does not exist."},
    {platform::kErrorAccessDenied, u"Insufficient rights to read or write file."},
    {kErrorCorrupted, u"The file is corrupted."},
    {platform::kErrorDiskFull, u"Destination drive is full."},
};

const char16_t* TextOf(std::span<const ErrorText> errors, int64_t code) {
  const auto found = std::ranges::find(errors, code, &ErrorText::code);
  return found == errors.end() ? nullptr : found->text;
}

void TraceError(const char16_t* format, FormatArguments arguments) {
  siblings::TraceChannel* channel = nullptr;
  const ResultCode opened = siblings::TraceOpenChannelF(u"General\\MicroVlt", 1, 0, 1, &channel);
  if (opened != kAlreadyExists) Expect(opened, kNoTraceChannel);
  if (!siblings::TraceIsEnabled(channel)) return;

  char16_t computer[17] = {}, message[512];
  platform::GetComputerNameW(computer, std::size(computer));
  FormatInto(message, format, arguments);
  siblings::TraceWriteV(channel, 1, u"File error. User : %s. Computer : %s. Message : %s\n",
                        {EnvGetLoginUsrCodePsz(), computer, message});
}

}  // namespace

// ---- Folders and names

uint32_t FileGetNbOfPathInMPathU(const char16_t* paths) {
  const Text list = TextOrEmpty(paths);
  return list.empty() ? 0 : std::ranges::count(list, u';') + 1;
}

ResultCode FileExtractPathFromMPathF(const char16_t* paths, uint32_t number, uint32_t most,
                                     char16_t* folder) {
  const auto found = FolderOfList(TextOrEmpty(paths), number);
  if (!found) return kNotFound;
  const std::u16string ended = EndedWithBackslash(*found);
  if (ended.size() > most) return kBufferTooShort;
  CopyCut(folder, ended.size() + 1, ended);
  return kSuccess;
}

void FileCompleteMVltPathV(const char16_t* home_folder, char16_t* path) {
  if (!CopyPath(path, kMostPathLength, Completed(TextOrEmpty(home_folder), TextOrEmpty(path))))
    ReportAndBreak(kBufferTooShort, kPathTooLong);
}

void FileExBuildMicroVltFileNameV(_DbConnectS* connection, const char16_t* system, const char16_t* name,
                                  uint32_t sub_kind, uint32_t kind, uint32_t folder_number, bool name_only,
                                  char16_t* path) {
  const std::u16string system_folder(TrimRight(TextOrEmpty(system)).substr(0, kMostSystemLength));
  const Text base_name = kind == kMVltSecurity ? u"TALVIK32.DAU" : TrimRight(TextOrEmpty(name));
  if (LeavesFolder(TextOrEmpty(system)) || LeavesFolder(system_folder) || LeavesFolder(base_name)) {
    path[0] = 0;
    return ReportAndBreak(kBadParameter, kNameLeavesFolder);
  }

  std::u16string folder;
  if (!name_only)
    folder =
        CompletedFolderOfList(EnvGetMicroVltDirPsz(connection), folder_number, kFolderMissing).value_or(u"");
  if (IniReadPrivateProfileIntU(nullptr, u"AddVersionToMVltPath", 0) == 1) folder += u"8.00F Fix 1\\";
  folder += u"ZQWIN64\\";
  if (!system_folder.empty()) folder += system_folder + u'\\';

  if (!CopyPath(path, kPathSize, folder + WithExtension(base_name, kind, sub_kind)))
    return ReportAndBreak(kBufferTooShort, kPathTooLong);
  if (!name_only) WutMakeDirF(folder.c_str());
}

void FileBuildMicroVltFileNameV(const char16_t* system, const char16_t* name, uint32_t sub_kind,
                                uint32_t kind, uint32_t folder_number, bool name_only, char16_t* path) {
  FileExBuildMicroVltFileNameV(nullptr, system, name, sub_kind, kind, folder_number, name_only, path);
}

// ---- The frame

ResultCode FileWriteMVltHeaderF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature) {
  FileHeader header{{}, *date};
  CopyCut(header.signature, TextOrEmpty(signature));
  return WriteFramePiece(file, &header, sizeof header);
}

ResultCode FileWriteMVltTrailerF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature) {
  if (ResultCode result = WriteFramePiece(file, signature, TextOrEmpty(signature).size() * sizeof(char16_t)))
    return result;
  return FileSetFileDateF(file, date);
}

ResultCode FileCheckMVltFileF(_BufFileS* file, const _DatePacketS* date, const char16_t* signature) {
  const Text expected = TextOrEmpty(signature);
  FileHeader header;
  if (FileReadNUncompressedByteF(file, &header, sizeof header) != kSuccess) return kFileNotFound;
  if (date && DatCmpDatePacketF(date, &header.date) != 0) return kFileNotFound;
  const Text field(header.signature, std::size(header.signature));
  if (field.substr(0, field.find(u'\0')) != expected) return kFileNotFound;

  char16_t trailer[std::size(header.signature)];
  const uint32_t size = FileGetSizeUl(file), trailer_size = expected.size() * sizeof(char16_t);
  if (size < trailer_size || !ReadAt(file, size - trailer_size, trailer, trailer_size)) return kFileNotFound;
  if (Text(trailer, expected.size()) == expected) return kSuccess;
  FileTraceMVltErrorF(kErrorCorrupted, FileGetFileNamePsz(file));
  return kFileNotFound;
}

// ---- Copies

int32_t FileCopyFileF(const char16_t* source, const char16_t* destination, bool keep_date) {
  void* buffer = MemAllocP(kCopyBufferSize);
  if (!buffer) return kOutOfMemory;
  const int32_t result = Copy(source ? source : u"", destination ? destination : u"", keep_date, buffer);
  MemFreeF(buffer);
  return result;
}

int32_t FilePropagateMVltThroughMPathF(const char16_t* name, const char16_t* paths, uint32_t folder_number,
                                       uint32_t direction) {
  const int64_t step = direction == kPropagateUp ? 1 : -1;
  const int64_t first = folder_number + step, count = FileGetNbOfPathInMPathU(paths);
  if (first < 0 || (step > 0 && first >= count)) return 0;

  std::u16string source, destination;
  if (ResultCode missing = PathInFolder(TextOrEmpty(name), paths, folder_number, source)) return missing;
  int32_t result = 0;
  for (int64_t number = first; number >= 0 && number < count; number += step) {
    if (PathInFolder(TextOrEmpty(name), paths, number, destination) != kSuccess) continue;
    result = CopyAndTell(source.c_str(), destination.c_str());
    if (result != 0 && result != int32_t{kAlreadyShown}) break;
  }
  return result;
}

// ---- Traces

ResultCode FileTraceMVltErrorF(uint32_t system_error, const char16_t* path) {
  if (system_error == 0 || system_error == platform::kErrorFileNotFound ||
      system_error == platform::kErrorSharingViolation)
    return kSuccess;
  const char16_t* text = TextOf(kSystemErrors, system_error);
  TraceError(u"Micro-repository error. File = '%s'. Error code = %d - %s",
             {path, system_error, text ? text : u"Unknown error."});
  return text ? kAlreadyShown : system_error;
}

int32_t FileTracePropagationErrorV(int32_t copy_result, const char16_t* source, const char16_t* destination) {
  const char16_t* text = TextOf(kCopyErrors, copy_result);
  if (!text) return copy_result;
  ShowMessage(kMessageFileNotWritten, {destination});
  TraceError(u"Micro-repository propagation error. Source = '%s'. Destination = '%s'. Error code = %d - %s",
             {source, destination, copy_result, text});
  return kAlreadyShown;
}

void FileTraceFileErrorV(const char16_t* message) { TraceError(u"%s", {message}); }
