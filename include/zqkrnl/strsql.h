// Clauses of an SQL SELECT text, read and replaced without a parser.
//
// A clause reaches from its keyword to the next clause's. Keywords in quotes do not count; those in
// parentheses count for the SELECT and INTO clauses only. Each function returns a new block, which the caller
// frees, or null. A new clause is given with its keyword; null or a blank one removes the old one.
#pragma once

#include "zqkrnl/base.h"

// These copy a clause, or return null when it is absent.
ZQ_API char16_t* StrGetSelectClausePsz(const char16_t* sql);
ZQ_API char16_t* StrGetIntoClausePsz(const char16_t* sql);
ZQ_API char16_t* StrGetWhereClausePsz(const char16_t* sql);
ZQ_API char16_t* StrGetOrderByPsz(const char16_t* sql);

// These replace a clause. They return null when the text has neither INTO nor FROM.
ZQ_API char16_t* StrSetSelectClausePsz(const char16_t* sql, const char16_t* clause);
ZQ_API char16_t* StrSetIntoClausePsz(const char16_t* sql, const char16_t* clause);
ZQ_API char16_t* StrSetWhereClausePsz(const char16_t* sql, const char16_t* clause);
ZQ_API char16_t* StrSetOrderByPsz(const char16_t* sql, const char16_t* clause);
