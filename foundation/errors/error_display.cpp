// Messages to the user: finding, formatting and showing their texts (zqkrnl/err.h).
#include "zqkrnl/err.h"

#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "platform/modules.h"
#include "resources/messages.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strfmt.h"
#include "zqkrnl/stringbuilder.h"
#include "zqkrnl/strlang.h"

namespace {

// The text of a result code has the resource number 11000 plus the code: code 5 is read from
// 11005, and the last one, 256, from 11256.
constexpr uint32_t kFirstResultText = 11000;
constexpr ResultCode kLastResultWithText = 256;

// Tags in the texts of messages, and the program's words for them. "!e!" is the French ending of the word for
// a card.
constexpr uint32_t kTagCount = 7;
using Words = const char16_t* const[kTagCount];
// The place in the list ties a tag to its word: entry 3, "!card!", becomes entry 3 of the chosen
// word list. A change of order here must be made in all four lists below. An entry left out at the
// end still compiles, but leaves a null pointer there.
constexpr Words kTags = {u"!group!", u"!cardgroup!", u"!groupinstance!", u"!card!",
                         u"!e!",     u"!thecard!",   u"!ofthecard!"};
constexpr Words kWords = {u"group", u"cardgroup", u"group instance", u"card",
                          u"",      u"the card",  u"of the card"};
constexpr Words kFrenchWords = {u"groupe", u"groupe fiche", u"instance de groupe", u"fiche",
                                u"e",      u"la fiche",     u"de la fiche"};
constexpr Words kRowsetWords = {
    u"rowset", u"node", u"rowset", u"rowset tree", u"", u"the rowset tree", u"of the rowset tree"};
// "!e!" is empty here, since "le rowset tree" is masculine, while "la fiche" above takes the "e".
constexpr Words kFrenchRowsetWords = {u"rowset", u"noeud",          u"rowset",        u"rowset tree",
                                      u"",       u"le rowset tree", u"du rowset tree"};

}  // namespace

// ---- Numbered messages

int32_t ErrDispPrgErrParamV(ModuleHandle module, uint32_t number, uint32_t style, char16_t* output,
                            uint32_t size, va_list list) {
  NumberedMessage message;
  int32_t report_answer;
  if (!LoadMessage(module, number, message, report_answer)) return report_answer;
  // With an output buffer nothing is shown, and the caller gets the result code of the formatting
  // instead of an answer from the user. The size leaves out one character: 80 is passed on as 81,
  // so the buffer must have room for 81. Only one of the two returns reads the list, which can't
  // be read twice.
  if (output) return static_cast<int32_t>(StrPSPrintF(message.format(), output, size + 1, list));
  return ShowLoadedMessage(message, style, VariableArguments(message.format(), list));
}

// The null output makes the shared method show the message. The compiler can't check the arguments
// against a text that is loaded by number, so their types and order must fit its format.
int32_t ErrDispVAErrWithResV(uint32_t number, ...) {
  va_list list;
  va_start(list, number);
  int32_t answer = ErrDispPrgErrParamV(nullptr, number, kIconExclamation, nullptr, 0, list);
  va_end(list);
  return answer;
}

int32_t ErrDispVAErrWithInstResV(ModuleHandle module, uint32_t number, uint32_t style, ...) {
  va_list list;
  va_start(list, style);
  int32_t answer = ErrDispPrgErrParamV(module, number, style, nullptr, 0, list);
  va_end(list);
  return answer;
}

// The text is loaded into a local buffer first, because the words put in for its tags can make it
// longer or shorter. A code above 256, or a text that is missing or empty, gives kNotFound and
// leaves the caller's buffer as it was.
ResultCode ErrGetErrTextFromErrCodeF(ResultCode code, char16_t* buffer, uint32_t size) {
  char16_t text[kMostMessageLength + 1];
  if (code > kLastResultWithText) return kNotFound;
  if (!platform::LoadStringW(nullptr, kFirstResultText + code, text, std::size(text))) return kNotFound;
  return ErrReplaceTagsF(text, buffer, size);
}

// Language and mode are asked for at each call, so a change of either takes effect with the next
// text. The lists are constants that the caller must not free.
const char16_t* const* ErrGetTagWordsP() {
  bool french = EnvGetCurLangU() == 1;
  if (PrgIsTavrixModeB()) return french ? kFrenchRowsetWords : kRowsetWords;
  return french ? kFrenchWords : kWords;
}

// Here the size is passed on as it is, without the extra character that the formatting methods
// add.
ResultCode ErrReplaceTagsF(const char16_t* text, char16_t* buffer, uint32_t size) {
  return StrReplaceFromListF(text, buffer, size, kTags, ErrGetTagWordsP(), kTagCount);
}

// Running out of memory gives null instead of an exception, so callers must check the result. The
// exception is thrown as a pointer, which is why the handler deletes it.
char16_t* ErrReplaceTagsPsz(const char16_t* text) {
  try {
    return StrReplaceFromListPsz(text, kTags, ErrGetTagWordsP(), kTagCount);
  } catch (StringBuilderException* exception) {  // no memory
    delete exception;
    return nullptr;
  }
}

// Returns 0 once the output is written. Any other result of the formatting is reported with the
// unformatted text as the argument, and the answer to that report is returned.
int32_t ErrFormatOrReportF(const char16_t* format, char16_t* output, uint32_t size, va_list list) {
  if (StrPSPrintF(format, output, size + 1, list) == kSuccess) return 0;
  return ShowMessage(kMessageNoArgument, {format});
}

// ---- Free texts

int32_t ErrDispPErrIntV(const char16_t* format, const char16_t* title, uint32_t style, uint32_t more_style,
                        va_list list) {
  return ShowText(format ? format : u"", title, style | more_style, VariableArguments(format, list));
}

int32_t ErrDispVAErrV(const char16_t* format, const char16_t* title, uint32_t style, ...) {
  va_list list;
  va_start(list, style);
  int32_t answer = ErrDispPErrIntV(format, title, style, 0, list);
  va_end(list);
  return answer;
}

// Both texts are constants and go straight to the message box, with no loading, formatting or
// replacing of tags here that might need memory.
void ErrDispOOMV() {
  constexpr TwoLanguages kText = {u"Plus de mémoire disponible", u"Out of memory"};
  MboxDispMBoxU(PrgGetFullNamePsz(), kText.Now(), kIconExclamation);
}

// ---- Messages of the application

ResultCode ErrGetTxtF(const char16_t* atom, const char16_t** text) {
  *text = reinterpret_cast<const char16_t*>(PrgTriggerEventUl(kEventMessageText, atom, nullptr));
  // The application's own text comes first, even an empty one; only a null pointer leads to the
  // search by atom, which then fills in the text.
  return *text ? kSuccess : AtomGetTxtF(atom, 0, text, kAtomMessage);
}

// Without a text for the atom, nothing is shown and the answer is 0. The arguments are gathered
// before va_end, since the list can't be read after it.
int32_t ErrDispVAErrWithAtomV(const char16_t* atom, uint32_t style, ...) {
  const char16_t* text = FindAtomMessage(atom);
  if (!text) return 0;
  va_list list;
  va_start(list, style);
  VariableArguments arguments(text, list, VariableArguments::Format::kOfData);
  va_end(list);
  return ShowText(text, nullptr, style, arguments);
}
