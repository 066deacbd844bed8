#pragma once

#include <string>

#include <tavrik/ref.h>

namespace Tavrik::Http {

class RequestHandler;

// Who serves which path. The table of a started service never changes, so its requests share it.
// Copies for different processors don't share a cache line.
struct alignas(64) HandlerTable {
   // The handler of the longest registered path that is the request's path or stands above it, else
   // the default one. Borrowed; null when nobody serves the path.
   RequestHandler* Lookup(std::string const& path) const;

   Ref<RequestHandler> defaultHandler;
   // Ordered, since a client's path may have thousands of shorter forms, each of them long: hashing
   // them all would take milliseconds.
   RefMap<std::string, RequestHandler> handlers;
};

}
