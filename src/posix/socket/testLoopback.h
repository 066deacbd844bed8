#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "posix/descriptor.h"

// For tests: both ends of TCP connections on 127.0.0.1.
namespace Tavrik::System {

inline sockaddr_in LoopbackAddress(int port) {
   return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

inline Descriptor NewTcpSocket(int flags = 0) {
   return Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
}

inline bool ConnectToLoopback(int socket, int port) {
   sockaddr_in const address = LoopbackAddress(port);
   return connect(socket, reinterpret_cast<sockaddr const*>(&address), sizeof(address)) == 0;
}

// A peer without power or network sends no end: the system has to ask now and then.
inline bool NoticesVanishedPeer(int socket) {
   int isOn = 0;
   socklen_t size = sizeof(isOn);
   EXPECT_EQ(getsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &isOn, &size), 0);
   return isOn;
}

// A bare socket that doesn't listen yet.
inline Descriptor BindToFreePort(int& port) {
   Descriptor bound = NewTcpSocket();
   sockaddr_in address = LoopbackAddress(0);
   socklen_t size = sizeof(address);
   EXPECT_EQ(bind(bound.Get(), reinterpret_cast<sockaddr*>(&address), size), 0);
   EXPECT_EQ(getsockname(bound.Get(), reinterpret_cast<sockaddr*>(&address), &size), 0);
   port = ntohs(address.sin_port);
   return bound;
}

// A socket of the library.
inline Ref<TCPServerSocket> ListenOnFreePort(int& port) {
   Ref<TCPServerSocket> server;
   GetSystemFactory()->CreateTCPServerSocket(server);
   server->BindAndListen("127.0.0.1", 0);
   Ref<TCPBindingInfo> address;
   server->GetTCPBindingInfo(address);
   port = address->GetPort();
   return server;
}

// Listens on a bound socket of any family. A thread of its own hands the connections to `serve`,
// one after the other; the destructor waits for it.
class TestAcceptor {
public:
   TestAcceptor(Descriptor bound, std::function<void(Descriptor)> const& serve)
      : _listener(std::move(bound)) {
      EXPECT_EQ(listen(_listener.Get(), SOMAXCONN), 0);
      _thread = std::jthread([this, serve] {
         for (int client; (client = Accept()) >= 0;) serve(Descriptor(client));
      });
   }
   ~TestAcceptor() { shutdown(_listener.Get(), SHUT_RDWR); }

private:
   int Accept() const {
      return int(TEMP_FAILURE_RETRY(accept4(_listener.Get(), nullptr, nullptr, SOCK_CLOEXEC)));
   }

   Descriptor const _listener;
   std::jthread _thread;
};

}
