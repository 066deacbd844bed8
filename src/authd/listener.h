#pragma once

#include <sys/stat.h>

#include <deque>
#include <memory>
#include <optional>
#include <set>

#include <tavrik/ssl/sslContext.h>
#include <tavrik/system/scheduledItem.h>

#include "lib/connect/handOver.h"
#include "posix/socket/sharedDescriptor.h"

namespace Tavrik::Authd {

// A server's socket from one bind to its close, with the hand-overs that are under way. Callbacks
// that come late find this one closed, and know nothing of the next.
class Listener : public System::LockableObjectImpl {
public:
   using Completion = Functor<void, Exception*, System::Stream*>;

   // Throws AuthdException.
   Listener(std::string const& name, Ssl::SSLContext* context);

   Ref<System::Stream> Accept();
   void AsyncAccept(Completion const& done);
   void Close();
   bool IsClosed();

private:
   struct Outcome {
      std::shared_ptr<Exception> error;
      Ref<System::Stream> stream;
   };
   using Receiver = std::shared_ptr<Connect::HandOverReceiver>;
   // Where the caller's functor waits. The pool's registrations own it, and there is one whenever
   // somebody waits: a pool that ends lets go of it, and so of whatever refers back to us.
   using Seat = std::shared_ptr<Completion>;

   static Outcome Failure(Exception const& error);

   // With the lock held.
   void CheckStart() const;
   bool WantsSender() const;
   Receiver TakeSender();
   Outcome TakeKept();
   void WatchSocket(Seat const& seat);
   void WatchSender(Seat const& seat, Receiver const& receiver);
   void WatchDeadline(int64_t deadline);
   void TakeSenders(Seat const& seat);
   void RemoveSocketFile() const;

   // Without it, for both kinds of accept.
   Ref<Ssl::SSLStream> Admit(System::Stream* stream);
   Outcome EndHandshake(Ssl::SSLStream* stream, Exception const* error);

   // In the thread that calls Accept.
   std::optional<Outcome> AwaitOutcome();
   Outcome ReceiveHere(Receiver const& receiver);

   // On workers.
   void IOSignalled(Seat const& seat);
   void ContinueAccepting(Seat const& seat);
   void ContinueSoon(Seat const& seat);
   void PauseEnded(Seat const& seat);
   void SenderSignalled(Seat const& seat, Receiver const& receiver);
   std::optional<Outcome> Advance(Seat const& seat, Receiver const& receiver);
   void AbandonOverdue();
   void Deliver(Seat const& seat, std::optional<Outcome> outcome);
   void DeliverFailure(Seat const& seat, Exception const* error);

   Ref<Ssl::SSLContext> const _sslContext;
   std::string _path;
   struct stat _file = {};
   std::shared_ptr<System::SharedDescriptor> _socket;  // null when closed

   bool _asyncAccept = false;  // one is outstanding, or was at Close
   int _blockedAccepts = 0;
   std::weak_ptr<Completion> _seat;
   Ref<System::ScheduledItem> _pollItem;  // for the socket: a registration, or a pause
   Ref<System::ScheduledItem> _deadlineTimer;

   std::set<Receiver> _receiving;
   RefSet<Ssl::SSLStream> _handshaking;
   std::deque<Outcome> _kept;
};

}
