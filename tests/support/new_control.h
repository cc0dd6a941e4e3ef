// Controls for tests: AddControl({.type = kCtlComboBox, .field = colour, .style = kShown | CBS_DROPDOWN}).
#pragma once

#include "platform/desktop/messages.h"
#include "tests/support/new_field.h"
#include "zqkrnl/ctlinst.h"

inline constexpr uint32_t kShownControl = WS_CHILD | WS_VISIBLE | WS_TABSTOP;

struct NewControl {
  uint32_t type = kCtlEdit;
  _FldS* field = nullptr;  // the field that the control stands for
  const char16_t *name = u"", *text = u"";
  uint32_t id = kCtlAutomaticId, unique_index = kCtlNextUniqueIndex;
  const char16_t* window_class = nullptr;  // null stands for the usual one of its type
  uint32_t style = kShownControl;
  int32_t x = 4, y = 4, width = 80, height = 12;
  const QrvlFont* font = nullptr;
  const _CtlColorsS* colors = nullptr;
  const char16_t* group = u"G";  // used when there is no field
};

inline _CtlS* AddControl(const NewControl& c) {
  constexpr const char16_t* kClasses[] = {u"",       u"STATIC",  u"STATIC",   u"BUTTON", u"BUTTON",
                                          u"STATIC", u"LISTBOX", u"COMBOBOX", u"BUTTON", u"BUTTON",
                                          u"EDIT",   u"QRVLCLP", u"STATIC",   u"EDIT",   u"RICHEDIT",
                                          u"FMTCTL", u"FMTDATE", u"STATIC"};
  return CtlAttachCtlToFldH(ModuleNamed(), c.field ? FldGetGrpH(c.field)->GetNamePsz() : c.group, c.field,
                            c.name, c.type, c.id, c.unique_index, 0, c.field != nullptr,
                            c.window_class ? c.window_class : kClasses[c.type], c.text, c.style, nullptr,
                            nullptr, nullptr, 0, c.font, c.colors, c.x, c.y, c.width, c.height);
}
