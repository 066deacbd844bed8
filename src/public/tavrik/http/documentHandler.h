#pragma once

#include <map>
#include <string>
#include <unordered_map>

#include <tavrik/api.h>
#include <tavrik/ref.h>

namespace Tavrik::Http {

class RequestHandler;

// A handler that answers GET and HEAD with files: `docRoots` gives the directory for each prefix of
// request paths, and the longest prefix counts. That is no lock: "//internal/x" isn't below
// "/internal", and leads to the files of "/". A directory answers with its "index.html". Only files
// with a known extension are served: `mimeTypes`, by extension in lower case, adds to the usual
// ones or replaces them. A query counts as a part of the file's name. No path leads out of its
// directory, but symbolic links do.
//
// A URI with a callback of its own (RegisterURIHandler) is no file. Needs the application.
TAVRIK_API void CreateHTTPDocRequestHandler(
   std::unordered_map<std::string, std::string> const& docRoots,
   std::map<std::string, std::string> const& mimeTypes, Ref<RequestHandler>& handler);
// All paths from one directory.
TAVRIK_API void CreateHTTPDocRequestHandler(std::string const& docRoot,
                                            std::map<std::string, std::string> const& mimeTypes,
                                            Ref<RequestHandler>& handler);

}
