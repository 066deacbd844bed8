// How the database and its users reach a connection, from its own process and from others.

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <tavrik/lib/qudb/connection.h>

#include "lib/qudb/wakeUp/wakeUpFifos.h"
#include "lib/qudbcnx/connection/connection.h"

namespace Tavrik::Qudb {

namespace {

constexpr timespec kOwnerCheckPeriod = {0, 250'000'000};
// Other processes that never stop writing must not keep the connection to themselves.
constexpr int kMaxCallsInTurn = 16;

bool IsOwn(QudbDb* db, ConnectionRecord const& record) {
   return db->addrSpaceId == record.addrSpaceId;
}

// From here on the call is its caller's again, and may be gone.
void Answer(Call& call, int result) {
   call.result = result;
   auto* const isDone = &call.isDone;
   isDone->store(1, std::memory_order_release);
   syscall(SYS_futex, isDone, FUTEX_WAKE, 1);
}

// 0 once the call is done. `wake` is tried until it works.
int AwaitAnswer(QudbDb* db, ConnectionRecord const& record, Call& call, auto wake) {
   auto const isDone = [&] { return call.isDone.load(std::memory_order_acquire); };
   for (bool isWoken = wake(); !isDone(); isWoken = isWoken || wake()) {
      syscall(SYS_futex, &call.isDone, FUTEX_WAIT, 0, &kOwnerCheckPeriod);
      if (isDone()) break;
      if (PoolOf(db).IsBroken()) return QUDB_E_BAD_STATE;
      if (Lib::HasEnded(record.owner)) return QUDB_E_PIPE_BROKEN;
   }
   return QUDB_S_OK;
}

// The link that holds `call`, else the list's last. Under the lock.
PoolWord& LinkTo(Pool pool, ConnectionRecord& record, Call const* call) {
   PoolWord* link = &record.calls;
   while (*link && *link != pool.OffsetOf(call)) link = &pool.At<Call>(*link)->next;
   return *link;
}

int CallOtherProcess(QudbDb* db, ConnectionRecord& record, Call& original) {
   Pool const pool = PoolOf(db);
   DbLock lock(db);
   void* const block = lock ? pool.Allocate(sizeof(Call)) : nullptr;
   if (!block) return NoMemory(pool);
   Call& call = *new (block) Call{original.operation, std::exchange(original.updates, 0),
                                  original.ctxOffset, original.mount};
   LinkTo(pool, record, nullptr) = pool.OffsetOf(&call);
   // Should this process die now, the owner would take the next context in that place for ours.
   auto const committer = pool.At<QudbCtxData>(call.ctxOffset);
   if (committer) committer->otherUsers.Add(1);
   lock.Release();

   int result = AwaitAnswer(db, record, call, [&] { return WakeCallServer(db, record); });
   if (!lock.Acquire()) return QUDB_E_BAD_STATE;
   if (committer) committer->otherUsers.Add(-1);
   if (result == QUDB_S_OK) result = call.result;
   if (PoolWord& link = LinkTo(pool, record, &call)) link = call.next;
   original.updates = call.updates;
   pool.Free(&call);
   return result;
}

Call* TakeCall(QudbDb* db, ConnectionRecord& record) {
   DbLock const lock(db);
   Call* const call = lock ? PoolOf(db).At<Call>(record.calls) : nullptr;
   if (call) record.calls = call->next;
   return call;
}

// What an owner that has died can no longer do. Its context would collect changes for ever.
void ClearAway(QudbDb* db, ConnectionRecord const& record) {
   QudbCtx orphan;
   Qudb_InitCtxInterface(&orphan, db, record.ctxData, nullptr, 0, false);
   Qudb_SetCtxParam(&orphan, QUDB_CTXPARAM_NO_AUTH, true);
   Qudb_Unset(&orphan, record.path);
   DbLock const lock(db);
   if (!lock) return;
   WQPool queues = WaitQueuesOf(db);
   RemoveAbandonedRegistration(&queues, PoolOf(db).At<WQPoolRegistration>(record.callServer));
   DestroyAbandonedContext(db, orphan.data, lock);
}

int Commit(QudbDb* db, QudbCnx* connection, uint64_t mount, UpdateList updates, PoolWord ctxOffset,
           bool async) {
   Call call{async ? Operation::kCommitAsync : Operation::kCommit, updates.Release(), ctxOffset,
             mount};
   int const result = QudbCnxCall(connection, db, call);
   UpdateList const untaken(PoolOf(db), call.updates);
   return result;
}

void Remove(QudbDb* db, QudbCnx* connection) {
   DbRef const keep(db);
   auto& record = ConnectionRecord::Of(connection);
   if (IsOwn(db, record)) {
      Connection::Remove(QudbCnxTableRemove(record.id));
   } else {
      record.isRemovalRequested = true;
      int const result = AwaitAnswer(db, record, record.removal, [&] {
         // The owner ends the registration under the lock.
         DbLock const lock(db);
         return lock && WakeCallServer(db, record);
      });
      if (result == QUDB_E_BAD_STATE) return;
      if (result < 0 && record.callServer) ClearAway(db, record);
   }
   FreeRecord(db, &record);
}

// As the library is loaded: a process uses the connections of a map without having added any.
constexpr ConnectionOps kOps = {NoteNewSchema, Commit, Remove};
[[maybe_unused]] ConnectionOps const* const kNoOps = SetConnectionOps(&kOps);

int Flush(QudbDb* db, char const* path) {
   ConnectionRef const connection = FindConnection(db, path);
   if (!connection || connection->role != QudbCnx::kPublisher) return QUDB_S_FALSE;
   Call call{Operation::kFlush};
   QudbCnxCall(connection.get(), db, call);
   return QUDB_S_OK;
}

}

ConnectionRef FindConnection(QudbDb* db, char const* givenPath) {
   PathBuffer buffer;
   char const* const path = QudbGetAbsPath("/", givenPath, buffer);
   DbLock const lock(db);
   QudbCnx* const found = lock && path ? ConnectionOf(db, ConnectionsOf(db).Find(path)) : nullptr;
   if (found) QudbCnxSafeAddRef(found);
   return {found, {db}};
}

bool WakeCallServer(QudbDb* db, ConnectionRecord const& record) {
   WQPool queues = WaitQueuesOf(db);
   auto const server = PoolOf(db).At<WQPoolRegistration>(record.callServer);
   return server && WQPool_WakeUp(&queues, server) >= 0;
}

int QudbCnxCall(QudbCnx* connection, QudbDb* db, Call& call) {
   auto& record = ConnectionRecord::Of(connection);
   if (!IsOwn(db, record)) return CallOtherProcess(db, record, call);
   return Entered(record.id)->QudbCnxDoOp(call);
}

void QudbCnxServeCall(void* id) {
   // One thread is enough for all calls, also while it waits for the peer. With more, a few
   // connections could take all that the poll object has, and the peer's answers would find none.
   if (!BeginServing(id)) return;
   if (Entered const connection{id}) {
      bool isDone;
      do {
         Call* call = nullptr;
         for (int i = 0; i < kMaxCallsInTurn; ++i) {
            call = TakeCall(connection->Db(), connection->Record());
            if (!call) break;
            Answer(*call, connection->QudbCnxDoOp(*call));
         }
         connection->QudbCnxProcessIo();
         // What has come meanwhile is for another turn: others wait for the connection too.
         isDone = !EndServing(id) && !call;
      } while (!isDone && !WakeCallServer(connection->Db(), connection->Record()) &&
               BeginServing(id));
      return;
   }
   // Whoever asks for the removal from now on finds nobody serving.
   EndServing(id);
   if (auto unwanted = TakeIfRemovalRequested(id)) {
      Call& call = unwanted->Record().removal;
      DbRef const keep(unwanted->Db());
      Connection::Remove(std::move(unwanted));
      Answer(call, QUDB_S_OK);
   }
}

}

using namespace Tavrik::Qudb;

int Qudb_FlushConnection(QudbDb* db, char const* path) {
   if (path) return Flush(db, path);
   std::vector<std::string> paths;
   if (DbLock const lock(db); lock) {
      for (ConnectionEntry* entry : ConnectionsOf(db).All())
         paths.push_back(ConnectionOf(db, entry)->path);
   }
   for (std::string const& each : paths) Flush(db, each.c_str());
   return PoolOf(db).IsBroken() ? QUDB_E_BAD_STATE : QUDB_S_OK;
}
