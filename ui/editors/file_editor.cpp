// Text files in editor windows. A file is read line by line as it comes into view, and saved as a whole:
//
//   all lines to a new file beside it > the old file copied to the backup > the new file put in its place
//
// When that fails, or another program has written the file meanwhile, the text goes into a file of its own.
#include <array>
#include <list>

#include "environment/files/paths.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/text/fixed_text.h"
#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/paths.h"
#include "platform/runtime_files.h"
#include "ui/editors/editor.h"
#include "ui/editors/file_lines.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"

using namespace editors;
using namespace platform;
using namespace screens;

namespace {

constexpr uint32_t kLinesAreHidden = 740, kFileNotSaved = 741, kFileIsAnother = 742, kMayReplaceOther = 743,
                   kNoRoomForText = 744;

// The time and size of a file's last writing, which tell whether it has been written since.
using Stamp = std::array<uint32_t, 4>;
Stamp StampOf(const std::u16string& path) {
  FindData data = {};
  DescribeFile(path.c_str(), data);
  return {data.write.low, data.write.high, data.size_low, data.size_high};
}

struct OpenFile {
  std::unique_ptr<LineReader> lines;  // the lines that are not read yet; null once the file is to be written
  std::u16string path;
  VswDestroyFunc after_close = nullptr;
  Stamp stamp = StampOf(path);
  _VsEdtS* editor = nullptr;
  bool hides_text = false;  // some lines don't show in full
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

// ---- Saving

// Holds a message to quit back while the user is asked about his text. Many a host posts one when its main
// window goes, which is before the editors in it do, and it would answer in his place.
class HeldQuit {
 public:
  HeldQuit() : is_held_(PeekMessageW(message_, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE)) {}
  ~HeldQuit() {
    if (is_held_) PostQuitMessage(static_cast<int32_t>(message_.wparam));
  }
  HeldQuit(const HeldQuit&) = delete;

 private:
  Message message_ = {};
  const bool is_held_;
};

bool UserWantsToSave() {
  const char16_t* question = nullptr;
  if (AtomGetGTxtF(u"$FYN", &question) != kSuccess) AtomGetTxtF(u"$FYN", 0, &question, kAtomMessage);
  if (TrimRight(TextOrEmpty(question)).empty())
    question = TwoLanguages{u"Désirez-vous sauvegarder le fichier ?", u"Do you wish to save the file?"}.Now();
  return VswCreateVsFormF(PrgGetClientWndH(), question, kVswNoIcon, nullptr, kVswOkCancel, nullptr,
                          TwoLanguages{u"Sauvegarde", u"Save"}.Now()) == kAnswerOk;
}

// Makes the file's new content from the window's lines. Returns false when a line could not be read, or has a
// character that the encoding lacks.
bool Compose(_VsScrnS& screen, TextEncoding encoding, FileLines& lines) {
  lines.Begin(encoding);
  std::u16string line;
  for (uint32_t number = 1; number <= CountLines(screen); ++number) {
    if (ReadLine(screen, number, line) != kSuccess || !lines.Append(line)) return false;
  }
  return true;
}

bool Write(const std::u16string& path, const std::string& content) {
  const auto size = static_cast<uint32_t>(content.size());
  const int file = path.empty() ? -1 : _wsopen(path.c_str(), _O_WRONLY | _O_CREAT | _O_TRUNC, _SH_DENYNO);
  if (file < 0) return false;
  const bool is_written = _write(file, content.data(), size) == static_cast<int>(size);
  if (_close(file) == 0 && is_written) return true;
  DeleteFileW(path.c_str());
  return false;
}

// Makes an empty file beside another one, by the first name that nobody has, such as "data (1).txt". Returns
// its path, or an empty text.
std::u16string FreeNameBeside(const std::u16string& path) {
  const std::u16string extension(ExtensionOf(path)), stem = path.substr(0, path.size() - extension.size());
  for (char16_t digit = u'1'; digit <= u'9'; ++digit) {
    const std::u16string name = stem + u" (" + digit + u")" + extension;
    const Handle file = CreateFileW(name.c_str(), GENERIC_WRITE, 0, CREATE_NEW);
    if (file == kInvalidHandle) continue;
    CloseHandle(file);
    return name;
  }
  return {};
}

bool KeepBackup(const std::u16string& path) {
  const std::u16string_view extension = ExtensionOf(path);
  if (_wcsicmp(std::u16string(extension).c_str(), u".BAK") == 0) return true;
  const std::u16string backup = path.substr(0, path.size() - extension.size()) + u".BAK";
  DeleteFileW(backup.c_str());
  return CopyFileW(path.c_str(), backup.c_str(), false);
}

bool Replace(const std::u16string& path, const std::string& content) {
  const std::u16string fresh = FreeNameBeside(path);
  if (Write(fresh, content) && KeepBackup(path) && ReplaceFileW(path.c_str(), fresh.c_str())) return true;
  if (!fresh.empty()) DeleteFileW(fresh.c_str());
  return false;
}

// Returns the file's name as the user finds it on his computer.
std::u16string HostName(const std::u16string& path) {
  const HostPath host = ToHostPath(path, PathUse::kNew);
  return host ? Utf16(host.path) : path;
}

// Saves the text in a file of its own, since nothing else has it, and tells the user where.
void KeepText(const OpenFile& file, const std::string& content, uint32_t message) {
  const std::u16string name = HostName(file.path);
  do {
    char16_t temporary[kPathSize] = {};
    EnvBuildTmpFileNameV(u"VST", temporary, kPathSize);
    for (const std::u16string& place : {FreeNameBeside(file.path), std::u16string(temporary)}) {
      if (Write(place, content)) return (void)ShowMessage(message, {name.c_str(), HostName(place).c_str()});
    }
  } while (ShowMessage(kNoRoomForText, {name.c_str()}, kButtonsRetryCancel | kIconExclamation) ==
           kAnswerRetry);
}

bool MayReplaceOther(const OpenFile& file) {
  return ShowMessage(kMayReplaceOther, {HostName(file.path).c_str()},
                     kButtonsYesNo | kSecondButtonDefault | kIconQuestion) == kAnswerYes;
}

void Save(OpenFile& file, _VsScrnS& screen) {
  const bool is_another = StampOf(file.path) != file.stamp;
  // When another program has written the file, what has not been read yet is no part of this text any more.
  const bool is_whole = !screen.source.fetch && !file.hides_text;
  while (!is_another && screen.source.fetch && StepForward(screen) == kSuccess) {
  }
  const TextStream& stream = file.lines->stream();  // the rest of the file may have told the encoding
  const bool is_ascii = stream.is_ascii(), has_failed = stream.has_failed();
  const TextEncoding encoding = stream.encoding();
  file.lines.reset();

  FileLines lines(file.path, screen.columns);
  if (is_another) lines.Forget();
  // A text of nothing but ASCII is as good UTF-8 as ANSI.
  const bool is_composed =
      Compose(screen, encoding, lines) || (is_ascii && Compose(screen, TextEncoding::kPlainUtf8, lines));
  if (!is_composed) {
    lines.Forget();
    Compose(screen, TextEncoding::kUtf8, lines);
  }
  const bool can_replace = lines.End() && is_composed && !has_failed;
  if (is_another && (!is_whole || !MayReplaceOther(file)))
    return KeepText(file, lines.content(), kFileIsAnother);
  if (!can_replace || !Replace(file.path, lines.content())) KeepText(file, lines.content(), kFileNotSaved);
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
  // The full path is kept, since the current folder may be another one when the file is saved.
  char16_t full[kPathSize] = {};
  const uint32_t length = GetFullPathNameW(path, kPathSize, full);
  OpenFile& file =
      open_files.Current()->emplace_back(std::make_unique<LineReader>(std::move(stream)),
                                         length > 0 && length < kPathSize ? full : path, after_close);
  // The user is told of lines that don't show in full before he types in vain.
  uint32_t columns = 0;
  if (editable && VsGetVsSizeF(screen, &columns, nullptr) == kSuccess)
    file.hides_text = FileLines(file.path, columns).hide_text();
  if (file.hides_text) ShowMessage(kLinesAreHidden, {HostName(file.path).c_str()});
  const ResultCode result = VswCreateVsEdtF(parent, screen, title, editable, width, height, WinFetchFileLinef,
                                            nullptr, WinCloseFilev, &file.editor);
  if (result == kSuccess) Tell(editor, file.editor);
  if (result != kSuccess) Forget(&file);
  return result;
}

uint32_t WinFetchFileLinef(_VsEdtS* editor) {
  OpenFile* file = FileOf(editor);
  std::u16string line;
  if (!file || !file->lines || !file->lines->Read(line)) return kNotFound;
  WriteInLine(*editor->screen, line);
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
  const HeldQuit quit;
  const HeldEditor editor = HoldEditor(handle);
  if (editor && FileOf(handle) && UserWantsToSave()) {
    OpenFile* file = FileOf(handle);
    if (file && file->lines) Save(*file, *editor->screen);
  }
  WinDestroyVsv(handle);
}
