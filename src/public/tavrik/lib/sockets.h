#pragma once

#include <tavrik/lib/basicTypes.h>

// Plain IPv4 TCP sockets. Results are 0 or the error number; the texts that come with a failure are
// constants. Descriptors close on exec, and are -1 after a failure. Peers that vanish are noticed
// (SO_KEEPALIVE). Any thread.

extern "C" {

// Neither has anything to do.
TAVRIK_API int Sockets_Init();
TAVRIK_API void Sockets_Cleanup();

// On all local addresses. Port 0 is any free one, and is replaced by it. `verb` names the step that
// failed: "create", "bind", "listen to" or "get name of".
TAVRIK_API int Sockets_Listen(int* port, char const** verb, int* descriptor);
TAVRIK_API int Sockets_Accept(int listening, int* descriptor);
// To the host's first address; EHOSTUNREACH when it has none. The socket doesn't block, and a
// connection that isn't there at once is a failure (EINPROGRESS).
TAVRIK_API int Sockets_Connect(char const* host, int port, char const** message, int* descriptor);
TAVRIK_API void Sockets_Close(int descriptor);
}
