// A text that is being edited: its characters, the rows they are shown in, the selection, the way back. It
// knows no window (text_view.h).
//
// A line runs from one line end to the next; wrapping makes one or more rows of it. Offsets count UTF-16
// units from the beginning of the text, places count pixels from the beginning of a row.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/desktop/drawing/fonts.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct TextSpan {
  size_t start = 0, end = 0;
  size_t Length() const { return end - start; }
};

// A text that wipes the memory that it gives back, since it may be a password.
struct WipedText : std::u16string {
  WipedText(std::u16string_view text = {}) : std::u16string(text) {}
  WipedText(WipedText&&) = default;
  WipedText& operator=(WipedText&& other);
  ~WipedText() { Wipe(); }
  void Wipe();
  void Replace(TextSpan span, std::u16string_view text);
};

class EditText {
 public:
  struct Format {
    std::shared_ptr<const SizedFont> font;
    std::u16string_view line_end;  // refers to a literal; empty: all is one line
    int32_t wrap_width = 0;        // 0: lines stay whole
    char16_t mask = 0;             // is shown in the place of every character
    bool operator==(const Format&) const = default;
  };
  struct Row : TextSpan {  // without the line end
    int32_t width;
  };

  // The last `undo_steps` changes can be undone. With one, undoing is itself the next step to undo.
  explicit EditText(size_t undo_steps);

  // ---- Layout

  const Format& CurrentFormat() const { return format_; }
  void SetFormat(const Format& format);
  const std::vector<Row>& Rows() const { return rows_; }  // at least one
  int32_t Width() const { return width_; }                // of the widest row
  size_t RowOf(size_t offset) const;
  std::vector<int32_t> Places(size_t row) const;  // where each unit of the row begins, and last its end
  int32_t PlaceOf(size_t row, size_t offset) const;
  size_t OffsetAt(size_t row, int32_t place) const;  // the one nearest to the place

  // ---- Steps. None of them ends inside a pair or a line end.

  size_t Previous(size_t offset) const;
  size_t Next(size_t offset) const;
  size_t Snapped(size_t offset) const;  // back to where a step can end
  size_t PreviousWord(size_t offset) const;
  size_t NextWord(size_t offset) const;
  TextSpan WordAt(size_t offset) const;
  TextSpan LineAt(size_t offset) const;  // without the line end

  // ---- Selection: from the anchor to the caret; as a block, the rectangle that has them as corners

  // Selects from the anchor to the caret. Where a line wraps, the same offset ends a row and begins the next:
  // `ends_row` puts the caret on the former.
  void Select(size_t anchor, size_t caret, bool ends_row = false);
  size_t Anchor() const { return anchor_; }
  size_t Caret() const { return caret_; }
  size_t CaretRow() const;
  bool HasSelection() const { return anchor_ != caret_; }
  TextSpan Selection() const { return {std::min(anchor_, caret_), std::max(anchor_, caret_)}; }
  std::vector<TextSpan> SelectedSpans() const;  // one span, or for a block one in each row
  std::u16string SelectedText() const;
  bool selects_block = false;

  // ---- Changes

  const std::u16string& Text() const { return text_; }
  std::u16string_view Text(TextSpan span) const {
    return std::u16string_view(text_).substr(span.start, span.Length());
  }
  void SetText(std::u16string text);  // a new beginning: no selection, no marks, no way back
  // Puts the caret after the new text. Typing that goes on where it stopped is undone in one step.
  void Replace(TextSpan span, std::u16string_view text, bool is_typed = false);
  void ReplaceSelection(std::u16string_view text, bool is_typed = false);
  bool CanUndo() const { return !steps_.empty(); }
  bool Undo();
  void ForgetSteps() { steps_.clear(); }

  std::vector<size_t> marks;  // offsets, ascending, that move with the text around them

 private:
  struct Step {
    TextSpan inserted;
    WipedText removed;
    bool is_typed;
  };

  bool EndsLineAt(size_t offset) const;
  int32_t PlaceBehind(size_t offset, size_t next, int32_t place) const;
  void AddRows(TextSpan line, std::vector<Row>& rows) const;
  void LayOut(size_t first_row, size_t end_row, TextSpan lines);
  void Exchange(TextSpan span, std::u16string_view text);

  const size_t undo_steps_;
  WipedText text_;
  Format format_;
  std::vector<Row> rows_;
  int32_t width_ = 0;
  size_t anchor_ = 0, caret_ = 0;
  bool caret_ends_row_ = false;
  std::vector<Step> steps_;
};

#pragma GCC visibility pop

}  // namespace platform
