#pragma once

#include <tavrik/functor.h>

namespace Tavrik::Http {

class Request;
class Response;

// Reads the rest of the request's body, then calls `done`: later, on a worker, or at once when
// there is no body or the client waits for a permission to send it. Holds no thread while the
// client is slow, and reads for a second at most, and only so much of a long body. `done` is told
// whether a read is still outstanding: then nobody else may read.
//
// When reading fails `done` is dropped, and the exchange fails as if its handler had thrown; a body
// that makes no sense is answered with 400 before.
void DiscardBody(Request* request, Response* response, Functor<void, bool> const& done);

}
