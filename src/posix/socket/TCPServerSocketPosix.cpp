/*
 * Listens for TCP clients with at most one IPv4 and one IPv6 socket. BindAndListen puts both into
 * an epoll set and attaches that set as the descriptor the base waits on. When it is ready, the
 * base calls TakeConnection, which asks the set for a listener and accepts from it, and then
 * CreateAcceptedStream. The base also holds the state and the lock.
 */
#include "posix/socket/TCPServerSocketPosix.h"

#include <sys/epoll.h>

#include <cerrno>

#include <tavrik/formatter.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "posix/pool/threadPool.h"
#include "posix/socket/tcpLog.h"
#include "posix/socket/tcpStreamPosix.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

// Empty when the system doesn't know the family.
static Socket CreateInt(int family, char const* familyName, std::string const& host, int port) {
   Socket made(socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
   if (made.fd == -1) {
      SystemErrorCode const error;
      // A family that the system lacks is no failure here, so a host without IPv6 can still serve
      // IPv4.
      if (error.GetCode() != EAFNOSUPPORT) throw SystemException(error);
      TAVRIK_LOG(GetTCPLog(), info, "Failed to create an %1 socket for addr='%2' port=%3",
                 familyName, host, port);
      return made;
   }
   TAVRIK_LOG(GetTCPLog(), info, "socket(%1(%2), SOCK_STREAM, 0) returns %3", family, familyName,
              made.fd);
   SetReuseAddr(made.fd);
   SetKeepAlive(made.fd);
   return made;
}

static void BindAndListenInt(int descriptor, sockaddr const* address, socklen_t length) {
   // Shared by both calls, as listen can report EADDRINUSE as well as bind. That case gets its own
   // exception, which names the endpoint.
   auto check = [&](int result) {
      if (result == 0) return;
      SystemErrorCode const error;
      if (error.GetCode() != EADDRINUSE) throw SystemException(error);
      throw ResourceInUseException(GetEndpointText(address, length));
   };
   check(bind(descriptor, address, length));
   TAVRIK_LOG(GetTCPLog(), trivia, "bind(sock=%1, addr=%2, len=%3)", descriptor,
              GetEndpointText(address, length), length);
   check(listen(descriptor, SOMAXCONN));
   TAVRIK_LOG(GetTCPLog(), info, "listen(%1, SOMAXCONN)", descriptor);
}

static void Watch(int set, int listener) {
   // The descriptor stored here is what epoll_wait hands back in TakeConnection. Without EPOLLET a
   // listener stays ready as long as connections wait, so taking one at a time loses none.
   epoll_event event = {EPOLLIN, {.fd = listener}};
   if (epoll_ctl(set, EPOLL_CTL_ADD, listener, &event) != 0)
      throw SystemException(SystemErrorCode());
}

void TCPServerSocketPosix::BindAndListen(std::string const& host, int port) {
   Guard guard(*this);
   if (_state != STATE_NEW) throw AlreadyInitializedException();
   // Only localhost is looked up as a name, in whatever case it is written. Other hosts have to be
   // numeric: "::1" works, "example.org" ends in InvalidArgumentException. An empty host with
   // AI_PASSIVE stands for the wildcard addresses.
   bool const isName = StringUtil::ToLower(host) == "localhost";
   Ref<IpAddresses> addresses;
   if (int error = FindAddresses(host.empty() ? nullptr : host.c_str(), port,
                                 AI_PASSIVE | (isName ? 0 : AI_NUMERICHOST), addresses))
      throw InvalidArgumentException(
         MessageFormatter::ASPrint("No IP addresses found for addr='%1', port=%2 : (%3) '%4'", host,
                                   port, error, gai_strerror(error)));

   Socket set(epoll_create1(EPOLL_CLOEXEC));
   if (set.fd == -1) throw SystemException(SystemErrorCode());
   // Filled as locals and moved into the object at the end, so a throw on the way leaves it in
   // STATE_NEW.
   Socket ipv4, ipv6;
   for (addrinfo const* address = addresses->head; address; address = address->ai_next) {
      bool const isV6 = address->ai_family == AF_INET6;
      char const* const familyName = isV6 ? "IPv6" : "IPv4";
      Socket& listener = isV6 ? ipv6 : ipv4;
      if (listener.fd != -1)
         throw InvalidArgumentException(MessageFormatter::ASPrint(
            "getaddrinfo returned more than one %1 address for addr='%2' port=%3", familyName, host,
            port));
      listener = CreateInt(address->ai_family, familyName, host, port);
      if (listener.fd == -1) continue;
      // Has to come before bind. Otherwise the IPv6 wildcard socket would cover IPv4 too, and the
      // two listeners would collide on the same port.
      if (isV6) SetIPv4MappedOff(listener.fd);
      BindAndListenInt(listener.fd, address->ai_addr, address->ai_addrlen);
      Watch(set.fd, listener.fd);
   }
   // Reached when each address was of a family that the system doesn't know.
   if (ipv4.fd == -1 && ipv6.fd == -1) throw SystemException(EAFNOSUPPORT);
   Attach(set);
   _ipv4Socket = std::move(ipv4);
   _ipv6Socket = std::move(ipv6);
   _state = STATE_LISTENING;
}

// The kernel lets sockets that are ready take turns.
void TCPServerSocketPosix::TakeConnection(Socket& accepted, std::unique_ptr<Exception>& error) {
   epoll_event ready;
   // The timeout of 0 makes this a question and not a wait. When no listener is ready, the caller
   // gets EAGAIN.
   if (epoll_wait(HoldDescriptor()->Get(), &ready, 1, 0) == 1)
      AcceptNoThrow(ready.data.fd, accepted, error);
   else
      error = std::make_unique<SystemException>(EAGAIN);
}

void TCPServerSocketPosix::CreateAcceptedStream(Socket& accepted, Ref<Stream>& out) {
   Ref<StreamBase> stream;
   CreateStreamFromTCPSocket(accepted, stream);
   out = stream;
}

void TCPServerSocketPosix::CheckAcceptStart() const {
   GenericServerSocketPosix::CheckAcceptStart();
   ThreadPoolPosix::GetThreadPoolPosix();  // refuses threads without one
}

void TCPServerSocketPosix::CloseNoLock() {
   // Goes first because it cancels a registered accept and closes the set, so the pool is no
   // longer waiting when the listeners close.
   GenericServerSocketPosix::CloseNoLock();
   _ipv4Socket.Close();
   _ipv6Socket.Close();
}

void TCPServerSocketPosix::GetTCPBindingInfo(Ref<TCPBindingInfo>& out) {
   Guard guard(*this);
   if (_state != STATE_LISTENING) throw NotInitializedException();
   // With both listeners open, the IPv6 one is described.
   out = DescribeEnd((_ipv6Socket.fd != -1 ? _ipv6Socket : _ipv4Socket).fd, getsockname);
}

std::string TCPServerSocketPosix::ToString() {
   // Indexed by _state, so the order has to follow the states of the base.
   static constexpr char const* kStates[] = {
      "NEW", "LISTENING", "ASYNC_ACCEPT", "SYNC_ACCEPT", "ASYNC_CANCEL", "SYNC_CANCEL", "CLOSED"};
   Guard guard(*this);
   return MessageFormatter::ASPrint("TCPServerSocket(%1, ipv4=%2, ipv6=%3)", kStates[_state],
                                    DescribeSocket(_ipv4Socket.fd), DescribeSocket(_ipv6Socket.fd));
}

void FactoryParts::MakeTCPServerSocket(Ref<TCPServerSocket>& out) {
   out = MakeRef<TCPServerSocketPosix>();
}

}
