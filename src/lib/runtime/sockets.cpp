/*
 * Opens, accepts and closes IPv4 TCP sockets for callers that use bare descriptors and error
 * numbers. Sockets_Listen and Sockets_Connect keep the new socket in a Descriptor until their last
 * step has succeeded, so an early return closes it, and only then release it to the caller. On
 * failure they return the error and name the step that failed.
 */
#include <tavrik/lib/sockets.h>

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>

#include <cerrno>
#include <cstring>

#include "posix/descriptor.h"

using Tavrik::System::Descriptor;

static constexpr int kBacklog = 5;

// Peers that vanish are noticed; so are those of the connections that it accepts.
static Descriptor NewSocket() {
   Descriptor made(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
   int const on = 1;
   if (made.IsOpen()) setsockopt(made.Get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
   return made;
}

// The default argument reads errno at the call, before the caller's Descriptor closes its socket
// and can change it.
static int Failed(char const** out, char const* text, int error = errno) {
   *out = text;
   return error;
}

static bool LookUp(char const* host, sockaddr_in& address) {
   addrinfo const hints{.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
   addrinfo* found;
   if (getaddrinfo(host, nullptr, &hints, &found) != 0) return false;
   // The hints ask for AF_INET alone, so the first result fits a sockaddr_in.
   std::memcpy(&address, found->ai_addr, sizeof address);
   freeaddrinfo(found);
   return true;
}

int Sockets_Init() {
   return 0;
}

void Sockets_Cleanup() {}

int Sockets_Listen(int* port, char const** verb, int* descriptor) {
   *descriptor = Descriptor::kNone;
   Descriptor made = NewSocket();
   if (!made.IsOpen()) return Failed(verb, "create");

   // The address stays zero, which is INADDR_ANY: all interfaces. Port 0 lets the system choose,
   // so getsockname has to tell the caller which port it became.
   sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(*port)};
   auto const name = reinterpret_cast<sockaddr*>(&address);
   socklen_t size = sizeof address;
   if (bind(made.Get(), name, size) != 0) return Failed(verb, "bind");
   if (listen(made.Get(), kBacklog) != 0) return Failed(verb, "listen to");
   if (getsockname(made.Get(), name, &size) != 0) return Failed(verb, "get name of");
   *port = ntohs(address.sin_port);
   *descriptor = made.Release();
   return 0;
}

// Retries when a signal interrupts it. On failure the descriptor is -1.
int Sockets_Accept(int listening, int* descriptor) {
   *descriptor = TEMP_FAILURE_RETRY(accept4(listening, nullptr, nullptr, SOCK_CLOEXEC));
   return *descriptor < 0 ? errno : 0;
}

int Sockets_Connect(char const* host, int port, char const** message, int* descriptor) {
   *descriptor = Descriptor::kNone;
   Descriptor made = NewSocket();
   if (!made.IsOpen()) return Failed(message, "Failed to create socket");

   sockaddr_in address;
   // getaddrinfo has error codes of its own, so errno would not tell what happened here.
   if (!LookUp(host, address)) return Failed(message, "Host address lookup failed", EHOSTUNREACH);
   // Comes after the lookup, which overwrites the whole address, port included.
   address.sin_port = htons(port);
   if (fcntl(made.Get(), F_SETFL, O_NONBLOCK) != 0)
      return Failed(message, "Failed to set nonblocking mode for socket");
   if (connect(made.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
      return Failed(message, "Failed to connect");
   *descriptor = made.Release();
   return 0;
}

void Sockets_Close(int descriptor) {
   close(descriptor);
}
