/*
 * Adapts the accept logic of the generic server socket to TCP: the base decides when to accept,
 * and the overrides supply the connection and its stream.
 */
#pragma once

#include <string>

#include <tavrik/system/tcpSocket.h>

#include "posix/socket/genericServerSocket.h"

namespace Tavrik::System {

class TCPServerSocketPosix : public GenericServerSocketPosix, public virtual TCPServerSocket {
public:
   TCPServerSocketPosix() : GenericServerSocketPosix(SOCKET_TCP) {}

   std::string ToString() override;
   void BindAndListen(std::string const& host, int port) override;
   void GetTCPBindingInfo(Ref<TCPBindingInfo>& out) override;

private:
   void CreateAcceptedStream(Socket& accepted, Ref<Stream>& out) override;
   void CheckAcceptStart() const override;
   void TakeConnection(Socket& accepted, std::unique_ptr<Exception>& error) override;
   void CloseNoLock() override;

   // The base waits for both with one descriptor, an epoll set.
   Socket _ipv4Socket;
   // Either one stays empty when the host has no address of its family or the system lacks that
   // family.
   Socket _ipv6Socket;
};

}
