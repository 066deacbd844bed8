/*
 * Finds the handler for a request by shortening its path step by step until a registered one
 * matches, so the longest match wins. Shorten makes one step, and Lookup repeats it until the path
 * is empty or has no separator left, then falls back to the default handler.
 */
#include "http/httpSvc/handlerTable.h"

#include <tavrik/http/requestHandler.h>
#include <tavrik/service/logger.h>

#include "main/logger/loggedText.h"

namespace Tavrik::Http {

// Cuts the last segment, query or fragment off, or only a slash at the end. False when nothing
// would be left to cut.
static bool Shorten(std::string& path) {
   if (path.size() > 1 && path.ends_with('/')) {
      path.pop_back();
      return true;
   }
   // The separator goes too: "/app/x?y=1" becomes "/app/x", then "/app". "/index.html" becomes
   // empty, not "/", so a handler for "/" doesn't get it.
   size_t const separator = path.find_last_of("/?#");
   if (separator == std::string::npos) return false;
   path.resize(separator);
   return true;
}

RequestHandler* HandlerTable::Lookup(std::string const& path) const {
   Service::Logger* const logger = Service::GetDefaultLogger();
   TAVRIK_LOG(logger, trivia, "LookupByPrefix: path: %1", LoggedText(path));
   std::string current = path;
   do {
      if (current.empty()) break;
      TAVRIK_LOG(logger, trivia, "LookupByPrefix: currentPath: %1", LoggedText(current));
      if (auto const found = handlers.find(current); found != handlers.end()) {
         TAVRIK_LOG(logger, trivia, "LookupByPrefix: currentPath: %1 matches", LoggedText(current));
         return found->second.Get();
      }
   } while (Shorten(current));
   TAVRIK_LOG(logger, trivia, "LookupByPrefix: no match found for: %1", LoggedText(path));
   TAVRIK_LOG(logger, trivia, "HttpConnection::ProcessRequest: using default handler");
   return defaultHandler.Get();
}

}
