/*
 * Turns pipe names into socket addresses and tells which user is at the other end of a connection.
 * GetBindingInfo asks the kernel for the peer's credentials, wraps the user id in a token helper
 * and gives both binding infos that same helper. The template's member is defined here and
 * compiled for the two bases instantiated at the end; another base would need its own line there.
 */
#include "posix/socket/namedPipeStreamPosix.h"

#include <sys/socket.h>

#include <cerrno>

#include <tavrik/system/systemException.h>

#include "posix/user/authTokenHelperPosix.h"

namespace Tavrik::System {

namespace {

class NamedPipeBindingInfoPosix : public ObjectImpl, public virtual NamedPipeBindingInfo {
public:
   NamedPipeBindingInfoPosix(std::string const& pipeName, Ref<AuthTokenHelper> const& authToken)
      : _pipeName(pipeName), _authToken(authToken) {}

   std::string GetPipeName() override { return _pipeName; }
   std::string GetUserName() override { return _authToken->GetToken()->pw_name; }
   void GetAuthToken(Ref<AuthTokenHelper>& out) override { out = _authToken; }
   std::string ToString() override { return "PIPE:" + _pipeName; }

private:
   std::string const _pipeName;
   Ref<AuthTokenHelper> const _authToken;
};

}

sockaddr_un MakePipeAddress(std::string const& pipeName) {
   sockaddr_un address = {};
   address.sun_family = AF_UNIX;
   // The zeroed structure and the one byte held back keep the path null-terminated; copy() itself
   // adds no terminator.
   pipeName.copy(address.sun_path, sizeof(address.sun_path) - 1);
   return address;
}

template <class Base>
void NamedPipeStreamPosixT<Base>::GetBindingInfo(std::type_info const& type,
                                                 Ref<BindingInfo>& local, Ref<BindingInfo>& peer) {
   if (type != typeid(NamedPipeBindingInfo)) return Base::GetBindingInfo(type, local, peer);
   auto const descriptor = this->HoldDescriptor();
   // A closed stream has no descriptor to ask, and the caller gets EBADF.
   if (!descriptor) throw SystemException(EBADF);
   ucred credentials;
   socklen_t length = sizeof(credentials);
   if (getsockopt(descriptor->Get(), SOL_SOCKET, SO_PEERCRED, &credentials, &length) != 0)
      throw SystemException(SystemErrorCode());
   Ref<AuthTokenHelper> const user = MakeRef<AuthTokenHelperPosix>(credentials.uid);
   local = MakeRef<NamedPipeBindingInfoPosix>(_pipeName, user);
   peer = MakeRef<NamedPipeBindingInfoPosix>(_pipeName, user);
}

template class NamedPipeStreamPosixT<GenericStreamPosix>;
template class NamedPipeStreamPosixT<GenericClientSocketPosix>;

}
