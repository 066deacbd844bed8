#include <netinet/in.h>
#include <netinet/tcp.h>
#include <strings.h>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/connect/lineChannel.h"
#include "lib/connect/sockets.h"
#include "lib/connect/transports.h"
#include "main/logger/loggedText.h"
#include "posix/socket/socketUtil.h"

namespace Tavrik::Connect {

namespace {

constexpr size_t kMaxProxyLine = 4093;

// Takes as long as the system tries.
bool ConnectTo(int socket, addrinfo const& address) {
   if (connect(socket, address.ai_addr, address.ai_addrlen) == 0) return true;
   if (errno != EINPROGRESS || !Await(socket, POLLOUT, System::kNoDeadline)) return false;
   int error;
   socklen_t size = sizeof error;
   if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0) return false;
   errno = error;
   return error == 0;
}

bool CnxOpenTCPSocket(CnxConnection& cnx, char const* host, int port) {
   Ref<System::IpAddresses> addresses;
   if (int const error = System::FindAddresses(host, port, 0, addresses)) {
      return CnxSetError(cnx, CnxErrorNetwork, "Host address lookup for server %s failed: %s", host,
                         gai_strerror(error));
   }
   for (addrinfo const* address = addresses->head; address; address = address->ai_next) {
      Descriptor opened(
         socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
      if (!opened.IsOpen()) {
         Log("Cannot open TCP stream socket for address family %d: %s", address->ai_family,
             Err_ErrString());
      } else if (!ConnectTo(opened.Get(), *address)) {
         char const* const reason = Err_ErrString();
         Log("Cannot connect to server %s:%d: %s", LoggedText(host).c_str(), port, reason);
      } else {
         // A command follows the end of a handshake, and must not wait for its acknowledgement.
         SwitchOn(opened.Get(), IPPROTO_TCP, TCP_NODELAY);
         SwitchOn(opened.Get(), SOL_SOCKET, SO_KEEPALIVE);
         BeginExchange(cnx, std::move(opened));
         return true;
      }
   }
   return CnxSetError(cnx, CnxErrorNetwork, "Failed to connect to server %s:%d", host, port);
}

bool EndsWithOneOf(std::string const& host, std::string_view list) {
   constexpr char kBlanks[] = " \t\n\v\f\r";
   while (!list.empty()) {
      std::string_view end = list.substr(0, list.find(','));
      list.remove_prefix(std::min(end.size() + 1, list.size()));
      end.remove_prefix(std::min(end.find_first_not_of(kBlanks), end.size()));
      end = end.substr(0, end.find_last_not_of(kBlanks) + 1);
      if (!end.empty() && end.size() <= host.size() &&
          strncasecmp(host.c_str() + host.size() - end.size(), end.data(), end.size()) == 0)
         return true;
   }
   return false;
}

// Returns what is wrong with the line, or null.
char const* CnxAuthdParseHTTPStatusLine(std::string_view line, int& status, std::string& reason) {
   if (!line.starts_with("HTTP/")) return "Response status line did not begin with 'HTTP/'.";
   size_t const space = line.find(' ');
   if (space == line.npos) return "Premature end of status line while getting version number.";
   line.remove_prefix(space + 1);
   if (line.size() < 4) return "Premature end of status line while getting status code.";
   if (line.find_first_not_of("0123456789") != 3 || line[3] != ' ')
      return "Invalid data read while getting status code.";
   status = ParseNumber(line.data());
   reason = line.substr(4, line.find_last_not_of('\r') - 3);
   return nullptr;
}

bool RequestTunnel(CnxConnection& cnx, std::string const& name, int port) {
   bool const isBareIpv6 = name.find(':') != name.npos && !name.starts_with('[');
   std::string const host = isBareIpv6 ? '[' + name + ']' : name;
   std::string const request = "CONNECT " + host + ':' + std::to_string(port) + " HTTP/1.1";
   std::string const field = "Host: " + host;
   if (request.size() + field.size() + 4 > kMaxCommand)
      return Fail(cnx, CnxErrorInvalidArgument, "Command too long");
   if (CnxAuthdProtoWriteCommand(cnx, {{request}, {field}, {}})) return true;
   if (cnx.errorCode == CnxErrorInvalidArgument) return false;
   return Fail(cnx, CnxErrorHttpProxy, "Could not establish a tunnel through proxy.");
}

bool ReadProxyAnswer(CnxConnection& cnx, HttpProxy const& proxy) {
   int64_t const deadline = System::DeadlineAfter(kReplyMicroseconds);
   Lib::Secret line;
   if (!CnxAuthdReadStringCRLF(cnx, kMaxProxyLine, deadline, line))
      return Fail(cnx, CnxErrorHttpProxy, "Invalid response from proxy while requesting tunnel.");
   int status = 0;
   std::string reason;
   if (char const* const fault = CnxAuthdParseHTTPStatusLine(line.View(), status, reason))
      return Fail(cnx, CnxErrorHttpProxy, "%s", fault);
   if (status / 100 != 2) {
      return Fail(cnx, CnxErrorHttpProxy, "Failed to connect to proxy %s:%d.  Error %d: %s.",
                  proxy.host->c_str(), proxy.port, status, reason.c_str());
   }
   for (int count = 1; count < kMaxReplyLines; ++count) {
      if (!CnxAuthdReadStringCRLF(cnx, kMaxProxyLine, deadline, line)) break;
      if (line.empty()) return true;
   }
   return Fail(cnx, CnxErrorHttpProxy, "Tunnel connection was closed unexpectedly.");
}

}

bool CnxAuthdConnectRemote(ConnectParams const& params, CnxConnection& cnx) {
   if (!params.host || !params.proxy || EndsWithOneOf(*params.host, params.proxy->exceptions))
      return CnxOpenTCPSocket(cnx, params.HostName(), params.port);

   HttpProxy const& proxy = *params.proxy;
   if (!proxy.host) return CnxSetError(cnx, CnxErrorHttpProxy, "Proxy host not specified.");
   if (proxy.port == 0) return CnxSetError(cnx, CnxErrorHttpProxy, "Proxy port not specified.");
   if (!CnxOpenTCPSocket(cnx, proxy.host->c_str(), proxy.port))
      return CnxSetError(cnx, CnxErrorHttpProxy, "Could not establish a connection to the proxy.");
   return RequestTunnel(cnx, *params.host, params.port) && ReadProxyAnswer(cnx, proxy);
}

}
