#pragma once

#include <tavrik/service/logger.h>

#include "http/http/bodyFraming.h"

namespace Tavrik::Http {

// Follows a request's chunks in place. It is strict: a back end must not find another end.
class ChunkStreamDecoder {
public:
   // The logger must outlive it.
   explicit ChunkStreamDecoder(Service::Logger* logger) : _logger(logger) {}

   void NewChunkStreamStarted() { _body.StartChunked(); }
   // From the start of a body to its end or its fault.
   bool IsActive() const { return !_body.HasEnded() && !_body.HasFailed(); }
   // How many of these bytes belong to the body; -1 for a fault, which has been logged.
   int ProcessBuffer(char const* buffer, int length);

private:
   static constexpr BodyFraming::Rules kRules = {.maxSizeLine = 10240, .maxSizeWidth = 18};

   Service::Logger* const _logger;
   BodyFraming _body{kRules};
};

}
