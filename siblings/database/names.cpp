#include "siblings/database/names.h"

#include <algorithm>
#include <array>

#include "platform/text.h"

namespace {

// The words that SQLite or PostgreSQL takes for SQL where a name is meant, in order.
constexpr std::u16string_view kList =
    u"ADD ALL ALTER ANALYSE ANALYZE AND ANY ARRAY AS ASC ASYMMETRIC AUTHORIZATION AUTOINCREMENT BETWEEN "
    u"BINARY BOTH CASE CAST CHECK COLLATE COLLATION COLUMN COMMIT CONCURRENTLY CONSTRAINT CREATE CROSS "
    u"CURRENT_CATALOG CURRENT_DATE CURRENT_ROLE CURRENT_SCHEMA CURRENT_TIME CURRENT_TIMESTAMP CURRENT_USER "
    u"DEFAULT DEFERRABLE DELETE DESC DISTINCT DO DROP ELSE END ESCAPE EXCEPT EXISTS FALSE FETCH FOR "
    u"FOREIGN FREEZE FROM FULL GRANT GROUP HAVING ILIKE IN INDEX INITIALLY INNER INSERT INTERSECT INTO IS "
    u"ISNULL JOIN LATERAL LEADING LEFT LIKE LIMIT LOCALTIME LOCALTIMESTAMP NATURAL NOT NOTHING NOTNULL "
    u"NULL OFFSET ON ONLY OR ORDER OUTER OVERLAPS PLACING PRIMARY RAISE REFERENCES RETURNING RIGHT SELECT "
    u"SESSION_USER SET SIMILAR SOME SYMMETRIC TABLE TABLESAMPLE THEN TO TRAILING TRANSACTION TRUE UNION "
    u"UNIQUE UPDATE USER USING VALUES VARIADIC VERBOSE WHEN WHERE WINDOW WITH";

constexpr auto kWords = [] {
  std::array<std::u16string_view, std::ranges::count(kList, u' ') + 1> words;
  size_t start = 0;
  for (std::u16string_view& word : words) {
    word = kList.substr(start, kList.find(u' ', start) - start);
    start += word.size() + 1;
  }
  return words;
}();
static_assert(std::ranges::is_sorted(kWords));

bool IsWord(std::u16string_view name) {
  char16_t upper[20];
  if (name.size() > std::size(upper)) return false;
  std::ranges::transform(name, upper,
                         [](char16_t c) { return c >= u'a' && c <= u'z' ? c - u'a' + u'A' : c; });
  return std::ranges::binary_search(kWords, std::u16string_view(upper, name.size()));
}

}  // namespace

std::u16string siblings::SqlName(std::u16string_view name) {
  const std::u16string_view bare = platform::TrimRight(name);
  return IsWord(bare) ? u'"' + std::u16string(bare) + u'"' : std::u16string(bare);
}

std::u16string siblings::NameWithoutQuotes(std::u16string_view name) {
  const char16_t opening = name.empty() ? u'\0' : name.front();
  if (opening != u'"' && opening != u'`' && opening != u'\'' && opening != u'[') return std::u16string(name);
  const char16_t closing = opening == u'[' ? u']' : opening;
  std::u16string text;
  for (size_t i = 1; i < name.size(); ++i) {
    if (name[i] == closing && ++i >= name.size()) break;
    text += name[i];
  }
  return text;
}

std::u16string siblings::NameWithoutSchema(std::u16string_view name) {
  size_t start = 0;
  char16_t closing = 0;  // inside quotes
  for (size_t i = 0; i < name.size(); ++i) {
    const char16_t c = name[i];
    if (closing) {
      if (c == closing) closing = 0;
    } else if (c == u'"' || c == u'`' || c == u'[') {
      closing = c == u'[' ? u']' : c;
    } else if (c == u'.') {
      start = i + 1;
    }
  }
  return NameWithoutQuotes(name.substr(start));
}

std::u16string siblings::QuotedName(std::u16string_view name) {
  std::u16string text = u"\"";
  for (char16_t c : NameWithoutQuotes(name)) text.append(c == u'"' ? 2 : 1, c);
  return text + u'"';
}
