#include "proxy/backEnd.h"

#include <tavrik/assert.h>
#include <tavrik/system/namedPipe.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

namespace Tavrik::Http {

// Needs no resolver, and can't reach another program that has the same port on ::1.
static constexpr char kLoopback[] = "127.0.0.1";

template <class Local, class Remote, class Pipe>
bool BackEnd::Read(EndpointSpec const& spec) {
   if (auto const* local = dynamic_cast<Local const*>(&spec)) {
      _name = kLoopback;
      _port = local->port;
   } else if (auto const* remote = dynamic_cast<Remote const*>(&spec)) {
      _name = remote->host;
      _port = remote->port;
   } else if (auto const* pipe = dynamic_cast<Pipe const*>(&spec)) {
      _name = pipe->pipeName;
      _isNamedPipe = true;
   } else {
      return false;
   }
   return true;
}

BackEnd::BackEnd(EndpointSpec const& spec) {
   if (!Read<LocalServiceSpec, RemoteServiceSpec, NamedPipeServiceSpec>(spec) &&
       !Read<LocalTunnelSpec, RemoteTunnelSpec, NamedPipeTunnelSpec>(spec))
      TAVRIK_NOT_REACHED();
}

std::string BackEnd::GetAddress() const {
   return _isNamedPipe ? _name : _name + ':' + std::to_string(_port);
}

void BackEnd::AsyncConnect(Ref<System::Stream>& out, ConnectFunctor const& done) const {
   auto const connected = [done](System::Stream*, Exception* error) { done.Invoke(error); };
   if (_isNamedPipe) {
      Ref<System::NamedPipeClientStream> pipe;
      System::GetSystemFactory()->CreateNamedPipeClientStream(_name, false, pipe);
      out = pipe;
      pipe->AsyncConnect(connected);
   } else {
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactory()->CreateTCPClientSocket(socket);
      out = socket;
      socket->AsyncConnect(_name, _port, connected);
   }
}

}
