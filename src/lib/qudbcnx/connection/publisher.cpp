// The end of a connection that serves this database's paths.

#include <algorithm>

#include "lib/qudb/callbacks/registration.h"
#include "lib/qudb/database/commit.h"
#include "lib/qudb/print/logged.h"
#include "lib/qudbcnx/connection/connection.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Qudb {

namespace {

constexpr uint32_t kWatchdogPeriodUs = 120'000'000;
constexpr unsigned kMaxWatchdogCount = 2;
// How long a refusal may take to get out before the connection closes.
constexpr uint32_t kLastWordMs = 1000;

// Of what peers get wrong: they may come as often as they like.
bool MayWarn() {
   static constinit System::LineLimit limit(System::LineLimit::kSeveral);
   return limit.IsDue();
}

bool IsPublished(QudbCbEntry const& registration) {
   return registration.isPeers && !registration.isRemoved;
}

// Only a mount point can be one, whose path at the owner is no element: there an unset leaves the
// tuples. A peer can't be told of it, since for the peer it takes everything below along.
bool IsUnsetElement(Tuple const* tuple, char const* path) {
   return tuple && !tuple->isSet && IsElement(path);
}

class Publisher : public Connection {
public:
   explicit Publisher(QudbDb* db) : Connection(db, QudbCnx::kPublisher) {}

private:
   int Start() override {
      // "1f_" for "/db/connection/#1f/".
      _tag.assign(LastComponent(_record->path).substr(1)) += '_';
      if (int const result = SetLocalArrayTag(_ctx.get(), _tag.c_str()); result < 0) return result;
      if (!_poll->RegisterTimer) return QUDB_S_OK;
      int const result = _poll->RegisterTimer(_poll, QudbCnxWatchdogCb, Id(), kWatchdogPeriodUs);
      _hasWatchdog = result >= 0;
      return result;
   }

   void Stop() override {
      if (_hasWatchdog) _poll->UnregisterTimer(_poll, QudbCnxWatchdogCb, Id());
   }

   static void QudbCnxWatchdogCb(void* id) {
      Entered const connection(id);
      if (!connection) return;
      auto& self = static_cast<Publisher&>(*connection);
      if (self._pipe && self.IsSending() && self._watchdogCount++ >= kMaxWatchdogCount)
         self.QudbCnxClose(QUDB_E_TIMEOUT);
   }

   // Flushing is all that a publisher is asked: first the send in flight, then what has waited.
   int QudbCnxDoOp(Call&) override {
      int result = QUDB_S_OK;
      for (int round = 0; round < 2 && _pipe; ++round) {
         result = _pipe->WaitSend(_pipe, QUDB_PIPE_TIMEOUT_MS);
         if (result >= 0 && IsSending()) result = QUDB_E_FAIL;
         result = result < 0 ? QudbCnxClose(result) : QudbCnxProcessIo();
      }
      return result;
   }

   int Receive(Section section, RowReader& reader) override {
      if (section == kVersion) return ReceiveVersion(reader);
      if (section == kSubscribe) return QudbCnxRecvSubscribe(reader);
      if (section == kTuples) return QudbCnxRecvTuples(reader);
      if (MayWarn())
         Warning("QudbCnxRecvSchema failed for '%s': (%d) %s\n", *Logged(reader.Argument().c_str()),
                 QUDB_E_BAD_PATH, Qudb_GetErrorText(QUDB_E_BAD_PATH));
      return QUDB_E_BAD_PATH;
   }

   int Answer(int code) {
      int const result = QudbCnxSendStatus(_pipe, code);
      return result < 0 ? result : QudbCnxStartSend();
   }

   // Returns the code, which closes the connection.
   int Refuse(int code) {
      if (!(_pipe->GetIoState(_pipe) & QUDB_IO_BROKEN) && Answer(code) >= 0)
         _pipe->WaitSend(_pipe, kLastWordMs);
      return code;
   }

   int ReceiveVersion(RowReader& reader) {
      Versions peer;
      int result = ReadVersions(reader, peer);
      if (result >= 0) result = QudbCnxSendVersion(_pipe);
      if (result < 0) return result;
      bool const fits = peer.lowest == kLowestVersion && peer.highest == kHighestVersion;
      return fits ? Answer(QUDB_S_OK) : Refuse(QUDB_E_PIPE_BAD_VERSION);
   }

   int QudbCnxRecvSubscribe(RowReader& reader) {
      PathSet paths;
      int result = ReadPaths(reader, paths);
      if (result >= 0) result = Publish(paths);
      if (result >= 0) result = QudbCnxStartSend();
      if (result >= 0) return result;
      if (MayWarn())
         Warning("QudbCnxRecvSubscribe failed: (%d) %s\n", result, Qudb_GetErrorText(result));
      return Refuse(result);
   }

   // In one hold of the lock: each change is either in the contents or comes after them.
   int Publish(PathSet const& paths) {
      DbLock const lock(Db());
      if (!lock) return QUDB_E_BAD_STATE;
      for (std::string const& path : paths) {
         if (int const result = AddSubscription(path); result < 0) return result;
      }
      for (std::string const& path : paths) {
         if (int const result = QudbCnxSendSchema(_pipe, Db(), path.c_str()); result < 0)
            return result;
      }
      for (std::string const& path : paths) {
         if (int const result = QudbCnxSendAllTuples(path); result < 0) return result;
      }
      QudbCnxUpdateMountStateVal();
      return RowWriter(_pipe, "PUBLISH").EndSection();
   }

   int AddSubscription(std::string const& path) {
      if (!QudbIsInstancePath(path.c_str())) return QUDB_E_BAD_PATH;
      if (!FindSchema(Db(), path.c_str())) return QUDB_E_NO_SCHEMA;
      if (FindSubscription(path)) return QUDB_S_OK;
      if (_subscriptions.size() == kMaxSubscriptions) return QUDB_E_NO_MEMORY;
      int const result = WatchForPeer(_ctx.get(), path.c_str());
      if (result >= 0) _subscriptions.push_back({path, path});
      return result;
   }

   void Withdraw(Subscription const& subscription, bool) override {
      UnwatchForPeer(_ctx.get(), subscription.local.c_str());
   }

   int Mount(std::vector<MountEntry> const&) override { return QUDB_E_BAD_ARG; }

   int SendEnd(std::vector<std::string> const& paths) override {
      return SendPaths(_pipe, "END", paths);
   }

   int QudbCnxRecvTuples(RowReader& reader) {
      PathBuffer base;
      if (reader.Argument().empty() || !ResolveBelow("/", reader.Argument().c_str(), base))
         reader.Fail(QUDB_E_BAD_PATH);
      UpdateList updates(PoolOf(Db()));
      int result = ReadTuples(reader, base, _tag, updates);
      if (result >= 0) result = CommitAndAnswer(std::move(updates));
      if (result < 0 && MayWarn())
         Warning("QudbCnxRecvTuples failed: (%d) %s\n", result, Qudb_GetErrorText(result));
      return result;
   }

   int CommitAndAnswer(UpdateList updates) {
      bool needsEcho = false;
      int verdict = QUDB_E_BAD_STATE;
      if (DbLock lock(Db()); lock) {
         needsEcho = AdaptToOwner(updates.First()) || UnsetsSubscribedPath(updates.First());
         if (needsEcho) Qudb_SetCtxParam(_ctx.get(), QUDB_CTXPARAM_IGNORE_OWN, false);
         verdict = Commit(Db(), lock, std::move(updates), {_ctx.get(), _record});
      }
      if (needsEcho) Qudb_SetCtxParam(_ctx.get(), QUDB_CTXPARAM_IGNORE_OWN, true);

      // The peer's next try must see the values that have overtaken this one.
      int result = verdict < 0 ? WriteWhatWaits() : QUDB_S_OK;
      if (result >= 0) result = QudbCnxSendStatus(_pipe, verdict);
      if (result >= 0 && needsEcho) result = WriteWhatWaits();
      return result < 0 ? result : QudbCnxStartSend();
   }

   // The rest is under the lock.

   // Whether the updates name a mount point that is an element at only one of its owner and this
   // database: one of them keeps the numbers, the other forgets them. The peer's own copy of such a
   // commit comes out wrong, and it counts from 1 where the owner goes on counting.
   bool AdaptToOwner(QudbUpdateInfo* updates) const {
      bool isNamed = false;
      for (QudbUpdateInfo* update = updates; update; update = update->next) {
         ConnectionEntry const* const mount = MountsOf(Db()).Find(update->path);
         if (!mount || mount->isElementAtOwner == IsElement(update->path)) continue;
         isNamed = true;
         Tuple const* const tuple = TuplesOf(Db()).Find(update->path);
         if (update->seq == 1 && IsUnsetElement(tuple, update->path)) update->seq = NextSeq(tuple);
      }
      return isNamed;
   }

   // Whether an element that the peer unsets takes a subscribed path along, of which the peer may
   // name only a part.
   bool UnsetsSubscribedPath(QudbUpdateInfo const* updates) const {
      std::set<std::string_view> elements;
      for (; updates; updates = updates->next) {
         if (updates->action == QUDB_OP_UNSET && IsElement(updates->path))
            elements.insert(updates->path);
      }
      return !elements.empty() &&
             std::ranges::any_of(_subscriptions, [&](Subscription const& each) {
                std::string_view path = each.local;
                while (!path.empty() && !elements.contains(path)) path = Parent(path);
                return !path.empty();
             });
   }

   // False when the peer may not see it.
   bool WriteIfVisible(RowWriter& writer, size_t baseLength, QudbUpdateInfo const& update,
                       Tuple* tuple) {
      if ((update.action == QUDB_OP_UNSET && QudbIsPathLocalArrayIndex(update.path)) ||
          !IsVisibleToPeer(FindSchema(Db(), update.path, tuple), update.path, _tag.c_str()) ||
          QudbAuthorize(_ctx.get(), tuple, update.path, QUDB_OP_GET, update.value) < 0)
         return false;
      PathBuffer buffer;
      WriteTuple(writer, update.action, WithoutTag(update.path + baseLength, _tag, buffer),
                 update.seq, update.value);
      return true;
   }

   void WriteState(RowWriter& writer, size_t baseLength, Tuple* tuple) {
      QudbUpdateInfo const state = {.action = tuple->isSet ? QUDB_OP_SET : QUDB_OP_UNSET,
                                    .path = TuplesOf(Db()).PathOf(tuple),
                                    .value = PoolOf(Db()).Text(tuple->value),
                                    .seq = tuple->seq};
      if (!IsUnsetElement(tuple, state.path)) WriteIfVisible(writer, baseLength, state, tuple);
   }

   int QudbCnxSendAllTuples(std::string const& path) {
      RowWriter writer(_pipe, "TUPLES", path.c_str());
      for (Tuple* tuple : TuplesOf(Db()).Within(path.c_str()))
         WriteState(writer, path.size(), tuple);
      return writer.EndSection();
   }

   // Gives the peer the present state of what has changed, whatever the history was. Where a path
   // has gone, the peer drops all that it has below, and gets again what there is.
   int QudbCnxSendTuples(QudbCbEntry& registration) {
      Pool const pool = PoolOf(Db());
      std::string_view const base = pool.Text(registration.path);
      RowWriter writer(_pipe, "TUPLES", base.data());
      std::vector<char const*> cleared;  // none below another
      for (Change* change : registration.Changes(pool).All()) {
         BindUpdate(pool, *change);
         Tuple* const tuple = TuplesOf(Db()).Find(change->path);
         bool const isCleared = !cleared.empty() && StartsWith(change->path, cleared.back());
         if (change->action == QUDB_OP_SET || !tuple || IsUnsetElement(tuple, change->path)) {
            bool const isTold = WriteIfVisible(writer, base.size(), *change, tuple);
            if (isTold && !isCleared && change->action == QUDB_OP_UNSET)
               cleared.push_back(change->path);
         } else if (!isCleared) {
            WriteState(writer, base.size(), tuple);
         }
      }
      std::vector<Tuple*> unset;
      for (char const* root : cleared) {
         // Only an element takes all along, and the peer's mount point need not be one. An unset
         // with the number 0 leaves no trace.
         if (!IsElement(root) || root == base)
            WriteIfVisible(writer, base.size(), {.action = QUDB_OP_UNSET, .path = root}, nullptr);
         for (Tuple* tuple : TuplesOf(Db()).Within(root)) {
            if (tuple->isSet) {
               WriteState(writer, base.size(), tuple);
            } else {
               unset.push_back(tuple);
            }
         }
      }
      EraseChanges(pool, registration.Changes(pool));
      registration.isPending = false;
      if (int const result = writer.EndSection(); result < 0 || unset.empty()) return result;

      // A section removes elements after its other unsets.
      RowWriter sequel(_pipe, "TUPLES", base.data());
      for (Tuple* tuple : unset) WriteState(sequel, base.size(), tuple);
      return sequel.EndSection();
   }

   int SendNewSchema() {
      PathMap<NewSchemaPath> paths(PoolOf(Db()), _record->newSchema);
      for (NewSchemaPath* entry : paths.All()) {
         char const* const path = paths.PathOf(entry);
         bool const isWanted = std::ranges::any_of(
            _subscriptions, [&](Subscription const& each) { return StartsWith(path, each.local); });
         if (int const result = isWanted ? QudbCnxSendSchema(_pipe, Db(), path) : 0; result < 0)
            return result;
         paths.Unlink(entry);
         paths.Delete(PoolOf(Db()), entry);
      }
      return QUDB_S_OK;
   }

   int WriteWhatWaits() override {
      DbLock const lock(Db());
      if (!lock) return QUDB_E_BAD_STATE;
      if (_record->hasLostNews) return QUDB_E_NO_MEMORY;
      bool hasWritten = false;
      for (QudbCbEntry& registration : RegistrationsOf(Db(), *_ctx->data)) {
         if (!IsPublished(registration) || registration.Changes(PoolOf(Db())).Size() == 0) continue;
         int result = std::exchange(hasWritten, true) ? QUDB_S_OK : SendNewSchema();
         if (result >= 0) result = QudbCnxSendTuples(registration);
         if (result < 0) return result;
      }
      if (hasWritten) ShowUser();
      return QUDB_S_OK;
   }

   void ShowUser() {
      char const* const user = PoolOf(Db()).Text(_record->user);
      if (!user || _shownUser == user) return;
      if (EditElement([&] { return Qudb_SetIfModified(_admin.get(), "user", user, nullptr); }) >= 0)
         _shownUser = user;
   }

   std::string _tag;  // begins the names of the peer's elements in local arrays
   std::string _shownUser;
   bool _hasWatchdog = false;
};

void NoteSubtree(Pool pool, ConnectionRecord& record, char const* path) {
   PathMap<NewSchemaPath> paths(pool, record.newSchema);
   NewSchemaPath const* const before = paths.AtOrBefore(path);
   // Nothing can be noted below a node that is new.
   if (before && StartsWith(path, paths.PathOf(before))) return;
   if (NewSchemaPath* const entry = paths.New(pool, path)) {
      paths.Link(entry);
   } else {
      record.hasLostNews = true;
   }
}

}

// The new path is noted as the subscription names it, with the elements that that runs through.
void NoteNewSchema(QudbDb* db, QudbCnx* connection, char const* path) {
   Pool const pool = PoolOf(db);
   for (QudbCbEntry const& each : RegistrationsOf(db, *pool.At<QudbCtxData>(connection->ctxData))) {
      if (!IsPublished(each)) continue;
      PathBuffer buffer, named;
      std::string_view const root = QudbGetSchemaPath(pool.Text(each.path), buffer);
      if (StartsWith(path, root) && Join(named, pool.Text(each.path), path + root.size()))
         NoteSubtree(pool, ConnectionRecord::Of(connection), named);
   }
}

void GiveUpPublishing(QudbDb* db, std::string_view path) {
   Pool const pool = PoolOf(db);
   for (ConnectionEntry const* entry : ConnectionsOf(db).All()) {
      QudbCnx* const connection = ConnectionOf(db, entry);
      auto& context = *pool.NonNullAt<QudbCtxData>(connection->ctxData);
      for (QudbCbEntry const& each : RegistrationsOf(db, context)) {
         std::string_view const published = pool.Text(each.path);
         bool const overlaps = published.starts_with(path) || path.starts_with(published);
         if (!overlaps || !IsPublished(each)) continue;
         ConnectionRecord::Of(connection).hasLostNews = true;
         Wake(db, context);
      }
   }
}

std::unique_ptr<Connection> NewPublisher(QudbDb* db) {
   return std::make_unique<Publisher>(db);
}

}
