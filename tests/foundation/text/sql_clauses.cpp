#include "zqkrnl/strsql.h"

#include <gtest/gtest.h>

#include <optional>
#include <string>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using Answer = std::optional<std::u16string>;

Answer Take(char16_t* block) {
  if (!block) return std::nullopt;
  std::u16string text = block;
  EXPECT_EQ(MemFreeF(block), kSuccess);
  return text;
}

using SqlClauses = WithInstance;

TEST_F(SqlClauses, AreReadUpToTheNextKeyword) {
  struct Case {
    char16_t* (*get)(const char16_t*);
    const char16_t* sql;
    Answer clause;
  };
  const Case cases[] = {
      {StrGetSelectClausePsz, u"select a, b from t", u"select a, b "},
      {StrGetSelectClausePsz, u"SELECT 'x FROM y' FROM t", u"SELECT 'x FROM y' "},
      {StrGetSelectClausePsz, u"SELECT a", std::nullopt},
      {StrGetSelectClausePsz, u"UPDATE t", std::nullopt},
      {StrGetIntoClausePsz, u"SELECT a INTO :x FROM t", u"INTO :x "},
      {StrGetIntoClausePsz, u"SELECT a INTO :x", u"INTO :x"},
      {StrGetIntoClausePsz, u"SELECT a FROM t", std::nullopt},
      {StrGetWhereClausePsz, u"SELECT a FROM t WHERE x = 2 ORDER BY a", u"WHERE x = 2 "},
      {StrGetWhereClausePsz, u"SELECT a FROM t WHERE b IN (SELECT c FROM u WHERE d = 1 ORDER BY c)",
       u"WHERE b IN (SELECT c FROM u WHERE d = 1 ORDER BY c)"},
      {StrGetWhereClausePsz, u"SELECT (SELECT b FROM u WHERE c = 1) FROM t", std::nullopt},
      {StrGetOrderByPsz, u"SELECT a FROM t ORDER BY a FOR UPDATE", u"ORDER BY a "},
      {StrGetOrderByPsz, u"SELECT a FROM t", std::nullopt},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Take(c.get(c.sql)), c.clause) << testing::PrintToString(std::u16string(c.sql));
  }
}

TEST_F(SqlClauses, AreReplacedInsertedOrRemoved) {
  struct Case {
    char16_t* (*set)(const char16_t*, const char16_t*);
    const char16_t *sql, *clause;
    Answer result;
  };
  const Case cases[] = {
      {StrSetSelectClausePsz, u"SELECT a FROM t", u"SELECT b", u"SELECT b FROM t"},
      {StrSetSelectClausePsz, u"SELECT (SELECT MAX(x) FROM u) FROM t", u"SELECT b",
       u"SELECT b FROM u) FROM t"},
      {StrSetSelectClausePsz, u"SELECT a FROM t", nullptr, u" FROM t"},
      {StrSetSelectClausePsz, u"SELECT a", u"SELECT b", std::nullopt},

      {StrSetIntoClausePsz, u"SELECT a FROM t", u"INTO :x", u"SELECT a INTO :x FROM t"},
      {StrSetIntoClausePsz, u"SELECT a INTO :y, :z FROM t", u"INTO :x", u"SELECT a INTO :x FROM t"},
      {StrSetIntoClausePsz, u"SELECT a INTO :y FROM t", u"  ", u"SELECT a FROM t"},
      {StrSetIntoClausePsz, u"SELECT a", u"INTO :x", std::nullopt},

      {StrSetWhereClausePsz, u"SELECT a FROM t ORDER BY a", u"WHERE b = 1",
       u"SELECT a FROM t WHERE b = 1 ORDER BY a"},
      {StrSetWhereClausePsz, u"SELECT a FROM t WHERE x = 2 ORDER BY a", u"WHERE b = 1",
       u"SELECT a FROM t WHERE b = 1 ORDER BY a"},
      {StrSetWhereClausePsz, u"SELECT a FROM t", u"WHERE b = 1", u"SELECT a FROM t WHERE b = 1"},
      {StrSetWhereClausePsz, u"SELECT a FROM t WHERE x = 2", nullptr, u"SELECT a FROM t "},
      {StrSetWhereClausePsz, u"SELECT a FROM t", u"", u"SELECT a FROM t"},

      {StrSetOrderByPsz, u"SELECT a FROM t FOR UPDATE", u"ORDER BY a",
       u"SELECT a FROM t ORDER BY a FOR UPDATE"},
      {StrSetOrderByPsz, u"SELECT a FROM t ORDER BY b", u"ORDER BY a", u"SELECT a FROM t ORDER BY a "},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Take(c.set(c.sql, c.clause)), c.result) << testing::PrintToString(std::u16string(c.sql));
  }
}

}  // namespace
