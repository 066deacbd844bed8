#include <algorithm>
#include <cctype>

#include <tavrik/http/url.h>
#include <tavrik/system/hostIdentity.h>

#include "http/http/headText.h"
#include "http/httpSvc/servedFiles.h"
#include "main/logger/loggedText.h"
#include "proxy/proxyReqHandlerImpl.h"
#include "proxy/requestText.h"
#include "proxy/simpleResponse.h"
#include "system/stream/typedBindingInfo.h"

// Where a request goes, once its head is there.
namespace Tavrik::Http {

static bool IsRouted(std::string_view method) {
   return method == "GET" || method == "POST" || method == "HEAD" || method == "PUT" ||
          method == "DELETE" || method == "CONNECT";
}

void ProxyReqHandlerImpl::ProcessHeader(std::string_view head) {
   TAVRIK_LOG(_logger, trivia, "Request header:\n%1", LoggedHead(head));
   std::string_view const line = head.substr(0, head.find('\r'));
   size_t const blank = line.find(' '), protocol = line.rfind(" HTTP");
   std::string_view const method = line.substr(0, blank);
   if (blank != line.npos && !IsRouted(method)) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                 method == "OPTIONS" || method == "TRACE"
                    ? "Method %1 in HTTP request header not implemented"
                    : "Method %1 in HTTP request header is unrecognized",
                 LoggedText(std::string(method)));
      return QueueFinalErrorResponse(ResponseCode::NotImplemented);
   }
   if (protocol == line.npos || protocol <= blank + 1) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Request), info, "First line of request is ill formed");
      return QueueFinalErrorResponse(ResponseCode::BadRequest);
   }

   std::string const path(line.substr(blank + 1, protocol - blank - 1));
   Ref<EndpointSpec> const endpoint = FindEndpoint(path);
   if (!endpoint || (endpoint->redirect && Redirect(*endpoint, path, head))) return;

   auto* const tunnel = dynamic_cast<TunnelSpec*>(endpoint.Get());
   if ((method == "CONNECT") != (tunnel != nullptr)) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                 tunnel ? "Only HTTP CONNECT method is allowed for URI %1\n"
                        : "HTTP CONNECT method is not allowed for URI %1\n",
                 LoggedText(path));
      QueueFinalErrorResponse(ResponseCode::MethodNotAllowed);
   } else if (tunnel) {
      _tunnelHandler = MakeRef<TunnelHandlerImpl>(_logger.Get(), _clientStream.Get(), tunnel);
      _requestingState = AWAITING_TUNNEL;
      if (!IsResponseOwed()) HandOverToTunnel();
   } else if (FindEndOfRequest(head)) {
      _isHead = method == "HEAD";
      SetNextForwarder(endpoint.Get());
   }
}

// Null when the request has been refused.
Ref<EndpointSpec> ProxyReqHandlerImpl::FindEndpoint(std::string const& path) {
   Ref<EndpointSpec> endpoint;
   _proxySvc->LookupEndpoint(path, false, endpoint);
   if (!endpoint) {
      TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                 "URL namespace %1 does not match any server namespace", LoggedText(path));
      QueueFinalErrorResponse(ResponseCode::NotFound);
      return nullptr;
   }
   if (!MayLeave(*endpoint, path)) return endpoint;
   TAVRIK_LOG(GetFaultLog(FaultOf::Request), info, "URL %1 leads out of its namespace",
              LoggedText(path));
   QueueFinalErrorResponse(ResponseCode::BadRequest);
   return nullptr;
}

static bool HasBrokenEscape(std::string_view path) {
   auto const isDigit = [&](size_t i) {
      return i < path.size() && std::isxdigit(uint8_t(path[i]));
   };
   for (size_t i = 0; (i = path.find('%', i)) != path.npos; i += 3)
      if (!isDigit(i + 1) || !isDigit(i + 2)) return true;
   return false;
}

// Whether back ends may disagree on which segments a path has.
static bool IsAmbiguous(std::string_view sent, std::string_view decoded) {
   return sent.find_first_of("#; \t") != sent.npos || decoded.find('\\') != decoded.npos ||
          decoded.find("//") != decoded.npos ||
          std::ranges::count(sent, '/') != std::ranges::count(decoded, '/');
}

// Whether a back end may find something outside of the endpoint's namespace. Nobody knows all that
// back ends make of a path: with "..", only one passes that they can read in a single way.
bool ProxyReqHandlerImpl::MayLeave(EndpointSpec const& endpoint, std::string_view url) {
   std::string_view const path = url.substr(0, url.find('?'));
   if (HasBrokenEscape(path)) return true;
   std::string const decoded = URLPathDecode(path);
   if (decoded.find("/..") == decoded.npos && decoded.find("\\..") == decoded.npos) return false;
   if (IsAmbiguous(path, decoded)) return true;
   Ref<EndpointSpec> reached;
   _proxySvc->LookupEndpoint(Normalize(decoded).path, false, reached);
   return reached.Get() != &endpoint;
}

// False when the request has been refused.
bool ProxyReqHandlerImpl::FindEndOfRequest(std::string_view head) {
   HeadFraming const framing = ScanRequestHead(head);
   if (framing.isUnclear) {
      std::string const length(FindFieldInHead(head, "Content-Length").value_or("0"));
      if (length.empty() || length.find_first_not_of("0123456789") != length.npos ||
          (framing.fault && framing.coding == HeadFraming::Coding::None))
         TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                    "Invalid Header: Invalid content length: %1", LoggedText(length));
      else
         TAVRIK_LOG(GetFaultLog(FaultOf::Request), info,
                    "Invalid Header: The end of the request is unclear");
      QueueFinalErrorResponse(ResponseCode::BadRequest);
      return false;
   }
   _bytesToForward = std::max<int64_t>(framing.length, 0);
   if (framing.IsChunked()) _chunkDecoder.NewChunkStreamStarted();
   return true;
}

// False when the request is to be served all the same.
bool ProxyReqHandlerImpl::Redirect(EndpointSpec const& endpoint, std::string const& path,
                                   std::string_view head) {
   if (auto const* server = dynamic_cast<ServerRedirectSpec const*>(&endpoint)) {
      std::string const host = server->host.empty() ? GetHostFromHeader(head) : server->host;
      if (host.empty()) {
         TAVRIK_LOG(GetFaultLog(FaultOf::Request), info, "No host to redirect %1 to",
                    LoggedText(path));
         QueueFinalErrorResponse(ResponseCode::BadRequest);
      } else {
         char const* const format = server->secure ? "https://%1:%2%3" : "http://%1:%2%3";
         QueueFinalRedirect(server->redirectType,
                            MessageFormatter::ASPrint(format, host, server->port, path));
      }
      return true;
   }
   try {
      if (!_proxySvc->IsLocalRedirectEnabled() && IsClientLocal()) return false;
      QueueFinalHttpsRedirect(path, GetHostFromHeader(head));
   } catch (Exception const& error) {  // the client has left, and its addresses with it
      TAVRIK_LOG(_logger, verbose, "Client stream write failed: %1", error.what());
      Stop();
   }
   return true;
}

bool ProxyReqHandlerImpl::IsClientLocal() {
   Ref<System::TCPBindingInfo> local, peer;
   return System::GetBindingInfo(_clientStream.Get(), local, peer) &&
          local->GetAddress() == peer->GetAddress();
}

void ProxyReqHandlerImpl::QueueFinalHttpsRedirect(std::string const& path, std::string host) {
   if (host.empty()) host = System::GetHostName();
   if (Ref<System::TCPBindingInfo> local, peer;
       host.empty() && System::GetBindingInfo(_clientStream.Get(), local, peer))
      host = local->GetAddress();
   int const port = _proxySvc->GetProxySSLPort();
   QueueFinalRedirect(ServerRedirectSpec::MOVED_PERMANENTLY,
                      port == 443 ? MessageFormatter::ASPrint("https://%1%2", host, path)
                                  : MessageFormatter::ASPrint("https://%1:%2%3", host, port, path));
}

void ProxyReqHandlerImpl::QueueFinalRedirect(ServerRedirectSpec::RedirectType type,
                                             std::string const& location) {
   TAVRIK_ASSERT(_requestingState == ACCUMULATING_REQUEST_HEADER);
   if (type != ServerRedirectSpec::MOVED_PERMANENTLY && type != ServerRedirectSpec::FOUND)
      TAVRIK_NOT_REACHED();
   // A folded Host would end the field, and what follows would be the client's own.
   if (!FitsOneLine(location)) return QueueFinalErrorResponse(ResponseCode::BadRequest);
   _requestingState = FINAL_REDIRECT_QUEUED;
   QueueFinalResponse(FormatFinalResponse(GetResponseCodeInfo(type), location));
   TAVRIK_LOG(_logger, trivia, "Sent redirect:\n%1", LoggedHead(_finalResponse));
}

void ProxyReqHandlerImpl::QueueFinalErrorResponse(ResponseCode::Info const& code) {
   TAVRIK_ASSERT(_requestingState == ACCUMULATING_REQUEST_HEADER ||
                 _requestingState == ACTIVATING_FORWARDER);
   _requestingState = FINAL_ERROR_QUEUED;
   QueueFinalResponse(FormatFinalResponse(code));
}

}
