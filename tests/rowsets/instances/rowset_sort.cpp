// The order of lines by each kind of key.
#include "rowsets/instances/instance.h"
#include "tests/rowsets/with_lines.h"
#include "zqkrnl/strlang.h"

namespace {

using RowsetOrder = WithLines;

// Each line gets its place in the table as its number, so a sorted list can be read as a string of
// digits: 2341 means that the second row came first.
TEST_F(RowsetOrder, NumbersMomentsAndTexts) {
  _FldS* amount = AddField({.group = u"CUST",
                            .name = u"AMOUNT",
                            .type = kFldCurrency,
                            .size = 9,
                            .decimals = 2,
                            .display_mask = u"#,###.##$"});
  _FldS* account = AddField({.group = u"CUST", .name = u"ACCOUNT", .type = kFldNumber, .size = 20});
  // Left blank in each line, so that as a first key it decides nothing and the next keys must.
  _FldS* unused = AddField({.group = u"CUST", .name = u"UNUSED", .type = kFldNumber, .size = 5});
  for (char16_t decimal_separator : {u'.', u','}) {
    UseNumberLocale(u"$", decimal_separator, decimal_separator == u'.' ? u',' : u' ');
    _GrpInstS* list = NewList({});
    // The two long accounts differ only in their last digit and exceed 64 bits, so a comparison as
    // integers of that size or as doubles could not order them.
    const char16_t* rows[][4] = {{u"b", u"1000.5", u"2019/01/31", u"30000000000000000002"},
                                 {u"C", u"", u"2018/12/01", u"5"},
                                 {u"a", u"-3", u"", u"30000000000000000001"},
                                 {u"a", u"1000.25", u"2019/02/01", u""}};
    for (auto [name, value, due, number] : rows) {
      Set(account, number);
      Set(amount, value);
      Set(due_, due);
      Append(list, GinstGetNbOfLineU(list) + 1, name);
    }
    // Each call sorts the lines as the call before left them, not in the order of the table.
    const auto sorted = [&](std::vector<_FldS*> fields, std::vector<uint32_t> orders) {
      EXPECT_EQ(VinstSortF(*list->rowset, 1, 4, list->current_line,
                           {uint32_t(fields.size()), fields.data(), orders.data()}),
                kSuccess);
      std::string numbers;
      for (uint32_t line = 1; line <= 4; ++line) numbers += ValueOf(list, line, no_);
      return numbers;
    };
    // Blank comes before -3, then 1000.25 and 1000.5.
    EXPECT_EQ(sorted({amount}, {0}), "2341");
    EXPECT_EQ(sorted({amount}, {kSortDescending}), "1432");
    EXPECT_EQ(sorted({account}, {0}), "4231");
    EXPECT_EQ(sorted({due_}, {0}), "3214");
    // Ignoring case gives a, a, b, C, and the descending number puts 4 before 3.
    EXPECT_EQ(sorted({name_, no_}, {kSortByLanguage | kSortIgnoreCase, kSortDescending}), "4312");
    // By code the capital C is less than the small letters, so it comes last when descending.
    EXPECT_EQ(sorted({name_, no_}, {kSortByCode | kSortDescending, 0}), "1342");
    EXPECT_EQ(sorted({unused, name_, amount}, {0, kSortByCode, kSortDescending}), "2431");
  }
}

}  // namespace
