#include "siblings/database/names.h"

#include "platform/text.h"

namespace {

// What SQLite or PostgreSQL takes for a word of SQL where a name is meant.
constexpr std::u16string_view kWords =
    u" ADD ALL ALTER ANALYSE ANALYZE AND ANY ARRAY AS ASC ASYMMETRIC AUTHORIZATION AUTOINCREMENT"
    u" BETWEEN BINARY BOTH CASE CAST CHECK COLLATE COLLATION COLUMN COMMIT CONCURRENTLY CONSTRAINT"
    u" CREATE CROSS CURRENT_CATALOG CURRENT_DATE CURRENT_ROLE CURRENT_SCHEMA CURRENT_TIME"
    u" CURRENT_TIMESTAMP CURRENT_USER DEFAULT DEFERRABLE DELETE DESC DISTINCT DO DROP ELSE END"
    u" ESCAPE EXCEPT EXISTS FALSE FETCH FOR FOREIGN FREEZE FROM FULL GRANT GROUP HAVING ILIKE IN"
    u" INDEX INITIALLY INNER INSERT INTERSECT INTO IS ISNULL JOIN LATERAL LEADING LEFT LIKE LIMIT"
    u" LOCALTIME LOCALTIMESTAMP NATURAL NOT NOTHING NOTNULL NULL OFFSET ON ONLY OR ORDER OUTER"
    u" OVERLAPS PLACING PRIMARY RAISE REFERENCES RETURNING RIGHT SELECT SESSION_USER SET SIMILAR"
    u" SOME SYMMETRIC TABLE TABLESAMPLE THEN TO TRAILING TRANSACTION TRUE UNION UNIQUE UPDATE USER"
    u" USING VALUES VARIADIC VERBOSE WHEN WHERE WINDOW WITH ";

}  // namespace

std::u16string siblings::SqlName(std::u16string_view name) {
  const std::u16string_view bare = platform::TrimRight(name);
  const bool is_word = kWords.find(u' ' + platform::UpperCase(bare) + u' ') != kWords.npos;
  return is_word ? u'"' + std::u16string(bare) + u'"' : std::u16string(bare);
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

std::u16string siblings::QuotedName(std::u16string_view name) {
  std::u16string text = u"\"";
  for (char16_t c : NameWithoutQuotes(name)) text.append(c == u'"' ? 2 : 1, c);
  return text + u'"';
}
