// A program's row in the repository: its description and its date (zqkrnl/prgload.h).
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "foundation/text/format.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prgload.h"

namespace {

// Each place that can report an error has its own number, from 30 to 34 so far. A new one needs a
// free number, or two places could not be told apart.
constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGINFO, number); }

// Both names pass through KeyText, so that the spelling the caller uses does not decide whether
// the row is found.
struct ProgramKey {
  ProgramKey(const char16_t* system_name, const char16_t* program_name) {
    system.Set(system_name);
    program.Set(program_name);
  }
  // The first failure is returned, and the second name is then not bound.
  ResultCode Bind(RepositoryQuery& query, const char16_t* first, const char16_t* second) const {
    const ResultCode result = query.Bind(first, system.text);
    return result ? result : query.Bind(second, program.text);
  }
  KeyText<kMostModuleName> system, program;
};

const char16_t* LanguageName(uint32_t language) {
  constexpr TwoLanguages kNames[] = {{u"Français", u"French"},
                                     {u"Anglais", u"English"},
                                     {u"Espagnol", u"Spanish"},
                                     {u"Allemand", u"German"},
                                     {u"Italien", u"Italian"}};
  // The numbers start at 1. For 0 the unsigned subtraction wraps to 4294967295, which fails the
  // test like 6 does, so both give a question mark; 5 gives index 4, Italian.
  return language - 1 < std::size(kNames) ? kNames[language - 1].Now() : u"?";
}

// Defines a query's columns one after the other. They go straight into the members that they fill.
class Outputs {
 public:
  // Only a reference is kept, so the query must outlive this object.
  explicit Outputs(RepositoryQuery& query) : query_(query) {}
  ResultCode result() const { return result_; }

  // The width is one less than the buffer, which leaves room for the final zero: lock[4] takes
  // three characters. An empty span must not be passed, since its size less one would wrap.
  void Text(std::span<char16_t> text, uint32_t type = kFldAlphanumeric) {
    Define(text.data(), static_cast<uint32_t>(text.size() - 1), type);
    texts_.push_back(text);
  }
  void Date(_DatePacketS& date) { Define(&date, sizeof date, kFldDateTime); }
  // To be called after the fetch, when the buffers are filled. Everything behind the trimmed text
  // becomes zero, the last character included, so each text is terminated.
  void CutBlanks() {
    for (std::span<char16_t> text : texts_)
      std::ranges::fill(text.subspan(TrimmedLength(text.data(), text.size() - 1)), 0);
  }

 private:
  // Columns are numbered from 1 in the order of the calls, which must therefore be that of the
  // SELECT list. After a failure nothing more is defined, and result() keeps the first error.
  void Define(void* buffer, uint32_t width, uint32_t type) {
    if (result_ == kSuccess) result_ = DbDefineF(query_, ++count_, buffer, width, nullptr, type, nullptr);
  }

  RepositoryQuery& query_;
  std::vector<std::span<char16_t>> texts_;
  uint32_t count_ = 0;
  ResultCode result_ = kSuccess;
};

// Hands the result back unchanged, so that it can stand in a return or a condition; success is not
// reported.
ResultCode Reported(RepositoryQuery& query, ResultCode result, uint32_t place) {
  if (result != kSuccess) DbReportV(query, result, static_cast<int32_t>(place));
  return result;
}

}  // namespace

// The members of base and section_path are filled directly by the fetch, so they count only on
// kSuccess. The buffer for section_path must be as large as the program's own, whose size is
// assumed below.
ResultCode PrgReadPrgBaseInfoF(const char16_t* system, const char16_t* program, uint32_t language,
                               _PrgBaseInfoS* base, char16_t* section_path) {
  if (!system || !program || !base || !section_path) return kBadParameter;
  RepositoryQuery query(Here(30));
  if (query.Open(
          u"SELECT X.SECTFULLPATH,APPFULLNAME,APPSUBSYSTNAME,APPAUTHOR,APPVERSION,APPCREATION,APPMODIF,"
          u"APPFUNCTION,APPLOCK,APPDEFQV,APPDEFQH,APPDEFIMP,APPDEFLST FROM SYSTAPP X,SYSTAPPTXT Y WHERE "
          u"X.APPSYSTNAME=:1 AND X.APPNAME=:2 AND X.APPSYSTNAME=Y.APPSYSTNAME AND X.APPNAME=Y.APPNAME AND "
          u"LANGUE=:3") != kSuccess) {
    ShowMessage(kMessageNoRepository, {});
    return kAlreadyShown;
  }
  // Numbers are fetched as text and converted later. The greatest language number has ten digits,
  // which fit into language_text with the final zero.
  char16_t action_groups[13], lock[4], language_text[12];
  Outputs outputs(query);
  using Text = std::span<char16_t>;
  // The thirteen columns follow the SELECT list: five texts, two dates, two numbers and four names
  // of groups.
  for (Text text : {Text(section_path, std::size(Program().section_path)), Text(base->full_name),
                    Text(base->chain_menu), Text(base->author), Text(base->version)})
    outputs.Text(text);
  outputs.Date(base->created);
  outputs.Date(base->changed);
  outputs.Text(action_groups, kFldNumber);
  outputs.Text(lock, kFldNumber);
  for (Text text : {Text(base->record_group), Text(base->list_group), Text(base->print_group),
                    Text(base->selection_group)})
    outputs.Text(text);

  const ProgramKey key(system, program);
  FormatInto(language_text, u"%u", {language});
  // Each step runs only if those before it succeeded, so the first error is the one reported.
  ResultCode result = outputs.result();
  if (!result) result = key.Bind(query, u":1", u":2");
  if (!result) result = query.Bind(u":3", language_text, kFldNumber);
  if (!result) result = DbExecF(query);
  if (result) return Reported(query, result, Here(31));
  result = DbFetchF(query);
  if (result == kNotFound) ShowMessage(kMessageNotInLanguage, {program, LanguageName(language), system});
  // A missing row has had its message above and is tested first, so that it is not reported as a
  // database error as well.
  if (result == kNotFound || Reported(query, result, Here(32))) return kAlreadyShown;

  // This must come before the tests below: a name of blanks only becomes empty and then gets its
  // default.
  outputs.CutBlanks();
  base->action_groups = static_cast<uint32_t>(platform::_wtoi64(action_groups));
  base->debugger_locked = platform::_wtoi64(lock) != 0;
  // The record group has no default and may stay empty.
  if (!*base->list_group) CopyCut(base->list_group, u"$QH1");
  if (!*base->print_group) CopyCut(base->print_group, u"$IMP");
  if (!*base->selection_group) CopyCut(base->selection_group, u"$LST");
  return kSuccess;
}

ResultCode PrgReadPrgLastModifDateF(const char16_t* system, const char16_t* program, bool show_errors,
                                    _DatePacketS* date) {
  if (!system || !program || !date) return kBadParameter;
  // With show_errors the user sees the message, and kAlreadyShown keeps the caller from repeating
  // it. Otherwise the error is only added to the list, and a missing repository gives kNotFound
  // just as a missing program does.
  auto tell = [&](uint32_t message) -> ResultCode {
    constexpr uint32_t kLevelFatal = 4;
    if (show_errors) {
      ShowMessage(message, {program, system});
      return kAlreadyShown;
    }
    PrgAddVAErrWithResH(nullptr, message, kNotFound, kLevelFatal, u"Init", kObjectNone, nullptr, program,
                        system);
    return kNotFound;
  };
  RepositoryQuery query(Here(33));
  // The base class's Open is called by name because it takes the report mode, which keeps a
  // failure quiet when show_errors is false.
  if (query.DbCursor::Open(DbVltConnH(), u"SELECT APPMODIF FROM SYSTAPP WHERE APPSYSTNAME=:1 AND APPNAME=:2",
                           show_errors ? kReportAlways : kReportNever) != kSuccess)
    return tell(kMessageNoRepository);
  const ProgramKey key(system, program);
  ResultCode result = DbDefineF(query, 1, date, sizeof *date, nullptr, kFldDateTime, nullptr);
  if (!result) result = key.Bind(query, u":1", u":2");
  if (!result) result = DbExecF(query);
  if (!result) result = DbFetchF(query);
  // Only a missing row gets the message about the program; success passes through Reported as it
  // is.
  return result == kNotFound ? tell(kMessageNoProgram) : Reported(query, result, Here(34));
}
