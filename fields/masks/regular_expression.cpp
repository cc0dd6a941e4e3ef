// Regular expressions (zqkrnl/regexp.h).
//
// Tcl keeps a compiled expression inside the object of its pattern, so a handle holds a reference to that
// object. No interpreter is needed.
#include "zqkrnl/regexp.h"

#include <tcl.h>
#include <unistd.h>

#include <clocale>
#include <csignal>
#include <string>

#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "platform/host_library.h"
#include "zqkrnl/mem.h"

struct _RegExpS {
  static constexpr uint16_t kTag = 0x5245;
  uint16_t tag;
  Tcl_Obj* pattern;
  Tcl_RegExp compiled;  // belongs to the pattern
  bool runs_to_end;     // see RunningToEnd
};

namespace {

static_assert(sizeof(Tcl_UniChar) == sizeof(char16_t));

constexpr int32_t kFailed = -1;
// Longer texts are refused, since Tcl ends the process when it is given one that it cannot hold.
constexpr size_t kLongestText = size_t{1} << 28;

struct Tcl : platform::HostLibrary {
  Tcl() : HostLibrary("tcl") {
    if (*this) Start();
  }

  // Starts Tcl, and then restores the process's locale and its handling of SIGPIPE. Tcl changes both, but
  // they are the host's to decide.
  void Start() const {
    std::string locale = std::setlocale(LC_ALL, nullptr);
    struct sigaction on_broken_pipe;
    sigaction(SIGPIPE, nullptr, &on_broken_pipe);
    Tcl_FindExecutable(nullptr);
    sigaction(SIGPIPE, &on_broken_pipe, nullptr);
    std::setlocale(LC_ALL, locale.c_str());
  }

  // Returns a text object with one reference, which Release gives back.
  Tcl_Obj* NewText(std::u16string_view text) const {
    Tcl_Obj* object =
        Tcl_NewUnicodeObj(reinterpret_cast<const Tcl_UniChar*>(text.data()), static_cast<int>(text.size()));
    Tcl_IncrRefCount(object);
    return object;
  }
  void Release(Tcl_Obj* object) const { Tcl_DbDecrRefCount(object, "", 0); }

  ZQ_HOST_FUNCTION(Tcl_FindExecutable);
  ZQ_HOST_FUNCTION(Tcl_NewUnicodeObj);
  ZQ_HOST_FUNCTION(Tcl_DbDecrRefCount);
  ZQ_HOST_FUNCTION(Tcl_GetRegExpFromObj);
  ZQ_HOST_FUNCTION(Tcl_RegExpExecObj);
  ZQ_HOST_FUNCTION(Tcl_RegExpGetInfo);
  ZQ_HOST_FUNCTION(Tcl_FinalizeThread);
};

const Tcl& LoadTcl() {
  static const Tcl& tcl = *new Tcl;
  return tcl;
}

// Tells Tcl that a thread has ended: until then it keeps the thread's latest expressions. The main thread
// ends with the process, and may free expressions until the very last.
struct ThreadEnd {
  ~ThreadEnd() {
    if (gettid() != getpid()) LoadTcl().Tcl_FinalizeThread();
  }
};

// Returns a pattern with a back reference so changed that it runs on to the end of the text; a last, empty
// group marks where its own match ends. The result is empty for all other patterns. Without this, Tcl's
// search never ends when such a pattern looks like an empty match before the end of the text and then turns
// out to be none, as "()?\1$" does at a line end.
std::u16string RunningToEnd(std::u16string_view pattern) {
  constexpr size_t kNone = std::u16string_view::npos;
  auto is_back_reference = [](char16_t a, char16_t b) { return a == u'\\' && b >= u'1' && b <= u'9'; };
  if (std::adjacent_find(pattern.begin(), pattern.end(), is_back_reference) == pattern.end()) return {};
  if (pattern.starts_with(u"***:")) pattern.remove_prefix(4);
  if (pattern.starts_with(u"***")) return {};  // a literal text

  std::u16string_view options;  // they must stay in front
  if (pattern.size() > 2 && pattern.starts_with(u"(?") && platform::iswalpha(pattern[2]))
    options = pattern.substr(0, pattern.find(u')') + 1);
  if (options.find_first_of(u"beq") != kNone) return {};  // another syntax
  size_t spacing = options.find_last_of(u"tx");
  bool may_end_in_comment = spacing != kNone && options[spacing] == u'x';
  return std::u16string(options)
      .append(u"(?:")
      .append(pattern.substr(options.size()))
      .append(may_end_in_comment ? u"\n" : u"")
      .append(uR"()()(?:.|\n)*\Z)");
}

// Compiles a pattern in the place of the handle's former one, and returns whether it could.
bool Compile(const Tcl& tcl, _RegExpS& expression, std::u16string_view pattern, int flags) {
  if (expression.pattern) tcl.Release(expression.pattern);
  expression.pattern = tcl.NewText(pattern);
  expression.compiled = tcl.Tcl_GetRegExpFromObj(nullptr, expression.pattern, flags);
  return expression.compiled;
}

}  // namespace

_RegExpS* RegExpCompileExpH(const char16_t* pattern, bool ignore_case, bool multi_line) {
  std::u16string_view text = TextOrEmpty(pattern);
  if (!pattern || text.size() > kLongestText) return nullptr;
  const Tcl& tcl = LoadTcl();
  if (!tcl) {  // not in silence: every value would pass its mask
    ReportAndBreak(Place(Module::MASKSTR, 2), u"The Tcl library is missing", {});
    return nullptr;
  }
  auto* expression = static_cast<_RegExpS*>(MemAllocP(sizeof(_RegExpS)));
  if (!expression) return nullptr;
  thread_local const ThreadEnd of_this_thread;

  // CANMATCH changes no result. It keeps Tcl from handing simple patterns, when no place is asked for, to its
  // wildcard matcher, which has other rules for case.
  int flags = TCL_REG_ADVANCED | TCL_REG_CANMATCH | (ignore_case ? TCL_REG_NOCASE : 0) |
              (multi_line ? TCL_REG_NLANCH : 0);
  expression->tag = _RegExpS::kTag;
  if (Compile(tcl, *expression, text, flags)) {
    std::u16string longer = RunningToEnd(text);
    expression->runs_to_end = !longer.empty();
    if (longer.empty() || Compile(tcl, *expression, longer, flags)) return expression;
  }
  RegExpFreeV(expression);
  return nullptr;
}

int32_t RegExpExecI(_RegExpS* expression, const char16_t* text, uint32_t length, int32_t* start,
                    int32_t* end) {
  if (start) *start = -1;
  if (end) *end = -1;
  if (!LiveOrNull<_RegExpS>(expression) || !text) return kFailed;
  std::u16string_view searched = ViewOf(text, length);
  if (searched.size() > kLongestText) return kFailed;

  const Tcl& tcl = LoadTcl();
  Tcl_Obj* object = tcl.NewText(searched);
  // To tell where the match lies, Tcl searches a second time.
  constexpr int kNoPlace = 0, kWholeMatch = 1, kAllGroups = -1;
  const bool wants_place = start || end;
  const int places = expression->runs_to_end ? kAllGroups : wants_place ? kWholeMatch : kNoPlace;
  int found = tcl.Tcl_RegExpExecObj(nullptr, expression->compiled, object, 0, places, 0);
  if (found == 1 && wants_place) {
    Tcl_RegExpInfo info;
    tcl.Tcl_RegExpGetInfo(expression->compiled, &info);
    if (start) *start = static_cast<int32_t>(info.matches[0].start);
    if (end) *end = static_cast<int32_t>(info.matches[expression->runs_to_end ? info.nsubs : 0].end);
  }
  tcl.Release(object);
  return found < 0 ? kFailed : found;
}

void RegExpFreeV(_RegExpS* expression) {
  if (!LiveOrNull<_RegExpS>(expression)) return;
  LoadTcl().Release(expression->pattern);
  expression->tag = kDeadTag;
  Expect(MemFreeF(expression), Place(Module::MASKSTR, 3));
}
