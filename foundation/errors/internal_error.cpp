// Internal errors are shown in a box of this layout, in the user's language:
//
//   Internal error.
//   Module = MISMAIN.
//   Code = 1
//   Info = [12]
//   PID = 4711
//   Process = C:\BIN\SHOP.EXE
#include "foundation/errors/internal_error.h"

#include <atomic>

#include "foundation/errors/messages.h"
#include "foundation/memory/lack_of_memory.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/process.h"
#include "siblings/database/last_failure.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/wut.h"

namespace {

constexpr uint32_t kMostTemplateLength = 128;
constexpr uint32_t kMostDetailGrowth = 298;
constexpr uint32_t kMostComReportLength = 383;
constexpr uint32_t kProgramPathSize = 600;
constexpr uint32_t kMostNestedReports = 3;

struct Pieces {
  const char16_t *opening, *code, *info;
};
constexpr Pieces kFrench = {u"Erreur interne.\nModule = ", u".\nCode = ", u"\nInfo = ["};
constexpr Pieces kEnglish = {u"Internal error.\nModule = ", u".\nCode = ", u"\nInfo = ["};
constexpr Pieces kOthers = {u"Internal error.\nModule = ", u".\nCoDe = ", u"\nInFo = ["};

const Pieces& CurrentPieces() {
  switch (EnvGetCurLangU()) {
    case 1:
      return kFrench;
    case 3:
    case 4:
    case 5:
      return kOthers;
    default:
      return kEnglish;
  }
}

// How many reports the thread is making, one inside the other. A report asks for language, settings and
// program name, and when one of these fails, it reports, too. The count ends that chain before it fills the
// stack.
thread_local uint32_t nested_reports = 0;
struct Nesting {
  Nesting() { ++nested_reports; }
  ~Nesting() { --nested_reports; }
  bool TooDeep() const { return nested_reports > kMostNestedReports; }
};

// Writes "Internal error. Module = NAME. Code = 1" and returns its length.
uint32_t WriteOpening(const Pieces& pieces, uint32_t place, char16_t* text, uint32_t size) {
  const char16_t* module = SafeGetModNamePsz(static_cast<uint16_t>(place >> 16));
  return FormatInto(text, size, u"%s%s%s%u", {pieces.opening, module, pieces.code, place & 0xFFFF});
}

void WriteDumpOfFirstError() {
  static std::atomic_flag written;
  if (written.test_and_set()) return;
  int32_t type = WutGetMiniDumpModeU();
  if (type != -1) WutCreateMiniDumpF(type);
}

}  // namespace

bool ReportInternalError(uint32_t place, const char16_t* format, FormatArguments arguments) {
  Nesting nesting;
  if (nesting.TooDeep()) return false;

  const Pieces& pieces = CurrentPieces();
  char16_t text[kMostTemplateLength + kMostDetailGrowth + kProgramPathSize + 64];
  uint32_t length = WriteOpening(pieces, place, text, kMostTemplateLength + 1);
  length += CopyCut(text + length, kMostTemplateLength + 1 - length, pieces.info);

  char16_t detail[kMostTemplateLength + 1];
  uint32_t detail_length = CopyCut(detail, kMostTemplateLength + 1 - length, TrimRight(TextOrEmpty(format)));
  length += FormatInto(text + length, detail_length + kMostDetailGrowth + 1, detail, arguments);

  char16_t path[kProgramPathSize] = u"";
  AsFarAsMemoryGoes([&] { platform::GetModuleFileNameW(nullptr, path, kProgramPathSize); });
  FormatInto(text + length, static_cast<uint32_t>(std::size(text)) - length, u"]\nPID = %u\nProcess = %s",
             {platform::GetCurrentProcessId(), path});
  return SafeShowIntErrBoxI(text) != 0;
}

void ReportAndBreak(uint32_t place, const char16_t* format, FormatArguments arguments) {
  if (ReportInternalError(place, format, arguments)) platform::DebugBreak();
}

static void TellThatDatabaseFailed() {
  constexpr TwoLanguages kText = {
      u"La base de données n'a pas pu répondre, et ce que vous avez demandé n'est pas fait en entier. "
      u"Réessayez dans un instant.",
      u"The database could not answer, and what you asked for is not done, or only in part. "
      u"Try again in a moment."};
  ShowText(kText.Now(), nullptr, kIconExclamation, {});
}

void ReportAndBreak(ResultCode result, uint32_t place, const char16_t* format, FormatArguments arguments) {
  if (result == kAlreadyShown) return;
  // A full disk, a lock or a lost server is no error of the program. When one of them has kept a statement
  // from being opened, callers only know that there is no statement.
  const siblings::LastFailure failure = siblings::LastDatabaseFailure();
  if (result == kSqlExecuteError || result == kSqlFetchError ||
      (result == kSqlParseError && failure.is_outside))
    return failure.is_told ? void() : TellThatDatabaseFailed();
  ReportAndBreak(place, format, arguments);
}

void EndProcess() {
  int32_t exit_code = PrgGetExitCodeI();
  MisCleanUpTaskV(1);
  platform::TerminateProcess(exit_code);
}

int32_t SafeDispCOMIntErrV(int32_t com_result, uint32_t place) {
  Nesting nesting;
  if (nesting.TooDeep()) return 0;

  char16_t text[kMostComReportLength + 1], system_text[kMostComReportLength + 1];
  uint32_t length = WriteOpening(CurrentPieces(), place, text, std::size(text));
  SafeGetCOMErrStrPsz(com_result, system_text, std::size(system_text));
  FormatInto(text + length, static_cast<uint32_t>(std::size(text)) - length, u"\nCOM = %d\n%s",
             {com_result, system_text});
  return SafeShowIntErrBoxI(text);
}

int32_t SafeShowIntErrBoxI(const char16_t* text) {
  AsFarAsMemoryGoes(WriteDumpOfFirstError);
  enum : uint32_t { kAskUser = 0, kEndProcess = 2 };
  uint32_t setting = kAskUser;
  AsFarAsMemoryGoes([&] { setting = IniReadPrivateProfileIntU(nullptr, u"InternalErrorButton", kAskUser); });
  uint32_t style = kButtonsOk | kIconExclamation;
  if (setting == kAskUser) style = kButtonsAbortRetryIgnore | kIconExclamation | kThirdButtonDefault;

  const char16_t* title = MisIsInstInitializedB() ? PrgGetFullNamePsz() : u"";
  uint32_t answer = MboxDispMBoxU(title, text, style);
  if (answer == kAnswerAbort || setting == kEndProcess) EndProcess();
  return setting == kAskUser && answer == kAnswerRetry;
}
