#pragma once

#include <deque>
#include <memory>
#include <optional>

#include <tavrik/ssl/sslContext.h>

namespace Tavrik::Ssl {

// Accepts and shakes hands ahead of its caller, so that no client holds up another.
class SSLServerSocketImpl : public System::WaitableObjectImpl, public virtual System::ServerSocket {
public:
   SSLServerSocketImpl(System::ServerSocket* socket, SSLContext* context)
      : _socket(socket), _context(context) {}

   void Accept(Ref<System::Stream>& out) override;
   void AsyncAccept(AcceptFunctor const& done) override;
   void Close() override;

private:
   struct Outcome {
      std::shared_ptr<Exception> error;
      Ref<SSLStream> stream;
   };
   // Where the caller's functor waits. The wrapped accept owns it, and one is outstanding whenever
   // somebody waits: a pool that ends lets go of both, and so of whatever refers back to us.
   using Seat = std::shared_ptr<AcceptFunctor>;

   // With the lock held.
   void CheckStart() const;
   bool MayAccept() const;
   void StartAccept(Seat const& seat);
   Outcome TakeKept();
   AcceptFunctor Offer(Outcome const& outcome);

   // Without it.
   std::optional<Outcome> AwaitKept();
   void DeliverKept(AcceptFunctor const& done);
   void AcceptDone(Seat const& seat, Exception* error, System::Stream* accepted);
   void ContinueAccepting(Seat const& seat, Exception const* error);
   void StartHandshake(System::Stream* accepted);
   Ref<SSLStream> Admit(System::Stream* accepted);
   void Dismiss(Ref<SSLStream> const& stream);
   void HandshakeDone(SSLStream* stream, Exception* error);
   void Report(Ref<SSLStream> const& stream, Outcome const& outcome);
   void Deliver(AcceptFunctor const& done, Outcome const& outcome);

   Ref<System::ServerSocket> const _socket;
   Ref<SSLContext> const _context;
   bool _isClosed = false;
   bool _isAccepting = false;  // the wrapped socket has an asynchronous accept of ours
   bool _isAsked = false;      // we have an accept of the caller's
   std::weak_ptr<AcceptFunctor> _seat;
   RefSet<SSLStream> _handshaking;
   std::deque<Outcome> _kept;
};

}
