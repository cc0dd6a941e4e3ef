/*
 * Checks how SqlText splits a statement, rewrites it for an engine and answers questions about it.
 * A text is built from the given statement, edits such as DropForUpdate or a driver's Adapt then
 * change what Sent returns, and GivenPlace leads from a place in the sent text back to the given
 * one. Most tests run a table of given texts and expected results, with near misses beside the
 * hits, because a rewrite in the wrong place would change the meaning of a statement. The last
 * test puts random pieces together to check that edits keep the places in order.
 */
#include "siblings/database/sql_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/code_page.h"
#include "siblings/database/driver.h"

namespace siblings {
namespace {

using testing::ElementsAre;

std::string Narrow(std::u16string_view text) { return platform::Utf8(text); }

struct SentCase {
  const char16_t *given, *sent;
};

// Inputs are numbered by first appearance, and a name that comes again in another case keeps its
// number, while $CODE is a different name from CODE. A "!" after a name is swallowed with it,
// except before "=": ":A!=2" becomes "?1!=2", but ":B!<>" becomes "?2<>". Quotes and comments that
// are never closed protect the rest of the text.
TEST(SqlText, NumbersItsInputsAndLeavesQuotesAndCommentsAlone) {
  constexpr SentCase kCases[] = {
      {u"SELECT A FROM T WHERE ID=:1 AND N=:SYSNAME", u"SELECT A FROM T WHERE ID=?1 AND N=?2"},
      {u"(CODE=:CODE OR (:$CODE=0 AND CODE IS NULL)) AND X=:code",
       u"(CODE=?1 OR (?2=0 AND CODE IS NULL)) AND X=?1"},
      {u"DELETE FROM T WHERE A=:LST.$ROWID AND B=:GRP.PRÉNOM!,1", u"DELETE FROM T WHERE A=?1 AND B=?2,1"},
      {u"VALUES(':A','it''s :B',\":C\",\"a\"\":D\") -- :E\n/* :F */+:G",
       u"VALUES(':A','it''s :B',\":C\",\"a\"\":D\") -- :E\n/* :F */+?1"},
      {u"WHERE :A!=2 AND :B!<>:B! ", u"WHERE ?1!=2 AND ?2<>?2 "},
      {u"SELECT : FROM T", u"SELECT : FROM T"},
      {u"SELECT ':A", u"SELECT ':A"},
      {u"SELECT 1 /* :A", u"SELECT 1 /* :A"},
      {u"", u""},
  };
  for (const SentCase& test : kCases) EXPECT_EQ(Narrow(SqlText(test.given).Sent()), Narrow(test.sent));
}

// This form has places without numbers, so a name used twice is sent as two places and
// InputOfEachPlace must tell which input belongs to each.
TEST(SqlText, IsPutIntoTheWordsOfAServer) {
  // ESCAPE goes behind the whole pattern, past any "||" and past the END of a nested CASE, and is
  // left out where LIKE has one already, takes ANY or names a table to copy. BLOB changes only as
  // the type of a column, not as its name. TO_DATE of a literal is worked out at once, with
  // missing parts filled: " 9:30" gives "09:30:00".
  constexpr SentCase kCases[] = {
      {u"A=:X OR B=:Y OR C=:x", u"A=? OR B=? OR C=?"},
      {u"A LIKE :X AND B NOT LIKE'%'", u"A LIKE ? ESCAPE '' AND B NOT LIKE'%' ESCAPE ''"},
      {u"(A LIKE UPPER(T.B)||(:X)||T.C)", u"(A LIKE UPPER(T.B)||(?)||T.C ESCAPE '')"},
      {u"CASE WHEN A LIKE CASE B WHEN 1 THEN 'a' END THEN 1 END",
       u"CASE WHEN A LIKE CASE B WHEN 1 THEN 'a' END ESCAPE '' THEN 1 END"},
      {u"SELECT A LIKE'x'INTO B FROM T", u"SELECT A LIKE'x' ESCAPE '' FROM T"},
      {u"A LIKE 'x'||B ESCAPE '!' OR A LIKE ANY(C)", u"A LIKE 'x'||B ESCAPE '!' OR A LIKE ANY(C)"},
      {u"CREATE TABLE U(LIKE T,BLOB BLOB(9),B blob)", u"CREATE TABLE U(LIKE T,BLOB BYTEA,B BYTEA)"},
      {u"SELECT A BLOB FROM T", u"SELECT A BLOB FROM T"},
      {u"TO_DATE('2024.01.31  9:30','YYYY/MM/DD HH24:MI')", u"'2024-01-31 09:30:00'"},
      {u"TO_DATE(:A,'YYYY/MM/DD HH24')", u"TO_TIMESTAMP(?,'YYYY/MM/DD HH24')"},
      {u"TO_DATE('01.02.03','DD.MM.YY')", u"TO_DATE('01.02.03','DD.MM.YY')"},
      {u"A LIKE (B||", u"A LIKE (B|| ESCAPE ''"},
  };
  for (const SentCase& test : kCases) {
    SqlText text(test.given);
    MakeOdbcDriver()->Adapt(text, 0);
    EXPECT_EQ(Narrow(text.Sent()), Narrow(test.sent));
  }
  // This text was never adapted: X, Y and x give 1, 2 and 1 from the split alone.
  EXPECT_THAT(SqlText(kCases[0].given).InputOfEachPlace(), ElementsAre(1, 2, 1));
}

// What is stored in the schema, as with CREATE VIEW, stays as given, while a CREATE TABLE from a
// SELECT is only run once and is adapted.
TEST(SqlText, MeansMoreThanTheEngineButNeverInItsSchema) {
  // UPPER and LOWER are replaced only as calls with one argument, not where they name a table with
  // its columns. A literal pattern is translated here: in "x_%*" the "_" becomes "?", the "%"
  // becomes "*", and the real "*" needs brackets. An input used only as a pattern stays bare, but
  // one that is also compared elsewhere is wrapped in ZQ_GLOB, since both places share one value.
  // Double quotes become backticks because SQLite may read an unknown name in double quotes as a
  // string.
  constexpr SentCase kCases[] = {
      {u"UPPER(A),lower(A||B),UPPER(A,B)", u"ZQ_UPPER(A),ZQ_lower(A||B),UPPER(A,B)"},
      {u"WITH LOWER(A) AS (SELECT 1) INSERT INTO UPPER(A)",
       u"WITH LOWER(A) AS (SELECT 1) INSERT INTO UPPER(A)"},
      {u"DATE('now'||'')>TIME( 'NOW' ) AND DATE(A)=DATE('now','+1 day')",
       u"DATE('now'||'','localtime')>TIME( 'NOW','localtime' ) AND DATE(A)=DATE('now','+1 day')"},
      {u"SELECT \"A\",\"B`\"\"\" FROM \"T\"", u"SELECT `A`,`B``\"` FROM `T`"},
      {u"A LIKE 'x_%*' AND A NOT LIKE :A", u"A GLOB 'x?*[*]' AND A NOT GLOB ?1"},
      {u"`Like` LIKE [Like] AND A.[lower](A)=B[:I]", u"`Like` GLOB ZQ_GLOB( [Like]) AND A.[lower](A)=B[?1]"},
      {u"A LIKE :A OR B=:A", u"A GLOB ZQ_GLOB( ?1) OR B=?1"},
      {u"A LIKE B||'\\%' ESCAPE '\\' AND LIKE('a',B)", u"A GLOB ZQ_GLOB( B||'\\%' , '\\') AND LIKE('a',B)"},
      {u"CREATE VIEW V AS SELECT \"A\",LOWER(A) FROM T WHERE A LIKE 'x%'",
       u"CREATE VIEW V AS SELECT \"A\",LOWER(A) FROM T WHERE A LIKE 'x%'"},
      {u"CREATE TEMP TABLE X AS SELECT LOWER(A) FROM T", u"CREATE TEMP TABLE X AS SELECT ZQ_LOWER(A) FROM T"},
  };
  for (const SentCase& test : kCases) {
    SqlText text(test.given);
    MakeSqliteDriver()->Adapt(text, 0);
    EXPECT_EQ(Narrow(text.Sent()), Narrow(test.sent));
  }
}

// FindInput gives the number counted from 1, or 0 if there is none, and the colon in front is
// optional. Inputs keeps the spelling of the first use.
TEST(SqlText, FindsInputsByNameWithoutRegardToCase) {
  SqlText text(u"UPDATE T SET A=:Name,B=:2 WHERE C=:GRP.FLD");
  EXPECT_THAT(text.Inputs(), ElementsAre(u"Name", u"2", u"GRP.FLD"));
  EXPECT_EQ(text.FindInput(u":NAME"), 1u);
  EXPECT_EQ(text.FindInput(u"name,"), 1u) << "a name ends at the first character that no name has";
  EXPECT_EQ(text.FindInput(u":2"), 2u);
  EXPECT_EQ(text.FindInput(u"grp.fld"), 3u);
  // The start of a longer name is no match.
  EXPECT_EQ(text.FindInput(u"GRP"), 0u);
  EXPECT_EQ(text.FindInput(u""), 0u);
}

// Callers can't bind values to such inputs. They become inputs without a name, since the engine would
// otherwise take NULL for them.
TEST(SqlText, HasNoNameForInputsThatOnlyTheEngineKnows) {
  // All these markers share the single number 1, whatever they were called, so Z becomes 2. A "$"
  // inside a name and an "@" with nothing behind it are no inputs.
  SqlText text(u"SELECT A$B FROM T WHERE A=? AND B=?2 AND C=@X AND D=$Y AND E=:Z AND F=@");
  EXPECT_EQ(Narrow(text.Sent()), "SELECT A$B FROM T WHERE A=?1 AND B=?1 AND C=?1 AND D=?1 AND E=?2 AND F=@");
  EXPECT_THAT(text.Inputs(), ElementsAre(u"", u"Z"));
  // The list holds an empty name, yet looking up an empty name must not find it.
  for (const char16_t* name : {u"", u"?", u":", u"@X", u"$Y"}) EXPECT_EQ(text.FindInput(name), 0u);
}

TEST(SqlText, KeepsTheDestinationsOfInto) {
  struct Case {
    const char16_t *given, *sent;
    // Has no value if the statement has no INTO of a SELECT; the INTO of an INSERT or inside a
    // literal doesn't count.
    std::optional<std::vector<std::u16string>> into;
  };
  const Case kCases[] = {
      {u"SELECT A,B INTO :G.A, $VAL FROM T WHERE C=:X",
       u"SELECT A,B  FROM T WHERE C=?1",
       {{u"G.A", u"$VAL"}}},
      {u"select (select max(X) from U) into a where 1", u"select (select max(X) from U)  where 1", {{u"a"}}},
      {u"SELECT 1 INTO A", u"SELECT 1 ", {{u"A"}}},
      {u"WITH W AS (SELECT 1) SELECT * INTO A FROM W", u"WITH W AS (SELECT 1) SELECT *  FROM W", {{u"A"}}},
      {u"INSERT INTO T SELECT A FROM U", u"INSERT INTO T SELECT A FROM U", {}},
      {u"SELECT 'INTO X' FROM T", u"SELECT 'INTO X' FROM T", {}},
  };
  for (const Case& test : kCases) {
    SqlText text(test.given);
    EXPECT_EQ(Narrow(text.Sent()), Narrow(test.sent));
    EXPECT_EQ(text.Into(), test.into) << Narrow(test.given);
  }
}

TEST(SqlText, ChangesWhatAnEngineDoesNotTake) {
  // FOR UPDATE goes with all that follows it up to a semicolon. DEFAULT becomes NULL only as a
  // whole value of the list, not inside a call. Quoted dates get dashes and missing seconds, and
  // with the day 1980/01/01 only the time is left. Dates that don't exist, such as 2024/02/30, and
  // literals with anything else in them stay as they are.
  constexpr SentCase kCases[] = {
      {u"SELECT A FROM T ORDER BY 1 FOR UPDATE OF A NOWAIT", u"SELECT A FROM T ORDER BY 1 "},
      {u"SELECT A FROM T for update; DROP TABLE T", u"SELECT A FROM T ; DROP TABLE T"},
      {u"INSERT INTO T(A,B,C) VALUES(DEFAULT,:1, default)", u"INSERT INTO T(A,B,C) VALUES(NULL,?1, NULL)"},
      {u"INSERT INTO T DEFAULT VALUES", u"INSERT INTO T DEFAULT VALUES"},
      {u"INSERT INTO T VALUES(F(DEFAULT),'DEFAULT')", u"INSERT INTO T VALUES(F(DEFAULT),'DEFAULT')"},
      {u"D='2024/01/31' OR D='2024.01.31 10:20  '", u"D='2024-01-31' OR D='2024-01-31 10:20:00'"},
      {u"D='1980/01/01 10:20:30'", u"D='10:20:30'"},
      {u"A='2024/02/30' B='24/01/31' C='2024/01/31x' D='2024A01A31' E='2024/01/3",
       u"A='2024/02/30' B='24/01/31' C='2024/01/31x' D='2024A01A31' E='2024/01/3"},
  };
  for (const SentCase& test : kCases) {
    SqlText text(test.given);
    text.DropForUpdate();
    text.NullForDefault();
    text.StoreQuotedDates(false);
    EXPECT_EQ(Narrow(text.Sent()), Narrow(test.sent));
  }
}

// With K empty and $K=0 the new form finds the rows where C is NULL, and with $K=1 it finds none
// of them. Under NOT the two forms differ: for a NULL in C, K=5 and $K=1, the old condition is
// NULL and drops the row, while the new one is false and NOT would let it in.
TEST(SqlText, OnlyTheWholeConditionOfAKeyThatMayBeEmptyIsComparedWithIs) {
  // The rewrite needs the same column on both sides, the "$" input that belongs to the same key,
  // and the closing brackets. Each case that stays unchanged breaks one of these, or stands under
  // NOT.
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"WHERE A=1 AND (C=:K OR (:$K=0 AND C IS NULL))",
       u"WHERE A=1 AND (C IS ?1 AND (?2=0 OR C IS NOT NULL))"},
      {u"WHERE (T.C=:K OR (:$K=0 AND T.C IS NULL))", u"WHERE (T.C IS ?1 AND (?2=0 OR T.C IS NOT NULL))"},
      {u"WHERE (T.C=:K OR (:$K=0 AND U.C IS NULL))", u"WHERE (T.C=?1 OR (?2=0 AND U.C IS NULL))"},
      {u"WHERE (C=:K OR (:$K=0 AND D IS NULL))", u"WHERE (C=?1 OR (?2=0 AND D IS NULL))"},
      {u"WHERE (C=:K OR (:ALL=0 AND C IS NULL))", u"WHERE (C=?1 OR (?2=0 AND C IS NULL))"},
      {u"WHERE NOT (C=:K OR (:$K=0 AND C IS NULL))", u"WHERE NOT (C=?1 OR (?2=0 AND C IS NULL))"},
      {u"WHERE (C=:K OR (:$K=0", u"WHERE (C=?1 OR (?2=0"}};
  for (const auto& [given, sent] : cases) {
    SqlText text(given);
    text.CompareKeysWithIs();
    EXPECT_EQ(Narrow(text.Sent()), Narrow(sent));
  }
}

TEST(SqlText, TellsWhereAPlaceOfTheSentTextCameFrom) {
  // The removed INTO, the shorter "?1" and the dropped end each shift the places, so the words are
  // checked before and after them.
  SqlText text(u"SELECT A INTO X FROM T WHERE B=:LONGNAME AND WRONG=:2 FOR UPDATE");
  text.DropForUpdate();
  std::u16string given = text.Given(), sent = text.Sent();
  for (const char16_t* word : {u"SELECT", u"FROM", u"B=", u"WRONG"}) {
    EXPECT_EQ(text.GivenPlace(sent.find(word)), given.find(word)) << Narrow(word);
  }
  // Both characters of "?1" lead to the colon, the start of what they replaced.
  EXPECT_EQ(text.GivenPlace(sent.find(u"?1")), given.find(u":LONGNAME"));
  EXPECT_EQ(text.GivenPlace(sent.find(u"?1") + 1), given.find(u":LONGNAME"));
  // The end leads to the end of the given text, even though FOR UPDATE was cut off there, and
  // places beyond it are held to the same value.
  EXPECT_EQ(text.GivenPlace(sent.size()), given.size());
  EXPECT_EQ(text.GivenPlace(sent.size() + 100), given.size());
}

// A column is named by its alias, else by the last part of a plain name without its quotes, else
// by its own text.
TEST(SqlText, NamesTheColumnsOfItsSelectList) {
  struct Case {
    const char16_t* text;
    std::vector<std::u16string> names;
  };
  // Commas inside brackets don't split the list, and the FROM of IS DISTINCT FROM doesn't end it.
  // Words such as END or NULL at the end of an expression are not taken for an alias. In a UNION
  // the first SELECT gives the names.
  const Case kCases[] = {
      {u"SELECT A,T.B,\"C d\",T.\"E\"\"f\" FROM T", {u"A", u"B", u"C d", u"E\"f"}},
      {u"SELECT [From],A `As`,T.[C d],B[1] FROM T", {u"From", u"As", u"C d", u"B[1]"}},
      {u"SELECT DISTINCT A AS X,B Y,C AS \"Z z\",D 'W' FROM T", {u"X", u"Y", u"Z z", u"W"}},
      {u"SELECT COUNT(*),F(A,B) N,A+B INTO X,Y,Z FROM T", {u"COUNT(*)", u"N", u"A+B"}},
      {u"SELECT CASE WHEN A THEN B ELSE C END,A IS NULL,NOT A,x'00' FROM T",
       {u"CASE WHEN A THEN B ELSE C END", u"A IS NULL", u"NOT A", u"x'00'"}},
      {u"SELECT A IS DISTINCT FROM B,C FROM T", {u"A IS DISTINCT FROM B", u"C"}},
      {u"SELECT A UNION SELECT B,C", {u"A"}},
      {u"UPDATE T SET A=1,B=2", {}},
      {u"SELECT", {}},
  };
  for (const Case& test : kCases) {
    SqlText text(test.text);
    std::vector<std::u16string> names;
    for (const auto& column : text.Columns()) names.push_back(column.Name());
    EXPECT_EQ(names, test.names) << Narrow(test.text);
  }
}

TEST(SqlText, KnowsWhichAnswersDependOnTheRowsAlone) {
  // Brackets after IN, FROM or EXISTS make no function call, and neither does text inside a
  // literal.
  for (const char16_t* text :
       {u"SELECT NAME,PRICE INTO :L.NAME,:L.PRICE FROM ITEMS WHERE (ID=:L.ID OR CODE IN (:L.CODE)) AND A",
        u"SELECT UPPER(NAME),'RANDOM()' FROM (SELECT MAX(ID) FROM ITEMS) WHERE NOT EXISTS (SELECT 1)"})
    EXPECT_FALSE(SqlText(text).MayAnswerAnew()) << Narrow(text);
  // Calls count in any case, with spaces before the bracket or with a quoted name, and so do
  // NEXTVAL and current_date, which have no brackets.
  for (const char16_t* text :
       {u"SELECT RANDOM()", u"SELECT A FROM T ORDER BY random ( )", u"SELECT NUMBERS.NEXTVAL FROM DUAL",
        u"SELECT \"next_number\"()", u"SELECT A FROM T WHERE DAY<=current_date", u"SELECT TIME('now')",
        u"SELECT currval(:1)"})
    EXPECT_TRUE(SqlText(text).MayAnswerAnew()) << Narrow(text);
  // Giving another answer and writing are separate questions: currval does the first only.
  EXPECT_FALSE(SqlText(u"SELECT currval(:1)").MayWrite());
}

TEST(SqlText, KnowsWhetherARowOfATableComesOnce) {
  // Only the FROM of the outer query matters, so the two tables inside the IN condition do no
  // harm.
  for (const char16_t* text :
       {u"SELECT A,B FROM T", u"SELECT T.A FROM \"T\" X WHERE A IN (SELECT A FROM U,V) ORDER BY A,B"})
    EXPECT_TRUE(SqlText(text).ReadsOneTable()) << Narrow(text);
  // A UNION ALL can bring a row twice even from one table, and a subquery in FROM may hide a join.
  for (const char16_t* text :
       {u"SELECT T.A FROM T,U WHERE T.A=U.A", u"SELECT A FROM T LEFT JOIN U ON T.A=U.A", u"SELECT 1",
        u"SELECT A FROM T UNION ALL SELECT A FROM T", u"SELECT A FROM (SELECT A FROM T,U)", u""})
    EXPECT_FALSE(SqlText(text).ReadsOneTable()) << Narrow(text);
}

// The limit goes behind the last code of the statement but before a closing semicolon or comment,
// where it would have no effect or break the text. A LIMIT in a subquery, in a WITH part or in a
// literal is not the statement's own.
TEST(SqlText, TakesALimitUnlessItHasOne) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"SELECT A INTO :T.A FROM T ORDER BY (SELECT B FROM U LIMIT 1) -- all",
       u" ORDER BY (SELECT B FROM U LIMIT 1) LIMIT 5 -- all"},
      {u"WITH N AS (SELECT 1 LIMIT 1) SELECT * FROM N UNION SELECT 'LIMIT';",
       u" UNION SELECT 'LIMIT' LIMIT 5;"},
      {u"SELECT A FROM T WHERE A LIKE :A", u" LIKE ?1 ESCAPE '' LIMIT 5"}};
  for (const auto& [given, end] : cases) {
    SqlText text(given);
    ASSERT_TRUE(text.TakesLimit()) << Narrow(given);
    text.LimitRows(5);
    // Called after LimitRows on purpose: both add text at the same place, and ESCAPE must still
    // come out before LIMIT.
    text.EscapeNothingInLike();
    EXPECT_TRUE(text.Sent().ends_with(end)) << Narrow(text.Sent());
  }
  // After WITH, the main statement decides, so a DELETE there takes no limit.
  for (const char16_t* text : {u"SELECT A FROM T LIMIT 7", u"SELECT A FROM T ORDER BY A OFFSET 2 ROWS",
                               u"SELECT A FROM T FOR UPDATE", u"SELECT A FROM T FETCH FIRST ROW ONLY",
                               u"DELETE FROM T", u"WITH N AS (SELECT 1) DELETE FROM T", u""})
    EXPECT_FALSE(SqlText(text).TakesLimit()) << Narrow(text);
}

// The texts are made of pieces that mean something to the splitter, in any order. Whatever comes out, each
// place in the sent text must lead back to one in the given text, in the same order.
TEST(SqlText, BearsAnyText) {
  // The pieces are joined without spaces, so they can also merge into new words. Among them are
  // half a surrogate pair and a zero character, which needs its length given because a plain
  // literal would end at it.
  constexpr std::u16string_view kPieces[] = {
      u"SELECT ",
      u"INTO ",
      u"FROM ",
      u"WITH ",
      u"VALUES",
      u"DEFAULT",
      u"FOR UPDATE",
      u"DISTINCT ",
      u"AS ",
      u"END",
      u":",
      u":A",
      u":A.B!$",
      u"?",
      u"@",
      u"$A",
      u"'",
      u"\"",
      u"''",
      u"--",
      u"/*",
      u"*/",
      u"\n",
      u"(",
      u")",
      u",",
      u";",
      u".",
      u"*",
      u"x'",
      u"|",
      u" ",
      u"A",
      u"9.5",
      u"é",
      u"\xD800",
      u"'2024/01/31'",
      std::u16string_view(u"\0", 1),
  };
  std::mt19937 random(1);
  for (int round = 0; round < 30000; ++round) {
    // Every second text begins with SELECT, so that select lists are reached often enough.
    std::u16string given = round % 2 ? u"SELECT " : u"";
    for (unsigned count = random() % 25; count > 0; --count) given += kPieces[random() % std::size(kPieces)];
    SqlText text(given);
    text.DropForUpdate();
    text.NullForDefault();
    text.StoreQuotedDates(false);
    std::u16string sent = text.Sent();
    size_t last = 0;
    // The place just behind the last character is checked too.
    for (size_t place = 0; place <= sent.size(); ++place) {
      size_t from = text.GivenPlace(place);
      ASSERT_LE(last, from);
      ASSERT_LE(from, given.size());
      last = from;
    }
    // The results are not compared; the calls only have to cope with whatever the edits left.
    for (const auto& column : text.Columns()) {
      column.Name();
      column.IsNumber();
    }
  }
}

}  // namespace
}  // namespace siblings
