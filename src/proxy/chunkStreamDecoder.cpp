/*
 * Finds how many bytes of a buffer belong to a chunked request body, and turns a framing fault
 * into one logged error and a -1. The BodyFraming in _body keeps its place between calls, so a
 * body may arrive in pieces of any size.
 */
#include "proxy/chunkStreamDecoder.h"

#include <tavrik/assert.h>

#include "main/logger/loggedText.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Http {

static char const* TextOf(BodyFraming::Fault fault) {
   switch (fault) {
      case BodyFraming::Fault::SizeTooLarge:
         return "Chunk encoding failure: Header line too long";
      case BodyFraming::Fault::SizeMissing:
         return "Chunk encoding failure: Empty chunk header";
      case BodyFraming::Fault::SizeLineTooLong:
         return "Chunk encoding failure: Maximum chunk header line length exceeded";
      default:
         return "Chunk encoding failure: Encountered unexpected character '%1', expected chunk "
                "header";
   }
}

int ChunkStreamDecoder::ProcessBuffer(char const* buffer, int length) {
   TAVRIK_ASSERT_TEXT(IsActive(), "_isActive");
   size_t const taken = _body.Skip({buffer, size_t(length)});
   if (!_body.HasFailed()) return int(taken);
   // Static, so that all decoders share one allowance and many connections can't flood the log.
   static constinit System::LineLimit limit(System::LineLimit::kSeveral);
   if (limit.IsDue())
      TAVRIK_LOG(_logger, error, TextOf(_body.GetFault()),
                 LoggedText(std::string(1, _body.GetFaultyCharacter())));
   return -1;
}

}
