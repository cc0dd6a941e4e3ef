// A numbered message is a row of a module's string table: the letter of its class, then a format that may
// hold tags for words of the program's vocabulary. French stands at the number, the other languages 10000
// higher.
#include "foundation/errors/messages.h"

#include <algorithm>
#include <iterator>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/modules.h"
#include "resources/messages.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"

namespace {

// Message 250 is looked up at 250 for French and at 10250 for other languages; 20250 is the last
// resort for both.
constexpr uint32_t kLanguageStep = 10000;
// Rows of this class have no box title; they can be formatted, but not shown as a message.
constexpr char16_t kTextOnly = u'T';

// Titles of the boxes by class letter; the last one serves any other letter, too.
constexpr struct {
  char16_t letter;
  TwoLanguages title;
} kClasses[] = {
    {u'P', {u"Erreur dans la programmation.", u"Coding error."}},
    {u'S', {u"Erreur d'environnement", u"Environment error. "}},
    {u'B', {u"Erreur de la base de données", u"Database error"}},
    {u'A', {u"Erreur de données", u"Data error"}},
    {u'D',
     {u"Erreur dans la définition de l'application dans le dictionnaire.",
      u"Application definition error in the dictionnary."}},
};

// A letter that is not in the table finds the end, and the step back from there gives the last
// row.
const char16_t* TitleOfClass(char16_t letter) {
  auto found = std::ranges::find(kClasses, letter, [](const auto& row) { return row.letter; });
  return (found == std::end(kClasses) ? std::end(kClasses) - 1 : found)->title.Now();
}

// The array is taken by reference so that its size is known here. A length of 0 from the first
// lookup leads to the second.
bool LoadText(ModuleHandle module, uint32_t number, char16_t (&text)[kMostMessageLength + 1]) {
  uint32_t first = EnvGetCurLangU() == 1 ? number : number + kLanguageStep;
  return platform::LoadStringW(module, first, text, std::size(text)) ||
         platform::LoadStringW(module, number + 2 * kLanguageStep, text, std::size(text));
}

}  // namespace

const char16_t* TwoLanguages::Now() const { return EnvGetCurLangU() == 1 ? french : other; }

// On failure only `report_answer` is set, and on success only `message`, so callers must look at
// the result before using either.
bool LoadMessage(ModuleHandle module, uint32_t number, NumberedMessage& message, int32_t& report_answer) {
  char16_t text[kMostMessageLength + 1];
  if (!LoadText(module, number, text)) {
    report_answer = ReportInternalError(Place(Module::ERRDISP, 0), u"Code=%u", {number});
    return false;
  }
  // Tags are replaced before any arguments are put in, because the result serves as the format. A
  // failure is reported, but the message still counts as loaded.
  Expect(ErrReplaceTagsF(text, message.text, std::size(message.text)), Place(Module::ERRDISP, 0x1A));
  return true;
}

// The class letter picks the title and is then skipped by format(). A text-only row ends in an
// internal error instead of a box.
int32_t ShowLoadedMessage(const NumberedMessage& message, uint32_t style, FormatArguments arguments) {
  char16_t letter = message.text[0];
  if (letter == kTextOnly) return ReportInternalError(Place(Module::ERRDISP, 0x19), u"%d", {kBadParameter});
  return ShowText(message.format(), TitleOfClass(letter), style, arguments);
}

int32_t ShowMessage(uint32_t number, FormatArguments arguments, uint32_t style) {
  NumberedMessage message;
  int32_t report_answer;
  if (!LoadMessage(nullptr, number, message, report_answer)) return report_answer;
  return ShowLoadedMessage(message, style, arguments);
}

// The class is not checked, so text-only rows can be used here. A missing message is reported and
// leaves an empty text.
uint32_t FormatMessage(uint32_t number, char16_t* output, uint32_t size, FormatArguments arguments) {
  NumberedMessage message;
  int32_t report_answer;
  if (!LoadMessage(nullptr, number, message, report_answer)) return CopyCut(output, size, u"");
  return FormatInto(output, size, message.format(), arguments);
}

// Arguments are worked into the text before the box is asked for, so a message that is held back
// no longer depends on them. In that case the answer is OK at once.
int32_t ShowText(const char16_t* format, const char16_t* title, uint32_t style, FormatArguments arguments) {
  char16_t text[kMostMessageLength + 1];
  FormatInto(text, format, arguments);
  return static_cast<int32_t>(MboxDispMBoxU(title ? title : PrgGetFullNamePsz(), text, style));
}

// The event comes first, so that the application can deal with the message before its text is
// looked up.
const char16_t* FindAtomMessage(const char16_t* atom) {
  if (PrgTriggerEventUl(kEventErrorMessage, atom, nullptr) == kProgrammerRefused) return nullptr;
  const char16_t* text = nullptr;
  if (ErrGetTxtF(atom, &text) == kSuccess && text) return text;
  ShowMessage(kMessageNoAtom, {atom});
  return nullptr;
}

// Returns 0 when there is nothing left to show, else the chosen button.
int32_t ShowAtomMessage(const char16_t* atom, FormatArguments arguments, uint32_t style) {
  const char16_t* text = FindAtomMessage(atom);
  return text ? ShowText(text, nullptr, style, arguments) : 0;
}

uint32_t FormatTraceText(const char16_t* format, char16_t* output, uint32_t size, FormatArguments arguments) {
  return FormatInto(output, size, format, arguments);
}
