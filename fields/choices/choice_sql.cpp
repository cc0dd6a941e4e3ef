// Makes choice lists from the rows of a statement.
#include <array>
#include <optional>
#include <vector>

#include "environment/windows/wait_cursor.h"
#include "fields/choices/choice_task.h"
#include "fields/choices/choice_text.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/text_block.h"
#include "resources/messages.h"
#include "siblings/database.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"

namespace {

constexpr int32_t kNotExecuted = Place(Module::CHOICE, 10), kNotFetched = Place(Module::CHOICE, 11);
constexpr uint32_t kNotClosed = Place(Module::CHOICE, 12), kNotFreed = Place(Module::CHOICE, 13);

enum Part { kValue, kCode, kDescription, kState, kParts };
constexpr std::u16string_view kDestinations[kParts] = {u"$VAL", u"$CODE", u"$DESC", u"$STATE"};

// The number of each part's column, counted from 1; 0 for a part without one.
using Columns = std::array<uint32_t, kParts>;

// Tells which column holds which part. Returns nothing when a message has told the user why that is unclear.
std::optional<Columns> ColumnsOf(_FVSqlS* statement) {
  constexpr Columns kByCount[] = {{0, 1, 0, 0}, {0, 1, 2, 0}, {1, 2, 3, 0}, {1, 2, 3, 4}};
  const int32_t destinations = DbIntoCountI(statement);
  if (destinations < 0) return kByCount[std::clamp<uint32_t>(DbOutCountU(statement), 1, kParts) - 1];

  Columns columns = {};
  for (uint32_t i = 0; i < static_cast<uint32_t>(destinations); ++i) {
    const std::u16string_view name = DbIntoNamePsz(statement, i);
    const auto* known = std::ranges::find_if(kDestinations, [&](std::u16string_view start) {
      return platform::EqualNoCase(name.substr(0, start.size()), start);
    });
    const auto part = known - kDestinations;
    if (part == kParts || columns[part]) {
      ShowMessage(part == kParts ? kMessageBadDestination : kMessageDestinationTwice,
                  {name.data(), DbTextPsz(statement)});
      return std::nullopt;
    }
    columns[part] = i + 1;
  }
  if (columns[kCode]) return columns;
  ShowMessage(kMessageNoCode, {DbTextPsz(statement)});
  return std::nullopt;
}

// The buffers that a statement fills. It may stay open after they are gone.
struct Row {
  ~Row() { DbForgetBufV(this, sizeof *this); }

  // Gives the columns of the parts their buffers. The column of the state gets none, since nobody needs it.
  ResultCode Define(_FVSqlS* statement, const Columns& columns) {
    ResultCode result = kSuccess;
    for (uint32_t part = 0; part < kState && !result; ++part) {
      if (columns[part])
        result = DbDefineF(statement, columns[part], parts[part].text, kChoicePartLength, &parts[part].length,
                           kFldAlphanumeric, nullptr);
    }
    return result;
  }
  ChoiceEntry Entry() const {
    return {parts[kValue].Stored(), parts[kCode].Stored(), parts[kDescription].Stored()};
  }

  siblings::DbText<kChoicePartLength> parts[kState];
};

// The list while it grows, in pieces that are put together once.
class GrowingList {
 public:
  GrowingList() = default;
  GrowingList(const GrowingList&) = delete;
  ~GrowingList() {
    for (const Piece& piece : pieces_) Expect(MemFreeF(piece.text), kNotFreed);
  }

  // Returns false without memory.
  bool Add(const ChoiceEntry& entry) {
    if (pieces_.empty() || kPieceRoom - pieces_.back().length < kLongestEntry) {
      char16_t* text = NewText(kPieceRoom);
      if (!text) return false;
      pieces_.push_back({text, 0});
    }
    Piece& piece = pieces_.back();
    TextSink sink(piece.text + piece.length);
    if (entries_++ > 0) sink.Write(u',');
    WriteChoiceEntry(sink, entry, rules_);
    piece.length += sink.length();
    length_ += sink.length();
    return true;
  }
  uint32_t entries() const { return entries_; }

  // Returns the list as a new kernel block, or null without memory.
  char16_t* Whole() const {
    char16_t* whole = NewText(length_);
    TextSink sink(whole);
    for (const Piece& piece : pieces_) sink.Write({piece.text, piece.length});
    return whole;
  }

 private:
  // The longest entry has three parts of nothing but quotes, each in quotes and after a sign.
  static constexpr uint64_t kLongestEntry = 3 * (2 * kChoicePartLength + 4), kPieceRoom = 16'000;

  struct Piece {
    char16_t* text;
    size_t length;
  };
  const ChoiceRules rules_ = ChoiceRules::Current();
  std::vector<Piece> pieces_;
  uint64_t length_ = 0;
  uint32_t entries_ = 0;
};

uint32_t MostChoices(_ChoiceTaskS& task) {
  if (!task.most_choices) {
    uint32_t most = 65535;
    EnvGetEntryValF(nullptr, kEnvMostChoices, &most);
    task.most_choices = most;
  }
  return *task.most_choices;
}

}  // namespace

ResultCode ChoiceBuildChoiceListWithSqlCmdF(_FVSqlS* statement, char16_t** list) {
  if (!list) return kBadParameter;
  *list = nullptr;
  _ChoiceTaskS* task = _ChoiceTaskS::Current();
  if (!task || !DbStmtConnH(statement)) return kBadHandle;
  const WaitCursor waiting;
  const uint32_t most = MostChoices(*task);
  const std::optional<Columns> columns = ColumnsOf(statement);
  if (!columns) return kAlreadyShown;
  siblings::LimitRows(statement, most);

  Row row;
  ResultCode result = row.Define(statement, *columns);
  if (!result) result = DbExecF(statement);
  if (result) {
    DbReportV(statement, result, kNotExecuted);
    return kAlreadyShown;
  }
  GrowingList text;
  while (text.entries() < most && (result = DbFetchF(statement)) == kSuccess) {
    if (!text.Add(row.Entry())) {
      ErrDispOOMV();
      return kAlreadyShown;
    }
  }
  if (result && result != kNotFound) {
    DbReportV(statement, result, kNotFetched);
    return kAlreadyShown;
  }

  *list = text.Whole();
  if (!*list) return kOutOfMemory;
  if (text.entries() == most) ShowMessage(kMessageTooManyChoices, {most});
  return kSuccess;
}

ResultCode ChoiceBuildChoiceListOldWayF(_DbConnectS* connection, const char16_t* sql, KXGrp* group,
                                        _CardGrpS*, uint32_t, uint32_t, char16_t** list) {
  if (!list) return kBadParameter;
  *list = nullptr;
  if (!sql) return kBadParameter;
  siblings::DbCursor statement;
  if (statement.OpenOnGroup(connection, sql, group)) return kAlreadyShown;
  const ResultCode result = ChoiceBuildChoiceListWithSqlCmdF(statement, list);
  Expect(statement.Close(), kNotClosed);
  return result;
}
