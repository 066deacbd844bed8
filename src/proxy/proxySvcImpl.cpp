#include "proxy/proxySvcImpl.h"

#include <tavrik/service/app.h>
#include <tavrik/ssl/sslException.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "proxy/proxyReqHandlerImpl.h"
#include "ssl/handshakes.h"
#include "system/stream/streamBase.h"
#include "system/stream/typedBindingInfo.h"

namespace Tavrik::Http {

using System::ReadGuard;
using System::Stream;
using System::WriteGuard;

void CreateReverseHttpProxy(Service::Logger* logger, System::ServerSocket* socket,
                            Ssl::SSLContext* sslContext, int proxySSLPort, Ref<ProxySvc>& result) {
   result = MakeRef<ProxySvcImpl>(socket, sslContext, proxySSLPort, logger);
}

static Ref<Service::Config::View> GetSettings(char const* path) {
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetView(path, view);
   return view;
}

ProxySvcImpl::ProxySvcImpl(System::ServerSocket* socket, Ssl::SSLContext* sslContext,
                           int proxySSLPort, Service::Logger* logger)
   : _logger(logger ? logger : Service::GetDefaultLogger()),
     _proxySSLPort(proxySSLPort),
     _socket(socket) {
   Ref<Service::Config::View> const settings = GetSettings("tavrik/http");
   auto const readTime = [&](char const* key, int milliseconds, char const* line) {
      if (settings->Get(key, &milliseconds))
         TAVRIK_LOG(_logger, info, line, milliseconds, milliseconds < 0 ? "disabled" : "ms");
      return milliseconds * int64_t{1000};
   };
   _readTimeout = readTime("readTimeoutMs", 45000, "Setting read-timeout to %1 %2");
   _writeTimeout = readTime("writeTimeoutMs", 45000, "Setting write-timeout to %1 %2");
   _blacklist = MakeRef<PeerBlacklist>(
      _logger.Get(), readTime("blacklistPeriodMs", 3000, "Setting blacklist period to %1 %2"));
   if (sslContext) SetUpTls(sslContext);
}

void ProxySvcImpl::SetUpTls(Ssl::SSLContext* sslContext) {
   Ref<Service::Config::View> const settings = GetSettings("tavrik/ssl");
   bool usesPool = true;
   settings->Get("useSSLCtxPool", &usesPool);
   TAVRIK_LOG(_logger, info, "tavrik/ssl/useSSLCtxPool: %1", usesPool);
   if (usesPool)
      _sslContextPool =
         MakeRef<SSLContextPool>(sslContext->GetKeyStore(), sslContext->GetSupportedVersion());
   else
      _sslContext = sslContext;

   bool serializes = !usesPool;
   settings->Get("serializeServerHandshake", &serializes);
   TAVRIK_LOG(_logger, info, "tavrik/ssl/serializeServerHandshake: %1", serializes);
   if (serializes) System::GetSystemFactory()->CreateSimpleMutex(_handshakeMutex);
}

std::string ProxySvcImpl::ToString() {
   Ref<System::ServerSocket> socket;
   {
      ReadGuard guard(*this);
      socket = _socket;
   }
   return "ProxySvcImpl( _socket = " + (socket ? socket->ToString() : "none") + ")";
}

void ProxySvcImpl::Start() {
   TAVRIK_LOG(_logger, info, "Proxy: Starting new Proxy service");
   ReadGuard guard(*this);
   if (!_socket) throw InvalidStateException();
   _socket->AsyncAccept(MakeFunctor(this, &ProxySvcImpl::AcceptHttpConn));
}

void ProxySvcImpl::Stop() {
   Ref<System::ServerSocket> socket;
   {
      WriteGuard guard(*this);
      socket.Swap(_socket);
   }
   if (socket) socket->Close();
   TAVRIK_LOG(_logger, info, "Stopped Proxy service");
}

void ProxySvcImpl::SetLocalRedirectPolicy(bool enabled) {
   if (IsSSLEnabled()) throw NotSupportedException();
   WriteGuard guard(*this);
   _redirectsLocalClients = enabled;
}

bool ProxySvcImpl::IsLocalRedirectEnabled() {
   ReadGuard guard(*this);
   return _redirectsLocalClients;
}

static std::string KeyOf(std::string const& urlNamespace) {
   return urlNamespace.ends_with('/') ? urlNamespace : urlNamespace + '/';
}

void ProxySvcImpl::AddEndpoint(EndpointSpec* spec) {
   TAVRIK_ASSERT(spec);
   Ref<EndpointSpec> const held(spec);
   std::string const key = KeyOf(spec->urlNamespace);
   bool isNew;
   {
      WriteGuard guard(*this);
      isNew = _endpoints.try_emplace(key, held).second;
   }
   if (!isNew) {
      TAVRIK_LOG(_logger, info, "Entry matching %1 already exists. ", key);
      throw AlreadyExistsException();
   }
   TAVRIK_LOG(_logger, trivia, "Added EndpointSpec %1 to proxy %2.", held, ToString());
}

void ProxySvcImpl::RemoveEndpoint(std::string const& urlNamespace) {
   decltype(_endpoints)::node_type removed;
   {
      WriteGuard guard(*this);
      removed = _endpoints.extract(KeyOf(urlNamespace));
   }
   if (!removed) {
      TAVRIK_LOG(_logger, info, "No service matching namespace \"%1\" was found.", urlNamespace);
      throw NotFoundException();
   }
   TAVRIK_LOG(_logger, trivia, "Removed EndpointSpec %1 from proxy %2.", removed.mapped(),
              ToString());
}

void ProxySvcImpl::GetEndpointList(RefList<EndpointSpec>& list) {
   ReadGuard guard(*this);
   for (auto const& [key, spec] : _endpoints) list.push_back(spec);
}

// The candidates are the prefixes that end with "/", the shortest first.
void ProxySvcImpl::LookupEndpoint(std::string const& url, bool exact, Ref<EndpointSpec>& endpoint) {
   std::string const whole = KeyOf(url);
   endpoint.Reset();
   ReadGuard guard(*this);
   for (size_t slash = exact ? whole.size() - 1 : whole.find('/'); slash != whole.npos;
        slash = whole.find('/', slash + 1)) {
      std::string_view const prefix(whole.data(), slash + 1);
      auto const next = _endpoints.lower_bound(prefix);
      if (next == _endpoints.end() || !next->first.starts_with(prefix)) break;
      if (next->first.size() == prefix.size()) endpoint = next->second;
   }
}

void ProxySvcImpl::StartAccept() {
   ReadGuard guard(*this);
   if (_socket) _socket->AsyncAccept(MakeFunctor(this, &ProxySvcImpl::AcceptHttpConn));
}

void ProxySvcImpl::LogAcceptFailure(std::exception const& error) {
   TAVRIK_LOG(_logger, warning, "Accept on client connection failed: %1", error.what());
}

void ProxySvcImpl::AcceptHttpConn(System::ServerSocket*, Exception* error, Stream* stream) {
   if (!dynamic_cast<CanceledException*>(error)) ContinueAccepting();
   if (error)
      ReportAcceptFailure(*error);
   else if (IsSSLEnabled())
      StartHandshake(stream);
   else
      AddRequestHandler(stream);
}

// Empty when the stream isn't TCP, or has lost its peer already.
static std::string GetPeerAddress(Stream* stream) {
   Ref<System::TCPBindingInfo> local, peer;
   try {
      System::GetBindingInfo(stream, local, peer);
   } catch (NotInitializedException const&) {
   } catch (SystemException const&) {
   }
   return peer ? peer->GetAddress() : "";
}

void ProxySvcImpl::StartHandshake(Stream* stream) {
   std::string const peerAddress = GetPeerAddress(stream);
   if (_blacklist->CloseIfBlacklisted(stream, peerAddress)) return;
   std::string const streamText = stream->ToString();
   auto const done = [self = Ref(this), streamText, peerAddress](Stream* secure, Exception* error) {
      if (error)
         self->HandshakeFailed(*error, streamText, peerAddress);
      else
         self->AddRequestHandler(secure);
   };
   try {
      Ref<Ssl::SSLStream> secure;
      // The lease ends before the client is waited for.
      CtxLease(_sslContextPool.Get(), _sslContext.Get()).Get()->CreateSSLStream(stream, secure);
      Ssl::AsyncServerHandshake(secure.Get(), _handshakeMutex.Get(), done);
   } catch (Exception const& error) {
      HandshakeFailed(error, streamText, peerAddress);
   }
}

void ProxySvcImpl::HandshakeFailed(Exception const& error, std::string const& streamText,
                                   std::string const& peerAddress) {
   bool const isTimeout = dynamic_cast<Ssl::SSLHandshakeTimeoutException const*>(&error);
   if (isTimeout) _blacklist->Blacklist(peerAddress);
   if (!_handshakeLines.IsDue()) return;
   if (isTimeout) {
      TAVRIK_LOG(_logger, warning,
                 "SSL Handshake timedout for stream %1, blacklisting it for %2 ms", peerAddress,
                 _blacklist->GetPeriod() / 1000);
   } else {
      TAVRIK_LOG(_logger, warning, "SSL Handshake failed for stream %1, error=%2", streamText,
                 error.what());
   }
}

void ProxySvcImpl::AddRequestHandler(Stream* stream) {
   try {
      stream->SetReadTimeout(_readTimeout);
      stream->SetWriteTimeout(_writeTimeout);
      // A response may come from its back end in several small pieces.
      if (auto* const base = dynamic_cast<System::StreamBase*>(stream)) base->SendWithoutDelay();
      MakeRef<ProxyReqHandlerImpl>(_logger.Get(), stream, this)->HandleStream();
   } catch (Exception const& error) {
      ReportAcceptFailure(error);
   }
}

}
