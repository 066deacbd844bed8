#pragma once

#include <string>

#include <tavrik/optional.h>
#include <tavrik/reader.h>
#include <tavrik/service/logger.h>
#include <tavrik/soap/bodyHandler.h>

namespace Tavrik::Soap {

struct BodyHandlers {
   using Table = RefMap<std::string, BodyHandler>;

   // As SoapSvc has them.
   void AddBodyHandler(BodyHandler* handler);
   void AddDefaultVersionUriBodyHandler(BodyHandler* handler);

   Table byNamespace;
   Table byVersionUri;
   Table defaults;  // by namespace, for unknown versions
};

// Reads the envelope and calls the handler that it is meant for, or writes a fault. `versionUri` is
// that of SOAPAction. Catches nothing.
void Dispatch(Reader* body, Reply* reply, Optional<std::string> versionUri,
              BodyHandlers const& handlers, Session* session, Service::Logger* logger,
              std::string const& userAgent);

}
