/*
 * Writes the state of a database for people to read: tuples, updates, mounts, callbacks and
 * counts, to the log or to a stream of the caller's. Printers that start from a database hold its
 * lock while they walk, because what they meet are references into its pool, and print nothing
 * when they don't get it. Tuples come through ForEachTuple, and paths and values for the log pass
 * through Logged.
 */
#include <tavrik/lib/qudb/print.h>

#include <cinttypes>

#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/database/connection.h"
#include "lib/qudb/database/tuples.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

PoolList<QudbCtxData> ContextsOf(QudbDb* db) {
   return {PoolOf(db), db->data->contexts};
}

// Calls `print` with path, value and tuple for what lies within `path`, which counts from the root
// if it is relative. The lock is held during the calls, so the texts are good until `print`
// returns and mustn't be kept.
template <class Print>
void ForEachTuple(QudbDb* db, char const* path, Print print) {
   PathBuffer root;
   DbLock const lock(db);
   if (!lock || QudbUtil_GetAbsPath("/", path, root) < 0) return;
   auto const tuples = TuplesOf(db);
   for (Tuple const* tuple : tuples.Within(root))
      print(tuples.PathOf(tuple), PoolOf(db).Text(tuple->value), *tuple);
}

std::string Printed(char const* format, ...) TAVRIK_PRINTF(1, 2);
std::string Printed(char const* format, ...) {
   // Longer text is cut by vsnprintf, which still ends it with a NUL.
   char text[5 * QUDB_MAX_PATH];  // for an escaped path
   va_list arguments;
   va_start(arguments, format);
   std::vsnprintf(text, sizeof text, format, arguments);
   va_end(arguments);
   return text;
}

// One " [ path,context ]" for each watcher in the list, and an empty text for an empty list. A
// watcher holds only the pool position of its registration, so the path is looked up there.
std::string Described(Pool pool, PoolWord list) {
   std::string text;
   for (QudbCbNode const& watcher : PoolList<QudbCbNode>(pool, list)) {
      auto const& registration = *pool.At<QudbCbEntry>(watcher.registration);
      text += Printed(" [ %s,%p ]", *Logged(pool.Text(registration.path)),
                      pool.At<void>(registration.context));
   }
   return text;
}

}

void Qudb_PrintTuples(QudbCtx* ctx, char const* path) {
   PathBuffer root;
   // The context's current path matters only here: ForEachTuple gets an absolute path.
   if (Qudb_GetAbsPath(ctx, path, root) < 0) return;
   ForEachTuple(ctx->db, root, [&](char const* key, char const* value, Tuple const& tuple) {
      Warning(tuple.isSet ? "  SET(%s, %s)\n" : "UNSET(%s, %s)\n", *Logged(key),
              *Logged(value, FindSchema(ctx->db, key, &tuple)));
   });
}

void Qudb_PrintDbTuples(FILE* stream, char const* path, QudbDb* db) {
   ForEachTuple(db, path, [&](char const* key, char const* value, Tuple const& tuple) {
      // The cast makes the argument fit PRId64, whatever integer type `seq` has.
      std::fprintf(stream, "%s = %s (%" PRId64 ")%s\n", key, OrNull(value), int64_t(tuple.seq),
                   tuple.isSet ? "" : " not set");
   });
}

void Qudb_PrintUpdates(FILE* stream, QudbUpdateInfo const* updates, MemPool* table) {
   Pool const pool(table);
   for (QudbUpdateInfo const* at = updates; at;) {
      // Binding works on a copy, so the caller's list stays as it was. The way on is read from the
      // bound copy too, not from the entry in the list.
      QudbUpdateInfo update = *at;
      BindUpdate(pool, update);
      // `isLocal` is asked first and hides the action: a local update with QUDB_OP_SET still
      // prints as LOCAL_UNSET.
      char const* const action = update.isLocal                 ? "LOCAL_UNSET"
                                 : update.action == QUDB_OP_GET ? "GET"
                                 : update.action == QUDB_OP_SET ? "SET"
                                                                : "UNSET";
      std::fprintf(stream, "%s %s -> %s (%" PRId64 ") (%d)\n", action, OrNull(update.path),
                   OrNull(update.value), int64_t(update.seq), update.skip);
      at = update.next;
   }
}

void Qudb_PrintDbSubscriptions(FILE* stream, QudbDb* db) {
   DbLock const lock(db);
   if (!lock) return;
   for (ConnectionEntry const* mount : MountsOf(db).All()) {
      QudbCnx* const connection = ConnectionOf(db, mount);
      std::fprintf(stream, "%s -> %p (%s)\n", MountsOf(db).PathOf(mount), connection,
                   connection->path);
   }
}

void Qudb_PrintDbCallbacks(QudbDb* db) {
   DbLock const lock(db);
   if (!lock) return;
   Warning("Call back list : \n");
   for (QudbCtxData& context : ContextsOf(db)) {
      Warning("On context %p : \n", &context);
      // Numbers start again at 0 in each context, so one is unique only together with the context
      // above it.
      int number = 0;
      for (QudbCbEntry const& registration : RegistrationsOf(db, context))
         Warning("CB %d : %s (%x) \n", number++, *Logged(PoolOf(db).Text(registration.path)),
                 registration.flags);
   }
   // Counting takes the lock again while this function holds it, and once more for each context:
   // DbLock has to nest within a thread.
   Warning("Total number of callbacks = %d\n", QudbGetNumDbCallbacks(db));
}

// Walks the registrations to count them. A negative result is an error and not a count.
int QudbGetNumCallbacksOnCtx(QudbDb* db, QudbCtxData* ctxData) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   int count = 0;
   for ([[maybe_unused]] QudbCbEntry const& registration : RegistrationsOf(db, *ctxData)) ++count;
   return count;
}

int QudbGetNumDbCallbacks(QudbDb* db) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   int count = 0;
   for (QudbCtxData& context : ContextsOf(db)) count += QudbGetNumCallbacksOnCtx(db, &context);
   return count;
}

// No lock is taken here or in the tree printers below, so the caller has to see to it that the
// tree holds still.
void QudbDbGetCbTree(QudbDb* db, HSTAA* tree) {
   *tree = CallbackTreeOf(db);
}

void QudbCbPrintTree(HST* tree) {
   QudbCbPrintSubtree(tree, HST_GetRoot(tree), 0);
   Warning("Size = %d\n", int(HST_GetSize(tree)));
}

void QudbCbPrintSubtree(HST* tree, HSTNode* node, int level) {
   // The empty text padded to 2 * level makes the indent: a node on level 1 stands behind two
   // spaces.
   Warning("%*s%s(%d) %s\n", 2 * level, "", *Logged(HST_GetKey(tree, node)),
           int(node->subtreeCount), Described(&tree->pool, node->value).c_str());
   for (int i = 0; HSTNode* const child = HST_GetChild(tree, node, i); ++i)
      QudbCbPrintSubtree(tree, child, level + 1);
}

void QudbCbPrintCbNodeList(HST* tree, PoolWord list) {
   Warning("%s\n", Described(&tree->pool, list).c_str());
}

// Totals first, then the contexts with their registrations. Without `all`, registrations with no
// pending changes are left out.
void Qudb_PrintDbStats(QudbDb* db, Bool all) {
   DbLock const lock(db);
   if (!lock) return;
   Pool const pool = PoolOf(db);
   int xrefs = 0;
   for (SchemaNode const* node : SchemaOf(db).All()) xrefs += node->type == QUDB_TYPE_XREF;
   Warning("\n*********************************************************\n");
   Warning("Qudb tuples=%d schema=%d xrefs=%d subs=%d cnxs=%d\n", int(TuplesOf(db).Size()),
           int(SchemaOf(db).Size()), xrefs, int(MountsOf(db).Size()),
           int(ConnectionsOf(db).Size()));
   int number = 0;
   for (QudbCtxData& context : ContextsOf(db)) {
      Warning("Context(%2d)=%p stmts=%-8d name=%s\n", ++number, &context,
              int(TransactionOf(db, context).Size()), *Logged(pool.Text(context.name)));
      for (QudbCbEntry const& registration : RegistrationsOf(db, context)) {
         // Zero in `changes` means that there is no list yet, so the list is opened only behind
         // this test.
         int const pending = registration.changes ? int(registration.Changes(pool).Size()) : 0;
         if (all || pending > 0)
            Warning("   updates=%-8d path=%s\n", pending, *Logged(pool.Text(registration.path)));
      }
   }
}
