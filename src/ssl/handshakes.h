#pragma once

#include <tavrik/ssl/sslStream.h>
#include <tavrik/system/mutex.h>

// For the library's own use, on streams that an SSLContext has made.
namespace Tavrik::Ssl {

using HandshakeFunctor = Functor<void, SSLStream*, Exception*>;

// DoServerHandshake for which no thread waits; the caller is enlisted in a pool. Unless this
// throws, the functor runs once, on a worker and with no lock held: with null, or with what
// DoServerHandshake would have thrown. Closing the stream ends it with a CanceledException.
// `stepLock` may be null; it is held around each call into OpenSSL, never while the peer is
// awaited.
void AsyncServerHandshake(SSLStream* stream, System::LockableObject* stepLock,
                          HandshakeFunctor const& done);

// Makes DoClientHandshake verify the server even when SetVerifyPeer has named neither host nor
// thumbprint: the context then has to trust its chain.
void RequireChainCheck(SSLStream* stream);

}
