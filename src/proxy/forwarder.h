#pragma once

#include <string>
#include <string_view>

#include <tavrik/service/logger.h>

#include "proxy/backEnd.h"
#include "proxy/owedResponses.h"
#include "proxy/relay.h"
#include "system/outstandingWork.h"

namespace Tavrik::Http {

class ProxyReqHandlerImpl;

enum RespondingState {
   NOT_CONNECTED_TO_SERVER,
   CONNECTING_TO_SERVER,
   NO_RESPONSE_KNOWN_OWED,  // every request has been answered, and the client has all of it
   RESPONSES_BLOCKED,       // another forwarder is active: any byte is an error
   RESPONSE_KNOWN_OWED,
   RELAYING_RESPONSE,  // a block is being written to the client
   RESPONDING_STOPPED,
   SERVER_FAILED,
   CONNECT_FAILED
};

// One client's connection to one service: writes the requests that it is given, and relays the
// responses to the client. It runs under its handler's lock, and tells the handler of every change
// of state at once, which may make the handler let it go: callers hold a reference.
class Forwarder : public Relay {
public:
   Forwarder(ProxyReqHandlerImpl& reqHandler, EndpointSpec* endpointSpec);

   EndpointSpec* GetEndpoint() const { return _endpointSpec.Get(); }
   RespondingState GetRespondingState() const { return _respondingState; }
   // The requests whose responses have not been read whole from the back end.
   size_t CountUnanswered() const { return _owed.GetCount(); }
   // Whether the client has yet to get a byte of a response.
   bool OwesResponse() const {
      return _respondingState == RESPONSE_KNOWN_OWED || _respondingState == RELAYING_RESPONSE;
   }
   // Whether nothing can follow the present response, which may never end.
   bool HasLostTrack() const { return _owed.HasLostTrack(); }
   // Whether a client that understands more than we do still waits for some of it.
   bool DoesClientWait() const { return _owed.DoesClientWait(); }

   void StartConnectToServer();
   // Before the first byte of each request.
   void ExpectResponse(bool isHead);
   // True when all is written. Else the bytes must stay until the handler hears
   // ServerWriteSucceeded, or stops.
   bool StartWriteToServer(std::string_view bytes);
   void BlockResponsesUntilNextWrite();
   void Stop() { ChangeRespondingState(RESPONDING_STOPPED); }

private:
   std::string GetName() const;
   // For what goes wrong with the back end, as often as clients like: null for most of it.
   Service::Logger* GetFaultLog() const;
   void ChangeRespondingState(RespondingState state);
   void ConnectDone(Exception const* error);
   void ServerWriteCb(Exception const* error);
   void ServerWriteFailed(Step step, Exception const& error);

   void BlockRead(std::string_view& block) override;
   void BlockWritten() override;
   void SourceEnded() override;
   void Failed(Step step, Exception const& error) override;
   void CloseAll() override;

   ProxyReqHandlerImpl& _reqHandler;
   Service::Logger* const _logger;  // the handler's
   Ref<EndpointSpec> const _endpointSpec;
   BackEnd const _backEnd;

   RespondingState _respondingState = NOT_CONNECTED_TO_SERVER;
   RelayStream _stream;
   OwedResponses _owed;
   System::OutstandingWork _work;
   bool _hasWriteFailed = false;
   bool _hasSentTooMuch = false;
};

}
