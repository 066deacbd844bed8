#include "proxy/tunnelHandlerImpl.h"

#include <tavrik/system/clock.h>
#include <tavrik/system/threadPool.h>

#include "http/http/closeAfterAnswer.h"
#include "proxy/simpleResponse.h"
#include "system/log/lineLimit.h"
#include "system/stream/streamBase.h"
#include "system/time/deadline.h"

namespace Tavrik::Http {

using System::Guard;
using System::Stream;

// Once one side has ended. The longer time is for a peer that is still taking what was sent to it.
static constexpr int64_t kPatience = 1'000'000, kLongestPatience = 45'000'000;

// What a direction logs at its end.
struct TunnelHandlerImpl::Texts {
   char const* closed;
   char const* failed[4];  // by Relay::Step
};

class TunnelHandlerImpl::Direction : public Relay {
public:
   static constexpr Texts kFromClient = {
      "The client has closed the connection to the tunnel.",
      {"Error on starting read from client: %1", "Error on read from client: %1",
       "Error starting write to server: %1", "Error on write to server: %1"}};
   static constexpr Texts kFromServer = {
      "The server has closed the connection to the tunnel.",
      {"Error on starting read from server: %1", "Error on read from server: %1",
       "Error starting write to client: %1", "Error on write to client: %1"}};

   Direction(TunnelHandlerImpl& tunnel, Texts const& texts)
      : Relay(tunnel), _tunnel(tunnel), _texts(texts) {}

private:
   void SourceEnded() override {
      TAVRIK_LOG(_tunnel._logger, trivia, _texts.closed);
      _tunnel.SideEnded(*this);
   }

   void Failed(Step step, Exception const& error) override {
      if (!_tunnel._deadline)
         TAVRIK_LOG(_tunnel.GetFaultLog(), warning, _texts.failed[int(step)], error.what());
      if (step == Step::StartWrite || step == Step::Write)
         _tunnel.LimitTime();  // the sink may have said something before, such as an answer
      else
         _tunnel.SideEnded(*this);
   }

   void CloseAll() override { _tunnel.CloseStreams(); }

   TunnelHandlerImpl& _tunnel;
   Texts const& _texts;
};

TunnelHandlerImpl::TunnelHandlerImpl(Service::Logger* parent, Stream* client, TunnelSpec* spec)
   : _client(client),
     _backEnd(*spec),
     _fromClient(MakeRef<Direction>(*this, Direction::kFromClient)),
     _fromServer(MakeRef<Direction>(*this, Direction::kFromServer)) {
   parent->CreateLogger(parent->GetSubsystemName() + " Tunnel", _logger);
   TAVRIK_LOG(_logger, trivia, "Switching to tunnel on %1", _client);
}

Service::Logger* TunnelHandlerImpl::GetFaultLog() const {
   static constinit System::KindLimit limit;
   return limit.IsDue(_backEnd.GetKind()) ? _logger.Get() : nullptr;
}

TunnelHandlerImpl::~TunnelHandlerImpl() {
   TAVRIK_LOG(_logger, trivia, "Closed");
}

Functor<void> TunnelHandlerImpl::AwaitClientRead() {
   _clientRead.Begin();
   return MakeFunctor(this, &TunnelHandlerImpl::ClientReadEnded);
}

void TunnelHandlerImpl::ClientReadEnded() {
   Guard guard(*this);
   if (Functor<void> const next = _clientRead.End(); !next.IsNull()) next.Invoke();
}

void TunnelHandlerImpl::HandleStream() {
   try {
      _backEnd.AsyncConnect(_server, MakeFunctor(this, &TunnelHandlerImpl::Connected));
   } catch (Exception const& error) {
      TAVRIK_LOG(GetFaultLog(), warning,
                 _backEnd.IsNamedPipe() ? "Error connecting tunnel on named pipe %1: %2"
                                        : "Error connecting tunnel on TCP socket to %1:%2",
                 _backEnd.GetAddress(), error.what());
      RejectConnectRequest();
   }
}

void TunnelHandlerImpl::Connected(Exception* error) {
   if (!error) return AcceptConnectRequest();
   TAVRIK_LOG(GetFaultLog(), warning,
              _backEnd.IsNamedPipe() ? "Error connecting tunnel on named pipe: %1"
                                     : "Error connecting tunnel on TCP socket: %1",
              error->what());
   RejectConnectRequest();
}

void TunnelHandlerImpl::AcceptConnectRequest() {
   _answer = FormatConnectAccepted();
   try {
      _client->AsyncWrite(_answer.data(), int(_answer.size()),
                          MakeFunctor(this, &TunnelHandlerImpl::OkResponseSent));
   } catch (Exception const& error) {
      TAVRIK_LOG(GetFaultLog(), warning, "Error sending OK response to CONNECT: %1", error.what());
      _client->Close();
   }
}

void TunnelHandlerImpl::RejectConnectRequest() {
   _answer = FormatFinalResponse(ResponseCode::ServiceUnavailable);
   try {
      _client->AsyncWrite(_answer.data(), int(_answer.size()),
                          MakeFunctor(this, &TunnelHandlerImpl::ErrorResponseSent));
   } catch (Exception const& error) {
      TAVRIK_LOG(GetFaultLog(), warning, "Error sending error response to CONNECT: %1",
                 error.what());
      _client->Close();
   }
}

void TunnelHandlerImpl::OkResponseSent(Stream*, Exception* error) {
   Guard guard(*this);
   if (error) {
      TAVRIK_LOG(GetFaultLog(), warning, "Error sending OK response to client: %1", error->what());
      return CloseStreams();
   }
   _client->SetReadTimeout(-1);
   _client->SetWriteTimeout(-1);
   _clientRead.Then([this] {
      if (!_isClosed)
         _fromClient->StartRelay(_client.Get(), _hasSideEnded ? nullptr : _server.Get());
   });
   if (!_isClosed) _fromServer->StartRelay(_server.Get(), _client.Get());
}

void TunnelHandlerImpl::ErrorResponseSent(Stream*, Exception* error) {
   if (error)
      TAVRIK_LOG(GetFaultLog(), warning, "Error sending error response to client: %1",
                 error->what());
   Guard guard(*this);
   _clientRead.Then(CloseAfterAnswerAndRead(_client));
}

// There is no half-close: the side that has ended gets nothing more. The other one does get what
// has been sent to it, whatever it says meanwhile: closing over unread input would lose the rest.
void TunnelHandlerImpl::SideEnded(Relay const& source) {
   bool const isClient = &source == _fromClient.Get();
   auto* const other = dynamic_cast<System::StreamBase*>((isClient ? _server : _client).Get());
   if (_hasSideEnded || !other) return CloseStreams();
   _hasSideEnded = true;
   (isClient ? _client : _server)->Close();
   other->EndOutput();
   (isClient ? _fromServer : _fromClient)->DropRest();
   LimitTime();
}

void TunnelHandlerImpl::LimitTime() {
   if (_deadline) return;
   _deadline = System::DeadlineAfter(kLongestPatience);
   StartTimer();
}

void TunnelHandlerImpl::StartTimer() {
   try {
      System::GetThreadPool()->ScheduleTimer(MakeFunctor(this, &TunnelHandlerImpl::TimeIsOver),
                                             kPatience, _timer);
   } catch (Exception const&) {  // there is no pool any more to wait for the peers
      CloseStreams();
   }
}

static bool HasUnsent(Ref<Stream> const& stream) {
   auto* const base = dynamic_cast<System::StreamBase*>(stream.Get());
   return base && base->CountUnsent() > 0;
}

void TunnelHandlerImpl::TimeIsOver() {
   Guard guard(*this);
   if (_isClosed) return;
   bool const isInTime = System::GetMonotonicTime() < _deadline;
   if (isInTime && (HasUnsent(_client) || HasUnsent(_server))) return StartTimer();
   CloseStreams();
}

void TunnelHandlerImpl::CloseStreams() {
   _isClosed = true;
   if (_timer) _timer->Cancel();
   _fromClient->StopRelay();
   _fromServer->StopRelay();
   _client->Close();
   _server->Close();
}

}
