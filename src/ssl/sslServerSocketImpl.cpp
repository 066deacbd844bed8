/*
 * Turns a wrapped server socket into one that hands out TLS streams whose handshake is over. An
 * asynchronous accept leads to the next accept and to a handshake for the new connection, whose
 * result goes to the waiting functor or into _kept. A blocking accept takes from _kept while such
 * an accept is outstanding, and else works on the wrapped socket in the caller's thread. The
 * flags, _handshaking and _kept change under the object's lock; functors are invoked and streams
 * closed after it is released.
 */
#include "ssl/sslServerSocketImpl.h"

#include <new>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/threadPool.h>

#include "ssl/handshakes.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::Ssl {

using System::Guard;

static constexpr size_t kMaxKept = 128;

static std::shared_ptr<Exception> Copy(Exception const* error) {
   return error ? std::shared_ptr<Exception>(error->Clone()) : nullptr;
}

// Servers stop for good when they hear of a cancellation, so no connection's fate may look like
// one.
static std::shared_ptr<Exception> CopyConnectionError(Exception const* error) {
   // A null error fails the cast too and comes back from Copy as null, which HandshakeDone relies
   // on for a success.
   if (!dynamic_cast<CanceledException const*>(error)) return Copy(error);
   return std::make_shared<SSLException>(error->what());
}

void SSLServerSocketImpl::CheckStart() const {
   if (_isClosed) throw InvalidStateException();
   if (_isAsked) throw InProgressException();
}

// Handshakes under way aren't counted. With 127 outcomes kept another accept still starts, and
// handshakes that finish late can bring the count past kMaxKept.
bool SSLServerSocketImpl::MayAccept() const {
   return !_isClosed && !_isAccepting && _kept.size() < kMaxKept;
}

void SSLServerSocketImpl::StartAccept(Seat const& seat) {
   _socket->AsyncAccept([self = Ref<SSLServerSocketImpl>(this), seat](
                           System::ServerSocket*, Exception* error, System::Stream* accepted) {
      self->AcceptDone(seat, error, accepted);
   });
   // Set after the call, so that a throw leaves no mark of an accept that isn't there. The lock
   // keeps AcceptDone in another thread from clearing the flag too early.
   _seat = seat;
   _isAccepting = true;
}

SSLServerSocketImpl::Outcome SSLServerSocketImpl::TakeKept() {
   Outcome oldest = std::move(_kept.front());
   _kept.pop_front();
   return oldest;
}

// Returns the functor that has been waiting; without one the outcome is kept.
SSLServerSocketImpl::AcceptFunctor SSLServerSocketImpl::Offer(Outcome const& outcome) {
   AcceptFunctor done;
   // The swap leaves the seat empty, so a functor is handed out once, even if it throws when
   // called.
   if (Seat const seat = _seat.lock()) done.Swap(*seat);
   if (!done.IsNull()) {
      _isAsked = false;
   } else if (!_isClosed) {
      _kept.push_back(outcome);
      Broadcast();
   }
   return done;
}

void SSLServerSocketImpl::Accept(Ref<System::Stream>& out) {
   {
      Guard guard(*this);
      CheckStart();
      _isAsked = true;
   }
   Finally leave([this] {
      Guard guard(*this);
      _isAsked = false;
   });
   if (std::optional<Outcome> const kept = AwaitKept()) {
      if (kept->error) kept->error->Throw();
      out = kept->stream;
      return;
   }
   Ref<System::Stream> accepted;
   _socket->Accept(accepted);
   Ref<SSLStream> const stream = Admit(accepted.Get());
   Finally dismiss([&] { Dismiss(stream); });
   stream->DoServerHandshake();
   out = stream;
}

// After an AsyncAccept the connections come this way. Nothing: the wrapped socket is free.
std::optional<SSLServerSocketImpl::Outcome> SSLServerSocketImpl::AwaitKept() {
   constexpr int64_t kLookAfter = 1'000'000;
   Guard guard(*this);
   // Looks before the first wait, then after a broadcast or kLookAfter at the latest, because
   // nothing here broadcasts when the seat expires or the pool shuts down.
   for (;; TimedWait(kLookAfter)) {
      if (_isClosed) throw CanceledException();
      if (!_kept.empty()) return TakeKept();
      if (!_isAccepting) return std::nullopt;
      if (_seat.expired() || (System::IsEnlisted() && System::GetThreadPool()->IsShuttingDown()))
         throw CanceledException();
   }
}

void SSLServerSocketImpl::AsyncAccept(AcceptFunctor const& done) {
   TAVRIK_ASSERT_TEXT(!done.IsNull(), "!IsNull()");
   Guard guard(*this);
   CheckStart();
   Seat seat = _seat.lock();
   if (!seat) seat = std::make_shared<AcceptFunctor>();
   if (MayAccept()) StartAccept(seat);
   // With nothing kept, an accept is outstanding by now and holds the seat: on an open socket
   // MayAccept refuses just for that or for a full _kept. So the functor stays when our own
   // reference to the seat goes.
   if (_kept.empty())
      *seat = done;
   else
      System::GetThreadPool()->ScheduleIOCompletion(
         nullptr, 0, [self = Ref<SSLServerSocketImpl>(this), done](Exception*, int) {
            self->DeliverKept(done);
         });
   _isAsked = true;
}

void SSLServerSocketImpl::DeliverKept(AcceptFunctor const& done) {
   Outcome outcome;
   {
      Guard guard(*this);
      outcome = _isClosed ? Outcome{std::make_shared<CanceledException>()} : TakeKept();
      _isAsked = false;
   }
   Deliver(done, outcome);
}

void SSLServerSocketImpl::AcceptDone(Seat const& seat, Exception* error, System::Stream* accepted) {
   {
      Guard guard(*this);
      _isAccepting = false;
   }
   ContinueAccepting(seat, error);
   if (accepted)
      StartHandshake(accepted);
   else if (!error)
      Report({}, {});
}

// The next accept comes first. When there is none, whoever waits has to hear why.
void SSLServerSocketImpl::ContinueAccepting(Seat const& seat, Exception const* error) {
   Outcome failure;
   AcceptFunctor done;
   try {
      failure.error = Copy(error);
      Guard guard(*this);
      try {
         if (!error && MayAccept()) StartAccept(seat);
      } catch (Exception const& thrown) {
         failure.error = CopyConnectionError(&thrown);
      }
      if (_isClosed) failure.error = std::make_shared<CanceledException>();
      if (failure.error) done = Offer(failure);
   } catch (std::bad_alloc const&) {
      // The second try passes no error, so it attempts an accept in place of telling of the old
      // failure. If one has started already, MayAccept prevents another.
      return System::TryAgainSoon([&] {
         return [self = Ref<SSLServerSocketImpl>(this), seat] {
            self->ContinueAccepting(seat, nullptr);
         };
      });
   }
   Deliver(done, failure);
}

void SSLServerSocketImpl::StartHandshake(System::Stream* accepted) {
   Ref<SSLStream> stream;
   try {
      stream = Admit(accepted);
      AsyncServerHandshake(stream.Get(), nullptr,
                           MakeFunctor(this, &SSLServerSocketImpl::HandshakeDone));
   } catch (Exception const& error) {
      accepted->Close();
      Report(stream, {CopyConnectionError(&error)});
   } catch (std::bad_alloc const&) {
      Dismiss(stream);
      throw;
   }
}

// Wraps the connection, and keeps it where Close finds it.
Ref<SSLStream> SSLServerSocketImpl::Admit(System::Stream* accepted) {
   Ref<SSLStream> stream;
   _context->CreateSSLStream(accepted, stream);
   Guard guard(*this);
   if (_isClosed) throw CanceledException();
   _handshaking.insert(stream);
   return stream;
}

void SSLServerSocketImpl::Dismiss(Ref<SSLStream> const& stream) {
   Guard guard(*this);
   _handshaking.erase(stream);
}

void SSLServerSocketImpl::HandshakeDone(SSLStream* stream, Exception* error) {
   if (error) {
      stream->Close();
      // Done before the error is copied: if memory lacks for the copy, Report isn't reached and
      // the stream would stay in _handshaking.
      Dismiss(stream);
   }
   Report(stream, {CopyConnectionError(error), error ? nullptr : stream});
}

// After Close the stream has been closed with the others, and the caller hears of the wrapped
// accept.
void SSLServerSocketImpl::Report(Ref<SSLStream> const& stream, Outcome const& outcome) {
   AcceptFunctor done;
   {
      Guard guard(*this);
      // Under one lock with Offer, so that Close finds the stream in _handshaking or in _kept,
      // unless the caller's functor gets it.
      _handshaking.erase(stream);
      if (!_isClosed) done = Offer(outcome);
   }
   Deliver(done, outcome);
}

void SSLServerSocketImpl::Deliver(AcceptFunctor const& done, Outcome const& outcome) {
   if (!done.IsNull()) done.Invoke(this, outcome.error.get(), outcome.stream.Get());
}

void SSLServerSocketImpl::Close() {
   // Swapped out under the lock, both can be walked without it, since no other thread reaches them
   // any more. A second Close finds them empty.
   RefSet<SSLStream> handshaking;
   std::deque<Outcome> kept;
   {
      Guard guard(*this);
      _isClosed = true;
      handshaking.swap(_handshaking);
      kept.swap(_kept);
      Broadcast();
   }
   _socket->Close();
   for (Ref<SSLStream> const& stream : handshaking) stream->Close();
   for (Outcome const& outcome : kept)
      if (outcome.stream) outcome.stream->Close();
}

}
