// One row of a group on the print page, in columns or as a form, and the program's say in it:
//
//   row start > prepare > before row > [ print > prepare > after row ] as often as asked > row end
#include "ui/printing/rows.h"

#include "foundation/errors/internal_error.h"
#include "program/runtime/instance.h"
#include "siblings/forms.h"
#include "ui/printing/page.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/prtreport.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kUnknownLayout = Place(Module::PRTSTDIM, 2);
constexpr uint32_t kInPlayFlag = 1;  // the user flag of fields that no phase has left out of this row
constexpr uint32_t kGap = 2;

bool IsInPlay(const _FldS& field) { return field.state & BitOfUserFlag(kInPlayFlag); }

// ---- Phases

int32_t Ask(_FldS* field, uint32_t phase) {
  // Where no event is raised all answers are 0, which would have a row printed for ever.
  if (phase == kPrtPhaseAfterRow && HasUserInterface() && !ProgramMainWindow()) return kPrtLeaveOut;
  return static_cast<int32_t>(PrgTriggerEventUl(kEventReportColumn, field, EventNumber(phase)));
}

int32_t RunPhase(const char16_t* group, uint32_t phase) {
  const bool leaves_out = phase == kPrtPhaseBeforeRow || phase == kPrtPhaseAfterRow;
  const bool is_inside_row = leaves_out || phase == kPrtPhasePrepareRow;
  int32_t largest = std::max(Ask(nullptr, phase), kPrtLeaveOut);
  if (phase == kPrtPhaseRowStart) FldGrpSetFlagOfAllFldF(group, kInPlayFlag, true);
  for (const FieldRef& field : VisibleFields(group)) {
    if (!field || (is_inside_row && !IsInPlay(*field.Get()))) continue;
    const int32_t answer = Ask(field.Get(), phase);
    if (leaves_out && answer == kPrtLeaveOut && field) FldSetFlagF(field.Get(), kInPlayFlag, false);
    largest = std::max(largest, answer);
  }
  return largest;
}

// ---- Columns

// Returns a field's value, cut to its display size. A number that is too long for that stays whole.
std::u16string ValueInColumn(_FldS& field) {
  if (field.Type().Is(kKindMasked | kKindNumber)) {
    const std::u16string number = PrintedValue(field);
    if (const auto digits = TrimLeft(TrimRight(number)); digits.size() > field.display_size)
      return std::u16string(digits);
  }
  return PrintedValue(field, field.display_size);
}

std::u16string TitleInColumn(_FldS& field, FieldText which) {
  std::u16string title(TrimRight(field.Text(which).substr(0, field.display_size)));
  const size_t edge = siblings::FormValueEdgeU(&field);
  if (title.size() < edge) title.insert(0, edge - title.size(), u' ');
  return title;
}

// Keeps the last text from running over the edge of the page. It moves left, over all blanks before it but
// one, or else goes to the next line as a whole: a number that is cut in two reads as two.
void KeepLastTextWhole(std::u16string& line, size_t end_of_former, size_t edge) {
  const size_t start = line.find_first_not_of(u' ', end_of_former);
  if (line.size() <= edge || start == line.npos || end_of_former == 0) return;
  line.erase(end_of_former, std::min(start - end_of_former - 1, line.size() - edge));
  if (line.size() > edge) line[end_of_former] = u'\r';
}

// Returns a line with each field's text where its column begins, or after a number that has run over.
template <class TextOf>
std::u16string ColumnLine(const char16_t* group, TextOf text_of) {
  std::u16string line;
  size_t column = 0;
  for (const FieldRef& visible : VisibleFields(group)) {
    _FldS& field = *visible.Get();
    const size_t end_of_former = TrimRight(line).size();
    line += TrimRight(text_of(field));
    if (const Page* page = OpenPage()) KeepLastTextWhole(line, end_of_former, page->columns);
    column += size_t{field.display_size} + kGap;
    line.resize(std::max(column, line.size() + kGap), u' ');
  }
  return line;
}

// Writes a row, which may have several lines. Blanks at the end of a line never wrap, and a line that is
// exactly as wide as the page gets no empty one below it, as it would if its line end were written as a
// character.
void WriteLines(std::u16string_view text) {
  for (size_t start = 0, end; start <= text.size(); start = end + 1) {
    end = std::min(text.find(u'\r', start), text.size());
    const Page* page = OpenPage();
    if (!page) return;
    const std::u16string_view line = text.substr(start, end - start);
    Write(line.substr(0, std::max<size_t>(TrimRight(line).size(), page->columns - page->cursor.column)));
    PrtSkipLineV();
  }
}

// Returns the number of lines that a text takes, with those to which it wraps.
uint64_t CountLines(std::u16string_view text, uint32_t columns) {
  uint64_t lines = 0;
  for (size_t start = 0, end; start <= text.size(); start = end + 1) {
    end = std::min(text.find(u'\r', start), text.size());
    lines += std::max<uint64_t>((end - start + columns - 1) / columns, 1);
  }
  return lines;
}

void WriteColumnRow(const Page& page, const char16_t* group, bool flagged_only, int32_t needed_lines) {
  const auto make_row = [&] {
    return ColumnLine(group, [&](_FldS& field) {
      return flagged_only && !IsInPlay(field) ? std::u16string() : ValueInColumn(field);
    });
  };
  std::u16string row = make_row();
  if (!page.Fits(std::max<uint64_t>(CountLines(TrimRight(row), page.columns), std::max(needed_lines, 0)))) {
    EndWrittenPage();
    row = make_row();  // handlers may have changed the fields
  }
  WriteLines(row);
}

// ---- Forms

struct PlacedText {
  uint32_t column, line;
  std::u16string text;
};

uint32_t FormHeight(const char16_t* group) {
  uint32_t height = 0;
  for (const FieldRef& field : VisibleFields(group))
    height = std::max({height, field.Get()->prompt_y, field.Get()->value_y});
  return height;
}

// Writes a form line by line, so that one that is higher than the page continues on the next one.
void WriteFormRow(Page& page, const char16_t* group, bool flagged_only) {
  const uint32_t height = FormHeight(group);
  // A blank line stays between the form and the footer.
  const bool keeps_its_distance = page.footer_lines > 0;
  if (!page.Fits(uint64_t{height} + keeps_its_distance)) EndWrittenPage();
  std::vector<PlacedText> texts;
  for (const FieldRef& visible : VisibleFields(group)) {
    _FldS& field = *visible.Get();
    if (flagged_only && !IsInPlay(field)) continue;
    texts.push_back({field.prompt_x, field.prompt_y, std::u16string(field.Text(kPromptText))});
    texts.push_back({field.value_x, field.value_y, PrintedValue(field)});
  }
  for (uint32_t line = 1; line <= height && page.is_open; ++line) {
    for (const PlacedText& placed : texts) {
      if (placed.line != line || placed.column == 0 || placed.column > page.columns) continue;
      page.cursor.column = placed.column - 1;
      Write(TrimRight(placed.text).substr(0, page.columns - page.cursor.column));
    }
    PrtSkipLineV();
  }
}

void WriteRow(const char16_t* group, uint32_t layout, bool flagged_only, int32_t needed_lines) {
  if (layout != kPrtColumnLayout && layout != kPrtFormLayout)
    return ReportAndBreak(kUnknownLayout, u"Report type=%u", {layout});
  Page* page = OpenPage();
  if (page && layout == kPrtColumnLayout) WriteColumnRow(*page, group, flagged_only, needed_lines);
  if (page && layout == kPrtFormLayout) WriteFormRow(*page, group, flagged_only);
}

}  // namespace

namespace printing {

std::vector<FieldRef> VisibleFields(const char16_t* group) {
  std::vector<FieldRef> fields;
  for (_FldS* field = FldGrpFindNFldH(group, 1); field; field = field->NextInGroup())
    if (FldIsVisibleB(field)) fields.emplace_back(field);
  return fields;
}

// Chooses between columns and a form. The row is a form only if a field was defined with a place: places that
// an earlier report has given don't count.
GroupLayout LayOut(const char16_t* group) {
  GroupLayout layout;
  layout.kind = FldGrpComputeVsSizeF(group, &layout.columns, &layout.lines);
  const auto has_own_place = [](const FieldRef& field) {
    return field.Get()->control_bound || field.Get()->state & (kValPromptPositioned | kValValuePositioned);
  };
  const std::vector<FieldRef> fields = VisibleFields(group);
  if (fields.empty() || std::ranges::any_of(fields, has_own_place)) return layout;
  return {kPrtColumnLayout, static_cast<uint32_t>(PrtSetGrpColPosI(group)), kLeastLines};
}

std::u16string PrintedValue(_FldS& field, uint32_t most) {
  std::u16string text(std::min(field.value_size, most), u' ');
  FldGetFormattedValF(&field, text.data(), static_cast<uint32_t>(text.size()));
  text.resize(wcslen(text.c_str()));
  return text;
}

}  // namespace printing

uint64_t PrtPrintGrpRowV(const char16_t* group_name, uint32_t layout, bool flagged_only) {
  const std::u16string name(TextOrEmpty(group_name));  // the group may go, and its name with it
  const char16_t* group = name.c_str();
  if (const uint64_t refusal = PrgTriggerEventUl(kEventBeforeReport, group, nullptr)) return refusal;
  const int32_t needed_lines = RunPhase(group, kPrtPhaseRowStart);
  RunPhase(group, kPrtPhasePrepareRow);
  for (bool prints = RunPhase(group, kPrtPhaseBeforeRow) != kPrtLeaveOut; prints;) {
    WriteRow(group, layout, flagged_only, needed_lines);
    RunPhase(group, kPrtPhasePrepareRow);
    prints = RunPhase(group, kPrtPhaseAfterRow) != kPrtLeaveOut && OpenPage() && !PrtIsAbortedB();
  }
  RunPhase(group, kPrtPhaseRowEnd);
  return PrgTriggerEventUl(kEventAfterReport, group, nullptr);
}

uint64_t PrtPrintRowV(const char16_t* group, uint32_t layout) {
  return PrtPrintGrpRowV(group, layout, false);
}

int32_t PrtTriggerOldPrtEventN(uint32_t phase) { return RunPhase(PrgGetStdPGrpNamePsz(), phase); }

int32_t PrtSetGrpColPosI(const char16_t* group) {
  const bool only_measures = EqualNoCase(NameOf(group), NameOf(PrgGetStdHGrpNamePsz()));
  uint32_t width = 0;
  for (const FieldRef& visible : VisibleFields(group)) {
    _FldS* field = visible.Get();
    if (!only_measures) {
      FldSetPromptPosInVsF(field, width + 1, 1);
      FldSetValPosInVsF(field, width + 1, 1);
    }
    width += field->display_size + (field->NextInGroup() ? kGap : 0);
  }
  return static_cast<int32_t>(width + 1);
}

void PrtPrintColHeaderV(const char16_t* group) {
  const auto titles = [&](FieldText which) {
    return ColumnLine(group, [&](_FldS& field) { return TitleInColumn(field, which); });
  };
  const std::u16string first = titles(kTitle1Text), second = titles(kTitle2Text);
  PrtSkipLineV();
  WriteLines(first);
  if (!TrimRight(second).empty()) WriteLines(second);
  PrtPrintDashLineV();
}

void PrtPrintBarV() { PrtPrintColHeaderV(PrgGetStdPGrpNamePsz()); }

bool PrtSkipPageIfEndOfVPPB(uint32_t lines) {
  const Page* page = OpenPage();
  if (!page || page->Fits(lines)) return false;
  PrtSkipPageV();
  return true;
}
