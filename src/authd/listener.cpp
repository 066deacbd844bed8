/*
 * Accepts connections that the daemon hands over through a Unix socket. Each passes through up to
 * three stages with a container apiece: a receiver in _receiving, a TLS stream in _handshaking and
 * an outcome in _kept. Blocking accepts run the stages on their own thread, asynchronous ones in
 * callbacks of the pool that share a Seat holding the caller's functor. The lock guards the
 * containers, _socket and the flags, while receiving, handshakes and functors run outside it. A
 * null _socket means closed.
 */
#include "authd/listener.h"

#include <poll.h>

#include <new>

#include <tavrik/finally.h>
#include <tavrik/lib/connectUnix.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/threadPool.h>

#include "authd/bindingInfoImpl.h"
#include "authd/connection.h"
#include "lib/connect/runDirectory.h"
#include "lib/misc/rootRights.h"
#include "main/logger/defaultLogger.h"
#include "ssl/handshakes.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::Authd {

using Connect::HandOverReceiver;
using System::GetThreadPool;
using System::Guard;
using System::Stream;

namespace {

constexpr size_t kMaxUnderWay = 256;

// The log has the reason.
AuthdException NoHandOver() {
   return AuthdException("", CnxErrorNone);
}

Ref<Stream> AcceptComplete(CnxConnection& accepted) {
   Ref<System::StreamBase> const stream = TakeStream(accepted);
   stream->_authdBindingInfo = MakeRef<AuthdBindingInfoImpl>(accepted);
   return stream;
}

void LogAccepted(Stream& stream) {
   Ref<Service::Logger> const logger = Service::HoldDefaultLogger();
   if (!logger || !logger->IsEnabled(Service::Logger::verbose)) return;
   Ref<System::BindingInfo> local, peer;
   try {
      stream.GetBindingInfo(typeid(System::TCPBindingInfo), local, peer);
   } catch (std::exception const&) {
      return;  // the client has gone, as the first read will tell
   }
   if (auto const tcp = dynamic_cast<System::TCPBindingInfo*>(peer.Get())) {
      TAVRIK_LOG(logger, verbose, "Accepted authd connection from: %1:%2", tcp->GetAddress(),
                 tcp->GetPort());
   } else {
      TAVRIK_LOG(logger, verbose, "Accepted local authd connection");
   }
}

void LogOutcome(Stream* stream) {
   if (stream) return LogAccepted(*stream);
   TAVRIK_LOG(Service::HoldDefaultLogger(), verbose,
              "**** Caught exception while accepting connection");
}

}

Listener::Listener(std::string const& name, Ssl::SSLContext* context) : _sslContext(context) {
   ConnectParams params;
   Cnx_SetLocalConnectionParams(&params, name.c_str(), nullptr, nullptr, 1);
   CnxConnection cnx;
   if (!Cnx_PrepareToListen(&params, &cnx)) throw LastErrorOf(cnx);
   _path = Connect::RunDirectory().SocketDirectory() + '/' + Connect::SocketNameOf(name);
   lstat(_path.c_str(), &_file);
   // The number is released only after make_shared has succeeded, so cnx still closes the
   // descriptor if that throws.
   _socket = std::make_shared<System::SharedDescriptor>(cnx.control.Get());
   cnx.control.Release();
}

// Servers stop for good when they hear of a cancellation, so no connection's fate may look like
// one.
Listener::Outcome Listener::Failure(Exception const& error) {
   if (dynamic_cast<CanceledException const*>(&error)) return Failure(NoHandOver());
   return {std::shared_ptr<Exception>(error.Clone())};
}

void Listener::CheckStart() const {
   if (_asyncAccept) throw InProgressException();
   if (!_socket) throw NotInitializedException();
}

// Null when none is waiting, with EAGAIN, and when the system fails.
Listener::Receiver Listener::TakeSender() {
   // The caller holds the lock. On null, errno is part of the result, which is why it is saved
   // across the warning.
   Receiver const receiver = HandOverReceiver::Accept(_socket->Get());
   if (receiver) {
      _receiving.insert(receiver);
   } else if (int const error = errno; error != EAGAIN) {
      HandOverReceiver::WarnOfFailedAccept(_socket->Get());
      errno = error;
   }
   return receiver;
}

Listener::Outcome Listener::TakeKept() {
   Outcome oldest = std::move(_kept.front());
   _kept.pop_front();
   return oldest;
}

// Wraps the connection, and keeps it where Close finds it.
Ref<Ssl::SSLStream> Listener::Admit(Stream* stream) {
   Ref<Ssl::SSLStream> const secured = WrapInTls(_sslContext.Get(), stream);
   Guard guard(*this);
   // Close may have run since the hand-over ended, and its sweep of _handshaking would have missed
   // this stream.
   if (!_socket) throw CanceledException();
   _handshaking.insert(secured);
   return secured;
}

Listener::Outcome Listener::EndHandshake(Ssl::SSLStream* stream, Exception const* error) {
   // Keeps the stream alive once it is erased from the set, which may have held the last
   // reference.
   Ref<Ssl::SSLStream> const held = stream;
   if (error) stream->Close();
   Guard guard(*this);
   _handshaking.erase(held);
   return error ? Failure(*error) : Outcome{nullptr, held};
}

Ref<Stream> Listener::Accept() {
   {
      Guard guard(*this);
      CheckStart();
      // While this is above zero AsyncAccept refuses, so a functor does not compete with a blocked
      // thread for outcomes.
      ++_blockedAccepts;
   }
   Finally leave([this] {
      Guard guard(*this);
      --_blockedAccepts;
   });
   std::optional<Outcome> outcome;
   while (!outcome) outcome = AwaitOutcome();
   // Close wins over whatever outcome was reached, so a canceled accept looks the same from each
   // stage.
   if (IsClosed()) throw CanceledException();
   LogOutcome(outcome->stream.Get());
   if (outcome->error) outcome->error->Throw();
   return outcome->stream;
}

// Empty: look again. What earlier asynchronous accepts have begun may end meanwhile.
std::optional<Listener::Outcome> Listener::AwaitOutcome() {
   constexpr int64_t kLookAfter = 10'000;
   std::shared_ptr<System::SharedDescriptor> socket;
   Receiver receiver;
   int error;
   int64_t deadline = System::kNoDeadline;
   {
      Guard guard(*this);
      if (!_socket) throw CanceledException();
      if (!_kept.empty()) return TakeKept();
      // A live seat means that callbacks of earlier asynchronous accepts may still put something
      // into _kept. That does not wake a thread that waits for the socket, so it looks again after
      // 10 ms.
      if (!_seat.expired()) deadline = System::DeadlineAfter(kLookAfter);
      socket = _socket;
      receiver = TakeSender();
      error = errno;
   }
   if (receiver) return ReceiveHere(receiver);
   if (error != EAGAIN) {
      // Waits for no event, so this is a pause that Close can cut short; without it a lasting
      // failure would have callers spinning.
      socket->Wait(0, System::DeadlineAfter(System::kShortPause));
      return Failure(NoHandOver());
   }
   error = socket->Wait(POLLIN, deadline);
   if (error != 0 && error != ETIMEDOUT && error != ECANCELED) throw SystemException(error);
   return std::nullopt;
}

Listener::Outcome Listener::ReceiveHere(Receiver const& receiver) {
   CnxConnection accepted;
   // Blocks without the lock; the receiver stays in _receiving meanwhile, where Close can abandon
   // it.
   bool const isComplete = receiver->ReceiveAll(accepted);
   {
      Guard guard(*this);
      _receiving.erase(receiver);
   }
   if (!isComplete) return Failure(NoHandOver());
   Ref<Ssl::SSLStream> secured;
   try {
      Ref<Stream> const stream = AcceptComplete(accepted);
      if (!accepted.isSslRequired) return {nullptr, stream};
      secured = Admit(stream.Get());
      secured->DoServerHandshake();
   } catch (Exception const& error) {
      // A null secured means that the failure came before Admit had put anything into
      // _handshaking.
      return secured ? EndHandshake(secured.Get(), &error) : Failure(error);
   }
   return EndHandshake(secured.Get(), nullptr);
}

void Listener::AsyncAccept(Completion const& done) {
   Seat seat;
   Guard guard(*this);
   CheckStart();
   if (_blockedAccepts > 0) throw InProgressException();
   System::ThreadPool* const pool = GetThreadPool();
   // Callbacks still under way hold the old seat. Using it again lets what they finish reach the
   // new functor.
   seat = _seat.lock();
   if (!seat) _seat = seat = std::make_shared<Completion>();

   // Set before WatchSocket, which does nothing while WantsSender is false. If scheduling throws,
   // undo clears it again and the caller may retry.
   _asyncAccept = true;
   Finally undo([this] { _asyncAccept = false; });
   WatchSocket(seat);
   if (!_kept.empty()) {
      // Goes through the pool, so that done is not invoked from within AsyncAccept. Deliver needs
      // the lock held here, so it cannot look into the seat before the functor is there.
      pool->ScheduleIOCompletion(nullptr, 0, [self = Ref<Listener>(this), seat](Exception*, int) {
         self->Deliver(seat, std::nullopt);
      });
   }
   *seat = done;
   undo.Dismiss();
}

// Counts connections in all stages: 200 receivers, 50 handshakes and 6 kept outcomes make 256, and
// no further sender is taken. Blocking accepts do not ask this.
bool Listener::WantsSender() const {
   return _socket && _asyncAccept &&
          _receiving.size() + _handshaking.size() + _kept.size() < kMaxUnderWay;
}

void Listener::WatchSocket(Seat const& seat) {
   // A set _pollItem is either a poll or the pause after a failed accept, and both must end before
   // the socket is watched again.
   if (_pollItem || !WantsSender()) return;
   GetThreadPool()->SchedulePollable(
      [self = Ref<Listener>(this), seat] { self->IOSignalled(seat); }, _socket->Get(), _pollItem);
}

void Listener::WatchSender(Seat const& seat, Receiver const& receiver) {
   Ref<System::ScheduledItem> item;  // never cancelled: Abandon makes it fire
   GetThreadPool()->SchedulePollable(
      [self = Ref<Listener>(this), seat, receiver] { self->SenderSignalled(seat, receiver); },
      receiver->GetSocket(), item);
}

// One timer serves all: no later hand-over has an earlier deadline.
void Listener::WatchDeadline(int64_t deadline) {
   if (_deadlineTimer) return;
   GetThreadPool()->ScheduleTimer(MakeFunctor(this, &Listener::AbandonOverdue),
                                  std::max<int64_t>(deadline - System::GetMonotonicTime(), 0),
                                  _deadlineTimer);
}

void Listener::AbandonOverdue() {
   Guard guard(*this);
   _deadlineTimer.Reset();
   int64_t const now = System::GetMonotonicTime();
   int64_t next = System::kNoDeadline;
   for (Receiver const& receiver : _receiving) {
      // With deadlines 5 and 9 and a time of 5, the first is abandoned and the timer set for 9.
      // The receiver stays in the set until whoever is receiving from it notices and takes it out.
      if (receiver->GetDeadline() <= now) {
         receiver->Abandon();
      } else {
         next = std::min(next, receiver->GetDeadline());
      }
   }
   if (next != System::kNoDeadline) WatchDeadline(next);
}

void Listener::IOSignalled(Seat const& seat) {
   {
      Guard guard(*this);
      _pollItem.Reset();
   }
   ContinueAccepting(seat);
}

void Listener::ContinueAccepting(Seat const& seat) {
   try {
      Guard guard(*this);
      if (!_pollItem) TakeSenders(seat);
   } catch (std::bad_alloc const&) {
      ContinueSoon(seat);
   } catch (Exception const& error) {
      DeliverFailure(seat, &error);
   }
}

void Listener::ContinueSoon(Seat const& seat) {
   System::TryAgainSoon(
      [&] { return [self = Ref<Listener>(this), seat] { self->ContinueAccepting(seat); }; });
}

void Listener::TakeSenders(Seat const& seat) {
   // Takes all senders that wait. If the loop ends because the limit is reached or no accept is
   // pending, nothing is armed here, and the next AsyncAccept watches the socket again.
   while (WantsSender()) {
      Receiver const receiver = TakeSender();
      if (!receiver && errno == EAGAIN) return WatchSocket(seat);
      if (!receiver) {
         // The timer sits in _pollItem, so Close cancels it and nobody polls the failing socket
         // before PauseEnded.
         return GetThreadPool()->ScheduleTimer(
            [self = Ref<Listener>(this), seat] { self->PauseEnded(seat); }, System::kShortPause,
            _pollItem);
      }
      // If watching fails, no callback would take the receiver out again, and it would go on
      // counting against the limit.
      Finally forget([&] { _receiving.erase(receiver); });
      WatchDeadline(receiver->GetDeadline());
      WatchSender(seat, receiver);
      forget.Dismiss();
   }
}

void Listener::PauseEnded(Seat const& seat) {
   {
      Guard guard(*this);
      _pollItem.Reset();
   }
   DeliverFailure(seat, nullptr);
}

void Listener::SenderSignalled(Seat const& seat, Receiver const& receiver) {
   std::optional<Outcome> outcome;
   try {
      Finally forget([&] {
         Guard guard(*this);
         _receiving.erase(receiver);
      });
      outcome = Advance(seat, receiver);
      forget.Dismiss();
   } catch (std::bad_alloc const&) {
      // This connection is lost and its failure cannot be told, so the pending accept stays and
      // waits for another.
      return ContinueSoon(seat);
   } catch (Exception const& error) {
      outcome = Failure(error);
   }
   if (outcome) Deliver(seat, std::move(outcome));
}

// Empty: a later callback goes on with it.
std::optional<Listener::Outcome> Listener::Advance(Seat const& seat, Receiver const& receiver) {
   CnxConnection accepted;
   HandOverReceiver::Progress const progress = receiver->Receive(accepted);
   if (progress == HandOverReceiver::Progress::kNeedsMore) {
      WatchSender(seat, receiver);
      return std::nullopt;
   }
   {
      Guard guard(*this);
      _receiving.erase(receiver);
   }
   if (progress == HandOverReceiver::Progress::kRefused) return Failure(NoHandOver());
   Ref<Stream> const stream = AcceptComplete(accepted);
   if (!accepted.isSslRequired) return Outcome{nullptr, stream};

   Ref<Ssl::SSLStream> const secured = Admit(stream.Get());
   try {
      Ssl::AsyncServerHandshake(
         secured.Get(), nullptr,
         [self = Ref<Listener>(this), seat](Ssl::SSLStream* shaken, Exception* error) {
            self->Deliver(seat, self->EndHandshake(shaken, error));
         });
   } catch (Exception const& error) {
      return EndHandshake(secured.Get(), &error);
   } catch (std::bad_alloc const&) {
      // Only the removal from _handshaking matters here; the outcome is thrown away.
      EndHandshake(secured.Get(), nullptr);
      throw;
   }
   return std::nullopt;
}

// Keeps the new outcome, if there is one, and gives the oldest to whoever is waiting.
void Listener::Deliver(Seat const& seat, std::optional<Outcome> outcome) {
   Completion done;
   {
      Guard guard(*this);
      if (!_socket) return;
      if (outcome) _kept.push_back(std::move(*outcome));
      if (!_asyncAccept || _kept.empty()) return;
      // Flag and functor change under one lock, so each accept gets one outcome. The functor runs
      // after the lock is released and may itself call AsyncAccept, as the flag is clear again.
      _asyncAccept = false;
      done.Swap(*seat);
      outcome = TakeKept();
   }
   LogOutcome(outcome->stream.Get());
   done.Invoke(outcome->error.get(), outcome->stream.Get());
}

// Nothing watches the socket then: who can't be told has to go on waiting for a connection.
void Listener::DeliverFailure(Seat const& seat, Exception const* error) {
   try {
      Deliver(seat, error ? Failure(*error) : Failure(NoHandOver()));
   } catch (std::bad_alloc const&) {
      ContinueSoon(seat);
      throw;
   }
}

bool Listener::IsClosed() {
   Guard guard(*this);
   return !_socket;
}

// Since an ExitServer the name may be another listener's. And the thread may be acting as a user.
void Listener::RemoveSocketFile() const {
   Lib::RootRights const root;
   struct stat now;
   // Device and inode must be those noted by the constructor; a file that another listener has put
   // under the same path stays.
   if (lstat(_path.c_str(), &now) == 0 && now.st_dev == _file.st_dev && now.st_ino == _file.st_ino)
      unlink(_path.c_str());
}

void Listener::Close() {
   // Declared before the guard, so they are destroyed after it: letting go of the functor and the
   // streams may run code that needs the lock.
   Seat seat;
   Completion dropped;
   RefSet<Ssl::SSLStream> handshaking;
   std::deque<Outcome> kept;
   {
      Guard guard(*this);
      if (!_socket) return;
      seat = _seat.lock();
      // Callbacks may hold the seat for some time yet, so the functor is taken out now and is gone
      // when Close returns.
      if (seat) dropped.Swap(*seat);
      if (auto const item = std::exchange(_pollItem, nullptr)) item->Cancel();
      if (auto const timer = std::exchange(_deadlineTimer, nullptr)) timer->Cancel();
      RemoveSocketFile();
      std::exchange(_socket, nullptr)->Close();
      for (Receiver const& receiver : std::exchange(_receiving, {})) receiver->Abandon();
      handshaking.swap(_handshaking);
      kept.swap(_kept);
   }
   // Done outside the lock, because the end of a handshake leads to EndHandshake, which takes it.
   for (Ref<Ssl::SSLStream> const& stream : handshaking) stream->Close();
}

}
