/*
 * Turns the public write calls into commits of one or many updates. The setters for other types
 * format their value as text and end in Set; from there a plain single value goes straight to
 * Commit, while other writes pass through InTransaction. Changes gather in the context's data,
 * where txnOpen and txnDirty tell what is pending, until CommitTransaction moves them into one
 * list for Commit or Drop erases them. These flags are changed only under the database lock.
 */
#include <charconv>

#include <tavrik/lib/base64.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/place.h"
#include "lib/qudb/database/commit.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

bool IsAsync(QudbCtx* ctx) {
   // Any answer other than 1 makes the write asynchronous.
   return Qudb_GetSynchronicity(ctx->db) != 1;
}

// A write that commits takes the lock in any case.
DbLock LockForWriting(QudbCtx* ctx) {
   // txnOpen is read only after HoldsLock has said yes, so this test needs no lock of its own.
   return DbLock(ctx->db, HoldsLock(ctx) && ctx->data->txnOpen);
}

// On a rollback this erases all that the transaction gathered; in a commit it finds only the
// entries that weren't moved into the update list.
void Drop(QudbCtx* ctx) {
   ctx->data->txnOpen = ctx->data->txnDirty = false;
   EraseChanges(PoolOf(ctx->db), TransactionOf(ctx));
}

// The transaction is closed before the commit, which may let go of the lock.
int CommitTransaction(QudbCtx* ctx, DbLock& lock, bool async, uint32_t cookie) {
   UpdateList updates(PoolOf(ctx->db));
   // Where txnDirty is false the entries stay behind for Drop, and the empty list below ends in
   // QUDB_S_OK without a commit.
   if (ctx->data->txnDirty) {
      auto transaction = TransactionOf(ctx);
      for (Change* entry : transaction.All()) {
         // An entry has to leave the transaction before it joins the updates, else Drop would
         // erase what Commit is about to read.
         transaction.Unlink(entry);
         entry->asyncCookie = cookie;
         updates.Append(entry);
      }
   }
   Drop(ctx);
   if (!updates.First()) return QUDB_S_OK;
   updates.OrderForCommit();
   return Commit(ctx->db, lock, std::move(updates), {.ctx = ctx, .async = async});
}

int QudbCtxEndTransaction(QudbCtx* ctx, bool commit, bool async, uint32_t cookie) {
   DbLock lock(ctx->db);
   if (!lock) return QUDB_E_BAD_STATE;
   // Ending what was never begun is an error for a commit, but a rollback merely answers
   // QUDB_S_FALSE.
   if (!ctx->data->txnOpen) return commit ? QUDB_E_NOT_IN_TRANSACTION : QUDB_S_FALSE;
   if (commit) return CommitTransaction(ctx, lock, async, cookie);
   Drop(ctx);
   return QUDB_S_OK;
}

// Runs `write` in the open transaction, or in one of its own within this hold of the lock.
// `report` is for its failure, not for that of the commit.
template <class Write, class Report>
int InTransaction(QudbCtx* ctx, DbLock& lock, bool async, Write write, Report report) {
   if (!lock) return report(QUDB_E_BAD_STATE);
   // The old flag tells who opened the transaction: if it was false, this call did and must also
   // close it; if true, the change just joins those of the caller.
   bool const isOwn = !std::exchange(ctx->data->txnOpen, true);
   int const result = write();
   if (result >= 0) return isOwn ? CommitTransaction(ctx, lock, async, 0) : result;
   // A failed write leaves a caller's transaction open with what it has gathered; only one of our
   // own is dropped.
   if (isOwn) Drop(ctx);
   return report(result);
}

// The commonest commit needs no transaction, and so no memory.
int CommitOneSet(QudbCtx* ctx, DbLock& lock, Place const& place, char const* value, bool async) {
   Pool const pool = PoolOf(ctx->db);
   // Commit just borrows this update from the stack: should the path belong to a peer, Run makes
   // copies in the pool. The number is taken under the same hold of the lock, so it fits: 1 for a
   // path without a tuple, 2 for one that stands at 1.
   QudbUpdateInfo update = {.action = QUDB_OP_SET,
                            .path = place.Path(),
                            .value = value,
                            .pathOffset = pool.OffsetOf(place.Path()),
                            .valueOffset = pool.OffsetOf(value),
                            .seq = NextSeq(place.StoredTuple())};
   return Commit(ctx->db, lock, TupleWrite{&update, place.StoredTuple(), place.Schema()},
                 {.ctx = ctx, .async = async});
}

int Set(QudbCtx* ctx, char const* path, char const* value, bool async) {
   DbLock lock = LockForWriting(ctx);
   Place place(ctx);
   auto const report = [&](int result) {
      // Without the lock there is no telling whether the value is a secret.
      QudbSchemaNode const unreadable = {};
      Logged const shown(value, lock ? place.Schema() : &unreadable);
      // Released only after `shown` was made from the schema node; the debug function and the log
      // then run without this hold.
      lock.Release();
      CallDebugFunction(ctx->db, 2);
      Warning("Qudb_Set: Failed to set %s to %s (%s)\n", *Logged(path), *shown,
              Qudb_GetErrorText(result));
      return result;
   };
   if (int const result = lock ? place.Locate(path) : QUDB_E_BAD_STATE; result < 0)
      return report(result);

   if (!ctx->data->txnOpen && place.Schema() && place.Schema()->IsPlain()) {
      // Checked here so that `report` tells of a bad value; an error from the commit itself goes
      // back without that message.
      int const result = QudbDbCheckDataType(ctx->db, place.Schema(), place.Path(), value);
      return result < 0 ? report(result) : CommitOneSet(ctx, lock, place, value, async);
   }
   auto const write = [&] {
      int const result = place.Follow();
      return result < 0 ? result : place.Set(value);
   };
   return InTransaction(ctx, lock, async, write, report);
}

// The longest number, -9223372036854775808, has 20 characters, so to_chars can't run out of its 23
// and the terminator always has a place.
struct Decimal {
   explicit Decimal(int64_t number) {
      *std::to_chars(text, text + sizeof text - 1, number).ptr = '\0';
   }
   char text[24];
};

}

int Qudb_BeginTransaction(QudbCtx* ctx) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   // A second begin changes nothing: the flag was true already, and the gathered changes stay.
   return std::exchange(ctx->data->txnOpen, true) ? QUDB_E_IN_TRANSACTION : QUDB_S_OK;
}

int Qudb_EndTransaction(QudbCtx* ctx, Bool commit) {
   return QudbCtxEndTransaction(ctx, commit, IsAsync(ctx), 0);
}

int Qudb_EndTransactionAsync(QudbCtx* ctx, Bool commit, uint32_t cookie) {
   return QudbCtxEndTransaction(ctx, commit, true, cookie);
}

int Qudb_InTransaction(QudbCtx* ctx) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   return ctx->data->txnOpen ? QUDB_S_OK : QUDB_S_FALSE;
}

int Qudb_Set(QudbCtx* ctx, char const* path, char const* value) {
   return Set(ctx, path, value, IsAsync(ctx));
}

int Qudb_SetAsync(QudbCtx* ctx, char const* path, char const* value) {
   return Set(ctx, path, value, true);
}

int Qudb_SetInt(QudbCtx* ctx, char const* path, int value) {
   return Qudb_SetInt64(ctx, path, value);
}

int Qudb_SetInt64(QudbCtx* ctx, char const* path, int64_t value) {
   // The temporary Decimal lives until the whole call has returned, and so does its text.
   return Qudb_Set(ctx, path, Decimal(value).text);
}

int Qudb_SetBool(QudbCtx* ctx, char const* path, Bool value) {
   return Qudb_SetInt64(ctx, path, value);
}

int Qudb_SetBinary(QudbCtx* ctx, char const* path, void const* bytes, int length) {
   if (length < 0) return QUDB_E_BAD_ARG;
   char* text;
   if (!Base64_EasyEncode(bytes, length, &text)) return QUDB_E_NO_MEMORY;
   // HeapText takes over the encoder's buffer and frees it only once Qudb_Set is done with it.
   return Qudb_Set(ctx, path, Tavrik::Lib::HeapText(text).get());
}

int Qudb_SetIfModified(QudbCtx* ctx, char const* path, char const* value, Bool* modified) {
   // QUDB_S_FALSE means that the values differ and leads to the write; an error, or the answer
   // that they are equal, goes back as it is.
   int const differs = Qudb_TestEqual(ctx, path, value);
   int const result = differs == QUDB_S_FALSE ? Qudb_Set(ctx, path, value) : differs;
   if (modified) *modified = differs == QUDB_S_FALSE && result >= 0;
   return result;
}

int Qudb_SetIntIfModified(QudbCtx* ctx, char const* path, int value, Bool* modified) {
   return Qudb_SetIfModified(ctx, path, Decimal(value).text, modified);
}

int Qudb_SetBoolIfModified(QudbCtx* ctx, char const* path, Bool value, Bool* modified) {
   return Qudb_SetIntIfModified(ctx, path, value, modified);
}

int Qudb_Unset(QudbCtx* ctx, char const* path) {
   DbLock lock = LockForWriting(ctx);
   auto const write = [&] {
      Place place(ctx);
      int const result = place.Reach(path);
      return result < 0 ? result : place.UnsetSubtree();
   };
   return InTransaction(ctx, lock, IsAsync(ctx), write, [&](int result) {
      // The message shows no value, so unlike in Set it needs nothing from the schema, and the
      // lock can go first.
      lock.Release();
      CallDebugFunction(ctx->db, 2);
      Warning("Qudb_Unset failed: %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
      return result;
   });
}

int Qudb_LocalArrayUnset(QudbCtx* ctx, char const* path, Bool force) {
   DbLock lock = LockForWriting(ctx);
   auto const write = [&]() -> int {
      Place place(ctx);
      if (int const result = place.Locate(path); result < 0) return result;
      std::string_view const element = LocalArrayComponent(place.Path());
      // Without `force` only an element with an underscore goes: /db/info/cmd/##1_5/ is removed,
      // /db/info/cmd/##7/ stays. In a transaction of its own this early answer leads to an empty
      // commit. A path with no local element passes on to be refused below.
      if (!force && !element.empty() && element.find('_') == element.npos) return QUDB_S_OK;
      if (!QudbIsPathLocalArrayIndex(place.Path())) return QUDB_E_BAD_PATH;
      int const result = place.Follow();
      return result < 0 ? result : place.UnsetLocally();
   };
   return InTransaction(ctx, lock, IsAsync(ctx), write, [&](int result) {
      Warning("Qudb_LocalArrayUnset failed: %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
      return result;
   });
}
