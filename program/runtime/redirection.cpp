// The slots that take over a program's output, and the log file (zqkrnl/prgoutput.h).
#include <string>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "program/runtime/instance.h"
#include "zqkrnl/env.h"
#include "zqkrnl/safe.h"

namespace {

// One record of the log. It is written in one piece, so that those of programs that share the file don't mix.
class LogRecord {
 public:
  explicit LogRecord(const char16_t* kind) {
    char16_t date[11] = {}, time[9] = {};
    EnvGetCurDateV(EnvGetDefDateFormatU(), date);
    EnvGetCurTimeV(time);
    Add({u"----- System name = ", PrgGetSysNamePsz(), u". Program name = ", PrgGetNamePsz(), u". Time = ",
         date, u" ", time, u".\nRecord = '", kind, u"'\n"});
  }

  void Add(std::initializer_list<const char16_t*> texts) {
    for (const char16_t* text : texts) {
      for (char16_t c : TextOrEmpty(text)) {
        if (c == u'\n') text_ += u'\r';
        text_ += c;
      }
    }
  }
  void AddFormatted(const char16_t* format, FormatArguments arguments) {
    char16_t line[129];
    FormatInto(line, format, arguments);
    Add({line});
  }

  // Writes the record to the log. Nobody is told when that fails: there is no other place for messages.
  void AppendTo(void* file) {
    if (!file) return;
    Add({u"----\n\n"});
    uint32_t written = 0;
    if (platform::SetFilePointer(file, 0, platform::FILE_END) != platform::kNoFileValue)
      platform::WriteFile(file, text_.data(), static_cast<uint32_t>(text_.size() * sizeof(char16_t)),
                          &written);
  }

 private:
  std::u16string text_;
};

void RedirectToFile(void* file) {
  PrgSetRedirectFuncV(PrgMessageBoxI, PrgDispTxtV, PrgDispTxtV, PrgOpenDbErrDlgV, PrgOpenSptErrDlgV, file);
}

void* OpenLogFile() {
  using namespace platform;
  const char16_t* path = nullptr;
  if (!Expect(EnvGetEntryValF(nullptr, kEnvLogFile, &path), Place(Module::PRGINIT, 100))) return nullptr;
  const Handle file = CreateFileW(path, GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_ALWAYS);
  return file == kInvalidHandle ? nullptr : file;
}

}  // namespace

void PrgSetRedirectFuncV(PrgMessageBoxFunc message_box, PrgTextFunc display_text, PrgTextFunc status_bar,
                         PrgDbErrorFunc database_error, PrgScriptErrorFunc script_error, void* context) {
  if (_PrgInstS* program = CurrentProgram())
    program->redirection = {message_box, display_text, status_bar, database_error, script_error, context};
}

void PrgGetRedirectFuncV(PrgMessageBoxFunc* message_box, PrgTextFunc* display_text, PrgTextFunc* status_bar,
                         PrgDbErrorFunc* database_error, PrgScriptErrorFunc* script_error, void** context) {
  const _PrgInstS* program = CurrentProgram();
  const _RedirectFuncS slots = program ? program->redirection : _RedirectFuncS{};
  if (message_box) *message_box = slots.message_box;
  if (display_text) *display_text = slots.display_text;
  if (status_bar) *status_bar = slots.status_bar;
  if (database_error) *database_error = slots.database_error;
  if (script_error) *script_error = slots.script_error;
  if (context) *context = slots.context;
}

void PrgRedirectOutToLogV(bool to_log) {
  _PrgInstS* program = CurrentProgram();
  if (!program || !to_log) return RedirectToFile(nullptr);
  if (!program->log_file) program->log_file = OpenLogFile();
  if (program->log_file) RedirectToFile(program->log_file);
}

void PrgRedirectOutV() { PrgRedirectOutToLogV(true); }

void PrgCloseLogFileV() {
  _PrgInstS* program = CurrentProgram();
  if (!program || !program->log_file) return;
  // The slots forget the handle, which another file may get.
  if (program->redirection.context == program->log_file) program->redirection.context = nullptr;
  platform::CloseHandle(std::exchange(program->log_file, nullptr));
}

int32_t PrgGetMessageBoxDefAnsI(uint32_t style) {
  switch (style & 7) {
    case kButtonsAbortRetryIgnore:
      return kAnswerIgnore;
    case kButtonsYesNoCancel:
    case kButtonsYesNo:
      return kAnswerYes;
    case kButtonsRetryCancel:
      return kAnswerCancel;
    default:
      return kAnswerOk;
  }
}

int32_t PrgMessageBoxI(void* context, WindowHandle, const char16_t* text, const char16_t* title,
                       uint32_t style) {
  LogRecord record(u"Message box popup.");
  record.Add({u"Title ='", title, u"'\nMessage = '", text, u"'\n"});
  record.AppendTo(context);
  return PrgGetMessageBoxDefAnsI(style);
}

void PrgDispTxtV(void* context, const char16_t* text) {
  const bool is_empty = TextOrEmpty(text).empty();
  if (!context || (is_empty && IniReadPrivateProfileIntU(nullptr, u"LogEmptyMsg", 1) != 1)) return;
  LogRecord record(u"Text displayed.");
  record.Add({text, is_empty ? u"<Empty string>\n" : u"'\n"});
  record.AppendTo(context);
}

void PrgOpenDbErrDlgV(void* context, int32_t place, int32_t engine_code, uint32_t position,
                      const char16_t* message, const char16_t* statement, const char16_t* sent_statement,
                      const char16_t* engine) {
  LogRecord record(u"Database error.");
  record.AddFormatted(u"ZQ error code = %d. Error position = %d.", {engine_code, position});
  record.Add({u" Connection = '", engine, u"'\n"});
  if (place != -1) {
    record.AddFormatted(u"Module = '%s'. Code = %d\n",
                        {SafeGetModNamePsz(static_cast<uint16_t>(place >> 16)), place & 0xFFFF});
  }
  record.Add({u"Error = ", message, u"\nSQL Command (internal) = ", statement, u"\nSQL Command (external) = ",
              sent_statement, u"\n"});
  record.AppendTo(context);
}

void PrgOpenSptErrDlgV(void* context, const char16_t* title, const char16_t* script, const char16_t* message,
                       int32_t start, int32_t end) {
  LogRecord record(u"Script error.");
  record.AddFormatted(u"Position = %d-%d. Script name = '", {start, end});
  record.Add({title, u"'\n", message, u"\n", script, u"\n"});
  record.AppendTo(context);
}
