// Clauses of an SQL statement of 20,000 characters, beside a plain search for a word.
#include "zqkrnl/strsql.h"

#include <benchmark/benchmark.h>

#include <string>

#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strquote.h"

namespace {

// The clauses stand at the very end, so a search has to pass the whole column list. That list
// holds parentheses and a quoted "from" that is no clause.
std::u16string Statement() {
  std::u16string text = u"SELECT ";
  while (text.size() < 20'000) text += u"t.customer_name, (t.amount + 1) * 2, 'not from here', ";
  return text + u"1 FROM customer t WHERE t.amount > 5 ORDER BY t.customer_name";
}

void FindKeyword(benchmark::State& state) {
  const std::u16string text = Statement();
  for (auto _ : state) benchmark::DoNotOptimize(StrFindKeywordPsz(text.c_str(), 0, u"WHERE", 63));
}
BENCHMARK(FindKeyword);

void SetWhereClause(benchmark::State& state) {
  DataInstance instance;
  const std::u16string text = Statement();
  // The new statement belongs to the caller. Freeing it is part of the measured time.
  for (auto _ : state) MemFreeF(StrSetWhereClausePsz(text.c_str(), u"WHERE t.amount > 6"));
}
BENCHMARK(SetWhereClause);

void FindKeywordYardstickFind(benchmark::State& state) {
  const std::u16string text = Statement();
  // Building the view from the bare pointer measures the text anew in each round, as the kernel
  // call gets no length either.
  for (auto _ : state) benchmark::DoNotOptimize(std::u16string_view(text.c_str()).find(u"WHERE"));
}
BENCHMARK(FindKeywordYardstickFind);

}  // namespace
