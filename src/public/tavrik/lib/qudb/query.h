#pragma once

#include <tavrik/lib/qudb/context.h>

// Selects those elements of an array that satisfy a condition:
//
//    SELECT FROM $/host/# WHERE $name = "a b" OR EXISTS $disk/# WHERE $size > 10
//
// Keywords have any case. "$" begins a path relative to the element, also inside quotes. "=" and
// "!=" compare texts, "<" and ">" decimal numbers, where other text counts as 0. A path reads as it
// does for Qudb_Get, and as the empty text when it has no value. AND and OR rank alike and group to
// the right; NOT and EXISTS reach to the end of the enclosing parentheses. Those two and
// parentheses nest at most 100 deep.
//
// A query is used by one thread at a time. It holds no lock from one read to the next.

enum : uint32_t {
   QUDB_PARSE_OPEN_QUOTE = 0,
   QUDB_PARSE_OPEN_PARENTHESIS = 2,
   QUDB_PARSE_EXPECTED_KEYWORD = 4,  // or an operator, or the end
   QUDB_PARSE_EXPECTED_VARIABLE = 6,
   QUDB_PARSE_WRONG_KEYWORD = 8,
   QUDB_PARSE_EXPECTED_COMPARISON = 9,
   QUDB_PARSE_MISPLACED_KEYWORD = 11,  // AND or OR before an operand, NOT after one
};

struct QudbParseError {
   uint32_t code;
   uint32_t position;  // in the text
};

enum : uint32_t {
   QUDB_EXEC_BAD_ITERATOR = 0,  // the array's parent can't be reached
   QUDB_EXEC_BAD_KEY = 1,
   QUDB_EXEC_BAD_CURRENT_PATH = 2,
};

struct QudbExecError {
   uint32_t code;
   char text[QUDB_MAX_PATH];  // the path at fault
};

enum : uint32_t { QUDB_EXPR_COMPOUND = 0, QUDB_EXPR_COMPARISON = 1, QUDB_EXPR_EXISTS = 2 };
enum : uint32_t { QUDB_QUERY_AND = 0, QUDB_QUERY_OR = 1 };
enum : uint32_t {
   QUDB_QUERY_EQUAL = 0,
   QUDB_QUERY_LESS = 1,
   QUDB_QUERY_GREATER = 2,
   QUDB_QUERY_UNEQUAL = 3,
};

struct QudbExpression;
struct QudbResultSet;

struct QudbTerm {
   uint32_t isKey;  // else a constant
   char* text;
};

struct QudbIterator {
   char* path;
   QudbExpression* expression;
};

struct QudbExpression {
   struct Compound {
      QudbExpression* left;
      QudbExpression* right;
      uint32_t conjunction;
   };
   struct Comparison {
      uint32_t op;
      QudbTerm* left;
      QudbTerm* right;
   };

   uint32_t kind;
   Bool negate;
   union {
      Compound compound;
      Comparison comparison;
      QudbIterator* iterator;
   };
};

struct QudbQuery {
   QudbResultSet* results;
   QudbIterator* iterator;
};

extern "C" {

TAVRIK_API QudbQuery* Qudb_AllocQuery();
// Null is allowed.
TAVRIK_API int Qudb_FreeQuery(QudbQuery* query);

// 0, or QUDB_E_FAIL with the query as it was. `error`, which may be null, isn't written when the
// text ends before a path, an operator or a value; too deep a nesting sets only the position.
TAVRIK_API int Qudb_ParseQuery(QudbQuery* query, char const* text, QudbParseError* error);
// Replaces the results; after a failure they are those found until then. The context's current
// path stays. `error` may be null. QUDB_E_BAD_ARG for a query that was never parsed.
TAVRIK_API int Qudb_ExecuteQuery(QudbQuery* query, QudbCtx* ctx, QudbExecError* error);
// The next element's absolute path, in QUDB_MAX_PATH bytes; else 1 and the empty text.
TAVRIK_API int Qudb_NextResult(QudbQuery* query, char* out);

// The parts of a query. Texts are copied; other parts belong to the result from then on. Null, with
// the parts still the caller's, when memory runs out.
TAVRIK_API QudbTerm* QudbNewKeyTerm(char const* text);
TAVRIK_API QudbTerm* QudbNewConstantTerm(char const* text);
TAVRIK_API QudbExpression* QudbNewTermExpression(uint32_t op, QudbTerm* left, QudbTerm* right,
                                                 Bool negate);
TAVRIK_API QudbExpression* QudbNewCompoundExpression(uint32_t conjunction, QudbExpression* left,
                                                     QudbExpression* right, Bool negate);
TAVRIK_API QudbExpression* QudbNewIteratorExpression(char const* path, QudbExpression* expression,
                                                     Bool negate);
TAVRIK_API QudbIterator* QudbNewIterator(char const* path, QudbExpression* expression);

// With all their parts. Null is allowed.
TAVRIK_API void QudbFreeTerm(QudbTerm* term);
TAVRIK_API void QudbFreeExpression(QudbExpression* expression);
TAVRIK_API void QudbFreeIterator(QudbIterator* iterator);
TAVRIK_API void QudbFreeResultSet(QudbResultSet* results);

// Writes it piece by piece as warnings.
TAVRIK_API void DebugExpression(QudbExpression const* expression);
}
