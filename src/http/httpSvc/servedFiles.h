#pragma once

#include <cstdint>
#include <string>

#include <tavrik/functor.h>

// For handlers that answer with the files below a root.
namespace Tavrik::Http {

class Response;

struct NormalPath {
   std::string path;         // each segment behind one "/"; none is "." or ".."
   bool climbedOut = false;  // a ".." that would have left the root has been dropped
   // A ".." stands behind a "?". A proxy in front of us has taken it for a part of the query, and
   // so has not asked where it leads.
   bool climbedInQuery = false;
};
NormalPath Normalize(std::string const& path);

// Copies a file into a response, then calls `done`, at once or later. No thread waits for a slow
// client. Never more than `length`, however the file grows, and for 0 the file is not opened. One
// that has shrunk ends early; the response closes the connection when it is completed.
void CopyFile(std::string const& path, int64_t length, Response& response,
              Functor<void> const& done);

}
