/*
 * Carries one client's traffic to and from one back end as a state machine. The handler starts the
 * connection, announces each request with ExpectResponse and then hands over its bytes; the relay
 * base reads the answers and calls BlockRead before and BlockWritten after each block goes to the
 * client. _owed decides which bytes were asked for and how many requests are unanswered. Every
 * event ends in ChangeRespondingState, which informs the handler, and the handler may react by
 * calling back into this object or by stopping it.
 */
#include "proxy/forwarder.h"

#include "proxy/proxyReqHandlerImpl.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Http {

using System::Stream;

Forwarder::Forwarder(ProxyReqHandlerImpl& reqHandler, EndpointSpec* endpointSpec)
   : Relay(reqHandler),
     _reqHandler(reqHandler),
     _logger(reqHandler.GetLogger()),
     _endpointSpec(endpointSpec),
     _backEnd(*endpointSpec) {}

std::string Forwarder::GetName() const {
   return (_backEnd.IsNamedPipe() ? "named pipe " : "") + _backEnd.GetAddress();
}

Service::Logger* Forwarder::GetFaultLog() const {
   // Counted by back end, so that one that keeps failing doesn't use up the log lines of another.
   static constinit System::KindLimit limit;
   return limit.IsDue(_backEnd.GetKind()) ? _logger : nullptr;
}

void Forwarder::ChangeRespondingState(RespondingState state) {
   // RESPONDING_STOPPED is final: no later event may bring the forwarder back to life.
   TAVRIK_ASSERT(_respondingState != RESPONDING_STOPPED);
   if (state == NOT_CONNECTED_TO_SERVER || state == RESPONDING_STOPPED) {
      StopRelay();
      if (_stream.Get()) _stream->Close();
   }
   // The state is stored before the handler hears of it, as the handler reads it back and may
   // change it again within the call. For that reason the call comes last, and nothing here relies
   // on the state afterwards.
   _respondingState = state;
   // An application that stops waits for responses, but not for what may never end.
   if (!OwesResponse() || HasLostTrack()) _work.End();
   _reqHandler.RespondingStateChanged(this);
}

void Forwarder::StartConnectToServer() {
   TAVRIK_ASSERT(_respondingState == NOT_CONNECTED_TO_SERVER);
   ChangeRespondingState(CONNECTING_TO_SERVER);
   try {
      Ref<Stream> stream;
      _backEnd.AsyncConnect(stream, WhileRunning([this](Exception* error) { ConnectDone(error); }));
      _stream = RelayStream(stream.Get());
   } catch (Exception const& error) {
      // What is thrown at once takes the same way as an error that arrives later, so the handler
      // sees CONNECT_FAILED in both cases.
      ConnectDone(&error);
   }
}

void Forwarder::ConnectDone(Exception const* error) {
   if (error) {
      TAVRIK_LOG(GetFaultLog(), warning, "Connection to %1 failed with error %2.", GetName(),
                 error);
      return ChangeRespondingState(CONNECT_FAILED);
   }
   TAVRIK_LOG(_logger, trivia, "Connected to %1.", GetName());
   // The handler answers this change with BeginForwarding, which calls ExpectResponse. So the
   // state is already RESPONSE_KNOWN_OWED when ServeRequests writes the head that has waited for
   // the connection. That write can fail and stop everything, hence the test before the relay
   // starts.
   ChangeRespondingState(NO_RESPONSE_KNOWN_OWED);
   _reqHandler.ServeRequests();
   if (_respondingState != RESPONDING_STOPPED)
      StartRelay(_stream.Get().Get(), _reqHandler.GetClientStream());
}

// With a pipeline only the queue in _owed grows, as the state already says that a response is
// owed. For the first request the state changes too, which also lifts RESPONSES_BLOCKED when a
// forwarder becomes active again.
void Forwarder::ExpectResponse(bool isHead) {
   _owed.Add(isHead);
   if (OwesResponse()) return;
   (void)_work.Begin();  // when it is too late, the request gets as far as it gets
   ChangeRespondingState(RESPONSE_KNOWN_OWED);
}

void Forwarder::BlockResponsesUntilNextWrite() {
   TAVRIK_ASSERT(_respondingState == NO_RESPONSE_KNOWN_OWED);
   ChangeRespondingState(RESPONSES_BLOCKED);
}

bool Forwarder::StartWriteToServer(std::string_view bytes) {
   // Remembers how far the write got: ServerWriteFailed gives up the connection if the
   // asynchronous write couldn't be started, but after a failed write it still waits for an owed
   // answer.
   Step step = Step::Write;
   try {
      std::string_view const rest = _stream.WriteSome(bytes);
      if (rest.empty()) return true;
      step = Step::StartWrite;
      _stream->AsyncWrite(rest.data(), int(rest.size()),
                          WhileRunning([this](Stream*, Exception* e) { ServerWriteCb(e); }));
   } catch (Exception const& error) {
      ServerWriteFailed(step, error);
   }
   return false;
}

void Forwarder::ServerWriteCb(Exception const* error) {
   // After an error the handler isn't told of success, so it sends no more of this request while
   // the answer is awaited.
   if (error) return ServerWriteFailed(Step::Write, *error);
   _reqHandler.ServerWriteSucceeded();
   _reqHandler.ServeRequests();
}

// A back end that refuses a body answers and closes. That answer is still relayed.
void Forwarder::ServerWriteFailed(Step step, Exception const& error) {
   TAVRIK_LOG(GetFaultLog(), warning, "Write to %1 failed with error %2.", GetName(), &error);
   // Kept for BlockWritten: once the last owed answer has reached the client, the state becomes
   // SERVER_FAILED and not NO_RESPONSE_KNOWN_OWED, so no further request goes to this connection.
   _hasWriteFailed = true;
   if (step == Step::StartWrite)
      ChangeRespondingState(NOT_CONNECTED_TO_SERVER);
   else if (!OwesResponse())
      ChangeRespondingState(SERVER_FAILED);
}

// The client would take what nobody has asked for, such as a 408 for an idle connection, for its
// next answer, and then each answer for the one to its next request.
void Forwarder::BlockRead(std::string_view& block) {
   bool const isBlocked = _respondingState == RESPONSES_BLOCKED;
   size_t const asked = isBlocked ? 0 : _owed.Follow(block);
   // If 300 bytes arrive and 200 of them complete the last owed answer, the block is cut to 200.
   // The client gets these, and then BlockWritten reports SERVER_FAILED because of the other 100.
   _hasSentTooMuch = asked < block.size();
   if (_hasSentTooMuch)
      TAVRIK_LOG(GetFaultLog(), warning, "Server %1 sent data unexpectedly - error in pipeline.",
                 GetName());
   if (isBlocked) return _reqHandler.Stop();
   if (asked == 0) return ChangeRespondingState(SERVER_FAILED);
   block = block.substr(0, asked);
   ChangeRespondingState(RELAYING_RESPONSE);
}

void Forwarder::BlockWritten() {
   if (_hasSentTooMuch)
      ChangeRespondingState(SERVER_FAILED);
   else if (CountUnanswered() > 0)
      ChangeRespondingState(RESPONSE_KNOWN_OWED);
   else
      ChangeRespondingState(_hasWriteFailed ? SERVER_FAILED : NO_RESPONSE_KNOWN_OWED);
   // An answer that is through may let a waiting request of the pipeline go ahead.
   _reqHandler.ServeRequests();
}

void Forwarder::SourceEnded() {
   // The end of the connection is the regular end of a response that runs until close; any other
   // owed response has been cut short.
   if (OwesResponse() && !_owed.RunsUntilClose()) {
      TAVRIK_LOG(GetFaultLog(), warning, "Server %1 disconnected with a response pending.",
                 GetName());
      return ChangeRespondingState(SERVER_FAILED);
   }
   TAVRIK_LOG(_logger, trivia, "Server %1 disconnected.", GetName());
   // A forwarder that isn't active can stay in this state without harm: the handler connects it
   // again when a request needs it.
   ChangeRespondingState(NOT_CONNECTED_TO_SERVER);
}

void Forwarder::Failed(Step step, Exception const& error) {
   if (step == Step::Read && OwesResponse()) {
      TAVRIK_LOG(GetFaultLog(), warning,
                 "Read from server %1 with pending response, failed with error %2.", GetName(),
                 &error);
      return ChangeRespondingState(SERVER_FAILED);
   }
   if (step == Step::Read)
      TAVRIK_LOG(_logger, trivia, "Read from server %1 failed with error %2.", GetName(), &error);
   else if (step == Step::StartRead)
      TAVRIK_LOG(GetFaultLog(), warning, "Read from %1 failed with error %2.", GetName(), &error);
   else
      TAVRIK_LOG(_reqHandler.GetFaultLog(ProxyReqHandlerImpl::FaultOf::Client), warning,
                 "Writing response from %1 to client failed with error %2.", GetName(), &error);
   ChangeRespondingState(NOT_CONNECTED_TO_SERVER);
}

void Forwarder::CloseAll() {
   _reqHandler.Stop();
}

}
