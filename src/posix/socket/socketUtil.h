#pragma once

#include <netdb.h>
#include <sys/socket.h>

#include <memory>
#include <string>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/system/bindingInfo.h>

// What all sockets need. Failures of the system are SystemExceptions.
namespace Tavrik::System {

void DefaultCloseFn(int descriptor);

// A descriptor on its way to the stream that will own it, and the function that closes it. Whoever
// leaves a descriptor in the record has it closed with the record.
struct Socket {
   Socket() = default;
   explicit Socket(int descriptor) : fd(descriptor), closeFn(DefaultCloseFn) {}
   Socket(Socket&& other) noexcept { Swap(other); }
   Socket& operator=(Socket&& other) noexcept {
      Socket(std::move(other)).Swap(*this);
      return *this;
   }
   ~Socket() { Close(); }

   void Swap(Socket& other) noexcept {
      std::swap(fd, other.fd);
      closeFn.Swap(other.closeFn);
   }
   void Close();
   // The new owner closes the descriptor in its own way.
   int Release() {
      closeFn = {};
      return std::exchange(fd, -1);
   }

   int fd = -1;
   Functor<void, int> closeFn;
};

// "TCP(fd=7 name=127.0.0.1:80)": a socket's own address, in numbers. Never fails.
std::string DescribeSocket(int descriptor);

// Unix-domain sockets don't know of such a delay, and stay as they are.
void SetNoDelay(int descriptor);
void SetReuseAddr(int descriptor);
// The system then asks a silent peer now and then, and fails the connection when that has vanished.
// What a listening socket accepts is born with it.
void SetKeepAlive(int descriptor);
// An IPv6 socket then leaves the same port of IPv4 to another one.
void SetIPv4MappedOff(int descriptor);
// Makes an urgent byte on a Unix-domain socket one like all others. There it would keep the socket
// readable while there is nothing to read, and who then reads would wait. Others stay as they are.
void TakeUrgentBytesInline(int descriptor);
bool IsBlocking(int descriptor);
void SetBlocking(int descriptor);
void SetNonBlocking(int descriptor);

bool HasV4NetworkSupport();
bool HasV6NetworkSupport();
bool IsAFSupported(int family);

// Takes one connection, non-blocking and close-on-exec. On failure `out` stays as it is and `error`
// tells why.
bool AcceptNoThrow(int listener, Socket& out, std::unique_ptr<Exception>& error);

// "127.0.0.1:80", "[::1]:80"; numbers only.
std::string GetEndpointText(sockaddr const* address, socklen_t length);

class TCPBindingInfoImpl : public ObjectImpl, public virtual TCPBindingInfo {
public:
   TCPBindingInfoImpl(sockaddr const* address, socklen_t length);
   std::string GetAddress() override { return _address; }
   int GetPort() override { return _port; }
   std::string ToString() override;

private:
   std::string _address;
   int _port = 0;
   int const _family;
};

// One end of a connection: its own with getsockname(), the other one with getpeername(). Null when
// it is not TCP.
Ref<TCPBindingInfo> DescribeEnd(int descriptor, int (*getName)(int, sockaddr*, socklen_t*));

// The resolver's answer, in its order.
class IpAddresses : public ObjectImpl {
public:
   explicit IpAddresses(addrinfo* list) : head(list) {}
   ~IpAddresses() override { freeaddrinfo(head); }
   // "{127.0.0.1:80, [::1]:80}"
   std::string ToString() override;

   addrinfo* const head;
};

// Addresses for TCP; a null host and the flag AI_PASSIVE give the wildcard addresses. Returns the
// error number of getaddrinfo().
int FindAddresses(char const* host, int port, int flags, Ref<IpAddresses>& out);
// Takes as long as the name servers do.
void ResolveIPAddress(std::string const& host, int port, Ref<IpAddresses>& out);

}
