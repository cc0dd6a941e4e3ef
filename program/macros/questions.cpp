// The questions of macro-commands. A question is only two names; all else is in its field.
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "program/macros/macro.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prg.h"

using namespace macros;

namespace {

constexpr uint32_t kFieldNotDeleted = Place(Module::MACDEF, 10), kGroupNotDeleted = Place(Module::MACDEF, 11);

_WrpClassS wrapper_class;

struct GroupName {
  explicit GroupName(uint32_t menu_id) { platform::FormatText(text, std::size(text), u"$%u", menu_id); }
  char16_t text[12];
};

_MacroQuestS* FindBy(uint32_t menu_id, std::u16string _MacroQuestS::*key, std::u16string_view name) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return nullptr;
  for (_MacroQuestS& question : macro->questions) {
    if (platform::EqualNoCase(question.*key, name)) return &question;
  }
  return nullptr;
}

_MacroQuestS* AtPosition(uint32_t menu_id, uint32_t position) {
  return MacroArgGetNArgH(menu_id, position ? position - 1 : 0);
}

// Deletes a question and its field. It leaves the list first: whoever hears of its end finds it no more.
void Delete(_MacroQuestS& question) {
  _MacroS& macro = *question.owner;
  const FieldRef field(MacroArgGetFldH(&question));
  std::list<_MacroQuestS> going;
  going.splice(going.end(), macro.questions,
               std::ranges::find_if(macro.questions, [&](const auto& other) { return &other == &question; }));
  MarkChanged(macro);
  WrpDetachFromWrapperV(&wrapper_class, question.wrappers);
  if (field) Expect(FldDelFldF(field.Get()), kFieldNotDeleted);
}

}  // namespace

KXGrp* macros::GroupOf(const _MacroS& macro) { return KXGrp::FindGrpPo(GroupName(macro.menu_id).text); }

KXGrp* macros::FindOrMakeGroupOf(const _MacroS& macro) {
  KXGrp* group = GroupOf(macro);
  return group ? group : KXGrp::AddGrpPo(ModFindPrivateModuleH(), GroupName(macro.menu_id).text);
}

void macros::AppendQuestion(_MacroS& macro, const char16_t* name, const char16_t* argument_name) {
  _MacroQuestS& question = macro.questions.emplace_back();
  question.name = NameOf(name, kMostQuestionName);
  question.argument_name = NameOf(argument_name, kMostArgumentName);
  question.owner = &macro;
}

void macros::DeleteQuestions(_MacroS& macro) {
  MacroDelAllMacroFldF(macro.menu_id);
  // A damaged file may have left a field that belongs to no question.
  FldGrpDelAllFldF(GroupName(macro.menu_id).text);
  if (KXGrp* group = GroupOf(macro)) Expect(KXGrp::DelGrpF(group), kGroupNotDeleted);
}

void macros::DetachQuestions(_MacroS& macro) {
  for (_MacroQuestS& question : macro.questions) WrpDetachFromWrapperV(&wrapper_class, question.wrappers);
}

ResultCode MacroCreateMacroFldF(uint32_t menu_id, const char16_t* field_name, uint32_t logical_position,
                                const char16_t* table, const char16_t* prompt, const char16_t* default_answer,
                                const char16_t* argument_name, uint32_t attributes, bool mark_changed) {
  _MacroS* macro = Find(menu_id);
  if (!macro) return kNotFound;
  if (MacroFindQuestionP(menu_id, field_name)) return kAlreadyExists;
  KXGrp* group = FindOrMakeGroupOf(*macro);
  if (!group) return kOutOfMemory;
  if (ResultCode result =
          FldReadFldFromVltF(ModFindPrivateModuleH(), PrgGetSysNamePsz(), EnvGetCurLangU(), group, field_name,
                             logical_position, table, attributes, prompt, u"", u"", u"", u"", u"", 0,
                             kNotGiven, kNotGiven, kNotGiven, kNotGiven, kNotGiven, kNotGiven, kNotGiven))
    return result;

  macro = Find(menu_id);
  if (!macro) return kNotFound;
  AppendQuestion(*macro, field_name, argument_name);
  if (mark_changed) MarkChanged(*macro);
  const FieldRef field(MacroArgGetFldH(&macro->questions.back()));
  const ResultCode result = FldSetDefValF(field.Get(), default_answer);
  if (field) FldResolveFldAtChoiceListV(field.Get());
  return result;
}

ResultCode MacroDelMacroFldF(uint32_t menu_id, const char16_t* field_name) {
  _MacroQuestS* question = MacroFindQuestionP(menu_id, field_name);
  if (!question) return kNotFound;
  Delete(*question);
  return kSuccess;
}

ResultCode MacroDelAllMacroFldF(uint32_t menu_id) {
  if (!Find(menu_id)) return kNotFound;
  while (_MacroQuestS* first = MacroArgGetNArgH(menu_id, 0)) Delete(*first);
  return kSuccess;
}

_MacroQuestS* MacroFindQuestionP(uint32_t menu_id, const char16_t* field_name) {
  return FindBy(menu_id, &_MacroQuestS::name, NameOf(field_name, kMostQuestionName));
}

uint32_t MacroGetNbOfMacroFldU(uint32_t menu_id) { return Find(menu_id) ? MacroArgGetCountU(menu_id) : 0; }

ResultCode MacroFindMacroFldByPosU(uint32_t menu_id, uint32_t position, _FldS** field) {
  _MacroQuestS* question = AtPosition(menu_id, position);
  if (field) *field = MacroArgGetFldH(question);
  return question ? kSuccess : kNotFound;
}

ResultCode MacroGetNbOfMacroArgU(uint32_t menu_id, uint32_t position, const char16_t** argument_name) {
  _MacroQuestS* question = AtPosition(menu_id, position);
  if (argument_name) *argument_name = MacroArgGetNamePsz(question);
  return question ? kSuccess : kNotFound;
}

// ---- Questions as arguments

uint32_t MacroArgGetCountU(uint32_t menu_id) {
  const _MacroS* macro = Find(menu_id);
  return macro ? static_cast<uint32_t>(macro->questions.size()) : kNoMacro;
}

_MacroQuestS* MacroArgGetNArgH(uint32_t menu_id, uint32_t index) {
  _MacroS* macro = Find(menu_id);
  return macro && index < macro->questions.size() ? &*std::next(macro->questions.begin(), index) : nullptr;
}

_MacroQuestS* MacroArgFindByNameH(uint32_t menu_id, const char16_t* argument_name) {
  return FindBy(menu_id, &_MacroQuestS::argument_name, NameOf(argument_name, kMostArgumentName));
}

_MacroQuestS* MacroArgFindByFldNameH(uint32_t menu_id, const char16_t* field_name) {
  return MacroFindQuestionP(menu_id, field_name);
}

bool MacroArgIsHndValidB(_MacroQuestS* question) { return question; }

_FldS* MacroArgGetFldH(_MacroQuestS* question) {
  if (!question) return nullptr;
  return FldGrpFindFldH(GroupName(question->owner->menu_id).text, question->name.c_str());
}

uint32_t MacroArgGetFatherU(_MacroQuestS* question) { return question ? question->owner->menu_id : kNoMacro; }

const char16_t* MacroArgGetNamePsz(_MacroQuestS* question) {
  return question ? question->argument_name.c_str() : nullptr;
}

void MacroArgRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                              WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&wrapper_class, kind, create, detach, add_reference, release);
}

void* MacroArgGetWrapperObjP(_MacroQuestS* question, uint32_t kind) {
  return question ? WrpGetWrapperObjP(question, &wrapper_class, kind, question->wrappers) : nullptr;
}
