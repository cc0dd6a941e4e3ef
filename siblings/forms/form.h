// The record of a form, and what the sources of the module share.
//
//     record form                      list
//     frame                            frame, with the edge that drags the split
//       inner = surface: screen,         inner: the heading
//         controls, scroll bars            surface: the rows, scroll bars
//       frames of docked lists
//
// An extension's one window is all three. Whoever works on a form holds its record; when the form ends
// meanwhile the record is emptied, so that all further calls with its handles do nothing.
#pragma once

#include <functional>
#include <unordered_map>

#include "platform/desktop/desktop.h"
#include "siblings/common/module.h"
#include "siblings/forms.h"
#include "zqkrnl/fld.h"

namespace siblings::forms {

using platform::Point, platform::Rect;

// Refers to a field, and knows when that is gone, also when another one has taken the address.
class KeptField {
 public:
  KeptField(_FldS* field = nullptr) : field_(field), id_(FldGetUniqueIdU(field)) {}
  _FldS* Get() const { return id_ && FldGetUniqueIdU(field_) == id_ ? field_ : nullptr; }

 private:
  _FldS* field_;
  uint32_t id_;
};

// Cells of one line of a screen, from 1. Line 0 is nowhere.
struct Span {
  int32_t column = 0, line = 0, width = 0;
  bool operator==(const Span&) const = default;
};

// Where the value of a classic field stands: a box of a record form, or a column of a list (without line).
struct ValuePlace {
  KeptField field;
  Span span;
  bool is_selectable;
};

struct FormRecord {
  Form* handle = nullptr;  // null once it has ended
  uint32_t kind = 0, style = 0;
  FormCallback callback = nullptr;
  bool is_ending = false;

  _GrpInstS* instance = nullptr;
  KXGrp* group = nullptr;
  std::u16string group_name;
  _GCtlInstS* controls = nullptr;

  WindowHandle parent = nullptr, frame = nullptr, inner = nullptr, surface = nullptr;
  _VsScrnS *screen = nullptr, *heading = nullptr;
  Form* host = nullptr;  // the record form that it is docked to
  int32_t docked_height = 0;

  // ---- Layout
  std::vector<ValuePlace> places;
  bool has_own_positions = false;  // the fields came without any, and got them here
  bool is_laying_out = false;
  Point laid_out;      // size of the frame's client area
  Point content;       // cells; of a list only the columns
  Point view;          // whole cells that the surface shows
  Point origin{1, 1};  // first column and line in view; of a list the line of its instance

  // ---- Lists
  std::vector<uint32_t> rows;  // the instance's line for each line of the screen
  uint32_t shown_line = 0;     // the one that is drawn as the current one
  bool is_filling = false;

  // ---- The user's place
  KeptField current;
  _CtlInstS* control = nullptr;  // the one that has the focus, or gets it back
  uint32_t moves = 0;            // counts them, to tell whether a handler has moved on
  bool is_checking = false;
  bool has_focus = false;      // the surface itself has it
  bool is_field_left = false;  // for another form, from which the user has come back to a button
  bool wants_caret = false, owns_caret = false;
  Point caret, anchor, selection_end;
  KeptField selected;
  bool is_selecting = false;
  uint32_t drag = 0;
  Span framed, tinted;  // as drawn: the current value, and the selection on the form's ground

  bool IsList() const { return (kind & kFormKindBits) == kListGrid; }
  bool IsExtension() const { return kind == kFormExtension; }
  bool IsReadOnlyGrid() const { return IsList() && style & kFormReadOnlyGrid; }
  bool IsFreeGrid() const { return kind == kListGrid && !host; }
  bool HasSplit() const { return kind == kStandardListForm && !host; }
  KXGrp* Group() const;          // null when it has been deleted
  _CtlInstS* Control() const;    // null when it has been deleted
  bool IsOutsideFields() const;  // the user is on a button or a picture that belongs to none
};
using HeldForm = std::shared_ptr<FormRecord>;

// ---- The forms of a data instance (life.cpp)

struct Forms {
  LiveObjects<HeldForm, Form*> all;
  std::unordered_map<_GrpInstS*, std::vector<Form*>> by_instance;
  std::unordered_map<WindowHandle, Form*> by_frame;
  std::vector<Form*> focused;  // the latest last
  Form* under_mouse = nullptr;
  bool inserts = true;
  struct {  // the value of a field before the user has typed into it, until it is checked
    KeptField field;
    std::u16string text;
    bool is_changed, is_valid;
    bool is_typed_over;  // nobody but the user has changed the field since
  } former_value = {};
};
Forms* CurrentForms();

HeldForm Hold(Form* handle);
std::vector<HeldForm> AllForms();
HeldForm AddForm(uint32_t kind, _GrpInstS* instance);  // throws without memory
void End(FormRecord& form);

// Returns what the work returns, or kSuccess when that is nothing. A null or stale handle is treated as by
// Operate.
template <class Work>
ResultCode WithForm(Form* handle, Work work) {
  const HeldForm held = Hold(handle);
  return Operate(held.get(), handle, [&](FormRecord& form) -> ResultCode {
    if constexpr (std::is_void_v<decltype(work(form))>) {
      work(form);
      return kSuccess;
    } else {
      return work(form);
    }
  });
}

// Returns what the question returns, or 0, null or false without a form.
template <class Question>
auto Ask(Form* handle, Question question) {
  const HeldForm form = Hold(handle);
  using Answer = std::decay_t<decltype(std::invoke(question, *form))>;
  return form ? std::invoke(question, *form) : Answer();
}

// Makes the form's instance and controls the active ones of the group. Returns kBadHandle when the form ends
// over that.
ResultCode Activate(FormRecord& form);

// ---- Windows (windows.cpp)

bool CreateWindows(FormRecord& form, const FormCreation& creation);
void KeepGridsInFront();  // and inside their parents

// ---- Layout and scrolling (layout.cpp)

inline constexpr int32_t kSplitHeight = 5;

Rect ClientArea(WindowHandle window);
Point CellSize(const FormRecord& form);
Span ValueSpanOf(const FormRecord& form, _FldS* field);
// Measures the fields, makes the screens that are missing and draws into them. Returns false without memory.
bool Arrange(FormRecord& form);
void LayOut(FormRecord& form);
// Brings scroll bars, rows, the fields' value line and the marks in step with the instance and the window.
void Follow(FormRecord& form);
void ScrollTo(FormRecord& form, int64_t column, int64_t line);
void ScrollToShow(FormRecord& form, const Span& span);  // a list only sideways
void ScrollToCurrent(FormRecord& form);

// ---- Drawing (painting.cpp)

void DrawFields(FormRecord& form);  // into the cells
void InvalidateRows(FormRecord& form);
void InvalidateRow(FormRecord& form, uint32_t line);
void ShowMarks(FormRecord& form);  // caret, selection and the frame around the current value
void Paint(FormRecord& form, WindowHandle window);
// Returns the place of the arrow that opens the field's list of choices, in the frame around the current
// value. It is empty when there is no such list.
Rect ChoiceMarkOf(const FormRecord& form);

// ---- The current field (current_field.cpp)

bool IsStop(const FormRecord& form, _FldS* field);  // whether the keys lead to it
_FldS* FirstStop(const FormRecord& form);
uint32_t OwnMoveFlags(const FormRecord& form);  // a move that the user has not asked for takes no focus
ResultCode CheckCurrentField(FormRecord& form, uint32_t flags = 0);
ResultCode MakeCurrent(FormRecord& form, _FldS* field, uint32_t position, uint32_t caret, uint32_t flags);
void PlaceCaret(FormRecord& form, uint32_t position, uint32_t caret);
HeldForm FormOfUser();  // the one that took the focus last; or null
void NoteFocus(FormRecord& form);
void TakeFocus(FormRecord& form);  // call it when one of its windows has got it
void EndDrag(FormRecord& form);

// ---- Movement (movement.cpp)

_CtlInstS* FirstControlStop(const FormRecord& form);  // a button, picture or hosted control
// Moves on in the ring of the record form, its list and the records found. Returns false when there is no
// other.
bool MoveToNeighbouringForm(FormRecord& form, int32_t direction);
void MoveByPage(FormRecord& form, int32_t direction);

// ---- Lines (lines.cpp)

// Returns the line that is drawn so many rows below (above, when negative) the given one, or the last on the
// way there; 0 when there is none on the way.
uint32_t LineFrom(const FormRecord& form, uint32_t line, int32_t rows);
// Checks the current field, then selects the row with events. A new row that is left empty is removed.
ResultCode MoveToRow(FormRecord& form, uint32_t line);
void EndFill(FormRecord& form);

}  // namespace siblings::forms
