#pragma once

#include <tavrik/lib/basicTypes.h>

// Reaches a service through the authentication daemon: the client logs in, names the service, and
// then owns the socket that it talked on. Every call blocks its thread. Setters copy their texts.
//
//    ConnectParams* params = Cnx_NewConnectParams();
//    Cnx_SetRemoteConnectionParams2(params, "host", 902, &verify, "bob", password);
//    Cnx_SetServerdConnectParams(params, "server-qudb");
//    CnxConnection* cnx = Cnx_NewConnection();
//    if (Cnx_Connect(params, cnx)) descriptor = Cnx_GetConnectionFD(cnx, true);
extern "C" {

struct ConnectParams;  // how to connect, and to what; serves any number of connections
struct CnxConnection;  // one exchange, listener or accepted connection
struct SSLVerifyParam;

enum CnxErrorCode : int {
   CnxErrorNone = 0,
   CnxErrorNoMemory = 1,
   CnxErrorNetwork = 2,  // also a peer that fails verification
   CnxErrorInvalidArgument = 3,
   CnxErrorRefused = 4,
   CnxErrorNotConnected = 5,
   CnxErrorServer = 6,
   CnxErrorLocalDaemon = 8,
   CnxErrorConfigNotFound = 9,
   CnxErrorSocketIo = 10,
   CnxErrorUnexpectedReply = 11,
   CnxErrorMalformedReply = 12,
   CnxErrorConsole = 13,
   CnxErrorHttpProxy = 14,
   CnxErrorSocketSetUp = 15,
};

// The bits of a display-protocol mask.
enum { CnxDisplayIPC = 1, CnxDisplayVNC = 2 };

// Nothing needs them; always true.
TAVRIK_API Bool Cnx_Init();
TAVRIK_API Bool Cnx_Exit();

// Settings of the process, to be made before the first use.

// The program that local connections start. The default, also in place of one that isn't
// executable, is /usr/sbin/zarvel-authd. Returns the library's copy, which lasts until the next
// call.
TAVRIK_API char const* Cnx_SetAuthdLocation(char const* path);
// The daemon's key for passwords (XPAS). There is none by default, and they go as they are (PASS).
// Munging hides nothing from whoever knows the key: only SSL protects a password.
TAVRIK_API void Cnx_SetMungingKey(char const* key);
// Where listeners are found, an absolute path. The default is /var/run/zarvel.
TAVRIK_API void Cnx_SetRunDirectory(char const* path);

// Null when memory ran out. Null may be freed. Freeing a handle closes what it still holds.
TAVRIK_API ConnectParams* Cnx_NewConnectParams();
TAVRIK_API void Cnx_FreeConnectParams(ConnectParams* params);
TAVRIK_API CnxConnection* Cnx_NewConnection();
TAVRIK_API void Cnx_FreeConnection(CnxConnection* cnx);

// How to connect: one of these.

// Over TCP; a null host is this machine. A daemon that announces SSL is verified before the login,
// as SSL_ConnectAndVerify does it: by the thumbprint in `verify`, else by the authorities of
// SSL_DefaultContext and the name `host`. `verify` is borrowed and may be null. It receives what
// was found; the peer's thumbprint isn't expected of later connections with these parameters. To
// accept a peer that was refused, clear `verificationFailed` and call this function again.
TAVRIK_API void Cnx_SetRemoteConnectionParams2(ConnectParams* params, char const* host, int port,
                                               SSLVerifyParam* verify, char const* user,
                                               char const* password);
TAVRIK_API void Cnx_SetRemoteConnectionParams(ConnectParams* params, char const* host, int port,
                                              char const* user, char const* password);
// Only after one of the two above. The list has the ends of host names that need no proxy, with
// commas between them; it may be null.
TAVRIK_API void Cnx_SetHTTPProxyParams(ConnectParams* params, char const* proxyHost, int proxyPort,
                                       char const* noProxyList);
// Without a name: through a daemon that is started for this connection; a null user doesn't log in.
// With one: a listener, for Cnx_PrepareToListen. The flag has no effect.
TAVRIK_API void Cnx_SetLocalConnectionParams(ConnectParams* params, char const* name,
                                             char const* user, char const* password, int flag);
// Past the daemon, to a listener of the process that has claimed "zarvel-serverd". Goes with
// Cnx_SetServerdConnectParams only.
TAVRIK_API void Cnx_SetDirectConnectionParams(ConnectParams* params);

// What to connect to: one of these, after the above.

// A service of the server daemon.
TAVRIK_API void Cnx_SetServerdConnectParams(ConnectParams* params, char const* service);
// The process of a virtual machine.
TAVRIK_API void Cnx_SetQuxConnectParams(ConnectParams* params, char const* configPath,
                                        char const* argument, Bool start, Bool debug);
// That process's arguments, for daemons that take them. A null ends the array.
TAVRIK_API void Cnx_SetQuxCmdLineParams(ConnectParams* params, char const* const* argv);
TAVRIK_API void Cnx_SetOrvaConnectParams(ConnectParams* params, char const* argument);
// The daemon itself, right after its banner.
TAVRIK_API void Cnx_SetNobodyConnectParams(ConnectParams* params);
// A service that does its own logins: user and password aren't sent. `session` may be null.
TAVRIK_API void Cnx_SetProxyServiceConnectParams(ConnectParams* params, char const* service,
                                                 char const* session);
// Not on this platform: ends the process.
TAVRIK_API void Cnx_SetQUKConnectionParams(ConnectParams* params);

// Exchanges. False leaves the reason with Cnx_GetLastError. The daemon has 10 seconds for its
// banner and 600 for every other reply. A command with a line break or of more than 1015 characters
// isn't sent: CnxErrorInvalidArgument.

// On success the handle has a blocking socket to the service, with the daemon's SSL taken off.
// Follows up to five reconnect tickets; each rewrites `params` to describe the next connection.
TAVRIK_API Bool Cnx_Connect(ConnectParams* params, CnxConnection* cnx);
// Has the local daemon start the virtual machine. Unless `synchronous`, the caller waits until
// Cnx_GetWaitFD is readable and then calls Cnx_CompleteAsyncOperation.
TAVRIK_API Bool Cnx_StartProcess(ConnectParams* params, Bool synchronous, CnxConnection* cnx);
// Reads the reply to a start, with a null `accepted`; or, on a listener, takes one connection into
// the new handle `accepted`.
TAVRIK_API Bool Cnx_CompleteAsyncOperation(CnxConnection* cnx, CnxConnection* accepted);
// Whether that has something to read. Doesn't wait.
TAVRIK_API Bool Cnx_IsReadReady(CnxConnection* cnx);
// Connects, and tells whether the daemon has announced a SOAP server.
TAVRIK_API Bool Cnx_IsSoapCapable(ConnectParams* params, CnxConnection* cnx);
// Whether the local daemon can be started.
TAVRIK_API Bool Cnx_CanConnectLocally();

// `message` may be null; it receives a new text or null. The text may be the peer's, and may hold a
// ticket: it isn't fit for a log.
TAVRIK_API CnxErrorCode Cnx_GetLastError(CnxConnection const* cnx, char** message);

// -1 for none. With `take` the descriptor becomes the caller's.
TAVRIK_API int Cnx_GetConnectionFD(CnxConnection* cnx, Bool take);
TAVRIK_API int Cnx_GetWaitFD(CnxConnection* cnx, Bool take);
// Always 0.
TAVRIK_API int Cnx_GetWaitTimeout(CnxConnection const* cnx);

// Whether the service's traffic needs a handshake of its own. The daemon sets it too. Setting it
// demands nothing of the daemon.
TAVRIK_API void Cnx_SetSSLRequired(CnxConnection* cnx, Bool required);
TAVRIK_API Bool Cnx_IsSSLRequired(CnxConnection const* cnx);
TAVRIK_API int Cnx_GetKYVDisplayProtocol(CnxConnection const* cnx);
// The host that a remote connection was asked for. Texts are the handle's, and may be null.
TAVRIK_API char const* Cnx_GetHostId(CnxConnection const* cnx);

// Of an accepted connection.
TAVRIK_API char const* Cnx_GetUsername(CnxConnection const* cnx);
TAVRIK_API char const* Cnx_GetIPAddress(CnxConnection const* cnx);  // or "local"
TAVRIK_API char const* Cnx_GetSessionId(CnxConnection const* cnx);
TAVRIK_API Bool Cnx_ClientUsedProxyCmd(CnxConnection const* cnx);
}
