/*
 * Serves one client connection: collects requests in a buffer, passes them to the forwarder of
 * their back end, and ends with a last response, a tunnel or a close. ClientReadCb fills the
 * buffer and ServeRequests works it off in steps, first the head and then the body, as
 * _requestingState directs. What has to wait for owed responses is resumed by the active forwarder
 * through RespondingStateChanged. Callbacks take the object's lock, and the forwarders run under
 * it too.
 */
#include "proxy/proxyReqHandlerImpl.h"

#include <algorithm>
#include <cstring>
#include <new>

#include <tavrik/system/threadPool.h>

#include "http/http/closeAfterAnswer.h"
#include "http/http/headText.h"
#include "proxy/requestText.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using System::Guard;
using System::Stream;

static constexpr std::string_view kHeadEnd = "\r\n\r\n";
// Further requests of a pipeline wait for answers.
static constexpr size_t kMaxUnanswered = 10000;

constinit std::atomic<unsigned> ProxyReqHandlerImpl::_sPreviousInstance = 0;

static Ref<Service::Logger> MakeLogger(Service::Logger* parent, unsigned instance) {
   // Always five digits: instance 42 becomes "00042", and 123456 becomes "23456".
   std::string number = std::to_string(instance % 100000);
   number.insert(0, 5 - number.size(), '0');
   Ref<Service::Logger> logger;
   parent->CreateLogger(parent->GetSubsystemName() + " Req" + number, logger);
   return logger;
}

ProxyReqHandlerImpl::ProxyReqHandlerImpl(Service::Logger* parent, Stream* client,
                                         ProxySvcImpl* service)
   : _logger(MakeLogger(parent, _sPreviousInstance++)),
     _clientStream(client),
     _proxySvc(service),
     _chunkDecoder(_logger.Get()) {
   TAVRIK_LOG(_logger, trivia, "New client %1", _clientStream);
}

Service::Logger* ProxyReqHandlerImpl::GetFaultLog(FaultOf whom) const {
   using System::LineLimit;
   // One limit for each FaultOf, shared by all handlers, so that faults of one sort don't silence
   // the other.
   static constinit LineLimit limits[] = {LineLimit(LineLimit::kSeveral),
                                          LineLimit(LineLimit::kSeveral)};
   return limits[int(whom)].IsDue() ? _logger.Get() : nullptr;
}

// Runs the body of a callback under the lock. When memory runs out the action may have stopped
// halfway, so the connection is closed rather than left with a client that waits for nothing.
template <class Action>
void ProxyReqHandlerImpl::Complete(Action const& action) {
   Guard guard(*this);
   try {
      action();
   } catch (std::bad_alloc const&) {
      Stop();
   }
}

void ProxyReqHandlerImpl::HandleStream() {
   Guard guard(*this);
   StartReadFromClient();
}

std::string_view ProxyReqHandlerImpl::GetUnwritten() {
   // The buffer may have been released when nothing is unwritten, so it isn't asked for its
   // address then.
   if (_requestStart == _bufferFill) return {};
   return {_buffer.Get() + _requestStart, size_t(_bufferFill - _requestStart)};
}

// The response that a page waits for may never end, and only a read tells that the client has left.
// A tunnel needs the client's bytes, unless its turn can't come.
bool ProxyReqHandlerImpl::IsDroppingInput() const {
   if (IsReading() || !IsResponseOwed()) return false;
   return _requestingState != AWAITING_TUNNEL || _activeForwarder->HasLostTrack();
}

void ProxyReqHandlerImpl::StartReadFromClient() {
   if (IsDroppingInput())
      _requestStart = _bufferFill;
   else if (!IsReading() && _requestingState != AWAITING_TUNNEL)
      return;
   // With nothing unwritten the positions go back to 0 and the memory is given up, so an idle
   // connection holds no buffer. Otherwise _requestStart, _scanPos and _bufferFill keep this
   // order: unwritten bytes begin at the first, and those not yet examined at the second.
   if (_requestStart == _bufferFill) {
      _requestStart = _scanPos = _bufferFill = 0;
      _pipelined = false;
      _buffer.Release();
   }
   if (_clientRead.IsOutstanding() || _bufferFill == RelayBuffer::kSize) return;
   try {
      _clientStream->AsyncRead(nullptr, 0, MakeFunctor(this, &ProxyReqHandlerImpl::ClientReadCb));
      // Marked only after the call, which may throw: a wait that never began would hold up whoever
      // queues in _clientRead.
      _clientRead.Begin();
   } catch (Exception const& error) {
      ClientReadFailed(error);
   }
}

static bool HasLeft(Stream* client) {
   auto* const base = dynamic_cast<System::StreamBase*>(client);
   // A stream of another class can't tell, and counts as still connected.
   return base && base->HasPeerLeft();
}

void ProxyReqHandlerImpl::ClientReadCb(Stream*, Exception* error, int) {
   Functor<void> nextReader;
   Complete([&] {
      // Whoever has queued up owns the client's bytes from here on, so this handler must not read
      // any. The functor is invoked below, after the lock has been released.
      nextReader = _clientRead.End();
      if (!nextReader.IsNull()) return;
      if (error) return ClientReadFailed(*error);
      if (IsReading() || IsDroppingInput()) return ReadFromClient();
      // The bytes are left for the tunnel. No new wait is begun here, as it would end at once with
      // the same bytes still unread.
      if (_requestingState == AWAITING_TUNNEL && HasLeft(_clientStream.Get())) Stop();
   });
   if (!nextReader.IsNull()) nextReader.Invoke();
}

void ProxyReqHandlerImpl::ReadFromClient() {
   int count;
   try {
      count = _clientStream->Read(_buffer.Get() + _bufferFill, RelayBuffer::kSize - _bufferFill);
   } catch (Exception const& error) {
      return ClientReadFailed(error);
   }
   _bufferFill += count;
   // A count of 0 means that the client has ended its stream. It can't come from a lack of room,
   // because StartReadFromClient begins no wait with a full buffer.
   if (count > 0) return ServeRequests();

   if (_requestingState == BETWEEN_REQUESTS)
      TAVRIK_LOG(_logger, trivia, "The client closed the stream, not unexpectedly.");
   else if (IsReading())
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "The client closed the stream with a request not fully forwarded.");
   Stop();
}

void ProxyReqHandlerImpl::ClientReadFailed(Exception const& error) {
   if (_requestingState == BETWEEN_REQUESTS)
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Error reading from client while waiting for header: %1", &error);
   else if (IsReading())
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Error reading from client with a request not fully forwarded: %1", &error);
   Stop();
}

// Called after whatever may allow progress: bytes from the client, a finished write, a new
// connection or a relayed block. It takes steps until one has to wait, and then sees to it that
// the client is read again.
void ProxyReqHandlerImpl::ServeRequests() {
   while (TakeStep()) continue;
   if (!_pauseTimer && WaitsInVain()) AwaitPause();
   StartReadFromClient();
}

bool ProxyReqHandlerImpl::TakeStep() {
   if (_requestStart == _bufferFill) return false;
   switch (_requestingState) {
      case BETWEEN_REQUESTS:
         if (_activeForwarder && _activeForwarder->CountUnanswered() >= kMaxUnanswered)
            return false;
         return AccumulateHeader();
      case ACCUMULATING_REQUEST_HEADER:
         return AccumulateHeader();
      case AWAITING_REQUEST_DATA:
         return ForwardRequest();
      // The other states wait for an event from a forwarder, a timer or a write, so the bytes stay
      // in the buffer.
      default:
         return false;
   }
}

bool ProxyReqHandlerImpl::AccumulateHeader() {
   while (GetUnwritten().starts_with(kLineEnd)) _requestStart += kLineEnd.size();
   // Skipped blank lines may have moved the start past what was scanned.
   _scanPos = std::max(_scanPos, _requestStart);
   std::string_view head = GetUnwritten();
   // Blank lines alone are no request, so a client that closes after them isn't blamed for an
   // unfinished one.
   _requestingState = head.empty() ? BETWEEN_REQUESTS : ACCUMULATING_REQUEST_HEADER;

   size_t const seen = _scanPos - _requestStart;
   size_t const end = head.find(kHeadEnd, seen - std::min(seen, kHeadEnd.size() - 1));
   if (end != head.npos) head = head.substr(0, end + kHeadEnd.size());
   // Just behind the head, or behind all there is if its end hasn't come. With 500 bytes in the
   // buffer and a head of 120 at the start, this is 120, and the other 380 are left for the body
   // or the next request.
   _scanPos = _requestStart + int(head.size());

   // Tested before the end is acted on, so that a complete head with such a byte is refused too.
   // Bytes seen in earlier calls have passed already.
   if (HasBareLineBreak(head, seen) || head.find('\0', seen) != head.npos) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                 "Invalid Header: Bare line break or zero byte");
      QueueFinalErrorResponse(ResponseCode::BadRequest);
   } else if (end != head.npos) {
      ProcessHeader(head);
      return true;
   } else if (head.size() == RelayBuffer::kSize) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Single request header length exceeds buffer size...");
      QueueFinalErrorResponse(ResponseCode::BadRequest);
   } else if (_bufferFill == RelayBuffer::kSize && !head.empty()) {
      // Earlier requests take up the front of the full buffer. Moving a head that begins at 100 to
      // the start makes 100 bytes free; the ranges may overlap, hence memmove.
      std::memmove(_buffer.Get(), head.data(), head.size());
      _requestStart = 0;
      _scanPos = _bufferFill = int(head.size());
   }
   return false;
}

// The head, if that isn't written yet, and what there is of the body.
bool ProxyReqHandlerImpl::ForwardRequest() {
   int count = _bufferFill - _scanPos;
   if (_chunkDecoder.IsActive()) {
      count = _chunkDecoder.ProcessBuffer(_buffer.Get() + _scanPos, count);
   } else {
      // What exceeds the body belongs to the next request. If 1000 bytes are due and 380 are here,
      // 620 remain and the request goes on later; without a body the count is 0 and just the head
      // is written.
      count = int(std::min<int64_t>(count, _bytesToForward));
      _bytesToForward -= count;
   }
   if (count < 0) {
      TAVRIK_LOG(
         GetFaultLog(FaultOf::Client), warning,
         "Error reading from client with a request not fully forwarded: Chunk encoding corrupt");
      Stop();
      return false;
   }
   _scanPos += count;
   // Set before the write, which may fail at once and stop the handler; set afterwards it would
   // overwrite REQUESTING_STOPPED.
   _requestingState = FORWARDING_REQUEST;
   std::string_view const bytes = GetUnwritten().substr(0, _scanPos - _requestStart);
   // The extra reference keeps the forwarder alive, since a failure can make the handler drop it
   // during the call. If the write is still under way, the bytes stay where they are until
   // ServerWriteSucceeded.
   if (!Ref(_activeForwarder)->StartWriteToServer(bytes)) return false;
   ServerWriteSucceeded();
   return true;
}

void ProxyReqHandlerImpl::ServerWriteSucceeded() {
   TAVRIK_ASSERT(_requestingState == FORWARDING_REQUEST);
   _requestStart = _scanPos;
   if (_bytesToForward > 0 || _chunkDecoder.IsActive()) {
      _requestingState = AWAITING_REQUEST_DATA;
   } else {
      _requestingState = BETWEEN_REQUESTS;
      // The response, and then the next request, may have been faster than the write's completion.
      _pipelined = _scanPos < _bufferFill && _activeForwarder->CountUnanswered() > 0;
   }
}

Ref<Forwarder> ProxyReqHandlerImpl::FindForwarder(EndpointSpec* endpoint) const {
   auto const found = std::ranges::find(_forwarders, endpoint, &Forwarder::GetEndpoint);
   return found == _forwarders.end() ? nullptr : *found;
}

void ProxyReqHandlerImpl::SetNextForwarder(EndpointSpec* endpoint) {
   // One back end answers in the order of its requests, so another one can follow without waiting.
   if (_activeForwarder && _activeForwarder->GetEndpoint() == endpoint) return BeginForwarding();
   if (_activeForwarder && _pipelined) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Closing the client connection due to server change in a request pipeline.");
      return Stop();
   }
   _nextForwarder = FindForwarder(endpoint);
   if (!_nextForwarder)
      _nextForwarder = _forwarders.emplace_back(MakeRef<Forwarder>(*this, endpoint));
   // Forwarders write straight to the client, so only one may respond at a time. While a response
   // is owed the change waits for NothingIsOwed.
   _requestingState = AWAITING_SERVER_CHANGE;
   if (!IsResponseOwed()) ActivateNextForwarder();
}

// Whether another back end, a page or a tunnel is due behind a response without a recognizable end.
// A page can wait as long as the client itself waits for more of the response. What makes one due
// behind a 101 is no request.
bool ProxyReqHandlerImpl::WaitsInVain() const {
   if (!IsResponseOwed() || !_activeForwarder->HasLostTrack()) return false;
   return _requestingState == AWAITING_SERVER_CHANGE ||
          (!IsReading() && !_activeForwarder->DoesClientWait());
}

// What there is of the response is relayed, up to a pause. Then the connection ends.
void ProxyReqHandlerImpl::AwaitPause() {
   constexpr int64_t kPause = 1'000'000;
   // Cleared for each pause, so that PauseIsOver learns only of blocks relayed since the timer was
   // set.
   _hasServerSpoken = false;
   try {
      System::GetThreadPool()->ScheduleTimer(MakeFunctor(this, &ProxyReqHandlerImpl::PauseIsOver),
                                             kPause, _pauseTimer);
   } catch (Exception const&) {  // there is no pool any more
      Stop();
   }
}

void ProxyReqHandlerImpl::PauseIsOver() {
   Complete([this] {
      if (!WaitsInVain()) return;
      // A block still on its way to the client is no pause, however slowly the client takes it.
      bool const isRelaying = _activeForwarder->GetRespondingState() != RESPONSE_KNOWN_OWED;
      if (_hasServerSpoken || isRelaying) return AwaitPause();
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Closing the client connection due to %1 behind a response without a recognizable "
                 "end.",
                 _requestingState == AWAITING_SERVER_CHANGE ? "server change" : "a request");
      StopAfterAnswer();
   });
}

void ProxyReqHandlerImpl::ActivateNextForwarder() {
   // The old forwarder is blocked while it is still the active one; a late byte from it would
   // otherwise mix with the new one's response.
   if (_activeForwarder) _activeForwarder->BlockResponsesUntilNextWrite();
   // A local reference, because a connection that fails at once makes StopForwarders clear the
   // members and the list while StartConnectToServer is still running.
   Ref<Forwarder> const next = std::move(_nextForwarder);
   _activeForwarder = next;
   if (next->GetRespondingState() != NOT_CONNECTED_TO_SERVER) return BeginForwarding();
   _requestingState = ACTIVATING_FORWARDER;
   next->StartConnectToServer();
}

void ProxyReqHandlerImpl::BeginForwarding() {
   // The head is still in the buffer, and the next ForwardRequest writes it together with what
   // there is of the body.
   _requestingState = AWAITING_REQUEST_DATA;
   _activeForwarder->ExpectResponse(_isHead);
}

void ProxyReqHandlerImpl::RespondingStateChanged(Forwarder* forwarder) {
   // Others may lose their idle connections without any effect on the client.
   if (_activeForwarder != forwarder) return;
   switch (forwarder->GetRespondingState()) {
      case NOT_CONNECTED_TO_SERVER:
      case SERVER_FAILED:
         return StopAfterAnswer();
      case CONNECT_FAILED:
         return QueueFinalErrorResponse(ResponseCode::ServiceUnavailable);
      case NO_RESPONSE_KNOWN_OWED:
         return NothingIsOwed();
      case RESPONSE_KNOWN_OWED:
         _hasServerSpoken = true;
         return;
      default:
         return;
   }
}

void ProxyReqHandlerImpl::NothingIsOwed() {
   switch (_requestingState) {
      case AWAITING_SERVER_CHANGE:
         return ActivateNextForwarder();
      case ACTIVATING_FORWARDER:
         if (_forwarders.size() == 1) {
            _clientStream->SetReadTimeout(-1);
            _clientStream->SetWriteTimeout(-1);
         }
         return BeginForwarding();
      case FINAL_ERROR_QUEUED:
      case FINAL_REDIRECT_QUEUED:
         return SendFinalResponse();
      case AWAITING_TUNNEL:
         return HandOverToTunnel();
      default:
         return;
   }
}

void ProxyReqHandlerImpl::StopForwarders() {
   // Cleared first, so that RespondingStateChanged ignores the changes that the stops below
   // report. The list is moved out as well, and the loop holds the last references it needs.
   _activeForwarder = _nextForwarder = nullptr;
   for (Ref<Forwarder> const& forwarder : std::exchange(_forwarders, {})) forwarder->Stop();
}

void ProxyReqHandlerImpl::Stop() {
   _requestingState = REQUESTING_STOPPED;
   StopForwarders();
   _clientStream->Close();
}

// The client may still be sending, and must not lose what it has been sent.
void ProxyReqHandlerImpl::StopAfterAnswer() {
   _requestingState = REQUESTING_STOPPED;
   StopForwarders();
   // An outstanding wait can't be withdrawn, so the close may have to queue until ClientReadCb
   // runs.
   _clientRead.Then(CloseAfterAnswerAndRead(_clientStream));
}

void ProxyReqHandlerImpl::HandOverToTunnel() {
   _requestingState = REQUESTING_STOPPED;
   StopForwarders();
   // Tested here because Then would invoke the functor at once if no wait were outstanding. The
   // tunnel is told before it starts, as it must not read while the old wait lasts.
   if (_clientRead.IsOutstanding()) _clientRead.Then(_tunnelHandler->AwaitClientRead());
   _tunnelHandler->HandleStream();
}

void ProxyReqHandlerImpl::QueueFinalResponse(std::string const& response) {
   // A member, since it may have to wait for owed responses and its bytes must last until
   // FinalWriteCb.
   _finalResponse = response;
   if (!IsResponseOwed()) SendFinalResponse();
}

void ProxyReqHandlerImpl::SendFinalResponse() {
   // Stopped first, so that no relay writes to the client in between.
   StopForwarders();
   try {
      _clientStream->AsyncWrite(_finalResponse.data(), int(_finalResponse.size()),
                                MakeFunctor(this, &ProxyReqHandlerImpl::FinalWriteCb));
      TAVRIK_LOG(_logger, trivia, "Sent last response to client:\n%1", LoggedHead(_finalResponse));
   } catch (Exception const& error) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Failed to write last response to client:\n%1", &error);
      Stop();
   }
}

void ProxyReqHandlerImpl::FinalWriteCb(Stream*, Exception* error) {
   Complete([&] {
      if (!error) return StopAfterAnswer();
      TAVRIK_LOG(GetFaultLog(FaultOf::Client), warning,
                 "Failed to write error response or redirect to client: %1", error);
      Stop();
   });
}

}
