#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include <tavrik/http/responseCode.h>

#include "proxy/chunkStreamDecoder.h"
#include "proxy/forwarder.h"
#include "proxy/pendingRead.h"
#include "proxy/proxySvcImpl.h"
#include "proxy/tunnelHandlerImpl.h"

namespace Tavrik::Http {

// Serves one client: finds where each request ends, routes it, and gives its bytes to a forwarder,
// answers it, or leaves the connection to a tunnel. The handler and its forwarders are one state
// machine under the handler's lock. It lives as long as something of theirs is outstanding.
//
// proxyReqHandlerImpl.cpp moves the bytes; proxyReqHandlerRouting.cpp decides where a request goes.
class ProxyReqHandlerImpl : public System::LockableObjectImpl {
public:
   ProxyReqHandlerImpl(Service::Logger* parent, System::Stream* client, ProxySvcImpl* service);

   void HandleStream();

   // The rest is for the forwarders, which hold the lock.
   Service::Logger* GetLogger() const { return _logger.Get(); }
   // For what clients can make go wrong as often as they like: null for most of it.
   enum class FaultOf { Client, Request };
   Service::Logger* GetFaultLog(FaultOf whom) const;
   System::Stream* GetClientStream() const { return _clientStream.Get(); }

   // These two note what has become possible. ServeRequests does it, as far as that goes without
   // waiting; only completions call it, so that it never runs inside itself.
   void RespondingStateChanged(Forwarder* forwarder);
   void ServerWriteSucceeded();
   void ServeRequests();

   // Closes all connections at once.
   void Stop();

private:
   enum RequestingState {
      BETWEEN_REQUESTS,
      ACCUMULATING_REQUEST_HEADER,
      AWAITING_SERVER_CHANGE,  // until the active forwarder owes nothing
      ACTIVATING_FORWARDER,    // it connects
      AWAITING_REQUEST_DATA,
      FORWARDING_REQUEST,  // a write is outstanding
      // From here on the handler takes no more requests.
      FINAL_ERROR_QUEUED,
      FINAL_REDIRECT_QUEUED,
      AWAITING_TUNNEL,
      REQUESTING_STOPPED
   };

   bool IsReading() const { return _requestingState <= FORWARDING_REQUEST; }
   bool IsResponseOwed() const { return _activeForwarder && _activeForwarder->OwesResponse(); }
   bool IsDroppingInput() const;
   std::string_view GetUnwritten();

   // Runs what a completion does, under the lock. For lack of memory it closes all: nobody else
   // would go on, and what is outstanding keeps the connection open.
   template <class Action>
   void Complete(Action const& action);

   void StartReadFromClient();
   void ClientReadCb(System::Stream*, Exception* error, int);
   void ReadFromClient();
   void ClientReadFailed(Exception const& error);

   // These return false when they have to wait.
   bool TakeStep();
   bool AccumulateHeader();
   bool ForwardRequest();

   void ProcessHeader(std::string_view head);
   Ref<EndpointSpec> FindEndpoint(std::string const& path);
   bool MayLeave(EndpointSpec const& endpoint, std::string_view url);
   bool Redirect(EndpointSpec const& endpoint, std::string const& path, std::string_view head);
   bool IsClientLocal();
   bool FindEndOfRequest(std::string_view head);

   Ref<Forwarder> FindForwarder(EndpointSpec* endpoint) const;
   void SetNextForwarder(EndpointSpec* endpoint);
   bool WaitsInVain() const;
   void AwaitPause();
   void PauseIsOver();
   void ActivateNextForwarder();
   void BeginForwarding();
   void NothingIsOwed();
   void StopForwarders();
   void StopAfterAnswer();
   void HandOverToTunnel();

   void QueueFinalErrorResponse(ResponseCode::Info const& code);
   void QueueFinalRedirect(ServerRedirectSpec::RedirectType type, std::string const& location);
   void QueueFinalHttpsRedirect(std::string const& path, std::string host);
   void QueueFinalResponse(std::string const& response);
   void SendFinalResponse();
   void FinalWriteCb(System::Stream*, Exception* error);

   static std::atomic<unsigned> _sPreviousInstance;

   Ref<Service::Logger> const _logger;
   Ref<System::Stream> const _clientStream;
   Ref<ProxySvcImpl> const _proxySvc;

   RequestingState _requestingState = BETWEEN_REQUESTS;
   PendingRead _clientRead;

   // 0 <= _requestStart <= _scanPos <= _bufferFill
   RelayBuffer _buffer;
   int _requestStart = 0;  // the first byte that isn't written yet
   int _scanPos = 0;       // the first byte that hasn't been looked at
   int _bufferFill = 0;

   // Of the current request.
   bool _isHead = false;
   bool _pipelined = false;      // it came before its predecessor's response
   int64_t _bytesToForward = 0;  // of a body with a length, behind _scanPos
   ChunkStreamDecoder _chunkDecoder;

   RefVector<Forwarder> _forwarders;  // one for each endpoint that the client has asked for
   Ref<Forwarder> _activeForwarder, _nextForwarder;
   Ref<System::ScheduledItem> _pauseTimer;  // set once the next answer would wait for ever
   bool _hasServerSpoken = false;           // since it was started
   Ref<TunnelHandlerImpl> _tunnelHandler;
   std::string _finalResponse;
};

}
