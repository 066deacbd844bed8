#pragma once

#include <string>

#include <tavrik/system/serverSocket.h>

// The connections of both notice a peer that has lost its power or network, after as long a silence
// as the system has set for that (SO_KEEPALIVE).
namespace Tavrik::System {

// Listens on one socket per address family, IPv4 and IPv6. Whoever accepts has to be enlisted in a
// thread pool.
class TAVRIK_API TCPServerSocket : public virtual ServerSocket {
public:
   // The host is a numeric address, "localhost", or empty for every address of this machine.
   // Allowed once; after a failure it may be tried again. An address that somebody else listens on
   // is a ResourceInUseException. While the process is starting children, a port that was just
   // closed can be in use for a moment.
   virtual void BindAndListen(std::string const& host, int port) = 0;
   // The address that it listens on, the IPv6 one if there is one. While an accept is outstanding
   // this is a NotInitializedException.
   virtual void GetTCPBindingInfo(Ref<TCPBindingInfo>& out) = 0;
};

// A stream that has to be connected first, and can be only once. The addresses of a name are tried
// in the resolver's order. The calling thread has to be enlisted in a thread pool.
class TAVRIK_API TCPClientSocket : public virtual Stream {
public:
   using ConnectFunctor = Functor<void, TCPClientSocket*, Exception*>;

   virtual void Connect(std::string const& host, int port) = 0;
   virtual void AsyncConnect(std::string const& host, int port, ConnectFunctor const& done) = 0;
};

}
