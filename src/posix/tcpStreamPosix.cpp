/*
 * Adds to a generic stream what is particular to TCP: the addresses of both ends, and a text made
 * of them. Describe asks the system for one end, GetBindingInfo calls it for each, and ToString
 * prints the pair. CreateStreamFromTCPSocket makes such a stream from a Socket.
 */
#include "posix/tcpStreamPosix.h"

#include <tavrik/formatter.h>
#include <tavrik/system/systemException.h>

namespace Tavrik::System {

static Ref<BindingInfo> Describe(int descriptor, int (*getName)(int, sockaddr*, socklen_t*)) {
   sockaddr_storage storage;
   auto* const address = reinterpret_cast<sockaddr*>(&storage);
   socklen_t length = sizeof(storage);
   if (getName(descriptor, address, &length) != 0) throw SystemException(SystemErrorCode());
   // Another family, such as that of Unix sockets, gives an empty reference and no error.
   if (address->sa_family != AF_INET && address->sa_family != AF_INET6) return {};
   return MakeRef<TCPBindingInfoImpl>(address, length);
}

template <class Base>
void TCPStreamPosixT<Base>::GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                                           Ref<BindingInfo>& peer) {
   if (type != typeid(TCPBindingInfo)) return Base::GetBindingInfo(type, local, peer);
   auto const descriptor = this->HoldDescriptor();
   if (!descriptor) throw NotInitializedException();
   // Kept aside until the peer is known: getpeername fails on an unconnected socket, and the
   // exception then leaves both results as they were.
   Ref<BindingInfo> const here = Describe(descriptor->Get(), getsockname);
   peer = Describe(descriptor->Get(), getpeername);
   local = here;
}

template <class Base>
std::string TCPStreamPosixT<Base>::ToString() {
   if (!this->HoldDescriptor()) return "TCP(<null>)";
   try {
      Ref<BindingInfo> local, peer;
      this->GetBindingInfo(typeid(TCPBindingInfo), local, peer);
      return MessageFormatter::ASPrint("TCP(local=%1, peer=%2)", local, peer);
   } catch (std::exception const& error) {
      return std::string("TCP(error:") + error.what() + ")";
   }
}

// The members are defined in this file, so other files can link only to what is instantiated here.
template class TCPStreamPosixT<GenericStreamPosix>;

void CreateStreamFromTCPSocket(Socket& socket, Ref<StreamBase>& out) {
   Ref<TCPStreamPosix> const made = MakeRef<TCPStreamPosix>();
   // `out` is set last, so an exception from Attach leaves it alone.
   made->Attach(socket);
   out = made;
}

}
