#pragma once

#include <tavrik/http/httpSvc.h>

// Serves HTTP and HTTPS on 127.0.0.1, as "agent" in the configuration says, and prints the
// addresses:
//
//   GET /hello         "Hello, world!"
//   POST /echo         the request's body
//   GET /slow?ms=N     answers after N milliseconds
//   GET /docs/...      files
Tavrik::RefVector<Tavrik::Http::HttpSvc> ServeRoutes();
