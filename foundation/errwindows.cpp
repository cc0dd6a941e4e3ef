// Errors of SQL statements and of scripts: who gets to handle them, and the texts that a user reads.
#include <algorithm>

#include "foundation/format.h"
#include "foundation/messages.h"
#include "platform/desktop/desktop.h"
#include "platform/text.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/wut.h"

namespace {

constexpr char16_t kDatabaseTitle[] = u"SQL Error";
constexpr int32_t kNoCode = -1;
constexpr uint32_t kMostHeadLength = 511;
constexpr uint32_t kMostLiteralLength = 1023;

constexpr TwoLanguages kDatabaseCaption = {u"Erreur SQL", u"SQL Error"};
constexpr TwoLanguages kEngineLine = {u"Controleur: %s\r", u"DB Engine: %s\r"};
constexpr TwoLanguages kPlaceLine = {u"Référence d'Erreur Interne: Module %s. Code %d\r",
                                     u"Internal Error Reference: Module %s. Code %d\r"};
constexpr TwoLanguages kCodeLine = {u"Code d'Erreur: %i\r", u"Error Code: %i\r"};

// A text of at most `most` characters that grows piece by piece.
template <uint32_t most>
struct GrowingText {
  char16_t text[most + 1] = u"";
  uint32_t length = 0;

  void Add(const char16_t* format, FormatArguments arguments) {
    length += FormatInto(text + length, most + 1 - length, format, arguments);
  }
};

bool SomebodyTakesIt(const char16_t* title, const char16_t* text) {
  uint32_t answer;
  return !MboxCallRedirectFuncB(title, text, kIconExclamation, &answer);
}

void LoneLineFeedsToReturns(char16_t* text) {
  for (char16_t previous = 0; *text; ++text) {
    bool is_lone = *text == u'\n' && previous != u'\r';
    previous = *text;
    if (is_lone) *text = u'\r';
  }
}

const char16_t* OrEmpty(const char16_t* text) { return text ? text : u""; }

// What stands above the statement: engine, place, code and message.
std::u16string DatabaseErrorHead(int32_t place, int32_t engine_code, const char16_t* message,
                                 const char16_t* engine) {
  GrowingText<kMostHeadLength> head;
  head.Add(kEngineLine.Now(), {engine});
  if (place != kNoCode) {
    const char16_t* module = SafeGetModNamePsz(static_cast<uint16_t>(place >> 16));
    head.Add(kPlaceLine.Now(), {module, place & 0xFFFF});
  }
  if (engine_code != 0) head.Add(kCodeLine.Now(), {engine_code});
  std::u16string text = std::u16string(head.text) + OrEmpty(message);
  std::replace(text.begin(), text.end(), u'\n', u'\r');
  return text;
}

}  // namespace

void ErrOpenDbErrDlgV(int32_t place, int32_t engine_code, uint32_t position, char16_t* message,
                      const char16_t* statement, const char16_t* sent_statement, const char16_t* engine) {
  if (message) LoneLineFeedsToReturns(message);
  std::u16string text = message ? std::u16string(message) + u"\r\n" + OrEmpty(statement) : OrEmpty(statement);
  if (SomebodyTakesIt(kDatabaseTitle, text.c_str())) return;

  PrgDbErrorFunc host_function;
  void* context;
  PrgGetRedirectFuncV(nullptr, nullptr, nullptr, &host_function, nullptr, &context);
  if (host_function)
    host_function(context, place, engine_code, position, message, statement, sent_statement, engine);
  else
    ErrOpenDbErrWndV(place, engine_code, position, message, statement, sent_statement, engine);
}

void ErrOpenSptErrDlgV(void*, const char16_t* title, const char16_t* script, const char16_t* message,
                       int32_t start, int32_t end) {
  if (SomebodyTakesIt(title, message)) return;
  PrgScriptErrorFunc host_function;
  void* context;
  PrgGetRedirectFuncV(nullptr, nullptr, nullptr, nullptr, &host_function, &context);
  if (host_function)
    host_function(context, title, script, message, start, end);
  else
    ErrOpenSptErrWndV(title, script, message, start, end);
}

// Both show a plain box as long as there is no editor to mark the faulty part in.

void ErrOpenDbErrWndV(int32_t place, int32_t engine_code, uint32_t, const char16_t* message,
                      const char16_t* statement, const char16_t*, const char16_t* engine) {
  std::u16string text = DatabaseErrorHead(place, engine_code, message, engine) + u"\r" + OrEmpty(statement);
  platform::MessageBoxW(MisGetFatherWndH(), text.c_str(), kDatabaseCaption.Now(), kIconExclamation);
}

void ErrOpenSptErrWndV(const char16_t* caption, const char16_t*, const char16_t* message, int32_t, int32_t) {
  platform::MessageBoxW(MisGetFatherWndH(), message, caption, kIconExclamation);
}

// ---- One text in a message box

void ErrDispIntDbErrV(int32_t place, int32_t engine_code, const char16_t* statement) {
  _DbConnectS* connection = DbDataConnH();
  char16_t engine_text[256] = u"";
  DbConnErrTxtV(connection, engine_text);
  uint32_t position = 0, sent_position = 0;
  DbConnErrPosV(connection, &position, &sent_position);

  GrowingText<kMostLiteralLength> report;
  if (place != kNoCode || engine_code != kNoCode) report.Add(u"Err Int ", {});
  if (place != kNoCode) report.Add(u"%d: ", {place});
  if (engine_code != kNoCode) report.Add(u"%d: ", {engine_code});
  report.Add(u"%s : %u", {engine_text, position});
  if (statement) {
    report.Add(u" - ", {});
    uint32_t start = report.length;
    report.Add(u"%s", {statement});
    if (position > 0 && position <= report.length - start) report.text[start + position - 1] = u'>';
  }
  ShowText(u"%s", nullptr, kIconExclamation, {report.text});
}

void ErrDispDbErrV(int32_t engine_code, const char16_t* statement) {
  ErrDispIntDbErrV(kNoCode, engine_code, statement);
}

// ---- Placement

void ErrSaveWndPlacementV(WindowHandle window, const char16_t* section) {
  platform::WindowPlacement placement;
  if (!platform::GetWindowPlacement(window, placement)) return;
  const platform::Rect& place = placement.normal;
  WutSelWaitCursV();
  const struct {
    const char16_t* key;
    int32_t value;
  } settings[] = {
      {u"Maximized", placement.maximized},
      {u"PosX", place.left},
      {u"PosY", place.top},
      {u"Width", place.right - place.left},
      {u"Height", place.bottom - place.top},
  };
  for (const auto& setting : settings) {
    char16_t text[12];
    FormatInto(text, u"%d", {setting.value});
    IniWritePrivateProfileStrI(section, setting.key, text);
  }
  WutSelNormCursV();
}

void ErrLoadWndPlacementV(const char16_t* section, int32_t* x, int32_t* y, int32_t* width, int32_t* height,
                          bool* maximized) {
  auto read = [&](const char16_t* key, const char16_t* default_text) {
    char16_t text[12];
    IniReadPrivateProfileStrI(section, key, default_text, text, 11);
    return platform::_wtoi(text);
  };
  if (x) *x = read(u"PosX", u"10");
  if (y) *y = read(u"PosY", u"10");
  if (width) *width = read(u"Width", u"500");
  if (height) *height = read(u"Height", u"350");
  if (maximized) *maximized = read(u"Maximized", u"0") != 0;
}
