// A module's menu items from the repository, and their section of its local file:
//
//   { u32 kRecordFollows, FileHead, u32 count, text } ..., u32 0
#include <vector>

#include "foundation/text/fixed_text.h"
#include "modules/actions/section.h"
#include "modules/menus/menu_item.h"
#include "zqkrnl/env.h"

using namespace menus;

namespace {

constexpr uint32_t kNoCommand = MenuPlace(20), kNotBound = MenuPlace(21), kNotDefined = MenuPlace(22),
                   kNotExecuted = MenuPlace(23), kNotFetched = MenuPlace(24), kNotClosed = MenuPlace(25),
                   kRowRefused = MenuPlace(26), kNotRead = MenuPlace(27), kRecordRefused = MenuPlace(28);

// Returns the kind of a loaded item, which has a text, and no data for an owner to draw.
uint32_t LoadedKind(uint32_t kind) { return kind == kMenuOwnerDrawn ? kMenuText : kind; }

struct Row {
  siblings::DbText<kMostMenuName> name, father, action;
  DbNumber<12> kind, flags, position, key, inactive;
  siblings::DbText<kMostMenuText> text;
};

ResultCode CreateFromRow(_ModuleS* module, Row& row) {
  uint32_t key = row.key.Value();
  if (static_cast<int32_t>(key) < 0) key += 0x10000;  // 16 bits, stored with a sign
  return MenuCreateItemF(module, row.name.Cut(), LoadedKind(row.kind.Value()), row.flags.Value(),
                         row.father.Cut(), row.action.Cut(), row.position.Value(), row.text.Cut(), key, false,
                         row.inactive.Value() == 0);
}

struct FileHead {
  char16_t name[kMostMenuName + 1], action[kMostMenuName + 1], father[kMostMenuName + 1];
  uint16_t reserved;
  uint32_t position, kind, key, made_at_run_time, alive, flags;
};
static_assert(sizeof(FileHead) == 128 && offsetof(FileHead, father) == 68 &&
              offsetof(FileHead, position) == 104);

FileHead HeadOf(const _MenuItemS& item) {
  FileHead head = {};
  CopyCut(head.name, item.name);
  CopyCut(head.action, item.action_name);
  CopyCut(head.father, item.father_name);
  head.position = item.position;
  head.kind = item.kind;
  head.key = item.key;
  head.made_at_run_time = item.made_at_run_time;
  head.alive = item.alive;
  head.flags = item.flags;
  return head;
}

ResultCode CreateFromHead(_ModuleS* module, FileHead& head, const char16_t* text) {
  head.name[kMostMenuName] = head.action[kMostMenuName] = head.father[kMostMenuName] = 0;
  const ResultCode result =
      MenuCreateItemF(module, head.name, LoadedKind(head.kind), head.flags, head.father, head.action,
                      head.position, text, head.key, head.made_at_run_time, head.alive);
  if (result != kSuccess)
    ReportAndBreak(kRecordRefused, u"Menu item name=%s, Menu item text=%s", {head.name, text});
  return result;
}

}  // namespace

ResultCode MenuLoadItemsFromVltF(_ModuleS* module) {
  using enum OnFailure;
  if (!ModIsHndValidB(module)) return kBadHandle;
  const char16_t* command = nullptr;
  if (!Expect(AtomGetSqlCmdF(u"$READMITEM", &command), kNoCommand)) {
    WholeLoad::Fail();
    return kSuccess;
  }

  const ModuleKey key(*module);
  Row row;
  RepositoryQuery query(kNotClosed);
  if (query.Open(command) != kSuccess) return kSqlParseError;
  ResultCode result = query.BindAll(
      {{u":1", key.system.text}, {u":2", key.name.text}, {u":3", EnvGetCurLangPsz(), kFldNumber}});
  if (query.Check(result, kInternalError, kNotBound) != kSuccess) return result;
  result = query.DefineAll(row.name, row.kind, row.flags, row.father, row.action, row.position, row.text,
                           row.key, row.inactive);
  if (query.Check(result, kInternalError, kNotDefined) != kSuccess) return result;
  if ((result = query.Execute(kNotExecuted)) != kSuccess) return result;

  // A new item goes before the older ones, so the last row is the first to be made: entries that share a
  // position stand in the order of the rows.
  std::vector<Row> rows;
  result = query.ForEachRow(kInternalError, kNotFetched, [&]() -> ResultCode {
    rows.push_back(row);
    return kSuccess;
  });
  for (; !result && !rows.empty(); rows.pop_back())
    result = query.Check(CreateFromRow(module, rows.back()), kInternalError, kRowRefused);
  return result;
}

ResultCode MenuSaveItemsToMVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  actions::SectionWriter writer(file);
  // The oldest item is the first, also for whoever reads them.
  const auto* item = static_cast<const _MenuItemS*>(module->menu_items.tail);
  for (; item && writer; item = item->previous_in_module) {
    if (item->kind == kMenuOwnerDrawn) continue;
    writer.Record(HeadOf(*item));
    writer.Text(item->text);
  }
  return writer.Finish();
}

ResultCode MenuLoadItemsFromMVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModIsHndValidB(module) || !FileValidHndH(file)) return kBadHandle;
  CheckedReader reader(file);
  while (reader.Marker<uint32_t>()) {
    FileHead head = {};
    char16_t text[kMostMenuText + 1];
    reader.Block(&head, sizeof head);
    reader.WholeText(text, kBadParameter);
    if (!reader) break;
    if (const ResultCode result = CreateFromHead(module, head, text)) return result;
  }
  const ResultCode result = reader.Finish(kNotRead);
  return result == kSuccess || result == kBadParameter ? result : kAlreadyShown;
}
