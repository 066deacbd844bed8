/*
 * Lets a descriptor stream report the two addresses of its TCP connection, and wraps a connected
 * socket in such a stream. ToString builds on GetBindingInfo and turns its failures into text.
 */
#include "posix/socket/tcpStreamPosix.h"

#include <tavrik/formatter.h>

namespace Tavrik::System {

template <class Base>
void TCPStreamPosixT<Base>::GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                                           Ref<BindingInfo>& peer) {
   if (type != typeid(TCPBindingInfo)) return Base::GetBindingInfo(type, local, peer);
   auto const descriptor = this->CheckHandle();
   // Both ends are looked up before either output is set, so a failure leaves the caller's
   // references as they were.
   Ref<BindingInfo> const here = DescribeEnd(descriptor->Get(), getsockname);
   peer = DescribeEnd(descriptor->Get(), getpeername);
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

// The header declares this instantiation extern; its code is made here.
template class TCPStreamPosixT<GenericStreamPosix>;

void CreateStreamFromTCPSocket(Socket& socket, Ref<StreamBase>& out) {
   Ref<TCPStreamPosix> const made = MakeRef<TCPStreamPosix>();
   made->Attach(socket);
   out = made;
}

}
