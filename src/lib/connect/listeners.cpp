#include <arpa/inet.h>

#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/productState.h>

#include "lib/connect/handOver.h"
#include "lib/connect/runDirectory.h"
#include "lib/connect/sockets.h"
#include "lib/misc/rootRights.h"

using namespace Tavrik::Connect;

namespace {

constexpr int kTcpBacklog = 5, kUnixBacklog = 3;
constexpr uint64_t kProductsThatBindAsRoot = 6;

bool CnxAcceptConnection(CnxConnection& listener, CnxConnection* accepted) {
   auto const receiver = HandOverReceiver::Accept(listener.control.Get());
   if (!receiver) HandOverReceiver::WarnOfFailedAccept(listener.control.Get());
   return receiver && receiver->ReceiveAll(*accepted);
}

bool CnxAcceptTCPConnection(CnxConnection& listener, CnxConnection* accepted) {
   sockaddr_in peer;
   socklen_t size = sizeof peer;
   Descriptor connection(
      accept4(listener.control.Get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC));
   if (!connection.IsOpen()) {
      return CnxSetError(*accepted, CnxErrorNetwork, "Failed to accept connection. Reason: %s",
                         Err_ErrString());
   }
   char dotted[INET_ADDRSTRLEN];
   accepted->ipAddress = inet_ntop(AF_INET, &peer.sin_addr, dotted, sizeof dotted);
   accepted->connection = std::move(connection);
   return true;
}

bool ListenOnPort(int port, CnxConnection& listener) {
   Descriptor opened(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
   if (!opened.IsOpen())
      return CnxSetError(listener, CnxErrorNetwork, "Cannot open TCP socket: %s", Err_ErrString());
   sockaddr_in const address = {.sin_family = AF_INET, .sin_port = htons(uint16_t(port))};
   errno = EINVAL;
   if (port != uint16_t(port) ||
       bind(opened.Get(), reinterpret_cast<sockaddr const*>(&address), sizeof address) != 0) {
      return CnxSetError(listener, CnxErrorNetwork, "Cannot bind to port %d: %s", port,
                         Err_ErrString());
   }
   SwitchOn(opened.Get(), SOL_SOCKET, SO_KEEPALIVE);  // for what it accepts
   if (listen(opened.Get(), kTcpBacklog) != 0) {
      return CnxSetError(listener, CnxErrorNetwork, "Cannot set up listen queue on port %d: %s",
                         port, Err_ErrString());
   }
   listener.control = std::move(opened);
   listener.complete = CnxAcceptTCPConnection;
   return true;
}

std::optional<sockaddr_un> AddressOfListener(ConnectParams const& params) {
   if (params.transport != Transport::kLocal || !params.listenerName) Tavrik::Lib::NotImplemented();
   std::string const directory = RunDirectory().SocketDirectory();
   std::string const name = SocketNameOf(*params.listenerName);
   auto const address = RunDirectory::AddressOf(directory + '/' + name);
   if (!address) Warning("Socket name ``%s/%s'' is too long.\n", directory.c_str(), name.c_str());
   return address;
}

bool Bind(int socket, sockaddr_un const& address) {
   std::optional<Tavrik::Lib::RootRights> root;
   if (ProductState_IsProduct(kProductsThatBindAsRoot)) root.emplace();
   return bind(socket, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0;
}

bool CnxSetUpListener(sockaddr_un const& address, CnxConnection& listener) {
   Descriptor opened(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
   if (!opened.IsOpen()) {
      Warning("Cannot create UNIX socket: %s\n", Err_ErrString());
   } else if (!Bind(opened.Get(), address)) {
      Warning("Cannot bind UNIX socket to %s: %s\n", address.sun_path, Err_ErrString());
   } else if (listen(opened.Get(), kUnixBacklog) != 0) {
      Warning("Cannot listen on socket %s: %s.\n", address.sun_path, Err_ErrString());
   } else {
      listener.control = std::move(opened);
      listener.complete = CnxAcceptConnection;
      return true;
   }
   return false;
}

}

Bool Cnx_PrepareToListen(ConnectParams const* params, CnxConnection* listener) {
   if (params->transport == Transport::kRemote) return ListenOnPort(params->port, *listener);
   auto const address = AddressOfListener(*params);
   return address && CnxSetUpListener(*address, *listener);
}

Bool Cnx_StopListening(ConnectParams const* params) {
   if (params->transport == Transport::kRemote) return true;
   auto const address = AddressOfListener(*params);
   if (address) unlink(address->sun_path);
   return address.has_value();
}
