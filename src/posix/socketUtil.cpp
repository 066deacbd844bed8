/*
 * Closes, configures and accepts sockets, and turns their addresses into text. The option and flag
 * helpers turn a failed system call into a SystemException, while AcceptNoThrow hands the error
 * back through a parameter. An accepted descriptor goes into a Socket, whose Close runs the stored
 * function. Endpoint text and binding info both rely on GetNumericNames, so neither waits for a
 * name server.
 */
#include "posix/socketUtil.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <cstdlib>

#include <tavrik/formatter.h>
#include <tavrik/system/systemException.h>

#include "posix/tcpLog.h"

namespace Tavrik::System {

void DefaultCloseFn(int descriptor) {
   if (descriptor == -1) return;
   TAVRIK_LOG(GetTCPLog(), info, "close(%1)", descriptor);
   close(descriptor);
}

// Both members are emptied before the function runs, so a second Close or the destructor finds -1
// and returns. The system reuses descriptor numbers, and closing one twice could hit somebody
// else's file.
void Socket::Close() {
   if (fd == -1) return;
   Functor<void, int> const function = std::exchange(closeFn, {});
   function.Invoke(std::exchange(fd, -1));
}

static void SetOption(int descriptor, int level, int option) {
   int const on = 1;
   if (setsockopt(descriptor, level, option, &on, sizeof(on)) != 0)
      throw SystemException(SystemErrorCode());
}

void SetNoDelay(int descriptor) {
   SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY);
}

void SetReuseAddr(int descriptor) {
   SetOption(descriptor, SOL_SOCKET, SO_REUSEADDR);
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
   // F_SETFL replaces the whole set of status flags, so the others are read first and written
   // back.
   SetFlags(descriptor, GetFlags(descriptor) & ~O_NONBLOCK);
}

void SetNonBlocking(int descriptor) {
   int const flags = GetFlags(descriptor);
   if (!(flags & O_NONBLOCK)) SetFlags(descriptor, flags | O_NONBLOCK);
}

bool AcceptNoThrow(int listener, Socket& out, std::unique_ptr<Exception>& error) {
   // Both flags are set as the descriptor comes into being, so a fork and exec on another thread
   // can't inherit it in between.
   int const accepted = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
   if (accepted == -1) {
      error = std::make_unique<SystemException>(SystemErrorCode());
      return false;
   }
   // The move assignment closes whatever `out` held before.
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

std::string GetEndpointText(sockaddr const* address, socklen_t length) {
   std::string host, service;
   if (!GetNumericNames(address, length, host, service)) return "(resolution failed)";
   switch (address->sa_family) {
      case AF_INET: return host + ":" + service;
      // An IPv6 address has colons of its own; the brackets keep the port apart.
      case AF_INET6: return "[" + host + "]:" + service;
   }
   return MessageFormatter::ASPrint("family=%1, host=%2, service=%3", address->sa_family, host,
                                    service);
}

TCPBindingInfoImpl::TCPBindingInfoImpl(sockaddr const* address, socklen_t length)
   : _family(address->sa_family) {
   std::string port;
   // Without numeric names the address stays empty and the port 0, which ToString shows as ":0",
   // or "[]:0" for IPv6.
   if (GetNumericNames(address, length, _address, port)) _port = std::atoi(port.c_str());
}

std::string TCPBindingInfoImpl::ToString() {
   std::string const address = _family == AF_INET6 ? "[" + _address + "]" : _address;
   return address + ":" + std::to_string(_port);
}

}
