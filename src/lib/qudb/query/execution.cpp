/*
 * Runs a parsed query: walks the elements of the array that its iterator names, evaluates the
 * condition for each, and keeps the paths of those that match. ExecuteQueryUntil replaces the
 * query's old results and starts an Execution, where Search goes through elements and Evaluate
 * through the condition; an EXISTS leads back into Search. Negative codes end the whole run at
 * once. Afterwards Qudb_NextResult hands out the paths one by one, until the query is executed
 * again or freed.
 */
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include <tavrik/lib/qudb/path.h>
#include <tavrik/lib/qudb/query.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/place.h"
#include "lib/qudb/navigation/steps.h"
#include "lib/qudb/query/deadline.h"

using namespace Tavrik::Qudb;
using Tavrik::Lib::HeapText;

struct QudbResultSet {
   std::string paths;  // each with its NUL
   // Offset of the next path to give. With "/a/#1/" and "/a/#2/" it goes from 0 to 7 to 14, which
   // is the size and so the end.
   size_t cursor = 0;
};

namespace {

// Works with absolute paths, so the context's current path never changes. A verdict is 1 for true,
// 0 for false, or a negative code.
//
// Search and Evaluate recurse for each EXISTS: what needs buffers stays out of their frames.
class Execution {
public:
   Execution(QudbCtx* ctx, QudbExecError* error, QueryClock::time_point deadline)
      : _ctx(ctx), _error(error), _deadline(deadline) {}

   int Collect(QudbIterator const& iterator, QudbResultSet& results) {
      PathBuffer current = "";
      if (int const result = Qudb_GetCurrentPath(_ctx, current); result < 0) {
         return Fail(result, QUDB_EXEC_BAD_CURRENT_PATH, current);
      }
      return Search(iterator, current, &results);
   }

private:
   // A compound whose left side is being evaluated.
   struct Pending {
      QudbExpression::Compound const* compound;
      // Whether the truth of the whole compound is to be flipped, its own NOT and an inherited one
      // taken together.
      bool negate;
   };

   int Fail(int result, uint32_t code, char const* text) {
      if (_error) {
         _error->code = code;
         // The copy stops one short of the buffer and returns how much it wrote, which is where
         // the NUL goes.
         _error->text[std::string_view(text).copy(_error->text, sizeof _error->text - 1)] = '\0';
      }
      return result;
   }

   // Reads the clock once in 64 steps to keep steps cheap. Elements and operands of all levels
   // share the counter, so nesting can't put the check off.
   bool IsLate() { return ++_steps % 64 == 0 && QueryClock::now() > _deadline; }

   // The path of the placeholder "#/" or "##/", with cross references followed.
   [[gnu::noinline]] int FindArray(char const* pattern, char const* base, char* placeholder) {
      PathBuffer path;
      if (QudbUtil_GetAbsPath(base, pattern, path) < 0) return QUDB_E_BAD_PATH;
      // Has to be asked before the next line cuts the last part off the path.
      char const* const mark = QudbIsPathLocalArrayIndex(path) ? "##/" : "#/";
      if (!QudbGetParentPath(path, path)) return QUDB_E_BAD_PATH;
      DbLock const lock(_ctx);
      if (!lock) return QUDB_E_BAD_STATE;
      Place parent(_ctx);
      if (int const result = parent.Resolve(path); result < 0) return result;
      if (!parent.Schema()) return QUDB_E_NO_SCHEMA;
      return Join(placeholder, parent.Path(), mark) ? QUDB_S_OK : QUDB_E_BAD_PATH;
   }

   // 0, or 1 behind the last element.
   int StepToNextElement(char* element) {
      // Locks for a single step, so others get their turn during a long search. That works because
      // the position is a path in the caller's buffer and not a pointer into the database.
      DbLock const lock(_ctx);
      int const result = lock ? QudbCtxGetNextSibling(_ctx, element) : QUDB_E_BAD_STATE;
      // The siblings can go on behind the array with nodes that aren't elements; the first of
      // those ends the walk.
      return result == QUDB_S_OK && !IsElement(element) ? QUDB_S_FALSE : result;
   }

   // In a peer's view, whether a subscription would send that peer anything of the element.
   [[gnu::noinline]] bool IsVisible(char const* element) {
      if (!_ctx->data->hasPeersView) return true;
      QudbDb* const db = _ctx->db;
      DbLock const lock(_ctx);
      char const* const tag = PoolOf(db).Text(_ctx->data->tag);
      if (!lock || !IsVisibleToPeer(FindSchema(db, element), element, tag)) return false;
      auto const tuples = TuplesOf(db);
      // One tuple that the peer may see and read is enough.
      for (Tuple* tuple : tuples.Within(element)) {
         char const* const path = tuples.PathOf(tuple);
         char const* const value = PoolOf(db).Text(tuple->value);
         if (IsVisibleToPeer(FindSchema(db, path, tuple), path, tag) &&
             QudbAuthorize(_ctx, tuple, path, QUDB_OP_GET, value) >= 0)
            return true;
      }
      // One without tuples comes from the source of a derived array.
      return !tuples.FirstWithin(element) &&
             QudbAuthorize(_ctx, nullptr, element, QUDB_OP_GET, nullptr) >= 0;
   }

   // Without `results` the first match gives true.
   int Search(QudbIterator const& iterator, char const* base, QudbResultSet* results) {
      PathBuffer element;
      int result = FindArray(iterator.path, base, element);
      if (result < 0) return Fail(result, QUDB_EXEC_BAD_ITERATOR, iterator.path);
      bool const local = QudbIsPathLocalArrayIndex(element);
      // The placeholder is where the walk starts, and each step overwrites it with the next
      // element.
      while ((result = StepToNextElement(element)) == 0) {
         if (IsLate()) return QUDB_E_TIMEOUT;
         // The parent may have both kinds of arrays.
         if (QudbIsPathLocalArrayIndex(element) != local || !IsVisible(element)) continue;
         int const verdict = Evaluate(iterator.expression, element);
         // An EXISTS is settled by its first match, while a collecting search goes on.
         if (verdict < 0 || (verdict && !results)) return verdict;
         if (verdict) results->paths.append(element, std::strlen(element) + 1);
      }
      // The 1 that ended the walk must not get out, as it would read as a match.
      return result < 0 ? result : 0;
   }

   // Walks the condition with `_pending` in place of recursion, so a long chain of AND and OR
   // costs no stack. Nested calls share that stack, and `outer` marks where this call's part
   // begins.
   int Evaluate(QudbExpression const* node, char const* element) {
      size_t const outer = _pending.size();
      for (bool negate = false;;) {
         for (; node->kind == QUDB_EXPR_COMPOUND; node = node->compound.left) {
            // The inherited negation goes to the topmost compound alone; those further down its
            // left side start without one.
            _pending.push_back({&node->compound, std::exchange(negate, false) != node->negate});
         }
         if (IsLate()) return QUDB_E_TIMEOUT;
         int const verdict = node->kind == QUDB_EXPR_EXISTS
                                ? Search(*node->iterator, element, nullptr)
                                : Compare(node->comparison, element);
         // Entries left in `_pending` don't matter, since an error ends the run.
         if (verdict < 0) return verdict;

         // Goes up to the first compound that its left side doesn't decide.
         bool truth = verdict ^ node->negate ^ negate;
         for (node = nullptr; !node; _pending.pop_back()) {
            if (_pending.size() == outer) return truth;
            QudbExpression::Compound const* const compound = _pending.back().compound;
            negate = _pending.back().negate;
            // False leaves an OR open and true leaves an AND open; then the right side alone gives
            // the compound's truth and inherits its negation. In NOT (a OR b) with a false and b
            // true, b is evaluated with `negate` set and gives false. Otherwise the left side has
            // decided, and its truth, flipped if need be, goes on up.
            if (truth != (compound->conjunction == QUDB_QUERY_OR)) node = compound->right;
            truth ^= negate;
         }
      }
   }

   // `text` may point into `owner`.
   int Read(QudbTerm const& term, char const* element, HeapText& owner, char const*& text) {
      // A constant points into the query's own term; a key is looked up relative to the element,
      // and `owner` keeps the value alive for the comparison.
      text = term.text;
      if (!term.isKey) return QUDB_S_OK;
      PathBuffer path;
      char* value = nullptr;
      int result = QudbUtil_GetAbsPath(element, term.text, path);
      if (result >= 0) result = Qudb_AllocGet(_ctx, nullptr, path, &value);
      owner.reset(value);
      // A key without a value compares as an empty text.
      text = value ? value : "";
      // Positive codes become QUDB_S_OK, because Compare returns anything else as its verdict.
      return result < 0 ? Fail(result, QUDB_EXEC_BAD_KEY, term.text) : QUDB_S_OK;
   }

   [[gnu::noinline]] int Compare(QudbExpression::Comparison const& comparison,
                                 char const* element) {
      HeapText leftOwner, rightOwner;
      char const *left, *right;
      if (int const result = Read(*comparison.left, element, leftOwner, left)) return result;
      if (int const result = Read(*comparison.right, element, rightOwner, right)) return result;
      // Text that doesn't start with a number counts as 0, so an empty value is less than 1.
      auto const number = [](char const* text) { return std::strtoll(text, nullptr, 10); };
      switch (comparison.op) {
         case QUDB_QUERY_LESS:
            return number(left) < number(right);
         case QUDB_QUERY_GREATER:
            return number(left) > number(right);
         default:
            // Equality is that of the texts: "07" and "7" differ, though neither is less than the
            // other.
            return (std::strcmp(left, right) == 0) == (comparison.op == QUDB_QUERY_EQUAL);
      }
   }

   QudbCtx* const _ctx;
   QudbExecError* const _error;
   QueryClock::time_point const _deadline;
   std::vector<Pending> _pending;
   unsigned _steps = 0;
};

}

int Tavrik::Qudb::ExecuteQueryUntil(QudbQuery* query, QudbCtx* ctx, QudbExecError* error,
                                    QueryClock::time_point deadline) {
   if (!query || !query->iterator || !ctx) return QUDB_E_BAD_ARG;
   // Cleared before the allocation, so that a failure leaves no pointer to freed results.
   QudbFreeResultSet(std::exchange(query->results, nullptr));
   try {
      query->results = new QudbResultSet;
      // After an error the paths found so far stay in the results.
      return Execution(ctx, error, deadline).Collect(*query->iterator, *query->results);
   } catch (std::bad_alloc const&) {
      return QUDB_E_NO_MEMORY;
   }
}

QudbQuery* Qudb_AllocQuery() {
   return new (std::nothrow) QudbQuery{};
}

int Qudb_FreeQuery(QudbQuery* query) {
   if (!query) return QUDB_S_OK;
   QudbFreeResultSet(query->results);
   QudbFreeIterator(query->iterator);
   delete query;
   return QUDB_S_OK;
}

int Qudb_ExecuteQuery(QudbQuery* query, QudbCtx* ctx, QudbExecError* error) {
   // No clock reading lies behind the greatest time point, so this never times out.
   return ExecuteQueryUntil(query, ctx, error, QueryClock::time_point::max());
}

// `out` needs room for the longest path, as no size is passed. It is emptied first and stays empty
// at the end of the results.
int Qudb_NextResult(QudbQuery* query, char* out) {
   *out = '\0';
   QudbResultSet* const results = query ? query->results : nullptr;
   if (!results || results->cursor == results->paths.size()) return QUDB_S_FALSE;
   std::strcpy(out, &results->paths[results->cursor]);
   results->cursor += std::strlen(out) + 1;
   return QUDB_S_OK;
}

void QudbFreeResultSet(QudbResultSet* results) {
   delete results;
}
