// Fields by their places in a virtual screen: the one under a cell, the neighbours of one, the room for all.
#include "fields/definitions/group.h"
#include "siblings/forms.h"
#include "ui/screens/screen.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldprop.h"

using namespace siblings;
using screens::Tell;

namespace {

constexpr int64_t kLastLineInReach = 257, kMostDistance = 1000;

enum class Area { kPrompt, kValue, kValueAndOneMore };

_FldS* FieldAt(void* handle, uint32_t column, uint32_t line, Area area, uint32_t* offset) {
  Form* form = static_cast<Form*>(handle);
  Tell(offset, 0);
  const bool is_prompt = area == Area::kPrompt;
  uint32_t left = 1, top = 1;
  VsGetViewPortOrgF(FormScreenH(form, is_prompt ? kFormPromptScreen : kFormValueScreen), &left, &top);
  for (_FldS& field : FieldsOf(FormGetGrpPo(form))) {
    const uint32_t x = is_prompt ? field.prompt_x : field.value_x,
                   y = is_prompt ? field.prompt_y : field.value_y;
    if ((line != kAnyLine && y != line + top) || x == 0 || column + left < x) continue;
    if (field.control_bound || !FldIsVisibleB(&field)) continue;
    const uint32_t width = area == Area::kValueAndOneMore
                               ? field.display_size + 1
                               : FormGetFldWidthU(form, &field, is_prompt ? kFormPrompt : kFormValue);
    if (column + left - x >= width) continue;
    Tell(offset, std::min({column + left - x, field.display_size, field.value_size}));
    return &field;
  }
  return nullptr;
}

// The place of a value as seen from another: both numbers grow in the direction of the move.
struct Offset {
  int64_t x, y;
};
Offset OffsetOf(const _FldS& field, const _FldS& from, int32_t direction) {
  return {(int64_t{field.value_x} - from.value_x) * direction,
          (int64_t{field.value_y} - from.value_y) * direction};
}

int64_t LinesInReach(const _FldS& from, int32_t direction) {
  return direction > 0 ? kLastLineInReach - from.value_y : from.value_y;
}

_FldS* Beside(_FldS& from, int32_t direction) {
  _FldS *in_line = nullptr, *in_next_line = nullptr, *around = &from;
  int64_t least_in_line = INT64_MAX;
  Offset next = {kMostDistance, LinesInReach(from, direction)};
  Offset corner = OffsetOf(*from.group->GetFirstFldH(), from, direction);
  for (_FldS& field : FieldsOf(from.group)) {
    if (&field == &from || !FldIsSelectableB(&field)) continue;
    const Offset at = OffsetOf(field, from, direction);
    if (at.y == 0 && at.x > 0 && at.x < least_in_line) {
      in_line = &field;
      least_in_line = at.x;
    }
    if (at.y > 0 && at.y <= next.y && std::abs(at.x) <= next.x) {
      in_next_line = &field;
      next = {std::abs(at.x), at.y};
    }
    if (at.y <= 0 && at.y <= corner.y && at.x <= corner.x) {
      around = &field;
      corner = at;
    }
  }
  return in_line ? in_line : in_next_line ? in_next_line : around;
}

_FldS* InOtherLine(_FldS& from, int32_t direction) {
  using Rank = std::pair<int64_t, int64_t>;  // the least wins
  _FldS *nearest = nullptr, *around = &from;
  Rank nearest_rank = {direction > 0 ? LinesInReach(from, direction) : INT64_MAX, kMostDistance};
  Rank around_rank = {0, INT64_MIN};
  for (_FldS& field : FieldsOf(from.group)) {
    if (!FldIsSelectableB(&field)) continue;
    const Offset at = OffsetOf(field, from, direction);
    if (const Rank rank = {at.y, std::abs(at.x)}; at.y > 0 && rank < nearest_rank) {
      nearest = &field;
      nearest_rank = rank;
    }
    if (const Rank rank = {at.y, at.x}; rank < around_rank) {
      around = &field;
      around_rank = rank;
    }
  }
  return nearest && (direction < 0 || nearest_rank.second < kMostDistance) ? nearest : around;
}

_FldS* InOrder(_FldS& from, int32_t direction) {
  const KXGrp& group = *from.group;
  _FldS* next = direction > 0 ? group.GetNextFldH(from.member) : group.GetPrevFldH(from.member);
  return next ? next : direction > 0 ? group.GetFirstFldH() : group.GetLastFldH();
}

ResultCode Find(_FldS* field, _FldS** found, _FldS* (*search)(_FldS&, int32_t), int32_t direction) {
  if (!IsField(field)) return kBadHandle;
  Tell(found, field->group ? search(*field, direction) : field);
  return kSuccess;
}

}  // namespace

_FldS* FldGrpFindFldByPromptVsPosH(void* form, uint32_t column, uint32_t line) {
  return FieldAt(form, column, line, Area::kPrompt, nullptr);
}

_FldS* FldGrpFindFldByValVsPosH(void* form, uint32_t column, uint32_t line, uint32_t* offset) {
  return FieldAt(form, column, line, Area::kValue, offset);
}

_FldS* FldGrpFindFldByValVsPosFEVersionH(void* form, uint32_t column, uint32_t line, uint32_t* offset) {
  return FieldAt(form, column, line, Area::kValueAndOneMore, offset);
}

ResultCode FldGrpFindRightFldF(_FldS* field, _FldS** found) { return Find(field, found, Beside, 1); }
ResultCode FldGrpFindLeftFldF(_FldS* field, _FldS** found) { return Find(field, found, Beside, -1); }
ResultCode FldGrpFindBelowFldF(_FldS* field, _FldS** found) { return Find(field, found, InOtherLine, 1); }
ResultCode FldGrpFindAboveFldF(_FldS* field, _FldS** found) { return Find(field, found, InOtherLine, -1); }
ResultCode FldGrpFindNextFldF(_FldS* field, _FldS** found) { return Find(field, found, InOrder, 1); }
ResultCode FldGrpGetPrevFldH(_FldS* field, _FldS** found) { return Find(field, found, InOrder, -1); }

uint32_t FldGrpComputeVsSizeF(const char16_t* group_name, uint32_t* columns, uint32_t* lines) {
  KXGrp* group = group_name ? KXGrp::FindGrpPo(group_name) : nullptr;
  if (!group) return kNotFound;
  bool by_positions = false;
  uint32_t visible = 0;
  for (_FldS& field : FieldsOf(group)) {
    if (!FldIsVisibleB(&field)) continue;
    ++visible;
    by_positions |=
        field.control_bound || (field.prompt_x && field.prompt_y) || (field.value_x && field.value_y);
  }
  int64_t width = 1, height = by_positions ? 1 : std::max(visible, 1u);
  for (_FldS& field : FieldsOf(group)) {
    if (field.control_bound || !FldIsVisibleB(&field)) continue;
    const int64_t prompt_x = by_positions ? field.prompt_x : 1;
    const int64_t value_x = by_positions ? field.value_x : kUnplacedValueColumn;
    width = std::max(
        {width, prompt_x + std::ssize(field.Text(kPromptText)) - 1, value_x + field.display_size - 1});
    height = std::max<int64_t>({height, field.prompt_y, field.value_y});
  }
  int32_t left = 0, top = 0, right = 0, bottom = 0, column = 0, line = 0;
  if (CtlGrpComputeCtlExtentF(group_name, &left, &top, &right, &bottom) == kSuccess) {
    VsCnvPixToChrPosF(nullptr, right, bottom, &column, &line);
    width = std::max<int64_t>(width, column + 1);
    height = std::max<int64_t>(height, line + 1);
  }
  Tell(columns, platform::Bounded(width));
  Tell(lines, platform::Bounded(height));
  return by_positions || visible == 0 ? kLaidOutByPositions : kOneFieldPerLine;
}
