#pragma once

#include <string>

#include <tavrik/system/serverSocket.h>

namespace Tavrik::Ssl {
class SSLContext;
}

namespace Tavrik::Authd {

// Makes the process's socket directory (Cnx_SetRunDirectory), or ends the process, and claims the
// configuration: the daemon hands its connections to this process from now on. `serverName` is the
// name that a Server will be bound to.
//
// Throws AuthdException with code -1 when another process has the configuration; the log names it.
// Until ExitServer further calls throw AlreadyInitializedException. Every call, also one that has
// thrown, needs its ExitServer. One thread at a time.
TAVRIK_API void InitServer(std::string const& configPath, std::string const& serverName);
// Gives the configuration up. The last one removes the socket directory.
TAVRIK_API void ExitServer();

// A server socket for the connections that the authentication daemon hands over. Their streams tell
// about the client in the local AuthdBindingInfo; where the daemon asks for it they are SSLStreams
// that have done their handshake.
//
// A sender has 20 seconds for its hand-over. One that fails, as the probe of a second instance
// does, is an AuthdException with code 0 and no text: go on accepting. While an AsyncAccept is
// outstanding, up to 256 hand-overs and handshakes are under way without a thread; the first that
// ends completes it, the others the next accepts. Accept does one in its own thread, and several
// threads may be in it at once.
//
// Close differs from that of other server sockets: the functor of an outstanding AsyncAccept is
// never called, and the server may be bound again. Until then accepts throw InProgressException if
// one was outstanding, else NotInitializedException. A blocked Accept throws CanceledException.
class TAVRIK_API Server : public virtual System::ServerSocket {
public:
   // After InitServer. Throws AlreadyInitializedException when it is bound, and AuthdException with
   // the reason in the log.
   virtual void BindAndListen(std::string const& name) = 0;
};

// Without a context, a connection that needs TLS fails its accept with an SSLException.
TAVRIK_API void CreateServer(Ssl::SSLContext* context, Ref<Server>& out);

}
