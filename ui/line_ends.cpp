#include "ui/line_ends.h"

#include <algorithm>
#include <vector>

namespace {

using Text = std::u16string_view;

constexpr Text kEnds[] = {u"\r\n", u"\r", u"\n"};

// Replaces the line ends of a text: `replace` gets each and returns the new one.
template <class Replace>
std::u16string ReplaceLineEnds(Text text, Replace replace) {
  std::u16string replaced;
  replaced.reserve(text.size());
  while (!text.empty()) {
    const Text* end = std::ranges::find_if(kEnds, [&](Text one) { return text.starts_with(one); });
    const bool is_end = end != std::end(kEnds);
    replaced += is_end ? replace(*end) : text.substr(0, 1);
    text.remove_prefix(is_end ? end->size() : 1);
  }
  return replaced;
}

}  // namespace

std::u16string WithLineFeeds(Text value) {
  return ReplaceLineEnds(value, [](Text) { return kEnds[0]; });
}

// Compares both texts: the equal lines at the beginning and at the end keep their line ends, and only what
// lies between them has changed.
std::u16string WithFormerLineEnds(Text edited, Text former_value) {
  std::vector<Text> ends;
  const std::u16string text = ReplaceLineEnds(edited, [](Text) { return Text(u"\n"); });
  const std::u16string former = ReplaceLineEnds(former_value, [&](Text end) {
    ends.push_back(end);
    return Text(u"\n");
  });
  const auto change = std::ranges::mismatch(text, former);
  const auto end = std::mismatch(text.rbegin(), std::reverse_iterator(change.in1), former.rbegin(),
                                 std::reverse_iterator(change.in2));
  const auto lines = std::ranges::count(text, u'\n'), before = std::count(text.begin(), change.in1, u'\n'),
             behind = std::count(text.rbegin(), end.first, u'\n');
  if (ends.empty()) ends.emplace_back(u"\r");
  int64_t line = 0;
  return ReplaceLineEnds(text, [&](Text) {
    const int64_t number = line++, left = lines - number;
    if (number < before) return ends[number];
    return left <= behind ? ends[std::ssize(ends) - left] : ends.front();
  });
}
