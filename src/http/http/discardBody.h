#pragma once

#include <tavrik/functor.h>

namespace Tavrik::Http {

class Request;

// Reads the rest of the request's body, then calls `done`, which holds the response: later, on a
// worker, or at once when there is no body or the client waits for a permission to send it. Holds
// no thread while the client is slow, and reads only so much of a long body. A client that leaves
// gets no answer: `done` is dropped.
void DiscardBody(Request* request, Functor<void> const& done);

}
