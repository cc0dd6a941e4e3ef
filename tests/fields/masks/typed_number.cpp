// Numbers as people write them in their locales.
#include "fields/masks/typed_number.h"

#include <gtest/gtest.h>

#include "platform/code_page.h"

namespace {

TEST(TypedNumbers, AreReadAsTheyAreMeantOrNotAtAll) {
  const NumberLocale american = {u"$", u'.', u','}, german = {u"€", u',', u'.'},
                     french = {u"€", u',', u'\u202F'};
  const struct {
    const NumberLocale& locale;
    const char16_t *text, *number;
  } kCases[] = {
      {american, u"12.50", u"12.5"},
      {american, u" 1,234,567.00 ", u"1234567"},
      {american, u"12,50", u""},
      {american, u"-$12", u"-12"},
      {american, u"($1,234.50)", u"-1234.5"},
      {american, u"12-", u"-12"},
      {american, u"12.", u"12."},
      {american, u".5", u"0.5"},
      {american, u"1 234", u"1234"},
      {american, u"1,34.50", u"134.5"},
      {american, u"1-2", u""},
      {american, u"7 apples", u""},
      {american, u"--1", u""},
      {american, u"", u""},
      {american, u"-", u""},
      {american, u"1,", u""},
      {american, u"1.2.3", u""},
      {american, u"15 %", u"15"},
      {german, u"12.50", u""},
      {german, u"12.500", u"12500"},
      {german, u"1.234,5 €", u"1234.5"},
      {french, u"12.50", u"12.5"},
      {french, u"12,50", u"12.5"},
      {french, u"1\u00A0234,5", u"1234.5"},
      {french, u"1.234,50", u""},
      {american, u"007", u"007"},
      {american, u"0.000", u"0"},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(ReadNumberAsWritten(c.text, c.locale), c.number) << platform::Utf8(c.text);
}

}  // namespace
