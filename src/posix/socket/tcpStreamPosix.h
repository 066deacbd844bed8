#pragma once

#include <string>

#include "posix/socket/genericSocket.h"

namespace Tavrik::System {

// A TCP connection: a descriptor stream that can tell its two endpoints.
template <class Base>
class TCPStreamPosixT : public Base {
public:
   TCPStreamPosixT() : Base(SOCKET_TCP) {}

   // "TCP(local=127.0.0.1:80, peer=127.0.0.1:4711)"; never throws.
   std::string ToString() override;
   void GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                       Ref<BindingInfo>& peer) override;
   void SendWithoutDelay() override { SetNoDelay(this->CheckHandle()->Get()); }
};

extern template class TCPStreamPosixT<GenericStreamPosix>;
using TCPStreamPosix = TCPStreamPosixT<GenericStreamPosix>;

// Makes a stream of a connected socket. The record keeps its descriptor when this throws.
void CreateStreamFromTCPSocket(Socket& socket, Ref<StreamBase>& out);

}
