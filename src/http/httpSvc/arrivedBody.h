#pragma once

namespace Tavrik::Http {

class Request;

// Like Request::Read, but only of what has been read along with the head: it never waits, and
// returns 0 when nothing more is there.
int ReadArrivedBody(Request& request, char* buffer, int length);

}
