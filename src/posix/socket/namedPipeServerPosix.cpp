/*
 * Listens on a Unix-domain socket whose file it creates and removes. The constructor binds, marks
 * the file as its own and sets its mode; each accepted socket becomes a stream that carries the
 * pipe's name. Destruction alone leaves the file in place: Close has to be called to remove it.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

#include <tavrik/finally.h>
#include <tavrik/system/namedPipe.h>
#include <tavrik/system/systemException.h>

#include "posix/socket/genericServerSocket.h"
#include "posix/socket/namedPipeStreamPosix.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

namespace {

class NamedPipeServerPosix : public GenericServerSocketPosix, public virtual NamedPipeServer {
public:
   NamedPipeServerPosix(std::string const& path, int flags);

   std::string ToString() override { return "Server UNIX(" + _path + ")"; }
   void Close() override;

private:
   void CreateAcceptedStream(Socket& accepted, Ref<Stream>& out) override;
   void RemoveFile();

   std::string const _path;
   // Holds the name as cut to fit, so that chmod() and unlink() reach the file that was bound.
   sockaddr_un const _address;
   std::atomic<bool> _isBound = false;  // the socket file is ours
};

NamedPipeServerPosix::NamedPipeServerPosix(std::string const& path, int flags)
   : _path(path), _address(MakePipeAddress(path)) {
   Finally giveUp([this] { RemoveFile(); });
   BindAndListen(_address, [&] {
      // Set before chmod(), so that a failure there still makes giveUp remove the file.
      _isBound = true;
      if (chmod(_address.sun_path, flags & AllowEveryone ? 0777 : 0700) != 0)
         throw SystemException(SystemErrorCode());
   });
   giveUp.Dismiss();
}

void NamedPipeServerPosix::RemoveFile() {
   // The exchange lets only one caller unlink, so a second Close can't delete a file that somebody
   // else has since put there.
   if (_isBound.exchange(false)) unlink(_address.sun_path);
}

void NamedPipeServerPosix::Close() {
   GenericServerSocketPosix::Close();
   RemoveFile();
}

void NamedPipeServerPosix::CreateAcceptedStream(Socket& accepted, Ref<Stream>& out) {
   auto const stream = MakeRef<NamedPipeStreamPosixT<GenericStreamPosix>>(_path);
   stream->Attach(accepted);
   out = stream;
}

}

void FactoryParts::MakeNamedPipeServer(std::string const& path, int flags,
                                       Ref<NamedPipeServer>& out) {
   out = MakeRef<NamedPipeServerPosix>(path, flags);
}

}
