// Text files in editor windows. A file is read line by line as it comes into view, and saved as a whole:
//
//   all lines to a new file beside it > the old file copied to the backup > the new file put in its place
#include <array>
#include <cerrno>
#include <list>

#include "environment/files/paths.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/fixed_text.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/runtime_files.h"
#include "ui/editors/editor.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"

using namespace editors;
using namespace platform;
using namespace screens;

namespace {

constexpr size_t kMostPiece = 255;  // a longer line comes as several
constexpr uint32_t kFileIsNotWhole = 740, kFileNotSaved = 741, kFileIsAnother = 742;

// Which writing of a file it is.
using Stamp = std::array<uint32_t, 4>;
Stamp StampOf(const std::u16string& path) {
  FindData data = {};
  DescribeFile(path.c_str(), data);
  return {data.write.low, data.write.high, data.size_low, data.size_high};
}

struct OpenFile {
  std::unique_ptr<TextStream> stream;
  std::u16string path;
  VswDestroyFunc after_close = nullptr;
  Stamp stamp = StampOf(path);
  _VsEdtS* editor = nullptr;
  bool is_inside_line = false;  // the last piece had no line end
  bool is_whole = true;         // the screen has got all that was read, line for line
};
InstanceTable<std::list<OpenFile>> open_files;

OpenFile* FileOf(const _VsEdtS* editor) {
  if (!editor || !open_files.Current()) return nullptr;
  for (OpenFile& file : *open_files.Current())
    if (file.editor == editor) return &file;
  return nullptr;
}

void Forget(const OpenFile* file) {
  if (open_files.Current())
    open_files.Current()->remove_if([&](const OpenFile& one) { return &one == file; });
}

// ---- Reading

// Without line end and trailing blanks. False at the end of the file.
bool ReadPiece(OpenFile& file, std::u16string& piece) {
  piece.assign(kMostPiece + 1, u' ');
  if (!file.stream || !file.stream->ReadLine(piece.data(), piece.size())) return false;
  piece.resize(piece.rfind(u'\0'));  // the file may hold such characters, too
  file.is_inside_line = !piece.ends_with(u'\n');
  while (!piece.empty() && IsWhiteSpace(piece.back())) piece.pop_back();
  return true;
}

bool ReadNextLine(OpenFile& file, std::u16string& line) {
  bool continues;
  do {
    continues = file.is_inside_line;
    if (!ReadPiece(file, line)) return false;
  } while (continues && line.empty());
  if (std::erase(line, u'\r') > 0 || continues) file.is_whole = false;
  return true;
}

// ---- Saving

bool UserWantsToSave() {
  const char16_t* question = nullptr;
  if (AtomGetGTxtF(u"$FYN", &question) != kSuccess) AtomGetTxtF(u"$FYN", 0, &question, kAtomMessage);
  if (TrimRight(TextOrEmpty(question)).empty())
    question = TwoLanguages{u"Désirez-vous sauvegarder le fichier ?", u"Do you wish to save the file?"}.Now();
  return VswCreateVsFormF(PrgGetClientWndH(), question, kVswNoIcon, nullptr, kVswOkCancel, nullptr,
                          TwoLanguages{u"Sauvegarde", u"Save"}.Now()) == kAnswerOk;
}

// An empty file that is nobody else's; an empty path when there is none to be had.
std::u16string CreateFileBeside(std::u16string_view path) {
  for (char16_t letter = u'A'; letter <= u'Z'; ++letter) {
    const std::u16string name = std::u16string(FolderOf(path)) + u"~VS" + letter + u".TMP";
    const Handle file = CreateFileW(name.c_str(), GENERIC_WRITE, 0, CREATE_NEW);
    if (file == kInvalidHandle) continue;
    CloseHandle(file);
    return name;
  }
  return {};
}

enum class Written { kAll, kNotAll, kNoFormForCharacter };

// Empty lines at the end are left out.
Written WriteLines(_VsScrnS& screen, const std::u16string& path, TextEncoding encoding) {
  const auto output = path.empty() ? nullptr : TextStream::Open(path.c_str(), "w", encoding);
  if (!output) return Written::kNotAll;
  std::u16string line;
  size_t empty_lines = 0;
  for (uint32_t number = 1; number <= CountLines(screen) || screen.source.fetch; ++number) {
    if (ReadLine(screen, number, line) != kSuccess) return Written::kNotAll;
    if (line.empty()) {
      ++empty_lines;
      continue;
    }
    line.insert(0, std::exchange(empty_lines, 0), u'\n');
    line += u'\n';
    if (!output->Write(line)) return errno == EILSEQ ? Written::kNoFormForCharacter : Written::kNotAll;
  }
  return output->Close() ? Written::kAll : Written::kNotAll;
}

bool KeepBackup(const std::u16string& path) {
  const std::u16string_view extension = ExtensionOf(path);
  if (_wcsicmp(std::u16string(extension).c_str(), u".BAK") == 0) return true;
  const std::u16string backup = path.substr(0, path.size() - extension.size()) + u".BAK";
  DeleteFileW(backup.c_str());
  return CopyFileW(path.c_str(), backup.c_str(), false);
}

void Save(OpenFile& file, _VsScrnS& screen) {
  // What has not been read yet is no part of this text any more. A text that has been read keeps the other
  // one in the backup.
  if (screen.source.fetch && StampOf(file.path) != file.stamp) {
    ShowMessage(kFileIsAnother, {file.path.c_str()});
    return;
  }
  // The rest of the file may be what tells its encoding.
  while (screen.source.fetch && StepForward(screen) == kSuccess) {
  }
  const std::u16string temporary = CreateFileBeside(file.path);
  Written written = WriteLines(screen, temporary, file.stream->encoding());
  // What holds nothing but ASCII is as good UTF-8 as ANSI.
  if (written == Written::kNoFormForCharacter && file.stream->is_ascii())
    written = WriteLines(screen, temporary, TextEncoding::kPlainUtf8);
  const bool is_whole = file.is_whole && !file.stream->has_failed();
  file.stream.reset();
  if (written == Written::kAll && is_whole && KeepBackup(file.path) &&
      ReplaceFileW(file.path.c_str(), temporary.c_str()))
    return;
  if (!temporary.empty()) DeleteFileW(temporary.c_str());
  ShowMessage(is_whole ? kFileNotSaved : kFileIsNotWhole, {file.path.c_str()});
}

ResultCode OpenInNewScreen(const char16_t* path, WindowHandle parent, const char16_t* title, bool editable,
                           uint32_t width, uint32_t lines, uint32_t columns, _VsEdtS** editor) {
  Tell(editor, nullptr);
  _VsScrnS* screen = VsCreateScrnH(columns, lines, kVsOverflows);
  if (!screen) return kOutOfMemory;
  const ResultCode result = VswCreateVsBaseFileEdtF(path, parent, screen, title, editable, width, lines,
                                                    editable ? WinSaveFilev : WinDestroyVsv, editor);
  if (result != kSuccess) VsDelScrnF(screen);
  return result;
}

}  // namespace

ResultCode VswViewInitTaskF(uint32_t instance) { return open_files.Make(instance); }

ResultCode VswCreateVsFileViewerF(const char16_t* path, WindowHandle parent, const char16_t* title,
                                  uint32_t width, uint32_t lines, uint32_t columns, _VsEdtS** editor) {
  return OpenInNewScreen(path, parent, title, false, width, lines, columns, editor);
}

ResultCode VswCreateVsFileEdtF(const char16_t* path, WindowHandle parent, const char16_t* title,
                               uint32_t width, uint32_t lines, uint32_t columns, _VsEdtS** editor) {
  return OpenInNewScreen(path, parent, title, true, width, lines, columns, editor);
}

ResultCode VswCreateVsBaseFileEdtF(const char16_t* path, WindowHandle parent, _VsScrnS* screen,
                                   const char16_t* title, bool editable, uint32_t width, uint32_t height,
                                   VswDestroyFunc after_close, _VsEdtS** editor) {
  Tell(editor, nullptr);
  if (!path || !open_files.Current()) return kBadParameter;
  auto stream = TextStream::Open(path, editable ? "r+" : "r");
  if (!stream) return kNotFound;
  // The current folder may be another one by the time it is saved.
  char16_t full[kPathSize] = {};
  const uint32_t length = GetFullPathNameW(path, kPathSize, full);
  OpenFile& file = open_files.Current()->emplace_back(
      std::move(stream), length > 0 && length < kPathSize ? full : path, after_close);
  const ResultCode result = VswCreateVsEdtF(parent, screen, title, editable, width, height, WinFetchFileLinef,
                                            nullptr, WinCloseFilev, &file.editor);
  if (result == kSuccess) Tell(editor, file.editor);
  if (result != kSuccess) Forget(&file);
  return result;
}

uint32_t WinFetchFileLinef(_VsEdtS* editor) {
  OpenFile* file = FileOf(editor);
  std::u16string line;
  if (!file || !ReadNextLine(*file, line)) return kNotFound;
  line = ExpandTabs(line);
  if (WriteInLine(*editor->screen, line) < line.size()) file->is_whole = false;
  return kSuccess;
}

void WinCloseFilev(_VsEdtS* editor) {
  OpenFile* file = FileOf(editor);
  if (!file) return;
  if (const VswDestroyFunc after_close = std::exchange(file->after_close, nullptr)) after_close(editor);
  Forget(file);
}

void WinDestroyVsv(_VsEdtS* editor) { VsDelScrnF(VswGetVsEdtVsH(editor)); }

void WinSaveFilev(_VsEdtS* handle) {
  const HeldEditor editor = HoldEditor(handle);
  if (editor && FileOf(handle) && UserWantsToSave()) {
    OpenFile* file = FileOf(handle);
    if (file && file->stream) Save(*file, *editor->screen);
  }
  WinDestroyVsv(handle);
}
