#pragma once

#include <tavrik/lib/connect.h>
#include <tavrik/lib/ssl.h>

// Short cuts for <tavrik/lib/connect.h>, and the texts that client and daemon share.
extern "C" {

TAVRIK_API Bool CnxUtil_IsSoapServer(char const* banner);
// A text that names no protocol means IPC.
TAVRIK_API int CnxUtil_StringToKYVDisplayProtocol(char const* text);
// Needs 28 bytes. Returns the buffer.
TAVRIK_API char* CnxUtil_KYVDisplayProtocolToString(int mask, char* buffer, size_t size);

// New texts; null without a key, and for a text that is no munged password.
TAVRIK_API char* CnxUtil_MungePassword(char const* password, char const* key);
TAVRIK_API char* CnxUtil_UnmungePassword(char const* munged, char const* key);

// New parameters, for Cnx_FreeConnectParams; null when memory ran out. A null host is the local
// daemon, port 0 is 902.
TAVRIK_API ConnectParams* CnxUtil_NewDirectParams(char const* service);
TAVRIK_API ConnectParams* CnxUtil_NewProxyServiceParams(char const* host, int port,
                                                        SSLVerifyParam* verify,
                                                        char const* service);
// With a `configPath` for that virtual machine, else for the server daemon. A null service is
// "qux-qudb" and "server-qudb".
TAVRIK_API ConnectParams* CnxUtil_NewAuthParams2(char const* host, int port, SSLVerifyParam* verify,
                                                 char const* user, char const* password,
                                                 char const* configPath, char const* service);
TAVRIK_API ConnectParams* CnxUtil_NewAuthParams(char const* host, int port, char const* user,
                                                char const* password, char const* configPath,
                                                char const* service);

// Cnx_Connect, then the service's handshake where SSL is required; a remote service is verified
// like its daemon. The record is non-blocking and owns its descriptor: end it with SSL_Shutdown.
TAVRIK_API CnxErrorCode CnxUtil_Connect(ConnectParams* params, CnxConnection* cnx,
                                        SSLSocketRecord** out);

// The same with parameters as above. `verify` then holds the peer's thumbprint. After a refusal
// fill it in anew, or clear its `verificationFailed` to accept that peer: until then its thumbprint
// vouches for nobody.
TAVRIK_API CnxErrorCode CnxUtil_ConnectDirect(char const* service, SSLSocketRecord** out);
TAVRIK_API CnxErrorCode CnxUtil_ConnectProxyService2(char const* host, int port,
                                                     SSLVerifyParam* verify, char const* service,
                                                     SSLSocketRecord** out);
TAVRIK_API CnxErrorCode CnxUtil_ConnectProxyService(char const* host, int port, char const* service,
                                                    SSLSocketRecord** out);
TAVRIK_API CnxErrorCode CnxUtil_ConnectAuth2(char const* host, int port, SSLVerifyParam* verify,
                                             char const* user, char const* password,
                                             char const* configPath, char const* service,
                                             SSLSocketRecord** out);
TAVRIK_API CnxErrorCode CnxUtil_ConnectAuth(char const* host, int port, char const* user,
                                            char const* password, char const* configPath,
                                            char const* service, SSLSocketRecord** out);
}
