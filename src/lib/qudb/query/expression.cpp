/*
 * Builds, frees and prints the tree of a query's condition. Its nodes are comparisons of two
 * terms, compounds of two expressions, and EXISTS with an iterator that has a condition of its
 * own. Builders copy texts but take over the parts they are given, and only when they succeed:
 * after a null the caller still owns them. Freeing and printing work without recursion along the
 * tree, however deep it is.
 */
#include <tavrik/lib/qudb/query.h>

#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include <tavrik/lib/log.h>

namespace {

// Null when memory runs out.
template <class T>
T* New(T const& value) {
   return new (std::nothrow) T(value);
}

QudbTerm* NewTerm(bool isKey, char const* text) {
   char* const copy = strdup(text);
   QudbTerm* const term = copy ? New(QudbTerm{isKey, copy}) : nullptr;
   if (!term) std::free(copy);
   return term;
}

// Frees the node with its texts, and returns the one expression that it still had.
QudbExpression* FreeNode(QudbExpression* node) {
   // The left side of a compound isn't looked at, so it has to be gone before; QudbFreeExpression
   // sees to that.
   QudbExpression* rest = nullptr;
   if (node->kind == QUDB_EXPR_COMPOUND) {
      rest = node->compound.right;
   } else if (node->kind == QUDB_EXPR_COMPARISON) {
      QudbFreeTerm(node->comparison.left);
      QudbFreeTerm(node->comparison.right);
   } else {
      // Taken out first, or QudbFreeIterator would free the condition too and go down into it by
      // recursion.
      rest = std::exchange(node->iterator->expression, nullptr);
      QudbFreeIterator(node->iterator);
   }
   delete node;
   return rest;
}

}

QudbTerm* QudbNewKeyTerm(char const* text) {
   return NewTerm(true, text);
}

QudbTerm* QudbNewConstantTerm(char const* text) {
   return NewTerm(false, text);
}

QudbExpression* QudbNewTermExpression(uint32_t op, QudbTerm* left, QudbTerm* right, Bool negate) {
   return New(QudbExpression{QUDB_EXPR_COMPARISON, negate, {.comparison = {op, left, right}}});
}

QudbExpression* QudbNewCompoundExpression(uint32_t conjunction, QudbExpression* left,
                                          QudbExpression* right, Bool negate) {
   return New(QudbExpression{QUDB_EXPR_COMPOUND, negate, {.compound = {left, right, conjunction}}});
}

QudbExpression* QudbNewIteratorExpression(char const* path, QudbExpression* expression,
                                          Bool negate) {
   QudbIterator* const iterator = QudbNewIterator(path, nullptr);
   QudbExpression* const made =
      iterator ? New(QudbExpression{QUDB_EXPR_EXISTS, negate, {.iterator = iterator}}) : nullptr;
   // The condition is attached only now. Had the iterator held it from the start, freeing the
   // iterator after a failure would free what the caller still owns.
   if (made) {
      iterator->expression = expression;
   } else {
      QudbFreeIterator(iterator);
   }
   return made;
}

QudbIterator* QudbNewIterator(char const* path, QudbExpression* expression) {
   char* const copy = strdup(path);
   QudbIterator* const iterator = copy ? New(QudbIterator{copy, expression}) : nullptr;
   if (!iterator) std::free(copy);
   return iterator;
}

void QudbFreeTerm(QudbTerm* term) {
   if (term) std::free(term->text);
   delete term;
}

// Rotates left operands into the chain on the right, so that no shape costs stack.
void QudbFreeExpression(QudbExpression* node) {
   // For (a OR b) AND c, the AND first gets b as its left side and becomes the right side of the
   // OR. Then a and the OR are freed, then b and the AND, and c comes last. The tree loses its
   // meaning on the way, but no node is lost.
   while (node) {
      QudbExpression* const left = node->kind == QUDB_EXPR_COMPOUND ? node->compound.left : nullptr;
      if (!left) {
         node = FreeNode(node);
      } else if (left->kind == QUDB_EXPR_COMPOUND) {
         node->compound.left = std::exchange(left->compound.right, node);
         node = left;
      } else {
         // A comparison leaves null here; an EXISTS leaves its condition, which the next round
         // takes as the left side.
         node->compound.left = FreeNode(left);
      }
   }
}

void QudbFreeIterator(QudbIterator* iterator) {
   if (!iterator) return;
   QudbFreeExpression(iterator->expression);
   std::free(iterator->path);
   delete iterator;
}

void DebugExpression(QudbExpression const* expression) {
   // Indexed by the operator code, so the order must be that of the parser's table.
   static char const* const kOperators[] = {" = ", " < ", " > ", " != "};
   struct Piece {
      QudbExpression const* expression;
      // Written before the expression; a piece may have either one alone.
      char const* text;
   };
   // The last piece pushed is written first, so pieces go in backwards: the closing parenthesis,
   // the right side, then the left. A null expression writes nothing.
   for (std::vector<Piece> toWrite = {{expression}}; !toWrite.empty();) {
      auto const [node, text] = toWrite.back();
      toWrite.pop_back();
      if (text) Warning("%s", text);
      if (!node) continue;
      if (node->negate) Warning("NOT ");
      Warning("( ");
      toWrite.push_back({.text = ") "});
      if (node->kind == QUDB_EXPR_COMPARISON) {
         Warning("%s ", node->comparison.left->text);
         Warning("%s", kOperators[node->comparison.op % std::size(kOperators)]);
         Warning("%s ", node->comparison.right->text);
      } else if (node->kind == QUDB_EXPR_COMPOUND) {
         toWrite.push_back(
            {node->compound.right, node->compound.conjunction == QUDB_QUERY_AND ? "AND " : "OR "});
         toWrite.push_back({node->compound.left});
      } else {
         Warning("EXISTS ");
         Warning("%s ", node->iterator->path);
         toWrite.push_back({node->iterator->expression, " WHERE "});
      }
   }
}
