#pragma once

#include <sys/un.h>

#include <string>

#include "posix/socket/genericClientSocket.h"

namespace Tavrik::System {

// The socket file that a pipe's name stands for: its first 107 characters.
sockaddr_un MakePipeAddress(std::string const& pipeName);

// Either end of a connection through a named pipe.
template <class Base>
class NamedPipeStreamPosixT : public Base {
public:
   explicit NamedPipeStreamPosixT(std::string const& pipeName)
      : Base(SOCKET_UNIX), _pipeName(pipeName) {}

   std::string ToString() override { return "UNIX(" + _pipeName + ")"; }
   // Both ends tell of the peer's user: the kernel knows no other.
   void GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                       Ref<BindingInfo>& peer) override;

protected:
   std::string const _pipeName;
};

extern template class NamedPipeStreamPosixT<GenericStreamPosix>;
extern template class NamedPipeStreamPosixT<GenericClientSocketPosix>;

}
