#include "lib/qudb/navigation/steps.h"

#include <cinttypes>
#include <cstdio>

#include <tavrik/lib/qudb/navigate.h>

#include "lib/qudb/context/place.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;
using std::string_view;

namespace {

// A child's name with its '/', as it stands in a key of the database; empty for none.
using Name = string_view;

Name NameBelow(string_view parent, string_view key) {
   return CutBehind(key, parent.size()).substr(parent.size());
}

int StepTo(char* path, string_view parent, Name name) {
   if (name.empty()) return QUDB_S_FALSE;
   return Join(path, parent, name) ? QUDB_S_OK : QUDB_E_BAD_PATH;
}

// The tuples and the transaction are read side by side, so that neither is searched beyond the
// answer.
Name NextOwnElement(QudbCtx* ctx, string_view path) {
   string_view const parent = Parent(path);
   auto const tuples = TuplesOf(ctx->db);
   auto const transaction = TransactionOf(ctx);
   Tuple const* tuple = tuples.IfWithin(tuples.Behind(path), parent);
   if (transaction.Size() == 0) return tuple ? NameBelow(parent, tuples.PathOf(tuple)) : Name();

   Change* entry = transaction.IfWithin(transaction.Behind(path), parent);
   while (true) {
      for (; entry && (!tuple || std::strcmp(transaction.PathOf(entry), tuples.PathOf(tuple)) < 0);
           entry = transaction.IfWithin(transaction.Next(entry), parent)) {
         if (entry->action == QUDB_OP_SET) return NameBelow(parent, transaction.PathOf(entry));
      }
      if (!tuple) return {};
      Name const name = NameBelow(parent, tuples.PathOf(tuple));
      PathBuffer element;
      Change const* const own = Join(element, parent, name) ? transaction.Find(element) : nullptr;
      if (!own || own->action != QUDB_OP_UNSET) return name;
      tuple = tuples.IfWithin(tuples.Behind(element), parent);
   }
}

int StepInSchema(QudbCtx* ctx, char* path) {
   auto const schema = SchemaOf(ctx->db);
   PathBuffer buffer;
   string_view const own = QudbGetSchemaPath(path, buffer);
   SchemaNode const* const sibling = schema.IfWithin(schema.Behind(own), Parent(own));
   return StepTo(path, Parent(path),
                 sibling ? NameBelow(Parent(own), schema.PathOf(sibling)) : Name());
}

// A derived array has the elements of its source too, and that those of its own source.
int StepToNextElement(QudbCtx* ctx, char* path) {
   Pool const pool = PoolOf(ctx->db);
   string_view const parent = Parent(path);
   Name next = NextOwnElement(ctx, path);
   PathBuffer base, sibling;
   char const* at = path;
   for (int hops = 0;; ++hops) {
      SchemaNode const* const node = FindSchema(ctx->db, at);
      if (!node || !node->IsDerived(pool)) return StepTo(path, parent, next);
      if (hops == kMaxHops) return QUDB_E_CIRCULAR_XREF;
      // Where the array itself is the copy's root, its base path ends in a placeholder.
      at = BasePathOf(ctx->db, *node, at, base) ? Join(base, Parent(base), path + parent.size())
                                                : nullptr;
      if (!at || *at != '/') return QUDB_E_BAD_PATH;
      Name const inherited = NextOwnElement(ctx, at);
      if (!inherited.empty() && (next.empty() || inherited < next) &&
          Join(sibling, parent, inherited) && FindSchema(ctx->db, sibling))
         next = inherited;
   }
}

// work(path) gets the resolved path in a buffer of its own, under the lock.
template <class Work>
int AtResolvedPath(QudbCtx* ctx, char const* path, Work work) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   if (int const result = place.Resolve(path); result < 0) return result;
   PathBuffer resolved;
   return work(Join(resolved, place.Path()));
}

int StepRelative(QudbCtx* ctx, char const* from, char* out, int (*step)(QudbCtx*, char*)) {
   return AtResolvedPath(ctx, from, [&](char* path) {
      int const result = step(ctx, path);
      return result == QUDB_S_OK ? QudbUtil_GetRelPath(path, ctx->data->currentPath, out) : result;
   });
}

int CountElements(QudbCtx* ctx, char const* arrayPath, int limit, int& count) {
   count = 0;
   return AtResolvedPath(ctx, arrayPath, [&](char* path) -> int {
      if (!IsElement(path)) return QUDB_E_BAD_ARG;
      bool const isLocal = QudbIsPathLocalArrayIndex(path);
      for (; count < limit; ++count) {
         int const result = StepToNextElement(ctx, path);
         if (result < 0) return result;
         if (result != QUDB_S_OK || !IsElement(path) || QudbIsPathLocalArrayIndex(path) != isLocal)
            break;
      }
      return QUDB_S_OK;
   });
}

int StepToFreeIndex(QudbCtx* ctx, char* path) {
   string_view const parent = Parent(path);
   if (parent.empty()) return QUDB_E_BAD_PATH;
   char const* const mark = QudbIsPathLocalArrayIndex(path) ? "##" : "#";
   do {
      char name[QUDB_MAX_SEQ_TEXT + 3];
      std::snprintf(name, sizeof name, "%s%" PRIx64 "/", mark, ++ctx->db->data->arrayCounter);
      if (!Join(path, parent, name)) return QUDB_E_BAD_PATH;
   } while (HasElement(ctx, path));
   return QUDB_S_OK;
}

// Keeps nothing but a path, since the tree may change whenever the caller's function runs.
class Traversal {
public:
   Traversal(QudbCtx* ctx, QudbTraverseFn fn, void* data, bool postOrder)
      : _ctx(ctx), _fn(fn), _data(data), _postOrder(postOrder), _lock(ctx) {}

   int Run(char const* root) {
      if (!_lock) return QUDB_E_BAD_STATE;
      Place place(_ctx);
      if (int const result = place.Resolve(root); result < 0) return result;
      if (!place.Schema()) return QUDB_E_BAD_ARG;
      size_t const rootLength = std::strlen(Join(_path, place.Path()));
      int result;
      do {
         result = Descend();
         if (result == QUDB_S_FALSE) result = MoveOn(rootLength);
      } while (result == QUDB_S_OK);
      return std::min<int>(result, QUDB_S_OK);
   }

private:
   int IsPartOfTree() {
      if (IsPlaceholder(LastComponent(_path))) return QUDB_S_FALSE;
      SchemaNode const* const node = FindSchema(_ctx->db, _path);
      SchemaNode const* const parent =
         node ? PoolOf(_ctx->db).At<SchemaNode>(node->parent) : nullptr;
      if (!parent || parent->type != QUDB_TYPE_ONEOF) return QUDB_S_OK;
      Place oneOf(_ctx);
      oneOf.MoveTo(Parent(_path));
      Value selected;
      if (int const result = oneOf.Read(selected); result < 0) return result;
      return selected.text && LastComponent(_path) == selected.text ? QUDB_S_OK : QUDB_S_FALSE;
   }

   int Visit() {
      _lock.Release();
      int const result = _fn(_ctx, _path, _data);
      return _lock.Acquire() ? result : QUDB_E_BAD_STATE;
   }

   // Enters the node at the path; 1 when that is all there is to it.
   int Descend() {
      if (int const result = IsPartOfTree(); result != QUDB_S_OK) return result;
      if (int const result = _postOrder ? 0 : Visit(); result < 0) return result;
      int const stepped = QudbCtxGetFirstChild(_ctx, _path);
      int const result = stepped == QUDB_S_FALSE && _postOrder ? Visit() : 0;
      return result < 0 ? result : stepped;
   }

   // To the next sibling of the node or of an ancestor; 1 when back at the root.
   int MoveOn(size_t rootLength) {
      while (std::strlen(_path) > rootLength) {
         if (int const result = StepToNextChild(_ctx, _path); result != QUDB_S_FALSE) return result;
         _path[Parent(_path).size()] = '\0';
         if (int const result = _postOrder ? Visit() : 0; result < 0) return result;
      }
      return QUDB_S_FALSE;
   }

   QudbCtx* const _ctx;
   QudbTraverseFn const _fn;
   void* const _data;
   bool const _postOrder;
   DbLock _lock;
   PathBuffer _path;
};

}

namespace Tavrik::Qudb {

int QudbCtxGetFirstChild(QudbCtx* ctx, char* path) {
   auto const schema = SchemaOf(ctx->db);
   SchemaNode const* const node = FindSchema(ctx->db, path);
   if (!node) return QUDB_S_FALSE;
   string_view const own = schema.PathOf(node);
   SchemaNode const* const child = schema.IfWithin(schema.Next(node), own);
   return StepTo(path, path, child ? NameBelow(own, schema.PathOf(child)) : Name());
}

int QudbCtxGetNextSibling(QudbCtx* ctx, char* path) {
   return IsElement(path) ? StepToNextElement(ctx, path) : StepInSchema(ctx, path);
}

int StepToNextChild(QudbCtx* ctx, char* path) {
   if (!IsElement(path)) return StepInSchema(ctx, path);
   int const result = StepToNextElement(ctx, path);
   if (result < 0 || (result == QUDB_S_OK && IsElement(path))) return result;
   // That one has a tuple; the first plain child may have none.
   if (result == QUDB_S_OK) Join(path, Parent(path), "#/");
   return StepInSchema(ctx, path);
}

}

int Qudb_GetFirstChild(QudbCtx* ctx, char const* path, char* out) {
   return StepRelative(ctx, path, out, QudbCtxGetFirstChild);
}

int Qudb_GetNextSibling(QudbCtx* ctx, char const* path, char* out) {
   return StepRelative(ctx, path, out, QudbCtxGetNextSibling);
}

int Qudb_GetArraySize(QudbCtx* ctx, char const* arrayPath, int* count) {
   return CountElements(ctx, arrayPath, INT32_MAX, *count);
}

int Qudb_IsEmptyArray(QudbCtx* ctx, char const* arrayPath, Bool* empty) {
   int count;
   int const result = CountElements(ctx, arrayPath, 1, count);
   if (result >= 0) *empty = count == 0;
   return result;
}

int Qudb_NewArrayIndex(QudbCtx* ctx, char const* arrayPath, char* out) {
   int const result = StepRelative(ctx, arrayPath, out, StepToFreeIndex);
   if (result < 0)
      Warning("Qudb_NewArrayIndex failed: %s (%s)\n", *Logged(arrayPath),
              Qudb_GetErrorText(result));
   return result;
}

int Qudb_Traverse(QudbCtx* ctx, char const* path, QudbTraverseFn fn, void* data, Bool postOrder) {
   return ctx && path && fn ? Traversal(ctx, fn, data, postOrder).Run(path) : QUDB_E_BAD_ARG;
}
