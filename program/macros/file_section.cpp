// Macro-commands in a program's local file.
//
//   section    macro-commands, from the newest | u32 0
//   macro      u32 513 | MacroImage | SQL | description | questions | u32 0
//   question   u32 514 | QuestionImage | the record of its field, unless the dictionary has lost it
//   text       u32 n, n characters
#include <memory>
#include <ranges>

#include "environment/files/checked_reader.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "program/macros/macro.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/mod.h"

using namespace macros;

namespace {

constexpr uint32_t kNotRead = Place(Module::MACREP, 30), kMacroNotMade = Place(Module::MACREP, 31),
                   kQuestionNotMade = Place(Module::MACREP, 32);
constexpr uint32_t kMacroFollows = 513, kQuestionFollows = 514, kEnd = 0;

struct MacroImage {
  char16_t unique_name[kMostName + 1], name[kMostName + 1];
  uint32_t type;
  int32_t scope;
  char16_t scope_id[kMostName + 1], card_name[kMostCardName + 1];
  uint32_t accelerator;
};
static_assert(sizeof(MacroImage) == 272 && offsetof(MacroImage, name) == 66 &&
              offsetof(MacroImage, type) == 132 && offsetof(MacroImage, scope) == 136 &&
              offsetof(MacroImage, scope_id) == 140 && offsetof(MacroImage, card_name) == 206 &&
              offsetof(MacroImage, accelerator) == 268);

struct QuestionImage {
  char16_t name[kMostQuestionName + 1], argument_name[kMostArgumentName + 1];
  uint8_t lacks_field;
  uint8_t unused[5];
};
static_assert(sizeof(QuestionImage) == 192 && offsetof(QuestionImage, argument_name) == 62);

template <size_t N>
const char16_t* Terminated(char16_t (&name)[N]) {
  name[N - 1] = 0;
  return name;
}

// ---- Writing. The file remembers a write that has failed.

void WriteNumber(_BufFileS* file, uint32_t number) { FileWriteNByteF(file, &number, sizeof number); }

void WriteText(_BufFileS* file, std::u16string_view text) {
  WriteNumber(file, static_cast<uint32_t>(text.size()));
  FileWriteNByteF(file, text.data(), static_cast<uint32_t>(text.size() * sizeof(char16_t)));
}

ResultCode WriteMacro(_BufFileS* file, _MacroS& macro) {
  if (macro.sql.size() > kMostSql) return kValueTruncated;
  MacroImage image = {};
  CopyCut(image.unique_name, macro.unique_name);
  CopyCut(image.name, macro.name);
  image.type = macro.type;
  image.scope = macro.scope;
  CopyCut(image.scope_id, macro.scope_id);
  CopyCut(image.card_name, macro.card_name);
  image.accelerator = macro.accelerator;
  WriteNumber(file, kMacroFollows);
  FileWriteNByteF(file, &image, sizeof image);
  WriteText(file, macro.sql);
  WriteText(file, std::u16string_view(macro.description).substr(0, kMostDescription));
  return MacroWriteQuestionsToFileF(file, &macro);
}

// ---- Reading. The first failure ends it, and has been reported.

class SectionReader {
 public:
  explicit SectionReader(_BufFileS* valid_file) : file_(valid_file), reader_(valid_file) {}

  ResultCode ReadMacros() {
    while (reader_.Marker<uint32_t>()) {
      if (ResultCode result = ReadMacro()) return result;
    }
    return reader_.Finish(kNotRead);
  }

  ResultCode ReadQuestions(uint32_t menu_id) {
    QuestionImage image;
    while (reader_.Marker<uint32_t>() && reader_.Block(&image, sizeof image)) {
      if (ResultCode result = ReadQuestion(menu_id, image)) {
        ReportAndBreak(result, kQuestionNotMade, u"Code=%i, Field=%s", {result, image.name});
        return result;
      }
    }
    return reader_.Finish(kNotRead);
  }

  void DeleteWhatWasRead() {
    for (uint32_t menu_id : made_) MacroDelMacroF(menu_id);
  }

 private:
  ResultCode ReadMacro() {
    MacroImage image;
    char16_t sql[kMostSql + 1], description[kMostDescription + 1];
    reader_.Block(&image, sizeof image);
    reader_.WholeText(sql);
    reader_.WholeText(description);
    if (!reader_) return reader_.Finish(kNotRead);
    uint32_t& menu_id = made_.emplace_back();
    const ResultCode result =
        MacroCreateMacroF(Terminated(image.unique_name), Terminated(image.name), image.type, image.scope,
                          Terminated(image.scope_id), sql, description, image.accelerator,
                          Terminated(image.card_name), kMacroStored, &menu_id);
    const bool lacks_only_menu = result == kAlreadyShown;
    if (result == kSuccess || lacks_only_menu) return ReadQuestions(menu_id);
    ReportAndBreak(result, kMacroNotMade, u"Code=%i, Menu=%u", {result, menu_id});
    return result;
  }

  ResultCode ReadQuestion(uint32_t menu_id, QuestionImage& image) {
    const char16_t *name = Terminated(image.name), *argument_name = Terminated(image.argument_name);
    _MacroS* macro = Find(menu_id);
    if (!macro) return kNotFound;
    if (MacroFindQuestionP(menu_id, name)) return kAlreadyExists;
    if (image.lacks_field) {
      AppendQuestion(*macro, name, argument_name);
      return kSuccess;
    }
    KXGrp* group = FindOrMakeGroupOf(*macro);
    if (!group) return kOutOfMemory;
    if (!choices_) choices_ = std::make_unique_for_overwrite<char16_t[]>(kChoiceBufferSize);
    if (ResultCode result = FldReadFldFromFileF(ModFindPrivateModuleH(), file_, group, false, choices_.get()))
      return result;
    macro = Find(menu_id);
    if (!macro) return kNotFound;
    AppendQuestion(*macro, name, argument_name);
    return MacroArgGetFldH(&macro->questions.back()) ? kSuccess : kBadRecord;
  }

  _BufFileS* const file_;
  CheckedReader reader_;
  std::unique_ptr<char16_t[]> choices_;
  std::vector<uint32_t> made_;
};

}  // namespace

ResultCode MacroWriteQuestionsToFileF(_BufFileS* file, _MacroS* macro) {
  if (!FileValidHndH(file) || !macro) return kBadHandle;
  for (_MacroQuestS& question : macro->questions) {
    QuestionImage image = {};
    CopyCut(image.name, question.name);
    CopyCut(image.argument_name, question.argument_name);
    _FldS* field = MacroArgGetFldH(&question);
    image.lacks_field = !field;
    WriteNumber(file, kQuestionFollows);
    FileWriteNByteF(file, &image, sizeof image);
    if (ResultCode result = field ? FldWriteFldToFileF(file, field) : kSuccess) return result;
  }
  WriteNumber(file, kEnd);
  return WritingResult(file);
}

ResultCode MacroWriteAllToFileF(_BufFileS* file) {
  if (!FileValidHndH(file)) return kBadHandle;
  for (uint32_t menu_id : std::views::reverse(MenuIds())) {
    _MacroS* macro = Find(menu_id);
    if (ResultCode result = macro ? WriteMacro(file, *macro) : kSuccess) return result;
  }
  WriteNumber(file, kEnd);
  if (ResultCode result = WritingResult(file)) return result;
  MacroDelOutOfScopeMacroV();
  return kSuccess;
}

ResultCode MacroReadQuestionsFromFileF(_BufFileS* file, _MacroS* macro, void*) {
  if (!FileValidHndH(file) || !macro) return kBadHandle;
  return SectionReader(file).ReadQuestions(macro->menu_id);
}

ResultCode MacroReadAllFromFileF(_BufFileS* file) {
  if (!FileValidHndH(file)) return kBadHandle;
  SectionReader section(file);
  const ResultCode result = section.ReadMacros();
  if (result) section.DeleteWhatWasRead();
  MacroDelOutOfScopeMacroV();
  return result;
}
