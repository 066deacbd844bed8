#include <sys/wait.h>

#include <tavrik/lib/asyncIo.h>
#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/connect/lineChannel.h"
#include "lib/connect/settings.h"
#include "lib/connect/sockets.h"
#include "lib/connect/transports.h"
#include "lib/misc/rootRights.h"
#include "posix/process/childProcess.h"

namespace Tavrik::Connect {

namespace {

// A host that has closed its standard descriptors gets their numbers for new ones.
bool MoveAboveStandardDescriptors(Descriptor& descriptor) {
   if (descriptor.IsOpen() && descriptor.Get() <= STDERR_FILENO)
      descriptor.Reset(fcntl(descriptor.Get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
   return descriptor.IsOpen();
}

// False with errno set.
bool StartDaemon(char const* path, char const* const* arguments, Descriptor socket) {
   Descriptor nowhere(open("/dev/null", O_WRONLY | O_CLOEXEC));
   if (!MoveAboveStandardDescriptors(nowhere) || !MoveAboveStandardDescriptors(socket))
      return false;
   pid_t const child = System::StartChild({
      .path = path,
      .arguments = const_cast<char* const*>(arguments),
      .environment = environ,
      .descriptors = {socket.Get(), socket.Get(), nowhere.Get()},
      .searched = true,
      .detached = true,
      // The daemon must not take whoever runs a set-user-id host for its owner.
      .keepsRealUser = getuid() != 0,
   });
   if (child == -1) return false;
   while (waitpid(child, nullptr, 0) == -1 && errno == EINTR) continue;
   return true;
}

bool CnxSpawnAuthd(CnxConnection& cnx, char const* path, char const* const* arguments) {
   if (access(path, X_OK) != 0) {
      return CnxSetError(cnx, CnxErrorLocalDaemon,
                         "%s (zarvel-authd) does not exist or is not executable", path);
   }
   Descriptor ours, theirs;
   if (!MakeSocketPair(ours, theirs) || !AsyncIO_MakeNonBlocking(ours.Get())) {
      return CnxSetError(cnx, CnxErrorLocalDaemon, "Socketpair call failed. Reason %s",
                         Err_ErrString());
   }
   if (!StartDaemon(path, arguments, std::move(theirs)))
      return CnxSetError(cnx, CnxErrorLocalDaemon, "Could not fork: %s", Err_ErrString());
   BeginExchange(cnx, std::move(ours));
   return true;
}

int FindServerd(std::string const& service) {
   constexpr int kSeconds = 20;
   Lib::RootRights const root;
   return CnxUnix_FindSocket("zarvel-serverd", (service + "-fd").c_str(), kSeconds);
}

}

bool CnxAuthdConnectUnix(ConnectParams const& params, CnxConnection& cnx) {
   if (params.listenerName) Lib::NotImplemented();
   std::vector<char const*> arguments = {"zarvel-authd"};
   if (!params.login && params.target != Target::kProxyService) arguments.push_back("-n");
   arguments.push_back("-p");
   arguments.push_back(nullptr);
   return CnxSpawnAuthd(cnx, GetDaemonPath().c_str(), arguments.data());
}

bool CnxServerdConnectDirect(ConnectParams const& params, CnxConnection& cnx) {
   int const found = FindServerd(params.service);
   if (found < 0) {
      Log("Problems connecting to serverd.\n");
      return CnxSetError(cnx, CnxErrorNetwork, "Failed to connect to serverd's socket.");
   }
   Descriptor const listener(found);
   Descriptor ours, theirs;
   if (!MakeSocketPair(ours, theirs) ||
       CnxUnix_PassFD(listener.Get(), theirs.Get(), nullptr, false, false, nullptr) != 0)
      return CnxSetError(cnx, CnxErrorSocketSetUp, "Failed to pass socket to serverd.");
   cnx.connection = std::move(ours);
   cnx.displayProtocol = CnxDisplayVNC;
   return true;
}

}
