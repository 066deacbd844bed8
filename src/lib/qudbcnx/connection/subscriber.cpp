// The end of a connection that mounts the peer's paths.

#include <algorithm>
#include <chrono>

#include <tavrik/lib/qudb/connection.h>

#include "lib/qudb/database/commit.h"
#include "lib/qudb/print/logged.h"
#include "lib/qudbcnx/connection/commitQueue.h"
#include "lib/qudbcnx/connection/connection.h"

namespace Tavrik::Qudb {

namespace {

constexpr unsigned kTraffic = kSchema | kTuples | kStatus | kEnd;
constexpr size_t kRowsInPortion = 1024;

// Unsets for the values and elements at and below `root`. Unlike Qudb_Unset it follows no cross
// reference: those are the peer's. Under the lock; false when the pool is full.
bool ListUnsets(QudbDb* db, char const* root, UpdateList& updates) {
   auto const tuples = TuplesOf(db);
   std::string_view previous;
   for (Tuple const* tuple : tuples.Within(root)) {
      std::string_view const path = tuples.PathOf(tuple);
      if ((tuple->isSet || IsElement(path)) &&
          !updates.Append(QUDB_OP_UNSET, path.data(), NextSeq(tuple), nullptr))
         return false;
      for (auto above = Parent(path); above.starts_with(root) && !previous.starts_with(above);
           above = Parent(above)) {
         PathBuffer element;
         if (IsElement(above) && !updates.Append(QUDB_OP_UNSET, Join(element, above), 1, nullptr))
            return false;
      }
      previous = path;
   }
   updates.OrderForCommit();
   return true;
}

void WarnOfUnhandledFailure(QudbUpdateInfo const* updates, int code) {
   Warning("------------------------------------------------------------\n");
   Warning("Unhandled async transaction failure. %d %s\n", code, Qudb_GetErrorText(code));
   for (QudbUpdateInfo const* update = updates; update; update = update->next) {
      Warning("%s action:%u, testAndSet:%u, seq:%u\n", *Logged(update->path),
              unsigned(update->action), unsigned(update->testAndSet), unsigned(update->seq));
   }
   Warning("------------------------------------------------------------\n");
}

class Subscriber : public Connection {
public:
   explicit Subscriber(QudbDb* db) : Connection(db, QudbCnx::kSubscriber) {}

   ~Subscriber() override {
      if (_queue.Size() > 0) {
         Warning("Destroyed QudbCnx object with %d pending, async transactions.\n",
                 int(_queue.Size()));
      }
   }

private:
   // The end of a question to the publisher.
   struct Reply {
      int result;
      bool isRefusal = false;  // any other failure leaves it unknown what the publisher has done
   };

   // Sends what has been written, and serves the publisher's sections up to the `last`.
   Reply Exchange(unsigned accepted, Section last) {
      using Clock = std::chrono::steady_clock;
      int result = _pipe->Send(_pipe, QUDB_PIPE_TIMEOUT_MS);
      auto const deadline = Clock::now() + std::chrono::milliseconds(QUDB_PIPE_TIMEOUT_MS);
      for (Section section = kNoSection; result >= 0 && section != last;) {
         // Talking of other things is no answer. Only a message of its own may take any time.
         bool const mustWait = !(_pipe->GetIoState(_pipe) & QUDB_IO_READABLE);
         if (mustWait && Clock::now() > deadline) return {QUDB_E_TIMEOUT};
         if (mustWait && (result = _pipe->Recv(_pipe, QUDB_PIPE_TIMEOUT_MS)) < 0) break;
         bool const answersQueue = _isInFlight;
         section = kNoSection;
         result = QudbCnxRecvSection(accepted, &section);
         if (result < 0 && section == kStatus && !answersQueue) return {result, true};
      }
      return {result};
   }

   int Start() override {
      int const result = QudbCnxSendVersion(_pipe);
      return result < 0 ? result : Exchange(kVersion | kStatus, kStatus).result;
   }

   int Receive(Section section, RowReader& reader) override {
      if (section == kTuples) return QudbCnxRecvTuples(reader);
      if (section == kStatus) return QudbCnxRecvStatus(reader);
      if (section == kSchema) return QudbCnxRecvSchema(reader);
      if (section == kPublish) return reader.EndRow();
      Versions peer;
      if (int const result = ReadVersions(reader, peer); result < 0) return result;
      return peer.lowest == -1 || peer.highest == -1 ? QUDB_E_PIPE_BAD_VERSION : QUDB_S_OK;
   }

   // Mounting.

   int Mount(std::vector<MountEntry> const& entries) override {
      if (!_pipe) return QUDB_E_PIPE_BROKEN;
      PathSet added;
      std::vector<std::string> remotePaths;
      Reply reply{QUDB_S_OK};
      for (MountEntry const& entry : entries) {
         reply.result = ClaimMountPoint(entry);
         if (reply.result < 0) break;
         added.insert(entry.local);
         remotePaths.push_back(entry.remote);
      }
      if (reply.result >= 0) {
         reply.result = SendPaths(_pipe, "SUBSCRIBE", remotePaths);
         if (reply.result >= 0) reply = Exchange(kTraffic | kPublish, kPublish);
         if (reply.result < 0 && !reply.isRefusal) QudbCnxClose(reply.result);
      }
      for (Subscription& each : _subscriptions) each.awaitsSchema = false;
      if (reply.result < 0) QudbCnxRemoveSubscriptions(added, true);
      return reply.result;
   }

   // Leaves no value and no sequence number there: the publisher may know nothing of them.
   int ClaimMountPoint(MountEntry const& entry) {
      char const* const path = entry.local.c_str();
      if (!QudbIsInstancePath(path)) return QUDB_E_BAD_PATH;
      if (std::ranges::count(_subscriptions, entry.remote, &Subscription::remote) > 0)
         return QUDB_E_ALREADY_SUBSCRIBED;
      DbLock lock(Db());
      int result = lock ? AddMount(Db(), path, _record) : QUDB_E_BAD_STATE;
      if (result < 0) return result;
      ConnectionEntry* const mount = FindMount(Db(), path);
      uint64_t const id = mount->mountId = ++Db()->data->lastStamp;
      mount->isElementAtOwner = IsElement(entry.remote);

      UpdateList unsets(PoolOf(Db()));
      result = unsets.Append(QUDB_OP_UNSET, path, 0, nullptr) && ListUnsets(Db(), path, unsets)
                  ? Commit(Db(), lock, std::move(unsets), {_ctx.get(), _record})
                  : NoMemory(PoolOf(Db()));
      if (result < 0) {
         RemoveMount(Db(), path, _record);
         return result;
      }
      QudbDbRemoveSubtree(Db(), path);
      _subscriptions.push_back({entry.local, entry.remote, true, false, id});
      return QUDB_S_OK;
   }

   int SendEnd(std::vector<std::string> const& remotePaths) override {
      int const result = SendPaths(_pipe, "END", remotePaths);
      return result < 0 ? result : _pipe->Send(_pipe, QUDB_PIPE_TIMEOUT_MS);
   }

   void Withdraw(Subscription const& subscription, bool doUnset) override {
      char const* const path = subscription.local.c_str();
      RemoveMount(Db(), path, _record);
      // Since this connection left the database, another may have taken the place.
      if (!doUnset || FindMount(Db(), path) || MountsOf(Db()).FirstWithin(path)) return;
      {
         UpdateList unsets(PoolOf(Db()));
         if (ListUnsets(Db(), path, unsets) &&
             QudbDbCommitUpdatesLocally(Db(), unsets.First(), 0) >= 0)
            return;
      }
      // The pool has no room for the list. One change will do for the watchers here, but not for
      // peers.
      QudbDbRemoveSubtree(Db(), path);
      QudbUpdateInfo removal = {.action = QUDB_OP_UNSET, .path = path};
      QudbDbQueueCallbacks(Db(), &removal, 0);
      GiveUpPublishing(Db(), path);
   }

   // What the publisher tells.

   // Where the publisher's `path` lies in the mount; false when it doesn't.
   static bool Translate(Subscription const& mount, std::string const& path, char* out) {
      return path.starts_with(mount.remote) &&
             ResolveBelow(mount.local.c_str(), path.c_str() + mount.remote.size(), out);
   }

   // One mount's remote path may lie below another's: a new node is then new in both. What lies in
   // no mount has crossed its end, and is dropped.
   int QudbCnxRecvSchema(RowReader& reader) {
      std::string const& remote = reader.Argument();
      std::vector<std::pair<std::string, int>> roots;  // each with its mount point's depth
      for (Subscription& mount : _subscriptions) {
         if (!remote.starts_with(mount.remote)) continue;
         PathBuffer local;
         if (!Translate(mount, remote, local)) {
            reader.Fail(QUDB_E_BAD_PATH);
            break;
         }
         if (mount.remote == remote) mount.awaitsSchema = false;
         if (!mount.awaitsSchema)
            roots.emplace_back(QudbGetSchemaPath(local, local),
                               std::ranges::count(mount.local, '/') - 1);
      }
      int const result = ReadSchema(reader, [&](QudbSchemaInfo const& info) {
         for (auto const& [root, mountDepth] : roots) {
            PathBuffer path;
            if (!reader.Resolve(root.c_str(), path)) break;
            if (int const taken = TakeSchemaNode(path, mountDepth, info); taken < 0) return taken;
         }
         return 0;
      });
      if (result < 0) {
         Warning("QudbCnxRecvSchema failed for '%s': (%d) %s\n", *Logged(remote.c_str()), result,
                 Qudb_GetErrorText(result));
      }
      return result;
   }

   int TakeSchemaNode(char const* path, int mountDepth, QudbSchemaInfo const& info) {
      if (_record->flags & QUDB_CNX_VALIDATE_SCHEMA) {
         int const result = Qudb_ValidateSchema(Db(), path, &info);
         return result == QUDB_E_NO_SCHEMA ? QUDB_S_OK : result;
      }
      DbLock const lock(Db());
      int const result = Qudb_AddSchema(Db(), path, &info);
      if (result == QUDB_S_OK) FindSchema(Db(), path)->mountDepth = mountDepth;
      return result;
   }

   int QudbCnxRecvTuples(RowReader& reader) {
      std::string const& remote = reader.Argument();
      Subscription* nearest = nullptr;
      for (Subscription& mount : _subscriptions) {
         if (remote.starts_with(mount.remote) &&
             (!nearest || mount.remote.size() > nearest->remote.size()))
            nearest = &mount;
      }
      PathBuffer base = "/";
      if (!nearest) {
         Log("QudbCnxRecvTuples got invalid remote path %s\n", *Logged(remote.c_str()));
      } else if (!Translate(*nearest, remote, base)) {
         reader.Fail(QUDB_E_BAD_PATH);
      }

      bool const isWanted = nearest && !nearest->awaitsSchema;
      int result;
      if (isWanted && !std::exchange(nearest->hasContents, true) && !Qudb_GetSecPolicy(Db())) {
         result = Fill(reader, base);
      } else {
         UpdateList updates(PoolOf(Db()));
         result = ReadTuples(reader, base, "", updates);
         if (result >= 0 && isWanted) result = CommitCopy(std::move(updates));
      }
      if (result >= 0 || result == QUDB_E_ACCESS_DENIED) return QUDB_S_OK;
      Warning("QudbCnxRecvTuples failed: (%d) %s\n", result, Qudb_GetErrorText(result));
      return result;
   }

   // A mount's first contents, in portions: all the updates would take more memory than the values.
   // Nobody sees a part, and a failure ends the mount. A policy must be asked about the whole.
   int Fill(RowReader& reader, char const* base) {
      DbLock const lock(Db());
      int result;
      do {
         UpdateList portion(PoolOf(Db()));
         result = ReadTuples(reader, base, "", portion, kRowsInPortion);
         if (result >= 0) {
            if (int const committed = CommitCopy(std::move(portion)); committed < 0)
               return committed;
         }
      } while (result == QUDB_S_FALSE);
      return result;
   }

   int CommitCopy(UpdateList updates) {
      DbLock lock(Db());
      if (!lock) return QUDB_E_BAD_STATE;
      if (!_record->isInDatabase) return QUDB_E_PIPE_BROKEN;
      return Commit(Db(), lock, std::move(updates), {_ctx.get(), _record});
   }

   int QudbCnxRecvStatus(RowReader& reader) {
      int const code = reader.Number(reader.Argument());
      if (reader.EndRow() < 0) return reader.Result();
      if (std::exchange(_isInFlight, false))
         return code == QUDB_S_OK ? Accept(_queue.Pop()) : Report(_queue.Pop(), code);
      if (code < 0)
         Warning("Qudb error %d sending asynchronous update in QudbCnxRecvStatus\n", code);
      return code;
   }

   // Writing through.

   int QudbCnxDoOp(Call& call) override {
      UpdateList updates(PoolOf(Db()), std::exchange(call.updates, 0));
      if (!_pipe) return QUDB_E_PIPE_BROKEN;
      auto const mount = std::ranges::find(_subscriptions, call.mount, &Subscription::mountId);
      if (mount == _subscriptions.end()) return QUDB_E_BAD_SUBSCRIPTION;
      RemoteCommit commit{mount->local, mount->remote, call.ctxOffset, std::move(updates)};
      return call.operation == Operation::kCommit ? CommitAndWait(commit)
                                                  : CommitLater(std::move(commit));
   }

   int CommitAndWait(RemoteCommit const& commit) {
      if (_queue.Size() > 0) return QUDB_E_ASYNC_PENDING;
      Reply reply{_pipe->WaitSend(_pipe, QUDB_PIPE_TIMEOUT_MS)};
      if (reply.result >= 0) reply.result = QudbCnxSendTuples(commit);
      if (reply.result >= 0) reply = Exchange(kTraffic, kStatus);
      if (reply.result >= 0) reply.result = Accept(commit);
      // The publisher may have the change, and will never tell: the copy can't be trusted any more.
      if (reply.result < 0 && !reply.isRefusal)
         reply.result =
            QudbCnxClose(reply.result == QUDB_E_TIMEOUT ? QUDB_E_PIPE_BROKEN : reply.result);
      int const processed = QudbCnxProcessIo();
      return reply.result < 0 ? reply.result : std::min<int>(processed, QUDB_S_OK);
   }

   int CommitLater(RemoteCommit commit) {
      if (DbLock const lock(Db()); lock) {
         _queue.Push(Db(), std::move(commit));
      } else {
         return QUDB_E_BAD_STATE;
      }
      if (IsSending()) return QUDB_S_OK;
      int result = WriteWhatWaits();
      if (result >= 0) result = QudbCnxStartSend();
      if (result >= 0) return QUDB_S_OK;
      // With nothing in flight, this commit was the only one.
      if (_queue.Size() == 1) _queue.Pop();
      return QudbCnxClose(result);
   }

   int WriteWhatWaits() override {
      while (!_isInFlight && _queue.Size() > 0) {
         _isInFlight = MountOf(_queue.Oldest());
         int const result = _isInFlight ? QudbCnxSendTuples(_queue.Oldest())
                                        : Report(_queue.Pop(), QUDB_E_BAD_SUBSCRIPTION);
         if (result < 0) return result;
      }
      return QUDB_S_OK;
   }

   // Null once the commit's mount has ended, also when there is another in its place.
   Subscription const* MountOf(RemoteCommit const& commit) {
      Subscription const* const mount = FindSubscription(commit.mountPoint);
      bool const isSame = mount && mount->remote == commit.remotePath && !mount->awaitsSchema;
      return isSame ? mount : nullptr;
   }

   // A write goes out whatever its flags: it is for the publisher to refuse it. A read of what the
   // publisher never shows can't be stale.
   int QudbCnxSendTuples(RemoteCommit const& commit) {
      RowWriter writer(_pipe, "TUPLES", commit.remotePath.c_str());
      for (QudbUpdateInfo const* update = commit.updates.First(); update; update = update->next) {
         if (update->action == QUDB_OP_UNSET && QudbIsPathLocalArrayIndex(update->path)) continue;
         if (update->action == QUDB_OP_GET &&
             QudbValidateFieldProtection(Db(), update->path, QUDB_PERM_READ) < 0)
            continue;
         WriteTuple(writer, update->action, update->path + commit.mountPoint.size(), update->seq,
                    update->value);
      }
      return writer.EndSection();
   }

   // The publisher doesn't echo a commit, neither to its own mount nor to one that overlaps it.
   int Accept(RemoteCommit const& commit) {
      DbLock const lock(Db());
      if (!lock) return QUDB_E_BAD_STATE;
      QudbUpdateInfo* const updates = commit.updates.First();
      Subscription const* const own = _record->isInDatabase ? MountOf(commit) : nullptr;
      int result = own ? QudbDbCommitUpdatesLocally(Db(), updates, commit.ctxOffset)
                       : QudbDbQueueCallbacks(Db(), updates, commit.ctxOffset);
      if (!_record->isInDatabase) return result;
      for (Subscription const& other : _subscriptions) {
         if (result >= 0 && &other != own && !other.awaitsSchema &&
             (other.remote.starts_with(commit.remotePath) ||
              commit.remotePath.starts_with(other.remote)))
            result = Mirror(commit, other);
      }
      return result;
   }

   int Mirror(RemoteCommit const& commit, Subscription const& to) {
      UpdateList copies(PoolOf(Db()));
      for (QudbUpdateInfo const* update = commit.updates.First(); update; update = update->next) {
         PathBuffer path;
         if (Translate(to, commit.remotePath + (update->path + commit.mountPoint.size()), path) &&
             FindSchema(Db(), path) &&
             !copies.Append(update->action, path, update->seq, update->value))
            return NoMemory(PoolOf(Db()));
      }
      return QudbDbCommitUpdatesLocally(Db(), copies.First(), 0);
   }

   int Report(RemoteCommit const& commit, int code) {
      QudbUpdateInfo* const updates = commit.updates.First();
      if (updates && updates->asyncCookie == 0) WarnOfUnhandledFailure(updates, code);
      for (QudbUpdateInfo* update = updates; update; update = update->next)
         update->asyncResult = code;
      return QudbDbQueueCallbacks(Db(), updates, commit.ctxOffset);
   }

   CommitQueue _queue;
   bool _isInFlight = false;  // the queue's oldest awaits its STATUS
};

}

std::unique_ptr<Connection> NewSubscriber(QudbDb* db) {
   return std::make_unique<Subscriber>(db);
}

}
