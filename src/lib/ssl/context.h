#pragma once

#include "lib/ssl/owned.h"

// What connections need of the state that start-up makes. Any thread.
namespace Tavrik::Lib {

// Reads the server's certificate and key into the default context, unless that has succeeded
// before. Warns when it fails.
bool LoadServerCertificate();

// SSL_new, which copies the context's certificate: never while that is being loaded.
Owned<SSL> NewSsl(SSL_CTX* context);

// Where an SSL object keeps its PeerCheck among its extra data.
int PeerCheckIndex();

}
