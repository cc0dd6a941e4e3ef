// An action as the rows of a property editor.
#include "foundation/text/fixed_text.h"
#include "modules/actions/action.h"
#include "siblings/controls.h"
#include "zqkrnl/wutwindow.h"

namespace {

using Row = siblings::CtlrPropertyRow;

enum Selector : uint32_t { kCategory = 1, kHidden = 2, kDisabled = 3, kChecked = 4 };
constexpr uint32_t kTextTrue = 2153, kTextFalse = 2154, kTextFirstCategory = 2175, kNoText = 0;

constexpr Row Decoded(uint32_t label, Selector selector) {
  return {label, selector, Row::kDecoded, 0, ActDecodePropValV};
}
constexpr Row Text(uint32_t label, _ActionS::Text which) {
  return {label, static_cast<uint32_t>(offsetof(_ActionS, texts) + which * sizeof(char16_t*)),
          Row::kTextPointer};
}

constexpr Row kRows[] = {
    {2144, offsetof(_ActionS, name), Row::kText},
    {2145, offsetof(_ActionS, id), Row::kNumber},
    Decoded(2146, kCategory),
    Decoded(2147, kHidden),
    Decoded(2148, kChecked),
    Decoded(2149, kDisabled),
    Text(2150, _ActionS::kTooltip),
    Text(2151, _ActionS::kStatusBarText),
    Text(2152, _ActionS::kButtonText),
};

uint32_t TextNumber(uint32_t selector, const _ActionS& action) {
  switch (selector) {
    case kCategory:
      return action.category < kActCategoryCount ? kTextFirstCategory + action.category : kNoText;
    case kHidden:
      return action.hide_count > 0 ? kTextTrue : kTextFalse;
    case kDisabled:
      return action.disable_count > 0 ? kTextTrue : kTextFalse;
    case kChecked:
      return action.checked ? kTextTrue : kTextFalse;
    default:
      return kNoText;
  }
}

}  // namespace

ResultCode ActGetPropInfoF(_ActionS* action, uint32_t row, char16_t* name, uint32_t name_size,
                           char16_t* value, uint32_t value_size) {
  if (row > std::size(kRows) || !name || !value) return kNotFound;
  if (row == 0) {
    CopyCut(name, name_size, u"dummy name");
    CopyCut(value, value_size, u"dummy value");
    return kSuccess;
  }
  if (!ActIsHndValidB(action)) return kBadHandle;
  return siblings::CtlrGetPropInfoF(0, action, kRows[row - 1], name, name_size, value, value_size);
}

void ActDecodePropValV(uint32_t selector, void* action, char16_t* value, uint32_t size) {
  if (!value || size == 0) return;
  value[0] = 0;
  if (!ActIsHndValidB(action)) return;
  const uint32_t number = TextNumber(selector, *static_cast<const _ActionS*>(action));
  char16_t text[40];
  const bool found =
      number != kNoText && WutGetTxtFromInstResF(nullptr, number, text, std::size(text) - 1) == kSuccess;
  CopyCut(value, size, found ? text : u"???");
}
