// The calling thread's stack as text, a line for each frame:
//
//   pdb:!Run +0x0000001f(int count, wchar_t* name) Line #12 of run.cpp
#include <algorithm>
#include <mutex>

#include "environment/diagnostics/crash_dumps.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/debug_help.h"
#include "zqkrnl/wutcrash.h"

using namespace platform;

namespace {

// Turns the calling thread's stack into text, one line for each frame. WutDumpStackTraceV has
// WutInitSymbolsV set up the symbols once per process, captures the context and walks outward from
// it. For each frame that is wanted, AppendFrame asks TheDebugHelp() for module kind, symbol and
// source line. In between, AppendParameters passes the frame's symbols to WutEnumSymbolsCallbackB,
// which collects the parameters in a fixed buffer and has TypeName spell out their types.
void WutInitSymbolsV() {
  constexpr uint32_t kDeferredLoads = 4, kLoadLines = 0x10, kFailCriticalErrors = 0x200;
  static std::once_flag once;
  std::call_once(once, [] {
    WutLoadDbgHelpH();
    SymSetOptions(kDeferredLoads | kLoadLines | kFailCriticalErrors);
    SymInitialize();
  });
}

const char16_t* BaseTypeName(uint32_t number) {
  struct BaseType {
    uint32_t number;
    const char16_t* name;
  };
  static constexpr BaseType kTypes[] = {
      {1, u"void "},    {2, u"char"},     {3, u"wchar_t"}, {6, u"int"},    {7, u"UINT"},      {8, u"double"},
      {9, u"BCD"},      {10, u"bool"},    {13, u"long"},   {14, u"ULONG"}, {25, u"Currency"}, {26, u"Date"},
      {27, u"VARIANT"}, {28, u"Complex"}, {29, u"bit"},    {30, u"BSTR"},  {31, u"HRESULT"},
  };
  const BaseType* found = std::ranges::find(kTypes, number, &BaseType::number);
  return found == std::end(kTypes) ? u"???" : found->name;
}

// Follows pointers to the type they end at, with one star for each level. A pointer to a pointer
// to the unnamed base type 6 takes two rounds for the stars and gives "int**" in the third.
std::u16string TypeName(uint32_t type) {
  constexpr size_t kMostLevels = 32;  // damaged symbols may lead in a circle
  std::u16string stars;
  for (; stars.size() < kMostLevels; stars += u'*') {
    SymbolType description;
    if (!TheDebugHelp().TypeOf(type, description)) break;
    if (!description.name.empty()) return description.name + stars;
    if (description.points_to == 0) return BaseTypeName(description.base_type) + stars;
    type = description.points_to;
  }
  // Reached by a failed lookup as well as by too many levels, so the stars show how far the search
  // came.
  return u"???" + stars;
}

const char16_t* SymbolKindTag(int32_t kind) {
  static constexpr const char16_t* kTags[] = {u"none:", u"coff:", u"codeview:", u"pdb:", u"exp:",
                                              u"def:",  u"sym:",  u"dia:",      u"vir:"};
  if (kind == kNoModule) return u"????";
  return kind >= 0 && kind < std::ssize(kTags) ? kTags[kind] : u"???:";
}

void AppendNumber(std::u16string& text, const char16_t* format, uint32_t number) {
  char16_t piece[32];
  FormatText(piece, std::size(piece), format, number);
  text += piece;
}

void AppendParameters(std::u16string& text, const StackFrame& frame) {
  // Must start as an empty string, because the callback appends behind the text that it finds
  // here.
  char16_t buffer[2048] = u"";
  _ParameterTextS parameters{buffer, std::size(buffer)};
  TheDebugHelp().EnumSymbols(frame, [&](const FrameSymbol& found) {
    const _SymbolInfoS symbol{found.name.c_str(), found.type, found.is_parameter};
    return WutEnumSymbolsCallbackB(&symbol, sizeof symbol, &parameters);
  });
  text.append(u"(").append(buffer).append(u")");
}

void AppendFrame(std::u16string& text, const StackFrame& frame) {
  DebugHelp& help = TheDebugHelp();
  text.append(SymbolKindTag(help.SymbolKind(frame.instruction))).append(u"!");
  CodeSymbol symbol;
  text += help.SymbolAt(frame.instruction, symbol) ? symbol.name + u" +0x" : u"??? ";
  // The number follows even when no symbol was found. Eight digits hold only the low 32 bits of
  // the displacement.
  AppendNumber(text, u"%08x", static_cast<uint32_t>(symbol.displacement));
  AppendParameters(text, frame);
  if (CodeLine line; help.LineAt(frame.instruction, line)) {
    AppendNumber(text, u" Line #%u of ", line.number);
    text += line.file;
  }
  text += u'\n';
}

}  // namespace

bool WutEnumSymbolsCallbackB(const _SymbolInfoS* symbol, uint32_t, _ParameterTextS* parameters) {
  if (!symbol || !parameters || !parameters->text) return false;
  // Other symbols of the frame are passed over with true, since false would end the enumeration.
  if (!symbol->is_parameter) return true;
  // The length gives both the place to append at and the need for a comma: after "int count" it is
  // 9, so ", wchar_t* name" goes to index 9.
  const size_t length = wcsnlen(parameters->text, parameters->size);
  std::u16string addition = length > 0 ? u", " : u"";
  addition.append(TypeName(symbol->type)).append(u" ").append(TextOrEmpty(symbol->name));
  CopyCut(parameters->text + length, parameters->size - length, addition);
  return true;
}

// `end` is the number of the first frame left out, not a count: skip 1 and end 3 give frames 1 and
// 2. Inlining would remove this function's own frame and shift the numbers.
[[gnu::noinline]] char16_t* WutDumpStackTraceV(uint32_t skip, uint32_t end) {
  WutInitSymbolsV();
  StackFrame frame;
  RtlCaptureContext(frame);
  std::u16string text;
  for (uint32_t number = 0; number < end; ++number) {
    if (number >= skip) AppendFrame(text, frame);
    // Skipped frames are walked too, as each frame is found from the one before.
    if (!StackWalk64(frame) || frame.instruction == 0) break;
  }
  return NewText(text);
}
