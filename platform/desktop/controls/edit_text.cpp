/*
 * Keeps a text, its rows, its marks and its selection in step while the text changes. Replace
 * records a step and Undo takes one back; both go through Exchange, which moves the marks, swaps
 * the characters and lays out only the touched lines. Whatever turns offsets into pixels or back
 * goes through PlaceBehind, so wrapping, caret and clicks agree. A format with a font has to be
 * set before there are characters to measure.
 */
#include "platform/desktop/controls/edit_text.h"

#include <cstring>

#include "platform/text.h"

namespace platform {
namespace {

constexpr int32_t kTabDistance = 8;  // average characters
// Beyond this place PlaceBehind adds nothing more, which keeps the sum of the widths of a very
// long row within int32_t.
constexpr int32_t kWidest = 1 << 30;

bool IsBlank(char16_t c) { return c == u' ' || c == u'\t'; }

enum class Kind { kSpace, kWord, kSign };
// Both halves of a surrogate pair (0xD800 to 0xDFFF) count as parts of a word, so the edge of a
// word never falls inside a pair.
Kind KindOf(char16_t c) {
  if (iswspace(c)) return Kind::kSpace;
  return iswalnum(c) || c == u'_' || (c & 0xF800) == 0xD800 ? Kind::kWord : Kind::kSign;
}

// Returns the offset just behind the given number of carriage returns, or the size of the text
// when it has fewer. One return in "a\rb" gives 2; none gives 0.
size_t BehindReturns(std::u16string_view text, ptrdiff_t returns) {
  size_t offset = 0;
  for (; returns > 0 && offset < text.size(); ++offset) returns -= text[offset] == u'\r';
  return offset;
}

}  // namespace

// Growing to the full capacity first makes the wipe reach old characters behind the present end.
// The compiler may not drop explicit_bzero, as it may a memset on memory that is about to be
// freed.
void WipedText::Wipe() {
  resize(capacity());
  explicit_bzero(data(), size() * sizeof(char16_t));
  clear();
}

// The own characters are wiped before the swap, so the other text is left with a wiped buffer
// instead of a readable one.
WipedText& WipedText::operator=(WipedText&& other) {
  Wipe();
  swap(other);
  return *this;
}

// Were the string to grow by itself, it would free its old buffer unwiped. So a longer text is
// built in a second WipedText, which after the swap holds the old buffer and wipes it on
// destruction. The other branch fits into the capacity and reallocates nothing.
void WipedText::Replace(TextSpan span, std::u16string_view text) {
  if (const size_t needed = size() - span.Length() + text.size(); needed > capacity()) {
    WipedText other;
    other.reserve(std::max(needed, 2 * capacity()));
    other.assign(*this).replace(span.start, span.Length(), text);
    swap(other);
  } else {
    replace(span.start, span.Length(), text);
  }
}

// One empty row stands for the empty text, so RowOf finds a row from the start. `undo_steps` has
// to be at least 1, since Replace stores a step each time.
EditText::EditText(size_t undo_steps) : undo_steps_(undo_steps), rows_(1) {}

// ---- Layout

void EditText::SetFormat(const Format& format) {
  if (format == format_) return;
  format_ = format;
  LayOut(0, rows_.size(), {0, text_.size()});
  // Offsets that were fine with the former line end may lie inside the new one; selecting again
  // snaps them.
  Select(anchor_, caret_);
}

bool EditText::EndsLineAt(size_t offset) const {
  const std::u16string_view end = format_.line_end;
  return !end.empty() && text_[offset] == end[0] && text_.compare(offset, end.size(), end) == 0;
}

// Returns where the character from `offset` to `next` ends when it begins at `place`.
int32_t EditText::PlaceBehind(size_t offset, size_t next, int32_t place) const {
  const SizedFont& font = *format_.font;
  if (place > kWidest) return place;
  // Measures the mask instead of the character, so the widths tell nothing about the text. A pair
  // shows as one mask.
  if (format_.mask) return place + font.Width({&format_.mask, 1});
  if (text_[offset] != u'\t') return place + font.Width({&text_[offset], next - offset});
  const int32_t tab = std::max(1, kTabDistance * font.Metrics().average_width);
  // Goes to the next multiple of the tab distance, also from a place that is one already. With a
  // distance of 48, place 50 leads to 96, and so does 48.
  return (place / tab + 1) * tab;
}

// Wraps a line into rows. A row ends after a blank, and blanks may hang over the edge; a word that is too
// long is broken.
void EditText::AddRows(TextSpan line, std::vector<Row>& rows) const {
  const int32_t limit = format_.wrap_width > 0 ? format_.wrap_width : INT32_MAX;
  // `up_to_blank` is the row as it was behind its last blank, the place to go back to when a word
  // does not fit.
  Row row{{line.start, line.start}, 0}, up_to_blank = row;
  while (row.end < line.end) {
    const size_t next = Next(row.end);
    const int32_t place = PlaceBehind(row.end, next, row.width);
    const bool is_blank = !format_.mask && IsBlank(text_[row.end]);
    // A row takes at least one character even if that is wider than the limit; otherwise the loop
    // would never end.
    if (place > limit && !is_blank && row.Length() > 0) {
      rows.push_back(up_to_blank.Length() > 0 ? up_to_blank : row);
      // The character is not consumed but measured again in the new row, together with the part of
      // its word that was taken back. With a limit of 30 and characters 10 wide, "ab cd" overflows
      // at "c" and breaks into "ab " and "cd".
      row = up_to_blank = {{rows.back().end, rows.back().end}, 0};
      continue;
    }
    // Blanks that hang over the edge do not make the row wider than the limit.
    row = {{row.start, next}, std::min(place, limit)};
    if (is_blank) up_to_blank = row;
  }
  rows.push_back(row);
}

// Lays some whole lines out again. Their rows take the place of the former ones.
void EditText::LayOut(size_t first_row, size_t end_row, TextSpan lines) {
  std::vector<Row> rows;
  // The comparison includes the end, so an empty text gets a row, and so does the empty line
  // behind a final line end: "ab\r\n" gives the rows 0 to 2 and 4 to 4.
  for (size_t start = lines.start; start <= lines.end;) {
    size_t end = start;
    while (end < lines.end && !EndsLineAt(end)) ++end;
    AddRows({start, end}, rows);
    // Without a line end the step is still 1, which ends the loop.
    start = end + std::max<size_t>(1, format_.line_end.size());
  }
  const auto place = rows_.erase(rows_.begin() + first_row, rows_.begin() + end_row);
  rows_.insert(place, rows.begin(), rows.end());
  // Looks at all rows, because the widest may have been among those erased.
  width_ = std::ranges::max(rows_, {}, &Row::width).width;
}

// Finds the last row that starts at or before the offset. Where a line wraps, that is the later
// row; an offset inside a line end belongs to the row before it. The first row starts at 0, so the
// subtraction cannot go below zero.
size_t EditText::RowOf(size_t offset) const {
  return static_cast<size_t>(std::ranges::upper_bound(rows_, offset, {}, &Row::start) - rows_.begin()) - 1;
}

std::vector<int32_t> EditText::Places(size_t row) const {
  std::vector<int32_t> places{0};
  places.reserve(rows_[row].Length() + 1);
  for (size_t offset = rows_[row].start, next; offset < rows_[row].end; offset = next) {
    next = Next(offset);
    const int32_t place = PlaceBehind(offset, next, places.back());
    // Adds one entry for each unit, so that index i stands for the row's start plus i. Both units
    // of a pair add the place behind it: a single pair 10 wide gives 0, 10, 10.
    places.insert(places.end(), next - offset, place);
  }
  return places;
}

// Adds up from the start of the row, since the width of a tab depends on where it begins. Unlike
// the row's width, the result counts hanging blanks in full.
int32_t EditText::PlaceOf(size_t row, size_t offset) const {
  int32_t place = 0;
  for (size_t at = rows_[row].start, next; at < std::min(offset, rows_[row].end); at = next) {
    next = Next(at);
    place = PlaceBehind(at, next, place);
  }
  return place;
}

size_t EditText::OffsetAt(size_t row, int32_t place) const {
  size_t offset = rows_[row].start;
  for (int32_t left = 0; offset < rows_[row].end; offset = Next(offset)) {
    const int32_t right = PlaceBehind(offset, Next(offset), left);
    // The middle of a character decides. For one from 10 to 20, place 14 gives the offset before
    // it and 15 the one behind it. A place beyond the row gives its end.
    if (place < left + (right - left + 1) / 2) break;
    left = right;
  }
  return offset;
}

// ---- Steps

size_t EditText::Next(size_t offset) const {
  if (offset >= text_.size()) return text_.size();
  if (EndsLineAt(offset)) return offset + format_.line_end.size();
  return offset + (IsPairAt(text_, offset) ? 2 : 1);
}

size_t EditText::Snapped(size_t offset) const {
  offset = std::min(offset, text_.size());
  // If the step from the unit before leads past the offset, the offset is inside a pair or a line
  // end. In "a\r\nb", offset 2 goes back to 1, because the step from 1 leads to 3.
  return offset > 0 && Next(offset - 1) > offset ? offset - 1 : offset;
}

size_t EditText::Previous(size_t offset) const { return offset > 0 ? Snapped(offset - 1) : 0; }

// A text under a mask character counts as one word, since the steps would tell where its blanks are.
size_t EditText::PreviousWord(size_t offset) const {
  if (format_.mask) return 0;
  while (offset > 0 && KindOf(text_[offset - 1]) == Kind::kSpace) --offset;
  return offset > 0 ? WordAt(offset - 1).start : 0;
}

size_t EditText::NextWord(size_t offset) const {
  // Carriage returns and line feeds count as spaces in KindOf, so the loop below also crosses into
  // the next line.
  offset = WordAt(offset).end;
  while (offset < text_.size() && KindOf(text_[offset]) == Kind::kSpace) ++offset;
  return offset;
}

TextSpan EditText::WordAt(size_t offset) const {
  if (format_.mask) return {0, text_.size()};
  const TextSpan line = LineAt(offset);
  if (line.Length() == 0) return line;
  // At the end of a line the last character decides, so a caret right behind a word still finds
  // that word.
  const size_t inside = std::min(offset, line.end - 1);
  const Kind kind = KindOf(text_[inside]);
  TextSpan word{inside, inside};
  while (word.start > line.start && KindOf(text_[word.start - 1]) == kind) --word.start;
  while (word.end < line.end && KindOf(text_[word.end]) == kind) ++word.end;
  return word;
}

TextSpan EditText::LineAt(size_t offset) const {
  // Rows of one wrapped line touch: one ends where the next starts. Between two lines there is a
  // gap, the line end.
  size_t first = RowOf(offset), last = first;
  while (first > 0 && rows_[first - 1].end == rows_[first].start) --first;
  while (last + 1 < rows_.size() && rows_[last].end == rows_[last + 1].start) ++last;
  return {rows_[first].start, rows_[last].end};
}

// ---- Selection

void EditText::Select(size_t anchor, size_t caret, bool ends_row) {
  anchor_ = Snapped(anchor);
  caret_ = Snapped(caret);
  caret_ends_row_ = ends_row;
}

size_t EditText::CaretRow() const {
  const size_t row = RowOf(caret_);
  // The wish to stand at the end of a row counts only where the former row really ends at the
  // caret, thus only at a wrap.
  return caret_ends_row_ && row > 0 && rows_[row - 1].end == caret_ ? row - 1 : row;
}

// A block is a rectangle in pixels, not in characters: each row gives the offsets nearest to its
// two sides. A row that is too short gives an empty span, so the result still has one span for
// each row.
std::vector<TextSpan> EditText::SelectedSpans() const {
  if (!selects_block || !HasSelection()) return {Selection()};
  const size_t anchor_row = RowOf(anchor_), caret_row = CaretRow();
  const int32_t one = PlaceOf(anchor_row, anchor_), other = PlaceOf(caret_row, caret_);
  std::vector<TextSpan> spans;
  for (size_t row = std::min(anchor_row, caret_row); row <= std::max(anchor_row, caret_row); ++row)
    spans.push_back({OffsetAt(row, std::min(one, other)), OffsetAt(row, std::max(one, other))});
  return spans;
}

std::u16string EditText::SelectedText() const {
  std::u16string text;
  std::u16string_view between;
  for (const TextSpan& span : SelectedSpans()) {
    text.append(between).append(Text(span));
    between = format_.line_end;
  }
  return text;
}

// ---- Changes

void EditText::SetText(std::u16string text) {
  // The wipe has to come before the swap, which hands the old buffer to a plain string that would
  // free it as it is.
  text_.Wipe();
  text_.swap(text);
  LayOut(0, rows_.size(), {0, text_.size()});
  Select(0, 0);
  marks.clear();
  steps_.clear();
}

// Replaces a span of the text. Only the lines that the span touches are laid out again. A mark inside it
// keeps its line, as far as the new text has one.
void EditText::Exchange(TextSpan span, std::u16string_view text) {
  TextSpan lines{LineAt(span.start).start, LineAt(span.end).end};
  if (lines.end < span.end) lines.end = LineAt(span.end + 1).end;  // undoing may part a CR from its LF
  // Lines, rows and marks are worked out while the rows still describe the old text; only then may
  // the characters change.
  const size_t first_row = RowOf(lines.start), end_row = RowOf(lines.end) + 1;
  const auto moved = [&](size_t offset) { return offset - span.Length() + text.size(); };
  for (size_t& mark : marks) {
    // A mark at the end of the span moves along with what follows. If 3 units from 2 to 5 become
    // 1, a mark at 7 goes to 5.
    if (mark >= span.end) {
      mark = moved(mark);
    } else if (mark > span.start) {
      mark = span.start + BehindReturns(text, std::ranges::count(Text({span.start, mark}), u'\r'));
    }
  }
  text_.Replace(span, text);
  for (size_t row = end_row; row < rows_.size(); ++row)
    rows_[row] = {{moved(rows_[row].start), moved(rows_[row].end)}, rows_[row].width};
  LayOut(first_row, end_row, {lines.start, moved(lines.end)});
}

void EditText::Replace(TextSpan span, std::u16string_view text, bool is_typed) {
  const TextSpan inserted{span.start, span.start + text.size()};
  // Joins typing to the last step. "a" typed at 5 and "b" at 6 make one step with the span 5 to 7;
  // text overwritten on the way is added to what was removed.
  if (is_typed && CanUndo() && steps_.back().is_typed && steps_.back().inserted.end == span.start) {
    steps_.back().inserted.end = inserted.end;
    WipedText& removed = steps_.back().removed;
    removed.Replace({removed.size(), removed.size()}, Text(span));
  } else {
    if (steps_.size() == undo_steps_) steps_.erase(steps_.begin());
    // The old text has to be saved before Exchange overwrites it.
    steps_.push_back({inserted, Text(span), is_typed});
  }
  Exchange(span, text);
  Select(inserted.end, inserted.end);
}

void EditText::ReplaceSelection(std::u16string_view text, bool is_typed) {
  const std::vector<TextSpan> spans = SelectedSpans();
  std::u16string with_kept(text);
  // For a block, the text goes into the first row, and what stands between the spans is put back,
  // all in one undo step. If "X" replaces the middle of both rows in "abcd\refgh", the spans are 1
  // to 3 and 6 to 8, "d\re" is kept, and the result is "aXd\reh".
  for (size_t i = 1; i < spans.size(); ++i) with_kept += Text({spans[i - 1].end, spans[i].start});
  Replace({spans.front().start, spans.back().end}, with_kept, is_typed);
  // Replace left the caret behind the kept text; it belongs behind the new one.
  Select(spans.front().start + text.size(), spans.front().start + text.size());
}

bool EditText::Undo() {
  if (!CanUndo()) return false;
  const Step step = std::move(steps_.back());
  steps_.pop_back();
  const TextSpan restored{step.inserted.start, step.inserted.start + step.removed.size()};
  // Stores the way forward again, with the text that is about to vanish. The step just taken has
  // been removed, so the limit of one holds.
  if (undo_steps_ == 1) steps_.push_back({restored, Text(step.inserted), false});
  Exchange(step.inserted, step.removed);
  Select(restored.start, restored.end);
  return true;
}

}  // namespace platform
