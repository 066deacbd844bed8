#pragma once

#include <cstdint>
#include <string>

#include <tavrik/service/logger.h>
#include <tavrik/system/scheduledItem.h>

#include "proxy/backEnd.h"
#include "proxy/pendingRead.h"
#include "proxy/relay.h"

namespace Tavrik::Http {

// Takes a client's connection over behind CONNECT: connects to the back end, answers, and copies
// both ways until either end closes. Then the other end is closed too, when it has got what had
// been sent to it. Its lock is never taken together with the request handler's.
class TunnelHandlerImpl : public System::LockableObjectImpl {
public:
   TunnelHandlerImpl(Service::Logger* parent, System::Stream* client, TunnelSpec* spec);
   ~TunnelHandlerImpl() override;

   // Before HandleStream, if somebody's read of the client is outstanding. The result is for them
   // to invoke when it has ended, with no lock held.
   Functor<void> AwaitClientRead();
   // Takes no lock.
   void HandleStream();

private:
   struct Texts;
   class Direction;

   // As that of a forwarder.
   Service::Logger* GetFaultLog() const;

   void Connected(Exception* error);
   void AcceptConnectRequest();
   void RejectConnectRequest();
   void OkResponseSent(System::Stream*, Exception* error);
   void ErrorResponseSent(System::Stream*, Exception* error);
   void ClientReadEnded();

   // With the lock held.
   void SideEnded(Relay const& source);
   void LimitTime();
   void StartTimer();
   void TimeIsOver();
   void CloseStreams();

   Ref<Service::Logger> _logger;
   Ref<System::Stream> const _client;
   BackEnd const _backEnd;
   Ref<System::Stream> _server;
   std::string _answer;

   PendingRead _clientRead;
   Ref<Relay> _fromClient, _fromServer;
   bool _hasSideEnded = false;
   int64_t _deadline = 0;  // set when the end has begun
   Ref<System::ScheduledItem> _timer;
   bool _isClosed = false;
};

}
