// A module's actions from the repository, and their section of its local file:
//
//   { u32 kRecordFollows, FileHead, name, tooltip, status bar text, button text, help text } ..., u32 0
//
// A text is a u32 count and its characters.
#include "modules/actions/action.h"
#include "modules/actions/section.h"
#include "platform/code_page.h"

using namespace actions;

namespace {

constexpr uint32_t kNoCommand = ActionPlace(10), kNotBound = ActionPlace(11), kNotDefined = ActionPlace(12),
                   kNotExecuted = ActionPlace(13), kNotFetched = ActionPlace(14),
                   kNotClosed = ActionPlace(15), kRowRefused = ActionPlace(16), kNotSorted = ActionPlace(17),
                   kNotRead = ActionPlace(18), kRecordRefused = ActionPlace(19);

constexpr uint32_t kMostTooltip = 40, kMostLine = 80, kMostHelp = kLongTextSize - 1;
constexpr uint32_t kMostTexts[_ActionS::kTextCount] = {kMostTooltip, kMostLine, kMostLine, kMostHelp};

struct Row {
  // The help text has no output of its own, which every fetch would pad to its whole width.
  static constexpr uint32_t kHelpColumn = 9;

  siblings::DbText<kMostActionName> name;
  DbNumber<12> id, category, state, inactive;
  siblings::DbText<kMostTooltip> tooltip;
  siblings::DbText<kMostLine> status_bar_text, button_text;
};

ResultCode CreateFromRow(_ModuleS* module, uint32_t bank, Row& row, _FVSqlS* cursor, bool& id_clash) {
  uint32_t size = 0;
  const auto* bytes = static_cast<const char*>(DbColBytesP(cursor, Row::kHelpColumn, &size));
  const std::u16string help = platform::Utf16({bytes, size});
  const Definition definition = {
      .bank = bank,
      .name = row.name.Cut(),
      .category = row.category.Value(),
      .id = row.id.IsBlank() ? kActAutomaticId : row.id.Value(),
      .texts = {row.tooltip.Stored(), row.status_bar_text.Stored(), row.button_text.Stored(),
                std::u16string_view(help).substr(0, kMostHelp)},
      .state = row.state.Value(),
      .made_at_run_time = false,
      .alive = row.inactive.Value() == 0,
  };
  const ResultCode result = Create(module, definition, Source::kRepository);
  if (result == kAlreadyShown) {  // a clash of ids costs only this row
    id_clash = true;
    return kSuccess;
  }
  Expect(result, kRowRefused);
  return result;
}

ResultCode ReadRows(_ModuleS* module, uint32_t bank, const char16_t* command, const ModuleKey& key,
                    const NumberText& language, bool& id_clash) {
  using enum OnFailure;
  Row row;
  RepositoryQuery query(kNotClosed);
  if (query.Open(command) != kSuccess) return kSqlParseError;
  ResultCode result = query.Check(
      query.BindAll({{u":1", key.system.text}, {u":2", language.text, kFldNumber}, {u":3", key.name.text}}),
      kInternalError, kNotBound);
  if (result != kSuccess) return result;
  result = query.DefineAll(row.name, row.id, row.category, row.state, row.tooltip, row.status_bar_text,
                           row.button_text, row.inactive);
  if (query.Check(result, kInternalError, kNotDefined) != kSuccess) return result;
  if ((result = query.Execute(kNotExecuted)) != kSuccess) return result;
  return query.ForEachRow(kInternalError, kNotFetched,
                          [&] { return CreateFromRow(module, bank, row, query, id_clash); });
}

struct FileHead {
  uint16_t tag, reserved;
  uint32_t name_hash, id, category, bank, disable_count, hide_count;
  uint32_t checked, alive, made_at_run_time, has_automatic_id, reserved_too;
};
static_assert(sizeof(FileHead) == 48 && offsetof(FileHead, id) == 8 && offsetof(FileHead, alive) == 32);

FileHead HeadOf(const _ActionS& action) {
  uint32_t name_hash = 0;
  for (char16_t unit : std::u16string_view(action.name)) name_hash += unit;
  return {.tag = _ActionS::kTag,
          .reserved = 0,
          .name_hash = name_hash,
          .id = action.id,
          .category = action.category,
          .bank = action.bank,
          .disable_count = action.disable_count,
          .hide_count = action.hide_count,
          .checked = action.checked,
          .alive = action.alive,
          .made_at_run_time = action.made_at_run_time,
          .has_automatic_id = action.has_automatic_id,
          .reserved_too = 0};
}

Definition DefinitionOf(const FileHead& head, const char16_t* name, const Texts& texts) {
  uint32_t state = 0;
  if (head.hide_count) state |= kActHidden;
  if (head.disable_count) state |= kActDisabled;
  if (head.checked) state |= kActChecked;
  return {.bank = head.bank,
          .name = name,
          .category = head.category,
          .id = head.has_automatic_id ? kActAutomaticId : head.id,
          .texts = texts,
          .state = state,
          .made_at_run_time = head.made_at_run_time != 0,
          .alive = head.alive != 0};
}

}  // namespace

ResultCode ActModLoadAllActionFromVltF(_ModuleS* module, const char16_t* system, const char16_t* name,
                                       uint32_t language, uint32_t bank) {
  bool id_clash = false;
  return LoadActions(module, system, name, language, bank, id_clash);
}

ResultCode actions::LoadActions(_ModuleS* module, const char16_t* system, const char16_t* name,
                                uint32_t language, uint32_t bank, bool& id_clash) {
  _ListHeaderS* list = ModGetActionListPt(module, bank);
  if (!list) return kBadHandle;
  const char16_t* command = nullptr;
  if (!Expect(AtomGetSqlCmdF(u"$READACTION", &command), kNoCommand)) {
    WholeLoad::Fail();
    return kSuccess;
  }
  const ResultCode result =
      ReadRows(module, bank, command, ModuleKey(*module, system, name), NumberText(language), id_clash);
  const ResultCode sorted = ListSortF(list, CompareByName<_ActionS>, nullptr);
  Expect(sorted, kNotSorted);
  return result ? result : sorted;
}

ResultCode ActModSaveAllActionToUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  SectionWriter writer(file);
  for (const _ActionS* action = ActModFindFirstActionH(module, 0); action && writer;
       action = action->next_in_module) {
    writer.Record(HeadOf(*action));
    writer.Text(action->name);
    // A host may have set longer texts than the file can bring back.
    for (size_t which = 0; which < _ActionS::kTextCount; ++which)
      writer.Text(std::u16string_view(action->texts[which]).substr(0, kMostTexts[which]));
  }
  return writer.Finish();
}

ResultCode ActModLoadAllActionFromUVltF(_ModuleS* module, _BufFileS* file, char16_t* scratch) {
  if (!module || !file || !scratch) return kBadParameter;
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file);
  while (reader.Marker<uint32_t>()) {
    FileHead head = {};
    char16_t name[kMostActionName + 1], tooltip[kMostTooltip + 1];
    char16_t status_bar_text[kMostLine + 1], button_text[kMostLine + 1];
    reader.Block(&head, sizeof head);
    reader.WholeText(name);
    const Texts texts = {reader.WholeText(tooltip), reader.WholeText(status_bar_text),
                         reader.WholeText(button_text), reader.WholeText({scratch, kLongTextSize})};
    if (reader) Expect(Create(module, DefinitionOf(head, name, texts), Source::kFile), kRecordRefused);
  }
  return reader.Finish(kNotRead) == kSuccess ? kSuccess : kAlreadyShown;
}
