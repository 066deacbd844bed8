/*
 * Wraps a pipe descriptor as a stream and reports the descriptor number as its binding
 * information.
 */
#include "posix/socket/anonPipeStreamPosix.h"

namespace Tavrik::System {

namespace {

class AnonPipeBindingInfoPosix : public ObjectImpl, public virtual AnonPipeBindingInfo {
public:
   explicit AnonPipeBindingInfoPosix(int handle) : _handle(handle) {}
   int GetHandle() override { return _handle; }
   std::string ToString() override { return "ANONPIPE:" + std::to_string(_handle); }

private:
   int const _handle;
};

}

AnonPipeStreamPosix::AnonPipeStreamPosix(int descriptor)
   : GenericStreamPosix(SOCKET_ANON_PIPE, descriptor), _handle(descriptor) {
   // Writing to a pipe that nobody reads raises SIGPIPE, which by default ends the process.
   IgnoreBrokenPipes();
}

std::string AnonPipeStreamPosix::ToString() {
   return "ANONPIPE(" + std::to_string(_handle) + ")";
}

void AnonPipeStreamPosix::GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                                         Ref<BindingInfo>& peer) {
   if (type != typeid(AnonPipeBindingInfo)) return StreamBase::GetBindingInfo(type, local, peer);
   // A pipe has no addresses to tell its ends apart, so both sides get the same number.
   local = MakeRef<AnonPipeBindingInfoPosix>(_handle);
   peer = MakeRef<AnonPipeBindingInfoPosix>(_handle);
}

}
