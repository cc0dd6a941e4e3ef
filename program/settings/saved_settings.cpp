// Which of the saved settings apply to this workstation, user and company, and applying them.
#include "program/settings/saved_settings.h"

#include <cstring>

#include "environment/levels.h"
#include "fields/definitions/field.h"
#include "fields/masks/number_locale.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/desktop.h"
#include "program/runtime/instance.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/tasks.h"

using namespace saved;

namespace {

// The names of this workstation, user and company are compared up to so many characters.
constexpr uint32_t kComparedCharacters = 16;

InstanceTable<_PrgCfgS> blocks;

std::u16string Converted(_FldS* field, const char16_t* text,
                         ResultCode (*convert)(const char16_t*, char16_t*, uint32_t, _FldS*)) {
  const std::u16string given(TrimRight(TextOrEmpty(text)));
  std::u16string converted(kMostText + 1, 0);
  if (given.empty() ||
      convert(given.c_str(), converted.data(), static_cast<uint32_t>(converted.size()), field))
    return given;
  const std::u16string_view result = TrimLeft(TrimRight(converted.c_str()));
  return result.empty() ? given : std::u16string(result);
}

ResultCode Reported(ResultCode result, uint32_t place) {
  if (result != kSuccess) ReportAndBreak(result, place, u"Code=%i");
  return result;
}

bool HasLevelThatApplies(const Owner& record, uint32_t place) {
  if (record.level >= kCfgWorkstation && record.level <= kCfgSystem) return true;
  ReportAndBreak(place, u"Access=%u", {record.level});
  return false;
}

template <class Record>
ResultCode ApplyBest(List _PrgCfgS::*which) {
  const _PrgCfgS* block = blocks.Current();
  Owner* first = block ? (block->*which).First() : nullptr;
  const auto* best = static_cast<const Owner*>(PrgCfgFindBestCfgP(first));
  if (!best) return kSuccess;
  for (const Owner* record = first; record; record = record->next) {
    if (record->level != best->level) continue;
    if (best->level <= kCfgCompany && platform::wcscmp(record->name, best->name) != 0) continue;
    if (ResultCode result = Apply(As<Record>(*record))) return result;
  }
  return kSuccess;
}

}  // namespace

ResultCode PrgCfgInitTaskF(uint32_t instance) { return blocks.Make(instance); }
_PrgCfgS* CurrentSavedSettings() { return blocks.Current(); }

ResultCode List::AddBytes(const void* record, size_t size) {
  void* copy = ::operator new(size, std::nothrow);
  if (!copy) {
    ErrDispOOMV();
    return kOutOfMemory;
  }
  ListInsItemV(this, std::memcpy(copy, record, size));
  return kSuccess;
}

void PrgCfgEmptyListV(_ListHeaderS* list) {
  if (!list) return;
  ListEmptyListF(list, [](void* record) -> ResultCode {
    ::operator delete(record);
    return kSuccess;
  });
}

void* PrgCfgFindBestCfgP(void* first) {
  Owner* best = nullptr;
  for (auto* record = static_cast<Owner*>(first); record; record = record->next) {
    if (best && record->level >= best->level) continue;
    if (HasLevelThatApplies(*record, Here(1)) &&
        LevelApplies(record->level, record->name, kComparedCharacters))
      best = record;
  }
  return best;
}

// ---- Default answers and print definitions

std::u16string saved::ToSavedConstant(_FldS* field, const char16_t* shown) {
  const std::u16string saved = Converted(field, shown, FldCnvValFromExtToProgWithFldF);
  if (field->type != kFldFormattedString) return saved;
  // The conversion takes out what stands in the places of the mask's literals. A user may leave these out, as
  // in a form: then his text is saved as it is.
  const std::u16string given(TrimRight(TextOrEmpty(shown)));
  return FromSavedConstant(field, saved.c_str()).starts_with(given) ? saved : given;
}

std::u16string saved::FromSavedConstant(_FldS* field, const char16_t* saved) {
  if (!field->Type().Is(kKindMasked)) return Converted(field, saved, FldCnvValFromProgToExtWithFldF);
  // A number becomes what a user would type, without what a mask would put round it.
  std::u16string number(TrimRight(TextOrEmpty(saved)));
  const char16_t separator = DecimalSeparator(Here(6));
  if (number.find(separator) == number.npos) std::ranges::replace(number, u'.', separator);
  return number;
}

ResultCode saved::Apply(const _ValDefCfgS& record) {
  _FldS* field = FldGrpFindFldH(record.group, record.field);
  if (!field) return kSuccess;
  std::u16string constant = FromSavedConstant(field, record.constant);
  // The field has become too short for its answer. Times are saved with seconds, which it may not show.
  if (constant.size() > field->value_size && !field->Type().Is(kKindTime)) constant.clear();
  const char16_t* step_text = record.step_text[0] ? record.step_text : nullptr;
  return Reported(
      FldChgDefValMethodF(field, record.method, constant.c_str(), record.source, record.step_operation,
                          record.step_unit, step_text, record.user_settings),
      Here(2));
}

ResultCode saved::Apply(const _PrtDefCfgS& record) {
  _FldS* field = FldGrpFindFldH(record.group, record.field);
  if (!field) return kSuccess;
  const ResultCode results[] = {Reported(FldSetValDispSizeF(field, record.display_size), Here(3)),
                                Reported(FldChgUserVisibleFlagF(field, record.visible != 0), Here(4)),
                                Reported(FldChgFldLogPosF(field, record.position), Here(5))};
  return results[0] ? results[0] : results[1] ? results[1] : results[2];
}

ResultCode PrgCfgApplyValDefF() { return ApplyBest<_ValDefCfgS>(&_PrgCfgS::default_answers); }
ResultCode PrgCfgApplyPrtDefF() { return ApplyBest<_PrtDefCfgS>(&_PrgCfgS::print_definitions); }

// ---- Screen formats

void PrgCfgKeepBestScrFormatV() {
  _PrgCfgS* block = blocks.Current();
  if (!block) return;
  List& formats = block->screen_formats;
  void* best = PrgCfgFindBestCfgP(formats.First());
  if (best) ListRemoveItemV(&formats, best);
  PrgCfgEmptyListV(&formats);
  if (best) ListInsItemV(&formats, best);
}

ResultCode PrgCfgGetWndPosSetF(uint32_t* record_form_size, uint32_t* register_window, uint32_t* tool_presence,
                               uint32_t* tool_state, uint32_t* tool2_x, uint32_t* tool0_x, uint32_t* tool0_y,
                               uint32_t* tool1_x, uint32_t* tool1_y, uint32_t* tool6_x, uint32_t* tool6_y,
                               uint32_t* tool7_x, uint32_t* tool7_y) {
  const _PrgCfgS* block = blocks.Current();
  const auto* format =
      static_cast<const _ScrFormatS*>(PrgCfgFindBestCfgP(block ? block->screen_formats.First() : nullptr));
  if (!format) return kNotFound;

  const uint32_t units = HasUserInterface() ? platform::GetDialogBaseUnits() : 0;
  const auto put = [](uint32_t* output, int64_t value) {
    if (output) *output = static_cast<uint32_t>(value);
  };
  const auto put_tool = [&](uint32_t tool, uint32_t* x_output, uint32_t* y_output) {
    const bool always = tool > 1;
    const int64_t x = format->x[tool], y = format->y[tool];
    put(x_output, always || x > 0 ? x * (units & 0xFFFF) / 4 : x);
    put(y_output, always || y > 0 ? y * (units >> 16) / 8 : y);
  };
  put(record_form_size, format->record_form_size);
  put(register_window, format->register_window);
  put(tool_presence, format->tool_presence);
  put(tool_state, format->tool_state);
  put(tool2_x, format->x[2]);
  put_tool(0, tool0_x, tool0_y);
  put_tool(1, tool1_x, tool1_y);
  put_tool(6, tool6_x, tool6_y);
  put_tool(7, tool7_x, tool7_y);
  return kSuccess;
}
