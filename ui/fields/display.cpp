// Prompts and values of fields as text, in virtual screens and through controls.
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "siblings/forms.h"
#include "ui/screens/screen.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/strpad.h"

using namespace screens;

namespace {

constexpr uint32_t kControlNotDrawn = Place(Module::FLDDISP, 21), kListNotDrawn = Place(Module::FLDDISP, 23);
constexpr uint32_t kMostDrawn = 256, kMostDescription = 240;
constexpr char16_t kDelete = 127;

bool IsSimpleChoice(const _FldS& field) {
  return field.Type().Is(kKindChoice) && !field.Type().Is(kKindMultiple);
}

// Returns whether the value may be shown as text. Everything that shows one asks here, so that no password
// gets any further.
bool MayBeSeen(const _FldS& field) {
  return !field.Has(kAttrEchoOff) && field.Type().ValueContent() == Content::kText;
}

// Writes the description of a code to `text`, terminated, if there is one.
void DescribeChoice(const _FldS& field, std::u16string_view code, char16_t* text, uint32_t length) {
  const char16_t* choices = field.texts[kChoicesText];
  if (!choices) return;
  const uint32_t index = ChoiceCnvCodeToIndexU(choices, kFldAlphanumericChoice, std::u16string(code).c_str(),
                                               nullptr, kCompareByCode);
  if (index == kNoChoice) return;
  char16_t description[kMostDescription + 1] = {};
  ChoiceFindNChoiceDescF(choices, index, description, kMostDescription);
  CopyCut(text, length + 1, description);
}

// Cuts a value to the room for it. One that stands to the right first loses the blanks before it, and not its
// end.
std::u16string_view Shorten(const _FldS& field, std::u16string_view value, size_t room) {
  const bool stands_right =
      field.Type().Is(kKindMasked) ||
      (!IsSimpleChoice(field) && (field.display_flags & kDispJustification) > kJustifyLeft);
  if (const size_t size = stands_right ? TrimRight(value).size() : 0; size > room)
    value.remove_prefix(std::min(value.find_first_not_of(u' '), size - room));
  return value.substr(0, room);
}

void Format(const _FldS& field, const char16_t* value, char16_t* text, uint32_t most) {
  const uint32_t length = std::min(field.value_size, most);
  const bool is_seen = value && MayBeSeen(field);
  const size_t size = is_seen ? platform::wcsnlen(value, field.value_size) : 0;
  const std::u16string_view shown = Shorten(field, {value, size}, length);
  std::ranges::transform(shown, text, [](char16_t c) { return c < u' ' || c == kDelete ? u' ' : c; });
  FillWithBlanks(text + shown.size(), text + length);
  text[length] = 0;
  const uint64_t behind_code = uint64_t{field.display_size} + 1;
  if (is_seen && IsSimpleChoice(field) && behind_code < length)
    DescribeChoice(field, TrimRight({text, shown.size()}), text + behind_code,
                   length - field.display_size - 1);
}

// Draws the value at the screen's cursor. An invalid colour leaves that of the screen as it is.
void DrawValue(_VsScrnS& screen, const _FldS& field) {
  // The standard colours of a value, white on black, only ask for it to stand out, and forms give it a box.
  constexpr uint32_t kInverse = kVsWhite << 8 | kVsBlack, kPlain = kVsBlack << 8 | kVsWhite;
  const uint32_t colours = field.value_colour == kInverse ? kPlain : field.value_colour;
  VsSetFGndColorF(&screen, colours >> 8 & 0xFF);
  VsSetBGndColorF(&screen, colours & 0xFF);
  char16_t buffer[kMostDrawn + 1];
  Format(field, field.value, buffer, kMostDrawn);
  // The text is as long as the field, so that nothing stays of a longer description.
  const std::u16string_view text(buffer, std::min(field.value_size, kMostDrawn));
  FillWithBlanks(buffer + platform::wcslen(buffer), buffer + text.size());

  const std::u16string_view value = Shorten(field, text, field.display_size);
  WriteInLine(screen, value);
  const Position description = {field.value_x + static_cast<uint32_t>(value.size()) + 1, field.value_y};
  if (!IsSimpleChoice(field) || text.size() <= value.size() + 1 || !screen.Contains(description)) return;
  screen.cursor = description;
  WriteInLine(screen, text.substr(value.size() + 1));
}

std::u16string TextOnScreen(const _VsScrnS& screen, const _FldS& field) {
  const auto cells = screen.Line(field.value_y).subspan(field.value_x - 1);
  std::u16string text;
  for (const _VsCellS& cell : cells.first(std::min<size_t>(cells.size(), field.display_size)))
    text += cell.character;
  return text;
}

// Selects the new value when the user stands in its field on a record form, so that he goes on as if he had
// just come.
void SelectInForm(const _VsScrnS& screen, const _FldS& field) {
  siblings::Form* form = siblings::FormOfGInstH(field.ActiveInstance());
  if (form && !siblings::FormIsListB(form) && siblings::FormCurFldH(form) == &field &&
      siblings::FormScreenH(form) == &screen)
    FldSetSelRegionV(form);
}

ResultCode DrawClassicValue(_VsScrnS& screen, _FldS& field) {
  if (field.control_bound || !field.value_x || !field.value_y || !FldIsVisibleB(&field)) return kSuccess;
  if (!screen.Contains({field.value_x, field.value_y})) return kBadPosition;
  const std::u16string former = TextOnScreen(screen, field);
  {
    const PenKeeper keeper(screen);
    screen.cursor = {field.value_x, field.value_y};
    DrawValue(screen, field);
  }
  if (TextOnScreen(screen, field) != former) SelectInForm(screen, field);
  return kSuccess;
}

void RedrawInList(_FldS& field) {
  _GrpInstS* instance = field.ActiveInstance();
  siblings::Form* form = instance ? siblings::FormOfGInstH(instance) : nullptr;
  if (form && siblings::FormIsListB(form)) Expect(siblings::FormDispFldF(form, &field), kListNotDrawn);
}

// Draws all fields of a group. Handlers may delete fields meanwhile: it goes on with the next one that is
// still there.
template <class Draw>
ResultCode DrawGroup(const char16_t* group_name, Draw draw) {
  const KXGrp* group = group_name ? KXGrp::FindGrpPo(group_name) : nullptr;
  for (_FldS* field = group ? group->GetFirstFldH() : nullptr; field;) {
    const FieldRef current(field), next(field->NextInGroup());
    if (const ResultCode result = draw(field)) return result;
    field = current ? field->NextInGroup() : next.Get();
  }
  return kSuccess;
}

}  // namespace

ResultCode FldFmtValTxtF(_FldS* field, const char16_t* value, char16_t* buffer, uint32_t length) {
  if (!IsField(field)) return kBadHandle;
  if (!buffer) return kBadParameter;
  Format(*field, value, buffer, length);
  return kSuccess;
}

ResultCode FldGetFormattedValF(_FldS* field, char16_t* buffer, uint32_t length) {
  return IsField(field) ? FldFmtValTxtF(field, field->value, buffer, length) : kBadHandle;
}

ResultCode FldDispPromptF(_VsScrnS* handle, _FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (!FldIsVisibleB(field) || !field->prompt_x || !field->prompt_y) return kFieldInvisible;
  if (field->control_bound) return kSuccess;
  return WithScreen(handle, [&](_VsScrnS& screen) -> ResultCode {
    if (!screen.Contains({field->prompt_x, field->prompt_y})) return kBadPosition;
    const PenKeeper keeper(screen);
    screen.cursor = {field->prompt_x, field->prompt_y};
    screen.attribute =
        static_cast<uint8_t>((field->prompt_colour >> 4 & 0xF0) | (field->prompt_colour & 0xF));
    return VsPrintStrF(handle, field->texts[kPromptText]);
  });
}

ResultCode FldGrpDispAllPromptF(const char16_t* group, _VsScrnS* screen) {
  VsClsF(screen);
  return DrawGroup(group, [&](_FldS* field) {
    const ResultCode result = FldDispPromptF(screen, field);
    return result == kFieldInvisible ? kSuccess : result;
  });
}

ResultCode FldDispValExF(_VsScrnS* handle, _FldS* field, uint32_t flags) {
  const HeldScreen screen = Hold(handle);
  if (!IsField(field)) return kBadHandle;
  const FieldRef living(field);
  const ResultCode result = screen ? DrawClassicValue(*screen, *field) : kSuccess;
  if (field->control_bound && field->first_control_instance) {
    Expect(CtlDispCtlInstValF(field->first_control_instance), kControlNotDrawn);
  } else if (flags & kDrawOnForm) {
    RedrawInList(*field);
  }
  if (screen) Commit(*screen);
  if (flags & kDrawWithNotice && living) FldTriggerDispChgV(field, kDisplayValue);
  return result;
}

ResultCode FldDispValF(_VsScrnS* screen, _FldS* field) {
  return FldDispValExF(screen, field, kDrawWithNotice | kDrawOnForm);
}

ResultCode FldGrpDispAllValF(const char16_t* group, _VsScrnS* screen) {
  return DrawGroup(group, [&](_FldS* field) { return FldDispValF(screen, field); });
}
