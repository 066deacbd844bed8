/*
 * Connects to a named pipe as a client over a Unix-domain socket: the stored name becomes a socket
 * address at each connect, and the factory method hands the stream out as its public interface.
 */
#include <tavrik/system/namedPipe.h>

#include "posix/socket/namedPipeStreamPosix.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

namespace {

class NamedPipeClientStreamPosix : public NamedPipeStreamPosixT<GenericClientSocketPosix>,
                                   public virtual NamedPipeClientStream {
public:
   using NamedPipeStreamPosixT::NamedPipeStreamPosixT;

   void Connect() override { GenericClientSocketPosix::Connect(MakePipeAddress(_pipeName)); }

   void AsyncConnect(ConnectFunctor const& done) override {
      // Copies `done`, since the reference may not outlive this call; the functor gets the stream
      // along with the error.
      GenericClientSocketPosix::AsyncConnect(
         MakePipeAddress(_pipeName), [this, done](Exception* error) { done.Invoke(this, error); });
   }
};

}

// The flag is there for callers that pass it; it has no effect.
void FactoryParts::MakeNamedPipeClientStream(std::string const& path, bool,
                                             Ref<NamedPipeClientStream>& out) {
   out = MakeRef<NamedPipeClientStreamPosix>(path);
}

}
