#pragma once

#include <sys/types.h>

#include <tavrik/lib/basicTypes.h>

// SSL over a descriptor that the caller has connected. Failures are logged as warnings.
extern "C" {

typedef struct ssl_ctx_st SSL_CTX;
typedef struct x509_st X509;

// Start-up. Any thread.

// Returns the directory to load OpenSSL from as a new text, or null.
typedef char* SSLLibraryDirectoryFn(char const* defaultDirectory, char const* key);

// Loads and starts OpenSSL and makes the default context, or ends the process. The directory is
// what `getDirectory` returns, without one `defaultDirectory`; both may be null. The search is
// described at SSLLoadSharedLibrary. Once started, the arguments are ignored. Every call puts the
// default paths of SSL_SetCerts back.
TAVRIK_API void SSL_InitEx(SSLLibraryDirectoryFn* getDirectory, char const* defaultDirectory,
                           char const* key, Bool useSystemLibraries, Bool versionCheck);
// With the system's libraries and the version check.
TAVRIK_API void SSL_Init(SSLLibraryDirectoryFn* getDirectory, char const* defaultDirectory,
                         char const* key);
// Frees the default context; the libraries stay. Only when no thread uses OpenSSL any more.
TAVRIK_API void SSL_Exit();

// Borrowed; null unless started. It trusts the system's authorities, which OpenSSL's variables
// SSL_CERT_FILE and SSL_CERT_DIR replace; they are read when the context is first used, or later if
// their file can't be opened then.
TAVRIK_API SSL_CTX* SSL_DefaultContext();

// Names the PEM files that the first SSL_Accept reads, as root where the process may. The defaults
// are /etc/zarvel/ssl/server.crt and /etc/zarvel/ssl/server.key. Nothing asks on the terminal: an
// encrypted key needs a password callback on the default context.
TAVRIK_API void SSL_SetCerts(char const* certificatePath, char const* keyPath);
// Gives the default context its certificate and, from the second PEM text on, the chain behind it.
// Stops at the first text that fails. Not while handshakes are under way.
TAVRIK_API void SSL_SetCertChain(char const* const* texts, int count);

// Verification.

// What a client expects of its peer, and what it found. Zero it before filling it in.
struct SSLVerifyParam {
   char hostName[512];
   // SHA-1 of the certificate, "0A:1B:...:FF" in any letter case. In: the expected one, or empty.
   // Out: the peer's, also when it was refused. So fill it in anew before another attempt.
   char thumbprint[61];
   // While it is set, the thumbprint that a refusal has left is refused. To accept that peer, or to
   // expect a thumbprint where there was none, clear it.
   Bool verificationFailed;
   Bool selfSigned;  // subject and issuer have the same name
   char errorText[512];
};
static_assert(sizeof(SSLVerifyParam) == 1087);

// The process's verification switch. It starts at 1; at any other value every peer is accepted.
TAVRIK_API void SSL_SetVerifySSLCertificates(int value);
TAVRIK_API int SSL_GetVerifySSLCertificates();

// Compares the certificate with the expected thumbprint, which a mismatch replaces with the
// certificate's. False for a mismatch while the switch is 1. Sets `selfSigned`, and always clears
// `verificationFailed` and `errorText`.
TAVRIK_API Bool SSL_VerifyX509(SSLVerifyParam* param, X509* certificate);

// Connections. They need SSL_Init, and each belongs to one thread at a time.

// Carries plain bytes until its one handshake has succeeded. After a handshake that failed, reads
// and writes fail with EPERM.
struct SSLSocketRecord;

// Never null. From now on SIGPIPE doesn't end the process.
TAVRIK_API SSLSocketRecord* SSL_New(int descriptor, Bool ownsDescriptor);
// Frees the record. Returns the result of closing the descriptor, 0 when it isn't the record's.
TAVRIK_API int SSL_Shutdown(SSLSocketRecord* record);
TAVRIK_API int SSL_GetFd(SSLSocketRecord const* record);

// The client's handshake. Waits for the peer up to 120 seconds, whatever the descriptor's mode.
//
// With an expected thumbprint, that alone decides about the peer. With an empty one, the context
// must trust the peer's chain and the certificate must be for `hostName`: by its DNS and IP
// alternative names or, when it has none, by its common name. A refusal sets `verificationFailed`
// and `errorText`. With a null `param` the context decides; the default one accepts anybody.
TAVRIK_API Bool SSL_ConnectAndVerifyWithContext(SSLSocketRecord* record, SSLVerifyParam* param,
                                                SSL_CTX* context);
TAVRIK_API Bool SSL_ConnectAndVerify(SSLSocketRecord* record, SSLVerifyParam* param);
// Verifies nothing, and warns of that.
TAVRIK_API Bool SSL_Connect(SSLSocketRecord* record);

// The server's handshake, over the default context. On a non-blocking descriptor it may return true
// before the end: the handshake then goes on, or fails, in the reads and writes that follow.
TAVRIK_API Bool SSL_Accept(SSLSocketRecord* record);

// After a handshake: whether the peer's chain is trusted, or self-signed where that is allowed, and
// its certificate is for the host.
TAVRIK_API Bool SSL_CheckCert(SSLSocketRecord* record, char const* hostName, Bool allowSelfSigned);

// As read() and write(). EAGAIN: repeat the call, a write with the same bytes, when the descriptor
// is ready. EIO: the peer broke the protocol.
TAVRIK_API ssize_t SSL_Read(SSLSocketRecord* record, void* buffer, size_t length);
TAVRIK_API ssize_t SSL_Write(SSLSocketRecord* record, void const* buffer, size_t length);
// The bytes that are decrypted and not yet read. The descriptor isn't readable for them.
TAVRIK_API int SSL_Pending(SSLSocketRecord const* record);
}
