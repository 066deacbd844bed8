/*
 * Turns the text of a query into an iterator with its condition tree, by recursive descent with
 * one token of lookahead. Query reads the frame, Condition a chain of operands, and Operand picks
 * the step for what comes next; parentheses, NOT and EXISTS lead back into Condition. Unique
 * pointers own the parts until a builder takes them, so a step that fails frees what it had.
 * Errors go to the caller's QudbParseError with the position of the token in question.
 */
#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include <tavrik/lib/qudb/query.h>

#include "lib/qudb/query/scanner.h"

using namespace Tavrik::Qudb;
using enum QueryToken::Kind;

namespace {

// Bounds the recursion here, and with it that of execution, which recurses for each EXISTS. A
// chain of AND and OR adds no depth.
int constexpr kMaxNesting = 100;

struct FreePart {
   void operator()(QudbTerm* term) const { QudbFreeTerm(term); }
   void operator()(QudbExpression* expression) const { QudbFreeExpression(expression); }
};
using Term = std::unique_ptr<QudbTerm, FreePart>;
using Expression = std::unique_ptr<QudbExpression, FreePart>;

// What a builder has made owns its parts.
template <class T, class... Parts>
T* Owning(T* made, Parts&... parts) {
   // When nothing was made the parts stay with their pointers, which free them.
   if (made) ((void)parts.release(), ...);
   return made;
}

// Every step gives null, or none, when it fails.
class Parser {
public:
   // The first Take only fills `_next`; the empty token that it returns is dropped.
   Parser(std::string_view text, QudbParseError& error) : _text(text), _error(error) { Take(); }

   QudbIterator* Query() {
      if (!Expect(kSelect) || !Expect(kFrom)) return nullptr;
      auto const path = ArrayAndWhere();
      Expression condition = path ? Condition(0) : nullptr;
      if (!condition) return nullptr;
      // A last ")" that closes nothing does no harm; what follows one would be lost.
      if (_next.kind == kClose) Take();
      if (_next.kind != kEnd) return Fail(QUDB_PARSE_EXPECTED_KEYWORD);
      return Owning(QudbNewIterator(path->c_str(), condition.get()), condition);
   }

private:
   // Scans the next token before it gives back the current one, so `_next` is already the one
   // behind.
   QueryToken Take() { return std::exchange(_next, ScanQueryToken(_text, _position)); }
   bool AtEndOfCondition() const { return _next.kind == kEnd || _next.kind == kClose; }

   // Blames the next token.
   std::nullptr_t Fail(uint32_t code) {
      // An open quote outranks the caller's code, as it is the reason why the token doesn't fit.
      // The null returned lets a step fail and return in one statement.
      _error = {_next.kind == kOpenQuote ? QUDB_PARSE_OPEN_QUOTE : code, uint32_t(_next.position)};
      return nullptr;
   }

   bool HasToken() {
      if (_next.kind == kOpenQuote) Fail(QUDB_PARSE_OPEN_QUOTE);
      // At the end of the text `_error` stays as it was.
      return _next.kind != kEnd && _next.kind != kOpenQuote;
   }

   bool Expect(QueryToken::Kind keyword) {
      if (_next.kind != keyword) {
         Fail(_next.IsKeyword() ? QUDB_PARSE_WRONG_KEYWORD : QUDB_PARSE_EXPECTED_KEYWORD);
         return false;
      }
      Take();
      return true;
   }

   std::optional<std::string> ArrayAndWhere() {
      if (!HasToken()) return std::nullopt;
      if (!_next.IsVariable()) {
         Fail(QUDB_PARSE_EXPECTED_VARIABLE);
         return std::nullopt;
      }
      // Drops the mark in front of a variable's name.
      std::string const path = Take().text.substr(1);
      return Expect(kWhere) ? std::optional(path) : std::nullopt;
   }

   // A chain of operands, each joined to all that follows it.
   Expression Condition(int depth) {
      if (depth > kMaxNesting) {
         _error.position = _next.position;
         return nullptr;
      }
      Expression whole;
      // The last link of the chain, whose right side is still null and waits for the next operand.
      QudbExpression* last = nullptr;
      auto const append = [&](QudbExpression* part) {
         last ? void(last->compound.right = part) : whole.reset(part);
         last = part;
      };
      while (Expression operand = Operand(depth)) {
         // A ")" is left for the caller, who knows whether one was opened.
         if (AtEndOfCondition()) {
            append(operand.release());
            return whole;
         }
         if (_next.kind != kAnd && _next.kind != kOr) return Fail(ErrorAfterOperand());
         uint32_t const conjunction = Take().kind == kAnd ? QUDB_QUERY_AND : QUDB_QUERY_OR;
         QudbExpression* const link =
            QudbNewCompoundExpression(conjunction, operand.get(), nullptr, false);
         if (!Owning(link, operand)) break;
         append(link);
      }
      return nullptr;
   }

   uint32_t ErrorAfterOperand() const {
      // Behind an operand a NOT is out of place, while an EXISTS shows that the AND or OR before
      // it is missing.
      if (_next.kind == kNot) return QUDB_PARSE_MISPLACED_KEYWORD;
      return _next.IsKeyword() && _next.kind != kExists ? QUDB_PARSE_WRONG_KEYWORD
                                                        : QUDB_PARSE_EXPECTED_KEYWORD;
   }

   Expression Operand(int depth) {
      switch (_next.kind) {
         case kOpen:
            return Parenthesis(depth + 1);
         case kNot:
            return Negation(depth + 1);
         case kExists:
            return Existence(depth + 1);
         case kAnd:
         case kOr:
            return Fail(QUDB_PARSE_MISPLACED_KEYWORD);
         default:
            return _next.IsKeyword() ? Fail(QUDB_PARSE_WRONG_KEYWORD) : Comparison();
      }
   }

   Expression Parenthesis(int depth) {
      Take();
      Expression inner = Condition(depth);
      if (!inner) return nullptr;
      // Condition stops at a ")" or at the end, so anything else here means that the text ran out.
      if (_next.kind != kClose) return Fail(QUDB_PARSE_OPEN_PARENTHESIS);
      Take();
      return inner;
   }

   Expression Negation(int depth) {
      Take();
      // Reaches as far as the condition does: NOT a AND b is NOT (a AND b).
      Expression rest = Condition(depth);
      // Flipped and not set, so that NOT NOT a cancels out on the same node.
      if (rest) rest->negate = !rest->negate;
      return rest;
   }

   Expression Existence(int depth) {
      Take();
      auto const path = ArrayAndWhere();
      // As with NOT, what follows up to the closing parenthesis belongs to the inner condition.
      Expression rest = path ? Condition(depth) : nullptr;
      if (!rest) return nullptr;
      return Expression(Owning(QudbNewIteratorExpression(path->c_str(), rest.get(), false), rest));
   }

   Expression Comparison() {
      static constexpr std::string_view kOperators[] = {"=", "<", ">", "!="};
      // The left side must be a variable; the right side may be a constant too.
      if (!_next.IsVariable()) return Fail(QUDB_PARSE_EXPECTED_COMPARISON);
      Term left = TakeTerm();
      if (!left || !HasToken()) return nullptr;
      // The index in the table is the operator's code in the tree, so the order matters. No match
      // gives 4, the size of the table.
      uint32_t const op = std::ranges::find(kOperators, _next.text) - kOperators;
      if (op == std::size(kOperators)) return Fail(QUDB_PARSE_EXPECTED_KEYWORD);
      Take();
      Term right = TakeTerm();
      if (!right) return nullptr;
      return Expression(
         Owning(QudbNewTermExpression(op, left.get(), right.get(), false), left, right));
   }

   Term TakeTerm() {
      if (!HasToken()) return nullptr;
      QueryToken const token = Take();
      // Points into `token`, which lives long enough because the builders copy the text.
      char const* const text = token.text.c_str();
      return Term(token.IsVariable() ? QudbNewKeyTerm(text + 1) : QudbNewConstantTerm(text));
   }

   // Not a copy: the text has to outlive the parser.
   std::string_view const _text;
   size_t _position = 0;
   QueryToken _next = {};
   QudbParseError& _error;
};

}

int Qudb_ParseQuery(QudbQuery* query, char const* text, QudbParseError* error) {
   QudbParseError ignored;
   QudbIterator* const iterator =
      query && text ? Parser(text, error ? *error : ignored).Query() : nullptr;
   if (!iterator) return QUDB_E_FAIL;
   // The old iterator goes only now that there is a new one, so a text that fails to parse leaves
   // the query as it was.
   QudbFreeIterator(std::exchange(query->iterator, iterator));
   return QUDB_S_OK;
}
