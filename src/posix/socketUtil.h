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
   // Looks names up: not for a place that others wait for.
   std::string ToString() const;

   int fd = -1;
   Functor<void, int> closeFn;
};

void SetNoDelay(int descriptor);
void SetReuseAddr(int descriptor);
// An IPv6 socket then leaves the same port of IPv4 to another one.
void SetIPv4MappedOff(int descriptor);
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

// The resolver's answer, and how far a client has got with it.
struct IpAddrInfo {
   explicit IpAddrInfo(addrinfo* list) : head(list), cursor(list) {}
   IpAddrInfo(IpAddrInfo const&) = delete;
   IpAddrInfo& operator=(IpAddrInfo const&) = delete;
   ~IpAddrInfo() {
      if (head) freeaddrinfo(head);
   }

   addrinfo* const head;
   addrinfo* cursor;
};

class IpAddresses : public ObjectImpl, public IpAddrInfo {
public:
   using IpAddrInfo::IpAddrInfo;
   std::string ToString() override;
};

// Takes as long as the name servers do.
void ResolveIPAddress(std::string const& host, int port, Ref<IpAddresses>& out);

}
