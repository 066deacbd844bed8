#pragma once

#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

// A socket that listens on 127.0.0.1. With a wanted port of 0 the system chooses one.
struct Listener {
   explicit Listener(int wantedPort) {
      Tavrik::System::GetSystemFactory()->CreateTCPServerSocket(socket);
      socket->BindAndListen("127.0.0.1", wantedPort);
      Tavrik::Ref<Tavrik::System::TCPBindingInfo> bound;
      socket->GetTCPBindingInfo(bound);
      port = bound->GetPort();
      address = bound->GetAddress() + ':' + std::to_string(port);
   }

   Tavrik::Ref<Tavrik::System::TCPServerSocket> socket;
   int port;
   std::string address;  // "127.0.0.1:8080"
};
