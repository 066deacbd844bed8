/*
 * Gathers the small socket operations: closing, options, blocking mode, accepting, probing for
 * IPv4 and IPv6, and turning addresses into text or host names into addresses. Ways of failing
 * differ: setting an option or a flag throws, describing a socket returns a substitute text,
 * AcceptNoThrow hands the exception back, and FindAddresses returns the resolver's number, which
 * ResolveIPAddress turns into an exception. A list from the resolver ends up in an IpAddresses,
 * which frees it.
 */
#include "posix/socket/socketUtil.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <cstdlib>

#include <tavrik/finally.h>
#include <tavrik/formatter.h>
#include <tavrik/system/systemException.h>

#include "posix/descriptor.h"
#include "posix/socket/tcpLog.h"

namespace Tavrik::System {

void DefaultCloseFn(int descriptor) {
   if (descriptor == -1) return;
   // Logged first, because after close() another thread may already have been given the same
   // number.
   TAVRIK_LOG(GetTCPLog(), info, "close(%1)", descriptor);
   close(descriptor);
}

void Socket::Close() {
   if (fd == -1) return;
   // Both fields are emptied before the function runs, so a second Close finds -1 and does
   // nothing.
   Functor<void, int> const function = std::exchange(closeFn, {});
   function.Invoke(std::exchange(fd, -1));
}

static void SetOption(int descriptor, int level, int option) {
   int const on = 1;
   if (setsockopt(descriptor, level, option, &on, sizeof(on)) != 0)
      throw SystemException(SystemErrorCode());
}

void SetNoDelay(int descriptor) {
   try {
      SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY);
   } catch (SystemException const& error) {
      // That is the answer of a Unix-domain socket; other errors still go to the caller.
      if (error.GetErrorCode() != EOPNOTSUPP) throw;
   }
}

void SetReuseAddr(int descriptor) {
   SetOption(descriptor, SOL_SOCKET, SO_REUSEADDR);
}

void SetKeepAlive(int descriptor) {
   SetOption(descriptor, SOL_SOCKET, SO_KEEPALIVE);
}

void SetIPv4MappedOff(int descriptor) {
   try {
      SetOption(descriptor, IPPROTO_IPV6, IPV6_V6ONLY);
   } catch (SystemException const&) {
      // Without IPv4 there is no other socket to leave the port to, so the failure doesn't matter.
      if (HasV4NetworkSupport()) throw;
   }
}

void TakeUrgentBytesInline(int descriptor) {
   int domain;
   socklen_t size = sizeof(domain);
   // A failed query counts as another kind of socket, and nothing is set.
   if (getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &domain, &size) == 0 && domain == AF_UNIX)
      SetOption(descriptor, SOL_SOCKET, SO_OOBINLINE);
}

static int GetFlags(int descriptor) {
   int const flags = fcntl(descriptor, F_GETFL);
   if (flags == -1) throw SystemException(SystemErrorCode());
   return flags;
}

static void SetFlags(int descriptor, int flags) {
   if (fcntl(descriptor, F_SETFL, flags) == -1) throw SystemException(SystemErrorCode());
}

bool IsBlocking(int descriptor) {
   return !(GetFlags(descriptor) & O_NONBLOCK);
}

void SetBlocking(int descriptor) {
   // F_SETFL replaces the whole set, so the other flags are read first and written back.
   SetFlags(descriptor, GetFlags(descriptor) & ~O_NONBLOCK);
}

void SetNonBlocking(int descriptor) {
   int const flags = GetFlags(descriptor);
   // Saves a system call for descriptors born non-blocking, as those from AcceptNoThrow are.
   if (!(flags & O_NONBLOCK)) SetFlags(descriptor, flags | O_NONBLOCK);
}

static bool HasNetworkSupport(int family) {
   Descriptor const probe(socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0));
   // Only EAFNOSUPPORT means no; an error such as having no descriptors left says nothing about
   // the family and is thrown.
   if (!probe.IsOpen() && errno != EAFNOSUPPORT) throw SystemException(SystemErrorCode());
   return probe.IsOpen();
}

bool HasV4NetworkSupport() {
   return HasNetworkSupport(AF_INET);
}

bool HasV6NetworkSupport() {
   return HasNetworkSupport(AF_INET6);
}

bool IsAFSupported(int family) {
   return (family == AF_INET || family == AF_INET6) && HasNetworkSupport(family);
}

bool AcceptNoThrow(int listener, Socket& out, std::unique_ptr<Exception>& error) {
   // Both flags are set in the same call, so no child process started meanwhile can keep the
   // descriptor across exec().
   int const accepted = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
   if (accepted == -1) {
      error = std::make_unique<SystemException>(SystemErrorCode());
      return false;
   }
   // The assignment closes a descriptor that `out` held before.
   out = Socket(accepted);
   return true;
}

// In numbers. False when the address can't be told.
static bool GetNumericNames(sockaddr const* address, socklen_t length, std::string& host,
                            std::string& service) {
   char hostText[NI_MAXHOST], serviceText[NI_MAXSERV];
   if (getnameinfo(address, length, hostText, sizeof(hostText), serviceText, sizeof(serviceText),
                   NI_NUMERICHOST | NI_NUMERICSERV) != 0)
      return false;
   host = hostText;
   service = serviceText;
   return true;
}

std::string DescribeSocket(int descriptor) {
   if (descriptor == -1) return "TCP(null)";
   sockaddr_storage storage;
   auto* const address = reinterpret_cast<sockaddr*>(&storage);
   socklen_t length = sizeof(storage);
   if (getsockname(descriptor, address, &length) != 0)
      return errno == ENOTSOCK ? "TCP(descriptor is not open or not a socket)"
                               : "TCP(Unknown Address Family)";
   std::string host, service;
   if (!GetNumericNames(address, length, host, service)) return "TCP(resolution failed)";
   return MessageFormatter::ASPrint("TCP(fd=%1 name=%2:%3)", descriptor, host, service);
}

std::string GetEndpointText(sockaddr const* address, socklen_t length) {
   std::string host, service;
   if (!GetNumericNames(address, length, host, service)) return "(resolution failed)";
   switch (address->sa_family) {
      case AF_INET:
         return host + ":" + service;
      case AF_INET6:
         // The brackets part the address's own colons from the port's.
         return "[" + host + "]:" + service;
   }
   return MessageFormatter::ASPrint("family=%1, host=%2, service=%3", address->sa_family, host,
                                    service);
}

TCPBindingInfoImpl::TCPBindingInfoImpl(sockaddr const* address, socklen_t length)
   : _family(address->sa_family) {
   std::string port;
   // When the address can't be told, the text stays empty and the port 0.
   if (GetNumericNames(address, length, _address, port)) _port = std::atoi(port.c_str());
}

std::string TCPBindingInfoImpl::ToString() {
   std::string const address = _family == AF_INET6 ? "[" + _address + "]" : _address;
   return address + ":" + std::to_string(_port);
}

Ref<TCPBindingInfo> DescribeEnd(int descriptor, int (*getName)(int, sockaddr*, socklen_t*)) {
   sockaddr_storage storage;
   auto* const address = reinterpret_cast<sockaddr*>(&storage);
   socklen_t length = sizeof(storage);
   if (getName(descriptor, address, &length) != 0) throw SystemException(SystemErrorCode());
   if (address->sa_family != AF_INET && address->sa_family != AF_INET6) return {};
   return MakeRef<TCPBindingInfoImpl>(address, length);
}

std::string IpAddresses::ToString() {
   std::string text = "{";
   for (addrinfo const* entry = head; entry; entry = entry->ai_next) {
      if (entry != head) text += ", ";
      text += GetEndpointText(entry->ai_addr, entry->ai_addrlen);
   }
   return text + "}";
}

int FindAddresses(char const* host, int port, int flags, Ref<IpAddresses>& out) {
   // 65616, for instance, would become port 80.
   if (port > 65535) return EAI_SERVICE;  // getaddrinfo() would take its lower half
   std::string const service = std::to_string(port);
   addrinfo hints = {}, *list;
   hints.ai_flags = flags;
   // Without a socket type each address could come back several times, once for each type.
   hints.ai_socktype = SOCK_STREAM;
   if (int const error = getaddrinfo(host, service.c_str(), &hints, &list)) return error;
   // Frees the list if MakeRef throws. Once the IpAddresses owns it, the guard must be dismissed,
   // or the list would be freed twice.
   Finally drop([&] { freeaddrinfo(list); });
   out = MakeRef<IpAddresses>(list);
   drop.Dismiss();
   TAVRIK_LOG(GetTCPLog(), trivia, "getaddrinfo(%1, %2, &hints, &result) returns %3", host, service,
              out);
   return 0;
}

void ResolveIPAddress(std::string const& host, int port, Ref<IpAddresses>& out) {
   int const error = FindAddresses(host.c_str(), port, 0, out);
   // EAI_SYSTEM only says that errno holds the cause; the other codes are thrown with their own
   // number and text.
   if (error == EAI_SYSTEM) throw SystemException(SystemErrorCode());
   if (error) throw SystemException(error, gai_strerror(error));
}

}
