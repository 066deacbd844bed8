/*
 * Manages a database's connections over streams. Connect and the accepting listeners both end in
 * Join, which wraps the stream in a pipe, adds it to the database and lists its closer by path.
 * Init starts watching the connections' state, and ConnectionCb then drops those that have ended;
 * Exit closes the listening sockets and stops the watching. Removing a connection, or destroying a
 * service that owns its database, gives peers a short time to answer before the streams are
 * closed.
 */
#include <tavrik/qudb/qudbSvc.h>

#include <algorithm>
#include <map>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/lib/qudb/path.h>
#include <tavrik/qudb/context.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/thread.h>
#include <tavrik/system/threadPool.h>

#include "main/lib/installedApp.h"
#include "qudb/tables.h"
#include "system/stream/acceptingMixin.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Qudb {

namespace {

using System::Guard;
using System::ServerSocket;
using System::Stream;

constexpr char kPeerUser[] = "__qudb_subscriber__";
constexpr size_t kMaxPeerMessage = 64 << 20;
// The poll object has no timers, so the connections' own watchdog doesn't run.
constexpr int64_t kPeerWriteMicroseconds = 360'000'000;
constexpr int kMountMs = 5000;
constexpr uint32_t kWaitSliceMs = 10;
constexpr uint32_t kLastAnswerMs = 1000;

// A connection that is removed without having failed shows only in the second.
constexpr char const* kWatchedPaths[] = {"/db/connection/#/lastError", "/db/connection/#/type"};

int ReadMaxConnectionCount() {
   // This limit stands when there is no installed app or it has no config.
   int count = 100;
   if (Service::App* const app = Service::InstalledApp(); app && app->GetConfig()) {
      Ref<Service::Config::View> view;
      app->GetConfig()->GetMainView(view);
      view->Get("tavrik/qudb/maxConnectionCount", &count);
   }
   return count;
}

// A pool that is shutting down answers no request any more, and may be waiting for this thread.
int WaitFunc(uint32_t* remaining) {
   // With nothing left, the slice is 0 and the wait ends at once.
   if (System::IsEnlisted() && System::GetThreadPool()->IsShuttingDown()) *remaining = 0;
   // A wait of 25 ms goes in slices of 10, 10 and 5, with a look at the shutdown before each.
   uint32_t const slice = std::min(*remaining, kWaitSliceMs);
   System::GetThisThread()->Sleep(slice * 1000);
   *remaining -= slice;
   return slice;
}

// A context whose waits go through WaitFunc, so that a mount doesn't hold up the shutdown of the
// pool.
class WaitingContext : public QudbContext {
public:
   explicit WaitingContext(QudbDb* db) : QudbContext(db) {
      CheckQudbResult(Qudb_SetCtxParam(Get(), QUDB_CTXPARAM_WAIT_FN, uintptr_t(WaitFunc)));
   }
};

// The lock guards the members only. The database is never called under it: it may wait for a peer.
class QudbSvcImpl : public System::LockableObjectImpl, public virtual QudbSvc {
public:
   // Without a db the service allocates its own and shuts it down at the end; a given one is only
   // referenced. The destructor releases it in both cases.
   QudbSvcImpl(Service::Logger* logger, QudbDb* db) : _logger(logger), _db(db), _ownsDatabase(!db) {
      CheckQudbResult(db ? Qudb_AddRefDb(db) : Qudb_AllocDb(&_db));
   }

   ~QudbSvcImpl() override {
      if (_ownsDatabase) {
         Qudb_Shutdown(_db);
         // Must come before the release below, since it still asks the database how the
         // connections are.
         EndWaits(_connections);
      }
      Qudb_ReleaseDb(_db);
   }

   QudbDb* GetQudbDb() override { return _db; }

   std::string Connect(Stream* stream, int flag) override {
      // TakeSlot isn't asked here, so the limit never refuses an outgoing connection, though it
      // counts once it is listed.
      std::string const path = Join(stream, {.sendsAtOnce = true}, false, nullptr, flag);
      TAVRIK_LOG(_logger, verbose, "Connected to stream: %1", stream->ToString());
      return path;
   }

   void RemoveConnection(std::string const& path) override {
      Connections removed;
      // Looked up first: the removal may bring ConnectionCb, which forgets the path, and then
      // nobody here could close the stream.
      if (Ref<StreamCloser> stream = Find(path)) removed.emplace(path, std::move(stream));
      CheckQudbResult(Qudb_RemoveConnection(_db, path.c_str()));
      Forget(path);
      EndWaits(removed);
   }

   void CheckConnection(std::string const& path) override {
      QudbContext const context(_db);
      int const isSet = Qudb_IsSet(context.Get(), path.c_str());
      // QUDB_S_FALSE means that the path is gone, which counts as a broken pipe.
      CheckQudbResult(isSet == QUDB_S_FALSE ? QUDB_E_PIPE_BROKEN : isSet);
      // The path must end in a slash: "/db/connection/#7/" leads to
      // "/db/connection/#7/lastError/". A stored negative value is thrown as an error.
      CheckQudbResult(context[path + "lastError/"]);
   }

   void GetConnectionBindingInfo(std::string const& path, std::type_info const& type,
                                 Ref<System::BindingInfo>& local,
                                 Ref<System::BindingInfo>& peer) override {
      Ref<StreamCloser> const stream = Find(path);
      // A path that isn't listed leaves both null, as does a stream that throws.
      local = peer = nullptr;
      try {
         if (stream) stream->Get()->GetBindingInfo(type, local, peer);
      } catch (Exception const&) {  // it has ended, and is about to be forgotten
         local = peer = nullptr;
      }
   }

   void Mount(std::string const& connectionPath, std::string const& remotePath,
              std::string const& localPath) override {
      // The temporary context lives until the mount has returned.
      CheckQudbResult(Qudb_Mount(WaitingContext(_db).Get(), connectionPath.c_str(),
                                 remotePath.c_str(), localPath.c_str(), kMountMs));
   }

   void Unmount(std::string const& connectionPath, std::string const& localPath,
                bool doUnset) override {
      CheckQudbResult(Qudb_Unmount(WaitingContext(_db).Get(), connectionPath.c_str(),
                                   localPath.empty() ? nullptr : localPath.c_str(), doUnset));
   }

   void Listen(ServerSocket* socket) override {
      auto const listener = MakeRef<Listener>(this, socket);
      // Held until the socket is listed: an accept that completes at once ends up in StartAccept,
      // which would otherwise miss the socket and stop accepting.
      Guard guard(*this);
      listener->AsyncAccept();
      _listeners.emplace_back(socket);
   }

   void CreateCallbackCtx(Ref<CallbackCtx>& out) override {
      CreateCallbackCtxInt(_db, _poll.get(), out);
   }

   void Init() override {
      Ref<CallbackCtx> made;
      CreateCallbackCtx(made);
      for (char const* path : kWatchedPaths) {
         made->RegisterCallback(path, QUDB_CB_WANT_UPDATES,
                                MakeFunctor(this, &QudbSvcImpl::ConnectionCb));
      }
      Guard guard(*this);
      // Stored only when both paths are registered, so a failure leaves the member as it was.
      _callbackCtx.Swap(made);
   }

   void Exit() override {
      TAVRIK_LOG(_logger, verbose, "Shutting down QUDB service...");
      std::vector<Ref<ServerSocket>> listeners;
      Ref<CallbackCtx> callbackCtx;
      {
         Guard guard(*this);
         // Taken off the list before they are closed, which is how StartAccept learns that it must
         // not go on.
         listeners.swap(_listeners);
         callbackCtx.Swap(_callbackCtx);
      }
      for (auto const& socket : listeners) socket->Close();
      // Ends here when Init hasn't run, or when Exit has run before.
      if (!callbackCtx) return;
      TAVRIK_LOG(_logger, verbose, "Unregistering callback...");
      for (char const* path : kWatchedPaths) callbackCtx->UnregisterCallback(path);
      TAVRIK_LOG(_logger, verbose, "...done");
   }

private:
   using Connections = std::map<std::string, Ref<StreamCloser>>;

   // Keeps one accept outstanding on one socket.
   class Listener : public ObjectImpl, public System::AcceptingMixin {
   public:
      Listener(QudbSvcImpl* service, ServerSocket* socket) : _service(service), _socket(socket) {}

      void AsyncAccept() { _socket->AsyncAccept(MakeFunctor(this, &Listener::AcceptDone)); }

   private:
      void AcceptDone(ServerSocket*, Exception* error, Stream* stream) {
         // Returns before the Finally is made, so a cancelled accept isn't followed by another.
         if (dynamic_cast<CanceledException*>(error)) return LogEnd();
         Finally next([this] { ContinueAccepting(); });  // whatever becomes of this one
         error ? ReportAcceptFailure(*error) : _service->Admit(stream);
      }

      void StartAccept() override {
         {
            // The check and the new accept share the lock with Exit. Either Exit has emptied the
            // list and nothing is started, or the accept is under way before Exit closes the
            // socket.
            Guard guard(*_service);
            if (std::ranges::count(_service->_listeners, _socket.Get(), &Ref<ServerSocket>::Get))
               return AsyncAccept();
         }
         LogEnd();
      }

      void LogEnd() {
         TAVRIK_LOG(_service->_logger, info, "Socket closed, not issuing another Accept");
      }

      void LogAcceptFailure(std::exception const& failure) override {
         TAVRIK_LOG(_service->_logger, error, "Failed to accept: %1", failure.what());
      }

      Ref<QudbSvcImpl> const _service;
      Ref<ServerSocket> const _socket;
   };

   bool TakeSlot() {
      Guard guard(*this);
      // A limit below 1 means none. With a limit of 100, 97 listed and 2 joining let one more in;
      // the next is refused. Counting those still joining keeps listeners that accept at the same
      // time from passing the limit together.
      if (_maxConnectionCount >= 1 && int(_connections.size()) + _joining >= _maxConnectionCount)
         return false;
      ++_joining;
      return true;
   }

   void Admit(Stream* stream) {
      if (!TakeSlot()) {
         if (_droppedLines.IsDue())
            TAVRIK_LOG(_logger, error, "Max connections reached (%1), closing connection",
                       _maxConnectionCount);
         stream->Close();
         return;
      }
      // Gives the slot back on success and failure alike. By then a joined connection is listed,
      // so for a moment it counts twice rather than not at all.
      Finally joined([this] {
         Guard guard(*this);
         --_joining;
      });
      std::string const name = stream->ToString();  // it may be closed when it has failed
      auto const fail = [&](std::string const& reason) {
         if (_droppedLines.IsDue())
            TAVRIK_LOG(_logger, error, "Failed to create pipe for incoming connection %1: %2", name,
                       reason);
      };
      try {
         stream->SetWriteTimeout(kPeerWriteMicroseconds);
         if (auto const base = dynamic_cast<System::StreamBase*>(stream)) base->SendWithoutDelay();
         // Only accepted peers get the message limit and the fixed user name.
         Join(stream, {kMaxPeerMessage, true}, true, kPeerUser, 0);
      } catch (QudbError const& error) {
         fail(error.GetMsg());
      } catch (std::exception const& error) {
         fail(error.what());
      }
   }

   std::string Join(Stream* stream, PipeOptions const& options, bool isPublisher, char const* user,
                    unsigned flags) {
      auto const poll = Hold(IQudbPoll_Alloc());
      auto const closer = MakeRef<StreamCloser>(stream);
      // The pipe and the list share one closer, so the service can close the stream while the
      // database still has the pipe.
      auto const pipe = Hold(NewPipe(_logger.Get(), closer.Get(), options));
      char path[QUDB_MAX_PATH];
      // If this fails and nobody else holds the pipe, its release on the way out closes the
      // stream.
      CheckQudbResult(
         Qudb_AddConnection2Ex(_db, isPublisher, pipe.get(), poll.get(), user, flags, path));
      Keep(path, closer.Get());
      return path;
   }

   // The connection may have ended before it was listed.
   void Keep(std::string const& path, StreamCloser* stream) {
      {
         Guard guard(*this);
         _connections.emplace(path, stream);
      }
      // Has to follow the listing: for an earlier end, ConnectionCb found nothing to forget, while
      // a later one will find the entry.
      ForgetIfEnded(path);
   }

   Ref<StreamCloser> Find(std::string const& path) {
      Guard guard(*this);
      auto const found = _connections.find(path);
      return found == _connections.end() ? nullptr : found->second;
   }

   // A removed connection stays for whoever is at work in it. A write may still get its answer, but
   // a silent peer would hold them for minutes: also the worker of a mount that has been given up.
   void EndWaits(Connections const& removed) {
      auto const isThere = [this](auto const& each) { return IsHealthy(each.first); };
      // Waits up to 1000 ms in slices, and stops as soon as none of them is healthy. The streams
      // are closed in either case.
      for (uint32_t left = kLastAnswerMs; left > 0 && std::ranges::any_of(removed, isThere);)
         WaitFunc(&left);
      for (auto const& [path, stream] : removed) stream->Close();
   }

   void Forget(std::string const& path) {
      // Declared before the guard, so the reference to the stream is dropped after the lock.
      Connections::node_type forgotten;
      Guard guard(*this);
      forgotten = _connections.extract(path);
   }

   // Only a database error counts as ill health; other exceptions go on to the caller.
   bool IsHealthy(std::string const& path) try {
      CheckConnection(path);
      return true;
   } catch (QudbError const&) {
      return false;
   }

   void ForgetIfEnded(std::string const& path) {
      if (!IsHealthy(path)) Forget(path);
   }

   void ConnectionCb(QudbUpdateInfo* update) {
      TAVRIK_ASSERT_TEXT(update, "update != __null");
      char connection[QUDB_MAX_PATH];
      CheckQudbResult(QudbUtil_GetParentPath(update->path, connection));
      // An update alone proves nothing, so the connection is checked again: one that has just
      // appeared, with no error, stays listed.
      ForgetIfEnded(connection);
   }

   Ref<Service::Logger> const _logger;
   // Read once for each service, so a later change of the config has no effect on it.
   int const _maxConnectionCount = ReadMaxConnectionCount();
   // Serves the callback contexts; Join allocates a separate one for each connection.
   TableRef<IQudbPoll> const _poll = Hold(IQudbPoll_Alloc());
   QudbDb* _db;
   bool const _ownsDatabase;

   std::vector<Ref<ServerSocket>> _listeners;
   Connections _connections;
   System::LineLimit _droppedLines;
   int _joining = 0;  // accepted peers on their way into _connections
   Ref<CallbackCtx> _callbackCtx;
};

}

void CreateQudbSvc(Service::Logger* logger, QudbDb* db, Ref<QudbSvc>& out) {
   // Nothing is watched yet: ended connections are noticed by callback only after Init.
   out = MakeRef<QudbSvcImpl>(logger, db);
}

}
